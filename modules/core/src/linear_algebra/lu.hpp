// What the decompositions of `kestrix2/core/hal/linear_algebra.hpp` ask of a matrix.
#pragma once

#include <limits>

namespace kx {

// LU and QR take smaller pivots for zeros.
template <class T>
constexpr T smallestPivot = (sizeof(T) == 4 ? 10 : 100) * std::numeric_limits<T>::epsilon();

}  // namespace kx
