// Means of bytes over rectangles, as bytes: the box filter that is used most.
#pragma once

#include "imgproc/src/filters/padded_rows.hpp"

namespace kx {

// Whether there is a fast way. Where not, the filter engine finds the same means.
bool canMeanBytes(int cn, Size ksize);

// `rows` are padded for the kernel.
void meanBytes(const PaddedRows& rows, Mat& dst, Size ksize, Point anchor);

}  // namespace kx
