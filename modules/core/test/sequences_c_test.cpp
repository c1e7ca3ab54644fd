// Sequences, their slices, readers and writers.
#include <deque>
#include <numeric>

#include "kestrix2/core/legacy.hpp"
#include "test.hpp"

using namespace kx;
using namespace kx::test;

namespace {

using Storage = std::unique_ptr<KxMemStorage, DefaultDeleter<KxMemStorage>>;

// Whether the sequence holds these values, and all its parts agree about it.
void expectSame(const KxSeq* seq, const std::deque<int>& values) {
    ASSERT_EQ(seq->total, int(values.size()));
    if (values.empty()) {
        // An empty sequence keeps no block at all, not even one with a count of zero.
        EXPECT_TRUE(!seq->first && !seq->ptr && !seq->block_max);
        return;
    }
    int index = 0;
    const KxSeqBlock* block = seq->first;
    do {
        // Indices are compared relative to the first block, whose own start_index need not be
        // zero.
        ASSERT_EQ(block->start_index - seq->first->start_index, index);
        ASSERT_GT(block->count, 0);
        for (int i = 0; i < block->count; i++) ASSERT_EQ(reinterpret_cast<int*>(block->data)[i], values[index++]);
        // The blocks form a ring linked both ways, so the last one leads back to the first and
        // ends the loop.
        ASSERT_EQ(block->next->prev, block);
        block = block->next;
    } while (block != seq->first);
    ASSERT_EQ(index, seq->total);
    // The loop has come back to the first block, so block->prev is the last one. If ptr is set, it
    // must point just behind the last element, 4 bytes for each, where the next one is appended.
    EXPECT_TRUE(!seq->ptr || seq->ptr == block->prev->data + 4 * block->prev->count);
}

// Header and elements live in the storage, so the sequence is valid only as long as the storage
// is. The final 0 appends at the back, which keeps the order of the vector.
KxSeq* sequenceOf(const std::vector<int>& values, KxMemStorage* storage) {
    KxSeq* const seq = kxCreateSeq(KX_32S, sizeof(KxSeq), 4, storage);
    kxSeqPushMulti(seq, values.data(), int(values.size()), 0);
    return seq;
}

std::deque<int> countTo(int n) {
    std::deque<int> values(n);
    std::iota(values.begin(), values.end(), 0);
    return values;
}

}  // namespace

