// Counting bits, and cells of 2 or 4 bits that are not 0.
#include <bit>

#include "core/src/statistics/byte_distance.hpp"
#include "kestrix2/core/hal/norm.hpp"

namespace kx {

namespace {

// Without `b` the bytes are compared with zeros, which counts the cells of `a` that aren't 0. A
// cell size other than 1, 2 or 4 gives -1, which no count can be mistaken for.
int count(const uchar* a, const uchar* b, int n, int cellSize) {
    // A negative length counts as empty. Converted as it is, it would become a huge size.
    const size_t size = std::max(n, 0);
    switch (cellSize) {
        case 1:
            return static_cast<int>(differentCells<1>(a, b, size));
        case 2:
            return static_cast<int>(differentCells<2>(a, b, size));
        case 4:
            return static_cast<int>(differentCells<4>(a, b, size));
        default:
            return -1;
    }
}

}  // namespace

namespace hal {

// The table is filled at compile time, so initializers of other static objects can already read
// it.
constinit const std::array<uchar, 256> popCountTable = [] {
    std::array<uchar, 256> table{};
    for (unsigned v = 0; v < 256; v++) table[v] = static_cast<uchar>(std::popcount(v));
    return table;
}();

int normHamming(const uchar* a, int n) { return count(a, nullptr, n, 1); }
int normHamming(const uchar* a, const uchar* b, int n) { return count(a, b, n, 1); }
int normHamming(const uchar* a, int n, int cellSize) { return count(a, nullptr, n, cellSize); }
int normHamming(const uchar* a, const uchar* b, int n, int cellSize) { return count(a, b, n, cellSize); }

namespace cpu_baseline {
int normHamming(const uchar* a, int n) { return count(a, nullptr, n, 1); }
int normHamming(const uchar* a, const uchar* b, int n) { return count(a, b, n, 1); }
}  // namespace cpu_baseline

}  // namespace hal

int Hamming::operator()(const uchar* a, const uchar* b, int size) const { return hal::normHamming(a, b, size); }

}  // namespace kx
