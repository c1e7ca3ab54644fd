// Places in the source of a warp, sixteen at a time.
//
// A Place is a whole column and row, clamped to 16 bits: as far as that lies nothing that is sampled here. The
// fractions stand in an array of their own, as fy * 32 + fx in 1/32 pixel.
#pragma once

#include "core/src/numbers/simd.hpp"
#include "kestrix2/core/defs.h"

namespace kx {

struct Place {
    short x, y;
};

// Arrays of places are written in whole steps and need room for that.
constexpr int placeStep = 16;

// Both coordinates of eight places up to these limits. Below zero nothing is.
KX_SIMD_INLINE simd::s16x16 upTo(simd::u16x16 pairs, int x, int y) {
    using namespace simd;
    return min(pairs, as<u16x16>(splat<u32x8>(uint32_t(y) << 16 | uint32_t(x)))) == pairs;
}

// From x0 x1 x2 x3 y0 y1 y2 y3 to x0 y0 x1 y1 ...
KX_SIMD_INLINE simd::s32x8 toPairs(simd::s32x8 v) {
    using namespace simd;
    constexpr uint32_t order[] = {0, 4, 1, 5, 2, 6, 3, 7};
    return as<s32x8>(permute(as<f32x8>(v), load<u32x8>(order)));
}

// The same from doubles, to the nearest integers, halves to the even one, clamped to the range of int. NaN becomes the
// largest one.
KX_SIMD_INLINE simd::s32x8 roundToPairs(simd::f64x4 x, simd::f64x4 y) {
    using namespace simd;
    const auto round = [](f64x4 v) {  // beside 2^52 the last bits of a double are an integer
        v = max(min(v, splat<f64x4>(2147483647)), splat<f64x4>(-2147483648.));
        return as<u64x4>(v + splat<f64x4>(0x1.8p52));
    };
    return as<s32x8>((round(x) & splat<u64x4>(0xffffffff)) | round(y) << 32);
}

// Writes n places. coordinates(i) gives those from i to i + 3 as pairs x, y: in 1/32 pixel, or in whole pixels if
// `fractions` is null.
template <class F>
KX_SIMD_INLINE void findPlaces(int n, Place* places, ushort* fractions, F coordinates) {
    using namespace simd;
    const s16x16 units = as<s16x16>(splat<u32x8>(32 << 16 | 1));
    for (int i = 0; i < n; i += placeStep) {
        s32x8 v[4], sums[2];
        unrolled<4>([&](auto k) { v[k] = coordinates(i + 4 * k); });
        if (fractions) {
            unrolled<2>([&](auto k) {
                const s32x8 mask = splat<s32x8>(31);
                sums[k] = mulAddPairs(narrow<s16x16>(v[2 * k] & mask, v[2 * k + 1] & mask), units);
            });
            store(fractions + i, narrow<s16x16>(sums[0], sums[1]));
            unrolled<4>([&](auto k) { v[k] = v[k] >> 5; });
        }
        store(places + i, narrow<s16x16>(v[0], v[1]));
        store(places + i + 8, narrow<s16x16>(v[2], v[3]));
    }
}

// Places from coordinates in pixels: columns at x and rows at y, or if y is null both in pairs at x. They are rounded
// to 1/32 pixel, or to whole pixels if `fractions` is null, halves to the even side. NaN is outside. Nothing is written
// beyond n.
void toPlaces(const float* x, const float* y, int n, Place* places, ushort* fractions);

}  // namespace kx
