/*
 * Checks threshold, adaptiveThreshold and the C function kxThreshold. The scalar function expected
 * models the five plain types, and the first test holds each pixel of several depths against it.
 * Automatic thresholds are tried on images that grays builds from a histogram, and adaptive ones
 * against a mean computed with the blur functions. Other tests cover NaN, in-place work on a
 * column, views, and refused arguments.
 */
#include <cmath>

#include "kestrix2/core/legacy.hpp"
#include "kestrix2/core/saturate.hpp"
#include "kestrix2/imgproc/filtering.hpp"
#include "kestrix2/imgproc/imgproc_c.h"
#include "kestrix2/imgproc/measurement.hpp"
#include "operations.hpp"

using namespace kx;
using namespace kx::test;

namespace {

// The caller passes the threshold as applied and the maximum as stored in the image's depth, and
// clamps the result afterwards. Comparisons are written so that a NaN on either side gives 0,
// except when truncating, which keeps v.
double expected(double v, double t, double m, int type) {
    switch (type) {
        case THRESH_BINARY:
            return v > t ? m : 0;
        case THRESH_BINARY_INVERTED:
            return v <= t ? m : 0;
        case THRESH_TRUNCATE:
            return v > t ? t : v;
        case THRESH_TO_ZERO:
            return v > t ? v : 0;
        default:
            return v <= t ? v : 0;
    }
}

// An image with so many pixels of each of these values.
Mat grays(std::initializer_list<std::pair<int, int>> counts) {
    std::vector<uchar> pixels;
    for (const auto& [value, count] : counts) pixels.insert(pixels.end(), count, static_cast<uchar>(value));
    // The pixels are copied, since the vector is gone after the return.
    return Mat(pixels, true);
}

}  // namespace

TEST(Threshold, ComparesEveryValue) {
    for (const int depth : {KX_8U, KX_16U, KX_16S, KX_32F, KX_64F}) {
        const bool whole = depth < KX_32F;
        const double lowest = depth == KX_16S ? -32768 : 0, highest = depth == KX_8U    ? 255
                                                                      : depth == KX_16U ? 65535
                                                                                        : 32767;
        Mat values(3, 100, KX_64FC3);
        randu(values, whole ? lowest : -300, whole ? highest + 1 : 300);
        // Random values may miss the ends, so each row surely has the lowest, the highest and 100,
        // which some thresholds equal exactly. That is where > and >= differ.
        for (int i = 0; i < 3; i++) values.at<Vec3d>(i, 7) = Vec3d(lowest, highest, 100);
        Mat src, dst;
        values.convertTo(src, depth);
        for (const double t : {-1e9, lowest - 1, lowest - 0.5, lowest, 99.9, 100., 0.1, highest - 0.5, highest, 1e9})
            for (const double maxval : {-3., 2.5, 200., 300., 1e6})
                for (int type = THRESH_BINARY; type <= THRESH_TO_ZERO_INVERTED; type++) {
                    SCOPED_TRACE(testing::Message()
                                 << depthToString(depth) << ' ' << t << ' ' << maxval << ' ' << type);
                    // Whole numbers above 99.9 are the same as those above 99, so integer depths
                    // round the threshold down and return it so.
                    const double applied = whole ? std::floor(t) : t;
                    ASSERT_EQ(threshold(src, dst, t, maxval, type), applied);
                    // Floats are compared in single precision, where 0.1 is a slightly different
                    // number than in double.
                    const auto rounded = [&](double v) { return depth == KX_32F ? double(float(v)) : v; };
                    // For integers the maximum is rounded, halves to even, and then saturated: 2.5
                    // becomes 2, and for bytes 300 becomes 255 and -3 becomes 0.
                    const double m = whole ? std::clamp(std::nearbyint(maxval), lowest, highest) : rounded(maxval);
                    Mat now, before;
                    dst.convertTo(now, KX_64F);
                    src.convertTo(before, KX_64F);
                    // 3 rows of 100 pixels with 3 channels are 900 values, which lie without gaps
                    // in both converted images.
                    for (int i = 0; i < 900; i++) {
                        const double v = before.ptr<double>()[i], r = expected(v, rounded(applied), m, type);
                        // Clamping matters when truncating with a threshold outside the range: at
                        // -1e9 all pixels would be -1e9, but bytes hold 0.
                        ASSERT_EQ(now.ptr<double>()[i], whole ? std::clamp(r, lowest, highest) : r) << v;
                    }
                }
        // The sign of -0. survives for floating depths only, as integer ones return a threshold
        // that went through an integer.
        EXPECT_EQ(std::signbit(threshold(src, dst, -0., 1, THRESH_BINARY)), !whole);
    }
}

