/*
 * Checks borderInterpolate against tables written out by hand, then uses it as the reference for
 * each byte that copyMakeBorder writes. Further tests look at where the border of a view comes
 * from, namely its parent or itself, and at sources that share memory with the output. The last
 * one collects the arguments that are refused.
 */
#include "kestrix2/core/copy.hpp"
#include "test.hpp"

using namespace kx;
using namespace kx::test;

TEST(Border, InterpolatesCoordinates) {
    // A row of three elements, from -4 to 6, as the modes continue it.
    const struct {
        // index[i] belongs to the coordinate i - 4, so the middle 0, 1, 2 are the elements
        // themselves. -1 stands for the constant outside.
        int type, index[11];
    } cases[] = {{BORDER_REPLICATE, {0, 0, 0, 0, 0, 1, 2, 2, 2, 2, 2}},
                 {BORDER_REFLECT, {2, 2, 1, 0, 0, 1, 2, 2, 1, 0, 0}},
                 {BORDER_WRAP, {2, 0, 1, 2, 0, 1, 2, 0, 1, 2, 0}},
                 {BORDER_REFLECT_101, {0, 1, 2, 1, 0, 1, 2, 1, 0, 1, 2}},
                 {BORDER_CONSTANT, {-1, -1, -1, -1, 0, 1, 2, -1, -1, -1, -1}}};
    for (const auto& c : cases)
        for (int i = 0; i < 11; i++)
            EXPECT_EQ(borderInterpolate(i - 4, 3, c.type), c.index[i]) << c.type << ' ' << i - 4;

    // A single element has no neighbour to be mirrored, so every coordinate leads to 0.
    EXPECT_EQ(borderInterpolate(-9, 1, BORDER_REFLECT_101), 0);
    // The first reflection gives 2147483647, one past the end, and the second gives 2 * 2147483647
    // - 1 - 2147483647 = 2147483646. The doubled length doesn't fit 32 bits.
    EXPECT_EQ(borderInterpolate(INT_MIN, INT_MAX, BORDER_REFLECT), 2147483646);
    // Coordinates inside are returned before the mode matters; only one outside needs a mode that
    // can continue the row.
    EXPECT_EQ(borderInterpolate(2, 3, BORDER_TRANSPARENT), 2);
    EXPECT_ERROR(-5, "Unknown/unsupported border type", borderInterpolate(3, 3, BORDER_TRANSPARENT));
    for (int type : {BORDER_REPLICATE, BORDER_REFLECT, BORDER_WRAP})
        EXPECT_ERROR(-215, "len > 0", borderInterpolate(0, 0, type));
}

TEST(Border, SurroundsEveryType) {
    // The left border is wider than the 7 columns of the source, so reflecting and wrapping have
    // to go over the source more than once.
    const int top = 3, bottom = 1, left = 9, right = 4;
    for (int type : {KX_8UC1, KX_8UC3, KX_16SC1, KX_32FC1, KX_8UC(5), KX_64FC4, KX_8UC(40)})
        for (int mode : {BORDER_CONSTANT, BORDER_REPLICATE, BORDER_REFLECT, BORDER_WRAP, BORDER_REFLECT_101}) {
            const Mat src = noise({6, 7}, type), constant(1, 1, KX_MAKETYPE(src.depth(), 1), Scalar(9));
            Mat dst;
            copyMakeBorder(src, dst, top, bottom, left, right, mode, Scalar::all(9));
            ASSERT_EQ(dst.size(), Size(20, 10));
            for (int y = 0; y < dst.rows; y++)
                for (int x = 0; x < dst.cols; x++) {
                    // The position is taken back into the source's coordinates, row and column
                    // each by itself. A corner is therefore constant as soon as one of them is -1.
                    const int sy = borderInterpolate(y - top, 6, mode), sx = borderInterpolate(x - left, 7, mode);
                    for (size_t k = 0; k < src.elemSize(); k++) {
                        // The constant is stored as one channel of the source's depth, and its
                        // bytes repeat for every channel.
                        const uchar v = sy < 0 || sx < 0 ? constant.data[k % src.elemSize1()] : src.ptr(sy, sx)[k];
                        ASSERT_EQ(dst.ptr(y, x)[k], v)
                            << "type " << type << " mode " << mode << " at " << y << ' ' << x;
                    }
                }
        }
}

