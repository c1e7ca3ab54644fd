// Views of C arrays under other headers, with other shapes, and what shape they have.
#include "core/src/legacy/images_c.hpp"

using namespace kx;

namespace {

// The field holds the count minus one: 3 channels are stored as 2. So cn must be at least 1, and
// callers replace a 0 that means "unchanged" before they come here. Depth, continuity and the bits
// that mark the kind of header survive.
constexpr int setChannels(int type, int cn) { return (type & ~KX_MAT_CN_MASK) | ((cn - 1) << KX_CN_SHIFT); }
// A part inherits the type word of the whole, so the flag has to be cleared as well as set.
constexpr int setContinuous(int type, bool continuous) {
    return continuous ? type | Mat::CONTINUITY_BIT : type & ~Mat::CONTINUITY_BIT;
}

// An image as a matrix; returns the channel that remains to be selected.
int viewImage(const ZebImage& image, KxMat* header) {
    constexpr const char* self = "kxGetMat";
    const ZebROI* const roi = image.roi;
    // With a single channel both layouts are the same, so dataOrder counts only from two channels
    // on.
    const bool planar = image.dataOrder == 1 && image.channels > 1;
    KX_RequireIn(self, image.imageData, Error::NullPointer, "The image has NULL data pointer");
    // A matrix header can cover just one plane of a planar image, so the ROI has to name it. This
    // check and the next together demand a ROI with a nonzero coi.
    KX_RequireIn(self, !planar || !roi || roi->coi != 0, Error::BadFlag,
                 "Images with planar data layout should be used with COI selected");
    KX_RequireIn(self, !planar || roi, Error::BadFlag, "Pixel order should be used with coi == 0");
    KX_RequireIn(self, planar || (1 <= image.channels && image.channels <= KX_CN_MAX), Error::BadChannels,
                 "The image is interleaved and has over KX_CN_MAX channels");
    // A plane has one channel per element, an interleaved image all of them. For three 8-bit
    // channels the element size given to regionOf is thus 1 or 3 bytes.
    const int type = KX_MAKETYPE(depthOfImage(image), planar ? 1 : image.channels);
    const ImageRegion region = regionOf(image, KX_ELEM_SIZE(type), self);
    // Rows of the region stay a whole image row apart, however narrow the region is.
    kxInitMatHeader(header, region.height, region.width, type, region.data, image.rowStep);
    // For a planar image the header already shows the chosen plane, so nothing remains to select
    // and 0 is returned. An interleaved one still shows all channels, and the caller has to deal
    // with the coi.
    return roi && !planar ? roi->coi : 0;
}

// A continuous array as a matrix with a row for each index of the first dimension.
void viewRows(const KxMatND& nd, KxMat* header) {
    constexpr const char* self = "kxGetMat";
    KX_RequireIn(self, nd.data, Error::NullPointer, "Input array has NULL data pointer");
    // The first dimension becomes rows and the others are flattened into columns, which works only
    // without gaps: sizes 4, 3, 5 become 4 rows of 15.
    KX_RequireIn(self, nd.type & Mat::CONTINUITY_BIT, Error::BadArgument,
                 "Only continuous nD arrays are supported here");
    const int cols = static_cast<int>(countElements(nd, 1));
    kxInitMatHeader(header, nd.dim[0].size, cols, nd.type, nd.data, 0);
    // A single row has no next one, and its step is 0, as in reshaped().
    if (header->rows <= 1) header->step = 0;
}

}  // namespace

// Copies no elements. A matrix is returned as it is and `header` stays untouched; for an image or
// an nD array `header` is filled and returned. Callers must therefore go on with the result, not
// with `header`.
KxMat* kxGetMat(const KxArr* arr, KxMat* header, int* coi, int allowND) {
    KX_Require(arr && header, Error::NullPointer, "NULL array pointer is passed");
    KxMat* mat = as<KxMat>(arr);
    int selected = 0;
    if (mat) {
        KX_Require(hasElements(mat), Error::BadFlag, "Unrecognized or unsupported array type");
        KX_Require(mat->data, Error::NullPointer, "The matrix has NULL data pointer");
    } else if (const ZebImage* const image = as<ZebImage>(arr)) {
        selected = viewImage(*image, mat = header);
    } else {
        const KxMatND* const nd = as<KxMatND>(arr);
        // Flattening hides the real dimensions, so nD arrays are accepted only from callers that
        // ask for it with allowND.
        KX_Require(nd && allowND, Error::BadFlag, "Unrecognized or unsupported array type");
        viewRows(*nd, mat = header);
    }
    // A caller that can't handle a selected channel has to pass coi and check it, as kxReshape
    // does; without it the selection goes unreported.
    if (coi) *coi = selected;
    return mat;
}

