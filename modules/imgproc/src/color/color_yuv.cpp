// Colors as luma and two differences from it, red minus luma and blue minus luma, with one of each for every pixel.
//
// Integers are computed in fixed point with 14 fraction bits.
#include "core/src/numbers/interleave.hpp"
#include "imgproc/src/color/conversion.hpp"
#include "imgproc/src/color/luma.hpp"
#include "kestrix2/imgproc/hal/color.hpp"

namespace kx::hal {

namespace {

using namespace simd;

// What scales the differences of red and of blue; and back, what these add to red, to green (red's, blue's) and to
// blue.
template <class T>
struct Coefficients {
    T toDifference[2], toColor[4];
};
// The integers are the floats below times 16384, rounded: 0.713 * 16384 = 11681.8 gives 11682.
// Both tables must change together, or integer and float images get different colors.
constexpr Coefficients<int> ycrcbInt = {{11682, 9241}, {22987, -11698, -5636, 29049}};
constexpr Coefficients<int> yuvInt = {{14369, 8061}, {18678, -9519, -6472, 33292}};
constexpr Coefficients<float> ycrcbFloat = {{0.713f, 0.564f}, {1.403f, -0.714f, -0.344f, 1.773f}};
constexpr Coefficients<float> yuvFloat = {{0.877f, 0.492f}, {1.14f, -0.581f, -0.395f, 2.032f}};

// The code knows one order of channels, blue first and blue's difference before red's: others are brought to it and
// back.
struct Order {
    // Swapping undoes itself, so the same call serves after loading and before storing. A fourth
    // channel stays in its place.
    template <class V, size_t n>
    KX_SIMD_INLINE void arrangeColors(V (&v)[n]) const {
        if (redFirst) std::swap(v[0], v[2]);
    }
    // Luma in v[0] never moves; red's difference directly follows it in memory only with ycrcb.
    template <class V, size_t n>
    KX_SIMD_INLINE void arrangeDifferences(V (&v)[n]) const {
        if (ycrcb) std::swap(v[1], v[2]);
    }

    bool redFirst, ycrcb;
};

// ---- Bytes ----

s16x16 widen(u8x32 v, bool high) { return as<s16x16>(high ? zipHigh(v, u8x32{}) : zipLow(v, u8x32{})); }

// (v * c + 8192) >> 14, where c may take more than 16 bits.
struct Factor {
    // Splits c into the nearest multiple of 16384 and a remainder from -8192 to 8191, which fits
    // 16 bits even when doubled. For c = 29049, whole is 2 and rest is 2 * (29049 - 32768) =
    // -7438.
    explicit Factor(int c)
        : whole(splat<s16x16>(static_cast<int16_t>((c + 8192) >> 14))),
          rest(splat<s16x16>(static_cast<int16_t>(2 * (c - ((c + 8192) >> 14 << 14))))) {}
    // Doubling rest makes up for the high product dropping 15 bits instead of 14. With c = 29049
    // and v = 100 this is 200 + ((-743800 + 16384) >> 15) = 200 - 23 = 177, the same as (2904900 +
    // 8192) >> 14.
    KX_SIMD_INLINE s16x16 operator()(s16x16 v) const { return v * whole + mulHighRounded(v, rest); }

