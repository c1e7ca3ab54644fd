/*
 * Checks elementwise arithmetic, comparisons, bit operations and ranges against results worked out
 * one value at a time. The first tests call the hal row kernels directly: seeded values go in, and
 * Plain or a short table of comparisons says what must come out, with no tolerance. The later ones
 * call the functions on whole arrays and take the expectation from arithmetic in doubles, from
 * plain loops over the elements, or from separate calls on parts of the same data. Masks, scalars,
 * views, overlapping or empty operands and error messages have tests of their own.
 */
#include "kestrix2/core/arithm.hpp"

#include <cfloat>
#include <functional>
#include <random>

#include "kestrix2/core/hal/arithm.hpp"
#include "test.hpp"

using namespace kx;
using namespace kx::test;

namespace {

// ---- Row kernels ----

// What every operation makes of two values, in the plainest code. `inBlock` tells whether the value lies in a whole
// block of its row; `w` holds the scale or the weights.
template <class T>
struct Plain {
    // The element type picks the precision, since results are compared exactly. Types of 8 and 16
    // bits are scaled in float; int, float and double are scaled in double. Quotients are taken in
    // float for every type except double. Exact holds a sum or product of two integers of up to 32
    // bits without overflow.
    static constexpr bool isSmall = sizeof(T) < 4, isFloat = std::is_floating_point_v<T>;
    using Work = std::conditional_t<isSmall, float, double>;
    using Ratio = std::conditional_t<std::is_same_v<T, double>, double, float>;
    using Exact = std::conditional_t<isFloat, T, int64>;

    // Results beyond the range saturate in the small integers and wrap in int: 200 + 100 is 255 as
    // uchar, while INT_MAX + 1 becomes INT_MIN. Floating-point values pass unchanged.
    static T stored(Exact v) { return isSmall || isFloat ? saturate_cast<T>(v) : static_cast<T>(v); }
    // For int inside a whole block, a half goes away from zero before the cast, so 2.5 becomes 3.
    // Values in the rest of the row, and those of other types, are left to the rounding of
    // saturate_cast.
    static T rounded(Work v, bool inBlock) {
        return saturate_cast<T>(std::is_same_v<T, int> && inBlock ? std::round(v) : v);
    }

    static T add(T a, T b, bool, const double*) { return stored(Exact(a) + b); }
    static T sub(T a, T b, bool, const double*) { return stored(Exact(a) - b); }
    static T absdiff(T a, T b, bool inBlock, const double*) {
        // Past the whole blocks an int difference wraps before its sign is dropped. INT_MAX and -2
        // differ by 2147483649: here that wraps to -2147483647 and gives 2147483647, while in a
        // block the absolute value comes first and wraps to -2147483647.
        if (std::is_same_v<T, int> && !inBlock) return stored(std::abs(Exact(stored(Exact(a) - b))));
        return stored(std::abs(Exact(a) - b));
    }
    static T min(T a, T b, bool, const double*) { return std::min(a, b); }
    static T max(T a, T b, bool, const double*) { return std::max(a, b); }
    static T mul(T a, T b, bool inBlock, const double* w) {
        // A scale of exactly 1 keeps integers out of floating point: their 64-bit product is exact
        // until it saturates or wraps.
        if (w[0] == 1) return isFloat ? T(a * b) : stored(Exact(a) * Exact(b));
        // The scale multiplies a before b does. Another order could round differently in between
        // and change the last bit.
        return rounded(Work(a) * Work(w[0]) * Work(b), inBlock);
    }
    static T div(T a, T b, bool, const double* w) {
        // An integer divisor of 0 gives 0, whereas floating point keeps its infinities and NaNs.
        // An int is divided in float as well, so 16777217 counts as 16777216.
        return isFloat || b != 0 ? saturate_cast<T>(Ratio(a) * Ratio(w[0]) / Ratio(b)) : T(0);
    }
    // The first operand has no effect; it is there so that checkKernel can call this like the
    // other operations.
    static T recip(T, T b, bool, const double* w) {
        return isFloat || b != 0 ? saturate_cast<T>(Ratio(w[0]) / Ratio(b)) : T(0);
    }
    static T addWeighted(T a, T b, bool inBlock, const double* w) {
        const Work alpha = Work(w[0]), beta = Work(w[1]), gamma = Work(w[2]);
        // With b unscaled and nothing to add, one fused step rounds once. The weights are compared
        // after narrowing to Work: 1 + 1e-9 and 1e-50 become 1 and 0 in float, so the small types
        // take this branch with weights that send int, float and double to the one below.
        if (beta == 1 && gamma == 0) return rounded(std::fma(Work(a), alpha, Work(b)), inBlock);
        // In a block gamma is fused with b * beta first, and a * alpha comes on top. In the rest
        // of the row gamma is added last, after another rounding. The two can differ in the last
        // bit, so they cannot be merged.
        return inBlock ? rounded(std::fma(Work(a), alpha, std::fma(Work(b), beta, gamma)), true)
                       : rounded(std::fma(Work(a), alpha, Work(b) * beta) + gamma, false);
    }
};

template <class T>
std::vector<T> values(int n, unsigned seed) {
    // The arguments alone decide the values, so a failure comes back in the next run.
    std::mt19937 random(seed);
    std::vector<T> v(n);
    for (T& x : v) {
        // Shifting a signed number right by 0 to 31 bits keeps its sign and spreads the values
        // over small and large magnitudes; unshifted, nearly all of them would be huge. Narrow
        // types then keep the low bits.
        const int bits = static_cast<int>(random()) >> (random() % 32);  // all magnitudes
        x = static_cast<T>(bits);
        // Dividing by 16 makes fractions without rounding, as it changes nothing but the exponent.
        if constexpr (std::is_floating_point_v<T>) x /= 16;
        // About one value in eight becomes the lowest and then about one in eight the highest, so
        // that sums and products overflow often. For floating point lowest() is the most negative
        // number, which min() is not.
        if (random() % 8 == 0) x = std::numeric_limits<T>::lowest();
        if (random() % 8 == 0) x = std::numeric_limits<T>::max();
    }
    return v;
}

// Two rows of every width, apart from the sources and in place of each; the gap between the rows must stay as it is.
template <class T>
void checkKernel(const std::string& name, void (*kernel)(KX_HAL_ROWS(T, T), void*),
                 T (*plain)(T, T, bool, const double*), int block, std::array<double, 3> w = {}) {
    // Widths from 0 to 70 give rows without a whole block, rows with several, and every length of
    // rest that blocks of 2, 4 or 8 can leave.
    for (int width = 0; width <= 70; width++) {
        const int stride = width + 3, n = 2 * stride;
        // The surplus byte makes the step no multiple of the element size. For short and width 5
        // it is 17 bytes, and the second row must still start 8 elements on. One-byte types get no
        // surplus, since there a byte is a whole element.
        const size_t step = stride * sizeof(T) + (sizeof(T) > 1);  // only whole elements count
        const auto a = values<T>(n, width), b = values<T>(n, width + 1000);
        // The destinations start as zeros, as a and as b, so it is known for each what its gaps
        // must still hold afterwards.
        std::vector<T> apart(n), first = a, second = b;
        kernel(a.data(), step, b.data(), step, apart.data(), step, width, 2, w.data());
        // This call writes over its first operand and the next one over its second. A kernel that
        // reads input after overwriting it fails here, though it may pass with a separate
        // destination.
        kernel(first.data(), step, b.data(), step, first.data(), step, width, 2, w.data());
        kernel(a.data(), step, second.data(), step, second.data(), step, width, 2, w.data());
        for (int i = 0; i < n; i++) {
            const int x = i % stride;
            const bool inside = x < width;
            // For width 21 and blocks of 8, positions 0 to 15 lie in whole blocks and 16 to 20 do
            // not.
            const T r = plain(a[i], b[i], x < width - width % block, w.data());
            // NaN differs from itself, so a pair of NaNs is matched separately. Zeros of either
            // sign count as equal here; NaNAndSignedZero looks at the sign.
            const auto same = [](T p, T q) { return p == q || (p != p && q != q); };
            ASSERT_TRUE(same(apart[i], inside ? r : T(0)) && same(first[i], inside ? r : a[i]) &&
                        same(second[i], inside ? r : b[i]))
                << name << " of " << +a[i] << " and " << +b[i] << ", value " << x << " of " << width << ": "
                << +apart[i] << ", in place " << +first[i] << " and " << +second[i] << "; expected " << +r;
        }
    }
}

}  // namespace

