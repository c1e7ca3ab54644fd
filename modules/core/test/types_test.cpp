// Points, sizes, rectangles, vectors, scalars: what they turn into, and their limits.
#include "test.hpp"

namespace kx {
namespace {

TEST(Types, ConvertAndSaturate) {
    EXPECT_EQ(Scalar(Vec3b(1, 2, 3)), Scalar(1, 2, 3));
    // Halves round to the even neighbour, so 2.5 becomes 2; in the Point below, 1.5 becomes 2 and
    // -0.5 becomes 0.
    EXPECT_EQ(Vec3b(Vec3f(-1, 2.5f, 300)), Vec3b(0, 2, 255));
    EXPECT_EQ(Vec3b(-1, 2.5, 300), Vec3b(0, 2, 255));
    const Point p = Vec2f(1.5f, -0.5f);
    EXPECT_EQ(p, Point(2, 0));
    EXPECT_EQ(Vec3d(Point3f(1, 2, 3)), Vec3d(1, 2, 3));
    EXPECT_EQ(Size(640, 480) * 0.5, Size(320, 240));
    // The product saturates before the sum: 3 * 100 is cut to 255, and 2 + 255 is cut again. In
    // the middle, 1 + 200 = 201 fits.
    EXPECT_EQ(Vec3b(200, 1, 2) + Vec3b(1, 2, 3).mul(Vec3b::all(100)), Vec3b(255, 201, 255));
    EXPECT_EQ(saturate_cast<uchar>(float16_t(300.f)), 255);

    EXPECT_EQ(Vec3b(10, 10, 10).dot(Vec3b(10, 10, 10)), 255);
    // The parts 90000 and -90000 do not fit a short, yet they must cancel: only the final sum is
    // saturated.
    EXPECT_EQ(Vec3s(300, 300, 1).dot(Vec3s(300, -300, 7)), 7);
    // Three times 2^62 exceeds even a signed 64-bit sum, which must not wrap to a negative number.
    EXPECT_EQ(Vec3i::all(INT_MIN).dot(Vec3i::all(INT_MIN)), INT_MAX);
    EXPECT_EQ(Vec3w::all(65535).mul(Vec3w(65535, 1, 0)), Vec3w(65535, 65535, 0));
    // The last component is 100000 * 100000 - 1, which is beyond int and is cut to INT_MAX.
    EXPECT_EQ(Vec3i(100000, 1, 2).cross(Vec3i(1, 100000, 3)), Vec3i(-199997, -299998, INT_MAX));
    EXPECT_EQ((Matx<uchar, 2, 2>(10, 20, 3, 4) * Matx<uchar, 2, 2>(5, 6, 7, 10)),
              (Matx<uchar, 2, 2>(190, 255, 43, 58)));
    EXPECT_EQ(Point(INT_MAX, INT_MIN) + Point(1, -1), Point(INT_MAX, INT_MIN));
    // -INT_MIN does not fit an int, so the plain division would overflow.
    EXPECT_EQ(Point(INT_MIN, 3) / -1, Point(INT_MAX, -3));
    EXPECT_EQ((Vec<schar, 3>(-1, 1, 0) * 128), (Vec<schar, 3>(-128, 127, 0)));
    EXPECT_EQ(Vec3b(0, 1, 2) * 3000000000u, Vec3b(0, 255, 255));
    EXPECT_EQ(Size(50000, 50000).area(), INT_MAX);
}

namespace caller {

// Takes two operands of any types with an x, points of the library included. If the library's
// operator were an equally good match, the sum below would be ambiguous and not compile.
template <class A, class B>
constexpr auto operator+(const A& a, const B& b) -> decltype(a.x + b.x) {
    return a.x + b.x;
}
static_assert(Point2f(1, 2) + Point(3, 4) == 4.f, "a caller's own operator wins");

template <class A, class B>
constexpr auto operator+=(A& a, const B& b) -> decltype(a[0] = b[0]) {
    return a[0] = 7;
}
template <class A, class B>
constexpr auto operator-=(A& a, const B& b) -> decltype(a[0] = b[0]) {
    return a[0] = 8;
}
// The markers 7 and 8 show which operators ran; the library's would have left zeros.
constexpr Vec2f changed = [] {
    Vec2f a, b;
    a += Vec2b();
    b -= Vec2b();
    return Vec2f(a[0], b[0]);
}();
static_assert(changed == Vec2f(7, 8), "those that change their first operand, too");

// Can be made from a number but does not turn into one, so the library's product of a number and a
// point must leave it alone. The angle is ignored: the operator below makes a quarter turn.
struct Turn {
    constexpr Turn(double) {}
};
template <class T>
constexpr Point_<T> operator*(const Turn&, const Point_<T>& p) {
    return {-p.y, p.x};
}
static_assert(Turn(90) * Point(1, 2) == Point(-2, 1), "what is no number is no factor");

}  // namespace caller

// Fractions and large numbers count before the result is rounded.
TEST(Types, TwoNumberTypesMeet) {
    constexpr Vec3b pixel(10, 20, 30);
    constexpr Vec3f weights(0.5f, 0.25f, 0.125f);
    // 10 * 0.5 + 20 * 0.25 + 30 * 0.125 = 13.75 in either order, and 60 * 100 = 6000 is not
    // squeezed into a byte.
    static_assert(pixel.dot(weights) == 13.75f && weights.dot(pixel) == 13.75f && pixel.dot(Vec3i::all(100)) == 6000);
    EXPECT_EQ(pixel.mul(weights)[2], 4);
    EXPECT_EQ(Vec3w(5, 6, 7).mul(Vec3s(-1, 1, 2)), Vec3w(0, 6, 14));
    EXPECT_EQ(Vec3i(1, 2, 4).cross(Vec3f(0.5f, 0.25f, 0)), Vec3f(-1, 2, -0.75f));
    EXPECT_EQ(Point3i(1, 2, 4).cross(Point3f(0.5f, 0.25f, 0)), Point3f(-1, 2, -0.75f));
    EXPECT_EQ(Point3i(1, 2, 4).dot(weights), 1.5f);
    EXPECT_EQ(Point(3, 4).dot(Point2f(0.5f, 0.25f)), 2.5f);
    // The exact sum is one more than INT_MAX, which neither int nor float can hold.
    EXPECT_EQ(Point(INT_MAX, 4).ddot(Vec2f(1, 0.25f)), INT_MAX + 1.);
    EXPECT_EQ(Point(3, 4).cross(Point2d(0.5, 0.25)), -1.25);

    static_assert(Point2f(1.5f, 2) - Point(1, 3) == Point2f(0.5f, -1));
    EXPECT_EQ(Point3i(1, 2, 3) + Point3d(0.5, 0, -4), Point3d(1.5, 2, -1));
    // The result has a type with room for negative values instead of saturating as bytes would.
    EXPECT_EQ(pixel - Vec3s::all(25), Vec3i(-15, -5, 5));
    Vec3d sum;
    sum += pixel;
    sum -= weights;
    EXPECT_EQ(sum, Vec3d(9.5, 19.75, 29.875));
    Vec3b rounded = pixel;
    // The sum is formed before it is converted: 10.75 rounds to 11, 20 - 30 = -10 becomes 0 and
    // 330 becomes 255. Turning -30 into a byte first would have left 20.
    rounded += Vec3f(0.75f, -30, 300);
    EXPECT_EQ(rounded, Vec3b(11, 0, 255));

    const Matx33f turn(0, -1, 0, 1, 0, 0, 0, 0, 1);
    EXPECT_EQ(turn * Point3f(1, 2, 3), Point3f(-2, 1, 3));
    EXPECT_EQ(Matx23d(1, 0, 0.5, 0, 1, 7) * Point3i(1, 2, 1), Vec2d(1.5, 9));

    Vec<float16_t, 2> halves;
    halves[0] = halves[1] = float16_t(1.5f);
    EXPECT_EQ(Vec2b(3, 4).dot(halves), 10.5f);
    // 3 * 1.5 = 4.5 rounds to the even 4.
    EXPECT_EQ(Vec2b(3, 4).mul(halves), Vec2b(4, 6));
    EXPECT_EQ(Vec2f(halves * 3), Vec2f(4.5f, 4.5f));
}

// As a FileNode is.
struct SeveralNumbers {
    // The two conversions give different values, so a result shows which one was used; the tests
    // expect 2.5.
    operator int() const { return 2; }
    operator double() const { return 2.5; }
};

template <class T>
struct OwnMinus {
    T v;
    operator T() const { return v; }
    OwnMinus operator-() const { return {-v}; }
};

struct BothMinus : SeveralNumbers {
    BothMinus operator-() const { return {}; }
};

// A length, whose ratio is a plain number.
struct Meters {
    // A number turns into a length but not back, so the division below has to be found through the
    // friend operator.
    Meters(double v_) : v(v_) {}
    double v;
    friend double operator/(Meters a, Meters b) { return a.v / b.v; }
};

TEST(Types, ClassesAreFactors) {
    // 10 / 4 = 2.5 rounds to 2.
    EXPECT_EQ(Point(10, 20) / Meters(4), Point(2, 5));
    EXPECT_EQ(Point(2, 4) * OwnMinus<double>{2.5}, Point(5, 10));
    // An int inside the class means integer division: 7 / 2 = 3, where rounding 3.5 would give 4.
    EXPECT_EQ(Point(7, 9) / OwnMinus<int>{2}, Point(3, 4));
    EXPECT_EQ(Point(2, 4) * 2.5L, Point(5, 10));
    EXPECT_EQ(Point2f(2, 4) * BothMinus(), Point2f(5, 10));
    const SeveralNumbers factor;
    EXPECT_EQ(Point(2, -4) * factor, Point(5, -10));
    EXPECT_EQ(factor * Point3f(1, 2, 3), Point3f(2.5f, 5, 7.5f));
    Size size(640, 480);
    size *= factor;
    EXPECT_EQ(size, Size(1600, 1200));
    size /= factor;
    EXPECT_EQ(size, Size(640, 480));
}

TEST(Types, LargeNumbersWithoutSign) {
    constexpr uint64 large = uint64(1) << 63;
    using Size64 = Size_<uint64>;
    // As a signed number 2^63 + 4 would be negative, and so would its half.
    EXPECT_EQ(Size64(large + 4, 9) / 2, Size64(large / 2 + 2, 4));
    EXPECT_EQ(Size64(large, 9) / -1, Size64(0, 0));
    EXPECT_EQ(Size2l(INT64_MIN, -9) / -1, Size2l(INT64_MAX, 9));
    // If the unsigned divisor made -9 unsigned too, it would become 2^64 - 9 and the quotient 1.
    EXPECT_EQ(Point(-9, 9) / (large + 1), Point(0, 0));
    EXPECT_EQ(Point_<uint64>(large, 3).dot({1, 2}), large + 6);

    const Rect_<uint64> a(large, 0, 10, large + 2), b(large + 4, large, 10, 10);
    // In x the two share large + 4 to large + 10, in y large to large + 2, hence 6 by 2.
    EXPECT_EQ(a & b, Rect_<uint64>(large + 4, large, 6, 2));
    EXPECT_EQ(a | b, Rect_<uint64>(large, 0, 14, large + 10));
    EXPECT_EQ(a & Rect_<uint64>(1, 1, 5, 5), Rect_<uint64>());
    EXPECT_TRUE(a.contains({large + 9, large + 1}) && !a.contains({large + 10, 1}) && !a.contains({5, 5}));
}

TEST(Types, NumbersThatArraysDontHold) {
    EXPECT_EQ(norm(Vec<unsigned, 2>(3, 4)), 5);
    EXPECT_EQ(norm(Matx<unsigned, 1, 2>(3, 4)), 5);
    EXPECT_EQ(norm(Scalar_<unsigned>(3, 4)), 5);
}

TEST(Types, SmallComplexNumbers) {
    using C = Complex<short>;
    // The product is -5 + 10i, and its negated conjugate 5 + 10i. Adding 1 and taking away 2i
    // leaves 6 + 8i.
    static_assert(-(C(1, 2) * C(3, 4)).conj() / C(1) + C(1) - C(0, 1) * short(2) == C(6, 8));
}

TEST(Types, RectanglesMeet) {
    const Rect picture(0, 0, 640, 480);
    EXPECT_EQ(picture & Rect(600, -10, 100, 20), Rect(600, 0, 40, 10));
    EXPECT_EQ(picture & Rect(10, 10, INT_MAX, INT_MAX), Rect(10, 10, 630, 470));
    // They touch at x = 640, but the right edge does not belong to a rectangle, so nothing is
    // shared.
    EXPECT_EQ(picture & Rect(640, 0, 5, 5), Rect());

    // The right edge of `endless` lies at INT_MAX + 10, beyond int; sums of position and width
    // must not wrap around.
    const Rect endless(10, 10, INT_MAX, INT_MAX), left(INT_MIN, 0, 20, 20);
    EXPECT_EQ(endless & left, Rect());
    EXPECT_EQ(endless | Rect(0, 0, 5, 5), Rect(0, 0, INT_MAX, INT_MAX));
    // From INT_MIN to 640 is wider than an int can tell, so the width is cut to INT_MAX.
    EXPECT_EQ(left | picture, Rect(INT_MIN, 0, INT_MAX, 480));
    EXPECT_TRUE(endless.contains(Point(INT_MAX, 10)));
    EXPECT_EQ(endless.br(), Point(INT_MAX, INT_MAX));

    const Rect2f r(0.1f, 0.2f, 0.7f, 0.3f);
    // In float, 0.1 + 0.7 - 0.1 need not give 0.7 again, but a rectangle must meet itself
    // unchanged.
    EXPECT_EQ(r & r, r);

    // Fractions count on both sides.
    constexpr Rect whole(-1, 0, 11, 5);
    static_assert(whole.contains(Point2f(9.6f, 4.9f)) && !whole.contains(Point2d(10, 1)));
    // Rounding -1.1 to -1 first would put the point inside.
    EXPECT_TRUE(whole.contains(Vec2f(9.6f, 1)) && !whole.contains(Point2f(-1.1f, 1)));
    EXPECT_TRUE(endless.contains(Point2d(INT_MAX + 9.5, 10)) && !endless.contains(Point2d(INT_MAX + 10., 10)));
    // Cutting the width 10.4 down to 10 would shut out the first point, and cutting the edge 0.4
    // down to 0 would let in the second.
    EXPECT_TRUE(Point(10, 1).inside(Rect2f(0, 0, 10.4f, 5)) && !Point(0, 1).inside(Rect2f(0.4f, 0, 5, 5)));
}

}  // namespace
}  // namespace kx
