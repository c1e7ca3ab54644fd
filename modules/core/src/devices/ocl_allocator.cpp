#include "kestrix2/core/ocl_allocator.hpp"

#include <algorithm>
#include <string_view>

#include "core/src/system/singleton.hpp"
#include "core/src/system/system.hpp"
#include "kestrix2/core/configuration.hpp"

namespace kx::ocl {

void* OpenCLBufferPoolImpl::allocate(size_t) {
    void* const buffer = nullptr;  // there is no device to give one
    KX_CheckIn("_allocateBufferEntry", buffer, "entry.clBuffer_ != NULL");
    return buffer;
}

void OpenCLBufferPoolImpl::release(void*) {
    KX_Error(Error::AssertionFailed, "_findAndRemoveEntryFromAllocatedList(entry, buffer)");
}

void OpenCLBufferPoolImpl::freeAllReservedBuffers() { freeKeptBlocks(); }

OpenCLAllocator::OpenCLAllocator()
    : devicePool(lastingSetting(utils::getConfigurationParameterSizeT, "KESTRIX_OPENCL_BUFFERPOOL_LIMIT", 0)),
      hostPtrPool(lastingSetting(utils::getConfigurationParameterSizeT, "KESTRIX_OPENCL_HOST_PTR_BUFFERPOOL_LIMIT", 0)),
      hostAllocator(Mat::getDefaultAllocator()) {}

// Who moves data between host buffers: the default allocator of the moment, unless that is this very object.
const MatAllocator& OpenCLAllocator::host() const {
    const MatAllocator* const current = Mat::getDefaultAllocator();
    return current == this ? *hostAllocator : *current;
}

UMatData* OpenCLAllocator::allocate(int dims, const int* sizes, int type, void* data, size_t* step, AccessFlag access,
                                    UMatUsageFlags usage) const {
    return hostAllocator->allocate(dims, sizes, type, data, step, access, usage);
}

bool OpenCLAllocator::allocate(UMatData* u, AccessFlag, UMatUsageFlags) const {
    if (!u) return false;
    const UMatDataAutoLock lock(u);
    KX_Assert(u->origdata != 0);
    return false;
}

void OpenCLAllocator::deallocate(UMatData* u) const {
    if (!u) return;
    KX_Assert(u->urefcount == 0);
    KX_Assert(u->refcount == 0 && "UMat deallocation error: some derived Mat is still alive");
    KX_Assert(u->handle != 0);
}

void OpenCLAllocator::map(UMatData* u, AccessFlag) const { KX_Assert(u && u->handle); }

void OpenCLAllocator::unmap(UMatData* u) const {
    if (u) KX_Assert(u->handle != 0);
}

void OpenCLAllocator::download(UMatData* u, void* dst, int dims, const size_t* sz, const size_t* srcofs,
                               const size_t* srcstep, const size_t* dststep) const {
    if (!u) return;
    const UMatDataAutoLock lock(u);
    if (u->data && !u->hostCopyObsolete()) return host().download(u, dst, dims, sz, srcofs, srcstep, dststep);
    KX_Assert(u->handle != 0);
}

// The size of a block, and where it starts in the source, in bytes.
struct BlockPlace {
    size_t total, srcStart;
};
static BlockPlace placeOf(int dims, const size_t* sz, const size_t* srcofs, const size_t* srcstep, const size_t* dstofs,
                          const size_t* dststep) {
    size_t total, srcStart, dstStart, unused[3];
    OpenCLAllocator::checkContinuous(dims, sz, srcofs, srcstep, dstofs, dststep, total, unused, srcStart, unused,
                                     unused, dstStart, unused, unused);
    return {total, srcStart};
}

void OpenCLAllocator::upload(UMatData* u, const void* src, int dims, const size_t* sz, const size_t* dstofs,
                             const size_t* dststep, const size_t* srcstep) const {
    if (!u) return;
    KX_Assert(u->refcount == 0 || u->tempUMat());
    const size_t total = placeOf(dims, sz, nullptr, srcstep, dstofs, dststep).total;
    const UMatDataAutoLock lock(u);
    const bool onlyHostIsCurrent = u->deviceCopyObsolete() && !u->hostCopyObsolete();
    if (u->data && (onlyHostIsCurrent || total == u->byteSize)) {
        host().upload(u, src, dims, sz, dstofs, dststep, srcstep);
        u->stateFlags = (u->stateFlags & ~UMatData::HOST_COPY_OBSOLETE) | UMatData::DEVICE_COPY_OBSOLETE;
    } else {
        KX_Assert(u->handle != 0);
    }
}

void OpenCLAllocator::copy(UMatData* src, UMatData* dst, int dims, const size_t* sz, const size_t* srcofs,
                           const size_t* srcstep, const size_t* dstofs, const size_t* dststep, bool) const {
    if (!src || !dst) return;
    const size_t start = placeOf(dims, sz, srcofs, srcstep, dstofs, dststep).srcStart;
    const UMatDataAutoLock lock(src, dst);
    upload(dst, src->data + start, dims, sz, dstofs, dststep, srcstep);
}

BufferPoolController* OpenCLAllocator::getBufferPoolController(const char* id) const {
    const std::string_view name = id ? id : "OCL";
    if (name == "OCL") return &devicePool;
    if (name == "HOST_ALLOC") return &hostPtrPool;
    KX_Error(Error::BadArgument, "getBufferPoolController(): unknown BufferPool ID\n");
}

bool OpenCLAllocator::checkContinuous(int dims, const size_t* sz, const size_t* srcofs, const size_t* srcstep,
                                      const size_t* dstofs, const size_t* dststep, size_t& total, size_t* newSz,
                                      size_t& srcStart, size_t* newSrcofs, size_t* newSrcstep, size_t& dstStart,
                                      size_t* newDstofs, size_t* newDststep) {
    const int last = dims - 1;
    total = sz[last];
    srcStart = srcofs ? srcofs[last] : 0;
    dstStart = dstofs ? dstofs[last] : 0;
    bool continuous = true;
    for (int i = last - 1; i >= 0; i--) {
        continuous = continuous && total == srcstep[i] && total == dststep[i];
        total *= sz[i];
        if (srcofs) srcStart += srcofs[i] * srcstep[i];
        if (dstofs) dstStart += dstofs[i] * dststep[i];
    }
    if (continuous) return true;

    KX_Assert(dims <= 3);
    const auto reverse = [](const size_t* from, int n, size_t* to, int room, size_t rest) {
        if (from) std::fill(std::reverse_copy(from, from + n, to), to + room, rest);
    };
    reverse(sz, dims, newSz, 3, 1);
    reverse(srcofs, dims, newSrcofs, 3, 0);
    reverse(dstofs, dims, newDstofs, 3, 0);
    reverse(srcstep, last, newSrcstep, 2, 0);
    reverse(dststep, last, newDststep, 2, 0);
    return false;
}

OpenCLAllocator* getOpenCLAllocator() { return &lazySingleton<OpenCLAllocator>(); }

void convertFromBuffer(void*, size_t, int rows, int cols, int type, UMat& dst) {
    dst.release();
    dst.flags = Mat::HEADER_MAGIC | KX_MAT_TYPE(type);
    dst.usageFlags = USAGE_DEFAULT;
    const int sizes[] = {rows, cols};
    setSize(dst, 2, sizes, nullptr, true);
    dst.offset = 0;
    KX_Error(Error::AssertionFailed, "CL_MEM_OBJECT_BUFFER == mem_type");
}

void convertFromImage(void*, UMat&) { KX_Error(Error::AssertionFailed, "CL_MEM_OBJECT_IMAGE2D == mem_type"); }

bool internal::isCLBuffer(UMat& u) {
    return !u.handle(READ_ACCESS | WRITE_ACCESS) || static_cast<unsigned>(u.u->allocatorBits) < 0x10000;
}

}  // namespace kx::ocl
