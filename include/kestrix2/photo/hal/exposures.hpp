// What the steps from exposures to a picture have in common, for steps of your own.
#pragma once

#include <vector>

#include "kestrix2/core/mat.hpp"

namespace kx {

// Refuses an empty list, and images of different sizes or types.
KX_API void checkImageDimensions(const std::vector<Mat>& images);

// For each of the 256 values, as a column of 32F: how far it is to be trusted, rising to the middle in a line or (in 3
// channels) in a bell; and the value itself, the response of a linear camera.
KX_API Mat triangleWeights();
KX_API Mat RobertsonWeights();
KX_API Mat linearResponse(int channels);

// Gives an image with 3 channels another luminance `new_lum` and keeps its colors: their ratio to the old one `lum`,
// to the power `saturation`. `dst` must exist; it may be `src`.
KX_API void mapLuminance(Mat src, Mat dst, Mat lum, Mat new_lum, float saturation);

}  // namespace kx
