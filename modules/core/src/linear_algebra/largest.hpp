// Finding the element that a decomposition turns to next.
#pragma once

#include <algorithm>
#include <cmath>

#include "core/src/numbers/simd.hpp"

namespace kx {

// The first of the largest magnitudes from v[begin] to v[end - 1], of which there is one at least. A NaN counts only if
// it comes first.
template <class T>
int largestOf(const T* v, int begin, int end) {
    using V = simd::Vec<T>;
    if (end - begin < V::lanes) {
        int m = begin;
        for (int i = begin + 1; i < end; i++)
            if (std::abs(v[m]) < std::abs(v[i])) m = i;
        return m;
    }
    const int last = end - V::lanes;  // where the last vector begins, which may overlap the one before
    const auto at = [=](int i) { return simd::abs(simd::load<V>(v + std::min(i, last))); };
    V best[4];
    for (V& b : best) b = simd::splat<V>(std::abs(v[begin]));
    for (int i = begin; i < end; i += 4 * V::lanes)
        simd::unrolled<4>([&](auto k) { best[k] = simd::max(at(i + k * V::lanes), best[k]); });
    const V both = simd::max(simd::max(best[0], best[1]), simd::max(best[2], best[3]));
    T largest = both[0];
    for (int k = 1; k < V::lanes; k++) largest = std::max(largest, both[k]);
    for (int i = begin; i < end; i += V::lanes) {
        const auto found = at(i) == simd::splat<V>(largest);
        if (simd::any(found)) return std::min(i, last) + simd::first(found);
    }
    return begin;
}

}  // namespace kx