// An nD array is returned as it is. A matrix, or an image by way of a matrix, is described in
// `header` as an array of two dimensions, rows first.
KxMatND* kx::getMatND(const KxArr* arr, KxMatND* header, int* coi) {
    constexpr const char* self = "kxGetMatND";
    // Cleared first, since only the path for images writes it later.
    if (coi) *coi = 0;
    KX_RequireIn(self, arr && header, Error::NullPointer, "NULL array pointer is passed");
    if (KxMatND* const nd = as<KxMatND>(arr)) {
        KX_RequireIn(self, nd->data, Error::NullPointer, "The matrix has NULL data pointer");
        return nd;
    }
    KxMat stub;
    // The stub may die with this function, because its fields are copied into `header` and no
    // pointer to it is kept.
    const KxMat* const mat = as<ZebImage>(arr) ? kxGetMat(arr, &stub, coi, 0) : as<KxMat>(arr);
    KX_RequireIn(self, hasElements(mat), Error::BadArgument, "Unrecognized or unsupported array type");
    KX_RequireIn(self, mat->data, Error::NullPointer, "Input array has NULL data pointer");
    // The kind is replaced, for as<KxMatND> to recognize the header, while element type and
    // continuity are carried over.
    header->type = kindWord<KxMatND> | (mat->type & (KX_MAT_TYPE_MASK | Mat::CONTINUITY_BIT));
    header->dims = 2;
    // The view borrows the elements: it has no count to release, and the array must outlive it.
    header->refcount = nullptr;
    header->headerRefcount = 0;
    header->data = mat->data;
    header->dim[0] = {mat->rows, mat->rows > 1 ? static_cast<int>(rowStep(*mat)) : mat->step};
    header->dim[1] = {mat->cols, KX_ELEM_SIZE(mat->type)};
    return header;
}

ZebImage* kxGetImage(const KxArr* arr, ZebImage* header) {
    KX_Require(header, Error::NullPointer, "");
    if (ZebImage* const image = as<ZebImage>(arr)) return image;
    const KxMat* const mat = as<KxMat>(arr);
    KX_Require(hasElements(mat), Error::BadFlag, "");
    KX_Require(mat->data, Error::NullPointer, "");
    const int type = mat->type;
    kxInitImageHeader(header, {mat->cols, mat->rows}, imageDepthCode(KX_MAT_DEPTH(type)), KX_MAT_CN(type), 0, 4);
    // The step of the matrix is handed over with the data, since its rows may be padded
    // differently from those the new header was set up for.
    kxSetData(header, mat->data, static_cast<int>(rowStep(*mat)));
    return header;
}

// Parts of a matrix

namespace {

// A copy, since the header of the view may be that of the array: then it still owns the elements.
KxMat sourceOf(const KxArr* arr, const KxMat* header, const char* function) {
    KX_RequireIn(function, header, Error::NullPointer, "");
    KxMat stub;
    KxMat mat = *kxGetMat(arr, &stub, nullptr, 0);
    // Settled once here, so that the functions below can multiply the step and add to it directly.
    mat.step = static_cast<int>(rowStep(mat));
    // Another header gets no reference count: no reference was added for it, so releasing it must
    // not give up one that belongs to the array.
    if (arr != header) mat.refcount = nullptr;
    return mat;
}

// Callers compute the step in 64 bits and narrow it here: a step of 1500000000 bytes taken for
// every 2nd row gives 3000000000, which is over INT_MAX and refused.
int checkedStep(int64 step, const char* function) {
    KX_RequireIn(function, step <= INT_MAX, Error::OutOfRange, "The array is too big");
    return static_cast<int>(step);
}

// An empty range is allowed inside the array but not at its end: of 5 rows, 2 to 2 passes and 5 to
// 5 doesn't. An array of size 0 has no valid range at all.
bool inRange(int start, int end, int size) { return 0 <= start && start < size && start <= end && end <= size; }

uchar* addressOf(const KxMat& mat, int row, int col) {
    // Widened before multiplying, as offsets may exceed an int: row 50000 with a step of 60000
    // lies 3000000000 bytes in.
    return static_cast<uchar*>(mat.data) + static_cast<ptrdiff_t>(row) * mat.step +
           static_cast<ptrdiff_t>(col) * KX_ELEM_SIZE(mat.type);
}

}  // namespace

