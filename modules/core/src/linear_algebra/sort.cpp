// Sorting rows and columns.
//
// A value is sorted by its key: an unsigned number of the same size with the same order. Keys have no order of their
// own among equals, so the result is the same on every processor: -0 comes before 0, and NaNs stand behind all numbers.
// Places of equal values keep their order, so for them -0 is 0.
#include <algorithm>
#include <bit>
#include <cstring>
#include <functional>

#include "core/src/arrays/outputs.hpp"
#include "core/src/numbers/simd.hpp"
#include "core/src/numbers/tables.hpp"
#include "kestrix2/core/matrix_operations.hpp"
#include "kestrix2/core/memory.hpp"

namespace kx {

namespace {

template <class T>
using Key = std::make_unsigned_t<simd::MaskLane<T>>;
template <class T>
constexpr Key<T> topBit = Key<T>(1) << (8 * sizeof(T) - 1);

// Of negative floating-point numbers all bits are turned, as their magnitudes run the other way.
template <class T>
Key<T> keyOf(T v) {
    const auto bits = std::bit_cast<Key<T>>(v);
    if constexpr (std::is_unsigned_v<T>) return bits;
    return std::is_floating_point_v<T> && (bits & topBit<T>) ? ~bits : bits ^ topBit<T>;
}
template <class T>
T valueOf(Key<T> key) {
    if constexpr (std::is_unsigned_v<T>) return key;
    return std::bit_cast<T>(
        static_cast<Key<T>>(std::is_floating_point_v<T> && !(key & topBit<T>) ? ~key : key ^ topBit<T>));
}

// What is sorted: keys alone, or with the places that they come from, in which order equal ones stay. Both are one
// number where they fit.
template <class K>
struct Place {
    uint64_t both;

    Place() = default;
    Place(K key, int index) : both(uint64_t(key) << 32 | unsigned(index)) {}
    K key() const { return static_cast<K>(both >> 32); }
    int index() const { return static_cast<int>(both); }
    bool operator<(const Place& other) const { return both < other.both; }
};
template <>
struct Place<uint64_t> {
    uint64_t k;
    int i;

