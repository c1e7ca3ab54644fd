// From radiance to pictures: a linear one, and four that first make the range of the luminance smaller.
//
// All begin with values from 0 to 1 and their luminance. Whatever follows is done on runs of pixels, step by step.
#include <algorithm>
#include <cfloat>
#include <cmath>

#include "core/src/arrays/outputs.hpp"
#include "core/src/numbers/elementary.hpp"
#include "kestrix2/core/hal/mathfuncs.hpp"
#include "kestrix2/core/stat.hpp"
#include "kestrix2/imgproc/filtering.hpp"
#include "kestrix2/photo/exposures.hpp"
#include "photo/src/exposures/luminance.hpp"
#include "photo/src/exposures/pixels.hpp"
#include "photo/src/exposures/settings.hpp"

namespace kx {

namespace {

// Multiplies the luminance by e^(power * logs). Black stays black, whatever the logarithm takes it for.
void compress(const float* src, float* dst, const float* luminance, const float* logs, float power, int n,
              float saturation) {
    // The new luminance gets a buffer of its own, so `dst` may be the same memory as `src`. The
    // buffer holds one run, so `n` must not exceed `maxPixels`.
    float mapped[maxPixels];
    // If `logs` are those of the luminance itself, a power of p - 1 gives luminance^p: for 0.25
    // and -0.5 the factor is e^(-1.386 * -0.5) = 2, and 0.25 becomes 0.5, its square root.
    for (int i = 0; i < n; i++) mapped[i] = logs[i] * power;
    hal::exp(mapped, mapped, n);
    for (int i = 0; i < n; i++) mapped[i] *= std::max(luminance[i], 0.f);  // below 0 only in plain pictures
    replaceLuminance(src, dst, luminance, mapped, n, saturation);
}

// The linear one: it needs no luminance, so it does without Scene and leaves all the work to
// `stretch`.
class TonemapImpl final : public WithSettings<Tonemap> {
public:
    // The list is built before `gamma_` has a value and takes just its address. As the settings
    // point into the object, it must not be copied.
    explicit TonemapImpl(float gamma) : WithSettings("Tonemap", {{"gamma", &gamma_}}), gamma_(gamma) {}

    void process(InputArray _src, OutputArray _dst) override {
        Mat src = radianceFrom(_src);
        const Mat dst = createOutput(_dst, src, KX_32FC3, {&src});
        stretch(src, dst, gamma_);
    }

    float getGamma() const override { return gamma_; }
    void setGamma(float value) override { gamma_ = value; }

private:
    float gamma_;
};

// Takes a logarithm of the luminance whose base grows with the brightness, if the bias is between
// 0 and 1. `process` goes through the whole luminance first, for its average and maximum, and then
// changes the image run by run.
class TonemapDragoImpl final : public WithSettings<TonemapDrago> {
public:
    // Storages get the bias before the saturation, unlike the parameters here, because `write`
    // follows the order of the list.
    TonemapDragoImpl(float gamma, float saturation, float bias)
        : WithSettings("TonemapDrago", {{"gamma", &gamma_}, {"bias", &bias_}, {"saturation", &saturation_}}),
          gamma_(gamma),
          saturation_(saturation),
          bias_(bias) {}

