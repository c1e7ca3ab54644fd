// Matrix headers of the C interface, and the elements that they own or view.
//
// The elements that a header owns lie in one block behind the number of its owners, which the library only lowers:
// callers that share a block among headers raise it.
#include "core/src/legacy/arrays_c.hpp"
#include "core/src/legacy/images_c.hpp"

using namespace kx;

namespace {

// Bytes from row to row without gaps.
int packedStep(int cols, int type, const char* function) {
    // Multiplied in 64 bits, since the check would come too late for an int: 100000000 columns of
    // 32 bytes need 3200000000 and are refused.
    const int64 step = static_cast<int64>(cols) * KX_ELEM_SIZE(type);
    KX_RequireIn(function, step <= INT_MAX, Error::OutOfRange, "The array is too big");
    return static_cast<int>(step);
}

// The continuity of a matrix promises that its bytes can be counted in an int.
void setType(KxMat& mat, int type) {
    // A single row has nothing behind it that a gap could separate, so its step does not matter.
    const bool packed = mat.rows == 1 || mat.step == static_cast<int64>(mat.cols) * KX_ELEM_SIZE(type);
    // 60000 rows of 40000 bytes are 2400000000, beyond an int, so such a matrix is not marked
    // continuous even without gaps.
    const bool continuous = packed && static_cast<int64>(mat.step) * mat.rows <= INT_MAX;
    mat.type = kindWord<KxMat> | KX_MAT_TYPE(type) | (continuous ? Mat::CONTINUITY_BIT : 0);
}

// Lays the elements out without gaps and returns how many bytes they take.
int64 packSteps(KxMatND& mat, const char* function) {
    int64 step = KX_ELEM_SIZE(mat.type);
    // From the last dimension to the first: sizes 2, 3, 4 of four-byte elements get the steps 48,
    // 16 and 4, and 96 is returned. Each step must fit an int, but the total need not; the caller
    // decides what that means.
    for (int i = mat.dims - 1; i >= 0; i--) {
        KX_RequireIn(function, step <= INT_MAX, Error::OutOfRange, "The array is too big");
        mat.dim[i].step = static_cast<int>(step);
        step *= mat.dim[i].size;
    }
    return step;
}

template <class Header>
void createElements(Header& header, size_t bytes) {
    // The count of owners stands at the very start, as the release frees the block by that
    // pointer. The data begins at the next multiple of 64 behind it: for a block at 1000, 1000 + 4
    // + 63 = 1067 is rounded down to 1024. The extra bytes cover the largest shift.
    constexpr size_t alignment = 64;
    uchar* const block = static_cast<uchar*>(kxAlloc(sizeof(int) + alignment + bytes));
    header.refcount = reinterpret_cast<int*>(block);
    *header.refcount = 1;
    const uintptr_t first = reinterpret_cast<uintptr_t>(block + sizeof(int) + alignment - 1);
    header.data = reinterpret_cast<void*>(first & ~(alignment - 1));
}

template <class Header>
void releaseElements(Header& header) {
    if (!header.data) return;
    header.data = nullptr;
    // Elements without a count belong to somebody else and are merely forgotten. Otherwise the
    // last owner frees the block, and the header ends up empty either way.
    if (header.refcount && --*header.refcount == 0) kxFree_(header.refcount);
    header.refcount = nullptr;
}

// Tells the kind by the header, so kxReleaseMat also takes a KxMatND passed as a KxMat. A header
// that is neither raises an error and is not freed.
void releaseMatrix(KxArr* arr) {
    if (KxMatND* const nd = as<KxMatND>(arr)) {
        releaseElements(*nd);
    } else {
        KxMat* const mat = as<KxMat>(arr);
        KX_RequireIn("kxReleaseMat", mat && mat->rows >= 0 && mat->cols >= 0, Error::BadFlag, "");
        releaseElements(*mat);
    }
    kxFree_(arr);
}

void requireDims(int dims, const char* function) {
    KX_RequireIn(function, 1 <= dims && dims <= KX_MAX_DIM, Error::OutOfRange,
                 "non-positive or too large number of dimensions");
}

}  // namespace

KxMat* kxInitMatHeader(KxMat* mat, int rows, int cols, int type, void* data, int step) {
    KX_Require(mat, Error::NullPointer, "");
    KX_Require(rows >= 0 && cols >= 0, Error::BadSize, "Non-positive cols or rows");
    *mat = {static_cast<int>(kindWord<KxMat>) | KX_MAT_TYPE(type), step, nullptr, 0, data, rows, cols};
    const int packed = packedStep(cols, type, __func__);
    // Both values ask for rows without gaps. A step given explicitly must at least hold a row, so
    // that rows do not overlap.
    if (step == 0 || step == KX_AUTOSTEP) mat->step = packed;
    KX_Require(mat->step >= packed, Error::BadStep, "");
    // Comes last because continuity depends on the final step. The count of owners stays null, so
    // the data remains the caller's to free.
    setType(*mat, type);
    return mat;
}

