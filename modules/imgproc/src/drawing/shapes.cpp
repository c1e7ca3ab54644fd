// Rectangles and markers.
#include "imgproc/src/drawing/canvas.hpp"

namespace kx {

namespace {

// Takes two opposite corners in either order, both inside the rectangle. A negative thickness
// fills it.
void drawRectangle(const Mat& img, Point2l a, Point2l b, const Scalar& color, int thickness, int lineType, int shift) {
    KX_AssertIn("rectangle", thickness <= MAX_THICKNESS);
    KX_AssertIn("rectangle", 0 <= shift && shift <= XY_SHIFT);
    const Canvas canvas(img, color, "rectangle");
    lineType = fittingLineType(lineType, img);
    // The first corner comes again at the end, which closes the outline. The convex fill needs
    // each corner once and skips the first entry.
    const Point2l corners[] = {{a.x, b.y}, a, {b.x, a.y}, b, {a.x, b.y}};
    if (thickness >= 0) {
        drawPolyline(canvas, corners, false, thickness, lineType, shift);
    } else if (shift == 0 && lineType < LINE_ANTIALIASED) {
        // Whole rows need no outline. Only those on the canvas are visited: y from -5 to 3 fills
        // rows 0 to 3.
        const int64 last = std::min(std::max(a.y, b.y), canvas.height() - 1);
        for (int64 y = std::max<int64>(std::min(a.y, b.y), 0); y <= last; y++)
            canvas.fill(y, std::min(a.x, b.x), std::max(a.x, b.x));
    } else {
        fillConvexPolygon(canvas, std::span(corners).subspan(1), lineType, shift);
    }
}

}  // namespace

void rectangle(InputOutputArray img, Point pt1, Point pt2, const Scalar& color, int thickness, int lineType,
               int shift) {
    drawRectangle(img.getMat(), pt1, pt2, color, thickness, lineType, shift);
}

void rectangle(InputOutputArray img, Rect rect, const Scalar& color, int thickness, int lineType, int shift) {
    if (rect.width <= 0 || rect.height <= 0) return;
    // The shift is checked later, in drawRectangle. Clamping it here keeps this expression defined
    // until then.
    const int64 pixel = int64(1) << std::clamp(shift, 0, XY_SHIFT);
    const Point2l corner(rect.x, rect.y);
    // A Rect ends before x + width, while the corners are inclusive: x = 5 and width 10 give 5 +
    // 10 - 1 = 14. With shift 4, one pixel is 16 units.
    drawRectangle(img.getMat(), corner, corner + Point2l(rect.width - pixel, rect.height - pixel), color, thickness,
                  lineType, shift);
}

void drawMarker(InputOutputArray img, Point position, const Scalar& color, int markerType, int markerSize,
                int thickness, int lineType) {
    // Arms have this length to either side: sizes 20 and 21 both give 10.
    const int64 s = markerSize / 2;
    // Corners are given in units of `s` around the position, with y pointing down. 64 bits keep
    // the sums from overflowing.
    const auto place = [&](Point p) { return Point(Point2l(position.x + p.x * s, position.y + p.y * s)); };
    // Joins neighbouring corners and closes nothing by itself, so closed shapes repeat their first
    // corner.
    const auto draw = [&](std::initializer_list<Point> corners) {
        for (const Point* p = corners.begin(); p + 1 != corners.end(); p++)
            line(img, place(p[0]), place(p[1]), color, thickness, lineType);
    };
    switch (markerType) {
        // A star is an upright cross with a tilted one over it, so the two share the diagonals.
        case MARKER_TILTED_CROSS:
        case MARKER_STAR:
            if (markerType == MARKER_STAR) {
                draw({{-1, 0}, {1, 0}});
                draw({{0, -1}, {0, 1}});
            }
            draw({{-1, -1}, {1, 1}});
            draw({{1, -1}, {-1, 1}});
            break;
        case MARKER_DIAMOND:
            draw({{0, -1}, {1, 0}, {0, 1}, {-1, 0}, {0, -1}});
            break;
        case MARKER_SQUARE:
            draw({{-1, -1}, {1, -1}, {1, 1}, {-1, 1}, {-1, -1}});
            break;
        case MARKER_TRIANGLE_UP:
            draw({{-1, 1}, {1, 1}, {0, -1}, {-1, 1}});
            break;
        case MARKER_TRIANGLE_DOWN:
            draw({{-1, -1}, {1, -1}, {0, 1}, {-1, -1}});
            break;
        // Any type without a case of its own becomes an upright cross.
        default:
            draw({{-1, 0}, {1, 0}});
            draw({{0, -1}, {0, 1}});
    }
}

}  // namespace kx
