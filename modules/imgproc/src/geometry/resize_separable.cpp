// Resizing with weights of neighbouring pixels: first along the rows, then across them.
//
// Each row of the result needs 2, 4 or 8 rows of the source, which are resized in width when first needed and wait in a
// ring. 8-bit images take integer weights, in units of 1/2048. Other weights are floats, and the order in which the
// products are added is part of the result: it differs between blocks of elements and what remains at the end of a row.
#include <algorithm>
#include <cmath>

#include "core/src/numbers/tables.hpp"
#include "imgproc/src/geometry/interpolation.hpp"
#include "imgproc/src/geometry/resize.hpp"
#include "kestrix2/core/memory.hpp"

namespace kx {

namespace {

template <class T>
constexpr bool isByte = std::is_same_v<T, uchar>;
template <class T>
using Weight = std::conditional_t<isByte<T>, short, float>;
template <class T>  // what rows resized in width hold
using Work = std::conditional_t<isByte<T>, int, std::conditional_t<std::is_same_v<T, double>, double, float>>;

constexpr int unit = 2048;  // weight 1 of 8-bit images

// The pixels of the result along one axis.
template <int taps, class W>
struct Axis {
    // With `stayInside`, places outside of the source are moved to its first or last pixel.
    Axis(int from, int to, double factor, double step, bool byArea, bool stayInside)
        : begin(0), end(to), at_(to), weights_(size_t(to) * taps) {
        for (int i = 0; i < to; i++) {
            float fraction = place(i, factor, step, byArea, at_[i]);
            if (stayInside && (at_[i] < 0 || at_[i] >= from - 1)) {
                at_[i] = std::clamp(at_[i], 0, from - 1);
                fraction = 0;
            }
            if (at_[i] < taps / 2 - 1) begin = i + 1;
            if (at_[i] + taps / 2 >= from) end = std::min(end, i);
            float w[taps];
            interpolationWeights<taps>(fraction, w);
            for (int k = 0; k < taps; k++)
                weights_[i * taps + k] =
                    std::is_same_v<W, float> ? static_cast<W>(w[k]) : saturate_cast<W>(w[k] * unit);
        }
    }

    // The source pixel before the place of pixel i, and the weights of the pixels around.
    int operator[](int i) const { return at_[i]; }
    const W* weights(int i) const { return weights_.data() + size_t(i) * taps; }

    int begin, end;  // the pixels from `begin` to `end` need none from outside of the source

private:
    static float place(int i, double factor, double step, bool byArea, int& pixel) {
        if (byArea) {
            pixel = kxFloor(i * step);
            const float x = static_cast<float>(std::fma(-(pixel + 1.), factor, i + 1.));
            return x <= 0 ? 0 : x - std::floor(x);
        }
        const float x = static_cast<float>(std::fma(i + 0.5, step, -0.5)), whole = std::floor(x);
        pixel = kxTrunc(whole);
        return x - whole;
    }

