// What the methods that fill in a mosaic share.
#pragma once

#include "core/src/numbers/simd.hpp"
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

// Selects every other pixel of a vector, from the second on.
template <class T>
simd::Mask<T> everyOther() {
    using namespace simd;
    return as<Mask<T>>(splat<simd::Vec<Wider<T>>>(static_cast<Wider<T>>(-1 << 8 * sizeof(T))));
}

// Continues the inner pixels of rows `first` to `last` to both sides, and these rows up and down.
void continueEdges(const Mat& dst, int first, int last);

void demosaicByGradients(const Mat& src, const Mat& dst, const Mosaic& mosaic);

}  // namespace kx
