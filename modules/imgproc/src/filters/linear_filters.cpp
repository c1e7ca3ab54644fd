// Filters that give weighted sums, for the filter engine, and the choice among them.
//
// The rounding of every sum is fixed, and so is the order of its terms. Where a kernel is symmetric, values that have
// the same weight are added first. Some filters treat the beginning of a row, as far as blocks of 4 or 8 values reach,
// otherwise than the rest: stored results depend on it. Sums of integers are exact, so their order is free.
#include <numeric>

#include "core/src/numbers/lanes.hpp"
#include "imgproc/src/filters/kernel.hpp"
#include "imgproc/src/numbers/casts.hpp"
#include "kestrix2/core/convert.hpp"
#include "kestrix2/core/norm.hpp"
#include "kestrix2/core/stat.hpp"
#include "kestrix2/core/system.hpp"
#include "kestrix2/imgproc/filter.hpp"

namespace kx {

using namespace simd;

namespace {

constexpr int anySymmetry = KERNEL_SYMMETRICAL | KERNEL_ASYMMETRICAL;

bool treatsBlocks() { return checkHardwareSupport(100); }

template <class T>
std::vector<T> tapsOf(const Mat& kernel) {
    const Mat taps = continuousKernel(kernel);
    return {taps.ptr<T>(), taps.ptr<T>() + tapCount(taps)};
}

// ---- Rows ----

template <class S, class D>
class RowFilter : public BaseRowFilter {
public:
    RowFilter(const Mat& kernel, int anchor_) : taps(tapsOf<D>(kernel)) {
        ksize = static_cast<int>(taps.size());
        anchor = anchor_;
    }

    void operator()(const uchar* src, uchar* dst, int width, int cn) override {
        const S* const s = reinterpret_cast<const S*>(src);
        D* const d = reinterpret_cast<D*>(dst);
        alongRow<D>(0, ptrdiff_t(width) * cn, [&](auto lane, ptrdiff_t i) {
            using V = decltype(lane);
            V sum = all<V>(taps[0]) * get<V>(s + i);
            for (int k = 1; k < ksize; k++) sum = mulAdd(all<V>(taps[k]), get<V>(s + i + ptrdiff_t(k) * cn), sum);
            put(d + i, sum);
        });
    }

protected:
    std::vector<D> taps;
};

// Symmetric kernels of up to 5 taps. Floats are added in an order that depends on the kernel and on the place: pairs of
// values have formulas of their own, but for kernels of 5 taps only after the last whole block of 4.
class SmallFloatRowFilter : public RowFilter<float, float> {
public:
    SmallFloatRowFilter(const Mat& kernel, int anchor_, int symmetryType)
        : RowFilter(kernel, anchor_), symmetric(symmetryType & KERNEL_SYMMETRICAL), w(taps.data() + ksize / 2) {}

    void operator()(const uchar* src, uchar* dst, int width, int cn) override {
        const float* const s = reinterpret_cast<const float*>(src) + ksize / 2 * cn;
        float* const d = reinterpret_cast<float*>(dst);
        const ptrdiff_t n = ptrdiff_t(width) * cn;
        const bool sparse = symmetric && ksize == 5 && w[0] == -2 && w[1] == 0 && w[2] == 1;
        const ptrdiff_t blocks = ksize == 5 && !sparse && treatsBlocks() ? n / 4 * 4 : 0;
        const ptrdiff_t pairs = ksize == 1 && !(symmetric && w[0] == 1) ? blocks : n / 2 * 2;
        inOrder(s, d, 0, blocks, cn);
        inPairs(s, d, blocks, pairs, cn);
        inOrder(s, d, pairs, n, cn);
    }

private:
    // From the centre outwards.
    void inOrder(const float* s, float* d, ptrdiff_t begin, ptrdiff_t end, int cn) const {
        alongRow<float>(begin, end, [&](auto lane, ptrdiff_t i) {
            using V = decltype(lane);
            V sum = all<V>(w[0]) * get<V>(s + i);
            for (int j = 1; j <= ksize / 2; j++) {
                const V a = get<V>(s + i + j * cn), b = get<V>(s + i - j * cn);
                sum = mulAdd(all<V>(w[j]), symmetric ? a + b : a - b, sum);
            }
            put(d + i, sum);
        });
    }

