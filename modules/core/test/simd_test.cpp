/*
 * Loads repeatable noise into 32-byte vectors, applies an operation, copies the result out with
 * lanes and compares it with scalar arithmetic on the same numbers. The check templates take the
 * lane type, and where needed a shift or channel count, so that the tests can run one model over
 * several types. Some operations work on each 16 bytes separately, and the index formulas in their
 * models follow that division.
 */
#include "core/src/numbers/simd.hpp"

#include <random>

#include "core/src/numbers/interleave.hpp"
#include "test.hpp"

// Every function that has an instruction of its own on some processor, against the same thing lane by lane.

using namespace kx::simd;

namespace {

// The shift by 0 to 31 bits makes small numbers common. Without it an int from 0 to 255 would turn
// up about once in 16 million numbers, and saturating conversions would hardly ever keep a value.
// The seed makes a failure repeatable.
template <class T>
std::vector<T> noise(int n, unsigned seed = 1) {
    std::mt19937 random(seed);
    std::vector<T> v(n);
    for (T& x : v) x = (T)(random() >> (random() % 32));  // all magnitudes
    return v;
}

template <class T>
std::vector<T> lanes(Vec<T> v) {
    std::vector<T> out(Vec<T>::lanes);
    store(out.data(), v);
    return out;
}

// Two wide vectors fill one narrow vector, the first giving its lower lanes. Values outside the
// range of T go to the nearest limit.
template <class S, class T>
void checkNarrow() {
    const auto a = noise<S>(2 * Vec<S>::lanes);
    const auto r = lanes(narrow<Vec<T>>(load<Vec<S>>(&a[0]), load<Vec<S>>(&a[Vec<S>::lanes])));
    for (size_t i = 0; i < a.size(); i++) EXPECT_EQ(r[i], kx::saturate_cast<T>(a[i])) << a[i];
}

template <class T>
void checkWiden() {
    constexpr int half = Vec<T>::lanes / 2;
    const auto a = noise<T>(2 * half);
    const auto v = load<Vec<T>>(&a[0]);
    const auto low = lanes(widenLow(v)), high = lanes(widenHigh(v));
    for (int i = 0; i < half; i++) {
        EXPECT_EQ(low[i], a[i]);
        EXPECT_EQ(high[i], a[i + half]);
    }
    // Takes just the first 8 lanes, however many a holds, and converts them to float.
    const auto f = lanes(loadAs<f32x8>(&a[0]));
    for (int i = 0; i < 8; i++) EXPECT_EQ(f[i], a[i]);
}

template <class T>
void checkSaturated() {
    constexpr int n = Vec<T>::lanes;
    const auto a = noise<T>(2 * n);
    const auto sums = lanes(addSaturated(load<Vec<T>>(&a[0]), load<Vec<T>>(&a[n])));
    const auto differences = lanes(subSaturated(load<Vec<T>>(&a[0]), load<Vec<T>>(&a[n])));
    for (int i = 0; i < n; i++) {
        // The small types are promoted to int, so the model itself can't wrap: for bytes, 200 +
        // 100 is 300 and becomes 255, and 100 - 200 becomes 0.
        EXPECT_EQ(sums[i], kx::saturate_cast<T>(a[i] + a[n + i]));
        EXPECT_EQ(differences[i], kx::saturate_cast<T>(a[i] - a[n + i]));
    }
}

// Both shifts cut a window of n lanes out of low followed by high. With 4 lanes and N = 1,
// shiftDown gives lanes 1 to 4 of the eight and shiftUp gives lanes 3 to 6.
template <class T, int N>
void checkShift() {
    constexpr int n = Vec<T>::lanes;
    const auto a = noise<T>(2 * n);
    const auto low = load<Vec<T>>(&a[0]), high = load<Vec<T>>(&a[n]);
    const auto down = lanes(shiftDown<N>(low, high)), up = lanes(shiftUp<N>(high, low));
    for (int i = 0; i < n; i++) {
        EXPECT_EQ(down[i], a[i + N]) << sizeof(T) << " bytes, " << N;
        EXPECT_EQ(up[i], a[n + i - N]) << sizeof(T) << " bytes, " << N;
    }
}

template <class T>
void checkOrder() {
    constexpr int n = Vec<T>::lanes;
    // The shift is a template argument, so a fold expression runs through them instead of a loop.
    // N = 0 and N = n are included, where the result is one of the inputs whole.
    [&]<int... N>(std::integer_sequence<int, N...>) { (checkShift<T, N>(), ...); }
    (std::make_integer_sequence<int, n + 1>());

    const auto a = noise<T>(n);
    const auto v = load<Vec<T>>(&a[0]);
    // As n is a power of two and 5 is odd, each lane is fetched once; with 8 lanes the order is 0,
    // 5, 2, 7, 4, 1, 6, 3.
    const auto gathered = lanes(gather<Vec<T>>([&](int i) { return &a[i * 5 % n]; })), swapped = lanes(swapHalves(v));
    const uint32_t above = bits(v > splat<Vec<T>>(100));
    for (int i = 0; i < n; i++) {
        EXPECT_EQ(gathered[i], a[i * 5 % n]);
        EXPECT_EQ(swapped[i], a[(i + n / 2) % n]);
        EXPECT_EQ(above >> i & 1, a[i] > 100) << sizeof(T) << " bytes, lane " << i;
    }
    // No bits may be set beyond the last lane. The shift is done in two steps because with 32
    // lanes a single shift by 32 would be undefined for a 32-bit number.
    EXPECT_EQ(above >> (n - 1) >> 1, 0u);

    if constexpr (sizeof(T) >= 4) {
        Vec<T> rows[n];
        // Each lane holds its own place number, so a wrong move is visible: with 8 lanes, row 1
        // has 10 in lane 2 before the transposition and 17 after it.
        for (int i = 0; i < n; i++)
            for (int k = 0; k < n; k++) rows[i].part[k / Vec<T>::partLanes][k % Vec<T>::partLanes] = (T)(i * n + k);
        transpose(rows);
        for (int i = 0; i < n; i++)
            for (int k = 0; k < n; k++) EXPECT_EQ(rows[i][k], (T)(k * n + i));
    }
}

// Splits pixels into one vector for each channel and joins them again. The planes are checked in
// between, as two matching mistakes would cancel out in the round trip.
template <class T, int CN>
void checkChannels() {
    constexpr int n = Vec<T>::lanes;
    const auto pixels = noise<T>(n * CN);
    Vec<T> planes[CN];
    loadChannels(&pixels[0], planes);
    for (int c = 0; c < CN; c++)
        for (int i = 0; i < n; i++) EXPECT_EQ(planes[c][i], pixels[i * CN + c]) << sizeof(T) << " bytes, " << CN;
    std::vector<T> back(n * CN);
    storeChannels(&back[0], planes);
    EXPECT_EQ(back, pixels);
}

}  // namespace

