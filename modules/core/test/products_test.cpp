/*
 * Compares gemm() with a plain model that adds the terms of each element in the order and
 * precision expected of the library. The model chooses its blocks, partial sums and number type
 * from the shape, the flags and the layout of the second operand, and same() then compares whole
 * results. Later tests use small matrices worked out by hand for overlapping, empty and raw
 * operands, and check the errors.
 */
#include <complex>

#include "kestrix2/core/expr.hpp"
#include "kestrix2/core/hal/linear_algebra.hpp"
#include "kestrix2/core/linear_algebra.hpp"
#include "test.hpp"

using namespace kx;
using namespace kx::test;

namespace {

using complexd = std::complex<double>;

// Multiples of 1e-9 are mostly not exact in binary, so sums round and another order of additions
// can show in the result.
Mat reals(int rows, int cols, int type, unsigned seed = 1) {
    Mat m;
    noise({rows, cols}, KX_32SC(KX_MAT_CN(type)), seed).convertTo(m, type, 1e-9);
    return m;
}

// The overload follows the type of the running sum: the product is not rounded before the
// addition.
double mulAdd(double a, double b, double sum) { return std::fma(a, b, sum); }
float mulAdd(float a, float b, float sum) { return std::fma(a, b, sum); }
// The product of the imaginary parts is rounded first, then fused with that of the real parts; the
// sum is added last.
complexd mulAdd(complexd a, complexd b, complexd sum) {
    return sum + complexd(std::fma(a.real(), b.real(), -(a.imag() * b.imag())),
                          std::fma(a.real(), b.imag(), a.imag() * b.real()));
}

// What an element of a product is: the sum of term(0) to term(length - 1), in its order.
template <class S, class Join>
S sumInBlocks(int length, int block, int parts, Join join) {
    S sum = 0;
    for (int start = 0; start < length;) {
        // A remainder shorter than an eighth of a block joins the last block. With blocks of 128,
        // a length of 141 leaves 13, less than 16, and stays whole; with blocks of 248, a length
        // of 300 splits into 248 and 52.
        const int end = length - start - block < block / 8. ? length : start + block;
        // Terms are dealt to the parts in turn, and those beyond the last full round go to part 0:
        // of 9 terms in 4 parts, the ninth does.
        const int rounds = (end - start) / parts * parts;
        // Part 0 carries on from the blocks before; the others start at zero.
        S part[4] = {sum};
        for (int k = start; k < end; k++) {
            S& s = part[k - start < rounds ? (k - start) % parts : 0];
            s = join(k, s);
        }
        sum = part[0];
        for (int p = 1; p < parts; p++) sum += part[p];
        start = end;
    }
    return sum;
}

template <class T>
Mat multiplied(const Mat& A, const Mat& B, double alpha, const Mat& C, double beta, int flags) {
    using S = std::conditional_t<std::is_floating_point_v<T>, double, complexd>;
    const auto at = [=](const Mat& m, int flag, int i, int j) { return flags & flag ? m.at<T>(j, i) : m.at<T>(i, j); };
    const int rows = flags & GEMM_1_T ? A.cols : A.rows, length = flags & GEMM_1_T ? A.rows : A.cols;
    // The longest block depends on the larger side of the result, counted as 128 at most: 66 x 65
    // gives 16384 / 66 = 248.
    const int cols = flags & GEMM_2_T ? B.rows : B.cols, most = 16384 / std::min(std::max(rows, cols), 128);
    const bool narrow = std::min(rows, cols) <= 64 && length <= 10000;
    // Float products of this kind are summed in float, while other float products are summed in
    // double.
    const bool small =
        flags == 0 && 2 <= length && length <= 4 && (length == rows || length == cols) && A.channels() == 1;
    // Here the terms come from two runs of elements and are added in several partial sums. A
    // column cut from a wider matrix is not continuous and takes the other way.
    const bool inRows = flags & GEMM_2_T || (cols == 1 && B.isContinuous() && !small);
    Mat D(rows, cols, A.type());
    for (int i = 0; i < rows; i++)
        for (int j = 0; j < cols; j++) {
            const auto join = [&](int k, auto sum) {
                using X = decltype(sum);
                return mulAdd(X(at(A, GEMM_1_T, i, k)), X(at(B, GEMM_2_T, k, j)), sum);
            };
            S v;
            // With a single term, alpha multiplies the left factor before the product is formed;
            // otherwise it multiplies the finished sum.
            if (length == 1)
                v = mulAdd(S(at(A, GEMM_1_T, i, 0)) * alpha, S(at(B, GEMM_2_T, 0, j)), S());
            else if (small && std::is_same_v<T, float>)
                v = sumInBlocks<std::conditional_t<std::is_same_v<T, float>, float, S>>(length, length, 1, join) *
                    alpha;
            else if (inRows && length > most && !narrow)
                v = sumInBlocks<S>(length, most, 2, join) * alpha;
            else
                v = sumInBlocks<S>(length, length, inRows ? 4 : 1, join) * alpha;
            if (!C.empty()) v += S(at(C, GEMM_3_T, i, j)) * beta;
            D.at<T>(i, j) = static_cast<T>(v);
        }
    return D;
}

template <class T>
void checkProduct(int type, int rows, int cols, int length) {
    // Eight values cover all combinations of the three transposition flags.
    for (int flags = 0; flags < 8; flags++) {
        SCOPED_TRACE(testing::Message() << "type " << type << ", " << rows << " x " << length << " x " << cols
                                        << ", flags " << flags);
        // A transposed operand is made with its sides swapped, so the product has the same shape
        // under all flags.
        const auto matrix = [=](int r, int c, int flag, unsigned seed) {
            return flags & flag ? reals(c, r, type, seed) : reals(r, c, type, seed);
        };
        const Mat A = matrix(rows, length, GEMM_1_T, 1), B = matrix(length, cols, GEMM_2_T, 2);
        const Mat C = matrix(rows, cols, GEMM_3_T, 3);
        Mat D;
        gemm(A, B, 1.5, noArray(), 0, D, flags);
        EXPECT_TRUE(same(D, multiplied<T>(A, B, 1.5, Mat(), 0, flags)));
        gemm(A, B, 0.3, C, -0.7, D, flags);
        const bool isSingle = KX_MAT_DEPTH(type) == KX_32F;
        // Single precision takes the factors rounded to float; 1.5 above is exact in both types.
        EXPECT_TRUE(same(D, multiplied<T>(A, B, isSingle ? 0.3f : 0.3, C, isSingle ? -0.7f : -0.7, flags)));
    }
}

}  // namespace

