/*
 * Checks products of a matrix with its own transpose, covariances, Mahalanobis distances and dot
 * products, largely for equality and not within a tolerance. Sums of floating-point numbers depend
 * on the order of the additions, so multiplied() and the loop in the dot test repeat the order and
 * the fused steps expected of the library. Another order there breaks these tests even if its
 * results are as accurate. Covariances are worked out by hand from three samples, then tried on
 * long runs of one value.
 */
#include "kestrix2/core/convert.hpp"
#include "kestrix2/core/linear_algebra.hpp"
#include "test.hpp"

using namespace kx;
using namespace kx::test;

namespace {

// The sum of the products of two lines. Rows meet in groups of four.
template <class T>
double multiplied(const std::vector<T>& a, const std::vector<T>& b, bool inFours) {
    double sum = 0;
    // Fused: the product isn't rounded before it is added, which a plain a * b + s would do.
    const auto join = [&](size_t i, double s) { return std::fma(double(a[i]), double(b[i]), s); };
    size_t i = 0;
    // Element 1 of a group starts as a rounded product, then 0, 2 and 3 join it, and the group
    // goes into the sum as one number. Of 18 elements, 16 go in four groups and the last two
    // singly.
    for (; inFours && i + 4 <= a.size(); i += 4)
        sum += join(i + 3, join(i + 2, join(i, double(a[i + 1]) * double(b[i + 1]))));
    for (; i < a.size(); i++) sum = join(i, sum);
    return sum;
}

template <class S, class T>
void checkMulTransposed(int rows, int cols) {
    Mat src, delta;
    // Whole numbers are scaled down, as random bits read as floats could be NaN. 0x1p-24 leaves at
    // most 128 in size, which fits both integer types once negative values saturate to 0 for
    // uchar; 1e-9 leaves about 2.1.
    noise({rows, cols}, KX_32S).convertTo(src, DataType<S>::type, std::is_integral_v<S> ? 0x1p-24 : 1e-9);
    noise({rows, cols}, KX_32S, 2).convertTo(delta, KX_32F, 1e-9);
    // No offset, one for each element, one row for all rows, one column for all columns, and a
    // single number.
    for (const Mat& offset : {Mat(), delta, delta.row(0), delta.col(0), delta.row(0).col(0)})
        for (bool ata : {false, true}) {
            SCOPED_TRACE(testing::Message()
                         << rows << " x " << cols << ", delta " << offset.size() << (ata ? " of columns" : " of rows"));
            const int n = ata ? cols : rows;
            std::vector<std::vector<T>> lines(n);
            for (int y = 0; y < rows; y++)
                for (int x = 0; x < cols; x++) {
                    T v = static_cast<T>(src.at<S>(y, x));
                    // An offset with one row or column is read at index 0 there, which repeats it.
                    // The subtraction is rounded to T before anything is multiplied.
                    if (!offset.empty()) v -= offset.at<float>(offset.rows > 1 ? y : 0, offset.cols > 1 ? x : 0);
                    lines[ata ? x : y].push_back(v);
                }
            Mat dst;
            mulTransposed(src, dst, ata, offset, 0.3, DataType<T>::type);
            ASSERT_EQ(dst.size(), Size(n, n));
            // Both halves of the result are checked, so the mirrored one counts as well. The
            // factor 0.3 applies to the sum in double, before the rounding to T.
            for (int i = 0; i < n; i++)
                for (int j = 0; j < n; j++)
                    ASSERT_EQ(dst.at<T>(i, j),
                              static_cast<T>(multiplied(lines[std::min(i, j)], lines[std::max(i, j)], !ata) * 0.3));
        }
}

}  // namespace

TEST(MulTransposed, AddsInTheStatedOrder) {
    for (const auto& [rows, cols] : {std::pair(1, 1), {3, 18}, {23, 7}, {40, 105}}) {
        checkMulTransposed<uchar, float>(rows, cols);
        checkMulTransposed<short, double>(rows, cols);
        checkMulTransposed<float, float>(rows, cols);
        checkMulTransposed<double, double>(rows, cols);
    }
    Mat large(101, 120, KX_32F), product, expected;
    noise(std::vector{101, 120}, KX_32S).convertTo(large, KX_32F, 1e-9);
    mulTransposed(large, product, false, noArray(), 0.3);
    // A product of this size must agree with the general one, large times its transpose.
    gemm(large, large, 0.3, noArray(), 0, expected, GEMM_2_T);
    EXPECT_TRUE(same(product, expected));
}

