// The blocks of memory storages, for the structures that live in them.
#pragma once

#include "core/src/legacy/arrays_c.hpp"

namespace kx {

constexpr int alignDown(int size) { return size & -8; }

// What a block has room for behind its own header; 0 for blocks that are smaller than that.
inline int usableSpace(const KxMemStorage* storage) {
    return std::max(alignDown(storage->block_size) - static_cast<int>(sizeof(KxMemBlock)), 0);
}

// Where the free space of the current block begins, and ends.
inline uchar* freeEnd(const KxMemStorage* storage) {
    return reinterpret_cast<uchar*>(storage->top) + storage->block_size;
}
inline uchar* freeStart(const KxMemStorage* storage) { return freeEnd(storage) - storage->free_space; }

// Goes on with an empty block.
void goNextMemBlock(KxMemStorage* storage);

}  // namespace kx
