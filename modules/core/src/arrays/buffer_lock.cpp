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
thread_local UMatData* held[2];

}  // namespace

void UMatData::lock() { poolMutex(this).lock(); }
void UMatData::unlock() { poolMutex(this).unlock(); }

// Every thread takes two mutexes in the order of the pool, so no two of them wait for each other.
UMatDataAutoLock::UMatDataAutoLock(UMatData* a, UMatData* b) : first_(a), second_(b) {
    if (poolIndex(first_) > poolIndex(second_)) std::swap(first_, second_);
    if (first_ == held[0] || first_ == held[1]) first_ = nullptr;
    if (second_ == held[0] || second_ == held[1]) second_ = nullptr;
    if (!first_ && !second_) return;
    KX_CheckIn("lock", !held[0] && !held[1], "usage_count == 0");
    held[0] = first_;
    held[1] = second_;
    if (first_) first_->lock();
    if (second_) second_->lock();
}

UMatDataAutoLock::~UMatDataAutoLock() {
    if (!first_ && !second_) return;
    held[0] = held[1] = nullptr;
    if (first_) first_->unlock();
    if (second_) second_->unlock();
}

}  // namespace kx
