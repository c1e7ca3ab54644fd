// Resizing and warping of raw buffers.
//
// Steps are in bytes, sizes in pixels; source and destination have one type and must not overlap.
#pragma once

#include "kestrix2/core/defs.h"

namespace kx {
namespace hal {

// Either the size of the destination or both factors are given; with both, they must agree.
KX_API void resize(int type, const uchar* src, size_t srcStep, int srcWidth, int srcHeight, uchar* dst, size_t dstStep,
                   int dstWidth, int dstHeight, double inv_scale_x, double inv_scale_y, int interpolation);

// The matrix, 6 or 9 numbers row by row, leads from the destination to the source. `borderValue` holds four numbers.
KX_API void warpAffine(int type, const uchar* src, size_t srcStep, int srcWidth, int srcHeight, uchar* dst,
                       size_t dstStep, int dstWidth, int dstHeight, const double matrix[6], int interpolation,
                       int borderType, const double borderValue[4]);
KX_API void warpPerspective(int type, const uchar* src, size_t srcStep, int srcWidth, int srcHeight, uchar* dst,
                            size_t dstStep, int dstWidth, int dstHeight, const double matrix[9], int interpolation,
                            int borderType, const double borderValue[4]);

}  // namespace hal
}  // namespace kx
