// Non-local means.
//
// A pixel becomes the mean of the pixels in a search window, each weighted by the distance between the small squares
// (patches) around both. The work is done offset by offset: at a fixed offset between two pixels the distances of all
// neighbouring patches share their terms, so that a patch costs a few additions. Within one frame a distance serves
// both pixels of a pair, and half the offsets suffice.
//
// All of it is integer arithmetic, the same in any order. Weights are fixed-point numbers from a table.
#include "photo/src/denoising/nonlocal_means.hpp"

#include <algorithm>
#include <cmath>
#include <cstdint>
#include <limits>

#include "core/src/arrays/outputs.hpp"
#include "core/src/numbers/elementary.hpp"
#include "core/src/numbers/simd.hpp"
#include "core/src/system/room.hpp"
#include "kestrix2/core/channels.hpp"
#include "kestrix2/core/copy.hpp"
#include "kestrix2/core/norm.hpp"
#include "kestrix2/core/saturate.hpp"

namespace kx {

namespace {

using namespace simd;

// Tiles keep the sums of their pixels in the cache while all offsets pass over them.
constexpr int tileRows = 128, tileCols = 512;
constexpr int overrun = 32;  // whole vectors go beyond the end of a row

// By the distance of two patches, shifted right: for one strength the weight, and 0 from `size` on.
struct WeightTable {
    int shift, size;
    std::vector<std::vector<uint32_t>> ofStrength;

    WeightTable(const NonLocalMeans& means, int side, int channels, int64_t largestDistance, uint32_t one)
        : shift(0), size(0), ofStrength(means.strengths.size()) {
        const int64_t area = int64_t(side) * side;
        while (int64_t(1) << shift < area) shift++;
        const double step = double(int64_t(1) << shift) / double(area);  // the mean distance of two pixels in a bin
        const int bins = static_cast<int>(double(largestDistance) / step + 1);
        for (size_t i = 0; i < ofStrength.size(); i++) {
            const double divisor = means.strengths[i] * means.strengths[i] * static_cast<float>(channels);
            for (int bin = 0; bin < bins; bin++) {
                const double distance = bin * step;
                const double part = math::exp(-(means.normType == NORM_L1 ? distance * distance : distance) / divisor);
                const int weight = kxRound((std::isnan(part) ? 1 : part) * one);
                if (weight < one * 0.001) break;  // and so are all behind it
                ofStrength[i].push_back(static_cast<uint32_t>(weight));
            }
            size = std::max(size, static_cast<int>(ofStrength[i].size()));
        }
        for (auto& weights : ofStrength) weights.resize(size + 1);
    }
};

// The channels of a frame with its surroundings, one below the other.
struct Planes {
    Mat all;
    int border;
    size_t size;  // of a channel, in bytes

    Planes(const Mat& frame, int border_) : border(border_) {
        Mat wide;
        copyMakeBorder(frame, wide, border, border + 1, border, border + overrun, BORDER_REFLECT_101);
        all.create(wide.rows * wide.channels(), wide.cols, wide.depth());
        std::vector<Mat> channels;
        for (int y = 0; y < all.rows; y += wide.rows) channels.push_back(all.rowRange(y, y + wide.rows));
        split(wide, channels);
        size = wide.rows * all.step;
    }

    template <class T>
    const T* at(int y, int x) const {
        return all.ptr<T>(y + border) + x + border;
    }
};

// Pixels p and those of a frame at p + (dy, dx). With `pairs` these gain the pixel at p as well, and p goes through all
// places where one of the two lies in the tile.
struct Offset {
    const Planes& frame;
    int dy, dx;
    bool pairs;
    int top, left, width;
};

// Distances are summed in lanes of 16 bits that stop at their largest value, where that has no weight any more, else in
// lanes of 32 bits. For the usual side of patches the loops have a constant length.
template <class T, class Lane, bool squared, int usualSide>
class Denoiser {
    using Sum = std::conditional_t<sizeof(T) == 1, uint32_t, uint64_t>;
    using Distances = simd::Vec<Lane>;
    using Sums = simd::Vec<Sum>;

public:
    Denoiser(const std::vector<Planes>& frames, size_t reference, int patch, int search, const WeightTable& table,
             Mat& dst)
        : frames_(frames),
          reference_(frames[reference]),
          dst_(dst),
          channels_(dst.channels()),
          strengths_(static_cast<int>(table.ofStrength.size())),
          patch_(patch),
          search_(search),
          shift_(table.shift),
          bins_(table.size),
          tile_(0, 0, std::min(dst.cols, tileCols), std::min(dst.rows, tileRows)),
          pitch_(tile_.width + 2 * search + overrun),
          planeSize_((tile_.height + 2 * search) * pitch_),
          rowPitch_(pitch_ + 2 * patch),
          row_(rowPitch_),
          rows_(2 * patch * rowPitch_),
          columns_(2 * rowPitch_),
          near_(pitch_),
          found_(pitch_),
          sums_(planeSize_ * channels_),
          totals_(planeSize_ * strengths_) {
        for (const auto& weights : table.ofStrength) weights_.insert(weights_.end(), weights.begin(), weights.end());
    }

