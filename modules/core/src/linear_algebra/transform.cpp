// The channels of every element, taken as a vector, under an affine or a projective map.
//
// Kernels see 32 elements at a time, channel by channel. What they fuse, and where the offset joins a sum, is part of
// the result.
#include <cfloat>

#include "core/src/arrays/outputs.hpp"
#include "core/src/arrays/rows.hpp"
#include "core/src/copying/convert.hpp"
#include "core/src/numbers/interleave.hpp"
#include "core/src/numbers/tables.hpp"
#include "kestrix2/core/linear_algebra.hpp"
#include "kestrix2/core/memory.hpp"

namespace kx {

namespace {

using convert::kBlock;

// ---- Blocks of 32 elements ----

// Channel c of a block to p[c * 32] and on, and back.
template <class T, int cn>
void separate(const T* src, T* planes) {
    if constexpr (sizeof(T) == 8) {
        for (int i = 0; i < kBlock; i++)
            for (int c = 0; c < cn; c++) planes[c * kBlock + i] = src[i * cn + c];
    } else {
        using V = simd::Vec<T>;
        for (int i = 0; i < kBlock; i += V::lanes) {
            V v[cn];
            simd::loadChannels(src + i * cn, v);
            for (int c = 0; c < cn; c++) simd::store(planes + c * kBlock + i, v[c]);
        }
    }
}
template <class T, int cn>
void join(const T* planes, T* dst) {
    if constexpr (sizeof(T) == 8) {
        for (int i = 0; i < kBlock; i++)
            for (int c = 0; c < cn; c++) dst[i * cn + c] = planes[c * kBlock + i];
    } else {
        using V = simd::Vec<T>;
        for (int i = 0; i < kBlock; i += V::lanes) {
            V v[cn];
            for (int c = 0; c < cn; c++) v[c] = simd::load<V>(planes + c * kBlock + i);
            simd::storeChannels(dst + i * cn, v);
        }
    }
}

template <class T>
void separate(const T* src, int cn, T* planes) {
    if (cn == 1) return separate<T, 1>(src, planes);
    if (cn == 2) return separate<T, 2>(src, planes);
    if (cn == 3) return separate<T, 3>(src, planes);
    if (cn == 4) return separate<T, 4>(src, planes);
    for (int i = 0; i < kBlock; i++)
        for (int c = 0; c < cn; c++) planes[c * kBlock + i] = *src++;
}
template <class T>
void join(const T* planes, int cn, T* dst) {
    if (cn == 1) return join<T, 1>(planes, dst);
    if (cn == 2) return join<T, 2>(planes, dst);
    if (cn == 3) return join<T, 3>(planes, dst);
    if (cn == 4) return join<T, 4>(planes, dst);
    for (int i = 0; i < kBlock; i++)
        for (int c = 0; c < cn; c++) *dst++ = planes[c * kBlock + i];
}

// The sums of one channel of a block. (They change in place, as GCC keeps copies of them in memory.)
template <class W>
class Sums {
    using V = simd::Vec<W>;
    static constexpr int vectors = kBlock / V::lanes;

    template <class S>
    KX_SIMD_INLINE static V load(const S* p) {
        if constexpr (std::is_same_v<W, float>)
            return convert::loadFloats8(p);
        else
            return simd::loadAs<V>(p);
    }
    template <class F>
    KX_SIMD_INLINE void each(F f) {
        simd::unrolled<vectors>([&](auto k) { f(v[k], k * V::lanes); });
    }

public:
    KX_SIMD_INLINE explicit Sums(W x) {
        each([x](V& s, int) { s = simd::splat<V>(x); });
    }
    template <class S>
    KX_SIMD_INLINE explicit Sums(const S* p) {
        each([p](V& s, int i) { s = load(p + i); });
    }

