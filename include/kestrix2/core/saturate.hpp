// Conversion of numbers between element types, the same on every processor.
//
// Out-of-range values become the nearest limit, NaN becomes 0, and a floating-point value is rounded to the nearest
// integer, halves to the even one.
#pragma once

#include <cmath>
#include <limits>
#include <type_traits>
#include <utility>

#include "kestrix2/core/defs.h"

namespace kx::detail {

// An in-range value to the nearest int. `std::lrint` would give a 64-bit integer, which no vector unit here converts
// to, and GCC's `irint` becomes vector code on x86 only.
#if defined __GNUC__ && !defined __clang__ && !defined __aarch64__
inline int nearestInt(float v) { return __builtin_irintf(v); }
inline int nearestInt(double v) { return __builtin_irint(v); }
#else
inline int nearestInt(float v) { return static_cast<int>(std::rint(v)); }
inline int nearestInt(double v) { return static_cast<int>(std::rint(v)); }
#endif

}  // namespace kx::detail

// To a 32-bit integer: nearest (halves to even), downwards, upwards, toward zero.
inline int kxRound(double v) {
    if (!(v > -2147483648.0)) return v != v ? 0 : INT_MIN;
    return v >= 2147483647.0 ? INT_MAX : kx::detail::nearestInt(v);
}
inline int kxRound(float v) {
    if (!(v > -2147483648.f)) return v != v ? 0 : INT_MIN;
    return v >= 2147483648.f ? INT_MAX : kx::detail::nearestInt(v);
}
inline int kxTrunc(double v) {
    if (!(v > -2147483648.0)) return v != v ? 0 : INT_MIN;
    return v >= 2147483647.0 ? INT_MAX : static_cast<int>(v);
}
inline int kxFloor(double v) { return kxTrunc(std::floor(v)); }
inline int kxCeil(double v) { return kxTrunc(std::ceil(v)); }
constexpr int kxRound(int v) { return v; }
constexpr int kxTrunc(int v) { return v; }
constexpr int kxFloor(int v) { return v; }
constexpr int kxCeil(int v) { return v; }