    void run() {
        const Size size = tile_.size();
        for (int y = 0; y < dst_.rows; y += size.height)
            for (int x = 0; x < dst_.cols; x += size.width) {
                tile_ = Rect(x, y, std::min(size.width, dst_.cols - x), std::min(size.height, dst_.rows - y));
                std::fill(sums_.begin(), sums_.end(), 0);
                std::fill(totals_.begin(), totals_.end(), 0);
                for (const Planes& frame : frames_) addFrame(frame);
                writeTile();
            }
    }

private:
    void addFrame(const Planes& frame) {
        const bool same = &frame == &reference_;
        for (int dy = same ? 0 : -search_; dy <= search_; dy++)
            for (int dx = same && dy == 0 ? 0 : -search_; dx <= search_; dx++)
                if (same && (dy != 0 || dx != 0))
                    addOffset(
                        {frame, dy, dx, true, tile_.y - dy, tile_.x - std::max(dx, 0), tile_.width + std::abs(dx)});
                else
                    addOffset({frame, dy, dx, false, tile_.y, tile_.x, tile_.width});
    }

    void addOffset(const Offset& offset) {
        const int patch = side() / 2, end = tile_.y + tile_.height;
        for (int y = offset.top - 2 * patch, oldest = 0; y < end; y += 2) {
            measureRows(offset, y + patch, oldest);
            oldest = oldest + 1 < patch ? oldest + 1 : 0;
            if (y < offset.top) continue;
            for (int row = 0; row < std::min(2, end - y); row++)
                addPixels(offset, y + row, findWeights(columns_.data() + row * rowPitch_, offset.width));
        }
    }

    // The distances summed over as many rows as a patch is high, the last of them y and, for the second row of
    // columns_, y + 1. These two share the sums of the rows between, which are kept two by two in rows_, with the lower
    // rows alone behind them.
    void measureRows(const Offset& offset, int y, int oldest) {
        const T* const a = reference_.at<T>(y, offset.left - patch_);
        const T* const b = offset.frame.at<T>(y + offset.dy, offset.left - patch_ + offset.dx);
        const size_t plane = reference_.size / sizeof(T), line = reference_.all.step1(), pitch = rowPitch_;
        const int patch = side() / 2, channels = channels_, end = offset.width + 2 * patch;
        Lane *const rows = rows_.data(), *const both = rows + oldest * pitch, *const single = both + patch * pitch;
        Lane* const columns = columns_.data();
        const auto distance = [=](const T* u, const T* v) KX_INLINED {
            Distances sum = between(u, v);
            for (int c = 1; c < channels; c++) sum = plus(sum, between(u + c * plane, v + c * plane));
            return sum;
        };
        for (int x = 0; x < end; x += Distances::lanes) {
            const Distances upper = distance(a + x, b + x), lower = distance(a + line + x, b + line + x);
            Distances first = upper, second = lower;
            if (patch > 0) {
                const Distances sum = plus(upper, lower);
                first = plus(upper, load<Distances>(both + x));
                second = plus(sum, load<Distances>(single + x));
                for (int i = 1; i < patch; i++) {
                    const int k = oldest + i < patch ? oldest + i : oldest + i - patch;
                    const Distances shared = load<Distances>(rows + k * pitch + x);
                    first = plus(first, shared);
                    second = plus(second, shared);
                }
                store(both + x, sum);
                store(single + x, lower);
            }
            store(columns + x, first);
            store(columns + pitch + x, second);
        }
    }

