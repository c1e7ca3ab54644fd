// The response of a camera, from exposures whose times are known.
#include <algorithm>
#include <climits>
#include <cmath>
#include <cstdlib>

#include "core/src/arrays/outputs.hpp"
#include "core/src/arrays/rows.hpp"
#include "core/src/numbers/elementary.hpp"
#include "kestrix2/core/channels.hpp"
#include "kestrix2/core/linear_algebra.hpp"
#include "kestrix2/core/mathfuncs.hpp"
#include "kestrix2/core/stat.hpp"
#include "kestrix2/photo/exposures.hpp"
#include "kestrix2/photo/hal/exposures.hpp"
#include "photo/src/exposures/exposures.hpp"
#include "photo/src/exposures/settings.hpp"

namespace kx {

namespace {

// Finds the logarithms g of the response and those of the radiance e at the sample places, by least squares:
// - g(value) - e(place) is the logarithm of the time, for every place and exposure;
// - light goes on as a power of the value, which also leads over gaps;
// - g(128) is 0.
class CalibrateDebevecImpl final : public WithSettings<CalibrateDebevec> {
public:
    CalibrateDebevecImpl(int samples, float lambda, bool random)
        : WithSettings("CalibrateDebevec", {{"samples", &samples_}, {"lambda", &lambda_}, {"random", &random_}}),
          samples_(samples),
          lambda_(lambda),
          random_(random) {}

    void process(InputArrayOfArrays src, OutputArray _dst, InputArray _times) override {
        const Exposures exposures(src, _times);
        KX_Check(_times.type() == KX_32FC1, "times.type() == KX_32FC1");
        const std::vector<Mat>& images = exposures.images;
        const int channels = exposures.channels();
        KX_Assert(!images[0].empty());
        const std::vector<Point> places = samplePlaces(images[0].size());

        std::vector<Mat> responses(channels);
        for (int c = 0; c < channels; c++) solveForCurve(exposures, places, c).convertTo(responses[c], KX_32F);
        const Mat dst = createOutput(_dst, levels, 1, KX_32FC(channels), {});
        merge(responses, dst);
        exp(dst, dst);
    }

    float getLambda() const override { return lambda_; }
    void setLambda(float value) override { lambda_ = value; }
    int getSamples() const override { return samples_; }
    void setSamples(int value) override { samples_ = value; }
    bool getRandom() const override { return random_; }
    void setRandom(bool value) override { random_ = value; }

private:
    // The time for all unknowns grows with the cube of the places. But each radiance is in the equations of one place
    // only: a reflection of these leaves it in the first, and the others tell about the curve alone.
    Mat solveForCurve(const Exposures& exposures, const std::vector<Point>& places, int c) const {
        const std::vector<Mat>& images = exposures.images;
        const int n = static_cast<int>(images.size()), equations = static_cast<int>(places.size()) * (n - 1);
        Mat system = Mat::zeros(equations + levels, levels, KX_64F);
        Mat right = Mat::zeros(system.rows, 1, KX_64F);
        std::vector<int> values(n);
        std::vector<double> weights(n), mirror(n);
        int row = 0;
        for (const Point place : places) {
            double squares = 0;
            for (int j = 0; j < n; j++) {
                values[j] = images[j].ptr(place.y)[place.x * images[j].channels() + c];
                const bool isCutOff = values[j] == 0 || values[j] >= whiteBegins;
                weights[j] = isCutOff ? 0 : weights_.at<float>(values[j]);
                squares += weights[j] * weights[j];
            }
            // Equal values tell nothing but rounding.
            if (squares == 0 || std::equal(values.begin() + 1, values.end(), values.begin())) continue;
            for (int j = 0; j < n; j++) mirror[j] = weights[j] / std::sqrt(squares);
            mirror[0] += 1;
            for (int i = 1; i < n; i++, row++)
                for (int j = 0; j < n; j++) {
                    const double share = weights[j] * ((i == j) - mirror[i] * mirror[j] / mirror[0]);
                    system.at<double>(row, values[j]) += share;
                    right.at<double>(row) += share * math::log(exposures.times[j]);
                }
        }
        // A hint for exposures in which all is cut off: the camera is linear.
        const double hint = 0.01 * lambda_;
        system.at<double>(row, 64) = hint;
        system.at<double>(row, 128) = -hint;
        right.at<double>(row++) = hint * math::log(65 / 129.);
        addCurve(system, row);
        // The squared system costs half of the digits, which come back as it is solved again for what is left.
        Mat square, change, solution = Mat::zeros(levels, 1, KX_64F);
        mulTransposed(system, square, true);
        bool solved = true;
        for (int round = 0; round < 3 && solved; round++) {
            const Mat left = right - system * solution;
            solved = solve(square, system.t() * left, change, DECOMP_CHOLESKY);
            solution += change;
        }
        // Exposures that don't determine the curve leave it as flat as can be.
        if (!solved || !(norm(change, NORM_INF) < 1e-8)) solve(system, right, solution, DECOMP_SVD);
        return solution;
    }

