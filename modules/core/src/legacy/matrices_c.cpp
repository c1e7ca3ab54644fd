// Operations on matrices, decompositions and clustering for callers from C.
#include "core/src/legacy/arrays_c.hpp"
#include "kestrix2/core/linear_algebra.hpp"
#include "kestrix2/core/matrix_operations.hpp"

using namespace kx;

void kxSetIdentity(KxArr* arr, KxScalar value) {
    ResultMat m(arr);
    setIdentity(m, fromC(value));
}
KxScalar kxTrace(const KxArr* arr) { return toC(trace(operand(arr))); }
void kxTranspose(const KxArr* srcarr, KxArr* dstarr) {
    const Mat src = operand(srcarr);
    ResultMat dst(dstarr);
    // Shapes and types are settled beforehand, so the result fits the caller's array: a 2 by 3
    // source needs 3 by 2.
    KX_Assert(src.rows == dst.cols && src.cols == dst.rows && src.type() == dst.type());
    transpose(src, dst);
}
void kxCompleteSymm(KxArr* arr, int lowerToUpper) {
    ResultMat m(arr);
    completeSymm(m, lowerToUpper != 0);
}
void kxCrossProduct(const KxArr* srcAarr, const KxArr* srcBarr, KxArr* dstarr) {
    const Mat srcA = operand(srcAarr);
    ResultMat dst(dstarr);
    KX_Assert(srcA.size() == dst.size() && srcA.type() == dst.type());
    // The product is formed apart and then copied, so the destination may be one of the operands.
    srcA.cross(operand(srcBarr)).copyTo(dst);
}

void kxReduce(const KxArr* srcarr, KxArr* dstarr, int dim, int op) {
    const Mat src = operand(srcarr);
    ResultMat dst(dstarr);
    // A negative `dim` is guessed from the output's shape. For a source of 4 rows and 3 columns,
    // an output of 4 by 1 gives 1, each row to one value, and 1 by 3 gives 0.
    if (dim < 0) dim = dst.rows >= src.rows && (dst.cols < src.cols || dst.cols == 1) ? 1 : 0;
    KX_Require(dim <= 1, Error::OutOfRange, "The reduced dimensionality index is out of range");
    KX_Require(dst.size() == (dim == 0 ? Size(src.cols, 1) : Size(1, src.rows)), Error::BadSize,
               "The output array size is incorrect");
    // Depths may differ, and the reduction is asked for in the output's type, so sums can go into
    // a wider one.
    KX_Require(src.channels() == dst.channels(), Error::UnmatchedFormats,
               "Input and output arrays must have the same number of channels");
    reduce(src, dst, dim, op, dst.type());
}

// Fills row after row with evenly spaced values, `end` not included: 0 to 10 over five elements
// gives 0, 2, 4, 6, 8.
KxArr* kxRange(KxArr* arr, double start, double end) {
    KxMat header;
    const KxMat* const mat = kxGetMat(arr, &header, nullptr, 0);
    const int type = KX_MAT_TYPE(mat->type), rows = mat->rows, cols = mat->cols;
    KX_Require(type == KX_32SC1 || type == KX_32FC1, Error::UnsupportedFormat,
               "The function only supports 32sC1 and 32fC1 datatypes");
    // The count is formed in double, where rows times columns cannot overflow an int.
    const double delta = (end - start) / (double(rows) * cols);
    // `value` runs on from one row to the next, while each row starts at its own step, so gaps are
    // left untouched. The element type is whatever `convert` returns.
    const auto fill = [&](auto value, auto step, auto convert) {  // sums of steps, not their products
        for (int y = 0; y < rows; y++) {
            auto* const row =
                reinterpret_cast<decltype(convert(value))*>(static_cast<uchar*>(mat->data) + y * rowStep(*mat));
            for (int x = 0; x < cols; x++, value += step) row[x] = convert(value);
        }
    };
    const auto whole = [](double v) { return std::abs(v - kxRound(v)) < 0x1p-52; };
    // Whole starts and steps are summed as unsigned, where wrapping is defined: a step of -2 added
    // to 5 gives 3, and the step past the last element does no harm. Other integer ranges are
    // summed in double and rounded one by one.
    if (type == KX_32FC1)
        fill(start, delta, [](double v) { return static_cast<float>(v); });
    else if (whole(start) && whole(delta))
        fill(unsigned(kxRound(start)), unsigned(kxRound(delta)), [](unsigned v) { return static_cast<int>(v); });
    else
        fill(start, delta, [](double v) { return kxRound(v); });
    return arr;
}

