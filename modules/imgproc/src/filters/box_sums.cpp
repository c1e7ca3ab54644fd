// Sums over rectangles, for the filter engine: along rows, then down the columns.
//
// A running sum takes in a new value and drops an old one, so that its cost doesn't depend on the size. Sums of
// integers wrap. Those of floating-point values depend on their order, which is fixed: three and five neighbours are
// added directly, other numbers of them by a running sum. Where a value has left that isn't finite, or so large that it
// has swallowed the others, the sum is made afresh.
#include "imgproc/src/filters/box_sums.hpp"

#include <bit>
#include <cmath>

#include "core/src/numbers/row_loops.hpp"
#include "core/src/numbers/tables.hpp"
#include "kestrix2/core/saturate.hpp"

namespace kx {

namespace {

// Signed numbers too wrap.
template <class T>
constexpr T wrappedSum(T a, T b) {
    if constexpr (std::is_same_v<T, int>)
        return static_cast<int>(static_cast<uint32_t>(a) + static_cast<uint32_t>(b));
    else
        return static_cast<T>(a + b);
}
template <class T>
constexpr T wrappedDifference(T a, T b) {
    if constexpr (std::is_same_v<T, int>)
        return static_cast<int>(static_cast<uint32_t>(a) - static_cast<uint32_t>(b));
    else
        return static_cast<T>(a - b);
}

// ---- Values to forget ----

constexpr double kHuge = 0x1p40;

// Whether one of many values is huge or not finite. Integers never are.
template <class T>
struct HugeValues {
    explicit HugeValues(double limit) {
        if constexpr (std::is_floating_point_v<T>) rest = top - std::bit_cast<Bits>(static_cast<T>(limit));
    }
    void add(T value) {
        if constexpr (std::is_floating_point_v<T>) bits |= (std::bit_cast<Bits>(value) & (top - 1)) + rest;
    }
    explicit operator bool() const { return bits & top; }

private:
    using Bits = std::conditional_t<sizeof(T) == 8, uint64_t, uint32_t>;
    static constexpr Bits top = Bits(1) << (8 * sizeof(Bits) - 1);
    Bits rest = 0;  // from the limit to the highest bit
    Bits bits = 0;
};

// What a running sum has seen since it was last made afresh.
class SumHistory {
public:
    void enter(double value) { infiniteLike(value) += !std::isfinite(value); }

    // What `sum` is now that `value` has left it. Where that is lost, makeAfresh() adds up the others.
    template <class F>
    double leave(double value, double sum, F makeAfresh) {
        if (std::isfinite(value))
            largest_ = std::max(largest_, std::abs(value));
        else
            infiniteLike(value)--;
        if (above_ || below_ || nan_) return nan_ || (above_ && below_) ? NAN : above_ ? INFINITY : -INFINITY;
        if (std::isfinite(sum) && (largest_ < kHuge || std::abs(sum) >= largest_ * 0x1p-29)) return sum;
        largest_ = 0;
        return makeAfresh();
    }

private:
    int& infiniteLike(double value) { return value > 0 ? above_ : value < 0 ? below_ : nan_; }

