// Transposition and turns.
//
// An element moves as a whole, so a kernel knows its size only. Both arrays are walked in tiles that stay in the cache;
// within a tile, blocks of elements turn in vector registers. That costs less than the way to memory: every row of a
// tile lies in another page, and its cache lines are lost too early where rows crowd each other or the array is large.
// Such tiles go through buffers.
#include <algorithm>
#include <array>
#include <cstring>

#include "core/src/arrays/outputs.hpp"
#include "core/src/numbers/row_loops.hpp"
#include "core/src/numbers/simd.hpp"
#include "core/src/numbers/tables.hpp"
#include "kestrix2/core/copy.hpp"
#include "kestrix2/core/matrix_operations.hpp"
#include "kestrix2/core/memory.hpp"

namespace kx {

namespace {

using namespace simd;

// What turns at once: `rows` rows of `cols` elements of the source. Elements of most sizes move one by one.
template <int Bytes>
struct Block {
    static constexpr int rows = INT_MAX, cols = INT_MAX;
    static void turn(const uchar*, ptrdiff_t, uchar*, ptrdiff_t) {}
};

// Two square blocks, one below the other, that come to lie side by side.
template <class T>
struct VectorBlock {
    static constexpr int cols = 16 / sizeof(T), rows = 2 * cols;
    static void turn(const uchar* src, ptrdiff_t sstep, uchar* dst, ptrdiff_t dstep) {
        simd::Vec<T> v[cols];
        for (int k = 0; k < cols; k++) v[k] = loadHalves<simd::Vec<T>>(src + k * sstep, src + (k + cols) * sstep);
        interleaveHalves(v);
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
    static void turn(const uchar* src, ptrdiff_t sstep, uchar* dst, ptrdiff_t dstep) {
        u32x8 v[2][4];
        for (int k = 0; k < rows; k++) {
            const uchar* const p = src + k * sstep;
            v[k / 4][k % 4] = as<u32x8>(shuffleBytes(loadHalves<u8x32>(p, p + 8), load<u8x32>(&widened3)));
        }
        interleaveHalves(v[0]);
        interleaveHalves(v[1]);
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

// Destination row i is source column i. Steps may be negative.
using TransposeFunc = void (*)(const uchar* src, ptrdiff_t sstep, uchar* dst, ptrdiff_t dstep, Size size);

template <int Bytes>
[[gnu::noinline]] void transposeTile(const uchar* src, ptrdiff_t sstep, uchar* dst, ptrdiff_t dstep, Size size) {
    using B = Block<Bytes>;
    if (size.width < B::cols || size.height < B::rows) {
        for (int x = 0; x < size.width; x++)
            for (int y = 0; y < size.height; y++)
                std::memcpy(dst + x * dstep + y * Bytes, src + y * sstep + x * Bytes, Bytes);
        return;
    }
    cover(0, size.width, B::cols, [&](int x) {
        cover(0, size.height, B::rows,
              [&](int y) { B::turn(src + y * sstep + x * Bytes, sstep, dst + x * dstep + y * Bytes, dstep); });
    });
}

// Asks for memory that will be read soon: the processor doesn't foresee so many rows at once.
inline void prefetch(const uchar* p, size_t bytes) {
    for (size_t i = 0; i < bytes; i += 64) __builtin_prefetch(p + i, 0, 2);
}

template <int Bytes>
void transposeTo(const uchar* src, ptrdiff_t sstep, uchar* dst, ptrdiff_t dstep, Size size) {
    constexpr int width = 64, height = Bytes > 8 ? 16 : 64;
    constexpr size_t rowBytes = width * Bytes;
    for (ptrdiff_t y = 0; y < size.height; y += height)
        for (ptrdiff_t x = 0; x < size.width; x += width) {
            const uchar* const s = src + y * sstep + x * Bytes;
            const Size tile(std::min<ptrdiff_t>(width, size.width - x), std::min<ptrdiff_t>(height, size.height - y));
            if (x + width < size.width)
                for (int i = 0; i < tile.height; i++) prefetch(s + i * sstep + rowBytes, rowBytes);
            transposeTile<Bytes>(s, sstep, dst + x * dstep + y * Bytes, dstep, tile);
        }
}

// Rows that lie about a power of two apart crowd into few places of the cache and drive each other out.
bool isCrowded(ptrdiff_t step) { return size_t(step + 64) % 1024 <= 128; }

// Turns 64 columns of bytes in two steps: first the bytes that four rows have in a column come together, then these
// fours. So each cache line of both arrays is walked once.
template <int rows>
void transposeByFours(const uchar* src, ptrdiff_t sstep, uchar* dst, ptrdiff_t dstep) {
    u32x8 fours[16][rows / 8];
    for (int y = 0; y < rows; y += 32)
        for (int i = 0; i < 4; i++) {
            const uchar *const upper = src + (y + 4 * i) * sstep, *const lower = upper + 16 * sstep;
            for (int k = 0; rows == 256 && k < 4; k++) {
                prefetch(upper + k * sstep + 64, 64);
                prefetch(lower + k * sstep + 64, 64);
            }
            for (int x = 0; x < 64; x += 16) {
                u8x32 v[4];
                for (int k = 0; k < 4; k++) v[k] = loadHalves<u8x32>(upper + k * sstep + x, lower + k * sstep + x);
                interleaveHalves(v);
                for (int k = 0; k < 4; k++) fours[x / 4 + k][y / 8 + i] = as<u32x8>(v[k]);
            }
        }
    for (int x = 0; x < 64; x += 4)
        for (int y = 0; y < rows; y += 32) {
            u32x8 v[4];
            std::copy_n(fours[x / 4] + y / 8, 4, v);
            interleaveHalves(v);
            for (int k = 0; k < 4; k++) store(dst + (x + k) * dstep + y, v[k]);
        }
}

// Transposes strips of so many rows from row y on, as far as they are whole. Returns the row after them.
template <int rows>
int transposeStrips(const uchar* src, ptrdiff_t sstep, uchar* dst, ptrdiff_t dstep, Size size, int y) {
    for (; rows <= size.height - y; y += rows)
        cover(0, size.width, 64,
              [&](int x) { transposeByFours<rows>(src + y * sstep + x, sstep, dst + x * dstep + y, dstep); });
    return y;
}

void transposeBytes(const uchar* src, ptrdiff_t sstep, uchar* dst, ptrdiff_t dstep, Size size) {
    if (size.width < 64 || size.height < 32) return transposeTo<1>(src, sstep, dst, dstep, size);
    // Crowded memory keeps a writer waiting less the more it writes at one place.
    int y = isCrowded(dstep) ? transposeStrips<256>(src, sstep, dst, dstep, size, 0) : 0;
    y = transposeStrips<64>(src, sstep, dst, dstep, size, y);
    y = transposeStrips<32>(src, sstep, dst, dstep, size, y);
    if (y < size.height) transposeStrips<32>(src, sstep, dst, dstep, size, size.height - 32);
}

constexpr auto transposeTab = byElementSize<1, 2, 3, 4, 6, 8, 12, 16, 24, 32>(
    []<int Size>() -> TransposeFunc { return Size == 1 ? transposeBytes : transposeTo<Size>; });

constexpr size_t line = 64;  // of the cache

size_t address(const uchar* p) { return reinterpret_cast<uintptr_t>(p); }

template <int bytes>
inline void copyLines(uchar* to, const uchar* from) {
    unrolled<bytes / 32>([=](auto k) { store(to + k * 32, load<u8x32>(from + k * 32)); });
}

// A tile has `run` bytes each way, which hold whole elements and whole lines.
constexpr int runOf(size_t esz) { return esz % 3 ? 256 : 192; }

// Copies up to a tile's bytes of every row to a buffer, where they don't crowd each other.
template <int run>
constexpr size_t heldStep = run + line;
template <int run>
void hold(uchar* to, const uchar* from, ptrdiff_t step, int rows, size_t bytes) {
    for (int i = 0; i < rows; i++, to += heldStep<run>, from += step) {
        if (bytes == run)
            copyLines<run>(to, from);
        else
            std::memcpy(to, from, bytes);
    }
}

// Writes a tile's row in whole lines and past the caches. The buffer `from` lies in its line as `to` does. Bytes that
// begin a line wait in front of `from` for the rest, which comes with the next tile.
template <int run>
inline void writeLines(uchar* to, uchar* from, bool isFirst, bool isLast) {
    const size_t begun = address(to) % line;
    to -= begun;
    from -= begun;
    if (isFirst)
        std::memcpy(to + begun, from + begun, run - begun);
    else
        unrolled<run / 32>([=](auto k) { stream(to + k * 32, load<u8x32>(from + k * 32)); });
    if (isLast)
        std::memcpy(to + run, from + run, begun);
    else
        copyLines<line>(from, from + run);
}

// Reads tiles into a buffer before they turn, so that each line of crowded rows is read once. If the result is too
// large for the caches, a second buffer lets each of its lines be written once.
template <int run>
void transposeByTiles(TransposeFunc turn, size_t esz, const uchar* src, ptrdiff_t sstep, uchar* dst, ptrdiff_t dstep,
                      Size size, bool isLarge) {
    const int n = run / esz, height = size.height - size.height % n;
    const size_t outStep = run + 2 * line + size_t(dstep) % line;
    AutoBuffer<uchar> room(n * (heldStep<run> + outStep) + 4 * line);
    uchar* const in = room.data() + -address(room.data()) % line;
    cover(0, size.width, n, [&](int x) {
        uchar* out = in + n * heldStep<run> + line;
        out += (address(dst + x * dstep) - address(out)) % line;
        for (int y = 0; y < height; y += n) {
            const uchar* const s = src + y * sstep + x * esz;
            uchar* const d = dst + x * dstep + y * esz;
            hold<run>(in, s, sstep, n, run);
            if (!isLarge) {
                turn(in, heldStep<run>, d, dstep, Size(n, n));
                continue;
            }
            turn(in, heldStep<run>, out, outStep, Size(n, n));
            for (int i = 0; i < n; i++) {
                prefetch(s + (n + i) * sstep, run);
                writeLines<run>(d + i * dstep, out + i * outStep, y == 0, y + n == height);
            }
        }
    });
    if (isLarge) finishStreams();
    turn(src + height * sstep, sstep, dst + height * esz, dstep, Size(size.width, size.height - height));
}

// Exchanges tiles across the diagonal.
template <int run>
void transposeInPlace(TransposeFunc turn, size_t esz, uchar* data, ptrdiff_t step, int n) {
    const int tile = std::min<int>(run / esz, n);
    const bool crowded = isCrowded(step);
    AutoBuffer<uchar, 4096> room(2 * tile * heldStep<run> + line);
    uchar *const first = room.data() + -address(room.data()) % line, *const second = first + tile * heldStep<run>;
    for (int i = 0; i < n; i += tile)
        for (int j = i; j < n; j += tile) {
            uchar *const upper = data + i * step + j * esz, *const lower = data + j * step + i * esz;
            const Size size(std::min(tile, n - j), std::min(tile, n - i));
            hold<run>(first, upper, step, size.height, size.width * esz);
            const uchar* from = lower;
            ptrdiff_t fromStep = step;
            if (crowded) {
                hold<run>(second, lower, step, size.width, size.height * esz);
                from = second;
                fromStep = heldStep<run>;
            }
            if (i != j) turn(from, fromStep, upper, step, Size(size.height, size.width));
            turn(first, heldStep<run>, lower, step, size);
        }
}

// Between arrays that don't overlap.
void transposeApart(TransposeFunc turn, size_t esz, const uchar* src, ptrdiff_t sstep, uchar* dst, ptrdiff_t dstep,
                    Size size) {
    constexpr size_t tooLarge = 8 << 20;  // for the caches of most processors
    const size_t bytes = size_t(size.width) * size.height * esz;
    const auto isDense = [=](ptrdiff_t step) { return step == static_cast<ptrdiff_t>(esz); };
    if ((size.height == 1 && isDense(dstep)) || (size.width == 1 && isDense(sstep))) {
        std::memcpy(dst, src, bytes);
        return;
    }
    const bool isLarge = bytes >= tooLarge;
    const bool crowded = esz > 1 && (isCrowded(sstep) || isCrowded(dstep));
    const size_t run = runOf(esz);
    if ((isLarge || crowded) && std::min(size.width, size.height) * esz >= run)
        (run == 256 ? transposeByTiles<256> : transposeByTiles<192>)(turn, esz, src, sstep, dst, dstep, size, isLarge);
    else
        turn(src, sstep, dst, dstep, size);
}

// Turns the source by 90 degrees if `rotateCode` tells a direction, else transposes it.
void turnArray(InputArray _src, OutputArray _dst, int rotateCode) {
    const size_t esz = KX_ELEM_SIZE(_src.type());
    KX_AssertIn("transpose", _src.dims() <= 2 && esz <= 32);
    Mat src = _src.getMat();
    if (src.empty()) return _dst.release();
    const TransposeFunc turn = transposeTab[esz];
    KX_CheckIn("transpose", turn, "func != 0");

    const Mat turned(src.cols, src.rows, src.type(), src.data);  // for its shape
    const uchar* const start = src.data;
    // Where a source has no share in its memory, a new buffer may take its place.
    const bool isHeld = src.u || (_dst.sameSize(turned) && _dst.type() == src.type());
    Mat dst = createOutput(_dst, turned, src.type(), {&src});
    if (_dst.size() == dst.size())
        KX_CheckIn("transpose", !isHeld || dst.data != start || dst.cols == dst.rows, "dst.cols == dst.rows");
    else  // a vector always shows as one row
        KX_CheckIn("transpose", src.cols == 1 || src.rows == 1,
                   "src.size() == dst.size() && (src.cols == 1 || src.rows == 1)");

    const ptrdiff_t sstep = src.step, dstep = dst.step;
    if (dst.data == src.data) {
        (runOf(esz) == 256 ? transposeInPlace<256> : transposeInPlace<192>)(turn, esz, dst.data, dstep, dst.rows);
        if (rotateCode >= 0) flip(dst, dst, rotateCode == ROTATE_CLOCKWISE ? 1 : 0);
    } else if (rotateCode == ROTATE_CLOCKWISE) {  // the last row of the source becomes the first column
        transposeApart(turn, esz, src.ptr(src.rows - 1), -sstep, dst.data, dstep, src.size());
    } else if (rotateCode == ROTATE_COUNTERCLOCKWISE) {  // the first column becomes the last row
        transposeApart(turn, esz, src.data, sstep, dst.ptr(dst.rows - 1), -dstep, src.size());
    } else {
        transposeApart(turn, esz, src.data, sstep, dst.data, dstep, src.size());
    }
}

}  // namespace

void transpose(InputArray src, OutputArray dst) { turnArray(src, dst, -1); }

void rotate(InputArray _src, OutputArray dst, int rotateCode) {
    KX_Assert(_src.dims() <= 2);
    if (rotateCode == ROTATE_HALF_TURN) return flip(_src, dst, -1);
    if (rotateCode == ROTATE_CLOCKWISE || rotateCode == ROTATE_COUNTERCLOCKWISE) turnArray(_src, dst, rotateCode);
}

}  // namespace kx
