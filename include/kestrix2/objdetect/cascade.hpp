// Finding objects of one kind, such as faces, with a trained cascade: many quick tests in stages, of which most places
// in an image fail the first.
#pragma once

#include <string>
#include <vector>

#include "kestrix2/core/algorithm.hpp"
#include "kestrix2/core/proxies.hpp"

namespace kx {

// What stands behind a `CascadeClassifier`, which describes the operations.
class KX_API BaseCascadeClassifier : public Algorithm {
public:
    class KX_API MaskGenerator {
    public:
        virtual ~MaskGenerator() = default;
        virtual Mat buildMask(const Mat& grayImage) = 0;
    };

    bool empty() const override = 0;
    virtual bool load(const std::string& filename) = 0;
    virtual void detectMultiScale(InputArray image, std::vector<Rect>& objects, double scaleFactor, int minNeighbors,
                                  int flags, Size minSize, Size maxSize) = 0;
    virtual void detectMultiScale(InputArray image, std::vector<Rect>& objects, std::vector<int>& numDetections,
                                  double scaleFactor, int minNeighbors, int flags, Size minSize, Size maxSize) = 0;
    virtual void detectMultiScale(InputArray image, std::vector<Rect>& objects, std::vector<int>& rejectLevels,
                                  std::vector<double>& levelWeights, double scaleFactor, int minNeighbors, int flags,
                                  Size minSize, Size maxSize, bool outputRejectLevels) = 0;
    virtual bool isOldFormatCascade() const = 0;
    virtual Size getOriginalWindowSize() const = 0;
    virtual int getFeatureType() const = 0;
    virtual void* getOldCascade() = 0;
    virtual void setMaskGenerator(const Ptr<MaskGenerator>& generator) = 0;
    virtual Ptr<MaskGenerator> getMaskGenerator() = 0;
};
KX_API Ptr<BaseCascadeClassifier::MaskGenerator> createFaceDetectionMaskGenerator();  // there is none: null

class KX_API CascadeClassifier {
public:
    CascadeClassifier();
    explicit CascadeClassifier(const std::string& filename);  // `empty()` tells whether it was loaded
    ~CascadeClassifier();

    bool empty() const;
    // From a file, or from a node of a storage. The library brings no text format, so `load` alone finds nothing in a
    // file: open a storage with a parser of yours (storage_text.hpp) and `read` its first node. False if there is no
    // valid cascade; the classifier is empty then.
    bool load(const std::string& filename);
    bool read(const FileNode& node);

    // The objects in an 8U image of 1, 3 or 4 channels. The size looked for grows from `minSize` to `maxSize` (empty:
    // up to the whole image) by `scaleFactor` at a time; smaller factors find more and take longer. Images of a
    // gigapixel may need a `minSize` above `getOriginalWindowSize()`; below twice that size, only every second place in
    // x and y is tried. An object counts when more than `minNeighbors` places around it pass. With Haar-like features
    // none does whose gray levels deviate by 10 or less: give dim images more contrast first. `flags` has no effect.
    void detectMultiScale(InputArray image, std::vector<Rect>& objects, double scaleFactor = 1.1, int minNeighbors = 3,
                          int flags = 0, Size minSize = Size(), Size maxSize = Size());
    // The same, and how many places passed.
    void detectMultiScale(InputArray image, std::vector<Rect>& objects, std::vector<int>& numDetections,
                          double scaleFactor = 1.1, int minNeighbors = 3, int flags = 0, Size minSize = Size(),
                          Size maxSize = Size());
    // The same, and with `outputRejectLevels` the stage that each object reached and its sum there: how sure it is.
    void detectMultiScale(InputArray image, std::vector<Rect>& objects, std::vector<int>& rejectLevels,
                          std::vector<double>& levelWeights, double scaleFactor = 1.1, int minNeighbors = 3,
                          int flags = 0, Size minSize = Size(), Size maxSize = Size(), bool outputRejectLevels = false);

    // Like `detectMultiScale`, these raise an error while the classifier is empty.
    bool isOldFormatCascade() const;     // always false
    Size getOriginalWindowSize() const;  // the smallest objects it can find
    int getFeatureType() const;          // 0 Haar-like features, 1 local binary patterns
    void* getOldCascade();               // always null

    // The generator is called with every image that is searched, but restricts nothing: objects are found wherever they
    // are.
    void setMaskGenerator(const Ptr<BaseCascadeClassifier::MaskGenerator>& generator);
    Ptr<BaseCascadeClassifier::MaskGenerator> getMaskGenerator();

    // Rewrites a file in the older layout. Always false, for want of a text format: `haar_cvt::convert` does it.
    static bool convert(const String& oldCascade, const String& newCascade);

private:
    Ptr<BaseCascadeClassifier> impl;
};

namespace haar_cvt {
// The same from a node of a storage with a parser into one with an emitter (storage_text.hpp). False, with nothing
// written, if the node has no window size.
KX_API bool convert(const FileNode& oldRoot, FileStorage& newStorage);
}  // namespace haar_cvt

}  // namespace kx
