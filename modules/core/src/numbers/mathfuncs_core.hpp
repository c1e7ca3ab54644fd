// Kernels of the array math functions, besides the exported ones of kestrix2/core/hal/mathfuncs.hpp.
//
// All work on runs of n values, and any output may be any input.
#pragma once

#include "kestrix2/core/defs.h"

namespace kx::hal {

// Lengths and angles of the vectors (x, y).
template <class T>
void cartToPolar(const T* x, const T* y, T* magnitude, T* angle, int n, bool angleInDegrees);

// Back to vectors. A null magnitude stands for ones.
template <class T>
void polarToCart(const T* magnitude, const T* angle, T* x, T* y, int n, bool angleInDegrees);

// src^p for integers p other than 0, 1 and 2. The results saturate, but for 32-bit integers, which wrap.
template <class T>
void integerPower(const void* src, void* dst, int n, int p);

// src^p for any other p and at most MaxPowerRun values.
constexpr int MaxPowerRun = 1536;
template <class T>
void realPower(const T* src, T* dst, int n, double p);

}  // namespace kx::hal
