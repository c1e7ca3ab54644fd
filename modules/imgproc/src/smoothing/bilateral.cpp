// The bilateral filter.
//
// A neighbour's weight is the product of one for its distance and one for its difference. Two pixels have the same
// weight for each other: each row finds only its weights with the neighbours to the right and below, and keeps them for
// the rows that look back. Strips of columns keep them in the cache. Every pixel meets its neighbours row by row.
#include <algorithm>
#include <cfloat>
#include <cmath>
#include <vector>

#include "core/src/arrays/outputs.hpp"
#include "core/src/numbers/elementary.hpp"
#include "core/src/numbers/simd.hpp"
#include "kestrix2/core/mathfuncs.hpp"
#include "kestrix2/core/stat.hpp"
#include "kestrix2/imgproc/filtering.hpp"

namespace kx {

namespace {

using namespace simd;

constexpr int slack = 32;  // values that vectors may touch behind a row

// The exponent of a Gaussian over the squared distance.
double coefficient(double sigma) { return std::max(-0.5 / (sigma * sigma), -DBL_MAX); }

// The neighbours in a disc, row by row: the i-th and the i-th last lie opposite.
struct Disc {
    Disc(int radius_, double sigma) : radius(radius_) {
        for (int y = -radius; y <= radius; y++)
            for (int x = -radius; x <= radius; x++) {
                const double r = std::sqrt(double(y) * y + double(x) * x);
                if (r > radius) continue;
                places.push_back(Point(x, y));
                weights.push_back(static_cast<float>(math::exp(coefficient(sigma) * (r * r))));
            }
    }

    int radius;
    std::vector<Point> places;
    std::vector<float> weights;
};

// The weights of differences between bytes, summed over the channels.
template <int cn>
class ByteDifferences {
public:
    using Value = uchar;

    explicit ByteDifferences(double sigma) {
        for (int i = 0; i < 256 * cn; i++) weights_[i] = static_cast<float>(math::exp(coefficient(sigma) * (i * i)));
    }

    float ofEqual() const { return weights_[0]; }

    // n weights, times `factor`, of the pixels at a and b, whose channels are `plane` bytes apart.
    [[gnu::noinline]] void weigh(const uchar* a, const uchar* b, size_t plane, int n, float factor, float* out) const {
        using Sum = std::conditional_t<cn == 1, uint8_t, uint16_t>;
        constexpr int block = 128;  // so the sums are read from memory, not picked out of vectors
        Sum sums[block];
        for (int first = 0; first < n; first += block) {
            const int end = std::min(block, n - first);
            for (int i = 0; i < end; i += 32) {
                if constexpr (cn == 1) {
                    store(sums + i, difference(a + first + i, b + first + i));
                } else {
                    u16x16 low = {}, high = {};
                    for (int c = 0; c < cn; c++) {
                        const u8x32 d = difference(a + c * plane + first + i, b + c * plane + first + i);
                        low += widenLow(d);
                        high += widenHigh(d);
                    }
                    store(sums + i, low);
                    store(sums + i + 16, high);
                }
            }
            for (int i = 0; i < end; i += 8)
                store(out + first + i,
                      splat<f32x8>(factor) * gather<f32x8>([&](int k) { return weights_ + sums[i + k]; }));
        }
    }

private:
    static u8x32 difference(const uchar* a, const uchar* b) {
        const u8x32 x = load<u8x32>(a), y = load<u8x32>(b);
        return max(x, y) - min(x, y);
    }

    float weights_[256 * cn];
};

// The same between floats: interpolated in a table over all differences in the image.
template <int cn>
class FloatDifferences {
public:
    using Value = float;

    FloatDifferences(double sigma, double span) : scale_(bins / (static_cast<float>(span) * cn)) {
        float last = 1;
        for (int i = 0; i < bins + 2; i++) {
            const double difference = static_cast<float>(i) / scale_;
            if (last > 0) last = static_cast<float>(math::exp(coefficient(sigma) * (difference * difference)));
            weights_[i] = last > 0 ? last : 0;
        }
    }

    float ofEqual() const { return weights_[0]; }