    void process(InputArray src, OutputArray dst) override {
        const Scene scene(src);
        double total = 0, max;
        const auto addUp = [&](const float* gray, int n) {
            float logs[maxPixels];
            logarithm(gray, logs, n);
            // The runs add to one total without a lock, so they have to come one after another.
            total += sum(Mat(1, n, KX_32F, logs))[0];
        };
        forPixels(addUp, scene.luminance);
        // This is the geometric mean, which a few very bright pixels move little: for 0.01 and 1
        // it is 0.1, where the plain mean is 0.505.
        const float average = math::exp(static_cast<float>(total) / static_cast<float>(scene.luminance.total()));
        const float scale = static_cast<float>(1. / average);
        minMaxLoc(scene.luminance, nullptr, &max);
        // An image without any light stops here, or `map` would divide by a `brightest` of 0.
        KX_Assert(max > 0);

        const float brightest = static_cast<float>(max) * scale;
        // The divisor is the logarithm of 0.5, so 0.5 raised to this power gives the bias. A bias
        // of 0.5 gives 1, and 0.85 gives about 0.234.
        const double power = math::log(bias_) / -0.6931472f;
        const auto map = [=, this](float* pixel, const float* luminance, int n) {
            float gray[maxPixels], base[maxPixels], mapped[maxPixels];
            for (int i = 0; i < n; i++) {
                gray[i] = luminance[i] * scale;
                // With 1 added, black has the logarithm 0 instead of an infinite one.
                mapped[i] = gray[i] + 1;
                base[i] = gray[i] / brightest;
            }
            hal::log(mapped, mapped, n);
            raise(base, n, power);
            // The base is 2 for black and 10 for the brightest pixel. If `brightest` is 9, that
            // pixel becomes ln 10 / ln 10 = 1, and black becomes ln 1 / ln 2 = 0.
            for (int i = 0; i < n; i++) base[i] = 2 + 8 * base[i];
            hal::log(base, base, n);
            for (int i = 0; i < n; i++) mapped[i] /= base[i];
            // `gray` is in units of the average and the pixels are not, so their quotient holds
            // the average as a factor, the same for all pixels that are not black.
            replaceLuminance(pixel, pixel, gray, mapped, n, saturation_);
        };
        forPixels(map, scene.image, scene.luminance);
        stretch(scene.image, createOutput(dst, scene.image, KX_32FC3, {}), gamma_);
    }

    float getGamma() const override { return gamma_; }
    void setGamma(float value) override { gamma_ = value; }
    float getSaturation() const override { return saturation_; }
    void setSaturation(float value) override { saturation_ = value; }
    float getBias() const override { return bias_; }
    void setBias(float value) override { bias_ = value; }

private:
    float gamma_, saturation_, bias_;
};

// Splits the logarithms of the luminance into a smooth base and the detail on top, and narrows the
// base alone. Gamma is applied in the same pass, without `stretch`.
class TonemapDurandImpl final : public WithSettings<TonemapDurand> {
public:
    TonemapDurandImpl(float gamma, float contrast, float saturation, float sigmaColor, float sigmaSpace)
        : WithSettings("TonemapDurand", {{"gamma", &gamma_},
                                         {"contrast", &contrast_},
                                         {"sigma_color", &sigmaColor_},
                                         {"sigma_space", &sigmaSpace_},
                                         {"saturation", &saturation_}}),
          gamma_(gamma),
          contrast_(contrast),
          saturation_(saturation),
          sigmaColor_(sigmaColor),
          sigmaSpace_(sigmaSpace) {}

    void process(InputArray src, OutputArray dst) override {
        const Scene scene(src);
        Mat logs(scene.luminance.size(), KX_32F), base;
        forPixels(logarithm, scene.luminance, logs);
        // The filter sees logarithms, so `sigmaColor_` measures ratios of luminance: a difference
        // of 0.69 is about a factor of 2, in dark and bright places alike.
        bilateralFilter(logs, base, -1, sigmaColor_, sigmaSpace_, BORDER_REFLECT_101);
        double min, max;
        minMaxLoc(base, &min, &max);
        // The range may shrink but not grow: with a contrast of 4, a range of 8 gives 0.5 and a
        // range of 2 gives 1. A flat base also gives 1, which avoids dividing by 0.
        const float range = static_cast<float>(max - min), scale = range > 0 ? std::min(contrast_ / range, 1.f) : 1;
        const double power = 1.f / gamma_;
        const auto map = [=, this](const float* pixel, const float* gray, const float* smooth, float* out, int n) {
            // The new logarithm is gray's own plus (scale - 1) * base, so the detail passes
            // unchanged. With a scale of 0.5, a base of -4 and a logarithm of -3.5, it is -1.5:
            // half the base, and the same 0.5 on top.
            compress(pixel, out, gray, smooth, scale - 1, n, saturation_);
            raise(out, 3 * n, power);
        };
        // The arrays must come in the order of the parameters of `map`, which writes straight to
        // the result and leaves the image as it is.
        forPixels(map, scene.image, scene.luminance, base, createOutput(dst, scene.image, KX_32FC3, {}));
    }

