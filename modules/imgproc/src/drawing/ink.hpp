// What all shapes are drawn with.
#pragma once

#include <cstring>

#include "kestrix2/core/copy.hpp"

namespace kx {

// A color as it lies in the pixels of an image.
class Ink {
public:
    // Every size of a pixel of up to 4 channels divides the pattern, so that it goes on seamlessly. Single bytes need
    // none, and an empty image has pixels of no size.
    Ink(const Mat& image, const Scalar& color) : size_(static_cast<int>(image.elemSize())) {
        uchar pixel[kLargest] = {};
        scalarToRawData(color, pixel, image.type());
        std::memcpy(pattern_, pixel, kLargest);
        for (int i = size_; size_ > 1 && i < kPattern; i += size_)
            std::memcpy(pattern_ + i, pixel, kLargest);  // the next pixel replaces what is too much
    }

    int size() const { return size_; }
    const uchar* bytes() const { return pattern_; }

    void put(uchar* pixel) const {
        switch (size_) {
            case 1:
                *pixel = pattern_[0];
                break;
            case 3:
                std::memcpy(pixel, pattern_, 3);
                break;
            case 4:
                std::memcpy(pixel, pattern_, 4);
                break;
            default:
                std::memcpy(pixel, pattern_, size_);
        }
    }

    void fill(uchar* pixels, size_t count) const {
        size_t bytes = count * size_;
        if (size_ == 1) {
            std::memset(pixels, pattern_[0], bytes);
            return;
        }
        for (; bytes >= kPattern; bytes -= kPattern, pixels += kPattern) std::memcpy(pixels, pattern_, kPattern);
        std::memcpy(pixels, pattern_, bytes);
    }

private:
    static constexpr int kPattern = 96, kLargest = 4 * sizeof(double);
    int size_;
    alignas(32) uchar pattern_[kPattern + kLargest];
};

}  // namespace kx
