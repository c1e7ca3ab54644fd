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

// Converts values from one depth to another, reading the first source only. Of a type code the depth counts.
KX_API BinaryFunc getConvertFunc(int sdepth, int ddepth);

// The same for each value times alpha plus beta. The last argument points to the two doubles.
KX_API BinaryFunc getConvertScaleFunc(int sdepth, int ddepth);

// Copies elements of `esz` bytes where the mask, a byte an element in place of the second source, is not 0. The last
// argument points to `esz`, a size_t.
KX_API BinaryFunc getCopyMaskFunc(size_t esz);

// The same with zeros, not the old elements, where the mask is 0.
BinaryFunc getSelectFunc(size_t esz);

}  // namespace kx
