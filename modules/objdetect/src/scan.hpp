// Where in an image a cascade passes.
#pragma once

#include "kestrix2/core/mat.hpp"
#include "kestrix2/core/saturate.hpp"
#include "objdetect/src/description.hpp"

namespace kx {

struct Hits {
    std::vector<Rect> objects;
    std::vector<double> sums;  // of the last stage
};

// Every place in a gray image of bytes, at each of these scales of the window; the first scale is the smallest.
Hits scan(const CascadeDescription& cascade, const Mat& image, const std::vector<float>& scales);

inline Size scaled(Size size, float scale) { return {kxRound(size.width * scale), kxRound(size.height * scale)}; }

}  // namespace kx