    AutoBuffer<int> at_;
    AutoBuffer<W> weights_;
};

inline int mulAdd(int a, int b, int c) { return a * b + c; }
inline float mulAdd(float a, float b, float c) { return std::fma(a, b, c); }
inline double mulAdd(double a, double b, double c) { return std::fma(a, b, c); }

// The sum of `taps` products in this order. The first one is rounded, each other as it is added.
enum class Order { Upwards, Downwards, SecondFirst };
template <Order order, int taps, class S, class W, class Value>
inline S weightedSum(Value value, const W* w) {
    const auto tap = [](int i) {
        if (order == Order::SecondFirst) return i < 2 ? 1 - i : i;
        return order == Order::Upwards ? i : taps - 1 - i;
    };
    S sum = static_cast<S>(value(tap(0))) * static_cast<S>(w[tap(0)]);
#pragma GCC unroll 8
    for (int i = 1; i < taps; i++) sum = mulAdd(static_cast<S>(value(tap(i))), static_cast<S>(w[tap(i)]), sum);
    return sum;
}

// ---- Along a row ----

template <class T, int taps>
void resizeRow(const T* src, int srcWidth, int cn, const Axis<taps, Weight<T>>& columns, Work<T>* dst, int width) {
    using S = Work<T>;
    const auto beyondEnds = [&](int from, int to) {
        for (int x = from; x < to; x++)
            for (int c = 0; c < cn; c++) {
                S sum = 0;
                for (int k = 0; k < taps; k++) {
                    const int pixel = std::clamp(columns[x] + k + 1 - taps / 2, 0, srcWidth - 1);
                    sum = mulAdd(S(src[pixel * cn + c]), S(columns.weights(x)[k]), sum);
                }
                dst[x * cn + c] = sum;
            }
    };
    const int begin = taps == 2 ? 0 : columns.begin, end = std::max(begin, columns.end);
    beyondEnds(0, begin);
    for (int x = begin; x < end; x++) {
        const T* const s = src + (columns[x] + 1 - taps / 2) * cn;
        for (int c = 0; c < cn; c++)
            dst[x * cn + c] =
                weightedSum<Order::SecondFirst, taps, S>([=](int k) { return s[k * cn + c]; }, columns.weights(x));
    }
    if constexpr (taps == 2) {
        for (int x = end; x < width; x++)
            for (int c = 0; c < cn; c++) dst[x * cn + c] = S(src[(srcWidth - 1) * cn + c]) * (isByte<T> ? unit : 1);
    } else {
        beyondEnds(end, width);
    }
}

// ---- Across rows ----

template <class T, int taps, Order order>
void blend(const Work<T>* const* rows, const Weight<T>* w, T* dst, int from, int to) {
    for (int x = from; x < to; x++)
        dst[x] = saturate_cast<T>(weightedSum<order, taps, Work<T>>([=](int k) { return rows[k][x]; }, w));
}

template <class T, int taps>
void blendRows(const Work<T>* const* rows, const Weight<T>* w, T* dst, int width) {
    constexpr int block = sizeof(T) == 2 ? 8 : sizeof(T) == 4 ? 4 : 1 << 30;
    const int blocks = width - width % block, fours = taps == 8 ? width - width % 4 : blocks;
    blend<T, taps, Order::Downwards>(rows, w, dst, 0, blocks);
    blend<T, taps, Order::Upwards>(rows, w, dst, blocks, fours);
    blend<T, taps, Order::SecondFirst>(rows, w, dst, fours, width);
}

template <int taps>
void blendRows(const int* const* rows, const short* w, uchar* dst, int width) {
    int x = 0;
    if constexpr (taps == 2) {  // with fewer bits: what is dropped is not rounded
        for (; x < width; x++)
            dst[x] = static_cast<uchar>(((w[0] * (rows[0][x] >> 4) >> 16) + (w[1] * (rows[1][x] >> 4) >> 16) + 2) >> 2);
    }
    if constexpr (taps == 4) {  // in blocks of 8, halves go to the even number
        float scaled[taps];
        for (int k = 0; k < taps; k++) scaled[k] = w[k] * (1.f / (unit * unit));
        for (; x < width - width % 8; x++)
            dst[x] = saturate_cast<uchar>(
                weightedSum<Order::Downwards, taps, float>([=](int k) { return rows[k][x]; }, scaled));
    }
    for (; x < width; x++) {
        const int sum = weightedSum<Order::Upwards, taps, int>([=](int k) { return rows[k][x]; }, w);
        dst[x] = saturate_cast<uchar>((sum + unit * unit / 2) >> 22);
    }
}

template <class T, int taps>
void resizeSeparable(const Resizing& r) {
    using Axis = Axis<taps, Weight<T>>;
    const Axis columns(r.from.width, r.to.width, r.factorX, r.stepX, r.byArea, taps == 2);
    const Axis lines(r.from.height, r.to.height, r.factorY, r.stepY, r.byArea, false);

    // Row y of the source waits at place y % taps. Rows a power of two apart would drive each other out of the cache.
    const size_t width = size_t(r.to.width) * r.cn, pitch = width + 64 / sizeof(Work<T>);
    AutoBuffer<Work<T>> room(taps * pitch);
    int held[taps];
    std::fill(held, held + taps, -1);
    for (int y = 0; y < r.to.height; y++) {
        const Work<T>* rows[taps];
        for (int k = 0; k < taps; k++) {
            const int row = std::clamp(lines[y] + k + 1 - taps / 2, 0, r.from.height - 1), place = row % taps;
            Work<T>* const work = room.data() + place * pitch;
            if (held[place] != row) resizeRow<T, taps>(r.srcRow<T>(row), r.from.width, r.cn, columns, work, r.to.width);
            held[place] = row;
            rows[k] = work;
        }
        if constexpr (isByte<T>)
            blendRows<taps>(rows, lines.weights(y), r.dstRow<T>(y), static_cast<int>(width));
        else
            blendRows<T, taps>(rows, lines.weights(y), r.dstRow<T>(y), static_cast<int>(width));
    }
}

template <int taps>
constexpr ResizeTable table = byDepth([]<class T>() -> ResizeFunc {
    if constexpr (hasFloatWeights<T>) return resizeSeparable<T, taps>;
    return nullptr;
});

}  // namespace

constinit const ResizeTable resizeLinearTab = table<2>;
constinit const ResizeTable resizeCubicTab = table<4>;
constinit const ResizeTable resizeLanczosTab = table<8>;

}  // namespace kx
