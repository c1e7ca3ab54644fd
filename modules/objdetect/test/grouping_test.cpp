/*
 * Checks how overlapping rectangles are merged, by similarity and by density, and how they are
 * clipped to an image. Small tables hold results worked out by hand, while random rectangles are
 * compared with a simple search over every pair that follows the same rules. The functions change
 * their lists in place, so the tests refill or copy the input before using it again. Lists that
 * run alongside the rectangles must be long enough, and the tests also cover the errors raised
 * when they are not.
 */
#include <climits>
#include <cmath>

#include "kestrix2/objdetect/grouping.hpp"
#include "test.hpp"

using namespace kx;
using namespace kx::test;

namespace {

std::vector<Rect> times(int n, const Rect& r) { return std::vector<Rect>(n, r); }
// Keeps the order of both lists, which matters because groups are expected in the order of their
// first members.
std::vector<Rect> operator+(std::vector<Rect> a, const std::vector<Rect>& b) {
    a.insert(a.end(), b.begin(), b.end());
    return a;
}

}  // namespace

TEST(Grouping, similar_rectangles_become_one) {
    // The small one lies within the big one. Its group is dropped if it has fewer than 3 members,
    // or if the big group has more than 3 and more than the small one: 2 against 3 and 4 against 5
    // drop it, 3 against 3 and 4 against 4 keep both.
    const Rect big(0, 0, 100, 100), small(30, 30, 20, 20);
    // Close to the end of int: the right edge of the larger one is INT_MAX - 447, and a margin of
    // 0.2 * 1600 = 320 still fits. Both x are multiples of 128, so a float holds them exactly.
    const Rect last(INT_MAX - 2047, 0, 1600, 1600), inLast(last.x + 1024, 0, 600, 600);
    // Neighbours differ by 5, more than the 0.2 * 24 = 4.8 allowed for similar ones, but the
    // margin for lying within is rounded to 5. Where two such groups of equal size lie within each
    // other, the one listed first is expected to stay, so that they don't remove each other.
    const Rect left(0, 9, 24, 24), middle(5, 9, 24, 24), right(10, 9, 24, 24);  // not similar, but within each other
    // A group needs more members than the threshold, and threshold 0 returns the list as it came
    // with a count of 1 each. In the chain, 0 and 20 are joined through 10, as a difference of 0.2
    // * 50 = 10 is still similar.
    const struct {
        std::vector<Rect> rects;
        int threshold;
        double eps;
        std::vector<Rect> groups;
        std::vector<int> counts;
    } cases[] = {
        {{{1, 2, 3, 4}, {1, 2, 3, 4}}, 0, 0.2, {{1, 2, 3, 4}, {1, 2, 3, 4}}, {1, 1}},
        {{}, 1, 0.2, {}, {}},
        {{big}, 1, 0.2, {}, {}},
        {{{10, 0, 40, 40}, {11, 0, 40, 40}, {11, 0, 40, 40}}, 1, 0.2, {{11, 0, 40, 40}}, {3}},
        {{{0, 0, 50, 50}, {20, 0, 50, 50}, {10, 0, 50, 50}}, 1, 0.2, {{10, 0, 50, 50}}, {3}},  // a chain
        {{{0, 0, 50, 50}, {1, 0, 50, 50}, {1, 0, 50, 50}}, 1, 0, {{1, 0, 50, 50}}, {2}},
        {times(2, small) + times(3, big), 1, 0.2, {big}, {3}},
        {times(3, small) + times(3, big), 1, 0.2, {small, big}, {3, 3}},
        {times(4, small) + times(5, big), 1, 0.2, {big}, {5}},
        {times(4, small) + times(4, big), 1, 0.2, {small, big}, {4, 4}},
        {times(2, inLast) + times(4, last), 1, 0.2, {last}, {4}},
        {times(2, middle) + times(2, left), 1, 0.2, {middle}, {2}},
        {times(2, left) + times(2, middle) + times(2, right), 1, 0.2, {left}, {2}},
        {times(2, left) + times(2, middle) + times(4, {3, 3, 60, 60}), 1, 0.2, {{3, 3, 60, 60}}, {4}},
    };
    for (const auto& c : cases) {
        std::vector<Rect> rects = c.rects;
        std::vector<int> counts;
        groupRectangles(rects, counts, c.threshold, c.eps);
        EXPECT_EQ(rects, c.groups);
        EXPECT_EQ(counts, c.counts);
    }
}

