// Erosion, dilation and what is made of them.
//
// Every channel is filtered by itself. A kernel, or structuring element, is an array of 8U; its non-zero elements are
// the neighbours that count. Its anchor stands on the output pixel; (-1, -1) is the centre, which `erode` and
// `dilate` always take of the default kernel. A view sees the pixels of its parent around it, unless `borderType` has
// BORDER_ISOLATED; of several steps only the first is sure to: tiles need a margin. Pixels beyond the image never win
// under the default border; BORDER_WRAP is refused. Images have 8U, 16U, 16S, 32F or 64F; NaN may win or lose. `dst`
// may be `src`.
#pragma once

#include "kestrix2/core/copy.hpp"

namespace kx {

enum MorphTypes {
    MORPH_ERODE = 0,
    MORPH_DILATE = 1,
    MORPH_OPEN = 2,        // erosion, then dilation: removes small bright spots
    MORPH_CLOSE = 3,       // dilation, then erosion: fills small dark holes
    MORPH_GRADIENT = 4,    // dilation - erosion: outlines
    MORPH_TOP_HAT = 5,     // source - opening: the bright spots alone
    MORPH_BLACK_HAT = 6,   // closing - source: the dark holes alone
    MORPH_HIT_OR_MISS = 7  // one channel of 8U, set where a pattern fits: 1 is set, -1 clear, 0 either
};

enum MorphShapes { MORPH_RECT = 0, MORPH_CROSS = 1, MORPH_ELLIPSE = 2 };

// An array of 0 and 1. The anchor only shapes the cross. An ellipse has one element in its first row, but several in
// its first column.
KX_API Mat getStructuringElement(int shape, Size ksize, Point anchor = Point(-1, -1));

// The border value that stands for the neutral one: the largest for an erosion, the smallest for a dilation.
KX_API Scalar morphDefaultBorder();

// The smallest and the largest value under the kernel, by default a square of 3 x 3. No iterations copy the image.
KX_API void erode(InputArray src, OutputArray dst, InputArray kernel = noArray(), Point anchor = Point(-1, -1),
                  int iterations = 1, int borderType = BORDER_CONSTANT,
                  const Scalar& borderValue = morphDefaultBorder());
KX_API void dilate(InputArray src, OutputArray dst, InputArray kernel = noArray(), Point anchor = Point(-1, -1),
                   int iterations = 1, int borderType = BORDER_CONSTANT,
                   const Scalar& borderValue = morphDefaultBorder());

// Any of the operations above. Each erosion and dilation in it is repeated `iterations` times. The second step of an
// opening, a closing or a hat turns the kernel by half a circle, so that the image stays in its place.
KX_API void morphologyEx(InputArray src, OutputArray dst, int op, InputArray kernel = noArray(),
                         Point anchor = Point(-1, -1), int iterations = 1, int borderType = BORDER_CONSTANT,
                         const Scalar& borderValue = morphDefaultBorder());

}  // namespace kx