    int above_ = 0, below_ = 0, nan_ = 0;  // infinite values in the sum, and those that aren't numbers
    double largest_ = 0;                   // that has left
};

// ---- Rows ----

// Makes running sums of the first pixel and the changes behind it.
template <int CN, class T>
void addUpPixels(T* d, int n) {
    T sums[CN];
    for (int c = 0; c < CN; c++) sums[c] = d[c];
    for (int i = CN; i < n; i += CN)
        for (int c = 0; c < CN; c++) d[i + c] = sums[c] = wrappedSum(sums[c], d[i + c]);
}
template <class T>
void addUpPixels(T* d, int n, int cn) {
    switch (cn) {
        case 1:
            return addUpPixels<1>(d, n);
        case 2:
            return addUpPixels<2>(d, n);
        case 3:
            return addUpPixels<3>(d, n);
        case 4:
            return addUpPixels<4>(d, n);
        default:
            for (int i = cn; i < n; i++) d[i] = wrappedSum(d[i - cn], d[i]);
    }
}

// Sums of `ksize` neighbours. add(i, sum) is `sum` with what value i of the row adds, which is huge from `limit` on.
template <class S, class T, class Add>
void sumRow(const S* s, T* d, int n, int cn, int ksize, double limit, Add add) {
    if (n == 0) return;
    const int enters = ksize * cn;
    const auto sumFrom = [=](int i) {
        T sum = 0;
        for (int k = 0; k < ksize; k++) sum = add(i + k * cn, sum);
        return sum;
    };
    const auto change = [=](int i) {
        const T leaves = add(i, T(0));
        return add(i + enters, std::is_integral_v<T> ? wrappedDifference(T(0), leaves) : static_cast<T>(-leaves));
    };
    for (int c = 0; c < cn; c++) d[c] = sumFrom(c);
    HugeValues<S> huge(limit);
    for (int i = 0; i < enters; i++) huge.add(s[i]);
    KX_INDEPENDENT
    for (int i = 0; i < n - cn; i++) {
        d[i + cn] = change(i);
        huge.add(s[i + enters]);
    }
    addUpPixels(d, n, cn);
    if constexpr (std::is_floating_point_v<S>) {
        if (!huge) return;
        for (int c = 0; c < cn; c++) {
            SumHistory history;
            for (int k = 0; k < ksize; k++) history.enter(add(c + k * cn, 0));
            for (int i = c; i < n - cn; i += cn) {
                history.enter(add(i + enters, 0));
                d[i + cn] = history.leave(add(i, 0), d[i] + change(i), [=] { return sumFrom(i + cn); });
            }
        }
    }
}

template <class S, class T>
class RowSum : public BaseRowFilter {
public:
    RowSum(int ksize_, int anchor_) {
        ksize = ksize_;
        anchor = anchor_;
    }

    void operator()(const uchar* src, uchar* dst, int width, int cn) override {
        const S* const s = reinterpret_cast<const S*>(src);
        T* const d = reinterpret_cast<T*>(dst);
        const int n = width * cn;
        const auto at = [=](int i) { return static_cast<T>(s[i]); };
        if (ksize == 3) {
            forValues(0, n, [=](int i) { d[i] = wrappedSum(wrappedSum(at(i), at(i + cn)), at(i + 2 * cn)); });
        } else if (ksize == 5) {
            forValues(0, n, [=](int i) {
                const T three = wrappedSum(wrappedSum(at(i), at(i + cn)), at(i + 2 * cn));
                d[i] = wrappedSum(wrappedSum(three, at(i + 3 * cn)), at(i + 4 * cn));
            });
        } else {
            sumRow(s, d, n, cn, ksize, kHuge, [=](int i, T sum) { return wrappedSum(sum, at(i)); });
        }
    }
};

// Of the squares.
template <class S, class T>
class SqrRowSum : public BaseRowFilter {
public:
    SqrRowSum(int ksize_, int anchor_) {
        ksize = ksize_;
        anchor = anchor_;
    }

    void operator()(const uchar* src, uchar* dst, int width, int cn) override {
        const S* const s = reinterpret_cast<const S*>(src);
        T* const d = reinterpret_cast<T*>(dst);
        sumRow(s, d, width * cn, cn, ksize, std::sqrt(kHuge), [=](int i, T sum) {
            const T v = static_cast<T>(s[i]);
            if constexpr (std::is_integral_v<T>)
                return wrappedSum(v * v, sum);
            else
                return std::fma(v, v, sum);
        });
    }
};

// ---- Columns ----

template <class T, class D>
class ColumnSum : public BaseColumnFilter {
public:
    // Sums are huge from `limit` on.
    ColumnSum(int ksize_, int anchor_, double scale, double limit) : scale_(scale), limit_(limit), mean_(scale) {
        ksize = ksize_;
        anchor = anchor_;
    }

