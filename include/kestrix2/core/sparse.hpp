// SparseMat: an n-dimensional array that stores only the elements that were written.
//
// It is a hash table keyed by the index tuple. Elements lie in one growing pool, so a reference to one holds until the
// next insertion. Copies share their contents, as those of a dense array do.
#pragma once

#include <vector>

#include "kestrix2/core/norm.hpp"

namespace kx {

class SparseMatConstIterator;

class KX_API SparseMat {
public:
    enum { MAGIC_VAL = 0x42FD0000 };

    struct Node {  // followed by the rest of its indices and by its value, at `valueOfs`
        size_t hashValue;
        size_t nextOfs;  // offset in the pool of the next node of the bucket (or of the free list), 0 for none
        int indices[1];
    };

    struct KX_API Hdr {
        Hdr(int dims, const int* sizes, int type);
        void clear();

        int refcount;
        int dims;
        int valueOfs;
        size_t nodeBytes;
        size_t usedNodes;
        size_t freeHead;
        std::vector<uchar> nodePool;  // the node at offset 0 is never used
        std::vector<size_t> buckets;  // a power of two of them
        int sizes[KX_MAX_DIM];
    };

    SparseMat() = default;
    SparseMat(int dims, const int* sizes, int type) { create(dims, sizes, type); }
    explicit SparseMat(const Mat& m);  // holds the elements that are not all zero bytes
    SparseMat(const SparseMat& m);
    SparseMat(SparseMat&& m) noexcept;
    ~SparseMat() { release(); }
    SparseMat& operator=(const SparseMat& m);
    SparseMat& operator=(SparseMat&& m) noexcept;

    void create(int dims, const int* sizes, int type);
    void clear();
    void release() noexcept;

    void copyTo(SparseMat& m) const;
    void copyTo(Mat& m) const;
    template <class T>
    void copyTo(Mat_<T>& m) const {
        convertTo(m, DataType<T>::type);
    }
    void convertTo(SparseMat& m, int rtype, double alpha = 1) const;
    void convertTo(Mat& m, int rtype, double alpha = 1, double beta = 0) const;

    int type() const { return KX_MAT_TYPE(flags); }
    int depth() const { return KX_MAT_DEPTH(flags); }
    int channels() const { return KX_MAT_CN(flags); }
    size_t elemSize() const { return size_t(KX_ELEM_SIZE(flags)); }
    int dims() const { return hdr ? hdr->dims : 0; }
    const int* size() const { return hdr ? hdr->sizes : nullptr; }
    int size(int i) const { return hdr ? hdr->sizes[i] : 0; }
    size_t storedCount() const { return hdr ? hdr->usedNodes : 0; }

    // The value of an element, null if it is not stored; `createMissing` stores it as zero. A hash that the caller has
    // computed with `hash` spares doing it again.
    uchar* ptr(int i0, bool createMissing, const size_t* hashval = nullptr);
    uchar* ptr(int i0, int i1, bool createMissing, const size_t* hashval = nullptr);
    uchar* ptr(int i0, int i1, int i2, bool createMissing, const size_t* hashval = nullptr);
    uchar* ptr(const int* idx, bool createMissing, const size_t* hashval = nullptr);
    void erase(int i0, const size_t* hashval = nullptr);
    void erase(int i0, int i1, const size_t* hashval = nullptr);
    void erase(int i0, int i1, int i2, const size_t* hashval = nullptr);
    void erase(const int* idx, const size_t* hashval = nullptr);
    size_t hash(const int* idx) const;

    // Typed access: the element, stored if it was not; its value, 0 if it is not stored; its address, null likewise.
    template <class T, class... Index>
    T& ref(Index... idx) {
        return *reinterpret_cast<T*>(ptr(idx..., true));
    }
    template <class T, class... Index>
    const T* find(Index... idx) const {
        return reinterpret_cast<const T*>(const_cast<SparseMat*>(this)->ptr(idx..., false));
    }
    template <class T, class... Index>
    T value(Index... idx) const {
        const T* const p = find<T>(idx...);
        return p ? *p : T();
    }

    SparseMatConstIterator begin() const;
    SparseMatConstIterator end() const;

    // The steps of insertion and removal. They check no more than they need to stay within the array.
    uchar* newNode(const int* idx, size_t hashval);
    void removeNode(size_t bucket, size_t node, size_t previous);
    void resizeHashTab(size_t newsize);
    Node* node(size_t ofs) { return reinterpret_cast<Node*>(hdr->nodePool.data() + ofs); }
    const Node* node(size_t ofs) const { return reinterpret_cast<const Node*>(hdr->nodePool.data() + ofs); }

    int flags = MAGIC_VAL;
    Hdr* hdr = nullptr;

private:
    struct Place;
    Place locate(const int* idx, size_t hashval) const;
    uchar* access(const int* idx, size_t hashval, bool createMissing);
    uchar* insert(const int* idx, size_t hashval, const char* self);
    void eraseAt(const int* idx, size_t hashval);
    template <class F>
    void writeInto(Mat& m, F convert) const;
};

// Visits the stored elements: bucket by bucket, the latest of a bucket first. Valid until the array is modified.
class KX_API SparseMatConstIterator {
public:
    SparseMatConstIterator() = default;
    explicit SparseMatConstIterator(const SparseMat* m);

    SparseMatConstIterator& operator++();
    const SparseMat::Node* node() const { return reinterpret_cast<const SparseMat::Node*>(ptr - m->hdr->valueOfs); }
    const SparseMat::Node& operator*() const { return *node(); }
    template <class T>
    T& value() const {
        return *reinterpret_cast<T*>(const_cast<uchar*>(ptr));
    }
    friend bool operator==(const SparseMatConstIterator& a, const SparseMatConstIterator& b) { return a.ptr == b.ptr; }
    friend bool operator!=(const SparseMatConstIterator& a, const SparseMatConstIterator& b) { return a.ptr != b.ptr; }

    const SparseMat* m = nullptr;
    size_t bucketIndex = 0;
    const uchar* ptr = nullptr;  // the current value, null at the end

private:
    void findBucket();
};

inline SparseMatConstIterator SparseMat::begin() const { return SparseMatConstIterator(this); }
inline SparseMatConstIterator SparseMat::end() const { return SparseMatConstIterator(); }

// Of the stored elements only, which are single 32F or 64F values.
KX_API double norm(const SparseMat& src, int normType = NORM_L2);
KX_API void minMaxLoc(const SparseMat& src, double* minVal, double* maxVal = nullptr, int* minIdx = nullptr,
                      int* maxIdx = nullptr);
KX_API void normalize(const SparseMat& src, SparseMat& dst, double alpha = 1, int normType = NORM_L2);

}  // namespace kx
