// Shrinking to the means of the areas that the pixels cover.
//
// The order in which floating-point values are added is part of the result.
#include <algorithm>
#include <cmath>
#include <cstdlib>
#include <limits>

#include "core/src/numbers/interleave.hpp"
#include "core/src/numbers/tables.hpp"
#include "imgproc/src/geometry/picked_bytes.hpp"
#include "imgproc/src/geometry/resize.hpp"
#include "kestrix2/core/memory.hpp"
#include "kestrix2/core/saturate.hpp"

namespace kx {

namespace {

// ---- Blocks of whole pixels ----

template <class T>
using Mean = std::conditional_t<std::is_same_v<T, double>, double, float>;
template <class T>
using Total = std::conditional_t<std::is_same_v<T, uchar>, int64, Mean<T>>;

struct Block {
    int width, height, cn;

    int64 area() const { return int64(width) * height; }
    float scale() const { return 1 / static_cast<float>(area()); }
};

// A float that is the sum of many values has too few digits to take up another one.
template <class T>
bool isTooLargeForFloat(const Block& block) {
    return std::is_same_v<Total<T>, float> && block.area() > 4096;
}

// Four sums, as none can take the next value at once.
template <class T>
T largeMean(const T* src, size_t step, const Block& block) {
    double sums[4] = {};
    for (int y = 0; y < block.height; y++, src += step) {
        const T* p = src;
        int x = 0;
        for (; x <= block.width - 4; x += 4, p += 4 * block.cn)
            for (int k = 0; k < 4; k++) sums[k] += p[k * block.cn];
        for (; x < block.width; x++, p += block.cn) sums[0] += *p;
    }
    return saturate_cast<T>((sums[0] + sums[1] + sums[2] + sums[3]) / static_cast<double>(block.area()));
}

// Adds the values of a block in groups of four.
template <class T>
T blockMean(const T* src, size_t step, const Block& block) {
    if (isTooLargeForFloat<T>(block)) return largeMean(src, step, block);
    using Group = std::conditional_t<std::is_integral_v<T>, int, T>;
    int x = 0;
    const auto next = [&] {
        const Group v = src[x * block.cn];
        if (++x == block.width) {
            x = 0;
            src += step;
        }
        return v;
    };
    Total<T> sum = 0;
    int64 left = block.area();
    for (; left >= 4; left -= 4) {
        Group group = next();
        for (int i = 1; i < 4; i++) group += next();
        sum += static_cast<Total<T>>(group);
    }
    for (; left > 0; left--) sum += static_cast<Total<T>>(next());
    return saturate_cast<T>(static_cast<Mean<T>>(sum) * block.scale());
}

// What of a block lies inside the source.
template <class T>
T partialMean(const T* src, size_t step, const Block& block) {
    if (isTooLargeForFloat<T>(block)) return largeMean(src, step, block);
    Total<T> sum = 0;
    for (int y = 0; y < block.height; y++)
        for (int x = 0; x < block.width; x++) sum += src[y * step + x * block.cn];
    return saturate_cast<T>(static_cast<float>(sum) / static_cast<float>(block.area()));
}

// The means of a row of `n` blocks whose sums are exact in any order: added down the columns first. This and
// averagePairs are faster if they aren't inlined.
template <class T, int blockWidth>
[[gnu::noinline]] void exactMeans(const T* src, size_t step, const Block& block, int* sums, T* dst, int n) {
    const int blockCols = blockWidth ? blockWidth : block.width, cn = block.cn, width = n * blockCols * cn;
    std::copy_n(src, width, sums);
    for (int y = 1; y < block.height; y++)
        for (int x = 0; x < width; x++) sums[x] += src[y * step + x];
    int* to = sums;  // never ahead of what is still to be read
    for (const int* from = sums; from != sums + width; from += blockCols * cn)
        for (int c = 0; c < cn; c++) {
            int sum = 0;
            for (int x = 0; x < blockCols; x++) sum += from[x * cn + c];
            *to++ = sum;
        }
    const float scale = block.scale();
    for (int x = 0; x < n * cn; x++) dst[x] = saturate_cast<T>(static_cast<float>(sums[x]) * scale);
}
template <class T>
void exactMeans(const T* src, size_t step, const Block& block, int* sums, T* dst, int n) {
    if (block.width == 1) return exactMeans<T, 1>(src, step, block, sums, dst, n);
    if (block.width == 3) return exactMeans<T, 3>(src, step, block, sums, dst, n);
    if (block.width == 4) return exactMeans<T, 4>(src, step, block, sums, dst, n);
    exactMeans<T, 0>(src, step, block, sums, dst, n);
}

// Brings the channels of neighbouring pixels together.
template <int cn>
KX_SIMD_INLINE simd::u8x32 pairPixels(simd::u8x32 v) {
    if constexpr (cn == 1) return v;
    static constexpr auto order = [] {
        std::array<uint8_t, 32> from{};
        for (int i = 0; i < 32; i++)
            from[i] = static_cast<uint8_t>(i % 16 / (2 * cn) * 2 * cn + i % 2 * cn + i % (2 * cn) / 2);
        return from;
    }();
    return simd::shuffleBytes(v, simd::load<simd::u8x32>(&order));
}

// What is added to a sum of four integers so that a quarter of it is rounded: halves up, of two channels to the even
// one.
template <int cn, class T>
KX_SIMD_INLINE T roundingOf(T quarter, T one) {
    return cn == 2 ? one + (quarter & one) : one + one;
}

// The means of at least 32 blocks of 2 x 2 pixels.
template <int cn>
void halveBytes(const uchar* upper, const uchar* lower, uchar* dst, int n) {
    using namespace simd;
    const auto means = [](u8x32 a, u8x32 b) {
        const s16x16 sum = as<s16x16>(addPairs(addPairs({}, a), b));
        return (sum + roundingOf<cn>(sum >> 2, splat<s16x16>(1))) >> 2;
    };
    if constexpr (cn == 3) {
        for (int i = 0; i < n; i += 32) {
            const int x = std::min(i, n - 32) * 3;
            s16x16 half[2][3];
            for (int k = 0; k < 2; k++) {
                u8x32 a[3], b[3];
                loadChannels(upper + 2 * x + k * 96, a);
                loadChannels(lower + 2 * x + k * 96, b);
                unrolled<3>([&](auto c) { half[k][c] = means(a[c], b[c]); });
            }
            u8x32 out[3];
            unrolled<3>([&](auto c) { out[c] = narrow<u8x32>(half[0][c], half[1][c]); });
            storeChannels(dst + x, out);
        }
    } else {
        for (int i = 0; i < n * cn; i += 32) {
            const int x = std::min(i, n * cn - 32);
            const auto half = [&](int k) {
                const auto pairs = [=](const uchar* row) { return pairPixels<cn>(load<u8x32>(row + 2 * x + k)); };
                return means(pairs(upper), pairs(lower));
            };
            store(dst + x, narrow<u8x32>(half(0), half(32)));
        }
    }
}

// Of floats in 2 or 3 channels the four are added one after the other. Two pixels a vector: of 3 channels each is
// stored with a value too many, which the next one replaces.
template <int cn>
int halveInOrder(const float* upper, const float* lower, float* dst, int n) {
    using namespace simd;
    int x = 0;
    for (; x < n - 2; x += 2, upper += 4 * cn, lower += 4 * cn, dst += 2 * cn) {
        const auto pixels = [](const float* p) { return loadHalves<f32x8>(p, p + 2 * cn); };
        const f32x8 sum = pixels(upper) + pixels(upper + cn) + pixels(lower) + pixels(lower + cn);
        storeHalves(dst, dst + cn, (f32x8() + sum) * splat<f32x8>(0.25f));
    }
    return x;
}

// The means of `n` blocks of 2 x 2 pixels, as far as they have a way of their own. Returns the number of those.
template <class T, int cn>
int halve(const T* upper, const T* lower, T* dst, int n) {
    if constexpr (std::is_same_v<T, uchar>)
        if (n >= 32) {
            halveBytes<cn>(upper, lower, dst, n);
            return n;
        }
    if constexpr (!std::is_integral_v<T> && (cn == 2 || cn == 3)) return halveInOrder<cn>(upper, lower, dst, n);
    if (!std::is_integral_v<T> && cn == 1) n -= n % 4;
    for (int x = 0; x < n; x++, upper += 2 * cn, lower += 2 * cn, dst += cn)
        for (int c = 0; c < cn; c++) {
            if constexpr (std::is_integral_v<T>) {
                const int sum = upper[c] + upper[c + cn] + lower[c] + lower[c + cn];
                dst[c] = static_cast<T>((sum + roundingOf<cn>(sum >> 2, 1)) >> 2);
            } else {
                dst[c] = ((upper[c] + upper[c + cn]) + (lower[c] + lower[c + cn])) * 0.25f;
            }
        }
    return n;
}
template <class T>
int halve(const T* upper, const T* lower, T* dst, int n, int cn) {
    if constexpr (std::is_same_v<T, double>) {
        return 0;
    } else {
        if (cn > 4) return 0;
        withChannels<1, 2, 3, 4>(cn, [&]<int channels>() { n = halve<T, channels>(upper, lower, dst, n); });
        return n;
    }
}

// The same for blocks of two pixels, beside each other or one above the other.
template <class T>
[[gnu::noinline]] int averagePairs(const T* src, size_t step, const Block& block, T* dst, int n) {
    const auto mean = [](T a, T b) {
        if constexpr (std::is_integral_v<T>)
            return static_cast<T>((a + b + ((a + b) >> 1 & 1)) >> 1);  // halves to the even one
        else
            return (T() + a + b) * T(0.5);
    };
    if (block.height == 2) {
        const int width = n * block.cn;  // which bytes that are written might change
        for (int x = 0; x < width; x++) dst[x] = mean(src[x], src[step + x]);
        return n;
    }
    if (block.cn > 4) return 0;
    withChannels<1, 2, 3, 4>(block.cn, [&]<int cn>() {
        for (int x = 0; x < n; x++)
            for (int c = 0; c < cn; c++) dst[x * cn + c] = mean(src[2 * x * cn + c], src[(2 * x + 1) * cn + c]);
    });
    return n;
}

template <class T>
void resizeBlocks(const Resizing& r) {
    const Block block{kxRound(r.stepX), kxRound(r.stepY), r.cn};
    const int cn = r.cn, inside = std::min(r.from.width / block.width, r.to.width);
    const bool isHalf = block.width == 2 && block.height == 2;
    const bool isExact = std::is_integral_v<T> && block.area() <= (sizeof(T) == 1 ? 1 << 23 : 256);
    const size_t step = r.srcStep / sizeof(T);
    AutoBuffer<int> sums(isExact ? size_t(inside) * block.width * cn : 0);
    for (int y = 0; y < r.to.height; y++) {
        const int64 top = int64(y) * block.height, height = std::min<int64>(block.height, r.from.height - top);
        T* const dst = r.dstRow<T>(y);
        if (height <= 0) {
            std::fill_n(dst, r.to.width * cn, T());
            continue;
        }
        const T* const src = r.srcRow<T>(static_cast<int>(top));
        const auto at = [=](int x) { return size_t(x) * block.width * cn; };
        const int whole = height == block.height ? inside : 0;
        int x = isHalf              ? halve(src, src + step, dst, whole, cn)
                : block.area() == 2 ? averagePairs(src, step, block, dst, whole)
                                    : 0;
        if constexpr (std::is_integral_v<T>)
            if (isExact && x < whole) {
                exactMeans(src + at(x), step, block, sums.data(), dst + x * cn, whole - x);
                x = whole;
            }
        for (; x < whole; x++)
            for (int c = 0; c < cn; c++) dst[x * cn + c] = blockMean(src + at(x) + c, step, block);
        for (; x < r.to.width; x++) {
            const int64 width = std::min<int64>(block.width, r.from.width - int64(x) * block.width);
            const Block part{static_cast<int>(width), static_cast<int>(height), cn};
            for (int c = 0; c < cn; c++) dst[x * cn + c] = width > 0 ? partialMean(src + at(x) + c, step, part) : T();
        }
    }
}

// ---- Parts of pixels ----

// The pixels that a cell of the source, which becomes one pixel of the result, covers, and the share of each.
class Cells {
public:
    struct Share {
        int pixel;
        float weight;
    };