// Makes `header` a view of the rectangle; the step stays that of the whole matrix. The header
// keeps its own headerRefcount here, while kxGetRows, kxGetCols and kxGetDiag set it to 0.
KxMat* kxGetSubRect(const KxArr* arr, KxMat* header, KxRect rect) {
    const KxMat mat = sourceOf(arr, header, __func__);
    KX_Require(rect.x >= 0 && rect.y >= 0 && rect.width >= 0 && rect.height >= 0, Error::BadSize, "");
    // Compared by subtraction because x + width could overflow. An empty rectangle on the far edge
    // passes.
    KX_Require(rect.width <= mat.cols - rect.x && rect.height <= mat.rows - rect.y, Error::BadSize, "");
    // Up to one row has no gaps. More rows are continuous only if they take the full width of a
    // continuous matrix: 3 of 4 columns leave a gap of one element after each row.
    const bool continuous = rect.height <= 1 || (rect.width == mat.cols && mat.type & Mat::CONTINUITY_BIT);
    *header = {setContinuous(mat.type, continuous), mat.step,    mat.refcount, header->headerRefcount,
               addressOf(mat, rect.y, rect.x),      rect.height, rect.width};
    return header;
}

KxMat* kxGetRows(const KxArr* arr, KxMat* header, int start, int end, int delta) {
    const KxMat mat = sourceOf(arr, header, __func__);
    // A positive delta also keeps the division below from dividing by zero.
    KX_Require(inRange(start, end, mat.rows) && delta > 0, Error::OutOfRange, "");
    // Rounded up, so that the last partial stride still yields a row: from 1 to 8 by 3 gives (7 +
    // 2) / 3 = 3 rows, namely 1, 4 and 7. The sum is taken in 64 bits because a large delta would
    // overflow an int.
    const int rows = static_cast<int>((static_cast<int64>(end) - start + delta - 1) / delta);
    const int step = rows > 1 ? checkedStep(static_cast<int64>(mat.step) * delta, __func__) : 0;
    // Skipped rows are gaps, so a stride over 1 ends continuity unless one row or none is left.
    const bool continuous = rows == 1 || (mat.type & Mat::CONTINUITY_BIT && (delta == 1 || rows < 1));
    *header = {setContinuous(mat.type, continuous), step, mat.refcount, 0, addressOf(mat, start, 0), rows, mat.cols};
    return header;
}

KxMat* kxGetCols(const KxArr* arr, KxMat* header, int start, int end) {
    const KxMat mat = sourceOf(arr, header, __func__);
    KX_Require(inRange(start, end, mat.cols), Error::OutOfRange, "");
    const int cols = end - start;
    // Fewer columns leave gaps between rows, which matters only if there are at least two rows.
    const bool continuous = mat.type & Mat::CONTINUITY_BIT && (cols == mat.cols || mat.rows <= 1);
    *header = {
        setContinuous(mat.type, continuous), mat.step, mat.refcount, 0, addressOf(mat, 0, start), mat.rows, cols};
    return header;
}

// Shows a diagonal as a matrix of one column. Positive numbers count to the right of the main
// diagonal, negative ones below it.
KxMat* kxGetDiag(const KxArr* arr, KxMat* header, int diag) {
    const KxMat mat = sourceOf(arr, header, __func__);
    // With 3 rows and 5 columns, diagonal -1 has min(2, 5) = 2 elements and diagonal 3 has min(2,
    // 3) = 2. One that misses the matrix comes out at 0 or less and is refused before an address
    // is formed.
    const int length = diag < 0 ? std::min(mat.rows + diag, mat.cols) : std::min(mat.cols - diag, mat.rows);
    KX_Require(length > 0, Error::OutOfRange, "");
    uchar* const first = diag < 0 ? addressOf(mat, -diag, 0) : addressOf(mat, 0, diag);
    // The next element is one row down and one to the right: with a step of 20 bytes and elements
    // of 4 that is 24.
    const int64 next = static_cast<int64>(mat.step) + KX_ELEM_SIZE(mat.type);
    const int step = length > 1 ? checkedStep(next, __func__) : mat.step;
    *header = {setContinuous(mat.type, length == 1), step, mat.refcount, 0, first, length, 1};
    return header;
}

