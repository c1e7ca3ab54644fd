// Matrix products: D = alpha * A * B + beta * C, and a matrix with itself.
//
// An element is a sum in double precision, scaled and then rounded once. The order of its terms is part of the result.
#include <utility>

#include "core/src/arrays/outputs.hpp"
#include "core/src/linear_algebra/tiles.hpp"
#include "core/src/numbers/row_loops.hpp"
#include "kestrix2/core/arithm.hpp"
#include "kestrix2/core/copy.hpp"
#include "kestrix2/core/hal/linear_algebra.hpp"
#include "kestrix2/core/linear_algebra.hpp"
#include "kestrix2/core/matrix_operations.hpp"

namespace kx {

namespace {

// Partial sums take a term in turn; the first one also takes those that are left.
constexpr int partialSums = 4, longestInFour = 10000;

// The order in which sums take their terms. Where these lie along the rows of B there are partial sums. Long ones are
// cut into blocks, in each of which the first partial sum goes on from the block before.
std::vector<Terms> orderOfTerms(int rows, int cols, int length, bool alongRows) {
    std::vector<Terms> order;
    const auto add = [&](Terms::Use use, int first, int step, int count) {
        if (count > 0) order.push_back({order.empty() ? Terms::Start : use, first, step, count});
    };
    if (!alongRows) {
        constexpr int cached = 256;
        for (int k = 0; k < length; k += cached) add(Terms::Join, k, 1, std::min(cached, length - k));
        return order;
    }
    const int most = 16384 / std::min(std::max(rows, cols), 128);
    const bool isWhole = length <= most || (std::min(rows, cols) <= 64 && length <= longestInFour);
    const int sums = isWhole ? partialSums : 2;
    for (int k = 0, end; k < length; k = end) {
        end = k + most;
        if (isWhole || 8 * int64(end) + most > 8 * int64(length)) end = length;  // takes in a short rest
        const int rounds = (end - k) / sums;
        add(Terms::Join, k, sums, rounds);
        add(Terms::Join, k + rounds * sums, 1, end - k - rounds * sums);
        for (int i = 1; i < sums; i++) add(Terms::Apart, k + i, sums, rounds);
    }
    return order;
}

// All sizes fit. D shares no memory with A or B, and with C only element by element.
struct Product {
    const Mat &A, &B, &C;
    Mat& D;
    double alpha, beta;
    int flags;

    // The lines that meet in the sums.
    MatrixLines rowsOfA() const { return linesOf(A, !(flags & GEMM_1_T)); }
    MatrixLines colsOfB() const { return linesOf(B, flags & GEMM_2_T); }