    KX_SIMD_INLINE void add(W x) {
        each([x](V& s, int) { s += simd::splat<V>(x); });
    }
    KX_SIMD_INLINE void multiply(W x) {
        each([x](V& s, int) { s *= simd::splat<V>(x); });
    }
    KX_SIMD_INLINE void add(const W* p, W factor) {
        each([=](V& s, int i) { s += load(p + i) * simd::splat<V>(factor); });
    }
    KX_SIMD_INLINE void addFused(const W* p, W factor) {
        each([=](V& s, int i) { s = fma(load(p + i), simd::splat<V>(factor), s); });
    }
    KX_SIMD_INLINE void invert() {
        each([](V& s, int) { s = simd::splat<V>(1) / s; });
    }
    // Divided by numbers whose inverses are given. By next to nothing this gives 0.
    KX_SIMD_INLINE void divide(const W* by, const W* inverse) {
        each([=](V& s, int i) {
            const auto counts = simd::abs(load(by + i)) > simd::splat<V>(FLT_EPSILON);
            s = simd::select(counts, s * load(inverse + i), V{});
        });
    }

    // Rounded to nearest, halves to even, and clamped.
    template <class D>
    KX_SIMD_INLINE void store(D* p) const {
        if constexpr (std::is_same_v<W, float>)
            convert::storeValues(p, convert::Floats{v[0], v[1], v[2], v[3]});
        else
            convert::storeValues<simd::Halves::ToEven>(
                p, convert::Doubles{{v[0], v[2], v[4], v[6]}, {v[1], v[3], v[5], v[7]}});
    }

private:
    V v[vectors];
};

// Calls f(planes of src, planes of dst) for every 32 elements. The last ones may be filled up.
template <class T, class W, class F>
void forPlanes(const uchar* _src, uchar* _dst, int n, int scn, int dcn, F f) {
    const T* src = reinterpret_cast<const T*>(_src);
    T* dst = reinterpret_cast<T*>(_dst);
    // Vectors that are aligned can be read soon after they were written, and in smaller pieces.
    AutoBuffer<simd::u8x32, 4 * (3 * sizeof(T) + sizeof(W))> buffer((scn + dcn + std::max(scn, dcn)) * sizeof(T) +
                                                                    scn * sizeof(W));
    W* const wide = reinterpret_cast<W*>(buffer.data());
    T *const in = reinterpret_cast<T*>(wide + scn * kBlock), *const out = in + scn * kBlock;
    T* const last = out + dcn * kBlock;
    for (; n > 0; n -= kBlock, src += scn * kBlock, dst += dcn * kBlock) {
        const bool isWhole = n >= kBlock;
        if (!isWhole) std::copy_n(src, n * scn, last);
        separate(isWhole ? src : last, scn, in);
        for (int c = 0; c < scn; c++) Sums<W>(in + c * kBlock).store(wide + c * kBlock);
        f(static_cast<const W*>(wide), out);
        join(out, dcn, isWhole ? dst : last);
        if (!isWhole) std::copy_n(last, n * dcn, dst);
    }
}

// ---- Maps ----

// Maps n elements by a matrix of dcn rows, each with scn factors and an offset.
using TransformFunc = void (*)(const uchar* src, uchar* dst, const uchar* matrix, int n, int scn, int dcn);

// What the sums of a type are taken in; the matrix has it too.
template <class T>
using SumOf = std::conditional_t<std::is_same_v<T, int> || std::is_same_v<T, double>, double, float>;

template <class T>
void transformDiagonal(const uchar* src, uchar* dst, const uchar* matrix, int n, int cn, int) {
    using W = SumOf<T>;
    const W* const m = reinterpret_cast<const W*>(matrix);
    forPlanes<T, W>(src, dst, n, cn, cn, [=](const W* in, T* out) {
        for (int c = 0; c < cn; c++) {
            const W* const row = m + c * (cn + 1);
            Sums<W> sum(row[cn]);
            sum.addFused(in + c * kBlock, row[c]);
            sum.store(out + c * kBlock);
        }
    });
}

template <class T>
void transformFull(const uchar* src, uchar* dst, const uchar* matrix, int n, int scn, int dcn) {
    using W = SumOf<T>;
    const W* const m = reinterpret_cast<const W*>(matrix);
    // For these numbers of channels the offset comes last. For others it comes first, and whole groups of products are
    // rounded before they join the sum.
    const bool usual = (scn == dcn && 2 <= scn && scn <= 4) || (scn == 3 && dcn == 1);
    constexpr int group = std::is_same_v<T, double> ? 4 : sizeof(T) == 2 ? 16 : 8;
    const int rounded = scn - scn % group;
    forPlanes<T, W>(src, dst, n, scn, dcn, [=](const W* in, T* out) {
        const auto v = [=](int k) { return in + k * kBlock; };
        for (int c = 0; c < dcn; c++) {
            const W* const row = m + c * (scn + 1);
            if (usual) {
                Sums<W> sum(v(1));
                sum.multiply(row[1]);
                sum.addFused(v(0), row[0]);
                for (int k = 2; k < scn; k++) sum.addFused(v(k), row[k]);
                sum.add(row[scn]);
                sum.store(out + c * kBlock);
            } else {
                Sums<W> sum(row[scn]);
                for (int k = 0; k < rounded; k++) sum.add(v(k), row[k]);
                for (int k = rounded; k < scn; k++) sum.addFused(v(k), row[k]);
                sum.store(out + c * kBlock);
            }
        }
    });
}

constexpr auto diagonalTab = byDepth([]<class T>() -> TransformFunc { return transformDiagonal<T>; });
constexpr auto fullTab = byDepth([]<class T>() -> TransformFunc { return transformFull<T>; });

// The last row of the matrix gives the divisor.
template <class T>
void project(const uchar* src, uchar* dst, const uchar* matrix, int n, int scn, int dcn) {
    const double* const m = reinterpret_cast<const double*>(matrix);
    const bool usual = (scn == dcn && (scn == 2 || scn == 3)) || (scn == 3 && dcn == 2);
    forPlanes<T, double>(src, dst, n, scn, dcn, [=](const double* in, T* out) {
        double divisor[kBlock] = {}, inverse[kBlock] = {};
        for (int c = dcn; c >= 0; c--) {
            const double* const row = m + c * (scn + 1);
            Sums<double> sum(in);
            sum.multiply(row[0]);
            if (!usual) sum.add(row[scn]);
            for (int k = 1; k < scn; k++) sum.add(in + k * kBlock, row[k]);
            if (usual) sum.add(row[scn]);
            if (c == dcn) {
                sum.store(divisor);
                sum.invert();
                sum.store(inverse);
            } else {
                sum.divide(divisor, inverse);
                sum.store(out + c * kBlock);
            }
        }
    });
}

// ---- Arrays ----

// Whether no element beside the diagonal counts, which is nothing next to 1 and to that of its row. (NaN doesn't.)
template <class W>
bool isDiagonal(const Mat& m) {
    for (int i = 0; i < m.rows; i++) {
        const W limit = std::numeric_limits<W>::epsilon() * std::min(W(1), std::abs(m.at<W>(i, i)));
        for (int j = 0; j < m.rows; j++)
            if (i != j && std::abs(m.at<W>(i, j)) > limit) return false;
    }
    return true;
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
    KX_CheckIn("init", src.dims <= 2, "A.size == arrays[i0]->size");
    const Mat dst = createOutput(_dst, src, KX_MAKETYPE(src.depth(), dcn), {&src});
    const int scn = src.channels();
    forJoinedRuns<1>(
        INT_MAX, INT_MAX, [&](auto p, int n, int) { func(p[0], p[1], matrix.data, n, scn, dcn); }, src, dst);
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
    Coefficients matrix(m, scn, KX_64F);
    // A map has no scale of its own: what counts as dividing by next to nothing follows its largest element, up to 1.
    // Offsets, which grow with the distance of the results, tell nothing of it.
    double size = 0;
    for (int i = 0; i <= dcn; i++)
        for (int j = 0; j < scn + (i == dcn); j++) size = std::max(size, std::abs(matrix.at<double>(i, j)));
    if (DBL_MIN <= size && size < 1) matrix *= std::ldexp(1, -std::ilogb(size));
    apply(depth == KX_32F ? project<float> : project<double>, src, _dst, matrix, dcn);
}

}  // namespace kx
