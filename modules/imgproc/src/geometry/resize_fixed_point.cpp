// Linear resizing in fixed point: weights are rounded once, everything else is exact or clamped.
#include <algorithm>

#include "core/src/numbers/tables.hpp"
#include "imgproc/src/geometry/picked_bytes.hpp"
#include "imgproc/src/geometry/resize.hpp"
#include "imgproc/src/numbers/fixed_point.hpp"
#include "kestrix2/core/memory.hpp"

namespace kx {

namespace {

// The two neighbours of every place along one axis, and the second one's weight. Places from `begin` to `end` have two.
template <class F>
struct Places {
    struct Place {
        int pixel;
        F first, second;
    };

    // Place i has its centre at (i + 0.5) * step - 0.5 in the source. From 4 pixels to 8, place 0
    // lies at -0.25 and place 7 at 3.25, so begin is 1 and end is 7; place 1 lies at 0.25 and
    // takes pixels 0 and 1.
    Places(int from, int to, double factor) : begin(0), end(to), at_(to) {
        const double step = 1 / factor;
        for (int i = 0; i < to; i++) {
            const double x = (i + 0.5) * step - 0.5;
            const int pixel = kxFloor(x);
            // A source of one pixel has no second neighbour, so all its places end up before
            // `begin` and copy pixel 0.
            if (pixel < 0 || from == 1) {
                begin = i + 1;
            } else if (pixel >= from - 1) {
                end = std::min(end, i);
            } else {
                const F second = F::of(softdouble(x - pixel));
                // Taking the first weight as the rest of one keeps their sum exact after rounding,
                // so equal neighbours give back their own value.
                at_[i] = {pixel, F::one() - second, second};
            }
        }
        end = std::max(begin, end);
    }

    // Valid from `begin` to `end` only: the constructor sets no other elements.
    const Place& operator[](int i) const { return at_[i]; }

    int begin, end;

private:
    AutoBuffer<Place> at_;
};

// Makes rows of the result's width, and elements of one or two of them.
template <class T, class F>
class ResizedRows {
public:
    // Both arguments are kept as references and must outlive this object.
    ResizedRows(const Resizing& r, const Places<F>& columns) : r_(r), columns_(columns) {}

    void make(int y, F* dst) const {
        const T* const src = r_.srcRow<T>(y);
        withChannels<1, 3, 0>(r_.cn, [&]<int channels>() { make<channels>(src, dst); });
    }

    static void round(const F* row, T* dst, int n) {
        for (int x = 0; x < n; x++) dst[x] = row[x].template to<T>();
    }
    static void blend(F first, const F* a, F second, const F* b, T* dst, int n) {
        for (int x = 0; x < n; x++) dst[x] = (first * a[x] + second * b[x]).template to<T>();
    }

private:
    template <int channels>
    void make(const T* src, F* dst) const {
        // 0 channels stands for a count known only at run time.
        const int cn = channels ? channels : r_.cn, width = r_.to.width;
        const int begin = columns_.begin, end = columns_.end;
        const T* const last = src + (r_.from.width - 1) * cn;
        for (int x = 0; x < begin; x++)
            for (int c = 0; c < cn; c++) *dst++ = F::of(src[c]);
        const auto* const places = &columns_[0];
        for (int x = begin; x < end; x++) {
            const auto [pixel, first, second] = places[x];
            const T* const s = src + pixel * cn;
            // The element at c + cn is still inside the row, as places in this range have a pixel
            // below the last one.
            for (int c = 0; c < cn; c++) *dst++ = first * s[c] + second * s[c + cn];
        }
        for (int x = end; x < width; x++)
            for (int c = 0; c < cn; c++) *dst++ = F::of(last[c]);
    }

    const Resizing& r_;
    const Places<F>& columns_;
};

// Bytes go many at once: no sum of theirs is ever clamped. A weight, up to 256, is split into a high part and a low bit
// or two.
template <>
class ResizedRows<uchar, ufixedpoint16> {
    using F = ufixedpoint16;

public:
    ResizedRows(const Resizing& r, const Places<F>& columns)
        : r_(r),
          count_((size_t(r.to.width) * r.cn + 15) / 16 * 16),
          high_(2 * count_),
          low_(2 * count_),
          bytes_(2 * count_, r.from.width * r.cn, [&](int* places) {
              // This runs while bytes_ is constructed and fills high_ and low_, so these two must
              // be declared before it.
              r.forElements(count_, [&](size_t i, int x, int channel) {
                  // Outside of the range, the nearest end pixel gets the full weight. Both taps
                  // then point at that pixel, so none behind the row is picked.
                  typename Places<F>::Place p{x < columns.begin ? 0 : r.from.width - 1, F::one(), F()};
                  const bool isInside = x >= columns.begin && x < columns.end;
                  if (isInside) p = columns[x];
                  const auto put = [&](size_t at, int pixel, F weight) {
                      places[at] = pixel * r.cn + channel;
                      // Weight 77 becomes 38 and 1. Weight 256 would give 128, too much for a
                      // signed byte, so it becomes 127 and 2.
                      high_[at] = static_cast<int8_t>(std::min(weight.raw >> 1, 127));
                      low_[at] = static_cast<int8_t>(weight.raw - 2 * high_[at]);
                  };
                  put(2 * i, p.pixel, p.first);
                  put(2 * i + 1, p.pixel + isInside, p.second);
              });
          }) {}

