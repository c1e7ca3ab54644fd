// Matrix products and decompositions of raw buffers. Rows are `step` bytes apart; nothing is checked.
#pragma once

#include "kestrix2/core/defs.h"

namespace kx {
namespace hal {

// D = alpha * A * B + beta * C; see `kx::gemm` for the flags. A is m_a x n_a as stored, D has n_d columns, C may be
// null. D may replace any of them. The complex functions take pairs of numbers.
KX_API void gemm32f(const float* A, size_t astep, const float* B, size_t bstep, float alpha, const float* C,
                    size_t cstep, float beta, float* D, size_t dstep, int m_a, int n_a, int n_d, int flags);
KX_API void gemm64f(const double* A, size_t astep, const double* B, size_t bstep, double alpha, const double* C,
                    size_t cstep, double beta, double* D, size_t dstep, int m_a, int n_a, int n_d, int flags);
KX_API void gemm32fc(const float* A, size_t astep, const float* B, size_t bstep, float alpha, const float* C,
                     size_t cstep, float beta, float* D, size_t dstep, int m_a, int n_a, int n_d, int flags);
KX_API void gemm64fc(const double* A, size_t astep, const double* B, size_t bstep, double alpha, const double* C,
                     size_t cstep, double beta, double* D, size_t dstep, int m_a, int n_a, int n_d, int flags);

// In place: A, m x m, becomes its decomposition and b, m x n or null, the solution. LU returns the sign of the row
// permutation, or 0 for a singular matrix; Cholesky whether A is positive definite.
KX_API int LU32f(float* A, size_t astep, int m, float* b, size_t bstep, int n);
KX_API int LU64f(double* A, size_t astep, int m, double* b, size_t bstep, int n);
KX_API int LU(float* A, size_t astep, int m, float* b, size_t bstep, int n);
KX_API int LU(double* A, size_t astep, int m, double* b, size_t bstep, int n);
KX_API bool Cholesky32f(float* A, size_t astep, int m, float* b, size_t bstep, int n);
KX_API bool Cholesky64f(double* A, size_t astep, int m, double* b, size_t bstep, int n);
KX_API bool Cholesky(float* A, size_t astep, int m, float* b, size_t bstep, int n);
KX_API bool Cholesky(double* A, size_t astep, int m, double* b, size_t bstep, int n);

// The same by reflections for A of m x n, m >= n, and k columns of b. `factors` takes n values or is null. Returns 0
// if b has no unique solution.
KX_API int QR32f(float* A, size_t astep, int m, int n, int k, float* b, size_t bstep, float* factors);
KX_API int QR64f(double* A, size_t astep, int m, int n, int k, double* b, size_t bstep, double* factors);

// The singular values W of a matrix given transposed: At has n rows of m elements. With Vt, n x n, the first `flags`
// rows of At (n, if that is negative) become the left vectors and the rows of Vt the right ones.
KX_API void SVD32f(float* At, size_t astep, float* W, float* U, size_t ustep, float* Vt, size_t vstep, int m, int n,
                   int flags);
KX_API void SVD64f(double* At, size_t astep, double* W, double* U, size_t ustep, double* Vt, size_t vstep, int m, int n,
                   int flags);

}  // namespace hal
}  // namespace kx
