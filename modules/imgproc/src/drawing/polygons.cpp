// Filled polygons, row by row. Rows above the image are skipped at once.
#include "imgproc/src/drawing/canvas.hpp"

namespace kx {

namespace {

// One of the two sides of a convex polygon on the way down.
struct Side {
    // `direction` is 1 or n - 1, which is a step back modulo n, so the next index never turns
    // negative.
    int vertex, direction;
    int64 end;  // the row where its edge ends
    // Both in fixed point, kPixel to a pixel: `x` is where the side crosses the current row,
    // `slope` what it gains per row.
    int64 x, slope;
};

}  // namespace

// Draws the outline first, then fills between two sides that walk down from the topmost point in
// opposite directions around the polygon. It needs at least one point, since the last one is read
// at once.
void fillConvexPolygon(const Canvas& canvas, std::span<const Point2l> points, int lineType, int shift) {
    const int n = static_cast<int>(points.size());
    const bool smooth = lineType >= LINE_ANTIALIASED;  // then the outline covers the edges
    // Rounds to the nearest row, halves down the image: with shift 4, y = 24 means row 1.5 and
    // gives (24 + 8) >> 4 = 2.
    const auto row = [shift](int64 y) { return (y + (1 << shift >> 1)) >> shift; };

    Point2l last = toFixed(points[n - 1], shift);
    int64 left = points[0].x, right = left, bottom = points[0].y;
    int top = 0;
    for (int i = 0; i < n; i++) {
        const Point2l p = toFixed(points[i], shift);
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
    if (smooth && left == right && points[top].y == bottom) canvas.put(row(left), first);  // has no outline
    // Fewer than three points enclose nothing, and their outline is drawn by now.
    if (n < 3 || row(right) < 0 || row(bottom) < 0 || row(left) >= canvas.width() || first >= canvas.height()) return;
    const int64 end = std::min(row(bottom), canvas.height() - 1);

    // Both sides start on an edge that ends in the first row, so the first pass of the loop
    // replaces it by a real one.
    Side sides[] = {{top, 1, first, -kPixel, 0}, {top, n - 1, first, -kPixel, 0}};
    // Both sides take their edges from this count. Without a smooth outline it also runs out in
    // the bottom row, where no edge leads further down; the outline has drawn that row.
    int unvisited = n;  // for a polygon that isn't convex this is where it ends
    for (int64 y = first; y <= std::max(end, first);) {
        // Under a smooth outline the bottom row keeps the edges it has. Looking for new ones there
        // would use up the count and return before the row is filled.
        if (!smooth || y < row(bottom) || y == first)
            for (Side& side : sides) {
                if (side.end > y) continue;
                int from;
                // Passes over edges that end in this row or above it, such as a level top.
                // Afterwards side.end > y, so `rows` is at least 1 and can be divided by.
                do {
                    if (unvisited-- == 0) return;
                    from = side.vertex;
                    side.vertex = (from + side.direction) % n;
                    side.end = row(points[side.vertex].y);
                } while (side.end <= y);
                const int64 x = toFixed(points[from].x, shift), rows = side.end - y;
                // Adding `rows` before dividing by twice as much rounds a positive quotient to the
                // nearest: 7 over 2 rows gives (14 + 2) / 4 = 4.
                side.slope = (2 * (toFixed(points[side.vertex].x, shift) - x) + rows) / (2 * rows);
                side.x = x;
            }
        int64 next = y + 1;
        if (y >= 0) {
            const auto [a, b] = std::minmax(sides[0].x, sides[1].x);
            // Smooth outlines cover the pixels that are cut, so the span shrinks to whole ones:
            // 2.25 to 5.75 fills 3 to 5. A thin one may turn around, as 2.25 to 2.75 gives 3 to 2.
            // Otherwise both ends go to the nearest pixel.
            canvas.fill(y, (a + (smooth ? kPixel - 1 : kHalfPixel)) >> XY_SHIFT,
                        (b + (smooth ? 0 : kHalfPixel)) >> XY_SHIFT);
        } else {
            // The jump stops where an edge ends, because the slope changes there: from row -100,
            // with sides that end at -40 and 30, it goes to -40.
            next = std::max(next, std::min({sides[0].end, sides[1].end, end, int64(0)}));
        }
        for (Side& side : sides)
            side.x +=
                wayAfter(next - y, side.slope, toFixed(points[side.vertex].x, shift) - side.x, (side.end - y) * kPixel);
        y = next;
    }
}

// Draws the outline of one contour at once and only collects its edges. The inside appears with
// fill(), after all contours are added.
void PolygonFill::add(std::span<const Point2l> points, int shift, Point offset) {
    if (points.empty()) return;
    const bool smooth = lineType_ >= LINE_ANTIALIASED;
    // The first row at or below y. An edge takes the rows from its top up to, but without, its
    // bottom: 2.5 to 5 gives rows 3 and 4. A corner that two edges share on the way down thus
    // counts once.
    const auto rowFrom = [](int64 y) { return (y + kPixel - 1) >> XY_SHIFT; };
    const auto place = [&](Point2l p) {  // only smooth outlines have corners between the rows
        const auto [x, y] = toFixed({p.x + offset.x, p.y + offset.y}, shift);
        return Point2l(x, smooth ? y : nearestPixel(y) * kPixel);
    };
    // Starting from the last point makes the closing edge the first one.
    Point2l from = place(points.back());
    if (smooth && isDot(points)) canvas_.put(nearestPixel(from.x), nearestPixel(from.y));
    for (const Point2l& point : points) {
        const Point2l to = place(point);
        if (smooth)
            drawSmoothLine(canvas_, from, to);
        else
            drawConnectedLine(canvas_, nearestPixel(from), nearestPixel(to), lineType_);
        const auto [top, bottom] = from.y < to.y ? std::pair(from, to) : std::pair(to, from);
        const int64 first = rowFrom(top.y), end = rowFrom(bottom.y);
        // Level edges cross no row and drop out here, so d.y is positive below. Edges beside the
        // image have to stay, as fill() pairs up crossings.
        if (first < end && end > 0 && first < canvas_.height()) {
            const Point2l d = bottom - top;
            // 128 bits, because the product of two fixed-point lengths may not fit into 64.
            const auto wayDown = [d](int64 y) { return static_cast<int64>(static_cast<__int128>(d.x) * y / d.y); };
            // An edge lower than one pixel moves by its own width at most, not by what its slope
            // would give over a whole row.
            const int64 slope = wayDown(std::min(kPixel, d.y)), above = std::max<int64>(-first, 0);
            // First to the centre of row `first`, then past the rows above the image: an edge from
            // row -10 on is stored with top 0, its x moved on by 10 rows.
            const int64 x = top.x + wayDown(first * kPixel - top.y) + wayAfter(above, slope, d.x, d.y);
            edges_.push_back({first + above, end, x, slope});
        }
        from = to;
    }
}

// As a rule, few edges cross between two rows.
void PolygonFill::restoreOrder(std::vector<Edge>& edges) {
    // An insertion sort, which costs one step per edge plus one swap per crossing.
    size_t crossings = 0;
    for (size_t i = 1; i < edges.size(); i++)
        for (size_t k = i; k > 0 && edges[k].x < edges[k - 1].x; k--) {
            std::swap(edges[k], edges[k - 1]);
            // With 10 edges the 81st swap gives up and sorts everything, so that rows with very
            // many crossings don't take quadratic time.
            if (++crossings > 8 * edges.size()) return std::sort(edges.begin(), edges.end());
        }
}

void PolygonFill::fill() {
    // Within the same top row the edges are in order already, as the merge below requires.
    std::sort(edges_.begin(), edges_.end(),
              [](const Edge& a, const Edge& b) { return a.top != b.top ? a.top < b.top : a < b; });
    std::vector<Edge> active, merged;  // that cross the row, from left to right
    auto waiting = edges_.begin();
    for (int64 y = 0; y < canvas_.height(); y++) {
        std::erase_if(active, [y](const Edge& e) { return e.bottom <= y; });
        if (active.empty()) {
            if (waiting == edges_.end()) break;
            // Skips rows that no edge crosses. Tops are never above the image, because add() has
            // moved them to row 0.
            y = waiting->top;
        }
        const auto begin = waiting;
        while (waiting != edges_.end() && waiting->top == y) ++waiting;
        if (waiting != begin) {
            merged.resize(active.size() + (waiting - begin));
            std::merge(active.begin(), active.end(), begin, waiting, merged.begin());
            active.swap(merged);
        }
        // Inside is between the first and second crossing, the third and fourth, and so on, so a
        // contour within another leaves a hole.
        for (size_t i = 0; i + 1 < active.size(); i += 2)
            canvas_.fill(y, (active[i].x + kPixel - 1) >> XY_SHIFT, active[i + 1].x >> XY_SHIFT);
        for (Edge& e : active) e.x += e.slope;
        // The next row's merge and pairs rely on this order.
        restoreOrder(active);
    }
}

// ---- Polygons of callers ----

void fillConvexPoly(InputOutputArray _img, const Point* pts, int npts, const Scalar& color, int lineType, int shift) {
    const Mat img = _img.getMat();
    if (!pts || npts <= 0) return;
    KX_Assert(0 <= shift && shift <= XY_SHIFT);
    lineType = fittingLineType(lineType, img);
    std::vector<Point2l> points = widened(pts, npts);
    if (lineType >= LINE_ANTIALIASED) removeRepeats(points);
    fillConvexPolygon(Canvas(img, color), points, lineType, shift);
}

void fillConvexPoly(InputOutputArray img, InputArray _points, const Scalar& color, int lineType, int shift) {
    Mat points = _points.getMat();
    if (points.empty()) return;
    // The other overload reads the points as one array, which rows with gaps between them are not.
    if (!points.isContinuous()) points = points.clone();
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
    // All contours go into one fill, so that they cut holes into each other; filled one by one,
    // they would just cover each other.
    for (int i = 0; i < ncontours; i++) {
        std::vector<Point2l> points = widened(pts[i], npts[i]);
        removeRepeats(points);
        polygons.add(points, shift, offset);
    }
    polygons.fill();
}

void fillPoly(InputOutputArray img, InputArrayOfArrays _pts, const Scalar& color, int lineType, int shift,
              Point offset) {
    const PointLists lists(_pts);
    std::vector<Mat> mats;  // keep what the pointers lead to
    std::vector<const Point*> pts;
    std::vector<int> npts;
    for (int i = 0; i < lists.size(); i++) {
        mats.push_back(lists[i]);
        npts.push_back(countPoints(mats[i], __func__));
        pts.push_back(mats[i].ptr<Point>());
    }
    if (!pts.empty())
        fillPoly(img, pts.data(), npts.data(), static_cast<int>(pts.size()), color, lineType, shift, offset);
}

}  // namespace kx
