// Conversion of whole arrays; `Mat::convertTo` is the general one.
#pragma once

#include "kestrix2/core/norm.hpp"

namespace kx {

// From single to half precision, or back. Half-precision numbers are kept in a 16S array unless the destination fixes
// its type as 16F; a 16S source is read as such numbers.
KX_API void convertFp16(InputArray src, OutputArray dst);

// |src * alpha + beta| as 8U: results of other depths made visible.
KX_API void convertScaleAbs(InputArray src, OutputArray dst, double alpha = 1, double beta = 0);

// Scales an array so that its norm of the given type is `alpha`; with `NORM_MINMAX` scales and shifts it so that its
// values range from one of `alpha` and `beta` to the other, such as 0 and 255. A norm up to 2^-52 counts as none, as
// does a range up to 2^-52 and 2^-46 of the largest value: then all become 0 or, with `NORM_MINMAX`, the lower bound.
// `dtype` is the new depth, by default that of `src` unless `dst` fixes its own. What the mask leaves out is neither
// counted nor written.
KX_API void normalize(InputArray src, InputOutputArray dst, double alpha = 1, double beta = 0, int normType = NORM_L2,
                      int dtype = -1, InputArray mask = noArray());

}  // namespace kx
