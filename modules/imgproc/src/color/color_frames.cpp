// Video frames: luma for every pixel, chroma for two or four together, all of them bytes.
//
// Colors are sums of bytes times factors with 20 fraction bits. Multiplied in 16-bit halves they are exact: a lane of
// 32 bits holds a byte b as b and as 256 * (b - 128), and the factor k as k mod 256 and k / 256. What this lacks, 32768
// times the latter, is a constant.
#include "core/src/numbers/interleave.hpp"
#include "imgproc/src/color/conversion.hpp"
#include "kestrix2/core/error.hpp"
#include "kestrix2/core/memory.hpp"
#include "kestrix2/imgproc/hal/color.hpp"

namespace kx::hal {

namespace {

using namespace simd;

constexpr bool whole = !addsNeighbours;  // then 32 bits are multiplied as they are

constexpr char unsupportedCode[] = "Unknown/unsupported color conversion code";

class Factor {
public:
    constexpr explicit Factor(int k)
        : pair_(whole ? k : (k & 255) | (k >> 8) * 65536), lack_(whole ? 0 : (k >> 8) * 32768) {}
    constexpr int lack() const { return lack_; }
    KX_SIMD_INLINE s32x8 operator*(s16x16 bytes) const {
        if constexpr (whole) return as<s32x8>(bytes) * splat<s32x8>(pair_);
        return mulAddPairs(bytes, as<s16x16>(splat<s32x8>(pair_)));
    }

private:
    int pair_, lack_;
};

// Bytes in lanes of 16 bits, as factors take them: the first and the second half of every 8 lanes.
struct Spread {
    KX_SIMD_INLINE explicit Spread(u16x16 v) {
        const u16x16 upper = whole ? u16x16{} : v << 8 ^ splat<u16x16>(0x8000);
        half[0] = as<s16x16>(zipLow(v, upper));
        half[1] = as<s16x16>(zipHigh(v, upper));
    }
    s16x16 half[2];
};

// ---- To colors ----

constexpr Factor luma(1220542), redOfV(1673527), greenOfV(-852492), greenOfU(-409993), blueOfU(2116026);

// What the chroma of 16 pairs of pixels adds to their colors.
struct Chroma {
    KX_SIMD_INLINE Chroma(u16x16 u, u16x16 v) {
        const auto constant = [](int k) { return splat<s32x8>((1 << 19) + k + luma.lack()); };
        constexpr int ofRed = redOfV.lack() - 128 * 1673527, ofBlue = blueOfU.lack() - 128 * 2116026,
                      ofGreen = greenOfV.lack() + greenOfU.lack() + 128 * (852492 + 409993);
        const Spread us(u), vs(v);
        for (int k = 0; k < 2; k++) {
            red[k] = redOfV * vs.half[k] + constant(ofRed);
            green[k] = greenOfV * vs.half[k] + greenOfU * us.half[k] + constant(ofGreen);
            blue[k] = blueOfU * us.half[k] + constant(ofBlue);
        }
    }
    s32x8 red[2], green[2], blue[2];
};

// 32 pixels with this luma.
template <int dcn>
KX_SIMD_INLINE void writeColors(u8x32 y, const Chroma& chroma, uint8_t* dst, bool redFirst) {
    const u8x32 above = subSaturated(y, splat<u8x32>(16)), zero{};
    const Spread low(as<u16x16>(zipLow(above, zero))), high(as<u16x16>(zipHigh(above, zero)));
    const s32x8 lumas[4] = {luma * low.half[0], luma * low.half[1], luma * high.half[0], luma * high.half[1]};
    const auto color = [&](const s32x8(&c)[2]) {  // both pixels of a pair take the same
        return narrowHalves<u8x32>((lumas[0] + zipLow(c[0], c[0])) >> 20, (lumas[1] + zipHigh(c[0], c[0])) >> 20,
                                   (lumas[2] + zipLow(c[1], c[1])) >> 20, (lumas[3] + zipHigh(c[1], c[1])) >> 20);
    };
    const u8x32 red = color(chroma.red), blue = color(chroma.blue);
    u8x32 out[dcn];
    out[0] = redFirst ? red : blue;
    out[1] = color(chroma.green);
    out[2] = redFirst ? blue : red;
    if constexpr (dcn == 4) out[3] = splat<u8x32>(255);
    storeChannels(dst, out);
}

// Rows of luma that share a row of chroma, which comes in pairs.
template <int rows>
void toColors(const uint8_t* const (&y)[rows], const uint8_t* chroma, bool vFirst, uint8_t* const (&dst)[rows], int dcn,
              bool redFirst, int width) {
    if (width < 32) {
        uint8_t in[rows + 1][32] = {}, out[rows][32 * 4];
        const uint8_t* from[rows];
        uint8_t* to[rows];
        for (int k = 0; k < rows; k++) {
            from[k] = static_cast<uint8_t*>(std::memcpy(in[k], y[k], width));
            to[k] = out[k];
        }
        std::memcpy(in[rows], chroma, width);
        toColors<rows>(from, in[rows], vFirst, to, dcn, redFirst, 32);
        for (int k = 0; k < rows; k++) std::memcpy(dst[k], out[k], width * dcn);
        return;
    }
    withChannels<3, 4>(dcn, [&]<int cn>() {
        for (int i = 0; i < width; i += 32) {
            const int x = std::min(i, width - 32);  // the last step goes back to end with the row
            const u16x16 pairs = load<u16x16>(chroma + x), first = pairs & splat<u16x16>(255), second = pairs >> 8;
            const Chroma shared(vFirst ? second : first, vFirst ? first : second);
            for (int k = 0; k < rows; k++) writeColors<cn>(load<u8x32>(y[k] + x), shared, dst[k] + x * cn, redFirst);
        }
    });
}

// Where half row h of the planes below the luma lies: two of them make a row of the frame.
template <class T>
T* halfRow(T* chroma, size_t step, int width, int h) {
    return chroma + h / 2 * step + h % 2 * (width / 2);
}

}  // namespace

void cvtTwoPlaneYUVtoBGR(const uchar* y, const uchar* uv, size_t step, uchar* dst, size_t dstStep, int width,
                         int height, int dcn, bool redFirst, int chromaOrder) {
    KX_Require((dcn == 3 || dcn == 4) && (chromaOrder == 0 || chromaOrder == 1), Error::BadFlag, unsupportedCode);
    for (int row = 0; row < height; row += 2, y += 2 * step, uv += step, dst += 2 * dstStep)
        toColors<2>({y, y + step}, uv, chromaOrder, {dst, dst + dstStep}, dcn, redFirst, width);
}

void cvtTwoPlaneYUVtoBGR(const uchar* src, size_t srcStep, uchar* dst, size_t dstStep, int width, int height, int dcn,
                         bool redFirst, int chromaOrder) {
    cvtTwoPlaneYUVtoBGR(src, src + srcStep * height, srcStep, dst, dstStep, width, height, dcn, redFirst, chromaOrder);
}

void cvtThreePlaneYUVtoBGR(const uchar* src, size_t srcStep, uchar* dst, size_t dstStep, int width, int height, int dcn,
                           bool redFirst, int chromaOrder) {
    KX_Require(dcn == 3 || dcn == 4, Error::BadFlag, unsupportedCode);
    const uchar* const planes = src + srcStep * height;
    AutoBuffer<uchar, 4096> pairs(width);
    for (int row = 0; row < height; row += 2, src += 2 * srcStep, dst += 2 * dstStep) {
        const uchar *first = halfRow(planes, srcStep, width, row / 2),
                    *second = halfRow(planes, srcStep, width, (height + row) / 2);
        uchar* const to = pairs.data();
        for (int i = 0; i < width / 2; i++) {
            to[2 * i] = first[i];
            to[2 * i + 1] = second[i];
        }
        toColors<2>({src, src + srcStep}, to, chromaOrder == 1, {dst, dst + dstStep}, dcn, redFirst, width);
    }
}

void cvtOnePlaneYUVtoBGR(const uchar* src, size_t srcStep, uchar* dst, size_t dstStep, int width, int height, int dcn,
                         bool redFirst, int chromaOrder, int lumaOffset) {
    KX_Require((dcn == 3 || dcn == 4) && unsigned(chromaOrder | lumaOffset) <= 1 && !(chromaOrder & lumaOffset),
               Error::BadFlag, unsupportedCode);
    KX_Assert(width % 2 == 0);
    AutoBuffer<uchar, 4096> lines(2 * size_t(width));
    uchar *const y = lines.data(), *const pairs = y + width;
    for (int row = 0; row < height; row++, src += srcStep, dst += dstStep) {
        for (int i = 0; i < width; i++) {
            y[i] = src[2 * i + lumaOffset];
            pairs[i] = src[2 * i + 1 - lumaOffset];
        }
        toColors<1>({y}, pairs, chromaOrder, {dst}, dcn, redFirst, width);
    }
}

// ---- From colors ----

namespace {

// A byte from the three channels of a pixel: the sum of the products, with an offset.
class ByteOf {
public:
    constexpr ByteOf(int red, int green, int blue, int offset)
        : red_(red),
          green_(green),
          blue_(blue),
          constant_((offset << 20) + (1 << 19) + red_.lack() + green_.lack() + blue_.lack()) {}

