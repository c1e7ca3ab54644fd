// Weighted sums down the columns.
#pragma once

#include <numeric>

#include "imgproc/src/filters/sums.hpp"
#include "imgproc/src/numbers/casts.hpp"

namespace kx::linear {

// A result is `delta` plus every tap times the value at the same place in its row, and `cast`
// turns the sum into D. Kernels with a symmetry are summed in pairs around the centre row. There
// writeBlocks may take the beginning of the row, and writePaired goes on where it stopped. Derived
// classes override these two to fix another order of summing or another rounding.
template <class S, class D, class CastSum = Cast<S, D>>
class ColumnFilter : public BaseColumnFilter {
public:
    ColumnFilter(const Mat& kernel, int anchor_, double delta_, int symmetryType, const CastSum& cast_ = {})
        : taps(tapsOf<S>(kernel)),
          delta(toDelta(delta_)),
          symmetric(symmetryType & KERNEL_SYMMETRICAL),
          paired(symmetryType & anySymmetry),
          cast(cast_) {
        ksize = static_cast<int>(taps.size());
        anchor = anchor_;
    }

    void operator()(const uchar** src, uchar* dst, int dststep, int dstcount, int width) override {
        // Symmetric float kernels of five taps and more are done four rows at a time while that
        // many are left. The loop advances `src` and `dst`, so the one below finishes the last one
        // to three rows.
        if constexpr (std::is_same_v<S, float> && std::is_same_v<D, float>)
            for (; symmetric && ksize > 3 && dstcount >= 4; dstcount -= 4, src += 4, dst += 4 * ptrdiff_t(dststep))
                writeFour(reinterpret_cast<const float* const*>(src) + ksize / 2, dst, dststep, width);
        for (; dstcount > 0; dstcount--, src++, dst += dststep) {
            const S* const* const rows = reinterpret_cast<const S* const*>(src);
            D* const d = reinterpret_cast<D*>(dst);
            // The overrides return how many values they wrote, and the rest must begin exactly
            // there. Without a symmetry this stays 0 and the plain sum writes the whole row.
            const ptrdiff_t done = paired ? writeBlocks(rows + ksize / 2, d, width) : 0;
            if (paired)
                writePaired(rows + ksize / 2, d, done, width);
            else
                writeSums<S>(d, 0, width, cast, [&](auto& sums, ptrdiff_t i) KX_INLINED {
                    sums.start(delta);
                    for (int k = 0; k < ksize; k++) sums.add(taps[k], rows[k] + i);
                });
        }
    }

protected:
    // The beginning of a row for which another rounding is fixed: how many values it has written. `rows` points to the
    // centre.
    virtual ptrdiff_t writeBlocks(const S* const*, D*, int) const { return 0; }

    virtual void writePaired(const S* const* rows, D* dst, ptrdiff_t begin, ptrdiff_t end) const {
        writeSums<S>(dst, begin, end, cast, [&](auto& sums, ptrdiff_t i) KX_INLINED {
            addPaired(sums, rows, taps.data() + ksize / 2, delta, i);
        });
    }

    // Four symmetric sums of neighbouring rows at a time share what they load.
    void writeFour(const float* const* rows, uchar* dst, ptrdiff_t step, ptrdiff_t width) const {
        const float* const w = taps.data() + ksize / 2;
        ptrdiff_t i = 0;
        // The sums are stored as they are, without `cast`. With a width of 20, this writes 0 to 15
        // and writePaired the last four of each row.
        for (; i <= width - 8; i += 8) {
            f32x8 above[4], below[4], sums[4];
            unrolled<4>([&](auto r) {
                above[r] = below[r] = load<f32x8>(rows[r] + i);
                sums[r] = fma(splat<f32x8>(w[0]), above[r], splat<f32x8>(delta));
            });
            for (int j = 1; j <= ksize / 2; j++) {
                // After step j, above[r] is row r - j and below[r] is row r + j. For j = 1 these
                // are rows -1 to 2 and 1 to 4. Moving on by one step shifts both arrays, so only
                // rows -j and 3 + j are loaded anew. `above` has to be shifted from its far end,
                // or a vector would be overwritten before it is passed on.
                unrolled<3>([&](auto r) {
                    above[3 - r] = above[2 - r];
                    below[r] = below[r + 1];
                });
                above[0] = load<f32x8>(rows[-j] + i);
                below[3] = load<f32x8>(rows[3 + j] + i);
                const f32x8 weight = splat<f32x8>(w[j]);
                unrolled<4>([&](auto r) { sums[r] = fma(weight, below[r] + above[r], sums[r]); });
            }
            unrolled<4>([&](auto r) { store(reinterpret_cast<float*>(dst + r * step) + i, sums[r]); });
        }
        for (int r = 0; r < 4; r++) writePaired(rows + r, reinterpret_cast<D*>(dst + r * step), i, width);
    }

