#include "imgproc/src/geometry/interpolation.hpp"

#include "core/src/numbers/elementary.cpp"  // which the library keeps to itself
#include "test.hpp"

using namespace kx;

template <int taps>
void expectSoundTables() {
    const auto& table = SubpixelWeights<taps>::table();
    for (int entry = 0; entry < 1024; entry++) {
        float x[taps], y[taps];
        interpolationWeights<taps>(entry % 32 / 32.f, x);
        interpolationWeights<taps>(entry / 32 / 32.f, y);
        int sum = 0;
        for (int k = 0; k < taps * taps; k++) {
            const float w = y[k / taps] * x[k % taps];
            ASSERT_EQ(table.exact[entry][k], w);
            ASSERT_NEAR(table.fixed[entry][k], w * 32768, 12) << taps << " taps, entry " << entry;
            sum += table.fixed[entry][k];
        }
        ASSERT_EQ(sum, 32768) << taps << " taps, entry " << entry;
    }
}

TEST(Interpolation, Weights) {
    float w[8];
    interpolationWeights<4>(0.5f, w);
    const float cubic[] = {-3 / 32.f, 19 / 32.f, 19 / 32.f, -3 / 32.f};
    EXPECT_TRUE(std::equal(cubic, cubic + 4, w));
    interpolationWeights<8>(0.25f, w);
    for (int i = 0; i < 8; i++) {  // sinc(d) * sinc(d / 4), but for a common factor close to 1
        const double d = 3.25 - i, a = 3.141592653589793 * d;
        EXPECT_NEAR(w[i], std::sin(a) * std::sin(a / 4) * 4 / (a * a), 0.003) << i;
    }
    for (float x : {0.f, 0x1p-23f, 1 - 0x1p-24f, 1.f}) {  // the pixels themselves, and as good as those
        interpolationWeights<8>(x, w);
        for (int i = 0; i < 8; i++) EXPECT_EQ(w[i], i == 3 + std::round(x));
    }
    expectSoundTables<2>();
    expectSoundTables<4>();
    expectSoundTables<8>();
    // What rounding changed comes behind the middle: 1 is no 16-bit fraction.
    EXPECT_EQ(SubpixelWeights<4>::table().fixed[0][5], 32767);
    EXPECT_EQ(SubpixelWeights<4>::table().fixed[0][10], 1);
}
