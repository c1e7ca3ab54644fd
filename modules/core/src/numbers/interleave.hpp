// Pixels of up to 4 interleaved channels to one vector a channel, and back, for channels of 1, 2 or 4 bytes; also of 6
// or 8 channels of 1 or 2 bytes.
//
// The 32 * CN bytes are taken as blocks of 16: block k is the first half of vector k, block CN + k its second half.
// Every half then holds the same pattern of channels, and no byte has to change halves.
#pragma once

#include <algorithm>
#include <array>

#include "core/src/numbers/simd.hpp"

namespace kx::simd {

namespace detail {

using ByteTable = std::array<uint8_t, 32>;

// An index for shuffleBytes: element i of every 16 bytes comes from element from(i).
template <int Size, class From>
constexpr ByteTable elementOrder(From from) {
    ByteTable table{};
    for (int b = 0; b < 32; b++) table[b] = (uint8_t)(from(b % 16 / Size) * Size + b % Size);
    return table;
}

// The elements of 16 bytes as the transposed matrix: `rows` rows from `rows` columns.
template <int Size>
constexpr ByteTable transposedOrder(int rows) {
    const int cols = 16 / Size / rows;
    return elementOrder<Size>([=](int i) { return i % cols * rows + i / cols; });
}

// Element i comes from v[(start + i * step) mod 3], step being 1 or -1.
template <int Size>
KX_SIMD_INLINE u8x32 pickThirds(const u8x32 (&v)[3], int start, int step) {
    static constexpr auto masks = [] {
        std::array<ByteTable, 3> m{};
        for (int b = 0; b < 32; b++) m[b % 16 / Size % 3][b] = 255;
        return m;
    }();
    const auto from = [=](int k) { return load<s8x32>(&masks[((k - start) * step % 3 + 3) % 3]); };
    return select(from(1), v[1], select(from(2), v[2], v[0]));
}

// Regards every half as CN groups of bytes: group i of v[k] changes places with group k of v[i].
template <int CN>
KX_SIMD_INLINE void transposeGroups(u8x32 (&v)[CN]) {
    using Group = std::conditional_t<CN == 2, u64x4, u32x8>;
    Group groups[CN];
    unrolled<CN>([&](auto k) { groups[k] = as<Group>(v[k]); });
    interleaveHalves(groups);
    unrolled<CN>([&](auto k) { v[k] = as<u8x32>(groups[k]); });
}

}  // namespace detail

// Whether a single instruction brings 2 to 4 channels apart or together.
#ifdef KX_SIMD_NEON
constexpr bool kInterleaves = true;
#else
constexpr bool kInterleaves = false;
#endif

template <class T, int CN>
KX_SIMD_INLINE std::enable_if_t<(CN <= 4)> loadChannels(const T* p, Vec<T> (&out)[CN]) {
#ifdef KX_SIMD_NEON
    loadApart(p, out);
#else
    constexpr int size = sizeof(T), n = 16 / size;
    u8x32 v[CN];
    for (int k = 0; k < CN; k++) v[k] = loadHalves<u8x32>(p + k * n, p + (CN + k) * n);
    if constexpr (CN == 3) {
        static constexpr std::array<detail::ByteTable, 3> order = {
            detail::elementOrder<size>([](int i) { return 3 * i % n; }),
            detail::elementOrder<size>([](int i) { return (3 * i + 1) % n; }),
            detail::elementOrder<size>([](int i) { return (3 * i + 2) % n; })};
        for (int c = 0; c < 3; c++)
            out[c] = as<Vec<T>>(
                shuffleBytes(detail::pickThirds<size>(v, c * n, n % 3 == 1 ? -1 : 1), load<u8x32>(&order[c])));
    } else {
        static constexpr detail::ByteTable order = detail::transposedOrder<size>(CN);
        for (int k = 0; k < CN; k++) v[k] = shuffleBytes(v[k], load<u8x32>(&order));
        detail::transposeGroups(v);
        for (int c = 0; c < CN; c++) out[c] = as<Vec<T>>(v[c]);
    }
#endif
}

// With a mask, an array of pixels too, only its 1 bits are stored.
template <class T, int CN>
KX_SIMD_INLINE std::enable_if_t<(CN <= 4)> storeChannels(T* p, const Vec<T> (&in)[CN], const T* mask = nullptr) {
#ifdef KX_SIMD_NEON
    if (!mask) return storeTogether(p, in);
    Vec<T> chosen[CN], all[CN];
    loadApart(mask, chosen);
    loadApart(p, all);
    for (int c = 0; c < CN; c++) all[c] = as<Vec<T>>(select(as<s8x32>(chosen[c]), as<u8x32>(in[c]), as<u8x32>(all[c])));
    storeTogether(p, all);
#else
    constexpr int size = sizeof(T), n = 16 / size;
    u8x32 v[CN];
    for (int c = 0; c < CN; c++) v[c] = as<u8x32>(in[c]);
    if constexpr (CN == 3) {
        // 3 has an inverse modulo n, a power of two: element j of channel c is pixel (j - c) / 3
        constexpr int third = n == 16 ? 11 : 3;
        static constexpr std::array<detail::ByteTable, 3> order = {
            detail::elementOrder<size>([](int j) { return j * third % n; }),
            detail::elementOrder<size>([](int j) { return (j + n - 1) * third % n; }),
            detail::elementOrder<size>([](int j) { return (j + n - 2) * third % n; })};
        u8x32 s[3];
        for (int c = 0; c < 3; c++) s[c] = shuffleBytes(v[c], load<u8x32>(&order[c]));
        for (int k = 0; k < 3; k++) v[k] = detail::pickThirds<size>(s, k * n, 1);
    } else {
        static constexpr detail::ByteTable order = detail::transposedOrder<size>(n / CN);
        detail::transposeGroups(v);
        for (int k = 0; k < CN; k++) v[k] = shuffleBytes(v[k], load<u8x32>(&order));
    }
    for (int k = 0; k < CN; k++) {
        const int low = k * n, high = (CN + k) * n;
        if (mask) {
            const u8x32 old = loadHalves<u8x32>(p + low, p + high);
            v[k] = select(loadHalves<s8x32>(mask + low, mask + high), v[k], old);
        }
        storeHalves(p + low, p + high, v[k]);
    }
#endif
}

// More channels are half as many of twice the size, each of which holds two.
template <class T, int CN>
KX_SIMD_INLINE std::enable_if_t<(CN > 4)> loadChannels(const T* p, Vec<T> (&out)[CN]) {
    constexpr int lanes = Vec<T>::lanes, half = lanes / 2;
    using Pair = Wider<T>;
    Pair pairs[CN / 2][lanes];
    for (int i = 0; i < lanes; i += half) {
        Vec<Pair> v[CN / 2];
        loadChannels(reinterpret_cast<const Pair*>(p + i * CN), v);
        for (int k = 0; k < CN / 2; k++) store(pairs[k] + i, v[k]);
    }
    for (int c = 0; c < CN; c += 2) {
        Vec<T> v[2];
        loadChannels(reinterpret_cast<const T*>(pairs[c / 2]), v);
        std::copy_n(v, 2, out + c);
    }
}
template <class T, int CN>
KX_SIMD_INLINE std::enable_if_t<(CN > 4)> storeChannels(T* p, const Vec<T> (&in)[CN], const T* mask = nullptr) {
    constexpr int lanes = Vec<T>::lanes, half = lanes / 2;
    using Pair = Wider<T>;
    Pair pairs[CN / 2][lanes];
    for (int c = 0; c < CN; c += 2) storeChannels(reinterpret_cast<T*>(pairs[c / 2]), {in[c], in[c + 1]});
    for (int i = 0; i < lanes; i += half) {
        Vec<Pair> v[CN / 2];  // loaded in the pieces in which they were stored, which is faster
        for (int k = 0; k < CN / 2; k++) v[k] = loadHalves<Vec<Pair>>(pairs[k] + i, pairs[k] + i + half / 2);
        storeChannels(reinterpret_cast<Pair*>(p + i * CN), v,
                      reinterpret_cast<const Pair*>(mask ? mask + i * CN : mask));
    }
}

// Value k of 8 rows to dst[8 * k] and on: a vector then works on a row in each lane.
inline void interleaveRows(const float* const (&row)[8], size_t len, float* dst) {
    const size_t whole = len - len % 4;
    for (size_t k = 0; k < whole; k += 4) {
        u8x32 v[4];
        for (int i = 0; i < 4; i++) v[i] = loadHalves<u8x32>(row[i] + k, row[i + 4] + k);
        detail::transposeGroups(v);
        for (int i = 0; i < 4; i++) store(dst + (k + i) * 8, v[i]);
    }
    for (size_t k = whole; k < len; k++)
        for (int i = 0; i < 8; i++) dst[k * 8 + i] = row[i][k];
}

// One channel is a plane already.
template <class T>
KX_SIMD_INLINE void loadChannels(const T* p, Vec<T> (&out)[1]) {
    out[0] = load<Vec<T>>(p);
}
template <class T>
KX_SIMD_INLINE void storeChannels(T* p, const Vec<T> (&in)[1]) {
    store(p, in[0]);
}

}  // namespace kx::simd
