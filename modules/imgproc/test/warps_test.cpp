/*
 * Checks the image warps and the functions that make or invert their matrices, mostly by working
 * out the expected result a second way. For the affine and perspective warps the tests compute
 * each pixel's source place in 1/32 pixel and let remap, through sampleAt, produce the reference.
 * Polar images are held against formulas for angle and radius, and the C functions against their
 * C++ counterparts, writing through headers that share a Mat's memory.
 */
#include "kestrix2/core/legacy.hpp"
#include "kestrix2/imgproc/geometry.hpp"
#include "kestrix2/imgproc/imgproc_c.h"
#include "operations.hpp"

using namespace kx;
using namespace kx::test;

namespace {

// The image at places that are given in 1/32 pixel.
Mat sampleAt(const Mat& src, const Mat_<Vec2i>& places, int interpolation, const Scalar& border) {
    Mat whole(places.size(), KX_16SC2), fractions(places.size(), KX_16U), dst;
    for (int y = 0; y < places.rows; y++)
        for (int x = 0; x < places.cols; x++) {
            const Vec2i p = places(y, x);
            // Shift and mask split negative places correctly too: -3 gives whole -1 and fraction
            // 29, as -1 + 29/32 is -3/32. Far places saturate at the limits of short instead of
            // wrapping into the image.
            whole.at<Vec2s>(y, x) = Vec2s(saturate_cast<short>(p[0] >> 5), saturate_cast<short>(p[1] >> 5));
            // remap takes both fractions in one number, y in the upper five bits: 8/32 down and
            // 24/32 right give 8 * 32 + 24 = 280.
            fractions.at<ushort>(y, x) = static_cast<ushort>((p[1] & 31) * 32 + (p[0] & 31));
        }
    remap(src, dst, whole, fractions, interpolation, BORDER_CONSTANT, border);
    return dst;
}

}  // namespace

TEST(Warps, Affine) {
    const Scalar border(1, 2, 3);
    for (double angle : {0., -10., 10., 45., 180., 200.})
        for (double shift : {0., 2.1e6, 4194304.})  // a far shift, which the matrix takes back at column 100
            for (int interpolation : {INTER_LINEAR, INTER_CUBIC}) {
                const Mat src = noise({161, 183}, interpolation == INTER_LINEAR ? KX_8U : KX_8UC3);
                Mat_<double> m = getRotationMatrix2D(Point2f(90, 80), angle, 1.1);
                // With a shift, the column step grows by a hundredth of it, so both cancel at
                // column 100 and the image is seen only near there. Counted in 1/1024 pixel, 2.1e6
                // is 2150400000, already beyond a 32-bit int.
                m(0, 2) -= shift;
                m(0, 0) += shift / 100;
                Mat_<Vec2i> places(170, 300);
                for (int y = 0; y < places.rows; y++)
                    for (int x = 0; x < places.cols; x++)
                        for (int k = 0; k < 2; k++) {
                            // Row and column parts are rounded to 1/1024 pixel separately and then
                            // added, because rounding their sum at once could differ by one.
                            // Adding 16 before the division by 32 rounds to 1/32 pixel: 1.5 pixels
                            // are 1536, and (1536 + 16) / 32 floors to 48.
                            const double ofRow = std::rint((m(k, 1) * y + m(k, 2)) * 1024);
                            const double place = std::floor((ofRow + std::rint(m(k, 0) * x * 1024) + 16) / 32);
                            places(y, x)[k] = static_cast<int>(std::clamp(place, -2e9, 2e9));
                        }
                Mat dst;
                warpAffine(src, dst, m, places.size(), interpolation | WARP_INVERSE_MAP, BORDER_CONSTANT, border);
                EXPECT_TRUE(same(dst, sampleAt(src, places, interpolation, border))) << angle << ", " << shift;
            }
}

