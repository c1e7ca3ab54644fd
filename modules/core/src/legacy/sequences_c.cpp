// Sequences: a ring of blocks, each with its elements side by side.
//
// There is free room behind the last element, up to `block_max`, and before the first one: the `start_index` of the
// first block says how much. Blocks that lost their elements wait for reuse, with `data` and `count` telling where
// their room begins and how many bytes it has.
#include "core/src/legacy/sequences_c.hpp"

#include <cstring>
#include <utility>

namespace kx {

// Its address serves as a mark in `free_blocks` of a slice without copied data. growSeq does not
// take it as a block, and releaseEmptyBlock then leaves emptied blocks out of the list, since
// their room belongs to another sequence.
KxSeqBlock sharedElements;

namespace {

// Renumbers the whole ring when the room in front changes, so that differences between start
// indices stay the same. There must be a first block.
void shiftIndices(KxSeq* seq, int n) {
    KxSeqBlock* block = seq->first;
    do {
        block->start_index += n;
        block = block->next;
    } while (block != seq->first);
}

// A block with room for the next elements, or null if the last one could be extended into the memory behind it.
KxSeqBlock* newRoom(KxSeq* seq, bool inFront) {
    constexpr const char* self = "ikxGrowSeq";
    constexpr int header = sizeof(KxSeqBlock);
    KxMemStorage* const storage = seq->storage;
    // A header made by kxMakeSeqHeaderForArray has no storage, so it cannot grow and ends here.
    KX_RequireIn(self, storage, Error::NullPointer, "The sequence has NULL storage pointer");
    const int delta = seq->delta_elems, esz = seq->elem_size;
    // Larger sequences get larger blocks: with a delta of 64, reaching 256 elements raises it to
    // 128. The inner minimum keeps the sum within int. `delta` was read before, so the block made
    // now still has the old size.
    if (seq->total / 4 >= delta) kxSetSeqBlockSize(seq, delta + std::min(delta, INT_MAX - delta));

    if (!inFront && seq->block_max && storage->top && storage->free_space >= esz) {
        // Unsigned, so free memory that begins before `block_max` gives a huge gap and fails the
        // test below.
        const uintptr_t gap =
            reinterpret_cast<uintptr_t>(freeStart(storage)) - reinterpret_cast<uintptr_t>(seq->block_max);
        if (gap < 8) {
            // Takes whole elements, at most `delta` of them, then recomputes the free space from
            // the new end. `ptr` stays where it is, and null tells growSeq that there is no block
            // to add.
            seq->block_max += std::min(storage->free_space / esz, delta) * esz;
            storage->free_space = alignDown(static_cast<int>(freeEnd(storage) - seq->block_max));
            return nullptr;
        }
    }

    int bytes = delta * esz;
    if (storage->free_space < bytes + header) {  // at least a third of it, to fill the memory block
        // With 4-byte elements and a delta of 256, 1024 bytes are wanted. If less is free, but
        // enough for 85 elements, the header and 8 bytes, the block takes as many whole elements
        // as fit; otherwise a new memory block is begun.
        if (storage->free_space >= std::max(1, delta / 3) * esz + header + 8)
            bytes = (storage->free_space - header) / esz * esz;
        else
            goNextMemBlock(storage);
    }
    // Header and room are one allocation, with the elements right behind the header.
    KxSeqBlock* const block = static_cast<KxSeqBlock*>(kxMemStorageAlloc(storage, bytes + header));
    block->data = reinterpret_cast<uchar*>(block + 1);
    block->count = bytes;
    return block;
}

}  // namespace

// In a ring, the place behind the last block is also the place before the first. So this serves
// growth at both ends: for the front, growSeq then just moves `first` to the new block.
void appendBlock(KxSeq* seq, KxSeqBlock* block) {
    if (KxSeqBlock* const first = seq->first) {
        block->prev = first->prev;
        block->next = first;
        block->prev->next = first->prev = block;
    } else {
        seq->first = block->prev = block->next = block;
    }
}

// Gives the chosen end new room, from a waiting block if there is one, else from the storage. At
// the back, `ptr` and `block_max` may move to another block, so callers read them again
// afterwards.
void growSeq(KxSeq* seq, bool inFront) {
    KxSeqBlock* block = seq->free_blocks;
    if (block && block != &sharedElements)
        seq->free_blocks = block->next;
    else if (!(block = newRoom(seq, inFront)))
        return;

    // From here on `count` means elements again, and the block has none yet.
    const int bytes = std::exchange(block->count, 0);
    // Has to be read before appendBlock, which sets `seq->first`.
    const bool first = !seq->first;
    appendBlock(seq, block);
    block->start_index = 0;
    if (!inFront) {
        // Goes on from the block before it. The numbers include the free room in front of the
        // first block, so an index is the difference to its `start_index`.
        if (!first) block->start_index = block->prev->start_index + block->prev->count;
        seq->ptr = block->data;
        seq->block_max = block->data + bytes;
        return;
    }
    // In front, a block fills from its end downwards, so `data` starts behind its room.
    block->data += bytes;
    // The only block has all its room in front; with `ptr` equal to `block_max`, a push at the
    // back grows the sequence.
    if (first)
        seq->ptr = seq->block_max = block->data;
    else
        seq->first = block;
    // With room for 16, the new first block and the former one both get 16. After one push in
    // front the new block has start 15 and count 1, and 15 + 1 still meets the next block.
    shiftIndices(seq, bytes / seq->elem_size);
}

// Takes an end block whose `count` has reached 0 out of the ring and records its room for reuse.
// The caller must have moved `data` and `start_index`, or `ptr`, past the popped elements already.
void releaseEmptyBlock(KxSeq* seq, bool inFront) {
    KxSeqBlock* const block = inFront ? seq->first : seq->first->prev;
    const int before = block->start_index * seq->elem_size;  // free bytes in front of the first block
    if (block->next == block) {
        // The last block left may have room on both sides; together they make up the whole.
        block->data -= before;
        block->count = static_cast<int>(seq->block_max - block->data);
        seq->first = nullptr;
        seq->ptr = seq->block_max = nullptr;
        seq->total = 0;
    } else {
        KxSeqBlock* const last = block->prev;
        if (inFront) {
            // Elements popped in front leave `data` at the end of the block, so its room is what
            // lies before that.
            block->data -= before;
            block->count = before;
            // The next block becomes the first with no room of its own in front, so its index must
            // drop to 0. The shift is passed by value, as the loop changes this block too.
            shiftIndices(seq, -block->start_index);
            seq->first = block->next;
        } else {
            block->count = static_cast<int>(seq->block_max - block->data);
            // The block before becomes the last, with its end set right behind its elements, so
            // the next push at the back grows the sequence.
            seq->ptr = seq->block_max = last->data + static_cast<ptrdiff_t>(last->count) * seq->elem_size;
        }
        last->next = block->next;
        block->next->prev = last;
    }
    // Waiting blocks are linked by `next` alone. This overwrites it, so the ring must be closed
    // before.
    if (seq->free_blocks != &sharedElements) block->next = std::exchange(seq->free_blocks, block);
}

}  // namespace kx

