/*
 * Checks that matrix formulas written with operators give the same results as direct array calls
 * or plain arithmetic. Tables hold formulas beside functions that build them and, in some tables,
 * compute them another way; helpers walk a table for several element types and name the formula
 * that fails. A MatExpr can wait uncomputed until it is turned into a Mat, assigned or passed on,
 * so the tests build it first and then choose how to evaluate it. Rounding, saturation, empty
 * operands, views and errors have their own tests.
 */
#include "kestrix2/core/expr.hpp"

#include "test.hpp"

using namespace kx;
using namespace kx::test;

namespace {

const Scalar color(1, 2, 3);

// A formula, and the one operation that computes it.
struct Formula {
    const char* text;
    MatExpr (*build)(const Mat& a, const Mat& b);
    void (*compute)(const Mat& a, const Mat& b, Mat& dst);
};
Formula formula(const char* text, decltype(Formula::build) build, decltype(Formula::compute) compute) {
    return {text, build, compute};
}
// The first argument is both the text and the code of the formula, and what follows is the body
// that fills dst. The lambdas must capture nothing, because they are stored as plain function
// pointers.
#define FORMULA(expression, ...)                                                                                       \
    formula(                                                                                                           \
        #expression, []([[maybe_unused]] const Mat& a, [[maybe_unused]] const Mat& b) { return MatExpr(expression); }, \
        []([[maybe_unused]] const Mat& a, [[maybe_unused]] const Mat& b, Mat& dst) { __VA_ARGS__; })

// Constants are gathered into one call: (3 / a).mul(2 * b, 2) is 3 * 2 * 2 = 12 times b / a, and
// a.mul(b * 0.25, 0.5) / 2 scales by 0.25 * 0.5 / 2 = 0.0625.
const Formula elementWise[] = {
    FORMULA(a + b, add(a, b, dst)),
    FORMULA(a - b, subtract(a, b, dst)),
    FORMULA(-a + b, subtract(b, a, dst)),
    FORMULA(a + 2 * b, scaleAdd(b, 2, a, dst)),
    FORMULA(a * 0.5 + b, scaleAdd(a, 0.5, b, dst)),
    FORMULA(2 * a - b * 3, addWeighted(a, 2, b, -3, 0, dst)),
    FORMULA((a + b + 5) * 0.5, addWeighted(a, 0.5, b, 0.5, 2.5, dst)),
    FORMULA(a * 2 - 250, a.convertTo(dst, -1, 2, -250)),
    FORMULA(a + 5, add(a, Scalar(5), dst)),
    FORMULA(5 - a, subtract(Scalar(5), a, dst)),
    FORMULA(a / 4, a.convertTo(dst, -1, 0.25)),
    FORMULA(12 / (3 / a), a.convertTo(dst, -1, 4)),
    FORMULA(90 / (2 * a), divide(45, a, dst)),
    FORMULA(3 * a / (2 * b), divide(a, b, dst, 1.5)),
    FORMULA((2 / a) / (4 / b), divide(b, a, dst, 0.5)),
    FORMULA((3 / a).mul(2 * b, 2), divide(b, a, dst, 12)),
    FORMULA((a * 3).mul(2 / b), divide(a, b, dst, 6)),
    FORMULA(b / (2 / a), multiply(b, a, dst, 0.5)),
    FORMULA(a.mul(b * 0.25, 0.5) / 2, multiply(a, b, dst, 0.0625)),
    FORMULA((2 * a - b).mul(a - b), addWeighted(a, 2, b, -1, 0, dst); multiply(dst, Mat(a - b), dst)),
    FORMULA(abs(b - a), absdiff(a, b, dst)),
    FORMULA(abs(color - a), absdiff(a, color, dst)),
    FORMULA(abs(a - b + 5), addWeighted(a, 1, b, -1, 5, dst); absdiff(dst, Scalar(), dst)),
    FORMULA(min(a, b), min(a, b, dst)),
    FORMULA(max(100, a), max(a, 100, dst)),
};

const Formula masks[] = {
    FORMULA(a < b, compare(a, b, dst, CMP_LT)),
    FORMULA(100 <= a, compare(a, 100, dst, CMP_GE)),
    FORMULA(a != b, compare(a, b, dst, CMP_NE)),
    FORMULA(~a | (b & Scalar::all(12)), bitwise_and(b, Scalar::all(12), dst); Mat n; bitwise_not(a, n);
            bitwise_or(n, dst, dst)),
    FORMULA(color ^ a, bitwise_xor(a, color, dst)),
};

// Transposing a product swaps its factors: (a.t() * b + a).t() equals b.t() * a + a.t(), hence b
// first, with flags for the first and third operands. An outer factor reaches both terms, so (a *
// b - a.t() * 2) * 0.5 takes 0.5 and -1.
const Formula products[] = {
    FORMULA(a * b, gemm(a, b, 1, noArray(), 0, dst)),
    FORMULA(2 * a.t() * (b.t() * 3), gemm(a, b, 6, noArray(), 0, dst, GEMM_1_T | GEMM_2_T)),
    FORMULA(a* b + a, gemm(a, b, 1, a, 1, dst)),
    FORMULA(2 * b.t() - a * b, gemm(a, b, -1, b, 2, dst, GEMM_3_T)),
    FORMULA((a * b - a.t() * 2) * 0.5, gemm(a, b, 0.5, a, -1, dst, GEMM_3_T)),
    FORMULA((a.t() * b + a).t(), gemm(b, a, 1, a, 1, dst, GEMM_1_T | GEMM_3_T)),
    FORMULA(a.t() * 0.5, (transpose(a, dst), dst.convertTo(dst, -1, 0.5))),
    FORMULA((2 * a.t()).t(), a.convertTo(dst, -1, 2)),
    FORMULA((a * b) * (a * b), gemm(a, b, 1, noArray(), 0, dst); gemm(dst, dst, 1, noArray(), 0, dst)),
};

// Whole numbers, so that the order of a sum makes no difference.
Mat numbers(int rows, int cols, int type, unsigned seed) {
    Mat m;
    // Drawing bytes first limits the values to 0 to 255, which the types used here hold exactly.
    noise({rows, cols}, KX_8UC(KX_MAT_CN(type)), seed).convertTo(m, type);
    return m;
}

// Compares each formula with its direct computation as a whole, cut while still an expression,
// written into a view and written over either operand. Results must be at least 3 by 3 for the
// rectangle below.
template <size_t n>
void check(const Formula (&formulas)[n], const Mat& a, const Mat& b) {
    for (const auto& [text, build, compute] : formulas) {
        SCOPED_TRACE(testing::Message() << text << ", type " << a.type());
        Mat expected;
        compute(a, b, expected);
        const MatExpr e = build(a, b);
        EXPECT_EQ(e.size(), expected.size());
        EXPECT_EQ(e.type(), expected.type());
        EXPECT_TRUE(same(e, expected));
        // Columns 1 and 2 of rows 0 to 2. In a product or transpose this part depends on other
        // places in the operands, so the same cut cannot simply be made in a and b.
        EXPECT_TRUE(same(e(Rect(1, 0, 2, 3)), expected(Rect(1, 0, 2, 3))));
        EXPECT_TRUE(same(e.diag(1), expected.diag(1)));

        // In place of an operand, and into a buffer that fits.
        Mat around = noise({a.rows + 2, a.cols + 2}, expected.type()), view = inner(around);
        const Mat left = around.col(0).clone();
        // The view already has the right size and type, so the result must land in the buffer of
        // around; if view got a new one, inner(around) would still be noise.
        view = build(a, b);
        EXPECT_TRUE(same(inner(around), expected) && same(around.col(0), left));
        Mat x = a.clone(), y = b.clone();
        // Here the destination is also being read. A product or transpose that wrote straight into
        // x would overwrite elements it still needs.
        x = build(x, b);
        y = build(a, y);
        EXPECT_TRUE(same(x, expected) && same(y, expected));
    }
}

}  // namespace

