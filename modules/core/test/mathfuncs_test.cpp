/*
 * Tests the elementwise functions, checkRange with patchNaNs, and the polynomial solvers. One
 * table of cases, each with a runner and a reference formula, drives four tests: accuracy, narrow
 * views, overlapping memory and exact bits. The helpers fill the inputs, read any channel value as
 * a double and condense results into a digest. Fixed tables cover limits, refused arrays, ranges
 * and roots.
 */
#include "kestrix2/core/mathfuncs.hpp"

#include <cmath>

#include "test.hpp"

using namespace kx;
using namespace kx::test;

namespace {

constexpr float Inf = INFINITY, NaN = NAN;

// A function of one or two arrays, and what it should give for one element.
struct MathCase {
    const char* name;
    // The outputs may be the very arrays a and b, as the tests in place do. Functions of one array
    // ignore b.
    void (*run)(const Mat& a, const Mat& b, Mat* out);
    int outputs;
    double (*expected)(double a, double b, int output);
    double lo, hi;       // range of the inputs
    double error[2];     // allowed for 32F and 64F, of results above 1 relative to them
    uint64_t digest[2];  // of the results for any bits at all
};

// Brings atan2 from -180..180 into 0..360: -45 becomes 315. The first argument is the one along
// the x axis.
double degrees(double x, double y) {
    const double a = std::atan2(y, x) * 180 / M_PI;
    return a < 0 ? a + 360 : a;
}

// The ranges stay where the reference formula is defined, such as values above 0 for log and below
// 0 for the power -5. An allowed error of 0 demands the reference's own bits. polarToCart is run
// in radians, phase and cartToPolar in degrees.
const MathCase mathCases[] = {
    {"exp",
     [](const Mat& a, const Mat&, Mat* out) { exp(a, out[0]); },
     1,
     [](double a, double, int) { return std::exp(a); },
     -20,
     20,
     {8e-6, 1e-13},
     {0x822d35c575de0f7c, 0x5d19402aaf5e3f86}},
    {"log",
     [](const Mat& a, const Mat&, Mat* out) { log(a, out[0]); },
     1,
     [](double a, double, int) { return std::log(a); },
     1e-3,
     99,
     {5e-7, 1e-15},
     {0x99abc0d00510f369, 0xbd9d3a281d80095b}},
    {"sqrt",
     [](const Mat& a, const Mat&, Mat* out) { sqrt(a, out[0]); },
     1,
     [](double a, double, int) { return std::sqrt(a); },
     0,
     99,
     {1e-7, 0},
     {0xdee32c4e44106417, 0x6fee1bde5c17af3b}},
    {"pow -0.5",
     [](const Mat& a, const Mat&, Mat* out) { pow(a, -0.5, out[0]); },
     1,
     [](double a, double, int) { return 1 / std::sqrt(a); },
     1,
     99,
     {1e-7, 0},
     {0xf2f35d6203bd2934, 0x1c0aaba87a05f310}},
    {"pow 1.7",
     [](const Mat& a, const Mat&, Mat* out) { pow(a, 1.7, out[0]); },
     1,
     [](double a, double, int) { return std::pow(a, 1.7); },
     0,
     99,
     {1e-5, 1e-13},
     {0xcffdc26fa4ce6a58, 0x37d3d4a9128607aa}},
    {"pow -5",
     [](const Mat& a, const Mat&, Mat* out) { pow(a, -5, out[0]); },
     1,
     [](double a, double, int) { return std::pow(a, -5); },
     -9,
     -0.5,
     {1e-6, 1e-14},
     {0x3aeb9b1430850c7c, 0x1c3981593e78a808}},
    {"magnitude",
     [](const Mat& a, const Mat& b, Mat* out) { magnitude(a, b, out[0]); },
     1,
     [](double a, double b, int) { return std::hypot(a, b); },
     -9,
     9,
     {1e-6, 1e-15},
     {0x2c85376dc3b7cb4c, 0x12492fee394a7db8}},
    {"phase",
     [](const Mat& a, const Mat& b, Mat* out) { phase(a, b, out[0], true); },
     1,
     [](double a, double b, int) { return degrees(a, b); },
     -9,
     9,
     {0.01, 0.01},
     {0x1e195fd17fbb4a6f, 0xb5e76014c551e65e}},
    {"cartToPolar",
     [](const Mat& a, const Mat& b, Mat* out) { cartToPolar(a, b, out[0], out[1], true); },
     2,
     [](double a, double b, int k) { return k ? degrees(a, b) : std::hypot(a, b); },
     -9,
     9,
     {0.01, 0.01},
     {0xd3ad319dc26d3925, 0xb4c9dfb0d8323caf}},
    {"polarToCart",
     [](const Mat& a, const Mat& b, Mat* out) { polarToCart(a, b, out[0], out[1]); },
     2,
     [](double a, double b, int k) { return a * (k ? std::sin(b) : std::cos(b)); },
     -5,
     5,
     {1e-5, 1e-5},
     {0xd07f526073fe8440, 0x9ce6c94557d03f90}},
};

// Spreads n evenly spaced values from lo to just below hi in shuffled order, so that neighbours
// differ widely. As 7919 is prime, each value occurs once unless n is a multiple of it. With n =
// 9, lo = -20 and hi = 20, index 1 gives remainder 8 and so 15.56. Another seed shifts the order,
// which keeps the second input different from the first.
Mat ramp(const std::vector<int>& sizes, int type, double lo, double hi, int seed) {
    Mat m(sizes, type);
    const size_t n = m.total() * m.channels();
    // Counting on from the first pointer works because a newly allocated array has no gaps between
    // its rows.
    for (size_t i = 0; i < n; i++) {
        const double v = lo + (hi - lo) * ((i * 7919 + seed) % n) / n;
        if (m.depth() == KX_32F)
            m.ptr<float>()[i] = static_cast<float>(v);
        else
            m.ptr<double>()[i] = v;
    }
    return m;
}

double number(const Mat& m, size_t i) {  // channel values counted through
    // With 3 channels, i = 7 is channel 1 of element 2. Only 32F and 64F are understood, so other
    // depths must be converted first.
    const uchar* e = element(m, i / m.channels()) + i % m.channels() * m.elemSize1();
    return m.depth() == KX_32F ? *reinterpret_cast<const float*>(e) : *reinterpret_cast<const double*>(e);
}

// The order of the values matters, and h carries the digest of earlier arrays on. Floats become
// doubles without loss, so each differing bit counts, even the sign of a zero.
uint64_t digest(const Mat& m, uint64_t h) {
    for (size_t i = 0; i < m.total() * m.channels(); i++) {
        const double v = number(m, i);
        uint64_t bits = 1;  // the bits of a NaN are the processor's own
        if (v == v) std::memcpy(&bits, &v, sizeof bits);
        h = (h ^ bits) * 0x100000001b3;
        // A product carries changes only towards higher bits; this brings them back down to the
        // lower half.
        h ^= h >> 32;
    }
    return h;
}

}  // namespace

