// Mat: the dense n-dimensional array.
//
// A header is a small value: element type, sizes, byte steps and where the elements lie. Copying one shares the
// elements and costs one atomic add; the buffer goes back to its allocator with its last header. Views (rows, ranges,
// rectangles, diagonals) are headers on the same buffer. A header over memory of the caller's never frees it.
#pragma once

#include <array>
#include <cstddef>
#include <initializer_list>
#include <iterator>
#include <vector>

#include "kestrix2/core/error.hpp"
#include "kestrix2/core/matx.hpp"
#include "kestrix2/core/types.hpp"

// Checks of element access, on like `assert` unless NDEBUG is defined. They are inlined, but no loop over them uses
// vectors: that can cost several times the time. `-DNDEBUG`, or a pointer for each row, leaves them out.
#ifdef NDEBUG
#define KX_DbgAssert(...) ((void)0)
#else
#define KX_DbgAssert(...) KX_Assert(__VA_ARGS__)
#endif

namespace kx {

class Mat;
class UMat;
struct MatExpr;
class MatAllocator;
class _InputArray;
class _OutputArray;
class _InputOutputArray;
using InputArray = const _InputArray&;
using OutputArray = const _OutputArray&;
using InputOutputArray = const _InputOutputArray&;
using InputArrayOfArrays = InputArray;
using OutputArrayOfArrays = OutputArray;
using InputOutputArrayOfArrays = InputOutputArray;

KX_API const _InputOutputArray& noArray();  // stands for an array argument that is left out

enum AccessFlag { READ_ACCESS = 0x1000000, WRITE_ACCESS = 0x2000000, ACCESS_MASK = 0x3000000 };
constexpr AccessFlag operator|(AccessFlag a, AccessFlag b) { return static_cast<AccessFlag>(int(a) | int(b)); }

enum UMatUsageFlags { USAGE_DEFAULT = 0 };

// How a matrix is decomposed to be inverted or to solve a system with it.
enum DecompTypes {
    DECOMP_LU = 0,        // elimination with pivoting
    DECOMP_SVD = 1,       // singular values: any shape, also singular matrices
    DECOMP_EIG = 2,       // eigenvalues: symmetric matrices
    DECOMP_CHOLESKY = 3,  // symmetric positive-definite matrices
    DECOMP_QR = 4,        // reflections: `solve` only
    DECOMP_NORMAL = 16    // flag of `solve`: by the normal equations
};

// The record of one element buffer, shared by the headers that view it.
struct KX_API UMatData {
    enum {
        COPY_ON_MAP = 0x01,
        HOST_COPY_OBSOLETE = 0x02,
        DEVICE_COPY_OBSOLETE = 0x04,
        TEMP_UMAT = 0x08,
        USER_BUFFER = 0x20  // supplied by the caller, never freed here
    };

    explicit UMatData(const MatAllocator* allocator);
    ~UMatData();
    UMatData(const UMatData&) = delete;
    UMatData& operator=(const UMatData&) = delete;

    bool copyOnMap() const { return stateFlags & COPY_ON_MAP; }
    bool hostCopyObsolete() const { return stateFlags & HOST_COPY_OBSOLETE; }
    bool deviceCopyObsolete() const { return stateFlags & DEVICE_COPY_OBSOLETE; }
    bool tempUMat() const { return stateFlags & TEMP_UMAT; }

    void lock();
    void unlock();

