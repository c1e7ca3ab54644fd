// Expressions that are written once, for vectors and for what remains of a row.
//
//     alongRow<float>(0, n, [&](auto lane, int i) {
//         using V = decltype(lane);  // Vec<float>, then float
//         put(dst + i, mulAdd(all<V>(factor), get<V>(src + i), all<V>(1.f)));
//     });
//
// Both give the same bits.
#pragma once

#include "core/src/numbers/row_loops.hpp"

namespace kx::simd {

template <class V>
struct LaneOf {
    using type = V;
};
template <class T>
struct LaneOf<Vec<T>> {
    using type = T;
};

template <class V>
constexpr bool isVector = !std::is_arithmetic_v<V>;

template <class V>
KX_SIMD_INLINE V all(typename LaneOf<V>::type x) {
    if constexpr (isVector<V>)
        return splat<V>(x);
    else
        return x;
}

// The values at p, which V has room for.
template <class V, class S>
KX_SIMD_INLINE V get(const S* p) {
    if constexpr (isVector<V>)
        return loadAs<V>(p);
    else
        return static_cast<V>(*p);
}

template <class V, class T>
KX_SIMD_INLINE void put(T* p, V v) {
    if constexpr (isVector<V>)
        store(p, v);
    else
        *p = v;
}

// a * b + c, rounded once; integers wrap.
template <class V>
KX_SIMD_INLINE V mulAdd(V a, V b, V c) {
    if constexpr (std::is_integral_v<typename LaneOf<V>::type>)
        return static_cast<V>(a * b + c);
    else if constexpr (isVector<V>)
        return fma(a, b, c);
    else
        return std::fma(a, b, c);
}

}  // namespace kx::simd