TEST(Threshold, LeavesTheNeighboursOfAColumn) {
    Mat image(300, 5, KX_16S), expected;
    randu(image, 0, 100);
    image.copyTo(expected);
    for (int y = 0; y < 300; y++) expected.at<short>(y, 2) = image.at<short>(y, 2) > 50 ? 7 : 0;
    // Neighbouring pixels of the column are 5 values apart, and it is both source and destination,
    // so a function that takes the rows for one continuous run would write into the other columns.
    threshold(image.col(2), image.col(2), 50, 7, THRESH_BINARY);
    EXPECT_TRUE(same(image, expected));
}

TEST(Threshold, NaNIsZeroUnlessTruncated) {
    for (const int depth : {KX_32F, KX_64F})
        for (int type = THRESH_BINARY; type <= THRESH_TO_ZERO_INVERTED; type++) {
            Mat dst;
            threshold(Mat(1, 19, depth, Scalar(NAN)), dst, 1, 5, type);
            // NaN counts as not zero, so 19 means that truncating left all of them as they were.
            EXPECT_EQ(countNonZero(dst), type == THRESH_TRUNCATE ? 19 : 0);
        }
    for (const int depth : {KX_8U, KX_16U, KX_16S, KX_32F, KX_64F})
        for (int type = THRESH_BINARY; type <= THRESH_TO_ZERO_INVERTED; type++) {
            Mat dst;
            // Now the threshold is NaN: no value is above it or below it, so truncating keeps the
            // sevens and the other types give 0.
            threshold(Mat(1, 19, depth, Scalar(7)), dst, NAN, 5, type);
            EXPECT_EQ(countNonZero(dst), type == THRESH_TRUNCATE ? 19 : 0);
        }
}

TEST(Threshold, FindsItself) {
    // Nine million pixels: two thirds are 200, one third is 100, and a single one is 3.
    Mat wide(3000, 3000, KX_8U, Scalar(200)), dst;
    wide.at<uchar>(0, 0) = 3;
    wide.rowRange(2000, 3000) = Scalar(100);
    // Otsu's threshold is the highest value of the lower class, such as 12 between {10, 12} and
    // {90, 95}, and stays 0 where there is just one value to split.
    const struct {
        Mat src;
        int type;
        double threshold;
    } cases[] = {
        {grays({{9, 50}}), THRESH_OTSU, 0},
        {grays({{0, 50}, {255, 50}}), THRESH_OTSU, 0},
        {grays({{10, 30}, {12, 40}, {90, 20}, {95, 25}}), THRESH_OTSU, 12},
        {wide, THRESH_OTSU, 100},  // a single dark pixel is no class
        {grays({{0, 50}}), THRESH_TRIANGLE, 1},
        {grays({{255, 50}}), THRESH_TRIANGLE, 254},
        {grays({{10, 100}, {20, 10}}), THRESH_TRIANGLE, 12},
    };
    for (const auto& [src, type, found] : cases) {
        // The 77 must be ignored, and the threshold found is what comes back.
        EXPECT_EQ(threshold(src, dst, 77, 255, type), found);
        // A comparison gives 255 or 0, the same as the binary type with a maximum of 255.
        EXPECT_TRUE(same(dst, src > found));
    }
}

TEST(Threshold, RefusesOtherTypes) {
    Mat dst;
    const Mat bytes(2, 2, KX_8U, Scalar(7));
    EXPECT_ERROR(-215, "src.type() == KX_8UC1", threshold(Mat(2, 2, KX_8UC3), dst, 1, 1, THRESH_OTSU));
    // 24 asks for both automatic methods at once, 8 and 16, which exclude each other.
    EXPECT_ERROR(-215, "automatic_thresh != (KX_THRESH_OTSU | KX_THRESH_TRIANGLE)", threshold(bytes, dst, 1, 1, 24));
    EXPECT_ERROR(-210, "", threshold(Mat(2, 2, KX_8S), dst, 1, 1, 0));
    EXPECT_ERROR(-5, "", threshold(Mat(2, 2, KX_32F), dst, 1, 1, 5));
    // On bytes a type of 6, beyond the named ones, isn't refused but acts like
    // THRESH_TO_ZERO_INVERTED: 7 is above 1 and becomes 0, while below 300 it is kept.
    threshold(bytes, dst, 1, 1, 6);
    EXPECT_EQ(countNonZero(dst), 0);
    threshold(bytes, dst, 300, 1, 6);
    EXPECT_TRUE(same(dst, bytes));
}

