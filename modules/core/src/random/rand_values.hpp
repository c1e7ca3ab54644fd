// How the draws of a generator become the values of an array.
#pragma once

#include <algorithm>

#include "core/src/numbers/fast_divisor.hpp"
#include "core/src/numbers/simd.hpp"
#include "kestrix2/core/saturate.hpp"

namespace kx {

// The values of one channel: `range` + 1 whole numbers from `offset` on, or real numbers around `middle`.
struct IntRange {
    uint32_t range;
    int offset;
    bool operator==(const IntRange&) const = default;
};
template <class Real>
struct RealRange {
    Real scale, middle;  // the scale is for draws taken as signed numbers
    bool operator==(const RealRange&) const = default;
};

// Each of these classes turns some draws into as many neighbouring values. A lane has the range of its own channel.
template <class Divisors>
class IntValues {
public:
    using Draws = simd::u32x8;

    void set(int lane, IntRange r) {
        counts_.set(lane, uint64(r.range) + 1);
        offset_[lane] = r.offset;
    }
    simd::s32x8 operator()(Draws draws) const {
        return simd::as<simd::s32x8>(counts_.remainder(draws) + simd::load<Draws>(offset_));
    }

private:
    Divisors counts_;
    uint32_t offset_[8];
};

// For ranges of a power of two up to 256: bytes to bytes, saturated. Signed values are computed 128 too high.
template <class T>
class ByteValues {
public:
    using Draws = simd::u8x32;

    void set(int lane, IntRange r) {
        const int offset = std::clamp(r.offset, -1000, 1000) + bias;
        range_[lane] = static_cast<uint8_t>(r.range);
        up_[lane] = saturate_cast<uint8_t>(offset);
        down_[lane] = saturate_cast<uint8_t>(-offset);
    }
    Draws operator()(Draws draws) const {
        using simd::load;
        const Draws sum = addSaturated(draws & load<Draws>(range_), load<Draws>(up_));
        return subSaturated(sum, load<Draws>(down_)) ^ simd::splat<Draws>(bias);
    }

private:
    static constexpr int bias = std::is_signed_v<T> ? 128 : 0;
    uint8_t range_[32], up_[32], down_[32];
};

class RealValues {
public:
    using Draws = simd::u32x8;

    void set(int lane, RealRange<float> r) {
        scale_[lane] = r.scale;
        middle_[lane] = r.middle;
    }
    simd::f32x8 operator()(Draws draws) const {
        using simd::load, simd::f32x8;
        return toFloat(simd::as<simd::s32x8>(draws)) * load<f32x8>(scale_) + load<f32x8>(middle_);
    }

private:
    float scale_[8], middle_[8];
};

// Writes n values. `next()` tells what turns the next draws into values. Reads up to 32 draws too many.
template <class T, class Draw, class Next>
void convertDraws(const Draw* draws, T* dst, int n, Next next) {
    using Draws = typename std::decay_t<decltype(next())>::Draws;
    constexpr int lanes = std::is_same_v<T, float16_t> ? 8 : 32 / sizeof(T);
    const auto values = [&] {
        const auto v = next()(simd::loadAs<Draws>(draws));
        draws += Draws::lanes;
        return v;
    };
    const auto write = [&](T* to) {
        const auto a = values();
        if constexpr (std::is_same_v<T, float16_t>) {
            simd::storeFloat16(to, a);
        } else if constexpr (lanes == Draws::lanes) {
            store(to, a);
        } else if constexpr (sizeof(T) == 2) {
            store(to, simd::narrow<simd::Vec<T>>(a, values()));
        } else {
            const auto b = values(), c = values(), d = values();
            store(to, simd::narrow<simd::Vec<T>>(a, b, c, d));
        }
    };
    for (; n >= lanes; n -= lanes, dst += lanes) write(dst);
    if (n > 0) {
        T rest[lanes];
        write(rest);
        std::copy_n(rest, n, dst);
    }
}

}  // namespace kx
