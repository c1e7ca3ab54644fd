// Measures of contours for callers from C, also of a slice of a sequence.
#include <cmath>

#include "core/src/legacy/sequences_c.hpp"
#include "imgproc/src/contours/points.hpp"
#include "kestrix2/imgproc/contours.hpp"
#include "kestrix2/imgproc/imgproc_c.h"

using namespace kx;

namespace {

// Flag bits of a sequence: bit 12 marks a curve, bit 14 a closed one.
constexpr int curve = 1 << 12, closedCurve = curve | 1 << 14;

bool holdsPoints(const KxSeq* seq) {
    const int type = KX_MAT_TYPE(seq->flags);
    return type == KX_32SC2 || type == KX_32FC2;
}

// The points of a sequence or a matrix as a sequence.
struct Curve {
    // A sequence is checked and used as it is, and `kind` is ignored. A matrix gets a header of
    // that `kind`, built in the members below. `self` is the function that errors are reported
    // for.
    Curve(const KxArr* arr, int kind, const char* self) : seq(as<KxSeq>(arr)) {
        if (seq)
            KX_RequireIn(self, (seq->flags & 3 << 12) == curve && holdsPoints(seq), Error::BadArgument,
                         "Unsupported sequence type");
        else
            seq = kxPointSeqFromMat(kind, arr, reinterpret_cast<KxSeq*>(&header), &block);
    }
    Point2d at(const SeqCursor& place) const {
        if (KX_MAT_DEPTH(seq->flags) == KX_32F) return Point2d(*reinterpret_cast<const Point2f*>(*place));
        return Point2d(*reinterpret_cast<const Point*>(*place));
    }

    // For a matrix `seq` points to this member, so it is valid only as long as this object, and a
    // copy would still point into the original.
    KxContour header;
    KxSeqBlock block;
    KxSeq* seq;
};

// The index at which a slice begins.
int startOf(KxSlice slice, const KxSeq* seq) { return (slice.start_index % seq->total + seq->total) % seq->total; }

// Between a section of a contour and the chord from its first to its last point.
double sectionArea(const KxSeq* seq, KxSlice slice) {
    const int length = kxSliceLength(slice, seq);
    // An empty sequence must leave here, since startOf divides by `total`. Fewer than three points
    // enclose nothing.
    if (seq->total == 0 || length < 3) return 0;
    constexpr double eps = 1e-5;
    // Reads integer points without a check; kxContourArea has refused other types before.
    const auto at = [](const SeqCursor& place) { return Point2d(*reinterpret_cast<const Point*>(*place)); };
    const int first = startOf(slice, seq);
    SeqCursor place(seq, first);
    const Point2d start = at(place), end = at(SeqCursor(seq, (first + length - 1) % seq->total));
    // `chord` is end - start, and `normal` is perpendicular to it, so the sign of a product with
    // `normal` tells the side of the chord.
    const Point2d normal(start.y - end.y, end.x - start.x), chord(normal.y, -normal.x);

    // Where the section meets the chord, a piece ends.
    double area = 0, sum = 0, previousSide = 0;
    Point2d previous = start, origin = start;
    const auto endPiece = [&](Point2d p) {
        // `sum` has the cross products of the edges so far; two more lead over p back to the
        // origin of the piece. Taking each piece's absolute value keeps pieces on opposite sides
        // from cancelling out.
        area += std::abs((sum + previous.cross(p) + p.cross(origin)) / 2);
        sum = 0;
        origin = p;
    };
    for (int i = 1; i < length; i++) {
        const Point2d p = at(++place);
        const double side = normal.dot(p - start);
        double term = previous.cross(p);
        const double along = chord.dot(p - start);
        // A point on the chord itself. If start and end coincide, both vectors are zero and every
        // point would pass the other tests, hence the first condition.
        if (start != end && std::abs(side) < eps && i < length - 1 && along >= 0 && along <= chord.dot(chord)) {
            endPiece(p);
            // endPiece has already counted the edge to p.
            term = 0;
        } else if (side * previousSide < -eps) {
            const Point2d d = p - previous;
            // Where the edge cuts the chord, as a fraction of its length. For (0, 0), (1, 1), (3,
            // -1), (4, 0) t is (2 + 2) / 8 = 0.5, the crossing is (2, 0), and two triangles of
            // area 1 add up to 2.
            const double t = std::abs(d.x) > eps ? ((previous.y - start.y) * d.x + d.y * (start.x - previous.x)) /
                                                       (d.x * chord.y - chord.x * d.y)
                                                 : (previous.x - start.x) / chord.x;
            if (eps < t && t < 0.99999) {
                const Point2d crossing = start + chord * t;
                endPiece(crossing);
                // The edge is split: its first part closed the old piece, the rest begins the new
                // one.
                term = crossing.cross(p);
            }
        }
        sum += term;
        previous = p;
        previousSide = side;
    }
    return area + std::abs((sum + previous.cross(origin)) / 2);
}

}  // namespace

