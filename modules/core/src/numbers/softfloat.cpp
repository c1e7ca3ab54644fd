// Software floating point.
//
// Every operation takes its finite operands apart into integers (`decode`), computes exactly, and rounds once when it
// puts the result together (`encode`). What is cut off on the way there leaves its trace in the lowest bit, which is
// enough for correct rounding as long as two more bits than the format holds lie above it.
#include "kestrix2/core/softfloat.hpp"

#include <algorithm>
#include <bit>
#include <limits>
#include <utility>

#include "core/src/numbers/math_tables.hpp"

namespace kx {

namespace {

using uint128 = unsigned __int128;

template <class Native>
struct Format {
    using Bits = typename SoftFloat<Native>::Bits;
    using Limits = std::numeric_limits<Native>;

    static constexpr int digits = Limits::digits;                  // of the significand, the hidden one included
    static constexpr int lowest = Limits::min_exponent - digits;   // exponent of the last bit of a subnormal number
    static constexpr int highest = Limits::max_exponent - digits;  // the same of the largest number
    static constexpr Bits hiddenBit = Bits(1) << (digits - 1);     // also the unit of the exponent field
    static constexpr Bits infinity = Bits(2 * Limits::max_exponent - 1) * hiddenBit;
    static constexpr Bits signBit = Bits(1) << (sizeof(Bits) * 8 - 1);
    static constexpr Bits quietBit = hiddenBit >> 1;
};

// What an invalid operation gives, and what the elementary functions give.
template <class Native>
constexpr auto invalid = SoftFloat<Native>::fromBits(Format<Native>::signBit | Format<Native>::infinity |
                                                     Format<Native>::quietBit);
template <class Native>
constexpr auto notANumber = SoftFloat<Native>::fromBits(~Format<Native>::signBit);
template <class Native>
constexpr auto infinity = SoftFloat<Native>::fromBits(Format<Native>::infinity);

template <class Native>
constexpr SoftFloat<Native> abs(SoftFloat<Native> x) {
    return SoftFloat<Native>::fromBits(x.bits() & ~Format<Native>::signBit);
}
template <class Native>
constexpr bool isNegative(SoftFloat<Native> x) {
    return x.bits() & Format<Native>::signBit;
}
template <class Native>
constexpr bool isNaN(SoftFloat<Native> x) {
    return abs(x).bits() > Format<Native>::infinity;
}
template <class Native>
constexpr bool isInfinite(SoftFloat<Native> x) {
    return abs(x).bits() == Format<Native>::infinity;
}
template <class Native>
constexpr bool isFinite(SoftFloat<Native> x) {
    return abs(x).bits() < Format<Native>::infinity;
}

// The first operand that is a NaN, made quiet.
template <class Native>
SoftFloat<Native> firstNaN(SoftFloat<Native> a, SoftFloat<Native> b) {
    return SoftFloat<Native>::fromBits((isNaN(a) ? a : b).bits() | Format<Native>::quietBit);
}

// The finite number m * 2^e.
template <class Int>
struct Number {
    bool negative;
    int e;
    Int m;
};

template <class Native>
Number<uint64> decode(SoftFloat<Native> x) {
    using F = Format<Native>;
    const auto magnitude = abs(x).bits();
    const int field = static_cast<int>(magnitude / F::hiddenBit);
    if (field == 0) return {isNegative(x), F::lowest, magnitude};
    return {isNegative(x), F::lowest + field - 1, magnitude % F::hiddenBit + F::hiddenBit};
}

constexpr int width(uint64 m) { return std::bit_width(m); }
constexpr int width(uint128 m) {
    return m >> 64 ? 64 + width(static_cast<uint64>(m >> 64)) : width(static_cast<uint64>(m));
}

// The same number with `bits` significant bits. Zero gets an exponent below that of any other number.
template <class Int>
Number<Int> normalized(Number<Int> x, int bits) {
    if (x.m == 0) return {x.negative, -10000, 0};
    const int shift = bits - width(x.m);
    return {x.negative, x.e - shift, x.m << shift};
}

// m / 2^n, with the last bit set if any bit was cut off.
template <class Int>
constexpr Int shiftRight(Int m, int n) {
    if (n >= static_cast<int>(sizeof m * 8)) return m != 0;
    return m >> n | ((m & ((Int(1) << n) - 1)) != 0);
}

template <class Native>
constexpr SoftFloat<Native> encode(const Number<uint64>& x) {
    using F = Format<Native>;
    const typename F::Bits sign = x.negative ? F::signBit : 0;
    if (x.m == 0) return SoftFloat<Native>::fromBits(sign);

    const int excess = std::max(width(x.m) - F::digits, F::lowest - x.e);
    const int e = x.e + excess;
    if (e > F::highest) return SoftFloat<Native>::fromBits(sign | F::infinity);

    // With two more bits below the last one, adding 1, or 2 to an odd number, carries exactly when to round up.
    const uint64 m = excess > 2 ? shiftRight(x.m, excess - 2) : x.m << (2 - excess);
    const auto rounded = static_cast<typename F::Bits>((m + 1 + (m >> 2 & 1)) >> 2);
    // The hidden bit, and a carry beyond it, count up the exponent field.
    return SoftFloat<Native>::fromBits(sign | (static_cast<typename F::Bits>(e - F::lowest) * F::hiddenBit + rounded));
}

template <class Native>
constexpr SoftFloat<Native> encode(const Number<uint128>& x) {
    const int excess = std::max(width(x.m) - 64, 0);
    return encode<Native>(Number<uint64>{x.negative, x.e + excess, static_cast<uint64>(shiftRight(x.m, excess))});
}

// The number with the larger exponent must be normalized, unless the other one loses no bits when it is aligned.
template <class Int>
Number<Int> sum(Number<Int> x, Number<Int> y) {
    if (x.e < y.e) std::swap(x, y);
    y.m = shiftRight(y.m, x.e - y.e);
    if (x.negative == y.negative) return {x.negative, x.e, x.m + y.m};
    if (x.m == y.m) return {false, x.e, 0};
    return x.m > y.m ? Number<Int>{x.negative, x.e, x.m - y.m} : Number<Int>{y.negative, x.e, y.m - x.m};
}

// Grows with the value; the two zeros are equal.
template <class Native>
int64 rank(SoftFloat<Native> x) {
    const int64 magnitude = abs(x).bits();
    return isNegative(x) ? -magnitude : magnitude;
}

enum class Rounding { Nearest, Down, Up, TowardZero };

template <class Int, class Native>
Int toInteger(SoftFloat<Native> x, Rounding rounding) {
    constexpr Int max = std::numeric_limits<Int>::max();
    if (isNaN(x)) return max;
    const uint64 limit = static_cast<uint64>(max) + isNegative(x);
    uint64 magnitude = limit;
    if (const auto [negative, e, m] = decode(x); e <= 0) {
        const int shift = std::min(-e, 63);
        const uint64 cut = m & ((uint64(1) << shift) - 1), half = (uint64(1) << shift) >> 1;
        magnitude = m >> shift;
        magnitude += rounding == Rounding::Nearest ? cut > half || (cut && cut == half && (magnitude & 1))
                                                   : cut && rounding == (negative ? Rounding::Down : Rounding::Up);
    } else if (e <= 64 - Format<Native>::digits) {
        magnitude = m << e;
    }
    magnitude = std::min(magnitude, limit);
    return static_cast<Int>(isNegative(x) ? 0 - magnitude : magnitude);
}

}  // namespace

// ---- Conversions and comparisons ----

template <class Native>
SoftFloat<Native> SoftFloat<Native>::fromInteger(bool negative, uint64 magnitude) {
    return encode<Native>(Number<uint64>{negative, 0, magnitude});
}

template <class Native>
SoftFloat<Native>::operator Other() const {
    using OtherNative = std::conditional_t<single, double, float>;
    using To = Format<OtherNative>;
    if (isFinite(*this)) return encode<OtherNative>(decode(*this));

    // Infinity, or a NaN with as much of its payload as fits.
    uint64 bits = bits_ % Format<Native>::hiddenBit;
    const bool nan = bits;
    if constexpr (single)
        bits <<= To::digits - Format<Native>::digits;
    else
        bits >>= Format<Native>::digits - To::digits;
    bits |= To::infinity | (nan ? To::quietBit : 0) | (isNegative(*this) ? To::signBit : 0);
    return Other::fromBits(static_cast<typename Other::Bits>(bits));
}

template <class Native>
bool SoftFloat<Native>::operator==(const SoftFloat& b) const {
    return !isNaN(*this) && !isNaN(b) && rank(*this) == rank(b);
}
template <class Native>
bool SoftFloat<Native>::operator<(const SoftFloat& b) const {
    return !isNaN(*this) && !isNaN(b) && rank(*this) < rank(b);
}
template <class Native>
bool SoftFloat<Native>::operator<=(const SoftFloat& b) const {
    return !isNaN(*this) && !isNaN(b) && rank(*this) <= rank(b);
}

// ---- Arithmetic ----

template <class Native>
SoftFloat<Native> SoftFloat<Native>::operator+(const SoftFloat& b) const {
    const SoftFloat a = *this;
    if (!isFinite(a) || !isFinite(b)) {
        if (isNaN(a) || isNaN(b)) return firstNaN(a, b);
        if (isInfinite(a) && isInfinite(b) && isNegative(a) != isNegative(b)) return invalid<Native>;
        return isInfinite(a) ? a : b;
    }
    Number<uint64> x = decode(a), y = decode(b);
    x.m <<= 3;
    y.m <<= 3;
    Number<uint64> r = sum(x, y);
    r.e -= 3;
    return encode<Native>(r);
}

template <class Native>
SoftFloat<Native> SoftFloat<Native>::operator-(const SoftFloat& b) const {
    return *this + (isNaN(b) ? b : -b);  // a NaN passes with its sign as it is
}

template <class Native>
SoftFloat<Native> SoftFloat<Native>::operator*(const SoftFloat& b) const {
    const SoftFloat a = *this;
    const bool negative = isNegative(a) != isNegative(b);
    if (!isFinite(a) || !isFinite(b)) {
        if (isNaN(a) || isNaN(b)) return firstNaN(a, b);
        if (a == 0 || b == 0) return invalid<Native>;
        return negative ? -infinity<Native> : infinity<Native>;
    }
    const Number<uint64> x = decode(a), y = decode(b);
    using Product = std::conditional_t<single, uint64, uint128>;
    return encode<Native>(Number<Product>{negative, x.e + y.e, Product(x.m) * y.m});
}

template <class Native>
SoftFloat<Native> SoftFloat<Native>::operator/(const SoftFloat& b) const {
    const SoftFloat a = *this;
    const bool negative = isNegative(a) != isNegative(b);
    const SoftFloat zero = negative ? -SoftFloat() : SoftFloat();
    if (isNaN(a) || isNaN(b)) return firstNaN(a, b);
    if (isInfinite(a) && isInfinite(b)) return invalid<Native>;
    if (isInfinite(b)) return zero;
    if (a == 0) return b == 0 ? invalid<Native> : zero;
    if (isInfinite(a) || b == 0) return negative ? -infinity<Native> : infinity<Native>;

    constexpr int digits = Format<Native>::digits, shift = sizeof(Bits) * 8 - 1;
    using Dividend = std::conditional_t<single, uint64, uint128>;
    const Number<uint64> x = normalized(decode(a), digits), y = normalized(decode(b), digits);
    const Dividend dividend = Dividend(x.m) << shift;
    const uint64 quotient = static_cast<uint64>(dividend / y.m);
    return encode<Native>(
        Number<uint64>{negative, x.e - y.e - shift, quotient | (quotient * Dividend(y.m) != dividend)});
}

template <class Native>
SoftFloat<Native> SoftFloat<Native>::operator%(const SoftFloat& b) const {
    if (isNaN(*this) || isNaN(b)) return firstNaN(*this, b);
    if (isInfinite(*this) || b == 0) return invalid<Native>;
    if (isInfinite(b)) return *this;

    Number<uint64> x = decode(*this), y = decode(b);
    if (x.e < y.e - 1) return *this;  // less than half of b
    if (x.e < y.e) y = {y.negative, x.e, y.m << 1};
    uint64 quotient = x.m / y.m, rest = x.m % y.m;
    for (int left = x.e - y.e; left > 0;) {  // long division, as many bits a step as a word has room for
        const int step = std::min(left, 64 - Format<Native>::digits);
        quotient = (rest << step) / y.m;
        rest = (rest << step) % y.m;
        left -= step;
    }
    const bool nearer = rest > y.m - rest || (rest == y.m - rest && (quotient & 1));  // to the next multiple
    return encode<Native>(Number<uint64>{x.negative != nearer, y.e, nearer ? y.m - rest : rest});
}

template <class Native>
static SoftFloat<Native> fusedMultiplyAdd(SoftFloat<Native> a, SoftFloat<Native> b, SoftFloat<Native> c) {
    if (!isFinite(a) || !isFinite(b)) {
        const SoftFloat<Native> product = a * b;
        return isNaN(product) ? product : product + c;
    }
    if (!isFinite(c)) return c + c;  // infinity as it is, a NaN made quiet
    const Number<uint64> x = decode(a), y = decode(b), z = decode(c);
    const Number<uint128> product{x.negative != y.negative, x.e + y.e, uint128(x.m) * y.m};
    const Number<uint128> addend{z.negative, z.e, z.m};
    return encode<Native>(sum(normalized(product, 126), normalized(addend, 126)));
}

softfloat mulAdd(const softfloat& a, const softfloat& b, const softfloat& c) { return fusedMultiplyAdd(a, b, c); }
softdouble mulAdd(const softdouble& a, const softdouble& b, const softdouble& c) { return fusedMultiplyAdd(a, b, c); }

template <class Native>
static SoftFloat<Native> squareRoot(SoftFloat<Native> a) {
    if (isNaN(a)) return firstNaN(a, a);
    if (a == 0) return a;
    if (isNegative(a)) return invalid<Native>;
    if (isInfinite(a)) return a;

    Number<uint64> x = normalized(decode(a), 63);
    if (x.e & 1) x = {false, x.e - 1, x.m << 1};
    // By hand: two bits of the number bring down one bit of the root. The last one is only there to round by.
    constexpr int steps = Format<Native>::digits + 1;
    uint64 root = 0, rest = 0;
    for (int i = 0; i < steps; i++) {
        rest = rest << 2 | x.m >> 62;
        x.m <<= 2;
        const uint64 trial = root << 2 | 1;
        const bool fits = rest >= trial;
        rest -= fits ? trial : 0;
        root = root << 1 | fits;
    }
    return encode<Native>(Number<uint64>{false, x.e / 2 + 32 - steps - 1, root << 1 | (rest != 0)});
}

softfloat sqrt(const softfloat& x) { return squareRoot(x); }
softdouble sqrt(const softdouble& x) { return squareRoot(x); }

template class SoftFloat<float>;
template class SoftFloat<double>;

// ---- Elementary functions ----
//
// None is correctly rounded. The order of the operations, the coefficients and the tables define the results.

namespace {

constexpr softdouble one(1.0);

// 2^e; 0 below -1022, infinity above 1023
constexpr softdouble powerOfTwo(int e) {
    return softdouble::fromBits(static_cast<uint64>(std::clamp(e + 1023, 0, 2047)) << 52);
}

// c[0] x^n + c[1] x^(n-1) + ... + c[n]
template <size_t n>
softdouble polynomial(softdouble x, const double (&c)[n]) {
    softdouble r(c[0]);
    for (size_t i = 1; i < n; i++) r = r * x + softdouble(c[i]);
    return r;
}
template <size_t n>
softdouble fusedPolynomial(softdouble x, const double (&c)[n]) {
    softdouble r(c[0]);
    for (size_t i = 1; i < n; i++) r = mulAdd(r, x, softdouble(c[i]));
    return r;
}

// A finite number other than 0 as f * 2^e with f from 1 to 2.
template <class Native>
std::pair<softdouble, int> split(SoftFloat<Native> x) {
    const auto [negative, e, m] = normalized(decode(x), 53);
    return {encode<double>(Number<uint64>{false, -52, m}), e + 52};
}

template <class Native>
SoftFloat<Native> exponential(SoftFloat<Native> x) {
    if (isNaN(x)) return notANumber<Native>;
    if (isInfinite(x)) return isNegative(x) ? SoftFloat<Native>() : x;

    // x = ln 2 (k + f) / 64. Beyond 2048 the result is 0 or infinite, and k need only say so.
    constexpr SoftFloat<Native> limit(Native(2048));
    softdouble scaled(192000.0);
    if (abs(x) < limit)
        scaled = softdouble(x) * softdouble(0x1.71547652b82fep+6);
    else if (isNegative(x))
        scaled = -scaled;
    const int k = kxRound(scaled);
    const softdouble f = (scaled - softdouble(k)) * softdouble(0x1p-6);

    // The coefficients are divided by the last one's scale, which comes back as a factor.
    constexpr double scale = 0x1.3ce0f3e46f431p-7;
    softdouble p;
    if constexpr (sizeof(Native) == 4) {
        constexpr double c[] = {1, 0x1.c6af0d93cf576p-5 / scale, 0x1.ebfbe081585e7p-3 / scale,
                                0x1.62e42fef9277bp-1 / scale, 1 / scale};
        p = polynomial(f, c);
    } else {
        constexpr double c[] = {0x1.5e7aa1566c2a4p-10 / scale, 0x1.3b2a72b4f3cd3p-7 / scale,
                                0x1.c6b08d81fec75p-5 / scale,  0x1.ebfbdff82a45ap-3 / scale,
                                0x1.62e42fefa39f1p-1 / scale,  1 / scale};
        p = polynomial(f, c);
    }
    return SoftFloat<Native>(powerOfTwo(k >> 6) * softdouble(scale) * softdouble(tables::roots[2 * (k & 63)].hi) * p);
}

template <class Native>
SoftFloat<Native> logarithm(SoftFloat<Native> x) {
    if (x == 0) return -infinity<Native>;
    if (isNaN(x) || isNegative(x)) return notANumber<Native>;
    if (isInfinite(x)) return x;

    // x = 2^e (1 + h / 256 + u): the table knows ln(1 + h / 256), which leaves ln(1 + t) for a small t.
    const auto [f, e] = split(x);
    constexpr int lowBits = 52 - 8;
    constexpr uint64 low = (uint64(1) << lowBits) - 1;
    const int h = static_cast<int>(f.bits() >> lowBits & 255);
    const softdouble u = softdouble::fromBits((f.bits() & low) | one.bits()) - one;
    softdouble t = u * softdouble(tables::logs[2 * h + 1]);
    if (h == 255) t = t - softdouble(1.0 / 512);  // the table counts it from the next power of two
    const softdouble known = softdouble(tables::ln2.hi) * softdouble(e) + softdouble(tables::logs[2 * h]), z = t * t;

    if constexpr (sizeof(Native) == 4) {
        return softfloat(known + z * t / 3 - z / 2 + t);
    } else {
        constexpr double even[] = {-1.0 / 8, -1.0 / 6, -1.0 / 4, -1.0 / 2};
        constexpr double odd[] = {1.0 / 7, 1.0 / 5, 1.0 / 3, 1};
        return known + polynomial(z, even) * z + polynomial(z, odd) * t;
    }
}

template <class Native>
bool isInteger(SoftFloat<Native> x) {
    const auto [negative, e, m] = decode(x);
    return e >= 0 || (e > -64 && m % (uint64(1) << -e) == 0);
}

// Integral powers are products; only those are defined for negative x. The sign of a zero or infinite x is lost.
template <class Native>
SoftFloat<Native> power(SoftFloat<Native> x, SoftFloat<Native> y) {
    constexpr SoftFloat<Native> zero, one(Native(1)), inf = infinity<Native>;
    if (isNaN(y)) return notANumber<Native>;
    if (isInfinite(y)) {
        if (isNaN(x) || abs(x) == one) return notANumber<Native>;
        return (y > zero) == (abs(x) > one) ? inf : zero;
    }
    if (y == zero) return one;
    if (y == one) return x;
    if (isNaN(x)) return notANumber<Native>;
    if (isInfinite(x)) return y < zero ? zero : inf;
    if (x == zero) return y < zero ? inf : zero;
    if (!isInteger(y)) return x < zero ? notANumber<Native> : exp(y * log(x));

    const int n = kxRound(y);
    SoftFloat<Native> square = n < 0 ? one / x : x, product = one;
    for (unsigned left = n < 0 ? 0u - n : n; left > 1; left >>= 1) {
        if (left & 1) product = product * square;
        square = square * square;
    }
    return product * square;
}

// Quadrant n = 0 to 3 of x and its place y in it, -pi/4 to pi/4. The border at pi/4 lies a little late.
std::pair<softdouble, int> quadrant(softdouble x) {
    constexpr softdouble quarter(0x1.921fb54442d18p-1), half(0x1.921fb54442d18p+0), pi(0x1.921fb54442d18p+1);
    if (abs(x) < quarter) return {x, 0};
    const softdouble t = x % (pi * 2), shifted = abs(t - softdouble(0x1p-10));
    const bool positive = t > 0;
    if (shifted <= quarter) return {t, 0};
    if (shifted > quarter * 3) return {positive ? t - pi : t + pi, 2};
    return positive ? std::pair{t - half, 1} : std::pair{t + half, 3};
}

// The sine of x + n pi/2 for x near 0.
softdouble sineOf(softdouble x, int n) {
    const bool tiny = abs(x) < softdouble(0x1p-27);
    const softdouble z = x * x;
    softdouble r;
    if (n & 1) {
        constexpr double c[] = {-0x1.8fae9be8838d4p-37,
                                0x1.1ee9ebdb4b1c4p-29,
                                -0x1.27e4f809c52adp-22,
                                0x1.a01a019cb1590p-16,
                                -0x1.6c16c16c15177p-10,
                                0x1.555555555554cp-5,
                                -0.5,
                                1};
        r = tiny ? one : fusedPolynomial(z, c);
    } else {
        constexpr double c[] = {0x1.5d93a5acfd57cp-33,
                                -0x1.ae5e68a2b9cebp-26,
                                0x1.71de357b1fe7dp-19,
                                -0x1.a01a019c161d5p-13,
                                0x1.111111110f8a6p-7,
                                -0x1.5555555555549p-3,
                                1};
        r = tiny ? x : x * fusedPolynomial(z, c);
    }
    return n & 2 ? -r : r;
}

}  // namespace

softfloat exp(const softfloat& x) { return exponential(x); }
softdouble exp(const softdouble& x) { return exponential(x); }
softfloat log(const softfloat& x) { return logarithm(x); }
softdouble log(const softdouble& x) { return logarithm(x); }
softfloat pow(const softfloat& x, const softfloat& y) { return power(x, y); }
softdouble pow(const softdouble& x, const softdouble& y) { return power(x, y); }

softfloat cbrt(const softfloat& x) {
    if (isNaN(x)) return notANumber<float>;
    if (isInfinite(x)) return x;
    if (x == 0) return softfloat();

    // x = 2^(3n) f with f from 1/8 to 1, whose root is close to a quotient of two polynomials.
    const auto [significand, e] = split(x);
    const int n = (e + 150) / 3 - 49;
    const softdouble f = significand * powerOfTwo(e - 3 * n);
    constexpr double numerator[] = {0x1.6a09e6653ba70p+5, 0x1.808f46c6116e0p+7, 0x1.dca97439cae14p+6,
                                    0x1.add70d2827500p+3, 0x1.4f15f83f55d2dp-3};
    constexpr double denominator[] = {0x1.d9e20660edb21p+3, 0x1.2ff15c0285815p+7, 0x1.510d06a8112cep+7,
                                      0x1.0fecbc9e2c375p+5, 1};
    const softdouble root = polynomial(f, numerator) / polynomial(f, denominator);

    // Cut off, not rounded: the roots of most cubes lie a bit below the integer.
    const auto fraction = static_cast<uint32_t>(root.bits() >> 29) % Format<float>::hiddenBit;
    const uint32_t magnitude = static_cast<uint32_t>(n + 126) * Format<float>::hiddenBit + fraction;
    return isNegative(x) ? -softfloat::fromBits(magnitude) : softfloat::fromBits(magnitude);
}

softdouble sin(const softdouble& x) {
    if (!isFinite(x)) return notANumber<double>;
    const auto [y, n] = quadrant(x);
    return sineOf(y, n);
}

softdouble cos(const softdouble& x) {
    if (!isFinite(x)) return notANumber<double>;
    const auto [y, n] = quadrant(x);
    return sineOf(y, n + 1);
}

}  // namespace kx

int kxRound(const kx::softfloat& x) { return kx::toInteger<int>(x, kx::Rounding::Nearest); }
int kxRound(const kx::softdouble& x) { return kx::toInteger<int>(x, kx::Rounding::Nearest); }
int kxFloor(const kx::softfloat& x) { return kx::toInteger<int>(x, kx::Rounding::Down); }
int kxFloor(const kx::softdouble& x) { return kx::toInteger<int>(x, kx::Rounding::Down); }
int kxCeil(const kx::softfloat& x) { return kx::toInteger<int>(x, kx::Rounding::Up); }
int kxCeil(const kx::softdouble& x) { return kx::toInteger<int>(x, kx::Rounding::Up); }
int kxTrunc(const kx::softfloat& x) { return kx::toInteger<int>(x, kx::Rounding::TowardZero); }
int kxTrunc(const kx::softdouble& x) { return kx::toInteger<int>(x, kx::Rounding::TowardZero); }
int64 kxRound64(const kx::softdouble& x) { return kx::toInteger<int64>(x, kx::Rounding::Nearest); }
