// What lies beyond the edges of an array.
#include <cstring>

#include "core/src/arrays/outputs.hpp"
#include "core/src/copying/copy.hpp"
#include "core/src/copying/row_border.hpp"
#include "kestrix2/core/copy.hpp"

namespace kx {

// Adds a border around an array, and maps a coordinate outside of a row or column to the element
// that stands in for it. copyMakeBorder first uses up real pixels around a submatrix, then creates
// the output, copies the source into its middle and fills in what is left. A constant border is
// filled with one packed element; other kinds are continued from the middle, sides first and then
// whole rows. The row step relies on borderInterpolate giving an index inside the middle for these
// kinds.
int borderInterpolate(int p, int len, int borderType) {
    if (0 <= p && p < len) return p;
    // The remainder of a negative p is negative in C++, so the period is added once; 64 bits keep
    // that sum from overflowing.
    const auto modulo = [p](int64 period) { return (p % period + period) % period; };
    switch (borderType) {
        case BORDER_CONSTANT:
            return -1;
        case BORDER_REPLICATE:
            KX_Assert(len > 0);
            return p < 0 ? 0 : len - 1;
        case BORDER_REFLECT:
        case BORDER_REFLECT_101: {
            KX_Assert(len > 0);
            // A mirror that doesn't repeat the last element would have a period of 0 here, and the
            // modulo would divide by it.
            if (len == 1) return 0;
            const int64 twice = borderType == BORDER_REFLECT;  // whether the mirror repeats the last element
            const int64 period = 2 * (len - 1 + twice), q = modulo(period);
            // For len 5 and p = -1, BORDER_REFLECT has period 10 and q = 9, which gives min(9, 0)
            // = 0; BORDER_REFLECT_101 has period 8 and q = 7, which gives min(7, 1) = 1.
            return static_cast<int>(std::min(q, period - twice - q));
        }
        case BORDER_WRAP:
            KX_Assert(len > 0);
            return static_cast<int>(modulo(len));
        default:
            KX_Error(Error::BadArgument, "Unknown/unsupported border type");
    }
}

namespace {

// The element of a constant border.
void packValue(const Scalar& value, int type, uchar* elem) {
    const int cn = KX_MAT_CN(type);
    if (cn > 4) {
        // A Scalar has four values, so more channels than that can only be filled if the four
        // agree.
        KX_CheckIn("copyMakeBorder", value == Scalar::all(value[0]),
                   "value[0] == value[1] && value[0] == value[2] && value[0] == value[3]");
        scalarToRawData(value, elem, KX_MAT_DEPTH(type), cn);
    } else {
        scalarToRawData(value, elem, type);
    }
}

// A border of one and the same element around the middle part of an array.
void fillBorder(Mat& dst, const Rect& middle, const uchar* elem) {
    const auto fill = [&](int x, int y, int width, int height) {
        const size_t esz = dst.elemSize();
        if (width > 0 && height > 0) fillRows(elem, esz, dst.ptr(y) + x * esz, dst.step[0], width, height);
    };
    const int right = middle.br().x, bottom = middle.br().y;
    fill(0, middle.y, middle.x, middle.height);
    fill(right, middle.y, dst.cols - right, middle.height);
    // The rows above and below span the full width and so include the corners.
    fill(0, 0, dst.cols, middle.y);
    fill(0, bottom, dst.cols, dst.rows - bottom);
}

// A border that continues the middle part: first its rows to both sides, then whole rows upwards and downwards.
void continueBorder(Mat& dst, const Rect& middle, int borderType) {
    const int width = middle.width, height = middle.height;
    const size_t esz = dst.elemSize(), step = dst.step[0];
    uchar* const rows = dst.ptr(middle.y, middle.x);
    const RowBorder border(-middle.x, width, dst.cols - middle.x, borderType, esz);
    // Has to come before the rows are copied, since these take their corners from the finished
    // sides.
    border.write(rows, step, rows, step, height);

    const auto copyRows = [&](int begin, int end) {
        for (int y = begin; y < end; y++)
            std::memcpy(dst.ptr(middle.y + y), dst.ptr(middle.y + borderInterpolate(y, height, borderType)),
                        dst.cols * esz);
    };
    copyRows(-middle.y, 0);
    copyRows(height, dst.rows - middle.y);
}

}  // namespace

void copyMakeBorder(InputArray _src, OutputArray _dst, int top, int bottom, int left, int right, int borderType,
                    const Scalar& value) {
    KX_Assert(top >= 0 && bottom >= 0 && left >= 0 && right >= 0 && _src.dims() <= 2);
    Mat src = _src.getMat();
    if (src.isSubmatrix() && !src.empty() && !(borderType & BORDER_ISOLATED)) {
        Size whole;
        Point ofs;
        src.locateROI(whole, ofs);
        // Real rows replace made-up ones: with top 3 and two rows above the submatrix, the source
        // grows by two and one row is left to fill. The output keeps its size.
        const int dtop = std::min(ofs.y, top), dbottom = std::min(whole.height - src.rows - ofs.y, bottom);
        const int dleft = std::min(ofs.x, left), dright = std::min(whole.width - src.cols - ofs.x, right);
        src.adjustROI(dtop, dbottom, dleft, dright);
        top -= dtop;
        bottom -= dbottom;
        left -= dleft;
        right -= dright;
    }
    borderType &= ~BORDER_ISOLATED;

    // In 64 bits, so that a sum too large for int is caught by the check below.
    const int64 rows = int64(src.rows) + top + bottom, cols = int64(src.cols) + left + right;
    KX_Assert(rows <= INT_MAX && cols <= INT_MAX);
    const bool hasBorder = rows > 0 && cols > 0 && (rows > src.rows || cols > src.cols);
    alignas(double) uchar elem[KX_CN_MAX * sizeof(double)];
    // The value is packed and the border type is tested before the output is created, so a refused
    // call leaves the destination alone.
    if (hasBorder && borderType == BORDER_CONSTANT) packValue(value, src.type(), elem);
    if (hasBorder) borderInterpolate(-1, std::min(src.rows, src.cols), borderType);  // refuses what has no border

    Mat dst = createOutput(_dst, static_cast<int>(rows), static_cast<int>(cols), src.type(), {&src});
    const Rect middle(left, top, src.cols, src.rows);
    if (!src.empty()) src.copyTo(dst(middle));
    if (!hasBorder) return;
    if (borderType == BORDER_CONSTANT)
        fillBorder(dst, middle, elem);
    else
        continueBorder(dst, middle, borderType);
}

}  // namespace kx
