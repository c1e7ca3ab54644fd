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
        add(p, n, [](int) { return 1; });
    }
    void add(const uchar* p, const uchar* mask, int n) {
        add(p, n, [=](int x) { return mask[x] != 0; });
    }
    ByteHistogram counts() const {
        ByteHistogram sum;
        for (int v = 0; v < 256; v++) sum[v] = tables[0][v] + tables[1][v] + tables[2][v] + tables[3][v];
        return sum;
    }

private:
    template <class F>
    void add(const uchar* p, int n, F times) {
        int x = 0;
        for (; x <= n - 16; x += 16) {
            uint64_t words[2];
            std::memcpy(words, p + x, 16);
            for (int i = 0; i < 16; i++) tables[i % 4][words[i / 8] >> i % 8 * 8 & 255] += times(x + i);
        }
        for (; x < n; x++) tables[0][p[x]] += times(x);
    }

    int64 tables[4][256] = {};
};

// Of all bytes of an array of 8U, or of the pixels of one channel that a mask lets in.
inline ByteHistogram countBytes(const Mat& m, const Mat& mask = Mat()) {
    ByteCounter counter;
    const auto add = [&](const auto& p, int n, int) {
        p[1] ? counter.add(p[0], p[1], n) : counter.add(p[0], n * m.channels());
    };
    forJoinedRuns(1 << 30, 1 << 30, add, m, mask);
    return counter.counts();
}

}  // namespace kx
