// Derivatives, by kernels of whole numbers.
#include "core/src/arrays/outputs.hpp"
#include "core/src/numbers/simd.hpp"
#include "imgproc/src/filters/apply.hpp"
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
    Mat(taps).reshape(1, result.rows).convertTo(result, ktype, scale);
}

void getSobelKernels(OutputArray kernelX, OutputArray kernelY, int dx, int dy, int ksize, bool normalize, int ktype) {
    KX_Assert(ktype == KX_32F || ktype == KX_64F);
    KX_Require(ksize % 2 == 1 && ksize <= 31, Error::OutOfRange, "The kernel size must be odd and not larger than 31");
    KX_Check(dx >= 0 && dy >= 0 && (dx > 0 || dy > 0), "dx >= 0 && dy >= 0 && dx + dy > 0");
    const auto sizeFor = [=](int order) { return ksize == 1 && order > 0 ? 3 : ksize; };
    KX_Check(sizeFor(dx) > dx && sizeFor(dy) > dy, "ksize > order");
    const auto put = [=](OutputArray kernel, int order) {
        const int size = sizeFor(order);
        putKernel(sobelTaps(size, order), normalize ? std::ldexp(1., order + 1 - size) : 1., ktype, kernel);
    };
    put(kernelX, dx);
    put(kernelY, dy);
}

void getScharrKernels(OutputArray kernelX, OutputArray kernelY, int dx, int dy, bool normalize, int ktype) {
    KX_Assert(ktype == KX_32F || ktype == KX_64F);
    KX_Check(isFirst(dx, dy), "dx >= 0 && dy >= 0 && dx + dy == 1");
    const auto put = [=](OutputArray kernel, int order) {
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
    const int first = fx->start(src, whole.size, whole.offset);
    fy->start(src, whole.size, whole.offset);
    const int stripe = std::clamp(static_cast<int>((1 << 14) / (src.elemSize() * src.cols)), 1, src.rows);
    Mat xx(stripe + ksize - 1, src.cols, wtype), yy(xx.size(), wtype);
    const int srcStep = static_cast<int>(src.step[0]), step = static_cast<int>(xx.step[0]);
    const uchar* row = src.data + first * static_cast<ptrdiff_t>(srcStep);
    for (int y = 0; y < src.rows; row += static_cast<ptrdiff_t>(stripe) * srcStep) {
        fx->proceed(row, srcStep, stripe, xx.data, step);
        const int n = fy->proceed(row, srcStep, stripe, yy.data, step);
        if (n == 0) continue;
        const Mat sum = xx.rowRange(0, n);
        add(sum, yy.rowRange(0, n), sum);
        sum.convertTo(dst.rowRange(y, y + n), ddepth, scale, delta);
        y += n;
    }
}

// First derivatives of bytes in 16 bits, four rows at a time: differences along one direction, smoothed along the other
// by the weights `outer`, `middle`, `outer`.
template <bool AlongX>
void deriveRows(const uchar* const (&src)[6], short* const (&dst)[4], int width, int cn, int outer, int middle) {
    using namespace simd;
    const auto splat16 = [](int v) { return splat<s16x16>(static_cast<short>(v)); };
    const s16x16 outerWeight = splat16(outer), middleWeight = splat16(middle);
    const auto smooth = [=](s16x16 a, s16x16 b, s16x16 c)
                            KX_INLINED { return (a + c) * outerWeight + b * middleWeight; };
    for (int x = 0; x < width; x += 16) {
        s16x16 rows[6];
        unrolled<6>([&](auto i) KX_INLINED {
            const uchar* const p = src[i] + x;
            const s16x16 left = loadAs<s16x16>(p), right = loadAs<s16x16>(p + 2 * cn);
            rows[i] = AlongX ? right - left : smooth(left, loadAs<s16x16>(p + cn), right);
        });
        unrolled<4>([&](auto i) KX_INLINED {
            const s16x16 v = AlongX ? smooth(rows[i], rows[i + 1], rows[i + 2]) : rows[i + 2] - rows[i];
            if (x + 16 <= width) return store(dst[i] + x, v);
            short last[16];
            store(last, v);
            std::memcpy(dst[i] + x, last, (width - x) * sizeof *last);
        });
    }
}

// `src` has four rows at least.
void deriveBytes(const Mat& src, OutputArray _dst, bool alongX, int outer, int middle, int borderType) {
    PaddedRows rows(src, Size(3, 3), Point(1, 1), borderType);
    Mat dst = createOutput(_dst, src.rows, src.cols, KX_16SC(src.channels()), {&rows.source});
    const int cn = src.channels();
    SourceRows<6> source(rows, 2 * cn + SourceRows<6>::kPiece);
    for (int next = 0; next < dst.rows; next += 4) {
        const int y = std::min(next, dst.rows - 4);
        for (int i = 0; i < 6; i++) source.read(i, y - 1 + i);
        source.forPieces(dst.cols * cn, [&](int begin, int end, const uchar* const(&from)[6]) {
            const uchar* in[6];
            short* out[4];
            for (int i = 0; i < 6; i++) in[i] = from[i] + begin;
            for (int i = 0; i < 4; i++) out[i] = dst.ptr<short>(y + i) + begin;
            (alongX ? deriveRows<true> : deriveRows<false>)(in, out, end - begin, cn, outer, middle);
        });
    }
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
    const bool first = isFirst(dx, dy) && (ksize == 3 || ksize <= 0);
    if (first && scale == 1 && delta == 0 && src.depth() == KX_8U && ddepth == KX_16S && src.dims() <= 2 &&
        src.rows() >= 4 && src.cols() > 0 && (borderType & ~BORDER_ISOLATED) != BORDER_WRAP)
        return deriveBytes(src.getMat(), dst, dx == 1, ksize == 3 ? 1 : 3, ksize == 3 ? 2 : 10, borderType);

    const int sdepth = src.depth(), ktype = std::max({int(KX_32F), sdepth, ddepth});
    Mat x, y;
    getDerivKernels(x, y, dx, dy, ksize, false, ktype);
    Mat& smoothing = dx == 0 ? x : y;
    if (scale != 1) smoothing.convertTo(smoothing, ktype, scale);
    sepFilter2D(src, dst, ddepth, x, y, Point(-1, -1), delta, borderType);
}

void Scharr(InputArray src, OutputArray dst, int ddepth, int dx, int dy, double scale, double delta, int borderType) {
    Sobel(src, dst, ddepth, dx, dy, -1, scale, delta, borderType);
}

void Laplacian(InputArray _src, OutputArray _dst, int ddepth, int ksize, double scale, double delta, int borderType) {
    if (ksize == 1 || ksize == 3) {
        const float cross = ksize == 1 ? 1 : 0, corner = ksize == 1 ? 0 : 2, centre = ksize == 1 ? -4 : -8;
        Mat kernel = Mat_<float>{{corner, cross, corner}, {cross, centre, cross}, {corner, cross, corner}};
        if (scale != 1) kernel.convertTo(kernel, KX_32F, scale);
        return filter2D(_src, _dst, ddepth, kernel, Point(-1, -1), delta, borderType);
    }
    KX_RequireIn("getSobelKernels", ksize > 0, Error::OutOfRange, "The kernel size must be odd and not larger than 31");
    const Mat src = _src.getMat();
    addSecondDerivatives(src, _dst, ddepth < 0 ? src.depth() : ddepth, ksize, scale, delta, borderType);
}

}  // namespace kx
