// Row kernels of element-wise arithmetic.
//
// An operation is a function of two values; the loop around it becomes vector code, mostly by the compiler's own work.
// Where a value's place in its row has a say in the result, the operation has two forms: operator() for the values in
// whole blocks, single() for the rest (see row_loops.hpp).
#include <algorithm>
#include <bit>
#include <cfloat>
#include <cmath>
#include <limits>
#include <type_traits>

#include "core/src/arithmetic/arithm_kernels.hpp"
#include "core/src/copying/convert.hpp"
#include "core/src/numbers/row_loops.hpp"
#include "core/src/numbers/short_rows.hpp"
#include "kestrix2/core/arithm.hpp"
#include "kestrix2/core/hal/arithm.hpp"
#include "kestrix2/core/saturate.hpp"

namespace kx {
namespace kernels {
namespace {

// Carries two source planes and a destination from the entry points below to the arithmetic
// functions, which pick an operation for the element type and pass it on. Sums, extrema and bit
// operations go through apply(), comparisons through each(), and products, quotients and weighted
// sums through compute(), which widens values to float or double first. The planes are borrowed,
// not owned. T is the type read and D the type written, so a comparison can write bytes and a sum
// of integers can write floats.
template <class T, class D = T>
struct Operands {
    const T* src1;
    // Steps are in bytes. each() divides them by the element size, so a row has to start a whole
    // number of elements after the one before.
    size_t step1;
    const T* src2;
    size_t step2;
    D* dst;
    size_t step;
    int width, height;

    // f(a, b, d, width) for every row.
    template <class F>
    void each(F f) const {
        const T *a = src1, *b = src2;
        D* d = dst;
        for (int y = 0; y < height; y++) {
            f(a, b, d, width);
            a += step1 / sizeof(T);
            b += step2 / sizeof(T);
            d += step / sizeof(D);
        }
    }