// Many small blocks, so that every operation meets their ends.
TEST(SequenceC, SurvivesEveryMixOfOperations) {
    for (unsigned seed = 0; seed < 20; seed++) {
        std::mt19937 random(seed);
        // Gives 0 to n - 1. n must not be zero, as it is the divisor.
        const auto below = [&](int n) { return int(random() % unsigned(n)); };
        // Odd seeds use small storage blocks of 256 bytes, so that sequences also have to cross
        // from one storage block to the next.
        const Storage storage(kxCreateMemStorage(seed % 2 ? 256 : 0));
        KxSeq* const seq = kxCreateSeq(KX_32S, sizeof(KxSeq), 4, storage.get());
        kxSetSeqBlockSize(seq, 1 + below(9));
        std::deque<int> model;
        for (int step = 0; step < 1000; step++) {
            // The place at may equal total, which is valid for an insertion but not for a removal;
            // the removing cases skip it.
            const int total = seq->total, value = step, n = below(12), at = below(total + 1);
            // One element more than needed gives popped a real address even when n is 0.
            std::vector<int> values(n), popped(n + 1);
            // With n at most 11, values of different steps don't meet: step 7 starts at 700, step
            // 8 at 800. A misplaced element therefore shows.
            std::iota(values.begin(), values.end(), step * 100);
            // Popping more elements than there are takes just those there are.
            const int left = std::min(n, total);
            // Removing slices, writing and clearing come up only beyond 200 elements, so that the
            // sequence can first grow long.
            switch (below(total > 200 ? 12 : 9)) {
                case 0:
                    kxSeqPush(seq, &value);
                    model.push_back(value);
                    break;
                case 1:
                    kxSeqPushFront(seq, &value);
                    model.push_front(value);
                    break;
                case 2:
                    EXPECT_EQ(*reinterpret_cast<int*>(kxSeqInsert(seq, at, &value)), value);
                    model.insert(model.begin() + at, value);
                    break;
                case 3:
                    kxSeqPushMulti(seq, values.data(), n, 0);
                    model.insert(model.end(), values.begin(), values.end());
                    break;
                case 4:
                    kxSeqPushMulti(seq, values.data(), n, 1);
                    // A group pushed to the front keeps its own order: values[0] becomes the first
                    // element, not the last of the group.
                    model.insert(model.begin(), values.begin(), values.end());
                    break;
                case 5: {
                    KxMat vector;
                    if (n == 0) break;
                    kxSeqInsertSlice(seq, at, kxInitMatHeader(&vector, 1, n, KX_32S, values.data(), 0));
                    model.insert(model.begin() + at, values.begin(), values.end());
                    break;
                }
                case 6:
                    if (at == total) break;
                    // The index is given from the end: with 10 elements and at = 3 it is -7, which
                    // means element 3.
                    kxSeqRemove(seq, at - total);
                    model.erase(model.begin() + at);
                    break;
                case 7:
                    kxSeqPopMulti(seq, popped.data(), n, 0);
                    // The popped elements arrive in the order they had in the sequence, not last
                    // one first.
                    EXPECT_TRUE(std::equal(model.end() - left, model.end(), popped.begin()));
                    model.erase(model.end() - left, model.end());
                    break;
                case 8:
                    kxSeqPopMulti(seq, popped.data(), n, 1);
                    EXPECT_TRUE(std::equal(model.begin(), model.begin() + left, popped.begin()));
                    model.erase(model.begin(), model.begin() + left);
                    break;
                case 9: {  // a slice that may go round the end
                    const int length = below(total);
                    if (at == total || length == 0) break;
                    // The end may exceed the total. With 210 elements, at = 200 and length = 30,
                    // the last 10 elements go and then the first 20.
                    kxSeqRemoveSlice(seq, {at, at + length});
                    const int behind = std::min(length, total - at);
                    // The tail is erased from the model first; erasing the front before it would
                    // shift the place at.
                    model.erase(model.begin() + at, model.begin() + at + behind);
                    model.erase(model.begin(), model.begin() + length - behind);
                    break;
                }
                case 10: {
                    KxSeqWriter writer;
                    kxStartAppendToSeq(seq, &writer);
                    // A new block is needed whenever the current one is full, and one time in four
                    // it is asked for anyway. That leaves blocks partly filled or with nothing in
                    // them, which the writer has to cope with.
                    for (int v : values) {
                        while (writer.ptr == writer.block_max || below(4) == 0) kxCreateSeqBlock(&writer);
                        std::memcpy(writer.ptr, &v, 4);
                        writer.ptr += 4;
                    }
                    // The elements were written through the bare pointer, so the sequence is
                    // compared only after the writer has been ended.
                    kxEndWriteSeq(&writer);
                    model.insert(model.end(), values.begin(), values.end());
                    break;
                }
                default:
                    kxClearSeq(seq);
                    model.clear();
            }
            // A fatal failure inside expectSame leaves only that function. The wrapper ends the
            // test as well, before later steps run on a sequence that already differs from the
            // model.
            ASSERT_NO_FATAL_FAILURE(expectSame(seq, model)) << "seed " << seed << ", step " << step;
            if (!model.empty()) {
                const int i = below(int(model.size()));
                uchar* const element = kxGetSeqElem(seq, i);
                ASSERT_EQ(*reinterpret_cast<int*>(element), model[i]);
                // The way back from an address to its index has to agree with the way there,
                // whichever block holds the element.
                ASSERT_EQ(kxSeqElemIdx(seq, element, nullptr), i);
            }
        }
    }
}

TEST(SequenceC, GrowsAsItsFieldsSay) {
    const Storage storage(kxCreateMemStorage(0));
    KxSeq* const seq = kxCreateSeq(0, sizeof(KxSeq), 4, storage.get());
    // 256 elements of 4 bytes make 1024 bytes. An element of 2000 bytes is larger than that by
    // itself, and the step is then 1, as checked below.
    EXPECT_EQ(seq->delta_elems, 256);
    // 1024 elements are four steps of 256. The one after them needs more room, and by then the
    // step has doubled to 512.
    for (int i = 0; i < 1025; i++) kxSeqPush(seq, &i);
    EXPECT_EQ(seq->first->next, seq->first) << "the block grows while nothing lies behind it";
    EXPECT_EQ(seq->delta_elems, 512);
    EXPECT_EQ(kxCreateSeq(0, sizeof(KxSeq), 2000, storage.get())->delta_elems, 1);
    // A request too large for a storage block is cut down to what fits, here 65360 / 4 = 16340
    // elements.
    kxSetSeqBlockSize(seq, INT_MAX);
    EXPECT_EQ(seq->delta_elems, (65408 - 16 - 32) / 4);
    // A single element of 65400 bytes is more than the 65360 available, so no step could make it
    // fit.
    EXPECT_ERROR(-211, "Storage block size is too small to fit the sequence elements",
                 kxCreateSeq(0, sizeof(KxSeq), 65400, storage.get()));
    // KX_32S means 4 bytes, not 8. With type 0, as above, any size that fits is accepted.
    EXPECT_ERROR(-201,
                 "Specified element size doesn't match to the size of the specified element type "
                 "(try to use 0 for element type)",
                 kxCreateSeq(KX_32S, sizeof(KxSeq), 8, storage.get()));
}

