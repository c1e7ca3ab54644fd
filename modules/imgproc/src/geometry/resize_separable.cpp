// Resizing with weights of neighbouring pixels: first along the rows, then across them.
//
// Each row of the result needs 2, 4 or 8 rows of the source, which are resized in width when first needed and wait in a
// ring. 8-bit images take integer weights, in units of 1/2048. Other weights are floats, and the order in which the
// products are added is part of the result: it differs between blocks of elements and what remains at the end of a row.
#include <algorithm>
#include <cmath>

#include "core/src/numbers/lanes.hpp"
#include "core/src/numbers/tables.hpp"
#include "imgproc/src/geometry/interpolation.hpp"
#include "imgproc/src/geometry/picked_bytes.hpp"
#include "imgproc/src/geometry/resize.hpp"
#include "kestrix2/core/memory.hpp"

namespace kx {

namespace {

using simd::mulAdd;

constexpr int unit = 2048;  // weight 1 of 8-bit images

// The pixels of the result along one axis.
template <int taps, class W>
struct Axis {
    // With `stayInside`, places outside of the source are moved to its first or last pixel.
    Axis(int from, int to, double factor, double step, bool byArea, bool stayInside)
        : begin(0), end(to), at_(to), weights_(size_t(to) * taps) {
        const auto plan = [&](auto place) {
            for (int i = 0; i < to; i++) {
                int pixel;
                float fraction = place(i, pixel);
                if (stayInside && (pixel < 0 || pixel >= from - 1)) {
                    pixel = std::clamp(pixel, 0, from - 1);
                    fraction = 0;
                }
                at_[i] = pixel;
                float w[taps];
                interpolationWeights<taps>(fraction, w);
                for (int k = 0; k < taps; k++)
                    weights_[i * taps + k] = static_cast<W>(std::is_same_v<W, float> ? w[k] : std::rint(w[k] * unit));
            }
        };
        if (!byArea && exactPlace(to - 1, step) < farOff)  // all of them in vectors
            plan([=](int i, int& pixel) { return nearPlace(exactPlace(i, step), pixel); });
        else
            plan([=](int i, int& pixel) { return place(i, factor, step, byArea, pixel); });
        while (begin < to && at_[begin] < taps / 2 - 1) begin++;
        while (end > 0 && at_[end - 1] + taps / 2 >= from) end--;
    }

    // The source pixels before the places, and the weights of those around pixel i.
    const int* at() const { return at_.data(); }
    const W* weights(int i) const { return weights_.data() + size_t(i) * taps; }

    int begin, end;  // the pixels from `begin` to `end` need none from outside of the source

private:
    static constexpr int farOff = 32768;  // from here on, floats have too few digits for both parts of a place

    static double exactPlace(int i, double step) { return std::fma(i + 0.5, step, -0.5); }
    static float nearPlace(double exact, int& pixel) {
        const float x = static_cast<float>(exact), whole = std::floor(x);
        pixel = static_cast<int>(whole);
        return x - whole;
    }
    static float place(int i, double factor, double step, bool byArea, int& pixel) {
        if (byArea) {
            pixel = kxFloor(i * step);
            const auto behind = [&] { return static_cast<float>(std::fma(-(pixel + 1.), factor, i + 1.)); };
            float x = behind();
            if (x >= 1) {  // the product is a whole number, but for its rounding
                pixel++;
                x = behind();
            }
            return std::max(0.f, x);
        }
        const double exact = exactPlace(i, step);
        if (exact < farOff) return nearPlace(exact, pixel);
        pixel = kxTrunc(exact);
        return static_cast<float>(exact - pixel);
    }

    AutoBuffer<int> at_;
    AutoBuffer<W> weights_;
};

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

// ---- Numbers with weights in floating point ----

// What a kind of pixels needs: to resize rows in width, and to make a row of the result from these.
template <class T, int taps>
class FloatRows {
public:
    using Weight = float;
    using Work = std::conditional_t<std::is_same_v<T, double>, double, float>;
    static constexpr int atOnce = 1;  // rows that are resized together

    FloatRows(const Resizing& r, const Axis<taps, float>& columns)
        : r_(r),
          columns_(columns),
          converted_(std::is_integral_v<T> ? size_t(r.from.width) * r.cn : 0),
          pitch_(std::is_same_v<Work, float> && r.cn <= 4 ? size_t(r.to.width) * r.cn : 0),
          weights_(taps * pitch_ + 1) {  // of 3 channels, vectors take a value too many
        for (size_t i = 0; i < pitch_; i++)
            for (int k = 0; k < taps; k++) weights_[k * pitch_ + i] = columns.weights(static_cast<int>(i / r.cn))[k];
    }

