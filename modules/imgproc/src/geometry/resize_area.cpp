// Shrinking to the means of the areas that the pixels cover.
//
// The order in which floating-point values are added is part of the result.
#include <algorithm>
#include <cmath>
#include <cstdlib>

#include "core/src/numbers/tables.hpp"
#include "imgproc/src/geometry/resize.hpp"
#include "kestrix2/core/memory.hpp"
#include "kestrix2/core/saturate.hpp"

namespace kx {

namespace {

// ---- Blocks of whole pixels ----

template <class T>
using Total =
    std::conditional_t<std::is_same_v<T, uchar>, int64, std::conditional_t<std::is_same_v<T, double>, double, float>>;

// Blocks that lie inside the source, `count` elements of the result. Their values are added in groups of four.
template <class T>
struct Blocks {
    int width, height, cn;
    float scale;  // 1 / area

    T mean(const T* src, size_t step) const {
        using Group = std::conditional_t<std::is_integral_v<T>, int, T>;
        const int64 area = int64(width) * height, grouped = area - area % 4;
        Total<T> sum = 0;
        Group group = 0;
        int64 i = 0;
        for (int y = 0; y < height; y++, src += step)
            for (int x = 0; x < width; x++, i++) {
                const Group v = src[x * cn];
                if (i >= grouped) {
                    sum += static_cast<Total<T>>(v);
                    continue;
                }
                group = i % 4 ? group + v : v;
                if (i % 4 == 3) sum += static_cast<Total<T>>(group);
            }
        using Mean = std::conditional_t<std::is_same_v<T, double>, double, float>;
        return saturate_cast<T>(static_cast<Mean>(sum) * scale);
    }
};

// What of a block lies inside the source.
template <class T>
T partialMean(const T* src, size_t step, int cn, int width, int height) {
    Total<T> sum = 0;
    for (int y = 0; y < height; y++)
        for (int x = 0; x < width; x++) sum += src[y * step + x * cn];
    return width > 0 ? saturate_cast<T>(static_cast<float>(sum) / static_cast<float>(int64(width) * height)) : T();
}

// Four pixels into one. Returns the number of elements that are done.
template <class T>
int halve(const T* upper, const T* lower, T* dst, int width, int cn) {
    if constexpr (std::is_same_v<T, double>) {
        return 0;
    } else {
        if (cn == 2 || cn > 4 || (cn == 3 && !std::is_integral_v<T>)) return 0;
        const int n = std::is_integral_v<T> ? width : width - width % 4;
        for (int x = 0; x < n; x++) {
            const int left = x / cn * 2 * cn + x % cn, right = left + cn;
            if constexpr (std::is_integral_v<T>)
                dst[x] = static_cast<T>((upper[left] + upper[right] + lower[left] + lower[right] + 2) >> 2);
            else
                dst[x] = ((upper[left] + upper[right]) + (lower[left] + lower[right])) * 0.25f;
        }
        return n;
    }
}

template <class T>
void resizeBlocks(const Resizing& r) {
    const int cn = r.cn, width = kxRound(r.stepX), height = kxRound(r.stepY);
    const Blocks<T> blocks{width, height, cn, 1 / (static_cast<float>(width) * static_cast<float>(height))};
    const size_t step = r.srcStep / sizeof(T);
    for (int y = 0; y < r.to.height; y++) {
        const int64 top = int64(y) * height, rows = std::min<int64>(height, r.from.height - top);
        T* const dst = r.dstRow<T>(y);
        if (rows <= 0) {
            std::fill_n(dst, r.to.width * cn, T());
            continue;
        }
        const T* const src = r.srcRow<T>(static_cast<int>(top));
        const int whole = rows == height ? std::min(r.from.width / width, r.to.width) * cn : 0;
        int x = width == 2 && height == 2 ? halve(src, src + step, dst, whole, cn) : 0;
        for (; x < whole; x++) dst[x] = blocks.mean(src + size_t(x / cn) * width * cn + x % cn, step);
        for (; x < r.to.width * cn; x++) {
            const int64 left = int64(x / cn) * width, cols = std::min<int64>(width, r.from.width - left);
            dst[x] = cols <= 0 ? T() : partialMean(src + left * cn + x % cn, step, cn, int(cols), int(rows));
        }
    }
}

// ---- Parts of pixels ----

// The pixels that a cell of the source, which becomes one pixel of the result, covers, and the share of each.
class Cells {
public:
    struct Share {
        int pixel;
        float weight;
    };

    Cells(int from, int to, double step) : shares_(2 * size_t(from)), starts_(to + 1) {
        constexpr double sliver = 0.001;  // is left out
        int n = 0;
        for (int i = 0; i < to; i++) {
            starts_[i] = n;
            const double begin = i * step, end = begin + step, size = std::min(step, from - begin);
            const int last = std::min(kxFloor(end), from - 1), first = std::min(kxCeil(begin), last);
            const auto add = [&](int pixel, double covered) {
                shares_[n++] = {pixel, static_cast<float>(covered / size)};
            };
            if (first - begin > sliver) add(first - 1, first - begin);
            for (int pixel = first; pixel < last; pixel++) add(pixel, 1);
            if (end - last > sliver) add(last, std::min({end - last, 1., size}));
        }
        starts_[to] = n;
    }

    const Share* begin(int i) const { return shares_.data() + starts_[i]; }
    const Share* end(int i) const { return shares_.data() + starts_[i + 1]; }

private:
    AutoBuffer<Share> shares_;
    AutoBuffer<int> starts_;
};

template <class T, class S>
void shrinkRow(const T* src, int cn, const Cells& columns, S* dst, int width) {
    for (int x = 0; x < width; x++)
        for (int c = 0; c < cn; c++) {
            S sum = 0;
            for (auto* s = columns.begin(x); s != columns.end(x); s++)
                sum = std::fma(S(src[s->pixel * cn + c]), S(s->weight), sum);
            dst[x * cn + c] = sum;
        }
}

template <class T>
void resizeArea(const Resizing& r) {
    using S = std::conditional_t<std::is_same_v<T, double>, double, float>;
    const Cells columns(r.from.width, r.to.width, r.stepX), rows(r.from.height, r.to.height, r.stepY);
    const int width = r.to.width * r.cn;
    AutoBuffer<S> room(2 * size_t(width));
    S *const line = room.data(), *const sum = line + width;
    int held = -1;  // the row that `line` was made from: two cells may share it
    for (int y = 0; y < r.to.height; y++) {
        std::fill_n(sum, width, S());
        for (auto* s = rows.begin(y); s != rows.end(y); s++) {
            if (s->pixel != held) shrinkRow(r.srcRow<T>(s->pixel), r.cn, columns, line, r.to.width);
            held = s->pixel;
            const S weight = s->weight;
            for (int x = 0; x < width; x++) sum[x] = std::fma(weight, line[x], sum[x]);
        }
        T* const dst = r.dstRow<T>(y);
        for (int x = 0; x < width; x++) dst[x] = saturate_cast<T>(sum[x]);
    }
}

}  // namespace

constinit const ResizeTable resizeBlocksTab = byDepth([]<class T>() -> ResizeFunc {
    if constexpr (hasFloatWeights<T>) return resizeBlocks<T>;
    return nullptr;
});
constinit const ResizeTable resizeAreaTab = byDepth([]<class T>() -> ResizeFunc {
    if constexpr (hasFloatWeights<T>) return resizeArea<T>;
    return nullptr;
});

}  // namespace kx
