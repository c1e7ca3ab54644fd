// Several exposures of one scene made into one image, from the camera to the screen:
//
//     createAlignMTB()->process(images, images);                         // hand-held: move them over each other
//     createCalibrateDebevec()->process(images, response, times);        // how the camera answers to light
//     createMergeDebevec()->process(images, radiance, times, response);  // the light itself, as 32F
//     createTonemapReinhard(2.2f)->process(radiance, picture);           // back to 0..1
//     picture.convertTo(picture, KX_8U, 255);                            // and to the pixels of a file
//
// or, without exposure times, createMergeMertens()->process(images, picture) in place of the three in the middle. What
// is white even in the shortest exposure may come out tinted: take a shorter one.
//
// Exposures are 8U images of one size and type, in any order, with 3 channels for aligning; `times` holds an exposure
// time of 32F for each, in any unit. Every step is an object with settings, which `Algorithm::write` and `read` store
// and restore; those that a file lacks stay.
#pragma once

#include <vector>

#include "kestrix2/core/algorithm.hpp"
#include "kestrix2/core/proxies.hpp"

namespace kx {

class KX_API AlignExposures : public Algorithm {
public:
    virtual void process(InputArrayOfArrays src, std::vector<Mat>& dst, InputArray times, InputArray response) = 0;
};

// Moves every image by whole pixels, without turning it, until it lies over the middle one. It compares which pixels
// are brighter than the median, or than another value if much is white or of one shade, so the exposures may differ;
// times and response have no effect.
class KX_API AlignMTB : public AlignExposures {
public:
    void process(InputArrayOfArrays src, std::vector<Mat>& dst, InputArray times, InputArray response) override = 0;
    virtual void process(InputArrayOfArrays src, std::vector<Mat>& dst) = 0;

    // The steps: the shift of `img1` that fits `img0`, none if that fits about as well; an image moved, with 0 where
    // nothing is left; the pixels above the median, and those far enough from it to count.
    virtual Point calculateShift(InputArray img0, InputArray img1) = 0;
    virtual void shiftMat(InputArray src, OutputArray dst, const Point shift) = 0;
    virtual void computeBitmaps(InputArray img, OutputArray tb, OutputArray eb) = 0;

    virtual int getMaxBits() const = 0;  // shifts are below 2 to this power, and below half the image
    virtual void setMaxBits(int max_bits) = 0;
    virtual int getExcludeRange() const = 0;  // values this close to the median don't count
    virtual void setExcludeRange(int exclude_range) = 0;
    virtual bool getCut() const = 0;  // whether only what all images show remains
    virtual void setCut(bool value) = 0;
};
KX_API Ptr<AlignMTB> createAlignMTB(int max_bits = 6, int exclude_range = 4, bool cut = true);

// The response of a camera: for each of the 256 values and every channel the light that it stands for, relative to that
// of 128, as a column of 32F.
class KX_API CalibrateCRF : public Algorithm {
public:
    virtual void process(InputArrayOfArrays src, OutputArray dst, InputArray times) = 0;
};

// The smoothest curve that explains some sample pixels.
class KX_API CalibrateDebevec : public CalibrateCRF {
public:
    virtual float getLambda() const = 0;  // the weight of smoothness
    virtual void setLambda(float lambda) = 0;
    virtual int getSamples() const = 0;
    virtual void setSamples(int samples) = 0;
    virtual bool getRandom() const = 0;  // samples at places from std::rand, which differ between systems
    virtual void setRandom(bool random) = 0;
};
KX_API Ptr<CalibrateDebevec> createCalibrateDebevec(int samples = 50, float lambda = 50, bool random = false);

// Response and radiance in turns, from all pixels, until the response changes by less than the threshold. Values
// that no exposure holds, or that no pixel changes to or from, follow from the others. For 3 channels.
//
// Brightest values that are cut unevenly, as in JPEG files, bend the response: set what is above 240 to 255 first.
// Where each exposure takes more than twice as long as the last, `CalibrateDebevec` is more exact.
class KX_API CalibrateRobertson : public CalibrateCRF {
public:
    virtual int getMaxIter() const = 0;
    virtual void setMaxIter(int max_iter) = 0;
    virtual float getThreshold() const = 0;
    virtual void setThreshold(float threshold) = 0;
    virtual Mat getRadiance() const = 0;  // of the last run
};
KX_API Ptr<CalibrateRobertson> createCalibrateRobertson(int max_iter = 30, float threshold = 0.01f);

class KX_API MergeExposures : public Algorithm {
public:
    virtual void process(InputArrayOfArrays src, OutputArray dst, InputArray times, InputArray response) = 0;
};

// The radiance as 32F: the mean of what the exposures tell, on a logarithmic scale. All channels of a pixel count the
// same, so that it keeps its hue where the response isn't exact; strong colors get a little paler, for longer exposures
// cut one channel off before the others. Above 240, where cameras cut off, the response rises no faster than below.
// Without a response the camera is taken to be linear, and the radiance comes out 128 times as large as that of
// `MergeRobertson`.
class KX_API MergeDebevec : public MergeExposures {
public:
    void process(InputArrayOfArrays src, OutputArray dst, InputArray times, InputArray response) override = 0;
    virtual void process(InputArrayOfArrays src, OutputArray dst, InputArray times) = 0;
};
KX_API Ptr<MergeDebevec> createMergeDebevec();

// The same by least squares, for 3 channels, each of which counts by itself.
class KX_API MergeRobertson : public MergeExposures {
public:
    void process(InputArrayOfArrays src, OutputArray dst, InputArray times, InputArray response) override = 0;
    virtual void process(InputArrayOfArrays src, OutputArray dst, InputArray times) = 0;
};
KX_API Ptr<MergeRobertson> createMergeRobertson();

// A picture at once, as 32F: of each place the exposures that show it best. The weights are powers of how much contrast
// and color there is and how far from black and white; 0 leaves one out. Black-and-white photographs with 3 channels
// need a saturation weight of 0, or all exposures count alike. Lightness is mixed nearly alike everywhere, so that
// large windows and skies keep more of their detail. Values may leave 0 to 1 a little. Times and response have no
// effect. Exposures may also have 16U, where white is 65535.
class KX_API MergeMertens : public MergeExposures {
public:
    void process(InputArrayOfArrays src, OutputArray dst, InputArray times, InputArray response) override = 0;
    virtual void process(InputArrayOfArrays src, OutputArray dst) = 0;