TEST(ArithmKernels, EveryTypeAndWidth) {
    // Shared by the checks below: each takes a copy of what it holds at that moment, so it has to
    // be set before the macros run. The sums ignore it and get zeros.
    std::array<double, 3> weights{};
// The operation's name selects both the kernel in hal and the member of Plain, so the two must be
// called alike.
#define CHECK(op, suffix, T, block) checkKernel<T>(#op #suffix, hal::op##suffix, Plain<T>::op, block, weights);
#define SUMS(op, suffix, T) CHECK(op, suffix, T, 2)
// The last argument is the block length in elements, which decides where Plain changes its way of
// rounding: 4 for types of 8 bytes, 8 for the others.
#define PRODUCTS(op, suffix, T) CHECK(op, suffix, T, sizeof(T) == 8 ? 4 : 8)
    KX_HAL_EACH_TYPE(SUMS, add)
    KX_HAL_EACH_TYPE(SUMS, sub)
    KX_HAL_EACH_TYPE(SUMS, min)
    KX_HAL_EACH_TYPE(SUMS, max)
    KX_HAL_EACH_TYPE(SUMS, absdiff)
    for (double scale : {1., 0.5, -1 / 3., 255., double(NAN)}) {
        // The other two weights become 0. A scale of 1 takes the exact branch of Plain::mul, the
        // others the scaled one.
        weights = {scale};
        KX_HAL_EACH_TYPE(PRODUCTS, mul)
        KX_HAL_EACH_TYPE(PRODUCTS, div)
        KX_HAL_EACH_TYPE(PRODUCTS, recip)
    }
    // The second set takes the single fused step in every type. The fourth does so only where the
    // weights are narrowed to float. The last one has a NaN as the weight of b.
    for (const auto& w :
         {std::array{0.7, 0.3, 0.1}, {0.5, 1., 0.}, {0.5, 0.5, 0.5}, {-3., 1 + 1e-9, 1e-50}, {1., double(NAN), 0.}}) {
        weights = w;
        KX_HAL_EACH_TYPE(PRODUCTS, addWeighted)
    }
}

TEST(ArithmKernels, NaNAndSignedZero) {
    // The four pairs put NaN and the negative zero on either side. Neither comes out of values(),
    // so EveryTypeAndWidth has no such operands.
    const float x4[] = {1, NAN, 0.f, -0.f}, y4[] = {NAN, 1, -0.f, 0.f};
    constexpr int n = 21;  // vectors and single values
    float a[n], b[n], lo[n], hi[n];
    for (int i = 0; i < n; i++) a[i] = x4[i % 4], b[i] = y4[i % 4];
    // There is one row, so the steps are not needed and may be 0.
    hal::min32f(a, 0, b, 0, lo, 0, n, 1);
    hal::max32f(a, 0, b, 0, hi, 0, n, 1);
    // A NaN must come through from either side. Of two zeros min has to give the negative and max
    // the positive one; they compare equal, hence signbit.
    for (int i = 0; i < n; i++)
        if (i % 4 < 2)
            EXPECT_TRUE(std::isnan(lo[i]) && std::isnan(hi[i])) << i;
        else
            EXPECT_TRUE(std::signbit(lo[i]) && !std::signbit(hi[i])) << i;

    // A single double is less than a block, so this covers the rest of a row with NaN as the
    // second operand.
    const double x = 1, y = NAN;
    double r;
    hal::max64f(&x, 0, &y, 0, &r, 0, 1, 1);
    EXPECT_TRUE(std::isnan(r));
}

TEST(ArithmKernels, ScaleNearOne) {
    // In float, 1 + 2^-24 lies halfway between 1 and the next number and rounds to 1. A double
    // holds it exactly.
    double scale = 1 + 0x1p-24;
    const float a = 3, b = 1 / 3.f;
    const double c = 3, d = 1 / 3.;
    float f;
    double g;
    hal::mul32f(&a, 0, &b, 0, &f, 0, 1, 1, &scale);  // left out
    hal::mul64f(&c, 0, &d, 0, &g, 0, 1, 1, &scale);  // not for doubles
    // The product a * b rounds to 1 in float. Had the scale been applied in double, the result
    // would be 1.00000012, so this comparison tells the two apart.
    EXPECT_EQ(f, a * b);
    EXPECT_EQ(g, c * scale * d);
}

template <class T>
static void checkComparison(void (*kernel)(KX_HAL_ROWS(T, uchar), void*)) {
    auto a = values<T>(70, 1), b = values<T>(70, 2);
    // Random values seldom agree, so every third pair is made equal; otherwise the codes that
    // include equality would hardly be tested.
    for (int i = 0; i < 70; i += 3) b[i] = a[i];
    if constexpr (std::is_floating_point_v<T>) {
        // The NaNs are set after the equal pairs and replace some of them. At 0 and 35 both sides
        // are NaN, and there only CMP_NE holds.
        for (int i = 0; i < 70; i += 5) a[i] = NAN;
        for (int i = 0; i < 70; i += 7) b[i] = NAN;
    }
    for (int code = CMP_EQ; code <= CMP_NE; code++)
        for (int width : {0, 1, 15, 16, 17, 33, 70}) {
            // One byte more than the longest row: the byte after the last value must keep its 7.
            std::vector<uchar> mask(71, 7);
            kernel(a.data(), 0, b.data(), 0, mask.data(), 0, width, 1, &code);
            for (int i = 0; i < width; i++) {
                // The order is that of the codes from CMP_EQ to CMP_NE, because results[code]
                // picks the expected answer.
                const bool results[] = {a[i] == b[i], a[i] > b[i],  a[i] >= b[i],
                                        a[i] < b[i],  a[i] <= b[i], a[i] != b[i]};
                ASSERT_EQ(mask[i], results[code] ? 255 : 0) << +a[i] << ", " << +b[i] << ", code " << code;
            }
            ASSERT_EQ(mask[width], 7);
        }
}

TEST(ArithmKernels, Comparison) {
#define COMPARISON(op, suffix, T) checkComparison<T>(hal::op##suffix);
    KX_HAL_EACH_TYPE(COMPARISON, cmp)
    int code = 6;
    // An unknown code is refused even when there is nothing to compare, so null pointers do here.
    EXPECT_ERROR(-215, "cmpop == CMP_NE", hal::cmp8u(nullptr, 0, nullptr, 0, nullptr, 0, 0, 0, &code));
}

// ---- Whole arrays ----

