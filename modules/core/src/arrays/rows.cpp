#include "core/src/arrays/rows.hpp"

namespace kx {

RowWalk::RowWalk(const Mat** arrays, int n, uchar** data, size_t* step) : data_(data) {
    if (arrays[0]->empty()) return;
    planes_.init(arrays, nullptr, data, n);
    // The last dimension that could not join a row gives the rows of a step.
    const int rows = planes_.outerDims - 1;
    height_ = rows >= 0 ? arrays[0]->size[rows] : 1;
    size_t largest = 1;
    for (int k = 0; k < n; k++) {
        const bool present = data[k];
        step[k] = present && rows >= 0 ? arrays[k]->step[rows] : 0;
        if (present) largest = std::max(largest, arrays[k]->elemSize());
    }
    most_ = planes_.planeSize * largest <= INT_MAX ? planes_.planeSize : INT_MAX / largest & ~size_t(63);
}

bool RowWalk::next(int& width, int& height) {
    if (start_ >= planes_.planeSize) {  // a whole step is done
        planes_.planeIndex += height_ - 1;
        if (planes_.planeIndex + 1 >= planes_.planeCount) return false;
        ++planes_;
        start_ = 0;
    } else if (start_ > 0) {
        for (int k = 0; k < planes_.narrays; k++)
            if (data_[k]) data_[k] += most_ * planes_.arrays[k]->elemSize();
    }
    width = static_cast<int>(std::min(most_, planes_.planeSize - start_));
    height = height_;
    start_ += most_;
    return true;
}

}  // namespace kx