    Cells(int from, int to, double step) : shares_(2 * size_t(from)), starts_(to + 1) {
        constexpr double sliver = 1e-6;  // nothing but rounding
        int n = 0;
        for (int i = 0; i < to; i++) {
            starts_[i] = n;
            const double begin = i * step, end = begin + step, size = std::min(step, from - begin);
            const int last = std::min(kxFloor(end), from - 1), first = std::min(kxCeil(begin), last);
            const auto add = [&](int pixel, double covered) {
                shares_[n++] = {pixel, static_cast<float>(covered / size)};
            };
            if (first - begin > sliver) add(first - 1, first - begin);
            for (int pixel = first; pixel < last; pixel++) add(pixel, 1);
            if (end - last > sliver) add(last, std::min({end - last, 1., size}));
        }
        starts_[to] = n;
    }

    int most() const {  // pixels of a cell
        int n = 0;
        for (size_t i = 1; i < starts_.size(); i++) n = std::max(n, starts_[i] - starts_[i - 1]);
        return n;
    }
    const Share* begin(int i) const { return shares_.data() + starts_[i]; }
    const Share* end(int i) const { return shares_.data() + starts_[i + 1]; }

private:
    AutoBuffer<Share> shares_;
    AutoBuffer<int> starts_;
};

// Makes rows of means along the rows of the source, `n` of them from row y on.
template <class T>
class ShrunkRows {
public:
    ShrunkRows(const Resizing& r, const Cells& columns) : r_(r), columns_(columns) {}

