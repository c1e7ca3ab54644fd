// The sparse array against a map, and the order in which it is visited.
#include <map>
#include <random>

#include "test.hpp"

namespace kx {
namespace {

TEST(SparseMat, AgreesWithAMap) {
    std::mt19937 rng(3);
    // These are 6000 cells for 60000 steps, so cells are stored, overwritten and erased
    // repeatedly, and some erasures find nothing.
    const int sizes[] = {20, 30, 10};
    SparseMat m(3, sizes, KX_32SC2);
    std::map<std::array<int, 3>, Vec2i> expected;
    for (int i = 0; i < 60000; i++) {
        const std::array<int, 3> at{int(rng() % 20), int(rng() % 30), int(rng() % 10)};
        if (rng() % 3) {
            m.ref<Vec2i>(at[0], at[1], at[2]) = Vec2i(i, -i);
            expected[at] = Vec2i(i, -i);
        } else {
            m.erase(at.data());
            expected.erase(at);
        }
    }
    ASSERT_EQ(m.storedCount(), expected.size());
    size_t visited = 0;
    for (auto it = m.begin(); it != m.end(); ++it, visited++) {
        // expected.at() throws for a position the map lacks, so a stray element fails the test as
        // well.
        const int* idx = it.node()->indices;
        EXPECT_EQ(it.value<Vec2i>(), expected.at({idx[0], idx[1], idx[2]}));
    }
    EXPECT_EQ(visited, expected.size());

    Mat dense;
    m.copyTo(dense);
    // Cells without an element are zeros in the dense array, and the count agrees only if they are
    // skipped on the way back.
    SparseMat back(dense);
    EXPECT_EQ(back.storedCount(), expected.size());
    for (const auto& [at, v] : expected) ASSERT_EQ(back.value<Vec2i>(at.data()), v);
}

TEST(SparseMat, GrowsByItsRules) {
    const int sizes[] = {1000, 1000};
    SparseMat m(2, sizes, KX_32F);
    EXPECT_EQ(m.hdr->nodePool.size(), 32u);
    m.ref<float>(1, 2) = 1;
    EXPECT_EQ(m.hdr->nodePool.size(), 256u);
    EXPECT_EQ(m.hdr->freeHead, 64u);
    EXPECT_EQ(m.begin().node()->hashValue, 0x5BD1E997u);
    // The lowest three bits of the hash choose among 8 buckets: 0x5BD1E997 modulo 8 is 7.
    EXPECT_EQ(m.begin().bucketIndex, 7u);
    // Eight buckets serve up to 24 elements, three to each; the last round stores the 25th, which
    // doubles the table.
    for (int i = 1; i < 25; i++) {
        EXPECT_EQ(m.hdr->buckets.size(), 8u);
        m.ref<float>(0, i + 100) = 1;
    }
    EXPECT_EQ(m.hdr->buckets.size(), 16u);
    // The offset of the node in the pool, in bytes like freeHead; the value lies valueOfs behind
    // the start of its node. It must be taken before the erasure, while the element can still be
    // found.
    const size_t next = reinterpret_cast<uchar*>(m.ptr(0, 101, false)) - m.hdr->nodePool.data() - m.hdr->valueOfs;
    m.erase(0, 101);
    // This element was never stored, so the list of free nodes must not change.
    m.erase(0, 999);
    EXPECT_EQ(m.hdr->freeHead, next) << "the latest removed is reused first";
    EXPECT_ERROR(-215, "newsize <= hdr->buckets.max_size() / 2", m.resizeHashTab(SIZE_MAX));
}

TEST(SparseMat, ChecksIndicesOnlyWhenItStores) {
    const int sizes[] = {4, 5};
    SparseMat m(2, sizes, KX_8U), none;
    // Looking outside the array finds nothing and is no error, while ref() would have to add an
    // element and therefore checks.
    EXPECT_EQ(m.find<uchar>(7, 7), nullptr);
    EXPECT_ERROR(-211, "index is out of range", m.ref<uchar>(4, 0));
    EXPECT_ERROR(-211, "index is out of range", m.ref<uchar>(0, -1));
    EXPECT_ERROR(-215, "hdr && hdr->dims == 3", m.ptr(1, 2, 3, true));
    EXPECT_ERROR(-215, "hdr", none.ptr(sizes, false));
    EXPECT_EQ(m.storedCount(), 0u);
    const int bad[] = {4, 0};
    EXPECT_ERROR(-215, "_sizes[i] > 0", m.create(2, bad, KX_8U));
}

TEST(SparseMat, ConvertsAndMeasuresWhatItStores) {
    const int size = 5;
    SparseMat m(1, &size, KX_32FC1), bytes, shared = m;
    m.ref<float>(1) = 3;
    m.ref<float>(3) = -4;
    EXPECT_EQ(norm(m, NORM_INF), 4);
    EXPECT_EQ(norm(m, NORM_L1), 7);
    EXPECT_EQ(norm(m, NORM_L2), 5);
    double lo, hi;
    int at;
    minMaxLoc(m, &lo, &hi, &at);
    EXPECT_EQ(at, 3);
    EXPECT_EQ(hi, 3);
    // 300 and -400 saturate to 255 and 0.
    m.convertTo(bytes, KX_8U, 100);
    EXPECT_EQ(bytes.value<uchar>(1), 255);
    EXPECT_EQ(bytes.value<uchar>(3), 0);
    Mat dense;
    // Elements that are not stored count as 0 and become the offset 1, while -4 gives -4 * 2 + 1 =
    // -7.
    m.convertTo(dense, KX_64F, 2, 1);
    EXPECT_EQ(dense.rows, 5);
    EXPECT_EQ(dense.at<double>(0), 1);
    EXPECT_EQ(dense.at<double>(3), -7);
    Mat colors;
    SparseMat(1, &size, KX_8UC3).convertTo(colors, KX_32F, 1, 7);
    EXPECT_EQ(colors.at<Vec3f>(2), Vec3f(7, 7, 7));
    normalize(m, m, 1, NORM_L2);
    EXPECT_EQ(shared.value<float>(3), -0.8f) << "scaled in place, for every array that shares the elements";
    // m moves on to elements of the new type, and shared keeps the old ones.
    m.convertTo(m, KX_64F);
    EXPECT_EQ(m.type(), KX_64F);
    EXPECT_EQ(shared.type(), KX_32F);
    // A refused conversion must leave its destination alone, which the two types below show.
    EXPECT_ERROR(-215, "func != 0", m.convertTo(bytes, KX_16F));
    EXPECT_ERROR(-215, "func != 0", m.convertTo(dense, KX_16F));
    EXPECT_EQ(bytes.type(), KX_8U);
    EXPECT_EQ(dense.type(), KX_64F);
    EXPECT_ERROR(-5, "Unknown/unsupported norm type", normalize(m, m, 1, 12));
}

}  // namespace
}  // namespace kx