    [[gnu::noinline]] void weigh(const float* a, const float* b, size_t plane, int n, float factor, float* out) const {
        for (int i = 0; i < n; i += 8) {
            f32x8 sum = abs(load<f32x8>(a + i) - load<f32x8>(b + i));
            for (int c = 1; c < cn; c++) sum += abs(load<f32x8>(a + c * plane + i) - load<f32x8>(b + c * plane + i));
            const f32x8 place = min(max(splat<f32x8>(scale_) * sum, f32x8{}), splat<f32x8>(end));
            const s32x8 bin = each<s32x8>([](auto x) { return __builtin_convertvector(x, Register<int>); }, place);
            int bins[8];
            store(bins, bin);
            const f32x8 lower = gather<f32x8>([&](int k) { return weights_ + bins[k]; });
            const f32x8 upper = gather<f32x8>([&](int k) { return weights_ + bins[k] + 1; });
            const f32x8 part = place - toFloat(bin);
            store(out + i, splat<f32x8>(factor) * fma(part, upper, (splat<f32x8>(1) - part) * lower));
        }
    }

    // A single pixel's weight is rounded in its own way.
    float weigh(float sum, float factor) const {
        const float product = scale_ * sum, place = product > 0 ? std::min(product, end) : 0;
        const int bin = static_cast<int>(place);
        const float lower = weights_[bin];
        return factor * std::fma(place - static_cast<float>(bin), weights_[bin + 1] - lower, lower);
    }

private:
    static constexpr int bins = 4096 * cn;
    // Pixels beyond the image may differ by more than any within: the table's end stands for them.
    static constexpr float end = bins + 1 - 1.f / 1024;

    float scale_;
    float weights_[bins + 2];
};

// Adds up `vectors` * 8 pixels, whose channels are `plane` floats apart; behind the channels are the sums of weights.
template <int cn, int vectors>
void addUp(const float* const* weights, const float* const* values, size_t plane, int taps, int x, float* sums,
           size_t sumPlane) {
    f32x8 sum[cn + 1][vectors];
    unrolled<vectors>(
        [&](auto k) { unrolled<cn + 1>([&](auto c) { sum[c][k] = load<f32x8>(sums + c * sumPlane + x + 8 * k); }); });
    for (int t = 0; t < taps; t++) {
        const float *const weight = weights[t] + x, *const value = values[t] + x;
        unrolled<vectors>([&](auto k) {
            const f32x8 w = load<f32x8>(weight + 8 * k);
            unrolled<cn>([&](auto c) { sum[c][k] = fma(load<f32x8>(value + c * plane + 8 * k), w, sum[c][k]); });
            sum[cn][k] += w;
        });
    }
    unrolled<vectors>(
        [&](auto k) { unrolled<cn + 1>([&](auto c) { store(sums + c * sumPlane + x + 8 * k, sum[c][k]); }); });
}

// Down a strip of columns.
template <int cn, class Differences>
class Strip {
public:
    using T = typename Differences::Value;
    static constexpr int widest = 512;

    Strip(const Disc& disc, const Differences& differences)
        : disc_(disc),
          differences_(differences),
          radius_(disc.radius),
          plane_(size_t(widest) + 2 * radius_ + slack),
          values_((2 * radius_ + 1) * cn * plane_),
          floats_(std::is_same_v<T, float> ? 0 : values_.size()),
          centreWeights_(plane_, differences.ofEqual()) {
        const int taps = static_cast<int>(disc.places.size());
        size_t size = 0;
        for (int t = taps / 2 + 1; t < taps && size < mostKept; t++) {
            kept_.push_back(size);
            size += (disc.places[t].y + 1) * plane_;
        }
        isKept_ = size < mostKept;
        atOnce_ = isKept_ ? taps : std::min(taps, 64);
        weights_.resize(isKept_ ? size : atOnce_ * plane_);
        sums_.resize((cn + 1) * sumPlane);
        weightRows_.resize(atOnce_);
        valueRows_.resize(atOnce_);
    }

    // `width` columns from x on. The image has `radius` more pixels on each side.
    void filter(const Mat& padded, Mat& dst, int x, int width) {
        for (int row = 0; row < padded.rows; row++) {
            read(padded.ptr<T>(row) + size_t(x) * cn, row, width + 2 * radius_);
            const int centre = row - radius_;
            if (centre < 0) continue;
            if (isKept_) weighForward(centre, width);
            if (centre < radius_) continue;
            average(centre, width);
            T* const out = dst.ptr<T>(centre - radius_) + size_t(x) * cn;
            write(out, width);
            if constexpr (std::is_same_v<T, float>)
                if (x + width == dst.cols)
                    for (int i = width - dst.cols % 4; i < width; i++) averageSingle(centre, i, out + i * cn);
        }
    }

private:
    static constexpr size_t mostKept = 1 << 18, sumPlane = widest + slack;

