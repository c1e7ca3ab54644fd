// Sets: sequences whose free elements form a list.
#include "core/src/legacy/sets_c.hpp"

#include <cstring>

namespace kx {

// Fills the room that growSeq makes and chains all of it into the free list at once. The list must
// be empty beforehand, since its head is overwritten. From then on `total` counts the free slots
// too, while `active_count` counts only those in use.
void addFreeElements(KxSet* set) {
    growSeq(set, false);
    const int esz = set->elem_size, count = static_cast<int>((set->block_max - set->ptr) / esz);
    // Every new slot needs an index that fits into the mask, so this is checked before a slot is
    // written.
    KX_RequireIn("kxSetAdd", count <= SetIndexMask - set->total, Error::OutOfRange, "The set is full");
    KxSetElem* next = nullptr;
    // Runs backwards so that the list hands out rising indices: with a total of 10 and room for 3,
    // the slots get 10, 11 and 12, and 10 is taken first.
    for (int i = count - 1; i >= 0; i--) {
        KxSetElem* const slot = reinterpret_cast<KxSetElem*>(set->ptr + static_cast<ptrdiff_t>(i) * esz);
        slot->flags = (set->total + i) | INT_MIN;
        slot->next_free = next;
        next = slot;
    }
    set->free_elems = next;
    set->first->prev->count += count;
    set->total += count;
    set->ptr = set->block_max;
}

KxSetElem* elementAt(const KxSet* set, int index) {
    KxSetElem* const slot = reinterpret_cast<KxSetElem*>(kxGetSeqElem(set, index));
    return slot && slot->flags >= 0 ? slot : nullptr;
}

}  // namespace kx

using namespace kx;

KxSet* kxCreateSet(int setFlags, int headerSize, int elemSize, KxMemStorage* storage) {
    KX_Require(storage, Error::NullPointer, "");
    KX_Require(headerSize >= int{sizeof(KxSet)} && elemSize >= int{sizeof(KxSetElem)} && elemSize % 8 == 0,
               Error::BadSize, "");
    KxSet* const set = static_cast<KxSet*>(kxCreateSeq(setFlags, headerSize, elemSize, storage));
    set->flags = kindWord<KxSet> | (set->flags & 0xFFFF);
    return set;
}

int kxSetAdd(KxSet* set, KxSetElem* element, KxSetElem** inserted) {
    KX_Require(set, Error::NullPointer, "");
    KxSetElem* const slot = takeElement(set);
    const int index = slot->flags;
    // The copy covers the whole element including its flags, so the slot's index is put back.
    // Whatever flags the caller had in the element are lost.
    if (element) {
        std::memcpy(static_cast<void*>(slot), element, set->elem_size);
        slot->flags = index;
    }
    if (inserted) *inserted = slot;
    return index;
}

void kxSetRemove(KxSet* set, int index) {
    KX_Check(set, "set != NULL");
    // A slot that is already free yields null here. Removing twice therefore neither chains it
    // twice nor lowers the count again.
    if (KxSetElem* const slot = elementAt(set, index)) returnElement(set, slot);
}

void kxClearSet(KxSet* set) {
    // The free list runs through slots of the sequence, so it has to be dropped together with
    // them.
    kxClearSeq(set);
    set->free_elems = nullptr;
    set->active_count = 0;
}
