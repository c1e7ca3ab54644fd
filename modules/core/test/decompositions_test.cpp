// Decompositions, and what rests on them: determinants, inverses, systems of equations.
#include "kestrix2/core/linear_algebra.hpp"
#include "kestrix2/core/matrix_operations.hpp"
#include "kestrix2/core/rng.hpp"
#include "operations.hpp"
#include "test.hpp"

using namespace kx;
using namespace kx::test;

namespace {

// Random values between -1 and 1, with some weight on the diagonal.
Mat matrix(int rows, int cols, int type, int seed = 1) {
    Mat m(rows, cols, type);
    // A generator of its own for each call: equal arguments give equal matrices, and another seed
    // gives a right side that is independent of the matrix.
    RNG rng(seed);
    for (int i = 0; i < rows; i++)
        for (int j = 0; j < cols; j++) {
            const double v = rng.uniform(-1., 1.) + (i == j ? 2 : 0);
            // Types other than KX_32F are written as doubles, so KX_64F is the only other one to
            // pass. The casts to void give both branches one type.
            type == KX_32F ? void(m.at<float>(i, j) = float(v)) : void(m.at<double>(i, j) = v);
        }
    return m;
}

// The base for one well-behaved result. Tests multiply it, up to 300 times, where errors grow with
// the size or the condition of a matrix.
double tolerance(int type) { return type == KX_32F ? 2e-5 : 1e-12; }

testing::AssertionResult near(const Mat& a, const Mat& b, double limit) {
    if (a.size() != b.size() || a.type() != b.type())
        return testing::AssertionFailure() << "shapes " << a.size() << " and " << b.size();
    // Empty arrays of one shape count as equal without asking for a norm. A distance of NaN fails,
    // since it isn't <= the limit.
    const double distance = a.empty() ? 0 : norm(a, b, NORM_INF);
    if (distance <= limit) return testing::AssertionSuccess();
    return testing::AssertionFailure() << "they differ by " << distance;
}

}  // namespace

TEST(Decompositions, SystemsOfEveryMethod) {
    for (int type : {KX_32F, KX_64F})
        for (int n : {1, 2, 3, 4, 7, 16, 17, 45, 70}) {
            // a.t() * a is symmetric and positive definite as long as a is regular. Its condition
            // is the square of that of a, one reason for the wide limits below.
            const Mat a = matrix(n, n, type), definite = a.t() * a, b = matrix(n, 3, type, 2);
            for (int method : {DECOMP_LU, DECOMP_SVD, DECOMP_EIG, DECOMP_CHOLESKY, DECOMP_QR})
                for (int cols : {1, 3})
                    for (int normal : {0, +DECOMP_NORMAL}) {
                        SCOPED_TRACE(testing::Message() << type << " n " << n << " method " << method << " " << cols);
                        // DECOMP_EIG and DECOMP_CHOLESKY need a symmetric matrix, unless normal
                        // equations make one from whatever they get.
                        const bool symmetric = !normal && (method == DECOMP_EIG || method == DECOMP_CHOLESKY);
                        const Mat& m = symmetric ? definite : a;
                        Mat x = b.colRange(0, cols).clone();
                        // x is the right side and the result at once, so solve must not write
                        // before it has read. b is cloned because later rounds need it again.
                        ASSERT_TRUE(solve(m, x, x, method | normal));
                        EXPECT_TRUE(near(m * x, b.colRange(0, cols), 300 * tolerance(type)));
                    }
            for (int method : {DECOMP_LU, DECOMP_SVD, DECOMP_EIG, DECOMP_CHOLESKY}) {
                Mat inverse = (method == DECOMP_LU || method == DECOMP_SVD ? a : definite).clone();
                // The inverse overwrites its own input below, so the product needs this copy.
                const Mat m = inverse.clone();
                EXPECT_GT(invert(inverse, inverse, method), 0);
                EXPECT_TRUE(near(m * inverse, Mat::eye(n, n, type), 300 * tolerance(type))) << n << " " << method;
            }
            // The determinant of a.t() * a is the square of that of a. As a quotient the check
            // doesn't depend on how large determinants get with n.
            EXPECT_NEAR(determinant(definite) / (determinant(a) * determinant(a)), 1, 100 * tolerance(type));
        }
}

