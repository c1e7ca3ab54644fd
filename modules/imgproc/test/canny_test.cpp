/*
 * Compares Canny with a slow definition of it and with edge counts worked out by hand. picture
 * makes a test image, Sobel its derivatives, and edgesOf turns those into the expected map: the
 * longest gradient of the channels, thinning along its direction, then growth from strong to weak
 * pixels. One expected map serves both forms of Canny, from an image and from derivatives. Other
 * tests use images whose edges can simply be counted.
 */
#include <cmath>

#include "kestrix2/core/copy.hpp"
#include "kestrix2/core/legacy.hpp"
#include "kestrix2/imgproc/drawing.hpp"
#include "kestrix2/imgproc/filtering.hpp"
#include "kestrix2/imgproc/imgproc_c.h"
#include "kestrix2/imgproc/measurement.hpp"
#include "operations.hpp"

using namespace kx;
using namespace kx::test;

namespace {

// Shapes with soft and hard borders, noise, and some flat ground.
Mat picture(int rows, int cols, int cn) {
    Mat m = noise({rows, cols}, KX_8UC(cn));
    for (int y = 0; y < rows; y++)
        for (int x = 0; x < cols * cn; x++) {
            uchar& v = m.ptr(y)[x];
            // x counts samples, so x / cn is the column. The sum fits a uchar: at 150 columns it
            // reaches at most 60 + 149 + 39 = 248.
            const int shape = std::hypot(x / cn - cols / 3, y - rows / 2) < rows / 3. ? 150 : 60 + x / cn;
            v = static_cast<uchar>(shape + (x / cn > cols / 2 ? v % 40 : 0));
        }
    return m;
}

// The definition, pixel by pixel. Whole degrees are enough to tell the directions apart.
Mat edgesOf(const Mat& dx, const Mat& dy, double low, double high, bool squared) {
    const int rows = dx.rows, cols = dx.cols, cn = dx.channels();
    if (squared) low *= low, high *= high;
    // The frame of zeros gives border pixels neighbours on all sides, with length 0.
    Mat_<Vec3d> gradient(rows + 2, cols + 2, Vec3d());
    for (int y = 0; y < rows; y++)
        for (int x = 0; x < cols; x++)
            for (int c = 0; c < cn; c++) {
                const double u = dx.ptr<short>(y)[x * cn + c], v = dy.ptr<short>(y)[x * cn + c];
                const double length = squared ? u * u + v * v : std::abs(u) + std::abs(v);
                // Of equally long channels the first one stays.
                if (length > gradient(y + 1, x + 1)[0]) gradient(y + 1, x + 1) = Vec3d(length, u, v);
            }
    Mat_<uchar> edges(rows + 2, cols + 2, uchar(0));
    for (int y = 1; y <= rows; y++)
        for (int x = 1; x <= cols; x++) {
            const Vec3d& g = gradient(y, x);
            const double u = std::abs(g[1]), v = std::abs(g[2]), tangent = 13573 / 32768.;
            // 13573 / 32768 is about 0.4142, the tangent of 22.5 degrees, and 2 more is that of
            // 67.5. With u = 100, v = 41 is across, 42 diagonal and 242 down.
            const bool across = v<u * tangent, down = v> u * (2 + tangent);
            const int sign = (g[1] < 0) != (g[2] < 0) ? -1 : 1;
            // `before` and `after` lie on either side along the gradient. With u and v of opposite
            // signs, `before` is up and to the right.
            const int i = across ? 0 : 1, j = across ? 1 : down ? 0 : sign;
            const double before = gradient(y - i, x - j)[0], after = gradient(y + i, x + j)[0];
            // On a diagonal one of several equal lengths stays, also if they follow each other closely, and both sides
            // of a thin line.
            const double previous = std::max(gradient(y - 1, x)[0], gradient(y, x - j)[0]),
                         next = std::max(gradient(y + 1, x)[0], gradient(y, x + j)[0]);
            // On an axis these settle to g > before and g >= after, so of two equal lengths the
            // left or upper one stays.
            const bool alongAxis = across || down, isFarSide = !alongAxis && previous <= g[0] / 2,
                       isFirst = alongAxis || next < g[0] || (next == g[0] && previous == g[0]);
            // 255 marks a strong pixel, 1 a weak one that counts only if it is connected to a
            // strong one. Thresholds have to be exceeded, not just reached.
            if (g[0] > low && (isFarSide ? g[0] >= before : g[0] > before) && (isFirst ? g[0] >= after : g[0] > after))
                edges(y, x) = g[0] > high ? 255 : 1;
        }
    // Weak pixels next to strong ones become strong, so a chain may take several passes to its
    // end. The loop stops because a pass that changes anything uses up at least one weak pixel.
    for (bool changed = true; changed;) {
        changed = false;
        for (int y = 1; y <= rows; y++)
            for (int x = 1; x <= cols; x++)
                if (edges(y, x) == 1 && countNonZero(edges(Rect(x - 1, y - 1, 3, 3)) == 255)) {
                    edges(y, x) = 255;
                    changed = true;
                }
    }
    return Mat(edges == 255)(Rect(1, 1, cols, rows)).clone();
}

}  // namespace

