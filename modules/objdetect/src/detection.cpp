// The window of a cascade is moved over ever smaller copies of the image.
#include <climits>

#include "kestrix2/core/error.hpp"
#include "kestrix2/core/saturate.hpp"
#include "kestrix2/imgproc/color.hpp"
#include "kestrix2/imgproc/geometry.hpp"
#include "kestrix2/imgproc/measurement.hpp"
#include "kestrix2/objdetect/cascade.hpp"
#include "kestrix2/objdetect/grouping.hpp"
#include "objdetect/src/description.hpp"

namespace kx {

namespace {

// ---- Features at one place of the image, as sums of rectangles ----

// Where the corners of a rectangle lie in a table of sums, from the origin of the window.
struct Corners {
    Corners() = default;
    Corners(const Rect& r, int step, bool tilted, int start) {
        const auto at = [&](int x, int y) { return start + y * step + x; };
        const int x = r.x, y = r.y, w = r.width, h = r.height;
        offsets[0] = at(x, y);
        offsets[1] = tilted ? at(x - h, y + h) : at(x + w, y);
        offsets[2] = tilted ? at(x + w, y + w) : at(x, y + h);
        offsets[3] = tilted ? at(x + w - h, y + w + h) : at(x + w, y + h);
    }
    unsigned sum(const unsigned* origin) const {  // modulo 2^32, as the tables are
        return origin[offsets[0]] - origin[offsets[1]] - origin[offsets[2]] + origin[offsets[3]];
    }

    int offsets[4] = {};
};

// The tables of sums, one above the other, with room for the largest copy of the image. They share a step, so that the
// corners are found once.
class Tables {
public:
    Tables(Size largest, int count) : bandRows(largest.height) {
        KX_Assert(int64(largest.height) * largest.width * count <= INT_MAX);
        sums.create(bandRows * count, largest.width, KX_32S);
    }
    Mat band(int i, Size size) const { return sums(Rect(0, i * bandRows, size.width, size.height)); }
    int start(int i) const { return i * bandRows * sums.cols; }
    int step() const { return sums.cols; }
    const unsigned* at(int x, int y) const { return sums.ptr<unsigned>(y) + x; }

private:
    int bandRows;
    Mat sums;
};

class HaarWindow {
public:
    HaarWindow(const CascadeDescription& cascade, Size largest)
        : nodes(cascade.nodes.data()),
          tilted(std::any_of(cascade.haarFeatures.begin(), cascade.haarFeatures.end(),
                             [](const CascadeDescription::HaarFeature& f) { return f.tilted; })),
          tables(largest, tilted ? 3 : 2),
          inner(1, 1, cascade.window.width - 2, cascade.window.height - 2),
          innerSum(inner, tables.step(), false, 0),
          innerSquares(inner, tables.step(), false, tables.start(1)) {
        for (const CascadeDescription::HaarFeature& f : cascade.haarFeatures) {
            Feature feature;
            for (int i = 0; i < 3; i++) {
                feature.rects[i] = Corners(f.rects[i], tables.step(), f.tilted, f.tilted ? tables.start(2) : 0);
                feature.weights[i] = f.weights[i];
            }
            features.push_back(feature);
        }
    }

    void setImage(const Mat& image) {
        const Size size(image.cols + 1, image.rows + 1);
        Mat sum = tables.band(0, size), squares = tables.band(1, size);
        if (tilted) {
            Mat triangles = tables.band(2, size);
            integral(image, sum, squares, triangles, KX_32S, KX_32S);
        } else {
            integral(image, sum, squares, KX_32S, KX_32S);
        }
    }

    // False where there is too little contrast: a standard deviation of 10 or less.
    bool moveTo(int x, int y) {
        origin = tables.at(x, y);
        const double area = inner.area(), sum = static_cast<int>(innerSum.sum(origin));
        const double squared = area * innerSquares.sum(origin) - sum * sum;
        if (!(squared > 0)) return false;
        scale = static_cast<float>(1 / std::sqrt(squared));
        return area * scale < 0.1;
    }

    bool goesLeft(size_t node) const {
        const Feature& f = features[nodes[node].featureIndex];
        const auto part = [&](int i) { return f.weights[i] * static_cast<int>(f.rects[i].sum(origin)); };
        float value = part(0) + part(1);
        if (f.weights[2] != 0) value += part(2);
        return value * scale < nodes[node].threshold;
    }

private:
    struct Feature {
        Corners rects[3];
        float weights[3];
    };