    void reset() override { sumCount_ = 0; }

    void operator()(const uchar** src, uchar* dst, int dstStep, int count, int width) override {
        if (width != static_cast<int>(sums_.size())) {
            sums_.resize(width);
            sumCount_ = 0;
        }
        T* const sums = sums_.data();
        const auto row = [](const uchar* p) { return reinterpret_cast<const T*>(p); };
        if (sumCount_ == 0) {
            std::fill(sums_.begin(), sums_.end(), T());
            histories_.clear();
            for (; sumCount_ < ksize - 1; sumCount_++) {
                const T* const in = row(src[sumCount_]);
                forValues(0, width, [=](int i) { sums[i] = wrappedSum(sums[i], in[i]); });
            }
        } else {
            KX_Assert(sumCount_ == ksize - 1);
        }
        for (int r = 0; r < count; r++, dst += dstStep) {
            const bool isHuge = writeRow(row(src[ksize - 1 + r]), row(src[r]), reinterpret_cast<D*>(dst), width);
            if constexpr (std::is_floating_point_v<T>) {
                if (isHuge && histories_.empty()) remember(src + r);
                if (!histories_.empty()) forget(src + r);
            }
        }
    }

private:
    // Returns whether one of the sums is huge.
    bool writeRow(const T* in, const T* out, D* dst, int width) {
        T* const sums = sums_.data();
        HugeValues<T> huge(limit_);
        const auto write = [=, &huge](int begin, int end, auto convert) {
            HugeValues<T> found = huge;
            KX_INDEPENDENT
            for (int i = begin; i < end; i++) {
                const T sum = wrappedSum(sums[i], in[i]);
                found.add(sum);
                dst[i] = convert(sum);
                sums[i] = wrappedDifference(sum, out[i]);
            }
            huge = found;
        };
        if (scale_ == 1) {
            write(0, width, [](T sum) { return saturate_cast<D>(sum); });
        } else if constexpr (std::is_same_v<T, ushort>) {
            const FixedMean mean = mean_;
            write(0, width, [=](T sum) { return saturate_cast<D>(mean(sum)); });
        } else {
            // In blocks, sums of 32-bit integers are scaled in single precision.
            constexpr int block = !std::is_same_v<T, int> || sizeof(D) == 8 ? 0 : sizeof(D) == 4 ? 4 : 8;
            const int inBlocks = block ? valuesInBlocks(width, block) : 0;
            const double scale = scale_;
            const float scaleInBlocks = static_cast<float>(scale_);
            if (block)
                write(0, inBlocks, [=](T sum) { return saturate_cast<D>(static_cast<float>(sum) * scaleInBlocks); });
            write(inBlocks, width, [=](T sum) { return saturate_cast<D>(sum * scale); });
        }
        return bool(huge);
    }

    // `rows` are those under the kernel: the last one enters the sums, then the first one leaves them.
    static T at(const uchar** rows, int y, size_t i) { return reinterpret_cast<const T*>(rows[y])[i]; }
    void remember(const uchar** rows) {
        histories_.resize(sums_.size());
        for (int y = 0; y < ksize - 1; y++)
            for (size_t i = 0; i < sums_.size(); i++) histories_[i].enter(at(rows, y, i));
    }
    void forget(const uchar** rows) {
        for (size_t i = 0; i < sums_.size(); i++) {
            histories_[i].enter(at(rows, ksize - 1, i));
            sums_[i] = static_cast<T>(histories_[i].leave(at(rows, 0, i), sums_[i], [=, this] {
                T sum = 0;
                for (int y = 1; y < ksize; y++) sum = wrappedSum(sum, at(rows, y, i));
                return sum;
            }));
        }
    }

