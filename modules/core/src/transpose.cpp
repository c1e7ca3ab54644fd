// Transposition.
//
// An element moves as a whole, so a kernel knows its size only. Both arrays are walked in tiles small enough to stay in
// the cache with the rows of either; within a tile, blocks of elements turn inside vector registers.
#include <algorithm>
#include <array>
#include <cstring>

#include "kestrix2/core/matrix_operations.hpp"
#include "simd.hpp"

namespace kx {

namespace {

using namespace simd;

template <int Bytes>
struct Element {
    uchar bytes[Bytes];
};

// What turns at once: `rows` rows of `cols` elements become `cols` rows.
template <int Bytes>
struct Block {
    static constexpr int rows = 1, cols = 1;
    static void turn(const uchar* src, size_t, uchar* dst, size_t) { std::memcpy(dst, src, Bytes); }
};

// Zipping the first half of the rows with the second turns the block once it was done log2(cols) times. Each half of
// the vectors holds a block of its own, the one below the other in the source, side by side in the result.
template <class T>
struct VectorBlock {
    static constexpr int cols = 16 / sizeof(T), rows = 2 * cols;
    static void turn(const uchar* src, size_t sstep, uchar* dst, size_t dstep) {
        simd::Vec<T> v[cols], zipped[cols];
        for (int k = 0; k < cols; k++) v[k] = loadHalves<simd::Vec<T>>(src + k * sstep, src + (k + cols) * sstep);
        for (int done = 1; done < cols; done *= 2) {
            for (int k = 0; k < cols / 2; k++) {
                zipped[2 * k] = zipLow(v[k], v[k + cols / 2]);
                zipped[2 * k + 1] = zipHigh(v[k], v[k + cols / 2]);
            }
            std::copy(zipped, zipped + cols, v);
        }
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

// Calls f for the starts of steps of `length` that cover n; the last one steps back to end at n.
template <class F>
void cover(int n, int length, F f) {
    for (int i = 0; i < n; i += length) f(std::min(i, n - length));
}

// Destination row i is source column i.
using TransposeFunc = void (*)(const uchar* src, size_t sstep, uchar* dst, size_t dstep, Size size);

template <int Bytes>
void transposeTo(const uchar* src, size_t sstep, uchar* dst, size_t dstep, Size size) {
    using B = Block<Bytes>;
    constexpr int tile = 64;
    for (int y0 = 0; y0 < size.height; y0 += tile)
        for (int x0 = 0; x0 < size.width; x0 += tile) {
            const uchar* const s = src + y0 * sstep + size_t(x0) * Bytes;
            uchar* const d = dst + x0 * dstep + size_t(y0) * Bytes;
            const int width = std::min(tile, size.width - x0), height = std::min(tile, size.height - y0);
            if (width < B::cols || height < B::rows) {
                for (int x = 0; x < width; x++)
                    for (int y = 0; y < height; y++)
                        std::memcpy(d + x * dstep + y * Bytes, s + y * sstep + x * Bytes, Bytes);
                continue;
            }
            cover(height, B::rows, [&](int y) {
                cover(width, B::cols,
                      [&](int x) { B::turn(s + y * sstep + x * Bytes, sstep, d + x * dstep + y * Bytes, dstep); });
            });
        }
}

constexpr auto transposeTab = [] {
    std::array<TransposeFunc, 33> tab{};
    tab[1] = transposeTo<1>;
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
    constexpr int tile = 16;
    alignas(32) uchar buffer[tile * tile * 32];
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
