/*
 * Checks resize against its mathematical definition, computed slowly in doubles. weight() says how
 * much one source pixel counts along one axis, weights() collects these into a normalised table,
 * and error() combines a table for rows with one for columns and returns the largest deviation.
 * Nearest pixels are compared byte by byte instead, and rounding, extreme sizes and error messages
 * have tests with fixed expectations. The raw-buffer function and the C interface are called as
 * well, for cases that Mat can't express or to compare both results.
 */
#include <cmath>

#include "kestrix2/core/legacy.hpp"
#include "kestrix2/imgproc/geometry.hpp"
#include "kestrix2/imgproc/hal/geometry.hpp"
#include "kestrix2/imgproc/imgproc_c.h"
#include "operations.hpp"

using namespace kx;
using namespace kx::test;

namespace {

double sinc(double x) { return x == 0 ? 1 : std::sin(M_PI * x) / (M_PI * x); }

// error() puts this in place of INTER_AREA, so it must differ from the interpolations that the
// tests pass.
constexpr int enlargedAreas = 8;  // what INTER_AREA does unless it shrinks in both directions

// How much pixel j of the source counts for pixel i of the result, along one axis.
double weight(int interpolation, double i, double j, double step) {
    // The overlap of source pixel j with the stretch that result pixel i covers. With a step of
    // 2.5, pixel 0 takes 0.4, 0.4 and 0.2 of the first three.
    if (interpolation == INTER_AREA)
        return std::max(0., std::min(j + 1, (i + 1) * step) - std::max(j, i * step)) / step;
    if (interpolation == enlargedAreas && step <= 1) {  // the part behind the border between two source pixels
        // The small addend keeps a product just below a whole number from falling to the pixel
        // before. From 2 to 3 pixels, the middle one has first = 0 and second = 2 - 1.5 = 0.5, an
        // even mix of both.
        const double first = std::floor(i * step + 1e-9), second = std::max(0., i + 1 - (first + 1) / step);
        return j == first ? 1 - second : j == first + 1 ? second : 0;
    }
    // Distance between pixel centres, in source pixels. An axis that shrinks while the other grows
    // comes here under enlargedAreas too and ends in the linear formula.
    const double d = std::abs((i + 0.5) * step - 0.5 - j);
    if (interpolation == INTER_CUBIC)
        return d < 1 ? (1.25 * d - 2.25) * d * d + 1 : d < 2 ? ((-0.75 * d + 3.75) * d - 6) * d + 3 : 0;
    if (interpolation == INTER_LANCZOS4) return d < 4 ? sinc(d) * sinc(d / 4) : 0;
    return std::max(0., 1 - d);
}

// What each pixel of the result is made of, along one axis. Places outside count for the pixel at the edge.
std::vector<std::vector<double>> weights(int interpolation, int from, int to) {
    std::vector<std::vector<double>> all(to, std::vector<double>(from));
    for (int i = 0; i < to; i++) {
        double sum = 0;
        // Lanczos reaches 4 pixels, so 8 beyond either end are plenty; their weights go to the
        // edge pixel. Dividing by the sum is needed because Lanczos weights don't add up to
        // exactly 1.
        for (int j = -8; j < from + 8; j++) {
            const double w = weight(interpolation, i, j, double(from) / to);
            all[i][std::clamp(j, 0, from - 1)] += w;
            sum += w;
        }
        for (double& w : all[i]) w /= sum;
    }
    return all;
}

// The largest difference from the definition.
double error(const Mat& _src, const Mat& _dst, int interpolation) {
    if (interpolation == INTER_LINEAR_FIXED_POINT) interpolation = INTER_LINEAR;
    if (interpolation == INTER_AREA && (_src.cols < _dst.cols || _src.rows < _dst.rows)) interpolation = enlargedAreas;
    Mat src, dst;
    _src.convertTo(src, KX_64F);
    _dst.convertTo(dst, KX_64F);
    const auto columns = weights(interpolation, src.cols, dst.cols), rows = weights(interpolation, src.rows, dst.rows);
    const int cn = src.channels();
    double worst = 0;
    for (int y = 0; y < dst.rows; y++)
        for (int x = 0; x < dst.cols * cn; x++) {
            double sum = 0;
            for (int v = 0; v < src.rows; v++)
                if (rows[y][v] != 0)
                    for (int u = 0; u < src.cols; u++)
                        sum += rows[y][v] * columns[x / cn][u] * src.ptr<double>(v)[u * cn + x % cn];
            // Cubic and Lanczos can overshoot, and integer results saturate. Among these depths
            // the odd ones are signed, so their range starts at -limit - 1. The sum isn't rounded,
            // which alone accounts for up to 0.5 of the tolerance.
            if (_dst.depth() < KX_32F) {
                const auto range = [&](double limit) {
                    return std::clamp(sum, _dst.depth() % 2 ? -limit - 1 : 0., limit);
                };
                sum = range(_dst.depth() == KX_8U ? 255 : _dst.depth() == KX_16U ? 65535 : 32767);
            }
            worst = std::max(worst, std::abs(sum - dst.ptr<double>(y)[x]));
        }
    return worst;
}

Mat resized(const Mat& src, Size size, int interpolation) {
    Mat dst;
    resize(src, dst, size, 0, 0, interpolation);
    return dst;
}

}  // namespace

