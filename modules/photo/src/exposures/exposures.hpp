// What merging exposures and calibrating a camera begin with.
#pragma once

#include <vector>

#include "kestrix2/core/proxies.hpp"

namespace kx {

constexpr int levels = 256;  // values of a pixel

// 8-bit images of one size and type, and how long each was exposed.
struct Exposures {
    // Raises the errors of `process`, to which the caller's own ones are added.
    Exposures(InputArrayOfArrays src, InputArray times);

    int channels() const { return images[0].channels(); }

    std::vector<Mat> images;
    std::vector<float> times;
};

}  // namespace kx
