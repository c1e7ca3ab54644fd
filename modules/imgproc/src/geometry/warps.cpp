// Images turned, sheared and straightened by a matrix that leads from the output back to the source.
#include <cmath>

#include "imgproc/src/geometry/sampling.hpp"
#include "imgproc/src/geometry/warp_matrices.hpp"
#include "kestrix2/core/linear_algebra.hpp"
#include "kestrix2/core/memory.hpp"
#include "kestrix2/imgproc/geometry.hpp"
#include "kestrix2/imgproc/hal/geometry.hpp"

namespace kx {

namespace {

// Affine places are sums of a term of the column and one of the row, each rounded to 1/1024 pixel. The sums are rounded
// to 1/32 pixel or to whole pixels, halves upwards.
struct AffineRounding {
    // A shift by 5 leads from 1/1024 to 1/32 pixel, one by 10 to whole pixels. With `half` added
    // first, 1.5 pixels become (1536 + 512) >> 10 = 2 and -1.5 become (-1536 + 512) >> 10 = -1.
    explicit AffineRounding(const Sampler& sampler) : shift(sampler.takesFractions ? 5 : 10), half(1 << (shift - 1)) {}
    int shift, half;
};

// The terms of the columns are computed once for all rows, so a pixel costs one addition and one
// shift. Needs a matrix for which staysNear holds, else the sums could overflow an int.
void sampleNearAffine(const Sampler& sampler, Mat& dst, const double* m) {
    const AffineRounding rounding(sampler);
    // An x and a y for each column. The zeros behind the last one are there for loads of four
    // pairs that begin near the end.
    AutoBuffer<int> columns(2 * (size_t(dst.cols) + placeStep));
    std::fill_n(columns.data(), columns.size(), 0);
    for (int x = 0; x < dst.cols; x++) {
        columns[2 * x] = kxRound(m[0] * x * 1024);
        columns[2 * x + 1] = kxRound(m[3] * x * 1024);
    }
    const GentleSlope slope(sampler, m, columns.data(), dst.cols);
    forStretches(dst.size(), longestStretch, [&](int left, int y, int n) {
        // `half` is already in the term of the row, so the sums below need only the shift.
        // `slope.sample` gets the terms in this form, too.
        const int x0 = kxRound((m[1] * y + m[2]) * 1024) + rounding.half;
        const int y0 = kxRound((m[4] * y + m[5]) * 1024) + rounding.half;
        const int row[] = {x0, y0, x0, y0, x0, y0, x0, y0};
        const simd::s32x8 ofRow = simd::load<simd::s32x8>(row);
        Place places[longestStretch];
        ushort fractions[longestStretch];
        // With a usable slope the stretch is cut into pieces of its length, each of which
        // `slope.sample` may finish by itself. Otherwise the stretch is one piece.
        const int step = slope ? GentleSlope::length : n, end = left + n;
        for (int x = left; x < end; x += step) {
            if (slope.sample(x, x0, y0, dst.ptr(y, x))) continue;
            const int count = std::min(step, end - x);
            findPlaces(count, places, sampler.takesFractions ? fractions : nullptr, [&](int i) {
                return (simd::load<simd::s32x8>(columns.data() + 2 * (x + i)) + ofRow) >> rounding.shift;
            });
            sampler(places, fractions, count, dst.ptr(y, x));
        }
    });
}

// Whether no place in an output of this size is farther than 2^31 / 1024 pixels away.
bool staysNear(const double* m, Size size) {
    // A bound for the sum of the absolute terms, so it holds for each term and each partial sum as
    // well.
    const auto farthest = [=](const double* row) {
        return std::abs(row[0]) * size.width + std::abs(row[1]) * size.height + std::abs(row[2]);
    };
    // 2^31 / 1024 is 2097152; the distance to 2e6 leaves room for rounding and `half`. With NaN
    // the comparisons fail and the matrix counts as far.
    return farthest(m) < 2e6 && farthest(m + 3) < 2e6;
}

// For matrices that don't stay near.
void sampleFarAffine(const Sampler& sampler, Mat& dst, const double* m) {
    const AffineRounding rounding(sampler);
    const auto fixed = [](double v) {  // in this order NaN becomes the farthest place
        // At most 2^60 each, two terms and `half` fit into an int64.
        return saturate_cast<int64>(std::max(-0x1p60, std::min(0x1p60, v * 1024)));
    };
    forStretches(dst.size(), longestStretch, [&](int left, int y, int n) {
        Place places[longestStretch];
        ushort fractions[longestStretch];
        findPlaces(n, places, sampler.takesFractions ? fractions : nullptr, [&](int i) {
            int pairs[8];
            for (int k = 0; k < 8; k++) {
                // Four pixels with x and y in turn: k = 5 is the y of pixel i + 2.
                const double* const row = m + k % 2 * 3;
                const double ofColumn = row[0] * (left + i + k / 2), ofRow = row[1] * y + row[2];
                // 2^50 pixels times 1024 is 2^60, where `fixed` starts to clamp. From there on the
                // terms are added as doubles before that. The negated comparison sends NaN this
                // way, too.
                const bool isFar = !(std::abs(ofColumn) < 0x1p50);  // two terms at the limits would cancel out
                const int64 sum = isFar ? fixed(ofColumn + ofRow) : fixed(ofColumn) + fixed(ofRow);
                // Saturation keeps a far place far, where a plain conversion could wrap it back
                // into the image.
                pairs[k] = saturate_cast<int>((sum + rounding.half) >> rounding.shift);
            }
            return simd::load<simd::s32x8>(pairs);
        });
        sampler(places, fractions, n, dst.ptr(y, left));
    });
}

void sampleAffine(const Sampler& sampler, Mat& dst, const double* m) {
    (staysNear(m, dst.size()) ? sampleNearAffine : sampleFarAffine)(sampler, dst, m);
}

void samplePerspective(const Sampler& sampler, Mat& dst, const double* m) {
    using namespace simd;
    // Put into the reciprocal, the factor yields 1/32 pixels at no further cost: a numerator of 5
    // and a divisor of 2 give 5 * 16 = 80, which is 2.5 pixels.
    const f64x4 unit = splat<f64x4>(sampler.takesFractions ? 32 : 1);
    const f64x4 up = splat<f64x4>(sampler.takesFractions ? 0 : 0x1p-20);  // halves go up, also when rounding took a bit
    // The terms of a row are summed up anew where a stretch begins: its length decides about the last bits.
    const int stretch = std::min(longestStretch / std::min(16, dst.rows), dst.cols);
    forStretches(dst.size(), stretch, [&](int left, int y, int n) {
        f64x4 begin[3], slope[3];
        for (int k = 0; k < 3; k++) {
            // Numerators and divisor at the left end of the stretch; `x` below counts from there,
            // not from column 0.
            begin[k] = splat<f64x4>(m[3 * k] * left + m[3 * k + 1] * y + m[3 * k + 2]);
            slope[k] = splat<f64x4>(m[3 * k]);
        }
        constexpr double first[] = {0, 1, 2, 3};
        f64x4 x = load<f64x4>(first);
        Place places[longestStretch + placeStep];
        ushort fractions[longestStretch + placeStep];
        findPlaces(n, places, sampler.takesFractions ? fractions : nullptr, [&](int) {
            const f64x4 divisor = begin[2] + slope[2] * x;
            const f64x4 w = unit / divisor;  // on the horizon infinite or NaN: outside
            const s32x8 pairs = roundToPairs((begin[0] + slope[0] * x) * w + up, (begin[1] + slope[1] * x) * w + up);
            // The function ignores its index and carries `x` along, so it relies on being called
            // once for every four pixels, from left to right.
            x += splat<f64x4>(4);
            return pairs;
        });
        sampler(places, fractions, n, dst.ptr(y, left));
    });
}

// The common path of all warps. `matrix` must already lead from the output to the source, and bad
// arguments are refused before the output is created.
void warp(void (*sample)(const Sampler&, Mat&, const double*), Mat src, OutputArray _dst, Size dsize,
          const double* matrix, int interpolation, int borderType, const Scalar& borderValue) {
    requireSampling(src, Size(), interpolation, borderType);
    Mat dst = createSampled(_dst, dsize, src.type(), borderType, {&src});
    if (!dst.empty()) sample(Sampler(src, interpolation, borderType, borderValue), dst, matrix);
}

// One side that isn't positive discards both: (0, 100) for a source of 640 x 480 gives 640 x 480.
Size sizeFor(const Mat& src, Size dsize) { return dsize.width > 0 && dsize.height > 0 ? dsize : src.size(); }

}  // namespace

// Wraps the caller's memory without copying it. The six numbers of `matrix` are used as they are,
// without inversion, and four numbers are read from `borderValue` whatever the border type.
void hal::warpAffine(int type, const uchar* srcData, size_t srcStep, int srcWidth, int srcHeight, uchar* dstData,
                     size_t dstStep, int dstWidth, int dstHeight, const double* matrix, int interpolation,
                     int borderType, const double* borderValue) {
    const Mat src(srcHeight, srcWidth, type, const_cast<uchar*>(srcData), srcStep);
    Mat dst(dstHeight, dstWidth, type, dstData, dstStep);
    warp(sampleAffine, src, dst, dst.size(), matrix, interpolation, borderType,
         Scalar(borderValue[0], borderValue[1], borderValue[2], borderValue[3]));
}

// As for hal::warpAffine, but with nine numbers that lead from the output to the source.
void hal::warpPerspective(int type, const uchar* srcData, size_t srcStep, int srcWidth, int srcHeight, uchar* dstData,
                          size_t dstStep, int dstWidth, int dstHeight, const double* matrix, int interpolation,
                          int borderType, const double* borderValue) {
    const Mat src(srcHeight, srcWidth, type, const_cast<uchar*>(srcData), srcStep);
    Mat dst(dstHeight, dstWidth, type, dstData, dstStep);
    warp(samplePerspective, src, dst, dst.size(), matrix, interpolation, borderType,
         Scalar(borderValue[0], borderValue[1], borderValue[2], borderValue[3]));
}

void warpAffine(InputArray _src, OutputArray dst, InputArray _matrix, Size dsize, int flags, int borderType,
                const Scalar& borderValue) {
    const int interpolation = flags & INTER_MASK;
    KX_Assert(_src.channels() <= 4 || (interpolation != INTER_LANCZOS4 && interpolation != INTER_CUBIC));
    const Mat src = _src.getMat();
    KX_Assert(src.cols > 0 && src.rows > 0);
    const Mat M0 = _matrix.getMat();
    KX_Assert((M0.type() == KX_32F || M0.type() == KX_64F) && M0.rows == 2 && M0.cols == 3);
    double m[6];
    M0.convertTo(Mat(2, 3, KX_64F, m), KX_64F);
    if (!(flags & WARP_INVERSE_MAP)) {
        // In place, which invertAffine allows because it reads all six elements before it writes
        // one.
        invertAffine(m, m + 3, m, m + 3);
        // Of an image that is shrunk to a line or a point, nothing is seen.
        if (m[0] == 0 && m[1] == 0 && m[3] == 0 && m[4] == 0) m[2] = m[5] = NAN;
    }
    // With the NAN set above staysNear fails, and sampleFarAffine turns each place into the
    // largest int, far outside the source.
    warp(sampleAffine, src, dst, sizeFor(src, dsize), m, interpolation, borderType, borderValue);
}

void warpPerspective(InputArray _src, OutputArray dst, InputArray _matrix, Size dsize, int flags, int borderType,
                     const Scalar& borderValue) {
    KX_Assert(_src.total() > 0);
    const Mat src = _src.getMat();
    const Mat M0 = _matrix.getMat();
    KX_Assert((M0.type() == KX_32F || M0.type() == KX_64F) && M0.rows == 3 && M0.cols == 3);
    double m[9];
    // A view of `m`: conversion and inversion both leave their result in the array that `warp`
    // gets.
    const Mat matrix(3, 3, KX_64F, m);
    M0.convertTo(matrix, KX_64F);
    if (!(flags & WARP_INVERSE_MAP)) invert(matrix, matrix, DECOMP_LU);
    warp(samplePerspective, src, dst, sizeFor(src, dsize), m, flags & INTER_MASK, borderType, borderValue);
}

}  // namespace kx
