// Headers of the CUDA interface: views and shapes over memory that someone else provides.
#include "kestrix2/core/cuda.hpp"

#include "kestrix2/core/error.hpp"
#include "kestrix2/core/proxies.hpp"

namespace kx::cuda {

void PitchedHeader::updateContinuityFlag() {
    const int sizes[] = {rows, cols};
    const size_t steps[] = {step, elemSize()};
    flags = kx::updateContinuityFlag(flags, 2, sizes, steps);
}

namespace {

size_t quotient(size_t a, size_t b) { return b ? a / b : 0; }

// The size of the memory that a header was cut from, and the header's place in it.
void locate(size_t start, size_t end, size_t step, size_t esz, Size size, Size& whole, Point& ofs) {
    ofs.y = static_cast<int>(quotient(start, step));
    ofs.x = static_cast<int>(quotient(start - ofs.y * step, esz));
    const size_t lastRow = end - (ofs.x + static_cast<size_t>(size.width)) * esz;
    whole.height = std::max(ofs.y + size.height, static_cast<int>(quotient(lastRow, step) + 1));
    whole.width = std::max(ofs.x + size.width, static_cast<int>(quotient(end - step * (whole.height - 1), esz)));
}

// Shapes follow the rules of host arrays: the header is reshaped as one of them.
template <class Header>
Header reshaped(const Header& m, int cn, int newRows) {
    const Mat shape = Mat(m.rows, m.cols, m.type(), m.data, m.step).reshape(cn, newRows);
    Header result = m;
    result.flags = shape.flags;
    result.rows = shape.rows;
    result.cols = shape.cols;
    result.step = shape.step[0];
    return result;
}

}  // namespace

void PitchedHeader::locateROI(Size& wholeSize, Point& ofs) const {
    locate(data - datastart, datatail - datastart, step, elemSize(), size(), wholeSize, ofs);
}

GpuMat::GpuMat(int rows_, int cols_, int type_, void* data_, size_t step_) {
    flags |= KX_MAT_TYPE(type_);
    rows = rows_;
    cols = cols_;
    const size_t rowBytes = cols * elemSize();
    step = step_ == 0 || rows == 1 ? rowBytes : step_;
    data = datastart = datatail = static_cast<uchar*>(data_);
    if (rows > 0) datatail += step * (rows - 1) + rowBytes;
    updateContinuityFlag();
}

GpuMat::GpuMat(const GpuMat& m, Range rowRange_, Range colRange_) : GpuMat(m) {
    if (rowRange_ != Range::all()) {
        KX_Assert(0 <= rowRange_.start && rowRange_.start <= rowRange_.end && rowRange_.end <= m.rows);
        rows = rowRange_.size();
        data += rowRange_.start * step;
    }
    if (colRange_ != Range::all()) {
        KX_Assert(0 <= colRange_.start && colRange_.start <= colRange_.end && colRange_.end <= m.cols);
        cols = colRange_.size();
        data += colRange_.start * elemSize();
    }
    if (rows <= 0 || cols <= 0) rows = cols = 0;
    updateContinuityFlag();
}

GpuMat::GpuMat(const GpuMat& m, Rect roi) : GpuMat(m) {
    KX_Check(0 <= roi.x && 0 <= roi.width && int64(roi.x) + roi.width <= m.cols && 0 <= roi.y && 0 <= roi.height &&
                 int64(roi.y) + roi.height <= m.rows,
             "0 <= roi.x && 0 <= roi.width && roi.x + roi.width <= m.cols && 0 <= roi.y && 0 <= roi.height && roi.y + "
             "roi.height <= m.rows");
    *this = GpuMat(m, Range(roi.y, roi.y + roi.height), Range(roi.x, roi.x + roi.width));
}

GpuMat GpuMat::reshape(int cn, int rows_) const { return reshaped(*this, cn, rows_); }
HostMem HostMem::reshape(int cn, int rows_) const { return reshaped(*this, cn, rows_); }

GpuMat& GpuMat::adjustROI(int dtop, int dbottom, int dleft, int dright) {
    Size whole;
    Point ofs;
    locateROI(whole, ofs);
    const auto clip = [](int64 edge, int64 low, int64 high) { return static_cast<int>(std::clamp(edge, low, high)); };
    const int row1 = clip(int64(ofs.y) - dtop, 0, INT_MAX), col1 = clip(int64(ofs.x) - dleft, 0, INT_MAX);
    const int row2 = clip(int64(ofs.y) + rows + dbottom, INT_MIN, whole.height);
    const int col2 = clip(int64(ofs.x) + cols + dright, INT_MIN, whole.width);
    data += (row1 - ofs.y) * static_cast<ptrdiff_t>(step) + (col1 - ofs.x) * static_cast<ptrdiff_t>(elemSize());
    rows = row2 - row1;
    cols = col2 - col1;
    updateContinuityFlag();
    return *this;
}

namespace {

// Whether the array holds elements of this type in rows and columns; host arrays may have more dimensions.
template <class Header>
bool fits(const Header& m, int type) {
    return !m.empty() && m.type() == KX_MAT_TYPE(type) && m.rows >= 0;
}

// Calls f with the wrapped array if it is of a kind that is sized here; the proxy sizes the others itself, and refuses
// what is fixed.
template <class F>
void sizeOutput(int rows, int cols, int type, OutputArray arr, F f) {
    switch (arr.kind()) {
        case _InputArray::MAT:
            if (arr.fixedSize() || (arr.fixedType() && arr.type() != KX_MAT_TYPE(type))) break;
            return f(arr.getMatRef());
        case _InputArray::CUDA_GPU_MAT:
            return f(arr.getGpuMatRef());
        case _InputArray::CUDA_HOST_MEM:
            return f(arr.getHostMemRef());
        default:
            break;
    }
    arr.create(rows, cols, type);
}

}  // namespace

void createContinuous(int rows, int cols, int type, OutputArray arr) {
    sizeOutput(rows, cols, type, arr, [&](auto& m) {
        const int64 area = int64(rows) * cols;
        KX_RequireIn("createContinuous", rows >= 0 && cols >= 0 && area <= INT_MAX, Error::BadSize, "rows * cols");
        if (!fits(m, type) || !m.isContinuous() || int64(m.rows) * m.cols != area)
            m.create(1, static_cast<int>(area), type);
        m = m.reshape(KX_MAT_CN(type), rows);
    });
}

void ensureSizeIsEnough(int rows, int cols, int type, OutputArray arr) {
    KX_Assert(rows >= 0 && cols >= 0);
    sizeOutput(rows, cols, type, arr, [&](auto& m) {
        Size whole;
        Point ofs;
        const bool reusable = fits(m, type) && m.data == m.datastart;
        if (reusable) locate(0, m.datatail - m.datastart, m.step, m.elemSize(), Size(m.cols, m.rows), whole, ofs);
        if (!reusable || whole.height < rows || whole.width < cols) return m.create(rows, cols, type);
        m.rows = rows;
        m.cols = cols;
        m.updateContinuityFlag();
        // A host array must not grow into what it leaves out here.
        if (arr.isMat() && whole != Size(cols, rows)) m.flags |= Mat::SUBMATRIX_BIT;
    });
}

}  // namespace kx::cuda
