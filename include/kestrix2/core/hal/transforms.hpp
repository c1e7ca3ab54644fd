// Plans of Fourier and cosine transforms, which are made once and then applied to any number of raw buffers of 32F or
// 64F. A plan may serve several threads.
#pragma once

#include <memory>

#include "kestrix2/core/defs.h"

namespace kx {
namespace hal {

// Of a DFT1D, beside DFT_INVERSE, DFT_SCALED and DFT_ROW_WISE.
enum TransformFlags {
    DFT_HALF_SPECTRUM = 16,  // beside DFT_REAL: the first half of the spectrum, as complex numbers. Alone it has no
                             // effect: the values are complex, and the buffers twice as large
    DFT_REAL = 32,           // values are real and their spectrum is packed
    DFT_STAGE_FOLLOWS = 64,  // don't scale yet
    DFT_COLUMNS = 128        // complex numbers, whatever else is said
};

class KX_API DFT1D {
public:
    // For rows of `length` values; `count` of them are one transform, unless by DFT_ROW_WISE. `needsBuffer` may be
    // null: no plan needs one.
    static std::shared_ptr<DFT1D> create(int length, int count, int depth, int flags, bool* needsBuffer = nullptr);
    virtual void apply(const uchar* src, uchar* dst) = 0;
    virtual ~DFT1D() = default;
};

// One or two channels on either side, as `kx::dft` has them.
class KX_API DFT2D {
public:
    static std::shared_ptr<DFT2D> create(int width, int height, int depth, int srcChannels, int dstChannels, int flags,
                                         int nonzeroRows = 0);
    virtual void apply(const uchar* src, size_t srcStep, uchar* dst, size_t dstStep) = 0;
    virtual ~DFT2D() = default;
};

class KX_API DCT2D {
public:
    static std::shared_ptr<DCT2D> create(int width, int height, int depth, int flags);
    virtual void apply(const uchar* src, size_t srcStep, uchar* dst, size_t dstStep) = 0;
    virtual ~DCT2D() = default;
};

}  // namespace hal
}  // namespace kx
