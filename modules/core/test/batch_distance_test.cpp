/*
 * Compares batchDistance with a plain scalar computation of each pair, and its lists of nearest
 * neighbours with a full sort of those distances. The table of kinds holds the combinations of
 * input type, result type and norm that the tests of all pairs and of nearest neighbours run
 * through. Inputs come from seeded noise, and both int and float results are read back as double,
 * so comparisons can be exact. The remaining tests cover sums too large for an int, mutual
 * neighbours, outputs of several kinds or shared with the inputs, and refused arguments.
 */
#include "core/src/statistics/batch_distance.hpp"

#include "kestrix2/core/norm.hpp"
#include "test.hpp"

using namespace kx;
using namespace kx::test;

namespace {

// Rows of bytes, or of floats with all their digits.
Mat vectors(int rows, int cols, int type, unsigned seed) {
    // With no columns there is nothing to fill, so the noise and the view taken of it are skipped.
    if (cols == 0) return Mat(rows, 0, type);
    Mat m = noise({rows + 2, cols + 2}, type == KX_8U ? KX_8U : KX_32S, seed);
    // Any 32-bit integer times 1e-9 lies within about ±2.15 and uses up the digits of a float, so
    // a different order of additions would show in the sum.
    if (type == KX_32F) m.convertTo(m, KX_32F, 1e-9);
    // The two spare rows and columns are cut off again. What is returned is a view with gaps
    // between its rows, which catches code that takes the data for continuous.
    return inner(m);
}

// By definition, in single precision and in the promised order unless the result is an integer.
double expected(const Mat& a, int i, const Mat& b, int j, int dtype, int normType) {
    // Pairs of empty vectors are at distance 0 under every norm, Hamming included.
    if (a.cols == 0) return 0;
    std::vector<float> terms;
    double exact = 0;
    for (int k = 0; k < a.cols; k++) {
        // Bytes are subtracted as int and fit a float exactly. The difference of two floats is
        // rounded once, to single precision.
        float d =
            a.type() == KX_8U ? float(a.at<uchar>(i, k) - b.at<uchar>(j, k)) : a.at<float>(i, k) - b.at<float>(j, k);
        d = normType == NORM_L1 ? std::abs(d) : d * d;
        terms.push_back(d);
        exact += d;
    }
    if (normType == NORM_HAMMING || normType == NORM_HAMMING2)
        return hal::normHamming(a.ptr(i), b.ptr(j), a.cols, normType == NORM_HAMMING ? 1 : 2);
    // An int result has no rounding to imitate: the terms of bytes are whole numbers, which the
    // double sum holds exactly.
    if (dtype == KX_32S) return exact;
    float sum = 0;
    size_t k = 0;
    // Each group of four is summed by itself before it joins the total, and what is left over is
    // added one by one. For 131 terms that is 32 groups and then 3 single terms. The tests compare
    // for equality, so another grouping here would fail them.
    for (; k + 4 <= terms.size(); k += 4) sum += ((terms[k] + terms[k + 1]) + terms[k + 2]) + terms[k + 3];
    for (; k < terms.size(); k++) sum += terms[k];
    return normType == NORM_L2 ? std::sqrt(sum) : sum;
}

// A double holds each int and each float exactly, so nothing is lost before the comparison.
double at(const Mat& m, int i, int j) { return m.type() == KX_32S ? m.at<int>(i, j) : m.at<float>(i, j); }

const struct Kind {
    int type, dtype, normType;
} kinds[] = {{KX_8U, KX_32S, NORM_L1},      {KX_8U, KX_32F, NORM_L1},    {KX_32F, KX_32F, NORM_L1},
             {KX_8U, KX_32S, NORM_L2SQR},   {KX_8U, KX_32F, NORM_L2SQR}, {KX_32F, KX_32F, NORM_L2SQR},
             {KX_8U, KX_32F, NORM_L2},      {KX_32F, KX_32F, NORM_L2},   {KX_8U, KX_32S, NORM_HAMMING},
             {KX_8U, KX_32S, NORM_HAMMING2}};

}  // namespace

