// Element-wise arithmetic on raw buffers: one function an operation and element type, from add8u to recip64f.
//
// Two sources and a destination of `height` rows with `width` values each; a step is the distance between two rows in
// bytes, rounded down to whole elements. Nothing is checked but the comparison code. The destination may be a source;
// an overlap of another kind has no defined result. What array functions of the same names promise about values holds
// here: see kestrix2/core/arithm.hpp.
#pragma once

#include <array>

#include "kestrix2/core/defs.h"

#define KX_HAL_ROWS(T, D) \
    const T *src1, size_t step1, const T *src2, size_t step2, D *dst, size_t step, int width, int height

// X(operation, suffix of its name, element type) for every element type, in the order of the depths.
#define KX_HAL_EACH_TYPE(X, op) \
    X(op, 8u, uchar)            \
    X(op, 8s, schar)            \
    X(op, 16u, ushort)          \
    X(op, 16s, short)           \
    X(op, 32s, int)             \
    X(op, 32f, float)           \
    X(op, 64f, double)

namespace kx {
namespace hal {

// These read no parameters. The bit operations count the width in bytes; not8u reads the first source only.
#define KX_HAL_DECLARE(op, suffix, T) KX_API void op##suffix(KX_HAL_ROWS(T, T), void* params = nullptr);
KX_HAL_EACH_TYPE(KX_HAL_DECLARE, add)
KX_HAL_EACH_TYPE(KX_HAL_DECLARE, sub)
KX_HAL_EACH_TYPE(KX_HAL_DECLARE, min)
KX_HAL_EACH_TYPE(KX_HAL_DECLARE, max)
KX_HAL_EACH_TYPE(KX_HAL_DECLARE, absdiff)
#undef KX_HAL_DECLARE
KX_API void and8u(KX_HAL_ROWS(uchar, uchar), void* params = nullptr);
KX_API void or8u(KX_HAL_ROWS(uchar, uchar), void* params = nullptr);
KX_API void xor8u(KX_HAL_ROWS(uchar, uchar), void* params = nullptr);
KX_API void not8u(KX_HAL_ROWS(uchar, uchar), void* params = nullptr);

// `params` points to an int, the comparison code. The destination is a mask of 255 and 0.
#define KX_HAL_DECLARE(op, suffix, T) KX_API void op##suffix(KX_HAL_ROWS(T, uchar), void* params);
KX_HAL_EACH_TYPE(KX_HAL_DECLARE, cmp)
#undef KX_HAL_DECLARE

// `params` points to the scale, a double, or to the weights alpha, beta and gamma. The reciprocal is that of the second
// source; it does not read the first.
#define KX_HAL_DECLARE(op, suffix, T) KX_API void op##suffix(KX_HAL_ROWS(T, T), void* params);
KX_HAL_EACH_TYPE(KX_HAL_DECLARE, mul)
KX_HAL_EACH_TYPE(KX_HAL_DECLARE, div)
KX_HAL_EACH_TYPE(KX_HAL_DECLARE, recip)
KX_HAL_EACH_TYPE(KX_HAL_DECLARE, addWeighted)
#undef KX_HAL_DECLARE

// The code behind the functions above, as built for the oldest processor that the library runs on.
namespace cpu_baseline {

#define KX_HAL_DECLARE(op, suffix, T) KX_API void op##suffix(KX_HAL_ROWS(T, T));
KX_HAL_EACH_TYPE(KX_HAL_DECLARE, add)
KX_HAL_EACH_TYPE(KX_HAL_DECLARE, sub)
KX_HAL_EACH_TYPE(KX_HAL_DECLARE, min)
KX_HAL_EACH_TYPE(KX_HAL_DECLARE, max)
KX_HAL_EACH_TYPE(KX_HAL_DECLARE, absdiff)
#undef KX_HAL_DECLARE
KX_API void and8u(KX_HAL_ROWS(uchar, uchar));
KX_API void or8u(KX_HAL_ROWS(uchar, uchar));
KX_API void xor8u(KX_HAL_ROWS(uchar, uchar));
KX_API void not8u(KX_HAL_ROWS(uchar, uchar));

#define KX_HAL_DECLARE(op, suffix, T) KX_API void op##suffix(KX_HAL_ROWS(T, uchar), int cmpop);
KX_HAL_EACH_TYPE(KX_HAL_DECLARE, cmp)
#undef KX_HAL_DECLARE

#define KX_HAL_DECLARE(op, suffix, T) KX_API void op##suffix(KX_HAL_ROWS(T, T), const double* params);
KX_HAL_EACH_TYPE(KX_HAL_DECLARE, mul)
KX_HAL_EACH_TYPE(KX_HAL_DECLARE, div)
KX_HAL_EACH_TYPE(KX_HAL_DECLARE, addWeighted)
#undef KX_HAL_DECLARE

#define KX_HAL_DECLARE(op, suffix, T)                                                                \
    KX_API void op##suffix(const T* src, size_t srcStep, T* dst, size_t step, int width, int height, \
                           const double* scale);
KX_HAL_EACH_TYPE(KX_HAL_DECLARE, recip)
#undef KX_HAL_DECLARE

}  // namespace cpu_baseline
}  // namespace hal

// An 8-bit value v as a float at v + 128, and v clamped to 0 to 255 at v + 256 for v from -256 to 512.
KX_API extern const std::array<float, 384> g_8x32fTab;
KX_API extern const std::array<uchar, 769> g_Saturate8u;

}  // namespace kx
