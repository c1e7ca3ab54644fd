// Graphs: a set of vertices and a set of edges. Each edge stands in the lists of both its ends, linked through itself.
#include <cstring>
#include <utility>
#include <vector>

#include "core/src/legacy/sets_c.hpp"

using namespace kx;

namespace {

constexpr int Oriented = 0x4000, KindMask = 0x3000, GraphKind = 0x1000;

// What a walk remembers in the flags of vertices and edges.
enum Mark { Visited = 1 << 30, OnPath = 1 << 29, Forward = 1 << 28 };

// The flags of a vertex hold its index in the low bits beside the marks of a walk and the bits of
// the user, so they can't be compared unmasked. Negative flags mark a free place in the set.
constexpr int indexOf(const KxGraphVtx* vtx) { return vtx->flags & SetIndexMask; }

// An edge has one link per end: next[0] continues the list of vtx[0], next[1] that of vtx[1]. The
// comparison picks the link as 0 or 1. It returns a reference so that `findLink` can take the
// address of the link.
KxGraphEdge*& nextOf(KxGraphEdge* edge, const KxGraphVtx* vtx) { return edge->next[edge->vtx[1] == vtx]; }
// Picks by the opposite comparison: if vtx is vtx[0] the index is 1. The vertex has to be one of
// the two ends, otherwise vtx[0] comes back.
KxGraphVtx* otherEnd(const KxGraphEdge* edge, const KxGraphVtx* vtx) { return edge->vtx[edge->vtx[0] == vtx]; }

// Edges without orientation start at the vertex of the lower index.
template <class Vertex>
void orderEnds(const KxGraph* graph, Vertex*& start, Vertex*& end) {
    // An edge asked for as (5, 2) is stored and sought as (2, 5), so both orders of arguments find
    // the same one. In an oriented graph nothing is swapped, and 5 to 2 and 2 to 5 are two
    // different edges.
    if (!(graph->flags & Oriented) && indexOf(start) > indexOf(end)) std::swap(start, end);
}

// Where the list of a vertex points at the edge between these two; to null at its end if there is none.
KxGraphEdge** findLink(KxGraphVtx* vtx, const KxGraphVtx* start, const KxGraphVtx* end) {
    // Works on the address of the link, not on the edge, so that a removal can overwrite it
    // without knowing what stood before. `start` and `end` must already be in stored order; `vtx`
    // is the one of them whose list is walked.
    KxGraphEdge** link = &vtx->first;
    while (*link && ((*link)->vtx[0] != start || (*link)->vtx[1] != end)) link = &nextOf(*link, vtx);
    return link;
}

KxGraphVtx* vertexAt(const KxGraph* graph, int index) { return reinterpret_cast<KxGraphVtx*>(elementAt(graph, index)); }

// The blocks form a ring, hence the stop on coming back to the first. Free places are visited too,
// so the callback has to look for negative flags itself where that matters.
template <class F>
void forElements(const KxSet* set, F f) {
    const KxSeqBlock* block = set->first;
    if (!block) return;
    do {
        for (int i = 0; i < block->count; i++) f(block->data + static_cast<ptrdiff_t>(i) * set->elem_size);
        block = block->next;
    } while (block != set->first);
}

// Copies what the user keeps behind the library's own fields and leaves those fields alone. The
// size must not be below `head`, or the unsigned difference wraps; kxCreateGraph sees to that.
void copyRest(void* to, const void* from, size_t head, size_t size) {
    std::memcpy(static_cast<uchar*>(to) + head, static_cast<const uchar*>(from) + head, size - head);
}

}  // namespace

KxGraph* kxCreateGraph(int graphFlags, int headerSize, int vtxSize, int edgeSize, KxMemStorage* storage) {
    KX_Require(headerSize >= int{sizeof(KxGraph)} && vtxSize >= int{sizeof(KxGraphVtx)} &&
                   edgeSize >= int{sizeof(KxGraphEdge)},
               Error::BadSize, "");
    // The graph is itself the set of its vertices, so its `elem_size` is the size of a vertex. The
    // edges form a second set in the same storage.
    KxGraph* const graph = static_cast<KxGraph*>(kxCreateSet(graphFlags, headerSize, vtxSize, storage));
    graph->edges = kxCreateSet(0, sizeof(KxSet), edgeSize, storage);
    return graph;
}

