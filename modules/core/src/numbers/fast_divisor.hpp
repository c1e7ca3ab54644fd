// Division of 32-bit numbers by a divisor that stays the same: a multiplication and two shifts.
#pragma once

#include <bit>

#include "core/src/numbers/simd.hpp"
#include "kestrix2/core/defs.h"

namespace kx {

class FastDivisor {
public:
    explicit FastDivisor(uint64 d) : divisor(static_cast<uint32_t>(d)) {  // 1 to 2^32
        const int bits = std::bit_width(d - 1);                           // the power of two from d on
        multiplier = static_cast<uint32_t>((((uint64(1) << bits) - d) << 32) / d + 1);
        shift1 = bits > 0;
        shift2 = bits > 0 ? bits - 1 : 0;
    }

    uint32_t quotient(uint32_t v) const {
        const uint32_t t = static_cast<uint32_t>(uint64(v) * multiplier >> 32);
        return (t + ((v - t) >> shift1)) >> shift2;
    }
    uint32_t remainder(uint32_t v) const { return v - quotient(v) * divisor; }

    uint32_t divisor, multiplier, shift1, shift2;
};

// The remainders of eight numbers at once, each lane with a divisor of its own.
class FastDivisors {
public:
    void set(int lane, uint64 d) {
        const FastDivisor f(d);
        divisor[lane] = f.divisor;
        multiplier[lane] = f.multiplier;
        shift1[lane] = f.shift1;
        shift2[lane] = f.shift2;
    }
    simd::u32x8 remainder(simd::u32x8 v) const {
        using simd::load, simd::u32x8;
        const u32x8 t = mulHigh(v, load<u32x8>(multiplier));
        return v - ((t + ((v - t) >> load<u32x8>(shift1))) >> load<u32x8>(shift2)) * load<u32x8>(divisor);
    }

private:
    uint32_t divisor[8], multiplier[8], shift1[8], shift2[8];
};

// The same for powers of two.
class PowerDivisors {
public:
    void set(int lane, uint64 d) { mask[lane] = static_cast<uint32_t>(d - 1); }
    simd::u32x8 remainder(simd::u32x8 v) const { return v & simd::load<simd::u32x8>(mask); }

private:
    uint32_t mask[8];
};

// The same for divisors up to 256.
//
// The upper half of a number, times 65536 % d, joins the lower half: the sum leaves the same remainder and is at most
// 65535 * d. Times 2^32 / d, its lower 32 bits are the fraction of the quotient. Of these the upper 16, rounded up, are
// enough to tell which multiple of 1 / d that is.
class SmallDivisors {
public:
    void set(int lane, uint64 d) {
        divisor[lane] = static_cast<uint32_t>(d);
        fold[lane] = 65536 % divisor[lane];
        inverse[lane] = 0xFFFFFFFF / divisor[lane] + 1;
    }
    simd::u32x8 remainder(simd::u32x8 v) const {
        using simd::load, simd::splat, simd::u32x8;
        const u32x8 sum = (v >> 16) * load<u32x8>(fold) + (v & splat<u32x8>(0xFFFF));
        const u32x8 fraction = (sum * load<u32x8>(inverse) + splat<u32x8>(0x10000)) >> 16;
        return fraction * load<u32x8>(divisor) >> 16;
    }

private:
    uint32_t divisor[8], fold[8], inverse[8];
};

}  // namespace kx
