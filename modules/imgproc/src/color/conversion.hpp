// What every color conversion begins with: its checks, its result, and pixels by the vector.
#pragma once

#include <algorithm>
#include <cstring>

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

// Calls f(src, dst) for every N pixels of a row, of `scn` and `dcn` channels. The last ones are done again with their
// neighbours, or go through a buffer where these are gone: in a shorter row, or in place.
template <int N, int scn, int dcn, class S, class D, class F>
inline void forPixels(const S* src, D* dst, ptrdiff_t width, F f) {
    ptrdiff_t x = 0;
    for (; x <= width - N; x += N) f(src + x * scn, dst + x * dcn);
    if (x >= width) return;
    if (x > 0 && static_cast<const void*>(src) != dst) return f(src + (width - N) * scn, dst + (width - N) * dcn);
    S in[N * scn] = {};
    D out[N * dcn];
    std::memcpy(in, src + x * scn, (width - x) * scn * sizeof(S));
    f(static_cast<const S*>(in), static_cast<D*>(out));
    std::memcpy(dst + x * dcn, out, (width - x) * dcn * sizeof(D));
}

// Calls f(src, dst) for every row.
template <class S, class D, class F>
inline void forRowPairs(const uchar* src, size_t sstep, uchar* dst, size_t dstep, int height, F f) {
    for (int y = 0; y < height; y++)
        f(reinterpret_cast<const S*>(src + y * sstep), reinterpret_cast<D*>(dst + y * dstep));
}

// Calls f.operator()<channels>() for a pixel of 3 or 4 channels.
template <class F>
inline void withChannels(int cn, F f) {
    cn == 4 ? f.template operator()<4>() : f.template operator()<3>();
}

// Calls f with a value of the type that a depth stands for.
template <class F>
inline void withColorType(int depth, F f) {
    if (depth == KX_8U)
        f(uint8_t());
    else if (depth == KX_16U)
        f(uint16_t());
    else
        f(float());
}

}  // namespace kx