TEST(Warps, Perspective) {
    const Mat src = noise({61, 83}, KX_8U);
    for (int rows : {1, 3, 70}) {
        const Matx33d m(0.9, 0.2, -3, -0.1, 1.1, 5, 1e-3, -2e-3, 1);
        // The reference has to add in the same order to get the same rounding. With 70 rows a
        // block has 64 columns, so column 200 is computed from 192 plus 8; with one row the block
        // is wider than the image and each sum starts at 0.
        const int block = 1024 / std::min(rows, 16);  // where the sums begin anew
        Mat_<Vec2i> places(rows, 500);
        for (int y = 0; y < rows; y++)
            for (int x = 0; x < places.cols; x++) {
                const int first = x / std::min(block, places.cols) * block, more = x - first;
                const auto sum = [&](int k) { return m(k, 0) * first + m(k, 1) * y + m(k, 2) + m(k, 0) * more; };
                const double w = 32 / sum(2);
                for (int k = 0; k < 2; k++)
                    places(y, x)[k] = static_cast<int>(std::rint(std::clamp(sum(k) * w, -2147483648., 2147483647.)));
            }
        Mat dst;
        warpPerspective(src, dst, m, places.size(), INTER_LINEAR | WARP_INVERSE_MAP, BORDER_CONSTANT, Scalar(9));
        EXPECT_TRUE(same(dst, sampleAt(src, places, INTER_LINEAR, Scalar(9)))) << rows;
    }
}

// Places in the middle between two pixels go up.
TEST(Warps, NearestPixels) {
    const Mat src = Mat_<uchar>{{0, 1, 2, 3, 4, 5}};
    Mat dst;
    // Column 0 reads place 0.5 and takes pixel 1, column 4 reads 4.5 and takes the last pixel, 5,
    // so no border is involved.
    warpAffine(src, dst, Mat_<double>{{1, 0, 0.5}, {0, 1, 0}}, Size(5, 1), INTER_NEAREST | WARP_INVERSE_MAP);
    EXPECT_TRUE(same(dst, Mat_<uchar>{{1, 2, 3, 4, 5}}));
    warpPerspective(src, dst, Mat_<double>{{1, 0, 0.5}, {0, 1, 0}, {0, 0, 1}}, Size(5, 1),
                    INTER_NEAREST | WARP_INVERSE_MAP);
    EXPECT_TRUE(same(dst, Mat_<uchar>{{1, 2, 3, 4, 5}}));
}

// There is only the border where an image is shrunk to a line or a point, and with infinite numbers.
TEST(Warps, UnusualMatrices) {
    const Mat src = Mat_<uchar>{{7, 1}, {1, 1}};
    Mat dst;
    const double cos90 = 6e-17;  // as rounding leaves it
    // The first two matrices have determinant 0, the first as 1 * 4 - 2 * 2, and so no inverse.
    // The third has one, but it sends column 0 to -0.5 / 6e-17 and column 1 to 0.5 / 6e-17, far
    // outside on both sides.
    for (const Matx33d& m : {Matx33d(1, 2, 3, 2, 4, 5, 0, 0, 1), Matx33d(0, 0, 1, 0, 0, 1, 0, 0, 1),
                             Matx33d(cos90, 0, 0.5, 0, 1, 0, 0, 0, 1)})
        for (int interpolation : {INTER_NEAREST, INTER_LINEAR, INTER_CUBIC}) {
            warpAffine(src, dst, Mat(m).rowRange(0, 2), Size(), interpolation, BORDER_CONSTANT, Scalar(5));
            EXPECT_TRUE(same(dst, Mat_<uchar>{{5, 5}, {5, 5}}));
            warpPerspective(src, dst, m, Size(), interpolation, BORDER_CONSTANT, Scalar(5));
            EXPECT_TRUE(same(dst, Mat_<uchar>{{5, 5}, {5, 5}}));
        }
    warpPerspective(src, dst, Mat(3, 3, KX_64F, Scalar(INFINITY)), Size(), INTER_LINEAR | WARP_INVERSE_MAP,
                    BORDER_CONSTANT, Scalar(5));
    EXPECT_TRUE(same(dst, Mat_<uchar>{{5, 5}, {5, 5}}));
    warpAffine(src, dst, Mat(2, 3, KX_64F, Scalar(INFINITY)), Size(), INTER_LINEAR | WARP_INVERSE_MAP, BORDER_CONSTANT,
               Scalar(6));
    EXPECT_TRUE(same(dst, Mat_<uchar>{{6, 6}, {6, 6}}));
    // Inverting the shift leads to -1e300, which has to end up left of the image, so that
    // replication yields the 7 of the first column. The 40000 columns are more than a short can
    // count.
    warpAffine(src, dst, Mat_<double>{{1, 0, 1e300}, {0, 1, 0}}, Size(40000, 1), INTER_LINEAR, BORDER_REPLICATE);
    EXPECT_EQ(countNonZero(dst != 7), 0);
}

