// The general matrix product.
#include <complex>

#include "core/src/arrays/outputs.hpp"
#include "kestrix2/core/linear_algebra.hpp"

namespace kx {

namespace {

// D = alpha * A * B + beta * C. Element (i, j) of an operand lies at i * step[0] + j * step[1].
struct Operand {
    const uchar* data;
    size_t step[2];
    Operand(const Mat& m, bool transposed) : data(m.data), step{m.step[transposed], m.step[!transposed]} {}
    template <class T>
    T at(int i, int j) const {
        return *reinterpret_cast<const T*>(data + i * step[0] + j * step[1]);
    }
};

template <class T, class Sum>
void product(const Operand& a, const Operand& b, int length, double alpha, const Operand& c, double beta, Mat& d) {
    const auto wide = [](T v) { return Sum(v); };
    for (int i = 0; i < d.rows; i++)
        for (int j = 0; j < d.cols; j++) {
            Sum sum = 0;
            for (int k = 0; k < length; k++) sum += wide(a.at<T>(i, k)) * wide(b.at<T>(k, j));
            sum *= alpha;
            if (c.data) sum += beta * wide(c.at<T>(i, j));
            d.at<T>(i, j) = static_cast<T>(sum);
        }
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

    Mat D = createOutput(_D, rows, cols, type, {&A, &B, &C});
    if (D.empty()) return;
    if (KX_MAT_DEPTH(type) == KX_32F) {
        alpha = static_cast<float>(alpha);
        beta = static_cast<float>(beta);
    }
    const auto kernel = type == KX_32FC1   ? product<float, double>
                        : type == KX_64FC1 ? product<double, double>
                        : type == KX_32FC2 ? product<std::complex<float>, std::complex<double>>
                                           : product<std::complex<double>, std::complex<double>>;
    kernel(Operand(A, aT), Operand(B, bT), len, alpha, Operand(C, cT), beta, D);
}

}  // namespace kx
