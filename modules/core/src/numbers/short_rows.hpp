// Short rows, such as those of a column or of a small window, taken together.
//
// Starting a kernel anew for each of them would take longer than its work. Many are therefore joined to a long row in a
// buffer, and the results go back from there. Where a kernel gives a value another last digit in a block than on its
// own (see row_loops.hpp), the value's column tells which it is: a joined row begins with those in blocks of all its
// rows, and the single ones follow.
//
// This serves kernels that take steps. Where a kernel takes single runs, its caller joins them by `forJoinedRuns` of
// arrays/rows.hpp.
#pragma once

#include <type_traits>

#include "kestrix2/core/defs.h"

namespace kx {

// Copies rows of `size` bytes.
void copyRows(const void* src, size_t sstep, void* dst, size_t dstep, size_t size, int height);

// Where the rows of an array are, and the size of their values.
struct RowBytes {
    template <class T>
    RowBytes(T* rows, size_t _step)
        : data(reinterpret_cast<uchar*>(const_cast<std::remove_const_t<T>*>(rows))),
          step(_step / sizeof(T) * sizeof(T)),
          valueSize(sizeof(T)) {}
    RowBytes() = default;

    uchar* data;
    size_t step, valueSize;
};

class JoinedRows {
public:
    // Rows of `width` values. The second source may be null.
    void start(RowBytes src1, RowBytes src2, RowBytes dst, int blocks, int width, int height);
    // Stores the results and joins the next rows; false at the end.
    bool next();

    // The joined row.
    static constexpr int room = 256;
    int blocks, width;
    double src1[room], src2[room], dst[room];

private:
    void join();

    RowBytes src1_, src2_, dst_;
    int blocks_, width_, height_, joined_;
};

// Calls f(src1, src2, dst, blocks, width) for every row or, if they are short, for every joined one. The first `blocks`
// values are those in blocks.
template <class S, class D, class F>
[[gnu::always_inline]] inline void forShortRows(const S* src1, size_t step1, const S* src2, size_t step2, D* dst,
                                                size_t step, int blocks, int width, int height, F f) {
    JoinedRows joined;
    // Joining fewer values would take longer than it saves.
    const bool isShort = height > 3 && 0 < width && width < 32 && size_t(width) * height > 32;
    if (isShort) joined.start({src1, step1}, {src2, step2}, {dst, step}, blocks, width, height);
    do {
        if (isShort) {
            src1 = reinterpret_cast<const S*>(joined.src1);
            src2 = reinterpret_cast<const S*>(joined.src2);
            dst = reinterpret_cast<D*>(joined.dst);
            blocks = joined.blocks;
            width = joined.width;
            height = 1;
        }
        for (int y = 0; y < height; y++) {  // f is large, so it is called in one place only
            f(src1, src2, dst, blocks, width);
            src1 += step1 / sizeof(S);
            src2 += step2 / sizeof(S);
            dst += step / sizeof(D);
        }
    } while (isShort && joined.next());
}

// The same for kernels with one source: f(src, dst, blocks, width).
template <class S, class D, class F>
[[gnu::always_inline]] inline void forShortRows(const S* src, size_t sstep, D* dst, size_t dstep, int blocks, int width,
                                                int height, F f) {
    const auto call = [&](const S* s, const S*, D* d, int inBlocks, int n) { f(s, d, inBlocks, n); };
    forShortRows(src, sstep, static_cast<const S*>(nullptr), 0, dst, dstep, blocks, width, height, call);
}

}  // namespace kx
