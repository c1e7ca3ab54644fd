// The passes of k-means over all samples, as loop bodies. Samples and centres are the rows of 32F arrays.
#pragma once

#include "kestrix2/core/mat.hpp"
#include "kestrix2/core/parallel.hpp"

namespace kx {

// The squared distance of each sample to its centre; unless only these are asked for, the nearest centre becomes its
// own first. Among equal distances that is the first one.
template <bool onlyDistance>
struct KX_API KMeansDistanceComputer : ParallelLoopBody {
    KMeansDistanceComputer(double* distances_, int* labels_, const Mat& data_, const Mat& centers_)
        : distances(distances_), labels(labels_), data(data_), centers(centers_) {}
    void operator()(const Range& range) const override;

    double* distances;
    int* labels;
    const Mat& data;
    const Mat& centers;
};

// What the distances of all samples to their nearest centre would be if sample `ci` became one too.
struct KX_API KMeansPPDistanceComputer : ParallelLoopBody {
    KMeansPPDistanceComputer(float* candidates_, const Mat& data_, const float* current_, int ci_)
        : candidates(candidates_), data(data_), current(current_), ci(ci_) {}
    void operator()(const Range& range) const override;

    float* candidates;
    const Mat& data;
    const float* current;
    int ci;
};

}  // namespace kx
