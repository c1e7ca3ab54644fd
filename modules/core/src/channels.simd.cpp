// Splitting and merging pixels, in vectors of 32 bytes a channel.
#include "channels.hpp"

#include <algorithm>

#include "interleave.hpp"
#include "kestrix2/core/hal/channels.hpp"

namespace kx {

namespace {

using namespace simd;

// Copies pixel channels into separate planes (Split) or back (Merge) with one template whose
// direction is fixed at compile time. getFunc picks a move by element size, move cuts the channels
// into groups of at most four, and moveGroup carries one group through the whole row. Values are
// moved as unsigned integers of their size, so their bits never change and signed or floating
// depths share the same code. The hal functions at the end enter the same path with pixels that
// have no other channels.
enum Direction { Split, Merge };

// One to four neighbouring channels. Pixels of more channels are gathered into a dense block first, or scattered from
// one.
template <Direction D, int CN, class T>
void moveGroup(T* pixels, size_t step, uchar* const* planes, int len) {
    constexpr int lanes = Vec<T>::lanes;
    T* plane[CN];
    // Copies just the pointers, which gives them their element type for the loops below.
    std::memcpy(plane, planes, sizeof plane);
    if (CN == 1 && step == 1 && len > 0) {
        D == Split ? std::memcpy(plane[0], pixels, len * sizeof(T)) : std::memcpy(pixels, plane[0], len * sizeof(T));
        return;
    }
    int i = 0;
    // Elements of 8 bytes skip the vectors and go through the plain loop at the end.
    if constexpr (sizeof(T) < 8) {
        for (; len >= lanes && i < len; i += lanes) {
            // With 32 lanes and len 40 the blocks start at 0 and 8: pixels 8 to 31 are moved
            // twice, with the same result, and no tail is left.
            i = std::min(i, len - lanes);  // the last block may do some pixels again
            Vec<T> v[CN];
            T block[lanes * CN], *const sparse = pixels + i * step, *const dense = step == CN ? sparse : block;
            if constexpr (D == Split) {
                if (dense == block)
                    for (int k = 0; k < lanes; k++) std::memcpy(block + k * CN, sparse + k * step, CN * sizeof(T));
                loadChannels(dense, v);
                for (int c = 0; c < CN; c++) store(plane[c] + i, v[c]);
            } else {
                for (int c = 0; c < CN; c++) v[c] = load<Vec<T>>(plane[c] + i);
                storeChannels(dense, v);
                if (dense == block)
                    for (int k = 0; k < lanes; k++) std::memcpy(sparse + k * step, block + k * CN, CN * sizeof(T));
            }
        }
    }
    for (T* p = pixels + i * step; i < len; i++, p += step)
        for (int c = 0; c < CN; c++) {
            if constexpr (D == Split)
                plane[c][i] = p[c];
            else
                p[c] = plane[c][i];
        }
}

template <Direction D, class T>
void move(uchar* pixels, int step, uchar* const* planes, int cn, int len) {
    static constexpr void (*group[])(T*, size_t, uchar* const*, int) = {moveGroup<D, 1>, moveGroup<D, 2>,
                                                                        moveGroup<D, 3>, moveGroup<D, 4>};
    // Six channels become a group of four and one of two; cn then drops to -2 and the loop ends.
    for (T* p = reinterpret_cast<T*>(pixels); cn > 0; cn -= 4, p += 4, planes += 4)
        group[std::min(cn, 4) - 1](p, step, planes, len);
}

template <Direction D>
ChannelFunc getFunc(int depth) {
    static constexpr ChannelFunc table[] = {move<D, uint8_t>, move<D, uint16_t>, move<D, uint32_t>, move<D, uint64_t>};
    // The table is ordered by the logarithm of the element size: 4 bytes have two trailing zero
    // bits, which selects uint32_t.
    return table[__builtin_ctz(KX_ELEM_SIZE1(depth))];
}

}  // namespace

ChannelFunc getSplitFunc(int depth) { return getFunc<Split>(depth); }
ChannelFunc getMergeFunc(int depth) { return getFunc<Merge>(depth); }

namespace hal {

namespace {

template <class T>
void split(const T* src, T** dst, int len, int cn) {
    // The cast drops const, but Split only reads the pixels.
    move<Split, std::make_unsigned_t<T>>((uchar*)src, cn, (uchar**)dst, cn, len);
}
template <class T>
void merge(const T** src, T* dst, int len, int cn) {
    move<Merge, std::make_unsigned_t<T>>((uchar*)dst, cn, (uchar**)src, cn, len);
}

}  // namespace

void split8u(const uchar* src, uchar** dst, int len, int cn) { split(src, dst, len, cn); }
void split16u(const ushort* src, ushort** dst, int len, int cn) { split(src, dst, len, cn); }
void split32s(const int* src, int** dst, int len, int cn) { split(src, dst, len, cn); }
void split64s(const int64* src, int64** dst, int len, int cn) { split(src, dst, len, cn); }

void merge8u(const uchar** src, uchar* dst, int len, int cn) { merge(src, dst, len, cn); }
void merge16u(const ushort** src, ushort* dst, int len, int cn) { merge(src, dst, len, cn); }
void merge32s(const int** src, int* dst, int len, int cn) { merge(src, dst, len, cn); }
void merge64s(const int64** src, int64* dst, int len, int cn) { merge(src, dst, len, cn); }

}  // namespace hal
}  // namespace kx
