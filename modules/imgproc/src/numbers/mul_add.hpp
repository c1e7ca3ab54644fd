// a * b + c for kernels that serve integers and floating-point numbers: exact, or rounded once.
#pragma once

#include <cmath>

namespace kx {

inline int mulAdd(int a, int b, int c) { return a * b + c; }
inline float mulAdd(float a, float b, float c) { return std::fma(a, b, c); }
inline double mulAdd(double a, double b, double c) { return std::fma(a, b, c); }

}  // namespace kx
