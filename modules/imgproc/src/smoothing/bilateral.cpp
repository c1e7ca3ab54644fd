// The bilateral filter.
//
// A neighbour's weight is the product of one for its distance and one for its difference. Two pixels have the same
// weight for each other, and looking it up is most of the work: each row finds its weights with the rows below, then
// adds to their sums as well as to its own. Every pixel still meets its neighbours row by row, from left to right.
#include <algorithm>
#include <cfloat>
#include <cmath>
#include <vector>

#include "core/src/arrays/outputs.hpp"
#include "core/src/numbers/elementary.hpp"
#include "core/src/numbers/row_walk.hpp"
#include "core/src/numbers/simd.hpp"
#include "kestrix2/core/mathfuncs.hpp"
#include "kestrix2/core/stat.hpp"
#include "kestrix2/imgproc/filtering.hpp"

namespace kx {

namespace {

using namespace simd;

constexpr int slack = 32;  // values that vectors may touch behind a row

constexpr int roundUp(int n, int unit) { return (n + unit - 1) / unit * unit; }

// The exponent of a Gaussian over the squared distance.
double coefficient(double sigma) { return std::max(-0.5 / (sigma * sigma), -DBL_MAX); }

// The neighbours within a radius: weights[y][x] for those y rows and x columns away.
struct Disc {
    Disc(int radius_, double sigma) : radius(radius_), weights(radius + 1) {
        for (int y = 0; y <= radius; y++)
            for (int x = 0;; x++) {
                const double r = std::sqrt(double(y) * y + double(x) * x);
                if (r > radius) break;
                weights[y].push_back(static_cast<float>(math::exp(coefficient(sigma) * (r * r))));
            }
    }
    int reach(int y) const { return static_cast<int>(weights[y].size()) - 1; }  // in columns

    int radius;
    std::vector<std::vector<float>> weights;
};

// The weights of differences between bytes, summed over the channels.
//
// Most neighbours differ little. Small differences are looked up in pairs: a load finds the weights of two pixels.
template <int cn>
class ByteDifferences {
public:
    using Value = uchar;

    explicit ByteDifferences(double sigma) {
        for (int i = 0; i < 256 * cn; i++) weights_[i] = static_cast<float>(math::exp(coefficient(sigma) * (i * i)));
        for (int i = 0; i < small * small; i++) pairs_[i] = {weights_[i % small], weights_[i / small]};
    }

    float ofEqual() const { return weights_[0]; }

    // n weights, times `factor`, of the pixels at a and b, whose channels are `plane` bytes apart.
    [[gnu::noinline]] void weigh(const uchar* a, const uchar* b, size_t plane, int n, float factor, float* out) const {
        constexpr int blocks = 4;  // several, so that differences are read from memory, not picked out of vectors
        uint16_t sums[blocks][32];
        bool areSmall[blocks];
        const f32x8 factors = splat<f32x8>(factor);
        for (int first = 0; first < n; first += 32 * blocks) {
            const int end = std::min(blocks, (n - first + 31) / 32);
            for (int i = 0; i < end; i++) areSmall[i] = sumUp(a + first + 32 * i, b + first + 32 * i, plane, sums[i]);
            for (int i = 0; i < end; i++) {
                float* const to = out + first + 32 * i;
                const uint16_t* const sum = sums[i];
                if (areSmall[i])
                    for (int k = 0; k < 32; k += 8)
                        store(to + k,
                              factors * as<f32x8>(gather<f64x4>([&](int j) { return pairs_ + sum[k / 2 + j]; })));
                else
                    for (int k = 0; k < 32; k += 8)
                        store(to + k, factors * gather<f32x8>([&](int j) { return weights_ + sum[k + j]; }));
            }
        }
    }

private:
    static constexpr int small = 64;

    // The differences of 32 pixels; if all are small, 16 indices of pairs.
    static bool sumUp(const uchar* a, const uchar* b, size_t plane, uint16_t* sums) {
        u8x32 total = {};  // clamped
        u16x16 low = {}, high = {};
        for (int c = 0; c < cn; c++) {
            const u8x32 x = load<u8x32>(a + c * plane), y = load<u8x32>(b + c * plane), d = max(x, y) - min(x, y);
            total = addSaturated(total, d);
            low += widenLow(d);
            high += widenHigh(d);
        }
        const bool areSmall = !any(total & splat<u8x32>(256 - small));
        if (areSmall) {
            store(sums, mulAddPairs(total, as<s8x32>(splat<u16x16>(1 + small * 256))));
        } else {
            store(sums, low);
            store(sums + 16, high);
        }
        return areSmall;
    }