    float getGamma() const override { return gamma_; }
    void setGamma(float value) override { gamma_ = value; }
    float getSaturation() const override { return saturation_; }
    void setSaturation(float value) override { saturation_ = value; }
    float getContrast() const override { return contrast_; }
    void setContrast(float value) override { contrast_ = value; }
    float getSigmaSpace() const override { return sigmaSpace_; }
    void setSigmaSpace(float value) override { sigmaSpace_ = value; }
    float getSigmaColor() const override { return sigmaColor_; }
    void setSigmaColor(float value) override { sigmaColor_ = value; }

private:
    float gamma_, contrast_, saturation_, sigmaColor_, sigmaSpace_;
};

// Divides each channel by the sum of itself and an adaptation, a mix of what the pixel and the
// whole image are like. It works on the channels directly, so there is no saturation to set.
class TonemapReinhardImpl final : public WithSettings<TonemapReinhard> {
public:
    TonemapReinhardImpl(float gamma, float intensity, float light, float color)
        : WithSettings("TonemapReinhard", {{"gamma", &gamma_},
                                           {"intensity", &intensity_},
                                           {"light_adapt", &lightAdaptation_},
                                           {"color_adapt", &colorAdaptation_}}),
          gamma_(gamma),
          intensity_(intensity),
          lightAdaptation_(light),
          colorAdaptation_(color) {}

    void process(InputArray src, OutputArray dst) override {
        const Scene scene(src);
        // The extremes start the wrong way round, so that the first run replaces both.
        double total = 0, min = DBL_MAX, max = -DBL_MAX;
        const auto measure = [&](const float* gray, int n) {
            float logs[maxPixels];
            logarithm(gray, logs, n);
            const Mat row(1, n, KX_32F, logs);
            double least, most;
            minMaxLoc(row, &least, &most);
            total += sum(row)[0];
            min = std::min(min, least);
            max = std::max(max, most);
        };
        forPixels(measure, scene.luminance);
        const float average = static_cast<float>(total / static_cast<double>(scene.luminance.total()));
        // How dark the image is on the whole; a flat one is as bright as it gets.
        const float key = max > min ? static_cast<float>((max - average) / (max - min)) : 0;
        // A key from 0 to 1 gives a power from 0.3 to 1. For 0.5 it is 0.3 + 0.7 * 0.379, about
        // 0.565.
        const double power = std::fma(math::pow(key, 1.4f), 0.7f, 0.3f);
        // An intensity of 0 leaves the adaptation as it is. A higher one makes it smaller and the
        // picture brighter, as the adaptation is part of the divisor.
        const float factor = math::exp(-intensity_);

        // The means must be taken before `map` runs, which overwrites the image.
        const Scalar means = mean(scene.image);
        const float grayMean = static_cast<float>(mean(scene.luminance)[0]);
        const float ownColor = colorAdaptation_, ownLight = lightAdaptation_;
        // The share of the whole image in the adaptation. A color adaptation of 1 takes the mean
        // of each channel, 0 the gray mean for all three; a light adaptation of 1 leaves nothing
        // of this share.
        float global[3];
        for (int c = 0; c < 3; c++)
            global[c] = std::fma(ownColor, static_cast<float>(means[c]), (1 - ownColor) * grayMean) * (1 - ownLight);

        const auto map = [=](float* pixel, const float* luminance, int n) {
            float adaptation[3 * maxPixels];
            toAllChannels(luminance, adaptation, n);
            // The share of the pixel itself, mixed in the same way from its channel and its
            // luminance.
            for (int i = 0; i < 3 * n; i++)
                adaptation[i] = ownLight * (ownColor * pixel[i] + (1 - ownColor) * adaptation[i]);
            for (int i = 0; i < n; i++)
                for (int c = 0; c < 3; c++) adaptation[3 * i + c] = factor * (adaptation[3 * i + c] + global[c]);
            raise(adaptation, 3 * n, power);
            for (int i = 0; i < 3 * n; i++) {
                const float both = adaptation[i] + pixel[i];
                // A value equal to its adaptation becomes 0.5, and 0.6 against 0.2 becomes 0.75.
                // Black without any adaptation would be 0 / 0 and stays 0.
                pixel[i] = both == 0 ? 0 : pixel[i] / both;
            }
        };
        forPixels(map, scene.image, scene.luminance);
        stretch(scene.image, createOutput(dst, scene.image, KX_32FC3, {}), gamma_);
    }

