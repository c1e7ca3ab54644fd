/* The core functions for callers from C, over the structures of types_c.h.

   A function with a twin in the C++ interface does what that does, on the caller's memory: its destination must exist,
   with the size and type of the result, and no other is ever made. Codes are told where they are taken. An image is
   worked on within its region of interest; where one channel of it is selected, only the functions that say so take it.

   Failures are raised as C++ exceptions, as everywhere in the library. */
#ifndef KESTRIX2_CORE_CORE_C_H
#define KESTRIX2_CORE_CORE_C_H

#include "kestrix2/core/types_c.h"

/* Errors. A handler sees each error in place of the log and cannot stop it; its result is ignored. */
typedef int (*KxErrorCallback)(int code, const char* function, const char* description, const char* file, int line,
                               void* userdata);
KX_C_API void kxError(int code, const char* function, const char* description, const char* file, int line);
KX_C_API const char* kxErrorStr(int code);
KX_C_API KxErrorCallback kxRedirectError(KxErrorCallback handler, void* userdata, void** prevUserdata);
KX_C_API int kxErrorFromZmpStatus(int status);

/* Without effect: errors are no longer kept as a status. The reports are handlers that do nothing. */
KX_C_API int kxGetErrStatus(void);
KX_C_API void kxSetErrStatus(int status);
KX_C_API int kxGetErrMode(void);
KX_C_API int kxSetErrMode(int mode);
KX_C_API int kxGetErrInfo(const char** code, const char** description, const char** file, int* line);
KX_C_API int kxNulDevReport(int code, const char* function, const char* description, const char* file, int line,
                            void* userdata);
KX_C_API int kxStdErrReport(int code, const char* function, const char* description, const char* file, int line,
                            void* userdata);
KX_C_API int kxGuiBoxReport(int code, const char* function, const char* description, const char* file, int line,
                            void* userdata);

/* Blocks aligned to 64 bytes; never null. */
KX_C_API void* kxAlloc(size_t size);
KX_C_API void kxFree_(void* block);

/* The machine. Features of the processor are 100, its vector unit, and 9, half precision. */
KX_C_API int kxCheckHardwareSupport(int feature);
KX_C_API int kxUseOptimized(int flag); /* returns the previous flag */
KX_C_API int64 kxGetTickCount(void);
KX_C_API double kxGetTickFrequency(void); /* ticks per microsecond */
KX_C_API void kxSetNumThreads(int count);
KX_C_API int kxGetNumThreads(void);
KX_C_API int kxGetThreadNum(void);

/* ---- Arrays ---- */

/* Matrices. `Create` makes a header, with elements unless its name ends in `Header`; `Init` fills one of the caller's
   over elements of the caller's (a step of 0 or KX_AUTOSTEP means rows without gaps). kxReleaseMat frees what was
   created, KxMatND too, and sets the caller's pointer to null. */
KX_C_API KxMat* kxCreateMat(int rows, int cols, int type);
KX_C_API KxMat* kxCreateMatHeader(int rows, int cols, int type);
KX_C_API KxMat* kxInitMatHeader(KxMat* mat, int rows, int cols, int type, void* data, int step);
KX_C_API KxMat* kxCloneMat(const KxMat* mat);
KX_C_API void kxReleaseMat(KxMat** mat);
KX_C_API KxMatND* kxCreateMatND(int dims, const int* sizes, int type);
KX_C_API KxMatND* kxCreateMatNDHeader(int dims, const int* sizes, int type);
KX_C_API KxMatND* kxInitMatNDHeader(KxMatND* mat, int dims, const int* sizes, int type, void* data);
KX_C_API KxMatND* kxCloneMatND(const KxMatND* mat);

