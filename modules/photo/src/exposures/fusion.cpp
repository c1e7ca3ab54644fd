// Exposures fused into a picture: each pixel's weight tells how well an exposure shows it, and pyramids blend fine
// details over short and coarse ones over long distances, so that no change of exposure can be seen.
//
// What a level adds to the coarser ones is made row by row: no enlarged image is ever stored.
#include <algorithm>
#include <bit>
#include <cmath>
#include <functional>

#include "core/src/arrays/outputs.hpp"
#include "core/src/numbers/interleave.hpp"
#include "imgproc/src/color/luma.hpp"
#include "kestrix2/core/arithm.hpp"
#include "kestrix2/core/channels.hpp"
#include "kestrix2/core/hal/mathfuncs.hpp"
#include "kestrix2/core/linear_algebra.hpp"
#include "kestrix2/core/stat.hpp"
#include "kestrix2/imgproc/geometry.hpp"
#include "kestrix2/photo/exposures.hpp"
#include "kestrix2/photo/hal/exposures.hpp"
#include "photo/src/exposures/pixels.hpp"
#include "photo/src/exposures/settings.hpp"

namespace kx {

namespace {

using namespace simd;

constexpr float toUnit = 1.f / 255;

struct Powers {
    float contrast, saturation, exposure;
};

// The channels of one exposure, as 8U with values up to 255 or as 32F with values up to 1.
using Planes = std::vector<Mat>;

Planes planesOf(const Mat& image) {
    Planes planes;
    split(image, planes);
    if (image.depth() != KX_8U)
        for (Mat& plane : planes) plane.convertTo(plane, KX_32F, image.depth() == KX_16U ? 1. / 65535 : toUnit);
    return planes;
}

// Of a row of pixels: how light they are, how colorful, and minus the squared distance from a half in all channels.
template <class T>
void measure(const Planes& planes, int y, float scale, float* __restrict gray, float* __restrict saturation,
             float* __restrict distance) {
    const auto square = [](float v) { return v * v; };
    const int n = planes[0].cols;
    const T* const first = planes[0].ptr<T>(y);
    if (planes.size() == 1) {
        for (int x = 0; x < n; x++) {
            gray[x] = first[x] * scale;
            distance[x] = -square(gray[x] - 0.5f);
        }
        return;
    }
    const T *const second = planes[1].ptr<T>(y), *const third = planes[2].ptr<T>(y);
    for (int x = 0; x < n; x++) {
        const float a = first[x] * scale, b = second[x] * scale, c = third[x] * scale;
        const float mean = a + ((b - a) + (c - a)) / 3;  // of gray exactly a: it has no saturation at all
        gray[x] = luma.red * a + luma.green * b + luma.blue * c;
        saturation[x] = std::sqrt(square(a - mean) + square(b - mean) + square(c - mean));
        distance[x] = -(square(a - 0.5f) + square(b - 0.5f) + square(c - 0.5f));
    }
}

// The weights of one exposure, row by row.
class Weights {
public:
    Weights(const Planes& planes, const Powers& powers)
        : planes_(planes),
          powers_(powers),
          rows_(planes[0].rows),
          width_(planes[0].cols),
          pitch_(width_ + 16),
          room_(7 * pitch_) {
        read(0);
    }

    // Of the next row.
    void write(int y, float* dst) {
        if (y + 1 < rows_) read(y + 1);
        const float *const above = gray(y > 0 ? y - 1 : std::min(1, rows_ - 1)), *const g = gray(y);
        const float *const below = gray(y + 1 < rows_ ? y + 1 : std::max(rows_ - 2, 0)), *const q = quality(y);
        for (int x = 0; x < width_; x++) {
            const float contrast = std::abs((above[x] + below[x]) + (g[x - 1] + g[x + 1]) - 4 * g[x]);
            dst[x] = contrast < 2e-6f * g[x] ? 0 : contrast;  // rounding is none, but would outweigh the 1e-12 below
        }
        raise(dst, width_, powers_.contrast);
        for (int x = 0; x < width_; x++) dst[x] = dst[x] * q[x] + 1e-12f;  // never 0
    }

private:
    // Of the last three rows. There is a mirrored pixel at each end.
    float* gray(int y) { return room_.data() + y % 3 * pitch_ + 1; }
    float* quality(int y) { return room_.data() + (3 + y % 3) * pitch_; }

