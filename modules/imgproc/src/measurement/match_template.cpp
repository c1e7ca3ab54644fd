// How well a template fits at each place of an image: its correlation with the image, corrected and normalised by the
// sums over the window that it covers there.
#include <algorithm>
#include <vector>

#include "core/src/arrays/outputs.hpp"
#include "core/src/numbers/row_loops.hpp"
#include "kestrix2/core/arithm.hpp"
#include "kestrix2/core/linear_algebra.hpp"
#include "kestrix2/core/mathfuncs.hpp"
#include "kestrix2/core/norm.hpp"
#include "kestrix2/core/stat.hpp"
#include "kestrix2/imgproc/filtering.hpp"
#include "kestrix2/imgproc/measurement.hpp"

namespace kx {

namespace {

double sumOfSquares(const Scalar& v) { return v[0] * v[0] + v[1] * v[1] + v[2] * v[2] + v[3] * v[3]; }

// `mean` keeps the channels apart, while `variance` and `meanSquare` add them up. Dividing by
// `inverseArea` turns a mean into a sum over the template: the values 1 and 3 have mean 2,
// variance 1 and mean square 5, and 5 / 0.5 is 1 + 9.
struct Statistics {
    explicit Statistics(const Mat& m) : inverseArea(1 / (double(m.rows) * m.cols)) {
        Scalar deviation;
        meanStdDev(m, mean, deviation);
        variance = sumOfSquares(deviation);
        meanSquare = variance + sumOfSquares(mean);
    }

    double inverseArea, variance, meanSquare;
    Scalar mean;
};

// Turns rows of correlations into scores. `offset` has been taken off both images.
class Scores {
public:
    // Keeps a reference to `statistics`, which must outlive this object. Row 0 of the integrals is
    // the top of the `image` given here, which may be a strip of the whole. TM_CCOEFF reads no
    // squares, so it goes without their integral.
    Scores(const Mat& image, const Mat& templ_, const Statistics& statistics, const Scalar& offset_, int method_)
        : templ(statistics), offset(offset_), method(method_), size(templ_.size()), cn(image.channels()) {
        if (method == TM_CCOEFF)
            integral(image, sums, KX_64F);
        else
            integral(image, sums, squareSums, KX_64F);
        // Coefficients compare deviations, so the variance is enough. The other methods are
        // normalised by the template as it was before the offset went, hence the mean is put back.
        // `norm` becomes the root of the sum of these squares.
        const double square = templ.variance + (method >= TM_CCOEFF ? 0 : sumOfSquares(templ.mean + offset));
        norm = std::sqrt(square) / std::sqrt(templ.inverseArea);
        // Integrals of floats round, the more so the more rows and the larger the values they add
        // up. finish() must not take that remainder for contrast.
        if (image.depth() == KX_32F)
            rounding = std::max(rounding, 4 * DBL_EPSILON * image.rows * kx::norm(image, NORM_L2SQR));
    }

