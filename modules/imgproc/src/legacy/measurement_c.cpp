// Thresholds, sums, edges and corners for callers from C.
#include <optional>

#include "core/src/legacy/arrays_c.hpp"
#include "kestrix2/imgproc/imgproc_c.h"
#include "kestrix2/imgproc/measurement.hpp"

using namespace kx;

double kxThreshold(const KxArr* srcarr, KxArr* dstarr, double thresh, double maxValue, int type) {
    const Mat src = kxarrToMat(srcarr);
    ResultMat dst(dstarr);
    KX_Assert(src.size == dst.size && src.channels() == dst.channels() &&
              (src.depth() == dst.depth() || dst.depth() == KX_8U));
    if (src.depth() == dst.depth()) return threshold(src, dst, thresh, maxValue, type);
    Mat result;
    thresh = threshold(src, result, thresh, maxValue, type);
    result.convertTo(dst, KX_8U);
    return thresh;
}

void kxIntegral(const KxArr* image, KxArr* sumImage, KxArr* sqSumImage, KxArr* tiltedSumImage) {
    const Mat src = kxarrToMat(image);
    ResultMat sum(sumImage);
    std::optional<ResultMat> sqsum, tilted;
    if (sqSumImage) sqsum.emplace(sqSumImage);
    if (tiltedSumImage) tilted.emplace(tiltedSumImage);
    const auto output = [](std::optional<ResultMat>& m) { return m ? _InputOutputArray(*m) : noArray(); };
    integral(src, sum, output(sqsum), output(tilted), sum.depth());
    KX_Check(sum.arrived() && (!sqsum || sqsum->arrived()) && (!tilted || tilted->arrived()),
             "sum.data == sum0.data && sqsum.data == sqsum0.data && tilted.data == tilted0.data");
}

void kxCanny(const KxArr* image, KxArr* edges, double threshold1, double threshold2, int aperture) {
    const Mat src = kxarrToMat(image);
    ResultMat dst(edges);
    KX_Assert(src.size == dst.size && src.depth() == KX_8U && dst.type() == KX_8U);
    Canny(src, dst, threshold1, threshold2, aperture & 255, aperture < 0);
}
