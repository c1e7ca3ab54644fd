// Linear filters for callers from C.
#include "core/src/legacy/arrays_c.hpp"
#include "kestrix2/imgproc/filtering.hpp"
#include "kestrix2/imgproc/imgproc_c.h"

using namespace kx;

// Runs the C++ filters on C arrays, with replicated borders, after checking that source and
// destination agree in size and channels. The destination's own depth is requested as the result
// depth, so the caller picks it by choosing the array.
void kxFilter2D(const KxArr* srcarr, KxArr* dstarr, const KxMat* kernel, KxPoint anchor) {
    const Mat src = operand(srcarr);
    ResultMat dst(dstarr);
    KX_Assert(src.size() == dst.size() && src.channels() == dst.channels());
    filter2D(src, dst, dst.depth(), operand(kernel), Point(anchor.x, anchor.y), 0, BORDER_REPLICATE);
}

void kxSobel(const KxArr* srcarr, KxArr* dstarr, int dx, int dy, int aperture) {
    const Mat src = operand(srcarr);
    ResultMat dst(dstarr);
    KX_Assert(src.size() == dst.size() && src.channels() == dst.channels());
    const ZebImage* const image = as<ZebImage>(srcarr);
    // Flipping the rows changes the sign of odd derivatives in y only: dy = 1 gets scale -1, dy =
    // 2 keeps 1.
    const bool isReversed = image && image->origin && dy % 2 != 0;  // rows go upwards
    Sobel(src, dst, dst.depth(), dx, dy, aperture, isReversed ? -1 : 1, 0, BORDER_REPLICATE);
}

void kxLaplace(const KxArr* srcarr, KxArr* dstarr, int aperture) {
    const Mat src = operand(srcarr);
    ResultMat dst(dstarr);
    KX_Assert(src.size() == dst.size() && src.channels() == dst.channels());
    Laplacian(src, dst, dst.depth(), aperture, 1, 0, BORDER_REPLICATE);
}
