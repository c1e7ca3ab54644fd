// Thresholds, sums, edges and corners for callers from C.
#include <optional>

#include "core/src/legacy/arrays_c.hpp"
#include "kestrix2/imgproc/imgproc_c.h"
#include "kestrix2/imgproc/measurement.hpp"

using namespace kx;

// Wraps the caller's arrays in matrix headers, checks that the destinations fit, and lets the C++
// functions do the work. Sources pass through operand and destinations through ResultMat. The
// destinations belong to the caller, so their size and type are mostly checked before the call.
// kxIntegral instead checks afterwards that the results arrived in the caller's arrays. Corners
// are the exception among the outputs: they are collected in a vector and then copied to a plain
// array.
double kxThreshold(const KxArr* srcarr, KxArr* dstarr, double thresh, double maxValue, int type) {
    const Mat src = operand(srcarr);
    ResultMat dst(dstarr);
    KX_Assert(src.size == dst.size && src.channels() == dst.channels() &&
              (src.depth() == dst.depth() || dst.depth() == KX_8U));
    if (src.depth() == dst.depth()) return threshold(src, dst, thresh, maxValue, type);
    // A byte destination for a deeper source needs a detour: the threshold is applied at the
    // source's own depth, and just the finished result is narrowed to bytes. Narrowing first would
    // compare changed values.
    Mat result;
    thresh = threshold(src, result, thresh, maxValue, type);
    result.convertTo(dst, KX_8U);
    return thresh;
}

void kxAdaptiveThreshold(const KxArr* srcarr, KxArr* dstarr, double maxValue, int method, int type, int blockSize,
                         double offset) {
    const Mat src = operand(srcarr);
    ResultMat dst(dstarr);
    KX_Assert(src.size == dst.size && src.type() == dst.type());
    adaptiveThreshold(src, dst, maxValue, method, type, blockSize, offset);
}

void kxIntegral(const KxArr* image, KxArr* sumImage, KxArr* sqSumImage, KxArr* tiltedSumImage) {
    const Mat src = operand(image);
    ResultMat sum(sumImage);
    // Both further sums are optional. A null pointer leaves its optional empty, and the lambda
    // below then passes noArray() in its place.
    std::optional<ResultMat> sqsum, tilted;
    if (sqSumImage) sqsum.emplace(sqSumImage);
    if (tiltedSumImage) tilted.emplace(tiltedSumImage);
    const auto output = [](std::optional<ResultMat>& m) { return m ? _InputOutputArray(*m) : noArray(); };
    // The depth of the caller's sum array decides the depth in which the sums are computed.
    integral(src, sum, output(sqsum), output(tilted), sum.depth());
    // Outputs that were not asked for are skipped here; the plain sum is required.
    KX_Check(sum.arrived() && (!sqsum || sqsum->arrived()) && (!tilted || tilted->arrived()),
             "sum.data == sum0.data && sqsum.data == sqsum0.data && tilted.data == tilted0.data");
}

void kxCanny(const KxArr* image, KxArr* edges, double threshold1, double threshold2, int aperture) {
    const Mat src = operand(image);
    ResultMat dst(edges);
    KX_Assert(src.size == dst.size && src.depth() == KX_8U && dst.type() == KX_8U);
    // The aperture carries two things: its low byte is the size, and its sign asks for true
    // gradient lengths. A 3 with the highest bit set is negative, so it gives size 3 and true.
    Canny(src, dst, threshold1, threshold2, aperture & 255, aperture < 0);
}

void kxCornerMinEigenVal(const KxArr* image, KxArr* result, int blockSize, int aperture) {
    const Mat src = operand(image);
    ResultMat dst(result);
    KX_Assert(src.size() == dst.size() && dst.type() == KX_32FC1);
    cornerMinEigenVal(src, dst, blockSize, aperture, BORDER_REPLICATE);
}

void kxCornerHarris(const KxArr* image, KxArr* result, int blockSize, int aperture, double k) {
    const Mat src = operand(image);
    ResultMat dst(result);
    KX_Assert(src.size() == dst.size() && dst.type() == KX_32FC1);
    cornerHarris(src, dst, blockSize, aperture, k, BORDER_REPLICATE);
}

void kxCornerEigenValsAndVecs(const KxArr* image, KxArr* result, int blockSize, int aperture) {
    const Mat src = operand(image);
    ResultMat dst(result);
    // Six floats belong to each source pixel. For 10 source columns the check accepts 10 columns
    // of 6 channels as well as 60 columns of one channel.
    KX_Check(src.rows == dst.rows && src.cols * 6 == dst.cols * dst.channels() && dst.depth() == KX_32F,
             "src.rows == dst.rows && src.cols*6 == dst.cols*dst.channels() && dst.depth() == KX_32F");
    cornerEigenValsAndVecs(src, dst, blockSize, aperture, BORDER_REPLICATE);
}

void kxPreCornerDetect(const KxArr* image, KxArr* result, int aperture) {
    const Mat src = operand(image);
    ResultMat dst(result);
    KX_Assert(src.size() == dst.size() && dst.type() == KX_32FC1);
    preCornerDetect(src, dst, aperture, BORDER_REPLICATE);
}

void kxGoodFeaturesToTrack(const KxArr* image, KxArr*, KxArr*, KxPoint2D32f* corners, int* cornerCount,
                           double qualityLevel, double minDistance, const KxArr* mask, int blockSize, int useHarris,
                           double k) {
    const Mat src = operand(image), selected = operand(mask);
    KX_Check(corners && cornerCount, "_corners && _corner_count");
    std::vector<Point2f> found;
    // *cornerCount goes in as the maximum passed to the search and is overwritten below with the
    // number found. The gradient size is fixed at 3, and the two unnamed arrays are not used.
    goodFeaturesToTrack(src, found, *cornerCount, qualityLevel, minDistance, selected, blockSize, 3, useHarris != 0, k);
    // Copies without a bound of its own, so corners must have room for as many points as the
    // search returns.
    std::transform(found.begin(), found.end(), corners, [](Point2f p) { return KxPoint2D32f{p.x, p.y}; });
    *cornerCount = static_cast<int>(found.size());
}
