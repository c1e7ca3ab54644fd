// Lengths, areas, and what encloses points.
#include <algorithm>
#include <cfloat>
#include <cmath>

#include "core/src/numbers/simd.hpp"
#include "imgproc/src/contours/points.hpp"
#include "kestrix2/imgproc/contours.hpp"
#include "kestrix2/imgproc/hal/measurement.hpp"

namespace kx {

// Fewer than two points have length 0. A closed curve starts from its last point, so the first
// step is the closing side; an open one starts from point 0, and that step adds nothing. For (0,
// 0), (3, 0), (3, 4) this gives 12 closed and 7 open.
double arcLength(InputArray curve, bool closed) {
    const PointList points(curve.getMat(), __func__, "count >= 0 && (depth == KX_32F || depth == KX_32S)");
    const int n = points.size();
    if (n < 2) return 0;
    double length = 0;
    Point2d previous = points.exact(closed ? n - 1 : 0);
    for (int i = 0; i < n; i++) {
        const Point2d p = points.exact(i);
        // The difference is taken in doubles and only then rounded to float, so large integer
        // coordinates don't lose their low digits before they cancel.
        const Point2f d(p - previous);
        length += std::sqrt(std::fma(d.x, d.x, d.y * d.y));
        previous = p;
    }
    return length;
}

// Half the sum of the cross products of successive corners. The square (0, 0), (2, 0), (2, 2), (0,
// 2) sums to 8 and gives 4; in reverse order it gives -4 if `oriented`, else 4.
double contourArea(InputArray contour, bool oriented) {
    const PointList points(contour.getMat(), __func__, "npoints >= 0 && (depth == KX_32F || depth == KX_32S)");
    const int n = points.size();
    if (n == 0) return 0;
    double sum = 0;
    // Products of large integers have more digits than a double, those of their differences rarely do.
    const Point2d origin = points.isFloat() ? Point2d() : points.exact(0);
    // Starting from the last point includes the closing side. One or two points give 0.
    Point2d previous = points.exact(n - 1) - origin;
    for (int i = 0; i < n; i++) {
        const Point2d p = points.exact(i) - origin;
        sum += previous.cross(p);
        previous = p;
    }
    return (oriented ? sum : std::abs(sum)) / 2;
}

// ---- Rectangles ----

Rect boundingRect(InputArray array) {
    const Mat m = array.getMat();
    if (m.empty()) return Rect();
    return m.depth() == KX_8U ? maskBoundingRect(m) : pointSetBoundingRect(m);
}

Rect pointSetBoundingRect(const Mat& mat) {
    const PointList points(mat, __func__, "npoints >= 0 && (depth == KX_32F || depth == KX_32S)");
    const int n = points.size();
    if (n == 0) return Rect();
    const auto around = [](Point low, Point high) {
        // Both ends count: from 2 to 5 is 4. The difference of two ints may not fit an int, hence
        // 64 bits and saturation.
        const auto length = [](int64 from, int64 to) { return saturate_cast<int>(to - from + 1); };
        return Rect(low.x, low.y, length(low.x, high.x), length(low.y, high.y));
    };
    const auto extremes = [n](auto low, auto high, auto at) {
        for (int i = 0; i < n; i++) {
            const auto p = at(i);
            // The order of the arguments matters: std::min and std::max return the first one when
            // a comparison with NaN fails, so the old bound stays.
            low = {std::min(low.x, p.x), std::min(low.y, p.y)};
            high = {std::max(high.x, p.x), std::max(high.y, p.y)};
        }
        return std::pair(low, high);
    };
    if (!points.isFloat()) {
        // Integers are compared as they are, since `points[i]` would round large ones to float.
        const Point* const p = points.integers();
        const auto [low, high] = extremes(p[0], p[0], [p](int i) { return p[i]; });
        return around(low, high);
    }
    const float far = std::numeric_limits<float>::infinity();  // so that NaN counts nowhere
    const auto [low, high] = extremes(Point2f(far, far), Point2f(-far, -far), [&](int i) { return points[i]; });
    // Both ends are rounded down to the pixel they lie in: from 1.2 to 3.7 covers pixels 1 to 3, a
    // width of 3.
    const auto pixel = [](Point2f p) { return Point(kxFloor(p.x), kxFloor(p.y)); };
    return around(pixel(low), pixel(high));
}

Rect maskBoundingRect(const Mat& img) {
    KX_Assert(img.depth() <= KX_8S && img.channels() == 1);
    KX_Assert(img.dims <= 2);
    using namespace simd;
    // The first of n bytes that isn't 0, or n.
    const auto firstSet = [](const uchar* p, int n) {
        // Skips blocks of 32 zero bytes, then looks for the exact place byte by byte, which also
        // handles a tail shorter than a block.
        int i = 0;
        while (i <= n - 32 && !any(load<u8x32>(p + i))) i += 32;
        while (i < n && p[i] == 0) i++;
        return i;
    };
    const auto lastSet = [](const uchar* p, int n) {
        while (n >= 32 && !any(load<u8x32>(p + n - 32))) n -= 32;
        while (n > 0 && p[n - 1] == 0) n--;
        return n;
    };
    // `right` is one past the last set column, while `bottom` is the last set row itself.
    int left = img.cols, right = 0, top = -1, bottom = -1;
    for (int y = 0; y < img.rows; y++) {
        const uchar* const row = img.ptr(y);
        const int first = firstSet(row, img.cols);
        if (first == img.cols) continue;
        if (top < 0) top = y;
        bottom = y;
        left = std::min(left, first);
        // Only columns beyond the known right end are searched, and 0 comes back if none is set,
        // so `right` never shrinks. With `right` at 10 and column 14 set last, 5 is added and it
        // becomes 15.
        right += lastSet(row + right, img.cols - right);
    }
    return top < 0 ? Rect() : Rect(left, top, right - left, bottom - top + 1);
}

// ---- Circles ----

namespace {

// Points that define a circle must count as inside it, so the radius gets a margin: 0.0001, that part of the width
// where it is below 1, and for huge ones what doubles lose.
struct Circle {
    Circle() = default;
    Circle(Point2d a, Point2d b) : center((a + b) * 0.5), radius(norm(a - b) / 2) { radius += margin(); }
    Circle(Point2d a, Point2d b, Point2d c) {
        const Point2d u = b - a, w = c - a;
        const double det = u.cross(w), uu = u.dot(u) / 2, ww = w.dot(w) / 2;
        // Coinciding points end here too. The circles of two points already have their margin, so
        // none is added before returning.
        if (det == 0) {  // on a line: the two ends count
            const Circle ends[] = {{a, b}, {a, c}, {b, c}};
            *this = *std::max_element(ends, ends + 3, [](auto& p, auto& q) { return p.radius < q.radius; });
            return;
        }
        // The center is equally far from all three points, which gives two linear equations, u.o =
        // uu and w.o = ww, solved by determinants. For (0, 0), (4, 0), (0, 2): det = 8, uu = 8, ww
        // = 2, and the center is (2, 1).
        const Point2d fromA((uu * w.y - ww * u.y) / det, (u.x * ww - w.x * uu) / det);
        center = a + fromA;
        radius = norm(fromA);
        radius += margin();
    }

