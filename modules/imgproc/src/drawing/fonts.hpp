#pragma once

#include "imgproc/src/drawing/canvas.hpp"

namespace kx {

// The font of a face: a word on its measures, then a glyph for each character from the space on.
const int* getFontData(int face);

}  // namespace kx