    // Puts the places of the weights into row_, which holds the sums of neighbouring columns first. The result is the
    // number of vectors that have any, listed in near_: a list, as branches on noise are often mispredicted.
    int findWeights(const Lane* columns, int width) {
        const Distances last = splat<Distances>(static_cast<Lane>(bins_ - 1));
        const Distances behind = splat<Distances>(static_cast<Lane>(bins_));
        const int n = side(), shift = shift_;
        Lane* const row = row_.data();
        int *const near = near_.data(), count = 0;
        for (int x = 0; x < width + n - 1; x += Distances::lanes)
            store(row + x, plus(load<Distances>(columns + x), load<Distances>(columns + x + 1)));
        for (int x = 0; x < width; x += Distances::lanes) {
            Distances distance = load<Distances>(columns + x + n - 1);
            for (int i = 0; i < n - 1; i += 2) distance = plus(distance, load<Distances>(row + x + i));
            const Distances bin = distance >> shift;
            store(row + x, min(bin, behind));
            near[count] = x;
            count += any(bin <= last);
        }
        return count;
    }

    void addPixels(const Offset& offset, int y, int count) {
        offset.pairs ? addPixels<true>(offset, y, count) : addPixels<false>(offset, y, count);
    }

    template <bool pairs>
    void addPixels(const Offset& offset, int y, int count) {
        const size_t plane = reference_.size / sizeof(T);
        const size_t place = (y - tile_.y + search_) * pitch_ + (offset.left - tile_.x + search_);
        const ptrdiff_t step = offset.dy * ptrdiff_t(pitch_) + offset.dx;
        const T* const here = reference_.at<T>(y, offset.left);
        const T* const there = offset.frame.at<T>(y + offset.dy, offset.left + offset.dx);
        for (int c = 0; c < channels_; c++) {
            if (c < strengths_)
                addWeights<pairs>(count, weights_.data() + c * (bins_ + 1), totals_.data() + c * planeSize_ + place,
                                  step);
            addProducts<pairs>(count, there + c * plane, here + c * plane, sums_.data() + c * planeSize_ + place, step);
        }
    }

    // Looks up the weights, which stay in found_ for the channels that share them.
    template <bool pairs>
    void addWeights(int count, const Sum* table, Sum* totals, ptrdiff_t step) {
        const Lane* const row = row_.data();
        const int* const near = near_.data();
        Sum *const found = found_.data(), *const others = totals + step;
        for (int k = 0; k < count; k++)
            unrolled<Distances::lanes / Sums::lanes>([&](auto i) KX_INLINED {
                const ptrdiff_t x = near[k] + i * Sums::lanes;
                const Lane* const bins = row + x;
                const Sums weight = gather<Sums>([=](int lane) KX_INLINED { return table + bins[lane]; });
                store(found + x, weight);
                add(totals + x, weight);
                if constexpr (pairs) add(others + x, weight);
            });
    }

    template <bool pairs>
    void addProducts(int count, const T* there, const T* here, Sum* sums, ptrdiff_t step) {
        const int* const near = near_.data();
        const Sum* const found = found_.data();
        Sum* const others = sums + step;
        for (int k = 0; k < count; k++)
            unrolled<Distances::lanes / Sums::lanes>([&](auto i) KX_INLINED {
                const ptrdiff_t x = near[k] + i * Sums::lanes;
                const Sums weight = load<Sums>(found + x);
                add(sums + x, times(weight, there + x));
                if constexpr (pairs) add(others + x, times(weight, here + x));
            });
    }

    void writeTile() {
        for (int y = 0; y < tile_.height; y++)
            for (int c = 0; c < channels_; c++) {
                const size_t place = (y + search_) * pitch_ + search_;
                const Sum* const total = totals_.data() + (strengths_ == 1 ? 0 : c) * planeSize_ + place;
                const Sum* const sum = sums_.data() + c * planeSize_ + place;
                T* const out = dst_.ptr<T>(tile_.y + y) + tile_.x * channels_ + c;
                for (int x = 0; x < tile_.width; x++)  // a pixel has its own weight at least
                    out[x * channels_] = static_cast<T>((sum[x] + total[x] / 2) / total[x]);
            }
    }

    int side() const { return usualSide ? usualSide : 2 * patch_ + 1; }

