/*
 * Checks pyrDown, pyrUp, buildPyramid and their C counterparts. The first two are held against
 * sums worked out element by element from the 5 x 5 kernel: single elements are read as doubles
 * and added up with their weights over the continued borders, and expectValue then rounds for
 * integers or allows a small difference for floats. Whole pyramids and the C functions are
 * compared with results of the C++ functions instead of with the sums again.
 */
#include <cmath>

#include "kestrix2/core/legacy.hpp"
#include "kestrix2/imgproc/geometry.hpp"
#include "kestrix2/imgproc/imgproc_c.h"
#include "operations.hpp"

using namespace kx;
using namespace kx::test;

namespace {

constexpr int kernel[5] = {1, 4, 6, 4, 1};

double at(const Mat& m, int y, int x, int c) {
    Mat v;
    // A header around one pixel. The constness is cast away for the constructor, and the pixel is
    // just read.
    Mat(1, 1, m.type(), const_cast<uchar*>(m.ptr(y, x))).convertTo(v, KX_64F);
    return v.ptr<double>()[c];
}

// What an integer element is of a sum that is exact, and another one nearly.
void expectValue(const Mat& m, int y, int x, int c, double v) {
    // Halves go up, for negative numbers too: -2.5 becomes -2. A failed ASSERT leaves only this
    // function, so the caller's loops go on.
    if (m.depth() < KX_32F)
        ASSERT_EQ(at(m, y, x, c), std::floor(v + 0.5)) << x << ", " << y << ", " << typeToString(m.type());
    else
        ASSERT_NEAR(at(m, y, x, c), v, 0.01) << x << ", " << y << ", " << typeToString(m.type());
}

Mat image(int height, int width, int type) {
    const bool isFloat = KX_MAT_DEPTH(type) >= KX_32F;
    // Floats are filled with whole 16-bit numbers. In that range neighbouring floats are at most
    // 0.004 apart, finer than the tolerance of 0.01.
    Mat m = noise({height + 2, width + 2}, isFloat ? KX_16SC(KX_MAT_CN(type)) : type);
    m.convertTo(m, KX_MAT_DEPTH(type));
    return inner(m);
}

constexpr int types[] = {KX_8U, KX_8UC3, KX_8UC4, KX_8UC2, KX_16U, KX_16SC3, KX_32F, KX_32FC3, KX_64FC(5)};

}  // namespace

TEST(Pyramids, Down) {
    for (int type : types)
        for (Size from : {Size(1, 1), Size(2, 3), Size(5, 4), Size(33, 6), Size(140, 9), Size(151, 5)})
            for (int border : {BORDER_REPLICATE, BORDER_REFLECT, BORDER_WRAP, BORDER_REFLECT_101}) {
                const Mat src = image(from.height, from.width, type);
                Mat dst;
                pyrDown(src, dst, Size(), border);
                ASSERT_EQ(dst.size(), Size((from.width + 1) / 2, (from.height + 1) / 2));
                for (int y = 0; y < dst.rows; y++)
                    for (int x = 0; x < dst.cols; x++)
                        for (int c = 0; c < src.channels(); c++) {
                            // Element x is centred on column 2x, and the border rule supplies what
                            // lies up to two pixels outside. The weights add up to 16 * 16 = 256.
                            double sum = 0;
                            for (int v = 0; v < 5; v++)
                                for (int u = 0; u < 5; u++)
                                    sum += kernel[v] * kernel[u] *
                                           at(src, borderInterpolate(2 * y + v - 2, src.rows, border),
                                              borderInterpolate(2 * x + u - 2, src.cols, border), c);
                            expectValue(dst, y, x, c, sum / 256);
                        }
            }
    // The column beyond the half is centred a pixel early.
    Mat dst;
    // Column 1 is centred on 2 and gets (4 + 1) * 128 / 16 = 40. Column 2 is centred on 3 instead
    // of 4 and gets (6 + 4 + 1) * 128 / 16 = 88; centred on 4 it would be 120.
    pyrDown(Mat_<uchar>{{0, 0, 0, 128}}, dst, Size(3, 1), BORDER_REPLICATE);
    EXPECT_TRUE(same(dst, Mat_<uchar>{{0, 40, 88}}));
}

