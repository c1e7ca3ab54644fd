// Single elements of any C array.
#include "core/src/copying/copy.hpp"
#include "core/src/legacy/images_c.hpp"
#include "core/src/legacy/sparse_c.hpp"
#include "core/src/numbers/tables.hpp"
#include "kestrix2/core/saturate.hpp"

using namespace kx;

namespace {

// Pixels and the values of their channels. There is no entry for half precision.
template <class T>
void load(const void* pixel, double* values, int cn) {
    // Reads cn values of type T that lie side by side and widens them to double. The caller
    // vouches that `values` has room for cn of them: getReal passes a single double and a count of
    // 1.
    for (int i = 0; i < cn; i++) values[i] = static_cast<const T*>(pixel)[i];
}
template <class T>
void store(const double* values, void* pixel, int cn) {
    for (int i = 0; i < cn; i++) static_cast<T*>(pixel)[i] = saturate_cast<T>(values[i]);
}
// Both tables are indexed by depth and hold a null pointer for half precision. getReal and setReal
// test the entry before calling it; the raw data functions call straight through it, so
// requirePixel has to run first there.
constexpr auto loadPixel = byDepth([]<class T> { return load<T>; });
constexpr auto storePixel = byDepth([]<class T> { return store<T>; });

// What each `locate` hands back, so that the accessors below need not know the kind of array. A
// negative type is no error in itself: it becomes one when somebody asks for the type.
struct Element {
    uchar* data;  // null if it is not stored
    int type;     // negative if it is no pixel, see `typeOf`
};

// Only the image overload of `elementOf` can yield a negative type, since the others take theirs
// from a matrix type word.
int typeOf(const Element& element) {
    KX_RequireIn("kxPtr2D", element.type >= 0, Error::UnsupportedFormat, "");
    return element.type;
}

// Bytes to element i of `size` ones, `step` bytes apart.
ptrdiff_t offset(int i, int size, ptrdiff_t step, const char* function) {
    // One comparison covers both ends of the range: as unsigned, -1 becomes 4294967295 and is no
    // longer below the size. A size of 0 refuses every index.
    KX_RequireIn(function, static_cast<unsigned>(i) < static_cast<unsigned>(size), Error::OutOfRange,
                 "index is out of range");
    // The product has the type of `step`, so with 64-bit pointers row 50000 at 100000 bytes per
    // row gives 5000000000 and does not wrap as an int would.
    return i * step;
}

// Row and column are checked separately. In a matrix of 3 rows and 4 columns the place (0, 5) is
// refused, although its bytes would be those of (1, 1) if the rows are packed.
Element elementOf(const KxMat& mat, int i, int j, const char* function) {
    const ptrdiff_t row = offset(i, mat.rows, rowStep(mat), function);
    const ptrdiff_t column = offset(j, mat.cols, KX_ELEM_SIZE(mat.type), function);
    return {static_cast<uchar*>(mat.data) + row + column, KX_MAT_TYPE(mat.type)};
}

Element elementOf(const KxMatND& mat, const int* idx, const char* function) {
    uchar* p = static_cast<uchar*>(mat.data);
    // Reads one index per dimension and adds up their strides. With sizes 2, 3, 4 and four-byte
    // elements the steps are 48, 16 and 4, so the indices 1, 2, 3 lead to byte 48 + 32 + 12 = 92.
    for (int d = 0; d < mat.dims; d++) p += offset(idx[d], mat.dim[d].size, mat.dim[d].step, function);
    return {p, KX_MAT_TYPE(mat.type)};
}

// Indices count from the corner of the region that `regionOfPixels` returns and are checked
// against its size, not against that of the whole image.
Element elementOf(const ZebImage& image, int i, int j, const char* function) {
    const ImageRegion region = regionOfPixels(image, function);
    const ptrdiff_t row = offset(i, region.height, image.rowStep, function);
    const ptrdiff_t column = offset(j, region.width, pixelSize(image), function);
    // Where the channels are not interleaved, the neighbouring bytes belong to the next pixel of
    // the same plane, so the element has one channel whatever the image has.
    const int cn = image.dataOrder == ZEB_DATA_ORDER_PIXEL ? image.channels : 1;
    // A channel count outside 1 to 4 gives -1 instead of an error, so the address can still be had
    // by a caller who does not ask for the type.
    return {region.data + row + column, 1 <= cn && cn <= 4 ? KX_MAKETYPE(depthOfImage(image), cn) : -1};
}

// The matrix is not const because looking up an element may insert it. The type comes from the
// header and is valid even where the data pointer is null.
Element elementOf(KxSparseMat& mat, const int* idx, Missing missing) {
    return {sparseValue(&mat, idx, missing), KX_MAT_TYPE(mat.type)};
}

// Places by one, two, three or all indices. Of a sparse array only stored elements have one, unless `missing` has them
// created. `self` is named by errors about plain matrices and sparse arrays; all others name the functions for
// addresses.

const KxMat* withElements(const KxMat* mat, const char* function) {
    KX_RequireIn(function, hasElements(mat) && mat->data, Error::BadArgument, unsupportedArray);
    return mat;
}

// Also the last stop for arrays of an unknown kind: each `locate` tries KxMatND last, and the null
// from a failed `as` is refused here.
const KxMatND* withElements(const KxMatND* mat, const char* function) {
    KX_RequireIn(function, mat && mat->data, Error::BadArgument, unsupportedArray);
    return mat;
}

Element locate(const char* self, const KxArr* arr, Missing missing, int i, int j) {
    constexpr const char* ptr = "kxPtr2D";
    if (const KxMat* const mat = as<KxMat>(arr)) return elementOf(*withElements(mat, ptr), i, j, self);
    if (const ZebImage* const image = as<ZebImage>(arr)) {
        KX_RequireIn(ptr, image->imageData, Error::BadArgument, unsupportedArray);
        return elementOf(*image, i, j, ptr);
    }
    const int idx[] = {i, j};
    if (KxSparseMat* const mat = as<KxSparseMat>(arr)) {
        // `idx` holds two indices, so more dimensions would read past it. One dimension is let
        // through here; kxPtr2D itself insists on exactly two.
        KX_CheckIn(self, mat->dims <= 2, "((KxSparseMat*)arr)->dims <= 2");
        return elementOf(*mat, idx, missing);
    }
    const KxMatND* const mat = withElements(as<KxMatND>(arr), ptr);
    // `elementOf` reads as many indices as there are dimensions, so the count has to match the two
    // in `idx` before it is called.
    KX_RequireIn(ptr, mat->dims == 2, Error::OutOfRange, "index is out of range");
    return elementOf(*mat, idx, ptr);
}

// Plain matrices and images have no branch of their own here: they end in the KxMatND check and
// are refused as unsupported.
Element locate(const char* self, const KxArr* arr, Missing missing, int i, int j, int l) {
    constexpr const char* ptr = "kxPtr3D";
    const int idx[] = {i, j, l};
    if (KxSparseMat* const mat = as<KxSparseMat>(arr)) {
        KX_CheckIn(self, mat->dims <= 3, "((KxSparseMat*)arr)->dims <= 3");
        return elementOf(*mat, idx, missing);
    }
    const KxMatND* const mat = withElements(as<KxMatND>(arr), ptr);
    KX_RequireIn(ptr, mat->dims == 3, Error::OutOfRange, "index is out of range");
    return elementOf(*mat, idx, ptr);
}

// The indices of the k-th element; what is too much of k stays in the first one.
template <class SizeOf>
void countThrough(int k, int dims, SizeOf sizeOf, int* idx) {
    // Peels indices off from the last dimension, which runs fastest. With sizes 2, 3, 4 and k =
    // 17: 17 % 4 = 1 leaves 4, 4 % 3 = 1 leaves 1, so the indices are 1, 1, 1. For k = 30 they are
    // 2, 1, 2, and the 2 in front is beyond its size, which `offset` then refuses for dense
    // arrays.
    for (int d = dims - 1; d > 0; d--) {
        // A size of 0 would divide by zero. Counting it as 1 yields index 0, which `offset` still
        // refuses in a dense array.
        const int size = std::max(sizeOf(d), 1);
        idx[d] = k % size;
        k /= size;
    }
    idx[0] = k;
}

Element locate(const char* self, const KxArr* arr, Missing missing, int k) {
    constexpr const char* ptr = "kxPtr1D";
    int idx[KX_MAX_DIM];
    if (const KxMat* const mat = as<KxMat>(arr)) {
        withElements(mat, ptr);
        // Rows may have gaps between them, so k is split into row and column: with 4 columns k = 6
        // is row 1, column 2. A negative k fails in the range check of the row or the column.
        if (!(mat->type & Mat::CONTINUITY_BIT)) return elementOf(*mat, k / mat->cols, k % mat->cols, ptr);
        const int64 total = static_cast<int64>(mat->rows) * mat->cols;
        // `offset` takes an int, while 65536 rows of 65536 columns make 4294967296 elements. The
        // count is therefore formed in 64 bits and capped, and k, being an int itself, loses
        // nothing by that.
        const int size = static_cast<int>(std::min<int64>(total, INT_MAX));
        return {static_cast<uchar*>(mat->data) + offset(k, size, KX_ELEM_SIZE(mat->type), self),
                KX_MAT_TYPE(mat->type)};
    }
    if (const ZebImage* const image = as<ZebImage>(arr)) {
        // k counts through the region of interest if there is one, row by row at its width. The
        // width is tested before the division, and the row is checked later by `elementOf`.
        const int width = image->roi ? image->roi->width : image->width;
        KX_RequireIn(ptr, width > 0, Error::OutOfRange, "index is out of range");
        return locate(self, arr, missing, k / width, k % width);
    }
    if (KxSparseMat* const mat = as<KxSparseMat>(arr)) {
        countThrough(
            k, mat->dims, [=](int d) { return mat->size[d]; }, idx);
        // With more than one dimension the caller's choice is replaced by CreateZero, so even
        // kxGet1D and kxGetReal1D may add an element to such an array. With one dimension
        // `missing` is passed on as given.
        return elementOf(*mat, idx, mat->dims == 1 ? missing : Missing::CreateZero);
    }
    const KxMatND* const mat = withElements(as<KxMatND>(arr), ptr);
    countThrough(
        k, mat->dims, [=](int d) { return mat->dim[d].size; }, idx);
    return elementOf(*mat, idx, ptr);
}

// The name of the caller is not used: errors here name kxPtrND or, for matrices and images,
// kxPtr2D. Of their indices just the first two are read.
Element locate(const char*, const KxArr* arr, Missing missing, const int* idx) {
    constexpr const char* ptr = "kxPtrND";
    KX_RequireIn(ptr, idx, Error::NullPointer, "NULL pointer to indices");
    if (KxSparseMat* const mat = as<KxSparseMat>(arr)) return elementOf(*mat, idx, missing);
    if (as<KxMat>(arr) || as<ZebImage>(arr)) return locate("kxPtr2D", arr, missing, idx[0], idx[1]);
    return elementOf(*withElements(as<KxMatND>(arr), ptr), idx, ptr);
}

// What is done with an element. What can't be written is refused before a sparse array stores it.

template <class... Index>
uchar* address(const char* self, const KxArr* arr, int* type, Index... index) {
    // The caller may read or write through the address, so a missing sparse element is created
    // with a defined value first.
    const Element element = locate(self, arr, Missing::CreateZero, index...);
    if (type) *type = typeOf(element);
    return element.data;
}

template <class... Index>
KxScalar get(const char* self, const KxArr* arr, Index... index) {
    KxScalar value{};
    const Element element = locate(self, arr, Missing::Ignore, index...);
    // An element that a sparse array does not store leaves the scalar at zeros.
    if (element.data) kxRawDataToScalar(element.data, typeOf(element), &value);
    return value;
}

template <class... Index>
double getReal(const char* self, const KxArr* arr, Index... index) {
    double value = 0;
    const Element element = locate(self, arr, Missing::Ignore, index...);
    // Returns before the channels are looked at, so a missing element reads as 0 whatever the type
    // of the sparse array.
    if (!element.data) return value;
    KX_RequireIn(self, KX_MAT_CN(typeOf(element)) == 1, Error::BadChannels,
                 "kxGetReal* support only single-channel arrays");
    if (const auto loadOne = loadPixel[KX_MAT_DEPTH(element.type)]) loadOne(element.data, &value, 1);
    return value;
}

// Must hold before a pixel is moved through a KxScalar: the copying loops run over the channels
// without a limit of their own, and the depth refused here has a null entry in both tables.
void requirePixel(int type, const char* function) {
    KX_RequireIn(function, KX_MAT_CN(type) <= 4, Error::OutOfRange, "The number of channels must be 1, 2, 3 or 4");
    KX_RequireIn(function, KX_MAT_DEPTH(type) != KX_16F, Error::BadDepth, "");
}

template <class... Index>
void set(const char* self, KxArr* arr, const KxScalar& value, Index... index) {
    // Names the function that would refuse the same type for a dense array, so the error is the
    // same for both kinds.
    if (const KxSparseMat* const mat = as<KxSparseMat>(arr)) requirePixel(mat->type, "kxScalarToRawData");
    const Element element = locate(self, arr, Missing::Create, index...);
    // The final 0 keeps the write to this one element; extending it to 12 values would run over
    // its neighbours.
    kxScalarToRawData(&value, element.data, typeOf(element), 0);
}

void requireSingle(int type, const char* function) {
    KX_RequireIn(function, KX_MAT_CN(type) == 1, Error::BadChannels, "kxSetReal* support only single-channel arrays");
}

template <class... Index>
void setReal(const char* self, KxArr* arr, double value, Index... index) {
    if (const KxSparseMat* const mat = as<KxSparseMat>(arr)) requireSingle(mat->type, self);
    const Element element = locate(self, arr, Missing::Create, index...);
    // For sparse arrays this repeats the test above; for dense ones it is the first, as their type
    // is known only after the element is located.
    requireSingle(typeOf(element), self);
    if (const auto storeOne = storePixel[KX_MAT_DEPTH(element.type)]) storeOne(&value, element.data, 1);
}

}  // namespace

