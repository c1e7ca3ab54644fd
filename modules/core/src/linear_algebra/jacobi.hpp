// Decompositions by plane rotations, on raw rows, and the solution of systems from them.
#pragma once

#include <cmath>
#include <limits>

#include "kestrix2/core/defs.h"

namespace kx {

// The singular values of a matrix of which At holds the columns, `n` rows of `m` elements, and there is room for `n1`
// rows. With Vt, n x n, the first `n1` rows of At become the left vectors and the rows of Vt the right ones. A value up
// to `minval` counts as zero; rows are orthogonal when the cosine between them is at most `eps`.
template <class T>
KX_API void JacobiSVDImpl_(T* At, size_t astep, T* W, T* Vt, size_t vstep, int m, int n, int n1,
                           double minval = std::numeric_limits<T>::min(),
                           T eps = (sizeof(T) == 4 ? 2 : 10) * std::numeric_limits<T>::epsilon());

// The eigenvalues of a symmetric matrix, of which the upper triangle counts and is lost, in descending order, and their
// vectors as the rows of V, unless that is null. True. (The buffer that applications pass isn't needed.)
template <class T>
KX_API bool JacobiImpl_(T* A, size_t astep, T* W, T* V, size_t vstep, int n, uchar* = nullptr);

template <class T>
T hypotenuse(T a, T b) {
    a = std::abs(a);
    b = std::abs(b);
    if (a > b) return a * std::sqrt(1 + (b / a) * (b / a));
    return b > 0 ? b * std::sqrt(1 + (a / b) * (a / b)) : 0;
}

// Vectors of which each lies in a row, or each in a column.
template <class T>
struct Vectors {
    const T& at(int vector, int i) const { return data[vector * next + i * along]; }

    const T* data;
    size_t next, along;
};

// Up to which size rounding may have made any of n values from 0.
template <class T>
double coarseLimit(int n, const T* w, size_t stride) {
    double sum = 0;
    for (int i = 0; i < n; i++) sum += std::abs(w[i * stride]);
    return 2 * std::numeric_limits<T>::epsilon() * sum;
}

// x = sum of v[i] * (u[i] . b) / w[i]: the least-squares solution of a system, n x nb, or the pseudo-inverse for a null
// b. Values that rounding may have made from 0 are left out.
template <class T>
void backSubstKernel(int m, int n, const T* w, size_t wstride, const Vectors<T>& u, const T* v, size_t vstride,
                     const T* b, size_t bstride, int nb, T* x, size_t xstride);

}  // namespace kx