// Where the image goes on beyond its border, there is no border value.
TEST(Warps, BorderValueCountsForConstantBorders) {
    for (int type : {KX_8UC3, KX_32FC1})
        for (int interpolation : {INTER_LINEAR, INTER_CUBIC, INTER_LANCZOS4})
            for (int border : {BORDER_REPLICATE, BORDER_REFLECT, BORDER_WRAP, BORDER_REFLECT_101, BORDER_TRANSPARENT}) {
                const Mat src = noise({12, 15}, KX_8UC(KX_MAT_CN(type))), m = getRotationMatrix2D(Point2f(7, 6), 20);
                Mat image, dst, expected;
                src.convertTo(image, type);
                warpAffine(image, expected, m, Size(), interpolation, border);
                // NaN spoils a weighted sum even where its weight is 0, so the border value must
                // not enter the sums at all.
                warpAffine(image, dst, m, Size(), interpolation, border, Scalar(NAN, 1e9, -1e9));
                EXPECT_TRUE(same(dst, expected)) << type << ", " << interpolation << ", " << border;
            }
}

// Where the horizon meets the middle of pixels there is nothing.
TEST(Warps, Horizon) {
    // The divisor is y - 3. In row 3 it is 0, and the default border value 0 is expected; in row 4
    // it is 1, so the pixel in column 1 reads row 8, column 1, still inside the image.
    const Mat src(9, 9, KX_8U, Scalar(7)), m = Mat_<double>{{1, 0, 0}, {0, 1, 4}, {0, 1, -3}};
    for (int interpolation : {INTER_NEAREST, INTER_LINEAR, INTER_CUBIC}) {
        Mat dst;
        warpPerspective(src, dst, m, Size(), interpolation | WARP_INVERSE_MAP);
        EXPECT_EQ(countNonZero(dst.row(3)), 0);
        EXPECT_EQ(dst.at<uchar>(4, 1), 7);
    }
}

TEST(Warps, Errors) {
    const Mat src(4, 4, KX_8U, Scalar(1)), affine = getRotationMatrix2D(Point2f(), 0), wide(4, 4, KX_8UC(5));
    Mat dst;
    EXPECT_ERROR(-215, "_src.channels() <= 4 || (interpolation != INTER_LANCZOS4 && interpolation != INTER_CUBIC)",
                 warpAffine(wide, dst, affine, Size(), INTER_CUBIC));
    EXPECT_ERROR(-215, "src.cols > 0 && src.rows > 0", warpAffine(Mat(), dst, affine));
    EXPECT_ERROR(-215, "(M0.type() == KX_32F || M0.type() == KX_64F) && M0.rows == 2 && M0.cols == 3",
                 warpAffine(src, dst, src));
    EXPECT_ERROR(-5, "Unknown interpolation method", warpAffine(src, dst, affine, Size(), 7));
    // The matrix is wrong here as well, having two rows, so the expected text also fixes that the
    // image is checked first.
    EXPECT_ERROR(-215, "_src.total() > 0", warpPerspective(Mat(), dst, affine));
    EXPECT_ERROR(-215, "(M0.type() == KX_32F || M0.type() == KX_64F) && M0.rows == 3 && M0.cols == 3",
                 warpPerspective(src, dst, affine));
    EXPECT_ERROR(-215, "_src.channels() <= 4", warpPerspective(wide, dst, Mat::eye(3, 3, KX_64F), Size(), INTER_CUBIC));
    // A refused call must not have allocated the result beforehand.
    EXPECT_TRUE(dst.empty());
}