/* Images, likewise. For the depth codes see ZebImage; `origin` is 0 or 1, `align` 4 or 8. */
KX_C_API ZebImage* kxCreateImage(KxSize size, int depth, int channels);
KX_C_API ZebImage* kxCreateImageHeader(KxSize size, int depth, int channels);
KX_C_API ZebImage* kxInitImageHeader(ZebImage* image, KxSize size, int depth, int channels, int origin, int align);
KX_C_API ZebImage* kxCloneImage(const ZebImage* image);
KX_C_API void kxReleaseImage(ZebImage** image);
KX_C_API void kxReleaseImageHeader(ZebImage** image);
/* Replaces the allocation of images: all five functions, or all null for the library's own. */
KX_C_API void kxSetZEBAllocators(ZebCreateHeader createHeader, ZebAllocateData allocateData, ZebDeallocate deallocate,
                                 ZebCreateROI createRoi, ZebCloneImage cloneImage);

/* The elements of an existing header: new ones, the caller's, none. kxGetRawData tells where they lie. */
KX_C_API void kxCreateData(KxArr* arr);
KX_C_API void kxSetData(KxArr* arr, void* data, int step);
KX_C_API void kxReleaseData(KxArr* arr);
KX_C_API void kxGetRawData(const KxArr* arr, uchar** data, int* step, KxSize* size);

/* For a KxMat or a ZebImage with elements. */
KX_C_API void kxRelease(void** object);
KX_C_API void* kxClone(const void* object);

/* Sparse arrays, of elements that begin as zero and are stored once they are written. The nodes are visited in no order
   that means anything; creating or deleting one ends the walk. */
KX_C_API KxSparseMat* kxCreateSparseMat(int dims, const int* sizes, int type);
KX_C_API KxSparseMat* kxCloneSparseMat(const KxSparseMat* mat);
KX_C_API void kxReleaseSparseMat(KxSparseMat** mat);
KX_C_API KxSparseNode* kxInitSparseMatIterator(const KxSparseMat* mat, KxSparseMatIterator* it);
static inline KxSparseNode* kxNextSparseNode(KxSparseMatIterator* it) { /* null after the last one */
    int i;
    if (!it || !it->node) return NULL;
    if (it->node->next) return it->node = it->node->next;
    for (i = it->bucket + 1; i < it->mat->hashSize; i++)
        if (it->mat->hashTable[i]) {
            it->bucket = i;
            return it->node = it->mat->hashTable[i];
        }
    return NULL;
}

/* Views: `header` is filled, takes no part in owning the elements, and is returned; where no view is needed the array
   itself is. Ranges leave out their end. `coi` receives the selected channel of an image. */
KX_C_API KxMat* kxGetMat(const KxArr* arr, KxMat* header, int* coi, int allowND);
KX_C_API ZebImage* kxGetImage(const KxArr* arr, ZebImage* header);
KX_C_API KxMat* kxGetSubRect(const KxArr* arr, KxMat* header, KxRect rect);
KX_C_API KxMat* kxGetRows(const KxArr* arr, KxMat* header, int start, int end, int delta);
KX_C_API KxMat* kxGetCols(const KxArr* arr, KxMat* header, int start, int end);
KX_C_API KxMat* kxGetDiag(const KxArr* arr, KxMat* header, int diag); /* above the main one for diag > 0 */

/* The same elements with other channels or another shape; 0 keeps what there is. The second takes headers of both
   kinds, KxMat and KxMatND, and is told their size. */
KX_C_API KxMat* kxReshape(const KxArr* arr, KxMat* header, int newCn, int newRows);
KX_C_API KxArr* kxReshapeMatND(const KxArr* arr, int headerSize, KxArr* header, int newCn, int newDims,
                               const int* newSizes);

KX_C_API int kxGetElemType(const KxArr* arr);
KX_C_API int kxGetDims(const KxArr* arr, int* sizes); /* of the whole image, whatever its region */
KX_C_API int kxGetDimSize(const KxArr* arr, int index);
KX_C_API KxSize kxGetSize(const KxArr* arr);

/* The region and the channel of interest of an image. The region is clipped to the image; the channel counts from 1, 0
   means all of them. */
