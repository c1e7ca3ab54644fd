// Small cascades for tests, written into a storage as a file would hold them.
#pragma once

#include <cmath>

#include "core/test/storages.hpp"
#include "kestrix2/objdetect.hpp"

namespace kx::test {

// A cascade as plain data, used in two independent ways: write() and classifier() hand it to the
// real classifier, while passes() evaluates it slowly from single pixels. A wrong number only
// affects what is written, never what passes() computes.
struct TestCascade {
    // A target above 0 is the index of another node; 0 or less is a leaf with the sign removed, so
    // -2 means leaves[2]. The root can't be a target, which leaves 0 free for the first leaf.
    struct Tree {
        std::vector<int> targets, features;  // two targets for each node
        std::vector<float> thresholds;
        // Used only when lbp is set, and thresholds only when it is not; the other one may stay
        // empty.
        std::vector<int> sets;  // of categories, eight words for each node
        std::vector<float> leaves;
    };
    struct Stage {
        float threshold;
        std::vector<Tree> trees;
    };
    // For lbp only the first rectangle counts, as the upper left block of a grid of three by
    // three, and there are no weights. Otherwise each rectangle needs its weight.
    struct Feature {
        std::vector<Rect> rects;
        std::vector<float> weights;
        bool tilted = false;
    };

    bool lbp = false;
    Size window{8, 8};
    std::vector<Stage> stages;
    std::vector<Feature> features;

    // A wrong number takes the place of the one with this index.
    int wrongIndex = -1, wrongValue = 0, numbers = 0;

    // Counting starts anew with each call, so an index means the same number every time an
    // unchanged cascade is written. Thresholds, leaves, weights and the window size are not
    // counted.
    void write(FileStorage& fs) {
        numbers = 0;
        // The index is compared before it goes up, so the first number is 0 and a wrongIndex of -1
        // changes nothing.
        const auto number = [&](int value) { fs << (numbers++ == wrongIndex ? wrongValue : value); };
        fs << "cascade"
           << "{"
           << "stageType"
           << "BOOST"
           << "featureType" << (lbp ? "LBP" : "HAAR");
        fs << "height" << window.height << "width" << window.width;
        fs << "featureParams"
           << "{"
           << "maxCatCount";
        number(lbp ? 256 : 0);
        fs << "}"
           << "stages"
           << "[";
        for (const Stage& stage : stages) {
            fs << "{"
               << "stageThreshold" << stage.threshold << "weakClassifiers"
               << "[";
            for (const Tree& tree : stage.trees) {
                fs << "{"
                   << "internalNodes"
                   << "[:";
                for (size_t i = 0; i < tree.features.size(); i++) {
                    number(tree.targets[2 * i]);
                    number(tree.targets[2 * i + 1]);
                    number(tree.features[i]);
                    if (lbp)
                        for (int k = 0; k < 8; k++) number(tree.sets[8 * i + k]);
                    else
                        fs << tree.thresholds[i];
                }
                fs << "]"
                   << "leafValues"
                   << "[:";
                for (const float leaf : tree.leaves) fs << leaf;
                fs << "]"
                   << "}";
            }
            fs << "]"
               << "}";
        }
        fs << "]"
           << "features"
           << "[";
        for (const Feature& feature : features) {
            fs << "{" << (lbp ? "rect" : "rects") << "[";
            for (size_t i = 0; i < feature.rects.size(); i++) {
                const Rect& r = feature.rects[i];
                // An lbp feature holds its four numbers directly, while the others hold a list of
                // rectangles, each with its weight as fifth entry.
                if (!lbp) fs << "[:";
                for (const int value : {r.x, r.y, r.width, r.height}) number(value);
                if (!lbp) fs << feature.weights[i] << "]";
            }
            fs << "]";
            if (feature.tilted) fs << "tilted" << 1;
            fs << "}";
        }
        fs << "]"
           << "}";
    }

    // Not const, because writing updates the count. The result of read() is not checked here: a
    // refused cascade shows as an empty classifier.
    CascadeClassifier classifier() {
        const Copy copy([this](FileStorage& fs) { write(fs); });
        CascadeClassifier result;
        result.read(copy.in.getFirstTopLevelNode());
        return result;
    }

