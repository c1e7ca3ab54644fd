// The two moves that all channel operations are made of: from interleaved pixels to planes of one channel, and back.
#pragma once

#include "kestrix2/core/defs.h"

namespace kx {

// Moves `cn` neighbouring channels of `len` pixels: planes[k][i] and pixels[i * step + k] are the same value. `pixels`
// points to the first of these channels; `step` counts all channels of a pixel. A channel whose plane is null is left
// out: not read, or kept.
using ChannelFunc = void (*)(uchar* pixels, int step, uchar* const* planes, int cn, int len);

ChannelFunc getSplitFunc(int depth);
ChannelFunc getMergeFunc(int depth);

}  // namespace kx
