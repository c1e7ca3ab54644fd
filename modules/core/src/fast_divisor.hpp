// Division of 32-bit numbers by a divisor that stays the same: a multiplication and two shifts.
#pragma once

#include <bit>

#include "kestrix2/core/defs.h"
#include "simd.hpp"

namespace kx {

class FastDivisor {
public:
    FastDivisor() : FastDivisor(1) {}
    explicit FastDivisor(uint64 d) : divisor_(static_cast<uint32_t>(d)) {  // 1 to 2^32
        const int bits = std::bit_width(d - 1);                            // the power of two from d on
        multiplier_ = static_cast<uint32_t>((((uint64(1) << bits) - d) << 32) / d + 1);
        shift1_ = bits > 0;
        shift2_ = bits > 0 ? bits - 1 : 0;
    }

    uint32_t quotient(uint32_t v) const {
        const uint32_t t = static_cast<uint32_t>(uint64(v) * multiplier_ >> 32);
        return (t + ((v - t) >> shift1_)) >> shift2_;
    }
    uint32_t remainder(uint32_t v) const { return v - quotient(v) * divisor_; }

    simd::u32x8 remainder(simd::u32x8 v) const {
        using simd::u32x8, simd::splat;
        const u32x8 t = mulHigh(v, splat<u32x8>(multiplier_));
        return v - ((t + ((v - t) >> shift1_)) >> shift2_) * splat<u32x8>(divisor_);
    }

    bool operator==(const FastDivisor&) const = default;

private:
    uint32_t divisor_, multiplier_;
    int shift1_, shift2_;
};

}  // namespace kx