// The rows below the one that fails may go into another decomposition.
TEST(Decompositions, CholeskyStopsWhereItFails) {
    const Mat a = matrix(40, 40, KX_64F);
    Mat m = a.t() * a;
    // Cholesky subtracts squares from a diagonal element before it takes the root, so -1 can't
    // become positive and row 26 is where it has to stop.
    m.at<double>(26, 26) = -1;
    const Mat before = m.clone();
    EXPECT_FALSE(Cholesky(m.ptr<double>(), m.step, 40, nullptr, 0, 0));
    EXPECT_EQ(norm(m.rowRange(27, 40), before.rowRange(27, 40), NORM_INF), 0);
}

// Eigenvalues count by their sizes, and what counts as zero beside them follows the type and the scale.
TEST(Decompositions, PseudoInverses) {
    // condition is the smallest eigenvalue or singular value divided by the largest, by size: -1
    // and -3 give 1/3. The matrix of rank 1 is v * v.t() for v = (1, 2, 3) with the squared length
    // 14, so its pseudo-inverse is the matrix divided by 14 * 14 = 196. The last inverse is
    // written 36 times too large to keep whole numbers.
    const struct {
        Mat_<double> matrix, inverse;
        double condition;
    } cases[] = {
        {{{-1, 0}, {0, 0}}, {{-1, 0}, {0, 0}}, 0},
        {{{-2, 1}, {1, -2}}, {{-2. / 3, -1. / 3}, {-1. / 3, -2. / 3}}, 1. / 3},
        {{{1, 2}, {2, 1}}, {{-1. / 3, 2. / 3}, {2. / 3, -1. / 3}}, 1. / 3},
        {{{1, 2, 3}, {2, 4, 6}, {3, 6, 9}}, Mat_<double>{{1, 2, 3}, {2, 4, 6}, {3, 6, 9}} / 196, 0},
        {{{1, 2, 3}, {4, 5, 6}, {7, 8, 9}}, {{-23, -6, 11}, {-2, 0, 2}, {19, 6, -7}}, 0},
    };
    for (const auto& c : cases)
        for (int type : {KX_32F, KX_64F})
            for (double scale : {1., 1e-20, 1e20})
                for (int method : {DECOMP_SVD, DECOMP_EIG}) {
                    SCOPED_TRACE(testing::Message() << c.matrix << type << " " << scale << " method " << method);
                    const bool isSymmetric = norm(c.matrix, c.matrix.t()) == 0;
                    if (method == DECOMP_EIG && !isSymmetric) continue;
                    Mat m, expected, x;
                    // The squares of values near 1e-20 or 1e20 leave the normal range of floats,
                    // so they show whether a method scales its input. A matrix times scale has an
                    // inverse divided by scale, hence x * scale below.
                    c.matrix.convertTo(m, type, scale);
                    c.inverse.convertTo(expected, type, isSymmetric ? 1 : 1. / 36);
                    const double condition = invert(m, x, method);
                    EXPECT_NEAR(condition, c.condition, 1e-6);
                    EXPECT_TRUE(near(x * scale, expected, tolerance(type)));
                    // With the identity as right side, solve has to give the same pseudo-inverse,
                    // and true even where the matrix is singular.
                    EXPECT_TRUE(solve(m, Mat::eye(m.size(), type), x, method));
                    EXPECT_TRUE(near(x * scale, expected, tolerance(type)));
                    const Mat tall = m.colRange(0, 1);
                    // A column solved for itself is 1 times itself, at each of the scales.
                    EXPECT_TRUE(solve(tall, tall, x, method | DECOMP_NORMAL));
                    EXPECT_TRUE(near(x, Mat::eye(1, 1, type), tolerance(type)));
                }
}

