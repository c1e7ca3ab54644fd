// Linear filters against the sums that define them, and the engine that runs them.
#include <cmath>

#include "headers_c.hpp"
#include "kestrix2/core/legacy.hpp"
#include "kestrix2/imgproc/filter.hpp"
#include "kestrix2/imgproc/filtering.hpp"
#include "kestrix2/imgproc/hal/filter.hpp"
#include "kestrix2/imgproc/imgproc_c.h"
#include "operations.hpp"
#include "test.hpp"

using namespace kx;
using namespace kx::test;

namespace {

// The seed is fixed, so the same size and type give the same pixels on each run. Only signed
// 16-bit images get negative values, from -500. The upper bound is 256 for bytes, which lets 255
// occur, and 900 for the rest.
Mat image(Size size, int type) {
    Mat m(size, type);
    RNG rng(9);
    rng.fill(m, RNG::UNIFORM, m.depth() == KX_16S ? -500 : 0, m.depth() == KX_8U ? 256 : 900);
    return m;
}

// Sums in double precision. The image is the view at `place` in `whole`.
Mat correlation(const Mat& whole, Rect place, const Mat& kernel, Point anchor, double delta, int borderType) {
    // An isolated border starts at the edge of the view, so the view becomes the whole source and
    // the offset drops to zero. Otherwise coordinates count from the parent, and pixels around the
    // view are read before a border applies. With place.x 3, anchor.x 3 and x = i = 0, sx is 0, a
    // real pixel. Isolated it's -3 and must be interpolated.
    const bool isolated = borderType & BORDER_ISOLATED;
    const Mat src = isolated ? whole(place) : whole;
    const Point offset = isolated ? Point() : place.tl();
    Mat in, taps, out(place.size(), KX_MAKETYPE(KX_64F, whole.channels()));
    src.convertTo(in, KX_64F);
    kernel.convertTo(taps, KX_64F);
    // The flag has done its work above. What is left is the plain mode that borderInterpolate
    // gets.
    borderType &= ~BORDER_ISOLATED;
    for (int y = 0; y < out.rows; y++)
        for (int x = 0; x < out.cols; x++)
            for (int c = 0; c < out.channels(); c++) {
                double sum = delta;
                for (int j = 0; j < taps.rows; j++)
                    for (int i = 0; i < taps.cols; i++) {
                        const int sy = borderInterpolate(offset.y + y + j - anchor.y, in.rows, borderType);
                        const int sx = borderInterpolate(offset.x + x + i - anchor.x, in.cols, borderType);
                        // A constant border yields a negative index. Skipping the tap amounts to a
                        // border value of 0, while delta still counts in full.
                        if (sx >= 0 && sy >= 0) sum += taps.at<double>(j, i) * in.ptr<double>(sy, sx)[c];
                    }
                out.ptr<double>(y, x)[c] = sum;
            }
    return out;
}

// Compares after bringing the sums to the type of the result, so integer results are checked
// against rounded and saturated sums. The limit is the largest difference allowed in any one
// element.
testing::AssertionResult near(const Mat& result, const Mat& sums, double limit) {
    Mat expected;
    // Clipping comes before the conversion, because a double far outside the int range has no
    // dependable integer value. 1e6 still lies beyond every 8- and 16-bit range: a sum of 5e6
    // becomes 1e6 and then saturates to 32767 in 16 signed bits.
    const double range = result.depth() < KX_32F ? 1e6 : 1e12;
    Mat(max(min(sums, range), -range)).convertTo(expected, result.type());
    // The sizes must agree before norm is called, since it can only compare arrays of equal size.
    if (expected.size != result.size) return testing::AssertionFailure() << result.size() << " wide";
    const double distance = norm(expected, result, NORM_INF);
    if (distance <= limit) return testing::AssertionSuccess();
    return testing::AssertionFailure() << "they differ by " << distance;
}

const int borders[] = {BORDER_CONSTANT, BORDER_REPLICATE, BORDER_REFLECT, BORDER_REFLECT_101,
                       BORDER_REFLECT_101 | BORDER_ISOLATED};
// The full image, a single row at the top, a view with parent pixels on all sides, a view of 3 by
// 2 that is smaller than many of the kernels, and the last row alone.
const Rect places[] = {{0, 0, 40, 21}, {0, 0, 37, 1}, {3, 1, 20, 12}, {1, 0, 3, 2}, {0, 20, 40, 1}};

}  // namespace

