// The radiance of a scene from exposures whose times are known.
//
// A byte can only be one of 256: whatever the formulas make of its value is in a table for each exposure.
#include <algorithm>
#include <cmath>

#include "core/src/arrays/outputs.hpp"
#include "core/src/arrays/rows.hpp"
#include "core/src/numbers/tables.hpp"
#include "kestrix2/core/arithm.hpp"
#include "kestrix2/core/hal/mathfuncs.hpp"
#include "kestrix2/core/mathfuncs.hpp"
#include "kestrix2/photo/exposures.hpp"
#include "kestrix2/photo/hal/exposures.hpp"
#include "photo/src/exposures/exposures.hpp"
#include "photo/src/exposures/pixels.hpp"

namespace kx {

namespace {

// What a value tells about the light, and how much that counts.
struct Term {
    float light, weight;
};

// Calls f(pointers, out, n) for runs of pixels: those of the exposures, and the result.
template <class F>
void forExposures(const std::vector<Mat>& images, const Mat& dst, F f) {
    std::vector<const Mat*> arrays;
    for (const Mat& image : images) arrays.push_back(&image);
    arrays.push_back(&dst);
    std::vector<uchar*> data(arrays.size());
    forRunsOf(arrays.data(), static_cast<int>(arrays.size()), data.data(), maxPixels,
              [&](int n) { f(data.data(), reinterpret_cast<float*>(data.back()), n); });
}

// The most that a response can be, in logarithms like the given ones. What is cut off has no color of its own: where
// white begins, light goes on by one slope for all channels.
Mat limitsOf(const Mat& logs) {
    constexpr int last = whiteBegins, before = last - 15;
    const int cn = logs.channels();
    const float* const end = logs.ptr<float>(last);
    float rise = 0;
    for (int c = 0; c < cn; c++) rise += end[c] - logs.ptr<float>(before)[c];
    const float slope = std::max(0.f, rise) / static_cast<float>((last - before) * cn);
    Mat limits(levels, 1, logs.type());
    for (int z = 0; z < levels; z++)
        for (int c = 0; c < cn; c++)
            limits.ptr<float>(z)[c] = z > last ? end[c] + slope * static_cast<float>(z - last) : INFINITY;
    return limits;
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
        if (response.empty()) response = linearResponse(cn);
        Mat logResponse;
        log(response, logResponse);
        KX_Check(logResponse.rows == levels && logResponse.cols == 1 && logResponse.channels() == cn,
                 "log_response.rows == LDR_SIZE && log_response.cols == 1 && log_response.channels() == channels");
        logResponse.convertTo(logResponse, KX_32F);
        const Mat dark = response <= 0;  // no light has no logarithm: it counts as the next value's
        for (int z = levels - 2; z >= 0; z--)
            for (int c = 0; c < cn; c++)
                if (dark.ptr(z)[c]) logResponse.ptr<float>(z)[c] = logResponse.ptr<float>(z + 1)[c];
        min(logResponse, limitsOf(logResponse), logResponse);
        Mat logTimes(exposures.times, true);
        log(logTimes, logTimes);
        const Mat dst = createRadiance(_dst, exposures.images);

        const float shortest = *std::min_element(exposures.times.begin(), exposures.times.end());
        std::vector<Term> terms;
        for (size_t i = 0; i < exposures.images.size(); i++) {
            // Bright values count in full in the shortest exposure: nothing tells more about the sun.
            const int top = exposures.times[i] == shortest ? 128 : 255;
            for (int c = 0; c < cn; c++)
                for (int z = 0; z < levels; z++)
                    terms.push_back({logResponse.ptr<float>(z)[c] - logTimes.at<float>(static_cast<int>(i)),
                                     weights_.at<float>(std::min(z, top))});
        }
        forExposures(exposures.images, dst, [&](const uchar* const* images, float* out, int n) {
            withChannels<1, 2, 3, 4, 0>(cn, [&]<int channels>() { average<channels>(images, terms, cn, out, n); });
            hal::exp(out, out, n * cn);
        });
    }
    void process(InputArrayOfArrays src, OutputArray dst, InputArray times) override {
        process(src, dst, times, Mat());
    }

private:
    // All channels of a pixel count the same, or its hue would change.
    template <int channels>
    static void average(const uchar* const* images, const std::vector<Term>& terms, int _cn, float* out, int n) {
        const int cn = channels ? channels : _cn;
        const Term* const end = terms.data() + terms.size();
        for (int x = 0; x < n * cn; x += cn) {
            float sums[channels ? channels : KX_CN_MAX], total = 0;
            std::fill_n(sums, cn, 0.f);
            const uchar* const* image = images;
            for (const Term* table = terms.data(); table != end; table += cn * levels, image++) {
                const uchar* const pixel = *image + x;
                float weight = 0;
                for (int c = 0; c < cn; c++) weight += table[c * levels + pixel[c]].weight;
                for (int c = 0; c < cn; c++) sums[c] += weight * table[c * levels + pixel[c]].light;
                total += weight;
            }
            for (int c = 0; c < cn; c++) out[x + c] = sums[c] / total;
        }
    }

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
        if (!calibrating_) {
            Mat limits;
            log(curve, limits);
            exp(limitsOf(limits), limits);
            min(curve, limits, curve);
        }

        // The sums are of t * w * response and of t^2 * w.
        const auto [shortest, longest] = std::minmax_element(exposures.times.begin(), exposures.times.end());
        std::vector<Term> terms;
        for (const float t : exposures.times) {
            int bottom = 0, top = levels - 1;
            if (!calibrating_) {  // likewise, and nothing tells more about black than the longest
                if (t == *longest) bottom = 1;
                if (t == *shortest) top = 128;
            }
            for (int c = 0; c < cn; c++)
                for (int z = 0; z < levels; z++) {
                    const float w = *weights_.ptr<float>(std::clamp(z, bottom, top));
                    const float product = w * curve.ptr<float>(z)[c];
                    terms.push_back({static_cast<float>(double(t) * product), static_cast<float>(double(t * t) * w)});
                }
        }
        const Mat dst = createRadiance(_dst, exposures.images);
        const size_t count = exposures.images.size();
        forExposures(exposures.images, dst, [&](const uchar* const* images, float* out, int n) {
            for (int x = 0; x < n * cn; x += cn)
                for (int c = 0; c < cn; c++) {
                    float radiance = 0, weight = 0;
                    const Term* table = &terms[c * levels];
                    for (size_t i = 0; i < count; i++, table += cn * levels) {
                        const Term& term = table[images[i][x + c]];
                        radiance += term.light;
                        weight += term.weight;
                    }
                    out[x + c] = radiance / weight;
                }
        });
    }
    void process(InputArrayOfArrays src, OutputArray dst, InputArray times) override {
        process(src, dst, times, Mat());
    }

private:
    const bool calibrating_;
    // Merging, black and white count next to nothing, also when multiplied by the square of a long time.
    const Mat weights_ = calibrating_ ? RobertsonWeights() : Mat(max(RobertsonWeights(), 1e-16));
};

}  // namespace

Ptr<MergeDebevec> createMergeDebevec() { return std::make_shared<MergeDebevecImpl>(); }
Ptr<MergeRobertson> createMergeRobertson() { return std::make_shared<MergeRobertsonImpl>(false); }
Ptr<MergeRobertson> createMergeForCalibration() { return std::make_shared<MergeRobertsonImpl>(true); }

}  // namespace kx
