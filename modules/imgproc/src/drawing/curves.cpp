// Circles and ellipses.
#include <cmath>

#include "core/src/numbers/elementary.hpp"
#include "imgproc/src/drawing/canvas.hpp"
#include "kestrix2/core/saturate.hpp"

namespace kx {

namespace {

// Sines of whole degrees, and exact where the sine is a half or whole.
struct Sines {
    // Sums 14 terms of the Taylor series in double. For angles up to 90 degrees the rest is far
    // below the precision of a float, so the final rounding gives exactly 0.5f for 30.
    constexpr Sines() {
        for (int i = 0; i <= 90; i++) {
            const double a = i * 3.14159265358979323846 / 180;
            double sum = 0, term = a;
            for (int k = 2; k < 30; k += 2) {
                sum += term;
                term *= -a * a / (k * (k + 1));
            }
            value[i] = static_cast<float>(sum);
        }
    }
    // Folds the angle into the first quarter: 120 reads entry 60, and 270 becomes -sin(90). Below
    // -360 the remainder could be negative, and the index with it.
    constexpr float sin(int degrees) const {  // from -360 on
        degrees = (degrees + 360) % 360;
        if (degrees > 180) return -sin(degrees - 180);
        return value[degrees <= 90 ? degrees : 180 - degrees];
    }
    constexpr float cos(int degrees) const { return sin(degrees + 90); }

