/*
 * Checks cascade classifiers against answers worked out by hand or straight from the pixels. The
 * cascades are plain data that is written to a storage and read back by the classifier, so reading
 * and scanning are tested as one path. One test compares the places found with a direct evaluation
 * of the windows; others look for drawn squares, spoil the numbers of a cascade one at a time,
 * provoke errors and convert the older layout. A cascade counts its numbers while it is written,
 * so it has to be written once before that count is of use.
 */
#include <cstdio>
#include <fstream>

#include "cascades.hpp"
#include "kestrix2/imgproc.hpp"

using namespace kx;
using namespace kx::test;

namespace {

// Every second place of the image, when the window is looked for in its own size only.
std::vector<Rect> plainScan(const TestCascade& cascade, const Mat& image) {
    // Hits are collected row by row from the top, and the test compares them in this order. The
    // last place where the window still fits is included: with 40 rows and a window of 8, y
    // reaches 32.
    std::vector<Rect> found;
    const Size w = cascade.window;
    for (int y = 0; y <= image.rows - w.height; y += 2)
        for (int x = 0; x <= image.cols - w.width; x += 2)
            if (cascade.passes(image, {x, y})) found.emplace_back(x, y, w.width, w.height);
    return found;
}

// One node with two leaves: a value below the threshold takes target 0, which is leaf 0 and gives
// 1; otherwise target -1 leads to leaf 1 and gives -1.
TestCascade::Tree haarStump(int feature, float threshold) { return {{0, -1}, {feature}, {threshold}, {}, {1, -1}}; }

TestCascade haarTrees() {
    TestCascade c;
    c.features = {{{{0, 0, 4, 8}, {4, 0, 4, 8}}, {-1, 1}},
                  {{{4, 0, 2, 3}, {4, 1, 1, 2}}, {-1, 3}, true},
                  {{{0, 0, 8, 3}, {0, 3, 8, 2}, {0, 5, 8, 3}}, {1, -2, 1}}};
    // The root leads to node 1 or node 2, node 1 ends in leaf 0 or 1, and node 2 in leaf 2 or 3.
    const TestCascade::Tree tree{{1, 2, 0, -1, -2, -3}, {0, 1, 2}, {0, 0.05f, -0.1f}, {}, {1, 0, 0.5f, -1}};
    // The first stage lets through the leaves 1 and 0.5. In the second, a tree that gives 1 passes
    // whatever the stump says (1 - 1 = 0), while 0.5 needs the stump's 1, since 0.5 - 1 is below
    // 0.
    c.stages = {{0.5f, {tree}}, {0, {tree, haarStump(1, 0.1f)}}};
    return c;
}

TestCascade patterns(bool deep) {
    TestCascade c;
    c.lbp = true;
    c.features = {{{{0, 0, 2, 2}}, {}}, {{{1, 2, 2, 1}}, {}}};
    // Eight words of 32 bits hold one bit for each of the 256 patterns. Words with the top bit set
    // are written as negative numbers, since braces refuse an unsigned literal that doesn't fit an
    // int.
    const std::vector<int> set{0x12345678, -1, 0x0F0F0F0F, -0x70707071, 0x33333333, -1, 0x55AA55AA, -0x12345679};
    std::vector<int> twice = set;
    // The second node gets the complement of the first node's set, so the same pattern would go
    // left at one node and right at the other.
    for (const int word : set) twice.push_back(~word);
    // The deep tree fails only through leaf 1, when the first node goes left and the second goes
    // right. The two stumps fail only together: one of each kind sums to 0, which is enough.
    if (deep)
        c.stages = {{0, {{{1, -2, 0, -1}, {0, 1}, {}, twice, {1, -1, 0}}}}};
    else
        c.stages = {{0, {{{0, -1}, {0}, {}, set, {1, -1}}, {{0, -1}, {1}, {}, set, {1, -1}}}}};
    return c;
}

}  // namespace

TEST(Cascade, passes_where_the_pixels_say_so) {
    // After a window that fails the first stage its neighbour is left out, so here all pass it.
    const Mat image = noise({41, 40}, KX_8U);
    for (TestCascade c : {haarTrees(), patterns(false), patterns(true)}) {
        TestCascade::Stage open = c.stages[0];
        // No sum of these leaves gets near -100, so the added stage changes nothing about which
        // windows pass in the end.
        open.threshold = -100;
        c.stages.insert(c.stages.begin(), open);
        std::vector<Rect> found;
        // With the window itself as the largest size just the first scale is left, and with 0
        // neighbours the hits stay ungrouped, so they can be compared one to one.
        c.classifier().detectMultiScale(image, found, 1.1, 0, 0, {}, c.window);
        const std::vector<Rect> expected = plainScan(c, image);
        EXPECT_EQ(found, expected);
        // There are 17 by 17 = 289 places. The two limits make sure that some pass and some fail,
        // as two empty or two full lists would prove little.
        EXPECT_GT(expected.size(), 10u);
        EXPECT_LT(expected.size(), 280u);
    }
}

