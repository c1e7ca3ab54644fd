// Splitting and merging pixels, in vectors of 32 bytes a channel.
#include "core/src/copying/channel_kernels.hpp"

#include <algorithm>

#include "core/src/numbers/interleave.hpp"
#include "kestrix2/core/hal/channels.hpp"

namespace kx {

namespace {

using namespace simd;

// Moves channels between interleaved pixels and planes, where a null plane leaves its channel out.
// getFunc selects move by element size, and move cuts the channels into groups of sizes that
// moveGroup is compiled for. moveGroup then chooses the way: single channels one by one through
// moveOne, dense pixels directly through moveDense, and sparse ones through a dense buffer. Values
// travel as unsigned integers of their size, so signed and floating depths share the code and keep
// their bits.
enum Direction { Split, Merge };

// One channel among others.
template <Direction D, class T>
void moveOne(T* pixels, size_t step, T* plane, int len) {
    // A channel without neighbours is one contiguous run of values.
    if (step == 1 && len > 0)
        return void(D == Split ? std::memcpy(plane, pixels, len * sizeof(T))
                               : std::memcpy(pixels, plane, len * sizeof(T)));
#pragma GCC unroll 8
    for (int i = 0; i < len; i++) {
        if constexpr (D == Split)
            plane[i] = pixels[i * step];
        else
            pixels[i * step] = plane[i];
    }
}

// The channels of pixels that have no others.
template <Direction D, int CN, class T>
void moveDense(T* pixels, T* const (&plane)[CN], int len, bool whole) {
    int i = 0;
    if constexpr (sizeof(T) < 8) {
        constexpr int lanes = Vec<T>::lanes;
        T mask[lanes * CN];  // 1 bits where the pixels change
        // The tag `all` carries its value in its type, so the test for null planes costs nothing
        // when every plane is given.
        const auto moveBlocks = [&](auto all) {
            for (; len >= lanes && i < len; i += lanes) {
                // Needs len >= lanes, which the loop tests first; otherwise the start would become
                // negative.
                i = std::min(i, len - lanes);  // the last block may do some pixels again
                T* const p = pixels + size_t(i) * CN;
                // The zeros stand in for missing planes when merging; the mask keeps them from
                // reaching the pixels.
                Vec<T> v[CN] = {};
                if (D == Split) loadChannels(p, v);
                for (int c = 0; c < CN; c++) {
                    if (!all && !plane[c]) continue;
                    if constexpr (D == Split)
                        store(plane[c] + i, v[c]);
                    else
                        v[c] = load<Vec<T>>(plane[c] + i);
                }
                if (D == Merge) storeChannels(p, v, all ? nullptr : mask);
            }
        };
        if (whole) {
            moveBlocks(std::true_type());
        } else {
            // For three channels without the second, the mask repeats ones, zeros, ones. -1 sets
            // all bits of the unsigned type.
            for (int k = 0; k < lanes * CN; k++) mask[k] = plane[k % CN] ? -1 : 0;
            moveBlocks(std::false_type());
        }
    } else {
        for (; whole && i < len; i++)
            for (int c = 0; c < CN; c++)
                D == Split ? plane[c][i] = pixels[size_t(i) * CN + c] : pixels[size_t(i) * CN + c] = plane[c][i];
    }
    // Takes what the blocks above didn't: rows shorter than a vector, and 8-byte values with some
    // planes missing. After a vector pass i has reached len and nothing remains.
    for (int c = 0; c < CN && i < len; c++)
        if (plane[c]) moveOne<D>(pixels + size_t(i) * CN + c, CN, plane[c] + i, len - i);
}

// CN neighbouring channels of pixels that may have more.
template <Direction D, int CN, class T>
void moveGroup(T* pixels, size_t step, uchar* const* planes, int len) {
    T* plane[CN];
    std::memcpy(plane, planes, sizeof plane);
    const auto given = CN - std::count(plane, plane + CN, nullptr);
    // With no plane given at all, the test below leads to the loop over single channels, which
    // then does nothing. Elements of up to 2 bytes need one plane for the vectors to be used in
    // dense pixels, wider ones need two.
    const bool whole = given == CN;
    // Vectors do all channels at once. For some of them that pays off in dense pixels, unless it is one wide channel.
    if (CN == 1 || !(whole || (step == CN && given > (sizeof(T) > 2)))) {
        for (int c = 0; c < CN; c++)
            if (plane[c]) moveOne<D>(pixels + c, step, plane[c], len);
    } else if constexpr (CN > 1) {
        if (step == CN) return moveDense<D>(pixels, plane, len, whole);
        // By way of dense pixels, many at a time: a vector is slow to read right after its parts have been written.
        constexpr int block = 256;
        T dense[block * CN];
        for (int n; len > 0; len -= n, pixels += n * step) {
            n = std::min(len, block);
            const auto copy = [n](T* to, size_t toStep, const T* from, size_t fromStep) {
#pragma GCC unroll 8
                // Copies just the CN values of this group, so when merging the other channels of
                // the pixels keep their values.
                for (int i = 0; i < n; i++) std::memcpy(to + i * toStep, from + i * fromStep, CN * sizeof(T));
            };
            if (D == Split) copy(dense, CN, pixels, step);
            // Sparse pixels get here only with every plane given, hence `true`. Merging thus fills
            // all n dense pixels before they are copied out.
            moveDense<D>(dense, plane, n, true);
            if (D == Merge) copy(pixels, step, dense, CN);
            // moveDense counts from the start of its planes, so they have to advance along with
            // the pixels.
            for (T*& p : plane) p += n;
        }
    }
}

template <Direction D, class T>
void move(uchar* pixels, int step, uchar* const* planes, int cn, int len) {
    T* p = reinterpret_cast<T*>(pixels);
    const auto groupsOf = [&](auto n) {
        // n is an integral_constant, which lets its value serve as a template argument.
        for (; cn >= n; cn -= n, p += n, planes += n) moveGroup<D, n>(p, step, planes, len);
    };
    // 13 channels of bytes go as 8, 4 and 1, and 7 as 6 and 1; 7 channels of 4-byte values go as 4
    // and 3. The group of one at the end takes whatever is left, so every count is covered.
    if constexpr (sizeof(T) <= 2) {
        groupsOf(std::integral_constant<int, 8>());
        groupsOf(std::integral_constant<int, 6>());
    }
    groupsOf(std::integral_constant<int, 4>());
    groupsOf(std::integral_constant<int, 3>());
    groupsOf(std::integral_constant<int, 2>());
    groupsOf(std::integral_constant<int, 1>());
}

template <Direction D>
ChannelFunc getFunc(int depth) {
    static constexpr ChannelFunc table[] = {move<D, uint8_t>, move<D, uint16_t>, move<D, uint32_t>, move<D, uint64_t>};
    // The number of trailing zero bits is the logarithm of the size: 1, 2, 4 and 8 bytes give the
    // indices 0 to 3.
    return table[__builtin_ctz(KX_ELEM_SIZE1(depth))];
}

}  // namespace

ChannelFunc getSplitFunc(int depth) { return getFunc<Split>(depth); }
ChannelFunc getMergeFunc(int depth) { return getFunc<Merge>(depth); }

namespace hal {

namespace {

template <class T>
void split(const T* src, T** dst, int len, int cn) {
    // Passing cn as the step too says that the pixels have no other channels.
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