    // Radius 0.1 gets 0.00002, 100 gets 0.0001 and 1e12 gets 0.01. Radius 0 gets `single`, without
    // which the strict comparison in `holds` would reject the very point the circle was made from.
    double margin() const { return std::min(2e-4 * radius + single, std::max(1e-4, 1e-14 * radius)); }
    bool holds(Point2d p) const { return norm(p - center) < radius; }
    void put(Point2f& c, float& r) const {
        c = Point2f(center);
        // `single` would become 0 as a float. A circle that was never set has radius 0 and keeps
        // it.
        r = static_cast<float>(radius == single ? 1e-4 : radius);
    }

    static constexpr double single = DBL_MIN;  // the radius around a single place
    Point2d center;
    double radius = 0;
};

// The smallest circle around points 0 to i that has point i on its rim; i must be at least 1. A
// point j left outside must be on the rim as well, so the circle restarts from those two and grows
// by a third point among the earlier ones.
template <class At>
Circle circleThrough(int i, At at) {
    const Point2d p = at(i);
    Circle circle(at(0), p);
    for (int j = 1; j < i; j++) {
        if (circle.holds(at(j))) continue;
        circle = Circle(at(j), p);
        for (int k = 0; k < j; k++)
            if (!circle.holds(at(k))) circle = Circle(p, at(j), at(k));
    }
    return circle;
}

constexpr size_t kMost = 2000;

// Takes a time that may grow with the third power of the number of points, if they come in order.
Circle enclose(const PointList& points, const std::vector<int>& chosen) {
    const auto at = [&](int i) { return points.exact(chosen[i]); };
    const int n = static_cast<int>(chosen.size());
    Circle circle;
    // A single point is passed twice and yields the circle around one place.
    if (n > 0) circle = Circle(at(0), at(std::min(n - 1, 1)));
    for (int i = 2; i < n; i++)
        if (!circle.holds(at(i))) circle = circleThrough(i, at);
    return circle;
}

}  // namespace

template <class P>
void findSecondPoint(const P* points, int i, Point2f& center, float& radius) {
    circleThrough(i, [points](int k) { return Point2d(points[k]); }).put(center, radius);
}
template void findSecondPoint(const Point2f*, int, Point2f&, float&);
template void findSecondPoint(const Point*, int, Point2f&, float&);

void minEnclosingCircle(InputArray array, Point2f& center, float& radius) {
    const PointList points(array.getMat(), __func__, "count >= 0 && (depth == KX_32F || depth == KX_32S)");
    const int n = points.size();
    std::vector<int> chosen;
    Circle circle;
    const auto distanceTo = [&](int i) {  // what isn't finite counts nowhere
        // The -1 never exceeds the initial `distance`, so such a point is not picked as the
        // farthest.
        const double d = norm(points.exact(i) - circle.center);
        return std::isfinite(d) ? d : -1;
    };
    // A circle rests on few points: the farthest one outside joins them until there is none.
    for (;;) {
        int farthest = 0;
        double distance = -1;
        for (int i = 0; i < n; i++) {
            const double d = distanceTo(i);
            if (d > distance) {
                distance = d;
                farthest = i;
            }
        }
        // Without finite points -1 is below the initial radius 0, and the loop ends with the empty
        // circle.
        if (distance < circle.radius) break;
        // Indices stay sorted, so `enclose` meets the points in the order of the input.
        chosen.insert(std::lower_bound(chosen.begin(), chosen.end(), farthest), farthest);
        const Circle next = enclose(points, chosen);
        // The radius must grow strictly, or rounding could keep the loop running; the negated
        // comparison also stops on NaN.
        if (!(next.radius > circle.radius)) break;
        circle = next;
    }
    // Where more points lie on the circle, the first ones define it.
    const double near = circle.radius * (1 - 1e-6) - 4 * circle.margin();
    chosen.clear();
    // Collecting stops at one more than `kMost`, which tells the next step that there are too
    // many, and the circle already found is kept.
    for (int i = 0; i < n && chosen.size() <= kMost; i++)
        if (distanceTo(i) > near) chosen.push_back(i);
    if (!chosen.empty() && chosen.size() <= kMost) circle = enclose(points, chosen);
    circle.put(center, radius);
}

}  // namespace kx
