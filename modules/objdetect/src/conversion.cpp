// Cascades in the older layout, where each node of a tree brings its own feature.
#include <cstdio>

#include "kestrix2/core/persistence.hpp"
#include "kestrix2/objdetect/cascade.hpp"
#include "objdetect/src/description.hpp"

namespace kx {

namespace {

struct Slot {
    int x, y, width, height;
    float weight;
};
struct Feature {
    bool tilted = false;
    Slot rects[3] = {};
};
struct Node {
    int left, right, featureIndex;
    float threshold;
};
struct Tree {
    std::vector<Node> nodes;
    std::vector<float> leaves;
};
struct Stage {
    double threshold;
    std::vector<Tree> trees;
};

class Conversion {
public:
    bool read(const FileNode& root) {
        const FileNode size = root["size"];
        if (size.empty()) return false;
        FileNodeIterator numbers = size.begin();
        height = int(*numbers++);
        width = int(*numbers);
        const FileNode stageList = root["stages"];
        for (FileNodeIterator it = stageList.begin(); it.remaining(); ++it) {
            stages.push_back({(*it)["stage_threshold"].real(), {}});
            const FileNode trees = (*it)["trees"];
            for (FileNodeIterator tree = trees.begin(); tree.remaining(); ++tree)
                if (!readTree(*tree)) return false;
            maxWeakCount = std::max(maxWeakCount, static_cast<int>(stages.back().trees.size()));
        }
        return true;
    }

    void write(FileStorage& fs) const {
        fs << "cascade"
           << "{:kestrix-cascade-classifier";
        fs << "stageType"
           << "BOOST"
           << "featureType"
           << "HAAR";
        fs << "height" << height << "width" << width;
        fs << "stageParams"
           << "{"
           << "maxWeakCount" << maxWeakCount << "}";
        fs << "featureParams"
           << "{"
           << "maxCatCount" << 0 << "}";
        fs << "stageNum" << static_cast<int>(stages.size());
        fs << "stages"
           << "[";
        for (const Stage& stage : stages) {
            fs << "{"
               << "maxWeakCount" << static_cast<int>(stage.trees.size());
            fs << "stageThreshold" << stage.threshold << "weakClassifiers"
               << "[";
            for (const Tree& tree : stage.trees) {
                fs << "{"
                   << "internalNodes"
                   << "[:";
                for (const Node& n : tree.nodes) fs << n.left << n.right << n.featureIndex << n.threshold;
                fs << "]"
                   << "leafValues"
                   << "[:";
                for (const float value : tree.leaves) fs << value;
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
            fs << "{"
               << "rects"
               << "[";
            for (const Slot& r : feature.rects)
                if (&r != &feature.rects[2] || std::abs(r.weight) >= FLT_EPSILON)
                    fs << "[:" << r.x << r.y << r.width << r.height << r.weight << "]";
            fs << "]";
            if (feature.tilted) fs << "tilted" << 1;
            fs << "}";
        }
        fs << "]"
           << "}";
    }

private:
    bool readTree(const FileNode& nodes) {
        Tree tree;
        for (FileNodeIterator it = nodes.begin(); it.remaining(); ++it) {
            const FileNode node = *it;
            if (!readFeature(node["feature"])) return false;
            const auto branch = [&](const char* value, const char* target) {
                const FileNode leaf = node[value];
                if (leaf.empty()) return int(node[target]);
                tree.leaves.push_back(float(leaf));
                return 1 - static_cast<int>(tree.leaves.size());
            };
            const int left = branch("left_val", "left_node"), right = branch("right_val", "right_node");
            tree.nodes.push_back({left, right, static_cast<int>(features.size()) - 1, float(node["threshold"])});
        }
        stages.back().trees.push_back(std::move(tree));
        return true;
    }

    bool readFeature(const FileNode& node) {
        const FileNode rects = node["rects"];
        if (rects.size() > 3) return false;
        Feature feature;
        feature.tilted = int(node["tilted"]) != 0;
        Slot* slot = feature.rects;
        for (FileNodeIterator it = rects.begin(); it.remaining(); ++it, slot++) {
            FileNodeIterator numbers = (*it).begin();
            for (int Slot::*field : {&Slot::x, &Slot::y, &Slot::width, &Slot::height}) slot->*field = int(*numbers++);
            slot->weight = float(*numbers);
        }
        features.push_back(feature);
        return true;
    }

    int height = 0, width = 0, maxWeakCount = 0;
    std::vector<Stage> stages;
    std::vector<Feature> features;
};

}  // namespace

bool haar_cvt::convert(const FileNode& oldRoot, FileStorage& newStorage) {
    Conversion conversion;
    if (!conversion.read(oldRoot)) return false;
    conversion.write(newStorage);
    return true;
}

// The new file is touched only when there is something to write.
bool CascadeClassifier::convert(const String& oldCascade, const String& newCascade) {
    if (oldCascade == newCascade) return false;
    FileStorage old, converted;
    Conversion conversion;
    if (!openToRead(old, oldCascade) || !conversion.read(old.getFirstTopLevelNode())) return false;
    if (!converted.open(newCascade, FileStorage::WRITE)) return false;
    conversion.write(converted);
    return true;
}

}  // namespace kx
