/*
 * Trains LDA on samples whose classes are known and checks that projection keeps them apart, that
 * reconstruction undoes it as far as it can, and that scaling the data changes nothing it
 * shouldn't. Harder input follows: distant classes, features that depend on each other, and fewer
 * samples than a full scatter needs. An LDA object is computed before it projects, and a second
 * compute replaces the first result.
 */
#include "kestrix2/core/expr.hpp"
#include "kestrix2/core/linear_algebra.hpp"
#include "kestrix2/core/norm.hpp"
#include "kestrix2/core/rng.hpp"
#include "test.hpp"

using namespace kx;
using namespace kx::test;

namespace {

// Three classes that differ in the first two of four features, each spread a hundred times as far in the third.
Mat samples(std::vector<int>& labels) {
    Mat_<float> data(60, 4);
    RNG rng(3);
    labels.clear();
    for (int i = 0; i < data.rows; i++) {
        // Labels run 5, 4, 3, so they neither start at 0 nor ascend with the samples.
        labels.push_back(5 - i % 3);
        // The class centres in the first two features are (3, 0), (0, 3) and (0, 0).
        for (int j = 0; j < 4; j++) data(i, j) = float((i % 3 == j) * 3 * (j < 2) + rng.gaussian(j == 2 ? 10 : 0.1));
    }
    return data;
}

}  // namespace

TEST(Lda, SeparatesClasses) {
    std::vector<int> labels;
    const Mat data = samples(labels);
    LDA lda(data, labels);
    // Three classes give at most two directions, one per column, with a row for each of the four
    // features.
    EXPECT_EQ(lda.eigenvalues().size(), Size(2, 1));
    EXPECT_EQ(lda.eigenvectors().size(), Size(2, 4));
    EXPECT_GE(lda.eigenvalues().at<double>(0), lda.eigenvalues().at<double>(1));
    const Mat projected = lda.project(data);
    // Rows 0 to 2 hold one sample of each class and serve as references for the rest.
    for (int i = 3; i < data.rows; i++) {
        const auto distance = [&](int k) { return norm(projected.row(i), projected.row(k)); };
        EXPECT_LT(4 * distance(i % 3), distance((i + 1) % 3));
    }
    EXPECT_EQ(lda.reconstruct(projected).size(), data.size());
    // Multiplying by a power of two changes only the exponents, so the eigenvectors must be equal
    // and not just close.
    EXPECT_TRUE(same(LDA(Mat(data * 0x1p-40), labels).eigenvectors(), lda.eigenvectors()));

    Mat mixed = data.clone();
    mixed.col(0) *= 0x1p30;
    // The unit of a single feature doesn't matter to the ratio of scatters, so each eigenvalue
    // divided by its former self must be 1.
    EXPECT_LT(norm(LDA(mixed, labels).eigenvalues() / lda.eigenvalues(), Mat::ones(1, 2, KX_64F), NORM_INF), 1e-9);

    std::vector<Mat> list;
    // Each sample becomes a 2 x 2 matrix, to be flattened again by LDA.
    for (int i = 0; i < data.rows; i++) list.push_back(data.row(i).reshape(0, 2));
    LDA first(list, labels, 1);
    EXPECT_TRUE(same(first.eigenvectors(), lda.eigenvectors().col(0)));

    // What was asked for counts again for more classes.
    const std::vector<int> all = labels;
    // Labels 5 and 4 merge, which leaves two classes and thus one direction, whether 0 or 2 were
    // asked for.
    for (int& label : labels) label = std::min(label, 4);
    for (int asked : {0, 2}) {
        LDA again(data, labels, asked);
        EXPECT_EQ(again.eigenvalues().cols, 1);
        again.compute(data, all);
        EXPECT_TRUE(same(again.eigenvectors(), lda.eigenvectors()));
    }
}

// A point comes back from a space of all directions, else the nearest one of the space.
TEST(Lda, ReconstructsWhatItProjected) {
    const Mat_<double> data{{1, 0}, {2, 1}, {1, 9}, {3, 8}, {12, 5}, {10, 6}};
    const std::vector<int> labels{0, 0, 1, 1, 2, 2};
    LDA all(data, labels), first(data, labels, 1);
    // Two directions span both features, so nothing is lost.
    EXPECT_LT(norm(all.reconstruct(all.project(data)), data, NORM_INF), 1e-12);
    const Mat nearest = first.reconstruct(first.project(data));
    // What the projection dropped must stand at right angles to the direction kept; otherwise a
    // nearer point would exist.
    EXPECT_LT(norm((data - nearest) * first.eigenvectors(), NORM_INF), 1e-12);
    EXPECT_LT(norm(first.reconstruct(first.project(nearest)), nearest, NORM_INF), 1e-12);
}

