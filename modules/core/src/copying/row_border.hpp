// What continues a row beyond its ends.
#pragma once

#include <cstdlib>
#include <cstring>

#include "core/src/copying/copy.hpp"
#include "core/src/copying/reverse.hpp"
#include "kestrix2/core/copy.hpp"
#include "kestrix2/core/memory.hpp"

namespace kx {

// Planned once for rows of one width. A constant border needs no plan.
class RowBorder {
public:
    // For rows of `width` elements that are to reach from `begin` (up to 0) to `end` (`width` or more).
    RowBorder(int begin, int width, int end, int borderType, size_t elemSize) : elemSize_(elemSize) {
        runs_.allocate(end - begin - width);
        Run* const last = findRuns(runs_.data(), begin, 0, width, borderType);
        end_ = findRuns(last, width, end, width, borderType);
        write_ = withElementSize(elemSize, [](auto size) { return writeRows<size>; });
    }

    // Writes what lies beyond the ends of the rows at `src`. `dst` is where their first element stands, or would stand,
    // in the longer rows; it may be `src`.
    void write(const uchar* src, size_t srcStep, uchar* dst, size_t dstStep, int height) const {
        write_(src, srcStep, dst, dstStep, height, *this);
    }

private:
    // Neighbours in a border whose originals are neighbours too, in the same order (step 1) or the opposite one (-1),
    // or one and the same element (0).
    struct Run {
        int to, from, n, step;
    };

    static Run* findRuns(Run* runs, int begin, int end, int width, int borderType) {
        const auto original = [=](int x) { return borderInterpolate(x, width, borderType); };
        for (int to = begin, n; to < end; to += n) {
            const int from = original(to), step = to + 1 < end ? original(to + 1) - from : 1;
            n = 1;
            while (std::abs(step) <= 1 && to + n < end && original(to + n) == from + n * step) n++;
            *runs++ = {to, from, n, step};
        }
        return runs;
    }

    template <size_t Size>
    static void writeRows(const uchar* src, size_t srcStep, uchar* dst, size_t dstStep, int height,
                          const RowBorder& border) {
        const size_t esz = Size ? Size : border.elemSize_;
        const Run *const runs = border.runs_.data(), *const end = border.end_;
        for (; height > 0; height--, src += srcStep, dst += dstStep)
            for (const Run* run = runs; run != end; run++) {
                const uchar* const from = src + run->from * esz;
                uchar* const to = dst + run->to * static_cast<ptrdiff_t>(esz);
                const size_t n = run->n;
                if (run->step < 0)
                    reverse<Size>(from - (n - 1) * esz, to, n, esz);
                else if (run->step > 0)
                    std::memcpy(to, from, n * esz);
                else if (Size == 1)
                    std::memset(to, *from, n);
                else
                    forFew(0, n, [=](size_t i) { std::memcpy(to + i * esz, from, esz); });
            }
    }

    AutoBuffer<Run> runs_;
    const Run* end_;
    size_t elemSize_;
    void (*write_)(const uchar*, size_t, uchar*, size_t, int, const RowBorder&);
};

}  // namespace kx
