// What the steps from exposures to a picture have in common.
#include <algorithm>
#include <cmath>

#include "core/src/numbers/elementary.hpp"
#include "kestrix2/photo/hal/exposures.hpp"
#include "photo/src/exposures/exposures.hpp"

namespace kx {

Exposures::Exposures(InputArrayOfArrays src, InputArray _times) {
    src.getMatVector(images);
    Mat given = _times.getMat(), asFloats;
    KX_CheckIn("process", images.size() == given.total(), "images.size() == times.total()");
    checkImageDimensions(images);
    KX_AssertIn("process", images[0].depth() == KX_8U);
    KX_CheckIn("process", given.channels() == 1, "times.channels() == 1");
    given.convertTo(asFloats, KX_32F);
    times.assign(asFloats.begin<float>(), asFloats.end<float>());
}

void checkImageDimensions(const std::vector<Mat>& images) {
    KX_Assert(!images.empty());
    const int width = images[0].cols, height = images[0].rows, type = images[0].type();
    KX_Assert(images[0].dims <= 2);
    for (size_t i = 0; i < images.size(); i++) {
        KX_Assert(images[i].cols == width && images[i].rows == height);
        KX_Assert(images[i].type() == type);
    }
}

Mat triangleWeights() {
    Mat weights(levels, 1, KX_32F);
    for (int z = 0; z < levels; z++) weights.at<float>(z) = static_cast<float>(std::min(z + 1, levels - z));
    return weights;
}

Mat RobertsonWeights() {
    Mat weights(levels, 1, KX_32FC3);
    for (int z = 0; z < levels; z++) {
        const float x = static_cast<float>(z) / 63.75f - 2;
        // A bell that is lifted to end at 0. Rounding once leaves a trace there, -1.2e-11: a pixel that is black or
        // white in all exposures then still has a mean.
        const float bell = std::fma(math::exp(-(x * x)), 1.0186573f, -0.01865736f);
        weights.at<Vec3f>(z) = Vec3f::all(bell);
    }
    return weights;
}

Mat linearResponse(int channels) {
    Mat response(levels, 1, KX_32FC(channels));
    for (int z = 0; z < levels; z++) response.row(z) = Scalar::all(z);
    return response;
}

}  // namespace kx
