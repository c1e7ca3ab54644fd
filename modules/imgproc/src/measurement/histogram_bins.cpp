#include "imgproc/src/measurement/histogram_bins.hpp"

#include <algorithm>
#include <cmath>
#include <limits>

#include "core/src/numbers/row_loops.hpp"
#include "kestrix2/core/channels.hpp"
#include "kestrix2/core/error.hpp"

namespace kx {

std::vector<Mat> listOf(InputArrayOfArrays images) {
    if (images.dims() != 1) return {images.getMat()};
    std::vector<Mat> list;
    images.getMatVector(list);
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
        constexpr float infinity = std::numeric_limits<float>::infinity();
        if (places[j] < 0) {
            places[j] = static_cast<int>(images_.size());
            images_.push_back(m);
        }
        dimensions_.push_back({places[j], c, layout.sizes[i], 0, 0, -infinity, infinity, false, nullptr});
    }
    KX_RequireIn(function, depth() == KX_8U || depth() == KX_16U || depth() == KX_32F, Error::UnsupportedFormat, "");

    for (int i = 0; i < dims_; i++) {
        Dimension& d = dimensions_[i];
        const float* const range = layout.ranges ? layout.ranges[i] : nullptr;
        if (!layout.ranges) {
            KX_CheckIn(self, depth() == KX_8U, "depth == KX_8U");
            KX_RequireIn("calcHistLookupTables_8u", layout.uniform, Error::BadArgument,
                         "Either ranges, either uniform ranges should be provided");
            d.scale = d.size / 256.;
        } else if (layout.uniform) {
            KX_CheckIn(self, range && range[0] < range[1], "ranges[i] && ranges[i][0] < ranges[i][1]");
            d.scale = d.size / (double(range[1]) - range[0]);
            d.shift = -(d.scale * range[0]);
            d.lower = range[0];
            d.upper = range[1];
            d.endsAtRange = layout.endsAtRange;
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

// NaN lies in the first one of uniform bins, and in none of others.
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
    // Rounding may lead values within the range past the bins at its ends: they lie in these. It may also lead the
    // upper bound into the last bin.
    const double scale = d.scale, shift = d.shift;
    const float lower = d.lower, upper = d.upper;
    const int size = d.size;
    double positions[most];  // the compiler mixes up doubles, floats and integers if one loop does it all
    const auto findAll = [&](auto step) {
        forValues(0, n, [=, &positions](int i) {
            const double position = std::fma(double(p[ptrdiff_t(i) * step]), scale, shift);
            const double positive = position > 0 ? position : 0;
            positions[i] = positive < size ? positive : size;
        });
        forValues(0, n, [=, &positions](int i) {
            const float v = p[ptrdiff_t(i) * step];
            const int bin = static_cast<int>(positions[i]), last = v >= upper ? -1 : size - 1;
            const int inside = bin < size ? bin : last;
            bins[i] = v < lower ? -1 : inside;
        });
    };
    cn == 1 ? findAll(std::integral_constant<int, 1>()) : findAll(cn);
    if (d.endsAtRange)
        for (int i = 0; i < n; i++)
            if (!(p[ptrdiff_t(i) * cn] < d.upper)) bins[i] = -1;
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