// The residual of a least-squares solution is orthogonal to the columns.
TEST(Decompositions, LeastSquares) {
    const Mat a = matrix(9, 4, KX_64F), b = matrix(9, 2, KX_64F, 2);
    for (int method : {+DECOMP_SVD, +DECOMP_QR, DECOMP_LU + 16, DECOMP_SVD + 16, DECOMP_EIG + 16, DECOMP_CHOLESKY + 16,
                       DECOMP_QR + 16}) {
        Mat x;
        ASSERT_TRUE(solve(a, b, x, method));
        // Size is width by height: two right sides, with four unknowns each.
        ASSERT_EQ(x.size(), Size(2, 4));
        EXPECT_TRUE(near(a.t() * (a * x - b), Mat::zeros(4, 2, KX_64F), 1e-12)) << method;
    }
    // The squares add up to about 23593, where neighbouring floats are 0.002 apart, while one
    // sample adds 0.09. Sums kept in floats would lose digits that the limit of 1e-6 asks for.
    const Mat many(1 << 18, 1, KX_32F, Scalar(0.3));
    Mat x;
    EXPECT_TRUE(solve(many, many, x, DECOMP_QR));
    EXPECT_TRUE(near(x, Mat_<float>{{1}}, 1e-6));
    Mat pseudo;
    EXPECT_NEAR(invert(Mat_<double>{{1, 2, 3}, {4, 5, 6}}, pseudo, DECOMP_SVD), 0.0813, 1e-4);
    // With more columns than rows the pseudo-inverse is an inverse from the right, so this order
    // of the factors gives the identity.
    EXPECT_TRUE(near(Mat_<double>{{1, 2, 3}, {4, 5, 6}} * pseudo, Mat::eye(2, 2, KX_64F), 1e-14));
}

// Of directions of very different sizes the small ones count as much, but not what rounding leaves of a constant.
TEST(Decompositions, SmallColumns) {
    Mat x;
    for (int type : {KX_32F, KX_64F}) {
        // Powers of two, so the inverses are exact and same() can be asked for. The ratio of the
        // two directions is near or below the precision of the type, and yet the small one has to
        // be kept.
        const double large = type == KX_32F ? 0x1p24 : 0x1p60;
        Mat unequal = Mat::eye(2, 2, type), opposite = unequal.clone();
        unequal.row(0) *= large;
        opposite.row(0) *= 1 / large;
        for (int method : {DECOMP_SVD, DECOMP_EIG}) {
            EXPECT_EQ(invert(unequal, x, method), 1 / large);
            EXPECT_TRUE(same(x, opposite));
            EXPECT_TRUE(solve(unequal, Mat::eye(2, 2, type), x, method));
            EXPECT_TRUE(same(x, opposite));
        }
    }
    Mat features = matrix(30, 3, KX_64F);
    // Taken seriously, this constant column would give the right side of ones with a factor of
    // 1e17. A solution below 1 shows that it was dropped.
    features.col(1) = Scalar(1e-17);
    for (int method : {+DECOMP_SVD, DECOMP_SVD + 16, DECOMP_EIG + 16}) {
        EXPECT_TRUE(solve(features, Mat::ones(30, 1, KX_64F), x, method));
        EXPECT_LT(norm(x, NORM_INF), 1) << method;
    }
}

// Polynomials of times and places, in large and small units and far from 0.
TEST(Decompositions, PowersOfNumbers) {
    const struct {
        double from, to;
        int degree;
    } cases[] = {{0, 6e7, 2}, {0, 1e-4, 2}, {0, 4000, 5}, {2e4, 6e4, 3}, {6e5, 6.0002e5, 1}};
    for (int type : {KX_32F, KX_64F})
        for (const auto& c : cases) {
            Mat_<double> powers(41, c.degree + 1), terms(c.degree + 1, 2);
            for (int k = 0; k <= c.degree; k++) {
                // Dividing by powers of the upper end makes each term of the first polynomial 1
                // there, whatever the unit. The second one weights term k by k. For {0, 6e7, 2}
                // the columns reach 1, 6e7 and 3.6e15, while the right sides stay at 3 or below.
                terms(k, 0) = std::pow(c.to, -k);
                terms(k, 1) = k * terms(k, 0);
                for (int i = 0; i <= 40; i++) powers(i, k) = std::pow(c.from + (c.to - c.from) * i / 40, k);
            }
            Mat a, b, x;
            powers.convertTo(a, type);
            Mat(powers * terms).convertTo(b, type);
            const double limit = type == KX_32F ? 2e-3 : 1e-9;
            for (int method : {+DECOMP_SVD, DECOMP_LU + 16, DECOMP_CHOLESKY + 16, DECOMP_QR + 16, DECOMP_SVD + 16,
                               DECOMP_EIG + 16}) {
                for (double weight : {1., 0.01}) {  // the same for all samples
                    EXPECT_TRUE(solve(a * weight, b * weight, x, method));
                    // The fitted values are compared, not the coefficients: columns this much
                    // alike allow quite different coefficients with nearly the same fit.
                    EXPECT_TRUE(near(a * x, b, limit)) << type << " up to " << c.to << " method " << method;
                }
            }
            invert(a, x, DECOMP_SVD);
            EXPECT_TRUE(near(a * (x * b), b, limit));
            // The pseudo-inverse of the transpose is the transpose of the pseudo-inverse, so the
            // wide matrix has to solve the same problem.
            invert(a.t(), x, DECOMP_SVD);
            EXPECT_TRUE(near(a * (x.t() * b), b, limit));
        }
}

