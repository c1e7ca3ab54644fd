// The weights of neighbouring pixels for a place between them.
#pragma once

#include <algorithm>
#include <cmath>

#include "core/src/numbers/elementary.hpp"
#include "core/src/system/singleton.hpp"
#include "kestrix2/core/saturate.hpp"

namespace kx {

// Of 2, 4 or 8 pixels for a place x, from 0 to 1, between the two in the middle.
template <int taps>
void interpolationWeights(float x, float* w);

template <>
inline void interpolationWeights<2>(float x, float* w) {
    w[0] = 1 - x;
    w[1] = x;
}

// Cubic convolution with the parameter -0.75.
template <>
inline void interpolationWeights<4>(float x, float* w) {
    const auto inner = [](float t) { return std::fma(t, t * std::fma(1.25f, t, -2.25f), 1.f); };
    const float t = x + 1;
    w[0] = std::fma(std::fma(std::fma(-0.75f, t, 3.75f), t, -6.f), t, 3.f);
    w[1] = inner(x);
    w[2] = inner(1 - x);
    w[3] = 1 - w[0] - w[1] - w[2];
}

// Lanczos' window with four lobes. The distances differ by whole pixels, so one sine and cosine serve all of them.
template <>
inline void interpolationWeights<8>(float x, float* w) {
    std::fill(w, w + 8, 0.f);
    const float middle = x + 3;
    if (middle == std::floor(middle)) {  // on a pixel, or so close to it that the distance is rounded to 0
        w[static_cast<int>(middle)] = 1;
        return;
    }
    constexpr double r = 0.7071067811865476, quarter = 3.141592653589793 * 0.25;
    constexpr double rotated[8][2] = {{1, 0}, {-r, -r}, {0, 1}, {r, -r}, {-1, 0}, {r, r}, {0, -1}, {-r, r}};
    const auto [s, c] = math::sincos(-middle * quarter);
    float sum = 0;
    for (int i = 0; i < 8; i++) {
        const double y = -(middle - i) * quarter;
        w[i] = static_cast<float>(std::fma(rotated[i][0], s, rotated[i][1] * c) / (y * y));
        sum += w[i];
    }
    const float scale = 1 / sum;
    for (int i = 0; i < 8; i++) w[i] *= scale;
}

// The weights of taps x taps pixels, row by row, for every 32nd of a pixel in both directions: entry fy * 32 + fx.
template <int taps>
struct SubpixelWeights {
    static constexpr int size = taps * taps;

    float exact[1024][size];
    short fixed[1024][size];  // times 32768, which is their sum

    static const SubpixelWeights& table() { return lazySingleton<SubpixelWeights>(); }

    SubpixelWeights() {
        float w[32][taps];
        for (int i = 0; i < 32; i++) interpolationWeights<taps>(i / 32.f, w[i]);
        for (int entry = 0; entry < 1024; entry++) {
            int sum = 0;
            for (int k = 0; k < size; k++) {
                exact[entry][k] = w[entry / 32][k / taps] * w[entry % 32][k % taps];
                sum += fixed[entry][k] = saturate_cast<short>(exact[entry][k] * 32768);
            }
            correct(fixed[entry], sum - 32768);
        }
    }

private:
    // What rounding has added goes off the smallest of the four weights behind the middle, what it has taken away comes
    // to the largest.
    static void correct(short* w, int surplus) {
        constexpr int m = taps / 2, last = std::min(m + 1, taps - 1);
        short *smallest = w + m * taps + m, *largest = smallest;
        for (int row = m; row <= last; row++)
            for (int col = m; col <= last; col++) {
                short* const p = w + row * taps + col;
                if (*p < *smallest)
                    smallest = p;
                else if (*p > *largest)
                    largest = p;
            }
        short* const p = surplus < 0 ? largest : smallest;
        *p = static_cast<short>(*p - surplus);
    }
};

}  // namespace kx