    void read(int y) {
        float *const g = gray(y), *const q = quality(y), *const saturation = room_.data() + 6 * pitch_;
        const int n = width_;
        if (planes_[0].depth() == KX_8U)
            measure<uchar>(planes_, y, toUnit, g, saturation, q);
        else
            measure<float>(planes_, y, 1, g, saturation, q);
        if (powers_.exposure != 0) {
            const float factor = powers_.exposure / 0.08f;
            for (int x = 0; x < n; x++) q[x] *= factor;
            hal::exp(q, q, n);
        } else {
            std::fill_n(q, n, 1.f);
        }
        if (planes_.size() == 3) {
            raise(saturation, n, powers_.saturation);
            for (int x = 0; x < n; x++) q[x] *= saturation[x];
        }
        g[-1] = g[n > 1];
        g[n] = g[std::max(n - 2, 0)];
    }

    const Planes& planes_;
    const Powers& powers_;
    int rows_, width_;
    size_t pitch_;
    std::vector<float> room_;
};

// The weights of all exposures. Those of a pixel make 1.
std::vector<Mat> findWeights(const std::vector<Planes>& images, const Powers& powers) {
    std::vector<Weights> rows;
    std::vector<Mat> weights;
    for (const Planes& planes : images) {
        rows.emplace_back(planes, powers);
        weights.emplace_back(planes[0].size(), KX_32F);
    }
    const int width = weights[0].cols;
    std::vector<float> total(width);
    for (int y = 0; y < weights[0].rows; y++) {
        std::fill(total.begin(), total.end(), 0.f);
        for (size_t i = 0; i < rows.size(); i++) {
            float* const weight = weights[i].ptr<float>(y);
            rows[i].write(y, weight);
            for (int x = 0; x < width; x++) total[x] += weight[x];
        }
        for (float& t : total) t = 1 / t;
        for (Mat& w : weights) {
            float* const weight = w.ptr<float>(y);
            for (int x = 0; x < width; x++) weight[x] *= total[x];
        }
    }
    return weights;
}

// Rows of images of twice the size, as `pyrUp` makes them.
class Enlarger {
public:
    explicit Enlarger(int width) : column_(width / 2 + 32), row_(width + 32) {}

