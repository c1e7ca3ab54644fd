#include "imgproc/src/measurement/histogram_bins.hpp"

#include <algorithm>
#include <bit>
#include <cmath>

#include "core/src/numbers/row_loops.hpp"
#include "kestrix2/core/channels.hpp"
#include "kestrix2/core/error.hpp"

namespace kx {

std::vector<Mat> listOf(InputArrayOfArrays images) {
    std::vector<Mat> list;
    if (images.dims() == 1)
        images.getMatVector(list);
    else if (!images.empty())
        list.push_back(images.getMat());
    return list;
}

BinFinder::BinFinder(const Mat* images, int nimages, const int* channels, const BinLayout& layout, const char* function)
    : dims_(layout.dims) {
    constexpr const char* self = "histPrepareImages";
    KX_CheckIn(self, channels || nimages == dims_, "channels != 0 || nimages == dims");
    KX_AssertIn(self, images && nimages > 0);
    std::vector<int> places(nimages, -1);  // in images_
    for (int i = 0; i < dims_; i++) {
        int j = i, c = 0;
        if (channels) {
            c = channels[i];
            KX_AssertIn(self, c >= 0);
            for (j = 0; j < nimages && c >= images[j].channels(); j++) c -= images[j].channels();
            KX_AssertIn(self, j < nimages);
        } else {
            KX_AssertIn(self, images[j].channels() == 1);
        }
        const Mat& m = images[j];
        KX_CheckIn(self, m.dims <= 2 && m.size() == images[0].size() && m.depth() == images[0].depth(),
                   "images[j].size() == imsize && images[j].depth() == depth");
        if (places[j] < 0) {
            places[j] = static_cast<int>(images_.size());
            images_.push_back(m);
        }
        dimensions_.push_back({places[j], c, layout.sizes[i], 0, 0, 0, 0, nullptr});
    }
    KX_RequireIn(function, depth() == KX_8U || depth() == KX_16U || depth() == KX_32F, Error::UnsupportedFormat, "");

    for (int i = 0; i < dims_; i++) {
        Dimension& d = dimensions_[i];
        const float* const range = layout.ranges ? layout.ranges[i] : nullptr;
        if (!layout.ranges) {
            KX_CheckIn(self, depth() == KX_8U, "depth == KX_8U");
            KX_RequireIn("calcHistLookupTables_8u", layout.uniform, Error::BadArgument,
                         "Either ranges, either uniform ranges should be provided");
            divide(d, 0, 256);
        } else if (layout.uniform) {
            KX_CheckIn(self, range && range[0] < range[1], "ranges[i] && ranges[i][0] < ranges[i][1]");
            divide(d, range[0], range[1]);
        } else {
            KX_CheckIn(self, range, "ranges[i]");
            for (int k = 0; k < d.size; k++) KX_CheckIn(self, range[k] < range[k + 1], "ranges[i][k] < ranges[i][k+1]");
            d.edges = range;
        }
    }
    if (depth() == KX_8U) {
        uchar all[256];
        for (int v = 0; v < 256; v++) all[v] = static_cast<uchar>(v);
        tables_.resize(size_t(dims_) * 256);
        for (int i = 0; i < dims_; i++) findBins(dimensions_[i], all, 1, 256, tables_.data() + 256 * i);
    }
}

// Bounds of up to six digits, which floats keep, count as written, in whole numbers of a decimal unit: no float is 0.3,
// but ten bins from -0.3 to 0.7 meet at 0 exactly.
void BinFinder::divide(Dimension& d, float lower, float upper) {
    double unit = 1;
    while (std::max(-lower, upper) * unit < 1e5) unit *= 10;
    const auto inUnits = [=](float v) {
        const double whole = std::rint(v * unit);
        return static_cast<float>(whole / unit) == v ? whole : v * unit;
    };
    const double from = inUnits(lower), width = inUnits(upper) - from;
    d.scale = unit * d.size / width;
    d.shift = -(from * d.size) / width;
    d.lower = lower;
    d.upper = upper;
}

void BinFinder::requireMask(const Mat& mask) const {
    KX_CheckIn("histPrepareImages", mask.empty() || (mask.dims <= 2 && mask.size() == size()),
               "mask.size() == imsize && mask.channels() == 1");
}

Mat BinFinder::bytes() const {
    if (dims_ > 1 || depth() != KX_8U) return Mat();
    const Mat& image = images_[dimensions_[0].image];
    if (image.channels() == 1) return image;
    Mat channel;
    extractChannel(image, channel, dimensions_[0].channel);
    return channel;
}

// NaN lies in none.
template <class T>
void BinFinder::findBins(const Dimension& d, const T* p, int cn, int n, int* bins) const {
    if (d.edges) {
        for (int i = 0; i < n; i++) {
            const float v = p[ptrdiff_t(i) * cn];
            const auto bin = std::upper_bound(d.edges, d.edges + d.size + 1, v) - d.edges - 1;
            bins[i] = bin < d.size ? static_cast<int>(bin) : -1;
        }
        return;
    }
    T gathered[most];
    if (cn > 1) {
        for (int i = 0; i < n; i++) gathered[i] = p[ptrdiff_t(i) * cn];
        p = gathered;
    }
    // A float stands for almost all numbers up to the next one: 0.7f, a little below 0.7, lies in the bin that begins
    // there, as does 30 * 0.01f, the float before 0.3f, in that from 0.3 on. In large ranges that would lead whole
    // numbers into the next bin.
    const bool areDecimals = std::is_same_v<T, float> && std::max(-d.lower, d.upper) <= 4096;
    const int64 step = areDecimals ? 0x1FF00000 : 0x100000;  // in those of doubles: 2^29 make one of floats
    // Rounding may lead values within the range past the bins at its ends: they lie in these.
    double positions[most];  // the compiler mixes up doubles, floats and integers if one loop does it all
    forValues(0, n, [=, &positions, scale = d.scale, shift = d.shift, size = d.size](int i) {
        const double v = p[i] + 0x1p-500;  // changes only 0, whose next numbers some processors are slow with
        const double end = std::bit_cast<double>(std::bit_cast<int64>(v) + (v < 0 ? -step : step));
        const double position = std::fma(end, scale, shift), positive = position > 0 ? position : 0;
        positions[i] = positive < size ? positive : size;
    });
    forValues(0, n, [=, &positions, lower = d.lower, upper = d.upper, last = d.size - 1](int i) {
        const float v = p[i];
        const int bin = static_cast<int>(positions[i]), inside = bin < last ? bin : last;
        const bool isWithin = (v >= lower) & (v < upper);
        bins[i] = isWithin ? inside : -1;
    });
}

void BinFinder::find(int dimension, const std::vector<uchar*>& runs, int n, int* bins) const {
    const Dimension& d = dimensions_[dimension];
    const int cn = images_[d.image].channels();
    const uchar* const p = pixels(dimension, runs);
    if (depth() == KX_8U) {
        const int* const table = tables_.data() + 256 * dimension;
        for (int i = 0; i < n; i++) bins[i] = table[p[ptrdiff_t(i) * cn]];
    } else if (depth() == KX_16U) {
        findBins(d, reinterpret_cast<const ushort*>(p), cn, n, bins);
    } else {
        findBins(d, reinterpret_cast<const float*>(p), cn, n, bins);
    }
}

}  // namespace kx
