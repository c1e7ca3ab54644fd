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
#include "kestrix2/core/channels.hpp"
#include "kestrix2/core/copy.hpp"
#include "kestrix2/core/norm.hpp"
#include "kestrix2/core/saturate.hpp"

namespace kx {

namespace {

// Tiles keep the sums of their pixels in the cache while all offsets pass over them.
constexpr int tileRows = 128, tileCols = 256;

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

// The planes of a frame with its surroundings.
struct Planes {
    std::vector<Mat> channels;
    int border;

    Planes(const Mat& frame, int border_) : border(border_) {
        Mat wide;
        copyMakeBorder(frame, wide, border, border, border, border, BORDER_REFLECT_101);
        split(wide, channels);
    }

    template <class T>
    const T* at(int channel, int y, int x) const {
        return channels[channel].ptr<T>(y + border) + x + border;
    }
};

template <class T, bool squared>
class Denoiser {
    using Sum = std::conditional_t<sizeof(T) == 1, uint32_t, uint64_t>;

public:
    Denoiser(const std::vector<Planes>& frames, size_t reference, int patch, int search, const WeightTable& table)
        : frames_(frames),
          reference_(frames[reference]),
          channels_(static_cast<int>(reference_.channels.size())),
          patch_(patch),
          search_(search),
          table_(table),
          pitch_(tileCols + 2 * search),
          columns_(pitch_ + 2 * patch),
          bins_(pitch_),
          weights_(pitch_),
          sums_(size_t(tileRows + 2 * search) * pitch_ * channels_),
          totals_(size_t(tileRows + 2 * search) * pitch_ * table.ofStrength.size()) {}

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
        std::fill(columns_.begin(), columns_.end(), 0);
        const auto changeColumns = [&](int y, auto change) {
            for (int c = 0; c < channels_; c++) {
                const T* const a = reference_.at<T>(c, y, left - patch_);
                const T* const b = frame.at<T>(c, y + dy, left - patch_ + dx);
                for (int x = 0; x < width + 2 * patch_; x++) {
                    const int difference = a[x] - b[x];
                    change(columns_[x], squared ? difference * difference : std::abs(difference));
                }
            }
        };
        for (int y = top - patch_; y < top + patch_; y++) changeColumns(y, [](int& sum, int v) { sum += v; });
        for (int y = top; y < tile_.y + tile_.height; y++) {
            changeColumns(y + patch_, [](int& sum, int v) { sum += v; });
            if (findBins(width)) {
                for (size_t i = 0; i < table_.ofStrength.size(); i++) {
                    const uint32_t* const table = table_.ofStrength[i].data();
                    for (int x = 0; x < width; x++) weights_[x] = table[bins_[x]];
                    const bool one = table_.ofStrength.size() == 1;
                    const int first = one ? 0 : static_cast<int>(i), last = one ? channels_ : first + 1;
                    add(static_cast<int>(i), first, last, frame, y, left, dy, dx, width);
                    if (pairs) add(static_cast<int>(i), first, last, reference_, y + dy, left + dx, -dy, -dx, width);
                }
            }
            changeColumns(y - patch_, [](int& sum, int v) { sum -= v; });
        }
    }

    // Whether any has a weight.
    bool findBins(int width) {
        int lowest = table_.size;
        for (int x = 0; x < width; x++) {
            int sum = 0;
            for (int i = 0; i <= 2 * patch_; i++) sum += columns_[x + i];
            bins_[x] = std::min(sum >> table_.shift, table_.size);
            lowest = std::min(lowest, bins_[x]);
        }
        return lowest < table_.size;
    }

    // Adds pixels of `frame` to those at (y, x) and behind.
    void add(int strength, int first, int last, const Planes& frame, int y, int x, int dy, int dx, int width) {
        Sum* __restrict const total = place(totals_, strength, y, x);
        for (int i = 0; i < width; i++) total[i] += weights_[i];
        for (int c = first; c < last; c++) {
            const T* const pixel = frame.at<T>(c, y + dy, x + dx);
            Sum* __restrict const sum = place(sums_, c, y, x);
            for (int i = 0; i < width; i++) sum[i] += Sum(weights_[i]) * pixel[i];
        }
    }

    void write(Mat& dst) {
        for (int y = tile_.y; y < tile_.y + tile_.height; y++)
            for (int c = 0; c < channels_; c++) {
                const Sum* const total = place(totals_, table_.ofStrength.size() == 1 ? 0 : c, y, tile_.x);
                const Sum* const sum = place(sums_, c, y, tile_.x);
                T* const out = dst.ptr<T>(y) + tile_.x * channels_ + c;
                for (int x = 0; x < tile_.width; x++)  // a pixel has its own weight at least
                    out[x * channels_] = static_cast<T>((sum[x] + total[x] / 2) / total[x]);
            }
    }

    Sum* place(std::vector<Sum>& planes, int plane, int y, int x) {
        const size_t row = size_t(tileRows + 2 * search_) * plane + (y - tile_.y + search_);
        return planes.data() + row * pitch_ + (x - tile_.x + search_);
    }

    const std::vector<Planes>& frames_;
    const Planes& reference_;
    const int channels_, patch_, search_;  // how far patch and search window reach from their centres
    const WeightTable& table_;
    const size_t pitch_;
    Rect tile_;
    std::vector<int> columns_, bins_;  // distances of columns of the patches; places in the table
    std::vector<uint32_t> weights_;
    std::vector<Sum> sums_, totals_;  // of weighted pixels and of weights, for the tile and what lies around it
};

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
        Denoiser<uint16_t, false>(planes, reference, patch, search, table).run(dst);
    else if (squared)
        Denoiser<uint8_t, true>(planes, reference, patch, search, table).run(dst);
    else
        Denoiser<uint8_t, false>(planes, reference, patch, search, table).run(dst);
}

}  // namespace kx
