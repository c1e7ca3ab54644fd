/*
 * Checks five tone mappers against their formulas written out in double precision. The usual path
 * takes an image from radiance, runs process on it, and builds the expected result in a Picture:
 * stretch to 0..1, take the luminance, map it, put it back with replace, apply gamma, and compare
 * in expectNear. The last tests cover very dark, flat and refused images.
 */
#include <cmath>

#include "kestrix2/imgproc/filtering.hpp"
#include "kestrix2/photo/exposures.hpp"
#include "test.hpp"

using namespace kx;
using namespace kx::test;

namespace {

// Light of very different strengths, with a black and a gray pixel.
Mat radiance(int rows, int cols) {
    // The exponents give strengths from about 0.05 to 20, and the fixed seed gives the same image
    // for the same size. The single pixels set below need at least three rows and three columns.
    Mat m(rows, cols, KX_32FC3);
    RNG(5).fill(m, RNG::UNIFORM, -3, 3);
    exp(m, m);
    m.at<Vec3f>(1, 2) = Vec3f::all(0);
    m.at<Vec3f>(2, 0) = Vec3f::all(7);
    return m;
}

// All channels of an image in double precision, and the luminance of its pixels.
struct Picture {
    // Reads three floats per pixel, row by row, so value i belongs to pixel i / 3 and channel i %
    // 3. The other methods rely on that order.
    explicit Picture(const Mat& m) : size(m.size()) {
        for (int y = 0; y < m.rows; y++)
            for (int x = 0; x < m.cols; x++)
                for (int c = 0; c < 3; c++) values.push_back(m.at<Vec3f>(y, x)[c]);
    }
    // Uses one minimum and maximum for all channels, which keeps gray pixels gray. For values from
    // 2 to 6 and gamma 2, a 3 becomes the root of 1 / 4, which is 0.5. A flat image isn't scaled,
    // as that would divide by 0.
    void stretch(double gamma) {
        const auto [min, max] = std::minmax_element(values.begin(), values.end());
        // Copied before the loop, because min and max point into the values that it overwrites.
        const double low = *min, range = *max - *min;
        for (double& v : values) v = std::pow(range > 0 ? (v - low) / range : v, 1 / gamma);
    }
    std::vector<double> luminance() const {
        std::vector<double> gray;
        for (size_t i = 0; i < values.size(); i += 3)
            gray.push_back(0.299 * values[i] + 0.587 * values[i + 1] + 0.114 * values[i + 2]);
        return gray;
    }
    // Exchanges the luminance and keeps each channel's ratio to it, raised to saturation: 1 keeps
    // the colors, 0 leaves gray. A value of 0.4 at luminance 0.2 becomes 1 at luminance 0.5 with
    // saturation 1. Where the old luminance is 0 there is no ratio, and the pixel turns gray.
    void replace(const std::vector<double>& from, const std::vector<double>& to, double saturation) {
        for (size_t i = 0; i < values.size(); i++) {
            const double old = from[i / 3];
            values[i] = (old == 0 ? 1 : std::pow(values[i] / old, saturation)) * to[i / 3];
        }
    }

    Size size;
    std::vector<double> values;
};

std::vector<double> logarithms(std::vector<double> gray) {
    // The floor keeps black finite, at about -9.2.
    for (double& v : gray) v = std::log(std::max(v, 1e-4));
    return gray;
}
// The way back. What is too dark for a logarithm stays as far below the others as it was.
std::vector<double> luminances(std::vector<double> logs, const std::vector<double>& gray) {
    // A gray of 5e-5 shares the logarithm of 1e-4 and gets half of its result, while 0 gives 0.
    // From 1e-4 on the factor is 1.
    for (size_t i = 0; i < logs.size(); i++) logs[i] = std::exp(logs[i]) * std::min(gray[i] / 1e-4, 1.);
    return logs;
}
double meanOf(const std::vector<double>& v) { return std::accumulate(v.begin(), v.end(), 0.) / double(v.size()); }

// A failed ASSERT leaves only this function, not the test that called it. The sizes come first
// because the loop indexes both lists by the same i.
void expectNear(const Picture& expected, const Mat& m) {
    const Picture actual(m);
    ASSERT_EQ(actual.size, expected.size);
    for (size_t i = 0; i < actual.values.size(); i++) ASSERT_NEAR(actual.values[i], expected.values[i], 3e-5) << i;
}

}  // namespace

