// Denoising by non-local means: what the public functions accept.
#include "kestrix2/photo/denoising.hpp"

#include <cstdint>

#include "kestrix2/core/channels.hpp"
#include "kestrix2/imgproc/color.hpp"
#include "photo/src/denoising/nonlocal_means.hpp"

namespace kx {

namespace {

// What gets through is NORM_L2 with 8 bits and NORM_L1 with 8 or 16 bits. The caller's name is
// passed on so that the error carries it.
void checkFormat(const char* function, int depth, int normType) {
    KX_RequireIn(function, normType == NORM_L2 || normType == NORM_L1, Error::BadArgument,
                 "Unsupported norm type! Only NORM_L2 and NORM_L1 are supported");
    KX_RequireIn(function, normType == NORM_L1 || depth == KX_8U, Error::BadArgument,
                 "Unsupported depth! Only KX_8U is supported for NORM_L2");
    KX_RequireIn(function, depth == KX_8U || depth == KX_16U, Error::BadArgument,
                 "Unsupported depth! Only KX_8U and KX_16U are supported for NORM_L1");
}

// Has to run before a caller touches images[0] or forms iterators around the index: it guarantees
// a filled list, a temporal window within it and frames of one size and type.
void checkSequence(const std::vector<Mat>& images, int index, int temporalWindow, int templateWindow,
                   int searchWindow) {
    const auto require = [](bool holds, const char* message) {
        KX_RequireIn("fastNlMeansDenoisingMultiCheckPreconditions", holds, Error::BadArgument, message);
    };
    require(!images.empty(), "Input images vector should not be empty!");
    // The lowest bit survives only if all three are odd: 3 & 7 & 21 is 1, while 4 & 7 & 21 is 4
    // and fails.
    require(temporalWindow & templateWindow & searchWindow & 1, "All windows sizes should be odd!");
    // With even sizes gone, -3 is the first value refused. -1 passes and acts as a window of one
    // frame, since -1 / 2 is 0.
    require(temporalWindow >= -1, "Window sizes should not be negative!");
    // In 64 bits, so that index + half cannot overflow. Index 1 of three images allows a window of
    // 3 (0 to 2) but not of 5, which would begin at -1.
    const int64_t half = temporalWindow / 2;
    require(index - half >= 0 && index + half < int64_t(images.size()),
            "imgToDenoiseIndex and temporalWindowSize should be chosen corresponding srcImgs size!");
    for (const Mat& image : images)
        require(image.size == images[0].size && image.type() == images[0].type(),
                "Input images should have the same size and type!");
}

// Colors are denoised apart from lightness.
constexpr int bgrToLab = 74, labToBgr = 78;
// Pairs of source and target channel, counted through a whole list of arrays. Channel 0 is the
// first plane, 1 and 2 are the second, so one table serves for splitting and for joining.
constexpr int sameOrder[] = {0, 0, 1, 1, 2, 2};

// Expects 8-bit color, which both callers check first. Returns lightness as one channel and the
// two color channels together; mixChannels fills arrays that exist already, hence their creation
// here.
std::vector<Mat> lightnessAndColor(const Mat& image) {
    Mat lab;
    cvtColor(image, lab, bgrToLab);
    std::vector<Mat> planes{Mat(image.size(), KX_8UC1), Mat(image.size(), KX_8UC2)};
    mixChannels(std::vector<Mat>{lab}, planes, sameOrder, 3);
    return planes;
}

// Inverse of lightnessAndColor. `channels` is that of the result, with 0 leaving it to cvtColor. A
// fourth channel of the source isn't in the planes, so its values don't return.
void joinLightnessAndColor(const std::vector<Mat>& planes, OutputArray dst, int channels) {
    std::vector<Mat> lab{Mat(planes[0].size(), KX_8UC3)};
    mixChannels(planes, lab, sameOrder, 3);
    cvtColor(lab[0], dst, labToBgr, channels);
}

}  // namespace

// One strength for all channels and the squared norm, which limits this overload to 8-bit images.
void fastNlMeansDenoising(InputArray src, OutputArray dst, float h, int templateWindowSize, int searchWindowSize) {
    fastNlMeansDenoising(src, dst, std::vector<float>{h}, templateWindowSize, searchWindowSize, NORM_L2);
}

void fastNlMeansDenoising(InputArray _src, OutputArray dst, const std::vector<float>& h, int templateWindowSize,
                          int searchWindowSize, int normType) {
    KX_Assert(!_src.empty());
    const int hn = static_cast<int>(h.size()), cn = _src.channels();
    // Either one strength for all channels or one for each.
    KX_Assert(hn == 1 || hn == cn);
    KX_Assert(_src.dims() <= 2);
    const Mat src = _src.getMat();
    checkFormat(__func__, src.depth(), normType);
    KX_RequireIn("fastNlMeansDenoising_", cn <= 4, Error::BadArgument,
                 "Unsupported number of channels! Only 1, 2, 3, and 4 are supported");
    // A single frame is a sequence of one with itself as reference. src and dst may be the same
    // array, since denoise copies the frames before it creates the output.
    NonLocalMeans{templateWindowSize, searchWindowSize, normType, h}.denoise(__func__, {src}, 0, dst);
}

void fastNlMeansDenoisingMulti(InputArrayOfArrays srcImgs, OutputArray dst, int imgToDenoiseIndex,
                               int temporalWindowSize, float h, int templateWindowSize, int searchWindowSize) {
    fastNlMeansDenoisingMulti(srcImgs, dst, imgToDenoiseIndex, temporalWindowSize, std::vector<float>{h},
                              templateWindowSize, searchWindowSize, NORM_L2);
}

void fastNlMeansDenoisingMulti(InputArrayOfArrays srcImgs, OutputArray dst, int imgToDenoiseIndex,
                               int temporalWindowSize, const std::vector<float>& h, int templateWindowSize,
                               int searchWindowSize, int normType) {
    std::vector<Mat> images;
    srcImgs.getMatVector(images);
    // Comes first because images[0] below needs a list that isn't empty.
    checkSequence(images, imgToDenoiseIndex, temporalWindowSize, templateWindowSize, searchWindowSize);
    const Mat& first = images[0];
    const int hn = static_cast<int>(h.size()), cn = first.channels();
    KX_Assert(hn == 1 || hn == cn);
    KX_Assert(first.dims <= 2 && !first.empty());
    checkFormat(__func__, first.depth(), normType);
    KX_RequireIn("fastNlMeansDenoisingMulti_", cn <= 4, Error::BadArgument,
                 "Unsupported image format! Only KX_8U, KX_8UC2, KX_8UC3 and KX_8UC4 are supported");
    const int half = temporalWindowSize / 2;
    const auto reference = images.begin() + imgToDenoiseIndex;
    // Passes on just the frames of the temporal window, in which the reference sits at `half`:
    // index 4 with a window of 3 gives frames 3, 4, 5 and reference 1. checkSequence has made sure
    // that both ends exist.
    NonLocalMeans{templateWindowSize, searchWindowSize, normType, h}.denoise(
        __func__, {reference - half, reference + half + 1}, half, dst);
}

void fastNlMeansDenoisingColored(InputArray _src, OutputArray dst, float h, float hColor, int templateWindowSize,
                                 int searchWindowSize) {
    const int type = _src.type();
    KX_Require(type == KX_8UC3 || type == KX_8UC4, Error::BadArgument,
               "Type of input image should be KX_8UC3 or KX_8UC4!");
    std::vector<Mat> planes = lightnessAndColor(_src.getMat());
    // In place, each plane with its own strength. The two color channels go together, so one
    // distance, taken over both, weights them alike.
    fastNlMeansDenoising(planes[0], planes[0], h, templateWindowSize, searchWindowSize);
    fastNlMeansDenoising(planes[1], planes[1], hColor, templateWindowSize, searchWindowSize);
    // Gives the result as many channels as the source had, 3 or 4.
    joinLightnessAndColor(planes, dst, KX_MAT_CN(type));
}

void fastNlMeansDenoisingColoredMulti(InputArrayOfArrays srcImgs, OutputArray dst, int imgToDenoiseIndex,
                                      int temporalWindowSize, float h, float hColor, int templateWindowSize,
                                      int searchWindowSize) {
    std::vector<Mat> images;
    srcImgs.getMatVector(images);
    checkSequence(images, imgToDenoiseIndex, temporalWindowSize, templateWindowSize, searchWindowSize);
    KX_Require(images[0].type() == KX_8UC3, Error::BadArgument, "Type of input images should be KX_8UC3!");
    // result keeps the order lightness, color that joinLightnessAndColor relies on.
    std::vector<Mat> lightness, color, result(2);
    // Converts the frames outside the temporal window too, so positions in both lists match the
    // input and imgToDenoiseIndex stays valid for them.
    for (const Mat& image : images) {
        const std::vector<Mat> planes = lightnessAndColor(image);
        lightness.push_back(planes[0]);
        color.push_back(planes[1]);
    }
    fastNlMeansDenoisingMulti(lightness, result[0], imgToDenoiseIndex, temporalWindowSize, h, templateWindowSize,
                              searchWindowSize);
    fastNlMeansDenoisingMulti(color, result[1], imgToDenoiseIndex, temporalWindowSize, hColor, templateWindowSize,
                              searchWindowSize);
    joinLightnessAndColor(result, dst, 0);
}

}  // namespace kx