namespace {

Mat converted(const Mat& m, int depth) {
    Mat result;
    m.convertTo(result, depth);
    return result;
}

// Random whole numbers from 0 to 127, which every depth holds.
Mat numbers(const std::vector<int>& sizes, int type, unsigned seed) {
    const Mat bytes = noise(sizes, KX_8UC(KX_MAT_CN(type)), seed);
    // Halving brings the bytes down to 0 to 127, which signed 8-bit elements hold too. The header
    // is const, the elements behind it are not.
    for (size_t i = 0; i < bytes.total() * bytes.channels(); i++) bytes.data[i] /= 2;
    return converted(bytes, KX_MAT_DEPTH(type));
}

Mat halfMask(const std::vector<int>& sizes) {
    const Mat mask = noise(sizes, KX_8U, 7);
    // Even bytes become 0 and odd ones stay: 6 turns into 0, 7 remains 7. So elements are selected
    // by many different nonzero values, not by 255 alone.
    for (size_t i = 0; i < mask.total(); i++) mask.data[i] *= mask.data[i] % 2;
    return mask;
}

// f(a, b) of every two channel values, as an array of `depth`.
template <class F>
Mat combined(const Mat& a, const Mat& b, int depth, F f) {
    // Both operands are widened to double, so f meets no overflow of the element type. The results
    // replace x and are converted to the wanted depth at the end.
    Mat x = converted(a, KX_64F), y = converted(b, KX_64F);
    for (size_t i = 0; i < x.total() * x.channels(); i++)
        x.ptr<double>()[i] = f(x.ptr<double>()[i], y.ptr<double>()[i]);
    return converted(x, depth);
}

// One function under test: run calls it, and plain gives the expected value of one channel. Where
// masks is false, run ignores its mask argument and the test has to pass an empty one.
struct ArrayOperation {
    const char* name;
    void (*run)(InputArray, InputArray, OutputArray, InputArray mask, int dtype);
    double (*plain)(double, double);
    bool masks;
};
// Whole factors on inputs from 0 to 127 keep the results whole and no greater than 127 * 127 * 2 =
// 32258. That is exact in float and double, so no rule of rounding enters the comparison.
const ArrayOperation arrayOperations[] = {
    {"add", add, [](double a, double b) { return a + b; }, true},
    {"subtract", subtract, [](double a, double b) { return a - b; }, true},
    {"multiply", [](InputArray a, InputArray b, OutputArray d, InputArray, int t) { multiply(a, b, d, 2, t); },
     [](double a, double b) { return a * b * 2; }, false},
    {"addWeighted",
     [](InputArray a, InputArray b, OutputArray d, InputArray, int t) { addWeighted(a, 3, b, -2, 1, d, t); },
     [](double a, double b) { return a * 3 - b * 2 + 1; }, false}};

}  // namespace

// ---- Whole arrays and plain arithmetic ----

namespace {

// Indexed by depth, from KX_8U to KX_64F. The infinite limits of the two floating-point types make
// clamping leave their values alone.
constexpr double limits[][2] = {{0, 255},           {-128, 127},           {0, 65535},           {-32768, 32767},
                                {INT_MIN, INT_MAX}, {-INFINITY, INFINITY}, {-INFINITY, INFINITY}};

// Whether `result` holds f(x, y) of all numbers, rounded up or down where that is halfway between two integers.
testing::AssertionResult holds(const Mat& result, const Mat& x, const Mat& y, double (*f)(double, double)) {
    const int depth = result.depth();
    const auto [min, max] = limits[depth];
    const Mat numbers = converted(result, KX_64F);
    for (size_t i = 0; i < x.total() * x.channels(); i++) {
        const double a = x.ptr<double>()[i], b = y.ptr<double>()[i], r = numbers.ptr<double>()[i];
        // The exact value is clamped because results beyond an integer type are expected to
        // saturate: 100 + 200 counts as 255 in 8U.
        const double exact = std::clamp(f(a, b), min, max);
        const double precision = depth == KX_64F ? 0x1p-50 : 0x1p-22;
        // An integer may lie half a step away, so 2.5 accepts both 2 and 3; the share of the exact
        // value allows for large results computed in float. For floating point the tolerance grows
        // with the operands too, since a small difference of large numbers carries their rounding
        // errors.
        const double tolerance = depth <= KX_32S ? 0.501 + std::abs(exact) * precision
                                                 : (std::abs(a) + std::abs(b) + std::abs(exact)) * precision;
        // Equality is tested first, because equal infinities have no usable distance and a
        // tolerance of 0 admits none. Written as a negated comparison, the second part also fails
        // a NaN.
        if (r != exact && !(std::abs(r - exact) < tolerance))
            return testing::AssertionFailure() << a << " and " << b << " give " << r << " instead of " << exact;
    }
    return testing::AssertionSuccess();
}

}  // namespace

TEST(Arithm, OperandsOfEveryKind) {
    // Decides what an operation is run with and what type it must return: OfAnyType goes through
    // all values of dtype, Bits leaves out floating-point input, and Mask has to give 8U.
    enum Result { OfAnyType, OfOwnType, Bits, Mask };
    const struct {
        const char* name;
        void (*run)(InputArray, InputArray, OutputArray, int dtype);
        double (*plain)(double, double);
        Result result = OfOwnType;
    } operations[] = {
#define RUN(...) [](InputArray a, InputArray b, OutputArray d, [[maybe_unused]] int t) { __VA_ARGS__; }
#define PLAIN(...) [](double a, double b) -> double { return __VA_ARGS__; }
        {"add", RUN(add(a, b, d, noArray(), t)), PLAIN(a + b), OfAnyType},
        {"subtract", RUN(subtract(a, b, d, noArray(), t)), PLAIN(a - b), OfAnyType},
        {"multiply", RUN(multiply(a, b, d, 1, t)), PLAIN(a * b), OfAnyType},
        {"divide", RUN(divide(a, b, d, 2.5, t)), PLAIN(a * 2.5 / b), OfAnyType},
        {"addWeighted", RUN(addWeighted(a, 0.7, b, -1.4, 2.5, d, t)), PLAIN(a * 0.7 - b * 1.4 + 2.5), OfAnyType},
        {"absdiff", RUN(absdiff(a, b, d)), PLAIN(std::abs(a - b))},
        {"min", RUN(min(a, b, d)), PLAIN(std::min(a, b))},
        {"max", RUN(max(a, b, d)), PLAIN(std::max(a, b))},
        {"and", RUN(bitwise_and(a, b, d)), PLAIN(int64(a) & int64(b)), Bits},
        {"or", RUN(bitwise_or(a, b, d)), PLAIN(int64(a) | int64(b)), Bits},
        {"xor", RUN(bitwise_xor(a, b, d)), PLAIN(int64(a) ^ int64(b)), Bits},
        {"less", RUN(compare(a, b, d, CMP_LT)), PLAIN(a < b ? 255 : 0), Mask},
        {"not less", RUN(compare(a, b, d, CMP_GE)), PLAIN(a >= b ? 255 : 0), Mask},
        {"equal", RUN(compare(a, b, d, CMP_EQ)), PLAIN(a == b ? 255 : 0), Mask}};
#undef RUN
#undef PLAIN

    for (const int n : {2, 70, 2000})  // less than a vector; vectors and a rest; enough for a table of all bytes
        for (int depth = KX_8U; depth <= (n < 2000 ? KX_64F : KX_8U); depth++) {
            const auto row = [n](std::initializer_list<double> numbers, int type) {
                Mat m(1, n, KX_64FC3);
                // The list is repeated over all 3 * n channel values, so its numbers move through
                // the channels unless its length is a multiple of 3.
                for (int i = 0; i < 3 * n; i++) m.ptr<double>()[i] = numbers.begin()[i % numbers.size()];
                return converted(m, type);
            };
            // Eleven numbers here meet seven in the second operand. The lengths have no common
            // factor, so in the longer rows every pair occurs within 77 values.
            const Mat a = row({100, 0, 7, 1.4f, -3, 200, 2.5, 40000, -40000, 1, 30}, depth), x = converted(a, KX_64F);
            for (const auto& op : operations)
                for (int dtype = -1; dtype <= (op.result == OfAnyType ? KX_64F : -1); dtype++) {
                    if (op.result == Bits && depth > KX_32S) continue;
                    // An ASSERT inside check leaves only that lambda. This ends the test before
                    // the next dtype, instead of reporting one failure many times over.
                    if (HasFailure()) return;
                    // Each operand comes twice: in the form that the function receives, and as an
                    // array of doubles from which holds works out the expectation.
                    const auto check = [&](InputArray p, const Mat& numbersP, InputArray q, const Mat& numbersQ) {
                        Mat dst;
                        op.run(p, q, dst, dtype);
                        ASSERT_EQ(dst.depth(), op.result == Mask ? KX_8U : dtype < 0 ? depth : dtype);
                        ASSERT_TRUE(holds(dst, numbersP, numbersQ, op.plain))
                            << op.name << ", depth " << depth << " to " << dtype << ", kinds " << p.kind() << " and "
                            << q.kind() << ", length " << n;
                    };
                    for (int depth2 = KX_8U; depth2 <= KX_64F; depth2++) {
                        // Arrays of two different depths need an explicit result type; Errors
                        // checks the refusal.
                        if (dtype < 0 && depth2 != depth) continue;
                        // In an unsigned type -3 would saturate to 0.
                        const double negative = limits[depth2][0] < 0 ? -3 : 3;  // never 0: it is a divisor
                        const Mat b = row({7, 2.5, 100, 40000, 1.4f, negative, 30}, depth2);
                        check(a, x, b, converted(b, KX_64F));
                    }
                    // Some of these have a fraction, some exceed the small integer types, and 3e9
                    // exceeds int as well.
                    for (const double s : {0.5, double(1.4f), 2.5, -3., 300., -70000., 3e9}) {
                        // Gives what a number amounts to for the operation. Bits of a number with
                        // a fraction come from its rounded and clamped value, those of a whole
                        // number from its lowest bits: in 8U, 2.5 counts as 2, 300 as 300 - 256 =
                        // 44 and -3 as 253.
                        const auto counted = [&](double v) {
                            const auto [min, max] = limits[depth];
                            if (op.result != Bits) return v;
                            if (v != std::rint(v)) return std::clamp(std::rint(v), min, max);
                            return v - std::floor((v - min) / (max - min + 1)) * (max - min + 1);  // the lowest bits
                        };
                        const Mat same = row({counted(s)}, KX_64F);
                        check(a, x, s, same);
                        check(s, same, a, x);
                        if (op.result == Mask) continue;  // the first number counts
                        // The list has one number per channel, in the order of the Scalar below.
                        const Mat each = row({counted(s), counted(100), counted(-s)}, KX_64F);
                        check(a, x, Scalar(s, 100, -s), each);
                        check(Scalar(s, 100, -s), each, a, x);
                    }
                }
        }
}

