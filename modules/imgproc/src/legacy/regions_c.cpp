// Distances and flood fill for callers from C.
#include "core/src/legacy/arrays_c.hpp"
#include "kestrix2/imgproc/imgproc_c.h"
#include "kestrix2/imgproc/regions.hpp"

using namespace kx;

// Passes distance transforms and flood fills on to the C++ functions, with outputs in the caller's
// arrays. Labels are computed only if there is an array for them, and the unnamed float pointer is
// ignored.
void kxDistTransform(const KxArr* srcarr, KxArr* dstarr, int distType, int maskSize, const float*, KxArr* labelarr,
                     int labelType) {
    const Mat src = operand(srcarr), dst = ResultMat(dstarr);  // constant outputs must fit as they are
    if (!labelarr) {
        distanceTransform(src, dst, noArray(), distType, maskSize, labelType);
        return;
    }
    const Mat labels = ResultMat(labelarr);
    distanceTransform(src, dst, labels, distType, maskSize, labelType);
}

void kxFloodFill(KxArr* image, KxPoint seedPoint, KxScalar newVal, KxScalar loDiff, KxScalar upDiff,
                 KxConnectedComp* component, int flags, KxArr* maskarr) {
    // Cleared first, so that a call that fails further down leaves zeros and no stale result.
    if (component) *component = {};
    ResultMat img(image), mask(maskarr);
    Rect rect;
    const int area = floodFill(img, mask, Point(seedPoint.x, seedPoint.y), fromC(newVal), &rect, fromC(loDiff),
                               fromC(upDiff), flags);
    // The component reports the filled area, the new value as passed in, the bounding rectangle
    // and no contour.
    if (component) *component = {double(area), newVal, {rect.x, rect.y, rect.width, rect.height}, nullptr};
}
