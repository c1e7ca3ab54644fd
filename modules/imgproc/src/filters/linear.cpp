// Correlation with kernels.
#include "imgproc/src/filters/apply.hpp"
#include "imgproc/src/filters/kernel.hpp"
#include "kestrix2/imgproc/filter.hpp"
#include "kestrix2/imgproc/filtering.hpp"
#include "kestrix2/imgproc/hal/filter.hpp"

namespace kx {

void filter2D(InputArray _src, OutputArray _dst, int ddepth, InputArray _kernel, Point anchor, double delta,
              int borderType) {
    // This header shares ownership of the pixels, so they outlive a change of memory in `_dst` if
    // that is the same array.
    const Mat src = _src.getMat();
    const Mat kernel = _kernel.getMat();
    if (ddepth < 0) ddepth = src.depth();
    const int type = KX_MAKETYPE(ddepth, src.channels());
    // Turns -1 into the middle, 2 for a width of 5, and fails for an anchor outside the kernel. An
    // empty kernel therefore fails as well.
    anchor = normalizeAnchor(anchor, kernel.size());
    // The filter gets the bare border type, while applyFilter below gets the flag too, to tell
    // whether the pixels around a view count.
    const auto filter = createLinearFilter(src.type(), type, kernel, anchor, delta, borderType & ~BORDER_ISOLATED);
    applyFilter(*filter, src, _dst, type, borderType);
}

void sepFilter2D(InputArray _src, OutputArray _dst, int ddepth, InputArray _kernelX, InputArray _kernelY, Point anchor,
                 double delta, int borderType) {
    const Mat src = _src.getMat();
    const Mat kernelX = _kernelX.getMat(), kernelY = _kernelY.getMat();
    if (ddepth < 0) ddepth = src.depth();
    const int type = KX_MAKETYPE(ddepth, src.channels());
    // Rows and columns are both accepted, even mixed, but the two kernels must have the same type.
    KX_Assert(kernelX.type() == kernelY.type() && (kernelX.cols == 1 || kernelX.rows == 1) &&
              (kernelY.cols == 1 || kernelY.rows == 1));
    const auto filter =
        createSeparableLinearFilter(src.type(), type, kernelX, kernelY, anchor, delta, borderType & ~BORDER_ISOLATED);
    applyFilter(*filter, src, _dst, type, borderType);
}

namespace hal {

void filter2D(int srcType, int dstType, int kernelType, uchar* src, size_t srcStep, uchar* dst, size_t dstStep,
              int width, int height, int fullWidth, int fullHeight, int offsetX, int offsetY, uchar* kernel,
              size_t kernelStep, int kernelWidth, int kernelHeight, int anchorX, int anchorY, double delta,
              int borderType, bool) {
    // The flag for isolation is dropped and not looked at again: what counts as the image is told
    // by the full size and the offset alone. The anchor is handed on as given.
    const auto filter =
        createLinearFilter(srcType, dstType, Mat(kernelHeight, kernelWidth, kernelType, kernel, kernelStep),
                           Point(anchorX, anchorY), delta, borderType & ~BORDER_ISOLATED);
    // A header over the caller's memory, which the filter writes to directly; `dstStep` may exceed
    // the bytes of a row.
    Mat result(height, width, dstType, dst, dstStep);
    // The source header covers only the part to be filtered. The full size and the offset tell
    // where it lies in the image, so they must match the memory around `src`.
    filter->apply(Mat(height, width, srcType, src, srcStep), result, Size(fullWidth, fullHeight),
                  Point(offsetX, offsetY));
}

void sepFilter2D(int srcType, int dstType, int kernelType, uchar* src, size_t srcStep, uchar* dst, size_t dstStep,
                 int width, int height, int fullWidth, int fullHeight, int offsetX, int offsetY, uchar* kernelX,
                 int kernelXLength, uchar* kernelY, int kernelYLength, int anchorX, int anchorY, double delta,
                 int borderType) {
    // The lengths count weights, not bytes. Both arrays are wrapped as single rows of
    // `kernelType`, without a copy.
    const auto filter = createSeparableLinearFilter(srcType, dstType, Mat(1, kernelXLength, kernelType, kernelX),
                                                    Mat(1, kernelYLength, kernelType, kernelY), Point(anchorX, anchorY),
                                                    delta, borderType & ~BORDER_ISOLATED);
    Mat result(height, width, dstType, dst, dstStep);
    filter->apply(Mat(height, width, srcType, src, srcStep), result, Size(fullWidth, fullHeight),
                  Point(offsetX, offsetY));
}

// Null whatever the arguments, so a caller has to test the pointer before using it.
Ptr<Filter2D> Filter2D::create(uchar*, size_t, int, int, int, int, int, int, int, int, int, double, int, bool, bool) {
    return nullptr;
}
Ptr<SepFilter2D> SepFilter2D::create(uchar*, int, uchar*, int, int, int, int, int, int, double, int) { return nullptr; }

}  // namespace hal
}  // namespace kx
