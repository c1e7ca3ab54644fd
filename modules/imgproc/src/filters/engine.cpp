// The filter engine.
//
// Source rows go into a ring that is a few rows higher than the kernel, so that several output rows are made at a time.
// Slots are counted from the first row that was read.
#include <climits>
#include <cstdlib>

#include "core/src/arrays/outputs.hpp"
#include "core/src/copying/copy.hpp"
#include "imgproc/src/filters/engine.hpp"
#include "imgproc/src/filters/kernel.hpp"
#include "imgproc/src/filters/long_rows.hpp"
#include "kestrix2/imgproc/filter.hpp"

namespace kx {

BaseRowFilter::BaseRowFilter() = default;
BaseRowFilter::~BaseRowFilter() = default;
BaseColumnFilter::BaseColumnFilter() = default;
BaseColumnFilter::~BaseColumnFilter() = default;
void BaseColumnFilter::reset() {}
BaseFilter::BaseFilter() = default;
BaseFilter::~BaseFilter() = default;
// FilterEngine::start calls it before the first row; a filter that carries nothing from one call
// to the next has nothing to drop.
void BaseFilter::reset() {}

namespace {

constexpr int alignment = 64;

constexpr int roundUp(int n, int unit) { return (n + unit - 1) / unit * unit; }

// Moves up to the next multiple of 64, by at most 63 bytes, so the buffer needs that much to
// spare: an address that is 16 above a multiple moves by 48. It is worked out at each use, because
// a resize can move the buffer.
uchar* aligned(std::vector<uchar>& buffer) {
    const auto address = reinterpret_cast<uintptr_t>(buffer.data());
    return buffer.data() + (-address & (alignment - 1));
}

// Until a program has freed a large block, malloc gives what is freed back to the system, and each call fetches its
// buffers anew, page by page. Arrays are none of these blocks: fastFree keeps them.
bool makeMallocKeepBuffers() {
    void* volatile large = std::malloc(16 << 20);  // volatile, or the compiler would leave it out
    std::free(large);
    return true;
}

}  // namespace

FilterEngine::FilterEngine() = default;
FilterEngine::~FilterEngine() = default;
FilterEngine::FilterEngine(const Ptr<BaseFilter>& filter, const Ptr<BaseRowFilter>& rows,
                           const Ptr<BaseColumnFilter>& columns, int srcType_, int dstType_, int bufType_,
                           int rowBorder, int columnBorder, const Scalar& borderValue) {
    init(filter, rows, columns, srcType_, dstType_, bufType_, rowBorder, columnBorder, borderValue);
}

// Sets what doesn't depend on the image: filters, types, kernel and border value. `start` must
// follow for each image or view, and then `proceed` until the source rows are used up.
void FilterEngine::init(const Ptr<BaseFilter>& filter, const Ptr<BaseRowFilter>& rows,
                        const Ptr<BaseColumnFilter>& columns, int srcType_, int dstType_, int bufType_, int rowBorder,
                        int columnBorder, const Scalar& borderValue) {
    srcType = KX_MAT_TYPE(srcType_);
    dstType = KX_MAT_TYPE(dstType_);
    bufType = KX_MAT_TYPE(bufType_);
    nonSeparableFilter = filter;
    rowFilter = rows;
    columnFilter = columns;
    rowBorderType = rowBorder;
    columnBorderType = columnBorder < 0 ? rowBorder : columnBorder;
    // Wrapping would need rows from the far end of the image for the first output row, while the
    // ring holds just a few successive ones.
    KX_Assert(columnBorderType != BORDER_WRAP);
    if (nonSeparableFilter) {
        // Without a row filter the ring holds the source pixels themselves, so both types must
        // agree.
        KX_Assert(bufType == srcType);
        ksize = nonSeparableFilter->ksize;
        anchor = nonSeparableFilter->anchor;
    } else {
        KX_Assert(rowFilter && columnFilter);
        ksize = Size(rowFilter->ksize, columnFilter->ksize);
        anchor = Point(rowFilter->anchor, columnFilter->anchor);
    }
    KX_Assert(0 <= anchor.x && anchor.x < ksize.width && 0 <= anchor.y && anchor.y < ksize.height);
    // Places in a padded row, and of its bytes, are counted by int.
    const size_t widest = std::max(KX_ELEM_SIZE(srcType), KX_ELEM_SIZE(bufType));
    KX_Check(ksize.width * widest <= INT_MAX / 4 && ksize.height <= INT_MAX / 4, "ksize is too large");

    const int esz = static_cast<int>(KX_ELEM_SIZE(srcType)), cn = KX_MAT_CN(srcType);
    // Left and right border together are at most ksize.width - 1 pixels wide, as one can't exceed
    // anchor.x and the other ksize.width - anchor.x - 1.
    const int borderLength = std::max(ksize.width - 1, 1);
    // Border pixels are copied as ints if a channel has four bytes or more, else as bytes: three
    // floats are 3 units, and three 8-bit channels are 3 units as well. proceed tells the cases
    // apart by `units * 4 == esz`.
    borderUnitsPerPixel = KX_ELEM_SIZE1(srcType) >= 4 ? esz / 4 : esz;
    borderIndexTable.resize(size_t(borderLength) * borderUnitsPerPixel);
    // A width of 0 makes the next start that has pixels set up its buffers again, even if the
    // ring's height stays the same; the constant row depends on the new filters and border value.
    maxRoiWidth = ringRowStep = 0;
    constantBufferRow.clear();
    constBorderPixels.clear();
    if (rowBorderType == BORDER_CONSTANT || columnBorderType == BORDER_CONSTANT) {
        constBorderPixels.resize(size_t(borderLength) * esz);
        scalarToRawData(borderValue, constBorderPixels.data(), KX_MAKETYPE(KX_MAT_DEPTH(srcType), std::min(cn, 4)),
                        borderLength * cn);
    }
    // No image yet: proceed asserts a positive size, so it fails until start has run.
    wholeSize = Size(-1, -1);
}

// Prepares buffers and borders for a view at `roiOffset` in an image of `wholeSize_`, and returns
// the first source row to be fed, counted in the whole image. Pixels around the view count as long
// as they lie in the image; the border type stands in for the rest.
int FilterEngine::start(const Size& wholeSize_, const Size& roiSize, const Point& roiOffset) {
    wholeSize = wholeSize_;
    roi = Rect(roiOffset, roiSize);
    KX_Check(roi.x >= 0 && roi.y >= 0 && roi.width >= 0 && roi.height >= 0 &&
                 int64(roi.x) + roi.width <= wholeSize.width && int64(roi.y) + roi.height <= wholeSize.height,
             "roi.x >= 0 && roi.y >= 0 && roi.width >= 0 && roi.height >= 0 && roi.x + roi.width <= wholeSize.width && "
             "roi.y + roi.height <= wholeSize.height");

    const size_t esz = KX_ELEM_SIZE(srcType), bufEsz = KX_ELEM_SIZE(bufType);
    KX_Check((size_t(roi.width) + ksize.width + 64) * std::max(esz, bufEsz) <= INT_MAX &&
                 int64(roi.height) + ksize.height <= INT_MAX,
             "roiSize is too large");
    const uchar* const constVal = constBorderPixels.empty() ? nullptr : constBorderPixels.data();
    // Unfiltered rows keep the pixels under the kernel's sides; a row filter has already used them
    // up.
    const int beside = nonSeparableFilter ? ksize.width - 1 : 0;
    // As high as a reflection reaches back.
    const int neededRows = std::max(ksize.height + 3, 2 * std::max(anchor.y, ksize.height - anchor.y - 1) + 1);
    if (maxRoiWidth < roi.width || ringRows != neededRows) {
        // A kernel 5 high with its anchor in the middle gets 8 slots, enough for 4 output rows at
        // a time. With the anchor at 0 it gets 2 * 4 + 1 = 9.
        ringRows = neededRows;
        rowPointers.resize(2 * size_t(ringRows));
        maxRoiWidth = std::max(maxRoiWidth, roi.width);
        const size_t rowPixels = std::max(maxRoiWidth + ksize.width - 1, 1);
        sourceRowBuffer.resize(esz * rowPixels);
        if (columnBorderType == BORDER_CONSTANT) {
            KX_Assert(constVal != NULL);
            constantBufferRow.resize(bufEsz * (rowPixels + alignment));
            uchar* const constantRow = aligned(constantBufferRow);
            uchar* const pixels = nonSeparableFilter ? constantRow : sourceRowBuffer.data();
            const size_t given = std::min(constBorderPixels.size(), rowPixels * esz);
            std::memcpy(pixels, constVal, given);
            repeatBytes(pixels, given, rowPixels * esz);
            // The constant row stands beside rows of the ring in the column filter's list, so it
            // must have gone through the row filter too. It is made for the widest view so far;
            // narrower ones use its beginning.
            if (!nonSeparableFilter) (*rowFilter)(pixels, constantRow, maxRoiWidth, KX_MAT_CN(srcType));
        }
    }
    [[maybe_unused]] static const bool kept = makeMallocKeepBuffers();
    const int slots = std::min(ringRows, wholeSize.height);
    const size_t ringBytes = slots * bufEsz * roundUp(maxRoiWidth + beside, 64) + alignment;
    if (ringBuffer.size() < ringBytes) ringBuffer.resize(ringBytes);
    ringRowStep = static_cast<int>(bufEsz * roundUp(roi.width + beside, 16));

    leftBorder = std::max(anchor.x - roi.x, 0);
    rightBorder = std::max(ksize.width - anchor.x - 1 - (wholeSize.width - roi.x - roi.width), 0);
    if ((leftBorder > 0 || rightBorder > 0) && !wholeSize.empty()) {
        if (rowBorderType == BORDER_CONSTANT) {
            KX_Assert(constVal != NULL);
            const int rows = nonSeparableFilter ? slots : 1;
            // Constant ends are written once per start, as readRow fills just the middle of a row.
            // Unfiltered rows are assembled in the ring, so each slot needs its own ends;
            // otherwise the one source row buffer does.
            for (int i = 0; i < rows; i++) {
                uchar* const row =
                    nonSeparableFilter ? aligned(ringBuffer) + size_t(i) * ringRowStep : sourceRowBuffer.data();
                std::memcpy(row, constVal, leftBorder * esz);
                std::memcpy(row + (roi.width + ksize.width - 1 - rightBorder) * esz, constVal, rightBorder * esz);
            }
        } else {
            // Counted from the first pixel that is copied from the source row.
            const int first = std::min(roi.x, anchor.x) - roi.x, units = borderUnitsPerPixel;
            int* entry = borderIndexTable.data();
            const auto add = [&](int x) {
                // With roi.x 0, anchor.x 2 and BORDER_REFLECT_101, the two left pixels come from
                // pixels 2 and 1; with 3 units per pixel, the first of them gets the entries 6, 7
                // and 8. Left entries precede right ones, the order in which readRow takes them.
                const int from = (borderInterpolate(x, wholeSize.width, rowBorderType) + first) * units;
                for (int j = 0; j < units; j++) *entry++ = from + j;
            };
            for (int i = 0; i < leftBorder; i++) add(i - leftBorder);
            for (int i = 0; i < rightBorder; i++) add(wholeSize.width + i);
        }
    }

    // The rows under the kernel, and those that stand for what lies outside the image.
    const int firstRow = roi.y - anchor.y, endRow = firstRow + roi.height + ksize.height - 1;
    startY = std::max(firstRow, 0);
    stopY = std::min(endRow, wholeSize.height);
    // A reflection can need rows beyond those directly under the kernel. For a view of row 0
    // alone, a kernel 5 high and its anchor at 4, the plain range ends after row 0, but row -4 is
    // row 4 under BORDER_REFLECT_101, so stopY becomes 5.
    if (columnBorderType != BORDER_CONSTANT && !roi.empty()) {
        const auto include = [this](int y) {
            const int row = borderInterpolate(y, wholeSize.height, columnBorderType);
            startY = std::min(startY, row);
            stopY = std::max(stopY, row + 1);
        };
        for (int y = firstRow; y < 0; y++) include(y);
        for (int y = wholeSize.height; y < endRow; y++) include(y);
    }
    // Stays fixed while startY moves on with the oldest row in the ring, so that a row keeps its
    // slot, (y - initialStartY) % ringRows.
    initialStartY = startY;
    bufferedRowCount = dstY = 0;
    if (columnFilter) columnFilter->reset();
    if (nonSeparableFilter) nonSeparableFilter->reset();
    return startY;
}

// The result counts from the view's first row and is negative if rows above it are needed: -2 for
// a view at row 5 and anchor.y 2. The caller's pointer then starts above the view.
int FilterEngine::start(const Mat& src, const Size& wholeSize_, const Point& roiOffset) {
    start(wholeSize_, src.size(), roiOffset);
    return startY - roiOffset.y;
}

// Takes up to `count` further source rows, writes the output rows they complete and returns their
// number, which may be 0. The ring and dstY carry over between calls; the caller moves `src` and
// `dst` on.
int FilterEngine::proceed(const uchar* src, int srcStep, int count, uchar* dst, int dstStep) {
    KX_Assert(wholeSize.width > 0 && wholeSize.height > 0);
    const int esz = static_cast<int>(KX_ELEM_SIZE(srcType)), units = borderUnitsPerPixel;
    const int cn = KX_MAT_CN(bufType);
    const int rowPixels = roi.width + ksize.width - 1;
    const bool makeBorder = (leftBorder > 0 || rightBorder > 0) && rowBorderType != BORDER_CONSTANT;
    uchar* const ring = aligned(ringBuffer);

    if (src) src -= std::min(roi.x, anchor.x) * esz;
    count = std::min(count, remainingInputRows());
    KX_Assert(src && dst && count > 0);

    const auto readRow = [&] {
        // In a full ring this is the slot of the oldest row: with 8 slots, row 8 after the first
        // takes slot 0 again.
        const int slot = (startY - initialStartY + bufferedRowCount) % ringRows;
        uchar* const ringRow = ring + size_t(slot) * ringRowStep;
        uchar* const row = nonSeparableFilter ? ringRow : sourceRowBuffer.data();
        if (++bufferedRowCount > ringRows) {  // the oldest one goes
            bufferedRowCount = ringRows;
            startY++;
        }
        std::memcpy(row + leftBorder * esz, src, size_t(rowPixels - rightBorder - leftBorder) * esz);
        if (makeBorder) {
            const auto copyUnits = [&]<class Unit>(Unit) {
                const int* from = borderIndexTable.data();
                const Unit* const in = reinterpret_cast<const Unit*>(src);
                Unit* out = reinterpret_cast<Unit*>(row);
                for (int i = 0; i < leftBorder * units; i++) *out++ = in[*from++];
                out = reinterpret_cast<Unit*>(row) + size_t(rowPixels - rightBorder) * units;
                for (int i = 0; i < rightBorder * units; i++) *out++ = in[*from++];
            };
            units * 4 == esz ? copyUnits(int()) : copyUnits(uchar());
        }
        if (!nonSeparableFilter) (*rowFilter)(row, ringRow, roi.width, KX_MAT_CN(srcType));
        src += srcStep;
    };
    // Rows under the kernel, from output row `y` on, as far as they have been read. Those found before move along a
    // list that has room for twice as many, so that a high kernel costs no more than a low one.
    uchar** pointers = rowPointers.data();
    int found = 0;
    const auto collectRows = [&](int y) {
        const int wanted = std::min(ringRows, roi.height - y + ksize.height - 1);
        // The list has 2 * ringRows places: a start of at most ringRows and up to ringRows entries
        // just fit.
        if (pointers - rowPointers.data() > ringRows) {
            std::copy_n(pointers, found, rowPointers.data());
            pointers = rowPointers.data();
        }
        for (; found < wanted; found++) {
            const int srcY = borderInterpolate(y + found + roi.y - anchor.y, wholeSize.height, columnBorderType);
            // borderInterpolate gives a negative row for a constant border.
            if (srcY < 0) {
                pointers[found] = aligned(constantBufferRow);
                continue;
            }
            // An older row has lost its slot to a newer one, and its pointer would lead to the
            // wrong pixels.
            KX_AssertIn("proceed", srcY >= startY);
            if (srcY >= startY + bufferedRowCount) break;
            pointers[found] = ring + size_t((srcY - initialStartY) % ringRows) * ringRowStep;
        }
    };

    int written = 0;
    // It ends when no output row can be made, not when the source rows run out, since border rows
    // below the image complete further output without reading.
    while (true) {
        // First, rows are read until the ring's height is covered, counting border rows above the
        // image: for a kernel 3 high, anchor 1 and 6 slots, that is 5 rows, which with row -1 give
        // 4 output rows. Later, 4 are read at a time; they replace the 4 oldest and leave the 2
        // that the next output row still needs.
        int rows = ringRows - anchor.y - startY - bufferedRowCount + roi.y;
        if (rows <= 0) rows = ringRows - ksize.height + 1;
        rows = std::min(rows, count);
        count -= rows;
        for (; rows > 0; rows--) readRow();

        collectRows(dstY + written);
        const int n = found - (ksize.height - 1);
        if (n <= 0) break;
        const uchar** const rowsUnder = const_cast<const uchar**>(pointers);
        if (nonSeparableFilter)
            (*nonSeparableFilter)(rowsUnder, dst, dstStep, n, roi.width, cn);
        else
            (*columnFilter)(rowsUnder, dst, dstStep, n, roi.width * cn);
        // The last ksize.height - 1 pointers stay, as the next output row needs those rows too.
        pointers += n;
        found -= n;
        dst += static_cast<ptrdiff_t>(n) * dstStep;
        written += n;
    }
    dstY += written;
    KX_Assert(dstY <= roi.height);
    return written;
}

void FilterEngine::apply(const Mat& src, Mat& dst, const Size& wholeSize_, const Point& roiOffset) {
    KX_Assert(src.type() == srcType && dst.type() == dstType);
    KX_Assert(src.step[0] <= INT_MAX && dst.step[0] <= INT_MAX);
    const int y = start(src, wholeSize_, roiOffset);
    // The checks in start have run by then; an empty whole image goes on and fails an assertion.
    if (src.empty() && !wholeSize.empty()) return;  // a view without pixels
    KX_Assert(src.size() == dst.size());
    proceed(src.data + y * static_cast<ptrdiff_t>(src.step[0]), static_cast<int>(src.step[0]), stopY - startY, dst.data,
            static_cast<int>(dst.step[0]));
}

// Creates the output and points `src` at the pixels to read from, which may be a copy. Callers
// must therefore make `whole` first and use `src` as it is afterwards.
Mat createFiltered(Mat& src, const WholeImage& whole, OutputArray _dst, int dstType, int borderType) {
    KX_Assert(src.dims <= 2);
    borderInterpolate(-1, 1, borderType & ~BORDER_ISOLATED);  // an error while the output is untouched
    Mat surroundings = whole.around(src);
    // A source without a share in its memory may lose it now.
    const Mat dst = src.u ? createOutput(_dst, src, dstType, {}) : createOutput(_dst, src, dstType, {&surroundings});
    // In place, a source row is in the ring before its output row is written over it. Other
    // overlaps could destroy pixels that are still to be read, so the surroundings are copied.
    const bool inPlace = dst.data == src.data && dst.step[0] == src.step[0] && dst.elemSize() == src.elemSize();
    if (!inPlace && overlaps(dst, surroundings)) surroundings = surroundings.clone();
    if (!src.empty()) src = surroundings(Rect(whole.offset, src.size()));
    return dst;
}

void applyFilter(FilterEngine& engine, Mat src, OutputArray _dst, int dstType, int borderType) {
    const WholeImage whole(src, borderType);
    const Mat dst = createFiltered(src, whole, _dst, dstType, borderType);
    if (src.empty()) return;
    // Each part starts the engine anew with its column added to the offset, so that pixels of the
    // neighbouring part are read as surroundings, not replaced by a border.
    forParts(src, dst, engine.ksize.width - 1,
             [&](const Mat& in, Mat& out, int x) { engine.apply(in, out, whole.size, whole.offset + Point(x, 0)); });
}

}  // namespace kx