TEST(MathFuncs, ComputeEveryElementAlsoInPlace) {
    const std::vector<int> shapes[] = {{3, 3}, {5, 13}, {700, 4}, {30, 40}, {4, 5, 9}};
    for (const MathCase& f : mathCases)
        for (int type : {KX_32FC1, KX_32FC3, KX_64FC1, KX_64FC(5)})
            for (const auto& sizes : shapes) {
                SCOPED_TRACE(testing::Message()
                             << f.name << ", type " << type << ", " << testing::PrintToString(sizes));
                const Mat a = inner(ramp(sizes, type, f.lo, f.hi, 0)), b = inner(ramp(sizes, type, f.lo, f.hi, 77));
                // Three arrangements of memory: new outputs, outputs over their own inputs, and
                // outputs over the other input. In the crossed one the first output overwrites b
                // while a function of two outputs may still need it.
                Mat fresh[2], same[] = {a.clone(), b.clone()}, crossed[] = {b.clone(), a.clone()};
                f.run(a, b, fresh);
                f.run(same[0], same[1], same);
                f.run(crossed[1], crossed[0], crossed);
                for (int k = 0; k < f.outputs; k++)
                    for (size_t i = 0; i < a.total() * a.channels(); i++) {
                        const double expected = f.expected(number(a, i), number(b, i), k);
                        // The bound is absolute up to 1 and relative above: exp(20) is about
                        // 4.9e8, so as a float it may be off by some 3900.
                        const double error = f.error[a.depth() == KX_64F] * std::max(1., std::abs(expected));
                        ASSERT_NEAR(expected, number(fresh[k], i), error) << "value " << i << " of output " << k;
                        ASSERT_NEAR(expected, number(same[k], i), error) << "value " << i << " of output " << k;
                        ASSERT_NEAR(expected, number(crossed[k], i), error) << "value " << i << " of output " << k;
                    }
            }
}

