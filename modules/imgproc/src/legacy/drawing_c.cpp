// Drawing for callers from C.
#include <climits>

#include "core/src/legacy/sequences_c.hpp"
#include "imgproc/src/drawing/canvas.hpp"
#include "imgproc/src/drawing/fonts.hpp"
#include "kestrix2/core/saturate.hpp"
#include "kestrix2/imgproc/imgproc_c.h"

using namespace kx;

namespace {

// Lets C callers draw through the C++ functions: C points, sizes and colours are converted, the
// caller's image is wrapped in a matrix header, and the call is forwarded. Contours take more work
// here. kxDrawContours walks a tree of sequences, turns each into points from chain codes or
// stored points, and either outlines it at once or hands it to one fill that runs after the walk.
// For text, kxInitFont fills a record that kxPutText and kxGetTextSize read later.
Point fromC(KxPoint p) { return {p.x, p.y}; }

// The pointer overloads below view the caller's arrays in place instead of copying them, so both
// structs must keep the same size and the same order of x and y.
static_assert(sizeof(KxPoint) == sizeof(Point));
const Point* fromC(const KxPoint* p) { return reinterpret_cast<const Point*>(p); }
const Point* const* fromC(KxPoint** p) { return reinterpret_cast<const Point* const*>(p); }

}  // namespace

int kxClipLine(KxSize size, KxPoint* pt1, KxPoint* pt2) {
    KX_Assert(pt1 && pt2);
    Point p1 = fromC(*pt1), p2 = fromC(*pt2);
    // clipLine changes the local copies, which are written back whatever it returns, so the
    // caller's points may change even when the result is 0.
    const bool visible = clipLine(Size(size.width, size.height), p1, p2);
    *pt1 = {p1.x, p1.y};
    *pt2 = {p2.x, p2.y};
    return visible;
}

int kxInitLineIterator(const KxArr* image, KxPoint pt1, KxPoint pt2, KxLineIterator* iterator, int connectivity,
                       int leftToRight) {
    KX_Assert(iterator != 0);
    // This iterator is temporary. Its state is copied by position into the caller's record, so the
    // order of the values must follow the fields of KxLineIterator.
    const LineIterator it(operand(image), fromC(pt1), fromC(pt2), connectivity, leftToRight != 0);
    *iterator = {it.current, it.errorTerm, it.extraDelta, it.baseDelta, it.extraStep, it.baseStep};
    return it.pixelCount;
}

void kxLine(KxArr* image, KxPoint pt1, KxPoint pt2, KxScalar color, int thickness, int lineType, int shift) {
    ResultMat img(image);
    line(img, fromC(pt1), fromC(pt2), fromC(color), thickness, lineType, shift);
}

void kxRectangle(KxArr* image, KxPoint pt1, KxPoint pt2, KxScalar color, int thickness, int lineType, int shift) {
    ResultMat img(image);
    rectangle(img, fromC(pt1), fromC(pt2), fromC(color), thickness, lineType, shift);
}

void kxRectangleR(KxArr* image, KxRect rect, KxScalar color, int thickness, int lineType, int shift) {
    ResultMat img(image);
    rectangle(img, Rect(rect.x, rect.y, rect.width, rect.height), fromC(color), thickness, lineType, shift);
}

void kxCircle(KxArr* image, KxPoint center, int radius, KxScalar color, int thickness, int lineType, int shift) {
    ResultMat img(image);
    circle(img, fromC(center), radius, fromC(color), thickness, lineType, shift);
}

void kxEllipse(KxArr* image, KxPoint center, KxSize axes, double angle, double startAngle, double endAngle,
               KxScalar color, int thickness, int lineType, int shift) {
    ResultMat img(image);
    ellipse(img, fromC(center), Size(axes.width, axes.height), angle, startAngle, endAngle, fromC(color), thickness,
            lineType, shift);
}

void kxFillConvexPoly(KxArr* image, const KxPoint* points, int count, KxScalar color, int lineType, int shift) {
    ResultMat img(image);
    fillConvexPoly(img, fromC(points), count, fromC(color), lineType, shift);
}

void kxFillPoly(KxArr* image, KxPoint** polygons, const int* counts, int polygonCount, KxScalar color, int lineType,
                int shift) {
    ResultMat img(image);
    fillPoly(img, fromC(polygons), counts, polygonCount, fromC(color), lineType, shift);
}

