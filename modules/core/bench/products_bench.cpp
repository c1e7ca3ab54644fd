// Matrix products beside plain loops over blocks that fit the cache.
#include <algorithm>

#include "bench.hpp"
#include "kestrix2/core.hpp"

using namespace kx;
using namespace kx::bench;

namespace {

Mat noise(int rows, int cols, int type) {
    Mat m(rows, cols, type);
    // Seeds anew on every call, so two calls with the same size and type return equal arrays.
    RNG(1).fill(m, RNG::UNIFORM, -1, 1);
    return m;
}

// Sums of double precision too.
template <class T>
void multiplyPlainly(const Mat& a, const Mat& b, Mat& sums, Mat& d) {
    // A block of 64 x 64 doubles takes 32 KB, one of floats 16 KB.
    constexpr int block = 64;
    // The loops only add, so the sums must start from zero. They must already be 64F with the rows
    // of `a` and the columns of `b`.
    sums = Scalar();
    // The outer three loops step over blocks and std::min trims the last one, so order 3 is a
    // single short block and order 512 has 8 a side. Inside, j runs innermost, so both the row of
    // `b` and the sums are walked along memory.
    for (int i0 = 0; i0 < a.rows; i0 += block)
        for (int k0 = 0; k0 < a.cols; k0 += block)
            for (int j0 = 0; j0 < b.cols; j0 += block)
                for (int i = i0; i < std::min(i0 + block, a.rows); i++)
                    for (int k = k0; k < std::min(k0 + block, a.cols); k++) {
                        const double x = a.at<T>(i, k);
                        const T* const row = b.ptr<T>(k);
                        double* const sum = sums.ptr<double>(i);
                        for (int j = j0; j < std::min(j0 + block, b.cols); j++) sum[j] += x * row[j];
                    }
    // Rounds to the type of d once, after all the additions.
    sums.convertTo(d, d.type());
}

}  // namespace

BENCH(products) {
    for (int type : {KX_32F, KX_64F})
        for (int n : {512, 64, 8, 3}) {
            const Mat a = noise(n, n, type), b = noise(n, n, type);
            Mat d(n, n, type), sums(n, n, KX_64F);
            // The clone packs the column into consecutive elements, while b.col(0) below steps
            // over a whole row each time. The pair shows what the stride costs.
            const Mat column = b.col(0).clone(), row = b.row(0);
            Mat vector;
            const auto name = [&](const char* what) {
                return std::string(what) + (type == KX_32F ? " 32F, " : " 64F, ") + std::to_string(n);
            };
            measure(name("gemm"), bytes(a, b, d), [&] { gemm(a, b, 1, noArray(), 0, d); });
            measure(name("gemm, B transposed"), bytes(a, b, d), [&] { gemm(a, b, 1, noArray(), 0, d, GEMM_2_T); });
            measure(name("gemm, a column"), copyOf(a), [&] { gemm(a, column, 1, noArray(), 0, vector); });
            measure(name("gemm, a column of B"), copyOf(a), [&] { gemm(a, b.col(0), 1, noArray(), 0, vector); });
            measure(name("gemm, a row"), copyOf(a), [&] { gemm(row, a, 1, noArray(), 0, vector); });
            // Both instantiations have the same signature, so the type picks one at run time.
            measure(name("gemm, blocked loops"), bytes(a, b, d),
                    [&] { (type == KX_32F ? multiplyPlainly<float> : multiplyPlainly<double>)(a, b, sums, d); });
        }
}