    void resize(int y, int, Work* const* dst) {
        const T* const src = r_.srcRow<T>(y);
        const Work* values;
        if constexpr (std::is_same_v<T, Work>) {
            values = src;
        } else {
            std::copy_n(src, size_t(r_.from.width) * r_.cn, converted_.data());
            values = converted_.data();
        }
        withChannels<1, 2, 3, 4, 0>(r_.cn, [&]<int channels>() { resizeRow<channels>(values, *dst); });
    }

    static void blend(const Work* const* rows, const float* w, T* dst, int width) {
        constexpr int block = sizeof(T) == 2 ? 8 : sizeof(T) == 4 ? 4 : 1 << 30;
        const int blocks = width - width % block, fours = taps == 8 ? width - width % 4 : blocks;
        blend<Order::Downwards>(rows, w, dst, 0, blocks);
        blend<Order::Upwards>(rows, w, dst, blocks, fours);
        blend<Order::SecondFirst>(rows, w, dst, fours, width);
    }

private:
    // The pixels of a row from x on as far as whole vectors read nothing behind the source. Returns where they end.
    template <int cn>
    int resizeVectors(const float* src, float* dst, int x, int end) const {
        using namespace simd;
        constexpr int pixels = cn == 1   ? 8
                               : cn == 2 ? 4
                                         : 2;  // of 3 channels a value too many, which the next replaces
        const int* const at = columns_.at();
        for (; x <= end - pixels && at[x + pixels - 1] + taps / 2 < r_.from.width - 1; x += pixels) {
            const auto pixel = [=](int i) { return src + (at[x + i] + 1 - taps / 2) * cn; };
            f32x8 v[taps];
            if constexpr (cn > 2) {
                unrolled<taps>([&](auto k) { v[k] = loadHalves<f32x8>(pixel(0) + k * cn, pixel(1) + k * cn); });
            } else if constexpr (cn == 2) {
                unrolled<taps>(
                    [&](auto k) { v[k] = as<f32x8>(gather<u64x4>([&](int i) { return pixel(i) + k * cn; })); });
            } else if constexpr (taps == 2) {
                const auto pairs = [&](int i) {
                    return as<f32x8>(gather<u64x4>([&](int k) { return pixel(i + k / 2 * 4 + k % 2); }));
                };
                f32x8 both[] = {pairs(0), pairs(2)};
                interleaveHalves(both);
                interleaveHalves(both);
                std::copy_n(both, 2, v);
            } else {
                unrolled<taps / 4>([&](auto part) {
                    f32x8 four[4];
                    unrolled<4>(
                        [&](auto i) { four[i] = loadHalves<f32x8>(pixel(i) + 4 * part, pixel(i + 4) + 4 * part); });
                    interleaveHalves(four);
                    unrolled<4>([&](auto k) { v[4 * part + k] = four[k]; });
                });
            }
            const auto weight = [&](int k) {
                const float* const w = weights_.data() + k * pitch_ + x * cn;
                return cn == 3 ? loadHalves<f32x8>(w, w + 3) : load<f32x8>(w);
            };
            f32x8 sum = fma(v[0], weight(0), v[1] * weight(1));  // the second one first
            unrolled<taps - 2>([&](auto k) { sum = fma(v[k + 2], weight(k + 2), sum); });
            cn == 3 ? storeHalves(dst + x * 3, dst + x * 3 + 3, sum) : store(dst + x * cn, sum);
        }
        return x;
    }

    template <int channels>
    void resizeRow(const Work* src, Work* dst) const {
        const int cn = channels ? channels : r_.cn, last = r_.from.width - 1, width = r_.to.width;
        const int begin = taps == 2 ? 0 : columns_.begin, end = std::max(begin, columns_.end);
        const int* const at = columns_.at();
        const float* const weights = columns_.weights(0);
        const auto beyondEnds = [=](int x, int to) {
            for (; x < to; x++)
                for (int c = 0; c < cn; c++) {
                    Work sum = 0;
                    for (int k = 0; k < taps; k++) {
                        const int pixel = std::clamp(at[x] + k + 1 - taps / 2, 0, last);
                        sum = std::fma(Work(src[pixel * cn + c]), Work(weights[x * taps + k]), sum);
                    }
                    dst[x * cn + c] = sum;
                }
        };
        beyondEnds(0, begin);
        int x = begin;
        if constexpr (std::is_same_v<Work, float> && channels > 0) x = resizeVectors<channels>(src, dst, x, end);
        for (; x < end; x++) {
            const Work* const s = src + (at[x] + 1 - taps / 2) * cn;
            for (int c = 0; c < cn; c++)
                dst[x * cn + c] = weightedSum<Order::SecondFirst, taps, Work>([=](int k) { return s[k * cn + c]; },
                                                                              weights + x * taps);
        }
        if constexpr (taps == 2) {
            for (int x = end; x < width; x++)
                for (int c = 0; c < cn; c++) dst[x * cn + c] = src[last * cn + c];
        } else {
            beyondEnds(end, width);
        }
    }