    const MatAllocator* creatorAllocator;
    const MatAllocator* managingAllocator;  // gives the record back
    // How many device-side and how many host headers hold the record. The two are neighbours, so that one atomic add
    // changes either and sees both: exactly one holder finds itself the last of all.
    int urefcount = 0;
    int refcount = 0;
    uchar* data = nullptr;
    uchar* origdata = nullptr;
    size_t byteSize = 0;
    int stateFlags = 0;
    void* handle = nullptr;
    void* userPointer = nullptr;
    int allocatorBits = 0;
    int mapcount = 0;
    UMatData* originalUMatData = nullptr;  // the record that this one was derived from and holds
    uchar* usedEnd = nullptr;              // where the rows in use end, if there was ever room behind them
};

namespace detail {

constexpr int64 DeviceRef = 1, HostRef = int64(1) << 32;

typedef int64 __attribute__((may_alias)) RefCounts;

// Adds to the counts of a record and returns them as they were before.
inline int64 addRefs(UMatData* u, int64 refs) {
    return __atomic_fetch_add(reinterpret_cast<RefCounts*>(&u->urefcount), refs, __ATOMIC_ACQ_REL);
}
inline int64 refs(const UMatData* u) {
    return __atomic_load_n(reinterpret_cast<const RefCounts*>(&u->urefcount), __ATOMIC_ACQUIRE);
}

}  // namespace detail

class KX_API BufferPoolController {
public:
    virtual size_t getReservedSize() const = 0;
    virtual size_t getMaxReservedSize() const = 0;
    virtual void setMaxReservedSize(size_t size) = 0;
    virtual void freeAllReservedBuffers() = 0;

protected:
    virtual ~BufferPoolController() = default;
};

// Makes, maps and takes back element buffers. Steps are in bytes; a step array for transfers has dims - 1 entries.
class KX_API MatAllocator {
public:
    MatAllocator() = default;
    virtual ~MatAllocator() = default;

    // A record with both counts 0, over `data` if given, else over a new buffer. Writes the packed steps into `step`.
    virtual UMatData* allocate(int dims, const int* sizes, int type, void* data, size_t* step, AccessFlag access,
                               UMatUsageFlags usage) const = 0;
    virtual bool allocate(UMatData* u, AccessFlag access, UMatUsageFlags usage) const = 0;
    virtual void deallocate(UMatData* u) const = 0;
    virtual void map(UMatData* u, AccessFlag access) const;
    virtual void unmap(UMatData* u) const;  // gives the record back when nobody holds it

    virtual void download(UMatData* u, void* dst, int dims, const size_t* sz, const size_t* srcofs,
                          const size_t* srcstep, const size_t* dststep) const;
    virtual void upload(UMatData* u, const void* src, int dims, const size_t* sz, const size_t* dstofs,
                        const size_t* dststep, const size_t* srcstep) const;
    virtual void copy(UMatData* src, UMatData* dst, int dims, const size_t* sz, const size_t* srcofs,
                      const size_t* srcstep, const size_t* dstofs, const size_t* dststep, bool sync) const;

    virtual BufferPoolController* getBufferPoolController(const char* id = nullptr) const;
};

// The sizes of an array: p[0] to p[dims - 1], and the number of dimensions before them.
struct MatShape {
    explicit MatShape(int* p_) : p(p_) {}
    MatShape(const MatShape&) = delete;
    MatShape& operator=(const MatShape&) = delete;

    int dims() const { return p[-1]; }
    int& operator[](int i) { return p[i]; }
    const int& operator[](int i) const { return p[i]; }
    Size operator()() const { return {p[1], p[0]}; }
    friend bool operator==(const MatShape& a, const MatShape& b) {
        const int d = a.dims();
        if (d != b.dims()) return d <= 2 && b.dims() <= 2 && a() == b();  // no dimensions are as good as 0 x 0
        for (int i = 0; i < d; i++)
            if (a[i] != b[i]) return false;
        return true;
    }
    friend bool operator!=(const MatShape& a, const MatShape& b) { return !(a == b); }

    int* p;
};

// The byte steps of an array; as a number, the step from row to row.
struct MatStrides {
    MatStrides() : p(inlineSteps), inlineSteps{0, 0} {}
    MatStrides(const MatStrides&) = delete;
    MatStrides& operator=(const MatStrides&) = delete;

    size_t& operator[](int i) { return p[i]; }
    const size_t& operator[](int i) const { return p[i]; }
    operator size_t() const { return p[0]; }

