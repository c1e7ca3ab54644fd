// Distances between two batches of vectors: the kernels, and the loop over the queries.
#pragma once

#include "kestrix2/core/parallel.hpp"
#include "kestrix2/core/proxies.hpp"

namespace kx {

// Vectors at equal distances in memory.
struct Batch {
    template <class T>
    const T* row(int i) const {
        return reinterpret_cast<const T*>(data + i * step);
    }
    Batch part(int i, int most) const { return {data + i * step, step, std::min(most, count - i)}; }

    const uchar* data;
    size_t step;
    int count;
};

// Writes the distances from each query to all vectors of `train`, a row a query. A vector has `len` values.
using BatchFunc = void (*)(const Batch& queries, const Batch& train, int len, uchar* distances, size_t step);
BatchFunc getBatchFunc(int type, int dtype, int normType);  // null if there is none

// The distances from one vector to `count` others, `step` bytes apart; the largest number there is for those whose mask
// byte is 0. Sums of integers are exact; in single precision every four terms are added up before they join the sum.
#define KX_BATCH_DISTANCE(name) \
    template <class T, class R> \
    KX_API void name(const T* query, const T* train, size_t step, int count, int len, R* distances, const uchar* mask)
KX_BATCH_DISTANCE(batchDistL1_);     // 8U to int and float, 32F to float
KX_BATCH_DISTANCE(batchDistL2Sqr_);  // likewise
KX_BATCH_DISTANCE(batchDistL2_);     // 8U and 32F to float
#undef KX_BATCH_DISTANCE

// Writes all distances of a range of queries or, with K above 0, takes them into the lists of `dist` and `nidx`.
struct KX_API BatchDistInvoker : ParallelLoopBody {
    BatchDistInvoker(const Mat& src1_, const Mat& src2_, Mat& dist_, Mat& nidx_, const Mat& mask_, int K_, int update_,
                     BatchFunc func_)
        : src1(&src1_), src2(&src2_), dist(&dist_), nidx(&nidx_), mask(&mask_), K(K_), update(update_), func(func_) {}
    void operator()(const Range& range) const override;

    const Mat *src1, *src2;
    Mat *dist, *nidx;
    const Mat* mask;
    int K, update;
    BatchFunc func;
};

}  // namespace kx
