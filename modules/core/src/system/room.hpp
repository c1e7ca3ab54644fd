// Vectors of an image's size.
#pragma once

#include <vector>

#include "kestrix2/core/memory.hpp"

namespace kx {

// Takes room from the freed blocks that the library keeps. As they never return to malloc, this would fetch that of a
// large vector from the system in every call, page by page.
template <class T>
struct KeptRoom {
    using value_type = T;
    KeptRoom() = default;
    template <class U>
    KeptRoom(const KeptRoom<U>&) {}
    T* allocate(size_t n) { return static_cast<T*>(fastMalloc(n * sizeof(T))); }
    void deallocate(T* p, size_t) { fastFree(p); }
    bool operator==(const KeptRoom&) const { return true; }
};

template <class T>
using LargeVector = std::vector<T, KeptRoom<T>>;

}  // namespace kx