void kxPolyLine(KxArr* image, KxPoint** lines, const int* counts, int lineCount, int isClosed, KxScalar color,
                int thickness, int lineType, int shift) {
    ResultMat img(image);
    polylines(img, fromC(lines), counts, lineCount, isClosed != 0, fromC(color), thickness, lineType, shift);
}

// The points are gathered in a vector first, as their number is known only afterwards. There is no
// capacity argument: the caller's array must have room for as many points as are returned.
int kxEllipse2Poly(KxPoint center, KxSize axes, int angle, int arcStart, int arcEnd, KxPoint* points, int delta) {
    KX_Require(points, Error::NullPointer, "");
    std::vector<Point> pts;
    ellipse2Poly(fromC(center), Size(axes.width, axes.height), angle, arcStart, arcEnd, delta, pts);
    for (const Point& p : pts) *points++ = {p.x, p.y};
    return static_cast<int>(pts.size());
}

// ---- Contours ----

namespace {

// Bits 12 and 13 hold the kind, so it must be masked and compared, not tested as a single bit.
// Flags of 0x5000 give 0x1000 under the mask, a curve, and also have the closed bit set.
constexpr int kindMask = 3 << 12, curve = 1 << 12, closedFlag = 1 << 14, holeFlag = 1 << 15;

// The corners of a contour that is stored as its first point, behind the header's fields, and steps to its neighbours.
std::vector<Point2l> decodeChain(const KxSeq* seq) {
    // Indexed by chain code, with y growing downwards: code 0 steps right, code 2 up and code 6
    // down.
    static constexpr int steps[8][2] = {{1, 0}, {1, -1}, {0, -1}, {-1, -1}, {-1, 0}, {-1, 1}, {0, 1}, {1, 1}};
    KxPoint start;
    std::memcpy(&start, seq + 1, sizeof start);
    Point2l p(start.x, start.y);
    std::vector<Point2l> corners = {p};
    SeqCursor place(seq, 0);
    // Starting with the first code keeps the start point from being added twice. It also reads an
    // element before the loop, so the sequence must not be empty; kxDrawContours checks that.
    int previous = **place & 7;
    for (int i = 0; i < seq->total; i++, ++place) {
        const int code = **place & 7;
        // A point is kept only where the direction changes, before the step is taken. From (5,5),
        // codes 0 0 6 6 4 4 2 2 give (5,5), (7,5), (7,7) and (5,7). The end point isn't added,
        // because in a closed chain it is the start again.
        if (code != previous) corners.push_back(p);
        previous = code;
        p = p + Point2l(steps[code][0], steps[code][1]);
    }
    return corners;
}

std::vector<Point2l> readPoints(const KxSeq* seq) {
    std::vector<Point2l> points;
    SeqCursor place(seq, 0);
    for (int i = 0; i < seq->total; i++, ++place) {
        KxPoint p;
        std::memcpy(&p, *place, sizeof p);
        points.emplace_back(p.x, p.y);
    }
    return points;
}

}  // namespace

