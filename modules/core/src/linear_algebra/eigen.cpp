// The eigenvalues of symmetric matrices, by plane rotations.
//
// Every rotation clears one element beside the diagonal, the largest of those that are on record as the largest of
// their row or column. Only the records of the two turned rows are renewed: others may be stale, which costs a rotation
// at most, and decides in which order results come.
#include <algorithm>
#include <cmath>
#include <limits>

#include "core/src/arrays/outputs.hpp"
#include "core/src/linear_algebra/jacobi.hpp"
#include "core/src/numbers/simd.hpp"
#include "kestrix2/core/linear_algebra.hpp"
#include "kestrix2/core/memory.hpp"

namespace kx {

namespace {

template <class T>
struct Rotation {
    void operator()(T& a, T& b) const {
        const T a0 = a, b0 = b;
        a = a0 * c - b0 * s;
        b = a0 * s + b0 * c;
    }
    T c, s;
};

struct Pivot {
    int k, l;  // k < l
};

// The upper triangle as it was given, and room for 2 * n places. Up to order `most` this is the shortest way.
template <class T>
class Triangle {
public:
    static constexpr int most = 6;

    Triangle(T* a, size_t stride, int n, int* places)
        : a_(a), stride_(stride), n_(n), largestOfRow_(places), largestOfColumn_(places + n) {
        for (int k = 0; k < n; k++) record(k);
    }

    Pivot largest() const {
        Pivot pivot = {0, largestOfRow_[0]};
        T largest = std::abs(row(0)[pivot.l]);
        const auto consider = [&](int k, int l) {
            const T value = std::abs(row(k)[l]);
            if (!(largest < value)) return;
            largest = value;
            pivot = {k, l};
        };
        for (int i = 1; i < n_ - 1; i++) consider(i, largestOfRow_[i]);
        for (int i = 1; i < n_; i++) consider(largestOfColumn_[i], i);
        return pivot;
    }
    T at(Pivot pivot) const { return row(pivot.k)[pivot.l]; }

    void rotate(Pivot pivot, Rotation<T> rotation) {
        const auto [k, l] = pivot;
        T *const rowK = row(k), *const rowL = row(l);
        rowK[l] = 0;
        for (int i = 0; i < k; i++) rotation(row(i)[k], row(i)[l]);
        for (int i = k + 1; i < l; i++) rotation(rowK[i], row(i)[l]);
        for (int i = l + 1; i < n_; i++) rotation(rowK[i], rowL[i]);
        record(k);
        record(l);
    }

private:
    T* row(int i) const { return a_ + i * stride_; }
    void record(int k) {
        if (k < n_ - 1) {
            const T* const a = row(k);
            int m = k + 1;
            for (int i = k + 2; i < n_; i++)
                if (std::abs(a[m]) < std::abs(a[i])) m = i;
            largestOfRow_[k] = m;
        }
        if (k > 0) {
            int m = 0;
            for (int i = 1; i < k; i++)
                if (std::abs(row(m)[k]) < std::abs(row(i)[k])) m = i;
            largestOfColumn_[k] = m;
        }
    }

