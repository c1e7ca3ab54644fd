// Whole matrices: transposing, joining, diagonals.
#pragma once

#include "kestrix2/core/proxies.hpp"

namespace kx {

// Element (i, j) becomes element (j, i). In place too: a square array keeps its buffer.
KX_API void transpose(InputArray src, OutputArray dst);

// Joins arrays of one type side by side (as many rows each) or below each other (as many columns each). A single array
// counts as the list of its rows. The result may be one of the sources.
KX_API void hconcat(const Mat* src, size_t nsrc, OutputArray dst);
KX_API void hconcat(InputArray src1, InputArray src2, OutputArray dst);
KX_API void hconcat(InputArrayOfArrays src, OutputArray dst);
KX_API void vconcat(const Mat* src, size_t nsrc, OutputArray dst);
KX_API void vconcat(InputArray src1, InputArray src2, OutputArray dst);
KX_API void vconcat(InputArrayOfArrays src, OutputArray dst);

// `s` on the main diagonal, zeros elsewhere.
KX_API void setIdentity(InputOutputArray mtx, const Scalar& s = Scalar(1));

// The sum of the main diagonal, channel by channel.
KX_API Scalar trace(InputArray mtx);

// Copies the upper triangle of a square array onto the lower one, or the lower onto the upper.
KX_API void completeSymm(InputOutputArray mtx, bool lowerToUpper = false);

}  // namespace kx
