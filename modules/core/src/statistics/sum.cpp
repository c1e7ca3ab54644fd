// Sums.
#include "core/src/statistics/channel_sums.hpp"
#include "core/src/statistics/sums.hpp"
#include "kestrix2/core/stat.hpp"

namespace kx {

namespace {

using namespace simd;

// Adds `len` pixels in runs of `run`. A lane of V holds the sum of 256 values.
template <class V, class T, class Sum>
void addRuns(const T* src, size_t len, size_t run, int cn, Sum* sums) {
    constexpr int period = PeriodSums<V>::period;
    // A place in the vectors must meet the same channel in each period, so the number of channels
    // has to divide it. Otherwise the channels are added one after the other.
    if (period % cn || run < 16) {  // few pixels are not worth adding up all places
        for (int c = 0; c < cn; c++) {
            Sum sum = sums[c];
            for (size_t i = 0; i < len; i++) sum += src[i * cn + c];
            sums[c] = sum;
        }
        return;
    }
    // No vector sum spans two runs, so the rounding of floating-point sums doesn't depend on
    // whether rows were joined.
    for (const T* const end = src + len * cn; src < end;)
        for (size_t values = run * cn; values > 0;) {
            // Each step adds one value to a lane, so a lane takes 256 at most: 256 * 255 = 65280
            // fits 16 unsigned bits, and 256 * -128 = -32768 just fits signed ones. As the
            // channels divide the period, the next part starts at the first channel again.
            const size_t n = std::min<size_t>(values, 256 * period);
            PeriodSums<V> s;
            forSteps<period>(src, n, [&](const T* p) {
                unrolled<s.vectors>([&](auto k) { s.part[k] += loadAs<V>(p + k * V::lanes); });
            });
            s.addTo(sums, cn);
            src += n;
            values -= n;
        }
}

template <class V, class T, class Sum>
int sumRuns(const uchar* src, const uchar* mask, uchar* sums, int len, int run, int cn) {
    return forSelected(src, mask, len, cn * sizeof(T), [&](const uchar* p, int n) {
        addRuns<V>(reinterpret_cast<const T*>(p), n, std::min(run, n), cn, reinterpret_cast<Sum*>(sums));
    });
}

template <class V, class T, class Sum>
int sum(const uchar* src, const uchar* mask, uchar* sums, int len, int cn) {
    // All pixels count as one run here, so the rounding of floating-point sums depends on how
    // callers split them.
    return sumRuns<V, T, Sum>(src, mask, sums, len, len, cn);
}

}  // namespace

SumFunc getSumFunc(int depth) {
    static constexpr SumFunc tab[KX_DEPTH_MAX] = {
        sum<u16x16, uchar, int>, sum<s16x16, schar, int>,   sum<u32x8, ushort, int>,    sum<s32x8, short, int>,
        sum<f64x4, int, double>, sum<f64x4, float, double>, sum<f64x4, double, double>, nullptr};
    return tab[depth];
}

size_t addPixels(const Mat& src, const Mat& mask, SumFunc func, Scalar& total) {
    // Where the order of the additions counts, each run is added up by itself.
    static constexpr auto ordered = byTypes<int, float, double>([]<class T> { return sumRuns<f64x4, T, double>; });
    const auto inRuns = ordered[src.depth()];
    const int cn = src.channels();
    size_t count = 0;
    const auto add = [&](auto p, int len, int run) {
        // These sums are doubles and go straight into the total; func is not called.
        if (inRuns) {
            count += inRuns(p[0], p[1], reinterpret_cast<uchar*>(total.val), len, run, cn);
            return;
        }
        // The ints start from zero at each call and can't overflow within sumLimit pixels: 2^23
        // bytes of 255 add up to 2139095040, just below INT_MAX.
        int sums[4] = {};
        count += func(p[0], p[1], reinterpret_cast<uchar*>(sums), len, cn);
        for (int c = 0; c < cn; c++) total[c] += sums[c];
    };
    forJoinedRuns(sumLimit(src.depth()), INT_MAX, add, src, mask);
    return count;
}

Scalar sum(InputArray _src) {
    const Mat src = _src.getMat();
    const int cn = src.channels();
    const SumFunc func = getSumFunc(src.depth());
    // The int sums in addPixels have room for 4 channels, and func is null for 16F.
    KX_Assert(cn <= 4 && func != 0);
    Scalar total;
    addPixels(src, Mat(), func, total);
    return total;
}

}  // namespace kx