TEST(Border, ViewsAndTheirParents) {
    const Mat image = noise({9, 10}, KX_8UC3);
    Mat expected, dst;
    // The view covers columns 2 to 6 and rows 3 to 6 of a 10 x 9 image. A border of 3, 3, 4 and 3
    // uses up the rest of the image and goes beyond it by one row below and two columns on the
    // left, hence these numbers.
    copyMakeBorder(image, expected, 0, 1, 2, 0, BORDER_REPLICATE);
    copyMakeBorder(image(Rect(2, 3, 5, 4)), dst, 3, 3, 4, 3, BORDER_REPLICATE);  // reaches one row and two columns out
    EXPECT_TRUE(same(dst, expected));

    copyMakeBorder(image(Rect(2, 3, 5, 4)).clone(), expected, 1, 2, 3, 4, BORDER_REFLECT);
    // The isolated view must ignore the pixels around it and give the same as a copy that has no
    // parent.
    copyMakeBorder(image(Rect(2, 3, 5, 4)), dst, 1, 2, 3, 4, BORDER_REFLECT | BORDER_ISOLATED);
    EXPECT_TRUE(same(dst, expected));

    Mat room = noise({7, 12}, KX_8UC3);  // the middle is there already
    // The view lies exactly where the result wants the source, one row down and three columns in.
    // The output keeps its memory as its size already fits, so the borders are written around the
    // source in place.
    const Mat middle = room(Rect(3, 1, 5, 4));
    image(Rect(2, 3, 5, 4)).copyTo(middle);
    copyMakeBorder(middle, room, 1, 2, 3, 4, BORDER_REFLECT | BORDER_ISOLATED);
    EXPECT_TRUE(same(room, expected));
}

TEST(Border, VectorsGrow) {
    std::vector<uchar> v = {1, 2, 3};
    // The vector is input and output at once, and growing it to 3000 elements must not lose the
    // three that are still to be read.
    copyMakeBorder(v, v, 0, 0, 0, 2997, BORDER_WRAP);
    ASSERT_EQ(v.size(), 3000u);
    for (int i = 0; i < 3000; i++) EXPECT_EQ(v[i], i % 3 + 1);
}

TEST(Border, RefusesBadArguments) {
    const Mat image = noise({3, 3}, KX_8UC(5));
    Mat dst;
    EXPECT_ERROR(-215, "top >= 0 && bottom >= 0 && left >= 0 && right >= 0 && _src.dims() <= 2",
                 copyMakeBorder(image, dst, 0, 0, -1, 0, BORDER_WRAP));
    // A Scalar has four values and the image five channels, so only a constant with four equal
    // values has a clear meaning. Scalar(7) is 7, 0, 0, 0.
    EXPECT_ERROR(-215, "value[0] == value[1] && value[0] == value[2] && value[0] == value[3]",
                 copyMakeBorder(image, dst, 1, 1, 1, 1, BORDER_CONSTANT, Scalar(7)));
    // Neither matrix has an element that a border could be made from; the second is a view of a
    // matrix without rows.
    for (const Mat& none : {Mat(), Mat(0, 20, KX_8U).diag(3)})
        EXPECT_ERROR(-215, "len > 0", copyMakeBorder(none, dst, 1, 1, 1, 1, BORDER_REFLECT));
    EXPECT_ERROR(-215, "rows <= INT_MAX && cols <= INT_MAX",
                 copyMakeBorder(image, dst, INT_MAX, INT_MAX, 0, 0, BORDER_WRAP));
}
