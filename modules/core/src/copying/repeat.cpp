// An array again and again, as tiles.
#include <cstring>

#include "core/src/arrays/outputs.hpp"
#include "core/src/copying/copy.hpp"
#include "kestrix2/core/copy.hpp"

namespace kx {

void repeat(InputArray _src, int ny, int nx, OutputArray _dst) {
    KX_Assert(_src.getObj() != _dst.getObj());
    KX_Assert(_src.dims() <= 2);
    KX_Assert(ny > 0 && nx > 0);
    Mat src = _src.getMat();
    const int64 rows = int64(src.rows) * ny, cols = int64(src.cols) * nx;
    KX_Assert(rows <= INT_MAX && cols <= INT_MAX);
    Mat dst = createOutput(_dst, static_cast<int>(rows), static_cast<int>(cols), src.type(), {&src});
    if (src.empty()) return;
    for (int y = 0; y < src.rows; y++) fillRows(src.ptr(y), src.cols * src.elemSize(), dst.ptr(y), 0, nx, 1);
    for (int y = src.rows; y < dst.rows; y++) std::memcpy(dst.ptr(y), dst.ptr(y - src.rows), dst.cols * dst.elemSize());
}

Mat repeat(const Mat& src, int ny, int nx) {
    if (ny == 1 && nx == 1) return src;
    Mat dst;
    repeat(src, ny, nx, dst);
    return dst;
}

}  // namespace kx
