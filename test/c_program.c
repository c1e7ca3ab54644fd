/* What a C program sees: structures of the same layout as in the library, and the functions that fill them. */
#include <kestrix2/core/core_c.h>
#include <stdio.h>

/* Ends the calling function with 1 after printing, so it fits only functions that return int. The
   comma makes 1 the value whatever printf returns. */
#define CHECK(condition) \
    if (!(condition)) return printf("line %d: %s\n", __LINE__, #condition), 1

/* The difference can't overflow for the values sorted here, 0 to 999. */
static int byValue(const void* a, const void* b, void* userdata) {
    (void)userdata;
    return *(const int*)a - *(const int*)b;
}

static int useArrays(void) {
    const KxSize size = {20, 10};
    const KxRect region = {5, 2, 8, 6};
    /* 300 doesn't fit into 8 bits and has to arrive as 255. */
    const KxScalar color = {{10, 20, 300, 0}};
    const int sizes[] = {100, 100};
    ZebImage* image = kxCreateImage(size, 8, 3);
    KxSparseMat* sparse = kxCreateSparseMat(2, sizes, KX_32F);
    KxSparseMatIterator it;
    KxSparseNode* node;
    KxMat header, *view;
    double sum = 0;
    int i;

    kxSetImageROI(image, region);
    kxSet2D(image, 0, 0, color);
    view = kxGetMat(image, &header, NULL, 0);
    CHECK(view->rows == 6 && view->cols == 8 && view->step == image->rowStep);
    /* Element 0, 0 counts from the region, so in the whole image it is row 2, column 5, with three
       bytes to a pixel. */
    CHECK(((const uchar*)view->data)[2] == 255 && image->imageData[2 * image->rowStep + 5 * 3 + 1] == 20);
    kxReleaseImage(&image);

    /* Storing 0 at 0, 0 makes a node too, hence 50 nodes; 0 to 49 add up to 1225. */
    for (i = 0; i < 50; i++) kxSetReal2D(sparse, i, 2 * i, i);
    for (node = kxInitSparseMatIterator(sparse, &it); node; node = kxNextSparseNode(&it))
        sum += *(const float*)(const void*)((const uchar*)node + sparse->valueOffset);
    CHECK(sum == 1225 && sparse->nodeSet->active_count == 50);
    kxReleaseSparseMat(&sparse);
    return 0;
}

static int useStructures(void) {
    KxMemStorage* storage = kxCreateMemStorage(0);
    KxSeq* seq = kxCreateSeq(KX_32SC1, sizeof(KxContour), sizeof(int), storage);
    KxGraph* graph = kxCreateGraph(0x1000, sizeof(KxGraph), sizeof(KxGraphVtx), sizeof(KxGraphEdge), storage);
    KxSeqReader reader;
    int i;

    for (i = 0; i < 1000; i++) {
        /* 7919 and 1000 share no factor, so each of 0 to 999 comes up once, in mixed order: 0,
           919, 838. Once sorted, element i has to be i. */
        const int value = i * 7919 % 1000;
        kxSeqPush(seq, &value);
        kxGraphAddVtx(graph, NULL, NULL);
    }
    kxSeqSort(seq, byValue, NULL);
    kxStartReadSeq(seq, &reader, 0);
    for (i = 0; i < seq->total; i++) {
        CHECK(*(const int*)(const void*)reader.ptr == i);
        reader.ptr += seq->elem_size;
        /* The elements are spread over blocks, so a pointer moved by hand has to change to the
           next block at the end of each. */
        if (reader.ptr >= reader.block_max) kxChangeSeqBlock(&reader, 1);
    }
    kxGraphAddEdge(graph, 3, 4, NULL, NULL);
    CHECK(graph->active_count == 1000 && graph->edges->active_count == 1);
    /* The sequence and the graph both live in this storage and go with it. */
    kxReleaseMemStorage(&storage);
    return 0;
}

/* The second part runs only if the first returned 0, and the exit status is 1 if either failed. */
int main(void) { return useArrays() || useStructures(); }
