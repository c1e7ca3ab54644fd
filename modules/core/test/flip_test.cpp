/*
 * Holds flip, rotate and repeat against results worked out one element at a time. The sources are
 * noise, and noise of equal arguments has to repeat itself, since two such arrays are compared as
 * wholes. Calls are then repeated in place, into views or over overlapping ones, where an element
 * written too early would spoil one still to be read.
 */
#include "kestrix2/core/copy.hpp"
#include "test.hpp"

using namespace kx;
using namespace kx::test;

TEST(Flip, MirrorsEveryTypeAlsoInPlace) {
    for (int type : {KX_8UC1, KX_8UC2, KX_8UC3, KX_32FC1, KX_8UC(5), KX_16UC3, KX_64FC1, KX_32FC3, KX_32FC4, KX_64FC3,
                     KX_64FC4, KX_64FC(512)})
        for (const std::vector<int>& sizes : {std::vector<int>{3, 3}, {5, 6}, {4, 73}, {7, 130}, {92, 8}})
            for (int code : {0, 1, -1}) {
                SCOPED_TRACE(testing::Message() << "type " << type << ", " << sizes[1] << " columns, code " << code);
                const Mat src = inner(noise(sizes, type)), around = noise(sizes, type);
                Mat expected = noise(sizes, type), dst;
                const Mat view = inner(expected);
                // Code 0 turns the rows round, a positive code the columns and a negative one
                // both. With 6 columns and code 1, element (0, 0) comes from column 5 of row 0.
                for (int y = 0; y < src.rows; y++)
                    for (int x = 0; x < src.cols; x++)
                        std::memcpy(element(view, size_t(y) * src.cols + x),
                                    src.ptr(code > 0 ? y : src.rows - 1 - y, code != 0 ? src.cols - 1 - x : x),
                                    src.elemSize());
                flip(src, dst, code);
                EXPECT_TRUE(same(dst, view));
                // Both wholes began as the same noise, so comparing them also shows that nothing
                // around the inner view was written.
                flip(inner(around), inner(around), code);
                EXPECT_TRUE(same(around, expected));
                flip(dst = src.clone(), dst, code);
                EXPECT_TRUE(same(dst, view));
            }
}

TEST(Flip, OverlappingViews) {
    const Mat before = noise({20, 40}, KX_8UC3), m = noise({20, 40}, KX_8UC3);
    Mat expected;
    flip(before(Rect(0, 0, 35, 18)), expected, -1);
    // Source and destination share rows 2 to 17 and columns 5 to 34. The twin array keeps the
    // values that m loses here.
    flip(m(Rect(0, 0, 35, 18)), m(Rect(5, 2, 35, 18)), -1);
    EXPECT_TRUE(same(m(Rect(5, 2, 35, 18)), expected));
}

TEST(Flip, TurnsAlsoInPlace) {
    const Mat src = noise({2, 3}, KX_8UC3);
    for (int code : {ROTATE_CLOCKWISE, ROTATE_HALF_TURN, ROTATE_COUNTERCLOCKWISE}) {
        Mat turned, m = src.clone();
        rotate(src, turned, code);
        rotate(m, m, code);
        EXPECT_TRUE(same(m, turned));
        ASSERT_EQ(turned.size(), code == ROTATE_HALF_TURN ? Size(3, 2) : Size(2, 3));
        for (int y = 0; y < turned.rows; y++)
            for (int x = 0; x < turned.cols; x++) {
                // For a clockwise turn (0, 0) comes from Point(0, 1), the bottom left corner of
                // the source.
                const Point from = code == ROTATE_CLOCKWISE   ? Point(y, 1 - x)
                                   : code == ROTATE_HALF_TURN ? Point(2 - x, 1 - y)
                                                              : Point(2 - y, x);
                EXPECT_EQ(turned.at<Vec3b>(y, x), src.at<Vec3b>(from)) << code << " at " << y << ' ' << x;
            }
        // An unknown code must leave the destination as it was.
        rotate(src, turned, 7);
        EXPECT_TRUE(same(m, turned));
    }
}

TEST(Repeat, Tiles) {
    const Mat src = noise({2, 3}, KX_8UC3), parent = noise({6, 14}, KX_8UC3);
    const Mat tiled = repeat(src, 2, 4), view = parent(Rect(1, 1, 12, 4));
    repeat(src, 2, 4, view);
    ASSERT_EQ(tiled.size(), Size(12, 4));
    for (int y = 0; y < 4; y++)
        for (int x = 0; x < 12; x++) EXPECT_EQ(tiled.at<Vec3b>(y, x), src.at<Vec3b>(y % 2, x % 3));
    EXPECT_TRUE(same(view, tiled));
    EXPECT_EQ(repeat(src, 1, 1).data, src.data);

    std::vector<uchar> grows = {1, 2, 3};
    // The source is the vector's own memory, which may move when it grows from 3 to 3000 values,
    // so the old values must outlive the growth.
    repeat(Mat(grows), 1000, 1, grows);
    ASSERT_EQ(grows.size(), 3000u);
    for (int i = 0; i < 3000; i++) EXPECT_EQ(grows[i], i % 3 + 1);

    Mat m = noise({2, 2}, KX_8U);
    EXPECT_ERROR(-215, "_src.getObj() != _dst.getObj()", repeat(m, 1, 1, m));
    EXPECT_ERROR(-215, "ny > 0 && nx > 0", repeat(m, 0, 1));
    // 70000 * 61357 is 4294990000, which 32 bits would wrap to a plausible 22704.
    EXPECT_ERROR(-215, "rows <= INT_MAX && cols <= INT_MAX", repeat(Mat(70000, 1, KX_8U), 61357, 1));
}
