/*
 * Turns lists of source places into output pixels, either by copying the nearest one or by
 * weighing 2 x 2, 4 x 4 or 8 x 8 neighbours. A caller passes requireSampling first, as it bounds
 * the sizes and channel counts that the loops here rely on, then builds a Sampler, which picks its
 * functions once by element size, depth and interpolation. Each call of the Sampler strips
 * stretches that lie wholly beside the image, then hands the rest to a single function. The scalar
 * functions take places near or beyond the edge too, so a faster kernel can fall back on them
 * through `general`.
 */
#include "imgproc/src/geometry/sampling.hpp"

#include "core/src/copying/copy.hpp"
#include "core/src/numbers/simd.hpp"
#include "core/src/numbers/tables.hpp"
#include "imgproc/src/geometry/interpolation.hpp"
#include "kestrix2/imgproc/geometry.hpp"

namespace kx {

namespace {

// ---- The nearest pixel ----

// Small pixels are only copied where many in a row lie inside: their addresses are found first.
template <size_t Size>
bool copyInside(const uchar* data, size_t step, unsigned width, unsigned height, const Place* places, int n,
                uchar* dst) {
    using namespace simd;
    constexpr int most = 64;
    // Offsets are computed in 32 bits, so the whole image must span no more than INT_MAX bytes.
    if (n != most || height * step > INT_MAX) return false;
    unsigned at[most];
    u32x8 isOutside{};
    for (int i = 0; i < most; i += 8) {
        // A place is read as one 32-bit number, x in the low half and y in the high one. A
        // negative coordinate becomes a large one, -1 for example 65535, so a single comparison
        // with the width or height rejects both sides.
        const u32x8 pairs = load<u32x8>(places + i), x = pairs & splat<u32x8>(0xffff), y = pairs >> 16;
        isOutside |= as<u32x8>((x >= splat<u32x8>(width)) | (y >= splat<u32x8>(height)));
        store(at + i, y * splat<u32x8>(unsigned(step)) + x * splat<u32x8>(Size));
    }
    // Nothing has been written yet, so the caller can do the same 64 pixels again one by one.
    if (any(isOutside)) return false;
    for (int i = 0; i < most; i++) std::memcpy(dst + i * Size, data + at[i], Size);
    return true;
}

// A Size of 0 means that the element size is only known at run time and comes from the sampler.
// The fractions are ignored.
template <size_t Size>
void nearest(const Sampler& s, const Place* places, const ushort*, int n, uchar* dst) {
    // Copies, as writing a pixel might change the sampler for all that the compiler knows.
    const uchar* const data = s.data;
    const size_t step = s.step, esz = Size ? Size : s.elemSize;
    const unsigned width = s.width, height = s.height;
    const int borderType = s.borderType;
    for (int begin = 0, end; begin < n; begin = end) {
        // A last block of fewer than 64 pixels is refused by copyInside and goes through the loop
        // below.
        end = std::min(begin + 64, n);
        if constexpr (Size > 0 && Size <= 6)
            if (copyInside<Size>(data, step, width, height, places + begin, end - begin, dst + begin * Size)) continue;
        for (int i = begin; i < end; i++) {
            int x = places[i].x, y = places[i].y;
            if (unsigned(x) >= width || unsigned(y) >= height) {
                if (borderType == BORDER_TRANSPARENT) continue;
                if (borderType == BORDER_CONSTANT) {
                    std::memcpy(dst + i * esz, s.border, esz);
                    continue;
                }
                // The remaining border types map a coordinate outside to one inside, so the copy
                // below needs no further test.
                x = borderInterpolate(x, width, borderType);
                y = borderInterpolate(y, height, borderType);
            }
            std::memcpy(dst + i * esz, data + y * step + x * esz, esz);
        }
    }
}

// ---- Weighted sums of 2 x 2, 4 x 4 or 8 x 8 pixels ----

// Bytes are weighted with integers, so their sums are exact; other types with floating-point numbers.
template <class T, int taps>
struct Weighting {
    static constexpr bool isFixed = std::is_same_v<T, uchar>;
    using Weight = std::conditional_t<isFixed, short, float>;
    using Sum = std::conditional_t<isFixed, int, std::conditional_t<std::is_same_v<T, double>, double, float>>;
    // The sum of all weights of one pixel: for bytes they are in units of 1/32768.
    static constexpr Sum one = isFixed ? 32768 : 1;
    static constexpr int before = taps / 2 - 1;  // pixels to the left of the place, and above

