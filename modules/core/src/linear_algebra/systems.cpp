// Determinants, inverses and systems of linear equations: closed formulas up to order 3, which count a matrix as
// singular only if its determinant is 0, and decompositions beyond.
#include <cfloat>
#include <limits>
#include <vector>

#include "core/src/arrays/outputs.hpp"
#include "core/src/linear_algebra/jacobi.hpp"
#include "core/src/linear_algebra/lu.hpp"
#include "core/src/numbers/short_rows.hpp"
#include "kestrix2/core/check.hpp"
#include "kestrix2/core/linear_algebra.hpp"
#include "kestrix2/core/mathfuncs.hpp"
#include "kestrix2/core/matrix_operations.hpp"
#include "kestrix2/core/memory.hpp"
#include "kestrix2/core/norm.hpp"

namespace kx {

namespace {

using Column = double[3];

double determinantOf(int n, const Column& a, const Column& b, const Column& c) {
    if (n == 1) return a[0];
    if (n == 2) return a[0] * b[1] - b[0] * a[1];
    return a[0] * (b[1] * c[2] - c[1] * b[2]) - b[0] * (a[1] * c[2] - c[1] * a[2]) + c[0] * (a[1] * b[2] - b[1] * a[2]);
}

struct Small {
    template <class T>
    explicit Small(const T* data, size_t step, int n_) : n(n_) {
        for (int i = 0; i < n; i++)
            for (int j = 0; j < n; j++) columns[j][i] = data[i * (step / sizeof(T)) + j];
    }
    double determinant() const { return determinantOf(n, columns[0], columns[1], columns[2]); }
    // Element (i, j) of the adjugate of a 3 x 3 matrix.
    double adjugate(int i, int j) const {
        const Column &a = columns[(i + 1) % 3], &b = columns[(i + 2) % 3];
        return a[(j + 1) % 3] * b[(j + 2) % 3] - b[(j + 1) % 3] * a[(j + 2) % 3];
    }

