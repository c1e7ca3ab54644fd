// Decompositions into triangles, in place, with the solution of a system if there is a right-hand side.
//
// Every element takes the pivots in order, a product and a sum rounded apart. LU does so for 16 pivots at a time: their
// columns first, then all that lies beside them, where rows of the result stay in registers.
#include <algorithm>
#include <cmath>
#include <limits>

#include "core/src/linear_algebra/lu.hpp"
#include "core/src/numbers/simd.hpp"
#include "core/src/statistics/sums.hpp"
#include "kestrix2/core/hal/linear_algebra.hpp"
#include "kestrix2/core/linear_algebra.hpp"
#include "kestrix2/core/memory.hpp"

namespace kx {

namespace {

// Rows of a matrix.
template <class T>
struct View {
    View(T* data_, size_t step) : data(data_), stride(step / sizeof(T)) {}
    T* operator[](int row) const { return data + row * stride; }

    T* data;
    size_t stride;
};

constexpr int panel = 16;

// Adds `count` pivot rows, times the factors of each of `R` rows, to these: as many whole vectors as fit, from x on.
template <int R, int vectors, class T>
void addPivots(T* const (&row)[R], const T* const (&factors)[R], const View<T>& pivots, int count, int& x, int end) {
    using namespace simd;
    using V = simd::Vec<T>;
    for (; x <= end - vectors * V::lanes; x += vectors * V::lanes) {
        V sum[R][vectors];
        unrolled<R>(
            [&](auto r) { unrolled<vectors>([&](auto v) { sum[r][v] = load<V>(row[r] + x + v * V::lanes); }); });
        for (int p = 0; p < count; p++) {
            V pivot[vectors];
            unrolled<vectors>([&](auto v) { pivot[v] = load<V>(pivots[p] + x + v * V::lanes); });
            unrolled<R>([&](auto r) {
                const V f = splat<V>(factors[r][p]);
                unrolled<vectors>([&](auto v) { sum[r][v] += f * pivot[v]; });
            });
        }
        unrolled<R>([&](auto r) { unrolled<vectors>([&](auto v) { store(row[r] + x + v * V::lanes, sum[r][v]); }); });
    }
}
template <int R, class T>
void addPivots(T* const (&row)[R], const T* const (&factors)[R], const View<T>& pivots, int count, int begin, int end) {
    int x = begin;
    addPivots<R, 2>(row, factors, pivots, count, x, end);
    addPivots<R, 1>(row, factors, pivots, count, x, end);
    for (; x < end; x++)
        for (int r = 0; r < R; r++) {
            T sum = row[r][x];
            for (int p = 0; p < count; p++) sum += factors[r][p] * pivots[p][x];
            row[r][x] = sum;
        }
}

// Brings columns up to date with the pivots from row `first` to `last`, excluded, whose own rows are the first to need
// it.
template <class T>
void applyPanel(const View<T>& a, const T* factors, int first, int last, int rows, int begin, int end) {
    if (begin >= end) return;
    const View<T> pivots(a[first], a.stride * sizeof(T));
    const auto of = [=](int y) { return factors + y * panel; };
    int y = first + 1;
    for (; y < last; y++) addPivots<1, T>({a[y]}, {of(y)}, pivots, y - first, begin, end);
    for (; y <= rows - 4; y += 4)
        addPivots<4, T>({a[y], a[y + 1], a[y + 2], a[y + 3]}, {of(y), of(y + 1), of(y + 2), of(y + 3)}, pivots,
                        last - first, begin, end);
    for (; y < rows; y++) addPivots<1, T>({a[y]}, {of(y)}, pivots, last - first, begin, end);
}

// The sign of the row permutation, or 0 if a pivot is too small.
template <class T>
int luKernel(T* A, size_t astep, int m, T* B, size_t bstep, int n, T eps) {
    const View<T> a(A, astep), b(B, bstep);
    AutoBuffer<T, 64 * panel> factors(size_t(std::max(m, 0)) * panel);
    T* const f = factors.data();
    int sign = 1;
    for (int first = 0; first < m; first += panel) {
        const int last = std::min(first + panel, m);
        for (int i = first; i < last; i++) {
            int p = i;
            for (int j = i + 1; j < m; j++)
                if (std::abs(a[j][i]) > std::abs(a[p][i])) p = j;
            if (std::abs(a[p][i]) < eps) return 0;
            if (p != i) {
                std::swap_ranges(a[i] + i, a[i] + m, a[p] + i);
                std::swap_ranges(f + i * panel, f + i * panel + i - first, f + p * panel);
                if (B) std::swap_ranges(b[i], b[i] + n, b[p]);
                sign = -sign;
            }
            const T d = -1 / a[i][i], *const pivot = a[i];
            for (int j = i + 1; j < m; j++) {
                T* const row = a[j];
                const T alpha = f[j * panel + i - first] = row[i] * d;
                for (int k = i + 1; k < last; k++) row[k] += alpha * pivot[k];
            }
        }
        applyPanel(a, f, first, last, m, last, m);
        if (B) applyPanel(b, f, first, last, m, 0, n);
    }
    for (int i = m - 1; B && i >= 0; i--) {
        if (n == 1) {  // each term waits for the one before, which it finds soonest in a register
            T rest = *b[i];
            for (int k = i + 1; k < m; k++) rest -= a[i][k] * *b[k];
            *b[i] = rest / a[i][i];
            continue;
        }
        for (int k = i + 1; k < m; k++)
            for (int j = 0; j < n; j++) b[i][j] -= a[i][k] * b[k][j];
        for (int j = 0; j < n; j++) b[i][j] /= a[i][i];
    }
    return sign;
}

// Takes `count` known values, times their factors, from the next one, and scales it: for systems whose values lie side
// by side. Products are rounded as T, their sums are doubles.
template <int systems, class T>
void substitute(const T* known, ptrdiff_t next, const T* factors, ptrdiff_t step, int count, T scale, T* value) {
    double sums[systems];
    for (int s = 0; s < systems; s++) sums[s] = value[s];
    for (; count > 0; count--, known += next, factors += step) {
        asm("");  // else GCC makes vectors along this loop instead of across the systems
        for (int s = 0; s < systems; s++) sums[s] -= known[s] * *factors;
    }
    for (int s = 0; s < systems; s++) value[s] = static_cast<T>(sums[s] * scale);
}

template <class T>
bool choleskyKernel(T* A, size_t astep, int m, T* B, size_t bstep, int n) {
    constexpr int some = 8;
    const View<T> a(A, astep), b(B, bstep);
    // The next rows, transposed, as far as the rows above them tell: a failure leaves those below it as they are.
    AutoBuffer<T, 64 * some> buffer(size_t(std::max(m, 0)) * some);
    const View<T> ahead(buffer.data(), some * sizeof(T));
    for (int i = 0; i < m; i++) {  // the diagonal holds reciprocals until the end
        const int first = i < 3 * some ? 0 : i / some * some;
        if (i == first) {
            for (int s = 0; s < some; s++)
                for (int k = 0; k < i; k++) ahead[k][s] = a[std::min(i + s, m - 1)][k];
            for (int k = 0; k < i; k++) substitute<some, T>(ahead[0], ahead.stride, a[k], 1, k, a[k][k], ahead[k]);
        }
        for (int j = 0; j < first; j++) a[i][j] = ahead[j][i - first];
        for (int j = first; j < i; j++) substitute<1, T>(a[i], 1, a[j], 1, j, a[j][j], a[i] + j);
        double s = a[i][i];
        for (int k = 0; k < i; k++) {
            const double t = a[i][k];
            s -= t * t;
        }
        if (s < std::numeric_limits<T>::epsilon()) return false;
        a[i][i] = static_cast<T>(1 / std::sqrt(s));
    }
    const auto solve = [=]<int columns>(int begin, int end, std::integral_constant<int, columns>) {
        for (int i = 0; i < m; i++)
            for (int j = begin; j < end; j += columns)
                substitute<columns, T>(b[0] + j, b.stride, a[i], 1, i, a[i][i], b[i] + j);
        for (int i = m - 1; i >= 0; i--)
            for (int j = begin; j < end; j += columns)
                substitute<columns, T>(b[m - 1] + j, -ptrdiff_t(b.stride), a[m - 1] + i, -ptrdiff_t(a.stride),
                                       m - 1 - i, a[i][i], b[i] + j);
    };
    if (B) {
        int j = 0;
        for (; j <= n - some; j += some) solve(j, j + some, std::integral_constant<int, some>());
        solve(j, n, std::integral_constant<int, 1>());
    }
    for (int i = 0; i < m; i++) a[i][i] = 1 / a[i][i];
    return true;
}

// By reflections. Below the diagonal remain their vectors, scaled to begin with 1. Sums down the columns are of type
// Sum.
template <class Sum, class T>
int qrKernel(T* A, size_t astep, int m, int n, int k, T* B, size_t bstep, T* factors, T eps) {
    const View<T> a(A, astep), b(B, bstep);
    AutoBuffer<T, 256> buffer(size_t(m) + n);
    T* const v = buffer.data();
    if (!factors) factors = v + m;
    // Subtracts twice the part along v, times h, from the columns of rows l and on: from many side by side, as each
    // row that is visited costs a cache line.
    const auto reflect = [=](const View<T>& c, int l, int begin, int end, T h) {
        const auto sideBySide = [&]<int columns>(std::integral_constant<int, columns>) {
            for (; begin <= end - columns; begin += columns) {
                Sum sums[columns] = {};
                for (int i = l; i < m; i++)
                    for (int j = 0; j < columns; j++) sums[j] += v[i - l] * c[i][begin + j];
                for (int i = l; i < m; i++)
                    for (int j = 0; j < columns; j++) c[i][begin + j] -= 2 * v[i - l] * static_cast<T>(sums[j]) * h;
            }
        };
        sideBySide(std::integral_constant<int, 64>());
        sideBySide(std::integral_constant<int, 16>());
        sideBySide(std::integral_constant<int, 4>());
        sideBySide(std::integral_constant<int, 1>());
    };
    for (int l = 0; l < n; l++) {
        Sum sum = 0;
        for (int i = l; i < m; i++) {
            v[i - l] = a[i][l];
            sum += v[i - l] * v[i - l];
        }
        const T norm = static_cast<T>(sum);
        const T t = v[0];
        v[0] = t + (t < 0 ? -1 : 1) * std::sqrt(norm);
        const T length = std::sqrt((norm + v[0] * v[0]) - t * t);
        factors[l] = 0;
        if (!(length > 0)) continue;  // a column of zeros, which the diagonal will tell
        for (int i = 0; i < m - l; i++) v[i] /= length;
        reflect(a, l, l, n, 1);
        factors[l] = v[0] * v[0];
        for (int i = 1; i < m - l; i++) a[l + i][l] = v[i] / v[0];
    }
    if (!B) return 1;
    for (int l = 0; l < n; l++) {
        v[0] = 1;
        for (int j = 1; j < m - l; j++) v[j] = a[l + j][l];
        reflect(b, l, 0, k, factors[l]);
    }
    for (int i = n - 1; i >= 0; i--) {
        for (int j = n - 1; j > i; j--)
            for (int p = 0; p < k; p++) b[i][p] -= b[j][p] * a[i][j];
        if (std::abs(a[i][i]) < eps) return 0;
        for (int p = 0; p < k; p++) b[i][p] /= a[i][i];
    }
    return 1;
}

}  // namespace

namespace hal {

int LU32f(float* A, size_t astep, int m, float* b, size_t bstep, int n) {
    return luKernel(A, astep, m, b, bstep, n, smallestPivot<float>);
}
int LU64f(double* A, size_t astep, int m, double* b, size_t bstep, int n) {
    return luKernel(A, astep, m, b, bstep, n, smallestPivot<double>);
}
int LU(float* A, size_t astep, int m, float* b, size_t bstep, int n) { return LU32f(A, astep, m, b, bstep, n); }
int LU(double* A, size_t astep, int m, double* b, size_t bstep, int n) { return LU64f(A, astep, m, b, bstep, n); }

bool Cholesky32f(float* A, size_t astep, int m, float* b, size_t bstep, int n) {
    return choleskyKernel(A, astep, m, b, bstep, n);
}
bool Cholesky64f(double* A, size_t astep, int m, double* b, size_t bstep, int n) {
    return choleskyKernel(A, astep, m, b, bstep, n);
}
bool Cholesky(float* A, size_t astep, int m, float* b, size_t bstep, int n) {
    return Cholesky32f(A, astep, m, b, bstep, n);
}
bool Cholesky(double* A, size_t astep, int m, double* b, size_t bstep, int n) {
    return Cholesky64f(A, astep, m, b, bstep, n);
}

int QR32f(float* A, size_t astep, int m, int n, int k, float* b, size_t bstep, float* factors) {
    const auto kernel = m > longestFloatSum ? qrKernel<double, float> : qrKernel<float, float>;
    return kernel(A, astep, m, n, k, b, bstep, factors, smallestPivot<float>);
}
int QR64f(double* A, size_t astep, int m, int n, int k, double* b, size_t bstep, double* factors) {
    return qrKernel<double>(A, astep, m, n, k, b, bstep, factors, smallestPivot<double>);
}

}  // namespace hal

int LU(float* A, size_t astep, int m, float* b, size_t bstep, int n) { return hal::LU32f(A, astep, m, b, bstep, n); }
int LU(double* A, size_t astep, int m, double* b, size_t bstep, int n) { return hal::LU64f(A, astep, m, b, bstep, n); }
bool Cholesky(float* A, size_t astep, int m, float* b, size_t bstep, int n) {
    return hal::Cholesky32f(A, astep, m, b, bstep, n);
}
bool Cholesky(double* A, size_t astep, int m, double* b, size_t bstep, int n) {
    return hal::Cholesky64f(A, astep, m, b, bstep, n);
}

}  // namespace kx
