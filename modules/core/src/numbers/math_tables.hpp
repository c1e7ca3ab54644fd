// Tables of the math kernels: powers of two, logarithms and sines, computed by the compiler.
//
// Each entry is derived from its definition in 106-bit arithmetic and rounded once, so it holds the same bits whichever
// compiler and math library build the code.
#pragma once

#include <array>
#include <bit>
#include <cstddef>
#include <cstdint>

namespace kx::tables {

// The unevaluated sum of two doubles, |lo| <= ulp(hi) / 2.
struct Double2 {
    double hi, lo = 0;
};

constexpr Double2 quickSum(double a, double b) {  // |a| >= |b|
    const double s = a + b;
    return {s, b - (s - a)};
}

constexpr Double2 operator+(Double2 a, Double2 b) {
    const double s = a.hi + b.hi, t = s - a.hi;
    return quickSum(s, (a.hi - (s - t)) + (b.hi - t) + (a.lo + b.lo));
}

constexpr Double2 operator*(Double2 a, Double2 b) {
    const auto upperHalf = [](double v) { return v * 134217729 - (v * 134217729 - v); };
    const double p = a.hi * b.hi, ah = upperHalf(a.hi), al = a.hi - ah, bh = upperHalf(b.hi), bl = b.hi - bh;
    return quickSum(p, ((ah * bh - p) + ah * bl + al * bh) + al * bl + (a.hi * b.lo + a.lo * b.hi));
}

constexpr Double2 operator/(Double2 a, double b) {
    const double q = a.hi / b;
    const Double2 rest = a + Double2{-q} * Double2{b};
    return quickSum(q, rest.hi / b);
}

constexpr double towardZero(Double2 positive) {
    return positive.lo < 0 ? std::bit_cast<double>(std::bit_cast<int64_t>(positive.hi) - 1) : positive.hi;
}

// ln(n / (n - 1)) = 2 atanh(1 / (2n - 1)), for n > 256.
constexpr Double2 logStep(int n) {
    const double z = 2 * n - 1;
    Double2 power = Double2{2} / z, sum = power;
    for (int k = 3; k < 15; k += 2) {
        power = power / z / z;
        sum = sum + power / k;
    }
    return sum;
}

constexpr Double2 ln2 = [] {
    Double2 sum{0};
    for (int n = 257; n <= 512; n++) sum = sum + logStep(n);
    return sum;
}();

// 256 pairs {ln(1 + k/256) rounded toward zero, 1 / (1 + k/256)}. The last pair belongs to 2, so that the logarithms of
// the values just below a power of two and of those just above it meet.
constexpr std::array<double, 512> logs = [] {
    std::array<double, 512> t{0, 1};
    Double2 sum{0};
    for (int k = 1; k < 255; k++) {
        sum = sum + logStep(256 + k);
        t[2 * k] = towardZero(sum);
        t[2 * k + 1] = 256. / (256 + k);
    }
    t[510] = ln2.hi;
    t[511] = 0.5;
    return t;
}();

// 2^(k/64), divided by the constant term of the exponent's polynomial.
constexpr std::array<double, 64> exponents = [] {
    const Double2 x = ln2 / 64;
    Double2 term{1}, root{1};
    for (int k = 1; k < 16; k++) root = root + (term = term * x / k);

    std::array<double, 64> t{};
    Double2 power{1};
    for (double& v : t) {
        v = power.hi * 0.009670371139572339;
        power = power * root;
    }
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

// sin(2 pi k / 64). The half turn keeps the short constant that results have always had.
constexpr std::array<double, 64> sines = [] {
    constexpr Double2 pi{3.141592653589793, 1.2246467991473532e-16};
    std::array<double, 64> t{};
    for (int k = 1; k <= 16; k++) {
        const Double2 x = pi * Double2{k / 32.}, minusSquare = x * x * Double2{-1};
        Double2 term = x, sum = x;
        for (int i = 3; i < 31; i += 2) sum = sum + (term = term * minusSquare / (i * (i - 1)));
        t[k] = t[32 - k] = sum.hi;
        t[32 + k] = t[(64 - k) % 64] = -sum.hi;
    }
    t[32] = 1.2246e-16;
    return t;
}();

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
