/*
 * Runs kmeans on small sets whose best grouping is known and checks labels, centres and
 * compactness against each other. Seeded runs set the random generator first, as the starting
 * centres depend on it. Further tests start from given labels, write into views, and feed constant
 * data so large in number or value that careless sums would lose digits.
 */
#include <cfloat>

#include "kestrix2/core/linear_algebra.hpp"
#include "kestrix2/core/matrix_operations.hpp"
#include "kestrix2/core/rng.hpp"
#include "test.hpp"

using namespace kx;
using namespace kx::test;

namespace {

const TermCriteria rounds(TermCriteria::MAX_ITER + TermCriteria::EPS, 30, 1e-4);

// 90 samples around three corners.
Mat samples(int dims) {
    // Sample i belongs to group i % 3 and has 10 in the columns j where j % 3 is the same, else 0,
    // plus noise. With 5 columns group 0 lies around (10, 0, 0, 10, 0).
    Mat_<float> data(90, dims);
    RNG rng(5);
    for (int i = 0; i < data.rows; i++)
        for (int j = 0; j < dims; j++) data(i, j) = float((i % 3 == j % 3) * 10 + rng.gaussian(0.5));
    return data;
}

// Squared, as compactness is a sum of squared distances.
double distance(const Mat& a, const Mat& b) {
    double sum = 0;
    for (int j = 0; j < a.cols; j++) sum += std::pow(a.at<float>(0, j) - b.at<float>(0, j), 2);
    return sum;
}

}  // namespace

// However it starts, it finds the three groups; labels, centres and compactness belong together.
TEST(Kmeans, FindsTheGroups) {
    for (int dims : {1, 3, 5, 16})
        for (int flags : {KMEANS_RANDOM_SEEDING, KMEANS_PLUSPLUS_SEEDING}) {
            SCOPED_TRACE(testing::Message() << dims << " dimensions, flags " << flags);
            const Mat data = samples(dims);
            Mat labels, centers, again;
            setRNGSeed(1);
            const double compactness = kmeans(data, 3, labels, rounds, 8, flags, centers);
            ASSERT_EQ(labels.size(), Size(1, 90));
            double sum = 0;
            for (int i = 0; i < data.rows; i++) {
                const double own = distance(data.row(i), centers.row(labels.at<int>(i)));
                for (int k = 0; k < 3; k++) EXPECT_LE(own, distance(data.row(i), centers.row(k)) + 1e-4);
                sum += own;
                // The first three samples are one of each group. With a single column groups 1 and
                // 2 both lie around 0, so nothing can be said there.
                EXPECT_TRUE(dims < 3 || labels.at<int>(i) == labels.at<int>(i % 3));
            }
            EXPECT_NEAR(compactness, sum, 1e-4 * sum);
            setRNGSeed(1);
            EXPECT_EQ(kmeans(data, 3, again, rounds, 8, flags), compactness);
            EXPECT_TRUE(same(labels, again));
        }
}

TEST(Kmeans, LabelsAndShapesOfEveryKind) {
    const std::vector<Point2f> points = {{0, 0}, {0, 1}, {9, 9}, {9, 8}};
    // The first centres are (0, 0) for label 1 and (6, 6) for label 0, so the point (0, 1) changes
    // over. Each point then lies 0.5 from its centre, and 4 * 0.25 gives 1.
    std::vector<int> labels = {1, 0, 0, 0};
    std::vector<Point2f> centers;
    EXPECT_FLOAT_EQ(kmeans(points, 2, labels, rounds, 1, KMEANS_START_FROM_LABELS, centers), 1);
    EXPECT_EQ(labels, (std::vector<int>{1, 1, 0, 0}));
    EXPECT_EQ(centers[0], Point2f(9, 8.5f));
    // The labels are a column inside a wider table, whose sevens must survive.
    Mat table = Mat_<int>{{1, 7}, {0, 7}, {0, 7}, {0, 7}}, column = table.col(0);
    kmeans(points, 2, column, rounds, 1, KMEANS_START_FROM_LABELS);
    EXPECT_TRUE(same(table, Mat_<int>{{1, 7}, {1, 7}, {0, 7}, {0, 7}}));

    labels = {0, 0, 0, 0};  // the empty cluster gets a sample
    EXPECT_FLOAT_EQ(kmeans(points, 2, labels, rounds, 1, KMEANS_START_FROM_LABELS), 1);
    EXPECT_EQ(kmeans(points, 4, labels, rounds, 1), 0);
    // The mean is (4.5, 4.5), which gives 81 across and 65 down. Asking for 0 attempts still makes
    // one.
    EXPECT_FLOAT_EQ(kmeans(points, 1, labels, rounds, 0), 146);
    for (int flags : {KMEANS_RANDOM_SEEDING, KMEANS_START_FROM_LABELS, KMEANS_PLUSPLUS_SEEDING})
        EXPECT_EQ(kmeans(Mat(4, 0, KX_32F), 2, labels, rounds, 1, flags), 0);  // samples without columns
    setRNGSeed(3);
    const std::vector<float> strange = {1, 2, NAN, INFINITY, 3};
    EXPECT_EQ(kmeans(strange, 3, labels, TermCriteria(TermCriteria::EPS, 0, 1e200), 2), DBL_MAX);
}

TEST(Kmeans, ManyValues) {
    constexpr int n = 1 << 18;
    Mat labels, centers;
    // The value is exact as a float, but the sum of 3000 of them is about 1.5e10 and isn't, so the
    // mean must be formed with more digits to give 0.
    EXPECT_EQ(kmeans(Mat(3000, 1, KX_32F, Scalar(5e6 + 0.5)), 1, labels, rounds, 1), 0);
    for (int rows : {n, 2}) {  // samples or dimensions
        Mat data(rows, n / rows, KX_32F, Scalar(30001));
        EXPECT_EQ(kmeans(data, 1, labels, rounds, 1, KMEANS_PLUSPLUS_SEEDING, centers), 0);
        EXPECT_TRUE(same(centers.col(0), Mat_<float>{{30001}}));
        data.row(0) = Scalar(30001.3f);
        // Two samples 0.3 apart lie 0.15 from their mean, so each of the n / 2 dimensions adds
        // 0.045. One sample of n that is off by 0.3 adds about 0.09 in all.
        const double spread = rows == 2 ? n / 4 * 0.09 : 0.09;
        EXPECT_NEAR(kmeans(data, 1, labels, rounds, 1), spread, 0.01 * spread);
    }
}

TEST(Kmeans, Errors) {
    Mat labels = Mat_<int>{{0, 1, 2}};
    const Mat data(3, 2, KX_32F, Scalar(1));
    EXPECT_ERROR(-215, "data0.dims <= 2 && type == KX_32F && K > 0", kmeans(data, 0, labels, rounds, 1));
    EXPECT_ERROR(-215, "N >= K", kmeans(data, 4, labels, rounds, 1));
    EXPECT_ERROR(-215, "(unsigned)_labels.at<int>(i) < (unsigned)K",
                 kmeans(data, 2, labels, rounds, 1, KMEANS_START_FROM_LABELS));
    // The label 2 is refused for two clusters before anything is written.
    EXPECT_TRUE(same(labels, Mat_<int>{{0, 1, 2}}));
}