TEST(Expressions, AreOneOperation) {
    for (int type : {KX_8UC1, KX_8UC3, KX_16SC3, KX_32FC3, KX_64FC1}) {
        const Mat a = numbers(5, 7, type, 1), b = numbers(5, 7, type, 2);
        check(elementWise, a, b);
        check(masks, a, b);
    }
    for (int type : {KX_32F, KX_64F, KX_32FC2}) check(products, numbers(4, 4, type, 1), numbers(4, 4, type, 2));
}

// The outcome must be that of double arithmetic cut to the element type a single time. For bytes
// 200 and 100 and a scalar of 250, a + b - s has to be 50; cutting 300 to 255 on the way would
// leave 5.
TEST(Expressions, HoldThePlainValueCutOnce) {
    const struct {
        const char* text;
        // Both pointers come from the same generic lambda text: with Mat and Scalar it builds an
        // expression, with doubles it does the arithmetic, so the two cannot drift apart.
        MatExpr (*build)(Mat a, Mat b, Scalar s);
        double (*plain)(double a, double b, double s);
    } formulas[] = {
#define VALUE(...) []([[maybe_unused]] auto a, [[maybe_unused]] auto b, [[maybe_unused]] auto s) { return __VA_ARGS__; }
#define PLAIN(...) {#__VA_ARGS__, VALUE(__VA_ARGS__), VALUE(__VA_ARGS__)}
        PLAIN(a + s),           PLAIN(s - a),           PLAIN((s - a) * 0.5),
        PLAIN(s - a * 0.5),     PLAIN(a * 2 - s),       PLAIN(-1.4 * (a + s) + s),
        PLAIN(a + b - s),       PLAIN(s + (a - b)),     PLAIN(a + s - (b - s)),
        PLAIN(s - (a + b) / 3), PLAIN(a * 0.7 + b - s), PLAIN((a - 2.5 * b + s) * -3),
        PLAIN(a * 2 - 250),     PLAIN((a + b + 5) / 2), PLAIN(7.5 - (a - b) * 1.4),
#undef PLAIN
#undef VALUE
    };
    for (const int n : {2, 70})  // less than a vector; vectors and a rest
        for (const int cn : {1, 3, 4})
            for (int depth = KX_8U; depth <= KX_64F; depth++) {
                // Repeats the numbers over all channels and cuts them to the depth. The lists
                // below have 11 and 4 numbers, which share no factor, so 44 values in a row hold
                // every pairing.
                const auto row = [=](std::initializer_list<double> numbers) {
                    Mat m(1, n, KX_64FC(cn)), typed;
                    for (int i = 0; i < n * cn; i++) m.ptr<double>()[i] = numbers.begin()[i % numbers.size()];
                    m.convertTo(typed, depth);
                    return typed;
                };
                const Mat a = row({200, 0, 7, 255, -3, 100, 2.5, 40000, -40000, 1, 30}), b = row({100, 2.5, 250, -9});
                // Read back after the cut and with one channel, so that the exact result starts
                // from what the arrays really hold.
                const Mat_<double> x = a.reshape(1), y = b.reshape(1);
                for (const Scalar& s : {Scalar(250, 250, 250), Scalar(127.5, -20, 1000)})
                    for (const auto& [text, build, plain] : formulas) {
                        Mat result = a.clone();
                        result = build(result, b, s);  // in place
                        ASSERT_EQ(result.type(), a.type());
                        const Mat_<double> r = result.reshape(1);
                        for (int i = 0; i < n * cn; i++) {
                            const double exact = plain(x(i), y(i), s[i % cn]);
                            Mat_<double> cut(1, 1, exact);
                            // From here on result is only scratch. Being 1 by 1 it needs a new
                            // buffer, so r keeps the computed row even if it shared the old one.
                            Mat(cut).convertTo(result, depth);
                            result.convertTo(cut, KX_64F);
                            // A value out of range must match the cut one. Otherwise whole-number
                            // types may round a half either way, hence 0.51, and the other types
                            // may lose some precision.
                            ASSERT_TRUE(r(i) == cut(0) || std::abs(r(i) - exact) < (depth <= KX_32S ? 0.51 : 0.05))
                                << text << " of " << x(i) << ", " << y(i) << " and " << s[i % cn] << " is " << r(i)
                                << " instead of " << exact << ", type " << a.type() << ", length " << n;
                        }
                    }
            }
}

