// Conversion of whole arrays; `Mat::convertTo` is the general one.
#pragma once

#include "kestrix2/core/proxies.hpp"

namespace kx {

// From single to half precision, or back. Half-precision numbers are kept in a 16S array unless the destination fixes
// its type as 16F; a 16S source is read as such numbers.
KX_API void convertFp16(InputArray src, OutputArray dst);

// |src * alpha + beta| as 8U: results of other depths made visible.
KX_API void convertScaleAbs(InputArray src, OutputArray dst, double alpha = 1, double beta = 0);

}  // namespace kx
