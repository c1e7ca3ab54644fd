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

// N vectors of sums that lie side by side, or a single sum: V is a vector or a number.
template <class V, int N>
struct Sums {
    using T = typename LaneOf<V>::type;
    static constexpr int lanes = sizeof(V) / sizeof(T), count = N * lanes;

    KX_SIMD_INLINE void start(T delta) {
        unrolled<N>([&](auto k) { v[k] = all<V>(delta); });
    }
    template <class S>
    KX_SIMD_INLINE void add(T weight, const S* p) {
        const V w = all<V>(weight);
        unrolled<N>([&](auto k) { v[k] = mulAdd<V>(w, get<V>(p + k * lanes), v[k]); });
    }
    template <class S>
    KX_SIMD_INLINE void addBoth(T weight, const S* p, const S* q) {
        const V w = all<V>(weight);
        unrolled<N>([&](auto k) { v[k] = mulAdd<V>(w, get<V>(p + k * lanes) + get<V>(q + k * lanes), v[k]); });
    }
    template <class S>
    KX_SIMD_INLINE void addDifference(T weight, const S* p, const S* q) {
        const V w = all<V>(weight);
        unrolled<N>([&](auto k) { v[k] = mulAdd<V>(w, get<V>(p + k * lanes) - get<V>(q + k * lanes), v[k]); });
    }

    V v[N];
};

// Calls f(sums, i) for all places from `begin` to `end`, and stores what `cast` makes of the sums.
template <class S, class D, class CastSum, class F>
[[gnu::flatten]] KX_SIMD_INLINE void writeSums(D* dst, ptrdiff_t begin, ptrdiff_t end, const CastSum& cast, F f) {
    using V = simd::Vec<S>;
    ptrdiff_t i = begin;
    if constexpr (std::is_same_v<S, D>) {
        for (; i <= end - 4 * V::lanes; i += 4 * V::lanes) {
            Sums<V, 4> sums;
            f(sums, i);
            unrolled<4>([&](auto k) { store(dst + i + k * V::lanes, sums.v[k]); });
        }
        for (; i <= end - V::lanes; i += V::lanes) {
            Sums<V, 1> sums;
            f(sums, i);
            store(dst + i, sums.v[0]);
        }
    } else if constexpr (sizeof(S) == 4) {
        const auto narrowed = [](s32x8 a, s32x8 b, s32x8 c, s32x8 d) {
            if constexpr (sizeof(D) == 1) return narrow<simd::Vec<D>>(a, b, c, d);
            if constexpr (sizeof(D) == 2) return narrow<simd::Vec<D>>(a, b);
        };
        constexpr int n = 4 / sizeof(D);
        for (; i <= end - 8 * n; i += 8 * n) {
            Sums<V, n> sums;
            f(sums, i);
            store(dst + i, narrowed(cast(sums.v[0]), cast(sums.v[1]), cast(sums.v[n - 2]), cast(sums.v[n - 1])));
        }
        for (; i <= end - 8; i += 8) {
            Sums<V, 1> sums;
            f(sums, i);
            const s32x8 v = cast(sums.v[0]);
            const auto r = narrowed(v, v, v, v);
            std::memcpy(dst + i, &r, 8 * sizeof(D));
        }
    }
    for (; i < end; i++) {
        Sums<S, 1> sum;
        f(sum, i);
        dst[i] = cast(sum.v[0]);
    }
}

// ---- Rows ----

template <class S, class D>
class RowFilter : public BaseRowFilter {
public:
    RowFilter(const Mat& kernel, int anchor_, int symmetryType = 0, D start_ = std::is_integral_v<D> ? D(0) : D(-0.0))
        : taps(tapsOf<D>(kernel)), symmetry(std::is_integral_v<D> ? symmetryType & anySymmetry : 0), start(start_) {
        ksize = static_cast<int>(taps.size());
        anchor = anchor_;
    }

