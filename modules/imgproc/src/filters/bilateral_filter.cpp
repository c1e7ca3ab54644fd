// The bilateral filter.
//
// A neighbour's weight is the product of one for its distance and one for its difference. Two pixels have the same
// weight for each other, and to find it takes longer than to add a value: it is found once for both. Every pixel meets
// its neighbours row by row, by fused steps, so that results are the same to the last bit.
#include <algorithm>
#include <cfloat>
#include <cmath>
#include <vector>

#include "core/src/arrays/outputs.hpp"
#include "core/src/numbers/elementary.hpp"
#include "core/src/numbers/row_loops.hpp"
#include "core/src/numbers/simd.hpp"
#include "kestrix2/core/mathfuncs.hpp"
#include "kestrix2/core/norm.hpp"
#include "kestrix2/core/stat.hpp"
#include "kestrix2/imgproc/filtering.hpp"

namespace kx {

namespace {

using namespace simd;

// The factor of the squared distance in a Gaussian's exponent. The distance may be 0, so it has to be finite.
double coefficient(double sigma) { return std::max(-0.5 / (sigma * sigma), -DBL_MAX); }

// The neighbours that count, and how much by their distance.
class Disc {
public:
    Disc(int radius_, double sigma) : radius(radius_) {
        for (int y = 0; y <= radius; y++) {
            reach_.push_back(static_cast<int>(std::sqrt(double(radius) * radius - double(y) * y)));
            for (int x = 0; x <= radius; x++) {
                const double r = std::sqrt(double(y) * y + double(x) * x);
                weights_.push_back(static_cast<float>(math::exp(coefficient(sigma) * (r * r))));
            }
        }
    }

    int reach(int y) const { return reach_[std::abs(y)]; }  // to either side, in a row above or below
    float weight(int y, int x) const { return weights_[std::abs(y) * (radius + size_t(1)) + std::abs(x)]; }

    int radius;

private:
    std::vector<int> reach_;
    std::vector<float> weights_;
};

// The weights of differences between bytes, summed over the channels.
//
// A table for every two neighbouring differences takes half the look-ups. It has 512 KB, of which a picture needs
// little at a time: that serves large images without much noise.
template <int cn>
class ByteDifferences {
public:
    using Value = uchar;

    ByteDifferences(double sigma, const Mat& image) : weights_(256 * cn) {
        for (int i = 0; i < 256 * cn; i++) weights_[i] = static_cast<float>(math::exp(coefficient(sigma) * (i * i)));
        if (cn > 1 || image.total() < 100000 || image.cols == 1) return;
        const int last = image.cols - 1;
        if (norm(image.colRange(0, last), image.colRange(1, last + 1), NORM_L1) > 40. * image.total()) return;
        pairs_.resize(65536);
        for (int i = 0; i < 65536; i++) pairs_[i] = {weights_[i & 255], weights_[i >> 8]};
    }

    // n weights, times `factor`, of the pixels at a and b, whose channels are `plane` bytes apart.
    [[gnu::noinline]] void weigh(const uchar* a, const uchar* b, size_t plane, int n, float factor, float* out) const {
        using Sum = std::conditional_t<cn == 1, uint8_t, uint16_t>;
        constexpr int block = 640;  // so the sums are read from memory, not picked out of vectors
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
            const float* const weights = weights_.data();
            const Pair* const pairs = pairs_.data();
            if (pairs)
                for (int i = 0; i < end; i += 8)
                    store(out + first + i, splat<f32x8>(factor) * as<f32x8>(gather<u64x4>([&](int k) {
                                               return pairs + loadRegister<uint16_t>(sums + i + 2 * k);
                                           })));
            else
                for (int i = 0; i < end; i += 8)
                    store(out + first + i,
                          splat<f32x8>(factor) * gather<f32x8>([&](int k) { return weights + sums[i + k]; }));
        }
    }

private:
    struct Pair {
        float first, second;
    };

