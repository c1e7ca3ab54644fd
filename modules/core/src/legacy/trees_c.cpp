// Trees of any structures that begin with the links of a sequence.
#include <climits>

#include "core/src/legacy/arrays_c.hpp"

using namespace kx;

namespace {

// A view laid over foreign structures, which must begin with exactly these fields in this order.
// The attribute allows access through it although the objects have other types.
struct KX_MAY_ALIAS TreeNode {
    int flags;
    int headerSize;
    TreeNode *prev, *next;  // on the same level
    TreeNode *parent, *child;
};
// Ties the view to the sequence header: if the last link lies at the same offset there, `child`
// reads `v_next`.
static_assert(offsetof(TreeNode, child) == offsetof(KxSeq, v_next));

TreeNode* asNode(const void* node) { return static_cast<TreeNode*>(const_cast<void*>(node)); }

}  // namespace

// The node becomes the first child, in front of its new siblings. Its own children stay attached.
// A frame keeps it as a child too, but the node then records no parent.
void kxInsertNodeIntoTree(void* node_, void* parent_, void* frame) {
    KX_Require(node_ && parent_, Error::NullPointer, "");
    TreeNode *const node = asNode(node_), *const parent = asNode(parent_);
    node->parent = parent_ == frame ? nullptr : parent;
    node->prev = nullptr;
    node->next = parent->child;
    if (node->next) node->next->prev = node;
    parent->child = node;
}

// Takes the node out together with everything below it. Its own links are not reset, so they still
// show the former place.
void kxRemoveNodeFromTree(void* node_, void* frame) {
    KX_Require(node_, Error::NullPointer, "");
    KX_Require(node_ != frame, Error::BadArgument, "frame node could not be deleted");
    // A node without a parent may be the first one below the frame, whose `child` must then move
    // on. With a null frame there is no such link to correct.
    TreeNode *const node = asNode(node_), *const parent = node->parent ? node->parent : asNode(frame);
    if (node->next) node->next->prev = node->prev;
    if (node->prev)
        node->prev->next = node->next;
    else if (parent)
        parent->child = node->next;
}

void kxInitTreeNodeIterator(KxTreeNodeIterator* it, const void* first, int maxLevel) {
    KX_Require(it && first, Error::NullPointer, "");
    KX_Require(maxLevel >= 0, Error::OutOfRange, "");
    *it = {asNode(first), 0, maxLevel};
}

// The nodes below a frame have no parent, so a walk that began at the frame ends there.

void* kxNextTreeNode(KxTreeNodeIterator* it) {
    KX_Require(it, Error::NullPointer, "NULL iterator pointer");
    TreeNode* const current = asNode(it->node);
    TreeNode* node = current;
    if (!node) return nullptr;
    // Levels count from the starting node as 0, and a node is entered only below the limit: 1
    // stays on the first level, 2 adds the children.
    if (node->child && it->level + 1 < it->max_level) {
        node = node->child;
        it->level++;
    } else {
        while (node && !node->next) node = --it->level < 0 ? nullptr : node->parent;
        // The next sibling may be one of the starting node's own, so the walk covers these as
        // well. A limit of 0 yields the starting node alone.
        if (node) node = it->max_level == 0 ? nullptr : node->next;
    }
    it->node = node;
    return current;
}

// Returns the current node and steps back, the reverse of kxNextTreeNode(): a first sibling is
// preceded by its parent, any other by the last node found below the sibling before it.
void* kxPrevTreeNode(KxTreeNodeIterator* it) {
    KX_Require(it, Error::NullPointer, "");
    TreeNode* const current = asNode(it->node);
    TreeNode* node = current;
    if (!node) return nullptr;
    if (!node->prev) {
        // Climbing above the level of the starting node ends the walk.
        node = --it->level < 0 ? nullptr : node->parent;
    } else {
        for (node = node->prev; node->child && it->level < it->max_level; it->level++)
            for (node = node->child; node->next;) node = node->next;
    }
    it->node = node;
    return current;
}

// Collects pointers, not copies, so the nodes must outlive the sequence. Parents come before their
// children: a node A with children B and C and a sibling D gives A, B, C, D. Without a first node
// the sequence is empty.
KxSeq* kxTreeToNodeSeq(const void* first, int headerSize, KxMemStorage* storage) {
    KX_Require(storage, Error::NullPointer, "NULL storage pointer");
    KxSeq* const nodes = kxCreateSeq(0, headerSize, sizeof(void*), storage);
    if (!first) return nodes;
    KxTreeNodeIterator it;
    kxInitTreeNodeIterator(&it, first, INT_MAX);
    while (void* const node = kxNextTreeNode(&it)) kxSeqPush(nodes, &node);
    return nodes;
}
