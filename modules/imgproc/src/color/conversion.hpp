// What every color conversion begins with: its checks, its result, and rows.
#pragma once

#include <algorithm>

#include "core/src/numbers/row_loops.hpp"
#include "core/src/numbers/tables.hpp"
#include "kestrix2/core/proxies.hpp"

namespace kx {

// The channel counts or depths that a conversion takes.
struct Choice {
    int values[3];
    int count;

    template <class... V>
    constexpr Choice(V... v) : values{v...}, count(sizeof...(v)) {}
    bool contains(int v) const { return std::find(values, values + count, v) != values + count; }
};

constexpr Choice colorChannels{3, 4}, anyColorDepth{KX_8U, KX_16U, KX_32F}, onlyBytes{KX_8U};

// Frames with a quarter of the chroma are half as high again as the picture that they hold.
enum class FrameSize { AsSource, OfFrame, OfPicture };

// A source that can be read to the end while the result is written, and the result, of the source's depth.
struct Conversion {
    Conversion(InputArray src, OutputArray dst, int dcn, const Choice& scns, const Choice& dcns,
               const Choice& depths = onlyBytes, FrameSize size = FrameSize::AsSource);

    Mat src, dst;
};

// Calls f(src, dst) for every row.
template <class S, class D, class F>
inline void forRowPairs(const uchar* src, size_t sstep, uchar* dst, size_t dstep, int height, F f) {
    for (int y = 0; y < height; y++)
        f(reinterpret_cast<const S*>(src + y * sstep), reinterpret_cast<D*>(dst + y * dstep));
}

}  // namespace kx
