// Colors in another order or another representation, video frames, and the mosaics of camera sensors.
#pragma once

#include "kestrix2/core/proxies.hpp"
#include "kestrix2/imgproc/color_codes.h"

namespace kx {

// `dcn` is the number of output channels where the code leaves a choice; 0 takes what the code says. `dst` may be
// `src`.
KX_API void cvtColor(InputArray src, OutputArray dst, int code, int dcn = 0);

// A frame whose luma and chroma lie in arrays of their own: 8U, and half as large with two channels. For NV12 and NV21.
KX_API void cvtColorTwoPlane(InputArray src1, InputArray src2, OutputArray dst, int code);

// The mosaic codes alone.
KX_API void demosaicing(InputArray src, OutputArray dst, int code, int dcn = 0);

}  // namespace kx
