// The math of single values, written so that compilers turn the loops over runs into vector code: selects in place of
// branches, bit fields, table reads.
//
// Results are the same bits on every processor and at every vector width. Some functions round a value in a block of
// neighbours another way than a single one, and are told which it is.
#include <algorithm>
#include <bit>
#include <cmath>
#include <limits>
#include <type_traits>

#include "core/src/numbers/math_tables.hpp"
#include "core/src/numbers/mathfuncs_core.hpp"
#include "core/src/numbers/row_loops.hpp"
#include "core/src/numbers/simd.hpp"
#include "kestrix2/core/hal/mathfuncs.hpp"
#include "kestrix2/core/saturate.hpp"

namespace kx::hal {
namespace {

using tables::polynomial;

// ---- Vectors and angles ----

// The angle of (x, y), from an odd polynomial in the ratio of the shorter to the longer side. Off by up to 0.01
// degrees.
inline float degreesOf(float y, float x, bool inBlock) {
    const float ax = std::abs(x), ay = std::abs(y);
    const bool flat = ax >= ay;
    const float shorter = ay < ax ? ay : ax, longer = ay < ax ? ax : ay;
    // What is added makes 0 of 0 / 0. Beside a longer side that is short itself it would count.
    const float ofZero = longer == 0 ? 1.f : 0.f, added = longer < 0x1p-38f ? ofZero : 0x1p-52f;
    const float c = shorter / (longer + added), t = c * c;
    const float p = std::fma(std::fma(std::fma(-2.5397246f, t, 8.9140005f), t, -18.667446f), t, 57.283627f);
    const float steep = inBlock ? 90 - c * p : std::fma(-c, p, 90.f);
    float a = flat ? c * p : steep;
    a = x < 0 ? 180 - a : a;
    return y < 0 ? 360 - a : a;
}

constexpr float angleScale(bool inDegrees) { return inDegrees ? 1 : 0.017453292f; }

// How many angles of a run are computed in blocks. Double-precision ones pass through single precision, 128 at a time.
template <class T>
int anglesInBlocks(int n, bool inPlace) {
    const int whole = sizeof(T) == 4 ? 0 : valuesInBlocks(n, 128), rest = n - whole;
    return whole + (rest < 8 ? 0 : inPlace && sizeof(T) == 4 ? valuesInBlocks(rest, 8) : rest);
}

// Calls f(begin, end, y, x) for parts of a run, with vectors of the same directions that floats can hold.
template <class F>
void forDirections(const float* y, const float* x, int n, F f) {
    f(0, n, y, x);
}
template <class F>
void forDirections(const double* ys, const double* xs, int n, F f) {
    using namespace simd;
    constexpr int part = 256;
    constexpr double shortest = 0x1p-100, longest = 0x1p127;
    // The upper half of a double, without its sign, orders them well enough. The lower ones become zeros.
    const auto size = [](double v) { return splat<u32x8>(static_cast<uint32_t>(std::bit_cast<uint64_t>(v) >> 32)); };
    const u32x8 upper = as<u32x8>(splat<u64x4>(uint64_t(INT32_MAX) << 32));
    for (int begin = 0; begin < n; begin += part) {
        const int length = std::min(part, n - begin), last = length - f64x4::lanes;
        const double *y = ys + begin, *x = xs + begin;
        u32x8 low = ~u32x8{}, high = {};
        const auto look = [&](int i) {
            const u32x8 v = max(load<u32x8>(y + i) & upper, load<u32x8>(x + i) & upper);
            low = min(low, v - splat<u32x8>(1));  // passes over 0
            high = max(high, v);
        };
        for (int i = 0; i < last; i += f64x4::lanes) look(i);
        if (last >= 0) look(last);
        double scaledY[part], scaledX[part];
        if (last < 0 || any((low < size(shortest)) | (high >= size(longest)))) {
            for (int i = 0; i < length; i++) {
                const double v = std::max(std::abs(y[i]), std::abs(x[i]));
                const bool isFar = (0 < v && v < shortest) || (v > longest && std::isfinite(v));
                const int exponent = isFar ? std::ilogb(v) : 0;
                scaledY[i] = std::ldexp(y[i], -exponent);
                scaledX[i] = std::ldexp(x[i], -exponent);
            }
            y = scaledY;
            x = scaledX;
        }
        f(begin, begin + length, y, x);
    }
}

template <class T>
void angles(const T* ys, const T* xs, T* dst, int n, bool inDegrees) {
    const int blocks = anglesInBlocks<T>(n, dst == ys || dst == xs);
    const float scale = angleScale(inDegrees);
    forDirections(ys, xs, n, [=](int begin, int end, const T* y, const T* x) {
        KX_INDEPENDENT
        for (int i = begin; i < end; i++)
            dst[i] = degreesOf((float)y[i - begin], (float)x[i - begin], i < blocks) * scale;
    });
}

template <class T>
inline T lengthOf(T x, T y) {
    return std::sqrt(std::fma(x, x, y * y));
}

template <class T>
void lengths(const T* x, const T* y, T* dst, int n) {
    KX_INDEPENDENT
    for (int i = 0; i < n; i++) dst[i] = lengthOf(x[i], y[i]);
}

struct SinCos {
    float sin, cos;
};

// From the sine and cosine of the nearest 64th of a turn and short series for the rest.
inline SinCos sinCosOf(double angle, double stepsPerUnit) {
    const double steps = angle * stepsPerUnit, whole = std::rint(steps), t = steps - whole;
    const double inTurn = whole - 64 * std::floor(whole * 0x1p-6);  // exact for angles of any size
    const auto k = std::bit_cast<uint64_t>(inTurn + 0x1p52);        // its low bits are the integer

    const double sa = tables::sines[k & 63], ca = tables::sines[(16 - k) & 63];
    const double sb = t * std::fma(-0.00015767166072981726 * t, t, 0.09817477042468103);
    const double cb = std::fma(-0.004817389940423465 * t, t, 1.);
    return {(float)std::fma(sa, cb, ca * sb), (float)std::fma(ca, cb, -(sa * sb))};
}

// ---- Exponent and logarithm ----

template <class T>
struct Format {
    using Bits = std::conditional_t<sizeof(T) == 4, uint32_t, uint64_t>;
    static constexpr int mantissa = std::numeric_limits<T>::digits - 1, bias = std::numeric_limits<T>::max_exponent - 1;
};

// e^v = 2^n e^r, with n in 64ths: they index a table, and the whole part becomes the exponent of the result. What is
// too small for a normal number becomes 0. In a block halves are rounded to n away from zero, in a single value to the
// even one.
template <bool inBlock>
inline double expOf(double v) {
    constexpr double toLowBits = 3 * 0x1p45;  // a sum with it ends in units of 1/64
    const double y = v * (92.33248261689366 / 64);
    double n = y + toLowBits;
    if (inBlock) n += y - (n - toLowBits) == std::copysign(0x1p-7, y) ? std::copysign(0x1p-6, y) : 0;
    const double r = y - (n - toLowBits);
    const double q = polynomial(r, 0.13825440165858396, 0.9945944344074722, 5.7396048189422615, 24.841498169168357,
                                71.67741243389332, 103.4086474621308);
    const auto k = std::bit_cast<uint64_t>(n);
    const double scale = std::bit_cast<double>(((k + 1023 * 64) & ~uint64_t(63)) << 46);
    double e = tables::exponents[k & 63] * scale * q;
    e = v < -709 ? 0 : e;
    return v > 710 ? std::numeric_limits<double>::infinity() : e;
}

// ln v = exponent * ln 2 + ln(1 + k/256) + ln(1 + x), read from the bits of v: its sign does not count, and zero,
// infinity and NaN are read like other numbers.
template <bool inBlock, class T>
inline T logOf(T v) {
    using F = Format<T>;
    using Bits = typename F::Bits;
    constexpr int low = F::mantissa - 8;
    const Bits u = std::bit_cast<Bits>(v);
    const int k = (u >> low) & 255, exponent = (u >> F::mantissa) & (2 * F::bias + 1);
    const bool last = k == 255;  // the table counts it from the next power of two
    const T m = std::bit_cast<T>((u & ((Bits(1) << low) - 1)) | (Bits(F::bias) << F::mantissa)) - 1;
    const T x = std::fma(m, T(256) / (256 + k + last), last ? T(-1) / 512 : 0);
    const T base = std::fma(T(exponent - F::bias), T(0.6931471805599453), tables::logsOf<T>[2 * k]);
    if constexpr (sizeof(T) == 4) {
        return std::fma(x, polynomial(x, 1 / 3.f, -0.5f, 1), base);
    } else {
        const T d = x * x;
        const T odd = polynomial(d, 0.14285714285714288, 0.2, 1 / 3., 1);
        const T even = polynomial(d, -0.125, -1 / 6., -0.25, -0.5);
        return inBlock ? std::fma(d, even, std::fma(x, odd, base)) : base + std::fma(d, even, x * odd);
    }
}

void exponents(const double* src, double* dst, int n) {
    const int blocks = valuesInBlocks(n, 4, src, dst);
    KX_INDEPENDENT
    for (int i = 0; i < blocks; i++) dst[i] = expOf<true>(src[i]);
    for (int i = blocks; i < n; i++) dst[i] = expOf<false>(src[i]);
}

// The same in single precision, without a difference between blocks and single values. Eight values look up the table
// through its factors, which stay in registers.
void exponents(const float* src, float* dst, int n) {
    using namespace simd;
    constexpr float toLowBits = 3 * 0x1p16f;
    const auto all = [](float c) { return splat<f32x8>(c); };
    const auto& factors = tables::exponentFactors;
    const f32x8 a = load<f32x8>(&factors[0]), aRest = load<f32x8>(&factors[1]);
    const f32x8 b = load<f32x8>(&factors[2]), bRest = load<f32x8>(&factors[3]);
    forBlocks<8>(src, dst, n, [&](const float* s, float* d) {
        const f32x8 v = load<f32x8>(s), y = v * all(92.33248f / 64), n = y + all(toLowBits),
                    r = y - (n - all(toLowBits));
        f32x8 q = r + all(5.739531f);
        for (float c : {24.8415f, 71.677414f, 103.408646f}) q = fma(q, r, all(c));

        const u32x8 k = as<u32x8>(n), whole = (k + splat<u32x8>(127 * 64)) & splat<u32x8>(~63);
        const f32x8 ak = permute(a, k >> 3), bk = permute(b, k);
        const f32x8 root = fma(ak, bk, fma(permute(aRest, k >> 3), bk, ak * permute(bRest, k)));
        const f32x8 e = select(v < all(-88), f32x8{}, root * as<f32x8>(whole << 17) * q);
        store(d, select(v > all(89), all(std::numeric_limits<float>::infinity()), e));
    });
}

template <class T>
void logarithms(const T* src, T* dst, int n) {
    const int blocks = sizeof(T) == 4 ? n : valuesInBlocks(n, 2, src, dst);
    KX_INDEPENDENT
    for (int i = 0; i < blocks; i++) dst[i] = logOf<true>(src[i]);
    for (int i = blocks; i < n; i++) dst[i] = logOf<false>(src[i]);
}

template <class T>
void squareRoots(const T* src, T* dst, int n) {
    KX_INDEPENDENT
    for (int i = 0; i < n; i++) dst[i] = std::sqrt(src[i]);
}

template <class T>
void inverseSquareRoots(const T* src, T* dst, int n) {
    KX_INDEPENDENT
    for (int i = 0; i < n; i++) dst[i] = 1 / std::sqrt(src[i]);
}

}  // namespace

template <class T>
void cartToPolar(const T* xs, const T* ys, T* magnitude, T* angle, int n, bool inDegrees) {
    const int blocks = anglesInBlocks<T>(n, false);
    const float scale = angleScale(inDegrees);
    forDirections(ys, xs, n, [=](int begin, int end, const T* y, const T* x) {
        KX_INDEPENDENT
        for (int i = begin; i < end; i++) {
            const float degrees = degreesOf((float)y[i - begin], (float)x[i - begin], i < blocks);
            magnitude[i] = lengthOf(xs[i], ys[i]);
            angle[i] = degrees * scale;
        }
    });
}
template void cartToPolar(const float*, const float*, float*, float*, int, bool);
template void cartToPolar(const double*, const double*, double*, double*, int, bool);

template <class T>
void polarToCart(const T* magnitude, const T* angle, T* x, T* y, int n, bool inDegrees) {
    const double stepsPerUnit = inDegrees ? 64 / 360. : 10.185916357881302, turn = inDegrees ? 360 : 6.283185307179586;
    const auto convert = [=](auto lengthAt) {
        KX_INDEPENDENT
        for (int i = 0; i < n; i++) {
            // Single precision is enough for an angle within a turn. Beyond, it would lose more and more of it.
            const double single = (float)angle[i], exact = std::abs(angle[i]) > turn ? angle[i] : single;
            const SinCos a = sinCosOf(exact, stepsPerUnit);
            const T length = lengthAt(i);
            x[i] = a.cos * length;
            y[i] = a.sin * length;
        }
    };
    magnitude ? convert([=](int i) { return magnitude[i]; }) : convert([](int) { return 1; });
}
template void polarToCart(const float*, const float*, float*, float*, int, bool);
template void polarToCart(const double*, const double*, double*, double*, int, bool);

template <class T>
void integerPower(const void* _src, void* _dst, int n, int p) {
    const T* src = static_cast<const T*>(_src);
    T* dst = static_cast<T*>(_dst);
    if constexpr (std::is_integral_v<T>) {
        if (p < 0) {  // 1 / v^|p|, halves away from zero; the largest number for 1 / 0
            const T ofMinusOne = p % 2 ? -1 : 1, ofTwo = p == -1;
            for (int i = 0; i < n; i++) {
                const int v = src[i];
                const T r = v == 1 ? 1 : v == -1 ? ofMinusOne : v == 2 ? ofTwo : v == -2 ? -ofTwo : 0;
                dst[i] = v == 0 ? std::numeric_limits<T>::max() : r;
            }
            return;
        }
    }
    // Single precision holds every power that fits 16 bits, and keeps the others too large.
    using Work = std::conditional_t<sizeof(T) < 4, float, std::conditional_t<std::is_integral_v<T>, uint32_t, T>>;

    // A few hundred values at a time, so that the loop over the bits of p can be the outer one.
    constexpr int maxRun = 256;
    Work square[maxRun], product[maxRun];
    for (; n > 0; n -= maxRun, src += maxRun, dst += maxRun) {
        const int run = std::min(n, maxRun);
        for (int i = 0; i < run; i++) {
            square[i] = static_cast<Work>(src[i]);
            product[i] = 1;
        }
        if (std::is_floating_point_v<T> && p < 0)
            for (int i = 0; i < run; i++) square[i] = 1 / square[i];
        for (unsigned rest = p < 0 ? 0u - p : p; rest > 1; rest /= 2) {
            if (rest % 2)
                for (int i = 0; i < run; i++) product[i] *= square[i];
            for (int i = 0; i < run; i++) square[i] *= square[i];
        }
        for (int i = 0; i < run; i++) {
            const Work r = square[i] * product[i];
            dst[i] = std::is_same_v<T, int> ? (T)r : saturate_cast<T>(r);
        }
    }
}
template void integerPower<uchar>(const void*, void*, int, int);
template void integerPower<schar>(const void*, void*, int, int);
template void integerPower<ushort>(const void*, void*, int, int);
template void integerPower<short>(const void*, void*, int, int);
template void integerPower<int>(const void*, void*, int, int);
template void integerPower<float>(const void*, void*, int, int);
template void integerPower<double>(const void*, void*, int, int);

template <class T>
void realPower(const T* src, T* dst, int n, double p) {
    constexpr T infinity = std::numeric_limits<T>::infinity();
    const T nan = std::bit_cast<T>(typename Format<T>::Bits(-1) >> 1);
    const T ofZero = p < 0 ? infinity : p > 0 ? 0 : nan, ofInfinity = p < 0 ? 0 : p > 0 ? infinity : nan;

    if (n <= 0) return;
    T power[MaxPowerRun];
    logarithms(src, power, n);
    if (const T factor = T(p); factor == p)  // the same product, without a detour to double precision
        for (int i = 0; i < n; i++) power[i] *= factor;
    else
        for (int i = 0; i < n; i++) power[i] = T(power[i] * p);
    exponents(power, power, n);
    KX_INDEPENDENT
    for (int i = 0; i < n; i++) {  // the logarithm read any bits as a positive number
        const T v = src[i], r = v == 0 ? ofZero : v == infinity ? ofInfinity : power[i];
        dst[i] = v >= 0 ? r : nan;
    }
}
template void realPower(const float*, float*, int, double);
template void realPower(const double*, double*, int, double);

namespace cpu_baseline {

void fastAtan32f(const float* y, const float* x, float* dst, int n, bool deg) { angles(y, x, dst, n, deg); }
void fastAtan64f(const double* y, const double* x, double* dst, int n, bool deg) { angles(y, x, dst, n, deg); }
void fastAtan2(const float* y, const float* x, float* dst, int n, bool deg) { angles(y, x, dst, n, deg); }
float fastAtan2(float y, float x) { return degreesOf(y, x, false); }
void magnitude32f(const float* x, const float* y, float* dst, int n) { lengths(x, y, dst, n); }
void magnitude64f(const double* x, const double* y, double* dst, int n) { lengths(x, y, dst, n); }
void exp32f(const float* src, float* dst, int n) { exponents(src, dst, n); }
void exp64f(const double* src, double* dst, int n) { exponents(src, dst, n); }
void log32f(const float* src, float* dst, int n) { logarithms(src, dst, n); }
void log64f(const double* src, double* dst, int n) { logarithms(src, dst, n); }
void sqrt32f(const float* src, float* dst, int n) { squareRoots(src, dst, n); }
void sqrt64f(const double* src, double* dst, int n) { squareRoots(src, dst, n); }
void invSqrt32f(const float* src, float* dst, int n) { inverseSquareRoots(src, dst, n); }
void invSqrt64f(const double* src, double* dst, int n) { inverseSquareRoots(src, dst, n); }

}  // namespace cpu_baseline
}  // namespace kx::hal

