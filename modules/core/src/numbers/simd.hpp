// Vectors of 32 bytes, the same on every processor: for the loops that the compiler does not vectorise well by itself.
//
// A Vec<T> holds 32 / sizeof(T) lanes and has the operators of T, lane by lane; a comparison gives a mask, integers of
// the lane's width that are -1 or 0. With AVX2 a vector is one register, elsewhere two of 16 bytes. Every function here
// gives the same bits either way, and this is the only file that may use a processor's own instructions.
//
// What is fast on both processors: x86 adds the products of neighbouring lanes, ARM those of different vectors, so
// write pairUp() and addProducts(). ARM brings channels apart while it loads them, so write loadChannels(). Whatever
// GCC has no pattern for, such as conversions between floats and doubles, it takes apart into single lanes on ARM: use
// the functions below. A vector takes two of ARM's 32 registers, so a loop has room for 16 in all.
#pragma once

#include <bit>
#include <cmath>
#include <cstring>
#include <limits>
#include <type_traits>
#include <utility>

#include "kestrix2/core/float16.hpp"

#if defined __aarch64__
#define KX_SIMD_NEON 1
#include <arm_neon.h>
#else
#include <immintrin.h>
#if defined __AVX2__ && defined __FMA__
#define KX_SIMD_AVX2 1
#endif
#endif

// GCC keeps an array of vectors in registers only if whatever touches it is inlined before anything else is decided.
// So a kernel's own helpers that take such arrays need this too, and the function with the loop may not own anything
// that has a destructor, nor be inlined into one that does.
#define KX_SIMD_INLINE [[gnu::always_inline]] inline
#define KX_INLINED __attribute__((always_inline))  // for a lambda, behind its parameters

namespace kx::simd {

#ifdef KX_SIMD_AVX2
constexpr int kParts = 1;
#else
constexpr int kParts = 2;
#endif

template <class T, int Bytes>
struct RegisterOf {
    typedef T type __attribute__((vector_size(Bytes)));
};
template <class T, int Bytes = 32 / kParts>
using Register = typename RegisterOf<T, Bytes>::type;

template <class T>
struct Vec {
    using Lane = T;
    static constexpr int lanes = 32 / sizeof(T);
    static constexpr int partLanes = lanes / kParts;

    Register<T> part[kParts];