    template <Order order>
    static void blend(const Work* const* _rows, const float* w, T* dst, int from, int to) {
        const Work* rows[taps];
        std::copy_n(_rows, taps, rows);
        for (int x = from; x < to; x++)
            dst[x] = saturate_cast<T>(weightedSum<order, taps, Work>([&](int k) { return rows[k][x]; }, w));
    }

    const Resizing& r_;
    const Axis<taps, float>& columns_;
    AutoBuffer<Work> converted_;  // a row of the source
    size_t pitch_;
    AutoBuffer<float> weights_;  // those of every element for the first tap, then for the second one ...
};

// ---- Bytes with integer weights ----

// Every product is exact, so a sum may be taken apart. Pixels are multiplied as bytes: a weight is split into a high
// part, in units of 2^lowBits, and a low one. Where bytes have no instruction for that, 4 weights and more stay whole.
template <int taps>
class ByteRows {
public:
    using Weight = short;
    // Linear sums are needed without their last 4 bits only; cubic ones are exact as floats.
    using Work = std::conditional_t<taps == 2, short, std::conditional_t<taps == 4, float, int>>;
    static constexpr int atOnce = 2;

    ByteRows(const Resizing& r, const Axis<taps, short>& columns)
        : r_(r),
          count_((size_t(r.to.width) * r.cn + 15) / 16 * 16),
          high_(count_ * taps),
          low_(whole ? 0 : count_ * taps),
          bytes_(count_ * taps, r.from.width * r.cn, [&](int* places) {
              const int last = r.from.width - 1;
              r.forElements(count_, [&](size_t i, int x, int channel) {
                  const int first = columns.at()[x] + 1 - taps / 2;
                  const short* const weights = columns.weights(x);
                  for (int k = 0; k < taps; k++) {
                      const size_t at = place(i, k);
                      places[at] = std::clamp(first + k, 0, last) * r.cn + channel;
                      if constexpr (whole) {
                          high_[at] = weights[k];
                      } else {
                          high_[at] = static_cast<int8_t>(std::min(weights[k] >> lowBits, 127));
                          low_[at] = static_cast<int8_t>(weights[k] - (high_[at] << lowBits));
                      }
                  }
              });
          }) {}

    void resize(int y, int n, Work* const* dst) const {
        int i = 0;
        for (; i + 2 <= n; i += 2)
            resizeRows<2>({r_.srcRow<uchar>(y + i), r_.srcRow<uchar>(y + i + 1)}, {dst[i], dst[i + 1]});
        if (i < n) resizeRows<1>({r_.srcRow<uchar>(y + i)}, {dst[i]});
    }

    static void blend(const Work* const* _rows, const short* w, uchar* dst, int width) {
        const Work* rows[taps];
        std::copy_n(_rows, taps, rows);
        int x = 0;
        if constexpr (taps == 2) {  // what is dropped is not rounded
            for (; x < width; x++)
                dst[x] = static_cast<uchar>(((w[0] * rows[0][x] >> 16) + (w[1] * rows[1][x] >> 16) + 2) >> 2);
        }
        if constexpr (taps == 4) {  // in blocks of 8, halves go to the even number
            using namespace simd;
            f32x8 scaled[taps];
            for (int k = 0; k < taps; k++) scaled[k] = splat<f32x8>(w[k] * (1.f / (unit * unit)));
            x = width - width % 8;
            storeRounded(dst, x, [&](int i) {
                const auto row = [&](int k) { return load<f32x8>(rows[k] + i); };
                const f32x8 last = fma(row(2), scaled[2], row(3) * scaled[3]);
                return fma(row(0), scaled[0], fma(row(1), scaled[1], last));
            });
        }
        for (; x < width; x++) {
            const int sum = weightedSum<Order::Upwards, taps, int>([&](int k) { return rows[k][x]; }, w);
            dst[x] = saturate_cast<uchar>((sum + unit * unit / 2) >> 22);
        }
    }

private:
    static constexpr int lowBits = taps == 2 ? 4 : 5;
    static constexpr bool whole = taps > 2 && !simd::addsNeighbours;

    // Where the pixel for a tap stands among the picked bytes. All of an element lie together, but at most 4 in one
    // block: of 8, the others follow in the next.
    static size_t place(size_t element, int tap) {
        if (taps < 8) return element * taps + tap;
        return element / 8 * 64 + element % 8 * 4 + tap / 4 * 32 + tap % 4;
    }

