// Smoothing that stops at edges.
//
// The recursive filter mixes every pixel with its neighbour before it, and on the way back with the one behind. Strips
// of columns stay in the cache for both ways; rows become such strips by transposition.
#include <cmath>
#include <limits>

#include "core/src/numbers/elementary.hpp"
#include "core/src/numbers/simd.hpp"
#include "kestrix2/core/arithm.hpp"
#include "kestrix2/core/channels.hpp"
#include "kestrix2/core/mathfuncs.hpp"
#include "kestrix2/core/matrix_operations.hpp"
#include "kestrix2/imgproc/color.hpp"
#include "kestrix2/imgproc/filtering.hpp"
#include "kestrix2/photo/hal/domain_filter.hpp"
#include "kestrix2/photo/retouching.hpp"

double myinf = std::numeric_limits<double>::infinity();

using namespace kx;

namespace {

constexpr int passes = 3;
constexpr int stripWidth = 64;  // or what remains

// How far one of the passes smooths: half as far as the one before, and together as far as `sigma`.
float extentOf(int pass, float sigma) {
    return static_cast<float>(double(sigma) * std::sqrt(3.) * (1 << (passes - 1 - pass)) / std::sqrt(63.));
}
float radiusOf(int pass, float sigma) { return extentOf(pass, sigma) * std::sqrt(3.f); }

// What a pixel's influence is multiplied by on the way to the next one.
Mat weightsOf(const Mat& steps, float extent) {
    Mat weights = steps * (-std::sqrt(2.) / extent);
    exp(weights, weights);
    return weights;
}

// Down the columns of a strip and up again. The weights are squared so many times.
template <int squarings>
void mixColumns(Mat strip, const Mat& weights) {
    const auto mix = [&](int y, int neighbour, int weightRow) {
        const float *const from = strip.ptr<float>(neighbour), *const weight = weights.ptr<float>(weightRow);
        float* __restrict const to = strip.ptr<float>(y);
        for (int x = 0; x < strip.cols; x++) {
            float w = weight[x];
            for (int i = 0; i < squarings; i++) w *= w;
            to[x] += w * (from[x] - to[x]);
        }
    };
    for (int y = 1; y < strip.rows; y++) mix(y, y - 1, y);
    for (int y = strip.rows - 2; y >= 0; y--) mix(y, y + 1, y + 1);
}
void mixColumns(Mat strip, const Mat& weights, int pass) {
    pass == 0   ? mixColumns<0>(strip, weights)
    : pass == 1 ? mixColumns<1>(strip, weights)
                : mixColumns<2>(strip, weights);
}

template <class F>
void forStrips(int length, F f) {
    for (int x = 0; x < length; x += stripWidth) f(Range(x, std::min(x + stripWidth, length)));
}

// One pass in each direction, with the weights of the first one. Those along the rows are given by columns.
void mixAlongColumns(std::vector<Mat>& planes, const Mat& weights, int pass) {
    forStrips(weights.cols, [&](Range columns) {
        for (Mat& plane : planes) mixColumns(plane.colRange(columns), weights.colRange(columns), pass);
    });
}
void mixAlongRows(std::vector<Mat>& planes, const Mat& weights, int pass) {
    Mat strip;
    forStrips(weights.cols, [&](Range rows) {
        for (Mat& plane : planes) {
            Mat band = plane.rowRange(rows);
            transpose(band, strip);
            mixColumns(strip, weights.colRange(rows), pass);
            transpose(strip, band);
        }
    });
}

// The place of the first of the n increasing coordinates from `start` on that is greater than `limit`, or n.
int firstAbove(const float* coordinate, int n, int start, float limit) {
    while (start < n && !(coordinate[start] > limit)) start++;
    return start;
}

// Sums of absolute differences over the channels, from each value to the one `next` places on.
void sumSteps(const float* from, const float* to, int channels, float ratio, int n, float* steps) {
    for (int x = 0; x < n; x++) {
        float sum = 0;
        for (int i = x * channels; i < (x + 1) * channels; i++) sum += std::abs(to[i] - from[i]);
        steps[x] = 1 + ratio * sum;
    }
}

// dst(y, x) = src(y + dy, x + dx) - src(y, x), wherever both exist.
void subtractNeighbours(const Mat& src, Mat& dst, int dy, int dx) {
    const Size size(std::max(src.cols - dx, 0), std::max(src.rows - dy, 0));
    KX_Assert(src.depth() == KX_32F && dst.type() == src.type());
    KX_Assert(dst.rows >= size.height && dst.cols >= size.width);
    for (int y = 0; y < size.height; y++) {
        const float *const v = src.ptr<float>(y), *const next = src.ptr<float>(y + dy) + dx * src.channels();
        float* const out = dst.ptr<float>(y);
        for (int i = 0; i < size.width * src.channels(); i++) out[i] = next[i] - v[i];
    }
}

}  // namespace