TEST(Filters, EqualTheirSums) {
    const int types[][2] = {{KX_8UC1, KX_8U},   {KX_8UC3, KX_8U},   {KX_8UC1, KX_16S},  {KX_8UC4, KX_32F},
                            {KX_16UC1, KX_16U}, {KX_16SC3, KX_16S}, {KX_32FC1, KX_32F}, {KX_64FC2, KX_64F}};
    RNG rng(4);
    for (auto [type, ddepth] : types) {
        const Mat whole = image(Size(40, 21), type);
        for (const Rect place : places)
            for (const int border : borders) {
                // The upper bound of uniform is exclusive: the kernel has 1 to 5 rows and columns,
                // and x has 1 to 7 taps. Even sizes occur too, so the anchor can't be assumed to
                // lie in a true middle.
                Mat kernel(rng.uniform(1, 6), rng.uniform(1, 6), KX_32F), x(1, rng.uniform(1, 8), KX_32F),
                    y(5, 1, KX_32F);
                randu(kernel, -0.5, 0.5);
                randu(x, -0.5, 0.5);
                randu(y, -0.5, 0.5);
                const Point anchor(rng.uniform(0, kernel.cols), rng.uniform(0, kernel.rows));
                SCOPED_TRACE(testing::Message() << typeToString(type) << " to " << depthToString(ddepth) << " " << place
                                                << " border " << border << " kernel " << kernel.size() << anchor);
                // Integer results may be off by one, as the ways to round differ between
                // implementations. Floating results get a small absolute tolerance instead.
                const double limit = ddepth == KX_32F ? 1e-3 : ddepth == KX_64F ? 1e-4 : 1;
                Mat dst;
                filter2D(whole(place), dst, ddepth, kernel, anchor, 3, border);
                EXPECT_TRUE(near(dst, correlation(whole, place, kernel, anchor, 3, border), limit));
                sepFilter2D(whole(place), dst, ddepth, x, y, Point(0, -1), 3, border);
                // The product of column y and row x is the full kernel that the two passes stand
                // for. The -1 in the call above means the middle of the 5 taps, which is 2 here.
                EXPECT_TRUE(near(dst, correlation(whole, place, y * x, Point(0, 2), 3, border), limit));
            }
    }
}

// Large kernels go another way; also from raw buffers.
TEST(Filters, LargeKernels) {
    const int type = KX_8UC(5);
    const Mat whole = image(Size(40, 21), type);
    Mat kernel(8, 7, KX_32F), dst(12, 20, type);
    randu(kernel, -0.2, 0.2);
    const Rect place(3, 1, 20, 12);
    for (const int border : borders)
        for (double delta : {0., 10.}) {
            // The default anchor of a kernel 7 wide and 8 high is (7 / 2, 8 / 2) = (3, 4), which
            // the reference gets explicitly.
            filter2D(whole(place), dst, -1, kernel, Point(-1, -1), delta, border);
            const Mat sums = correlation(whole, place, kernel, Point(3, 4), delta, border);
            EXPECT_TRUE(near(dst, sums, 1));
            if (border & BORDER_ISOLATED) continue;
            // Without this the right values from the call above would still be in dst, and a raw
            // call that wrote nothing would pass.
            dst = Scalar::all(0);
            // The raw call knows no parent matrix, so it's told the size of the view (20 by 12),
            // that of the whole (40 by 21) and the offset (3, 1). These let it read real pixels
            // around the view, as the sums do.
            hal::filter2D(type, type, KX_32F, whole(place).data, whole.step, dst.data, dst.step, 20, 12, 40, 21, 3, 1,
                          kernel.data, kernel.step, 7, 8, -1, -1, delta, border, true);
            EXPECT_TRUE(near(dst, sums, 1));
        }
}

