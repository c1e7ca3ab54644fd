// Bilinear interpolation between 16-bit numbers and between floats, eight pixels at a time.
//
// Fractions of 1/32 make weights that are exact, however they are computed. The four products of a pixel are added row
// by row, each rounded for itself.
#include "core/src/numbers/simd.hpp"
#include "core/src/numbers/tables.hpp"
#include "imgproc/src/geometry/sampling.hpp"
#include "kestrix2/imgproc/geometry.hpp"

namespace kx {

namespace {

using namespace simd;

// The values of some pixels, all channels. Of 3 there is one too many for each pixel.
template <class T, int cn, class At>
KX_SIMD_INLINE f32x8 takePixels(At at) {
    constexpr int pixels = cn == 2 ? 4 : 2;
    if constexpr (std::is_same_v<T, float>) {
        if constexpr (cn == 2)
            return as<f32x8>(gather<u64x4>(at));
        else
            return loadHalves<f32x8>(at(0), at(1));
    } else {
        using Pixel = std::conditional_t<cn == 2, u32x8, u64x4>;
        // Only the lower half of the gathered vector is widened, so the upper half repeats the
        // first pixels instead of asking `at` for places past this group.
        const auto v = gather<Pixel>([&](int i) { return at(i % pixels); });
        return toFloat(as<s32x8>(widenLow(as<simd::Vec<T>>(v))));
    }
}

// Of one channel, the values of eight pixels and of their right neighbours.
template <class T, class At>
KX_SIMD_INLINE void takeNeighbours(At at, f32x8 (&v)[2]) {
    if constexpr (std::is_same_v<T, float>) {
        const auto pairs = [&](int first) {
            // The indices are 0, 1, 4, 5 and then 2, 3, 6, 7, each fetching a left and a right
            // value as one 64-bit number. In this order two rounds of interleaving leave all left
            // values in v[0] and all right ones in v[1], in the order of the pixels.
            return as<f32x8>(gather<u64x4>([&](int i) { return at(first + i / 2 * 4 + i % 2); }));
        };
        v[0] = pairs(0);
        v[1] = pairs(2);
        interleaveHalves(v);
        interleaveHalves(v);
    } else {
        const auto pairs = gather<std::conditional_t<std::is_signed_v<T>, s32x8, u32x8>>(at);
        // The left neighbour is in the low 16 bits. Shifting up and down again extends it by its
        // sign or by zeros, as the element type of `pairs` demands.
        v[0] = toFloat(as<s32x8>(pairs << 16 >> 16));
        v[1] = toFloat(as<s32x8>(pairs >> 16));
    }
}

// Eight values, or two pixels of 3 channels and one value more.
template <class T, int cn>
KX_SIMD_INLINE void storeValues(T* dst, f32x8 v) {
    // With 3 channels the second pixel starts on the surplus fourth value of the first. The lower
    // half must therefore be written first, and seven values are touched in all.
    constexpr int second = cn == 3 ? 3 : 4;
    if constexpr (std::is_same_v<T, float>) {
        storeHalves(dst, dst + second, v);
    } else {
        const s32x8 rounded = roundToInt<T>(v);
        const auto values = as<u64x4>(narrow<simd::Vec<T>>(rounded, rounded));
        for (int i = 0; i < 2; i++) {
            const uint64_t four = values[i];
            std::memcpy(dst + i * second, &four, sizeof four);
        }
    }
}

// `at` tells how many bytes from `data` on the upper left neighbour of each pixel lies.
template <class T, int cn>
KX_SIMD_INLINE void blendEight(const uchar* data, size_t step, const int* at, const ushort* fractions, T* dst) {
    // The low five bits are the way to the right, the bits above them the way down. For 272 = 8 *
    // 32 + 16, right is 0.5 and down 0.25, which gives the weights 0.375, 0.375, 0.125 and 0.125.
    const s32x8 f = loadAs<s32x8>(fractions);
    const f32x8 unit = splat<f32x8>(1 / 32.f), one = splat<f32x8>(1);
    const f32x8 right = toFloat(f & splat<s32x8>(31)) * unit, down = toFloat(f >> 5) * unit;
    const f32x8 w[] = {(one - down) * (one - right), (one - down) * right, down * (one - right), down * right};
    if constexpr (cn == 1) {
        f32x8 upper[2], lower[2];
        takeNeighbours<T>([=](int i) { return data + at[i]; }, upper);
        takeNeighbours<T>([=](int i) { return data + step + at[i]; }, lower);
        storeValues<T, 1>(dst, upper[0] * w[0] + upper[1] * w[1] + lower[0] * w[2] + lower[1] * w[3]);
    } else {
        constexpr int pixels = cn == 2 ? 4 : 2;
        unrolled<8 / pixels>([&](auto k) {
            // A register holds n values of each pixel, so each weight is repeated n times. With 3
            // channels and k = 1, `order` is 2, 2, 2, 2, 3, 3, 3, 3.
            constexpr uint32_t n = 8 / pixels, first = k * pixels;
            constexpr uint32_t order[] = {first,         first + 1 / n, first + 2 / n, first + 3 / n,
                                          first + 4 / n, first + 5 / n, first + 6 / n, first + 7 / n};
            const u32x8 ofPixel = load<u32x8>(order);
            const auto product = [&](int neighbour, size_t offset) {
                const f32x8 values = takePixels<T, cn>([=](int i) { return data + offset + at[int(first) + i]; });
                return values * permute(w[neighbour], ofPixel);
            };
            constexpr size_t size = cn * sizeof(T);
            // With 3 channels each store spills one value into the next pixel, which the next k
            // overwrites. The groups must be stored in ascending order, and the last needs room
            // for one value more.
            storeValues<T, cn>(dst + first * cn,
                               product(0, 0) + product(1, size) + product(2, step) + product(3, step + size));
        });
    }
}

// Takes the places in blocks of up to 64. A first pass computes byte offsets and tests each eight,
// a second blends the eights that lie inside and hands the others to `s.general`.
template <class T, int cn>
void sampleFloats(const Sampler& s, const Place* places, const ushort* fractions, int n, uchar* _dst) {
    constexpr int block = 64;  // places first: loads wait for addresses computed beside them
    // A pixel reads the places x + 1 and y + 1, too. With 3 channels four values are loaded from x
    // + 1, so one more column must follow: at a width of 10 the last x is 7.
    const int lastX = s.width - (cn == 3 ? 3 : 2), lastY = s.height - 2;
    T* dst = reinterpret_cast<T*>(_dst);
    while (n >= 8) {
        // A multiple of eight: 150 places are taken as 64, 64 and 16, and 6 remain for the call
        // after the loop.
        const int count = std::min(n / 8 * 8, block);
        int at[block];
        bool areInside[block / 8];
        for (int i = 0; i < count; i += 8) {
            const u16x16 pairs = load<u16x16>(places + i);
            const u32x8 x = as<u32x8>(pairs) & splat<u32x8>(0xffff), y = as<u32x8>(pairs) >> 16;
            // One place outside is enough to send its whole eight to `s.general`. The offsets
            // stored for it below are then not used.
            areInside[i / 8] = bits(as<s8x32>(upTo(pairs, lastX, lastY))) == ~0u;
            store(at + i, y * splat<u32x8>(uint32_t(s.step)) + x * splat<u32x8>(cn * sizeof(T)));
        }
        for (int i = 0; i < count; i += 8, dst += 8 * cn) {
            if (!areInside[i / 8]) {
                s.general(s, places + i, fractions + i, 8, reinterpret_cast<uchar*>(dst));
            } else if (cn == 3) {
                // blendEight writes 25 values for eight pixels of 3 channels. Written straight to
                // `dst`, the last would land on the pixel after them or past the end of the row.
                T line[8 * cn + 1];
                blendEight<T, cn>(s.data, s.step, at + i, fractions + i, line);
                std::copy_n(line, 8 * cn, dst);
            } else {
                blendEight<T, cn>(s.data, s.step, at + i, fractions + i, dst);
            }
        }
        places += count;
        fractions += count;
        n -= count;
    }
    if (n > 0) s.general(s, places, fractions, n, reinterpret_cast<uchar*>(dst));
}

}  // namespace

// Returns null where these kernels don't apply, so the caller has to be ready for that.
SampleFunc floatSampler(const Sampler& s, int depth, int interpolation) {
    static constexpr auto kernels = byTypes<ushort, short, float>([]<class T>() {
        return std::array<SampleFunc, 5>{nullptr, sampleFloats<T, 1>, sampleFloats<T, 2>, sampleFloats<T, 3>,
                                         sampleFloats<T, 4>};
    });
    const bool isBilinear = interpolation != INTER_CUBIC && interpolation != INTER_LANCZOS4;
    // The offsets are kept as int, hence the limit on the size in bytes. The least width and
    // height keep lastX and lastY in sampleFloats from becoming negative.
    const bool fits = s.height * s.step <= INT_MAX && s.width >= 3 && s.height >= 2 && s.channels <= 4;
    return isBilinear && fits ? kernels[depth][s.channels] : nullptr;
}

}  // namespace kx