    // Whether a window of the image passes, from its pixels.
    bool passes(const Mat& image, Point at) const {
        double sum = 0, squares = 0;
        // The brightness statistics leave out a border of one pixel: 6 by 6 = 36 pixels for a
        // window of 8.
        const int area = (window.width - 2) * (window.height - 2);
        for (int y = 1; y < window.height - 1; y++)
            for (int x = 1; x < window.width - 1; x++) {
                const double v = image.at<uchar>(at.y + y, at.x + x);
                sum += v;
                squares += v * v;
            }
        const double deviation = std::sqrt(area * squares - sum * sum);  // times the area
        // With an area of 36 the limit is 360, a standard deviation of 10 gray levels. Flatter
        // windows fail at once, which also keeps the division below away from zero.
        if (!lbp && !(deviation > 10 * area)) return false;

        const auto sumOf = [&](const Rect& r, bool tilted) {
            int result = 0;
            for (int y = 0; y < window.height; y++)
                for (int x = 0; x < window.width; x++) {
                    // Along the two diagonals from the upper corner; each unit of length spans two of them.
                    const int right = (x - r.x) + (y - r.y) + 1, left = (y - r.y) - (x - r.x) - 1;
                    // For a tilted {4, 0, 2, 3}, pixel (3, 0) has right 0 and left 0 and is in,
                    // while (4, 0) has left -1 and is out.
                    const bool in = tilted ? right >= 0 && right < 2 * r.width && left >= 0 && left < 2 * r.height
                                           : r.contains({x, y});
                    if (in) result += image.at<uchar>(at.y + y, at.x + x);
                }
            return result;
        };
        const auto left = [&](const Tree& tree, int node) {
            const Feature& f = features[tree.features[node]];
            if (!lbp) {
                double value = 0;
                for (size_t i = 0; i < f.rects.size(); i++) value += f.weights[i] * sumOf(f.rects[i], f.tilted);
                // Dividing by the deviation makes the value independent of contrast: doubling all
                // differences in brightness doubles both.
                return value / deviation < tree.thresholds[node];
            }
            const auto block = [&](int row, int col) {
                const Rect& r = f.rects[0];
                return sumOf({r.x + col * r.width, r.y + row * r.height, r.width, r.height}, false);
            };
            const int places[] = {0, 1, 2, 5, 8, 7, 6, 3};  // clockwise
            int pattern = 0;
            // The upper left block ends up as the highest bit and the one left of the middle as
            // the lowest. Equal sums count as set, so an even area gives 255, which is bit 31 of
            // word 7.
            for (const int i : places) pattern = 2 * pattern + (block(i / 3, i % 3) >= block(1, 1));
            return (tree.sets[8 * node + pattern / 32] >> (pattern % 32) & 1) != 0;
        };
        for (const Stage& stage : stages) {
            double total = 0;
            for (const Tree& tree : stage.trees) {
                int node = 0;
                // The root is always evaluated, and the walk ends at the first target that is not
                // above 0.
                do node = tree.targets[2 * node + (left(tree, node) ? 0 : 1)];
                while (node > 0);
                total += tree.leaves[-node];
            }
            // A sum equal to the threshold passes, and the small margin keeps rounding from
            // rejecting it.
            if (total < stage.threshold - 1e-5) return false;
        }
        return true;
    }
};

// Bright squares on dark ground: brighter in the middle than above, below and at the sides.
inline TestCascade squares() {
    TestCascade c;
    const Rect middle(2, 2, 4, 4);
    // Each bar has 16 pixels, as many as the middle, so the weights cancel out on even ground.
    c.features = {{{{0, 0, 8, 2}, middle}, {-1, 1}},
                  {{{0, 6, 8, 2}, middle}, {-1, 1}},
                  {{{0, 0, 2, 8}, middle}, {-1, 1}},
                  {{{6, 0, 2, 8}, middle}, {-1, 1}}};
    // Leaf 1 needs a value of at least 0.3. A square that exactly fills the middle, brighter by d,
    // gives 16d / sqrt(36 * 16 - 16 * 16)d, about 0.89.
    const auto stump = [](int feature) { return TestCascade::Tree{{0, -1}, {feature}, {0.3f}, {}, {0, 1}}; };
    // The thresholds equal the number of stumps, so every side has to be darker than the middle.
    c.stages = {{1, {stump(0)}}, {2, {stump(1), stump(2)}}, {1, {stump(3)}}};
    return c;
}

}  // namespace kx::test
