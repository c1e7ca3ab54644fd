// Blocks of 32 values between memory of any depth and vectors of float or double: what the conversion kernels, plain
// and scaled, are made of. Storing follows saturate_cast.
#pragma once

#include "core/src/copying/kernels.hpp"
#include "core/src/numbers/row_loops.hpp"
#include "core/src/numbers/simd.hpp"
#include "kestrix2/core/mat.hpp"

namespace kx {

// Runs a conversion kernel over a whole array. `scale` is the kernel's alpha and beta.
void convertArray(BinaryFunc convert, Mat src, OutputArray dst, int depth, double* scale = nullptr);

// Whether src * alpha + beta may be taken in single precision: not where this rounds large numbers of which the result
// is the small difference.
bool suitsFloats(int sdepth, int ddepth, double alpha, double beta);

// The kernel of getConvertScaleFunc, or where single precision doesn't do, one that takes the sum in double precision.
BinaryFunc chooseScaleFunc(int sdepth, int ddepth, double alpha, double beta);

// The kernel of `convertTo`: that of getConvertFunc for a scale of 1 without a shift.
BinaryFunc chooseConvertFunc(int sdepth, int ddepth, double alpha, double beta);

}  // namespace kx

namespace kx::convert {

using namespace simd;

constexpr int kBlock = 32;
struct Floats {
    f32x8 v[4];
};
struct Doubles {
    f64x4 low[4], high[4];  // halves of every 8 values
};

template <class S>
inline f32x8 loadFloats8(const S* p) {
    if constexpr (std::is_same_v<S, double>)
        return toFloat(load<f64x4>(p), load<f64x4>(p + 4));
    else if constexpr (std::is_same_v<S, float16_t>)
        return loadFloat16(p);
    else
        return loadAs<f32x8>(p);
}

template <class S>
inline Floats loadFloats(const S* p) {
    return {loadFloats8(p), loadFloats8(p + 8), loadFloats8(p + 16), loadFloats8(p + 24)};
}

template <class S>
inline Doubles loadDoubles(const S* p) {
    Doubles d;
    for (int k = 0; k < 4; k++, p += 8) {
        if constexpr (sizeof(S) >= 4) {
            d.low[k] = loadAs<f64x4>(p);
            d.high[k] = loadAs<f64x4>(p + 4);
        } else {
            const f32x8 f = loadFloats8(p);
            d.low[k] = toDoubleLow(f);
            d.high[k] = toDoubleHigh(f);
        }
    }
    return d;
}

template <class D>
inline void storeInts(D* p, s32x8 a, s32x8 b, s32x8 c, s32x8 d) {
    if constexpr (sizeof(D) == 1) {
        store(p, narrow<simd::Vec<D>>(a, b, c, d));
    } else if constexpr (sizeof(D) == 2) {
        store(p, narrow<simd::Vec<D>>(a, b));
        store(p + 16, narrow<simd::Vec<D>>(c, d));
    } else {
        store(p, a);
        store(p + 8, b);
        store(p + 16, c);
        store(p + 24, d);
    }
}

template <class D>
inline void storeValues(D* p, const Floats& f) {
    if constexpr (std::is_integral_v<D>) {
        const auto round = [&](int k) { return roundToInt<D>(f.v[k]); };
        storeInts(p, round(0), round(1), round(2), round(3));
    } else {
        for (int k = 0; k < 4; k++, p += 8) {
            if constexpr (std::is_same_v<D, float16_t>) {
                storeFloat16(p, f.v[k]);
            } else if constexpr (std::is_same_v<D, float>) {
                store(p, f.v[k]);
            } else {
                store(p, toDoubleLow(f.v[k]));
                store(p + 4, toDoubleHigh(f.v[k]));
            }
        }
    }
}

template <Halves H, class D>
inline void storeValues(D* p, const Doubles& d) {
    if constexpr (std::is_integral_v<D>) {
        const auto round = [&](int k) { return roundToInt<H>(d.low[k], d.high[k]); };
        storeInts(p, round(0), round(1), round(2), round(3));
    } else if constexpr (std::is_same_v<D, double>) {
        for (int k = 0; k < 4; k++) {
            store(p + 8 * k, d.low[k]);
            store(p + 8 * k + 4, d.high[k]);
        }
    } else {
        const auto single = [&](int k) { return toFloat(d.low[k], d.high[k]); };
        storeValues(p, Floats{single(0), single(1), single(2), single(3)});
    }
}

}  // namespace kx::convert
