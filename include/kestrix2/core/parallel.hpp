// Loops whose iterations do not depend on each other. The library starts no threads: a loop runs in its caller's.
#pragma once

#include <type_traits>

#include "kestrix2/core/types.hpp"

namespace kx {

// The body of a loop: works on any part of the loop's range.
class KX_API ParallelLoopBody {
public:
    virtual ~ParallelLoopBody();
    virtual void operator()(const Range& range) const = 0;
};

// Runs `body` once over the whole range, or not at all when start equals end.
KX_API void parallel_for_(const Range& range, const ParallelLoopBody& body, double stripeCount = -1);

// The same for a lambda: parallel_for_(Range(0, m.rows), [&](const Range& rows) { ... });
template <class F, std::enable_if_t<!std::is_base_of_v<ParallelLoopBody, F>, int> = 0>
void parallel_for_(const Range& range, const F& body, double stripeCount = -1) {
    struct Loop : ParallelLoopBody {
        explicit Loop(const F& f) : body(f) {}
        void operator()(const Range& part) const override { body(part); }
        const F& body;
    };
    parallel_for_(range, Loop(body), stripeCount);
}

KX_API int getNumThreads();  // always 1
KX_API void setNumThreads(int count);
KX_API int getThreadNum();
KX_API const char* currentParallelFramework();  // null

// What an application with threads of its own may want to know.
KX_API int defaultNumberOfThreads();  // KESTRIX_FOR_THREADS_NUM, else 2
KX_API int getNumberOfCPUs();

}  // namespace kx
