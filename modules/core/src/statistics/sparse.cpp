// Norms and extrema of sparse arrays: of the stored elements, in the order of a visit.
#include "kestrix2/core/sparse.hpp"

#include <algorithm>
#include <cmath>
#include <limits>

namespace kx {

namespace {

// Widens an element to double. Whatever isn't KX_32F is read as double, so callers check the type
// first.
double valueAt(const SparseMatConstIterator& it, int type) {
    return type == KX_32F ? it.value<float>() : it.value<double>();
}

}  // namespace

double norm(const SparseMat& src, int normType) {
    normType &= NORM_KIND_MASK;
    KX_Assert(normType == NORM_INF || normType == NORM_L1 || normType == NORM_L2);
    const int type = src.type();
    KX_Require(type == KX_32F || type == KX_64F, Error::UnsupportedFormat, "Only 32f and 64f are supported");
    double result = 0;
    // The visit ends when ptr is null. An array that stores nothing skips the loop, and its norm
    // is 0.
    for (auto it = src.begin(); it.ptr; ++it) {
        const double v = std::fabs(valueAt(it, type));
        // A NaN fails the comparison and leaves the largest value as it was; in the other two
        // norms it spreads to the result.
        if (normType == NORM_INF)
            result = result < v ? v : result;
        else
            result += normType == NORM_L1 ? v : v * v;
    }
    return normType == NORM_L2 ? std::sqrt(result) : result;
}

void minMaxLoc(const SparseMat& src, double* _minVal, double* _maxVal, int* minIdx, int* maxIdx) {
    const int type = src.type();
    KX_Require(type == KX_32F || type == KX_64F, Error::UnsupportedFormat, "Only 32f and 64f are supported");
    // With nothing stored, the caller gets these starting values.
    double minVal = type == KX_32F ? std::numeric_limits<float>::max() : std::numeric_limits<double>::max();
    double maxVal = -minVal;
    const SparseMat::Node *minNode = nullptr, *maxNode = nullptr;
    for (auto it = src.begin(); it.ptr; ++it) {
        const double v = valueAt(it, type);
        // Strict comparisons keep the first of equal elements in the order of the visit, and pass
        // over NaNs.
        if (v < minVal) {
            minVal = v;
            minNode = it.node();
        }
        if (v > maxVal) {
            maxVal = v;
            maxNode = it.node();
        }
    }
    if (_minVal) *_minVal = minVal;
    if (_maxVal) *_maxVal = maxVal;
    // If no element was taken, the caller's indices stay untouched.
    if (minIdx && minNode) std::copy_n(minNode->indices, src.dims(), minIdx);
    if (maxIdx && maxNode) std::copy_n(maxNode->indices, src.dims(), maxIdx);
}

void normalize(const SparseMat& src, SparseMat& dst, double alpha, int normType) {
    KX_Require(normType == NORM_INF || normType == NORM_L1 || normType == NORM_L2, Error::BadArgument,
               "Unknown/unsupported norm type");
    const double n = norm(src, normType);
    // A norm of 4 and an alpha of 1 scale by 0.25. A norm up to epsilon scales by 0, as the
    // quotient could grow without bound.
    src.convertTo(dst, -1, n > std::numeric_limits<double>::epsilon() ? alpha / n : 0);
}

}  // namespace kx