    static u8x32 difference(const uchar* a, const uchar* b) {
        const u8x32 x = load<u8x32>(a), y = load<u8x32>(b);
        return max(x, y) - min(x, y);
    }

    std::vector<float> weights_;
    std::vector<Pair> pairs_;
};

// The same between floats: interpolated in a table over all differences in the image.
template <int cn>
class FloatDifferences {
public:
    using Value = float;

    FloatDifferences(double sigma, double span) : scale_(bins / (static_cast<float>(span) * cn)) {
        float last = 1;
        for (int i = 0; i < bins + 2; i++) {
            const double difference = scale_ > 0 ? static_cast<float>(i) / scale_ : 0;  // 0: sigma has no limit
            if (last > 0) last = static_cast<float>(math::exp(coefficient(sigma) * (difference * difference)));
            weights_[i] = last > 0 ? last : 0;
        }
    }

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

// Down a strip of columns. A row of results begins when the first row that it depends on is read. Each row then adds
// itself to those below, and they add themselves to it, by the same weights.
template <int cn, class Differences>
class Strip {
public:
    using T = typename Differences::Value;
    static constexpr int widest = 512;

    Strip(const Disc& disc, const Differences& differences)
        : disc_(disc),
          differences_(differences),
          radius_(disc.radius),
          margin_((radius_ + 7) / 8 * 8),
          plane_(widest + 2 * margin_ + slack),
          values_((radius_ + 1) * cn, plane_, DataType<T>::type, Scalar()),
          floats_(isFloat ? values_ : Mat(values_.size(), KX_32F, Scalar())),
          sums_((radius_ + 1) * (cn + 1), plane_, KX_32F, Scalar()),
          weights_(2 * radius_ + 1, plane_, KX_32F, Scalar()) {
        for (int i = 0; i <= radius_; i++)
            rows_.push_back({values_.template ptr<T>(i * cn) + margin_, floats_.template ptr<float>(i * cn) + margin_,
                             sums_.template ptr<float>(i * (cn + 1))});
    }

    // `width` columns from x on. The image has `radius` more pixels on each side.
    void filter(const Mat& padded, Mat& dst, int x, int width) {
        for (int y = -radius_; y < dst.rows + radius_; y++) {
            read(padded.ptr<T>(y + radius_) + size_t(x) * cn, width + 2 * radius_);
            const int first = y - radius_;  // the row whose neighbours have all been read
            if (first < -radius_) continue;
            const int last = first < 0 ? std::min(radius_, dst.rows - 1 - first) : radius_;  // one of them has a result
            for (int i = std::max(-first, 0); i <= last; i++) exchange(i, width, first >= 0, first + i < dst.rows);
            if (first < 0) continue;
            T* const out = dst.ptr<T>(first) + size_t(x) * cn;
            write(out, width);
            if constexpr (isFloat)
                if (x + width == dst.cols)
                    for (int i = width - dst.cols % 4; i < width; i++)
                        averageSingle(padded.ptr<T>(first + radius_) + size_t(x + i + radius_) * cn, padded.step1(),
                                      out + i * cn);
        }
    }

private:
    static constexpr bool isFloat = std::is_same_v<T, float>;
    static constexpr int slack = 40;  // values that vectors may touch behind a row

    // Channels are planes, column 0 is the first one of the strip.
    struct Row {
        T* values;
        float* floats;  // the same
        float* sums;    // of the channels, then of the weights
    };

    void read(const T* src, int n) {
        std::rotate(rows_.begin(), rows_.begin() + 1, rows_.end());
        const Row& row = rows_.back();
        for (int c = 0; c < cn; c++) {
            T* const values = row.values + c * plane_ - radius_;
            float* const floats = row.floats + c * plane_ - radius_;
            forValues(0, n, [=](int i) { values[i] = src[i * cn + c]; });
            if (!isFloat) forValues(0, n, [=](int i) { floats[i] = values[i]; });
        }
        std::fill_n(row.sums, (cn + 1) * plane_, 0.f);
    }

