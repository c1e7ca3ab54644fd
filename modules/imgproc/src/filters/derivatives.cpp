// Derivatives, by kernels of whole numbers.
#include "core/src/arrays/outputs.hpp"
#include "core/src/numbers/simd.hpp"
#include "core/src/numbers/tables.hpp"
#include "imgproc/src/filters/engine.hpp"
#include "imgproc/src/filters/long_rows.hpp"
#include "imgproc/src/filters/source_rows.hpp"
#include "kestrix2/core/arithm.hpp"
#include "kestrix2/imgproc/filter.hpp"
#include "kestrix2/imgproc/filtering.hpp"

namespace kx {

namespace {

// Whether it is one of the first derivatives.
bool isFirst(int dx, int dy) { return (dx == 1 && dy == 0) || (dx == 0 && dy == 1); }

// A row of binomials that has been subtracted from itself, shifted, `order` times.
std::vector<int> sobelTaps(int size, int order) {
    std::vector<int> taps(size + 1);
    taps[0] = 1;
    for (int i = 1; i < size; i++) {
        const int sign = i < size - order ? 1 : -1;
        // A step adds the row, times `sign`, to the row shifted by one place; going down from the
        // end keeps taps[j - 1] old until it is used. Size 3 and order 1 go from {1} over {1, 1}
        // to {-1, 0, 1}; order 2 ends at {1, -2, 1}. The extra last slot stays 0 and is dropped.
        for (int j = size; j > 0; j--) taps[j] = taps[j - 1] + sign * taps[j];
        taps[0] *= sign;
    }
    taps.pop_back();
    return taps;
}

// A column, or a row if the caller has one.
void putKernel(const std::vector<int>& taps, double scale, int ktype, OutputArray kernel) {
    kernel.create(static_cast<int>(taps.size()), 1, ktype, -1, true);
    const Mat result = kernel.getMat();
    // The taps take the shape of the result first, so the conversion writes into the caller's
    // array even where that is a row.
    Mat(taps).reshape(1, result.rows).convertTo(result, ktype, scale);
}

void getSobelKernels(OutputArray kernelX, OutputArray kernelY, int dx, int dy, int ksize, bool normalize, int ktype) {
    KX_Assert(ktype == KX_32F || ktype == KX_64F);
    KX_Require(ksize % 2 == 1 && ksize <= 31, Error::OutOfRange, "The kernel size must be odd and not larger than 31");
    KX_Check(dx >= 0 && dy >= 0 && (dx > 0 || dy > 0), "dx >= 0 && dy >= 0 && dx+dy > 0");
    // One tap can't form a difference, so size 1 means three taps along the derivative and a
    // single 1 across it: dx 1 and dy 0 give {-1, 0, 1} and {1}.
    const auto sizeFor = [=](int order) { return ksize == 1 && order > 0 ? 3 : ksize; };
    KX_Check(sizeFor(dx) > dx && sizeFor(dy) > dy, "ksize > order");
    const auto put = [=](OutputArray kernel, int order) {
        const int size = sizeFor(order);
        // Smoothing taps add up to 2^(size - 1), and a subtraction takes the place of one
        // doubling. For size 3 the factors are 1/4 for {1, 2, 1} and 1/2 for {-1, 0, 1}, so a ramp
        // that rises by 1 per pixel has the derivative 1.
        putKernel(sobelTaps(size, order), normalize ? std::ldexp(1., order + 1 - size) : 1., ktype, kernel);
    };
    put(kernelX, dx);
    put(kernelY, dy);
}

void getScharrKernels(OutputArray kernelX, OutputArray kernelY, int dx, int dy, bool normalize, int ktype) {
    KX_Assert(ktype == KX_32F || ktype == KX_64F);
    KX_Check(isFirst(dx, dy), "dx >= 0 && dy >= 0 && dx+dy == 1");
    const auto put = [=](OutputArray kernel, int order) {
        // The whole factor goes to the smoothing taps: on a ramp that rises by 1 per pixel the
        // difference gives 2, and {3, 10, 3} / 32 adds up to 1/2.
        if (order)
            putKernel({-1, 0, 1}, 1, ktype, kernel);
        else
            putKernel({3, 10, 3}, normalize ? 1. / 32 : 1., ktype, kernel);
    };
    put(kernelX, dx);
    put(kernelY, dy);
}

// The sum of the second derivatives by larger kernels. Both are made in stripes; 16S for small kernels on 8U.
void addSecondDerivatives(Mat src, OutputArray _dst, int ddepth, int ksize, double scale, double delta,
                          int borderType) {
    const int sdepth = src.depth(), cn = src.channels();
    const int ktype = std::max({int(KX_32F), sdepth, ddepth});
    // With 5 taps, {1, 0, -2, 0, 1} and a smoothing sum of 16 keep one direction within 2 * 16 *
    // 255 = 8160 and both within 16320, which 16 bits hold. With 7 taps one direction can reach 6
    // * 64 * 255 = 97920.
    const int wdepth = sdepth == KX_8U && ksize <= 5 ? KX_16S : sdepth <= KX_32F ? KX_32F : KX_64F;
    const int wtype = KX_MAKETYPE(wdepth, cn);
    Mat derivative, smoothing;
    getSobelKernels(derivative, smoothing, 2, 0, ksize, false, ktype);
    const auto along = [&](const Mat& x, const Mat& y) {
        return createSeparableLinearFilter(src.type(), wtype, x, y, Point(-1, -1), 0, borderType & ~BORDER_ISOLATED);
    };
    const auto fx = along(derivative, smoothing), fy = along(smoothing, derivative);

    const WholeImage whole(src, borderType);
    const Mat dst = createFiltered(src, whole, _dst, KX_MAKETYPE(ddepth, cn), borderType);
    if (src.empty()) return;
    forParts(src, dst, ksize - 1, [&](const Mat& in, const Mat& out, int x) {
        const Point offset = whole.offset + Point(x, 0);
        const int first = fx->start(in, whole.size, offset);
        // Both engines have kernels of the same size and get the same place, so they begin at the
        // same row and return equal numbers of rows. That is why one `first` and one `n` serve
        // both.
        fy->start(in, whole.size, offset);
        const int stripe = std::clamp(static_cast<int>((1 << 14) / (in.elemSize() * in.cols)), 1, in.rows);
        // The last source rows also complete output rows whose kernel hangs over the lower edge,
        // so a call can return more rows than it was given. The extra ksize - 1 rows leave room
        // for them.
        Mat xx(stripe + ksize - 1, in.cols, wtype), yy(xx.size(), wtype);
        const int srcStep = static_cast<int>(in.step[0]), step = static_cast<int>(xx.step[0]);
        const uchar* row = in.data + first * static_cast<ptrdiff_t>(srcStep);
        // `row` moves on with each call, but `y` only by finished rows: the first calls may return
        // none until enough rows lie under the kernel. proceed cuts a stripe that reaches past the
        // last source row.
        for (int y = 0; y < in.rows; row += static_cast<ptrdiff_t>(stripe) * srcStep) {
            fx->proceed(row, srcStep, stripe, xx.data, step);
            const int n = fy->proceed(row, srcStep, stripe, yy.data, step);
            if (n == 0) continue;
            const Mat sum = xx.rowRange(0, n);
            add(sum, yy.rowRange(0, n), sum);
            // Scale and delta are applied here, once for the sum; a delta in both filters would
            // count twice.
            sum.convertTo(out.rowRange(y, y + n), ddepth, scale, delta);
            y += n;
        }
    });
}

// Derivatives of bytes by kernels of 3 x 3, exact in 16 bits, four rows at a time.

using namespace simd;

enum class Along { X, Y, Both };

// The weights of neighbours that are summed: beside, above and below the middle one `outer`, in its place `middle`.
// A first derivative is the difference of two such sums, or their sum over differences. For both directions together
// the corners weigh `outer` and the sides `middle`, against the pixel itself.
struct Weights {
    int outer, middle;
};

template <class D>
KX_SIMD_INLINE void storeShorts(D* p, s16x16 v) {
    if constexpr (std::is_same_v<D, short>) {
        store(p, v);
    } else {
        for (const f32x8 half : {toFloat(widenLow(v)), toFloat(widenHigh(v))}) {
            if constexpr (std::is_same_v<D, float>) {
                store(p, half);
            } else {
                store(p, toDoubleLow(half));
                store(p + 4, toDoubleHigh(half));
            }
            p += 8;
        }
    }
}

// Makes four output rows from six source rows, whose pointers stand at the left neighbour of the
// first pixel. `width` counts values, not pixels, and neighbours lie `cn` values apart. What a
// source row contributes is worked out once and shared by the output rows that see it. Loads take
// sixteen bytes, so the rows must be readable up to 15 bytes beyond the last right neighbour.
template <Along along, class D>
void deriveRows(const uchar* const (&src)[6], D* const (&dst)[4], int width, int cn, Weights w) {
    const auto splat16 = [](int v) { return splat<s16x16>(static_cast<short>(v)); };
    // The centre cancels four `outer` and four `middle` weights, so that a flat area gives 0: it
    // is -4 for {0, 1} and -8 for {2, 0}.
    const s16x16 outer = splat16(w.outer), middle = splat16(w.middle), centre = splat16(-4 * (w.outer + w.middle));
    const auto smooth = [=](s16x16 a, s16x16 b, s16x16 c) KX_INLINED { return (a + c) * outer + b * middle; };
    for (int x = 0; x < width; x += 16) {
        s16x16 rows[6], own[6];  // what a row adds to its neighbours, and to itself
        unrolled<6>([&](auto i) KX_INLINED {
            const uchar* const p = src[i] + x;
            const s16x16 left = loadAs<s16x16>(p), right = loadAs<s16x16>(p + 2 * cn);
            if constexpr (along == Along::X) {
                rows[i] = right - left;
            } else {
                const s16x16 pixel = loadAs<s16x16>(p + cn);
                rows[i] = smooth(left, pixel, right);
                if (along == Along::Both) own[i] = (left + right) * middle + pixel * centre;
            }
        });
        unrolled<4>([&](auto i) KX_INLINED {
            const s16x16 v = along == Along::X   ? smooth(rows[i], rows[i + 1], rows[i + 2])
                             : along == Along::Y ? rows[i + 2] - rows[i]
                                                 : rows[i] + own[i + 1] + rows[i + 2];
            // storeShorts writes sixteen values, so an incomplete last block goes through a
            // buffer: of 20 values, the second block copies 4.
            if (x + 16 <= width) return storeShorts(dst[i] + x, v);
            D last[16];
            storeShorts(last, v);
            std::memcpy(dst[i] + x, last, (width - x) * sizeof *last);
        });
    }
}

// deriveRows has no step for scale or delta, and deriveBytes needs four rows for a group. A
// negative `ddepth` fails here too and takes the general way.
bool takesBytes(InputArray src, int ddepth, double scale, double delta, int borderType) {
    return scale == 1 && delta == 0 && src.depth() == KX_8U &&
           (ddepth == KX_16S || ddepth == KX_32F || ddepth == KX_64F) && src.dims() <= 2 && src.rows() >= 4 &&
           src.cols() > 0 && (borderType & ~BORDER_ISOLATED) != BORDER_WRAP;
}

void deriveBytes(const Mat& src, OutputArray _dst, int ddepth, Along along, Weights weights, int borderType) {
    PaddedRows rows(src, Size(3, 3), Point(1, 1), borderType);
    Mat dst = createOutput(_dst, src.rows, src.cols, KX_MAKETYPE(ddepth, src.channels()), {&rows.source});
    const int cn = src.channels();
    SourceRows<6> source(rows, 2 * cn + SourceRows<6>::kPiece);
    withType<short, float, double>(ddepth, [&]<class D>() {
        const auto derive = along == Along::X   ? deriveRows<Along::X, D>
                            : along == Along::Y ? deriveRows<Along::Y, D>
                                                : deriveRows<Along::Both, D>;
        for (int next = 0; next < dst.rows; next += 4) {
            // The last group moves up to end at the last row and makes some rows again: 10 rows
            // are made from 0, 4 and 6.
            const int y = std::min(next, dst.rows - 4);
            for (int i = 0; i < 6; i++) source.read(i, y - 1 + i);
            source.forPieces(dst.cols * cn, [&](int begin, int end, const uchar* const(&from)[6]) {
                const uchar* in[6];
                D* out[4];
                for (int i = 0; i < 6; i++) in[i] = from[i] + begin;
                for (int i = 0; i < 4; i++) out[i] = dst.ptr<D>(y + i) + begin;
                derive(in, out, end - begin, cn, weights);
            });
        }
    });
}

}  // namespace

void getDerivKernels(OutputArray kernelX, OutputArray kernelY, int dx, int dy, int ksize, bool normalize, int ktype) {
    if (ksize <= 0)
        getScharrKernels(kernelX, kernelY, dx, dy, normalize, ktype);
    else
        getSobelKernels(kernelX, kernelY, dx, dy, ksize, normalize, ktype);
}

Ptr<FilterEngine> createDerivFilter(int srcType, int dstType, int dx, int dy, int ksize, int borderType) {
    Mat x, y;
    getDerivKernels(x, y, dx, dy, ksize);
    return createSeparableLinearFilter(srcType, dstType, x, y, Point(-1, -1), 0, borderType);
}

void Sobel(InputArray src, OutputArray dst, int ddepth, int dx, int dy, int ksize, double scale, double delta,
           int borderType) {
    // The weights are the smoothing taps {1, 2, 1} and {3, 10, 3} that getDerivKernels would give
    // for these sizes.
    if (isFirst(dx, dy) && (ksize == 3 || ksize <= 0) && takesBytes(src, ddepth, scale, delta, borderType))
        return deriveBytes(src.getMat(), dst, ddepth, dx ? Along::X : Along::Y,
                           ksize == 3 ? Weights{1, 2} : Weights{3, 10}, borderType);

    const int sdepth = src.depth(), ktype = std::max({int(KX_32F), sdepth, ddepth});
    Mat x, y;
    getDerivKernels(x, y, dx, dy, ksize, false, ktype);
    // One kernel takes the scale, or it would be applied twice. For a first derivative that is the
    // smoothing one, and {-1, 0, 1} keeps its whole numbers.
    Mat& smoothing = dx == 0 ? x : y;
    if (scale != 1) smoothing.convertTo(smoothing, ktype, scale);
    sepFilter2D(src, dst, ddepth, x, y, Point(-1, -1), delta, borderType);
}

void Scharr(InputArray src, OutputArray dst, int ddepth, int dx, int dy, double scale, double delta, int borderType) {
    Sobel(src, dst, ddepth, dx, dy, -1, scale, delta, borderType);
}

void Laplacian(InputArray _src, OutputArray _dst, int ddepth, int ksize, double scale, double delta, int borderType) {
    if (ksize == 1 || ksize == 3) {
        if (takesBytes(_src, ddepth, scale, delta, borderType))
            return deriveBytes(_src.getMat(), _dst, ddepth, Along::Both, ksize == 1 ? Weights{0, 1} : Weights{2, 0},
                               borderType);
        // For size 3 this is {1, -2, 1} times {1, 2, 1}, summed over both directions: a corner
        // gets 1 + 1 = 2, a side 2 - 2 = 0 and the centre -4 - 4 = -8.
        const float cross = ksize == 1 ? 1 : 0, corner = ksize == 1 ? 0 : 2, centre = ksize == 1 ? -4 : -8;
        Mat kernel = Mat_<float>{{corner, cross, corner}, {cross, centre, cross}, {corner, cross, corner}};
        if (scale != 1) kernel.convertTo(kernel, KX_32F, scale);
        return filter2D(_src, _dst, ddepth, kernel, Point(-1, -1), delta, borderType);
    }
    KX_RequireIn("getSobelKernels", ksize > 0, Error::OutOfRange, "The kernel size must be odd and not larger than 31");
    const Mat src = _src.getMat();
    // A negative depth is replaced first, since it becomes part of the output's type.
    addSecondDerivatives(src, _dst, ddepth < 0 ? src.depth() : ddepth, ksize, scale, delta, borderType);
}

}  // namespace kx