TEST(Expressions, AreArguments) {
    const Mat a = numbers(2, 3, KX_32F, 1), b = numbers(2, 4, KX_32F, 2), c = numbers(5, 2, KX_32F, 3);
    for (const MatExpr& e : {a.t() * b, (b.t() * a).t(), a.t() * c.t() * Mat::eye(5, 5, KX_32F)})
        EXPECT_EQ(norm(e, Mat(e)), 0);
    EXPECT_TRUE(same(a.t() * b, Mat(a.t()) * b));
    EXPECT_TRUE(same(Mat_<double>{{1, 2}, {3, 4}} * Mat_<double>{{5}, {6}}, Mat_<double>{{17}, {39}}));
    EXPECT_EQ(countNonZero(a > -1), 6);
    Mat_<double> sum;
    add(a, a * 2, sum);
    EXPECT_TRUE(same(sum, Mat_<double>(a * 3)));
    Mat marked(2, 3, KX_32F, 0);
    copyTo(a * 2, marked, a > 100);
    EXPECT_TRUE(same(marked, (a * 2).mul(Mat_<float>((a > 100) / 255))));
}

TEST(Expressions, HaveAnyNumberOfChannelsAndShape) {
    const Mat_<float> flat{{-1, 2, -3, 4, -5}}, wide{{1, 0, 0}, {0, 2, 0}};
    const Mat a = flat.reshape(5);
    EXPECT_TRUE(same(Mat(-a).reshape(1), Mat_<float>{{1, -2, 3, -4, 5}}));
    EXPECT_TRUE(same(Mat(abs(a)).reshape(1), Mat_<float>{{1, 2, 3, 4, 5}}));
    EXPECT_TRUE(same(Mat(a * 1).reshape(1), flat));
    EXPECT_THROW(Mat(Mat(1, 1, KX_8UC(5), 1.) * 2 + Scalar::all(3)), Exception) << "a color has four values";
    // The pseudo-inverse of the 2 by 3 array divides by 1 and 2: 3 / 1 = 3, 8 / 2 = 4, and the
    // column of zeros gives 0.
    EXPECT_LT(norm(wide.inv(DECOMP_SVD) * Mat_<float>{{3}, {8}}, Mat_<float>{{3}, {4}, {0}}), 1e-5);
    // Larger than a block of what is computed at once.
    const Mat b = noise({3, 9001}, KX_8UC3, 1), c = noise({3, 9001}, KX_8UC3, 2);
    const MatExpr difference = b - c + color;
    // Parts are 101 wide and start 100 apart, so neighbours share a column and the last, from
    // 8900, ends at the full width of 9001. A part begun in mid-row must still agree with the
    // whole.
    for (int x = 0; x < 9000; x += 100) {
        const Range part(x, x + 101);
        ASSERT_TRUE(same(Mat(difference).colRange(part), difference(Range::all(), part))) << x;
    }
}