    // Overwrites correlations with scores. `y` counts from the top of the image given to the
    // constructor.
    void finish(float* row, int y, int width) {
        buffer.resize(4 * size_t(width));
        double *const num = buffer.data(), *const squares = num + width, *const squaredMeans = squares + width,
                      *const expected = squaredMeans + width;
        std::copy(row, row + width, num);
        std::fill(squares, squares + 3 * size_t(width), 0.);

        // Correlation of the deviations from both means. Window 1, 3 and template 2, 6 correlate
        // to 20; the window's sum 4 times the template's mean 4 leaves 20 - 16 = 4. The squares 10
        // less 4 * 4 / 2 = 8 give 2, the template's deviations have the norm sqrt(8), and 4 /
        // (sqrt(2) * sqrt(8)) is 1.
        if (method >= TM_CCOEFF) {
            for (int c = 0; c < cn; c++)
                forWindows(sums, y, c, width, [&, mean = templ.mean[c]](int x, double sum) {
                    squaredMeans[x] += sum * sum;
                    expected[x] += sum * mean;
                });
            forValues(0, width, [&](int x) {
                num[x] -= expected[x];
                squaredMeans[x] *= templ.inverseArea;
            });
        }
        if (method != TM_CCOEFF)
            for (int c = 0; c < cn; c++)
                forWindows(squareSums, y, c, width, [&](int x, double sum) { squares[x] += sum; });
        if (method <= TM_SQDIFF_NORMED)
            forValues(0, width, [&, ofTemplate = templ.meanSquare / templ.inverseArea](int x) {
                // The squared difference multiplied out. An offset taken off both images cancels
                // here, but rounding can push a perfect fit below 0.
                const double v = squares[x] - 2 * num[x] + ofTemplate;
                num[x] = v < 0 ? 0 : v;
            });
        // The divisor needs the squares of the image with its offset, and only now, as the
        // difference above needed them without. Pixels 101 and 103 less 100 have squares 10 and
        // sum 4: 10 + 100 * (2 * 4 + 100 * 2) = 20810 = 101² + 103².
        if (method == TM_SQDIFF_NORMED && offset != Scalar())
            for (int c = 0; c < cn; c++)
                forWindows(sums, y, c, width, [&, v = offset[c]](int x, double sum) {
                    squares[x] += v * (2 * sum + v / templ.inverseArea);
                });
        if (method % 2 == 1) {
            // The score where the divisor is too small to mean anything: the worst for
            // differences, no correlation for the others.
            const double unknown = method == TM_SQDIFF_NORMED ? 1 : 0;
            forValues(0, width, [&](int x) {
                const double v = num[x], size = std::abs(v), difference = squares[x] - squaredMeans[x];
                // A contrast within rounding counts as none. The share of the window's own squares
                // keeps a dim window from being judged by the rounding of a bright image.
                const double least = std::min(rounding, 10 * double(FLT_EPSILON) * squares[x]);
                const double t = difference <= least ? 0 : std::sqrt(std::max(difference, 0.)) * norm;
                const double limit = v > 0 ? 1 : -1, quotient = v / t;
                // With t = 0 the quotient is infinite or NaN, but both comparisons fail and
                // `unknown` is taken. Rounding may lift a score slightly over 1: for t = 8, a size
                // of 7 gives 0.875, 8.5 gives the limit and 10 gives `unknown`.
                num[x] = size < t ? quotient : size < t * 1.125 ? limit : unknown;
            });
        }
        for (int x = 0; x < width; x++) row[x] = static_cast<float>(num[x]);
    }

private:
    // Calls f(x, sum) for the windows of a row.
    template <class F>
    void forWindows(const Mat& integrals, int y, int c, int width, F f) const {
        // The integrals have one more row and column than the image, so the four corners need no
        // special case at the edges. Channels are interleaved, hence the start at `c` and steps of
        // `pixel`.
        const double* const top = integrals.ptr<double>(y) + c;
        const double* const bottom = integrals.ptr<double>(y + size.height) + c;
        const auto run = [&](auto pixel) {
            const double *const topRight = top + size.width * pixel, *const bottomRight = bottom + size.width * pixel;
            forValues(0, width, [&](int x) {
                const ptrdiff_t i = ptrdiff_t(x) * pixel;
                f(x, top[i] - topRight[i] - bottom[i] + bottomRight[i]);
            });
        };
        // One channel passes its step as a compile-time constant, so that the loop is compiled for
        // adjacent values.
        if (cn == 1)
            run(std::integral_constant<ptrdiff_t, 1>());
        else
            run(ptrdiff_t(cn));
    }

    const Statistics& templ;
    const Scalar offset;
    const int method;
    const Size size;  // of the template
    const int cn;
    double norm;
    double rounding = 0.5;  // at least that of the sums of squares
    Mat sums, squareSums;
    std::vector<double> buffer;
};

// Only places where the whole template lies on the image: 10 columns and a template of 3 give 8.
void correlateInside(const Mat& image, const Mat& templ, Mat& corr) {
    const Size places(image.cols - templ.cols + 1, image.rows - templ.rows + 1);
    crossCorr(image, templ, corr, places, KX_32F, Point(), 0, BORDER_CONSTANT | BORDER_ISOLATED);
}

Mat createResult(OutputArray result, const Mat& image, const Mat& templ, Inputs inputs) {
    return createOutput(result, image.rows - templ.rows + 1, image.cols - templ.cols + 1, KX_32F, inputs);
}

// Leaves the sizes of image and template to the callers, which treat them differently.
void requireTemplate(const Mat& image, const Mat& templ, int method, const char* function) {
    KX_CheckIn(function, TM_SQDIFF <= method && method <= TM_CCOEFF_NORMED,
               "KX_TM_SQDIFF <= method && method <= KX_TM_CCOEFF_NORMED");
    const int depth = image.depth();
    KX_CheckIn(
        function,
        (depth == KX_8U || depth == KX_32F) && image.type() == templ.type() && image.dims <= 2 && templ.dims <= 2,
        "(depth == KX_8U || depth == KX_32F) && type == _templ.type() && _img.dims() <= 2");
    KX_AssertIn(function, !image.empty() && !templ.empty());
}

// 8U becomes fractions of 255.
Mat asFloat(const Mat& m) {
    Mat result;
    m.convertTo(result, KX_32F, m.depth() == KX_8U ? 1. / 255 : 1);
    return result;
}

// Pixels that are no numbers, or whose squares are none: they would spread over all results.
class Gaps {
public:
    // Puts 0 there.
    Gaps(Mat& image, Mat& templ) : ofTempl(fill(templ)), ofImage(fill(image)) {
        if (empty()) return;
        // No difference between a pixel of the image and one of the template can exceed this.
        most = norm(image, NORM_INF) + norm(templ, NORM_INF);
    }

