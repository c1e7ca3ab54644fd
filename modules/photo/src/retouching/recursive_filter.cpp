// Every pixel takes on a part of its neighbour before it, and on the way back of the one behind, along the rows and
// along the columns.
//
// Sixteen columns side by side lie in memory as a strip that has no gaps and stays in the cache for both ways. Sixteen
// rows are turned into such a strip, and back. The channels of a pixel follow each other, sixteen values at a time.
#include "photo/src/retouching/recursive_filter.hpp"

#include <cmath>

#include "core/src/numbers/interleave.hpp"
#include "kestrix2/core/convert.hpp"
#include "kestrix2/core/hal/mathfuncs.hpp"

namespace kx {

namespace {

using namespace simd;

constexpr int side = 16, vectors = side / 8;

int stripsIn(int n) { return (n + side - 1) / side; }

// n lines of a strip, down and up again. The weights are squared: the next pass reaches half as far.
template <int cn>
[[gnu::noinline]] void mix(float* strip, float* weights, int n) {
    f32x8 last[cn * vectors], weight[vectors];
    const auto mixLine = [&](int i) KX_INLINED {
        unrolled<cn * vectors>([&](auto k) KX_INLINED {
            float* const place = strip + (i * cn * vectors + k) * 8;
            const f32x8 v = load<f32x8>(place);
            last[k] = v + weight[k % vectors] * (last[k] - v);
            store(place, last[k]);
        });
    };
    unrolled<cn * vectors>([&](auto k) KX_INLINED { last[k] = load<f32x8>(strip + 8 * k); });
    for (int i = 1; i < n; i++) {
        unrolled<vectors>([&](auto k) KX_INLINED { weight[k] = load<f32x8>(weights + i * side + 8 * k); });
        mixLine(i);
    }
    for (int i = n - 1; i > 0; i--) {
        unrolled<vectors>([&](auto k) KX_INLINED {
            weight[k] = load<f32x8>(weights + i * side + 8 * k);
            store(weights + i * side + 8 * k, weight[k] * weight[k]);
        });
        mixLine(i - 1);
    }
}

// What remains of a pixel's influence on the next line: less, the more they differ.
template <int cn>
void weigh(const float* strip, float* weights, int n, float decay, float ratio) {
    for (int i = 1; i < n; i++) {
        const float *const to = strip + i * cn * side, *const from = to - cn * side;
        float* const weight = weights + i * side;
        for (int k = 0; k < side; k++) {
            float sum = 0;
            for (int c = 0; c < cn; c++) sum += std::abs(to[c * side + k] - from[c * side + k]);
            weight[k] = decay * (1 + ratio * sum);
        }
    }
    hal::exp(weights + side, weights + side, (n - 1) * side);
}

// Sixteen lines of a strip to sixteen lines of one in the other direction.
template <int cn>
[[gnu::noinline]] void turn(const float* src, float* dst) {
    for (int c = 0; c < cn; c++)
        for (int y = 0; y < side; y += 8)
            for (int x = 0; x < side; x += 8) {
                f32x8 v[8];
                unrolled<8>([&](auto k) KX_INLINED { v[k] = load<f32x8>(src + ((y + k) * cn + c) * side + x); });
                simd::transpose(v);
                unrolled<8>([&](auto k) KX_INLINED { store(dst + ((x + k) * cn + c) * side + y, v[k]); });
            }
}

template <int cn>
void smooth(const Mat& src, double scale, float sigma_s, float sigma_r, Mat& dst) {
    const int rows = src.rows, cols = src.cols, across = stripsIn(cols), down = stripsIn(rows);
    const size_t height = size_t(down) * side, width = size_t(across) * side;
    constexpr int line = cn * side;
    Mat image(static_cast<int>(height) * across, line, KX_32F), row(1, static_cast<int>(width), KX_32FC(cn), Scalar());
    const auto strip = [&](int x) { return image.ptr<float>(0) + x * height * line; };
    Mat pixels = row.colRange(0, cols);
    float* const values = row.ptr<float>();
    for (int y = 0; y < static_cast<int>(height); y++) {
        if (y < rows) src.row(y).convertTo(pixels, KX_32F, scale);
        for (int x = 0; x < across; x++)
            for (int k = 0; k < vectors; k++) {
                f32x8 v[cn];
                loadChannels(values + (x * side + k * 8) * cn, v);
                for (int c = 0; c < cn; c++) store(strip(x) + y * line + c * side + 8 * k, v[c]);
            }
    }

    Mat alongColumns(static_cast<int>(height) * across, side, KX_32F);
    Mat alongRows(static_cast<int>(width) * down, side, KX_32F), turned(static_cast<int>(width), line, KX_32F);
    const auto columnWeights = [&](int x) { return alongColumns.ptr<float>(0) + x * height * side; };
    const float decay = static_cast<float>(-std::sqrt(2.) / extentOf(0, sigma_s)), ratio = sigma_s / sigma_r;
    for (int x = 0; x < across; x++) weigh<cn>(strip(x), columnWeights(x), rows, decay, ratio);
    for (int pass = 0; pass < 3; pass++) {
        for (int y = 0; y < down; y++) {
            float *const band = turned.ptr<float>(0), *const weights = alongRows.ptr<float>(0) + y * width * side;
            for (int x = 0; x < across; x++) turn<cn>(strip(x) + y * side * line, band + x * side * line);
            if (pass == 0) weigh<cn>(band, weights, cols, decay, ratio);
            mix<cn>(band, weights, cols);
            for (int x = 0; x < across; x++) turn<cn>(band + x * side * line, strip(x) + y * side * line);
        }
        for (int x = 0; x < across; x++) mix<cn>(strip(x), columnWeights(x), rows);
    }

    for (int y = 0; y < rows; y++) {
        for (int x = 0; x < across; x++)
            for (int k = 0; k < vectors; k++) {
                f32x8 v[cn];
                for (int c = 0; c < cn; c++) v[c] = load<f32x8>(strip(x) + y * line + c * side + 8 * k);
                storeChannels(values + (x * side + k * 8) * cn, v);
            }
        dst.depth() == KX_8U ? convertScaleAbs(pixels, dst.row(y), 255) : pixels.copyTo(dst.row(y));
    }
}

}  // namespace

float extentOf(int pass, float sigma) {
    return static_cast<float>(double(sigma) * std::sqrt(3.) * (4 >> pass) / std::sqrt(63.));
}

void requireSmoothable(const Mat& image, bool onlyColor, float sigma_s, float sigma_r) {
    KX_CheckIn("init", !image.empty(), "s >= 0");  // of rows that are a pixel shorter
    KX_CheckIn("init", image.dims <= 2, "img.dims <= 2");
    const int channels = image.channels();
    KX_CheckIn("init", channels == 3 || (channels < 3 && !onlyColor),
               onlyColor ? "img.channels() == 3" : "img.channels() <= 3");
    KX_CheckIn("init", sigma_s > 0 && sigma_r > 0 && std::isfinite(sigma_s / sigma_r),
               "sigma_s > 0 && sigma_r > 0 && isfinite(sigma_s / sigma_r)");
}

void smoothRecursively(const Mat& src, double scale, float sigma_s, float sigma_r, Mat& dst) {
    const auto kernel = src.channels() == 1 ? smooth<1> : src.channels() == 2 ? smooth<2> : smooth<3>;
    kernel(src, scale, sigma_s, sigma_r, dst);
}

}  // namespace kx
