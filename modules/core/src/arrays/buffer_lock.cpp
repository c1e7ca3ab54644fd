// Records have no mutex of their own: their address selects one from a small pool.
#include "kestrix2/core/umat.hpp"

#include <pthread.h>

#include <array>
#include <new>
#include <utility>

#include "core/src/system/singleton.hpp"

namespace kx {

namespace {

constexpr size_t PoolSize = 31;

size_t poolIndex(const UMatData* u) { return reinterpret_cast<uintptr_t>(u) % PoolSize; }

using Pool = std::array<std::recursive_mutex, PoolSize>;
std::recursive_mutex& poolMutex(const UMatData* u) { return lazySingleton<Pool>()[poolIndex(u)]; }

// The threads that hold some are missing in a forked process, which begins with a new pool.
const int watchedForks =
    (lazySingleton<Pool>(), pthread_atfork(nullptr, nullptr, [] { new (&lazySingleton<Pool>()) Pool; }));

// What the calling thread holds through its lock.
struct Held {
    bool active;
    UMatData* records[2];

    bool contains(const UMatData* u) const { return !u || u == records[0] || u == records[1]; }
};
thread_local Held held;

void lock(UMatData*& a, UMatData*& b) {
    const bool holdsA = held.contains(a), holdsB = held.contains(b);
    if (holdsA) a = nullptr;
    if (holdsB) b = nullptr;
    if (holdsA && holdsB) return;
    KX_Check(!held.active, "usage_count == 0");
    held = {true, {a, b}};
    if (a) a->lock();
    if (b) b->lock();
}

}  // namespace

void UMatData::lock() { poolMutex(this).lock(); }
void UMatData::unlock() { poolMutex(this).unlock(); }

// Every thread takes two mutexes in the order of the pool, so no two of them wait for each other.
UMatDataAutoLock::UMatDataAutoLock(UMatData* a, UMatData* b) : first_(a), second_(b) {
    if (poolIndex(first_) > poolIndex(second_)) std::swap(first_, second_);
    lock(first_, second_);
}

UMatDataAutoLock::~UMatDataAutoLock() {
    if (!first_ && !second_) return;
    held = {};
    if (first_) first_->unlock();
    if (second_) second_->unlock();
}

}  // namespace kx