    KX_SIMD_INLINE static Distances plus(Distances a, Distances b) {
        if constexpr (sizeof(Lane) == 4)
            return a + b;
        else
            return addSaturated(a, b);
    }
    KX_SIMD_INLINE static Distances between(const T* a, const T* b) {
        if constexpr (sizeof(T) == sizeof(Lane)) {
            const Distances u = load<Distances>(a), v = load<Distances>(b);
            return subSaturated(u, v) | subSaturated(v, u);
        } else {
            using Signed = simd::Vec<MaskLane<Lane>>;
            const Signed difference = loadAs<Signed>(a) - loadAs<Signed>(b);
            const Distances wrapped = as<Distances>(difference);  // 255 * 255 has no room beside a sign
            return squared ? wrapped * wrapped : as<Distances>(abs(difference));
        }
    }

    KX_SIMD_INLINE static void add(Sum* p, Sums v) { store(p, load<Sums>(p) + v); }
    KX_SIMD_INLINE static Sums times(Sums weight, const T* pixels) {
        if constexpr (sizeof(Sum) == 8)
            return mulLow(weight, loadAs<Sums>(pixels));
        else
            return weight * loadAs<Sums>(pixels);
    }

    const std::vector<Planes>& frames_;
    const Planes& reference_;
    Mat& dst_;
    const int channels_, strengths_;
    const int patch_, search_;  // how far patches and the search window reach from their centres
    const int shift_, bins_;
    std::vector<Sum> weights_;  // for each strength, by bin
    Rect tile_;
    const size_t pitch_, planeSize_;          // of the sums, which have room for what lies around the tile
    const size_t rowPitch_;                   // of rows_ and columns_
    std::vector<Lane> row_, rows_, columns_;  // bins; distances of rows, and of columns as high as a patch
    std::vector<int> near_;
    std::vector<Sum> found_;          // weights of a row
    LargeVector<Sum> sums_, totals_;  // of weighted pixels and of weights
};

template <class T, bool squared>
void run(const std::vector<Planes>& frames, size_t reference, int patch, int search, const WeightTable& table,
         Mat& dst) {
    const auto run = [&]<class Lane, int side>() {
        Denoiser<T, Lane, squared, side>(frames, reference, patch, search, table, dst).run();
    };
    const bool narrow = int64_t(table.size) << table.shift <= std::numeric_limits<uint16_t>::max();
    if (patch == 3)
        narrow ? run.template operator()<uint16_t, 7>() : run.template operator()<uint32_t, 7>();
    else
        narrow ? run.template operator()<uint16_t, 0>() : run.template operator()<uint32_t, 0>();
}

}  // namespace

void NonLocalMeans::denoise(const char* function, const std::vector<Mat>& frames, size_t reference,
                            OutputArray _dst) const {
    const Mat& src = frames[reference];
    const int patch = templateSide / 2, search = searchSide / 2, channels = src.channels();
    KX_RequireIn(function, patch >= 0 && search >= 0, Error::BadArgument, "Window sizes should not be negative!");
    const int64_t side = 2 * int64_t(patch) + 1, window = 2 * int64_t(search) + 1;
    KX_CheckIn(function, side <= 46340, "template_window_size_ <= 46340");
    const bool bytes = src.depth() == KX_8U, squared = normType == NORM_L2;
    const int64_t top = bytes ? 255 : 65535, largestDistance = (squared ? top * top : top) * channels;
    KX_RequireIn(function, side * side * largestDistance <= std::numeric_limits<int>::max(), Error::BadArgument,
                 "The template window is too large!");
    // The weight of equal patches: the largest with which no sum overflows.
    const int64_t room = bytes ? std::numeric_limits<int32_t>::max() : std::numeric_limits<int64_t>::max();
    const int64_t one =
        std::min<int64_t>(room / top / int64_t(frames.size()) / window / window, std::numeric_limits<int32_t>::max());
    KX_RequireIn(function, one > 0, Error::BadArgument, "The search window is too large!");

    std::vector<Planes> planes;
    for (const Mat& frame : frames) planes.emplace_back(frame, patch + search);
    const WeightTable table(*this, static_cast<int>(side), channels, largestDistance, static_cast<uint32_t>(one));
    Mat dst = createOutput(_dst, src, src.type(), {});  // the planes are copies
    if (!bytes)
        run<uint16_t, false>(planes, reference, patch, search, table, dst);
    else if (squared)
        run<uint8_t, true>(planes, reference, patch, search, table, dst);
    else
        run<uint8_t, false>(planes, reference, patch, search, table, dst);
}

}  // namespace kx