using namespace kx;

namespace {

// The kind, and what the caller says of the elements.
int flagsOf(int seqFlags) { return kindWord<KxSeq> | (seqFlags & 0xFFFF); }

// Puts the reader at the cursor, with the limits of that block's elements. `reader->seq` must be
// set before.
void place(KxSeqReader* reader, const SeqCursor& cursor) {
    reader->block = cursor.block();
    reader->ptr = *cursor;
    reader->block_min = cursor.block()->data;
    reader->block_max = *cursor + static_cast<ptrdiff_t>(cursor.ahead()) * reader->seq->elem_size;
}

}  // namespace

// Creates just the header; the first push gets the first block. As the memory is zeroed, `ptr` and
// `block_max` are both null, which the push functions take as no room.
KxSeq* kxCreateSeq(int seqFlags, size_t headerSize, size_t elemSize, KxMemStorage* storage) {
    KX_Require(storage, Error::NullPointer, "");
    KX_Require(headerSize >= sizeof(KxSeq) && headerSize <= INT_MAX && elemSize > 0 && elemSize <= INT_MAX,
               Error::BadSize, "");
    const int type = KX_MAT_TYPE(seqFlags), esz = static_cast<int>(elemSize);
    constexpr int anyType = 0, alsoAnyType = 56;
    KX_Require(type == anyType || type == alsoAnyType || KX_ELEM_SIZE(type) == esz, Error::BadSize,
               "Specified element size doesn't match to the size of the specified element type "
               "(try to use 0 for element type)");
    KxSeq* const seq = static_cast<KxSeq*>(std::memset(kxMemStorageAlloc(storage, headerSize), 0, headerSize));
    seq->flags = flagsOf(seqFlags);
    seq->header_size = static_cast<int>(headerSize);
    seq->elem_size = esz;
    seq->storage = storage;
    // Needs `elem_size` and `storage`, so it comes after them. Zero picks the default size.
    kxSetSeqBlockSize(seq, 0);
    return seq;
}

