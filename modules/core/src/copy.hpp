// Moving elements of any type as bytes.
#pragma once

#include "kernels.hpp"

namespace kx {

// The masked copies that have a kernel of their own, by element size; null for other sizes.
KX_API extern const BinaryFunc copyMaskTab[33];

// Fills rows with copies of the element of `esz` bytes at `elem`, which lies outside of them.
void fillRows(const uchar* elem, size_t esz, uchar* dst, size_t step, size_t width, int height);

}  // namespace kx