KX_C_API void kxSetImageROI(ZebImage* image, KxRect rect);
KX_C_API void kxResetImageROI(ZebImage* image); /* the channel too */
KX_C_API KxRect kxGetImageROI(const ZebImage* image);
KX_C_API void kxSetImageCOI(ZebImage* image, int coi);
KX_C_API int kxGetImageCOI(const ZebImage* image);

/* Elements. An index runs over rows, then columns; a single one counts through the array. kxPtr stores a missing
   element of a sparse array, as do kxGet1D and kxGetReal1D if it has several dimensions; the other kxGet do not.
   kxClearND removes it. The last arguments of kxPtrND are for sparse arrays: whether a missing element is created, and
   its hash value if it is known. `Real` is for arrays of one channel. Elements of 16F read as 0. */
KX_C_API uchar* kxPtr1D(const KxArr* arr, int k, int* type);
KX_C_API uchar* kxPtr2D(const KxArr* arr, int i, int j, int* type);
KX_C_API uchar* kxPtr3D(const KxArr* arr, int i, int j, int l, int* type);
KX_C_API uchar* kxPtrND(const KxArr* arr, const int* idx, int* type, int createNode, unsigned* hashValue);
KX_C_API KxScalar kxGet1D(const KxArr* arr, int k);
KX_C_API KxScalar kxGet2D(const KxArr* arr, int i, int j);
KX_C_API KxScalar kxGet3D(const KxArr* arr, int i, int j, int l);
KX_C_API KxScalar kxGetND(const KxArr* arr, const int* idx);
KX_C_API double kxGetReal1D(const KxArr* arr, int k);
KX_C_API double kxGetReal2D(const KxArr* arr, int i, int j);
KX_C_API double kxGetReal3D(const KxArr* arr, int i, int j, int l);
KX_C_API double kxGetRealND(const KxArr* arr, const int* idx);
KX_C_API void kxSet1D(KxArr* arr, int k, KxScalar value);
KX_C_API void kxSet2D(KxArr* arr, int i, int j, KxScalar value);
KX_C_API void kxSet3D(KxArr* arr, int i, int j, int l, KxScalar value);
KX_C_API void kxSetND(KxArr* arr, const int* idx, KxScalar value);
KX_C_API void kxSetReal1D(KxArr* arr, int k, double value);
KX_C_API void kxSetReal2D(KxArr* arr, int i, int j, double value);
KX_C_API void kxSetReal3D(KxArr* arr, int i, int j, int l, double value);
KX_C_API void kxSetRealND(KxArr* arr, const int* idx, double value);
KX_C_API void kxClearND(KxArr* arr, const int* idx);

/* One pixel: up to four channels of any depth but 16F, rounded and saturated. With `extendTo12` the pixel is repeated
   until it fills twelve channels. */
KX_C_API void kxScalarToRawData(const KxScalar* scalar, void* data, int type, int extendTo12);
KX_C_API void kxRawDataToScalar(const void* data, int type, KxScalar* scalar);

/* Walks up to ten arrays together: `sliceSize.width` elements lie at each of the `sliceStart`, until kxNextNArraySlice
   returns 0. `mask` is null; `stubs` has room for a header an array. The arrays have one type and size, but for
   `flags`: 1 any depths, 2 any channels, 4 any sizes. */
KX_C_API int kxInitNArrayIterator(int count, KxArr** arrays, const KxArr* mask, KxMatND* stubs, KxNArrayIterator* it,
                                  int flags);
KX_C_API int kxNextNArraySlice(KxNArrayIterator* it);

/* Completes a stop rule by what its type leaves out. */
KX_C_API KxTermCriteria kxCheckTermCriteria(KxTermCriteria criteria, double defaultEps, int defaultMaxIter);

/* ---- Operations on whole arrays ---- */

/* Copying and filling. Where there is a mask, only what it selects is written; null selects everything. kxCopy takes
   images with a selected channel (the mask has no effect then), and sparse arrays. kxFlip reverses the rows for a
   `flipMode` of 0, the columns above 0, both below; a null destination is the source. */