TEST(AdaptiveThreshold, ComparesWithTheMeanAround) {
    const Mat src = noise({31, 45}, KX_8U);
    for (const int method : {ADAPTIVE_MEAN, ADAPTIVE_GAUSSIAN})
        for (const int blockSize : {3, 5, 15, 31}) {
            Mat mean, dst;
            if (method == ADAPTIVE_MEAN) {
                boxFilter(src, mean, KX_8U, Size(blockSize, blockSize), Point(-1, -1), true, BORDER_REPLICATE);
            } else {
                // The Gaussian mean is taken in floating point and rounded once at the end.
                // Blurring the bytes directly would use weights in 256ths and could differ.
                src.convertTo(mean, KX_32F);
                GaussianBlur(mean, mean, Size(blockSize, blockSize), 0, 0, BORDER_REPLICATE);
                mean.convertTo(mean, KX_8U);
            }
            for (const double offset : {0., 0.5, -2.5, 7., 300., -300.})
                for (const bool inverted : {false, true}) {
                    SCOPED_TRACE(testing::Message() << method << ' ' << blockSize << ' ' << offset << ' ' << inverted);
                    // The bool serves as the type, false for binary and true for inverted. The
                    // maximum of 99.5 is rounded to 100.
                    adaptiveThreshold(src, dst, 99.5, method, inverted, blockSize, offset);
                    for (int y = 0; y < src.rows; y++)
                        for (int x = 0; x < src.cols; x++) {
                            const int v = src.at<uchar>(y, x) - mean.at<uchar>(y, x);
                            // The two types round the offset in opposite ways, so they aren't
                            // complements for fractions: with 0.5 the plain one sets v > -1 and
                            // the inverted one v <= 0, and both set v = 0. Offsets of 300 and -300
                            // exceed any difference of bytes and decide all pixels alike.
                            const bool set = inverted ? v <= -std::floor(offset) : v > -std::ceil(offset);
                            ASSERT_EQ(dst.at<uchar>(y, x), set ? 100 : 0) << x << ", " << y;
                        }
                }
        }
}

TEST(AdaptiveThreshold, SeesOnlyTheView) {
    const Mat all = noise({20, 30}, KX_8U), view = inner(all);
    Mat fromView, fromCopy;
    // Unlike the blurs without BORDER_ISOLATED, this must replicate the edge of the view and not
    // read the pixels around it, so a clone gives the same.
    adaptiveThreshold(view, fromView, 255, ADAPTIVE_MEAN, THRESH_BINARY, 7, 2);
    adaptiveThreshold(view.clone(), fromCopy, 255, ADAPTIVE_MEAN, THRESH_BINARY, 7, 2);
    EXPECT_TRUE(same(fromView, fromCopy));
}

TEST(AdaptiveThreshold, RefusesOtherArguments) {
    Mat dst;
    const Mat src(9, 9, KX_8U, Scalar(5));
    EXPECT_ERROR(-215, "src.type() == KX_8UC1", adaptiveThreshold(Mat(9, 9, KX_8UC3), dst, 1, 0, 0, 3));
    // -3 is odd, but -3 % 2 is -1 in C++, so the one condition on the remainder refuses it as
    // well.
    for (const int size : {1, 4, -3})
        EXPECT_ERROR(-215, "blockSize % 2 == 1 && blockSize > 1", adaptiveThreshold(src, dst, 1, 0, 0, size));
    EXPECT_ERROR(-206, "Unknown/unsupported adaptive threshold method", adaptiveThreshold(src, dst, 1, 2, 0, 3));
    EXPECT_ERROR(-206, "Unknown/unsupported threshold type", adaptiveThreshold(src, dst, 1, 0, 2, 3));
    // A negative maximum gives zeros before method and type are looked at, so 5 and 5 raise no
    // error here.
    adaptiveThreshold(src, dst, -1, 5, 5, 3);
    EXPECT_EQ(countNonZero(dst), 0);
}

TEST(Threshold, WritesBytesForC) {
    // The destination is allocated beforehand with the right size, since the C function writes
    // through a header and checks that the sizes agree.
    Mat shorts = Mat_<short>{{-5, 100, 300}}, bytes(1, 3, KX_8U);
    KxMatND src = kxMatND(shorts), dst = kxMatND(bytes);
    // The threshold 50.5 is applied and returned as 50. The result is saturated on its way from
    // shorts to bytes, so 300 arrives as 255.
    EXPECT_EQ(kxThreshold(&src, &dst, 50.5, 0, THRESH_TO_ZERO), 50);
    EXPECT_TRUE(same(bytes, Mat_<uchar>{{0, 100, 255}}));
    // The other way round, from bytes to shorts, is refused: depths must agree unless the
    // destination holds bytes.
    EXPECT_ERROR(-215,
                 "src.size == dst.size && src.channels() == dst.channels() && "
                 "(src.depth() == dst.depth() || dst.depth() == KX_8U)",
                 kxThreshold(&dst, &src, 1, 1, 0));
}

namespace {

// Types up to 31 include the flags 8 and 16 of the automatic methods, also both together. Block
// sizes are made odd and at least 3, as adaptiveThreshold demands.
const Operation operations[] = {
    CALL(threshold(in({KX_8U, KX_16U, KX_16S, KX_32F, KX_64F}), out(), real(), real(), number(0, 9))),
    CALL(threshold(plane({KX_8U}), out(), real(), real(), number(0, 31))),
    CALL(adaptiveThreshold(plane({KX_8U}), out(), real(), number(0, 1), number(0, 1), 2 * number(1, 9) + 1, real())),
};

}  // namespace

TEST_OPERATIONS(Threshold, operations)
