// Sets, graphs and trees in C storages.
#include <map>
#include <set>

#include "kestrix2/core/legacy.hpp"
#include "test.hpp"

using namespace kx;
using namespace kx::test;

namespace {

using Storage = std::unique_ptr<KxMemStorage, DefaultDeleter<KxMemStorage>>;

// With the oriented bit an edge from a to b is not one from b to a; without it the two are the
// same edge.
constexpr int oriented = 0x4000, graphKind = 0x1000;

// The head must stay the first member: the set hands out pointers to it, and they are cast back to
// Item to reach the value.
struct Item {
    KxSetElem head;
    double value;
};
struct Vertex {
    KxGraphVtx head;
    double value;
};

// Holds only for graphs created with sizeof(Vertex); a bare KxGraphVtx has no value behind it.
double valueOf(const KxGraphVtx* vtx) { return reinterpret_cast<const Vertex*>(vtx)->value; }

}  // namespace

// A random run of additions and removals is mirrored in a map from index to address and value.
// Neither may change while an element lives, however the set grows. The seed is fixed, so a
// failure comes back at the same step.
TEST(SetC, ElementsKeepTheirPlaces) {
    const Storage storage(kxCreateMemStorage(512));
    KxSet* const set = kxCreateSet(0, sizeof(KxSet), sizeof(Item), storage.get());
    std::map<int, std::pair<KxSetElem*, double>> model;
    std::vector<int> removed;
    std::mt19937 random(1);
    for (int step = 0; step < 5000; step++) {
        // Three steps of five add, so about 1000 elements remain after 5000 steps, far more than
        // one block of 512 bytes holds.
        if (random() % 5 < 3 || model.empty()) {
            Item item{{-1, nullptr}, double(step)};
            KxSetElem* added;
            const int index = kxSetAdd(set, &item.head, &added);
            // The removed indices form a stack that follows the set's free places: after removing
            // 4 and then 9, the next two additions must get 9 and 4.
            if (!removed.empty()) {
                ASSERT_EQ(index, removed.back()) << "the latest free place is taken first";
                removed.pop_back();
            }
            // try_emplace reports false for an index that is still in use, so the set can't hand
            // out a place twice.
            ASSERT_TRUE(model.try_emplace(index, added, step).second);
        } else {
            const auto it = std::next(model.begin(), random() % model.size());
            removed.push_back(it->first);
            kxSetRemove(set, it->first);
            // The second removal must not be counted either, which the comparison of active_count
            // below would show.
            kxSetRemove(set, it->first);  // no error
            model.erase(it);
        }
        ASSERT_EQ(set->active_count, int(model.size()));
    }
    for (const auto& [index, element] : model) {
        ASSERT_EQ(kxGetSeqElem(set, index), reinterpret_cast<uchar*>(element.first));
        // An element in use carries its own index in flags.
        ASSERT_EQ(element.first->flags, index);
        ASSERT_EQ(reinterpret_cast<Item*>(element.first)->value, element.second);
    }
    kxClearSet(set);
    // Clearing forgets the free places too, so numbering starts again at 0. The counts are tested
    // before the addition changes them.
    EXPECT_TRUE(set->total == 0 && set->active_count == 0 && kxSetAdd(set, nullptr, nullptr) == 0);
    EXPECT_ERROR(-201, "", kxCreateSet(0, sizeof(KxSet), 20, storage.get()));
}

