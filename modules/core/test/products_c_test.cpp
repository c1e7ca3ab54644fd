/*
 * Runs the C product functions on headers over C++ matrices and compares the elements left in the
 * callers' memory. These functions cannot hand back a new array, so a destination of the wrong
 * size must end in an error.
 */
#include "kestrix2/core/expr.hpp"
#include "kestrix2/core/legacy.hpp"
#include "kestrix2/core/linear_algebra.hpp"
#include "test.hpp"

using namespace kx;
using namespace kx::test;

namespace {

// Shares the elements of the matrix it describes, so a header made from a temporary stays valid.
struct Header : KxMat {
    explicit Header(const Mat& m) : elements(m) {
        kxInitMatHeader(this, m.rows, m.cols, m.type(), m.data, int(m.step[0]));
    }
    Mat elements;
};

}  // namespace

TEST(ProductsC, FillTheCallersArrays) {
    const Mat_<float> a = {{1, 2}, {3, 4}}, out(2, 2);
    Header A(a), D(out), tall(Mat_<float>(3, 2));
    // The transposed A times A is {{10, 14}, {14, 20}}, and minus A that gives {{9, 12}, {11,
    // 16}}.
    kxGEMM(&A, &A, 1, &A, -1, &D, GEMM_1_T);
    EXPECT_TRUE(same(out, Mat_<float>{{9, 12}, {11, 16}}));
    EXPECT_ERROR(-215, "(D.rows == ((flags & 1) == 0 ? A.rows : A.cols))", kxGEMM(&A, &A, 1, nullptr, 0, &tall, 0));
    kxScaleAdd(&A, 2, &A, &D);
    EXPECT_TRUE(same(out, a * 3));
    EXPECT_ERROR(-215, "src1.size == dst.size", kxScaleAdd(&A, 1, &A, &tall));
    EXPECT_EQ(kxDotProduct(&A, &A), 30);

    const Mat_<uchar> bytes(2, 2);
    Header small(bytes);
    kxMulTransposed(&A, &small, 1, nullptr, 1);
    EXPECT_TRUE(same(bytes, Mat_<uchar>{{10, 14}, {14, 20}}));
    EXPECT_ERROR(-215, "dst0.data == dst.data", kxMulTransposed(&A, &tall, 1, nullptr, 1));

    const Mat_<double> average(1, 2);
    Header mean(average), row(a.row(0)), other(a.row(1));
    KxArr *whole[] = {&A}, *list[] = {&row, &other};
    // The samples are the rows of one matrix, then separate arrays; deviations of -1 and 1 sum to
    // 2 without scaling.
    for (KxArr** samples : {whole, list}) {
        kxCalcCovarMatrix(samples, 2, &D, &mean, KX_COVAR_NORMAL | (samples == whole ? KX_COVAR_ROWS : 0));
        EXPECT_TRUE(same(out, Mat_<float>{{2, 2}, {2, 2}}) && same(average, Mat_<double>{{2, 3}}));
    }
    // The differences are -2 and -2: four terms of 4 * 2 make 32.
    EXPECT_EQ(kxMahalanobis(&row, &other, &D), std::sqrt(32.));
}

TEST(ProductsC, TransformPoints) {
    const Mat_<Vec2f> points = {{Vec2f(1, 2)}, {Vec2f(3, 4)}}, out(2, 1);
    const Header src(points), m(Mat_<float>{{1, 1}, {1, -1}}), shift(Mat_<double>{{0.5, 1}});
    Header dst(out), one(out.row(0));
    kxTransform(&src, &dst, &m, &shift);
    EXPECT_TRUE(same(out, Mat_<Vec2f>{{Vec2f(3.5, 0)}, {Vec2f(7.5, 0)}}));
    EXPECT_ERROR(-215, "dst0.data == dst.data", kxTransform(&src, &one, &m, nullptr));
    const Header projection(Mat_<float>{{1, 0, 0}, {0, 1, 0}, {0, 0, 2}});
    // The last coordinate is 2 for both points, so (3, 4) becomes (1.5, 2).
    kxPerspectiveTransform(&src, &dst, &projection);
    EXPECT_TRUE(same(out, Mat_<Vec2f>{{Vec2f(0.5, 1)}, {Vec2f(1.5, 2)}}));
    EXPECT_ERROR(-215, "dst.channels() == m.rows-1", kxPerspectiveTransform(&src, &dst, &m));
}