// The same in C++.
TEST(SequenceC, HasTwinsInCpp) {
    const Storage storage(kxCreateMemStorage(0));
    KxSeq* const seq = kxCreateSeq(KX_32S, sizeof(KxSeq), 4, storage.get());
    for (const int v : {3, 4, 5}) seqPush(seq, &v);
    const int two = 2;
    int popped = 0;
    seqPushFront(seq, &two);
    EXPECT_EQ(*reinterpret_cast<int*>(getSeqElem(seq, -1)), 5);
    seqInsertSlice(seq, 1, sequenceOf({7, 8, 9}, storage.get()));
    expectSame(seq, {2, 7, 8, 9, 3, 4, 5});
    // The end of a slice is not part of it: {1, 3} removes 7 and 8, and the next call removes the
    // 9 that has moved to index 1.
    seqRemoveSlice(seq, {1, 3});
    seqRemove(seq, 1);
    expectSame(seq, {2, 3, 4, 5});
    seqPop(seq, &popped);
    EXPECT_EQ(popped, 5);
    seqPopFront(seq, &popped);
    EXPECT_EQ(popped, 2);
    clearSeq(seq);
    expectSame(seq, {});
}

TEST(SequenceC, IndicesAndSlicesWrap) {
    const Storage storage(kxCreateMemStorage(256));
    const KxSeq* const seq = sequenceOf({0, 1, 2, 3, 4, 5, 6, 7, 8, 9}, storage.get());
    const auto at = [&](int i) {
        const uchar* const p = kxGetSeqElem(seq, i);
        // A null pointer is reported as -1, which is none of the values in the sequence.
        return p ? *reinterpret_cast<const int*>(p) : -1;
    };
    // An index may be off by one round in either direction, so with 10 elements -10 to 19 are
    // valid. Beyond that the result is null, not an error.
    EXPECT_TRUE(at(-1) == 9 && at(-10) == 0 && at(10) == 0 && at(19) == 9 && at(20) == -1 && at(-11) == -1);
    // An end before the start goes round: {5, 2} covers 5 to 9, then 0 and 1, which makes 7. Equal
    // ends mean an empty slice, and no slice is longer than the sequence. In the last entry the
    // difference of the ends doesn't fit an int, yet the length must be 10.
    const struct {
        KxSlice slice;
        int length;
    } slices[] = {{{5, 2}, 7},  {{3, 3}, 0},   {{0, 1000}, 10}, {{2, 12}, 10},         {{8, 2}, 4},
                  {{-3, 0}, 3}, {{-3, -1}, 2}, {{0, 0}, 0},     {{0, 0x3FFFFFFF}, 10}, {{INT_MIN, INT_MAX}, 10}};
    for (const auto& s : slices) EXPECT_EQ(kxSliceLength(s.slice, seq), s.length) << s.slice.start_index;
    int values[4];
    EXPECT_EQ(kxCvtSeqToArray(seq, values, {8, 2}), values);
    EXPECT_EQ(std::vector<int>(values, values + 4), (std::vector<int>{8, 9, 0, 1}));
    // For an empty slice the result is null, not the array passed in.
    EXPECT_EQ(kxCvtSeqToArray(seq, values, {3, 3}), nullptr);
    // A start two rounds away is an error here, whereas kxGetSeqElem answers index 20 with null.
    EXPECT_ERROR(-211, "", kxCvtSeqToArray(seq, values, {20, 22}));
    EXPECT_ERROR(-27, "", kxGetSeqElem(nullptr, 0));
}