    T* a_;
    size_t stride_;
    int n_, *largestOfRow_, *largestOfColumn_;
};

// The first of the largest magnitudes from v[begin] to v[end - 1], of which there is one at least. A NaN counts only if
// it comes first.
template <class T>
int largestOf(const T* v, int begin, int end) {
    using V = simd::Vec<T>;
    if (end - begin < V::lanes) {
        int m = begin;
        for (int i = begin + 1; i < end; i++)
            if (std::abs(v[m]) < std::abs(v[i])) m = i;
        return m;
    }
    const int last = end - V::lanes;  // where the last vector begins, which may overlap the one before
    const auto at = [=](int i) { return simd::abs(simd::load<V>(v + std::min(i, last))); };
    V best[4];
    for (V& b : best) b = simd::splat<V>(std::abs(v[begin]));
    for (int i = begin; i < end; i += 4 * V::lanes)
        simd::unrolled<4>([&](auto k) { best[k] = simd::max(at(i + k * V::lanes), best[k]); });
    const V both = simd::max(simd::max(best[0], best[1]), simd::max(best[2], best[3]));
    T largest = both[0];
    for (int k = 1; k < V::lanes; k++) largest = std::max(largest, both[k]);
    for (int i = begin; i < end; i += V::lanes) {
        const auto found = at(i) == simd::splat<V>(largest);
        if (simd::any(found)) return std::min(i, last) + simd::first(found);
    }
    return begin;
}

// The whole matrix, of which nothing is ever written down a column: an element (i, j) counts in that of the rows i and
// j that was turned last, and the other fetches it before its own next turn. Beside every record stands its magnitude.
template <class T>
class FullRows {
public:
    FullRows(const T* a, size_t stride, int n)
        : n_(n),
          stride_(((n + line - 1) / line | 1) * line),  // odd, so that columns spread over the cache
          elements_(stride_ * (n + 2)),
          places_(2 * stride_),
          latest_(n) {
        std::fill_n(elements_.data(), stride_ * (n + 2), T(0));
        std::fill_n(places_.data(), 2 * stride_, -1);
        for (int i = 0; i < n; i++) {
            latest_[i] = i;
            for (int j = i + 1; j < n; j++) row(i)[j] = row(j)[i] = a[i * stride + j];
        }
        for (int k = 0; k < n; k++) record(k);
    }

    Pivot largest() const {
        const int m = largestOf(magnitudes(), 0, static_cast<int>(2 * stride_));
        const int i = m % static_cast<int>(stride_), j = static_cast<int>(places_[m]);
        return {std::min(i, j), std::max(i, j)};
    }
    T at(Pivot pivot) {
        fetch(pivot.k);
        fetch(pivot.l);
        return row(pivot.k)[pivot.l];
    }

    void rotate(Pivot pivot, Rotation<T> rotation) {
        using simd::load, simd::splat, simd::store, simd::select;
        const auto [k, l] = pivot;
        T *const rowK = row(k), *const rowL = row(l);
        const V c = splat<V>(rotation.c), s = splat<V>(rotation.s);
        const Places ofK = splat<Places>(k), ofL = splat<Places>(l);
        for (int i = 0; i < n_; i += V::lanes) {
            const V a = load<V>(rowK + i), b = load<V>(rowL + i);
            const V newK = a * c - b * s, newL = a * s + b * c;
            store(rowK + i, newK);
            store(rowL + i, newL);
            for (size_t at : {size_t(i), stride_ + i}) {
                const Places place = load<Places>(places_.data() + at);
                const V magnitude = load<V>(magnitudes() + at);
                store(magnitudes() + at,
                      select(place == ofK, simd::abs(newK), select(place == ofL, simd::abs(newL), magnitude)));
            }
        }
        rowK[k] = rowK[l] = rowL[k] = rowL[l] = 0;
        record(k);
        record(l);
    }

private:
    using V = simd::Vec<T>;
    using Places = simd::Mask<T>;
    static constexpr int line = 64 / sizeof(T);

    T* row(int i) { return elements_.data() + i * stride_; }
    // Those of the rows, then those of the columns.
    T* magnitudes() { return row(n_); }
    const T* magnitudes() const { return elements_.data() + n_ * stride_; }

    void fetch(int k) {
        T* const to = row(k);
        for (int i = 0, turned = k;; i++) {
            std::swap(latest_[i], turned);
            if (turned == k) break;
            to[turned] = row(turned)[k];
        }
    }
    void record(int k) {
        const auto note = [&](size_t at, int place) {
            places_[at] = place;
            magnitudes()[at] = std::abs(row(k)[place]);
        };
        if (k < n_ - 1) note(k, largestOf(row(k), k + 1, n_));
        if (k > 0) note(stride_ + k, largestOf(row(k), 0, k));
    }