    void operator()(const uchar* src, uchar* dst, int width, int cn) override {
        const S* const s = reinterpret_cast<const S*>(src);
        const ptrdiff_t last = ptrdiff_t(ksize - 1) * cn;
        writeSums<D>(reinterpret_cast<D*>(dst), 0, ptrdiff_t(width) * cn, Cast<D, D>(),
                     [&](auto& sums, ptrdiff_t i) KX_INLINED {
                         sums.start(start);
                         const S *p = s + i, *q = p + last;
                         if (symmetry & KERNEL_SYMMETRICAL) {
                             for (int k = 0; k < ksize / 2; k++, p += cn, q -= cn) sums.addBoth(taps[k], p, q);
                             sums.add(taps[ksize / 2], p);
                         } else if (symmetry) {
                             for (int k = 0; k < ksize / 2; k++, p += cn, q -= cn) sums.addDifference(taps[k], p, q);
                         } else {
                             for (int k = 0; k < ksize; k++, p += cn) sums.add(taps[k], p);
                         }
                     });
    }

protected:
    std::vector<D> taps;

private:
    const int symmetry;  // of integers, whose order is free
    const D start;       // a negative zero changes no product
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
        alongRow<float>(begin, end, [&](auto lane, ptrdiff_t i) KX_INLINED {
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
        alongRow<float>(begin, end, [&](auto lane, ptrdiff_t i) KX_INLINED {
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
                writeSums<S>(d, 0, width, cast, [&](auto& sums, ptrdiff_t i) KX_INLINED {
                    sums.start(delta);
                    for (int k = 0; k < ksize; k++) sums.add(taps[k], rows[k] + i);
                });
        }
    }

protected:
    // The beginning of a row for which another rounding is fixed: how many values it has written. `rows` points to the
    // centre.
    virtual ptrdiff_t writeBlocks(const S* const*, D*, int) const { return 0; }

    virtual void writePaired(const S* const* rows, D* dst, ptrdiff_t begin, ptrdiff_t end) const {
        writeSums<S>(dst, begin, end, cast, [&](auto& sums, ptrdiff_t i) KX_INLINED {
            addPaired(sums, rows, taps.data() + ksize / 2, delta, i);
        });
    }

    // From the centre outwards.
    template <class Sum, class T>
    KX_SIMD_INLINE void addPaired(Sum& sums, const S* const* rows, const T* w, T start, ptrdiff_t i) const {
        sums.start(start);
        if (symmetric) {
            sums.add(w[0], rows[0] + i);
            for (int j = 1; j <= ksize / 2; j++) sums.addBoth(w[j], rows[j] + i, rows[-j] + i);
        } else {
            for (int j = 1; j <= ksize / 2; j++) sums.addDifference(w[j], rows[j] + i, rows[-j] + i);
        }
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
        alongRow<float>(begin, end, [&](auto lane, ptrdiff_t i) KX_INLINED {
            using V = decltype(lane);
            const V a = get<V>(rows[-1] + i), b = get<V>(rows[0] + i), c = get<V>(rows[1] + i), d = all<V>(delta);
            if (symmetric)
                put(dst + i, d + (simple ? mulAdd(b, all<V>(w0), a) + c : mulAdd(a + c, all<V>(w1), all<V>(w0) * b)));
            else
                put(dst + i, simple ? (w1 > 0 ? c - a : a - c) + d : mulAdd(c - a, all<V>(w1), d));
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
        writeSums<float>(dst, 0, end, TruncatingCast<D>(),
                         [&](auto& sums, ptrdiff_t i) KX_INLINED { this->addPaired(sums, rows, w, floatDelta, i); });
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

// Averages of rows of bytes that have been averaged with 8 fraction bits and lowered by 32768, so that they fit into 16
// bits. As the general filter does, it cuts blocks of 8 off and rounds the rest.
class ByteAverageFilter : public BaseColumnFilter {
public:
    static constexpr short lowered = -32768;

    ByteAverageFilter(const Mat& kernel, int anchor_) : taps(tapsOf<short>(kernel)) {
        ksize = static_cast<int>(taps.size());
        anchor = anchor_;
        raise = -lowered * std::accumulate(taps.begin(), taps.end(), 0);
    }

    void operator()(const uchar** src, uchar* dst, int dststep, int dstcount, int width) override {
        const ptrdiff_t blocks = ksize > 1 && treatsBlocks() ? width / 8 * 8 : 0;
        for (; dstcount > 0; dstcount--, src++, dst += dststep) {
            const short* const* const rows = reinterpret_cast<const short* const*>(src) + ksize / 2;
            write(rows, dst, 0, blocks, raise);
            write(rows, dst, blocks, width, raise + (1 << 15));
        }
    }

private:
    void write(const short* const* rows, uchar* dst, ptrdiff_t begin, ptrdiff_t end, int start) const {
        const short* const w = taps.data() + ksize / 2;
        ptrdiff_t i = begin;
        for (; i <= end - 32; i += 32) {
            s32x8 sums[4];
            unrolled<4>([&](auto k) KX_INLINED { sums[k] = splat<s32x8>(start); });
            const auto add = [&](short weight, const short* p, const short* q) KX_INLINED {
                const s16x16 both = splat<s16x16>(weight);
                unrolled<2>([&](auto k) KX_INLINED {
                    const s16x16 a = load<s16x16>(p + i + 16 * k), b = q ? load<s16x16>(q + i + 16 * k) : s16x16();
                    sums[2 * k] += mulAddPairs(zipLow(a, b), both);
                    sums[2 * k + 1] += mulAddPairs(zipHigh(a, b), both);
                });
            };
            add(w[0], rows[0], nullptr);
            for (int j = 1; j <= ksize / 2; j++) add(w[j], rows[j], rows[-j]);
            unrolled<4>([&](auto k) KX_INLINED { sums[k] = sums[k] >> 16; });
            const s16x16 low = narrowHalves<s16x16>(sums[0], sums[1]), high = narrowHalves<s16x16>(sums[2], sums[3]);
            store(dst + i, narrow<u8x32>(low, high));
        }
        for (; i < end; i++) {
            int sum = start + w[0] * rows[0][i];
            for (int j = 1; j <= ksize / 2; j++) sum += w[j] * (rows[j][i] + rows[-j][i]);
            dst[i] = saturate_cast<uchar>(sum >> 16);
        }
    }

    const std::vector<short> taps;
    int raise;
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
    }

    void operator()(const uchar** src, uchar* dst, int dststep, int dstcount, int width, int cn) override {
        const int count = static_cast<int>(places.size()), rowCount = dstcount + ksize.height - 1;
        const ptrdiff_t length = ptrdiff_t(width + ksize.width - 1) * cn;
        std::vector<const K*> rows(rowCount), under(count);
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
            for (int k = 0; k < count; k++) under[k] = rows[y + places[k].y] + ptrdiff_t(places[k].x) * cn;
            writeRow(under.data(), reinterpret_cast<D*>(dst), ptrdiff_t(width) * cn);
        }
    }

private:
    [[gnu::noinline]] void writeRow(const K* const* under, D* dst, ptrdiff_t n) const {
        const int count = static_cast<int>(weights.size());
        writeSums<K>(dst, 0, n, Cast<K, D>(), [&](auto& sums, ptrdiff_t i) KX_INLINED {
            sums.start(delta);
            for (int k = 0; k < count; k++) sums.add(weights[k], under[k] + i);
        });
    }

    std::vector<Point> places;  // of the weights that aren't zero
    std::vector<K> weights, converted;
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
    if (sdepth == KX_8U && ddepth == KX_8U && rtype == averaging && ctype == averaging) {
        const Mat rowTaps = converted(rowKernel, KX_32S, 256), columnTaps = converted(columnKernel, KX_32S, 256);
        const double rowSum = sum(rowTaps)[0], columnSum = sum(columnTaps)[0];
        if (delta == 0 && std::abs(rowSum - 256) <= 1 && std::abs(columnSum - 256) <= 4)
            return engine(KX_16S,
                          std::make_shared<RowFilter<uchar, short>>(converted(rowTaps, KX_16S), anchor.x, rtype,
                                                                    ByteAverageFilter::lowered),
                          std::make_shared<ByteAverageFilter>(converted(columnTaps, KX_16S), anchor.y));
        if (std::abs(rowSum - 256) <= 4 && std::abs(columnSum - 256) <= 4) {
            rowKernel = rowTaps;
            columnKernel = columnTaps;
            bdepth = KX_32S;
            bits = 16;
            delta *= 1 << bits;
        }
    } else if (sdepth == KX_8U && ddepth == KX_16S && rtype & anySymmetry && ctype & anySymmetry &&
               rtype & ctype & KERNEL_INTEGER_VALUED) {
        const double rowReach = 255 * norm(rowKernel, NORM_L1), reach = rowReach * norm(columnKernel, NORM_L1);
        if (delta == std::rint(delta) && std::max(rowReach, reach + std::abs(delta)) <= SHRT_MAX)
            return engine(KX_16S,
                          std::make_shared<RowFilter<uchar, short>>(converted(rowKernel, KX_16S), anchor.x, rtype),
                          std::make_shared<ColumnFilter<short, short, Cast<short, short>>>(
                              converted(columnKernel, KX_16S), anchor.y, delta, ctype, Cast<short, short>()));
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
    return std::make_shared<FilterEngine>(getLinearFilter(srcType, dstType, kernel, anchor, delta), nullptr, nullptr,
                                          srcType, dstType, srcType, rowBorderType, columnBorderType, borderValue);
}

}  // namespace kx
