// Math functions on runs of n values in memory.
//
// They check nothing. The destination may be a source; n <= 0 does nothing. What array functions of the same names
// promise about values holds here: see kestrix2/core/mathfuncs.hpp.
#pragma once

#include "kestrix2/core/defs.h"

namespace kx {
namespace hal {

// Angles of the vectors (x, y), from 0 to 360 degrees or the same in radians. Mind the order: y comes first.
KX_API void fastAtan32f(const float* y, const float* x, float* dst, int n, bool angleInDegrees);
KX_API void fastAtan64f(const double* y, const double* x, double* dst, int n, bool angleInDegrees);
KX_API void fastAtan2(const float* y, const float* x, float* dst, int n, bool angleInDegrees);

// Lengths of the vectors (x, y).
KX_API void magnitude32f(const float* x, const float* y, float* dst, int n);
KX_API void magnitude64f(const double* x, const double* y, double* dst, int n);
KX_API void magnitude(const float* x, const float* y, float* dst, int n);
KX_API void magnitude(const double* x, const double* y, double* dst, int n);

KX_API void exp32f(const float* src, float* dst, int n);
KX_API void exp64f(const double* src, double* dst, int n);
KX_API void exp(const float* src, float* dst, int n);
KX_API void exp(const double* src, double* dst, int n);

KX_API void log32f(const float* src, float* dst, int n);
KX_API void log64f(const double* src, double* dst, int n);
KX_API void log(const float* src, float* dst, int n);
KX_API void log(const double* src, double* dst, int n);

KX_API void sqrt32f(const float* src, float* dst, int n);
KX_API void sqrt64f(const double* src, double* dst, int n);
KX_API void sqrt(const float* src, float* dst, int n);
KX_API void sqrt(const double* src, double* dst, int n);

KX_API void invSqrt32f(const float* src, float* dst, int n);
KX_API void invSqrt64f(const double* src, double* dst, int n);
KX_API void invSqrt(const float* src, float* dst, int n);
KX_API void invSqrt(const double* src, double* dst, int n);

// The code behind the functions above, as built for the oldest processor that the library runs on.
namespace cpu_baseline {

KX_API void fastAtan32f(const float* y, const float* x, float* dst, int n, bool angleInDegrees);
KX_API void fastAtan64f(const double* y, const double* x, double* dst, int n, bool angleInDegrees);
KX_API void fastAtan2(const float* y, const float* x, float* dst, int n, bool angleInDegrees);
KX_API float fastAtan2(float y, float x);
KX_API void magnitude32f(const float* x, const float* y, float* dst, int n);
KX_API void magnitude64f(const double* x, const double* y, double* dst, int n);
KX_API void exp32f(const float* src, float* dst, int n);
KX_API void exp64f(const double* src, double* dst, int n);
KX_API void log32f(const float* src, float* dst, int n);
KX_API void log64f(const double* src, double* dst, int n);
KX_API void sqrt32f(const float* src, float* dst, int n);
KX_API void sqrt64f(const double* src, double* dst, int n);
KX_API void invSqrt32f(const float* src, float* dst, int n);
KX_API void invSqrt64f(const double* src, double* dst, int n);

}  // namespace cpu_baseline
}  // namespace hal

namespace details {

// The tables that the exponent and the logarithm read: 64 values, and 256 pairs {ln(1 + k/256), 1 / (1 + k/256)}.
KX_API const float* getExpTab32f();
KX_API const double* getExpTab64f();
KX_API const float* getLogTab32f();
KX_API const double* getLogTab64f();

}  // namespace details
}  // namespace kx
