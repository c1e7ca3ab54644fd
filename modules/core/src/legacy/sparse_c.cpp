// Sparse C arrays: a hash table of nodes, which are the elements of a set. The set keeps its flags where a node keeps
// its hash value; bit 31, which would mark a free element, is therefore left out of that.
#include "core/src/legacy/sparse_c.hpp"

#include <cstring>
#include <utility>

#include "kestrix2/core/sparse.hpp"

namespace kx {

namespace {

// Checks the indices as it goes. As unsigned numbers negative ones become huge, so one comparison
// covers both ends of the range. For the indices 2 and 3 the result is 2 * 0x5BD1E995 + 3, with
// overflow simply wrapping.
unsigned hashOf(const KxSparseMat* mat, const int* idx, const char* function) {
    unsigned hash = 0;
    for (int i = 0; i < mat->dims; i++) {
        KX_RequireIn(function, static_cast<unsigned>(idx[i]) < static_cast<unsigned>(mat->size[i]), Error::OutOfRange,
                     "One of indices is out of range");
        hash = hash * 0x5BD1E995 + idx[i];
    }
    return hash;
}

constexpr unsigned storedHash(unsigned hash) { return hash & INT_MAX; }

// The mask works only while the table size is a power of two: it starts at 1024, doubles, or is
// copied from another array. Since the mask has no bit 31, the full and the stored hash lead to
// the same bucket.
KxSparseNode*& bucketOf(KxSparseMat* mat, unsigned hash) { return mat->hashTable[hash & (mat->hashSize - 1)]; }

// Puts the node at the head of its chain. The node must have its hash value already, and its old
// `next` is overwritten.
void link(KxSparseMat* mat, KxSparseNode* node) {
    KxSparseNode*& bucket = bucketOf(mat, node->hashValue);
    node->next = std::exchange(bucket, node);
}

// Where the pointer to the node stands; to null if there is none.
KxSparseNode** findNode(KxSparseMat* mat, const int* idx, unsigned hash) {
    // Returns the address of a link instead of a node, so that a caller can unhook the node
    // without knowing whether it stands first in its bucket or behind another one.
    KxSparseNode** place = &bucketOf(mat, hash);
    while (KxSparseNode* const node = *place) {
        // Different indices may share a hash, so the hash only spares most comparisons and the
        // indices decide.
        if (node->hashValue == storedHash(hash) && std::equal(idx, idx + mat->dims, indicesOf(mat, node))) break;
        place = &node->next;
    }
    return place;
}

Block<KxSparseNode*> emptyTable(int size) {
    Block<KxSparseNode*> table = allocate<KxSparseNode*>(size * sizeof(KxSparseNode*));
    std::fill_n(table.get(), size, nullptr);
    return table;
}

// Spreads the same nodes over a table twice as large. No node moves, so pointers to values stay
// good, and the stored hashes save computing them from the indices again.
void growTable(KxSparseMat* mat) {
    const int size = std::max(2 * mat->hashSize, 1024);
    Block<KxSparseNode*> table = emptyTable(size);
    // This copy of the header still points to the old table. The iterator walks that one while
    // link() already fills the new one.
    const KxSparseMat old = *mat;
    mat->hashTable = table.release();
    mat->hashSize = size;
    KxSparseMatIterator it;
    for (KxSparseNode *node = kxInitSparseMatIterator(&old, &it), *next; node; node = next) {
        // link() rewrites the node's `next`, so the successor in the old chain has to be fetched
        // first.
        next = kxNextSparseNode(&it);
        link(mat, node);
    }
    kxFree_(old.hashTable);
}

}  // namespace

// Finds or creates the node of an element. The indices are checked even if the caller gives a
// hash, because hashOf() runs either way. A given hash replaces the computed one, so an element
// stored under one is found only with a hash that has the same lower 31 bits.
uchar* sparseValue(KxSparseMat* mat, const int* idx, Missing missing, const unsigned* givenHash) {
    const unsigned ownHash = hashOf(mat, idx, "ikxGetNodePtr"), hash = givenHash ? *givenHash : ownHash;
    // With `Add` the caller must know that the element is absent, or a second node for the same
    // indices is put in front of the first.
    if (missing != Missing::Add)
        if (KxSparseNode* const node = *findNode(mat, idx, hash)) return valueOf(mat, node);
    if (missing == Missing::Ignore) return nullptr;

    KxSet* const set = mat->nodeSet;
    // Keeps the chains at about three nodes on average: 1024 buckets are doubled once 3072 nodes
    // are in use. This comes before the new node is linked, so it goes straight into the larger
    // table.
    if (set->active_count / 3 >= mat->hashSize) growTable(mat);
    KxSparseNode* const node = reinterpret_cast<KxSparseNode*>(takeElement(set));
    // Replaces the set index that takeElement() left in the same place. With bit 31 clear the set
    // still sees the slot as in use.
    node->hashValue = storedHash(hash);
    link(mat, node);
    std::copy_n(idx, mat->dims, indicesOf(mat, node));
    uchar* const value = valueOf(mat, node);
    // A node may be a returned one that still holds its former value.
    if (missing == Missing::CreateZero) std::memset(value, 0, KX_ELEM_SIZE(mat->type));
    return value;
}

// Does nothing if the element is not stored, but indices out of range are an error.
void removeNode(KxSparseMat* mat, const int* idx) {
    KxSparseNode** const place = findNode(mat, idx, hashOf(mat, idx, "ikxDeleteNode"));
    KxSparseNode* const node = *place;
    if (!node) return;
    *place = node->next;
    // Only after the node has left its chain may the set have it, as this rewrites the flags and
    // chains it into the free list.
    returnElement(mat->nodeSet, node);
}

// The buckets must be emptied along with the set. Otherwise they would lead to slots that the set
// hands out again for other elements.
void clearNodes(KxSparseMat* mat) {
    kxClearSet(mat->nodeSet);
    if (mat->hashTable) std::fill_n(mat->hashTable, mat->hashSize, nullptr);
}

void copyNodes(const KxSparseMat* src, KxSparseMat* dst) {
    // Clearing the destination would destroy the source if both were the same.
    if (src == dst) return;
    const int nodeSize = src->nodeSet->elem_size;
    KX_CheckIn("kxCopy", KX_MAT_TYPE(src->type) == KX_MAT_TYPE(dst->type) && nodeSize == dst->nodeSet->elem_size,
               "src.type() == dst.type() && src.nodeSize() == dst.nodeSize()");
    const int count = src->nodeSet->active_count;
    // A table too small for the incoming nodes is replaced by one of the source's size: 9000 nodes
    // do not suit 1024 buckets, as 3000 exceeds that. The old table can go at once, since its
    // nodes are dropped next.
    if (count / 3 >= dst->hashSize) {
        Block<KxSparseNode*> table = emptyTable(src->hashSize);
        kxFree_(std::exchange(dst->hashTable, table.release()));
        dst->hashSize = src->hashSize;
    }
    clearNodes(dst);
    dst->dims = src->dims;
    std::copy_n(src->size, src->dims, dst->size);
    // The nodes are copied byte by byte, so values and indices must be looked for where the source
    // has them.
    dst->valueOffset = src->valueOffset;
    dst->indexOffset = src->indexOffset;
    KxSparseMatIterator it;
    for (const KxSparseNode* node = kxInitSparseMatIterator(src, &it); node; node = kxNextSparseNode(&it)) {
        void* const copy = takeElement(dst->nodeSet);
        // The copy brings the source's hash value, which link() needs, and the source's `next`,
        // which link() replaces with one of this array.
        link(dst, static_cast<KxSparseNode*>(std::memcpy(copy, node, nodeSize)));
    }
}

template <>
void DefaultDeleter<KxSparseMat>::operator()(KxSparseMat* mat) const {
    kxReleaseSparseMat(&mat);
}

}  // namespace kx