TEST(WarpMatrices, FromPoints) {
    const std::vector<Point2f> from = {{0, 0}, {4, 1}, {1, 5}, {6, 7}}, to = {{3, 2}, {9, 1}, {2, 8}, {7, 7}};
    // An affine matrix has two rows and no divisor, so w is 1. It is checked with n = 3, as three
    // pairs determine it and the fourth pair does not fit.
    const auto expectMapped = [&](const Mat_<double>& m, size_t n) {
        for (size_t i = 0; i < n; i++) {
            const auto sum = [&](int k) { return m(k, 0) * from[i].x + m(k, 1) * from[i].y + m(k, 2); };
            const double w = m.rows == 3 ? sum(2) : 1;
            EXPECT_NEAR(sum(0) / w, to[i].x, 1e-5);
            EXPECT_NEAR(sum(1) / w, to[i].y, 1e-5);
        }
    };
    expectMapped(getPerspectiveTransform(from, to), 4);
    Mat pairs(4, 2, KX_32FC2);
    Mat(from).copyTo(pairs.col(0));
    Mat(to).copyTo(pairs.col(1));
    expectMapped(getPerspectiveTransform(pairs.col(0), pairs.col(1)), 4);
    expectMapped(getAffineTransform(from.data(), to.data()), 3);
    const Mat three = Mat(from).rowRange(0, 3).reshape(1);
    expectMapped(getAffineTransform(three, Mat(to).rowRange(0, 3)), 3);

    // Coordinates of maps
    const std::vector<Point2f> corners = {{0, 0}, {1999, 3}, {2, 1500}, {1990, 1490}},
                               places = {
                                   {4500000, 5600000}, {4501000, 5600010}, {4500007, 5599250}, {4501003, 5599251}};
    // Whole numbers of this size are still exact in float, whose step here is 0.5, so the inputs
    // bring no error. The offsets are thousands of times the extent of the area, which strains the
    // equations.
    const Mat_<double> toMap = getPerspectiveTransform(corners, places);
    for (int i = 0; i < 4; i++) {
        const auto sum = [&](int k) { return toMap(k, 0) * corners[i].x + toMap(k, 1) * corners[i].y + toMap(k, 2); };
        EXPECT_NEAR(sum(0) / sum(2), places[i].x, 1e-3);
        EXPECT_NEAR(sum(1) / sum(2), places[i].y, 1e-3);
    }

    // A road whose sides meet in row 0, and a field on a map
    const std::vector<Point2f> areas[] = {{{160, 240}, {480, 240}, {640, 480}, {0, 480}},
                                          {{3e5f, 8e5f}, {301000, 8e5f}, {301000, 801000}, {3e5f, 801000}}};
    const std::vector<Point2f> image = {{0, 0}, {900, 0}, {900, 900}, {0, 900}};
    for (const auto& area : areas)
        for (int method : {DECOMP_LU, DECOMP_SVD, DECOMP_QR}) {
            // The road's sides, from (160, 240) to (0, 480) and from (480, 240) to (640, 480),
            // meet at (320, 0). The divisor is therefore 0 along row 0, also at the origin, where
            // it equals the element (2, 2). A solution that fixes that element at 1 beforehand
            // cannot describe this mapping.
            const Mat_<double> fromAbove = getPerspectiveTransform(area, image, method);
            for (int i = 0; i < 4; i++) {
                const Mat_<double> p = fromAbove * Mat_<double>{{area[i].x}, {area[i].y}, {1}};
                EXPECT_NEAR(p(0) / p(2), image[i].x, 1e-9);
                EXPECT_NEAR(p(1) / p(2), image[i].y, 1e-9);
            }
        }

    // The first three points lie on one line and their targets do not, so neither transform
    // exists.
    const Point2f line[] = {{0, 0}, {1, 0}, {2, 0}, {0, 1}};
    EXPECT_EQ(norm(getAffineTransform(line, to.data())), 0);
    const Mat_<double> m = getPerspectiveTransform(line, to.data());
    // Together with the 1 at (2, 2) a norm of 1 means that the other eight elements are 0.
    EXPECT_EQ(norm(m), 1);
    EXPECT_EQ(m(2, 2), 1);
    EXPECT_ERROR(-215, "src.checkVector(2, KX_32F) == 3 && dst.checkVector(2, KX_32F) == 3",
                 getAffineTransform(from, to));
    EXPECT_ERROR(-215, "src.checkVector(2, KX_32F) == 4 && dst.checkVector(2, KX_32F) == 4",
                 getPerspectiveTransform(three, to));
    EXPECT_ERROR(-27, "", getAffineTransform(nullptr, to.data()));
}

