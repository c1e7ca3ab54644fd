// Masked copies: an element of the source replaces that of the destination where its mask byte is not 0.
#include <array>
#include <cstring>

#include "core/src/copying/copy.hpp"
#include "core/src/numbers/row_loops.hpp"
#include "core/src/numbers/simd.hpp"
#include "core/src/numbers/tables.hpp"

namespace kx {

namespace {

using namespace simd;

// Where the mask bytes of `Size` vectors come from, 32 elements of `Size` bytes taken together: byte b belongs to
// element b / Size. The 16 bytes of half a vector never need mask bytes from both halves of the mask.
template <int Size>
constexpr auto maskOrder = [] {
    std::array<std::array<uint8_t, 32>, Size> order{};
    for (int b = 0; b < 32 * Size; b++) order[b / 32][b % 32] = b / Size % 16;
    return order;
}();

// What becomes of the elements that are not selected.
enum class Rest { Stays, Cleared };

template <int Size, Rest R>
void copySelected32(const uchar* src, const uchar* mask, uchar* dst) {
    const s8x32 selected = load<u8x32>(mask) != u8x32{};
    if (R == Rest::Stays && !any(selected)) return;
    if (Size > 8 && !any(~selected))
        return unrolled<Size>([&](auto v) { store(dst + 32 * v, load<u8x32>(src + 32 * v)); });
    unrolled<Size>([&](auto v) {
        s8x32 m = selected;
        if constexpr (Size > 1) {
            const uchar *low = mask + 2 * v / Size * 16, *high = mask + (2 * v + 1) / Size * 16;
            const u8x32 spread = shuffleBytes(loadHalves<u8x32>(low, high), load<u8x32>(&maskOrder<Size>[v]));
            m = spread != u8x32{};
        }
        const u8x32 rest = R == Rest::Stays ? load<u8x32>(dst + 32 * v) : u8x32{};
        store(dst + 32 * v, select(m, load<u8x32>(src + 32 * v), rest));
    });
}

template <Rest R>
void copyIf(bool selected, const uchar* src, uchar* dst, size_t size) {
    if (selected)
        std::memcpy(dst, src, size);
    else if (R == Rest::Cleared)
        std::memset(dst, 0, size);
}

template <int Size, Rest R = Rest::Stays>
void copyMask(const uchar* src, size_t sstep, const uchar* mask, size_t mstep, uchar* dst, size_t dstep, int width,
              int height, void*) {
    for (; height > 0; height--, src += sstep, mask += mstep, dst += dstep) {
        const int n = valuesInBlocks(width, 32);
        for (int x = 0; x < n; x += 32)
            copySelected32<Size, R>(src + size_t(x) * Size, mask + x, dst + size_t(x) * Size);
        for (int x = n; x < width; x++) copyIf<R>(mask[x], src + size_t(x) * Size, dst + size_t(x) * Size, Size);
    }
}

template <Rest R = Rest::Stays>
void copyMaskOfAnySize(const uchar* src, size_t sstep, const uchar* mask, size_t mstep, uchar* dst, size_t dstep,
                       int width, int height, void* params) {
    const size_t esz = *static_cast<const size_t*>(params);
    for (; height > 0; height--, src += sstep, mask += mstep, dst += dstep)
        for (int x = 0; x < width; x++) copyIf<R>(mask[x], src + x * esz, dst + x * esz, esz);
}

}  // namespace

constinit const std::array<BinaryFunc, 33> copyMaskTab =
    byElementSize<1, 2, 3, 4, 6, 8, 12, 16, 24, 32>([]<int Size>() -> BinaryFunc { return copyMask<Size>; });

BinaryFunc getCopyMaskFunc(size_t esz) {
    return esz < copyMaskTab.size() && copyMaskTab[esz] ? copyMaskTab[esz] : copyMaskOfAnySize<>;
}

BinaryFunc getSelectFunc(size_t esz) {
    static constexpr auto table = byElementSize<1, 2, 3, 4, 6, 8, 12, 16, 24, 32>(
        []<int Size>() -> BinaryFunc { return copyMask<Size, Rest::Cleared>; });
    return esz < table.size() && table[esz] ? table[esz] : copyMaskOfAnySize<Rest::Cleared>;
}

}  // namespace kx
