// Rows are taken apart into sine waves. Waves of different lengths don't meet in the equations: what remains are chains
// down the columns, solved from top to bottom and back.
//
// A wave is symmetric or antisymmetric: sums and differences of opposite pixels need half as many products. These are
// plain matrix products, so the rows are to be the shorter side.
#include "photo/src/retouching/poisson.hpp"

#include <algorithm>
#include <cmath>

#include "core/src/numbers/elementary.hpp"
#include "core/src/numbers/simd.hpp"
#include "kestrix2/core/matrix_operations.hpp"

namespace kx {

namespace {

using namespace simd;

constexpr int vectors = 3, groupWidth = vectors * 8;

int padded(int n) { return (n + groupWidth - 1) / groupWidth * groupWidth; }

// Rows of a by one group of columns.
template <int rows>
[[gnu::noinline]] void multiplyGroup(const float* a, size_t pitch, const float* b, int length, float* c, size_t to) {
    f32x8 sum[rows][vectors] = {};
    for (int k = 0; k < length; k++) {
        f32x8 row[vectors];
        unrolled<vectors>([&](auto v) KX_INLINED { row[v] = load<f32x8>(b + k * groupWidth + 8 * v); });
        unrolled<rows>([&](auto r) KX_INLINED {
            const f32x8 factor = splat<f32x8>(a[r * pitch + k]);
            unrolled<vectors>([&](auto v) KX_INLINED { sum[r][v] = fma(factor, row[v], sum[r][v]); });
        });
    }
    unrolled<rows>([&](auto r) KX_INLINED {
        unrolled<vectors>([&](auto v) KX_INLINED { store(c + r * to + 8 * v, sum[r][v]); });
    });
}

// From the first row that counts to the last one.
template <class F>
Range rowsThat(int rows, F count) {
    int first = 0, end = rows;
    while (first < end && !count(first)) first++;
    while (first < end && !count(end - 1)) end--;
    return {first, end};
}

}  // namespace

template <class F>
PoissonSolver::Factor PoissonSolver::makeFactor(int rows, int cols, F f) {
    Factor factor{rows, padded(cols), LargeVector<float>(size_t(rows) * padded(cols))};
    float* p = factor.values.data();
    for (int group = 0; group < factor.cols; group += groupWidth)
        for (int i = 0; i < rows; i++)
            for (int j = group; j < group + groupWidth; j++) *p++ = j < cols ? f(i, j) : 0;
    return factor;
}

void PoissonSolver::multiply(const Mat& a, const Factor& b, Mat c, Range range) {
    constexpr int rows = 4;
    const size_t from = a.step / sizeof(float), to = c.step / sizeof(float);
    for (int y = range.start; y < range.end; y += rows)
        for (int x = 0; x < b.cols; x += groupWidth) {
            const float* const group = b.values.data() + size_t(x) * b.rows;
            if (y + rows <= range.end)
                multiplyGroup<rows>(a.ptr<float>(y), from, group, b.rows, c.ptr<float>(y) + x, to);
            else
                for (int i = y; i < range.end; i++)
                    multiplyGroup<1>(a.ptr<float>(i), from, group, b.rows, c.ptr<float>(i) + x, to);
        }
}

PoissonSolver::PoissonSolver(Size size, double faint, const std::array<bool, 4>& isFree)
    : length_(std::min(size.width, size.height)), isTurned_(size.width > size.height), faint_(faint) {
    // Between a fixed and a free end no wave is symmetric.
    const int start = isFree[isTurned_], ends = start + isFree[isTurned_ + 2], step = ends == 1 ? 1 : 2;
    evens_ = (length_ + step - 1) / step;
    odds_ = length_ - evens_;
    // Waves are 0 one pixel beyond a fixed end, and level half a pixel beyond a free one. Twice the distance between
    // these places is the period; the table holds a circle in steps that serve all.
    const int period = 2 * length_ + 2 - ends;
    std::vector<float> sines(4 * period);
    for (int i = 0; i < 4 * period; i++) sines[i] = static_cast<float>(math::sin(M_PI / (2 * period) * i));
    const auto pace = [=](int64_t number) { return 2 * number + 2 - ends; };
    const auto wave = [&](int number, int place) {
        return sines[(pace(number) * (2 * place + 2 - start) + start * period) % (4 * period)];
    };
    scale_ = 4.f / static_cast<float>(period);
    const auto scaled = [&](int number, int place) {
        return (pace(number) > 0 ? scale_ : scale_ / 2) * wave(number, place);
    };
    toEvens_ = makeFactor(evens_, evens_, [&](int x, int k) { return wave(step * k, x); });
    toOdds_ = makeFactor(odds_, odds_, [&](int x, int k) { return wave(step * k + 1, x); });
    fromEvens_ = makeFactor(evens_, evens_, [&](int k, int x) { return scaled(step * k, x); });
    fromOdds_ = makeFactor(odds_, odds_, [&](int k, int x) { return scaled(step * k + 1, x); });

    const int rows = std::max(size.width, size.height);
    halves_.create(rows, toEvens_.cols + toOdds_.cols, KX_32F);
    waves_.create(halves_.size(), KX_32F);
    pivots_.create(halves_.size(), KX_32F);
    std::vector<double> own(pivots_.cols, -4), pivot(pivots_.cols);
    // The sum of a value's neighbours in the row, as a multiple of it: in double, as for long waves it is nearly 2.
    for (int k = 0; k < length_; k++)
        own[k % step * toEvens_.cols + k / step] += 2 * math::cos(M_PI / period * static_cast<double>(pace(k)));
    for (int y = 0; y < rows; y++) {
        float* const p = pivots_.ptr<float>(y);
        const int same = (y == 0 && isFree[!isTurned_]) + (y == rows - 1 && isFree[!isTurned_ + 2]);
        for (int k = 0; k < pivots_.cols; k++) {
            pivot[k] = 1 / (own[k] + same - pivot[k]);
            p[k] = static_cast<float>(pivot[k]);
        }
    }
}

void PoissonSolver::solve(Mat& v) {
    if (isTurned_) transpose(v, turned_);
    Mat& image = isTurned_ ? turned_ : v;
    const int last = length_ - 1, start = toEvens_.cols, width = waves_.cols;
    const Range given = rowsThat(image.rows, [&](int y) {
        const float* const p = image.ptr<float>(y);
        return std::any_of(p, p + length_, [](float value) { return value != 0; });
    });
    for (int y = given.start; y < given.end; y++) {
        const float* const p = image.ptr<float>(y);
        float* const sums = halves_.ptr<float>(y);
        for (int x = 0; x < odds_; x++) {
            sums[x] = p[x] + p[last - x];
            sums[start + x] = p[x] - p[last - x];
        }
        std::copy(p + odds_, p + evens_, sums + odds_);
    }
    waves_.setTo(0);
    multiply(halves_, toEvens_, waves_, given);
    multiply(halves_.colRange(start, width), toOdds_, waves_.colRange(start, width), given);

    for (int y = 0; y < waves_.rows; y++) {
        float* __restrict const p = waves_.ptr<float>(y);
        const float *const above = y > 0 ? waves_.ptr<float>(y - 1) : nullptr, *const pivot = pivots_.ptr<float>(y);
        if (above)
            for (int k = 0; k < width; k++) p[k] -= above[k];
        for (int k = 0; k < width; k++) p[k] *= pivot[k];
    }
    for (int y = waves_.rows - 2; y >= 0; y--) {
        float* __restrict const p = waves_.ptr<float>(y);
        const float *const below = waves_.ptr<float>(y + 1), *const pivot = pivots_.ptr<float>(y);
        for (int k = 0; k < width; k++) p[k] -= pivot[k] * below[k];
    }

    // No value exceeds the sum of all waves, but for rounding.
    const Range reached = rowsThat(image.rows, [&](int y) {
        const float* const p = waves_.ptr<float>(y);
        double sum = 0;
        for (int k = 0; k < width; k++) sum += std::abs(p[k]);
        return !(sum * scale_ < 0.98 * faint_);
    });
    multiply(waves_, fromEvens_, halves_, reached);
    multiply(waves_.colRange(start, width), fromOdds_, halves_.colRange(start, width), reached);
    image.setTo(0);
    for (int y = reached.start; y < reached.end; y++) {
        const float* const sums = halves_.ptr<float>(y);
        float* const p = image.ptr<float>(y);
        std::copy(sums + odds_, sums + evens_, p + odds_);
        for (int x = 0; x < odds_; x++) {
            p[x] = sums[x] + sums[start + x];
            p[last - x] = sums[x] - sums[start + x];
        }
    }
    if (isTurned_) transpose(turned_, v);
}

}  // namespace kx
