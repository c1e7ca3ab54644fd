// The sparse array: a hash table whose nodes lie in one pool and are linked by their offsets in it.
//
// The order in which elements are visited is part of the interface, as sums over them depend on it. It follows from two
// rules: a node is linked at the head of its bucket, and a rebuilt table takes the nodes in the order of a visit.
#include <bit>
#include <cstring>
#include <utility>

#include "core/src/numbers/tables.hpp"
#include "kestrix2/core/sparse.hpp"

namespace kx {

namespace {

// A power of two, as a bucket is picked by masking the hash with the table size less one.
constexpr size_t SmallestTable = 8;
// Changing it may move elements to other buckets and so change the order of a visit.
constexpr size_t HashScale = 0x5BD1E995;

constexpr size_t roundUp(size_t n, size_t unit) { return (n + unit - 1) / unit * unit; }

}  // namespace

// Each node holds just `dims` indices, then the value at an offset that suits its channel type. If
// the indices began at byte 16, three of them would end at 28, a double would start at 32 and the
// node take 40 bytes. Rounding to size_t keeps the hash and link of the next node aligned.
SparseMat::Hdr::Hdr(int dims_, const int* sizes_, int type)
    : refcount(1),
      dims(dims_),
      valueOfs(static_cast<int>(roundUp(offsetof(Node, indices) + dims_ * sizeof(int), KX_ELEM_SIZE1(type)))),
      nodeBytes(roundUp(valueOfs + KX_ELEM_SIZE(type), sizeof(size_t))),
      sizes{} {
    std::copy(sizes_, sizes_ + dims_, sizes);
    clear();
}

void SparseMat::Hdr::clear() {
    buckets.assign(SmallestTable, 0);
    // Offset 0 stands for no node, so the first node of the pool stays unused. With no free node
    // listed, the first insert() enlarges the pool.
    nodePool.assign(nodeBytes, 0);
    usedNodes = freeHead = 0;
}

SparseMat::SparseMat(const SparseMat& m) : flags(m.flags), hdr(m.hdr) {
    if (hdr) __atomic_fetch_add(&hdr->refcount, 1, __ATOMIC_RELAXED);
}
SparseMat::SparseMat(SparseMat&& m) noexcept : flags(m.flags), hdr(std::exchange(m.hdr, nullptr)) {}

SparseMat& SparseMat::operator=(const SparseMat& m) {
    SparseMat copy(m);
    return *this = std::move(copy);
}
SparseMat& SparseMat::operator=(SparseMat&& m) noexcept {
    std::swap(flags, m.flags);
    std::swap(hdr, m.hdr);
    return *this;
}

void SparseMat::release() noexcept {
    // The exchange makes a second call harmless. The count before the decrement is compared, so 1
    // means the last holder; acquire and release order has the other holders' writes done before
    // the delete.
    Hdr* const h = std::exchange(hdr, nullptr);
    if (h && __atomic_fetch_add(&h->refcount, -1, __ATOMIC_ACQ_REL) == 1) delete h;
}

void SparseMat::create(int d, const int* _sizes, int type_) {
    KX_Assert(_sizes && 0 < d && d <= KX_MAX_DIM);
    for (int i = 0; i < d; i++) KX_Assert(_sizes[i] > 0);
    type_ = KX_MAT_TYPE(type_);
    // A header with other holders isn't cleared, as they would lose their elements; this array
    // gets a new one instead.
    if (hdr && type_ == type() && d == hdr->dims && std::equal(_sizes, _sizes + d, hdr->sizes) &&
        __atomic_load_n(&hdr->refcount, __ATOMIC_ACQUIRE) == 1)
        return hdr->clear();
    Hdr* const fresh = new Hdr(d, _sizes, type_);  // first, since the sizes may be those of the old header
    release();
    flags = MAGIC_VAL | type_;
    hdr = fresh;
}

void SparseMat::clear() {
    // Unlike create(), this empties every array that shares the header.
    if (hdr) hdr->clear();
}

size_t SparseMat::hash(const int* idx) const {
    if (!hdr) return 0;
    // Unsigned arithmetic wraps around; (2, 3) gives 2 * HashScale + 3.
    size_t h = static_cast<unsigned>(idx[0]);
    for (int i = 1; i < hdr->dims; i++) h = h * HashScale + static_cast<unsigned>(idx[i]);
    return h;
}

// Where an element is linked: the bucket, and the offsets of its node (0 if it is not stored) and of the one before.
struct SparseMat::Place {
    size_t bucket, node, previous;
};

SparseMat::Place SparseMat::locate(const int* idx, size_t hashval) const {
    // With 8 buckets, hash 21 goes to bucket 21 & 7 = 5. The full hash is compared before the
    // indices, so a caller's own `hashval` must be the one the element was stored with.
    Place p{hashval & (hdr->buckets.size() - 1), 0, 0};
    for (p.node = hdr->buckets[p.bucket]; p.node; p.previous = p.node, p.node = node(p.node)->nextOfs) {
        const Node* const n = node(p.node);
        if (n->hashValue == hashval && std::equal(idx, idx + hdr->dims, n->indices)) break;
    }
    return p;
}

// The pointer holds no longer than until the next insertion, which may move the pool.
uchar* SparseMat::access(const int* idx, size_t hashval, bool createMissing) {
    if (const size_t ofs = locate(idx, hashval).node) return hdr->nodePool.data() + ofs + hdr->valueOfs;
    return createMissing ? insert(idx, hashval, "ptr") : nullptr;
}

uchar* SparseMat::ptr(int i0, bool createMissing, const size_t* hashval) {
    KX_Assert(hdr && hdr->dims == 1);
    return access(&i0, hashval ? *hashval : static_cast<size_t>(i0), createMissing);
}
uchar* SparseMat::ptr(int i0, int i1, bool createMissing, const size_t* hashval) {
    KX_Assert(hdr && hdr->dims == 2);
    const int idx[] = {i0, i1};
    return access(idx, hashval ? *hashval : hash(idx), createMissing);
}
uchar* SparseMat::ptr(int i0, int i1, int i2, bool createMissing, const size_t* hashval) {
    KX_Assert(hdr && hdr->dims == 3);
    const int idx[] = {i0, i1, i2};
    return access(idx, hashval ? *hashval : hash(idx), createMissing);
}
uchar* SparseMat::ptr(const int* idx, bool createMissing, const size_t* hashval) {
    KX_Assert(hdr);
    return access(idx, hashval ? *hashval : hash(idx), createMissing);
}

void SparseMat::eraseAt(const int* idx, size_t hashval) {
    const Place p = locate(idx, hashval);
    if (p.node) removeNode(p.bucket, p.node, p.previous);
}
void SparseMat::erase(int i0, const size_t* hashval) {
    KX_Assert(hdr && hdr->dims == 1);
    eraseAt(&i0, hashval ? *hashval : static_cast<size_t>(i0));
}
void SparseMat::erase(int i0, int i1, const size_t* hashval) {
    KX_Assert(hdr && hdr->dims == 2);
    const int idx[] = {i0, i1};
    eraseAt(idx, hashval ? *hashval : hash(idx));
}
void SparseMat::erase(int i0, int i1, int i2, const size_t* hashval) {
    KX_Assert(hdr && hdr->dims == 3);
    const int idx[] = {i0, i1, i2};
    eraseAt(idx, hashval ? *hashval : hash(idx));
}
void SparseMat::erase(const int* idx, const size_t* hashval) {
    KX_Assert(hdr);
    eraseAt(idx, hashval ? *hashval : hash(idx));
}

uchar* SparseMat::newNode(const int* idx, size_t hashval) { return insert(idx, hashval, __func__); }

// Doesn't look for the element first: a second node for the same indices would hide the older one,
// so callers must know that it is missing. `idx` must not point into this array's pool, which may
// move before the indices are copied.
uchar* SparseMat::insert(const int* idx, size_t hashval, const char* self) {
    // A negative index becomes a huge unsigned one, so one comparison checks both ends, before
    // anything is changed.
    for (int i = 0; i < hdr->dims; i++)
        KX_RequireIn(self, static_cast<unsigned>(idx[i]) < static_cast<unsigned>(hdr->sizes[i]), Error::OutOfRange,
                     "index is out of range");
    // The table grows before the node is linked, when its chains would hold more than three nodes on average.
    if (hdr->usedNodes + 1 > 3 * hdr->buckets.size()) resizeHashTab(hdr->buckets.size() * 2);
    if (!hdr->freeHead) {  // half as much room again, all of it free
        const size_t before = hdr->nodePool.size(), bytes = hdr->nodeBytes;
        // With nodes of 40 bytes, the pool grows from 40 to max(60, 320) = 320 bytes, then to 480;
        // the division keeps it a multiple of the node size.
        const size_t room = std::max(before * 3 / 2, 8 * bytes) / bytes * bytes;
        hdr->nodePool.resize(room);
        for (size_t ofs = before; ofs < room; ofs += bytes) node(ofs)->nextOfs = ofs + bytes < room ? ofs + bytes : 0;
        hdr->freeHead = before;
    }
    const size_t ofs = hdr->freeHead, bucket = hashval & (hdr->buckets.size() - 1);
    Node* const n = node(ofs);
    hdr->freeHead = n->nextOfs;
    n->hashValue = hashval;
    n->nextOfs = std::exchange(hdr->buckets[bucket], ofs);
    hdr->usedNodes++;
    std::copy(idx, idx + hdr->dims, n->indices);
    uchar* const value = reinterpret_cast<uchar*>(n) + hdr->valueOfs;
    // A reused node still holds the value of the erased element.
    std::memset(value, 0, elemSize());
    return value;
}

void SparseMat::removeNode(size_t bucket, size_t ofs, size_t previous) {
    // The node keeps its place in the pool and is the first to be reused. Its link then belongs to
    // the free list, so an iterator must leave it before.
    Node* const n = node(ofs);
    (previous ? node(previous)->nextOfs : hdr->buckets[bucket]) = n->nextOfs;
    n->nextOfs = std::exchange(hdr->freeHead, ofs);
    hdr->usedNodes--;
}

void SparseMat::resizeHashTab(size_t newsize) {
    KX_Assert(newsize <= hdr->buckets.max_size() / 2);
    // A size of 20 becomes 32. Nodes stay where they are and only their links change, so pointers
    // to values outlast this.
    const size_t size = std::bit_ceil(std::max(newsize, SmallestTable));
    std::vector<size_t> table(size);
    for (size_t ofs : hdr->buckets)
        while (ofs) {
            Node* const n = node(ofs);
            size_t& head = table[n->hashValue & (size - 1)];
            // The old link is saved while the node takes the head of its new bucket: a chain A, B
            // that stays together becomes B, A.
            const size_t next = std::exchange(n->nextOfs, head);
            head = std::exchange(ofs, next);
        }
    hdr->buckets = std::move(table);
}

SparseMatConstIterator::SparseMatConstIterator(const SparseMat* array) : m(array) {
    if (m->hdr) findBucket();
}

// To the head of the first bucket from `bucketIndex` on that has one.
void SparseMatConstIterator::findBucket() {
    const auto& buckets = m->hdr->buckets;
    while (bucketIndex < buckets.size() && !buckets[bucketIndex]) bucketIndex++;
    // A null `ptr` marks the end, which the loops over elements test.
    ptr = bucketIndex < buckets.size() ? m->hdr->nodePool.data() + buckets[bucketIndex] + m->hdr->valueOfs : nullptr;
}

SparseMatConstIterator& SparseMatConstIterator::operator++() {
    if (!ptr || !m || !m->hdr) return *this;
    if (const size_t next = node()->nextOfs) {
        ptr = m->hdr->nodePool.data() + next + m->hdr->valueOfs;
    } else {
        // Without this step findBucket() would find the same bucket again.
        bucketIndex++;
        findBucket();
    }
    return *this;
}

SparseMat::SparseMat(const Mat& m) : SparseMat() {
    create(m.dims, m.size.p, m.type());
    const size_t esz = m.elemSize();
    static constexpr uchar zeros[256] = {};
    const int last = m.dims - 1;
    // Zero means that all bytes are 0, so a float of -0.0 is stored.
    const auto isZero = [](const uchar* p, size_t n) {
        for (; n > sizeof zeros; n -= sizeof zeros, p += sizeof zeros)
            if (std::memcmp(p, zeros, sizeof zeros)) return false;
        return std::memcmp(p, zeros, n) == 0;
    };
    int idx[KX_MAX_DIM] = {};
    for (;;) {
        const uchar* const row = m.ptr(idx);
        // 64 floats, for example; an element of more than 256 bytes is tested alone.
        const size_t run = std::max<size_t>(sizeof zeros / esz, 1);  // elements that are skipped together
        for (int x = 0; x < m.size[last];) {
            const int end = static_cast<int>(std::min<size_t>(m.size[last], x + run));
            if (isZero(row + x * esz, (end - x) * esz)) x = end;
            for (; x < end; x++) {
                if (isZero(row + x * esz, esz)) continue;
                idx[last] = x;
                // Each place is visited once, so no lookup is needed.
                std::memcpy(newNode(idx, hash(idx)), row + x * esz, esz);
            }
        }
        idx[last] = 0;
        int d = last - 1;  // the next row
        // Counts like an odometer: in a 2x3x4 array, row (0, 2) is followed by (1, 0).
        for (; d >= 0 && ++idx[d] == m.size[d]; d--) idx[d] = 0;
        if (d < 0) return;
    }
}

void SparseMat::copyTo(SparseMat& m) const {
    if (hdr == m.hdr) return;
    if (!hdr) return m.release();
    m.create(hdr->dims, hdr->sizes, type());
    // Stored hashes are passed on, so hashes given by a caller still find their elements. create()
    // left the target empty, which lets newNode() do without a lookup.
    for (auto it = begin(); it.ptr; ++it)
        std::memcpy(m.newNode(it.node()->indices, it.node()->hashValue), it.ptr, elemSize());
}

// Calls convert(value, element) for every stored element and its place in the dense array.
template <class F>
void SparseMat::writeInto(Mat& m, F convert) const {
    for (auto it = begin(); it.ptr; ++it) {
        uchar* p = m.data;
        for (int i = 0; i < hdr->dims; i++) p += it.node()->indices[i] * m.step[i];
        convert(it.ptr, p);
    }
}

void SparseMat::copyTo(Mat& m) const {
    KX_Assert(hdr);
    m.create(hdr->dims, hdr->sizes, type());
    m = Scalar();
    writeInto(m, [esz = elemSize()](const uchar* value, uchar* element) { std::memcpy(element, value, esz); });
}

namespace {

// Converts the channels of one element.
using ConvertElem = void (*)(const void* from, void* to, int cn, double alpha, double beta);

template <class S, class D, bool Scaled>
void convertElem(const void* from, void* to, int cn, double alpha, double beta) {
    const S* const src = static_cast<const S*>(from);
    D* const dst = static_cast<D*>(to);
    for (int i = 0; i < cn; i++) {
        if constexpr (Scaled)
            dst[i] = saturate_cast<D>(src[i] * alpha + beta);
        else
            dst[i] = saturate_cast<D>(src[i]);
    }
}

template <bool Scaled>
constexpr auto converters = byDepths([]<class S, class D>() -> ConvertElem {
    if constexpr (std::is_class_v<S> || std::is_class_v<D>)
        return nullptr;  // half precision
    else
        return convertElem<S, D, Scaled>;
});

ConvertElem getConvertElem(int from, int to, double alpha, double beta) {
    const bool scaled = alpha != 1 || beta != 0;
    // The table is indexed by the target depth first; half precision has no converter and fails
    // the assertion.
    const ConvertElem func = (scaled ? converters<true> : converters<false>)[KX_MAT_DEPTH(to)][KX_MAT_DEPTH(from)];
    KX_AssertIn(scaled ? "getConvertScaleElem" : __func__, func != 0);
    return func;
}

int resultType(const SparseMat& m, int rtype) {
    return rtype < 0 ? m.type() : KX_MAKETYPE(KX_MAT_DEPTH(rtype), m.channels());
}

}  // namespace

void SparseMat::convertTo(SparseMat& m, int rtype, double alpha) const {
    rtype = resultType(*this, rtype);
    KX_Assert(hdr != 0);
    const bool inPlace = hdr == m.hdr;  // then every array that shares the header sees the result
    // The header fixes type and node size, so another type needs a new one; arrays that shared the
    // old header keep it and their values.
    if (inPlace && rtype != type()) {
        SparseMat converted;
        convertTo(converted, rtype, alpha);
        m = std::move(converted);
        return;
    }
    const ConvertElem convert = getConvertElem(type(), rtype, alpha, 0);
    if (!inPlace) m.create(hdr->dims, hdr->sizes, rtype);
    for (auto it = begin(); it.ptr; ++it) {
        uchar* const to = inPlace ? const_cast<uchar*>(it.ptr) : m.newNode(it.node()->indices, it.node()->hashValue);
        convert(it.ptr, to, channels(), alpha, 0);
    }
}

void SparseMat::convertTo(Mat& m, int rtype, double alpha, double beta) const {
    rtype = resultType(*this, rtype);
    KX_Assert(hdr);
    const ConvertElem convert = getConvertElem(type(), rtype, alpha, beta);
    // A Scalar holds four values, so `beta` can't fill more channels. This is checked before
    // create(), which may drop what `m` had.
    KX_Check(beta == 0 || channels() <= 4, "cn <= 4");
    m.create(hdr->dims, hdr->sizes, rtype);
    // An element that isn't stored is a zero, thus `beta`: with alpha 2 and beta 5, a stored 3
    // gives 11 and the rest 5.
    m = Scalar::all(beta);
    writeInto(m, [&](const uchar* value, uchar* element) { convert(value, element, channels(), alpha, beta); });
}

}  // namespace kx