TEST(Canny, TracesEdgesByDefinition) {
    for (const Size size : {Size(150, 61), Size(64, 20), Size(33, 1), Size(1, 9), Size(129, 40)})
        for (const int cn : {1, 3, 4})
            for (const int aperture : {3, 5, 7, -1})
                for (const bool squared : {false, true}) {
                    // -1 without squared lengths is refused, as RefusesOtherArguments shows.
                    if (aperture == -1 && !squared) continue;
                    SCOPED_TRACE(testing::Message() << size << ' ' << cn << ' ' << aperture << ' ' << squared);
                    const Mat image = picture(size.height, size.width, cn);
                    // A 7 x 7 Sobel sum of 8-bit pixels can reach 640 * 255 = 163200, too much for
                    // 16 bits. Divided by 16 it fits, and the thresholds for the derivatives
                    // shrink with it.
                    const double scale = aperture == 7 ? 1 / 16. : 1, low = aperture == 3 ? 60 : 400, high = 2.5 * low;
                    Mat dx, dy, edges, fromDerivatives;
                    Sobel(image, dx, KX_16S, 1, 0, aperture, scale, 0, BORDER_REPLICATE);
                    Sobel(image, dy, KX_16S, 0, 1, aperture, scale, 0, BORDER_REPLICATE);
                    // High comes before low here, so the order of the thresholds must not matter.
                    Canny(image, edges, high, low, aperture, squared);
                    const Mat expected = edgesOf(dx, dy, low * scale, high * scale, squared);
                    EXPECT_TRUE(same(edges, expected));
                    if (cn == 4) continue;  // derivatives have 1 or 3
                    Canny(dx, dy, fromDerivatives, low * scale, high * scale, squared);
                    EXPECT_TRUE(same(fromDerivatives, expected));
                }
}

TEST(Canny, HardEdgesAreOnePixelWide) {
    Mat image(20, 70, KX_8U, Scalar(0)), edges;
    image.colRange(30, 70) = Scalar(255);
    // Columns 29 and 30 both have the length 4 * 255 = 1020; the first of the two stays.
    Canny(image, edges, 50, 100);
    EXPECT_EQ(countNonZero(edges), 20);
    EXPECT_EQ(countNonZero(edges.col(29)), 20);
    Canny(image.t(), edges, 50, 100);
    EXPECT_EQ(countNonZero(edges.row(29)), 20);
    Canny(image, edges, 50, 1020);  // which it has to exceed
    EXPECT_EQ(countNonZero(edges), 0);
    // A length of 0 exceeds -5, and still a flat image has no edges.
    Canny(Mat(20, 20, KX_8U, Scalar(9)), edges, -5, -5);
    EXPECT_EQ(countNonZero(edges), 0);
}

TEST(Canny, SoftDiagonalEdgesStay) {
    for (const int width : {1, 3, 5, 6, 9}) {
        Mat image(40, 40, KX_8U), edges;
        for (int y = 0; y < 40; y++)
            for (int x = 0; x < 40; x++) image.at<uchar>(y, x) = 7 * std::clamp(x + y - 35, 0, width + 1);
        // With each turn the ramp rises towards another corner, which changes the signs of the
        // gradient and the order of its neighbours.
        for (int turn = 0; turn < 4; turn++) {
            Canny(image, edges, 10, 20);
            EXPECT_EQ(countNonZero(edges.row(20)), 1) << width << ' ' << turn;
            rotate(image, image, ROTATE_CLOCKWISE);
        }
    }
}

