/*
 * Times norms, plain, masked and of a difference, for three kinds and three types, then distances
 * between all pairs of two sets of vectors. The inputs are random, made once per group or type and
 * only read afterwards.
 */
#include "bench.hpp"
#include "kestrix2/core.hpp"

using namespace kx;
using namespace kx::bench;

namespace {

// Bytes of all values, floats from 0 to 1.
Mat noise(int rows, int cols, int type) {
    Mat m(rows, cols, type);
    // The upper bound of 256 lets bytes reach 255. It goes by depth, so 8UC3 is treated like 8U.
    randu(m, Scalar::all(0), Scalar::all(m.depth() == KX_32F ? 1 : 256));
    return m;
}

}  // namespace

BENCH(norm) {
    const struct {
        const char* name;
        int code;
    } kinds[] = {{"INF", NORM_INF}, {"L1", NORM_L1}, {"L2", NORM_L2}},
      types[] = {{"8U", KX_8U}, {"8UC3", KX_8UC3}, {"32F", KX_32F}};
    const Mat gray = noise(512, 512, KX_8U);
    Mat mask;
    // Of the 256 byte values, 128 to 255 pass, so about half of the pixels are selected, in no
    // regular pattern. The one-channel mask serves all three types.
    compare(gray, 127, mask, CMP_GT);
    for (const auto& type : types) {
        const Mat src = noise(512, 512, type.code), other = noise(512, 512, type.code);
        for (const auto& kind : kinds) {
            const std::string name = std::string("norm ") + kind.name + " " + type.name;
            measure(name, copyOf(src), [&] { norm(src, kind.code); });
            measure(name + ", masked", copyOf(src), [&] { norm(src, kind.code, mask); });
            measure(name + " of a difference", bytes(src, other), [&] { norm(src, other, kind.code); });
        }
    }
    measure("norm HAMMING 8U", copyOf(gray), [&] { norm(gray, NORM_HAMMING); });
}

// The nearest of many: 1,000 queries among 10,000 vectors of 128 values, beside the plain triple loop.
BENCH(batchDistance) {
    // Every measurement covers 1000 * 10000 = 10 million pairs, so a single call of the plain loop
    // already takes 1.28 billion steps.
    const int queries = 1000, count = 10000, length = 128;
    const Mat a = noise(queries, length, KX_32F), b = noise(count, length, KX_32F);
    const Mat bytesA = noise(queries, length, KX_8U), bytesB = noise(count, length, KX_8U);
    Mat dist(queries, count, KX_32F), ints(queries, count, KX_32S), nidx;
    // One yardstick for the whole group, the 40 MB of distances, which keeps the ratios comparable
    // even where only the nearest are returned or the inputs are bytes.
    const auto measurePairs = [&](const std::string& name, auto f) { measure(name, copyOf(dist), f); };
    measurePairs("batchDistance, plain loop", [&] {
        for (int i = 0; i < queries; i++)
            for (int j = 0; j < count; j++) {
                const float *p = a.ptr<float>(i), *q = b.ptr<float>(j);
                float sum = 0;
                // No root is taken, to match NORM_L2SQR below.
                for (int k = 0; k < length; k++) sum += (p[k] - q[k]) * (p[k] - q[k]);
                dist.at<float>(i, j) = sum;
            }
    });
    measurePairs("batchDistance L2SQR 32F", [&] { batchDistance(a, b, dist, -1, noArray(), NORM_L2SQR); });
    measurePairs("batchDistance L2SQR 32F, nearest 5", [&] {
        // Separate from dist, which must keep its full size for the yardstick and the other
        // measurements; here 5 values per query are enough.
        Mat nearest;
        batchDistance(a, b, nearest, -1, nidx, NORM_L2SQR, 5);
    });
    // Whole numbers suffice for bytes: a squared distance is at most 128 * 255 * 255 = 8323200,
    // well within 32 bits.
    measurePairs("batchDistance L2SQR 8U", [&] { batchDistance(bytesA, bytesB, ints, KX_32S, noArray(), NORM_L2SQR); });
    measurePairs("batchDistance L1 8U", [&] { batchDistance(bytesA, bytesB, ints, KX_32S, noArray(), NORM_L1); });
    measurePairs("batchDistance HAMMING 8U", [&] {
        // Views of the first 32 bytes, so 256 bits per vector, while the rows keep their stride of
        // 128.
        batchDistance(bytesA.colRange(0, 32), bytesB.colRange(0, 32), ints, -1, noArray(), NORM_HAMMING);
    });
}