    const double scale_, limit_;
    const FixedMean mean_;
    int sumCount_ = 0;  // rows in the sums: none, or all under the kernel but the last
    std::vector<T> sums_;
    std::vector<SumHistory> histories_;  // of the sums, once one of them was huge
};

// ---- The choice ----

template <class Filter>
Ptr<BaseRowFilter> makeRows(int ksize, int anchor) {
    return makePtr<Filter>(ksize, anchor < 0 ? ksize / 2 : anchor);
}
template <class Filter>
Ptr<BaseColumnFilter> makeColumns(int ksize, int anchor, double scale, double limit) {
    return makePtr<Filter>(ksize, anchor < 0 ? ksize / 2 : anchor, scale, limit);
}

constexpr auto rowSums =
    byPairs<From<uchar, ushort>, From<uchar, int>, From<ushort, int>, From<short, int>, From<int, int>,
            From<uchar, double>, From<ushort, double>, From<short, double>, From<float, double>, From<double, double>>(
        []<class S, class T> { return makeRows<RowSum<S, T>>; });
constexpr auto sqrRowSums =
    byPairs<From<uchar, int>, From<uchar, double>, From<ushort, double>, From<short, double>, From<float, double>,
            From<double, double>>([]<class S, class T> { return makeRows<SqrRowSum<S, T>>; });
constexpr auto columnSums =
    byPairs<From<ushort, uchar>, From<int, uchar>, From<int, ushort>, From<int, short>, From<int, int>,
            From<int, float>, From<int, double>, From<double, uchar>, From<double, ushort>, From<double, short>,
            From<double, float>, From<double, double>>([]<class T, class D> { return makeColumns<ColumnSum<T, D>>; });

Ptr<BaseRowFilter> makeRowsOf(const decltype(rowSums)& makers, int srcType, int sumType, int ksize, int anchor,
                              const char* function) {
    const auto make = makers[KX_MAT_DEPTH(sumType)][KX_MAT_DEPTH(srcType)];
    KX_RequireIn(function, make, Error::NotImplemented,
                 format("Unsupported combination of source format (=%d), and buffer format (=%d)", srcType, sumType));
    return make(ksize, anchor);
}

}  // namespace

Ptr<BaseRowFilter> getRowSumFilter(int srcType, int sumType, int ksize, int anchor) {
    KX_Assert(KX_MAT_CN(sumType) == KX_MAT_CN(srcType));
    return makeRowsOf(rowSums, srcType, sumType, ksize, anchor, __func__);
}

Ptr<BaseRowFilter> getSqrRowSumFilter(int srcType, int sumType, int ksize, int anchor) {
    return makeRowsOf(sqrRowSums, srcType, sumType, ksize, anchor, __func__);
}

Ptr<BaseColumnFilter> getColumnSumFilter(int sumType, int dstType, int ksize, int anchor, double scale) {
    KX_Assert(KX_MAT_CN(sumType) == KX_MAT_CN(dstType));
    const auto make = columnSums[KX_MAT_DEPTH(dstType)][KX_MAT_DEPTH(sumType)];
    KX_Require(make, Error::NotImplemented,
               format("Unsupported combination of sum format (=%d), and destination format (=%d)", sumType, dstType));
    return make(ksize, anchor, scale, kHuge);
}

Ptr<BaseRowFilter> getWideRowSumFilter(int ksize, int anchor) { return makeRows<RowSum<int, double>>(ksize, anchor); }

Ptr<BaseColumnFilter> getWideColumnSumFilter(int dstType, int ksize, int anchor, double scale) {
    constexpr double limit = 0x1p53;  // sums are exact up to here
    const int depth = KX_MAT_DEPTH(dstType);
    const auto make = depth == KX_32S ? makeColumns<ColumnSum<double, int>> : columnSums[depth][KX_64F];
    return make(ksize, anchor, scale, limit);
}

}  // namespace kx
