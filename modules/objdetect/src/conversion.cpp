// Cascades in the older layout, where each node of a tree brings its own feature.
#include <cfloat>

#include "kestrix2/core/persistence.hpp"
#include "kestrix2/objdetect/cascade.hpp"
#include "objdetect/src/description.hpp"

namespace kx {

namespace {

// Children are stored as the newer layout has them: a positive number is a node of this tree,
// while 0, -1, -2 and so on stand for leaves 0, 1, 2.
struct Tree {
    std::vector<CascadeDescription::Node> nodes;
    std::vector<float> leaves;
};
struct Stage {
    double threshold;
    std::vector<Tree> trees;
};

// Collects the whole old cascade in read before write puts out anything, so a defect found late
// leaves no half-written result. read appends to the members, so an object serves for one cascade
// and is dropped after a failure.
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
            // The stage is added before its trees, because readTree appends to stages.back().
            stages.push_back({(*it)["stage_threshold"].real(), {}});
            const FileNode trees = (*it)["trees"];
            for (FileNodeIterator tree = trees.begin(); tree.remaining(); ++tree)
                if (!readTree(*tree)) return false;
            maxWeakCount = std::max(maxWeakCount, static_cast<int>(stages.back().trees.size()));
        }
        return true;
    }

    void write(FileStorage& fs) const {
        const auto put = [&fs](const char* name, const auto& value) { fs << name << value; };
        put("cascade", "{:kestrix-cascade-classifier");
        put("stageType", "BOOST");
        put("featureType", "HAAR");
        put("height", height);
        put("width", width);
        put("stageParams", "{");
        put("maxWeakCount", maxWeakCount);
        fs << "}";
        put("featureParams", "{");
        // With no categories CascadeDescription::read expects four numbers per node, the last one
        // a threshold, which is the order in which the nodes are written below.
        put("maxCatCount", 0);
        fs << "}";
        put("stageNum", static_cast<int>(stages.size()));
        put("stages", "[");
        for (const Stage& stage : stages) {
            fs << "{";
            put("maxWeakCount", static_cast<int>(stage.trees.size()));
            put("stageThreshold", stage.threshold);
            put("weakClassifiers", "[");
            for (const Tree& tree : stage.trees) {
                fs << "{";
                put("internalNodes", "[:");
                for (const auto& n : tree.nodes) fs << n.left << n.right << n.featureIndex << n.threshold;
                fs << "]";
                put("leafValues", "[:");
                for (const float value : tree.leaves) fs << value;
                fs << "]";
                fs << "}";
            }
            fs << "]";
            fs << "}";
        }
        fs << "]";
        put("features", "[");
        for (const CascadeDescription::HaarFeature& feature : features) {
            fs << "{";
            put("rects", "[");
            for (int i = 0; i < 3; i++) {
                const Rect& r = feature.rects[i];
                // The first two rectangles are written even with a weight of 0; an unused third
                // one is left out.
                if (i < 2 || std::abs(feature.weights[i]) >= FLT_EPSILON)
                    fs << "[:" << r.x << r.y << r.width << r.height << feature.weights[i] << "]";
            }
            fs << "]";
            if (feature.tilted) put("tilted", 1);
            fs << "}";
        }
        fs << "]";
        fs << "}";
    }

private:
    bool readTree(const FileNode& nodes) {
        Tree tree;
        for (FileNodeIterator it = nodes.begin(); it.remaining(); ++it) {
            const FileNode node = *it;
            // Each node brings its own feature, so the newest entry is the node's and its index is
            // size() - 1; equal features are not merged.
            if (!features.emplace_back().read(node["feature"])) return false;
            // Turns a child into one number. The first leaf makes the size 1 and returns 0, the
            // second returns -1. A child that is a node keeps its index; index 0, the root, would
            // read as leaf 0.
            const auto branch = [&](const char* value, const char* target) {
                const FileNode leaf = node[value];
                if (leaf.empty()) return int(node[target]);
                tree.leaves.push_back(float(leaf));
                return 1 - static_cast<int>(tree.leaves.size());
            };
            // left is initialised before right, so its leaf comes first: a root with two leaves
            // gets 0 and -1.
            const int left = branch("left_val", "left_node"), right = branch("right_val", "right_node");
            tree.nodes.push_back({static_cast<int>(features.size()) - 1, float(node["threshold"]), left, right});
        }
        stages.back().trees.push_back(std::move(tree));
        return true;
    }

    int height = 0, width = 0, maxWeakCount = 0;
    std::vector<Stage> stages;
    std::vector<CascadeDescription::HaarFeature> features;
};

}  // namespace

// Writes into a storage that the caller has opened; after false nothing has been written to it.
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
    // The cascade is taken from the first top-level node, whatever its name.
    if (!openToRead(old, oldCascade) || !conversion.read(old.getFirstTopLevelNode())) return false;
    if (!converted.open(newCascade, FileStorage::WRITE)) return false;
    conversion.write(converted);
    return true;
}

}  // namespace kx
