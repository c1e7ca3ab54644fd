// What the methods that fill in a mosaic share.
#pragma once

#include "kestrix2/core/mat.hpp"

namespace kx {

// Where the colors of a mosaic lie. Green takes every other pixel; the others of a row are all blue or all red.
struct Mosaic {
    explicit Mosaic(int layout) : greenAtCorner(layout & 1), blueInRow1(layout < 2) {}  // RGGB, GRBG, BGGR, GBRG

    bool isGreen(int y, int x) const { return greenAtCorner != ((y + x) & 1); }
    bool isBlueRow(int y) const { return blueInRow1 == (y & 1); }

    int greenAtCorner;  // of the inner pixels, that is (1, 1)
    int blueInRow1;
};

// Continues the inner pixels of rows `first` to `last` to both sides, and these rows up and down.
void continueEdges(const Mat& dst, int first, int last);

void demosaicByGradients(const Mat& src, const Mat& dst, const Mosaic& mosaic);

}  // namespace kx
