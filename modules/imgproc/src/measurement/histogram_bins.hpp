// Which bins of a histogram the pixels of some images fall into.
#pragma once

#include <vector>

#include "core/src/arrays/rows.hpp"

namespace kx {

// How the bins of each dimension lie, as the functions in histogram.hpp take it.
struct BinLayout {
    int dims;
    const int* sizes;
    const float* const* ranges;
    bool uniform;
    bool endsAtRange = false;  // a value at the upper bound is outside even if its bin is the last one by rounding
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

    // Calls f(pixel, count, bins) for all pixels in runs of one row: bins[i][k] is that of pixel k in dimension i, or
    // -1.
    template <class F>
    void forPixelRuns(F f) const {
        std::vector<int> room(size_t(dims_) * most);
        std::vector<int*> bins;
        for (int i = 0; i < dims_; i++) bins.push_back(room.data() + size_t(i) * most);
        const Size size = this->size();
        for (int y = 0; y < size.height; y++)
            for (int x = 0; x < size.width; x += most) {
                const int n = std::min(size.width - x, most);
                for (int i = 0; i < dims_; i++) find(i, Point(x, y), n, bins[i]);
                f(Point(x, y), n, static_cast<const int* const*>(bins.data()));
            }
    }

private:
    static constexpr int most = 512;

    struct Dimension {
        int image, channel;
        int size;
        double scale, shift;  // of uniform bins
        float lower, upper;
        bool endsAtRange;
        const float* edges;  // of others
    };

    void find(int dimension, Point first, int n, int* bins) const;
    template <class T>
    void findBins(const Dimension& d, const T* p, int cn, int n, int* bins) const;

    std::vector<Mat> images_;
    std::vector<Dimension> dimensions_;
    std::vector<int> tables_;  // for 8U, 256 values a dimension
    int dims_;
};

}  // namespace kx
