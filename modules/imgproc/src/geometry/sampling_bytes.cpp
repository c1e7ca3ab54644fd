// Interpolation between bytes.
//
// The bilinear one, the most frequent, takes 64 pixels at a time. With fractions of 1/32 the weights of 2 x 2 pixels
// are products of 5-bit numbers, and everything fits 16 bits: a multiply-add of neighbouring bytes blends along a row,
// then `upper + ((lower - upper) * fy >> 5)` between two rows. This is the rounded weighted sum, exactly.
#include <array>
#include <cstring>

#include "core/src/copying/copy.hpp"
#include "core/src/numbers/simd.hpp"
#include "imgproc/src/geometry/interpolation.hpp"
#include "imgproc/src/geometry/sampling.hpp"
#include "kestrix2/imgproc/geometry.hpp"

namespace kx {

namespace {

using namespace simd;

constexpr int block = 64;

// Calls f(begin, end) for the runs of ones in a word.
template <class F>
void forOnes(uint64_t word, F f) {
    while (word) {
        const int begin = std::countr_zero(word), end = begin + std::countr_one(word >> begin);
        f(begin, end);
        word = end < 64 ? word >> end << end : 0;
    }
}

// The factors of fractions: for both pixels of a row, and for the step from one row to the next.
struct Factors {
    KX_SIMD_INLINE explicit Factors(u16x16 fractions) {
        const u16x16 fx = fractions & splat<u16x16>(31);
        row = as<s8x32>((fx << 8) - fx + splat<u16x16>(32));
        step = as<s16x16>((fractions & splat<u16x16>(31 << 5)) << 4);
    }