// Callers count neighbours, and divide where a count isn't 0.
TEST(Filters, LargeKernelsKeepWholeSumsAndZeros) {
    // Three kinds of weights: whole numbers from -3 to 3, equal weights on 9 * 13 = 117 places
    // that add up to 1, and arbitrary fractions.
    Mat whole(15, 15, KX_8S), disc(15, 15, KX_32F, Scalar(0)), fractions(15, 15, KX_32F);
    randu(whole, -3, 4);
    disc(Rect(2, 1, 9, 13)) = Scalar(1 / 117.);
    randu(fractions, -1, 1);
    for (const int type : {KX_8UC1, KX_8UC3, KX_16SC1, KX_32FC3, KX_64FC1})
        for (const Mat& kernel : {whole, disc, fractions}) {
            Mat src, dst, sums;
            // Made as bytes and then converted, so every type holds whole numbers up to 255. With
            // the integer kernel a sum is at most 225 * 3 * 255 = 172125, which a float holds
            // exactly, so exact equality can be asked for.
            image(Size(70, 40), KX_8UC(KX_MAT_CN(type))).convertTo(src, type);
            src.colRange(0, 40) = Scalar::all(0);
            filter2D(src, dst, KX_32F, kernel);
            correlation(src, Rect(Point(), src.size()), kernel, Point(7, 7), 0, BORDER_DEFAULT).convertTo(sums, KX_32F);
            // The kernel reaches 7 columns to each side. Outputs in columns 0 to 32 see at most
            // column 39, the last zero one, so they must be exactly 0 and not a small remainder.
            // Other results of the fractions aren't compared.
            if (kernel.data == fractions.data)
                EXPECT_EQ(norm(dst.colRange(0, 33), NORM_INF), 0) << typeToString(type);
            else
                EXPECT_TRUE(same(dst, sums)) << typeToString(type);
        }
}

// Transforms would spread such values over the whole image.
TEST(Filters, LargeKernelsKeepHugeValuesWhereTheyAre) {
    Mat kernel(8, 7, KX_32F), kernels;
    randu(kernel, -0.2, 0.2);
    // The same kernel once for each of the 3 channels. It must give what the single kernel gives,
    // so both are held against one reference.
    merge(std::vector<Mat>(3, kernel), kernels);
    const std::pair<double, Rect> cases[] = {{NAN, {8, 6, 1, 1}},
                                             {INFINITY, {8, 6, 1, 1}},
                                             {-INFINITY, {8, 6, 1, 1}},
                                             {1e20, {8, 6, 1, 1}},
                                             {1e25, {8, 2, 17, 19}}};
    for (const auto& [value, area] : cases)
        for (double unit : {1., 1e-9, 1e9})
            for (const int border : {+BORDER_CONSTANT, +BORDER_REFLECT, BORDER_REFLECT | BORDER_ISOLATED, +BORDER_WRAP})
                for (const Mat& k : {kernel, kernels}) {
                    Mat whole = image(Size(40, 21), KX_32FC3) * unit, dst;
                    whole(area) = Scalar::all(value * unit);
                    // A second spot where the channels differ: infinite, large and ordinary. A
                    // channel mustn't be disturbed by what its neighbours hold.
                    whole(Rect(30, 17, 2, 1)) = Scalar(INFINITY, value * unit, 1);
                    const Rect place(3, 1, 30, 18);
                    filter2D(whole(place), dst, -1, k, Point(-1, -1), 0, border);
                    const Mat_<double> sums = correlation(whole, place, kernel, Point(3, 4), 0, border).reshape(1);
                    const Mat_<float> results = dst.reshape(1);
                    for (int y = 0; y < sums.rows; y++)
                        for (int x = 0; x < sums.cols; x++) {
                            const double sum = sums(y, x), result = results(y, x);
                            // Relative for large sums, but never below a thousandth of the unit,
                            // so sums that nearly cancel aren't held to an impossible precision.
                            const double limit = std::max(std::abs(sum) * 1e-5, unit * 1e-3);
                            // NaN equals nothing, so it's tested by itself. Equality comes before
                            // the difference because infinity minus infinity is NaN and would fail
                            // the limit.
                            ASSERT_TRUE(std::isnan(sum) ? std::isnan(result)
                                                        : result == sum || std::abs(result - sum) <= limit)
                                << value << ' ' << unit << ' ' << border << ' ' << x << ", " << y;
                        }
                }

    Mat_<double> map(40, 60, 1.), dst;  // many that come near the limit
    map.colRange(0, 30) = -1e308;
    filter2D(map, dst, -1, Mat(15, 15, KX_64F, Scalar(1 / 225.)));
    // The window around column 37 spans 30 to 44 and holds only ones, so the huge values next to
    // it must leave no trace.
    EXPECT_DOUBLE_EQ(dst(20, 37), 1);
    // Here the window spans columns 23 to 37, of which 7 in 15 are huge. Their plain sum would
    // overflow a double, but the weighted one doesn't.
    EXPECT_NEAR(dst(20, 30) / -1e308, 7 / 15., 1e-12);
}

