/*
 * Turns the weights of a mirrored average into whole 256ths, keeping the error of their running
 * sum small.
 */
#include "imgproc/src/filters/kernel.hpp"

#include <algorithm>

namespace kx {

Mat_<int> averageInBytes(const Mat& kernel) {
    Mat_<int> taps;
    kernel.convertTo(taps, KX_32S, 256);
    const Mat_<double> exact = kernel;
    const int n = tapCount(taps), middle = n / 2;
    int sum = 0;
    double exactSum = 0, error = 0;
    for (int i = 0; i < n; i++) {
        exactSum += exact(i) * 256;
        sum += taps(i);
        error = std::max(error, std::abs(sum - exactSum));
    }
    if (std::abs(sum - 256) <= 1 && error < 3) return taps;
    sum = 0;
    exactSum = 0;
    for (int i = 0; i < middle; i++) {
        exactSum += exact(i) * 256;
        taps(i) = taps(n - 1 - i) = kxRound(exactSum) - sum;
        sum += taps(i);
    }
    // The middle takes what the two sides leave, so the total is exactly 256: sides of 100 each
    // leave 56.
    taps(middle) = 256 - 2 * sum;
    return taps;
}

}  // namespace kx