// Vertices and edges come and go at random while a map of sets keeps what should be there. Each
// answer of the graph is compared at once, so a failure points to the step that caused it. Both
// kinds of graph go through the same steps.
TEST(GraphC, SurvivesEveryMixOfOperations) {
    for (int flags : {graphKind, graphKind | oriented}) {
        const Storage storage(kxCreateMemStorage(1000));
        KxGraph* const graph =
            kxCreateGraph(flags, sizeof(KxGraph), sizeof(Vertex), sizeof(KxGraphEdge), storage.get());
        std::map<int, std::set<int>> model;  // the edges that start at a vertex
        std::mt19937 random(2);
        // Needs a vertex in the model; the branch that adds one while there are fewer than two
        // sees to that.
        const auto any = [&] { return std::next(model.begin(), random() % model.size())->first; };
        for (int step = 0; step < 5000; step++) {
            if (model.size() < 2 || random() % 8 == 0) {
                // The step number makes each value unique, so that a vertex can be recognised in
                // the clone by its value alone.
                const Vertex vertex{{}, double(step)};
                KxGraphVtx* added;
                model[kxGraphAddVtx(graph, &vertex.head, &added)];
                ASSERT_EQ(valueOf(added), step);
                continue;
            }
            int a = any(), b = any();
            if (random() % 20 == 0) {
                int edges = int(model[a].size());
                // Edges that lead to a are kept in the sets of other vertices, so they are counted
                // and erased there. With 3 edges from a and 2 to it, degree and removal must both
                // report 5.
                for (auto& [vertex, ends] : model) edges += int(ends.erase(a));
                ASSERT_EQ(kxGraphVtxDegree(graph, a), edges);
                ASSERT_EQ(kxGraphRemoveVtx(graph, a), edges);
                model.erase(a);
                continue;
            }
            // The graph refuses an edge from a vertex to itself, as the next test shows.
            if (a == b) continue;
            // An edge without direction is kept once, under its smaller end: for a = 7 and b = 3
            // the model looks for 7 in the set of 3.
            const bool known =
                model[flags & oriented ? a : std::min(a, b)].count(flags & oriented ? b : std::max(a, b));
            ASSERT_EQ(kxFindGraphEdge(graph, a, b) != nullptr, known);
            const bool remove = random() % 3 == 0;
            // Edges that don't exist are removed as well, which must do no harm, and adding a
            // known edge must return 0 instead of 1.
            if (remove)
                kxGraphRemoveEdge(graph, a, b);
            else
                ASSERT_EQ(kxGraphAddEdge(graph, a, b, nullptr, nullptr), !known);
            // Swapped only now, so that the graph has been asked with the ends in both orders
            // while the model keeps one.
            if (!(flags & oriented) && a > b) std::swap(a, b);
            if (remove)
                model[a].erase(b);
            else
                model[a].insert(b);
        }

        // The clone has the same edges between the same vertices, all under their numbers.
        const auto edgesOf = [](const KxGraph* g) {
            std::map<int, std::pair<double, double>> edges;
            for (int i = 0; i < g->edges->total; i++) {
                const KxGraphEdge* const edge = reinterpret_cast<KxGraphEdge*>(kxGetSeqElem(g->edges, i));
                // total counts free places too, and a negative flags marks those.
                if (edge->flags < 0) continue;
                // Ends are compared by value, because the clone's vertices lie at other addresses.
                const auto [a, b] = std::pair(valueOf(edge->vtx[0]), valueOf(edge->vtx[1]));
                edges[i] = {a, b};
            }
            return edges;
        };
        KxGraph* const clone = kxCloneGraph(graph, nullptr);
        EXPECT_EQ(edgesOf(clone), edgesOf(graph));
        EXPECT_EQ(clone->active_count, int(model.size()));
        for (const auto& vertex : model) {
            const auto vertexOf = [&](KxGraph* g) {
                return reinterpret_cast<KxGraphVtx*>(kxGetSeqElem(g, vertex.first));
            };
            EXPECT_EQ(vertexOf(clone)->flags, vertex.first);
            EXPECT_EQ(valueOf(vertexOf(clone)), valueOf(vertexOf(graph)));
        }
        kxClearGraph(graph);
        EXPECT_TRUE(graph->active_count == 0 && graph->edges->active_count == 0);
    }
}

