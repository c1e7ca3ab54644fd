// Masked copies: an element of the source replaces that of the destination where its mask byte is not 0.
#include <array>
#include <iterator>

#include "core/src/copying/copy.hpp"
#include "core/src/numbers/simd.hpp"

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
    for (int v = 0; v < Size; v++) {
        s8x32 m = selected;
        if constexpr (Size > 1) {
            const uchar *low = mask + 2 * v / Size * 16, *high = mask + (2 * v + 1) / Size * 16;
            const u8x32 spread = shuffleBytes(loadHalves<u8x32>(low, high), load<u8x32>(&maskOrder<Size>[v]));
            m = spread != u8x32{};
        }
        const u8x32 rest = R == Rest::Stays ? load<u8x32>(dst + 32 * v) : u8x32{};
        store(dst + 32 * v, select(m, load<u8x32>(src + 32 * v), rest));
    }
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
        int x = 0;
        if constexpr (Size <= 8)
            for (; x <= width - 32; x += 32)
                copySelected32<Size, R>(src + size_t(x) * Size, mask + x, dst + size_t(x) * Size);
        for (; x < width; x++) copyIf<R>(mask[x], src + size_t(x) * Size, dst + size_t(x) * Size, Size);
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

static constexpr BinaryFunc none = nullptr;
const BinaryFunc copyMaskTab[33] = {
    none,         copyMask<1>, copyMask<2>, copyMask<3>, copyMask<4>,  none, copyMask<6>, none,  //
    copyMask<8>,  none,        none,        none,        copyMask<12>, none, none,        none,  //
    copyMask<16>, none,        none,        none,        none,         none, none,        none,  //
    copyMask<24>, none,        none,        none,        none,         none, none,        none,  //
    copyMask<32>};

BinaryFunc getCopyMaskFunc(size_t esz) {
    return esz < std::size(copyMaskTab) && copyMaskTab[esz] ? copyMaskTab[esz] : copyMaskOfAnySize<>;
}

BinaryFunc getSelectFunc(size_t esz) {
    switch (esz) {
        case 1:
            return copyMask<1, Rest::Cleared>;
        case 2:
            return copyMask<2, Rest::Cleared>;
        case 3:
            return copyMask<3, Rest::Cleared>;
        case 4:
            return copyMask<4, Rest::Cleared>;
        case 6:
            return copyMask<6, Rest::Cleared>;
        case 8:
            return copyMask<8, Rest::Cleared>;
        case 12:
            return copyMask<12, Rest::Cleared>;
        default:
            return copyMaskOfAnySize<Rest::Cleared>;
    }
}

}  // namespace kx