    void inPairs(const float* s, float* d, ptrdiff_t begin, ptrdiff_t end, int cn) const {
        const int reach = ksize == 5 && symmetric && w[1] == 0 ? 2 * cn : cn;
        const bool fromSide = symmetric && std::abs(w[0]) == 2 && w[ksize / 2] == 1 &&
                              (ksize == 3 || (ksize == 5 && w[0] == -2 && w[1] == 0));
        alongRow<float>(begin, end, [&](auto lane, ptrdiff_t i) {
            using V = decltype(lane);
            const auto at = [&](ptrdiff_t x) { return get<V>(s + i + x); };
            const auto weight = [&](int j) { return all<V>(w[j]); };
            V sum = at(0);
            if (ksize == 1) {
            } else if (fromSide) {
                sum = mulAdd(weight(0), sum, at(-reach)) + at(reach);
            } else if (symmetric) {
                sum = mulAdd(weight(0), sum, weight(1) * (at(-cn) + at(cn)));
                if (ksize == 5) sum = mulAdd(weight(2), at(-2 * cn) + at(2 * cn), sum);
            } else {
                const V difference = at(cn) - at(-cn);
                sum = ksize == 3 ? weight(1) * difference
                                 : mulAdd(weight(1), difference, weight(2) * (at(2 * cn) - at(-2 * cn)));
            }
            put(d + i, sum);
        });
    }

    const bool symmetric;
    const float* const w;  // from the centre on
};

// ---- Columns ----

// Calls `sum` for vectors of sums and then single ones, and stores what `cast` makes of them.
template <class S, class D, class Sum, class CastSum>
[[gnu::flatten]] KX_SIMD_INLINE void writeSums(D* dst, ptrdiff_t begin, ptrdiff_t end, const CastSum& cast, Sum sum) {
    if constexpr (std::is_same_v<S, D>) {
        alongRow<S>(begin, end, [&](auto lane, ptrdiff_t i) { put(dst + i, sum(lane, i)); });
    } else {
        ptrdiff_t i = begin;
        if constexpr (sizeof(S) == 4) {
            const auto sums = [&](int k) { return cast(sum(simd::Vec<S>(), i + 8 * k)); };
            constexpr int lanes = simd::Vec<D>::lanes;
            for (; i <= end - lanes; i += lanes) {
                if constexpr (sizeof(D) == 1)
                    store(dst + i, narrow<simd::Vec<D>>(sums(0), sums(1), sums(2), sums(3)));
                else
                    store(dst + i, narrow<simd::Vec<D>>(sums(0), sums(1)));
            }
        }
        for (; i < end; i++) dst[i] = cast(sum(S(), i));
    }
}

template <class S, class D, class CastSum>
class ColumnFilter : public BaseColumnFilter {
public:
    ColumnFilter(const Mat& kernel, int anchor_, double delta_, int symmetryType, const CastSum& cast_)
        : taps(tapsOf<S>(kernel)),
          delta(toDelta(delta_)),
          symmetric(symmetryType & KERNEL_SYMMETRICAL),
          paired(symmetryType & anySymmetry),
          cast(cast_) {
        ksize = static_cast<int>(taps.size());
        anchor = anchor_;
    }

    void operator()(const uchar** src, uchar* dst, int dststep, int dstcount, int width) override {
        for (; dstcount > 0; dstcount--, src++, dst += dststep) {
            const S* const* const rows = reinterpret_cast<const S* const*>(src);
            D* const d = reinterpret_cast<D*>(dst);
            const ptrdiff_t done = paired ? writeBlocks(rows + ksize / 2, d, width) : 0;
            if (paired)
                writePaired(rows + ksize / 2, d, done, width);
            else
                writeSums<S>(d, 0, width, cast, [&](auto lane, ptrdiff_t i) {
                    using V = decltype(lane);
                    V sum = all<V>(delta);
                    for (int k = 0; k < ksize; k++) sum = mulAdd(all<V>(taps[k]), get<V>(rows[k] + i), sum);
                    return sum;
                });
        }
    }

protected:
    // The beginning of a row for which another rounding is fixed: how many values it has written. `rows` points to the
    // centre.
    virtual ptrdiff_t writeBlocks(const S* const*, D*, int) const { return 0; }

