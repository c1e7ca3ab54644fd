/*
 * Times elementwise math functions on floats, most of them beside a loop over the standard
 * library's version, then table lookups. The inputs are spread over a range in scattered order, so
 * neither branches nor table reads follow an easy pattern.
 */
#include <cmath>

#include "bench.hpp"
#include "kestrix2/core.hpp"

using namespace kx;
using namespace kx::bench;

namespace {

// Values from lo to hi.
Mat ramp(int type, double lo, double hi) {
    Mat m(512, 512, type);
    // 7919 is odd and 262144 = 512 * 512 is a power of two, so the remainders visit each step of
    // the range exactly once. The largest product, 262143 * 7919, still fits an int. For -20 to
    // 20, i = 1 gives about -18.79. The values are written as floats in one run, so type must be
    // KX_32F.
    for (int i = 0; i < 512 * 512; i++)
        m.ptr<float>()[i] = static_cast<float>(lo + (hi - lo) * (i * 7919 % 262144) / 262144);
    return m;
}

}  // namespace

BENCH(math) {
    // x stays positive for log, sqrt and the fractional power; y takes both signs, so the angles
    // cover two quadrants.
    const Mat x = ramp(KX_32F, 0.1, 50), y = ramp(KX_32F, -20, 20);
    Mat a(512, 512, KX_32F), b(512, 512, KX_32F);
    const float *px = x.ptr<float>(), *py = y.ptr<float>();
    float *pa = a.ptr<float>(), *pb = b.ptr<float>();
    const auto standard = [&](const char* name, auto f) {
        // Every standard loop is set against one input and one output, even those with more
        // arrays, so compare its time, not its ratio, with phase or cartToPolar.
        measure(name, bytes(x, a), [=] {
            for (int i = 0; i < 512 * 512; i++) f(i);
        });
    };

    measure("exp 32F", bytes(x, a), [&] { exp(y, a); });
    standard("std::exp", [=](int i) { pa[i] = std::exp(py[i]); });
    measure("log 32F", bytes(x, a), [&] { log(x, a); });
    standard("std::log", [=](int i) { pa[i] = std::log(px[i]); });
    measure("phase 32F", bytes(x, y, a), [&] { phase(x, y, a); });
    standard("std::atan2", [=](int i) { pa[i] = std::atan2(py[i], px[i]); });
    measure("cartToPolar 32F", bytes(x, y, a, b), [&] { cartToPolar(x, y, a, b); });
    standard("std::hypot, std::atan2", [=](int i) {
        pa[i] = std::hypot(px[i], py[i]);
        pb[i] = std::atan2(py[i], px[i]);
    });
    measure("polarToCart 32F", bytes(x, y, a, b), [&] { polarToCart(x, y, a, b); });
    measure("polarToCart 32F, angles alone", bytes(y, a, b), [&] { polarToCart(noArray(), y, a, b); });
    measure("pow 32F", bytes(x, a), [&] { pow(x, 1.7, a); });
    measure("pow 32F, whole power", bytes(x, a), [&] { pow(x, 5, a); });
    measure("sqrt 32F", bytes(x, a), [&] { sqrt(x, a); });
    measure("magnitude 32F", bytes(x, y, a), [&] { magnitude(x, y, a); });
    measure("checkRange 32F", copyOf(x), [&] { checkRange(x); });
}

BENCH(lut) {
    Mat src(512, 512, KX_8U), table(1, 256, KX_8U), wide(1, 256, KX_32F), dst(512, 512, KX_8U),
        wideDst(512, 512, KX_32F);
    // Keeps bits 5 to 12 of the product, which scatters the table reads: the bytes begin 0, 247,
    // 238.
    for (int i = 0; i < 512 * 512; i++) src.data[i] = static_cast<uchar>(i * 7919 >> 5);
    measure("LUT 8U to 8U", bytes(src, dst), [&] { LUT(src, table, dst); });
    measure("LUT 8U to 32F", bytes(src, wideDst), [&] { LUT(src, wide, wideDst); });
    // Each channel has its own table, so every pixel (10, 20, 30) becomes (1, 2, 3).
    const Mat color(512, 512, KX_8UC3, Scalar(10, 20, 30)), tables(1, 256, KX_8UC3, Scalar(1, 2, 3));
    Mat colorDst(color.size(), KX_8UC3);
    measure("LUT 8UC3, a table a channel", bytes(color, colorDst), [&] { LUT(color, tables, colorDst); });
}
