// Determinants, inverses and systems of linear equations: closed formulas up to order 3, which count a matrix as
// singular only if its determinant is 0, and decompositions beyond.
#include <cfloat>
#include <cstring>

#include "core/src/arrays/outputs.hpp"
#include "core/src/linear_algebra/jacobi.hpp"
#include "kestrix2/core/check.hpp"
#include "kestrix2/core/linear_algebra.hpp"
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

// On the rows of arrays of either type.
int eliminate(Mat& a, Mat& b) {
    return a.depth() == KX_32F ? hal::LU32f(a.ptr<float>(), a.step, a.rows, b.ptr<float>(), b.step, b.cols)
                               : hal::LU64f(a.ptr<double>(), a.step, a.rows, b.ptr<double>(), b.step, b.cols);
}
bool eliminateDefinite(Mat& a, Mat& b) {
    return a.depth() == KX_32F ? hal::Cholesky32f(a.ptr<float>(), a.step, a.rows, b.ptr<float>(), b.step, b.cols)
                               : hal::Cholesky64f(a.ptr<double>(), a.step, a.rows, b.ptr<double>(), b.step, b.cols);
}
bool reflect(Mat& a, Mat& b) {
    return a.depth() == KX_32F
               ? hal::QR32f(a.ptr<float>(), a.step, a.rows, a.cols, b.cols, b.ptr<float>(), b.step, nullptr)
               : hal::QR64f(a.ptr<double>(), a.step, a.rows, a.cols, b.cols, b.ptr<double>(), b.step, nullptr);
}

// The smallest over the largest of some values, whatever their signs.
template <class T>
double ratio(const Mat& w) {
    const auto [smallest, largest] =
        std::minmax_element(w.ptr<T>(), w.ptr<T>() + w.rows, [](T a, T b) { return std::abs(a) < std::abs(b); });
    return std::abs(*largest) > 0 ? std::abs(*smallest / *largest) : 0;
}

