/*
 * Checks integral() and its C counterpart on sums, sums of squares and sums over tilted triangles.
 * Sums computes an entry of these tables anew from the pixels, and whole numbers small enough for
 * exact results let it be compared for equality. Large and fractional values then show overflow
 * and the order of additions, before default depths, refusals and outputs of the caller have their
 * turn.
 */
#include "kestrix2/core/legacy.hpp"
#include "kestrix2/imgproc/hal/measurement.hpp"
#include "kestrix2/imgproc/imgproc_c.h"
#include "kestrix2/imgproc/measurement.hpp"
#include "operations.hpp"

using namespace kx;
using namespace kx::test;

namespace {

// Three tables of one channel as sums over all pixels.
struct Sums {
    // Sum and squares cover the y rows above and the x columns to the left. The triangle has its
    // tip at row y - 1, column x - 1 and grows by one column on either side with each row upwards:
    // for y = x = 3 it takes column 2 of row 2, columns 1 to 3 of row 1 and 0 to 4 of row 0. So it
    // can reach beyond x, and isn't empty for x = 0 once y is 2.
    Sums(const Mat_<double>& src, int y, int x) {
        for (int i = 0; i < std::min(y, src.rows); i++)
            for (int j = 0; j < src.cols; j++) {
                const double v = src(i, j);
                if (j < x) sum += v, squares += v * v;
                if (std::abs(j - x + 1) <= y - 1 - i) tilted += v;
            }
    }
    double sum = 0, squares = 0, tilted = 0;
};

}  // namespace

TEST(Integral, HoldsSumsOverRectanglesAndTriangles) {
    constexpr int types[][3] = {
        {KX_8U, KX_32S, KX_64F},  {KX_8U, KX_32S, KX_32F},  {KX_8U, KX_32S, KX_32S},  {KX_8U, KX_32F, KX_64F},
        {KX_8U, KX_32F, KX_32F},  {KX_8U, KX_64F, KX_64F},  {KX_16U, KX_64F, KX_64F}, {KX_16S, KX_64F, KX_64F},
        {KX_32F, KX_32F, KX_64F}, {KX_32F, KX_32F, KX_32F}, {KX_32F, KX_64F, KX_64F}, {KX_64F, KX_64F, KX_64F},
    };
    for (const auto& [depth, sdepth, sqdepth] : types)
        for (const int cn : {1, 3})
            for (const Size size : {Size(1, 1), Size(1, 5), Size(2, 2), Size(37, 6), Size(16, 9)}) {
                SCOPED_TRACE(testing::Message() << typeToString(KX_MAKETYPE(depth, cn)) << " to " << sdepth << ", "
                                                << sqdepth << ' ' << size);
                Mat src;
                // Bytes keep even the squares exact in floats: 37 * 6 * 255^2 is 14435550, less
                // than 2^24.
                noise({size.height, size.width}, KX_8UC(cn)).convertTo(src, depth);
                Mat alone, sum, squares, all[3];
                integral(src, alone, noArray(), sdepth, sqdepth);
                integral(src, sum, squares, sdepth, sqdepth);
                integral(src, all[0], all[1], all[2], sdepth, sqdepth);
                EXPECT_TRUE(same(sum, alone) && same(sum, all[0]) && same(squares, all[1]));
                EXPECT_EQ(sum.type(), KX_MAKETYPE(sdepth, cn));
                EXPECT_EQ(squares.type(), KX_MAKETYPE(sqdepth, cn));
                for (int c = 0; c < cn; c++) {
                    Mat plane, tables[3];
                    extractChannel(src, plane, c);
                    for (int k = 0; k < 3; k++) {
                        extractChannel(all[k], tables[k], c);
                        tables[k].convertTo(tables[k], KX_64F);
                    }
                    const Mat_<double> values = plane;
                    for (int y = 0; y <= src.rows; y++)
                        for (int x = 0; x <= src.cols; x++) {
                            const Sums expected(values, y, x);
                            ASSERT_EQ(tables[0].at<double>(y, x), expected.sum) << x << ", " << y;
                            ASSERT_EQ(tables[1].at<double>(y, x), expected.squares) << x << ", " << y;
                            ASSERT_EQ(tables[2].at<double>(y, x), expected.tilted) << x << ", " << y;
                        }
                }
            }
}