void kxClearGraph(KxGraph* graph) {
    KX_Require(graph, Error::NullPointer, "");
    kxClearSet(graph->edges);
    kxClearSet(graph);
}

int kxGraphAddVtx(KxGraph* graph, const KxGraphVtx* vtx, KxGraphVtx** inserted) {
    KX_Require(graph, Error::NullPointer, "");
    KxGraphVtx* const added = reinterpret_cast<KxGraphVtx*>(takeElement(graph));
    // The flags and the edge list of the given vertex are not taken over, as they belong to its
    // own graph.
    if (vtx) copyRest(added, vtx, sizeof(KxGraphVtx), graph->elem_size);
    added->first = nullptr;
    if (inserted) *inserted = added;
    return added->flags;
}

int kxGraphRemoveVtxByPtr(KxGraph* graph, KxGraphVtx* vtx) {
    KX_Require(graph && vtx, Error::NullPointer, "");
    // A vertex that was removed before has negative flags and is caught here, before its list is
    // followed.
    KX_Require(vtx->flags >= 0, Error::BadArgument, "The vertex does not belong to the graph");
    // The edges go first, since they would otherwise point at a vacated place. Each removal moves
    // `first` on to the next edge, which ends the loop, and the drop in the active count is the
    // number returned.
    const int before = graph->edges->active_count;
    while (const KxGraphEdge* const edge = vtx->first) kxGraphRemoveEdgeByPtr(graph, edge->vtx[0], edge->vtx[1]);
    returnElement(graph, vtx);
    return before - graph->edges->active_count;
}

int kxGraphRemoveVtx(KxGraph* graph, int index) {
    KX_Require(graph, Error::NullPointer, "");
    KxGraphVtx* const vtx = vertexAt(graph, index);
    KX_Require(vtx, Error::BadArgument, "The vertex is not found");
    return kxGraphRemoveVtxByPtr(graph, vtx);
}

KxGraphEdge* kxFindGraphEdgeByPtr(const KxGraph* graph, const KxGraphVtx* start, const KxGraphVtx* end) {
    KX_Require(graph && start && end, Error::NullPointer, "");
    // No vertex is ever joined to itself, as kxGraphAddEdgeByPtr refuses it, so there is nothing
    // to look for.
    if (start == end) return nullptr;
    orderEnds(graph, start, end);
    // The cast serves `findLink`, which hands out a writable link; here it is only read. The
    // search goes through the list of the start, so it takes longer the more edges that vertex
    // has.
    return *findLink(const_cast<KxGraphVtx*>(start), start, end);
}

KxGraphEdge* kxFindGraphEdge(const KxGraph* graph, int startIdx, int endIdx) {
    KX_Require(graph, Error::NullPointer, "graph pointer is NULL");
    // An index without a vertex gives null, which the call by pointers refuses.
    return kxFindGraphEdgeByPtr(graph, vertexAt(graph, startIdx), vertexAt(graph, endIdx));
}

int kxGraphAddEdgeByPtr(KxGraph* graph, KxGraphVtx* start, KxGraphVtx* end, const KxGraphEdge* edge,
                        KxGraphEdge** inserted) {
    KX_Require(graph, Error::NullPointer, "graph pointer is NULL");
    // An edge that exists is returned as it stands: the weight and data in `edge` are ignored, and
    // the result 0 tells that nothing was added. Null vertices are refused within this search.
    if (KxGraphEdge* const present = kxFindGraphEdgeByPtr(graph, start, end)) {
        if (inserted) *inserted = present;
        return 0;
    }
    // The search also returns null for coinciding vertices, so they have to be told apart from a
    // missing edge here.
    KX_Require(start != end, Error::BadArgument, "vertex pointers coincide (or set to NULL)");
    orderEnds(graph, start, end);
    KxGraphEdge* const added = reinterpret_cast<KxGraphEdge*>(takeElement(graph->edges));
    const size_t head = sizeof(KxGraphEdge), size = graph->edges->elem_size;
    if (edge)
        copyRest(added, edge, head, size);
    else
        std::memset(reinterpret_cast<uchar*>(added) + head, 0, size - head);
    // Without a model edge the weight is 1 and the user's bytes are zero, so a reused place shows
    // nothing of its former edge.
    added->weight = edge ? edge->weight : 1;
    added->vtx[0] = start;
    added->vtx[1] = end;
    // The new edge goes to the front of both lists. If the start had e1 first, it now has the new
    // edge, whose next[0] is e1. The links must match the order of `vtx`, as `nextOf` relies on
    // it.
    added->next[0] = std::exchange(start->first, added);
    added->next[1] = std::exchange(end->first, added);
    if (inserted) *inserted = added;
    return 1;
}