// Places between pixels are known to single precision, so even floats are off by a little.
TEST(Resize, FollowsTheDefinition) {
    const Size sizes[][2] = {{{37, 9}, {71, 23}}, {{100, 40}, {67, 27}}, {{70, 20}, {35, 10}}, {{99, 30}, {33, 10}},
                             {{61, 13}, {12, 3}}, {{1, 5}, {40, 2}},     {{34, 8}, {50, 5}},   {{300, 7}, {33, 6}},
                             {{235, 9}, {46, 3}}, {{36, 20}, {40, 22}},  {{50, 46}, {36, 33}}};
    for (const auto& [from, to] : sizes)
        for (int depth : {KX_8U, KX_16U, KX_16S, KX_32F, KX_64F})
            for (int cn = 1; cn <= 5; cn++)
                for (int interpolation :
                     {INTER_LINEAR, INTER_CUBIC, INTER_AREA, INTER_LANCZOS4, INTER_LINEAR_FIXED_POINT}) {
                    const bool shrinks = from.width >= to.width && from.height >= to.height;
                    // Shrinking by area takes at most four channels unless the blocks are whole
                    // pixels, so five are left out here and tried in KnownPixels.
                    if (cn == 5 && interpolation == INTER_AREA && shrinks) continue;
                    // Floating-point images start as 16-bit noise, which keeps them finite and in
                    // a range where an absolute tolerance means something.
                    Mat src = noise({from.height + 2, from.width + 2},
                                    KX_MAKETYPE(depth == KX_32F || depth == KX_64F ? KX_16S : depth, cn));
                    src.convertTo(src, depth);
                    src = inner(src);
                    const Mat dst = resized(src, to, interpolation);
                    ASSERT_LE(error(src, dst, interpolation), 1.3)
                        << from << " to " << to << ", " << typeToString(src.type()) << ", interpolation "
                        << interpolation;
                }
}

