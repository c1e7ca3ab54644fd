/* The structures of the C interface (C99, C++17).

   Every array header, sequence, set and graph begins with a 32-bit word that tells what it is, so that functions take
   any of them as a KxArr. Headers may lie in memory of the caller's: an initialising function fills them, and only what
   a creating function returned is given to a releasing one. Where no more is said, a field may be null. */
#ifndef KESTRIX2_CORE_TYPES_C_H
#define KESTRIX2_CORE_TYPES_C_H

#include "kestrix2/core/defs.h"

/* Small values */

typedef struct KxPoint {
    int x, y;
} KxPoint;

typedef struct KxPoint2D32f {
    float x, y;
} KxPoint2D32f;

typedef struct KxSize {
    int width, height;
} KxSize;

typedef struct KxRect {
    int x, y, width, height;
} KxRect;

/* A rectangle turned about its centre by `angle` degrees, clockwise in image coordinates. */
typedef struct KxBox2D {
    KxPoint2D32f center;
    float width, height;
    float angle;
} KxBox2D;

/* One number a channel, for up to four of them. */
typedef struct KxScalar {
    double val[4];
} KxScalar;

/* Elements from `start_index` up to, not including, `end_index`. Both wrap around the sequence that they refer to. */
typedef struct KxSlice {
    int start_index, end_index;
} KxSlice;

/* When an iterative function stops: after `maxIter` steps (type 1), once it moves by less than `epsilon` (2), or
   whichever comes first (3). */
typedef struct KxTermCriteria {
    int type;
    int maxIter;
    double epsilon;
} KxTermCriteria;

/* Arrays */

/* Any of KxMat, KxMatND, KxSparseMat, ZebImage and KxSeq. */
typedef void KxArr;

/* A matrix. The element (i, j) lies at `data` + i * `step` + j * element size. */
typedef struct KxMat {
    int type;      /* kind, continuity (bit 14) and element type (bits 0 to 11) */
    int step;      /* bytes from row to row; 0 stands for rows without gaps */
    int* refcount; /* in the block of the elements, null if the header doesn't own them */
    int headerRefcount;
    void* data;
    int rows, cols;
} KxMat;

/* An array of up to KX_MAX_DIM dimensions. */
typedef struct KxMatND {
    int type; /* as in KxMat */
    int dims;
    int* refcount; /* as in KxMat */
    int headerRefcount;
    void* data;
    struct {
        int size;
        int step; /* bytes from one index to the next */
    } dim[KX_MAX_DIM];
} KxMatND;

/* The part of an image that functions work on: a rectangle and, if `coi` is not 0, one channel, counted from 1. */
typedef struct ZebROI {
    int coi;
    int xOffset, yOffset;
    int width, height;
} ZebROI;

#define ZEB_DATA_ORDER_PIXEL 0

/* An image. `id`, `alphaChannel`, `maskRoi`, `imageId`, `tileInfo` and the fields on borders are not used. */
typedef struct _ZebImage {
    int headerSize; /* sizeof(ZebImage), which tells an image from the other kinds */
    int id;
    int channels;
    int alphaChannel;
    int depth;            /* bits a channel: 1, 8, 16, 32 (float) or 64; with the sign bit for signed integers */
    char colorModel[4];   /* "RGB", "GRAY" */
    char channelOrder[4]; /* "BGR", "BGRA", "GRAY" */
    int dataOrder;        /* ZEB_DATA_ORDER_PIXEL, or 1 for a plane a channel */
    int origin;           /* 0: the first row is the top one, 1: the bottom one */
    int align;            /* rows begin at multiples of so many bytes, 4 or 8 */
    int width, height;
    ZebROI* roi; /* null for the whole image */
    void* maskRoi;
    void* imageId;
    void* tileInfo;
    int imageSize; /* bytes of a plane */
    uchar* imageData;
    int rowStep; /* bytes from row to row */
    int borderMode[4];
    int borderConst[4];
    uchar* dataOrigin; /* what is freed with the image */
} ZebImage;

/* Replacements for the library's own ways to make and free images. `deallocate` is told what to free: 2 the data, 4 the
   region of interest, 5 the header and its region. */
typedef ZebImage* (*ZebCreateHeader)(int channels, int alphaChannel, int depth, const char* colorModel,
                                     const char* channelOrder, int dataOrder, int origin, int align, int width,
                                     int height, ZebROI* roi, ZebImage* maskRoi, void* imageId, void* tileInfo);