// Some last digits depend on how many values are computed together, so short rows must not be taken for long ones.
TEST(MathFuncs, NarrowViewsGiveWhatTheirRowsDo) {
    for (const MathCase& f : mathCases)
        for (int type : {KX_32FC1, KX_64FC1})
            for (int width : {1, 3, 5, 9, 17}) {
                // A view of 60 columns can't be treated as one long row. Each of its rows computed
                // alone must agree with the whole, to the last digit.
                const Mat a = ramp({40, 60}, type, f.lo, f.hi, 0).colRange(7, 7 + width),
                          b = ramp({40, 60}, type, f.lo, f.hi, 77).colRange(7, 7 + width);
                Mat together[2], alone[2];
                f.run(a, b, together);
                for (int y = 0; y < a.rows; y++) {
                    f.run(a.row(y), b.row(y), alone);
                    for (int k = 0; k < f.outputs; k++)
                        ASSERT_TRUE(same(together[k].row(y), alone[k]))
                            << f.name << ", type " << type << ", width " << width << ", row " << y;
                }
            }
}

TEST(MathFuncs, OverlappingViews) {
    for (const MathCase& f : mathCases) {
        // The copy is taken before the run, since the output lies one column further on in the
        // same memory and overwrites the source.
        const Mat m = ramp({9, 50}, KX_32F, f.lo, f.hi, 0), from = m.colRange(0, 45), copy = from.clone();
        Mat expected[2], out[2];
        // Only the last output goes over the sources; a first of two gets an array of its own.
        out[f.outputs - 1] = m.colRange(1, 46);
        f.run(copy, copy, expected);
        f.run(from, from, out);
        EXPECT_TRUE(same(out[f.outputs - 1], expected[f.outputs - 1])) << f.name;
    }
}

// For any bits as inputs. Some last digits depend on the place in a row and on work in place, so both count.
TEST(MathFuncs, GiveTheSameBitsOnEveryProcessor) {
    for (const MathCase& f : mathCases)
        for (int depth : {KX_32F, KX_64F}) {
            // Noise is taken as raw bits, so infinities, NaNs and denormal numbers may be among
            // the inputs.
            const Mat a = noise({3, 1999}, depth, 1), b = noise({3, 1999}, depth, 2);
            Mat fresh[2], same[] = {a.clone(), b.clone()};
            f.run(a, b, fresh);
            f.run(same[0], same[1], same);
            uint64_t h = 0;
            // For each output the new array is digested first and the one in place second; the
            // stored digests depend on that order.
            for (int k = 0; k < f.outputs; k++) h = digest(same[k], digest(fresh[k], h));
            // On a mismatch the digest just found is printed in hexadecimal, as the table has it.
            EXPECT_EQ(f.digest[depth == KX_64F], h) << f.name << ", depth " << depth << std::hex << ", now 0x" << h;
        }
}