// Views and new arrays, with conversions, under a mask and without.
TEST(Arithm, ArraysOfEveryTypeAndShape) {
    // Each triple holds the depths of the first operand, of the second one and of the result.
    const int depths[][3] = {{KX_8U, KX_8U, KX_8U},    {KX_8U, KX_16S, KX_16S}, {KX_16U, KX_8S, KX_8U},
                             {KX_32S, KX_32S, KX_32F}, {KX_32F, KX_8U, KX_32S}, {KX_64F, KX_32F, KX_64F}};
    for (const auto& sizes : {std::vector<int>{3, 3}, {15, 403}, {5, 4, 301}})
        for (int cn : {1, 3, 512})
            for (const auto& [d1, d2, dd] : depths)
                for (const auto& op : arrayOperations) {
                    if (cn == 512 && sizes[0] != 3) continue;
                    SCOPED_TRACE(testing::Message() << op.name << ", depths " << d1 << d2 << dd << ", channels " << cn
                                                    << ", dimensions " << sizes.size());
                    const Mat a = inner(numbers(sizes, KX_MAKETYPE(d1, cn), 1));
                    const Mat b = inner(numbers(sizes, KX_MAKETYPE(d2, cn), 2));
                    const Mat expected = combined(a, b, dd, op.plain), mask = op.masks ? inner(halfMask(sizes)) : Mat();
                    Mat dst;
                    op.run(a, b, dst, noArray(), dd);
                    EXPECT_TRUE(same(dst, expected));

                    // The result goes into the inner part of an array that already has contents.
                    // Comparing the whole frames also covers the elements around that part and
                    // those left out by the mask, which must keep their old values.
                    const Mat frame = numbers(sizes, KX_MAKETYPE(dd, cn), 3), expectedFrame = frame.clone();
                    op.run(a, b, inner(frame), mask, dd);
                    expected.copyTo(inner(expectedFrame), mask);
                    EXPECT_TRUE(same(frame, expectedFrame));
                }
}

TEST(Arithm, ScalarOperands) {
    const Mat a = numbers({7, 150}, KX_8UC3, 1);
    // Three doubles in a row or in a column are taken as a scalar for three channels.
    Mat row(1, 3, KX_64F), column(3, 1, KX_64F);
    for (int k = 0; k < 3; k++) row.ptr<double>()[k] = column.ptr<double>()[k] = 10 * (k + 1);
    Mat dst;
    const auto holds = [&](auto f) {  // f(value, scalar) everywhere
        // The scalar is 10, 20, 30 in the tests that follow, so the channel i % 3 gives its
        // number.
        const Mat expected(a.size(), a.type());
        for (size_t i = 0; i < a.total() * 3; i++)
            expected.data[i] = saturate_cast<uchar>(f(a.data[i], int(i % 3 + 1) * 10));
        return same(dst, expected);
    };
    add(a, Scalar(10, 20, 30), dst);
    EXPECT_TRUE(holds([](int v, int s) { return v + s; }));
    subtract(Scalar(10, 20, 30), a, dst);
    EXPECT_TRUE(holds([](int v, int s) { return s - v; }));
    subtract(a, row, dst);
    EXPECT_TRUE(holds([](int v, int s) { return v - s; }));
    max(column, a, dst);
    EXPECT_TRUE(holds([](int v, int s) { return std::max(v, s); }));
    // Bit operations need whole numbers: 10.4 and 19.6 round to 10 and 20.
    bitwise_xor(a, Scalar(10.4, 19.6, 30), dst);
    EXPECT_TRUE(holds([](int v, int s) { return v ^ s; }));
    multiply(a, Scalar(10, 20, 30), dst);
    EXPECT_TRUE(holds([](int v, int s) { return v * s; }));
    // Small divisors saturate, as 1000 / 3 = 333 gives 255, and a divisor of 0 gives 0.
    divide(1000, a, dst);
    EXPECT_TRUE(holds([](int v, int) { return v ? std::nearbyint(1000.f / v) : 0; }));

    // A fraction is rounded before it is added, and after it has been multiplied; then, with 8 values or more, halves
    // go away from zero.
    const Mat hundred(1, 1, KX_8U, Scalar(100)), five(1, 1, KX_8U, Scalar(5)), fives(1, 8, KX_8U, Scalar(5));
    add(hundred, Scalar(2.5), dst);
    EXPECT_EQ(dst.at<uchar>(0), 102);
    multiply(five, 0.5, dst);
    EXPECT_EQ(dst.at<uchar>(0), 2);
    multiply(fives, 0.5, dst);
    EXPECT_EQ(dst.at<uchar>(7), 3);

    // What no int can hold saturates like everything else.
    for (double large : {2147483600., 3e9, 1e300}) {
        add(hundred, large, dst);
        EXPECT_EQ(dst.at<uchar>(0), 255);
        // Taking away -large, like the distance to it below, comes to 100 + large again.
        subtract(hundred, -large, dst);
        EXPECT_EQ(dst.at<uchar>(0), 255);
        absdiff(hundred, -large, dst);
        EXPECT_EQ(dst.at<uchar>(0), 255);
    }

    // Two small fixed matrices are two arrays, whatever the type of the result.
    add(Scalar(1, 2, 3, 4), Scalar(10, 20, 30, 40), dst, noArray(), KX_32F);
    // As arrays, the fourth elements give 4 + 40. If the second operand counted as a scalar, its
    // first number would apply to this single channel and the sum would be 14.
    EXPECT_EQ(dst.at<float>(3), 44);
    // A number is a scalar beside them, in either place.
    const Vec4d values(1, 2, 3, 4);
    subtract(values, 1, dst);
    EXPECT_TRUE(same(dst, Mat(Vec4d(0, 1, 2, 3))));
    subtract(Mat(values), std::vector<double>{1}, dst);
    EXPECT_TRUE(same(dst, Mat(Vec4d(0, 1, 2, 3))));
    max(3, values, dst);
    EXPECT_TRUE(same(dst, Mat(Vec4d(3, 3, 3, 4))));
    compare(values, 2, dst, CMP_GT);
    EXPECT_TRUE(same(dst, Mat(Vec4b(0, 0, 255, 255))));
}

