// Moving elements of any type as bytes.
#pragma once

#include <algorithm>
#include <array>
#include <cstring>
#include <type_traits>

#include "core/src/copying/kernels.hpp"

namespace kx {

// Calls f with the element size as a constant, so that a move becomes one or two instructions; with 0 for sizes that
// are seldom met.
template <class F>
auto withElementSize(size_t esz, F f) {
    switch (esz) {
        case 1:
            return f(std::integral_constant<size_t, 1>());
        case 2:
            return f(std::integral_constant<size_t, 2>());
        case 3:
            return f(std::integral_constant<size_t, 3>());
        case 4:
            return f(std::integral_constant<size_t, 4>());
        case 6:
            return f(std::integral_constant<size_t, 6>());
        case 8:
            return f(std::integral_constant<size_t, 8>());
        case 12:
            return f(std::integral_constant<size_t, 12>());
        case 16:
            return f(std::integral_constant<size_t, 16>());
        case 24:
            return f(std::integral_constant<size_t, 24>());
        case 32:
            return f(std::integral_constant<size_t, 32>());
        default:
            return f(std::integral_constant<size_t, 0>());
    }
}

// Calls f(i) for i from `begin` to `end` where these are mostly few: vector code would spend more time on its tests.
template <class F>
inline void forFew(size_t begin, size_t end, F f) {
#pragma GCC unroll 4
    for (size_t i = begin; i < end; i++) {
        f(i);
        asm("");  // no compiler makes vector code of this
    }
}

// The masked copies that have a kernel of their own, by element size; null for other sizes.
KX_API extern const std::array<BinaryFunc, 33> copyMaskTab;

// Repeats the first `period` bytes up to `size` bytes.
inline void repeatBytes(uchar* p, size_t period, size_t size) {
    if (period == 1) return void(std::memset(p, *p, size));
    for (size_t done = period; done < size; done *= 2) std::memcpy(p + done, p, std::min(done, size - done));
}

// Fills rows with copies of the element of `esz` bytes at `elem`, which lies outside of them.
void fillRows(const uchar* elem, size_t esz, uchar* dst, size_t step, size_t width, int height);

}  // namespace kx