TEST(Integral, RoundsAndWrapsAsStated) {
    Mat sum, squares;
    integral(Mat(200, 200, KX_8U, Scalar(255)), sum, squares, KX_32S, KX_32S);
    // 2601000000 fits in 32 bits only without a sign, so the entry wraps to -1693967296.
    EXPECT_EQ(squares.at<int>(200, 200), static_cast<int>(200u * 200 * 255 * 255));

    // Beyond 2^24 it shows that floats are added by groups of eight pixels, and what is left at the end one by one.
    Mat floats;
    integral(Mat(1, 70007, KX_8U, Scalar(255)), floats, KX_32F);
    // 70000 is a multiple of 8, so seven pixels follow one by one. Floats go in steps of 2 here,
    // and adding the odd 255 may round, which makes it matter what an entry was added to: in a
    // group the first four build on the entry before the group, the next four on those.
    const float* const last = floats.ptr<float>(1) + 70000;
    for (int i = 1; i <= 4; i++) {
        EXPECT_EQ(last[i - 8], last[-8] + 255 * i);
        EXPECT_EQ(last[i - 4], last[i - 8] + 4 * 255);
    }
    for (int i = 1; i <= 7; i++) EXPECT_EQ(last[i], last[i - 1] + 255);

    // Squares of 64F are added with one rounding, beside triangles from the second row on with two.
    Mat_<double> v(2, 2, 0.1);
    v(0, 0) = v(1, 0) = 1 / 3.;
    Mat tilted, rounded;
    integral(v, sum, squares);
    integral(v, sum, rounded, tilted);
    // `fused` rounds 0.1 * 0.1 only together with the sum, `apart` also before it.
    const double fused = std::fma(0.1, 0.1, (1 / 3.) * (1 / 3.)), apart = 0.1 * 0.1 + (1 / 3.) * (1 / 3.);
    EXPECT_EQ(squares.at<double>(2, 2), fused + fused);
    EXPECT_EQ(rounded.at<double>(2, 2), fused + apart);
}

TEST(Integral, DepthsDefaultAndOthersAreRefused) {
    Mat sum;
    // A depth of 0 asks for the default: 32S for bytes, 64F for floats.
    integral(Mat(2, 2, KX_8U, Scalar(1)), sum, 0);
    EXPECT_EQ(sum.depth(), KX_32S);
    integral(Mat(2, 2, KX_32F, Scalar(1)), sum, 0);
    EXPECT_EQ(sum.depth(), KX_64F);
    EXPECT_ERROR(-210, "", integral(Mat(2, 2, KX_8S), sum));
    EXPECT_ERROR(-210, "", integral(Mat(2, 2, KX_16U), sum, KX_32S));
    // Without rows there is still the row of zeros above the image, with one entry more than
    // columns. Sum and triangles can share an output, being equal here.
    integral(Mat(0, 3, KX_8U), sum, noArray(), sum);
    EXPECT_EQ(sum.size(), Size(4, 1));
    EXPECT_EQ(countNonZero(sum), 0);
}

TEST(Integral, FillsArraysOfC) {
    const Mat image = noise({5, 7}, KX_8U);
    Mat sum, squares, tilted;
    integral(image, sum, squares, tilted);
    Mat sum_(6, 8, KX_32S), squares_(6, 8, KX_64F), tilted_(6, 8, KX_32S);
    KxMatND src = kxMatND(image), a = kxMatND(sum_), b = kxMatND(squares_), c = kxMatND(tilted_);
    kxIntegral(&src, &a, &b, &c);
    EXPECT_TRUE(same(sum, sum_) && same(squares, squares_) && same(tilted, tilted_));
    // A table for 5 x 7 pixels is 6 x 8, so the image can't hold it. Outputs that would have to
    // move to new memory are refused.
    EXPECT_ERROR(-215, "sum.data == sum0.data && sqsum.data == sqsum0.data && tilted.data == tilted0.data",
                 kxIntegral(&src, &src, nullptr, nullptr));
}

namespace {

// The first call makes the sum alone, the second all three tables.
const Operation operations[] = {
    CALL(integral(in({KX_8U, KX_32F}), rounded(), one(0, KX_32F, KX_64F))),
    CALL(integral(in({KX_8U, KX_64F}), apart(), apart(), apart())),
};

}  // namespace

TEST_OPERATIONS(Integral, operations)
