/*
 * Checks the math functions against the standard library's long double ones and against recorded
 * bits. The first test draws repeatable random arguments, measures how far each double result lies
 * from the true value, demands the nearest float in single precision, and folds the double results
 * into a digest. A platform that differs in one bit therefore fails even within the error limit.
 * The second test compares the bits of results at zeros, infinities, NaN and arguments that are
 * hard to reduce.
 */
#include "core/src/numbers/elementary.cpp"  // which the library keeps to itself

#include "test.hpp"

using namespace kx;

namespace {

// A number of either sign from 2^low to 2^(high + 1).
double number(std::mt19937_64& random, int low, int high) {
    // Digits, exponent and sign are drawn in this order. The recorded digests depend on it, so a
    // swapped or added draw would change them.
    const auto digits = static_cast<double>(random() >> 11);
    // The 53 random bits make a fraction below 1, but the sum is rounded to 52 fraction bits and
    // can reach 2, hence the inclusive upper end. With low and high both 0 the magnitude lies from
    // 1 to 2.
    const double v = std::ldexp(1 + digits * 0x1p-53, low + static_cast<int>(random() % (high - low + 1)));
    return random() % 2 ? v : -v;
}

template <class T>
bool same(T a, T b) {
    // NaN differs from itself, so two of them need the second half. Zeros of opposite sign pass as
    // equal here.
    return a == b || (a != a && b != b);
}

// The distance in units of the last place, or 0 for the nearest number.
double error(double v, long double exact) {
    // Equal infinities and pairs of NaN have to leave here, since the subtraction below would make
    // NaN of them and fail the limit.
    if (same(v, static_cast<double>(exact))) return 0;
    // Near a true value of 1 the unit is 2^-52. Below 2^-1022 the numbers get no denser, so it
    // stays at 2^-1074.
    return static_cast<double>(std::abs(v - exact) / std::ldexp(1.L, std::max(std::ilogb(exact) - 52, -1074)));
}

// One of the functions in all precisions; the standard library's in the largest tells the true value.
struct Function {
    // A generic lambda without captures converts to each of the three pointers, which instantiates
    // it once per precision.
    template <class F>
    Function(const char* name_, F f) : name(name_), inDouble(f), inSingle(f), exact(f) {}

    const char* name;
    double (*inDouble)(double, double);
    float (*inSingle)(float, float);
    long double (*exact)(long double, long double);
};
// The call is both the name in messages and the body, so it has to use the parameter names x and
// y. The choice is made at compile time, so math:: is not instantiated for long double.
#define FUNCTION(call)                                          \
    Function(#call, [](auto x, [[maybe_unused]] auto y) {       \
        if constexpr (std::is_same_v<decltype(x), long double>) \
            return std::call;                                   \
        else                                                    \
            return math::call;                                  \
    })

TEST(Elementary, NearTheTrueValueAndTheSameEverywhere) {
    const struct {
        Function function;
        int xLow, xHigh, yLow, yHigh;  // exponents of the arguments
        uint64_t digest;               // of the results
    } functions[] = {
        {FUNCTION(sin(x)), -30, 1023, 0, 0, 0x3aff3d5be20bd1eb},
        {FUNCTION(cos(x)), -10, 10, 0, 0, 0x85c624465b8dc619},
        {FUNCTION(acos(x)), -20, -1, 0, 0, 0xba8f20ecb78be410},
        {FUNCTION(atan2(x, y)), -1074, 1023, -1074, 1023, 0x1db12af4dc9dc079},
        {FUNCTION(atan2(x, y)), -5, 5, -5, 5, 0x0dda1f20da578ee1},
        {FUNCTION(exp(x)), -20, 9, 0, 0, 0x16f1020c55d77714},
        {FUNCTION(log(x)), -1074, 1023, 0, 0, 0xfc09b60a12b42710},
        {FUNCTION(log10(x)), -10, 10, 0, 0, 0xeb8131202a7f9899},
        {FUNCTION(pow(x, y)), -4, 4, -8, 9, 0x1928a7421c47879b},
    };
    for (const auto& [f, xLow, xHigh, yLow, yHigh, expected] : functions) {
        // A fresh seed for each row keeps its digest independent of the rows before it.
        std::mt19937_64 random(1);
        uint64_t digest = 0;
        for (int i = 0; i < 20000; i++) {
            const double x = number(random, xLow, xHigh), y = number(random, yLow, yHigh), v = f.inDouble(x, y);
            // The 0.01 above one half lets a result miss the nearest number where the true value
            // lies almost midway between two.
            ASSERT_LT(error(v, f.exact(x, y)), 0.51) << f.name << ": " << std::hexfloat << x << ", " << y;
            // The multiplication carries a change upwards and the shift brings it back down, so a
            // differing bit spreads and the order of the results counts.
            digest = (digest ^ std::bit_cast<uint64_t>(v)) * 0x100000001b3;
            digest ^= digest >> 32;

            // Arguments beyond the range of float become 0 or infinity: 2^1000 turns infinite, and
            // its sine has to be NaN on both sides.
            const auto a = static_cast<float>(x), b = static_cast<float>(y);
            ASSERT_TRUE(same(f.inSingle(a, b), static_cast<float>(f.exact(a, b))))
                << f.name << ": " << std::hexfloat << a << ", " << b;
        }
        EXPECT_EQ(digest, expected) << f.name;
    }
}