KX_C_API void kxCopy(const KxArr* src, KxArr* dst, const KxArr* mask);
KX_C_API void kxSet(KxArr* arr, KxScalar value, const KxArr* mask);
KX_C_API void kxSetZero(KxArr* arr);
KX_C_API void kxFlip(const KxArr* src, KxArr* dst, int flipMode);
KX_C_API void kxRepeat(const KxArr* src, KxArr* dst);
KX_C_API void kxSetIdentity(KxArr* arr, KxScalar value);
KX_C_API KxArr* kxRange(KxArr* arr, double start, double end); /* start, and on in equal steps up to before end */

/* Random numbers: uniform, or normally distributed for `distType` 1. A null generator is the thread's own. */
KX_C_API void kxRandArr(uint64* rng, KxArr* arr, int distType, KxScalar param1, KxScalar param2);
KX_C_API void kxRandShuffle(KxArr* arr, uint64* rng, double iterationFactor);

/* Channels and conversion. Any of the four one-channel arrays may be null, but not all. `fromTo` holds pairs of
   channels. kxNormalize scales to the norm `a`, with a `normType` of kxNorm, or with 32 to values from `a` to `b`. */
KX_C_API void kxSplit(const KxArr* src, KxArr* dst0, KxArr* dst1, KxArr* dst2, KxArr* dst3);
KX_C_API void kxMerge(const KxArr* src0, const KxArr* src1, const KxArr* src2, const KxArr* src3, KxArr* dst);
KX_C_API void kxMixChannels(KxArr** src, int srcCount, KxArr** dst, int dstCount, const int* fromTo, int pairCount);
KX_C_API void kxConvertScale(const KxArr* src, KxArr* dst, double scale, double shift);
KX_C_API void kxConvertScaleAbs(const KxArr* src, KxArr* dst, double scale, double shift);
KX_C_API void kxLUT(const KxArr* src, KxArr* dst, const KxArr* lut);
KX_C_API void kxNormalize(const KxArr* src, KxArr* dst, double a, double b, int normType, const KxArr* mask);

/* Arithmetic. The result has the depth of the destination. kxSubRS subtracts from the value; without a first source,
   kxDiv divides the scale. */
KX_C_API void kxAdd(const KxArr* src1, const KxArr* src2, KxArr* dst, const KxArr* mask);
KX_C_API void kxAddS(const KxArr* src, KxScalar value, KxArr* dst, const KxArr* mask);
KX_C_API void kxSub(const KxArr* src1, const KxArr* src2, KxArr* dst, const KxArr* mask);
KX_C_API void kxSubRS(const KxArr* src, KxScalar value, KxArr* dst, const KxArr* mask);
KX_C_API void kxMul(const KxArr* src1, const KxArr* src2, KxArr* dst, double scale);
KX_C_API void kxDiv(const KxArr* src1, const KxArr* src2, KxArr* dst, double scale);
KX_C_API void kxAddWeighted(const KxArr* src1, double alpha, const KxArr* src2, double beta, double gamma, KxArr* dst);
KX_C_API void kxScaleAdd(const KxArr* src1, double scale, const KxArr* src2, KxArr* dst);

/* The result has the type of the first source. */
KX_C_API void kxAbsDiff(const KxArr* src1, const KxArr* src2, KxArr* dst);
KX_C_API void kxAbsDiffS(const KxArr* src, KxScalar value, KxArr* dst);
KX_C_API void kxMin(const KxArr* src1, const KxArr* src2, KxArr* dst);
KX_C_API void kxMinS(const KxArr* src, double value, KxArr* dst);
KX_C_API void kxMax(const KxArr* src1, const KxArr* src2, KxArr* dst);
KX_C_API void kxMaxS(const KxArr* src, double value, KxArr* dst);
KX_C_API void kxNot(const KxArr* src, KxArr* dst);
KX_C_API void kxAnd(const KxArr* src1, const KxArr* src2, KxArr* dst, const KxArr* mask);
KX_C_API void kxAndS(const KxArr* src, KxScalar value, KxArr* dst, const KxArr* mask);
KX_C_API void kxOr(const KxArr* src1, const KxArr* src2, KxArr* dst, const KxArr* mask);
KX_C_API void kxOrS(const KxArr* src, KxScalar value, KxArr* dst, const KxArr* mask);
KX_C_API void kxXor(const KxArr* src1, const KxArr* src2, KxArr* dst, const KxArr* mask);
KX_C_API void kxXorS(const KxArr* src, KxScalar value, KxArr* dst, const KxArr* mask);

