// Connected regions, distances to them, and filling.
#pragma once

#include "kestrix2/core/proxies.hpp"

namespace kx {

enum ConnectedComponentsAlgorithms {  // both give the same regions, numbered in another order
    CCL_DEFAULT = -1,
    CCL_WU = 0,    // by the first pixel of each
    CCL_GRANA = 1  // by blocks of 2 x 2 pixels; faster, for connectivity 8
};

// Numbers the connected regions of pixels that are not 0, from 1 on; the background is 0. Returns how many numbers
// there are, the background's included. `image` has one channel of 8 bits, `labels` gets 32S or 16U. With connectivity
// 8 corners connect too, with 4 only edges.
KX_API int connectedComponents(InputArray image, OutputArray labels, int connectivity = 8, int labelsType = KX_32S);
KX_API int connectedComponents(InputArray image, OutputArray labels, int connectivity, int labelsType, int ccltype);

// The same, and of each number: a row of 32S in `stats`, with these columns, and the mean place in `centroids` (64F).
// Either may be `noArray()`. The area ends at the largest int. It tells whether there is a background at all; without
// one the rest of its row means nothing.
enum ConnectedComponentsColumns { CC_LEFT = 0, CC_TOP = 1, CC_WIDTH = 2, CC_HEIGHT = 3, CC_AREA = 4 };
KX_API int connectedComponentsWithStats(InputArray image, OutputArray labels, OutputArray stats, OutputArray centroids,
                                        int connectivity = 8, int labelsType = KX_32S);
KX_API int connectedComponentsWithStats(InputArray image, OutputArray labels, OutputArray stats, OutputArray centroids,
                                        int connectivity, int labelsType, int ccltype);

enum DistanceTypes {
    DIST_L1 = 1,  // |dx| + |dy|
    DIST_L2 = 2,  // Euclidean
    DIST_C = 3    // the larger of |dx| and |dy|
};
enum DistanceTransformLabels {
    DIST_LABEL_CCOMP = 0,  // a number for every connected region of zeros
    DIST_LABEL_PIXEL = 1   // a number for every zero
};

// How far each pixel is from the nearest 0, as 32F; `src` has one channel of 8U. Mask size 0 is exact for DIST_L2; 3
// and 5 are approximations by steps to the neighbours, which DIST_L1 and DIST_C always take, and end at 8192. Without a
// 0 all are huge. `dstType` KX_8U goes with DIST_L1: whole numbers up to 255.
KX_API void distanceTransform(InputArray src, OutputArray dst, int distType = DIST_L2, int maskSize = 0,
                              int dstType = KX_32F);

// The same by steps of mask size 5, and in `labels` (32S) the number of the zero or region that is nearest.
KX_API void distanceTransform(InputArray src, OutputArray dst, OutputArray labels, int distType, int maskSize,
                              int labelType = DIST_LABEL_CCOMP);

enum FloodFillFlags {            // added to the connectivity, 4 or 8, and to the value that the mask gets, times 256
    FILL_FIXED_RANGE = 0x10000,  // compares with the seed instead of the neighbour
    FILL_MASK_ONLY = 0x20000     // leaves the image as it is
};

// Paints the region around the seed whose pixels differ from their neighbours by no more than `lo_diff` downwards and
// `up_diff` upwards. Returns its size in pixels, up to the largest int, and the rectangle around it if `rect` is given.
// For 8U, 32S and 32F with 1 or 3 channels.
//
// The mask is an 8U image with a border of one pixel around the size of `image`. The fill doesn't enter where it is not
// 0, and sets it to 1 (or the value in the flags) where it fills. Its border becomes 1.
KX_API int floodFill(InputOutputArray image, Point seedPoint, Scalar newVal, Rect* rect = nullptr,
                     Scalar lo_diff = Scalar(), Scalar up_diff = Scalar(), int flags = 4);
KX_API int floodFill(InputOutputArray image, InputOutputArray mask, Point seedPoint, Scalar newVal,
                     Rect* rect = nullptr, Scalar lo_diff = Scalar(), Scalar up_diff = Scalar(), int flags = 4);

}  // namespace kx
