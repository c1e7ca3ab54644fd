// The row kernels of element-wise arithmetic, by element depth. There are none for half-precision numbers.
#pragma once

#include <array>

#include "kernels.hpp"

namespace kx {

using KernelTable = std::array<BinaryFunc, KX_DEPTH_MAX>;

extern const KernelTable addKernelTable, subKernelTable, absdiffKernelTable, minKernelTable, maxKernelTable;
extern const KernelTable cmpKernelTable;                                    // int: the comparison code
extern const KernelTable mulKernelTable, divKernelTable, recipKernelTable;  // double: the scale
extern const KernelTable addWeightedKernelTable;                            // double: alpha, beta, gamma

}  // namespace kx
