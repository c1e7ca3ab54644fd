// Thresholds that follow uneven light.
#include <cmath>

#include "core/src/arrays/outputs.hpp"
#include "core/src/arrays/rows.hpp"
#include "core/src/numbers/row_walk.hpp"
#include "kestrix2/core/saturate.hpp"
#include "kestrix2/imgproc/filtering.hpp"
#include "kestrix2/imgproc/measurement.hpp"

namespace kx {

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

    Mat mean;
    constexpr int border = BORDER_REPLICATE | BORDER_ISOLATED;
    if (method == ADAPTIVE_MEAN) {
        boxFilter(src, mean, KX_8U, Size(blockSize, blockSize), Point(-1, -1), true, border);
    } else {
        src.convertTo(mean, KX_32F);
        GaussianBlur(mean, mean, Size(blockSize, blockSize), 0, 0, border);
        mean.convertTo(mean, KX_8U);
    }

    // Both rules compare v - mean with one whole number.
    const uchar value = saturate_cast<uchar>(maxValue);
    const bool inverted = type == THRESH_BINARY_INVERTED;
    const int least = std::clamp(-(inverted ? kxFloor(offset) : kxCeil(offset)), -256, 256);
    forRuns(
        1 << 30,
        [=, above = inverted ? uchar(0) : value, below = inverted ? value : uchar(0)](const auto& p, int n) {
            const uchar *const v = p[0], *const m = p[1];
            uchar* const out = p[2];
            forValues(0, n, [=](int i) { out[i] = v[i] - m[i] > least ? above : below; });
        },
        src, mean, dst);
}

}  // namespace kx