    int n;
    Column columns[3];
};

template <class T>
bool invertSmall(const Mat& src, Mat& dst) {
    const int n = src.rows;
    const Small a(src.ptr<T>(), src.step, n);
    const double d = a.determinant();
    if (d == 0) return false;
    T* const out = dst.ptr<T>();
    const size_t next = dst.step[0] / sizeof(T);
    const double r = n == 2 ? static_cast<T>(1 / d) : 1 / d;
    if (n == 1) {
        out[0] = static_cast<T>(r);
    } else if (n == 2) {
        out[0] = static_cast<T>(a.columns[1][1] * r);
        out[1] = static_cast<T>(-a.columns[1][0] * r);
        out[next] = static_cast<T>(-a.columns[0][1] * r);
        out[next + 1] = static_cast<T>(a.columns[0][0] * r);
    } else {
        for (int i = 0; i < 3; i++)
            for (int j = 0; j < 3; j++) out[i * next + j] = static_cast<T>(a.adjugate(i, j) * r);
    }
    return true;
}

template <class T>
bool solveSmall(const Mat& src, const Mat& rhs, Mat& dst) {
    const int n = src.rows;
    const Small a(src.ptr<T>(), src.step, n);
    const double d = a.determinant();
    if (d == 0) return false;
    Column b;
    for (int i = 0; i < n; i++) b[i] = rhs.at<T>(i, 0);
    if (n == 1) {
        dst.at<T>(0, 0) = static_cast<T>(b[0] / d);
        return true;
    }
    const auto& [x, y, z] = a.columns;
    const double numerators[] = {determinantOf(n, b, y, z), determinantOf(n, x, b, z), determinantOf(n, x, y, b)};
    for (int i = 0; i < n; i++) dst.at<T>(i, 0) = static_cast<T>(1 / d * numerators[i]);
    return true;
}

void copyRows(const Mat& from, const Mat& to) {
    kx::copyRows(from.data, from.step[0], to.data, to.step[0], from.cols * from.elemSize(), from.rows);
}

// A copy in `room`, if that is large enough.
Mat copied(const Mat& m, AutoBuffer<double>& room) {
    const Mat copy = m.total() <= room.size() ? Mat(m.rows, m.cols, m.type(), room.data()) : Mat(m.size(), m.type());
    copyRows(m, copy);
    return copy;
}

// In place: `b` becomes the solution. 0 if there is none, with LU else the sign of the row permutation.
template <class T>
int decompose(Mat& a, Mat& b, int method) {
    T *const A = a.ptr<T>(), *const B = b.ptr<T>();
    if (method == DECOMP_LU) return hal::LU(A, a.step, a.rows, B, b.step, b.cols);
    if (method == DECOMP_CHOLESKY) return hal::Cholesky(A, a.step, a.rows, B, b.step, b.cols);
    if constexpr (sizeof(T) == 4)
        return hal::QR32f(A, a.step, a.rows, a.cols, b.cols, B, b.step, nullptr);
    else
        return hal::QR64f(A, a.step, a.rows, a.cols, b.cols, B, b.step, nullptr);
}
int decompose(Mat& a, Mat& b, int method) {
    return a.depth() == KX_32F ? decompose<float>(a, b, method) : decompose<double>(a, b, method);
}

// Small and mixed units make small pivots, too. Where these pass for zeros, rows and columns are brought to the size
// of 1, by powers of two, and it is tried once more.
struct Scales {
    // False if a row or column has no size, or if they lie so far apart that the small ones are but rounding.
    template <class T>
    bool find(const Mat& a, int method) {
        bool found = checkRange(a);
        const auto toOne = [&](double size) {
            found = found && size >= std::numeric_limits<T>::min();
            return found ? std::ldexp(1, -std::ilogb(size)) : 1;
        };
        rows.assign(method == DECOMP_QR ? 0 : a.rows, 1);
        cols.assign(a.cols, 1);
        if (method == DECOMP_CHOLESKY) {  // both sides alike
            for (int i = 0; i < a.rows; i++) {
                const double scale = toOne(a.at<T>(i, i));
                rows[i] = cols[i] = std::ldexp(1, (std::ilogb(scale) - 1) >> 1);
            }
        } else {
            for (int i = 0; i < a.rows && method == DECOMP_LU; i++) {
                double size = 0;
                for (int j = 0; j < a.cols; j++) size = std::max<double>(size, std::abs(a.at<T>(i, j)));
                rows[i] = toOne(size);
            }
            for (int j = 0; j < a.cols; j++) {
                double size = 0;
                for (int i = 0; i < a.rows; i++) size = std::max(size, std::abs(a.at<T>(i, j) * ofRow(i)));
                cols[j] = toOne(size);
            }
        }
        double least = DBL_MAX, most = 0;
        for (int i = 0; i < a.cols; i++) {
            least = std::min(least, ofRow(i) * cols[i]);
            most = std::max(most, ofRow(i) * cols[i]);
        }
        // Rounding is squared in a covariance, but not in the samples of a tall matrix. There a column is taken for
        // rounding only below 2^-20: ones, or weights, may stand beside fourth powers.
        const bool isTall = a.rows > a.cols, isFloat = sizeof(T) == 4;
        const double farthest = isTall ? (isFloat ? 0x1p18 : 0x1p45) : (isFloat ? 0x1p36 : 0x1p52);
        return found && most <= std::max(least * farthest, isTall ? 0x1p20 : 0.) &&
               most <= 1. / std::numeric_limits<T>::min();
    }

    double ofRow(int i) const { return rows.empty() ? 1 : rows[i]; }