/* Masks: 255 where it is so, else 0. `cmpOp`: 0 equal, 1 greater, 2 greater or equal, 3 less, 4 less or equal, 5 not
   equal. */
KX_C_API void kxCmp(const KxArr* src1, const KxArr* src2, KxArr* dst, int cmpOp);
KX_C_API void kxCmpS(const KxArr* src, double value, KxArr* dst, int cmpOp);
KX_C_API void kxInRange(const KxArr* src, const KxArr* lower, const KxArr* upper, KxArr* dst);
KX_C_API void kxInRangeS(const KxArr* src, KxScalar lower, KxScalar upper, KxArr* dst);

/* Functions of single numbers, or of every element. `angleInDegrees` 0 means radians. Magnitude and angle may be null
   as results; without a magnitude kxPolarToCart takes 1. kxCheckArr returns whether all elements are at least `min` and
   less than `max` (flag 1), or finite; without flag 2 it raises an error if one is not. */
KX_C_API float kxCbrt(float value);
KX_C_API float kxFastArctan(float y, float x); /* degrees */
KX_C_API void kxCartToPolar(const KxArr* x, const KxArr* y, KxArr* magnitude, KxArr* angle, int angleInDegrees);
KX_C_API void kxPolarToCart(const KxArr* magnitude, const KxArr* angle, KxArr* x, KxArr* y, int angleInDegrees);
KX_C_API void kxExp(const KxArr* src, KxArr* dst);
KX_C_API void kxLog(const KxArr* src, KxArr* dst);
KX_C_API void kxPow(const KxArr* src, KxArr* dst, double power);
KX_C_API int kxCheckArr(const KxArr* arr, int flags, double min, double max);
KX_C_API int kxSolveCubic(const KxArr* coeffs, KxArr* roots); /* returns how many are real */
KX_C_API void kxSolvePoly(const KxArr* coeffs, KxArr* roots, int maxIter);

/* Statistics, of the selected channel if an image has one. Results that are not wanted are null. `normType`: 1 largest
   absolute value, 2 sum of them, 4 Euclidean length, 5 its square, 6 bits that are set; 8 added makes it relative to
   the second array. */
KX_C_API KxScalar kxSum(const KxArr* arr);
KX_C_API int kxCountNonZero(const KxArr* arr);
KX_C_API KxScalar kxAvg(const KxArr* arr, const KxArr* mask);
KX_C_API void kxAvgSdv(const KxArr* arr, KxScalar* mean, KxScalar* stdDev, const KxArr* mask);
KX_C_API void kxMinMaxLoc(const KxArr* arr, double* minVal, double* maxVal, KxPoint* minLoc, KxPoint* maxLoc,
                          const KxArr* mask);
KX_C_API double kxNorm(const KxArr* arr1, const KxArr* arr2, int normType, const KxArr* mask);

/* Matrices. kxReduce makes one row (`dim` 0) or one column (1), or whichever the destination is (-1); `op` is
   KX_REDUCE_SUM or one of its like. `flags` of kxSort: 1 along columns, 16 descending; of kxKMeans2, which does not use
   `rng`: 1 begins with the given labels, 2 with centres far apart; of kxGEMM: 1, 2 and 4 transpose A, B and C.
   kxMulTransposed multiplies the source by its transpose, the other way round if `order` is not 0.

   `flags` of kxCalcCovarMatrix: KX_COVAR_NORMAL compares the features, not the vectors; KX_COVAR_USE_AVG takes `mean`
   as given; KX_COVAR_SCALE divides by the number of vectors; KX_COVAR_ROWS or KX_COVAR_COLS if the first array holds
   them all. */
