#pragma once

#include "kestrix2/core/mat.hpp"

namespace kx {

// Writes the Euclidean distance of every pixel of `src` (8U) to the nearest 0 into `dst` (32F of the same size).
void trueDistTrans(const Mat& src, const Mat& dst);

}  // namespace kx
