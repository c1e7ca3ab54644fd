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

// The nearest of many: 1,000 queries among 10,000 vectors of 128 values, beside the plain triple loop.
BENCH(batchDistance) {
    const int queries = 1000, count = 10000, length = 128;
    Mat a(queries, length, KX_32F), b(count, length, KX_32F), dist(queries, count, KX_32F), nidx;
    for (int i = 0; i < queries * length; i++) a.ptr<float>()[i] = static_cast<float>(i * 7919 % 1000) / 1000;
    for (int i = 0; i < count * length; i++) b.ptr<float>()[i] = static_cast<float>(i % 1009) / 1009;
    Mat bytesA, bytesB, ints(queries, count, KX_32S);
    a.convertTo(bytesA, KX_8U, 255);
    b.convertTo(bytesB, KX_8U, 255);

    const auto measurePairs = [&](const std::string& name, auto f) { measure(name, copyOf(dist), f); };
    measurePairs("batchDistance, plain loop", [&] {
        for (int i = 0; i < queries; i++)
            for (int j = 0; j < count; j++) {
                const float *p = a.ptr<float>(i), *q = b.ptr<float>(j);
                float sum = 0;
                for (int k = 0; k < length; k++) sum += (p[k] - q[k]) * (p[k] - q[k]);
                dist.at<float>(i, j) = sum;
            }
    });
    measurePairs("batchDistance L2SQR 32F", [&] { batchDistance(a, b, dist, -1, noArray(), NORM_L2SQR); });
    measurePairs("batchDistance L2SQR 32F, nearest 5", [&] {
        Mat nearest;
        batchDistance(a, b, nearest, -1, nidx, NORM_L2SQR, 5);
    });
    measurePairs("batchDistance L2SQR 8U", [&] { batchDistance(bytesA, bytesB, ints, KX_32S, noArray(), NORM_L2SQR); });
    measurePairs("batchDistance L1 8U", [&] { batchDistance(bytesA, bytesB, ints, KX_32S, noArray(), NORM_L1); });
    measurePairs("batchDistance HAMMING 8U", [&] {
        batchDistance(bytesA.colRange(0, 32), bytesB.colRange(0, 32), ints, -1, noArray(), NORM_HAMMING);
    });
}
