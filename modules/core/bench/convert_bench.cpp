/*
 * Times depth conversion for every ordered pair of six depths, equal ones included, plain and
 * scaled.
 */
#include "bench.hpp"
#include "kestrix2/core.hpp"

using namespace kx;
using namespace kx::bench;

BENCH(convertTo) {
    const struct {
        int depth;
        const char* name;
    } depths[] = {{KX_8U, "8U"}, {KX_16U, "16U"}, {KX_16S, "16S"}, {KX_32F, "32F"}, {KX_64F, "64F"}, {KX_16F, "16F"}};
    for (auto s : depths)
        for (auto d : depths) {
            // 100 fits every depth, and so does the scaled 100 * 1.2 + 3 = 123.
            const Mat src(300, 400, s.depth, Scalar(100));
            Mat dst(src.size(), d.depth);
            const std::string pair = std::string(s.name) + " to " + d.name;
            measure("convertTo " + pair, bytes(src, dst), [&] { src.convertTo(dst, d.depth); });
            measure("convertTo " + pair + " scaled", bytes(src, dst), [&] { src.convertTo(dst, d.depth, 1.2, 3); });
        }
    // Negative, so the absolute value has work to do: -100 * 0.5 + 3 = -47 becomes 47.
    const Mat src(300, 400, KX_16S, Scalar(-100));
    Mat dst(src.size(), KX_8U);
    measure("convertScaleAbs 16S", bytes(src, dst), [&] { convertScaleAbs(src, dst, 0.5, 3); });

    const Mat tiny(8, 8, KX_8U, Scalar(100));
    // One byte in and four out for each element; dst can't be counted, as it still has its earlier
    // size and depth.
    measure("convertTo 8U to 32F, 8 x 8", bytes(tiny) * 5, [&] { tiny.convertTo(dst, KX_32F); });
}
