// Aligned allocation. A block keeps its size and the address that malloc returned in the 16 bytes before it.
//
// From 64 KiB on, freed blocks stay here for whoever needs one next (FreedBlocks); from 4 MiB on, blocks lie in large
// pages (fastMalloc). Both only save time. Where the lock of the freed ones can't be had, which may be so for good in a
// forked process, or where the system has no large pages, a block is one of malloc's like any other.
#include <malloc.h>
#include <pthread.h>
#include <sys/mman.h>
#include <unistd.h>

#include <algorithm>
#include <atomic>
#include <cstdint>
#include <cstdlib>

#include "core/src/system/system.hpp"
#include "kestrix2/core/error.hpp"
#include "kestrix2/core/memory.hpp"

// Only the run times of sanitizers have it. They must see what is used after it was freed.
extern "C" [[gnu::weak]] size_t __sanitizer_get_heap_size();

namespace kx {

namespace {

struct Block {
    size_t size;  // 0 if it goes back to malloc when it is freed
    void* raw;    // as malloc returned it
};

// The blocks that were freed last, for those who need new ones: to get memory from the system, page by page, takes
// longer than to work on it. A thread gets its own back first, which its caches may still hold. The blocks outlive all
// arrays: the last destructor of the process frees them.
//
// One list serves all threads. None waits long for its lock, but goes on without these blocks: who holds it may have
// been interrupted, or be missing in a forked process.
class FreedBlocks {
public:
    static constexpr size_t smallest = 64 << 10, most = 128 << 20;

    // A block that has the size, or up to three eighths more. If there is none, the size that a new one should have:
    // with an eighth more, so that arrays that grow little by little find it again. It is 0 for those that won't be
    // kept: a block from whoever couldn't look here would be one more each time.
    Block take(size_t size) {
        if (size > room || __sanitizer_get_heap_size || !lock()) return {0, nullptr};
        Block block{std::min(size + size / 8, room), nullptr};
        size_t found = count;
        for (size_t i = count; i-- > 0;) {
            if (blocks[i].size < size || blocks[i].size - size > size / 8 * 3) continue;
            found = i;
            if (pthread_equal(blocks[i].thread, pthread_self())) break;
        }
        if (found < count) block = remove(found);
        unlock();
        return block;
    }

    // Keeps a block, or returns what has to be freed: the oldest while there is no room, or the block itself.
    void* keep(const Block& block) {
        if (block.size > room || __sanitizer_get_heap_size || !lock()) return block.raw;
        void* oldest = nullptr;
        if (bytes + block.size > room) {
            oldest = remove(0).raw;
        } else {
            blocks[count++] = {block, pthread_self()};
            bytes += block.size;
        }
        unlock();
        return oldest;
    }

    // On small machines a 32nd of their memory.
    void limit() { room = std::min<uint64_t>(room, uint64_t(sysconf(_SC_PHYS_PAGES)) * sysconf(_SC_PAGESIZE) / 32); }

    // The oldest block, for whoever gives it back to the system and can wait a little longer; null if there is none.
    void* takeOldest() {
        for (int tries = 100; !lock(); usleep(100))
            if (--tries == 0) return nullptr;
        void* const oldest = count > 0 ? remove(0).raw : nullptr;
        unlock();
        return oldest;
    }

    // Frees all blocks and keeps the lock, so that there will be no others.
    void close() {
        if (!lock()) return;
        while (count > 0) std::free(remove(0).raw);
    }

private:
    struct Freed : Block {
        pthread_t thread;
    };

    bool lock() {
        for (int tries = 1000; tries > 0; tries--)
            if (!locked.load(std::memory_order_relaxed) && !locked.exchange(true, std::memory_order_acquire))
                return true;
        return false;
    }
    void unlock() { locked.store(false, std::memory_order_release); }

    Block remove(size_t i) {
        const Block block = blocks[i];
        std::copy(blocks + i + 1, blocks + count--, blocks + i);
        bytes -= block.size;
        return block;
    }

    std::atomic<bool> locked{false};
    size_t room = most, count = 0, bytes = 0;
    Freed blocks[most / smallest] = {};  // from the oldest to the newest
};

constinit FreedBlocks freed;

[[gnu::constructor(101)]] void limitFreed() { freed.limit(); }

// A program may unload the library and go on. The priority is that of the last destructor to run.
[[gnu::destructor(101)]] void giveBack() { freed.close(); }

// Blocks for arrays of 4 MiB or more, which have an eighth more room, lie in large pages, if the system has any, each
// somewhere else in its first one: arrays that begin alike compete for the same places in the caches.
constexpr size_t largePage = size_t(2) << 20, largeBlock = largePage / 4 * 9, places = 16, placeSize = 17 * 64;

[[noreturn]] void OutOfMemoryError(size_t n) {
    KX_Error(Error::NoMemory, format("Failed to allocate %llu bytes", static_cast<unsigned long long>(n)));
}

}  // namespace

void* fastMalloc(size_t n) {
    Block block{0, nullptr};
    if (n >= FreedBlocks::smallest) block = freed.take(n);
    size_t size = std::max(block.size, n);
    const bool isNew = !block.raw, isLarge = size >= largeBlock;
    const size_t alignment = isLarge ? largePage : 64;
    if (isNew) {
        const size_t extra = alignment + sizeof(Block) + (isLarge ? places * placeSize : 0);
        if (n > SIZE_MAX - extra) OutOfMemoryError(n);
        while (!(block.raw = std::malloc(size + extra))) {
            // One at a time: other threads may be short of memory, too, and need the next.
            if (void* const oldest = freed.takeOldest())
                std::free(oldest);
            else if (size > n)
                block.size = size = n;  // without room to grow
            else
                OutOfMemoryError(n);
        }
    }
    uintptr_t address = (reinterpret_cast<uintptr_t>(block.raw) + sizeof(Block) + alignment - 1) & ~(alignment - 1);
    if (isLarge) {
#ifdef MADV_HUGEPAGE
        if (isNew) madvise(reinterpret_cast<void*>(address), size & ~(largePage - 1), MADV_HUGEPAGE);
#endif
        address += address / largePage % places * placeSize;
    }
    reinterpret_cast<Block*>(address)[-1] = block;
    return reinterpret_cast<void*>(address);
}

void fastFree(void* p) {
    if (!p) return;
    const auto [size, raw] = static_cast<Block*>(p)[-1];
    if (size < FreedBlocks::smallest) return std::free(raw);
    for (;;) {  // older blocks may have to make room for it
        void* const unwanted = freed.keep({size, raw});
        std::free(unwanted);
        if (!unwanted || unwanted == raw) break;
    }
}

void freeKeptBlocks() {
    for (size_t i = 0; i < FreedBlocks::most / FreedBlocks::smallest; i++) {  // others may go on to free theirs
        void* const oldest = freed.takeOldest();
        if (!oldest) break;
        std::free(oldest);
    }
#ifdef __GLIBC__
    malloc_trim(0);  // keeps what is freed between other blocks
#endif
}

void* allocSingletonBuffer(size_t n) { return fastMalloc(n); }

}  // namespace kx
