/*
 * Grows strong edge pixels through the weak ones touching them, then unpacks the strong bits into
 * bytes of 0 or 255. Both bitmaps hold 64 pixels to a word, the leftmost in the lowest bit. Pixels
 * still in `weak_` don't reach the output, so `connect` has to precede `write`.
 */
#include "imgproc/src/measurement/edge_map.hpp"

#include "core/src/numbers/simd.hpp"

namespace kx {

// Each step looks at the neighbours of up to 64 edge pixels at once.
void EdgeMap::connect() {
    struct Found {
        size_t word;
        uint64_t pixels;
    };
    std::vector<Found> found;
    const auto take = [&](size_t word, uint64_t pixels) {
        // What is taken leaves `weak_` at once, so no pixel is pushed twice and the search ends.
        pixels &= weak_[word];
        if (!pixels) return;
        weak_[word] ^= pixels;
        strong_[word] |= pixels;
        found.push_back({word, pixels});
    };
    const auto takeNeighbours = [&](size_t word, uint64_t pixels) {
        // Left of bit 0 lies bit 63 of the word before; right of bit 63, bit 0 of the next.
        const uint64_t beside = pixels | pixels << 1 | pixels >> 1, before = pixels << 63, after = pixels >> 63;
        for (const size_t row : {word - pitch_, word, word + pitch_}) {
            take(row, beside);
            if (before) take(row - 1, before);
            if (after) take(row + 1, after);
        }
    };
    for (size_t word = place(0), end = place(size_.height); word < end; word++) {
        if (!strong_[word]) continue;
        takeNeighbours(word, strong_[word]);
        // Emptied before the scan goes on, as pixels may turn up in words already passed.
        while (!found.empty()) {
            const Found last = found.back();
            found.pop_back();
            takeNeighbours(last.word, last.pixels);
        }
    }
}

void EdgeMap::write(Mat& dst) const {
    using namespace simd;
    constexpr auto ofLanes = [](auto f) {
        std::array<uint8_t, 32> lanes{};
        for (int i = 0; i < 32; i++) lanes[i] = f(i);
        return lanes;
    };
    static constexpr auto byteOf = ofLanes([](int i) { return i / 8; }),
                          bitOf = ofLanes([](int i) { return 1 << i % 8; });
    const u8x32 bytes = load<u8x32>(byteOf.data()), bits = load<u8x32>(bitOf.data());
    for (int y = 0; y < size_.height; y++) {
        const uchar* const from = reinterpret_cast<const uchar*>(&strong_[place(y)]);
        uchar* const to = dst.ptr(y);
        for (int x = 0; x < size_.width; x += 32) {
            // With x = 32, lane 10 tests bit 2 of the row's byte 5, which is pixel 42.
            const u8x32 spread = shuffleBytes(as<u8x32>(splat<u32x8>(loadRegister<uint32_t>(from + x / 8))), bytes);
            store(to + x, as<u8x32>((spread & bits) == bits), size_.width - x);
        }
    }
}

}  // namespace kx
