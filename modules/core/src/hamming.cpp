// Counting bits, and cells of 2 or 4 bits that are not 0.
#include <bit>
#include <cstring>

#include "kestrix2/core/hal/norm.hpp"
#include "simd.hpp"

namespace kx {

namespace {

using namespace simd;

// One bit for each cell that is not 0.
template <int CellSize>
u8x32 cells(u8x32 v) {
    if constexpr (CellSize == 1) return v;
    u64x4 x = as<u64x4>(v);
    // Each shift ORs the higher bits of a cell into its lowest one. Bits also cross into
    // neighbouring cells, but the mask keeps only the lowest bit of each cell, which has gathered
    // bits of its own cell alone. With cells of 2 bits, 10000100 becomes 11000110 and, masked with
    // 0x55, 01000100: two cells that are not 0.
    x |= x >> 1;
    if constexpr (CellSize == 4) x |= x >> 2;
    return as<u8x32>(x) & splat<u8x32>(CellSize == 2 ? 0x55 : 0x11);
}

// Without a second buffer the first one is counted.
template <int CellSize>
int countCells(const uchar* a, const uchar* b, int n) {
    u64x4 total = {};
    // The sum of differences from zero adds up the counts of the bytes in 64-bit lanes, so that a
    // long row can't overflow a byte.
    const auto add = [&](u8x32 v) { total += sumAbsDiff(countBits(cells<CellSize>(v)), u8x32{}); };
    const auto padded = [&](const uchar* p, int bytes) {
        // The tail goes through a zeroed block, so nothing is read past n. The padding counts
        // nothing, alone or after the XOR of two tails.
        uchar last[32] = {};
        std::memcpy(last, p, bytes);
        return load<u8x32>(last);
    };
    int i = 0;
    if (b)
        for (; i <= n - 32; i += 32) add(load<u8x32>(a + i) ^ load<u8x32>(b + i));
    else
        for (; i <= n - 32; i += 32) add(load<u8x32>(a + i));
    if (i < n) add(b ? padded(a + i, n - i) ^ padded(b + i, n - i) : padded(a + i, n - i));
    return static_cast<int>(total[0] + total[1] + total[2] + total[3]);
}

int countCells(const uchar* a, const uchar* b, int n, int cellSize) {
    switch (cellSize) {
        case 1:
            return countCells<1>(a, b, n);
        case 2:
            return countCells<2>(a, b, n);
        case 4:
            return countCells<4>(a, b, n);
        // Any other cell size gives -1 instead of a count, and hal::normHamming hands it on to its
        // caller.
        default:
            return -1;
    }
}

}  // namespace

namespace hal {

constinit const std::array<uchar, 256> popCountTable = [] {
    std::array<uchar, 256> table{};
    for (unsigned v = 0; v < 256; v++) table[v] = static_cast<uchar>(std::popcount(v));
    return table;
}();

int normHamming(const uchar* a, int n) { return countCells<1>(a, nullptr, n); }
int normHamming(const uchar* a, const uchar* b, int n) { return countCells<1>(a, b, n); }
int normHamming(const uchar* a, int n, int cellSize) { return countCells(a, nullptr, n, cellSize); }
int normHamming(const uchar* a, const uchar* b, int n, int cellSize) { return countCells(a, b, n, cellSize); }

namespace cpu_baseline {
int normHamming(const uchar* a, int n) { return countCells<1>(a, nullptr, n); }
int normHamming(const uchar* a, const uchar* b, int n) { return countCells<1>(a, b, n); }
}  // namespace cpu_baseline

}  // namespace hal

int Hamming::operator()(const uchar* a, const uchar* b, int size) const { return hal::normHamming(a, b, size); }

}  // namespace kx
