// Transposition.
//
// An element moves as a whole, so a kernel knows its size only. Both arrays are walked in tiles that stay in the cache;
// within a tile, blocks of elements turn in vector registers.
#include <algorithm>
#include <array>
#include <cstring>

#include "core/src/numbers/simd.hpp"
#include "kestrix2/core/matrix_operations.hpp"

namespace kx {

namespace {

using namespace simd;

// Zips the first half of the rows with the second until each vector holds a column: the transposed matrix, in each half
// of the vectors for itself.
template <class V, size_t n>
inline void turn(V (&v)[n]) {
    for (size_t done = 1; done < n; done *= 2) {
        V zipped[n];
        for (size_t k = 0; k < n / 2; k++) {
            zipped[2 * k] = zipLow(v[k], v[k + n / 2]);
            zipped[2 * k + 1] = zipHigh(v[k], v[k + n / 2]);
        }
        std::copy(zipped, zipped + n, v);
    }
}

// What turns at once: `rows` rows of `cols` elements of the source. Elements of most sizes move one by one.
template <int Bytes>
struct Block {
    static constexpr int rows = INT_MAX, cols = INT_MAX;
    static void turn(const uchar*, size_t, uchar*, size_t) {}
};

// Two square blocks, one below the other, that come to lie side by side.
template <class T>
struct VectorBlock {
    static constexpr int cols = 16 / sizeof(T), rows = 2 * cols;
    static void turn(const uchar* src, size_t sstep, uchar* dst, size_t dstep) {
        simd::Vec<T> v[cols];
        for (int k = 0; k < cols; k++) v[k] = loadHalves<simd::Vec<T>>(src + k * sstep, src + (k + cols) * sstep);
        kx::turn(v);
        for (int k = 0; k < cols; k++) store(dst + k * dstep, v[k]);
    }
};
template <>
struct Block<1> : VectorBlock<uint8_t> {};
template <>
struct Block<2> : VectorBlock<uint16_t> {};
template <>
struct Block<4> : VectorBlock<uint32_t> {};
template <>
struct Block<8> : VectorBlock<uint64_t> {};

// Elements of 3 bytes turn in the room of 4. Below, i is a byte of a vector, the result the byte it comes from.
constexpr int narrowed(int i) { return i / 3 * 4 + i % 3; }
template <class From>
constexpr std::array<uint8_t, 32> byteOrder(From from) {
    std::array<uint8_t, 32> index{};
    for (int i = 0; i < 32; i++) index[i] = static_cast<uint8_t>(from(i));
    return index;
}
// Elements 0 to 3 begin the first 16 bytes of a row, 4 to 7 end the last 16.
constexpr auto widened3 = byteOrder([](int i) { return i % 4 == 3 ? 128 : i / 16 * 4 + i % 16 / 4 * 3 + i % 4; });
// The upper rows give the first 12 of 24 bytes, the lower ones 4 more and the last 8.
constexpr auto upper3 = byteOrder([](int i) { return i % 16 < 12 ? narrowed(i % 16) : 128; });
constexpr auto lower3 = byteOrder([](int i) { return i % 16 < 12 ? 128 : narrowed(i % 16 - 12); });
constexpr auto last3 = byteOrder([](int i) { return narrowed(i % 8 + 4); });

template <>
struct Block<3> {
    static constexpr int rows = 8, cols = 8;
    static void turn(const uchar* src, size_t sstep, uchar* dst, size_t dstep) {
        u32x8 v[2][4];
        for (int k = 0; k < rows; k++) {
            const uchar* const p = src + k * sstep;
            v[k / 4][k % 4] = as<u32x8>(shuffleBytes(loadHalves<u8x32>(p, p + 8), load<u8x32>(&widened3)));
        }
        kx::turn(v[0]);
        kx::turn(v[1]);
        for (int k = 0; k < 4; k++) {
            uchar *const p = dst + k * dstep, *const q = dst + (k + 4) * dstep;
            const u8x32 a = as<u8x32>(v[0][k]), b = as<u8x32>(v[1][k]);
            storeHalves(p, q, shuffleBytes(a, load<u8x32>(&upper3)) | shuffleBytes(b, load<u8x32>(&lower3)));
            const u64x4 ends = as<u64x4>(shuffleBytes(b, load<u8x32>(&last3)));
            const uint64_t endOfP = ends[0], endOfQ = ends[2];
            std::memcpy(p + 16, &endOfP, 8);
            std::memcpy(q + 16, &endOfQ, 8);
        }
    }
};

// Destination row i is source column i.
using TransposeFunc = void (*)(const uchar* src, size_t sstep, uchar* dst, size_t dstep, Size size);

// Calls f for the starts of steps of `length` that cover n; the last one goes back to end at n.
template <class F>
inline void cover(int n, int length, F f) {
    for (int i = 0; i < n; i += length) f(std::min(i, n - length));
}

template <int Bytes>
void transposeTile(const uchar* src, size_t sstep, uchar* dst, size_t dstep, Size size) {
    using B = Block<Bytes>;
    if (size.width < B::cols || size.height < B::rows) {
        for (int x = 0; x < size.width; x++)
            for (int y = 0; y < size.height; y++)
                std::memcpy(dst + x * dstep + y * Bytes, src + y * sstep + x * Bytes, Bytes);
        return;
    }
    cover(size.height, B::rows, [&](int y) {
        cover(size.width, B::cols,
              [&](int x) { B::turn(src + y * sstep + x * Bytes, sstep, dst + x * dstep + y * Bytes, dstep); });
    });
}

// Asks for memory that will be read soon: the processor doesn't foresee so many rows at once.
inline void prefetch(const uchar* p, size_t bytes) {
    for (size_t i = 0; i < bytes; i += 64) __builtin_prefetch(p + i, 0, 2);
}

// Rows that lie a power of two apart drive each other from the cache.
bool isCrowded(size_t step) { return step % 1024 == 0; }

template <int Bytes>
void transposeTo(const uchar* src, size_t sstep, uchar* dst, size_t dstep, Size size) {
    constexpr int width = 64, height = Bytes > 8 ? 16 : 64;
    constexpr size_t rowBytes = width * Bytes;
    // The lines of small elements take many blocks each: here they are read and written once, and turn in between.
    const bool crowded = (Bytes == 2 || Bytes == 3) && (isCrowded(sstep) || isCrowded(dstep));
    for (int y = 0; y < size.height; y += height)
        for (int x = 0; x < size.width; x += width) {
            const uchar* const s = src + y * sstep + size_t(x) * Bytes;
            uchar* const d = dst + x * dstep + size_t(y) * Bytes;
            const Size tile(std::min(width, size.width - x), std::min(height, size.height - y));
            if (crowded && tile == Size(64, 64)) {
                alignas(32) uchar before[64 * rowBytes], after[64 * rowBytes];
                for (int i = 0; i < 64; i++) {
                    prefetch(s + i * sstep + rowBytes, rowBytes);
                    std::memcpy(before + i * rowBytes, s + i * sstep, rowBytes);
                }
                transposeTile<Bytes>(before, rowBytes, after, rowBytes, tile);
                for (int i = 0; i < 64; i++) std::memcpy(d + i * dstep, after + i * rowBytes, rowBytes);
            } else {
                if (x + width < size.width)
                    for (int i = 0; i < tile.height; i++) prefetch(s + i * sstep + rowBytes, rowBytes);
                transposeTile<Bytes>(s, sstep, d, dstep, tile);
            }
        }
}

// Turns 64 columns of bytes in two steps: first the bytes that four rows have in a column come together, then these
// fours. So each cache line of both arrays is walked once.
template <int rows>
void transposeByFours(const uchar* src, size_t sstep, uchar* dst, size_t dstep) {
    u32x8 fours[16][rows / 8];
    for (int y = 0; y < rows; y += 32)
        for (int i = 0; i < 4; i++) {
            const uchar *const upper = src + (y + 4 * i) * sstep, *const lower = upper + 16 * sstep;
            for (int x = 0; x < 64; x += 16) {
                u8x32 v[4];
                for (int k = 0; k < 4; k++) v[k] = loadHalves<u8x32>(upper + k * sstep + x, lower + k * sstep + x);
                turn(v);
                for (int k = 0; k < 4; k++) fours[x / 4 + k][y / 8 + i] = as<u32x8>(v[k]);
            }
        }
    for (int x = 0; x < 64; x += 4)
        for (int y = 0; y < rows; y += 32) {
            u32x8 v[4];
            std::copy_n(fours[x / 4] + y / 8, 4, v);
            turn(v);
            for (int k = 0; k < 4; k++) store(dst + (x + k) * dstep + y, v[k]);
        }
}

// Transposes strips of so many rows from row y on, as far as they are whole. Returns the row after them.
template <int rows>
int transposeStrips(const uchar* src, size_t sstep, uchar* dst, size_t dstep, Size size, int y) {
    for (; rows <= size.height - y; y += rows)
        cover(size.width, 64,
              [&](int x) { transposeByFours<rows>(src + y * sstep + x, sstep, dst + x * dstep + y, dstep); });
    return y;
}

void transposeBytes(const uchar* src, size_t sstep, uchar* dst, size_t dstep, Size size) {
    if (size.width < 64 || size.height < 32) return transposeTo<1>(src, sstep, dst, dstep, size);
    // Crowded memory keeps a writer waiting less the more it writes at one place.
    int y = isCrowded(dstep) ? transposeStrips<256>(src, sstep, dst, dstep, size, 0) : 0;
    y = transposeStrips<64>(src, sstep, dst, dstep, size, y);
    y = transposeStrips<32>(src, sstep, dst, dstep, size, y);
    if (y < size.height) transposeStrips<32>(src, sstep, dst, dstep, size, size.height - 32);
}

constexpr auto transposeTab = [] {
    std::array<TransposeFunc, 33> tab{};
    tab[1] = transposeBytes;
    tab[2] = transposeTo<2>;
    tab[3] = transposeTo<3>;
    tab[4] = transposeTo<4>;
    tab[6] = transposeTo<6>;
    tab[8] = transposeTo<8>;
    tab[12] = transposeTo<12>;
    tab[16] = transposeTo<16>;
    tab[24] = transposeTo<24>;
    tab[32] = transposeTo<32>;
    return tab;
}();

// Exchanges tiles across the diagonal, one of them through a buffer.
void transposeInPlace(TransposeFunc func, size_t esz, uchar* data, size_t step, int n) {
    constexpr size_t room = 16384;
    alignas(32) uchar buffer[room];
    const int tile = esz == 1 ? 128 : esz <= 4 ? 64 : esz <= 16 ? 32 : 16;
    const size_t bufferStep = tile * esz;
    for (int i = 0; i < n; i += tile)
        for (int j = i; j < n; j += tile) {
            uchar *const upper = data + i * step + j * esz, *const lower = data + j * step + i * esz;
            const int rows = std::min(tile, n - i), cols = std::min(tile, n - j);
            func(upper, step, buffer, bufferStep, Size(cols, rows));
            if (i != j) func(lower, step, upper, step, Size(rows, cols));
            for (int k = 0; k < cols; k++) std::memcpy(lower + k * step, buffer + k * bufferStep, rows * esz);
        }
}

}  // namespace

void transpose(InputArray _src, OutputArray _dst) {
    const size_t esz = KX_ELEM_SIZE(_src.type());
    KX_Assert(_src.dims() <= 2 && esz <= 32);
    const Mat src = _src.getMat();
    if (src.empty()) return _dst.release();

    _dst.create(src.cols, src.rows, src.type());
    Mat dst = _dst.getMat();
    if (dst.rows != src.cols || dst.cols != src.rows) {  // a vector always shows as one row
        KX_Assert(src.size() == dst.size() && (src.cols == 1 || src.rows == 1));
        return src.copyTo(dst);
    }
    const TransposeFunc func = transposeTab[esz];
    KX_Assert(func != 0);
    if (dst.data != src.data) return func(src.data, src.step, dst.data, dst.step, src.size());
    KX_Assert(dst.cols == dst.rows);
    transposeInPlace(func, esz, dst.data, dst.step, dst.rows);
}

}  // namespace kx
