// Lines: clipping them, walking along them, and drawing them.
#include <algorithm>
#include <cfloat>
#include <climits>
#include <cmath>
#include <cstdlib>
#include <tuple>

#include "imgproc/src/drawing/canvas.hpp"
#include "kestrix2/core/saturate.hpp"

namespace kx {

bool clipLine(Size2l size, Point2l& pt1, Point2l& pt2) {
    if (size.width <= 0 || size.height <= 0) return false;
    const int64 right = size.width - 1, bottom = size.height - 1;
    enum { Left = 1, Right = 2, Above = 4, Below = 8 };
    const auto sides = [&](Point2l p) {
        return (p.x < 0 ? Left : 0) | (p.x > right ? Right : 0) | (p.y < 0 ? Above : 0) | (p.y > bottom ? Below : 0);
    };
    // How far to go sideways for a distance along the other axis.
    const auto share = [](int64 side, int64 distance, int64 length) {
        return static_cast<int64>(double(side) * double(distance) / double(length));
    };
    const auto toRow = [&](Point2l& p, Point2l other, int& outside) {
        const int64 y = outside & Above ? 0 : bottom;
        p = {p.x + share(other.x - p.x, y - p.y, other.y - p.y), y};
        outside = sides(p) & (Left | Right);
    };
    const auto toColumn = [&](Point2l& p, Point2l other, int& outside) {
        const int64 x = outside == Left ? 0 : right;
        p = {x, p.y + share(other.y - p.y, x - p.x, other.x - p.x)};
        outside = 0;
    };
    int outside1 = sides(pt1), outside2 = sides(pt2);
    if (outside1 & outside2) return false;
    if (outside1 & (Above | Below)) toRow(pt1, pt2, outside1);
    if (outside2 & (Above | Below)) toRow(pt2, pt1, outside2);
    if (outside1 & outside2) return false;
    if (outside1) toColumn(pt1, pt2, outside1);
    if (outside2) toColumn(pt2, pt1, outside2);
    return true;
}

bool clipLine(Size size, Point& pt1, Point& pt2) {
    Point2l p1 = pt1, p2 = pt2;
    const bool visible = clipLine(Size2l(size), p1, p2);
    pt1 = p1;
    pt2 = p2;
    return visible;
}

bool clipLine(Rect rect, Point& pt1, Point& pt2) {
    const Point2l corner(rect.x, rect.y);
    Point2l p1 = Point2l(pt1) - corner, p2 = Point2l(pt2) - corner;
    const bool visible = clipLine(Size2l(rect.width, rect.height), p1, p2);
    pt1 = p1 + corner;
    pt2 = p2 + corner;
    return visible;
}

namespace {

// One axis of a line's way through an image, counted from the side where such a line comes in.
struct Way {
    Way(int from, int to, int size_, int step_)
        : size(size_),
          begin(to < from ? size - 1 - from : from),
          end(begin + std::abs(int64(to) - from)),
          step(to < from ? -step_ : step_) {}

    bool isOutside() const { return begin >= size || end < 0; }
    ptrdiff_t offset() const { return (step < 0 ? begin - (size - 1) : begin) * step; }

