// The device-side array: its header, its views, and the bridges between host and device headers.
#include <cstdio>

#include "core/src/arrays/array_header.hpp"

namespace kx {

// `size` points at `rows`, so up to two dimensions keep their sizes inside the header itself. A
// plain copy of that pointer would refer to another header, which is why copies go through
// header::copySize.
UMat::UMat(UMatUsageFlags usage) noexcept
    : flags(Mat::HEADER_MAGIC),
      dims(0),
      rows(0),
      cols(0),
      allocator(nullptr),
      usageFlags(usage),
      u(nullptr),
      offset(0),
      size(&rows) {}

UMat::UMat() noexcept : UMat(USAGE_DEFAULT) {}
UMat::UMat(int rows_, int cols_, int type_, UMatUsageFlags usage) : UMat(usage) { create(rows_, cols_, type_, usage); }
UMat::UMat(Size size_, int type_, UMatUsageFlags usage) : UMat(size_.height, size_.width, type_, usage) {}
UMat::UMat(int ndims, const int* sizes, int type_, UMatUsageFlags usage) : UMat(usage) {
    create(ndims, sizes, type_, usage);
}
UMat::UMat(int rows_, int cols_, int type_, const Scalar& value, UMatUsageFlags usage)
    : UMat(rows_, cols_, type_, usage) {
    // The host view is a temporary: it gives its reference to the buffer back at the end of this
    // statement.
    getMat(WRITE_ACCESS) = value;
}

// The delegated constructor has finished, so the destructor runs if copySize throws. `u` is still
// null then, and no reference is given back that was not taken.
UMat::UMat(const UMat& m) : UMat(m.usageFlags) {
    flags = m.flags;
    header::copySize(*this, m);
    allocator = m.allocator;
    offset = m.offset;
    if (m.u) detail::addRefs(m.u, detail::DeviceRef);
    u = m.u;
}

UMat::UMat(UMat&& m) noexcept : UMat() { *this = std::move(m); }

// addRefs returns the count before the change. Host and device references share that count, so it
// equals DeviceRef only if this was the last reference of either kind; while a mapped Mat lives,
// the buffer stays.
void UMat::drop() noexcept {
    if (u && detail::addRefs(u, -detail::DeviceRef) == detail::DeviceRef) {
        try {
            deallocate();
        } catch (...) {  // an allocator that fails to take a buffer back must not end the process
        }
    }
    u = nullptr;
}

UMat::~UMat() {
    drop();
    header::freeShape(*this);
}

// The reference is taken before the old one is dropped. Usage flags are adopted only by a header
// that still has the default ones.
UMat& UMat::operator=(const UMat& m) {
    if (this != &m) {
        if (m.u) detail::addRefs(m.u, detail::DeviceRef);
        drop();
        flags = m.flags;
        header::copySize(*this, m);
        allocator = m.allocator;
        if (usageFlags == USAGE_DEFAULT) usageFlags = m.usageFlags;
        u = m.u;
        offset = m.offset;
    }
    return *this;
}

// `m` ends up as an empty header, and the old shape of this one leaves with `taken`. The buffer is
// dropped before the second swap, so `taken` has none to release. Since swap leaves usage flags
// alone, they are copied on their own, here even over flags that are not the default.
UMat& UMat::operator=(UMat&& m) noexcept {
    if (this == &m) return *this;
    UMat taken;
    swap(taken, m);
    drop();
    swap(*this, taken);
    usageFlags = m.usageFlags;
    return *this;
}

void swap(UMat& a, UMat& b) {  // usage flags stay with their headers
    header::swapShape(a, b);
    std::swap(a.flags, b.flags);
    std::swap(a.allocator, b.allocator);
    std::swap(a.u, b.u);
    std::swap(a.offset, b.offset);
}

// The views first copy the whole header, which takes a reference, and then narrow it. If narrowing
// throws, the destructor gives that reference back.
UMat::UMat(const UMat& m, const Range& rowRange, const Range& colRange) : UMat(m) {
    header::viewOfRows(*this, m, rowRange, colRange, __func__);
}
UMat::UMat(const UMat& m, const Rect& roi) : UMat(m) { header::viewOfRect(*this, m, roi, __func__); }
UMat::UMat(const UMat& m, const Range* ranges) : UMat(m) { header::viewOfRanges(*this, m, ranges, __func__); }
UMat::UMat(const UMat& m, const std::vector<Range>& ranges) : UMat(m) {
    // viewOfRanges gets a bare pointer without a count, so the length has to be checked here.
    KX_Check(static_cast<int>(ranges.size()) == m.dims, "(int)ranges.size() == d");
    header::viewOfRanges(*this, m, ranges.data(), __func__);
}

UMat UMat::diag(int d) const { return header::diag(*this, d); }
void UMat::locateROI(Size& wholeSize, Point& ofs) const { header::locateROI(*this, wholeSize, ofs); }
UMat& UMat::adjustROI(int dtop, int dbottom, int dleft, int dright) {
    // The flag is set only if elements were lost. Growing a view back leaves the flags to
    // header::adjustROI.
    const size_t before = total();
    header::adjustROI(*this, dtop, dbottom, dleft, dright);
    if (total() < before) flags |= Mat::SUBMATRIX_BIT;  // what is not a view has nothing around it
    return *this;
}
UMat UMat::reshape(int cn, int rows_) const { return header::reshape(*this, cn, rows_); }
UMat UMat::reshape(int cn, int newndims, const int* newsz) const { return header::reshape(*this, cn, newndims, newsz); }
int UMat::checkVector(int elemChannels, int depth_, bool requireContinuous) const {
    return header::checkVector(*this, elemChannels, depth_, requireContinuous);
}

void setSize(UMat& m, int dims, const int* sizes, const size_t* steps, bool autoSteps) {
    header::setSize(m, dims, sizes, steps, autoSteps);
}
void finalizeHdr(UMat& m) {
    m.updateContinuityFlag();
    if (m.dims > 2) m.rows = m.cols = -1;
}
void UMat::copySize(const UMat& m) { header::copySize(*this, m); }
void UMat::updateContinuityFlag() { header::updateContinuityFlag(*this); }

size_t UMat::total() const {
    // No dimensions give 0 here, where the product below would give 1. The casts come before the
    // multiplication because 50000 by 50000 elements would not fit an int.
    if (dims <= 2) return static_cast<size_t>(rows) * static_cast<size_t>(cols);
    size_t n = 1;
    for (int i = 0; i < dims; i++) n *= static_cast<size_t>(size[i]);
    return n;
}

void UMat::create(int rows_, int cols_, int type_, UMatUsageFlags usage) {
    const int sizes[] = {rows_, cols_};
    create(2, sizes, type_, usage);
}
void UMat::create(Size size_, int type_, UMatUsageFlags usage) { create(size_.height, size_.width, type_, usage); }
void UMat::create(const std::vector<int>& sizes, int type_, UMatUsageFlags usage) {
    create(static_cast<int>(sizes.size()), sizes.data(), type_, usage);
}

void UMat::create(int d, const int* sizes, int type_, UMatUsageFlags usage) {
    usageFlags = usage;
    header::create(*this, d, sizes, type_, usage);
}

// The number of dimensions stays while each size becomes 0. Unlike drop, this lets an exception of
// the allocator reach the caller.
void UMat::release() {
    for (int i = 0; i < dims; i++) size.p[i] = 0;
    if (u && detail::addRefs(u, -detail::DeviceRef) == detail::DeviceRef) deallocate();
    u = nullptr;
}

void UMat::deallocate() {
    // `u` is cleared before the allocator is called, so a header whose allocator throws no longer
    // points to the record.
    if (UMatData* const record = std::exchange(u, nullptr)) record->managingAllocator->deallocate(record);
}

MatAllocator* UMat::getStdAllocator() { return Mat::getDefaultAllocator(); }

void UMat::ndoffset(size_t* ofs) const {
    if (dims == 0) return;
    header::offsets(*this, ofs);
    // The offsets are bytes along the last dimension: 60 bytes into a row of 12-byte elements
    // become 5.
    ofs[dims - 1] /= elemSize();
}

// Tries three ways in turn: conversion if the destination insists on another type, a copy on the
// device if both buffers have the same allocator, and otherwise a download into host memory.
void UMat::copyTo(OutputArray _dst) const {
    if (empty()) return _dst.release();
    const int dtype = _dst.type();
    if (_dst.fixedType() && dtype != type()) {
        KX_Assert(channels() == KX_MAT_CN(dtype));
        return convertTo(_dst, dtype);
    }

    const UMat src = *this;  // the destination may be this very header
    _dst.create(dims, size.p, type());
    size_t sizes[KX_MAX_DIM], srcofs[KX_MAX_DIM], dstofs[KX_MAX_DIM];  // in bytes along the last dimension
    std::copy(src.size.p, src.size.p + src.dims, sizes);
    // Allocators count the last dimension in bytes, so 5 columns of 12-byte elements are 60.
    sizes[src.dims - 1] *= elemSize();
    header::offsets(src, srcofs);
    if (_dst.isUMat()) {
        const UMat dst = _dst.getUMat();
        KX_Assert(dst.u);
        if (dst.u->managingAllocator == src.u->managingAllocator) {
            header::offsets(dst, dstofs);
            return src.u->managingAllocator->copy(src.u, dst.u, src.dims, sizes, srcofs, src.step.p, dstofs, dst.step.p,
                                                  false);
        }
    }
    // A device array of another allocator also gets here, and is then written through its host
    // mapping.
    Mat dst = _dst.getMat();
    if (dst.dims == 2 && dst.rows != src.rows) dst = dst.reshape(0, src.rows);  // a vector shows as a row
    src.u->managingAllocator->download(src.u, dst.data, src.dims, sizes, srcofs, src.step.p, dst.step.p);
}

void UMat::copyTo(OutputArray dst, InputArray mask) const {
    if (mask.empty()) return copyTo(dst);
    // A mask is applied on the host, through a mapping that lasts for this statement.
    getMat(READ_ACCESS).copyTo(dst, mask);
}

void UMat::convertTo(OutputArray dst, int rtype, double alpha, double beta) const {
    getMat(READ_ACCESS).convertTo(dst, rtype, alpha, beta);
}

UMat& UMat::operator=(const Scalar& value) { return setTo(value); }
UMat& UMat::setTo(InputArray value) { return setTo(value, noArray()); }
UMat& UMat::setTo(InputArray value, InputArray mask) {
    // Elements that the mask leaves out must keep their values, so reading is asked for as well.
    getMat(mask.empty() ? WRITE_ACCESS : READ_ACCESS | WRITE_ACCESS).setTo(value, mask);
    return *this;
}

UMat UMat::clone() const {
    UMat copy;
    copyTo(copy);
    return copy;
}

UMat UMat::diag(const UMat& d) { return header::diagonalMatrix(d); }

UMat UMat::zeros(int rows_, int cols_, int type_) { return UMat(rows_, cols_, type_, Scalar()); }
UMat UMat::zeros(Size size_, int type_) { return zeros(size_.height, size_.width, type_); }
// The assignment returns a reference, so the result is a second header on the same buffer, which
// keeps it alive when the temporary goes.
UMat UMat::zeros(int ndims, const int* sizes, int type_) { return UMat(ndims, sizes, type_) = Scalar(); }
UMat UMat::ones(int rows_, int cols_, int type_) { return UMat(rows_, cols_, type_, Scalar(1)); }
UMat UMat::ones(Size size_, int type_) { return ones(size_.height, size_.width, type_); }
UMat UMat::ones(int ndims, const int* sizes, int type_) { return UMat(ndims, sizes, type_) = Scalar(1); }

// Gives a host header for the buffer and maps it if no other host reference exists. The reference
// is counted under the lock, so that only one thread finds itself first.
Mat UMat::getMat(AccessFlag access) const {
    if (!u) return Mat();
    const UMatDataAutoLock lock(u);  // whoever comes first maps the buffer, the others wait for it
    Mat view;
    const bool first = detail::addRefs(u, detail::HostRef) < detail::HostRef;
    view.u = u;  // from here on `view` gives the reference back if anything fails
    // Later callers share this mapping without mapping again, whatever access they want. The first
    // one therefore asks for both reading and writing.
    if (first) u->managingAllocator->map(u, access | READ_ACCESS | WRITE_ACCESS);
    KX_Check(u->data, "u->data != 0 && \"Error mapping of UMat to host memory.\"");
    view.flags = flags;
    setSize(view, dims, size.p, step.p, false);
    view.datastart = u->data;
    view.data = u->data + offset;
    // The end is that of the whole buffer, not of the view, as is the start above, so that a view
    // can still be located in its parent.
    view.datatail = view.datacap = u->data + u->byteSize;
    if (!isSubmatrix() && isContinuous()) header::leaveParent(view);
    return view;
}

void* UMat::handle(AccessFlag access) const {
    if (!u) return nullptr;
    // The device handle is given out only while `refcount` is 0. A device copy that is behind is
    // brought up to date by unmap first, and write access then marks the host copy as the old one.
    KX_Assert(u->refcount == 0);
    if (u->deviceCopyObsolete()) {
        KX_Assert(!u->deviceCopyObsolete() || u->copyOnMap());
        u->managingAllocator->unmap(u);
    }
    if (access & WRITE_ACCESS) u->stateFlags |= UMatData::HOST_COPY_OBSOLETE;
    return u->handle;
}

UMat Mat::getUMat(AccessFlag access, UMatUsageFlags usage) const {
    if (!data) return UMat();
    if (dims <= 2 && !empty()) {
        Size whole;
        Point ofs;
        locateROI(whole, ofs);
        if (whole != size()) {  // a view takes along all that it may grow into
            Mat parent = *this;
            // A view of 3 rows and 4 columns at x = 2, y = 1 in a 10 by 10 array grows by 1, 6, 2
            // and 4. The call below then finds a parent that is already whole, so it goes one
            // level deep, and the same rectangle is cut from its result.
            parent.adjustROI(ofs.y, whole.height - rows - ofs.y, ofs.x, whole.width - cols - ofs.x);
            return parent.getUMat(access, usage)(Rect(ofs.x, ofs.y, cols, rows));
        }
    }

    access = access | READ_ACCESS | WRITE_ACCESS;
    UMatData* record = header::allocateBuffer(*this, data, allocator, usage, __func__);
    UMat result;
    detail::addRefs(record, detail::DeviceRef);
    result.u = record;  // from here on `result` gives the record back if anything fails
    // Three rows of 4 one-byte elements with a step of 16 give 1 + 2 * 16 + 3 * 1 = 36 bytes, not
    // 48. An array without elements gives 0 and skips the loop, where size - 1 would be negative.
    size_t extent = total() ? elemSize() : 0;
    for (int i = 0; i < dims && extent; i++) extent += (size[i] - 1) * step[i];
    record->byteSize = extent;  // without the padding behind the last row

    bool allocated = false;
    try {
        allocated = UMat::getStdAllocator()->allocate(record, access, usage);
    } catch (const Exception& e) {
        std::fprintf(stderr, "Exception: %s\n", e.what());
    }
    // Both a caught exception and a plain refusal lead to this second attempt. Only if it fails
    // too does the call give up.
    if (!allocated) allocated = getDefaultAllocator()->allocate(record, access, usage);
    KX_Assert(allocated);
    if (u) {
        // The source may itself be a mapped device buffer. The new record works on its memory, so
        // it takes references to the old record and remembers it.
        detail::addRefs(u, detail::HostRef + detail::DeviceRef);
        record->originalUMatData = u;
    }
    result.flags = flags;
    setSize(result, dims, size.p, step.p, false);
    finalizeHdr(result);
    return result;
}

}  // namespace kx