    void make(int y, int n, Mean<T>* const* dst) const {
        for (int i = 0; i < n; i++) {
            const T* const src = r_.srcRow<T>(y + i);
            if (r_.cn == 1) make<1>(src, dst[i]);
            if (r_.cn == 2) make<2>(src, dst[i]);
            if (r_.cn == 3) make<3>(src, dst[i]);
            if (r_.cn == 4) make<4>(src, dst[i]);
        }
    }

private:
    template <int cn>
    void make(const T* src, Mean<T>* dst) const {
        for (int x = 0; x < r_.to.width; x++, dst += cn) {
            Mean<T> sum[cn] = {};
            for (auto *s = columns_.begin(x), *end = columns_.end(x); s != end; s++)
                for (int c = 0; c < cn; c++)
                    sum[c] = std::fma(Mean<T>(src[s->pixel * cn + c]), Mean<T>(s->weight), sum[c]);
            std::copy_n(sum, cn, dst);
        }
    }

    const Resizing& r_;
    const Cells& columns_;
};

// The same for all but doubles, eight means at once. Cells of fewer pixels than others get some of weight 0.
template <class T>
class PickedRows {
public:
    PickedRows(const Resizing& r, const Cells& columns)
        : r_(r),
          isNarrow_(sizeof(T) == 1 && columns.most() <= 2),
          taps_(isNarrow_ ? 2 : (columns.most() + perLane - 1) / perLane * perLane),
          count_((size_t(r.to.width) * r.cn + 15) / 16 * 16),
          weights_(count_ * taps_),
          bytes_(count_ * taps_ * sizeof(T), r.from.width * r.cn * int(sizeof(T)), [&](int* places) {
              r.forElements(count_, [&](size_t i, int x, int channel) {
                  const auto* s = columns.begin(x);
                  float weight = s->weight;
                  for (int k = 0; k < taps_; k++) {
                      // A lane of 32 bits holds pixels of one cell; or two bytes, and two of the cell 4 elements on.
                      const size_t block = isNarrow_ ? i / 16 : i / 8 * (taps_ / perLane) + k / perLane;
                      const size_t part = isNarrow_ ? i % 8 / 4 * 2 + k : k % perLane;
                      const size_t lane = isNarrow_ ? i % 16 / 8 * 4 + i % 4 : i % 8;
                      int* const place = places + block * 32 + lane * 4 + part * sizeof(T);
                      for (int b = 0; b < int(sizeof(T)); b++)
                          place[b] = (s->pixel * r.cn + channel) * int(sizeof(T)) + b;
                      weights_[(block * perLane + part) * 8 + lane] = weight;
                      if (s + 1 < columns.end(x))
                          weight = (++s)->weight;
                      else
                          weight = 0;
                  }
              });
          }) {}

