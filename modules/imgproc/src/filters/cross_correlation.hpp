// Correlation with templates and kernels of any size, at a cost that hardly grows with them.
#pragma once

#include "kestrix2/core/mat.hpp"

namespace kx {

// Element (x, y) of `corr`, an array of `corrsize`, is the sum of the products of the template and of the image's
// pixels under it, when its pixel `anchor` lies on pixel (x, y). The template has one channel or those of the image.
// With one channel, `corr` holds the sum over all of them plus `delta`; else each has its own, and `delta` is 0.
//
// Of a view the pixels around it count, unless the border type isolates it. All border types are supported. Pixels that
// aren't finite, or huge beside the others, change only the sums that see them. Sums of whole numbers are whole, and
// those of zeros 0.
void crossCorr(const Mat& img, const Mat& templ, Mat& corr, Size corrsize, int ctype, Point anchor, double delta,
               int borderType);

}  // namespace kx
