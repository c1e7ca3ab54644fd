// Memory storages. A list of blocks of one size: those up to `top` are in use, the ones behind it wait.
#include "core/src/legacy/storage_c.hpp"

#include <utility>

namespace kx {

namespace {

// Without a `before` the block becomes the bottom one. `top` is left alone, so the callers decide
// whether the block counts as in use.
void insertAfter(KxMemStorage* storage, KxMemBlock* before, KxMemBlock* block) {
    block->prev = before;
    block->next = before ? std::exchange(before->next, block) : std::exchange(storage->bottom, block);
    if (block->next) block->next->prev = block;
}

// An empty block that the parent loses, wherever in the line of parents it comes from. The parent goes on where it was.
KxMemBlock* borrowBlock(KxMemStorage* parent) {
    // The parent is made to step to an empty block, which is then cut out of its list. Its
    // position is noted first, as that step changes it.
    KxMemBlock* const top = parent->top;
    const int space = parent->free_space;
    // If the parent has no waiting block, this borrows from its own parent in turn, and only a
    // storage without a parent allocates.
    goNextMemBlock(parent);
    KxMemBlock* const block = parent->top;
    (top ? top->next : parent->bottom) = block->next;
    if (block->next) block->next->prev = top;
    parent->top = top;
    parent->free_space = space;
    return block;
}

// The blocks keep their order and lie in front of those that wait in the parent already.
void returnBlocks(KxMemStorage* storage) {
    // Hands every block to the parent behind its current one, so what the parent has in use is not
    // disturbed. The storage itself stays usable and is empty.
    KxMemStorage* const parent = storage->parent;
    KxMemBlock* before = parent->top;
    for (KxMemBlock *block = storage->bottom, *next; block; block = next) {
        next = block->next;
        insertAfter(parent, before, block);
        before = block;
    }
    if (!parent->top) parent->top = parent->bottom;
    storage->bottom = storage->top = nullptr;
    storage->free_space = 0;
}

}  // namespace

// Takes a waiting block first, then one of the parent, then new memory. What was left of the
// current block stays unused.
void goNextMemBlock(KxMemStorage* storage) {
    KxMemBlock* block = storage->top ? storage->top->next : nullptr;
    if (!block) {
        // The header is written in any case, so even a storage with tiny blocks gets room for it.
        const size_t size = std::max<size_t>(storage->block_size, sizeof(KxMemBlock));
        block = storage->parent ? borrowBlock(storage->parent) : static_cast<KxMemBlock*>(kxAlloc(size));
        insertAfter(storage, storage->top, block);
    }
    storage->top = block;
    storage->free_space = usableSpace(storage);
}

template <>
void DefaultDeleter<KxMemStorage>::operator()(KxMemStorage* storage) const {
    kxReleaseMemStorage(&storage);
}

}  // namespace kx

using namespace kx;

KxMemStorage* kxCreateMemStorage(int blockSize) {
    // Sizes are rounded up to a multiple of 8: 100 becomes 104. The upper limit keeps the addition
    // of 7 from overflowing.
    constexpr int usual = 65408, most = alignDown(INT_MAX);
    Block<KxMemStorage> storage = allocate<KxMemStorage>();
    *storage = {0x42890000, nullptr, nullptr, nullptr, 0, 0};
    storage->block_size = blockSize <= 0 ? usual : blockSize > most ? most : alignDown(blockSize + 7);
    return storage.release();
}

KxMemStorage* kxCreateChildMemStorage(KxMemStorage* parent) {
    KX_Require(parent, Error::NullPointer, "");
    KxMemStorage* const storage = kxCreateMemStorage(parent->block_size);
    storage->parent = parent;
    return storage;
}

// A child gives its blocks back to the parent and loses only its header, so memory taken from it
// is not freed here. A storage without a parent frees all its blocks.
void kxReleaseMemStorage(KxMemStorage** storage) {
    KX_Require(storage, Error::NullPointer, "");
    const Block<KxMemStorage> released(std::exchange(*storage, nullptr));
    if (!released) return;
    if (released->parent) return returnBlocks(released.get());
    for (KxMemBlock *block = released->bottom, *next; block; block = next) {
        next = block->next;
        kxFree_(block);
    }
}

void kxClearMemStorage(KxMemStorage* storage) {
    KX_Require(storage, Error::NullPointer, "");
    if (storage->parent) return returnBlocks(storage);
    // The blocks are kept and filled again from the first one. Pointers into them now refer to
    // memory that will be handed out anew.
    storage->top = storage->bottom;
    storage->free_space = storage->bottom ? usableSpace(storage) : 0;
}

void kxSaveMemStoragePos(const KxMemStorage* storage, KxMemStoragePos* pos) {
    KX_Require(storage && pos, Error::NullPointer, "");
    *pos = {storage->top, storage->free_space};
}

void kxRestoreMemStoragePos(KxMemStorage* storage, KxMemStoragePos* pos) {
    KX_Require(storage && pos, Error::NullPointer, "");
    KX_Require(pos->free_space <= storage->block_size, Error::BadSize, "");
    // Going back frees nothing: blocks behind the restored one merely wait again. The position
    // must come from this storage, and its block must still belong to it.
    if (pos->top) {
        storage->top = pos->top;
        storage->free_space = pos->free_space;
    } else {  // saved before the first allocation
        storage->top = storage->bottom;
        storage->free_space = storage->bottom ? usableSpace(storage) : 0;
    }
}

void* kxMemStorageAlloc(KxMemStorage* storage, size_t size) {
    KX_Require(storage, Error::NullPointer, "NULL storage pointer");
    KX_Require(size <= INT_MAX, Error::OutOfRange, "Too large memory block is requested");
    const int bytes = static_cast<int>(size);
    // A request for 0 bytes needs a block as well, since the address is computed from `top`.
    if (storage->free_space < bytes || !storage->top) {
        // Checked before moving on, so a request that no block could satisfy leaves the storage as
        // it was.
        KX_Require(bytes <= usableSpace(storage), Error::OutOfRange, "requested size is negative or too big");
        goNextMemBlock(storage);
    }
    uchar* const memory = freeStart(storage);
    // Rounding down what is left keeps the next address a multiple of 8 from the block's end: of
    // 104 free bytes, a request for 10 leaves 88 and so uses up 16.
    storage->free_space = alignDown(storage->free_space - bytes);
    return memory;
}