    void make(int y, int n, float* const* dst) const {
        if (n == 2)
            make<2>({r_.srcRow<uchar>(y), r_.srcRow<uchar>(y + 1)}, {dst[0], dst[1]});
        else
            make<1>({r_.srcRow<uchar>(y)}, {dst[0]});
    }

private:
    static constexpr int perLane = 4 / sizeof(T);

    template <int n>
    void make(const uchar* const (&src)[n], float* const (&dst)[n]) const {
        using namespace simd;
        const float* const weights = weights_.data();
        const auto pixel = [](u8x32 v, auto k) KX_INLINED {
            constexpr int bits = 8 * sizeof(T);
            if constexpr (std::is_same_v<T, float>)
                return as<f32x8>(v);
            else if constexpr (std::is_signed_v<T>)
                return toFloat((as<s32x8>(v) << (32 - bits - bits * k)) >> (32 - bits));
            else
                return toFloat(as<s32x8>((as<u32x8>(v) >> (bits * k)) & splat<u32x8>(std::numeric_limits<T>::max())));
        };
        if (isNarrow_) {
            return bytes_.pick(src, [=](size_t i, const u8x32(&v)[1][n]) KX_INLINED {
                f32x8 w[4];
                for (int k = 0; k < 4; k++) w[k] = load<f32x8>(weights + i * 32 + k * 8);
                unrolled<n>([&](auto r) KX_INLINED {
                    const auto weigh = [&](auto k) { return pixel(v[0][r], k) * w[k]; };
                    const f32x8 a = fma(pixel(v[0][r], 1), w[1], weigh(0)), b = fma(pixel(v[0][r], 3), w[3], weigh(2));
                    store(dst[r] + i * 16, lowHalves(a, b));
                    store(dst[r] + i * 16 + 8, highHalves(a, b));
                });
            });
        }
        size_t at = 0;
        int tap = 0;
        f32x8 sum[n] = {};
        bytes_.pick(src, [&](size_t i, const u8x32(&v)[1][n]) KX_INLINED {
            unrolled<n>([&](auto r) KX_INLINED {
                if (tap == 0) sum[r] = f32x8{};
                unrolled<perLane>([&](auto k) KX_INLINED {
                    const f32x8 weight = load<f32x8>(weights + (i * perLane + k) * 8);
                    if constexpr (std::is_same_v<T, float>)  // Infinity times 0 would count
                        sum[r] = select(weight != f32x8(), fma(pixel(v[0][r], k), weight, sum[r]), sum[r]);
                    else
                        sum[r] = fma(pixel(v[0][r], k), weight, sum[r]);
                });
                store(dst[r] + at, sum[r]);
            });
            if ((tap += perLane) == taps_) {
                tap = 0;
                at += 8;
            }
        });
    }