// The same elements in another shape

KxMat* kxReshape(const KxArr* arr, KxMat* header, int newCn, int newRows) {
    KX_Require(header, Error::NullPointer, "");
    // Saved because the copy of *src below would overwrite it with the count of the source.
    const int headerRefcount = header->headerRefcount;
    int coi = 0;
    // `header` doubles as scratch space: for an image or nD array src is `header` itself. For a
    // matrix src is arr, which may also be `header`; then the matrix is reshaped in place and
    // keeps its reference count.
    const KxMat* const src = kxGetMat(arr, header, &coi, 1);
    KX_Require(coi == 0, Error::BadChannelOfInterest, "COI is not supported");
    KX_Require(0 <= newCn && newCn <= 4, Error::BadChannels, "");
    if (src != header) {
        *header = *src;
        header->refcount = nullptr;
        header->headerRefcount = headerRefcount;
    }

    const int cn = KX_MAT_CN(src->type);
    if (newCn == 0) newCn = cn;
    // Width and total count single channel values, not elements, so they stay valid when the
    // number of channels changes.
    int64 width = static_cast<int64>(header->cols) * cn;
    const int64 total = width * header->rows;
    // If a row can't be split into the new elements, the rows are regrouped: 4 rows of 3 values
    // with newCn 2 become 12 / 2 = 6 rows of one element.
    if (newRows == 0 && width % newCn != 0) newRows = static_cast<int>(total / newCn);
    if (newRows != 0 && newRows != header->rows) {
        // New rows run across the ends of old ones, so there must be no gaps. A change of channels
        // within each row doesn't need this.
        KX_Require(header->type & Mat::CONTINUITY_BIT, Error::BadStep,
                   "The matrix is not continuous, thus its number of rows can not be changed");
        KX_Require(0 < newRows && newRows <= total, Error::OutOfRange, "Bad new number of rows");
        KX_Require(total % newRows == 0, Error::BadArgument,
                   "The total number of matrix elements is not divisible by the new number of rows");
        width = total / newRows;
        header->rows = newRows;
        header->step = static_cast<int>(width * KX_ELEM_SIZE1(header->type));
    }
    KX_Require(width % newCn == 0, Error::BadChannels,
               "The total width is not divisible by the new number of channels");
    header->cols = static_cast<int>(width / newCn);
    header->type = setChannels(header->type, newCn);
    return header;
}