// Describes an array of the caller's without copying it; array, header and block must outlive its
// use. `seq` must have `headerSize` bytes, as they are all cleared. With a total of 0 no block is
// linked, and `block` may be null.
KxSeq* kxMakeSeqHeaderForArray(int seqFlags, int headerSize, int elemSize, void* elements, int total, KxSeq* seq,
                               KxSeqBlock* block) {
    KX_Require(headerSize >= int{sizeof(KxSeq)} && elemSize > 0 && total >= 0, Error::BadSize, "");
    KX_Require(seq && (total == 0 || (elements && block)), Error::NullPointer, "");
    std::memset(static_cast<void*>(seq), 0, headerSize);
    seq->flags = flagsOf(seqFlags);
    seq->header_size = headerSize;
    KX_Require(KX_MAT_TYPE(seqFlags) == 0 || KX_ELEM_SIZE(seqFlags) == elemSize, Error::BadSize,
               "Element size doesn't match to the size of predefined element type "
               "(try to use 0 for sequence element type)");
    seq->elem_size = elemSize;
    seq->total = total;
    uchar* const first = static_cast<uchar*>(elements);
    seq->ptr = seq->block_max = first + static_cast<ptrdiff_t>(total) * elemSize;
    if (total > 0) {
        *block = {block, block, 0, total, first};
        seq->first = block;
    }
    return seq;
}

void kxSetSeqBlockSize(KxSeq* seq, int deltaElems) {
    KX_Require(seq && seq->storage, Error::NullPointer, "");
    KX_Require(deltaElems >= 0, Error::OutOfRange, "");
    // About 1024 bytes by default: 256 elements of 4 bytes, or a single one of 2000 bytes.
    if (deltaElems == 0) deltaElems = std::max(1, 1024 / seq->elem_size);
    // Block header and elements must fit into one memory block of the storage. If not even one
    // element does, this becomes 0 and the next check fails.
    deltaElems = std::min(deltaElems, (usableSpace(seq->storage) - int{sizeof(KxSeqBlock)}) / seq->elem_size);
    KX_Require(deltaElems > 0, Error::OutOfRange, "Storage block size is too small to fit the sequence elements");
    seq->delta_elems = deltaElems;
}

// One element at an end

uchar* kxSeqPush(KxSeq* seq, const void* element) {
    KX_Require(seq, Error::NullPointer, "");
    if (seq->ptr >= seq->block_max) growSeq(seq, false);
    // Read after growSeq, which may have moved `ptr` to another block.
    uchar* const added = seq->ptr;
    if (element) std::memcpy(added, element, seq->elem_size);
    seq->ptr += seq->elem_size;
    seq->first->prev->count++;
    seq->total++;
    return added;
}

uchar* kxSeqPushFront(KxSeq* seq, const void* element) {
    KX_Require(seq, Error::NullPointer, "");
    if (!seq->first || seq->first->start_index == 0) growSeq(seq, true);
    // Also read after growSeq, which makes its new block the first.
    KxSeqBlock* const block = seq->first;
    block->data -= seq->elem_size;
    if (element) std::memcpy(block->data, element, seq->elem_size);
    block->start_index--;
    block->count++;
    seq->total++;
    return block->data;
}

void kxSeqPop(KxSeq* seq, void* element) {
    KX_Require(seq, Error::NullPointer, "");
    KX_Require(seq->total > 0, Error::BadSize, "");
    requireOwnElements(seq, __func__);
    seq->ptr -= seq->elem_size;
    if (element) std::memcpy(element, seq->ptr, seq->elem_size);
    seq->total--;
    // The block is given up only after `ptr` has gone back, and no empty block stays at the end.
    if (--seq->first->prev->count == 0) releaseEmptyBlock(seq, false);
}