    float weights_[256 * cn];
    struct Pair {
        float first, second;
    } pairs_[small * small];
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
            // Neighbours in the table come in one load; then the first ones go to one half, the second ones to the
            // other.
            constexpr uint32_t order[] = {0, 2, 4, 6, 1, 3, 5, 7};
            const auto both = [&](int first) {
                return permute(as<f32x8>(gather<f64x4>([&](int k) { return weights_ + bins[first + k]; })),
                               load<u32x8>(order));
            };
            const f32x8 low = both(0), high = both(4), lower = lowHalves(low, high), upper = highHalves(low, high);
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

// What a row adds up: another one and its weights, whose channels are planes apart.
struct Neighbour {
    const float *weights, *values;
};

template <int cn>
void addNeighbours(const std::vector<Neighbour>& neighbours, size_t plane, int width, float* sums) {
    constexpr int vectors = cn == 1 ? 4 : 2;  // as many as the registers hold
    const Neighbour *const begin = neighbours.data(), *const end = begin + neighbours.size();
    for (int x = 0; x < width; x += 8 * vectors, sums += 8 * vectors) {
        f32x8 sum[cn + 1][vectors];
        unrolled<vectors>(
            [&](auto k) { unrolled<cn + 1>([&](auto c) { sum[c][k] = load<f32x8>(sums + c * plane + 8 * k); }); });
        for (const Neighbour* neighbour = begin; neighbour != end; neighbour++) {
            const float *const weights = neighbour->weights + x, *const values = neighbour->values + x;
            unrolled<vectors>([&](auto k) {
                const f32x8 w = load<f32x8>(weights + 8 * k);
                unrolled<cn>([&](auto c) { sum[c][k] = fma(load<f32x8>(values + c * plane + 8 * k), w, sum[c][k]); });
                sum[cn][k] += w;
            });
        }
        unrolled<vectors>(
            [&](auto k) { unrolled<cn + 1>([&](auto c) { store(sums + c * plane + 8 * k, sum[c][k]); }); });
    }
}

// Down a strip of columns.
template <int cn, class Differences>
class Strip {
public:
    using T = typename Differences::Value;

    Strip(const Disc& disc, const Differences& differences)
        : widest(std::max(256, 4 * roundUp(disc.radius, 8)) - roundUp(disc.radius, 4)),
          disc_(disc),
          differences_(differences),
          radius_(disc.radius),
          beside_(roundUp(radius_, 16)),
          plane_(roundUp(widest, 16) + 2 * beside_ + slack),
          values_((2 * radius_ + 1) * cn, plane_, DataType<T>::depth, Scalar(0)),
          floats_(values_),
          sums_((radius_ + 1) * (cn + 1), plane_, KX_32F),
          weights_(2 * radius_ + 1, plane_, KX_32F, Scalar(0)),
          ones_(1, plane_, KX_32F, Scalar(differences.ofEqual())) {
        if (!std::is_same_v<T, float>) floats_ = Mat(values_.size(), KX_32F, Scalar(0));
    }

    // `width` columns from x on. The image has `radius` more pixels on each side.
    void filter(const Mat& padded, Mat& dst, int x, int width) {
        width_ = width;
        for (int row = 0; row < padded.rows; row++) {
            read(padded.ptr<T>(row) + size_t(x) * cn, row);
            const int centre = row - radius_;
            if (centre < 0) continue;
            const auto isWanted = [&](int r) { return radius_ <= r && r < padded.rows - radius_; };
            for (int y = 0; y <= radius_; y++) meet(centre, y, isWanted(centre), isWanted(centre + y));
            if (!isWanted(centre)) continue;
            T* const out = dst.ptr<T>(centre - radius_) + size_t(x) * cn;
            divide(sums(centre));
            write(sums(centre), out);
            if constexpr (std::is_same_v<T, float>)
                if (x + width == dst.cols)
                    for (int i = width - dst.cols % 4; i < width; i++) averageSingle(centre, i, out + i * cn);
        }
    }

    const int widest;

private:
    // Rows and columns are counted in the padded image, columns from the strip's first pixel on.
    T* values(int row, int x) { return values_.ptr<T>(row % (2 * radius_ + 1) * cn) + beside_ + x; }
    float* floats(int row, int x) { return floats_.ptr<float>(row % (2 * radius_ + 1) * cn) + beside_ + x; }
    float* sums(int row) { return sums_.ptr<float>(row % (radius_ + 1) * (cn + 1)); }
    // Of pixels with those dx to the right, in the rows that meet.
    float* weights(int dx, int x) { return weights_.ptr<float>(dx + radius_) + beside_ + x; }