int kxGraphAddEdge(KxGraph* graph, int startIdx, int endIdx, const KxGraphEdge* edge, KxGraphEdge** inserted) {
    KX_Require(graph, Error::NullPointer, "");
    return kxGraphAddEdgeByPtr(graph, vertexAt(graph, startIdx), vertexAt(graph, endIdx), edge, inserted);
}

void kxGraphRemoveEdgeByPtr(KxGraph* graph, KxGraphVtx* start, KxGraphVtx* end) {
    KX_Require(graph && start && end, Error::NullPointer, "");
    if (start == end) return;
    orderEnds(graph, start, end);
    KxGraphEdge** const fromStart = findLink(start, start, end);
    KxGraphEdge* const edge = *fromStart;
    if (!edge) return;
    KxGraphEdge** const fromEnd = findLink(end, start, end);
    // Tested before either list is touched, so a mismatch leaves both as they were.
    KX_Check(*fromEnd == edge, "edge != 0");
    *fromStart = edge->next[0];
    *fromEnd = edge->next[1];
    // The place is given back last, after both lists have stopped referring to it and its links
    // have been read.
    returnElement(graph->edges, edge);
}

void kxGraphRemoveEdge(KxGraph* graph, int startIdx, int endIdx) {
    KX_Require(graph, Error::NullPointer, "");
    kxGraphRemoveEdgeByPtr(graph, vertexAt(graph, startIdx), vertexAt(graph, endIdx));
}

int kxGraphVtxDegreeByPtr(const KxGraph* graph, const KxGraphVtx* vtx) {
    KX_Require(graph && vtx, Error::NullPointer, "");
    int count = 0;
    // Edges stand in the lists of both ends, so in an oriented graph incoming and outgoing ones
    // are counted alike.
    for (KxGraphEdge* edge = vtx->first; edge; edge = nextOf(edge, vtx)) count++;
    return count;
}

int kxGraphVtxDegree(const KxGraph* graph, int index) {
    KX_Require(graph, Error::NullPointer, "");
    const KxGraphVtx* const vtx = vertexAt(graph, index);
    KX_Require(vtx, Error::ObjectNotFound, "");
    return kxGraphVtxDegreeByPtr(graph, vtx);
}

KxGraph* kxCloneGraph(const KxGraph* graph, KxMemStorage* storage) {
    KX_Require(as<KxSet>(graph) && (graph->flags & KindMask) == GraphKind, Error::BadArgument, "Invalid graph pointer");
    if (!storage) storage = graph->storage;
    KX_Require(storage, Error::NullPointer, "NULL storage pointer");
    KX_RequireIn("kxStartReadSeq", graph->edges, Error::NullPointer, "");

    // Vertices and edges keep their numbers, since gaps take a place as well until all are there. The other flags are
    // their user's.
    constexpr int userFlags = INT_MAX & ~SetIndexMask;
    KxGraph* const clone =
        kxCreateGraph(graph->flags, graph->header_size, graph->elem_size, graph->edges->elem_size, storage);
    copyRest(clone, graph, sizeof(KxGraph), graph->header_size);
    // Indexed by the vertex numbers of the source. `total` counts free places as well, so it
    // covers the highest number; the entries of gaps stay null.
    std::vector<KxGraphVtx*> cloneOf(graph->total);
    std::vector<std::pair<KxSet*, KxSetElem*>> gaps;
    forElements(graph, [&](uchar* element) {
        const KxGraphVtx* const vtx = reinterpret_cast<KxGraphVtx*>(element);
        // With vertices 0 and 2 and a gap at 1, the clone takes a place for 1 too, so the next
        // vertex becomes 2 again. The set is kept beside the place because gaps of vertices and of
        // edges share this list.
        if (vtx->flags < 0) return void(gaps.emplace_back(clone, takeElement(clone)));
        KxGraphVtx*& added = cloneOf[indexOf(vtx)];
        kxGraphAddVtx(clone, vtx, &added);
        added->flags |= vtx->flags & userFlags;
    });
    forElements(graph->edges, [&](uchar* element) {
        const KxGraphEdge* const edge = reinterpret_cast<KxGraphEdge*>(element);
        if (edge->flags < 0) return void(gaps.emplace_back(clone->edges, takeElement(clone->edges)));
        KxGraphEdge* added;
        // Edges are added in the order of their set, each at the front of two lists. The lists of
        // the clone can therefore run in another order than those of the source, and a walk may
        // take the edges differently.
        kxGraphAddEdgeByPtr(clone, cloneOf[indexOf(edge->vtx[0])], cloneOf[indexOf(edge->vtx[1])], edge, &added);
        added->flags |= edge->flags & userFlags;
    });
    for (; !gaps.empty(); gaps.pop_back()) returnElement(gaps.back().first, gaps.back().second);
    return clone;
}

