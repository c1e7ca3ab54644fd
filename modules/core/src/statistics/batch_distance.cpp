// Distances from every vector of one batch to every vector of another, and the nearest ones.
#include "core/src/statistics/batch_distance.hpp"

#include "core/src/arrays/outputs.hpp"
#include "core/src/statistics/byte_distance.hpp"
#include "kestrix2/core/memory.hpp"
#include "kestrix2/core/norm.hpp"

namespace kx {

namespace {

using namespace simd;

// The largest distance: that of excluded pairs, and of places in a list that no vector has taken.
template <class R>
constexpr R none = std::numeric_limits<R>::max();

// ---- Bytes: pair by pair ----

template <class R, Term term>
R distance(const uchar* a, const uchar* b, int len) {
    // The 64-bit total is exact. For int it is capped at one below the marker for excluded pairs,
    // so a real distance can't look like an excluded one: 33026 bytes that each differ by 255 give
    // 2147515650 as squares, which becomes 2147483646.
    const uint64 exact = byteDistance<term>(a, b, len);
    if constexpr (std::is_same_v<R, int>)
        return static_cast<int>(std::min<uint64>(exact, none<int> - 1));
    else  // so far a float counts without rounding
        return exact <= 1 << 24 ? static_cast<float>(exact) : distanceInOrder<term>(a, b, len);
}

// A cell counts once however many of its bits differ. The bytes 0b00000111 and 0 are 3 apart with
// cells of 1 bit, and 2 apart with cells of 2 bits.
template <int CellSize>
int bitDistance(const uchar* a, const uchar* b, int len) {
    return static_cast<int>(differentCells<CellSize>(a, b, len));
}

// The distance is a template argument, so each kernel has its own loop without a call through a
// pointer. `step` is in bytes and is therefore added before the cast to R; with a single query it
// may be 0.
template <class R, R (*f)(const uchar*, const uchar*, int)>
void measureBytes(const Batch& queries, const Batch& train, int len, uchar* distances, size_t step) {
    for (int i = 0; i < queries.count; i++)
        for (int j = 0; j < train.count; j++)
            reinterpret_cast<R*>(distances + i * step)[j] = f(queries.row<uchar>(i), train.row<uchar>(j), len);
}

// ---- Floats: each lane adds up the distance to a train vector of its own ----

constexpr int lanes = f32x8::lanes;

// Several queries at once, which share the loads.
template <Term term, int Queries>
void measureLanes(const Batch& queries, const float* packed, int len, float (&distances)[Queries][lanes]) {
    // One vector of sums for each query, and in it one lane for each train vector. `packed` holds
    // value k of all the train vectors side by side, from k * lanes on.
    f32x8 sum[Queries] = {};
    int k = 0;
    // The terms of value k + i of one query against that value of all the packed vectors. It
    // captures k by reference, so it follows both loops below.
    const auto of = [&](int query, int i, f32x8 v) {
        const f32x8 d = splat<f32x8>(queries.row<float>(query)[k + i]) - v;
        return term == Term::Square ? d * d : simd::abs(d);
    };
    // Four terms are added up before they join the sum, as the header promises. Rounding depends
    // on this grouping, so another order or a wider step would change results.
    for (; k <= len - 4; k += 4) {
        const float* const p = packed + k * lanes;
        const f32x8 a = load<f32x8>(p), b = load<f32x8>(p + lanes), c = load<f32x8>(p + 2 * lanes),
                    d = load<f32x8>(p + 3 * lanes);
        unrolled<Queries>([&](auto q) { sum[q] += ((of(q, 0, a) + of(q, 1, b)) + of(q, 2, c)) + of(q, 3, d); });
    }
    // What is left joins term by term. With len = 10, values 0 to 7 go in two groups of four, then
    // 8 and 9 singly.
    for (; k < len; k++) {
        const f32x8 v = load<f32x8>(packed + k * lanes);
        unrolled<Queries>([&](auto q) { sum[q] += of(q, 0, v); });
    }
    unrolled<Queries>([&](auto q) { store(distances[q], sum[q]); });
}

// Train vectors are packed in groups of `lanes`, and each group is compared with all queries
// before the next one is packed over it. So the cost of packing is shared by the queries.
template <Term term>
void measureFloats(const Batch& queries, const Batch& train, int len, uchar* distances, size_t step) {
    // The length is widened before the product, which could overflow an int.
    AutoBuffer<float, 256 * lanes> packed(size_t(len) * lanes);
    for (int j = 0; j < train.count; j += lanes) {
        const float* rows[lanes];
        // Places behind the last vector repeat it, so that every pointer is readable. With 10
        // vectors and 8 lanes, the second group is rows 8, 9, 9, 9, 9, 9, 9, 9, and `count` is 2.
        for (int i = 0; i < lanes; i++) rows[i] = train.row<float>(std::min(j + i, train.count - 1));
        interleaveRows(rows, len, packed.data());
        const int count = std::min(lanes, train.count - j);
        // The number of queries comes as a type, because measureLanes needs it as a constant to
        // unroll its loops.
        const auto measure = [&]<int Queries>(int i, std::integral_constant<int, Queries>) {
            float found[Queries][lanes];
            measureLanes<term>(queries.part(i, Queries), packed.data(), len, found);
            for (int q = 0; q < Queries; q++) {
                float* const to = reinterpret_cast<float*>(distances + (i + q) * step) + j;
                // Only `count` lanes belong to real vectors. Storing all of them for the last
                // group would write behind the end of the row, or into the next tile. The full
                // case is apart because its length is a constant.
                if (count == lanes)
                    std::copy_n(found[q], lanes, to);
                else
                    std::copy_n(found[q], count, to);
            }
        };
        int i = 0;
        // Queries go by four while they last, then one by one: 11 of them are measured as 4, 4, 1,
        // 1, 1.
        for (; i <= queries.count - 4; i += 4) measure(i, std::integral_constant<int, 4>());
        for (; i < queries.count; i++) measure(i, std::integral_constant<int, 1>());
    }
}

// ---- Any ----

template <BatchFunc squares>
void measureRoots(const Batch& queries, const Batch& train, int len, uchar* distances, size_t step) {
    // The squares are written to the output first and then replaced by their roots in place.
    // `squares` must therefore be a kernel that writes floats, since the rows are read back as
    // such.
    squares(queries, train, len, distances, step);
    for (int i = 0; i < queries.count; i++) {
        float* const row = reinterpret_cast<float*>(distances + i * step);
        for (int j = 0; j < train.count; j++) row[j] = std::sqrt(row[j]);
    }
}

// By default a kernel is one for bytes. The specialization below takes over where both the values
// and the distances are float.
template <class T, class R, Term term>
constexpr BatchFunc measure = measureBytes<R, distance<R, term>>;
template <Term term>
constexpr BatchFunc measure<float, float, term> = measureFloats<term>;

}  // namespace

// Distances of int are looked at first and get a kernel for bytes whatever `type` is, so the
// caller has to rule out int distances of floats. batchDistance does so with an assertion.
BatchFunc getBatchFunc(int type, int dtype, int normType) {
    constexpr auto sum = Term::Magnitude, squares = Term::Square;
    const bool bytes = type == KX_8U, ints = dtype == KX_32S;
    switch (normType) {
        case NORM_L1:
            return ints ? measure<uchar, int, sum> : bytes ? measure<uchar, float, sum> : measure<float, float, sum>;
        case NORM_L2SQR:
            return ints    ? measure<uchar, int, squares>
                   : bytes ? measure<uchar, float, squares>
                           : measure<float, float, squares>;
        case NORM_L2:
            // Roots are written as float only, so there is no kernel for int.
            return ints    ? nullptr
                   : bytes ? measureRoots<measure<uchar, float, squares>>
                           : measureRoots<measure<float, float, squares>>;
        case NORM_HAMMING:
            return ints ? measureBytes<int, bitDistance<1>> : nullptr;
        case NORM_HAMMING2:
            return ints ? measureBytes<int, bitDistance<2>> : nullptr;
        default:
            return nullptr;
    }
}

namespace {

// A mask byte of any value but 0 keeps its distance. This has to run after the kernel, which knows
// nothing of the mask and fills the whole row.
template <class R>
void exclude(const uchar* mask, int count, R* distances) {
    for (int j = 0; j < count; j++) distances[j] = mask[j] ? distances[j] : none<R>;
}

// Takes new distances into a sorted list. The first of equal ones stays in front. NaN is never near.
template <class R>
void takeNearest(const R* found, int count, int index, R* nearest, int* indices, int K) {
    for (int j = 0; j < count; j++) {
        // Once the last place is no farther, nothing has to move. Written as a negated `<`, the
        // test also turns NaN away, and excluded pairs, whose distance is never below what a place
        // holds.
        if (!(found[j] < nearest[K - 1])) continue;
        int k = K - 1;
        // Farther entries move back by one and the last drops out. Taking 4 into {3, 5, 9} moves 5
        // over 9, stops at 3 and gives {3, 4, 5}. An equal entry doesn't move, so the earlier
        // vector keeps its place.
        for (; k > 0 && nearest[k - 1] > found[j]; k--) {
            nearest[k] = nearest[k - 1];
            indices[k] = indices[k - 1];
        }
        nearest[k] = found[j];
        indices[k] = index + j;
    }
}

// The work of BatchDistInvoker, in tiles, so that what is compared stays in the cache.
template <class R>
void measureTiles(const BatchDistInvoker& batch, const Range& range) {
    // A tile of 64 by 64 distances of 4 bytes takes 16 KB of the stack.
    constexpr int tile = 64;
    R tileDistances[tile][tile];
    const Mat &src1 = *batch.src1, &src2 = *batch.src2, &mask = *batch.mask;
    // The queries are said to end at range.end, not at the last row, so that part() cuts the last
    // tile at the end of this range. Each range thus writes rows of its own only, and threads need
    // no lock.
    const Batch all = {src1.data, src1.step, range.end}, train = {src2.data, src2.step, src2.rows};
    for (int i = range.start; i < range.end; i += tile)
        for (int j = 0; j < train.count; j += tile) {
            const Batch queries = all.part(i, tile), vectors = train.part(j, tile);
            // With lists, the distances of a tile are only needed until they have been taken, so
            // they go to the local buffer. Otherwise the kernel writes to their final place, with
            // the step of the output.
            R* const distances = batch.K > 0 ? tileDistances[0] : batch.dist->ptr<R>(i) + j;
            const size_t step = batch.K > 0 ? sizeof(tileDistances[0]) : size_t(batch.dist->step);
            batch.func(queries, vectors, src1.cols, reinterpret_cast<uchar*>(distances), step);
            for (int q = 0; q < queries.count; q++) {
                R* const row = distances + q * (step / sizeof(R));
                // The order matters: excluded pairs must be overwritten before the list looks at
                // the row. For one query the tiles come by rising j, so of equally near vectors
                // the one with the lower index is met first.
                if (!mask.empty()) exclude(mask.ptr(i + q) + j, vectors.count, row);
                if (batch.K > 0)
                    takeNearest(row, vectors.count, j + batch.update, batch.dist->ptr<R>(i + q),
                                batch.nidx->ptr<int>(i + q), batch.K);
            }
        }
}

}  // namespace

// The type of `dist` decides how the distances are read and written, so it must be the one that
// `func` was chosen for.
void BatchDistInvoker::operator()(const Range& range) const {
    dist->type() == KX_32S ? measureTiles<int>(*this, range) : measureTiles<float>(*this, range);
}

// The one query is a batch of a single row, so its steps are 0. The step of the train vectors is
// rounded down to whole values: 18 bytes become 16 for float. `func` isn't tested for null, so
// only combinations that getBatchFunc knows may be instantiated below.
#define KX_BATCH_DISTANCE(name, normType)                                                                         \
    template <class T, class R>                                                                                   \
    void name(const T* query, const T* train, size_t step, int count, int len, R* distances, const uchar* mask) { \
        const BatchFunc func = getBatchFunc(DataType<T>::type, DataType<R>::type, normType);                      \
        const Batch queries = {reinterpret_cast<const uchar*>(query), 0, 1},                                      \
                    vectors = {reinterpret_cast<const uchar*>(train), step / sizeof(T) * sizeof(T), count};       \
        func(queries, vectors, len, reinterpret_cast<uchar*>(distances), 0);                                      \
        if (mask) exclude(mask, count, distances);                                                                \
    }
KX_BATCH_DISTANCE(batchDistL1_, NORM_L1)
KX_BATCH_DISTANCE(batchDistL2Sqr_, NORM_L2SQR)
KX_BATCH_DISTANCE(batchDistL2_, NORM_L2)
#undef KX_BATCH_DISTANCE

template void batchDistL1_(const uchar*, const uchar*, size_t, int, int, int*, const uchar*);
template void batchDistL1_(const uchar*, const uchar*, size_t, int, int, float*, const uchar*);
template void batchDistL1_(const float*, const float*, size_t, int, int, float*, const uchar*);
template void batchDistL2Sqr_(const uchar*, const uchar*, size_t, int, int, int*, const uchar*);
template void batchDistL2Sqr_(const uchar*, const uchar*, size_t, int, int, float*, const uchar*);
template void batchDistL2Sqr_(const float*, const float*, size_t, int, int, float*, const uchar*);
// There is no instance for int here, as getBatchFunc has no such kernel for NORM_L2.
template void batchDistL2_(const uchar*, const uchar*, size_t, int, int, float*, const uchar*);
template void batchDistL2_(const float*, const float*, size_t, int, int, float*, const uchar*);

namespace {

// Leaves to each query the vector that has it as its own nearest query, at the smallest such distance.
template <class R>
void keepMutual(const Mat& nearestVector, const Mat& queryDist, const Mat& nearestQuery, Mat& dist, Mat& nidx) {
    // A vector of -1 means that the search found none, and must not be used as a row.
    const auto queryOf = [&](int vector) { return vector < 0 ? -1 : nearestQuery.at<int>(vector, 0); };
    // Each vector offers itself to its nearest query. `dist` starts at the largest number, so the
    // first offer below that is taken, and a later one only if it is strictly nearer.
    for (int j = 0; j < nearestQuery.rows; j++) {
        const int i = queryOf(j);
        if (i < 0 || !(queryDist.at<R>(j, 0) < dist.at<R>(i, 0))) continue;
        dist.at<R>(i, 0) = queryDist.at<R>(j, 0);
        nidx.at<int>(i, 0) = j;
    }
    // A query keeps its vector only if its own nearest vector also prefers it. With queries at 0
    // and 3 and vectors at 2 and -5, query 0 is offered vector 1, but its nearest is vector 0,
    // which prefers query 1. So its index becomes -1, the sign that there is no match.
    for (int i = 0; i < nidx.rows; i++)
        if (queryOf(nearestVector.at<int>(i, 0)) != i) nidx.at<int>(i, 0) = -1;
}

// A copy of the lists that an output holds, a row a query. Empty if it has none of this kind.
Mat listsIn(OutputArray out, int queries, int depth) {
    // The copy is needed because batchDistance fills the outputs with start values before it puts
    // the old lists back.
    Mat lists = out.getMat().clone();
    if (lists.size() == Size(queries, 1)) lists = lists.reshape(1, queries);  // a vector of single ones
    return lists.rows == queries && lists.type() == depth ? lists : Mat();
}

}  // namespace

void batchDistance(InputArray _src1, InputArray _src2, OutputArray _dist, int dtype, OutputArray _nidx, int normType,
                   int K, InputArray _mask, int update, bool crosscheck) {
    Mat src1 = _src1.getMat(), src2 = _src2.getMat(), mask = _mask.getMat();
    const int type = src1.type();
    KX_Assert(type == src2.type() && src1.cols == src2.cols && (type == KX_32F || type == KX_8U));
    KX_Assert(src1.dims <= 2 && src2.dims <= 2);
    // An output for indices and lists go together: without K, all distances are written and there
    // is nothing to index.
    KX_Assert(_nidx.needed() == (K > 0));
    if (dtype == -1) dtype = normType == NORM_HAMMING || normType == NORM_HAMMING2 ? KX_32S : KX_32F;
    KX_Assert((type == KX_8U && dtype == KX_32S) || dtype == KX_32F);
    // Size is width first: a column for each vector of src2, a row for each query.
    KX_Assert(mask.empty() || (mask.type() == KX_8U && mask.size() == Size(src2.rows, src1.rows)));

    // Lists are as long as all vectors so far allow, and the outputs may move as they grow.
    Mat lists, indices;
    // A nonzero `update` continues the lists of earlier calls, and is also what is added to the
    // indices of this batch.
    if (K > 0 && update != 0) {
        lists = listsIn(_dist, src1.rows, dtype);
        indices = listsIn(_nidx, src1.rows, KX_32S);
        // Distances and indices are only of use as pairs. If they don't match in size, the lists
        // start anew.
        if (lists.size() != indices.size()) lists = indices = Mat();
    }
    // With K = 5, lists of 2 and 2 new vectors, there are 4 columns. The sum is taken in 64 bits
    // so that it can't overflow.
    const int cols = K > 0 ? static_cast<int>(std::min<int64>(K, int64(lists.cols) + src2.rows)) : src2.rows;
    Mat dist = createOutput(_dist, src1.rows, cols, dtype, {&src1, &src2, &mask}), nidx;
    if (K > 0) {
        nidx = createOutput(_nidx, src1.rows, cols, KX_32S, {&src1, &src2, &mask});
        // Free places hold the largest distance and index -1. takeNearest relies on it, as any
        // smaller distance then finds room.
        dist = Scalar(dtype == KX_32S ? none<int> : none<float>);
        nidx = Scalar(-1);
        if (!lists.empty()) {
            // If the lists get shorter, what is kept is their front, which holds the nearest ones
            // as they are sorted.
            const Range kept(0, std::min(cols, lists.cols));
            lists.colRange(kept).copyTo(dist.colRange(kept));
            indices.colRange(kept).copyTo(nidx.colRange(kept));
        }
        // From here on K is the true width of the lists, so that takeNearest doesn't write behind
        // a row.
        K = cols;
    }
    if (crosscheck) {
        KX_Assert(K == 1 && update == 0 && mask.empty());
        KX_Assert(!nidx.empty());
        Mat queryDist, nearestQuery, vectorDist, nearestVector;
        // The first search has the roles swapped and finds the nearest query of each vector, the
        // second the nearest vector of each query. Neither asks for a crosscheck, so this goes one
        // level deep.
        batchDistance(src2, src1, queryDist, dtype, nearestQuery, normType, 1);
        batchDistance(src1, src2, vectorDist, dtype, nearestVector, normType, 1);
        return dtype == KX_32S ? keepMutual<int>(nearestVector, queryDist, nearestQuery, dist, nidx)
                               : keepMutual<float>(nearestVector, queryDist, nearestQuery, dist, nidx);
    }
    const BatchFunc func = getBatchFunc(type, dtype, normType);
    KX_Require(func, Error::UnsupportedFormat,
               format("The combination of type=%d, dtype=%d and normType=%d is not supported", type, dtype, normType));
    // The invoker keeps pointers to these local matrices, so it must not outlive this call.
    parallel_for_(Range(0, src1.rows), BatchDistInvoker(src1, src2, dist, nidx, mask, K, update, func));
}

}  // namespace kx
