// Aligned allocation. A block keeps the address that malloc returned in the 8 bytes before it.
#include <cstdint>
#include <cstdlib>

#include "kestrix2/core/error.hpp"
#include "kestrix2/core/memory.hpp"

namespace kx {

namespace {

[[noreturn]] void OutOfMemoryError(size_t n) {
    KX_Error(Error::NoMemory, format("Failed to allocate %llu bytes", static_cast<unsigned long long>(n)));
}

}  // namespace

void* fastMalloc(size_t n) {
    constexpr size_t alignment = 64, extra = alignment + sizeof(void*);
    void* const raw = n <= SIZE_MAX - extra ? std::malloc(n + extra) : nullptr;
    if (!raw) OutOfMemoryError(n);
    const uintptr_t aligned = (reinterpret_cast<uintptr_t>(raw) + extra - 1) & ~(alignment - 1);
    void** const block = reinterpret_cast<void**>(aligned);
    block[-1] = raw;
    return block;
}

void fastFree(void* p) {
    if (p) std::free(static_cast<void**>(p)[-1]);
}

void* allocSingletonBuffer(size_t n) { return fastMalloc(n); }

}  // namespace kx
