// The radiance of a scene from exposures whose times are known.
//
// A byte can only be one of 256: whatever the formulas make of its value is in a table for each exposure.

#include "core/src/arrays/outputs.hpp"
#include "core/src/arrays/rows.hpp"
#include "kestrix2/core/channels.hpp"
#include "kestrix2/core/hal/mathfuncs.hpp"
#include "kestrix2/core/mathfuncs.hpp"
#include "kestrix2/photo/exposures.hpp"
#include "kestrix2/photo/hal/exposures.hpp"
#include "photo/src/exposures/exposures.hpp"
#include "photo/src/exposures/pixels.hpp"

namespace kx {

namespace {

// Calls f(pointers, n) for runs of pixels: those of the exposures, then that of the result.
template <class F>
void forExposures(const std::vector<Mat>& images, const Mat& dst, F f) {
    std::vector<const Mat*> arrays;
    for (const Mat& image : images) arrays.push_back(&image);
    arrays.push_back(&dst);
    std::vector<uchar*> data(arrays.size());
    forRunsOf(arrays.data(), static_cast<int>(arrays.size()), data.data(), maxPixels, [&](int n) { f(data, n); });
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
        Mat logTimes(exposures.times, true);
        log(logTimes, logTimes);
        const Mat dst = createRadiance(_dst, exposures.images);

        // Of every exposure the logarithm of the radiance behind each value, channel by channel.
        const size_t count = exposures.images.size();
        std::vector<float> logs(count * cn * levels);
        for (size_t i = 0; i < count; i++)
            for (int c = 0; c < cn; c++)
                for (int z = 0; z < levels; z++)
                    logs[(i * cn + c) * levels + z] =
                        logResponse.ptr<float>(z)[c] - logTimes.at<float>(static_cast<int>(i));

        std::vector<Mat> planes(cn);
        std::vector<uchar> bytes(cn * maxPixels);
        std::vector<float> sums(cn * maxPixels);
        forExposures(exposures.images, dst, [&](const std::vector<uchar*>& data, int n) {
            float total[maxPixels] = {}, weight[maxPixels], value[maxPixels];
            std::fill(sums.begin(), sums.end(), 0.f);
            for (int c = 0; c < cn; c++) planes[c] = Mat(1, n, KX_8U, &bytes[c * maxPixels]);
            for (size_t i = 0; i < count; i++) {
                split(Mat(1, n, exposures.images[i].type(), data[i]), planes);
                weigh(planes, n, weight);
                for (int x = 0; x < n; x++) total[x] += weight[x];
                for (int c = 0; c < cn; c++) {
                    const float* const table = &logs[(i * cn + c) * levels];
                    const uchar* const plane = planes[c].ptr();
                    float* const sum = &sums[c * maxPixels];
                    for (int x = 0; x < n; x++) value[x] = table[plane[x]];
                    for (int x = 0; x < n; x++) sum[x] += weight[x] * value[x];
                }
            }
            for (int x = 0; x < n; x++) total[x] = 1 / total[x];
            std::vector<Mat> radiance;
            for (int c = 0; c < cn; c++) {
                float* const sum = &sums[c * maxPixels];
                for (int x = 0; x < n; x++) sum[x] *= total[x];
                hal::exp(sum, sum, n);
                radiance.emplace_back(1, n, KX_32F, sum);
            }
            merge(radiance, Mat(1, n, dst.type(), data[count]));
        });
    }
    void process(InputArrayOfArrays src, OutputArray dst, InputArray times) override {
        process(src, dst, times, Mat());
    }

private:
    // The mean over the channels of how far each is from black and white.
    static void weigh(const std::vector<Mat>& planes, int n, float* weight) {
        ushort sum[maxPixels] = {};
        for (const Mat& plane : planes) {
            const uchar* const p = plane.ptr();
            for (int x = 0; x < n; x++) sum[x] += std::min<uchar>(p[x], 255 - p[x]);
        }
        const float channels = static_cast<float>(planes.size());
        for (int x = 0; x < n; x++) weight[x] = (sum[x] + channels) / channels;
    }
};

class MergeRobertsonImpl final : public MergeRobertson {
public:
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
        response.convertTo(response, KX_32F);

        // The sums are of t * w * response and of t^2 * w.
        struct Terms {
            float radiance, weight;
        };
        const size_t count = exposures.images.size();
        std::vector<Terms> terms(count * levels * cn);
        for (size_t i = 0; i < count; i++)
            for (int z = 0; z < levels; z++)
                for (int c = 0; c < cn; c++) {
                    const float w = weights_.at<Vec3f>(z)[c], t = exposures.times[i];
                    const float product = w * response.ptr<float>(z)[c];
                    terms[(i * levels + z) * cn + c] = {static_cast<float>(double(t) * product),
                                                        static_cast<float>(double(t * t) * w)};
                }

        const Mat dst = createRadiance(_dst, exposures.images);
        forExposures(exposures.images, dst, [&](const std::vector<uchar*>& data, int n) {
            float* const out = reinterpret_cast<float*>(data[count]);
            for (int x = 0; x < n; x++)
                for (int c = 0; c < 3; c++) {
                    float radiance = 0, weight = 0;
                    for (size_t i = 0; i < count; i++) {
                        const Terms& term = terms[(i * levels + data[i][3 * x + c]) * 3 + c];
                        radiance += term.radiance;
                        weight += term.weight;
                    }
                    out[3 * x + c] = radiance / weight;
                }
        });
    }
    void process(InputArrayOfArrays src, OutputArray dst, InputArray times) override {
        process(src, dst, times, Mat());
    }

private:
    const Mat weights_ = RobertsonWeights();
};

}  // namespace

Ptr<MergeDebevec> createMergeDebevec() { return std::make_shared<MergeDebevecImpl>(); }
Ptr<MergeRobertson> createMergeRobertson() { return std::make_shared<MergeRobertsonImpl>(); }

}  // namespace kx
