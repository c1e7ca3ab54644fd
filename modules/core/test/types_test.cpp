// Points, sizes, rectangles, vectors, scalars: what they turn into, and their limits.
#include "test.hpp"

namespace kx {
namespace {

TEST(Types, ConvertAndSaturate) {
    EXPECT_EQ(Scalar(Vec3b(1, 2, 3)), Scalar(1, 2, 3));
    EXPECT_EQ(Vec3b(Vec3f(-1, 2.5f, 300)), Vec3b(0, 2, 255));
    EXPECT_EQ(Vec3b(-1, 2.5, 300), Vec3b(0, 2, 255));
    const Point p = Vec2f(1.5f, -0.5f);
    EXPECT_EQ(p, Point(2, 0));
    EXPECT_EQ(Vec3d(Point3f(1, 2, 3)), Vec3d(1, 2, 3));
    EXPECT_EQ(Size(640, 480) * 0.5, Size(320, 240));
    EXPECT_EQ(Vec3b(200, 1, 2) + Vec3b(1, 2, 3).mul(Vec3b::all(100)), Vec3b(255, 201, 255));
    EXPECT_EQ(saturate_cast<uchar>(float16_t(300.f)), 255);
}

TEST(Types, RectanglesMeet) {
    const Rect picture(0, 0, 640, 480);
    EXPECT_EQ(picture & Rect(600, -10, 100, 20), Rect(600, 0, 40, 10));
    EXPECT_EQ(picture & Rect(10, 10, INT_MAX, INT_MAX), Rect(10, 10, 630, 470));
    EXPECT_EQ(picture & Rect(640, 0, 5, 5), Rect());
    const Rect2f r(0.1f, 0.2f, 0.7f, 0.3f);
    EXPECT_EQ(r & r, r);
}

}  // namespace
}  // namespace kx
