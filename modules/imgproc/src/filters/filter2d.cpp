// Correlation with kernels.
#include "imgproc/src/filters/engine.hpp"
#include "imgproc/src/filters/kernel.hpp"
#include "kestrix2/core/arithm.hpp"
#include "kestrix2/imgproc/filter.hpp"
#include "kestrix2/imgproc/filtering.hpp"
#include "kestrix2/imgproc/hal/filter.hpp"

namespace kx {

namespace {

// From this many weights on, Fourier transforms cost less.
constexpr size_t largeKernel = 50;

// Correlates into a matrix of its own and copies or converts from there, so `dst` may share pixels
// with `src` without overwriting any still to be read. `anchor` is handed on as it is and must no
// longer be -1.
void filterByTransforms(const Mat& src, OutputArray dst, int type, const Mat& kernel, Point anchor, double delta,
                        int borderType) {
    Mat sums;
    if (src.channels() == 1 || delta == 0) {
        crossCorr(src, kernel, sums, src.size(), type, anchor, delta, borderType);
        return sums.copyTo(dst);
    }
    // The sums stay in floating point until `delta` is added, since 8U would cut them off too
    // early: a sum of 300 with a delta of -100 has to give 200, not 255 - 100 = 155.
    const int depth = KX_MAT_DEPTH(type), sumType = KX_MAKETYPE(std::max(depth, int(KX_32F)), src.channels());
    crossCorr(src, kernel, sums, src.size(), sumType, anchor, 0, borderType);
    // `values` shares its data with `sums`, so the addition changes both. With one channel, each
    // element gets the first value of the Scalar, the only one that `delta` sets.
    Mat values = sums.reshape(1);  // there may be more channels than a Scalar has values
    add(values, Scalar(delta), values);
    sums.convertTo(dst, depth);
}

}  // namespace

void filter2D(InputArray _src, OutputArray _dst, int ddepth, InputArray _kernel, Point anchor, double delta,
              int borderType) {
    const Mat src = _src.getMat();
    const Mat kernel = _kernel.getMat();
    if (ddepth < 0) ddepth = src.depth();
    const int type = KX_MAKETYPE(ddepth, src.channels());
    // Resolves -1 before the ways part. An empty kernel fails here, as no anchor lies inside it.
    anchor = normalizeAnchor(anchor, kernel.size());
    // A 7x7 kernel has 49 weights and goes to the engine, a 5x10 one goes to the transforms. Empty
    // images take the engine's way whatever the kernel.
    if (kernel.total() >= largeKernel && !src.empty())
        return filterByTransforms(src, _dst, type, kernel, anchor, delta, borderType);
    const auto filter = createLinearFilter(src.type(), type, kernel, anchor, delta, borderType & ~BORDER_ISOLATED);
    applyFilter(*filter, src, _dst, type, borderType);
}

void sepFilter2D(InputArray _src, OutputArray _dst, int ddepth, InputArray _kernelX, InputArray _kernelY, Point anchor,
                 double delta, int borderType) {
    const Mat src = _src.getMat();
    const Mat kernelX = _kernelX.getMat(), kernelY = _kernelY.getMat();
    if (ddepth < 0) ddepth = src.depth();
    const int type = KX_MAKETYPE(ddepth, src.channels());
    // Each kernel may be a row or a column, but both need the same type. The anchor isn't resolved
    // here: -1 is handed on.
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
    // Wraps the caller's memory without a copy. Only the depth is passed on below, so `dstType`
    // must have as many channels as `srcType` for the result to fit this matrix.
    Mat result(height, width, dstType, dst, dstStep);
    // `src` points to the first pixel of the part to be filtered. For an offset of (2, 1), viewOf
    // steps back one row and two pixels, so the full size must describe memory that can be read.
    kx::filter2D(viewOf(srcType, src, srcStep, result.size(), Size(fullWidth, fullHeight), Point(offsetX, offsetY)),
                 result, result.depth(), Mat(kernelHeight, kernelWidth, kernelType, kernel, kernelStep),
                 Point(anchorX, anchorY), delta, borderType);
}

void sepFilter2D(int srcType, int dstType, int kernelType, uchar* src, size_t srcStep, uchar* dst, size_t dstStep,
                 int width, int height, int fullWidth, int fullHeight, int offsetX, int offsetY, uchar* kernelX,
                 int kernelXLength, uchar* kernelY, int kernelYLength, int anchorX, int anchorY, double delta,
                 int borderType) {
    Mat result(height, width, dstType, dst, dstStep);
    // One-row headers over the weights meet the check for single rows or columns, and both have
    // `kernelType`.
    kx::sepFilter2D(viewOf(srcType, src, srcStep, result.size(), Size(fullWidth, fullHeight), Point(offsetX, offsetY)),
                    result, result.depth(), Mat(1, kernelXLength, kernelType, kernelX),
                    Mat(1, kernelYLength, kernelType, kernelY), Point(anchorX, anchorY), delta, borderType);
}

// Null whatever the arguments, so a caller has to test the pointer before using it.
Ptr<Filter2D> Filter2D::create(uchar*, size_t, int, int, int, int, int, int, int, int, int, double, int, bool, bool) {
    return nullptr;
}
Ptr<SepFilter2D> SepFilter2D::create(uchar*, int, uchar*, int, int, int, int, int, int, double, int) { return nullptr; }

}  // namespace hal
}  // namespace kx
