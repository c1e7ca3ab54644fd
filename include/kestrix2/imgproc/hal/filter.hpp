// Filters on raw buffers.
//
// Steps are in bytes, sizes in pixels. The source may be a view at (`offsetX`, `offsetY`) in an image of `fullWidth` x
// `fullHeight`, whose pixels then surround it; `src` points to the first pixel of the view. `borderType` has no
// BORDER_ISOLATED.
#pragma once

#include "kestrix2/core/types.hpp"

namespace kx {
namespace hal {

// As `filter2D`. `isSubmatrix` has no effect.
KX_API void filter2D(int srcType, int dstType, int kernelType, uchar* src, size_t srcStep, uchar* dst, size_t dstStep,
                     int width, int height, int fullWidth, int fullHeight, int offsetX, int offsetY, uchar* kernel,
                     size_t kernelStep, int kernelWidth, int kernelHeight, int anchorX, int anchorY, double delta,
                     int borderType, bool isSubmatrix);

// As `sepFilter2D`, with kernels that are plain runs of numbers.
KX_API void sepFilter2D(int srcType, int dstType, int kernelType, uchar* src, size_t srcStep, uchar* dst,
                        size_t dstStep, int width, int height, int fullWidth, int fullHeight, int offsetX, int offsetY,
                        uchar* kernelX, int kernelXLength, uchar* kernelY, int kernelYLength, int anchorX, int anchorY,
                        double delta, int borderType);

// As `erode` (MORPH_ERODE) and `dilate` (MORPH_DILATE). The destination may be a view too. `borderValue` holds four
// numbers; `isSubmatrix` has no effect.
KX_API void morph(int op, int srcType, int dstType, uchar* src, size_t srcStep, uchar* dst, size_t dstStep, int width,
                  int height, int fullWidth, int fullHeight, int offsetX, int offsetY, int dstFullWidth,
                  int dstFullHeight, int dstOffsetX, int dstOffsetY, int kernelType, uchar* kernel, size_t kernelStep,
                  int kernelWidth, int kernelHeight, int anchorX, int anchorY, int borderType,
                  const double borderValue[4], int iterations, bool isSubmatrix);

// Filters of an accelerator. There is none: `create` returns null.
struct KX_API Filter2D {
    static Ptr<Filter2D> create(uchar* kernel, size_t kernelStep, int kernelType, int srcType, int dstType,
                                int kernelWidth, int kernelHeight, int maxWidth, int maxHeight, int anchorX,
                                int anchorY, double delta, int borderType, bool isSubmatrix, bool inPlace);
};
struct KX_API SepFilter2D {
    static Ptr<SepFilter2D> create(uchar* kernelX, int kernelXLength, uchar* kernelY, int kernelYLength, int kernelType,
                                   int srcType, int dstType, int anchorX, int anchorY, double delta, int borderType);
};
struct KX_API Morph {
    static Ptr<Morph> create(int op, int srcType, int dstType, int maxWidth, int maxHeight, int kernelType,
                             uchar* kernel, size_t kernelStep, int kernelWidth, int kernelHeight, int anchorX,
                             int anchorY, int borderType, const double* borderValue, int iterations, bool isSubmatrix,
                             bool inPlace);
};

}  // namespace hal
}  // namespace kx
