// UMat: an array whose elements may live on a compute device.
//
// It has the shape, types and views of a Mat, but addresses its elements by a byte offset into the buffer record.
// Without a device the buffers are ordinary host memory, and every operation works on a host view taken with `getMat`.
#pragma once

#include "kestrix2/core/mat.hpp"

namespace kx {

class KX_API UMat {
public:
    UMat() noexcept;
    explicit UMat(UMatUsageFlags usage) noexcept;
    UMat(int rows, int cols, int type, UMatUsageFlags usage = USAGE_DEFAULT);
    UMat(Size size, int type, UMatUsageFlags usage = USAGE_DEFAULT);
    UMat(int ndims, const int* sizes, int type, UMatUsageFlags usage = USAGE_DEFAULT);
    UMat(int rows, int cols, int type, const Scalar& value, UMatUsageFlags usage = USAGE_DEFAULT);

    UMat(const UMat& m);
    UMat(UMat&& m) noexcept;
    ~UMat();
    UMat& operator=(const UMat& m);
    UMat& operator=(UMat&& m) noexcept;
    UMat& operator=(detail::Empty) { return *this = UMat(); }

    // Views.
    UMat(const UMat& m, const Range& rowRange, const Range& colRange = Range::all());
    UMat(const UMat& m, const Rect& roi);
    UMat(const UMat& m, const Range* ranges);
    UMat(const UMat& m, const std::vector<Range>& ranges);
    UMat operator()(const Range& rowRange, const Range& colRange) const { return UMat(*this, rowRange, colRange); }
    UMat operator()(const Rect& roi) const { return UMat(*this, roi); }
    UMat operator()(const Range* ranges) const { return UMat(*this, ranges); }
    UMat operator()(const std::vector<Range>& ranges) const { return UMat(*this, ranges); }
    UMat row(int y) const { return UMat(*this, detail::only(y)); }
    UMat col(int x) const { return UMat(*this, Range::all(), detail::only(x)); }
    UMat rowRange(int start, int end) const { return UMat(*this, Range(start, end)); }
    UMat rowRange(const Range& r) const { return UMat(*this, r); }
    UMat colRange(int start, int end) const { return UMat(*this, Range::all(), Range(start, end)); }
    UMat colRange(const Range& r) const { return UMat(*this, Range::all(), r); }
    UMat diag(int d = 0) const;

    void locateROI(Size& wholeSize, Point& ofs) const;
    UMat& adjustROI(int dtop, int dbottom, int dleft, int dright);
    UMat reshape(int cn, int rows = 0) const;
    UMat reshape(int cn, int newndims, const int* newsz) const;
    int checkVector(int elemChannels, int depth = -1, bool requireContinuous = true) const;

    void create(int rows, int cols, int type, UMatUsageFlags usage = USAGE_DEFAULT);
    void create(Size size, int type, UMatUsageFlags usage = USAGE_DEFAULT);
    void create(int ndims, const int* sizes, int type, UMatUsageFlags usage = USAGE_DEFAULT);
    void create(const std::vector<int>& sizes, int type, UMatUsageFlags usage = USAGE_DEFAULT);
    void release();
    void deallocate();
    void copySize(const UMat& m);
    void updateContinuityFlag();

    // A host view of the elements. It holds the buffer, also past the last device-side header.
    Mat getMat(AccessFlag access) const;
    void* handle(AccessFlag access) const;
    void ndoffset(size_t* ofs) const;

    UMat clone() const;
    void copyTo(OutputArray dst) const;
    void copyTo(OutputArray dst, InputArray mask) const;
    void convertTo(OutputArray dst, int rtype, double alpha = 1, double beta = 0) const;
    UMat& operator=(const Scalar& value);
    UMat& setTo(InputArray value);
    UMat& setTo(InputArray value, InputArray mask);
    UMat t() const;  // transposed
    UMat inv(int method = DECOMP_LU) const;
    UMat mul(InputArray m, double scale = 1) const;  // element by element
    double dot(InputArray m) const;

    static UMat zeros(int rows, int cols, int type);
    static UMat zeros(Size size, int type);
    static UMat zeros(int ndims, const int* sizes, int type);
    static UMat ones(int rows, int cols, int type);  // 1 in the first channel, 0 in the others
    static UMat ones(Size size, int type);
    static UMat ones(int ndims, const int* sizes, int type);
    static UMat eye(int rows, int cols, int type);
    static UMat eye(Size size, int type);
    static UMat diag(const UMat& d);

    int type() const { return flags & KX_MAT_TYPE_MASK; }
    int depth() const { return KX_MAT_DEPTH(flags); }
    int channels() const { return KX_MAT_CN(flags); }
    size_t elemSize() const { return dims > 0 ? step[dims - 1] : 0; }
    size_t elemSize1() const { return size_t(KX_ELEM_SIZE1(flags)); }
    bool isContinuous() const { return flags & Mat::CONTINUITY_BIT; }
    bool isSubmatrix() const { return flags & Mat::SUBMATRIX_BIT; }
    size_t total() const;
    bool empty() const { return !u || dims == 0 || total() == 0; }

    static MatAllocator* getStdAllocator();

    int flags;
    int dims;
    int rows, cols;
    MatAllocator* allocator;
    UMatUsageFlags usageFlags;
    UMatData* u;
    size_t offset;
    MatShape size;
    MatStrides step;

private:
    void drop() noexcept;  // the reference, for headers that end or change
};

// A scoped lock on one or two buffer records, for work that must not interleave with another thread's on the same
// buffer. A thread has one such lock at a time: taking it again for records that the thread already holds does nothing,
// for others it raises an error, as their order could not be kept.
class KX_API UMatDataAutoLock {
public:
    explicit UMatDataAutoLock(UMatData* a, UMatData* b = nullptr);
    ~UMatDataAutoLock();
    UMatDataAutoLock(const UMatDataAutoLock&) = delete;
    UMatDataAutoLock& operator=(const UMatDataAutoLock&) = delete;

private:
    UMatData *first_, *second_;  // what this object locked and will release
};

KX_API void setSize(UMat& m, int dims, const int* sizes, const size_t* steps, bool autoSteps = false);
KX_API void finalizeHdr(UMat& m);
KX_API void swap(UMat& a, UMat& b);

}  // namespace kx
