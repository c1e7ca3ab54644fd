// Matrix products from the inside: sums in double precision that take their terms in a stated order.
//
// The lines that meet in the sums are packed as doubles, a few side by side, element after element in the order of the
// terms. A tile of sums then stays in registers while they pass by.
#pragma once

#include <algorithm>
#include <vector>

#include "core/src/numbers/simd.hpp"
#include "kestrix2/core/memory.hpp"

namespace kx {

// The rows or the columns of a matrix, `next` bytes from one to the other, their elements `step` bytes apart.
struct MatrixLines {
    const uchar* data;
    int count;
    size_t next, step;

    template <class T>
    const T* at(int i, int k) const {
        return reinterpret_cast<const T*>(data + i * next + k * step);
    }
};

// Every `step`th term from `first` on. They start a sum, join it one by one, or join it together in the end.
struct Terms {
    enum Use { Start, Join, Apart } use;
    int first, step, count;
};

namespace detail {

// The sums of a tile on their way into registers and back.
template <int R, int V>
KX_SIMD_INLINE void loadSums(simd::f64x4 (&sum)[R][V], const double* place) {
    simd::unrolled<R>([&](auto r) {
        simd::unrolled<V>([&](auto v) { sum[r][v] = simd::load<simd::f64x4>(place + 4 * (r * V + v)); });
    });
}
template <int R, int V>
KX_SIMD_INLINE void storeSums(simd::f64x4 (&sum)[R][V], double* place) {
    simd::unrolled<R>(
        [&](auto r) { simd::unrolled<V>([&](auto v) { simd::store(place + 4 * (r * V + v), sum[r][v]); }); });
}
template <int R, int V>
KX_SIMD_INLINE void addSums(simd::f64x4 (&sum)[R][V], double* place) {
    simd::unrolled<R>([&](auto r) {
        simd::unrolled<V>([&](auto v) { sum[r][v] += simd::load<simd::f64x4>(place + 4 * (r * V + v)); });
    });
}

}  // namespace detail

// A tile of sums in memory has `rows` rows of `cols`; where elements have two parts, a row of each in turn. (Inlined
// into a larger function, GCC would keep the sums in memory too while it adds.) Three vectors a row keep the processor
// busy; one does for results of up to four columns.
template <int vectors>
struct RealTile {
    static constexpr int rows = 4, cols = 4 * vectors, parts = 1;

    [[gnu::noinline]] static void add(const double* a, const double* b, int n, double* place, Terms::Use use) {
        using namespace simd;
        f64x4 sum[rows][vectors] = {};
        if (use == Terms::Join) detail::loadSums(sum, place);
        for (; n > 0; n--, a += rows, b += cols) {
            f64x4 y[vectors];
            unrolled<vectors>([&](auto v) { y[v] = load<f64x4>(b + 4 * v); });
            unrolled<rows>([&](auto r) {
                const f64x4 x = splat<f64x4>(a[r]);
                unrolled<vectors>([&](auto v) { sum[r][v] = fma(x, y[v], sum[r][v]); });
            });
        }
        if (use == Terms::Apart) detail::addSums(sum, place);
        detail::storeSums(sum, place);
    }
};

// Four products join a sum together, those that are left at the end one by one.
struct GroupingTile {
    static constexpr int rows = 4, cols = 8, parts = 1;

    [[gnu::noinline]] static void add(const double* a, const double* b, int n, double* place, Terms::Use use) {
        using namespace simd;
        f64x4 sum[rows][2] = {};
        if (use == Terms::Join) detail::loadSums(sum, place);
        for (; n >= 4; n -= 4, a += 4 * rows, b += 4 * cols)
            unrolled<2>([&](auto v) {
                const auto y = [&](int k) { return load<f64x4>(b + k * cols + 4 * v); };
                const f64x4 y0 = y(0), y1 = y(1), y2 = y(2), y3 = y(3);
                unrolled<rows>([&](auto r) {
                    const auto x = [&](int k) { return splat<f64x4>(a[k * rows + r]); };
                    sum[r][v] += fma(x(3), y3, fma(x(2), y2, fma(x(0), y0, x(1) * y1)));
                });
            });
        for (; n > 0; n--, a += rows, b += cols)
            unrolled<2>([&](auto v) {
                const f64x4 y = load<f64x4>(b + 4 * v);
                unrolled<rows>([&](auto r) { sum[r][v] = fma(splat<f64x4>(a[r]), y, sum[r][v]); });
            });
        detail::storeSums(sum, place);
    }
};

struct ComplexTile {
    static constexpr int rows = 2, cols = 8, parts = 2;