TEST(MulTransposed, Errors) {
    Mat dst;
    EXPECT_ERROR(-215, "src.channels() == 1", mulTransposed(Mat(2, 2, KX_8UC3), dst, true));
    EXPECT_ERROR(-215, "(delta.cols == src.cols || delta.cols == 1)",
                 mulTransposed(Mat(2, 3, KX_8U), dst, true, Mat(1, 2, KX_8U)));
    for (int type : {KX_8S, KX_32S, KX_16F}) EXPECT_ERROR(-210, "", mulTransposed(Mat(2, 2, type), dst, true));
    EXPECT_ERROR(-210, "", mulTransposed(Mat(2, 2, KX_64F), dst, true, noArray(), 1, KX_32F));
    mulTransposed(Mat(2, 2, KX_32F), dst, true, std::vector<double>());
    EXPECT_EQ(dst.type(), KX_32F) << "an offset without numbers is none";
    // Without samples the sum for two columns is still a 2 x 2 matrix, of zeros.
    mulTransposed(Mat(0, 2, KX_8U), dst, true);
    EXPECT_TRUE(same(dst, Mat(2, 2, KX_32F, 0)));
}

TEST(CalcCovarMatrix, SamplesOfEveryForm) {
    // The mean is (3, 4), which leaves (-2, -2), (0, 2) and (2, 0). Their squares add up to 4 + 0
    // + 4 = 8 and 4 + 4 + 0 = 8, the mixed products to 4.
    const Mat_<uchar> rows = {{1, 2}, {3, 6}, {5, 4}};
    const Mat_<float> mean = {{3, 4}}, expected = {{8, 4}, {4, 8}};
    Mat covar, found;
    calcCovarMatrix(rows, covar, found, KX_COVAR_NORMAL | KX_COVAR_ROWS);
    EXPECT_TRUE(same(covar, expected) && same(found, mean));
    calcCovarMatrix(rows, covar, noArray(), KX_COVAR_NORMAL | KX_COVAR_ROWS | KX_COVAR_SCALE);
    EXPECT_TRUE(same(covar, expected / 3));
    std::vector<float> vector;
    // The order matters: the round with 0 fills the vector with the mean that the second round
    // takes as given.
    for (int flags : {0, int(KX_COVAR_USE_AVG)}) {
        calcCovarMatrix(rows.t(), covar, vector, KX_COVAR_NORMAL | KX_COVAR_SCALE | KX_COVAR_COLS | flags, KX_32F);
        EXPECT_TRUE(same(covar, expected / 3));
        EXPECT_EQ(vector, (std::vector<float>{3, 4}));
    }
    // Without KX_COVAR_NORMAL samples are multiplied with samples, so three of them give 3 x 3.
    // The first with the second: -2 * 0 + -2 * 2 = -4.
    calcCovarMatrix(rows, covar, found, KX_COVAR_ROWS, KX_64F);
    EXPECT_TRUE(same(covar, Mat_<double>{{8, -4, -4}, {-4, 4, 0}, {-4, 0, 4}}));

    // Lists of arrays: here columns. The depth of a mean that is passed counts.
    const std::vector<Mat> list = {Mat(rows.row(0).t()), Mat(rows.row(1).t()), Mat(rows.row(2).t())};
    Mat column = Mat(1, 1, KX_64F);
    calcCovarMatrix(list.data(), 3, covar, column, KX_COVAR_NORMAL);
    EXPECT_TRUE(same(covar, Mat_<double>(expected)) && same(column, Mat_<double>{{3}, {4}}));
    // found was last written by the call that asked for KX_64F, and its depth outweighs the KX_32F
    // asked for here.
    calcCovarMatrix(list, covar, found, KX_COVAR_NORMAL, KX_32F);
    EXPECT_TRUE(same(covar, Mat_<double>(expected)) && same(found, column));
    std::vector<double> doubles;
    calcCovarMatrix(list, covar, doubles, KX_COVAR_NORMAL);
    EXPECT_TRUE(same(covar, expected) && doubles == (std::vector<double>{3, 4})) << "it had no depth to count";
    // A mean of bytes doesn't lower the result to bytes: it is itself replaced by floats.
    Mat given = Mat_<uchar>{{3}, {4}};
    calcCovarMatrix(list, covar, given, KX_COVAR_NORMAL | KX_COVAR_USE_AVG);
    EXPECT_TRUE(same(covar, expected) && same(given, Mat_<float>{{3}, {4}}));

    EXPECT_ERROR(-215, "((flags & KX_COVAR_ROWS) != 0) ^ ((flags & KX_COVAR_COLS) != 0)",
                 calcCovarMatrix(rows, covar, found, 0));
    EXPECT_ERROR(-215, "mean.size() == size", calcCovarMatrix(rows, covar, column, KX_COVAR_USE_AVG | KX_COVAR_ROWS));
    const std::vector<Mat> mixed = {list[0], Mat(rows)};
    EXPECT_ERROR(-215, "(*each).size() == size", calcCovarMatrix(mixed, covar, found, 0));
    EXPECT_ERROR(-215, "data[i].size() == size", calcCovarMatrix(mixed.data(), 2, covar, found, 0));
}

