// Norms: the size of an array, and how far apart two arrays are.
//
// All channels count alike. A mask has one channel of 8U and the size of the array; elements where it is 0 don't take
// part.
#pragma once

#include "kestrix2/core/hal/norm.hpp"
#include "kestrix2/core/proxies.hpp"

namespace kx {

enum NormTypes {
    NORM_INF = 1,       // largest absolute value
    NORM_L1 = 2,        // sum of absolute values
    NORM_L2 = 4,        // Euclidean length
    NORM_L2SQR = 5,     // its square
    NORM_HAMMING = 6,   // number of bits set
    NORM_HAMMING2 = 7,  // number of pairs of bits that are not 0
    NORM_KIND_MASK = 7,
    NORM_REL_FLAG = 8,  // added to a kind: relative to the size of the second array
    NORM_MINMAX = 32    // normalize: to a range of values
};

// Of one array, or of the difference of two of the same size and type. The Hamming kinds take one channel of 8U and
// apply the mask bit by bit. `NORM_INF` passes over NaN.
KX_API double norm(InputArray src, int normType = NORM_L2, InputArray mask = noArray());
KX_API double norm(InputArray src1, InputArray src2, int normType = NORM_L2, InputArray mask = noArray());

// The peak signal-to-noise ratio in decibels, where R is the largest value there can be. Finite for equal arrays.
KX_API double PSNR(InputArray src1, InputArray src2, double R = 255);

// The distances from every row of `src1`, a query, to every row of `src2`: all of them, a row a query, or with K above
// 0 the K smallest (all if `src2` has fewer rows) in rising order and in `nidx` the rows they belong to, -1 where the
// mask leaves fewer.
//
// Both arrays have one channel of 8U or 32F. `dtype` is 32F, or 32S for 8U; -1 takes 32S for the Hamming kinds, else
// 32F. `mask` has a row a query and a column a row of `src2`; where it is 0 the distance is the largest there is,
// INT_MAX or FLT_MAX, and never among the nearest. With `update` the lists continue those that `dist` and `nidx` hold,
// and it is added to the new indices. A cross-check, for K = 1, leaves only pairs that are the nearest to each other.
KX_API void batchDistance(InputArray src1, InputArray src2, OutputArray dist, int dtype = -1,
                          OutputArray nidx = noArray(), int normType = NORM_L2, int K = 0, InputArray mask = noArray(),
                          int update = 0, bool crosscheck = false);

}  // namespace kx
