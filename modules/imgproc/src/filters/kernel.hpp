// What all filters do with the kernels and the views that they are given.
#pragma once

#include <vector>

#include "kestrix2/core/check.hpp"
#include "kestrix2/core/copy.hpp"

namespace kx {

// The element of a kernel that stands on the output pixel; -1 is the middle.
inline Point normalizeAnchor(Point anchor, Size ksize) {
    if (anchor.x == -1) anchor.x = ksize.width / 2;
    if (anchor.y == -1) anchor.y = ksize.height / 2;
    KX_Assert(anchor.inside(Rect(0, 0, ksize.width, ksize.height)));
    return anchor;
}

// The kernel in one piece.
inline Mat continuousKernel(const Mat& kernel) { return kernel.isContinuous() ? kernel : kernel.clone(); }

// Of one that is a single row or column.
inline int tapCount(const Mat& kernel) { return kernel.rows + kernel.cols - 1; }
template <class T>
std::vector<T> tapsOf(const Mat& kernel) {
    const Mat taps = continuousKernel(kernel);
    return {taps.ptr<T>(), taps.ptr<T>() + tapCount(taps)};
}

// The weights of a mirrored average of bytes, in 256ths. They are rounded one by one if that leaves their sum within
// one of 256 and their running sum within 3. Else, as in wide kernels, the running sum is rounded, from the ends to the
// middle.
Mat_<int> averageInBytes(const Mat& kernel);

// Values side by side in a row, none of them 0.
struct Run {
    bool operator==(const Run&) const = default;

    int y, x, length;
};
template <class T>
std::vector<Run> findRuns(const Mat& m) {
    std::vector<Run> runs;
    for (int y = 0; y < m.rows; y++) {
        const T* const row = m.ptr<T>(y);
        for (int x = 0; x < m.cols; x++) {
            const int first = x;
            while (x < m.cols && row[x] != 0) x++;
            if (x > first) runs.push_back({y, first, x - first});
        }
    }
    return runs;
}

// The image whose pixels count: that of which `src` is a view, or `src` itself if the border type isolates it.
struct WholeImage {
    WholeImage(const Mat& src, int borderType) : size(src.size()) {
        if (!src.empty() && !(borderType & BORDER_ISOLATED)) src.locateROI(size, offset);
    }

    // The view grown to all of it.
    Mat around(const Mat& view) const {
        Mat all = view;
        const Point end = Point(size) - offset - Point(view.size());
        if (size != view.size()) all.adjustROI(offset.y, end.y, offset.x, end.x);
        return all;
    }

    Size size;
    Point offset;  // of the view in it
};

// A view of an image that is told by its first pixel and its place in the image.
inline Mat viewOf(int type, uchar* data, size_t step, Size size, Size wholeSize, Point offset) {
    uchar* const first = data - offset.y * step - offset.x * KX_ELEM_SIZE(type);
    return Mat(wholeSize, type, first, step)(Rect(offset, size));
}

}  // namespace kx
