// Cascades for applications: what to look for, and what to make of the places that pass.
#include "kestrix2/core/error.hpp"
#include "kestrix2/imgproc/color.hpp"
#include "kestrix2/objdetect/cascade.hpp"
#include "kestrix2/objdetect/grouping.hpp"
#include "objdetect/src/scan.hpp"

namespace kx {

namespace {

// The sizes to look for, relative to the window. If the limits lie between two of them, the one closest to the lower.
std::vector<float> chooseScales(Size window, Size image, double factor, Size minSize, Size maxSize) {
    // An image smaller than the smallest size, limits that exclude each other or a window above
    // the upper limit leave nothing to look for. The caller takes the empty list as no hits.
    if (minSize.width > std::min(image.width, maxSize.width) || window.width > maxSize.width ||
        minSize.height > std::min(image.height, maxSize.height) || window.height > maxSize.height)
        return {};
    std::vector<float> all, chosen;
    // The scales grow geometrically while the rounded window still fits into the image. A window
    // of 24 x 24 in an image of 100 x 100 with factor 2 gives 1, 2 and 4, as 8 would need 192
    // pixels. A window larger than the image gives none.
    for (double f = 1; std::rint(window.width * f) <= image.width && std::rint(window.height * f) <= image.height;
         f *= factor) {
        // A factor barely above 1 may not change the scale as a float. Without this stop the same
        // size would be added again and again.
        if (!all.empty() && static_cast<float>(f) == all.back()) break;
        all.push_back(static_cast<float>(f));
    }
    for (const float s : all) {
        const Size size = scaled(window, s);
        // Sizes grow with the scale, so none of the later ones can fit either.
        if (size.width > maxSize.width || size.height > maxSize.height) break;
        if (size.width >= minSize.width && size.height >= minSize.height) chosen.push_back(s);
    }
    // Limits of 30 x 30 and 40 x 40 fall between the sizes 24 and 48. Their squared distances from
    // the lower limit are 72 and 648, so scale 1 is taken although 24 is below it. With equal
    // distances the smaller scale wins.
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

// Holds one decoded cascade and turns the hits of scan() into grouped rectangles. It counts as
// empty until a description with stages has been read.
class CascadeClassifierImpl final : public BaseCascadeClassifier {
public:
    bool empty() const override { return cascade.stages.empty(); }

    bool load(const std::string& filename) override {
        // Cleared first, so that a failed load leaves this object empty, whereas decode() alone
        // would keep the old cascade.
        cascade = CascadeDescription();
        FileStorage fs;
        return openToRead(fs, filename) && decode(fs.getFirstTopLevelNode());
    }
    // The result is dropped here. Who needs it calls decode() directly, as the handle does.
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
        // With outputRejectLevels false the two local lists come back empty and serve only to fill
        // the signature.
        detectMultiScale(image, objects, levels, weights, scaleFactor, minNeighbors, flags, minSize, maxSize, false);
    }

    void detectMultiScale(InputArray _image, std::vector<Rect>& objects, std::vector<int>& numDetections,
                          double scaleFactor, int minNeighbors, int, Size minSize, Size maxSize) override {
        const Mat image = _image.getMat();
        KX_Assert(scaleFactor > 1 && image.depth() == KX_8U);
        // Without a cascade the outputs stay as the caller passed them.
        if (empty()) return;
        detect(image, objects, scaleFactor, minSize, maxSize);
        // The counts say how many hits each group had, or 1 for each hit if minNeighbors is 0 or
        // less and nothing is grouped.
        groupRectangles(objects, minNeighbors, 0.2, &numDetections, nullptr);
    }

    void detectMultiScale(InputArray _image, std::vector<Rect>& objects, std::vector<int>& rejectLevels,
                          std::vector<double>& levelWeights, double scaleFactor, int minNeighbors, int, Size minSize,
                          Size maxSize, bool outputRejectLevels) override {
        KX_Assert(scaleFactor > 1 && _image.depth() == KX_8U);
        if (empty()) return;
        // The sums run parallel to the objects until grouping replaces both.
        std::vector<double> sums = detect(_image.getMat(), objects, scaleFactor, minSize, maxSize);
        rejectLevels.clear();
        levelWeights.clear();
        if (!outputRejectLevels) return groupRectangles(objects, minNeighbors, 0.2, nullptr, nullptr);
        // Each hit has passed every stage, so all have the same level, and in each group the
        // largest sum decides.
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
        // Cleared before the early return, so that old objects don't look like hits.
        objects.clear();
        // A maximum with a zero side means no limit but the image itself.
        const std::vector<float> scales =
            chooseScales(cascade.window, image.size(), scaleFactor, minSize,
                         maxSize.width == 0 || maxSize.height == 0 ? image.size() : maxSize);
        if (scales.empty()) return {};
        Mat gray = image;
        // The scan gets a single channel; images with more are taken as BGR.
        if (image.channels() > 1) cvtColor(image, gray, COLOR_BGR_TO_GRAY);
        if (maskGenerator) maskGenerator->buildMask(gray);  // places outside are looked at all the same
        Hits hits = scan(cascade, gray, scales);
        objects = std::move(hits.objects);
        return std::move(hits.sums);
    }

    // Replaced as a whole, never changed in part.
    CascadeDescription cascade;
    Ptr<MaskGenerator> maskGenerator;
};

}  // namespace

// A null generator is allowed: detect() then leaves out the mask.
Ptr<BaseCascadeClassifier::MaskGenerator> createFaceDetectionMaskGenerator() { return nullptr; }

// ---- The handle ----

CascadeClassifier::CascadeClassifier() = default;
// A failure is not reported here; it shows in empty().
CascadeClassifier::CascadeClassifier(const std::string& filename) { load(filename); }
CascadeClassifier::~CascadeClassifier() = default;

// Covers both a handle without an implementation and one whose cascade has no stages.
bool CascadeClassifier::empty() const { return !impl || impl->empty(); }

bool CascadeClassifier::load(const std::string& filename) {
    // The old cascade goes first, so a failed load leaves the handle empty.
    impl.reset();
    auto fresh = std::make_shared<CascadeClassifierImpl>();
    if (fresh->load(filename)) impl = fresh;
    // Asking empty() instead of the result above also demands at least one stage.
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
    // The implementation would return quietly without a cascade; through the handle this is an
    // error.
    KX_Assert(!empty());
    impl->detectMultiScale(image, objects, scaleFactor, minNeighbors, flags, minSize, maxSize);
    // Clipped after grouping, since scaled and rounded rectangles may stick out of the image.
    clipObjects(image.size(), objects, nullptr, nullptr);
}

void CascadeClassifier::detectMultiScale(InputArray image, std::vector<Rect>& objects, std::vector<int>& numDetections,
                                         double scaleFactor, int minNeighbors, int flags, Size minSize, Size maxSize) {
    KX_Assert(!empty());
    impl->detectMultiScale(image, objects, numDetections, scaleFactor, minNeighbors, flags, minSize, maxSize);
    // The counts go along, so that those of dropped objects are dropped too.
    clipObjects(image.size(), objects, &numDetections, nullptr);
}

void CascadeClassifier::detectMultiScale(InputArray image, std::vector<Rect>& objects, std::vector<int>& rejectLevels,
                                         std::vector<double>& levelWeights, double scaleFactor, int minNeighbors,
                                         int flags, Size minSize, Size maxSize, bool outputRejectLevels) {
    KX_Assert(!empty());
    impl->detectMultiScale(image, objects, rejectLevels, levelWeights, scaleFactor, minNeighbors, flags, minSize,
                           maxSize, outputRejectLevels);
    // Lists that were not asked for are empty by now and would fail the check for equal lengths.
    clipObjects(image.size(), objects, outputRejectLevels ? &rejectLevels : nullptr,
                outputRejectLevels ? &levelWeights : nullptr);
}

bool CascadeClassifier::isOldFormatCascade() const {
    // This and the following calls go straight to the implementation, which does not exist before
    // a successful load or read.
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
    // Set it after loading: load() and read() create a new implementation, which starts without a
    // generator.
    KX_Assert(!empty());
    impl->setMaskGenerator(generator);
}
Ptr<BaseCascadeClassifier::MaskGenerator> CascadeClassifier::getMaskGenerator() {
    KX_Assert(!empty());
    return impl->getMaskGenerator();
}

}  // namespace kx
