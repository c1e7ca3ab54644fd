// Binary fractions held in integers: the same results everywhere, and exact sums.
//
// What does not fit is clamped, never wrapped. Numbers enter rounded to the nearest, halves to the even one; they leave
// as elements of an image with halves rounded up.
#pragma once

#include <cstdint>
#include <limits>
#include <type_traits>

#include "kestrix2/core/saturate.hpp"
#include "kestrix2/core/softfloat.hpp"

namespace kx {

template <class Raw, int bits>
struct FixedPoint {
    Raw raw = 0;  // the value times 2^bits

    static constexpr FixedPoint one() { return {Raw(Raw(1) << bits)}; }

    // An element of an image. The types below have room for all that they are meant for.
    template <class T, std::enable_if_t<std::is_integral_v<T>, int> = 0>
    static constexpr FixedPoint of(T v) {
        return {Raw(Raw(v) << bits)};
    }

    // A weight; 0 for a negative one if there are no negative numbers.
    static FixedPoint of(const softdouble& v) {
        if (std::is_unsigned_v<Raw> && v.bits() >> 63) return {};
        const softdouble scaled = v * softdouble(int64(1) << bits);
        if constexpr (sizeof(Raw) == 8)
            return {Raw(kxRound64(scaled))};
        else
            return {Raw(kxRound(scaled))};
    }

    template <class T>
    constexpr T to() const {
        return saturate_cast<T>(((raw >> (bits - 1)) + 1) >> 1);  // without a sum that overflows
    }

    friend constexpr bool operator==(FixedPoint a, FixedPoint b) { return a.raw == b.raw; }

    friend constexpr FixedPoint operator+(FixedPoint a, FixedPoint b) {
        if constexpr (wide) {
            const bool over = __builtin_add_overflow(a.raw, b.raw, &a.raw);
            return over ? limit(b.raw < 0) : a;
        } else {
            return {saturate_cast<Raw>(Wide(a.raw) + b.raw)};
        }
    }
    friend constexpr FixedPoint operator-(FixedPoint a, FixedPoint b) {
        if constexpr (wide) {
            const bool over = __builtin_sub_overflow(a.raw, b.raw, &a.raw);
            return over ? limit(b.raw >= 0) : a;
        } else {
            return {saturate_cast<Raw>(Wide(a.raw) - b.raw)};
        }
    }

    // Times an element of an image.
    template <class T, std::enable_if_t<std::is_integral_v<T>, int> = 0>
    friend constexpr FixedPoint operator*(FixedPoint a, T v) {
        if constexpr (wide) {
            const bool negative = (a.raw < 0) != (v < 0), over = __builtin_mul_overflow(a.raw, v, &a.raw);
            return over ? limit(negative) : a;
        } else {
            return {saturate_cast<Raw>(Wide(a.raw) * v)};
        }
    }

private:
    static constexpr bool wide = sizeof(Raw) == 8;
    using Wide = std::conditional_t<sizeof(Raw) == 2, int, int64>;  // these become vector code

    static constexpr FixedPoint limit(bool low) {
        return {low ? std::numeric_limits<Raw>::min() : std::numeric_limits<Raw>::max()};
    }
};

using ufixedpoint16 = FixedPoint<uint16_t, 8>;   // for 8U
using ufixedpoint32 = FixedPoint<uint32_t, 16>;  // for 16U
using ufixedpoint64 = FixedPoint<uint64_t, 32>;
using fixedpoint32 = FixedPoint<int32_t, 16>;  // for 8S and 16S
using fixedpoint64 = FixedPoint<int64_t, 32>;  // for 32S

// Products are exact, in twice the bits; those of the widest type are rounded, halves away from zero.
constexpr ufixedpoint32 operator*(ufixedpoint16 a, ufixedpoint16 b) { return {uint32_t(a.raw) * b.raw}; }
constexpr ufixedpoint64 operator*(ufixedpoint32 a, ufixedpoint32 b) { return {uint64_t(a.raw) * b.raw}; }
constexpr fixedpoint64 operator*(fixedpoint32 a, fixedpoint32 b) { return {int64_t(a.raw) * b.raw}; }
constexpr fixedpoint64 operator*(fixedpoint64 a, fixedpoint64 b) {
    const __int128 product = __int128(a.raw) * b.raw, half = __int128(1) << 31;
    const __int128 rounded = product < 0 ? -((half - product) >> 32) : (product + half) >> 32;
    if (rounded != int64_t(rounded))
        return {product < 0 ? std::numeric_limits<int64_t>::min() : std::numeric_limits<int64_t>::max()};
    return {int64_t(rounded)};
}

}  // namespace kx
