// Tone mapping by contrasts: those between neighbours are scaled, in the image and in smaller versions of it, and the
// luminance that has them all is found by conjugate gradients.
#include <cmath>

#include "core/src/arrays/outputs.hpp"
#include "core/src/arrays/rows.hpp"
#include "core/src/numbers/elementary.hpp"
#include "kestrix2/core/hal/mathfuncs.hpp"
#include "kestrix2/core/linear_algebra.hpp"
#include "kestrix2/imgproc/geometry.hpp"
#include "kestrix2/photo/exposures.hpp"
#include "photo/src/exposures/luminance.hpp"
#include "photo/src/exposures/pixels.hpp"
#include "photo/src/exposures/settings.hpp"

namespace kx {

namespace {

// Adds to every pixel how much its neighbours exceed it.
void addDifferences(const Mat& image, Mat& sum) {
    const int last = image.cols - 1;
    for (int y = 0; y < image.rows; y++) {
        const float* const v = image.ptr<float>(y);
        // The first and last rows stand in for the neighbours they lack, which adds a difference
        // of 0.
        const float* const above = image.ptr<float>(std::max(y - 1, 0));
        const float* const below = image.ptr<float>(std::min(y + 1, image.rows - 1));
        float* const out = sum.ptr<float>(y);
        for (int x = 0; x <= last; x++) out[x] += (above[x] - v[x]) + (below[x] - v[x]);
        // In an image of the single row 1 4 6, this loop adds 3 2 0 and the next one 0 -3 -2,
        // together 3 -1 -2. What one pixel gains its neighbour loses.
        for (int x = 0; x < last; x++) out[x] += v[x + 1] - v[x];
        for (int x = 1; x <= last; x++) out[x] += v[x - 1] - v[x];
    }
}

// Those differences at all scales, as one image. It is linear in the pixels.
class Contrasts {
public:
    explicit Contrasts(Size size) {
        const auto shorter = static_cast<float>(std::min(size.width, size.height));
        // The binary logarithm, rounded down: a shorter side of 100 gives 6 scales, with sides of
        // 100, 50, 25, 12, 6 and 3.
        scales_.resize(static_cast<int>(math::log(shorter) / 0.6931472f));
    }

    // `sum` trades its memory with `coarser_`, so pointers into it do not outlast a call.
    void find(const Mat& image, Mat& sum) {
        image.copyTo(scales_[0]);
        for (size_t i = 1; i < scales_.size(); i++) {
            const Mat& larger = scales_[i - 1];
            resize(larger, scales_[i], Size(larger.cols / 2, larger.rows / 2));
        }
        // Nothing is coarser than the last scale, so the sum starts from zeros.
        coarser_ = Mat::zeros(scales_.back().size(), KX_32F);
        for (size_t i = scales_.size(); i-- > 0;) {
            // The sum of all coarser scales is enlarged to this one before its own differences are
            // added.
            resize(coarser_, sum, scales_[i].size());
            addDifferences(scales_[i], sum);
            std::swap(coarser_, sum);
        }
        // Takes back the last swap, which left the full sum in `coarser_`.
        std::swap(coarser_, sum);
    }

private:
    // From the full size downwards. They are kept between calls, as `find` runs once in every
    // round of the search.
    std::vector<Mat> scales_;
    Mat coarser_;
};

class TonemapMantiukImpl final : public WithSettings<TonemapMantiuk> {
public:
    TonemapMantiukImpl(float gamma, float scale, float saturation)
        : WithSettings("TonemapMantiuk", {{"gamma", &gamma_}, {"scale", &scale_}, {"saturation", &saturation_}}),
          gamma_(gamma),
          scale_(scale),
          saturation_(saturation) {}

