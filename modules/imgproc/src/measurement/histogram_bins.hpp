// Which bins of a histogram the pixels of some images fall into.
#pragma once

#include <limits>
#include <vector>

#include "core/src/arrays/rows.hpp"
#include "core/src/numbers/row_loops.hpp"
#include "kestrix2/core/proxies.hpp"

namespace kx {

// One image is a list of one, an empty array one of none.
std::vector<Mat> listOf(InputArrayOfArrays images);

// How the bins of each dimension lie, as the functions in histogram.hpp take it.
struct BinLayout {
    int dims;
    const int* sizes;
    const float* const* ranges;
    bool uniform;
};

class BinFinder {
public:
    // Checks all that it is given, and a mask of the same size. `function` is the one that the caller knows.
    BinFinder(const Mat* images, int nimages, const int* channels, const BinLayout& layout, const char* function);
    void requireMask(const Mat& mask) const;

    Size size() const { return images_[0].size(); }
    int depth() const { return images_[0].depth(); }

    // The images, for a result that may lie in their place.
    std::vector<Mat*> inputs() {
        std::vector<Mat*> list;
        for (Mat& m : images_) list.push_back(&m);
        return list;
    }

    // The only channel looked at, if it is of 8U: values repeat, and each needs to be looked up only once.
    Mat bytes() const;
    // The bins of the values 0 to 255 in the first dimension.
    const int* binsOfBytes() const { return tables_.data(); }

    // Calls f(other, count, bins) for all pixels in runs without gaps: bins[i][k] is that of pixel k in dimension i, or
    // -1. `other` points to the same pixels of another array, unless that is empty. f may write there if it isn't
    // const.
    template <class M, class F>
    void forPixelRuns(M& others, F f) const {
        std::vector<int> room(size_t(dims_) * most);
        std::vector<int*> bins;
        for (int i = 0; i < dims_; i++) bins.push_back(room.data() + size_t(i) * most);
        forRuns(others, [&](const std::vector<uchar*>& runs, int n) {
            for (int i = 0; i < dims_; i++) find(i, runs, n, bins[i]);
            f(runs.back(), n, static_cast<const int* const*>(bins.data()));
        });
    }

    // Calls f(other, count, offsets) likewise for a histogram with such steps: offsets[k] leads to the bin of pixel k.
    // It is negative if there is none.
    template <class M, class F>
    void forOffsetRuns(M& others, const size_t* steps, F f) const {
        const auto offsetOf = [](int bin, ptrdiff_t step) {
            constexpr ptrdiff_t none = std::numeric_limits<ptrdiff_t>::min() / (2 * KX_MAX_DIM);
            return bin < 0 ? none : bin * step;
        };
        std::vector<ptrdiff_t> ofBytes(tables_.size());
        for (size_t first = 0; first < ofBytes.size(); first += 256) {
            const int* const table = tables_.data() + first;
            ptrdiff_t* const offsets = ofBytes.data() + first;
            forValues(0, 256, [=, step = steps[first / 256]](int v) { offsets[v] = offsetOf(table[v], step); });
        }
        int bins[most];
        ptrdiff_t offsets[most];
        forRuns(others, [&](const std::vector<uchar*>& runs, int n) {
            for (int i = 0; i < dims_; i++) {
                if (depth() == KX_8U) {
                    const uchar* const p = pixels(i, runs);
                    const ptrdiff_t cn = images_[dimensions_[i].image].channels();
                    const ptrdiff_t* const table = ofBytes.data() + 256 * i;
                    for (int k = 0; k < n; k++) offsets[k] = (i > 0 ? offsets[k] : 0) + table[p[k * cn]];
                } else {
                    find(i, runs, n, bins);
                    const ptrdiff_t step = steps[i];
                    forValues(0, n, [&](int k) { offsets[k] = (i > 0 ? offsets[k] : 0) + offsetOf(bins[k], step); });
                }
            }
            f(runs.back(), n, offsets);
        });
    }

private:
    static constexpr int most = 512;

    struct Dimension {
        int image, channel;
        int size;
        double scale, shift;  // of uniform bins
        float lower, upper;
        const float* edges;  // of others
    };

    // Calls f(runs, count) for runs of up to `most` pixels: those of each image, and at last of the other array.
    template <class M, class F>
    void forRuns(M& others, F f) const {
        std::vector<const Mat*> arrays;
        for (const Mat& m : images_) arrays.push_back(&m);
        arrays.push_back(&others);
        std::vector<uchar*> runs(arrays.size());
        const int n = static_cast<int>(arrays.size()) - others.empty();
        forJoinedRunsOf(arrays.data(), n, !std::is_const_v<M>, runs.data(), most, [&](int count) { f(runs, count); });
    }

    static void divide(Dimension& d, float lower, float upper);
    const uchar* pixels(int dimension, const std::vector<uchar*>& runs) const {
        const Dimension& d = dimensions_[dimension];
        return runs[d.image] + d.channel * images_[d.image].elemSize1();
    }
    void find(int dimension, const std::vector<uchar*>& runs, int n, int* bins) const;
    template <class T>
    void findBins(const Dimension& d, const T* p, int cn, int n, int* bins) const;

    std::vector<Mat> images_;  // that a dimension looks at
    std::vector<Dimension> dimensions_;
    std::vector<int> tables_;  // for 8U, 256 values a dimension
    int dims_;
};

}  // namespace kx
