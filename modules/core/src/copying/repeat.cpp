// An array again and again, as tiles.
#include <algorithm>

#include "core/src/arrays/outputs.hpp"
#include "core/src/numbers/short_rows.hpp"
#include "kestrix2/core/copy.hpp"

namespace kx {

namespace {

constexpr size_t blockBytes = 16384;  // which stay in the cache

// Repeats the first `period` units up to `end`: copy(x, n) makes the n from x on like the first ones. It is called with
// more each time, up to about `most`.
template <class F>
void grow(size_t period, size_t end, size_t most, F copy) {
    for (size_t x = period, n, length = period; x < end; x += n) {
        n = std::min(length, end - x);
        copy(x, n);
        if (length < most) length = x + n;
    }
}

}  // namespace

void repeat(InputArray _src, int ny, int nx, OutputArray _dst) {
    KX_Assert(_src.getObj() != _dst.getObj());
    KX_Assert(_src.dims() <= 2);
    KX_Assert(ny > 0 && nx > 0);
    Mat src = _src.getMat();
    const int64 rows = int64(src.rows) * ny, cols = int64(src.cols) * nx;
    KX_Assert(rows <= INT_MAX && cols <= INT_MAX);
    Mat dst = createOutput(_dst, static_cast<int>(rows), static_cast<int>(cols), src.type(), {&src});
    if (src.empty()) return;
    const size_t period = src.cols * src.elemSize(), width = dst.cols * dst.elemSize();
    const int strip = static_cast<int>(std::max<size_t>(blockBytes / width, 1));
    for (int y = 0; y < src.rows; y += strip) {
        const int n = std::min(strip, src.rows - y);
        uchar* const to = dst.ptr(y);
        copyRows(src.ptr(y), src.step, to, dst.step, period, n);
        grow(period, width, blockBytes,
             [&](size_t x, size_t size) { copyRows(to, dst.step, to + x, dst.step, size, n); });
    }
    grow(src.rows, dst.rows, strip, [&](size_t y, size_t n) {
        copyRows(dst.data, dst.step, dst.data + y * dst.step, dst.step, width, static_cast<int>(n));
    });
}

Mat repeat(const Mat& src, int ny, int nx) {
    if (ny == 1 && nx == 1) return src;
    Mat dst;
    repeat(src, ny, nx, dst);
    return dst;
}

}  // namespace kx