TEST(Simd, NarrowsAndWidens) {
    checkNarrow<int16_t, uint8_t>();
    checkNarrow<int16_t, int8_t>();
    checkNarrow<uint16_t, uint8_t>();
    checkNarrow<int32_t, uint16_t>();
    checkNarrow<int32_t, int16_t>();
    checkNarrow<uint32_t, uint16_t>();
    checkWiden<uint8_t>();
    checkWiden<int8_t>();
    checkWiden<uint16_t>();
    checkWiden<int16_t>();

    // Four vectors of int go into one of bytes, and numbers far beyond 16 bits must still end at
    // the right limit.
    const auto a = noise<int>(32);
    const auto v = [&](int i) { return load<s32x8>(&a[i]); };
    const auto u = lanes(narrow<u8x32>(v(0), v(8), v(16), v(24)));
    const auto s = lanes(narrow<s8x32>(v(0), v(8), v(16), v(24)));
    for (int i = 0; i < 32; i++) {
        EXPECT_EQ(u[i], kx::saturate_cast<uint8_t>(a[i]));
        EXPECT_EQ(s[i], kx::saturate_cast<int8_t>(a[i]));
    }

    const u8x32 b = load<u8x32>(noise<uint8_t>(32).data()), zero{};  // widened by zipping, and back
    // Zipping with zero twice follows each byte with three zero bytes, which on a little-endian
    // processor is the same number as a 32-bit integer.
    const u8x32 low = zipLow(b, zero), high = zipHigh(b, zero);
    const auto again = lanes(narrowHalves<u8x32>(as<s32x8>(zipLow(low, zero)), as<s32x8>(zipHigh(low, zero)),
                                                 as<s32x8>(zipLow(high, zero)), as<s32x8>(zipHigh(high, zero))));
    EXPECT_EQ(again, lanes(b));
}

