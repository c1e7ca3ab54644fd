#include "bench.hpp"
#include "kestrix2/core.hpp"

using namespace kx;
using namespace kx::bench;

BENCH(norm) {
    Mat noise(512, 512, KX_8UC3), mask(512, 512, KX_8U, Scalar(0));
    for (int i = 0; i < 3 * 512 * 512; i++) noise.data[i] = static_cast<uchar>(i * 31 >> 2);
    for (int i = 0; i < 512 * 512; i++) mask.data[i] = i * 7919 % 3 ? 255 : 0;
    const struct {
        const char* name;
        int code;
    } kinds[] = {{"INF", NORM_INF}, {"L1", NORM_L1}, {"L2", NORM_L2}},
      types[] = {{"8U", KX_8U}, {"8UC3", KX_8UC3}, {"32F", KX_32F}};
    for (const auto& type : types) {
        Mat src;
        noise.reshape(1)(Rect(0, 0, 512 * KX_MAT_CN(type.code), 512))
            .convertTo(src, type.code, type.code == KX_32F ? 1 / 255. : 1);
        src = src.reshape(KX_MAT_CN(type.code));
        const Mat other(src.size(), src.type(), Scalar::all(1));
        for (const auto& kind : kinds) {
            const std::string name = std::string("norm ") + kind.name + " " + type.name;
            measure(name, copyOf(src), [&] { norm(src, kind.code); });
            measure(name + ", masked", copyOf(src), [&] { norm(src, kind.code, mask); });
            measure(name + " of a difference", bytes(src, other), [&] { norm(src, other, kind.code); });
        }
    }
    const Mat bytes = noise.reshape(1)(Rect(0, 0, 512, 512)).clone();
    measure("norm HAMMING 8U", copyOf(bytes), [&] { norm(bytes, NORM_HAMMING); });
}