    const CascadeDescription::Node* nodes;
    bool tilted;
    Tables tables;
    Rect inner;
    Corners innerSum, innerSquares;
    std::vector<Feature> features;
    const unsigned* origin = nullptr;
    float scale = 1;
};

// A bit for each of the eight blocks around one that is at least as bright.
class LbpWindow {
public:
    LbpWindow(const CascadeDescription& cascade_, Size largest) : cascade(cascade_), tables(largest, 1) {
        for (const Rect& r : cascade.blocks) {
            Grid grid;
            for (int i = 0; i < 16; i++)
                grid.offsets[i] = (r.y + i / 4 * r.height) * tables.step() + r.x + i % 4 * r.width;
            grids.push_back(grid);
        }
    }
    void setImage(const Mat& image) {
        Mat sum = tables.band(0, Size(image.cols + 1, image.rows + 1));
        integral(image, sum, KX_32S);
    }
    bool moveTo(int x, int y) {
        origin = tables.at(x, y);
        return true;
    }
    bool goesLeft(size_t node) const {
        const int pattern = patternOf(grids[cascade.nodes[node].featureIndex]), word = pattern >> 5;
        return word < cascade.subsetWords &&
               (unsigned(cascade.subsets[node * cascade.subsetWords + word]) >> (pattern & 31) & 1);
    }

private:
    struct Grid {
        int offsets[16];
    };

    int patternOf(const Grid& grid) const {
        const int* const o = grid.offsets;
        const auto block = [&](int row, int col) {
            const int i = 4 * row + col;
            return static_cast<int>(origin[o[i]] - origin[o[i + 1]] - origin[o[i + 4]] + origin[o[i + 5]]);
        };
        const int middle = block(1, 1);
        int pattern = 0;
        for (const Point p : {Point(0, 0), Point(1, 0), Point(2, 0), Point(2, 1), Point(2, 2), Point(1, 2), Point(0, 2),
                              Point(0, 1)})  // clockwise
            pattern = pattern << 1 | (block(p.y, p.x) >= middle);
        return pattern;
    }

    const CascadeDescription& cascade;
    Tables tables;
    std::vector<Grid> grids;
    const unsigned* origin = nullptr;
};

// ---- The scan ----

struct Hits {
    std::vector<Rect>& objects;
    std::vector<double> sums;  // of the last stage
};

// How many stages the window passes, and the last sum.
template <class Window>
size_t passedStages(const CascadeDescription& cascade, const Window& window, double& sum) {
    size_t tree = 0, node = 0;
    const float* leaves = cascade.leaves.data();
    for (size_t i = 0; i < cascade.stages.size(); i++) {
        const CascadeDescription::Stage& stage = cascade.stages[i];
        sum = 0;
        if (cascade.stumps) {
            for (int k = 0; k < stage.treeCount; k++, node++, leaves += 2) sum += leaves[window.goesLeft(node) ? 0 : 1];
        } else {
            for (int k = 0; k < stage.treeCount; k++, tree++) {
                int target = 0;
                do {
                    const CascadeDescription::Node& n = cascade.nodes[node + target];
                    target = window.goesLeft(node + target) ? n.left : n.right;
                } while (target > 0);
                sum += leaves[-target];
                node += cascade.treeSizes[tree];
                leaves += cascade.treeSizes[tree] + 1;
            }
        }
        if (sum < stage.threshold) return i;
    }
    return cascade.stages.size();
}

Size scaled(Size size, float scale) { return {kxRound(size.width * scale), kxRound(size.height * scale)}; }

template <class Window>
void scan(const CascadeDescription& cascade, const Mat& image, const std::vector<float>& scales, Hits& hits) {
    const auto sizeAt = [&](float s) { return Size(kxRound(image.cols / s), kxRound(image.rows / s)); };
    const auto positions = [&](Size size, int length, int Size::*side) {
        return std::max(size.*side + 1 - length, 0);
    };
    const Size window = cascade.window, largest = sizeAt(scales[0]);
    // As many stripes as 32 columns fit side by side at first. Each has whole steps: the last odd row may stay out.
    const int stripes = (positions(largest, window.width, &Size::width) + 31) / 32;
    if (stripes == 0) return;

    Window view(cascade, Size(largest.width + 1, largest.height + 1));
    Mat smaller;
    for (const float s : scales) {
        const Size size = sizeAt(s), found = scaled(window, s);
        resize(image, smaller, size, 1 / s, 1 / s, INTER_LINEAR_FIXED_POINT);
        view.setImage(smaller);

        const int step = s < 2 ? 2 : 1, width = positions(size, window.width, &Size::width),
                  height = positions(size, window.height, &Size::height);
        const int64 stripeRows = step * std::max(1, (height / step + stripes - 1) / stripes);
        const int end = static_cast<int>(std::min<int64>(stripes * stripeRows, height));
        for (int y = 0; y < end; y += step)
            for (int x = 0; x < width; x += step) {
                if (!view.moveTo(x, y)) continue;
                double sum = 0;
                const size_t passed = passedStages(cascade, view, sum);
                if (passed == cascade.stages.size()) {
                    hits.objects.emplace_back(kxRound(x * s), kxRound(y * s), found.width, found.height);
                    hits.sums.push_back(sum);
                } else if (passed == 0) {
                    x += step;  // nor will its neighbour
                }
            }
    }
}

// The sizes to look for, relative to the window. If none is within the limits, the one that is closest to the lower.
std::vector<float> chooseScales(Size window, Size image, double factor, Size minSize, Size maxSize) {
    std::vector<float> all, chosen;
    for (double f = 1; std::rint(window.width * f) <= image.width && std::rint(window.height * f) <= image.height;
         f *= factor) {
        if (!all.empty() && static_cast<float>(f) == all.back()) break;
        all.push_back(static_cast<float>(f));
    }
    for (const float s : all) {
        const Size size = scaled(window, s);
        if (size.width > maxSize.width || size.height > maxSize.height) break;
        if (size.width >= minSize.width && size.height >= minSize.height) chosen.push_back(s);
    }
    if (chosen.empty() && !all.empty()) {
        const auto distance = [&](float s) {
            const Size size = scaled(window, s);
            const double dx = double(minSize.width) - size.width, dy = double(minSize.height) - size.height;
            return dx * dx + dy * dy;
        };
        chosen.push_back(
            *std::min_element(all.begin(), all.end(), [&](float a, float b) { return distance(a) < distance(b); }));
    }
    return chosen;
}

class CascadeClassifierImpl final : public BaseCascadeClassifier {
public:
    bool empty() const override { return cascade.stages.empty(); }