    bool empty() const { return ofTempl.empty() && ofImage.empty(); }

    // Where weighted pixels meet gaps, the template fits worse than anywhere else, yet not by so much that all others
    // look alike.
    void mark(const Mat& weights, int method, Mat& result) const {
        if (empty()) return;
        // No sum of weighted squared differences can exceed this. The clamp keeps it finite and
        // above 0 as a float.
        const double worst =
            method % 2 == 1 ? 1 : std::clamp<double>(norm(weights, NORM_L2SQR) * most * most, FLT_MIN, FLT_MAX);
        Mat count(result.size(), KX_32F, Scalar(1));
        // A gap in the template touches every place, so `count` stays 1 throughout. Otherwise it
        // becomes the number of gaps under non-zero weights; the transforms round it, hence the
        // comparison with 0.5.
        if (ofTempl.empty()) correlateInside(asFloat(ofImage), asFloat(weights != 0), count);
        result.setTo(method <= TM_SQDIFF_NORMED ? worst : -worst, count > 0.5);
    }

private:
    // Returns the mask of what it replaced, or an empty one. It works on a clone, so the caller's
    // pixels stay as they are.
    static Mat fill(Mat& m) {
        // Squares of values below this stay below 2^126, within the range of a float.
        constexpr double limit = 0x1p63;
        if (m.depth() != KX_32F || checkRange(m, true, nullptr, -limit, limit)) return Mat();
        m = m.clone();
        // Negating "is small enough" also catches NaN, for which every comparison is false.
        // `values` shares its data with `m`.
        Mat values = m.reshape(1), gaps = ~Mat(abs(values) < limit);
        values.setTo(0, gaps);
        return gaps.reshape(m.channels());
    }