// A line through years, whose squares need more digits than floats have.
TEST(Decompositions, NormalEquations) {
    const Mat a = Mat_<float>{{2000, 1}, {2001, 1}, {2002, 1}, {2003, 1}, {2004, 1}};
    // Each column is a line, slope above offset: 2 * 2000 - 3900 = 100 and -0.5 * 2000 + 1003 = 3
    // are the values for the first year. The five squared years add up to about 2e7, more than the
    // 2^24 up to which floats hold every whole number.
    const Mat lines = Mat_<float>{{2, -0.5f}, {-3900, 1003}};
    for (int method : {DECOMP_LU, DECOMP_CHOLESKY, DECOMP_QR, DECOMP_SVD, DECOMP_EIG}) {
        Mat x = a * lines;
        EXPECT_TRUE(solve(a, x, x, method | DECOMP_NORMAL));
        EXPECT_EQ(x.type(), KX_32F);
        EXPECT_TRUE(near(a * x, a * lines, 1e-2)) << method;
        // The slopes are asked for more closely than the values. An offset is that of year 0, far
        // from the samples, so it is checked through the fit alone.
        EXPECT_TRUE(near(x.row(0), lines.row(0), 1e-4)) << method;
    }
    // Places on a map are such years for doubles.
    const Mat places = Mat_<double>{{600000, 1}, {600010, 1}, {600020, 1}}, line = Mat_<double>{{0.5}, {3}};
    for (int method : {DECOMP_QR, DECOMP_SVD, DECOMP_EIG}) {
        Mat x;
        // The determinant of these normal equations is 600, what remains of two numbers near
        // 3.24e12.
        EXPECT_TRUE(solve(places, places * line, x, method | DECOMP_NORMAL));
        EXPECT_TRUE(near(x.row(0), line.row(0), 1e-9)) << method;
    }
    // Columns that depend on each other have no solution, or one that fits.
    for (double unit : {1e-3, 1., 1e4})
        for (int method : {DECOMP_LU, DECOMP_CHOLESKY, DECOMP_QR}) {
            Mat dependent = matrix(30, 3, KX_64F) * unit, x;
            dependent.col(2) = dependent.col(0) + dependent.col(1);
            const Mat b = dependent.col(0) / unit;
            // Rounding decides whether the dependence is noticed, so both answers are accepted.
            // True has to come with a solution that fits, false with zeros, whose product is b *
            // 0.
            const bool found = solve(dependent, b, x, method | DECOMP_NORMAL);
            EXPECT_TRUE(near(dependent * x, found ? b : b * 0, 1e-12)) << unit << " " << method;
        }
}

