/*
 * Checks floating-point arithmetic done in software against the processor's own and against fixed
 * patterns. The typed tests run for float and double: the fixture draws operands, they are wrapped
 * in the software type, and same() compares the results bit by bit, taking one NaN for as good as
 * another. The other tests are tables for what this comparison leaves open: which NaN comes out,
 * how rounding to integers saturates, and the exact results of functions such as exp and pow.
 */
#include "kestrix2/core/softfloat.hpp"

#include <cmath>
#include <limits>
#include <random>

#include "test.hpp"

namespace {

using kx::softdouble;
using kx::softfloat;

template <class Native>
class SoftFloatTest : public testing::Test {
public:
    using Soft = kx::SoftFloat<Native>;
    using Bits = typename Soft::Bits;

    // Any pattern at all, the borders of the format, halves, and numbers of similar size, whose sums cancel.
    Native number() {
        constexpr int fractionBits = std::numeric_limits<Native>::digits - 1;
        const Bits bits = static_cast<Bits>(random()), sign = bits & Soft(-Native(0)).bits();
        const Bits fraction = bits & ((Bits(1) << fractionBits) - 1);
        switch (random() % 8) {
            case 0:
                return Native(Soft::fromBits(bits));
            case 1:
                // The exponent field stays zero, so these are subnormal numbers or zeros, and the
                // random shift spreads them over many sizes.
                return Native(Soft::fromBits(sign | fraction >> random() % fractionBits));
            case 2:
                // Patterns just below infinity are the largest finite numbers, so bits % 4 picks
                // infinity or one of the three before it.
                return Native(Soft::fromBits(sign | (Soft(Native(INFINITY)).bits() - bits % 4)));
            case 3:
                // Whole numbers and halves from -31.5 to 31.5, which bring ties to the rounding.
                return static_cast<Native>(static_cast<int>(bits) % 64) / 2;
            default:
                // The bits of 1 to 8 bring the exponents 0 to 3 and the fraction is ORed in, so
                // magnitudes lie from 1 to just below 16.
                return Native(Soft::fromBits(sign | Soft(Native(random() % 8 + 1)).bits() | fraction));
        }
    }

