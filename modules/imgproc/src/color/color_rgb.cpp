// Conversions that keep colors as they are, or weigh them for gray: channel order, alpha, gray, words of 16 bits.
#include <algorithm>
#include <climits>
#include <limits>

#include "core/src/numbers/interleave.hpp"
#include "imgproc/src/color/conversion.hpp"
#include "imgproc/src/color/luma.hpp"
#include "kestrix2/imgproc/hal/color.hpp"

namespace kx::hal {

namespace {

using namespace simd;

// The alpha of a pixel that had none: 1 for floating point, otherwise the largest value, such as
// 255 for bytes.
template <class T>
constexpr T opaque = std::is_floating_point_v<T> ? T(1) : std::numeric_limits<T>::max();

// ---- Order ----

// A vector of pixels with 4 channels from whole pixels, whose bytes change places.
template <class T, int from>
KX_SIMD_INLINE simd::Vec<T> loadFour(const T* p, bool exchanged) {
    constexpr int size = sizeof(T);
    // Three quarters of a half hold the pixels of 3 channels: those of the second half end with it, to read no further.
    static constexpr auto orders = [] {
        // The first order keeps the channels, the second exchanges the outer two; b runs through
        // the 32 bytes of both.
        std::array<std::array<uint8_t, 32>, 2> table{};
        for (int b = 0; b < 64; b++) {
            // i counts values within a half of 16 bytes, c is the channel to fill and channel the
            // one it comes from. Alpha keeps its place in both orders.
            const int i = b % 16 / size, c = i % 4, channel = b / 32 && c != 3 ? 2 - c : c;
            // The second half is loaded from byte 8, but its first pixel starts at byte 12 of the
            // source, hence the 4. With bytes, 3 channels and exchange, the first result takes
            // place 2 and the fifth 1 * 3 + 2 = 5.
            const int place = (i / 4 * from + channel) * size + b % size + (from == 3 && b % 32 >= 16 ? 4 : 0);
            // An index of 128 makes the shuffle write 0, which leaves room for the alpha joined in
            // below.
            table[b / 32][b % 32] = static_cast<uint8_t>(channel < from ? place : 128);
        }
        return table;
    }();
    static constexpr auto alpha = [] {
        std::array<T, 32 / size> table{};
        // Filled only for 3 channels. With 4 the table stays 0, so that joining it doesn't alter
        // the alpha that was loaded.
        for (size_t i = 3; from == 3 && i < table.size(); i += 4) table[i] = opaque<T>;
        return table;
    }();
    // With 3 channels the halves cover bytes 0 to 15 and 8 to 23, exactly the 24 bytes of the
    // pixels in a block.
    const u8x32 v = from == 4 ? load<u8x32>(p) : loadHalves<u8x32>(p, reinterpret_cast<const uint8_t*>(p) + 8);
    return as<simd::Vec<T>>(shuffleBytes(v, load<u8x32>(&orders[exchanged])) | load<u8x32>(&alpha));
}

// Exchanges the outer ones of 3 channels. Every value comes from its own place or from two places up or down.
template <class T>
KX_SIMD_INLINE void exchange(const T* p, T* q) {
    using V = simd::Vec<T>;
    constexpr int n = V::lanes;
    // The three vectors hold n whole pixels, but a pixel may straddle two of them, so each vector
    // needs its own part of the pattern.
    static constexpr auto isChannel = [] {  // [channel][value]
        std::array<std::array<MaskLane<T>, 3 * n>, 3> table{};
        for (int i = 0; i < 3 * n; i++) table[i % 3][i] = -1;
        return table;
    }();
    const V v[] = {load<V>(p), load<V>(p + n), load<V>(p + 2 * n)};
    // The last vector is shifted rather than loaded, which would read past the block. The two
    // lanes without a source are channels 1 and 2, which never take from above.
    const V next[] = {load<V>(p + 2), load<V>(p + n + 2), shiftDown<2>(v[2])};
    // Likewise nothing before p is read: the first two values are channels 0 and 1, which never
    // take from below.
    const V previous[] = {shiftUp<2>(v[0]), load<V>(p + n - 2), load<V>(p + 2 * n - 2)};
    for (int k = 0; k < 3; k++) {
        const auto is = [&](int c) { return load<Mask<T>>(&isChannel[c][k * n]); };
        // Channel 0 takes the value two up, channel 2 the one two down, channel 1 its own: values
        // 0, 1, 2 become 2, 1, 0.
        store(q + k * n, select(is(0), next[k], select(is(2), previous[k], v[k])));
    }
}

}  // namespace

void cvtBGRtoBGR(const uchar* src, size_t srcStep, uchar* dst, size_t dstStep, int width, int height, int depth,
                 int scn, int dcn, bool redFirst) {
    KX_CheckIn("RGB2RGB", scn == 3 || scn == 4, "srccn == 3 || srccn == 4");
    KX_CheckIn("RGB2RGB", dcn == 3 || dcn == 4, "dstcn == 3 || dstcn == 4");
    withChannels<3, 4>(dcn, [&]<int to>() {
        forColorRows(src, srcStep, dst, dstStep, height, depth, scn, [=]<int from, class T>(const T* s, T* d) {
            using V = simd::Vec<T>;
            // A result with 4 channels fills one vector a block, so a block has V::lanes / 4
            // pixels, 8 for bytes. Both paths below write three vectors and take V::lanes pixels.
            if constexpr (to == 4) {
                forBlocks<V::lanes / 4, from, 4>(s, d, width,
                                                 [=](const T* p, T* q) { store(q, loadFour<T, from>(p, redFirst)); });
            } else if (from == 3 && redFirst && !kInterleaves) {
                // Without fast interleaving, exchanging in place of splitting and joining the
                // channels saves work.
                forBlocks<V::lanes, 3, 3>(s, d, width, [](const T* p, T* q) { exchange(p, q); });
            } else {
                forBlocks<V::lanes, from, 3>(s, d, width, [=](const T* p, T* q) {
                    V in[from];
                    loadChannels(p, in);
                    if (redFirst) std::swap(in[0], in[2]);
                    // A fourth channel of the source is dropped here.
                    storeChannels(q, {in[0], in[1], in[2]});
                });
            }
        });
    });
}

void cvtGraytoBGR(const uchar* src, size_t srcStep, uchar* dst, size_t dstStep, int width, int height, int depth,
                  int dcn) {
    // The source has one channel, so the number chosen at compile time is that of the result,
    // passed where other conversions pass scn.
    forColorRows(src, srcStep, dst, dstStep, height, depth, dcn, [=]<int to, class T>(const T* s, T* d) {
        using V = simd::Vec<T>;
        forBlocks<V::lanes, 1, to>(s, d, width, [](const T* p, T* q) {
            V out[to];
            out[0] = out[1] = out[2] = load<V>(p);
            if constexpr (to == 4) out[3] = splat<V>(opaque<T>);
            storeChannels(q, out);
        });
    });
}

// ---- Gray ----

namespace {

// Eight pixels a vector: the first two channels as a pair of 16 bits, then the third with nothing beside it.
template <int scn>
void toGray(const uint8_t* src, uint8_t* dst, int width, bool redFirst) {
    // The weights add up to 32768, so white stays 255. InOrder sorts them by channel, so the code
    // below needn't know which color comes first.
    const InOrder weights(ColorWeights<int>{9798, 19235, 3735}, redFirst);  // in units of 1/32768
    if constexpr (!addsNeighbours) {
        const Luma<15> luma(weights.w);
        return forBlocks<32, scn, 1>(src, dst, width, [&](const uint8_t* p, uint8_t* q) {
            u8x32 in[scn];
            s16x16 y[2];
            loadChannels(p, in);
            luma(in, y);
            store(q, narrowHalves<u8x32>(y[0], y[1]));
        });
    }
    // The multiplication adds neighbouring products, so each 32-bit lane gives channel 0 times
    // w[0] plus channel 1 times w[1]. The weights fit signed 16 bits, the largest being 19235.
    const s16x16 ofPair = as<s16x16>(splat<s32x8>(weights.w[0] | weights.w[1] << 16));
    const s16x16 ofThird = as<s16x16>(splat<s32x8>(weights.w[2]));
    static constexpr auto orders = [] {
        std::array<std::array<uint8_t, 32>, 2> table{};
        for (int b = 0; b < 32; b++) {
            // Where the pixel of this 32-bit lane starts. The 4 again makes up for the second half
            // being loaded from byte 8 while its pixels begin at byte 12.
            const int pixel = b % 16 / 4 * scn + (scn == 3 && b >= 16 ? 4 : 0);
            // Channels 0 and 1 land in the even bytes with zeros above them: for the second pixel
            // of 3 channels, bytes 4 and 6 take places 3 and 4.
            table[0][b] = static_cast<uint8_t>(b % 2 ? 128 : pixel + b % 4 / 2);
            table[1][b] = static_cast<uint8_t>(b % 4 ? 128 : pixel + 2);
        }
        return table;
    }();
    const u8x32 pair = load<u8x32>(&orders[0]), third = load<u8x32>(&orders[1]);
    forBlocks<32, scn, 1>(src, dst, width, [&](const uint8_t* p, uint8_t* q) {
        s32x8 sum[4];
        unrolled<4>([&](auto k) KX_INLINED {
            const uint8_t* const at = p + k * 8 * scn;
            const u8x32 v = scn == 4 ? load<u8x32>(at) : loadHalves<u8x32>(at, at + 8);
            // Adding 1 << 14, half a unit, before the shift rounds to nearest.
            sum[k] = (mulAddPairs(as<s16x16>(shuffleBytes(v, pair)), ofPair) +
                      mulAddPairs(as<s16x16>(shuffleBytes(v, third)), ofThird) + splat<s32x8>(1 << 14)) >>
                     15;
        });
        store(q, narrow<u8x32>(sum[0], sum[1], sum[2], sum[3]));
    });
}

template <int scn>
void toGray(const uint16_t* src, uint16_t* dst, int width, bool redFirst) {
    const InOrder weights(fixedLuma, redFirst);
    forBlocks<16, scn, 1>(src, dst, width, [&](const uint16_t* p, uint16_t* q) {
        u16x16 in[scn];
        loadChannels(p, in);
        // Sums need 32 bits, as a 16-bit value times a weight outgrows 16. They start at 8192,
        // half of the unit of 1 << 14, for rounding.
        u32x8 low = splat<u32x8>(8192), high = low;
        for (int c = 0; c < 3; c++) {
            low += widenLow(in[c]) * splat<u32x8>(weights.w[c]);
            high += widenHigh(in[c]) * splat<u32x8>(weights.w[c]);
        }
        store(q, narrow<u16x16>(low >> 14, high >> 14));
    });
}

// In groups of four pixels the products join in the order of the channels; those of single pixels begin with green.
template <int scn>
void toGray(const float* src, float* dst, int width, bool redFirst) {
    const InOrder weights(luma, redFirst);
    // Makes the step for a block with the given order of the first two products; the third channel
    // always joins last. Floating point sums depend on the order, so swapping it can change the
    // last bits.
    const auto weigh = [&](int first, int second) {
        return [&, first, second](const float* p, float* q) {
            f32x8 in[scn];
            loadChannels(p, in);
            const auto w = [&](int c) { return splat<f32x8>(weights.w[c]); };
            store(q, fma(in[2], w(2), fma(in[second], w(second), in[first] * w(first))));
        };
    };
    // A width of 10 has 8 pixels in groups and 2 single ones, which the second call handles.
    const ptrdiff_t groups = width - width % 4;
    forBlocks<8, scn, 1>(src, dst, groups, weigh(0, 1));
    forBlocks<8, scn, 1>(src + groups * scn, dst + groups, width - groups, weigh(1, 0));
}

}  // namespace

void cvtBGRtoGray(const uchar* src, size_t srcStep, uchar* dst, size_t dstStep, int width, int height, int depth,
                  int scn, bool redFirst) {
    forColorRows(src, srcStep, dst, dstStep, height, depth, scn,
                 [=]<int from>(const auto* s, auto* d) { toGray<from>(s, d, width, redFirst); });
}

// ---- Words ----
//
// Blue lies in the lowest 5 bits, then 6 bits of green or 5, then 5 of red; beside 5 bits of green the highest bit is
// set for what isn't fully transparent. Lower bits are dropped, and stay 0 on the way back.

namespace {

using Word = uint16_t;

struct Layout {
    // Any count other than 6 is taken as 5.
    explicit Layout(int greenBits) : wide(greenBits == 6) {}

