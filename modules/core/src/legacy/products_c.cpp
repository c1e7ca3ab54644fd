// Products of matrices and transforms of vectors for callers from C.
#include "core/src/legacy/arrays_c.hpp"
#include "kestrix2/core/linear_algebra.hpp"

using namespace kx;

// Sizes are checked after the transpositions that `flags` asks for: A of 2 by 3 and B of 3 by 4
// need D of 2 by 4, and so does A of 3 by 2 with GEMM_1_T.
void kxGEMM(const KxArr* Aarr, const KxArr* Barr, double alpha, const KxArr* Carr, double beta, KxArr* Darr,
            int flags) {
    const Mat A = operand(Aarr), B = operand(Barr);
    ResultMat D(Darr);
    const Mat C = operand(Carr);
    KX_Check(D.rows == (flags & GEMM_1_T ? A.cols : A.rows), "(D.rows == ((flags & 1) == 0 ? A.rows : A.cols))");
    KX_Check(D.cols == (flags & GEMM_2_T ? B.rows : B.cols), "(D.cols == ((flags & 2) == 0 ? B.cols : B.rows))");
    KX_Assert(D.type() == A.type());
    gemm(A, B, alpha, C, beta, D, flags);
}

void kxTransform(const KxArr* srcarr, KxArr* dstarr, const KxMat* matrix, const KxMat* shift) {
    Mat m = operand(matrix);
    const Mat src = operand(srcarr);
    ResultMat dst(dstarr);
    // The shift becomes a last column of the matrix: 3 by 3 with 3 offsets makes 3 by 4. It is
    // built in a new matrix, so the caller's stays as it was.
    if (shift) {
        // A row, a column or one element of several channels all become a column. Six numbers for
        // 3 rows would make two columns and are refused.
        const Mat offsets = operand(shift).reshape(1, m.rows);
        KX_Assert(offsets.cols == 1);
        Mat joined(m.rows, m.cols + 1, m.type());
        m.copyTo(joined.colRange(0, m.cols));
        offsets.convertTo(joined.col(m.cols), m.type());
        m = joined;
    }
    KX_Assert(dst.depth() == src.depth());
    // Each row of the matrix yields one output channel, so source and output may differ in
    // channels.
    KX_Assert(dst.channels() == m.rows);
    transform(src, dst, m);
    KX_Check(dst.arrived(), "dst0.data == dst.data");
}

void kxPerspectiveTransform(const KxArr* srcarr, KxArr* dstarr, const KxMat* matrix) {
    const Mat m = operand(matrix), src = operand(srcarr);
    ResultMat dst(dstarr);
    KX_Assert(dst.type() == src.type());
    // The last row of the matrix gives the divisor and no channel: 3 channels need 4 rows.
    KX_Check(dst.channels() == m.rows - 1, "dst.channels() == m.rows-1");
    perspectiveTransform(src, dst, m);
    KX_Check(dst.arrived(), "dst0.data == dst.data");
}

void kxScaleAdd(const KxArr* srcarr1, double scale, const KxArr* srcarr2, KxArr* dstarr) {
    const Mat src1 = operand(srcarr1);
    ResultMat dst(dstarr);
    // Compares `size`, not `size()`, so arrays of more than two dimensions are compared in each of
    // them.
    KX_Assert(src1.size == dst.size);
    KX_Assert(src1.type() == dst.type());
    scaleAdd(src1, scale, operand(srcarr2), dst);
}

void kxMulTransposed(const KxArr* srcarr, KxArr* dstarr, int order, const KxArr* delta, double scale) {
    const Mat src = operand(srcarr);
    ResultMat dst(dstarr);
    // `product` begins on the caller's pixels. If it has to be reallocated, `dst` still points to
    // them and the conversion brings the result back.
    Mat product = dst;
    mulTransposed(src, product, order != 0, operand(delta), scale, dst.type());
    product.convertTo(dst, dst.type());
    KX_Check(dst.arrived(), "dst0.data == dst.data");
}

// With the rows or columns flag, the first array holds all the samples and the others are not
// read; otherwise each array is one sample.
void kxCalcCovarMatrix(KxArr** vecarr, int count, KxArr* covarr, KxArr* avgarr, int flags) {
    ResultMat covar(covarr);
    KX_Check(vecarr, "vecarr != 0");
    KX_Assert(count >= 1);
    ResultMat mean(avgarr);
    // Second headers on the same pixels: the computation may move these, while `covar` and `mean`
    // keep the caller's place for the conversions below.
    Mat covariance = covar, average = mean;
    if (flags & (KX_COVAR_ROWS | KX_COVAR_COLS)) {
        calcCovarMatrix(operand(vecarr[0]), covariance, average, flags, covar.type());
    } else {
        std::vector<Mat> samples;
        for (int i = 0; i < count; i++) samples.push_back(operand(vecarr[i]));
        calcCovarMatrix(samples.data(), count, covariance, average, flags, covar.type());
    }
    covariance.convertTo(covar, covar.type());
    KX_Check(covar.arrived(), "dst0.data == dst.data");
    // The mean is optional; without an array for it the work ends here.
    if (!mean.data) return;
    average.convertTo(mean, mean.type());
    KX_Check(mean.arrived(), "dst0.data == dst.data");
}

// The third argument is the covariance already inverted; it is not inverted here.
double kxMahalanobis(const KxArr* vec1, const KxArr* vec2, const KxArr* inverseCovar) {
    const Mat v1 = operand(vec1), v2 = operand(vec2);
    return Mahalanobis(v1, v2, operand(inverseCovar));
}

double kxDotProduct(const KxArr* src1, const KxArr* src2) {
    const Mat mat = operand(src1);
    return mat.dot(operand(src2));
}
