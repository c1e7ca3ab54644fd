// Exposures fused into a picture: each pixel's weight tells how well an exposure shows it, and pyramids blend fine
// details over short and coarse ones over long distances, so that no change of exposure can be seen.
#include <cmath>

#include "core/src/numbers/elementary.hpp"
#include "core/src/numbers/interleave.hpp"
#include "kestrix2/core/arithm.hpp"
#include "kestrix2/core/channels.hpp"
#include "kestrix2/core/hal/mathfuncs.hpp"
#include "kestrix2/imgproc/geometry.hpp"
#include "kestrix2/photo/exposures.hpp"
#include "kestrix2/photo/hal/exposures.hpp"
#include "photo/src/exposures/pixels.hpp"
#include "photo/src/exposures/settings.hpp"

namespace kx {

namespace {

struct Powers {
    float contrast, saturation, exposure;
};

// The weights of one exposure.
class Weights {
public:
    Weights(const Mat& image, const Powers& powers)
        : image_(image), powers_(powers), width_(image.cols), pitch_(width_ + 16), room_((2 * 3 + 5) * pitch_) {}

    Mat compute() {
        Mat weights(image_.size(), KX_32F);
        const int rows = image_.rows;
        const auto mirrored = [=](int y) { return rows == 1 ? 0 : y < 0 ? 1 : y < rows ? y : rows - 2; };
        read(0);
        for (int y = 0; y < rows; y++) {
            if (y + 1 < rows) read(y + 1);
            write(gray(mirrored(y - 1)), gray(y), gray(mirrored(y + 1)), quality(y), weights.ptr<float>(y));
        }
        return weights;
    }

private:
    // Of the last three rows. There is a mirrored pixel at each end.
    float* gray(int y) { return room_.data() + y % 3 * pitch_ + 1; }
    float* quality(int y) { return room_.data() + (3 + y % 3) * pitch_; }
    float* plane(int c) { return room_.data() + (6 + c) * pitch_; }

    void read(int y) {
        const int cn = image_.channels(), n = width_;
        float *const g = gray(y), *const q = quality(y), *const saturation = plane(3);
        const float *b = plane(0), *a = plane(1), *r = plane(2);
        Mat channels[3];
        for (int c = 0; c < cn; c++) channels[c] = Mat(1, n, KX_32F, plane(c));
        image_.row(y).convertTo(row_, KX_32F, 1.f / 255);
        split(row_, channels);
        const float scale = -powers_.exposure / 0.08f;
        const auto square = [](float v) { return v * v; };
        if (cn == 1) {
            for (int x = 0; x < n; x++) {
                g[x] = b[x];
                q[x] = square(b[x] - 0.5f) * scale;
            }
        } else {
            for (int x = 0; x < n; x++) {
                const float mean = (b[x] + a[x] + r[x]) / 3;  // gray stays without any saturation
                g[x] = 0.299f * b[x] + 0.587f * a[x] + 0.114f * r[x];
                saturation[x] = std::sqrt(square(b[x] - mean) + square(a[x] - mean) + square(r[x] - mean));
                q[x] = (square(b[x] - 0.5f) + square(a[x] - 0.5f) + square(r[x] - 0.5f)) * scale;
            }
            raise(saturation, n, powers_.saturation);
        }
        hal::exp(q, q, n);
        if (cn == 3)
            for (int x = 0; x < n; x++) q[x] *= saturation[x];
        g[-1] = g[n > 1];
        g[n] = g[std::max(n - 2, 0)];
    }

    void write(const float* above, const float* g, const float* below, const float* quality, float* dst) {
        for (int x = 0; x < width_; x++) dst[x] = std::abs((above[x] + below[x]) + (g[x - 1] + g[x + 1]) - 4 * g[x]);
        raise(dst, width_, powers_.contrast);
        for (int x = 0; x < width_; x++) dst[x] = dst[x] * quality[x] + 1e-12f;
    }

    const Mat& image_;
    const Powers& powers_;
    int width_;
    size_t pitch_;
    std::vector<float> room_;
    Mat row_;
};

// Adds weight * (image - coarser), channel by channel.
void addDetails(const Mat& image, const Mat& coarser, const Mat& weight, Mat& sum) {
    const int cn = image.channels();
    for (int y = 0; y < image.rows; y++) {
        const float *const v = image.ptr<float>(y), *const w = weight.ptr<float>(y);
        const float* const base = coarser.empty() ? nullptr : coarser.ptr<float>(y);
        float* const out = sum.ptr<float>(y);
        for (int x = 0; x < image.cols; x++)
            for (int i = x * cn; i < (x + 1) * cn; i++) out[i] += w[x] * (base ? v[i] - base[i] : v[i]);
    }
}

class MergeMertensImpl final : public WithSettings<MergeMertens> {
public:
    MergeMertensImpl(float contrast, float saturation, float exposure)
        : WithSettings("MergeMertens", {{"contrast_weight", &powers_.contrast},
                                        {"saturation_weight", &powers_.saturation},
                                        {"exposure_weight", &powers_.exposure}}),
          powers_{contrast, saturation, exposure} {}

    void process(InputArrayOfArrays src, OutputArray dst) override {
        std::vector<Mat> images, weights;
        src.getMatVector(images);
        checkImageDimensions(images);
        const int channels = images[0].channels();
        KX_Assert(channels == 1 || channels == 3);
        KX_Check(!images[0].empty(), "!images[0].empty()");

        Mat total = Mat::zeros(images[0].size(), KX_32F);
        for (const Mat& image : images) {
            weights.push_back(Weights(image, powers_).compute());
            total += weights.back();
        }

        const auto shorter = static_cast<float>(std::min(total.rows, total.cols));
        const int top = static_cast<int>(math::log(shorter) / 0.6931472f);
        std::vector<Mat> result(top + 1), details, shares;
        Mat image, coarser;
        for (size_t i = 0; i < images.size(); i++) {
            weights[i] /= total;
            images[i].convertTo(image, KX_32F, 1.f / 255);
            buildPyramid(image, details, top);
            buildPyramid(weights[i], shares, top);
            for (int level = 0; level <= top; level++) {
                const Mat& detail = details[level];
                if (i == 0) result[level] = Mat::zeros(detail.size(), detail.type());
                if (level < top)
                    pyrUp(details[level + 1], coarser, detail.size());
                else
                    coarser.release();
                addDetails(detail, coarser, shares[level], result[level]);
            }
        }
        for (int level = top; level > 0; level--) {
            pyrUp(result[level], coarser, result[level - 1].size());
            result[level - 1] += coarser;
        }
        result[0].copyTo(dst);
    }
    void process(InputArrayOfArrays src, OutputArray dst, InputArray, InputArray) override { process(src, dst); }

    float getContrastWeight() const override { return powers_.contrast; }
    void setContrastWeight(float value) override { powers_.contrast = value; }
    float getSaturationWeight() const override { return powers_.saturation; }
    void setSaturationWeight(float value) override { powers_.saturation = value; }
    float getExposureWeight() const override { return powers_.exposure; }
    void setExposureWeight(float value) override { powers_.exposure = value; }

private:
    Powers powers_;
};

}  // namespace

Ptr<MergeMertens> createMergeMertens(float contrast_weight, float saturation_weight, float exposure_weight) {
    return std::make_shared<MergeMertensImpl>(contrast_weight, saturation_weight, exposure_weight);
}

}  // namespace kx