TEST(Decompositions, SingularAndNearlySo) {
    const Mat flat = Mat_<double>{{1, 2}, {2, 4}}, b = Mat_<double>{{1}, {2}};
    for (int method : {+DECOMP_LU, DECOMP_LU + 16, +DECOMP_CHOLESKY, +DECOMP_QR}) {
        // Filled with 7 so that the zeros after a failure must have been written by solve.
        Mat x(2, 1, KX_64F, Scalar(7));
        EXPECT_FALSE(solve(flat, b, x, method)) << method;
        EXPECT_TRUE(same(x, Mat::zeros(2, 1, KX_64F)));
    }
    Mat x;
    EXPECT_TRUE(solve(flat, b, x, DECOMP_SVD));
    // Among the solutions of x + 2y = 1 this is the shortest, a multiple of (1, 2).
    EXPECT_TRUE(near(x, Mat_<double>{{0.2}, {0.4}}, 1e-14));
    // Symmetric, but not definite: normal equations don't mind.
    EXPECT_TRUE(solve(Mat_<double>{{1, 2}, {2, 1}}, Mat_<double>{{4}, {5}}, x, DECOMP_CHOLESKY | DECOMP_NORMAL));
    EXPECT_TRUE(near(x, Mat_<double>{{2}, {1}}, 1e-14));
    // Singular is reported by the 0 that is returned and by a result of zeros, not by an error.
    EXPECT_EQ(invert(flat, x), 0);
    EXPECT_TRUE(same(x, Mat::zeros(2, 2, KX_64F)));
    Mat swapped = Mat::eye(4, 4, KX_32F);
    // Both are views, so copying into them swaps the rows of the matrix itself. One swap turns the
    // determinant of the identity into -1, which shows whether row exchanges are counted.
    Mat rows[] = {swapped.row(0), swapped.row(3)};
    rows[0].copyTo(x);
    rows[1].copyTo(rows[0]);
    x.copyTo(rows[1]);
    EXPECT_EQ(determinant(swapped), -1);
    // Regular, but negative definite: Cholesky has to report 0 here as well.
    EXPECT_EQ(invert(Mat::eye(4, 4, KX_64F) * -1, x, DECOMP_CHOLESKY), 0);
}

// Radians beside metres, all in a small unit: that doesn't make a matrix singular, nor a singular one regular.
TEST(Decompositions, SmallAndMixedUnits) {
    for (int type : {KX_32F, KX_64F})
        for (int n : {4, 9}) {
            const Mat a = matrix(n, n, type), ones = Mat::ones(n, 1, type);
            Mat units = Mat::zeros(n, n, type), b = a.t() * a, x;
            // The units are 2^-12, 2^-20 and 2^-28 in turn. As powers of two they scale without
            // rounding, so errors come from the decomposition and not from the preparation.
            for (int i = 0; i < n; i++) units.diag().row(i) = std::ldexp(1, -12 - i % 3 * 8);
            const Mat definite = units * b * units;
            for (int method : {DECOMP_LU, DECOMP_CHOLESKY}) {
                x = definite.clone();
                EXPECT_EQ(invert(x, x, method), 1);
                // The inverse of units * b * units is that of b between two inverted units, and
                // multiplying by the units on both sides leaves the inverse of b.
                EXPECT_TRUE(near(b * (units * x * units), Mat::eye(n, n, type), 300 * tolerance(type)));
                EXPECT_TRUE(solve(definite, units * b * ones, x, method));
                EXPECT_TRUE(near(units * x, ones, 300 * tolerance(type)));
            }
            EXPECT_TRUE(solve(a * units, a * ones, x, DECOMP_QR));
            EXPECT_TRUE(near(units * x, ones, 300 * tolerance(type)));
            const double unit = determinant(units);
            // The units enter this determinant twice, once from each side, so dividing by both
            // leaves that of b.
            EXPECT_NEAR(determinant(definite) / unit / unit / determinant(b), 1, 300 * tolerance(type));

            // A feature that is the sum of two others, and one that never changes but for rounding.
            a.col(0) = a.col(1) + a.col(2);
            // definite was computed before column 0 of a was replaced, so it is still regular
            // here. Scaling a row and then the column shrinks their common element twice, for
            // floats by 2^-48.
            Mat still = definite.clone();
            const double noise = type == KX_32F ? 0x1p-24 : 0x1p-60;
            still.row(1) = still.row(1) * noise;
            still.col(1) = still.col(1) * noise;
            const Mat samples = matrix(2 * n, n, type);
            samples.col(1) *= type == KX_32F ? 0x1p-24 : 0x1p-50;
            EXPECT_FALSE(solve(samples, Mat::ones(2 * n, 1, type), x, DECOMP_QR));
            for (const Mat& m : {Mat(units * a.t() * a * units), still}) {
                // Exactly 0 and not merely small, in agreement with the failing solve and the
                // zeros from invert below.
                EXPECT_EQ(determinant(m), 0);
                for (int method : {DECOMP_LU, DECOMP_CHOLESKY, DECOMP_QR}) EXPECT_FALSE(solve(m, ones, x, method));
                x = m.clone();
                EXPECT_EQ(invert(x, x), 0);
                EXPECT_TRUE(same(x, Mat::zeros(n, n, type)));
            }
        }
}