// The same pixel for any type.
TEST(Resize, Nearest) {
    for (int type : {KX_8U, KX_8UC2, KX_8UC3, KX_16FC1, KX_8UC4, KX_8UC(5), KX_16SC3, KX_32SC2, KX_32FC3, KX_64FC4})
        for (Size to : {Size(40, 9), Size(67, 7), Size(240, 20), Size(3, 1)}) {
            const Mat src = inner(noise({12, 102}, type)), dst = resized(src, to, INTER_NEAREST);
            for (int y = 0; y < to.height; y++)
                for (int x = 0; x < to.width; x++)
                    ASSERT_EQ(
                        std::memcmp(dst.ptr(y, x), src.ptr(y * 10 / to.height, x * 100 / to.width), src.elemSize()), 0)
                        << typeToString(type) << " to " << to << " at " << x << ", " << y;
        }
    Mat dst;
    resize(Mat_<uchar>{{0, 1, 2, 3, 4, 5, 6, 7, 8, 9}}, dst, Size(), 0.3, 1, INTER_NEAREST);
    EXPECT_TRUE(same(dst, Mat_<uchar>{{0, 3, 6}}));
    // An interpolation is none of the factors before it.
    const Mat labels = Mat_<uchar>{{0, 9}, {5, 7}}, larger = resized(labels, Size(6, 6), INTER_NEAREST);
    // Were the constant taken for a horizontal factor, the default interpolation would blend the
    // labels. In the call after the next check, a single 3 serves both axes.
    resize(labels, dst, Size(6, 6), INTER_NEAREST);
    EXPECT_TRUE(same(dst, larger));
    resize(labels, dst, Size(), 3, INTER_NEAREST);
    EXPECT_TRUE(same(dst, larger));
    // Whole places, which rounding would leave just below
    for (int n : {49, 93, 103}) {
        // Enlarged n times, pixel k * n must show source pixel k, but 49 * (1 / 49.) is slightly
        // less than 1 in doubles and would be cut down to 0.
        Mat_<uchar> wide(1, 5 * n);
        for (int x = 0; x < wide.cols; x++) wide(x) = static_cast<uchar>(x / n);
        const Mat numbers = Mat_<uchar>{{0, 1, 2, 3, 4}};
        EXPECT_TRUE(same(resized(numbers, wide.size(), INTER_NEAREST), wide));
        EXPECT_TRUE(same(resized(wide, numbers.size(), INTER_NEAREST), numbers));
    }
}

// Roundings, ends and places that the definition leaves open.
TEST(Resize, KnownPixels) {
    // Area weights are single precision even for doubles: three ones are expected to give three
    // times this float, slightly more than 1.
    const float third = 1 / 3.f;
    // Ties depend on the method. Fixed-point linear rounds them up, so 0.5 gives 1 and -0.5 gives
    // 0, while areas go to the even number, 0.5 to 0 and 1.5 to 2. Plain linear gives 1 for one
    // channel but 0 for two. In the first case the places are -0.25, 0.25, 0.75 and 1.25, hence 0,
    // 63.75, 191.25 and 255 before rounding. The infinite image would turn to NaN if a weight of 0
    // were multiplied in.
    const struct {
        Mat src, dst;
        int interpolation;
    } cases[] = {
        {Mat_<uchar>{{0, 255}}, Mat_<uchar>{{0, 64, 191, 255}}, INTER_LINEAR_FIXED_POINT},
        {Mat_<uchar>{{0, 1, 0, 1}}, Mat_<uchar>{{1, 1}}, INTER_LINEAR_FIXED_POINT},
        {Mat_<short>{{-1, 0, -1, 0}}, Mat_<short>{{0, 0}}, INTER_LINEAR_FIXED_POINT},
        {Mat_<int>{{INT_MIN, INT_MAX}}, Mat_<int>{{INT_MIN, -(1 << 30), (1 << 30) - 1, INT_MAX}},
         INTER_LINEAR_FIXED_POINT},
        {Mat_<uchar>{{0, 0}, {1, 1}}, Mat_<uchar>{{1}}, INTER_LINEAR},
        {Mat_<Vec2b>{{Vec2b(0, 0), Vec2b(0, 0)}, {Vec2b(1, 1), Vec2b(1, 1)}}, Mat_<Vec2b>{{Vec2b(0, 0)}}, INTER_LINEAR},
        {Mat_<short>{{-2, -1}, {0, 0}}, Mat_<short>{{-1}}, INTER_AREA},
        {Mat_<uchar>{{0, 1, 1, 2}}, Mat_<uchar>{{0, 2}}, INTER_AREA},
        {Mat_<double>{{1, 1, 1}}, Mat_<double>{{3 * double(third)}}, INTER_AREA},
        {Mat(46, 50, KX_32F, Scalar(INFINITY)), Mat(33, 36, KX_32F, Scalar(INFINITY)), INTER_AREA},
        // Small parts of pixels count too.
        {Mat(1, 2000, KX_16U, Scalar(30000)), Mat(1, 1999, KX_16U, Scalar(30000)), INTER_AREA},
        {Mat_<uchar>{{10, 20}}, Mat_<uchar>{{10, 10, 20, 20}}, INTER_AREA},
        {Mat_<uchar>{{10, 21}}, Mat_<uchar>{{10, 16, 21}}, INTER_AREA},
        {Mat_<float>{{1, 2, 3, 4, 5, 6, 7, 8, 9}}, Mat_<float>{{2, 5, 8}}, INTER_LANCZOS4},
        // A place just below a pixel is that pixel.
        {Mat(1, 3, KX_8U, Scalar(200)), Mat(1, 21, KX_8U, Scalar(200)), INTER_LANCZOS4},
    };
    for (const auto& c : cases) {
        const Mat dst = resized(c.src, c.dst.size(), c.interpolation);
        EXPECT_TRUE(same(dst, c.dst)) << c.src << " gives " << dst << " instead of " << c.dst;
    }
    // Blocks that reach beyond the source, through sizes that only raw buffers can have.
    const uchar src[] = {10, 20, 30, 40, 50};
    uchar dst[3];
    // Five pixels halved would make 2.5, yet three are asked for, so the third block runs past the
    // end. Just the two full blocks, 15 and 35, are compared.
    hal::resize(KX_8U, src, 5, 5, 1, dst, 3, 3, 1, 0.5, 1, INTER_AREA);
    EXPECT_EQ(dst[0] + dst[1], 15 + 35);
    // 49 is whole, though not 1 / (1 / 49.): blocks may have any number of channels.
    EXPECT_EQ(countNonZero(resized(Mat::zeros(49, 98, KX_8UC(5)), Size(2, 1), INTER_AREA).reshape(1)), 0);
    // The sum of a block doesn't overflow.
    EXPECT_TRUE(same(resized(Mat(3000, 3000, KX_8U, Scalar(255)), Size(1, 1), INTER_AREA), Mat_<uchar>{{255}}));
}

