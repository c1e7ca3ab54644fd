// Sorting, searching, reversing and partitioning sequences, in place and across their blocks.
#include <algorithm>
#include <cstring>
#include <numeric>
#include <vector>

#include "core/src/legacy/sets_c.hpp"

using namespace kx;

namespace {

// The elements by index. It remembers the last block, so each place that moves through them has one of its own.
class Elements {
public:
    explicit Elements(const KxSeq* seq) : esz_(seq->elem_size), block_(seq->first) {}

    uchar* operator[](int i) {
        while (i < start_) {
            block_ = block_->prev;
            start_ -= block_->count;
        }
        while (i - start_ >= block_->count) {
            start_ += block_->count;
            block_ = block_->next;
        }
        return block_->data + (i - start_) * esz_;
    }

private:
    ptrdiff_t esz_;
    KxSeqBlock* block_;
    int start_ = 0;
};

// Quicksort that parts a range into less than the pivot, equal to it and greater. It stays within the range whatever
// the comparison says, and its steps settle where elements that compare equal end up.
class Sorter {
public:
    Sorter(const KxSeq* seq, KxCmpFunc cmp, void* userdata)
        : a_(seq), b_(seq), c_(seq), d_(seq), esz_(seq->elem_size), cmp_(cmp), userdata_(userdata) {}

    void operator()(int first, int last) {
        struct Range {
            int first, last;
            int size() const { return last - first + 1; }
        } range{first, last}, waiting[32];  // the larger parts, each at most half of the one before
        for (int count = 0;;) {
            const auto [less, greater] =
                range.size() <= 7 ? sortFew(range.first, range.last) : partition(range.first, range.last);
            Range smaller{range.first, range.first + less - 1}, larger{range.last - greater + 1, range.last};
            if (less > greater) std::swap(smaller, larger);
            if (smaller.size() > 1) {
                waiting[count++] = larger;
                range = smaller;
            } else if (larger.size() > 1) {
                range = larger;
            } else if (count > 0) {
                range = waiting[--count];
            } else {
                return;
            }
        }
    }

private:
    struct Parts {
        int less, greater;  // how many elements at each end are still to be sorted
    };

    int compare(const uchar* a, const uchar* b) { return cmp_(a, b, userdata_); }
    void swap(uchar* a, uchar* b) {
        if (a != b) std::swap_ranges(a, a + esz_, b);
    }
    void swapRuns(int i, int j, int n) {
        for (; n > 0; n--) swap(a_[i++], d_[j++]);
    }

    uchar* median(uchar* a, uchar* b, uchar* c) {
        const int ab = compare(a, b), bc = compare(b, c);
        if (ab < 0 ? bc < 0 : bc > 0) return b;
        return (compare(a, c) < 0) == (ab < 0) ? c : a;
    }

    uchar* choosePivot(int first, int last) {
        const int n = last - first + 1, middle = first + n / 2, d = n / 8;
        if (n <= 40) return median(a_[first], b_[middle], c_[last]);
        uchar* const low = median(a_[first], a_[first + d], a_[first + 2 * d]);
        uchar* const mid = median(b_[middle - d], b_[middle], b_[middle + d]);
        return median(low, mid, median(c_[last - 2 * d], c_[last - d], c_[last]));
    }

    Parts sortFew(int first, int last) {
        insertionSort(first, last, INT_MAX);
        return {0, 0};
    }

    // Returns how far it came with about this many moves: up to there the elements are sorted.
    int insertionSort(int first, int last, int64 moves) {
        int i = first + 1;
        for (; i <= last && moves >= 0; i++)
            for (int j = i; j > first && compare(a_[j - 1], b_[j]) > 0; j--, moves--) swap(a_[j - 1], b_[j]);
        return i;
    }

    // Equal elements gather at both ends: up to `equalLeft`, and from behind `equalRight` on.
    Parts partition(int first, int last) {
        uchar* const pivot = a_[first];
        swap(choosePivot(first, last), pivot);
        int left = first + 1, right = last, equalLeft = left, equalRight = right;
        bool swapped = false;
        const auto gatherLeft = [&] {
            swap(a_[left], b_[equalLeft++]);
            swapped = true;
        };
        for (;;) {
            int order;
            for (; left != right && (order = compare(a_[left], pivot)) <= 0; left++)
                if (order == 0) gatherLeft();
            for (; left != right && (order = compare(d_[right], pivot)) >= 0; right--)
                if (order == 0) {
                    swap(d_[right], c_[equalRight--]);
                    swapped = true;
                }
            if (left == right) {
                order = compare(a_[left], pivot);
                if (order == 0) gatherLeft();
                order <= 0 ? left++ : right--;
                break;
            }
            swap(a_[left++], d_[right]);
            swapped = true;
            if (left == right--) break;
        }
        if (!swapped) {
            // Often all is nearly sorted. If not, the parts are right, but for the pivot: the greatest of the first
            // one, it stands where that is sorted up to.
            const int sorted = insertionSort(first, last, int64(16) * (last - first));
            if (sorted > last) return {0, 0};
            swap(a_[std::min(sorted, left) - 1], b_[left - 1]);
            return {left - 1 - first, last + 1 - left};
        }

        const int less = left - equalLeft, greater = equalRight - right;
        const int fromLeft = std::min(less, equalLeft - first), fromRight = std::min(greater, last - equalRight);
        swapRuns(first, left - fromLeft, fromLeft);
        swapRuns(left, last - fromRight + 1, fromRight);
        return {less, greater};
    }

