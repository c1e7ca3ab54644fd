// What the shapes are made of. Points have 16 fractional bits unless a function takes a shift; lines of type 16 are
// smooth, below that the type is the connectivity of their pixels.
#pragma once

#include <algorithm>
#include <span>
#include <vector>

#include "imgproc/src/contours/points.hpp"
#include "imgproc/src/drawing/ink.hpp"
#include "kestrix2/imgproc/drawing.hpp"

namespace kx {

constexpr int XY_SHIFT = 16, MAX_THICKNESS = 32767;
constexpr int64 kPixel = 1 << XY_SHIFT, kHalfPixel = kPixel / 2;

// From `shift` fractional bits to 16, and from these to the nearest pixel.
inline int64 toFixed(int64 v, int shift) { return v * (kPixel >> shift); }
inline Point2l toFixed(const Point2l& p, int shift) { return {toFixed(p.x, shift), toFixed(p.y, shift)}; }
inline int64 nearestPixel(int64 v) { return (v + kHalfPixel) >> XY_SHIFT; }
inline Point2l nearestPixel(const Point2l& p) { return {nearestPixel(p.x), nearestPixel(p.y)}; }

// An image, which lives on outside, with the color to draw in. What lies beyond its edges is left out.
class Canvas {
public:
    // Not inlined: `circle` would grow too large for the compiler to join it with what it calls.
    [[gnu::noinline]] Canvas(const Mat& image_, const Scalar& color, const char* function = __builtin_FUNCTION())
        : image(image_), ink(image_, color) {
        KX_AssertIn(function, image.dims <= 2);
    }

    int64 width() const { return image.cols; }
    int64 height() const { return image.rows; }
    uchar* at(int64 x, int64 y) const { return image.data + y * image.step[0] + x * ink.size(); }

    void put(int64 x, int64 y) const {
        if (x >= 0 && x < width() && y >= 0 && y < height()) ink.put(at(x, y));
    }
    // Both ends are part of it.
    void fill(int64 y, int64 left, int64 right) const {
        left = std::max<int64>(left, 0);
        right = std::min(right, width() - 1);
        if (left <= right && y >= 0 && y < height()) ink.fill(at(left, y), right - left + 1);
    }

    const Mat& image;
    const Ink ink;
};

inline bool canBeSmooth(const Mat& image) {
    const int cn = image.channels();
    return image.depth() == KX_8U && (cn == 1 || cn == 3 || cn == 4);
}
inline int fittingLineType(int lineType, const Mat& image) {
    return lineType == LINE_ANTIALIASED && !canBeSmooth(image) ? int(LINE_8) : lineType;
}

// Smooth lines cover pixels by their length. Where they have none, a single pixel takes their place.
inline bool isDot(std::span<const Point2l> points) {
    return std::all_of(points.begin(), points.end(), [&](const Point2l& p) { return p == points[0]; });
}

// How far an edge that goes `aside` on its way along has come after some whole steps. `slope` is its rounded way a
// step, whose error grows with their number. Up to an eighth of a pixel it is kept: all parts of a picture agree.
inline int64 wayAfter(int64 skipped, int64 slope, int64 aside, int64 along) {
    if (skipped < kPixel / 8) return slope * skipped;
    return static_cast<int64>(static_cast<__int128>(aside) * kPixel * skipped / along);
}

// One pixel wide; the first one between whole pixels.
void drawConnectedLine(const Canvas& canvas, Point2l p1, Point2l p2, int connectivity);
void drawFixedPointLine(const Canvas& canvas, Point2l p1, Point2l p2);
void drawSmoothLine(const Canvas& canvas, Point2l p1, Point2l p2);

// Thick lines are round at each point, but at the first one only if the line begins there: a closed one comes back.
void drawPolyline(const Canvas& canvas, std::span<const Point2l> points, bool begins, int thickness, int lineType,
                  int shift);

void fillConvexPolygon(const Canvas& canvas, std::span<const Point2l> points, int lineType, int shift);

// Polygons that are filled together: what an even number of them covers stays free.
class PolygonFill {
public:
    PolygonFill(const Canvas& canvas, int lineType) : canvas_(canvas), lineType_(lineType) {}

    void add(std::span<const Point2l> points, int shift, Point offset = {});  // draws the outline
    void fill();

private:
    struct Edge {
        int64 top, bottom;  // rows; the last one is no part of it
        int64 x, slope;     // in the current row, and what each row adds

        // From left to right.
        bool operator<(const Edge& other) const { return x != other.x ? x < other.x : slope < other.slope; }
    };
    static void restoreOrder(std::vector<Edge>& edges);

    const Canvas& canvas_;
    const int lineType_;
    std::vector<Edge> edges_;  // what crosses the image
};

void drawCircle(const Canvas& canvas, Point2l center, int64 radius, bool filled);  // whole pixels
// With a corner every `delta` degrees; for 0, with as many as it takes.
void drawEllipse(const Canvas& canvas, Point2l center, Size2l axes, double angle, int arcStart, int arcEnd,
                 int thickness, int lineType, int delta = 0);

// Points as they come from callers.
inline int countPoints(const Mat& list, const char* function) {
    const int count = list.empty() ? 0 : list.checkVector(2, KX_32S);
    KX_CheckIn(function, count >= 0, "p.checkVector(2, KX_32S) >= 0");
    return count;
}
inline bool holdsArrays(InputArray array) {
    const int kind = array.kind();
    return kind == _InputArray::STD_VECTOR_VECTOR || kind == _InputArray::STD_VECTOR_MAT ||
           kind == _InputArray::STD_VECTOR_UMAT || kind == _InputArray::STD_ARRAY_MAT;
}
// The lists of an array of arrays, each made when it is asked for. An array of points is one list, and any other one
// has a list in each row.
class PointLists {
public:
    explicit PointLists(InputArrayOfArrays lists) : lists_(lists) {
        if (holdsArrays(lists)) {
            size_ = static_cast<int>(lists.total());
            return;
        }
        own_ = {lists.getMat()};
        if (own_[0].checkVector(2, KX_32S, false) <= 0) lists.getMatVector(own_);
        size_ = static_cast<int>(own_.size());
    }

    int size() const { return size_; }
    Mat operator[](int i) const { return closedUp(own_.empty() ? lists_.getMat(i) : own_[i]); }

private:
    InputArrayOfArrays lists_;
    std::vector<Mat> own_;
    int size_;
};
inline bool areGiven(const Point* const* pts, const int* npts, int count) {
    if (!pts || !npts || count < 0) return false;
    for (int i = 0; i < count; i++)
        if (npts[i] < 0 || (!pts[i] && npts[i] > 0)) return false;
    return true;
}
// With room for one that closes the line.
inline std::vector<Point2l> widened(const Point* points, int count) {
    std::vector<Point2l> wide;
    wide.reserve(size_t(count) + 1);
    wide.assign(points, points + count);
    return wide;
}
// Smooth outlines would get a knot where a place comes several times in a row.
inline void removeRepeats(std::vector<Point2l>& points) {
    points.erase(std::unique(points.begin(), points.end()), points.end());
}
// Contours come back to their first point, also when filled: a smooth outline has a faint dot there.
inline void closeContour(std::vector<Point2l>& points) {
    removeRepeats(points);
    if (points.size() == 1 || points.back() != points[0]) points.push_back(points[0]);
}

}  // namespace kx
