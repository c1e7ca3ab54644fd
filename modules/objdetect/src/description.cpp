/*
 * Reads a stored cascade into flat arrays and checks links, indices and rectangles on the way.
 * read takes the header values first, then the stages, whose trees readTree appends, and last the
 * features, after which each node's feature index can be checked. Trees are known by their sizes
 * alone, so the order of appending ties nodes, subsets and leaves to them. After false the arrays
 * hold only what was read so far.
 */
#include "objdetect/src/description.hpp"

#include <algorithm>

namespace kx {

namespace {

int nextInt(FileNodeIterator& it) { return int(*it++); }
Rect nextRect(FileNodeIterator& it) {
    // Each number has its own initialiser because the order in which function arguments are
    // evaluated is open; only the last is read inside the call.
    const int x = nextInt(it), y = nextInt(it), width = nextInt(it);
    return Rect(x, y, width, nextInt(it));
}

// Whether the tree ends wherever one goes: its nodes can be taken away one by one, each when nothing leads to it.
bool hasEnd(const CascadeDescription::Node* nodes, int count) {
    // ways counts the links that lead to each node. If nodes 1 and 2 of three point at each other,
    // neither count gets to 0 and only the root is taken away, 1 of 3. Targets must be below count
    // already, which readTree checks.
    std::vector<int> ways(count), free;
    const auto forTargets = [&](int i, auto f) {
        for (const int target : {nodes[i].left, nodes[i].right})
            if (target > 0) f(target);
    };
    for (int i = 0; i < count; i++) forTargets(i, [&](int target) { ways[target]++; });
    for (int i = 0; i < count; i++)
        if (ways[i] == 0) free.push_back(i);
    // free grows while it is walked, so the loop goes by index and asks for the size anew.
    for (size_t i = 0; i < free.size(); i++)
        forTargets(free[i], [&](int target) {
            if (--ways[target] == 0) free.push_back(target);
        });
    return static_cast<int>(free.size()) == count;
}

}  // namespace

bool openToRead(FileStorage& fs, const std::string& filename) {
    try {
        return fs.open(filename, FileStorage::READ);
    } catch (const Exception&) {
        return false;
    }
}

bool CascadeDescription::HaarFeature::read(const FileNode& node) {
    const FileNode list = node["rects"];
    // rects and weights have room for three, so this comes before anything is stored.
    if (list.size() > 3) return false;
    tilted = int(node["tilted"]) != 0;
    int i = 0;
    for (FileNodeIterator it = list.begin(); it.remaining(); ++it, i++) {
        FileNodeIterator numbers = (*it).begin();
        rects[i] = nextRect(numbers);
        weights[i] = float(*numbers);
    }
    return true;
}

bool CascadeDescription::read(const FileNode& root) {
    if (root.empty() || root["stageType"].string() != "BOOST") return false;
    const std::string feature = root["featureType"];
    KX_Require(feature != "HOG", Error::NotImplemented, "HOG cascade is not supported in 3.0");
    if (feature != "HAAR" && feature != "LBP") return false;
    featureType = feature == "HAAR" ? HAAR : LBP;
    const Size origWinSize(root["width"], root["height"]);
    KX_Assert(origWinSize.height > 0 && origWinSize.width > 0);
    window = origWinSize;

    const FileNode params = root["featureParams"], stageList = root["stages"], features = root["features"];
    if (params.empty() || stageList.empty() || features.empty()) return false;
    const int maxCatCount = params["maxCatCount"];
    const bool categorical = maxCatCount > 0;
    // One bit per category, rounded up to words of 32: 256 categories take 8 words, 33 take 2. In
    // int64 the + 31 cannot overflow.
    subsetWords = categorical ? static_cast<int>((int64(maxCatCount) + 31) / 32) : 0;
    for (FileNodeIterator it = stageList.begin(); it.remaining(); ++it) {
        const FileNode stage = *it, trees = stage["weakClassifiers"];
        if (trees.empty()) return false;
        // A sum that equals the stored threshold shall pass.
        const float threshold = float(stage["stageThreshold"]) - 1e-5f;
        stages.push_back({static_cast<int>(treeSizes.size()), static_cast<int>(trees.size()), threshold});
        for (FileNodeIterator tree = trees.begin(); tree.remaining(); ++tree)
            if (!readTree(*tree, categorical)) return false;
    }
    stumps = !treeSizes.empty() && std::all_of(treeSizes.begin(), treeSizes.end(), [](int n) { return n == 1; });
    if (!readFeatures(features)) return false;
    const int count = static_cast<int>(features.size());
    return std::all_of(nodes.begin(), nodes.end(),
                       [count](const Node& n) { return n.featureIndex >= 0 && n.featureIndex < count; });
}

bool CascadeDescription::readTree(const FileNode& tree, bool categorical) {
    const FileNode internalNodes = tree["internalNodes"], leafValues = tree["leafValues"];
    if (internalNodes.empty() || leafValues.empty()) return false;
    // With 8 subset words a node takes 11 numbers, with a threshold 4. A binary tree of n nodes
    // has n + 1 leaves, which the next check demands.
    const size_t stride = categorical ? 3 + size_t(subsetWords) : 4, count = internalNodes.size() / stride;
    if (count == 0 || internalNodes.size() % stride != 0 || leafValues.size() != count + 1) return false;
    const int n = static_cast<int>(count);

    FileNodeIterator it = internalNodes.begin();
    for (int i = 0; i < n; i++) {
        Node node{};
        node.left = nextInt(it);
        node.right = nextInt(it);
        node.featureIndex = nextInt(it);
        if (!categorical) node.threshold = float(*it++);
        for (int k = 0; k < subsetWords; k++) subsets.push_back(nextInt(it));
        // Links are relative to the tree: 1 to n - 1 are nodes, 0 to -n are the n + 1 leaves. A
        // single node may only have 0 and -1.
        for (const int target : {node.left, node.right})
            if (target >= n || target < -n) return false;
        nodes.push_back(node);
    }
    if (!hasEnd(nodes.data() + nodes.size() - n, n)) return false;
    treeSizes.push_back(n);
    for (it = leafValues.begin(); it.remaining(); ++it) leaves.push_back(float(*it));
    return true;
}

bool CascadeDescription::readFeatures(const FileNode& features) {
    // Within the window, counted in rows and columns that a rectangle needs on each side.
    const auto fits = [this](const Rect& r, int64 left, int64 right, int64 height) {
        return r.x >= left && r.y >= 0 && r.width >= 0 && r.height >= 0 && r.x + right <= window.width &&
               r.y + height <= window.height;
    };
    if (featureType == LBP) {
        for (FileNodeIterator it = features.begin(); it.remaining(); ++it) {
            FileNodeIterator numbers = (*it)["rect"].begin();
            const Rect r = nextRect(numbers);
            // The rectangle is one cell of a 3 x 3 grid: at x = 3 in a window of 24 a width of 7
            // fits, as 3 + 21 = 24, and 8 does not.
            if (!fits(r, 0, 3 * int64(r.width), 3 * int64(r.height))) return false;
            blocks.push_back(r);
        }
        return true;
    }
    const size_t n = features.size();
    KX_AssertIn("read", n > 0);
    for (FileNodeIterator it = features.begin(); it.remaining(); ++it) {
        HaarFeature feature;
        if (!feature.read(*it)) return false;
        for (const Rect& r : feature.rects) {
            // A tilted rectangle spreads height columns to the left of x and width columns to the
            // right, and needs width + height rows. int64 keeps the sum from overflowing.
            const int64 turned = int64(r.width) + r.height;
            if (!(feature.tilted ? fits(r, r.height, r.width, turned) : fits(r, 0, r.width, r.height))) return false;
        }
        haarFeatures.push_back(feature);
    }
    return true;
}

}  // namespace kx