    size_t* p;
    size_t inlineSteps[2];
};

template <class T>
class Mat_;
template <class T>
class MatIterator_;
template <class T>
using MatConstIterator_ = MatIterator_<const T>;

namespace detail {
template <class N>
using IfNumber = std::enable_if_t<std::is_arithmetic_v<N>, int>;

// One row or column. That of INT_MAX ends before it starts, and every view refuses it.
constexpr Range only(int i) { return {i, static_cast<int>(static_cast<unsigned>(i) + 1)}; }

enum class Empty {};  // what only empty braces convert to
}  // namespace detail

class KX_API Mat {
public:
    enum { HEADER_MAGIC = 0x42FF0000, CONTINUITY_BIT = 0x4000, SUBMATRIX_BIT = 0x8000 };

    Mat() noexcept;
    // A new array; its elements are not initialised unless a value is given.
    Mat(int rows, int cols, int type);
    Mat(Size size, int type);
    Mat(int ndims, const int* sizes, int type);
    Mat(const std::vector<int>& sizes, int type);
    Mat(int rows, int cols, int type, const Scalar& value);
    Mat(Size size, int type, const Scalar& value);
    Mat(int ndims, const int* sizes, int type, const Scalar& value);
    Mat(const std::vector<int>& sizes, int type, const Scalar& value);
    // A number n is the value Scalar(n), which sets the first channel; Scalar::all(n) sets every one. (Without these, 0
    // would be taken for a null pointer.)
    template <class N, detail::IfNumber<N> = 0>
    Mat(int rows_, int cols_, int type_, N value) : Mat(rows_, cols_, type_, Scalar(value)) {}
    template <class N, detail::IfNumber<N> = 0>
    Mat(Size size_, int type_, N value) : Mat(size_, type_, Scalar(value)) {}
    template <class N, detail::IfNumber<N> = 0>
    Mat(int ndims, const int* sizes, int type_, N value) : Mat(ndims, sizes, type_, Scalar(value)) {}
    template <class N, detail::IfNumber<N> = 0>
    Mat(const std::vector<int>& sizes, int type_, N value) : Mat(sizes, type_, Scalar(value)) {}
    // Two numbers in braces are a Size, width first, as in every other call; more of them are the sizes.
    template <size_t n, class... Value, std::enable_if_t<n == 2, int> = 0>
    Mat(const int (&size_)[n], int type_, const Value&... value) : Mat(Size(size_[0], size_[1]), type_, value...) {}
    template <size_t n, std::enable_if_t<n == 2, int> = 0>
    Mat(const int (&size_)[n], int type_, const Scalar& value) : Mat(Size(size_[0], size_[1]), type_, value) {}

    Mat(const Mat& m);
    Mat(Mat&& m) noexcept;
    template <class T>
    Mat(Mat_<T>&& m) noexcept;  // which keeps its type
    ~Mat();
    Mat& operator=(const Mat& m) &;
    Mat& operator=(Mat&& m) & noexcept;
    template <class T>
    Mat& operator=(Mat_<T>&& m) & noexcept;
    // `a.row(0) = b` makes the view one of `b`, and `a` stays as it is.
    [[deprecated("changes no element: use copyTo")]] Mat& operator=(const Mat& m) && { return *this = m; }
    Mat& operator=(detail::Empty) { return *this = Mat(); }  // `m = {}`

    // A header over the caller's memory. Step 0 means packed rows; `steps` holds ndims - 1 steps, null means packed.
    Mat(int rows, int cols, int type, void* data, size_t step = 0);
    Mat(Size size, int type, void* data, size_t step = 0);
    Mat(int ndims, const int* sizes, int type, void* data, const size_t* steps = nullptr);
    Mat(const std::vector<int>& sizes, int type, void* data, const size_t* steps = nullptr);
    // Over constant data: for reading only, so the array should be constant too.
    template <class T>
    Mat(int rows_, int cols_, int type_, const T* data_, size_t step_ = 0)
        : Mat(rows_, cols_, type_, static_cast<void*>(const_cast<T*>(data_)), step_) {}
    template <class T>
    Mat(Size size_, int type_, const T* data_, size_t step_ = 0)
        : Mat(size_, type_, static_cast<void*>(const_cast<T*>(data_)), step_) {}
    template <class T>
    Mat(int ndims, const int* sizes, int type_, const T* data_, const size_t* steps = nullptr)
        : Mat(ndims, sizes, type_, static_cast<void*>(const_cast<T*>(data_)), steps) {}