void kxScalarToRawData(const KxScalar* scalar, void* data, int type, int extendTo12) {
    KX_Require(scalar && data, Error::NullPointer, "");
    requirePixel(type, __func__);
    storePixel[KX_MAT_DEPTH(type)](scalar->val, data, KX_MAT_CN(type));
    // Repeats the pixel until 12 channel values are filled, so `data` needs room for them. 12 is
    // divisible by 1, 2, 3 and 4, so whole pixels fit: three one-byte channels are laid down four
    // times.
    if (extendTo12) repeatBytes(static_cast<uchar*>(data), KX_ELEM_SIZE(type), 12 * KX_ELEM_SIZE1(type));
}

void kxRawDataToScalar(const void* data, int type, KxScalar* scalar) {
    KX_Require(data && scalar, Error::NullPointer, "");
    requirePixel(type, __func__);
    *scalar = {};
    // Fills just the channels that exist. The scalar was cleared before, so a pixel of two
    // channels leaves the third and fourth value at 0.
    loadPixel[KX_MAT_DEPTH(type)](data, scalar->val, KX_MAT_CN(type));
}

uchar* kxPtr1D(const KxArr* arr, int k, int* type) { return address(__func__, arr, type, k); }
uchar* kxPtr2D(const KxArr* arr, int i, int j, int* type) {
    const KxSparseMat* const mat = as<KxSparseMat>(arr);
    KX_Check(!mat || mat->dims == 2, "((KxSparseMat*)arr)->dims == 2");
    return address(__func__, arr, type, i, j);
}
uchar* kxPtr3D(const KxArr* arr, int i, int j, int l, int* type) { return address(__func__, arr, type, i, j, l); }
uchar* kxPtrND(const KxArr* arr, const int* idx, int* type, int createNode, unsigned* hashValue) {
    KxSparseMat* const mat = as<KxSparseMat>(arr);
    // Without a sparse array `createNode` and `hashValue` have no effect, and `hashValue` is not
    // written. Null indices also go this way, because `locate` raises the error for them.
    if (!mat || !idx) return address(__func__, arr, type, idx);
    if (type) *type = KX_MAT_TYPE(mat->type);
    // The clamp keeps the cast within the values from -2 to 1, so a `createNode` of 5 counts as 1.
    // The type was told before, even if no element is found.
    return sparseValue(mat, idx, static_cast<Missing>(std::clamp(createNode, -2, 1)), hashValue);
}

