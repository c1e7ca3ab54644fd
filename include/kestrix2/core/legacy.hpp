// The C interface seen from C++: C arrays as Mat and back, and owners for C structures.
#pragma once

#include "kestrix2/core/core_c.h"
#include "kestrix2/core/memory.hpp"
#include "kestrix2/core/proxies.hpp"

namespace kx {

// A KxMat, KxMatND, ZebImage (its region of interest) or KxSeq (as a column) as an array, null as an empty one.
//
// The result views the caller's memory and must not outlive it, unless `copyData` asks for a copy. A sequence of
// several blocks is gathered into `buffer`, or into a new array. An image with a selected channel is refused, or taken
// with all its channels if `coiMode` is not 0; a copy then holds the selected one. `allowND` has no effect.
KX_API Mat kxarrToMat(const KxArr* arr, bool copyData = false, bool allowND = true, int coiMode = 0,
                      AutoBuffer<double>* buffer = nullptr);

// One channel of a C array, counted from 0, out of it and back in; by default the one that the image selects.
KX_API void extractImageCOI(const KxArr* arr, OutputArray channel, int coi = -1);
KX_API void insertImageCOI(InputArray channel, KxArr* arr, int coi = -1);

// The functions of the same names for sequences.
KX_API uchar* seqPush(KxSeq* seq, const void* element = nullptr);
KX_API uchar* seqPushFront(KxSeq* seq, const void* element = nullptr);
KX_API void seqPop(KxSeq* seq, void* element = nullptr);
KX_API void seqPopFront(KxSeq* seq, void* element = nullptr);
KX_API void seqRemove(KxSeq* seq, int index);
KX_API void clearSeq(KxSeq* seq);
KX_API uchar* getSeqElem(const KxSeq* seq, int index);
KX_API void seqRemoveSlice(KxSeq* seq, KxSlice slice);
KX_API void seqInsertSlice(KxSeq* seq, int beforeIndex, const void* fromArr);

// Releases a C structure that a smart pointer owns: Ptr<KxMat>(kxCreateMat(3, 4, KX_8U), DefaultDeleter<KxMat>()).
template <class T>
struct DefaultDeleter {
    void operator()(T* object) const;
};
template <>
KX_API void DefaultDeleter<KxMat>::operator()(KxMat* object) const;
template <>
KX_API void DefaultDeleter<KxMatND>::operator()(KxMatND* object) const;
template <>
KX_API void DefaultDeleter<ZebImage>::operator()(ZebImage* object) const;
template <>
KX_API void DefaultDeleter<KxMemStorage>::operator()(KxMemStorage* object) const;
template <>
KX_API void DefaultDeleter<KxSparseMat>::operator()(KxSparseMat* object) const;
template <>
KX_API void DefaultDeleter<ZebConvKernel>::operator()(ZebConvKernel* object) const;

}  // namespace kx

// C headers over the elements of an array, which must outlive them.
KX_API KxMatND kxMatND(const kx::Mat& m);
KX_API ZebImage kxZebImage(const kx::Mat& m);

// A copy of a sparse array; null if it has no header. `KxSparseMat::copyToSparseMat` leads back.
KX_API KxSparseMat* kxCreateSparseMat(const kx::SparseMat& m);
