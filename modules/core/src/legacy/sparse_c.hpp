// Sparse C arrays from the inside.
#pragma once

#include "core/src/legacy/sets_c.hpp"

namespace kx {

inline uchar* valueOf(const KxSparseMat* mat, KxSparseNode* node) {
    return reinterpret_cast<uchar*>(node) + mat->valueOffset;
}
inline int* indicesOf(const KxSparseMat* mat, KxSparseNode* node) {
    return reinterpret_cast<int*>(reinterpret_cast<uchar*>(node) + mat->indexOffset);
}

// What happens to an element that is not stored. `Add` doesn't look whether it is.
enum class Missing { Add = -2, Create = -1, Ignore = 0, CreateZero = 1 };

// The value of an element; null if it is ignored. Created ones hold anything, but for `CreateZero`.
uchar* sparseValue(KxSparseMat* mat, const int* idx, Missing missing, const unsigned* hash = nullptr);
void removeNode(KxSparseMat* mat, const int* idx);

void clearNodes(KxSparseMat* mat);
void copyNodes(const KxSparseMat* src, KxSparseMat* dst);  // replaces what `dst` holds

}  // namespace kx
