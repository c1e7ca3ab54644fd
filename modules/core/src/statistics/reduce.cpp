// All rows combined into one, or all columns.
//
// The order in which floating-point values meet is part of the result. Down the rows each column adds up by itself, so
// the vectors lie across columns. Along a row the even columns meet in one partial result and the odd ones in another.
#include "core/src/statistics/sums.hpp"

#include <climits>

#include "core/src/arrays/outputs.hpp"
#include "core/src/numbers/row_loops.hpp"
#include "core/src/numbers/tables.hpp"
#include "core/src/statistics/byte_distance.hpp"
#include "kestrix2/core/matrix_operations.hpp"

namespace kx {

namespace {

struct Sum {
    template <class T>
    T operator()(T a, T b) const {
        return a + b;
    }
};
struct Largest {  // a NaN is passed over, unless it comes first
    template <class T>
    T operator()(T a, T b) const {
        return a < b ? b : a;
    }
    template <class T>
    simd::Vec<T> operator()(simd::Vec<T> a, simd::Vec<T> b) const {
        return simd::max(a, b);
    }
};
struct Smallest {
    template <class T>
    T operator()(T a, T b) const {
        return b < a ? b : a;
    }
    template <class T>
    simd::Vec<T> operator()(simd::Vec<T> a, simd::Vec<T> b) const {
        return simd::min(a, b);
    }
};

constexpr size_t stripOf(size_t size) { return 4096 / size; }  // values that stay in the first-level cache

// Joins rows to the `n` values of `part`.
template <class Op, class S, class D>
void joinRows(const uchar* src, size_t step, int rows, size_t n, D* __restrict part) {
    int y = 0;
    const auto join = [&](auto together) {
        for (; together <= rows - y; y += together, src += together * step)
            for (size_t i = 0; i < n; i++)
                for (int r = 0; r < together; r++)
                    part[i] = Op()(part[i], static_cast<D>(reinterpret_cast<const S*>(src + r * step)[i]));
    };
    join(std::integral_constant<int, 4>());
    join(std::integral_constant<int, 1>());
}

// Values are combined as D.
template <class Op, class S, class D>
void reduceToRow(const Mat& src, const Mat& dst) {
    constexpr size_t strip = stripOf(sizeof(D));
    const size_t width = size_t(src.cols) * src.channels(), step = src.step[0];
    D* const result = const_cast<D*>(dst.ptr<D>());
    for (size_t x = 0; x < width; x += strip) {
        const size_t n = std::min(strip, width - x);
        D part[strip];
        std::copy_n(src.ptr<S>() + x, n, part);
        joinRows<Op, S>(src.ptr() + step + x * sizeof(S), step, src.rows - 1, n, part);
        std::copy_n(part, n, result + x);
    }
}

// Sums of 16-bit values are exact, and faster as integers.
template <class S, class D>
void addShortsToRow(const Mat& src, const Mat& dst) {
    constexpr size_t strip = stripOf(sizeof(int));
    constexpr int most = 1 << 15;  // rows whose sums an int holds
    const size_t width = size_t(src.cols) * src.channels();
    D* const result = const_cast<D*>(dst.ptr<D>());
    std::fill_n(result, width, D(0));
    for (size_t x = 0; x < width; x += strip) {
        const size_t n = std::min(strip, width - x);
        for (int y = 0, rows; y < src.rows; y += rows) {
            rows = std::min(most, src.rows - y);
            int part[strip];
            std::fill_n(part, n, 0);
            joinRows<Sum, S>(src.ptr(y) + x * sizeof(S), src.step[0], rows, n, part);
            for (size_t i = 0; i < n; i++) result[x + i] += static_cast<D>(part[i]);
        }
    }
}

// Several rows at a time: what one of them waits for, the others make use of.
template <class Op, class S, class D, int rows>
void reduceColumns(const uchar* src, size_t step, D* dst, size_t dstep, int cols, ptrdiff_t cn) {
    const auto at = [=](int r, int j) { return static_cast<D>(reinterpret_cast<const S*>(src + r * step)[j * cn]); };
    D even[rows], odd[rows];
    for (int r = 0; r < rows; r++) {
        even[r] = at(r, 0);
        odd[r] = cols > 1 ? at(r, 1) : even[r];
    }
    int j = 2;
    for (; 4 <= cols - j; j += 4)
        for (int r = 0; r < rows; r++) {
            even[r] = Op()(Op()(even[r], at(r, j)), at(r, j + 2));
            odd[r] = Op()(Op()(odd[r], at(r, j + 1)), at(r, j + 3));
        }
    for (; j < cols; j++)
        for (int r = 0; r < rows; r++) even[r] = Op()(even[r], at(r, j));
    for (int r = 0; r < rows; r++) dst[r * dstep] = cols > 1 ? Op()(even[r], odd[r]) : even[r];
}

template <class Op, class S, class D>
void reduceToColumn(const Mat& src, const Mat& dst) {
    constexpr int together = 4;
    const int cn = src.channels();
    const size_t dstep = dst.step[0] / sizeof(D);
    for (int c = 0; c < cn; c++) {
        int y = 0;
        const auto reduce = [&]<int rows>(std::integral_constant<int, rows>) {
            for (; rows <= src.rows - y; y += rows)
                reduceColumns<Op, S, D, rows>(src.ptr(y) + c * sizeof(S), src.step[0],
                                              const_cast<D*>(dst.ptr<D>(y)) + c, dstep, src.cols, cn);
        };
        reduce(std::integral_constant<int, together>());
        reduce(std::integral_constant<int, 1>());
    }
}

// For extrema of integers the order doesn't matter: the vectors lie along the row, and each lane keeps to one channel.
template <class Op, class T>
void extremaToColumn(const Mat& src, const Mat& dst) {
    using V = simd::Vec<T>;
    const size_t values = size_t(src.cols) * src.channels();
    if (src.channels() > 4 || values < 3 * V::lanes) return reduceToColumn<Op, T, T>(src, dst);
    withChannels<1, 2, 3, 4>(src.channels(), [&]<int cn>() {
        constexpr int vectors = cn == 3 ? 3 : 1, step = vectors * V::lanes;
        for (int y = 0; y < src.rows; y++) {
            const T* const row = src.ptr<T>(y);
            V part[vectors];
            for (int k = 0; k < vectors; k++) part[k] = simd::load<V>(row + k * V::lanes);
            for (size_t x = step; x < values; x += step) {
                const T* const p = row + std::min(x, values - step);  // the last step may reach back
                for (int k = 0; k < vectors; k++) part[k] = Op()(part[k], simd::load<V>(p + k * V::lanes));
            }
            T lanes[step];
            for (int k = 0; k < vectors; k++) simd::store(lanes + k * V::lanes, part[k]);
            for (int n = step / 2; n >= cn; n /= 2)
                for (int i = 0; i < n; i++) lanes[i] = Op()(lanes[i], lanes[i + n]);
            std::copy_n(lanes, cn, const_cast<T*>(dst.ptr<T>(y)));
        }
    });
}

// ---- Sums of bytes are exact; those in 32-bit integers wrap ----

template <class D>
D fromTotal(uint64 total) {
    return std::is_same_v<D, int> ? static_cast<D>(static_cast<uint32_t>(total)) : static_cast<D>(total);
}

// Adds up to 256 rows to the totals of `n` columns. A vector adds two columns a lane: the sum of whole lanes, less that
// of their upper bytes, is the sum of the lower ones.
void addRows(const uchar* src, size_t step, int rows, size_t n, uint64* total) {
    using simd::load, simd::u16x16;
    constexpr int together = 16;
    constexpr size_t columns = 32;
    uint16_t both[stripOf(sizeof(uint64)) / 2] = {}, upper[std::size(both)] = {};
    const size_t whole = n - n % columns;
    for (int y = 0; y < rows; y += together, src += together * step) {
        const int end = std::min(together, rows - y);
        for (size_t x = 0; x < whole; x += columns) {
            u16x16 sum = load<u16x16>(both + x / 2), odd = load<u16x16>(upper + x / 2);
            for (int k = 0; k < end; k++) {
                const u16x16 v = load<u16x16>(src + k * step + x);
                sum += v;
                odd += v >> 8;
            }
            simd::store(both + x / 2, sum);
            simd::store(upper + x / 2, odd);
        }
        for (size_t x = whole; x < n; x++)
            for (int k = 0; k < end; k++) total[x] += src[k * step + x];
    }
    for (size_t i = 0; i < whole / 2; i++) {
        total[2 * i] += static_cast<uint16_t>(both[i] - (upper[i] << 8));
        total[2 * i + 1] += upper[i];
    }
}

template <class D>
void addBytesToRow(const Mat& src, const Mat& dst) {
    constexpr size_t strip = stripOf(sizeof(uint64));
    const size_t width = size_t(src.cols) * src.channels();
    D* const result = const_cast<D*>(dst.ptr<D>());
    for (size_t x = 0; x < width; x += strip) {
        const size_t n = std::min(strip, width - x);
        uint64 total[strip] = {};
        for (int y = 0, rows; y < src.rows; y += rows) {
            rows = std::min(256, src.rows - y);
            addRows(src.ptr(y) + x, src.step[0], rows, n, total);
        }
        for (size_t i = 0; i < n; i++) result[x + i] = fromTotal<D>(total[i]);
    }
}

template <class D>
void addBytesToColumn(const Mat& src, const Mat& dst) {
    if (src.cols < 32) return reduceToColumn<Sum, uchar, D>(src, dst);  // short rows, several at a time
    const int cn = src.channels(), most = static_cast<int>(sumLimit(KX_8U));
    const SumFunc add = getSumFunc(KX_8U);
    for (int y = 0; y < src.rows; y++) {
        const uchar* const row = src.ptr(y);
        D* const result = const_cast<D*>(dst.ptr<D>(y));
        if (cn == 1) {
            *result = fromTotal<D>(byteDistance<Term::Magnitude>(row, nullptr, src.cols));
            continue;
        }
        uint64 total[KX_CN_MAX] = {};
        for (int x = 0, n; x < src.cols; x += n) {
            n = std::min(most, src.cols - x);
            int sums[KX_CN_MAX] = {};
            add(row + size_t(x) * cn, nullptr, reinterpret_cast<uchar*>(sums), n, cn);
            for (int c = 0; c < cn; c++) total[c] += sums[c];
        }
        for (int c = 0; c < cn; c++) result[c] = fromTotal<D>(total[c]);
    }
}

// Floats whose sums will be rounded to single precision, where their order doesn't show.
void addFloatsToColumn(const Mat& src, const Mat& dst) {
    const SumFunc add = getSumFunc(KX_32F);
    for (int y = 0; y < src.rows; y++) {
        uchar* const result = const_cast<uchar*>(dst.ptr(y));
        std::memset(result, 0, dst.elemSize());
        add(src.ptr(y), nullptr, result, src.cols, src.channels());
    }
}

// Means that are whole numbers come out as such. A product with 1 / n would miss them.
template <class D>
void divideSums(const Mat& sums, double n, const Mat& means) {
    const int cn = sums.channels();
    forJoinedRuns<1>(
        INT_MAX, INT_MAX,
        [=](const auto& data, int length, int) {
            const double* const sum = reinterpret_cast<const double*>(data[0]);
            D* const mean = reinterpret_cast<D*>(data[1]);
            forValues(0, length * cn, [=](int i) { mean[i] = static_cast<D>(sum[i] / n); });
        },
        sums, means);
}

// ---- Choosing ----

struct Reduction {
    void (*toRow)(const Mat& src, const Mat& dst) = nullptr;
    void (*toColumn)(const Mat& src, const Mat& dst) = nullptr;
};

constexpr auto sums = byDepths([]<class S, class D>() -> Reduction {
    constexpr bool real = std::is_floating_point_v<D> && sizeof(D) >= sizeof(S);
    if constexpr (std::is_same_v<S, uchar> && (real || std::is_same_v<D, int>))
        return {addBytesToRow<D>, addBytesToColumn<D>};
    else if constexpr (real && std::is_integral_v<S> && sizeof(S) == 2)
        return {addShortsToRow<S, D>, reduceToColumn<Sum, S, D>};
    else if constexpr (real && std::is_floating_point_v<S>)
        return {reduceToRow<Sum, S, D>, reduceToColumn<Sum, S, D>};
    else
        return {};
});

template <class Op>
constexpr auto extrema = byImageDepth([]<class T>() -> Reduction {
    if constexpr (std::is_integral_v<T>)
        return {reduceToRow<Op, T, T>, extremaToColumn<Op, T>};
    else
        return {reduceToRow<Op, T, T>, reduceToColumn<Op, T, T>};
});

Reduction choose(int op, int sdepth, int ddepth) {
    if (op == KX_REDUCE_SUM) return sums[ddepth][sdepth];
    if (sdepth != ddepth) return {};
    return op == KX_REDUCE_MAX ? extrema<Largest>[sdepth] : extrema<Smallest>[sdepth];
}

}  // namespace

void reduce(InputArray _src, OutputArray _dst, int dim, int op, int dtype) {
    KX_Assert(_src.dims() <= 2);
    if (dtype < 0) dtype = _dst.fixedType() ? _dst.type() : _src.type();
    KX_Assert(op == KX_REDUCE_SUM || op == KX_REDUCE_MAX || op == KX_REDUCE_MIN || op == KX_REDUCE_AVG);
    Mat src = _src.getMat();
    const bool toRow = dim == 0, average = op == KX_REDUCE_AVG;
    const int rows = toRow ? 1 : src.rows, cols = toRow ? src.cols : 1, combined = toRow ? src.rows : src.cols;
    const int sdepth = src.depth(), ddepth = KX_MAT_DEPTH(dtype), type = KX_MAKETYPE(ddepth, src.channels());

    // The mean of small integers is rounded once, from a sum of its own that has room for them all.
    int sumDepth = ddepth;
    if (average && sdepth <= KX_16S && ddepth <= KX_16S) sumDepth = KX_32S;
    if (average && sdepth == KX_8U && sumDepth == KX_32S && combined > INT_MAX / 255) sumDepth = KX_64F;
    // Floats would lose what is small beside their sum. Sums of bytes are exact, and those of 256 16-bit values.
    const bool isExact = op == KX_REDUCE_SUM && (sdepth == KX_8U || (sdepth <= KX_16S && combined <= 256));
    const bool adds = average || op == KX_REDUCE_SUM;
    if (adds && !isExact && sdepth <= KX_32F && ddepth == KX_32F) sumDepth = KX_64F;
    Reduction kernel = choose(average ? KX_REDUCE_SUM : op, sdepth, sumDepth);
    if (sdepth == KX_32F && sumDepth != ddepth && combined >= 256) kernel.toColumn = addFloatsToColumn;
    KX_Require(kernel.toRow, Error::UnsupportedFormat, "Unsupported combination of input and output array formats");
    KX_Assert(combined > 0 || rows * cols == 0);

    const Mat dst = createOutput(_dst, rows, cols, type, {&src});
    if (dst.empty()) return;
    double room[128];  // for few sums; to allocate them would take as long as to add
    const int sumType = KX_MAKETYPE(sumDepth, src.channels());
    const Mat result = sumDepth == ddepth                                ? dst
                       : dst.total() * src.channels() <= std::size(room) ? Mat(rows, cols, sumType, room)
                                                                         : Mat(rows, cols, sumType);
    (toRow ? kernel.toRow : kernel.toColumn)(src, result);
    if (average && ddepth >= KX_32F)
        (ddepth == KX_32F ? divideSums<float> : divideSums<double>)(result, combined, dst);
    else if (average || result.data != dst.data)
        result.convertTo(dst, type, average ? 1.0 / combined : 1);
}

}  // namespace kx
