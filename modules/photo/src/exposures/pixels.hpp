// Steps on runs of pixels with three channels of 32F, short enough to stay in the cache between them.
#pragma once

#include <tuple>

#include "core/src/arrays/rows.hpp"
#include "core/src/numbers/interleave.hpp"
#include "kestrix2/core/mathfuncs.hpp"

namespace kx {

constexpr int maxPixels = 512;

// Calls f(pointers ..., n) for runs of pixels of arrays of 32F.
template <class F, class... M>
void forPixels(F f, const M&... arrays) {
    const auto run = [&](const auto& data, int n) {
        std::apply([&](auto*... p) { f(reinterpret_cast<float*>(p)..., n); }, data);
    };
    forRuns(maxPixels, run, arrays...);
}

// values^power, in place.
inline void raise(float* values, int n, double power) {
    const Mat row(1, n, KX_32F, values);
    if (power != 1) pow(row, power, row);
}

// The same value in all channels.
inline void toAllChannels(const float* src, float* dst, int n) {
    int i = 0;
    for (; i <= n - 8; i += 8) {
        const simd::f32x8 v = simd::load<simd::f32x8>(src + i);
        simd::storeChannels(dst + 3 * i, {v, v, v});
    }
    for (; i < n; i++) dst[3 * i] = dst[3 * i + 1] = dst[3 * i + 2] = src[i];
}

// Black pixels have no color to keep and become gray.
inline void replaceLuminance(const float* src, float* dst, const float* luminance, const float* newLuminance, int n,
                             float saturation) {
    float old[3 * maxPixels], now[3 * maxPixels];
    toAllChannels(luminance, old, n);
    toAllChannels(newLuminance, now, n);
    for (int i = 0; i < 3 * n; i++) dst[i] = old[i] == 0 ? 1 : src[i] / old[i];
    raise(dst, 3 * n, saturation);
    for (int i = 0; i < 3 * n; i++) dst[i] *= now[i];
}

}  // namespace kx
