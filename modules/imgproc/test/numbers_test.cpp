/*
 * Checks the saturating fixed-point types and the casts that turn numbers into pixel types. One
 * table holds raw results beside the numbers they must equal. The casts run on whole vectors and
 * on single values, and both must agree. A cast's vector form stops at 32-bit lanes, so the
 * narrowing after it belongs to what is compared.
 */
#include "imgproc/src/numbers/casts.hpp"
#include "imgproc/src/numbers/fixed_point.hpp"
#include "test.hpp"

using namespace kx;

TEST(FixedPoint, ClampsAndRounds) {
    using U16 = ufixedpoint16;
    using S32 = fixedpoint32;
    using S64 = fixedpoint64;
    // As fixedpoint64 keeps 32 fractional bits, half is 0.5: times a raw 1 it gives 2^31 / 2^32,
    // which rounds to 1.
    constexpr int64_t largest = INT64_MAX, smallest = INT64_MIN, half = int64_t(1) << 31;
    // ufixedpoint16 has 8 fractional bits: 300 * 255 = 76500 stops at 65535, and 128 is 0.5, which
    // becomes 1.
    const struct {
        int64_t result, expected;
    } cases[] = {
        {(U16{300} * uchar(255)).raw, 65535},
        {(U16{60000} + U16{6000}).raw, 65535},
        {(U16{5} - U16{6}).raw, 0},
        {U16{128}.to<uchar>(), 1},  // halves go up
        {U16{65535}.to<uchar>(), 255},
        {(U16{65535} * U16{65535}).raw, 4294836225},
        {U16::of(softdouble(0.501953125)).raw, 128},  // 128.5
        {U16::of(softdouble(-0.5)).raw, 0},
        {S32{-32768}.to<short>(), 0},
        {(S32::of(short(-32768)) + S32{-1}).raw, INT_MIN},
        {(S32::of(short(-32768)) * short(2)).raw, INT_MIN},
        {(S64{largest} + S64{1}).raw, largest},
        {(S64{smallest} - S64{1}).raw, smallest},
        {(S64{1} - S64{smallest}).raw, largest},
        {(S64::of(INT_MIN) * -2).raw, largest},
        {(S64{half} * S64{1}).raw, 1},  // halves go away from zero
        {(S64{half} * S64{-1}).raw, -1},
        {(S64{smallest} * S64{smallest}).raw, largest},
        {(S64{smallest} * S64{largest}).raw, smallest},
        {S64{largest}.to<int>(), INT_MAX},
    };
    for (const auto& c : cases) EXPECT_EQ(c.result, c.expected) << "case " << &c - cases;
}

template <class D, class Cast>
void expectLanesLikeSingles(Cast cast) {
    const float values[] = {0,        -0.5f,    0.5f,     1.5f,      254.5f,    255.5f,       -1.5f,
                            32766.5f, 32767.5f, 65534.5f, 65535.5f,  -32768.5f, 3e9f,         -3e9f,
                            1e30f,    -1e30f,   INFINITY, -INFINITY, NAN,       2147483648.f, -2147483648.f};
    for (float v : values) {
        const simd::s32x8 lanes = cast(simd::splat<simd::f32x8>(v));
        D narrowed;
        // Four vectors of ints fill one of bytes, two fill one of 16-bit numbers. The lanes are
        // all alike, so the first speaks for them.
        if constexpr (sizeof(D) == 1)
            narrowed = simd::narrow<simd::Vec<D>>(lanes, lanes, lanes, lanes)[0];
        else
            narrowed = simd::narrow<simd::Vec<D>>(lanes, lanes)[0];
        EXPECT_EQ(narrowed, cast(v)) << v;
    }
}

TEST(Casts, TreatVectorsLikeSingleValues) {
    expectLanesLikeSingles<uchar>(Cast<float, uchar>());
    expectLanesLikeSingles<ushort>(Cast<float, ushort>());
    expectLanesLikeSingles<short>(Cast<float, short>());
    expectLanesLikeSingles<uchar>(TruncatingCast<uchar>());
    expectLanesLikeSingles<short>(TruncatingCast<short>());
    // Cut toward zero; rounding would give -2.
    EXPECT_EQ(TruncatingCast<short>()(-1.9f), -1);
    // With 16 fractional bits this is -0.5, and halves go up.
    EXPECT_EQ(FixedPtCast<uchar>(16)(-32768), 0);
    EXPECT_EQ(FixedPtCast<uchar>(16)(98304), 2);  // 1.5
}
