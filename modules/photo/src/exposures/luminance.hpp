// What tone mapping begins and ends with.
#pragma once

#include "kestrix2/core/proxies.hpp"

namespace kx {

// The image as 32F with 3 channels. Raises the errors of `process`.
Mat radianceFrom(InputArray src);

// Values from the lowest to the highest of all channels become 0 to 1, then their power 1 / gamma. Flat images keep
// theirs. The arrays are of 32F with 3 channels, and may be the same.
void stretch(const Mat& src, const Mat& dst, float gamma);

// An image, stretched, and its luminance. Raises the errors of `process`.
struct Scene {
    explicit Scene(InputArray src);

    Mat image, luminance;
};

// The logarithms of n values; black counts as 1e-4.
void logarithm(const float* luminance, float* dst, int n);

}  // namespace kx
