// Callers lay these structures out as well as the library does: their layout never changes.
#include "kestrix2/core/types_c.h"

// Compilation fails as soon as a listed C structure changes its size or a listed field moves;
// nothing runs at run time. The numbers presuppose 8-byte pointers. In KxMat, for example, the
// 4-byte headerRefcount at offset 16 is followed by 4 bytes of padding, so that the data pointer
// starts at 24. A new, reordered or widened field breaks programs built against the old layout,
// even if these numbers are adjusted to match.
static_assert(sizeof(KxMat) == 40 && offsetof(KxMat, refcount) == 8 && offsetof(KxMat, data) == 24 &&
              offsetof(KxMat, rows) == 32);
// kxReshapeMatND tells a KxMatND header from a KxMat only by the size its caller passes, 288
// against 40, so the two must stay different.
static_assert(sizeof(KxMatND) == 288 && offsetof(KxMatND, data) == 24 && offsetof(KxMatND, dim) == 32);
static_assert(sizeof(ZebROI) == 20);
static_assert(sizeof(ZebImage) == 144 && offsetof(ZebImage, depth) == 16 && offsetof(ZebImage, dataOrder) == 28 &&
              offsetof(ZebImage, roi) == 48 && offsetof(ZebImage, imageData) == 88 &&
              offsetof(ZebImage, dataOrigin) == 136);
static_assert(sizeof(KxSparseMat) == 184 && offsetof(KxSparseMat, nodeSet) == 24 && offsetof(KxSparseMat, size) == 52);
static_assert(sizeof(KxSparseNode) == 16 && sizeof(KxSparseMatIterator) == 24);
static_assert(sizeof(KxNArrayIterator) == 304 && offsetof(KxNArrayIterator, headers) == 224);

static_assert(sizeof(KxMemStorage) == 40 && offsetof(KxMemStorage, free_space) == 36);
static_assert(sizeof(KxMemBlock) == 16 && sizeof(KxMemStoragePos) == 16);
static_assert(sizeof(KxSeq) == 96 && offsetof(KxSeq, v_next) == 32 && offsetof(KxSeq, total) == 40 &&
              offsetof(KxSeq, first) == 88);
static_assert(sizeof(KxSeqBlock) == 32 && sizeof(KxSeqWriter) == 48 && sizeof(KxSeqReader) == 64);
static_assert(sizeof(KxContour) == 128 && sizeof(KxSet) == 112 && sizeof(KxGraph) == 120);
static_assert(sizeof(KxSetElem) == 16 && sizeof(KxGraphVtx) == 16 && sizeof(KxGraphEdge) == 40);
static_assert(sizeof(KxGraphScanner) == 48 && sizeof(KxTreeNodeIterator) == 16);

static_assert(sizeof(KxHistogram) == 568 && offsetof(KxHistogram, dense_header) == 280);
static_assert(sizeof(ZebConvKernel) == 32 && sizeof(KxConnectedComp) == 64 && sizeof(KxLineIterator) == 32);
static_assert(sizeof(KxFont) == 96 && sizeof(KxBox2D) == 20 && sizeof(KxTermCriteria) == 16);
