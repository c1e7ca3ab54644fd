// Rows of a million pixels: signals, and films that hold a picture in each row.
//
// They are filtered in parts, so that what a filter keeps of the rows under its kernel stays in the cache.
#pragma once

#include <algorithm>

#include "kestrix2/core/mat.hpp"

namespace kx {

// Calls f(columns) for every part, or once for rows that aren't long. Under the kernels of a part are `beside` pixels
// more than it has.
template <class F>
void forParts(int cols, int beside, F f) {
    int64 part = 1 << 13;  // of whole blocks: some filters round what is left behind the last one in another way
    while (part < 4 * int64(beside)) part *= 2;
    const int step = cols < 8 * part ? cols : static_cast<int>(part);
    for (int x = 0; x < cols; x += step) f(Range(x, std::min(x + step, cols)));
}

// Calls f(src, dst, x) for the parts of an image and of its result, which begin at column x. The result may be in
// place: while a part is filtered, the pixels to its left are as they were.
template <class F>
void forParts(const Mat& src, Mat dst, int beside, F f) {
    Mat before;
    const auto exchange = [&](int x) {
        const size_t size = before.cols * before.elemSize();
        for (int y = 0; y < before.rows; y++)
            std::swap_ranges(before.ptr(y), before.ptr(y) + size, dst.ptr(y, x - before.cols));
    };
    forParts(src.cols, beside, [&](Range columns) {
        Mat out = dst.colRange(columns), last;
        if (dst.data == src.data && columns.end < src.cols)
            last = src.colRange(columns.end - beside, columns.end).clone();
        exchange(columns.start);
        f(src.colRange(columns), out, columns.start);
        exchange(columns.start);
        before = last;
    });
}

}  // namespace kx
