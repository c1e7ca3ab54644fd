/*
 * Turns float coordinates into clamped places by running whole steps of sixteen through
 * findPlaces, and the rest through padded local arrays.
 */
#include "imgproc/src/geometry/places.hpp"

#include <algorithm>

namespace kx {

void toPlaces(const float* x, const float* y, int n, Place* places, ushort* fractions) {
    using namespace simd;
    // The farthest value is the largest float below 2^31, so that scaled coordinates beyond it
    // still fit an int when rounded.
    const f32x8 scale = splat<f32x8>(fractions ? 32 : 1), farthest = splat<f32x8>(2147483520.f);
    const auto round = [=](f32x8 v) { return roundToInt(min(v * scale, farthest)); };  // min gives `farthest` for NaN
    const int whole = n - n % placeStep;
    if (y)
        findPlaces(whole, places, fractions, [=](int i) { return toPairs(round(loadHalves<f32x8>(x + i, y + i))); });
    else
        findPlaces(whole, places, fractions, [=](int i) { return round(load<f32x8>(x + 2 * i)); });
    if (whole == n) return;

    // With n = 20, 16 places are done and 4 remain. They go through arrays of a full step, because
    // findPlaces reads and writes sixteen at a time and would run past n.
    float lastX[2 * placeStep] = {}, lastY[placeStep] = {};
    Place lastPlaces[placeStep];
    ushort lastFractions[placeStep];
    std::copy(x + whole * (y ? 1 : 2), x + n * (y ? 1 : 2), lastX);
    if (y) std::copy(y + whole, y + n, lastY);
    // This call has exactly one whole step, so it returns before coming here again.
    toPlaces(lastX, y ? lastY : nullptr, placeStep, lastPlaces, fractions ? lastFractions : nullptr);
    std::copy(lastPlaces, lastPlaces + (n - whole), places + whole);
    if (fractions) std::copy(lastFractions, lastFractions + (n - whole), fractions + whole);
}

}  // namespace kx
