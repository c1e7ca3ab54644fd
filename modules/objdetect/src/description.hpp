// A cascade as it is stored: stages of small decision trees, whose nodes each ask one feature of the window.
#pragma once

#include <vector>

#include "kestrix2/core/persistence.hpp"

namespace kx {

// Opens a file that may hold a cascade. False if it is missing or no storage.
bool openToRead(FileStorage& fs, const std::string& filename);

struct CascadeDescription {
    // False if anything is missing or wrong; nothing can lead out of the tables or the window then.
    bool read(const FileNode& root);

    enum FeatureType { HAAR, LBP };

    struct Stage {
        int firstTree, treeCount;
        float threshold;  // sums below it fail
    };
    struct Node {
        int featureIndex;
        float threshold;
        int left, right;  // a node of the tree, or from 0 downwards one of its leaves
    };
    struct HaarFeature {
        bool read(const FileNode& node);  // false if there are too many rectangles

        Rect rects[3];
        float weights[3] = {};
        bool tilted = false;
    };

    FeatureType featureType = HAAR;
    Size window;
    int subsetWords = 0;  // of a node's set of categories
    bool stumps = false;  // every tree has a single node
    std::vector<Stage> stages;
    std::vector<int> treeSizes;  // in nodes; a tree has a leaf more
    std::vector<Node> nodes;
    std::vector<float> leaves;
    std::vector<int> subsets;
    std::vector<HaarFeature> haarFeatures;
    std::vector<Rect> blocks;  // of binary patterns: the first of 3 x 3

private:
    bool readTree(const FileNode& tree, bool categorical);
    bool readFeatures(const FileNode& features);
};

}  // namespace kx
