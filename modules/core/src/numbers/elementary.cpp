// Every function is computed as the sum of two doubles, whose error is far below a unit in the last place of the first,
// and rounded once. A table brings the argument so close to a known value that a few terms of the function's power
// series do for the rest.
#include "core/src/numbers/elementary.hpp"

#include <algorithm>
#include <bit>
#include <cmath>
#include <cstdint>
#include <limits>
#include <utility>

#include "core/src/numbers/math_tables.hpp"

namespace kx::math {

namespace {

using tables::Double2, tables::exactProduct, tables::polynomial, tables::quickSum, tables::pi, tables::ln2;

constexpr double infinity = std::numeric_limits<double>::infinity(), nan = std::numeric_limits<double>::quiet_NaN();

// The sum of numbers, none larger than the sum of those before it unless that is 0, and of a small rest.
template <class... T>
Double2 orderedSum(double rest, double first, T... smaller) {
    Double2 sum(first, rest);
    const auto add = [&](double v) {
        const Double2 s = quickSum(sum.hi, v);
        sum = {s.hi, s.lo + sum.lo};
    };
    (add(smaller), ...);
    return quickSum(sum.hi, sum.lo);
}

Double2 sqrt(Double2 x) {
    const double s = std::sqrt(x.hi);
    const Double2 square = exactProduct(s, s);
    return s == 0 ? s : quickSum(s, ((x.hi - square.hi) - square.lo + x.lo) / (2 * s));
}

// ---- Exponents and logarithms ----

int exponentOf(double x) { return static_cast<int>(std::bit_cast<uint64_t>(x) >> 52 & 2047) - 1023; }

double powerOfTwo(int n) { return std::bit_cast<double>(static_cast<uint64_t>(n + 1023) << 52); }

// The power of two that brings x near to 1.
int scaleOf(double x) { return std::max(-exponentOf(x), -1022); }

// x * 2^n for an x around 1.
double scaled(Double2 x, int n) {
    if (std::abs(n) < 1020) return x.hi * powerOfTwo(n);
    // Below the least normal number are fewer digits. Next to it x loses the same ones, in one rounding.
    const double least = std::ldexp(0x1p-1022, -n);
    if (x.hi < least) x.hi = (least + x).hi - least;
    return std::ldexp(x.hi, n);
}

double exp(Double2 x) {
    if (!(std::abs(x.hi) < 1100)) return x.hi > 0 ? infinity : x.hi < 0 ? 0 : nan;
    constexpr Double2 step = ln2 / 128;
    const double n = std::rint(x.hi * (1 / step.hi));
    const double r = std::fma(n, -step.hi, x.hi) + std::fma(n, -step.lo, x.lo);
    const double p = std::fma(r * r, polynomial(r, 1. / 720, 1. / 120, 1. / 24, 1. / 6, 1. / 2), r);
    const int k = static_cast<int>(n);
    const Double2 root = tables::roots[k & 127];
    return scaled(quickSum(root.hi, std::fma(root.hi, p, root.lo)), k >> 7);
}

// ln x for positive finite x.
Double2 logarithm(double x) {
    if (x < 0x1p-1022) return logarithm(x * 0x1p54) - 54 * ln2;
    // x = 2^n m, and m is close to a number with a known logarithm.
    const auto bits = std::bit_cast<int64_t>(x), exponent = (bits - std::bit_cast<int64_t>(0x1.6a09e667f3bcdp-1)) >> 52;
    const double m = std::bit_cast<double>(bits - (exponent << 52)), n = static_cast<double>(exponent);
    const auto& near = tables::reciprocals[static_cast<int>(m * 128 + 0.5) - 91];
    const Double2 whole = exactProduct(n, ln2.hi), p = exactProduct(m, near.inverse);
    const double z = p.hi - 1;
    const Double2 square = exactProduct(z, z);
    const double cube = square.hi * z * polynomial(z, 1. / 9, -1. / 8, 1. / 7, -1. / 6, 1. / 5, -1. / 4, 1. / 3);
    const double rest = whole.lo + n * ln2.lo + near.log.lo + (p.lo - (z - square.hi) * p.lo - square.lo / 2 + cube);
    return orderedSum(rest, whole.hi, near.log.hi, z, -square.hi / 2);
}

// The logarithm of e to the base 10 = 8 (1 + 64/256).
constexpr Double2 log10e = 1 / (3 * ln2 + tables::logarithms[64]);

double logarithm(double x, Double2 unit) {
    if (x > 0 && x < infinity) return (logarithm(x) * unit).hi;
    return x == 0 ? -infinity : x > 0 ? x : nan;
}

// ---- Angles ----

// `steps` 64ths of a turn and `rest`, which is at most half a step.
struct Angle {
    int steps;
    Double2 rest;
};

Angle reduced(double x) {
    constexpr Double2 step = pi / 32;
    if (std::abs(x) < 0x1p27) {
        constexpr double stepRest = -0x1.f1976b7ed8fbcp-114;
        const double n = std::rint(x * (1 / step.hi));
        const Double2 p = exactProduct(n, step.lo);
        return {static_cast<int>(n), std::fma(n, -step.hi, x) - Double2(p.hi, std::fma(n, stepRest, p.lo))};
    }
    if (!(std::abs(x) < infinity)) return {0, nan};

    // x / (2 pi) in units of 2^-128 and without whole turns: the 53 digits of x times the 192 of 1 / (2 pi) that
    // matter.
    using uint128 = unsigned __int128;
    const int first = exponentOf(x) - 52 + 64;
    const auto digits = [&](int i) {
        const uint64_t* w = &tables::inverseTurn[first / 64 + i];
        return static_cast<uint64_t>((uint128(w[0]) << 64 | w[1]) << first % 64 >> 64);
    };
    const uint64_t m = (std::bit_cast<uint64_t>(x) & 0xfffffffffffff) | 0x10000000000000;
    uint128 turn = (uint128(m * digits(0)) << 64) + uint128(m) * digits(1) + (uint128(m) * digits(2) >> 64);
    if (x < 0) turn = -turn;
    const int steps = static_cast<int>((turn + (uint128(1) << 121)) >> 122);
    const auto rest = static_cast<__int128>(turn - (uint128(steps) << 122));
    const auto hi = static_cast<double>(rest), lo = static_cast<double>(rest - static_cast<__int128>(hi));
    return {steps, Double2(hi, lo) * (step * 0x1p-122)};
}

// The sine of an angle and some more steps.
Double2 sine(Angle a, int more = 0) {
    const Double2 s = tables::exactSines[(a.steps + more) & 63], c = tables::exactSines[(a.steps + more + 16) & 63];
    const Double2 r = a.rest, p = exactProduct(c.hi, r.hi);
    const double z = r.hi * r.hi;
    const double sinRest = r.hi * z * polynomial(z, 1. / 362880, -1. / 5040, 1. / 120, -1. / 6);
    const double cosRest = z * polynomial(z, 1. / 40320, -1. / 720, 1. / 24, -1. / 2);
    return orderedSum(s.lo + p.lo + (c.lo * r.hi + c.hi * r.lo + c.hi * sinRest + s.hi * cosRest), s.hi, p.hi);
}

Double2 cosine(Angle a) { return sine(a, 16); }

// The angle of the point (x, y), or (-x, y) if `left`, for x and y from 0, which are not both 0.
double angle(Double2 y, Double2 x, bool left) {
    const bool steep = y.hi > x.hi;
    if (steep) std::swap(x, y);
    // The tangent of the rest is (y - t x) / (x + t y), where t = k / 64 is the tangent next to y / x.
    const double k = std::rint(y.hi / x.hi * 64), t = k / 64;
    const Double2 tx = exactProduct(t, x.hi);
    const double width = std::fma(t, y.hi, x.hi), widthRest = std::fma(t, y.hi, x.hi - width) + (x.lo + t * y.lo);
    const Double2 r = Double2(y.hi - tx.hi, y.lo - t * x.lo - tx.lo) / Double2(width, widthRest);
    const double z = r.hi * r.hi, cube = r.hi * z * polynomial(z, 1. / 9, -1. / 7, 1. / 5, -1. / 3);

    const Double2 a = tables::angles[static_cast<int>(k)];
    const double halves = steep ? 0.5 : left, sign = steep == left ? 1 : -1;
    return orderedSum(halves * pi.lo + sign * (a.lo + r.lo + cube), halves * pi.hi, sign * a.hi, sign * r.hi).hi;
}

}  // namespace

double sin(double x) { return x == 0 ? x : sine(reduced(x)).hi; }
double cos(double x) { return cosine(reduced(x)).hi; }

SinCos sincos(double x) {
    const Angle a = reduced(x);
    return {x == 0 ? x : sine(a).hi, cosine(a).hi};
}

double acos(double x) {
    if (!(std::abs(x) <= 1)) return nan;
    return angle(sqrt(1 - exactProduct(x, x)), std::abs(x), x < 0);
}

double atan2(double y, double x) {
    if (x != x || y != y) return nan;
    double ax = std::abs(x), ay = std::abs(y);
    if (x > 0 && ay < 0x1p-30 * ax) return y / x;
    if (ax == infinity || ay == infinity) {
        ax = ax == infinity;
        ay = ay == infinity;
    } else if (ay == 0) {
        ax = 1;
    } else {
        const double scale = powerOfTwo(scaleOf(std::max(ax, ay)));
        ax *= scale;
        ay *= scale;
    }
    return std::copysign(angle(ay, ax, std::signbit(x)), y);
}

double exp(double x) { return exp(Double2(x)); }
double log(double x) { return logarithm(x, 1); }
double log10(double x) { return logarithm(x, log10e); }

double pow(double x, double y) {
    if (y == 0 || x == 1) return 1;
    if (x != x || y != y) return nan;
    const bool whole = std::floor(y) == y, odd = whole && std::floor(y / 2) * 2 != y;
    const double size = std::abs(x), sign = odd ? std::copysign(1, x) : 1;
    if (size == 0 || size == infinity) return sign * ((size > 0) == (y > 0) ? infinity : 0);
    if (x < 0 && !whole) return nan;
    return sign * exp(logarithm(size) * std::clamp(y, -0x1p70, 0x1p70));
}

}  // namespace kx::math