    s16x16 whole, rest;
};

template <int scn>
void toLuma(const uint8_t* src, uint8_t* dst, int width, const Order& o) {
    const Coefficients<int>& c = o.ycrcb ? ycrcbInt : yuvInt;
    const Luma<14> luma(InOrder(fixedLuma, o.redFirst).w);
    const Factor ofRed(c.toDifference[0]), ofBlue(c.toDifference[1]);
    const s16x16 middle = splat<s16x16>(128);
    forBlocks<32, scn, 3>(src, dst, width, [&](const uint8_t* p, uint8_t* q) KX_INLINED {
        u8x32 in[scn], out[3];
        loadChannels(p, in);
        s16x16 y[2];
        // The weights are in memory order, so this has to precede arrangeColors; after it, red's
        // weight would meet blue whenever redFirst is set.
        luma(in, y);
        out[0] = narrowHalves<u8x32>(y[0], y[1]);
        o.arrangeColors(in);
        const auto difference = [&](u8x32 v, const Factor& f) {
            // The half of v must be the one that y[high] was computed from. Where a color equals
            // luma, as in gray, the result is exactly 128.
            const auto half = [&](bool high) { return f(widen(v, high) - y[high]) + middle; };
            return narrowHalves<u8x32>(half(false), half(true));
        };
        out[2] = difference(in[2], ofRed);
        out[1] = difference(in[0], ofBlue);
        o.arrangeDifferences(out);
        storeChannels(q, out);
    });
}

template <int dcn>
void toColor(const uint8_t* src, uint8_t* dst, int width, const Order& o) {
    const auto& c = (o.ycrcb ? ycrcbInt : yuvInt).toColor;
    const Factor toRed(c[0]), toBlue(c[3]);
    // Each 32-bit lane holds both factors of green, red's in the lower half and blue's in the
    // upper. Without the mask, the sign bits of the negative c[1] would overwrite c[2]. Both fit
    // 16 bits, so green needs no Factor.
    const s16x16 toGreen = as<s16x16>(splat<s32x8>((c[1] & 0xFFFF) | c[2] * 65536)), middle = splat<s16x16>(128);
    forBlocks<32, 3, dcn>(src, dst, width, [&](const uint8_t* p, uint8_t* q) {
        u8x32 in[3], out[dcn];
        loadChannels(p, in);
        o.arrangeDifferences(in);
        s16x16 red[2], green[2], blue[2];
        for (int k = 0; k < 2; k++) {
            const s16x16 y = widen(in[0], k), dr = widen(in[2], k) - middle, db = widen(in[1], k) - middle;
            // The sum can leave the range of a byte until it is narrowed: with ycrcb, y = 255 and
            // dr = 127 give 255 + 178 = 433.
            red[k] = y + toRed(dr);
            blue[k] = y + toBlue(db);
            s16x16 a = dr, b = db;
            // Starting from 8192 rounds the sum of both products once, not each of them. With
            // ycrcb, dr = 10 and db = 20 give (8192 - 116980 - 112720) >> 14 = -14.
            s32x8 low = splat<s32x8>(8192), high = low;
            pairUp(a, b);
            addProducts(low, high, a, b, toGreen);
            green[k] = y + narrowHalves<s16x16>(low >> 14, high >> 14);
        }
        out[2] = narrowHalves<u8x32>(red[0], red[1]);
        out[1] = narrowHalves<u8x32>(green[0], green[1]);
        out[0] = narrowHalves<u8x32>(blue[0], blue[1]);
        if constexpr (dcn == 4) out[3] = splat<u8x32>(255);
        o.arrangeColors(out);
        storeChannels(q, out);
    });
}

// ---- 16 bits ----

template <int scn>
void toLuma(const uint16_t* src, uint16_t* dst, int width, const Order& o) {
    const Coefficients<int>& c = o.ycrcb ? ycrcbInt : yuvInt;
    // Blue comes first here whatever the source, because the channels are arranged before luma is
    // computed, unlike in the version for bytes.
    const InOrder weights(fixedLuma, false);
    const auto all = [](int v) { return splat<s32x8>(v); };
    forBlocks<16, scn, 3>(src, dst, width, [&](const uint16_t* p, uint16_t* q) {
        u16x16 in[scn], out[3];
        loadChannels(p, in);
        o.arrangeColors(in);
        s32x8 y[2], dr[2], db[2];
        for (int k = 0; k < 2; k++) {
            const auto v = [&](int i) { return as<s32x8>(k ? widenHigh(in[i]) : widenLow(in[i])); };
            y[k] = (v(0) * all(weights.w[0]) + v(1) * all(weights.w[1]) + v(2) * all(weights.w[2]) + all(8192)) >> 14;
            // The middle, 32768, is added before the shift along with the rounding half. The sum
            // still fits a signed 32-bit lane: 65535 * 14369 + 536879104 is about 1.48 billion.
            const s32x8 offset = all((32768 << 14) + 8192);
            dr[k] = ((v(2) - y[k]) * all(c.toDifference[0]) + offset) >> 14;
            db[k] = ((v(0) - y[k]) * all(c.toDifference[1]) + offset) >> 14;
        }
        out[0] = narrow<u16x16>(y[0], y[1]);
        out[2] = narrow<u16x16>(dr[0], dr[1]);
        out[1] = narrow<u16x16>(db[0], db[1]);
        o.arrangeDifferences(out);
        storeChannels(q, out);
    });
}

template <int dcn>
void toColor(const uint16_t* src, uint16_t* dst, int width, const Order& o) {
    const auto& c = (o.ycrcb ? ycrcbInt : yuvInt).toColor;
    const auto all = [](int v) { return splat<s32x8>(v); };
    forBlocks<16, 3, dcn>(src, dst, width, [&](const uint16_t* p, uint16_t* q) {
        u16x16 in[3], out[dcn];
        loadChannels(p, in);
        o.arrangeDifferences(in);
        s32x8 red[2], green[2], blue[2];
        for (int k = 0; k < 2; k++) {
            const auto v = [&](int i) { return as<s32x8>(k ? widenHigh(in[i]) : widenLow(in[i])); };
            // The differences reach down to -32768, which times the largest factor, 33292, is
            // about -1.09 billion, so 32-bit products suffice without Factor.
            const s32x8 y = v(0), dr = v(2) - all(32768), db = v(1) - all(32768), half = all(8192);
            red[k] = y + ((dr * all(c[0]) + half) >> 14);
            green[k] = y + ((db * all(c[2]) + dr * all(c[1]) + half) >> 14);
            blue[k] = y + ((db * all(c[3]) + half) >> 14);
        }
        out[2] = narrow<u16x16>(red[0], red[1]);
        out[1] = narrow<u16x16>(green[0], green[1]);
        out[0] = narrow<u16x16>(blue[0], blue[1]);
        if constexpr (dcn == 4) out[3] = splat<u16x16>(65535);
        o.arrangeColors(out);
        storeChannels(q, out);
    });
}

// ---- Floats: groups of four pixels add up in another order than the single ones at the end ----

template <int scn>
void toLuma(const float* src, float* dst, int width, const Order& o) {
    const Coefficients<float>& c = o.ycrcb ? ycrcbFloat : yuvFloat;
    const InOrder weights(kx::luma, o.redFirst);
    const auto all = [](float v) { return splat<f32x8>(v); };
    // The product of channel `first` is rounded by itself, then that of `second` is fused onto it,
    // so exchanging the two can change the last bit of luma.
    const auto convert = [&](int first, int second) {
        return [&, first, second](const float* p, float* q) {
            f32x8 in[scn], out[3];
            loadChannels(p, in);
            const f32x8 two = fma(in[second], all(weights.w[second]), in[first] * all(weights.w[first]));
            const f32x8 y = out[0] = fma(in[2], all(weights.w[2]), two);
            o.arrangeColors(in);
            out[2] = fma(in[2] - y, all(c.toDifference[0]), all(0.5f));
            out[1] = fma(in[0] - y, all(c.toDifference[1]), all(0.5f));
            o.arrangeDifferences(out);
            storeChannels(q, out);
        };
    };
    // A width of 10 gives 8 pixels to the first call and 2 to the second. The split counts in
    // fours even though the blocks have 8 pixels.
    const ptrdiff_t groups = width - width % 4;
    forBlocks<8, scn, 3>(src, dst, groups, convert(0, 1));
    forBlocks<8, scn, 3>(src + groups * scn, dst + groups * 3, width - groups, convert(1, 0));
}

template <int dcn>
void toColor(const float* src, float* dst, int width, const Order& o) {
    const auto& c = (o.ycrcb ? ycrcbFloat : yuvFloat).toColor;
    const auto all = [](float v) { return splat<f32x8>(v); };
    const auto convert = [&](bool grouped) {
        return [&, grouped](const float* p, float* q) {
            f32x8 in[3], out[dcn];
            loadChannels(p, in);
            o.arrangeDifferences(in);
            const f32x8 y = in[0], dr = in[2] - all(0.5f), db = in[1] - all(0.5f);
            out[2] = fma(dr, all(c[0]), y);
            // Both forms are the same formula but round differently: groups join the two
            // differences before adding luma, while the remaining pixels start from luma. Using
            // one form for all would change last digits.
            out[1] = grouped ? y + fma(dr, all(c[1]), db * all(c[2])) : fma(dr, all(c[1]), fma(db, all(c[2]), y));
            out[0] = fma(db, all(c[3]), y);
            if constexpr (dcn == 4) out[3] = all(1);
            o.arrangeColors(out);
            storeChannels(q, out);
        };
    };
    const ptrdiff_t groups = width - width % 4;
    forBlocks<8, 3, dcn>(src, dst, groups, convert(true));
    forBlocks<8, 3, dcn>(src + groups * 3, dst + groups * dcn, width - groups, convert(false));
}

}  // namespace

// Steps are in bytes, the width in pixels. The pointer type that forColorRows passes selects the
// overload of toLuma, and the result has three channels even if scn is 4.
void cvtBGRtoYUV(const uchar* src, size_t srcStep, uchar* dst, size_t dstStep, int width, int height, int depth,
                 int scn, bool redFirst, bool ycrcb) {
    const Order order{redFirst, ycrcb};
    forColorRows(src, srcStep, dst, dstStep, height, depth, scn,
                 [&]<int from>(const auto* s, auto* d) { toLuma<from>(s, d, width, order); });
}

// With dcn 4, alpha is filled with 255, 65535 or 1, depending on the depth.
void cvtYUVtoBGR(const uchar* src, size_t srcStep, uchar* dst, size_t dstStep, int width, int height, int depth,
                 int dcn, bool redFirst, bool ycrcb) {
    const Order order{redFirst, ycrcb};
    forColorRows(src, srcStep, dst, dstStep, height, depth, dcn,
                 [&]<int to>(const auto* s, auto* d) { toColor<to>(s, d, width, order); });
}

}  // namespace kx::hal