    KX_SIMD_INLINE T operator[](int i) const { return part[i / partLanes][i % partLanes]; }
};

using u8x32 = Vec<uint8_t>;
using s8x32 = Vec<int8_t>;
using u16x16 = Vec<uint16_t>;
using s16x16 = Vec<int16_t>;
using u32x8 = Vec<uint32_t>;
using s32x8 = Vec<int32_t>;
using u64x4 = Vec<uint64_t>;
using s64x4 = Vec<int64_t>;
using f32x8 = Vec<float>;
using f64x4 = Vec<double>;

template <class T>
using MaskLane = std::conditional_t<
    sizeof(T) == 1, int8_t,
    std::conditional_t<sizeof(T) == 2, int16_t, std::conditional_t<sizeof(T) == 4, int32_t, int64_t>>>;
template <class T>
using Mask = Vec<MaskLane<T>>;

// f on every register of the vectors v.
template <class R, class F, class... V>
[[gnu::flatten]] KX_SIMD_INLINE R each(F f, const V&... v) {
    if constexpr (kParts == 1)
        return R{{f(v.part[0]...)}};
    else
        return R{{f(v.part[0]...), f(v.part[1]...)}};
}

// The same bits, other lanes.
template <class V, class T>
KX_SIMD_INLINE V as(Vec<T> v) {
    return each<V>([](auto x) { return (Register<typename V::Lane>)x; }, v);
}

// f(0), f(1), ... f(N - 1), each with a constant: an array of vectors that such a loop works on stays in registers.
template <int N, class F>
[[gnu::flatten]] KX_SIMD_INLINE void unrolled(F f) {
    [&]<int... K>(std::integer_sequence<int, K...>) __attribute__((always_inline)) {
        (f(std::integral_constant<int, K>()), ...);
    }
    (std::make_integer_sequence<int, N>());
}

// Makes the compiler take v as it is: it keeps v in a register instead of computing it again, and a product by a
// constant remains a product. This helps where it spills or rewrites integers, and may slow loops of floats: measure.
template <class T>
KX_SIMD_INLINE void keep(Vec<T>& v) {
    for (auto& part : v.part)
#ifdef KX_SIMD_NEON
        asm("" : "+w"(part));
#else
        asm("" : "+x"(part));
#endif
}

// v in single precision. (Two doubles side by side that are rounded to floats and widened again GCC 12 leaves as they
// are.)
inline double toSingle(double v) {
    float f = static_cast<float>(v);
#ifdef KX_SIMD_NEON
    asm("" : "+w"(f));
#else
    asm("" : "+x"(f));
#endif
    return f;
}

// ---- Memory ----

// GCC 12 for ARM may take a memcpy of 16 bytes through general registers, and then what is computed with them too.
template <class R>
KX_SIMD_INLINE R loadRegister(const void* p) {
#ifdef KX_SIMD_NEON
    if constexpr (sizeof(R) == 16) return (R)vld1q_u8((const uint8_t*)p);
#endif
    R r;
    std::memcpy(&r, p, sizeof r);
    return r;
}

template <class V>
KX_SIMD_INLINE V load(const void* p) {
    using R = Register<typename V::Lane>;
    if constexpr (kParts == 1)
        return V{{loadRegister<R>(p)}};
    else
        return V{{loadRegister<R>(p), loadRegister<R>((const char*)p + 16)}};
}

template <class T>
KX_SIMD_INLINE void store(void* p, Vec<T> v) {
#ifdef KX_SIMD_NEON
    for (int k = 0; k < kParts; k++) vst1q_u8((uint8_t*)p + 16 * k, (uint8x16_t)v.part[k]);
#else
    for (int k = 0; k < kParts; k++) std::memcpy((char*)p + k * (32 / kParts), &v.part[k], 32 / kParts);
#endif
}

// The first `count` lanes, or all if that is more.
template <class T>
KX_SIMD_INLINE void store(T* p, Vec<T> v, ptrdiff_t count) {
    if (count >= Vec<T>::lanes) return store(p, v);
    T first[Vec<T>::lanes];
    store(first, v);
    std::memcpy(p, first, count * sizeof(T));
}

// Stores past the caches: for whole cache lines of results that are too large for them. p must be aligned to 32 bytes.
// Afterwards finishStreams() lets other threads see what the next stores of this one announce.
template <class T>
KX_SIMD_INLINE void stream(void* p, Vec<T> v) {
#if defined KX_SIMD_AVX2
    _mm256_stream_si256((__m256i*)p, (__m256i)v.part[0]);
#elif defined KX_SIMD_NEON
    asm("stnp %q1, %q2, [%3]" : "=m"(*(char(*)[32])p) : "w"(v.part[0]), "w"(v.part[1]), "r"(p));
#else
    _mm_stream_si128((__m128i*)p, (__m128i)v.part[0]);
    _mm_stream_si128((__m128i*)p + 1, (__m128i)v.part[1]);
#endif
}
KX_SIMD_INLINE void finishStreams() {
#ifndef KX_SIMD_NEON  // whose order is the same for all stores
    _mm_sfence();
#endif
}

#ifdef KX_SIMD_NEON
// Pixels of 2 to 4 interleaved channels from (to) memory, a vector for each channel.
#define KX_SIMD_FOR_CHANNELS(f)                                                                                 \
    f(2, 8, 16) f(3, 8, 16) f(4, 8, 16) f(2, 16, 8) f(3, 16, 8) f(4, 16, 8) f(2, 32, 4) f(3, 32, 4) f(4, 32, 4) \
        f(2, 64, 2) f(3, 64, 2) f(4, 64, 2)
template <class T, int CN>
KX_SIMD_INLINE void loadApart(const T* p, Vec<T> (&out)[CN]) {
    for (int k = 0; k < kParts; k++, p += Vec<T>::partLanes * CN) {
#define KX_SIMD_LOAD(cn, bits, lanes)                                        \
    if constexpr (CN == cn && sizeof(T) == bits / 8) {                       \
        const auto v = vld##cn##q_u##bits((const uint##bits##_t*)p);         \
        for (int c = 0; c < cn; c++) out[c].part[k] = (Register<T>)v.val[c]; \
    }
        KX_SIMD_FOR_CHANNELS(KX_SIMD_LOAD)
    }
}
template <class T, int CN>
KX_SIMD_INLINE void storeTogether(T* p, const Vec<T> (&in)[CN]) {
    for (int k = 0; k < kParts; k++, p += Vec<T>::partLanes * CN) {
#define KX_SIMD_STORE(cn, bits, lanes)                                                   \
    if constexpr (CN == cn && sizeof(T) == bits / 8) {                                   \
        uint##bits##x##lanes##x##cn##_t v;                                               \
        for (int c = 0; c < cn; c++) v.val[c] = (uint##bits##x##lanes##_t)in[c].part[k]; \
        vst##cn##q_u##bits((uint##bits##_t*)p, v);                                       \
    }
        KX_SIMD_FOR_CHANNELS(KX_SIMD_STORE)
    }
}
#undef KX_SIMD_LOAD
#undef KX_SIMD_STORE
#undef KX_SIMD_FOR_CHANNELS
#endif

// 16 bytes from (to) p and 16 from (to) q.
template <class V>
KX_SIMD_INLINE V loadHalves(const void* p, const void* q) {
    using R = Register<typename V::Lane>;
#ifdef KX_SIMD_AVX2
    return V{{(R)_mm256_set_m128i(loadRegister<__m128i>(q), loadRegister<__m128i>(p))}};
#else
    return V{{loadRegister<R>(p), loadRegister<R>(q)}};
#endif
}
template <class T>
KX_SIMD_INLINE void storeHalves(void* p, void* q, Vec<T> v) {
#ifdef KX_SIMD_AVX2
    _mm_storeu_si128((__m128i*)p, _mm256_castsi256_si128((__m256i)v.part[0]));
    _mm_storeu_si128((__m128i*)q, _mm256_extracti128_si256((__m256i)v.part[0], 1));
#elif defined KX_SIMD_NEON
    vst1q_u8((uint8_t*)p, (uint8x16_t)v.part[0]);
    vst1q_u8((uint8_t*)q, (uint8x16_t)v.part[1]);
#else
    std::memcpy(p, &v.part[0], 16);
    std::memcpy(q, &v.part[1], 16);
#endif
}

// Lane i is what lies at at(i), which need not be aligned.
template <class V, class At>
[[gnu::flatten]] KX_SIMD_INLINE V gather(At at) {
    const auto lane = [&](int i) { return loadRegister<typename V::Lane>(at(i)); };
    return [&]<int... I>(std::integer_sequence<int, I...>) {
        if constexpr (kParts == 1)
            return V{{{lane(I)...}}};
        else
            return V{{{lane(I)...}, {lane(V::partLanes + I)...}}};
    }
    (std::make_integer_sequence<int, V::partLanes>());
}

template <class V>
KX_SIMD_INLINE V splat(typename V::Lane x) {
    const Register<typename V::Lane> r = x - Register<typename V::Lane>{};
    if constexpr (kParts == 1)
        return V{{r}};
    else
        return V{{r, r}};
}

// ---- Operators ----

#define KX_SIMD_BINARY(op)                                                \
    template <class T>                                                    \
    KX_SIMD_INLINE Vec<T> operator op(Vec<T> a, Vec<T> b) {               \
        return each<Vec<T>>([](auto x, auto y) { return x op y; }, a, b); \
    }                                                                     \
    template <class T>                                                    \
    KX_SIMD_INLINE Vec<T>& operator op##=(Vec<T>& a, Vec<T> b) {          \
        return a = a op b;                                                \
    }
KX_SIMD_BINARY(+)
KX_SIMD_BINARY(-)
KX_SIMD_BINARY(*)
KX_SIMD_BINARY(/)
KX_SIMD_BINARY(&)
KX_SIMD_BINARY(|)
KX_SIMD_BINARY(^)
KX_SIMD_BINARY(>>)
#undef KX_SIMD_BINARY

#define KX_SIMD_COMPARE(op)                                                                         \
    template <class T>                                                                              \
    KX_SIMD_INLINE Mask<T> operator op(Vec<T> a, Vec<T> b) {                                        \
        return each<Mask<T>>([](auto x, auto y) { return (Register<MaskLane<T>>)(x op y); }, a, b); \
    }
KX_SIMD_COMPARE(==)
KX_SIMD_COMPARE(!=)
KX_SIMD_COMPARE(<)
KX_SIMD_COMPARE(<=)
KX_SIMD_COMPARE(>)
KX_SIMD_COMPARE(>=)
#undef KX_SIMD_COMPARE

template <class T>
KX_SIMD_INLINE Vec<T> operator~(Vec<T> a) {
    return each<Vec<T>>([](auto x) { return ~x; }, a);
}
template <class T>
KX_SIMD_INLINE Vec<T> operator-(Vec<T> a) {
    return each<Vec<T>>([](auto x) { return -x; }, a);
}
template <class T>
KX_SIMD_INLINE Vec<T> operator<<(Vec<T> a, int n) {
    return each<Vec<T>>([n](auto x) { return x << n; }, a);
}
template <class T>
KX_SIMD_INLINE Vec<T> operator>>(Vec<T> a, int n) {
    return each<Vec<T>>([n](auto x) { return x >> n; }, a);
}

// The products of the low halves of the lanes.
KX_SIMD_INLINE u64x4 mulLow(u64x4 a, u64x4 b) {
    return each<u64x4>(
        [](auto x, auto y) {
#if defined KX_SIMD_AVX2
            return (Register<uint64_t>)_mm256_mul_epu32((__m256i)x, (__m256i)y);
#elif defined KX_SIMD_NEON
            return (Register<uint64_t>)vmull_u32(vmovn_u64(x), vmovn_u64(y));
#else
            return (Register<uint64_t>)_mm_mul_epu32((__m128i)x, (__m128i)y);
#endif
        },
        a, b);
}

// The high halves of the products.
KX_SIMD_INLINE u32x8 mulHigh(u32x8 a, u32x8 b) {
#ifdef KX_SIMD_NEON
    return each<u32x8>(
        [](auto x, auto y) {
            const uint64x2_t low = vmull_u32(vget_low_u32(x), vget_low_u32(y)), high = vmull_high_u32(x, y);
            return vuzp2q_u32((uint32x4_t)low, (uint32x4_t)high);
        },
        a, b);
#else
    const u64x4 even = as<u64x4>(a), odd = even >> 32, high = splat<u64x4>(~uint64_t(0) << 32);
    const u64x4 factor = as<u64x4>(b);
    return as<u32x8>(mulLow(even, factor) >> 32 | (mulLow(odd, factor >> 32) & high));
#endif
}

KX_SIMD_INLINE s16x16 mulHigh(s16x16 a, s16x16 b) {
    return each<s16x16>(
        [](auto x, auto y) {
#if defined KX_SIMD_AVX2
            return (Register<int16_t>)_mm256_mulhi_epi16((__m256i)x, (__m256i)y);
#elif defined KX_SIMD_NEON
            const int32x4_t low = vmull_s16(vget_low_s16(x), vget_low_s16(y)), high = vmull_high_s16(x, y);
            return (Register<int16_t>)vuzp2q_s16((int16x8_t)low, (int16x8_t)high);
#else
            return (Register<int16_t>)_mm_mulhi_epi16((__m128i)x, (__m128i)y);
#endif
        },
        a, b);
}
KX_SIMD_INLINE u16x16 mulHigh(u16x16 a, u16x16 b) {
    return each<u16x16>(
        [](auto x, auto y) {
#if defined KX_SIMD_AVX2
            return (Register<uint16_t>)_mm256_mulhi_epu16((__m256i)x, (__m256i)y);
#elif defined KX_SIMD_NEON
            const uint32x4_t low = vmull_u16(vget_low_u16(x), vget_low_u16(y)), high = vmull_high_u16(x, y);
            return (Register<uint16_t>)vuzp2q_u16((uint16x8_t)low, (uint16x8_t)high);
#else
            return (Register<uint16_t>)_mm_mulhi_epu16((__m128i)x, (__m128i)y);
#endif
        },
        a, b);
}

// a * b / 32768, rounded, halves up: a product of fixed-point fractions. Only one of the factors may be -32768.
KX_SIMD_INLINE s16x16 mulHighRounded(s16x16 a, s16x16 b) {
#if defined KX_SIMD_AVX2
    return {{(Register<int16_t>)_mm256_mulhrs_epi16((__m256i)a.part[0], (__m256i)b.part[0])}};
#elif defined KX_SIMD_NEON
    return each<s16x16>([](auto x, auto y) { return (Register<int16_t>)vqrdmulhq_s16(x, y); }, a, b);
#else
    const u16x16 low = as<u16x16>(a) * as<u16x16>(b);
    return (mulHigh(a, b) << 1) + as<s16x16>(((low >> 14) + splat<u16x16>(1)) >> 1);
#endif
}

// (a + b + 1) / 2.
template <class T>
KX_SIMD_INLINE Vec<T> roundedMean(Vec<T> a, Vec<T> b) {
    static_assert(std::is_same_v<T, uint8_t> || std::is_same_v<T, uint16_t>);
    return each<Vec<T>>(
        [](auto x, auto y) {
#if defined KX_SIMD_AVX2
            const auto u = (__m256i)x, v = (__m256i)y;
            return (Register<T>)(sizeof(T) == 1 ? _mm256_avg_epu8(u, v) : _mm256_avg_epu16(u, v));
#elif defined KX_SIMD_NEON
            if constexpr (sizeof(T) == 1)
                return (Register<T>)vrhaddq_u8(x, y);
            else
                return (Register<T>)vrhaddq_u16(x, y);
#else
            const auto u = (__m128i)x, v = (__m128i)y;
            return (Register<T>)(sizeof(T) == 1 ? _mm_avg_epu8(u, v) : _mm_avg_epu16(u, v));
#endif
        },
        a, b);
}

// Lanes of a where the mask is set, of b elsewhere.
template <class T>
KX_SIMD_INLINE Vec<T> select(Mask<T> mask, Vec<T> a, Vec<T> b) {
    return each<Vec<T>>([](auto m, auto x, auto y) { return m ? x : y; }, mask, a, b);
}

// a < b ? a : b and a > b ? a : b: with a NaN, and between zeros, the result is b.
template <class T>
KX_SIMD_INLINE Vec<T> min(Vec<T> a, Vec<T> b) {
#ifdef KX_SIMD_AVX2  // what the compiler finds for integers only
    if constexpr (std::is_same_v<T, float>) return {{_mm256_min_ps(a.part[0], b.part[0])}};
    if constexpr (std::is_same_v<T, double>) return {{_mm256_min_pd(a.part[0], b.part[0])}};
#endif
    return each<Vec<T>>([](auto x, auto y) { return x < y ? x : y; }, a, b);
}
template <class T>
KX_SIMD_INLINE Vec<T> max(Vec<T> a, Vec<T> b) {
#ifdef KX_SIMD_AVX2
    if constexpr (std::is_same_v<T, float>) return {{_mm256_max_ps(a.part[0], b.part[0])}};
    if constexpr (std::is_same_v<T, double>) return {{_mm256_max_pd(a.part[0], b.part[0])}};
#endif
    return each<Vec<T>>([](auto x, auto y) { return x > y ? x : y; }, a, b);
}

// a + b and a - b of 8- and 16-bit lanes, clamped to the range of the lane.
#if defined KX_SIMD_AVX2
#define KX_SIMD_SATURATED(op, x86, neon) (Register<T>)_mm256_##op##s_##x86((__m256i)x, (__m256i)y)
#elif defined KX_SIMD_NEON
#define KX_SIMD_SATURATED(op, x86, neon) (Register<T>)vq##op##q_##neon(x, y)
#else
#define KX_SIMD_SATURATED(op, x86, neon) (Register<T>)_mm_##op##s_##x86((__m128i)x, (__m128i)y)
#endif
#define KX_SIMD_SATURATING(name, op)                                                                 \
    template <class T>                                                                               \
    KX_SIMD_INLINE Vec<T> name(Vec<T> a, Vec<T> b) {                                                 \
        static_assert(sizeof(T) <= 2);                                                               \
        return each<Vec<T>>(                                                                         \
            [](auto x, auto y) {                                                                     \
                if constexpr (std::is_same_v<T, uint8_t>) return KX_SIMD_SATURATED(op, epu8, u8);    \
                if constexpr (std::is_same_v<T, int8_t>) return KX_SIMD_SATURATED(op, epi8, s8);     \
                if constexpr (std::is_same_v<T, uint16_t>) return KX_SIMD_SATURATED(op, epu16, u16); \
                if constexpr (std::is_same_v<T, int16_t>) return KX_SIMD_SATURATED(op, epi16, s16);  \
            },                                                                                       \
            a, b);                                                                                   \
    }
KX_SIMD_SATURATING(addSaturated, add)
KX_SIMD_SATURATING(subSaturated, sub)
#undef KX_SIMD_SATURATING
#undef KX_SIMD_SATURATED

// Without the sign, of NaN too. The smallest integer stays.
template <class T>
KX_SIMD_INLINE Vec<T> abs(Vec<T> v) {
    static_assert(std::is_floating_point_v<T> || (std::is_signed_v<T> && sizeof(T) <= 4));
    if constexpr (std::is_floating_point_v<T>) {
        return as<Vec<T>>(as<Mask<T>>(v) & ~as<Mask<T>>(splat<Vec<T>>(-0.0)));
    } else {
        return each<Vec<T>>(
            [](auto x) {
#if defined KX_SIMD_AVX2
                if constexpr (sizeof(T) == 1) return (Register<T>)_mm256_abs_epi8((__m256i)x);
                if constexpr (sizeof(T) == 2) return (Register<T>)_mm256_abs_epi16((__m256i)x);
                if constexpr (sizeof(T) == 4) return (Register<T>)_mm256_abs_epi32((__m256i)x);
#elif defined KX_SIMD_NEON
                if constexpr (sizeof(T) == 1) return (Register<T>)vabsq_s8(x);
                if constexpr (sizeof(T) == 2) return (Register<T>)vabsq_s16(x);
                if constexpr (sizeof(T) == 4) return (Register<T>)vabsq_s32(x);
#else
                const auto sign = (Register<std::make_unsigned_t<T>>)(x < 0);  // its differences may wrap
                return (Register<T>)(((decltype(sign))x ^ sign) - sign);
#endif
            },
            v);
    }
}

// Lanes of a where they are farther from 0 than those of b, of b elsewhere, as beside a NaN. What is taken from a may
// lose its sign; b holds earlier results, or nothing negative.
template <class T>
KX_SIMD_INLINE Vec<T> farther(Vec<T> a, Vec<T> b) {
    static_assert(std::is_floating_point_v<T>);
#ifdef KX_SIMD_NEON
    return each<Vec<T>>(
        [](auto x, auto y) {
            if constexpr (sizeof(T) == 4) return (Register<T>)vbslq_f32(vcagtq_f32(x, y), x, y);
            if constexpr (sizeof(T) == 8) return (Register<T>)vbslq_f64(vcagtq_f64(x, y), x, y);
        },
        a, b);
#else
    return max(abs(a), b);
#endif
}

template <class T>
KX_SIMD_INLINE Vec<T> sqrt(Vec<T> v) {
    return each<Vec<T>>(
        [](auto x) {
#if defined KX_SIMD_AVX2
            if constexpr (sizeof(T) == 4) return (Register<T>)_mm256_sqrt_ps(x);
            if constexpr (sizeof(T) == 8) return (Register<T>)_mm256_sqrt_pd(x);
#elif defined KX_SIMD_NEON
            if constexpr (sizeof(T) == 4) return (Register<T>)vsqrtq_f32(x);
            if constexpr (sizeof(T) == 8) return (Register<T>)vsqrtq_f64(x);
#else
            if constexpr (sizeof(T) == 4) return (Register<T>)_mm_sqrt_ps(x);
            if constexpr (sizeof(T) == 8) return (Register<T>)_mm_sqrt_pd(x);
#endif
        },
        v);
}

// ---- Masks ----

template <class T>
KX_SIMD_INLINE bool any(Vec<T> mask) {
#ifdef KX_SIMD_AVX2
    return !_mm256_testz_si256((__m256i)mask.part[0], (__m256i)mask.part[0]);
#elif defined KX_SIMD_NEON
    const auto m = (uint32x4_t)(mask.part[0] | mask.part[1]);
    return ((uint64x2_t)vpmaxq_u32(m, m))[0] != 0;
#else
    const auto m = (Register<uint64_t>)(mask.part[0] | mask.part[1]);
    return (m[0] | m[1]) != 0;
#endif
}

// A bit a lane, that of lane 0 lowest.
template <class T>
KX_SIMD_INLINE uint32_t bits(Vec<T> mask) {
#if defined KX_SIMD_AVX2
    const __m256i m = (__m256i)mask.part[0];
    if constexpr (sizeof(T) == 1) return (uint32_t)_mm256_movemask_epi8(m);
    if constexpr (sizeof(T) == 2)
        return (uint32_t)_mm_movemask_epi8(_mm_packs_epi16(_mm256_castsi256_si128(m), _mm256_extracti128_si256(m, 1)));
    if constexpr (sizeof(T) == 4) return (uint32_t)_mm256_movemask_ps((__m256)m);
    if constexpr (sizeof(T) == 8) return (uint32_t)_mm256_movemask_pd((__m256d)m);
#elif defined KX_SIMD_NEON
    const auto a = (uint8x16_t)mask.part[0], b = (uint8x16_t)mask.part[1];
    const auto bit = (uint8x16_t)vdupq_n_u64(0x8040201008040201);
    if constexpr (sizeof(T) == 1) {
        const uint8x16_t sums = vpaddq_u8(a & bit, b & bit), wider = vpaddq_u8(sums, sums);
        return ((uint32x4_t)vpaddq_u8(wider, wider))[0];
    }
    if constexpr (sizeof(T) == 2) {
        const uint8x8_t sums = vpadd_u8(vget_low_u8(vuzp1q_u8(a, b) & bit), vget_high_u8(vuzp1q_u8(a, b) & bit));
        const uint8x8_t wider = vpadd_u8(sums, sums);
        return ((uint16x4_t)vpadd_u8(wider, wider))[0];
    }
    if constexpr (sizeof(T) == 4)
        return vaddvq_u16(vuzp1q_u16((uint16x8_t)a, (uint16x8_t)b) & uint16x8_t{1, 2, 4, 8, 16, 32, 64, 128});
    if constexpr (sizeof(T) == 8) return vaddvq_u32(vuzp1q_u32((uint32x4_t)a, (uint32x4_t)b) & uint32x4_t{1, 2, 4, 8});
#else
    const __m128i a = (__m128i)mask.part[0], b = (__m128i)mask.part[1];
    if constexpr (sizeof(T) == 1) return (uint32_t)(_mm_movemask_epi8(a) | _mm_movemask_epi8(b) << 16);
    if constexpr (sizeof(T) == 2) return (uint32_t)_mm_movemask_epi8(_mm_packs_epi16(a, b));
    if constexpr (sizeof(T) == 4) return (uint32_t)(_mm_movemask_ps((__m128)a) | _mm_movemask_ps((__m128)b) << 4);
    if constexpr (sizeof(T) == 8) return (uint32_t)(_mm_movemask_pd((__m128d)a) | _mm_movemask_pd((__m128d)b) << 2);
#endif
}

// The index of the first lane that is set; the number of lanes if there is none.
template <class T>
KX_SIMD_INLINE int first(Vec<T> mask) {
    const uint32_t set = bits(mask);
    return set ? __builtin_ctz(set) : Vec<T>::lanes;
}

// ---- Widening and narrowing ----

template <class T>
struct WiderOf;
template <>
struct WiderOf<uint8_t> {
    using type = uint16_t;
};
template <>
struct WiderOf<int8_t> {
    using type = int16_t;
};
template <>
struct WiderOf<uint16_t> {
    using type = uint32_t;
};
template <>
struct WiderOf<int16_t> {
    using type = int32_t;
};
template <class T>
using Wider = typename WiderOf<T>::type;

// 16 bytes (or fewer) of 8- or 16-bit lanes to lanes of twice the width.
#ifdef KX_SIMD_AVX2
template <class T>
KX_SIMD_INLINE Vec<Wider<T>> widenRegister(__m128i h) {
    __m256i r;
    if constexpr (std::is_same_v<T, uint8_t>) r = _mm256_cvtepu8_epi16(h);
    if constexpr (std::is_same_v<T, int8_t>) r = _mm256_cvtepi8_epi16(h);
    if constexpr (std::is_same_v<T, uint16_t>) r = _mm256_cvtepu16_epi32(h);
    if constexpr (std::is_same_v<T, int16_t>) r = _mm256_cvtepi16_epi32(h);
    return Vec<Wider<T>>{{(Register<Wider<T>>)r}};
}
#else
template <class T>
KX_SIMD_INLINE Vec<Wider<T>> widenRegister(Register<T> h) {
#ifdef KX_SIMD_NEON
    if constexpr (std::is_same_v<T, uint8_t>) return {{vmovl_u8(vget_low_u8(h)), vmovl_high_u8(h)}};
    if constexpr (std::is_same_v<T, int8_t>) return {{vmovl_s8(vget_low_s8(h)), vmovl_high_s8(h)}};
    if constexpr (std::is_same_v<T, uint16_t>) return {{vmovl_u16(vget_low_u16(h)), vmovl_high_u16(h)}};
    if constexpr (std::is_same_v<T, int16_t>) return {{vmovl_s16(vget_low_s16(h)), vmovl_high_s16(h)}};
#else
    using R = Register<Wider<T>>;
    const auto halves = (Register<uint64_t>)h;
    const uint64_t lo = halves[0], hi = halves[1];
    return {{__builtin_convertvector((Register<T, 8>)lo, R), __builtin_convertvector((Register<T, 8>)hi, R)}};
#endif
}
#endif

// The first and the second half of the lanes, at twice the width.
template <class T>
KX_SIMD_INLINE Vec<Wider<T>> widenLow(Vec<T> v) {
#ifdef KX_SIMD_AVX2
    return widenRegister<T>(_mm256_castsi256_si128((__m256i)v.part[0]));
#else
    return widenRegister<T>(v.part[0]);
#endif
}
template <class T>
KX_SIMD_INLINE Vec<Wider<T>> widenHigh(Vec<T> v) {
#ifdef KX_SIMD_AVX2
    return widenRegister<T>(_mm256_extracti128_si256((__m256i)v.part[0], 1));
#else
    return widenRegister<T>(v.part[1]);
#endif
}

KX_SIMD_INLINE f32x8 toFloat(s32x8 v) {
    return each<f32x8>([](auto x) { return __builtin_convertvector(x, Register<float>); }, v);
}

#ifdef KX_SIMD_NEON
// Four floats or 32-bit integers as doubles: the compiler would convert them one by one.
KX_SIMD_INLINE f64x4 toDoubles(float32x4_t v) { return {{vcvt_f64_f32(vget_low_f32(v)), vcvt_high_f64_f32(v)}}; }
KX_SIMD_INLINE f64x4 toDoubles(int32x4_t v) {
    return {{vcvtq_f64_s64(vmovl_s32(vget_low_s32(v))), vcvtq_f64_s64(vmovl_high_s32(v))}};
}
#endif

// As many values from p as V has lanes, without change of value: 8- and 16-bit integers to wider lanes, all of them to
// doubles. (32-bit integers to floats are rounded.)
template <class V, class S>
KX_SIMD_INLINE V loadAs(const S* p) {
    using T = typename V::Lane;
    if constexpr (std::is_same_v<T, S>) {
        return load<V>(p);
    } else if constexpr (std::is_same_v<T, double>) {
#ifdef KX_SIMD_AVX2
        if constexpr (std::is_same_v<S, float>) return {{_mm256_cvtps_pd(loadRegister<__m128>(p))}};
        if constexpr (sizeof(S) == 4) return {{_mm256_cvtepi32_pd(loadRegister<__m128i>(p))}};
        return {{_mm256_cvtepi32_pd(_mm_setr_epi32(p[0], p[1], p[2], p[3]))}};
#else
#ifdef KX_SIMD_NEON
        if constexpr (sizeof(S) == 4) return toDoubles(loadRegister<Register<S>>(p));
#endif
        return {{Register<double>{(double)p[0], (double)p[1]}, Register<double>{(double)p[2], (double)p[3]}}};
#endif
    } else if constexpr (std::is_same_v<T, float>) {
        return toFloat(loadAs<s32x8>(p));
    } else if constexpr (sizeof(T) == 2 * sizeof(S)) {
#ifdef KX_SIMD_AVX2
        return as<V>(widenRegister<S>(loadRegister<__m128i>(p)));
#else
        return as<V>(widenRegister<S>(loadRegister<Register<S>>(p)));
#endif
    } else {
        static_assert(sizeof(T) == 4 * sizeof(S));
#ifdef KX_SIMD_AVX2
        const __m128i h = _mm_loadl_epi64((const __m128i*)p);
        if constexpr (std::is_same_v<S, uint16_t>) return V{{(Register<T>)_mm256_cvtepu16_epi64(h)}};
        return V{{(Register<T>)(std::is_signed_v<S> ? _mm256_cvtepi8_epi32(h) : _mm256_cvtepu8_epi32(h))}};
#else
        if constexpr (std::is_same_v<S, uint16_t>) {
            return V{{Register<T>{p[0], p[1]}, Register<T>{p[2], p[3]}}};
        } else {
            const Register<uint64_t> bytes = {loadRegister<uint64_t>(p), 0};
            return as<V>(widenLow(widenRegister<S>((Register<S>)bytes)));
        }
#endif
    }
}

// The lanes of a, then those of b, clamped to the range of lanes of half the width.
template <class V, class S>
KX_SIMD_INLINE V narrow(Vec<S> a, Vec<S> b) {
    using T = typename V::Lane;
    static_assert(sizeof(S) == 2 * sizeof(T));
#ifdef KX_SIMD_NEON
    constexpr bool readsUnsigned = std::is_unsigned_v<T>;
#else
    constexpr bool readsUnsigned = false;
#endif
    if constexpr (std::is_unsigned_v<S> && !readsUnsigned) {  // the narrowing instructions read signed lanes
        const auto top = splat<Vec<S>>((S)std::numeric_limits<T>::max());
        a = min(a, top);
        b = min(b, top);
    }
#ifdef KX_SIMD_AVX2
    const __m256i x = (__m256i)a.part[0], y = (__m256i)b.part[0];
    __m256i r;
    if constexpr (std::is_same_v<T, uint8_t>) r = _mm256_packus_epi16(x, y);
    if constexpr (std::is_same_v<T, int8_t>) r = _mm256_packs_epi16(x, y);
    if constexpr (std::is_same_v<T, uint16_t>) r = _mm256_packus_epi32(x, y);
    if constexpr (std::is_same_v<T, int16_t>) r = _mm256_packs_epi32(x, y);
    return V{{(Register<T>)_mm256_permute4x64_epi64(r, 0xD8)}};
#elif defined KX_SIMD_NEON
    const auto join = [](auto u, auto v) {
        if constexpr (std::is_unsigned_v<S> && std::is_same_v<T, uint8_t>) return vqmovn_high_u16(vqmovn_u16(u), v);
        if constexpr (std::is_unsigned_v<S> && std::is_same_v<T, uint16_t>) return vqmovn_high_u32(vqmovn_u32(u), v);
        using Signed = Register<MaskLane<S>>;
        const auto x = (Signed)u, y = (Signed)v;
        if constexpr (std::is_same_v<T, uint8_t>) return vqmovun_high_s16(vqmovun_s16(x), y);
        if constexpr (std::is_same_v<T, int8_t>) return vqmovn_high_s16(vqmovn_s16(x), y);
        if constexpr (std::is_same_v<T, uint16_t>) return vqmovun_high_s32(vqmovun_s32(x), y);
        if constexpr (std::is_same_v<T, int16_t>) return vqmovn_high_s32(vqmovn_s32(x), y);
    };
    return V{{join(a.part[0], a.part[1]), join(b.part[0], b.part[1])}};
#else
    const auto lo = splat<Vec<S>>(std::is_signed_v<S> ? std::numeric_limits<T>::min() : 0);
    const auto hi = splat<Vec<S>>(std::numeric_limits<T>::max());
    a = min(max(a, lo), hi);
    b = min(max(b, lo), hi);
    const auto join = [](auto x, auto y) {
        using Half = Register<T, 8>;
        const Register<uint64_t> r = {(uint64_t) __builtin_convertvector(x, Half),
                                      (uint64_t) __builtin_convertvector(y, Half)};
        return (Register<T>)r;
    };
    return V{{join(a.part[0], a.part[1]), join(b.part[0], b.part[1])}};
#endif
}

// The same from 32-bit lanes to 8-bit ones, in the order a, b, c, d.
template <class V>
KX_SIMD_INLINE V narrow(s32x8 a, s32x8 b, s32x8 c, s32x8 d) {
#ifdef KX_SIMD_AVX2
    const __m256i ab = _mm256_packs_epi32((__m256i)a.part[0], (__m256i)b.part[0]);
    const __m256i cd = _mm256_packs_epi32((__m256i)c.part[0], (__m256i)d.part[0]);
    const __m256i r = std::is_signed_v<typename V::Lane> ? _mm256_packs_epi16(ab, cd) : _mm256_packus_epi16(ab, cd);
    const __m256i order = _mm256_setr_epi32(0, 4, 1, 5, 2, 6, 3, 7);
    return V{{(Register<typename V::Lane>)_mm256_permutevar8x32_epi32(r, order)}};
#else
    return narrow<V>(narrow<s16x16>(a, b), narrow<s16x16>(c, d));
#endif
}

// ---- Floating point ----

// Whether `fma` is an instruction. Else it takes a long time.
#if defined KX_SIMD_AVX2 || defined KX_SIMD_NEON
constexpr bool kFma = true;
#else
constexpr bool kFma = false;
#endif

// a * b + c, rounded once.
template <class T>
KX_SIMD_INLINE Vec<T> fma(Vec<T> a, Vec<T> b, Vec<T> c) {
    return each<Vec<T>>(
        [](auto x, auto y, auto z) {
#if defined KX_SIMD_AVX2
            if constexpr (sizeof(T) == 4)
                return (Register<T>)_mm256_fmadd_ps(x, y, z);
            else
                return (Register<T>)_mm256_fmadd_pd(x, y, z);
#elif defined KX_SIMD_NEON
            if constexpr (sizeof(T) == 4)
                return (Register<T>)vfmaq_f32(z, x, y);
            else
                return (Register<T>)vfmaq_f64(z, x, y);
#else
            for (int i = 0; i < Vec<T>::partLanes; i++) z[i] = std::fma(x[i], y[i], z[i]);
            return z;
#endif
        },
        a, b, c);
}

// To the nearest integer, halves to the even one. The values must lie in the range of int.
KX_SIMD_INLINE s32x8 nearestInt(f32x8 v) {
    return each<s32x8>(
        [](auto x) {
#if defined KX_SIMD_AVX2
            return (Register<int>)_mm256_cvtps_epi32(x);
#elif defined KX_SIMD_NEON
            return (Register<int>)vcvtnq_s32_f32(x);
#else
            return (Register<int>)_mm_cvtps_epi32(x);
#endif
        },
        v);
}

// The same for any value: clamped to the range of int, and 0 for NaN. With a smaller T this holds once the result has
// been narrowed to T, which costs less.
template <class T = int>
KX_SIMD_INLINE s32x8 roundToInt(f32x8 v) {
#ifdef KX_SIMD_NEON
    return nearestInt(v);
#else  // too small, too large and NaN all give the smallest int
    const f32x8 limit = splat<f32x8>(2147483648.f);
    if constexpr (sizeof(T) == 4)
        return (nearestInt(v) ^ (v >= limit)) & (v == v);
    else if constexpr (std::is_signed_v<T>)
        return nearestInt(min(v, limit * splat<f32x8>(0.5f))) & (v == v);
    else
        return nearestInt(min(limit * splat<f32x8>(0.5f), v));
#endif
}

// The first and the second half of the lanes, 32-bit integers or floats, as doubles.
template <class T>
KX_SIMD_INLINE f64x4 toDoubleLow(Vec<T> v) {
#if defined KX_SIMD_AVX2
    if constexpr (std::is_same_v<T, float>)
        return {{_mm256_cvtps_pd(_mm256_castps256_ps128(v.part[0]))}};
    else
        return {{_mm256_cvtepi32_pd(_mm256_castsi256_si128((__m256i)v.part[0]))}};
#elif defined KX_SIMD_NEON
    return toDoubles(v.part[0]);
#else
    return {{Register<double>{(double)v[0], (double)v[1]}, Register<double>{(double)v[2], (double)v[3]}}};
#endif
}
template <class T>
KX_SIMD_INLINE f64x4 toDoubleHigh(Vec<T> v) {
#if defined KX_SIMD_AVX2
    if constexpr (std::is_same_v<T, float>)
        return {{_mm256_cvtps_pd(_mm256_extractf128_ps(v.part[0], 1))}};
    else
        return {{_mm256_cvtepi32_pd(_mm256_extracti128_si256((__m256i)v.part[0], 1))}};
#elif defined KX_SIMD_NEON
    return toDoubles(v.part[1]);
#else
    return {{Register<double>{(double)v[4], (double)v[5]}, Register<double>{(double)v[6], (double)v[7]}}};
#endif
}

// The lanes of a, then those of b, rounded to single precision.
KX_SIMD_INLINE f32x8 toFloat(f64x4 a, f64x4 b) {
#if defined KX_SIMD_AVX2
    return {{_mm256_set_m128(_mm256_cvtpd_ps(b.part[0]), _mm256_cvtpd_ps(a.part[0]))}};
#else
    const auto join = [](auto x, auto y) {
#ifdef KX_SIMD_NEON
        return (Register<float>)vcvt_high_f32_f64(vcvt_f32_f64(x), y);
#else
        return Register<float>{(float)x[0], (float)x[1], (float)y[0], (float)y[1]};
#endif
    };
    return {{join(a.part[0], a.part[1]), join(b.part[0], b.part[1])}};
#endif
}

// The lanes of a, then those of b: to the nearest integer, halves to the even one or away from zero, clamped to the
// range of int, and 0 for NaN.
enum class Halves { ToEven, AwayFromZero };
template <Halves H>
KX_SIMD_INLINE s32x8 roundToInt(f64x4 a, f64x4 b) {
#ifdef KX_SIMD_NEON
    const auto f = [](auto v) { return H == Halves::ToEven ? vcvtnq_s64_f64(v) : vcvtaq_s64_f64(v); };
    const auto join = [f](auto x, auto y) { return vqmovn_high_s64(vqmovn_s64(f(x)), f(y)); };
    return {{join(a.part[0], a.part[1]), join(b.part[0], b.part[1])}};
#else
    const auto prepare = [](f64x4 v) {  // too small gives the smallest int by itself
        v = min(as<f64x4>(as<s64x4>(v) & (v == v)), splat<f64x4>(2147483647.0));
        if constexpr (H == Halves::ToEven) return v;
        // The largest number below a half, with the sign of v: a half itself would round 0.49999999999999994 up.
        const s64x4 sign = as<s64x4>(v) & as<s64x4>(splat<f64x4>(-0.0));
        return v + as<f64x4>(sign | as<s64x4>(splat<f64x4>(0x1.fffffffffffffp-2)));
    };
    a = prepare(a);
    b = prepare(b);
#ifdef KX_SIMD_AVX2
    const auto f = [](auto v) { return H == Halves::ToEven ? _mm256_cvtpd_epi32(v) : _mm256_cvttpd_epi32(v); };
    return {{(Register<int>)_mm256_set_m128i(f(b.part[0]), f(a.part[0]))}};
#else
    const auto f = [](auto v) { return H == Halves::ToEven ? _mm_cvtpd_epi32(v) : _mm_cvttpd_epi32(v); };
    const auto join = [f](auto x, auto y) { return (Register<int>)_mm_unpacklo_epi64(f(x), f(y)); };
    return {{join(a.part[0], a.part[1]), join(b.part[0], b.part[1])}};
#endif
#endif
}

// Eight half-precision numbers from (to) memory: widened exactly, rounded to the nearest, halves to the even one.
KX_SIMD_INLINE f32x8 loadFloat16(const float16_t* p) {
#if defined KX_SIMD_AVX2 && defined __F16C__
    return {{_mm256_cvtph_ps(loadRegister<__m128i>(p))}};
#elif defined KX_SIMD_NEON
    const float16x8_t h = loadRegister<float16x8_t>(p);
    return {{vcvt_f32_f16(vget_low_f16(h)), vcvt_high_f32_f16(h)}};
#else
    float v[8];
    for (int i = 0; i < 8; i++) v[i] = p[i];
    return load<f32x8>(v);
#endif
}
KX_SIMD_INLINE void storeFloat16(float16_t* p, f32x8 v) {
#if defined KX_SIMD_AVX2 && defined __F16C__
    _mm_storeu_si128((__m128i*)p, _mm256_cvtps_ph(v.part[0], _MM_FROUND_TO_NEAREST_INT));
#elif defined KX_SIMD_NEON
    const float16x8_t h = vcvt_high_f16_f32(vcvt_f16_f32(v.part[0]), v.part[1]);
    std::memcpy((void*)p, &h, sizeof h);
#else
    for (int i = 0; i < 8; i++) p[i] = float16_t(v[i]);
#endif
}

// ---- Order of lanes ----

// Byte i becomes byte index[i] of the same 16 bytes; an index from 128 gives 0. Others above 15 are not allowed.
KX_SIMD_INLINE u8x32 shuffleBytes(u8x32 v, u8x32 index) {
    return each<u8x32>(
        [](auto x, auto i) {
#if defined KX_SIMD_AVX2
            return (Register<uint8_t>)_mm256_shuffle_epi8((__m256i)x, (__m256i)i);
#elif defined KX_SIMD_NEON
            return (Register<uint8_t>)vqtbl1q_u8(x, i);
#else
            uint8_t r[16];  // GCC 14 takes a register that is filled lane by lane for uninitialised
            for (int k = 0; k < 16; k++) r[k] = i[k] < 16 ? x[i[k]] : 0;
            return loadRegister<Register<uint8_t>>(r);
#endif
        },
        v, index);
}

// a0 b0 a1 b1 ... of the first or the second half of every 16 bytes.
template <int Half, class T, int... I>
KX_SIMD_INLINE Vec<T> zip(Vec<T> a, Vec<T> b, std::integer_sequence<int, I...>) {
    constexpr int n = 16 / sizeof(T), ofB = Vec<T>::partLanes;
    const auto f = [](auto x, auto y) {
        return __builtin_shufflevector(x, y, (I / n * n + Half * n / 2 + I % n / 2 + I % 2 * ofB)...);
    };
    return each<Vec<T>>(f, a, b);
}
template <class T>
KX_SIMD_INLINE Vec<T> zipLow(Vec<T> a, Vec<T> b) {
    return zip<0>(a, b, std::make_integer_sequence<int, Vec<T>::partLanes>());
}
template <class T>
KX_SIMD_INLINE Vec<T> zipHigh(Vec<T> a, Vec<T> b) {
    return zip<1>(a, b, std::make_integer_sequence<int, Vec<T>::partLanes>());
}

// The first or the second half of a, then that of b.
template <class T>
KX_SIMD_INLINE Vec<T> lowHalves(Vec<T> a, Vec<T> b) {
#ifdef KX_SIMD_AVX2
    return {{(Register<T>)_mm256_permute2x128_si256((__m256i)a.part[0], (__m256i)b.part[0], 0x20)}};
#else
    return {{a.part[0], b.part[0]}};
#endif
}
template <class T>
KX_SIMD_INLINE Vec<T> highHalves(Vec<T> a, Vec<T> b) {
#ifdef KX_SIMD_AVX2
    return {{(Register<T>)_mm256_permute2x128_si256((__m256i)a.part[0], (__m256i)b.part[0], 0x31)}};
#else
    return {{a.part[1], b.part[1]}};
#endif
}

// As `narrow`, in every 16 bytes for themselves: lanes that were zipped with zeros, once or twice, come back in order.
template <class V, class S>
KX_SIMD_INLINE V narrowHalves(Vec<S> a, Vec<S> b) {
    static_assert(std::is_signed_v<S>);
#ifdef KX_SIMD_AVX2
    using T = typename V::Lane;
    const __m256i x = (__m256i)a.part[0], y = (__m256i)b.part[0];
    if constexpr (std::is_same_v<T, uint8_t>) return V{{(Register<T>)_mm256_packus_epi16(x, y)}};
    if constexpr (std::is_same_v<T, int8_t>) return V{{(Register<T>)_mm256_packs_epi16(x, y)}};
    if constexpr (std::is_same_v<T, uint16_t>) return V{{(Register<T>)_mm256_packus_epi32(x, y)}};
    if constexpr (std::is_same_v<T, int16_t>) return V{{(Register<T>)_mm256_packs_epi32(x, y)}};
#else
    return narrow<V>(lowHalves(a, b), highHalves(a, b));
#endif
}
template <class V>
KX_SIMD_INLINE V narrowHalves(s32x8 a, s32x8 b, s32x8 c, s32x8 d) {
    return narrowHalves<V>(narrowHalves<s16x16>(a, b), narrowHalves<s16x16>(c, d));
}

// Lane i becomes lane i + N of v; the first lanes of `after` follow.
template <int N, class T>
KX_SIMD_INLINE Vec<T> shiftDown(Vec<T> v, Vec<T> after = {}) {
    static_assert(0 <= N && N <= Vec<T>::lanes);
    constexpr int bytes = N * sizeof(T), n = bytes % 16;
#ifdef KX_SIMD_AVX2
    const __m256i low = (__m256i)v.part[0], high = (__m256i)after.part[0];
    const __m256i middle = _mm256_permute2x128_si256(low, high, 0x21);
    if constexpr (bytes < 16) return {{(Register<T>)_mm256_alignr_epi8(middle, low, n)}};
    if constexpr (bytes < 32) return {{(Register<T>)_mm256_alignr_epi8(high, middle, n)}};
    return after;
#else
    const Register<T> in[5] = {v.part[0], v.part[1], after.part[0], after.part[1], {}};
    const auto join = [](auto x, auto y) {
        if constexpr (n == 0) return x;
#ifdef KX_SIMD_NEON
        return (Register<T>)vextq_u8((uint8x16_t)x, (uint8x16_t)y, n);
#else
        return (Register<T>)(_mm_srli_si128((__m128i)x, n) | _mm_slli_si128((__m128i)y, 16 - n));
#endif
    };
    return {{join(in[bytes / 16], in[bytes / 16 + 1]), join(in[bytes / 16 + 1], in[bytes / 16 + 2])}};
#endif
}

// Lane i becomes lane i - N of v; the last lanes of `before` come first.
template <int N, class T>
KX_SIMD_INLINE Vec<T> shiftUp(Vec<T> v, Vec<T> before = {}) {
    return shiftDown<Vec<T>::lanes - N>(before, v);
}

// The second half, then the first.
template <class T>
KX_SIMD_INLINE Vec<T> swapHalves(Vec<T> v) {
    return shiftDown<Vec<T>::lanes / 2>(v, v);
}

// In each half of the vectors: lane 0 of all of them, lane 1 of all, and so on. As many vectors as a half has lanes are
// transposed by this.
template <class T, size_t n>
KX_SIMD_INLINE void interleaveHalves(Vec<T> (&v)[n]) {
    static_assert(std::has_single_bit(n));
    unrolled<std::bit_width(n) - 1>([&](auto) {
        Vec<T> zipped[n];
        unrolled<n / 2>([&](auto k) {
            zipped[2 * k] = zipLow(v[k], v[k + n / 2]);
            zipped[2 * k + 1] = zipHigh(v[k], v[k + n / 2]);
        });
        unrolled<n>([&](auto k) { v[k] = zipped[k]; });
    });
}

// Lane i of vector k changes places with lane k of vector i.
template <class T, size_t n>
KX_SIMD_INLINE void transpose(Vec<T> (&v)[n]) {
    static_assert(n == Vec<T>::lanes);
    Vec<T> low[n / 2], high[n / 2];
    unrolled<n / 2>([&](auto k) {
        low[k] = lowHalves(v[k], v[k + n / 2]);
        high[k] = highHalves(v[k], v[k + n / 2]);
    });
    interleaveHalves(low);
    interleaveHalves(high);
    unrolled<n / 2>([&](auto k) {
        v[k] = low[k];
        v[k + n / 2] = high[k];
    });
}

// The number of bits set in every byte.
KX_SIMD_INLINE u8x32 countBits(u8x32 v) {
#ifdef KX_SIMD_NEON
    return each<u8x32>([](auto x) { return vcntq_u8(x); }, v);
#else
    constexpr uint8_t ofHalfByte[16] = {0, 1, 1, 2, 1, 2, 2, 3, 1, 2, 2, 3, 2, 3, 3, 4};
    const u8x32 table = loadHalves<u8x32>(ofHalfByte, ofHalfByte), low = splat<u8x32>(15);
    return shuffleBytes(table, v & low) + shuffleBytes(table, as<u8x32>(as<u16x16>(v) >> 4) & low);
#endif
}

// Lane i becomes lane index[i] of all eight; the low 3 bits of an index count.
KX_SIMD_INLINE f32x8 permute(f32x8 v, u32x8 index) {
#if defined KX_SIMD_AVX2
    return {{_mm256_permutevar8x32_ps(v.part[0], (__m256i)index.part[0])}};
#elif defined KX_SIMD_NEON
    const uint8x16x2_t bytes = {(uint8x16_t)v.part[0], (uint8x16_t)v.part[1]};
    return each<f32x8>(
        [&](auto i) { return (Register<float>)vqtbl2q_u8(bytes, (uint8x16_t)((i & 7) * 0x04040404 + 0x03020100)); },
        index);
#else
    float lanes[8];
    store(lanes, v);
    return each<f32x8>(
        [&](auto i) {
            return Register<float>{lanes[i[0] & 7], lanes[i[1] & 7], lanes[i[2] & 7], lanes[i[3] & 7]};
        },
        index);
#endif
}

// table[i] for every byte i: 256 bytes held in registers.
class ByteTable {
public:
    ByteTable() = default;
    explicit ByteTable(const uint8_t* table) {
#if defined KX_SIMD_AVX2
        // A shuffle looks up 16 bytes and skips indices from 128. As the index goes down in steps of 16, every step
        // adds the difference to the 16 bytes before, until the index is below 0.
        for (int k = 0; k < 16; k++) rows[k] = loadHalves<u8x32>(table + 16 * k, table + 16 * k);
        for (int k = 15; k > 0; k--)
            if (k != 8) rows[k] ^= rows[k - 1];
#elif defined KX_SIMD_NEON
        for (int k = 0; k < 4; k++) rows[k] = vld1q_u8_x4(table + 64 * k);
#else
        std::memcpy(rows, table, 256);
#endif
    }

