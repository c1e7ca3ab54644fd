// Sums of magnitudes or squares in double precision, in a fixed order, at the speed of vectors.
//
// Adding a number to a sum s rounds to a multiple of u, the distance of the doubles about s. Between two powers of two
// u is constant, and what a number adds depends on s in one case only: halfway between two multiples of u the even one
// is taken. So while the sum stays between the same powers of two,
//   - numbers that are all off halfway can be rounded one by one and added up in any order;
//   - a piece of the numbers can be added up before the sum it belongs to is known, if that is done twice: for an even
//     multiple of u and for an odd one.
// The first way is the faster one, but half of all binades are full of squares that lie halfway. Sums of four values
// take it, single values take the second one. Where neither is possible numbers are added one after the other. The
// result is that of doing so all along, to the last bit.
#pragma once

#include <algorithm>
#include <bit>
#include <cmath>

#include "simd.hpp"

namespace kx {

enum class Term { Magnitude, Square };

// Adds the terms of `n` values to `sum`. `Group` is 1, or 4: then every four are added up before they join the sum, and
// those that are left at the end join it one by one.
template <Term term, int Group, class T>
double addOneByOne(double sum, const T* p, size_t n) {
    const auto of = [](T v) {
        const double x = v;
        return term == Term::Square ? x * x : std::abs(x);
    };
    if constexpr (Group == 4)
        for (; n >= 4; n -= 4, p += 4) sum += ((of(p[0]) + of(p[1])) + of(p[2])) + of(p[3]);
    for (; n > 0; n--, p++) sum += of(*p);
    return sum;
}

// Blocks of floats.
template <Term term, int Group>
class FloatSum {
    using Bits = uint64_t;
    static constexpr int vectors = 2, pieces = vectors * simd::f64x4::lanes;

public:
    // What `add` takes at most, and what is to be added one by one where it stops.
    static constexpr int length = 512, stride = Group == 4 ? length : length / pieces;

    // Adds values to the sum as long as it stays below the next power of two. Returns how many.
    int add(double& sum, const float* p) {
        // Outside of this range the tricks of `terms` show.
        if (!(sum >= 0x1p-80 && sum < 0x1p120)) return 0;
        Bits bits = std::bit_cast<Bits>(sum);
        if (bits >> 52 != exponent_) [[unlikely]]  // a branch: no need to wait for the sum to begin with the next block
            exponent_ = bits >> 52;
        const int done = Group == 4 ? addGroups(bits, p) : addPieces(bits, p);
        sum = std::bit_cast<double>(bits);
        return done;
    }

private:
    int addGroups(Bits& sum, const float* p) const {
        using namespace simd;
        // Where both ends of an interval about a number are rounded alike, so is the number, whatever the sum.
        constexpr double unit = std::bit_cast<double>((1023 + scale) << 52);
        const f64x4 above = splat<f64x4>(unit * (1 + 0x1p-52)), below = splat<f64x4>(unit * (1 - 0x1p-53));
        const Bits start = exponent_ << 52;
        const f64x4 base = as<f64x4>(splat<u64x4>(start));
        u64x4 high = {}, low = {};
        for (int i = 0; i < length; i += 16) {
            f64x4 x[4];
            terms(load<u32x8>(p + i), load<u32x8>(p + i + 8), x);
            high += as<u64x4>(fma(x[3], above, base));
            low += as<u64x4>(fma(x[3], below, base));
        }
        if (any(high ^ low)) return 0;
        const Bits total = sum + high[0] + high[1] + high[2] + high[3] - length / 4 * start;
        if (total >> 52 != exponent_) return 0;
        sum = total;
        return length;
    }

    int addPieces(Bits& sum, const float* p) const {
        using namespace simd;
        const Bits start = (exponent_ - scale) << 52;
        f64x4 even[vectors], odd[vectors];
        std::fill_n(even, vectors, as<f64x4>(splat<u64x4>(start)));
        std::fill_n(odd, vectors, as<f64x4>(splat<u64x4>(start + 1)));
        for (int i = 0; i < stride; i += 4)
            for (int k = 0; k < vectors; k++) {
                const float* const q = p + k * f64x4::lanes * stride + i;
                f64x4 x[4];
                terms(loadHalves<u32x8>(q, q + 2 * stride), loadHalves<u32x8>(q + stride, q + 3 * stride), x);
                for (const f64x4& v : x) {
                    even[k] += v;
                    odd[k] += v;
                }
            }
        Bits ends[2][pieces];
        for (int k = 0; k < vectors; k++) {
            store(ends[0] + k * f64x4::lanes, even[k]);
            store(ends[1] + k * f64x4::lanes, odd[k]);
        }
        for (int i = 0; i < pieces; i++) {
            const Bits next = sum + ends[sum & 1][i] - (start + (sum & 1));
            if (next >> 52 != exponent_) return i * stride;
            sum = next;
        }
        return length;
    }

    // x[i] are the terms of the i-th values of both halves of a and b; for groups, the sum of those up to the i-th.
    // They come times 2^-scale: the bits of a float moved to the place of those of a double give it times 2^-896; with
    // a 1 above them times 2^-384, which leaves room for squares. The latter takes 0 for 2^-127, whose square is lost
    // beside the sum. Infinity and NaN become numbers from 2^128: the sum leaves its range.
    static constexpr Bits scale = term == Term::Square ? 768 : 896;
    static void terms(simd::u32x8 a, simd::u32x8 b, simd::f64x4 (&x)[4]) {
        using namespace simd;
        const u32x8 magnitude = splat<u32x8>(0x7fffffff), top = splat<u32x8>(term == Term::Square);
        a &= magnitude;
        b &= magnitude;
        const u32x8 low = zipLow(a, b), high = zipHigh(a, b);
        const u32x8 values[4] = {zipLow(low, top), zipHigh(low, top), zipLow(high, top), zipHigh(high, top)};
        for (int i = 0; i < 4; i++) {
            const f64x4 v = as<f64x4>(as<u64x4>(values[i]) << 29);
            if (i == 0 || Group == 1)
                x[i] = term == Term::Square ? v * v : v;
            else
                x[i] = term == Term::Square ? fma(v, v, x[i - 1]) : x[i - 1] + v;
        }
    }

    Bits exponent_ = 0;
};

// The same result as that of addOneByOne.
template <Term term, int Group, class T>
double addInOrder(double sum, const T* p, size_t n) {
    if constexpr (std::is_same_v<T, float> && simd::kFma) {
        FloatSum<term, Group> blocks;
        while (n >= blocks.length) {
            int done = blocks.add(sum, p);
            if (done < blocks.length) {
                sum = addOneByOne<term, Group>(sum, p + done, blocks.stride);
                done += blocks.stride;
            }
            p += done;
            n -= done;
        }
    }
    return addOneByOne<term, Group>(sum, p, n);
}

}  // namespace kx