TEST(Filters, CorrelationOfAnySize) {
    const Mat ones(4, 5, KX_8UC2, Scalar(1, 10)), templ(2, 3, KX_8U, Scalar(1));
    Mat sums;
    // Each place where the template touches the image gives an output: 5 + 3 - 1 = 7 across and 4
    // + 2 - 1 = 5 down. A single-channel result adds up the channels, 1 + 10 = 11 for each pixel,
    // so the middle is 2 * 3 * 11 + 100 = 166 and a corner 111.
    crossCorr(ones, templ, sums, Size(7, 5), KX_32S, Point(2, 1), 100, BORDER_CONSTANT);
    const Mat rows = Mat_<int>{{1}, {2}, {2}, {2}, {1}}, cols = Mat_<int>{{1, 2, 3, 3, 3, 2, 1}};  // under the template
    EXPECT_TRUE(same(sums, Mat(repeat(rows, 1, 7).mul(repeat(cols, 5, 1)) * 11 + 100)));
    // Without a border only full overlaps fit, 5 - 3 + 1 by 4 - 2 + 1. With two channels in the
    // result they stay apart: 6 and 60. A delta is then refused, as the last check shows.
    crossCorr(ones, templ, sums, Size(3, 3), KX_64FC2);
    EXPECT_TRUE(same(sums, Mat(3, 3, KX_64FC2, Scalar(6, 60))));
    EXPECT_ERROR(-215, "ccn == 1 || delta == 0", crossCorr(ones, templ, sums, Size(3, 3), KX_8UC2, Point(), 1));
}

TEST(Filters, Derivatives) {
    const Mat bytes = image(Size(50, 30), KX_8UC1);
    for (int ksize : {-1, 1, 3, 5, 7, 15})
        for (auto [dx, dy] : {std::pair(1, 0), std::pair(0, 1), std::pair(1, 1), std::pair(0, 2)}) {
            // The aperture -1 knows only first derivatives in one direction, so mixed and second
            // ones are left out.
            if (ksize == -1 && dx + dy > 1) continue;
            SCOPED_TRACE(testing::Message() << "ksize " << ksize << " dx " << dx << " dy " << dy);
            Mat x, y, dst;
            getDerivKernels(x, y, dx, dy, ksize, false, KX_64F);
            const Mat sums =
                correlation(bytes, Rect(Point(), bytes.size()), y * x.t(), Point(x.rows / 2, y.rows / 2), 0, 4);
            Sobel(bytes, dst, KX_16S, dx, dy, ksize);
            // Kernels and bytes are whole numbers, so no difference is allowed. Sums too large for
            // 16 bits, which long kernels reach, are saturated on both sides.
            EXPECT_TRUE(near(dst, sums, 0));
            Sobel(bytes, dst, KX_32F, dx, dy, ksize, 0.5, 1);
            // The scale is applied before the offset. The tolerance follows the largest sum,
            // because float errors grow with it.
            EXPECT_TRUE(near(dst, sums * 0.5 + 1, norm(sums, NORM_INF) * 1e-6));
        }
    Mat x, y, xx, yy, dst;
    getDerivKernels(x, y, 1, 0, 3, true);
    // Normalized, the smoothing taps 1, 2, 1 are divided by 4 and add up to 1, and the difference
    // -1, 0, 1 is divided by 2.
    EXPECT_TRUE(same(x, Mat_<float>{{-0.5}, {0}, {0.5}}));
    EXPECT_TRUE(same(y, Mat_<float>{{0.25}, {0.5}, {0.25}}));
    x.create(1, 7, KX_32F);  // a row stays one
    getDerivKernels(x, y, 2, 1, 7);
    EXPECT_TRUE(same(x, Mat_<float>{{1, 2, -1, -4, -1, 2, 1}}));
    EXPECT_TRUE(same(y, Mat_<float>{{-1}, {-4}, {-5}, {0}, {5}, {4}, {1}}));

    // Bytes to 16 bits take a way of their own, with the same results.
    const Mat colors = image(Size(90, 21), KX_8UC3);
    // The unary plus turns the enumerators into ints, so that the list has one element type
    // together with the combined flags.
    for (const int border : {+BORDER_CONSTANT, +BORDER_REPLICATE, BORDER_REFLECT_101 | BORDER_ISOLATED})
        for (const Rect& part : {Rect(0, 0, 90, 21), Rect(1, 2, 70, 7), Rect(5, 0, 3, 4)})
            for (const int ksize : {-1, 3}) {
                Mat whole, real;
                // Aperture 3 is tried in x and -1 in y. The float result serves as the reference,
                // and both must agree exactly.
                Sobel(colors(part), whole, KX_16S, ksize > 0, ksize < 0, ksize, 1, 0, border);
                Sobel(colors(part), real, KX_32F, ksize > 0, ksize < 0, ksize, 1, 0, border);
                EXPECT_TRUE(near(whole, real, 0)) << part << border;
            }

    // What stands in the middle of a difference doesn't count.
    Mat_<float> line(1, 8, 1.f), slope;
    line(0, 3) = INFINITY;
    // The derivative taps are -1, -2, 0, 2, 1. Multiplying the infinity by the middle 0 would give
    // NaN, so that pixel has to be left out of the sum. The ones around it cancel to 0.
    Sobel(line, slope, -1, 1, 0, 5);
    EXPECT_EQ(slope(0, 3), 0);

    Laplacian(bytes, dst, KX_16S, 1);
    const Mat cross = Mat_<float>{{0, 1, 0}, {1, -4, 1}, {0, 1, 0}};
    EXPECT_TRUE(near(dst, correlation(bytes, Rect(Point(), bytes.size()), cross, Point(1, 1), 0, 4), 0));
    for (int ksize : {5, 7}) {
        Sobel(bytes, xx, KX_32F, 2, 0, ksize);
        Sobel(bytes, yy, KX_32F, 0, 2, ksize);
        Laplacian(bytes, dst, KX_32F, ksize, 0.25, 2);
        // For larger apertures the Laplacian is the sum of both second derivatives, with scale and
        // offset applied once to that sum.
        EXPECT_LE(norm(dst, (xx + yy) * 0.25 + 2, NORM_INF), 0.01);
        Mat part = bytes(Rect(10, 5, 30, 20)).clone();
        // A view must give the same values as its place in the full result, since it sees the
        // parent's pixels past its edges. The output starts as bytes of the right size and has to
        // change its type.
        Laplacian(bytes(Rect(10, 5, 30, 20)), part, KX_32F, ksize, 0.25, 2);
        EXPECT_TRUE(same(part, dst(Rect(10, 5, 30, 20)).clone()));
    }
}