TEST(Grouping, similar_rectangles_are_a_class) {
    // The first four are linked in steps of at most 10: 21 to 20 to 10 to 0. The last differs from
    // its nearest by 11 at the lower edge and stays alone.
    const std::vector<Rect> rects{{0, 0, 50, 50}, {21, 0, 50, 50}, {20, 0, 50, 50}, {10, 0, 50, 50}, {10, 0, 50, 61}};
    std::vector<int> classes;
    EXPECT_EQ(partition(rects, classes, SimilarRects(0.2)), 2);
    EXPECT_EQ(classes, (std::vector<int>{0, 0, 0, 0, 1}));
}

// Sizes of all kinds, near each other and within each other, against a look at every pair.
TEST(Grouping, many_rectangles) {
    RNG random(4);
    // The smaller the span, the more the rectangles crowd together, from dense heaps to scattered
    // ones.
    for (const int span : {60, 200, 800}) {
        std::vector<Rect> rects, expected;
        for (int i = 0; i < 500; i++) {
            const int size = 10 << random.uniform(0, 4);
            rects.push_back({random.uniform(0, span), random.uniform(0, span), size, size + random.uniform(0, 9)});
        }
        const int n = static_cast<int>(rects.size());
        std::vector<int> first(n), counts, all(n);  // of each one's group
        // Each rectangle starts as a group of its own, named by its index.
        for (int i = 0; i < n; i++) first[i] = i;
        for (int i = 0; i < n; i++)
            for (int j = 0; j < i; j++) {
                const Rect &a = rects[i], &b = rects[j];
                // This is an eps of 0.2, applied to the mean of the smaller width and the smaller
                // height.
                const double delta = 0.1 * (std::min(a.width, b.width) + std::min(a.height, b.height));
                const Point from = a.tl() - b.tl(), to = a.br() - b.br();
                if (std::max({std::abs(from.x), std::abs(from.y), std::abs(to.x), std::abs(to.y)}) > delta) continue;
                // Renaming the whole group to the smaller index joins chains as well. In the end a
                // group bears the index of its first member, which gives the order of the expected
                // list.
                const int kept = std::min(first[i], first[j]), gone = std::max(first[i], first[j]);
                std::replace(first.begin(), first.end(), gone, kept);
            }
        std::vector<Rect> means(n);
        for (int i = 0; i < n; i++) {
            float sum[4] = {};
            for (int j = 0; j < n; j++) {
                if (first[j] != i) continue;
                all[i]++;
                for (int k = 0; k < 4; k++) sum[k] += (&rects[j].x)[k];
            }
            // The expected rectangles must match exactly, so the mean is taken in float and
            // rounded once; another precision could shift a value near a half by one.
            for (int k = 0; k < 4; k++) (&means[i].x)[k] = kxRound(sum[k] * (1.f / all[i]));
        }
        for (int i = 0; i < n; i++) {
            // Whether group j removes group i: j must itself be large enough, i must be weak or
            // clearly outnumbered, and i must lie within j widened by a fifth of its size on each
            // side.
            const auto covers = [&](int j) {
                const Rect &a = means[i], &b = means[j];
                const int dx = kxRound(b.width * 0.2), dy = kxRound(b.height * 0.2);
                return j != i && all[j] > 1 && (all[i] < 3 || all[j] > std::max(3, all[i])) && a.x >= b.x - dx &&
                       a.y >= b.y - dy && a.br().x <= b.br().x + dx && a.br().y <= b.br().y + dy;
            };
            // Threshold 1 asks for two members. This also skips the indices that joined another
            // group, since their count stayed 0.
            bool isCovered = all[i] < 2;
            for (int j = 0; j < n; j++) isCovered = isCovered || covers(j);
            if (isCovered) continue;
            expected.push_back(means[i]);
            counts.push_back(all[i]);
        }
        std::vector<int> weights;
        groupRectangles(rects, weights, 1);
        EXPECT_EQ(rects, expected) << span;
        EXPECT_EQ(weights, counts) << span;
        // With one group or none the comparison would say little.
        EXPECT_GT(counts.size(), 1u);
    }

    // Two kinds that are nearly similar: a minute, if each one is compared with all others.
    const std::vector<Rect> kinds{{0, 0, 100, 100}, {15, 15, 70, 70}};
    std::vector<Rect> rects(100000, kinds[0]);
    rects.insert(rects.end(), 100000, kinds[1]);
    // The edges differ by 15 where 0.2 * 70 = 14 is allowed, so the kinds stay apart. The inner
    // one survives because its count is large and equal to the outer one's.
    groupRectangles(rects, 3);
    EXPECT_EQ(rects, kinds);
}

