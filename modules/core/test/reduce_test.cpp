/*
 * Checks reduce, which folds a matrix into one row or one column, against a scalar model. The
 * helper check makes a noise matrix, gathers each line of one channel as values of T, folds it
 * with combine and wants the same result from reduce. The order of folding is part of what is
 * tested, since floating-point sums round differently in another order. Fixed matrices then cover
 * averages, result types and refused arguments.
 */
#include <cmath>

#include "kestrix2/core/convert.hpp"
#include "kestrix2/core/matrix_operations.hpp"
#include "test.hpp"

using namespace kx;
using namespace kx::test;

namespace {

// The stated order of a line: down a column one by one, along a row even and odd places apart.
template <class T>
T combine(const std::vector<T>& v, bool toRow, T (*op)(T, T)) {
    // The line must hold at least one value, since the fold starts from v[0] and not from a
    // neutral element.
    T even = v[0];
    const int n = static_cast<int>(v.size());
    if (toRow || n == 1) {
        for (int i = 1; i < n; i++) even = op(even, v[i]);
        return even;
    }
    T odd = v[1];
    // Only whole groups of four after the first two values are split by parity; the rest all goes
    // to even. For n = 9, stepped is 6: odd takes places 1, 3 and 5, even takes 0, 2, 4, 6, 7 and
    // 8.
    const int stepped = 2 + (n - 2) / 4 * 4;
    for (int i = 2; i < n; i++) (i < stepped && i % 2 ? odd : even) = op(i < stepped && i % 2 ? odd : even, v[i]);
    return op(even, odd);
}

// Values meet as T.
template <class S, class D, class T = D>
void check(int op, T (*f)(T, T)) {
    constexpr int sdepth = DataType<S>::type, ddepth = DataType<D>::type;
    for (int cn : {1, 3, 5})
        for (Size size : {Size(1, 1), Size(2, 1), Size(5, 9), Size(130, 7), Size(21, 300)}) {
            SCOPED_TRACE(testing::Message() << "op " << op << ", depths " << sdepth << " " << ddepth << ", channels "
                                            << cn << ", size " << size.width << " x " << size.height);
            const Mat bytes = noise({size.height + 2, size.width + 2}, KX_8UC(cn));
            Mat src;
            // The factor 1.1 gives floating-point sources fractions that make sums round, and -100
            // gives signed ones both signs: byte 0 becomes -100.
            bytes.convertTo(src, sdepth, std::is_floating_point_v<S> ? 1.1 : 1, std::is_signed_v<S> ? -100 : 0);
            src = inner(src);
            for (int dim : {0, 1}) {
                Mat result, expected(dim ? src.rows : 1, dim ? 1 : src.cols, KX_MAKETYPE(ddepth, cn));
                for (int i = 0; i < (dim ? src.rows : src.cols); i++)
                    for (int c = 0; c < cn; c++) {
                        // Channels lie side by side, so neighbours in a row are cn values apart.
                        std::vector<T> line(dim ? src.cols : src.rows);
                        for (size_t k = 0; k < line.size(); k++)
                            line[k] = static_cast<T>(dim ? src.ptr<S>(i)[k * cn + c] : src.ptr<S>(k)[i * cn + c]);
                        (dim ? expected.ptr<D>(i)[c] : expected.ptr<D>(0)[i * cn + c]) =
                            static_cast<D>(combine(line, !dim, f));
                    }
                reduce(src, result, dim, op, ddepth);
                EXPECT_TRUE(same(result, expected));
            }
        }
}

template <class D>
D sumOf(D a, D b) {
    return a + b;
}
template <class D>
D largerOf(D a, D b) {
    return a < b ? b : a;
}
template <class D>
D smallerOf(D a, D b) {
    return b < a ? b : a;
}

}  // namespace

TEST(Reduce, InTheStatedOrder) {
    check<uchar, int>(KX_REDUCE_SUM, sumOf);
    check<uchar, double>(KX_REDUCE_SUM, sumOf);
    // The sum is kept in double and becomes a float only at the end; adding in float would round
    // at each step.
    check<short, float, double>(KX_REDUCE_SUM, sumOf);
    check<float, float, double>(KX_REDUCE_SUM, sumOf);
    check<float, double>(KX_REDUCE_SUM, sumOf);
    check<double, double>(KX_REDUCE_SUM, sumOf);
    check<uchar, uchar>(KX_REDUCE_MAX, largerOf);
    check<float, float>(KX_REDUCE_MAX, largerOf);
    check<ushort, ushort>(KX_REDUCE_MIN, smallerOf);
}

TEST(Reduce, MeansAndTypes) {
    Mat dst;
    // The mean of 61 over 3 is 20.33, stored in a byte as 20.
    reduce(Mat_<uchar>{{10, 20, 31}}, dst, 1, KX_REDUCE_AVG);
    EXPECT_TRUE(same(dst, Mat_<uchar>{{20}}));
    reduce(Mat(1, 9'000'000, KX_8U, Scalar(250)), dst, 1, KX_REDUCE_AVG);  // whose sum exceeds an int
    EXPECT_TRUE(same(dst, Mat_<uchar>{{250}}));
    reduce(Mat_<float>{{1, 2}, {3, 5}}, dst, 0, KX_REDUCE_AVG);
    EXPECT_TRUE(same(dst, Mat_<float>{{2, 3.5f}}));
    // The mean of equal values has to be exactly that value, also for counts such as 49 whose
    // reciprocal has no exact binary form.
    for (int n = 1; n < 100; n++)
        for (int from : {KX_8UC3, KX_16UC3, KX_32FC3})
            for (int to : {KX_32FC3, KX_64FC3})
                for (int dim : {0, 1}) {
                    reduce(Mat(n, n, from, Scalar(200, 10, 77)), dst, dim, KX_REDUCE_AVG, to);
                    ASSERT_TRUE(same(dst, Mat(dst.size(), to, Scalar(200, 10, 77)))) << n << " " << from << " " << to;
                }
    std::vector<int> sums;  // a vector takes a column too
    reduce(Mat_<uchar>{{1, 2}, {3, 4}, {5, 6}}, sums, 1, KX_REDUCE_SUM);
    EXPECT_EQ(sums, (std::vector<int>{3, 7, 11}));

    // The destination holds a value beforehand, so that a refused call that had already changed it
    // would be noticed.
    Mat kept = Mat_<int>{{7}};
    EXPECT_ERROR(-210, "Unsupported combination of input and output array formats",
                 reduce(Mat(2, 2, KX_8U), kept, 0, KX_REDUCE_SUM));
    EXPECT_TRUE(same(kept, Mat_<int>{{7}}));
    EXPECT_ERROR(-215, "op == KX_REDUCE_SUM || op == KX_REDUCE_MAX || op == KX_REDUCE_MIN || op == KX_REDUCE_AVG",
                 reduce(Mat(2, 2, KX_8U), dst, 0, 4));
    // One row of three maxima would be due here, with no values to take them from.
    EXPECT_ERROR(-215, "combined > 0 || rows * cols == 0", reduce(Mat(0, 3, KX_8U), dst, 0, KX_REDUCE_MAX));
}