TEST(MathFuncs, GiveTheKnownValues) {
    // Works in place on an array of one element, rounded to the depth asked for.
    const auto of = [](void (*f)(InputArray, OutputArray), double v, int depth = KX_32F) {
        Mat m(1, 1, depth, Scalar(v));
        f(m, m);
        return number(m, 0);
    };
    EXPECT_EQ(1, of(exp, 0));
    EXPECT_EQ(1, of(exp, 0, KX_64F));
    // exp(-88) is about 6e-39, below the smallest normal float, and counts as 0. At 89 the result
    // is beyond the largest float. The doubles below have the same two edges near -709.5 and 710.
    EXPECT_EQ(0, of(exp, -88));
    EXPECT_EQ(Inf, of(exp, 89));
    EXPECT_EQ(0, of(exp, -709.5, KX_64F));
    EXPECT_EQ(Inf, of(exp, 710, KX_64F));
    EXPECT_TRUE(std::isnan(of(exp, NaN)));
    EXPECT_EQ(0, of(log, 1));
    // The logarithm of 0 is a finite number here, not minus infinity, and the sign of the argument
    // is ignored.
    EXPECT_EQ(-88.029694f, of(log, 0));
    EXPECT_EQ(-709.0895657128241, of(log, 0, KX_64F));
    EXPECT_EQ(of(log, 3), of(log, -3));

    // Each row is y, x and the angle in degrees. The function approximates, so 45 comes out as
    // 44.990456, and the other quadrants mirror that same error. A tiny negative y rounds up to
    // 360 instead of falling back to 0.
    const float angles[][3] = {
        {0, 0, 0},         {-0.f, -0.f, 0},    {0, -1, 180},        {-1, 0, 270},         {1, 0, 90},
        {-1e-10f, 1, 360}, {1, 1, 44.990456f}, {1, -1, 135.00955f}, {-1, -1, 224.99045f}, {Inf, 1, 90}};
    for (const auto& [y, x, angle] : angles) EXPECT_EQ(angle, fastAtan2(y, x)) << y << ", " << x;
    // The squares of the outer lengths vanish or overflow, which must not reach the angle. The
    // point (length, -length) lies at 315 degrees, and the origin has angle 0.
    for (double length : {1e-300, 1e-42, 1e-17, 1e-9, 1e30, 1e39, 1e308}) {  // which must not change the angle
        const Mat x = Mat_<double>{{1, length, 0}}, y = Mat_<double>{{1, -length, 0}};
        Mat polar, angle;
        phase(x, y, angle, true);
        EXPECT_NEAR(angle.at<double>(1), 315, 0.01) << length;
        EXPECT_EQ(angle.at<double>(2), 0);
        // Such lengths would turn into 0 or infinity as floats, so only the others are tried in
        // 32F.
        if (length < 1e-45 || length > 1e38) continue;  // no float
        cartToPolar(Mat_<float>(x), Mat_<float>(y), polar, angle, true);
        EXPECT_NEAR(angle.at<float>(1), 315, 0.01) << length;
    }

    // Roots must be exact for negative, infinite and denormal input: 2 to the power -144 gives 2
    // to the power -48.
    const float roots[][2] = {{8, 2},          {27, 3}, {-27, -3},    {1000, 10},
                              {2, 1.2599211f}, {0, 0},  {-Inf, -Inf}, {0x1p-144f, 0x1p-48f}};
    for (const auto& [v, root] : roots) EXPECT_EQ(root, cubeRoot(v));
    EXPECT_TRUE(std::isnan(cubeRoot(NaN)));

    // Rows hold angle, cosine and sine. The sine of 180 degrees isn't quite 0, because pi itself
    // is rounded. The last angle is a million full turns.
    const float turns[][3] = {
        {0, 1, 0}, {90, 0, 1}, {360, 1, 0}, {180, -1, 1.2246e-16f}, {45, 0.70710677f, 0.70710677f}, {360e6f, 1, 0}};
    for (const auto& [angle, cosine, sine] : turns) {
        Mat a(1, 1, KX_32F, Scalar(angle)), x, y;
        polarToCart(noArray(), a, x, y, true);
        EXPECT_EQ(cosine, x.at<float>(0)) << angle;
        EXPECT_EQ(sine, y.at<float>(0)) << angle;
    }
    Mat emptied(1, 1, KX_64F);
    emptied.resize(0);  // keeps its memory
    // A billion turns must drop out and leave 90 or -45 degrees. In radians the neighbouring
    // doubles at this size are about 1e-6 apart, which the tolerance of 1e-5 allows for.
    const double far[][3] = {{360e9 + 90, 0, 1}, {-360e9 - 45, 0.70710678, -0.70710678}};
    for (const auto& [angle, cosine, sine] : far)
        for (const bool inDegrees : {true, false}) {
            Mat a(1, 1, KX_64F, Scalar(inDegrees ? angle : angle / 180 * 3.141592653589793)), x;
            // The magnitude has a pointer but no elements and must count as absent, which means 1.
            // The sine is written over the angle.
            polarToCart(emptied, a, x, a, inDegrees);
            EXPECT_NEAR(cosine, x.at<double>(0), 1e-5) << angle;
            EXPECT_NEAR(sine, a.at<double>(0), 1e-5) << angle;
        }
}

