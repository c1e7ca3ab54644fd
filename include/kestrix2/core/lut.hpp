// Look-up tables.
#pragma once

#include "kestrix2/core/proxies.hpp"

namespace kx {

// dst = lut[src] for every channel value of an 8U array, or an 8S one read as unsigned. The table has 256 elements of
// any depth but 16F, which becomes that of `dst`, and one channel, or one for each of the source.
KX_API void LUT(InputArray src, InputArray lut, OutputArray dst);

}  // namespace kx
