// Weighted sums of bytes, exact in fixed point: 32 pixels at a time, as four vectors whose order `narrowHalves` mends.
#pragma once

#include "core/src/numbers/simd.hpp"

namespace kx {

// (w0 * a + w1 * b + w2 * c + half) >> bits, for weights of up to 15 bits.
template <int bits>
class WeightedSum {
public:
    explicit WeightedSum(const int (&w)[3]) : first_(pair(w[0], w[1])), last_(pair(w[2], 1 << (bits - 1))) {}

    KX_SIMD_INLINE void operator()(simd::u8x32 a, simd::u8x32 b, simd::u8x32 c, simd::s32x8 (&sum)[4]) const {
        using namespace simd;
        const u8x32 zero{}, one = splat<u8x32>(1);
        const u8x32 ab[2] = {zipLow(a, b), zipHigh(a, b)}, c1[2] = {zipLow(c, one), zipHigh(c, one)};
        const auto product = [zero](u8x32 v, s16x16 w, bool high) {
            return mulAddPairs(as<s16x16>(high ? zipHigh(v, zero) : zipLow(v, zero)), w);
        };
        for (int k = 0; k < 4; k++)
            sum[k] = (product(ab[k / 2], first_, k % 2) + product(c1[k / 2], last_, k % 2)) >> bits;
    }

private:
    static simd::s16x16 pair(int low, int high) {
        return simd::as<simd::s16x16>(
            simd::splat<simd::s32x8>(static_cast<int>((low & 0xFFFF) | unsigned(high) << 16)));
    }

    simd::s16x16 first_, last_;
};

}  // namespace kx
