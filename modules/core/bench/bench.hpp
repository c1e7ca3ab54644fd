// Benchmarks measured against the machine: every operation stands beside `memcpy` in the same run.
//
//     BENCH(copying) {
//         Mat src(480, 640, KX_8UC3, Scalar::all(7)), dst(src.size(), src.type());
//         measure("copyTo 8UC3", bytes(src, dst), [&] { src.copyTo(dst); });
//     }
//
// prints the operation, its time for one call, and that time as a multiple of the yardstick: a `memcpy` whose source
// and destination together have the given number of bytes. So `bytes(all inputs and outputs)` compares with moving the
// same bytes, and `copyOf(array)` with copying that one array.
//
// The two are timed in turns and the fastest turn of each counts, which keeps the ratio steady on a busy machine.
#pragma once

#include <cstddef>
#include <functional>
#include <string>

namespace kx::bench {

using Batch = std::function<void(int calls)>;

// Keeps the compiler from dropping or merging the calls of `op`.
template <class Op>
Batch repeated(Op op) {
    return [op](int calls) {
        for (int i = 0; i < calls; i++) {
            op();
            asm volatile("" : : : "memory");
        }
    };
}

void measureBatch(const std::string& name, std::size_t movedBytes, const Batch& batch);

// Times `op` and prints its line, unless the program's arguments select other names.
template <class Op>
void measure(const std::string& name, std::size_t movedBytes, const Op& op) {
    measureBatch(name, movedBytes, repeated([&op] { op(); }));
}

// The bytes of the elements of all these arrays.
template <class... Arrays>
std::size_t bytes(const Arrays&... arrays) {
    return (std::size_t(0) + ... + (arrays.total() * arrays.elemSize()));
}

template <class Array>
std::size_t copyOf(const Array& array) {
    return 2 * bytes(array);
}

struct Group {
    Group(const char* name, void (*run)());
};

}  // namespace kx::bench

// Defines a group of measurements that share their arrays.
#define BENCH(name)                                                  \
    static void name##Bench();                                       \
    static const ::kx::bench::Group name##Group{#name, name##Bench}; \
    static void name##Bench()
