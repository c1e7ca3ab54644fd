// Damage repaired, parts blended in or recolored, and pictures that look drawn or painted.
//
// Images are BGR of 8U unless said otherwise.
#pragma once

#include "kestrix2/core/proxies.hpp"

namespace kx {

enum InpaintMethods {
    INPAINT_NS = 0,    // continues lines of equal brightness, as flowing water does
    INPAINT_TELEA = 1  // continues the colors, from the border inwards
};
#define KX_INPAINT_NS 0  // the same by the names that errors tell
#define KX_INPAINT_TELEA 1

// Fills the pixels where the mask is not 0 from those within `inpaintRadius` (1 to 100) around them. For one channel of
// 8U, 16U or 32F, or 3 of 8U.
KX_API void inpaint(InputArray src, InputArray inpaintMask, OutputArray dst, double inpaintRadius = 3,
                    int flags = INPAINT_TELEA);

enum SeamlessCloneFlags {
    CLONE_PLAIN = 1,      // the details of the source
    CLONE_MIXED = 2,      // of source and destination, whichever are stronger: for things one looks through
    CLONE_MONOCHROME = 3  // the details of the source without its colors
};

// Puts the masked part of `src` into `dst`, centred at `p`, in colors that fit its new surroundings. The part has to
// lie within `dst` and be more than a row or a column. Mark 5 pixels around what is to come or to go, too. Up to
// an edge of `dst` a new sky replaces the old one, but a part that fills all of `dst` fits to its outermost pixels.
//
// Here and below a mask is a weight: 255 marks a pixel, 1 hardly does, and an empty mask marks the whole image. What
// lies around the marked pixels changes too, less and less with the distance.
KX_API void seamlessClone(InputArray src, InputArray dst, InputArray mask, Point p, OutputArray blend,
                          int flags = CLONE_PLAIN);

// Changes within the mask that leave no edge around it, and fade towards the edges of the image: colors multiplied;
// strong differences of light made weaker and faint ones stronger; all texture removed but the edges that `Canny` finds
// with these arguments.
//
// Of the colors, only what differs from the border of the mask is multiplied: by a factor of 2 a spot of 100 on a
// ground of 50 becomes 150, and a mask that ends with the spot changes nothing.
//
// Of the light, differences of `alpha` gray levels between neighbouring pixels stay. All others come closer to it: not
// at all with a `beta` of 0, until they are the same with 1.
KX_API void colorChange(InputArray src, InputArray mask, OutputArray dst, float red_mul = 1, float green_mul = 1,
                        float blue_mul = 1);
KX_API void illuminationChange(InputArray src, InputArray mask, OutputArray dst, float alpha = 10, float beta = 0.2f);
KX_API void textureFlattening(InputArray src, InputArray mask, OutputArray dst, float low_threshold = 30,
                              float high_threshold = 60, int kernel_size = 3);

enum EdgePreservingFilters {
    FILTER_RECURSIVE = 1,  // fast
    FILTER_NORMALIZED = 2  // smooths flat parts more evenly
};

// Smooths what lies between edges. `sigma_s` tells how far, in pixels, `sigma_r` up to 1 how large a difference is no
// edge yet; both are above 0, here and below.
KX_API void edgePreservingFilter(InputArray src, OutputArray dst, int flags = FILTER_RECURSIVE, float sigma_s = 60,
                                 float sigma_r = 0.4f);

// A pencil drawing, in gray and in color; either may be `noArray()`. A larger `shade_factor` is brighter. Even faint
// noise darkens the paper: smooth the source first, by `GaussianBlur` with a sigma of 2.
KX_API void pencilSketch(InputArray src, OutputArray dst1, OutputArray dst2, float sigma_s = 60, float sigma_r = 0.1f,
                         float shade_factor = 0.02f);

// Flat colors and dark outlines.
KX_API void stylization(InputArray src, OutputArray dst, float sigma_s = 60, float sigma_r = 0.4f);

// Details made stronger; and a gray image that keeps colors apart, with the source in that lightness. Both need the
// Lab color space, which `cvtColor` doesn't have, and raise its error -206.
KX_API void detailEnhance(InputArray src, OutputArray dst, float sigma_s = 10, float sigma_r = 0.2f);
KX_API void decolor(InputArray src, OutputArray grayscale, OutputArray color_boost);

}  // namespace kx