// Walking depth first. The stack holds the edges from the root down to the current vertex.

namespace {

// A vertex left by a tree edge, and that edge. Popping a step restores both, and the walk goes on
// in the list behind the edge.
struct PathStep {
    KxGraphVtx* vtx;
    KxGraphEdge* edge;
};

// Values are single bits, so a mask can join them: tree and back edges together are 6. Over is
// returned whatever the mask says.
enum Event {
    VertexEntered = 1,
    TreeEdge = 2,
    BackEdge = 4,
    ForwardEdge = 8,
    CrossEdge = 16,
    NewTree = 32,
    Backtracking = 64,
    Over = -1
};

// The next vertex that no walk has visited, from the scanner's index on and round to it; null if all were.
KxGraphVtx* findRoot(KxGraphScanner* scanner) {
    const KxGraph* const graph = scanner->graph;
    // Without this an empty graph would divide by zero in the next line.
    if (graph->total == 0) return nullptr;
    int index = scanner->index % graph->total;
    SeqCursor cursor(graph, index);
    for (int i = 0; i < graph->total; i++, ++cursor) {
        KxGraphVtx* const vtx = reinterpret_cast<KxGraphVtx*>(*cursor);
        if (vtx->flags >= 0 && !(vtx->flags & Visited)) {
            // Remembers the place so that the next search starts there. With 5 places, a start at
            // 3 and a hit after 3 steps, it is (3 + 3) % 5 = 1.
            scanner->index = (index + i) % graph->total;
            return vtx;
        }
    }
    return nullptr;
}

}  // namespace

KxGraphScanner* kxCreateGraphScanner(KxGraph* graph, KxGraphVtx* start, int mask) {
    KX_Require(graph, Error::NullPointer, "Null graph pointer");
    KX_Check(graph->storage, "graph->storage != 0");
    KX_RequireIn("ikxSeqElemsClearFlags", graph->edges, Error::NullPointer, "");
    // The stack gets a child storage of its own, which can be released without touching the graph.
    // Until the end the owner frees it if a later step fails.
    Owned<KxMemStorage> storage(kxCreateChildMemStorage(graph->storage));
    Block<KxGraphScanner> scanner = allocate<KxGraphScanner>();
    KxSeq* const stack = kxCreateSeq(0, sizeof(KxSet), sizeof(PathStep), storage.get());
    *scanner = {start, nullptr, nullptr, graph, stack, start ? -1 : 0, mask};
    // The marks live in the graph, not in the scanner, so two scanners on one graph disturb each
    // other. Free places are passed over as well, but the cleared bits leave the sign alone and
    // they stay free.
    forElements(graph, [](uchar* vtx) { reinterpret_cast<KxGraphVtx*>(vtx)->flags &= ~(Visited | OnPath); });
    forElements(graph->edges, [](uchar* edge) { reinterpret_cast<KxGraphEdge*>(edge)->flags &= ~(Visited | Forward); });
    storage.release();  // found again through the stack
    return scanner.release();
}

