// The device-side array: its header, its views, and the bridges between host and device headers.
#include <cstdio>

#include "core/src/arrays/array_header.hpp"
#include "kestrix2/core/arithm.hpp"
#include "kestrix2/core/linear_algebra.hpp"
#include "kestrix2/core/matrix_operations.hpp"

namespace kx {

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
    getMat(WRITE_ACCESS) = value;
}

UMat::UMat(const UMat& m) : UMat(m.usageFlags) {
    flags = m.flags;
    header::copySize(*this, m);
    allocator = m.allocator;
    offset = m.offset;
    if (m.u) detail::addRefs(m.u, detail::DeviceRef);
    u = m.u;
}

UMat::UMat(UMat&& m) noexcept : UMat() { *this = std::move(m); }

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

UMat::UMat(const UMat& m, const Range& rowRange, const Range& colRange) : UMat(m) {
    header::viewOfRows(*this, m, rowRange, colRange, __func__);
}
UMat::UMat(const UMat& m, const Rect& roi) : UMat(m) { header::viewOfRect(*this, m, roi, __func__); }
UMat::UMat(const UMat& m, const Range* ranges) : UMat(m) { header::viewOfRanges(*this, m, ranges, __func__); }
UMat::UMat(const UMat& m, const std::vector<Range>& ranges) : UMat(m) {
    KX_Check(static_cast<int>(ranges.size()) == m.dims, "(int)ranges.size() == d");
    header::viewOfRanges(*this, m, ranges.data(), __func__);
}

