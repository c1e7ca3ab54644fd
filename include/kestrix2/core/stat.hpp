// An array in a few numbers: sums, means, extremes, counts.
//
// A mask has one channel of 8U and the size of the array; pixels where it is 0 don't take part. Totals of integers are
// exact up to 2^53. Floating-point values are added in an order of their own, but in the same one on every processor.
#pragma once

#include "kestrix2/core/proxies.hpp"

namespace kx {

// Channel by channel, of up to 4 channels.
KX_API Scalar sum(InputArray src);
KX_API Scalar mean(InputArray src, InputArray mask = noArray());

// For any number of channels, into columns of 64F. An output that is `noArray()` is left out. Both are 0 where the mask
// leaves no pixel; an empty array is refused.
KX_API void meanStdDev(InputArray src, OutputArray mean, OutputArray stddev, InputArray mask = noArray());

// The smallest and the largest value, and where each stands first; any pointer may be null. An index has one entry a
// dimension. NaN is passed over: if there is nothing else, the values are infinity and -infinity. Where there is no
// pixel, or a mask leaves none but NaN, they are 0 and the indices -1; `Mat()` and empty vectors leave the indices as
// they are. With several channels there is neither mask nor index: the extremes of all channels together.
KX_API void minMaxIdx(InputArray src, double* minVal, double* maxVal = nullptr, int* minIdx = nullptr,
                      int* maxIdx = nullptr, InputArray mask = noArray());
KX_API void minMaxLoc(InputArray src, double* minVal, double* maxVal = nullptr, Point* minLoc = nullptr,
                      Point* maxLoc = nullptr, InputArray mask = noArray());

// How many elements are not 0, and their places row by row, as 32SC2. For one channel. `findNonZero` refuses `Mat()`.
KX_API int countNonZero(InputArray src);
KX_API void findNonZero(InputArray src, OutputArray idx);

}  // namespace kx
