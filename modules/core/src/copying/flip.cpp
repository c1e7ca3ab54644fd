// Mirror images.
#include <cstring>

#include "core/src/arrays/outputs.hpp"
#include "core/src/copying/copy.hpp"
#include "core/src/copying/reverse.hpp"
#include "kestrix2/core/copy.hpp"
#include "kestrix2/core/memory.hpp"

namespace kx {

namespace {

using MoveFunc = void (*)(const uchar* src, uchar* dst, size_t n, size_t esz);

void copyRow(const uchar* src, uchar* dst, size_t n, size_t esz) { std::memcpy(dst, src, n * esz); }

void reverseRow(const uchar* src, uchar* dst, size_t n, size_t esz) {
    withElementSize(
        esz, [=](auto size) { src == dst ? reverseInPlace<size>(dst, n, esz) : reverse<size>(src, dst, n, esz); });
}

// An array without gaps is a row of its elements and a row of its rows. These cost less together if they are short.
// False if there is no better way than row by row.
bool flipTable(const Mat& src, Mat& dst, int flipCode) {
    const size_t esz = src.elemSize(), size = src.cols * esz;
    if (flipCode < 0) {
        reverseRow(src.data, dst.data, src.total(), esz);
        return true;
    }
    if (!withElementSize(size, [](auto known) { return known > 0; })) return false;
    if (flipCode == 0) {
        reverseRow(src.data, dst.data, src.rows, size);
        return true;
    }
    uchar reversed[2048];
    const int most = sizeof reversed / size;
    for (int y = 0; y < src.rows; y += most) {
        const int n = std::min(most, src.rows - y);
        reverseRow(src.ptr(y), reversed, n * src.cols, esz);
        reverseRow(reversed, dst.ptr(y), n, size);  // back into their order
    }
    return true;
}

}  // namespace

void flip(InputArray _src, OutputArray _dst, int flipCode) {
    KX_Assert(_src.dims() <= 2);
    Mat src = _src.getMat();
    if (src.empty()) return _dst.release();
    Mat dst = createOutput(_dst, src, src.type(), {&src});

    const int last = src.rows - 1;
    const size_t cols = src.cols, esz = src.elemSize();
    const bool isTable = last > 16 && cols * esz < 64 && src.isContinuous() && dst.isContinuous();
    if (isTable && flipTable(src, dst, flipCode)) return;
    const MoveFunc move = flipCode == 0 ? copyRow : withElementSize(esz, [](auto size) { return reverse<size>; });
    if (src.data != dst.data) {
        for (int y = 0; y <= last; y++) move(src.ptr(flipCode > 0 ? y : last - y), dst.ptr(y), cols, esz);
    } else if (flipCode > 0) {
        const auto reverseRow = withElementSize(esz, [](auto size) { return reverseInPlace<size>; });
        for (int y = 0; y <= last; y++) reverseRow(dst.ptr(y), cols, esz);
    } else {
        AutoBuffer<uchar> held(cols * esz);
        for (int y = 0; y <= last - y; y++) {  // two rows change places; the middle one keeps its own
            copyRow(dst.ptr(y), held.data(), cols, esz);
            if (y != last - y) move(dst.ptr(last - y), dst.ptr(y), cols, esz);
            move(held.data(), dst.ptr(last - y), cols, esz);
        }
    }
}

}  // namespace kx