void kxReleaseGraphScanner(KxGraphScanner** scanner) {
    KX_Require(scanner, Error::NullPointer, "Null double pointer to graph scanner");
    const Block<KxGraphScanner> released(std::exchange(*scanner, nullptr));
    // The storage is reached through the scanner, so it goes first; the scanner itself is freed
    // when `released` leaves scope. The caller's pointer is already null by then.
    if (released && released->stack) kxReleaseMemStorage(&released->stack->storage);
}

int kxNextGraphItem(KxGraphScanner* scanner) {
    KX_Require(scanner && scanner->stack, Error::NullPointer, "Null graph scanner");
    const int mask = scanner->mask;
    const bool oriented = scanner->graph->flags & Oriented;
    KxGraphVtx *vtx = scanner->vtx, *dst = scanner->dst;
    KxGraphEdge* edge = scanner->edge;
    // Saves where the walk stands, so that the next call goes on from there. An edge just reported
    // is already marked Visited and is therefore skipped on return.
    const auto report = [&](Event event) {
        scanner->vtx = vtx;
        scanner->dst = dst;
        scanner->edge = edge;
        return event;
    };

    for (;;) {
        if (dst && !(dst->flags & Visited)) {
            // `dst` is emptied so that the walk does not take it for a further vertex to enter.
            // The edges are then tried from the head of the list.
            scanner->vtx = vtx = std::exchange(dst, nullptr);
            vtx->flags |= Visited;
            edge = vtx->first;
            if (mask & VertexEntered) return report(VertexEntered);
        }

        bool descend = false;
        for (; edge; edge = nextOf(edge, vtx)) {
            if (edge->flags & Visited) continue;
            dst = otherEnd(edge, vtx);
            if (oriented && dst == edge->vtx[0]) {  // leads here, from above if it comes from the path
                // Take edges a to b, b to c and a to c, with a going to b first. On reaching c the
                // walk sees the edge from a, which is on the path, and marks it Forward. Back at
                // a, that mark tells it from a cross edge. It is not marked Visited here, because
                // a has yet to take it.
                if (dst->flags & Visited && dst->flags & OnPath) edge->flags |= Forward;
                continue;
            }
            // In a graph without orientation this keeps the walk from going back over the edge it
            // came by, which would look like a back edge to the parent.
            edge->flags |= Visited;
            if (!(dst->flags & Visited)) {
                const PathStep step{vtx, edge};
                kxSeqPush(scanner->stack, &step);
                // The vertex counts as on the path from here until its step is popped; an edge
                // that meets it meanwhile closes a cycle and is a back edge.
                vtx->flags |= OnPath;
                if (mask & TreeEdge) return report(TreeEdge);
                descend = true;
                break;
            }
            if (!(mask & (BackEdge | ForwardEdge | CrossEdge))) continue;
            // The path is asked first, so Forward matters only once the target is finished. The
            // mark is then cleared, having served its purpose.
            const Event event = dst->flags & OnPath ? BackEdge : edge->flags & Forward ? ForwardEdge : CrossEdge;
            edge->flags &= ~Forward;
            if (mask & event) return report(event);
        }
        if (descend) continue;

        if (scanner->stack->total > 0) {
            PathStep step;
            kxSeqPop(scanner->stack, &step);
            vtx = step.vtx;
            edge = step.edge;
            vtx->flags &= ~OnPath;
            // The loop above may have left an unvisited start of an incoming edge in `dst`. It has
            // to go, or the walk would enter that vertex against the direction of the edge.
            dst = nullptr;
            if (mask & Backtracking) {
                // Tells the child that is finished as `dst` and its parent as `vtx`.
                dst = otherEnd(edge, vtx);
                return report(Backtracking);
            }
            continue;
        }

        // A scanner made with a start vertex has the index -1, which is used up here: the first
        // tree grows from that vertex, later ones from what `findRoot` finds, beginning at 0.
        const bool first = scanner->index < 0;
        if (first) scanner->index = 0;
        KxGraphVtx* const root = first && scanner->vtx ? scanner->vtx : findRoot(scanner);
        if (!root) return Over;
        vtx = nullptr;
        // An unvisited `dst` is what the head of the loop enters, whether NewTree is reported
        // first or not.
        dst = root;
        edge = nullptr;
        if (mask & NewTree) return report(NewTree);
    }
}