    // From the centre outwards.
    template <class Sum, class T>
    KX_SIMD_INLINE void addPaired(Sum& sums, const S* const* rows, const T* w, T start, ptrdiff_t i) const {
        // `w` and `rows` both point to the centre and are indexed on either side of it, so the
        // number of taps must be odd.
        sums.start(start);
        if (symmetric) {
            sums.add(w[0], rows[0] + i);
            for (int j = 1; j <= ksize / 2; j++) sums.addBoth(w[j], rows[j] + i, rows[-j] + i);
        } else {
            // The tap at -j is the negative of the one at j, so one product with the difference
            // serves both. The centre tap is its own negative, thus 0, and its row is skipped.
            for (int j = 1; j <= ksize / 2; j++) sums.addDifference(w[j], rows[j] + i, rows[-j] + i);
        }
    }

    static S toDelta(double delta) {
        // Adding products to a start near the limits of int could overflow. From 2^30 at most,
        // about as much again is left for them.
        if constexpr (std::is_same_v<S, int>)
            delta = std::clamp(delta, -0x1p30, 0x1p30);  // results saturate long before
        return saturate_cast<S>(delta);
    }

    const std::vector<S> taps;
    const S delta;
    // Paired but not symmetric means antisymmetric.
    const bool symmetric, paired;
    const CastSum cast;
};

// Of three floats, the sum first, then `delta`.
class SmallFloatColumnFilter : public ColumnFilter<float, float> {
public:
    using ColumnFilter::ColumnFilter;

protected:
    void writePaired(const float* const* rows, float* dst, ptrdiff_t begin, ptrdiff_t end) const override {
        const float w0 = taps[1], w1 = taps[2];
        // Kernels such as 1 2 1, 1 -2 1 and -1 0 1 need fewer multiplications. For an
        // antisymmetric one, w1 is the tap of the lower row, so its sign decides which row is
        // subtracted.
        const bool simple = symmetric ? std::abs(w0) == 2 && w1 == 1 : w0 == 0 && std::abs(w1) == 1;
        alongRow<float>(begin, end, [&](auto lane, ptrdiff_t i) KX_INLINED {
            using V = decltype(lane);
            const V a = get<V>(rows[-1] + i), b = get<V>(rows[0] + i), c = get<V>(rows[1] + i), d = all<V>(delta);
            if (symmetric)
                put(dst + i, d + (simple ? mulAdd(b, all<V>(w0), a) + c : mulAdd(a + c, all<V>(w1), all<V>(w0) * b)));
            else
                put(dst + i, simple ? (w1 > 0 ? c - a : a - c) + d : mulAdd(c - a, all<V>(w1), d));
        });
    }
};

// Blocks of 8 are summed as floats and cut off towards zero. Whether they are is settled for rows of floats when the
// filter is made, for integers at every row.
template <class S, class D, class CastSum = Cast<S, D>>
class BlockColumnFilter : public ColumnFilter<S, D, CastSum> {
    using Base = ColumnFilter<S, D, CastSum>;

public:
    // `bits` is the number of fraction bits in the taps and in `delta_`. The float copies are
    // scaled down by it: with 8 bits, a tap of 128 becomes 0.5.
    BlockColumnFilter(const Mat& kernel, int anchor_, double delta_, int symmetryType, int bits = 0,
                      const CastSum& cast_ = {})
        : Base(kernel, anchor_, delta_, symmetryType, cast_),
          floatDelta(static_cast<float>(std::ldexp(delta_, -bits))) {
        for (const S tap : this->taps) floatTaps.push_back(static_cast<float>(std::ldexp(tap, -bits)));
    }

protected:
    ptrdiff_t writeBlocks(const S* const* rows, D* dst, int width) const override {
        if (this->ksize == 1 || !(std::is_same_v<S, float> ? treatedBlocks : treatsBlocks())) return 0;
        const float* const w = floatTaps.data() + this->ksize / 2;
        // Of 21 values, 16 are cut off here. The last 5 go through writePaired, with the original
        // taps and `cast`.
        const ptrdiff_t end = width / 8 * 8;
        writeSums<float>(dst, 0, end, TruncatingCast<D>(),
                         [&](auto& sums, ptrdiff_t i) KX_INLINED { this->addPaired(sums, rows, w, floatDelta, i); });
        return end;
    }

private:
    std::vector<float> floatTaps;
    const float floatDelta;
    const bool treatedBlocks = treatsBlocks();
};

// Of three rows of integers to 16S. Blocks of 4 cut a fraction of `delta` off, or of their whole sum.
class SmallShortColumnFilter : public ColumnFilter<int, short> {
public:
    SmallShortColumnFilter(const Mat& kernel, int anchor_, double delta_, int symmetryType)
        : ColumnFilter(kernel, anchor_, delta_, symmetryType), floatDelta(static_cast<float>(delta_)) {}

protected:
    ptrdiff_t writeBlocks(const int* const* rows, short* dst, int width) const override {
        // With a whole `delta` there is no fraction to cut off, so the general sums serve the
        // entire row.
        if (floatDelta == std::rint(floatDelta) || !treatsBlocks()) return 0;  // then all sums are exact
        const int w0 = taps[1], w1 = taps[2], di = saturate_cast<int>(std::trunc(floatDelta));
        // The simple kernels are 1 2 1, 1 -2 1, 3 10 3 and the differences of the outer rows. They
        // are summed in integers, and only `delta` loses its fraction. For others the whole sum
        // does: with a `delta` of -0.5, a sum of 3 gives 3 the first way, but 2.5 and thus 2 the
        // second.
        const bool simple = symmetric ? (std::abs(w0) == 2 && w1 == 1) || (w0 == 10 && w1 == 3) : std::abs(w1) == 1;
        const ptrdiff_t end = width / 4 * 4;
        for (ptrdiff_t i = 0; i < end; i++) {
            const int a = rows[-1][i], b = rows[0][i], c = rows[1][i], sides = symmetric ? a + c : c - a;
            if (simple) {
                dst[i] = saturate_cast<short>(w1 * sides + (symmetric ? w0 * b : 0) + di);
            } else {
                const float start = symmetric ? std::fma(float(w0), float(b), floatDelta) : floatDelta;
                dst[i] = TruncatingCast<short>()(std::fma(float(w1), float(sides), start));
            }
        }
        return end;
    }

private:
    const float floatDelta;
};

// Averages of rows of bytes that have been averaged with 8 fraction bits and lowered by 32768, so that they fit into 16
// bits. As the general filter does, it cuts blocks of 8 off and rounds the rest.
class ByteAverageFilter : public BaseColumnFilter {
public:
    static constexpr ushort lowered = 0x8000;  // rows are made of numbers that may wrap