// Results that don't fit 8 or 16 bits stop at the limit of the type: 7 cubed is 343 and gives 255.
// In 32S they wrap: -65537 cubed leaves -196609 in the low 32 bits. For negative powers halves go
// away from zero, so 2 to the -1 is 1 and -2 to the -1 is -1, while a division by 0 gives the
// largest value.
TEST(MathFuncs, PowersSaturateAndKeepTheirLimits) {
    const struct {
        int depth;
        double v, p, expected;
    } cases[] = {
        {KX_8U, 7, 3, 255},
        {KX_8U, 3, 5, 243},
        {KX_8U, 0, -1, 255},
        {KX_8U, 2, -1, 1},
        {KX_8U, 3, -1, 0},
        {KX_8S, 127, 5, 127},
        {KX_8S, -128, 3, -128},
        {KX_8S, -1, -3, -1},
        {KX_16U, 256, 4, 65535},
        {KX_16S, 300, 4, 32767},
        {KX_16S, -31, 3, -29791},
        {KX_16S, -1, -2, 1},
        {KX_16S, -2, -1, -1},
        {KX_16S, 2, -2, 0},
        {KX_32S, 3, 19, 1162261467},
        {KX_32S, -65537, 3, -196609},
        {KX_32S, 0, -7, 2147483647},
        {KX_64F, 2, -1023, 0x1p-1023},
        {KX_32F, -1, -2147483648., 1},
        {KX_32F, 0, 0.1, 0},
        {KX_32F, 0, -1.5, Inf},
        {KX_64F, -0., 1.5, 0},
        {KX_32F, Inf, 0.3, Inf},
        {KX_64F, Inf, -0.3, 0},
        {KX_32F, -4, 2.5, NaN},
        {KX_64F, NaN, 0.3, NaN},
        {KX_32F, -4, 0.5, NaN},
        {KX_64F, 0, -0.5, Inf},
        {KX_16S, -9, 0, 1},
        {KX_16S, -9, 1, -9},
        {KX_16S, -9, 2, 81},
        {KX_32F, 2, 1e10, Inf},
    };
    for (const auto& c : cases) {
        // Five channels in nine elements make the 45 values compared below.
        Mat m(3, 3, KX_MAKETYPE(c.depth, 5)), r;
        m.setTo(c.v);
        pow(m, c.p, m);
        // The helper that reads values knows only floats and doubles.
        m.convertTo(r, KX_64F);
        // NaN equals nothing, itself included, so an expected NaN needs its own test.
        for (size_t i = 0; i < 45; i++)
            EXPECT_TRUE(c.expected == number(r, i) || (std::isnan(c.expected) && std::isnan(number(r, i))))
                << c.v << "^" << c.p << " in depth " << c.depth << " gives " << number(r, i);
    }
}

TEST(MathFuncs, RefuseOtherArrays) {
    const Mat bytes(2, 2, KX_8U, Scalar(1)), halves(2, 2, KX_16FC1), single(2, 2, KX_32F, Scalar(1)),
        wide(2, 3, KX_32F, Scalar(1));
    Mat dst, other;
    const char *depth = "depth == KX_32F || depth == KX_64F",
               *pair = "src1.size() == src2.size() && type == src2.type() && (depth == KX_32F || depth == KX_64F)";
    EXPECT_ERROR(-215, depth, exp(bytes, dst));
    EXPECT_ERROR(-215, depth, log(halves, dst));
    EXPECT_ERROR(-215, depth, sqrt(bytes, dst));
    EXPECT_ERROR(-215, "func != 0", pow(halves, 3, dst));
    EXPECT_ERROR(-215, pair, magnitude(single, wide, dst));
    EXPECT_ERROR(-215, pair, phase(halves, halves, dst));
    EXPECT_ERROR(-215, "X.size == Y.size && type == Y.type() && (depth == KX_32F || depth == KX_64F)",
                 cartToPolar(single, bytes, dst, other));
    EXPECT_ERROR(-215, "(depth == KX_32F || depth == KX_64F) && (src1.empty() || src1.type() == type)",
                 polarToCart(bytes, single, dst, other));
    EXPECT_ERROR(-215, "Mag.empty() || Angle.size == Mag.size", polarToCart(single, wide, dst, other));
    // Each call was refused before it allocated its output.
    EXPECT_TRUE(dst.empty());
}

