/*
 * Times bilateralFilter with diameter 9 on random 1920x1080 images of bytes and floats with one or
 * three channels, then on a 64x64 image, where the fixed cost of a call weighs more against the
 * few pixels.
 */
#include "bench.hpp"
#include "kestrix2/core.hpp"
#include "kestrix2/imgproc/filtering.hpp"

using namespace kx;
using namespace kx::bench;

BENCH(bilateral) {
    for (int type : {KX_8UC1, KX_8UC3, KX_32FC1, KX_32FC3}) {
        Mat src(1080, 1920, type), dst;
        RNG(1).fill(src, RNG::UNIFORM, 0, 256);
        const std::string name = KX_MAT_DEPTH(type) == KX_8U ? "8U" : "32F";
        measure("bilateral: diameter 9, " + name + "C" + std::to_string(KX_MAT_CN(type)), copyOf(src),
                [&] { bilateralFilter(src, dst, 9, 30, 3); });
    }
    Mat small(64, 64, KX_8U), dst;
    RNG(1).fill(small, RNG::UNIFORM, 0, 256);
    measure("bilateral: diameter 9 of 64x64", copyOf(small), [&] { bilateralFilter(small, dst, 9, 30, 3); });
}