TEST(Canny, ThinDiagonalLinesHaveTwoSides) {
    Mat image(60, 60, KX_8U, Scalar(255)), edges, turned;
    for (int x = -60; x < 60; x += 4) line(image, Point(x, 0), Point(x + 59, 59), Scalar(0));
    const Rect inside(2, 2, 56, 56);
    Canny(image, edges, 50, 150);
    // The lines lie 4 apart and each has an edge on both sides: 2 of 4 pixels, 28 in a row of 56.
    EXPECT_EQ(countNonZero(edges(inside)), 56 * 28);
    for (int turn = 0; turn < 3; turn++) {
        rotate(image, image, ROTATE_CLOCKWISE);
        rotate(edges, edges, ROTATE_CLOCKWISE);
        Canny(image, turned, 50, 150);
        EXPECT_TRUE(same(turned(inside), edges(inside))) << turn;
    }
    // On a ramp lengths alternate a little, by rounding.
    for (int y = 0; y < 60; y++)
        for (int x = 0; x < 60; x++) image.at<uchar>(y, x) = static_cast<uchar>((x + y) * 4 / 3);
    Canny(image, edges, 10, 15);
    // The steps of the ramp repeat as 1, 1, 2, and at most one diagonal of three may stay: 56 / 3,
    // rounded up.
    EXPECT_LE(countNonZero(edges(inside)), 56 * 19);
}

TEST(Canny, LongestGradientsDontOverflow) {
    Mat dx(3, 3, KX_16S, Scalar()), edges;
    dx.at<short>(1, 1) = -32768;
    for (const bool squared : {false, true}) {
        // dx serves as dy too: the plain length is 65536 and the squared one 2^31, one more than
        // an int holds.
        Canny(dx, dx, edges, 1, 32000, squared);
        EXPECT_EQ(countNonZero(edges), 1);
    }
}

TEST(Canny, TakesTheLengthFromTheApertureToo) {
    const Mat image = picture(50, 70, 1);
    Mat expected, edges(50, 70, KX_8U);
    Canny(image, expected, 60, 150, 3, true);
    // The sign bit in the aperture asks for squared lengths, like `true` above.
    Canny(image, edges, 60, 150, 3 | INT_MIN);
    EXPECT_TRUE(same(edges, expected));
    KxMatND src = kxMatND(image), dst = kxMatND(edges);
    // Cleared so that the comparison below can't pass on the old result; dst still refers to these
    // pixels.
    edges = Scalar();
    kxCanny(&src, &dst, 60, 150, 3 | INT_MIN);
    EXPECT_TRUE(same(edges, expected));
}

TEST(Canny, RefusesOtherArguments) {
    Mat edges, color(9, 9, KX_8UC3, Scalar());
    const Mat image(9, 9, KX_8U, Scalar());
    for (const int aperture : {1, 4, 9, -1})
        EXPECT_ERROR(-206, "Aperture size should be odd between 3 and 7", Canny(image, edges, 1, 2, aperture));
    EXPECT_ERROR(-215,
                 "(_dst.getObj() != _src.getObj() || _src.type() == KX_8UC1) && \"Inplace parameters are not "
                 "supported\"",
                 Canny(color, color, 1, 2));
    EXPECT_ERROR(-215, "_src.depth() == KX_8U", Canny(Mat(9, 9, KX_16S), edges, 1, 2));
    EXPECT_ERROR(-215, "_dx.type() == KX_16SC1 || _dx.type() == KX_16SC3", Canny(image, image, edges, 1, 2));
}

namespace {

const Operation operations[] = {
    CALL(Canny(plane({KX_8U}), out(), real(), real(), one(3, 4, 5, 7), flag())),
    CALL(Canny(plane({KX_16S}), plane({KX_16S}), out(), real(), real(), flag())),
};

}  // namespace

TEST_OPERATIONS(Canny, operations)