namespace kx {

// saturate_cast<T>(v): v as a T, by the rules above. Conversions that cannot lose the value are plain casts.
template <class T, class S>
constexpr T saturate_cast(S v) {
    using Limits = std::numeric_limits<T>;
    if constexpr (std::is_same_v<T, S> || !std::is_integral_v<T> || std::is_enum_v<S>) {
        return static_cast<T>(v);
    } else if constexpr (std::is_class_v<S>) {  // half precision
        return saturate_cast<T>(static_cast<float>(v));
    } else if constexpr (std::is_floating_point_v<S>) {
        if constexpr (sizeof(T) <= 4 && Limits::max() <= INT_MAX && !std::is_same_v<S, long double>) {
            if constexpr (sizeof(T) == 4) {
                return kxRound(v);
            } else {  // clamped before it is rounded: the limits are exact, and the loop stays free of branches
                constexpr S lo = Limits::min(), hi = Limits::max();
#ifdef __aarch64__  // where vector code needs many instructions for comparisons that NaN may take part in
                const S c = std::fmin(std::fmax(v, lo), hi);
#else
                S c = v > lo ? v : lo;
                c = c < hi ? c : hi;
#endif
                return static_cast<T>(detail::nearestInt(v == v ? c : S(0)));
            }
        } else {
            if (!(v > static_cast<S>(Limits::min()))) return v != v ? T(0) : Limits::min();
            const S limit = static_cast<S>(Limits::max());
            return v >= limit ? Limits::max() : static_cast<T>(std::nearbyint(v));
        }
    } else {  // two selects between constants: loops become vector minimum, maximum and narrowing
        using Source = std::numeric_limits<S>;
        constexpr bool smaller = Limits::digits < Source::digits;
        constexpr bool clampsLow = std::is_signed_v<S> && (smaller || std::is_unsigned_v<T>);
        constexpr S lo = clampsLow ? static_cast<S>(Limits::min()) : Source::min();
        constexpr S hi = smaller ? static_cast<S>(Limits::max()) : Source::max();
        v = v > lo ? v : lo;
        v = v < hi ? v : hi;
        return static_cast<T>(v);
    }
}

namespace detail {

// For what is computed from several T's before it becomes one again.
template <class T>
using Wide = std::conditional_t<std::is_integral_v<T> && sizeof(T) < sizeof(int64), int64, T>;

// Arithmetic of numbers whose results are clamped, not wrapped. An int holds the sums of smaller integers.
template <class T>
constexpr bool mayOverflow = std::is_integral_v<T> && sizeof(T) >= sizeof(int);

template <class T>
constexpr T clamped(bool overflows, T r, bool isNegative) {
    using Limits = std::numeric_limits<T>;
    if (__builtin_expect(overflows, false)) return isNegative ? Limits::min() : Limits::max();
    return r;
}
template <class T>
constexpr T plus(T a, T b) {
    if constexpr (mayOverflow<T>) {
        T r = 0;
        const bool overflows = __builtin_add_overflow(a, b, &r);
        return clamped(overflows, r, b < 0);
    } else {
        return saturate_cast<T>(a + b);
    }
}
template <class T>
constexpr T minus(T a, T b) {
    if constexpr (mayOverflow<T>) {
        T r = 0;
        const bool overflows = __builtin_sub_overflow(a, b, &r);
        return clamped(overflows, r, b > 0);
    } else {
        return saturate_cast<T>(a - b);
    }
}
template <class T>
constexpr T minus(T a) {
    if constexpr (mayOverflow<T>)
        return minus(T(0), a);
    else
        return saturate_cast<T>(-a);
}
// What v is taken as beside another type: what a plus makes of it if that is a number, so that halves become floats.
// Any other class that turns into a double is one.
template <class T, class N = decltype(+std::declval<T&>())>
std::enable_if_t<std::is_arithmetic_v<N>, N> asNumber(T& v);
template <class T, class... None>
std::conditional_t<std::is_convertible_v<T&, double>, double, T> asNumber(T& v, None...);

template <class T>
using Number = decltype(detail::asNumber(std::declval<T&>()));
template <class T, class S>
using Common = std::common_type_t<Number<T>, Number<S>>;

// Hold if S can be a factor or divisor of T's: if what comes out turns into a T again.
template <class T, class R>
using IfResult = decltype(static_cast<std::conditional_t<std::is_integral_v<T>, float, T>>(std::declval<R>()));
template <class T, class S, class C = Common<T, S>>
using IfFactor = IfResult<T, decltype(std::declval<C>() * std::declval<C>())>;
template <class T, class S, class C = Common<T, S>>
using IfDivisor = IfResult<T, decltype(std::declval<C>() / std::declval<C>())>;

// s may be a number of another type. Unless both are integers, they are taken in their common type.
template <class T, class S>
constexpr T times(T v, S s) {
    if constexpr (std::is_integral_v<S> && std::is_integral_v<T> && sizeof(T) == 1) {
        return saturate_cast<T>(v * saturate_cast<short>(s));  // larger factors than a short have the same results
    } else if constexpr (std::is_integral_v<T> && std::is_integral_v<S>) {
        T r = 0;
        const bool overflows = __builtin_mul_overflow(v, s, &r);
        return clamped(overflows, r, (v < 0) != (s < 0));
    } else {
        using C = Common<T, S>;
        return saturate_cast<T>(static_cast<C>(v) * static_cast<C>(s));
    }
}
template <class T, class S>
constexpr T over(T v, S s) {
    using C = Wide<Common<T, S>>;
    if constexpr (std::is_integral_v<C> && (sizeof(T) == 8 || sizeof(S) == 8)) {  // may have no type in common
        const auto magnitude = [](auto x) { return x < 0 ? 0 - static_cast<uint64>(x) : static_cast<uint64>(x); };
        const bool isNegative = (v < 0) != (s < 0);
        T r = 0;
        const bool overflows = __builtin_mul_overflow(magnitude(v) / magnitude(s), isNegative ? -1 : 1, &r);
        return clamped(overflows, r, isNegative);
    } else {
        return saturate_cast<T>(static_cast<C>(v) / static_cast<C>(s));
    }
}

template <class T>
constexpr Wide<T> product(T a, T b) {
    return times<Wide<T>>(a, b);
}
template <class T>  // a * d - b * c
constexpr T determinant(T a, T b, T c, T d) {
    return saturate_cast<T>(minus(product(a, d), product(b, c)));
}

}  // namespace detail
}  // namespace kx