    virtual float getContrastWeight() const = 0;
    virtual void setContrastWeight(float contrast_weight) = 0;
    virtual float getSaturationWeight() const = 0;
    virtual void setSaturationWeight(float saturation_weight) = 0;
    virtual float getExposureWeight() const = 0;
    virtual void setExposureWeight(float exposure_weight) = 0;
};
KX_API Ptr<MergeMertens> createMergeMertens(float contrast_weight = 1, float saturation_weight = 1,
                                            float exposure_weight = 1);

// From radiance to a picture with values from 0 to 1, both 32F with 3 channels. This one stretches the values evenly,
// but not those of a plain picture, and raises them to 1 / gamma; the others first make the differences smaller. Values
// below 0, which files of measured light may hold, make the picture foggy: pass `max(light, 0)`. `dst` may be `src`.
class KX_API Tonemap : public Algorithm {
public:
    virtual void process(InputArray src, OutputArray dst) = 0;

    virtual float getGamma() const = 0;
    virtual void setGamma(float gamma) = 0;
};
KX_API Ptr<Tonemap> createTonemap(float gamma = 1);

// A logarithm whose base grows with the brightness. A black picture is refused. The highest value of any channel
// becomes 1: a small thing of a strong color may take it, and the sun turns gray. So it is with `TonemapMantiuk`.
class KX_API TonemapDrago : public Tonemap {
public:
    virtual float getSaturation() const = 0;  // 0 is gray, 1 keeps the colors; here and below
    virtual void setSaturation(float saturation) = 0;
    virtual float getBias() const = 0;  // from 0 to 1; less is brighter, but below 0.75 lamps turn dark
    virtual void setBias(float bias) = 0;
};
KX_API Ptr<TonemapDrago> createTonemapDrago(float gamma = 1, float saturation = 1, float bias = 0.85f);

// Keeps the details and compresses only what a bilateral filter leaves of the logarithm. Strong colors and bright
// details may exceed 1; with less saturation fewer do.
class KX_API TonemapDurand : public Tonemap {
public:
    virtual float getSaturation() const = 0;
    virtual void setSaturation(float saturation) = 0;
    virtual float getContrast() const = 0;  // at most, the logarithm of brightest to darkest
    virtual void setContrast(float contrast) = 0;
    virtual float getSigmaSpace() const = 0;  // of the filter, in pixels
    virtual void setSigmaSpace(float sigma_space) = 0;
    virtual float getSigmaColor() const = 0;  // of the filter, in logarithms
    virtual void setSigmaColor(float sigma_color) = 0;
};
KX_API Ptr<TonemapDurand> createTonemapDurand(float gamma = 1, float contrast = 4, float saturation = 1,
                                              float sigma_color = 1, float sigma_space = 5);

// As the eye adapts to light.
class KX_API TonemapReinhard : public Tonemap {
public:
    virtual float getIntensity() const = 0;  // more is brighter
    virtual void setIntensity(float intensity) = 0;
    virtual float getLightAdaptation() const = 0;  // to the whole image (0) or each pixel (1)
    virtual void setLightAdaptation(float light_adapt) = 0;
    virtual float getColorAdaptation() const = 0;  // to the brightness (0) or each channel (1)
    virtual void setColorAdaptation(float color_adapt) = 0;
};
KX_API Ptr<TonemapReinhard> createTonemapReinhard(float gamma = 1, float intensity = 0, float light_adapt = 0.8f,
                                                  float color_adapt = 0);

// All contrasts smaller by one factor: the luminance to the power of scale^2.4. A plain picture is refused.
class KX_API TonemapMantiuk : public Tonemap {
public:
    virtual float getScale() const = 0;  // of the contrasts as the eye answers to them; 1 keeps them
    virtual void setScale(float scale) = 0;
    virtual float getSaturation() const = 0;
    virtual void setSaturation(float saturation) = 0;
};
KX_API Ptr<TonemapMantiuk> createTonemapMantiuk(float gamma = 1, float scale = 0.6f, float saturation = 1);

}  // namespace kx
