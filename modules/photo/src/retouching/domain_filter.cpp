// Smoothing that stops at edges, and what else can be drawn from them.
#include <algorithm>
#include <cmath>
#include <limits>

#include "core/src/arrays/outputs.hpp"
#include "core/src/numbers/simd.hpp"
#include "kestrix2/core/channels.hpp"
#include "kestrix2/core/mathfuncs.hpp"
#include "kestrix2/core/matrix_operations.hpp"
#include "kestrix2/imgproc/color.hpp"
#include "kestrix2/imgproc/filtering.hpp"
#include "kestrix2/photo/hal/domain_filter.hpp"
#include "kestrix2/photo/retouching.hpp"
#include "photo/src/retouching/recursive_filter.hpp"

double myinf = std::numeric_limits<double>::infinity();

using namespace kx;

namespace {

constexpr int passes = 3;

// A uniform window reaching r to both sides has a standard deviation of r / sqrt(3), so the factor
// turns a spread into a radius: 10 becomes about 17.3.
float radiusOf(int pass, float sigma) { return extentOf(pass, sigma) * std::sqrt(3.f); }

// The place of the first of the n increasing coordinates from `start` on that is greater than `limit`, or n.
int firstAbove(const float* coordinate, int n, int start, float limit) {
    using namespace simd;
    for (; start <= n - 8; start += 8)  // eight at once: how far it is to the next one can't be foreseen
        if (const int steps = first(load<f32x8>(coordinate + start) > splat<f32x8>(limit)); steps < 8)
            return start + steps;
    while (start < n && !(coordinate[start] > limit)) start++;
    // A value equal to the limit is passed over: in 1, 2, 18, 19 the limit 2 leads to index 2.
    return start;
}

// Sums of absolute differences over the channels, from each value to the one `next` places on.
void sumSteps(const float* from, const float* to, int channels, float ratio, int n, float* steps) {
    for (int x = 0; x < n; x++) {
        float sum = 0;
        for (int i = x * channels; i < (x + 1) * channels; i++) sum += std::abs(to[i] - from[i]);
        // A step is at least 1, the distance between pixels, and grows with the color difference:
        // ratio 150 and a sum of 0.1 give 16. Summed up, such steps yield the increasing
        // coordinates that firstAbove needs.
        steps[x] = 1 + ratio * sum;
    }
}

// What the steps along rows get with an image: a value for each pixel.
void requireValues(const Mat& img, const Mat& values) {
    KX_Assert(img.dims <= 2 && values.dims <= 2);
    KX_Assert(values.type() == KX_32FC1 && values.rows >= img.rows && values.cols >= img.cols);
}

// dst(y, x) = src(y + dy, x + dx) - src(y, x), wherever both exist.
void subtractNeighbours(const Mat& _src, Mat& dst, int dy, int dx) {
    // When input and output share memory, a copy keeps the writes from changing values that are
    // still to be read.
    const Mat src = overlaps(dst, _src) ? _src.clone() : _src;
    const Size size(std::max(src.cols - dx, 0), std::max(src.rows - dy, 0));
    KX_Assert(src.depth() == KX_32F && dst.type() == src.type());
    // The output is not allocated here and has to be large enough already. Its last dx columns and
    // dy rows, which have no neighbour, keep what they held.
    KX_Assert(dst.rows >= size.height && dst.cols >= size.width);
    if (size.empty()) return;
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
    requireSmoothable(img, flags == FILTER_NORMALIZED, sigma_s, sigma_r);
    KX_Assert(img.depth() == KX_32F);
    const float ratio = sigma_s / sigma_r;
    deriv_horizontal.create(rows, cols, KX_32F);
    deriv_vertical.create(rows, cols, KX_32F);
    deriv_vertical.row(0).setTo(1);
    for (int y = 0; y < rows; y++) {
        const float* const v = img.ptr<float>(y);
        deriv_horizontal.at<float>(y, 0) = 1;
        // The step from pixel x - 1 to x is stored at x, hence the shift by one; the first column,
        // with no pixel before it, was set to 1. compute_Rfilter relies on this placing.
        sumSteps(v, v + channels, channels, ratio, cols - 1, deriv_horizontal.ptr<float>(y) + 1);
        if (y > 0) sumSteps(img.ptr<float>(y - 1), v, channels, ratio, cols, deriv_vertical.ptr<float>(y));
    }
    work = img.clone();
    work_transposed.create(cols, rows, img.type());
    // Only the windows of the normalized filter need coordinates, so with other flags the
    // cumulative matrices are left as they were.
    if (flags != FILTER_NORMALIZED) return;

    cum_horizontal = deriv_horizontal.clone();
    cum_vertical = deriv_vertical.clone();
    for (int y = 0; y < rows; y++) {
        float *const h = cum_horizontal.ptr<float>(y), *const v = cum_vertical.ptr<float>(y);
        // Steps 1, 1, 16, 1 become the coordinates 1, 2, 18, 19: pixels on either side of an edge
        // end up far apart.
        for (int x = 1; x < cols; x++) h[x] += h[x - 1];
        const float* const above = y > 0 ? cum_vertical.ptr<float>(y - 1) : nullptr;
        for (int x = 0; x < cols && above; x++) v[x] += above[x];
    }
}

void Domain_Filter::compute_Rfilter(Mat& img, Mat& deriv, float sigma_h) {
    KX_Assert(img.depth() == KX_32F);
    requireValues(img, deriv);
    // The weight falls exponentially with the step: if sigma_h is sqrt(2), step 1 gives 0.37 and
    // step 16 about 0.0000001, so almost nothing crosses an edge.
    const Mat weights = deriv * (-std::sqrt(2.) / sigma_h);
    exp(weights, weights);
    const int cn = img.channels(), last = (img.cols - 1) * cn;
    for (int y = 0; y < img.rows; y++) {
        float* const v = img.ptr<float>(y);
        const float* const weight = weights.ptr<float>(y);
        // Each value moves towards its already smoothed left neighbour, so one run carries
        // influence along the whole row.
        for (int i = cn; i < last + cn; i++) v[i] += weight[i / cn] * (v[i - cn] - v[i]);
        // The way back evens out the one-sided first run. The step between x and x + 1 is stored
        // at x + 1, hence the weight one further on.
        for (int i = last - 1; i >= 0; i--) v[i] += weight[i / cn + 1] * (v[i + cn] - v[i]);
    }
}

void Domain_Filter::compute_boxfilter(Mat& img, Mat& coordinate, Mat& counts, float radius) {
    requireValues(img, coordinate);
    lower_bound.create(img.size(), KX_32F);
    upper_bound.create(img.size(), KX_32F);
    const int n = img.cols;
    for (int y = 0; y < img.rows; y++) {
        const float* const place = coordinate.ptr<float>(y);
        float *const lower = lower_bound.ptr<float>(y), *const upper = upper_bound.ptr<float>(y);
        // Coordinates increase along the row, so both ends only move forward, and each search
        // resumes where the last one stopped.
        for (int x = 0, first = 0, end = 0; x < n; x++) {
            first = firstAbove(place, n, first, place[x] - radius);
            end = firstAbove(place, n, end, place[x] + radius);
            // A pixel is in its own window, even where the radius vanishes beside its coordinate.
            lower[x] = static_cast<float>(std::min(first, x) + 1);
            // Bounds count from 1, and the upper one is exclusive. For coordinates 1, 2, 18, 19
            // and radius 10, pixel 1 gets 1 and 3: a window of two pixels that stops before the
            // edge.
            upper[x] = static_cast<float>(std::max(end, x + 1) + 1);
        }
    }
    counts = upper_bound - lower_bound;
}

void Domain_Filter::compute_NCfilter(Mat& img, Mat& coordinate, Mat& counts, float radius) {
    KX_Assert(img.type() == KX_32FC3);
    // Leaves the bounds for this image in lower_bound and upper_bound, which the next call
    // overwrites, so they have to be used before it.
    compute_boxfilter(img, coordinate, counts, radius);
    std::vector<Vec3f> sums(img.cols + 1);  // of all pixels before each
    for (int y = 0; y < img.rows; y++) {
        Vec3f* const pixel = img.ptr<Vec3f>(y);
        const float *const lower = lower_bound.ptr<float>(y), *const upper = upper_bound.ptr<float>(y);
        for (int x = 0; x < img.cols; x++)
            for (int c = 0; c < 3; c++) sums[x + 1][c] = sums[x][c] + pixel[x][c];
        for (int x = 0; x < img.cols; x++) {
            // Any window's sum is the difference of two running sums: pixels 4, 6, 50 have the
            // sums 0, 4, 10, 60, and bounds 1 and 3 give (10 - 0) / 2 = 5. The sums of the row are
            // complete before its pixels are overwritten.
            const Vec3f &end = sums[static_cast<int>(upper[x]) - 1], &start = sums[static_cast<int>(lower[x]) - 1];
            for (int c = 0; c < 3; c++) pixel[x][c] = (end[c] - start[c]) / (upper[x] - lower[x]);
        }
    }
}

void Domain_Filter::filter(const Mat& img, Mat& res, float sigma_s, float sigma_r, int flags) {
    init(img, flags, sigma_s, sigma_r);
    if (flags == FILTER_RECURSIVE) smoothRecursively(img, 1, sigma_s, sigma_r, work);
    if (flags == FILTER_NORMALIZED) {
        // Columns are smoothed as rows of the transposed image, so their coordinates are
        // transposed too. They come from the input and stay the same in all passes, so edges hold
        // even while the image gets smoother.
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
    // Only the size of work_transposed matters here; its pixels have not been filled.
    compute_boxfilter(work_transposed, coordinate, down, radiusOf(0, sigma_s));
    Mat lumaAndColor;
    cvtColor(img, lumaAndColor, COLOR_BGR_TO_YCRCB);
    // Windows are short beside edges and long in even areas, so their lengths draw dark lines on a
    // light ground: 7 across and 5 down with a factor of 0.02 give 0.24. The lengths down were
    // found on the transposed image and are turned back.
    sketch = (across + down.t()) * shade_factor;
    // The sketch takes the place of the luma, while the chroma of the input stays and colors it.
    insertChannel(sketch, lumaAndColor, 0);
    cvtColor(lumaAndColor, color_res, COLOR_YCRCB_TO_BGR);
}

void Domain_Filter::find_magnitude(Mat& img, Mat& mag) {
    KX_Assert(img.type() == KX_32FC3);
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
            // Even areas give 1 and edges less. There is no lower limit: gradient lengths 0.5, 0.3
            // and 0.4 in the three channels give -0.2.
            out[x] = 1 - sum;
        }
    }
}