// Averages of bytes are cut off in blocks of 8 and rounded after the last one.
TEST(Filters, RoundingFollowsThePlace) {
    Mat_<uchar> src(1, 10), dst;
    src = Scalar(1);
    src(0, 5) = src(0, 9) = 3;
    const Mat taps = Mat_<float>{{0.25, 0.5, 0.25}}, one = Mat_<float>{{0.25, 0.5, 0.25}};
    sepFilter2D(src, dst, -1, taps, one);
    // The averages are 1.5 at 4, 6 and 8, and 2 at 5 and 9. Places 4 and 6 lie in the first block
    // of 8 and are cut off to 1, while place 8 comes after it and is rounded to 2.
    EXPECT_TRUE(same(dst, Mat_<uchar>{{1, 1, 1, 1, 1, 2, 1, 1, 2, 2}}));
    setUseOptimized(false);
    sepFilter2D(src, dst, -1, taps, one);
    // The switch is global, so it's set back right after the call, before other tests run.
    setUseOptimized(true);
    EXPECT_TRUE(same(dst, Mat_<uchar>{{1, 1, 1, 1, 2, 2, 2, 1, 2, 2}}));

    // Means keep the brightness, however long they are.
    for (int n : {3, 31, 101, 599}) {
        // The longest mean has far more taps than the image has rows, so the border is reflected
        // many times over.
        const Mat flat(20, 700, KX_8U, Scalar(200)), mean(1, n, KX_32F, Scalar(1. / n));
        sepFilter2D(flat, dst, -1, mean, mean);
        EXPECT_TRUE(near(dst, flat, 2)) << n;
    }
}

