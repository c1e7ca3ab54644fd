// Sets from the inside: taking and returning single elements.
#pragma once

#include "core/src/legacy/sequences_c.hpp"

namespace kx {

// The index that a flags word carries for life. Bit 31 marks a free element; the bits between are its user's.
constexpr int SetIndexMask = 0x3FFFFFF;

void addFreeElements(KxSet* set);

// An element with its index in `flags` and nothing else said about it; the latest returned one if there is any.
inline KxSetElem* takeElement(KxSet* set) {
    if (!set->free_elems) addFreeElements(set);
    KxSetElem* const slot = set->free_elems;
    set->free_elems = slot->next_free;
    slot->flags &= SetIndexMask;
    set->active_count++;
    return slot;
}

inline void returnElement(KxSet* set, void* element) {
    KxSetElem* const slot = static_cast<KxSetElem*>(element);
    slot->flags = (slot->flags & SetIndexMask) | INT_MIN;
    slot->next_free = set->free_elems;
    set->free_elems = slot;
    set->active_count--;
}

// The element in use at an index, or null.
KxSetElem* elementAt(const KxSet* set, int index);

}  // namespace kx
