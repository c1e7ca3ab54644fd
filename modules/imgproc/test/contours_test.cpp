// Measures of contours.
#include "kestrix2/imgproc/contours.hpp"

#include <cmath>
#include <ctime>

#include "kestrix2/core/legacy.hpp"
#include "kestrix2/imgproc/hal/measurement.hpp"
#include "kestrix2/imgproc/imgproc_c.h"
#include "operations.hpp"
#include "test.hpp"

using namespace kx;
using namespace kx::test;

namespace {

// Its order counts as positive for contourArea; reversed, it gives -100.
const std::vector<Point> square = {{0, 0}, {10, 0}, {10, 10}, {0, 10}};

// Points of an ellipse, turned by an angle in radians.
std::vector<Point2f> ellipse(Point2d center, double a, double b, double angle, int n = 36) {
    std::vector<Point2f> points;
    for (int i = 0; i < n; i++) {
        // t isn't the angle seen from the center but the parameter of the ellipse, in steps of 10
        // degrees for 36 points. a lies along `angle`, b across it.
        const double t = 2 * M_PI * i / n, x = a * std::cos(t), y = b * std::sin(t);
        points.emplace_back(float(center.x + x * std::cos(angle) - y * std::sin(angle)),
                            float(center.y + x * std::sin(angle) + y * std::cos(angle)));
    }
    return points;
}

}  // namespace

TEST(Contours, LengthsAndAreas) {
    // The path of `eight` crosses itself, and its two loops, turning opposite ways, cancel to an
    // area of 0.
    const std::vector<Point> reversed(square.rbegin(), square.rend()), eight = {{0, 0}, {4, 4}, {4, 0}, {0, 4}};
    EXPECT_EQ(arcLength(square, true), 40);
    EXPECT_EQ(arcLength(square, false), 30);
    EXPECT_EQ(arcLength(std::vector<Point>{{1, 1}}, true), 0);
    EXPECT_EQ(contourArea(square), 100);
    EXPECT_EQ(contourArea(square, true), 100);
    EXPECT_EQ(contourArea(reversed, true), -100);
    EXPECT_EQ(contourArea(eight), 0);
    // Points in one column of a wider table don't follow each other in memory, so the step between
    // rows has to be heeded.
    Mat table(4, 2, KX_32SC2, Scalar(7, 7));
    Mat(square).copyTo(table.col(1));
    EXPECT_EQ(contourArea(table.col(1)), 100);
    // Coordinates that no float holds.
    std::vector<Point> far = {{0, 0}, {1001, 0}, {1001, 999}, {0, 999}};
    // Near 350000001 floats are 32 apart and near 560000003 even 64, so the sides of 1001 and 999
    // would be lost if the points were turned into floats as they are.
    for (Point& p : far) p += Point(350000001, 560000003);
    EXPECT_EQ(contourArea(far), 1001 * 999);
    EXPECT_EQ(arcLength(far, true), 4000);
    Point2f center;
    float radius;
    minEnclosingCircle(far, center, radius);
    EXPECT_NEAR(radius, std::hypot(1001, 999) / 2, 1e-3);
}

TEST(Contours, Rectangles) {
    // Both end pixels count: 10 - 0 + 1.
    EXPECT_EQ(boundingRect(square), Rect(0, 0, 11, 11));
    // Floats are rounded down before the ends are counted: -0.5 and 0.5 become -1 and 0, two
    // pixels.
    EXPECT_EQ(boundingRect(std::vector<Point2f>{{-0.5f, -0.5f}, {0.5f, 0.5f}}), Rect(-1, -1, 2, 2));
    EXPECT_EQ(boundingRect(std::vector<Point2f>{{0.5f, 0.5f}, {2.5f, 3.5f}}), Rect(0, 0, 3, 4));
    Mat frame = Mat::zeros(50, 120, KX_8U);
    Mat mask = frame(Rect(3, 2, 101, 40));
    EXPECT_EQ(boundingRect(mask), Rect());
    for (const Rect r : {Rect(5, 7, 1, 1), Rect(0, 0, 101, 40), Rect(33, 1, 60, 3), Rect(99, 39, 2, 1)}) {
        frame = Scalar(0);
        // Just the upper right and lower left corners are set, so each side of the rectangle rests
        // on a single pixel, also in the last column and row of the mask.
        mask.at<uchar>(r.y, r.x + r.width - 1) = 1;
        mask.at<uchar>(r.y + r.height - 1, r.x) = 255;
        EXPECT_EQ(boundingRect(mask), r);
    }
}

