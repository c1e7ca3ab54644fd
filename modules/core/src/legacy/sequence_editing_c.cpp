// Changing sequences inside, and in slices. Everything happens by opening and closing gaps, on the side where fewer
// elements have to move.
#include <cstring>
#include <vector>

#include "core/src/legacy/sequences_c.hpp"

using namespace kx;

namespace {

// Copies elements to another place in the sequence; the two may overlap.
void moveElements(const KxSeq* seq, int from, int to, int count) {
    if (count <= 0) return;
    const size_t esz = seq->elem_size;
    // Going from the first element when they move down, and from the last when they move up, keeps
    // a copy from overwriting elements still to be read: 2, 3, 4 moving to 3, 4, 5 must start with
    // 4.
    const bool forward = to < from;
    const int last = forward ? 0 : count - 1;
    SeqCursor src(seq, from + last), dst(seq, to + last);
    for (int n; count > 0; count -= n) {
        if (forward) {
            // A run ends at the nearer block border of source and destination, whose blocks need
            // not line up. Within one block the two runs can overlap, hence memmove.
            n = std::min({count, src.ahead(), dst.ahead()});
            std::memmove(*dst, *src, n * esz);
        } else {
            n = std::min({count, src.behind() + 1, dst.behind() + 1});
            // Both cursors stand on the last element of the run, so it begins n - 1 elements
            // before them, and `behind() + 1` counts that element too.
            std::memmove(*dst - (n - 1) * esz, *src - (n - 1) * esz, n * esz);
        }
        src += forward ? n : -n;
        dst += forward ? n : -n;
    }
}

// Makes n places at `index` and leaves them unfilled. With 10 elements, index 2 and n = 3, three
// places are pushed in front, which puts the old 0 and 1 at 3 and 4; moving them back to 0 and 1
// frees 2 to 4. For index 7, elements 7 to 9 move to 10 to 12 instead.
void openGap(KxSeq* seq, int index, int n, const char* function) {
    const int total = seq->total;
    const bool front = index < total / 2;
    const int moved = front ? index : total - index;
    // Adding places at an end touches no existing element, so this matters just when some have to
    // move.
    if (moved > 0) requireOwnElements(seq, function);
    kxSeqPushMulti(seq, nullptr, n, front);
    moveElements(seq, front ? n : index, front ? 0 : index + n, moved);
}

// Shifts the shorter side over the removed elements, then drops the n leftover places at that end.
// Removing 2 to 4 of 10 from the front side moves 0 and 1 to 3 and 4 and pops three in front. The
// caller makes sure that start + n is within the total.
void closeGap(KxSeq* seq, int start, int n, bool front, const char* function) {
    // kxSeqPopMulti checks this as well, but by then elements would have been overwritten.
    requireOwnElements(seq, function);
    const int end = start + n;
    if (front)
        moveElements(seq, 0, n, start);
    else
        moveElements(seq, end, start, seq->total - end);
    kxSeqPopMulti(seq, nullptr, n, front);
}

void requireCount(const KxSeq* seq, int count, const char* function) {
    KX_RequireIn(function, seq, Error::NullPointer, "NULL sequence pointer");
    KX_RequireIn(function, count >= 0, Error::BadSize, "number of removed elements is negative");
}

// Overwrites places that already exist, so openGap has to come first. The copy is split at block
// borders.
void copyInto(KxSeq* seq, int index, const uchar* elements, int count) {
    SeqCursor dst(seq, index);
    for (int n; count > 0; count -= n) {
        n = std::min(count, dst.ahead());
        const size_t size = n * static_cast<size_t>(seq->elem_size);
        std::memcpy(*dst, elements, size);
        elements += size;
        dst += n;
    }
}

}  // namespace

uchar* kxSeqInsert(KxSeq* seq, int beforeIndex, const void* element) {
    KX_Require(seq, Error::NullPointer, "");
    // The place behind the last element is valid here, hence total + 1, while kxSeqRemove needs an
    // existing element.
    const int index = wrapIndex(beforeIndex, seq->total, seq->total + 1);
    KX_Require(0 <= index && index <= seq->total, Error::OutOfRange, "");
    // An empty sequence ends up here, as index 0 is then also the total.
    if (index == seq->total) return kxSeqPush(seq, element);
    if (index == 0) return kxSeqPushFront(seq, element);
    openGap(seq, index, 1, __func__);
    // Looked up after the gap is open, because elements have changed places. With a null `element`
    // the caller fills the place through the returned pointer.
    uchar* const added = *SeqCursor(seq, index);
    if (element) std::memcpy(added, element, seq->elem_size);
    return added;
}

void kxSeqRemove(KxSeq* seq, int index) {
    KX_Require(seq, Error::NullPointer, "");
    index = wrapIndex(index, seq->total, seq->total);
    KX_Require(0 <= index && index < seq->total, Error::OutOfRange, "Invalid index");
    // Of 10 elements, index 4 has four before it and closes from the front; index 5 has four
    // behind it and closes from the back.
    closeGap(seq, index, 1, index < seq->total / 2, __func__);
}