// Neither side is cut by itself: not at 255 when it is made larger, nor the smaller one at 0.
TEST(Expressions, GiveTheDistanceOfBytes) {
    const Mat a = Mat_<uchar>{{200, 250, 10, 101}}, b = Mat_<uchar>{{250, 200, 100, 103}};
    // (10 - 100) * 3 is -270, and its distance 270 is cut to 255 only at the end, while (200 -
    // 250) * 3 gives 150 and not 0.
    EXPECT_TRUE(same(Mat(abs((a - b) * 3)), Mat_<uchar>{{150, 150, 255, 6}}));
    EXPECT_TRUE(same(Mat(abs(a * 2 - b)), Mat_<uchar>{{150, 255, 80, 99}}));
    EXPECT_TRUE(same(Mat(abs(a / 2 - 100)), Mat_<uchar>{{0, 25, 95, 50}}));
    EXPECT_TRUE(same(Mat(abs(a * -1)), a));
}

TEST(Expressions, OfTheSameArraySaturateOnce) {
    const Mat a(1, 1, KX_8U, 200);
    EXPECT_EQ(Mat(a * 2 - 250).at<uchar>(0), 150);
    // One array that is scaled or shifted is computed in the destination's type, whether f is
    // constructed or known, which already has a buffer, is assigned. A sum of two arrays is cut to
    // their own type first.
    Mat_<float> f = a + 100, known(1, 1);
    known = a + 100;
    EXPECT_EQ(f(0), 300) << "computed in the type asked for";
    EXPECT_EQ(known(0), 300);
    EXPECT_EQ((Mat_<double>(a / 400)(0)), 0.5);
    EXPECT_EQ((Mat_<float>(a + a)(0)), 255) << "a sum of bytes is one";
    const Mat color(1, 1, KX_8UC3, Scalar(200, 100, 1));
    EXPECT_EQ(Mat_<Vec3f>(color + Scalar(100, 1, 2))(0), Vec3f(300, 101, 3));
    EXPECT_EQ(Mat_<Vec3f>(color * 0.5 - Scalar(1, 60, 1))(0), Vec3f(99, -10, -0.5));
}

