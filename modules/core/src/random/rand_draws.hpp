// The draws of RNG in bulk: the same numbers as one by one, several times faster.
//
// One step multiplies the state by A modulo p = A * 2^32 - 1, because A * 2^32 is 1 there. So k steps at once are one
// multiplication by A^k, and a long run of draws falls into pieces that are stepped side by side.
#pragma once

#include <algorithm>
#include <array>

#include "core/src/numbers/simd.hpp"

namespace kx {

class DrawStream {
    // Longer pieces cost less, but then what becomes of the draws is written in bursts that the memory cannot follow.
    static constexpr int lanes = 16, longPiece = 96, shortPiece = 16;

public:
    static constexpr int maxRun = lanes * longPiece;

    // Takes exactly `count` draws from the generator with this state.
    DrawStream(uint64& state, uint64 count) : state_(state), left_(count) {}

    // The next n draws, at most maxRun. The run may be written to, and read a vector or two beyond its end.
    uint32_t* next(int n) {
        if (end_ - begin_ < n) refill();
        uint32_t* run = begin_;
        begin_ += n;
        return run;
    }

private:
    static constexpr uint64 A = 4164903690, p = (A << 32) - 1;

    static constexpr uint64 step(uint64 s) { return uint64(static_cast<uint32_t>(s)) * A + (s >> 32); }

    // Multipliers that lead to the start of every piece but the first. They lack three steps, which `jump` makes.
    template <int piece>
    static constexpr std::array<uint64, lanes> jumps = [] {
        std::array<uint64, lanes> table{};
        unsigned __int128 power = 1;
        for (int k = 0, lane = 1; lane < lanes; k++, power = power * A % p)
            if (k == lane * piece - 3) table[lane++] = static_cast<uint64>(power);
        return table;
    }();

    // Two steps of the product are two steps of its lower half plus the upper half, together at most 2p. A third step
    // nearly always ends below p. From the second step on every state of the generator lies between 1 and p.
    static uint64 jump(uint64 s, uint64 multiplier) {
        const auto product = static_cast<unsigned __int128>(s) * multiplier;
        const auto upper = static_cast<uint64>(product >> 64);
        const uint64 second = step(step(static_cast<uint64>(product))) + upper;
        const uint64 third = step(second) + (uint64(second < upper) << 32);
        return third > p ? third - p : third;
    }

    template <int piece>
    void drawPieces(uint32_t* out) {
        using namespace simd;
        uint64 starts[lanes] = {state_};
        for (int i = 1; i < lanes; i++) starts[i] = jump(state_, jumps<piece>[i]);

        u64x4 states[lanes / 4];
        for (int i = 0; i < lanes / 4; i++) states[i] = load<u64x4>(starts + 4 * i);
        const u64x4 multiplier = splat<u64x4>(A), low = splat<u64x4>(0xFFFFFFFF);
        const auto next = [&](u64x4 s) { return mulLow(s, multiplier) + (s >> 32); };
        for (int k = 0; k < piece; k += 4) {
            for (int i = 0; i < lanes / 4; i++) {
                const u64x4 a = next(states[i]), b = next(a), c = next(b), d = next(c);
                states[i] = d;
                const u64x4 ab = (a & low) | b << 32, cd = (c & low) | d << 32;
                uint32_t* o = out + 4 * i * piece + k;
                storeHalves(o, o + 2 * piece, zipLow(ab, cd));
                storeHalves(o + piece, o + 3 * piece, zipHigh(ab, cd));
            }
        }
        state_ = states[lanes / 4 - 1][3];
    }

    [[gnu::noinline]] void refill() {
        uint32_t* out = std::copy(begin_, end_, buffer_);
        begin_ = buffer_;
        int n = static_cast<int>(std::min<uint64>(left_, maxRun));
        left_ -= n;
        end_ = out + n;
        if (n == maxRun) return drawPieces<longPiece>(out);
        for (; n >= lanes * shortPiece; n -= lanes * shortPiece, out += lanes * shortPiece) drawPieces<shortPiece>(out);
        for (; n > 0; n--) *out++ = static_cast<uint32_t>(state_ = step(state_));
    }

    uint64& state_;
    uint64 left_;  // not drawn yet
    uint32_t* begin_ = buffer_;
    uint32_t* end_ = buffer_;
    uint32_t buffer_[2 * maxRun + 32];
};

}  // namespace kx