// Keeps the order of `elements` at both ends. Null `elements` just adds the places, as openGap
// needs.
void kxSeqPushMulti(KxSeq* seq, const void* elements, int count, int inFront) {
    requireCount(seq, count, __func__);
    const size_t esz = seq->elem_size;
    const uchar* from = static_cast<const uchar*>(elements);
    while (count > 0 && inFront) {
        // growSeq puts a new first block in place whose `start_index` is its whole room, so the
        // next n is above zero.
        if (!seq->first || seq->first->start_index == 0) growSeq(seq, true);
        KxSeqBlock* const block = seq->first;
        const int n = std::min(block->start_index, count);
        count -= n;
        // `start_index` falls by as much as `count` rises, so their sum, where the next block
        // begins, stays right.
        block->start_index -= n;
        block->count += n;
        block->data -= n * esz;
        seq->total += n;
        // The blocks fill backwards, so the tail of the input goes first. With 5 elements and room
        // for 2, count is already 3 here and elements 3 and 4 are copied; 0 to 2 follow in a new
        // block.
        if (from) std::memcpy(block->data, from + count * esz, n * esz);
    }
    while (count > 0) {
        if (seq->ptr >= seq->block_max) growSeq(seq, false);
        const int n = std::min(static_cast<int>((seq->block_max - seq->ptr) / seq->elem_size), count);
        count -= n;
        if (from) {
            std::memcpy(seq->ptr, from, n * esz);
            from += n * esz;
        }
        seq->ptr += n * esz;
        // Whether growSeq extended the last block or added one, `ptr` lies in the last block of
        // the ring, which is `first->prev`.
        seq->first->prev->count += n;
        seq->total += n;
    }
}

// Hands the elements out in sequence order from either end. Asking for 10 of 4 gives 4, at the
// start of the buffer.
void kxSeqPopMulti(KxSeq* seq, void* elements, int count, int inFront) {
    requireCount(seq, count, __func__);
    count = std::min(count, seq->total);
    if (count > 0) requireOwnElements(seq, __func__);
    const size_t esz = seq->elem_size;
    uchar* to = static_cast<uchar*>(elements);
    while (count > 0) {
        KxSeqBlock* const block = inFront ? seq->first : seq->first->prev;
        const int n = std::min(block->count, count);
        count -= n;
        block->count -= n;
        seq->total -= n;
        if (inFront) {
            if (to) {
                std::memcpy(to, block->data, n * esz);
                to += n * esz;
            }
            block->data += n * esz;
            block->start_index += n;
        } else {
            seq->ptr -= n * esz;
            // From the back, the later elements come out first, so the buffer is filled from its
            // end; `count` is now what still belongs before this run.
            if (to) std::memcpy(to + count * esz, seq->ptr, n * esz);
        }
        // Comes last in the round: it works out the room of the block from `start_index`, `data`
        // and `ptr` as they are after the pop.
        if (block->count == 0) releaseEmptyBlock(seq, inFront);
    }
}

void kxClearSeq(KxSeq* seq) {
    KX_Require(seq, Error::NullPointer, "");
    // The emptied blocks are kept in `free_blocks` for later growth; the storage does not get them
    // back.
    kxSeqPopMulti(seq, nullptr, seq->total, 0);
}

// Slices

void* kxCvtSeqToArray(const KxSeq* seq, void* elements, KxSlice slice) {
    KX_Require(seq && elements, Error::NullPointer, "");
    int length = kxSliceLength(slice, seq);
    // Null here means an empty slice, not an error: `elements` stays untouched and the start index
    // goes unchecked.
    if (length == 0) return nullptr;
    const int start = wrapIndex(slice.start_index, seq->total, seq->total);
    KX_RequireIn("kxSetSeqReaderPos", 0 <= start && start < seq->total, Error::OutOfRange, "");
    SeqCursor src(seq, start);
    uchar* to = static_cast<uchar*>(elements);
    for (int n; length > 0; length -= n) {
        n = std::min(length, src.ahead());
        const size_t bytes = n * static_cast<size_t>(seq->elem_size);
        std::memcpy(to, *src, bytes);
        to += bytes;
        src += n;
    }
    return elements;
}

