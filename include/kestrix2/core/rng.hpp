// Random numbers: two generators, and the operations that fill and shuffle arrays with them.
//
// A generator is a small value: a copy continues the same sequence on its own. Equal states give equal numbers on every
// processor. Nothing here is seeded from time, and no generator may be shared by threads without a lock.
#pragma once

#include <cmath>

#include "kestrix2/core/proxies.hpp"

namespace kx {

namespace detail {

// What a generator with `next()` and a conversion to double has besides.
template <class Generator>
class Draws {
public:
    operator unsigned() { return self().next(); }
    operator int() { return static_cast<int>(self().next()); }
    operator float() { return static_cast<float>(self().next()) * 0x1p-32f; }  // 0 to 1

    unsigned operator()() { return self().next(); }
    unsigned operator()(unsigned n) { return n ? self().next() % n : 0; }  // 0 to n - 1

    // From a on, up to b but without it, save by rounding. Floating-point bounds may come in falling order.
    int uniform(int a, int b) {
        const unsigned low = static_cast<unsigned>(a), count = static_cast<unsigned>(b) - low;
        return static_cast<int>(low + (*this)(count));
    }
    float uniform(float a, float b) { return std::fma(static_cast<float>(self()), b - a, a); }
    double uniform(double a, double b) { return std::fma(static_cast<double>(self()), b - a, a); }

private:
    Generator& self() { return static_cast<Generator&>(*this); }
};

}  // namespace detail

// The library's generator: multiply with carry, all of its state in one word that is never 0.
//
// From one seed to the next, all numbers change by equal steps, and the first one is even: `RNG(i).uniform(0, 2)` is
// always 0. The first normal number of a small seed is near 0. Where seeds are numbered, take RNG_MT19937.
class KX_API RNG : public detail::Draws<RNG> {
public:
    enum { UNIFORM = 0, NORMAL = 1 };

    RNG() : RNG(0) {}
    explicit RNG(uint64 seed) : state(seed ? seed : 0xFFFFFFFF) {}

    unsigned next() {
        state = static_cast<uint64>(static_cast<unsigned>(state)) * 4164903690u + (state >> 32);
        return static_cast<unsigned>(state);
    }

    operator double() {  // two draws, as a number from 0 to 1
        const uint64 high = next();
        return static_cast<double>(high << 32 | next()) * 0x1p-64;
    }

    double gaussian(double sigma);  // normal, around 0

    // Fills an existing array of up to 512 channels with values between `a` and `b` (UNIFORM; integers stay below the
    // upper bound), or with mean `a` and standard deviation `b` (NORMAL). Either is one number, one a channel or a
    // Scalar; `b` may also be the matrix that mixes the channels of normal values. With `clampRange` uniform bounds are
    // first cut to what the array can hold, so that its limits are not drawn more often than other values.
    void fill(InputOutputArray mat, int distribution, InputArray a, InputArray b, bool clampRange = false);

    uint64 state;
};

// The 32-bit Mersenne twister MT19937.
class KX_API RNG_MT19937 : public detail::Draws<RNG_MT19937> {
public:
    RNG_MT19937() : RNG_MT19937(5489) {}
    explicit RNG_MT19937(unsigned s) { seed(s); }

    void seed(unsigned s);
    unsigned next();

    operator double() {  // 53 random bits out of two draws
        const unsigned high = next() >> 5;
        return (high * 67108864.0 + (next() >> 6)) * 0x1p-53;
    }

private:
    unsigned state[624];
    int position;  // of the next word to use
};

// The calling thread's own generator. All threads begin with the same numbers: `setRNGSeed` starts it elsewhere.
KX_API RNG& theRNG();
KX_API void setRNGSeed(int seed);

// RNG::fill with the calling thread's generator.
KX_API void randu(InputOutputArray dst, InputArray low, InputArray high);
KX_API void randn(InputOutputArray dst, InputArray mean, InputArray stddev);

// Swaps every element with a random one. That isn't fair: some orders of seven elements come eight times as often as
// others, where `std::shuffle` has no favourites. `iterFactor` has no effect; without `rng` the calling thread's
// generator draws.
KX_API void randShuffle(InputOutputArray dst, double iterFactor = 1, RNG* rng = nullptr);

}  // namespace kx
