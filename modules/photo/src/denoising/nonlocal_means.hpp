// Non-local means, the core that denoises single images and frames of sequences.
#pragma once

#include <vector>

#include "kestrix2/core/proxies.hpp"

namespace kx {

struct NonLocalMeans {
    int templateSide, searchSide;  // even ones count as the next odd ones
    int normType;                  // NORM_L2, or NORM_L1
    std::vector<float> strengths;  // one for all channels, or one for each

    // `frames[reference]` with the help of all of them. They are alike, of 8U or 16U. Errors name `function`.
    void denoise(const char* function, const std::vector<Mat>& frames, size_t reference, OutputArray dst) const;
};

}  // namespace kx