TEST(Gemm, AddsInTheStatedOrder) {
    // Rows, columns and length, chosen on both sides of the model's limits: 66 x 65 x 300 is split
    // into blocks, and 1 x 2 x 10003 is too long to count as narrow.
    constexpr int shapes[][3] = {{3, 3, 3},     {4, 9, 4},     {5, 4, 4},    {7, 6, 1},      {1, 1, 9},
                                 {13, 1, 30},   {1, 25, 14},   {6, 13, 260}, {66, 65, 300},  {97, 24, 65},
                                 {100, 70, 11}, {1, 2, 10003}, {70, 3, 4},   {3, 70, 4},     {2, 1, 7},
                                 {1, 70, 9},    {43, 1, 10},   {8, 12, 128}, {129, 65, 141}, {2, 13, 4200}};
    for (const auto& [rows, cols, length] : shapes) {
        checkProduct<float>(KX_32F, rows, cols, length);
        checkProduct<double>(KX_64F, rows, cols, length);
        if (rows * cols > 5000) continue;
        checkProduct<std::complex<float>>(KX_32FC2, rows, cols, length);
        checkProduct<complexd>(KX_64FC2, rows, cols, length);
    }
    const Mat A = reals(43, 300, KX_64F), column = reals(300, 5, KX_64F, 2).col(1);
    EXPECT_TRUE(same(A * column, multiplied<double>(A, column, 1, Mat(), 0, 0)));
}

