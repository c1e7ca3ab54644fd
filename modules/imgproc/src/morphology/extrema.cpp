/*
 * Computes running minima and maxima over windows of rows and columns, for each supported depth.
 * extremaOf() picks a table of functions by operation and depth. Some of them regroup the values
 * freely to save steps, which can show in the result when floats hold NaN or negative zeros;
 * isOrderSensitive() detects these, and the functions that work in pairs or straight across rows
 * combine in a fixed order. surroundingValue() supplies what stands in for pixels beyond the
 * border.
 */
#include "imgproc/src/morphology/extrema.hpp"

#include <algorithm>
#include <cmath>
#include <cstring>
#include <utility>

#include "core/src/numbers/lanes.hpp"
#include "core/src/numbers/tables.hpp"

namespace kx {

namespace {

using namespace simd;
template <class T>
using Vector = simd::Vec<T>;

// Of a running value and the next one.
template <class T>
struct MinOp {
    using Value = T;
    // The arguments are not interchangeable for floats. A comparison with NaN is false, so the
    // running value stays: NaN then 1 gives NaN, 1 then NaN gives 1. Of 0 and -0, too, the running
    // one stays.
    KX_SIMD_INLINE T operator()(T running, T next) const { return next < running ? next : running; }
    KX_SIMD_INLINE Vector<T> operator()(Vector<T> running, Vector<T> next) const { return min(next, running); }
};
template <class T>
struct MaxOp {
    using Value = T;
    KX_SIMD_INLINE T operator()(T running, T next) const { return running < next ? next : running; }
    KX_SIMD_INLINE Vector<T> operator()(Vector<T> running, Vector<T> next) const { return max(next, running); }
};

// dst[i] of src[i], src[i + step], ... `Parts` values in all, the last one at i + last.
template <class Op, int Parts, class T>
KX_SIMD_INLINE void combine(const T* src, T* dst, int n, int step, int last) {
    coverRow<T>(n, [=](auto lane, ptrdiff_t i) KX_INLINED {
        using V = decltype(lane);
        V v = get<V>(src + i);
        // The last part is placed by `last` instead of `step`, so it may overlap the one before.
        // Taking a value twice changes no minimum or maximum.
        unrolled<Parts - 2>([&](auto k) { v = Op()(v, get<V>(src + i + (k + 1) * step)); });
        put(dst + i, Op()(v, get<V>(src + i + last)));
    });
}

// Each pass makes a window of up to four smaller ones, which may overlap.
template <class Op, int Parts>
void alongRowsOf(const uchar* src, size_t srcStep, uchar* dst, size_t dstStep, int count, int n, int stride, int ksize,
                 uchar* room) {
    using T = typename Op::Value;
    // Reads n + (ksize - 1) * stride values per row. For ksize 20 the passes make windows of 4,
    // then of 16, and the last step joins two of 16 that start at 0 and 4.
    for (; count > 0; count--, src += srcStep, dst += dstStep) {
        const T* from = reinterpret_cast<const T*>(src);
        // Two buffers take turns, as each pass reads what the previous one wrote. `room` may be
        // null up to ksize 4, where no pass needs it.
        T *to = reinterpret_cast<T*>(room), *other = room ? to + n + (ksize - 1) * stride : nullptr;
        int window = 1;
        for (; ksize > 4 * window; window *= 4) {
            // Each pass yields just as many values beyond n as the later ones still read.
            combine<Op, 4>(from, to, n + (ksize - 4 * window) * stride, window * stride, 3 * window * stride);
            from = to;
            std::swap(to, other);
        }
        combine<Op, Parts>(from, reinterpret_cast<T*>(dst), n, window * stride, (ksize - window) * stride);
    }
}

template <class Op>
void alongRows(const uchar* src, size_t srcStep, uchar* dst, size_t dstStep, int count, int n, int stride, int ksize,
               uchar* room) {
    // The number of windows that the last step joins, which has to agree with the loop in
    // alongRowsOf(): 20 becomes 5, then 2. Only ksize 1 ends at 1, and there the row is copied.
    int parts = ksize;
    while (parts > 4) parts = (parts + 3) / 4;
    constexpr decltype(&alongRows<Op>) byParts[] = {alongRowsOf<Op, 2>, alongRowsOf<Op, 3>, alongRowsOf<Op, 4>};
    if (parts > 1) return byParts[parts - 2](src, srcStep, dst, dstStep, count, n, stride, ksize, room);
    for (; count > 0; count--, src += srcStep, dst += dstStep) std::memcpy(dst, src, n * sizeof(typename Op::Value));
}

// `Count` rows at a time, up to ksize: first what they share, then upwards and downwards what only some of them have.
template <class Op, int Count>
void shareColumns(const uchar* const* rows, uchar* dst, size_t step, int n, int ksize) {
    using T = typename Op::Value;
    // Result r covers rows r to r + ksize - 1, so `rows` needs ksize + Count - 1 entries, and
    // Count must not exceed ksize or no row would be shared. For ksize 5 and Count 4, rows 3 and 4
    // are shared, rows 2 to 0 are added upwards and rows 5 to 7 downwards: 9 steps instead of 16.
    const auto row = [=](int k) { return reinterpret_cast<const T*>(rows[k]); };
    coverRow<T>(n, [=](auto lane, ptrdiff_t i) KX_INLINED {
        using V = decltype(lane);
        V out[Count];
        V v = get<V>(row(Count - 1) + i);
        for (int k = Count; k < ksize; k++) v = Op()(v, get<V>(row(k) + i));
        out[Count - 1] = v;
        unrolled<Count - 1>([&](auto k) {
            constexpr int r = Count - 2 - k;
            out[r] = v = Op()(v, get<V>(row(r) + i));
        });
        if constexpr (Count > 1) v = get<V>(row(ksize) + i);
        unrolled<Count - 1>([&](auto k) {
            constexpr int r = k + 1;
            out[r] = Op()(out[r], v);
            // Left out for the last result, as it would read one row too many.
            if constexpr (r + 1 < Count) v = Op()(v, get<V>(row(ksize + r) + i));
        });
        unrolled<Count>([&](auto r) { put(reinterpret_cast<T*>(dst + r * step) + i, out[r]); });
    });
}

// Four rows at a time of a low, odd ksize: neighbours meet in pairs, which serve several of them.
template <class Op, int ksize>
void shareLowColumns(const uchar* const* rows, uchar* dst, size_t step, int n) {
    using T = typename Op::Value;
    const T* from[ksize + 3];
    for (int k = 0; k < ksize + 3; k++) from[k] = reinterpret_cast<const T*>(rows[k]);
    coverRow<T>(n, [=](auto lane, ptrdiff_t i) KX_INLINED {
        using V = decltype(lane);
        // For ksize 3 the pairs are rows 1, 2 and rows 3, 4. The first with row 0 or row 3 makes
        // results 0 and 1, the second with row 2 or row 5 makes results 2 and 3: 6 steps instead
        // of 8.
        V pairs[ksize / 2 + 1], out[4];
        unrolled<ksize / 2 + 1>(
            [&](auto k) { pairs[k] = Op()(get<V>(from[2 * k + 1] + i), get<V>(from[2 * k + 2] + i)); });
        unrolled<2>([&](auto k) {
            V v = pairs[k];
            unrolled<ksize / 2 - 1>([&](auto j) { v = Op()(v, pairs[k + 1 + j]); });
            out[2 * k] = Op()(v, get<V>(from[2 * k] + i));
            out[2 * k + 1] = Op()(v, get<V>(from[2 * k + ksize] + i));
        });
        unrolled<4>([&](auto k) { put(reinterpret_cast<T*>(dst + k * step) + i, out[k]); });
    });
}

// Up to `Most` rows at a time.
template <class Op, int Most>
void downColumns(const uchar* const* rows, uchar* dst, size_t step, int count, int n, int ksize) {
    constexpr decltype(&shareLowColumns<Op, 3>) low[] = {shareLowColumns<Op, 3>, shareLowColumns<Op, 5>,
                                                         shareLowColumns<Op, 7>};
    // shareColumns() could take only two rows at a time for ksize 3, because it is bound by ksize.
    const bool isLow = Most >= 4 && (ksize == 3 || ksize == 5 || ksize == 7);
    while (count > 0) {
        // The largest group that fits the rows left, the window and `Most`. With 45 rows and ksize
        // 11 the groups are five of 8, one of 4 and one of 1.
        const int most = std::min({count, ksize, Most});
        int done = 1;
        if (isLow && count >= 4)
            low[ksize / 2 - 1](rows, dst, step, n), done = 4;
        else if (most >= 32)
            shareColumns<Op, 32>(rows, dst, step, n, ksize), done = 32;
        else if (most >= 8)
            shareColumns<Op, 8>(rows, dst, step, n, ksize), done = 8;
        else if (most >= 4)
            shareColumns<Op, 4>(rows, dst, step, n, ksize), done = 4;
        else if (most >= 2)
            shareColumns<Op, 2>(rows, dst, step, n, ksize), done = 2;
        else
            shareColumns<Op, 1>(rows, dst, step, n, ksize);
        rows += done;
        dst += done * step;
        count -= done;
    }
}

// Combines in the same order as downColumns() with `Most` = 2: of two neighbours, first what they
// share, beginning at the second, then the value that only one of them has. An odd last pixel runs
// straight through its window.
template <class Op>
void alongRowInPairs(const uchar* src_, uchar* dst_, int pixels, int cn, int ksize) {
    using T = typename Op::Value;
    const T* const src = reinterpret_cast<const T*>(src_);
    T* const dst = reinterpret_cast<T*>(dst_);
    if (ksize == 1) {
        std::memcpy(dst, src, size_t(pixels) * cn * sizeof(T));
        return;
    }
    // The order cannot show in integers, so each window is computed on its own, in vectors.
    if constexpr (std::is_integral_v<T>) {
        coverRow<T>(pixels * cn, [=](auto lane, ptrdiff_t i) KX_INLINED {
            using V = decltype(lane);
            V v = get<V>(src + i);
            for (int k = 1; k < ksize; k++) v = Op()(v, get<V>(src + i + k * cn));
            put(dst + i, v);
        });
    } else {
        const auto extend = [=](T v, const T* from, int n) {
            for (int k = 0; k < n; k++) v = Op()(v, from[k * cn]);
            return v;
        };
        for (int x = 0; x < pixels; x += 2)
            for (int i = x * cn; i < (x + 1) * cn; i++) {
                const T *const first = src + i, *const second = first + cn;
                if (x + 1 < pixels) {
                    const T shared = extend(*second, second + cn, ksize - 2);
                    dst[i] = Op()(shared, *first);
                    dst[i + cn] = Op()(shared, second[(ksize - 1) * cn]);
                } else {
                    dst[i] = extend(*first, second, ksize - 1);
                }
            }
    }
}

// One result row from `count` rows, at least one, combined strictly in the order of the pointers.
// The rows need not be adjacent in memory.
template <class Op>
void acrossRows(const uchar* const* rows, int count, uchar* dst, int n) {
    using T = typename Op::Value;
    constexpr int block = 4 * Vector<T>::lanes;  // four chains of dependent steps side by side
    const auto at = [=](int k, int i) { return reinterpret_cast<const T*>(rows[k]) + i; };
    T* const out = reinterpret_cast<T*>(dst);
    const auto blockAt = [=](int i) {
        Vector<T> v[4];
        unrolled<4>([&](auto j) { v[j] = load<Vector<T>>(at(0, i + j * Vector<T>::lanes)); });
        for (int k = 1; k < count; k++)
            unrolled<4>([&](auto j) { v[j] = Op()(v[j], load<Vector<T>>(at(k, i + j * Vector<T>::lanes))); });
        unrolled<4>([&](auto j) { store(out + i + j * Vector<T>::lanes, v[j]); });
    };
    int done = 0;
    for (; done <= n - block; done += block) blockAt(done);
    coverRow<T>(n - done, [=](auto lane, ptrdiff_t i) KX_INLINED {
        using V = decltype(lane);
        V v = get<V>(at(0, done + i));
        for (int k = 1; k < count; k++) v = Op()(v, get<V>(at(k, done + i)));
        put(out + done + i, v);
    });
}

// True if a float row of n values holds NaN or -0. Without them, values that compare equal are
// also the same bits, so any order gives the same result.
template <class T>
bool isOrderSensitive(const uchar* src, int n) {
    if constexpr (std::is_floating_point_v<T>) {
        const T* const values = reinterpret_cast<const T*>(src);
        Mask<T> found = {};
        bool isFound = false;
        coverRow<T>(n, [&](auto lane, ptrdiff_t i) KX_INLINED {
            using V = decltype(lane);
            const V v = get<V>(values + i);
            // -0 equals 0 in a comparison, so the sign is examined here and the whole bit pattern
            // in the vector branch.
            if constexpr (std::is_same_v<V, T>)
                isFound |= std::isnan(v) || (v == 0 && std::signbit(v));
            else
                found = found | (v != v) | (as<Mask<T>>(v) == as<Mask<T>>(splat<V>(T(-0.0))));
        });
        return isFound || any(found);
    }
    return false;
}

// Filled by position, so the order has to follow the members of Extrema.
template <class Op>
constexpr Extrema extrema = {alongRows<Op>,      downColumns<Op, 32>, alongRowInPairs<Op>,
                             downColumns<Op, 2>, acrossRows<Op>,      isOrderSensitive<typename Op::Value>};

template <template <class> class Op>
constexpr auto byType = byImageDepth([]<class T> { return &extrema<Op<T>>; });

// lowest(), because min() of a float type is its smallest positive number.
constexpr auto ranges = byDepth(
    []<class T> { return std::pair<double, double>(std::numeric_limits<T>::lowest(), std::numeric_limits<T>::max()); });

}  // namespace

// Channels play no part in the choice. An operation other than the two must be refused first, or
// it would pass for a dilation; a null entry means that the depth is not supported.
const Extrema& extremaOf(int op, int type, const char* function) {
    KX_AssertIn(function, op == MORPH_ERODE || op == MORPH_DILATE);
    const Extrema* const found = (op == MORPH_ERODE ? byType<MinOp> : byType<MaxOp>)[KX_MAT_DEPTH(type)];
    KX_RequireIn(function, found, Error::NotImplemented, format("Unsupported data type (=%d)", type));
    return *found;
}

// The default border becomes a value that loses to every pixel: for bytes 255 when eroding, so
// that min(255, 37) is 37, and 0 when dilating.
Scalar surroundingValue(int op, int type, const Scalar& borderValue, bool hasPixel) {
    if (borderValue != morphDefaultBorder()) return borderValue;
    // The largest finite float would win against a pixel of INFINITY when eroding; an infinite
    // border leaves that pixel as it is.
    if (hasPixel && KX_MAT_DEPTH(type) >= KX_32F) return Scalar::all(op == MORPH_ERODE ? INFINITY : -INFINITY);
    const auto [lowest, highest] = ranges[KX_MAT_DEPTH(type)];
    return Scalar::all(op == MORPH_ERODE ? highest : lowest);
}

}  // namespace kx
