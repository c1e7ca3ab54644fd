// How much of a corner each pixel is. The gradients around it have a covariance; of a corner both eigenvalues are
// large.
#include <cfloat>
#include <cmath>
#include <optional>

#include "core/src/arrays/outputs.hpp"
#include "core/src/numbers/row_loops.hpp"
#include "core/src/numbers/simd.hpp"
#include "imgproc/src/filters/padded_rows.hpp"
#include "kestrix2/imgproc/filter.hpp"
#include "kestrix2/imgproc/filtering.hpp"
#include "kestrix2/imgproc/measurement.hpp"

namespace kx {

namespace {

// Derivatives of a band of rows, with one more pixel at both ends of each row.
class Gradients {
public:
    Gradients(const Mat& src_, int blockSize, int ksize_, int borderType_)
        : src(src_), ksize(ksize_), borderType(borderType_ & ~BORDER_ISOLATED) {
        // Whatever the block and the depth, an edge from black to white gives 1 with an aperture of 3.
        double gain = std::ldexp(blockSize, ksize > 0 ? ksize - 1 : 2);
        if (ksize < 0) gain *= 2;
        if (src.depth() == KX_8U) gain *= 255;
        scale = 1 / gain;
        if (borderType_ & BORDER_ISOLATED) src = Mat(src.size(), src.type(), src.data, src.step);
        if (src.depth() == KX_8U && ksize == 3 && borderType != BORDER_WRAP)
            bytes.emplace(src, Size(3, 3), Point(1, 1), borderType);
    }

    void compute(int from, int to) {
        constexpr int room = 48;  // for whole vectors
        first = from;
        if (dx.rows != to - from)
            for (Mat* const m : {&dx, &dy}) *m = Mat(to - from, src.cols + room, KX_32F, Scalar());
        if (bytes)
            differentiateBytes();
        else
            differentiate(src.rowRange(from, to));
        for (Mat* const m : {&dx, &dy})
            for (const int x : {-1, src.cols}) {
                const int original = borderInterpolate(x, src.cols, borderType);
                for (int y = 0; y < m->rows; y++)
                    m->at<float>(y, x + 1) = original < 0 ? 0 : m->at<float>(y, original + 1);
            }
    }

    Mat src;
    const int ksize, borderType;
    double scale;

    Mat dx, dy;
    int first = 0;  // their first row in the image

private:
    void differentiate(const Mat& rows) {
        const Mat u = dx.colRange(1, src.cols + 1), v = dy.colRange(1, src.cols + 1);
        if (ksize > 0) {
            Sobel(rows, u, KX_32F, 1, 0, ksize, scale, 0, borderType);
            Sobel(rows, v, KX_32F, 0, 1, ksize, scale, 0, borderType);
        } else {
            Scharr(rows, u, KX_32F, 1, 0, scale, 0, borderType);
            Scharr(rows, v, KX_32F, 0, 1, scale, 0, borderType);
        }
    }

    // The same as `Sobel` gives, both in one pass.
    void differentiateBytes() {
        const int n = src.cols;
        const float weight = static_cast<float>(scale), middle = 2 * weight;
        std::vector<uchar> room(n + 2);
        std::vector<float> sums(6 * size_t(n));
        const auto smoothed = [&](int y) { return &sums[(y + 3) % 3 * 2 * size_t(n)]; };
        for (int y = first - 1; y <= first + dx.rows; y++) {
            const uchar* const p = bytes->read(y, room.data());
            float *const s = smoothed(y), *const d = s + n;
            forValues(0, n, [=](int x) {
                s[x] = std::fma(float(p[x + 2]), weight, std::fma(float(p[x + 1]), middle, p[x] * weight));
                d[x] = static_cast<float>(p[x + 2] - p[x]);
            });
            if (y <= first) continue;
            const float *const above = smoothed(y - 2), *const differences = smoothed(y - 1) + n;
            float *const u = dx.ptr<float>(y - 1 - first) + 1, *const v = dy.ptr<float>(y - 1 - first) + 1;
            forValues(0, n, [=](int x) {
                u[x] = std::fma(above[n + x] + d[x], weight, middle * differences[x]);
                v[x] = s[x] - above[x];
            });
        }
    }

