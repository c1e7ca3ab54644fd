// Distances and flood fill for callers from C.
#include <optional>

#include "core/src/legacy/arrays_c.hpp"
#include "kestrix2/imgproc/imgproc_c.h"
#include "kestrix2/imgproc/regions.hpp"

using namespace kx;

void kxDistTransform(const KxArr* srcarr, KxArr* dstarr, int distType, int maskSize, const float*, KxArr* labelarr,
                     int labelType) {
    const Mat src = kxarrToMat(srcarr);
    Mat dst = ResultMat(dstarr);
    KX_Assert(src.size == dst.size && dst.type() == KX_32FC1);
    if (!labelarr) {
        distanceTransform(src, dst, noArray(), distType, maskSize, labelType);
        return;
    }
    Mat labels = ResultMat(labelarr);
    KX_Assert(src.size == labels.size && labels.type() == KX_32SC1);
    distanceTransform(src, dst, labels, distType, maskSize, labelType);
}

void kxFloodFill(KxArr* image, KxPoint seedPoint, KxScalar newVal, KxScalar loDiff, KxScalar upDiff,
                 KxConnectedComp* component, int flags, KxArr* maskarr) {
    if (component) *component = {};
    Mat img = kxarrToMat(image), mask;
    if (maskarr) mask = kxarrToMat(maskarr);
    Rect rect;
    const int area = floodFill(img, mask, Point(seedPoint.x, seedPoint.y), fromC(newVal), &rect, fromC(loDiff),
                               fromC(upDiff), flags);
    if (component) *component = {double(area), newVal, {rect.x, rect.y, rect.width, rect.height}, nullptr};
}