namespace kx::details {

const float* getExpTab32f() { return tables::exponentsOf<float>.data(); }
const double* getExpTab64f() { return tables::exponentsOf<double>.data(); }
const float* getLogTab32f() { return tables::logsOf<float>.data(); }
const double* getLogTab64f() { return tables::logsOf<double>.data(); }

}  // namespace kx::details

// One build of this code serves every processor, so each exported function has one place to go.
namespace kx::hal {

void fastAtan32f(const float* y, const float* x, float* dst, int n, bool angleInDegrees) {
    cpu_baseline::fastAtan32f(y, x, dst, n, angleInDegrees);
}
void fastAtan64f(const double* y, const double* x, double* dst, int n, bool angleInDegrees) {
    cpu_baseline::fastAtan64f(y, x, dst, n, angleInDegrees);
}
void fastAtan2(const float* y, const float* x, float* dst, int n, bool angleInDegrees) {
    fastAtan32f(y, x, dst, n, angleInDegrees);
}

void magnitude32f(const float* x, const float* y, float* dst, int n) { cpu_baseline::magnitude32f(x, y, dst, n); }
void magnitude64f(const double* x, const double* y, double* dst, int n) { cpu_baseline::magnitude64f(x, y, dst, n); }
void magnitude(const float* x, const float* y, float* dst, int n) { magnitude32f(x, y, dst, n); }
void magnitude(const double* x, const double* y, double* dst, int n) { magnitude64f(x, y, dst, n); }

void exp32f(const float* src, float* dst, int n) { cpu_baseline::exp32f(src, dst, n); }
void exp64f(const double* src, double* dst, int n) { cpu_baseline::exp64f(src, dst, n); }
void exp(const float* src, float* dst, int n) { exp32f(src, dst, n); }
void exp(const double* src, double* dst, int n) { exp64f(src, dst, n); }

void log32f(const float* src, float* dst, int n) { cpu_baseline::log32f(src, dst, n); }
void log64f(const double* src, double* dst, int n) { cpu_baseline::log64f(src, dst, n); }
void log(const float* src, float* dst, int n) { log32f(src, dst, n); }
void log(const double* src, double* dst, int n) { log64f(src, dst, n); }

void sqrt32f(const float* src, float* dst, int n) { cpu_baseline::sqrt32f(src, dst, n); }
void sqrt64f(const double* src, double* dst, int n) { cpu_baseline::sqrt64f(src, dst, n); }
void sqrt(const float* src, float* dst, int n) { sqrt32f(src, dst, n); }
void sqrt(const double* src, double* dst, int n) { sqrt64f(src, dst, n); }

void invSqrt32f(const float* src, float* dst, int n) { cpu_baseline::invSqrt32f(src, dst, n); }
void invSqrt64f(const double* src, double* dst, int n) { cpu_baseline::invSqrt64f(src, dst, n); }
void invSqrt(const float* src, float* dst, int n) { invSqrt32f(src, dst, n); }
void invSqrt(const double* src, double* dst, int n) { invSqrt64f(src, dst, n); }

}  // namespace kx::hal