// The mask selects the events a walk reports, and -1 ends it. Vertex 3 has no edges, so the walk
// has to start afresh to reach it.
TEST(GraphC, WalksDepthFirst) {
    const Storage storage(kxCreateMemStorage(0));
    KxGraph* const graph =
        kxCreateGraph(graphKind | oriented, sizeof(KxGraph), sizeof(KxGraphVtx), sizeof(KxGraphEdge), storage.get());
    KxGraphVtx* vertices[4];
    for (KxGraphVtx*& vtx : vertices) kxGraphAddVtx(graph, nullptr, &vtx);
    for (const auto& [a, b] : {Point(0, 1), Point(1, 2), Point(0, 2), Point(2, 0)})
        kxGraphAddEdge(graph, a, b, nullptr, nullptr);
    const auto walk = [&](KxGraphVtx* start, int mask) {
        std::vector<int> events;
        KxGraphScanner* scanner = kxCreateGraphScanner(graph, start, mask);
        do events.push_back(kxNextGraphItem(scanner));
        while (events.back() != -1);
        kxReleaseGraphScanner(&scanner);
        EXPECT_EQ(scanner, nullptr);
        return events;
    };
    EXPECT_EQ(walk(vertices[0], 127), (std::vector<int>{32, 1, 2, 1, 4, 64, 2, 1, 16, 64, 32, 1, -1}));
    // The edges lead from 1 to 2 and on to 0, which gives two events of 2; the second 32 is for
    // the lone vertex 3.
    EXPECT_EQ(walk(vertices[1], 32 | 2), (std::vector<int>{32, 2, 2, 32, -1}));
    kxGraphRemoveVtx(graph, 0);
    // Without a start vertex the walk still reaches the three that are left, one event for each.
    EXPECT_EQ(walk(nullptr, 1), (std::vector<int>{1, 1, 1, -1}));
    EXPECT_ERROR(-5, "vertex pointers coincide (or set to NULL)", kxGraphAddEdge(graph, 1, 1, nullptr, nullptr));
    EXPECT_ERROR(-27, "", kxGraphAddEdge(graph, 0, 1, nullptr, nullptr));
    EXPECT_ERROR(-204, "", kxGraphVtxDegree(graph, 0));

    // A walk that was left early changes nothing for the next one.
    kxClearGraph(graph);
    // The old pointers went with the cleared graph, so the array is filled anew.
    for (KxGraphVtx*& vtx : vertices) kxGraphAddVtx(graph, nullptr, &vtx);
    for (const auto& [a, b] : {Point(0, 2), Point(1, 2), Point(0, 1)}) kxGraphAddEdge(graph, a, b, nullptr, nullptr);
    KxGraphScanner* scanner = kxCreateGraphScanner(graph, vertices[0], 64);
    EXPECT_EQ(kxNextGraphItem(scanner), 64);
    kxReleaseGraphScanner(&scanner);
    // Visits remembered from the abandoned walk would change this list.
    EXPECT_EQ(walk(vertices[1], 8 | 16), (std::vector<int>{16, 16, -1}));
}

TEST(TreeC, WalksInOrder) {
    // a(b(d e) c) f
    KxSeq frame{}, nodes[6]{};
    KxSeq *const a = nodes, *const b = a + 1, *const c = a + 2, *const d = a + 3, *const e = a + 4, *const f = a + 5;
    // A new node becomes the first child of its parent, so siblings are inserted last to first: f
    // before a, c before b, e before d.
    for (const auto& [node, parent] : {std::pair(f, &frame), {a, &frame}, {c, a}, {b, a}, {e, b}, {d, b}})
        kxInsertNodeIntoTree(node, parent, &frame);
    const auto walk = [&](KxSeq* first, int maxLevel, auto step) {
        std::string names;
        KxTreeNodeIterator it;
        kxInitTreeNodeIterator(&it, first, maxLevel);
        // Each step returns the node the iterator stands on and then moves, so the start node is
        // part of the walk. A node's letter is its place in the array.
        while (const void* const node = step(&it))
            names += node == &frame ? '-' : char('a' + (static_cast<const KxSeq*>(node) - nodes));
        return names;
    };
    EXPECT_EQ(walk(a, INT_MAX, kxNextTreeNode), "abdecf");
    // The level limit counts from the start node's own: 2 leaves out d and e, 1 keeps to the
    // siblings a and f, and 0 doesn't even move to a sibling.
    EXPECT_EQ(walk(a, 2, kxNextTreeNode), "abcf");
    EXPECT_EQ(walk(a, 1, kxNextTreeNode), "af");
    EXPECT_EQ(walk(a, 0, kxNextTreeNode), "a");
    EXPECT_EQ(walk(&frame, INT_MAX, kxNextTreeNode), "-abdecf");
    EXPECT_EQ(walk(f, 5, kxPrevTreeNode), "fcedba");
    const Storage storage(kxCreateMemStorage(0));
    EXPECT_EQ(kxTreeToNodeSeq(a, sizeof(KxSeq), storage.get())->total, 6);
    kxRemoveNodeFromTree(e, &frame);
    // Moving e below c and removing it again shows whether the links of both parents are mended;
    // one left in c would bring e back after it.
    kxInsertNodeIntoTree(e, c, &frame);
    kxRemoveNodeFromTree(e, &frame);
    EXPECT_EQ(walk(a, INT_MAX, kxNextTreeNode), "abdcf");
    // The child d goes with b, as it is reached only through it.
    kxRemoveNodeFromTree(b, &frame);
    EXPECT_EQ(walk(a, INT_MAX, kxNextTreeNode), "acf");
    kxRemoveNodeFromTree(a, &frame);
    // With its first child gone, the frame must point to the next sibling.
    EXPECT_EQ(frame.v_next, f);
    EXPECT_ERROR(-5, "frame node could not be deleted", kxRemoveNodeFromTree(&frame, &frame));
}
