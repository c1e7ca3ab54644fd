/*
 * Compares transform() with a scalar calculation that repeats its order of rounding, and
 * perspectiveTransform() with points worked out by hand. For a pair of element and matrix types,
 * random matrices and pixels go through several channel counts, with full and with nearly diagonal
 * matrices, and the results must be equal to the last bit. The other tests use small matrices for
 * rounding, saturation, tiny factors, empty input and errors.
 */
#include "kestrix2/core/convert.hpp"
#include "kestrix2/core/linear_algebra.hpp"
#include "kestrix2/core/matrix_operations.hpp"
#include "kestrix2/core/rng.hpp"
#include "test.hpp"

using namespace kx;
using namespace kx::test;

namespace {

// A channel of the result for one element.
template <class T, class W>
T transformed(const T* v, const W* row, int scn, int dcn, bool diagonal, int c) {
    // `row` is row c of the matrix, so row[c] lies on the diagonal. Product and offset are rounded
    // once, together.
    if (diagonal) return saturate_cast<T>(std::fma(W(v[c]), row[c], row[scn]));
    // These channel counts add in an order of their own: channel 1, then 0, then 2 and up, and the
    // offset last. Floating-point sums depend on the order, so changing it here breaks the exact
    // comparison.
    const bool usual = (scn == dcn && 2 <= scn && scn <= 4) || (scn == 3 && dcn == 1);
    W sum = usual ? W(v[1]) * row[1] : row[scn];
    if (usual) {  // the offset comes last
        sum = std::fma(W(v[0]), row[0], sum);
        for (int k = 2; k < scn; k++) sum = std::fma(W(v[k]), row[k], sum);
        return saturate_cast<T>(sum + row[scn]);
    }
    // The offset comes first here. Channels in whole blocks round the product and the sum
    // separately, the rest are fused: of 21 channels of bytes, 21 / 8 * 8 = 16 take the first way
    // and 5 the second.
    const int block = std::is_same_v<T, double> ? 4 : sizeof(T) == 2 ? 16 : 8;
    for (int k = 0; k < scn; k++)
        sum = k < scn / block * block ? sum + W(v[k]) * row[k] : std::fma(W(v[k]), row[k], sum);
    return saturate_cast<T>(sum);
}

template <class T, class W>
void checkTransform() {
    constexpr int depth = DataType<T>::type, wide = DataType<W>::type;
    constexpr int channels[][2] = {{2, 2}, {3, 3}, {3, 1}, {4, 4}, {1, 3}, {4, 3}, {2, 1}, {5, 5}, {21, 2}};
    for (const auto& [scn, dcn] : channels)
        for (bool diagonal : {false, true}) {
            // The diagonal formula takes channel c of the result from channel c of the source, so
            // the counts must agree.
            if (diagonal && scn != dcn) continue;
            SCOPED_TRACE(testing::Message() << "depth " << depth << ", " << scn << " to " << dcn << " channels"
                                            << (diagonal ? ", diagonal" : ""));
            Mat m(dcn, scn + 1, wide), src(3, 77, KX_MAKETYPE(depth, scn)), dst;
            RNG rng(scn);
            rng.fill(m, RNG::UNIFORM, -0.8, 0.8);
            m.col(scn) = Scalar(7.3);
            if (diagonal) {
                // The factors are cloned because the next line overwrites the diagonal as well.
                // The other elements become tiny instead of zero, and the diagonal formula must
                // still hold.
                const Mat factors = m.diag().clone();
                m.colRange(0, scn) = Scalar(1e-20);
                factors.copyTo(m.diag());
            }
            // Scales 32-bit noise to the range of T: for short the factor is 1 / (2^32 >> 16) =
            // 2^-16, which gives -32768 to 32768. Negative values become 0 in unsigned types.
            noise({3, 77}, KX_32SC(scn))
                .convertTo(src, depth, std::is_integral_v<T> ? 1. / (1ll << 32 >> 8 * sizeof(T)) : 1);
            transform(src, dst, m);
            ASSERT_EQ(dst.type(), KX_MAKETYPE(depth, dcn));
            for (int i = 0; i < 3 * 77; i++)
                for (int c = 0; c < dcn; c++)
                    ASSERT_EQ(dst.ptr<T>()[i * dcn + c],
                              transformed(src.ptr<T>() + i * scn, m.ptr<W>(c), scn, dcn, diagonal, c));
            if (scn != dcn) continue;
            // Source and result may be one array when the type stays the same; no element may be
            // overwritten before it has been read.
            transform(src, src, m);
            EXPECT_TRUE(same(src, dst));
        }
}

}  // namespace

TEST(Transform, RoundsAsStated) {
    checkTransform<uchar, float>();
    checkTransform<schar, float>();
    checkTransform<ushort, float>();
    checkTransform<short, float>();
    // A float matrix would not do here, since a float has 24 significant bits and an int needs up
    // to 31.
    checkTransform<int, double>();
    checkTransform<float, float>();
    checkTransform<double, double>();
}

