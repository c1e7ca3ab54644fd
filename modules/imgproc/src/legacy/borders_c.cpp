// Borders around images for callers from C.
#include "core/src/legacy/arrays_c.hpp"
#include "kestrix2/core/copy.hpp"
#include "kestrix2/imgproc/imgproc_c.h"

using namespace kx;

void kxCopyMakeBorder(const KxArr* srcarr, KxArr* dstarr, KxPoint offset, int borderType, KxScalar value) {
    const Mat src = operand(srcarr);
    ResultMat dst(dstarr);
    KX_Assert(dst.type() == src.type());
    // The lower and right borders are what `dst` has left over: 4 rows at offset 3 in 10 rows
    // leave 10 - 4 - 3 = 3 below.
    copyMakeBorder(src, dst, offset.y, dst.rows - src.rows - offset.y, offset.x, dst.cols - src.cols - offset.x,
                   borderType, fromC(value));
}
