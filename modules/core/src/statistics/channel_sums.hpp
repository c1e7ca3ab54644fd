// Adding up interleaved channels without looking at them where it is hot.
//
// A run is read in periods of a fixed number of values, a multiple of 1, 2, 3 and 4 channels, and every place in the
// period has a partial sum of its own. Floating-point values are so added in the same order on every processor.
#pragma once

#include "core/src/numbers/simd.hpp"
#include "core/src/numbers/tables.hpp"

namespace kx {

// Adds the sum of every place in a period to that of its channel.
template <size_t period, class Part, class Sum>
inline void addPlaces(const Part (&places)[period], int cn, Sum* sums) {
    withChannels<1, 3, 0>(cn, [&]<int channels> {
        const size_t step = channels ? channels : cn;
        for (size_t c = 0; c < step; c++) {
            Sum sum = 0;
            for (size_t k = c; k < period; k += step) sum += places[k];
            sums[c] += sum;
        }
    });
}

// The partial sums of a period, in lanes of V.
template <class V>
struct PeriodSums {
    static constexpr int vectors = V::lanes == 16 ? 3 : 6, period = vectors * V::lanes;

    template <class Sum>
    void addTo(Sum* sums, int cn) const {
        typename V::Lane places[period];
        for (int k = 0; k < vectors; k++) simd::store(places + k * V::lanes, part[k]);
        addPlaces(places, cn, sums);
    }

    V part[vectors] = {};
};

}  // namespace kx
