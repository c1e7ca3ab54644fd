/*
 * Brings an image to floats, stretches it to a common range and derives a gray luminance from it,
 * then puts a changed luminance back into the colors. Scene chains the first steps: its luminance
 * is weighed from the stretched image, not from the source. The per-pixel work is in kernels that
 * forPixels runs over the arrays.
 */
#include "photo/src/exposures/luminance.hpp"

#include <cfloat>

#include "imgproc/src/color/luma.hpp"
#include "kestrix2/core/hal/mathfuncs.hpp"
#include "kestrix2/core/stat.hpp"
#include "kestrix2/photo/hal/exposures.hpp"
#include "photo/src/exposures/pixels.hpp"

namespace kx {

Mat radianceFrom(InputArray _src) {
    Mat src = _src.getMat();
    KX_AssertIn("process", !src.empty());
    KX_AssertIn("process", src.dims <= 2 && src.channels() == 3);
    // There is no scale factor: an 8-bit 255 becomes 255.f, and only the stretch brings it to 1.
    if (src.depth() != KX_32F) src.convertTo(src, KX_32F);
    return src;
}

void stretch(const Mat& src, const Mat& dst, float gamma) {
    double min, max;
    // As one channel, so that red, green and blue share one range and keep their proportions above
    // the lowest value.
    minMaxLoc(src.reshape(1), &min, &max);
    const float low = static_cast<float>(min), range = static_cast<float>(max - min);
    // Guards the division by the range below; written as a negation, it also takes a NaN
    // difference as flat.
    const bool isFlat = !(max - min > DBL_EPSILON);
    const double power = 1.f / gamma;
    const auto kernel = [=](const float* s, float* d, int n) {
        // With values from 2 to 10, a 4 becomes 0.25, and gamma 2 then makes it 0.5.
        for (int i = 0; i < 3 * n; i++) d[i] = isFlat ? s[i] : (s[i] - low) / range;
        raise(d, 3 * n, power);
    };
    forPixels(kernel, src, dst);
}

Scene::Scene(InputArray _src) {
    const Mat src = radianceFrom(_src);
    image.create(src.size(), KX_32FC3);
    stretch(src, image, 1);
    luminance.create(image.size(), KX_32F);
    const auto weigh = [](const float* pixel, float* gray, int n) {
        for (int i = 0; i < n; i++)
            gray[i] = luma.red * pixel[3 * i] + luma.green * pixel[3 * i + 1] + luma.blue * pixel[3 * i + 2];
    };
    forPixels(weigh, image, luminance);
}

void logarithm(const float* luminance, float* dst, int n) {
    // Zero would give minus infinity and negative values NaN; the floor ends at about -9.21.
    for (int i = 0; i < n; i++) dst[i] = std::max(luminance[i], 1e-4f);
    hal::log(dst, dst, n);
}

// The caller must have allocated dst: its type and size are checked, never set.
void mapLuminance(Mat src, Mat dst, Mat lum, Mat new_lum, float saturation) {
    KX_Assert(src.type() == KX_32FC3 && dst.type() == KX_32FC3 && lum.type() == KX_32F && new_lum.type() == KX_32F);
    KX_Assert(src.size == dst.size && src.size == lum.size && src.size == new_lum.size);
    const auto map = [=](const float* from, float* to, const float* luminance, const float* newLuminance, int n) {
        replaceLuminance(from, to, luminance, newLuminance, n, saturation);
    };
    forPixels(map, src, dst, lum, new_lum);
}

}  // namespace kx