    Elements a_, b_, c_, d_;
    const int esz_;
    const KxCmpFunc cmp_;
    void* const userdata_;
};

void requireSeq(const KxSeq* seq, const char* function) {
    KX_RequireIn(function, seq, Error::NullPointer, "Bad input sequence");
    KX_RequireIn(function, as<KxSeq>(seq), Error::BadArgument, "Bad input sequence");
}

}  // namespace

void kxSeqSort(KxSeq* seq, KxCmpFunc cmp, void* userdata) {
    requireSeq(seq, __func__);
    KX_Require(cmp, Error::NullPointer, "Null compare function");
    if (seq->total > 1) Sorter(seq, cmp, userdata)(0, seq->total - 1);
}

uchar* kxSeqSearch(KxSeq* seq, const void* element, KxCmpFunc cmp, int isSorted, int* elemIdx, void* userdata) {
    if (elemIdx) *elemIdx = -1;
    requireSeq(seq, __func__);
    KX_Require(element, Error::NullPointer, "Null element pointer");
    if (seq->total == 0) return nullptr;
    KX_Require(cmp || !isSorted, Error::NullPointer, "Null compare function");

    Elements elements(seq);
    uchar* found = nullptr;
    int low = 0;
    for (int high = seq->total; low < high && !found;) {
        const int i = isSorted ? low + (high - low) / 2 : low;
        uchar* const candidate = elements[i];
        const int order = cmp ? cmp(element, candidate, userdata) : std::memcmp(element, candidate, seq->elem_size);
        if (order == 0)
            found = elements[low = i];
        else if (order < 0 && isSorted)
            high = i;
        else
            low = i + 1;
    }
    if (elemIdx) *elemIdx = low;
    return found;
}

void kxSeqInvert(KxSeq* seq) {
    KX_RequireIn("kxStartReadSeq", seq, Error::NullPointer, "");
    Elements front(seq), back(seq);
    for (int i = 0, j = seq->total - 1; i < j; i++, j--) std::swap_ranges(front[i], front[i] + seq->elem_size, back[j]);
}

int kxSeqPartition(const KxSeq* seq, KxMemStorage* storage, KxSeq** labels, KxCmpFunc isEqual, void* userdata) {
    KX_Require(labels && seq && isEqual, Error::NullPointer, "");
    if (!storage) storage = seq->storage;
    KX_Require(storage, Error::NullPointer, "");

    // Each class is a tree of indices that lead to its root.
    const int total = seq->total;
    std::vector<uchar*> elements(total);
    std::vector<int> parent(total);
    std::iota(parent.begin(), parent.end(), 0);
    Elements all(seq);
    for (int i = 0; i < total; i++) {
        const bool isFree = as<KxSet>(seq) && reinterpret_cast<KxSetElem*>(all[i])->flags < 0;
        elements[i] = isFree ? nullptr : all[i];
    }
    const auto rootOf = [&](int i) {
        for (; parent[i] != i; i = parent[i]) parent[i] = parent[parent[i]];
        return i;
    };
    for (int i = 0; i < total; i++)
        for (int j = 0; elements[i] && j < total; j++)
            if (i != j && elements[j] && isEqual(elements[i], elements[j], userdata)) {
                const int a = rootOf(i), b = rootOf(j);
                parent[std::max(a, b)] = std::min(a, b);  // the root is the first of its class
            }

    KxSeq* const result = kxCreateSeq(0, sizeof(KxSeq), sizeof(int), storage);
    std::vector<int> classOf(total, -1);
    int classes = 0;
    for (int i = 0; i < total; i++) {
        if (elements[i]) classOf[i] = rootOf(i) == i ? classes++ : classOf[rootOf(i)];
        kxSeqPush(result, &classOf[i]);
    }
    *labels = result;
    return classes;
}
