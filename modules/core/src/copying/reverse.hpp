// Elements in reverse order.
#pragma once

#include <algorithm>
#include <array>

#include "core/src/copying/copy.hpp"
#include "core/src/numbers/simd.hpp"

namespace kx {

// Moves groups of whole elements in reverse order: 16 bytes where these hold a whole number, else the least multiple.
template <size_t Size>
struct Reversal {
    static constexpr size_t halves = Size % 3 == 0 ? 3 : Size == 32 ? 2 : 1, group = 16 * halves;

    // order[k][s]: the bytes that part k of a reversed group takes from part s of the group; 255 for none. The same
    // for both halves of a vector.
    using Table = std::array<std::array<std::array<uint8_t, 32>, halves>, halves>;
    static constexpr Table order = [] {
        Table t{};
        for (auto& k : t)
            for (auto& s : k) s.fill(255);
        for (size_t to = 0; to < group; to++) {
            const size_t from = (group / Size - 1 - to / Size) * Size + to % Size;
            auto& part = t[to / 16][from / 16];
            part[to % 16] = part[16 + to % 16] = from % 16;
        }
        return t;
    }();

    // Two groups that lie `apart` bytes from each other.
    Reversal(const uchar* src, size_t apart) {
        simd::u8x32 in[halves];
        for (size_t s = 0; s < halves; s++) in[s] = simd::loadHalves<simd::u8x32>(src + apart + s * 16, src + s * 16);
        for (size_t k = 0; k < halves; k++) {
            out[k] = {};
            for (size_t s = 0; s < halves; s++)
                out[k] |= simd::shuffleBytes(in[s], simd::load<simd::u8x32>(&order[k][s]));
        }
    }

    void store(uchar* dst, size_t apart) const {
        if (halves == 1 && apart == 16) return simd::store(dst, out[0]);
        for (size_t k = 0; k < halves; k++) simd::storeHalves(dst + k * 16, dst + apart + k * 16, out[k]);
    }

    simd::u8x32 out[halves];
};

// Moves n elements in reverse order. `Size` is the size of one, 0 for the sizes that come at run time.
template <size_t Size>
void reverse(const uchar* src, uchar* dst, size_t n, size_t esz) {
    size_t i = 0;
    if constexpr (Size > 0) {
        constexpr size_t group = Reversal<Size>::group / Size;
        if (n >= group) {
            const size_t apart = std::min(group, n - group), both = group + apart;
            const auto move = [=](size_t k) {
                Reversal<Size>(src + (n - both - k) * Size, apart * Size).store(dst + k * Size, apart * Size);
            };
            for (; i < n - both; i += both) move(i);
            move(n - both);  // may do some elements again
            i = n;
        }
        esz = Size;
    }
    forFew(i, n, [=](size_t k) { std::memcpy(dst + k * esz, src + (n - 1 - k) * esz, esz); });
}

// The same in place: from both ends inwards, until what is left in the middle fits a small buffer.
template <size_t Size>
void reverseInPlace(uchar* row, size_t n, size_t esz) {
    if constexpr (Size > 0) {
        constexpr size_t group = Reversal<Size>::group, both = 2 * group;
        size_t bytes = n * Size;
        for (; bytes >= 2 * both; bytes -= 2 * both, row += both) {
            const Reversal<Size> first(row, group), last(row + bytes - both, group);
            last.store(row, group);
            first.store(row + bytes - both, group);
        }
        uchar middle[2 * both];
        std::memcpy(middle, row, bytes);
        reverse<Size>(middle, row, bytes / Size, Size);
    } else {
        for (uchar* last = row + n * esz; last > row + esz; row += esz) {
            last -= esz;
            std::swap_ranges(row, row + esz, last);
        }
    }
}

}  // namespace kx
