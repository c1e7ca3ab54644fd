// Inline members of the arrays: header copies, element access and iteration.
#pragma once

#include <cstring>
#include <utility>

#include "kestrix2/core/mat.hpp"

namespace kx {

// Manages array headers: small objects that describe a pixel buffer and share it by counting
// references. Constructors start from an empty header and let create() do the allocating. Copies
// add a reference, moves hand theirs over, and drop() or release() takes one away; whoever removes
// the last one frees the buffer. Up to two dimensions, sizes and steps live inside the header;
// beyond that they sit in a separate block with its own cleanup. Element access and iterators turn
// indices into byte offsets through those steps, and Mat_ assignment adjusts a source to its fixed
// element type.
static_assert(sizeof(void*) != 8 || sizeof(Mat) == 96, "the layout of a header is part of the binary interface");

// size points at this header's own rows, so size[0] reads rows and size[1] reads cols. The header
// therefore points into itself: a bytewise copy would still read the sizes of the object it came
// from.
inline Mat::Mat() noexcept
    : flags(HEADER_MAGIC),
      dims(0),
      rows(0),
      cols(0),
      data(nullptr),
      datastart(nullptr),
      datatail(nullptr),
      datacap(nullptr),
      allocator(nullptr),
      u(nullptr),
      size(&rows) {}

// Delegating to Mat() first matters when create() throws: the object already counts as
// constructed, so its destructor runs. The other allocating constructors rely on the same.
inline Mat::Mat(int rows_, int cols_, int type_) : Mat() { create(rows_, cols_, type_); }
inline Mat::Mat(Size size_, int type_) : Mat() { create(size_.height, size_.width, type_); }
inline Mat::Mat(int ndims, const int* sizes, int type_) : Mat() { create(ndims, sizes, type_); }
inline Mat::Mat(const std::vector<int>& sizes, int type_) : Mat() { create(sizes, type_); }
inline Mat::Mat(int rows_, int cols_, int type_, const Scalar& value) : Mat(rows_, cols_, type_) { *this = value; }
inline Mat::Mat(Size size_, int type_, const Scalar& value) : Mat(size_, type_) { *this = value; }
inline Mat::Mat(int ndims, const int* sizes, int type_, const Scalar& value) : Mat(ndims, sizes, type_) {
    *this = value;
}
inline Mat::Mat(const std::vector<int>& sizes, int type_, const Scalar& value) : Mat(sizes, type_) { *this = value; }

// Writes inline members and leaves size.p and step.p alone, so it suits a target whose pointers
// already refer to its own members and a source of at most two dimensions.
inline void Mat::shareRows(const Mat& m) {
    dims = m.dims;
    rows = m.rows;
    cols = m.cols;
    step.inlineSteps[0] = m.step.inlineSteps[0];
    step.inlineSteps[1] = m.step.inlineSteps[1];
}

inline Mat::Mat(const Mat& m)
    : flags(m.flags),
      dims(m.dims),
      rows(m.rows),
      cols(m.cols),
      data(m.data),
      datastart(m.datastart),
      datatail(m.datatail),
      datacap(m.datacap),
      allocator(m.allocator),
      u(m.u),
      size(&rows) {
    if (dims <= 2) {
        shareRows(m);
    } else {
        // Starts from a header without dimensions, so that copySize() doesn't take the copied
        // count for a shape this header already holds.
        dims = 0;
        copySize(m);
    }
    // Counted last: if copySize() throws, the destructor of this unfinished object doesn't run,
    // and a reference taken earlier would never be returned.
    if (u) detail::addRefs(u, detail::HostRef);
}

inline Mat::Mat(Mat&& m) noexcept : size(&rows) { take(m); }
template <class T>
Mat::Mat(Mat_<T>&& m) noexcept : Mat(static_cast<Mat&&>(m)) {
    // The move leaves the source with bare HEADER_MAGIC flags. A Mat_ has a fixed element type
    // even when empty, so its type bits are put back.
    m.flags |= DataType<T>::type;
}

// Gives up the reference but leaves u and the data pointers as they were. Callers must overwrite
// them or end the header's life. addRefs() yields the count before the change, so HostRef means
// this was the last reference.
inline void Mat::drop() noexcept {
    if (u && detail::addRefs(u, -detail::HostRef) == detail::HostRef) giveBack();
}

inline Mat::~Mat() {
    drop();
    // step.p leaves the inline steps only when the shape sits in a separate block, which is freed
    // apart from the buffer.
    if (step.p != step.inlineSteps) freeShape();
}

inline Mat& Mat::operator=(const Mat& m) & {
    if (this == &m) return *this;
    // With more than two dimensions on either side, a full copy is built first and then moved in.
    // If building it throws, this array is still unchanged.
    if (dims > 2 || m.dims > 2) return *this = Mat(m);
    // Taken before drop(): when both headers share one buffer, its count goes from 2 to 3 and back
    // to 2.
    if (m.u) detail::addRefs(m.u, detail::HostRef);
    drop();
    flags = m.flags;
    shareRows(m);
    data = m.data;
    datastart = m.datastart;
    datatail = m.datatail;
    datacap = m.datacap;
    allocator = m.allocator;
    u = m.u;
    return *this;
}

inline Mat& Mat::operator=(Mat&& m) & noexcept {
    // Without this test a self-move would drop the buffer and then take over pointers to it.
    if (this == &m) return *this;
    drop();
    if (step.p != step.inlineSteps) freeShape();
    take(m);
    return *this;
}

template <class T>
Mat& Mat::operator=(Mat_<T>&& m) & noexcept {
    if (this == &m) return *this;
    *this = static_cast<Mat&&>(m);
    m.flags |= DataType<T>::type;
    return *this;
}

// The description and the reference change hands; this header holds neither a buffer nor a block of its own.
inline void Mat::take(Mat& m) noexcept {
    flags = m.flags;
    if (m.dims <= 2) {
        shareRows(m);
    } else {  // the block of sizes and steps changes hands
        dims = m.dims;
        // For more than two dimensions rows and cols hold -1, and the sizes have to be read
        // through size.
        rows = cols = -1;
        size.p = m.size.p;
        step.p = m.step.p;
        // The source points at its own members again; otherwise its destructor would free the
        // block that now belongs here.
        m.size.p = &m.rows;
        m.step.p = m.step.inlineSteps;
    }
    data = m.data;
    datastart = m.datastart;
    datatail = m.datatail;
    datacap = m.datacap;
    allocator = m.allocator;
    u = m.u;

    // What remains is an empty header: with u null and inline steps, its destructor has nothing to
    // free, and it can be assigned to again.
    m.flags = HEADER_MAGIC;
    m.dims = m.rows = m.cols = 0;
    m.data = m.datastart = m.datatail = m.datacap = nullptr;
    m.allocator = nullptr;
    m.u = nullptr;
}

// Unlike drop(), this leaves a usable empty array. dims and type stay while every size becomes 0,
// and a second call does nothing more because u is null.
inline void Mat::release() {
    data = datastart = datatail = datacap = nullptr;
    for (int i = 0; i < dims; i++) size.p[i] = 0;
    if (u && detail::addRefs(u, -detail::HostRef) == detail::HostRef) deallocate();
    u = nullptr;
}

inline void Mat::create(int rows_, int cols_, int type_) {
    // A matching array keeps its buffer and contents, so outputs can be reused in loops and a view
    // stays bound to its parent. The values are not cleared.
    if (dims <= 2 && rows == rows_ && cols == cols_ && type() == KX_MAT_TYPE(type_) && data) return;
    const int sizes[] = {rows_, cols_};
    create(2, sizes, type_);
}
inline void Mat::create(Size size_, int type_) { create(size_.height, size_.width, type_); }
inline void Mat::create(const std::vector<int>& sizes, int type_) {
    create(static_cast<int>(sizes.size()), sizes.data(), type_);
}
inline void Mat::updateContinuityFlag() { flags = kx::updateContinuityFlag(flags, dims, size.p, step.p); }

inline size_t Mat::total() const {
    // Also covers a header without dimensions: 0 * 0 gives 0, where the loop below would return
    // its starting value of 1.
    if (dims <= 2) return static_cast<size_t>(rows) * static_cast<size_t>(cols);
    size_t n = 1;
    for (int i = 0; i < dims; i++) n *= static_cast<size_t>(size[i]);
    return n;
}

template <class T>
Mat::Mat(const std::vector<T>& elements, bool copyData) : Mat() {
    // An empty vector gives an array without data that still knows its element type.
    if (elements.empty()) {
        flags |= DataType<T>::type;
        return;
    }
    KX_Assert(elements.size() <= static_cast<size_t>(INT_MAX));
    // The vector becomes one column. Without copyData the array keeps using the vector's memory,
    // so the vector must outlive it and must not reallocate.
    Mat header(static_cast<int>(elements.size()), 1, DataType<T>::type, const_cast<T*>(elements.data()));
    *this = copyData ? header.clone() : std::move(header);
}

template <class T, size_t n>
Mat::Mat(const std::array<T, n>& elements, bool copyData) : Mat() {
    Mat header(static_cast<int>(n), 1, DataType<T>::type, const_cast<T*>(elements.data()));
    *this = copyData ? header.clone() : std::move(header);
}

template <class T, int m, int n>
Mat::Mat(const Matx<T, m, n>& values, bool copyData) : Mat() {
    Mat header(m, n, DataType<T>::type, const_cast<T*>(values.val));
    *this = copyData ? header.clone() : std::move(header);
}

// Compilers would call functions of this size for every element.
[[gnu::always_inline]] inline const uchar* Mat::address(int i0) const {
    // Row 0 is allowed even without data, so code may fetch the first row pointer of an empty
    // array before its loop finds nothing to do.
    KX_DbgAssert(i0 == 0 || (data && 0 <= i0 && i0 < size[0]));
    return data + step.p[0] * size_t(i0);
}
// Steps are in bytes. With 100 columns of three bytes and no padding the steps are 300 and 3, so
// element (2, 5) lies at 2 * 300 + 5 * 3 = 615.
inline const uchar* Mat::address(int i0, int i1) const {
    KX_DbgAssert(dims >= 2 && data && 0 <= i0 && i0 < size[0] && 0 <= i1 && i1 < size[1]);
    return data + step.p[0] * size_t(i0) + step.p[1] * size_t(i1);
}
[[gnu::always_inline]] inline const uchar* Mat::address(int i0, int i1, int i2) const {
    KX_DbgAssert(dims >= 3 && data && 0 <= i0 && i0 < size[0] && 0 <= i1 && i1 < size[1] && 0 <= i2 && i2 < size[2]);
    return data + step.p[0] * size_t(i0) + step.p[1] * size_t(i1) + step.p[2] * size_t(i2);
}
// idx must hold dims entries, one index per dimension.
inline const uchar* Mat::address(const int* idx) const {
    const uchar* p = data;
    for (int i = 0; i < dims; i++) {
        KX_DbgAssert(data && 0 <= idx[i] && idx[i] < size[i]);
        p += step.p[i] * size_t(idx[i]);
    }
    return p;
}

namespace detail {

// The depth of a T's numbers; -1 for what arrays don't know, which may stand for anything.
template <class T, class = void>
constexpr int depthIn = -1;
template <class T>
constexpr int depthIn<T, std::void_t<decltype(DataType<T>::depth)>> = DataType<T>::depth;

// Whether numbers of one depth may be read as those of another. Bytes may stand for anything.
constexpr bool mayBe(int depth, int other) {
    // Only 32F and 64F count as floating here. So 32S may be read as 16U, but not as 32F.
    const auto isFloat = [](int d) { return d == KX_32F || d == KX_64F; };
    return depth == other || depth <= KX_8S || other <= KX_8S || !(isFloat(depth) || isFloat(other));
}

// Compares the type with each that has the size, the likeliest first: loops check every element.
template <int size, int own, int... depth>
constexpr bool isTypeOf(int type, std::integer_sequence<int, depth...>) {
    // Works out how many channels of each depth fill the size and compares the full type. For a
    // float, size 4, it accepts 32F with one channel and 8U with four (4 / 1 - 1 = 3 in the
    // channel bits), but not 32S. Depths that don't divide the size are skipped.
    return ((mayBe(own, depth) && size % KX_ELEM_SIZE1(depth) == 0 &&
             type == depth + (size / KX_ELEM_SIZE1(depth) - 1) * (1 << KX_CN_SHIFT)) ||
            ...);
}

}  // namespace detail

// Whether the elements may be read as T's.
template <class T>
[[gnu::always_inline]] inline bool Mat::isArrayOf() const {
    // Array extents and const are stripped first, so a const float[3] is judged by float. When the
    // depth is unknown, only the element size has to match.
    constexpr int own = detail::depthIn<std::remove_cv_t<std::remove_all_extents_t<T>>>;
    if constexpr (own < 0)
        return int(sizeof(T)) == KX_ELEM_SIZE(type());
    else
        return detail::isTypeOf<int(sizeof(T)), own>(type(), std::integer_sequence<int, own, 0, 1, 2, 3, 4, 5, 6, 7>());
}

// Takes a running index, row after row, over at most two dimensions.
template <class T>
[[gnu::always_inline]] inline const T& Mat::element(int i) const {
    KX_DbgAssert(isArrayOf<T>());
    KX_DbgAssert(dims <= 2 && 0 <= i && size_t(i) < total());
    if (isContinuous() || rows == 1) return reinterpret_cast<const T*>(data)[i];
    // A column with gaps between its rows needs the row step alone, which saves the division
    // below.
    if (cols == 1) return *reinterpret_cast<const T*>(data + step.p[0] * size_t(i));
    // With 4 columns, index 6 becomes row 1, column 2.
    return *reinterpret_cast<const T*>(address(i / cols, i % cols));
}
template <class T>
[[gnu::always_inline]] inline const T& Mat::element(int i0, int i1) const {
    KX_DbgAssert(isArrayOf<T>());
    KX_DbgAssert(dims >= 2 && data && 0 <= i0 && i0 < size[0] && 0 <= i1 && i1 < size[1]);
    // The column is scaled by sizeof(T), not by the stored step, so T must have exactly the size
    // of an element.
    return reinterpret_cast<const T*>(data + step.p[0] * size_t(i0))[i1];
}
template <class T>
[[gnu::always_inline]] inline const T& Mat::element(int i0, int i1, int i2) const {
    KX_DbgAssert(isArrayOf<T>());
    return *reinterpret_cast<const T*>(address(i0, i1, i2));
}
template <class T>
const T& Mat::element(const int* idx) const {
    KX_DbgAssert(data && isArrayOf<T>());
    return *reinterpret_cast<const T*>(address(idx));
}
template <class T>
[[gnu::always_inline]] inline const T& Mat::element(Point p) const {
    return element<T>(p.y, p.x);
}
template <class T, int n>
const T& Mat::element(const Vec<int, n>& idx) const {
    KX_DbgAssert(n == dims);
    return element<T>(idx.val);
}

template <class T, int>
void Mat::push_back(const T& elem) {
    // The temporary header points at the caller's variable; clone() gives the array memory of its
    // own.
    if (!data) {
        *this = Mat(1, 1, DataType<T>::type, const_cast<T*>(&elem)).clone();
        return;
    }
    // Each push adds one row, so a single element fills it only in an array of one column.
    KX_Assert(DataType<T>::type == type() && cols == 1);
    push_back_(&elem);
}

// Loops that ask for `end()` before every element are common: the usual array answers at once.
inline MatConstIterator MatConstIterator::over(const Mat* m, bool atEnd) {
    // Arrays without data, with gaps or with other than two dimensions take the general path.
    if (!m->data || m->dims != 2 || !m->isContinuous()) return overRuns(m, atEnd);
    MatConstIterator it;
    it.m = m;
    it.elemSize = m->step.p[1];
    it.runStart = m->data;
    // The whole array is a single run: 3 x 4 elements of 4 bytes end 48 bytes after the start.
    it.runEnd = m->data + m->total() * it.elemSize;
    it.ptr = atEnd ? it.runEnd : it.runStart;
    return it;
}

// Typed iteration. The iterator is a random-access one over any array, views included.
template <class T>
class MatIterator_ : public MatConstIterator {
public:
    using iterator_category = std::random_access_iterator_tag;
    using value_type = std::remove_const_t<T>;
    using difference_type = ptrdiff_t;
    using pointer = T*;
    using reference = T&;

