// Rows and columns: sorted, and added up.
#include <algorithm>

#include "bench.hpp"
#include "kestrix2/core.hpp"

using namespace kx;
using namespace kx::bench;

// Each element type runs the same four measurements, the last being std::sort on each row as the
// plain counterpart. The argument of the lambda serves only to carry the type.
BENCH(sorting) {
    const auto rows = [](auto type, const char* name) {
        using T = decltype(type);
        Mat m(100, 1920, DataType<T>::type), sorted;
        // A fixed seed, so the order to be sorted is the same in every run.
        RNG rng(1);
        if (std::is_integral_v<T>)
            rng.fill(m, RNG::UNIFORM, double(std::numeric_limits<T>::min()), double(std::numeric_limits<T>::max()));
        else
            rng.fill(m, RNG::UNIFORM, -1, 1);
        measure(std::string("sort rows ") + name, copyOf(m), [&] { sort(m, sorted); });
        measure(std::string("sort columns ") + name, copyOf(m), [&] { sort(m, sorted, SORT_BY_COLUMN); });
        // A clone packs the 100 columns together; the bare view would keep the stride of 1920.
        const Mat few = m.colRange(0, 100).clone();
        measure(std::string("sort rows of 100 ") + name, copyOf(few), [&] { sort(few, sorted); });
        measure(std::string("sort rows, std::sort ") + name, copyOf(m), [&] {
            // std::sort works in place, so each call must start from unsorted data again. The copy
            // is therefore part of the time.
            m.copyTo(sorted);
            for (int y = 0; y < m.rows; y++) std::sort(sorted.ptr<T>(y), sorted.ptr<T>(y) + m.cols);
        });
    };
    rows(uchar(), "8U");
    rows(short(), "16S");
    rows(int(), "32S");
    rows(float(), "32F");
}

BENCH(reduction) {
    const Mat gray(1080, 1920, KX_8U, Scalar(70)), real(1080, 1920, KX_32F, Scalar(70));
    Mat dst;
    // Sums need 32 bits: a column adds up to 1080 * 70 = 75600 and a row to 1920 * 70 = 134400,
    // both beyond 16 bits.
    measure("reduce 8U to a row", copyOf(gray), [&] { reduce(gray, dst, 0, KX_REDUCE_SUM, KX_32S); });
    measure("reduce 8U to a column", copyOf(gray), [&] { reduce(gray, dst, 1, KX_REDUCE_SUM, KX_32S); });
    measure("reduce 8U to the largest of a row", copyOf(gray), [&] { reduce(gray, dst, 1, KX_REDUCE_MAX); });
    measure("reduce 32F to a row", copyOf(real), [&] { reduce(real, dst, 0, KX_REDUCE_SUM); });
    measure("reduce 32F to a column", copyOf(real), [&] { reduce(real, dst, 1, KX_REDUCE_SUM); });
}

// Beside one plain pass of assignment: the work of k-means but for moving the centres.
BENCH(clusters) {
    constexpr int N = 20000, K = 16, dims = 16;
    Mat data(N, dims, KX_32F), labels(N, 1, KX_32S), centers;
    RNG(1).fill(data, RNG::UNIFORM, 0, 1);
    // Deals the points out in turn, so each cluster starts with 20000 / 16 = 1250 of them and none
    // is empty.
    for (int i = 0; i < N; i++) labels.at<int>(i) = i % K;
    const TermCriteria rounds(TermCriteria::MAX_ITER, 11, 0);
    // kmeans overwrites its labels, so the first ones are kept here and restored before each call,
    // which makes every call do the same work.
    Mat start = labels.clone();
    measure("kmeans, 10 rounds", copyOf(data), [&] {
        start.copyTo(labels);
        kmeans(data, K, labels, rounds, 1, KMEANS_START_FROM_LABELS, centers);
    });
    const TermCriteria one(TermCriteria::MAX_ITER, 2, 0);
    // The plus signs turn the constants into plain ints. The choice of name below counts on random
    // seeding being zero.
    for (int flags : {+KMEANS_RANDOM_SEEDING, +KMEANS_PLUSPLUS_SEEDING})
        measure(flags ? "kmeans, 1 round from far seeds" : "kmeans, 1 round from random seeds", copyOf(data),
                [&] { kmeans(data, K, labels, one, 1, flags); });
    measure("kmeans, 10 rounds of a plain loop", copyOf(data), [&] {
        // The centres stay put, so each round repeats the same assignment and only its cost
        // counts.
        for (int round = 0; round < 10; round++)
            for (int i = 0; i < N; i++) {
                const float* const v = data.ptr<float>(i);
                float nearest = INFINITY;
                for (int k = 0; k < K; k++) {
                    const float* const c = centers.ptr<float>(k);
                    float sum = 0;
                    for (int j = 0; j < data.cols; j++) sum += (v[j] - c[j]) * (v[j] - c[j]);
                    // Compares squared distances, which order the centres as the distances would
                    // without a root. On a tie the lower index stays.
                    if (sum < nearest) {
                        nearest = sum;
                        labels.at<int>(i) = k;
                    }
                }
            }
    });
}
