// Weighted sums of values that lie in rows, many at a time.
#pragma once

#include "core/src/numbers/lanes.hpp"
#include "imgproc/src/filters/kernel.hpp"
#include "kestrix2/core/system.hpp"
#include "kestrix2/imgproc/filter.hpp"

namespace kx::linear {

constexpr int anySymmetry = KERNEL_SYMMETRICAL | KERNEL_ASYMMETRICAL;

// Whether the beginning of a row is rounded in its own way: see linear_filters.cpp. That is how the vector unit does
// it, feature 100, and it can be switched off.
inline bool treatsBlocks() { return checkHardwareSupport(100); }

using namespace simd;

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

}  // namespace kx::linear