TEST(BatchDistance, AllPairs) {
    // The lengths reach different paths of the reference: 131 has groups and a remainder of 3, 8
    // has groups only, 1 has a remainder only and 0 has no terms.
    for (const Kind& kind : kinds)
        for (const auto& [queries, count, length] : {std::array{5, 70, 131}, {67, 3, 8}, {1, 9, 1}, {2, 3, 0}}) {
            SCOPED_TRACE(testing::Message() << kind.type << ' ' << kind.dtype << ' ' << kind.normType << ' ' << length);
            const Mat a = vectors(queries, length, kind.type, 1), b = vectors(count, length, kind.type, 2);
            const Mat mask = vectors(queries, count, KX_8U, 3);
            // The header is const but its data is not. This makes sure that every query has at
            // least one pair left out.
            mask.col(0).setTo(0);
            Mat dist, selected;
            batchDistance(a, b, dist, -1, noArray(), kind.normType);
            // With -1 the result type follows the norm: int for the two Hamming norms, float for
            // the others. The comparison relies on the Hamming constants being the largest of
            // those used here.
            EXPECT_EQ(dist.type(), kind.normType >= NORM_HAMMING ? KX_32S : KX_32F);
            batchDistance(a, b, dist, kind.dtype, noArray(), kind.normType);
            batchDistance(a, b, selected, kind.dtype, noArray(), kind.normType, 0, mask);
            ASSERT_EQ(dist.size(), Size(count, queries));
            // A pair that the mask leaves out gets the largest value of the result type.
            const double none = kind.dtype == KX_32S ? INT_MAX : FLT_MAX;
            for (int i = 0; i < queries; i++)
                for (int j = 0; j < count; j++) {
                    ASSERT_EQ(at(dist, i, j), expected(a, i, b, j, kind.dtype, kind.normType)) << i << ' ' << j;
                    ASSERT_EQ(at(selected, i, j), mask.at<uchar>(i, j) ? at(dist, i, j) : none) << i << ' ' << j;
                }
        }
}

TEST(BatchDistance, LongVectorsOfBytes) {
    // Each term is 255 * 255 = 65025, so the sum is 2601065025, beyond the 2147483647 of an int.
    // The result must stop at INT_MAX - 1, because INT_MAX itself marks a pair that was left out.
    const Mat a(1, 40001, KX_8U, Scalar(0)), b(1, 40001, KX_8U, Scalar(255));
    Mat dist;
    batchDistance(a, b, dist, KX_32S, noArray(), NORM_L2SQR);
    EXPECT_EQ(dist.at<int>(0), INT_MAX - 1);
    batchDistance(a, b, dist, KX_32F, noArray(), NORM_L2SQR);
    EXPECT_EQ(dist.at<float>(0), expected(a, 0, b, 0, KX_32F, NORM_L2SQR));
}