TEST(Contours, EnclosingCircles) {
    Point2f center;
    float radius = 0;
    minEnclosingCircle(std::vector<Point2f>{{0, 0}, {4, 0}, {0, 3}}, center, radius);
    EXPECT_EQ(center, Point2f(2, 1.5f));
    // The circle around a 3-4-5 triangle has half the longest side as its radius, 2.5; the rest is
    // a margin of 1e-4, which three equal points get too, in the next test.
    EXPECT_FLOAT_EQ(radius, 2.5001f);
    findSecondPoint(square.data(), 2, center, radius);
    EXPECT_EQ(center, Point2f(5, 5));
    RNG rng(5);
    for (int run = 0; run < 2000; run++) {  // far from the origin, and with many that are the same
        std::vector<Point> points;
        const Point far(rng.uniform(0, 20000), rng.uniform(0, 20000));
        for (int i = 0; i < 12; i++) points.push_back(far + Point(rng.uniform(0, 6), rng.uniform(0, 6)));
        minEnclosingCircle(points, center, radius);
        // Within 5 x 5 the circle can't need more than half the diagonal, 3.54. Floats near 20000
        // are about 0.002 apart, hence the tolerance below.
        ASSERT_LT(radius, 4.3);
        for (const Point p : points) ASSERT_LE(norm(Point2f(p) - center), radius + 0.002);
    }
}

TEST(Contours, EnclosingCirclesFollowTheUnit) {
    Point2f center;
    float radius = 0, scaled = 0;
    RNG rng(9);
    for (int run = 0; run < 300; run++) {
        std::vector<Point2f> points(12);
        for (Point2f& p : points) p = Point2f(rng.uniform(-8.f, 8.f), rng.uniform(-8.f, 8.f));
        minEnclosingCircle(points, center, radius);
        // Powers of two scale the points without rounding. At 2^-30 the coordinates are below
        // 1e-8, so a fixed margin of 1e-4 would swamp the radius.
        for (const float unit : {0x1p-30f, 0x1p40f}) {
            std::vector<Point2f> others = points;
            for (Point2f& p : others) p *= unit;
            minEnclosingCircle(others, center, scaled);
            ASSERT_NEAR(scaled / unit / radius, 1, 2e-4) << unit;
        }
    }
    minEnclosingCircle(std::vector<Point>(3, {7, 9}), center, radius);
    EXPECT_TRUE(center == Point2f(7, 9) && radius == 1e-4f) << center << radius;
}

TEST(Contours, CirclesAroundRegionsComeSoon) {
    const std::vector<Point2f> corners = {{0, 0}, {799, 250}, {400, 799}};
    std::vector<Point2f> points = {{5, NAN}, {INFINITY, 3}};  // count nowhere
    // Fills the triangle between the corners with about 269000 points, so the second allowed below
    // rules out work that grows with the square of their number.
    for (int y = 0; y < 800; y++)
        for (int x = y / 2.0f; x < 800; x++)
            if (x * 250 <= y * 799 && (x - 400) * 549 <= (799 - y) * 399) points.emplace_back(x, y);
    Point2f center, expected;
    float radius = 0, expectedRadius = 0;
    const std::clock_t begin = std::clock();
    minEnclosingCircle(points, center, radius);
    EXPECT_LT(std::clock() - begin, CLOCKS_PER_SEC);
    minEnclosingCircle(corners, expected, expectedRadius);
    EXPECT_TRUE(center == expected && radius == expectedRadius) << center << radius;
}

TEST(Contours, Ellipses) {
    const struct {
        std::vector<Point2f> points;
        // Full lengths, the shorter one first: half axes of 20 and 40 give 40 and 80. The angle is
        // that of the width, so a long axis along x means 90.
        Size2f size;
        double angle;
    } cases[] = {{ellipse({100, 50}, 40, 20, 0), {40, 80}, 90},
                 {ellipse({100, 50}, 20, 40, 0), {40, 80}, 0},
                 {ellipse({100, 50}, 40, 20, 0.5), {40, 80}, 90 + 0.5 * 180 / M_PI},
                 {ellipse({100, 50}, 1900, 1881, 0.8), {3762, 3800}, 90 + 0.8 * 180 / M_PI},
                 {ellipse({100, 50}, 40000, 20000, 0.5), {40000, 80000}, 90 + 0.5 * 180 / M_PI}};
    for (const auto& c : cases)
        for (auto fit : {fitEllipse, fitEllipseAMS, fitEllipseDirect}) {
            const RotatedRect r = fit(c.points);
            const double unit = c.size.width / 40;
            EXPECT_LE(norm(r.center - Point2f(100, 50)), 0.01 * unit);
            EXPECT_NEAR(r.size.width, c.size.width, 0.01 * unit);
            EXPECT_NEAR(r.size.height, c.size.height, 0.01 * unit);
            // A half turn changes nothing in an ellipse, so 179.995 and 0 are only 0.005 apart.
            EXPECT_NEAR(std::remainder(r.angle - c.angle, 180), 0, 0.01);
        }
}

