// The row kernels of element-wise arithmetic, by element depth. There are none for half-precision numbers.
#pragma once

#include "core/src/copying/kernels.hpp"

namespace kx {

struct KernelTable {
    enum Kind { Sums, Products, WeightedSums };

    BinaryFunc operator[](int depth) const { return kernels[depth]; }

    BinaryFunc kernels[KX_DEPTH_MAX];
    Kind kind = Sums;       // by which the numbers to compute with are chosen: differences are sums, quotients products
    int groupedDepth = -1;  // whose kernel rounds a value by its place in groups of up to 4

    // Sums on their way to another type. The first two read 32-bit integers, the last one writes such.
    BinaryFunc toIntegers = nullptr, toFloats = nullptr, fromDoubles = nullptr;
};

extern const KernelTable addKernelTable, subKernelTable, absdiffKernelTable, minKernelTable, maxKernelTable;
extern const KernelTable cmpKernelTable;                                    // int: the comparison code
extern const KernelTable mulKernelTable, divKernelTable, recipKernelTable;  // double: the scale
extern const KernelTable addWeightedKernelTable;                            // double: alpha, beta, gamma

// Whether one of n values (int, float or double) is beyond -limit or limit. NaN isn't.
template <class T>
bool exceeds(const T* values, int n, T limit);

// Bytes times a slope plus an offset, rounded. Both repeat after 24 values, so that 1 to 4 channels may have their own.
void scaleBytes(const uchar* src, uchar* dst, int width, const float (&slope)[24], const float (&offset)[24]);

}  // namespace kx