    bool load(const std::string& filename) override {
        cascade = CascadeDescription();
        FileStorage fs;
        return fs.open(filename, FileStorage::READ) && decode(fs.getFirstTopLevelNode());
    }
    void read(const FileNode& node) override { decode(node); }

    // Keeps what there was before if it fails.
    bool decode(const FileNode& node) {
        CascadeDescription fresh;
        if (!fresh.read(node)) return false;
        cascade = std::move(fresh);
        return true;
    }

    void detectMultiScale(InputArray image, std::vector<Rect>& objects, double scaleFactor, int minNeighbors, int flags,
                          Size minSize, Size maxSize) override {
        std::vector<int> levels;
        std::vector<double> weights;
        detectMultiScale(image, objects, levels, weights, scaleFactor, minNeighbors, flags, minSize, maxSize, false);
    }

    void detectMultiScale(InputArray _image, std::vector<Rect>& objects, std::vector<int>& numDetections,
                          double scaleFactor, int minNeighbors, int, Size minSize, Size maxSize) override {
        const Mat image = _image.getMat();
        KX_Assert(scaleFactor > 1 && image.depth() == KX_8U);
        if (empty()) return;
        detect(image, objects, scaleFactor, minSize, maxSize);
        groupRectangles(objects, minNeighbors, 0.2, &numDetections, nullptr);
    }

    void detectMultiScale(InputArray _image, std::vector<Rect>& objects, std::vector<int>& rejectLevels,
                          std::vector<double>& levelWeights, double scaleFactor, int minNeighbors, int, Size minSize,
                          Size maxSize, bool outputRejectLevels) override {
        KX_Assert(scaleFactor > 1 && _image.depth() == KX_8U);
        if (empty()) return;
        std::vector<double> sums = detect(_image.getMat(), objects, scaleFactor, minSize, maxSize);
        rejectLevels.clear();
        levelWeights.clear();
        if (!outputRejectLevels) return groupRectangles(objects, minNeighbors, 0.2, nullptr, nullptr);
        rejectLevels.assign(objects.size(), static_cast<int>(cascade.stages.size()));
        levelWeights = std::move(sums);
        groupRectangles(objects, minNeighbors, 0.2, &rejectLevels, &levelWeights);
    }