TEST(Tonemap, Gamma) {
    for (double gamma : {1., 2.2, 0.5}) {
        const Mat src = radiance(5, 301);
        Mat dst;
        createTonemap(float(gamma))->process(src, dst);
        Picture expected(src);
        expected.stretch(gamma);
        expectNear(expected, dst);
    }
    // The smallest value is 0 to the last bit, whatever it was.
    for (int i = 1; i < 50; i++) {
        Mat m(1, 2, KX_32FC3, Scalar::all(0.1 * i));
        m.at<Vec3f>(1) = Vec3f::all(0.1f * i + 1);
        // Source and destination are the same Mat here. Gamma can't move the ends, as powers of 0
        // and 1 stay what they are.
        createTonemap(2.2f)->process(m, m);
        ASSERT_EQ(m.at<Vec3f>(0), Vec3f::all(0));
        ASSERT_EQ(m.at<Vec3f>(1), Vec3f::all(1));
    }
}

TEST(Tonemap, Drago) {
    const Mat src = radiance(4, 333);
    Mat dst;
    createTonemapDrago(1.8f, 0.7f, 0.85f)->process(src, dst);

    Picture expected(src);
    expected.stretch(1);
    std::vector<double> gray = expected.luminance(), mapped;
    // The geometric mean, which a few very bright pixels raise less than they would a plain one.
    const double average = std::exp(meanOf(logarithms(gray)));
    for (double& v : gray) v /= average;
    const double max = *std::max_element(gray.begin(), gray.end());
    // The base of the logarithm grows with brightness, from 2 for black to 2 + 8 = 10 for the
    // brightest pixel.
    for (double v : gray)
        mapped.push_back(std::log(v + 1) / std::log(2 + 8 * std::pow(v / max, std::log(0.85) / std::log(0.5))));
    // gray was divided by the average and the values were not, so all ratios are too large by the
    // same factor. The stretch that follows removes it.
    expected.replace(gray, mapped, 0.7);
    expected.stretch(1.8);
    expectNear(expected, dst);
}

TEST(Tonemap, Durand) {
    const Mat src = radiance(20, 31);
    Mat dst;
    createTonemapDurand(1.5f, 3, 0.8f, 2, 1.5f)->process(src, dst);

    Picture expected(src);
    expected.stretch(1);
    const std::vector<double> gray = expected.luminance(), logs = logarithms(gray);
    Mat base, image(logs, true);
    // The logarithms form one column of 620 entries; 20 rows of 31 give them the shape of the
    // image again.
    image.reshape(1, 20).convertTo(image, KX_32F);
    bilateralFilter(image, base, -1, 2, 1.5);
    double min, max;
    minMaxLoc(base, &min, &max);
    std::vector<double> mapped = logs;
    // Adding base * (k - 1) is the same as (log - base) + k * base: the detail stays and only the
    // base is scaled. A base spanning 6 has k = 3 / 6 and ends up spanning 3.
    for (size_t i = 0; i < logs.size(); i++)
        mapped[i] += base.at<float>(int(i) / 31, int(i) % 31) * (3 / (max - min) - 1);
    expected.replace(gray, luminances(mapped, gray), 0.8);
    // Only gamma here and no second stretch, so the result isn't brought back to 0..1.
    for (double& v : expected.values) v = std::pow(v, 1 / 1.5);
    expectNear(expected, dst);

    // Less contrast than that stays as it is.
    Mat plain;
    createTonemap()->process(src, plain);
    // With the floor of 1e-4 the logarithms span at most about 9.2, so a contrast of 99 would
    // widen them; the result has to equal the plain one instead.
    createTonemapDurand(1, 99)->process(src, dst);
    EXPECT_LE(norm(dst, plain, NORM_INF), 1e-6);
}

TEST(Tonemap, Reinhard) {
    const double adaptations[][2] = {{1, 0}, {0, 1}, {0.3, 0.6}};
    for (const auto& [light, color] : adaptations) {
        const Mat src = radiance(3, 600);
        Mat dst;
        createTonemapReinhard(1.2f, 0.5f, float(light), float(color))->process(src, dst);

        Picture expected(src);
        expected.stretch(1);
        const std::vector<double> gray = expected.luminance(), logs = logarithms(gray);
        const auto [min, max] = std::minmax_element(logs.begin(), logs.end());
        // The fraction says how far the mean lies below the brightest logarithm, from 0 to 1, so
        // power stays between 0.3 and 1. A mean halfway gives about 0.57.
        const double power = 0.3 + 0.7 * std::pow((*max - meanOf(logs)) / (*max - *min), 1.4);
        double means[3] = {};
        for (size_t i = 0; i < expected.values.size(); i++) means[i % 3] += expected.values[i] / double(gray.size());
        for (size_t i = 0; i < expected.values.size(); i++) {
            double& v = expected.values[i];
            // color blends between the channel itself and the luminance, and light between this
            // pixel and the whole image. gray and means were taken before the loop, so overwriting
            // v doesn't disturb them.
            const double own = color * v + (1 - color) * gray[i / 3];
            const double global = color * means[i % 3] + (1 - color) * meanOf(gray);
            const double a = std::pow(std::exp(-0.5) * (light * own + (1 - light) * global), power);
            // With light = 1 the black pixel has a = 0 and v = 0, which would be 0 / 0.
            v = a + v == 0 ? 0 : v / (a + v);
        }
        expected.stretch(1.2);
        expectNear(expected, dst);
    }
}

