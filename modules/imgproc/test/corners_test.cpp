/*
 * Compares corner measures and the choice of good features with slow, direct computations of the
 * same values. The measures rest on products of gradients summed over a block, so the tests build
 * these sums with plain filters and derive eigenvalues and Harris responses from them, in double
 * with a tolerance or in float where every bit must agree. The choice of features is repeated by
 * searching the remaining strengths for their maximum again and again. Noise, a rectangle and a
 * slope serve as images, and a table of calls at the end is handed to TEST_OPERATIONS.
 */
#include <cmath>

#include "kestrix2/core/legacy.hpp"
#include "kestrix2/imgproc/filtering.hpp"
#include "kestrix2/imgproc/imgproc_c.h"
#include "kestrix2/imgproc/measurement.hpp"
#include "operations.hpp"

using namespace kx;
using namespace kx::test;

namespace {

// Black with a bright rectangle, which has four corners.
Mat rectangle(int type) {
    // The rectangle covers columns 20 to 44 and rows 10 to 24, so its outline runs at x = 19.5 and
    // 44.5 and at y = 9.5 and 24.5, which the test of its corners relies on.
    Mat m(40, 60, type, Scalar(0));
    m(Rect(20, 10, 25, 15)) = Scalar(type == KX_8U ? 255 : 1);
    return m;
}

}  // namespace

TEST(CornerMeasures, FollowFromTheGradientsOfABlock) {
    for (const int type : {KX_8UC1, KX_32FC1})
        for (const int blockSize : {1, 2, 3, 6})
            for (const int ksize : {1, 3, 5, 0, -1}) {
                SCOPED_TRACE(testing::Message() << typeToString(type) << ' ' << blockSize << ' ' << ksize);
                Mat src;
                // Floats are scaled to 0..1 and bytes are divided by 255 in the scale below, so
                // both types give measures of the same size and can share one tolerance.
                noise({23, 37}, KX_8U).convertTo(src, type, type == KX_8U ? 1 : 1 / 255.);
                // A positive ksize gives 1, 4 or 16 for 1, 3 or 5. The sizes 0 and -1 use the same
                // Sobel kernel below but differ in this factor, 4 against 8.
                const double base = ksize > 0 ? 1 << (ksize - 1) : ksize ? 8 : 4;
                // For bytes, ksize 3 and blocks of 3 this is 1 / (4 * 3 * 255) = 1 / 3060. The
                // scale applies to the gradients, so it enters the measures squared.
                const double scale = 1 / (base * blockSize * (type == KX_8U ? 255 : 1));
                Mat dx, dy, eigen, harris, both;
                Sobel(src, dx, KX_64F, 1, 0, ksize > 0 ? ksize : -1, scale);
                Sobel(src, dy, KX_64F, 0, 1, ksize > 0 ? ksize : -1, scale);
                // A kernel of ones adds up the block without dividing by its area. Even sizes have
                // no centre, so this also checks where such a block is anchored.
                const auto blockSum = [&](const Mat& m) {
                    Mat sums;
                    filter2D(m, sums, KX_64F, Mat(blockSize, blockSize, KX_64F, Scalar(1)));
                    return Mat_<double>(sums);
                };
                const Mat_<double> a = blockSum(dx.mul(dx)), b = blockSum(dx.mul(dy)), c = blockSum(dy.mul(dy));
                cornerMinEigenVal(src, eigen, blockSize, ksize);
                cornerHarris(src, harris, blockSize, ksize, 0.05);
                cornerEigenValsAndVecs(src, both, blockSize, ksize);
                ASSERT_EQ(both.type(), KX_32FC(6));
                for (int y = 0; y < src.rows; y++)
                    for (int x = 0; x < src.cols; x++) {
                        const double A = a(y, x), B = b(y, x), C = c(y, x);
                        // The smaller eigenvalue of the symmetric matrix {A, B; B, C}. With A = C
                        // = 2 and B = 1 it is (4 - 2) / 2 = 1, and the larger one is 3.
                        const double least = (A + C - std::hypot(A - C, 2 * B)) / 2;
                        // Each pixel has six floats: the larger eigenvalue, the smaller one, then
                        // the unit vector of the first and that of the second.
                        const float* const v = both.ptr<float>(y) + 6 * x;
                        ASSERT_NEAR(eigen.at<float>(y, x), least, 1e-5) << x << ", " << y;
                        // The determinant less 0.05 times the squared trace, with the same 0.05 as
                        // in the call above.
                        ASSERT_NEAR(harris.at<float>(y, x), A * C - B * B - 0.05 * (A + C) * (A + C), 1e-5);
                        ASSERT_NEAR(v[1], least, 1e-5);
                        // The eigenvalues add up to the trace, so once the smaller one is right
                        // this settles the larger one as well.
                        ASSERT_NEAR(v[0] + v[1], A + C, 1e-5);
                        // When both eigenvalues are nearly equal, almost any direction fits and
                        // rounding decides which one comes out, so the vectors are not compared
                        // there.
                        if (v[0] - v[1] < 0.01) continue;
                        for (const int i : {0, 1}) {  // a unit vector that the covariance only stretches
                            const double s = v[2 + 2 * i], t = v[3 + 2 * i];
                            ASSERT_NEAR(s * s + t * t, 1, 1e-5);
                            ASSERT_NEAR(A * s + B * t, v[i] * s, 1e-4);
                            ASSERT_NEAR(B * s + C * t, v[i] * t, 1e-4);
                        }
                    }
            }
}