// Either output pointer may be null, and the result is 1 whatever the points are.
int kxMinEnclosingCircle(const KxArr* points, KxPoint2D32f* center, float* radius) {
    Point2f c;
    float r = 0;
    minEnclosingCircle(operand(points), c, r);
    if (center) *center = {c.x, c.y};
    if (radius) *radius = r;
    return 1;
}

KxBox2D kxFitEllipse2(const KxArr* points) {
    const RotatedRect box = fitEllipse(operand(points));
    return {{box.center.x, box.center.y}, box.size.width, box.size.height, box.angle};
}

double kxArcLength(const KxArr* arr, KxSlice slice, int closed) {
    const Curve points(arr, closed > 0 ? closedCurve : curve, __func__);
    const KxSeq* const seq = points.seq;
    // A negative `closed` leaves the decision to the flag of the sequence.
    const bool isClosed = closed < 0 ? seq->flags & 1 << 14 : closed > 0;
    if (seq->total < 2) return 0;
    const int count = kxSliceLength(slice, seq);
    const int first = startOf(slice, seq);
    const SeqCursor start(seq, first);
    SeqCursor place = start;
    Point2d previous = points.at(place);
    ++place;
    double sum = 0;
    float lengths[16];
    for (int i = 0, n = 0; i < count; i++) {
        // Each of the `count` points starts a leg. Three points from index 2 of a longer curve
        // give the legs 2-3, 3-4 and 4-2 if closed, but 2-3, 3-4 and 4-5 if open.
        const Point2d p = points.at(isClosed && i == count - 1 ? start : place);
        const bool isWayBack = !isClosed && first + i + 1 == seq->total;  // which an open curve doesn't have
        const Point2f d(isWayBack ? Point2d() : p - previous);
        lengths[n++] = std::sqrt(std::fma(d.x, d.x, d.y * d.y));
        // Lengths are added in groups of up to 16, the last of a group first. Another order could
        // change the last bits of the sum.
        if (n == 16 || i == count - 1)
            while (n > 0) sum += lengths[--n];
        previous = p;
        ++place;
    }
    return sum;
}

double kxContourArea(const KxArr* arr, KxSlice slice, int oriented) {
    const Curve points(arr, curve, __func__);
    // A slice of everything takes the general way, for float points as well. `oriented` counts
    // only here; the area of a shorter slice has no sign.
    if (kxSliceLength(slice, points.seq) == points.seq->total) {
        if (points.seq->total == 0) return 0;
        return contourArea(operand(points.seq), oriented != 0);
    }
    KX_Require(KX_MAT_TYPE(points.seq->flags) == KX_32SC2, Error::UnsupportedFormat,
               "Only curves with integer coordinates are supported in case of contour slice");
    return sectionArea(points.seq, slice);
}

KxRect kxBoundingRect(KxArr* arr, int update) {
    KxSeq* seq = as<KxSeq>(arr);
    KxContour* contour = nullptr;
    Rect rect;
    if (seq) {
        KX_Require(holdsPoints(seq), Error::BadArgument, "Unsupported sequence type");
        // Shorter headers have no `rect`, so nothing can be read from or stored in them.
        if (seq->header_size >= static_cast<int>(sizeof(KxContour))) contour = reinterpret_cast<KxContour*>(seq);
        // Without `update` a stored rectangle is returned as it is, even if the points have
        // changed since.
        if (contour && !update && contour->rect.width > 0) return contour->rect;
        // Without points the rectangle stays empty.
        if (seq->total > 0) rect = pointSetBoundingRect(operand(seq));
    } else {
        KxMat header;
        const KxMat* const mat = kxGetMat(arr, &header, nullptr, 0);
        const int type = KX_MAT_TYPE(mat->type);
        KX_Require(type == KX_8UC1 || type == KX_8SC1 || type == KX_32SC2 || type == KX_32FC2, Error::UnsupportedFormat,
                   "The image/matrix format is not supported by the function");
        // One channel of 8 bits is a mask, two of 32 bits are points. The temporary Curve lives
        // until the end of this statement, so its header is still there while the points are read.
        rect = KX_MAT_DEPTH(type) <= KX_8S ? maskBoundingRect(operand(mat))
                                           : pointSetBoundingRect(kxarrToMat(Curve(mat, 0, __func__).seq));
    }
    const KxRect result = {rect.x, rect.y, rect.width, rect.height};
    if (contour && update) contour->rect = result;
    return result;
}