    static const Weight* weights(int fraction) {
        if constexpr (isFixed)
            return SubpixelWeights<taps>::table().fixed[fraction];
        else
            return SubpixelWeights<taps>::table().exact[fraction];
    }
    // Adding half a unit before the shift rounds to nearest. Bytes 100 and 101 with weights of
    // 16384 each give 3293184, plus 16384 is 3309568, and shifted by 15 that is 101. Saturation is
    // needed because cubic and Lanczos weights can be negative, which lets sums leave the range of
    // T.
    static T result(Sum sum) {
        if constexpr (isFixed)
            return saturate_cast<T>((sum + 16384) >> 15);
        else
            return saturate_cast<T>(sum);
    }
};

// A pixel whose neighbours don't all lie in the source. `x` and `y` are those of the first one.
template <class T, int taps>
void interpolateAcrossBorder(const Sampler& s, int x, int y, const typename Weighting<T, taps>::Weight* w, T* dst) {
    using W = Weighting<T, taps>;
    using Sum = typename W::Sum;
    int borderType = s.borderType;
    if (borderType == BORDER_TRANSPARENT) {
        // With a transparent border only the place itself must be inside, not its neighbours.
        // Those that are missing are then made up from the image, since there is no border pixel
        // to blend with.
        const bool isInside =
            unsigned(x + W::before) < unsigned(s.width) && unsigned(y + W::before) < unsigned(s.height);
        if (!isInside) return;
        borderType = taps == 2 ? BORDER_REPLICATE : BORDER_REFLECT_101;
    }
    const T* const border = reinterpret_cast<const T*>(s.border);
    // No neighbour is in the image, so the border pixel is copied unweighted. With a width of 10
    // and 4 taps this holds for x = 10 and for x = -4, whose last column is -1.
    if (borderType == BORDER_CONSTANT && (x >= s.width || x + taps <= 0 || y >= s.height || y + taps <= 0))
        return void(std::copy(border, border + s.channels, dst));

    // Columns and rows are mapped separately, 2 * taps calls instead of one for each neighbour.
    int columns[taps], rows[taps];
    for (int i = 0; i < taps; i++) {
        columns[i] = borderInterpolate(x + i, s.width, borderType);
        rows[i] = borderInterpolate(y + i, s.height, borderType);
    }
    const T* pixels[taps * taps];
    for (int k = 0; k < taps * taps; k++) {
        const int column = columns[k % taps], row = rows[k / taps];
        // A negative index marks a neighbour that has no source pixel; the constant border takes
        // its place.
        pixels[k] = column >= 0 && row >= 0 ? reinterpret_cast<const T*>(s.at(column, row)) : border;
    }
    for (int c = 0; c < s.channels; c++) {
        // Wide neighbourhoods are summed as differences from the border.
        const Sum base = taps == 2 ? 0 : border[c];
        // Neighbours equal to the border add nothing to this start value. With a border of 10 and
        // one pixel of 30 weighing 8192, the sum is 327680 + 20 * 8192 = 491520, which gives 15.
        Sum sum = base * W::one;
        for (int k = 0; k < taps * taps; k++) sum += (pixels[k][c] - base) * w[k];
        dst[c] = W::result(sum);
    }
}

// A pixel from taps x taps others, the first of them at p. Rows are summed up for themselves.
template <class T, int taps, int cn>
void weigh(const uchar* p, size_t step, const typename Weighting<T, taps>::Weight* w, T* dst) {
    using Sum = typename Weighting<T, taps>::Sum;
    Sum sums[cn] = {};
#pragma GCC unroll 1
    // `step` counts bytes, while `w` moves on by one row of weights.
    for (int row = 0; row < taps; row++, p += step, w += taps) {
        const T* const pixels = reinterpret_cast<const T*>(p);
        // For floating-point types the order of additions decides the last bits, so merging the
        // two sums could change results.
        Sum ofRow[cn] = {};
        for (int k = 0; k < taps; k++)
            for (int c = 0; c < cn; c++) ofRow[c] += pixels[k * cn + c] * Sum(w[k]);
        for (int c = 0; c < cn; c++) sums[c] += ofRow[c];
    }
    for (int c = 0; c < cn; c++) dst[c] = Weighting<T, taps>::result(sums[c]);
}

template <class T, int taps>
void interpolate(const Sampler& s, const Place* places, const ushort* fractions, int n, uchar* _dst) {
    using W = Weighting<T, taps>;
    using Sum = typename W::Sum;
    // How many positions the first neighbour may take. With a width of 10 and 4 taps there are 7,
    // and x = 6 reads up to column 9. An image smaller than the neighbourhood gets 0, which sends
    // every pixel to interpolateAcrossBorder.
    const unsigned insideWidth = std::max(s.width - taps + 1, 0), insideHeight = std::max(s.height - taps + 1, 0);
    const int cn = s.channels;
    T* dst = reinterpret_cast<T*>(_dst);
    for (int i = 0; i < n; i++, dst += cn) {
        const int x = places[i].x - W::before, y = places[i].y - W::before;
        const auto* const w = W::weights(fractions[i]);
        // The unsigned comparison also catches negative positions.
        if (unsigned(x) >= insideWidth || unsigned(y) >= insideHeight) {
            interpolateAcrossBorder<T, taps>(s, x, y, w, dst);
        } else if constexpr (taps == 2) {
            const T* const p = reinterpret_cast<const T*>(s.at(x, y));
            const T* const q = reinterpret_cast<const T*>(s.at(x, y + 1));
            for (int c = 0; c < cn; c++)
                dst[c] = W::result(p[c] * Sum(w[0]) + p[c + cn] * Sum(w[1]) + q[c] * Sum(w[2]) + q[c + cn] * Sum(w[3]));
        } else {  // of no more than four channels
            // Indexed by channels - 1. requireSampling refuses more than four channels for these
            // interpolations; 2 x 2 pixels have no such limit.
            constexpr decltype(&weigh<T, taps, 1>) kernels[] = {weigh<T, taps, 1>, weigh<T, taps, 2>, weigh<T, taps, 3>,
                                                                weigh<T, taps, 4>};
            kernels[cn - 1](s.at(x, y), s.step, w, dst);
        }
    }
}

template <int taps>
constexpr auto interpolators = byImageDepth([]<class T> { return interpolate<T, taps>; });

// Tells whether no place has a fraction. n must be at least 1, as the first and last are read
// before the loop.
bool areWhole(const ushort* fractions, int n) {
    ushort any = fractions[0] | fractions[n - 1];
    if (any) return false;  // as nearly always
    for (int i = 0; i < n; i++) any |= fractions[i];
    return any == 0;
}

// Any interpolation other than cubic and Lanczos gets 2 x 2 pixels. The depth is tested before it
// serves as an index into the tables.
SampleFunc interpolator(int interpolation, int depth) {
    if (depth >= KX_16F) return nullptr;
    return interpolation == INTER_CUBIC      ? interpolators<4>[depth]
           : interpolation == INTER_LANCZOS4 ? interpolators<8>[depth]
                                             : interpolators<2>[depth];
}

}  // namespace

void requireSampling(const Mat& src, Size dst, int interpolation, int borderType) {
    constexpr const char* self = "remap";
    KX_AssertIn(self, src.dims <= 2);
    // Places hold 16-bit coordinates, and the unsigned tests of copyInside and the Sampler need
    // every valid one to stay below the negative ones.
    KX_CheckIn(self, dst.width < SHRT_MAX && dst.height < SHRT_MAX && src.cols < SHRT_MAX && src.rows < SHRT_MAX,
               "dst.cols < SHRT_MAX && dst.rows < SHRT_MAX && src.cols < SHRT_MAX && src.rows < SHRT_MAX");
    KX_RequireIn(self, interpolation >= INTER_NEAREST && interpolation <= INTER_LANCZOS4, Error::BadArgument,
                 "Unknown interpolation method");
    const bool isWide = interpolation == INTER_CUBIC || interpolation == INTER_LANCZOS4;
    if (interpolation == INTER_NEAREST) {
        KX_CheckIn(self, src.depth() != KX_16F, "nnfunc != 0");
    } else {
        KX_CheckIn(self, !isWide || src.channels() <= 4, "_src.channels() <= 4");
        KX_CheckIn(self, interpolator(interpolation, src.depth()), "ifunc != 0");
    }
    const bool needsPixels = borderType != BORDER_CONSTANT && borderType != BORDER_TRANSPARENT;
    // An empty source passes only with a constant or transparent border, and even then not for
    // interpolation over 2 x 2 pixels.
    KX_CheckIn(self, !src.empty() || !(needsPixels || (interpolation != INTER_NEAREST && !isWide)), "!ssize.empty()");
}

// The order of the body matters: `general` may be `copy`, `kernel` may be `general`, and the
// functions that look for a fast kernel read the fields initialized above.
Sampler::Sampler(const Mat& src, int interpolation, int borderType_, const Scalar& borderValue)
    : data(src.data),
      step(src.step[0]),
      elemSize(KX_ELEM_SIZE(src.type())),
      width(src.cols),
      height(src.rows),
      channels(src.channels()),
      borderType(borderType_),
      takesFractions(interpolation != INTER_NEAREST) {
    copy = withElementSize(elemSize, [](auto size) { return nearest<size>; });
    general = takesFractions ? interpolator(interpolation, src.depth()) : copy;
    const SampleFunc fast = !takesFractions        ? nullptr
                            : src.depth() == KX_8U ? byteSampler(*this, interpolation)
                                                   : floatSampler(*this, src.depth(), interpolation);
    kernel = fast ? fast : general;
    // Function pointers are compared, so this is also true of other interpolations that fall back
    // to 2 x 2 pixels.
    const bool isLinear = takesFractions && general == interpolator(INTER_LINEAR, src.depth());
    // Once both are equal, operator() no longer searches the fractions for whole pixels.
    if (isLinear && fast && src.depth() == KX_8U) copy = kernel;  // the same bytes, as fast beside borders
    // Wide neighbourhoods are summed as differences from it, whatever the border.
    scalarToRawData(borderType == BORDER_CONSTANT ? borderValue : Scalar(), border, KX_MAKETYPE(src.depth(), 4),
                    channels);
}

// For nearest pixels `copy` and `kernel` are the same, so the fractions are never read.
void Sampler::operator()(const Place* places, const ushort* fractions, int n, uchar* dst) const {
    using namespace simd;
    // Whole pixels are copied: NaN and infinity would reach their neighbours even with a weight of 0.
    const SampleFunc sample = copy != kernel && areWhole(fractions, n) ? copy : kernel;
    if (borderType == BORDER_CONSTANT || borderType == BORDER_TRANSPARENT) {
        // Most of a canvas lies beside the image, farther than any interpolation reaches.
        constexpr int reach = 4;
        const auto areBeside = [&](int i) {
            // The shift by `reach` lets one unsigned range test cover both sides. With a width of
            // 100, x from -4 to 103 becomes 0 to 107 and counts as near, while -5 wraps to 65535.
            // Eight taps at -4 span columns -7 to 0 and still touch the image; at -5 they don't.
            const u16x16 pairs = load<u16x16>(places + i) + splat<u16x16>(reach);
            // A place is near only if both its halves pass, which makes its 32 bits -1. One such
            // place among the eight is enough to keep them.
            return !any(as<s32x8>(upTo(pairs, width + 2 * reach - 1, height + 2 * reach - 1)) == splat<s32x8>(-1));
        };
        // Only whole groups of eight are cut, from the two ends inwards. Places beside the image
        // in the middle are left to `sample`.
        int begin = 0, end = n;
        while (end - begin >= 8 && areBeside(begin)) begin += 8;
        while (end - begin >= 8 && areBeside(end - 8)) end -= 8;
        // `dst` is captured by value, so `from` and `to` count from the start of the output even
        // after the pointer moves. A transparent border writes nothing here.
        const auto fillBorder = [this, dst](int from, int to) {
            if (from < to && borderType == BORDER_CONSTANT)
                fillRows(border, elemSize, dst + from * elemSize, 0, to - from, 1);
        };
        fillBorder(0, begin);
        fillBorder(end, n);
        places += begin;
        fractions += begin;
        dst += begin * elemSize;
        n = end - begin;
    }
    if (n > 0) sample(*this, places, fractions, n, dst);
}

Mat createSampled(OutputArray _dst, Size size, int type, int borderType, Inputs inputs) {
    // This must be asked before createOutput, which gives the output the wanted size and type. A
    // kept array retains its old pixels where a transparent border leaves them out.
    const bool isKept = _dst.dims() <= 2 && _dst.size() == size && _dst.type() == type;
    Mat dst = createOutput(_dst, size.height, size.width, type, inputs);
    if (borderType == BORDER_TRANSPARENT && !isKept) dst = Scalar();
    return dst;
}

}  // namespace kx