KxMat* kxCreateMatHeader(int rows, int cols, int type) {
    KX_Require(rows >= 0 && cols >= 0, Error::BadSize, "Non-positive width or height");
    // Holds the header until it is filled, so a refused size or type does not leak it.
    Block<KxMat> mat = allocate<KxMat>();
    kxInitMatHeader(mat.get(), rows, cols, type, nullptr, 0);
    mat->headerRefcount = 1;
    return mat.release();
}

KxMat* kxCreateMat(int rows, int cols, int type) {
    Owned<KxMat> mat(kxCreateMatHeader(rows, cols, type));
    // For a matrix without rows or columns this allocates nothing, and the data pointer stays
    // null.
    kxCreateData(mat.get());
    return mat.release();
}

KxMat* kxCloneMat(const KxMat* src) {
    KX_Require(hasElements(as<KxMat>(src)), Error::BadArgument, "Bad KxMat header");
    // The new header is packed whatever the step of the source, so gaps are not carried over. A
    // source without data gives a header without data.
    Owned<KxMat> mat(kxCreateMatHeader(src->rows, src->cols, src->type));
    if (src->data) {
        kxCreateData(mat.get());
        kxarrToMat(src).copyTo(kxarrToMat(mat.get()));
    }
    return mat.release();
}

void kxReleaseMat(KxMat** mat) {
    KX_Require(mat, Error::BadHeader, "");
    if (*mat) releaseMatrix(*mat);
    *mat = nullptr;
}

KxMatND* kxInitMatNDHeader(KxMatND* mat, int dims, const int* sizes, int type, void* data) {
    KX_Require(mat, Error::NullPointer, "NULL matrix header pointer");
    KX_Require(sizes, Error::NullPointer, "NULL <sizes> pointer");
    // Has to come before the sizes are written, as the header has room for KX_MAX_DIM of them.
    requireDims(dims, __func__);
    mat->type = kindWord<KxMatND> | KX_MAT_TYPE(type);
    mat->dims = dims;
    mat->refcount = nullptr;
    mat->headerRefcount = 0;
    mat->data = data;
    for (int i = 0; i < dims; i++) {
        KX_Require(sizes[i] >= 0, Error::BadSize, "one of dimesion sizes is non-positive");
        mat->dim[i].size = sizes[i];
    }
    // Steps that fit may still add up to more bytes than an int can count; such an array is
    // accepted but not marked continuous.
    if (packSteps(*mat, __func__) <= INT_MAX) mat->type |= Mat::CONTINUITY_BIT;
    return mat;
}

KxMatND* kxCreateMatNDHeader(int dims, const int* sizes, int type) {
    requireDims(dims, __func__);
    Block<KxMatND> mat = allocate<KxMatND>();
    kxInitMatNDHeader(mat.get(), dims, sizes, type, nullptr);
    mat->headerRefcount = 1;
    return mat.release();
}

KxMatND* kxCreateMatND(int dims, const int* sizes, int type) {
    Owned<KxMatND> mat(kxCreateMatNDHeader(dims, sizes, type));
    kxCreateData(mat.get());
    return mat.release();
}

KxMatND* kxCloneMatND(const KxMatND* src) {
    KX_Require(as<KxMatND>(src), Error::BadArgument, "Bad KxMatND header");
    // Guards the local array of sizes, which has just that many places.
    KX_Assert(src->dims <= KX_MAX_DIM);
    int sizes[KX_MAX_DIM];
    for (int i = 0; i < src->dims; i++) sizes[i] = src->dim[i].size;
    Owned<KxMatND> mat(kxCreateMatNDHeader(src->dims, sizes, src->type));
    if (src->data) {
        kxCreateData(mat.get());
        // The data can still be null here: kxCreateData leaves an array alone whose first size is
        // 0.
        if (mat->data) kxarrToMat(src).copyTo(kxarrToMat(mat.get()));
    }
    return mat.release();
}

// The elements of any dense array

