/*
 * Times erosion, dilation and opening over a table of images, element shapes and sizes. Every case
 * goes through morphologyEx, once to give the destination its size for the byte count and then
 * under measure. Rectangles of 3, 15 and 51 show how the cost grows with the element, and the
 * cross and ellipse show what other shapes cost.
 */
#include "bench.hpp"
#include "kestrix2/core.hpp"
#include "kestrix2/imgproc/morphology.hpp"

using namespace kx;
using namespace kx::bench;

BENCH(morphology) {
    const auto image = [](Size size, int type) {
        Mat m(size, type);
        RNG(1).fill(m, RNG::UNIFORM, 0, 256);
        return m;
    };
    const Mat bytes1 = image({1920, 1080}, KX_8U), bytes3 = image({1920, 1080}, KX_8UC3);
    const Mat floats1 = image({1920, 1080}, KX_32F), small = image({64, 64}, KX_8U);
    // The table refers to the images instead of holding them, so they have to be declared before
    // it and outlive it.
    const struct {
        const char* name;
        const Mat& src;
        int op, shape, side;
    } cases[] = {
        {"erosion 3x3", bytes1, MORPH_ERODE, MORPH_RECT, 3},
        {"dilation 15x15", bytes1, MORPH_DILATE, MORPH_RECT, 15},
        {"dilation 51x51", bytes1, MORPH_DILATE, MORPH_RECT, 51},
        {"erosion 3x3 of 64x64", small, MORPH_ERODE, MORPH_RECT, 3},
        {"erosion 3x3 8UC3", bytes3, MORPH_ERODE, MORPH_RECT, 3},
        {"erosion 3x3 32F", floats1, MORPH_ERODE, MORPH_RECT, 3},
        {"dilation 15x15 32F", floats1, MORPH_DILATE, MORPH_RECT, 15},
        {"erosion, cross of 3", bytes1, MORPH_ERODE, MORPH_CROSS, 3},
        {"erosion, ellipse of 15", bytes1, MORPH_ERODE, MORPH_ELLIPSE, 15},
        {"opening 3x3", bytes1, MORPH_OPEN, MORPH_RECT, 3},
    };
    for (const auto& c : cases) {
        const Mat element = getStructuringElement(c.shape, Size(c.side, c.side));
        Mat dst;
        morphologyEx(c.src, dst, c.op, element);
        measure(std::string("morphology: ") + c.name, bytes(c.src, dst),
                [&] { morphologyEx(c.src, dst, c.op, element); });
    }
}
