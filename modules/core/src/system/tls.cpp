// Thread-local values behind one thread-local pointer, whatever the number of containers.
//
// Each container owns one slot index. The pointer leads to the calling thread's slots; a list of the slots of all
// threads lets a container collect and free its values. Slots are never freed, since values outlive their threads.
#include "kestrix2/core/tls.hpp"

#include <algorithm>
#include <list>
#include <utility>

#include "core/src/system/singleton.hpp"
#include "kestrix2/core/error.hpp"

namespace kx {

namespace {

// A thread reads its own slots without a lock. Every write holds the initialization mutex, and so does whoever reads
// the slots of another thread.
using ThreadSlots = std::vector<void*>;

// Not a key of the platform's: those run out when a program loads and unloads the library again and again.
thread_local ThreadSlots* threadSlots = nullptr;

class TlsStorage {
public:
    size_t reserveSlot() {
        const std::lock_guard lock(getInitializationMutex());
        const size_t slot = std::find(tlsSlots.begin(), tlsSlots.end(), false) - tlsSlots.begin();
        if (slot == tlsSlots.size()) tlsSlots.push_back(true);
        tlsSlots[slot] = true;
        return slot;
    }

    void releaseSlot(size_t slot) {
        const std::lock_guard lock(getInitializationMutex());
        tlsSlots[slot] = false;
    }

    // Takes the values of all threads out of a slot.
    std::vector<void*> takeData(size_t slot) {
        const std::lock_guard lock(getInitializationMutex());
        std::vector<void*> data;
        gather(slot, data);
        for (ThreadSlots& slots : threadList)
            if (slot < slots.size()) slots[slot] = nullptr;
        return data;
    }

    void gather(size_t slot, std::vector<void*>& data) {
        const std::lock_guard lock(getInitializationMutex());
        for (const ThreadSlots& slots : threadList)
            if (slot < slots.size() && slots[slot]) data.push_back(slots[slot]);
    }

    void* getData(size_t slot) const {
        const ThreadSlots* const slots = threadSlots;
        return slots && slot < slots->size() ? (*slots)[slot] : nullptr;
    }

    [[gnu::noinline]] void setData(size_t slot, void* data) {
        const std::lock_guard lock(getInitializationMutex());
        if (!threadSlots) threadSlots = &threadList.emplace_back();
        if (slot >= threadSlots->size()) threadSlots->resize(slot + 1);
        (*threadSlots)[slot] = data;
    }

private:
    std::vector<bool> tlsSlots;  // whether each slot is in use
    std::list<ThreadSlots> threadList;
};

TlsStorage& storage() { return lazySingleton<TlsStorage>(); }

struct ThreadID {
    static inline std::atomic<int> count{0};
    const int id = count++;
};

}  // namespace

TLSDataContainer::TLSDataContainer() : key_(static_cast<int>(storage().reserveSlot())) {}
TLSDataContainer::~TLSDataContainer() = default;

void* TLSDataContainer::getData() const {
    KX_Check(key_ != -1, "key_ != -1 && \"Can't fetch data from terminated TLS container.\"");
    void* data = storage().getData(key_);
    if (!data) [[unlikely]]
        storage().setData(key_, data = createDataInstance());
    return data;
}

void TLSDataContainer::gatherData(std::vector<void*>& data) const {
    if (key_ != -1) storage().gather(key_, data);
}

void TLSDataContainer::cleanup() {
    if (key_ == -1) return;
    for (void* data : storage().takeData(key_)) deleteDataInstance(data);
}

void TLSDataContainer::release() {
    cleanup();
    if (key_ != -1) storage().releaseSlot(std::exchange(key_, -1));
}

int utils::getThreadID() { return lazySingleton<TLSData<ThreadID>>().get()->id; }

}  // namespace kx
