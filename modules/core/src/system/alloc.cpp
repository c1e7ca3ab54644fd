// Aligned allocation. A block keeps the address that malloc returned in the 8 bytes before it.
#include <sys/mman.h>

#include <cstdint>
#include <cstdlib>

#include "kestrix2/core/error.hpp"
#include "kestrix2/core/memory.hpp"

namespace kx {

namespace {

// Large blocks come from the system, and go back to it, each time: it takes longer to find their memory page by page
// than to work on it. They lie in large pages, if the system has any, each somewhere else in its first one: arrays that
// begin alike compete for the same places in the caches.
constexpr size_t largePage = size_t(2) << 20, largeBlock = 2 * largePage, places = 16, placeSize = 17 * 64;

[[noreturn]] void OutOfMemoryError(size_t n) {
    KX_Error(Error::NoMemory, format("Failed to allocate %llu bytes", static_cast<unsigned long long>(n)));
}

}  // namespace

void* fastMalloc(size_t n) {
    const bool isLarge = n >= largeBlock;
    const size_t alignment = isLarge ? largePage : 64;
    const size_t extra = alignment + sizeof(void*) + (isLarge ? places * placeSize : 0);
    void* const raw = n <= SIZE_MAX - extra ? std::malloc(n + extra) : nullptr;
    if (!raw) OutOfMemoryError(n);
    uintptr_t address = (reinterpret_cast<uintptr_t>(raw) + sizeof(void*) + alignment - 1) & ~(alignment - 1);
    if (isLarge) {
#ifdef MADV_HUGEPAGE
        madvise(reinterpret_cast<void*>(address), n & ~(largePage - 1), MADV_HUGEPAGE);
#endif
        address += address / largePage % places * placeSize;
    }
    void** const block = reinterpret_cast<void**>(address);
    block[-1] = raw;
    return block;
}

void fastFree(void* p) {
    if (p) std::free(static_cast<void**>(p)[-1]);
}

void* allocSingletonBuffer(size_t n) { return fastMalloc(n); }

}  // namespace kx