// Blocks of 3x3, and gradients of bytes, have a way of their own. Large images are taken in bands.
TEST(CornerMeasures, RoundAsTheFiltersDo) {
    // Sizes go down to a single pixel, where the whole neighbourhood comes from the border. Blocks
    // of 4 are there to compare with the 3x3 case on the same large image.
    const std::pair<Size, int> cases[] = {{{1, 1}, 3}, {{2, 3}, 3}, {{40, 3}, 3}, {{300, 130}, 3}, {{300, 130}, 4}};
    for (const int type : {KX_8UC1, KX_32FC1})
        for (const auto& [size, block] : cases)
            for (const int ksize : {1, 3, 5, -1})
                for (const int border : {0, 1, 2, 4, 4 | 16}) {
                    SCOPED_TRACE(testing::Message()
                                 << typeToString(type) << size << block << ' ' << ksize << ' ' << border);
                    Mat all, result, sums[3];
                    noise({size.height + 5, size.width + 5}, KX_8U).convertTo(all, type, type == KX_8U ? 1 : 1 / 77.);
                    // A view with real pixels on all sides: one column to the left and four to the
                    // right, four rows above and one below. A measure that treats these
                    // surroundings otherwise than Sobel does would differ at the edges.
                    const Mat src = all(Rect(Point(1, 4), size));
                    const double scale = 1. / ((ksize > 0 ? 1 << (ksize - 1) : 8) * block * (type == KX_8U ? 255 : 1));
                    Mat dx, dy;
                    Sobel(src, dx, KX_32F, 1, 0, ksize, scale, 0, border);
                    Sobel(src, dy, KX_32F, 0, 1, ksize, scale, 0, border);
                    // The products are images of their own without surroundings, so the box filter
                    // below has to make up its border from the products and not from the source.
                    const Mat products[] = {dx.mul(dx), dx.mul(dy), dy.mul(dy)};
                    for (int i = 0; i < 3; i++)
                        boxFilter(products[i], sums[i], KX_32F, Size(block, block), Point(-1, -1), false, border);
                    cornerMinEigenVal(src, result, block, ksize, border);
                    for (int y = 0; y < src.rows; y++)
                        for (int x = 0; x < src.cols; x++) {
                            // Halving a and c first gives the same eigenvalue as (A + C - sqrt((A
                            // - C)^2 + 4 B^2)) / 2, without doubling b.
                            const float a = sums[0].at<float>(y, x) / 2, b = sums[1].at<float>(y, x),
                                        c = sums[2].at<float>(y, x) / 2;
                            // The comparison is exact, so the order of operations matters: fma
                            // rounds once where a separate product and sum would round twice.
                            ASSERT_EQ(result.at<float>(y, x), a + c - std::sqrt(std::fma(a - c, a - c, b * b)))
                                << x << ", " << y;
                        }
                }
}