void kxCreateData(KxArr* arr) {
    if (KxMat* const mat = as<KxMat>(arr)) {
        KX_Require(mat->rows >= 0 && mat->cols >= 0, Error::BadArgument, unsupportedArray);
        if (!hasElements(mat)) return;
        // Allocating over existing data would lose the only pointer to it, so it has to be
        // released first.
        KX_Require(!mat->data, Error::Unspecified, alreadyAllocated);
        // A step that was set before is kept, gaps included, and every row gets that many bytes.
        const int packed = packedStep(mat->cols, mat->type, __func__), step = mat->step ? mat->step : packed;
        KX_Require(step >= packed, Error::BadStep, "");
        createElements(*mat, static_cast<size_t>(step) * mat->rows);
    } else if (KxMatND* const nd = as<KxMatND>(arr)) {
        if (nd->dim[0].size == 0) return;
        KX_Require(!nd->data, Error::Unspecified, alreadyAllocated);
        size_t bytes = KX_ELEM_SIZE(nd->type);
        for (int i = 0; i < nd->dims; i++)
            bytes = std::max(bytes, static_cast<size_t>(nd->dim[i].size) * nd->dim[i].step);
        createElements(*nd, bytes);
    } else {
        createPixels(arr);
    }
}

void kxSetData(KxArr* arr, void* data, int step) {
    if (KxMat* const mat = as<KxMat>(arr); hasElements(mat)) {
        // Lets go of the old elements and their count before the step is checked, so the header
        // has no data if the step is refused. The new data gets no count and stays the caller's.
        releaseElements(*mat);
        const int packed = packedStep(mat->cols, mat->type, __func__);
        if (step == 0 || step == KX_AUTOSTEP) step = packed;
        KX_Require(!data || step >= packed, Error::BadStep, "");
        mat->step = step;
        mat->data = data;
        setType(*mat, mat->type);
    } else if (KxMatND* const nd = as<KxMatND>(arr)) {
        releaseElements(*nd);
        KX_Require(step == KX_AUTOSTEP, Error::BadStep, "For multidimensional array only KX_AUTOSTEP is allowed here");
        nd->data = data;
        // The layout is computed afresh from the sizes, so the data must lie without gaps.
        packSteps(*nd, __func__);
    } else {
        setPixels(arr, data, step);
    }
}

void kxReleaseData(KxArr* arr) {
    if (KxMat* const mat = as<KxMat>(arr); hasElements(mat)) {
        releaseElements(*mat);
    } else if (KxMatND* const nd = as<KxMatND>(arr)) {
        releaseElements(*nd);
    } else {
        releasePixels(arr);
    }
}

void kxGetRawData(const KxArr* arr, uchar** data, int* step, KxSize* size) {
    // Each of the three results may be left out by passing null.
    const auto tell = [&](void* data_, int step_, KxSize size_) {
        if (data) *data = static_cast<uchar*>(data_);
        if (step) *step = step_;
        if (size) *size = size_;
    };
    if (const KxMat* const mat = asFullMat(arr)) {
        tell(mat->data, mat->step, {mat->cols, mat->rows});
    } else if (const ZebImage* const image = asFullImage(arr)) {
        const ImageRegion region = regionOfPixels(*image, __func__);
        tell(region.data, image->rowStep, {region.width, region.height});
    } else {
        const KxMatND* const nd = as<KxMatND>(arr);
        KX_Require(nd && nd->data, Error::BadArgument, unsupportedArray);
        KX_Require(nd->type & Mat::CONTINUITY_BIT, Error::BadArgument, "Only continuous nD arrays are supported here");
        const int total = static_cast<int>(countElements(*nd));
        tell(nd->data, nd->dim[0].step, nd->dims == 2 ? KxSize{nd->dim[1].size, nd->dim[0].size} : KxSize{1, total});
    }
}

// Any array that owns its elements

void kxRelease(void** object) {
    KX_Require(object, Error::NullPointer, "NULL double pointer");
    if (!*object) return;
    // The release functions clear just the local copy of the pointer, so the caller's is set to
    // null separately, after the release has gone through.
    if (KxMat* mat = asFullMat(*object)) {
        kxReleaseMat(&mat);
    } else {
        ZebImage* image = asFullImage(*object);
        KX_Require(image, Error::Unspecified, "Unknown object type");
        kxReleaseImage(&image);
    }
    *object = nullptr;
}

void* kxClone(const void* object) {
    KX_Require(object, Error::NullPointer, "NULL structure pointer");
    if (const KxMat* const mat = asFullMat(object)) return kxCloneMat(mat);
    const ZebImage* const image = asFullImage(object);
    KX_Require(image, Error::Unspecified, "Unknown object type");
    return kxCloneImage(image);
}

// Lets `Owned` give back the elements together with the header when a step after the creation
// fails.
template <>
void DefaultDeleter<KxMat>::operator()(KxMat* mat) const {
    kxReleaseMat(&mat);
}
template <>
void DefaultDeleter<KxMatND>::operator()(KxMatND* mat) const {
    // kxReleaseMat expects a pointer to a KxMat pointer, so this calls the shared routine directly
    // and tests for null itself.
    if (mat) releaseMatrix(mat);
}