    s8x32 row;
    s16x16 step;
};

// Pixels from what was blended along two rows.
KX_SIMD_INLINE s16x16 blend(s16x16 upper, s16x16 lower, s16x16 step) {
    return (upper + mulHigh((lower - upper) << 2, step) + splat<s16x16>(16)) >> 5;
}

// Pixels whose neighbours are loaded one by one. `at` tells where the first ones lie.
template <int cn>
KX_SIMD_INLINE void blendSingly(const Sampler& s, const int* at, const ushort* fractions, uchar* dst) {
    const uchar *const data = s.data, *const below = data + s.step;
    const Factors f(load<u16x16>(fractions));
    if constexpr (cn == 1) {
        const u16x16 upper = gather<u16x16>([&](int i) { return data + at[i]; });
        const u16x16 lower = gather<u16x16>([&](int i) { return below + at[i]; });
        const s16x16 v = blend(mulAddPairs(as<u8x32>(upper), f.row), mulAddPairs(as<u8x32>(lower), f.row), f.step);
        store(dst, narrow<u8x32>(v, v), 16);
    } else if constexpr (cn == 2) {
        constexpr uint8_t pairs[16] = {0, 2, 1, 3, 4, 6, 5, 7, 8, 10, 9, 11, 12, 14, 13, 15};
        constexpr uint8_t twice[32] = {0, 1, 0, 1, 2,  3,  2,  3,  4,  5,  4,  5,  6,  7,  6,  7,
                                       8, 9, 8, 9, 10, 11, 10, 11, 12, 13, 12, 13, 14, 15, 14, 15};
        const u8x32 order = loadHalves<u8x32>(pairs, pairs), each2 = load<u8x32>(twice);
        s16x16 v[2];
        unrolled<2>([&](auto k) {
            const auto factors = [&](auto f) {
                return shuffleBytes(as<u8x32>(k ? highHalves(f, f) : lowHalves(f, f)), each2);
            };
            const s8x32 row = as<s8x32>(factors(f.row));
            const auto blendRow = [&](const uchar* p) {
                const u32x8 pixels = gather<u32x8>([&](int i) { return p + at[8 * k + i]; });
                return mulAddPairs(shuffleBytes(as<u8x32>(pixels), order), row);
            };
            v[k] = blend(blendRow(data), blendRow(below), as<s16x16>(factors(f.step)));
        });
        store(dst, narrow<u8x32>(v[0], v[1]));
    } else {
        // The 8 bytes of two neighbours become pairs, channel by channel. The factors of a pixel serve all of them.
        constexpr uint8_t pairs3[16] = {0, 3, 1, 4, 2, 5, 0, 0, 8, 11, 9, 12, 10, 13, 8, 8};
        constexpr uint8_t pairs4[16] = {0, 4, 1, 5, 2, 6, 3, 7, 8, 12, 9, 13, 10, 14, 11, 15};
        constexpr uint8_t spread[32] = {0, 1, 0, 1, 0, 1, 0, 1, 2, 3, 2, 3, 2, 3, 2, 3,
                                        4, 5, 4, 5, 4, 5, 4, 5, 6, 7, 6, 7, 6, 7, 6, 7};
        constexpr uint8_t joined[16] = {0, 1, 2, 4, 5, 6, 8, 9, 10, 12, 13, 14, 128, 128, 128, 128};
        const uint8_t* const pairs = cn == 3 ? pairs3 : pairs4;
        const u8x32 order = loadHalves<u8x32>(pairs, pairs), each4 = load<u8x32>(spread);
        ushort rows[16], steps[16];
        store(rows, f.row);
        store(steps, f.step);
        const auto factors = [&](const ushort* p) {
            return shuffleBytes(as<u8x32>(splat<u64x4>(loadRegister<uint64_t>(p))), each4);
        };
        s16x16 v[4];
        unrolled<4>([&](auto k) {
            const s8x32 row = as<s8x32>(factors(rows + 4 * k));
            const auto blendRow = [&](const uchar* p) {
                const u64x4 pixels = gather<u64x4>([&](int i) { return p + at[4 * k + i]; });
                return mulAddPairs(shuffleBytes(as<u8x32>(pixels), order), row);
            };
            v[k] = blend(blendRow(data), blendRow(below), as<s16x16>(factors(steps + 4 * k)));
        });
        unrolled<2>([&](auto k) {
            const u8x32 pixels = narrow<u8x32>(v[2 * k], v[2 * k + 1]);
            if constexpr (cn == 4)
                store(dst + 32 * k, pixels);
            else  // four bytes too many, which the next pixels replace
                storeHalves(dst + 24 * k, dst + 24 * k + 12, shuffleBytes(pixels, loadHalves<u8x32>(joined, joined)));
        });
    }
}

// Along a gentle slope eight pixels of one channel and their neighbours lie in a window of four rows of 16 bytes. Takes
// sixteen from two windows: `x` holds the column of each pixel in its window as both bytes, `y` the row, from 0 to 2.
KX_SIMD_INLINE void blendWindows(const uchar* first, const uchar* second, size_t step, u8x32 x, s16x16 y,
                                 u16x16 fractions, uchar* dst) {
    const u8x32 neighbours = x + as<u8x32>(splat<u16x16>(256));
    const Factors f(fractions);
    s16x16 rows[4];
    unrolled<4>([&](auto k) {
        const u8x32 window = loadHalves<u8x32>(first + k * step, second + k * step);
        rows[k] = mulAddPairs(shuffleBytes(window, neighbours), f.row);
    });
    const s16x16 isFirst = y == s16x16{}, isLast = y == splat<s16x16>(2);
    const s16x16 upper = select(isFirst, rows[0], select(isLast, rows[2], rows[1]));
    const s16x16 lower = select(isFirst, rows[1], select(isLast, rows[3], rows[2]));
    const s16x16 v = blend(upper, lower, f.step);
    store(dst, narrow<u8x32>(v, v), 16);
}

// The same for any sixteen places, if they have such windows.
KX_SIMD_INLINE bool blendWindows(const Sampler& s, const Place* places, const ushort* fractions, uchar* dst) {
    const uchar* windows[2];
    u16x16 offsets[2];
    s16x16 fits = splat<s16x16>(-1);
    unrolled<2>([&](auto k) {
        const Place* const p = places + 8 * k;
        const auto all = [](const Place& place) { return as<s16x16>(splat<s32x8>(loadRegister<int>(&place))); };
        const u16x16 corner = as<u16x16>(min(all(p[0]), all(p[7])));
        offsets[k] = load<u16x16>(p) - corner;
        fits &= upTo(corner, s.width - 16, s.height - 4) & upTo(offsets[k], 14, 2);
        windows[k] = s.data + corner[1] * s.step + corner[0];
    });
    if (bits(as<s8x32>(fits)) != ~0u) return false;
    constexpr uint8_t twice[16] = {0, 0, 2, 2, 4, 4, 6, 6, 8, 8, 10, 10, 12, 12, 14, 14};
    const u8x32 xy = narrow<u8x32>(offsets[0], offsets[1]);
    blendWindows(windows[0], windows[1], s.step, shuffleBytes(xy, loadHalves<u8x32>(twice, twice)),
                 as<s16x16>(as<u16x16>(xy) >> 8), load<u16x16>(fractions), dst);
    return true;
}

template <int cn>
void sampleBytes(const Sampler& s, const Place* places, const ushort* fractions, int n, uchar* dst) {
    // Inside are places whose neighbours can be loaded at once: 8 bytes, if there is more than one channel.
    const int lastX = s.width - (cn == 3 ? 3 : 2), lastY = s.height - 2;
    const bool hasWindows = cn == 1 && s.width >= 16 && s.height >= 4;
    Place lastPlaces[block];
    ushort lastFractions[block];
    uchar line[block * cn + 16];
    for (; n > 0; n -= block, places += block, fractions += block, dst += block * cn) {
        const int count = std::min(n, block);
        if (count < block) {
            std::fill(std::copy(places, places + count, lastPlaces), lastPlaces + block, Place{-1, -1});
            std::copy(fractions, fractions + count, lastFractions);
            places = lastPlaces;
            fractions = lastFractions;
        }
        uchar* const out = cn == 3 || count < block || s.borderType == BORDER_TRANSPARENT ? line : dst;
        uint64_t outside = 0, far = 0;
        int at[block];  // of places that aren't inside 0
        const auto locate = [&](int i) KX_INLINED {
            s32x8 isInside[2], isNear[2];
            unrolled<2>([&](auto k) {
                const auto both = [](s16x16 v) { return as<s32x8>(v) == splat<s32x8>(-1); };
                const u16x16 pairs = load<u16x16>(places + i + 8 * k);
                const u32x8 x = as<u32x8>(pairs) & splat<u32x8>(0xffff), y = as<u32x8>(pairs) >> 16;
                isInside[k] = both(upTo(pairs, lastX, lastY));
                isNear[k] = both(upTo(pairs + splat<u16x16>(1), s.width, s.height));
                const u32x8 offset = y * splat<u32x8>(uint32_t(s.step)) + x * splat<u32x8>(cn);
                store(at + i + 8 * k, offset & as<u32x8>(isInside[k]));
            });
            outside |= uint64_t(bits(~narrow<s16x16>(isInside[0], isInside[1]))) << i;
            far |= uint64_t(bits(~narrow<s16x16>(isNear[0], isNear[1]))) << i;
        };
        if (cn > 1)  // loads would wait for places that are found right before them
            for (int i = 0; i < count; i += 16) locate(i);
        for (int i = 0; i < count; i += 16) {
            if (hasWindows && blendWindows(s, places + i, fractions + i, out + i)) continue;
            if (cn == 1) locate(i);
            if ((outside >> i & 0xffff) != 0xffff) blendSingly<cn>(s, at + i, fractions + i, out + i * cn);
        }
        if (outside) {
            const uint64_t wanted = ~uint64_t(0) >> (block - count);
            if (s.borderType != BORDER_CONSTANT) far = 0;
            forOnes(far & wanted,
                    [&](int begin, int end) { fillRows(s.border, cn, out + begin * cn, 0, end - begin, 1); });
            forOnes(outside & ~far & wanted, [&](int begin, int end) {
                if (s.borderType == BORDER_TRANSPARENT) std::copy(dst + begin * cn, dst + end * cn, out + begin * cn);
                s.general(s, places + begin, fractions + begin, end - begin, out + begin * cn);
            });
        }
        if (out == line) std::memcpy(dst, line, count * cn);
    }
}

// A sum of taps x taps weighted pixels. Multiply-adds want the bytes of neighbouring pixels side by side.
template <int taps>
KX_SIMD_INLINE void weigh(const uchar* p, size_t step, const short* w, std::integral_constant<int, 1>, uchar* dst) {
    s32x8 sums{};
    unrolled<taps * taps / 16>([&](auto k) {  // 16 pixels lie in order, row by row, like their weights
        using Row = std::conditional_t<taps == 4, u32x8, u64x4>;
        constexpr int rows = 16 / taps;
        const Row bytes = gather<Row>([&](int i) { return p + (rows * k + i % rows) * step; });
        sums += mulAddPairs(as<s16x16>(widenLow(as<u8x32>(bytes))), load<s16x16>(w + 16 * k));
    });
    sums += swapHalves(sums);
    sums += shiftDown<2>(sums);
    *dst = saturate_cast<uchar>((sums[0] + sums[1] + 16384) >> 15);
}
template <int taps, int cn>
KX_SIMD_INLINE void weigh(const uchar* p, size_t step, const short* w, std::integral_constant<int, cn>, uchar* dst) {
    // Of four pixels the first two go to one half, the others to the other one, channel by channel as 16 bits.
    static constexpr auto pairs = [] {
        std::array<uint8_t, 32> bytes{};
        for (int i = 0; i < 16; i++) {
            bytes[2 * i] = static_cast<uint8_t>((i / 8 * 2 + i % 2) * cn + i / 2 % 4 % cn);
            bytes[2 * i + 1] = 128;
        }
        return bytes;
    }();
    constexpr uint8_t ofPairs[32] = {0, 1, 2, 3, 0, 1, 2, 3, 0, 1, 2, 3, 0, 1, 2, 3,
                                     4, 5, 6, 7, 4, 5, 6, 7, 4, 5, 6, 7, 4, 5, 6, 7};
    const u8x32 order = load<u8x32>(pairs.data()), weightOrder = load<u8x32>(ofPairs);
    s32x8 sums{};
    unrolled<taps * taps / 4>([&](auto k) {
        const uchar* const four = p + 4 * k / taps * step + 4 * k % taps * cn;
        const u8x32 weights = as<u8x32>(splat<u64x4>(loadRegister<uint64_t>(w + 4 * k)));
        sums += mulAddPairs(as<s16x16>(shuffleBytes(loadHalves<u8x32>(four, four), order)),
                            as<s16x16>(shuffleBytes(weights, weightOrder)));
    });
    sums = (sums + swapHalves(sums) + splat<s32x8>(16384)) >> 15;
    const u8x32 pixel = narrow<u8x32>(sums, sums, sums, sums);
    std::memcpy(dst, &pixel, cn);
}

// Interpolation over 4 x 4 or 8 x 8 pixels.
template <int taps, int cn>
void sampleWide(const Sampler& s, const Place* places, const ushort* fractions, int n, uchar* dst) {
    // Four pixels are loaded as 16 bytes, perhaps with some too many.
    const unsigned insideWidth = std::max(s.width - taps + 1 - ((15 + cn) / cn - 4) * (cn > 1), 0);
    const unsigned insideHeight = std::max(s.height - taps + 1, 0);
    const auto& weights = SubpixelWeights<taps>::table().fixed;
    for (int i = 0; i < n; i++, dst += cn) {
        const int x = places[i].x - taps / 2 + 1, y = places[i].y - taps / 2 + 1;
        if (unsigned(x) < insideWidth && unsigned(y) < insideHeight)
            weigh<taps>(s.at(x, y), s.step, weights[fractions[i]], std::integral_constant<int, cn>(), dst);
        else
            s.general(s, places + i, fractions + i, 1, dst);
    }
}

// Which two bytes of eight 16-bit numbers belong to each of 16 pixels, if a number serves eight of them.
constexpr auto cornerOfPixel = [] {
    std::array<std::array<uint8_t, 32>, 4> bytes{};
    for (int k = 0; k < 4; k++)
        for (int i = 0; i < 32; i++) bytes[k][i] = static_cast<uint8_t>(4 * k + i / 16 * 2 + i % 2);
    return bytes;
}();

template <int cn>
SampleFunc byteKernel(int interpolation) {
    return interpolation == INTER_CUBIC      ? sampleWide<4, cn>
           : interpolation == INTER_LANCZOS4 ? sampleWide<8, cn>
                                             : sampleBytes<cn>;
}

}  // namespace

GentleSlope::GentleSlope(const Sampler& sampler, const double* m, const int* columns, int width) : s_(sampler) {
    const bool isGentle = std::abs(m[0]) < 1.9 && std::abs(m[3]) < 0.28;
    if (s_.kernel != sampleBytes<1> || !isGentle || s_.width < 16 || s_.height < 4) return;
    width_ = width - width % block;
    x_.allocate(width_);
    y_.allocate(width_);
    cornerX_.allocate(width_ / 8);
    cornerY_.allocate(width_ / 8);
    for (int i = 0; i < width_; i++) {
        x_[i] = static_cast<ushort>(columns[2 * i]);
        y_[i] = static_cast<ushort>(columns[2 * i + 1]);
    }
    for (int i = 0; i < width_ / 8; i++) {
        cornerX_[i] = std::min(columns[16 * i], columns[16 * i + 14]);
        cornerY_[i] = std::min(columns[16 * i + 1], columns[16 * i + 15]);
    }
}

bool GentleSlope::sample(int left, int x0, int y0, uchar* dst) const {
    if (left + block > width_) return false;
    const s32x8 x = (load<s32x8>(cornerX_.data() + left / 8) + splat<s32x8>(x0)) >> 10;
    const s32x8 y = (load<s32x8>(cornerY_.data() + left / 8) + splat<s32x8>(y0)) >> 10;
    const s32x8 lastX = splat<s32x8>(s_.width - 16), lastY = splat<s32x8>(s_.height - 4);
    if (any((x < s32x8{}) | (y < s32x8{}) | (x > lastX) | (y > lastY))) return false;

    int windows[8];
    store(windows, y * splat<s32x8>(int(s_.step)) + x);
    const u8x32 cornersX = as<u8x32>(narrow<s16x16>(x, x)), cornersY = as<u8x32>(narrow<s16x16>(y, y));
    const ushort *const columnX = x_.data() + left, *const columnY = y_.data() + left;
    const u16x16 rowX = splat<u16x16>(static_cast<ushort>(x0)), rowY = splat<u16x16>(static_cast<ushort>(y0));
    unrolled<4>([&](auto k) {
        const u8x32 corner = load<u8x32>(cornerOfPixel[k].data());
        const auto inWindow = [=](u16x16 place, u8x32 corners) {
            return ((place >> 10) - as<u16x16>(shuffleBytes(corners, corner))) & splat<u16x16>(63);
        };
        const u16x16 px = load<u16x16>(columnX + 16 * k) + rowX, py = load<u16x16>(columnY + 16 * k) + rowY;
        const u16x16 column = inWindow(px, cornersX), row = inWindow(py, cornersY);
        const u16x16 fractions = (py & splat<u16x16>(31 << 5)) | ((px >> 5) & splat<u16x16>(31));
        blendWindows(s_.data + windows[2 * k], s_.data + windows[2 * k + 1], s_.step, as<u8x32>(column << 8 | column),
                     as<s16x16>(row), fractions, dst + 16 * k);
    });
    return true;
}

SampleFunc byteSampler(const Sampler& s, int interpolation) {
    if (s.height * s.step > INT_MAX || s.width < 3 || s.height < 2) return nullptr;
    return s.channels == 1   ? byteKernel<1>(interpolation)
           : s.channels == 2 ? byteKernel<2>(interpolation)
           : s.channels == 3 ? byteKernel<3>(interpolation)
           : s.channels == 4 ? byteKernel<4>(interpolation)
                             : nullptr;
}

}  // namespace kx