TEST(Simd, RoundsLikeTheScalars) {
    // Among these are halves, numbers no int can hold, the greatest float below 2^31, 2147483520,
    // and 0.49999997, which would become 1 if a half were added in float and the rest cut off.
    const float a[16] = {2.5f, -2.5f, 3.5f, NAN,    INFINITY,     -INFINITY,     3e9f,       -3e9f,
                         0.5f, -0.5f, -0.f, 1e-40f, 2147483520.f, -2147483648.f, 16777216.f, 0.49999997f};
    for (int at : {0, 8}) {
        const auto r = lanes(roundToInt(load<f32x8>(a + at)));
        for (int i = 0; i < 8; i++) EXPECT_EQ(r[i], kxRound(a[at + i])) << a[at + i];
    }
    for (int i = 0; i < 8; i++) {
        EXPECT_EQ(sqrt(splat<f32x8>(i))[i], std::sqrt((float)i));
        EXPECT_EQ(sqrt(splat<f64x4>(i))[i % 4], std::sqrt((double)i));
    }
    const float x = 1 + 0x1p-12f;  // x * x needs one bit more than a float has
    // The exact square is 1 + 2^-11 + 2^-24. Rounding it before the addition would lose the last
    // term and give 0 instead of 2^-24.
    EXPECT_EQ(fma(splat<f32x8>(x), splat<f32x8>(x), splat<f32x8>(-(1 + 0x1p-11f)))[5], 0x1p-24f);
}

TEST(Simd, MovesLanes) {
    checkOrder<uint8_t>();
    checkOrder<uint16_t>();
    checkOrder<int32_t>();
    checkOrder<float>();
    checkOrder<double>();
}

TEST(Simd, FixedPoint) {
    for (unsigned seed = 1; seed <= 100; seed++) {
        auto a = noise<int16_t>(16, seed), b = noise<int16_t>(16, seed + 100);
        // Two factors of -32768 are avoided in this lane: their rounded product would be 32768,
        // one more than an int16_t holds.
        a[0] = -32768;  // the extremes that are allowed
        b[0] = 32767;
        s16x16 v = load<s16x16>(&a[0]), w = load<s16x16>(&b[0]);
        keep(v);
        const auto high = lanes(mulHigh(v, w)), rounded = lanes(mulHighRounded(v, w));
        const auto unsignedHigh = lanes(mulHigh(as<u16x16>(v), as<u16x16>(w)));
        // The size of -32768 doesn't fit a signed lane either, so the result is read as unsigned,
        // where the same bits mean 32768.
        const auto mean = lanes(roundedMean(as<u16x16>(v), as<u16x16>(w))), size = lanes(as<u16x16>(abs(v)));
        const auto byteMean = lanes(roundedMean(as<u8x32>(v), as<u8x32>(w))),
                   byteSize = lanes(as<u8x32>(abs(as<s8x32>(v))));
        // Masking the signed factors to 0 to 63 keeps each sum of two products within 16 bits: 2 *
        // 255 * 63 is 32130, while factors of 127 could reach 64770.
        const auto pairs = lanes(mulAddPairs(as<u8x32>(v), as<s8x32>(w) & splat<s8x32>(63)));
        const auto u = lanes(as<u8x32>(v)), t = lanes(as<u8x32>(w));
        for (int i = 0; i < 16; i++) {
            EXPECT_EQ(high[i], a[i] * b[i] >> 16);
            EXPECT_EQ(rounded[i], (a[i] * b[i] + 16384) >> 15) << a[i] << " * " << b[i];
            // The factors are widened to uint32_t because 65535 * 65535 would overflow an int.
            EXPECT_EQ(unsignedHigh[i], (uint32_t)(uint16_t)a[i] * (uint16_t)b[i] >> 16);
            EXPECT_EQ(mean[i], ((uint16_t)a[i] + (uint16_t)b[i] + 1) / 2);
            EXPECT_EQ(size[i], std::abs(a[i]));
            EXPECT_EQ(pairs[i], u[2 * i] * (t[2 * i] & 63) + u[2 * i + 1] * (t[2 * i + 1] & 63));
        }
        for (int i = 0; i < 32; i++) {
            EXPECT_EQ(byteMean[i], (u[i] + t[i] + 1) / 2);
            EXPECT_EQ(byteSize[i], std::abs((int8_t)u[i]));
        }
    }
}

