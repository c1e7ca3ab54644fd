// Walking arrays of one shape together, in rows that all of them store without gaps.
//
// This is how every operation meets its elements: `forRows` hands whole rows to a kernel that takes steps, `forRuns`
// one piece after the other to a kernel that doesn't. An array without elements is absent: its pointer is null. If the
// first one is, there is nothing to walk.
#pragma once

#include <algorithm>
#include <array>

#include "kestrix2/core/mat.hpp"

namespace kx {

// Rows of elements at the same place of N arrays.
template <int N>
struct Rows {
    uchar* data[N];
    size_t step[N];  // bytes from row to row
    int width;       // elements a row
    int height;
};

// The steps of a walk, planned once. There is a single one for up to two dimensions, and a single row if none of the
// arrays has a gap. The bytes of a row fit an int. Rows too long for that are cut, at a multiple of 64 elements so that
// no block of a kernel is.
class RowWalk {
public:
    RowWalk(const Mat** arrays, int n, uchar** data, size_t* step);
    bool next(int& width, int& height);  // false at the end

private:
    NAryMatIterator planes_;
    uchar** data_;
    size_t start_ = 0, most_ = 0;
    int height_ = 0;
};

// Calls f(Rows) for all elements of the arrays.
template <class F, class... M>
void forRows(F f, const M&... arrays) {
    const Mat* list[] = {&arrays...};
    Rows<sizeof...(M)> rows;
    for (RowWalk walk(list, sizeof...(M), rows.data, rows.step); walk.next(rows.width, rows.height);)
        f(static_cast<const Rows<sizeof...(M)>&>(rows));
}

// Calls f(n) for every run of n <= `most` elements, in order; an int can count the values. `data` has room for the
// pointers of all the arrays, which then point to the run.
template <class F>
void forRunsOf(const Mat** arrays, int n, uchar** data, size_t most, F f) {
    if (arrays[0]->empty()) return;
    most = std::min<size_t>(most, (1 << 30) / arrays[0]->channels());
    NAryMatIterator planes(arrays, data, n);
    for (size_t i = 0; i < planes.planeCount; i++, ++planes)
        for (size_t x = 0; x < planes.planeSize; x += most) {
            const size_t length = std::min(most, planes.planeSize - x);
            if (x > 0)
                for (int k = 0; k < n; k++)
                    if (data[k]) data[k] += most * arrays[k]->elemSize();
            f(static_cast<int>(length));
        }
}

// Calls f(pointers, n) likewise, the pointers in an array of their own.
template <class F, class... M>
void forRuns(size_t most, F f, const M&... arrays) {
    const Mat* list[] = {&arrays...};
    std::array<uchar*, sizeof...(M)> data;
    forRunsOf(list, sizeof...(M), data.data(), most, [&](int n) { f(data, n); });
}

// How many elements of `size` values or bytes make a block, a run that stays in the cache. Some results depend on where
// blocks begin, and so on this length.
constexpr size_t blockLength(size_t size) { return (1024 + size - 1) / size; }

}  // namespace kx
