// Sums and means over a rectangle.
#include <algorithm>

#include "core/src/arrays/outputs.hpp"
#include "imgproc/src/filters/box_sums.hpp"
#include "imgproc/src/filters/byte_means.hpp"
#include "imgproc/src/filters/engine.hpp"
#include "kestrix2/imgproc/filtering.hpp"

namespace kx {

namespace {

// Turns a request for a sum, mean or sum of squares over a rectangle into a row filter and a
// column filter, which exchange sums through a buffer of sumType, and runs them over the image.
// The kernel's area decides how wide that buffer must be, and the column pass applies the scale of
// 1 / area. Some means of bytes skip the engine and go to meanBytes instead.
int64 areaOf(Size ksize) {
    const int64 area = int64(ksize.width) * ksize.height;
    KX_Check(area <= INT_MAX, "ksize.width * ksize.height <= INT_MAX");
    return area;
}

// A mean over an image of one row or column needs no others.
void keepWithin(const Mat& image, Size& ksize, Point& anchor) {
    const auto keep = [](int length, int& size, int& at) {
        if (length > 1 || size < 1 || at >= size) return;  // what is wrong has to be refused
        size = 1;
        // A kernel 5 high with anchor 2 on a one-row image becomes 1 with anchor 0. A negative
        // anchor stays negative, to be resolved later.
        at = std::min(at, 0);
    };
    keep(image.cols, ksize.width, anchor.x);
    keep(image.rows, ksize.height, anchor.y);
}

}  // namespace

Ptr<FilterEngine> createBoxFilter(int srcType, int dstType, Size ksize, Point anchor, bool normalize, int borderType) {
    const int depth = KX_MAT_DEPTH(srcType), ddepth = KX_MAT_DEPTH(dstType);
    const int64 area = areaOf(ksize);
    // So many values fit a sum of 32 bits. If such a sum is what the caller wants, it wraps.
    const int64 most = depth == KX_8U ? 1 << 23 : depth == KX_16U ? 1 << 15 : 1 << 16;
    // Doubles remain where neither integer case applies, as for floating-point sources. For 8U,
    // 2^23 * 255 = 2139095040 still fits an int.
    int sumDepth = KX_64F;
    // 256 * 255 = 65280 fits 16 bits.
    if (depth == KX_8U && ddepth == KX_8U && area <= 256)
        sumDepth = KX_16U;
    else if (depth <= KX_32S && (area <= most || (!normalize && (ddepth == KX_32S || depth == KX_32S))))
        sumDepth = KX_32S;

    int sumType = KX_MAKETYPE(sumDepth, KX_MAT_CN(srcType));
    const double scale = normalize ? 1. / static_cast<double>(area) : 1.;
    auto rows = getRowSumFilter(srcType, sumType, ksize.width, anchor.x);
    auto columns = getColumnSumFilter(sumType, dstType, ksize.height, anchor.y, scale);
    // Two values of 32S may already be too many. The filters above have refused what they can't combine.
    if (depth == KX_32S && (normalize || ddepth != KX_32S)) {
        // The engine's buffer has to match the wide pair, which exchanges doubles.
        sumType = KX_MAKETYPE(KX_64F, KX_MAT_CN(srcType));
        rows = getWideRowSumFilter(ksize.width, anchor.x);
        columns = getWideColumnSumFilter(dstType, ksize.height, anchor.y, scale);
    }
    return makePtr<FilterEngine>(nullptr, rows, columns, srcType, dstType, sumType, borderType);
}

void boxFilter(InputArray _src, OutputArray _dst, int ddepth, Size ksize, Point anchor, bool normalize,
               int borderType) {
    const Mat src = _src.getMat();
    const int type = KX_MAKETYPE(ddepth < 0 ? src.depth() : ddepth, src.channels());
    if (normalize && (borderType & BORDER_ISOLATED)) keepWithin(src, ksize, anchor);
    // Resolved here because anchor.inside() below needs real positions: widths 4 and 5 both give
    // 2.
    if (anchor.x < 0) anchor.x = ksize.width / 2;
    if (anchor.y < 0) anchor.y = ksize.height / 2;
    // The bare mode is for the comparison and the engine; PaddedRows and applyFilter still get the
    // flag.
    const int border = borderType & ~BORDER_ISOLATED;
    if (normalize && src.depth() == KX_8U && type == src.type() && !src.empty() && border != BORDER_WRAP &&
        anchor.inside(Rect(Point(), ksize)) && canMeanBytes(src.channels(), ksize)) {
        PaddedRows rows(src, ksize, anchor, borderType);
        Mat dst = createOutput(_dst, src.rows, src.cols, type, {&rows.source});
        return rows.forParts(dst, [&](const PaddedRows& part, Mat& out) { meanBytes(part, out, ksize, anchor); });
    }
    const auto filter = createBoxFilter(src.type(), type, ksize, anchor, normalize, border);
    applyFilter(*filter, src, _dst, type, borderType);
}

void blur(InputArray src, OutputArray dst, Size ksize, Point anchor, int borderType) {
    boxFilter(src, dst, -1, ksize, anchor, true, borderType);
}

void sqrBoxFilter(InputArray _src, OutputArray dst, int ddepth, Size ksize, Point anchor, bool normalize,
                  int borderType) {
    const Mat src = _src.getMat();
    const int cn = src.channels();
    // 8U gives 32F by default, while 32F already gives 64F.
    if (ddepth < 0) ddepth = src.depth() < KX_32F ? KX_32F : KX_64F;
    const int type = KX_MAKETYPE(ddepth, cn);
    // A one-row submatrix can have differing rows around it in its parent, so its kernel is cut
    // only if it is isolated.
    const bool alone = (borderType & BORDER_ISOLATED) || !src.isSubmatrix();
    if (normalize && borderType != BORDER_CONSTANT && alone) keepWithin(src, ksize, anchor);
    // Taken after the cut, so that the scale matches the kernel in use.
    const int64 area = areaOf(ksize);
    const double scale = normalize ? 1. / static_cast<double>(area) : 1.;
    const bool wantsInts = src.depth() == KX_8U && KX_MAT_DEPTH(ddepth) == KX_32S;
    // The limit is 33025 pixels: 181 x 181 = 32761 fits, 182 x 182 = 33124 doesn't. Plain integer
    // sums may wrap, so they stay in 32S at any size.
    const bool fits = area <= INT_MAX / (255 * 255) || (wantsInts && !normalize);
    const int sumType = KX_MAKETYPE(src.depth() == KX_8U && fits ? KX_32S : KX_64F, cn);
    const auto rows = getSqrRowSumFilter(src.type(), sumType, ksize.width, anchor.x);
    // columnSums has no entry from double to int, so getColumnSumFilter would refuse a large mean
    // wanted as 32S.
    const auto columns = wantsInts && !fits ? getWideColumnSumFilter(type, ksize.height, anchor.y, scale)
                                            : getColumnSumFilter(sumType, type, ksize.height, anchor.y, scale);
    FilterEngine filter(nullptr, rows, columns, src.type(), type, sumType, borderType & ~BORDER_ISOLATED);
    applyFilter(filter, src, dst, type, borderType);
}

}  // namespace kx