// Neither many pixels nor far ones cost digits.
TEST(Resize, LargeImages) {
    for (int depth : {KX_16U, KX_32F}) {
        // Single-precision sums over 2.6 million pixels would drift from 0.7, and the sum of the
        // 16-bit values doesn't fit into 32 bits.
        const double value = depth == KX_32F ? 0.7 : 50001;
        const Mat src(1000, 2600, depth, Scalar(value));
        Mat mean;
        resize(src, mean, Size(1, 1), 0, 0, INTER_AREA);
        EXPECT_LT(norm(mean, Mat(1, 1, depth, Scalar(value)), NORM_INF), 1e-6);
        resize(src, mean, Size(), 0.001, 0.001, INTER_AREA);  // the last of three blocks is smaller
        EXPECT_EQ(mean.cols, 3);
        EXPECT_LT(norm(mean, Mat(1, 3, depth, Scalar(value)), NORM_INF), 1e-6);
    }
    Mat_<float> ramp(1, 1000000), dst;
    for (int x = 0; x < ramp.cols; x++) ramp(x) = static_cast<float>(x % 1000);
    for (int interpolation : {INTER_LINEAR, INTER_CUBIC, INTER_LANCZOS4})
        for (const Mat& src : {Mat(ramp), ramp.reshape(1, ramp.cols)}) {
            const bool isRow = src.rows == 1;
            resize(src, dst, isRow ? Size(900000, 1) : Size(1, 900000), 0, 0, interpolation);
            for (int i = 29000; i < 900000; i += 1111) {
                // On the ramp a pixel's value is its place modulo 1000, except near the jump back
                // to 0, which wide kernels would blend in; hence the limits 4 and 994. For i =
                // 29000 the place is 32222.28, so 222.28 is expected. Close to a million a float
                // moves in steps of 1/16, coarser than the tolerance.
                const double place = std::fmod((i + 0.5) / 0.9 - 0.5, 1000);
                if (place > 4 && place < 994) {
                    ASSERT_NEAR(isRow ? dst(0, i) : dst(i, 0), place, 0.05) << i << ", " << interpolation;
                }
            }
        }
}

TEST(Resize, Sizes) {
    Mat m(3, 5, KX_8U, Scalar(7));
    // Source and result are one matrix. Both halves go to the even number, 2.
    resize(m, m, Size(), 0.5, 0.5);  // 2.5 and 1.5
    EXPECT_EQ(m.size(), Size(2, 2));
    // An equal size returns before the interpolation is looked at; otherwise 7 would be an error,
    // as below.
    resize(m, m, Size(2, 2), 9, 9, 7);  // nothing to do
    resize(m, m, Size(5, 1), 9, 9);
    EXPECT_TRUE(same(m, Mat(1, 5, KX_8U, Scalar(7))));
}