    // The seed is fixed and the fixture is new for each test, so a failure returns with the same
    // operands on the next run.
    std::mt19937_64 random{1};
};
using Natives = testing::Types<float, double>;
TYPED_TEST_SUITE(SoftFloatTest, Natives);

// Processors differ in the bits of a NaN, so any will do.
template <class Native>
bool same(kx::SoftFloat<Native> soft, Native native) {
    // Comparing bits also tells -0 from +0. Only a NaN differs from itself.
    return native == native ? soft.bits() == kx::SoftFloat<Native>(native).bits() : soft != soft;
}

TYPED_TEST(SoftFloatTest, ComputesLikeTheHardware) {
    using Soft = kx::SoftFloat<TypeParam>;
    for (int i = 0; i < 100000; i++) {
        const TypeParam x = this->number(), y = this->number(), z = this->number();
        const Soft a(x), b(y), c(z);
        int quotient;  // not asked of std::remainder, which is wrong for some tiny numbers on Android
        const TypeParam remainder = std::remquo(x, y, &quotient);  // whose zeros may have the wrong sign
        // A zero remainder has the sign of x, which copysign restores below: for x = -4 and y = 2
        // it must be -0. std::fma rounds once, so mulAdd may not round the product first.
        const struct {
            const char* operation;
            Soft soft;
            TypeParam native;
        } results[] = {
            {"x + y", a + b, x + y},
            {"x - y", a - b, x - y},
            {"x * y", a * b, x * y},
            {"x / y", a / b, x / y},
            {"remainder", a % b, remainder == 0 ? std::copysign(remainder, x) : remainder},
            {"x * y + z", mulAdd(a, b, c), std::fma(x, y, z)},
            {"sqrt(x)", sqrt(a), std::sqrt(x)},
        };
        for (const auto& r : results) {
            ASSERT_TRUE(same(r.soft, r.native)) << r.operation << std::hexfloat << " with " << x << ", " << y << ", "
                                                << z << ": " << TypeParam(r.soft) << " instead of " << r.native;
        }
        ASSERT_TRUE((a == b) == (x == y) && (a < b) == (x < y) && (a <= b) == (x <= y) && (a > 1) == (x > 1))
            << std::hexfloat << x << " compared with " << y;
    }
}

TYPED_TEST(SoftFloatTest, ConvertsLikeTheHardware) {
    using Soft = kx::SoftFloat<TypeParam>;
    // Clamps while still in double, which holds 2^31 - 1 exactly, because casting a value outside
    // the range of int is undefined. Infinities end at the limits too; a NaN must not get here.
    const auto saturated = [](double v) { return static_cast<int>(std::min(std::max(v, -0x1p31), 0x1p31 - 1)); };
    for (int i = 0; i < 100000; i++) {
        // A shift by 0 to 63 gives numbers of every length, from those that fit the fraction to
        // those that must be rounded.
        const uint64 n = this->random() >> this->random() % 64;
        ASSERT_TRUE(same(Soft(n), static_cast<TypeParam>(n))) << n;
        ASSERT_TRUE(same(Soft(static_cast<int64>(n)), static_cast<TypeParam>(static_cast<int64>(n)))) << n;
        ASSERT_TRUE(same(Soft(static_cast<int>(n)), static_cast<TypeParam>(static_cast<int>(n)))) << n;

        const TypeParam x = this->number();
        const Soft a(x);
        using Other = std::conditional_t<sizeof x == 4, double, float>;
        const kx::SoftFloat<Other> other = a;
        ASSERT_TRUE(same(other, static_cast<Other>(x))) << std::hexfloat << x;
        if (x != x) continue;
        ASSERT_EQ(kxRound(a), saturated(std::nearbyint(x))) << x;
        ASSERT_EQ(kxFloor(a), saturated(std::floor(x))) << x;
        ASSERT_EQ(kxCeil(a), saturated(std::ceil(x))) << x;
        ASSERT_EQ(kxTrunc(a), saturated(std::trunc(x))) << x;
    }
}

// Ties go to the even neighbour, 2.5 to 2 and -3.5 to -4. 1e19 lies above 2^63, about 9.2e18, and
// saturates; a NaN of either sign gives the largest integer.
TEST(SoftFloat, RoundsTo64Bits) {
    const struct {
        double x;
        int64 rounded;
    } cases[] = {{2.5, 2},          {-3.5, -4},         {0x1p62, int64(1) << 62}, {-0x1p63, INT64_MIN},
                 {1e19, INT64_MAX}, {-1e19, INT64_MIN}, {NAN, INT64_MAX},         {-NAN, INT64_MAX}};
    for (const auto& c : cases) EXPECT_EQ(kxRound64(softdouble(c.x)), c.rounded) << c.x;
    EXPECT_EQ(kxRound(softfloat(-NAN)), INT_MAX);
}

TEST(SoftFloat, ChoosesTheNaN) {
    const softfloat one(1.f), zero, inf(INFINITY);
    const softfloat signalling = softfloat::fromBits(0x7F800001), quiet = softfloat::fromBits(0xFFC00002);
    // An invalid operation on numbers gives 0xFFC00000. A NaN operand is passed on with its sign
    // and payload and made quiet by the bit 0x00400000, so 0x7F800001 becomes 0x7FC00001. Of two
    // NaNs the earlier operand wins, but zero times infinity in mulAdd gives 0xFFC00000 even if
    // the addend is a NaN.
    const struct {
        softfloat result;
        uint32_t bits;
    } cases[] = {
        {inf - inf, 0xFFC00000},
        {zero * inf, 0xFFC00000},
        {zero / zero, 0xFFC00000},
        {inf / inf, 0xFFC00000},
        {one % zero, 0xFFC00000},
        {inf % one, 0xFFC00000},
        {sqrt(-one), 0xFFC00000},
        {one + signalling, 0x7FC00001},
        {signalling * quiet, 0x7FC00001},
        {quiet / signalling, 0xFFC00002},
        {one - quiet, 0xFFC00002},
        {sqrt(signalling), 0x7FC00001},
        {mulAdd(inf, one, -inf), 0xFFC00000},
        {mulAdd(zero, inf, quiet), 0xFFC00000},
        {mulAdd(one, quiet, signalling), 0xFFC00002},
        {mulAdd(one, one, signalling), 0x7FC00001},
    };
    for (const auto& c : cases) EXPECT_EQ(c.result.bits(), c.bits) << "case " << &c - cases;
    // Widening moves the payload up by 29 bits, so 1 becomes 0x20000000; narrowing moves it back
    // and drops the lowest bits. Both set the quiet bit.
    EXPECT_EQ(softdouble(signalling).bits(), 0x7FF8000020000000);
    EXPECT_EQ(softfloat(softdouble::fromBits(0xFFF0000020000001)).bits(), 0xFFC00001);
}

// Functions are close to the true value and the same everywhere, so the patterns are exact.
TEST(SoftFloat, FunctionsOfDouble) {
    const auto d = [](double x) { return softdouble(x); };
    const struct {
        softdouble result;
        uint64 bits;
    } cases[] = {
        {exp(d(0)), 0x3FF0000000000000},
        {exp(d(-0.72)), 0x3FDF26F2EF268C11},
        {exp(d(700.5)), 0x7F18625C7D4F5678},
        {exp(d(-INFINITY)), 0},
        {exp(d(3000)), 0x7FF0000000000000},
        {exp(d(-NAN)), 0x7FFFFFFFFFFFFFFF},
        {log(d(1)), 0},
        {log(d(10)), 0x40026BB1BBB55515},
        {log(d(1.999)), 0x3FE62A2A2863E471},
        {log(d(-0.0)), 0xFFF0000000000000},
        {log(d(-1)), 0x7FFFFFFFFFFFFFFF},
        {log(d(INFINITY)), 0x7FF0000000000000},
        {sin(d(0.5)), 0x3FDEAEE8744B05F0},
        {sin(d(2)), 0x3FED18F6EAD1B446},
        {sin(d(-3)), 0xBFC210386DB6D557},
        {sin(d(-1e10)), 0x3FDF334B0B22015F},
        {sin(d(-0.0)), 0x8000000000000000},
        {sin(d(M_PI)), 0x8000000000000000},
        {cos(d(0)), 0x3FF0000000000000},
        {cos(d(0.79)), 0x3FE685E69C8569AE},
        {cos(d(2.5)), 0xBFE9A2F7EF858B7E},
        {cos(d(INFINITY)), 0x7FFFFFFFFFFFFFFF},
        {pow(d(-1), d(0x1p31)), 0xBFF0000000000000},
    };
    for (const auto& c : cases) EXPECT_EQ(c.result.bits(), c.bits) << "case " << &c - cases;
    // Near -741.7 neighbouring doubles are about 1.1e-13 apart, so the tolerance allows some nine
    // steps.
    EXPECT_NEAR(double(log(d(0x1p-1070))), -1070 * M_LN2, 1e-12);  // a subnormal number
}

TEST(SoftFloat, FunctionsOfFloat) {
    const auto f = [](float x) { return softfloat(x); };
    const float inf = INFINITY;
    const struct {
        softfloat result;
        float expected;
    } cases[] = {
        {exp(f(1.3f)), 0x1.d5ab82p+1f},
        {exp(f(-3000)), 0},
        {log(f(1.999f)), 0x1.62a2a2p-1f},
        {log(f(0.1f)), -0x1.26bb1cp+1f},
        {cbrt(f(8)), 2},
        {cbrt(f(0.125f)), 0.5f},
        {cbrt(f(-27)), -2.9999998f},
        {cbrt(f(100)), 0x1.290fcap+2f},
        {cbrt(f(-0.f)), 0},
        {cbrt(f(-inf)), -inf},
        {cbrt(f(0x1p-147f)), 0x1p-49f},
        {pow(f(2), f(10)), 1024},
        {pow(f(2), f(-2)), 0.25f},
        {pow(f(-2), f(3)), -8},
        {pow(f(-2), f(0.5f)), NAN},
        {pow(f(0), f(-1)), inf},
        {pow(f(-0.f), f(3)), 0},
        {pow(f(-inf), f(3)), inf},
        {pow(f(NAN), f(0)), 1},
        {pow(f(1), f(inf)), NAN},
        {pow(f(-1), f(-inf)), NAN},
        {pow(f(0.5f), f(-inf)), inf},
        {pow(f(2), f(-inf)), 0},
        {pow(f(2), f(0.5f)), 0x1.6a09e6p+0f},
    };
    // Rows that expect NAN accept any NaN, the others demand the exact bits.
    for (const auto& c : cases)
        EXPECT_TRUE(same(c.result, c.expected)) << "case " << &c - cases << std::hexfloat << ": " << float(c.result);
}

}  // namespace