void kxSeqPopFront(KxSeq* seq, void* element) {
    KX_Require(seq, Error::NullPointer, "");
    KX_Require(seq->total > 0, Error::BadSize, "");
    requireOwnElements(seq, __func__);
    KxSeqBlock* const block = seq->first;
    if (element) std::memcpy(element, block->data, seq->elem_size);
    // The freed place becomes room in front, which kxSeqPushFront uses again before it grows the
    // sequence.
    block->data += seq->elem_size;
    block->start_index++;
    seq->total--;
    if (--block->count == 0) releaseEmptyBlock(seq, true);
}

// Places

uchar* kxGetSeqElem(const KxSeq* seq, int index) {
    KX_Require(seq, Error::NullPointer, "");
    index = wrapIndex(index, seq->total, seq->total);
    return 0 <= index && index < seq->total ? *SeqCursor(seq, index) : nullptr;
}

int kxSeqElemIdx(const KxSeq* seq, const void* element, KxSeqBlock** block) {
    KX_Require(seq && element, Error::NullPointer, "");
    KxSeqBlock* b = seq->first;
    if (!b) return -1;
    do {
        // An address before the block wraps to a huge unsigned offset, so one comparison tests
        // both ends.
        const uintptr_t offset = reinterpret_cast<uintptr_t>(element) - reinterpret_cast<uintptr_t>(b->data);
        if (offset < static_cast<size_t>(b->count) * seq->elem_size) {
            if (block) *block = b;
            // If the first block starts at 3 and this one at 13, byte offset 8 with 4-byte
            // elements gives 13 - 3 + 2 = 12. A pointer into the middle of an element gives that
            // element's index.
            return b->start_index - seq->first->start_index + static_cast<int>(offset / seq->elem_size);
        }
        b = b->next;
    } while (b != seq->first);
    return -1;
}

// Counts the elements of a slice that may go past the end and on at the front. Of 10 elements, {8,
// 2} gives -6 and so 4; {-3, 0} runs from 7 to 10 and gives 3. Longer slices are cut to the total.
int kxSliceLength(KxSlice slice, const KxSeq* seq) {
    KX_Require(seq, Error::NullPointer, "");
    const int64 total = seq->total;
    if (slice.start_index == slice.end_index || total == 0) return 0;
    const int64 start = slice.start_index + (slice.start_index < 0 ? total : 0);
    // An end of 0 means the end of the sequence, yet {0, 0} is empty, as equal indices returned
    // above.
    const int64 end = slice.end_index + (slice.end_index <= 0 ? total : 0);
    const int64 length = end - start;
    return static_cast<int>(length < 0 ? (total + length % total) % total : std::min(length, total));
}

// Reading

void kxStartReadSeq(const KxSeq* seq, KxSeqReader* reader, int reverse) {
    KX_Require(reader, Error::NullPointer, "");
    *reader = {};
    KX_Require(seq, Error::NullPointer, "");
    reader->header_size = sizeof *reader;
    reader->seq = const_cast<KxSeq*>(seq);
    // For an empty sequence `ptr` stays null, and kxGetSeqReaderPos and relative moves then refuse
    // the reader.
    if (!seq->first) return;
    // Kept so that kxGetSeqReaderPos can take the room in front off the block's index.
    reader->delta_index = seq->first->start_index;
    const SeqCursor first(seq, 0);
    SeqCursor last = first;
    // A step back from the first element goes around the ring to the last.
    --last;
    place(reader, reverse ? last : first);
    reader->prev_elem = reverse ? *first : *last;
}

void kxSetSeqReaderPos(KxSeqReader* reader, int index, int isRelative) {
    KX_Require(reader && reader->seq, Error::NullPointer, "");
    const int total = reader->seq->total;
    if (isRelative) {
        KX_Require(reader->ptr && total > 0, Error::NullPointer, "");
        // Whole rounds drop out and the sign stays: with 10 elements, 23 moves by 3 and -12 by -2.
        place(reader, SeqCursor(reader->seq, reader->block, reader->ptr) += index % total);
    } else {
        index = wrapIndex(index, total, total);
        KX_Require(0 <= index && index < total, Error::OutOfRange, "");
        place(reader, SeqCursor(reader->seq, index));
    }
}