void Domain_Filter::diffx(const Mat& img, Mat& temp) { subtractNeighbours(img, temp, 0, 1); }
void Domain_Filter::diffy(const Mat& img, Mat& temp) { subtractNeighbours(img, temp, 1, 0); }
void Domain_Filter::getGradientx(const Mat& img, Mat& gx) { subtractNeighbours(img, gx, 0, 1); }
void Domain_Filter::getGradienty(const Mat& img, Mat& gy) { subtractNeighbours(img, gy, 1, 0); }

void Domain_Filter::init(const Mat& img, int flags, float sigma_s, float sigma_r) {
    const int rows = img.rows, cols = img.cols, channels = img.channels();
    KX_Check(!img.empty(), "s >= 0");  // what comes of a width or height of -1
    KX_Check(img.depth() == KX_32F, "img.depth() == KX_32F");
    KX_Check(flags == FILTER_NORMALIZED ? channels == 3 : channels <= 3,
             "flags == FILTER_NORMALIZED ? channels == 3 : channels <= 3");
    const float ratio = sigma_s / sigma_r;
    deriv_horizontal.create(rows, cols, KX_32F);
    deriv_vertical.create(rows, cols, KX_32F);
    deriv_vertical.row(0).setTo(1);
    for (int y = 0; y < rows; y++) {
        const float* const v = img.ptr<float>(y);
        deriv_horizontal.at<float>(y, 0) = 1;
        sumSteps(v, v + channels, channels, ratio, cols - 1, deriv_horizontal.ptr<float>(y) + 1);
        if (y > 0) sumSteps(img.ptr<float>(y - 1), v, channels, ratio, cols, deriv_vertical.ptr<float>(y));
    }
    work = img.clone();
    work_transposed.create(cols, rows, img.type());
    if (flags != FILTER_NORMALIZED) return;

    cum_horizontal = deriv_horizontal.clone();
    cum_vertical = deriv_vertical.clone();
    for (int y = 0; y < rows; y++) {
        float *const h = cum_horizontal.ptr<float>(y), *const v = cum_vertical.ptr<float>(y);
        for (int x = 1; x < cols; x++) h[x] += h[x - 1];
        const float* const above = y > 0 ? cum_vertical.ptr<float>(y - 1) : nullptr;
        for (int x = 0; x < cols && above; x++) v[x] += above[x];
    }
}

void Domain_Filter::compute_Rfilter(Mat& img, Mat& deriv, float sigma_h) {
    std::vector<Mat> planes;
    split(img, planes);
    mixAlongRows(planes, weightsOf(deriv.t(), sigma_h), 0);
    merge(planes, img);
}

void Domain_Filter::compute_boxfilter(Mat& img, Mat& coordinate, Mat& counts, float radius) {
    lower_bound.create(img.size(), KX_32F);
    upper_bound.create(img.size(), KX_32F);
    const int n = img.cols;
    for (int y = 0; y < img.rows; y++) {
        const float* const place = coordinate.ptr<float>(y);
        float *const lower = lower_bound.ptr<float>(y), *const upper = upper_bound.ptr<float>(y);
        for (int x = 0, first = 0, end = 0; x < n; x++) {
            first = firstAbove(place, n, first, place[x] - radius);
            end = firstAbove(place, n, end, place[x] + radius);
            lower[x] = static_cast<float>(first + 1);
            upper[x] = static_cast<float>(end + 1);
        }
    }
    counts = upper_bound - lower_bound;
}