TEST(WarpMatrices, TurnAndBack) {
    const double c = 6.123233995736766e-17;  // what a cosine of 90 degrees is
    EXPECT_TRUE(same(getRotationMatrix2D(Point2f(), 90), Mat_<double>{{c, 1, 0}, {-1, c, 0}}));
    for (int depth : {KX_32F, KX_64F}) {
        Mat m, inverse;
        getRotationMatrix2D(Point2f(30, 20), 33, 1.5).convertTo(m, depth);
        invertAffineTransform(m, inverse);
        EXPECT_EQ(inverse.type(), depth);
        invertAffineTransform(inverse, inverse);  // in place
        EXPECT_LT(norm(m, inverse, NORM_INF), depth == KX_32F ? 1e-5 : 1e-13);
    }
    // In single precision the determinant is 1 + 2^-11, which shows in the result.
    Mat inverse;
    invertAffineTransform(Mat_<float>{{1 + 0x1p-12f, 0, 0}, {0, 1 + 0x1p-12f, 0}}, inverse);
    // Dividing by that determinant gives 1 - 2^-12 + 2^-23. The exact reciprocal of 1 + 2^-12
    // would round to 1 - 2^-12 + 2^-24, one step of float lower, so a computation in double would
    // fail here.
    EXPECT_EQ(inverse.at<float>(0, 0), 1 - 0x1p-12f + 0x1p-23f);
    invertAffineTransform(Mat_<float>{{1, 2, 3}, {2, 4, 5}}, inverse);
    EXPECT_EQ(norm(inverse), 0);
    EXPECT_ERROR(-215, "matM.rows == 2 && matM.cols == 3", invertAffineTransform(Mat::eye(3, 3, KX_64F), inverse));
    EXPECT_ERROR(-210, "", invertAffineTransform(Mat(2, 3, KX_32FC2), inverse));
}

TEST(Polar, Sizes) {
    const Mat src(20, 20, KX_8U, Scalar(1));
    const struct {
        Size given, expected;
    } cases[] = {{Size(), Size(100, 314)}, {Size(50, 0), Size(50, 157)}, {Size(7, 5), Size(7, 5)}};
    // If both sides are missing, the width becomes the radius, 100. A missing height becomes the
    // width times pi, rounded: 314 for 100 and 157 for 50. A full size is kept.
    for (const auto& c : cases) {
        Mat dst;
        warpPolar(src, dst, c.given, Point2f(10, 10), 100);
        EXPECT_EQ(dst.size(), c.expected);
    }
    Mat dst;
    EXPECT_ERROR(-215, "!dsize.empty()", warpPolar(src, dst, Size(0, 5), Point2f(), 10));
    // before there are maps, for which no memory would suffice
    EXPECT_ERROR(-215, "dst.cols < SHRT_MAX && dst.rows < SHRT_MAX && src.cols < SHRT_MAX && src.rows < SHRT_MAX",
                 warpPolar(src, dst, Size(), Point2f(), 1e6));
    EXPECT_ERROR(-215, "!ssize.empty()", warpPolar(Mat(3, 0, KX_8U), dst, Size(5, 5), Point2f(), 10, WARP_INVERSE_MAP));
}

