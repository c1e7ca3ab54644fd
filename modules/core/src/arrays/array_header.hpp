// What the headers of host and device-side arrays have in common: shape storage and the arithmetic of views.
//
// Both describe `size` elements at `step` bytes apart; they differ in how they say where the first one lies. The
// functions below are named after the members that call them, since an error names its function.
#pragma once

#include <algorithm>
#include <climits>
#include <cstdint>
#include <type_traits>
#include <utility>

#include "kestrix2/core/memory.hpp"
#include "kestrix2/core/proxies.hpp"

namespace kx::header {

// A shape may come without a buffer: when it holds no elements, or after `copySize`.
inline bool hasData(const Mat& m) { return m.data; }
inline bool hasData(const UMat& m) { return m.u; }

inline void advance(Mat& m, ptrdiff_t bytes) {
    if (m.data) m.data += bytes;
}
inline void advance(UMat& m, ptrdiff_t bytes) { m.offset += bytes; }

// For views whose rows got another length: what lies around them in their parent is not their surroundings. A picture
// that is a row of a table must not be smoothed into its neighbours.
inline void leaveParent(Mat& view) {
    view.datastart = view.data;
    view.datatail = view.data + view.total() * view.elemSize();
}
inline void leaveParent(UMat& view) { view.flags &= ~Mat::SUBMATRIX_BIT; }  // as if it were all that the buffer holds

// Where a device-side array starts in its buffer, as allocators take it: in steps, along the last dimension in bytes.
inline void offsets(const UMat& m, size_t* ofs) {
    size_t left = m.offset;
    for (int i = 0; i < m.dims - 1; i++) {
        ofs[i] = m.step[i] ? left / m.step[i] : 0;
        left -= ofs[i] * m.step[i];
    }
    ofs[m.dims - 1] = left;
}

template <class Header>
void updateContinuityFlag(Header& m) {
    m.flags = kx::updateContinuityFlag(m.flags, m.dims, m.size.p, m.step.p);
}

template <class Header>
void setChannels(Header& m, int cn) {
    m.flags = (m.flags & ~KX_MAT_CN_MASK) | ((cn - 1) << KX_CN_SHIFT);
}

// Shapes of up to two dimensions live inside the header, larger ones in one block: the steps, the number of
// dimensions, the sizes.
template <class Header>
void freeShape(Header& m) {
    if (m.step.p != m.step.inlineSteps) {
        fastFree(m.step.p);
        m.step.p = m.step.inlineSteps;
        m.size.p = &m.rows;
    }
}

template <class Header>
void setSize(Header& m, int _dims, const int* sizes, const size_t* steps, bool autoSteps) {
    KX_Assert(0 <= _dims && _dims <= KX_MAX_DIM);
    if (m.dims != _dims) {
        size_t* block = nullptr;
        if (_dims > 2) block = static_cast<size_t*>(fastMalloc(_dims * sizeof(size_t) + (_dims + 1) * sizeof(int)));
        freeShape(m);
        if (block) {
            m.step.p = block;
            m.size.p = reinterpret_cast<int*>(block + _dims) + 1;
            m.size.p[-1] = _dims;
            m.rows = m.cols = -1;
        }
    }
    m.dims = _dims;
    if (_dims == 0) m.rows = m.cols = 0;
    if (!sizes || _dims == 0) return;

    const size_t esz = KX_ELEM_SIZE(m.flags), esz1 = KX_ELEM_SIZE1(m.flags);
    size_t packed = esz;
    for (int i = _dims - 1; i >= 0; i--) {
        const int s = sizes[i];
        KX_Assert(s >= 0);
        m.size.p[i] = s;
        if (steps) {
            if (i < _dims - 1) KX_Require(steps[i] % esz1 == 0, Error::BadStep, "Step must be a multiple of esz1");
            m.step.p[i] = i < _dims - 1 ? steps[i] : esz;
        } else if (autoSteps) {
            m.step.p[i] = packed;
            packed *= s;
        }
    }
    if (_dims == 1) {  // held as a column
        m.dims = 2;
        m.cols = 1;
        m.step.p[1] = esz;
    }
}

template <class Header>
void copySize(Header& m, const Header& from) {
    setSize(m, from.dims, nullptr, nullptr, false);
    for (int i = 0; i < from.dims; i++) {
        m.size.p[i] = from.size.p[i];
        m.step.p[i] = from.step.p[i];
    }
}

// Exchanges the shapes; a header that held its shape inside must not point into the other one afterwards.
template <class Header>
void swapShape(Header& a, Header& b) {
    std::swap(a.dims, b.dims);
    std::swap(a.rows, b.rows);
    std::swap(a.cols, b.cols);
    std::swap(a.size.p, b.size.p);
    std::swap(a.step.p, b.step.p);
    std::swap(a.step.inlineSteps, b.step.inlineSteps);
    if (a.step.p == b.step.inlineSteps) {
        a.step.p = a.step.inlineSteps;
        a.size.p = &a.rows;
    }
    if (b.step.p == a.step.inlineSteps) {
        b.step.p = b.step.inlineSteps;
        b.size.p = &b.rows;
    }
}

// Whether a header of this shape and type already answers a `create`; a request of one dimension matches a column.
template <class Header>
bool matches(const Header& m, int d, const int* sizes, int type) {
    if (m.type() != type || (d != m.dims && !(d == 1 && m.dims <= 2))) return false;
    for (int i = 0; i < d; i++)
        if (m.size.p[i] != sizes[i]) return false;
    return d > 1 || m.size.p[1] == 1;
}

// Refuses negative sizes. An array whose bytes don't fit the address space gets the answer of a request for all of it.
inline void checkSizes(int d, const int* sizes, int type) {
    size_t bytes = KX_ELEM_SIZE(type);
    bool fits = true, empty = false;
    for (int i = 0; i < d; i++) {
        KX_CheckIn("setSize", sizes[i] >= 0, "s >= 0");
        fits &= !__builtin_mul_overflow(bytes, static_cast<size_t>(sizes[i]), &bytes);
        empty |= sizes[i] == 0;
    }
    if (!empty && (!fits || bytes > PTRDIFF_MAX)) fastMalloc(fits ? bytes : SIZE_MAX);
}

// The record of a new buffer, or of one over `data`: from `preferred`, or from the default allocator if that one fails.
template <class Header>
UMatData* allocateBuffer(const Header& m, void* data, const MatAllocator* preferred, UMatUsageFlags usage,
                         const char* self) {
    constexpr AccessFlag access = READ_ACCESS | WRITE_ACCESS;
    const MatAllocator* const fallback = Mat::getDefaultAllocator();
    const auto from = [&](const MatAllocator* a) {
        UMatData* u = a->allocate(m.dims, m.size.p, m.type(), data, m.step.p, access, usage);
        KX_AssertIn(self, u != 0);
        return u;
    };
    if (!preferred || preferred == fallback) return from(fallback);
    try {
        return from(preferred);
    } catch (...) {
        return from(fallback);
    }
}

// What can't be made is refused before the header changes; if there is no memory for it, the header is left empty.
template <class Header>
void create(Header& m, int d, const int* _sizes, int type, UMatUsageFlags usage) {
    constexpr bool onDevice = std::is_same_v<Header, UMat>;
    KX_Assert(0 <= d && d <= KX_MAX_DIM && _sizes);
    type = KX_MAT_TYPE(type);
    if (hasData(m) && matches(m, d, _sizes, type)) return;
    checkSizes(d, _sizes, type);

    int sizes[KX_MAX_DIM];
    std::copy(_sizes, _sizes + d, sizes);  // they may be the header's own, which are cleared now
    m.release();
    if (d == 0) return;
    m.flags = type | Mat::HEADER_MAGIC;
    setSize(m, d, sizes, nullptr, true);
    if constexpr (onDevice) m.offset = 0;
    if (m.total() > 0) {
        try {
            m.u = allocateBuffer(m, nullptr, m.allocator, usage, __func__);
            detail::addRefs(m.u, onDevice ? detail::DeviceRef : detail::HostRef);
            KX_Check(m.step[m.dims - 1] == static_cast<size_t>(KX_ELEM_SIZE(m.flags)),
                     "step[dims-1] == (size_t)KX_ELEM_SIZE(flags)");
        } catch (...) {
            m.release();
            throw;
        }
    }
    finalizeHdr(m);
}

// Cuts one dimension of a view to `r`.
template <class Header>
inline void cut(Header& view, int dim, const Range& r) {
    if (r == Range::all() || r == Range(0, view.size.p[dim])) return;
    view.size.p[dim] = r.end - r.start;
    advance(view, static_cast<ptrdiff_t>(r.start * view.step.p[dim]));
    view.flags |= Mat::SUBMATRIX_BIT;
}

template <class Header>
void dropIfEmpty(Header& view) {
    if (view.rows <= 0 || view.cols <= 0) {
        view.release();
        view.rows = view.cols = 0;
    }
}

// The constructors of views, for a `view` that is still a copy of `m`; `self` is their name.
template <class Header>
void viewOfRanges(Header& view, const Header& m, const Range* ranges, const char* self) {
    KX_AssertIn(self, ranges);
    for (int i = 0; i < m.dims; i++) {
        const Range& r = ranges[i];
        KX_AssertIn(self, r == Range::all() || (0 <= r.start && r.start < r.end && r.end <= m.size[i]));
    }
    for (int i = 0; i < m.dims; i++) cut(view, i, ranges[i]);
    updateContinuityFlag(view);
}

template <class Header>
void viewOfRows(Header& view, const Header& m, const Range& _rowRange, const Range& _colRange, const char* self) {
    KX_AssertIn(self, m.dims >= 2);
    if (m.dims > 2) {
        Range ranges[KX_MAX_DIM] = {_rowRange, _colRange};
        std::fill(ranges + 2, ranges + m.dims, Range::all());
        viewOfRanges(view, m, ranges, self);
        return;
    }
    KX_CheckIn(self,
               _rowRange == Range::all() ||
                   (0 <= _rowRange.start && _rowRange.start <= _rowRange.end && _rowRange.end <= m.rows),
               "0 <= _rowRange.start && _rowRange.start <= _rowRange.end && _rowRange.end <= m.rows");
    KX_CheckIn(self,
               _colRange == Range::all() ||
                   (0 <= _colRange.start && _colRange.start <= _colRange.end && _colRange.end <= m.cols),
               "0 <= _colRange.start && _colRange.start <= _colRange.end && _colRange.end <= m.cols");
    cut(view, 0, _rowRange);
    cut(view, 1, _colRange);
    updateContinuityFlag(view);
    dropIfEmpty(view);
}

template <class Header>
void viewOfRect(Header& view, const Header& m, const Rect& roi, const char* self) {
    KX_AssertIn(self, m.dims <= 2);
    KX_CheckIn(self,
               0 <= roi.x && 0 <= roi.width && int64(roi.x) + roi.width <= m.cols && 0 <= roi.y && 0 <= roi.height &&
                   int64(roi.y) + roi.height <= m.rows,
               "0 <= roi.x && 0 <= roi.width && roi.x + roi.width <= m.cols && 0 <= roi.y && 0 <= roi.height && "
               "roi.y + roi.height <= m.rows");
    cut(view, 0, Range(roi.y, roi.y + roi.height));
    cut(view, 1, Range(roi.x, roi.x + roi.width));
    updateContinuityFlag(view);
    dropIfEmpty(view);
}

template <class Header>
Header diag(const Header& m, int d) {
    KX_Check(m.dims <= 2, "dims <= 2");
    KX_Check(d == 0 || (-m.rows < d && d < m.cols), "-rows < d && d < cols");
    Header view = m;
    const size_t esz = m.elemSize();
    const int len = d >= 0 ? std::min(m.cols - d, m.rows) : std::min(m.rows + d, m.cols);
    advance(view, static_cast<ptrdiff_t>(d >= 0 ? d * esz : -d * m.step.p[0]));
    view.rows = len;
    view.cols = 1;
    if (len > 1) view.step.p[0] += esz;  // one down and one to the right
    updateContinuityFlag(view);
    if (m.rows != 1 || m.cols != 1) view.flags |= Mat::SUBMATRIX_BIT;
    dropIfEmpty(view);
    return view;
}

template <class Header>
Header diagonalMatrix(const Header& d) {
    KX_AssertIn("diag", d.cols == 1 || d.rows == 1);
    const int len = d.rows + d.cols - 1;
    Header m(len, len, d.type(), Scalar());
    if (len > 0) (d.cols == 1 ? d : d.reshape(0, len)).copyTo(m.diag());
    return m;
}

// Where the view starts, and where the used part of its parent ends, in bytes from the start of the buffer.
struct Extent {
    size_t start, end;
};
inline Extent extent(const Mat& m) {
    return {static_cast<size_t>(m.data - m.datastart), static_cast<size_t>(m.datatail - m.datastart)};
}
inline Extent extent(const UMat& m) {
    if (!m.isSubmatrix() && m.isContinuous()) return {0, m.total() * m.elemSize()};
    return m.u ? Extent{m.offset, m.u->byteSize} : Extent{};
}

// The whole is made of the rows around the view that the buffer holds and that don't overlap each other. It is the
// array that the view was cut from; after a reshaping or along a diagonal, whose rows lie otherwise, it may start later
// than the buffer does.
template <class Header>
void locateROI(const Header& m, Size& wholeSize, Point& ofs) {
    KX_Check(0 < m.dims && m.dims <= 2 && m.step[0] > 0, "dims <= 2 && step[0] > 0");
    const size_t esz = m.elemSize(), step = m.step[0], width = m.cols * esz;
    const Extent bytes = extent(m);
    ofs.y = static_cast<int>(std::min<size_t>(bytes.start / step, INT_MAX - m.rows));
    ofs.x = static_cast<int>(std::min(bytes.start % step, step - std::min(step, width)) / esz);
    wholeSize = Size(ofs.x + m.cols, ofs.y + m.rows);
    if (m.empty()) return;

    const size_t left = ofs.x * esz, right = left + width;  // of the view's columns
    const size_t origin = bytes.start - ofs.y * step - left, used = bytes.end - origin;
    const size_t below = (used - right) / step;
    wholeSize.height = static_cast<int>(std::min<size_t>(below + 1, INT_MAX));
    wholeSize.width = static_cast<int>(std::min(used - below * step, std::max(step, right)) / esz);
}

template <class Header>
void adjustROI(Header& m, int dtop, int dbottom, int dleft, int dright) {
    KX_Check(0 < m.dims && m.dims <= 2 && m.step[0] > 0, "dims <= 2 && step[0] > 0");
    Size whole;
    Point ofs;
    locateROI(m, whole, ofs);
    const auto clip = [](int64 v, int limit) { return static_cast<int>(std::clamp<int64>(v, 0, limit)); };
    int row1 = clip(int64(ofs.y) - dtop, whole.height), row2 = clip(int64(ofs.y) + m.rows + dbottom, whole.height);
    int col1 = clip(int64(ofs.x) - dleft, whole.width), col2 = clip(int64(ofs.x) + m.cols + dright, whole.width);
    if (row1 > row2) std::swap(row1, row2);
    if (col1 > col2) std::swap(col1, col2);
    advance(m,
            (row1 - ofs.y) * static_cast<ptrdiff_t>(m.step[0]) + (col1 - ofs.x) * static_cast<ptrdiff_t>(m.elemSize()));
    m.rows = row2 - row1;
    m.cols = col2 - col1;
    updateContinuityFlag(m);
}

template <class Header>
Header reshape(const Header& m, int cn, int rows) {
    KX_Check(0 <= cn && cn <= KX_CN_MAX, "_cn <= KX_CN_MAX");
    const int oldCn = m.channels();
    Header view = m;
    if (m.dims > 2 && rows == 0 && cn != 0) {
        const int last = m.dims - 1;
        const int64 width = int64(m.size[last]) * oldCn;
        if (width % cn == 0) {
            KX_Require(width / cn <= INT_MAX, Error::OutOfRange, "Bad new number of rows");
            setChannels(view, cn);
            view.step.p[last] = KX_ELEM_SIZE(view.flags);
            view.size.p[last] = static_cast<int>(width / cn);
            return view;
        }
    }
    KX_Check(m.dims <= 2, "dims <= 2");

    if (cn == 0) cn = oldCn;
    int64 totalWidth = int64(m.cols) * oldCn, newRows = rows;
    if (rows == 0 && (cn > totalWidth || totalWidth % cn != 0)) newRows = m.rows * totalWidth / cn;
    if (newRows != 0 && newRows != m.rows) {
        const int64 totalSize = totalWidth * m.rows;
        KX_Require(m.isContinuous(), Error::BadStep,
                   "The matrix is not continuous, thus its number of rows can not be changed");
        KX_Require(0 <= newRows && newRows <= totalSize && newRows <= INT_MAX, Error::OutOfRange,
                   "Bad new number of rows");
        totalWidth = totalSize / newRows;
        KX_Require(totalWidth * newRows == totalSize, Error::BadArgument,
                   "The total number of matrix elements is not divisible by the new number of rows");
        view.rows = static_cast<int>(newRows);
        view.step.p[0] = totalWidth * m.elemSize1();
    }
    const int64 newWidth = totalWidth / cn;
    KX_Require(newWidth * cn == totalWidth, Error::BadChannels,
               "The total width is not divisible by the new number of channels");
    KX_Require(newWidth <= INT_MAX, Error::OutOfRange, "Bad new number of rows");
    view.cols = static_cast<int>(newWidth);
    setChannels(view, cn);
    view.step.p[1] = KX_ELEM_SIZE(view.flags);
    if (m.isSubmatrix() && view.rows != m.rows) leaveParent(view);
    return view;
}

template <class Header>
Header reshape(const Header& m, int _cn, int _newndims, const int* _newsz) {
    if (_newndims == m.dims) {
        if (!_newsz) return m.reshape(_cn, 0);
        if (_newndims == 2) {
            const Header view = m.reshape(_cn, _newsz[0]);
            KX_Require(_newsz[1] <= 0 || _newsz[1] == view.cols, Error::UnmatchedSizes,
                       "Requested and source matrices have different count of elements");
            return view;
        }
    }
    KX_Require(m.isContinuous(), Error::NotImplemented,
               "Reshaping of n-dimensional non-continuous matrices is not supported yet");
    KX_Assert(_cn >= 0 && _newndims > 0 && _newndims <= KX_MAX_DIM && _newsz);
    if (_cn == 0) _cn = m.channels();
    KX_Assert(_cn <= KX_CN_MAX);

    int sizes[KX_MAX_DIM];
    uint64 total = _cn;
    bool fits = true;
    for (int i = 0; i < _newndims; i++) {
        KX_Assert(_newsz[i] >= 0);
        KX_Require(_newsz[i] > 0 || i < m.dims, Error::OutOfRange,
                   "Copy dimension (which has zero size) is not present in source matrix");
        sizes[i] = _newsz[i] > 0 ? _newsz[i] : m.size[i];
        fits &= !__builtin_mul_overflow(total, static_cast<uint64>(sizes[i]), &total);
    }
    KX_Require(fits && total == m.total() * m.channels(), Error::UnmatchedSizes,
               "Requested and source matrices have different count of elements");
    Header view = m;
    setChannels(view, _cn);
    setSize(view, _newndims, sizes, nullptr, true);
    if (m.isSubmatrix()) leaveParent(view);
    return view;
}

template <class Header>
int checkVector(const Header& m, int elemChannels, int depth, bool requireContinuous) {
    if ((depth > 0 && m.depth() != depth) || (requireContinuous && !m.isContinuous())) return -1;
    const int cn = m.channels();
    const bool row =
        m.dims == 2 && (((m.rows == 1 || m.cols == 1) && cn == elemChannels) || (m.cols == elemChannels && cn == 1));
    const bool plane = m.dims == 3 && cn == 1 && m.size[2] == elemChannels && (m.size[0] == 1 || m.size[1] == 1) &&
                       (m.isContinuous() || m.step[1] == m.step[2] * m.size[2]);
    if (!row && !plane) return -1;
    return elemChannels == 0 ? 0 : static_cast<int>(m.total() * cn / elemChannels);
}

}  // namespace kx::header
