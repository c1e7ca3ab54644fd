// Objects of which the process has one, made on first use and never destroyed: what runs at the very end, such as the
// destructors of global arrays, may still need them.
#pragma once

#include <atomic>
#include <mutex>

#include "kestrix2/core/defs.h"

namespace kx {

// Held while such an object is made. Recursive, because making one may ask for another.
KX_API std::recursive_mutex& getInitializationMutex();
KX_API extern std::recursive_mutex* __initialization_mutex_initializer;

template <class T>
[[gnu::cold, gnu::noinline]] T& makeSingleton(std::atomic<T*>& instance) {
    const std::lock_guard lock(getInitializationMutex());
    if (!instance.load(std::memory_order_relaxed)) instance.store(new T, std::memory_order_release);
    return *instance;
}

template <class T>
T& lazySingleton() {
    static std::atomic<T*> instance{nullptr};
    T* const object = instance.load(std::memory_order_acquire);
    return object ? *object : makeSingleton(instance);
}

}  // namespace kx