    MatIterator_() = default;
    explicit MatIterator_(const Mat* array, bool atEnd = false) : MatConstIterator(over(array, atEnd)) {}
    // Lets an iterator over U turn into one over const U, but not the other way round.
    template <class U, class = std::enable_if_t<std::is_same_v<const U, T>>>
    MatIterator_(const MatIterator_<U>& it) : MatConstIterator(it) {}

    T& operator*() const { return *reinterpret_cast<T*>(const_cast<uchar*>(ptr)); }
    T* operator->() const { return &**this; }
    // Goes through operator+ and so through seek(), because the wanted element may lie in another
    // run.
    T& operator[](ptrdiff_t i) const { return *(*this + i); }
    MatIterator_& operator++() {
        MatConstIterator::operator++();
        return *this;
    }
    MatIterator_& operator--() {
        MatConstIterator::operator--();
        return *this;
    }
    MatIterator_ operator++(int) {
        MatIterator_ before = *this;
        ++*this;
        return before;
    }
    MatIterator_ operator--(int) {
        MatIterator_ before = *this;
        --*this;
        return before;
    }
    MatIterator_& operator+=(ptrdiff_t n) {
        seek(n, true);
        return *this;
    }
    MatIterator_& operator-=(ptrdiff_t n) { return *this += detail::minus(n); }
    friend MatIterator_ operator+(MatIterator_ it, ptrdiff_t n) { return it += n; }
    friend MatIterator_ operator+(ptrdiff_t n, MatIterator_ it) { return it += n; }
    friend MatIterator_ operator-(MatIterator_ it, ptrdiff_t n) { return it -= n; }
    // Subtracts logical positions, not addresses, so gaps between rows don't count as elements.
    friend ptrdiff_t operator-(const MatIterator_& a, const MatIterator_& b) { return a.lpos() - b.lpos(); }
    // Compares addresses, which means something only for two iterators over the same array.
    friend bool operator<(const MatIterator_& a, const MatIterator_& b) { return a.ptr < b.ptr; }
    friend bool operator>(const MatIterator_& a, const MatIterator_& b) { return b < a; }
    friend bool operator<=(const MatIterator_& a, const MatIterator_& b) { return !(b < a); }
    friend bool operator>=(const MatIterator_& a, const MatIterator_& b) { return !(a < b); }
};

template <class T>
MatIterator_<T> Mat::begin() {
    // An empty array may have a different type, since no element will be read.
    KX_DbgAssert(empty() || isArrayOf<T>());
    return MatIterator_<T>(this);
}
template <class T>
MatIterator_<T> Mat::end() {
    return MatIterator_<T>(this, true);
}
template <class T>
MatConstIterator_<T> Mat::begin() const {
    KX_DbgAssert(empty() || isArrayOf<T>());
    return MatConstIterator_<T>(this);
}
template <class T>
MatConstIterator_<T> Mat::end() const {
    return MatConstIterator_<T>(this, true);
}

template <class T>
Mat_<T>::Mat_(int rows_, int cols_, const T& value) : Mat_(rows_, cols_) {
    // Filled row by row through row pointers, so the loop doesn't depend on the rows being
    // contiguous.
    for (int y = 0; y < rows; y++) std::fill_n((*this)[y], cols, value);
}

template <class T>
Mat_<T>::Mat_(std::initializer_list<std::initializer_list<T>> values)
    : Mat_(static_cast<int>(values.size()), values.size() ? static_cast<int>(values.begin()->size()) : 0) {
    int y = 0;
    for (const auto& row : values) {
        // The first row set the width. A longer row would write past its place, and a shorter one
        // would leave elements unset.
        KX_Check(static_cast<int>(row.size()) == cols, "every row has the same number of elements");
        std::copy(row.begin(), row.end(), (*this)[y++]);
    }
}

template <class T>
Mat_<T>& Mat_<T>::operator=(const Mat& m) & {
    constexpr int t = DataType<T>::type;
    // A source without dimensions goes to the next branch even if its type matches.
    if (m.type() == t && m.dims > 0) {
        Mat::operator=(m);
    } else if (m.empty()) {  // whatever its type; a table without rows keeps its columns
        release();
        flags = (flags & ~KX_MAT_TYPE_MASK) | t;
        // Columns are regrouped by channels: 0 x 4 with three channels becomes 0 x 12 with one.
        if (m.dims == 2 && m.total() == 0) create(m.rows, m.cols * m.channels() / DataType<T>::channels);
    } else if (m.depth() == DataType<T>::depth) {  // the same numbers, grouped otherwise
        Mat::operator=(m.reshape(DataType<T>::channels, m.dims, nullptr));
    } else {
        // Converting changes the depth and never the channels: 64F with one channel can become a
        // float table, with three it is refused.
        KX_Assert(DataType<T>::channels == m.channels());
        Mat::operator=(detail::converted(m, t));
    }
    return *this;
}

}  // namespace kx