TEST(BatchDistance, NearestFirst) {
    for (const Kind& kind : kinds) {
        SCOPED_TRACE(testing::Message() << kind.type << ' ' << kind.dtype << ' ' << kind.normType);
        // The second input is handed over in blocks of 3, 87, 58 and 2 rows. The first holds fewer
        // than K rows, so its lists start out partly unfilled, and the later blocks have to
        // complete them.
        const int K = 7, queries = 70, count = 150, blocks[] = {0, 3, 90, 148, 150};
        Mat a = vectors(queries, 3, kind.type, 1), b = vectors(count, 3, kind.type, 2);
        for (Mat* m : {&a, &b}) {  // many equal distances
            // Only the values 0 to 3 are left of the bytes; floats become whole numbers by the
            // trip through int. Ties are then frequent, and the order of their indices gets
            // tested.
            if (kind.type == KX_8U) bitwise_and(*m, Scalar(3), *m);
            if (kind.type == KX_32F) m->convertTo(*m, KX_32S), m->convertTo(*m, KX_32F);
        }
        // Every distance to row 5 is now NaN, and such a row must not enter any list.
        if (kind.type == KX_32F) b.at<float>(5, 0) = NAN;
        const Mat mask = vectors(queries, count, KX_8U, 3);
        // Query 1 has no candidate at all and query 2 has at most three, fewer than K, so their
        // lists must end in unfilled places.
        mask.row(1).setTo(0);
        mask.row(2).colRange(3, count).setTo(0);
        Mat all, dist, nidx;
        // With K left at 0 this gives the whole table of distances, from which the expected lists
        // are built.
        batchDistance(a, b, all, kind.dtype, noArray(), kind.normType, 0, mask);
        std::vector<float> nearest;  // of the first query
        std::vector<int> indices;
        for (int i = 0; i < 4; i++) {
            const Range block(blocks[i], blocks[i + 1]);
            // The same dist and nidx go into each call, so every block continues the lists of the
            // blocks before it. The offset block.start makes the indices count from the first row
            // of b and not of the block.
            batchDistance(a, b.rowRange(block), dist, kind.dtype, nidx, kind.normType, K, mask.colRange(block),
                          block.start);
            // The vector holds floats, so this variant runs only for float results. It repeats the
            // search for query 0 with vectors as outputs.
            if (kind.dtype == KX_32F)
                batchDistance(a.row(0), b.rowRange(block), nearest, -1, indices, kind.normType, K,
                              mask(Range(0, 1), block), block.start);
        }
        const double none = kind.dtype == KX_32S ? INT_MAX : FLT_MAX;
        for (int i = 0; i < queries; i++) {
            std::vector<std::pair<double, int>> sorted;
            for (int j = 0; j < count; j++)
                if (at(all, i, j) < none) sorted.emplace_back(at(all, i, j), j);
            // Pairs are ordered by distance and then by index, so the lower index comes first
            // among equal distances.
            std::sort(sorted.begin(), sorted.end());
            // Longer lists are cut to K entries, shorter ones filled up with the largest value and
            // index -1.
            sorted.resize(K, {none, -1});
            for (int k = 0; k < K; k++) {
                ASSERT_EQ(at(dist, i, k), sorted[k].first) << i << ' ' << k;
                ASSERT_EQ(nidx.at<int>(i, k), sorted[k].second) << i << ' ' << k;
            }
        }
        // A vector becomes a matrix of one column, hence the transposition before it is compared
        // with a row.
        EXPECT_TRUE(kind.dtype == KX_32S ||
                    (same(dist.row(0), Mat(nearest).t()) && same(nidx.row(0), Mat(indices).t())));
    }
}

TEST(BatchDistance, CrossCheckLeavesMutualNeighbours) {
    // Point 1 is nearest to 1.5, 5 to 4 and 9 to 8.5, and each of these chooses it back. Point 2
    // is just as near to 1.5 as point 1 is, but the tie goes to the lower index. Point 30 chooses
    // 8.5, which prefers 9. NaN has no neighbour.
    float points[] = {1, 5, 9, 2, NAN, 30}, others[] = {4, 1.5f, 8.5f, NAN, 100};
    const Mat a(6, 1, KX_32F, points), b(5, 1, KX_32F, others);
    Mat dist, nidx;
    batchDistance(a, b, dist, -1, nidx, NORM_L1, 1, noArray(), 0, true);
    const int mutual[] = {1, 0, 2, -1, -1, -1};
    for (int i = 0; i < 6; i++) EXPECT_EQ(nidx.at<int>(i), mutual[i]) << i;
    EXPECT_EQ(dist.at<float>(0), 0.5f);
}

TEST(BatchDistance, OutputsOfAnyKind) {
    const Mat a = vectors(9, 4, KX_8U, 1), b = vectors(9, 4, KX_8U, 2);
    Mat dist, nidx, whole(9, 3, KX_32S, Scalar(77)), inPlace = vectors(9, 9, KX_32F, 1).clone();
    batchDistance(a, b, dist, KX_32S, nidx, NORM_L1, 1);
    std::vector<int> distances, indices;
    batchDistance(a, b, distances, KX_32S, indices, NORM_L1, 1);
    EXPECT_TRUE(same(dist, Mat(distances)));
    EXPECT_TRUE(same(nidx, Mat(indices)));
    // A column of a larger matrix already has the right size and type, so it must be written where
    // it lies. The 77 in the next column shows that nothing beside it was touched.
    batchDistance(a, b, whole.col(1), KX_32S, indices, NORM_L1, 1);
    EXPECT_TRUE(same(dist, whole.col(1)));
    EXPECT_EQ(whole.at<int>(4, 2), 77);

    Mat fresh, none;  // lists to be continued that are not there
    batchDistance(a, b, fresh, KX_32S, none, NORM_L1, 1, noArray(), 100);
    EXPECT_TRUE(same(dist, fresh));
    // The list starts afresh, yet the offset of 100 is still added to the indices.
    EXPECT_EQ(none.at<int>(0), nidx.at<int>(0) + 100);

    batchDistance(inPlace, inPlace.clone(), dist, -1, noArray());
    // Input and output have the same size and type here, so the result could land in memory that
    // is still being read. The call before it, on separate copies, supplies the right answer.
    batchDistance(inPlace, inPlace, inPlace, -1, noArray());
    EXPECT_TRUE(same(dist, inPlace));
}