    void read(const T* src, int row) {
        const int n = width_ + 2 * radius_;
        for (int c = 0; c < cn; c++) {
            T* const to = values(row, -radius_) + c * plane_;
            float* const asFloats = floats(row, -radius_) + c * plane_;
            forValues(0, n, [=](int i) { asFloats[i] = to[i] = src[i * cn + c]; });
        }
        std::fill_n(sums(row), (cn + 1) * plane_, 0.f);
    }

    // Adds a row and the one dy below to each other's sums.
    void meet(int row, int dy, bool isRowWanted, bool isOtherWanted) {
        if (!isRowWanted && !isOtherWanted) return;
        const int reach = disc_.reach(dy), other = row + dy;
        for (int dx = dy ? -reach : 1; dx <= reach; dx++) {
            const int begin = std::min(0, -dx), end = std::max(width_, width_ - dx);
            differences_.weigh(values(row, begin), values(other, begin + dx), plane_, end - begin,
                               disc_.weights[dy][std::abs(dx)], weights(dx, begin));
        }
        const auto lookBack = [&](int last) {
            for (int dx = reach; dx >= last; dx--) neighbours_.push_back({weights(dx, -dx), floats(row, -dx)});
        };
        if (isOtherWanted && dy > 0) {
            lookBack(-reach);
            addNeighbours<cn>(neighbours_, plane_, width_, sums(other));
            neighbours_.clear();
        }
        if (isRowWanted) {
            if (dy == 0) {
                lookBack(1);
                neighbours_.push_back({ones_.ptr<float>(), floats(row, 0)});
            }
            for (int dx = dy ? -reach : 1; dx <= reach; dx++)
                neighbours_.push_back({weights(dx, 0), floats(other, dx)});
            addNeighbours<cn>(neighbours_, plane_, width_, sums(row));
            neighbours_.clear();
        }
    }

    void divide(float* sums) {
        for (int x = 0; x < width_; x += 8) {
            const f32x8 total = load<f32x8>(sums + cn * plane_ + x), inverse = splat<f32x8>(1) / total;
            for (int c = 0; c < cn; c++) {
                float* const at = sums + c * plane_ + x;
                store(at, cn == 1 ? load<f32x8>(at) / total : load<f32x8>(at) * inverse);
            }
        }
    }

    void write(float* means, T* out) {
        for (int c = 0; c < cn; c++, means += plane_) {
            if constexpr (std::is_same_v<T, uchar>)
                for (int x = 0; x < width_; x += 8) store(means + x, roundToInt<uchar>(load<f32x8>(means + x)));
            using Result = std::conditional_t<std::is_same_v<T, uchar>, int, float>;
            const Result* const results = reinterpret_cast<const Result*>(means);
            forValues(0, width_, [=](int x) { out[x * cn + c] = static_cast<T>(results[x]); });
        }
    }

    void averageSingle(int row, int x, float* out) {
        const float* const centre = floats(row, x);
        float total = 0, sums[cn] = {};
        for (int dy = -radius_; dy <= radius_; dy++) {
            const std::vector<float>& factors = disc_.weights[std::abs(dy)];
            const int reach = disc_.reach(std::abs(dy));
            for (int dx = -reach; dx <= reach; dx++) {
                const float* const value = floats(row + dy, x + dx);
                float difference = std::abs(*value - *centre);
                for (int c = 1; c < cn; c++) difference += std::abs(value[c * plane_] - centre[c * plane_]);
                const float weight = differences_.weigh(difference, factors[std::abs(dx)]);
                total += weight;
                for (int c = 0; c < cn; c++) sums[c] = std::fma(value[c * plane_], weight, sums[c]);
            }
        }
        for (int c = 0; c < cn; c++) out[c] = cn == 1 ? sums[c] / total : sums[c] * (1 / total);
    }

    const Disc& disc_;
    const Differences& differences_;
    int radius_, width_ = 0;
    int beside_, plane_;  // values on each side of a row, and from channel to channel
    Mat values_;          // the rows under the disc
    Mat floats_;          // the same as floats
    Mat sums_;            // of the rows from the current one on
    Mat weights_, ones_;
    std::vector<Neighbour> neighbours_;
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