    std::optional<PaddedRows> bytes;
};

// Sums over 3x3 values, down a column of eight pixels. They are those of `boxFilter`: doubles, along a row added from
// the left, along a column with the entering row added and the leaving one subtracted.
class ColumnSums {
public:
    // `values` begin a pixel to the left and have rows of `step`, as the results have. Of the first two rows of an
    // image the sums are not complete yet. If a value that was huge or not finite has left its traces, all is done
    // again with sums that are made afresh.
    template <bool Afresh = false>
    void add(const double* values, int rows, int step, float* out) {
        using namespace simd;
        f64x4 sums[2], first[2], second[2];  // in registers
        unrolled<2>([&](auto k) {
            sums[k] = load<f64x4>(sums_ + 4 * k);
            first[k] = load<f64x4>(first_ + 4 * k);
            second[k] = load<f64x4>(second_ + 4 * k);
        });
        for (int y = 0; y < rows; y++) {
            f64x4 complete[2];
            unrolled<2>([&](auto k) {
                const double* const v = values + y * step + 4 * k;
                const f64x4 entering = load<f64x4>(v) + load<f64x4>(v + 1) + load<f64x4>(v + 2);
                if (Afresh) sums[k] = first[k] + second[k];
                complete[k] = sums[k] + entering;
                sums[k] = complete[k] - first[k];
                first[k] = second[k];
                second[k] = entering;
            });
            store(out + y * step, toFloat(complete[0], complete[1]));
        }
        if (!Afresh) {
            const auto isRight = [&](int k) {
                const f64x4 sum = first[k] + second[k];
                return abs(sums[k] - sum) <= max(splat<f64x4>(0x1p-13), abs(sum) * splat<f64x4>(0x1p-24));
            };
            if (any(~(isRight(0) & isRight(1)))) return add<true>(values, rows, step, out);
        }
        unrolled<2>([&](auto k) {
            store(sums_ + 4 * k, sums[k]);
            store(first_ + 4 * k, first[k]);
            store(second_ + 4 * k, second[k]);
        });
    }

private:
    double sums_[8] = {}, first_[8] = {}, second_[8] = {};  // the last two rows, of which the first leaves next
};

// Calls f(place, n, xx, xy, yy) for all pixels, in runs along a row, with the sums of dx * dx, dx * dy and dy * dy over
// the 3x3 pixels around them. The image is taken in bands that stay in the cache, and these in runs of columns.
template <class F>
void sumBlocks(Gradients& gradients, F f) {
    using namespace simd;
    constexpr int run = 32, step = run + 8;
    constexpr int band = 16, most = band + 2;
    const int rows = gradients.src.rows, cols = gradients.src.cols;
    struct Columns {
        ColumnSums sums[3][run / 8];
    };
    std::vector<Columns> columns((cols - 1) / run + 1);
    constexpr float zeros[step] = {};
    alignas(64) double products[3][most * step];
    alignas(64) float sums[3][most * step];
    for (int top = 0; top < rows; top += band) {
        const int bottom = std::min(top + band, rows);
        gradients.compute(std::max(top - 1, 0), bottom);  // the border below mirrors rows above
        const int first = top > 0 ? top : -1, last = bottom < rows ? bottom - 1 : rows, count = last - first + 1;
        for (int x = 0; x < cols; x += run) {
            for (int i = 0; i < count; i++) {
                const int row = borderInterpolate(first + i, rows, gradients.borderType) - gradients.first;
                const float* const dx = row < 0 ? zeros : gradients.dx.ptr<float>(row) + x;
                const float* const dy = row < 0 ? zeros : gradients.dy.ptr<float>(row) + x;
                double* const out[3] = {&products[0][i * step], &products[1][i * step], &products[2][i * step]};
                unrolled<step / 8>([&](auto k) {
                    const f32x8 u = load<f32x8>(dx + 8 * k), v = load<f32x8>(dy + 8 * k),
                                all[3] = {u * u, u * v, v * v};
                    unrolled<3>([&](auto c) {
                        store(out[c] + 8 * k, toDoubleLow(all[c]));
                        store(out[c] + 8 * k + 4, toDoubleHigh(all[c]));
                    });
                });
            }
            for (int c = 0; c < 3; c++)
                for (int k = 0; k < run; k += 8)
                    columns[x / run].sums[c][k / 8].add(&products[c][k], count, step, &sums[c][k]);
            for (int i = std::max(1 - first, 0); i < count; i++) {
                const float *const xx = &sums[0][i * step], *const xy = &sums[1][i * step],
                                   *const yy = &sums[2][i * step];
                const Point place(x, first + i - 1);
                if (x + run <= cols)
                    f(place, std::integral_constant<int, run>(), xx, xy, yy);
                else
                    f(place, cols - x, xx, xy, yy);
            }
        }
    }
}

// The same for blocks of any size, by the engine of `boxFilter`. It takes the products as three channels: a sum that
// runs along a row waits for each of its additions, and meanwhile the other two go on.
template <class F>
void filterBlocks(Gradients& gradients, int blockSize, F f) {
    const Size size = gradients.src.size();
    const int n = size.width, band = std::max(32, (1 << 14) / (n + 48));
    gradients.compute(0, std::min(band, size.height));  // a wrong aperture is refused before a wrong block
    const auto filter =
        createBoxFilter(KX_32FC3, KX_32FC3, Size(blockSize, blockSize), Point(-1, -1), false, gradients.borderType);
    filter->start(size, size, Point());
    Mat products(1, n, KX_32FC3), sums(std::min(blockSize, size.height), n, KX_32FC3), planes(3, n, KX_32F);
    float *const p = products.ptr<float>(), *const xx = planes.ptr<float>(0), *const xy = planes.ptr<float>(1),
                 *const yy = planes.ptr<float>(2);
    for (int row = 0, y = 0; row < size.height; row++) {
        if (row == gradients.first + gradients.dx.rows) gradients.compute(row, std::min(row + band, size.height));
        const float* const dx = gradients.dx.ptr<float>(row - gradients.first) + 1;
        const float* const dy = gradients.dy.ptr<float>(row - gradients.first) + 1;
        forValues(0, n, [=](int x) {
            p[3 * x] = dx[x] * dx[x];
            p[3 * x + 1] = dx[x] * dy[x];
            p[3 * x + 2] = dy[x] * dy[x];
        });
        const int complete = filter->proceed(products.data, 0, 1, sums.data, static_cast<int>(sums.step));
        for (int i = 0; i < complete; i++, y++) {
            const float* const sum = sums.ptr<float>(i);
            forValues(0, n, [=](int x) {
                xx[x] = sum[3 * x];
                xy[x] = sum[3 * x + 1];
                yy[x] = sum[3 * x + 2];
            });
            f(Point(0, y), n, xx, xy, yy);
        }
    }
}

// Writes f(xx, xy, yy, result) for every pixel, whose result has so many values.
template <int values, class F>
void measureCorners(const Mat& src, OutputArray _dst, int blockSize, int ksize, int borderType, F f) {
    KX_AssertIn("cornerEigenValsVecs", src.type() == KX_8UC1 || src.type() == KX_32FC1);
    KX_AssertIn("cornerEigenValsVecs", src.dims <= 2);
    if (src.empty()) return void(createOutput(_dst, src, KX_32FC(values), {}));

    // A result that fits serves in place, if it lies apart from the source and what is around it. Of several values,
    // any array of floats fits whose rows have room for them.
    const Mat surroundings = WholeImage(src, borderType).around(src);
    const Mat present = _dst.getMat();
    const bool fits = present.depth() == KX_32F && (values > 1 || present.channels() == 1) && present.dims <= 2 &&
                      present.rows == src.rows && present.cols * present.channels() == src.cols * values &&
                      !overlaps(present, surroundings);
    Mat dst = present;
    if (!fits) {
        dst.release();  // but for its allocator
        dst.create(src.size(), KX_32FC(values));
    }

    const auto write = [&](Point first, auto n, const float* xx, const float* xy, const float* yy) {
        float* const out = dst.ptr<float>(first.y) + first.x * values;
        forValues(0, n, [=](int i) { f(xx[i], xy[i], yy[i], out + i * values); });
    };
    Gradients gradients(src, blockSize, ksize, borderType);
    if (blockSize == 3)
        sumBlocks(gradients, write);
    else
        filterBlocks(gradients, blockSize, write);
    if (fits) return;
    const bool keepsMemory = present.type() == dst.type() && present.size == dst.size;
    if (_dst.isMat() && !_dst.fixedSize() && !_dst.fixedType() && !keepsMemory)
        _dst.getMatRef() = dst;
    else
        dst.copyTo(_dst);
}

// The unit eigenvector of the eigenvalue, as rows of a 2x2 matrix with a, b and c tell it. The second row serves where
// the first one is weak, unless it vanishes itself. Inline, or the loop over the pixels isn't turned into vector code.
inline void writeEigenvector(double a, double b, double c, double eigenvalue, float* out) {
    const double u = eigenvalue - a, v = eigenvalue - c;
    const double first = std::abs(b) + std::abs(u), second = std::abs(b) + std::abs(v);
    const bool isSecond = (first < 1e-4) & ((second >= first) | (second >= 1e-12));
    double x = isSecond ? v : b, y = isSecond ? b : u;
    const double size = isSecond ? second : first;
    if (size < 1e-4) {
        const double scale = 1 / (size + FLT_EPSILON);
        x *= scale;
        y *= scale;
    }
    const double norm = 1 / std::sqrt(std::fma(x, x, y * y) + DBL_EPSILON);
    out[0] = static_cast<float>(x * norm);
    out[1] = static_cast<float>(y * norm);
}

}  // namespace

void cornerMinEigenVal(InputArray src, OutputArray dst, int blockSize, int ksize, int borderType) {
    measureCorners<1>(src.getMat(), dst, blockSize, ksize, borderType, [](float a, float b, float c, float* out) {
        const float halfA = a * 0.5f, halfC = c * 0.5f, difference = halfA - halfC;
        *out = halfA + halfC - std::sqrt(std::fma(difference, difference, b * b));
    });
}

void cornerHarris(InputArray src, OutputArray dst, int blockSize, int ksize, double k, int borderType) {
    measureCorners<1>(src.getMat(), dst, blockSize, ksize, borderType, [k](float a, float b, float c, float* out) {
        const double trace = a + c, determinant = std::fma(a, c, -(b * b));
        *out = static_cast<float>(std::fma(-(trace * k), trace, determinant));
    });
}

void cornerEigenValsAndVecs(InputArray src, OutputArray dst, int blockSize, int ksize, int borderType) {
    measureCorners<6>(src.getMat(), dst, blockSize, ksize, borderType, [](double a, double b, double c, float* out) {
        const double mean = (a + c) * 0.5, difference = a - c;
        const double radius = std::sqrt(std::fma(difference * difference, 0.25, b * b));
        out[0] = static_cast<float>(mean + radius);
        out[1] = static_cast<float>(mean - radius);
        writeEigenvector(a, b, c, mean + radius, out + 2);
        writeEigenvector(a, b, c, mean - radius, out + 4);
    });
}

void preCornerDetect(InputArray _src, OutputArray _dst, int ksize, int borderType) {
    const int type = _src.type();
    KX_Assert(type == KX_8UC1 || type == KX_32FC1);
    const Mat src = _src.getMat();
    Mat dx, dy, dxx, dyy, dxy;
    Sobel(src, dx, KX_32F, 1, 0, ksize, 1, 0, borderType);
    Sobel(src, dy, KX_32F, 0, 1, ksize, 1, 0, borderType);
    Sobel(src, dxx, KX_32F, 2, 0, ksize, 1, 0, borderType);
    Sobel(src, dyy, KX_32F, 0, 2, ksize, 1, 0, borderType);
    Sobel(src, dxy, KX_32F, 1, 1, ksize, 1, 0, borderType);
    const double gain = std::ldexp(type == KX_8U ? 255 : 1, ksize - 1), factor = 1 / (gain * (gain * gain));

    Mat dst = createOutput(_dst, src, KX_32F, {});
    if (src.empty()) return;
    for (int row = 0; row < dst.rows; row++) {
        const float *const x = dx.ptr<float>(row), *const y = dy.ptr<float>(row), *const xx = dxx.ptr<float>(row),
                           *const yy = dyy.ptr<float>(row), *const xy = dxy.ptr<float>(row);
        float* const out = dst.ptr<float>(row);
        forValues(0, dst.cols, [=](int i) {
            const float inner = std::fma(x[i] * x[i], yy[i], y[i] * y[i] * xx[i]);
            out[i] = static_cast<float>(std::fma(x[i] * -2 * y[i], xy[i], inner) * factor);
        });
    }
}

}  // namespace kx
