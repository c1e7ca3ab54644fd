// Noise removed, from one image or with the help of its neighbours in a sequence.
#pragma once

#include <vector>

#include "kestrix2/core/norm.hpp"
#include "kestrix2/core/proxies.hpp"

namespace kx {

// Non-local means: every pixel becomes the mean of pixels around it, weighted by how much the small square (template)
// around each resembles its own. `h` is the strength: more takes away more noise, and detail. The standard deviation of
// the noise is a good value; half of it may change nothing. One for all channels, or one for each; squares are
// compared in all of them together, so that one noisy channel asks for more strength in all. Window sizes are odd;
// time grows with the square of the search window.
//
// For 8U with up to 4 channels, and with NORM_L1, which compares by absolute differences, for 16U too. In color NORM_L1
// needs about 1.7 times the strength that it needs in gray. In place is fine.
KX_API void fastNlMeansDenoising(InputArray src, OutputArray dst, float h = 3, int templateWindowSize = 7,
                                 int searchWindowSize = 21);
KX_API void fastNlMeansDenoising(InputArray src, OutputArray dst, const std::vector<float>& h,
                                 int templateWindowSize = 7, int searchWindowSize = 21, int normType = NORM_L2);

// Image `imgToDenoiseIndex` of a sequence: `temporalWindowSize` images, an odd number around it, are searched.
KX_API void fastNlMeansDenoisingMulti(InputArrayOfArrays srcImgs, OutputArray dst, int imgToDenoiseIndex,
                                      int temporalWindowSize, float h = 3, int templateWindowSize = 7,
                                      int searchWindowSize = 21);
KX_API void fastNlMeansDenoisingMulti(InputArrayOfArrays srcImgs, OutputArray dst, int imgToDenoiseIndex,
                                      int temporalWindowSize, const std::vector<float>& h, int templateWindowSize = 7,
                                      int searchWindowSize = 21, int normType = NORM_L2);

// Lightness and color apart, in the Lab color space. `cvtColor` doesn't have that space: for images that they accept,
// both raise its error -206.
KX_API void fastNlMeansDenoisingColored(InputArray src, OutputArray dst, float h = 3, float hColor = 3,
                                        int templateWindowSize = 7, int searchWindowSize = 21);
KX_API void fastNlMeansDenoisingColoredMulti(InputArrayOfArrays srcImgs, OutputArray dst, int imgToDenoiseIndex,
                                             int temporalWindowSize, float h = 3, float hColor = 3,
                                             int templateWindowSize = 7, int searchWindowSize = 21);

// One image out of several noisy ones of the same scene: the one with the least total variation that is still close to
// them. A smaller `lambda` smooths more. For one channel of 8U.
KX_API void denoise_TVL1(const std::vector<Mat>& observations, Mat& result, double lambda = 1, int niters = 30);

}  // namespace kx