    // Of 32 pixels, whose channels lie in the first and the second half of every 16.
    KX_SIMD_INLINE u8x32 operator()(const Spread (&red)[2], const Spread (&green)[2], const Spread (&blue)[2]) const {
        const auto sum = [&](int i, int k) {
            return (red_ * red[i].half[k] + green_ * green[i].half[k] + blue_ * blue[i].half[k] +
                    splat<s32x8>(constant_)) >>
                   20;
        };
        return narrowHalves<u8x32>(sum(0, 0), sum(0, 1), sum(1, 0), sum(1, 1));
    }

private:
    Factor red_, green_, blue_;
    int constant_;
};
constexpr ByteOf lumaOf(269484, 528482, 102760, 16), uOf(-155188, -305135, 460324, 128),
    vOf(460324, -385875, -74448, 128);

// Two rows of pixels to luma and a row of chroma pairs, taken from every other pixel of the first row.
template <int scn>
void toFrame(const uint8_t* const (&src)[2], uint8_t* const (&y)[2], uint8_t* chroma, int width, bool redFirst,
             bool vFirst) {
    if (width < 32) {
        uint8_t in[2][32 * scn] = {}, out[3][32];
        for (int k = 0; k < 2; k++) std::memcpy(in[k], src[k], width * scn);
        toFrame<scn>({in[0], in[1]}, {out[0], out[1]}, out[2], 32, redFirst, vFirst);
        for (int k = 0; k < 2; k++) std::memcpy(y[k], out[k], width);
        std::memcpy(chroma, out[2], width);
        return;
    }
    for (int i = 0; i < width; i += 32) {
        const int x = std::min(i, width - 32);
        for (int k = 1; k >= 0; k--) {
            u8x32 in[scn];
            loadChannels(src[k] + x * scn, in);
            const auto spread = [&](int c, bool high) {
                return Spread(as<u16x16>(high ? zipHigh(in[c], u8x32{}) : zipLow(in[c], u8x32{})));
            };
            const int r = redFirst ? 0 : 2, b = 2 - r;
            const Spread red[] = {spread(r, false), spread(r, true)}, green[] = {spread(1, false), spread(1, true)},
                         blue[] = {spread(b, false), spread(b, true)};
            store(y[k] + x, lumaOf(red, green, blue));
            if (k == 0) {
                const u16x16 u = as<u16x16>(uOf(red, green, blue)), v = as<u16x16>(vOf(red, green, blue));
                store(chroma + x, ((vFirst ? v : u) & splat<u16x16>(255)) | (vFirst ? u : v) << 8);
            }
        }
    }
}

}  // namespace

void cvtBGRtoTwoPlaneYUV(const uchar* src, size_t srcStep, uchar* y, uchar* uv, size_t dstStep, int width, int height,
                         int scn, bool redFirst, int chromaOrder) {
    withChannels<3, 4>(scn, [&]<int cn>() {
        for (int row = 0; row < height; row += 2, src += 2 * srcStep, y += 2 * dstStep, uv += dstStep)
            toFrame<cn>({src, src + srcStep}, {y, y + dstStep}, uv, width, redFirst, chromaOrder == 2);
    });
}

void cvtBGRtoThreePlaneYUV(const uchar* src, size_t srcStep, uchar* dst, size_t dstStep, int width, int height, int scn,
                           bool redFirst, int chromaOrder) {
    uchar* const planes = dst + dstStep * height;
    AutoBuffer<uchar, 4096> pairs(width);
    for (int row = 0; row < height; row += 2) {
        cvtBGRtoTwoPlaneYUV(src + row * srcStep, srcStep, dst + row * dstStep, pairs.data(), dstStep, width, 2, scn,
                            redFirst, chromaOrder);
        uchar *const first = halfRow(planes, dstStep, width, row / 2), *const second = halfRow(planes, dstStep, width,
                                                                                               (height + row) / 2);
        const uchar* const from = pairs.data();
        for (int i = 0; i < width / 2; i++) {
            first[i] = from[2 * i];
            second[i] = from[2 * i + 1];
        }
    }
}

}  // namespace kx::hal