typedef void (*ZebAllocateData)(ZebImage* image, int doFill, int fillValue);
typedef void (*ZebDeallocate)(ZebImage* image, int parts);
typedef ZebROI* (*ZebCreateROI)(int coi, int xOffset, int yOffset, int width, int height);
typedef ZebImage* (*ZebCloneImage)(const ZebImage* image);

/* Memory storages: blocks that hand out memory from their start to their end, and take it back all at once */

typedef struct KxMemBlock {
    struct KxMemBlock *prev, *next;
} KxMemBlock;

typedef struct KxMemStorage {
    int signature;
    KxMemBlock* bottom;          /* the first block */
    KxMemBlock* top;             /* the one that memory comes from; those behind it are spare */
    struct KxMemStorage* parent; /* lends the blocks of a child */
    int block_size;
    int free_space; /* bytes left in `top` */
} KxMemStorage;

typedef struct KxMemStoragePos {
    KxMemBlock* top;
    int free_space;
} KxMemStoragePos;

/* Sequences: elements of one size in a ring of blocks, cheap to extend at both ends */

typedef struct KxSeqBlock {
    struct KxSeqBlock *prev, *next;
    int start_index; /* index of the first element, plus the `start_index` of the first block */
    int count;
    uchar* data;
} KxSeqBlock;

/* Its element type, in bits 0 to 11 of `flags`, may be 0 for elements of any kind; bit 12 marks a curve, bit 14 a
   closed one. Structures that begin with the fields up to `v_next` can be linked into trees. */
#define KX_SEQ_FIELDS                                                   \
    int flags;                                                          \
    int header_size;               /* of the structure that this is */  \
    struct KxSeq *h_prev, *h_next; /* neighbours on one level */        \
    struct KxSeq *v_prev, *v_next; /* parent and first child */         \
    int total;                     /* elements */                       \
    int elem_size;                 /* bytes */                          \
    uchar* block_max;              /* end of the last block */          \
    uchar* ptr;                    /* where the next element goes */    \
    int delta_elems;               /* how many a new block will hold */ \
    KxMemStorage* storage;                                              \
    KxSeqBlock* free_blocks;                                            \
    KxSeqBlock* first;

typedef struct KxSeq {
    KX_SEQ_FIELDS
} KxSeq;

/* For structures that are seen under several types. */
#if defined __GNUC__
#define KX_MAY_ALIAS __attribute__((may_alias))
#else
#define KX_MAY_ALIAS
#endif

/* Structures that extend a sequence begin with its fields. In C++ they inherit them, so that pointers convert. */
#ifdef __cplusplus
#define KX_EXTENDS(base) : base
#define KX_INHERITED(fields)
#else
#define KX_EXTENDS(base)
#define KX_INHERITED(fields) fields
#endif

/* A contour: a sequence of points that remembers its bounding rectangle. */
typedef struct KxContour KX_EXTENDS(KxSeq) {
    KX_INHERITED(KX_SEQ_FIELDS)
    KxRect rect;
    int reserved[4];
} KxContour;

/* Writes at the end of a sequence: store an element at `ptr` and advance it; if it stood at `block_max`, call
   kxCreateSeqBlock first. The sequence knows of the elements after kxFlushSeqWriter or kxEndWriteSeq. */
typedef struct KxSeqWriter {
    int header_size;
    KxSeq* seq;
    KxSeqBlock* block;
    uchar* ptr;
    uchar* block_min;
    uchar* block_max;
} KxSeqWriter;

/* Reads round and round: add the element size to `ptr` and, at `block_max`, call kxChangeSeqBlock(reader, 1); or
   subtract it and, below `block_min`, call kxChangeSeqBlock(reader, -1). */
typedef struct KxSeqReader {
    int header_size;
    KxSeq* seq;
    KxSeqBlock* block;
    uchar* ptr;
    uchar* block_min;
    uchar* block_max;
    int delta_index;
    uchar* prev_elem; /* at the start of reading, the element before the first one to be read */
} KxSeqReader;

/* Sets: sequences whose elements keep their place. An element begins with a KxSetElem, its size is a multiple of 8.
   `total` counts the free ones too, `active_count` those in use. */