TEST(Contours, EllipsesOfStrokesAndBlocks) {
    for (auto fit : {fitEllipse, fitEllipseAMS, fitEllipseDirect}) {
        for (const int angle : {0, 30, 45, 90, 135}) {
            std::vector<Point2f> stroke;
            // 21 points on a straight line, 50 to either side of the center: the ellipse shrinks
            // to a width of 0 and a height of 100.
            for (int i = -10; i <= 10; i++)
                stroke.emplace_back(100 + 5 * i * std::cos(angle * M_PI / 180),
                                    50 + 5 * i * std::sin(angle * M_PI / 180));
            const RotatedRect r = fit(stroke);
            EXPECT_LE(norm(r.center - Point2f(100, 50)), 1e-3) << angle;
            EXPECT_NEAR(r.size.width, 0, 1e-3) << angle;
            EXPECT_NEAR(r.size.height, 100, 1e-3) << angle;
            EXPECT_NEAR(std::remainder(r.angle - 90 - angle, 180), 0, 0.01) << angle;
        }
        for (const Size size : {Size(40, 2), Size(40, 20), Size(30, 30)}) {
            std::vector<Point> block;
            for (int i = 0; i < size.area(); i++) block.emplace_back(i % size.width, i / size.width);
            const RotatedRect r = fit(block);
            EXPECT_LE(norm(r.center - Point2f(size.width - 1, size.height - 1) * 0.5), 0.01) << size;
            EXPECT_TRUE(r.size.height >= 0.8 * (size.width - 1) && r.size.height <= size.width) << size << r.size;
            EXPECT_TRUE(r.size.width >= 0.8 * (size.height - 1) && r.size.width <= size.height) << size << r.size;
            // A square block has no longer side to give a direction.
            EXPECT_TRUE(r.angle == 90 || size.width == size.height) << size << r.angle;
        }
        EXPECT_EQ(fit(std::vector<Point>(5, {3, 4})).size, Size2f());
        for (float x = 3; x < 90; x += 9.7f) {  // corners, and the middles of two sides
            const std::vector<Point2f> frame = {{0, 0}, {0, x}, {0, 2 * x}, {40.3f, 0}, {40.3f, x}, {40.3f, 2 * x}};
            // The six points also lie on two parallel lines, a conic that passes through them
            // exactly without being an ellipse; the sides of the frame are expected instead.
            const Size2f size = fit(frame).size;
            EXPECT_NEAR(size.width, std::min(2 * x, 40.3f), 0.01);
            EXPECT_NEAR(size.height, std::max(2 * x, 40.3f), 0.01);
        }
        std::vector<Point2f> rails;  // in tenths, which floats don't hold: they lie on an ellipse 700 long, too
        for (const Point start : {Point(1000, 10), Point(1059, 55)})
            for (int i = 0; i < 6; i++) rails.push_back(Point2f(start + Point(i, -2 * i)) * 0.1f);
        // No two of these points are more than 7.71 apart.
        EXPECT_LE(fit(rails).size.height, 8);
    }
}

TEST(Contours, EllipsesLeadThroughQuartersOfCircles) {
    for (int radius = 5; radius < 60; radius++) {
        std::vector<Point> points;
        // The slack of 0.01 keeps the points on the axes, whose sine or cosine isn't quite 0.
        // Stored as whole numbers, the points leave the circle a little.
        for (const Point2f p : ellipse({0, 0}, radius, radius, 0))
            if (p.x > -0.01 && p.y > -0.01) points.emplace_back(p);
        const RotatedRect r = fitEllipse(points);
        const double c = std::cos(r.angle * M_PI / 180), s = std::sin(r.angle * M_PI / 180);
        for (const Point p : points) {
            const Point2d d = Point2d(p) - Point2d(r.center);
            // In the axes of the ellipse, each divided by its full length, a point on it has
            // hypot(u, v) = 0.5; times the width this is compared in pixels.
            const double u = (d.x * c + d.y * s) / r.size.width, v = (d.y * c - d.x * s) / r.size.height;
            EXPECT_NEAR(std::hypot(u, v) * r.size.width, r.size.width / 2, 1.5) << radius;
        }
    }
}