    uint64_t key() const { return k; }
    int index() const { return i; }
    bool operator<(const Place& other) const { return k != other.k ? k < other.k : i < other.i; }
};
template <class K>
K keyIn(K key) {
    return key;
}
template <class K>
K keyIn(const Place<K>& place) {
    return place.key();
}

// Byte by byte, the lowest first. The items end where they began; `spare` has room for as many.
template <class Item>
void sortByBytes(Item* items, Item* spare, int n) {
    constexpr int bytes = sizeof(keyIn(*items));
    uint32_t counts[bytes][256] = {};
    for (int i = 0; i < n; i++)
        for (int b = 0; b < bytes; b++) counts[b][keyIn(items[i]) >> 8 * b & 255]++;

    Item *from = items, *to = spare;
    for (int b = 0; b < bytes; b++) {
        uint32_t* const next = counts[b];
        if (next[keyIn(from[0]) >> 8 * b & 255] == static_cast<uint32_t>(n)) continue;  // all alike
        for (uint32_t v = 0, start = 0; v < 256; v++) start += std::exchange(next[v], start);
        for (int i = 0; i < n; i++) to[next[keyIn(from[i]) >> 8 * b & 255]++] = from[i];
        std::swap(from, to);
    }
    if (from != items) std::copy_n(from, n, items);
}

template <class Item>
void sortItems(Item* items, Item* spare, int n) {
    constexpr bool areKeys = std::is_integral_v<Item>;
    constexpr int fewForBytes = (areKeys ? 12 : 64) * sizeof(keyIn(*items));
    if constexpr (areKeys) {
        if (std::is_sorted(items, items + n)) return;
        if (std::is_sorted(items, items + n, std::greater())) return std::reverse(items, items + n);
    }
    if (n > fewForBytes) return sortByBytes(items, spare, n);
    std::sort(items, items + n);
}

// Of bytes it is enough to know how many there are of each. Runs of equal ones are written in whole vectors, of which
// the next run, or the spare room, takes back what is too much.
void sortItems(uint8_t* keys, uint8_t*, int n) {
    using simd::u8x32;
    if (n <= u8x32::lanes) return std::sort(keys, keys + n);  // sooner done than 256 runs
    int counts[4][256] = {}, i = 0;                           // neighbours count apart: they are often equal
    for (; i <= n - 8; i += 8) {
        uint64_t word;
        std::memcpy(&word, keys + i, 8);
        for (int k = 0; k < 8; k++) counts[k % 4][word >> 8 * k & 255]++;
    }
    for (; i < n; i++) counts[0][keys[i]]++;
    for (int v = 0; v < 256; v++) {
        const int count = counts[0][v] + counts[1][v] + counts[2][v] + counts[3][v];
        const u8x32 run = simd::splat<u8x32>(static_cast<uint8_t>(v));
        simd::store(keys, run);
        for (int k = u8x32::lanes; k < count; k += u8x32::lanes) simd::store(keys + k, run);
        keys += count;
    }
}

// Writes the values of every row in their order, or the places that they stand at.
template <class T, class Result>
void sortRows(const Mat& src, const Mat& dst, bool descending) {
    constexpr bool places = !std::is_same_v<T, Result>;
    using Item = std::conditional_t<places, Place<Key<T>>, Key<T>>;
    const int n = src.cols;
    AutoBuffer<Item, 4096 / sizeof(Item)> buffer(2 * size_t(n) + 32);
    Item* const items = buffer.data();
    for (int y = 0; y < src.rows; y++) {
        const T* const row = src.ptr<T>(y);
        const auto read = [&](Item& item, int i) {
            const Key<T> key = keyOf(row[i]);
            if constexpr (places)
                item = {static_cast<Key<T>>(key + (std::is_floating_point_v<T> && key == keyOf(T(-0.0)))), i};
            else
                item = key;
        };
        int numbers = 0;
        if constexpr (std::is_integral_v<T>)
            for (; numbers < n; numbers++) read(items[numbers], numbers);
        else  // NaNs gather at the end
            for (int i = 0, end = n; i < n; i++) read(items[row[i] == row[i] ? numbers++ : --end], i);
        sortItems(items, items + n, numbers);
        Result* const result = reinterpret_cast<Result*>(dst.data + y * dst.step[0]);
        const auto write = [&](int i, const Item& item) {
            if constexpr (places)
                result[i] = {item.index()};
            else
                result[i] = valueOf<T>(item);
        };
        if (descending)
            for (int i = 0; i < n; i++) write(i, items[n - 1 - i]);
        else
            for (int i = 0; i < n; i++) write(i, items[i]);
    }
}

using SortFunc = void (*)(const Mat& src, const Mat& dst, bool descending);

void sortLines(SortFunc sortRows, const Mat& src, const Mat& dst, int flags) {
    if (src.empty()) return;
    const bool descending = flags & SORT_DESCEND;
    if (!(flags & SORT_BY_COLUMN)) return sortRows(src, dst, descending);
    constexpr int width = 128;  // of strips that stay in the caches
    Mat columns, sorted;
    for (int x = 0; x < src.cols; x += width) {
        const Range strip(x, std::min(x + width, src.cols));
        transpose(src.colRange(strip), columns);
        sorted.create(columns.size(), dst.type());
        sortRows(columns, sorted, descending);
        transpose(sorted, dst.colRange(strip));
    }
}

}  // namespace

void sort(InputArray _src, OutputArray _dst, int flags) {
    static constexpr auto table = byDepth([]<class T>() -> SortFunc { return sortRows<T, T>; });
    Mat src = _src.getMat();
    KX_Assert(src.dims <= 2 && src.channels() == 1);
    const SortFunc func = table[src.depth()];
    KX_Assert(func != 0);
    const Mat dst = createOutput(_dst, src, src.type(), {&src});
    sortLines(func, src, dst, flags);
}

void sortIdx(InputArray _src, OutputArray _dst, int flags) {
    struct Index {
        int place;
    };
    static constexpr auto table = byDepth([]<class T>() -> SortFunc { return sortRows<T, Index>; });
    Mat src = _src.getMat();
    KX_Assert(src.dims <= 2 && src.channels() == 1);
    const SortFunc func = table[src.depth()];
    KX_Assert(func != 0);
    // Other headers of the values shall keep them.
    if (_dst.isMat() && !_dst.fixedSize() && src.u && _dst.getMat().data == src.data) _dst.release();
    const Mat dst = createOutput(_dst, src, KX_32S, {&src});
    sortLines(func, src, dst, flags);
}

}  // namespace kx
