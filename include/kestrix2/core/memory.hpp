// Raw memory: aligned blocks, and buffers that stay on the stack while they are small.
#pragma once

#include <cstddef>
#include <memory>

#include "kestrix2/core/defs.h"

namespace kx {

// A block of n bytes, aligned to 64; never null, running out of memory raises error -4. Not initialised. Up to 128 MB
// of freed blocks are kept for the next ones. `Mat::getStdAllocator()->getBufferPoolController()->
// freeAllReservedBuffers()` gives them back to a system that is short of memory.
KX_API void* fastMalloc(size_t n);
KX_API void fastFree(void* p);                // null is fine
KX_API void* allocSingletonBuffer(size_t n);  // for objects that live as long as the process

// Scratch room for `size` elements, inside the object for up to N of them. Plain elements are not initialised.
template <class T, size_t N = 1024 / sizeof(T) + 8>
class AutoBuffer {
public:
    AutoBuffer() = default;
    explicit AutoBuffer(size_t size) { allocate(size); }
    AutoBuffer(const AutoBuffer&) = delete;
    AutoBuffer& operator=(const AutoBuffer&) = delete;

    // Elements are not carried over to larger room.
    void allocate(size_t size) {
        if (size > room_) {
            heap_.reset(new T[size]);
            if (!heap_) __builtin_unreachable();  // else GCC warns that elements lie beyond the inner room
            room_ = size;
        }
        size_ = size;
    }

    size_t size() const { return size_; }
    T* data() { return heap_ ? heap_.get() : inline_; }
    const T* data() const { return heap_ ? heap_.get() : inline_; }
    T& operator[](size_t i) { return data()[i]; }
    const T& operator[](size_t i) const { return data()[i]; }

private:
    size_t size_ = N, room_ = N;
    std::unique_ptr<T[]> heap_;
    T inline_[N];
};

}  // namespace kx