    const Resizing& r_;
    bool isNarrow_;  // no cell has more than two pixels
    int taps_;       // pixels a cell, some of weight 0
    size_t count_;   // means that are made
    AutoBuffer<float> weights_;
    PickedBytes bytes_;
};

// Weighs two rows and rounds the result.
template <class T, class S>
void finish(const S* a, S weightA, const S* b, S weightB, T* dst, int width) {
    if constexpr (std::is_same_v<T, uchar>) {
        using namespace simd;
        const f32x8 wa = splat<f32x8>(weightA), wb = splat<f32x8>(weightB);
        storeRounded(dst, width, [=](int x) { return fma(wb, load<f32x8>(b + x), wa * load<f32x8>(a + x)); });
    } else {
        for (int x = 0; x < width; x++) dst[x] = saturate_cast<T>(std::fma(weightB, b[x], weightA * a[x]));
    }
}

template <class T, class Rows>
void resizeArea(const Resizing& r, const Cells& columns, const Cells& lines) {
    using S = Mean<T>;
    const Rows rows(r, columns);

    // Rows are made in pairs. The one before them is kept, as two cells may share it.
    const int width = r.to.width * r.cn;
    const size_t pitch = (size_t(width) + 31) / 32 * 32 + 64 / sizeof(S);
    AutoBuffer<S> room(4 * pitch);
    S* const sum = room.data() + 3 * pitch;
    int made = 0;
    const auto row = [&](int y) -> const S* {
        const auto place = [&](int i) { return room.data() + i % 3 * pitch; };
        if (y >= made) {
            S* const next[] = {place(y), place(y + 1)};
            made = std::min(y + 2, r.from.height);
            rows.make(y, made - y, next);
        }
        return place(y);
    };

    for (int y = 0; y < r.to.height; y++) {
        const auto *s = lines.begin(y), *const last = lines.end(y) - 1;
        T* const dst = r.dstRow<T>(y);
        if (s == last - 1) {
            const S* const first = row(s->pixel);
            finish(first, S(s->weight), row(last->pixel), S(last->weight), dst, width);
            continue;
        }
        std::fill_n(sum, width, S());
        for (; s < last; s++) {
            const S weight = s->weight, *const next = row(s->pixel);
            for (int x = 0; x < width; x++) sum[x] = std::fma(weight, next[x], sum[x]);
        }
        finish(sum, S(1), row(last->pixel), S(last->weight), dst, width);
    }
}

template <class T>
void resizeArea(const Resizing& r) {
    const Cells columns(r.from.width, r.to.width, r.stepX), lines(r.from.height, r.to.height, r.stepY);
    if constexpr (sizeof(T) <= 4) {
        // Picking is slow where a few means come from far apart, and planning it takes as long as many rows, most of
        // all if they are long.
        const bool areClose = columns.most() <= 4 && r.cn * sizeof(T) <= 6,
                   areMany = std::min(r.to.width, r.to.height) >= 32 && r.from.height >= r.to.width / 8;
        if (sizeof(T) == 1 || (areClose && areMany)) return resizeArea<T, PickedRows<T>>(r, columns, lines);
    }
    resizeArea<T, ShrunkRows<T>>(r, columns, lines);
}

}  // namespace

constinit const ResizeTable resizeBlocksTab = byImageDepth([]<class T> { return resizeBlocks<T>; });
constinit const ResizeTable resizeAreaTab = byImageDepth([]<class T> { return resizeArea<T>; });

}  // namespace kx
