// Buffer records and the allocators that make them.
#include <atomic>

#include "core/src/system/singleton.hpp"
#include "core/src/system/system.hpp"
#include "kestrix2/core/mat.hpp"
#include "kestrix2/core/memory.hpp"
#include "kestrix2/core/proxies.hpp"

namespace kx {

// Keeps the records of array buffers and provides the allocators that create, copy and free them.
// A record remembers its allocator, so a buffer can go back to where it came from even after the
// default has changed. The base class copies between host buffers through temporary Mat headers,
// and the standard allocator takes its memory from fastMalloc or wraps memory of the user. Arrays
// get the default allocator through an atomic pointer, which stands for the standard one while it
// is null.
UMatData::UMatData(const MatAllocator* allocator) : creatorAllocator(allocator), managingAllocator(allocator) {}

UMatData::~UMatData() {
    // A derived record holds the one it came from by a reference of each kind.
    constexpr int64 held = detail::HostRef + detail::DeviceRef;
    UMatData* const source = originalUMatData;
    // Both references are given up in one step, so only one holder can find that its own were the
    // last, and the source is deallocated once.
    if (source && detail::addRefs(source, -held) == held) {
        const MatAllocator* a = source->managingAllocator;
        try {
            (a ? a : Mat::getDefaultAllocator())->deallocate(source);
        } catch (...) {  // an allocator that fails to take a buffer back must not end the process
        }
    }
}

void MatAllocator::map(UMatData*, AccessFlag) const {}

void MatAllocator::unmap(UMatData* u) const {
    // Freed only when no reference of either kind is left.
    if (detail::refs(u) == 0) deallocate(u);
}

namespace {

// Copies a block of bytes between host buffers, which may be the same one.
void copyBlock(const char* self, const uchar* src, const size_t* srcofs, const size_t* srcstep, uchar* dst,
               const size_t* dstofs, const size_t* dststep, int dims, const size_t* sz) {
    int sizes[KX_MAX_DIM];
    for (int i = 0; i < dims; i++) {
        // The sizes become the int dimensions of a Mat. The last one is in bytes.
        KX_CheckIn(self, sz[i] <= static_cast<size_t>(INT_MAX), "sz[i] <= (size_t)INT_MAX");
        // A block with an empty dimension has nothing to copy.
        if (sz[i] == 0) return;
        const bool last = i == dims - 1;
        // Offsets count steps, except the last, which counts bytes: offsets {2, 12} with a row
        // step of 640 start at byte 2 * 640 + 12 = 1292. A null pointer means no offset.
        if (srcofs) src += srcofs[i] * (last ? 1 : srcstep[i]);
        if (dstofs) dst += dstofs[i] * (last ? 1 : dststep[i]);
        sizes[i] = static_cast<int>(sz[i]);
    }
    // Single-channel bytes serve for every element type. The source is only read, but the Mat
    // constructor needs a pointer without const.
    const Mat from(dims, sizes, KX_8U, const_cast<uchar*>(src), srcstep), to(dims, sizes, KX_8U, dst, dststep);
    from.copyTo(to);
}

}  // namespace

void MatAllocator::download(UMatData* u, void* dst, int dims, const size_t* sz, const size_t* srcofs,
                            const size_t* srcstep, const size_t* dststep) const {
    // The caller's name is passed on so that a failed check names it. Without a record nothing is
    // copied.
    if (u) copyBlock(__func__, u->data, srcofs, srcstep, static_cast<uchar*>(dst), nullptr, dststep, dims, sz);
}

void MatAllocator::upload(UMatData* u, const void* src, int dims, const size_t* sz, const size_t* dstofs,
                          const size_t* dststep, const size_t* srcstep) const {
    if (u) copyBlock(__func__, static_cast<const uchar*>(src), nullptr, srcstep, u->data, dstofs, dststep, dims, sz);
}

void MatAllocator::copy(UMatData* src, UMatData* dst, int dims, const size_t* sz, const size_t* srcofs,
                        const size_t* srcstep, const size_t* dstofs, const size_t* dststep, bool) const {
    if (src && dst) copyBlock(__func__, src->data, srcofs, srcstep, dst->data, dstofs, dststep, dims, sz);
}

namespace {

// The blocks that fastFree keeps. Their limit is its own, so the sizes say "unlimited".
class KeptBlocks final : public BufferPoolController {
public:
    size_t getReservedSize() const override { return static_cast<size_t>(-1); }
    size_t getMaxReservedSize() const override { return static_cast<size_t>(-1); }
    void setMaxReservedSize(size_t) override {}
    void freeAllReservedBuffers() override { freeKeptBlocks(); }
};

class StdMatAllocator final : public MatAllocator {
public:
    UMatData* allocate(int dims, const int* sizes, int type, void* data0, size_t* step, AccessFlag,
                       UMatUsageFlags) const override {
        size_t total = KX_ELEM_SIZE(type);
        // From the last dimension to the first, `total` is the size in bytes of one item of
        // dimension i. For 480 rows of 640 three-byte elements the steps are 1920 and 3, and the
        // total is 921600.
        for (int i = dims - 1; i >= 0; i--) {
            if (step) {
                if (data0 && step[i] != KX_AUTOSTEP) {
                    // Steps given with user data may include padding but must not make rows
                    // overlap. The padding then counts towards the total.
                    KX_Assert(total <= step[i]);
                    total = step[i];
                } else {
                    // Steps that were not given are filled in for the caller, packed without gaps.
                    step[i] = total;
                }
            }
            total *= sizes[i];
        }
        uchar* const buffer = static_cast<uchar*>(data0 ? data0 : fastMalloc(total));
        UMatData* u;
        try {
            // Making the record can fail after the buffer was allocated, so the handler frees the
            // buffer, but only if it is not the user's.
            u = new UMatData(this);
        } catch (...) {
            if (!data0) fastFree(buffer);
            throw;
        }
        u->data = u->origdata = buffer;
        u->byteSize = total;
        // Tells deallocate to leave the memory to its owner.
        if (data0) u->stateFlags |= UMatData::USER_BUFFER;
        return u;
    }

    // A record from this allocator already has its host memory, so there is nothing to add.
    bool allocate(UMatData* u, AccessFlag, UMatUsageFlags) const override { return u != nullptr; }

    void deallocate(UMatData* u) const override {
        if (!u) return;
        // Both counts must have reached zero, or an array would be left pointing to freed memory.
        KX_Assert(u->urefcount == 0);
        KX_Assert(u->refcount == 0);
        if (!(u->stateFlags & UMatData::USER_BUFFER)) fastFree(u->origdata);
        // The destructor may in turn release the record that this one was derived from.
        delete u;
    }
};

std::atomic<MatAllocator*> defaultAllocator{nullptr};

}  // namespace

// The two objects below live as long as the process: arrays in static storage are released late.

BufferPoolController* MatAllocator::getBufferPoolController(const char*) const { return &lazySingleton<KeptBlocks>(); }

MatAllocator* Mat::getStdAllocator() { return &lazySingleton<StdMatAllocator>(); }

MatAllocator* Mat::getDefaultAllocator() {
    // Acquire pairs with the release in setDefaultAllocator: a thread that sees the pointer also
    // sees the allocator fully constructed.
    MatAllocator* const a = defaultAllocator.load(std::memory_order_acquire);
    return a ? a : getStdAllocator();
}

// Only the pointer is stored, so the allocator must outlive its use, including the buffers it
// made. Null brings back the standard one.
void Mat::setDefaultAllocator(MatAllocator* allocator) { defaultAllocator.store(allocator, std::memory_order_release); }

}  // namespace kx