// Films, which hold a picture in each row, are filtered in parts. An engine takes them as a whole.
TEST(Filters, LongRows) {
    const Size ksize(7, 3);
    const Point anchor(5, 1);
    for (int type : {KX_8UC1, KX_16SC3, KX_32FC1, KX_64FC2})
        for (int border : {BORDER_CONSTANT, BORDER_REFLECT_101}) {
            Mat film(3, 70000, type), expected, dst;
            RNG(1).fill(film, RNG::NORMAL, 100, 50);
            const Mat weights = getGaussianKernel(7), column = weights.rowRange(2, 5), kernel = column * weights.t();
            // Runs the engine over the full rows, then holds the public function against it, first
            // into a separate output and then in place, where a later part could read pixels that
            // an earlier one has already replaced. The output is created first because the engine
            // doesn't allocate it.
            const auto expectSame = [&](const Ptr<FilterEngine>& engine, auto filter, double tolerance = 0) {
                expected.create(film.size(), type);
                engine->apply(film, expected, film.size(), Point());
                filter(film, dst);
                EXPECT_LE(norm(dst, expected, NORM_INF), tolerance) << typeToString(type) << ", " << border;
                film.copyTo(dst);
                filter(dst, dst);
                EXPECT_LE(norm(dst, expected, NORM_INF), tolerance)
                    << typeToString(type) << ", " << border << ", in place";
            };
            expectSame(
                createBoxFilter(type, type, ksize, anchor, true, border),
                [&](const Mat& in, Mat& out) { blur(in, out, ksize, anchor, border); },
                1e-4);  // running sums of floats begin anew in each part
            expectSame(createLinearFilter(type, type, kernel, anchor, 0, border),
                       [&](const Mat& in, Mat& out) { filter2D(in, out, -1, kernel, anchor, 0, border); });
            expectSame(createSeparableLinearFilter(type, type, weights, column, anchor, 0, border),
                       [&](const Mat& in, Mat& out) { sepFilter2D(in, out, -1, weights, column, anchor, 0, border); });

            GaussianBlur(film, dst, ksize, 0, 0, border);
            // The shorter view still reads its parent's pixels left of column 8000, so its edge is
            // no border and both results must be identical.
            GaussianBlur(film.colRange(8000, 70000), expected, ksize, 0, 0, border);  // not long
            EXPECT_TRUE(same(dst.colRange(8000, 70000), expected)) << typeToString(type) << ", " << border;
        }
}

TEST(Filters, KernelTypes) {
    const struct {
        Mat kernel;
        Point anchor;
        int type;
    } cases[] = {{Mat_<float>{{0.25, 0.5, 0.25}}, {1, 0}, 5}, {Mat_<float>{{1, 2, 1}}, {1, 0}, 9},
                 {Mat_<float>{{-1, 0, 1}}, {1, 0}, 10},       {Mat_<float>{{1}}, {0, 0}, 13},
                 {Mat_<float>{{1, 2, 1}}, {0, 0}, 8},         {Mat::eye(3, 3, KX_32F), {1, 1}, 8}};
    // Symmetry counts only about the anchor: the taps 1, 2, 1 give 9 when it's in the middle and 8
    // when it's at the first tap. The square identity gets 8 as well, though its anchor is
    // central.
    for (const auto& c : cases) EXPECT_EQ(getKernelType(c.kernel, c.anchor), c.type) << c.kernel;
}

