// Edges while they are being traced: two bits for every pixel of an image.
#pragma once

#include <cstdint>

#include "core/src/system/room.hpp"
#include "kestrix2/core/mat.hpp"

namespace kx {

class EdgeMap {
public:
    EdgeMap(Size size)
        : size_(size), pitch_(size.width / 64 + 2), strong_(pitch_ * (size_t(size.height) + 2) + 1), weak_(strong_) {}

    // The words of a row: bit i of word k is pixel 64 k + i. Strong pixels are edges, weak ones are if they are
    // connected to an edge. No pixel is both, and bits behind the end of the row are 0.
    uint64_t* strong(int y) { return &strong_[place(y)]; }
    uint64_t* weak(int y) { return &weak_[place(y)]; }

    void connect();
    void write(Mat& dst) const;  // 255 for edges, 0 elsewhere

private:
    // Zeros around the image spare all tests for its ends: a row above and below, and a word between the rows.
    size_t place(int y) const { return pitch_ * (size_t(y) + 1) + 1; }

    Size size_;
    size_t pitch_;
    LargeVector<uint64_t> strong_, weak_;
};

}  // namespace kx
