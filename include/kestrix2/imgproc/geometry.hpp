// Images in another shape: resized, turned, straightened, unrolled; and pyramids of them.
//
// Pixel (x, y) stands at column x and row y; (0, 0) is the centre of the first one. A warp goes backwards: it finds for
// every output pixel the place in the source that it comes from, and interpolates there. Images have 8U, 16U, 16S, 32F
// or 64F; INTER_NEAREST takes 8S and 32S too.
#pragma once

#include <type_traits>

#include "kestrix2/core/copy.hpp"

namespace kx {

enum InterpolationFlags {
    INTER_NEAREST = 0,  // resize: the upper left pixel of the area that a pixel covers
    INTER_LINEAR = 1,
    INTER_CUBIC = 2,     // sharper, but off by up to 0.05 pixels
    INTER_AREA = 3,      // resize: the mean of the area that a pixel covers, best for shrinking; warps: as linear
    INTER_LANCZOS4 = 4,  // over 8 x 8 pixels
    INTER_LINEAR_FIXED_POINT = 5,  // resize: linear, integers computed without floating-point numbers
    INTER_MASK = 7,
    WARP_FILL_OUTSIDE = 8,  // warpPolar: 0 where there is no source; without it the output is left as it is
    WARP_INVERSE_MAP = 16,  // the matrix leads from the output to the source; warpPolar: back from polar coordinates
    WARP_LOG_RADIUS = 256   // warpPolar: a logarithmic radius
};

// To the size `dsize`; if that is empty, by the factors (0.5 halves). INTER_AREA takes means only where neither
// direction grows: shrink first, then enlarge. By fractions it takes up to 4 channels. Weights are in single precision,
// for 64F too: a plain 100000 may be off by 0.02, with INTER_LANCZOS4 by 0.06.
KX_API void resize(InputArray src, OutputArray dst, Size dsize, double inv_scale_x = 0, double inv_scale_y = 0,
                   int interpolation = INTER_LINEAR);
// Without factors, or with one for both directions: here an interpolation would pass for a number. (One that is kept as
// an `int` still does. Templates leave calls with {} to the function above.)
template <class I, std::enable_if_t<std::is_same_v<I, InterpolationFlags>, int> = 0>
void resize(InputArray src, OutputArray dst, Size dsize, I interpolation) {
    resize(src, dst, dsize, 0, 0, interpolation);
}
template <class I, std::enable_if_t<std::is_same_v<I, InterpolationFlags>, int> = 0>
void resize(InputArray src, OutputArray dst, Size dsize, double inv_scale, I interpolation) {
    resize(src, dst, dsize, inv_scale, inv_scale, interpolation);
}

// By a matrix of 2 x 3 (`warpAffine`) or 3 x 3 (`warpPerspective`) that leads from the source to the output, or back
// with WARP_INVERSE_MAP. Places are rounded to 1/32 pixel. An empty `dsize` is that of the source. BORDER_TRANSPARENT
// leaves output pixels without a source as they are: with INTER_NEAREST those beside all pixels, else those with places
// outside [0, cols) x [0, rows). Sources, and outputs of `remap`, have fewer than 32767 rows and columns; borders that
// repeat the image end 32767 pixels away. INTER_CUBIC and INTER_LANCZOS4 take up to 4 channels.
KX_API void warpAffine(InputArray src, OutputArray dst, InputArray matrix, Size dsize = Size(),
                       int flags = INTER_LINEAR, int borderType = BORDER_CONSTANT,
                       const Scalar& borderValue = Scalar());
KX_API void warpPerspective(InputArray src, OutputArray dst, InputArray matrix, Size dsize = Size(),
                            int flags = INTER_LINEAR, int borderType = BORDER_CONSTANT,
                            const Scalar& borderValue = Scalar());

// Matrices for warps, of 64F: a turn by `angle` degrees (counter-clockwise) around `center` and a scaling; or what
// leads from 3 points to 3 others, from 4 points to 4 others, found by a method of `solve`. The middle of an image is
// ((cols - 1) / 2., (rows - 1) / 2.). Arrays of points have 32F. The last of 9 elements is 1 unless (0, 0) lies on
// the horizon.
KX_API Mat getRotationMatrix2D(Point2f center, double angle, double scale = 1);
KX_API Mat getAffineTransform(const Point2f* src, const Point2f* dst);
KX_API Mat getAffineTransform(InputArray src, InputArray dst);
KX_API Mat getPerspectiveTransform(const Point2f* src, const Point2f* dst, int solveMethod = DECOMP_LU);
KX_API Mat getPerspectiveTransform(InputArray src, InputArray dst, int solveMethod = DECOMP_LU);

// The way back of a 2 x 3 matrix; of one without a way back, zeros.
KX_API void invertAffineTransform(InputArray matrix, OutputArray inverse);

// Takes every output pixel from the place that the maps tell: columns in `map1` and rows in `map2` (32F), both in
// `map1` (32FC2), or the faster form that `convertMaps` makes. Places are exact to 1/32 pixel. Halfway between two
// pixels INTER_NEAREST takes the even one, unlike in warps: where all places lie on halves, every second column is left
// out.
KX_API void remap(InputArray src, OutputArray dst, InputArray map1, InputArray map2, int interpolation = INTER_LINEAR,
                  int borderType = BORDER_CONSTANT, const Scalar& borderValue = Scalar());

// Maps in another form: `dstm1type` is 16SC2, 32FC1 or 32FC2; 0 takes the other kind than the source. In 16SC2 go the
// whole columns and rows, in `dstmap2` (16U) the fractions. `nninterpolate` rounds instead, for INTER_NEAREST.
KX_API void convertMaps(InputArray map1, InputArray map2, OutputArray dstmap1, OutputArray dstmap2, int dstm1type = 0,
                        bool nninterpolate = false);

// Unrolls an image around `center`: a row an angle, from 0 to 360 degrees, a column a radius, from 0 to `maxRadius`.
// `dsize` has defaults for unrolling: as wide as the radius, half as high as the rim is long, for radii below 10430.
// `linearPolar` and `logPolar` keep the size of the source; in `logPolar` column x has the radius exp(x / m) - 1.
KX_API void warpPolar(InputArray src, OutputArray dst, Size dsize, Point2f center, double maxRadius,
                      int flags = INTER_LINEAR | WARP_FILL_OUTSIDE);
KX_API void linearPolar(InputArray src, OutputArray dst, Point2f center, double maxRadius,
                        int flags = INTER_LINEAR | WARP_FILL_OUTSIDE);
KX_API void logPolar(InputArray src, OutputArray dst, Point2f center, double m,
                     int flags = INTER_LINEAR | WARP_FILL_OUTSIDE);

// One step down or up a pyramid: smoothed and halved, or doubled and smoothed. `dstsize` may differ from the exact half
// by a pixel, and from the double by one (for sources that came from an odd size). `pyrUp` has no other border. A view
// ends at its own edge: tiles need a margin.
KX_API void pyrDown(InputArray src, OutputArray dst, const Size& dstsize = Size(), int borderType = BORDER_DEFAULT);
KX_API void pyrUp(InputArray src, OutputArray dst, const Size& dstsize = Size(), int borderType = BORDER_DEFAULT);

// The source and `maxlevel` images from it, each half as large as the one before.
KX_API void buildPyramid(InputArray src, OutputArrayOfArrays dst, int maxlevel, int borderType = BORDER_DEFAULT);

}  // namespace kx
