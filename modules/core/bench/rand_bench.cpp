/*
 * Times random fills, normal numbers and shuffling on large arrays, then the exponential of
 * software doubles. The array runs pass measure a copy of the same array to be set beside.
 */
#include "bench.hpp"
#include "kestrix2/core.hpp"

using namespace kx;
using namespace kx::bench;

// 64 MB, like a memcpy of the array itself.
BENCH(filling) {
    const struct {
        const char* name;
        int depth;
        double low, high;
    } cases[] = {{"randu 8U, 256 values", KX_8U, 0, 256},
                 {"randu 8U, 255 values", KX_8U, 0, 255},
                 {"randu 16U, 1000 values", KX_16U, 0, 1000},
                 {"randu 32S, 1000 values", KX_32S, 0, 1000},
                 {"randu 32F", KX_32F, 0, 1},
                 {"randu 64F", KX_64F, 0, 1}};
    for (const auto& c : cases) {
        // Dividing by the element size keeps the bytes equal: 65536 rows for 8U, 8192 for 64F.
        Mat m(65536 / KX_ELEM_SIZE(c.depth), 1024, c.depth, Scalar());
        measure(c.name, copyOf(m), [&] { randu(m, c.low, c.high); });
    }
    Mat m(1024, 1024, KX_32F, Scalar());
    Mat color(16384, 1024, KX_8UC4, Scalar());
    measure("randu 8UC4, a range for each channel", copyOf(color),
            [&] { randu(color, Scalar(), Scalar(255, 7, 99, 1)); });
    measure("randn 32F, 1 million", copyOf(m), [&] { randn(m, 0, 1); });
    measure("randShuffle 32F, 1 million", copyOf(m), [&] { randShuffle(m); });
}

BENCH(softwareFloat) {
    softdouble x(-0.37), sum;
    measure("exp of softdouble, 1000", 64000, [&] {
        // The sum lives outside the lambda, so it carries over from one run to the next.
        for (int i = 0; i < 1000; i++) sum = sum + exp(x);
    });
}