    // d = op(a, b) for every value, or for a vector of them where `op` takes both.
    template <class Op>
    void apply(Op op) const {
        using Vector = simd::Vec<T>;
        each([op](const T* a, const T* b, D* d, int width) {
            // Splits a row in up to three parts: [0, n) in vectors, [n, end) value by value with
            // operator(), [end, width) with single(). An operation without `block` has end ==
            // width and needs no single(). With block 2 and width 35, end is 34 and the last value
            // alone goes to single().
            int end = width, n = 0;
            if constexpr (requires { Op::block; }) end = valuesInBlocks(width, Op::block);
            // An operation with `auto` parameters takes this path if its body works on vectors;
            // one that names T, as (int a, int b) does, is left to the plain loop below.
            if constexpr (std::is_invocable_v<Op, Vector, Vector>) {
                n = valuesInBlocks(end, Vector::lanes);
                for (int x = 0; x < n; x += Vector::lanes)
                    simd::store(d + x, op(simd::load<Vector>(a + x), simd::load<Vector>(b + x)));
            }
            forValues(n, end, [=](int x) { d[x] = op(a[x], b[x]); });
            if constexpr (requires { Op::block; }) forValues(end, width, [=](int x) { d[x] = op.single(a[x], b[x]); });
        });
    }
};

template <class T>
constexpr bool isSmall = sizeof(T) < 4;  // 8- and 16-bit integers saturate, 32-bit ones wrap

template <class T>
using Unsigned = std::make_unsigned_t<T>;

// ---- Sums, differences, extrema ----

// Vectors have instructions of the same names.
template <class T>
inline T addSaturated(T a, T b) {
    // Small types are promoted to int, so the sum is exact before it is clamped: for uchar 200 +
    // 100 is 300 and gives 255.
    return saturate_cast<T>(a + b);
}
template <class T>
inline T subSaturated(T a, T b) {
    // As above, the difference is exact in int: for uchar 10 - 20 is -10 and gives 0.
    return saturate_cast<T>(a - b);
}

// 32-bit integers wrap, unless their sum goes to another type.
inline int addSaturated(int a, int b) {
    // Adding as unsigned avoids the undefined overflow of signed integers. The sum has overflowed
    // just when its sign differs from the signs of both a and b. Then a >> 31 is 0 or -1, which
    // turns INT_MAX into the limit on a's side: INT_MAX + 1 wraps to INT_MIN and becomes INT_MAX.
    const int sum = static_cast<int>(unsigned(a) + unsigned(b));
    return ((a ^ sum) & (b ^ sum)) < 0 ? (a >> 31) ^ INT_MAX : sum;
}
inline int subSaturated(int a, int b) {
    const int difference = static_cast<int>(unsigned(a) - unsigned(b));
    // A difference overflows only if a and b have different signs and the result's sign isn't a's.
    // INT_MIN - 1 wraps to INT_MAX; a is negative, so -1 ^ INT_MAX gives INT_MIN.
    return ((a ^ b) & (a ^ difference)) < 0 ? (a >> 31) ^ INT_MAX : difference;
}

template <class T>
void add(const Operands<T>& rows) {
    // The small types use `auto`, so that apply() can call the saturating vector instructions.
    // Integers of 32 bits are added as unsigned, where wrapping is defined, and floating-point
    // numbers need neither.
    if constexpr (isSmall<T>)
        rows.apply([](auto a, auto b) { return addSaturated(a, b); });
    else if constexpr (std::is_same_v<T, int>)
        rows.apply([](int a, int b) { return static_cast<int>(unsigned(a) + unsigned(b)); });
    else
        rows.apply([](T a, T b) { return a + b; });
}

template <class T>
void sub(const Operands<T>& rows) {
    // The same three cases as in add(): saturating, wrapping through unsigned, plain.
    if constexpr (isSmall<T>)
        rows.apply([](auto a, auto b) { return subSaturated(a, b); });
    else if constexpr (std::is_same_v<T, int>)
        rows.apply([](int a, int b) { return static_cast<int>(unsigned(a) - unsigned(b)); });
    else
        rows.apply([](T a, T b) { return a - b; });
}

// Distances of 32-bit integers wrap; at the end of an odd row the difference does, before its sign is taken.
struct Distance32s {
    // Makes apply() send the last value of an odd row to single(). The two forms agree until the
    // distance exceeds INT_MAX. For a = INT_MAX and b = INT_MIN it is 2^32 - 1: operator() returns
    // -1, while single() sees a negative difference, negates it and returns 1.
    static constexpr int block = 2;
    int operator()(int a, int b) const {
        return static_cast<int>(a > b ? unsigned(a) - unsigned(b) : unsigned(b) - unsigned(a));
    }
    int single(int a, int b) const {
        // Negating as unsigned keeps the one value without a positive counterpart defined:
        // 0x80000000 stays as it is and comes out as INT_MIN.
        const unsigned d = unsigned(a) - unsigned(b);
        return static_cast<int>(static_cast<int>(d) < 0 ? 0 - d : d);
    }
};

template <class T>
inline T absdiffSaturated(T a, T b) {
    // The larger less the smaller always fits the unsigned type, even where the signed one would
    // overflow. For schar, 127 and -128 give 127 - 128 = -1, which is 255 as uchar and is then cut
    // to 127. For unsigned types the limit is the type's own maximum, so nothing is cut.
    const Unsigned<T> distance = Unsigned<T>(a > b ? a : b) - Unsigned<T>(a > b ? b : a);
    constexpr Unsigned<T> limit = std::numeric_limits<T>::max();
    return static_cast<T>(distance < limit ? distance : limit);
}

template <class T>
void absdiff(const Operands<T>& rows) {
    // Only int has a form that depends on the place in the row. The saturating distance of two
    // ints is a separate kernel, in absdiffKernelTable.
    if constexpr (std::is_same_v<T, int>) {
        rows.apply(Distance32s());
    } else {
        rows.apply([](T a, T b) -> T {
            if constexpr (std::is_floating_point_v<T>)
                return std::abs(a - b);
            else
                return absdiffSaturated(a, b);
        });
    }
}

// The smaller number, -0 being less than +0; NaN if either is one.
template <class T>
inline T orderedMin(T a, T b) {
    using Bits = std::conditional_t<sizeof(T) == 4, uint32_t, uint64_t>;
    // the two picks differ only for zeros, whose signs join, and beside a NaN, whose bits win
    return std::bit_cast<T>(std::bit_cast<Bits>(a < b ? a : b) | std::bit_cast<Bits>(b < a ? b : a));
}
template <class T>
inline simd::Vec<T> orderedMin(simd::Vec<T> a, simd::Vec<T> b) {
    using Bits = simd::Mask<T>;
    // Both orders of the arguments are joined for the same reason as in the form for single
    // numbers: -0 and +0 may come out as either zero, and OR keeps the sign bit, so the result is
    // -0 whichever side it stood on.
    return simd::as<simd::Vec<T>>(simd::as<Bits>(simd::min(a, b)) | simd::as<Bits>(simd::min(b, a)));
}

template <class T>
void min(const Operands<T>& rows) {
    if constexpr (std::is_floating_point_v<T>)
        rows.apply([](auto a, auto b) { return orderedMin(a, b); });
    else
        rows.apply([](T a, T b) { return a < b ? a : b; });
}
template <class T>
void max(const Operands<T>& rows) {
    // Negating both inputs and the result turns the minimum into a maximum and keeps its rules.
    // For +0 and -0 the inputs become -0 and +0, their minimum is -0, and the result is +0. A NaN
    // stays a NaN.
    if constexpr (std::is_floating_point_v<T>)
        rows.apply([](auto a, auto b) { return -orderedMin(-a, -b); });
    else
        rows.apply([](T a, T b) { return a > b ? a : b; });
}

// ---- Comparison ----

// The masks of 32 values, joined to bytes.
template <class T, class Relation>
inline simd::s8x32 compareVectors(const T* a, const T* b, Relation holds) {
    using V = simd::Vec<T>;
    // Compares one vector of values, starting i values into the block. A lane is all ones where
    // the relation holds, which is still all ones, or 255, once narrowed to a byte.
    const auto mask = [=](int i) { return holds(simd::load<V>(a + i), simd::load<V>(b + i)); };
    // It takes 32 values to fill the bytes of the result: one vector of bytes, two of 16-bit
    // values or four of 32-bit ones.
    if constexpr (sizeof(T) == 1)
        return mask(0);
    else if constexpr (sizeof(T) == 2)
        return simd::narrow<simd::s8x32>(mask(0), mask(16));
    else
        return simd::narrow<simd::s8x32>(mask(0), mask(8), mask(16), mask(24));
}

template <class T, class Relation>
void compareValues(const Operands<T, uchar>& rows, Relation holds) {
    rows.each([=](const T* a, const T* b, uchar* d, int width) {
        // x stays 0 for doubles, which have no vector form here, and the loop below then does the
        // whole row. For the other types it finishes the fewer than 32 values that are left.
        int x = 0;
        if constexpr (sizeof(T) <= 4)
            for (; x <= width - 32; x += 32) simd::store(d + x, compareVectors(a + x, b + x, holds));
        forValues(x, width, [=](int i) { d[i] = holds(a[i], b[i]) ? 255 : 0; });
    });
}

template <class T>
void cmp(const Operands<T, uchar>& r, int cmpop) {
    // The operation is chosen once for the whole plane, so that each relation gets a loop of its
    // own.
    switch (cmpop) {
        case CMP_EQ:
            return compareValues(r, [](auto a, auto b) { return a == b; });
        case CMP_LT:
            return compareValues(r, [](auto a, auto b) { return a < b; });
        case CMP_LE:
            return compareValues(r, [](auto a, auto b) { return a <= b; });
        case CMP_GT:
        case CMP_GE:
            // a > b is computed as b < a by swapping the sources together with their steps.
            // Negating a <= b instead would be wrong for NaN, which has to give 0 in both. The
            // call recurses once, as CMP_LT and CMP_LE have their own cases.
            return cmp<T>({r.src2, r.step2, r.src1, r.step1, r.dst, r.step, r.width, r.height},
                          cmpop == CMP_GT ? CMP_LT : CMP_LE);
        default:
            // CMP_NE is the one code left here. It is also the one relation that yields 255 when a
            // value is NaN.
            KX_AssertIn("cmp_loop", cmpop == CMP_NE);
            return compareValues(r, [](auto a, auto b) { return a != b; });
    }
}

// ---- Products, quotients, weighted sums ----
//
// All of them compute in floating point, W being float or double, and then store by the rules of saturate_cast. Their
// operations are written for vectors and single numbers alike. A 32-bit integer computed in double precision rounds
// halves away from zero in a block, and to the even one elsewhere.

using convert::Doubles;
using convert::Floats;
using simd::Halves;

// The number x as an N: itself, or a vector of it.
template <class N>
inline N of(double x) {
    // The constant is converted to the type of the computation, so a double scale is rounded to
    // float where W is float.
    if constexpr (std::is_floating_point_v<N>)
        return static_cast<N>(x);
    else
        return simd::splat<N>(static_cast<typename N::Lane>(x));
}

// Rounds as if the sums were floats, but for those that a float can't hold.
KX_SIMD_INLINE void storeAsFloats(int* p, const Doubles& d) {
    for (int k = 0; k < 4; k++) {
        // From 2^23 on, neighbouring floats are at least 1 apart and have no fraction left to
        // round, and from 2^24 on they skip integers: 16777217 would become 16777216. Such sums
        // are rounded from the doubles instead. Below that the detour shows in near halves: a
        // double just above 2.5 can become exactly 2.5 as a float and is then rounded as a half. A
        // NaN fails the comparison and takes the path of the doubles.
        const simd::f32x8 v = simd::toFloat(d.low[k], d.high[k]);
        simd::store(p + 8 * k, simd::select(abs(v) < simd::splat<simd::f32x8>(1 << 23), simd::roundToInt<int>(v),
                                            simd::roundToInt<Halves::ToEven>(d.low[k], d.high[k])));
    }
}

template <class W, int Block, class T, class D, class Op>
KX_SIMD_INLINE void computeVectors(const T* a, const T* b, D* d, const Op& op) {
    // Handles exactly one block of convert::kBlock values. Both sources are loaded completely
    // before anything is stored, so the destination may be the same row as a source.
    if constexpr (std::is_same_v<W, float>) {
        const Floats x = convert::loadFloats(a), y = convert::loadFloats(b);
        Floats r;
        for (int k = 0; k < 4; k++) r.v[k] = op(x.v[k], y.v[k]);
        convert::storeValues(d, r);
    } else {
        const Doubles x = convert::loadDoubles(a), y = convert::loadDoubles(b);
        Doubles r;
        for (int k = 0; k < 4; k++) {
            r.low[k] = op(x.low[k], y.low[k]);
            r.high[k] = op(x.high[k], y.high[k]);
        }
        // Of the callers here, only addWeightedTo() gets to this branch, when it writes ints. Ints
        // from mul() and addWeighted() come in blocks of 8 and round halves away from zero.
        if constexpr (Block == 1 && std::is_same_v<D, int>)
            storeAsFloats(d, r);
        else
            convert::storeValues<Halves::AwayFromZero>(d, r);
    }
}

// Values in blocks get op(a, b), the others op.single(a, b).
template <class W, int Block, class T, class D, class Op>
void compute(const Operands<T, D>& rows, const Op& op) {
    constexpr int N = convert::kBlock;
    // Guarantees that a full vector block consists of whole groups, so that a value's form depends
    // on its column alone.
    static_assert(N % Block == 0);
    // Apart from the loop over the rows, so that its numbers stay in registers.
    const auto computeRow = [&](const T* a, const T* b, D* d, int n, int width) __attribute__((noinline)) {
        const Op f = op;  // which no store can change: its numbers stay in registers
        int x = 0;
        for (; x <= n - N; x += N) computeVectors<W, Block>(a + x, b + x, d + x, f);
        if (x < n) {
            // A partial block is computed in full-sized copies, which keeps its arithmetic the
            // same as in a full block while nothing beyond the row is read or written. Results for
            // the zero padding are computed too but not copied back.
            T restA[N] = {}, restB[N] = {};
            D restD[N];
            std::copy(a + x, a + n, restA);
            std::copy(b + x, b + n, restB);
            computeVectors<W, Block>(restA, restB, restD, f);
            std::copy(restD, restD + (n - x), d + x);
        }
        if constexpr (Block > 1)
            for (int k = 0; k < width - n; k++)
                d[n + k] = saturate_cast<D>(f.single(static_cast<W>(a[n + k]), static_cast<W>(b[n + k])));
    };
    forShortRows(rows.src1, rows.step1, rows.src2, rows.step2, rows.dst, rows.step, valuesInBlocks(rows.width, Block),
                 rows.width, rows.height, computeRow);
}

// 8- and 16-bit integers are multiplied and weighted in single precision, all others in double.
template <class T>
using Work = std::conditional_t<isSmall<T>, float, double>;

// Whether a scale may be left out. It differs from 1 by no more than a float can tell, for doubles by nothing.
template <class T, class W>
bool isOne(W scale) {
    // For T other than double the tolerance is FLT_EPSILON even if W is double: a scale of 1 +
    // 1e-8 counts as 1 for 32-bit integers, but not for doubles.
    return std::abs(scale - 1) <= (std::is_same_v<T, double> ? 0 : FLT_EPSILON);
}

struct ScaledProduct {
    double scale;
    template <class N>
    N operator()(N a, N b) const {
        // The scale goes to a before b is multiplied in. Another order could change the last bit,
        // so single() calls this same function.
        return a * of<N>(scale) * b;
    }
    template <class W>
    W single(W a, W b) const {
        return (*this)(a, b);
    }
};

template <class T>
void mul(const Operands<T>& rows, const double* scale) {
    // The choice of path also decides what happens to large products of 32-bit integers. With
    // scale 1 they wrap, so 65536 * 65536 gives 0; with another scale they are computed in double
    // and stored by the rules of saturate_cast.
    if (!isOne<T>(static_cast<Work<T>>(*scale))) return compute<Work<T>, 8>(rows, ScaledProduct{*scale});
    rows.apply([](T a, T b) -> T {
        if constexpr (std::is_floating_point_v<T>)
            return a * b;
        else if constexpr (isSmall<T>)
            return saturate_cast<T>(std::conditional_t<std::is_signed_v<T>, int, unsigned>(a) * b);
        else
            return static_cast<T>(unsigned(a) * unsigned(b));
    });
}

// All but doubles are divided in single precision.
template <class T>
using Ratio = std::conditional_t<std::is_same_v<T, double>, double, float>;

// An integer over 0 gives 0.
template <class T, class N>
inline N quotient(N a, N b) {
    // Floating-point elements follow the usual rules, so x / 0 is an infinity or NaN. For integers
    // the division is still carried out in all lanes, and select() then replaces those whose
    // divisor is 0. T is the element type, not the type computed in, which is float for integers
    // as well.
    if constexpr (std::is_floating_point_v<T>)
        return a / b;
    else
        return simd::select(b == N{}, N{}, a / b);
}

template <class T>
void div(const Operands<T>& rows, const double* scale) {
    // Only for float elements is a scale within FLT_EPSILON of 1 replaced by exactly 1; the other
    // types use it as given.
    const bool one = std::is_same_v<T, float> && isOne<T>(static_cast<float>(*scale));
    // The numerator is scaled before it is divided. As 32-bit integers are loaded as floats, those
    // beyond 2^24 may be rounded first: 16777217 / 1 gives 16777216.
    compute<Ratio<T>, 1>(rows, [s = one ? 1 : *scale]<class N>(N a, N b) { return quotient<T>(a * of<N>(s), b); });
}

template <class T>
void recip(const Operands<T>& rows, const double* scale) {
    // The first operand is loaded but ignored. The entry point passes the source twice so that
    // there is something valid to load.
    compute<Ratio<T>, 1>(rows, [s = *scale]<class N>(N, N b) { return quotient<T>(of<N>(s), b); });
}

// The order of the additions, and with it the last bit, differs between the values in blocks and the others.
struct WeightedSum {
    double alpha, beta, gamma;
    template <class N>
    N operator()(N a, N b) const {
        // Rounds twice: once for b * beta + gamma and once for the outer sum.
        return fma(a, of<N>(alpha), fma(b, of<N>(beta), of<N>(gamma)));
    }
    template <class W>
    W single(W a, W b) const {
        // Rounds three times: b * beta, then the sum with a * alpha, then gamma. Hence the result
        // may differ from operator() in the last bit.
        return std::fma(a, of<W>(alpha), b * of<W>(beta)) + of<W>(gamma);
    }
};

// With beta 1 and gamma 0 it doesn't.
struct ScaledSum {
    double alpha;
    template <class N>
    N operator()(N a, N b) const {
        // A single fma in both forms, so a value's place in the row doesn't matter to the sum
        // itself.
        return fma(a, of<N>(alpha), b);
    }
    template <class W>
    W single(W a, W b) const {
        return std::fma(a, of<W>(alpha), b);
    }
};

template <class T>
void addWeighted(const Operands<T>& rows, const double* weights) {
    // For doubles this is the group size behind the KX_64F entry in addWeightedKernelTable; the
    // two have to change together.
    constexpr int block = std::is_same_v<T, double> ? 4 : 8;
    const double alpha = weights[0], beta = weights[1], gamma = weights[2];
    // The weights are compared in the type of the computation. For 8-bit elements that is float,
    // so a beta of 1 + 1e-9 is 1 and takes the shorter form.
    if (static_cast<Work<T>>(beta) == 1 && static_cast<Work<T>>(gamma) == 0)
        compute<Work<T>, block>(rows, ScaledSum{alpha});
    else
        compute<Work<T>, block>(rows, WeightedSum{alpha, beta, gamma});
}

}  // namespace
}  // namespace kernels

template <class T>
bool exceeds(const T* values, int n, T limit) {
    using V = simd::Vec<T>;
    const V most = simd::splat<V>(limit), least = simd::splat<V>(-limit);
    // Starts as an empty mask of the right type, since limit is below -limit for no limit of 0 or
    // more. The limit must not be negative.
    auto found = most < least;
    int x = 0;
    for (; x <= n - V::lanes; x += V::lanes) {
        const V v = simd::load<V>(values + x);
        // Findings are gathered over all vectors and tested once at the end, without leaving the
        // loop early. NaN fails both comparisons.
        found = found | (v > most) | (v < least);
    }
    // Values that don't fill a vector are checked one by one; for n = 0 this part returns false.
    return simd::any(found) || std::any_of(values + x, values + n, [=](T v) { return v > limit || v < -limit; });
}
// The template is defined in this file only, so other files can link just the types instantiated
// here.
template bool exceeds(const int*, int, int);
template bool exceeds(const float*, int, float);
template bool exceeds(const double*, int, double);

void scaleBytes(const uchar* src, uchar* dst, int width, const float (&slope)[24], const float (&offset)[24]) {
    using simd::f32x8;
    f32x8 a[3], b[3];
    for (int k = 0; k < 3; k++) {
        a[k] = simd::load<f32x8>(slope + 8 * k);
        b[k] = simd::load<f32x8>(offset + 8 * k);
    }
    // A block is 96 values, or 12 vectors of 8, which is four times the period of 24. Each block
    // therefore starts again at slope[0].
    forBlocks<3 * convert::kBlock>(src, dst, width, [&](const uchar* s, uchar* d) {
        for (int i = 0; i < 3; i++) {
            convert::Floats f = convert::loadFloats(s + i * convert::kBlock);
            // 4 * i + k is the vector's number in the block. Vector 6 (i = 1, k = 2) holds values
            // 48 to 55; 48 is a multiple of 24, so it takes a[0] and b[0].
            for (int k = 0; k < 4; k++) f.v[k] = fma(f.v[k], a[(4 * i + k) % 3], b[(4 * i + k) % 3]);
            convert::storeValues(d + i * convert::kBlock, f);
        }
    });
}

// ---- Entry points ----

#define KX_ROWS src1, step1, src2, step2, dst, step, width, height

namespace hal {

// Defines two functions per element type: the kernel proper in cpu_baseline, and one in hal with a
// trailing void* that serves the tables. KX_ROWS relies on the parameter names that KX_HAL_ROWS
// declares.
#define KX_DEFINE(op, suffix, T)                                                                     \
    void cpu_baseline::op##suffix(KX_HAL_ROWS(T, T)) { kernels::op(kernels::Operands<T>{KX_ROWS}); } \
    void op##suffix(KX_HAL_ROWS(T, T), void*) { cpu_baseline::op##suffix(KX_ROWS); }
KX_HAL_EACH_TYPE(KX_DEFINE, add)
KX_HAL_EACH_TYPE(KX_DEFINE, sub)
KX_HAL_EACH_TYPE(KX_DEFINE, min)
KX_HAL_EACH_TYPE(KX_DEFINE, max)
KX_HAL_EACH_TYPE(KX_DEFINE, absdiff)
#undef KX_DEFINE

#define KX_DEFINE(name, op)                                                                        \
    void cpu_baseline::name(KX_HAL_ROWS(uchar, uchar)) {                                           \
        kernels::Operands<uchar>{KX_ROWS}.apply([](uchar a, uchar b) -> uchar { return a op b; }); \
    }                                                                                              \
    void name(KX_HAL_ROWS(uchar, uchar), void*) { cpu_baseline::name(KX_ROWS); }
KX_DEFINE(and8u, &)
KX_DEFINE(or8u, |)
KX_DEFINE(xor8u, ^)
#undef KX_DEFINE
void cpu_baseline::not8u(const uchar* src, size_t srcStep, const uchar*, size_t, uchar* dst, size_t step, int width,
                         int height) {
    // apply() reads two operands, so the source is passed twice and the second value ignored. ~a
    // is an int, which the return type cuts to a byte: ~5 is -6 and gives 250.
    kernels::Operands<uchar>{src, srcStep, src, srcStep, dst, step, width, height}.apply(
        [](uchar a, uchar) -> uchar { return ~a; });
}
void not8u(KX_HAL_ROWS(uchar, uchar), void*) { cpu_baseline::not8u(KX_ROWS); }

// Here the void* parameter points to an int with the comparison code. It is read before the loops
// and must not be null.
#define KX_DEFINE(op, suffix, T)                                           \
    void cpu_baseline::op##suffix(KX_HAL_ROWS(T, uchar), int cmpop) {      \
        kernels::op(kernels::Operands<T, uchar>{KX_ROWS}, cmpop);          \
    }                                                                      \
    void op##suffix(KX_HAL_ROWS(T, uchar), void* code) {                   \
        cpu_baseline::op##suffix(KX_ROWS, *static_cast<const int*>(code)); \
    }
