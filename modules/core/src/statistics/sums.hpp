// What statistics share: how they leave out what a mask leaves out, and the sums and counts that one borrows from
// another.
#pragma once

#include <algorithm>
#include <array>
#include <cstring>

#include "core/src/arrays/rows.hpp"
#include "core/src/copying/kernels.hpp"
#include "kestrix2/core/mat.hpp"

namespace kx {

// Calls f for every `step` values of a run. The last ones are filled up with zeros.
template <int step, class T, class F>
inline void forSteps(const T* src, size_t values, F f) {
    const size_t rest = values % step;
    const T* const end = src + (values - rest);
    for (; src < end; src += step) f(src);
    if (rest == 0) return;
    T last[step] = {};
    std::copy_n(src, rest, last);
    f(static_cast<const T*>(last));
}

// How many of `len` pixels a mask selects.
int countSelected(const uchar* mask, int len);

// Calls f(pixels, number) for the `len` pixels of `esz` bytes at src; under a mask piece by piece, with zeros in the
// place of what it leaves out. Returns how many pixels take part.
template <class F>
int forSelected(const uchar* src, const uchar* mask, int len, size_t esz, F f) {
    if (!mask) {
        f(src, len);
        return len;
    }
    constexpr size_t room = 16384;  // of one pixel at the least
    static_assert(room >= KX_CN_MAX * sizeof(double));
    alignas(32) uchar selected[room];
    const BinaryFunc select = getSelectFunc(esz);
    const int most = static_cast<int>(room / esz);
    for (int done = 0; done < len; done += most) {
        const int n = std::min(most, len - done);
        select(src + done * esz, 0, mask + done, 0, selected, 0, n, 1, &esz);
        f(selected, n);
    }
    return countSelected(mask, len);
}

// Adds a run to the sums of its channels and returns how many pixels took part. The sums are ints for 8- and 16-bit
// values and hold the sums of sumLimit(depth) pixels, else doubles. Null for 16F.
using SumFunc = int (*)(const uchar* src, const uchar* mask, uchar* sums, int len, int cn);
KX_API SumFunc getSumFunc(int depth);

constexpr size_t sumLimit(int depth) {
    return depth <= KX_8S ? size_t(1) << 23 : depth <= KX_16S ? size_t(1) << 15 : size_t(INT_MAX);
}

// How many products of floats may be added up in single precision. More would lose what is small beside their sum.
constexpr int longestFloatSum = 1 << 14;

// Adds an array of up to 4 channels to `total` and returns how many pixels took part.
size_t addPixels(const Mat& src, const Mat& mask, SumFunc func, Scalar& total);

// Adds 8-bit values and their squares to the sums of their channels, for up to 32768 pixels of 1, 2 or 4 channels.
// Returns how many pixels it added: none under a mask or for other channels.
template <class T, class Sum, class Square>
struct SumSqr_SIMD {
    KX_API int operator()(const T* src, const uchar* mask, Sum* sums, Square* squares, int len, int cn) const;
};

}  // namespace kx