    virtual void writePaired(const S* const* rows, D* dst, ptrdiff_t begin, ptrdiff_t end) const {
        const S* const w = taps.data() + ksize / 2;
        writeSums<S>(dst, begin, end, cast, [&](auto lane, ptrdiff_t i) {
            using V = decltype(lane);
            V sum = all<V>(delta);
            if (symmetric) sum = mulAdd(all<V>(w[0]), get<V>(rows[0] + i), sum);
            for (int j = 1; j <= ksize / 2; j++) {
                const V a = get<V>(rows[j] + i), b = get<V>(rows[-j] + i);
                sum = mulAdd(all<V>(w[j]), symmetric ? a + b : a - b, sum);
            }
            return sum;
        });
    }

    static S toDelta(double delta) {
        if constexpr (std::is_same_v<S, int>)
            delta = std::clamp(delta, -0x1p30, 0x1p30);  // results saturate long before
        return saturate_cast<S>(delta);
    }

    const std::vector<S> taps;
    const S delta;
    const bool symmetric, paired;
    const CastSum cast;
};

// Of three floats, the sum first, then `delta`.
class SmallFloatColumnFilter : public ColumnFilter<float, float, Cast<float, float>> {
public:
    using ColumnFilter::ColumnFilter;

protected:
    void writePaired(const float* const* rows, float* dst, ptrdiff_t begin, ptrdiff_t end) const override {
        const float w0 = taps[1], w1 = taps[2];
        const bool simple = symmetric ? std::abs(w0) == 2 && w1 == 1 : w0 == 0 && std::abs(w1) == 1;
        writeSums<float>(dst, begin, end, cast, [&](auto lane, ptrdiff_t i) {
            using V = decltype(lane);
            const V a = get<V>(rows[-1] + i), b = get<V>(rows[0] + i), c = get<V>(rows[1] + i), d = all<V>(delta);
            if (symmetric && simple) return d + (mulAdd(b, all<V>(w0), a) + c);
            if (symmetric) return d + mulAdd(a + c, all<V>(w1), all<V>(w0) * b);
            if (simple) return (w1 > 0 ? c - a : a - c) + d;
            return mulAdd(c - a, all<V>(w1), d);
        });
    }
};

// Blocks of 8 are summed as floats and cut off towards zero.
template <class S, class D, class CastSum>
class BlockColumnFilter : public ColumnFilter<S, D, CastSum> {
    using Base = ColumnFilter<S, D, CastSum>;

public:
    BlockColumnFilter(const Mat& kernel, int anchor_, double delta_, int symmetryType, const CastSum& cast_, int bits)
        : Base(kernel, anchor_, delta_, symmetryType, cast_),
          floatDelta(static_cast<float>(std::ldexp(delta_, -bits))) {
        for (const S tap : this->taps) floatTaps.push_back(static_cast<float>(std::ldexp(tap, -bits)));
    }

protected:
    ptrdiff_t writeBlocks(const S* const* rows, D* dst, int width) const override {
        if (this->ksize == 1 || !treatsBlocks()) return 0;
        const float* const w = floatTaps.data() + this->ksize / 2;
        const ptrdiff_t end = width / 8 * 8;
        writeSums<float>(dst, 0, end, TruncatingCast<D>(), [&](auto lane, ptrdiff_t i) {
            using V = decltype(lane);
            V sum = all<V>(floatDelta);
            if (this->symmetric) sum = mulAdd(all<V>(w[0]), get<V>(rows[0] + i), sum);
            for (int j = 1; j <= this->ksize / 2; j++) {
                const V a = get<V>(rows[j] + i), b = get<V>(rows[-j] + i);
                sum = mulAdd(all<V>(w[j]), this->symmetric ? a + b : a - b, sum);
            }
            return sum;
        });
        return end;
    }

private:
    std::vector<float> floatTaps;
    const float floatDelta;
};

// Of three rows of integers to 16S. Blocks of 4 cut a fraction of `delta` off, or of their whole sum.
class SmallShortColumnFilter : public ColumnFilter<int, short, Cast<int, short>> {
public:
    SmallShortColumnFilter(const Mat& kernel, int anchor_, double delta_, int symmetryType)
        : ColumnFilter(kernel, anchor_, delta_, symmetryType, {}), floatDelta(static_cast<float>(delta_)) {}

protected:
    ptrdiff_t writeBlocks(const int* const* rows, short* dst, int width) const override {
        if (floatDelta == std::rint(floatDelta) || !treatsBlocks()) return 0;  // then all sums are exact
        const int w0 = taps[1], w1 = taps[2], di = saturate_cast<int>(std::trunc(floatDelta));
        const bool simple = symmetric ? (std::abs(w0) == 2 && w1 == 1) || (w0 == 10 && w1 == 3) : std::abs(w1) == 1;
        const ptrdiff_t end = width / 4 * 4;
        for (ptrdiff_t i = 0; i < end; i++) {
            const int a = rows[-1][i], b = rows[0][i], c = rows[1][i], sides = symmetric ? a + c : c - a;
            if (simple) {
                dst[i] = saturate_cast<short>(w1 * sides + (symmetric ? w0 * b : 0) + di);
            } else {
                const float start = symmetric ? std::fma(float(w0), float(b), floatDelta) : floatDelta;
                dst[i] = TruncatingCast<short>()(std::fma(float(w1), float(sides), start));
            }
        }
        return end;
    }

private:
    const float floatDelta;
};

// ---- Neighbourhoods ----

template <class S, class K, class D>
class Filter2D : public BaseFilter {
public:
    Filter2D(const Mat& kernel, Point anchor_, double delta_) : delta(static_cast<K>(delta_)) {
        ksize = kernel.size();
        anchor = anchor_;
        std::vector<uchar> packed;
        preprocess2DKernel(kernel, places, packed);
        weights.resize(places.size());
        std::memcpy(weights.data(), packed.data(), packed.size());
        rows.resize(places.size());
    }

