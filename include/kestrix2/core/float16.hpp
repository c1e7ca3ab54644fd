// Half-precision numbers: storage in 16 bits, arithmetic in float.
#pragma once

#include <cstring>

#include "kestrix2/core/defs.h"

namespace kx {

class float16_t {
public:
    constexpr float16_t() = default;
    explicit float16_t(float v) : bits_(fromFloat(v)) {}
    operator float() const { return toFloat(bits_); }

    static constexpr float16_t fromBits(ushort bits) {
        float16_t h;
        h.bits_ = bits;
        return h;
    }
    constexpr ushort bits() const { return bits_; }

private:
    static float toFloat(ushort h) {
#if defined __ARM_FP16_FORMAT_IEEE
        __fp16 v;
        std::memcpy(&v, &h, sizeof v);
        return static_cast<float>(v);
#else
        const unsigned sign = (h & 0x8000u) << 16, exponent = (h >> 10) & 31u, mantissa = h & 0x3ffu;
        if (exponent == 0) {  // zero or subnormal: the mantissa counts units of 2^-24
            const float v = static_cast<float>(mantissa) * 0x1p-24f;
            return sign ? -v : v;
        }
        // A NaN comes out quiet, as the processors' own conversion gives it.
        const unsigned bits = exponent == 31 ? 0x7f800000u | mantissa << 13 | (mantissa ? 0x400000u : 0u)
                                             : (exponent + 112) << 23 | mantissa << 13;
        return asFloat(sign | bits);
#endif
    }

    // To the nearest half, halves to the even one; too large becomes infinity.
    static ushort fromFloat(float v) {
#if defined __ARM_FP16_FORMAT_IEEE
        const __fp16 h = static_cast<__fp16>(v);
        ushort out;
        std::memcpy(&out, &h, sizeof out);
        return out;
#else
        unsigned bits;
        std::memcpy(&bits, &v, sizeof bits);
        const unsigned sign = (bits >> 16) & 0x8000u;
        bits &= 0x7fffffffu;
        unsigned out;
        if (bits > 0x7f800000u) {
            out = 0x7e00u | ((bits >> 13) & 0x3ffu);
        } else if (bits >= 0x477ff000u) {
            out = 0x7c00u;
        } else if (bits < 0x38800000u) {
            // Subnormal result: adding 0.5 aligns the value so that the float unit does the rounding.
            const float aligned = asFloat(bits) + 0.5f;
            std::memcpy(&out, &aligned, sizeof out);
            out -= 0x3f000000u;
        } else {
            out = (bits - 0x38000000u + 0xfffu + ((bits >> 13) & 1u)) >> 13;
        }
        return static_cast<ushort>(sign | out);
#endif
    }

    static float asFloat(unsigned bits) {
        float v;
        std::memcpy(&v, &bits, sizeof v);
        return v;
    }

    ushort bits_ = 0;
};

}  // namespace kx