TEST(BatchDistance, Errors) {
    const Mat bytes(4, 8, KX_8U, Scalar(1)), floats(4, 8, KX_32F, Scalar(1)), pairs(4, 8, KX_8UC2),
        cube({4, 8, 2}, KX_8U), narrow(4, 7, KX_8U), mask(4, 4, KX_8U, Scalar(1)), noRows(0, 8, KX_8U);
    Mat d, n;
    const char* const alike = "type == src2.type() && src1.cols == src2.cols && (type == KX_32F || type == KX_8U)";
    // One of these differs in its type, the other in its number of columns.
    for (const Mat& other : {floats, narrow}) EXPECT_ERROR(-215, alike, batchDistance(bytes, other, d, -1, noArray()));
    EXPECT_ERROR(-215, alike, batchDistance(pairs, pairs, d, -1, noArray()));
    EXPECT_ERROR(-215, "src1.dims <= 2 && src2.dims <= 2", batchDistance(cube, cube, d, -1, noArray()));
    // A list of indices is wanted exactly when K is positive. These two calls break the rule once
    // in each direction.
    EXPECT_ERROR(-215, "_nidx.needed() == (K > 0)", batchDistance(bytes, bytes, d, -1, n));
    EXPECT_ERROR(-215, "_nidx.needed() == (K > 0)", batchDistance(bytes, bytes, d, -1, noArray(), NORM_L2, 2));
    const char* const result = "(type == KX_8U && dtype == KX_32S) || dtype == KX_32F";
    // With -1 a Hamming norm asks for an int result, which float input does not allow, so this
    // check fails before the one for supported combinations.
    EXPECT_ERROR(-215, result, batchDistance(floats, floats, d, -1, noArray(), NORM_HAMMING));
    EXPECT_ERROR(-215, result, batchDistance(floats, floats, d, KX_32S, noArray()));
    EXPECT_ERROR(-215, "mask.empty() || (mask.type() == KX_8U && mask.size() == Size(src2.rows, src1.rows))",
                 batchDistance(bytes, bytes, d, -1, noArray(), NORM_L2, 0, bytes));
    // The arguments are checked before the output is allocated, so after these refusals d is still
    // empty.
    EXPECT_TRUE(d.empty());
    // This combination and the next pass the check of types, but they are not among the kinds that
    // can be computed.
    EXPECT_ERROR(-210, "The combination of type=0, dtype=4 and normType=4 is not supported",
                 batchDistance(bytes, bytes, d, KX_32S, noArray(), NORM_L2));
    EXPECT_ERROR(-210, "The combination of type=5, dtype=5 and normType=6 is not supported",
                 batchDistance(floats, floats, d, KX_32F, noArray(), NORM_HAMMING));
    const char* const single = "K == 1 && update == 0 && mask.empty()";
    EXPECT_ERROR(-215, single, batchDistance(bytes, bytes, d, -1, n, NORM_L2, 2, noArray(), 0, true));
    EXPECT_ERROR(-215, single, batchDistance(bytes, bytes, d, -1, n, NORM_L2, 1, mask, 0, true));
    // Without queries no list of indices comes into being, and the cross check refuses to work on
    // an empty one.
    EXPECT_ERROR(-215, "!nidx.empty()", batchDistance(noRows, bytes, d, -1, n, NORM_L2, 1, noArray(), 0, true));
}