namespace {

// A formula with a factor.
struct Multiple {
    const char* text;
    MatExpr (*build)(const Mat& a, const Mat& b, const Mat& c, double k);
};
Multiple multiple(const char* text, decltype(Multiple::build) build) { return {text, build}; }
#define MULTIPLE(...)                                                                       \
    multiple(#__VA_ARGS__, []([[maybe_unused]] const Mat& a, [[maybe_unused]] const Mat& b, \
                              [[maybe_unused]] const Mat& c, double k) { return MatExpr(__VA_ARGS__); })

// clang-format off
const Multiple multiples[] = {
    MULTIPLE(a * k), MULTIPLE(a * k + 20), MULTIPLE(20 - a * k), MULTIPLE((a + 20) * k), MULTIPLE(-(a * k) + 20),
    MULTIPLE(a * k + color), MULTIPLE(a * 2 * k - 20), MULTIPLE(a * k + b), MULTIPLE(b - a * k + 20),
    MULTIPLE(a * k + b + color), MULTIPLE((a - b) * k + 20), MULTIPLE((a * 2 + b * k) - c), MULTIPLE(c - (a * k + b)),
    MULTIPLE((a + b * k).mul(c)), MULTIPLE(c / (a + b * k)), MULTIPLE((a * 2 + b * k).t()), MULTIPLE(abs(a * k)),
    MULTIPLE(abs(a * k - 20)), MULTIPLE(abs(20 - a * k)), MULTIPLE(abs(a * k + color)), MULTIPLE(max(a, b) * k + 20),
    MULTIPLE((a & b) * k - 5), MULTIPLE((a > b) * k + 20), MULTIPLE(a.mul(b, k) + 20), MULTIPLE((a * k + 5).mul(b)),
    MULTIPLE(a * k / b + 20), MULTIPLE(k / a + 20), MULTIPLE((k / a).mul(b)), MULTIPLE(2 / (a * k + 1)),
    MULTIPLE(12 / (12 / (a * k + 1)) + 20), MULTIPLE((a * k).t() + 20), MULTIPLE((a.t() * k).t() + 20),
    MULTIPLE((a * k).t().t() + 20), MULTIPLE((a * k).row(1) + 20), MULTIPLE((a * k + 20).diag()),
    MULTIPLE((a * k + 20) > 50),
};
const Multiple multiplesOfProducts[] = {
    MULTIPLE(a * b * k), MULTIPLE(a * (b * k) + c), MULTIPLE(a * b + c * k), MULTIPLE(c * k - a * b),
    MULTIPLE(a * b + c.t() * k), MULTIPLE((a * b + c * k) * a), MULTIPLE((a * b - c * k).t() + a),
    MULTIPLE(a.inv() * (b * k)), MULTIPLE(abs(a * b * k - 20)),
};
// clang-format on

