// Coins found by a cascade. Real ones are trained and ask thousands of questions; this one asks whether the middle of a
// place is brighter than what is above, below and at its sides.
#include <iostream>

#include "kestrix2/core/storage_text.hpp"
#include "kestrix2/imgproc.hpp"
#include "kestrix2/objdetect.hpp"
#include "picture.hpp"

using namespace kx;

namespace {

// The description of a cascade, which usually comes from a file, piece by piece.
class Description {
public:
    // Adds an empty node under the parent, lets the callback add the children, then finalizes it.
    // Nested calls therefore finalize the innermost collection first, and all children of a node
    // must be added inside its own callback.
    template <class F>
    void collection(FileNode& parent, const char* key, int type, F fill) {
        FileNode node = fs.p->addNode(parent, key, type, nullptr, 0);
        fill(node);
        fs.p->finalizeCollection(node);
    }
    void text(FileNode& parent, const char* key, const char* value) {
        fs.p->addNode(parent, key, FileNode::STRING, value, -1);
    }
    void number(FileNode& parent, const char* key, double value) {
        fs.p->addNode(parent, key, FileNode::REAL, &value, 0);
    }
    void numbers(FileNode& parent, const char* key, const std::vector<double>& values) {
        collection(parent, key, FileNode::SEQ, [&](FileNode& list) {
            // Elements of a list have no names, so the key is empty.
            for (const double value : values) number(list, "", value);
        });
    }

    // Builds the whole description as nodes in the storage, then has the classifier read it from
    // there. finishNodes comes after the outermost collection is closed and before anything is
    // read.
    CascadeClassifier brightSpots() {
        FileNode root(&fs, 0);
        collection(root, "", FileNode::MAP, [&](FileNode& document) {
            collection(document, "cascade", FileNode::MAP, [&](FileNode& cascade) { describe(cascade); });
        });
        fs.p->finishNodes();
        CascadeClassifier classifier;
        classifier.read(fs.getFirstTopLevelNode());
        return classifier;
    }

private:
    void describe(FileNode& cascade) {
        text(cascade, "stageType", "BOOST");
        text(cascade, "featureType", "HAAR");
        number(cascade, "width", 16);
        number(cascade, "height", 16);
        collection(cascade, "featureParams", FileNode::MAP, [&](FileNode& p) { number(p, "maxCatCount", 0); });
        collection(cascade, "stages", FileNode::SEQ, [&](FileNode& stages) {
            // The side is also the index of a feature, so every number used here needs its
            // rectangle in the list below.
            for (int side = 0; side < 4; side++) addStage(stages, side);
        });
        collection(cascade, "features", FileNode::SEQ, [&](FileNode& features) {
            // Above, below, left and right of the middle, in a window of 16 by 16.
            for (const Rect& r : {Rect(0, 0, 16, 2), Rect(0, 14, 16, 2), Rect(0, 0, 2, 16), Rect(14, 0, 2, 16)})
                addFeature(features, r);
        });
    }
    // One question: 0 if the feature is below the threshold, else 1, which is what the stage asks for.
    void addStage(FileNode& stages, int feature) {
        collection(stages, "", FileNode::MAP, [&](FileNode& stage) {
            number(stage, "stageThreshold", 1);
            collection(stage, "weakClassifiers", FileNode::SEQ, [&](FileNode& trees) {
                collection(trees, "", FileNode::MAP, [&](FileNode& tree) {
                    // Children of zero or less name leaves, negated: below 0.27 it is leaf 0 with
                    // the value 0, otherwise leaf 1 with the value 1. Only 1 reaches the stage
                    // threshold, so a place that fails on one side is dropped.
                    numbers(tree, "internalNodes", {0, -1, double(feature), 0.27});
                    numbers(tree, "leafValues", {0, 1});
                });
            });
        });
    }
    // The sum of the middle, less that of a rectangle at the side.
    void addFeature(FileNode& features, const Rect& r) {
        collection(features, "", FileNode::MAP, [&](FileNode& feature) {
            collection(feature, "rects", FileNode::SEQ, [&](FileNode& rects) {
                // Each side has 32 pixels and the middle 64, so the weights -2 and 1 cancel on an
                // even surface: at brightness 100, 64 * 100 - 2 * 32 * 100 = 0.
                numbers(rects, "", {double(r.x), double(r.y), double(r.width), double(r.height), -2});
                numbers(rects, "", {4, 4, 8, 8, 1});
            });
        });
    }

    FileStorage fs{"{}", FileStorage::READ | FileStorage::MEMORY};
};

}  // namespace

int main(int argc, char** argv) {
    const std::string folder = argc > 1 ? argv[1] : ".";

    Mat table(300, 480, KX_8UC3, Scalar(50, 75, 100)), noise(table.size(), table.type());
    for (int x = 20; x < 480; x += 60) line(table, {x, 0}, {x + 8, 299}, Scalar(45, 65, 85), 3);
    const struct {
        Point center;
        int radius;
    } coins[] = {{{70, 70}, 22},  {{170, 60}, 34},  {{290, 90}, 50}, {{110, 200}, 58},
                 {{400, 70}, 28}, {{390, 210}, 44}, {{250, 230}, 26}};
    for (const auto& coin : coins) {
        circle(table, coin.center, coin.radius, Scalar(120, 190, 215), FILLED, LINE_ANTIALIASED);
        circle(table, coin.center, coin.radius * 4 / 5, Scalar(90, 150, 180), 2, LINE_ANTIALIASED);
    }
    // The fixed seed gives the same noise on each run. The upper bound is excluded, so at most 24
    // is added and the brightest channel, 215, stays below 255.
    RNG(1).fill(noise, RNG::UNIFORM, 0, 25);
    table += noise;

    std::vector<Rect> found;
    // The window grows by a tenth from step to step to find coins of different sizes. Overlapping
    // hits are grouped into one, and groups with too few are dropped.
    Description().brightSpots().detectMultiScale(table, found, 1.1, 4);
    // The frames go into the picture that was searched, so they must wait until the search is
    // over.
    for (const Rect& r : found) rectangle(table, r, Scalar(90, 230, 90), 2);
    savePicture(folder + "/coins.png", table);
    std::cout << found.size() << " coins\n";
}