// A caller's own filter, fed row by row: the largest value of a neighbourhood.
TEST(Filters, EngineRunsAnyFilter) {
    // The window starts at the pixel itself and reaches 2 to the right, and from one row above to
    // two below. The operator never uses the anchor: the engine lines up the rows and borders
    // accordingly.
    struct Largest : BaseFilter {
        Largest() {
            ksize = Size(3, 4);
            anchor = Point(0, 1);
        }
        // The first pointer is the top row of the window, and moving on by one pointer slides the
        // window down a row. Each row must hold ksize.width - 1 pixels more than width, as i + x *
        // cn reads past it. Starting from 0 is right for unsigned bytes only.
        void operator()(const uchar** src, uchar* dst, int step, int count, int width, int cn) override {
            for (; count > 0; count--, src++, dst += step)
                for (int i = 0; i < width * cn; i++) {
                    dst[i] = 0;
                    for (int y = 0; y < ksize.height; y++)
                        for (int x = 0; x < ksize.width; x++) dst[i] = std::max(dst[i], src[y][i + x * cn]);
                }
        }
    };
    const Mat whole = image(Size(12, 30), KX_8UC3), view = whole(Rect(2, 3, 9, 20));
    for (int border : {BORDER_CONSTANT, BORDER_REFLECT_101}) {
        FilterEngine engine(std::make_shared<Largest>(), nullptr, nullptr, KX_8UC3, KX_8UC3, KX_8UC3, border);
        Mat once(view.size(), KX_8UC3), rows(view.size(), KX_8UC3);
        engine.apply(view, once, whole.size(), Point(2, 3));
        int written = 0;
        // The first row to feed is counted from the view and can be negative, since the window
        // begins a row above. The cast of the step to int matters: in an unsigned product a
        // negative y would wrap around. A call may write no row until enough are buffered, so
        // written grows by what proceed returns.
        for (int y = engine.start(view, whole.size(), Point(2, 3)); engine.remainingOutputRows() > 0; y++)
            written += engine.proceed(view.data + y * int(view.step[0]), int(view.step[0]), 1, rows.ptr(written),
                                      int(rows.step[0]));
        EXPECT_EQ(written, view.rows);
        EXPECT_TRUE(same(once, rows));
        // The window of (4, 4) covers columns 4 to 6 and rows 3 to 6, so the pixel at (6, 6) is
        // its far corner. A mirrored or shifted window would miss it.
        for (int c = 0; c < 3; c++) EXPECT_GE(once.ptr(4, 4)[c], view.ptr(6, 6)[c]);
        // All output rows are out, so even a proper input row is turned down.
        EXPECT_ERROR(-215, "src && dst && count > 0",
                     engine.proceed(view.data, int(view.step[0]), 1, rows.data, int(rows.step[0])));
    }
    Mat none;  // a view without pixels gives nothing
    FilterEngine(std::make_shared<Largest>(), nullptr, nullptr, 0, 0, 0)
        .apply(Mat(9, 9, KX_8U)(Rect(4, 4, 0, 2)), none, Size(9, 9), Point(4, 4));
    // Rows arrive from top to bottom, and wrapping would need the last ones before the first.
    EXPECT_ERROR(-215, "columnBorderType != BORDER_WRAP",
                 FilterEngine(std::make_shared<Largest>(), nullptr, nullptr, 0, 0, 0, BORDER_WRAP));
    Mat small(3, 4, KX_8U);
    EXPECT_ERROR(-215, "src.size() == dst.size()",
                 createBoxFilter(KX_8U, KX_8U, Size(3, 3))->apply(Mat(4, 4, KX_8U), small, Size(4, 4), Point()));
    EXPECT_ERROR(-215, "wholeSize.width > 0 && wholeSize.height > 0",
                 FilterEngine().proceed(nullptr, 0, 0, nullptr, 0));
}

// From C borders are replicated, and a bottom-up image has its derivatives in y turned.
TEST(Filters, FromC) {
    const Mat m = image(Size(12, 9), KX_8UC1);
    Mat d(m.size(), KX_16S), expected, upright, taps = Mat_<float>{{1, 2}, {-3, 4}};
    ZebImage src = kxZebImage(m);
    KxMat dst = headerOf(d), kernel = headerOf(taps), narrow = headerOf(d.colRange(0, 3));
    for (const int origin : {0, 1})  // with 1 the last row is on top
        for (const int depth : {KX_8U, KX_16S, KX_32F})
            for (const int dy : {1, 2}) {
                Mat derived(m.size(), depth);
                KxMat out = headerOf(derived);
                src.origin = origin;
                kxSobel(&src, &out, 0, dy, 3);
                // The reference is built by turning the image upright, deriving, and turning the
                // result back. This changes the sign for dy 1 but not for dy 2.
                origin ? flip(m, upright, 0) : m.copyTo(upright);
                Sobel(upright, expected, depth, 0, dy, 3, 1, 0, BORDER_REPLICATE);
                if (origin) flip(expected, expected, 0);
                EXPECT_TRUE(same(derived, expected)) << origin << ", " << depth << ", " << dy;
            }
    // The origin is still 1 after the loops. It makes no difference here, because second
    // derivatives are the same from either end.
    kxLaplace(&src, &dst, 5);
    Laplacian(m, expected, KX_16S, 5, 1, 0, BORDER_REPLICATE);
    EXPECT_TRUE(same(d, expected));
    // These taps aren't symmetric, and the expected result is made from m unflipped: a plain
    // filter takes the rows as stored, whatever the origin says.
    kxFilter2D(&src, &dst, &kernel, {-1, -1});
    filter2D(m, expected, KX_16S, taps, Point(-1, -1), 0, BORDER_REPLICATE);
    EXPECT_TRUE(same(d, expected));
    EXPECT_ERROR(-215, "src.size() == dst.size() && src.channels() == dst.channels()", kxLaplace(&src, &narrow, 3));
}

