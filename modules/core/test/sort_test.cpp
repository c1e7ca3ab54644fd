/*
 * Sorts random matrices of seven depths along rows and columns, up and down, and judges the sorted
 * values and the places by each other instead of by a second algorithm. Both come from the same
 * source, and the test follows each place back to it. A second test covers a destination that is
 * also the source, zeros of either sign, and input that is empty or refused.
 */
#include <cmath>
#include <numeric>

#include "kestrix2/core/matrix_operations.hpp"
#include "test.hpp"

using namespace kx;
using namespace kx::test;

namespace {

// A value of any depth as a double, NaN above all numbers.
double at(const Mat& m, int y, int x) {
    Mat v;
    m(Rect(x, y, 1, 1)).convertTo(v, KX_64F);
    const double d = v.at<double>(0);
    // NaN and infinity become equal here, so the order between the two is not checked.
    return d != d ? INFINITY : d;
}

}  // namespace

// Whatever is sorted in whatever way, the places are a permutation under which the values have the order, and the
// sorted values are the ones found there.
TEST(Sort, EveryDepthAndDirection) {
    // Flag 1 sorts columns and 16 sorts downwards; 18 has a further bit, which the checks below do
    // not look at.
    for (int depth : {KX_8U, KX_8S, KX_16U, KX_16S, KX_32S, KX_32F, KX_64F})
        for (Size size : {Size(1, 1), Size(7, 3), Size(3, 300), Size(700, 2)})
            for (int flags : {0, 1, 16, 17, 18}) {
                SCOPED_TRACE(testing::Message() << "depth " << depth << ", size " << size.width << " x " << size.height
                                                << ", flags " << flags);
                const Mat src = inner(noise({size.height + 2, size.width + 2}, depth));
                Mat sorted, places, turned;
                sort(src, sorted, flags);
                sortIdx(src, places, flags);
                ASSERT_EQ(places.type(), KX_32S);
                const bool columns = flags & 1;
                const int lines = columns ? src.cols : src.rows, n = columns ? src.rows : src.cols;
                for (int line = 0; line < lines; line++) {
                    std::vector<bool> seen(n);
                    int previous = 0;
                    for (int i = 0; i < n; i++) {
                        const auto value = [&](const Mat& m, int k) {
                            return columns ? at(m, k, line) : at(m, line, k);
                        };
                        const int from = columns ? places.at<int>(i, line) : places.at<int>(line, i);
                        ASSERT_TRUE(0 <= from && from < n && !seen[from]);
                        seen[from] = true;
                        ASSERT_EQ(value(sorted, i), value(src, from));
                        if (i > 0) {
                            const double a = value(sorted, i - 1), b = value(sorted, i);
                            ASSERT_TRUE(flags & 16 ? a >= b : a <= b);
                            // Equal values keep their order going up and reverse it going down:
                            // two equal values at 0 and 1 give the places 1, 0 with flag 16.
                            // Infinite values are left out, since at() uses them for NaN as well.
                            const bool equal = a == b && std::isfinite(a);
                            ASSERT_TRUE(!equal || (previous < from) == !(flags & 16)) << "equal values changed places";
                        }
                        previous = from;
                    }
                }
                Mat same = src.clone();
                sort(same, same, flags);
                EXPECT_TRUE(test::same(same, sorted));
            }
}

TEST(Sort, OntoTheSourceAndErrors) {
    // held shares the memory of values. The places have the type and size of the source and would
    // fit into that memory, so held shows whether it was overwritten.
    Mat values = Mat_<int>{{3, 1, 2}}, held = values;
    sortIdx(values, values);
    EXPECT_TRUE(same(values, Mat_<int>{{1, 2, 0}}));
    EXPECT_TRUE(same(held, Mat_<int>{{3, 1, 2}}));
    std::vector<int> v{3, 1, 2};
    sortIdx(v, v, SORT_DESCEND);
    EXPECT_EQ(v, (std::vector<int>{0, 2, 1}));
    for (const int depth : {KX_32F, KX_64F}) {
        // Zeros of either sign compare equal, so none may move.
        Mat_<double>{{0, -0., 0, -0.}}.convertTo(values, depth);
        sortIdx(values, values);
        EXPECT_TRUE(same(values, Mat_<int>{{0, 1, 2, 3}}));
    }

    Mat dst;
    sort(Mat(0, 5, KX_32F), dst);
    EXPECT_TRUE(dst.empty());
    EXPECT_ERROR(-215, "src.dims <= 2 && src.channels() == 1", sort(Mat(2, 2, KX_8UC2), dst));
    EXPECT_ERROR(-215, "func != 0", sortIdx(Mat(2, 2, KX_16F), dst));
}