typedef struct KX_MAY_ALIAS KxSetElem {
    int flags; /* the index in bits 0 to 25; negative if the element is free */
    struct KxSetElem* next_free;
} KxSetElem;

#define KX_SET_FIELDS      \
    KxSetElem* free_elems; \
    int active_count;

typedef struct KxSet KX_EXTENDS(KxSeq) {
    KX_INHERITED(KX_SEQ_FIELDS)
    KX_SET_FIELDS
} KxSet;

/* Graphs: a set of vertices with a set of edges. Vertices and edges may go on with fields of the caller's. */

typedef struct KxGraphEdge {
    int flags; /* as in KxSetElem */
    float weight;
    struct KxGraphEdge* next[2]; /* the next edges of `vtx[0]` and of `vtx[1]` */
    struct KxGraphVtx* vtx[2];   /* start and end */
} KxGraphEdge;

typedef struct KxGraphVtx {
    int flags; /* as in KxSetElem */
    KxGraphEdge* first;
} KxGraphVtx;

typedef struct KxGraph KX_EXTENDS(KxSet) {
    KX_INHERITED(KX_SEQ_FIELDS KX_SET_FIELDS)
    KxSet* edges;
} KxGraph;

/* Walks a graph depth first. */
typedef struct KxGraphScanner {
    KxGraphVtx* vtx;
    KxGraphVtx* dst; /* the other end of `edge`, or the vertex that is entered next */
    KxGraphEdge* edge;
    KxGraph* graph;
    KxSeq* stack;
    int index;
    int mask;
} KxGraphScanner;

typedef struct KxTreeNodeIterator {
    void* node;
    int level;
    int max_level;
} KxTreeNodeIterator;

/* Sparse arrays: a hash table of the elements that were written */

#ifdef __cplusplus
namespace kx {
class SparseMat;
}
#endif

/* Followed by the value and the indices of the element, at offsets that the array knows. */
typedef struct KxSparseNode {
    unsigned hashValue;
    struct KxSparseNode* next;
} KxSparseNode;

typedef struct KxSparseMat {
    int type; /* kind and element type */
    int dims;
    int* refcount;
    int headerRefcount;
    KxSet* nodeSet;
    KxSparseNode** hashTable;
    int hashSize; /* a power of two */
    int valueOffset;
    int indexOffset;
    int size[KX_MAX_DIM];

#ifdef __cplusplus
    KX_API void copyToSparseMat(kx::SparseMat& m) const;
#endif
} KxSparseMat;

typedef struct KxSparseMatIterator {
    const KxSparseMat* mat;
    KxSparseNode* node;
    int bucket;
} KxSparseMatIterator;

/* Walks up to ten arrays of one size together. */
typedef struct KxNArrayIterator {
    int arrayCount;
    int outerDims;
    KxSize sliceSize; /* `width` elements at each of the pointers below */
    uchar* sliceStart[10];
    int remaining[KX_MAX_DIM];
    KxMatND* headers[10];
} KxNArrayIterator;

/* Images */

/* Bins of type KX_32F with the ranges of the values that they count. */
typedef struct KxHistogram {
    int header_word;  /* kind; 0x400: ranges of equal bins, 0x800: ranges are set */
    KxArr* bin_array; /* `dense_header` or a KxSparseMat */
    float uniform_bounds[KX_MAX_DIM][2];
    float** edge_lists;
    KxMatND dense_header;
} KxHistogram;

/* The neighbourhood of a morphological operation: the positions whose value is not 0. */
typedef struct _ZebConvKernel {
    int cols, rows;
    int anchorX, anchorY;
    int* values;
    int shape;
} ZebConvKernel;

/* A filled region. */
typedef struct KxConnectedComp {
    double area;
    KxScalar value;
    KxRect rect;
    KxSeq* contour;
} KxConnectedComp;

/* Walks the pixels of a line from `current` on. A step adds `base_delta` to the error term and `base_step` to the
   pointer, and, if the error term was negative, the extra ones too. */
typedef struct KxLineIterator {
    uchar* current;
    int error_term;
    int extra_delta, base_delta;
    int extra_step, base_step;
} KxLineIterator;

typedef struct KxFont {
    const char* reserved1;
    double reserved2[4];
    int face;
    const int* glyphs;
    const int* reserved3[2];
    float hscale, vscale;
    float shear;
    int thickness;
    float reserved4;
    int lineType;
} KxFont;

#endif
