// Norms: the size of an array, and how far apart two arrays are.
#pragma once

#include "kestrix2/core/mat.hpp"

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

}  // namespace kx