void kxDrawContours(KxArr* imagearr, KxSeq* contour, KxScalar externalColor, KxScalar holeColor, int maxLevel,
                    int thickness, int lineType, KxPoint offset) {
    const Mat image = operand(imagearr);
    // Without a contour nothing is drawn, and the thickness isn't checked either.
    if (!contour) return;
    KX_Assert(thickness <= MAX_THICKNESS);
    lineType = fittingLineType(lineType, image);
    const Canvas external(image, fromC(externalColor)), hole(image, fromC(holeColor));
    bool onlyHoles = true;  // in the outermost level
    // Siblings count only when maxLevel is positive; otherwise the first contour alone decides.
    // One contour that isn't a hole is enough to make the common fill use the external colour.
    for (const KxSeq* c = contour; c; c = maxLevel > 0 ? c->h_next : nullptr) onlyHoles &= (c->flags & holeFlag) != 0;
    PolygonFill polygons(onlyHoles ? hole : external, lineType);
    // The lower bound keeps 1 - maxLevel below from overflowing: for INT_MIN + 2 it is exactly
    // INT_MAX.
    maxLevel = std::clamp(maxLevel, INT_MIN + 2, INT_MAX - 1);
    // A negative maxLevel asks for the first contour and what lies below it, without its siblings.
    // The iterator then gets 1 - maxLevel, so -1 becomes 2.
    const bool single = maxLevel < 0;
    KxTreeNodeIterator it;
    kxInitTreeNodeIterator(&it, contour, single ? 1 - maxLevel : maxLevel);
    while (const KxSeq* const seq = static_cast<const KxSeq*>(kxNextTreeNode(&it))) {
        KX_Check(seq->total > 0 && seq->first, "reader.ptr != NULL");
        const int type = KX_MAT_TYPE(seq->flags);
        const bool closed = seq->flags & closedFlag;
        std::vector<Point2l> points;
        if ((seq->flags & kindMask) == curve) {
            if (closed && seq->elem_size == 1) {
                // A header too small to hold a start point leaves the points empty, as do
                // sequences of other kinds.
                if (seq->header_size >= int(sizeof(KxSeq) + sizeof(KxPoint))) points = decodeChain(seq);
            } else if (type == KX_32SC2 || type == KX_32FC2) {
                // Float points get past the outer test just to be refused with an error, while
                // other element types are passed over silently.
                KX_Check(type == KX_32SC2, "elem_type == KX_32SC2");
                points = readPoints(seq);
            }
        }
        // Shifting after decoding is enough for chains too, since their steps are relative to the
        // start.
        for (Point2l& p : points) p = p + Point2l(offset.x, offset.y);
        if (closed && !points.empty())
            closeContour(points);
        else if (thickness < 0)
            removeRepeats(points);
        // Outlines choose their colour contour by contour, whereas fills share the one chosen
        // before the walk.
        if (thickness >= 0)
            drawPolyline(seq->flags & holeFlag ? hole : external, points, false, thickness, lineType, 0);
        else
            polygons.add(points, 0);
        // The iterator has already moved on, so level 0 here means that the next node is a sibling
        // of the first contour.
        if (single && it.node && it.level == 0) break;  // what follows the first one isn't asked for
    }
    polygons.fill();
}

KxScalar kxColorToScalar(double packedColor, int type) {
    const int depth = KX_MAT_DEPTH(type), cn = KX_MAT_CN(type);
    KxScalar result = {};
    // Deeper types can't hold packed bytes, so the number itself goes into the first channels,
    // four at most. The test relies on the 8-bit depths being numbered lowest.
    if (depth > KX_8S) {
        std::fill_n(result.val, std::min(cn, 4), packedColor);
        return result;
    }
    const int64 color = saturate_cast<int64>(packedColor);  // with four channels it may need all 32 bits
    // One channel saturates instead of unpacking: 300 becomes 255 for unsigned and 127 for signed
    // bytes.
    if (cn == 1)
        result.val[0] = depth == KX_8U ? saturate_cast<uchar>(color) : saturate_cast<schar>(color);
    else
        for (int i = 0; i < 4; i++) result.val[i] = color >> 8 * i & 255;
    return result;
}

// ---- Text ----

void kxInitFont(KxFont* font, int face, double hscale, double vscale, double shear, int thickness, int lineType) {
    // A thickness of 0 is accepted, but a scale of 0 is not.
    KX_Assert(font != 0 && hscale > 0 && vscale > 0 && thickness >= 0);
    font->glyphs = getFontData(face);
    font->face = face;
    font->reserved3[0] = font->reserved3[1] = nullptr;
    font->hscale = static_cast<float>(hscale);
    font->vscale = static_cast<float>(vscale);
    font->shear = static_cast<float>(shear);
    font->thickness = thickness;
    font->lineType = lineType;
}

void kxPutText(KxArr* imagearr, const char* text, KxPoint origin, const KxFont* _font, KxScalar color) {
    ResultMat img(imagearr);
    KX_Assert(text != 0 && _font != 0);
    const ZebImage* const image = as<ZebImage>(imagearr);
    // The C++ function takes one scale, so the two are averaged: 1 and 2 give 1.5. kxGetTextSize
    // must use the same formula, or measured and drawn text would differ.
    putText(img, text, fromC(origin), _font->face, (_font->hscale + _font->vscale) * 0.5, fromC(color),
            _font->thickness, _font->lineType, image && image->imageData && image->origin != 0);
}

void kxGetTextSize(const char* text, const KxFont* _font, KxSize* size, int* baseline) {
    KX_Assert(text != 0 && _font != 0);
    const Size s = getTextSize(text, _font->face, (_font->hscale + _font->vscale) * 0.5, _font->thickness, baseline);
    if (size) *size = {s.width, s.height};
}