// Spoils one pixel and expects the rest of the result to stay as it was. A running sum that adds
// and subtracts columns or rows would carry NaN or infinity along, and 1e10 would leave a rounding
// error behind.
TEST(CornerMeasures, ForgetValuesThatHaveLeftTheBlock) {
    for (const double value : {double(NAN), double(INFINITY), 1e10})
        for (const int blockSize : {3, 4}) {
            Mat src = noise({40, 30}, KX_8U), clean, dst;
            src.convertTo(src, KX_32F);
            cornerMinEigenVal(src, clean, blockSize);
            src.at<float>(9, 20) = static_cast<float>(value);
            cornerMinEigenVal(src, dst, blockSize);
            // Results within three pixels of the spoiled one at column 20, row 9 may change, so
            // columns 17 to 23 and rows 6 to 12 are taken from the clean result before comparing.
            clean(Rect(17, 6, 7, 7)).copyTo(dst(Rect(17, 6, 7, 7)));
            EXPECT_LE(norm(dst, clean, NORM_INF), norm(clean, NORM_INF) * 1e-6) << value << ' ' << blockSize;
        }
}

// Compares with Dx^2 Dyy + Dy^2 Dxx - 2 Dx Dy Dxy, computed in double from five separate
// derivatives.
TEST(CornerMeasures, SecondDerivativesBendAtCorners) {
    const Mat src = noise({17, 23}, KX_8U);
    Mat d[5], result;
    // Orders in x and y. The formula below relies on this sequence: index 2 is Dxx, 3 is Dyy and 4
    // is Dxy.
    const int orders[][2] = {{1, 0}, {0, 1}, {2, 0}, {0, 2}, {1, 1}};
    for (int i = 0; i < 5; i++) Sobel(src, d[i], KX_64F, orders[i][0], orders[i][1], 3);
    preCornerDetect(src, result);
    // Every derivative is divided by the same number, 4 for the 3x3 kernel and 255 for bytes. As
    // each term has three factors, the result shrinks by its cube.
    const double unit = 4 * 255;
    for (int y = 0; y < src.rows; y++)
        for (int x = 0; x < src.cols; x++) {
            const auto at = [&](int i) { return d[i].at<double>(y, x) / unit; };
            const double expected = at(0) * at(0) * at(3) + at(1) * at(1) * at(2) - 2 * at(0) * at(1) * at(4);
            ASSERT_NEAR(result.at<float>(y, x), expected, 1e-5) << x << ", " << y;
        }
}

// Gradients enter the matrix squared, so a slope of 1e-4 gives values 1e-8 times those of slope 1.
// The vectors must still be exact and must not be dropped as if the image were flat.
TEST(CornerMeasures, SlopesHaveADirectionHoweverWeak) {
    Mat slope(9, 9, KX_32F), result;
    for (const float strength : {1.f, 1e-4f}) {
        for (int y = 0; y < 9; y++) slope.row(y) = Scalar(y * strength);
        cornerEigenValsAndVecs(slope, result, 3);
        // Looks at row 4, column 4 and skips the two eigenvalues. Brightness grows downwards, so
        // the first vector is (0, 1) and the second lies across it; the transposed slope below
        // swaps the axes. The signs are part of what is expected.
        EXPECT_EQ(Vec4f(result.ptr<float>(4) + 6 * 4 + 2), Vec4f(0, 1, -1, 0)) << strength;
        cornerEigenValsAndVecs(slope.t(), result, 3);
        EXPECT_EQ(Vec4f(result.ptr<float>(4) + 6 * 4 + 2), Vec4f(1, 0, 0, -1)) << strength;
    }
}