// The output gives up the memory that the source lies in.
TEST(Filters, SourceWithoutAShareInItsMemory) {
    // The plus turns each lambda into a plain function pointer, which gives the list one element
    // type.
    const auto filters = {+[](const Mat& src, Mat& dst) { filter2D(src, dst, -1, Mat::ones(3, 3, KX_32F) / 9); },
                          +[](const Mat& src, Mat& dst) { Laplacian(src, dst, KX_16S, 5); },
                          +[](const Mat& src, Mat& dst) { morphologyEx(src, dst, MORPH_TOP_HAT); }};
    for (const auto filter : filters) {
        Mat memory = image(Size(500, 400), KX_8UC1), expected;
        // A header on borrowed data, which holds no reference. It covers the first 300 of the 400
        // rows, so the output can't keep its size and must be allocated anew while the source
        // still points into the old block.
        const Mat src(300, 500, KX_8UC1, memory.data);
        filter(src.clone(), expected);
        filter(src, memory);
        EXPECT_TRUE(same(memory, expected));
    }
}

TEST(Filters, Errors) {
    const Mat m = image(Size(9, 9), KX_8U), kernel = Mat::ones(3, 3, KX_32F);
    Mat d;
    EXPECT_ERROR(-215, "anchor.inside(Rect(0, 0, ksize.width, ksize.height))", filter2D(m, d, -1, kernel, Point(3, 0)));
    EXPECT_ERROR(
        -215,
        "kernelX.type() == kernelY.type() && (kernelX.cols == 1 || kernelX.rows == 1) && (kernelY.cols == 1 || "
        "kernelY.rows == 1)",
        sepFilter2D(m, d, -1, kernel, kernel));
    EXPECT_ERROR(-211, "The kernel size must be odd and not larger than 31", Sobel(m, d, KX_16S, 1, 0, 4));
    EXPECT_ERROR(-215, "ksize > order", Sobel(m, d, KX_16S, 3, 0, 3));
    // Two orders of INT_MAX would overflow when added as ints, and must be refused with the same
    // message as an order that is just too high.
    EXPECT_ERROR(-215, "ksize > order", Sobel(m, d, KX_16S, INT_MAX, INT_MAX, 3));
    EXPECT_ERROR(-215, "dx >= 0 && dy >= 0 && dx+dy == 1", Scharr(m, d, KX_16S, 1, 1));
    EXPECT_ERROR(-215, "dx >= 0 && dy >= 0 && dx+dy == 1", Scharr(m, d, KX_16S, INT_MAX, INT_MAX));
    EXPECT_ERROR(-215, "0 <= anchor.x && anchor.x < ksize.width && 0 <= anchor.y && anchor.y < ksize.height",
                 sepFilter2D(m, d, -1, kernel.row(0), kernel.row(0), Point(INT_MAX, INT_MAX)));
    EXPECT_ERROR(-215, "roiSize is too large",
                 createBoxFilter(KX_8U, KX_8U, Size(3, 3))->start(Size(INT_MAX, 3), Size(INT_MAX, 3), Point()));
    // The numbers in the message are the depths passed in: 3 for KX_16S and 4 for KX_32S.
    EXPECT_ERROR(-213, "Unsupported combination of source format (=3), and buffer format (=4)",
                 getLinearRowFilter(KX_16S, KX_32S, Mat::ones(1, 3, KX_32S), 1, 0));
}

namespace {

// Isolated: else a view sees its parent's pixels, which a copy doesn't have.
int border() {
    return one<int>(BORDER_CONSTANT, BORDER_REPLICATE, BORDER_REFLECT, BORDER_REFLECT_101, 7) | BORDER_ISOLATED;
}
// A coordinate of -1 asks for the middle of the kernel, so this one point suits kernels of
// different sizes.
const Point centre(-1, -1);

const Operation operations[] = {
    CALL(filter2D(in(), out(), depth(), array({3, 3}, KX_32F), centre, real(), border())),
    CALL(sepFilter2D(in(), out(), depth(), array({1, 5}, KX_32F), array({3, 1}, KX_32F), centre, real(), border())),
    CALL(Sobel(in(), out(), depth(), number(0, 2), number(0, 2), one(-1, 1, 3, 5, 7), 1, 0, border())),
    CALL(Laplacian(in(), out(), depth(), one(1, 3, 5), 1, 0, border())),
};
TEST_OPERATIONS(Filters, operations)

}  // namespace