TEST(Tonemap, Mantiuk) {
    Mat disc(16, 31, KX_32FC3);  // soft, and brightest in the middle
    for (int y = 0; y < 16; y++)
        for (int x = 0; x < 31; x++)
            disc.at<Vec3f>(y, x) = Vec3f::all(float(std::exp(-(std::pow(x - 15, 2) + std::pow(y - 7.5, 2)) / 8)));
    for (const Mat& src : {disc, radiance(20, 31)}) {
        Mat dst;
        createTonemapMantiuk(1.5f, 0.7f, 0.8f)->process(src, dst);
        Picture expected(src);
        expected.stretch(1);
        const std::vector<double> gray = expected.luminance();
        std::vector<double> mapped = logarithms(gray);
        // One factor for all logarithms, about 0.43, shrinks every contrast alike: a ratio of 10
        // between two pixels becomes about 2.7. A constant offset wouldn't matter, since the final
        // stretch cancels it.
        for (double& v : mapped) v *= std::pow(0.7, 1 / 0.4185);
        expected.replace(gray, luminances(mapped, gray), 0.8);
        expected.stretch(1.5);
        expectNear(expected, dst);
    }
    Mat dst;
    EXPECT_ERROR(-215, "fabs(dprod) > 0", createTonemapMantiuk()->process(Mat(8, 8, KX_32FC3, Scalar::all(1)), dst));
    EXPECT_TRUE(dst.empty());
}

TEST(Tonemap, BlackStaysBlackAndDarkPlacesDark) {
    constexpr int height = 20;
    Mat src = Mat::zeros(8 * height, 9, KX_32FC3);
    // Band 0 is black and the others rise from 1e-6 to 1 by tens. Bands 1 and 2 lie below the
    // floor of 1e-4, so they differ in the result only if what the floor hides is restored, as
    // luminances does.
    for (int i = 1; i < 8; i++) src.rowRange(i * height, (i + 1) * height).setTo(Scalar::all(std::pow(10, i - 7)));
    const Ptr<Tonemap> both[] = {createTonemapDurand(2.2f), createTonemapMantiuk(2.2f)};
    for (const Ptr<Tonemap>& tonemap : both) {
        Mat dst;
        tonemap->process(src, dst);
        // Reads the middle of a band, ten rows from where it starts, to keep clear of its
        // neighbours.
        const auto level = [&](int i) { return dst.at<Vec3f>(i * height + height / 2, 4)[1]; };
        EXPECT_EQ(level(0), 0);
        for (int i = 1; i < 8; i++) EXPECT_GT(level(i), level(i - 1)) << i;
    }
}

TEST(Tonemap, FlatImagesAndWrongOnes) {
    const Ptr<Tonemap> all[] = {createTonemap(2), createTonemapDrago(), createTonemapDurand(), createTonemapReinhard(),
                                createTonemapMantiuk()};
    for (const Ptr<Tonemap>& tonemap : all) {
        Mat dst;
        EXPECT_ERROR(-215, "!src.empty()", tonemap->process(Mat(), dst));
        EXPECT_ERROR(-215, "src.dims <= 2 && src.channels() == 3", tonemap->process(Mat(4, 4, KX_32F, Scalar(1)), dst));
        EXPECT_TRUE(dst.empty());
        // The last entry is Mantiuk, which refuses flat images, as its own test shows. The index
        // has to follow the order of the list.
        if (tonemap == all[4]) continue;
        tonemap->process(Mat(4, 4, KX_8UC3, Scalar::all(1)), dst);
        EXPECT_EQ(dst.type(), KX_32FC3);
        // A flat image makes ranges 0, so a division by one would show up here as NaN or infinity.
        EXPECT_TRUE(checkRange(dst));
    }
    Mat dst;
    EXPECT_ERROR(-215, "max > 0", createTonemapDrago()->process(Mat::zeros(4, 4, KX_32FC3), dst));
}
