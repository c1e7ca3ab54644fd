// Interleaved channels to planes and back, on runs of `len` pixels in memory.
//
// dst[k][i] = src[i * cn + k], and for merging dst[i * cn + k] = src[k][i]. Values are moved as they are, so a function
// serves every type of its size. Nothing is checked; pixels and planes must not overlap.
#pragma once

#include "kestrix2/core/defs.h"

namespace kx {
namespace hal {

KX_API void split8u(const uchar* src, uchar** dst, int len, int cn);
KX_API void split16u(const ushort* src, ushort** dst, int len, int cn);
KX_API void split32s(const int* src, int** dst, int len, int cn);
KX_API void split64s(const int64* src, int64** dst, int len, int cn);

KX_API void merge8u(const uchar** src, uchar* dst, int len, int cn);
KX_API void merge16u(const ushort** src, ushort* dst, int len, int cn);
KX_API void merge32s(const int** src, int* dst, int len, int cn);
KX_API void merge64s(const int64** src, int64* dst, int len, int cn);

}  // namespace hal
}  // namespace kx