// A disc sector by sector: rows are angles, columns radii; and back again without a seam.
TEST(Polar, ThereAndBack) {
    const Point2f center(100, 90);
    Mat_<float> src(200, 210);
    for (int y = 0; y < src.rows; y++)
        for (int x = 0; x < src.cols; x++) src(y, x) = 100 + (y - center.y) + 0.01f * (x - center.x) * (x - center.x);
    for (int mode : {0, int(WARP_LOG_RADIUS)}) {
        Mat_<float> polar;
        warpPolar(src, polar, Size(160, 400), center, 80, INTER_LINEAR | WARP_FILL_OUTSIDE | mode);
        for (int y = 0; y < polar.rows; y += 7)
            for (int x = 0; x < polar.cols; x += 7) {
                const double angle = y * 6.283185307179586 / 400;
                // In the logarithmic image the radius is 0 in column 0 and nears 79 towards column
                // 160; in the linear one 160 columns share the radius 80, half a pixel each.
                const double radius = mode ? std::exp(x * std::log(80.) / 160) - 1 : x / 2.;
                const double dx = radius * std::cos(angle), dy = radius * std::sin(angle);
                EXPECT_NEAR(polar(y, x), 100 + dy + 0.01 * dx * dx, 0.1);
            }
        Mat_<float> back(src.size(), -1.f);  // which is kept outside of the circle, in the same memory
        const float* const memory = back[0];
        warpPolar(polar, back, src.size(), center, 80, INTER_LINEAR | WARP_INVERSE_MAP | mode);
        EXPECT_EQ(back[0], memory);
        for (int y = 0; y < src.rows; y++)
            for (int x = 0; x < src.cols; x++) {
                const double radius = std::hypot(x - center.x, y - center.y);
                // The ring from 75 to 82 is left out, since pixels at the rim may go either way.
                // Beyond it the -1 must have stayed exactly, hence the tolerance 0.
                if (radius < 75 || radius > 82) {
                    EXPECT_NEAR(back(y, x), radius < 75 ? src(y, x) : -1, radius < 75 ? 0.3 : 0) << x << ", " << y;
                }
            }
    }
    Mat a, b;
    for (int interpolation : {INTER_CUBIC, INTER_LANCZOS4}) {  // which reach farther across the seam
        // The three rows are angles of 0, 120 and 240 degrees. Right of the centre the kernels
        // reach from row 0 back to row 2. The radii there, 5 to 42.4, leave them room on both
        // sides, so another value than 200 comes from the seam.
        warpPolar(Mat(3, 50, KX_8U, Scalar(200)), a, Size(61, 61), Point2f(30, 30), 50,
                  interpolation | WARP_FILL_OUTSIDE | WARP_INVERSE_MAP);
        EXPECT_EQ(countNonZero(a.colRange(35, 61) != 200), 0);
    }
    a = Scalar(0);  // angles just below a whole turn
    // Row 30 lies 0.004 above the centre, so at column 35 the angle falls on row 3 - 0.0004 of the
    // polar image, which rounds to row 3, past the last one. A pixel skipped as outside would keep
    // its 0 and be counted.
    warpPolar(Mat(3, 50, KX_8U, Scalar(200)), a, a.size(), Point2f(30, 30.004f), 50, INTER_LINEAR | WARP_INVERSE_MAP);
    EXPECT_EQ(countNonZero(a.colRange(35, 61) != 200), 0);
    linearPolar(src, a, center, 50, INTER_LINEAR | WARP_LOG_RADIUS);
    warpPolar(src, b, src.size(), center, 50, INTER_LINEAR);
    // linearPolar must drop the logarithm flag, as warpPolar gets none here.
    EXPECT_TRUE(same(a, b));
    logPolar(src, a, center, -1);  // a radius of 1 leaves only the centre
    EXPECT_EQ(countNonZero(a != 100), 0);
}

// The last radii are too large for any number, the first ones are in the image.
TEST(Polar, WideLogarithmicImages) {
    Mat_<float> src(2, 2000), dst;
    for (int x = 0; x < src.cols; x++) src(0, x) = src(1, x) = static_cast<float>(x);
    logPolar(src, dst, Point2f(0, 0), 2, INTER_LINEAR | WARP_FILL_OUTSIDE);
    // The values in src equal their column, so the expected value is the radius itself. Column 15
    // reaches exp(7.5) - 1 = 1807, still inside; column 16 would need 2980 and gets 0, and from
    // column 1420 on the exponential overflows a double. Rounding to 1/32 pixel accounts for up to
    // 0.016.
    for (int x = 0; x < src.cols; x++) EXPECT_NEAR(dst(0, x), x < 16 ? std::exp(x / 2.) - 1 : 0, 0.02) << x;
}