    // A column of the given elements: a header over them, or a copy, as always of a temporary.
    template <class T>
    explicit Mat(const std::vector<T>& elements, bool copyData = false);
    template <class T>
    explicit Mat(std::vector<T>&& elements) : Mat(elements, true) {}
    template <class T, size_t n>
    explicit Mat(const std::array<T, n>& elements, bool copyData = false);
    template <class T, size_t n>
    explicit Mat(std::array<T, n>&& elements) : Mat(elements, true) {}
    template <class T, int m, int n>
    explicit Mat(const Matx<T, m, n>& values, bool copyData = true);

    // The value of an expression, computed here. An assignment writes into the buffer if it fits, and so into a view
    // and whatever else shares it: before `x = M * x` keep the old values with `x.clone()`. If it doesn't fit, the
    // header gets a new buffer, and `m.row(0) = ...` changes nothing in m. A value that is an array already, such as a
    // row of a product, is only shared.
    Mat(const MatExpr& e);
    Mat& operator=(const MatExpr& e);

    // Views. Assigning an array to one only turns the view elsewhere: write into it with `copyTo`, or assign a Scalar.
    // A view of no rows or no columns is 0 x 0.
    Mat(const Mat& m, const Range& rowRange, const Range& colRange = Range::all());
    Mat(const Mat& m, const Rect& roi);
    Mat(const Mat& m, const Range* ranges);
    Mat(const Mat& m, const std::vector<Range>& ranges);
    Mat operator()(const Range& rowRange, const Range& colRange) const { return Mat(*this, rowRange, colRange); }
    Mat operator()(const Rect& roi) const { return Mat(*this, roi); }
    Mat operator()(const Range* ranges) const { return Mat(*this, ranges); }
    Mat operator()(const std::vector<Range>& ranges) const { return Mat(*this, ranges); }
    Mat row(int y) const { return Mat(*this, detail::only(y)); }
    Mat col(int x) const { return Mat(*this, Range::all(), detail::only(x)); }
    Mat rowRange(int start, int end) const { return Mat(*this, Range(start, end)); }
    Mat rowRange(const Range& r) const { return Mat(*this, r); }
    Mat colRange(int start, int end) const { return Mat(*this, Range::all(), Range(start, end)); }
    Mat colRange(const Range& r) const { return Mat(*this, Range::all(), r); }
    Mat diag(int d = 0) const;      // the d-th diagonal as a column: d > 0 above the main one, d < 0 below
    static Mat diag(const Mat& d);  // a new square array with the vector `d` on its diagonal

    void locateROI(Size& wholeSize, Point& ofs) const;             // where a view lies in its parent
    Mat& adjustROI(int dtop, int dbottom, int dleft, int dright);  // moves a view's edges outwards, up to the parent's

    // The same elements with `cn` channels and another shape (0: as now). Around a view whose rows get another length,
    // filters no longer see its parent. Arrays of more than 2^31 - 1 values keep their rows:
    // `Mat(rows, cols, type, m.data)` sees them in another shape while `m` lives.
    Mat reshape(int cn, int rows = 0) const;
    Mat reshape(int cn, int newndims, const int* newsz) const;
    Mat reshape(int cn, const std::vector<int>& newshape) const;

    // How many vectors of `elemChannels` numbers the array holds, -1 if it can't be read as such.
    int checkVector(int elemChannels, int depth = -1, bool requireContinuous = true) const;

