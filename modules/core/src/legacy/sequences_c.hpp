// Sequences from the inside: their growth, and places in them.
#pragma once

#include "core/src/legacy/storage_c.hpp"

namespace kx {

// Makes room for at least one more element at an end. A block that lost its elements goes back to the free ones.
void growSeq(KxSeq* seq, bool inFront);
void releaseEmptyBlock(KxSeq* seq, bool inFront);
void appendBlock(KxSeq* seq, KxSeqBlock* block);

// Stands in place of the free blocks of a sequence whose elements belong to another one. Such a sequence may only grow.
extern KxSeqBlock sharedElements;
inline void requireOwnElements(const KxSeq* seq, const char* function) {
    KX_RequireIn(function, seq->free_blocks != &sharedElements, Error::BadArgument,
                 "A slice that shares its elements can only grow");
}

// Indices below 0 count from the end, and those from `limit` on from the start: once, so the result may be out of
// range.
inline int wrapIndex(int index, int total, int limit) {
    if (index < 0) index += total;
    return index >= limit ? index - total : index;
}

// A place in a sequence that has elements. Behind the last element comes the first one again.
class SeqCursor {
public:
    SeqCursor(const KxSeq* seq, KxSeqBlock* block, uchar* ptr) : seq_(seq), block_(block), ptr_(ptr) {}
    SeqCursor(const KxSeq* seq, int index) : seq_(seq) {
        seek(seq->first, index <= seq->total / 2 ? index : index - seq->total);
    }

    uchar* operator*() const { return ptr_; }
    KxSeqBlock* block() const { return block_; }
    int index() const { return block_->start_index - seq_->first->start_index + behind(); }
    // How many elements of the block lie before this one, and how many from it on.
    int behind() const { return static_cast<int>((ptr_ - block_->data) / seq_->elem_size); }
    int ahead() const { return block_->count - behind(); }

    SeqCursor& operator++() {
        ptr_ += seq_->elem_size;
        if (ptr_ == address(block_, block_->count)) seek(block_->next, 0);
        return *this;
    }
    SeqCursor& operator--() {
        if (ptr_ == block_->data)
            seek(block_, -1);
        else
            ptr_ -= seq_->elem_size;
        return *this;
    }
    SeqCursor& operator+=(int n) {
        seek(block_, behind() + n);
        return *this;
    }

private:
    uchar* address(const KxSeqBlock* block, int i) const {
        return block->data + static_cast<ptrdiff_t>(i) * seq_->elem_size;
    }
    // The i-th element from the start of the block on. While a sequence is written it may have blocks, but no elements
    // yet.
    void seek(KxSeqBlock* block, int i) {
        if (seq_->total == 0) i = 0;
        for (; seq_->total && i >= block->count; block = block->next) i -= block->count;
        while (i < 0) {
            block = block->prev;
            i += block->count;
        }
        block_ = block;
        ptr_ = address(block, i);
    }

    const KxSeq* seq_;
    KxSeqBlock* block_;
    uchar* ptr_;
};

}  // namespace kx