TEST(Pyramids, Up) {
    for (int type : types)
        for (Size from : {Size(1, 1), Size(2, 3), Size(17, 4), Size(70, 5)})
            for (int extra : {-1, 0, 1}) {
                const Mat src = image(from.height, from.width, type);
                Mat dst;
                pyrUp(src, dst, Size(2 * from.width + extra, 2 * from.height + extra));
                // An element from between zeros. The row and the column beyond the double repeat others.
                const auto pixel = [&](int i, int n) { return i < 0 ? std::min(1, n - 1) : std::min(i, n - 1); };
                // Source element v sits at 2v in the result, and the kernel reaches two places to
                // either side.
                const auto weight = [](int to, int from_) {
                    return std::abs(to - from_) > 2 ? 0 : kernel[to - from_ + 2];
                };
                for (int y = 0; y < dst.rows; y++)
                    for (int x = 0; x < dst.cols; x++)
                        for (int c = 0; c < src.channels(); c++) {
                            // With 4 rows, row 8 repeats row 6; with 17 columns, column 34 repeats
                            // column 33.
                            const int row = y == 2 * src.rows ? y - 2 : y, col = x == 2 * src.cols ? x - 1 : x;
                            double sum = 0;
                            for (int v = -1; v <= src.rows; v++)
                                for (int u = -1; u <= src.cols; u++)
                                    if (const int w = weight(row, 2 * v) * weight(col, 2 * u))
                                        sum += w * at(src, pixel(v, src.rows), pixel(u, src.cols), c);
                            // The zeros take half of the weights each way: 1 + 6 + 1 or 4 + 4
                            // remain, so the divisor is 8 * 8 = 64.
                            expectValue(dst, y, x, c, sum / 64);
                        }
            }
}

TEST(Pyramids, Build) {
    const Mat src = image(9, 20, KX_8UC3);
    std::vector<Mat> levels;
    buildPyramid(src, levels, 5);
    ASSERT_EQ(levels.size(), 6u);
    // Level 0 shares the pixels of the source, so writing to one changes the other.
    EXPECT_EQ(levels[0].data, src.data);
    // The width goes 20, 10, 5, 3, 2, 1 and the height 9, 5, 3, 2, 1, 1.
    EXPECT_EQ(levels[2].size(), Size(5, 3));
    EXPECT_EQ(levels[5].size(), Size(1, 1));
    Mat half;
    pyrDown(src, half);
    EXPECT_TRUE(same(half, levels[1]));
    std::vector<UMat> onDevice;
    buildPyramid(src, onDevice, 1);
    EXPECT_TRUE(same(half, onDevice[1].getMat(READ_ACCESS)));
}

TEST(Pyramids, Errors) {
    Mat dst = Mat_<uchar>{{7}};
    std::vector<Mat> levels;
    const Mat src(4, 4, KX_8U);
    const char* const downSizes =
        "ssize.width > 0 && ssize.height > 0 && std::abs(dsize.width*2 - ssize.width) <= 2 && "
        "std::abs(dsize.height*2 - ssize.height) <= 2";
    const char* const upSizes =
        "std::abs(dsize.width - ssize.width*2) == dsize.width % 2 && "
        "std::abs(dsize.height - ssize.height*2) == dsize.height % 2";
    // The source is empty as well, so the border is checked first.
    EXPECT_ERROR(-215, "borderType != BORDER_CONSTANT", pyrDown(Mat(), dst, Size(), BORDER_CONSTANT));
    EXPECT_ERROR(-215, "!_src.empty()", pyrDown(Mat(), dst));
    EXPECT_ERROR(-210, "", pyrDown(Mat(2, 2, KX_8S), dst));
    EXPECT_ERROR(-215, downSizes, pyrDown(src, dst, Size(4, 2)));
    EXPECT_ERROR(-5, "Unknown/unsupported border type", pyrDown(src, dst, Size(), BORDER_ISOLATED));
    EXPECT_ERROR(-215, "borderType == BORDER_DEFAULT", pyrUp(src, dst, Size(), BORDER_REPLICATE));
    EXPECT_ERROR(-210, "", pyrUp(Mat(2, 2, KX_16F), dst));
    // An even width must be exactly the double; 10 is 2 more than 8.
    EXPECT_ERROR(-215, upSizes, pyrUp(src, dst, Size(10, 8)));
    EXPECT_ERROR(-215, "!_src.empty()", pyrUp(Mat(), dst, Size(1, 1)));
    EXPECT_ERROR(-215, "borderType != BORDER_CONSTANT", buildPyramid(src, levels, 1, BORDER_CONSTANT));
    EXPECT_ERROR(-215, "maxlevel >= 0", buildPyramid(src, levels, -1));
    EXPECT_ERROR(-215, "maxlevel < INT_MAX", buildPyramid(src, levels, INT_MAX));
    // None of the failed calls has touched dst. This has to come before the next call, which
    // empties it: without a size an empty source is no error.
    EXPECT_TRUE(same(dst, Mat_<uchar>{{7}}));
    pyrUp(Mat(), dst);
    EXPECT_TRUE(dst.empty());
}

