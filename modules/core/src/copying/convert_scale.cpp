// Conversion of rows from one depth to another with a scale and a shift: dst = src * alpha + beta, rounded once.
//
// The sum is taken in double precision to 64F, from 64F to all but the small integers, and from 32S to 32S; in single
// precision elsewhere, where alpha, beta and the source are first rounded to it. Each of these pairs of depths has an
// exact kernel too, for numbers that this would spoil.
#include "core/src/copying/convert.hpp"

#include <cfloat>

#include "core/src/numbers/short_rows.hpp"
#include "core/src/numbers/tables.hpp"

#include "kestrix2/core/convert.hpp"

namespace kx {

namespace {

using namespace convert;

template <class D>
constexpr bool isSmallInteger = std::is_integral_v<D> && sizeof(D) < 4;
template <class S, class D>
constexpr bool sumsInDouble = std::is_same_v<D, double> || (std::is_same_v<S, double> && !isSmallInteger<D>) ||
                              (std::is_same_v<S, int> && std::is_same_v<D, int>);

// What happens to the sum before it is rounded.
enum class Sign { Kept, Dropped };

template <Sign G, class V>
V scaled(V v, V alpha, V beta) {
    v = fma(v, alpha, beta);
    return G == Sign::Dropped ? abs(v) : v;
}

template <Sign G, bool Bounded, class S, class D>
void scaleInFloat(const S* src, D* dst, int width, float alpha, float beta) {
    const f32x8 a = splat<f32x8>(alpha), b = splat<f32x8>(beta);
    forBlocks<kBlock>(src, dst, width, [=](const S* s, D* d) {
        Floats f = loadFloats(s);
        for (f32x8& v : f.v) v = scaled<G>(v, a, b);
        if constexpr (Bounded)
            storeInts(d, nearestInt(f.v[0]), nearestInt(f.v[1]), nearestInt(f.v[2]), nearestInt(f.v[3]));
        else
            storeValues(d, f);
    });
}

template <Sign G, Halves H, class S, class D>
void scaleInDouble(const S* src, D* dst, int width, double alpha, double beta) {
    const f64x4 a = splat<f64x4>(alpha), b = splat<f64x4>(beta);
    forBlocks<kBlock>(src, dst, width, [=](const S* s, D* d) {
        Doubles f = loadDoubles(s);
        for (f64x4& v : f.low) v = scaled<G>(v, a, b);
        for (f64x4& v : f.high) v = scaled<G>(v, a, b);
        storeValues<H>(d, f);
    });
}

// To 32S halves are rounded away from zero in a block of 4, to the even integer on their own. Doubles on their way to
// the small integers are rounded to single precision in a block of 8, on their own they are not.
template <class S, class D>
constexpr int blockOf = sumsInDouble<S, D> ? (std::is_same_v<D, int> ? 4 : 1) : (std::is_same_v<S, double> ? 8 : 1);

template <Sign G, class S, class D>
void scaleRow(const S* src, D* dst, int blocks, int width, double alpha, double beta) {
    if constexpr (sumsInDouble<S, D>) {
        scaleInDouble<G, Halves::AwayFromZero>(src, dst, blocks, alpha, beta);
        scaleInDouble<G, Halves::ToEven>(src + blocks, dst + blocks, width - blocks, alpha, beta);
    } else {
        const float a = static_cast<float>(alpha), b = static_cast<float>(beta);
        if constexpr (std::is_same_v<S, double>) {
            scaleInFloat<G, false>(src, dst, blocks, a, b);
            scaleInDouble<G, Halves::ToEven>(src + blocks, dst + blocks, width - blocks, a, b);
        } else if constexpr (isSmallInteger<S> && std::is_integral_v<D>) {
            // Sums that can't leave the range of int need no clamping before they are rounded.
            const bool bounded = std::abs(alpha) * 65536 + std::abs(beta) < 1 << 30;
            (bounded ? scaleInFloat<G, true, S, D> : scaleInFloat<G, false, S, D>)(src, dst, width, a, b);
        } else {
            scaleInFloat<G, false>(src, dst, width, a, b);
        }
    }
}

template <Sign G, bool Exact, class S, class D>
void scaleKernel(const uchar* src, size_t sstep, const uchar*, size_t, uchar* dst, size_t dstep, int width, int height,
                 void* params) {
    const double* scale = static_cast<const double*>(params);
    const int inBlocks = valuesInBlocks(width, Exact ? 1 : blockOf<S, D>, src, dst);
    forShortRows(reinterpret_cast<const S*>(src), sstep, reinterpret_cast<D*>(dst), dstep, inBlocks, width, height,
                 [=](const S* s, D* d, int blocks, int n) {
                     if constexpr (Exact)
                         scaleInDouble<G, Halves::ToEven>(s, d, n, scale[0], scale[1]);
                     else
                         scaleRow<G>(s, d, blocks, n, scale[0], scale[1]);
                 });
}

template <bool Exact>
constexpr auto scaleTable = byDepths([]<class S, class D>() -> BinaryFunc {
    constexpr bool exact = Exact && !sumsInDouble<S, D>;
    return scaleKernel<Sign::Kept, exact, S, D>;
});

template <bool Exact>
constexpr auto absoluteTable = byDepth([]<class S>() -> BinaryFunc {
    return scaleKernel<Sign::Dropped, Exact, S, uchar>;
});

}  // namespace

BinaryFunc getConvertScaleFunc(int sdepth, int ddepth) {
    return scaleTable<false>[KX_MAT_DEPTH(ddepth)][KX_MAT_DEPTH(sdepth)];
}

bool suitsFloats(int sdepth, int ddepth, double alpha, double beta) {
    constexpr double exact = 1 << 24;  // up to here a float holds every whole number
    const double a = std::abs(alpha), b = std::abs(beta);
    if (b > exact) return false;
    if (a == 0 || sdepth == KX_16F) return true;
    if (sdepth < KX_32S)  // to 32-bit integers, whole results may be too large as well
        return ddepth != KX_32S || a * (KX_ELEM_SIZE1(sdepth) == 1 ? 256 : 65536) + b <= exact;
    // The sources whose result is about 0 must be exact. Doubles may also be beyond all floats, as may their scales.
    return b <= exact * a && a <= FLT_MAX && (sdepth != KX_64F || (0x1p-100 <= a && a <= 0x1p100));
}

BinaryFunc chooseScaleFunc(int sdepth, int ddepth, double alpha, double beta) {
    return suitsFloats(sdepth, ddepth, alpha, beta) ? getConvertScaleFunc(sdepth, ddepth)
                                                    : scaleTable<true>[ddepth][sdepth];
}

void convertScaleAbs(InputArray _src, OutputArray _dst, double alpha, double beta) {
    const Mat src = _src.getMat();
    const bool exact = !suitsFloats(src.depth(), KX_8U, alpha, beta);
    const BinaryFunc func = (exact ? absoluteTable<true> : absoluteTable<false>)[src.depth()];
    KX_Check(func, "func != 0");
    double scale[2] = {alpha, beta};
    convertArray(func, src, _dst, KX_8U, scale);
}

}  // namespace kx