    Word pack(int b, int g, int r, int a) const {
        // With 6 bits of green, blue 255, green 128 and red 8 give 31 | 32 << 5 | 1 << 11 =
        // 0x0C1F. Alpha has no place there and is ignored.
        return static_cast<Word>(wide ? b >> 3 | g >> 2 << 5 | r >> 3 << 11
                                      : b >> 3 | g >> 3 << 5 | r >> 3 << 10 | (a ? 0x8000 : 0));
    }
    // Each getter moves its bits to the top of a byte and masks off the neighbours, so 255 comes
    // back as 248, or as 252 for 6 bits of green.
    int blue(Word w) const { return w << 3 & 0xF8; }
    int green(Word w) const { return wide ? w >> 3 & 0xFC : w >> 2 & 0xF8; }
    int red(Word w) const { return w >> (wide ? 8 : 7) & 0xF8; }
    // Without a bit for alpha every pixel is opaque.
    int alpha(Word w) const { return wide || w & 0x8000 ? 255 : 0; }

    bool wide;
};

// Calls f(src, dst) for every pixel.
template <class F>
void forSinglePixels(const uchar* src, size_t srcStep, int scn, uchar* dst, size_t dstStep, int dcn, int width,
                     int height, F f) {
    for (int y = 0; y < height; y++)
        for (ptrdiff_t x = 0; x < width; x++) f(src + y * srcStep + x * scn, dst + y * dstStep + x * dcn);
}

Word readWord(const uchar* p) {
    Word w;
    // Copying bytes avoids a 16-bit access at an address that may not be aligned.
    std::memcpy(&w, p, sizeof w);
    return w;
}
void writeWord(uchar* p, Word w) { std::memcpy(p, &w, sizeof w); }

}  // namespace

void cvtBGRtoBGR5x5(const uchar* src, size_t srcStep, uchar* dst, size_t dstStep, int width, int height, int scn,
                    bool redFirst, int greenBitCount) {
    const Layout layout(greenBitCount);
    // Blue is at 0 or 2 and red at the other of the two, which b ^ 2 gives. Green is at 1 either
    // way.
    const int b = redFirst ? 2 : 0;
    forSinglePixels(src, srcStep, scn, dst, dstStep, 2, width, height, [=](const uchar* s, uchar* d) {
        // Pixels without alpha pass 0, which leaves the highest bit clear beside 5 bits of green.
        writeWord(d, layout.pack(s[b], s[1], s[b ^ 2], scn == 4 ? s[3] : 0));
    });
}

void cvtBGR5x5toBGR(const uchar* src, size_t srcStep, uchar* dst, size_t dstStep, int width, int height, int dcn,
                    bool redFirst, int greenBitCount) {
    const Layout layout(greenBitCount);
    const int b = redFirst ? 2 : 0;
    forSinglePixels(src, srcStep, 2, dst, dstStep, dcn, width, height, [=](const uchar* s, uchar* d) {
        const Word w = readWord(s);
        d[b] = static_cast<uchar>(layout.blue(w));
        d[1] = static_cast<uchar>(layout.green(w));
        d[b ^ 2] = static_cast<uchar>(layout.red(w));
        if (dcn == 4) d[3] = static_cast<uchar>(layout.alpha(w));
    });
}

void cvtBGR5x5toGray(const uchar* src, size_t srcStep, uchar* dst, size_t dstStep, int width, int height,
                     int greenBitCount) {
    const Layout layout(greenBitCount);
    forSinglePixels(src, srcStep, 2, dst, dstStep, 1, width, height, [=](const uchar* s, uchar* d) {
        const Word w = readWord(s);
        *d = static_cast<uchar>((layout.blue(w) * fixedLuma.blue + layout.green(w) * fixedLuma.green +
                                 layout.red(w) * fixedLuma.red + 8192) >>
                                14);
    });
}

void cvtGraytoBGR5x5(const uchar* src, size_t srcStep, uchar* dst, size_t dstStep, int width, int height,
                     int greenBitCount) {
    const Layout layout(greenBitCount);
    forSinglePixels(src, srcStep, 1, dst, dstStep, 2, width, height,
                    [=](const uchar* s, uchar* d) { writeWord(d, layout.pack(*s, *s, *s, 0)); });
}

// ---- Colors multiplied by alpha ----

void cvtRGBAtoMultipliedRGBA(const uchar* src, size_t srcStep, uchar* dst, size_t dstStep, int width, int height) {
    forSinglePixels(src, srcStep, 4, dst, dstStep, 4, width, height, [](const uchar* s, uchar* d) {
        const int a = s[3];
        // 200 with alpha 128 gives (25600 + 128) / 255 = 100. The largest case, 255 with 255,
        // stays 255.
        for (int c = 0; c < 3; c++) d[c] = static_cast<uchar>((s[c] * a + 128) / 255);
        d[3] = static_cast<uchar>(a);
    });
}

void cvtMultipliedRGBAtoRGBA(const uchar* src, size_t srcStep, uchar* dst, size_t dstStep, int width, int height) {
    forSinglePixels(src, srcStep, 4, dst, dstStep, 4, width, height, [](const uchar* s, uchar* d) {
        const int a = s[3];
        // With alpha 0 the huge divisor brings the quotients below 1, so the colors become 0
        // without a division by zero.
        const float divisor = static_cast<float>(a ? a : INT_MAX);  // no quotient is rounded up to a whole number
        for (int c = 0; c < 3; c++) {
            // Adding a / 2 rounds the quotient: 100 with alpha 128 gives 25564 / 128, cut to 199.
            const float quotient = static_cast<float>(s[c] * 255 + a / 2) / divisor;
            // A color above its alpha would exceed a byte: 200 with alpha 100 gives 510, which is
            // limited to 255.
            d[c] = static_cast<uchar>(std::min(static_cast<int>(quotient), 255));
        }
        d[3] = static_cast<uchar>(a);
    });
}

}  // namespace kx::hal