    // Makes the header describe an array of this shape and type. A buffer that already fits is kept with its contents.
    // If there is no memory for it, the header is left empty.
    void create(int rows, int cols, int type);
    void create(Size size, int type);
    void create(int ndims, const int* sizes, int type);
    void create(const std::vector<int>& sizes, int type);
    template <size_t n, std::enable_if_t<n == 2, int> = 0>
    void create(const int (&size_)[n], int type_) {
        create(Size(size_[0], size_[1]), type_);
    }
    void release();
    void deallocate();
    void copySize(const Mat& m);
    void updateContinuityFlag();

    Mat clone() const;
    void copyTo(OutputArray dst) const;
    // Only where the mask is not 0; the other pixels are written back as they were. Threads that fill one array under
    // masks, by this or by setTo, need a region each.
    void copyTo(OutputArray dst, InputArray mask) const;
    // Every value times `alpha` plus `beta`, rounded and saturated to the depth of `rtype`; -1 keeps the depth.
    void convertTo(OutputArray dst, int rtype, double alpha = 1, double beta = 0) const;
    Mat& operator=(const Scalar& value);
    Mat& setTo(InputArray value);  // a number sets every channel, as does an array of one pixel with its first value
    Mat& setTo(InputArray value, InputArray mask);  // writes as copyTo does under a mask

    // Constant arrays, as expressions: nothing is allocated or filled before they are assigned.
    static MatExpr zeros(int rows, int cols, int type);
    static MatExpr zeros(Size size, int type);
    static MatExpr zeros(int ndims, const int* sizes, int type);
    static MatExpr ones(int rows, int cols, int type);  // 1 in the first channel, 0 in the others
    static MatExpr ones(Size size, int type);
    static MatExpr ones(int ndims, const int* sizes, int type);
    static MatExpr eye(int rows, int cols, int type);  // ones on the main diagonal
    static MatExpr eye(Size size, int type);

    MatExpr t() const;                                  // transposed
    MatExpr inv(int method = DECOMP_LU) const;          // inverted; `a.inv() * b` solves the system instead
    MatExpr mul(InputArray m, double scale = 1) const;  // element by element
    double dot(InputArray m) const;  // the sum of the products of all channel values; of 32F added up as such
    Mat cross(InputArray m) const;   // of vectors of three elements

    // Compound assignment, in place. `*=` with an array or an expression is the matrix product; all others go element
    // by element. A number to add or to combine bits with is a Scalar: it meets the first channel only.
    Mat& operator+=(const Mat& m);
    Mat& operator+=(const Scalar& s);
    Mat& operator+=(const MatExpr& e);
    Mat& operator-=(const Mat& m);
    Mat& operator-=(const Scalar& s);
    Mat& operator-=(const MatExpr& e);
    Mat& operator*=(const Mat& m);
    Mat& operator*=(double x);
    Mat& operator*=(const MatExpr& e);
    Mat& operator/=(const Mat& m);
    Mat& operator/=(double x);
    Mat& operator/=(const MatExpr& e);
    Mat& operator&=(const Mat& m);
    Mat& operator&=(const Scalar& s);
    Mat& operator&=(const MatExpr& e);
    Mat& operator|=(const Mat& m);
    Mat& operator|=(const Scalar& s);
    Mat& operator|=(const MatExpr& e);
    Mat& operator^=(const Mat& m);
    Mat& operator^=(const Scalar& s);
    Mat& operator^=(const MatExpr& e);

    UMat getUMat(AccessFlag access, UMatUsageFlags usage = USAGE_DEFAULT) const;

    // Growth along the first dimension. There is usually room behind the last row, and as long as there is, the rows
    // that were there stay shared with other headers: a state to keep is a `clone()`.
    void reserve(size_t nelems);
    void reserveBuffer(size_t nbytes);
    void resize(size_t nelems);
    void resize(size_t nelems, const Scalar& value);
    void push_back_(const void* elem);
    template <class T, int = DataType<T>::type>
    void push_back(const T& elem);
    void push_back(const Mat& elems);
    void pop_back(size_t nelems = 1);