TEST(Decompositions, ResultsInVectorsAndNothing) {
    std::vector<double> x;
    EXPECT_TRUE(solve(Mat_<double>{{2, 0}, {0, 4}}, Mat_<double>{{2}, {8}}, x));
    EXPECT_EQ(x, (std::vector<double>{1, 2}));
    const Mat a = matrix(6, 6, KX_64F);
    std::vector<double> b = {1, 2, 3, 4, 5, 6}, solved;
    EXPECT_TRUE(solve(a, Mat(b), solved));
    EXPECT_TRUE(near(a * Mat(solved), Mat(b), 1e-13));
    Mat none;
    // A system without unknowns counts as solved, but the inverse of nothing still returns 0.
    EXPECT_TRUE(solve(Mat(0, 0, KX_32F), Mat(0, 1, KX_32F), none));
    for (int method : {DECOMP_LU, DECOMP_SVD, DECOMP_EIG}) EXPECT_EQ(invert(Mat(0, 0, KX_32F), none, method), 0);
}

TEST(Decompositions, SingularValues) {
    for (int type : {KX_32F, KX_64F})
        for (Size size : {Size(1, 1), Size(5, 5), Size(3, 8), Size(20, 6), Size(40, 40)})
            for (int flags : {0, +SVD_FULL_VECTORS}) {
                SCOPED_TRACE(testing::Message() << size << " type " << type << " flags " << flags);
                const Mat a = matrix(size.height, size.width, type);
                const SVD svd(a, flags);
                const int n = std::min(size.width, size.height);
                // With full vectors u and vt are square, so the values need a matrix padded with
                // zeros. For 8 rows and 3 columns it is 8 x 3, and without the flag 3 x 3.
                Mat w = Mat::zeros(svd.u.cols, svd.vt.rows, type);
                svd.w.copyTo(w.diag().rowRange(0, n));
                EXPECT_TRUE(near(svd.u * w * svd.vt, a, 10 * tolerance(type)));
                EXPECT_TRUE(near(svd.u.t() * svd.u, Mat::eye(svd.u.cols, svd.u.cols, type), tolerance(type)));
                EXPECT_TRUE(near(svd.vt * svd.vt.t(), Mat::eye(svd.vt.rows, svd.vt.rows, type), tolerance(type)));
                Mat values;
                SVD::compute(a, values);
                // Leaving out the vectors must not change the values, not even by rounding: the
                // limit is 0.
                EXPECT_TRUE(near(values, svd.w, 0));
                for (int i = 1; i < n; i++) EXPECT_LE(norm(svd.w.row(i)), norm(svd.w.row(i - 1)));
            }
    const Mat a = matrix(20, 20, KX_64F), values = SVD(a).w;
    for (double scale : {1e-100, 1e100}) EXPECT_TRUE(near(SVD(a * scale).w / scale, values, 1e-13));
    // What rounding leaves of two columns is nothing beside the first one, also where that is huge.
    const SVD alike(Mat(1000, 3, KX_32F, Scalar(1e20)));
    EXPECT_TRUE(near(alike.u.t() * alike.u, Mat::eye(3, 3, KX_32F), tolerance(KX_32F)));
    // Vectors of zeros are completed, also where the first attempt lies among the others.
    // The last one leaves rows whose squares are hardly numbers.
    const Mat cases[] = {Mat::zeros(3, 3, KX_64F), Mat_<double>{{2, -1, 2}, {2, -1, 2}, {-2, -1, 1}, {2, 0, -1}},
                         Mat_<double>{{-2, -2, -1, 1}, {5, 6, 0, -4}, {5, 6, 0, -4}, {-5, -6, 0, 4}}};
    for (const Mat& m : cases) {
        const SVD svd(m, SVD_FULL_VECTORS);
        // A product equal to the identity shows unit length and right angles at once, and its size
        // that u is complete.
        EXPECT_TRUE(near(svd.u.t() * svd.u, Mat::eye(m.rows, m.rows, KX_64F), 1e-14));
        EXPECT_TRUE(near(svd.vt * svd.vt.t(), Mat::eye(m.cols, m.cols, KX_64F), 1e-14));
    }
}

