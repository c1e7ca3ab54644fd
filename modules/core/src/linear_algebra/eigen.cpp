// The eigenvalues of symmetric matrices, by plane rotations.
//
// Every rotation clears one element beside the diagonal, the largest of those that are on record as the largest of
// their row or column. Only the records of the two turned rows are renewed: others may be stale, which costs a rotation
// at most, and decides in which order results come.
#include <cmath>
#include <limits>

#include "core/src/arrays/outputs.hpp"
#include "core/src/linear_algebra/jacobi.hpp"
#include "kestrix2/core/linear_algebra.hpp"
#include "kestrix2/core/memory.hpp"

namespace kx {

template <class T>
bool JacobiImpl_(T* A, size_t astep, T* W, T* V, size_t vstep, int n, uchar* buffer) {
    astep /= sizeof(T);
    vstep /= sizeof(T);
    const auto row = [=](int i) { return A + i * astep; };
    int* const largestOfRow = reinterpret_cast<int*>((reinterpret_cast<uintptr_t>(buffer) + 3) & ~uintptr_t(3));
    int* const largestOfColumn = largestOfRow + n;
    const auto record = [=](int k) {
        if (k < n - 1) {
            const T* const a = row(k);
            int m = k + 1;
            for (int i = k + 2; i < n; i++)
                if (std::abs(a[m]) < std::abs(a[i])) m = i;
            largestOfRow[k] = m;
        }
        if (k > 0) {
            int m = 0;
            for (int i = 1; i < k; i++)
                if (std::abs(row(m)[k]) < std::abs(row(i)[k])) m = i;
            largestOfColumn[k] = m;
        }
    };

    for (int i = 0; V && i < n; i++) {
        std::fill_n(V + i * vstep, n, T(0));
        V[i * vstep + i] = 1;
    }
    for (int k = 0; k < n; k++) {
        W[k] = row(k)[k];
        record(k);
    }
    for (int i = 0; i < n; i++) {
        if (std::none_of(row(i) + i, row(i) + n, [](T v) { return std::isnan(v); })) continue;
        // The search for the largest passes it over, but all results depend on it.
        std::fill_n(W, n, std::numeric_limits<T>::quiet_NaN());
        for (int k = 0; V && k < n; k++) std::fill_n(V + k * vstep, n, W[0]);
        return true;
    }
    for (int64 left = n > 1 ? 30 * int64(n) * n : 0; left > 0; left--) {
        int k = 0, l = largestOfRow[0];
        T largest = std::abs(row(0)[l]);
        const auto consider = [&](int i, int j) {
            const T value = std::abs(row(i)[j]);
            if (!(largest < value)) return;
            largest = value;
            k = i;
            l = j;
        };
        for (int i = 1; i < n - 1; i++) consider(i, largestOfRow[i]);
        for (int i = 1; i < n; i++) consider(largestOfColumn[i], i);

        T *const rowK = row(k), *const rowL = row(l);
        const T p = rowK[l];
        if (std::abs(p) <= std::numeric_limits<T>::epsilon()) break;
        const T y = (W[l] - W[k]) * T(0.5);
        T t = std::abs(y) + hypotenuse(p, y), s = hypotenuse(p, t);
        const T c = t / s;
        s = p / s;
        t = (p / t) * p;
        if (y < 0) {
            s = -s;
            t = -t;
        }
        rowK[l] = 0;
        W[k] -= t;
        W[l] += t;
        const auto rotate = [c, s](T& a, T& b) {
            const T a0 = a, b0 = b;
            a = a0 * c - b0 * s;
            b = a0 * s + b0 * c;
        };
        for (int i = 0; i < k; i++) rotate(row(i)[k], row(i)[l]);
        for (int i = k + 1; i < l; i++) rotate(rowK[i], row(i)[l]);
        for (int i = l + 1; i < n; i++) rotate(rowK[i], rowL[i]);
        if (V) {
            T *const v = V + k * vstep, *const u = V + l * vstep;
            for (int i = 0; i < n; i++) rotate(v[i], u[i]);
        }
        record(k);
        record(l);
    }

    for (int k = 0; k < n - 1; k++) {
        const int m = static_cast<int>(std::max_element(W + k, W + n) - W);
        if (m == k) continue;
        std::swap(W[k], W[m]);
        if (V) std::swap_ranges(V + k * vstep, V + k * vstep + n, V + m * vstep);
    }
    return true;
}
template bool JacobiImpl_(float*, size_t, float*, float*, size_t, int, uchar*);
template bool JacobiImpl_(double*, size_t, double*, double*, size_t, int, uchar*);

namespace {

template <class T>
void decompose(const Mat& src, OutputArray values, const Mat& vectors) {
    const int n = src.rows;
    AutoBuffer<T> a(size_t(n) * n + n);
    AutoBuffer<uchar> buffer(8 * size_t(n) + 3);
    for (int i = 0; i < n; i++) std::copy_n(src.ptr<T>(i), n, a.data() + size_t(i) * n);
    T* const w = a.data() + size_t(n) * n;
    JacobiImpl_(a.data(), n * sizeof(T), w, const_cast<T*>(vectors.ptr<T>()), vectors.data ? size_t(vectors.step) : 0,
                n, buffer.data());
    Mat result = createOutput(values, n, 1, src.type(), {});
    for (int i = 0; i < n; i++) result.at<T>(i, 0) = w[i];
}

}  // namespace

bool eigen(InputArray _src, OutputArray values, OutputArray vectors) {
    Mat src = _src.getMat();
    const int type = src.type();
    KX_Assert(src.rows == src.cols);
    KX_Assert(type == KX_32F || type == KX_64F);
    KX_Assert(src.dims <= 2);
    const Mat v = vectors.needed() ? createOutput(vectors, src.rows, src.rows, type, {&src}) : Mat();
    type == KX_32F ? decompose<float>(src, values, v) : decompose<double>(src, values, v);
    return true;
}

}  // namespace kx
