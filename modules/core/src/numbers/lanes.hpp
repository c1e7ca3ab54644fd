// Expressions that are written once, for vectors and for what remains of a row.
//
//     alongRow<float>(0, n, [&](auto lane, int i) {
//         using V = decltype(lane);  // Vec<float>, then float
//         put(dst + i, mulAdd(all<V>(factor), get<V>(src + i), all<V>(1.f)));
//     });
//
// Both give the same bits.
#pragma once

#include "core/src/numbers/simd.hpp"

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