    ByteAverageFilter(const Mat& kernel, int anchor_) : taps(tapsOf<short>(kernel)) {
        ksize = static_cast<int>(taps.size());
        anchor = anchor_;
        // Gives back what the rows were lowered by, once for every tap. With taps 64 128 64 and
        // pixels of 100, the rows hold 25600 - 32768 = -7168. The sum is -7168 * 256 + 32768 * 256
        // = 6553600, and shifted by 16 that is 100 again.
        raise = lowered * std::accumulate(taps.begin(), taps.end(), 0);
    }

    void operator()(const uchar** src, uchar* dst, int dststep, int dstcount, int width) override {
        const ptrdiff_t blocks = ksize > 1 && treatsBlocks() ? width / 8 * 8 : 0;
        for (; dstcount > 0; dstcount--, src++, dst += dststep) {
            const short* const* const rows = reinterpret_cast<const short* const*>(src) + ksize / 2;
            write(rows, dst, 0, blocks, raise);
            // The added 1 << 15 is one half before the shift by 16. An average of 100.5 becomes
            // 101 here, but 100 in the blocks above.
            write(rows, dst, blocks, width, raise + (1 << 15));
        }
    }

private:
    // `start` alone decides the rounding, so vectors and single values agree. One weight serves
    // the rows on both sides, which takes a symmetric kernel of odd length.
    void write(const short* const* rows, uchar* dst, ptrdiff_t begin, ptrdiff_t end, int start) const {
        const short* const w = taps.data() + ksize / 2;
        ptrdiff_t i = begin;
        for (; i <= end - 32; i += 32) {
            s32x8 sums[4];
            unrolled<4>([&](auto k) KX_INLINED { sums[k] = splat<s32x8>(start); });
            const auto add = [&](short weight, const short* p, const short* q) KX_INLINED {
                const s16x16 both = splat<s16x16>(weight);
                unrolled<2>([&](auto k) KX_INLINED {
                    s16x16 a = load<s16x16>(p + i + 16 * k), b = q ? load<s16x16>(q + i + 16 * k) : s16x16();
                    // Two lowered values can add up to less than 16 bits hold, such as -30000
                    // twice. They are therefore multiplied side by side and added in 32 bits. The
                    // centre row has zeros for a partner.
                    pairUp(a, b);
                    addProducts(sums[2 * k], sums[2 * k + 1], a, b, both);
                });
            };
            add(w[0], rows[0], nullptr);
            for (int j = 1; j <= ksize / 2; j++) add(w[j], rows[j], rows[-j]);
            const s16x16 low = upperHalves(sums[0], sums[1]), high = upperHalves(sums[2], sums[3]);
            store(dst + i, narrow<u8x32>(low, high));
        }
        for (; i < end; i++) {
            int sum = start + w[0] * rows[0][i];
            for (int j = 1; j <= ksize / 2; j++) sum += w[j] * (rows[j][i] + rows[-j][i]);
            dst[i] = saturate_cast<uchar>(sum >> 16);
        }
    }

    const std::vector<short> taps;
    int raise;
};

}  // namespace kx::linear
