// How kernels walk a row: `forValues` in a plain loop that the compiler turns into vector code, `alongRow` and
// `coverRow` with an expression for vectors and single values (lanes.hpp), `cover` in steps of the kernel's own,
// `forBlocks` in steps that need not fit the row.
//
// A few kernels give a value another last digit in a block of neighbours than on its own. Stored results rely on it:
// the block belongs to what such a kernel means and has nothing to do with the width of the processor's vectors. These
// kernels ask here how many values of a row, from its start, are computed the block's way; the rest are single values.
#pragma once

#include <cstring>

#include "core/src/numbers/simd.hpp"

namespace kx {

// Arithmetic: whole blocks, then single values.
constexpr int valuesInBlocks(int width, int block) { return width - width % block; }

// Conversion and mathematical functions: a last block steps back to end with the row and so takes in every value. It
// cannot do so in a row shorter than a block, nor in place, where it would find its own results.
inline int valuesInBlocks(int width, int block, const void* src, const void* dst) {
    if (width < block) return 0;
    return src == dst ? valuesInBlocks(width, block) : width;
}

// Calls f(i) for steps of `length` that cover the values from `begin` to `end`, the last one going back to end there.
// There is room for a step.
template <class F>
inline void cover(int begin, int end, int length, F f) {
    for (; begin < end - length; begin += length) f(begin);
    f(end - length);
}

// Covers the values from x to `end` and returns the next one, which is x if there is no room for a step.
template <class F>
inline int coverFrom(int x, int end, int length, F f) {
    if (end - x < length) return x;
    cover(x, end, length, f);
    return end;
}

// Stands before a plain loop that becomes vector code: a pass may write where it has read, not where another one reads.
// Without this promise vector code tests for overlaps, and work in place is done value by value.
#ifdef __clang__
#pragma clang diagnostic ignored "-Wpass-failed"  // it is a promise, not a demand
#define KX_INDEPENDENT _Pragma("clang loop vectorize(assume_safety)")
#else
#define KX_INDEPENDENT _Pragma("GCC ivdep")
#endif

// Calls f(i) for i from begin to end, in such a loop. (Clang forgets the promise for tables that f reads.)
template <class F>
inline void forValues(int begin, int end, F f) {
    KX_INDEPENDENT
    for (int i = begin; i < end; i++) f(i);
}

// Calls f(src, dst) for every N values of a row, or pixels of `scn` and `dcn` channels. What is left at the end is done
// again with its neighbours, or in place and in short rows through a buffer: f has one way to compute a value and
// always sees N of them.
template <int N, int scn = 1, int dcn = 1, class S, class D, class F>
inline void forBlocks(const S* src, D* dst, ptrdiff_t width, F f) {
    ptrdiff_t x = 0;
    for (; x <= width - N; x += N) f(src + x * scn, dst + x * dcn);
    if (x >= width) return;
    if (x > 0 && static_cast<const void*>(src) != dst) {
        f(src + (width - N) * scn, dst + (width - N) * dcn);
    } else {
        S in[N * scn] = {};
        D out[N * dcn];
        std::memcpy(in, src + x * scn, (width - x) * scn * sizeof(S));
        f(static_cast<const S*>(in), static_cast<D*>(out));
        std::memcpy(dst + x * dcn, out, (width - x) * dcn * sizeof(D));
    }
}

namespace simd {

// Calls f(Vec<T>(), i) from `begin` on as long as whole vectors fit before `end`, then f(T(), i).
template <class T, class F>
[[gnu::flatten]] KX_SIMD_INLINE void alongRow(ptrdiff_t begin, ptrdiff_t end, F f) {
    ptrdiff_t i = begin;
    for (; i <= end - Vec<T>::lanes; i += Vec<T>::lanes) f(Vec<T>(), i);
    for (; i < end; i++) f(T(), i);
}

// The same without single values at the end, for results that may be written twice: the last vector goes back to end
// with the row. Rows shorter than a vector are made of single values.
template <class T, class F>
[[gnu::flatten]] KX_SIMD_INLINE void coverRow(ptrdiff_t n, F f) {
    constexpr ptrdiff_t lanes = Vec<T>::lanes;
    if (n < lanes) {
        for (ptrdiff_t i = 0; i < n; i++) f(T(), i);
        return;
    }
    ptrdiff_t i = 0;
    for (; i <= n - lanes; i += lanes) f(Vec<T>(), i);
    if (i < n) f(Vec<T>(), n - lanes);
}

}  // namespace simd

}  // namespace kx
