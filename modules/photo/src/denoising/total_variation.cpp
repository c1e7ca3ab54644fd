// One image from several noisy ones: the least total variation, and little distance to any of them.
//
// Both terms are kept up by dual variables, one for each difference of neighbours and one for each observed pixel. In
// every round these follow the image, and then the image follows them. All three steps of a round go down the rows
// together, as a row of the image is free to change once the differences to the row below it are taken. So can the next
// round, two rows behind: several of them at a time work on rows that are still in the cache.
#include <cmath>

#include "core/src/numbers/simd.hpp"
#include "kestrix2/core/convert.hpp"
#include "kestrix2/core/copy.hpp"
#include "kestrix2/core/matrix_operations.hpp"
#include "kestrix2/photo/denoising.hpp"

namespace kx {

namespace {

using namespace simd;

constexpr double primalStep = 0.02, dualStep = 1 / (8 * primalStep);
constexpr int roundsTogether = 6;

// Rows are longer than the image by whole vectors.
class LeastVariation {
public:
    LeastVariation(const std::vector<Mat>& observations, double lambda)
        : rows_(observations[0].rows), cols_(observations[0].cols), lambda_(lambda) {
        const int pitch = cols_ + 2 * f64x4::lanes;
        const auto plane = [=, this](int depth) -> Mat { return Mat::zeros(rows_, pitch, depth); };
        pull_.resize(pitch);
        image_ = plane(KX_64F);
        across_ = plane(KX_64F);
        down_ = plane(KX_64F);
        for (const Mat& observation : observations) {
            observed_.push_back(plane(KX_8U));
            observation.copyTo(observed_.back().colRange(0, cols_));
            distances_.push_back(plane(KX_64F));
        }
        observations[0].convertTo(image(), KX_64F, 1 / 255.);
    }

    Mat image() const { return image_.colRange(0, cols_); }

    void run(int rounds) {
        for (int first = 0; first < rounds; first += roundsTogether) {
            const int together = std::min(roundsTogether, rounds - first);
            for (int front = 0; front < rows_ + 2 * (together - 1); front++)
                for (int i = 0, y = front; i < together && y >= 0; i++, y -= 2)
                    if (y < rows_) improveRow(y, first + i == 0 ? 1 + dualStep : dualStep);
        }
    }

private:
    void improveRow(int y, double step) {
        double *const v = image_.ptr<double>(y), *const px = across_.ptr<double>(y), *const py = down_.ptr<double>(y);
        followDifferences(v, image_.ptr<double>(std::min(y + 1, rows_ - 1)), px, py, step);
        for (size_t i = 0; i < observed_.size(); i++)
            followObservation(v, observed_[i].ptr(y), distances_[i].ptr<double>(y), i == 0);

        const double *const above = down_.ptr<double>(std::max(y - 1, 0)), *const pull = pull_.data();
        const f64x4 primal = splat<f64x4>(primalStep);
        f64x4 left = splat<f64x4>(px[0]);  // nothing is on the left of the first column: its own difference is left out
        for (int x = 0; x < cols_; x += f64x4::lanes) {
            const f64x4 now = load<f64x4>(v + x), here = load<f64x4>(px + x);
            const f64x4 divergence = here - shiftUp<1>(here, left) + load<f64x4>(py + x) - load<f64x4>(above + x);
            const f64x4 next = now + primal * divergence - primal * load<f64x4>(pull + x);
            store(v + x, next + (next - now));
            left = here;
        }
    }

    void followObservation(const double* v, const uchar* observed, double* distances, bool first) {
        const f64x4 dual = splat<f64x4>(dualStep), perByte = splat<f64x4>(-dualStep / 255);
        const f64x4 most = splat<f64x4>(lambda_), least = -most;
        double* const pull = pull_.data();
        for (int x = 0; x < cols_; x += f64x4::lanes) {
            const f64x4 moved = load<f64x4>(distances + x) + loadAs<f64x4>(observed + x) * perByte;
            const f64x4 distance = max(min(fma(load<f64x4>(v + x), dual, moved), most), least);
            store(distances + x, distance);
            store(pull + x, first ? distance : load<f64x4>(pull + x) + distance);
        }
    }

    // The dual vectors of a row's differences to the right and down, no longer than 1.
    void followDifferences(const double* v, const double* below, double* px, double* py, double _step) const {
        const int last = cols_ - 1;
        const double dy = (below[last] - v[last]) * _step + py[last];
        const f64x4 step = splat<f64x4>(_step), one = splat<f64x4>(1);
        for (int x = 0; x < last; x += f64x4::lanes) {
            const f64x4 here = load<f64x4>(v + x);
            const f64x4 right = (load<f64x4>(v + x + 1) - here) * step + load<f64x4>(px + x);
            const f64x4 down = (load<f64x4>(below + x) - here) * step + load<f64x4>(py + x);
            const f64x4 shorter = one / max(sqrt(right * right + down * down), one);
            store(px + x, right * shorter);
            store(py + x, down * shorter);
        }
        px[last] = 0;
        py[last] = dy / std::max(std::abs(dy), 1.);
    }

    const int rows_, cols_;
    const double lambda_;
    Mat image_, across_, down_;
    std::vector<Mat> observed_, distances_;
    std::vector<double> pull_;  // of all observations on a row
};

}  // namespace

void denoise_TVL1(const std::vector<Mat>& observations, Mat& result, double lambda, int niters) {
    KX_Check(!observations.empty() && niters > 0 && lambda > 0, "observations.size()>0 && niters>0 && lambda>0");
    const int rows = observations[0].rows, cols = observations[0].cols;
    for (const Mat& observation : observations) {
        KX_Check(observation.rows == rows && observation.cols == cols,
                 "observations[i].rows==rows && observations[i].cols==cols");
        KX_Assert(observation.type() == KX_8UC1 && observation.dims <= 2 && !observation.empty());
    }
    LeastVariation variation(observations, lambda);
    variation.run(niters);
    variation.image().convertTo(result, KX_8U, 255);
}

}  // namespace kx
