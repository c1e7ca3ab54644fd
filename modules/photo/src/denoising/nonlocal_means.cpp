// Non-local means.
//
// A pixel becomes the mean of the pixels in a search window, each weighted by the distance between the small squares
// (patches) around both. The work is done offset by offset: at a fixed offset between two pixels the distances of all
// neighbouring patches share their terms, so that a patch costs a few additions, whatever its size. Within one frame a
// distance serves both pixels of a pair, and half the offsets suffice.
//
// All of it is integer arithmetic, the same in any order. Weights are fixed-point numbers from a table.
#include "photo/src/denoising/nonlocal_means.hpp"

#include <algorithm>
#include <cmath>
#include <cstdint>
#include <limits>

#include "core/src/numbers/elementary.hpp"
#include "core/src/numbers/simd.hpp"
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
        copyMakeBorder(frame, wide, border, border, border, border + overrun, BORDER_REFLECT_101);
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

// Distances are summed in lanes of 16 bits that stop at their largest value, where that has no weight any more, else in
// lanes of 32 bits.
template <class T, class Lane, bool squared, int knownSide>
class Denoiser {
    using Sum = std::conditional_t<sizeof(T) == 1, uint32_t, uint64_t>;
    using Distances = simd::Vec<Lane>;
    using Sums = simd::Vec<Sum>;
    static constexpr bool running = sizeof(Lane) == 4;  // saturated terms can't be taken away again

public:
    Denoiser(const std::vector<Planes>& frames, size_t reference, int channels, int patch, int search,
             const WeightTable& table)
        : frames_(frames),
          reference_(frames[reference]),
          channels_(channels),
          patch_(patch),
          search_(search),
          side_(2 * patch + 1),
          table_(table),
          strengths_(static_cast<int>(table.ofStrength.size())),
          pitch_(tileCols + 2 * search + overrun),
          row_(pitch_ + 2 * patch),
          rows_(side_ * pitch_),
          columns_(running ? pitch_ : 0),
          near_(pitch_),
          sums_(planeSize() * channels_),
          totals_(planeSize() * strengths_) {
        for (const auto& weights : table.ofStrength) weights_.insert(weights_.end(), weights.begin(), weights.end());
    }

    void run(Mat& dst) {
        for (int y = 0; y < dst.rows; y += tileRows)
            for (int x = 0; x < dst.cols; x += tileCols) {
                tile_ = Rect(x, y, std::min(tileCols, dst.cols - x), std::min(tileRows, dst.rows - y));
                std::fill(sums_.begin(), sums_.end(), 0);
                std::fill(totals_.begin(), totals_.end(), 0);
                for (const Planes& frame : frames_) {
                    const bool pairs = &frame == &reference_;
                    for (int dy = pairs ? 0 : -search_; dy <= search_; dy++)
                        for (int dx = pairs && dy == 0 ? 0 : -search_; dx <= search_; dx++)
                            addOffset(frame, dy, dx, pairs && (dy != 0 || dx != 0));
                }
                write(dst);
            }
    }

private:
    // The pixels p of the tile and the ones of `frame` at p + (dy, dx). With `pairs` p + (dy, dx) gains p as well, so p
    // goes through all places where one of the two lies in the tile.
    void addOffset(const Planes& frame, int dy, int dx, bool pairs) {
        const int left = tile_.x - (pairs ? std::max(dx, 0) : 0), top = tile_.y - (pairs ? dy : 0);
        const int width = tile_.x + tile_.width + (pairs ? std::max(-dx, 0) : 0) - left;
        std::fill(rows_.begin(), rows_.end(), 0);
        std::fill(columns_.begin(), columns_.end(), 0);
        int oldest = 0;
        for (int y = top - patch_; y < tile_.y + tile_.height + patch_; y++) {
            measureRow(frame, y, left, dy, dx, width, rows_.data() + oldest * pitch_);
            oldest = oldest + 1 < side_ ? oldest + 1 : 0;
            if (y >= top + patch_) addRow(frame, y - patch_, left, dy, dx, width, pairs);
        }
    }

    // The sums over as many neighbours in a row as a patch is wide.
    void measureRow(const Planes& frame, int y, int left, int dy, int dx, int width, Lane* sums) {
        const T *const a = reference_.at<T>(y, left - patch_), *const b = frame.at<T>(y + dy, left - patch_ + dx);
        const size_t plane = reference_.size / sizeof(T);
        const int side = knownSide ? knownSide : side_, channels = channels_;
        Lane *const row = row_.data(), *const columns = columns_.data();
        for (int x = 0; x < width + side - 1; x += Distances::lanes) {
            Distances distance = between(a + x, b + x);
            for (int c = 1; c < channels; c++) distance = plus(distance, between(a + c * plane + x, b + c * plane + x));
            store(row + x, distance);
        }
        for (int x = 0; x < width; x += Distances::lanes) {
            Distances sum = load<Distances>(row + x);
            for (int i = 1; i < side; i++) sum = plus(sum, load<Distances>(row + x + i));
            if constexpr (running) store(columns + x, load<Distances>(columns + x) + sum - load<Distances>(sums + x));
            store(sums + x, sum);
        }
    }