    int type() const { return flags & KX_MAT_TYPE_MASK; }
    int depth() const { return KX_MAT_DEPTH(flags); }
    int channels() const { return KX_MAT_CN(flags); }
    size_t elemSize() const { return dims > 0 ? step[dims - 1] : 0; }
    size_t elemSize1() const { return size_t(KX_ELEM_SIZE1(flags)); }
    size_t step1(int i = 0) const { return step[i] / elemSize1(); }
    bool isContinuous() const { return flags & CONTINUITY_BIT; }
    bool isSubmatrix() const { return flags & SUBMATRIX_BIT; }
    size_t total() const;
    bool empty() const { return !data || dims == 0 || total() == 0; }

    // Address of a row, of an element.
    uchar* ptr(int i0 = 0) { return const_cast<uchar*>(address(i0)); }
    const uchar* ptr(int i0 = 0) const { return address(i0); }
    uchar* ptr(int i0, int i1) { return const_cast<uchar*>(address(i0, i1)); }
    const uchar* ptr(int i0, int i1) const { return address(i0, i1); }
    uchar* ptr(int i0, int i1, int i2) { return const_cast<uchar*>(address(i0, i1, i2)); }
    const uchar* ptr(int i0, int i1, int i2) const { return address(i0, i1, i2); }
    uchar* ptr(const int* idx) { return const_cast<uchar*>(address(idx)); }
    const uchar* ptr(const int* idx) const { return address(idx); }
    template <class T, class... Index>
    T* ptr(Index... idx) {
        return reinterpret_cast<T*>(ptr(idx...));
    }
    template <class T, class... Index>
    const T* ptr(Index... idx) const {
        return reinterpret_cast<const T*>(ptr(idx...));
    }

    // The element at (row, column), at every index, at a point, or the i-th of a single row or column.
    template <class T, class... Index>
    [[gnu::always_inline]] T& at(Index... idx) {
        return const_cast<T&>(element<T>(idx...));
    }
    template <class T, class... Index>
    [[gnu::always_inline]] const T& at(Index... idx) const {
        return element<T>(idx...);
    }

    template <class T>
    MatIterator_<T> begin();
    template <class T>
    MatIterator_<T> end();
    template <class T>
    MatConstIterator_<T> begin() const;
    template <class T>
    MatConstIterator_<T> end() const;

    static MatAllocator* getStdAllocator();
    static MatAllocator* getDefaultAllocator();
    static void setDefaultAllocator(MatAllocator* allocator);

    int flags;  // type code, continuity, sub-matrix bit, magic
    int dims;
    int rows, cols;  // -1 when there are more than two dimensions
    uchar* data;
    uchar* datastart;
    uchar* datatail;  // end of the used extent of the array that this header was cut from
    uchar* datacap;   // end of the room along the first dimension
    MatAllocator* allocator;
    UMatData* u;
    MatShape size;
    MatStrides step;

private:
    template <class T>
    bool isArrayOf() const;
    const uchar* address(int i0) const;
    const uchar* address(int i0, int i1) const;
    const uchar* address(int i0, int i1, int i2) const;
    const uchar* address(const int* idx) const;
    template <class T>
    const T& element(int i) const;
    template <class T>
    const T& element(int i0, int i1) const;
    template <class T>
    const T& element(int i0, int i1, int i2) const;
    template <class T>
    const T& element(const int* idx) const;
    template <class T>
    const T& element(Point p) const;
    template <class T, int n>
    const T& element(const Vec<int, n>& idx) const;
    void take(Mat& m) noexcept;
    void shareRows(const Mat& m);  // copies a description of at most two dimensions
    void drop() noexcept;          // the reference, for headers that end or change
    void giveBack() noexcept;
    void freeShape() noexcept;
};

namespace detail {
KX_API Mat converted(const Mat& m, int type);
}

KX_API void setSize(Mat& m, int dims, const int* sizes, const size_t* steps, bool autoSteps = false);
KX_API int updateContinuityFlag(int flags, int dims, const int* size, const size_t* step);
KX_API void finalizeHdr(Mat& m);
KX_API void swap(Mat& a, Mat& b);

// The loop size of an element-wise pass over arrays of at most two dimensions: one long row when all are continuous.
KX_API Size getContinuousSize2D(Mat& m1, int widthScale = 1);
KX_API Size getContinuousSize2D(Mat& m1, Mat& m2, int widthScale = 1);
KX_API Size getContinuousSize2D(Mat& m1, Mat& m2, Mat& m3, int widthScale = 1);

// Walks the elements of one array in row-major order. It refers to the header, which must outlive it.
class KX_API MatConstIterator {
public:
    MatConstIterator() = default;
    explicit MatConstIterator(const Mat* array) : MatConstIterator(over(array, false)) {}