    [[gnu::noinline]] static void add(const double* a, const double* b, int n, double* place, Terms::Use use) {
        using namespace simd;
        f64x4 sum[2 * rows][2] = {};
        if (use == Terms::Join) detail::loadSums(sum, place);
        for (; n > 0; n--, a += 2 * rows, b += 2 * cols)
            unrolled<2>([&](auto v) {
                const f64x4 re = load<f64x4>(b + 4 * v), im = load<f64x4>(b + cols + 4 * v);
                unrolled<rows>([&](auto r) {
                    const f64x4 x = splat<f64x4>(a[r]), y = splat<f64x4>(a[rows + r]);
                    sum[2 * r][v] += fma(x, re, -(y * im));
                    sum[2 * r + 1][v] += fma(x, im, y * re);
                });
            });
        if (use == Terms::Apart) detail::addSums(sum, place);
        detail::storeSums(sum, place);
    }
};

namespace detail {

// The terms of Tile::rows or Tile::cols lines, side by side. The last line stands for those that are missing.
template <class T, int together, int parts>
double* packLines(const MatrixLines& lines, int from, const Terms& terms, double* dst) {
    const uchar* line[together];
    for (int i = 0; i < together; i++) line[i] = lines.at<uchar>(std::min(from + i, lines.count - 1), terms.first);
    const size_t step = terms.step * lines.step, end = terms.count * step;
    for (size_t at = 0; at < end; at += step)
        for (int p = 0; p < parts; p++)
            for (int i = 0; i < together; i++) *dst++ = reinterpret_cast<const T*>(line[i] + at)[p];
    return dst;
}

}  // namespace detail

// Calls finish(i, j, sums) for every tile of the products of the lines of `a`, from i on, and of `b`, from j on. They
// are numbers of type T. Tiles without a j >= i are left out if only the upper triangle is wanted.
template <class Tile, class T, class Finish>
void multiplyLines(const MatrixLines& a, const MatrixLines& b, const std::vector<Terms>& order, Finish finish,
                   bool isUpper = false) {
    constexpr int rows = Tile::rows, cols = Tile::cols, parts = Tile::parts, tile = rows * cols * parts;
    constexpr int strip = 1024 / cols * cols;  // lines of b that are packed together
    int terms = 0, most = 0;
    for (const Terms& t : order) {
        terms += t.count;
        most = std::max(most, t.count);
    }
    // All terms of b are packed at once, to serve one block of a after the other. Very many would leave the cache: then
    // there is one block, and they come piece by piece.
    const bool isLong = terms > 4096 && a.count <= strip;
    const int block = isLong ? strip : 96;
    if (isLong) terms = most;
    const size_t width = (std::min(b.count, strip) + cols - 1) / cols,
                 height = (std::min(a.count, block) + rows - 1) / rows;
    const size_t ofB = width * cols * parts * terms, ofA = height * rows * parts * most, ofSums = width * height * tile;
    AutoBuffer<simd::f64x4, 512> buffer((ofB + ofA + ofSums) / simd::f64x4::lanes + 3);
    double* const packedB = reinterpret_cast<double*>(buffer.data());
    double* const packedA = packedB + ofB;
    double* const sums = packedA + (ofA + 3) / 4 * 4;

    for (int j0 = 0; j0 < b.count; j0 += strip) {
        const int j1 = std::min(j0 + strip, b.count);
        double* end = packedB;
        const auto packB = [&](const Terms& t) {
            for (int j = j0; j < j1; j += cols) end = detail::packLines<T, cols, parts>(b, j, t, end);
        };
        if (!isLong) std::for_each(order.begin(), order.end(), packB);
        for (int i0 = 0; i0 < a.count; i0 += block) {
            const int i1 = std::min(i0 + block, a.count);
            const double* ofColumns = packedB;
            for (const Terms& t : order) {
                if (isLong) {
                    ofColumns = end = packedB;
                    packB(t);
                }
                end = packedA;
                for (int i = i0; i < i1; i += rows) end = detail::packLines<T, rows, parts>(a, i, t, end);
                double* sum = sums;
                for (int j = j0; j < j1; j += cols, ofColumns += cols * parts * t.count) {
                    const double* ofRows = packedA;
                    for (int i = i0; i < i1; i += rows, ofRows += rows * parts * t.count, sum += tile) {
                        if (isUpper && j + cols <= i) continue;
                        Tile::add(ofRows, ofColumns, t.count, sum, t.use);
                        if (&t == &order.back()) finish(i, j, static_cast<const double*>(sum));
                    }
                }
            }
        }
    }
}

}  // namespace kx
