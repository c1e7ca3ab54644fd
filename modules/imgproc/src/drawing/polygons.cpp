// Filled polygons, row by row. Rows above the image are skipped at once.
#include "imgproc/src/drawing/canvas.hpp"

namespace kx {

namespace {

// One of the two sides of a convex polygon on the way down.
struct Side {
    int vertex, direction;
    int64 end;  // the row where its edge ends
    int64 x, slope;
};

Point2l shifted(Point2l p, int by) { return {p.x * (int64(1) << by), p.y * (int64(1) << by)}; }

}  // namespace

void fillConvexPolygon(const Canvas& canvas, std::span<const Point2l> points, int lineType, int shift) {
    const int n = static_cast<int>(points.size()), up = XY_SHIFT - shift;
    const bool smooth = lineType >= LINE_ANTIALIASED;  // then the outline covers the edges
    const auto row = [shift](int64 y) { return (y + (1 << shift >> 1)) >> shift; };

    Point2l last = shifted(points[n - 1], up);
    int64 left = points[0].x, right = left, bottom = points[0].y;
    int top = 0;
    for (int i = 0; i < n; i++) {
        const Point2l p = shifted(points[i], up);
        if (lineType > LINE_8)
            drawSmoothLine(canvas, last, p);
        else if (shift != 0)
            drawFixedPointLine(canvas, last, p);
        else
            drawConnectedLine(canvas, points[i > 0 ? i - 1 : n - 1], points[i], lineType);
        last = p;
        left = std::min(left, points[i].x);
        right = std::max(right, points[i].x);
        bottom = std::max(bottom, points[i].y);
        if (points[i].y < points[top].y) top = i;
    }
    const int64 first = row(points[top].y);
    if (n < 3 || row(right) < 0 || row(bottom) < 0 || row(left) >= canvas.width() || first >= canvas.height()) return;
    const int64 end = std::min(row(bottom), canvas.height() - 1);

    Side sides[] = {{top, 1, first, -kPixel, 0}, {top, n - 1, first, -kPixel, 0}};
    int unvisited = n;  // for a polygon that isn't convex this is where it ends
    for (int64 y = first; y <= std::max(end, first);) {
        if (!smooth || y < end || y == first)
            for (Side& side : sides) {
                if (side.end > y) continue;
                int from;
                do {
                    if (unvisited-- == 0) return;
                    from = side.vertex;
                    side.vertex = (from + side.direction) % n;
                    side.end = row(points[side.vertex].y);
                } while (side.end <= y);
                const int64 x = shifted(points[from], up).x, rows = side.end - y;
                side.slope = (2 * (shifted(points[side.vertex], up).x - x) + rows) / (2 * rows);
                side.x = x;
            }
        int64 next = y + 1;
        if (y >= 0) {
            const auto [a, b] = std::minmax(sides[0].x, sides[1].x);
            canvas.fill(y, (a + (smooth ? kPixel - 1 : kHalfPixel)) >> XY_SHIFT,
                        (b + (smooth ? 0 : kHalfPixel)) >> XY_SHIFT);
        } else {
            next = std::max(next, std::min({sides[0].end, sides[1].end, end, int64(0)}));
        }
        for (Side& side : sides) side.x += side.slope * (next - y);
        y = next;
    }
}

void PolygonFill::add(std::span<const Point2l> points, int shift, Point offset) {
    if (points.empty()) return;
    const auto place = [&](Point2l p) {  // y in rows
        p = p + Point2l(offset);
        return Point2l(p.x * (int64(1) << (XY_SHIFT - shift)), (p.y + (1 << shift >> 1)) >> shift);
    };
    Point2l from = place(points.back());
    for (const Point2l& point : points) {
        const Point2l to = place(point);
        const auto column = [](int64 x) { return (x + kHalfPixel) >> XY_SHIFT; };
        if (lineType_ < LINE_ANTIALIASED)
            drawConnectedLine(canvas_, {column(from.x), from.y}, {column(to.x), to.y}, lineType_);
        else
            drawSmoothLine(canvas_, {from.x, from.y * kPixel}, {to.x, to.y * kPixel});
        if (from.y != to.y) {
            const auto [top, bottom] = from.y < to.y ? std::pair(from, to) : std::pair(to, from);
            edges_.push_back({top.y, bottom.y, top.x, (to.x - from.x) / (to.y - from.y)});
        }
        from = to;
    }
}

void PolygonFill::fill() {
    std::sort(edges_.begin(), edges_.end(), [](const Edge& a, const Edge& b) { return a.top < b.top; });
    std::vector<Edge> active;  // that cross the row, from left to right
    size_t waiting = 0;
    for (int64 y = edges_.empty() ? 0 : edges_[0].top; y < canvas_.height();) {
        std::erase_if(active, [y](const Edge& e) { return e.bottom <= y; });
        for (; waiting < edges_.size() && edges_[waiting].top == y; waiting++) active.push_back(edges_[waiting]);
        if (active.empty()) {
            if (waiting == edges_.size()) break;
            y = edges_[waiting].top;
            continue;
        }
        int64 next = y + 1;
        if (y >= 0) {
            for (size_t i = 1; i < active.size(); i++)  // mostly in order already
                for (size_t k = i; k > 0 && active[k].x < active[k - 1].x; k--) std::swap(active[k], active[k - 1]);
            for (size_t i = 0; i + 1 < active.size(); i += 2)
                canvas_.fill(y, (active[i].x + kPixel - 1) >> XY_SHIFT, active[i + 1].x >> XY_SHIFT);
        } else {
            next = waiting < edges_.size() ? std::min<int64>(edges_[waiting].top, 0) : 0;
            for (const Edge& e : active) next = std::min(next, e.bottom);
        }
        for (Edge& e : active) e.x += e.slope * (next - y);
        y = next;
    }
}

// ---- Polygons of callers ----

void fillConvexPoly(InputOutputArray _img, const Point* pts, int npts, const Scalar& color, int lineType, int shift) {
    const Mat img = _img.getMat();
    if (!pts || npts <= 0) return;
    KX_Assert(0 <= shift && shift <= XY_SHIFT);
    fillConvexPolygon(Canvas(img, color), widened(pts, npts), fittingLineType(lineType, img), shift);
}

void fillConvexPoly(InputOutputArray img, InputArray _points, const Scalar& color, int lineType, int shift) {
    const Mat points = _points.getMat();
    KX_Assert(points.checkVector(2, KX_32S) >= 0);
    fillConvexPoly(img, points.ptr<Point>(), points.checkVector(2, KX_32S), color, lineType, shift);
}

void fillPoly(InputOutputArray _img, const Point* const* pts, const int* npts, int ncontours, const Scalar& color,
              int lineType, int shift, Point offset) {
    const Mat img = _img.getMat();
    KX_Check(areGiven(pts, npts, ncontours) && 0 <= shift && shift <= XY_SHIFT,
             "pts && npts && ncontours >= 0 && 0 <= shift && shift <= XY_SHIFT");
    const Canvas canvas(img, color);
    PolygonFill polygons(canvas, fittingLineType(lineType, img));
    for (int i = 0; i < ncontours; i++) polygons.add(widened(pts[i], npts[i]), shift, offset);
    polygons.fill();
}

void fillPoly(InputOutputArray img, InputArrayOfArrays _pts, const Scalar& color, int lineType, int shift,
              Point offset) {
    std::vector<Mat> lists;
    _pts.getMatVector(lists);
    std::vector<const Point*> pts;
    std::vector<int> npts;
    for (const Mat& list : lists) {
        npts.push_back(countPoints(list, __func__));
        pts.push_back(list.ptr<Point>());
    }
    if (!lists.empty())
        fillPoly(img, pts.data(), npts.data(), static_cast<int>(pts.size()), color, lineType, shift, offset);
}

}  // namespace kx