    Point pos() const;
    void pos(int* idx) const;
    ptrdiff_t lpos() const;
    void seek(ptrdiff_t ofs, bool relative = false);
    void seek(const int* idx, bool relative = false);

    const uchar* operator*() const { return ptr; }
    MatConstIterator& operator++() {
        if (__builtin_expect((ptr += elemSize) >= runEnd, 0) && !enterNextRow()) *this = inNextRun(*this, 1);
        return *this;
    }
    MatConstIterator& operator--() {
        if ((ptr -= elemSize) < runStart) *this = inNextRun(*this, -1);
        return *this;
    }
    friend bool operator==(const MatConstIterator& a, const MatConstIterator& b) { return a.ptr == b.ptr; }
    friend bool operator!=(const MatConstIterator& a, const MatConstIterator& b) { return a.ptr != b.ptr; }

    const Mat* m = nullptr;
    size_t elemSize = 0;
    const uchar* ptr = nullptr;
    const uchar* runStart = nullptr;  // the gap-free run around the current element
    const uchar* runEnd = nullptr;

protected:
    // These go by value, so that a loop keeps its iterator in registers.
    static MatConstIterator over(const Mat* m, bool atEnd);
    static MatConstIterator overRuns(const Mat* m, bool atEnd) noexcept;
    static MatConstIterator inNextRun(MatConstIterator it, int direction) noexcept;

private:
    // From the end of a row to the next one of a view in two dimensions; false if there is none.
    bool enterNextRow() {
        if (!m || m->dims != 2) return false;
        const size_t step = m->step.p[0];
        if (size_t(runEnd - m->data) + step > size_t(m->rows) * step) return false;
        ptr = runStart += step;
        runEnd += step;
        return true;
    }
};

// Walks several arrays of one shape together, plane by plane: each plane is the longest run that all of them store
// without gaps. Call `++` between the planes.
class KX_API NAryMatIterator {
public:
    NAryMatIterator() = default;
    NAryMatIterator(const Mat** arrays, Mat* planes, int narrays = -1);
    NAryMatIterator(const Mat** arrays, uchar** ptrs, int narrays = -1);
    void init(const Mat** arrays, Mat* planes, uchar** ptrs, int narrays = -1);

    NAryMatIterator& operator++();
    NAryMatIterator operator++(int);

    const Mat** arrays = nullptr;
    Mat* planes = nullptr;
    uchar** ptrs = nullptr;
    int narrays = 0;
    size_t planeCount = 0;
    size_t planeSize = 0;  // elements
    int outerDims = 0;
    size_t planeIndex = 0;
};

// A Mat whose element type is known to the compiler. An array of another number of channels is taken apart:
// `Mat_<uchar> gray = color` is three times as wide.
template <class T>
class Mat_ : public Mat {
public:
    using Mat::begin, Mat::end, Mat::operator();

    using value_type = T;
    using iterator = MatIterator_<T>;
    using const_iterator = MatConstIterator_<T>;