TEST(SequenceC, ReadersGoRound) {
    const Storage storage(kxCreateMemStorage(0));
    KxSeq* const seq = kxCreateSeq(0, sizeof(KxSeq), 4, storage.get());
    const std::deque<int> values = countTo(50);
    for (int v : values) {
        // The allocation takes the room behind the last block, which could otherwise grow in place
        // and leave the sequence in one piece.
        if (v % 7 == 0) kxMemStorageAlloc(storage.get(), 64);  // keeps blocks short
        // Set again before each push, because the step grows by itself as elements are added.
        kxSetSeqBlockSize(seq, 5);
        kxSeqPush(seq, &v);
    }
    // With a single block the reader would never have to change blocks and the loops below would
    // prove little.
    ASSERT_NE(seq->first->next, seq->first);
    KxSeqReader reader;
    for (int reverse : {0, 1}) {
        kxStartReadSeq(seq, &reader, reverse);
        // The element before the start is found by going round: 49 when reading forward from 0,
        // and 0 when reading backward from 49.
        EXPECT_EQ(*reinterpret_cast<int*>(reader.prev_elem), reverse ? 0 : 49);
        // 120 steps over 50 elements pass the seam twice.
        for (int i = 0; i < 120; i++) {
            // Adding 100 keeps the backward count from going negative: step 49 expects 0 and step
            // 50 expects 49 again.
            const int expected = (reverse ? 49 - i + 100 : i) % 50;
            ASSERT_EQ(*reinterpret_cast<int*>(reader.ptr), expected);
            ASSERT_EQ(kxGetSeqReaderPos(&reader), expected);
            if (reverse) {
                // The pointer is moved by hand, so it must be checked against the bounds of the
                // block before it is read again. Backward the bound is block_min, forward it is
                // block_max, which is already outside.
                if ((reader.ptr -= 4) < reader.block_min) kxChangeSeqBlock(&reader, -1);
            } else {
                if ((reader.ptr += 4) >= reader.block_max) kxChangeSeqBlock(&reader, 1);
            }
        }
    }
    int position = kxGetSeqReaderPos(&reader);
    for (int move : {1, -1, 13, -49, 0, 50, 1000003, -77}) {
        kxSetSeqReaderPos(&reader, move, 1);
        // The remainder of a negative number is negative in C++, hence the second + 50: from 42, a
        // move of -49 gives -7 and so 43.
        position = ((position + move) % 50 + 50) % 50;
        EXPECT_EQ(*reinterpret_cast<int*>(reader.ptr), position);
    }
    // With 0 as the last argument the position is absolute. It may be one round off, like an
    // index, so -50 means 0 while 100 is refused.
    kxSetSeqReaderPos(&reader, -50, 0);
    EXPECT_EQ(kxGetSeqReaderPos(&reader), 0);
    EXPECT_ERROR(-211, "", kxSetSeqReaderPos(&reader, 100, 0));
    // A reader may be started on an empty sequence, but there is no block it could move to.
    kxStartReadSeq(kxCreateSeq(0, sizeof(KxSeq), 4, storage.get()), &reader, 0);
    EXPECT_ERROR(-27, "", kxChangeSeqBlock(&reader, 1));
    EXPECT_ERROR(-27, "", kxSetSeqReaderPos(&reader, 1, 1));
}

