// The way back of an affine matrix.
#pragma once

namespace kx {

// Of the rows m0 and m1, into the rows r0 and r1, which may be the same; zeros if there is none. For single precision
// the determinant and the products with it are rounded to that, the last column is not before its end.
template <class T>
void invertAffine(const T* m0, const T* m1, T* r0, T* r1) {
    const T a = m0[0], b = m0[1], d = m1[0], e = m1[1];
    const double x = m0[2], y = m1[2], determinant = a * e - b * d;
    const T scale = static_cast<T>(determinant != 0 ? 1 / determinant : 0);
    r0[0] = e * scale;
    r0[1] = -b * scale;
    r1[0] = -d * scale;
    r1[1] = a * scale;
    r0[2] = static_cast<T>(-double(r0[0]) * x - double(r0[1]) * y);
    r1[2] = static_cast<T>(-double(r1[0]) * x - double(r1[1]) * y);
}

}  // namespace kx