    const Mat ofTempl, ofImage;
    double most = 0;  // the largest difference
};

void matchTemplateMask(Mat image, Mat templ, OutputArray _result, int method, Mat mask) {
    requireTemplate(image, templ, method, __func__);
    KX_Require(method == TM_SQDIFF || method == TM_CCORR_NORMED, Error::NotImplemented, "");
    KX_Assert(image.rows >= templ.rows && image.cols >= templ.cols);
    KX_Assert(mask.size == templ.size && mask.channels() == templ.channels());
    KX_Assert(mask.depth() == KX_8U || mask.depth() == KX_32F);

    image = asFloat(image);
    templ = asFloat(templ);
    // A byte mask only selects: any value but 0 weighs 1. A float mask keeps its weights.
    if (mask.depth() == KX_8U) {
        Mat isSet;
        compare(mask, 0, isSet, CMP_NE);
        mask = asFloat(isSet);
    }
    // Must precede the search for gaps: a NaN that the mask hides should not spoil all places.
    templ.setTo(0, mask == 0);
    const Gaps gaps(image, templ);
    // The mask multiplies the difference before it is squared, so the products below carry its
    // square.
    const Mat squaredMask = mask.mul(mask);
    if (method == TM_SQDIFF) {
        const Scalar weights = sum(squaredMask), values = sum(templ.mul(squaredMask));
        Scalar mean;
        for (int c = 0; c < 4; c++) mean[c] = weights[c] > 0 ? values[c] / weights[c] : 0;
        const Mat centred = templ - mean;
        // As in matchWhole(), a large common value would drown small differences. Taking the same
        // mean off both leaves the differences as they were.
        if (norm(templ.mul(mask), NORM_L2SQR) > 1000 * norm(centred.mul(mask), NORM_L2SQR)) {
            templ = centred;
            image = Mat(image - mean);
        }
    }
    const Mat squaredImage = image.mul(image), maskedTempl = templ.mul(mask);
    const Statistics statistics(maskedTempl);
    const double templSquares = statistics.meanSquare / statistics.inverseArea;

    Mat result = createResult(_result, image, templ, {&mask}), corr;
    if (method == TM_SQDIFF) {
        correlateInside(image, templ.mul(squaredMask), corr);
        correlateInside(squaredImage, squaredMask, result);
        scaleAdd(corr, -2, result, result);
        add(result, Scalar(templSquares), result);
        max(result, 0., result);  // rounding may have left a perfect fit below
    } else if (templSquares == 0) {
        result = Scalar(1);
    } else {
        // `isBlack` has to be taken before the root and the division overwrite `corr`; what they
        // yield for black windows is replaced at the end.
        correlateInside(squaredImage, squaredMask, corr);
        // Black windows match nothing. Their squares are what the transforms have rounded, at most a quarter of this.
        const Mat isBlack = corr <= 4 * DBL_EPSILON * norm(squaredImage, NORM_L2) * norm(squaredMask, NORM_L2);
        correlateInside(image, templ.mul(squaredMask), result);
        sqrt(corr, corr);
        divide(1, corr, corr);
        multiply(result, corr, result);
        result.convertTo(result, KX_32F, 1 / std::sqrt(templSquares));
        result.setTo(0, isBlack);
    }
    gaps.mark(mask, method, result);
}

void matchWhole(Mat image, Mat templ, int method, Mat& result) {
    if (method == TM_CCORR) return correlateInside(image, templ, result);
    // Sums of bytes are exact, wherever they start: those for a part of the rows take less memory. Parts overlap by the
    // height of the template, and are much higher.
    const int64 step = image.depth() == KX_8U ? 8 * std::max<int64>(templ.rows, 8) : result.rows;
    Statistics statistics(templ);
    const double rounding = FLT_EPSILON * FLT_EPSILON * statistics.meanSquare;
    Scalar offset;
    // With one channel, mean 200 and deviation 5, 40025 > 25000 and the mean is taken off; with
    // deviation 10, 40100 < 100000 and it stays.
    if (method != TM_CCORR_NORMED && statistics.meanSquare > 1000 * statistics.variance) {
        // Small differences between large values are lost in sums of their products.
        offset = statistics.mean;
        if (image.depth() == KX_8U)
            for (double& v : offset.val) v = std::rint(v);  // sums of whole numbers stay exact
        for (Mat* const m : {&image, &templ}) {
            Mat centred;
            subtract(*m, offset, centred, noArray(), KX_32F);
            *m = centred;
        }
        // A rounded offset leaves a small mean behind, which Scores needs.
        statistics = Statistics(templ);
    }
    // A flat template has no deviations to compare, so every place counts as a fit.
    if (method == TM_CCOEFF_NORMED && statistics.variance <= rounding) return void(result = Scalar(1));
    correlateInside(image, templ, result);
    // A template of 20 rows on bytes gives strips of 160 results, the first of which needs image
    // rows 0 to 178.
    for (int first = 0, end; first < result.rows; first = end) {
        end = static_cast<int>(std::min(first + step, int64(result.rows)));
        Scores scores(image.rowRange(first, end + templ.rows - 1), templ, statistics, offset, method);
        for (int y = first; y < end; y++) scores.finish(result.ptr<float>(y), y - first, result.cols);
    }
}

}  // namespace

void matchTemplate(InputArray _image, InputArray _templ, OutputArray _result, int method, InputArray mask) {
    Mat image = _image.getMat(), templ = _templ.getMat();
    if (!mask.empty()) return matchTemplateMask(image, templ, _result, method, mask.getMat());
    requireTemplate(image, templ, method, __func__);
    // Without a mask the two may come in either order, but one has to contain the other.
    if (image.rows < templ.rows || image.cols < templ.cols) {
        KX_Check(image.rows <= templ.rows && image.cols <= templ.cols,
                 "_img.size().height <= _templ.size().height && _img.size().width <= _templ.size().width");
        std::swap(image, templ);
    }
    // Scalar holds the sums and means of four channels; plain correlation needs none.
    KX_Assert(method == TM_CCORR || image.channels() <= 4);
    Mat result = createResult(_result, image, templ, {&image, &templ});
    const Gaps gaps(image, templ);
    matchWhole(image, templ, method, result);
    if (gaps.empty()) return;
    // Made with one channel and then reshaped, since Scalar(1) would set only the first of several
    // channels.
    const Mat ones(templ.rows, templ.cols * templ.channels(), KX_32F, Scalar(1));
    gaps.mark(ones.reshape(templ.channels()), method, result);
}

}  // namespace kx