// Results lie in the caller's memory. Without the flag to fill it, what is outside stays.
TEST(Warps, InC) {
    // The header borrows the Mat's memory, so what a C function writes shows in the Mat, which
    // must outlive it. KX_AUTOSTEP assumes rows without gaps, as a newly allocated Mat has them.
    const auto header = [](const Mat& m) {
        KxMat h;
        return *kxInitMatHeader(&h, m.rows, m.cols, m.type(), m.data, KX_AUTOSTEP);
    };
    const Mat src = noise({20, 30}, KX_8UC3), ones(20, 30, KX_8UC3, Scalar(1, 1, 1));
    const Mat dst = ones.clone(), m(2, 3, KX_32F), m3(3, 3, KX_64F);
    KxMat from = header(src), to = header(dst), affine = header(m), perspective = header(m3);
    const KxScalar fill = {{1, 1, 1}};
    Mat expected;
    EXPECT_EQ(kx2DRotationMatrix({15, 10}, 30, 1, &affine), &affine);
    warpAffine(src, expected, m, Size(), INTER_LINEAR, BORDER_CONSTANT, Scalar(1, 1, 1));
    kxWarpAffine(&from, &to, &affine, INTER_LINEAR | WARP_FILL_OUTSIDE, fill);
    EXPECT_TRUE(same(dst, expected));
    expected = ones.clone();
    // dst already has the right size and type, so copyTo keeps its memory and its header stays
    // valid. Both images need the same start, since pixels outside are left alone.
    ones.copyTo(dst);
    warpAffine(src, expected, m, Size(), INTER_LINEAR, BORDER_TRANSPARENT);
    kxWarpAffine(&from, &to, &affine, INTER_LINEAR, fill);
    EXPECT_TRUE(same(dst, expected));

    const KxPoint2D32f points[] = {{0, 0}, {20, 1}, {2, 15}, {18, 14}}, seen[] = {{1, 0}, {22, 3}, {0, 14}, {19, 19}};
    kxGetAffineTransform(points, seen, &affine);
    EXPECT_NEAR(m.at<float>(0, 2), 1, 1e-6);
    kxGetPerspectiveTransform(points, seen, &perspective);
    warpPerspective(src, expected, m3);
    kxWarpPerspective(&from, &to, &perspective, INTER_LINEAR | WARP_FILL_OUTSIDE, KxScalar());
    EXPECT_TRUE(same(dst, expected));
    kxLogPolar(&from, &to, {15, 10}, 8, INTER_LINEAR | WARP_FILL_OUTSIDE);
    logPolar(src, expected, Point2f(15, 10), 8);
    EXPECT_TRUE(same(dst, expected));
    kxLinearPolar(&from, &to, {15, 10}, 8, INTER_LINEAR | WARP_FILL_OUTSIDE);
    linearPolar(src, expected, Point2f(15, 10), 8);
    EXPECT_TRUE(same(dst, expected));

    const Mat x(20, 30, KX_32F, Scalar(3.75)), y(20, 30, KX_32F, Scalar(2)), places(20, 30, KX_16SC2);
    const Mat fractions(20, 30, KX_16SC1), wrong(20, 30, KX_8U);
    KxMat mapx = header(x), mapy = header(y), map = header(places), rest = header(fractions), other = header(wrong);
    kxConvertMaps(&mapx, &mapy, &map, &rest);
    // 3.75 has the fraction 24/32 and 2 has none: 0 * 32 + 24. Without a second map the place is
    // rounded, to (4, 2) further down.
    EXPECT_EQ(fractions.at<short>(19, 29), 24);
    kxRemap(&from, &to, &map, &rest, INTER_LINEAR | WARP_FILL_OUTSIDE | WARP_INVERSE_MAP, KxScalar());
    remap(src, expected, x, y);
    EXPECT_TRUE(same(dst, expected));
    kxConvertMaps(&mapx, &mapy, &map, nullptr);
    EXPECT_EQ(places.at<Vec2s>(19, 29), Vec2s(4, 2));

    EXPECT_ERROR(-215, "src.type() == dst.type()", kxWarpAffine(&from, &other, &affine, 1, fill));
    EXPECT_ERROR(-215, "src.type() == dst.type() && dst.size() == mapx.size()",
                 kxRemap(&from, &to, &affine, &affine, 1, fill));
    EXPECT_ERROR(-215, "M.size() == M0.size()", kx2DRotationMatrix({}, 30, 1, &perspective));
    EXPECT_ERROR(-215, "dstMap2.data == dstMap2_0.data", kxConvertMaps(&mapx, &mapy, &map, &other));
    EXPECT_ERROR(-27, "", kxGetAffineTransform(nullptr, seen, &affine));
}

namespace {

// These calls take their arguments from generators within the given bounds, where the tests above
// use fixed numbers.
const Operation operations[] = {
    CALL(warpAffine(in(), out(), array({2, 3}, KX_64F), Size(number(0, 40), number(0, 40)), number(0, 7) | flag() * 16,
                    number(0, 4), scalar())),
    CALL(warpPerspective(in(), out(), array({3, 3}, KX_32F), Size(number(0, 40), number(0, 40)),
                         number(0, 7) | flag() * 16, number(0, 4), scalar())),
    CALL(warpPolar(in(), out(), Size(number(0, 40), number(0, 40)), Point2f(number(0, 9), number(0, 9)), number(0, 20),
                   one(1, 2) | flag() * 16 | flag() * 256 | 8)),
    CALL(invertAffineTransform(array({2, 3}, one(KX_32F, KX_64F)), out())),
};

}  // namespace

TEST_OPERATIONS(Warps, operations)
