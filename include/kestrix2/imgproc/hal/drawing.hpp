// The strokes behind the text that `putText` draws, for programs that draw or plot text themselves.
#pragma once

#include "kestrix2/core/types.hpp"

namespace kx {

// A glyph is a text of letters that each stand for a number, their code less 82. The first two are where the glyph
// begins and ends, then follow the points x, y of its strokes, y downwards; a space lifts the pen. Glyphs are numbered
// as in the published Hershey set; missing ones are empty, and a null pointer ends the table.
KX_API extern const char* const g_HersheyGlyphs[3301];

// Turns `c`, the byte of `text` at `i`, into the character that the face has for it, from 32 on, and moves `i` to the
// last byte that belongs to it.
KX_API void readCheck(int& c, int& i, const String& text, int fontFace);

}  // namespace kx
