// Objects of which the process has one, made on first use and never destroyed: what runs at the very end, such as the
// destructors of global arrays, may still need them. Their memory is the library's own and goes with it.
#pragma once

#include <atomic>
#include <mutex>
#include <new>

#include "kestrix2/core/defs.h"

namespace kx {

// Held while such an object is made, and while other state of the process changes. Recursive, because making one may
// ask for another. Made anew in a forked process, whichever thread held it: that may see a change which was just being
// made.
KX_API std::recursive_mutex& getInitializationMutex();
KX_API extern std::recursive_mutex* __initialization_mutex_initializer;

template <class T>
[[gnu::cold, gnu::noinline]] void makeSingleton(void* place, std::atomic<bool>& made) {
    const std::lock_guard lock(getInitializationMutex());
    if (made.load(std::memory_order_relaxed)) return;
    new (place) T;
    made.store(true, std::memory_order_release);
}

template <class T>
T& lazySingleton() {
    alignas(T) static unsigned char place[sizeof(T)];
    static std::atomic<bool> made{false};
    if (!made.load(std::memory_order_acquire)) [[unlikely]]
        makeSingleton<T>(place, made);
    return *std::launder(reinterpret_cast<T*>(place));
}

}  // namespace kx