KX_HAL_EACH_TYPE(KX_DEFINE, cmp)
#undef KX_DEFINE

#define KX_DEFINE(op, suffix, T)                                               \
    void cpu_baseline::op##suffix(KX_HAL_ROWS(T, T), const double* params) {   \
        kernels::op(kernels::Operands<T>{KX_ROWS}, params);                    \
    }                                                                          \
    void op##suffix(KX_HAL_ROWS(T, T), void* params) {                         \
        cpu_baseline::op##suffix(KX_ROWS, static_cast<const double*>(params)); \
    }
KX_HAL_EACH_TYPE(KX_DEFINE, mul)
KX_HAL_EACH_TYPE(KX_DEFINE, div)
KX_HAL_EACH_TYPE(KX_DEFINE, addWeighted)
#undef KX_DEFINE

#define KX_DEFINE(op, suffix, T)                                                                                \
    void cpu_baseline::op##suffix(const T* src, size_t srcStep, T* dst, size_t step, int width, int height,     \
                                  const double* scale) {                                                        \
        kernels::op(kernels::Operands<T>{src, srcStep, src, srcStep, dst, step, width, height}, scale);         \
    }                                                                                                           \
    void op##suffix(const T*, size_t, const T* src, size_t srcStep, T* dst, size_t step, int width, int height, \
                    void* scale) {                                                                              \
        cpu_baseline::op##suffix(src, srcStep, dst, step, width, height, static_cast<const double*>(scale));    \
    }
