// The kernel interface of element-wise operations: raw rows in, raw rows out.
//
// Kernels check nothing and know no array header. Front ends choose one from a table indexed by depth and call it once
// for a whole continuous array or once a block.
#pragma once

#include "kestrix2/core/defs.h"

namespace kx {

// First source, second source, destination (each a pointer and a row step in bytes), elements a row, rows, and the
// operation's own parameters.
using BinaryFunc = void (*)(const uchar* src1, size_t step1, const uchar* src2, size_t step2, uchar* dst, size_t step,
                            int width, int height, void* params);

}  // namespace kx
