// Weighted sums along rows.
#pragma once

#include "imgproc/src/filters/sums.hpp"
#include "imgproc/src/numbers/casts.hpp"

namespace kx::linear {

// Sums ksize values that lie cn apart, with taps and sums in D. Only integer sums make use of a
// symmetry; floating ones are added from left to right, so that their rounding doesn't depend on
// the flags.
template <class S, class D>
class RowFilter : public BaseRowFilter {
public:
    RowFilter(const Mat& kernel, int anchor_, int symmetryType = 0, D start_ = std::is_integral_v<D> ? D(0) : D(-0.0))
        : taps(tapsOf<D>(kernel)), symmetry(symmetryType & anySymmetry), start(start_) {
        ksize = static_cast<int>(taps.size());
        anchor = anchor_;
    }

    void operator()(const uchar* src, uchar* dst, int width, int cn) override {
        const S* const s = reinterpret_cast<const S*>(src);
        const ptrdiff_t last = ptrdiff_t(ksize - 1) * cn;
        writeSums<D>(reinterpret_cast<D*>(dst), 0, ptrdiff_t(width) * cn, Cast<D, D>(),
                     [&](auto& sums, ptrdiff_t i) KX_INLINED {
                         sums.start(start);
                         // p and q start under the first and the last tap, in the same channel:
                         // with 3 taps and 3 channels, result 4 starts from values 4 and 10.
                         const S *p = s + i, *q = p + last;
                         // Needs an odd length, which the flags of getKernelType imply. After the
                         // pairs p has reached the middle: [1 2 1] on 10, 20, 30 gives 1 * 40 + 2
                         // * 20 = 80.
                         if (std::is_integral_v<D> && symmetry & KERNEL_SYMMETRICAL) {
                             for (int k = 0; k < ksize / 2; k++, p += cn, q -= cn) sums.addBoth(taps[k], p, q);
                             sums.add(taps[ksize / 2], p);
                         } else if (std::is_integral_v<D> && symmetry) {
                             // The middle tap is 0 and is left out. [-1 0 1] on 10, 20, 30 gives
                             // -1 * (10 - 30) = 20.
                             for (int k = 0; k < ksize / 2; k++, p += cn, q -= cn) sums.addDifference(taps[k], p, q);
                         } else {
                             for (int k = 0; k < ksize; k++, p += cn) sums.add(taps[k], p);
                         }
                     });
    }

protected:
    std::vector<D> taps;

private:
    const int symmetry;  // of integers, whose order is free
    const D start;       // a negative zero changes no product
};

// Symmetric kernels of up to 5 taps. Floats are added in an order that depends on the kernel and on the place: pairs of
// values have formulas of their own, but for kernels of 5 taps only after the last whole block of 4.
class SmallFloatRowFilter : public RowFilter<float, float> {
public:
    // w points into the taps of the base class, so a copy of this object would go on reading the
    // taps of the original.
    SmallFloatRowFilter(const Mat& kernel, int anchor_, int symmetryType)
        : RowFilter(kernel, anchor_), symmetric(symmetryType & KERNEL_SYMMETRICAL), w(taps.data() + ksize / 2) {}

    void operator()(const uchar* src, uchar* dst, int width, int cn) override {
        const float* const s = reinterpret_cast<const float*>(src) + ksize / 2 * cn;
        float* const d = reinterpret_cast<float*>(dst);
        const ptrdiff_t n = ptrdiff_t(width) * cn;
        const bool sparse = symmetric && ksize == 5 && w[0] == -2 && w[1] == 0 && w[2] == 1;
        // Splits the row into blocks, pairs and a possible last value. With 5 taps and 11 values,
        // blocks end at 8 where treatsBlocks() holds, pairs end at 10, and one value is left. The
        // kernel [1 0 -2 0 1] has no blocks.
        const ptrdiff_t blocks = ksize == 5 && !sparse && treatsBlocks() ? n / 4 * 4 : 0;
        // A single tap other than 1 skips the pairs, which would copy the values without
        // multiplying.
        const ptrdiff_t pairs = ksize == 1 && !(symmetric && w[0] == 1) ? blocks : n / 2 * 2;
        inOrder(s, d, 0, blocks, cn, symmetric);
        inPairs(s, d, blocks, pairs, cn);
        // The centre counts here even if its weight is 0, so under an asymmetrical kernel an
        // infinite centre gives NaN at this last value, but not in the blocks and pairs.
        inOrder(s, d, pairs, n, cn, true);
    }

private:
    // From the centre outwards. Where a centre of weight 0 is left out, it may be infinite.
    void inOrder(const float* s, float* d, ptrdiff_t begin, ptrdiff_t end, int cn, bool withCentre) const {
        alongRow<float>(begin, end, [&](auto lane, ptrdiff_t i) KX_INLINED {
            using V = decltype(lane);
            V sum = withCentre ? all<V>(w[0]) * get<V>(s + i) : all<V>(-0.f);
            for (int j = 1; j <= ksize / 2; j++) {
                const V a = get<V>(s + i + j * cn), b = get<V>(s + i - j * cn);
                sum = mulAdd(all<V>(w[j]), symmetric ? a + b : a - b, sum);
            }
            put(d + i, sum);
        });
    }

    void inPairs(const float* s, float* d, ptrdiff_t begin, ptrdiff_t end, int cn) const {
        const int reach = ksize == 5 && symmetric && w[1] == 0 ? 2 * cn : cn;
        // Side taps of 1 need no multiplication: this holds for [1 2 1], [1 -2 1] and [1 0 -2 0
        // 1]. The left value joins the weighted centre first and the right one last, and that
        // order fixes the rounding.
        const bool fromSide = symmetric && std::abs(w[0]) == 2 && w[ksize / 2] == 1 &&
                              (ksize == 3 || (ksize == 5 && w[0] == -2 && w[1] == 0));
        alongRow<float>(begin, end, [&](auto lane, ptrdiff_t i) KX_INLINED {
            using V = decltype(lane);
            const auto at = [&](ptrdiff_t x) { return get<V>(s + i + x); };
            const auto weight = [&](int j) { return all<V>(w[j]); };
            V sum = at(0);
            if (ksize == 1) {
            } else if (fromSide) {
                sum = mulAdd(weight(0), sum, at(-reach)) + at(reach);
            } else if (symmetric) {
                sum = mulAdd(weight(0), sum, weight(1) * (at(-cn) + at(cn)));
                if (ksize == 5) sum = mulAdd(weight(2), at(-2 * cn) + at(2 * cn), sum);
            } else {
                const V difference = at(cn) - at(-cn);
                sum = ksize == 3 ? weight(1) * difference
                                 : mulAdd(weight(1), difference, weight(2) * (at(2 * cn) - at(-2 * cn)));
            }
            put(d + i, sum);
        });
    }

    const bool symmetric;
    const float* const w;  // from the centre on
};

}  // namespace kx::linear