KX_C_API KxScalar kxTrace(const KxArr* mat);
KX_C_API void kxTranspose(const KxArr* src, KxArr* dst);
KX_C_API void kxCompleteSymm(KxArr* mat, int lowerToUpper);
KX_C_API void kxCrossProduct(const KxArr* src1, const KxArr* src2, KxArr* dst);
KX_C_API double kxDotProduct(const KxArr* src1, const KxArr* src2);
KX_C_API void kxReduce(const KxArr* src, KxArr* dst, int dim, int op);
KX_C_API void kxSort(const KxArr* src, KxArr* dst, KxArr* idx, int flags);
KX_C_API int kxKMeans2(const KxArr* samples, int clusterCount, KxArr* labels, KxTermCriteria criteria, int attempts,
                       uint64* rng, int flags, KxArr* centers, double* compactness);
KX_C_API void kxGEMM(const KxArr* A, const KxArr* B, double alpha, const KxArr* C, double beta, KxArr* D, int flags);
KX_C_API void kxTransform(const KxArr* src, KxArr* dst, const KxMat* mat, const KxMat* shift);
KX_C_API void kxPerspectiveTransform(const KxArr* src, KxArr* dst, const KxMat* mat);
KX_C_API void kxMulTransposed(const KxArr* src, KxArr* dst, int order, const KxArr* delta, double scale);
KX_C_API void kxCalcCovarMatrix(KxArr** vectors, int count, KxArr* covar, KxArr* mean, int flags);
KX_C_API double kxMahalanobis(const KxArr* vec1, const KxArr* vec2, const KxArr* inverseCovar);

/* Linear algebra. `method`: 0 by elimination, 1 by singular values, 2 by eigenvalues of a symmetric matrix, 3 Cholesky;
   16 added solves the normal equations. The singular values `w` go to a vector or onto a diagonal. `flags` of the last
   two: 2 for a transposed `u`, 4 for a transposed `v`. */
KX_C_API double kxDet(const KxArr* mat);
KX_C_API double kxInvert(const KxArr* src, KxArr* dst, int method);
KX_C_API int kxSolve(const KxArr* A, const KxArr* b, KxArr* x, int method);
KX_C_API void kxEigenVV(const KxArr* mat, KxArr* vectors, KxArr* values);
KX_C_API void kxSVD(KxArr* A, KxArr* w, KxArr* u, KxArr* v, int flags);
KX_C_API void kxSVBkSb(const KxArr* w, const KxArr* u, const KxArr* v, const KxArr* b, KxArr* x, int flags);

/* Transforms. `flags`: 1 inverse, 2 divided by the number of elements, 4 every row for itself. */
KX_C_API int kxGetOptimalDFTSize(int size);
KX_C_API void kxDFT(const KxArr* src, KxArr* dst, int flags, int nonzeroRows);
KX_C_API void kxMulSpectrums(const KxArr* src1, const KxArr* src2, KxArr* dst, int flags); /* 8 conjugates src2 */
KX_C_API void kxDCT(const KxArr* src, KxArr* dst, int flags);

/* ---- Dynamic structures ---- */

/* Memory storages. What lies in one lives until it is cleared, released, or set back to a position that was saved
   before. A child takes its blocks from its parent and gives them back; it goes first. */
KX_C_API KxMemStorage* kxCreateMemStorage(int blockSize); /* 0 for about 64 KB */
KX_C_API KxMemStorage* kxCreateChildMemStorage(KxMemStorage* parent);
KX_C_API void kxReleaseMemStorage(KxMemStorage** storage);
KX_C_API void kxClearMemStorage(KxMemStorage* storage);
KX_C_API void kxSaveMemStoragePos(const KxMemStorage* storage, KxMemStoragePos* pos);
KX_C_API void kxRestoreMemStoragePos(KxMemStorage* storage, KxMemStoragePos* pos);
KX_C_API void* kxMemStorageAlloc(KxMemStorage* storage, size_t size);