TEST(Grouping, levels) {
    std::vector<Rect> rects;
    std::vector<int> levels;
    std::vector<double> weights;
    // With -3 even the highest level is -1, so a search for the maximum that starts from 0 would
    // fail.
    for (int lowest : {1, 0, -3}) {
        rects = times(3, {0, 0, 9, 9});
        levels = {lowest, lowest + 2, lowest + 2};
        weights = {0.5, -0.7, -0.2};
        groupRectangles(rects, levels, weights, 1);
        EXPECT_EQ(levels, std::vector<int>{lowest + 2});
        // The weight is the largest among the members at the highest level; the 0.5 belongs to a
        // lower level and doesn't count.
        EXPECT_EQ(weights, std::vector<double>{-0.2});
    }
    rects = times(3, {0, 0, 9, 9});
    // After the loop levels and weights hold one entry each, too few for three rectangles. The
    // rectangles must survive the error.
    EXPECT_ERROR(-215, "weights->size() >= rectList.size() && levelWeights->size() >= rectList.size()",
                 groupRectangles(rects, levels, weights, 1));
    EXPECT_EQ(rects.size(), 3u);
}

TEST(Grouping, by_density) {
    std::vector<Rect> rects{{100, 100, 64, 128}, {100, 100, 64, 128}, {400, 100, 64, 128}};
    std::vector<double> weights{2, 2, 1}, scales{1, 1, 1};
    const double unit = 1 / std::sqrt(8 + 16 + std::log(1.3));
    std::vector<Rect> some = rects;
    std::vector<double> someWeights = weights;
    groupRectangles_meanshift(rects, weights, scales, 0, {64, 128});
    EXPECT_EQ(rects, (std::vector<Rect>{{100, 100, 64, 128}, {400, 100, 64, 128}}));
    ASSERT_EQ(weights.size(), 2u);
    // Two rectangles of weight 2 at the same place add up to 4, and the third is too far away to
    // contribute.
    EXPECT_NEAR(weights[0], 4 * unit, 1e-12);
    EXPECT_NEAR(weights[1], unit, 1e-12);
    // A threshold of 2 units lies between the two densities of 4 and 1, so only the pair stays.
    groupRectangles_meanshift(some, someWeights, scales, 2 * unit, {64, 128});
    EXPECT_EQ(some, (std::vector<Rect>{{100, 100, 64, 128}}));
    // Halfway to the last bit.
    some = {{10, 30, 50, 100}, {0, 30, 50, 100}};
    someWeights = {1, 1};
    scales = {1.25, 1.25};
    groupRectangles_meanshift(some, someWeights, scales, 0, {40, 80});
    // Equal weights pull both to the middle between 10 and 0, and the size is the window times the
    // scale: 40 * 1.25 = 50 and 80 * 1.25 = 100.
    EXPECT_EQ(some, (std::vector<Rect>{{5, 30, 50, 100}}));
    someWeights.clear();
    EXPECT_ERROR(-215, "foundWeights.size() >= n && foundScales.size() >= n",
                 groupRectangles_meanshift(some, someWeights, scales, 0, {64, 128}));
}

TEST(Grouping, clipping) {
    std::vector<Rect> rects{{-5, 2, 10, 4}, {20, 0, 5, 5}, {15, 8, 10, 10}};
    std::vector<int> a{1, 2, 3};
    std::vector<double> b{1, 2, 3}, wrong{1};
    // The lengths have to be checked before anything changes, as the next call relies on rects and
    // a still having three entries.
    EXPECT_ERROR(-215, "b->size() == n", clipObjects({20, 10}, rects, &a, &wrong));
    clipObjects({20, 10}, rects, &a, &b);
    // The first loses the 5 columns left of the image and the last is cut at both far edges. The
    // second starts at x = 20, just outside, so it goes, together with its entries in a and b.
    EXPECT_EQ(rects, (std::vector<Rect>{{0, 2, 5, 4}, {15, 8, 5, 2}}));
    EXPECT_EQ(a, (std::vector<int>{1, 3}));
    EXPECT_EQ(b, (std::vector<double>{1, 3}));
}