KX_HAL_EACH_TYPE(KX_DEFINE, recip)
#undef KX_DEFINE

}  // namespace hal

// ---- Tables ----

// An entry point as a kernel of rows whose element type the caller knows.
template <class T, class D, void (*f)(KX_HAL_ROWS(T, D), void*)>
static void untyped(KX_HAL_ROWS(uchar, uchar), void* params) {
    // Gives kernels of all types one signature, so that they fit in one table. Only the pointers
    // are cast; steps remain in bytes. The caller must pass data of exactly the types T and D.
    f(reinterpret_cast<const T*>(src1), step1, reinterpret_cast<const T*>(src2), step2, reinterpret_cast<D*>(dst), step,
      width, height, params);
}

// Sums on their way to another type.
template <int (*f)(int, int)>
static void toIntegers(KX_HAL_ROWS(int, int), void*) {
    // These saturate where add() and sub() wrap, as a wrapped sum would end at the wrong limit
    // when converted: INT_MAX + 1 would wrap to INT_MIN and become 0 as uchar, while INT_MAX
    // becomes 255.
    kernels::Operands<int>{KX_ROWS}.apply([](int a, int b) { return f(a, b); });
}
template <auto f>
static void toFloats(KX_HAL_ROWS(int, float), void*) {
    // Doubles hold the sum or difference of two ints exactly, so the only rounding is the one to
    // float.
    kernels::compute<double, 1>(kernels::Operands<int, float>{KX_ROWS}, f);
}
template <class T, class D>
static void addWeightedTo(KX_HAL_ROWS(T, D), void* params) {
    // Three doubles, in the order alpha, beta, gamma.
    const double* const w = static_cast<const double*>(params);
    // Unlike addWeighted(), this doesn't look for beta 1 and gamma 0. A block of 1 also selects
    // storeAsFloats() for ints.
    constexpr int block = std::is_same_v<D, float> ? 8 : 1;  // as from floats to floats
    kernels::compute<double, block>(kernels::Operands<T, D>{KX_ROWS}, kernels::WeightedSum{w[0], w[1], w[2]});
}