/* Sequences. Elements are copied in and out through pointers that may be null. An index counts from the end if it is
   negative; where an element is read or removed, those behind the end count on from the first, once around. `seqFlags`
   are those that KxSeq tells of. kxMakeSeqHeaderForArray lays a sequence over an array of the caller's. */
KX_C_API KxSeq* kxCreateSeq(int seqFlags, size_t headerSize, size_t elemSize, KxMemStorage* storage);
KX_C_API KxSeq* kxMakeSeqHeaderForArray(int seqFlags, int headerSize, int elemSize, void* elements, int total,
                                        KxSeq* seq, KxSeqBlock* block);
KX_C_API void kxSetSeqBlockSize(KxSeq* seq, int deltaElems);
KX_C_API uchar* kxSeqPush(KxSeq* seq, const void* element);
KX_C_API uchar* kxSeqPushFront(KxSeq* seq, const void* element);
KX_C_API void kxSeqPop(KxSeq* seq, void* element);
KX_C_API void kxSeqPopFront(KxSeq* seq, void* element);
KX_C_API void kxSeqPushMulti(KxSeq* seq, const void* elements, int count, int inFront);
KX_C_API void kxSeqPopMulti(KxSeq* seq, void* elements, int count, int inFront);
KX_C_API uchar* kxSeqInsert(KxSeq* seq, int beforeIndex, const void* element);
KX_C_API void kxSeqRemove(KxSeq* seq, int index);
KX_C_API void kxClearSeq(KxSeq* seq);
KX_C_API uchar* kxGetSeqElem(const KxSeq* seq, int index);                            /* null if there is none */
KX_C_API int kxSeqElemIdx(const KxSeq* seq, const void* element, KxSeqBlock** block); /* -1 if it is none */

/* Slices. Without `copyData`, kxSeqSlice gives a view of the elements. */
KX_C_API int kxSliceLength(KxSlice slice, const KxSeq* seq);
KX_C_API void* kxCvtSeqToArray(const KxSeq* seq, void* elements, KxSlice slice);
KX_C_API KxSeq* kxSeqSlice(const KxSeq* seq, KxSlice slice, KxMemStorage* storage, int copyData);
KX_C_API void kxSeqRemoveSlice(KxSeq* seq, KxSlice slice);
KX_C_API void kxSeqInsertSlice(KxSeq* seq, int beforeIndex, const KxArr* fromArr);

/* Reading and writing element by element; see KxSeqReader and KxSeqWriter. */
KX_C_API void kxStartReadSeq(const KxSeq* seq, KxSeqReader* reader, int reverse);
KX_C_API int kxGetSeqReaderPos(KxSeqReader* reader);
KX_C_API void kxSetSeqReaderPos(KxSeqReader* reader, int index, int isRelative);
KX_C_API void kxChangeSeqBlock(void* reader, int direction);
KX_C_API void kxStartAppendToSeq(KxSeq* seq, KxSeqWriter* writer);
KX_C_API void kxStartWriteSeq(int seqFlags, int headerSize, int elemSize, KxMemStorage* storage, KxSeqWriter* writer);
KX_C_API void kxCreateSeqBlock(KxSeqWriter* writer);
KX_C_API void kxFlushSeqWriter(KxSeqWriter* writer);
KX_C_API KxSeq* kxEndWriteSeq(KxSeqWriter* writer);

/* Sorting, searching (a null function compares bytes) and finding classes: the labels are ints, one an element. The
   function returns less than, equal to or more than 0 as `a` goes before, with or after `b`; for classes, whether both
   are of one. */
typedef int (*KxCmpFunc)(const void* a, const void* b, void* userdata);
KX_C_API void kxSeqSort(KxSeq* seq, KxCmpFunc cmp, void* userdata);
KX_C_API uchar* kxSeqSearch(KxSeq* seq, const void* element, KxCmpFunc cmp, int isSorted, int* elemIdx, void* userdata);
KX_C_API void kxSeqInvert(KxSeq* seq);
KX_C_API int kxSeqPartition(const KxSeq* seq, KxMemStorage* storage, KxSeq** labels, KxCmpFunc isEqual, void* userdata);

