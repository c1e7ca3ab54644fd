// Filters that give weighted sums, for the filter engine, and the choice among them.
//
// The rounding of every sum is fixed, and so is the order of its terms. Where a kernel is symmetric, values that have
// the same weight are added first. Some filters treat the beginning of a row, as far as blocks of 4 or 8 values reach,
// otherwise than the rest: stored results depend on it. Sums of integers are exact, so their order is free.
#include <algorithm>

#include "core/src/numbers/tables.hpp"
#include "imgproc/src/filters/column_filters.hpp"
#include "imgproc/src/filters/kernel.hpp"
#include "imgproc/src/filters/row_filters.hpp"
#include "kestrix2/core/norm.hpp"
#include "kestrix2/core/stat.hpp"

namespace kx {

using namespace linear;

namespace {

// ---- Neighbourhoods ----

template <class S, class K, class D>
class Filter2D : public BaseFilter {
public:
    // The kernel must already have the element type K, as its nonzero weights come back as raw
    // bytes and are copied into `weights` unchanged. `places` and `weights` stay parallel and hold
    // at least one entry, even for a kernel of zeros.
    Filter2D(const Mat& kernel, Point anchor_, double delta_) : delta(static_cast<K>(delta_)) {
        ksize = kernel.size();
        anchor = anchor_;
        std::vector<uchar> packed;
        preprocess2DKernel(kernel, places, packed);
        weights.resize(places.size());
        std::memcpy(weights.data(), packed.data(), packed.size());
    }

    // `src` holds dstcount + ksize.height - 1 rows: 4 results under a kernel of height 3 need 6.
    // Each row begins at the left end of the first neighbourhood, so the anchor isn't applied
    // here. Each call overwrites the buffers, hence one object can't serve two calls at once.
    void operator()(const uchar** src, uchar* dst, int dststep, int dstcount, int width, int cn) override {
        const int count = static_cast<int>(places.size()), rowCount = dstcount + ksize.height - 1;
        const ptrdiff_t length = ptrdiff_t(width + ksize.width - 1) * cn;
        rows.resize(rowCount);
        under.resize(count);
        if constexpr (std::is_same_v<S, K>) {
            for (int y = 0; y < rowCount; y++) rows[y] = reinterpret_cast<const K*>(src[y]);
        } else {                                 // every value meets many weights: convert it once
            const ptrdiff_t step = length + 16;  // rows must not push each other out of the cache
            converted.resize(rowCount * step);
            for (int y = 0; y < rowCount; y++) {
                const S* const s = reinterpret_cast<const S*>(src[y]);
                K* const row = converted.data() + y * step;
                alongRow<K>(0, length,
                            [&](auto lane, ptrdiff_t i) KX_INLINED { put(row + i, get<decltype(lane)>(s + i)); });
                rows[y] = row;
            }
        }
        for (int y = 0; y < dstcount; y++, dst += dststep) {
            // Points to the value that weight k meets for the first result of the row. Channels
            // are interleaved, so place (2, 1) with 3 channels is 6 values into row y + 1.
            for (int k = 0; k < count; k++) under[k] = rows[y + places[k].y] + ptrdiff_t(places[k].x) * cn;
            writeRow(under.data(), reinterpret_cast<D*>(dst), ptrdiff_t(width) * cn);
        }
    }

private:
    [[gnu::noinline]] void writeRow(const K* const* under, D* dst, ptrdiff_t n) const {
        const int count = static_cast<int>(weights.size());
        writeSums<K>(dst, 0, n, Cast<K, D>(), [&](auto& sums, ptrdiff_t i) KX_INLINED {
            // Starts with delta and adds the terms in the order of `places`, row by row through
            // the kernel. Another order could round float sums differently.
            sums.start(delta);
            for (int k = 0; k < count; k++) sums.add(weights[k], under[k] + i);
        });
    }

