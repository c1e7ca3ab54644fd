// Values above and below a threshold, which may find itself.
#include <cfloat>
#include <cmath>

#include "core/src/arrays/outputs.hpp"
#include "core/src/arrays/rows.hpp"
#include "core/src/numbers/row_loops.hpp"
#include "core/src/numbers/tables.hpp"
#include "imgproc/src/measurement/byte_histogram.hpp"
#include "kestrix2/core/saturate.hpp"
#include "kestrix2/imgproc/measurement.hpp"

namespace kx {

namespace {

using Kernel = void (*)(const uchar* src, uchar* dst, int n, double thresh, double maxval);

// Every comparison with NaN is false: it becomes 0, or stays where the threshold truncates.
template <class T, int type>
void thresholdRow(const uchar* src_, uchar* dst_, int n, double thresh, double maxval) {
    const T* const src = reinterpret_cast<const T*>(src_);
    T* const dst = reinterpret_cast<T*>(dst_);
    const T t = static_cast<T>(thresh), m = static_cast<T>(maxval);
    forValues(0, n, [=](int i) {
        const T v = src[i];
        if constexpr (type == THRESH_BINARY) dst[i] = v > t ? m : T(0);
        if constexpr (type == THRESH_BINARY_INVERTED) dst[i] = v <= t ? m : T(0);
        if constexpr (type == THRESH_TRUNCATE) dst[i] = v > t ? t : v;
        if constexpr (type == THRESH_TO_ZERO) dst[i] = v > t ? v : T(0);
        if constexpr (type == THRESH_TO_ZERO_INVERTED) dst[i] = v <= t ? v : T(0);
    });
}

// By depth and type of threshold, of which 5 to 7 mean nothing.
constexpr auto kernels = byImageDepth([]<class T>() {
    return std::array<Kernel, 8>{thresholdRow<T, 0>, thresholdRow<T, 1>, thresholdRow<T, 2>, thresholdRow<T, 3>,
                                 thresholdRow<T, 4>};
});

// The value that parts the pixels into the two classes whose means differ most, by their variance. The lowest one of
// equals.
double findOtsu(const Mat& src) {
    const ByteHistogram counts = countBytes(src);
    const double scale = 1. / src.total();
    double mean = 0;
    for (int i = 0; i < 256; i++) mean += i * double(counts[i]);
    mean *= scale;

    double weight1 = 0, mean1 = 0, best = 0;
    int result = 0;
    for (int i = 0; i < 256; i++) {
        const double p = counts[i] * scale;
        mean1 *= weight1;
        weight1 += p;
        const double weight2 = 1 - weight1;
        if (std::min(weight1, weight2) < FLT_EPSILON || std::max(weight1, weight2) > 1. - FLT_EPSILON) continue;
        mean1 = std::fma(i, p, mean1) / weight1;
        const double mean2 = std::fma(-weight1, mean1, mean) / weight2, d = mean1 - mean2;
        const double variance = d * (weight1 * weight2 * d);
        if (variance > best) {
            best = variance;
            result = i;
        }
    }
    return result;
}

// The value farthest below the line from the highest peak to the farther end of the histogram.
double findTriangle(const Mat& src) {
    ByteHistogram counts = countBytes(src);
    int first = 0, last = 255, peak = 0;
    while (first < 255 && counts[first] == 0) first++;
    if (counts[first] == 0) first = 0;
    if (first > 0) first--;
    while (last > 0 && counts[last] == 0) last--;
    if (last < 255) last++;
    for (int i = 1; i < 256; i++)
        if (counts[i] > counts[peak]) peak = i;

    const bool flipped = peak - first < last - peak;
    if (flipped) {
        std::reverse(counts.begin(), counts.end());
        first = 255 - last;
        peak = 255 - peak;
    }
    const double a = counts[peak], b = first - peak;
    double best = 0;
    int result = first;
    for (int i = first + 1; i <= peak; i++) {
        const double distance = a * i + b * counts[i];
        if (distance > best) {
            best = distance;
            result = i;
        }
    }
    result--;
    return flipped ? 255 - result : result;
}

}  // namespace

double threshold(InputArray _src, OutputArray _dst, double thresh, double maxval, int type) {
    Mat src = _src.getMat();
    const int automatic = type & ~7;
    KX_Check(automatic != (THRESH_OTSU | THRESH_TRIANGLE), "automatic_thresh != (KX_THRESH_OTSU | KX_THRESH_TRIANGLE)");
    if (automatic == THRESH_OTSU || automatic == THRESH_TRIANGLE) {
        KX_Assert(src.type() == KX_8UC1);
        thresh = automatic == THRESH_OTSU ? findOtsu(src) : findTriangle(src);
    }
    type &= 7;
    const int depth = src.depth();
    const Kernel kernel = kernels[depth][type];
    KX_Require(kernels[depth][0], Error::UnsupportedFormat, "");

    // Thresholds of integers are integers. Beyond the range of the pixels they leave nothing to compare.
    enum { Compare, Copy, Fill } work = Compare;
    double value = 0;
    if (depth < KX_32F && kernel && thresh != thresh) {  // as for floats, no comparison holds
        work = type == THRESH_TRUNCATE ? Copy : Fill;
    } else if (depth < KX_32F) {
        const int lowest = integerRange[depth][0], highest = integerRange[depth][1];
        const int t = kxFloor(thresh + 0.0);  // -0 becomes 0, which GCC forgets between double, int and double
        maxval = std::clamp(type == THRESH_TRUNCATE ? t : kxRound(maxval), lowest, highest);
        thresh = t;
        const bool allAbove = t < lowest, allBelow = t >= highest;
        if (allAbove || allBelow) {
            const bool copies = type > THRESH_TO_ZERO_INVERTED || (type == THRESH_TRUNCATE && allBelow) ||
                                (type == THRESH_TO_ZERO && allAbove) || (type == THRESH_TO_ZERO_INVERTED && allBelow);
            work = copies ? Copy : Fill;
            if (type == THRESH_TRUNCATE || type == (allAbove ? THRESH_BINARY : THRESH_BINARY_INVERTED)) value = maxval;
        }
    }
    if (work == Compare && !kernel) {  // no such type
        static constexpr const char* names[] = {"", "", "threshGeneric", "thresh_16s", "", "thresh_32f", "thresh_64f"};
        KX_RequireIn(names[depth], depth == KX_8U, Error::BadArgument, "");
        work = Fill;
    }

    Mat dst = createOutput(_dst, src, src.type(), {&src});
    if (work == Copy) {
        src.copyTo(dst);
    } else if (work == Fill) {
        dst.reshape(1) = Scalar(value);  // a scalar has four channels
    } else {
        const auto run = [&](const auto& p, int n, int) { kernel(p[0], p[1], n * src.channels(), thresh, maxval); };
        forJoinedRuns<1>(1 << 30, 1 << 30, run, src, dst);
    }
    return thresh;
}

}  // namespace kx
