// Floating-point numbers computed in software: the same bits on every processor, with any compiler and any flags.
//
// A value is the pattern of an IEEE 754 number of 32 or 64 bits, subnormal numbers included. Every operation is exact
// or rounded once, to the nearest number and halves to the even one; nothing raises, and there are no modes or flags.
// Native numbers convert explicitly, so that no expression leaves or enters software arithmetic unseen; integers and
// the other width may take part as they are, as in `x < 0`. The left operand gives the type of the result.
#pragma once

#include <type_traits>

#include "kestrix2/core/defs.h"

namespace kx {

template <class Native>
class KX_API SoftFloat {
    static constexpr bool single = sizeof(Native) == 4;

public:
    using Bits = std::conditional_t<single, uint32_t, uint64_t>;
    using Other = SoftFloat<std::conditional_t<single, double, float>>;  // the other width

    constexpr SoftFloat() = default;
    constexpr explicit SoftFloat(Native v) : bits_(__builtin_bit_cast(Bits, v)) {}
    template <class Int, std::enable_if_t<std::is_integral_v<Int>, int> = 0>
    SoftFloat(Int v) : SoftFloat(fromInteger(v < 0, v < 0 ? 0 - static_cast<uint64>(v) : static_cast<uint64>(v))) {}

    static constexpr SoftFloat fromBits(Bits bits) {
        SoftFloat x;
        x.bits_ = bits;
        return x;
    }
    constexpr Bits bits() const { return bits_; }

    constexpr explicit operator Native() const { return __builtin_bit_cast(Native, bits_); }
    operator Other() const;  // to the nearest number

    constexpr SoftFloat operator-() const { return fromBits(bits_ ^ Bits(1) << (sizeof(Bits) * 8 - 1)); }
    SoftFloat operator+(const SoftFloat& b) const;
    SoftFloat operator-(const SoftFloat& b) const;
    SoftFloat operator*(const SoftFloat& b) const;
    SoftFloat operator/(const SoftFloat& b) const;
    // x - n * b, where n is the integer nearest to x / b (halves to even): the result may be negative for positive x.
    SoftFloat operator%(const SoftFloat& b) const;

    bool operator==(const SoftFloat& b) const;
    bool operator<(const SoftFloat& b) const;
    bool operator<=(const SoftFloat& b) const;
    bool operator!=(const SoftFloat& b) const { return !(*this == b); }
    bool operator>(const SoftFloat& b) const { return b < *this; }
    bool operator>=(const SoftFloat& b) const { return b <= *this; }

private:
    static SoftFloat fromInteger(bool negative, uint64 magnitude);

    Bits bits_ = 0;
};

using softfloat = SoftFloat<float>;
using softdouble = SoftFloat<double>;

KX_API softfloat mulAdd(const softfloat& a, const softfloat& b, const softfloat& c);  // a * b + c, rounded once
KX_API softdouble mulAdd(const softdouble& a, const softdouble& b, const softdouble& c);
KX_API softfloat sqrt(const softfloat& x);
KX_API softdouble sqrt(const softdouble& x);

// These are close, not correctly rounded: each is a fixed sequence of the operations above.
KX_API softfloat exp(const softfloat& x);
KX_API softdouble exp(const softdouble& x);
KX_API softfloat log(const softfloat& x);
KX_API softdouble log(const softdouble& x);
KX_API softfloat pow(const softfloat& x, const softfloat& y);
KX_API softdouble pow(const softdouble& x, const softdouble& y);
KX_API softfloat cbrt(const softfloat& x);
KX_API softdouble sin(const softdouble& x);
KX_API softdouble cos(const softdouble& x);

}  // namespace kx

// To an integer: nearest (halves to even), downwards, upwards, toward zero. Values out of range become the nearest
// limit, and NaN the largest integer (unlike the conversions of native numbers, which give 0).
KX_API int kxRound(const kx::softfloat& x);
KX_API int kxRound(const kx::softdouble& x);
KX_API int kxFloor(const kx::softfloat& x);
KX_API int kxFloor(const kx::softdouble& x);
KX_API int kxCeil(const kx::softfloat& x);
KX_API int kxCeil(const kx::softdouble& x);
KX_API int kxTrunc(const kx::softfloat& x);
KX_API int kxTrunc(const kx::softdouble& x);
KX_API int64 kxRound64(const kx::softdouble& x);