TEST(CornerMeasures, FitArraysOfFloatsAndTheOnesOfC) {
    const Mat src = rectangle(KX_8U);
    // One channel of 360 columns has room for 60 pixels of six values, so this array should be
    // filled in place although its type is not the six-channel one. The remembered address shows
    // whether it was.
    Mat expected, wide(40, 360, KX_32F);
    const uchar* const memory = wide.data;
    expected.allocator = Mat::getStdAllocator();
    cornerEigenValsAndVecs(src, expected, 3, 3, BORDER_REPLICATE);
    EXPECT_EQ(expected.allocator, Mat::getStdAllocator());
    cornerEigenValsAndVecs(src, wide, 3, 3, BORDER_REPLICATE);
    EXPECT_EQ(wide.data, memory);
    EXPECT_TRUE(same(wide, expected.reshape(1)));
    // Far from the rectangle the image is flat, and there the vectors are zero too instead of
    // having some arbitrary direction.
    EXPECT_EQ(Vec6f(expected.ptr<float>(2)), Vec6f::all(0));
    const float* const edge = expected.ptr<float>(17) + 6 * 20;  // a vertical one
    EXPECT_EQ(Vec4f(edge + 2), Vec4f(1, 0, 0, -1));

    KxMatND image = kxMatND(src), out = kxMatND(wide);
    // Wipes the earlier result, so that the comparison below can pass only if the C function
    // writes through its header into this memory. It takes no border and has to match
    // BORDER_REPLICATE.
    wide = Scalar();
    kxCornerEigenValsAndVecs(&image, &out, 3, 3);
    EXPECT_TRUE(same(wide, expected.reshape(1)));
    // The output is still 360 columns wide against 60 of the source, and a Harris response needs
    // one value for each pixel.
    EXPECT_ERROR(-215, "src.size() == dst.size() && dst.type() == KX_32FC1", kxCornerHarris(&image, &out, 3, 3, 0.04));
    EXPECT_ERROR(-215, "src.type() == KX_8UC1 || src.type() == KX_32FC1",
                 cornerHarris(Mat(9, 9, KX_16U), expected, 3, 3, 0.04));
}

TEST(GoodFeatures, AreTheCornersOfARectangle) {
    for (const bool harris : {false, true}) {
        std::vector<Point2f> corners;
        // A limit of 0 means as many as there are. The distance of 5 lets only one point stand for
        // each corner, under either measure.
        goodFeaturesToTrack(rectangle(KX_32F), corners, 0, 0.3, 5, noArray(), 3, harris);
        ASSERT_EQ(corners.size(), 4u);
        for (const Point2f p : corners) {
            // Allows for whole pixels from 18 to 21 or 43 to 46 across, and likewise near the
            // upper and lower sides below.
            EXPECT_LE(std::min(std::abs(p.x - 19.5), std::abs(p.x - 44.5)), 1.5);
            EXPECT_LE(std::min(std::abs(p.y - 9.5), std::abs(p.y - 24.5)), 1.5);
        }
    }
}