    void operator()(const uchar** src, uchar* dst, int dststep, int dstcount, int width, int cn) override {
        const int count = static_cast<int>(places.size());
        for (; dstcount > 0; dstcount--, src++, dst += dststep) {
            for (int k = 0; k < count; k++)
                rows[k] = reinterpret_cast<const S*>(src[places[k].y]) + ptrdiff_t(places[k].x) * cn;
            writeSums<K>(reinterpret_cast<D*>(dst), 0, ptrdiff_t(width) * cn, Cast<K, D>(),
                         [&](auto lane, ptrdiff_t i) {
                             using V = decltype(lane);
                             V sum = all<V>(delta);
                             for (int k = 0; k < count; k++) sum = mulAdd(all<V>(weights[k]), get<V>(rows[k] + i), sum);
                             return sum;
                         });
        }
    }

private:
    std::vector<Point> places;  // of the weights that aren't zero
    std::vector<K> weights;
    std::vector<const S*> rows;  // where the value under each begins
    const K delta;
};

// ---- The choice ----

// One filter for a pair of depths.
template <class Make>
struct Choice {
    int from, to;
    Make make;
};

template <class Make, size_t n>
const Make* find(const Choice<Make> (&choices)[n], int from, int to) {
    for (const Choice<Make>& c : choices)
        if (c.from == from && c.to == to) return &c.make;
    return nullptr;
}

// A kernel of an even length has no centre.
int usableSymmetry(const Mat& kernel, int symmetryType) {
    return tapCount(kernel) % 2 ? symmetryType & anySymmetry : 0;
}

}  // namespace

int getKernelType(InputArray _kernel, Point anchor) {
    Mat kernel = _kernel.getMat();
    KX_Check(kernel.channels() == 1, "_kernel.channels() == 1");
    const int rows = kernel.rows, cols = kernel.cols;
    kernel.convertTo(kernel, KX_64F);
    kernel = continuousKernel(kernel);
    const double* const taps = kernel.ptr<double>();
    const int n = rows * cols;
    int type = KERNEL_AVERAGING | KERNEL_INTEGER_VALUED;
    if ((rows == 1 || cols == 1) && anchor.x * 2 + 1 == cols && anchor.y * 2 + 1 == rows) type |= anySymmetry;
    double sum = 0;
    for (int i = 0; i < n; i++) {
        const double a = taps[i], b = taps[n - 1 - i];
        if (a != b) type &= ~KERNEL_SYMMETRICAL;
        if (a != -b) type &= ~KERNEL_ASYMMETRICAL;
        if (a < 0) type &= ~KERNEL_AVERAGING;
        if (a != saturate_cast<int>(a)) type &= ~KERNEL_INTEGER_VALUED;
        sum += a;
    }
    if (std::abs(sum - 1) > std::numeric_limits<float>::epsilon() * (std::abs(sum) + 1)) type &= ~KERNEL_AVERAGING;
    return type;
}

Ptr<BaseRowFilter> getLinearRowFilter(int srcType, int bufType, InputArray _kernel, int anchor, int symmetryType) {
    const Mat kernel = _kernel.getMat();
    const int sdepth = KX_MAT_DEPTH(srcType), ddepth = KX_MAT_DEPTH(bufType), cn = KX_MAT_CN(srcType);
    KX_Assert(cn == KX_MAT_CN(bufType) && ddepth >= std::max(sdepth, KX_32S) && kernel.type() == ddepth);
    KX_RequireIn("RowFilter", kernel.rows == 1 || kernel.cols == 1, Error::AssertionFailed,
                 "kernel.type() == DataType<DT>::type && (kernel.rows == 1 || kernel.cols == 1)");
    if (sdepth == KX_32F && ddepth == KX_32F && usableSymmetry(kernel, symmetryType) && tapCount(kernel) <= 5)
        return std::make_shared<SmallFloatRowFilter>(kernel, anchor, symmetryType);

    using Make = Ptr<BaseRowFilter> (*)(const Mat&, int);
    constexpr auto of = []<class S, class D>(S, D) -> Make {
        return [](const Mat& k, int a) -> Ptr<BaseRowFilter> { return std::make_shared<RowFilter<S, D>>(k, a); };
    };
    static const Choice<Make> choices[] = {
        {KX_8U, KX_32S, of(uchar(), int())},      {KX_8U, KX_32F, of(uchar(), float())},
        {KX_8U, KX_64F, of(uchar(), double())},   {KX_16U, KX_32F, of(ushort(), float())},
        {KX_16U, KX_64F, of(ushort(), double())}, {KX_16S, KX_32F, of(short(), float())},
        {KX_16S, KX_64F, of(short(), double())},  {KX_32F, KX_32F, of(float(), float())},
        {KX_32F, KX_64F, of(float(), double())},  {KX_64F, KX_64F, of(double(), double())}};
    const Make* const make = find(choices, sdepth, ddepth);
    KX_Require(make, Error::NotImplemented,
               format("Unsupported combination of source format (=%d), and buffer format (=%d)", srcType, bufType));
    return (*make)(kernel, anchor);
}

Ptr<BaseColumnFilter> getLinearColumnFilter(int bufType, int dstType, InputArray _kernel, int anchor, int symmetryType,
                                            double delta, int bits) {
    const Mat kernel = _kernel.getMat();
    const int sdepth = KX_MAT_DEPTH(bufType), ddepth = KX_MAT_DEPTH(dstType), cn = KX_MAT_CN(dstType);
    KX_Assert(cn == KX_MAT_CN(bufType) && sdepth >= std::max(ddepth, KX_32S) && kernel.type() == sdepth);
    KX_RequireIn("ColumnFilter", kernel.rows == 1 || kernel.cols == 1, Error::AssertionFailed,
                 "kernel.type() == DataType<ST>::type && (kernel.rows == 1 || kernel.cols == 1)");
    KX_Assert(0 <= bits && bits < 32);
    const int symmetry = usableSymmetry(kernel, symmetryType);

    using Result = Ptr<BaseColumnFilter>;
    if (sdepth == KX_32S && ddepth == KX_8U) {
        using Fixed = FixedPtCast<uchar>;
        if (symmetry)
            return std::make_shared<BlockColumnFilter<int, uchar, Fixed>>(kernel, anchor, delta, symmetry, Fixed(bits),
                                                                          bits);
        return std::make_shared<ColumnFilter<int, uchar, Fixed>>(kernel, anchor, delta, 0, Fixed(bits));
    }
    if (symmetry && sdepth == KX_32S && ddepth == KX_16S) {
        if (tapCount(kernel) == 3 && bits == 0)
            return std::make_shared<SmallShortColumnFilter>(kernel, anchor, delta, symmetry);
        return std::make_shared<ColumnFilter<int, short, Cast<int, short>>>(kernel, anchor, delta, symmetry,
                                                                            Cast<int, short>());
    }
    if (symmetry && sdepth == KX_32F && ddepth == KX_16S)
        return std::make_shared<BlockColumnFilter<float, short, Cast<float, short>>>(kernel, anchor, delta, symmetry,
                                                                                     Cast<float, short>(), 0);
    if (symmetry && sdepth == KX_32F && ddepth == KX_32F && tapCount(kernel) == 3)
        return std::make_shared<SmallFloatColumnFilter>(kernel, anchor, delta, symmetry, Cast<float, float>());

    using Make = Result (*)(const Mat&, int, double, int);
    constexpr auto of = []<class S, class D>(S, D) -> Make {
        return [](const Mat& k, int a, double d, int s) -> Result {
            return std::make_shared<ColumnFilter<S, D, Cast<S, D>>>(k, a, d, s, Cast<S, D>());
        };
    };
    static const Choice<Make> choices[] = {
        {KX_32F, KX_8U, of(float(), uchar())},   {KX_64F, KX_8U, of(double(), uchar())},
        {KX_32F, KX_16U, of(float(), ushort())}, {KX_64F, KX_16U, of(double(), ushort())},
        {KX_32F, KX_16S, of(float(), short())},  {KX_64F, KX_16S, of(double(), short())},
        {KX_32F, KX_32F, of(float(), float())},  {KX_64F, KX_64F, of(double(), double())}};
    const Make* const make = find(choices, sdepth, ddepth);
    KX_Require(
        make, Error::NotImplemented,
        format("Unsupported combination of buffer format (=%d), and destination format (=%d)", bufType, dstType));
    return (*make)(kernel, anchor, delta, symmetry);
}

Ptr<BaseFilter> getLinearFilter(int srcType, int dstType, InputArray _kernel, Point anchor, double delta, int bits) {
    Mat kernel = _kernel.getMat();
    const int sdepth = KX_MAT_DEPTH(srcType), ddepth = KX_MAT_DEPTH(dstType), cn = KX_MAT_CN(srcType);
    KX_Assert(cn == KX_MAT_CN(dstType) && ddepth >= sdepth);
    anchor = normalizeAnchor(anchor, kernel.size());
    const int kdepth = sdepth == KX_64F || ddepth == KX_64F ? KX_64F : KX_32F;
    if (kernel.type() != kdepth) kernel.convertTo(kernel, kdepth, kernel.type() == KX_32S ? std::ldexp(1., -bits) : 1.);

    using Make = Ptr<BaseFilter> (*)(const Mat&, Point, double);
    constexpr auto of = []<class S, class K, class D>(S, K, D) -> Make {
        return [](const Mat& k, Point a, double d) -> Ptr<BaseFilter> {
            return std::make_shared<Filter2D<S, K, D>>(k, a, d);
        };
    };
    constexpr float single = 0;
    constexpr double twice = 0;
    static const Choice<Make> choices[] = {
        {KX_8U, KX_8U, of(uchar(), single, uchar())},   {KX_8U, KX_16U, of(uchar(), single, ushort())},
        {KX_8U, KX_16S, of(uchar(), single, short())},  {KX_8U, KX_32F, of(uchar(), single, single)},
        {KX_8U, KX_64F, of(uchar(), twice, twice)},     {KX_16U, KX_16U, of(ushort(), single, ushort())},
        {KX_16U, KX_32F, of(ushort(), single, single)}, {KX_16U, KX_64F, of(ushort(), twice, twice)},
        {KX_16S, KX_16S, of(short(), single, short())}, {KX_16S, KX_32F, of(short(), single, single)},
        {KX_16S, KX_64F, of(short(), twice, twice)},    {KX_32F, KX_32F, of(single, single, single)},
        {KX_64F, KX_64F, of(twice, twice, twice)}};
    const Make* const make = find(choices, sdepth, ddepth);
    KX_Require(
        make, Error::NotImplemented,
        format("Unsupported combination of source format (=%d), and destination format (=%d)", srcType, dstType));
    return (*make)(kernel, anchor, delta);
}

void preprocess2DKernel(const Mat& kernel, std::vector<Point>& coords, std::vector<uchar>& coeffs) {
    const int ktype = kernel.type();
    KX_Assert(ktype == KX_8U || ktype == KX_32S || ktype == KX_32F || ktype == KX_64F);
    const size_t esz = kernel.elemSize();
    coords.clear();
    coeffs.clear();
    const auto isZero = [&](const uchar* p) {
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
    coords.emplace_back(0, 0);
    coeffs.resize(esz);
}

Ptr<FilterEngine> createSeparableLinearFilter(int srcType, int dstType, InputArray _rowKernel, InputArray _columnKernel,
                                              Point anchor, double delta, int rowBorderType, int columnBorderType,
                                              const Scalar& borderValue) {
    srcType = KX_MAT_TYPE(srcType);
    dstType = KX_MAT_TYPE(dstType);
    Mat rowKernel = _rowKernel.getMat(), columnKernel = _columnKernel.getMat();
    const int sdepth = KX_MAT_DEPTH(srcType), ddepth = KX_MAT_DEPTH(dstType), cn = KX_MAT_CN(srcType);
    KX_Check(cn == KX_MAT_CN(dstType), "cn == KX_MAT_CN(_dstType)");
    if (anchor.x < 0) anchor.x = tapCount(rowKernel) / 2;
    if (anchor.y < 0) anchor.y = tapCount(columnKernel) / 2;
    const auto typeOf = [](const Mat& kernel, int at) {
        return getKernelType(kernel, kernel.rows == 1 ? Point(at, 0) : Point(0, at));
    };
    const int rtype = typeOf(rowKernel, anchor.x), ctype = typeOf(columnKernel, anchor.y);

    // Of bytes, averages are made with 8 fraction bits for each kernel, and derivatives are whole numbers; both as long
    // as this gives the right sums.
    int bdepth = std::max({int(KX_32F), sdepth, ddepth}), bits = 0;
    if (sdepth == KX_8U) {
        const auto weigh = [](const Mat& kernel) { return norm(kernel, NORM_L1); };
        const auto fixed = [](const Mat& kernel) {
            Mat taps;
            kernel.convertTo(taps, KX_32S, 256);
            return taps;
        };
        const auto keepsBrightness = [](const Mat& taps) { return std::abs(sum(taps)[0] - 256) <= 4; };
        constexpr int averaging = KERNEL_SYMMETRICAL | KERNEL_AVERAGING;
        if (ddepth == KX_8U && rtype == averaging && ctype == averaging) {
            const Mat rowTaps = fixed(rowKernel), columnTaps = fixed(columnKernel);
            if (keepsBrightness(rowTaps) && keepsBrightness(columnTaps)) {
                rowKernel = rowTaps;
                columnKernel = columnTaps;
                bdepth = KX_32S;
                bits = 16;
                delta *= 1 << bits;
            }
        } else if (ddepth == KX_16S && rtype & anySymmetry && ctype & anySymmetry &&
                   rtype & ctype & KERNEL_INTEGER_VALUED) {
            bdepth = 255 * weigh(rowKernel) * weigh(columnKernel) < 0x1p30 ? KX_32S : KX_64F;
        }
    }
    if (rowKernel.type() != bdepth) rowKernel.convertTo(rowKernel, bdepth);
    if (columnKernel.type() != bdepth) columnKernel.convertTo(columnKernel, bdepth);
    const int bufType = KX_MAKETYPE(bdepth, cn);
    return std::make_shared<FilterEngine>(
        nullptr, getLinearRowFilter(srcType, bufType, rowKernel, anchor.x, rtype),
        getLinearColumnFilter(bufType, dstType, columnKernel, anchor.y, ctype, delta, bits), srcType, dstType, bufType,
        rowBorderType, columnBorderType, borderValue);
}

Ptr<FilterEngine> createLinearFilter(int srcType, int dstType, InputArray kernel, Point anchor, double delta,
                                     int rowBorderType, int columnBorderType, const Scalar& borderValue) {
    srcType = KX_MAT_TYPE(srcType);
    dstType = KX_MAT_TYPE(dstType);
    KX_Check(KX_MAT_CN(srcType) == KX_MAT_CN(dstType), "cn == KX_MAT_CN(_dstType)");
    return std::make_shared<FilterEngine>(getLinearFilter(srcType, dstType, kernel, anchor, delta), nullptr, nullptr,
                                          srcType, dstType, srcType, rowBorderType, columnBorderType, borderValue);
}

}  // namespace kx