    // The equations without a place, from `row` on.
    void addCurve(Mat& system, int row) const {
        system.at<double>(row++, levels / 2) = 1;
        const double weight = lambda_ * 128;
        for (int z = 1; z < levels - 1; z++, row++) {
            const double h = 0.5 / (z + 1);  // the logarithm of a power has no second difference but for its slope
            system.at<double>(row, z - 1) = weight * (1 - h);
            system.at<double>(row, z) = -2 * weight;
            system.at<double>(row, z + 1) = weight * (1 + h);
        }
    }

    std::vector<Point> samplePlaces(Size size) const {
        std::vector<Point> places;
        places.reserve(samples_);
        if (random_) {
            for (int i = 0; i < samples_; i++) {
                const int x = std::rand() % size.width;
                places.push_back(Point(x, std::rand() % size.height));
            }
            return places;
        }
        const int x_points = static_cast<int>(std::sqrt(double(size.width) * samples_ / size.height));
        KX_CheckIn("process", 0 < x_points && x_points <= size.width, "0 < x_points && x_points <= cols");
        const int y_points = samples_ / x_points;
        KX_CheckIn("process", 0 < y_points && y_points <= size.height, "0 < y_points && y_points <= rows");
        const Size step(size.width / x_points, size.height / y_points);
        for (int i = 0; i < x_points; i++)
            for (int j = 0; j < y_points; j++)
                places.push_back(Point(step.width / 2 + i * step.width, step.height / 2 + j * step.height));
        return places;
    }

    int samples_;
    float lambda_;
    bool random_;
    const Mat weights_ = triangleWeights();
};

// Merges the exposures with the response so far. What a value stands for is then the mean of time and radiance over all
// pixels that have it.
class CalibrateRobertsonImpl final : public WithSettings<CalibrateRobertson> {
public:
    CalibrateRobertsonImpl(int iterations, float threshold)
        : WithSettings("CalibrateRobertson", {{"max_iter", &iterations_}, {"threshold", &threshold_}}),
          iterations_(iterations),
          threshold_(threshold) {}

    void process(InputArrayOfArrays src, OutputArray dst, InputArray _times) override {
        const Exposures exposures(src, _times);
        const int channels = exposures.channels();
        KX_Assert(channels >= 1 && channels <= 3);
        Mat response;
        linearResponse(channels).convertTo(response, KX_32F, 1. / 128);

        const Mat reciprocals = 1 / countValues(exposures.images), telling = tellingValues(exposures.images);
        const Ptr<MergeRobertson> merging = createMergeForCalibration();
        for (int k = 0; k < iterations_; k++) {
            merging->process(exposures.images, radiance_, exposures.times, response);
            Mat next = Mat::zeros(response.size(), KX_64FC(channels));
            for (size_t i = 0; i < exposures.images.size(); i++) addUp(exposures.images[i], exposures.times[i], next);
            next.convertTo(next, KX_32F);
            next = next.mul(reciprocals);
            const Mat middle = withoutGaps(next, telling).row(128);
            for (int z = 0; z < levels; z++)
                for (int c = 0; c < channels; c++) next.ptr<float>(z)[c] /= middle.ptr<float>()[c];
            next = withoutGaps(next, telling);

            const double change = norm(next, response, NORM_L1);
            response = next;
            if (threshold_ > static_cast<float>(change / channels)) break;
        }
        response.copyTo(createOutput(dst, levels, 1, response.type(), {}));
    }

