/*
 * Times matrix expressions beside the direct calls for the same result, at 512 x 512 and at 8 x 8,
 * where the cost of building the expression shows.
 */
#include "bench.hpp"
#include "kestrix2/core.hpp"

using namespace kx;
using namespace kx::bench;

BENCH(expressions) {
    for (int n : {512, 8}) {
        const Mat a(n, n, KX_32F, 7), b(n, n, KX_32F, 9);
        Mat d(n, n, KX_32F);
        const auto sized = [n](const char* name) { return std::string(name) + " 32F, " + std::to_string(n); };
        measure(sized("addWeighted"), bytes(a, b, d), [&] { addWeighted(a, 2, b, 3, 0, d); });
        // Computes what addWeighted does above, 2 * 7 + 3 * 9 = 41, so the gap between the two is
        // the price of the notation.
        measure(sized("2 * a + 3 * b"), bytes(a, b, d), [&] { d = 2 * a + 3 * b; });
        measure(sized("add"), bytes(a, b, d), [&] { add(a, b, d); });
        measure(sized("a + b"), bytes(a, b, d), [&] { d = a + b; });
        // Reads a and d and writes d; b is counted only for its equal size.
        measure(sized("d += a"), bytes(a, b, d), [&] { d += a; });
        measure(sized("(a - b).mul(a - b)"), bytes(a, b, d), [&] { d = (a - b).mul(a - b); });
    }
    const Mat image(512, 512, KX_8UC3, Scalar(1, 2, 3));
    Mat d;
    measure("image * 1.5 + Scalar::all(10) 8UC3", copyOf(image), [&] { d = image * 1.5 + Scalar::all(10); });
    measure("image * 1.5 + color 8UC3", copyOf(image), [&] { d = image * 1.5 + Scalar(10, 20, 30); });
}
