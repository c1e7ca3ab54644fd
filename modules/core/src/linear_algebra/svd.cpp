// The singular value decomposition by one-sided rotations.
//
// The columns of the matrix, held as rows, are rotated against each other until all are orthogonal. Their lengths are
// the singular values, their directions the left vectors, and all rotations together the right ones.
#include <limits>
#include <vector>

#include "core/src/arrays/outputs.hpp"
#include "core/src/linear_algebra/jacobi.hpp"
#include "core/src/numbers/simd.hpp"
#include "kestrix2/core/linear_algebra.hpp"
#include "kestrix2/core/matrix_operations.hpp"
#include "kestrix2/core/memory.hpp"
#include "kestrix2/core/rng.hpp"

namespace kx {

namespace {

using namespace simd;

double sumOfLanes(f64x4 v) { return (v[0] + v[1]) + (v[2] + v[3]); }

// The scalar product in double precision, in a fixed order.
template <class T>
double dot(const T* a, const T* b, int n) {
    f64x4 sum[4] = {};
    int i = 0;
    for (; i <= n - 16; i += 16)
        unrolled<4>([&](auto k) { sum[k] = fma(loadAs<f64x4>(a + i + 4 * k), loadAs<f64x4>(b + i + 4 * k), sum[k]); });
    double rest = 0;
    for (; i < n; i++) rest += double(a[i]) * b[i];
    return sumOfLanes((sum[0] + sum[1]) + (sum[2] + sum[3])) + rest;
}

// Turns two rows and returns the squares of their new lengths.
template <class T>
void rotate(T* a, T* b, int n, T c, T s, double& aa, double& bb) {
    using V = simd::Vec<T>;
    const V cs = splat<V>(c), ss = splat<V>(s);
    f64x4 sumA[2] = {}, sumB[2] = {};
    int i = 0;
    for (; i <= n - 8; i += 8) {
        T turned[2][8];
        unrolled<8 / V::lanes>([&](auto k) {
            const V x = load<V>(a + i + k * V::lanes), y = load<V>(b + i + k * V::lanes);
            const V t0 = cs * x + ss * y, t1 = cs * y - ss * x;
            store(a + i + k * V::lanes, t0);
            store(b + i + k * V::lanes, t1);
            store(turned[0] + k * V::lanes, t0);
            store(turned[1] + k * V::lanes, t1);
        });
        unrolled<2>([&](auto k) {
            const f64x4 p = loadAs<f64x4>(turned[0] + 4 * k), q = loadAs<f64x4>(turned[1] + 4 * k);
            sumA[k] = fma(p, p, sumA[k]);
            sumB[k] = fma(q, q, sumB[k]);
        });
    }
    aa = sumOfLanes(sumA[0] + sumA[1]);
    bb = sumOfLanes(sumB[0] + sumB[1]);
    for (; i < n; i++) {
        const T t0 = c * a[i] + s * b[i], t1 = c * b[i] - s * a[i];
        a[i] = t0;
        b[i] = t1;
        aa += double(t0) * t0;
        bb += double(t1) * t1;
    }
}

// Makes a row that is orthogonal to all rows before it, from random signs. Returns its length.
template <class T>
double completeRow(T* const* rows, int i, int m, double minval, T eps, RNG& rng) {
    T* const row = rows[i];
    const T val0 = static_cast<T>(1. / m);
    double length = 0;
    for (int attempt = 0; attempt < 100 && length <= minval; attempt++) {
        for (int k = 0; k < m; k++) row[k] = rng.next() & 256 ? val0 : -val0;
        for (int pass = 0; pass < 2; pass++) {
            T left = 1;  // of the row, which may lie among the others and shrink little by little
            for (int j = 0; j < i; j++) {
                double d = 0;
                for (int k = 0; k < m; k++) d += row[k] * rows[j][k];
                T asum = 0;
                for (int k = 0; k < m; k++) {
                    row[k] = static_cast<T>(row[k] - d * rows[j][k]);
                    asum += std::abs(row[k]);
                }
                left *= asum;
                const T scale = left > eps * 100 ? 1 / asum : 0;
                for (int k = 0; k < m; k++) row[k] *= scale;
            }
        }
        length = std::sqrt(dot(row, row, m));
    }
    return length;
}

}  // namespace

template <class T>
void JacobiSVDImpl_(T* At, size_t astep, T* W, T* Vt, size_t vstep, int m, int n, int n1, double minval, T eps) {
    const int count = Vt ? std::max(n, n1) : n;
    AutoBuffer<T*, 64> pointers(count);
    T** const rows = pointers.data();
    for (int i = 0; i < count; i++) rows[i] = At + i * (astep / sizeof(T));
    vstep /= sizeof(T);
    AutoBuffer<double, 136> buffer(n);
    double* const lengths = buffer.data();  // squared until the sweeps are over
    for (int i = 0; i < n; i++) {
        lengths[i] = dot(rows[i], rows[i], m);
        if (!Vt) continue;
        std::fill_n(Vt + i * vstep, n, T(0));
        Vt[i * vstep + i] = 1;
    }

    bool rotated = true;
    for (int sweep = 0; rotated && sweep < std::max(m, 30); sweep++) {
        rotated = false;
        for (int i = 0; i < n - 1; i++)
            for (int j = i + 1; j < n; j++) {
                const double a = lengths[i], b = lengths[j];
                double p = dot(rows[i], rows[j], m);
                const double product = a * b;  // which may leave the range of doubles
                if (std::abs(p) <= eps * (std::isnormal(product) ? std::sqrt(product) : std::sqrt(a) * std::sqrt(b)))
                    continue;
                // Squares of what rounding leaves of a row may have few digits: larger, they still give a rotation.
                const double unit = a + b < 0x1p-900 ? 0x1p200 : 1;
                p *= 2 * unit;
                const double beta = (a - b) * unit, gamma = hypotenuse(p, beta);
                T c, s;
                if (beta < 0) {
                    s = static_cast<T>(std::sqrt((gamma - beta) * 0.5 / gamma));
                    c = static_cast<T>(p / (gamma * s * 2));
                } else {
                    c = static_cast<T>(std::sqrt((gamma + beta) / (gamma * 2)));
                    s = static_cast<T>(p / (gamma * c * 2));
                }
                rotate(rows[i], rows[j], m, c, s, lengths[i], lengths[j]);
                double ignored[2];
                if (Vt) rotate(Vt + i * vstep, Vt + j * vstep, n, c, s, ignored[0], ignored[1]);
                rotated |= !std::isnan(p);  // in one sweep NaN gets into every row, and stays
            }
    }

    for (int i = 0; i < n; i++) lengths[i] = std::sqrt(dot(rows[i], rows[i], m));
    for (int i = 0; i < n - 1; i++) {
        int j = i;
        for (int k = i + 1; k < n; k++)
            if (lengths[j] < lengths[k]) j = k;
        if (j == i) continue;
        std::swap(lengths[i], lengths[j]);
        if (!Vt) continue;
        std::swap_ranges(rows[i], rows[i] + m, rows[j]);
        std::swap_ranges(Vt + i * vstep, Vt + i * vstep + n, Vt + j * vstep);
    }
    for (int i = 0; i < n; i++) W[i] = static_cast<T>(lengths[i]);
    if (!Vt) return;

    RNG rng(0x12345678);
    for (int i = 0; i < n1; i++) {
        double length = i < n ? lengths[i] : 0;
        // A row beside one that is longer by more than the range of T can't be turned away from it: it is nothing, too.
        if (length <= minval || length < minval * lengths[0]) length = completeRow(rows, i, m, minval, eps, rng);
        const T scale = static_cast<T>(length > minval ? 1 / length : 0.);
        for (int k = 0; k < m; k++) rows[i][k] *= scale;
    }
}
template void JacobiSVDImpl_(float*, size_t, float*, float*, size_t, int, int, int, double, float);
template void JacobiSVDImpl_(double*, size_t, double*, double*, size_t, int, int, int, double, double);

namespace hal {

void SVD32f(float* At, size_t astep, float* W, float*, size_t, float* Vt, size_t vstep, int m, int n, int flags) {
    JacobiSVDImpl_(At, astep, W, Vt, vstep, m, n, flags < 0 ? n : flags);
}
void SVD64f(double* At, size_t astep, double* W, double*, size_t, double* Vt, size_t vstep, int m, int n, int flags) {
    JacobiSVDImpl_(At, astep, W, Vt, vstep, m, n, flags < 0 ? n : flags);
}

}  // namespace hal

namespace {

void _SVDcompute(InputArray _src, OutputArray _w, OutputArray _u, OutputArray _vt, int flags) {
    const Mat src = _src.getMat();
    const int type = src.type();
    KX_Assert(type == KX_32F || type == KX_64F);
    KX_Assert(src.dims <= 2);
    const bool vectors = !(flags & SVD_VALUES_ONLY) && (_u.needed() || _vt.needed());

    // The longer side of the matrix becomes that of the rows which are rotated. To complete them takes long.
    const bool wide = src.rows < src.cols;
    const bool full = vectors && flags & SVD_FULL_VECTORS && (wide ? _vt : _u).needed();
    const int m = std::max(src.rows, src.cols), n = std::min(src.rows, src.cols), count = full ? m : n;
    Mat u(count, m, type, Scalar()), w(n, 1, type), vt;
    if (vectors) vt.create(n, n, type);
    if (n > 0) {
        wide ? src.copyTo(u.rowRange(0, n)) : transpose(src, u.rowRange(0, n));
        if (type == KX_32F)
            JacobiSVDImpl_(u.ptr<float>(), u.step, w.ptr<float>(), vt.ptr<float>(), vt.step, m, n, count);
        else
            JacobiSVDImpl_(u.ptr<double>(), u.step, w.ptr<double>(), vt.ptr<double>(), vt.step, m, n, count);
    }
    const Mat values = createOutput(_w, n, 1, type, {});
    if (n > 0) w.copyTo(values);
    if (!vectors) {
        _u.release();
        return _vt.release();
    }
    if (_u.needed()) transpose(wide ? vt : u, _u);
    if (_vt.needed()) (wide ? u : vt).copyTo(_vt);
}

}  // namespace

SVD& SVD::operator()(InputArray src, int flags) {
    _SVDcompute(src, w, u, vt, flags);
    return *this;
}
void SVD::compute(InputArray src, OutputArray w, OutputArray u, OutputArray vt, int flags) {
    _SVDcompute(src, w, u, vt, flags);
}
void SVD::compute(InputArray src, OutputArray w, int flags) { _SVDcompute(src, w, noArray(), noArray(), flags); }
void SVDecomp(InputArray src, OutputArray w, OutputArray u, OutputArray vt, int flags) {
    _SVDcompute(src, w, u, vt, flags);
}

// ---- Systems ----

// Up to which size each of n singular values is nothing. That follows the columns of the matrix, or its rows where
// there are fewer: rounding moves each by a share of its length, and values by what lies along their vectors.
template <class T>
void findLimits(int n, const T* w, size_t wstride, const Vectors<T>& vectors, double* limits) {
    const double coarse = coarseLimit(n, w, wstride);
    std::fill_n(limits, n, coarse);
    int clear = 0;
    while (clear < n && std::abs(w[clear * wstride]) > coarse) clear++;
    if (clear == n) return;

    std::vector<double> lengths(n);
    for (int i = 0; i < n; i++)
        for (int j = 0; j < n; j++) {
            const double part = double(w[i * wstride]) * vectors.at(i, j);
            lengths[j] += part * part;
        }
    // More rotations round more. Doubles, which have digits to spare, often bring the rounding of earlier steps.
    const double share = (sizeof(T) == 8 ? 100 : std::max(2., std::sqrt(n) / 2)) * std::numeric_limits<T>::epsilon();
    for (double& length : lengths) {
        length = std::sqrt(length);
        // So short a column may be all rounding, as of a constant less its mean: there the limit stays coarse. Ones,
        // or weights, may stand beside powers.
        if (sizeof(T) == 8 && length < 0x1p-10) length = std::max(length, coarse / share);
    }
    for (int i = 0; i < n; i++) {
        double along = 0;
        for (int j = 0; j < n; j++) along += std::abs(vectors.at(i, j)) * lengths[j];
        limits[i] = std::min(coarse, share * along);
    }
}

template <class T>
void backSubstKernel(int m, int n, const T* w, size_t wstride, const Vectors<T>& u, const T* v, size_t vstride,
                     const T* b, size_t bstride, int nb, T* x, size_t xstride) {
    const int nm = std::min(m, n);
    if (!b) nb = m;
    AutoBuffer<double, 64> limits(nm);
    findLimits(nm, w, wstride, m < n ? u : Vectors<T>{v, vstride, 1}, limits.data());
    for (int j = 0; j < n; j++) std::fill_n(x + j * xstride, nb, T(0));

    AutoBuffer<double, 128> buffer(nb);
    double* const along = buffer.data();  // how far each right-hand side goes along a vector
    for (int i = 0; i < nm; i++) {
        double wi = w[i * wstride];
        if (std::abs(wi) <= limits[i]) continue;
        wi = 1 / wi;
        if (b) {
            std::fill_n(along, nb, 0.0);
            for (int j = 0; j < m; j++)
                for (int k = 0; k < nb; k++) along[k] += u.at(i, j) * b[j * bstride + k];
            for (int k = 0; k < nb; k++) along[k] *= wi;
        } else {
            for (int k = 0; k < nb; k++) along[k] = u.at(i, k) * wi;
        }
        for (int j = 0; j < n; j++)
            for (int k = 0; k < nb; k++)
                x[j * xstride + k] = static_cast<T>(x[j * xstride + k] + v[i * vstride + j] * along[k]);
    }
}
template void backSubstKernel(int, int, const float*, size_t, const Vectors<float>&, const float*, size_t, const float*,
                              size_t, int, float*, size_t);
template void backSubstKernel(int, int, const double*, size_t, const Vectors<double>&, const double*, size_t,
                              const double*, size_t, int, double*, size_t);

void SVD::backSubst(InputArray _w, InputArray _u, InputArray _vt, InputArray _rhs, OutputArray _dst) {
    Mat w = _w.getMat(), u = _u.getMat(), vt = _vt.getMat(), rhs = _rhs.getMat();
    const int type = w.type(), m = u.rows, n = vt.cols, nb = rhs.data ? rhs.cols : m, nm = std::min(m, n);
    KX_Assert(w.type() == u.type() && u.type() == vt.type() && u.data && vt.data && w.data);
    KX_Assert(u.cols >= nm && vt.rows >= nm &&
              (w.size() == Size(nm, 1) || w.size() == Size(1, nm) || w.size() == Size(vt.rows, u.cols)));
    KX_Assert(rhs.data == 0 || (rhs.type() == type && rhs.rows == m));
    KX_Require(type == KX_32F || type == KX_64F, Error::UnsupportedFormat, "");
    const Mat dst = createOutput(_dst, n, nb, type, {&w, &u, &vt, &rhs});

    // The values lie in a row, a column or on a diagonal.
    const size_t wstep = w.rows == 1 ? w.elemSize() : w.cols == 1 ? size_t(w.step) : w.step + w.elemSize();
    const auto solve = [&]<class T>(T) {
        const auto stride = [](const Mat& a) { return a.step[0] / sizeof(T); };
        backSubstKernel<T>(m, n, w.ptr<T>(), wstep / sizeof(T), {u.ptr<T>(), 1, stride(u)}, vt.ptr<T>(), stride(vt),
                           rhs.ptr<T>(), rhs.data ? stride(rhs) : 0, nb, const_cast<T*>(dst.ptr<T>()), stride(dst));
    };
    type == KX_32F ? solve(0.f) : solve(0.);
}
void SVD::backSubst(InputArray rhs, OutputArray dst) const { backSubst(w, u, vt, rhs, dst); }
void SVBackSubst(InputArray w, InputArray u, InputArray vt, InputArray rhs, OutputArray dst) {
    SVD::backSubst(w, u, vt, rhs, dst);
}

}  // namespace kx
