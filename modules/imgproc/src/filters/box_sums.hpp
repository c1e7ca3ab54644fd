#pragma once

#include "core/src/numbers/simd.hpp"
#include "kestrix2/core/saturate.hpp"
#include "kestrix2/imgproc/filter.hpp"

namespace kx {

// The mean of up to 256 bytes from their sum, by a multiplication. Halves are rounded up; where the number of bytes is
// a power of two from 4 on, so is what lies just below a half.
class FixedMean {
public:
    explicit FixedMean(double scale) {
        const int count = std::max(kxRound(1 / scale), 1);
        const double inverse = double(1 << 23) / count;
        const bool down = inverse - std::floor(inverse) < 0.5;
        multiplier_ = static_cast<uint32_t>(inverse) + !down;
        offset_ = count / 2 + (down && count > 2);
    }

    uint32_t operator()(uint32_t sum) const { return (sum + offset_) * multiplier_ >> 23; }
    KX_SIMD_INLINE simd::u32x8 operator()(simd::u32x8 sums) const {
        return (sums + simd::splat<simd::u32x8>(offset_)) * simd::splat<simd::u32x8>(multiplier_) >> 23;
    }

private:
    uint32_t multiplier_, offset_;
};

// Sums of squares along rows.
Ptr<BaseRowFilter> getSqrRowSumFilter(int srcType, int sumType, int ksize, int anchor);

// Sums of integers in 64F: of 32S along rows, and down the columns to 32S too.
Ptr<BaseRowFilter> getWideRowSumFilter(int ksize, int anchor);
Ptr<BaseColumnFilter> getWideColumnSumFilter(int dstType, int ksize, int anchor, double scale);

}  // namespace kx