/* Sets. An element keeps its index and its address until it is removed. */
KX_C_API KxSet* kxCreateSet(int setFlags, int headerSize, int elemSize, KxMemStorage* storage);
KX_C_API int kxSetAdd(KxSet* set, KxSetElem* element, KxSetElem** inserted); /* returns the index */
KX_C_API void kxSetRemove(KxSet* set, int index);
KX_C_API void kxClearSet(KxSet* set);

/* Graphs. Their flags have 0x1000, which `kxCloneGraph` asks for, and 0x4000 if they are oriented. There is one edge at
   most from one vertex to another. Removing a vertex removes its edges and returns their number. */
KX_C_API KxGraph* kxCreateGraph(int graphFlags, int headerSize, int vtxSize, int edgeSize, KxMemStorage* storage);
KX_C_API KxGraph* kxCloneGraph(const KxGraph* graph, KxMemStorage* storage);
KX_C_API void kxClearGraph(KxGraph* graph);
KX_C_API int kxGraphAddVtx(KxGraph* graph, const KxGraphVtx* vtx, KxGraphVtx** inserted); /* returns the index */
KX_C_API int kxGraphRemoveVtx(KxGraph* graph, int index);
KX_C_API int kxGraphRemoveVtxByPtr(KxGraph* graph, KxGraphVtx* vtx);
KX_C_API int kxGraphAddEdge(KxGraph* graph, int startIdx, int endIdx, const KxGraphEdge* edge, KxGraphEdge** inserted);
KX_C_API int kxGraphAddEdgeByPtr(KxGraph* graph, KxGraphVtx* start, KxGraphVtx* end, const KxGraphEdge* edge,
                                 KxGraphEdge** inserted); /* returns 0 if there was one */
KX_C_API void kxGraphRemoveEdge(KxGraph* graph, int startIdx, int endIdx);
KX_C_API void kxGraphRemoveEdgeByPtr(KxGraph* graph, KxGraphVtx* start, KxGraphVtx* end);
KX_C_API KxGraphEdge* kxFindGraphEdge(const KxGraph* graph, int startIdx, int endIdx);
KX_C_API KxGraphEdge* kxFindGraphEdgeByPtr(const KxGraph* graph, const KxGraphVtx* start, const KxGraphVtx* end);
KX_C_API int kxGraphVtxDegree(const KxGraph* graph, int index);
KX_C_API int kxGraphVtxDegreeByPtr(const KxGraph* graph, const KxGraphVtx* vtx);

/* Walking a graph depth first, from `start` or anywhere. Each step returns what it met, if `mask` has it: 1 a vertex;
   an edge, 2 to a new vertex, 4 back to one on the way here, 8 forward to one below, 16 to any other; 32 the root of a
   new tree; 64 the way back over an edge. -1 is the end. */
KX_C_API KxGraphScanner* kxCreateGraphScanner(KxGraph* graph, KxGraphVtx* start, int mask);
KX_C_API int kxNextGraphItem(KxGraphScanner* scanner);
KX_C_API void kxReleaseGraphScanner(KxGraphScanner** scanner);

/* Trees of any structures that begin as a sequence does. `frame` stands for the parent of those on the highest level.
   The walk visits parents before their children, down to below `maxLevel`; backwards it goes one level deeper. */
KX_C_API void kxInsertNodeIntoTree(void* node, void* parent, void* frame);
KX_C_API void kxRemoveNodeFromTree(void* node, void* frame);
KX_C_API void kxInitTreeNodeIterator(KxTreeNodeIterator* it, const void* first, int maxLevel);
KX_C_API void* kxNextTreeNode(KxTreeNodeIterator* it);
KX_C_API void* kxPrevTreeNode(KxTreeNodeIterator* it);
KX_C_API KxSeq* kxTreeToNodeSeq(const void* first, int headerSize, KxMemStorage* storage);

#endif
