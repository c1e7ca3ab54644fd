// Bytes from anywhere in a row, in the order in which a kernel wants them.
//
// They are planned once and picked from many rows. 16 bytes that follow each other mostly come from one place, so a few
// shuffles of up to 64 bytes there give them all. In rows for which that is too little, every byte is fetched by
// itself.
#pragma once

#include <algorithm>

#include "core/src/numbers/simd.hpp"
#include "kestrix2/core/memory.hpp"

namespace kx {

// Writes `n` bytes, 32 at a time. make(x) gives those from x on, and may be asked for up to 31 too many.
template <class F>
inline void storeBytes(uchar* dst, int n, F make) {
    int x = 0;
    for (; x <= n - 32; x += 32) simd::store(dst + x, make(x));
    if (x < n) simd::store(dst + x, make(x), n - x);
}

// Likewise, rounding floats: sums(x) gives eight of them.
template <class F>
inline void storeRounded(uchar* dst, int n, F sums) {
    storeBytes(dst, n, [&](int x) {
        const auto eight = [&](int i) { return simd::roundToInt<uint8_t>(sums(x + i)); };
        return simd::narrow<simd::u8x32>(eight(0), eight(8), eight(16), eight(24));
    });
}

class PickedBytes {
public:
    static constexpr int block = 32;

    // fill(places) tells where each of `n` bytes lies in rows of `rowBytes` bytes. The last block repeats the last
    // byte.
    template <class Fill>
    PickedBytes(size_t n, int rowBytes, Fill fill) : blocks_((n + block - 1) / block), places_(blocks_ * block) {
        int *const places = places_.data(), *const end = places + blocks_ * block;
        fill(places);
        if (n > 0) std::fill(places + n, end, places[n - 1]);
        int widest = 0;
        for (const int* p = places; p != end; p += 16) {
            const auto [first, last] = range(p);
            widest = std::max(widest, last - first + 1);
        }
        shuffles_ = widest <= 16 ? 1 : widest <= 32 ? 2 : 4;
        if (widest > 64 || rowBytes < 16 * shuffles_) shuffles_ = 0;
        if (shuffles_ == 0) return;

        // What a shuffle doesn't reach is 0, and comes from another one.
        order_.allocate(blocks_ * block * shuffles_);
        uchar* order = order_.data();
        int* start = places;
        for (const int* p = places; p != end; order += block * (shuffles_ - 1))
            for (int half = 0; half < 2; half++, p += 16, order += 16) {
                const int first = std::min(range(p).first, rowBytes - 16 * shuffles_);
                for (int k = 0; k < shuffles_; k++)
                    for (int i = 0; i < 16; i++) {
                        const unsigned from = p[i] - first - 16 * k;
                        order[k * block + i] = static_cast<uchar>(from < 16 ? from : 128);
                    }
                *start++ = first;
            }
    }

    // Whether shuffles give them.
    bool areClose() const { return shuffles_ > 0; }

    // Calls f(i, v) for the i-th `parts` blocks: v[0] has the first one of each row, v[1] the second, and so on.
    template <int parts = 1, size_t n, class F>
    void pick(const uchar* const (&rows)[n], F f) const {
        if (shuffles_ == 1)
            pickBy<1, parts>(rows, f);
        else if (shuffles_ == 2)
            pickBy<2, parts>(rows, f);
        else if (shuffles_ == 4)
            pickBy<4, parts>(rows, f);
        else
            pickBy<0, parts>(rows, f);
    }

    // Writes the first `n` of them.
    void copy(const uchar* row, uchar* dst, size_t n) const {
        const uchar* const rows[] = {row};
        pick(rows,
             [=](size_t i, const simd::u8x32(&v)[1][1]) { simd::store(dst + i * block, v[0][0], n - i * block); });
    }

private:
    static std::pair<int, int> range(const int* p) {
        int first = p[0], last = p[0];
        for (int i = 1; i < 16; i++) {
            first = std::min(first, p[i]);
            last = std::max(last, p[i]);
        }
        return {first, last};
    }

    template <int shuffles, int parts, size_t n, class F>
    void pickBy(const uchar* const (&rows)[n], F f) const {
        const int* place = places_.data();
        const uchar* order = order_.data();
        for (size_t i = 0; i < blocks_ / parts; i++) {
            simd::u8x32 v[parts][n];
            simd::unrolled<parts>([&](auto part) {
                pickBlock<shuffles>(rows, place, order, v[part]);
                place += shuffles ? 2 : block;
                order += shuffles * block;
            });
            f(i, v);
        }
    }
    template <int shuffles, size_t n>
    KX_SIMD_INLINE static void pickBlock(const uchar* const (&rows)[n], const int* place, const uchar* order,
                                         simd::u8x32 (&v)[n]) {
        using namespace simd;
        if constexpr (shuffles == 0) {
            uchar bytes[block];
            for (size_t r = 0; r < n; r++) {
                for (int k = 0; k < block; k++) bytes[k] = rows[r][place[k]];
                v[r] = load<u8x32>(bytes);
            }
        } else {
            unrolled<int(n)>([&](auto r) {
                const uchar *const a = rows[r] + place[0], *const b = rows[r] + place[1];
                v[r] = shuffleBytes(loadHalves<u8x32>(a, b), load<u8x32>(order));
                unrolled<shuffles - 1>([&](auto s) {
                    const int at = 16 * (s + 1);
                    v[r] |= shuffleBytes(loadHalves<u8x32>(a + at, b + at), load<u8x32>(order + (s + 1) * block));
                });
            });
        }
    }

    size_t blocks_;
    int shuffles_;
    AutoBuffer<int> places_;  // of every byte, or of every 16 of them
    AutoBuffer<uchar> order_;
};

}  // namespace kx