int kxGetSeqReaderPos(KxSeqReader* reader) {
    KX_Require(reader && reader->ptr, Error::NullPointer, "");
    return static_cast<int>((reader->ptr - reader->block_min) / reader->seq->elem_size) + reader->block->start_index -
           reader->delta_index;
}

// Goes to the first element of the next block, or to the last of the one before. The ring has no
// end, so the caller has to count what it reads.
void kxChangeSeqBlock(void* readerOrWriter, int direction) {
    KxSeqReader* const reader = static_cast<KxSeqReader*>(readerOrWriter);  // their common fields
    KX_Require(reader && reader->block, Error::NullPointer, "");
    reader->block = direction > 0 ? reader->block->next : reader->block->prev;
    reader->block_min = reader->block->data;
    reader->block_max = reader->block_min + static_cast<ptrdiff_t>(reader->block->count) * reader->seq->elem_size;
    reader->ptr = direction > 0 ? reader->block_min : reader->block_max - reader->seq->elem_size;
}

// Writing

void kxStartAppendToSeq(KxSeq* seq, KxSeqWriter* writer) {
    // The writer goes on in the room left in the last block. It moves its own `ptr`, so the
    // sequence learns of new elements at the next flush.
    KX_Require(seq && writer, Error::NullPointer, "");
    *writer = {sizeof *writer, seq, seq->first ? seq->first->prev : nullptr, seq->ptr, nullptr, seq->block_max};
}

void kxStartWriteSeq(int seqFlags, int headerSize, int elemSize, KxMemStorage* storage, KxSeqWriter* writer) {
    KX_Require(storage && writer, Error::NullPointer, "");
    kxStartAppendToSeq(kxCreateSeq(seqFlags, headerSize, elemSize, storage), writer);
}

void kxFlushSeqWriter(KxSeqWriter* writer) {
    KX_Require(writer && writer->seq, Error::NullPointer, "");
    if (!writer->ptr || !writer->block) return;  // nothing was written yet
    KxSeq* const seq = writer->seq;
    seq->ptr = writer->ptr;
    // The count follows from how far the writer's `ptr` has come, and the total is then summed
    // over all blocks.
    writer->block->count = static_cast<int>((writer->ptr - writer->block->data) / seq->elem_size);
    seq->total = 0;
    const KxSeqBlock* block = seq->first;
    do {
        seq->total += block->count;
        block = block->next;
    } while (block != seq->first);
}

void kxCreateSeqBlock(KxSeqWriter* writer) {
    KX_Require(writer && writer->seq, Error::NullPointer, "");
    KxSeq* const seq = writer->seq;
    // growSeq numbers a new block by the count of the one before, so that count must be current
    // first.
    kxFlushSeqWriter(writer);
    if (!seq->first || seq->first->prev->count > 0) growSeq(seq, false);  // readers expect elements in every block
    // growSeq may have extended the block or added another, so the writer takes all three values
    // anew.
    writer->block = seq->first->prev;
    writer->ptr = seq->ptr;
    writer->block_max = seq->block_max;
}

KxSeq* kxEndWriteSeq(KxSeqWriter* writer) {
    KX_Require(writer && writer->seq, Error::NullPointer, "");
    kxFlushSeqWriter(writer);
    KxSeq* const seq = writer->seq;
    KxMemStorage* const storage = seq->storage;
    const KxSeqBlock* const last = writer->ptr ? writer->block : nullptr;
    // Happens if a block was begun but got no elements.
    if (last && last->count == 0) {
        releaseEmptyBlock(seq, false);
    } else if (last && storage && storage->top) {
        // What the last block did not need goes back to the storage, if that can hand it out again.
        const uintptr_t gap =
            reinterpret_cast<uintptr_t>(freeStart(storage)) - reinterpret_cast<uintptr_t>(seq->block_max);
        if (gap < 8) {
            // The free space now begins at the last element's end. With `block_max` lowered to
            // `ptr`, a later push grows the sequence, and newRoom can then extend this block
            // again.
            storage->free_space = alignDown(static_cast<int>(freeEnd(storage) - seq->ptr));
            seq->block_max = seq->ptr;
        }
    }
    // Makes a later flush of this writer do nothing.
    writer->ptr = nullptr;
    return seq;
}
