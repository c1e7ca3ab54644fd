// How often each of the 256 values of a byte occurs.
#pragma once

#include <array>

#include "core/src/arrays/rows.hpp"

namespace kx {

using ByteHistogram = std::array<int64, 256>;

// Neighbours are often equal: they count in different tables, so that they don't wait for each other.
class ByteCounter {
public:
    void add(const uchar* p, int n) {
        int x = 0;
        for (; x <= n - 16; x += 16) {
            uint64_t words[2];
            std::memcpy(words, p + x, 16);
            for (int i = 0; i < 16; i++) tables[i % 4][words[i / 8] >> i % 8 * 8 & 255]++;
        }
        for (; x < n; x++) tables[0][p[x]]++;
    }
    ByteHistogram counts() const {
        ByteHistogram sum;
        for (int v = 0; v < 256; v++) sum[v] = tables[0][v] + tables[1][v] + tables[2][v] + tables[3][v];
        return sum;
    }

private:
    int64 tables[4][256] = {};
};

// Of all bytes of an array of 8U.
inline ByteHistogram countBytes(const Mat& m) {
    ByteCounter counter;
    forRuns(
        1 << 30, [&](const auto& p, int n) { counter.add(p[0], n * m.channels()); }, m);
    return counter.counts();
}

}  // namespace kx