    std::vector<Point> places;  // of the weights that aren't zero
    std::vector<K> weights, converted;
    std::vector<const K*> rows, under;  // kept, as there are few rows at a time
    const K delta;
};

// ---- The choice ----

// A kernel of an even length has no centre.
int usableSymmetry(const Mat& kernel, int symmetryType) {
    return tapCount(kernel) % 2 ? symmetryType & anySymmetry : 0;
}

}  // namespace

// Starts from the flags that are possible and strikes out those that a tap or the sum disproves.
// Around its middle, [1 2 1] stays symmetrical and whole, but its sum of 4 makes it no average. An
// odd row of zeros keeps both symmetries, so users of the type have to give one of them
// precedence.
int getKernelType(InputArray _kernel, Point anchor) {
    Mat kernel = _kernel.getMat();
    KX_Check(kernel.channels() == 1, "_kernel.channels() == 1");
    const int rows = kernel.rows, cols = kernel.cols;
    kernel.convertTo(kernel, KX_64F);
    kernel = continuousKernel(kernel);
    const double* const taps = kernel.ptr<double>();
    const int n = rows * cols;
    int type = KERNEL_AVERAGING | KERNEL_INTEGER_VALUED;
    // Symmetry is possible only for a single row or column of odd length with its anchor on the
    // middle tap: 5 taps in a row need the anchor (2, 0).
    if ((rows == 1 || cols == 1) && rows * cols % 2 == 1 && anchor == Point(cols / 2, rows / 2)) type |= anySymmetry;
    double sum = 0;
    for (int i = 0; i < n; i++) {
        const double a = taps[i], b = taps[n - 1 - i];
        if (a != b) type &= ~KERNEL_SYMMETRICAL;
        // The middle tap is compared with itself here, so an asymmetrical kernel has a middle of
        // 0. RowFilter relies on that and leaves it out.
        if (a != -b) type &= ~KERNEL_ASYMMETRICAL;
        if (a < 0) type &= ~KERNEL_AVERAGING;
        if (a != saturate_cast<int>(a)) type &= ~KERNEL_INTEGER_VALUED;
        sum += a;
    }
    // The tolerance is about 2.4e-7 near 1. Three float taps of 1/3 add up to 1.00000003 and still
    // pass.
    if (std::abs(sum - 1) > std::numeric_limits<float>::epsilon() * (std::abs(sum) + 1)) type &= ~KERNEL_AVERAGING;
    return type;
}

// The kernel has to be in the depth of the buffer already. Short symmetric float kernels get a
// filter with its own order of terms; the rest are found in a table of source and buffer types.
Ptr<BaseRowFilter> getLinearRowFilter(int srcType, int bufType, InputArray _kernel, int anchor, int symmetryType) {
    const Mat kernel = _kernel.getMat();
    const int sdepth = KX_MAT_DEPTH(srcType), ddepth = KX_MAT_DEPTH(bufType), cn = KX_MAT_CN(srcType);
    KX_Assert(cn == KX_MAT_CN(bufType) && ddepth >= std::max(sdepth, KX_32S) && kernel.type() == ddepth);
    KX_CheckIn("RowFilter", kernel.rows == 1 || kernel.cols == 1,
               "kernel.type() == DataType<DT>::type && (kernel.rows == 1 || kernel.cols == 1)");
    if (sdepth == KX_32F && ddepth == KX_32F && usableSymmetry(kernel, symmetryType) && tapCount(kernel) <= 5)
        return std::make_shared<SmallFloatRowFilter>(kernel, anchor, symmetryType);

    using Make = Ptr<BaseRowFilter> (*)(const Mat&, int);
    static constexpr auto makers =
        byPairs<From<uchar, int>, From<uchar, float>, From<uchar, double>, From<ushort, float>, From<ushort, double>,
                From<short, float>, From<short, double>, From<float, float>, From<float, double>, From<double, double>>(
            []<class S, class D>() -> Make {
                // The symmetry isn't passed on: RowFilter ignores it for floating sums, and
                // integer sums are the same without it.
                return
                    [](const Mat& k, int a) -> Ptr<BaseRowFilter> { return std::make_shared<RowFilter<S, D>>(k, a); };
            });
    const Make make = makers[ddepth][sdepth];
    KX_Require(make, Error::NotImplemented,
               format("Unsupported combination of source format (=%d), and buffer format (=%d)", srcType, bufType));
    return make(kernel, anchor);
}

// Picks by depth, symmetry and length, and falls back on a table. `delta` is in the units of the
// buffer: where that has 16 fraction bits, the caller has multiplied it by 65536 beforehand.
Ptr<BaseColumnFilter> getLinearColumnFilter(int bufType, int dstType, InputArray _kernel, int anchor, int symmetryType,
                                            double delta, int bits) {
    const Mat kernel = _kernel.getMat();
    const int sdepth = KX_MAT_DEPTH(bufType), ddepth = KX_MAT_DEPTH(dstType), cn = KX_MAT_CN(dstType);
    KX_Assert(cn == KX_MAT_CN(bufType) && sdepth >= std::max(ddepth, KX_32S) && kernel.type() == sdepth);
    KX_CheckIn("ColumnFilter", kernel.rows == 1 || kernel.cols == 1,
               "kernel.type() == DataType<ST>::type && (kernel.rows == 1 || kernel.cols == 1)");
    KX_Assert(0 <= bits && bits < 32);
    const int symmetry = usableSymmetry(kernel, symmetryType);

    using Result = Ptr<BaseColumnFilter>;
    if (sdepth == KX_32S && ddepth == KX_8U) {
        using Fixed = FixedPtCast<uchar>;
        if (symmetry)
            return std::make_shared<BlockColumnFilter<int, uchar, Fixed>>(kernel, anchor, delta, symmetry, bits,
                                                                          Fixed(bits));
        return std::make_shared<ColumnFilter<int, uchar, Fixed>>(kernel, anchor, delta, 0, Fixed(bits));
    }
    // Sums of int for short results need a symmetric kernel, because the table below has no such
    // pair: a kernel of even length ends in the error.
    if (symmetry && sdepth == KX_32S && ddepth == KX_16S) {
        if (tapCount(kernel) == 3 && bits == 0)
            return std::make_shared<SmallShortColumnFilter>(kernel, anchor, delta, symmetry);
        return std::make_shared<ColumnFilter<int, short>>(kernel, anchor, delta, symmetry);
    }
    if (symmetry && sdepth == KX_32F && ddepth == KX_16S)
        return std::make_shared<BlockColumnFilter<float, short>>(kernel, anchor, delta, symmetry);
    if (symmetry && sdepth == KX_32F && ddepth == KX_32F && tapCount(kernel) == 3)
        return std::make_shared<SmallFloatColumnFilter>(kernel, anchor, delta, symmetry);

    using Make = Result (*)(const Mat&, int, double, int);
    static constexpr auto makers =
        byPairs<From<float, uchar>, From<double, uchar>, From<float, ushort>, From<double, ushort>, From<float, short>,
                From<double, short>, From<float, float>, From<double, double>>([]<class S, class D>() -> Make {
            return [](const Mat& k, int a, double d, int s) -> Result {
                return std::make_shared<ColumnFilter<S, D>>(k, a, d, s);
            };
        });
    const Make make = makers[ddepth][sdepth];
    KX_Require(
        make, Error::NotImplemented,
        format("Unsupported combination of buffer format (=%d), and destination format (=%d)", bufType, dstType));
    return make(kernel, anchor, delta, symmetry);
}

Ptr<BaseFilter> getLinearFilter(int srcType, int dstType, InputArray _kernel, Point anchor, double delta, int bits) {
    Mat kernel = _kernel.getMat();
    const int sdepth = KX_MAT_DEPTH(srcType), ddepth = KX_MAT_DEPTH(dstType), cn = KX_MAT_CN(srcType);
    KX_Assert(cn == KX_MAT_CN(dstType) && ddepth >= sdepth);
    anchor = normalizeAnchor(anchor, kernel.size());
    // Has to agree with K in the table below, which depends on the result alone. It does, since
    // the result's depth may not be lower than the source's: a double source implies a double
    // result.
    const int kdepth = sdepth == KX_64F || ddepth == KX_64F ? KX_64F : KX_32F;
    // Weights of type int are fixed-point numbers with `bits` fraction bits: with 8 of them, 64
    // becomes 0.25. For weights of other types `bits` doesn't count.
    if (kernel.type() != kdepth) kernel.convertTo(kernel, kdepth, kernel.type() == KX_32S ? std::ldexp(1., -bits) : 1.);
    KX_CheckIn("Filter2D", kernel.type() == kdepth, "_kernel.type() == DataType<KT>::type");

    using Make = Ptr<BaseFilter> (*)(const Mat&, Point, double);
    static constexpr auto makers =
        byPairs<From<uchar, uchar>, From<uchar, ushort>, From<uchar, short>, From<uchar, float>, From<uchar, double>,
                From<ushort, ushort>, From<ushort, float>, From<ushort, double>, From<short, short>, From<short, float>,
                From<short, double>, From<float, float>, From<double, double>>([]<class S, class D>() -> Make {
            using K = std::conditional_t<std::is_same_v<D, double>, double, float>;
            return [](const Mat& k, Point a, double d) -> Ptr<BaseFilter> {
                return std::make_shared<Filter2D<S, K, D>>(k, a, d);
            };
        });
    // Passing the check of depths isn't enough: float to double, for example, isn't in the list,
    // so it gives null and is refused.
    const Make make = makers[ddepth][sdepth];
    KX_Require(
        make, Error::NotImplemented,
        format("Unsupported combination of source format (=%d), and destination format (=%d)", srcType, dstType));
    return make(kernel, anchor, delta);
}

// Lists the weights that aren't zero row by row, with places counted from the kernel's upper left
// corner, not from its anchor. `coeffs` gets their bytes in the kernel's own type. The float
// kernel [0 1 0; 1 -4 1; 0 1 0] gives 5 places, beginning with (1, 0) and (0, 1), and 20 bytes.
void preprocess2DKernel(const Mat& kernel, std::vector<Point>& coords, std::vector<uchar>& coeffs) {
    const int ktype = kernel.type();
    KX_Assert(ktype == KX_8U || ktype == KX_32S || ktype == KX_32F || ktype == KX_64F);
    const size_t esz = kernel.elemSize();
    coords.clear();
    coeffs.clear();
    coords.reserve(kernel.total());
    coeffs.reserve(kernel.total() * esz);
    const auto isZero = [&](const uchar* p) {
        // Floating values are compared as numbers, since a negative zero has a bit set and would
        // pass for a weight if its bytes were tested.
        if (ktype == KX_32F) return *reinterpret_cast<const float*>(p) == 0;
        if (ktype == KX_64F) return *reinterpret_cast<const double*>(p) == 0;
        return std::all_of(p, p + esz, [](uchar byte) { return byte == 0; });
    };
    for (int y = 0; y < kernel.rows; y++)
        for (int x = 0; x < kernel.cols; x++) {
            const uchar* const p = kernel.ptr(y, x);
            if (isZero(p)) continue;
            coords.emplace_back(x, y);
            coeffs.insert(coeffs.end(), p, p + esz);
        }
    if (!coords.empty()) return;
    // A kernel of zeros keeps one weight, so that users find a first entry. `coeffs` is empty
    // here, and resizing it fills in bytes of 0, which mean zero in each of the allowed types.
    coords.emplace_back(0, 0);
    coeffs.resize(esz);
}

// Chooses the type between the two passes and the filters that go with it. The kernels are
// classified before they are scaled or converted, because their flags decide how that is done.
Ptr<FilterEngine> createSeparableLinearFilter(int srcType, int dstType, InputArray _rowKernel, InputArray _columnKernel,
                                              Point anchor, double delta, int rowBorderType, int columnBorderType,
                                              const Scalar& borderValue) {
    srcType = KX_MAT_TYPE(srcType);
    dstType = KX_MAT_TYPE(dstType);
    Mat rowKernel = _rowKernel.getMat(), columnKernel = _columnKernel.getMat();
    const int sdepth = KX_MAT_DEPTH(srcType), ddepth = KX_MAT_DEPTH(dstType), cn = KX_MAT_CN(srcType);
    KX_Check(cn == KX_MAT_CN(dstType), "cn == KX_MAT_CN(_dstType)");
    // The anchors must be settled before the kernels are classified, as symmetry counts only
    // around the anchor. A negative one means the middle: 2 for 5 taps.
    if (anchor.x < 0) anchor.x = tapCount(rowKernel) / 2;
    if (anchor.y < 0) anchor.y = tapCount(columnKernel) / 2;
    const auto typeOf = [](const Mat& kernel, int at) {
        return getKernelType(kernel, kernel.rows == 1 ? Point(at, 0) : Point(0, at));
    };
    const int rtype = typeOf(rowKernel, anchor.x), ctype = typeOf(columnKernel, anchor.y);

    const auto engine = [&](int bdepth, const Ptr<BaseRowFilter>& rows, const Ptr<BaseColumnFilter>& columns) {
        return std::make_shared<FilterEngine>(nullptr, rows, columns, srcType, dstType, KX_MAKETYPE(bdepth, cn),
                                              rowBorderType, columnBorderType, borderValue);
    };
    const auto converted = [](const Mat& kernel, int depth, double scale = 1) {
        Mat taps = kernel;
        if (kernel.type() != depth || scale != 1) kernel.convertTo(taps, depth, scale);
        return taps;
    };

    // Of bytes, averages are made with 8 fraction bits for each kernel, and derivatives are whole numbers; both as long
    // as this gives the right sums. Where they fit, 16 bits are enough between the passes.
    int bdepth = std::max({int(KX_32F), sdepth, ddepth}), bits = 0;
    constexpr int averaging = KERNEL_SYMMETRICAL | KERNEL_AVERAGING;
    // The comparison is exact, so kernels that are whole as well, such as [0 1 0], don't come in
    // here and are filtered by way of float.
    if (sdepth == KX_8U && ddepth == KX_8U && rtype == averaging && ctype == averaging) {
        const auto isNearlyWhole = [&](const Mat& kernel) {
            // Rounding to 256ths can spoil the sum of a long kernel. [0.25 0.5 0.25] gives 64 +
            // 128 + 64 = 256, but 101 equal taps become 3 each and add up to 303, so that kernel
            // is left to float.
            return std::abs(sum(converted(kernel, KX_32S, 256))[0] - 256) <= 4;
        };
        if (isNearlyWhole(rowKernel) && isNearlyWhole(columnKernel)) {
            rowKernel = averageInBytes(rowKernel);
            columnKernel = averageInBytes(columnKernel);
            // These two filters belong together: row sums can reach 255 * 256 = 65280, which fits
            // ushort but not short, and each starts from the constant `lowered` of the column
            // filter's class. This pair takes no delta.
            if (delta == 0)
                return engine(KX_16S,
                              std::make_shared<RowFilter<uchar, ushort>>(converted(rowKernel, KX_16U), anchor.x, rtype,
                                                                         ByteAverageFilter::lowered),
                              std::make_shared<ByteAverageFilter>(converted(columnKernel, KX_16S), anchor.y));
            // Two passes with 8 fraction bits each leave 16 in the sums, so delta is scaled alike:
            // 3 becomes 196608. Sums up to 255 * 65536 = 16711680 fit an int.
            bdepth = KX_32S;
            bits = 16;
            delta *= 1 << bits;
        }
    } else if (sdepth == KX_8U && ddepth == KX_16S && rtype & anySymmetry && ctype & anySymmetry &&
               rtype & ctype & KERNEL_INTEGER_VALUED) {
        // Of the sums, and of two values of a column together.
        const double reach = 255 * norm(rowKernel, NORM_L1) * std::max(norm(columnKernel, NORM_L1), 2.);
        // With [-1 0 1] along rows and [1 2 1] down columns, reach is 255 * 2 * 4 = 2040 and short
        // is enough. The factor of at least 2 covers two row sums added before they are weighted,
        // even if the column's weights add up to 1. A delta with a fraction needs a wider buffer.
        if (delta == std::rint(delta) && reach + std::abs(delta) <= SHRT_MAX)
            return engine(
                KX_16S, std::make_shared<RowFilter<uchar, short>>(converted(rowKernel, KX_16S), anchor.x, rtype),
                std::make_shared<ColumnFilter<short, short>>(converted(columnKernel, KX_16S), anchor.y, delta, ctype));
        // Below 2^30 the sums fit int with room to spare. Beyond that they go to double, as float
        // keeps whole numbers exact only up to 2^24.
        bdepth = reach < 0x1p30 ? KX_32S : KX_64F;
    }
    const int bufType = KX_MAKETYPE(bdepth, cn);
    return engine(
        bdepth, getLinearRowFilter(srcType, bufType, converted(rowKernel, bdepth), anchor.x, rtype),
        getLinearColumnFilter(bufType, dstType, converted(columnKernel, bdepth), anchor.y, ctype, delta, bits));
}

Ptr<FilterEngine> createLinearFilter(int srcType, int dstType, InputArray kernel, Point anchor, double delta,
                                     int rowBorderType, int columnBorderType, const Scalar& borderValue) {
    srcType = KX_MAT_TYPE(srcType);
    dstType = KX_MAT_TYPE(dstType);
    KX_Check(KX_MAT_CN(srcType) == KX_MAT_CN(dstType), "cn == KX_MAT_CN(_dstType)");
    // The engine's buffer has the source type, because the neighbourhood filter converts the rows
    // itself.
    return std::make_shared<FilterEngine>(getLinearFilter(srcType, dstType, kernel, anchor, delta), nullptr, nullptr,
                                          srcType, dstType, srcType, rowBorderType, columnBorderType, borderValue);
}

}  // namespace kx
