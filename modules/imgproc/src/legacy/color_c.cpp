// Color conversion for callers from C.
#include "core/src/legacy/arrays_c.hpp"
#include "kestrix2/imgproc/color.hpp"
#include "kestrix2/imgproc/imgproc_c.h"

using namespace kx;

void kxCvtColor(const KxArr* srcarr, KxArr* dstarr, int code) {
    const Mat src = operand(srcarr);
    ResultMat dst(dstarr);
    KX_Assert(src.depth() == dst.depth());
    cvtColor(src, dst, code, dst.channels());
    // The number of channels comes from the caller's array, and the result must have landed there,
    // not in newly allocated memory.
    KX_Check(dst.arrived(), "dst.data == dst0.data");
}
