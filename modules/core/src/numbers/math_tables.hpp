// Arithmetic with twice the digits of a double, and the tables of all math functions: powers of two, logarithms, sines
// and angles, computed by the compiler.
//
// Each entry is derived from its definition in 106-bit arithmetic and rounded at the end, so it holds the same bits
// whichever compiler and math library build the code.
#pragma once

#include <array>
#include <bit>
#include <cmath>
#include <cstddef>
#include <cstdint>
#include <type_traits>

namespace kx::tables {

// c0 x^n + c1 x^(n-1) + ..., every step rounded once.
template <class T, class... C>
inline T polynomial(T x, T c0, C... c) {
    T r = c0;
    ((r = std::fma(r, x, (T)c)), ...);
    return r;
}

// The unevaluated sum of two doubles, |lo| <= ulp(hi) / 2.
struct Double2 {
    constexpr Double2(double hi_ = 0, double lo_ = 0) : hi(hi_), lo(lo_) {}

    double hi, lo;
};

constexpr Double2 quickSum(double a, double b) {  // |a| >= |b|
    const double s = a + b;
    return {s, b - (s - a)};
}

constexpr Double2 operator+(Double2 a, Double2 b) {
    const double s = a.hi + b.hi, t = s - a.hi;
    return quickSum(s, (a.hi - (s - t)) + (b.hi - t) + (a.lo + b.lo));
}

constexpr Double2 operator-(Double2 a) { return {-a.hi, -a.lo}; }
constexpr Double2 operator-(Double2 a, Double2 b) { return a + -b; }

constexpr Double2 exactProduct(double a, double b) {
    const double p = a * b;
    if (!std::is_constant_evaluated()) return {p, std::fma(a, b, -p)};
    const auto upperHalf = [](double v) { return v * 134217729 - (v * 134217729 - v); };
    const double ah = upperHalf(a), al = a - ah, bh = upperHalf(b), bl = b - bh;
    return {p, ((ah * bh - p) + ah * bl + al * bh) + al * bl};
}

constexpr Double2 operator*(Double2 a, Double2 b) {
    const Double2 p = exactProduct(a.hi, b.hi);
    return quickSum(p.hi, p.lo + (a.hi * b.lo + a.lo * b.hi));
}

constexpr Double2 operator/(Double2 a, Double2 b) {
    const double q = a.hi / b.hi;
    const Double2 p = exactProduct(q, b.hi);
    return quickSum(q, ((a.hi - p.hi) - p.lo + (a.lo - q * b.lo)) / b.hi);
}

constexpr double towardZero(Double2 positive) {
    return positive.lo < 0 ? std::bit_cast<double>(std::bit_cast<int64_t>(positive.hi) - 1) : positive.hi;
}

constexpr Double2 pi{0x1.921fb54442d18p+1, 0x1.1a62633145c07p-53};

// The angle whose tangent is 1 / z, for z from 64; with `sign` 1 its hyperbolic sister.
constexpr Double2 inverseTangent(double z, int sign) {
    Double2 power = Double2(1) / z, sum = power;
    for (int k = 3; k < 21; k += 2) {
        power = power / z / (sign * z);
        sum = sum + power / k;
    }
    return sum;
}

// ln(1 + k/256), from ln(n / (n - 1)) = 2 atanh(1 / (2n - 1)).
constexpr std::array<Double2, 257> logarithms = [] {
    std::array<Double2, 257> t{};
    for (int k = 1; k <= 256; k++) t[k] = t[k - 1] + 2 * inverseTangent(511 + 2 * k, 1);
    return t;
}();
constexpr Double2 ln2 = logarithms[256];

// 256 pairs {ln(1 + k/256) rounded toward zero, 1 / (1 + k/256)}. The last pair belongs to 2, so that the logarithms of
// the values just below a power of two and of those just above it meet.
constexpr std::array<double, 512> logs = [] {
    std::array<double, 512> t{};
    for (int k = 0; k < 255; k++) {
        t[2 * k] = towardZero(logarithms[k]);
        t[2 * k + 1] = 256. / (256 + k);
    }
    t[510] = ln2.hi;
    t[511] = 0.5;
    return t;
}();

// Numbers i / 128 from sqrt(1/2) to sqrt(2): the double next to their inverse, and its negative logarithm.
struct Reciprocal {
    double inverse;
    Double2 log;
};
constexpr std::array<Reciprocal, 91> reciprocals = [] {
    std::array<Reciprocal, 91> t{};
    for (int i = 91; i <= 181; i++) {
        const double inverse = 128. / i;
        const Double2 log = i < 128 ? logarithms[4 * i - 256] - ln2 : logarithms[2 * i - 256];
        t[i - 91] = {inverse, log - (exactProduct(inverse, i / 128.) - 1)};
    }
    return t;
}();

// 2^(k/128).
constexpr std::array<Double2, 128> roots = [] {
    const Double2 x = ln2 / 128;
    Double2 term = 1, root = 1;
    for (int k = 1; k < 16; k++) root = root + (term = term * x / k);

    std::array<Double2, 128> t{1};
    for (int k = 1; k < 128; k++) t[k] = t[k - 1] * root;
    return t;
}();

// 2^(k/64), divided by the constant term of the exponent's polynomial.
constexpr std::array<double, 64> exponents = [] {
    std::array<double, 64> t{};
    for (int k = 0; k < 64; k++) t[k] = roots[2 * k].hi * 0.009670371139572339;
    return t;
}();

// exponents[8 * i + k] as the product of a number for i and one for k, each the sum of two floats: the first ones for
// all i, what these lack, and the same for all k. Multiplied with fused steps they give the table in single precision.
constexpr std::array<std::array<float, 8>, 4> exponentFactors = [] {
    std::array<std::array<float, 8>, 4> t{};
    for (int i = 0; i < 8; i++) {
        const double a = exponents[8 * i], b = exponents[i] / exponents[0];
        t[0][i] = static_cast<float>(a);
        t[1][i] = static_cast<float>(a - t[0][i]);
        t[2][i] = static_cast<float>(b);
        t[3][i] = static_cast<float>(b - t[2][i]);
    }
    return t;
}();

// sin(2 pi k / 64).
constexpr std::array<Double2, 64> exactSines = [] {
    std::array<Double2, 64> t{};
    for (int k = 1; k <= 16; k++) {
        const Double2 x = pi * (k / 32.), minusSquare = -(x * x);
        Double2 term = x, sum = x;
        for (int i = 3; i < 37; i += 2) sum = sum + (term = term * minusSquare / (i * (i - 1)));
        t[k] = t[32 - k] = sum;
        t[32 + k] = t[(64 - k) % 64] = -sum;
    }
    return t;
}();

// The half turn keeps the short constant that results have always had.
constexpr std::array<double, 64> sines = [] {
    std::array<double, 64> t{};
    for (int k = 0; k < 64; k++) t[k] = exactSines[k].hi;
    t[32] = 1.2246e-16;
    return t;
}();

// The angle whose tangent is k / 64, in steps of atan(64 / (4096 + k (k - 1))).
constexpr std::array<Double2, 65> angles = [] {
    std::array<Double2, 65> t{};
    for (int k = 1; k <= 64; k++) t[k] = t[k - 1] + inverseTangent(64 + k * (k - 1) / 64., -1);
    return t;
}();

// The digits of 1 / (2 pi), from 2^64 down.
constexpr uint64_t inverseTurn[] = {
    0x0000000000000000, 0x28be60db9391054a, 0x7f09d5f47d4d3770, 0x36d8a5664f10e410, 0x7f9458eaf7aef158,
    0x6dc91b8e909374b8, 0x01924bba82746487, 0x3f877ac72c4a69cf, 0xba208d7d4baed121, 0x3a671c09ad17df90,
    0x4e64758e60d4ce7d, 0x272117e2ef7e4a0e, 0xc7fe25fff7816603, 0xfbcbc462d6829b47, 0xdb4d9fb3c9f2c26d,
    0xd3d18fd9a797fa8b, 0x5d49eeb1faf97c5e, 0xcf41ce7de294a4ba, 0x9afed7ec47e35742, 0x1580cc11bf1edaea,
};

// The same tables for arithmetic in T.
template <class T, std::size_t n>
constexpr std::array<T, n> rounded(const std::array<double, n>& t) {
    std::array<T, n> r{};
    for (std::size_t i = 0; i < n; i++) r[i] = static_cast<T>(t[i]);
    return r;
}

template <class T>
constexpr auto logsOf = rounded<T>(logs);
template <class T>
constexpr auto exponentsOf = rounded<T>(exponents);

}  // namespace kx::tables