    template <int n>
    void resizeRows(const uchar* const (&src)[n], Work* const (&dst)[n]) const {
        using namespace simd;
        constexpr int parts = taps == 8 ? 2 : 1;
        const auto* const high = high_.data();
        const int8_t* const low = low_.data();
        bytes_.template pick<parts>(src, [=](size_t i, const u8x32(&v)[parts][n]) {
            const auto highSums = [=](const u8x32& bytes, size_t k) {
                return mulAddPairs(bytes, load<s8x32>(high + (i * parts + k) * 32));
            };
            const auto lowSums = [=](const u8x32& bytes, size_t k) {
                return mulAddPairs(bytes, load<s8x32>(low + (i * parts + k) * 32));
            };
            unrolled<n>([&](auto r) {
                if constexpr (taps == 2) {
                    store(dst[r] + i * 16, highSums(v[0][r], 0) + (lowSums(v[0][r], 0) >> lowBits));
                } else {
                    s32x8 sums;
                    if constexpr (whole) {
                        s32x8 first{}, second{};
                        unrolled<parts>([&](auto k) {
                            const short* const w = high + (i * parts + k) * 32;
                            first += mulAddPairs(as<s16x16>(widenLow(v[k][r])), load<s16x16>(w));
                            second += mulAddPairs(as<s16x16>(widenHigh(v[k][r])), load<s16x16>(w + 16));
                        });
                        sums = addPairs(first, second);
                    } else {
                        s16x16 h = highSums(v[0][r], 0), l = lowSums(v[0][r], 0);
                        if constexpr (parts == 2) {
                            h += highSums(v[1][r], 1);
                            l += lowSums(v[1][r], 1);
                        }
                        sums = mulAddPairs(h, splat<s16x16>(1 << lowBits)) + mulAddPairs(l, splat<s16x16>(1));
                    }
                    if constexpr (taps == 4)
                        store(dst[r] + i * 8, toFloat(sums));
                    else
                        store(dst[r] + i * 8, sums);
                }
            });
        });
    }

    const Resizing& r_;
    size_t count_;  // elements that are made
    AutoBuffer<std::conditional_t<whole, short, int8_t>> high_;
    AutoBuffer<int8_t> low_;
    PickedBytes bytes_;
};

// ---- All rows ----

template <class T, int taps>
void resizeSeparable(const Resizing& r) {
    using TypedRows = std::conditional_t<std::is_same_v<T, uchar>, ByteRows<taps>, FloatRows<T, taps>>;
    using Work = typename TypedRows::Work;
    using Axis = Axis<taps, typename TypedRows::Weight>;
    const Axis columns(r.from.width, r.to.width, r.factorX, r.stepX, r.byArea && r.stepX <= 1, taps == 2);
    const Axis lines(r.from.height, r.to.height, r.factorY, r.stepY, r.byArea && r.stepY <= 1, false);
    TypedRows rows(r, columns);

    // Row y of the source waits at place y % places. When one is missing, those that follow are made too, unless some
    // of them will not be needed. Rows a power of two apart would drive each other out of the cache.
    constexpr int places = taps + TypedRows::atOnce - 1;
    const int width = r.to.width * r.cn, atOnce = r.stepY <= taps / 2 + 1 ? TypedRows::atOnce : 1;
    const size_t pitch = (size_t(width) + 31) / 32 * 32 + 64 / sizeof(Work);
    AutoBuffer<Work> room(places * pitch);
    int held[places];
    std::fill(held, held + places, -1);
    for (int y = 0; y < r.to.height; y++) {
        const Work* needed[taps];
        for (int k = 0; k < taps; k++) {
            const int row = std::clamp(lines.at()[y] + k + 1 - taps / 2, 0, r.from.height - 1);
            if (held[row % places] != row) {
                const int n = std::min(atOnce, r.from.height - row);
                Work* made[TypedRows::atOnce] = {};
                for (int i = 0; i < n; i++) {
                    held[(row + i) % places] = row + i;
                    made[i] = room.data() + (row + i) % places * pitch;
                }
                rows.resize(row, n, made);
            }
            needed[k] = room.data() + row % places * pitch;
        }
        TypedRows::blend(needed, lines.weights(y), r.dstRow<T>(y), width);
    }
}

template <int taps>
constexpr ResizeTable table = byImageDepth([]<class T> { return resizeSeparable<T, taps>; });

}  // namespace

constinit const ResizeTable resizeLinearTab = table<2>;
constinit const ResizeTable resizeCubicTab = table<4>;
constinit const ResizeTable resizeLanczosTab = table<8>;

}  // namespace kx