KxScalar kxGet1D(const KxArr* arr, int k) { return get(__func__, arr, k); }
KxScalar kxGet2D(const KxArr* arr, int i, int j) { return get(__func__, arr, i, j); }
KxScalar kxGet3D(const KxArr* arr, int i, int j, int l) { return get(__func__, arr, i, j, l); }
KxScalar kxGetND(const KxArr* arr, const int* idx) { return get(__func__, arr, idx); }

double kxGetReal1D(const KxArr* arr, int k) { return getReal(__func__, arr, k); }
double kxGetReal2D(const KxArr* arr, int i, int j) { return getReal(__func__, arr, i, j); }
double kxGetReal3D(const KxArr* arr, int i, int j, int l) { return getReal(__func__, arr, i, j, l); }
double kxGetRealND(const KxArr* arr, const int* idx) { return getReal(__func__, arr, idx); }

void kxSet1D(KxArr* arr, int k, KxScalar value) { set(__func__, arr, value, k); }
void kxSet2D(KxArr* arr, int i, int j, KxScalar value) { set(__func__, arr, value, i, j); }
void kxSet3D(KxArr* arr, int i, int j, int l, KxScalar value) { set(__func__, arr, value, i, j, l); }
void kxSetND(KxArr* arr, const int* idx, KxScalar value) { set(__func__, arr, value, idx); }

void kxSetReal1D(KxArr* arr, int k, double value) { setReal(__func__, arr, value, k); }
void kxSetReal2D(KxArr* arr, int i, int j, double value) { setReal(__func__, arr, value, i, j); }
void kxSetReal3D(KxArr* arr, int i, int j, int l, double value) { setReal(__func__, arr, value, i, j, l); }
void kxSetRealND(KxArr* arr, const int* idx, double value) { setReal(__func__, arr, value, idx); }

void kxClearND(KxArr* arr, const int* idx) {
    // A sparse element is cleared by taking its node out, so later reads find nothing there and
    // give 0.
    if (KxSparseMat* const mat = as<KxSparseMat>(arr)) {
        KX_Require(idx, Error::NullPointer, "NULL pointer to indices");
        return removeNode(mat, idx);
    }
    int type;
    // Only dense arrays come here. The type is asked for because its size tells how many bytes
    // make up the element with all its channels.
    uchar* const element = kxPtrND(arr, idx, &type, 1, nullptr);
    std::memset(element, 0, KX_ELEM_SIZE(type));
}