    int getMaxIter() const override { return iterations_; }
    void setMaxIter(int value) override { iterations_ = value; }
    float getThreshold() const override { return threshold_; }
    void setThreshold(float value) override { threshold_ = value; }
    Mat getRadiance() const override { return radiance_; }

private:
    // How many pixels have each value.
    static Mat countValues(const std::vector<Mat>& images) {
        const int channels = images[0].channels();
        std::vector<int64_t> counts(levels * channels);
        for (const Mat& image : images)
            forRuns(
                INT_MAX,
                [&](const auto& data, int n) {
                    for (int x = 0; x < n; x++)
                        for (int c = 0; c < channels; c++) counts[data[0][x * channels + c] * channels + c]++;
                },
                image);
        Mat result(levels, 1, KX_32FC(channels));
        std::copy(counts.begin(), counts.end(), result.ptr<float>());
        return result;
    }

    // Whether a pixel that has the value changes between exposures. One that is black or white in all of them tells
    // nothing, and would make the value darker in every round.
    static Mat tellingValues(const std::vector<Mat>& images) {
        const int channels = images[0].channels();
        Mat telling(levels, 1, KX_8UC(channels), Scalar::all(images.size() == 1));
        for (size_t k = 1; k < images.size(); k++)
            forRuns(
                INT_MAX,
                [&](const auto& data, int n) {
                    for (int x = 0; x < n; x++)
                        for (int i = x * channels, c = 0; c < channels; i++, c++)
                            if (data[0][i] != data[1][i])
                                telling.ptr(data[0][i])[c] = telling.ptr(data[1][i])[c] = true;
                },
                images[0], images[k]);
        return telling;
    }

    void addUp(const Mat& image, float time, Mat& sums) const {
        const int channels = image.channels();
        double* const sum = sums.ptr<double>();  // floats stop growing at some megapixels
        const auto add = [=](const auto& data, int n) {
            const float* const radiance = reinterpret_cast<const float*>(data[1]);
            for (int x = 0; x < n; x++)
                for (int i = x * channels, c = 0; c < channels; i++, c++)
                    sum[data[0][i] * channels + c] += double(time) * radiance[i];
        };
        forRuns(INT_MAX, add, image, radiance_);
    }

    // Fills in the values that no pixel tells about. Between others they lie on a line. Beyond them light goes on as
    // the power of the value that it is there; cameras have 1 to 3.
    static Mat withoutGaps(const Mat& response, const Mat& telling) {
        Mat whole = response.clone();
        for (int c = 0; c < whole.channels(); c++) {
            const auto at = [&](int z) -> float& { return whole.ptr<float>(z)[c]; };
            std::vector<int> known;
            for (int z = 0; z < levels; z++)
                if (at(z) > 0 && telling.ptr(z)[c]) known.push_back(z);
            if (known.empty()) {  // black throughout, which any camera would show
                at(0) = 1.f / 129;
                known.push_back(0);
            }

            const int low = known[known.size() / 4], high = known[known.size() * 3 / 4];
            const float power = math::log(at(high) / at(low)) / math::log((high + 1.f) / (low + 1.f));
            const float likely = std::min(std::max(1.f, power), 3.f);  // 1 for a single value
            const auto goOn = [&](int z, int end) {
                at(z) = at(end) * math::pow((z + 1.f) / (end + 1.f), likely);  // never 0, which has no logarithm
            };
            for (int z = 0; z < known.front(); z++) goOn(z, known.front());
            for (int z = known.back() + 1; z < levels; z++) goOn(z, known.back());
            for (size_t i = 1; i < known.size(); i++)
                for (int a = known[i - 1], b = known[i], z = a + 1; z < b; z++)
                    at(z) = at(a) + (at(b) - at(a)) * static_cast<float>(z - a) / static_cast<float>(b - a);
        }
        return whole;
    }

    int iterations_;
    float threshold_;
    Mat radiance_;
};

}  // namespace

Ptr<CalibrateDebevec> createCalibrateDebevec(int samples, float lambda, bool random) {
    return std::make_shared<CalibrateDebevecImpl>(samples, lambda, random);
}
Ptr<CalibrateRobertson> createCalibrateRobertson(int max_iter, float threshold) {
    return std::make_shared<CalibrateRobertsonImpl>(max_iter, threshold);
}

}  // namespace kx