// The lower limit belongs to the range and the upper doesn't: 255 is outside -1 to 255. For
// integers a broken limit is widened, so -4.5 lets -5 pass, and 2.5 to 2.5 lets 2 pass. NaN is
// outside any range, and so is infinity even with the widest limits.
TEST(CheckRange, FindsTheFirstValueOutside) {
    const double most = DBL_MAX;
    const struct {
        int depth;
        double usual, odd, lo, hi;  // one odd value among usual ones
        bool inside;
        // Column 5 of row 2, where the odd value is put. Rows with empty braces expect (0, 0), as
        // the usual value is already outside there.
        Point pos = Point(5, 2);
    } cases[] = {
        {KX_8U, 9, 255, -1, 257, true},       {KX_8U, 9, 255, 0, 256, true},
        {KX_8U, 9, 255, -1, 255, false},      {KX_8U, 9, 9, 300, 400, false, {}},
        {KX_8S, 0, -128, -127, 9, false},     {KX_16U, 0, 65535, 0, 65535, false},
        {KX_16S, 0, -5, -4.5, 1, true},       {KX_32S, 2, 2, 2.5, 2.5, true},
        {KX_32S, 3, 3, 3, 3, false, {}},      {KX_32S, 0, 0, -most, -3e9, false, {}},
        {KX_32S, 0, 0, 3e9, most, false, {}}, {KX_32S, 0, INT_MAX, -most, most, true},
        {KX_32F, 1, -0., 0, 2, true},         {KX_32F, 1, Inf, -most, most, false},
        {KX_32F, 1, NaN, -most, most, false}, {KX_32F, 1, -FLT_MAX, -most, most, true},
        {KX_64F, 0, 1, 0, 1, false},          {KX_64F, 0, -NaN, -most, most, false},
        {KX_16F, 1, 2, 0, 2, false},          {KX_16F, 1, -2, -2, 2, true},
        {KX_32F, 1, FLT_MAX, 0, most, true},  {KX_64F, 1, most, -most, most, true},
        {KX_32F, -1, -0., -2, 0, false},
    };
    for (const auto& c : cases)
        for (int width : {8, 500}) {
            SCOPED_TRACE(testing::Message() << c.odd << " in depth " << c.depth << " from " << c.lo << " to " << c.hi);
            Mat values(4, width, KX_64FC3), m;
            values.setTo(c.usual);
            // The third channel is odd, yet the position must be counted in whole elements, not in
            // channel values.
            values.at<Vec3d>(2, 5)[2] = c.odd;
            values.convertTo(m, c.depth);
            // The second array is one column narrower than its memory, so its rows don't follow
            // each other directly.
            for (const Mat& a : {m, m(Rect(0, 0, width - 1, 4))}) {
                Point pos;
                EXPECT_EQ(c.inside, checkRange(a, true, &pos, c.lo, c.hi));
                EXPECT_EQ(c.inside ? Point() : c.pos, pos);
            }
        }
}

TEST(CheckRange, NamesTheValue) {
    Mat m(2, 2, KX_8U, Scalar(1)), solid({2, 3, 4}, KX_32F, Scalar(1));
    m.at<uchar>(1, 0) = 7;
    // The position is given as x before y: row 1, column 0 reads (0, 1).
    EXPECT_ERROR(-211, "the value at (0, 1)=[  7] is out of range [0.000000, 5.000000)",
                 checkRange(m, false, nullptr, 0, 5));
    Point pos;
    // A Point can't name a place in three dimensions, so a position may be asked for only with
    // flat arrays.
    EXPECT_ERROR(-215, "pt == NULL", checkRange(solid, true, &pos));
    EXPECT_TRUE(checkRange(solid));
    solid.at<float>(1, 2, 3) = NaN;
    EXPECT_FALSE(checkRange(solid));
    patchNaNs(solid, 0.1);
    EXPECT_TRUE(checkRange(solid));
    EXPECT_EQ(0.1f, solid.at<float>(1, 2, 3));
    EXPECT_ERROR(-215, "_a.depth() == KX_32F", patchNaNs(m));
}

