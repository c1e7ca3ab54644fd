// How sums become values of an image.
//
// Filters take one of these as a parameter. It turns one sum into a D, or eight sums into integers that
// `simd::narrow` then clamps to the range of D: the results are the same.
#pragma once

#include <cmath>
#include <limits>

#include "core/src/numbers/simd.hpp"
#include "kestrix2/core/saturate.hpp"

namespace kx {

// To the nearest integer, halves to the even one; NaN is 0.
template <class S, class D>
struct Cast {
    D operator()(S sum) const { return saturate_cast<D>(sum); }
    KX_SIMD_INLINE simd::s32x8 operator()(simd::f32x8 sums) const { return simd::roundToInt<D>(sums); }
    KX_SIMD_INLINE simd::s32x8 operator()(simd::s32x8 sums) const { return sums; }
};

// Towards zero; NaN is 0.
template <class D>
struct TruncatingCast {
    D operator()(float sum) const { return saturate_cast<D>(std::trunc(sum)); }
    KX_SIMD_INLINE simd::s32x8 operator()(simd::f32x8 sums) const {
        using namespace simd;
        const auto limit = [](auto v) { return splat<f32x8>(v); };
        const f32x8 v = min(max(sums, limit(std::numeric_limits<D>::min())), limit(std::numeric_limits<D>::max()));
        return each<s32x8>([](auto x) { return __builtin_convertvector(x, Register<int>); }, v) & (sums == sums);
    }
};

// Sums with `shift` fraction bits, halves rounded up.
template <class D>
struct FixedPtCast {
    explicit FixedPtCast(int shift_) : shift(shift_), half(shift_ ? 1 << (shift_ - 1) : 0) {}

    D operator()(int sum) const { return saturate_cast<D>((sum + half) >> shift); }
    KX_SIMD_INLINE simd::s32x8 operator()(simd::s32x8 sums) const {
        return (sums + simd::splat<simd::s32x8>(half)) >> shift;
    }

    int shift, half;
};

}  // namespace kx
