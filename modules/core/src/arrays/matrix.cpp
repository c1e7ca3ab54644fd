// The dense array: creation, views, growth.
#include <cstring>

#include "core/src/arrays/array_header.hpp"
#include "kestrix2/core/check.hpp"

namespace kx {

// The viewed elements form one gap-free run when every step equals the bytes of what it steps over. Dimensions of
// size 0 or 1 in front don't matter. Runs of more than INT_MAX values are never called continuous, so that loops over
// continuous arrays can count in int.
int updateContinuityFlag(int flags, int dims, const int* size, const size_t* step) {
    int64 values = KX_MAT_CN(flags);
    bool continuous = true;
    if (dims == 2) {  // nearly always: the same without a loop
        values *= size[1];
        if (size[0] > 1) continuous = size[1] * step[1] == step[0] && !__builtin_mul_overflow(values, size[0], &values);
    } else if (dims > 0) {
        int first = 0;
        while (first < dims - 1 && size[first] <= 1) first++;
        values *= size[first];
        for (int j = dims - 1; j > first && continuous; j--)
            continuous = size[j] * step[j] == step[j - 1] && !__builtin_mul_overflow(values, size[j], &values);
    }
    return continuous && values == static_cast<int>(values) ? flags | Mat::CONTINUITY_BIT
                                                            : flags & ~Mat::CONTINUITY_BIT;
}

void setSize(Mat& m, int dims, const int* sizes, const size_t* steps, bool autoSteps) {
    header::setSize(m, dims, sizes, steps, autoSteps);
}

void finalizeHdr(Mat& m) {
    m.updateContinuityFlag();
    const int d = m.dims;
    if (d > 2) m.rows = m.cols = -1;
    if (m.u) m.data = m.datastart = m.u->data;
    if (!m.data || d == 0) {
        m.datatail = m.datacap = nullptr;
        return;
    }
    m.datacap = m.datastart + m.size[0] * m.step[0];
    m.datatail = m.datacap;
    if (m.size[0] > 0) {
        m.datatail = m.data + m.size[d - 1] * m.step[d - 1];
        for (int i = 0; i < d - 1; i++) m.datatail += (m.size[i] - 1) * m.step[i];
    }
}

void Mat::freeShape() noexcept { header::freeShape(*this); }
void Mat::copySize(const Mat& m) { header::copySize(*this, m); }

void Mat::create(int d, const int* sizes, int type_) { header::create(*this, d, sizes, type_, USAGE_DEFAULT); }

void Mat::deallocate() {
    if (!u) return;
    UMatData* const record = std::exchange(u, nullptr);
    const MatAllocator* a = record->managingAllocator ? record->managingAllocator : allocator;
    (a ? a : getDefaultAllocator())->unmap(record);
}

void Mat::giveBack() noexcept {
    try {
        deallocate();
    } catch (...) {  // an allocator that fails to take a buffer back must not end the process
    }
}

Mat::Mat(int rows_, int cols_, int type_, void* data_, size_t step_) : Mat() {
    KX_Check(rows_ >= 0 && cols_ >= 0, "s >= 0");
    KX_Check(data_ || rows_ == 0 || cols_ == 0, "total() == 0 || data != NULL");
    flags = KX_MAT_TYPE(type_) | HEADER_MAGIC;
    dims = 2;
    rows = rows_;
    cols = cols_;
    const size_t esz = KX_ELEM_SIZE(flags), rowBytes = cols * esz;
    KX_Require(step_ % elemSize1() == 0, Error::BadStep, "Step must be a multiple of esz1");
    if (!step_) header::checkSizes(dims, size.p, type_);
    step.inlineSteps[0] = step_ ? step_ : rowBytes;
    step.inlineSteps[1] = esz;
    data = datastart = static_cast<uchar*>(data_);
    datacap = datastart + step.inlineSteps[0] * rows;
    datatail = rows ? datacap - step.inlineSteps[0] + rowBytes : datacap;
    updateContinuityFlag();
}

Mat::Mat(Size size_, int type_, void* data_, size_t step_) : Mat(size_.height, size_.width, type_, data_, step_) {}

Mat::Mat(int ndims, const int* sizes, int type_, void* data_, const size_t* steps) : Mat() {
    flags |= KX_MAT_TYPE(type_);
    data = datastart = static_cast<uchar*>(data_);
    setSize(*this, ndims, sizes, steps, true);
    if (!steps) header::checkSizes(dims, size.p, type_);
    finalizeHdr(*this);
}

Mat::Mat(const std::vector<int>& sizes, int type_, void* data_, const size_t* steps)
    : Mat(static_cast<int>(sizes.size()), sizes.data(), type_, data_, steps) {}

Mat::Mat(const Mat& m, const Range& rowRange, const Range& colRange) : Mat(m) {
    header::viewOfRows(*this, m, rowRange, colRange, __func__);
}

Mat::Mat(const Mat& m, const Rect& roi) : Mat(m) { header::viewOfRect(*this, m, roi, __func__); }

Mat::Mat(const Mat& m, const Range* ranges) : Mat(m) { header::viewOfRanges(*this, m, ranges, __func__); }

Mat::Mat(const Mat& m, const std::vector<Range>& ranges) : Mat(m) {
    KX_Check(static_cast<int>(ranges.size()) == m.dims, "(int)ranges.size() == d");
    header::viewOfRanges(*this, m, ranges.data(), __func__);
}

Mat Mat::diag(int d) const { return header::diag(*this, d); }
void Mat::locateROI(Size& wholeSize, Point& ofs) const { header::locateROI(*this, wholeSize, ofs); }

Mat& Mat::adjustROI(int dtop, int dbottom, int dleft, int dright) {
    header::adjustROI(*this, dtop, dbottom, dleft, dright);
    return *this;
}

Mat Mat::reshape(int cn, int rows_) const {
    if (dims > 2 && rows_ > 0) {
        const size_t width = total() * channels() / (cn > 0 ? cn : channels()) / rows_;
        KX_Require(width <= static_cast<size_t>(INT_MAX), Error::OutOfRange, "Bad new number of rows");
        const int sizes[] = {rows_, static_cast<int>(width)};
        return reshape(cn, 2, sizes);
    }
    return header::reshape(*this, cn, rows_);
}

Mat Mat::reshape(int cn, int newndims, const int* newsz) const { return header::reshape(*this, cn, newndims, newsz); }

Mat Mat::reshape(int cn, const std::vector<int>& newshape) const {
    if (newshape.empty()) {
        KX_Assert(empty());
        return *this;
    }
    return reshape(cn, static_cast<int>(newshape.size()), newshape.data());
}

Mat Mat::diag(const Mat& d) { return header::diagonalMatrix(d); }

int Mat::checkVector(int elemChannels, int depth_, bool requireContinuous) const {
    return data ? header::checkVector(*this, elemChannels, depth_, requireContinuous) : -1;
}

Mat Mat::clone() const {
    Mat copy;
    copyTo(copy);
    return copy;
}

Mat detail::converted(const Mat& m, int type) {
    Mat result;
    m.convertTo(result, type);
    return result;
}

namespace {

// Arrays of one size keep their shape; vectors of one length that lie differently are all turned the same way. The
// texts of errors count the arrays as m1, m2, m3.
Size foldRows(std::initializer_list<Mat*> arrays, int widthScale, const char* signature) {
    constexpr const char* self = "getContinuousSize2D";
    static constexpr const char* dims[] = {"m1.dims", "m2.dims", "m3.dims"};
    static constexpr const char* totals[] = {"m1.total()", "m2.total()", "m3.total()"};
    static constexpr const char* vectors[] = {"is_m1_vector", "is_m2_vector", "is_m3_vector"};
    Mat* const* const m = arrays.begin();
    const Mat& m1 = *m[0];
    bool sameSize = true, oneRow = true;
    for (size_t i = 0; i < arrays.size(); i++) {
        if (m[i]->dims > 2)
            detail::check_failed_auto(m[i]->dims, 2,
                                      {signature, __FILE__, __LINE__, detail::CheckAtMost, "", dims[i], "2"});
        sameSize &= m[i]->size() == m1.size();
        oneRow &= m[i]->isContinuous();
    }
    const size_t total_sz = m1.total();
    oneRow &= total_sz * widthScale < static_cast<size_t>(INT_MAX);
    if (!sameSize) {
        for (size_t i = 0; i < arrays.size(); i++)
            if (m[i]->total() != total_sz)
                detail::check_failed_auto(
                    total_sz, m[i]->total(),
                    {signature, __FILE__, __LINE__, detail::CheckEqual, "", "total_sz", totals[i]});
        for (size_t i = 0; i < arrays.size(); i++) KX_CheckIn(self, m[i]->rows == 1 || m[i]->cols == 1, vectors[i]);
        for (Mat* array : arrays) *array = array->reshape(0, oneRow ? 1 : static_cast<int>(total_sz));
    }
    return oneRow ? Size(static_cast<int>(total_sz) * widthScale, 1) : Size(m1.cols * widthScale, m1.rows);
}

}  // namespace

Size getContinuousSize2D(Mat& m1, int widthScale) {
    return foldRows({&m1}, widthScale, "Size kx::getContinuousSize2D(Mat &, int)");
}
Size getContinuousSize2D(Mat& m1, Mat& m2, int widthScale) {
    return foldRows({&m1, &m2}, widthScale, "Size kx::getContinuousSize2D(Mat &, Mat &, int)");
}
Size getContinuousSize2D(Mat& m1, Mat& m2, Mat& m3, int widthScale) {
    return foldRows({&m1, &m2, &m3}, widthScale, "Size kx::getContinuousSize2D(Mat &, Mat &, Mat &, int)");
}

// Growth. The rows in use end at `datatail`, the room at `datacap`.

namespace {

// Whether so many rows take no more than `bytes`.
bool fits(const Mat& m, size_t rows, ptrdiff_t bytes) {
    size_t needed;
    return !__builtin_mul_overflow(rows, m.step[0], &needed) && needed <= static_cast<size_t>(bytes);
}

// Takes the room for so many rows behind the last one, if there is any. Headers that share the buffer want the same
// room: the first one gets it whose own rows are the last in use. A single holder always does, unless it came by way of
// a `UMat` and looks at the rows of another array.
bool takeRoom(const Mat& m, size_t rows) {
    if (m.isSubmatrix() || !fits(m, rows, m.datacap - m.datatail)) return false;
    if (!m.u) return true;
    uchar *last = m.datatail, *const end = last + rows * m.step[0];
    if (detail::refs(m.u) == detail::HostRef && !m.u->originalUMatData) {
        m.u->usedEnd = end;
        return true;
    }
    return m.data + m.size[0] * m.step[0] == last &&
           __atomic_compare_exchange_n(&m.u->usedEnd, &last, end, false, __ATOMIC_ACQ_REL, __ATOMIC_RELAXED);
}

// At least half as many rows again, so that appending costs a constant time a row.
size_t nextRoom(int rows, size_t added) { return std::max(rows + added, (3 * static_cast<size_t>(rows) + 1) / 2); }

// Moves the array to a buffer with room for `nelems` rows, and about 64 bytes at the least. `added` rows are taken.
// Returns the buffer that is left behind: what is appended may lie in it.
Mat moveToRoom(Mat& m, size_t nelems, size_t added = 0) {
    KX_CheckIn("reserve", nelems <= static_cast<size_t>(INT_MAX), "(int)nelems >= 0");
    const int rows = m.size[0];
    int sizes[KX_MAX_DIM];
    std::copy(m.size.p, m.size.p + m.dims, sizes);
    sizes[0] = std::max(static_cast<int>(nelems), 1);
    header::checkSizes(m.dims, sizes, m.type());
    size_t bytes = m.elemSize();
    for (int i = 0; i < m.dims; i++) bytes *= sizes[i];
    sizes[0] = static_cast<int>(bytes >= 64 ? nelems : bytes ? (63 + bytes) * nelems / bytes : 0);

    Mat grown(m.dims, sizes, m.type());
    if (rows > 0) m.copyTo(grown.rowRange(0, rows));
    grown.size[0] = rows;
    grown.datatail = grown.data + grown.step[0] * rows;
    if (grown.u) grown.u->usedEnd = grown.datatail + grown.step[0] * added;
    return std::exchange(m, std::move(grown));
}

}  // namespace

void Mat::reserve(size_t nelems) {
    KX_Check(nelems <= static_cast<size_t>(INT_MAX), "(int)nelems >= 0");
    if (!isSubmatrix() && fits(*this, nelems, datacap - data)) return;
    if (static_cast<size_t>(size[0]) < nelems) moveToRoom(*this, nelems);
}

void Mat::push_back_(const void* elem) {
    const int r = size[0];
    const auto write = [&] { std::memcpy(data + r * step[0], elem, elemSize()); };
    if (takeRoom(*this, 1)) {
        write();
    } else {
        const Mat before = moveToRoom(*this, nextRoom(r, 1), 1);
        write();
    }
    size[0] = r + 1;
    datatail += step[0];
    if (elemSize() < step[0] || total() > static_cast<size_t>(INT_MAX)) flags &= ~CONTINUITY_BIT;
}

void Mat::push_back(const Mat& elems) {
    const int r = size[0], delta = elems.size[0];
    if (delta == 0) return;
    if (this == &elems) {
        const Mat copy = elems;
        push_back(copy);
        return;
    }
    if (!data) {
        *this = elems.clone();
        return;
    }
    KX_Require(dims == elems.dims && std::equal(size.p + 1, size.p + dims, elems.size.p + 1), Error::UnmatchedSizes,
               "Pushed vector length is not equal to matrix row length");
    KX_Require(type() == elems.type(), Error::UnmatchedFormats, "Pushed vector type is not the same as matrix type");
    if (!takeRoom(*this, delta)) {
        const Mat before = moveToRoom(*this, nextRoom(r, delta));
        return push_back(elems);
    }
    size[0] = r + delta;
    datatail += step[0] * delta;
    updateContinuityFlag();
    if (isContinuous() && elems.isContinuous())
        std::memmove(data + r * step[0], elems.data, elems.total() * elemSize());
    else
        elems.copyTo(rowRange(r, r + delta));
}

void Mat::pop_back(size_t nelems) {
    KX_Check(nelems <= static_cast<size_t>(size[0]), "nelems <= (size_t)size.p[0]");
    if (isSubmatrix()) {
        *this = rowRange(0, size[0] - static_cast<int>(nelems));
    } else {
        size[0] -= static_cast<int>(nelems);
        datatail -= nelems * step[0];
        updateContinuityFlag();
    }
}

void Mat::resize(size_t nelems) {
    KX_Check(nelems <= static_cast<size_t>(INT_MAX), "(int)nelems >= 0");
    const int r = size[0], n = static_cast<int>(nelems);
    if (r == n) return;
    if (n > r && !takeRoom(*this, n - r)) moveToRoom(*this, n, n - r);
    size[0] = n;
    if (!isSubmatrix()) datatail += (n - r) * static_cast<ptrdiff_t>(step[0]);
    updateContinuityFlag();
}

void Mat::resize(size_t nelems, const Scalar& _value) {
    const Scalar value = _value;  // it may lie in the buffer that is left behind
    const int r = size[0];
    alignas(double) uchar element[KX_CN_MAX * sizeof(double)];
    Mat one(1, 1, type(), element);
    if (nelems > static_cast<size_t>(r)) one = value;  // what no element can hold is refused before this array changes
    resize(nelems);
    if (size[0] > r) rowRange(r, size[0]) = value;
}

void Mat::reserveBuffer(size_t nbytes) {
    size_t esz = 1;
    int bufferType = KX_8UC1;
    if (!empty()) {
        if (!isSubmatrix() && data + nbytes <= datatail) return;
        esz = elemSize();
        bufferType = type();
    }
    constexpr size_t limit = INT_MAX;
    const size_t nelems = nbytes / esz + (nbytes % esz != 0);
    KX_Check(nelems <= limit * limit, "nelems <= size_t(INT_MAX)*size_t(INT_MAX)");
    size_t newrows = 1;
    while (nelems > newrows * limit) newrows <<= 10;
    newrows = std::min(newrows, limit);
    create(static_cast<int>(newrows), static_cast<int>((nelems - 1) / newrows + 1), bufferType);
}

void swap(Mat& a, Mat& b) {
    header::swapShape(a, b);
    std::swap(a.flags, b.flags);
    std::swap(a.data, b.data);
    std::swap(a.datastart, b.datastart);
    std::swap(a.datatail, b.datatail);
    std::swap(a.datacap, b.datacap);
    std::swap(a.allocator, b.allocator);
    std::swap(a.u, b.u);
}

}  // namespace kx