    std::vector<double> rows, cols;  // reflections scale columns alone
};

template <class T>
int decomposeScaled(Mat& a, Mat& b, int method, Scales& scales) {
    const int n = a.cols;
    if (!scales.find<T>(a, method)) return 0;
    for (int i = 0; i < a.rows; i++) {
        const double scale = scales.ofRow(i);
        for (int j = 0; j < n; j++) a.at<T>(i, j) = static_cast<T>(a.at<T>(i, j) * scale * scales.cols[j]);
        for (int j = 0; j < b.cols; j++) b.at<T>(i, j) = static_cast<T>(b.at<T>(i, j) * scale);
    }
    const int result = decompose<T>(a, b, method);
    for (int i = 0; i < n; i++) {
        const double pivot = std::abs(a.at<T>(i, i)), size = method == DECOMP_CHOLESKY ? pivot * pivot : pivot;
        if (!(size >= n * smallestPivot<T>)) return 0;  // scaled noise is larger, too
        for (int j = 0; j < b.cols; j++) b.at<T>(i, j) = static_cast<T>(b.at<T>(i, j) * scales.cols[i]);
    }
    return result;
}
int decomposeScaled(Mat& a, Mat& b, int method, Scales& scales) {
    return a.depth() == KX_32F ? decomposeScaled<float>(a, b, method, scales)
                               : decomposeScaled<double>(a, b, method, scales);
}

// The smallest over the largest of some values, whatever their signs.
template <class T>
double ratio(const Mat& w) {
    const auto [smallest, largest] =
        std::minmax_element(w.ptr<T>(), w.ptr<T>() + w.rows, [](T a, T b) { return std::abs(a) < std::abs(b); });
    return std::abs(*largest) > 0 ? std::abs(*smallest / *largest) : 0;
}

// Whether some eigenvalues are so small that only singular values, which are more exact, tell them from 0. Those of
// normal equations are squares, which have lost half of their digits long before, and may be 0 by rounding.
template <class T>
bool areCoarse(const T* w, int n, bool squared = false) {
    const double limit = coarseLimit(n, w, 1) / (squared ? std::sqrt(std::numeric_limits<T>::epsilon()) : 1);
    return std::any_of(w, w + n, [=](T value) { return (squared || value != 0) && std::abs(value) <= limit; });
}

// What brings a matrix to the size of 1, if the squares of its elements are too far from that for what follows; else 1.
double factorFor(const Mat& a) {
    const double size = norm(a, NORM_INF), square = size * size;
    const bool isFloat = a.depth() == KX_32F;
    const double least = std::sqrt(isFloat ? FLT_EPSILON : DBL_EPSILON);
    if (!(size > 0 && size <= DBL_MAX) || (least <= square && square <= 0x1p90)) return 1;
    const int most = isFloat ? 126 : 1022;
    return std::ldexp(1, std::clamp(-std::ilogb(size), -most, most));
}

// Up to rounding, of a matrix that may be the sum of many products.
template <class T>
bool isSymmetric(const Mat& m) {
    constexpr double limit = sizeof(T) == 4 ? 1e-5 : 1e-10;
    for (int i = 0; i < m.rows; i++)
        for (int j = 0; j < i; j++) {
            const double a = m.at<T>(i, j), b = m.at<T>(j, i);
            if (a == b) continue;
            const double size = std::abs(a) + std::sqrt(std::abs(double(m.at<T>(i, i)) * m.at<T>(j, j)));
            if (std::abs(a - b) > limit * size) return false;
        }
    return true;
}
bool isSymmetric(const Mat& m) { return m.depth() == KX_32F ? isSymmetric<float>(m) : isSymmetric<double>(m); }

}  // namespace

double determinant(InputArray _mat) {
    const Mat mat = _mat.getMat();
    const int type = mat.type(), n = mat.rows;
    KX_Assert(!mat.empty());
    KX_Assert(mat.rows == mat.cols && (type == KX_32F || type == KX_64F));
    KX_Assert(mat.dims <= 2);
    if (n <= 3)
        return type == KX_32F ? Small(mat.ptr<float>(), mat.step, n).determinant()
                              : Small(mat.ptr<double>(), mat.step, n).determinant();
    AutoBuffer<double> room;
    Mat a = copied(mat, room), none;
    Scales scales;
    double result = decompose(a, none, DECOMP_LU);
    const bool isScaled = result == 0;
    if (isScaled) {
        copyRows(mat, a);
        result = decomposeScaled(a, none, DECOMP_LU, scales);
    }
    for (int i = 0; i < n && result != 0; i++) {
        result *= type == KX_32F ? a.at<float>(i, i) : a.at<double>(i, i);
        if (isScaled) result /= scales.rows[i] * scales.cols[i];
    }
    return result;
}

double invert(InputArray _src, OutputArray _dst, int method) {
    Mat src = _src.getMat();
    const int type = src.type(), n = src.rows;
    KX_Assert(type == KX_32F || type == KX_64F);
    KX_Assert(src.dims <= 2);
    if (method == DECOMP_SVD || method == DECOMP_EIG) {
        Mat w, u, vt;
        if (method == DECOMP_SVD) {
            SVD::compute(src, w, u, vt);
        } else {
            KX_Check(src.rows == src.cols, "m == n");
            eigen(src, w, vt);
            if (type == KX_32F ? areCoarse(w.ptr<float>(), n) : areCoarse(w.ptr<double>(), n)) {
                completeSymm(src = src.clone());
                return invert(src, _dst, DECOMP_SVD);
            }
            transpose(vt, u);
        }
        if (w.empty()) {
            createOutput(_dst, src.cols, src.rows, type, {});
            return 0;
        }
        SVD::backSubst(w, u, vt, Mat(), _dst);
        return type == KX_32F ? ratio<float>(w) : ratio<double>(w);
    }
    KX_Check(src.rows == src.cols, "m == n");
    KX_Assert(method == DECOMP_LU || method == DECOMP_CHOLESKY);

    bool regular = false;
    if (n <= 3) {
        Mat dst = createOutput(_dst, src, type, {&src});
        if (n == 0) return 0;
        regular = type == KX_32F ? invertSmall<float>(src, dst) : invertSmall<double>(src, dst);
        if (!regular) dst = Scalar();
        return regular;
    }
    AutoBuffer<double> room, spare;
    Mat dst = createOutput(_dst, src, type, {&src}), a = copied(src, room);
    if (overlaps(dst, src)) src = copied(src, spare);
    setIdentity(dst);
    if (decompose(a, dst, method)) return 1;
    copyRows(src, a);
    setIdentity(dst);
    Scales scales;
    regular = decomposeScaled(a, dst, method, scales);
    if (!regular) dst = Scalar();
    return regular;
}

namespace {

enum class Kind { Any, Symmetric, Squared };

// By the singular vectors of a matrix given transposed, or by the eigenvectors of a symmetric one, unless its
// eigenvalues are too coarse.
template <class T>
bool solveByVectors(Mat& a, const Mat& rhs, Mat& x, Kind kind) {
    const int n = a.rows, m = a.cols, nb = rhs.cols;
    const size_t next = a.step[0] / sizeof(T);
    AutoBuffer<T> v(size_t(n) * n + n);
    T* const w = v.data() + size_t(n) * n;
    Vectors<T> left = {v.data(), size_t(n), 1};
    if (kind == Kind::Any) {
        JacobiSVDImpl_(a.ptr<T>(), a.step, w, v.data(), n * sizeof(T), m, n, n);
        left = {a.ptr<T>(), next, 1};
    } else {
        JacobiImpl_(a.ptr<T>(), a.step, w, v.data(), n * sizeof(T), n);
        if (areCoarse(w, n, kind == Kind::Squared)) return false;
    }
    backSubstKernel<T>(m, n, w, 1, left, v.data(), n, rhs.ptr<T>(), rhs.step[0] / sizeof(T), nb, x.ptr<T>(),
                       x.step[0] / sizeof(T));
    return true;
}
bool solveByVectors(Mat& a, const Mat& rhs, Mat& x, Kind kind) {
    return a.depth() == KX_32F ? solveByVectors<float>(a, rhs, x, kind) : solveByVectors<double>(a, rhs, x, kind);
}

// The least squares of a tall system of doubles, by reflections. False if its columns depend on each other, as far as
// numbers of the type of x can tell.
bool solveTall(const Mat& src, const Mat& rhs, Mat& x) {
    const int m = src.rows, n = src.cols;
    Mat a = src.clone(), b = rhs.clone();
    Scales scales;
    if (!decomposeScaled(a, b, DECOMP_QR, scales)) return false;
    const double least =
        std::max(n * (x.depth() == KX_32F ? smallestPivot<float> : smallestPivot<double>), m * DBL_EPSILON);
    for (int i = 0; i < n; i++)  // what the columns before it have left of each
        if (std::abs(a.at<double>(i, i)) < least * norm(a.col(i).rowRange(0, i + 1))) return false;
    b.rowRange(0, n).convertTo(x, x.type());
    return true;
}

// The least squares of a tall system by its normal equations, a' * a * x = a' * b. Squares cost half of the digits:
// where too few are left, the system itself is solved.
bool solveNormal(Mat a, Mat b, Mat& x, int method) {
    const bool byVectors = method == DECOMP_SVD || method == DECOMP_EIG;
    if (!byVectors && a.depth() == KX_32F) {
        a.convertTo(a, KX_64F);
        b.convertTo(b, KX_64F);
    }
    if (method == DECOMP_QR && solveTall(a, b, x)) return true;

    const double factor = factorFor(a);
    Mat scaled, squares, products;
    factor == 1 ? void(scaled = a) : a.convertTo(scaled, a.type(), factor);
    mulTransposed(scaled, squares, true);
    gemm(scaled, b, 1, noArray(), 0, products, GEMM_1_T);
    if (byVectors) {
        if (!solveByVectors(squares, products, x, Kind::Squared)) {
            // The factor is needed only at the ends of the range. Without it ones stay ones, which are no rounding.
            if (std::abs(std::ilogb(factor)) < 100) return solve(a, b, x, DECOMP_SVD);
            solve(scaled, b, x, DECOMP_SVD);
        }
        if (factor != 1) x.convertTo(x, x.type(), factor);
        return true;
    }
    if (!decompose(squares, products, method)) return method != DECOMP_QR && solveTall(a, b, x);
    products.convertTo(x, x.type(), factor);
    return true;
}

}  // namespace

bool solve(InputArray _src, InputArray _src2, OutputArray _dst, int method) {
    Mat src = _src.getMat(), rhs = _src2.getMat();
    const int type = src.type(), m = src.rows, n = src.cols, nb = rhs.cols;
    const bool normalWanted = method & DECOMP_NORMAL;
    KX_Check(type == rhs.type() && (type == KX_32F || type == KX_64F),
             "type == _src2.type() && (type == KX_32F || type == KX_64F)");
    method &= ~DECOMP_NORMAL;
    KX_CheckValue(method,
                  method == DECOMP_LU || method == DECOMP_SVD || method == DECOMP_EIG || method == DECOMP_CHOLESKY ||
                      method == DECOMP_QR,
                  "Unsupported method, see #DecompTypes");
    const bool byElimination = method == DECOMP_LU || method == DECOMP_CHOLESKY;
    KX_Check(!byElimination || normalWanted || m == n,
             "(method != DECOMP_LU && method != DECOMP_CHOLESKY) || is_normal || src.rows == src.cols");
    KX_Assert(src.dims <= 2 && rhs.dims <= 2);
    KX_Assert(src.rows == rhs.rows);
    KX_Require(m >= n, Error::BadArgument, "The function can not solve under-determined linear systems");
    KX_Check(method != DECOMP_EIG || normalWanted || m == n, "method != DECOMP_EIG || normal || m == n");

    Mat x = createOutput(_dst, n, nb, type, {&src, &rhs});
    if (x.empty()) return true;
    bool regular = true;
    if (normalWanted && m > n) {
        regular = solveNormal(src, rhs, x, method);
        if (!regular) x = Scalar();
        return regular;
    }
    if (byElimination && !normalWanted && n <= 3 && nb == 1) {
        regular = type == KX_32F ? solveSmall<float>(src, rhs, x) : solveSmall<double>(src, rhs, x);
        if (!regular) x = Scalar();
        return regular;
    }
    // A square system has the solution of its normal equations, with more digits. It needn't be symmetric.
    if (normalWanted && (method == DECOMP_CHOLESKY || method == DECOMP_EIG) && !isSymmetric(src))
        method = method == DECOMP_EIG ? DECOMP_SVD : DECOMP_LU;

    AutoBuffer<double> room;
    Mat a;
    if (method == DECOMP_SVD)
        transpose(src, a);
    else
        a = copied(src, room);
    if (method == DECOMP_SVD || method == DECOMP_EIG) {
        if (solveByVectors(a, rhs, x, method == DECOMP_SVD ? Kind::Any : Kind::Symmetric)) return true;
        completeSymm(src = src.clone());
        return solve(src, rhs, x, DECOMP_SVD);
    }
    // In place: the first rows of the right-hand side become the solution.
    Mat b = m == n ? x : Mat(m, nb, type);
    copyRows(rhs, b);
    regular = decompose(a, b, method);
    if (!regular) {
        copyRows(src, a);
        copyRows(rhs, b);
        if (normalWanted && method == DECOMP_CHOLESKY) method = DECOMP_LU;  // it needn't be definite
        Scales scales;
        regular = decomposeScaled(a, b, method, scales);
    }
    if (!regular)
        x = Scalar();
    else if (b.data != x.data)
        b.rowRange(0, n).copyTo(x);
    return regular;
}

}  // namespace kx
