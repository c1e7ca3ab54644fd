// The sizes that are fast to transform.
#include <algorithm>
#include <array>

#include "kestrix2/core/transforms.hpp"

namespace kx {

namespace {

// Products of 2, 3 and 5; of 3 up to its 14th power.
constexpr auto fastSizes = [] {
    constexpr int64 last = 2125764000;
    std::array<int, 1651> sizes{};
    size_t count = 0;
    for (int64 a = 1; a <= last; a *= 2) {
        int threes = 0;
        for (int64 b = a; b <= last && threes <= 14; b *= 3, threes++)
            for (int64 c = b; c <= last; c *= 5) sizes[count++] = static_cast<int>(c);
    }
    std::sort(sizes.begin(), sizes.end());
    return sizes;
}();
static_assert(fastSizes.front() == 1);  // all places are taken

}  // namespace

int getOptimalDFTSize(int size) {
    if (size < 0 || size >= fastSizes.back()) return -1;
    return *std::lower_bound(fastSizes.begin(), fastSizes.end(), size);
}

}  // namespace kx