TEST(Decompositions, SymmetricEigenvalues) {
    for (int type : {KX_32F, KX_64F})
        for (int n : {1, 2, 5, 30})
            for (double unit : {1., 1e-2, 1e-20}) {
                Mat a = matrix(n, n, type), values, vectors, alone;
                a = a + a.t();
                const Mat symmetric = a.clone();
                // The last row is overwritten after symmetric was cloned, so the check below still
                // has the full matrix. With n = 1 nothing lies below the diagonal.
                if (n > 1) a.row(n - 1).colRange(0, n - 1) = Scalar(99);  // what lies below the diagonal doesn't count
                EXPECT_TRUE(eigen(a * unit, values, vectors));
                // Eigenvectors are the rows of vectors, so they are transposed to stand as
                // columns. The eigenvalues grow with unit, the vectors don't.
                EXPECT_TRUE(near(symmetric * vectors.t(), vectors.t() * Mat::diag(values) / unit, 20 * tolerance(type)))
                    << n << " " << unit;
                eigen(a * unit, alone);
                EXPECT_TRUE(same(alone, values));
            }
    Mat values, vectors;
    eigen(Mat_<double>{{1, 0, 0}, {0, 3, 0}, {0, 0, 2}}, values, vectors);
    EXPECT_TRUE(same(values, Mat_<double>{{3}, {2}, {1}}));
    // Sorting the values has to take the vectors along: 3 came from the second axis, 2 from the
    // third and 1 from the first.
    EXPECT_TRUE(same(vectors, Mat_<double>{{0, 1, 0}, {0, 0, 1}, {1, 0, 0}}));
}

// One of them is enough, and soon.
TEST(Decompositions, NotANumber) {
    Mat m = matrix(500, 500, KX_32F), values, vectors;
    // Row 10, column 20 lies above the diagonal, in the half that eigen reads.
    m.at<float>(10, 20) = NAN;
    for (bool symmetric : {false, true}) {
        symmetric ? void(eigen(m, values, vectors)) : SVD::compute(m, values, noArray(), vectors);
        // A NaN differs from itself, so a count of 0 means that all results are NaN and none looks
        // like a number.
        for (const Mat& result : {values, vectors}) EXPECT_EQ(countNonZero(result == result), 0);
    }
}

TEST(Decompositions, EigenvaluesOfAnyMatrix) {
    Mat values, vectors;
    for (int n : {1, 2, 3, 5, 12}) {
        EigenvalueDecomposition all;
        const Mat a = matrix(n, n, KX_64F);
        all.compute(a);
        // The eigenvalues add up to the trace. Complex ones of a real matrix come in conjugate
        // pairs, so their imaginary parts cancel and the real parts suffice.
        EXPECT_NEAR(sum(all.eigenvalues())[0], trace(a)[0], 1e-12);
        eigenNonSymmetric(a + Mat::diag(matrix(n, 1, KX_64F)) * 9, values, vectors);  // with real ones among them
        for (int i = 1; i < n; i++) EXPECT_LE(values.at<double>(i), values.at<double>(i - 1));
    }
    // A triangle shows its eigenvalues.
    const Mat a = Mat_<float>{{1, 2, 3, 4}, {0, 5, 6, 7}, {0, 0, 3, 1}, {0, 0, 0, 2}};
    for (double unit : {1., 0x1p-60}) {
        eigenNonSymmetric(a * unit, values, vectors);
        EXPECT_TRUE(near(values / unit, Mat_<float>{{5}, {3}, {2}, {1}}, 1e-6));
        EXPECT_TRUE(near(a * vectors.t(), vectors.t() * Mat::diag(values) / unit, 1e-5));
    }
    // A quarter turn has the eigenvalues i and -i, and what is returned for them are the real
    // parts, 0.
    eigenNonSymmetric(Mat_<double>{{0, -1}, {1, 0}}, values);
    EXPECT_TRUE(same(values, Mat::zeros(2, 1, KX_64F)));
    // The first shift is zero here, and again after every step.
    eigenNonSymmetric(Mat_<double>{{0, 0, -1}, {0, 0, 1}, {1, -1, 0}}, values);
    EXPECT_TRUE(near(values, Mat::zeros(3, 1, KX_64F), 1e-6));
    eigenNonSymmetric(Mat(3, 3, KX_64F, Scalar(NAN)), values);
    // Steps that wait for small elements would not end with NaN, as comparisons with it are false.
    // This call has to return.
    EXPECT_TRUE(std::isnan(values.at<double>(0)));
}

