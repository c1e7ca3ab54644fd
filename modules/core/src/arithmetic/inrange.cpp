// Which elements of an array lie between two bounds.
#include <algorithm>
#include <cmath>

#include "core/src/arrays/outputs.hpp"
#include "core/src/arrays/rows.hpp"
#include "core/src/copying/scalars.hpp"
#include "core/src/numbers/interleave.hpp"
#include "core/src/numbers/row_loops.hpp"
#include "core/src/numbers/tables.hpp"
#include "kestrix2/core/arithm.hpp"

namespace kx {

namespace {

// A mask of n single values.
using RangeFunc = void (*)(const uchar* src, const uchar* lower, const uchar* upper, uchar* dst, int n);

// Tests n single values, not elements, against bounds that have one entry per value, both ends
// included. inRange() feeds it row pieces: bounds that are arrays are read in place, scalar ones
// are first repeated to the length of a piece, so one kernel serves both. The mask goes directly
// to the output for one channel, and otherwise to a buffer that joinChannels() reduces to one byte
// per element. A NaN fails a comparison and gives 0.
template <class T>
void inRangeRow(const uchar* src, const uchar* lower, const uchar* upper, uchar* dst, int n) {
    const T *v = reinterpret_cast<const T*>(src), *lo = reinterpret_cast<const T*>(lower),
            *hi = reinterpret_cast<const T*>(upper);
    forValues(0, n, [=](int i) { dst[i] = ((lo[i] <= v[i]) & (v[i] <= hi[i])) ? 255 : 0; });
}

constexpr auto inRangeKernelTable = byDepth([]<class T>() -> RangeFunc { return inRangeRow<T>; });

// One byte for `CN` masks of an element: 255 if all are.
template <int CN>
int joinVectors(const uchar* masks, uchar* dst, int n) {
    using simd::u8x32;
    int x = 0;
    // n counts elements, whose masks lie interleaved, hence the offset x * CN. The return value
    // tells joinChannels() where to go on.
    for (; x <= n - u8x32::lanes; x += u8x32::lanes) {
        u8x32 channel[CN];
        simd::loadChannels(masks + x * CN, channel);
        for (int k = 1; k < CN; k++) channel[0] &= channel[k];
        simd::store(dst + x, channel[0]);
    }
    return x;
}

void joinChannels(const uchar* masks, uchar* dst, int n, int cn) {
    int x = cn == 2   ? joinVectors<2>(masks, dst, n)
            : cn == 3 ? joinVectors<3>(masks, dst, n)
            : cn == 4 ? joinVectors<4>(masks, dst, n)
                      : 0;
    // Does what the vectors left over, and all elements if cn isn't 2, 3 or 4. Masks are 0 or 255,
    // so AND keeps 255 only if all channels match: 255, 0, 255 gives 0.
    for (; x < n; x++) {
        uchar all = 255;
        for (int k = 0; k < cn; k++) all &= masks[x * cn + k];
        dst[x] = all;
    }
}

// How many numbers of a bound count: one a channel. If it holds fewer, its first number serves all channels.
int numbersOf(const Mat& bound, int cn) { return bound.total() * bound.channels() >= static_cast<size_t>(cn) ? cn : 1; }

void toIntegers(const Mat& bound, int cn, int* out) {
    // A header over the numbers that count, without a copy. For a bound of 4 numbers and 3
    // channels it covers the first 3.
    const Mat numbers(numbersOf(bound, cn), 1, bound.depth(), bound.data);
    convertAndUnrollScalar(numbers, KX_32SC(cn), reinterpret_cast<uchar*>(out), 1);
}

bool holdsNaN(const Mat& bound, int cn) {
    double numbers[KX_CN_MAX];
    // Numbers beyond the channels are not looked at, so a NaN in an unused fourth one has no
    // effect.
    const int n = numbersOf(bound, cn);
    getConvertFunc(bound.depth(), KX_64F)(bound.data, 0, nullptr, 0, reinterpret_cast<uchar*>(numbers), 0, n, 1,
                                          nullptr);
    return std::any_of(numbers, numbers + n, [](double v) { return std::isnan(v); });
}

}  // namespace

void inRange(InputArray _src, InputArray _lb, InputArray _ub, OutputArray _dst) {
    KX_Check(!_src.empty(), "! _src.empty()");
    Mat src = _src.getMat();
    Mat lb = _lb.getMat(), ub = _ub.getMat();
    const int kind = _src.kind(), type = src.type(), depth = src.depth(), cn = src.channels();
    const auto isScalar = [&](const Mat& bound, int boundKind, const char* otherwise) {
        // A bound of the source's type and size is an array, unless it is a MATX_VALUE and the
        // source isn't. Then it counts as a scalar even if its shape happens to match.
        if ((kind == _InputArray::MATX_VALUE || boundKind != _InputArray::MATX_VALUE) && bound.type() == type &&
            bound.size == src.size)
            return false;
        KX_RequireIn("inRange", checkScalar(bound, type, boundKind, kind), Error::UnmatchedSizes, otherwise);
        return true;
    };
    const bool lbScalar = isScalar(
        lb, _lb.kind(), "The lower boundary is neither an array of the same size and same type as src, nor a scalar");
    const bool ubScalar = isScalar(
        ub, _ub.kind(), "The upper boundary is neither an array of the same size and same type as src, nor a scalar");
    KX_Assert(lbScalar == ubScalar);
    const RangeFunc func = inRangeKernelTable[depth];
    KX_Assert(func != 0);
    // Below, lb.depth() alone decides how both bounds are converted, so scalars have to share a
    // type.
    KX_Check(!lbScalar || lb.type() == ub.type(), "lb.type() == ub.type()");

    Mat dst = createOutput(_dst, src, KX_8U, {&src, &lb, &ub});
    // As an integer NaN would be 0.
    if (lbScalar && depth <= KX_32S && lb.depth() > KX_32S && (holdsNaN(lb, cn) || holdsNaN(ub, cn))) {
        // One channel without a match is enough to fail an element, so a NaN in a single bound
        // clears the whole mask.
        dst = Scalar();
        return;
    }
    // Rounded up to a multiple of 32 elements, so that joinVectors() leaves a remainder only at
    // the end of a row: 100 becomes 128. Small arrays need no more than their total.
    const size_t esz = src.elemSize(), vectors = (blockLength(esz) + 31) & ~size_t(31);
    const size_t length = std::min(vectors, src.total());
    // Each part has room for `length` elements of the source. That also suffices for the masks,
    // which take one byte per channel.
    Scratch<3> buffer(length * esz);
    uchar *const masks = buffer[0], *const lower = buffer[1], *const upper = buffer[2];
    if (lbScalar) {
        int bounds[2][KX_CN_MAX];
        // Converting directly to a small type would clamp a bound into its range: for uchar a
        // lower bound of 300 would become 255 and match 255. As ints the bounds can still be
        // compared with the range.
        if (depth < KX_32S && lb.depth() != depth) {
            toIntegers(lb, cn, bounds[0]);
            toIntegers(ub, cn, bounds[1]);
            const auto [min, max] = integerRange[depth];
            for (int k = 0; k < cn; k++) {
                int &lo = bounds[0][k], &hi = bounds[1][k];
                if (hi < min || lo > max || lo > hi) {  // no value lies between them, nor between these
                    // Both numbers are within the range, so the interval is still empty after
                    // conversion. For uchar, 300 to 400 becomes 1 to 0. A bound that is only
                    // partly outside, such as -10 to 50, is left for the conversion to clamp to 0
                    // to 50.
                    lo = min + 1;
                    hi = min;
                }
            }
            // These headers point to the local `bounds`, so they are good only until the end of
            // this block, where both have been unrolled.
            lb = Mat(cn, 1, KX_32S, bounds[0]);
            ub = Mat(cn, 1, KX_32S, bounds[1]);
        }
        convertAndUnrollScalar(lb, type, lower, length);
        convertAndUnrollScalar(ub, type, upper, length);
    }

    // With scalar bounds the source takes their place, so that forRows() gets four arrays of one
    // size; those two pointers are then not used.
    forRows(
        [&](const Rows<4>& p) {
            for (int y = 0; y < p.height; y++)
                for (int x = 0, n; x < p.width; x += n) {
                    // Pieces are no longer than the buffers. This holds for array bounds too, as
                    // their masks go through the same buffer.
                    n = std::min(static_cast<int>(length), p.width - x);
                    const auto at = [&](int i, size_t size) { return p.data[i] + y * p.step[i] + x * size; };
                    uchar* const d = at(1, 1);
                    func(at(0, esz), lbScalar ? lower : at(2, esz), lbScalar ? upper : at(3, esz), cn > 1 ? masks : d,
                         n * cn);
                    if (cn > 1) joinChannels(masks, d, n, cn);
                }
        },
        src, dst, lbScalar ? src : lb, lbScalar ? src : ub);
}

}  // namespace kx
