#include "core/src/arithmetic/precision.hpp"

#include <algorithm>
#include <cmath>

#include "core/src/arrays/rows.hpp"
#include "core/src/numbers/tables.hpp"

namespace kx {

namespace {

// The narrowest depth that holds the first n values; a fraction makes it a floating-point one.
int depthOfValues(const double* v, int n, int arrayDepth) {
    int lo = INT_MAX, hi = INT_MIN;
    for (int i = 0; i < n; i++) {
        const int whole = kxRound(v[i]);
        if (whole != v[i]) return arrayDepth < KX_32S || arrayDepth == KX_32F ? KX_32F : KX_64F;
        lo = std::min(lo, whole);
        hi = std::max(hi, whole);
    }
    int depth = KX_8U;
    while (lo < integerRange[depth][0] || hi > integerRange[depth][1]) depth++;
    return depth;
}

// Whether one of the first n values of a scalar is so large that its sum with a value of the array needn't fit an int,
// or that a float can't hold it.
bool isTooLarge(const double* v, int n, int arrayDepth, int work) {
    const double most = work == KX_32F ? (1 << 24) - 1 : arrayDepth == KX_32S ? INT_MAX : INT_MAX - USHRT_MAX;
    return std::any_of(v, v + n, [=](double x) { return x > most || x < -most - 1; });
}

template <class T>
bool isWithin(const Mat& m, T limit) {
    bool within = true;
    forRows(
        [&, cn = m.channels()](const Rows<1>& p) {
            for (int y = 0; y < p.height && within; y++)
                within = !exceeds(reinterpret_cast<const T*>(p.data[0] + y * p.step[0]), p.width * cn, limit);
        },
        m);
    return within;
}

// Whether the values of an array lie between the limits for its kind of number. NaN does.
bool isWithin(const Mat& m, double ofIntegers, double ofFloats) {
    switch (m.depth()) {
        case KX_32S:
            return ofIntegers >= INT_MAX || isWithin(m, static_cast<int>(ofIntegers));
        case KX_32F:
            return ofFloats == INFINITY || isWithin(m, static_cast<float>(ofFloats));
        case KX_64F:
            return ofFloats == INFINITY || isWithin(m, ofFloats);
        default:
            return ofIntegers >= (m.elemSize1() == 1 ? UCHAR_MAX : USHRT_MAX);
    }
}

bool areWithin(const Mat& a, const Mat& b, double ofIntegers, double ofFloats) {
    return isWithin(a, ofIntegers, ofFloats) && isWithin(b, ofIntegers, ofFloats);
}

Precision in(int depth, const KernelTable& table) { return {depth, depth, table[depth]}; }

// Sums must neither wrap before they become another type nor, where 32-bit integers take part, be rounded by floats.
// Some of the ways around that are slow, and only numbers of unusual size need them.

Precision forSums(const KernelTable& table, const Mat& src1, const Mat& src2, int depth2, bool scalar, int depth) {
    const int depth1 = src1.depth(), lower = std::min(depth1, depth2), higher = std::max(depth1, depth2);
    if (lower == higher && higher == depth) return in(depth, table);
    if (lower > KX_32S || depth > KX_32S) {
        const int widest = std::max(higher, depth);
        if (widest > KX_32F) return in(widest, table);
        if (higher == KX_32S) return {KX_32S, KX_32F, table.toFloats};
        const bool fits = lower != KX_32S || areWithin(src1, src2, 1 << 24, INFINITY);
        return in(fits ? KX_32F : KX_64F, table);
    }
    const int ofArrays = scalar ? depth1 : higher;
    if (ofArrays == KX_32F || ofArrays == KX_64F) {
        const bool fits = (lower != KX_32S && depth != KX_32S) || areWithin(src1, src2, INT_MAX, 1 << 30);
        if (!fits) return {KX_64F, KX_64F, table[KX_64F], true};
    } else if (higher < KX_32S || depth == KX_32S) {
        return in(KX_32S, table);
    }
    return {KX_32S, KX_32S, table.toIntegers};
}

// The same with a scalar, whose numbers count instead of their type.
Precision forSumsWithScalar(const KernelTable& table, const Mat& src, const Mat& scalar, int depth) {
    const double* const v = scalar.ptr<double>();
    const int n = scalar.total() == 1 ? 1 : src.channels();
    Precision p = forSums(table, src, scalar, depthOfValues(v, n, src.depth()), true, depth);
    if ((p.source == KX_32S || p.source == KX_32F) && isTooLarge(v, n, src.depth(), p.source)) p = in(KX_64F, table);
    return p;
}

// Products, and sums with `weights`.
Precision forWeighted(const KernelTable& table, const Mat& src1, const Mat& src2, int depth, const double* weights) {
    const int depth1 = src1.depth(), depth2 = src2.depth();
    const int lower = std::min(depth1, depth2), higher = std::max(depth1, depth2);
    if (lower == higher && higher == depth) return in(depth, table);
    const int widest = std::max({higher, depth, KX_32F});
    if (table.kind == KernelTable::Products || widest > KX_32F) return in(widest, table);
    if (depth != KX_32S && higher == KX_32S) return {KX_32S, KX_32F, table.toFloats};
    if (depth != KX_32S && lower != KX_32S) return in(KX_32F, table);

    double ofIntegers = 1 << 24, ofFloats = INFINITY;
    if (depth == KX_32S) {  // the sums pass through floats
        const double most =
            ((1 << 23) - std::abs(weights[2])) / std::max(std::abs(weights[0]) + std::abs(weights[1]), 1.);
        ofIntegers = ofFloats = std::max(0., most);  // 0 if that is NaN
    }
    if (areWithin(src1, src2, ofIntegers, ofFloats)) return in(KX_32F, table);
    if (higher <= KX_32S) return {KX_32S, KX_32S, table.toIntegers};
    if (depth <= KX_32S) return {KX_64F, KX_32S, table.fromDoubles};
    return in(KX_64F, table);
}

}  // namespace

Precision choosePrecision(const KernelTable& table, const Mat& src1, const Mat& src2, bool scalar, int depth,
                          const void* params) {
    if (table.kind != KernelTable::Sums)
        return forWeighted(table, src1, src2, depth, static_cast<const double*>(params));
    if (scalar) return forSumsWithScalar(table, src1, src2, depth);
    return forSums(table, src1, src2, src2.depth(), false, depth);
}

}  // namespace kx