BENCH(covariance) {
    const Mat samples = noise(2000, 64, KX_32F), large = noise(1000, 200, KX_64F);
    Mat dst, mean;
    // Samples lie in rows, so the result is 64 x 64.
    measure("calcCovarMatrix 32F, 2000 x 64", copyOf(samples),
            [&] { calcCovarMatrix(samples, dst, mean, KX_COVAR_ROWS | KX_COVAR_NORMAL); });
    measure("mulTransposed 32F, 2000 x 64", copyOf(samples), [&] { mulTransposed(samples, dst, true); });
    // The reshape reads the same elements as 64 rows of 2000. With the flag false the product is
    // again 64 x 64, so only the layout differs from the line above.
    measure("mulTransposed 32F, 64 x 2000", copyOf(samples),
            [&] { mulTransposed(samples.reshape(0, 64), dst, false); });
    const Mat points(1000000, 3, KX_32F, Scalar(1));
    measure("mulTransposed 32F, 1000000 x 3", copyOf(points), [&] { mulTransposed(points, dst, true); });
    // The same product as above, written as an expression.
    measure("points.t() * points 32F, 1000000 x 3", copyOf(points), [&] { dst = points.t() * points; });
    measure("mulTransposed 64F, 1000 x 200", copyOf(large), [&] { mulTransposed(large, dst, true); });
    // The plain product for the same 200 x 200 result as mulTransposed, without use of its
    // symmetry.
    measure("gemm 64F, 200 x 1000 x 200", copyOf(large), [&] { gemm(large, large, 1, noArray(), 0, dst, GEMM_1_T); });
    // noise would return the same values for both vectors, so b is doubled; otherwise the
    // difference would be zero.
    const Mat a = noise(1, 64, KX_32F), b = noise(1, 64, KX_32F) * 2, inverse = noise(64, 64, KX_32F);
    volatile double result = 0;
    measure("Mahalanobis 32F, 64", copyOf(inverse), [&] { result = Mahalanobis(a, b, inverse); });
}

BENCH(dot) {
    // Volatile, so that the result counts as used.
    volatile double result = 0;
    for (int type : {KX_8U, KX_16S, KX_32F, KX_64F}) {
        const Mat a = noise(480, 640, type), b = noise(480, 640, type);
        measure("dot " + std::string(typeToString(type)), bytes(a, b), [&] { result = a.dot(b); });
    }
}

BENCH(transforms) {
    // Each of the first three has one column more than the pixels have channels, for a constant
    // offset: 3 x 4 maps 3 channels to 3, 1 x 4 maps 3 to 1.
    const Mat m3 = noise(3, 4, KX_32F), m4 = noise(4, 5, KX_32F), toGray = noise(1, 4, KX_32F),
              projection = noise(3, 3, KX_64F);
    for (int depth : {KX_8U, KX_32F, KX_64F}) {
        const Mat rgb = noise(480, 640, KX_MAKETYPE(depth, 3)), rgba = noise(480, 640, KX_MAKETYPE(depth, 4));
        const std::string name = std::string("transform ") + typeToString(depth);
        Mat dst;
        measure(name + ", 3 to 3", copyOf(rgb), [&] { transform(rgb, dst, m3); });
        measure(name + ", 3 to 1", copyOf(rgb), [&] { transform(rgb, dst, toGray); });
        measure(name + ", 4 to 4", copyOf(rgba), [&] { transform(rgba, dst, m4); });
        // A 3 x 3 matrix without offsets that only scales each channel. The expression is built
        // inside the timed call.
        measure(name + ", diagonal 3", copyOf(rgb), [&] { transform(rgb, dst, Mat::eye(3, 3, KX_32F) * 0.5); });
    }
    const Mat points = noise(1, 10000, KX_32FC2);
    Mat dst;
    measure("perspectiveTransform 32FC2", copyOf(points), [&] { perspectiveTransform(points, dst, projection); });
    // Points as rows, 10000 x 3, so a rotation multiplies from the right.
    const Mat table = noise(10000, 3, KX_32F), turn = noise(3, 3, KX_32F), column = noise(3, 1, KX_32F);
    measure("table * R 32F", copyOf(table), [&] { dst = table * turn; });
    measure("table * R.t() 32F", copyOf(table), [&] { dst = table * turn.t(); });
    measure("table * R.t() + table 32F", copyOf(table), [&] { dst = table * turn.t() + table; });
    // The same points as columns, 3 x 10000, so matrices multiply from the left; the 2 x 3 map
    // yields 2 x 10000.
    const Mat wide = table.t(), map = noise(2, 3, KX_32F);
    measure("R * wide table 32F", copyOf(table), [&] { dst = turn * wide; });
    measure("2 x 3 * wide table 32F", copyOf(table), [&] { dst = map * wide; });
    measure("table * column 32F", copyOf(table), [&] { dst = table * column; });
}