    const float* row(const Mat& image, int y) {
        const int last = image.rows - 1, middle = y / 2, n = image.cols;
        const float *const b = image.ptr<float>(middle), *const c = image.ptr<float>(std::min(middle + 1, last));
        float* const v = column_.data() + 8;
        if (y % 2 == 0) {
            const float* const a = image.ptr<float>(middle > 0 ? middle - 1 : std::min(1, last));
            for (int x = 0; x < n; x++) v[x] = (a[x] + 6 * b[x] + c[x]) * 0.125f;
        } else {
            for (int x = 0; x < n; x++) v[x] = (b[x] + c[x]) * 0.5f;
        }
        v[-1] = v[n > 1];
        v[n] = v[n + 1] = v[n - 1];
        for (int x = 0; x <= n; x += 8) {
            const f32x8 before = load<f32x8>(v + x - 1), at = load<f32x8>(v + x), next = load<f32x8>(v + x + 1);
            storeChannels(row_.data() + 2 * x, {(before + at * splat<f32x8>(6) + next) * splat<f32x8>(0.125f),
                                                (at + next) * splat<f32x8>(0.5f)});
        }
        return row_.data();
    }

private:
    std::vector<float> column_, row_;
};

// Adds the weighted images of a level to a row of the result: what of them the smaller images don't show.
template <class T>
void addDetails(const T* image, float scale, const float* smaller, const float* weight, int n, float* sum) {
    for (int x = 0; x < n; x++) sum[x] += weight[x] * (image[x] * scale - smaller[x]);
}

// Blends images by their weights with so many levels above this one. Of the smallest images, nearly all lightness is
// mixed by the mean weights, alike everywhere: those of each place would turn bright areas beside dark ones white.
// Calls write(y, channels) for each row.
using WriteRow = std::function<void(int, const float* const*)>;
void blend(const std::vector<Planes>& images, const std::vector<Mat>& weights, const std::vector<double>& means,
           int levels, const WriteRow& write) {
    const int rows = weights[0].rows, width = weights[0].cols, channels = static_cast<int>(images[0].size());
    std::vector<Planes> smaller(images.size(), Planes(channels));
    Planes result(channels);
    if (levels > 0) {
        std::vector<Mat> smallerWeights(weights.size());
        Mat values;
        for (size_t i = 0; i < images.size(); i++) {
            pyrDown(weights[i], smallerWeights[i]);
            for (int c = 0; c < channels; c++) {
                const Mat& plane = images[i][c];
                if (plane.depth() == KX_8U) plane.convertTo(values, KX_32F, toUnit);
                pyrDown(plane.depth() == KX_8U ? values : plane, smaller[i][c]);
            }
        }
        for (Mat& plane : result) plane.create(smallerWeights[0].size(), KX_32F);
        blend(smaller, smallerWeights, means, levels - 1, [&](int y, const float* const* sums) {
            for (int c = 0; c < channels; c++) std::copy_n(sums[c], result[c].cols, result[c].ptr<float>(y));
        });
    } else {
        Mat total = Mat::zeros(rows, width, KX_32F);
        for (size_t i = 0; i < images.size(); i++) {
            Mat light = Mat::zeros(rows, width, KX_32F);
            for (const Mat& plane : images[i]) add(light, plane, light, noArray(), KX_32F);
            light *= 0.9 / channels * (images[i][0].depth() == KX_8U ? toUnit : 1);
            scaleAdd(light, means[i], total, total);
            smaller[i] = Planes(channels, light);
        }
        result = Planes(channels, total);
    }

    Enlarger enlarger(width);
    const auto enlarged = [&](const Mat& image, int y) {
        return levels > 0 ? enlarger.row(image, y) : image.ptr<float>(y);
    };
    std::vector<float> room(3 * (width + 16));
    float* const sums[] = {room.data(), room.data() + width + 16, room.data() + 2 * (width + 16)};
    for (int y = 0; y < rows; y++) {
        for (int c = 0; c < channels; c++) {
            std::copy_n(enlarged(result[c], y), width, sums[c]);
            for (size_t i = 0; i < images.size(); i++) {
                const float* const base = enlarged(smaller[i][c], y);
                const float* const weight = weights[i].ptr<float>(y);
                const Mat& plane = images[i][c];
                if (plane.depth() == KX_8U)
                    addDetails(plane.ptr(y), toUnit, base, weight, width, sums[c]);
                else
                    addDetails(plane.ptr<float>(y), 1, base, weight, width, sums[c]);
            }
        }
        write(y, sums);
    }
}

class MergeMertensImpl final : public WithSettings<MergeMertens> {
public:
    MergeMertensImpl(float contrast, float saturation, float exposure)
        : WithSettings("MergeMertens", {{"contrast_weight", &powers_.contrast},
                                        {"saturation_weight", &powers_.saturation},
                                        {"exposure_weight", &powers_.exposure}}),
          powers_{contrast, saturation, exposure} {}

    void process(InputArrayOfArrays src, OutputArray _dst) override {
        std::vector<Mat> images;
        src.getMatVector(images);
        checkImageDimensions(images);
        const int channels = images[0].channels();
        KX_Assert(channels == 1 || channels == 3);
        KX_Assert(!images[0].empty());

        std::vector<Planes> planes;
        for (const Mat& image : images) planes.push_back(planesOf(image));
        const std::vector<Mat> weights = findWeights(planes, powers_);
        const Size size = images[0].size();
        const int bits = std::bit_width(static_cast<unsigned>(std::min(size.width, size.height)));
        const int levels = std::max(bits - 5, 0);  // the smallest images are 16 to 32 pixels high or wide
        std::vector<double> means;
        for (const Mat& weight : weights) means.push_back(mean(weight)[0]);

        Mat dst = createOutput(_dst, images[0], KX_32FC(channels), {});  // the planes are copies
        blend(planes, weights, means, levels, [&](int y, const float* const* sums) {
            float* const out = dst.ptr<float>(y);
            if (channels == 1) std::copy_n(sums[0], size.width, out);
            int x = 0;
            for (; channels == 3 && x <= size.width - 8; x += 8)
                storeChannels(out + 3 * x,
                              {load<f32x8>(sums[0] + x), load<f32x8>(sums[1] + x), load<f32x8>(sums[2] + x)});
            for (; channels == 3 && x < size.width; x++)
                for (int c = 0; c < 3; c++) out[3 * x + c] = sums[c][x];
        });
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
