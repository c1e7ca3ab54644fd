// Colors from the mosaic of a sensor, which has one of them for each pixel.
//
// Every inner pixel is made of its 3 x 3 neighbourhood, and the edge of the image repeats the pixels beside it.
#include "imgproc/src/color/demosaicing.hpp"
#include "imgproc/src/color/luma.hpp"

#include "core/src/arrays/outputs.hpp"
#include "core/src/numbers/interleave.hpp"
#include "core/src/numbers/tables.hpp"
#include "kestrix2/imgproc/color.hpp"

namespace kx {

void continueEdges(const Mat& _dst, int first, int last) {
    Mat dst = _dst;
    const size_t esz = dst.elemSize();
    for (int y = first; y <= last; y++) {
        uchar* const row = dst.ptr(y);
        for (int x = 0; x < first; x++) {
            std::memcpy(row + x * esz, row + first * esz, esz);
            std::memcpy(row + (dst.cols - 1 - x) * esz, row + (dst.cols - 1 - first) * esz, esz);
        }
    }
    for (int y = 0; y < first; y++) {
        std::memcpy(dst.ptr(y), dst.ptr(first), dst.cols * esz);
        std::memcpy(dst.ptr(dst.rows - 1 - y), dst.ptr(last), dst.cols * esz);
    }
}

namespace {

using namespace simd;

// ---- Means ----

// (a + b + c + d + 2) / 4: the mean of two rounded means is 1 too large where both of them and itself were rounded up.
template <class V>
KX_SIMD_INLINE V meanOfFour(V a, V b, V c, V d) {
    const V p = roundedMean(a, b), q = roundedMean(c, d);
    return roundedMean(p, q) - (((a ^ b) | (c ^ d)) & (p ^ q) & splat<V>(1));
}

// (a + b + c + d) / 4 rounded down: one less where bit 1 of the sum is set.
template <class V>
KX_SIMD_INLINE V lowerMeanOfFour(V a, V b, V c, V d) {
    const V p = a ^ b, q = c ^ d, bit1 = ((p ^ q) >> 1) ^ (a & b) ^ (c & d) ^ (p & q);
    return meanOfFour(a, b, c, d) - (bit1 & splat<V>(1));
}

// One row of `width` inner pixels; all pointers are at the first of them. Along edges green comes from the two
// neighbours that differ less, and the mean of red beside blue is rounded down.
template <class T, int dcn, bool alongEdges>
void meansOfRow(const T* above, const T* row, const T* below, T* dst, int width, bool greenFirst, bool blueRow) {
    using V = simd::Vec<T>;
    constexpr int n = V::lanes;
    if (width < n) {
        T in[3][n + 2] = {}, out[n * dcn];
        const T* const rows[] = {above, row, below};
        for (int k = 0; k < 3; k++) std::copy_n(rows[k] - 1, width + 2, in[k]);
        meansOfRow<T, dcn, alongEdges>(in[0] + 1, in[1] + 1, in[2] + 1, out, n, greenFirst, blueRow);
        std::copy_n(out, width * dcn, dst);
        return;
    }
    const Mask<T> odd = everyOther<T>();
    for (int start = 0; start < width; start += n) {
        const int x = std::min(start, width - n);
        const auto at = [x](const T* p, int dx) { return load<V>(p + x + dx); };
        const Mask<T> green = greenFirst == (x % 2 == 0) ? ~odd : odd;
        const V c = at(row, 0), left = at(row, -1), right = at(row, 1), up = at(above, 0), down = at(below, 0);
        const V nw = at(above, -1), ne = at(above, 1), sw = at(below, -1), se = at(below, 1);
        const V beside = roundedMean(left, right), upright = roundedMean(up, down);
        const V diagonal = alongEdges && blueRow ? lowerMeanOfFour(nw, ne, sw, se) : meanOfFour(nw, ne, sw, se);
        const auto apart = [](V a, V b) { return max(a, b) - min(a, b); };
        const V cross = alongEdges ? select(apart(left, right) > apart(up, down), upright, beside)
                                   : meanOfFour(left, right, up, down);
        V out[dcn];
        out[blueRow ? 0 : 2] = select(green, beside, c);
        out[1] = select(green, c, cross);
        out[blueRow ? 2 : 0] = select(green, upright, diagonal);
        if constexpr (dcn == 4) out[3] = splat<V>(T(-1));
        storeChannels(dst + x * dcn, out);
    }
}

// Along edges some means at the ends of a row are rounded in another way: down at a green pixel in front, to the
// nearest one for red beside blue at the end.
template <class T>
void roundEnds(const Mat& src, int y, T* dst, const Mosaic& mosaic) {
    const T *const above = src.ptr<T>(y - 1), *const row = src.ptr<T>(y), *const below = src.ptr<T>(y + 1);
    const int last = src.cols - 2, own = mosaic.isBlueRow(y) ? 0 : 2;
    if (mosaic.isGreen(y, 1)) {
        dst[3 + own] = static_cast<T>((row[0] + row[2]) >> 1);
        dst[3 + 2 - own] = static_cast<T>((above[1] + below[1]) >> 1);
    }
    if (own == 0 && !mosaic.isGreen(y, last))
        dst[3 * last + 2] =
            static_cast<T>((above[last - 1] + above[last + 1] + below[last - 1] + below[last + 1] + 2) >> 2);
}

template <class T, int dcn, bool alongEdges = false>
void fillByMeans(const Mat& src, const Mat& _dst, const Mosaic& mosaic) {
    Mat dst = _dst;
    const int width = src.cols - 2;
    if (src.rows < 3) {
        dst = Scalar();
        return;
    }
    if (width <= 0) {
        dst = Scalar(0, 0, 0, std::numeric_limits<T>::max());
        return;
    }
    for (int y = 1; y < src.rows - 1; y++) {
        meansOfRow<T, dcn, alongEdges>(src.ptr<T>(y - 1) + 1, src.ptr<T>(y) + 1, src.ptr<T>(y + 1) + 1,
                                       dst.ptr<T>(y) + dcn, width, mosaic.isGreen(y, 1), mosaic.isBlueRow(y));
        if constexpr (alongEdges) roundEnds(src, y, dst.ptr<T>(y), mosaic);
    }
    continueEdges(dst, 1, dst.rows - 2);
}

void demosaicByMeans(const Mat& src, const Mat& dst, const Mosaic& mosaic) {
    withType<uint8_t, uint16_t>(src.depth(), [&]<class T>() {
        withChannels<3, 4>(dst.channels(), [&]<int dcn>() { fillByMeans<T, dcn>(src, dst, mosaic); });
    });
}

// ---- Gray ----

// The sums that gray is made of.
template <class T>
struct Neighbours {
    Neighbours(const T* row, ptrdiff_t step, int x)
        : center(row[x]),
          sides(unsigned(row[x - 1]) + row[x + 1]),
          ends(unsigned(row[x - step]) + row[x + step]),
          corners(unsigned(row[x - step - 1]) + row[x - step + 1] + row[x + step - 1] + row[x + step + 1]) {}
    unsigned center, sides, ends, corners;
};

// Weights: of the color that the row has beside green, and of the other one.
constexpr unsigned greenWeight = fixedLuma.green, redWeight = fixedLuma.red, blueWeight = fixedLuma.blue;
template <class T>
T grayOf(const Neighbours<T>& n, bool green, unsigned own, unsigned other) {
    const unsigned sum =
        green ? (n.ends * other + n.sides * own + n.center * 2 * greenWeight + (1 << 14)) >> 15
              : (4 * n.center * own + (n.ends + n.sides) * greenWeight + n.corners * other + (1 << 15)) >> 16;
    return static_cast<T>(sum);
}

// Bytes are computed in groups of 14, each product with its fraction cut off. Here are `width` of them, of which every
// other one is green, from the second on; and two more, which the rest of the row replaces.
void fillWithTruncatedGray(const uchar* row, ptrdiff_t step, uchar* dst, int width, unsigned own, unsigned other) {
    const s16x16 green = everyOther<int16_t>();
    const auto product = [](u16x16 v, unsigned weight, int bits) KX_INLINED {  // v * weight >> bits
        return mulHigh(v << (16 - bits), splat<u16x16>(static_cast<uint16_t>(weight)));
    };
    for (int start = 0; start < width; start += 16) {
        const uchar* const p = row + std::min(start, width + 2 - 16);
        const auto at = [=](int dy, int dx) { return loadAs<u16x16>(p + dy * step + dx); };
        const u16x16 center = at(0, 0), sides = at(0, -1) + at(0, 1), ends = at(-1, 0) + at(1, 0),
                     corners = at(-1, -1) + at(-1, 1) + at(1, -1) + at(1, 1);
        const u16x16 ofGreen =
            product(center, 2 * greenWeight, 13) + product(ends, other, 13) + product(sides, own, 13);
        const u16x16 ofOthers =
            product(center, own, 12) + product(ends + sides, greenWeight, 14) + product(corners, other, 14);
        const u16x16 gray = (select(green, ofGreen, ofOthers) + splat<u16x16>(2)) >> 2;
        const u8x32 bytes = narrow<u8x32>(gray, gray);
        std::memcpy(dst + (p - row), &bytes, 16);
    }
}

template <class T>
void fillWithGray(const Mat& src, const Mat& _dst, const Mosaic& mosaic) {
    Mat dst = _dst;
    const int width = src.cols - 2;
    if (src.rows < 3 || width <= 0) {
        dst = Scalar();
        return;
    }
    const ptrdiff_t step = src.step[0] / sizeof(T);
    for (int y = 1; y < src.rows - 1; y++) {
        const T* const row = src.ptr<T>(y);
        T* const to = dst.ptr<T>(y);
        const bool blueRow = mosaic.isBlueRow(y);
        const unsigned own = blueRow ? blueWeight : redWeight, other = blueRow ? redWeight : blueWeight;
        int x = 1;
        const auto fill = [&](int end, auto gray) {
            for (; x < end; x++) to[x] = gray(Neighbours<T>(row, step, x), mosaic.isGreen(y, x), own, other);
        };
        if constexpr (sizeof(T) == 1) {
            fill(x + mosaic.isGreen(y, 1), grayOf<T>);
            if (width >= 18) {
                const int groups = (width - 4) / 14 * 14;
                fillWithTruncatedGray(row + x, step, to + x, groups, own, other);
                x += groups;
            }
        }
        fill(width + 1, grayOf<T>);
    }
    continueEdges(dst, 1, dst.rows - 2);
}

}  // namespace

void demosaicing(InputArray _src, OutputArray _dst, int code, int dcn) {
    Mat src = _src.getMat();
    const int depth = src.depth(), scn = src.channels();
    KX_Assert(depth == KX_8U || depth == KX_16U);
    KX_Assert(!src.empty());
    KX_Assert(src.dims <= 2);

    const auto within = [code](int first) { return first <= code && code < first + 4; };
    const auto create = [&](int cn) { return createOutput(_dst, src.rows, src.cols, KX_MAKETYPE(depth, cn), {&src}); };
    if (within(COLOR_RGGB_TO_GRAY)) {
        KX_Check(scn == 1 && dcn <= 1, "scn == 1 && dcn == 1");
        const Mat dst = create(1);
        return (depth == KX_8U ? fillWithGray<uchar> : fillWithGray<ushort>)(src, dst,
                                                                             Mosaic(code - COLOR_RGGB_TO_GRAY));
    }
    if (within(COLOR_RGGB_TO_BGR_EDGE_AWARE)) {
        KX_Check(scn == 1 && (dcn <= 0 || dcn == 3), "scn == 1 && dcn == 3");
        const Mat dst = create(3);
        return (depth == KX_8U ? fillByMeans<uint8_t, 3, true>
                               : fillByMeans<uint16_t, 3, true>)(src, dst, Mosaic(code - COLOR_RGGB_TO_BGR_EDGE_AWARE));
    }
    const bool gradients = within(COLOR_RGGB_TO_BGR_VNG), alpha = within(COLOR_RGGB_TO_BGRA);
    KX_Require(gradients || alpha || within(COLOR_RGGB_TO_BGR), Error::BadFlag,
               "Unknown / unsupported color conversion code");
    if (dcn <= 0) dcn = alpha ? 4 : 3;
    KX_Assert(scn == 1 && (dcn == 3 || dcn == 4));
    KX_Check(!gradients || depth == KX_8U, "depth == KX_8U");
    const Mosaic mosaic(code - (gradients ? COLOR_RGGB_TO_BGR_VNG : alpha ? COLOR_RGGB_TO_BGRA : COLOR_RGGB_TO_BGR));
    const Mat dst = create(dcn);
    (gradients && std::min(src.rows, src.cols) > 7 ? demosaicByGradients : demosaicByMeans)(src, dst, mosaic);
}

}  // namespace kx