#define KX_ENTRY(op, suffix, T) untyped<T, T, hal::op##suffix>,
// The kernels stand in the order of KX_HAL_EACH_TYPE and are looked up by depth. toIntegers needs
// an int (*)(int, int), for which the plain overload of addSaturated is preferred to the template.
// fromDoubles stays null.
constinit const KernelTable addKernelTable = {{KX_HAL_EACH_TYPE(KX_ENTRY, add)},
                                              KernelTable::Sums,
                                              -1,
                                              untyped<int, int, toIntegers<kernels::addSaturated>>,
                                              untyped<int, float, toFloats<[](auto a, auto b) { return a + b; }>>};
constinit const KernelTable subKernelTable = {{KX_HAL_EACH_TYPE(KX_ENTRY, sub)},
                                              KernelTable::Sums,
                                              -1,
                                              untyped<int, int, toIntegers<kernels::subSaturated>>,
                                              untyped<int, float, toFloats<[](auto a, auto b) { return a - b; }>>};
// Extrema keep the defaults: no grouped depth and null for the three kernels that go to another
// type.
constinit const KernelTable minKernelTable = {{KX_HAL_EACH_TYPE(KX_ENTRY, min)}};
constinit const KernelTable maxKernelTable = {{KX_HAL_EACH_TYPE(KX_ENTRY, max)}};
// KX_32S is named because Distance32s treats the last value of an odd row differently. The kernel
// for toIntegers saturates instead and has no such groups.
constinit const KernelTable absdiffKernelTable = {
    {KX_HAL_EACH_TYPE(KX_ENTRY, absdiff)},
    KernelTable::Sums,
    KX_32S,
    untyped<int, int, toIntegers<kernels::absdiffSaturated<int>>>,
    untyped<int, float, toFloats<[](auto a, auto b) { return abs(a - b); }>>};
