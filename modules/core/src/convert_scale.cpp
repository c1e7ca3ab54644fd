// Conversion of rows from one depth to another with a scale and a shift: dst = src * alpha + beta, rounded once.
//
// The sum is taken in double precision to 64F, from 64F to all but the small integers, and from 32S to 32S; in single
// precision elsewhere, where alpha, beta and the source are first rounded to it.
#include "convert.hpp"

namespace kx {

namespace {

using namespace convert;

template <class D>
constexpr bool isSmallInteger = std::is_integral_v<D> && sizeof(D) < 4;
template <class S, class D>
constexpr bool sumsInDouble = std::is_same_v<D, double> || (std::is_same_v<S, double> && !isSmallInteger<D>) ||
                              (std::is_same_v<S, int> && std::is_same_v<D, int>);

template <bool Bounded, class S, class D>
void scaleInFloat(const S* src, D* dst, int width, float alpha, float beta) {
    const f32x8 a = splat<f32x8>(alpha), b = splat<f32x8>(beta);
    forBlocks<kBlock>(src, dst, width, [=](const S* s, D* d) {
        Floats f = loadFloats(s);
        for (f32x8& v : f.v) v = fma(v, a, b);
        if constexpr (Bounded)
            storeInts(d, nearestInt(f.v[0]), nearestInt(f.v[1]), nearestInt(f.v[2]), nearestInt(f.v[3]));
        else
            storeValues(d, f);
    });
}

template <Halves H, class S, class D>
void scaleInDouble(const S* src, D* dst, int width, double alpha, double beta) {
    const f64x4 a = splat<f64x4>(alpha), b = splat<f64x4>(beta);
    forBlocks<kBlock>(src, dst, width, [=](const S* s, D* d) {
        Doubles f = loadDoubles(s);
        for (f64x4& v : f.low) v = fma(v, a, b);
        for (f64x4& v : f.high) v = fma(v, a, b);
        storeValues<H>(d, f);
    });
}

template <class S, class D>
void scaleRow(const S* src, D* dst, int width, double alpha, double beta) {
    if constexpr (!sumsInDouble<S, D>) {
        // Doubles to small integers: rounded to single precision in a block of 8, exact on their own.
        const int blocks = std::is_same_v<S, double> ? valuesInBlocks(width, 8, src, dst) : width;
        const float a = static_cast<float>(alpha), b = static_cast<float>(beta);
        if constexpr (std::is_integral_v<S> && sizeof(S) <= 2 && std::is_integral_v<D>) {
            // No sum can leave the range of int: they need no clamping before they are rounded.
            if (std::abs(alpha) * 65536 + std::abs(beta) < 1 << 30) {
                scaleInFloat<true>(src, dst, width, a, b);
                return;
            }
        }
        scaleInFloat<false>(src, dst, blocks, a, b);
        if constexpr (std::is_same_v<S, double>)
            scaleInDouble<Halves::ToEven>(src + blocks, dst + blocks, width - blocks, a, b);
    } else if constexpr (std::is_same_v<D, int>) {
        const int blocks = valuesInBlocks(width, 4, src, dst);
        scaleInDouble<Halves::AwayFromZero>(src, dst, blocks, alpha, beta);
        scaleInDouble<Halves::ToEven>(src + blocks, dst + blocks, width - blocks, alpha, beta);
    } else {
        scaleInDouble<Halves::ToEven>(src, dst, width, alpha, beta);
    }
}

template <class S, class D>
void scaleKernel(const uchar* src, size_t sstep, const uchar*, size_t, uchar* dst, size_t dstep, int width, int height,
                 void* params) {
    const double* scale = static_cast<const double*>(params);
    sstep /= sizeof(S);
    dstep /= sizeof(D);
    for (int y = 0; y < height; y++)
        scaleRow(reinterpret_cast<const S*>(src) + y * sstep, reinterpret_cast<D*>(dst) + y * dstep, width, scale[0],
                 scale[1]);
}

constexpr auto scaleTable = kernelTable([]<class S, class D>() -> BinaryFunc { return scaleKernel<S, D>; });

}  // namespace

BinaryFunc getConvertScaleFunc(int sdepth, int ddepth) {
    return scaleTable[KX_MAT_DEPTH(ddepth)][KX_MAT_DEPTH(sdepth)];
}

}  // namespace kx