namespace {

// The same channels over another matrix shape. `sizes` may name rows and columns.
KxMat reshaped(const KxMat& mat, int newCn, int newDims, const int* sizes) {
    constexpr const char* self = "kxReshapeMatND";
    int64 width = static_cast<int64>(mat.cols) * KX_MAT_CN(mat.type);
    const int64 total = width * mat.rows;
    // Without sizes, the rows stay unless one dimension is wanted or an element is wider than a
    // row; then each element gets a row of its own. A 2 by 3 matrix with newCn 6 becomes 6 / 6 = 1
    // row.
    const int64 rows = sizes ? sizes[0] : newDims == 1 || newCn > width ? total / newCn : mat.rows;
    if (rows != mat.rows) {
        KX_RequireIn(self, mat.type & Mat::CONTINUITY_BIT, Error::BadStep,
                     "The matrix is not continuous so the number of rows can not be changed");
        KX_RequireIn(self, rows > 0 && total % rows == 0, Error::BadArgument,
                     "The total number of matrix elements is not divisible by the new number of rows");
        width = total / rows;
    }
    const int64 cols = width / newCn;
    // Also catches a rounded quotient above: 6 values with newCn 4 give 1 row of width 6, which 4
    // doesn't divide. Given sizes must fit exactly, so 12 values as 3 by 5 fail, the width being
    // 4.
    KX_RequireIn(self, width % newCn == 0 && (!sizes || cols == sizes[1]), Error::BadArgument,
                 "The total matrix width is not divisible by the new number of columns");
    const int64 packed = width * KX_ELEM_SIZE1(mat.type);
    // Unchanged rows may have gaps and keep their distance; regrouped ones are packed.
    const int64 step = rows <= 1 ? 0 : rows == mat.rows ? rowStep(mat) : packed;
    return {setChannels(mat.type, newCn), static_cast<int>(step), nullptr, 0, mat.data,
            static_cast<int>(rows),       static_cast<int>(cols)};
}

// The same elements over other sizes.
void setSizes(KxMatND& nd, int newDims, const int* newSizes) {
    constexpr const char* self = "kxReshapeMatND";
    KX_RequireIn(self, nd.type & Mat::CONTINUITY_BIT, Error::BadArgument, "Non-continuous nD arrays are not supported");
    const int64 total = static_cast<int64>(countElements(nd));
    int64 newTotal = 1;
    for (int i = 0; i < newDims; i++) {
        KX_RequireIn(self, newSizes[i] > 0, Error::BadSize, "One of new dimension sizes is non-positive");
        // Sizes are positive, so a product that has passed the total can't come back to it.
        // Capping it at total + 1 keeps the mismatch and stops the growth.
        newTotal = std::min(newTotal * newSizes[i], total + 1);  // too many are too many
    }
    KX_RequireIn(self, total == newTotal, Error::BadSize,
                 "Number of elements in the original and reshaped array is different");
    // Changed only now, since counting the elements needed the old dimensions.
    nd.dims = newDims;
    int step = KX_ELEM_SIZE(nd.type);
    // From the last dimension back, each step is the size in bytes of all that lies inside: 2 by 3
    // by 4 elements of 4 bytes get steps 48, 16 and 4.
    for (int i = newDims - 1; i >= 0; i--) {
        nd.dim[i].size = newSizes[i];
        nd.dim[i].step = step;
        step *= newSizes[i];
    }
}

// The same numbers in elements of another size.
void setLastChannels(KxMatND& nd, int newCn) {
    // The last dimension covers the same bytes as before, so the other steps stay right: 6
    // elements of 1 channel become 2 of 3. newCn isn't 0 here, because kxReshapeMatND refuses a
    // call that changes nothing.
    auto& last = nd.dim[nd.dims - 1];
    const int64 width = static_cast<int64>(last.size) * KX_MAT_CN(nd.type);
    KX_RequireIn("kxReshapeMatND", width % newCn == 0, Error::BadArgument,
                 "The last dimension full size is not divisible by new number of channels");
    nd.type = setChannels(nd.type, newCn);
    last.size = static_cast<int>(width / newCn);
    last.step = KX_ELEM_SIZE(nd.type);
}

}  // namespace

KxArr* kxReshapeMatND(const KxArr* arr, int headerSize, KxArr* header, int newCn, int newDims, const int* newSizes) {
    KX_Require(arr && header, Error::NullPointer, "NULL pointer to array or destination header");
    KX_Require(newCn != 0 || newDims != 0, Error::BadArgument, "None of array parameters is changed: dummy call?");
    // Zero stands for "keep" in both newDims and newCn.
    const int dims = newDims ? newDims : kxGetDims(arr, nullptr);
    KX_Require(1 <= dims && dims <= KX_MAX_DIM, Error::OutOfRange, "Non-positive or too large number of dimensions");
    if (newDims <= 1) newSizes = nullptr;
    KX_Require(newSizes || newDims <= 1, Error::NullPointer, "New dimension sizes are not specified");
    KX_Require(0 <= newCn && newCn <= KX_CN_MAX, Error::BadChannels, "");

    // The view is made beside the header, which may be that of the array itself: then it still owns the elements.
    int coi = 0;
    KxMat mat;
    KxMatND nd;
    if (dims <= 2) {
        KX_Require(headerSize == sizeof mat || headerSize == sizeof nd, Error::BadArgument,
                   "The output header should be KxMat or KxMatND");
        // mat serves as scratch for the source and then as the result. That works because
        // reshaped() returns a new header before mat is assigned.
        const KxMat* const src = kxGetMat(arr, &mat, &coi, 1);
        mat = reshaped(*src, newCn ? newCn : KX_MAT_CN(src->type), newDims, newSizes);
        // Both forms are prepared, as the caller may have passed either kind of header.
        getMatND(&mat, &nd, nullptr);
        // A single dimension is the column of rows that reshaped() made, so dropping the second
        // one loses nothing.
        if (newDims > 0) nd.dims = newDims;
    } else {
        KX_Require(headerSize == sizeof nd, Error::BadSize, "The output header should be KxMatND");
        const KxMatND* const src = as<KxMatND>(arr);
        if (newSizes) {
            KX_Require(newCn == 0, Error::BadArgument,
                       "Simultaneous change of shape and number of channels is not supported. "
                       "Do it by 2 separate calls");
            // Matrices and images are welcome here, as getMatND gives them two dimensions. Without
            // new sizes the array must itself be a KxMatND.
            nd = *getMatND(arr, &nd, &coi);
            setSizes(nd, newDims, newSizes);
        } else {
            KX_Require(src && src->data, Error::BadArgument, "The input array must be KxMatND");
            nd = *src;
            setLastChannels(nd, newCn);
        }
    }
    const auto fill = [&](auto* result, const auto& view) {
        // The ownership fields are read before the view overwrites them. Only a header reshaped in
        // place keeps them; a separate one borrows the elements.
        const bool own = result == arr;
        int* const refcount = own ? result->refcount : nullptr;
        const int headerRefcount = own ? result->headerRefcount : 0;
        *result = view;
        result->refcount = refcount;
        result->headerRefcount = headerRefcount;
    };
    if (headerSize == sizeof mat)
        fill(static_cast<KxMat*>(header), mat);
    else
        fill(static_cast<KxMatND*>(header), nd);
    KX_Require(coi == 0, Error::BadChannelOfInterest, "COI is not supported by this operation");
    return header;
}