    // Rows and columns are counted in the padded image, columns from the strip's first pixel on.
    T* values(int row, int x) { return values_.data() + row % (2 * radius_ + 1) * cn * plane_ + radius_ + x; }
    float* floats(int row, int x) {
        if constexpr (std::is_same_v<T, float>)
            return values(row, x);
        else
            return floats_.data() + row % (2 * radius_ + 1) * cn * plane_ + radius_ + x;
    }
    // Of the pixels in a row with their neighbours at place t, in the second half of the disc.
    float* kept(int row, int x, size_t t) {
        const size_t i = t - disc_.places.size() / 2 - 1;
        return weights_.data() + kept_[i] + row % (disc_.places[t].y + 1) * plane_ + radius_ + x;
    }

    void read(const T* src, int row, int n) {
        T* const to = values(row, -radius_);
        float* const asFloats = floats(row, -radius_);
        for (int c = 0; c < cn; c++)
            for (int i = 0; i < n; i++) asFloats[c * plane_ + i] = to[c * plane_ + i] = src[i * cn + c];
    }

    void weighForward(int row, int width) {
        for (size_t t = disc_.places.size() / 2 + 1; t < disc_.places.size(); t++) {
            const Point p = disc_.places[t];
            const int begin = std::min(0, -p.x), end = std::max(width, width - p.x);  // where someone looks back too
            differences_.weigh(values(row, begin), values(row + p.y, begin + p.x), plane_, end - begin,
                               disc_.weights[t], kept(row, begin, t));
        }
    }

    void average(int row, int width) {
        const size_t taps = disc_.places.size();
        std::fill(sums_.begin(), sums_.end(), 0.f);
        for (size_t first = 0; first < taps; first += atOnce_) {
            const size_t n = std::min(atOnce_, taps - first);
            for (size_t i = 0; i < n; i++) {
                const size_t t = first + i;
                const Point p = disc_.places[t];
                valueRows_[i] = floats(row + p.y, p.x);
                if (t == taps / 2) {
                    weightRows_[i] = centreWeights_.data();
                } else if (isKept_) {
                    weightRows_[i] = t > taps / 2 ? kept(row, 0, t) : kept(row + p.y, p.x, taps - 1 - t);
                } else {
                    float* const weights = weights_.data() + i * plane_;
                    differences_.weigh(values(row, 0), values(row + p.y, p.x), plane_, width, disc_.weights[t],
                                       weights);
                    weightRows_[i] = weights;
                }
            }
            constexpr int vectors = cn == 1 ? 4 : 2;
            for (int x = 0; x < width; x += 8 * vectors)
                addUp<cn, vectors>(weightRows_.data(), valueRows_.data(), plane_, static_cast<int>(n), x, sums_.data(),
                                   sumPlane);
        }
        for (int x = 0; x < width; x += 8) {
            const f32x8 total = load<f32x8>(&sums_[cn * sumPlane + x]), inverse = splat<f32x8>(1) / total;
            for (int c = 0; c < cn; c++) {
                float* const at = &sums_[c * sumPlane + x];
                store(at, cn == 1 ? load<f32x8>(at) / total : load<f32x8>(at) * inverse);
            }
        }
    }

    void write(T* out, int width) {
        if constexpr (std::is_same_v<T, uchar>) {
            uchar bytes[cn][sumPlane];
            for (int c = 0; c < cn; c++)
                for (int x = 0; x < width; x += 32) {
                    const auto at = [&](int k) { return roundToInt<uchar>(load<f32x8>(&sums_[c * sumPlane + x + k])); };
                    store(bytes[c] + x, narrow<u8x32>(at(0), at(8), at(16), at(24)));
                }
            for (int x = 0; x < width; x++)
                for (int c = 0; c < cn; c++) out[x * cn + c] = bytes[c][x];
        } else {
            for (int x = 0; x < width; x++)
                for (int c = 0; c < cn; c++) out[x * cn + c] = sums_[c * sumPlane + x];
        }
    }