    // Finishes n sums beside each other, from row i and column j on. Complex numbers come as two rows of parts.
    template <class T, int parts>
    void store(int i, int j, int n, const double* sums, int between = 0) const {
        const bool transposed = flags & GEMM_3_T;
        const size_t step = transposed ? C.step[0] / sizeof(T) : parts;
        const T* c = !C.data ? nullptr : (transposed ? C.ptr<T>(j) + i * parts : C.ptr<T>(i) + j * parts);
        T* d = D.ptr<T>(i) + j * parts;
        for (int part = 0; part < parts; part++, sums += between, d++) {
            if (!c) {
                for (int k = 0; k < n; k++) d[k * parts] = static_cast<T>(sums[k] * alpha);
            } else {
                for (int k = 0; k < n; k++) d[k * parts] = static_cast<T>(sums[k] * alpha + c[k * step] * beta);
                c++;
            }
        }
    }

private:
    static MatrixLines linesOf(const Mat& m, bool rows) {
        return {m.data, rows ? m.rows : m.cols, m.step[!rows], m.step[rows]};
    }
};

// Rows of K elements times a K x K matrix, or such a matrix times columns: the sums have the precision of the matrices.
// A line is read before its products are written, so these may take its place.
template <class T, int K, bool byRows>
void multiplyShort(const Product& p) {
    const auto at = [](const Mat& m, int i, int k) -> T& {
        uchar* const line = byRows ? m.data + i * m.step[0] : m.data + i * sizeof(T);
        return *reinterpret_cast<T*>(byRows ? line + k * sizeof(T) : line + k * m.step[0]);
    };
    const Mat &lines = byRows ? p.A : p.B, &square = byRows ? p.B : p.A;
    T factors[K][K];
    for (int i = 0; i < K; i++)
        for (int k = 0; k < K; k++) factors[i][k] = at(square, k, i);
    const auto multiply = [&](auto addend) {
        forValues(0, byRows ? p.D.rows : p.D.cols, [&](int i) {
            T v[K];
            simd::unrolled<K>([&](auto k) { v[k] = at(lines, i, k); });
            simd::unrolled<K>([&](auto j) {
                T sum = v[0] * factors[j][0];
                simd::unrolled<K - 1>([&](auto k) { sum = std::fma(v[k + 1], factors[j][k + 1], sum); });
                at(p.D, i, j) = static_cast<T>(sum * p.alpha + addend(i, j));
            });
        });
    };
    p.C.data ? multiply([&](int i, int j) { return at(p.C, i, j) * p.beta; }) : multiply([](int, int) { return 0.0; });
}

// Short rows times up to four columns: the lanes are the sums of a row. `apart` says that each term is a partial sum.
template <class T, int K, bool apart>
void multiplyPoints(const Product& p, const MatrixLines& rows, const MatrixLines& columns) {
    using namespace simd;
    constexpr int most = 64;
    const int n = columns.count;
    double factors[K][f64x4::lanes] = {}, sums[most * f64x4::lanes];
    for (int j = 0; j < n; j++)
        for (int k = 0; k < K; k++) factors[k][j] = *columns.at<T>(j, k);
    const bool isWhole = p.D.isContinuous() && (!p.C.data || (p.C.isContinuous() && !(p.flags & GEMM_3_T)));
    for (int i = 0; i < rows.count; i += most) {
        const int count = std::min(most, rows.count - i);
        for (int r = 0; r < count; r++) {
            f64x4 sum = {};
            unrolled<K>([&](auto k) {
                const f64x4 x = splat<f64x4>(*rows.at<T>(i + r, k)), y = load<f64x4>(factors[k]);
                sum = apart ? sum + x * y : fma(x, y, sum);
            });
            simd::store(sums + r * n, sum);  // the next row takes the lanes that are left over
        }
        if (isWhole) {
            p.store<T, 1>(i, 0, count * n, sums);
        } else {
            for (int r = 0; r < count; r++) p.store<T, 1>(i + r, 0, n, sums + r * n);
        }
    }
}

// A column times a row: alpha joins the column.
template <class T, int parts>
void multiplyOuter(Product p) {
    const double alpha = std::exchange(p.alpha, 1);
    const MatrixLines a = p.rowsOfA(), b = p.colsOfB();
    constexpr int most = 64;
    double products[parts][most];
    for (int i = 0; i < a.count; i++) {
        const T* const x = a.at<T>(i, 0);
        const double re = x[0] * alpha, im = parts > 1 ? x[1] * alpha : 0;
        for (int j = 0; j < b.count; j += most) {
            const int n = std::min(most, b.count - j);
            for (int k = 0; k < n; k++) {
                const T* const y = b.at<T>(j + k, 0);
                products[0][k] = parts > 1 ? std::fma(re, double(y[0]), -(im * y[1])) : re * y[0];
                if (parts > 1) products[parts - 1][k] = std::fma(re, double(y[1]), im * y[0]);
            }
            p.store<T, parts>(i, j, n, products[0], most);
        }
    }
}

// ---- One vector times many lines ----

// Elements of a line lie side by side: the lanes are the partial sums.
template <class T, class Store>
void multiplyAlong(const MatrixLines& vector, const MatrixLines& lines, int length, Store store) {
    using namespace simd;
    constexpr int together = 4;
    static_assert(f64x4::lanes == partialSums);
    const T* const v = vector.at<T>(0, 0);
    const int whole = length - length % partialSums;
    for (int i = 0; i < lines.count; i += together) {
        const T* line[together];
        for (int r = 0; r < together; r++) line[r] = lines.at<T>(std::min(i + r, lines.count - 1), 0);
        f64x4 sum[together] = {};
        for (int k = 0; k < whole; k += partialSums) {
            const f64x4 x = loadAs<f64x4>(v + k);
            unrolled<together>([&](auto r) { sum[r] = fma(loadAs<f64x4>(line[r] + k), x, sum[r]); });
        }
        double part[together][partialSums], total[together];
        unrolled<together>([&](auto r) { simd::store(part[r], sum[r]); });
        for (int r = 0; r < together; r++) {
            double& first = part[r][0];
            for (int k = whole; k < length; k++) first = std::fma(double(line[r][k]), double(v[k]), first);
            total[r] = ((first + part[r][1]) + part[r][2]) + part[r][3];
        }
        store(i, std::min(together, lines.count - i), total);
    }
}

// The lines themselves do: they are the lanes. False if there are too few.
template <class T, int sums, class Store>
bool multiplyAcross(const MatrixLines& vector, const MatrixLines& lines, int length, Store store) {
    using namespace simd;
    constexpr int vectors = 8 / sums, together = vectors * f64x4::lanes;
    const int whole = length - length % sums;
    if (lines.count < together) return false;
    for (int done = 0; done < lines.count; done += together) {
        const int i = std::min(done, lines.count - together);  // the last ones with some of those before
        f64x4 sum[sums][vectors] = {};
        const auto add = [&](auto s, int k) {
            const f64x4 x = splat<f64x4>(*vector.at<T>(0, k));
            const T* const y = lines.at<T>(i, k);
            unrolled<vectors>([&](auto v) { sum[s][v] = fma(x, loadAs<f64x4>(y + 4 * v), sum[s][v]); });
        };
        for (int k = 0; k < whole; k += sums) unrolled<sums>([&](auto s) { add(s, k + s); });
        for (int k = whole; k < length; k++) add(std::integral_constant<int, 0>(), k);
        double total[together];
        unrolled<vectors>([&](auto v) {
            unrolled<sums - 1>([&](auto s) { sum[0][v] += sum[s + 1][v]; });
            simd::store(total + 4 * v, sum[0][v]);
        });
        store(done, i + together - done, total + (done - i));
    }
    return true;
}

// Elements of a line lie side by side, but join one sum in turn.
template <class T, class Store>
void multiplyInTurn(const double* vector, const MatrixLines& lines, int length, Store store) {
    constexpr int together = 8;
    for (int i = 0; i < lines.count; i += together) {
        const T* line[together];
        for (int r = 0; r < together; r++) line[r] = lines.at<T>(std::min(i + r, lines.count - 1), 0);
        double sum[together] = {};
        for (int k = 0; k < length; k++)
            simd::unrolled<together>([&](auto r) { sum[r] = std::fma(double(line[r][k]), vector[k], sum[r]); });
        store(i, std::min(together, lines.count - i), sum);
    }
}

// False if the lines lie in another way.
template <class T>
bool multiplyVector(const Product& p, const MatrixLines& a, const MatrixLines& b, int length, bool alongRows) {
    const bool toColumn = b.count == 1;
    const MatrixLines &vector = toColumn ? b : a, &lines = toColumn ? a : b;
    const auto store = [&](int i, int n, const double* sums) {
        if (!toColumn) return p.store<T, 1>(0, i, n, sums);
        for (int k = 0; k < n; k++) p.store<T, 1>(i + k, 0, 1, sums + k);
    };
    if (alongRows && std::max(lines.step, vector.step) == sizeof(T)) {
        multiplyAlong<T>(vector, lines, length, store);
        return true;
    }
    if (!alongRows && lines.step == sizeof(T)) {
        AutoBuffer<double> gathered(length);  // a column of a large matrix leaves the cache before the next lines come
        for (int k = 0; k < length; k++) gathered[k] = *vector.at<T>(0, k);
        multiplyInTurn<T>(gathered.data(), lines, length, store);
        return true;
    }
    if (lines.next != sizeof(T)) return false;
    return alongRows ? multiplyAcross<T, partialSums>(vector, lines, length, store)
                     : multiplyAcross<T, 1>(vector, lines, length, store);
}

// ---- All of them ----

template <class Tile, class T>
void multiply(const Product& p) {
    constexpr int parts = Tile::parts;
    const int length = p.flags & GEMM_1_T ? p.A.rows : p.A.cols;
    if (length == 1) return multiplyOuter<T, parts>(p);
    const MatrixLines a = p.rowsOfA(), b = p.colsOfB();
    const bool alongRows = p.flags & GEMM_2_T || (b.count == 1 && p.B.isContinuous());
    if constexpr (parts == 1) {
        if (p.flags == 0 && (length == a.count || length == b.count)) {
            const bool byRows = length == b.count;
            if (length == 2) return byRows ? multiplyShort<T, 2, true>(p) : multiplyShort<T, 2, false>(p);
            if (length == 3) return byRows ? multiplyShort<T, 3, true>(p) : multiplyShort<T, 3, false>(p);
            if (length == 4) return byRows ? multiplyShort<T, 4, true>(p) : multiplyShort<T, 4, false>(p);
        }
        const bool isVector = std::min(a.count, b.count) == 1, arePoints = b.count <= 4 && length <= 4;
        if (isVector && !(arePoints && a.count >= 16) && (!alongRows || length <= longestInFour))
            if (multiplyVector<T>(p, a, b, length, alongRows)) return;
        if (arePoints) {
            const auto kernel = length == 2   ? multiplyPoints<T, 2, false>
                                : length == 3 ? multiplyPoints<T, 3, false>
                                : alongRows   ? multiplyPoints<T, 4, true>
                                              : multiplyPoints<T, 4, false>;
            return kernel(p, a, b);
        }
        // Points beside each other take one row of a small matrix after the other.
        bool areAcross = std::max(a.count, length) <= 4 && !alongRows && b.next == sizeof(T);
        for (int i = 0; areAcross && i < a.count; i++) {
            const auto store = [&](int j, int n, const double* sums) { p.store<T, 1>(i, j, n, sums); };
            areAcross = multiplyAcross<T, 1>({a.at<uchar>(i, 0), 1, a.next, a.step}, b, length, store);
        }
        if (areAcross) return;
    }
    const auto store = [&](int i0, int j, const double* sums) {
        const int n = std::min(Tile::cols, b.count - j);
        for (int i = i0; i < std::min(i0 + Tile::rows, a.count); i++, sums += parts * Tile::cols)
            p.store<T, parts>(i, j, n, sums, Tile::cols);
    };
    multiplyLines<Tile, T>(a, b, orderOfTerms(a.count, b.count, length, alongRows), store);
}

void multiply(const Product& p) {
    const int type = p.D.type();
    if (p.D.empty()) return;
    if (p.A.empty()) {  // there are no terms
        Mat c;
        if (!p.C.data)
            c = Mat(p.D.size(), type, Scalar());
        else if (p.flags & GEMM_3_T)
            transpose(p.C, c);
        else
            c = p.C;
        return c.convertTo(p.D, type, p.beta);
    }
    const bool isNarrow = p.D.cols <= RealTile<1>::cols;
    const auto kernel = type == KX_32FC1   ? (isNarrow ? multiply<RealTile<1>, float> : multiply<RealTile<3>, float>)
                        : type == KX_64FC1 ? (isNarrow ? multiply<RealTile<1>, double> : multiply<RealTile<3>, double>)
                        : type == KX_32FC2 ? multiply<ComplexTile, float>
                                           : multiply<ComplexTile, double>;
    kernel(p);
}

}  // namespace

void gemm(InputArray _A, InputArray _B, double alpha, InputArray _C, double beta, OutputArray _D, int flags) {
    Mat A = _A.getMat(), B = _B.getMat(), C = beta != 0 ? _C.getMat() : Mat();
    const int type = A.type();
    KX_Assert(type == B.type());
    KX_Check(type == KX_32FC1 || type == KX_64FC1 || type == KX_32FC2 || type == KX_64FC2,
             "(type == (((5) & ((1 << 3) - 1)) + (((1)-1) << 3)) || type == (((6) & ((1 << 3) - 1)) + (((1)-1) << 3)) "
             "|| type == (((5) & ((1 << 3) - 1)) + (((2)-1) << 3)) || type == (((6) & ((1 << 3) - 1)) + (((2)-1) << "
             "3)))");
    KX_Assert(A.dims <= 2 && B.dims <= 2 && C.dims <= 2);
    const bool aT = flags & GEMM_1_T, bT = flags & GEMM_2_T, cT = flags & GEMM_3_T;
    const int rows = aT ? A.cols : A.rows, cols = bT ? B.rows : B.cols, len = bT ? B.cols : B.rows;
    KX_Check((aT ? A.rows : A.cols) == len, aT ? "a_size.height == len" : "a_size.width == len");
    if (C.empty()) {
        C.release();
    } else {
        KX_Assert(C.type() == type);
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
        alpha = simd::toSingle(alpha);
        beta = simd::toSingle(beta);
    }
    multiply({A, B, C, D, alpha, beta, flags});
}

// ---- A matrix and itself ----

namespace {

// scale * m' * m, or with `ata` false the other order. The sums of large matrices are those of `gemm`.
template <class T>
void multiplyByItself(const Mat& m, bool ata, double scale, bool isLarge, Mat& dst) {
    const int n = dst.rows, length = ata ? m.rows : m.cols;
    const MatrixLines lines = {m.data, n, m.step[ata], m.step[!ata]};
    if (isLarge) scale = static_cast<T>(scale);
    const auto multiply = [&]<class Tile>(Tile) {
        const auto store = [&](int i0, int j0, const double* sums) {
            for (int i = i0; i < std::min(i0 + Tile::rows, n); i++, sums += Tile::cols)
                for (int j = std::max(i, j0); j < std::min(j0 + Tile::cols, n); j++)
                    dst.at<T>(i, j) = static_cast<T>(sums[j - j0] * scale);
        };
        multiplyLines<Tile, T>(lines, lines, orderOfTerms(n, n, length, isLarge && !ata), store, true);
    };
    if (!ata && !isLarge)
        multiply(GroupingTile());
    else
        n <= RealTile<1>::cols ? multiply(RealTile<1>()) : multiply(RealTile<3>());
    completeSymm(dst);
}

// The source in the type of the result, less `delta`, which may be a row, a column or one number for all.
Mat difference(const Mat& src, Mat delta, int depth) {
    Mat m = src;
    if (src.depth() != depth) src.convertTo(m, depth);
    if (delta.empty()) return m;
    if (delta.depth() != depth) delta.convertTo(delta, depth);
    if (delta.size() != src.size()) repeat(Mat(delta), src.rows / delta.rows, src.cols / delta.cols, delta);
    Mat result;
    subtract(m, delta, result);
    return result;
}

}  // namespace

void mulTransposed(InputArray _src, OutputArray _dst, bool ata, InputArray _delta, double scale, int dtype) {
    Mat src = _src.getMat(), delta = _delta.getMat();
    const int sdepth = src.depth(), offsetDepth = delta.empty() ? KX_32F : delta.depth(),
              ddepth = std::max({dtype >= 0 ? KX_MAT_DEPTH(dtype) : sdepth, offsetDepth, int(KX_32F)});
    KX_Assert(src.channels() == 1);
    KX_Assert(src.dims <= 2 && delta.dims <= 2);
    if (!delta.empty()) {
        KX_Assert(delta.channels() == 1);
        KX_Check(delta.rows == src.rows || delta.rows == 1, "(delta.rows == src.rows || delta.rows == 1)");
        KX_Check(delta.cols == src.cols || delta.cols == 1, "(delta.cols == src.cols || delta.cols == 1)");
    }
    const bool exact = sdepth == KX_8U || sdepth == KX_16U || sdepth == KX_16S || sdepth == KX_32F || sdepth == ddepth;
    KX_Require(exact && ddepth <= KX_64F, Error::UnsupportedFormat, "");

    const int n = ata ? src.cols : src.rows;
    Mat dst = createOutput(_dst, n, n, ddepth, {&src, &delta});
    if (dst.empty()) return;
    if (src.empty()) {
        dst = Scalar();
        return;
    }
    const Mat m = difference(src, delta, ddepth);
    const bool isLarge = sdepth == ddepth && std::min(m.rows, m.cols) >= 100;
    (ddepth == KX_32F ? multiplyByItself<float> : multiplyByItself<double>)(m, ata, scale, isLarge, dst);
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
    Mat A(m_a, n_a, type, a, astep), B = matrix(length, n_d, flags & GEMM_2_T, b, bstep);
    Mat C = c && beta != 0 ? matrix(m_d, n_d, flags & GEMM_3_T, c, cstep) : Mat();
    Mat D(m_d, n_d, type, d, dstep);
    // Whatever D replaces too early is read from a copy: not C, element by element, nor what multiplyShort reads.
    const bool isShort =
        KX_MAT_CN(type) == 1 && flags == 0 && 2 <= length && length <= 4 && (length == m_d || length == n_d);
    const auto end = [](const Mat& m) { return m.data + m.rows * m.step[0]; };
    const auto keep = [&](Mat& in, bool inPlace) {
        if (in.data >= end(D) || D.data >= end(in)) return;
        if (inPlace ? disturbs(D, in) : overlaps(D, in)) in = in.clone();
    };
    keep(A, isShort);
    keep(B, isShort);
    keep(C, !(flags & GEMM_3_T));
    multiply({A, B, C, D, alpha, beta, flags});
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
