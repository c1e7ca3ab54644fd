// How far apart two buffers of bytes are, or how far from 0 one is: exact totals.
#pragma once

#include <algorithm>

#include "core/src/numbers/simd.hpp"
#include "core/src/statistics/ordered_sum.hpp"
#include "kestrix2/core/defs.h"

namespace kx {

// Calls f(x, y) for every 32 bytes of a and b. Those behind the end are zeros; all of b are if it is null.
template <class F>
inline void forByteVectors(const uchar* a, const uchar* b, size_t n, F f) {
    using namespace simd;
    size_t i = 0;
    if (b)
        for (; i + 32 <= n; i += 32) f(load<u8x32>(a + i), load<u8x32>(b + i));
    else
#pragma GCC unroll 4  // a loop as short as some of these takes twice the time at a bad address
        for (; i + 32 <= n; i += 32) f(load<u8x32>(a + i), u8x32{});
    // The rest word by word: bytes that are copied to a buffer and read back at once as a vector arrive late.
    const auto restBy = [&](auto wordOf) {
        f(as<u8x32>(u64x4{{{wordOf(a)}}}), b ? as<u8x32>(u64x4{{{wordOf(b)}}}) : u8x32{});
    };
    for (; i + 8 <= n; i += 8) restBy([&](const uchar* p) { return loadRegister<uint64_t>(p + i); });
    if (i == n) return;
    if (n >= 8)
        restBy([&](const uchar* p) { return loadRegister<uint64_t>(p + n - 8) >> (i + 8 - n) * 8; });
    else
        restBy([&](const uchar* p) {
            uint64_t word = 0;
            for (size_t k = n; k-- > 0;) word = word << 8 | p[k];
            return word;
        });
}

inline uint64 sumOfLanes(simd::u64x4 v) { return v[0] + v[1] + v[2] + v[3]; }

// The sum of |a - b| or (a - b)^2.
template <Term term>
inline uint64 byteDistance(const uchar* a, const uchar* b, size_t n) {
    using namespace simd;
    u64x4 total = {};
    if constexpr (term == Term::Magnitude) {
        forByteVectors(a, b, n, [&](u8x32 x, u8x32 y) { total += sumAbsDiff(x, y); });
    } else {
        constexpr size_t most = 1 << 18;  // before a lane is full
        for (size_t done = 0; done < n; done += most) {
            s32x8 squares = {};
            forByteVectors(a + done, b ? b + done : b, std::min(n - done, most), [&](u8x32 x, u8x32 y) {
                const u8x32 d = simd::max(x, y) - simd::min(x, y);
                addAllProducts(squares, d, d);
            });
            const u64x4 pairs = as<u64x4>(squares);
            total += (pairs & splat<u64x4>(UINT32_MAX)) + (pairs >> 32);
        }
    }
    return sumOfLanes(total);
}

// The number of cells, of 1, 2 or 4 bits, in which a and b differ.
template <int CellSize>
inline uint64 differentCells(const uchar* a, const uchar* b, size_t n) {
    using namespace simd;
    u64x4 total = {};
    forByteVectors(a, b, n, [&](u8x32 x, u8x32 y) {
        u64x4 bits = as<u64x4>(x ^ y);  // one for each cell
        if constexpr (CellSize >= 2) bits |= bits >> 1;
        if constexpr (CellSize == 4) bits |= bits >> 2;
        const u8x32 first = as<u8x32>(bits) & splat<u8x32>(255 / ((1 << CellSize) - 1));
        total += sumAbsDiff(countBits(first), u8x32{});
    });
    return sumOfLanes(total);
}

}  // namespace kx