// Sums beyond the integers saturate on their way to another type, whatever the operands are.
TEST(Arithm, SumsOfAnySizeSaturate) {
    constexpr double values[] = {INT_MIN, INT_MAX, 3e9, -3e9, 100, -7, 0};
    constexpr int n = static_cast<int>(std::size(values));
    const auto row = [](int depth, double v) {
        Mat m;
        // The conversion saturates: 3e9 becomes 255 as uchar and INT_MAX as int.
        Mat(1, 11, KX_64F, Scalar(v)).convertTo(m, depth);
        return m;
    };
    for (int d1 = KX_8U; d1 <= KX_64F; d1++)
        for (int d2 = KX_8U; d2 <= KX_64F; d2++)
            for (int k = 0; k < n * n; k++) {
                // k runs through the 49 pairs: k / 7 picks the first value and k % 7 the second.
                const Mat a = row(d1, values[k / n]), b = row(d2, values[k % n]);
                // Read back from the arrays, since the expectation has to start from what the
                // operand types could hold and not from the list.
                const double v = Mat_<double>(a)(0), w = Mat_<double>(b)(0);
                for (const int depth : {KX_8U, KX_16S, KX_32S}) {
                    // 32-bit integers wrap among themselves, and floats are added as such.
                    if (depth == KX_32S && (std::max(d1, d2) <= KX_32S || (d1 == KX_32F && d2 == KX_32F))) continue;
                    const auto check = [&](const char* name, const Mat& result, double exact) {
                        EXPECT_TRUE(same(result, row(depth, exact)))
                            << name << " of " << a << " and " << b << ": " << result;
                    };
                    Mat sum, difference;
                    // absdiff has no argument for the result type, so the depth of this array asks
                    // for it.
                    const Mat distance(1, 11, depth);
                    add(a, b, sum, noArray(), depth);
                    check("sum", sum, v + w);
                    subtract(a, b, difference, noArray(), depth);
                    check("difference", difference, v - w);
                    absdiff(a, b, distance);
                    check("distance", distance, std::abs(v - w));
                }
            }
}

// Many bytes beside a scalar take another way than few do. Every block has the results that it has by itself, down to
// the rounding of halves in a last one of a few values.
TEST(Arithm, ManyBytesAndAScalar) {
    const struct {
        const char* name;
        void (*run)(const Mat& a, Mat& dst, int dtype);
    } operations[] = {
        {"multiply", [](const Mat& a, Mat& d, int t) { multiply(a, Scalar(0.5, 1.7, -3), d, 1, t); }},
        {"subtract", [](const Mat& a, Mat& d, int t) { subtract(Scalar(200.5, 300, -7), a, d, noArray(), t); }},
        {"divide", [](const Mat& a, Mat& d, int t) { divide(Scalar(1000, 77, 5), a, d, 1, t); }},
        {"addWeighted", [](const Mat& a, Mat& d, int t) { addWeighted(a, 0.7, Scalar(1, 2, 3), 0.3, 0.1, d, t); }}};
    for (int type : {KX_8UC1, KX_8SC2, KX_8UC3})
        for (int dtype : {-1, KX_32F})
            for (const auto& op : operations) {
                // The division rounds 1024 / (8 * cn) up: a block has 128, 64 or 43 pixels for 1,
                // 2 or 3 channels. The one pixel beyond 100 blocks becomes a last block of its
                // own.
                const int cn = KX_MAT_CN(type), block = (1023 + 8 * cn) / (8 * cn), n = 100 * block + 1;
                const Mat a = inner(noise({4, n + 2}, type));
                Mat dst, expected;
                op.run(a, dst, dtype);
                for (int y = 0; y < 2; y++)
                    for (int x = 0; x < n; x += block) {
                        const Range columns(x, std::min(x + block, n));
                        // Run on the block alone, the operation shows what the long row must
                        // contain there, including the single pixel at its end.
                        op.run(a.row(y).colRange(columns), expected, dtype);
                        ASSERT_TRUE(same(dst.row(y).colRange(columns), expected))
                            << op.name << ", type " << type << ", block at " << x;
                    }
            }
}

// Rows of a few values are computed together. Each has the results that it has by itself, and nothing beside them
// changes.
TEST(Arithm, ManyShortRows) {
    const std::function<void(const Mat& a, const Mat& b, Mat& dst)> operations[] = {
        [](auto& a, auto&, auto& d) { a.convertTo(d, KX_32S); },
        [](auto& a, auto&, auto& d) { a.convertTo(d, KX_8U, 0.5, 1); },
        [](auto& a, auto&, auto& d) { a.convertTo(d, KX_32F, 0.1, 1 / 3.); },
        [](auto& a, auto& b, auto& d) { multiply(a, b, d, 0.5, KX_32S); },
        [](auto& a, auto& b, auto& d) { addWeighted(a, 0.1, b, 0.3, 1 / 3., d); },
        [](auto& a, auto&, auto& d) { divide(7, a, d); },
        [](auto& a, auto&, auto& d) { multiply(a, 1.5, d); },
        [](auto& a, auto&, auto& d) { subtract(300.5, a, d, noArray(), KX_32S); },
        [](auto& a, auto& b, auto& d) { d.create(a.size(), KX_64F), d.setTo(0), add(a, b, d, b > 50, KX_64F); },
        [](auto& a, auto&, auto& d) { compare(a, 60, d, CMP_LT); },
        [](auto& a, auto&, auto& d) { a.copyTo(d); },
        [](auto& a, auto&, auto& d) { d.create(a.size(), KX_16U), d.setTo(300); }};
    for (int depth : {KX_8U, KX_32S, KX_32F, KX_64F})
        for (int width : {1, 3, 7, 13, 31})
            for (const auto& op : operations) {
                // Both operands are views of wider arrays and start at different columns. Their
                // rows are therefore not contiguous, and the gaps between them differ. In floating
                // point the factor brings in halves.
                const Mat a = Mat(numbers({2100, 40}, depth, 1) * 0.5).colRange(5, 5 + width);
                const Mat b = numbers({2100, 33}, depth, 2).colRange(1, 1 + width);
                Mat type, row;
                // Run once to learn the type of the result, which the frame below needs.
                op(a, b, type);
                // A column of 77 on each side of the destination reveals writes beyond either end
                // of a row.
                const Mat frame(2100, width + 2, type.type(), Scalar(77));
                Mat dst = frame.colRange(1, 1 + width);
                op(a, b, dst);
                ASSERT_EQ(countNonZero(frame.col(0) != 77) + countNonZero(frame.col(width + 1) != 77), 0);
                // Every 41st of the 2100 rows is compared, 52 of them in all.
                for (int y = 0; y < a.rows; y += 41) {
                    row.release();
                    op(a.row(y), b.row(y), row);
                    ASSERT_TRUE(same(dst.row(y), row)) << "operation " << &op - operations << ", depth " << depth
                                                       << ", width " << width << ", row " << y;
                }
            }
}

