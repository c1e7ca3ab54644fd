// Smoothing of 8U images by mirrored weights, exact: the same bytes on every processor.
//
// Weights have 8 fraction bits. A row is smoothed first: its sums keep these bits and end at 65535. The sums down the
// columns are exact; halves round up.
#pragma once

#include <vector>

#include "imgproc/src/filters/padded_rows.hpp"

namespace kx {

// An odd number of weights in 256ths, each equal to the one mirrored at the middle.
using FixedKernel = std::vector<int>;

// `rows` are padded for neighbourhoods as wide as the one kernel and as high as the other, around their middles.
void smoothFixed(const PaddedRows& rows, Mat& dst, const FixedKernel& kernelX, const FixedKernel& kernelY);

}  // namespace kx