TEST(Transform, TakesMatricesOfAnyKind) {
    const Mat_<Vec3b> pixel(1, 1, Vec3b(100, 7, 3));
    // From the pixel (100, 7, 3): 7 * 0.5 = 3.5 rounds to 4 and 3 - 5 = -2 becomes 0; 1e-8 is too
    // small to matter; integer matrices work as well; 1e8 * 100 lies far beyond int and still
    // gives 255; NaN gives 0.
    const struct {
        Mat m;
        std::vector<uchar> expected;
    } cases[] = {
        {Mat_<double>{{2, 0, 0, 0}, {0, 0.5, 0, 0}, {0, 0, 1, -5}}, {200, 4, 0}},
        {Mat_<float>{{1, 1e-8f, 0}, {0, 1, 0}, {0, 0, 1}}, {100, 7, 3}},
        {Mat_<int>{{0, 0, 1}, {0, 1, 0}, {1, 0, 0}}, {3, 7, 100}},
        {Mat_<float>{{1e8f, 0, 0}}, {255}},
        {Mat_<float>{{NAN, 0, 0}}, {0}},
    };
    for (const auto& [m, expected] : cases) {
        Mat dst;
        transform(pixel, dst, m);
        EXPECT_TRUE(same(dst.reshape(1), Mat(expected).reshape(0, 1)));
    }
    Mat dst;
    // One column more than channels means an offset: 2 * 200 + 10 = 410 becomes 255, and 2 * 3 +
    // 10 = 16.
    transform(Mat_<uchar>{{200, 3}}, dst, Mat_<float>{{2, 10}});
    EXPECT_TRUE(same(dst, Mat_<uchar>{{255, 16}}));
    transform(Mat(), dst, Mat_<float>{{2}});
    EXPECT_TRUE(dst.empty());
    for (int type : {KX_32FC2, KX_64FC2}) {  // small units
        const Mat point(1, 1, type, Scalar(1, 2));
        // Elements of 2^-60 count when nothing larger stands beside them, and in the second matrix
        // also next to a 1: neither may be taken for a diagonal matrix.
        transform(point, dst, Mat_<double>{{0, -0x1p-60}, {0x1p-60, 0}});
        EXPECT_TRUE(same(dst, Mat(1, 1, type, Scalar(-0x1p-59, 0x1p-60))));
        transform(point, dst, Mat_<double>{{1, 0}, {0x1p-60, 0}});
        EXPECT_TRUE(same(dst, Mat(1, 1, type, Scalar(1, 0x1p-60))));
    }

    EXPECT_ERROR(-215, "scn == m.cols || scn + 1 == m.cols", transform(pixel, dst, Mat_<float>{{1, 2}}));
    EXPECT_ERROR(-215, "func != 0", transform(Mat(2, 2, KX_16FC2), dst, Mat(2, 2, KX_32F)));
    EXPECT_ERROR(-215, "m.channels() == 1 && 1 <= dcn && dcn <= KX_CN_MAX", transform(pixel, dst, Mat(600, 3, KX_32F)));
}

TEST(PerspectiveTransform, DividesByTheLastRow) {
    // The last row gives the divisor. In the fifth case (2, 5, 8) becomes (2, 6, 8) with divisor
    // 2, hence (1, 3, 4). Divisors of 2^-59 and 2^-30 are still divided by, but in the fourth case
    // 0 * INFINITY makes the divisor NaN, and the result is zero.
    const struct {
        Mat m, point, expected;
    } cases[] = {
        {Mat_<float>{{1, 0, 0}, {0, 1, 0}, {0, 0, 2}}, Mat_<Vec2d>{{Vec2d(1, 2)}}, Mat_<Vec2d>{{Vec2d(0.5, 1)}}},
        {Mat_<double>{{1, 0, 0}, {0, 1, 0}, {0, 0, 2}} * 0x1p-60, Mat_<Vec2d>{{Vec2d(1, 2)}},
         Mat_<Vec2d>{{Vec2d(0.5, 1)}}},
        {Mat_<double>{{0x1p-30, 0, 1}, {0, 0x1p-30, 0}, {0, 0, 0x1p-30}}, Mat_<Vec2d>{{Vec2d(1, 2)}},
         Mat_<Vec2d>{{Vec2d(0x1p30 + 1, 2)}}},
        {Mat_<double>{{1, 0, 0}, {0, 1, 0}, {0, 0, 1e-7}}, Mat_<Vec2d>{{Vec2d(-1, INFINITY)}}, Mat_<Vec2d>{{Vec2d()}}},
        {Mat_<int>{{1, 0, 0, 0}, {0, 1, 0, 1}, {0, 0, 1, 0}, {1, 0, 0, 0}}, Mat_<Vec3f>{{Vec3f(2, 5, 8)}},
         Mat_<Vec3f>{{Vec3f(1, 3, 4)}}},
        {Mat_<int>{{1, 0, 0, 0}, {0, 1, 1, 1}, {0, 0, 0, 4}}, Mat_<Vec3f>{{Vec3f(2, 5, 8)}},
         Mat_<Vec2f>{{Vec2f(0.5, 3.5)}}},
        {Mat_<int>{{3, 1}, {1, 1}}, Mat_<float>{{1}}, Mat_<float>{{2}}},
    };
    for (const auto& [m, point, expected] : cases) {
        Mat points, dst;
        // Repeats the point to 3 rows of 13, so that code working on several points at a time has
        // some left over at the end of a row.
        repeat(point, 3, 13, points);
        perspectiveTransform(points, dst, m);
        Mat all;
        repeat(expected, 3, 13, all);
        EXPECT_TRUE(same(dst, all)) << m << dst;
    }
    Mat dst;
    // The depth is wrong here as well, but the shape is checked first; the next call has a fitting
    // shape and so reaches the check of the depth.
    EXPECT_ERROR(-215, "scn + 1 == m.cols", perspectiveTransform(Mat(1, 1, KX_8U), dst, Mat(2, 1, KX_32F)));
    EXPECT_ERROR(-215, "depth == KX_32F || depth == KX_64F",
                 perspectiveTransform(Mat(1, 1, KX_8U), dst, Mat(2, 2, KX_32F)));
}