TEST(SequenceC, SlicesShareOrCopy) {
    const Storage storage(kxCreateMemStorage(256));
    KxSeq* const seq = sequenceOf({0, 1, 2, 3, 4, 5, 6, 7, 8, 9}, storage.get());
    // The last argument chooses between a copy of the elements, 1, and a header over the same
    // ones, 0.
    KxSeq* const copy = kxSeqSlice(seq, {8, 2}, nullptr, 1);
    expectSame(copy, {8, 9, 0, 1});
    KxSeq* const view = kxSeqSlice(seq, {8, 2}, nullptr, 0);
    expectSame(view, {8, 9, 0, 1});
    *reinterpret_cast<int*>(kxGetSeqElem(view, 1)) = 99;
    // New elements of the view go to blocks of its own. The sequence underneath must not change,
    // which is checked at the end of this part, where only the 99 written through the view shows.
    const int value = 5;
    kxSeqPush(view, &value);
    kxSeqPushFront(view, &value);
    expectSame(view, {5, 8, 99, 0, 1, 5});
    // Removing or inserting inside the view would shift elements that the other sequence still
    // uses.
    constexpr const char* refusal = "A slice that shares its elements can only grow";
    EXPECT_ERROR(-5, refusal, kxSeqPop(view, nullptr));
    EXPECT_ERROR(-5, refusal, kxSeqInsert(view, 2, &value));
    EXPECT_ERROR(-5, refusal, kxSeqRemoveSlice(view, {1, 3}));
    EXPECT_ERROR(-5, refusal, kxClearSeq(view));
    KxSeqWriter writer;
    KxSeq* const written = kxSeqSlice(seq, {0, 2}, nullptr, 0);
    kxStartAppendToSeq(written, &writer);
    // The block is added but nothing is written to it. Ending the writer must leave the view as it
    // was.
    kxCreateSeqBlock(&writer);
    kxEndWriteSeq(&writer);
    expectSame(written, {0, 1});
    expectSame(seq, {0, 1, 2, 3, 4, 5, 6, 7, 8, 99});

    EXPECT_ERROR(-5, "A sequence can't be inserted into itself", kxSeqInsertSlice(seq, 1, seq));
    // The copy was made before 99 was written, so it still brings a 9.
    kxSeqInsertSlice(seq, 1, copy);
    expectSame(seq, {0, 8, 9, 0, 1, 1, 2, 3, 4, 5, 6, 7, 8, 99});
    // The slice shares elements 2 to 5 of the very sequence it goes into, and the place of
    // insertion lies among them. They must arrive as they were before anything moved: 9, 0, 1, 1.
    kxSeqInsertSlice(seq, 3, kxSeqSlice(seq, {2, 6}, nullptr, 0));
    expectSame(seq, {0, 8, 9, 9, 0, 1, 1, 0, 1, 1, 2, 3, 4, 5, 6, 7, 8, 99});
}

TEST(SequenceC, HeadersOverArrays) {
    int values[] = {1, 2, 3};
    KxSeq seq;
    KxSeqBlock block;
    // The header lies directly over the caller's array and has no storage. It can't grow, but
    // removing an element only moves others within the array.
    kxMakeSeqHeaderForArray(KX_32S, sizeof seq, 4, values, 3, &seq, &block);
    expectSame(&seq, {1, 2, 3});
    EXPECT_ERROR(-27, "The sequence has NULL storage pointer", kxSeqPush(&seq, values));
    kxSeqRemove(&seq, 1);
    expectSame(&seq, {1, 3});

    // Over no elements there is nothing to write to.
    kxMakeSeqHeaderForArray(0, sizeof seq, 4, values, 0, &seq, nullptr);
    KxSeqWriter writer;
    kxStartAppendToSeq(&seq, &writer);
    EXPECT_ERROR(-27, "The sequence has NULL storage pointer", kxCreateSeqBlock(&writer));
    // Ending the writer is still allowed after the refused block and gives back the empty
    // sequence.
    EXPECT_EQ(kxEndWriteSeq(&writer)->total, 0);
}

TEST(SequenceC, ReadsWhileTheFirstBlockIsEmpty) {
    const Storage storage(kxCreateMemStorage(0));
    KxSeqWriter writer;
    kxStartWriteSeq(KX_32S, sizeof(KxSeq), 4, storage.get(), &writer);
    kxCreateSeqBlock(&writer);
    for (int reverse : {0, 1}) {
        KxSeqReader reader;
        kxStartReadSeq(writer.seq, &reader, reverse);
        // The block exists but holds nothing, so in both directions the reader starts where the
        // block ends.
        EXPECT_TRUE(reader.block == writer.block && reader.ptr == writer.ptr && reader.block_max == reader.ptr);
    }
    kxSeqInvert(writer.seq);
    // expectSame wants null pointers for an empty sequence, so ending the writer has to drop the
    // unused block.
    expectSame(kxEndWriteSeq(&writer), {});
}