    Mat_() noexcept { flags |= DataType<T>::type; }
    Mat_(int rows_, int cols_) : Mat(rows_, cols_, DataType<T>::type) {}
    Mat_(int rows, int cols, const T& value);
    explicit Mat_(Size size_) : Mat(size_, DataType<T>::type) {}
    Mat_(Size size_, const T& value) : Mat_(size_.height, size_.width, value) {}
    template <class U, class = std::enable_if_t<std::is_same_v<const T, const U>>>  // a pointer, not the number 0
    Mat_(int rows_, int cols_, U* data_, size_t step_ = 0) : Mat(rows_, cols_, DataType<T>::type, data_, step_) {}
    Mat_(std::initializer_list<std::initializer_list<T>> values);  // row by row, a single one as {{1, 2, 3}}
    Mat_(const Mat& m) : Mat_() { *this = m; }
    Mat_(Mat&& m) : Mat_() { *this = std::move(m); }
    Mat_(const MatExpr& e) : Mat_() { *this = e; }
    explicit Mat_(const std::vector<T>& elements, bool copyData = false) : Mat(elements, copyData) {}
    explicit Mat_(std::vector<T>&& elements) : Mat(elements, true) {}
    Mat_(const Mat_& m, const Range& rowRange, const Range& colRange = Range::all()) : Mat(m, rowRange, colRange) {}
    Mat_(const Mat_& m, const Rect& roi) : Mat(m, roi) {}
    Mat_(const Mat_&) = default;
    Mat_(Mat_&& m) noexcept : Mat(std::move(m)) {}
    Mat_& operator=(const Mat_&) & = default;
    Mat_& operator=(Mat_&& m) & noexcept {
        Mat::operator=(std::move(m));
        return *this;
    }
    Mat_& operator=(detail::Empty) { return *this = Mat_(); }
    Mat_& operator=(const Mat& m) &;  // shares an array of the same type, converts one of another depth
    [[deprecated("changes no element: use copyTo")]] Mat_& operator=(const Mat& m) && { return *this = m; }
    // One array scaled and shifted is computed in this type, as in `Mat_<float>(bytes / 3)`; all else in its own, so
    // that a sum of two arrays of bytes ends at 255.
    Mat_& operator=(const MatExpr& e);
    Mat_& operator=(const Scalar& value) {
        Mat::operator=(value);
        return *this;
    }

    void create(int rows_, int cols_) { Mat::create(rows_, cols_, DataType<T>::type); }
    void create(Size size_) { Mat::create(size_, DataType<T>::type); }
    void push_back(const T& elem) { Mat::push_back(elem); }
    void push_back(const Mat& elems) { Mat::push_back(Mat_(elems)); }
    static MatExpr zeros(int rows, int cols);
    static MatExpr zeros(Size size);
    static MatExpr ones(int rows, int cols);
    static MatExpr ones(Size size);
    static MatExpr eye(int rows, int cols);
    static MatExpr eye(Size size);

    Mat_ clone() const { return Mat_(Mat::clone()); }
    Mat_ row(int y) const { return Mat_(*this, detail::only(y)); }
    Mat_ col(int x) const { return Mat_(*this, Range::all(), detail::only(x)); }

    T* operator[](int y) { return ptr<T>(y); }
    const T* operator[](int y) const { return ptr<T>(y); }
    template <class... Index, class = std::enable_if_t<(std::is_integral_v<Index> && ...)>>
    [[gnu::always_inline]] T& operator()(Index... idx) {
        return at<T>(idx...);
    }
    template <class... Index, class = std::enable_if_t<(std::is_integral_v<Index> && ...)>>
    [[gnu::always_inline]] const T& operator()(Index... idx) const {
        return at<T>(idx...);
    }
    T& operator()(Point p) { return at<T>(p); }
    const T& operator()(Point p) const { return at<T>(p); }
    Mat_ operator()(const Rect& roi) const { return Mat_(*this, roi); }
    Mat_ operator()(const Range& rowRange, const Range& colRange) const { return Mat_(*this, rowRange, colRange); }

    iterator begin() { return Mat::begin<T>(); }
    iterator end() { return Mat::end<T>(); }
    const_iterator begin() const { return Mat::begin<T>(); }
    const_iterator end() const { return Mat::end<T>(); }
};

}  // namespace kx

#include "kestrix2/core/mat.inl.hpp"

#include "kestrix2/core/expr.hpp"
