// How comparisons of histograms end, from the sums over all bins.
#pragma once

#include <algorithm>
#include <cfloat>
#include <cmath>

namespace kx {

// Of the values of both histograms, of their squares and of their products.
struct BinSums {
    double s1 = 0, s2 = 0, s11 = 0, s22 = 0, s12 = 0;

    double correlation(double binCount) const {
        const double inverse = 1 / binCount, covariance = std::fma(-(s1 * s2), inverse, s12);
        const double v1 = std::fma(-(s1 * s1), inverse, s11), v2 = std::fma(-(s2 * s2), inverse, s22);
        // Below this part of the squares lies what rounding leaves of a constant, which resembles only another one.
        const double noise = std::min(4 * binCount * DBL_EPSILON, 0.5);
        const bool varies = v1 > noise * s11, othersVary = v2 > noise * s22;
        if (!varies || !othersVary) return varies == othersVary;
        return std::clamp(covariance / std::sqrt(v1 * v2), -1., 1.);
    }
    // `roots` is the sum of the roots of the products.
    double bhattacharyya(double roots) const {
        const double scale = s1 * s2 > 0 || s1 * s2 < -FLT_EPSILON ? 1 / std::sqrt(s1 * s2) : 1;
        return std::sqrt(std::max(std::fma(-roots, scale, 1.), 0.));
    }
};

}  // namespace kx
