// Aligned allocation. A block keeps the address that malloc returned in the 8 bytes before it.
#include <sys/mman.h>

#include <cstdint>
#include <cstdlib>

#include "kestrix2/core/error.hpp"
#include "kestrix2/core/memory.hpp"

namespace kx {

namespace {

// Large blocks come from the system, and go back to it, each time: it takes longer to find their memory page by page
// than to work on it. They ask for large pages.
constexpr size_t largePage = size_t(2) << 20, largeBlock = 2 * largePage;

[[noreturn]] void OutOfMemoryError(size_t n) {
    KX_Error(Error::NoMemory, format("Failed to allocate %llu bytes", static_cast<unsigned long long>(n)));
}

}  // namespace

void* fastMalloc(size_t n) {
    const size_t alignment = n < largeBlock ? 64 : largePage, extra = alignment + sizeof(void*);
    void* const raw = n <= SIZE_MAX - extra ? std::malloc(n + extra) : nullptr;
    if (!raw) OutOfMemoryError(n);
    const uintptr_t aligned = (reinterpret_cast<uintptr_t>(raw) + extra - 1) & ~(alignment - 1);
    void** const block = reinterpret_cast<void**>(aligned);
    block[-1] = raw;
#ifdef MADV_HUGEPAGE
    if (n >= largeBlock) madvise(block, n & ~(largePage - 1), MADV_HUGEPAGE);  // the system may decline
#endif
    return block;
}

void fastFree(void* p) {
    if (p) std::free(static_cast<void**>(p)[-1]);
}

void* allocSingletonBuffer(size_t n) { return fastMalloc(n); }

}  // namespace kx
