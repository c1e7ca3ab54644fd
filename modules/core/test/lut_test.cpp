/*
 * Compares LUT with a lookup done byte by byte, for many depths, channel counts and shapes. After
 * that the destination shares memory with the source or the table, so that values are overwritten
 * or moved while still needed. The last test pins what is refused.
 */
#include "kestrix2/core/lut.hpp"

#include "test.hpp"

using namespace kx;
using namespace kx::test;

TEST(LUT, MapsEveryValue) {
    for (int depth : {KX_8U, KX_8S, KX_16U, KX_32S, KX_64F})
        for (int lutcn = 1; lutcn <= 5; lutcn++)
            for (const std::vector<int>& sizes : {std::vector<int>{3, 3}, {5, 301}, {70, 40}, {4, 5, 60}})
                for (int sdepth : {KX_8U, KX_8S}) {
                    SCOPED_TRACE(testing::Message() << "depth " << depth << ", " << lutcn << " channels of table");
                    // A table of one channel serves all channels of the source; otherwise both
                    // counts must be equal.
                    const int cn = lutcn > 1 ? lutcn : 3;
                    // Only the 256 entries count, not the table's shape.
                    const Mat table = noise({16, 16}, KX_MAKETYPE(depth, lutcn), 5);
                    const Mat src = inner(noise(sizes, KX_MAKETYPE(sdepth, cn)));
                    Mat expected(src.dims, src.size.p, KX_MAKETYPE(depth, cn)), dst, inPlace = src.clone();
                    const size_t esz = table.elemSize1();
                    // Signed sources are indexed by their bits, so -1 takes entry 255.
                    for (size_t i = 0; i < src.total(); i++)
                        for (int k = 0; k < cn; k++)
                            std::memcpy(element(expected, i) + k * esz,
                                        element(table, element(src, i)[k]) + (lutcn > 1 ? k * esz : 0), esz);
                    LUT(src, table, dst);
                    LUT(inPlace, table, inPlace);
                    EXPECT_TRUE(same(dst, expected));
                    EXPECT_TRUE(same(inPlace, expected));
                }
}

TEST(LUT, WritesOverItsTable) {
    const Mat src = noise({1, 256}, KX_8UC1), table = noise({1, 256}, KX_8UC1, 2);
    Mat expected, dst = table.clone();
    LUT(src, table, expected);
    LUT(src, dst, dst);
    EXPECT_TRUE(same(dst, expected));

    std::vector<uchar> grows(table.data, table.data + 256);
    const Mat more = noise({1, 5000}, KX_8UC1), m = more.clone();
    LUT(more, table, expected);
    // Growing from 256 to 5000 bytes may free the memory the table is read from.
    LUT(more, grows, grows);
    EXPECT_EQ(0, std::memcmp(grows.data(), expected.data, 5000));

    // The destination begins three bytes into the source, so plain writing from left to right
    // would change bytes not yet read.
    LUT(m.colRange(0, 4990), table, m.colRange(3, 4993));
    EXPECT_TRUE(same(m.colRange(3, 4993), expected.colRange(0, 4990)));
}

TEST(LUT, RefusesOtherTables) {
    const Mat src(2, 2, KX_8UC3), table(1, 256, KX_8U);
    Mat dst;
    const char* message =
        "(lutcn == cn || lutcn == 1) && _lut.total() == 256 && _lut.isContinuous() && "
        "(depth == KX_8U || depth == KX_8S)";
    EXPECT_ERROR(-215, message, LUT(src, Mat(1, 256, KX_8UC2), dst));
    EXPECT_ERROR(-215, message, LUT(src, Mat(1, 255, KX_8U), dst));
    // It has 256 entries, but with a gap after each, so it isn't continuous.
    EXPECT_ERROR(-215, message, LUT(src, Mat(256, 2, KX_8U).col(0), dst));
    EXPECT_ERROR(-215, message, LUT(Mat(2, 2, KX_16U), table, dst));
    // A table of this depth passes the first check and fails only when a function is looked up for
    // it.
    EXPECT_ERROR(-215, "func != 0", LUT(src, Mat(1, 256, KX_16FC1), dst));
    EXPECT_TRUE(dst.empty());
}
