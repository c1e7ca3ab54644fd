// What callers from C need beyond the public functions.
#pragma once

#include "imgproc/src/measurement/histogram_bins.hpp"
#include "kestrix2/core/sparse.hpp"

namespace kx {

// Counts into a sparse histogram. Its values are 32F or, on demand, remain integers.
void calcSparseHist(const Mat* images, int nimages, const int* channels, const Mat& mask, SparseMat& hist,
                    const BinLayout& layout, bool accumulate, bool keepIntegers);

}  // namespace kx