    // Between the first row and the one i rows below.
    void exchange(int i, int width, bool toUpper, bool toLower) {
        const Row &upper = rows_[0], &lower = rows_[i];
        const int reach = disc_.reach(i), first = i == 0 ? 1 : -reach, count = reach - first + 1;
        float* const weights = weights_.ptr<float>() + margin_;
        for (int j = first; j <= reach; j++) {
            // The upper row's columns begin at 0, those that the lower one looks back at begin at -j. In whole vectors.
            const int upperBegin = toUpper ? 0 : -j, lowerBegin = toLower ? -j : 0;
            const int begin = std::min(upperBegin, lowerBegin) & ~7, end = width + std::max(upperBegin, lowerBegin);
            differences_.weigh(upper.values + begin, lower.values + begin + j, plane_, end - begin, disc_.weight(i, j),
                               weights + (j - first) * plane_ + begin);
        }
        if (toLower)
            add(upper.floats - reach, weights + (count - 1) * plane_ - reach, 1 - plane_, count, width, lower.sums);
        if (!toUpper) return;
        if (i == 0)  // the pixel itself
            for (int x = 0; x < width; x++) {
                for (int c = 0; c < cn; c++) upper.sums[c * plane_ + x] += upper.floats[c * plane_ + x];
                upper.sums[cn * plane_ + x] += 1;
            }
        add(lower.floats + first, weights, plane_, count, width, upper.sums);
    }

    // To every pixel, `count` neighbours from left to right.
    void add(const float* values, const float* weights, ptrdiff_t weightStep, int count, int width, float* sums) {
        constexpr int vectors = cn == 1 ? 4 : 2;
        const ptrdiff_t plane = plane_;
        for (int x = 0; x < width; x += 8 * vectors) {
            f32x8 sum[cn + 1][vectors];
            unrolled<vectors>([&](auto k) {
                unrolled<cn + 1>([&](auto c) { sum[c][k] = load<f32x8>(sums + c * plane + x + 8 * k); });
            });
            const float *weight = weights + x, *value = values + x;
            for (int i = 0; i < count; i++, weight += weightStep, value++)
                unrolled<vectors>([&](auto k) KX_INLINED {
                    f32x8 w = load<f32x8>(weight + 8 * k);
                    keep(w);
                    unrolled<cn>([&](auto c) KX_INLINED {
                        sum[c][k] = fma(load<f32x8>(value + c * plane + 8 * k), w, sum[c][k]);
                    });
                    sum[cn][k] += w;
                });
            unrolled<vectors>(
                [&](auto k) { unrolled<cn + 1>([&](auto c) { store(sums + c * plane + x + 8 * k, sum[c][k]); }); });
        }
    }

    void write(T* out, int width) {
        float* const sums = rows_[0].sums;
        for (int x = 0; x < width; x += 8) {
            const f32x8 total = load<f32x8>(sums + cn * plane_ + x), inverse = splat<f32x8>(1) / total;
            for (int c = 0; c < cn; c++) {
                float* const at = sums + c * plane_ + x;
                store(at, cn == 1 ? load<f32x8>(at) / total : load<f32x8>(at) * inverse);
            }
        }
        if constexpr (isFloat) {
            for (int x = 0; x < width; x++)
                for (int c = 0; c < cn; c++) out[x * cn + c] = sums[c * plane_ + x];
        } else {
            uchar bytes[cn][widest];
            for (int c = 0; c < cn; c++)
                for (int x = 0; x < width; x += 32) {
                    const auto at = [&](int k) { return roundToInt<uchar>(load<f32x8>(sums + c * plane_ + x + k)); };
                    store(bytes[c] + x, narrow<u8x32>(at(0), at(8), at(16), at(24)));
                }
            for (int x = 0; x < width; x++)
                for (int c = 0; c < cn; c++) out[x * cn + c] = bytes[c][x];
        }
    }

