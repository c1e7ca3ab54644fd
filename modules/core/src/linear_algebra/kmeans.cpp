// Clusters by k-means: every sample joins the nearest centre, every centre moves to the mean of its samples, until the
// centres come to rest.
//
// The draws, and the order in which single precision adds up, decide where centres come to lie: both are part of the
// result. Distances are added up in groups of four terms, one sample a lane, and in doubles only if there are very
// many.
#include "core/src/linear_algebra/kmeans.hpp"

#include <algorithm>
#include <cfloat>
#include <numeric>
#include <vector>

#include "core/src/numbers/simd.hpp"
#include "core/src/statistics/batch_distance.hpp"
#include "core/src/statistics/sums.hpp"
#include "core/src/system/room.hpp"
#include "kestrix2/core/hal/norm.hpp"
#include "kestrix2/core/linear_algebra.hpp"
#include "kestrix2/core/matrix_operations.hpp"
#include "kestrix2/core/memory.hpp"
#include "kestrix2/core/norm.hpp"
#include "kestrix2/core/rng.hpp"
#include "kestrix2/core/stat.hpp"

namespace kx {

namespace {

// Writes the squared distance of each query to each sample, a row a query.
void measure(const Batch& queries, const Batch& samples, int dims, float* distances, size_t step) {
    const BatchFunc squares = getBatchFunc(KX_32F, KX_32F, NORM_L2SQR);
    squares(queries, samples, dims, reinterpret_cast<uchar*>(distances), step);
}

// Each run of up to longestFloatSum elements is added up in single precision and the runs in
// double, so that a long vector doesn't lose small terms against a large float sum. With n = 0 the
// result is 0.
double squaredDistance(const float* a, const float* b, int n) {
    double sum = 0;
    for (int most; n > 0; a += most, b += most, n -= most) {
        most = std::min(n, longestFloatSum);
        sum += hal::normL2Sqr_(a, b, most);
    }
    return sum;
}

Batch rowsOf(const Mat& m) { return {m.data, m.step[0], m.rows}; }

// Keeps the best distance and label of 64 samples in lanes while blocks of 32 centres pass by, so
// both stay in small buffers on the stack. `distances` and `labels` are already shifted to sample
// `first`, whereas `data` isn't.
void findNearest(const Mat& data, const Mat& centers, int first, int count, double* distances, int* labels) {
    using namespace simd;
    constexpr int tile = 64, together = 32;  // samples, centres
    const Batch samples{data.ptr(first), data.step[0], count};
    for (int i = 0; i < count; i += tile) {
        const Batch part = samples.part(i, tile);
        // The last tile may be partly filled: of 100 samples it holds 36. The lanes behind them
        // are still computed, hence the initial zeros, but only part.count results are copied out.
        float nearest[tile], found[together][tile] = {};
        int label[tile] = {};
        std::fill_n(nearest, tile, INFINITY);
        for (int k = 0; k < centers.rows; k += together) {
            const Batch some = rowsOf(centers).part(k, together);
            measure(some, part, data.cols, found[0], sizeof found[0]);
            for (int s = 0; s < tile; s += f32x8::lanes) {
                f32x8 least = load<f32x8>(nearest + s);
                s32x8 of = load<s32x8>(label + s);
                for (int j = 0; j < some.count; j++) {
                    const f32x8 v = load<f32x8>(found[j] + s);
                    // Strictly less, so that among equal distances the lower centre index stays. A
                    // NaN compares false and never wins; a sample with nothing but NaN or infinite
                    // distances keeps label 0.
                    const s32x8 nearer = v < least;
                    least = select(nearer, v, least);
                    // The index in the block becomes one among all centres: j = 5 in the block
                    // that starts at k = 32 is centre 37.
                    of = select(nearer, splat<s32x8>(k + j), of);
                }
                store(nearest + s, least);
                store(label + s, of);
            }
        }
        // An infinite distance is given out as DBL_MAX, the value that the loop for long samples
        // in KMeansDistanceComputer leaves in that case.
        for (int s = 0; s < part.count; s++) distances[i + s] = nearest[s] < INFINITY ? nearest[s] : DBL_MAX;
        std::copy_n(label, part.count, labels + i);
    }
}

}  // namespace

// With onlyDistance the labels are read and must be valid rows of `centers`; otherwise they are
// written. Each call touches only the entries of its own range, so disjoint ranges can run in
// parallel.
template <bool onlyDistance>
void KMeansDistanceComputer<onlyDistance>::operator()(const Range& range) const {
    const int first = range.start;
    if constexpr (onlyDistance) {
        for (int i = first; i < range.end; i++)
            distances[i] = squaredDistance(data.ptr<float>(i), centers.ptr<float>(labels[i]), data.cols);
    } else if (data.cols > longestFloatSum) {
        for (int i = first; i < range.end; i++) {
            distances[i] = DBL_MAX;
            labels[i] = 0;
            for (int k = 0; k < centers.rows; k++) {
                const double d = squaredDistance(data.ptr<float>(i), centers.ptr<float>(k), data.cols);
                // Written as a negation so that a NaN distance is skipped as well, as are equal
                // ones.
                if (!(d < distances[i])) continue;
                distances[i] = d;
                labels[i] = k;
            }
        }
    } else {
        findNearest(data, centers, first, range.end - first, distances + first, labels + first);
    }
}
// The body of operator() is in this source file and not in the header, so both variants must be
// instantiated here for other files to link.
template struct KMeansDistanceComputer<true>;
template struct KMeansDistanceComputer<false>;

void KMeansPPDistanceComputer::operator()(const Range& range) const {
    const int first = range.start, count = range.end - first;
    float* const result = candidates + first;
    // Sample `ci` is the only query, so neither the step between queries nor that between result
    // rows matters, and both are 0.
    measure({data.ptr(ci), 0, 1}, {data.ptr(first), data.step[0], count}, data.cols, result, 0);
    for (int i = 0; i < count; i++) result[i] = std::min(result[i], current[first + i]);
}

namespace {

// Far from each other: samples are drawn with a chance that grows with their distance to the centres so far. Of three
// such samples that one becomes a centre which leaves the smallest sum of distances.
void seedApart(const Mat& data, Mat& centers, RNG& rng) {
    constexpr int trials = 3, tile = 256;
    const int N = data.rows, dims = data.cols, first = static_cast<int>(rng(static_cast<unsigned>(N)));
    // `found` holds N distances for each trial, one trial after the other, so distances(1) is also
    // the end of trial 0. With `current` infinite at first, the minimum in the first pass is just
    // the distance to sample `first`.
    LargeVector<float> current(N, INFINITY), found(size_t(trials) * N);
    const auto distances = [&](int trial) { return found.data() + size_t(trial) * N; };
    parallel_for_(Range(0, N), KMeansPPDistanceComputer(distances(0), data, current.data(), first));
    double sum = std::accumulate(distances(0), distances(1), 0.0);
    Mat candidates(trials, dims, KX_32F);
    data.row(first).copyTo(candidates.row(0));
    // On entry to each round, `best` names the row of `candidates` that becomes centre k, and
    // `sum` is the total of distances(best). That row must be copied to `current` before the
    // trials below overwrite `found`.
    for (int k = 0, best = 0;; k++) {
        std::copy_n(candidates.ptr<float>(best), dims, centers.ptr<float>(k));
        if (k == centers.rows - 1) return;
        std::copy_n(distances(best), N, current.data());
        for (int trial = 0; trial < trials; trial++) {
            // Walks along the distances until the drawn share of their sum is used up. With
            // distances 0, 4, 1 and a draw of 0.5, p goes from 2.5 to 2.5 to -1.5, which picks
            // sample 1. The bound N - 1 makes the last sample the choice if rounding leaves a
            // rest.
            double p = static_cast<double>(rng) * sum;
            int ci = 0;
            while (ci < N - 1 && !((p -= current[ci]) <= 0)) ci++;
            std::copy_n(data.ptr<float>(ci), dims, candidates.ptr<float>(trial));
        }
        double sums[trials] = {};
        for (int i = 0; i < N; i += tile) {
            const Batch samples = rowsOf(data).part(i, tile);
            // Fills the same stretch of samples in all three trial rows at once, which is why the
            // step is N floats.
            measure(rowsOf(candidates), samples, dims, distances(0) + i, N * sizeof(float));
            for (int trial = 0; trial < trials; trial++)
                for (int s = i; s < i + samples.count; s++)
                    distances(trial)[s] = std::min(distances(trial)[s], current[s]);
            for (int s = i; s < i + samples.count; s++)
                for (int trial = 0; trial < trials; trial++) sums[trial] += distances(trial)[s];
        }
        best = static_cast<int>(std::min_element(sums, sums + trials) - sums);
        sum = sums[best];
    }
}

// Anywhere in the box around all samples, made somewhat wider.
void seedAnywhere(const Mat& data, Mat& centers, RNG& rng) {
    const int dims = data.cols;
    Mat low, high;
    reduce(data, low, 0, KX_REDUCE_MIN);
    reduce(data, high, 0, KX_REDUCE_MAX);
    const float *lo = low.ptr<float>(), *hi = high.ptr<float>(), margin = 1.f / dims;
    for (int k = 0; k < centers.rows; k++)
        for (int j = 0; j < dims; j++) {
            // Stretches the draw by the margin on both sides. With dims = 2 the margin is 0.5, so
            // a draw of 0.75 gives 0.75 * 2 - 0.5 = 1, the upper edge of the box, and a draw of 0
            // gives -0.5, half a width below it.
            const float r = std::fma(static_cast<float>(rng), std::fma(2.f, margin, 1.f), -margin);
            centers.ptr<float>(k)[j] = std::fma(r, hi[j] - lo[j], lo[j]);
        }
}

// Moves the centres to the means of their samples. An empty cluster gets the sample of the largest one that lies
// farthest from its centre.
void moveCenters(const Mat& data, int* labels, Mat& centers) {
    const int K = centers.rows, dims = data.cols;
    AutoBuffer<int, 64> counts(K);
    std::fill_n(counts.data(), K, 0);
    std::vector<double> sums(size_t(K) * dims);
    // Adds sample i to cluster k, or takes it out with sign -1, and keeps sum and count in step.
    const auto join = [&](int k, int i, int sign) {
        double* const sum = &sums[size_t(k) * dims];
        const float* const v = data.ptr<float>(i);
        for (int j = 0; j < dims; j++) sum[j] += sign * v[j];
        counts[k] += sign;
    };
    // The count of k must not be 0; the loop over empty clusters sees to that before the final
    // means are taken.
    const auto findMean = [&](int k, float* mean) {
        const double factor = 1. / counts[k];
        for (int j = 0; j < dims; j++) mean[j] = static_cast<float>(sums[size_t(k) * dims + j] * factor);
    };
    for (int i = 0; i < data.rows; i++) join(labels[i], i, 1);
    AutoBuffer<float, 64> mean(dims);
    for (int k = 0; k < K; k++) {
        if (counts[k] != 0) continue;
        // There are at least K samples, so while one cluster is empty the largest has two or more,
        // and giving one away can't empty it. Its mean is computed afresh, as it may have given
        // samples away before.
        const int largest = static_cast<int>(std::max_element(counts.data(), counts.data() + K) - counts.data());
        findMean(largest, mean.data());
        double distance = 0;
        int farthest = 0;
        for (int i = 0; i < data.rows; i++) {
            if (labels[i] != largest) continue;
            const double d = squaredDistance(data.ptr<float>(i), mean.data(), dims);
            // Equal distances pass, so the last of them wins. This matters when all samples of the
            // cluster coincide: every distance is 0, and with a stricter test `farthest` would
            // stay at sample 0, which may belong to another cluster.
            if (distance > d) continue;
            distance = d;
            farthest = i;
        }
        join(largest, farthest, -1);
        join(k, farthest, 1);
        labels[farthest] = k;
    }
    for (int k = 0; k < K; k++) findMean(k, centers.ptr<float>(k));
}

// The square of the longest way that a centre went.
double longestShift(const Mat& centers, const Mat& before) {
    double longest = 0;
    for (int k = 0; k < centers.rows; k++) {
        double shift = 0;
        for (int j = 0; j < centers.cols; j++) {
            const double d = centers.ptr<float>(k)[j] - before.ptr<float>(k)[j];
            shift += d * d;
        }
        longest = std::max(longest, shift);
    }
    return longest;
}

}  // namespace

// Runs the attempts and keeps the labels and centres with the smallest sum of squared distances,
// which it returns. Seeding draws from theRNG(), so a call advances that generator's state.
double kmeans(InputArray _data, int K, InputOutputArray _bestLabels, TermCriteria criteria, int attempts, int flags,
              OutputArray _centers) {
    const Mat data0 = _data.getMat();
    const int type = data0.depth();
    KX_Assert(data0.dims <= 2 && type == KX_32F && K > 0);
    const bool isRow = data0.rows == 1;
    // An array of one row holds a sample per column: 1 x 100 with 2 channels is 100 samples of 2
    // dimensions, and 100 x 3 with 1 channel is 100 samples of 3.
    const int N = isRow ? data0.cols : data0.rows, dims = (isRow ? 1 : data0.cols) * data0.channels();
    KX_Assert(N >= K);
    if (dims == 0) {  // all alike, as if they were 0
        _centers.release();
        return kmeans(Mat::zeros(N, 1, KX_32F), K, _bestLabels, criteria, attempts, flags);
    }
    // A header over the caller's elements, without a copy. The step of a single row spans all
    // samples, so it can't serve as the distance from one to the next.
    const Mat data(N, dims, KX_32F, data0.data, isRow ? 0 : size_t(data0.step));

    LargeVector<int> labels(N);
    const bool startFromLabels = flags & KMEANS_START_FROM_LABELS;
    if (startFromLabels) {
        const Mat best_labels = _bestLabels.getMat();
        KX_Check(best_labels.dims == 2 && (best_labels.cols == 1 || best_labels.rows == 1) &&
                     best_labels.cols * best_labels.rows == N && best_labels.type() == KX_32S,
                 "(best_labels.cols == 1 || best_labels.rows == 1) && best_labels.cols*best_labels.rows == N && "
                 "best_labels.type() == KX_32S && best_labels.isContinuous()");
        best_labels.copyTo(Mat(best_labels.rows, best_labels.cols, KX_32S, labels.data()));
        // moveCenters uses labels as indices without a check. The cast to unsigned rejects
        // negative ones too, as -1 becomes a huge number.
        for (int label : labels)
            KX_Check(static_cast<unsigned>(label) < static_cast<unsigned>(K),
                     "(unsigned)_labels.at<int>(i) < (unsigned)K");
    }

    double eps = criteria.type & TermCriteria::EPS ? std::max(criteria.epsilon, 0.) : FLT_EPSILON;
    // Squared because longestShift returns a square: an epsilon of 0.01 is compared as 0.0001.
    // With 0, iteration goes on until no centre moves.
    eps *= eps;
    // Round 0 only seeds and assigns, so two rounds are the least that yields means. For K = 1
    // they are also enough, since the labels can't change.
    const int most = K == 1 ? 2 : criteria.type & TermCriteria::MAX_ITER ? std::clamp(criteria.maxCount, 2, 100) : 100;
    RNG& rng = theRNG();
    Mat centers(K, dims, KX_32F), before(K, dims, KX_32F), bestCenters;
    LargeVector<int> bestLabels;
    LargeVector<double> distances(N);
    double best = DBL_MAX;
    for (int attempt = 0; attempt == 0 || (attempt < attempts && K > 1); attempt++) {
        for (int iter = 0;; iter++) {
            // The centres of the last round become `before`, and the older array is overwritten in
            // full by whichever branch follows. In round 0 `before` holds nothing of use, so the
            // shift is tested only from round 1 on.
            swap(centers, before);
            if (iter > 0 || (attempt == 0 && startFromLabels))
                moveCenters(data, labels.data(), centers);
            else if (flags & KMEANS_PLUSPLUS_SEEDING)
                seedApart(data, centers, rng);
            else
                seedAnywhere(data, centers, rng);
            // Leaves after the move and before a new assignment, so the centres are the means of
            // the samples as labelled.
            if (iter > 0 && (iter == most - 1 || !(longestShift(centers, before) > eps))) break;
            parallel_for_(Range(0, N), KMeansDistanceComputer<false>(distances.data(), labels.data(), data, centers));
        }
        // The distances still refer to the centres before the last move, so they are measured
        // again with the labels kept.
        parallel_for_(Range(0, N), KMeansDistanceComputer<true>(distances.data(), labels.data(), data, centers));
        const double compactness = sum(Mat(1, N, KX_64F, distances.data()))[0];
        if (!(compactness < best)) continue;
        best = compactness;
        bestLabels = labels;
        centers.copyTo(bestCenters);
    }
    if (bestLabels.empty()) return best;  // nothing but infinite distances

    // The output may keep the shape of a row, so the copy below asks for its actual rows and
    // columns.
    _bestLabels.create(N, 1, KX_32S, -1, true);
    Mat(_bestLabels.rows(), _bestLabels.cols(), KX_32S, bestLabels.data()).copyTo(_bestLabels);
    if (_centers.needed()) {
        // An output whose fixed type has `dims` channels, such as 2D points for dims = 2, gets one
        // element per centre; any other gets K rows of `dims` single-channel values.
        const bool asPoints = _centers.fixedType() && _centers.channels() == dims;
        bestCenters.reshape(asPoints ? dims : 1).copyTo(_centers);
    }
    return best;
}

}  // namespace kx