// However far apart the classes are, their own scatter tells the direction.
TEST(Lda, FarClasses) {
    Mat_<double> data{{1, 0}, {-1, 0}, {0, 2}, {0, -2}};
    // The second class is the first one moved by 1e6 in both features. The scatter within the
    // classes sums to 4 and 16, and dividing equal differences of the means by these gives a
    // direction of ratio 4.
    vconcat(data, data + Scalar(1e6), data);
    const Mat direction = LDA(data, std::vector<int>{0, 0, 0, 0, 1, 1, 1, 1}).eigenvectors();
    EXPECT_NEAR(direction.at<double>(0) / direction.at<double>(1), 4, 1e-6);
}

// Features that tell nothing new, or all, leave the scatter without an inverse. The classes stay apart as they were.
TEST(Lda, FeaturesThatDependOrNeverChange) {
    std::vector<int> labels;
    const Mat data = samples(labels), other(data.rows, 1, KX_32F, Scalar(0.1));
    Mat label;
    Mat(labels).convertTo(label, KX_32F);
    const Mat cases[] = {other, data.col(0), data.col(0) + data.col(1), label};
    for (const Mat& extra : cases)
        for (int count : {6, data.rows}) {
            Mat all;
            hconcat(data, extra, all);
            // Six samples in three classes leave the scatter a rank of at most 3, too little for
            // five features even without the extra one.
            all = all.rowRange(0, count);
            LDA lda(all, Mat(labels).rowRange(0, count));
            const Mat projected = lda.project(all);
            for (int i = 3; i < count; i++) {
                const auto distance = [&](int k) { return norm(projected.row(i), projected.row(k)); };
                EXPECT_LT(4 * distance(i % 3), distance((i + 1) % 3)) << extra.row(0) << " " << count;
            }
        }
}

TEST(Lda, Subspaces) {
    const Mat_<double> W = {{1, 0}, {0, 1}, {0, 0}}, mean = {{1}, {2}, {3}};
    const Mat_<float> src = {{4, 4, 4}};
    // (4, 4, 4) less the mean is (3, 2, 1), of which W keeps the first two. Going back puts the
    // mean's own 3 in the last place.
    const Mat projected = LDA::subspaceProject(W, mean, src);
    EXPECT_TRUE(same(projected, Mat_<double>{{3, 2}}));
    EXPECT_TRUE(same(LDA::subspaceReconstruct(W, mean, projected), Mat_<double>{{4, 4, 3}}));
    EXPECT_ERROR(-5, "Wrong shapes for given matrices. Was size(src) = (1,3), size(W) = (3,2).",
                 LDA::subspaceReconstruct(W, mean, src));
    EXPECT_ERROR(-5, "Wrong mean shape for the given eigenvector matrix. Expected 3, but was 2.",
                 LDA::subspaceReconstruct(W, projected, projected));
}

TEST(Lda, Errors) {
    LDA lda;
    const Mat data = Mat::eye(4, 2, KX_32F);
    const std::vector<float> numbers(4);
    EXPECT_ERROR(-5, "InputArray Datatype 196608 is not supported.",
                 lda.compute(numbers, std::vector<int>{1, 2, 1, 2}));
    EXPECT_ERROR(-5, "At least two classes are needed to perform a LDA. Reason: Only one class was given!",
                 lda.compute(data, std::vector<int>{1, 1}));
    EXPECT_ERROR(-5, "The number of samples must equal the number of labels. Given 2 labels, 4 samples. ",
                 lda.compute(data, std::vector<int>{1, 2}));
    EXPECT_ERROR(-5, "Labels must be 32-bit integers.", lda.compute(data, std::vector<uchar>{1, 2, 1, 2}));
    const std::vector<Mat> mixed = {Mat(2, 2, KX_32F), Mat(2, 2, KX_32F), Mat(3, 1, KX_32F)};
    EXPECT_ERROR(-5, "Wrong number of elements in matrix #2! Expected 4 was 3.",
                 lda.compute(mixed, std::vector<int>()));
}