// Indices are made before values: `dst` may be the source itself, and sorting it first would lose
// the order that the indices describe. Either output may be null.
void kxSort(const KxArr* srcarr, KxArr* dstarr, KxArr* idxarr, int flags) {
    const Mat src = operand(srcarr);
    if (idxarr) {
        ResultMat idx(idxarr);
        // The indices may not overwrite the source, which the second sort still reads.
        KX_Assert(src.size() == idx.size() && idx.type() == KX_32S && src.data != idx.data);
        sortIdx(src, idx, flags);
        // The result must lie in the caller's memory and not in a new allocation.
        KX_Check(idx.arrived(), "idx0.data == idx.data");
    }
    if (dstarr) {
        ResultMat dst(dstarr);
        KX_Assert(src.size() == dst.size() && src.type() == dst.type());
        sort(src, dst, flags);
        KX_Check(dst.arrived(), "dst0.data == dst.data");
    }
}

// The unnamed argument is ignored. Labels and centers are written into the caller's arrays, and 1
// is returned whenever nothing throws.
int kxKMeans2(const KxArr* samples, int cluster_count, KxArr* labelsarr, KxTermCriteria criteria, int attempts, uint64*,
              int flags, KxArr* centersarr, double* compactness) {
    Mat data = operand(samples), centers;
    ResultMat labels(labelsarr);
    if (centersarr) {
        // Channels become columns, so N points of 2 channels turn into N rows of 2 numbers,
        // comparable with the centers.
        centers = ResultMat(centersarr).reshape(1);
        data = data.reshape(1);
        KX_Assert(!centers.empty());
        KX_Assert(centers.rows == cluster_count);
        KX_Assert(centers.cols == data.cols);
        KX_Assert(centers.depth() == data.depth());
    }
    // One row or one column with a label for each sample: for 1 by 100, 100 + 1 - 1 = 100.
    KX_Assert(labels.isContinuous() && labels.type() == KX_32S && (labels.cols == 1 || labels.rows == 1) &&
              labels.cols + labels.rows - 1 == data.rows);
    // `centers` is a plain Mat, so its address is kept here to see afterwards whether it was
    // reallocated.
    const uchar* const place = centers.data;
    const double result =
        kmeans(data, cluster_count, labels, TermCriteria(criteria.type, criteria.maxIter, criteria.epsilon), attempts,
               flags, centersarr ? _InputOutputArray(centers) : noArray());
    KX_Check(labels.arrived() && centers.data == place, "labels.data == labels0.data && centers.data == centers0.data");
    if (compactness) *compactness = result;
    return 1;
}

// ---- Decompositions ----

double kxDet(const KxArr* arr) {
    // Full matrices of up to 3 rows are checked for squareness here; everything else goes straight
    // to determinant.
    if (const KxMat* const mat = asFullMat(arr); mat && mat->rows <= 3) {
        const int rows = mat->rows;
        KX_Assert(rows == mat->cols);
    }
    return determinant(operand(arr));
}

double kxInvert(const KxArr* srcarr, KxArr* dstarr, int method) {
    const Mat src = operand(srcarr);
    ResultMat dst(dstarr);
    KX_Assert(src.type() == dst.type() && src.rows == dst.cols && src.cols == dst.rows);
    // Methods outside the range between 0 and DECOMP_QR fall back to DECOMP_LU.
    return invert(src, dst, 0 < method && method < DECOMP_QR ? method : DECOMP_LU);
}

int kxSolve(const KxArr* Aarr, const KxArr* barr, KxArr* xarr, int method) {
    const Mat A = operand(Aarr), b = operand(barr);
    ResultMat x(xarr);
    KX_Assert(A.type() == x.type() && A.cols == x.rows && x.cols == b.cols);
    // The flag is taken off before the range test, where it would distort the comparison, and
    // joined again for the call.
    const int normal = method & DECOMP_NORMAL;
    method &= ~DECOMP_NORMAL;
    // Without a usable method the shape decides: 6 equations in 3 unknowns take DECOMP_QR, a
    // square system DECOMP_LU.
    if (method <= 0 || method >= DECOMP_QR) method = A.rows > A.cols ? DECOMP_QR : DECOMP_LU;
    return solve(A, b, x, method | normal);
}