template <size_t n>
void checkFactors(const Multiple (&formulas)[n], int type) {
    const Mat a = numbers(4, 4, type, 1), b = numbers(4, 4, type, 2), c = numbers(4, 4, type, 3);
    for (const auto& [text, build] : formulas)
        for (const double k : {1, 0, -1}) {
            // A factor of 1, 0 or -1 may take a shortcut that 1.0000001, 1e-10 or -1.0000001
            // cannot, and both must agree. Zero needs a neighbour of its own, as multiplying it
            // would leave it 0.
            const Mat exact = build(a, b, c, k), nearby = build(a, b, c, k == 0 ? 1e-10 : k * 1.0000001);
            // Whole-number types may round to neighbouring values. For the others the limit grows
            // with the largest magnitude, and the added 1 keeps it above 0 when the result is all
            // zeros.
            const double tolerance = exact.depth() <= KX_32S ? 1 : 1e-4 * (1 + norm(exact, NORM_INF));
            EXPECT_LE(norm(exact, nearby, NORM_INF), tolerance) << text << ", factor " << k << ", type " << type << "\n"
                                                                << exact << "\n"
                                                                << nearby;
        }
}

}  // namespace

TEST(Expressions, TreatAllFactorsAlike) {
    for (int type : {KX_8UC1, KX_8UC3, KX_16SC3, KX_32FC3, KX_64FC1}) checkFactors(multiples, type);
    for (int type : {KX_32F, KX_64F}) checkFactors(multiplesOfProducts, type);
}

// An empty operand has to be refused even where its share would vanish, as in a - none * 0 or ((a
// - none) * 0).t().
TEST(Expressions, RefuseAnEmptyArrayBesideAnother) {
    const Mat a = numbers(3, 3, KX_32F, 1), none, noRows(0, 3, KX_32F);
    MatExpr (*const formulas[])(const Mat& a, const Mat& none) = {
#define CASE(...) [](const Mat& a, const Mat& none) { return MatExpr(__VA_ARGS__); }
        CASE(a + none),           CASE(a - none),
        CASE(none - a),           CASE(a / none),
        CASE(a & none),           CASE(a != none),
        CASE(none + a * 2),       CASE(a * 0.1 + none * 0.9),
        CASE(a - none * 0),       CASE(a * a + none),
        CASE(none.t() - a * a),   CASE(abs(a - none)),
        CASE((a - none).mul(a)),  CASE((a - none).t()),
        CASE((a + none).row(0)),  CASE(((a - none) * 0).t()),
        CASE((a / none) * 2 + 5), CASE((a - none + 5) / 0.),
#undef CASE
    };
    for (const auto& formula : formulas) {
        // The position in the table names the failing case. It needs formula to be a reference, as
        // a copy would lie outside the array.
        const int i = static_cast<int>(&formula - formulas);
        EXPECT_THROW(Mat(formula(a, none)), Exception) << i;
        EXPECT_THROW(Mat(formula(a, noRows)), Exception) << i;
    }
    for (const MatExpr& e : {noRows + noRows, noRows * 2, 5 - noRows * 2, noRows / noRows, -noRows + color})
        EXPECT_TRUE(same(e, noRows));
    EXPECT_TRUE(same(noRows > 2, Mat(0, 3, KX_8U)));
    EXPECT_EQ(Mat(Mat(std::vector<Point2f>()) * 2).type(), KX_32FC2);
}