// Neither their size nor their place counts.
TEST(Contours, EllipsesOfRoughParts) {
    const struct { float size, place; } cases[] = {{100, 0}, {1500, 0}, {100, 11e6f}};
    for (const auto& c : cases) {
        // At 11e6 floats are 1 apart, so the points are rounded to whole numbers before they are
        // fitted.
        const Point2f center(c.place, c.place);
        std::vector<Point2f> points = ellipse(center, c.size, 0.7 * c.size, 0.5);
        // 23 points 10 degrees apart leave an arc of 220 degrees, and each is then moved in or out
        // by 3 percent.
        points.resize(23);
        for (int i = 0; i < 23; i++) points[i] += (points[i] - center) * (i % 2 ? 0.03f : -0.03f);
        for (auto fit : {fitEllipse, fitEllipseAMS, fitEllipseDirect}) {
            const RotatedRect r = fit(points);
            EXPECT_LE(norm(r.center - center), 0.1 * c.size);
            EXPECT_NEAR(r.size.width / c.size, 1.4, 0.1);
            EXPECT_NEAR(r.size.height / c.size, 2, 0.1);
            std::vector<Point2f> small = points;
            for (Point2f& p : small) p *= 0x1p-18;
            EXPECT_NEAR(fit(small).size.height * 0x1p18 / r.size.height, 1, 1e-5);
        }
    }
}

TEST(Contours, FromC) {
    Mat points(square);
    KxMat header;
    kxInitMatHeader(&header, 4, 1, KX_32SC2, points.data, 8);
    // Slices end before their second number, and an end far past the last point is accepted:
    // `whole` means all four.
    const KxSlice whole = {0, 0x3FFFFFFF}, part = {0, 3};
    EXPECT_EQ(kxArcLength(&header, whole, 1), 40);
    EXPECT_EQ(kxArcLength(&header, whole, 0), 30);
    EXPECT_EQ(kxArcLength(&header, {1, 4}, 0), 20);  // no way leads from the end to the start
    // Beyond the last point the slice goes on at the start: points 2, 3, 0, 1.
    EXPECT_EQ(kxArcLength(&header, {2, 6}, 0), 30);
    EXPECT_EQ(kxArcLength(&header, {1, 2}, 1), 0);
    EXPECT_EQ(kxContourArea(&header, whole, 0), 100);
    EXPECT_EQ(kxContourArea(&header, part, 0), 50);  // up to the chord
    Mat hook = Mat_<Vec2i>{{{0, 0}, {0, 10}, {20, 10}, {20, 0}, {15, 5}, {10, 0}, {5, -5}}}.t();
    KxMat hookHeader;
    kxInitMatHeader(&hookHeader, 7, 1, KX_32SC2, hook.data, 8);
    // The 20 x 10 block without the notch of 25 that the points from (20, 0) to (10, 0) cut; the
    // seventh point is outside the slice.
    EXPECT_EQ(kxContourArea(&hookHeader, {0, 6}, 0), 175);
    Mat loop = Mat_<Vec2i>{{{0, 0}, {10, 10}, {20, 0}, {0, 0}, {-9, 3}}}.t();
    KxMat loopHeader;
    kxInitMatHeader(&loopHeader, 5, 1, KX_32SC2, loop.data, 8);
    // With 4 the slice ends on a copy of its first point, which adds nothing to the triangle.
    for (int end : {3, 4}) EXPECT_EQ(kxContourArea(&loopHeader, {0, end}, 0), 100) << end;
    const KxRect r = kxBoundingRect(&header, 0);
    EXPECT_EQ(Rect(r.x, r.y, r.width, r.height), Rect(0, 0, 11, 11));
    KxContour contour;  // one that remembers nothing yet
    KxSeqBlock block;
    KxSeq* const seq = kxMakeSeqHeaderForArray(KX_32SC2 | 1 << 12, sizeof contour, 8, points.data, 4,
                                               reinterpret_cast<KxSeq*>(&contour), &block);
    EXPECT_EQ(kxBoundingRect(seq, 0).width, 11);
    KxPoint2D32f center;
    EXPECT_EQ(kxMinEnclosingCircle(&header, &center, nullptr), 1);
    EXPECT_EQ(center.x, 5);
    // header refers to the same memory and sees the moved points.
    points += Scalar(350000001, 560000003);  // no float holds these
    EXPECT_EQ(kxArcLength(&header, whole, 1), 40);
}

TEST(Contours, Errors) {
    const char* const text = "npoints >= 0 && (depth == KX_32F || depth == KX_32S)";
    EXPECT_ERROR(-215, text, contourArea(Mat()));
    // Not 8-bit, so not a mask, and three columns of one channel are no points either.
    EXPECT_ERROR(-215, text, boundingRect(Mat::ones(3, 3, KX_32F)));
    EXPECT_ERROR(-215, "img.depth() <= KX_8S && img.channels() == 1", boundingRect(Mat::ones(3, 3, KX_8UC2)));
    EXPECT_ERROR(-201, "There should be at least 5 points to fit the ellipse", fitEllipseAMS(square));
    Point corners[4];
    KxMat table;
    // Two points in each of two rows make a table, not a sequence.
    kxInitMatHeader(&table, 2, 2, KX_32SC2, corners, 16);
    EXPECT_ERROR(-5, "The matrix converted to point sequence must be 1-dimensional and continuous",
                 kxBoundingRect(&table, 0));
}