    float getGamma() const override { return gamma_; }
    void setGamma(float value) override { gamma_ = value; }
    float getIntensity() const override { return intensity_; }
    void setIntensity(float value) override { intensity_ = value; }
    float getLightAdaptation() const override { return lightAdaptation_; }
    void setLightAdaptation(float value) override { lightAdaptation_ = value; }
    float getColorAdaptation() const override { return colorAdaptation_; }
    void setColorAdaptation(float value) override { colorAdaptation_ = value; }

private:
    float gamma_, intensity_, lightAdaptation_, colorAdaptation_;
};

// Raises the luminance to one power for the whole image, so the logarithms of all contrasts are
// scaled alike, wherever the pixels lie.
class TonemapMantiukImpl final : public WithSettings<TonemapMantiuk> {
public:
    TonemapMantiukImpl(float gamma, float scale, float saturation)
        : WithSettings("TonemapMantiuk", {{"gamma", &gamma_}, {"scale", &scale_}, {"saturation", &saturation_}}),
          gamma_(gamma),
          scale_(scale),
          saturation_(saturation) {}

    void process(InputArray src, OutputArray dst) override {
        const Scene scene(src);
        double min, max;
        minMaxLoc(scene.luminance, &min, &max);
        // A flat image has no contrast to scale and is refused.
        KX_Check(max > min, "fabs(dprod) > 0");
        // The eye answers to a contrast by about its power 0.4185, and it is this answer that `scale_` multiplies.
        const float factor = std::copysign(math::pow(std::abs(scale_), 2.3894863f), scale_);
        const auto map = [=, this](float* pixel, const float* gray, int n) {
            float logs[maxPixels];
            logarithm(gray, logs, n);
            // The result is luminance^factor. A scale of 0.7 gives a factor of about 0.426, which
            // turns 0.01 into about 0.14.
            compress(pixel, pixel, gray, logs, factor - 1, n, saturation_);
        };
        forPixels(map, scene.image, scene.luminance);
        stretch(scene.image, createOutput(dst, scene.image, KX_32FC3, {}), gamma_);
    }

    float getGamma() const override { return gamma_; }
    void setGamma(float value) override { gamma_ = value; }
    float getScale() const override { return scale_; }
    void setScale(float value) override { scale_ = value; }
    float getSaturation() const override { return saturation_; }
    void setSaturation(float value) override { saturation_ = value; }

private:
    float gamma_, scale_, saturation_;
};

}  // namespace

// Each call makes an object with settings of its own. `process` reads them when it is called and
// keeps nothing of the image in the object.
Ptr<Tonemap> createTonemap(float gamma) { return std::make_shared<TonemapImpl>(gamma); }
Ptr<TonemapDrago> createTonemapDrago(float gamma, float saturation, float bias) {
    return std::make_shared<TonemapDragoImpl>(gamma, saturation, bias);
}
Ptr<TonemapDurand> createTonemapDurand(float gamma, float contrast, float saturation, float sigma_color,
                                       float sigma_space) {
    return std::make_shared<TonemapDurandImpl>(gamma, contrast, saturation, sigma_color, sigma_space);
}
Ptr<TonemapReinhard> createTonemapReinhard(float gamma, float intensity, float light_adapt, float color_adapt) {
    return std::make_shared<TonemapReinhardImpl>(gamma, intensity, light_adapt, color_adapt);
}
Ptr<TonemapMantiuk> createTonemapMantiuk(float gamma, float scale, float saturation) {
    return std::make_shared<TonemapMantiukImpl>(gamma, scale, saturation);
}

}  // namespace kx
