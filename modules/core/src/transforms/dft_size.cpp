// The sizes that are fast to transform.
#include <algorithm>
#include <vector>

#include "core/src/system/singleton.hpp"
#include "kestrix2/core/transforms.hpp"

namespace kx {

namespace {

// Products of 2, 3 and 5; of 3 up to its 14th power.
struct FastSizes : std::vector<int> {
    FastSizes() {
        constexpr int64 last = 2125764000;
        for (int64 a = 1; a <= last; a *= 2) {
            int threes = 0;
            for (int64 b = a; b <= last && threes <= 14; b *= 3, threes++)
                for (int64 c = b; c <= last; c *= 5) push_back(static_cast<int>(c));
        }
        std::sort(begin(), end());
    }
};

}  // namespace

int getOptimalDFTSize(int size) {
    const FastSizes& sizes = lazySingleton<FastSizes>();
    if (size < 0 || size >= sizes.back()) return -1;
    return *std::lower_bound(sizes.begin(), sizes.end(), size);
}

}  // namespace kx
