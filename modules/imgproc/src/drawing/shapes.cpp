// Shapes of straight lines.
#include <cmath>

#include "imgproc/src/drawing/canvas.hpp"
#include "kestrix2/core/saturate.hpp"

namespace kx {

void line(InputOutputArray _img, Point pt1, Point pt2, const Scalar& color, int thickness, int lineType, int shift) {
    const Mat img = _img.getMat();
    KX_Assert(0 < thickness && thickness <= MAX_THICKNESS);
    KX_Assert(0 <= shift && shift <= XY_SHIFT);
    drawStroke(Canvas(img, color), pt1, pt2, thickness, fittingLineType(lineType, img), CapAtStart | CapAtEnd, shift);
}

void arrowedLine(InputOutputArray img, Point pt1, Point pt2, const Scalar& color, int thickness, int lineType,
                 int shift, double tipLength) {
    line(img, pt1, pt2, color, thickness, lineType, shift);
    // The tip's ends are the way back, turned by 45 degrees to either side.
    const double scale = tipLength * M_SQRT1_2, dx = double(pt1.x) - pt2.x, dy = double(pt1.y) - pt2.y;
    for (const int side : {1, -1}) {
        const Point end(kxRound(pt2.x + scale * (dx - side * dy)), kxRound(pt2.y + scale * (dy + side * dx)));
        line(img, end, pt2, color, thickness, lineType, shift);
    }
}

namespace {

void drawRectangle(const Mat& img, Point2l a, Point2l b, const Scalar& color, int thickness, int lineType, int shift) {
    KX_RequireIn("rectangle", thickness <= MAX_THICKNESS, Error::AssertionFailed, "thickness <= MAX_THICKNESS");
    KX_RequireIn("rectangle", 0 <= shift && shift <= XY_SHIFT, Error::AssertionFailed,
                 "0 <= shift && shift <= XY_SHIFT");
    const Canvas canvas(img, color);
    lineType = fittingLineType(lineType, img);
    const Point2l corners[] = {a, {b.x, a.y}, b, {a.x, b.y}};
    if (thickness >= 0) {
        drawPolyline(canvas, corners, true, thickness, lineType, shift);
    } else if (shift == 0 && lineType < LINE_ANTIALIASED) {
        const int64 last = std::min(std::max(a.y, b.y), canvas.height() - 1);
        for (int64 y = std::max<int64>(std::min(a.y, b.y), 0); y <= last; y++)
            canvas.fill(y, std::min(a.x, b.x), std::max(a.x, b.x));
    } else {
        fillConvexPolygon(canvas, corners, lineType, shift);
    }
}

}  // namespace

void rectangle(InputOutputArray img, Point pt1, Point pt2, const Scalar& color, int thickness, int lineType,
               int shift) {
    drawRectangle(img.getMat(), pt1, pt2, color, thickness, lineType, shift);
}

void rectangle(InputOutputArray img, Rect rect, const Scalar& color, int thickness, int lineType, int shift) {
    if (rect.width <= 0 || rect.height <= 0) return;
    const int64 pixel = int64(1) << std::clamp(shift, 0, XY_SHIFT);
    const Point2l corner(rect.x, rect.y);
    drawRectangle(img.getMat(), corner, corner + Point2l(rect.width - pixel, rect.height - pixel), color, thickness,
                  lineType, shift);
}

void drawMarker(InputOutputArray img, Point position, const Scalar& color, int markerType, int markerSize,
                int thickness, int lineType) {
    const int64 s = markerSize / 2;
    const auto place = [&](Point p) { return Point(Point2l(position.x + p.x * s, position.y + p.y * s)); };
    const auto draw = [&](std::initializer_list<Point> corners) {
        for (const Point* p = corners.begin(); p + 1 != corners.end(); p++)
            line(img, place(p[0]), place(p[1]), color, thickness, lineType);
    };
    switch (markerType) {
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
        default:
            draw({{-1, 0}, {1, 0}});
            draw({{0, -1}, {0, 1}});
    }
}

void polylines(InputOutputArray _img, const Point* const* pts, const int* npts, int ncontours, bool isClosed,
               const Scalar& color, int thickness, int lineType, int shift) {
    const Mat img = _img.getMat();
    KX_Check(areGiven(pts, npts, ncontours) && 0 <= thickness && thickness <= MAX_THICKNESS && 0 <= shift &&
                 shift <= XY_SHIFT,
             "pts && npts && ncontours >= 0 && 0 <= thickness && thickness <= MAX_THICKNESS && 0 <= shift && "
             "shift <= XY_SHIFT");
    const Canvas canvas(img, color);
    for (int i = 0; i < ncontours; i++)
        drawPolyline(canvas, widened(pts[i], npts[i]), isClosed, thickness, fittingLineType(lineType, img), shift);
}

void polylines(InputOutputArray img, InputArrayOfArrays _pts, bool isClosed, const Scalar& color, int thickness,
               int lineType, int shift) {
    std::vector<Mat> lists;
    if (holdsArrays(_pts))
        _pts.getMatVector(lists);
    else
        lists.push_back(_pts.getMat());
    std::vector<const Point*> pts;
    std::vector<int> npts;
    for (const Mat& list : lists) {
        npts.push_back(countPoints(list, __func__));
        pts.push_back(list.ptr<Point>());
    }
    if (!lists.empty())
        polylines(img, pts.data(), npts.data(), static_cast<int>(pts.size()), isClosed, color, thickness, lineType,
                  shift);
}

}  // namespace kx
