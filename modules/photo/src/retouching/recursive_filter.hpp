// The fast one of the filters that stop at edges.
#pragma once

#include "kestrix2/core/mat.hpp"

namespace kx {

// Each of the three passes of a filter smooths half as far as the one before; all together as far as `sigma`.
float extentOf(int pass, float sigma);

// Refuses what these filters don't work on: empty images, those with too many channels, and sigmas that aren't
// positive.
void requireSmoothable(const Mat& image, bool onlyColor, float sigma_s, float sigma_r);

// Smooths up to three channels over `sigma_s` pixels, but not where the sum of the channels changes by `sigma_r` or
// more. Values are scaled first; into a `dst` of 8U they are written as |255 * v|.
void smoothRecursively(const Mat& src, double scale, float sigma_s, float sigma_r, Mat& dst);

}  // namespace kx