    KX_SIMD_INLINE u8x32 operator[](u8x32 index) const {
#if defined KX_SIMD_AVX2
        u8x32 rest = index & splat<u8x32>(127), low = {}, high = {};
        for (int k = 0; k < 8; k++) {
            low ^= shuffleBytes(rows[k], rest);
            high ^= shuffleBytes(rows[k + 8], rest);
            rest = rest - splat<u8x32>(16);
        }
        return select(as<s8x32>(index) < s8x32{}, high, low);
#else
        return each<u8x32>(
            [this](auto i) {
#ifdef KX_SIMD_NEON
                uint8x16_t r = vqtbl4q_u8(rows[0], i);
                for (int k = 1; k < 4; k++) r = vqtbx4q_u8(r, rows[k], i - (uint8_t)(64 * k));
                return (Register<uint8_t>)r;
#else
                for (int k = 0; k < 16; k++) i[k] = rows[i[k]];
                return i;
#endif
            },
            index);
#endif
    }

private:
#if defined KX_SIMD_AVX2
    u8x32 rows[16];
#elif defined KX_SIMD_NEON
    uint8x16x4_t rows[4];
#else
    uint8_t rows[256];
#endif
};

// ---- Sums ----

// The sum of |a - b| over every 8 bytes. With b = 0 the sums of the bytes themselves.
KX_SIMD_INLINE u64x4 sumAbsDiff(u8x32 a, u8x32 b) {
    return each<u64x4>(
        [](auto x, auto y) {
#if defined KX_SIMD_AVX2
            return (Register<uint64_t>)_mm256_sad_epu8((__m256i)x, (__m256i)y);
#elif defined KX_SIMD_NEON
            return (Register<uint64_t>)vpaddlq_u32(vpaddlq_u16(vpaddlq_u8(vabdq_u8(x, y))));
#else
            return (Register<uint64_t>)_mm_sad_epu8((__m128i)x, (__m128i)y);
#endif
        },
        a, b);
}

// a[2i] * b[2i] + a[2i + 1] * b[2i + 1]. Wraps for four times -32768.
KX_SIMD_INLINE s32x8 mulAddPairs(s16x16 a, s16x16 b) {
    return each<s32x8>(
        [](auto x, auto y) {
#if defined KX_SIMD_AVX2
            return (Register<int>)_mm256_madd_epi16((__m256i)x, (__m256i)y);
#elif defined KX_SIMD_NEON
            const int32x4_t lo = vmull_s16(vget_low_s16(x), vget_low_s16(y)), hi = vmull_high_s16(x, y);
            return (Register<int>)vpaddq_s32(lo, hi);
#else
            return (Register<int>)_mm_madd_epi16((__m128i)x, (__m128i)y);
#endif
        },
        a, b);
}

// The same for neighbouring bytes. A sum must fit its lane. Factors may be negative only where this is an instruction,
// which addsNeighbours tells.
KX_SIMD_INLINE s16x16 mulAddPairs(u8x32 a, s8x32 b) {
#if defined KX_SIMD_AVX2
    return {{(Register<int16_t>)_mm256_maddubs_epi16((__m256i)a.part[0], (__m256i)b.part[0])}};
#elif defined KX_SIMD_NEON
    return each<s16x16>(
        [](auto x, auto _y) {
            const auto y = (uint8x16_t)_y;
            return (Register<int16_t>)vpaddq_u16(vmull_u8(vget_low_u8(x), vget_low_u8(y)), vmull_high_u8(x, y));
        },
        a, b);
#else
    const s16x16 even = as<s16x16>(as<u16x16>(a) & splat<u16x16>(255)), odd = as<s16x16>(as<u16x16>(a) >> 8);
    const s16x16 factors = as<s16x16>(b);
    return addSaturated(even * (factors << 8 >> 8), odd * (factors >> 8));
#endif
}

// The sums of neighbouring lanes: of a, then of b.
KX_SIMD_INLINE s32x8 addPairs(s32x8 a, s32x8 b) {
#ifdef KX_SIMD_AVX2
    const __m256i sums = _mm256_hadd_epi32((__m256i)a.part[0], (__m256i)b.part[0]);
    return {{(Register<int>)_mm256_permute4x64_epi64(sums, 0xD8)}};
#else
    const auto join = [](auto x, auto y) {
        return __builtin_shufflevector(x, y, 0, 2, 4, 6) + __builtin_shufflevector(x, y, 1, 3, 5, 7);
    };
    return {{join(a.part[0], a.part[1]), join(b.part[0], b.part[1])}};
#endif
}

// `sums` and those of neighbouring bytes.
KX_SIMD_INLINE u16x16 addPairs(u16x16 sums, u8x32 v) {
#ifdef KX_SIMD_NEON
    return each<u16x16>([](auto x, auto y) { return vpadalq_u8(x, y); }, sums, v);
#else
    return sums + as<u16x16>(mulAddPairs(v, splat<s8x32>(1)));
#endif
}

// Whether mulAddPairs is faster than addProducts on lanes of different vectors.
#ifdef KX_SIMD_NEON
constexpr bool addsNeighbours = false;
#else
constexpr bool addsNeighbours = true;
#endif

// Adds a * factors[0] + b * factors[1] to the sums: `low` takes the first half of every 16 bytes, `high` the second.
// The factors are a pair that repeats. First pairUp() brings a and b into the order that the processor wants, in which
// they may be kept.
template <class T>
KX_SIMD_INLINE void pairUp([[maybe_unused]] Vec<T>& a, [[maybe_unused]] Vec<T>& b) {
#ifndef KX_SIMD_NEON  // which multiplies and adds lanes of different vectors
    const Vec<T> low = zipLow(a, b);
    b = zipHigh(a, b);
    a = low;
#endif
}
KX_SIMD_INLINE void addProducts(s32x8& low, s32x8& high, s16x16 a, s16x16 b, s16x16 factors) {
#ifdef KX_SIMD_NEON
    const int16x8_t f = factors.part[0];
    for (int k = 0; k < kParts; k++) {
        const int16x8_t x = a.part[k], y = b.part[k];
        low.part[k] = vmlal_laneq_s16(vmlal_laneq_s16(low.part[k], vget_low_s16(x), f, 0), vget_low_s16(y), f, 1);
        high.part[k] = vmlal_high_laneq_s16(vmlal_high_laneq_s16(high.part[k], x, f, 0), y, f, 1);
    }
#else
    low += mulAddPairs(a, factors);
    high += mulAddPairs(b, factors);
#endif
}
KX_SIMD_INLINE void addProducts(s16x16& low, s16x16& high, u8x32 a, u8x32 b, s8x32 factors) {
#ifdef KX_SIMD_NEON
    const auto f = (uint8x16_t)factors.part[0], first = vdupq_laneq_u8(f, 0), second = vdupq_laneq_u8(f, 1);
    for (int k = 0; k < kParts; k++) {
        const uint8x16_t x = a.part[k], y = b.part[k];
        const uint16x8_t l = vmlal_u8((uint16x8_t)low.part[k], vget_low_u8(x), vget_low_u8(first));
        const uint16x8_t h = vmlal_high_u8((uint16x8_t)high.part[k], x, first);
        low.part[k] = (int16x8_t)vmlal_u8(l, vget_low_u8(y), vget_low_u8(second));
        high.part[k] = (int16x8_t)vmlal_high_u8(h, y, second);
    }
#else
    low += mulAddPairs(a, factors);
    high += mulAddPairs(b, factors);
#endif
}

// The same without b: v in its own order, and a factor that comes with zeros.
KX_SIMD_INLINE void addProducts(s16x16& low, s16x16& high, u8x32 v, s8x32 factor) {
#ifdef KX_SIMD_NEON
    const uint8x16_t f = vdupq_laneq_u8((uint8x16_t)factor.part[0], 0);
    for (int k = 0; k < kParts; k++) {
        low.part[k] = (int16x8_t)vmlal_u8((uint16x8_t)low.part[k], vget_low_u8(v.part[k]), vget_low_u8(f));
        high.part[k] = (int16x8_t)vmlal_high_u8((uint16x8_t)high.part[k], v.part[k], f);
    }
#else
    addProducts(low, high, zipLow(v, u8x32{}), zipHigh(v, u8x32{}), factor);
#endif
}

// The same with a factor for every lane: a * c + b * d, where c and d have been paired too.
KX_SIMD_INLINE void addProducts(s32x8& low, s32x8& high, s16x16 a, s16x16 b, s16x16 c, s16x16 d) {
#ifdef KX_SIMD_NEON
    const auto add = [&](s16x16 x, s16x16 y) {
        for (int k = 0; k < kParts; k++) {
            low.part[k] = vmlal_s16(low.part[k], vget_low_s16(x.part[k]), vget_low_s16(y.part[k]));
            high.part[k] = vmlal_high_s16(high.part[k], x.part[k], y.part[k]);
        }
    };
    add(a, c);
    add(b, d);
#else
    low += mulAddPairs(a, c);
    high += mulAddPairs(b, d);
#endif
}

// Adds the products of all bytes to the sums, wherever they end up.
template <class T>
KX_SIMD_INLINE void addAllProducts(s32x8& sums, Vec<T> a, Vec<T> b) {
    static_assert(sizeof(T) == 1);
#ifdef KX_SIMD_NEON
    sums = each<s32x8>(
        [](auto sum, auto x, auto y) {
            if constexpr (std::is_signed_v<T>)
                return vpadalq_s16(vpadalq_s16(sum, vmull_s8(vget_low_s8(x), vget_low_s8(y))), vmull_high_s8(x, y));
            else
                return (int32x4_t)vpadalq_u16(vpadalq_u16((uint32x4_t)sum, vmull_u8(vget_low_u8(x), vget_low_u8(y))),
                                              vmull_high_u8(x, y));
        },
        sums, a, b);
#else
    using Pair = Vec<Wider<T>>;
    const auto even = [](Vec<T> v) KX_INLINED {
        if constexpr (std::is_signed_v<T>) return as<s16x16>(v) << 8 >> 8;
        return as<s16x16>(as<Pair>(v) & splat<Pair>(255));
    };
    const auto odd = [](Vec<T> v) KX_INLINED { return as<s16x16>(as<Pair>(v) >> 8); };
    const s16x16 evens = even(a), odds = odd(a);
    sums += mulAddPairs(evens, even(b)) + mulAddPairs(odds, odd(b));
#endif
}

// a >> 16, then b >> 16, in every 16 bytes for themselves.
KX_SIMD_INLINE s16x16 upperHalves(s32x8 a, s32x8 b) {
#ifdef KX_SIMD_NEON
    return each<s16x16>([](auto x, auto y) { return (Register<int16_t>)vuzp2q_s16((int16x8_t)x, (int16x8_t)y); }, a, b);
#else
    return narrowHalves<s16x16>(a >> 16, b >> 16);
#endif
}

}  // namespace kx::simd
