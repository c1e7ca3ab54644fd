// Thresholds that follow uneven light.
#include <cmath>

#include "core/src/arrays/outputs.hpp"
#include "core/src/arrays/rows.hpp"
#include "core/src/numbers/simd.hpp"
#include "kestrix2/core/saturate.hpp"
#include "kestrix2/imgproc/filtering.hpp"
#include "kestrix2/imgproc/measurement.hpp"

namespace kx {

namespace {

// Sets out to `above` where v - mean > least, to `below` elsewhere. `out` may be one of the two.
void compareWithMean(const uchar* v, const uchar* mean, uchar* out, int n, int least, uchar above, uchar below) {
    using namespace simd;
    int x = 0;
    const auto run = [&](auto isAbove) {
        for (; x <= n - 32; x += 32) {
            const auto mask = isAbove(load<u8x32>(v + x), load<u8x32>(mean + x));
            store(out + x, select(mask, splat<u8x32>(above), splat<u8x32>(below)));
        }
    };
    // What is beyond the range of a byte clamps to the right side.
    if (least >= 0)
        run([k = splat<u8x32>(saturate_cast<uchar>(least))](u8x32 a, u8x32 m) { return a > addSaturated(m, k); });
    else
        run([k = splat<u8x32>(saturate_cast<uchar>(-least - 1))](u8x32 a, u8x32 m) { return a >= subSaturated(m, k); });
    for (; x < n; x++) out[x] = v[x] - mean[x] > least ? above : below;
}

}  // namespace

void adaptiveThreshold(InputArray _src, OutputArray _dst, double maxValue, int method, int type, int blockSize,
                       double offset) {
    Mat src = _src.getMat();
    KX_Assert(src.type() == KX_8UC1);
    KX_Assert(blockSize % 2 == 1 && blockSize > 1);
    KX_Assert(src.dims <= 2);
    if (!(maxValue < 0)) {
        KX_Require(method == ADAPTIVE_MEAN || method == ADAPTIVE_GAUSSIAN, Error::BadFlag,
                   "Unknown/unsupported adaptive threshold method");
        KX_Require(type == THRESH_BINARY || type == THRESH_BINARY_INVERTED, Error::BadFlag,
                   "Unknown/unsupported threshold type");
    }
    Mat dst = createOutput(_dst, src, KX_8U, {&src});
    if (maxValue < 0) return void(dst = Scalar());

    Mat mean = overlaps(dst, src) ? Mat(src.size(), KX_8U) : dst;  // each is read before its place is written
    constexpr int border = BORDER_REPLICATE | BORDER_ISOLATED;
    if (method == ADAPTIVE_MEAN) {
        boxFilter(src, mean, KX_8U, Size(blockSize, blockSize), Point(-1, -1), true, border);
    } else {
        Mat smooth;
        src.convertTo(smooth, KX_32F);
        GaussianBlur(smooth, smooth, Size(blockSize, blockSize), 0, 0, border);
        smooth.convertTo(mean, KX_8U);
    }

    // Both rules compare v - mean with one whole number.
    const uchar value = saturate_cast<uchar>(maxValue);
    const bool inverted = type == THRESH_BINARY_INVERTED;
    const double near = std::clamp(offset, -256., 256.);
    const int least = -(inverted ? kxFloor(near) : kxCeil(near));
    forRuns(
        1 << 30,
        [=](const auto& p, int n) {
            compareWithMean(p[0], p[1], p[2], n, least, inverted ? 0 : value, inverted ? value : 0);
        },
        src, mean, dst);
}

}  // namespace kx