TEST(Arithm, DestinationIsAnOperand) {
    const Mat a = numbers({9, 77}, KX_8UC3, 1), b = numbers({9, 77}, KX_8UC3, 2), mask = halfMask({9, 77});
    Mat sum, wide, x = a.clone(), y = b.clone();
    add(a, b, sum);
    add(a, b, wide, noArray(), KX_32F);
    // The destination is the first operand here and the second one in the next call; both must
    // match the sum computed apart.
    add(x, b, x);
    add(a, y, y);
    EXPECT_TRUE(same(x, sum) && same(y, sum));
    x = a.clone();
    add(x, x, x, noArray(), KX_32F);  // gets a new buffer
    EXPECT_TRUE(same(x, combined(a, a, KX_32F, std::plus<>())));
    x = a.clone();
    add(x, b, x, noArray(), KX_32F);
    EXPECT_TRUE(same(x, wide));

    Mat maskAsResult = mask.clone(), expected(a.size(), a.type(), Scalar());
    // The result has three channels and the mask one, so the destination needs a new buffer while
    // its old contents are still in use as the mask.
    add(a, b, maskAsResult, maskAsResult);  // created, so 0 where nothing is selected
    sum.copyTo(expected, mask);
    EXPECT_TRUE(same(maskAsResult, expected));

    // Views may overlap.
    const Rect place(2, 2, 70, 6);
    // The expectations are computed into separate arrays before anything overlaps; from here on
    // wide holds a mask.
    subtract(a(place), b(place), sum);
    inRange(a(place), 20, 90, wide);
    // The destination lies a row below the source, a pixel to its right, or above and to its left.
    // So the source is overwritten both ahead of the reading and behind it, and no single order of
    // copying suits all three.
    for (const Point shift : {Point(0, 1), Point(1, 0), Point(-2, -1)}) {
        x = a.clone();
        subtract(x(place), b(place), x(place + shift));
        EXPECT_TRUE(same(x(place + shift), sum));
        x = a.clone();
        // A header of one channel over the memory of x, 3 * 77 bytes wide. The rectangle counts
        // bytes here and not pixels, and the mask lands on source pixels that are part of the same
        // call.
        const Mat inside = Mat(9, 3 * 77, KX_8U, x.data)(place + shift);
        inRange(x(place), 20, 90, inside);
        EXPECT_TRUE(same(inside, wide));
    }

    std::vector<double> number = {5};  // grows
    // The vector is the scalar and the destination at once. Growing to 1000 values moves it to
    // other memory, so the 5 must have been read before.
    add(Mat(1, 1000, KX_64F, Scalar(1)), number, number);
    EXPECT_EQ(number, std::vector<double>(1000, 6));

    // The same bytes read as two types are two operands.
    const Mat bytes(1, 300, KX_8U, Scalar(200)), asSigned(1, 300, KX_8S, bytes.data);
    add(bytes, asSigned, sum, noArray(), KX_16S);
    // The byte 200 reads as -56 when signed. Taking the shared address for one operand used twice
    // would give 400 or -112.
    EXPECT_EQ(sum.at<short>(299), 200 - 56);
}

TEST(Arithm, DeviceSideArrays) {
    const Mat a = numbers({5, 9}, KX_32FC1, 1), b = numbers({5, 9}, KX_32FC1, 2);
    UMat x, y, smaller;
    a.copyTo(x);
    b.copyTo(y);
    // The same function runs on UMat operands; its result is then mapped for reading and compared
    // with plain arithmetic on the host arrays.
    min(x, y, smaller);
    EXPECT_TRUE(
        same(smaller.getMat(READ_ACCESS), combined(a, b, KX_32F, [](double p, double q) { return std::min(p, q); })));
}

TEST(Arithm, EmptyArrays) {
    // Starts with elements, so that being empty afterwards is the work of the call.
    Mat dst(2, 2, KX_8U);
    add(Mat(), Mat(), dst);
    EXPECT_TRUE(dst.empty());
    add(Mat(0, 5, KX_8UC(300)), 1.5, dst);
    EXPECT_TRUE(dst.empty());
    // A zero among the sizes of a three-dimensional array leaves no elements, though the others
    // are not 0.
    const int none[] = {3, 0, 4};
    bitwise_not(Mat(3, none, KX_32F), dst);
    EXPECT_TRUE(dst.empty());
    compare(Mat(), Mat(), dst, CMP_EQ);
    EXPECT_TRUE(dst.empty());
    Mat floats;
    // The type asked for outlives the lack of elements: floats is empty but 32F, and the absdiff
    // after it is expected to pass that on.
    add(Mat(), 1, floats, noArray(), KX_32F);
    absdiff(floats, Mat(), dst);
    EXPECT_EQ(dst.type(), KX_32F);
    EXPECT_EQ(norm(floats, Mat()), 0);

    // The three points in the result must go, as an output vector takes the size of its empty
    // input.
    std::vector<Point2f> points, result(3);
    multiply(points, 2, result);
    EXPECT_TRUE(result.empty());
    absdiff(points, points, points);
}

// Whatever holds no numbers: alone it gives an empty array of the right type, which the next operation takes as well;
// beside numbers it is refused.
TEST(Arithm, OperandsWithoutElements) {
    using Operation = void (*)(InputArray, InputArray, OutputArray);
    // The eleven functions get one signature, with their further arguments fixed, so that the
    // loops below can call them by index.
    const Operation operations[] = {
        [](InputArray a, InputArray b, OutputArray dst) { add(a, b, dst); },
        [](InputArray a, InputArray b, OutputArray dst) { subtract(a, b, dst); },
        [](InputArray a, InputArray b, OutputArray dst) { absdiff(a, b, dst); },
        [](InputArray a, InputArray b, OutputArray dst) { multiply(a, b, dst, 0.5); },
        [](InputArray a, InputArray b, OutputArray dst) { divide(a, b, dst); },
        [](InputArray a, InputArray b, OutputArray dst) { addWeighted(a, 1, b, 2, 3, dst); },
        [](InputArray a, InputArray b, OutputArray dst) { min(a, b, dst); },
        [](InputArray a, InputArray b, OutputArray dst) { max(a, b, dst); },
        [](InputArray a, InputArray b, OutputArray dst) { bitwise_and(a, b, dst); },
        [](InputArray a, InputArray b, OutputArray dst) { bitwise_or(a, b, dst); },
        [](InputArray a, InputArray b, OutputArray dst) { bitwise_xor(a, b, dst); },
    };
    const Mat numbers(3, 4, KX_32FC2, Scalar(1, 2));
    const std::vector<Point2f> points;
    const std::vector<std::vector<Point2f>> lists(1);
    Mat emptied = numbers.clone(), untyped = numbers.clone();
    // Drops the elements; the checks below rely on the type staying.
    emptied.release();
    Mat_<Point2f> typed, movedFrom = numbers.clone();
    std::vector<Mat> kept;
    // Moving takes the data out of both arrays. The typed one is expected to keep its element
    // type, the other to behave like Mat().
    kept.push_back(std::move(movedFrom));
    kept.push_back(std::move(untyped));  // as new
    const struct {
        const char* what;
        Mat operand;
    } cases[] = {
        {"a vector", _InputArray(points).getMat()},
        {"a vector in a vector", _InputArray(lists).getMat(0)},
        {"an array of a vector", Mat(points)},
        {"a typed array", typed},
        {"a view without rows", numbers.rowRange(1, 1)},
        {"a view without columns", numbers.colRange(4, 4)},
        {"a released array", emptied},
        {"an array of no rows", Mat(0, 4, KX_32FC2)},
    };
    for (const auto& [what, operand] : cases)
        for (size_t i = 0; i < std::size(operations); i++) {
            SCOPED_TRACE(testing::Message() << what << ", operation " << i);
            // An empty result is not enough: it must also have the type of the operands, or the
            // next operation would refuse it.
            const auto isNothing = [](const Mat& m) { return m.empty() && m.type() == KX_32FC2; };
            // The second destination has elements, and of another type; both have to give way.
            for (Mat dst : {Mat(), Mat(2, 2, KX_8U)}) {
                Mat next;
                operations[i](operand, operand, dst);
                EXPECT_TRUE(isNothing(dst));
                // The empty result becomes an operand here, once more beside the array that it
                // came from.
                operations[i](dst, operand, next);
                EXPECT_TRUE(isNothing(next));
                operations[i](operand, 2, next);
                EXPECT_TRUE(isNothing(next));
                // The number comes first this time, and next is both operand and destination.
                operations[i](2, next, next);
                EXPECT_TRUE(isNothing(next));
                std::vector<Point2f> result(3);
                next.copyTo(result);
                EXPECT_TRUE(result.empty());
            }
            // The 7 is looked at after the refused calls, which must leave the destination as it
            // was.
            Mat dst(1, 1, KX_8U, 7);
            // The last two have the type and shape of scalars. Given as arrays they are refused
            // all the same, although the bare number 2 above is accepted.
            for (const Mat& other : {numbers, Mat(1, 1, KX_64F, 2), Mat(4, 1, KX_64F, 2)}) {
                EXPECT_THROW(operations[i](operand, other, dst), Exception);
                EXPECT_THROW(operations[i](other, operand, dst), Exception);
            }
            EXPECT_THROW(operations[i](operand, Mat(), dst), Exception) << "of another type";
            EXPECT_EQ(dst.at<uchar>(0), 7);
            operations[i](untyped, Mat(), dst);
            EXPECT_TRUE(dst.empty());
            operations[i](numbers, numbers, movedFrom);
            EXPECT_EQ(movedFrom.size(), numbers.size()) << "a typed array remembers its type";
            // The call before gave movedFrom elements. They are moved out again, so the next
            // operation also starts with an emptied destination.
            kept[0] = std::move(movedFrom);
        }
}

