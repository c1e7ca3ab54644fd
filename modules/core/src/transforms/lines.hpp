// Moving lines of an array, rows or columns, into the lanes of transforms and back.
#pragma once

#include <algorithm>

#include "core/src/numbers/interleave.hpp"
#include "core/src/transforms/fourier.hpp"

namespace kx {

// Lines of complex numbers: how far it is from one to the next along a line, from its real part to the imaginary one
// (0: there is none), and from line to line.
template <class T>
struct Lines {
    operator Lines<const T>() const { return {data, along, im, next, count}; }
    // These real values as half as many pairs, from value `first` on.
    Lines pairs(int first = 0) const { return {data + first * along, 2 * along, along, next, count}; }
    Lines from(int value) const { return {data + value * along, along, im, next, count}; }
    Lines at(int line, int count_) const { return {data + line * next, along, im, next, count_}; }

    T* data;
    ptrdiff_t along, im, next;
    int count;
};

// `load` and `store` are functions of their own: inlined into others they would no longer be flattened, and GCC would
// call functions to transpose vectors.
template <class T>
[[gnu::flatten, gnu::noinline]] void load(const Lines<const T>& from, int n, Split<T> to, int lanes) {
    using V = simd::Vec<T>;
    int i = 0;
    if (lanes == 1 && from.im == 1 && from.along == 2) {
        for (; i <= n - V::lanes; i += V::lanes) {
            V parts[2];
            simd::loadChannels(from.data + 2 * i, parts);
            simd::store(to.re + i, parts[0]);
            simd::store(to.im + i, parts[1]);
        }
    } else if (from.count == V::lanes && from.im) {
        if (from.next == 1) {
            for (; i < n; i++) {
                simd::store(to.re + i * V::lanes, simd::load<V>(from.data + i * from.along));
                simd::store(to.im + i * V::lanes, simd::load<V>(from.data + i * from.along + from.im));
            }
        } else if (from.next == 2 && from.im == 1) {
            for (; i < n; i++) {
                V parts[2];
                simd::loadChannels(from.data + i * from.along, parts);
                simd::store(to.re + i * V::lanes, parts[0]);
                simd::store(to.im + i * V::lanes, parts[1]);
            }
        } else if (from.along == 2 && from.im == 1) {
            for (; i <= n - V::lanes / 2; i += V::lanes / 2) {
                V v[V::lanes];
                simd::unrolled<V::lanes>([&](auto l) { v[l] = simd::load<V>(from.data + l * from.next + 2 * i); });
                simd::transpose(v);
                simd::unrolled<V::lanes / 2>([&](auto k) {
                    simd::store(to.re + (i + k) * V::lanes, v[2 * k]);
                    simd::store(to.im + (i + k) * V::lanes, v[2 * k + 1]);
                });
            }
        }
    }
    for (; i < n; i++)
        for (int l = 0; l < lanes; l++) {
            const T* const p = from.data + i * from.along + l * from.next;
            const bool inside = l < from.count;
            to.re[i * lanes + l] = inside ? *p : 0;
            to.im[i * lanes + l] = inside && from.im ? p[from.im] : 0;
        }
}

template <class T>
[[gnu::flatten, gnu::noinline]] void store(Split<T> from, const Lines<T>& to, int n, int lanes, T scale) {
    using V = simd::Vec<T>;
    const V scales = simd::splat<V>(scale);
    const auto re = [&](int k) { return simd::load<V>(from.re + k * V::lanes) * scales; };
    const auto im = [&](int k) { return simd::load<V>(from.im + k * V::lanes) * scales; };
    int i = 0;
    if (lanes == 1 && to.im == 1 && to.along == 2) {
        for (; i <= n - V::lanes; i += V::lanes)
            simd::storeChannels(to.data + 2 * i, {re(i / V::lanes), im(i / V::lanes)});
    } else if (to.count == V::lanes && to.im) {
        if (to.next == 1) {
            for (; i < n; i++) {
                simd::store(to.data + i * to.along, re(i));
                simd::store(to.data + i * to.along + to.im, im(i));
            }
        } else if (to.next == 2 && to.im == 1) {
            for (; i < n; i++) simd::storeChannels(to.data + i * to.along, {re(i), im(i)});
        } else if (to.along == 2 && to.im == 1) {
            for (; i <= n - V::lanes / 2; i += V::lanes / 2) {
                V v[V::lanes];
                simd::unrolled<V::lanes / 2>([&](auto k) {
                    v[2 * k] = re(i + k);
                    v[2 * k + 1] = im(i + k);
                });
                simd::transpose(v);
                simd::unrolled<V::lanes>([&](auto l) { simd::store(to.data + l * to.next + 2 * i, v[l]); });
            }
        }
    }
    for (; i < n; i++)
        for (int l = 0; l < to.count; l++) {
            T* const p = to.data + i * to.along + l * to.next;
            *p = from.re[i * lanes + l] * scale;
            if (to.im) p[to.im] = from.im[i * lanes + l] * scale;
        }
}

// Calls f(first, count, lanes) for groups of lines that fit into lanes; a line alone takes one.
template <class T, class F>
void inLanes(int count, F f) {
    constexpr int lanes = simd::Vec<T>::lanes;
    if (count == 1) return f(0, 1, 1);
    for (int i = 0; i < count; i += lanes) f(i, std::min(count - i, lanes), lanes);
}

}  // namespace kx
