// Warps, their maps and matrices for callers from C.
#include "core/src/legacy/arrays_c.hpp"
#include "kestrix2/imgproc/geometry.hpp"
#include "kestrix2/imgproc/imgproc_c.h"

using namespace kx;

namespace {

// Runs geometric transforms for C callers and returns their matrices in the caller's storage. One
// flag bit selects the border: with it, pixels from outside the source get the fill value; without
// it, they keep what the destination held. The size of the destination sets the size of the
// output. The functions that compute a matrix all finish in returnMatrix, which converts to the
// caller's depth.
int borderOf(int flags) { return flags & WARP_FILL_OUTSIDE ? BORDER_CONSTANT : BORDER_TRANSPARENT; }

// Writes a matrix into the caller's, whatever its depth.
KxMat* returnMatrix(const Mat& M, KxMat* mapMatrix, const char* function = __builtin_FUNCTION()) {
    const ResultMat M0(mapMatrix);
    // The default argument is evaluated where returnMatrix is called, so these checks name the
    // function that called it.
    KX_AssertIn(function, M.size() == M0.size());
    KX_AssertIn(function, M0.channels() == 1);
    // Size and channels already agree, so just the depth may change, for example from double to
    // float.
    M.convertTo(M0, M0.type());
    return mapMatrix;
}

// Relies on both point types being two floats, x and then y, with the same layout.
const Point2f* points(const KxPoint2D32f* p) { return reinterpret_cast<const Point2f*>(p); }

}  // namespace

void kxWarpAffine(const KxArr* srcarr, KxArr* dstarr, const KxMat* mapMatrix, int flags, KxScalar fillValue) {
    const Mat src = operand(srcarr), matrix = operand(mapMatrix);
    const ResultMat dst(dstarr);
    KX_Assert(src.type() == dst.type());
    warpAffine(src, dst, matrix, dst.size(), flags, borderOf(flags), fromC(fillValue));
}

void kxWarpPerspective(const KxArr* srcarr, KxArr* dstarr, const KxMat* mapMatrix, int flags, KxScalar fillValue) {
    const Mat src = operand(srcarr), matrix = operand(mapMatrix);
    const ResultMat dst(dstarr);
    KX_Assert(src.type() == dst.type());
    warpPerspective(src, dst, matrix, dst.size(), flags, borderOf(flags), fromC(fillValue));
}

void kxRemap(const KxArr* srcarr, KxArr* dstarr, const KxArr* _mapx, const KxArr* _mapy, int flags,
             KxScalar fillValue) {
    const Mat src = operand(srcarr), mapx = operand(_mapx), mapy = operand(_mapy);
    const ResultMat dst(dstarr);
    // The map has one entry for each destination pixel, so these two sizes must agree, while the
    // source may have another size.
    KX_Assert(src.type() == dst.type() && dst.size() == mapx.size());
    // Just the interpolation bits go on to remap; the fill bit is read separately by borderOf.
    remap(src, dst, mapx, mapy, flags & INTER_MASK, borderOf(flags), fromC(fillValue));
}

void kxConvertMaps(const KxArr* arr1, const KxArr* arr2, KxArr* dstarr1, KxArr* dstarr2) {
    const Mat map1 = operand(arr1), map2 = operand(arr2);
    ResultMat dst1(dstarr1), dst2(dstarr2);
    // Adds the difference of the two type codes, which relabels this header from signed to
    // unsigned and leaves the stored data alone.
    if (dst2.type() == KX_16SC1) dst2.flags += KX_16UC1 - KX_16SC1;  // the fractions look the same in both
    convertMaps(map1, map2, dst1, dst2, dst1.type(), !dstarr2);      // with no place for fractions, the nearest pixels
    KX_Check(dst1.arrived(), "dstMap1.data == dstMap1_0.data");
    // The second map may be absent or end up empty, but if it holds anything, it must be in the
    // caller's array.
    KX_Check(!dstarr2 || dst2.empty() || dst2.arrived(), "dstMap2.data == dstMap2_0.data");
}

void kxLinearPolar(const KxArr* srcarr, KxArr* dstarr, KxPoint2D32f center, double maxRadius, int flags) {
    const Mat src = operand(srcarr);
    const ResultMat dst(dstarr);
    KX_Assert(src.size == dst.size);
    KX_Assert(src.type() == dst.type());
    linearPolar(src, dst, Point2f(center.x, center.y), maxRadius, flags);
}

void kxLogPolar(const KxArr* srcarr, KxArr* dstarr, KxPoint2D32f center, double magnitudeScale, int flags) {
    const Mat src = operand(srcarr);
    const ResultMat dst(dstarr);
    KX_Assert(src.size == dst.size);
    KX_Assert(src.type() == dst.type());
    logPolar(src, dst, Point2f(center.x, center.y), magnitudeScale, flags);
}

KxMat* kx2DRotationMatrix(KxPoint2D32f center, double angle, double scale, KxMat* mapMatrix) {
    return returnMatrix(getRotationMatrix2D(Point2f(center.x, center.y), angle, scale), mapMatrix);
}

KxMat* kxGetAffineTransform(const KxPoint2D32f* src, const KxPoint2D32f* dst, KxMat* mapMatrix) {
    // Both pointers must lead to three points, as three pairs determine an affine map.
    return returnMatrix(getAffineTransform(points(src), points(dst)), mapMatrix);
}

KxMat* kxGetPerspectiveTransform(const KxPoint2D32f* src, const KxPoint2D32f* dst, KxMat* mapMatrix) {
    // Here four points are read from each pointer, as a perspective map needs four pairs.
    return returnMatrix(getPerspectiveTransform(points(src), points(dst)), mapMatrix);
}
