// Pictures that look drawn or painted.
#include "core/src/arrays/outputs.hpp"
#include "kestrix2/core/channels.hpp"
#include "kestrix2/core/convert.hpp"
#include "kestrix2/imgproc/color.hpp"
#include "kestrix2/photo/hal/domain_filter.hpp"
#include "kestrix2/photo/retouching.hpp"
#include "photo/src/retouching/recursive_filter.hpp"

namespace kx {

namespace {

// From bytes to 0..1.
Mat scaled(InputArray src) {
    Mat image;
    // The factor doesn't depend on the depth of the input: a byte of 255 becomes 1, but a 16-bit
    // 65535 becomes 257.
    src.getMat().convertTo(image, KX_32F, 1 / 255.);
    return image;
}

Mat smoothed(InputArray src, float sigma_s, float sigma_r, int flags) {
    Mat result;
    Domain_Filter().filter(scaled(src), result, sigma_s, sigma_r, flags);
    return result;
}

}  // namespace

void edgePreservingFilter(InputArray _src, OutputArray _dst, int flags, float sigma_s, float sigma_r) {
    Mat src = _src.getMat();
    // Only the normalized filter insists on three channels; the others take one to three.
    requireSmoothable(src, flags == FILTER_NORMALIZED, sigma_s, sigma_r);
    if (flags == FILTER_RECURSIVE) {
        Mat dst = createOutput(_dst, src, KX_8UC(src.channels()), {&src});
        // The whole source is read into strips before the first row of the result is written.
        return smoothRecursively(src, 1 / 255., sigma_s, sigma_r, dst);
    }
    convertScaleAbs(smoothed(src, sigma_s, sigma_r, flags), _dst, 255);
}

void pencilSketch(InputArray src, OutputArray dst1, OutputArray dst2, float sigma_s, float sigma_r,
                  float shade_factor) {
    Mat sketch, color = scaled(src);
    Domain_Filter().pencil_sketch(color, sketch, color, sigma_s, sigma_r, shade_factor);
    // The filter computes both pictures in any case; only the conversion to bytes is left out for
    // an output nobody wants.
    if (dst1.needed()) sketch.convertTo(dst1, KX_8U, 255);
    if (dst2.needed()) color.convertTo(dst2, KX_8U, 255);
}

void stylization(InputArray src, OutputArray dst, float sigma_s, float sigma_r) {
    // The loop below reads pixels as Vec3f, so the input has to have three channels.
    Mat result = smoothed(src, sigma_s, sigma_r, FILTER_NORMALIZED), magnitude;
    Domain_Filter().find_magnitude(result, magnitude);
    for (int y = 0; y < result.rows; y++)  // no outlines where it is flat, black ones at strong edges
        for (int x = 0; x < result.cols; x++) result.at<Vec3f>(y, x) *= magnitude.at<float>(y, x);
    result.convertTo(dst, KX_8U, 255);
}

void detailEnhance(InputArray _src, OutputArray dst, float sigma_s, float sigma_r) {
    const Mat src = scaled(_src);
    Mat result;
    cvtColor(src, result, 44);
    std::vector<Mat> planes;
    split(result, planes);
    Mat lightness, smooth;
    // Only the first plane is filtered, so the other two keep their values. It is divided by 255
    // here and multiplied again after the change.
    planes[0].convertTo(lightness, KX_32F, 1 / 255.);
    Domain_Filter().filter(lightness, smooth, sigma_s, sigma_r, FILTER_RECURSIVE);
    // What the filter took away comes back threefold: 0.5 smoothed to 0.4 gives 0.4 + 0.1 * 3 =
    // 0.7, while flat places stay as they are.
    planes[0] = (smooth + (lightness - smooth) * 3) * 255;
    merge(planes, result);
    cvtColor(result, result, 56);
    result.convertTo(dst, KX_8U, 255);
}

}  // namespace kx