// Coefficients come highest power first, and three of them mean a leading 1. Leading zeros lower
// the degree. Equal roots are counted once: the cube of (x - 1) has count 1. If all coefficients
// are 0 any number is a root, and the count is -1.
TEST(Polynomials, CubicRoots) {
    const struct {
        std::vector<double> coeffs;
        int count;
        double roots[3];
    } cases[] = {
        {{1, -6, 11, -6}, 3, {1, 3, 2}},
        {{-6, 11, -6}, 3, {1, 3, 2}},
        {{1, 0, 0, -8}, 1, {2}},
        {{1, -3, 3, -1}, 1, {1}},
        {{1, -3, 0, 0}, 2, {3, 0}},
        {{0, 1, -3, 2}, 2, {2, 1}},
        {{0, 1, 2, 1}, 1, {-1, -1}},
        {{0, 1, 0, 0}, 1, {0}},
        {{0, 1, 0, 1}, 0, {}},
        {{0, 0, 2, -4}, 1, {2}},
        {{0, 0, 0, 5}, 0, {}},
        {{0, 0, 0, 0}, -1, {}},
        {{1e-16, 1, -3, 2}, 3, {-1e16, 2, 1}},
        {{1e-16, 1e-16, 1, -1}, 1, {1}},
        {{1, 0, -1e16, 1}, 3, {-1e8, 1e8, 0}},
        {{1, 4094, -8191, 4096}, 2, {-4096, 1}},
        {{1, 17, 63, -81}, 2, {1, -9}},
    };
    for (const auto& c : cases) {
        Mat row(1, static_cast<int>(c.coeffs.size()), KX_64F, const_cast<double*>(c.coeffs.data())), column;
        Mat_<float> asRow(1, 3), fresh;
        // The row shares the coefficients' memory and is overwritten by its roots in the next
        // call, so the float copy has to be made first.
        row.reshape(1, row.cols).convertTo(column, KX_32F);
        EXPECT_EQ(c.count, solveCubic(row, row));  // the coefficients' own array takes the roots
        EXPECT_EQ(c.count, solveCubic(column, asRow));
        EXPECT_EQ(c.count, solveCubic(column, fresh));
        // All three places are compared, so those without a root must hold 0. A double root of a
        // quadratic fills two places although it counts as one: see (x + 1) squared above.
        for (int i = 0; i < 3; i++) {
            const double size = std::max(1., std::abs(c.roots[i]));
            EXPECT_NEAR(c.roots[i], row.at<double>(i), 1e-14 * size);
            EXPECT_NEAR(c.roots[i], asRow(i), 1e-6 * size);
        }
    }
}

// Their coefficients are rounded, so that nothing is quite 0 where two roots are the same.
TEST(Polynomials, SameRootsOfDecimals) {
    Mat_<double> roots;
    EXPECT_EQ(1, solveCubic(Mat_<double>{{0, 1, -2.2, 1.21}}, roots));
    EXPECT_NEAR(1.1, roots(0), 1e-14);
    for (double twice : {0.7, 1.3, 4.1, -900.1}) {
        // This is (x - 0.3)(x - twice)(x - twice) multiplied out, without the leading 1. For 0.7
        // the coefficients are -1.7, 0.91 and -0.147. The single root comes first.
        EXPECT_EQ(2, solveCubic(Mat_<double>{{-0.3 - 2 * twice, (twice + 0.6) * twice, -0.3 * twice * twice}}, roots));
        EXPECT_NEAR(0.3, roots(0), 1e-12);
        EXPECT_NEAR(twice, roots(1), 1e-12);
        EXPECT_EQ(1, solveCubic(Mat_<double>{{-3 * twice, 3 * twice * twice, -twice * twice * twice}}, roots));
        EXPECT_NEAR(twice, roots(0), 1e-12);
    }
}