// A mask of bits is written as in C, where numbers lose what lies beyond the element.
TEST(Arithm, BitsOfNumbers) {
    // Whole numbers lose their high bits: 0x1F0 becomes 0xF0, and 0xF0 in 8S is 240 - 256 = -16.
    // Numbers with a fraction are rounded and saturate, so 300.5 becomes 255 and not 44.
    // Floating-point elements take the number itself, and its bits are combined.
    const struct {
        int depth;
        double number, expected;
    } cases[] = {
        {KX_8U, ~1, 0xFE},      {KX_8U, ~7u, 0xF8},
        {KX_8U, -1, 0xFF},      {KX_8U, 256, 0},
        {KX_8U, 0x1F0, 0xF0},   {KX_8S, 0xF0, -16},
        {KX_8S, -129, 127},     {KX_16U, ~0xF, 0xFFF0},
        {KX_16S, 0xFF00, -256}, {KX_32S, 0xFF000000, -16777216},
        {KX_32S, 0x1p64, -1},   {KX_32S, 0xEDB88320, -306674912},
        {KX_8U, 300.5, 255},    {KX_8U, -0.6, 0},
        {KX_8U, 2.5, 2},        {KX_8U, 1e30, 255},
        {KX_8U, -INFINITY, 0},  {KX_32S, NAN, 0},
        {KX_32F, -2, -2},       {KX_64F, 1e10, 1e10},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(testing::Message() << c.number << ", depth " << c.depth);
        const Mat zeros(2, 3, KX_MAKETYPE(c.depth, 3), Scalar()), expected(2, 3, zeros.type(), Scalar::all(c.expected));
        const Mat mask = Mat_<uchar>{{0, 1, 1}, {1, 1, 0}};
        Mat dst, selected;
        // Exclusive or with zeros gives the number just as the element holds it.
        bitwise_xor(zeros, c.number, dst);
        EXPECT_TRUE(same(dst, expected));
        bitwise_or(Scalar::all(c.number), zeros, dst);
        EXPECT_TRUE(same(dst, expected));
        // The expected value combined with its own number is itself again; the new destination has
        // to hold 0 where the mask does.
        bitwise_and(expected, c.number, selected, mask);
        dst = Scalar();
        expected.copyTo(dst, mask);
        EXPECT_TRUE(same(selected, dst));
    }
}

TEST(Arithm, BitsOfAnyType) {
    for (int type : {KX_8UC3, KX_32FC1, KX_16FC2, KX_64FC(5)}) {
        const Mat a = inner(noise({3, 4}, type, 1)), b = inner(noise({3, 4}, type, 2)), mask(1, 2, KX_8U, Scalar(1));
        // Leaves only the second of the two elements selected.
        mask.data[0] = 0;
        const Mat expected(1, 2, type, Scalar());
        Mat dst;
        const auto holds = [&](auto f) {
            const size_t esz = a.elemSize();
            // Works on the bytes from esz to 2 * esz, which are the second element whatever its
            // type. The first one stays 0 in expected, as the mask leaves it out.
            for (size_t i = esz; i < 2 * esz; i++) expected.data[i] = static_cast<uchar>(f(a.data[i], b.data[i]));
            return same(dst, expected);
        };
        bitwise_and(a, b, dst, mask);
        EXPECT_TRUE(holds(std::bit_and<int>())) << type;
        bitwise_or(a, b, dst, mask);
        EXPECT_TRUE(holds(std::bit_or<int>())) << type;
        bitwise_not(a, dst, mask);
        EXPECT_TRUE(holds([](int v, int) { return ~v; })) << type;
    }
}

TEST(Arithm, ComparesWithNumbers) {
    // All three arrays hold the same numbers, so one expectation worked out from the bytes serves
    // every depth.
    const Mat bytes = noise({3, 150}, KX_8U), shorts = converted(bytes, KX_16S), floats = converted(bytes, KX_32F);
    Mat mask;
    // Numbers between two elements, beyond the range of the type and NaN must not be rounded or
    // clamped into equality: 99.5 equals neither 99 nor 100, and 256 is above every byte.
    for (double v : {-1., 0., 0.5, 99.5, 100., 254.5, 255., 256., 1e20, double(NAN)})
        for (int code = CMP_EQ; code <= CMP_NE; code++)
            for (const Mat& m : {bytes, shorts, floats}) {
                const auto holds = [&](bool scalarFirst) {
                    for (size_t i = 0; i < bytes.total(); i++) {
                        const double a = scalarFirst ? v : bytes.data[i], b = scalarFirst ? bytes.data[i] : v;
                        // In the order of the codes again, since code is the index.
                        const bool results[] = {a == b, a > b, a >= b, a < b, a <= b, a != b};
                        if (mask.data[i] != (results[code] ? 255 : 0)) return false;
                    }
                    return true;
                };
                compare(m, v, mask, code);
                EXPECT_TRUE(holds(false)) << v << ", code " << code << ", depth " << m.depth();
                compare(v, m, mask, code);
                EXPECT_TRUE(holds(true)) << v << ", code " << code << ", depth " << m.depth();
            }

    const int limits[] = {INT_MIN, INT_MAX};
    // Both limits of int are below 2147483648. Converted to int first, the number would saturate
    // to INT_MAX, and the second comparison would fail.
    compare(Mat(1, 2, KX_32S, const_cast<int*>(limits)), 2147483648., mask, CMP_LT);
    EXPECT_TRUE(mask.data[0] && mask.data[1]);
    compare(Mat(1, 1, KX_8UC(5), Scalar()), 255.5, mask, CMP_LE);  // more channels than a scalar has numbers
    EXPECT_EQ(mask.data[4], 255);
    compare(Mat(1, 1, KX_8UC3, Scalar(10, 20, 30)), Scalar(10, 20, 30), mask, CMP_EQ);  // the first number counts
    EXPECT_TRUE(mask.data[0] && !mask.data[1] && !mask.data[2]);
}

