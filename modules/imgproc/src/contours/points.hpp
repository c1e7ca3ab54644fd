// Sets of points as they come from callers.
#pragma once

#include "kestrix2/core/mat.hpp"
#include "kestrix2/core/types.hpp"

namespace kx {

// Points that can be read one after the other: those in a column of a wider matrix are copied.
inline Mat closedUp(const Mat& points) { return points.isContinuous() ? points : points.clone(); }

// A row of 32S or 32F points.
class PointList {
public:
    PointList(const Mat& points, const char* self, const char* assertion)
        : mat_(closedUp(points)), count_(mat_.checkVector(2)), isFloat_(points.depth() == KX_32F) {
        KX_CheckIn(self, count_ >= 0 && (isFloat_ || points.depth() == KX_32S), assertion);
    }

    int size() const { return count_; }
    bool isFloat() const { return isFloat_; }
    Point2f operator[](int i) const { return isFloat_ ? mat_.ptr<Point2f>()[i] : Point2f(mat_.ptr<Point>()[i]); }
    Point2d exact(int i) const { return isFloat_ ? Point2d((*this)[i]) : Point2d(integers()[i]); }
    const Point* integers() const { return mat_.ptr<Point>(); }

private:
    const Mat mat_;
    const int count_;
    const bool isFloat_;
};

// Around the points, or around what isn't 0 in an image of 8 bits.
Rect pointSetBoundingRect(const Mat& points);
Rect maskBoundingRect(const Mat& img);

}  // namespace kx