    bool isOldFormatCascade() const override { return false; }
    Size getOriginalWindowSize() const override { return cascade.window; }
    int getFeatureType() const override { return cascade.featureType; }
    void* getOldCascade() override { return nullptr; }
    void setMaskGenerator(const Ptr<MaskGenerator>& generator) override { maskGenerator = generator; }
    Ptr<MaskGenerator> getMaskGenerator() override { return maskGenerator; }

private:
    // All places that pass, and the sum of the last stage at each.
    std::vector<double> detect(const Mat& image, std::vector<Rect>& objects, double scaleFactor, Size minSize,
                               Size maxSize) {
        objects.clear();
        Hits hits{objects, {}};
        const std::vector<float> scales = chooseScales(cascade.window, image.size(), scaleFactor, minSize,
                                                       maxSize.width == 0 || maxSize.height == 0 ? image.size() : maxSize);
        if (scales.empty()) return {};
        Mat gray = image;
        if (image.channels() > 1) cvtColor(image, gray, COLOR_BGR_TO_GRAY);
        if (maskGenerator) maskGenerator->buildMask(gray);  // places outside are looked at all the same
        if (cascade.featureType == CascadeDescription::HAAR)
            scan<HaarWindow>(cascade, gray, scales, hits);
        else
            scan<LbpWindow>(cascade, gray, scales, hits);
        return std::move(hits.sums);
    }

    CascadeDescription cascade;
    Ptr<MaskGenerator> maskGenerator;
};

}  // namespace

Ptr<BaseCascadeClassifier::MaskGenerator> createFaceDetectionMaskGenerator() { return nullptr; }

// ---- The handle ----

CascadeClassifier::CascadeClassifier() = default;
CascadeClassifier::CascadeClassifier(const std::string& filename) { load(filename); }
CascadeClassifier::~CascadeClassifier() = default;

bool CascadeClassifier::empty() const { return !impl || impl->empty(); }

bool CascadeClassifier::load(const std::string& filename) {
    impl.reset();
    auto fresh = std::make_shared<CascadeClassifierImpl>();
    if (fresh->load(filename)) impl = fresh;
    return !empty();
}

bool CascadeClassifier::read(const FileNode& node) {
    impl.reset();
    auto fresh = std::make_shared<CascadeClassifierImpl>();
    if (!fresh->decode(node)) return false;
    impl = fresh;
    return true;
}

void CascadeClassifier::detectMultiScale(InputArray image, std::vector<Rect>& objects, double scaleFactor,
                                         int minNeighbors, int flags, Size minSize, Size maxSize) {
    KX_Assert(!empty());
    impl->detectMultiScale(image, objects, scaleFactor, minNeighbors, flags, minSize, maxSize);
    clipObjects(image.size(), objects, nullptr, nullptr);
}

void CascadeClassifier::detectMultiScale(InputArray image, std::vector<Rect>& objects, std::vector<int>& numDetections,
                                         double scaleFactor, int minNeighbors, int flags, Size minSize, Size maxSize) {
    KX_Assert(!empty());
    impl->detectMultiScale(image, objects, numDetections, scaleFactor, minNeighbors, flags, minSize, maxSize);
    clipObjects(image.size(), objects, &numDetections, nullptr);
}

void CascadeClassifier::detectMultiScale(InputArray image, std::vector<Rect>& objects, std::vector<int>& rejectLevels,
                                         std::vector<double>& levelWeights, double scaleFactor, int minNeighbors,
                                         int flags, Size minSize, Size maxSize, bool outputRejectLevels) {
    KX_Assert(!empty());
    impl->detectMultiScale(image, objects, rejectLevels, levelWeights, scaleFactor, minNeighbors, flags, minSize,
                           maxSize, outputRejectLevels);
    clipObjects(image.size(), objects, outputRejectLevels ? &rejectLevels : nullptr,
                outputRejectLevels ? &levelWeights : nullptr);
}

bool CascadeClassifier::isOldFormatCascade() const {
    KX_Assert(!empty());
    return impl->isOldFormatCascade();
}
Size CascadeClassifier::getOriginalWindowSize() const {
    KX_Assert(!empty());
    return impl->getOriginalWindowSize();
}
int CascadeClassifier::getFeatureType() const {
    KX_Assert(!empty());
    return impl->getFeatureType();
}
void* CascadeClassifier::getOldCascade() {
    KX_Assert(!empty());
    return impl->getOldCascade();
}
void CascadeClassifier::setMaskGenerator(const Ptr<BaseCascadeClassifier::MaskGenerator>& generator) {
    KX_Assert(!empty());
    impl->setMaskGenerator(generator);
}
Ptr<BaseCascadeClassifier::MaskGenerator> CascadeClassifier::getMaskGenerator() {
    KX_Assert(!empty());
    return impl->getMaskGenerator();
}

}  // namespace kx
