// The smallest and the largest value, and where they stand first.
#include "core/src/numbers/simd.hpp"
#include "core/src/numbers/tables.hpp"
#include "core/src/statistics/sums.hpp"
#include "kestrix2/core/stat.hpp"

namespace kx {

namespace {

using namespace simd;

// The lanes of a vector of T whose mask bytes are not 0.
template <class T>
inline Mask<T> selectedLanes(const uchar* mask) {
    if constexpr (sizeof(T) == 1)
        return load<u8x32>(mask) != u8x32{};
    else if constexpr (sizeof(T) == 2)
        return loadAs<u16x16>(mask) != u16x16{};
    else if constexpr (sizeof(T) == 4)
        return loadAs<s32x8>(mask) != s32x8{};
    else
        return loadAs<f64x4>(std::array<int, 4>{mask[0], mask[1], mask[2], mask[3]}.data()) != f64x4{};
}

struct Extremes {
    double min, max;
    int64 minAt, maxAt;  // values before it; -1 as long as none was found
};

// Takes a value only if it is beyond the one it has: the first of equal values stays, and NaN is never taken. Nor is a
// value from the end of the range that the search starts with.
template <class T>
class Search {
    using V = simd::Vec<T>;
    using Limits = std::numeric_limits<T>;
    static constexpr T lowest = Limits::has_infinity ? -Limits::infinity() : Limits::lowest();
    static constexpr T highest = Limits::has_infinity ? Limits::infinity() : Limits::max();
    static constexpr int vectors = 4, step = vectors * V::lanes, block = 64 * step;

public:
    void scan(const T* src, const uchar* mask, int len) {
        if (len < step)
            scanValues(src, mask, len);
        else if (mask)
            scanBlocks<true>(src, mask, len);
        else
            scanBlocks<false>(src, mask, len);
        done += len;
    }

    Extremes found() const { return {double(min), double(max), minAt, maxAt}; }

private:
    void scanValues(const T* src, const uchar* mask, int len) {
        Search s = *this;  // which no value of src can be a part of, so that it stays in registers
        for (int i = 0; i < len; i++) {
            if (mask && !mask[i]) continue;
            if (src[i] < s.min) {
                s.min = src[i];
                s.minAt = done + i;
            }
            if (src[i] > s.max) {
                s.max = src[i];
                s.maxAt = done + i;
            }
        }
        *this = s;
    }

    // Looks for the place only in blocks that hold a better value. The last step goes back to end with the run: a value
    // seen twice is no better the second time.
    template <bool Masked>
    [[gnu::noinline]] void scanBlocks(const T* src, const uchar* mask, int len) {
        for (int start = 0; start < len; start += block) {
            V low[vectors], high[vectors];
            std::fill_n(low, vectors, splat<V>(min));
            std::fill_n(high, vectors, splat<V>(max));
            const ptrdiff_t end = std::min(len, start + block), last = len - step;
#pragma GCC unroll 2  // so short a loop takes longer at a bad address
            for (ptrdiff_t i = start; i < end; i += step)
                for (ptrdiff_t k = 0, at = std::min(i, last); k < vectors; k++, at += V::lanes) {
                    V v = load<V>(src + at);
                    if constexpr (Masked && std::is_floating_point_v<T>)  // NaN where the mask is 0
                        v = as<V>(as<Mask<T>>(v) | ~selectedLanes<T>(mask + at));
                    if constexpr (Masked && std::is_integral_v<T>) {
                        const Mask<T> m = selectedLanes<T>(mask + at);
                        low[k] = simd::min(select(m, v, low[k]), low[k]);
                        high[k] = simd::max(select(m, v, high[k]), high[k]);
                    } else {
                        low[k] = simd::min(v, low[k]);
                        high[k] = simd::max(v, high[k]);
                    }
                }
            for (int k = 1; k < vectors; k++) {
                low[0] = simd::min(low[k], low[0]);
                high[0] = simd::max(high[k], high[0]);
            }
            if (any(low[0] < splat<V>(min))) {
                for (int k = 0; k < V::lanes; k++) min = std::min(min, low[0][k]);
                minAt = place<Masked>(src, mask, start, len, min);
            }
            if (any(high[0] > splat<V>(max))) {
                for (int k = 0; k < V::lanes; k++) max = std::max(max, high[0][k]);
                maxAt = place<Masked>(src, mask, start, len, max);
            }
            if (min == lowest && max == highest) return;
        }
    }

    // The first place of a value that is known to stand at `start` or behind. Takes over the sign if it is a zero.
    template <bool Masked>
    int64 place(const T* src, const uchar* mask, int start, int len, T& value) const {
        for (int i = start;; i += V::lanes) {
            const int at = std::min(i, len - V::lanes);
            Mask<T> hit = load<V>(src + at) == splat<V>(value);
            if constexpr (Masked) hit &= selectedLanes<T>(mask + at);
            if (!any(hit)) continue;
            value = src[at + first(hit)];
            return done + at + first(hit);
        }
    }

    T min = highest, max = lowest;
    int64 minAt = -1, maxAt = -1, done = 0;
};

template <class T>
Extremes findExtremes(const Mat& src, const Mat& mask) {
    Search<T> search;
    forJoinedRuns(
        INT_MAX, INT_MAX,
        [&](auto p, int len, int) { search.scan(reinterpret_cast<const T*>(p[0]), p[1], len * src.channels()); }, src,
        mask);
    return search.found();
}

void writeIndex(int64 place, const Mat& src, int* idx) {
    if (!idx) return;
    for (int d = src.dims - 1; d >= 0; d--) {
        idx[d] = place < 0 ? -1 : static_cast<int>(place % src.size[d]);
        if (place >= 0) place /= src.size[d];
    }
}

}  // namespace

void minMaxIdx(InputArray _src, double* minVal, double* maxVal, int* minIdx, int* maxIdx, InputArray _mask) {
    const int cn = _src.channels();
    KX_Assert((cn == 1 && (_mask.empty() || _mask.type() == KX_8U)) || (cn > 1 && _mask.empty() && !minIdx && !maxIdx));
    const Mat src = _src.getMat(), mask = takeOptional(_mask);
    static constexpr auto tab = byDepth([]<class T> { return findExtremes<T>; });
    const auto func = tab[src.depth()];
    KX_Assert(func != 0);

    Extremes e = func(src, mask);
    if (e.minAt < 0 && e.maxAt < 0 && !src.empty() && mask.empty()) e.minAt = 0;  // nothing but NaN
    if (e.minAt < 0) e.minAt = e.maxAt;  // nothing but the value that the search started with
    if (e.maxAt < 0) e.maxAt = e.minAt;
    if (e.minAt < 0) e.min = e.max = 0;
    if (minVal) *minVal = e.min;
    if (maxVal) *maxVal = e.max;
    writeIndex(e.minAt, src, minIdx);
    writeIndex(e.maxAt, src, maxIdx);
}

void minMaxLoc(InputArray _img, double* minVal, double* maxVal, Point* minLoc, Point* maxLoc, InputArray mask) {
    KX_Assert(_img.dims() <= 2);
    int minIdx[2], maxIdx[2];
    minMaxIdx(_img, minVal, maxVal, minLoc ? minIdx : nullptr, maxLoc ? maxIdx : nullptr, mask);
    if (_img.empty() && _img.getMat().dims == 0) return;  // no shape, no place
    if (minLoc) *minLoc = Point(minIdx[1], minIdx[0]);
    if (maxLoc) *maxLoc = Point(maxIdx[1], maxIdx[0]);
}

}  // namespace kx
