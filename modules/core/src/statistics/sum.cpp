// Sums.
#include "core/src/statistics/channel_sums.hpp"
#include "core/src/statistics/sums.hpp"
#include "kestrix2/core/stat.hpp"

namespace kx {

namespace {

using namespace simd;

// A lane of V holds the sum of 256 values.
template <class V, class T, class Sum>
void addRun(const T* src, size_t len, int cn, Sum* sums) {
    constexpr int period = PeriodSums<V>::period;
    if (period % cn || len < 16) {  // few pixels are not worth adding up all places
        for (int c = 0; c < cn; c++) {
            Sum sum = sums[c];
            for (size_t i = 0; i < len; i++) sum += src[i * cn + c];
            sums[c] = sum;
        }
        return;
    }
    for (size_t values = len * cn; values > 0;) {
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
int sum(const uchar* src, const uchar* mask, uchar* sums, int len, int cn) {
    return forSelected(src, mask, len, cn * sizeof(T), [&](const uchar* p, int n) {
        addRun<V>(reinterpret_cast<const T*>(p), n, cn, reinterpret_cast<Sum*>(sums));
    });
}

}  // namespace

SumFunc getSumFunc(int depth) {
    static constexpr SumFunc tab[KX_DEPTH_MAX] = {
        sum<u16x16, uchar, int>, sum<s16x16, schar, int>,   sum<u32x8, ushort, int>,    sum<s32x8, short, int>,
        sum<f64x4, int, double>, sum<f64x4, float, double>, sum<f64x4, double, double>, nullptr};
    return tab[depth];
}

size_t addPixels(const Mat& src, const Mat& mask, SumFunc func, Scalar& total) {
    const int cn = src.channels(), depth = src.depth();
    // Doubles of 16 pixels and more are added up in another order than those of fewer.
    const size_t joined = depth >= KX_32S ? 15 : INT_MAX;
    size_t count = 0;
    forJoinedRuns(
        sumLimit(depth), joined,
        [&](auto p, int len, int) {
            if (depth >= KX_32S) {
                count += func(p[0], p[1], reinterpret_cast<uchar*>(total.val), len, cn);
                return;
            }
            int sums[4] = {};
            count += func(p[0], p[1], reinterpret_cast<uchar*>(sums), len, cn);
            for (int c = 0; c < cn; c++) total[c] += sums[c];
        },
        src, mask);
    return count;
}

Scalar sum(InputArray _src) {
    const Mat src = _src.getMat();
    const int cn = src.channels();
    const SumFunc func = getSumFunc(src.depth());
    KX_Assert(cn <= 4 && func != 0);
    Scalar total;
    addPixels(src, Mat(), func, total);
    return total;
}

}  // namespace kx