    // The last pixels of a row of floats, which make no group of four, are rounded in their own way.
    void averageSingle(const T* centre, ptrdiff_t step, T* out) {
        float total = 0, sums[cn] = {};
        for (int i = -radius_; i <= radius_; i++)
            for (int j = -disc_.reach(i); j <= disc_.reach(i); j++) {
                const T* const value = centre + i * step + j * cn;
                float difference = std::abs(*value - *centre);
                for (int c = 1; c < cn; c++) difference += std::abs(value[c] - centre[c]);
                const float weight = differences_.weigh(difference, disc_.weight(i, j));
                total += weight;
                for (int c = 0; c < cn; c++) sums[c] = std::fma(value[c], weight, sums[c]);
            }
        for (int c = 0; c < cn; c++) out[c] = cn == 1 ? sums[c] / total : sums[c] * (1 / total);
    }

    const Disc& disc_;
    const Differences& differences_;
    const int radius_, margin_, plane_;  // `plane_` values from channel to channel
    Mat values_, floats_, sums_, weights_;
    std::vector<Row> rows_;  // the first row and those below it, as far as the disc reaches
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
        KX_CheckIn("bilateralFilter_8u", fits,
                   "(src.type() == KX_8UC1 || src.type() == KX_8UC3) && src.data != dst.data");
    else
        KX_CheckIn("bilateralFilter_32f", fits,
                   "(src.type() == KX_32FC1 || src.type() == KX_32FC3) && src.data != dst.data");

    if (sigmaColor <= 0) sigmaColor = 1;
    if (sigmaSpace <= 0) sigmaSpace = 1;
    const int radius = std::max(diameter > 0 ? diameter / 2 : saturate_cast<int>(sigmaSpace * 1.5), 1);
    KX_Assert(radius <= 32767);

    double lowest = 0, highest = 0;
    if (depth == KX_32F) {
        minMaxLoc(src.reshape(1), &lowest, &highest);
        const double largest = std::max(std::abs(lowest), std::abs(highest));
        if (lowest == highest || highest - lowest < FLT_EPSILON * std::min(1., 1024 * largest)) return src.copyTo(_dst);
    }
    Mat padded;
    copyMakeBorder(src, padded, radius, radius, radius, radius, borderType, Scalar());
    const Disc disc(radius, sigmaSpace);
    Mat missing;  // values: they stay so
    if (depth == KX_32F && !checkRange(src)) missing = src.reshape(1) != src.reshape(1);
    Mat dst = createOutput(_dst, src, src.type(), {});
    if (depth == KX_8U) {
        cn == 1 ? smooth<1>(padded, dst, disc, ByteDifferences<1>(sigmaColor, src))
                : smooth<3>(padded, dst, disc, ByteDifferences<3>(sigmaColor, src));
    } else {
        lowest = std::fma(sigmaColor, -5, lowest);
        patchNaNs(padded, lowest);
        const bool infinite = std::isinf(highest - lowest);
        if (infinite) padded = max(min(padded, FLT_MAX), -FLT_MAX);  // so that a weight of 0 leaves nothing of them
        // The table ends where weights vanish, if it were too coarse for all differences: a far value would blur edges.
        double span = highest - lowest;
        if (span > 1024 * sigmaColor) span = 16 * sigmaColor;
        cn == 1 ? smooth<1>(padded, dst, disc, FloatDifferences<1>(sigmaColor, span))
                : smooth<3>(padded, dst, disc, FloatDifferences<3>(sigmaColor, span));
        Mat values = dst.reshape(1);
        if (!missing.empty()) values.setTo(NAN, missing);
        if (!infinite) return;
        values.setTo(INFINITY, values >= FLT_MAX);
        values.setTo(-INFINITY, values <= -FLT_MAX);
    }
}

}  // namespace kx
