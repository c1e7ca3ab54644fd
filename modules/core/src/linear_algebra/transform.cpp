// The channels of every element, taken as a vector, under an affine or a projective map.
//
// What is fused, and where the offset joins a sum, is part of the result.
#include <cfloat>

#include "core/src/arrays/outputs.hpp"
#include "core/src/arrays/rows.hpp"
#include "core/src/numbers/tables.hpp"
#include "kestrix2/core/linear_algebra.hpp"
#include "kestrix2/core/memory.hpp"
#include "kestrix2/core/saturate.hpp"

namespace kx {

namespace {

// Maps n elements by a matrix of dcn rows, each with scn factors and an offset.
using TransformFunc = void (*)(const uchar* src, uchar* dst, const uchar* matrix, int n, int scn, int dcn);

// What the sums of a type are taken in; the matrix has it too.
template <class T>
using SumOf = std::conditional_t<std::is_same_v<T, int> || std::is_same_v<T, double>, double, float>;

template <class T>
void transformDiagonal(const uchar* _src, uchar* _dst, const uchar* matrix, int n, int cn, int) {
    using W = SumOf<T>;
    const T* src = reinterpret_cast<const T*>(_src);
    T* dst = reinterpret_cast<T*>(_dst);
    const W* const m = reinterpret_cast<const W*>(matrix);
    for (int i = 0; i < n; i++, src += cn, dst += cn)
        for (int c = 0; c < cn; c++) {
            const W* const row = m + c * (cn + 1);
            dst[c] = saturate_cast<T>(std::fma(static_cast<W>(src[c]), row[c], row[cn]));
        }
}

// The usual numbers of channels: the offset is added last.
template <class T, int scn, int dcn>
void transformFixed(const T* src, T* dst, const SumOf<T>* m, int n) {
    using W = SumOf<T>;
    for (int i = 0; i < n; i++, src += scn, dst += dcn) {
        W v[scn];
        std::copy_n(src, scn, v);
        for (int c = 0; c < dcn; c++) {
            const W* const row = m + c * (scn + 1);
            W sum = std::fma(v[0], row[0], v[1] * row[1]);
            for (int k = 2; k < scn; k++) sum = std::fma(v[k], row[k], sum);
            dst[c] = saturate_cast<T>(sum + row[scn]);
        }
    }
}

// All others: it comes first. Whole blocks of products are rounded before they join the sum, the rest is fused with it.
template <class T>
void transformAny(const T* src, T* dst, const SumOf<T>* m, int n, int scn, int dcn) {
    using W = SumOf<T>;
    constexpr int block = std::is_same_v<T, double> ? 4 : sizeof(T) == 2 ? 16 : 8;
    const int whole = scn - scn % block;
    W v[KX_CN_MAX];
    for (int i = 0; i < n; i++, src += scn, dst += dcn) {
        std::copy_n(src, scn, v);
        for (int c = 0; c < dcn; c++) {
            const W* const row = m + c * (scn + 1);
            W sum = row[scn];
            for (int k = 0; k < whole; k++) sum += v[k] * row[k];
            for (int k = whole; k < scn; k++) sum = std::fma(v[k], row[k], sum);
            dst[c] = saturate_cast<T>(sum);
        }
    }
}

template <class T>
void transformFull(const uchar* _src, uchar* _dst, const uchar* matrix, int n, int scn, int dcn) {
    const T* const src = reinterpret_cast<const T*>(_src);
    T* const dst = reinterpret_cast<T*>(_dst);
    const auto* const m = reinterpret_cast<const SumOf<T>*>(matrix);
    if (scn == 2 && dcn == 2) return transformFixed<T, 2, 2>(src, dst, m, n);
    if (scn == 3 && dcn == 3) return transformFixed<T, 3, 3>(src, dst, m, n);
    if (scn == 3 && dcn == 1) return transformFixed<T, 3, 1>(src, dst, m, n);
    if (scn == 4 && dcn == 4) return transformFixed<T, 4, 4>(src, dst, m, n);
    transformAny(src, dst, m, n, scn, dcn);
}

constexpr auto diagonalTab = byDepth([]<class T>() -> TransformFunc { return transformDiagonal<T>; });
constexpr auto fullTab = byDepth([]<class T>() -> TransformFunc { return transformFull<T>; });

// Whether no element beside the diagonal counts. (NaN doesn't.)
template <class W>
bool isDiagonal(const Mat& m) {
    for (int i = 0; i < m.rows; i++)
        for (int j = 0; j < m.rows; j++)
            if (i != j && std::abs(m.at<W>(i, j)) > std::numeric_limits<W>::epsilon()) return false;
    return true;
}

// The last row of the matrix gives the divisor.
template <class T, int scn, int dcn>
void projectFixed(const T* src, T* dst, const double* m, int n) {
    for (int i = 0; i < n; i++, src += scn, dst += dcn) {
        double v[scn];
        std::copy_n(src, scn, v);
        const auto sum = [&](int j) {
            const double* const row = m + j * (scn + 1);
            double s = v[0] * row[0];
            for (int k = 1; k < scn; k++) s += v[k] * row[k];
            return s + row[scn];
        };
        const double w = sum(dcn), scale = 1 / w;
        for (int c = 0; c < dcn; c++) dst[c] = std::abs(w) > FLT_EPSILON ? static_cast<T>(sum(c) * scale) : 0;
    }
}

template <class T>
void projectAny(const T* src, T* dst, const double* m, int n, int scn, int dcn) {
    double v[KX_CN_MAX];
    for (int i = 0; i < n; i++, src += scn, dst += dcn) {
        std::copy_n(src, scn, v);
        const auto sum = [&](int j) {
            const double* const row = m + j * (scn + 1);
            double s = row[scn];
            for (int k = 0; k < scn; k++) s += v[k] * row[k];
            return s;
        };
        const double w = sum(dcn), scale = 1 / w;
        for (int c = 0; c < dcn; c++) dst[c] = std::abs(w) > FLT_EPSILON ? static_cast<T>(sum(c) * scale) : 0;
    }
}

template <class T>
void project(const uchar* _src, uchar* _dst, const uchar* matrix, int n, int scn, int dcn) {
    const T* const src = reinterpret_cast<const T*>(_src);
    T* const dst = reinterpret_cast<T*>(_dst);
    const double* const m = reinterpret_cast<const double*>(matrix);
    if (scn == 2 && dcn == 2) return projectFixed<T, 2, 2>(src, dst, m, n);
    if (scn == 3 && dcn == 3) return projectFixed<T, 3, 3>(src, dst, m, n);
    if (scn == 3 && dcn == 2) return projectFixed<T, 3, 2>(src, dst, m, n);
    projectAny(src, dst, m, n, scn, dcn);
}

// A matrix for the kernels: packed, with a column of offsets.
class Coefficients : public Mat {
public:
    Coefficients(const Mat& m, int scn, int depth) : buffer_(size_t(m.rows) * (scn + 1)) {
        static_cast<Mat&>(*this) = Mat(m.rows, scn + 1, depth, buffer_.data());
        if (m.cols == scn) col(scn) = Scalar();
        m.convertTo(colRange(0, m.cols), depth);
    }

private:
    AutoBuffer<double> buffer_;
};

void apply(TransformFunc func, Mat src, OutputArray _dst, const Mat& matrix, int dcn) {
    KX_RequireIn("init", src.dims <= 2, Error::AssertionFailed, "A.size == arrays[i0]->size");
    const Mat dst = createOutput(_dst, src, KX_MAKETYPE(src.depth(), dcn), {&src});
    const int scn = src.channels();
    forRuns(
        INT_MAX, [&](auto p, int n) { func(p[0], p[1], matrix.data, n, scn, dcn); }, src, dst);
}

}  // namespace

void transform(InputArray _src, OutputArray _dst, InputArray _m) {
    const Mat src = _src.getMat(), m = _m.getMat();
    const int depth = src.depth(), scn = src.channels(), dcn = m.rows;
    KX_Assert(scn == m.cols || scn + 1 == m.cols);
    KX_Assert(m.channels() == 1 && 1 <= dcn && dcn <= KX_CN_MAX);
    const bool wide = depth == KX_32S || depth == KX_64F;
    const Coefficients matrix(m, scn, wide ? KX_64F : KX_32F);
    if (scn == 1 && dcn == 1) {
        const auto at = [&](int j) { return wide ? matrix.at<double>(0, j) : matrix.at<float>(0, j); };
        return src.convertTo(_dst, -1, at(0), at(1));
    }
    const bool diagonal = scn == dcn && (wide ? isDiagonal<double> : isDiagonal<float>)(matrix);
    const TransformFunc func = (diagonal ? diagonalTab : fullTab)[depth];
    KX_Check(func, "func != 0");
    apply(func, src, _dst, matrix, dcn);
}

void perspectiveTransform(InputArray _src, OutputArray _dst, InputArray _m) {
    const Mat src = _src.getMat(), m = _m.getMat();
    const int depth = src.depth(), scn = src.channels(), dcn = m.rows - 1;
    KX_Assert(scn + 1 == m.cols);
    KX_Assert(depth == KX_32F || depth == KX_64F);
    KX_Assert(m.channels() == 1 && 1 <= dcn && dcn <= KX_CN_MAX);
    apply(depth == KX_32F ? project<float> : project<double>, src, _dst, Coefficients(m, scn, KX_64F), dcn);
}

}  // namespace kx
