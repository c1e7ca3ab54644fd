// The radiance of a scene from exposures whose times are known.
//
// A byte can only be one of 256: whatever the formulas make of its value is in a table for each exposure.
#include <algorithm>

#include "core/src/arrays/outputs.hpp"
#include "core/src/arrays/rows.hpp"
#include "kestrix2/core/arithm.hpp"
#include "kestrix2/core/hal/mathfuncs.hpp"
#include "kestrix2/core/mathfuncs.hpp"
#include "kestrix2/photo/exposures.hpp"
#include "kestrix2/photo/hal/exposures.hpp"
#include "photo/src/exposures/exposures.hpp"
#include "photo/src/exposures/pixels.hpp"

namespace kx {

namespace {

// What a value adds to the sums of its channel.
struct Terms {
    float radiance, weight;
};

// Calls finish(quotients, n) for runs of the result, which hold the sum of `radiance` over that of `weight`. There are
// terms for each exposure, channel and value.
template <class F>
void addUp(const std::vector<Mat>& images, const std::vector<Terms>& terms, const Mat& dst, F finish) {
    std::vector<const Mat*> arrays;
    for (const Mat& image : images) arrays.push_back(&image);
    arrays.push_back(&dst);
    std::vector<uchar*> data(arrays.size());
    const int cn = dst.channels();
    const size_t count = images.size();
    forRunsOf(arrays.data(), static_cast<int>(arrays.size()), data.data(), maxPixels, [&](int n) {
        float* const out = reinterpret_cast<float*>(data.back());
        for (int x = 0; x < n * cn; x += cn)
            for (int c = 0; c < cn; c++) {
                float radiance = 0, weight = 0;
                const Terms* table = &terms[c * levels];
                for (size_t i = 0; i < count; i++, table += cn * levels) {
                    const Terms& term = table[data[i][x + c]];
                    radiance += term.radiance;
                    weight += term.weight;
                }
                out[x + c] = radiance / weight;
            }
        finish(out, n * cn);
    });
}

// How much the values of an exposure count: as in the table, but for black and white. These only tell that there is
// less light or more, so they count where no exposure tells more. Two tell as much as another value does: white in the
// shortest exposure, for nothing is brighter, and black in the longest, or noise in the others passes for light.
Mat weigh(const std::vector<float>& times, size_t exposure, const Mat& table, int another) {
    const Scalar known = Scalar::all(*table.ptr<float>(another));
    const Scalar unknown = Scalar::all(1e-16);  // next to nothing also when multiplied by the square of a long time
    const auto [shortest, longest] = std::minmax_element(times.begin(), times.end());
    Mat weights = table.clone();
    weights.row(0) = times[exposure] == *longest ? known : unknown;
    weights.row(levels - 1) = times[exposure] == *shortest ? known : unknown;
    return weights;
}

Mat createRadiance(OutputArray dst, std::vector<Mat>& images) {
    std::vector<Mat*> inputs;
    for (Mat& image : images) inputs.push_back(&image);
    return createOutput(dst, images[0], KX_32FC(images[0].channels()), inputs);
}

class MergeDebevecImpl final : public MergeDebevec {
public:
    void process(InputArrayOfArrays src, OutputArray _dst, InputArray times, InputArray _response) override {
        Exposures exposures(src, times);
        const int cn = exposures.channels();
        Mat response = _response.getMat();
        if (response.empty()) {
            response = linearResponse(cn);
            response.row(1).copyTo(response.row(0));  // black has no logarithm
        }
        Mat logResponse;
        log(response, logResponse);
        KX_Check(logResponse.rows == levels && logResponse.cols == 1 && logResponse.channels() == cn,
                 "log_response.rows == LDR_SIZE && log_response.cols == 1 && log_response.channels() == channels");
        logResponse.convertTo(logResponse, KX_32F);
        // Calibrations take white for the mean of all that is cut off, however bright. What counts is where that
        // begins, and there the curve below it leads.
        Mat white = logResponse.row(levels - 1);
        min(white, 2 * logResponse.row(levels - 2) - logResponse.row(levels - 3), white);
        Mat logTimes(exposures.times, true);
        log(logTimes, logTimes);
        const Mat dst = createRadiance(_dst, exposures.images);

        std::vector<Terms> terms;
        for (size_t i = 0; i < exposures.images.size(); i++) {
            const Mat weights = weigh(exposures.times, i, weights_, 15);
            for (int c = 0; c < cn; c++)
                for (int z = 0; z < levels; z++) {
                    const float value = logResponse.ptr<float>(z)[c] - logTimes.at<float>(static_cast<int>(i));
                    const float w = weights.at<float>(z);
                    terms.push_back({w * value, w});
                }
        }
        addUp(exposures.images, terms, dst, [](float* values, int n) { hal::exp(values, values, n); });
    }
    void process(InputArrayOfArrays src, OutputArray dst, InputArray times) override {
        process(src, dst, times, Mat());
    }

private:
    const Mat weights_ = triangleWeights();
};

class MergeRobertsonImpl final : public MergeRobertson {
public:
    explicit MergeRobertsonImpl(bool calibrating) : calibrating_(calibrating) {}

    void process(InputArrayOfArrays src, OutputArray _dst, InputArray times, InputArray _response) override {
        Exposures exposures(src, times);
        const int cn = exposures.channels();
        Mat response = _response.getMat();
        if (response.empty()) response = linearResponse(cn) / 128;
        KX_Check(response.rows == levels && response.cols == 1 && response.channels() == cn,
                 "response.rows == LDR_SIZE && response.cols == 1 && response.channels() == channels");
        // The weights are a table for three channels.
        KX_CheckIn("LUT", cn == 3,
                   "(lutcn == cn || lutcn == 1) && _lut.total() == 256 && _lut.isContinuous() && "
                   "(depth == KX_8U || depth == KX_8S)");
        Mat curve;
        response.convertTo(curve, KX_32F);
        if (!calibrating_) {  // white as above
            Mat white = curve.row(levels - 1);
            const Mat below = curve.row(levels - 2);
            min(white, below.mul(below / curve.row(levels - 3)), white);
        }

        // The sums are of t * w * response and of t^2 * w.
        std::vector<Terms> terms;
        for (size_t i = 0; i < exposures.images.size(); i++) {
            const Mat weights = calibrating_ ? weights_ : weigh(exposures.times, i, weights_, 1);
            for (int c = 0; c < cn; c++)
                for (int z = 0; z < levels; z++) {
                    const float w = *weights.ptr<float>(z), t = exposures.times[i];
                    const float product = w * curve.ptr<float>(z)[c];
                    terms.push_back({static_cast<float>(double(t) * product), static_cast<float>(double(t * t) * w)});
                }
        }
        addUp(exposures.images, terms, createRadiance(_dst, exposures.images), [](float*, int) {});
    }
    void process(InputArrayOfArrays src, OutputArray dst, InputArray times) override {
        process(src, dst, times, Mat());
    }

private:
    const Mat weights_ = RobertsonWeights();
    const bool calibrating_;
};

}  // namespace

Ptr<MergeDebevec> createMergeDebevec() { return std::make_shared<MergeDebevecImpl>(); }
Ptr<MergeRobertson> createMergeRobertson() { return std::make_shared<MergeRobertsonImpl>(false); }
Ptr<MergeRobertson> createMergeForCalibration() { return std::make_shared<MergeRobertsonImpl>(true); }

}  // namespace kx