TEST(Decompositions, Errors) {
    const Mat wide(2, 3, KX_32F, Scalar(1)), square(3, 3, KX_32F, Scalar(1)), bytes(3, 3, KX_8U, Scalar(1));
    const Mat cube({2, 2, 2}, KX_32F, Scalar(1));
    Mat x;
    EXPECT_ERROR(-215, "m == n", invert(wide, x));
    EXPECT_ERROR(-215, "method == DECOMP_LU || method == DECOMP_CHOLESKY", invert(square, x, DECOMP_QR));
    EXPECT_ERROR(-215, "type == KX_32F || type == KX_64F", invert(bytes, x));
    EXPECT_ERROR(-215, "!mat.empty()", determinant(Mat()));
    EXPECT_ERROR(-215, "src.rows == src.cols", eigen(wide, x));
    EXPECT_ERROR(-215, "src.dims <= 2", eigen(cube, x));
    EXPECT_ERROR(-215, "type == KX_32F || type == KX_64F", eigenNonSymmetric(bytes, x));
    EXPECT_ERROR(-215, "type == _src2.type() && (type == KX_32F || type == KX_64F)", solve(square, bytes, x));
    // The transpose has 3 rows and 2 columns, which these methods take only by way of normal
    // equations.
    EXPECT_ERROR(-215, "(method != DECOMP_LU && method != DECOMP_CHOLESKY) || is_normal || src.rows == src.cols",
                 solve(wide.t(), square, x));
    EXPECT_ERROR(-215, "src.rows == rhs.rows", solve(square, wide, x));
    // Two equations for three unknowns are refused even for DECOMP_SVD, although invert takes such
    // a matrix with it.
    EXPECT_ERROR(-5, "The function can not solve under-determined linear systems", solve(wide, wide, x, DECOMP_SVD));
    EXPECT_ERROR(
        -2,
        "> Unsupported method, see #DecompTypes:\n>     'method == DECOMP_LU || method == DECOMP_SVD || method == "
        "DECOMP_EIG || method == DECOMP_CHOLESKY || method == DECOMP_QR'\n> where\n>     'method' is 7\n",
        solve(square, square, x, 7));
}

namespace {

const Mat& square() {
    // Drawn once and used for both sides; two draws could give a matrix that isn't square.
    const int n = number(1, 7);
    return array({n, n}, one(KX_32F, KX_64F));
}

// Arguments that are refused belong to these calls too: the methods for invert include DECOMP_QR,
// and the 3 x 2 system may get DECOMP_LU without normal equations.
const Operation operations[] = {
    CALL(determinant(square())),
    CALL(invert(square(), out(), number(DECOMP_LU, DECOMP_QR))),
    CALL(invert(plane(floats), out(), DECOMP_SVD)),
    CALL(solve(array({3, 3}, KX_32F), array({3, 2}, KX_32F), out(), number(DECOMP_LU, DECOMP_QR + 16))),
    CALL(solve(array({3, 2}, KX_32F), array({3, 2}, KX_32F), out(), number(DECOMP_LU, DECOMP_QR + 16))),
    CALL(eigen(square(), apart(), out())),
    CALL(eigenNonSymmetric(square(), apart(), out())),
    CALL(SVDecomp(plane(floats), apart(), out(), apart(), one(0, +SVD_VALUES_ONLY, +SVD_FULL_VECTORS))),
    CALL(
        SVBackSubst(array({2, 1}, KX_64F), array({2, 2}, KX_64F), array({2, 2}, KX_64F), array({2, 2}, KX_64F), out())),
};
TEST_OPERATIONS(Decompositions, operations)

}  // namespace