// Shapes

static int sizeOf(const KxArr* arr, int i) {
    // Checks neither kind nor index: callers have made sure that arr is one of the four kinds and
    // i is below its number of dimensions. Index 0 is the height.
    if (const KxMat* const mat = as<KxMat>(arr)) return i ? mat->cols : mat->rows;
    if (const KxMatND* const nd = as<KxMatND>(arr)) return nd->dim[i].size;
    if (const KxSparseMat* const sparse = as<KxSparseMat>(arr)) return sparse->size[i];
    const ZebImage* const image = as<ZebImage>(arr);
    return i ? image->width : image->height;
}

int kxGetElemType(const KxArr* arr) {
    if (const KxMat* const mat = as<KxMat>(arr); hasElements(mat)) return KX_MAT_TYPE(mat->type);
    if (const KxMatND* const nd = as<KxMatND>(arr)) return KX_MAT_TYPE(nd->type);
    if (const KxSparseMat* const sparse = as<KxSparseMat>(arr)) return KX_MAT_TYPE(sparse->type);
    const ZebImage* const image = asFullImage(arr);
    KX_Require(image, Error::BadArgument, unsupportedArray);
    return KX_MAKETYPE(depthOfImage(*image), image->channels);
}

// `sizes` may be null, or else needs room for as many entries as are returned. An image reports
// its full size here even if it has a ROI, unlike in kxGetDimSize and kxGetSize.
int kxGetDims(const KxArr* arr, int* sizes) {
    int dims = 2;
    if (const KxMatND* const nd = as<KxMatND>(arr)) {
        dims = nd->dims;
    } else if (const KxSparseMat* const sparse = as<KxSparseMat>(arr)) {
        dims = sparse->dims;
    } else {
        KX_Require(hasElements(as<KxMat>(arr)) || asFullImage(arr), Error::BadArgument, unsupportedArray);
    }
    for (int i = 0; sizes && i < dims; i++) sizes[i] = sizeOf(arr, i);
    return dims;
}

int kxGetDimSize(const KxArr* arr, int index) {
    const ZebImage* const image = asFullImage(arr);
    KX_Require(asFullMat(arr) || as<KxMatND>(arr) || as<KxSparseMat>(arr) || image, Error::BadArgument,
               unsupportedArray);
    const int dims = kxGetDims(arr, nullptr);
    KX_Require(0 <= index && index < dims, Error::OutOfRange, "bad dimension index");
    // The ROI takes precedence over the full size that sizeOf would give.
    if (image && image->roi) return index ? image->roi->width : image->roi->height;
    return sizeOf(arr, index);
}

// Width comes first, the reverse of the order in kxGetDims. Arrays of other kinds are refused,
// even if they have two dimensions.
KxSize kxGetSize(const KxArr* arr) {
    if (const KxMat* const mat = as<KxMat>(arr); mat && mat->rows >= 0 && mat->cols >= 0) return {mat->cols, mat->rows};
    const ZebImage* const image = as<ZebImage>(arr);
    KX_Require(image, Error::BadArgument, "Array should be KxMat or ZebImage");
    const KxRect region = kxGetImageROI(image);
    return {region.width, region.height};
}
