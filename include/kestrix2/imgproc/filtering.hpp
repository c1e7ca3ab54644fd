// Weighted sums over a neighbourhood: smoothing, sharpening, derivatives.
//
// The output has the size and the channels of the source, and may be the source. `ddepth` is its depth, -1 that of the
// source; integers are rounded and saturated. An anchor is the element of the kernel that stands on the output pixel,
// (-1, -1) the centre. A view sees the pixels of its parent around it, unless `borderType` has BORDER_ISOLATED.
//
// Images have 8U, 16U, 16S, 32F or 64F. Integers may always become 32F or 64F, and 8U also 16U or 16S; small kernels of
// `filter2D` and `Laplacian` give no other depth but that of the source. BORDER_WRAP is for `bilateralFilter`,
// `GaussianBlur` of 8U and large kernels of `filter2D` alone. Where it stands too far ahead, a border type passes for a
// `delta`, a `scale` or a sigma.
//
// Long signals are filtered much faster as a row than as a column.
#pragma once

#include "kestrix2/core/copy.hpp"

namespace kx {

// The kernel laid on every pixel: the sum of the products, plus `delta`. The kernel isn't mirrored (a correlation).
KX_API void filter2D(InputArray src, OutputArray dst, int ddepth, InputArray kernel, Point anchor = Point(-1, -1),
                     double delta = 0, int borderType = BORDER_DEFAULT);

// The same for a kernel that is the product of a column `kernelY` and a row `kernelX`, at a fraction of the cost. Where
// weights or a `scale` are fractions, integers may be cut off instead of rounded, in `Sobel` and `GaussianBlur` of 16S
// too: a plain 1000 may become 999. From 8U to 8U the weights are 256ths, as in `GaussianBlur`.
KX_API void sepFilter2D(InputArray src, OutputArray dst, int ddepth, InputArray kernelX, InputArray kernelY,
                        Point anchor = Point(-1, -1), double delta = 0, int borderType = BORDER_DEFAULT);

// The correlation behind large kernels of `filter2D` and behind `matchTemplate`: pixel (x, y) of `corr`, an array of
// `corrsize` and `ctype`, is the sum of the products of the template and of the pixels under it, when its pixel
// `anchor` lies on pixel (x, y) of the image; (-1, -1) isn't the centre here. The template has one channel or those of
// the image. With one channel, `corr` holds the sum over all of them plus `delta`, added one by one in its own type;
// else each has its own, and `delta` is 0. Depths and border types may be any, but for sums over channels in 16F and
// for BORDER_TRANSPARENT. Pixels that aren't finite, or huge beside the others, change only the sums that see them.
KX_API void crossCorr(const Mat& img, const Mat& templ, Mat& corr, Size corrsize, int ctype, Point anchor = Point(),
                      double delta = 0, int borderType = BORDER_DEFAULT);

// The mean over a rectangle. `boxFilter` gives the sum if it isn't to normalise, `sqrBoxFilter` takes the squares of
// the values; its default depth is 32F, or 64F for 32F and 64F. With BORDER_ISOLATED means over a single row or column
// take no others in. Means of 8U over 4, 8, 16 ... pixels are rounded up from less than a half: they brighten an image
// when repeated. Sums of 64F run along the rows and may leave 1e-12 where all values are 0.
KX_API void blur(InputArray src, OutputArray dst, Size ksize, Point anchor = Point(-1, -1),
                 int borderType = BORDER_DEFAULT);
KX_API void boxFilter(InputArray src, OutputArray dst, int ddepth, Size ksize, Point anchor = Point(-1, -1),
                      bool normalize = true, int borderType = BORDER_DEFAULT);
KX_API void sqrBoxFilter(InputArray src, OutputArray dst, int ddepth, Size ksize, Point anchor = Point(-1, -1),
                         bool normalize = true, int borderType = BORDER_DEFAULT);

// The mean weighted by a Gaussian. Sizes are odd; a size of 0 follows from its sigma, a sigma of 0 from its size, and
// `sigmaY` of 0 is `sigmaX`. The weights of 8U are rounded to 256ths: an image may become 1 % brighter or darker
// each time.
KX_API void GaussianBlur(InputArray src, OutputArray dst, Size ksize, double sigmaX = 0, double sigmaY = 0,
                         int borderType = BORDER_DEFAULT);

// The `n` weights as a column of 32F or 64F. Their sum is 1.
KX_API Mat getGaussianKernel(int n, double sigma = 0, int ktype = KX_64F);

// Smooths and keeps edges: neighbours count less the farther they are and the more their value differs, by Gaussians of
// `sigmaSpace` pixels and `sigmaColor`. A diameter of 0 follows from `sigmaSpace`. For 8U and 32F, 1 or 3 channels; not
// in place. NaN stays, and hardly counts for its neighbours.
KX_API void bilateralFilter(InputArray src, OutputArray dst, int diameter, double sigmaColor, double sigmaSpace,
                            int borderType = BORDER_DEFAULT);

// The derivative of order `dx` in x and `dy` in y, smoothed across, times `scale`, plus `delta`. `ksize` is odd, up to
// 31. Of 8U take a depth of 16S, which holds the sign. `Scharr`, also ksize -1, is for first derivatives: 3 x 3, but
// truer in its direction. A slope of 1 a pixel gives 8 for ksize 3 and 32 for `Scharr`: `scale` can undo that.
KX_API void Sobel(InputArray src, OutputArray dst, int ddepth, int dx, int dy, int ksize = 3, double scale = 1,
                  double delta = 0, int borderType = BORDER_DEFAULT);
KX_API void Scharr(InputArray src, OutputArray dst, int ddepth, int dx, int dy, double scale = 1, double delta = 0,
                   int borderType = BORDER_DEFAULT);

// The sum of the second derivatives in x and y. With ksize 1 the four direct neighbours count alone.
KX_API void Laplacian(InputArray src, OutputArray dst, int ddepth, int ksize = 3, double scale = 1, double delta = 0,
                      int borderType = BORDER_DEFAULT);

// The row and the column kernel behind `Sobel` (or `Scharr`, for ksize -1), as columns of 32F or 64F. Whole numbers,
// unless they are to be normalised: then the smoothing keeps the brightness, but for ksize -1.
KX_API void getDerivKernels(OutputArray kernelX, OutputArray kernelY, int dx, int dy, int ksize = 3,
                            bool normalize = false, int ktype = KX_32F);

}  // namespace kx