    int n_;
    size_t stride_;
    AutoBuffer<T> elements_;
    AutoBuffer<typename Places::Lane> places_;
    AutoBuffer<int> latest_;  // the rows, that which was turned last first
};

template <class T, class Elements>
void diagonalize(Elements elements, T* W, T* V, size_t vstride, int n, T limit) {
    for (int64 left = 30 * int64(n) * n; left > 0; left--) {
        const Pivot pivot = elements.largest();
        const auto [k, l] = pivot;
        const T p = elements.at(pivot);
        if (std::abs(p) <= limit) break;
        const T y = (W[l] - W[k]) * T(0.5);
        T t = std::abs(y) + hypotenuse(p, y), s = hypotenuse(p, t);
        const T c = t / s;
        s = p / s;
        t = (p / t) * p;
        if (y < 0) {
            s = -s;
            t = -t;
        }
        W[k] -= t;
        W[l] += t;
        const Rotation<T> rotation = {c, s};
        elements.rotate(pivot, rotation);
        if (V) {
            T *const v = V + k * vstride, *const u = V + l * vstride;
            for (int i = 0; i < n; i++) rotation(v[i], u[i]);
        }
    }
}

}  // namespace

template <class T>
bool JacobiImpl_(T* A, size_t astep, T* W, T* V, size_t vstep, int n, uchar*) {
    astep /= sizeof(T);
    vstep /= sizeof(T);
    for (int i = 0; V && i < n; i++) {
        std::fill_n(V + i * vstep, n, T(0));
        V[i * vstep + i] = 1;
    }
    for (int i = 0; i < n; i++) W[i] = A[i * astep + i];
    T largest = 0;
    for (int i = 0; i < n; i++) {
        const T* const row = A + i * astep;
        for (int j = i; j < n; j++) largest = std::max(largest, std::abs(row[j]));
        if (std::none_of(row + i, row + n, [](T v) { return std::isnan(v); })) continue;
        // The search for the largest passes it over, but all results depend on it.
        std::fill_n(W, n, std::numeric_limits<T>::quiet_NaN());
        for (int k = 0; V && k < n; k++) std::fill_n(V + k * vstep, n, W[0]);
        return true;
    }
    // What may stay beside the diagonal: a small matrix has small elements there.
    const T limit = std::numeric_limits<T>::epsilon() * std::min(largest, T(1));
    int places[2 * Triangle<T>::most];
    if (n > Triangle<T>::most)
        diagonalize(FullRows<T>(A, astep, n), W, V, vstep, n, limit);
    else if (n > 1)
        diagonalize(Triangle<T>(A, astep, n, places), W, V, vstep, n, limit);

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
void decompose(const Mat& src, Mat& values, const Mat& vectors) {
    const int n = src.rows;
    AutoBuffer<T> a(size_t(n) * n + n);
    for (int i = 0; i < n; i++) std::copy_n(src.ptr<T>(i), n, a.data() + size_t(i) * n);
    T* const w = a.data() + size_t(n) * n;
    JacobiImpl_(a.data(), n * sizeof(T), w, const_cast<T*>(vectors.ptr<T>()), vectors.data ? size_t(vectors.step) : 0,
                n);
    for (int i = 0; i < n; i++) values.at<T>(i, 0) = w[i];
}

}  // namespace

bool eigen(InputArray _src, OutputArray _values, OutputArray vectors) {
    Mat src = _src.getMat();
    const int type = src.type();
    KX_Assert(src.rows == src.cols);
    KX_Assert(type == KX_32F || type == KX_64F);
    KX_Assert(src.dims <= 2);
    Mat values = createOutput(_values, src.rows, 1, type, {&src});
    const Mat v = vectors.needed() ? createOutput(vectors, src.rows, src.rows, type, {&src}) : Mat();
    type == KX_32F ? decompose<float>(src, values, v) : decompose<double>(src, values, v);
    return true;
}

}  // namespace kx