namespace {

// Into the caller's array, whatever its depth.
void deliver(const Mat& result, ResultMat& place, const char* text) {
    // Nothing is converted if the result already lies in place.
    if (result.data != place.data) result.convertTo(place, place.type());
    KX_CheckIn("kxEigenVV", place.arrived(), text);
}

}  // namespace

void kxEigenVV(const KxArr* arr, KxArr* vectorsarr, KxArr* valuesarr) {
    const Mat src = operand(arr);
    ResultMat values(valuesarr);
    Mat evals, evects;
    // The results go to matrices of their own, since the caller's arrays may have another depth.
    // Vectors are computed only if asked for.
    eigen(src, evals, vectorsarr ? _InputOutputArray(evects) : noArray());
    if (vectorsarr) {
        ResultMat vectors(vectorsarr);
        deliver(evects, vectors, "p == evects0.ptr()");
    }
    // Values that do not match the caller's shape are turned, as when a column is wanted as a row.
    deliver(values.size() == evals.size() ? evals : Mat(evals.t()), values, "p == evals0.ptr()");
}

// Singular values may be wanted as a row, a column or on the diagonal of a matrix. Bit 2 of
// `flags` asks for `u` transposed and bit 4 for `v` transposed.
void kxSVD(KxArr* Aarr, KxArr* warr, KxArr* uarr, KxArr* varr, int flags) {
    const Mat A = operand(Aarr);
    const int type = A.type(), m = A.rows, n = A.cols, nm = std::min(m, n), mn = std::max(m, n);
    ResultMat w(warr), u(uarr), v(varr);
    KX_Check(w.type() == type && (w.size() == Size(nm, 1) || w.size() == Size(1, nm) || w.size() == Size(nm, nm) ||
                                  w.size() == Size(n, m)),
             "w.type() == type && (w.size() == kx::Size(nm,1) || w.size() == kx::Size(1, nm) || w.size() == "
             "kx::Size(nm, nm) || w.size() == kx::Size(n, m))");
    KX_Check(u.empty() || u.type() == type, "u.type() == type");
    KX_Check(v.empty() || v.type() == type, "v.type() == type");
    // For a matrix of 5 rows and 3 columns, a 5 by 5 `u` asks for the full set of vectors and a 5
    // by 3 one for the short set. Square matrices have no such difference.
    const bool full = m != n && (u.size() == Size(mn, mn) || v.size() == Size(mn, mn));
    const SVD svd(A, u.empty() && v.empty() ? SVD_VALUES_ONLY : full ? SVD_FULL_VECTORS : 0);

    if (!u.empty()) {
        flags & 2 ? transpose(svd.u, u) : svd.u.copyTo(u);
        KX_Check(u.arrived(), "u.size() == svd.u.size()");
    }
    if (!v.empty()) {
        // The decomposition yields `v` already transposed, so the flag means a plain copy and its
        // absence a transpose.
        flags & 4 ? svd.vt.copyTo(v) : transpose(svd.vt, v);
        KX_Check(v.arrived(), "v.size() == svd.vt.size()");
    }
    if (w.size() == svd.w.size()) {
        svd.w.copyTo(w);
    } else if (w.size() == Size(nm, 1)) {
        transpose(svd.w, w);
    } else {
        // The whole matrix is cleared first, because only its diagonal is written next. The cast
        // picks the assignment of Mat that fills with a value.
        static_cast<Mat&>(w) = Scalar();
        svd.w.copyTo(w.diag());
    }
}

// Takes the flags that kxSVD took and undoes them: back substitution wants `u` upright and `v`
// transposed.
void kxSVBkSb(const KxArr* warr, const KxArr* uarr, const KxArr* varr, const KxArr* barr, KxArr* xarr, int flags) {
    const Mat w = operand(warr);
    const Mat u = operand(uarr), v = operand(varr);
    ResultMat x(xarr);
    SVD::backSubst(w, flags & 2 ? Mat(u.t()) : u, flags & 4 ? v : Mat(v.t()), operand(barr), x);
    KX_Check(x.arrived(), "dst.data == dst0.data");
}