void Domain_Filter::compute_NCfilter(Mat& img, Mat& coordinate, Mat& counts, float radius) {
    KX_Check(img.type() == KX_32FC3, "img.type() == KX_32FC3");
    compute_boxfilter(img, coordinate, counts, radius);
    std::vector<Vec3f> sums(img.cols + 1);  // of all pixels before each
    for (int y = 0; y < img.rows; y++) {
        Vec3f* const pixel = img.ptr<Vec3f>(y);
        const float *const lower = lower_bound.ptr<float>(y), *const upper = upper_bound.ptr<float>(y);
        for (int x = 0; x < img.cols; x++)
            for (int c = 0; c < 3; c++) sums[x + 1][c] = sums[x][c] + pixel[x][c];
        for (int x = 0; x < img.cols; x++) {
            const Vec3f &end = sums[static_cast<int>(upper[x]) - 1], &start = sums[static_cast<int>(lower[x]) - 1];
            for (int c = 0; c < 3; c++) pixel[x][c] = (end[c] - start[c]) / (upper[x] - lower[x]);
        }
    }
}

void Domain_Filter::filter(const Mat& img, Mat& res, float sigma_s, float sigma_r, int flags) {
    init(img, flags, sigma_s, sigma_r);
    if (flags == FILTER_RECURSIVE) {
        std::vector<Mat> planes;
        split(work, planes);
        const float extent = extentOf(0, sigma_s);
        const Mat alongRows = weightsOf(deriv_horizontal.t(), extent), alongColumns = weightsOf(deriv_vertical, extent);
        for (int pass = 0; pass < passes; pass++) {
            mixAlongRows(planes, alongRows, pass);
            mixAlongColumns(planes, alongColumns, pass);
        }
        merge(planes, work);
    }
    if (flags == FILTER_NORMALIZED) {
        Mat coordinate = cum_vertical.t(), counts;
        for (int pass = 0; pass < passes; pass++) {
            const float radius = radiusOf(pass, sigma_s);
            compute_NCfilter(work, cum_horizontal, counts, radius);
            transpose(work, work_transposed);
            compute_NCfilter(work_transposed, coordinate, counts, radius);
            transpose(work_transposed, work);
        }
    }
    res = work;  // the next image gets another one
}

void Domain_Filter::pencil_sketch(const Mat& img, Mat& sketch, Mat& color_res, float sigma_s, float sigma_r,
                                  float shade_factor) {
    init(img, FILTER_NORMALIZED, sigma_s, sigma_r);
    Mat across, down, coordinate = cum_vertical.t();
    compute_boxfilter(work, cum_horizontal, across, radiusOf(0, sigma_s));
    compute_boxfilter(work_transposed, coordinate, down, radiusOf(0, sigma_s));
    sketch = (across + down.t()) * shade_factor;

    Mat lumaAndColor;
    cvtColor(img, lumaAndColor, COLOR_BGR_TO_YCRCB);
    insertChannel(sketch, lumaAndColor, 0);
    cvtColor(lumaAndColor, color_res, COLOR_YCRCB_TO_BGR);
}

void Domain_Filter::find_magnitude(Mat& img, Mat& mag) {
    KX_Check(img.type() == KX_32FC3, "img.type() == KX_32FC3");
    Mat gx, gy;
    Sobel(img, gx, KX_32F, 1, 0);
    Sobel(img, gy, KX_32F, 0, 1);
    mag.create(img.size(), KX_32F);
    for (int y = 0; y < img.rows; y++) {
        const Vec3f *const across = gx.ptr<Vec3f>(y), *const down = gy.ptr<Vec3f>(y);
        float* const out = mag.ptr<float>(y);
        for (int x = 0; x < img.cols; x++) {
            float sum = 0;
            for (int c = 0; c < 3; c++) sum += std::sqrt(across[x][c] * across[x][c] + down[x][c] * down[x][c]);
            out[x] = 1 - sum;
        }
    }
}
