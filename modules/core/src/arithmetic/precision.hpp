// The numbers that element-wise arithmetic is done in.
#pragma once

#include "core/src/arithmetic/arithm_kernels.hpp"
#include "kestrix2/core/mat.hpp"

namespace kx {

struct Precision {
    int source, result;  // the depths that the kernel reads and writes
    BinaryFunc kernel;   // null where there is none
    bool whole = false;  // floating-point operands are rounded to whole numbers, though the kernel reads doubles
};

// For results that become `depth`. `scalar` tells whether src2 is one, of doubles. The parameters are those that the
// kernels of the table take: plain sums have none.
Precision choosePrecision(const KernelTable& table, const Mat& src1, const Mat& src2, bool scalar, int depth,
                          const void* params);

}  // namespace kx
