// Distances and sizes of raw buffers. Nothing is checked; a length of 0 or less gives 0.
#pragma once

#include <array>

#include "kestrix2/core/defs.h"

namespace kx {
namespace hal {

// The number of bits set in `a`, or in which `a` and `b` differ. With a cell size of 2 or 4, the number of pairs of
// bits or of half bytes in which any is; -1 for cells of another size than 1, 2 and 4.
KX_API int normHamming(const uchar* a, int n);
KX_API int normHamming(const uchar* a, const uchar* b, int n);
KX_API int normHamming(const uchar* a, int n, int cellSize);
KX_API int normHamming(const uchar* a, const uchar* b, int n, int cellSize);

// The bits set in each byte value.
KX_API extern const std::array<uchar, 256> popCountTable;

// The sum of the absolute differences.
KX_API int normL1_(const uchar* a, const uchar* b, int n);
KX_API float normL1_(const float* a, const float* b, int n);

// The sum of the squared differences, every four added up before they join the sum.
KX_API float normL2Sqr_(const float* a, const float* b, int n);

// The code behind the functions above, as built for the oldest processor that the library runs on.
namespace cpu_baseline {
KX_API int normHamming(const uchar* a, int n);
KX_API int normHamming(const uchar* a, const uchar* b, int n);
}  // namespace cpu_baseline

}  // namespace hal

// The number of bits in which two buffers differ, as a function object.
struct KX_API Hamming {
    int operator()(const uchar* a, const uchar* b, int size) const;
};

}  // namespace kx
