/*
 * Checks that partition() numbers classes by first appearance, and that an application's own
 * partition() is chosen in its namespace.
 */
#include "kestrix2/core/operations.hpp"
#include "test.hpp"

using namespace std;
using namespace kx;

TEST(Partition, NumbersClassesByTheirFirstElement) {
    const vector<int> numbers{1, 9, 3, 2, 8};
    vector<int> labels{7};
    int calls = 0;
    EXPECT_EQ(partition(numbers, labels, [&](int a, int b) { return calls++, b == a + 1; }), 2);
    EXPECT_EQ(labels, (vector<int>{0, 1, 0, 0, 1}));
    // The predicate holds for (1, 2) but not for (2, 1), so both orders of each pair are asked.
    EXPECT_EQ(calls, 5 * 4);
    EXPECT_EQ(partition(vector<Point>(), labels, equal_to<Point>()), 0);
    EXPECT_TRUE(labels.empty());
}

namespace application {

template <class List, class Predicate>
string partition(const List&, vector<int>&, Predicate) {
    return "its own";
}

TEST(Partition, LeavesApplicationsTheirOwn) {
    vector<int> labels;
    EXPECT_EQ(partition(vector<Point>(), labels, equal_to<Point>()), "its own");
}

}  // namespace application
