// What merging exposures and calibrating a camera begin with.
#pragma once

#include <vector>

#include "kestrix2/core/proxies.hpp"
#include "kestrix2/photo/exposures.hpp"

namespace kx {

constexpr int levels = 256;  // values of a pixel

// From here on a value may stand for any light: JPEG files blur where white begins.
constexpr int whiteBegins = 240;

// 8-bit images of one size and type, and how long each was exposed.
struct Exposures {
    // Raises the errors of `process`, to which the caller's own ones are added.
    Exposures(InputArrayOfArrays src, InputArray times);

    int channels() const { return images[0].channels(); }

    std::vector<Mat> images;
    std::vector<float> times;
};

// Black and white count next to nothing in every exposure: with more, the response that follows from it diverges.
Ptr<MergeRobertson> createMergeForCalibration();

}  // namespace kx