constinit const KernelTable mulKernelTable = {{KX_HAL_EACH_TYPE(KX_ENTRY, mul)}, KernelTable::Products};
constinit const KernelTable divKernelTable = {{KX_HAL_EACH_TYPE(KX_ENTRY, div)}, KernelTable::Products};
constinit const KernelTable recipKernelTable = {{KX_HAL_EACH_TYPE(KX_ENTRY, recip)}, KernelTable::Products};
// The template arguments of addWeightedTo are deduced from the pointer types that untyped expects.
// This is the one table with a kernel for fromDoubles.
constinit const KernelTable addWeightedKernelTable = {
    {KX_HAL_EACH_TYPE(KX_ENTRY, addWeighted)}, KernelTable::WeightedSums,          KX_64F,
    untyped<int, int, addWeightedTo>,          untyped<int, float, addWeightedTo>, untyped<double, int, addWeightedTo>};
#undef KX_ENTRY
// Comparisons read T but write bytes, so the entries need a macro of their own.
#define KX_ENTRY(op, suffix, T) untyped<T, uchar, hal::op##suffix>,
constinit const KernelTable cmpKernelTable = {{KX_HAL_EACH_TYPE(KX_ENTRY, cmp)}};
#undef KX_ENTRY

// Holds the floats -128 to 255, which covers signed and unsigned bytes alike: the value v is at
// index v + 128. It is built at compile time and so is ready before any dynamic initialization.
constinit const std::array<float, 384> g_8x32fTab = [] {
    std::array<float, 384> table{};
    for (int i = 0; i < 384; i++) table[i] = static_cast<float>(i - 128);
    return table;
}();
// Clamps integers from -256 to 512 to a byte, v being at index v + 256: 300 is at 556 and gives
// 255, -5 is at 251 and gives 0.
constinit const std::array<uchar, 769> g_Saturate8u = [] {
    std::array<uchar, 769> table{};
    for (int i = 0; i < 769; i++) table[i] = saturate_cast<uchar>(i - 256);
    return table;
}();

}  // namespace kx

// The same table under its name in C.
extern "C" KX_API const uchar ikxSaturate8u_kx[769] __attribute__((alias("_ZN2kx12g_Saturate8uE")));