TEST(Simd, SumsMasksAndOrder) {
    const auto a = noise<uint8_t>(32, 1), b = noise<uint8_t>(32, 2);
    auto index = noise<uint8_t>(32, 3);
    // An index is either 255, which must give a zero byte, or 0 to 15, which picks a byte from the
    // same 16 bytes: index 3 in lane 20 fetches byte 19.
    for (auto& i : index) i = i & 64 ? 255 : i & 15;
    const auto va = load<u8x32>(&a[0]), vb = load<u8x32>(&b[0]);
    const auto shuffled = lanes(shuffleBytes(va, load<u8x32>(&index[0])));
    for (int i = 0; i < 32; i++) EXPECT_EQ(shuffled[i], index[i] < 16 ? a[i / 16 * 16 + index[i]] : 0);

    // Each group of 8 bytes gives one sum of its absolute differences.
    const auto sums = lanes(sumAbsDiff(va, vb));
    for (int i = 0; i < 32; i += 8) {
        unsigned sum = 0;
        for (int k = i; k < i + 8; k++) sum += std::abs(a[k] - b[k]);
        EXPECT_EQ(sums[i / 8], sum);
    }
    const auto s = noise<int16_t>(32);
    const auto pairs = lanes(mulAddPairs(load<s16x16>(&s[0]), load<s16x16>(&s[16])));
    for (int i = 0; i < 8; i++) EXPECT_EQ(pairs[i], s[2 * i] * s[16 + 2 * i] + s[2 * i + 1] * s[17 + 2 * i]);

    // For n = 16 the large number lies just behind the loaded lanes, so first returns the lane
    // count. Both constants exceed 32767 on purpose: as signed numbers 40000 would be -25536, and
    // lanes of zero would wrongly count as greater.
    for (int n = 0; n <= 16; n++) {  // one lane is set, then none
        std::vector<uint16_t> v(17);
        v[n] = 60000;
        const auto mask = load<u16x16>(&v[0]) > splat<u16x16>(40000);
        EXPECT_EQ(first(mask), n);
        EXPECT_EQ(any(mask), n < 16);
    }
}

// What pairs of lanes give, wherever the processor keeps them.
template <class Sum, class T>
void checkProducts(T most) {
    // half is the number of lanes in 8 bytes: 4 for int16_t and 8 for uint8_t.
    constexpr int n = Vec<T>::lanes, half = 16 / sizeof(T) / 2;
    auto a = noise<T>(n, 4), b = noise<T>(n, 5);
    const auto x = load<Vec<T>>(&a[0]), y = load<Vec<T>>(&b[0]);
    std::vector<MaskLane<T>> factors(n);
    // Even places hold the factor for a, odd ones the factor for b. With 90 and 30, bytes give at
    // most 255 * 120 + 5 = 30605, which an int16_t still holds.
    for (int i = 0; i < n; i++) factors[i] = static_cast<MaskLane<T>>(i % 2 ? most : most / 3);
    Vec<T> first = x, second = y;
    // Starting from 5 shows that the products are added to the sums and don't replace them.
    Vec<Sum> low = splat<Vec<Sum>>(5), high = low;
    pairUp(first, second);
    addProducts(low, high, first, second, load<Vec<MaskLane<T>>>(&factors[0]));
    const auto l = lanes(low), h = lanes(high);
    for (int i = 0; i < n; i++) {
        // Each 16 bytes send their first half to low and their second to high. For int16_t, lanes
        // 0 to 3 and 8 to 11 land in low, 4 to 7 and 12 to 15 in high; lane 9 is found at place 5
        // of low.
        const int place = i / (2 * half) * half + i % half;
        EXPECT_EQ((i / half % 2 ? h : l)[place], static_cast<Sum>(5 + a[i] * factors[0] + b[i] * factors[1]));
    }
}

