// Memory storages and their blocks.
#include "kestrix2/core/legacy.hpp"
#include "test.hpp"

using namespace kx;
using namespace kx::test;

using Storage = std::unique_ptr<KxMemStorage, DefaultDeleter<KxMemStorage>>;

TEST(StorageC, BlocksAreReused) {
    const Storage storage(kxCreateMemStorage(100));
    // The requested 100 bytes are rounded up to a multiple of 8, which gives 104.
    EXPECT_EQ(storage->block_size, 104);
    // The header comes out of the block itself, so a request can get at most what is left after
    // it.
    constexpr size_t room = 104 - sizeof(KxMemBlock);
    KxMemStoragePos start, inside;
    kxSaveMemStoragePos(storage.get(), &start);
    std::vector<void*> first;
    for (int i = 0; i < 10; i++) {
        if (i == 5) kxSaveMemStoragePos(storage.get(), &inside);
        first.push_back(kxMemStorageAlloc(storage.get(), 30));
        std::memset(first.back(), i, 30);
    }
    // Requests are padded as well: 30 bytes take 32, so neighbours lie 32 apart.
    EXPECT_EQ(static_cast<uchar*>(first[1]) - static_cast<uchar*>(first[0]), 32);
    // Going back to a saved position frees no blocks, so the same requests in the same order get
    // the same addresses again.
    kxRestoreMemStoragePos(storage.get(), &inside);
    for (int i = 5; i < 10; i++) EXPECT_EQ(kxMemStorageAlloc(storage.get(), 30), first[i]);
    kxRestoreMemStoragePos(storage.get(), &start);
    for (int i = 0; i < 10; i++) EXPECT_EQ(kxMemStorageAlloc(storage.get(), 30), first[i]);
    kxClearMemStorage(storage.get());
    EXPECT_EQ(kxMemStorageAlloc(storage.get(), room), first[0]);
    EXPECT_ERROR(-211, "requested size is negative or too big", kxMemStorageAlloc(storage.get(), room + 1));
    // 2^31 doesn't fit an int, and this is refused with a message of its own.
    EXPECT_ERROR(-211, "Too large memory block is requested", kxMemStorageAlloc(storage.get(), size_t(1) << 31));

    // The size 1 becomes 8, and rounding INT_MAX up must not overflow into a negative size.
    const Storage tiny(kxCreateMemStorage(1)), huge(kxCreateMemStorage(INT_MAX));
    EXPECT_TRUE(tiny->block_size == 8 && huge->block_size > 0);
    EXPECT_TRUE(kxMemStorageAlloc(tiny.get(), 0));
    EXPECT_ERROR(-211, "requested size is negative or too big", kxMemStorageAlloc(tiny.get(), 1));
}

TEST(StorageC, ChildrenBorrowBlocks) {
    const Storage parent(kxCreateMemStorage(104));
    KxMemStorage *child = kxCreateChildMemStorage(parent.get()), *grandchild = kxCreateChildMemStorage(child);
    void* const first = kxMemStorageAlloc(grandchild, 80);
    void* const second = kxMemStorageAlloc(grandchild, 80);
    // Two requests of 80 bytes need two blocks of 104, yet neither ancestor shows them as its own.
    EXPECT_TRUE(!parent->top && !child->top);
    kxReleaseMemStorage(&grandchild);
    EXPECT_TRUE(!grandchild && child->top == child->bottom && child->free_space == 0);
    EXPECT_EQ(kxMemStorageAlloc(child, 80), second);
    // This leaves a partly filled block on top, which the child's returned blocks must neither
    // replace nor disturb.
    kxMemStorageAlloc(parent.get(), 8);
    const int space = parent->free_space;
    KxMemBlock* const top = parent->top;
    kxReleaseMemStorage(&child);
    EXPECT_TRUE(parent->top == top && parent->free_space == space);
    EXPECT_EQ(kxMemStorageAlloc(parent.get(), 88), first);
    EXPECT_EQ(kxMemStorageAlloc(parent.get(), 88), second);
}
