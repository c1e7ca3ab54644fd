// Walking arrays of one shape together, in rows that all of them store without gaps.
//
// This is how most operations meet their elements. The walk hands the kernel
//
//     forRows        many rows and the steps between them; short ones it joins itself, by numbers/short_rows.hpp
//     forRuns        one run without gaps after the other
//     forJoinedRuns  the same, but the short runs of a narrow view together, copied to a buffer
//
// `forRunsOf` and `forJoinedRunsOf` are the last two for a list of arrays, if only the call tells how many there are.
//
// An array without elements is absent: its pointer is null. If the first one is, there is nothing to walk.
#pragma once

#include <algorithm>
#include <array>

#include "kestrix2/core/memory.hpp"
#include "kestrix2/core/proxies.hpp"

namespace kx {

// An array that a caller may leave out, absent if it has no elements: one that was emptied may still hold memory.
inline Mat takeOptional(InputArray _m) {
    Mat m = _m.getMat();
    if (m.empty()) m.release();
    return m;
}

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

// How many rows of narrow views have up to `most` elements together and room in a buffer. 1 for any other arrays. Views
// are narrow if they have less than 32 columns, or up to 400 bytes a row in all of them together.
constexpr size_t joinedBytes = 2048;
int rowsToJoin(const Mat** arrays, int n, size_t most);

// Copies rows of a view, from y on, to a buffer or back. Does nothing if there is no array.
enum class Way { ToBuffer, Back };
void moveRows(Way way, const Mat& m, int y, int rows, uchar* buffer);

// Calls f(n) for the rows of narrow views, `together` at a time. They come in buffers, which `data` then points to.
template <class F>
void joinRunsOf(const Mat** arrays, int n, int outputs, uchar** data, uchar* buffers, int together, F f) {
    for (int k = 0; k < n; k++) data[k] = arrays[k]->data ? buffers + k * joinedBytes : nullptr;
    const int width = arrays[0]->cols, height = arrays[0]->rows;
    for (int y = 0, rows; y < height; y += rows) {
        rows = std::min(together, height - y);
        for (int k = 0; k < n - outputs; k++) moveRows(Way::ToBuffer, *arrays[k], y, rows, data[k]);
        f(rows * width);
        for (int k = n - outputs; k < n; k++) moveRows(Way::Back, *arrays[k], y, rows, data[k]);
    }
}

// The narrow views of forJoinedRuns: apart, so that others don't pay for the buffers.
template <int outputs, int count, class F>
[[gnu::noinline]] void joinRuns(std::array<const Mat*, count>& arrays, int together, F& f) {
    alignas(32) uchar buffers[count * joinedBytes];
    std::array<uchar*, count> data;
    joinRunsOf(arrays.data(), count, outputs, data.data(), buffers, together,
               [&](int n) { f(data, n, arrays[0]->cols); });
}

// Calls f(pointers, n, length) likewise, for n elements in runs of `length`. The short runs of a narrow view come one
// after the other in a buffer, up to `joined` elements: as many as the kernel computes together as it would alone. It
// only reads the arrays, but for the last `outputs` ones, which it only writes.
template <int outputs = 0, class F, class... M>
void forJoinedRuns(size_t most, size_t joined, F f, const M&... arrays) {
    if (((arrays.data && !arrays.isContinuous()) || ...)) {
        std::array<const Mat*, sizeof...(M)> list = {&arrays...};
        const int together = rowsToJoin(list.data(), sizeof...(M), std::min(most, joined));
        if (together > 1) return joinRuns<outputs, sizeof...(M)>(list, together, f);
    }
    forRuns(
        most, [&](const auto& data, int n) { f(data, n, n); }, arrays...);
}

// Calls f(n) likewise for a list, as forRunsOf, with up to `most` elements whether they were joined or not.
template <class F>
void forJoinedRunsOf(const Mat** arrays, int n, int outputs, uchar** data, size_t most, F f) {
    const int together = rowsToJoin(arrays, n, most);
    if (together == 1) return forRunsOf(arrays, n, data, most, f);
    AutoBuffer<uchar> buffers(n * joinedBytes);
    joinRunsOf(arrays, n, outputs, data, buffers.data(), together, f);
}

}  // namespace kx
