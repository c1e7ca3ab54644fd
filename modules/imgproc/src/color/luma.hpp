#pragma once

#include "core/src/numbers/simd.hpp"

namespace kx {

// How much the colors count for the brightness that the eye sees: as fractions, and in units of 1/16384.
template <class T>
struct ColorWeights {
    T red, green, blue;
};
constexpr ColorWeights<float> luma = {0.299f, 0.587f, 0.114f};
constexpr ColorWeights<int> fixedLuma = {4899, 9617, 1868};

// The same in the order of the channels.
template <class T>
struct InOrder {
    InOrder(const ColorWeights<T>& c, bool redFirst)
        : w{redFirst ? c.red : c.blue, c.green, redFirst ? c.blue : c.red} {}
    T w[3];
};

// (w0 * a + w1 * b + w2 * c) / 2^bits of bytes, rounded, for the first and the second half of every 16. All fits 16
// bits: the weights are parted into 128 * high + low, and the low parts are at most 128 together. With 15 bits a high
// part may need 8 itself, which only ARM multiplies without taking it for negative.
template <int bits>
class Luma {
public:
    explicit Luma(const int (&w)[3]) {
        for (int k = 0; k < 2; k++) {
            const auto part = [&](int i) { return k ? w[i] >> 7 : w[i] & 127; };
            ofPair_[k] =
                simd::as<simd::s8x32>(simd::splat<simd::u16x16>(static_cast<uint16_t>(part(0) | part(1) << 8)));
            ofThird_[k] = simd::as<simd::s8x32>(simd::splat<simd::u16x16>(static_cast<uint16_t>(part(2))));
        }
    }
    KX_SIMD_INLINE void operator()(const simd::u8x32* v, simd::s16x16 (&y)[2]) const {
        using namespace simd;
        u8x32 a = v[0], b = v[1];
        pairUp(a, b);
        s16x16 low[2] = {}, high[2] = {};
        addProducts(low[0], low[1], a, b, ofPair_[0]);
        addProducts(low[0], low[1], v[2], ofThird_[0]);
        addProducts(high[0], high[1], a, b, ofPair_[1]);
        addProducts(high[0], high[1], v[2], ofThird_[1]);
        for (int k = 0; k < 2; k++) {
            const u16x16 rounded = as<u16x16>(low[k]) + splat<u16x16>(1 << (bits - 1));
            y[k] = as<s16x16>((as<u16x16>(high[k]) + (rounded >> 7)) >> (bits - 7));
        }
    }

private:
    simd::s8x32 ofPair_[2], ofThird_[2];
};

}  // namespace kx