// With `copyData` the elements are pushed into new blocks; without it, new block headers point at
// the elements of `seq`, which must outlive the slice. A header larger than KxSeq keeps its size,
// but its further fields are zero.
KxSeq* kxSeqSlice(const KxSeq* seq, KxSlice slice, KxMemStorage* storage, int copyData) {
    KX_Require(as<KxSeq>(seq), Error::BadArgument, "Invalid sequence header");
    if (!storage) storage = seq->storage;
    KX_Require(storage, Error::NullPointer, "NULL storage pointer");
    int length = kxSliceLength(slice, seq);
    const int start = wrapIndex(slice.start_index, seq->total, seq->total);
    KX_Require(length == 0 || (0 <= start && start < seq->total), Error::OutOfRange, "Bad sequence slice");

    KxSeq* const part = kxCreateSeq(seq->flags, seq->header_size, seq->elem_size, storage);
    if (length == 0) return part;
    SeqCursor src(seq, start);
    for (int n; length > 0; length -= n, src += n) {
        n = std::min(length, src.ahead());
        if (copyData) {
            kxSeqPushMulti(part, *src, n, 0);
            continue;
        }
        // One header for each run; its start index is the number of elements already in the slice.
        // `ptr` and `block_max` stay null and the first start index is 0, so a push at either end
        // takes a new block instead of writing into the source.
        KxSeqBlock* const block = static_cast<KxSeqBlock*>(kxMemStorageAlloc(storage, sizeof(KxSeqBlock)));
        *block = {block, block, part->total, n, *src};
        appendBlock(part, block);
        part->total += n;
    }
    if (!copyData) part->free_blocks = &sharedElements;
    return part;
}

void kxSeqRemoveSlice(KxSeq* seq, KxSlice slice) {
    KX_Require(as<KxSeq>(seq), Error::BadArgument, "Invalid sequence header");
    const int total = seq->total, length = kxSliceLength(slice, seq);
    const int start = wrapIndex(slice.start_index, total, total);
    // Checked before the length, so an empty sequence fails here even for an empty slice.
    KX_Require(0 <= start && start < total, Error::OutOfRange, "start slice index is out of range");
    if (length == 0) return;
    // Start and length can each be close to INT_MAX, so the sum needs 64 bits.
    const int64 end = static_cast<int64>(start) + length;
    if (end < total) {
        closeGap(seq, start, length, start <= total - end, __func__);
    } else {
        // The slice reaches the end or goes on at the front, so nothing has to move. Of 10
        // elements, start 8 and length 4 give end 12: two are popped at the back and two in front.
        kxSeqPopMulti(seq, nullptr, total - start, 0);
        kxSeqPopMulti(seq, nullptr, static_cast<int>(end - total), 1);
    }
}

void kxSeqInsertSlice(KxSeq* seq, int beforeIndex, const KxArr* fromArr) {
    KX_Require(as<KxSeq>(seq), Error::BadArgument, "Invalid destination sequence header");
    const KxSeq* from = as<KxSeq>(fromArr);
    KxSeq header;
    KxSeqBlock block;
    if (!from) {
        const KxMat* const mat = asFullMat(fromArr);
        KX_Require(mat, Error::BadArgument, "Source is not a sequence nor matrix");
        KX_Require(mat->type & Mat::CONTINUITY_BIT && (mat->rows == 1 || mat->cols == 1), Error::BadArgument,
                   "The source array must be 1d coninuous vector");
        // One of the two sizes is 1, so rows + cols - 1 is the length: 1 by 5 gives 5. The header
        // and its single block live on the stack, for this call alone.
        from = kxMakeSeqHeaderForArray(0, sizeof header, KX_ELEM_SIZE(mat->type), mat->data, mat->rows + mat->cols - 1,
                                       &header, &block);
    }
    KX_Require(from != seq, Error::BadArgument, "A sequence can't be inserted into itself");
    KX_Require(from->elem_size == seq->elem_size, Error::UnmatchedSizes,
               "Source and destination sequence element sizes are different.");
    // An empty source returns before `beforeIndex` is checked.
    if (from->total == 0) return;
    const int index = wrapIndex(beforeIndex, seq->total, seq->total + 1);
    KX_Require(0 <= index && index <= seq->total, Error::OutOfRange, "");
    // Copied first: the source may be a slice that shares elements with the sequence, where they move.
    const int count = from->total;
    std::vector<uchar> elements(count * static_cast<size_t>(from->elem_size));
    kxCvtSeqToArray(from, elements.data(), {0, count});
    openGap(seq, index, count, __func__);
    copyInto(seq, index, elements.data(), count);
}

namespace kx {

uchar* seqPush(KxSeq* seq, const void* element) { return kxSeqPush(seq, element); }
uchar* seqPushFront(KxSeq* seq, const void* element) { return kxSeqPushFront(seq, element); }
void seqPop(KxSeq* seq, void* element) { kxSeqPop(seq, element); }
void seqPopFront(KxSeq* seq, void* element) { kxSeqPopFront(seq, element); }
void seqRemove(KxSeq* seq, int index) { kxSeqRemove(seq, index); }
void clearSeq(KxSeq* seq) { kxClearSeq(seq); }
// An index out of range gives null here, while seqRemove treats it as an error.
uchar* getSeqElem(const KxSeq* seq, int index) { return kxGetSeqElem(seq, index); }
void seqRemoveSlice(KxSeq* seq, KxSlice slice) { kxSeqRemoveSlice(seq, slice); }
void seqInsertSlice(KxSeq* seq, int beforeIndex, const void* fromArr) { kxSeqInsertSlice(seq, beforeIndex, fromArr); }

}  // namespace kx
