// The engine of `edgePreservingFilter`, `pencilSketch` and `stylization`.
#pragma once

#include "kestrix2/core/mat.hpp"

// Filters rows, then columns, on a coordinate that advances by 1 from pixel to pixel and by more across an edge: what
// is near there is alike. Images are 32F with values from 0 to 1. The steps are public too; those for windows use the
// fields.
class KX_API Domain_Filter {
public:
    // Smooths up to three channels with FILTER_RECURSIVE, three with FILTER_NORMALIZED.
    void filter(const kx::Mat& img, kx::Mat& res, float sigma_s, float sigma_r, int flags);
    void pencil_sketch(const kx::Mat& img, kx::Mat& sketch, kx::Mat& color_res, float sigma_s, float sigma_r,
                       float shade_factor);
    void find_magnitude(kx::Mat& img, kx::Mat& mag);  // 1 - the sum of the gradient magnitudes of three channels

    void init(const kx::Mat& img, int flags, float sigma_s, float sigma_r);
    void compute_Rfilter(kx::Mat& img, kx::Mat& deriv, float sigma_h);
    void compute_boxfilter(kx::Mat& img, kx::Mat& coordinate, kx::Mat& counts, float radius);
    void compute_NCfilter(kx::Mat& img, kx::Mat& coordinate, kx::Mat& counts, float radius);
    void diffx(const kx::Mat& img, kx::Mat& temp);  // differences to the next pixel, here and below
    void diffy(const kx::Mat& img, kx::Mat& temp);
    void getGradientx(const kx::Mat& img, kx::Mat& gx);
    void getGradienty(const kx::Mat& img, kx::Mat& gy);

    kx::Mat cum_horizontal, cum_vertical;      // the coordinates
    kx::Mat deriv_horizontal, deriv_vertical;  // and their steps
    kx::Mat work, work_transposed;
    kx::Mat lower_bound, upper_bound;  // of the window of each pixel, counted from 1
};

// Infinity, for steps of your own: no coordinate is greater.
extern KX_API double myinf;