    int64 size, begin, end;
    int step;  // in bytes
};

}  // namespace

LineIterator::LineIterator(const Mat& img, Point pt1, Point pt2, int connectivity, bool leftToRight)
    : current(img.data),
      origin(img.data),
      rowStride(0),
      pixelBytes(0),
      errorTerm(0),
      pixelCount(0),
      baseDelta(0),
      extraDelta(0),
      baseStep(0),
      extraStep(0) {
    KX_Assert(connectivity == 8 || connectivity == 4);
    KX_Assert(img.dims <= 2);
    KX_Require(img.step[0] + img.elemSize() <= INT_MAX, Error::OutOfRange, "The rows are too long");
    if (leftToRight && pt2.x < pt1.x) std::swap(pt1, pt2);
    Way along(pt1.x, pt2.x, img.cols, static_cast<int>(img.elemSize()));
    Way aside(pt1.y, pt2.y, img.rows, static_cast<int>(img.step[0]));
    if (along.isOutside() || aside.isOutside()) return;
    rowStride = static_cast<int>(img.step[0]);
    pixelBytes = static_cast<int>(img.elemSize());
    if (aside.end - aside.begin > along.end - along.begin) std::swap(along, aside);

    // Of all steps, `extra` ones lead aside; with 4 neighbours these don't lead along. Each step takes 2 * extra from
    // the error term. Where that was below 0, the step leads aside and adds 2 * steps, which spreads them evenly.
    const bool isDiagonal = connectivity == 8;
    int64 extra = aside.end - aside.begin, steps = along.end - along.begin + (isDiagonal ? 0 : extra);
    int64 error = steps - 2 * extra;
    // The nth of `some` steps that are spread so, of which the first has `wait` / (2 * some) others before it.
    const auto findStep = [&](int64 nth, int64 some, int64 wait) {
        return static_cast<int64>((static_cast<__int128>(2 * steps) * (nth - 1) + wait) / (2 * some)) + 1;
    };
    // How many steps it takes to get so far.
    const auto stepsAside = [&](int64 distance) { return findStep(distance, extra, 2 * extra + error); };
    const auto stepsAlong = [&](int64 distance) {
        const int64 others = steps - extra;
        return isDiagonal ? distance : findStep(distance, others, 2 * others - error - 1);
    };

    // The part before the image is skipped, not cut off: the line keeps to its pixels.
    int64 skipped = 0;
    if (along.begin < 0) skipped = stepsAlong(-along.begin);
    if (aside.begin < 0) skipped = std::max(skipped, stepsAside(-aside.begin));
    int64 left = steps - skipped + 1;
    if (skipped > 0) {
        const __int128 taken = static_cast<__int128>(2 * extra) * skipped;
        const int64 moved = static_cast<int64>((taken + steps - 1) / (2 * steps));
        error += static_cast<int64>(static_cast<__int128>(2 * steps) * moved - taken);
        aside.begin += moved;
        along.begin += isDiagonal ? skipped : skipped - moved;
        if (along.begin >= along.size || aside.begin >= aside.size) return;
    }
    // Very long lines have terms that are too large. Rounded like this, a place midway between two pixels stays one.
    while (steps >= 1 << 29) {
        steps = (steps + 1) >> 1;
        extra >>= 1;
        error = std::clamp((error + 1) >> 1, -2 * extra, 2 * (steps - extra) - 1);
    }
    if (along.end >= along.size) left = std::min(left, stepsAlong(along.size - along.begin));
    if (aside.end >= aside.size && extra > 0) left = std::min(left, stepsAside(aside.size - aside.begin));

    current = img.data + along.offset() + aside.offset();
    pixelCount = static_cast<int>(left);
    errorTerm = static_cast<int>(error);
    baseDelta = static_cast<int>(-2 * extra);
    extraDelta = static_cast<int>(2 * steps);
    baseStep = along.step;
    extraStep = isDiagonal ? aside.step : aside.step - along.step;
}

void drawConnectedLine(const Canvas& canvas, Point2l p1, Point2l p2, int connectivity) {
    if (connectivity == 0) connectivity = 8;
    if (connectivity == 1) connectivity = 4;
    LineIterator it(canvas.image, p1, p2, connectivity, true);
    if (it.baseDelta == 0 && it.baseStep == it.pixelBytes && it.pixelCount > 0) {  // level
        canvas.ink.fill(*it, it.pixelCount);
        return;
    }
    for (int i = 0; i < it.pixelCount; i++, ++it) canvas.ink.put(*it);
}

namespace {

// Whether an image may see a line, of which some pixels lie beside it.
bool comesNear(const Canvas& canvas, Point2l p1, Point2l p2) {
    constexpr int64 margin = 3 * kPixel;
    const Size2l around(canvas.width() * kPixel + 2 * margin, canvas.height() * kPixel + 2 * margin);
    p1 = p1 + Point2l(margin, margin);
    p2 = p2 + Point2l(margin, margin);
    return canvas.image.data && clipLine(around, p1, p2);
}

// A line whose steps go along the axis in which it is longer, in the direction of larger coordinates. There x leads
// along and y aside, whichever axis that is. Steps outside the image are skipped, not cut off: in each part of a
// picture the line has the same pixels.
struct Steps {
    Steps(const Canvas& canvas, const Point2l& p1, const Point2l& p2) {
        const bool steep = std::abs(p2.x - p1.x) <= std::abs(p2.y - p1.y);  // no branch: nobody foresees it in text
        const auto turned = [steep](auto x, auto y) { return std::pair(steep ? y : x, steep ? x : y); };
        std::tie(from.x, from.y) = turned(p1.x, p1.y);
        std::tie(to.x, to.y) = turned(p2.x, p2.y);
        std::tie(size.width, size.height) = turned(canvas.width(), canvas.height());
        std::tie(alongStep, asideStep) = turned(int64(canvas.ink.size()), int64(canvas.image.step[0]));
        if (to.x < from.x) std::swap(from, to);
        // Exact for any line of less than a million pixels.
        aside = static_cast<int64>(double(to.y - from.y) * kPixel / double((to.x - from.x) | 1));
    }
    int64 wayAside(int64 steps) const { return wayAfter(steps, aside, to.y - from.y, (to.x - from.x) | 1); }