TEST(GoodFeatures, AreTheStrongestThatAreFarEnoughApart) {
    // The mask holds only 0 and 4, so any value other than zero must count as selected, not just
    // 255.
    const Mat src = noise({50, 70}, KX_8U), mask = noise({50, 70}, KX_8U, 5) & Scalar(4);
    Mat_<float> strength;
    cornerMinEigenVal(src, strength, 3);
    for (const Mat& selected : {Mat(), mask})
        for (const double distance : {0., 1., 2.5, 7., 1e12})
            for (const int most : {0, 9}) {
                SCOPED_TRACE(testing::Message() << selected.empty() << ' ' << distance << ' ' << most);
                double strongest;
                // The strongest value is sought under the mask, so the threshold depends on the
                // selected pixels alone.
                minMaxLoc(strength, nullptr, &strongest, nullptr, nullptr, selected);
                const float threshold = static_cast<float>(strongest * 0.1);
                std::vector<Point2f> expected, corners;
                Mat_<float> left = strength.clone();  // of equals the last one comes first
                for (int y = 0; y < left.rows; y++)
                    for (int x = 0; x < left.cols; x++) {
                        // The window is cut at the image edge, as in a corner where only 2x2
                        // pixels remain. An area below 9 thus rules out the outermost pixels. The
                        // mask doesn't affect which neighbours are compared.
                        const Rect around = Rect(x - 1, y - 1, 3, 3) & Rect(Point(), left.size());
                        double largest;
                        minMaxLoc(strength(around), nullptr, &largest);
                        if (around.area() < 9 || strength(y, x) < largest || strength(y, x) <= threshold ||
                            (!selected.empty() && !selected.at<uchar>(y, x)))
                            left(y, x) = 0;
                    }
                while (most == 0 || expected.size() < 9) {
                    // Starts at the first pixel, which was set to 0 as part of the edge. When
                    // nothing is left the best value is therefore 0 and the search ends.
                    Point best;
                    for (int y = 0; y < left.rows; y++)
                        for (int x = 0; x < left.cols; x++)
                            if (left(y, x) >= left(best)) best = Point(x, y);
                    if (left(best) == 0) break;
                    // A candidate is removed even if it turns out too close to an accepted one, or
                    // the search would find it forever. Rejected ones don't block others.
                    left(best) = 0;
                    bool isFree = true;
                    for (const Point2f p : expected) isFree &= std::hypot(p.x - best.x, p.y - best.y) >= distance;
                    if (isFree) expected.emplace_back(best);
                }
                goodFeaturesToTrack(src, corners, most, 0.1, distance, selected);
                // Compares the order as well as the points, strongest first.
                EXPECT_EQ(corners, expected);
            }
}

TEST(GoodFeatures, MayBeNone) {
    // Starts with three points to show that old contents are cleared when nothing is found.
    std::vector<Point2f> corners(3);
    goodFeaturesToTrack(Mat(20, 20, KX_8U, Scalar(7)), corners, 0, 0.1, 1);
    EXPECT_TRUE(corners.empty());
    goodFeaturesToTrack(rectangle(KX_8U), corners, 0, 1, 1);  // not even the best exceeds itself
    EXPECT_TRUE(corners.empty());
    goodFeaturesToTrack(Mat(0, 0, KX_8U), corners, 0, 0.1, 1);
    // Any comparison with NaN is false, so the check for minDistance >= 0 turns it away.
    EXPECT_ERROR(-215, "qualityLevel > 0 && minDistance >= 0 && maxCorners >= 0",
                 goodFeaturesToTrack(rectangle(KX_8U), corners, 0, 0.1, NAN));

    const Mat src = rectangle(KX_8U);
    KxMatND image = kxMatND(src);
    KxPoint2D32f points[5] = {};
    // The count goes in as the room in the array and comes back as the number of points found.
    int count = 5;
    kxGoodFeaturesToTrack(&image, nullptr, nullptr, points, &count, 0.3, 5, nullptr, 3, 0, 0.04);
    EXPECT_EQ(count, 4);
    // The points began as zeros, so this shows that the fourth one was really written.
    EXPECT_GT(points[3].x, 0);
}

namespace {

// The measures get 16 together with their border, while the call for features takes no border and
// gets a clone, which has no pixels around it.
const Operation operations[] = {
    CALL(cornerMinEigenVal(in({KX_8U, KX_32F}), rounded(), number(1, 5), number(-1, 5), number(0, 4) | 16)),
    CALL(cornerHarris(plane({KX_8U, KX_32F}), rounded(), number(1, 5), 3, 0.04, number(0, 4) | 16)),
    {"cornerEigenValsAndVecs",
     [] {
         Mat result;  // others are kept that have room for as many values
         cornerEigenValsAndVecs(plane({KX_8U}), result, number(1, 5), 3, 4 | 16);
         keepResult(result);
     }},
    CALL(preCornerDetect(plane({KX_8U, KX_32F}), rounded(), 3, 4 | 16)),
    CALL(goodFeaturesToTrack(plane({KX_8U}).clone(), vector(), number(0, 9), 0.1, number(0, 9))),
};

}  // namespace

TEST_OPERATIONS(Corners, operations)