UMat UMat::diag(int d) const { return header::diag(*this, d); }
void UMat::locateROI(Size& wholeSize, Point& ofs) const { header::locateROI(*this, wholeSize, ofs); }
UMat& UMat::adjustROI(int dtop, int dbottom, int dleft, int dright) {
    header::adjustROI(*this, dtop, dbottom, dleft, dright);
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

void UMat::create(int d, const int* _sizes, int type_, UMatUsageFlags usage) {
    usageFlags = usage;
    KX_Assert(0 <= d && d <= KX_MAX_DIM && _sizes);
    type_ = KX_MAT_TYPE(type_);
    if (u && header::matches(*this, d, _sizes, type_)) return;
    header::checkBytes(d, _sizes, type_);

    int copy[KX_MAX_DIM];
    _sizes = header::keptSizes(*this, d, _sizes, copy);
    release();
    if (d == 0) return;
    flags = type_ | Mat::HEADER_MAGIC;
    setSize(*this, d, _sizes, nullptr, true);
    offset = 0;
    if (total() > 0) {
        u = header::allocateBuffer(*this, nullptr, allocator, usageFlags, __func__);
        detail::addRefs(u, detail::DeviceRef);
        KX_Check(step[dims - 1] == static_cast<size_t>(KX_ELEM_SIZE(flags)),
                 "step[dims-1] == (size_t)KX_ELEM_SIZE(flags)");
    }
    finalizeHdr(*this);
}

void UMat::release() {
    for (int i = 0; i < dims; i++) size.p[i] = 0;
    if (u && detail::addRefs(u, -detail::DeviceRef) == detail::DeviceRef) deallocate();
    u = nullptr;
}

void UMat::deallocate() {
    if (UMatData* const record = std::exchange(u, nullptr)) record->managingAllocator->deallocate(record);
}

MatAllocator* UMat::getStdAllocator() { return Mat::getDefaultAllocator(); }

void UMat::ndoffset(size_t* ofs) const {
    size_t left = offset;
    for (int i = 0; i < dims; i++) {
        ofs[i] = step[i] ? left / step[i] : 0;
        left -= ofs[i] * step[i];
    }
}

void UMat::copyTo(OutputArray _dst) const {
    const int dtype = _dst.type();
    if (_dst.fixedType() && dtype != type()) {
        KX_Check(channels() == KX_MAT_CN(dtype), "channels() == KX_MAT_CN(dtype)");
        return convertTo(_dst, dtype);
    }
    if (empty()) return _dst.release();

    const UMat src = *this;  // the destination may be this very header
    _dst.create(dims, size.p, type());
    size_t sizes[KX_MAX_DIM], srcofs[KX_MAX_DIM], dstofs[KX_MAX_DIM];  // in bytes along the last dimension
    const int last = src.dims - 1;
    std::copy(src.size.p, src.size.p + src.dims, sizes);
    sizes[last] *= elemSize();
    src.ndoffset(srcofs);
    srcofs[last] *= elemSize();
    if (_dst.isUMat()) {
        const UMat dst = _dst.getUMat();
        KX_Assert(dst.u);
        if (dst.u->managingAllocator == src.u->managingAllocator) {
            dst.ndoffset(dstofs);
            dstofs[last] *= elemSize();
            return src.u->managingAllocator->copy(src.u, dst.u, src.dims, sizes, srcofs, src.step.p, dstofs, dst.step.p,
                                                  false);
        }
    }
    Mat dst = _dst.getMat();
    if (dst.dims == 2 && dst.rows != src.rows) dst = dst.reshape(0, src.rows);  // a vector shows as a row
    src.u->managingAllocator->download(src.u, dst.data, src.dims, sizes, srcofs, src.step.p, dst.step.p);
}

void UMat::copyTo(OutputArray dst, InputArray mask) const {
    if (mask.empty()) return copyTo(dst);
    getMat(READ_ACCESS).copyTo(dst, mask);
}

void UMat::convertTo(OutputArray dst, int rtype, double alpha, double beta) const {
    getMat(READ_ACCESS).convertTo(dst, rtype, alpha, beta);
}

UMat& UMat::operator=(const Scalar& value) { return setTo(value); }
UMat& UMat::setTo(InputArray value) { return setTo(value, noArray()); }
UMat& UMat::setTo(InputArray value, InputArray mask) {
    getMat(mask.empty() ? WRITE_ACCESS : READ_ACCESS | WRITE_ACCESS).setTo(value, mask);
    return *this;
}

UMat UMat::clone() const {
    UMat copy;
    copyTo(copy);
    return copy;
}

UMat UMat::t() const {
    UMat result;
    transpose(*this, result);
    return result;
}

UMat UMat::inv(int method) const {
    UMat result;
    invert(*this, result, method);
    return result;
}

double UMat::dot(InputArray m) const { return getMat(READ_ACCESS).dot(m); }

UMat UMat::mul(InputArray m, double scale) const {
    UMat result;
    multiply(*this, m, result, scale);
    return result;
}

UMat UMat::diag(const UMat& d) {
    KX_Assert(d.cols == 1 || d.rows == 1);
    const int len = d.rows + d.cols - 1;
    UMat m(len, len, d.type(), Scalar());
    (d.cols == 1 ? d : d.reshape(0, len)).copyTo(m.diag());
    return m;
}

UMat UMat::zeros(int rows_, int cols_, int type_) { return UMat(rows_, cols_, type_, Scalar()); }
UMat UMat::zeros(Size size_, int type_) { return zeros(size_.height, size_.width, type_); }
UMat UMat::zeros(int ndims, const int* sizes, int type_) { return UMat(ndims, sizes, type_) = Scalar(); }
UMat UMat::ones(int rows_, int cols_, int type_) { return UMat(rows_, cols_, type_, Scalar(1)); }
UMat UMat::ones(Size size_, int type_) { return ones(size_.height, size_.width, type_); }
UMat UMat::ones(int ndims, const int* sizes, int type_) { return UMat(ndims, sizes, type_) = Scalar(1); }
UMat UMat::eye(int rows_, int cols_, int type_) {
    UMat m(rows_, cols_, type_);
    setIdentity(m);
    return m;
}
UMat UMat::eye(Size size_, int type_) { return eye(size_.height, size_.width, type_); }

Mat UMat::getMat(AccessFlag access) const {
    if (!u) return Mat();
    const UMatDataAutoLock lock(u);  // whoever comes first maps the buffer, the others wait for it
    Mat view;
    const bool first = detail::addRefs(u, detail::HostRef) < detail::HostRef;
    view.u = u;  // from here on `view` gives the reference back if anything fails
    if (first) u->managingAllocator->map(u, access | READ_ACCESS | WRITE_ACCESS);
    KX_Check(u->data, "u->data != 0 && \"Error mapping of UMat to host memory.\"");
    view.flags = flags;
    setSize(view, dims, size.p, step.p, false);
    view.datastart = u->data;
    view.data = u->data + offset;
    view.datatail = view.datacap = u->data + u->byteSize;
    return view;
}

void* UMat::handle(AccessFlag access) const {
    if (!u) return nullptr;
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
    if (data != datastart) {
        Size whole;
        Point ofs;
        locateROI(whole, ofs);
        KX_Check(ofs != Point(), "data == datastart");
        Mat parent = *this;
        parent.adjustROI(ofs.y, whole.height - rows - ofs.y, ofs.x, whole.width - cols - ofs.x);
        return parent.getUMat(access, usage)(Rect(ofs.x, ofs.y, cols, rows));
    }

    access = access | READ_ACCESS | WRITE_ACCESS;
    UMatData* record = header::allocateBuffer(*this, data, allocator, usage, __func__);
    UMat result;
    detail::addRefs(record, detail::DeviceRef);
    result.u = record;  // from here on `result` gives the record back if anything fails
    size_t extent = total() ? elemSize() : 0;
    for (int i = 0; i < dims && extent; i++) extent += (size[i] - 1) * step[i];
    record->byteSize = extent;  // without the padding behind the last row

    bool allocated = false;
    try {
        allocated = UMat::getStdAllocator()->allocate(record, access, usage);
    } catch (const Exception& e) {
        std::fprintf(stderr, "Exception: %s\n", e.what());
    }
    if (!allocated) allocated = getDefaultAllocator()->allocate(record, access, usage);
    KX_Assert(allocated);
    if (u) {
        detail::addRefs(u, detail::HostRef + detail::DeviceRef);
        record->originalUMatData = u;
    }
    result.flags = flags;
    setSize(result, dims, size.p, step.p, false);
    finalizeHdr(result);
    return result;
}

}  // namespace kx