TEST(Resize, Errors) {
    // This pixel must outlast the refused calls, so it is compared before kxResize() writes over
    // it.
    Mat dst = Mat_<uchar>{{7}};
    const Mat src(3, 3, KX_8U);
    EXPECT_ERROR(-215, "!ssize.empty()", resize(Mat(), dst, Size(2, 2)));
    EXPECT_ERROR(-215, "!ssize.empty()", resize(Mat(std::vector<int>{2, 2, 2}, KX_8U), dst, Size(2, 2)));
    EXPECT_ERROR(-215, "!dsize.empty() || (inv_scale_x > 0 && inv_scale_y > 0)", resize(src, dst, Size()));
    EXPECT_ERROR(-215, "!dsize.empty()", resize(src, dst, Size(), 0.1, 0.1));
    EXPECT_ERROR(-211, "The result is too large", resize(src, dst, Size(), 1e9, 1));
    EXPECT_ERROR(-5, "Unknown interpolation method", resize(src, dst, Size(2, 2), 0, 0, 7));
    EXPECT_ERROR(-215, "func != 0", resize(Mat(3, 3, KX_8S), dst, Size(2, 2)));
    EXPECT_ERROR(-215, "func != 0", resize(Mat(4, 4, KX_32S), dst, Size(2, 2), 0, 0, INTER_AREA));
    EXPECT_ERROR(-215, "func != 0", resize(Mat(3, 3, KX_16F), dst, Size(2, 2), 0, 0, INTER_LINEAR_FIXED_POINT));
    EXPECT_ERROR(-215, "func != 0 && cn <= 4", resize(Mat(3, 3, KX_8UC(5)), dst, Size(2, 2), 0, 0, INTER_AREA));
    EXPECT_TRUE(same(dst, Mat_<uchar>{{7}}));

    uchar room[4];
    const auto raw = [&](int width, int height, double factor, int depth = KX_8U) {
        // The source is 3 by 3 and a row of room takes 2 bytes, so a factor of 1 asks for more
        // than 2 by 2 can hold. With factors of 0 the given size decides.
        hal::resize(depth, src.data, src.step, 3, 3, room, 2, width, height, factor, factor, INTER_LINEAR_FIXED_POINT);
    };
    EXPECT_ERROR(-215, "(dst_width > 0 && dst_height > 0) || (inv_scale_x > 0 && inv_scale_y > 0)", raw(0, 2, 0));
    EXPECT_ERROR(-215, "dsize.width <= dst_width && dsize.height <= dst_height", raw(2, 2, 1));
    EXPECT_ERROR(-215, "func != 0", raw(2, 2, 0, KX_32F));
    raw(2, 2, 0);

    KxMat from, to;
    // The headers only borrow the memory of src and dst, so kxResize() writes straight into dst.
    kxInitMatHeader(&from, 3, 3, KX_8U, src.data, KX_AUTOSTEP);
    kxInitMatHeader(&to, 1, 1, KX_8U, dst.data, KX_AUTOSTEP);
    kxResize(&from, &to, INTER_AREA);
    EXPECT_TRUE(same(dst, resized(src, Size(1, 1), INTER_AREA)));
    kxInitMatHeader(&to, 1, 1, KX_8S, dst.data, KX_AUTOSTEP);
    EXPECT_ERROR(-215, "src.type() == dst.type()", kxResize(&from, &to, INTER_AREA));
}

namespace {

// The second call passes no factors, so its sizes start at 1; an empty size would be refused.
const Operation operations[] = {
    CALL(resize(in(), apart(), Size(number(0, 70), number(0, 20)), number(0, 9) / 4., number(1, 9) / 3., number(0, 6))),
    CALL(resize(in({KX_8U, KX_16U, KX_32F}), apart(), Size(number(1, 70), number(1, 20)), 0, 0, number(0, 5))),
};

}  // namespace

TEST_OPERATIONS(Resize, operations)