TEST(Elementary, ExactAndSpecialValues) {
    constexpr double inf = INFINITY, pi = 0x1.921fb54442d18p+1;
    const double nan = std::numeric_limits<double>::quiet_NaN();
    // Both cosines are close to zero, the first about 2^-61, so some 60 leading bits cancel when
    // the quarter turns are taken off, and the result still needs its full 53.
    const auto nearQuarter = math::sincos(0x1.6ac5b262ca1ffp+849), nearHalf = math::sincos(0x1.b951f1572eba5p+23);
    const struct {
        double result, expected;
    } cases[] = {
        {math::sin(0.), 0},
        {math::sin(-0.), -0.},
        {math::sin(0x1p-1074), 0x1p-1074},
        {math::sin(-inf), nan},
        {math::cos(0.), 1},
        {math::cos(nan), nan},
        {math::acos(1.), 0},
        {math::acos(-1.), pi},
        {math::acos(-0.), pi / 2},
        {math::acos(nan), nan},
        {math::atan2(0., 0.), 0},
        {math::atan2(-0., 3.), -0.},
        {math::atan2(-0., -0.), -pi},
        {math::atan2(0., -3.), pi},
        {math::atan2(-3., -0.), -pi / 2},
        {math::atan2(5., 5.), pi / 4},
        {math::atan2(-5., inf), -0.},
        {math::atan2(5., -inf), pi},
        {math::atan2(inf, 5.), pi / 2},
        {math::atan2(inf, inf), pi / 4},
        {math::atan2(0x1p-1073, 0x3p-1074), 0x1.2d0ead6066395p-1},
        {math::atan2(1., nan), nan},
        {math::exp(0.), 1},
        {math::exp(-inf), 0},
        {math::exp(710.), inf},
        {math::exp(nan), nan},
        {math::log(1.), 0},
        {math::log(1 + 0x1p-52), 0x1.fffffffffffffp-53},
        {math::log(-0.), -inf},
        {math::log(inf), inf},
        {math::log(-inf), nan},
        {math::log10(1e22), 22},
        {math::pow(5.7, 1.), 5.7},
        {math::pow(2., -1074.), 0x1p-1074},
        {math::pow(-3., 33.), -5559060566555523.},
        {math::pow(-3., 0.5), nan},
        {math::pow(nan, 0.), 1},
        {math::pow(1., nan), 1},
        {math::pow(2., nan), nan},
        {math::pow(-1., inf), 1},
        {math::pow(0.5, -inf), inf},
        {math::pow(0.5, 1e300), 0},
        {math::pow(-0., -3.), -inf},
        {math::pow(-0., 4.), 0},
        {math::pow(-inf, 3.), -inf},
        {math::pow(inf, -2.), 0},
        // No other numbers come as close to a multiple of a quarter turn.
        {nearQuarter.cos, -0x1.14ae72e6ba22fp-61},
        {nearQuarter.sin, 1},
        {nearHalf.cos, -0x1.f54f5227a4e84p-60},
        {nearHalf.sin, -1},
    };
    for (const auto& c : cases) {
        // Comparing bits tells -0 from 0 and lets an expected NaN match, provided its sign and
        // payload agree too.
        EXPECT_EQ(std::bit_cast<uint64_t>(c.result), std::bit_cast<uint64_t>(c.expected))
            << "case " << &c - cases << ": " << std::hexfloat << c.result << " instead of " << c.expected;
    }
}

}  // namespace
