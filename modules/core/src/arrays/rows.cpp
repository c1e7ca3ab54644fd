/*
 * Walks several arrays in step, and joins the short rows of two-dimensional views in buffers.
 * RowWalk plans once in its constructor and fills the caller's steps; each call of next then moves
 * the caller's pointers, which must outlive the walk and stay untouched between calls. rowsToJoin
 * only decides how many rows go together, 1 meaning none are joined, and moveRows does the copying
 * in both directions.
 */
#include "core/src/arrays/rows.hpp"

#include "core/src/numbers/short_rows.hpp"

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
    // With elements of 16 bytes, INT_MAX / 16 is 134217727, which the mask lowers to 134217664.
    most_ = planes_.planeSize * largest <= INT_MAX ? planes_.planeSize : INT_MAX / largest & ~size_t(63);
}

bool RowWalk::next(int& width, int& height) {
    if (start_ >= planes_.planeSize) {  // a whole step is done
        // The iterator's own increment adds the last 1. A view of 5 rows with gaps goes from plane
        // 0 to 4 here, and so ends after one step.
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

int rowsToJoin(const Mat** arrays, int n, size_t most) {
    const Mat& first = *arrays[0];
    if (first.dims != 2 || first.rows < 2 || first.cols <= 0) return 1;
    bool hasGap = false;
    size_t largest = 1, bytes = 0;
    for (int k = 0; k < n; k++) {
        const Mat& m = *arrays[k];
        if (!m.data) continue;
        if (m.size != first.size) return 1;  // which a walk refuses
        hasGap = hasGap || m.step[0] != m.cols * m.elemSize();
        bytes += m.cols * m.elemSize();
        largest = std::max(largest, m.elemSize());
    }
    if (first.cols >= 32 && bytes > 400) return 1;  // copying would take longer than it saves
    const int rows = static_cast<int>(std::min(most, joinedBytes / largest)) / first.cols;
    return hasGap && rows >= 4 ? rows : 1;  // so it would for two or three
}

void moveRows(Way way, const Mat& m, int y, int rows, uchar* buffer) {
    if (!m.data) return;
    const size_t size = m.cols * m.elemSize(), step = m.step[0];
    uchar* const data = m.data + y * step;
    way == Way::ToBuffer ? copyRows(data, step, buffer, size, size, rows)
                         : copyRows(buffer, size, data, step, size, rows);
}

}  // namespace kx