TEST(Polynomials, AllRoots) {
    // Here the lowest power comes first, the other way round from solveCubic: this is z * z - 1.
    const Mat_<double> square{{-1, 0, 1}};
    std::vector<Vec2d> roots;
    EXPECT_EQ(0, solvePoly(square, roots));
    EXPECT_EQ(Vec2d(1, 0), roots[0]);
    EXPECT_EQ(Vec2d(-1, 0), roots[1]);
    EXPECT_FLOAT_EQ(2.236068f, solvePoly(square, roots, 1));
    for (double scale : {1e-200, 1e-20, 1e200}) {  // the size of all coefficients doesn't matter
        solvePoly(Mat_<double>{{6, -5, 1}} * scale, roots);
        EXPECT_NEAR(3, roots[0][0], 1e-14);
        EXPECT_NEAR(2, roots[1][0], 1e-14);
    }

    // Roots in pixels, where small leading terms count.
    const double radius = 800, squared = radius * radius;
    // The polynomial below takes the distorted radius, about 854.69, back to 800. Its last term
    // looks like nothing at 1e-21, but adds 0.00026 of the radius there and must not be dropped as
    // zero.
    const double distorted = radius * (1 + squared * (1e-7 + squared * (1e-14 + squared * 1e-21)));
    solvePoly(Mat_<double>{{-distorted, 1, 0, 1e-7, 0, 1e-14, 0, 1e-21}}, roots);
    EXPECT_TRUE(std::any_of(roots.begin(), roots.end(), [=](Vec2d v) { return norm(v - Vec2d(radius, 0)) < 1e-9; }));
    for (double size : {1e-40, 1e4}) {
        // The seven roots of z to the 7th = size to the 7th lie on a circle of that radius, so
        // their lengths are enough to check.
        solvePoly(Mat_<double>{{-std::pow(size, 7), 0, 0, 0, 0, 0, 0, 1}}, roots);
        for (const Vec2d& root : roots) EXPECT_NEAR(1, norm(root) / size, 1e-12);
    }
    // A leading term that is hardly more than noise adds a root far away, or none, and leaves the others alone.
    for (double leading : {1e-17, 1e-14}) {
        Mat_<double> poly(1, 18, 0.);
        // Without the leading term 16 roots lie on a circle of radius 100, as 100 to the 16th is
        // 1e32. The term of degree 17 puts one more near -1 / leading.
        poly(0) = -1e32;
        poly(16) = 1;
        poly(17) = leading;
        solvePoly(poly, roots);
        EXPECT_EQ(16,
                  std::count_if(roots.begin(), roots.end(), [](Vec2d v) { return std::abs(norm(v) - 100) < 1e-9; }));
    }

    // The first estimates lie alike to both roots, or two find the same one.
    for (const Mat_<double>& poly : {Mat_<double>{{-3, -2, 1}}, Mat_<double>{{4, 4, 1, 1}}}) {
        solvePoly(poly, roots);
        // The product of the roots is the constant term over the leading one, with the sign
        // changed for odd degrees. If one root of (z - 3)(z + 1) were found twice, the product
        // would be 9 or 1 instead of -3.
        Vec2d product(1, 0);
        for (const Vec2d& root : roots)
            product = {product[0] * root[0] - product[1] * root[1], product[0] * root[1] + product[1] * root[0]};
        EXPECT_LT(norm(product - Vec2d(roots.size() == 2 ? -3 : -4, 0)), 1e-12);
    }

    // (z - 1)(z - 2i)(z + 3), and a leading coefficient that is none.
    const Mat_<Vec2f> complex{{{0, 6}, {-3, -4}, {2, -2}, {1, 0}, {0, 0}}};
    std::vector<Vec2f> found;
    solvePoly(complex, found);
    ASSERT_EQ(4u, found.size());
    // The order isn't prescribed. The leading 0 still takes a place in the result, filled with (0,
    // 0).
    for (const Vec2f& root : {Vec2f(1, 0), Vec2f(0, 2), Vec2f(-3, 0), Vec2f(0, 0)})
        EXPECT_TRUE(std::any_of(found.begin(), found.end(), [&](const Vec2f& v) { return norm(v - root) < 1e-5; }));
}

TEST(Polynomials, RefuseOtherArrays) {
    Mat roots;
    const char *cubic =
                   "(coeffs.size() == Size(n0, 1) || coeffs.size() == Size(n0+1, 1) || "
                   "coeffs.size() == Size(1, n0) || coeffs.size() == Size(1, n0+1))",
               *line = "coeffs0.rows == 1 || coeffs0.cols == 1";
    EXPECT_ERROR(-215, "ctype == KX_32F || ctype == KX_64F", solveCubic(Mat(1, 4, KX_32FC2), roots));
    EXPECT_ERROR(-215, cubic, solveCubic(Mat(2, 2, KX_32F), roots));
    EXPECT_ERROR(-215, "KX_MAT_DEPTH(ctype) >= KX_32F && KX_MAT_CN(ctype) <= 2", solvePoly(Mat(1, 4, KX_8U), roots));
    EXPECT_ERROR(-215, line, solvePoly(Mat(2, 3, KX_32F), roots));
    EXPECT_ERROR(-215, line, solvePoly(Mat(1, 0, KX_32F), roots));
    // None of the refused calls may have allocated the roots.
    EXPECT_TRUE(roots.empty());
}
