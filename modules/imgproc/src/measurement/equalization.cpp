// Histograms made even: of a whole image, through one table of new values.
#include "imgproc/src/measurement/byte_histogram.hpp"
#include "kestrix2/core/lut.hpp"
#include "kestrix2/core/saturate.hpp"
#include "kestrix2/imgproc/histogram.hpp"

namespace kx {

// The darkest value becomes 0; a later one the share of the other pixels that are not brighter.
void equalizeHist(InputArray _src, OutputArray _dst) {
    KX_Assert(_src.type() == KX_8UC1);
    if (_src.empty()) return;
    Mat src = _src.getMat();
    const ByteHistogram counts = countBytes(src);
    const int64 total = static_cast<int64>(src.total());
    int darkest = 0;
    while (counts[darkest] == 0) darkest++;

    Mat_<uchar> table(1, 256, uchar(0));
    const float scale = 255.f / static_cast<float>(total - counts[darkest]);
    int64 sum = 0;
    for (int v = darkest + 1; v < 256; v++) {
        sum += counts[v];
        table(0, v) = saturate_cast<uchar>(static_cast<float>(sum) * scale);
    }
    if (counts[darkest] == total) table(0, darkest) = static_cast<uchar>(darkest);
    LUT(src, table, _dst);
}

}  // namespace kx