    void process(InputArray src, OutputArray dst) override {
        const Size size = src.size();
        // A side of 1 would give `Contrasts` no scale at all, and `find` needs the first. Empty
        // input goes on to Scene.
        KX_Check(src.empty() || (size.width > 1 && size.height > 1), "src.cols > 1 && src.rows > 1");
        const Scene scene(src);
        Mat logs(size, KX_32F);
        forRuns(
            maxPixels,
            [](const auto& data, int n) {
                logarithm(reinterpret_cast<const float*>(data[0]), reinterpret_cast<float*>(data[1]), n);
            },
            scene.luminance, logs);
        // This needs the whole image at once, because contrasts reach across the borders of runs.
        scaleContrasts(logs);
        const auto map = [this](const auto& data, int n) {
            float* const pixel = reinterpret_cast<float*>(data[0]);
            float mapped[maxPixels];
            hal::exp(reinterpret_cast<const float*>(data[2]), mapped, n);
            // The old luminance is not a factor here, so black pixels take on what was found for
            // them.
            replaceLuminance(pixel, pixel, reinterpret_cast<const float*>(data[1]), mapped, n, saturation_);
        };
        forRuns(maxPixels, map, scene.image, scene.luminance, logs);
        stretch(scene.image, createOutput(dst, scene.image, KX_32FC3, {}), gamma_);
    }

    float getGamma() const override { return gamma_; }
    void setGamma(float value) override { gamma_ = value; }
    float getScale() const override { return scale_; }
    void setScale(float value) override { scale_ = value; }
    float getSaturation() const override { return saturation_; }
    void setSaturation(float value) override { saturation_ = value; }

private:
    // Looks for the image whose contrasts are `factor` times those of the given one, starting from
    // that one and changing it in place.
    void scaleContrasts(Mat& image) const {
        // The eye answers to a contrast by about its power 0.4185, and it is this answer that `scale_` multiplies.
        const double factor = std::copysign(math::pow(std::abs(scale_), 2.3894863f), scale_);
        Contrasts contrasts(image.size());
        Mat product, residual;
        contrasts.find(image, product);
        const double wanted = factor * factor * product.dot(product);
        // What is missing at the start: factor * product - product.
        product.convertTo(residual, KX_32F, factor - 1);
        auto error = static_cast<float>(residual.dot(residual));
        // With a factor of 1 there is nothing to do. A flat image has `wanted` 0 and fails at the
        // check of `dprod` instead.
        if (error == 0 && wanted > 0) return;

        // Squared lengths are compared, so the tolerance is squared too: what is missing must fall
        // below a thousandth of what is wanted.
        const float tolerance = 0.001f, target = static_cast<float>(wanted) * (tolerance * tolerance);
        Mat direction = residual.clone();
        // If 100 rounds are not enough, the image stays as the last one left it.
        for (int round = 0; round < 100; round++) {
            contrasts.find(direction, product);
            const double dprod = direction.dot(product);
            // The sign does not matter, and below 0 is normal: at a single scale, the direction 0
            // 1 has the differences 1 -1 and a product of -1.
            KX_CheckIn("process", std::abs(dprod) > 0, "fabs(dprod) > 0");
            const float step = error / static_cast<float>(dprod);
            // As contrasts are linear, the residual can follow the step without another `find` on
            // the image.
            scaleAdd(product, -step, residual, residual);
            scaleAdd(direction, step, image, image);
            const auto rest = static_cast<float>(residual.dot(residual));
            KX_CheckIn("process", std::abs(error) > 0, "fabs(rr) > 0");
            // The next direction is the new residual plus a part of the old direction, so `error`
            // must still be that of the round before.
            scaleAdd(direction, rest / error, residual, direction);
            if (rest < target) return;
            error = rest;
        }
    }

    float gamma_, scale_, saturation_;
};

}  // namespace

Ptr<TonemapMantiuk> createTonemapMantiuk(float gamma, float scale, float saturation) {
    return std::make_shared<TonemapMantiukImpl>(gamma, scale, saturation);
}

}  // namespace kx
