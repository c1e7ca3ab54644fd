// One image from several noisy ones: the least total variation, and little distance to any of them.
//
// Both terms are kept up by dual variables, one for each difference of neighbours and one for each observed pixel. In
// every round these follow the image, as far ahead as its last change leads, and then the image follows them. All steps
// of a round go down the rows together, as a row of the image is free to change once the differences to the row below
// it are taken. So can the next round, two rows behind: all rounds follow each other down the image, and only the rows
// from the first to the last of them exist.
#include <algorithm>

#include "core/src/numbers/simd.hpp"
#include "kestrix2/photo/denoising.hpp"

namespace kx {

namespace {

using namespace simd;

constexpr double primalStep = 0.02, dualStep = 1 / (8 * primalStep);

class LeastVariation {
public:
    LeastVariation(const std::vector<Mat>& observations, double lambda, int rounds)
        : observations_(observations),
          rows_(observations[0].rows),
          cols_(observations[0].cols),
          rounds_(rounds),
          lambda_(lambda),
          kept_(static_cast<int>(std::min<int64_t>(rows_, 2 * int64_t(rounds) + 1))) {
        const int pitch = cols_ + 2 * f64x4::lanes;  // whole vectors go beyond the end of a row
        // In one piece: apart, they may lie a multiple of 4096 bytes from each other, where loads wait for stores.
        const Mat planes = Mat::zeros(4 * kept_, pitch, KX_64F);
        int first = 0;
        for (Mat* plane : {&image_, &ahead_, &across_, &down_}) {
            *plane = planes.rowRange(first, first + kept_);
            first += kept_;
        }
        for (size_t i = 0; i < observations.size(); i++) {
            observed_.push_back(Mat::zeros(kept_, pitch, KX_8U));
            distances_.push_back(Mat::zeros(kept_, pitch, KX_64F));
        }
        pull_.resize(pitch);
        beyond_.resize(pitch);
    }

    void run(Mat& result) {
        const int64_t delay = 2 * int64_t(rounds_ - 1);  // of the last round
        startRow(0);
        for (int64_t first = 0; first < rows_ + delay; first++) {
            if (first + 1 < rows_) startRow(static_cast<int>(first + 1));
            const int64_t finished = std::max<int64_t>(first - rows_ + 2, 0) / 2;  // rounds
            int64_t y = first - 2 * finished;
            for (int64_t round = finished; round < rounds_ && y >= 0; round++, y -= 2)
                improveRow(static_cast<int>(y), round == 0 ? 1 + dualStep : dualStep);
            if (first < delay) continue;
            const int done = static_cast<int>(first - delay);
            image_.row(done % kept_).colRange(0, cols_).convertTo(result.row(done), KX_8U, 255);
        }
    }

private:
    void startRow(int y) {
        const int place = y % kept_;
        observations_[0].row(y).convertTo(image_.row(place).colRange(0, cols_), KX_64F, 1 / 255.);
        image_.row(place).copyTo(ahead_.row(place));
        across_.row(place).setTo(0);
        down_.row(place).setTo(0);
        for (size_t i = 0; i < observed_.size(); i++) {
            observations_[i].row(y).copyTo(observed_[i].row(place).colRange(0, cols_));
            distances_[i].row(place).setTo(0);
        }
    }

    void improveRow(int y, double _step) {
        const int place = y % kept_;
        double *const v = image_.ptr<double>(place), *const ahead = ahead_.ptr<double>(place),
                      *const px = across_.ptr<double>(place), *const py = down_.ptr<double>(place);
        for (size_t i = 0; i < observed_.size(); i++)
            followObservation(ahead, observed_[i].ptr(place), distances_[i].ptr<double>(place), i == 0);

        const double *const below = ahead_.ptr<double>(std::min(y + 1, rows_ - 1) % kept_), *const pull = pull_.data();
        const double* const above = y > 0 ? down_.ptr<double>((y - 1) % kept_) : beyond_.data();
        const f64x4 step = splat<f64x4>(_step), primal = splat<f64x4>(primalStep), one = splat<f64x4>(1);
        f64x4 left = {};
        const auto improve = [&](int x, auto hasLast) KX_INLINED {
            // The dual vectors of the differences to the right and down are no longer than 1.
            const f64x4 now = load<f64x4>(v + x), here = load<f64x4>(ahead + x);
            f64x4 right = (load<f64x4>(ahead + x + 1) - here) * step + load<f64x4>(px + x);
            f64x4 down = (load<f64x4>(below + x) - here) * step + load<f64x4>(py + x);
            const s64x4 isLast = f64x4{{0, 1, 2, 3}} == splat<f64x4>(cols_ - 1 - x);
            if (hasLast) right = as<f64x4>(as<s64x4>(right) & ~isLast);
            const f64x4 shorter = one / max(sqrt(right * right + down * down), one);
            const f64x4 ofLast = hasLast ? down / max(abs(down), one) : down;
            right = right * shorter;
            down = down * shorter;
            if (hasLast) down = select(isLast, ofLast, down);
            store(px + x, right);
            store(py + x, down);

            const f64x4 divergence = right - shiftUp<1>(right, left) + down - load<f64x4>(above + x);
            const f64x4 next = now + primal * divergence - primal * load<f64x4>(pull + x);
            store(v + x, next);
            store(ahead + x, next + (next - now));
            left = right;
        };
        int x = 0;
        for (; x < cols_ - f64x4::lanes; x += f64x4::lanes) improve(x, std::false_type());
        improve(x, std::true_type());
    }

    void followObservation(const double* ahead, const uchar* observed, double* distances, bool first) {
        // The image follows all observations at once: more than two with whole steps would swing it ever wider.
        const double step = dualStep * std::min(1., 2. / static_cast<double>(observed_.size()));
        const f64x4 dual = splat<f64x4>(step), perByte = splat<f64x4>(-step / 255);
        const f64x4 most = splat<f64x4>(lambda_), least = -most;
        double* const pull = pull_.data();
        for (int x = 0; x < cols_; x += f64x4::lanes) {
            const f64x4 moved = load<f64x4>(distances + x) + loadAs<f64x4>(observed + x) * perByte;
            const f64x4 distance = max(min(fma(load<f64x4>(ahead + x), dual, moved), most), least);
            store(distances + x, distance);
            store(pull + x, first ? distance : load<f64x4>(pull + x) + distance);
        }
    }

    const std::vector<Mat>& observations_;
    const int rows_, cols_, rounds_;
    const double lambda_;
    const int kept_;  // rows, each at its number modulo this
    Mat image_, ahead_, across_, down_;
    std::vector<Mat> observed_, distances_;
    std::vector<double> pull_;    // of all observations on a row
    std::vector<double> beyond_;  // above the first row, where there are no differences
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
    Mat restored(rows, cols, KX_8U);
    LeastVariation(observations, lambda, niters).run(restored);
    restored.copyTo(result);
}

}  // namespace kx