using namespace kx;

// Lays out a node as header, value, indices, with the value aligned to one channel and the whole
// rounded up to 16 bytes. With a header of 16 bytes, one double and three indices, the value lies
// at 16, the indices at 24, and the 36 bytes become 48.
KxSparseMat* kxCreateSparseMat(int dims, const int* sizes, int type) {
    KX_Require(1 <= dims && dims <= KX_MAX_DIM, Error::OutOfRange, "bad number of dimensions");
    KX_Require(sizes, Error::NullPointer, "NULL <sizes> pointer");
    for (int i = 0; i < dims; i++) KX_Require(sizes[i] > 0, Error::BadSize, "one of dimesion sizes is non-positive");

    const auto roundUp = [](int size, int unit) { return (size + unit - 1) / unit * unit; };
    const int valueOffset = roundUp(sizeof(KxSparseNode), KX_ELEM_SIZE1(type));
    const int indexOffset = roundUp(valueOffset + KX_ELEM_SIZE(type), sizeof(int));
    const int nodeSize = roundUp(indexOffset + dims * static_cast<int>(sizeof(int)), 16);

    constexpr int buckets = 1024, blockSize = 4096, headers = sizeof(KxMemBlock) + sizeof(KxSeqBlock);
    // One block must hold at least one node besides both headers, so large elements get larger
    // blocks. Storage, table and header each have an owner until the end, so that nothing leaks if
    // a later step raises an error.
    Owned<KxMemStorage> storage(kxCreateMemStorage(std::max(blockSize, nodeSize + headers)));
    Block<KxSparseNode*> table = emptyTable(buckets);
    Block<KxSparseMat> mat = allocate<KxSparseMat>();
    *mat = {};
    mat->type = kindWord<KxSparseMat> | KX_MAT_TYPE(type);
    mat->dims = dims;
    mat->headerRefcount = 1;
    mat->nodeSet = kxCreateSet(0, sizeof(KxSet), nodeSize, storage.get());
    mat->hashTable = table.release();
    mat->hashSize = buckets;
    mat->valueOffset = valueOffset;
    mat->indexOffset = indexOffset;
    std::copy_n(sizes, dims, mat->size);
    storage.release();  // found again through the set
    return mat.release();
}

