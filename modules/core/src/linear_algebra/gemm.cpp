// The general matrix product.
//
// An element is a sum in double precision, scaled and then rounded once. The order of its terms is part of the result.
#include <complex>

#include "core/src/arrays/outputs.hpp"
#include "kestrix2/core/hal/linear_algebra.hpp"
#include "kestrix2/core/linear_algebra.hpp"

namespace kx {

namespace {

using Complex = std::complex<double>;

// Element (i, j) of an operand lies at i * step[0] + j * step[1].
struct Operand {
    const uchar* data;
    size_t step[2];
    Operand(const Mat& m, bool transposed) : data(m.data), step{m.step[transposed], m.step[!transposed]} {}
    template <class T>
    T at(int i, int j) const {
        return *reinterpret_cast<const T*>(data + i * step[0] + j * step[1]);
    }
};

// A sum is cut into blocks of about this length. In each, partial sums take a term in turn; the first one goes on from
// the block before and takes what is left of the last round.
struct Order {
    int block, partialSums;
};

Order orderOf(int rows, int cols, int length, bool alongRows) {
    const int most = 16384 / std::min(std::max(rows, cols), 128);
    if (!alongRows) return {length, 1};
    if (length <= most || (std::min(rows, cols) <= 64 && length <= 10000)) return {length, 4};
    return {most, 2};
}

template <class S>
S mulAdd(S a, S b, S sum) {
    return std::fma(a, b, sum);
}
Complex mulAdd(Complex a, Complex b, Complex sum) {
    return sum + Complex(std::fma(a.real(), b.real(), -(a.imag() * b.imag())),
                         std::fma(a.real(), b.imag(), a.imag() * b.real()));
}

template <class T, class Sum>
Sum sumOf(const Operand& a, const Operand& b, int i, int j, int length, Order order) {
    Sum sum = 0;
    for (int k = 0, end; k < length; k = end) {
        end = k + order.block;
        if (8 * int64(end) + order.block > 8 * int64(length)) end = length;  // takes in a short rest
        const int start = k, whole = end - (end - start) % order.partialSums;
        Sum part[4] = {sum};
        for (; k < end; k++) {
            Sum& s = part[k < whole ? (k - start) % order.partialSums : 0];
            s = mulAdd(static_cast<Sum>(a.at<T>(i, k)), static_cast<Sum>(b.at<T>(k, j)), s);
        }
        sum = part[0];
        for (int p = 1; p < order.partialSums; p++) sum += part[p];
    }
    return sum;
}

// D = alpha * A * B + beta * C
template <class T, class Sum>
void product(const Operand& a, const Operand& b, int length, Order order, double alpha, const Operand& c, double beta,
             Mat& d) {
    using Wide = std::conditional_t<std::is_floating_point_v<T>, double, Complex>;
    for (int i = 0; i < d.rows; i++)
        for (int j = 0; j < d.cols; j++) {
            Wide v;
            if (length == 1)
                v = mulAdd(Wide(a.at<T>(i, 0)) * alpha, Wide(b.at<T>(0, j)), Wide());
            else
                v = Wide(sumOf<T, Sum>(a, b, i, j, length, order)) * alpha;
            if (c.data) v += Wide(c.at<T>(i, j)) * beta;
            d.at<T>(i, j) = static_cast<T>(v);
        }
}

// All sizes fit; D shares no memory with A or B, and with C only element by element.
void multiply(const Mat& A, const Mat& B, double alpha, const Mat& C, double beta, Mat& D, int flags) {
    if (D.empty()) return;
    const int type = D.type(), length = flags & GEMM_1_T ? A.rows : A.cols;
    // Short sums of single precision stay so.
    const bool small = flags == 0 && 2 <= length && length <= 4 && (length == D.rows || length == D.cols);
    const bool alongRows = flags & GEMM_2_T || (D.cols == 1 && B.isContinuous() && !small);
    const auto kernel = type == KX_32FC1   ? small ? product<float, float> : product<float, double>
                          : type == KX_64FC1 ? product<double, double>
                        : type == KX_32FC2 ? product<std::complex<float>, Complex>
                                           : product<Complex, Complex>;
    kernel(Operand(A, flags & GEMM_1_T), Operand(B, flags & GEMM_2_T), length,
           orderOf(D.rows, D.cols, length, alongRows), length ? alpha : 0, Operand(C, flags & GEMM_3_T), beta, D);
}

}  // namespace

void gemm(InputArray _A, InputArray _B, double alpha, InputArray _C, double beta, OutputArray _D, int flags) {
    Mat A = _A.getMat(), B = _B.getMat(), C = beta != 0 ? _C.getMat() : Mat();
    const int type = A.type();
    KX_Check(type == B.type(), "type == B.type()");
    KX_Check(type == KX_32FC1 || type == KX_64FC1 || type == KX_32FC2 || type == KX_64FC2,
             "(type == (((5) & ((1 << 3) - 1)) + (((1)-1) << 3)) || type == (((6) & ((1 << 3) - 1)) + (((1)-1) << 3)) "
             "|| type == (((5) & ((1 << 3) - 1)) + (((2)-1) << 3)) || type == (((6) & ((1 << 3) - 1)) + (((2)-1) << "
             "3)))");
    KX_Assert(A.dims <= 2 && B.dims <= 2 && C.dims <= 2);
    const bool aT = flags & GEMM_1_T, bT = flags & GEMM_2_T, cT = flags & GEMM_3_T;
    const int rows = aT ? A.cols : A.rows, cols = bT ? B.rows : B.cols, len = bT ? B.cols : B.rows;
    KX_Check((aT ? A.rows : A.cols) == len, aT ? "a_size.height == len" : "a_size.width == len");
    if (!C.empty()) {
        KX_Check(C.type() == type, "C.type() == type");
        KX_Check(C.rows == (cT ? cols : rows) && C.cols == (cT ? rows : cols),
                 "(((flags&GEMM_3_T) == 0 && C.rows == d_size.height && C.cols == d_size.width) || ((flags&GEMM_3_T) "
                 "!= 0 && C.rows == d_size.width && C.cols == d_size.height))");
    }

    // The result may take the place of C, but not that of A or B.
    Mat D =
        C.empty() || cT ? createOutput(_D, rows, cols, type, {&A, &B, &C}) : createOutput(_D, C, type, {&A, &B, &C});
    for (Mat* in : {&A, &B})
        if (overlaps(D, *in)) *in = in->clone();
    if (KX_MAT_DEPTH(type) == KX_32F) {
        alpha = static_cast<float>(alpha);
        beta = static_cast<float>(beta);
    }
    multiply(A, B, alpha, C, beta, D, flags);
}

namespace hal {

namespace {

template <int type, class T>
void gemmRaw(const T* a, size_t astep, const T* b, size_t bstep, T alpha, const T* c, size_t cstep, T beta, T* d,
             size_t dstep, int m_a, int n_a, int n_d, int flags) {
    const int m_d = flags & GEMM_1_T ? n_a : m_a, length = flags & GEMM_1_T ? m_a : n_a;
    const auto matrix = [](int rows, int cols, bool transposed, const T* data, size_t step) {
        return transposed ? Mat(cols, rows, type, data, step) : Mat(rows, cols, type, data, step);
    };
    Mat D(m_d, n_d, type, d, dstep);
    multiply(Mat(m_a, n_a, type, a, astep), matrix(length, n_d, flags & GEMM_2_T, b, bstep), alpha,
             c && beta != 0 ? matrix(m_d, n_d, flags & GEMM_3_T, c, cstep) : Mat(), beta, D, flags);
}

}  // namespace

void gemm32f(const float* A, size_t astep, const float* B, size_t bstep, float alpha, const float* C, size_t cstep,
             float beta, float* D, size_t dstep, int m_a, int n_a, int n_d, int flags) {
    gemmRaw<KX_32FC1>(A, astep, B, bstep, alpha, C, cstep, beta, D, dstep, m_a, n_a, n_d, flags);
}
void gemm64f(const double* A, size_t astep, const double* B, size_t bstep, double alpha, const double* C, size_t cstep,
             double beta, double* D, size_t dstep, int m_a, int n_a, int n_d, int flags) {
    gemmRaw<KX_64FC1>(A, astep, B, bstep, alpha, C, cstep, beta, D, dstep, m_a, n_a, n_d, flags);
}
void gemm32fc(const float* A, size_t astep, const float* B, size_t bstep, float alpha, const float* C, size_t cstep,
              float beta, float* D, size_t dstep, int m_a, int n_a, int n_d, int flags) {
    gemmRaw<KX_32FC2>(A, astep, B, bstep, alpha, C, cstep, beta, D, dstep, m_a, n_a, n_d, flags);
}
void gemm64fc(const double* A, size_t astep, const double* B, size_t bstep, double alpha, const double* C, size_t cstep,
              double beta, double* D, size_t dstep, int m_a, int n_a, int n_d, int flags) {
    gemmRaw<KX_64FC2>(A, astep, B, bstep, alpha, C, cstep, beta, D, dstep, m_a, n_a, n_d, flags);
}

}  // namespace hal
}  // namespace kx
