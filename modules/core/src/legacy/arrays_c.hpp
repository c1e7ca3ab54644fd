// What all functions over C headers share: telling the kinds apart, where the elements of an image lie, and results
// that must reach the caller.
#pragma once

#include <memory>

#include "kestrix2/core/error.hpp"
#include "kestrix2/core/legacy.hpp"

namespace kx {

namespace Error {
enum LegacyCode { BadHeader = -9, BadOrigin = -20, BadAlign = -21, BadRegion = -25 };
}

// What the first word of a header says: its upper half, or the whole word for an image.
template <class Header>
constexpr unsigned kindWord = 0;
template <>
inline constexpr unsigned kindWord<KxMat> = 0x42420000;
template <>
inline constexpr unsigned kindWord<KxMatND> = 0x42430000;
template <>
inline constexpr unsigned kindWord<KxSparseMat> = 0x42440000;
template <>
inline constexpr unsigned kindWord<KxSet> = 0x42980000;
template <>
inline constexpr unsigned kindWord<KxSeq> = 0x42990000;
template <>
inline constexpr unsigned kindWord<ZebImage> = sizeof(ZebImage);

// The array as a header of this kind; null if it is of another, or null itself. (Functions in C return what they take
// as constant, so this one drops it.)
template <class Header>
Header* as(const KxArr* arr) {
    constexpr unsigned word = kindWord<Header>, mask = word >> 16 ? 0xFFFF0000 : ~0u;
    const bool fits = arr && (*static_cast<const unsigned*>(arr) & mask) == word;
    return fits ? static_cast<Header*>(const_cast<KxArr*>(arr)) : nullptr;
}

constexpr const char* unsupportedArray = "unrecognized or unsupported array type";
constexpr const char* alreadyAllocated = "Data is already allocated";

inline bool hasElements(const KxMat* mat) { return mat && mat->rows > 0 && mat->cols > 0; }

// The matrix or image if it has elements at hand, else null.
inline KxMat* asFullMat(const KxArr* arr) {
    KxMat* const mat = as<KxMat>(arr);
    return hasElements(mat) && mat->data ? mat : nullptr;
}
inline ZebImage* asFullImage(const KxArr* arr) {
    ZebImage* const image = as<ZebImage>(arr);
    return image && image->imageData ? image : nullptr;
}

// Bytes from row to row, where the header may leave it to its columns.
inline ptrdiff_t rowStep(const KxMat& mat) {
    return mat.step ? mat.step : static_cast<ptrdiff_t>(mat.cols) * KX_ELEM_SIZE(mat.type);
}

// The product of the sizes from a dimension on. (Unsigned, so that a size of 0 tells in the end.)
inline size_t countElements(const KxMatND& mat, int from = 0) {
    size_t count = 1;
    for (int i = from; i < mat.dims; i++) count *= mat.dim[i].size;
    return count;
}

// A dense array of any kind as one of several dimensions: itself, or `header` filled as a view of it.
KxMatND* getMatND(const KxArr* arr, KxMatND* header, int* coi);

// The caller's array as the result of an operation. One that doesn't fit would get a new buffer, which the caller never
// sees: check `arrived` after every operation that the checks before it don't bind to the array's size and type.
class ResultMat : public Mat {
public:
    explicit ResultMat(KxArr* arr, int coiMode = 0, const char* function = __builtin_FUNCTION())
        : Mat(kxarrToMat(arr, false, true, coiMode)), place_(data) {
        KX_CheckIn(function, !u, "The destination is a sequence of several blocks");
        KX_CheckIn(function, data || total() == 0, "The destination has no data");
    }
    bool arrived() const { return data == place_; }

private:
    const uchar* place_;
};

// The caller's array as an operand. A header whose elements were never created has a size, but nothing to read.
inline Mat operand(const KxArr* arr, int coiMode = 0, const char* function = __builtin_FUNCTION()) {
    Mat m = kxarrToMat(arr, false, true, coiMode);
    KX_CheckIn(function, m.data || m.total() == 0, "total() == 0 || data != NULL");
    return m;
}

inline Scalar fromC(const KxScalar& s) { return Scalar(s.val[0], s.val[1], s.val[2], s.val[3]); }
inline KxScalar toC(const Scalar& s) { return {{s[0], s[1], s[2], s[3]}}; }

// The channel that an image selects, counted from 1; 0 for none, and for other arrays.
inline int selectedChannel(const KxArr* arr) {
    const ZebImage* const image = asFullImage(arr);
    return image ? kxGetImageCOI(image) : 0;
}
// Where it is among the channels of `m`, which of a planar image holds only this one.
inline int indexOfChannel(int coi, const Mat& m) { return m.channels() > 1 ? std::max(coi - 1, 0) : 0; }

// A C structure until its caller owns it, with all that it holds; and the bare memory of one.
template <class T>
using Owned = std::unique_ptr<T, DefaultDeleter<T>>;

struct FreeBlock {
    void operator()(void* block) const { kxFree_(block); }
};
template <class T>
using Block = std::unique_ptr<T, FreeBlock>;
template <class T>
Block<T> allocate(size_t size = sizeof(T)) {
    return Block<T>(static_cast<T*>(kxAlloc(size)));
}

}  // namespace kx