// Whether some eigenvalues of 32F are so small that only singular values, which are more exact, tell them from 0.
template <class T>
bool areCoarse(const T* w, int n) {
    const double limit = sizeof(T) == 4 ? coarseLimit(n, w, 1) : 0;
    return std::any_of(w, w + n, [=](T value) { return value != 0 && std::abs(value) <= limit; });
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
    Mat a = mat.clone(), none;
    double result = eliminate(a, none);
    for (int i = 0; i < n && result != 0; i++) result *= type == KX_32F ? a.at<float>(i, i) : a.at<double>(i, i);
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
            if (type == KX_32F && areCoarse(w.ptr<float>(), n)) {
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
    Mat a = src.clone(), dst = createOutput(_dst, n, n, type, {});
    setIdentity(dst);
    regular = method == DECOMP_LU ? eliminate(a, dst) != 0 : eliminateDefinite(a, dst);
    if (!regular) dst = Scalar();
    return regular;
}

namespace {

// By the vectors of the matrix, given transposed, or if it is symmetric by those of itself, unless they are too coarse.
template <class T>
bool solveByVectors(Mat& a, const Mat& rhs, Mat& x, bool symmetric) {
    const int n = a.rows, m = a.cols, nb = rhs.cols;
    const size_t next = a.step[0] / sizeof(T);
    AutoBuffer<T> v(size_t(n) * n + n);
    T* const w = v.data() + size_t(n) * n;
    Vectors<T> left = {v.data(), size_t(n), 1};
    if (symmetric) {
        AutoBuffer<uchar> buffer(8 * size_t(n) + 3);
        JacobiImpl_(a.ptr<T>(), a.step, w, v.data(), n * sizeof(T), n, buffer.data());
        if (areCoarse(w, n)) return false;
    } else {
        JacobiSVDImpl_(a.ptr<T>(), a.step, w, v.data(), n * sizeof(T), m, n, n, smallestLength<T>, orthogonal<T>);
        left = {a.ptr<T>(), next, 1};
    }
    backSubstKernel<T>(m, n, w, 1, left, v.data(), n, rhs.ptr<T>(), rhs.step[0] / sizeof(T), nb, x.ptr<T>(),
                       x.step[0] / sizeof(T));
    return true;
}

}  // namespace

bool solve(InputArray _src, InputArray _src2, OutputArray _dst, int method) {
    Mat src = _src.getMat(), rhs = _src2.getMat();
    const int type = src.type();
    const bool is_normal = method & DECOMP_NORMAL;
    KX_Check(type == rhs.type() && (type == KX_32F || type == KX_64F),
             "type == _src2.type() && (type == KX_32F || type == KX_64F)");
    method &= ~DECOMP_NORMAL;
    KX_CheckValue(method,
                  method == DECOMP_LU || method == DECOMP_SVD || method == DECOMP_EIG || method == DECOMP_CHOLESKY ||
                      method == DECOMP_QR,
                  "Unsupported method, see #DecompTypes");
    KX_Assert((method != DECOMP_LU && method != DECOMP_CHOLESKY) || is_normal || src.rows == src.cols);
    KX_Assert(src.dims <= 2 && rhs.dims <= 2);
    KX_Assert(src.rows == rhs.rows);
    const int m = src.rows, n = src.cols, nb = rhs.cols;
    const bool byElimination = method == DECOMP_LU || method == DECOMP_CHOLESKY;
    const bool normal = is_normal && m != n;
    KX_Require(m >= n, Error::BadArgument, "The function can not solve under-determined linear systems");
    KX_Assert(method != DECOMP_EIG || normal || m == n);

    Mat x = createOutput(_dst, n, nb, type, {&src, &rhs});
    if (x.empty()) return true;
    bool regular = true;
    if (byElimination && !is_normal && n <= 3 && nb == 1) {
        regular = type == KX_32F ? solveSmall<float>(src, rhs, x) : solveSmall<double>(src, rhs, x);
        if (!regular) x = Scalar();
        return regular;
    }

    const double factor = normal ? factorFor(src) : 1;
    if (factor != 1) {
        Mat scaled;
        src.convertTo(scaled, type, factor);
        regular = solve(scaled, rhs, x, method | (is_normal ? DECOMP_NORMAL : 0));
        x.convertTo(x, type, factor);
        return regular;
    }

    const auto copyRows = [](const Mat& from, const Mat& to) {
        for (int y = 0; y < from.rows; y++)
            std::memcpy(to.data + y * to.step[0], from.ptr(y), from.cols * from.elemSize());
    };
    AutoBuffer<double> room;
    const Mat given = rhs;
    Mat a;
    if (normal) {
        mulTransposed(src, a, true);
        Mat product;
        gemm(src, rhs, 1, noArray(), 0, product, GEMM_1_T);
        rhs = product;
    } else if (method == DECOMP_SVD) {
        transpose(src, a);
    } else {
        a = src.total() <= room.size() ? Mat(m, n, type, room.data()) : Mat(m, n, type);
        copyRows(src, a);
    }
    if (method == DECOMP_SVD || method == DECOMP_EIG) {
        const bool symmetric = normal || method == DECOMP_EIG;
        const auto solveIt = type == KX_32F ? solveByVectors<float> : solveByVectors<double>;
        if (solveIt(a, rhs, x, symmetric)) return true;
        if (!normal) completeSymm(src = src.clone());
        return solve(src, given, x, DECOMP_SVD);
    }
    // In place: the first rows of the right-hand side become the solution.
    Mat b = rhs.rows == n ? x : Mat(rhs.rows, nb, type);
    copyRows(rhs, b);
    regular = method == DECOMP_LU         ? eliminate(a, b) != 0
              : method == DECOMP_CHOLESKY ? eliminateDefinite(a, b)
                                          : reflect(a, b);
    if (!regular)
        x = Scalar();
    else if (b.data != x.data)
        b.rowRange(0, n).copyTo(x);
    return regular;
}

}  // namespace kx