TEST(Cascade, finds_squares_of_all_sizes) {
    Mat image(240, 320, KX_8UC3, Scalar(40, 30, 20));
    const std::vector<Rect> squareList{{30, 30, 20, 20}, {100, 40, 40, 40}, {200, 100, 90, 90}, {0, 150, 60, 60}};
    for (const Rect& r : squareList) rectangle(image, r, Scalar(200, 220, 210), FILLED);
    CascadeClassifier classifier = squares().classifier();

    std::vector<Rect> found;
    std::vector<int> counts, levels;
    std::vector<double> weights;
    classifier.detectMultiScale(image, found, counts);
    EXPECT_EQ(found.size(), counts.size());
    for (const Rect& square : squareList) {
        // A hit has to contain the whole square without being much larger; otherwise a window
        // around a big square could count for a small one inside it.
        const bool hit = std::any_of(found.begin(), found.end(), [&](const Rect& r) {
            return (r & square) == square && r.width < 2.6 * square.width;
        });
        EXPECT_EQ(hit, square.x > 0) << square;  // around the last there is no ground
    }
    const std::vector<Rect> all = found;
    // These are the default parameters written out, so the rectangles must be the same as before.
    // The cascade has three stages, hence level 3, and its last stage is a single stump whose
    // passing leaf is 1, hence weight 1.
    classifier.detectMultiScale(image, found, levels, weights, 1.1, 3, 0, {}, {}, true);
    EXPECT_EQ(found, all);
    EXPECT_EQ(levels, std::vector<int>(all.size(), 3));
    EXPECT_EQ(weights, std::vector<double>(all.size(), 1));
    // Without the final flag both lists come back empty, even though they were filled by the call
    // before.
    classifier.detectMultiScale(image, found, levels, weights);
    EXPECT_EQ(found, all);
    EXPECT_TRUE(levels.empty() && weights.empty());

    // Limits between two sizes: the closest one is looked for.
    classifier.detectMultiScale(image, found, 2, 0, 0, {50, 50}, {55, 55});
    ASSERT_FALSE(found.empty());
    // Doubling the window of 8 gives 16, 32, 64 and so on. None is within 50 to 55; 64 is 9 away
    // from that range and 32 is 18 away.
    for (const Rect& r : found) EXPECT_EQ(r.size(), Size(64, 64));
    // Nothing is larger than the image, smaller than the window, or both small and large.
    for (auto [least, most] : {std::pair(Size(241, 241), Size()), {Size(), Size(7, 7)}, {Size(50, 50), Size(40, 40)}}) {
        classifier.detectMultiScale(image, found, 2, 0, 0, least, most);
        EXPECT_TRUE(found.empty()) << least << most;
    }
}

TEST(Cascade, a_wrong_number_does_no_harm) {
    const Mat image = noise({30, 30}, KX_8U);
    int refused = 0;
    for (TestCascade c : {haarTrees(), patterns(true)}) {
        // Building the classifier here also sets c.numbers, which is 0 until the cascade has been
        // written; without this line the loop below would not run.
        ASSERT_FALSE(c.classifier().empty());
        for (int i = c.numbers - 1; i >= 0; i--)
            for (const int value : {-1, 2, 9, 100000, INT_MAX, INT_MIN}) {
                c.wrongIndex = i;
                c.wrongValue = value;
                CascadeClassifier classifier = c.classifier();
                std::vector<Rect> found;
                // A changed number may still make a valid cascade, such as another feature index.
                // Then the scan itself has to cope with it.
                if (classifier.empty())
                    refused++;
                else
                    classifier.detectMultiScale(image, found);
            }
    }
    // The cascades hold 50 and 31 numbers, so with six values each there are 486 attempts.
    EXPECT_GT(refused, 200);
}

