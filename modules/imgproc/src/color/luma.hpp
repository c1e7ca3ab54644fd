#pragma once

namespace kx {

// How much the colors count for the brightness that the eye sees: as fractions, and in units of 1/16384.
template <class T>
struct ColorWeights {
    T red, green, blue;
};
constexpr ColorWeights<float> luma = {0.299f, 0.587f, 0.114f};
constexpr ColorWeights<int> fixedLuma = {4899, 9617, 1868};

// The same in the order of the channels.
template <class T>
struct InOrder {
    InOrder(const ColorWeights<T>& c, bool redFirst)
        : w{redFirst ? c.red : c.blue, c.green, redFirst ? c.blue : c.red} {}
    T w[3];
};

}  // namespace kx