    // Adds up the rows of patches around y, and where they have a weight, the pixels.
    void addRow(const Planes& frame, int y, int left, int dy, int dx, int width, bool pairs) {
        const Distances last = splat<Distances>(static_cast<Lane>(table_.size - 1));
        const Distances behind = splat<Distances>(static_cast<Lane>(table_.size));
        const Lane* const rows = running ? columns_.data() : rows_.data();
        const int side = knownSide ? knownSide : side_, shift = table_.shift, channels = channels_,
                  strengths = strengths_;
        const size_t pitch = pitch_, pixelPlane = reference_.size / sizeof(T), plane = planeSize();
        const ptrdiff_t place = (y - tile_.y + search_) * pitch + (left - tile_.x + search_), step = dy * pitch + dx;
        Sum *const sums = sums_.data() + place, *const totals = totals_.data() + place;
        const T *const here = reference_.at<T>(y, left), *const there = frame.at<T>(y + dy, left + dx);
        const Sum* const weights = weights_.data();
        Lane* const row = row_.data();
        int *const near = near_.data(), count = 0;
        for (int x = 0; x < width; x += Distances::lanes) {
            Distances distance = load<Distances>(rows + x);
            if constexpr (!running)
                for (int i = 1; i < side; i++) distance = plus(distance, load<Distances>(rows + i * pitch + x));
            const Distances bin = distance >> shift;
            store(row + x, min(bin, behind));
            near[count] = x;
            count += any(bin <= last);
        }
        for (int k = 0; k < count; k++) {
            const int x = near[k];
            const Lane* const bins = row + x;
            for (int i = 0; i < Distances::lanes; i += Sums::lanes) {
                Sums weight;
                for (int c = 0; c < channels; c++) {
                    if (c < strengths) {
                        const Sum* const table = weights + c * (table_.size + 1);
                        weight = gather<Sums>([&](int k) { return table + bins[i + k]; });
                        add(totals + c * plane + x + i, weight);
                        if (pairs) add(totals + c * plane + x + i + step, weight);
                    }
                    add(sums + c * plane + x + i, times(weight, there + c * pixelPlane + x + i));
                    if (pairs) add(sums + c * plane + x + i + step, times(weight, here + c * pixelPlane + x + i));
                }
            }
        }
    }

    KX_SIMD_INLINE static void add(Sum* p, Sums v) { store(p, load<Sums>(p) + v); }
    KX_SIMD_INLINE static Sums times(Sums weight, const T* pixels) {
        const Sums v = loadAs<Sums>(pixels);
        if constexpr (sizeof(Sum) == 8)
            return mulLow(weight, v);
        else
            return weight * v;
    }

    size_t planeSize() const { return (tileRows + 2 * search_) * pitch_; }

    void write(Mat& dst) {
        for (int y = 0; y < tile_.height; y++)
            for (int c = 0; c < channels_; c++) {
                const size_t plane = planeSize(), place = (y + search_) * pitch_ + search_;
                const Sum* const total = totals_.data() + (strengths_ == 1 ? 0 : c) * plane + place;
                const Sum* const sum = sums_.data() + c * plane + place;
                T* const out = dst.ptr<T>(tile_.y + y) + tile_.x * channels_ + c;
                for (int x = 0; x < tile_.width; x++)  // a pixel has its own weight at least
                    out[x * channels_] = static_cast<T>((sum[x] + total[x] / 2) / total[x]);
            }
    }

    KX_SIMD_INLINE static Distances plus(Distances a, Distances b) {
        if constexpr (running)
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
            return as<Distances>(squared ? difference * difference : abs(difference));
        }
    }

    const std::vector<Planes>& frames_;
    const Planes& reference_;
    const int channels_, patch_, search_, side_;  // patch and search window reach so far from their centres
    const WeightTable& table_;
    const int strengths_;
    std::vector<Sum> weights_;  // the table
    const size_t pitch_;
    Rect tile_;
    std::vector<Lane> row_, rows_, columns_;  // distances of pixels, of rows of patches, and of patches
    std::vector<int> near_;                   // where pixels with a weight are
    std::vector<Sum> sums_, totals_;          // of weighted pixels and of weights, for the tile and what lies around it
};

template <class T, bool squared>
void run(const std::vector<Planes>& frames, size_t reference, int patch, int search, const WeightTable& table,
         Mat& dst) {
    const auto run = [&]<class Lane, int side>() {
        Denoiser<T, Lane, squared, side>(frames, reference, dst.channels(), patch, search, table).run(dst);
    };
    const bool narrow = int64_t(table.size) << table.shift <= std::numeric_limits<uint16_t>::max();
    if (patch == 3)
        narrow ? run.template operator()<uint16_t, 7>() : run.template operator()<uint32_t, 7>();
    else
        narrow ? run.template operator()<uint16_t, 0>() : run.template operator()<uint32_t, 0>();
}

}  // namespace

void NonLocalMeans::denoise(const char* function, const std::vector<Mat>& frames, size_t reference, Mat& dst) const {
    const int patch = templateSide / 2, search = searchSide / 2, channels = dst.channels();
    KX_RequireIn(function, patch >= 0 && search >= 0, Error::BadArgument, "Window sizes should not be negative!");
    const int64_t side = 2 * int64_t(patch) + 1, window = 2 * int64_t(search) + 1;
    KX_RequireIn(function, side <= 46340, Error::AssertionFailed, "template_window_size_ <= 46340");
    const bool bytes = dst.depth() == KX_8U, squared = normType == NORM_L2;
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
    if (!bytes)
        run<uint16_t, false>(planes, reference, patch, search, table, dst);
    else if (squared)
        run<uint8_t, true>(planes, reference, patch, search, table, dst);
    else
        run<uint8_t, false>(planes, reference, patch, search, table, dst);
}

}  // namespace kx