TEST(Gemm, TakesAnyOperands) {
    const Mat_<double> a = {{1, 2}, {3, 4}}, b = {{5, 6}, {7, 8}};
    Mat_<double> d = a.clone();
    // The destination is also the transposed addend: 22 + 3 gives 25 at the top right, which needs
    // the old elements.
    gemm(a, b, 1, d, 1, d, GEMM_3_T);
    EXPECT_TRUE(same(d, Mat_<double>{{20, 25}, {45, 54}}));
    gemm(d, a, 1, d, -1, d);
    EXPECT_TRUE(same(d, Mat_<double>{{75, 115}, {162, 252}}));
    Mat_<double> wide = {{1, 0, 0}, {0, 1, 0}};  // the result lies in an operand
    gemm(a, wide.colRange(0, 2), 1, noArray(), 0, wide.colRange(1, 3));
    EXPECT_TRUE(same(wide, Mat_<double>{{1, 1, 2}, {0, 3, 4}}));

    // An empty addend counts as none, whatever its factor.
    gemm(a, b, 1, a.rowRange(0, 0), 2, d);
    EXPECT_TRUE(same(d, Mat_<double>{{19, 22}, {43, 50}}));

    std::vector<double> column;
    gemm(a, Mat_<double>{{1}, {1}}, 1, noArray(), 0, column);
    EXPECT_EQ(column, (std::vector<double>{3, 7}));
    // A product of length 0 adds nothing, even with an infinite factor.
    gemm(Mat(2, 0, KX_64F), Mat(0, 2, KX_64F), INFINITY, a, 2, d);
    EXPECT_TRUE(same(d, a * 2));

    double raw[] = {0, 0, -1, 0, 0, -1};
    // Steps are in bytes, and 0 means rows without gaps. The destination rows are three numbers
    // wide, so the -1 in the third column must survive.
    hal::gemm64f(a.ptr<double>(), 0, b.ptr<double>(), 16, 1, nullptr, 0, 1, raw, 24, 2, 2, 2, GEMM_1_T | GEMM_2_T);
    EXPECT_TRUE(same(Mat(2, 3, KX_64F, raw), Mat_<double>{{23, 31, -1}, {34, 46, -1}}));
    Mat ones(2, 3, KX_64F, 1), points(3, 32, KX_64F, 1);  // the products replace the last two rows
    hal::gemm64f(ones.ptr<double>(), 24, points.ptr<double>(), 256, 1, nullptr, 0, 0, points.ptr<double>(1), 256, 2, 3,
                 32, 0);
    EXPECT_TRUE(same(points.rowRange(1, 3), Mat(2, 32, KX_64F, 3)));
    points = Scalar(1);  // the first row starts with the left operand
    hal::gemm64f(points.ptr<double>(), 0, points.ptr<double>(1), 256, 1, nullptr, 0, 0, points.ptr<double>(), 0, 1, 2,
                 32, 0);
    EXPECT_TRUE(same(points.row(0), Mat(1, 32, KX_64F, 2)));
    double turned[] = {1, 2, 3, 4};
    // With alpha 0 what remains is the addend, transposed in place.
    hal::gemm64f(a.ptr<double>(), 16, b.ptr<double>(), 16, 0, turned, 16, 1, turned, 16, 2, 2, 2, GEMM_3_T);
    EXPECT_TRUE(same(Mat(2, 2, KX_64F, turned), Mat_<double>{{1, 3}, {2, 4}}));
    const float z[] = {1, 2}, w[] = {3, 4}, one[] = {1, 0};
    float product[2];
    // (1 + 2i)(3 + 4i) is -5 + 10i, and twice one added gives -3 + 10i.
    hal::gemm32fc(z, 0, w, 0, 1, one, 0, 2, product, 0, 1, 1, 1, 0);
    EXPECT_EQ(product[0], -3);
    EXPECT_EQ(product[1], 10);
}

TEST(Gemm, Errors) {
    const Mat a(2, 3, KX_32F, 1);
    Mat d;
    EXPECT_ERROR(-215, "type == B.type()", gemm(a, Mat(3, 2, KX_64F), 1, noArray(), 0, d));
    EXPECT_ERROR(-215, "a_size.width == len", gemm(a, a, 1, noArray(), 0, d));
    EXPECT_ERROR(-215, "a_size.height == len", gemm(a, a, 1, noArray(), 0, d, GEMM_1_T | GEMM_2_T));
    EXPECT_ERROR(-215, "C.type() == type", gemm(a, a, 1, Mat(2, 2, KX_64F), 1, d, GEMM_2_T));
    float one = 1;
    // Six bytes are no whole number of floats.
    EXPECT_ERROR(-13, "Step must be a multiple of esz1",
                 hal::gemm32f(&one, 6, &one, 0, 1, nullptr, 0, 0, &one, 0, 1, 1, 1, 0));
    EXPECT_TRUE(d.empty());
}