TEST(SequenceC, SortsAndSearches) {
    const Storage small(kxCreateMemStorage(128)), large(kxCreateMemStorage(0));
    // Only the tens count, so 31 and 38 are equal to the comparison yet can be told apart
    // afterwards. The last argument counts the calls if it isn't null.
    const KxCmpFunc byTens = [](const void* a, const void* b, void* count) {
        if (count) ++*static_cast<int*>(count);
        return *static_cast<const int*>(a) / 10 - *static_cast<const int*>(b) / 10;
    };
    std::mt19937 random(3);
    for (int n : {0, 1, 2, 7, 8, 41, 1000, 5000})
        for (int range : {10, 500, 1000000}) {
            std::vector<int> values(n);
            for (int& v : values) v = int(random() % unsigned(range));
            // The same values are sorted in many small blocks and in roomy storage, because the
            // layout must not influence the result.
            KxSeq *const blocks = sequenceOf(values, small.get()), *const block = sequenceOf(values, large.get());
            int calls = 0;
            kxSeqSort(block, byTens, &calls);
            kxSeqSort(blocks, byTens, nullptr);
            EXPECT_LE(calls, n * 40) << range;
            std::vector<int> sorted(n), again(n);
            if (n) {
                kxCvtSeqToArray(block, sorted.data(), {0, n});
                kxCvtSeqToArray(blocks, again.data(), {0, n});
            }
            // Equal elements need not keep their original order, but both layouts must leave them
            // in the same one.
            EXPECT_EQ(sorted, again) << "equal elements too";
            EXPECT_TRUE(std::is_sorted(sorted.begin(), sorted.end(), [](int a, int b) { return a / 10 < b / 10; }));
            EXPECT_TRUE(std::is_permutation(sorted.begin(), sorted.end(), values.begin()));
            for (int i = 0; i < 20; i++) {
                const int wanted = int(random() % unsigned(range));
                const auto less = [](int a, int b) { return a / 10 < b / 10; };
                // The elements with the wanted tens lie from low up to, but not including, high.
                // If there are none, both mark the place where one would be inserted.
                const auto [low, high] = std::equal_range(sorted.begin(), sorted.end(), wanted, less);
                int index;
                const bool found = kxSeqSearch(blocks, &wanted, byTens, 1, &index, nullptr);
                EXPECT_EQ(found, low != high);
                // A binary search may stop at any one of several equal elements, so a range of
                // indices is accepted.
                EXPECT_TRUE(n == 0 || (low - sorted.begin() <= index && index <= high - sorted.begin()));
                const auto first = std::find(sorted.begin(), sorted.end(), wanted);
                // Without a comparison whole values must match, and the first match from the front
                // counts. A failed search leaves the length in index, or -1 if the sequence is
                // empty.
                const uchar* const same = kxSeqSearch(blocks, &wanted, nullptr, 0, &index, nullptr);
                EXPECT_EQ(same != nullptr, first != sorted.end());
                EXPECT_EQ(index, n ? first - sorted.begin() : -1);
            }
            kxSeqInvert(blocks);
            expectSame(blocks, {sorted.rbegin(), sorted.rend()});
        }
    // Two halves in disorder, with the middle element between them.
    std::vector<int> parted(20001);
    // The middle element already divides the values, so splitting around it moves nothing although
    // both halves are in disorder. A sort that took this for order and turned to plain insertion
    // would need millions of calls; the limit below is 1,200,060.
    for (int i = 0; i < 20001; i++) parted[i] = i == 10000 ? 5000000 : int(random() % 5000000) + (i > 10000) * 5000000;
    KxSeq* const halves = sequenceOf(parted, large.get());
    int calls = 0;
    kxSeqSort(halves, byTens, &calls);
    EXPECT_LE(calls, 20001 * 60);
    std::sort(parted.begin(), parted.end());
    for (int i = 0; i < 20001; i += 100)
        EXPECT_EQ(*reinterpret_cast<int*>(kxGetSeqElem(halves, i)) / 10, parted[i] / 10);

    // Whatever the comparison says, nothing outside the sequence is touched.
    KxSeq* const seq = sequenceOf(std::vector<int>(3000), small.get());
    kxSeqSort(
        seq, [](const void*, const void*, void* r) { return int((*static_cast<std::mt19937*>(r))() % 3) - 1; },
        &random);
    expectSame(seq, std::deque<int>(3000));
}

TEST(SequenceC, FindsClasses) {
    const Storage storage(kxCreateMemStorage(256));
    const KxSeq* const seq = sequenceOf({10, 21, 32, 11, 55, 33, 12, 20}, storage.get());
    KxSeq* labels;
    // Unlike a comparison for sorting, this one returns nonzero for elements that belong together.
    const KxCmpFunc near = [](const void* a, const void* b, void*) {
        return int(std::abs(*static_cast<const int*>(a) - *static_cast<const int*>(b)) <= 1);
    };
    // Classes join through chains: 10 and 12 differ by 2 but both are near 11. The labels count
    // classes in the order in which they first appear, so 55 alone becomes 3.
    EXPECT_EQ(kxSeqPartition(seq, nullptr, &labels, near, nullptr), 4);
    expectSame(labels, {0, 1, 2, 0, 3, 2, 0, 1});
}
