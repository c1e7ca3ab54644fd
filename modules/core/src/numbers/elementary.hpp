// Elementary functions of single values, the same bits on every processor.
//
// Results in double precision are within 0.51 units in the last place of the true value; in single precision they are
// the number next to it, but for a few arguments in a thousand million. A true value that is a number of the type is
// met exactly: pow(2, n), log10(1000). Zeros, infinities, subnormal numbers and invalid arguments are treated
// as the C standard says; there is one NaN.
//
// A call takes 5 to 50 ns. Whole arrays have faster, less exact functions (hal::exp and its like). The standard
// library's sqrt, fma, floor, rint, fmod, remainder, ldexp and frexp are exact everywhere and need no twin here.
#pragma once

namespace kx::math {

struct SinCos {
    double sin, cos;
};
SinCos sincos(double x);

#define KX_FUNCTION_OF_ONE(f) \
    double f(double x);       \
    inline float f(float x) { return static_cast<float>(f(static_cast<double>(x))); }
#define KX_FUNCTION_OF_TWO(f)     \
    double f(double x, double y); \
    inline float f(float x, float y) { return static_cast<float>(f(static_cast<double>(x), static_cast<double>(y))); }

KX_FUNCTION_OF_ONE(sin)
KX_FUNCTION_OF_ONE(cos)
KX_FUNCTION_OF_ONE(acos)
KX_FUNCTION_OF_TWO(atan2)  // of y and x, in this order
KX_FUNCTION_OF_ONE(exp)
KX_FUNCTION_OF_ONE(log)
KX_FUNCTION_OF_ONE(log10)
KX_FUNCTION_OF_TWO(pow)

#undef KX_FUNCTION_OF_ONE
#undef KX_FUNCTION_OF_TWO

}  // namespace kx::math
