/*
 * Times Gaussian, box and bilateral smoothing on random images of bytes and floats, at several
 * window sizes. One destination serves all calls, since its type and size follow the source. A
 * blurred picture and a 64x64 image follow, for data and sizes on which the cost may differ.
 */
#include "bench.hpp"
#include "kestrix2/core.hpp"
#include "kestrix2/imgproc/filtering.hpp"

using namespace kx;
using namespace kx::bench;

BENCH(smoothing) {
    Mat dst;
    const auto noise = [](int type, Size size = Size(1920, 1080)) {
        Mat src(size, type);
        RNG(1).fill(src, RNG::UNIFORM, 0, 256);
        return src;
    };
    for (int type : {KX_8UC1, KX_8UC3, KX_32FC1}) {
        const Mat src = noise(type);
        const std::string name = typeToString(type) + ", ";
        // A sigma of 0 lets GaussianBlur derive it from the number of taps.
        for (int n : {3, 13})
            measure("smoothing: Gaussian " + name + std::to_string(n) + " taps", copyOf(src),
                    [&] { GaussianBlur(src, dst, Size(n, n), 0); });
        // Windows from 3 to 51 show whether the cost of a box grows with its size.
        for (int n : {3, 15, 51})
            measure("smoothing: box " + name + std::to_string(n) + " x " + std::to_string(n), copyOf(src),
                    [&] { blur(src, dst, Size(n, n)); });
        measure("smoothing: bilateral " + name + "diameter 9", copyOf(src),
                [&] { bilateralFilter(src, dst, 9, 30, 3); });
    }
    Mat picture = noise(KX_8U);  // whose neighbours differ less than those in noise
    GaussianBlur(picture, picture, Size(9, 9), 0);
    measure("smoothing: bilateral KX_8UC1, diameter 9, smooth", copyOf(picture),
            [&] { bilateralFilter(picture, dst, 9, 30, 3); });
    const Mat small = noise(KX_8U, Size(64, 64));
    measure("smoothing: Gaussian 64 x 64, 13 taps", copyOf(small), [&] { GaussianBlur(small, dst, Size(13, 13), 0); });
    measure("smoothing: box 64 x 64, 3 x 3", copyOf(small), [&] { blur(small, dst, Size(3, 3)); });
}