TEST(Expressions, MakeConstantArrays) {
    const int sizes[] = {2, 3, 4};
    const struct {
        MatExpr e;
        Mat expected;
    } cases[] = {
        {Mat::zeros(3, 4, KX_16S) * 7, Mat(3, 4, KX_16S, 0)},
        {Mat::ones(Size(4, 3), KX_8UC3) * 5, Mat(3, 4, KX_8UC3, Scalar(5))},
        {Mat::ones(3, sizes, KX_32F) / 2, Mat(3, sizes, KX_32F, 0.5)},
        {5 * Mat_<int>::eye(2, 3), Mat_<int>{{5, 0, 0}, {0, 5, 0}}},
        {Mat::eye(2, 2, KX_32F) + Mat_<float>{{1, 2}, {3, 4}}, Mat_<float>{{2, 2}, {3, 5}}},
        {Mat::zeros(0, 3, KX_8U), Mat(0, 3, KX_8U)},
    };
    for (const auto& [e, expected] : cases) {
        EXPECT_EQ(e.size(), expected.size());
        Mat m(expected.dims, expected.size.p, expected.type(), 9);
        // The array already fits the result, so the assignment must fill this buffer and not
        // replace it.
        const uchar* const buffer = m.data;
        m = e;
        EXPECT_TRUE(same(m, expected));
        EXPECT_EQ(m.data, buffer);
    }
    EXPECT_ERROR(-2, "Invalid matrix initializer type", Mat(MatExpr(cases[0].e.op, 'I', Mat(3, sizes, KX_8U))));
}

TEST(Expressions, AssignIntoViews) {
    const Mat a = numbers(4, 4, KX_32F, 1), b = numbers(4, 4, KX_32F, 2);
    // The view's header is copied into assign but shares its data, so each operator has to write
    // through to around. Expected values are computed from a and b, which stay untouched.
    const auto check = [&](auto assign, const Mat& expected) {
        Mat around = noise({6, 6}, KX_32F);
        a.copyTo(inner(around));
        assign(inner(around));
        EXPECT_TRUE(same(inner(around), expected)) << around << expected;
    };
    check([&](Mat m) { m += b; }, a + b);
    check([&](Mat m) { m += 5; }, a + 5);
    check([&](Mat m) { m -= 2 * b; }, a - 2 * b);
    check([&](Mat m) { m *= b; }, a * b);
    check([&](Mat m) { m *= 2 * b.t(); }, a * 2 * b.t());
    check([&](Mat m) { m /= 2; }, a / 2);
    check([&](Mat m) { m /= b + 1; }, a / Mat(b + 1));
    check([&](Mat m) { m &= b; }, a & b);
    check([&](Mat m) { m |= ~b; }, a | ~b);
    check([&](Mat m) { m ^= Scalar(3); }, a ^ Scalar(3));
    Mat firstRow = a.clone();
    b.row(2).copyTo(firstRow.row(0));
    // The * 1 makes the right side an expression, and assigning it to the temporary row header has
    // to change the data of m.
    check([&](Mat m) { m.row(0) = b.row(2) * 1; }, firstRow);
}

TEST(Expressions, AreCheckedWhenComputed) {
    const Mat a(3, 3, KX_8U, 1), b(2, 3, KX_8U, 1);
    // The row counts differ, yet building sum does not throw; nothing has no operation at all.
    const MatExpr sum = a + b, nothing;
    Mat m = a;
    EXPECT_THROW(m = sum, Exception);
    EXPECT_EQ(nothing.size(), Size());
    EXPECT_EQ(nothing.type(), -1);
    EXPECT_ERROR(-215, "e.op != nullptr", m = nothing);
    EXPECT_ERROR(-215, "e.op != nullptr", nothing + a);
    EXPECT_ERROR(-215, "e.op != nullptr", add(nothing, 1, m));
    EXPECT_ERROR(-2, "Unknown operation", m = MatExpr((a & a).op, '?', a));
    EXPECT_ERROR(-215, "KX_MAT_CN(_type) == e.a.channels()", MatExpr(a).op->assign(MatExpr(a), m, KX_8UC3));
    EXPECT_TRUE(same(m, a));
}
