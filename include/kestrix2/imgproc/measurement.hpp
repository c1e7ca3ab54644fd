// What an image tells: thresholds, sums over rectangles, edges, corners, and where a template fits.
//
// Adaptive thresholds, edges and corners of a view may see little of what lies around it: tiles need a margin.
#pragma once

#include "kestrix2/core/copy.hpp"

namespace kx {

// What becomes of a value v at the threshold t.
enum ThresholdTypes {
    THRESH_BINARY = 0,            // v > t ? maxval : 0
    THRESH_BINARY_INVERTED = 1,   // v > t ? 0 : maxval
    THRESH_TRUNCATE = 2,          // v > t ? t : v
    THRESH_TO_ZERO = 3,           // v > t ? v : 0
    THRESH_TO_ZERO_INVERTED = 4,  // v > t ? 0 : v
    THRESH_OTSU = 8,              // added to one of these: finds the t that parts the values best
    THRESH_TRIANGLE = 16          // the same, for one peak with a long tail
};

// Every channel value by itself, of 8U, 16S, 16U, 32F or 64F. Returns the threshold used: a whole number for integers.
// The two flags need one channel of 8U. NaN becomes 0, but stays with THRESH_TRUNCATE.
KX_API double threshold(InputArray src, OutputArray dst, double thresh, double maxval, int type);

enum AdaptiveMethods { ADAPTIVE_MEAN = 0, ADAPTIVE_GAUSSIAN = 1 };

// For uneven light: the threshold of each pixel is the mean of the block around it, minus `offset`. About 10 suits
// dark writing, -10 light; with 0 plain parts become speckled or black. Of things that aren't much smaller than a block
// only the rims are found. One channel of 8U; `type` is THRESH_BINARY or THRESH_BINARY_INVERTED, `blockSize` odd and at
// least 3.
KX_API void adaptiveThreshold(InputArray src, OutputArray dst, double maxValue, int method, int type, int blockSize,
                              double offset = 0);

// Sums of all that lies above and to the left of a pixel: with them the sum over any rectangle takes four look-ups.
// `sqsum` adds squares, `tilted` rectangles turned by 45 degrees. Outputs have one more row and column, which are 0 in
// front, but for the column of `tilted`. Depths default to 64F, those of the sums of 8U to 32S: these wrap beyond 8.4
// million white pixels, so ask for 64F there.
//
// C++20 has a `std::integral` too: beside `using namespace std` write `kx::integral`.
KX_API void integral(InputArray src, OutputArray sum, int sdepth = -1);
KX_API void integral(InputArray src, OutputArray sum, OutputArray sqsum, int sdepth = -1, int sqdepth = -1);
KX_API void integral(InputArray src, OutputArray sum, OutputArray sqsum, OutputArray tilted, int sdepth = -1,
                     int sqdepth = -1);

// Edges of 8U images, set to 255 and one pixel wide, at 45 degrees up to two: what exceeds the higher threshold, and
// what exceeds the lower one and is connected to it. The aperture of the derivatives is 3, 5 or 7. `L2gradient` takes
// the true length of the gradient, else |dx| + |dy| serves. The second form takes derivatives of 16S.
KX_API void Canny(InputArray image, OutputArray edges, double threshold1, double threshold2, int apertureSize = 3,
                  bool L2gradient = false);
KX_API void Canny(InputArray dx, InputArray dy, OutputArray edges, double threshold1, double threshold2,
                  bool L2gradient = false);

// How much of a corner each pixel is, as 32F, from the gradients in a block around it. One channel of 8U or 32F;
// `ksize` is the aperture of `Sobel`: with 3 an edge from black to white has a gradient of 1. The smaller eigenvalue of
// their covariance; det - k * trace^2 of it; both eigenvalues, the larger first, with their vectors in 6 channels; a
// measure from second derivatives.
KX_API void cornerMinEigenVal(InputArray src, OutputArray dst, int blockSize, int ksize = 3,
                              int borderType = BORDER_DEFAULT);
KX_API void cornerHarris(InputArray src, OutputArray dst, int blockSize, int ksize, double k,
                         int borderType = BORDER_DEFAULT);
KX_API void cornerEigenValsAndVecs(InputArray src, OutputArray dst, int blockSize, int ksize = 3,
                                   int borderType = BORDER_DEFAULT);
KX_API void preCornerDetect(InputArray src, OutputArray dst, int ksize = 3, int borderType = BORDER_DEFAULT);

// The strongest corners as points of 32F, the best first: at most `maxCorners` (0: all), each stronger than
// `qualityLevel` times the best, none closer to another than `minDistance`. The mask tells where to look.
KX_API void goodFeaturesToTrack(InputArray image, OutputArray corners, int maxCorners, double qualityLevel,
                                double minDistance, InputArray mask = noArray(), int blockSize = 3,
                                bool useHarrisDetector = false, double k = 0.04);
KX_API void goodFeaturesToTrack(InputArray image, OutputArray corners, int maxCorners, double qualityLevel,
                                double minDistance, InputArray mask, int blockSize, int gradientSize,
                                bool useHarrisDetector = false, double k = 0.04);

enum TemplateMatchModes {
    TM_SQDIFF = 0,         // the sum of the squared differences: the best fit is the smallest value
    TM_SQDIFF_NORMED = 1,  // the same, relative to the brightness; 1 at most
    TM_CCORR = 2,          // the sum of the products: the best fit is the largest value, here and below
    TM_CCORR_NORMED = 3,   // finds the template at any contrast
    TM_CCOEFF = 4,         // of the differences from the means
    TM_CCOEFF_NORMED = 5   // finds it at any contrast and brightness
};
#define KX_TM_SQDIFF 0  // the same by the names that errors tell
#define KX_TM_SQDIFF_NORMED 1
#define KX_TM_CCORR 2
#define KX_TM_CCORR_NORMED 3
#define KX_TM_CCOEFF 4
#define KX_TM_CCOEFF_NORMED 5

// How well the template fits at each place where it lies within the image, as 32F. If it is larger, the two change
// roles. Both are 8U or 32F. A mask has the size and channels of the template and goes with TM_SQDIFF and
// TM_CCORR_NORMED: one of 8U leaves out where it is 0, one of 32F multiplies the pixels of both sides. Images of 8U
// then count from 0 to 1. Where the template meets a pixel that is NaN or infinite, it fits worst. TM_CCORR also grows
// with the brightness and TM_CCOEFF with the contrast: other places may exceed an exact copy. With TM_SQDIFF that may
// get a little more than 0.
KX_API void matchTemplate(InputArray image, InputArray templ, OutputArray result, int method,
                          InputArray mask = noArray());

}  // namespace kx