    void make(int y, F* dst) const {
        using namespace simd;
        const int8_t *const high = high_.data(), *const low = low_.data();
        const uchar* const rows[] = {r_.srcRow<uchar>(y)};
        bytes_.pick(rows, [=](size_t i, const u8x32(&v)[1][1]) {
            // The high parts of a pair add up to 128 at most, so a sum is at most 255 * 128 =
            // 32640 and fits in 16 signed bits. Doubled and with the low sum added, it reaches
            // 65280 at most, which needs the unsigned type.
            const u16x16 highSums = as<u16x16>(mulAddPairs(v[0][0], load<s8x32>(high + i * 32)));
            store(dst + i * 16, (highSums << 1) + as<u16x16>(mulAddPairs(v[0][0], load<s8x32>(low + i * 32))));
        });
    }

    static void round(const F* row, uchar* dst, int n) {
        using namespace simd;
        // Adding 128, half of a unit, rounds halves up: 384, which is 1.5, becomes 2.
        const auto rounded = [=](int x) { return as<s16x16>((load<u16x16>(row + x) + splat<u16x16>(128)) >> 8); };
        storeBytes(dst, n, [=](int x) { return narrow<u8x32>(rounded(x), rounded(x + 16)); });
    }
    static void blend(F first, const F* a, F second, const F* b, uchar* dst, int n) {
        using namespace simd;
        // Multiplied as signed numbers, which are smaller by 32768; the weights add up to 256.
        const s16x16 weights = as<s16x16>(splat<u32x8>(first.raw | second.raw << 16));
        // The first term gives back the 32768 taken from each value, times the weights' sum; the
        // second is half of the 65536 that dropping the lower halves divides by. With 25600 in
        // both rows, -7168 * 256 + offset is 6586368, whose upper half is 100.
        const s32x8 offset = splat<s32x8>(32768 * 256 + 32768);
        const auto blended = [=](int x) {
            const u16x16 top = splat<u16x16>(32768);
            s16x16 u = as<s16x16>(load<u16x16>(a + x) ^ top), v = as<s16x16>(load<u16x16>(b + x) ^ top);
            s32x8 low = offset, high = offset;
            pairUp(u, v);
            addProducts(low, high, u, v, weights);
            return upperHalves(low, high);
        };
        storeBytes(dst, n, [=](int x) { return narrow<u8x32>(blended(x), blended(x + 16)); });
    }

private:
    const Resizing& r_;
    size_t count_;  // elements that are made
    AutoBuffer<int8_t> high_, low_;
    PickedBytes bytes_;
};

template <class T, class F>
void resizeFixedPoint(const Resizing& r) {
    const Places<F> columns(r.from.width, r.to.width, r.factorX), lines(r.from.height, r.to.height, r.factorY);
    const ResizedRows<T, F> rows(r, columns);
    const int width = r.to.width * r.cn;
    // Vectors write 16 elements and read 32 at once, so a row needs room past its width: 100
    // elements get 128.
    const size_t pitch = (size_t(width) + 31) / 32 * 32;
    AutoBuffer<F> room(2 * pitch);
    // No row has number -1, so both places start out empty.
    int held[2] = {-1, -1};
    const auto row = [&](int y) {
        // Neighbouring rows differ in parity, so making one never overwrites the other. Going from
        // rows 4 and 5 to 5 and 6, only 6 is made, in the place of 4.
        F* const line = room.data() + y % 2 * pitch;
        if (held[y % 2] != y) rows.make(y, line);
        held[y % 2] = y;
        return line;
    };
    for (int y = 0; y < r.to.height; y++) {
        T* const dst = r.dstRow<T>(y);
        // Beyond the first or last row's centre a single row is enough. This also covers a source
        // of height 1, where row `upper + 1` would not exist.
        if (y < lines.begin || y >= lines.end) {
            rows.round(row(y < lines.begin ? 0 : r.from.height - 1), dst, width);
        } else {
            const auto [upper, first, second] = lines[y];
            const F *const a = row(upper), *const b = row(upper + 1);
            rows.blend(first, a, second, b, dst, width);
        }
    }
}

}  // namespace

// Only the first pair of types selects the vector version of ResizedRows; the others use the
// general template.
constinit const ResizeTable resizeFixedPointTab = {
    resizeFixedPoint<uchar, ufixedpoint16>, resizeFixedPoint<schar, fixedpoint32>,
    resizeFixedPoint<ushort, ufixedpoint32>, resizeFixedPoint<short, fixedpoint32>,
    resizeFixedPoint<int, fixedpoint64>};

}  // namespace kx
