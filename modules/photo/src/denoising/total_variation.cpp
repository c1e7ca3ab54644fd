// One image from several noisy ones: the least total variation, and little distance to any of them.
//
// Both terms are kept up by dual variables, one for each difference of neighbours and one for each observed pixel. In
// every round these follow the image, and then the image follows them. All three steps of a round go down the rows
// together: a row of the image is free to change once the differences to the row below it are taken.
#include <cmath>

#include "kestrix2/core/convert.hpp"
#include "kestrix2/core/matrix_operations.hpp"
#include "kestrix2/photo/denoising.hpp"

namespace kx {

void denoise_TVL1(const std::vector<Mat>& observations, Mat& result, double lambda, int niters) {
    KX_Check(!observations.empty() && niters > 0 && lambda > 0, "observations.size()>0 && niters>0 && lambda>0");
    const int rows = observations[0].rows, cols = observations[0].cols;
    for (const Mat& observation : observations) {
        KX_Check(observation.rows == rows && observation.cols == cols,
                 "observations[i].rows==rows && observations[i].cols==cols");
        KX_Assert(observation.type() == KX_8UC1 && observation.dims <= 2 && !observation.empty());
    }
    constexpr double primalStep = 0.02, dualStep = 1 / (8 * primalStep);

    Mat image;
    observations[0].convertTo(image, KX_64F, 1 / 255.);
    Mat across = Mat::zeros(rows, cols, KX_64F), down = across.clone();  // duals of the differences
    std::vector<Mat> distances;                                          // and of the observations
    for (size_t i = 0; i < observations.size(); i++) distances.push_back(Mat::zeros(rows, cols, KX_64F));
    std::vector<double> pull(cols);

    for (int round = 0; round < niters; round++) {
        const double step = round == 0 ? 1 + dualStep : dualStep;
        for (int y = 0; y < rows; y++) {
            double *const v = image.ptr<double>(y), *const px = across.ptr<double>(y), *const py = down.ptr<double>(y);
            const double* const below = image.ptr<double>(std::min(y + 1, rows - 1));
            for (int x = 0; x < cols - 1; x++) {
                const double dx = (v[x + 1] - v[x]) * step + px[x], dy = (below[x] - v[x]) * step + py[x];
                const double m = 1 / std::max(std::sqrt(dx * dx + dy * dy), 1.);
                px[x] = dx * m;
                py[x] = dy * m;
            }
            const int last = cols - 1;
            const double dy = (below[last] - v[last]) * step + py[last];
            py[last] = dy / std::max(std::abs(dy), 1.);

            std::fill(pull.begin(), pull.end(), 0);
            for (size_t i = 0; i < observations.size(); i++) {
                const uchar* const observed = observations[i].ptr(y);
                double* const r = distances[i].ptr<double>(y);
                for (int x = 0; x < cols; x++) {
                    const double moved = std::fma(v[x], dualStep, r[x] + observed[x] * (-dualStep / 255));
                    r[x] = std::max(std::min(moved, lambda), -lambda);
                    pull[x] += r[x];
                }
            }

            const double* const above = down.ptr<double>(std::max(y - 1, 0));
            const auto follow = [&](int x, double divergence) {
                const double next = v[x] + primalStep * divergence - primalStep * pull[x];
                v[x] = next + (next - v[x]);
            };
            follow(0, py[0] - above[0]);
            for (int x = 1; x < cols; x++) follow(x, px[x] - px[x - 1] + py[x] - above[x]);
        }
    }
    image.convertTo(result, KX_8U, 255);
}

}  // namespace kx