TEST(Cascade, errors) {
    CascadeClassifier classifier("no such file");
    std::vector<Rect> found;
    EXPECT_TRUE(classifier.empty());
    EXPECT_ERROR(-215, "!empty()", classifier.getFeatureType());
    EXPECT_ERROR(-215, "!empty()", classifier.detectMultiScale(Mat(9, 9, KX_8U), found));

    classifier = squares().classifier();
    EXPECT_EQ(classifier.getOriginalWindowSize(), Size(8, 8));
    EXPECT_ERROR(-215, "scaleFactor > 1 && _image.depth() == KX_8U",
                 classifier.detectMultiScale(Mat(9, 9, KX_8U), found, 1));
    EXPECT_ERROR(-215, "scaleFactor > 1 && _image.depth() == KX_8U",
                 classifier.detectMultiScale(Mat(9, 9, KX_16U), found));
    // A leftover result shows that an image lower than the window clears the list instead of
    // leaving it as it was.
    found.emplace_back(0, 0, 1, 1);
    classifier.detectMultiScale(Mat(7, 9, KX_8U), found);
    EXPECT_TRUE(found.empty());

    TestCascade blind = squares();
    blind.features.clear();
    EXPECT_ERROR(-215, "n > 0", blind.classifier());
    // A failed read also drops the cascade that was loaded before.
    EXPECT_FALSE(classifier.read(FileNode()));
    EXPECT_TRUE(classifier.empty());
}

TEST(Cascade, older_layout) {
    const auto feature = [](FileStorage& fs, int rects) {
        fs << "feature"
           << "{"
           << "rects"
           << "[";
        for (int i = 0; i < rects; i++) fs << "[:" << i << 0 << 4 << 8 << (i ? 1. : -1.) << "]";
        fs << "]"
           << "tilted" << 0 << "}"
           << "threshold" << 0.25;
    };
    const auto write = [&](FileStorage& fs, int rects) {
        fs << "old"
           << "{"
           << "size"
           << "[:" << 8 << 10 << "]"
           << "stages"
           << "["
           << "{"
           << "stage_threshold" << 0.5;
        fs << "trees"
           << "["
           << "["
           << "{";
        feature(fs, 2);
        fs << "left_val" << 1. << "right_node" << 1 << "}"
           << "{";
        feature(fs, rects);
        fs << "left_val" << 0.5 << "right_val" << -1. << "}"
           << "]"
           << "]"
           << "}"
           << "]"
           << "}";
    };
    // Three rectangles in a feature are still accepted; the four written further down are not.
    const Copy old([&](FileStorage& fs) { write(fs, 3); });
    const Copy converted([&](FileStorage& fs) {
        EXPECT_TRUE(haar_cvt::convert(old.in.getFirstTopLevelNode(), fs));
        EXPECT_FALSE(haar_cvt::convert(FileNode(), fs));
    });
    const FileNode cascade = converted.in["cascade"];
    const FileNode tree = cascade["stages"][0]["weakClassifiers"][0];
    std::vector<double> nodes, leaves;
    for (const FileNode& n : tree["internalNodes"]) nodes.push_back(n.real());
    for (const FileNode& n : tree["leafValues"]) leaves.push_back(n.real());
    // Four numbers for each node: left target, right target, feature, threshold. The first node's
    // left value becomes leaf 0 and its right node stays 1; the second node ends in leaves 1 and
    // 2, written as -1 and -2.
    EXPECT_EQ(nodes, (std::vector<double>{0, 1, 0, 0.25, -1, -2, 1, 0.25}));
    EXPECT_EQ(leaves, (std::vector<double>{1, 0.5, -1}));
    CascadeClassifier classifier;
    EXPECT_TRUE(classifier.read(cascade));
    // The old pair 8, 10 comes back as height 8 and width 10.
    EXPECT_EQ(classifier.getOriginalWindowSize(), Size(10, 8));

    const Copy wrong([&](FileStorage& fs) { write(fs, 4); });
    const Copy nothing([&](FileStorage& fs) { EXPECT_FALSE(haar_cvt::convert(wrong.in.getFirstTopLevelNode(), fs)); });
    EXPECT_TRUE(nothing.in["cascade"].empty());

    // What can't be converted leaves the target alone.
    const std::string target = testing::TempDir() + "kx_cascade_target.yml", source = target + ".old.yml",
                      text = target + ".txt";
    // Each temporary stream is closed at the end of its statement, so the text is on disk before a
    // conversion starts.
    std::ofstream(target) << "keep";
    std::ofstream(source) << "%YAML:1.0\n---\n";
    std::ofstream(text) << "no storage";
    // In turn: a storage without a cascade, a file that is no storage, the target as its own
    // source, and a file that doesn't exist.
    for (const std::string& from : {source, text, target, target + ".missing.yml"}) {
        EXPECT_FALSE(classifier.load(from));
        EXPECT_FALSE(CascadeClassifier::convert(from, target));
        std::string kept;
        std::ifstream(target) >> kept;
        EXPECT_EQ(kept, "keep");
    }
    std::remove(target.c_str());
    std::remove(source.c_str());
    std::remove(text.c_str());
}
