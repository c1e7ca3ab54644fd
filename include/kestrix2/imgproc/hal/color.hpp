// Color conversion of raw buffers.
//
// Steps are in bytes, sizes in pixels of the color image; `depth` is KX_8U, KX_16U or KX_32F, `scn` and `dcn` the 3 or
// 4 channels of the color side, and with `redFirst` they are in the order red, green, blue. Nothing is checked: the
// buffers must hold what the sizes say, and must not overlap. Between pixels of one size they may be the same.
#pragma once

#include "kestrix2/core/defs.h"

namespace kx {
namespace hal {

KX_API void cvtBGRtoBGR(const uchar* src, size_t srcStep, uchar* dst, size_t dstStep, int width, int height, int depth,
                        int scn, int dcn, bool redFirst);  // here: exchange red and blue
KX_API void cvtBGRtoGray(const uchar* src, size_t srcStep, uchar* dst, size_t dstStep, int width, int height, int depth,
                         int scn, bool redFirst);
KX_API void cvtGraytoBGR(const uchar* src, size_t srcStep, uchar* dst, size_t dstStep, int width, int height, int depth,
                         int dcn);

// Words of 16 bits with 6 or 5 bits of green, and 8-bit colors.
KX_API void cvtBGRtoBGR5x5(const uchar* src, size_t srcStep, uchar* dst, size_t dstStep, int width, int height, int scn,
                           bool redFirst, int greenBitCount);
KX_API void cvtBGR5x5toBGR(const uchar* src, size_t srcStep, uchar* dst, size_t dstStep, int width, int height, int dcn,
                           bool redFirst, int greenBitCount);
KX_API void cvtBGR5x5toGray(const uchar* src, size_t srcStep, uchar* dst, size_t dstStep, int width, int height,
                            int greenBitCount);
KX_API void cvtGraytoBGR5x5(const uchar* src, size_t srcStep, uchar* dst, size_t dstStep, int width, int height,
                            int greenBitCount);

KX_API void cvtRGBAtoMultipliedRGBA(const uchar* src, size_t srcStep, uchar* dst, size_t dstStep, int width,
                                    int height);
KX_API void cvtMultipliedRGBAtoRGBA(const uchar* src, size_t srcStep, uchar* dst, size_t dstStep, int width,
                                    int height);

// Y, Cr, Cb with `ycrcb`, else Y, U, V.
KX_API void cvtBGRtoYUV(const uchar* src, size_t srcStep, uchar* dst, size_t dstStep, int width, int height, int depth,
                        int scn, bool redFirst, bool ycrcb);
KX_API void cvtYUVtoBGR(const uchar* src, size_t srcStep, uchar* dst, size_t dstStep, int width, int height, int depth,
                        int dcn, bool redFirst, bool ycrcb);

// Video frames of 8 bits. Reading, a `chromaOrder` of 0 is U before V and 1 is V before U.
KX_API void cvtTwoPlaneYUVtoBGR(const uchar* src, size_t srcStep, uchar* dst, size_t dstStep, int width, int height,
                                int dcn, bool redFirst, int chromaOrder);
KX_API void cvtTwoPlaneYUVtoBGR(const uchar* y, const uchar* uv, size_t step, uchar* dst, size_t dstStep, int width,
                                int height, int dcn, bool redFirst, int chromaOrder);
KX_API void cvtThreePlaneYUVtoBGR(const uchar* src, size_t srcStep, uchar* dst, size_t dstStep, int width, int height,
                                  int dcn, bool redFirst, int chromaOrder);
KX_API void cvtOnePlaneYUVtoBGR(const uchar* src, size_t srcStep, uchar* dst, size_t dstStep, int width, int height,
                                int dcn, bool redFirst, int chromaOrder, int lumaOffset);  // byte of the first luma

// Writing, 1 is U before V and 2 is V before U.
KX_API void cvtBGRtoThreePlaneYUV(const uchar* src, size_t srcStep, uchar* dst, size_t dstStep, int width, int height,
                                  int scn, bool redFirst, int chromaOrder);
KX_API void cvtBGRtoTwoPlaneYUV(const uchar* src, size_t srcStep, uchar* y, uchar* uv, size_t dstStep, int width,
                                int height, int scn, bool redFirst, int chromaOrder);

}  // namespace hal
}  // namespace kx