    float value[91] = {};
};
constexpr Sines sines;
static_assert(sines.sin(30) == 0.5f && sines.sin(90) == 1 && sines.cos(270) == 0 && sines.cos(180) == -1);

// The smallest multiple of 360 that isn't less.
constexpr int64 wholeTurns(int64 degrees) { return degrees > 0 ? (degrees + 359) / 360 * 360 : 0; }

int64 floorOfRoot(int64 v) {
    if (v < 0) return -1;
    // A double has 53 bits, so the root of a larger value may be off; the loops move it to the
    // exact whole number.
    int64 root = static_cast<int64>(std::sqrt(static_cast<double>(v)));
    while (root * root > v) root--;
    while ((root + 1) * (root + 1) <= v) root++;
    return root;
}

// The table has whole degrees; what isn't finite counts as one, too.
math::SinCos directionOf(double angle) {
    const int whole = kxRound(angle);
    // A whole angle has no rest and takes the table: 390 reads 30. With 30.25 the rest is 0.25 and
    // the sine is computed. NaN fails both comparisons, and a rest above a half means that the
    // angle didn't fit an int.
    const double rest = std::abs(angle - whole);
    if (rest > 0 && rest <= 0.5) return math::sincos(angle * (M_PI / 180));
    return {sines.sin(whole % 360), sines.cos(whole % 360)};
}

void findCorners(Point2d center, Size2d axes, double angle, int arcStart, int arcEnd, int delta,
                 std::vector<Point2d>& pts) {
    int64 start = std::min(arcStart, arcEnd), end = std::max(arcStart, arcEnd);
    // Shifts the arc by whole turns until its end lies in 0 to 360: 400 to 500 becomes 40 to 140,
    // while -90 to 45 goes forward and back by 360. An arc of at most one turn then starts no
    // lower than -360, as the table needs.
    const int64 forward = wholeTurns(-start);
    const int64 back = wholeTurns(end + forward - 360);
    start += forward - back;
    end += forward - back;
    if (end - start > 360) {
        start = 0;
        end = 360;
    }

    const auto [sine, cosine] = directionOf(angle);
    pts.clear();
    // The last step is cut to `end`, so that this is a corner even if `delta` doesn't divide the
    // arc: 0 to 100 by 30 gives 0, 30, 60, 90, 100. With 0 for `delta` an arc would never be
    // finished.
    for (int64 i = start; i < end + delta; i += delta) {
        const int a = static_cast<int>(std::min(i, end));
        const double x = axes.width * sines.cos(a), y = axes.height * sines.sin(a);
        pts.emplace_back(std::fma(-y, sine, std::fma(x, cosine, center.x)),
                         std::fma(y, cosine, std::fma(x, sine, center.y)));
    }
    if (pts.size() == 1) pts.push_back(pts[0]);
}

}  // namespace

void ellipse2Poly(Point2d center, Size2d axes, int angle, int arcStart, int arcEnd, int delta,
                  std::vector<Point2d>& pts) {
    KX_Assert(delta > 0);
    findCorners(center, axes, angle, arcStart, arcEnd, delta, pts);
}

void ellipse2Poly(Point center, Size axes, int angle, int arcStart, int arcEnd, int delta, std::vector<Point>& pts) {
    std::vector<Point2d> exact;
    ellipse2Poly(Point2d(center), Size2d(axes), angle, arcStart, arcEnd, delta, exact);
    pts.assign(exact.begin(), exact.end());  // rounded
    pts.erase(std::unique(pts.begin(), pts.end()), pts.end());
    if (pts.size() == 1) pts.push_back(pts[0]);
}

void drawEllipse(const Canvas& canvas, Point2l center, Size2l axes, double angle, int arcStart, int arcEnd,
                 int thickness, int lineType, int delta) {
    axes = {std::abs(axes.width), std::abs(axes.height)};
    const int64 longest = nearestPixel(std::max(axes.width, axes.height));
    // Larger ellipses get more corners: a longest axis of 12 pixels takes 18 degrees, so a full
    // turn has 20 sides.
    if (delta == 0)
        delta = longest < 3 ? (lineType < LINE_ANTIALIASED ? 90 : 45) : longest < 10 ? 30 : longest < 15 ? 18 : 5;
    std::vector<Point2d> exact;
    findCorners(Point2d(center), Size2d(axes), angle, arcStart, arcEnd, delta, exact);
    std::vector<Point2l> points;
    for (const Point2d& p : exact) {
        const Point2l q(static_cast<int64>(std::rint(p.x)), static_cast<int64>(std::rint(p.y)));
        if (points.empty() || q != points.back()) points.push_back(q);
    }
    // `drawPolyline` goes from one point to the next and would draw nothing for a lone one.
    if (points.size() == 1) points.push_back(points[0]);

    if (thickness >= 0) {
        drawPolyline(canvas, points, true, thickness, lineType, XY_SHIFT);
    } else if (int64(arcEnd) - arcStart >= 360) {
        fillConvexPolygon(canvas, points, lineType, XY_SHIFT);
    } else if (arcStart != arcEnd) {
        // With the center as a corner the arc becomes a slice. Beyond 180 degrees it has a notch
        // there, so it isn't convex.
        points.push_back(center);
        PolygonFill sector(canvas, lineType);
        sector.add(points, XY_SHIFT);
        sector.fill();
    }
}

// The pixels of the midpoint method, row by row: the one farthest to the side of row r is at floor(sqrt(R^2 - r^2)). An
// outline goes on from there to the column where the next row ends.
void drawCircle(const Canvas& canvas, Point2l center, int64 radius, bool filled) {
    if (radius < 0) return;
    const int64 first = std::max<int64>(center.y - radius, 0);
    const int64 last = std::min(center.y + radius, canvas.height() - 1);
    if (center.x - radius >= canvas.width() || center.x + radius < 0) return;
    const int64 square = radius * radius;
    for (int64 y = first; y <= last; y++) {
        const int64 r = std::abs(y - center.y), end = floorOfRoot(square - r * r);
        if (filled) {
            canvas.fill(y, center.x - end, center.x + end);
        } else {
            // With radius 5, row 4 ends at 3 and row 5 at 0, so columns 1 to 3 are drawn. Rows 1
            // and 2 both end at 4; there the minimum keeps one pixel instead of an empty run. Past
            // the last row the root is -1, which makes `begin` 0.
            const int64 begin = std::min(end, floorOfRoot(square - (r + 1) * (r + 1)) + 1);
            canvas.fill(y, center.x - end, center.x - begin);
            canvas.fill(y, center.x + begin, center.x + end);
        }
    }
}

void circle(InputOutputArray _img, Point center, int radius, const Scalar& color, int thickness, int lineType,
            int shift) {
    const Mat img = _img.getMat();
    KX_Assert(radius >= 0 && thickness <= MAX_THICKNESS && 0 <= shift && shift <= XY_SHIFT);
    lineType = fittingLineType(lineType, img);
    // Canvas keeps a reference to `img`, which therefore has to outlive it.
    const Canvas canvas(img, color);
    // `drawCircle` knows neither thick lines nor fractions of a pixel; the other cases become
    // polygons.
    if (thickness <= 1 && lineType == LINE_8 && shift == 0) {
        drawCircle(canvas, center, radius, thickness < 0);
        return;
    }
    const int64 r = toFixed(radius, shift);
    drawEllipse(canvas, toFixed(center, shift), {r, r}, 0, 0, 360, thickness, lineType);
}

// The arc's ends are rounded to whole degrees, while `angle` keeps its fraction.
void ellipse(InputOutputArray _img, Point center, Size axes, double angle, double startAngle, double endAngle,
             const Scalar& color, int thickness, int lineType, int shift) {
    const Mat img = _img.getMat();
    KX_Assert(axes.width >= 0 && axes.height >= 0 && thickness <= MAX_THICKNESS && 0 <= shift && shift <= XY_SHIFT);
    drawEllipse(Canvas(img, color), toFixed(center, shift), {toFixed(axes.width, shift), toFixed(axes.height, shift)},
                angle, kxRound(startAngle), kxRound(endAngle), thickness, fittingLineType(lineType, img));
}

void ellipse(InputOutputArray _img, const RotatedRect& box, const Scalar& color, int thickness, int lineType) {
    const Mat img = _img.getMat();
    KX_Assert(box.size.width >= 0 && box.size.height >= 0 && thickness <= MAX_THICKNESS);
    // In units of 1/65536 of the whole, in single precision: the part beyond the nearest whole number for itself.
    const auto fixed = [](float v, int64 unit) {
        const int whole = kxRound(v);
        // With `kPixel`, 100.25 gives 100 * 65536 + 16384. Sizes come with half the unit, since a
        // box has full widths and `drawEllipse` takes distances from the center.
        return whole * unit + kxRound((v - static_cast<float>(whole)) * static_cast<float>(unit));
    };
    drawEllipse(Canvas(img, color), {fixed(box.center.x, kPixel), fixed(box.center.y, kPixel)},
                {fixed(box.size.width, kHalfPixel), fixed(box.size.height, kHalfPixel)}, box.angle, 0, 360, thickness,
                fittingLineType(lineType, img));
}

}  // namespace kx
