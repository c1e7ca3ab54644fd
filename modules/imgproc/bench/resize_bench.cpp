/*
 * Times resize over every pairing of pixel type and case, except those a type can't take, and then
 * both pyramid steps. Each destination is computed once before measuring, so that it is allocated
 * and its size can be counted. The cases cover fractional ratios such as 1.5 for 720p, whole
 * ratios of 2 and 3, halving along one axis, strong reduction and enlargement.
 */
#include "bench.hpp"
#include "kestrix2/core.hpp"
#include "kestrix2/core/check.hpp"
#include "kestrix2/imgproc/geometry.hpp"

using namespace kx;
using namespace kx::bench;

namespace {

Mat image(int type) {
    Mat m(1080, 1920, type);
    RNG(1).fill(m, RNG::UNIFORM, 0, 256);
    return m;
}

}  // namespace

BENCH(resize) {
    const struct {
        const char* name;
        Size size;
        int interpolation;
    } cases[] = {
        {"to 720p, nearest", Size(1280, 720), INTER_NEAREST},
        {"to 720p, bilinear", Size(1280, 720), INTER_LINEAR},
        {"to 720p, area", Size(1280, 720), INTER_AREA},
        {"to 720p, bicubic", Size(1280, 720), INTER_CUBIC},
        {"to 720p, Lanczos", Size(1280, 720), INTER_LANCZOS4},
        {"to 720p, fixed point", Size(1280, 720), INTER_LINEAR_FIXED_POINT},
        {"to half", Size(960, 540), INTER_LINEAR},
        {"to half the width", Size(960, 1080), INTER_AREA},
        {"to half the height", Size(1920, 540), INTER_AREA},
        {"to a third", Size(640, 360), INTER_AREA},
        {"to 300 x 200, bilinear", Size(300, 200), INTER_LINEAR},
        {"to 300 x 200, area", Size(300, 200), INTER_AREA},
        {"to 4K, bilinear", Size(3840, 2160), INTER_LINEAR},
        {"to 4K, bicubic", Size(3840, 2160), INTER_CUBIC},
    };
    const struct {
        const char* name;
        int type;
    } types[] = {{"8U", KX_8U}, {"8UC3", KX_8UC3}, {"8UC4", KX_8UC4}, {"16U", KX_16U}, {"32F", KX_32F}};
    for (const auto& [typeName, type] : types) {
        const Mat src = image(type);
        // The list holds ratios that allow shortcuts, such as exact halves and thirds, beside 300
        // x 200, whose ratios of 6.4 and 5.4 do not.
        for (const auto& c : cases) {
            // Fixed-point interpolation is left out for floats.
            if (type == KX_32F && c.interpolation == INTER_LINEAR_FIXED_POINT) continue;
            Mat dst;
            // The scale factors are 0 because the size is given.
            const auto run = [&] { resize(src, dst, c.size, 0, 0, c.interpolation); };
            run();
            measure(std::string("resize ") + typeName + ' ' + c.name, bytes(src, dst), run);
        }
    }
}

BENCH(pyramids) {
    for (int type : {KX_8U, KX_8UC3, KX_8UC4, KX_32F, KX_32FC3}) {
        const Mat src = image(type);
        Mat half, twice;
        // The halved image, 960x540, is the source for pyrUp, so it must be computed first;
        // doubling brings it back to 1920x1080.
        pyrDown(src, half);
        pyrUp(half, twice);
        measure("pyrDown " + typeToString(type), bytes(src, half), [&] { pyrDown(src, half); });
        measure("pyrUp " + typeToString(type), bytes(half, twice), [&] { pyrUp(half, twice); });
    }
}
