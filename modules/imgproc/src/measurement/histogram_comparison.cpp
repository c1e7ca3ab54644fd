/*
 * Compares two histograms of 32F bin by bin and returns one number, for dense arrays or for sparse
 * ones. Both functions check shape, type and method first, then walk over the bins and either add
 * each bin's share to a result or gather sums in BinSums, which turns them into a correlation or a
 * Bhattacharyya distance at the end. The dense function reads both arrays in step; the sparse one
 * walks the stored bins of one histogram and looks them up in the other, with a second walk where
 * bins of the other alone matter.
 */
#include "imgproc/src/measurement/histogram_comparison.hpp"

#include "core/src/arrays/outputs.hpp"
#include "core/src/arrays/rows.hpp"
#include "core/src/numbers/elementary.hpp"
#include "kestrix2/core/stat.hpp"
#include "kestrix2/imgproc/histogram.hpp"

namespace kx {

namespace {

constexpr double almostNone = 1e-10;  // stands for an empty bin where it would be divided by

void requireMethod(int method) {
    KX_RequireIn("compareHist", HIST_CORRELATION <= method && method <= HIST_KULLBACK_LEIBLER, Error::BadArgument,
                 "Unknown comparison method");
}

// The square of the difference, as a part of the first value or of both.
double chiSquare(float a, float b, int method) {
    // From 4 and 2, HIST_CHI_SQUARE makes 4 / 4 = 1 and the alternative 4 / 6, which the callers
    // double at the end. A divisor of almost 0 adds nothing, so bins empty in the first histogram
    // don't count for HIST_CHI_SQUARE.
    const float difference = a - b, whole = method == HIST_CHI_SQUARE ? a : a + b;
    return std::abs(whole) > DBL_EPSILON ? double(difference) * difference / whole : 0;
}

// Adds a times the logarithm of a / b. What the first histogram doesn't have tells nothing.
void addDivergence(double a, double b, double& sum) {
    // An empty b would divide by 0: a = 1 then adds the logarithm of 1e10 instead of infinity.
    if (std::abs(a) > DBL_EPSILON) sum = std::fma(a, math::log(a / (std::abs(b) > DBL_EPSILON ? b : almostNone)), sum);
}

// Four floats add up side by side, the rest one by one.
double intersection(const float* a, const float* b, int n) {
    float sums[4] = {};
    int i = 0;
    for (; i <= n - 4; i += 4)
        for (int k = 0; k < 4; k++) sums[k] += std::min(a[i + k], b[i + k]);
    double result = sums[0] + sums[1] + sums[2] + sums[3];
    for (; i < n; i++) result += std::min(a[i], b[i]);
    return result;
}

}  // namespace

double compareHist(InputArray _H1, InputArray _H2, int method) {
    const Mat H1 = _H1.getMat(), H2 = _H2.getMat();
    requireSameShape(H1, H2);
    KX_Assert(H1.type() == H2.type() && H1.depth() == KX_32F);
    requireMethod(method);

    // A correlation doesn't depend on where values begin. Counted from their means, what differs isn't lost beside what
    // all bins have in common.
    const auto origin = [=](const Mat& H) { return method == HIST_CORRELATION ? mean(H.reshape(1))[0] : 0; };
    const double start1 = origin(H1), start2 = origin(H2);
    BinSums sums;
    double result = 0;
    forRuns(
        1 << 30,
        [&](const auto& p, int pixels) {
            const int n = pixels * H1.channels();
            const float *const h1 = reinterpret_cast<float*>(p[0]), *const h2 = reinterpret_cast<float*>(p[1]);
            if (method == HIST_INTERSECTION) {
                result += intersection(h1, h2, n);
                return;
            }
            for (int i = 0; i < n; i++) {
                // Except for a correlation both starts are 0, so a and b are the plain values.
                const double a = h1[i] - start1, b = h2[i] - start2;
                if (method == HIST_CHI_SQUARE || method == HIST_CHI_SQUARE_ALTERNATIVE) {
                    result += chiSquare(h1[i], h2[i], method);
                } else if (method == HIST_KULLBACK_LEIBLER) {
                    addDivergence(a, b, result);
                } else {
                    sums.s1 += a;
                    sums.s2 += b;
                    if (method == HIST_BHATTACHARYYA) {
                        result += std::sqrt(a * b);
                    } else {
                        sums.s11 += a * a;
                        sums.s22 += b * b;
                        sums.s12 += a * b;
                    }
                }
            }
        },
        H1, H2);
    if (method == HIST_CORRELATION) return sums.correlation(double(H1.total()) * H1.channels());
    if (method == HIST_BHATTACHARYYA) return sums.bhattacharyya(result);
    return method == HIST_CHI_SQUARE_ALTERNATIVE ? 2 * result : result;
}

double compareHist(const SparseMat& H1, const SparseMat& H2, int method) {
    const int dims = H1.dims();
    KX_Assert(dims > 0 && dims == H2.dims() && H1.type() == H2.type() && H1.type() == KX_32F);
    for (int i = 0; i < dims; i++) KX_Assert(H1.size(i) == H2.size(i));
    requireMethod(method);

    // Bins that only one histogram has count for nothing in the symmetric methods: look through the smaller one.
    const SparseMat *a = &H1, *b = &H2;
    const bool symmetric = method == HIST_CORRELATION || method == HIST_INTERSECTION || method == HIST_BHATTACHARYYA;
    // The swap leaves the end results as they are, because BinSums treats both sides alike.
    // HIST_CHI_SQUARE and HIST_KULLBACK_LEIBLER must not be swapped: they measure against the
    // first histogram.
    if (symmetric && a->storedCount() > b->storedCount()) std::swap(a, b);

    BinSums sums;
    double result = 0;
    for (SparseMatConstIterator it = a->begin(); it != a->end(); ++it) {
        const float x = it.value<float>(), y = b->value<float>(it.node()->indices);
        const double product = double(x) * y;
        sums.s1 += x;
        sums.s11 += double(x) * x;
        sums.s12 += product;
        if (method == HIST_CHI_SQUARE || method == HIST_CHI_SQUARE_ALTERNATIVE)
            result += chiSquare(x, y, method);
        else if (method == HIST_INTERSECTION)
            result += y != 0 ? std::min(x, y) : 0;
        else if (method == HIST_BHATTACHARYYA)
            result += std::sqrt(product);
        else if (method == HIST_KULLBACK_LEIBLER)
            addDivergence(x, y, result);
    }
    // The first walk missed the bins that only b has. Each adds its own value, as 3 * 3 / 3 = 3;
    // plain HIST_CHI_SQUARE needs no such walk, since its divisor there is 0.
    if (method == HIST_CHI_SQUARE_ALTERNATIVE)
        for (SparseMatConstIterator it = b->begin(); it != b->end(); ++it)
            if (!a->find<float>(it.node()->indices)) result += chiSquare(0, it.value<float>(), method);
    // s2 and s22 need every stored bin of b, also those that the first walk didn't look up.
    if (method == HIST_CORRELATION || method == HIST_BHATTACHARYYA)
        for (SparseMatConstIterator it = b->begin(); it != b->end(); ++it) {
            const double y = it.value<float>();
            sums.s2 += y;
            sums.s22 += y * y;
        }
    if (method == HIST_CORRELATION) {
        // Bins that aren't stored are zeros and count too: sizes 30 and 32 make 960 bins, however
        // few are stored. A double holds products beyond the range of int.
        double binCount = 1;
        for (int i = 0; i < dims; i++) binCount *= H1.size(i);
        return sums.correlation(binCount);
    }
    if (method == HIST_BHATTACHARYYA) return sums.bhattacharyya(result);
    return method == HIST_CHI_SQUARE_ALTERNATIVE ? 2 * result : result;
}

}  // namespace kx
