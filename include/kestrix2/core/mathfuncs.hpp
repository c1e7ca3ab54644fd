// Math functions of the elements of arrays, range checks, roots of polynomials.
//
// Array functions work on 32F and 64F arrays of any number of channels and dimensions. An output takes the size and
// type of the first input, and may be an input.
#pragma once

#include <cfloat>

#include "kestrix2/core/proxies.hpp"

namespace kx {

// e^v, within 1e-5 of the value for 32F. Results too small for a normal number are 0.
KX_API void exp(InputArray src, OutputArray dst);

// ln |v|; of 0 -88.03 in 32F and -709.09 in 64F. Infinity and NaN give no useful result.
KX_API void log(InputArray src, OutputArray dst);

// v^power. Whole powers work on every depth but 16F (which has 0 and 1) and saturate; 32S wraps. Other powers of a
// negative number are NaN.
KX_API void pow(InputArray src, double power, OutputArray dst);
KX_API void sqrt(InputArray src, OutputArray dst);

// Lengths and angles of the vectors (x, y). Angles are within 0.01 degrees, from 0 to 360 degrees or the same in
// radians.
KX_API void magnitude(InputArray x, InputArray y, OutputArray magnitude);
KX_API void phase(InputArray x, InputArray y, OutputArray angle, bool angleInDegrees = false);
KX_API void cartToPolar(InputArray x, InputArray y, OutputArray magnitude, OutputArray angle,
                        bool angleInDegrees = false);
// The way back. With an empty magnitude the vectors have length 1. Within a turn angles are as exact as a float, also
// of 64F.
KX_API void polarToCart(InputArray magnitude, InputArray angle, OutputArray x, OutputArray y,
                        bool angleInDegrees = false);

KX_API float fastAtan2(float y, float x);  // the angle of (x, y) in degrees
KX_API float cubeRoot(float v);

// Whether all values v have minVal <= v < maxVal. If not, `pos` receives the place of the first other element (arrays
// of up to two dimensions), and error -211 is raised unless `quiet`. By default all finite values are in range. NaN is
// in none. Of integers `minVal` is rounded down first; for 32F both limits become floats.
KX_API bool checkRange(InputArray a, bool quiet = true, Point* pos = nullptr, double minVal = -DBL_MAX,
                       double maxVal = DBL_MAX);

// The same for integers, by depth, both limits included. Arrays of up to two dimensions.
using CheckRangeFunc = bool (*)(const Mat& a, Point& pos, int minVal, int maxVal);
KX_API extern const CheckRangeFunc check_range_functions[KX_32S + 1];

// Replaces every NaN of a 32F array.
KX_API void patchNaNs(InputOutputArray a, double val = 0);

// The real roots of c0 x^3 + c1 x^2 + c2 x + c3, or of x^3 + c0 x^2 + c1 x + c2 for three coefficients. Returns their
// number, -1 if every x is one; `roots` has three places, 0 where there is no root.
KX_API int solveCubic(InputArray coeffs, OutputArray roots);

// All roots, as complex numbers of two channels, of c0 + c1 x + c2 x^2 + ... with real or complex coefficients. Returns
// by how much the last round of `maxIters` still moved a root. A last coefficient of 0 costs a root: 0 stands for it.
KX_API double solvePoly(InputArray coeffs, OutputArray roots, int maxIters = 1000);

}  // namespace kx