// Accepts a pointer to null, and sets the caller's pointer to null before anything is freed.
void kxReleaseSparseMat(KxSparseMat** mat) {
    KX_Require(mat, Error::BadHeader, "");
    if (!*mat) return;
    KX_Require(as<KxSparseMat>(*mat), Error::BadFlag, "");
    const Block<KxSparseMat> released(std::exchange(*mat, nullptr));
    // The set and its nodes live in the storage and go with it. The pointer is copied out because
    // the set that holds it disappears too.
    KxMemStorage* storage = released->nodeSet->storage;
    kxReleaseMemStorage(&storage);
    kxFree_(released->hashTable);
}

KxSparseMat* kxCloneSparseMat(const KxSparseMat* src) {
    KX_Require(as<KxSparseMat>(src), Error::BadArgument, "Invalid sparse array header");
    // The owner releases the half-made clone if copying fails.
    Owned<KxSparseMat> mat(kxCreateSparseMat(src->dims, src->size, src->type));
    copyNodes(src, mat.get());
    return mat.release();
}

KxSparseNode* kxInitSparseMatIterator(const KxSparseMat* mat, KxSparseMatIterator* it) {
    KX_Require(as<KxSparseMat>(mat), Error::BadArgument, "Invalid sparse matrix header");
    KX_Require(it, Error::NullPointer, "NULL iterator pointer");
    KxSparseNode** const end = mat->hashTable + mat->hashSize;
    // Skips the empty buckets in front. In an array without nodes the iterator gets a null node
    // and the table size as its bucket.
    KxSparseNode** const bucket = std::find_if(mat->hashTable, end, [](KxSparseNode* node) { return node; });
    *it = {mat, bucket == end ? nullptr : *bucket, static_cast<int>(bucket - mat->hashTable)};
    return it->node;
}

// To and from the sparse arrays of C++

KxSparseMat* kxCreateSparseMat(const SparseMat& src) {
    // Null stands for a source without a header as well as for one with more dimensions than a C
    // array can have.
    if (!src.hdr || src.dims() > KX_MAX_DIM) return nullptr;
    Owned<KxSparseMat> mat(kxCreateSparseMat(src.dims(), src.size(), src.type()));
    for (SparseMatConstIterator it = src.begin(), end = src.end(); it != end; ++it)
        std::memcpy(sparseValue(mat.get(), it.node()->indices, Missing::Add), it.ptr, src.elemSize());
    return mat.release();
}

void KxSparseMat::copyToSparseMat(SparseMat& m) const {
    m.create(dims, size, type);
    KxSparseMatIterator it;
    for (KxSparseNode* node = kxInitSparseMatIterator(this, &it); node; node = kxNextSparseNode(&it)) {
        // The hash is asked of `m`, as the one stored in the node has lost bit 31.
        const int* const idx = indicesOf(this, node);
        std::memcpy(m.newNode(idx, m.hash(idx)), valueOf(this, node), m.elemSize());
    }
}