TEST(Pyramids, ForC) {
    // The clone closes the gaps between rows, as KX_AUTOSTEP takes rows that follow each other
    // directly for granted.
    const Mat src = image(8, 12, KX_8UC3).clone();
    KxMat from;
    kxInitMatHeader(&from, src.rows, src.cols, src.type(), src.data, KX_AUTOSTEP);
    std::vector<Mat> expected;
    buildPyramid(src, expected, 2);

    // Room for 6 x 4 and 3 x 2 pixels of three bytes, 72 + 18 = 90. Level 0 needs none, as it
    // stays in the source.
    uchar room[3 * (6 * 4 + 3 * 2)];
    KxMat buffer;
    kxInitMatHeader(&buffer, 1, sizeof room, KX_8U, room, KX_AUTOSTEP);
    const KxSize sizes[] = {{6, 4}, {3, 2}};
    for (KxMat* b : {static_cast<KxMat*>(nullptr), &buffer}) {
        KxMat** pyramid = kxCreatePyramid(&from, 2, 0.5, b ? sizes : nullptr, b, 1, KX_GAUSSIAN_5x5);
        for (int i = 0; i <= 2; i++) EXPECT_TRUE(same(kxarrToMat(pyramid[i]), expected[i])) << i;
        EXPECT_EQ(pyramid[0]->data, src.data);
        EXPECT_TRUE(!b || pyramid[2]->data == room + 3 * 6 * 4);
        kxReleasePyramid(&pyramid, 2);
        EXPECT_EQ(pyramid, nullptr);
    }

    KxMat small;
    // One byte short: 89 where 90 are needed.
    kxInitMatHeader(&small, 1, sizeof room - 1, KX_8U, room, KX_AUTOSTEP);
    EXPECT_ERROR(-211, "The buffer is too small to fit the pyramid",
                 kxCreatePyramid(&from, 2, 0.5, nullptr, &small, 0, 7));
    EXPECT_ERROR(-211, "The number of extra layers must be non negative",
                 kxCreatePyramid(&from, -1, 0.5, nullptr, nullptr, 0, 7));
    EXPECT_ERROR(-215, "_filter == KX_GAUSSIAN_5x5 && src.type() == dst.type()",
                 kxCreatePyramid(&from, 2, 0.5, nullptr, nullptr, 1, 6));  // and releases what it had
    EXPECT_ERROR(-27, "", kxReleasePyramid(nullptr, 1));

    kxInitMatHeader(&from, 4, 6, KX_8UC3, expected[1].data, KX_AUTOSTEP);
    Mat up(8, 12, KX_8UC3), expectedUp;
    KxMat to;
    kxInitMatHeader(&to, 8, 12, KX_8UC3, up.data, KX_AUTOSTEP);
    kxPyrUp(&from, &to, KX_GAUSSIAN_5x5);
    pyrUp(expected[1], expectedUp);
    EXPECT_TRUE(same(up, expectedUp));
}

namespace {

const Operation operations[] = {
    CALL(pyrDown(in({KX_8U, KX_16U, KX_16S, KX_32F}), apart(), Size(), one(1, 2, 3, 4))),
    CALL(pyrUp(in({KX_8U, KX_16U, KX_16S, KX_32F}), apart())),
};

}  // namespace

TEST_OPERATIONS(Pyramids, operations)