    void averageSingle(int row, int x, float* out) {
        const float* const centre = floats(row, x);
        float total = 0, sums[cn] = {};
        for (size_t t = 0; t < disc_.places.size(); t++) {
            const float* const value = floats(row + disc_.places[t].y, x + disc_.places[t].x);
            float difference = std::abs(*value - *centre);
            for (int c = 1; c < cn; c++) difference += std::abs(value[c * plane_] - centre[c * plane_]);
            const float weight = differences_.weigh(difference, disc_.weights[t]);
            total += weight;
            for (int c = 0; c < cn; c++) sums[c] = std::fma(value[c * plane_], weight, sums[c]);
        }
        for (int c = 0; c < cn; c++) out[c] = cn == 1 ? sums[c] / total : sums[c] * (1 / total);
    }

    const Disc& disc_;
    const Differences& differences_;
    int radius_;
    size_t plane_;                // from channel to channel
    std::vector<T> values_;       // the rows under the disc
    std::vector<float> floats_;   // the same, if they are bytes
    std::vector<float> weights_;  // kept ones: the last few rows of each neighbour
    std::vector<size_t> kept_;    // where those of a neighbour begin
    std::vector<float> centreWeights_;
    std::vector<float> sums_;  // of the channels, and of the weights
    std::vector<const float*> weightRows_, valueRows_;
    bool isKept_;    // else there are too many, and each is computed twice
    size_t atOnce_;  // neighbours to add up in one go
};

template <int cn, class Differences>
void smooth(const Mat& padded, Mat& dst, const Disc& disc, const Differences& differences) {
    Strip<cn, Differences> strip(disc, differences);
    for (int x = 0; x < dst.cols; x += strip.widest) strip.filter(padded, dst, x, std::min(strip.widest, dst.cols - x));
}

}  // namespace

void bilateralFilter(InputArray _src, OutputArray _dst, int diameter, double sigmaColor, double sigmaSpace,
                     int borderType) {
    const Mat src = _src.getMat(), before = _dst.getMat();
    const int depth = src.depth(), cn = src.channels();
    KX_Require(depth == KX_8U || depth == KX_32F, Error::UnsupportedFormat,
               "Bilateral filtering is only implemented for 8u and 32f images");
    const bool isInPlace = before.data == src.data && before.size == src.size && before.type() == src.type();
    const bool fits = (cn == 1 || cn == 3) && !isInPlace && !src.empty();
    if (depth == KX_8U)
        KX_RequireIn("bilateralFilter_8u", fits, Error::AssertionFailed,
                     "(src.type() == KX_8UC1 || src.type() == KX_8UC3) && src.data != dst.data");
    else
        KX_RequireIn("bilateralFilter_32f", fits, Error::AssertionFailed,
                     "(src.type() == KX_32FC1 || src.type() == KX_32FC3) && src.data != dst.data");

    if (sigmaColor <= 0) sigmaColor = 1;
    if (sigmaSpace <= 0) sigmaSpace = 1;
    const int radius = std::max(diameter > 0 ? diameter / 2 : saturate_cast<int>(sigmaSpace * 1.5), 1);
    KX_Assert(radius <= 32767);

    double lowest = 0, highest = 0;
    if (depth == KX_32F) {
        minMaxLoc(src.reshape(1), &lowest, &highest);
        if (std::abs(lowest - highest) < FLT_EPSILON) return src.copyTo(_dst);
    }
    Mat padded;
    copyMakeBorder(src, padded, radius, radius, radius, radius, borderType, Scalar());
    const Disc disc(radius, sigmaSpace);
    Mat dst = createOutput(_dst, src, src.type(), {});
    if (depth == KX_8U) {
        cn == 1 ? smooth<1>(padded, dst, disc, ByteDifferences<1>(sigmaColor))
                : smooth<3>(padded, dst, disc, ByteDifferences<3>(sigmaColor));
    } else {
        lowest = std::fma(sigmaColor, -5, lowest);
        patchNaNs(padded, lowest);
        cn == 1 ? smooth<1>(padded, dst, disc, FloatDifferences<1>(sigmaColor, highest - lowest))
                : smooth<3>(padded, dst, disc, FloatDifferences<3>(sigmaColor, highest - lowest));
    }
}

}  // namespace kx
