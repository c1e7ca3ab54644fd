// Copies that change the place of elements, never their value: borders, mirrors, turns, tiles.
//
// Plain and masked copies are members of the array: `Mat::copyTo`, `Mat::setTo`.
#pragma once

#include "kestrix2/core/proxies.hpp"

namespace kx {

// Writes `value` as one element of `type`, of at most 4 channels, and repeats it up to `unroll_to` channel values. The
// numbers are rounded and saturated as everywhere.
KX_API void scalarToRawData(const Scalar& value, void* buffer, int type, int unroll_to = 0);

}  // namespace kx
