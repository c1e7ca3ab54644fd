// Contours, alone or with what lies inside of them.
#include <climits>

#include "imgproc/src/drawing/canvas.hpp"

namespace kx {

// Collects the contours to draw by walking the hierarchy with an explicit stack, checks them all,
// and only then changes pixels. Without a hierarchy, each contour links to the one after it.
// Outlines go straight to the canvas, one polyline each; with a negative thickness all contours go
// into one PolygonFill first, so that nested ones can leave holes.
void drawContours(InputOutputArray _image, InputArrayOfArrays _contours, int contourIdx, const Scalar& color,
                  int thickness, int lineType, InputArray _hierarchy, int maxLevel, Point offset) {
    const Mat image = _image.getMat(), hierarchy = _hierarchy.getMat();
    const PointLists contours(_contours);
    const int count = contours.size();
    if (count == 0) return;
    const bool single = contourIdx >= 0, nested = !hierarchy.empty() && maxLevel != 0;
    KX_Check(contourIdx < count, "0 <= contourIdx && contourIdx < (int)last");
    KX_Check(!nested || (static_cast<int>(hierarchy.total()) == count && hierarchy.type() == KX_32SC4),
             "hierarchy.total() == ncontours && hierarchy.type() == KX_32SC4");
    KX_AssertIn("kxDrawContours", thickness <= MAX_THICKNESS);

    // The contours to draw, each followed by those inside of it. A level above 0 counts the first one's, one below 0
    // only what is inside.
    const int64 level = single ? -int64(maxLevel) : maxLevel, deepest = level >= 0 ? level - 1 : -level;
    // `link` indexes the entries as one flat run of ints, which needs rows without gaps.
    const Mat links = hierarchy.isContinuous() ? hierarchy : hierarchy.clone();
    enum { Next = 0, FirstChild = 2 };
    const auto link = [&](int i, int which) {
        if (!nested) return which == Next && i + 1 < count ? i + 1 : -1;
        // Four ints belong to each contour; an index out of range, such as -1, ends the chain.
        const int to = links.ptr<int>()[i * ptrdiff_t(4) + which];
        return to >= 0 && to < count ? to : -1;
    };
    struct Place {
        int contour;
        int64 depth;
    };
    std::vector<Place> waiting = {{single ? contourIdx : 0, 0}};
    std::vector<bool> visited(count);
    std::vector<Mat> chosen;
    while (!waiting.empty()) {
        const auto [i, depth] = waiting.back();
        waiting.pop_back();
        if (i < 0) continue;
        // A loop in the links would otherwise keep the walk going forever.
        KX_Require(!visited[i], Error::BadArgument, "The hierarchy leads to a contour twice");
        visited[i] = true;
        chosen.push_back(contours[i]);
        // The sibling is pushed before the child, so the child is popped first and what lies
        // inside a contour comes ahead of its neighbor. Siblings of the start follow only without
        // a `contourIdx` and with a positive level.
        if (depth > 0 || (!single && level > 0)) waiting.push_back({link(i, Next), depth});
        if (nested && depth < deepest) waiting.push_back({link(i, FirstChild), depth + 1});
    }
    for (const Mat& contour : chosen) {
        KX_CheckIn("kxDrawContours", !contour.empty(), "reader.ptr != NULL");
        KX_Check(contour.checkVector(2, KX_32S) > 0, "npoints > 0");
    }

    const Canvas canvas(image, color);
    lineType = fittingLineType(lineType, image);
    PolygonFill polygons(canvas, lineType);
    for (const Mat& contour : chosen) {
        std::vector<Point2l> points = widened(contour.ptr<Point>(), contour.checkVector(2, KX_32S));
        for (Point2l& p : points) p = p + Point2l(offset);
        closeContour(points);
        if (thickness >= 0)
            drawPolyline(canvas, points, false, thickness, lineType, 0);
        else
            polygons.add(points, 0);
    }
    polygons.fill();
}

}  // namespace kx
