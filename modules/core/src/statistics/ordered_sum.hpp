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

#include "core/src/numbers/interleave.hpp"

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

// The distance of two buffers, added up likewise in groups of four, but in single precision.
template <Term term, class T>
float distanceInOrder(const T* a, const T* b, int n) {
    const auto of = [&](int i) {
        const float d = a[i] - b[i];
        return term == Term::Square ? d * d : std::abs(d);
    };
    float sum = 0;
    int i = 0;
    for (; i <= n - 4; i += 4) sum += ((of(i) + of(i + 1)) + of(i + 2)) + of(i + 3);
    for (; i < n; i++) sum += of(i);
    return sum;
}

// Sums of floats between two powers of two.
template <Term term, int Group>
class Binade {
    using Bits = uint64_t;

public:
    // Values added at a time, and those to be added one by one where the sum leaves the binade.
    static constexpr int length = Group == 4 ? 512 : 1024, stride = Group == 4 ? length : length / 8;

    explicit Binade(double sum) : start_(std::bit_cast<Bits>(sum) >> 52 << 52) {}

    // Where the tricks of `fourGroups` don't show.
    static bool has(double sum) { return sum >= 0x1p-80 && sum < 0x1p120; }

    // Adds values to the sum as long as it stays below the next power of two. Returns how many.
    int add(double& sum, const float* p) const {
        Bits bits = std::bit_cast<Bits>(sum);
        const int done = Group == 4 ? addGroups(bits, p) : addPieces(bits, p);
        sum = std::bit_cast<double>(bits);
        return done;
    }

private:
    bool has(Bits sum) const { return (sum ^ start_) >> 52 == 0; }

    int addGroups(Bits& sum, const float* p) const {
        using namespace simd;
        // Where both ends of an interval about a number are rounded alike, so is the number, whatever the sum.
        const f64x4 base = as<f64x4>(splat<u64x4>(start_));
        const f64x4 above = splat<f64x4>(scale * (1 + 0x1p-52)), below = splat<f64x4>(scale * (1 - 0x1p-53));
        u64x4 high = {}, low = {};
        for (int i = 0; i < length; i += 16) {
            const f64x4 x = fourGroups(p + i);
            high += as<u64x4>(fma(x, above, base));
            low += as<u64x4>(fma(x, below, base));
        }
        const Bits total = sum + high[0] + high[1] + high[2] + high[3] - length / 4 * start_;
        if (any(high ^ low) || !has(total)) return 0;
        sum = total;
        return length;
    }

    // The sums of four groups, divided by `scale`. The bits of a float moved to the place of those of a double give it
    // times 2^-896; with a 1 above them times 2^-384, which leaves room for squares. The latter takes 0 for 2^-127,
    // whose square is lost beside the sum. Infinity and NaN become numbers from 2^128: the sum leaves its range.
    static constexpr double scale = term == Term::Square ? 0x1p768 : 0x1p896;
    static simd::f64x4 fourGroups(const float* p) {
        using namespace simd;
        const u32x8 magnitude = splat<u32x8>(0x7fffffff), top = splat<u32x8>(term == Term::Square);
        const u32x8 a = load<u32x8>(p) & magnitude, b = load<u32x8>(p + 8) & magnitude;
        const u32x8 low = zipLow(a, b), high = zipHigh(a, b);
        f64x4 sum = {};
        for (const u32x8& v : {zipLow(low, top), zipHigh(low, top), zipLow(high, top), zipHigh(high, top)}) {
            const f64x4 x = as<f64x4>(as<u64x4>(v) << 29);
            sum = fma(x, term == Term::Square ? x : splat<f64x4>(1), sum);
        }
        return sum;
    }

    int addPieces(Bits& sum, const float* p) const {
        using namespace simd;
        const float* pieces[8];
        for (int i = 0; i < 8; i++) pieces[i] = p + i * stride;
        float values[length];
        interleaveRows(pieces, stride, values);

        f64x4 even[2], odd[2];
        std::fill_n(even, 2, as<f64x4>(splat<u64x4>(start_)));
        std::fill_n(odd, 2, as<f64x4>(splat<u64x4>(start_ + 1)));
        for (int i = 0; i < length; i += 8)
            for (int k = 0; k < 2; k++) {
                const f64x4 x = loadAs<f64x4>(values + i + 4 * k), y = term == Term::Square ? x * x : abs(x);
                even[k] += y;
                odd[k] += y;
            }
        Bits ends[2][8];
        for (int k = 0; k < 2; k++) {
            store(ends[0] + 4 * k, even[k]);
            store(ends[1] + 4 * k, odd[k]);
        }
        for (int i = 0; i < 8; i++) {
            const Bits next = sum + ends[sum & 1][i] - (start_ + (sum & 1));
            if (!has(next)) return i * stride;
            sum = next;
        }
        return length;
    }

    Bits start_;
};

template <Term term, int Group>
double addInBinades(double sum, const float* p, size_t n) {
    using Blocks = Binade<term, Group>;
    while (n >= Blocks::length) {
        int done = 0;
        if (Blocks::has(sum)) {
            const Blocks binade(sum);
            for (; n >= Blocks::length; p += done, n -= done) {
                done = binade.add(sum, p);
                if (done < Blocks::length) break;
            }
            if (n < Blocks::length) break;
        }
        sum = addOneByOne<term, Group>(sum, p + done, Blocks::stride);
        p += done + Blocks::stride;
        n -= done + Blocks::stride;
    }
    return addOneByOne<term, Group>(sum, p, n);
}

// The same result as that of addOneByOne.
template <Term term, int Group, class T>
inline double addInOrder(double sum, const T* p, size_t n) {
    if constexpr (std::is_same_v<T, float> && simd::kFma)
        if (n >= Binade<term, Group>::length) return addInBinades<term, Group>(sum, p, n);
    return addOneByOne<term, Group>(sum, p, n);
}

}  // namespace kx
