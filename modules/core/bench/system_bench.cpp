/*
 * Times small costs that library calls may carry, such as a passing check or a short allocation,
 * each as a lambda given to measure with the same size.
 */
#include "bench.hpp"
#include "kestrix2/core.hpp"

using namespace kx;
using namespace kx::bench;

// What every operation may use, beside a call that does nothing.
BENCH(runtime) {
    constexpr size_t line = 64;
    int value = 1;
    measure("runtime: a call into the library", line, [] { getNumThreads(); });
    measure("runtime: theRNG", line, [] { theRNG(); });
    // 1 <= 1 holds, so only the passing check is timed.
    measure("runtime: check of two values", line, [&] { KX_CheckLE(value, 1, ""); });
    measure("runtime: trace region", line, [] { KX_TRACE_FUNCTION(); });
    measure("runtime: fastMalloc and fastFree of 1 KiB", line, [] { fastFree(fastMalloc(1024)); });
}