    Point2l from, to;
    Size2l size;                 // of the image
    int64 alongStep, asideStep;  // in bytes
    int64 aside;                 // for each step
};

}  // namespace

void drawFixedPointLine(const Canvas& canvas, Point2l p1, Point2l p2) {
    if (!comesNear(canvas, p1, p2)) return;
    const Steps steps(canvas, p1, p2);
    const auto put = [&](int64 along, int64 aside) {
        if (aside >= 0 && aside < steps.size.height)
            canvas.ink.put(canvas.image.data + along * steps.alongStep + aside * steps.asideStep);
    };
    const int64 end = nearestPixel(steps.to.x);
    if (end >= 0 && end < steps.size.width) put(end, nearestPixel(steps.to.y));
    const int64 start = nearestPixel(steps.from.x), first = std::max<int64>(start, 0);
    const int64 last = std::min(start + ((steps.to.x - steps.from.x) >> XY_SHIFT), steps.size.width - 1);
    int64 aside = steps.from.y + kHalfPixel + steps.wayAside(first - start);
    for (int64 along = first; along <= last; along++, aside += steps.aside) put(along, aside >> XY_SHIFT);
}

void drawSmoothLine(const Canvas& canvas, Point2l p1, Point2l p2) {
    // How much of a pixel a line covers whose middle lies so far from the pixel's, in 1/32.
    static constexpr uchar coverage[] = {168, 177, 185, 194, 202, 210, 218, 224, 231, 236, 241, 246, 249, 252, 254, 254,
                                         254, 254, 252, 249, 246, 241, 236, 231, 224, 218, 210, 202, 194, 185, 177, 168,
                                         158, 149, 140, 131, 122, 114, 105, 97,  89,  82,  75,  68,  62,  56,  50,  45,
                                         40,  36,  32,  28,  25,  22,  19,  16,  14,  12,  11,  9,   8,   7,   5,   5};
    // The steeper, the more of the line falls to each step.
    static constexpr uchar bySlope[] = {181, 181, 181, 182, 182, 183, 184, 185, 187, 188, 190, 192, 194, 196, 198, 201,
                                        203, 206, 209, 211, 214, 218, 221, 224, 227, 231, 235, 238, 242, 246, 250, 254};
    const Mat& img = canvas.image;
    const int cn = img.channels();
    if (!canBeSmooth(img)) {  // still asked for by line types without a name
        const auto whole = [](Point2l p) { return Point2l(p.x >> XY_SHIFT, p.y >> XY_SHIFT); };
        drawConnectedLine(canvas, whole(p1), whole(p2), 8);
        return;
    }
    if (!comesNear(canvas, p1, p2)) return;
    const Steps steps(canvas, p1, p2);
    const int64 slopeIndex = (steps.aside < 0 ? ~(steps.aside >> 11) : steps.aside >> 11) & 63;
    const int slope = slopeIndex >= 32 ? 256 : bySlope[slopeIndex];
    // A step draws what lies less than a pixel before and behind it, in 1/128 of a pixel: 2 * 128, but less near the
    // ends. `from` and `to` tell where in their pixels these lie, in whole sixteenths; 4 more is the middle of one.
    const int from = steps.from.x >> 9 & 120, to = steps.to.x >> 9 & 120;
    const auto weigh = [slope](int length) { return length * slope >> 8; };
    const int whole = weigh(to - from + 4);  // a line within a pixel
    // By the distances to the first and the last step, up to 2.
    const int weights[3][3] = {{0, whole, weigh(124 - from)},
                               {whole, weigh(128 + to - from + 4), weigh(128 + 124 - from)},
                               {weigh(to + 4), weigh(128 + to + 4), slope}};

    const int64 start = steps.from.x >> XY_SHIFT, end = (steps.to.x >> XY_SHIFT) + 1;
    const int64 first = std::max<int64>(start, 0), last = std::min(end, steps.size.width - 1);
    int64 aside = steps.from.y + kHalfPixel + (steps.aside * -(steps.from.x & (kPixel - 1)) >> XY_SHIFT) +
                  steps.wayAside(first - start);
    const auto isInside = [width = uint64(steps.size.height)](int64 at) { return uint64(at) < width; };
    const auto draw = [&](auto channels) {
        int color[channels];
        std::copy_n(canvas.ink.bytes(), int(channels), color);
        const auto blend = [&](uchar* pixel, int weight) {
            weight = weight >> 8 & 255;
            for (int c = 0; c < channels; c++) {
                int v = pixel[c];
                for (int round = 0; round < 2; round++) v = (v + (((color[c] - v) * weight + 127) >> 8)) & 255;
                pixel[c] = static_cast<uchar>(v);
            }
        };
        for (int64 along = first; along <= last; along++, aside += steps.aside) {
            const int weight = weights[std::min<int64>(along - start, 2)][std::min<int64>(end - along, 2)];
            const int64 at = aside >> XY_SHIFT, d = aside >> 11 & 31;
            uchar* const pixel = img.data + along * steps.alongStep + at * steps.asideStep;
            if (isInside(at - 1)) blend(pixel - steps.asideStep, weight * coverage[d + 32]);
            if (isInside(at)) blend(pixel, weight * coverage[d]);
            if (isInside(at + 1)) blend(pixel + steps.asideStep, weight * coverage[63 - d]);
        }
    };
    if (cn == 1) draw(std::integral_constant<int, 1>());
    if (cn == 3) draw(std::integral_constant<int, 3>());
    if (cn == 4) draw(std::integral_constant<int, 4>());
}

// ---- Lines of any width ----

namespace {

// Takes references: vectors would wait for points that arrive in registers.
void drawStroke(const Canvas& canvas, const Point2l& from, const Point2l& to, bool begins, int thickness, int lineType,
                int shift) {
    const Point2l p1 = toFixed(from, shift), p2 = toFixed(to, shift);
    if (thickness <= 1) {
        if (lineType >= LINE_ANTIALIASED)
            drawSmoothLine(canvas, p1, p2);
        else if (shift != 0 && lineType != LINE_4 && lineType != 1)
            drawFixedPointLine(canvas, p1, p2);
        else
            drawConnectedLine(canvas, nearestPixel(p1), nearestPixel(p2), lineType);
        return;
    }

    const double dx = double(p1.x - p2.x) / kPixel, dy = double(p2.y - p1.y) / kPixel, square = dx * dx + dy * dy;
    if (square > DBL_EPSILON) {
        const double r = double((int64(thickness) + (thickness & 1)) * kHalfPixel) / std::sqrt(square);
        const Point2l side(kxRound(dy * r), kxRound(dx * r));
        const Point2l corners[] = {p1 + side, p1 - side, p2 - side, p2 + side};
        fillConvexPolygon(canvas, corners, lineType, XY_SHIFT);
    }
    const int64 radius = thickness * kHalfPixel;
    const auto drawCap = [&](Point2l p) {
        if (lineType < LINE_ANTIALIASED)
            drawCircle(canvas, nearestPixel(p), nearestPixel(radius), true);
        else  // at the ends of thin lines, four corners look round, but not in a dot
            drawEllipse(canvas, p, {radius, radius}, 0, 0, 360, FILLED, lineType, thickness < 5 && p1 != p2 ? 90 : 0);
    };
    if (begins) drawCap(p1);
    drawCap(p2);
}

}  // namespace

void drawPolyline(const Canvas& canvas, std::span<const Point2l> points, bool begins, int thickness, int lineType,
                  int shift) {
    KX_AssertIn("PolyLine", 0 <= shift && shift <= XY_SHIFT && thickness >= 0);
    const bool smooth = lineType >= LINE_ANTIALIASED, smoothDot = smooth && isDot(points);
    if (smoothDot && thickness <= 1) lineType = LINE_8;
    for (size_t i = 1; i < points.size(); i++) {
        // A place that comes several times in a row would be a knot in a smooth line, and only take time in others. At
        // the start it is all there is of a dot, and gives a thick line of whole pixels a round end.
        if (points[i] == points[i - 1] && (i > 1 || (smooth && !smoothDot))) continue;
        drawStroke(canvas, points[i - 1], points[i], begins, thickness, lineType, shift);
        begins = false;
    }
}

void line(InputOutputArray _img, Point pt1, Point pt2, const Scalar& color, int thickness, int lineType, int shift) {
    const Mat img = _img.getMat();
    KX_Assert(0 < thickness && thickness <= MAX_THICKNESS);
    KX_Assert(0 <= shift && shift <= XY_SHIFT);
    const Point2l ends[] = {pt1, pt2};
    drawPolyline(Canvas(img, color), ends, true, thickness, fittingLineType(lineType, img), shift);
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

void polylines(InputOutputArray _img, const Point* const* pts, const int* npts, int ncontours, bool isClosed,
               const Scalar& color, int thickness, int lineType, int shift) {
    const Mat img = _img.getMat();
    KX_Check(areGiven(pts, npts, ncontours) && 0 <= thickness && thickness <= MAX_THICKNESS && 0 <= shift &&
                 shift <= XY_SHIFT,
             "pts && npts && ncontours >= 0 && 0 <= thickness && thickness <= MAX_THICKNESS && 0 <= shift && "
             "shift <= XY_SHIFT");
    const Canvas canvas(img, color);
    lineType = fittingLineType(lineType, img);
    for (int i = 0; i < ncontours; i++) {
        std::vector<Point2l> points = widened(pts[i], npts[i]);
        if (points.empty()) continue;
        if (isClosed) {  // rings on maps end where they begin
            while (points.size() > 1 && points.back() == points[0]) points.pop_back();
            points.insert(points.begin(), points.back());
        }
        const bool comesBack = isClosed || (points.back() == points[0] && !isDot(points));
        drawPolyline(canvas, points, !comesBack, thickness, lineType, shift);
    }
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
    for (Mat& list : lists) {
        if (!list.isContinuous()) list = list.clone();
        npts.push_back(countPoints(list, __func__));
        pts.push_back(list.ptr<Point>());
    }
    if (!lists.empty())
        polylines(img, pts.data(), npts.data(), static_cast<int>(pts.size()), isClosed, color, thickness, lineType,
                  shift);
}

}  // namespace kx
