// Walking arrays: element by element, and several of them plane by plane.
#include <algorithm>

#include "kestrix2/core/mat.hpp"

namespace kx {

// A run is a stretch of elements without gaps: the whole array if it is continuous, otherwise one
// row of the last dimension. An empty array returns before any pointer is set. `m` must not be
// null here.
MatConstIterator MatConstIterator::overRuns(const Mat* m, bool atEnd) noexcept {
    MatConstIterator it;
    it.m = m;
    it.elemSize = m->elemSize();
    if (m->empty()) return it;
    it.ptr = it.runStart = m->data;
    it.runEnd = it.runStart + (m->isContinuous() ? m->total() : m->size[m->dims - 1]) * it.elemSize;
    if (atEnd) it.seek(static_cast<ptrdiff_t>(m->total()));
    return it;
}

Point MatConstIterator::pos() const {
    if (!m || m->empty()) return {};
    KX_DbgAssert(m->dims <= 2);
    int idx[KX_MAX_DIM];
    pos(idx);
    return {idx[1], idx[0]};
}

// The place of a run gives the outer indices, that of the element in its run the last one: rows may overlap.
void MatConstIterator::pos(int* _idx) const {
    // In a 3x4 array of floats without gaps, 24 bytes from the start give 24 / 16 = 1 and 8 / 4 =
    // 2, thus (1, 2).
    KX_Assert(m != 0 && _idx);
    const int last = m->dims - 1;
    const bool oneRun = m->isContinuous();
    size_t ofs = (oneRun ? ptr : runStart) - m->data;
    for (int i = 0; i <= last; i++) {
        if (i == last && !oneRun) ofs = ptr - runStart;
        // A step of 0 would divide by zero, so such a dimension gets index 0.
        const size_t v = m->step[i] && !m->empty() ? ofs / m->step[i] : 0;
        ofs -= v * m->step[i];
        _idx[i] = static_cast<int>(v);
    }
}

ptrdiff_t MatConstIterator::lpos() const {
    if (!m || m->empty()) return 0;
    if (m->isContinuous()) return (ptr - runStart) / static_cast<ptrdiff_t>(elemSize);
    int idx[KX_MAX_DIM];
    pos(idx);
    ptrdiff_t result = 0;
    for (int i = 0; i < m->dims; i++) result = result * m->size[i] + idx[i];
    return result;
}

MatConstIterator MatConstIterator::inNextRun(MatConstIterator it, int direction) noexcept {
    // `ptr` has already been moved by `direction` and has left its run, where lpos() can't place
    // it. The move is taken back and repeated by seek(), which finds the next run: behind (0, 2)
    // of a 2x3 array it starts from position 2 and lands on 3, that is (1, 0).
    it.ptr -= direction * static_cast<ptrdiff_t>(it.elemSize);
    it.seek(direction, true);
    return it;
}

void MatConstIterator::seek(ptrdiff_t ofs, bool relative) {
    if (!m || m->empty()) {  // begin equals end
        ptr = runStart = runEnd = nullptr;
        return;
    }
    if (m->isContinuous()) {
        const ptrdiff_t size = static_cast<ptrdiff_t>(elemSize), before = relative ? ptr - runStart : 0;
        ptr = runStart + std::clamp<ptrdiff_t>(detail::plus(before, detail::times(ofs, size)), 0, runEnd - runStart);
        return;
    }
    if (relative) ofs = detail::plus(ofs, lpos());
    ofs = std::max<ptrdiff_t>(ofs, 0);
    const int last = m->dims - 1;
    // The last row stays the run, so lpos() gives total() here: (2, 4) in a 3x4 array is 2 * 4 + 4
    // = 12.
    if (ofs >= static_cast<ptrdiff_t>(m->total())) {  // behind the last element of the last row
        runStart = m->data;
        for (int i = 0; i < last; i++) runStart += (m->size[i] - 1) * m->step[i];
        ptr = runEnd = runStart + m->size[last] * elemSize;
        return;
    }
    // Position 17 of a 2x3x4 array is element 17 % 4 = 1 of row 17 / 4 = 4, and that row is 4 % 3
    // = 1 and 4 / 3 = 1, thus (1, 1, 1).
    const size_t inRow = ofs % m->size[last] * elemSize;
    ofs /= m->size[last];
    runStart = m->data;
    for (int i = last - 1; i >= 0; i--) {
        runStart += ofs % m->size[i] * m->step[i];
        ofs /= m->size[i];
    }
    runEnd = runStart + m->size[last] * elemSize;
    ptr = runStart + inRow;
}

void MatConstIterator::seek(const int* idx, bool relative) {
    // Indices aren't checked one by one: {0, 5} in rows of 4 is position 5, thus (1, 1). A null
    // `idx` means the start, or no move if relative.
    ptrdiff_t ofs = 0;
    if (idx && m)
        for (int i = 0; i < m->dims; i++) ofs = ofs * m->size[i] + idx[i];
    seek(ofs, relative);
}

NAryMatIterator::NAryMatIterator(const Mat** arrays_, Mat* planes_, int narrays_) {
    init(arrays_, planes_, nullptr, narrays_);
}
NAryMatIterator::NAryMatIterator(const Mat** arrays_, uchar** ptrs_, int narrays_) {
    init(arrays_, nullptr, ptrs_, narrays_);
}

void NAryMatIterator::init(const Mat** _arrays, Mat* _planes, uchar** _ptrs, int _narrays) {
    KX_Assert(_arrays && (_ptrs || _planes));
    arrays = _arrays;
    planes = _planes;
    ptrs = _ptrs;
    narrays = _narrays;
    planeCount = planeSize = planeIndex = 0;
    outerDims = 0;
    if (narrays < 0) {
        narrays = 0;
        while (arrays[narrays]) {
            narrays++;
            KX_Assert(narrays <= 1000);
        }
    }

    // The innermost dimension with a gap in any array bounds what may be merged from behind.
    const Mat* first = nullptr;
    int d1 = 0;
    for (int i = 0; i < narrays; i++) {
        KX_Assert(arrays[i] != 0);
        const Mat& A = *arrays[i];
        if (ptrs) ptrs[i] = A.data;
        // Arrays without data take no part in the shape and get an empty plane.
        if (!A.data) continue;
        if (!first) {
            first = &A;
            while (d1 < A.dims && A.size[d1] <= 1) d1++;
        } else {
            KX_Check(A.size == first->size, "A.size == arrays[i0]->size");
        }
        if (!A.isContinuous()) {
            int j = A.dims - 1;
            while (j > d1 && A.step[j] * A.size[j] == A.step[j - 1]) j--;
            // With sizes 4x5x6, a gap behind each row gives j = 2, thus 20 planes of 6; a gap only
            // between the 5x6 blocks gives j = 1, thus 4 planes of 30.
            outerDims = std::max(outerDims, j);
        }
    }
    if (first) {
        int j = first->dims - 1;
        planeSize = first->size[j];
        for (; j > outerDims; j--) {
            const int64 merged = static_cast<int64>(planeSize) * first->size[j - 1];
            // The length of a plane must fit an int; where the product wouldn't, the dimensions
            // left over are walked as outer ones.
            if (merged != static_cast<int>(merged)) break;
            planeSize = merged;
        }
        outerDims = j == d1 ? 0 : j;
        planeCount = 1;
        for (int i = 0; i < outerDims; i++) planeCount *= first->size[i];
    } else {
        outerDims = 0;
    }
    if (planes)
        for (int i = 0; i < narrays; i++) {
            const Mat& A = *arrays[i];
            planes[i] = A.data ? Mat(1, static_cast<int>(planeSize), A.type(), A.data) : Mat();
        }
}

NAryMatIterator& NAryMatIterator::operator++() {
    // The last plane is never left, so the caller has to count the planes rather than wait for an
    // end.
    if (planeIndex + 1 >= planeCount) return *this;
    planeIndex++;
    for (int i = 0; i < narrays; i++) {
        const Mat& A = *arrays[i];
        if (!A.data) continue;
        uchar* p = A.data;
        if (outerDims == 1) {
            p += A.step[0] * planeIndex;
        } else {
            // Plane 13 of outer sizes 4x5 is 13 % 5 = 3 and 13 / 5 = 2, thus (2, 3). Each array
            // applies its own steps, as their gaps may differ.
            size_t k = planeIndex;
            for (int j = outerDims - 1; j >= 0 && k > 0; j--) {
                p += k % A.size[j] * A.step[j];
                k /= A.size[j];
            }
        }
        if (ptrs) ptrs[i] = p;
        if (planes) planes[i].data = p;
    }
    return *this;
}

NAryMatIterator NAryMatIterator::operator++(int) {
    const NAryMatIterator before = *this;
    ++*this;
    return before;
}

}  // namespace kx