template <class T>
void checkTotal() {
    const auto a = noise<T>(32, 6), b = noise<T>(32, 7);
    // The 8 is the starting 1 of each of the eight lanes. Only the total is compared, so it stays
    // open which lane receives which product.
    int expected = 8, total = 0;
    for (int i = 0; i < 32; i++) expected += a[i] * b[i];
    s32x8 sums = splat<s32x8>(1);
    addAllProducts(sums, load<Vec<T>>(&a[0]), load<Vec<T>>(&b[0]));
    for (int lane : lanes(sums)) total += lane;
    EXPECT_EQ(total, expected);
}

TEST(Simd, SumsOfProducts) {
    checkProducts<int32_t, int16_t>(9000);
    checkProducts<int16_t, uint8_t>(90);
    checkTotal<uint8_t>();
    checkTotal<int8_t>();

    const auto a = noise<int16_t>(16, 8), b = noise<int16_t>(16, 9);
    const auto u = load<s16x16>(&a[0]), v = load<s16x16>(&b[0]);
    s16x16 p = u, q = v;
    s32x8 low{}, high{};
    pairUp(p, q);
    // The zipped pairs serve as their own factors, so each sum is a * a + b * b.
    addProducts(low, high, p, q, p, q);
    const auto l = lanes(low), h = lanes(high);
    const auto upper = lanes(upperHalves(as<s32x8>(u), as<s32x8>(v)));
    const auto pairs = lanes(addPairs(splat<u16x16>(3), as<u8x32>(u))), bytes = lanes(as<u16x16>(u));
    s16x16 lowBytes = splat<s16x16>(1), highBytes = lowBytes;
    // Read as bytes, the factors alternate between 100 and 0, yet every byte of u is expected
    // times 100.
    addProducts(lowBytes, highBytes, as<u8x32>(u), as<s8x32>(splat<u16x16>(100)));
    const auto neighbours = lanes(addPairs(as<s32x8>(u), as<s32x8>(v))), first = lanes(as<s32x8>(u)),
               second = lanes(as<s32x8>(v));
    for (int i = 0; i < 8; i++) {
        const auto& from = i < 4 ? first : second;
        // The sum of two ints may overflow, so the model adds as unsigned, where wrapping is
        // defined.
        EXPECT_EQ(neighbours[i], static_cast<int>(unsigned(from[i % 4 * 2]) + unsigned(from[i % 4 * 2 + 1])));
    }
    const auto lb = lanes(lowBytes), hb = lanes(highBytes);
    const auto single = lanes(as<u8x32>(u));
    for (int i = 0; i < 16; i++) {
        EXPECT_EQ((i % 8 < 4 ? l : h)[i / 8 * 4 + i % 4], a[i] * a[i] + b[i] * b[i]);
        // The odd 16-bit lanes are the upper halves of the 32-bit ones. In each 16 bytes four come
        // from a and then four from b: lane 5 is b[3], lane 9 is a[11].
        EXPECT_EQ(upper[i], (i % 8 < 4 ? a : b)[i / 8 * 8 + i % 4 * 2 + 1]);
        EXPECT_EQ(pairs[i], 3 + (bytes[i] & 255) + (bytes[i] >> 8));
        // lowBytes covers the first 8 of each 16 bytes and highBytes the other 8, so for i = 9
        // these are bytes 17 and 25.
        EXPECT_EQ(lb[i], 1 + 100 * single[i / 8 * 16 + i % 8]);
        EXPECT_EQ(hb[i], 1 + 100 * single[i / 8 * 16 + 8 + i % 8]);
    }
}

TEST(Simd, SaturatesSums) {
    checkSaturated<uint8_t>();
    checkSaturated<int8_t>();
    checkSaturated<uint16_t>();
    checkSaturated<int16_t>();
}

TEST(Simd, Channels) {
    checkChannels<uint8_t, 2>();
    checkChannels<uint8_t, 3>();
    checkChannels<uint8_t, 4>();
    checkChannels<uint8_t, 6>();
    checkChannels<uint8_t, 8>();
    checkChannels<uint16_t, 2>();
    checkChannels<uint16_t, 3>();
    checkChannels<uint16_t, 4>();
    checkChannels<uint16_t, 6>();
    checkChannels<uint32_t, 2>();
    checkChannels<uint32_t, 3>();
    checkChannels<uint32_t, 4>();
    checkChannels<uint64_t, 2>();
}
