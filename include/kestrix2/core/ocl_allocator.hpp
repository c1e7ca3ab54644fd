// Buffers of the OpenCL interface. There is no device to hold any, so they lie in host memory.
#pragma once

#include <atomic>

#include "kestrix2/core/umat.hpp"

namespace kx::ocl {

// A pool of device buffers: as none can be made, `allocate` and `release` raise error -215.
class KX_API OpenCLBufferPoolImpl final : public BufferPoolController {
public:
    explicit OpenCLBufferPoolImpl(size_t limit) : limit_(limit) {}

    size_t getReservedSize() const override { return 0; }
    size_t getMaxReservedSize() const override { return limit_; }
    void setMaxReservedSize(size_t size) override { limit_ = size; }
    void freeAllReservedBuffers() override;  // those of host memory, where all buffers lie

    void* allocate(size_t size);
    void release(void* buffer);

private:
    std::atomic<size_t> limit_;
};

// Hands out the buffers of the allocator that was the default when this one was made, and copies between them. What
// takes a buffer on a device raises error -215.
class KX_API OpenCLAllocator final : public MatAllocator {
public:
    OpenCLAllocator();

    UMatData* allocate(int dims, const int* sizes, int type, void* data, size_t* step, AccessFlag access,
                       UMatUsageFlags usage) const override;
    bool allocate(UMatData* u, AccessFlag access, UMatUsageFlags usage) const override;
    void deallocate(UMatData* u) const override;
    void map(UMatData* u, AccessFlag access) const override;
    void unmap(UMatData* u) const override;
    void download(UMatData* u, void* dst, int dims, const size_t* sz, const size_t* srcofs, const size_t* srcstep,
                  const size_t* dststep) const override;
    void upload(UMatData* u, const void* src, int dims, const size_t* sz, const size_t* dstofs, const size_t* dststep,
                const size_t* srcstep) const override;
    void copy(UMatData* src, UMatData* dst, int dims, const size_t* sz, const size_t* srcofs, const size_t* srcstep,
              const size_t* dstofs, const size_t* dststep, bool sync) const override;

    // The pools "OCL" (also null) and "HOST_ALLOC". Their first limits come from the environment:
    // KESTRIX_OPENCL_BUFFERPOOL_LIMIT and KESTRIX_OPENCL_HOST_PTR_BUFFERPOOL_LIMIT.
    BufferPoolController* getBufferPoolController(const char* id = nullptr) const override;
    void flushCleanupQueue() const {}

    // Whether a block has no gaps on either side, its size, and where it starts in both buffers, in bytes. A block with
    // gaps is also described with its axes in reverse, as rectangles are: by 3 sizes, 3 offsets and 2 steps.
    static bool checkContinuous(int dims, const size_t* sz, const size_t* srcofs, const size_t* srcstep,
                                const size_t* dstofs, const size_t* dststep, size_t& total, size_t* newSz,
                                size_t& srcStart, size_t* newSrcofs, size_t* newSrcstep, size_t& dstStart,
                                size_t* newDstofs, size_t* newDststep);

private:
    const MatAllocator& host() const;

    mutable OpenCLBufferPoolImpl devicePool, hostPtrPool;
    const MatAllocator* const hostAllocator;
};

KX_API OpenCLAllocator* getOpenCLAllocator();  // the one of the process

// Would make `dst` a header over a buffer or an image of the back end; here they raise error -215, the first after it
// has given `dst` the shape and type but no elements.
KX_API void convertFromBuffer(void* buffer, size_t step, int rows, int cols, int type, UMat& dst);
KX_API void convertFromImage(void* image, UMat& dst);

namespace internal {
// False for a device buffer that its allocator marks in the upper half of `allocatorBits`.
KX_API bool isCLBuffer(UMat& u);
}  // namespace internal

}  // namespace kx::ocl
