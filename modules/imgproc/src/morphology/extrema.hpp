// The smallest or the largest of neighbouring values, on plain rows.
//
// A running value gives way only to one that is smaller (larger). For floating-point numbers this decides what becomes
// of NaN and which of two zeros remains, and so the order in which values are met matters. Functions that say nothing
// of an order are for integers, and for numbers without NaN and negative zeros.
#pragma once

#include "kestrix2/imgproc/morphology.hpp"

namespace kx {

// Lengths and strides count values, steps bytes.
struct Extrema {
    // For each of `count` rows, dst[i] is made of src[i], src[i + stride], ... `ksize` values in all. `room` holds
    // twice the values read of a row; up to a ksize of 4 it may be null.
    void (*alongRows)(const uchar* src, size_t srcStep, uchar* dst, size_t dstStep, int count, int n, int stride,
                      int ksize, uchar* room);

    // Row r of dst is made of rows[r] to rows[r + ksize - 1].
    void (*downColumns)(const uchar* const* rows, uchar* dst, size_t step, int count, int n, int ksize);

    // The same two in the order of a filter: neighbouring results make pairs, counted from the first. Both meet the
    // values that they share, in order; the first one then its own first value, the second one its own last. A single
    // result at the end meets its values in order.
    void (*alongRowInPairs)(const uchar* src, uchar* dst, int pixels, int cn, int ksize);
    void (*downColumnsInPairs)(const uchar* const* rows, uchar* dst, size_t step, int count, int n, int ksize);

    // dst[i] is made of the values at i of all the rows, in order.
    void (*acrossRows)(const uchar* const* rows, int count, uchar* dst, int n);

    // Whether the order of these values matters.
    bool (*isOrderSensitive)(const uchar* src, int n);
};

// For MORPH_ERODE and MORPH_DILATE. What has no such functions is refused in the name of `function`.
const Extrema& extremaOf(int op, int type, const char* function = __builtin_FUNCTION());

// What surrounds an image with a constant border: in the place of the default, a value that never wins. It is infinite
// if each neighbourhood has a pixel of the image; where none may count, it remains in the result, and is finite.
Scalar surroundingValue(int op, int type, const Scalar& borderValue, bool hasPixel);

}  // namespace kx
