// Counting and finding what is not zero.
#include "core/src/arrays/outputs.hpp"
#include "core/src/numbers/simd.hpp"
#include "core/src/statistics/sums.hpp"
#include "kestrix2/core/stat.hpp"

namespace kx {

namespace {

// Counts in lanes as wide as the values. Of float, -0 is zero and NaN is not.
template <class T, class Lane>
int countNonZero(const uchar* src_, int len) {
    // A lane gains at most 1 a round, so 255 rounds fit even in 8 bits. For bytes that is 128
    // lanes and up to 32640 values before the lanes are emptied into `count`.
    constexpr int lanes = 128 / sizeof(T), most = 255 * lanes;  // before an 8-bit lane overflows
    const T* src = reinterpret_cast<const T*>(src_);
    int64 count = 0;
    for (; len >= lanes;) {
        Lane counts[lanes] = {};
        // The number of rounds is fixed before `len` changes. Of 40000 bytes, 255 rounds take
        // 32640, the next 57 take 7296, and the last 64 are counted singly below.
        for (int n = std::min(len, most) / lanes; n > 0; n--, src += lanes, len -= lanes)
            for (int k = 0; k < lanes; k++) counts[k] += src[k] != 0;
        for (int k = 0; k < lanes; k++) count += counts[k];
    }
    for (; len > 0; len--) count += *src++ != 0;
    return static_cast<int>(count);
}

}  // namespace

int countSelected(const uchar* mask, int len) { return countNonZero<uint8_t, uint8_t>(mask, len); }

int countNonZero(InputArray _src) {
    using CountFunc = int (*)(const uchar*, int);
    // Signed integers share the function of the unsigned ones, since only equality with 0 matters.
    // Floating-point values need their own, because the bits of -0 aren't all 0. The last depth
    // has none and fails the assertion below.
    static constexpr CountFunc tab[KX_DEPTH_MAX] = {countNonZero<uint8_t, uint8_t>,   countNonZero<uint8_t, uint8_t>,
                                                    countNonZero<uint16_t, uint16_t>, countNonZero<uint16_t, uint16_t>,
                                                    countNonZero<uint32_t, uint32_t>, countNonZero<float, uint32_t>,
                                                    countNonZero<double, uint64_t>,   nullptr};
    const int cn = _src.channels();
    KX_Assert(cn == 1);
    const Mat src = _src.getMat();
    const CountFunc func = tab[src.depth()];
    KX_Assert(func != 0);
    // The total of all runs can exceed an int, so it is added up in 64 bits and checked before it
    // is returned.
    int64 count = 0;
    forJoinedRuns(
        INT_MAX, INT_MAX, [&](auto p, int len, int) { count += func(p[0], len); }, src);
    KX_Assert(count <= INT_MAX);
    return static_cast<int>(count);
}

namespace {

template <class T>
Point* findInRow(const uchar* src, int width, int y, Point* found) {
    using V = simd::Vec<T>;
    constexpr int most = 64;  // share the one branch that can't be foretold
    const T* const row = reinterpret_cast<const T*>(src);
    for (ptrdiff_t x = 0; x < width; x += most) {
        const int n = std::min<ptrdiff_t>(most, width - x);
        uint64_t hits = 0;
        int k = 0;
        // Each comparison gives one bit a lane, moved to where its values are in the block. The 64
        // bits of `hits` are why a block can't be longer.
        for (; k <= n - V::lanes; k += V::lanes)
            hits |= static_cast<uint64_t>(simd::bits(simd::load<V>(row + x + k) != V{})) << k;
        for (; k < n; k++) hits |= static_cast<uint64_t>(row[x + k] != 0) << k;
        // Each round takes the lowest bit and clears it, so points come from left to right. With
        // bits 1 and 4 set at x = 64, they are 65 and 68.
        for (; hits; hits &= hits - 1) *found++ = Point(x + __builtin_ctzll(hits), y);
    }
    return found;
}

}  // namespace

void findNonZero(InputArray _src, OutputArray _idx) {
    Mat src = _src.getMat();
    KX_Assert(src.channels() == 1 && src.dims == 2);
    const int count = countNonZero(src);
    // The points are written through one running pointer, so a matrix with gaps between its rows
    // can't be reused.
    if (count == 0 || (_idx.isMat() && !_idx.isContinuous())) _idx.release();
    if (count == 0) return;

    using FindFunc = Point* (*)(const uchar*, int, int, Point*);
    static constexpr FindFunc tab[KX_DEPTH_MAX] = {
        findInRow<uint8_t>,  findInRow<uint8_t>, findInRow<uint16_t>, findInRow<uint16_t>,
        findInRow<uint32_t>, findInRow<float>,   findInRow<double>,   nullptr};
    // findInRow doesn't check for room. It relies on countNonZero having counted by the same
    // notion of zero.
    Mat idx = createOutput(_idx, count, 1, KX_32SC2, {&src});
    const FindFunc find = tab[src.depth()];
    Point* found = idx.ptr<Point>();
    if (src.cols >= 32 || src.rows < 8) {
        for (int y = 0; y < src.rows; y++) found = find(src.ptr(y), src.cols, y, found);
        return;
    }
    // Short rows are searched as one. The factor divides what is below 2048 by the width.
    const int width = src.cols, most = 2048 / width * width, factor = 65536 / width + 1;
    int y = 0;
    forJoinedRuns(
        most, most,
        [&](auto p, int n, int) {
            // The search gives x within the joined rows, so the new points are then put right in
            // place.
            Point* at = found;
            for (found = find(p[0], n, y, found); at < found; at++) {
                // With width 10 the factor is 6554. For x = 57 the product is 373578, which
                // shifted gives row 5, and column 7 is left.
                const int row = at->x * factor >> 16;
                *at = Point(at->x - row * width, y + row);
            }
            // `most` is a multiple of the width, so a run ends where a row does.
            y += n / width;
        },
        src);
}

}  // namespace kx
