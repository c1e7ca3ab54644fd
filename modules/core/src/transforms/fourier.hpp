// Fourier transforms of several lines of numbers at once.
//
// The lanes of a vector are transforms that run side by side, real and imaginary parts apart, so that no arithmetic has
// to look at its neighbours: element i of line l lies at i * lanes + l. Results don't depend on the number of lanes.
#pragma once

#include <memory>
#include <vector>

#include "core/src/numbers/simd.hpp"
#include "core/src/system/room.hpp"
#include "kestrix2/core/memory.hpp"
#include "kestrix2/core/types.hpp"

namespace kx {

template <class T>
struct Split {
    Split operator+(ptrdiff_t n) const { return {re + n, im + n}; }
    T *re, *im;
};

// Room for the two arrays of a transform. All parts begin with a line of the cache, so that no vector crosses one; for
// lengths that are powers of two, each lies elsewhere in its page.
template <class T>
class Workspace {
public:
    Workspace(int length, int lanes)
        : size(ptrdiff_t(length + 1) * lanes / 32 * 32 + 64),
          block(4 * size <= inside ? room : static_cast<T*>(fastMalloc(4 * size * sizeof(T)))) {}
    Workspace(const Workspace&) = delete;
    Workspace& operator=(const Workspace&) = delete;
    ~Workspace() {
        if (block != room) fastFree(block);
    }
    Split<T> first() { return {block, block + size}; }
    Split<T> second() { return first() + 2 * size; }

private:
    static constexpr int inside = 512;  // for short transforms; to allocate it would take a good part of their time

    const ptrdiff_t size;
    T* const block;
    alignas(64) T room[inside];
};

// exp(-2 pi i k / n) for k up to `count`.
template <class T>
LargeVector<Complex<T>> turns(int n, int count);

// The sums of x[m] * exp(-2 pi i k m / n).
template <class T>
class Fourier {
public:
    explicit Fourier(int length);

    // Works in both arrays and returns the one that has the result. `lanes` is 1 or that of Vec<T>.
    Split<T> forward(Split<T> data, Split<T> spare, int lanes) const;
    Split<T> inverse(Split<T> data, Split<T> spare, int lanes) const {
        const Split<T> r = forward({data.im, data.re}, {spare.im, spare.re}, lanes);
        return {r.im, r.re};
    }

    const int length;

private:
    class Detour;

    std::vector<int> factors;
    LargeVector<Complex<T>> turn;
    std::vector<std::shared_ptr<const Detour>> detours;  // for each large factor
};

// The same for real lines, of which only the first half of the spectrum counts, length / 2 + 1 values: the others are
// their conjugates. An even number of real values is taken as half as many complex ones, else they have imaginary parts
// of 0.
template <class T>
class RealFourier {
public:
    explicit RealFourier(int length);
    bool paired() const { return length % 2 == 0; }

    Split<T> forward(Split<T> values, Split<T> spare, int lanes) const;
    Split<T> inverse(Split<T> half, Split<T> spare, int lanes) const;  // needs room for `length` values

    const int length;

private:
    Fourier<T> fourier;
    LargeVector<Complex<T>> turn;
};

}  // namespace kx