TEST(CalcCovarMatrix, ManySamples) {
    for (int depth : {KX_16U, KX_32F})
        for (int flags : {KX_COVAR_ROWS, KX_COVAR_COLS})
            for (int n : {200, 3000, 1 << 18}) {
                // Both values are exact in their types, but their sums are long: 2^18 times 30001
                // is about 7.9e9, more than 32 bits hold. A mean that is off by one rounding would
                // leave a covariance other than 0.
                const double value = depth == KX_32F ? 5e6 + 0.5 : 30001;
                Mat covar, mean;
                calcCovarMatrix(Mat(flags == KX_COVAR_ROWS ? Size(1, n) : Size(n, 1), depth, Scalar(value)), covar,
                                mean, KX_COVAR_NORMAL | flags);
                EXPECT_TRUE(same(mean, Mat(1, 1, KX_32F, value)) && same(covar, Mat_<float>{{0}})) << mean << covar;
            }
}

TEST(Mahalanobis, IsADistance) {
    const Mat_<float> a = {{1, 2, 3, 4, 5}}, b = {{1, 0, 3, 4, 8}};
    // The differences are 2 and -3, so the squares 4 and 9 are weighted by the 4 on the diagonal.
    EXPECT_EQ(Mahalanobis(a, b, Mat::eye(5, 5, KX_32F) * 4), std::sqrt(4 * (4 + 9)));
    EXPECT_EQ(Mahalanobis(a.t(), b.t(), Mat::eye(5, 5, KX_32F)), std::sqrt(13));
    EXPECT_ERROR(-215, "type == v2.type()", Mahalanobis(a, Mat_<double>(b), a));
    EXPECT_ERROR(-215, "sz == v2.size()", Mahalanobis(a, b.t(), a));
    EXPECT_ERROR(-215, "len == icovar.rows && len == icovar.cols", Mahalanobis(a, b, Mat::eye(4, 5, KX_32F)));
    EXPECT_ERROR(-210, "", Mahalanobis(Mat(1, 1, KX_8U), Mat(1, 1, KX_8U), Mat(1, 1, KX_8U)));
}

TEST(Dot, AddsInTheStatedOrder) {
    const Mat bytes(1, 40000, KX_8U, 255);
    // The sum, 2601000000, is more than a signed 32-bit int holds.
    EXPECT_EQ(bytes.dot(bytes), 40000. * 65025);
    EXPECT_EQ(Mat(1, 13, KX_8SC3, Scalar(-128, 2, 0)).dot(Mat(1, 13, KX_8SC3, Scalar(-128, 3, 9))), 13 * 16390);
    for (int depth : {KX_8U, KX_8S, KX_16U, KX_16S, KX_32S}) {
        const Mat a = noise({2, 1013}, depth), b = noise({2, 1013}, depth, 2);
        Mat x, y;
        a.convertTo(x, KX_64F);
        b.convertTo(y, KX_64F);
        EXPECT_EQ(a.dot(b), x.dot(y));
    }
    const Mat shorts(1, 1 << 18, KX_16S, -32768);
    EXPECT_EQ(shorts.dot(shorts), 0x1p48);

    // 100000 elements go through blocks and the last three apart from them.
    constexpr int n = 100003, whole = n / 4 * 4;
    Mat a, b;
    noise({1, n}, KX_32S).convertTo(a, KX_32F, 1e-9);
    noise({1, n}, KX_32S, 2).convertTo(b, KX_32F, 1e-9);
    const float *p = a.ptr<float>(), *q = b.ptr<float>();
    double sum = 0, last = 0;
    for (int start = 0; start < whole; start += 8192) {
        float part[4] = {};
        // Four float sums run side by side within a block of 8192 and are joined in pairs before
        // they go into the double. Longer blocks would round differently.
        for (int i = start; i < std::min(start + 8192, whole); i++) part[i % 4] = std::fma(p[i], q[i], part[i % 4]);
        sum += (part[0] + part[1]) + (part[2] + part[3]);
    }
    for (int i = whole; i < n; i++) last += double(p[i]) * q[i];
    EXPECT_EQ(a.dot(b), sum + last);

    const Mat_<double> c = {{1, 1e16, 1, -1e16, 1}};
    // From left to right both ones before -1e16 are lost beside 1e16, and the last 1 remains. The
    // exact sum would be 3.
    EXPECT_EQ(c.dot(Mat(1, 5, KX_64F, 1)), 1);
    EXPECT_ERROR(-215, "mat.type() == type()", a.dot(c));
    EXPECT_ERROR(-215, "mat.size == size", a.dot(a.t()));
    EXPECT_ERROR(-215, "func != 0", Mat(1, 1, KX_16F).dot(Mat(1, 1, KX_16F)));
}