TEST(Arithm, InRange) {
    const double inf = INFINITY;
    // For integer elements the bounds are rounded: 10.5 and 20.5 become 10 and 20. Floating-point
    // elements are compared with the bound itself, so from 10.5 on the first whole number is 11.
    // An upper bound of -1 must select no byte; clamped to 0 it would let the zeros in.
    const struct {
        int type;
        Scalar lower, upper;
        // A range from 1 to 0 stands for a channel that nothing fits, as with bounds beyond the
        // type or NaN.
        std::array<double, 3> from, to;  // what it comes to for whole numbers from 0 to 255
    } cases[] = {
        {KX_8UC3, {0, 0, 0}, {255, 255, 100}, {0, 0, 0}, {255, 255, 100}},
        {KX_8UC1, {10.5}, {20.5}, {10}, {20}},
        {KX_8UC1, {-10}, {300}, {0}, {255}},
        {KX_8UC1, {-10}, {-1}, {1}, {0}},
        {KX_16SC2, {100, 1e9}, {200, 2e9}, {0, 1}, {255, 0}},
        {KX_32FC1, {10.5}, {inf}, {11}, {255}},
        {KX_64FC3, {50, 50, 50}, {200, 200, NAN}, {0, 0, 1}, {255, 255, 0}},
        {KX_32SC1, {-3e9}, {99}, {0}, {99}},
        {KX_8SC1, {-200}, {99.4}, {0}, {99}},
        {KX_16UC2, {-1.4, 99.6}, {70000, 200}, {0, 100}, {255, 200}},
        {KX_8UC1, {NAN}, {200}, {1}, {0}},
        {KX_32SC2, {0, -5}, {99, NAN}, {0, 1}, {99, 0}},
    };
    for (const auto& c : cases) {
        const int cn = KX_MAT_CN(c.type);
        const Mat bytes = inner(noise({5, 433}, KX_8UC(cn))), src = converted(bytes, KX_MAT_DEPTH(c.type));
        // An element passes if all its channels do: the mask starts at 255, and one channel
        // outside its range clears it.
        Mat mask, expected(src.size(), KX_8U, Scalar(255));
        for (size_t i = 0; i < bytes.total(); i++)
            for (int k = 0; k < cn; k++)
                if (element(bytes, i)[k] < c.from[k] || element(bytes, i)[k] > c.to[k]) expected.data[i] = 0;
        inRange(src, c.lower, c.upper, mask);
        EXPECT_TRUE(same(mask, expected)) << c.type << ", " << c.lower[0] << " to " << c.upper[0];
        // Makes arrays of the bounds in the type of src. They hold the whole limits, so the same
        // mask is expected as from the scalars.
        const auto each = [&src](const auto& v) { return Mat(src.size(), src.type(), Scalar(v[0], v[1], v[2])); };
        inRange(src, each(c.from), each(c.to), mask);
        EXPECT_TRUE(same(mask, expected)) << c.type << ", arrays of " << c.from[0] << " and " << c.to[0];
    }

    // Five channels are more than a Scalar has numbers for, so the bounds are arrays here, and
    // with three dimensions.
    const Mat a = noise({4, 5, 70}, KX_8UC(5), 1), lower = noise({4, 5, 70}, KX_8UC(5), 2),
              upper(3, a.size.p, a.type());
    std::memset(upper.data, 220, upper.total() * 5);
    Mat mask;
    inRange(a, lower, upper, mask);
    for (size_t i = 0; i < a.total(); i++) {
        bool inside = true;
        // The five bytes that start at 5 * i are the channels of element i; one of them outside is
        // enough to clear its mask.
        for (size_t k = 5 * i; k < 5 * i + 5; k++) inside &= lower.data[k] <= a.data[k] && a.data[k] <= 220;
        ASSERT_EQ(mask.data[i], inside ? 255 : 0);
    }
}

TEST(Arithm, Errors) {
    // Beside a, b differs in its size and c in its depth, while half has an element type that the
    // functions called below refuse.
    const Mat a(3, 4, KX_8U, Scalar(1)), b(3, 5, KX_8U), c(3, 4, KX_16S), half(3, 4, KX_16F), mask3(3, 4, KX_8UC3);
    const Mat color(3, 4, KX_8UC3), column(3, 1, KX_64F), one(1, 1, KX_8U);
    Mat dst;
    EXPECT_ERROR(-209,
                 "The operation is neither 'array op array' (where arrays have the same size and the same number of "
                 "channels), nor 'array op scalar', nor 'scalar op array'",
                 add(a, b, dst));
    // A single element has the size of a scalar, but this one is a byte, and scalars have to be
    // doubles.
    EXPECT_ERROR(-215, "type2 == KX_64F && (sz2.height == 1 || sz2.height == 4)", add(one, a, dst));
    // In ScalarOperands max accepts a column of three doubles; add wants one row or four.
    EXPECT_ERROR(-215, "type2 == KX_64F && (sz2.height == 1 || sz2.height == 4)", add(color, column, dst));
    EXPECT_ERROR(-5,
                 "When the input arrays in add/subtract/multiply/divide functions have different types, the output "
                 "array type must be explicitly specified",
                 add(a, c, dst));
    EXPECT_ERROR(-215, "(mtype == KX_8UC1 || mtype == KX_8SC1) && _mask.sameSize(*psrc1)", add(a, a, dst, mask3));
    EXPECT_ERROR(-215, "func != 0", add(half, half, dst));
    // The operands are fine here; it is the result type for which there is no function.
    EXPECT_ERROR(-215, "func != 0", multiply(a, a, dst, 1, KX_16F));

    EXPECT_ERROR(-209,
                 "The operation is neither 'array op array' (where arrays have the same size and type), nor 'array op "
                 "scalar', nor 'scalar op array'",
                 min(a, c, dst));
    EXPECT_ERROR(-215, "(mtype == KX_8U || mtype == KX_8S) && _mask.sameSize(*psrc1)", bitwise_and(a, a, dst, b));
    EXPECT_ERROR(-215, "func != 0", max(half, half, dst));

    EXPECT_ERROR(-215, "op == CMP_LT || op == CMP_LE || op == CMP_EQ || op == CMP_NE || op == CMP_GE || op == CMP_GT",
                 compare(a, a, dst, 6));
    EXPECT_ERROR(-215, "_src1.empty() == _src2.empty()", compare(a, Mat(), dst, 0));
    EXPECT_ERROR(-209,
                 "The operation is neither 'array op array' (where arrays have the same size and the same type), nor "
                 "'array op scalar', nor 'scalar op array'",
                 compare(a, b, dst, 0));
    EXPECT_ERROR(-215, "func != 0", compare(half, 1., dst, 0));

    EXPECT_ERROR(-215, "! _src.empty()", inRange(Mat(), a, a, dst));
    EXPECT_ERROR(-209, "The lower boundary is neither an array of the same size and same type as src, nor a scalar",
                 inRange(a, b, 1., dst));
    EXPECT_ERROR(-209, "The upper boundary is neither an array of the same size and same type as src, nor a scalar",
                 inRange(a, 1., b, dst));
    // The bounds must be both scalars or both arrays.
    EXPECT_ERROR(-215, "lbScalar == ubScalar", inRange(a, 1., a, dst));
    EXPECT_ERROR(-215, "func != 0", inRange(half, 1., 2., dst));
    // The refused calls up to here have not created the destination.
    EXPECT_TRUE(dst.empty());
    // An array of one element cannot match the size of src, so it is taken as a scalar, but its
    // byte does not go with the double of the other bound.
    EXPECT_ERROR(-215, "lb.type() == ub.type()", inRange(a, 1., one, dst));
}
