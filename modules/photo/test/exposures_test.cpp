/*
 * Checks what turns pictures of several exposure times into one: merging them to light, finding
 * the response of a camera, fusing without times, aligning shifted pictures and storing the
 * settings. Merging, calibration and alignment start from a scene of known light that photograph()
 * turns into pictures, and the result has to lead back to that light, response or shift. Fusion is
 * compared with a plain version in whole arrays. The shared times ascend; tests that need another
 * order or other times bring their own.
 */
#include <climits>
#include <cmath>

#include "kestrix2/imgproc/color.hpp"
#include "kestrix2/imgproc/drawing.hpp"
#include "kestrix2/imgproc/filtering.hpp"
#include "kestrix2/imgproc/geometry.hpp"
#include "kestrix2/photo/exposures.hpp"
#include "kestrix2/photo/hal/exposures.hpp"
#include "storages.hpp"
#include "test.hpp"

using namespace kx;
using namespace kx::test;

namespace {

// What a camera with this response makes of a scene at each exposure time.
template <class Response>
std::vector<Mat> photograph(const Mat& scene, const std::vector<float>& times, Response response) {
    // response gets light multiplied by time and returns a pixel value, which is rounded and cut
    // to 0 to 255. Light that is cut off there has to be found again from the other times. Images
    // come in the order of times.
    std::vector<Mat> images;
    for (const float t : times) {
        Mat image(scene.size(), KX_8UC(scene.channels()));
        for (int y = 0; y < scene.rows; y++)
            for (int i = 0; i < scene.cols * scene.channels(); i++)
                image.ptr(y)[i] = saturate_cast<uchar>(response(scene.ptr<float>(y)[i] * t));
        images.push_back(image);
    }
    return images;
}

// Soft shades of light, stronger to the right.
Mat softScene(int rows, int cols, int cn) {
    // Light runs from about exp(-0.5) = 0.6 at the left to nearly exp(4.5) = 90 at the right. The
    // sine varies it from row to row and, through c, between channels, so that these aren't copies
    // of each other.
    Mat scene(rows, cols, KX_32FC(cn));
    for (int y = 0; y < rows; y++)
        for (int x = 0; x < cols; x++)
            for (int c = 0; c < cn; c++)
                scene.ptr<float>(y)[x * cn + c] = std::exp(4.f * x / cols + 0.5f * std::sin(0.3f * y + c));
    return scene;
}

const std::vector<float> times = {0.25f, 1, 3};

}  // namespace

TEST(Exposures, MergesFindTheLight) {
    // Not sorted, so a merge can't take the first image for the darkest, which is images[1].
    const std::vector<float> mixed = {3, 0.25f, 1};
    for (int cn : {1, 3, 4}) {
        Mat scene = softScene(7, 603, cn), response(256, 1, KX_32FC(cn)), dst;
        // Even at the shortest time this asks for a value of 25000, so it is white in each image.
        scene.col(1) = Scalar::all(1e4);  // the sun
        scene.col(2) = Scalar::all(0);
        std::vector<Mat> images = photograph(scene, mixed, [](float light) { return 10 * light; });
        // By itself a 2 at time 0.25 would mean a light of 0.2 / 0.25 = 0.8. The black of the
        // longer times has to prevail to get below the 0.25 asked for.
        images[1].col(2) = Scalar::all(2);  // noise
        // One pixel goes on each side, hence y + 1 and i + cn where the scene is read again.
        for (Mat& image : images) image = inner(image);
        // The inverse of the camera above: value z means a light of z / 10. Black gets 0.05, since
        // 0 has no logarithm.
        for (int z = 0; z < 256; z++) response.row(z) = Scalar::all(std::max(z / 10., 0.05));
        response.row(255) = Scalar::all(400);  // as calibrations find it
        for (const Ptr<MergeExposures>& merging :
             {Ptr<MergeExposures>(createMergeDebevec()), Ptr<MergeExposures>(createMergeRobertson())}) {
            const bool isRobertson = std::dynamic_pointer_cast<MergeRobertson>(merging) != nullptr;
            // One channel is refused by this merge, as Refusals shows, so it is tried with three.
            if (cn != 3 && isRobertson) continue;
            // The other counts a channel that is cut off as much as those beside it.
            const double tolerance = cn == 1 || isRobertson ? 0.1 : 0.2;
            merging->process(images, dst, mixed, response);
            ASSERT_EQ(dst.type(), KX_32FC(cn));
            for (int y = 0; y < dst.rows; y++)
                for (int i = 0; i < dst.cols * cn; i++) {
                    // The strongest light that can be told apart is 255 / 10 / 0.25 = 102. The sun
                    // has to come out as that, in spite of the 400 in the last row of the
                    // response.
                    const float light = scene.ptr<float>(y + 1)[i + cn], found = dst.ptr<float>(y)[i];
                    if (light == 0)
                        ASSERT_LT(found, 0.25);
                    else
                        ASSERT_NEAR(found, std::min(light, 102.f), tolerance * found) << y << ", " << i;
                }
        }
    }
    // A wall keeps its color where the response isn't exact, and the sun is white and the brightest place where it is
    // uneven.
    Mat scene(1, 60, KX_32FC3), response(256, 1, KX_32FC3), dst;
    // Light rises from 0.05 to nearly 350, where all channels are white at each time.
    for (int x = 0; x < 60; x++) scene.at<Vec3f>(x) = Vec3f(1, 0.7f, 0.4f) * std::exp(0.15f * x - 3);
    std::vector<Mat> images = photograph(scene, times, [](float light) { return 100 * std::pow(light, 0.45f); });
    createMergeDebevec()->process(images, dst, times);
    // Without a response the merge takes values for light, so the ratios are those of the values:
    // 0.7 to the power of 0.45 = 0.85 and not 0.7. The brighter half is left out, as more and more
    // of it is cut off.
    for (int x = 0; x < 30; x++) {
        const Vec3f found = dst.at<Vec3f>(x);
        EXPECT_NEAR(found[1] / found[0], std::pow(0.7, 0.45), 0.03) << x;
        EXPECT_NEAR(found[2] / found[0], std::pow(0.4, 0.45), 0.03) << x;
    }
    for (int z = 0; z < 256; z++) response.row(z) = Scalar::all(std::pow((z + 1) / 129., 2.2));
    // The end of the curve is bent: 254 now means less light than 253, and 255 something else in
    // each channel. Taken as it stands, this would tint the sun or let a neighbour outshine it.
    response.at<Vec3f>(254) *= 0.8f;
    response.at<Vec3f>(255) = Vec3f(400, 9, 20);
    for (const Ptr<MergeExposures>& merging :
         {Ptr<MergeExposures>(createMergeDebevec()), Ptr<MergeExposures>(createMergeRobertson())}) {
        merging->process(images, dst, times, response);
        const Vec3f sun = dst.at<Vec3f>(59);
        EXPECT_LT(norm(sun - Vec3f::all(sun[0])), 1e-4 * sun[0]);
        for (int x = 0; x < 59; x++)
            for (int c = 0; c < 3; c++) EXPECT_LE(dst.at<Vec3f>(x)[c], sun[c]) << x;
    }
    // Without a response values are light, and black is as good as 1. Times may be of any type.
    createMergeDebevec()->process(std::vector<Mat>{Mat(1, 2, KX_8U, Scalar(0))}, dst, std::vector<int>{2});
    EXPECT_NEAR(dst.at<float>(0), 0.5, 1e-6);
    // In a given one, values without light are as good as the next that has some.
    images = {Mat(1, 2, KX_8UC3, Scalar::all(2))};
    images[0].col(1) = Scalar::all(100);
    for (const int depth : {KX_32F, KX_64F}) {
        linearResponse(3).convertTo(response, depth);
        // Value 2 has no light in this curve, so it takes that of 5, the first row after the
        // zeros. At 100 the middle channel alone is without light and takes 101, while the others
        // keep 100.
        response.rowRange(0, 5) = Scalar();
        response.row(100) = Scalar(100, 0, 100);
        createMergeDebevec()->process(images, dst, std::vector<float>{1}, response);
        EXPECT_LT(norm(dst, Mat_<Vec3f>{{Vec3f(5, 5, 5), Vec3f(100, 101, 100)}}), 1e-3) << dst;
    }
}

TEST(Exposures, Refusals) {
    const Ptr<MergeDebevec> merging = createMergeDebevec();
    // The response is one row short of the 256 needed.
    const Mat image(4, 4, KX_8UC3, Scalar::all(1)), response(255, 1, KX_32FC3, Scalar::all(1));
    const std::vector<Mat> two{image, image};
    const std::vector<float> one{1}, both{1, 2};
    Mat dst;
    EXPECT_ERROR(-215, "images.size() == times.total()", merging->process(two, dst, one));
    // No images and no times agree in number, so the first check passes and the next has to catch
    // it.
    EXPECT_ERROR(-215, "!images.empty()", merging->process(std::vector<Mat>(), dst, std::vector<float>()));
    EXPECT_ERROR(-215, "images[i].cols == width && images[i].rows == height",
                 merging->process(std::vector<Mat>{image, image.row(0)}, dst, both));
    EXPECT_ERROR(-215, "images[i].type() == type",
                 merging->process(std::vector<Mat>{image, Mat(4, 4, KX_8U)}, dst, both));
    EXPECT_ERROR(-215, "images[0].depth() == KX_8U", merging->process(std::vector<Mat>{Mat(4, 4, KX_16U)}, dst, one));
    EXPECT_ERROR(-215, "log_response.rows == LDR_SIZE && log_response.cols == 1 && log_response.channels() == channels",
                 merging->process(two, dst, both, response));
    EXPECT_ERROR(-215,
                 "(lutcn == cn || lutcn == 1) && _lut.total() == 256 && _lut.isContinuous() && "
                 "(depth == KX_8U || depth == KX_8S)",
                 createMergeRobertson()->process(std::vector<Mat>{Mat(4, 4, KX_8U)}, dst, one));
    EXPECT_ERROR(-215, "channels == 1 || channels == 3",
                 createMergeMertens()->process(std::vector<Mat>{Mat(4, 4, KX_8UC2)}, dst));
    // A merge took ints for times above, but calibration insists on floats.
    EXPECT_ERROR(-215, "times.type() == KX_32FC1",
                 createCalibrateDebevec()->process(two, dst, std::vector<double>{1, 2}));
    EXPECT_ERROR(-215, "channels >= 1 && channels <= 3",
                 createCalibrateRobertson()->process(std::vector<Mat>{Mat(4, 4, KX_8UC4)}, dst, one));
    // Zero samples give no points to measure at.
    EXPECT_ERROR(-215, "0 < x_points && x_points <= cols", createCalibrateDebevec(0)->process(two, dst, both));
    EXPECT_TRUE(dst.empty());
}

TEST(Exposures, CalibrationFindsTheResponse) {
    const auto response = [](float light) { return 30 * std::pow(light, 0.6f); };
    const std::vector<Mat> images = photograph(softScene(60, 200, 3), times, response);
    const std::vector<Mat> gray = photograph(softScene(60, 200, 1), times, response);
    // Curves are scaled to 1 at value 128, so the light of a value is divided by that of 128. For
    // 255 this gives 255 / 128 to the power of 1 / 0.6 = 3.15.
    const double scale = std::pow(30 / 128., 1 / 0.6);
    const struct {
        Ptr<CalibrateCRF> calibration;
        // A reference to one of the two vectors above, which have to outlive the table.
        const std::vector<Mat>& images;
    } cases[] = {{createCalibrateDebevec(30, 10), gray},
                 {createCalibrateDebevec(40, 10, true), gray},
                 {createCalibrateDebevec(300, 10), images},
                 {createCalibrateRobertson(200, 1e-4f), images}};
    for (const auto& c : cases) {
        Mat found;
        c.calibration->process(c.images, found, times);
        ASSERT_EQ(found.type(), KX_32FC(c.images[0].channels()));
        // Now there is one row for each value and one column for each channel.
        found = found.reshape(1);
        for (int i = 0; i < found.cols; i++) {
            EXPECT_NEAR(found.at<float>(128, i), 1, 1e-4);
            // Dark values are left out, where one level of rounding is a large part of the light.
            for (int z = 40; z < 255; z += 7) {
                const double light = std::pow(z / 30., 1 / 0.6) * scale;
                EXPECT_NEAR(found.at<float>(z, i), light, 0.06 * light) << z;
            }
        }
    }
    // Two exposures of a dim room with a bright window leave a gap.
    Mat room = softScene(60, 200, 1) / 100;
    // The dim part gives values up to 35 at time 4, the window none below 134 at time 1. Nothing
    // is measured in between, so the curve has to be carried across by its smoothness, and 20
    // percent are allowed instead of 6.
    room.colRange(150, 200) *= 100;
    const std::vector<float> two = {1, 4};
    Mat curve;
    createCalibrateDebevec(50, 5)->process(photograph(room, two, response), curve, two);
    for (int z = 20; z < 256; z += 5) {
        const double light = std::pow(z / 30., 1 / 0.6) * scale;
        EXPECT_NEAR(curve.at<float>(z), light, 0.2 * light) << z;
    }
    // So does what no exposure tells about: all even values, those from 216 on, and what is black or white in all.
    const std::vector<float> shorter = {0.25f, 0.5f, 1};
    // The brightest light is 0.3 * 88 = 26.5, which at time 1 gives 214. Setting the lowest bit
    // makes that 215, the highest value besides the white row.
    std::vector<Mat> odd = photograph(softScene(60, 200, 3) * 0.3, shorter, response);
    for (Mat& image : odd) {
        image |= Scalar::all(1);
        image.row(0) = Scalar::all(0);
        image.row(1) = Scalar::all(255);
    }
    Mat whole, once;
    // A threshold of 1000 is met after one round, so the result has to equal that of a calibration
    // limited to one round.
    createCalibrateRobertson(30, 1000)->process(odd, whole, shorter);  // content with the first round
    createCalibrateRobertson(1)->process(odd, once, shorter);
    EXPECT_TRUE(same(whole, once));
    createCalibrateRobertson()->process(odd, whole, shorter);
    // Value 0 occurs just where a pixel is black at each time, and still it must get some light.
    EXPECT_GT(whole.at<Vec3f>(0)[0], 1e-5);
    // Steps of 5 hit even values as well, which occur in no picture, and go past 215.
    for (int z = 40; z < 256; z += 5) {
        const double light = std::pow(z / 30., 1 / 0.6) * scale;
        EXPECT_NEAR(whole.at<Vec3f>(z)[1], light, 0.06 * light) << z;
    }
    for (Mat& image : odd) image &= Scalar(0, 255, 255);
    createCalibrateRobertson()->process(odd, whole, shorter);  // no blue at all
    // Nothing may be infinite or not a number, and each entry has to lie between 1e-7 and 100,
    // even for the channel that was cleared.
    EXPECT_TRUE(checkRange(whole, true, nullptr, 1e-7, 100));

    // A scene many times over tells the same as once.
    std::vector<Mat> tiles = photograph(softScene(10, 10, 3), times, [](float light) { return 30 * std::sqrt(light); });
    createCalibrateRobertson(3)->process(tiles, once, times);
    for (Mat& image : tiles) image = repeat(image, 60, 60);
    createCalibrateRobertson(3)->process(tiles, whole, times);
    EXPECT_LT(norm(whole, once, NORM_INF), 1e-4);

    const std::vector<Mat> white(2, Mat(9, 9, KX_8U, Scalar(255)));
    // The smoothness alone is left to shape the curve, which gives a straight line with (128 + 1)
    // / 129 = 1 at 128.
    createCalibrateDebevec(20)->process(white, whole, std::vector<float>{1, 2});  // tells nothing
    EXPECT_LT(norm(whole, (linearResponse(1) + 1) / 129, NORM_INF), 1e-3);
    // With a smoothness of 0 nothing ties a value to the next one, and the curve is 1 throughout.
    createCalibrateDebevec(20, 0)->process(white, whole, std::vector<float>{1, 2});  // nor do neighbours
    EXPECT_TRUE(same(whole, Mat(256, 1, KX_32F, Scalar(1))));

    // Before a calibration there is no radiance to return.
    EXPECT_EQ(createCalibrateRobertson()->getRadiance().rows, 0);
    // Without any round the curve is the one that calibration starts from, where 64 means 64 / 128
    // = 0.5.
    const Ptr<CalibrateRobertson> none = createCalibrateRobertson(0);
    Mat found;
    none->process(images, found, times);
    EXPECT_EQ(found.at<Vec3f>(64), Vec3f::all(0.5f));
}

TEST(Exposures, Fusion) {
    // Step by step, with whole arrays.
    const auto fuse = [](const std::vector<Mat>& images, float contrastPower, float saturation, float exposure,
                         int top) {
        const int cn = images[0].channels();
        std::vector<Mat> weights;
        Mat total = Mat::zeros(images[0].size(), KX_32F), up;
        for (const Mat& image : images) {
            Mat v, gray, weight;
            image.convertTo(v, KX_64F, 1 / 255.);
            transform(v, gray, cn == 3 ? Mat_<double>({{0.299, 0.587, 0.114}}) : Mat_<double>::ones(1, 1));
            // The border mirrors the picture without repeating its edge and moves gray by one
            // pixel, hence the + 1 in g.
            copyMakeBorder(gray, gray, 1, 1, 1, 1, BORDER_REFLECT_101);
            weight.create(v.size(), KX_32F);
            for (int y = 0; y < v.rows; y++)
                for (int x = 0; x < v.cols; x++) {
                    const double* const p = v.ptr<double>(y) + x * cn;
                    const auto g = [&](int dy, int dx) { return gray.at<double>(y + 1 + dy, x + 1 + dx); };
                    const double contrast = std::abs(g(-1, 0) + g(1, 0) + g(0, -1) + g(0, 1) - 4 * g(0, 0));
                    double mean = 0, deviation = 0, good = 1;
                    for (int c = 0; c < cn; c++) mean += p[c] / cn;
                    // The sum is not divided by the number of channels, so the root taken below is
                    // longer than a standard deviation.
                    for (int c = 0; c < cn; c++) deviation += (p[c] - mean) * (p[c] - mean);
                    // A bell curve around middle gray: 0.08 is 2 * 0.2 * 0.2, so its width is 0.2.
                    // The channels multiply, and one that is far too dark or bright spoils the
                    // pixel.
                    for (int c = 0; c < cn; c++) good *= std::exp(-(p[c] - 0.5) * (p[c] - 0.5) / 0.08);
                    // A power of 0 turns a measure off, since pow(0, 0) is 1. The tiny addend
                    // keeps total above 0 where no picture has any weight, so that dividing by it
                    // gives equal shares.
                    weight.at<float>(y, x) = float(std::pow(contrast, contrastPower) * std::pow(good, exposure) *
                                                       (cn == 3 ? std::pow(std::sqrt(deviation), saturation) : 1) +
                                                   1e-12f);
                }
            weights.push_back(weight);
            total += weight;
        }
        std::vector<Mat> result(top + 1), details, shares;
        for (size_t i = 0; i < images.size(); i++) {
            Mat v;
            images[i].convertTo(v, KX_32F, 1 / 255.);
            buildPyramid(v, details, top);
            // The shares of all pictures add up to 1 at each pixel, and smoothing and shrinking
            // keep it that way.
            buildPyramid(weights[i] / total, shares, top);
            // The order matters: level l needs level l + 1 while that is still a smaller picture,
            // before it is turned into a difference itself.
            for (int l = 0; l <= top; l++) {
                if (l < top) {
                    pyrUp(details[l + 1], up, details[l].size());
                    details[l] = details[l] - up;
                }
                // up is used again, now for the share repeated in each channel. After the loop it
                // still holds that of the coarsest level, which the correction below needs.
                merge(std::vector<Mat>(cn, shares[l]), up);
                result[l] = i ? Mat(result[l] + details[l].mul(up)) : Mat(details[l].mul(up));
            }
            Mat light;
            // Each channel gets 0.9 times the mean of the channels, a gray version of the coarsest
            // level.
            transform(details[top], light, Mat(cn, cn, KX_64F, Scalar(0.9 / cn)));
            // Where a picture has less than its average share, some of its brightness is added,
            // and where it has more, some is taken off. Shares and averages both sum to 1 over the
            // pictures, so equal pictures cancel out and change nothing.
            result[top] += light.mul(Scalar::all(mean(shares[0])[0]) - up);
        }
        // Goes down from the coarsest level, as each one has to be complete before it is enlarged
        // and added to the next finer one.
        for (int l = top; l > 0; l--) {
            pyrUp(result[l], up, result[l - 1].size());
            result[l - 1] += up;
        }
        return result[0];
    };
    // top says how often the picture is halved: a shorter side of 64 gives 2 and one of 63 still
    // 1, while very few rows give 0. Powers of 0 and 0.5 and a single channel are among the cases.
    const struct {
        int rows, cols, cn, top;
        float contrast, saturation, exposure;
    } cases[] = {{67, 130, 3, 2, 1, 1, 0},   {64, 130, 3, 2, 1, 1, 1}, {40, 33, 3, 1, 0.5f, 0, 2},
                 {63, 70, 1, 1, 1, 1, 1.5f}, {1, 40, 3, 0, 0, 1, 1},   {2, 3, 3, 0, 0, 0, 0}};
    for (const auto& c : cases) {
        std::vector<Mat> images;
        for (int i = 0; i < 3; i++) images.push_back(inner(noise({c.rows + 2, c.cols + 2}, KX_8UC(c.cn), i)));
        Mat dst;
        createMergeMertens(c.contrast, c.saturation, c.exposure)->process(images, dst);
        const Mat expected = fuse(images, c.contrast, c.saturation, c.exposure, c.top);
        EXPECT_LT(norm(dst, expected, NORM_INF), 2e-5) << c.rows << " x " << c.cols;
        // 257 takes 255 to 65535. The loop replaces images, so the integers are made from the half
        // floats, which hold 0 to 255 exactly.
        for (const auto& [depth, scale] : {std::pair(KX_16F, 1), {KX_16U, 257}}) {  // the same pictures
            for (Mat& image : images) image.convertTo(image, depth, scale);
            createMergeMertens(c.contrast, c.saturation, c.exposure)->process(images, dst);
            EXPECT_LT(norm(dst, expected, NORM_INF), 2e-5) << c.rows << " x " << c.cols;
        }
    }
    // Gray slopes have no color, tinted ones no contrast, and rounding passes for neither.
    for (int tint : {0, 20}) {
        std::vector<Mat> images;
        for (int i = 0; i < 3; i++) {
            images.emplace_back(67, 130, KX_8UC3);
            // The largest value is 30 + 40 + 129 = 199, so nothing is cut off and the slopes stay
            // even. Inside them a measure is exactly 0, and an error in the last digit would
            // outweigh the 1e-12 that decides there.
            for (int y = 0; y < 67; y++)
                for (int x = 0; x < 130; x++)
                    for (int c = 0; c < 3; c++)
                        images[i].ptr(y)[3 * x + c] = saturate_cast<uchar>(30 * i + tint * c + (i == 1 ? x : y));
        }
        Mat dst;
        createMergeMertens()->process(images, dst);
        EXPECT_LT(norm(dst, fuse(images, 1, 1, 1, 2), NORM_INF), 2e-5) << tint;
    }

    // A large window in a dark room keeps its clouds.
    const Rect window(40, 30, 80, 60);
    Mat scene(120, 160, KX_32FC3), dst, clouds;
    for (int y = 0; y < 120; y++)
        for (int x = 0; x < 160; x++)
            for (int c = 0; c < 3; c++)
                scene.ptr<float>(y)[3 * x + c] =
                    (window.contains(Point(x, y)) ? 30 : 1) * (1 + 0.1f * std::sin(0.3f * (x + y) + c));
    // The window has about 30 times the light. At time 0.25 that gives a value of 80 * sqrt(7.5) =
    // 219, at 1 already 438, which is cut to white. Its clouds are thus found in the darkest
    // picture alone.
    const std::vector<Mat> images = photograph(scene, times, [](float light) { return 80 * std::sqrt(light); });
    createMergeMertens()->process(images, dst);
    dst(window).convertTo(clouds, KX_8U, 255);
    Scalar average, deviation;
    meanStdDev(clouds, average, deviation);
    EXPECT_GT(deviation[0], 6);  // 8 in the darkest exposure
}

TEST(Exposures, Alignment) {
    Mat scene(160, 200, KX_32FC3, Scalar::all(10));
    // One generator serves the whole test, so an added or removed draw changes the boxes, stars
    // and grain of what comes after it.
    RNG random(3);
    for (int i = 0; i < 200; i++) {
        const Rect box(random.uniform(0, 180), random.uniform(0, 140), random.uniform(3, 60), random.uniform(3, 60));
        scene(box & Rect(Point(), scene.size())).setTo(Scalar::all(random.uniform(1., 50.)));
    }
    std::vector<Mat> images, dst;
    const Point shifts[] = {{7, -5}, {0, 0}, {-9, 12}};
    for (int i = 0; i < 3; i++) {
        // Views start between 11 and 27 in x and between 15 and 32 in y, so they stay inside the
        // scene. Each has its own time as well, so alignment can't rely on equal brightness.
        const Mat view = scene(Rect(Point(20, 20) + shifts[i], Size(160, 120)));
        images.push_back(photograph(view, {times[i]}, [](float light) { return 2.5f * light; })[0]);
    }
    const Ptr<AlignMTB> align = createAlignMTB(4, 4, false);
    align->process(images, dst);
    ASSERT_EQ(dst.size(), 3u);
    // The middle picture is what the others are aligned to, and it is handed on without a copy.
    EXPECT_EQ(dst[1].data, images[1].data);
    Mat moved;
    for (int i : {0, 2}) {
        align->shiftMat(images[i], moved, shifts[i]);
        EXPECT_TRUE(same(moved, dst[i])) << i;
    }
    // moved still holds the last picture, shifted by (-9, 12). Its pixel (12, 0) comes from (0,
    // 9), while column 151 would need column 160, which doesn't exist and is filled with black.
    EXPECT_EQ(moved.at<Vec3b>(119, 151), Vec3b());
    EXPECT_EQ(moved.at<Vec3b>(12, 0), images[2].at<Vec3b>(0, 9));
    align->setCut(true);
    align->process(images, dst);
    // What isn't covered by each picture is cut: 7 + 9 = 16 columns and 5 + 12 = 17 rows.
    for (const Mat& image : dst) EXPECT_EQ(image.size(), Size(160 - 16, 120 - 17));

    // What stands still stays, however little there is to see beside the noise, and nothing moves to a side for it.
    Mat sky(120, 160, KX_32F, Scalar(100)), horizon = sky.clone(), stars = sky / 5;
    horizon.rowRange(55, 120) = Scalar(40);
    Mat higher = horizon.clone();
    // The horizon is now at row 50 instead of 55, so this picture has to go down by 5 to fit the
    // other.
    higher.rowRange(50, 55) = Scalar(40);
    for (int i = 0; i < 30; i++) stars.at<float>(random.uniform(0, 120), random.uniform(0, 160)) = 200;
    // Both pictures get grain of their own, so it can't be used for matching. The shift returned
    // is the one that brings the second onto the first.
    const auto shiftOf = [&](const Mat& first, const Mat& second, int deviation) {
        Mat grain(120, 160, KX_32F), taken[2];
        for (int i = 0; i < 2; i++) {
            random.fill(grain, RNG::NORMAL, 0, deviation);
            add(i == 0 ? first : second, grain, taken[i], noArray(), KX_8U);
        }
        return createAlignMTB()->calculateShift(taken[0], taken[1]);
    };
    for (const Mat& picture : {sky, horizon, stars})
        for (const int deviation : {0, 4}) EXPECT_EQ(shiftOf(picture, picture, deviation), Point()) << deviation;
    EXPECT_EQ(shiftOf(horizon, higher, 8), Point(0, 5));
    EXPECT_EQ(shiftOf(higher, horizon, 8), Point(0, -5));

    // Gravel has no larger shapes to go by.
    Mat gravel(140, 180, KX_32F);
    random.fill(gravel, RNG::NORMAL, 100, 40);
    // The second view starts 7 further right and 5 higher, and that difference is the shift
    // expected.
    EXPECT_EQ(shiftOf(gravel(Rect(10, 10, 160, 120)), gravel(Rect(17, 5, 160, 120)), 4), Point(7, -5));

    // In smaller versions the means of hard edges are as bright as the median, and tell nothing.
    Mat boxes(430, 430, KX_8U, Scalar(50));
    rectangle(boxes, Rect(95, 15, 335, 200), Scalar(120), FILLED);
    rectangle(boxes, Rect(148, 115, 200, 266), Scalar(200), FILLED);
    for (int y = 1; y < 9; y++)
        EXPECT_EQ(createAlignMTB()->calculateShift(boxes(Rect(9, 9, 400, 400)), boxes(Rect(11, 9 + y, 400, 400))),
                  Point(2, y));
    // Two bits allow steps of 1 + 2 = 3 at most, so of the true shift (2, 8) the second part ends
    // at 3.
    EXPECT_EQ(createAlignMTB(2)->calculateShift(boxes(Rect(9, 9, 400, 400)), boxes(Rect(11, 17, 400, 400))),
              Point(2, 3));

    // Below a bright sky, which is white in the other picture.
    Mat light;
    extractChannel(scene, light, 0);
    // The sky takes the upper 90 of the 120 rows of the first view. Multiplied by 6, much of it is
    // cut to white, so the ground has to settle the shift.
    light.rowRange(0, 110) *= 4;
    const Mat dim = light(Rect(20, 20, 160, 120)), bright = light(Rect(30, 22, 160, 120)) * 6;
    EXPECT_EQ(shiftOf(dim, bright, 1), Point(10, 2));
    EXPECT_EQ(shiftOf(bright, dim, 1), Point(-10, -2));

    // A fence before fields is moved by no period too many, and snow that has nearly no dark places as well.
    Mat fence(100, 100, KX_8U), fields(100, 100, KX_8U);
    for (int y = 0; y < 100; y++)
        for (int x = 0; x < 100; x++) {
            // Posts of 3 pixels repeat after 8, so shifts of -7 or 9 would fit them just as well
            // as 1. The patches between them tell which is right.
            fence.at<uchar>(y, x) = uchar(x % 8 < 3 ? 200 : 40 + (x / 40 * 7 + y / 30 * 11) % 5 * 20);
            fields.at<uchar>(y, x) = uchar((x / 7 * 5 + y / 6 * 3 + x / 7 * (y / 6)) % 17);
        }
    const Rect here(0, 0, 96, 96);
    EXPECT_EQ(createAlignMTB()->calculateShift(fence(here), fence(here + Point(1, 1))), Point(1, 1));
    // The first picture spreads the fields over 60 to 188, the second squeezes them into 235 to
    // 251. Their order from dark to bright is the same in both.
    EXPECT_EQ(createAlignMTB()->calculateShift(fields(here) * 8 + 60, fields(here + Point(2, 1)) + 235), Point(2, 1));

    // More levels than so few rows can have.
    Mat gray;
    cvtColor(images[1], gray, COLOR_RGB_TO_GRAY);
    // Nine halvings would need 512 rows, and there are 40.
    EXPECT_EQ(createAlignMTB(9)->calculateShift(gray.rowRange(0, 40), gray.rowRange(0, 40)), Point());

    // A single row can't be moved up or down, and images moved by all their size are black.
    align->process(std::vector<Mat>{images[1].row(50), images[1].row(50)}, dst);
    EXPECT_EQ(dst[0].rows, 1);
    align->shiftMat(images[0], moved, Point(0, -120));
    EXPECT_TRUE(same(moved, Mat::zeros(120, 160, KX_8UC3)));
    // The negative of INT_MIN doesn't fit into an int, so this shift has to be refused without
    // being turned round.
    EXPECT_ERROR(-215,
                 "0 <= roi.x && 0 <= roi.width && roi.x + roi.width <= m.cols && "
                 "0 <= roi.y && 0 <= roi.height && roi.y + roi.height <= m.rows",
                 align->shiftMat(images[0], moved, Point(INT_MIN, 0)));
    // A negative number of bits leaves nothing to search, and the shift is zero.
    EXPECT_EQ(createAlignMTB(INT_MIN)->calculateShift(gray, gray), Point());

    // Of the two middle values the higher one, 15, is the median, and being above it means
    // strictly brighter. With the range of 4 given to align, 10 and 20 are 5 away and count, while
    // 14 and 15 are too close.
    const uchar values[] = {10, 10, 14, 15, 20, 200};
    Mat above, counts;
    align->computeBitmaps(Mat(1, 6, KX_8U, const_cast<uchar*>(values)), above, counts);  // the median is 15
    EXPECT_TRUE(same(above, Mat(1, 6, KX_8U, (void*)"\0\0\0\0\377\377")));
    EXPECT_TRUE(same(counts, Mat(1, 6, KX_8U, (void*)"\377\377\0\0\377\377")));
}

TEST(Exposures, SettingsAreStored) {
    // Numbers rise with the position of the arguments, which shows that they aren't always stored
    // in that order: Drago takes saturation before bias but stores bias first, and Durand stores
    // its saturation last.
    const struct {
        Ptr<Algorithm> algorithm, other;
        const char* stored;
    } cases[] = {
        {createAlignMTB(5, 3, true), createAlignMTB(1, 1, false),
         "sname AlignMTB\nimax_bits 5\niexclude_range 3\nicut 1\n"},
        {createCalibrateDebevec(50, 5, false), createCalibrateDebevec(1, 1, true),
         "sname CalibrateDebevec\nisamples 50\ndlambda 5.0\nirandom 0\n"},
        {createCalibrateRobertson(9, 2), createCalibrateRobertson(),
         "sname CalibrateRobertson\nimax_iter 9\ndthreshold 2.0\n"},
        {createMergeMertens(1, 2, 3), createMergeMertens(),
         "sname MergeMertens\ndcontrast_weight 1.0\ndsaturation_weight 2.0\ndexposure_weight 3.0\n"},
        {createTonemap(2), createTonemap(), "sname Tonemap\ndgamma 2.0\n"},
        {createTonemapDrago(2, 3, 4), createTonemapDrago(),
         "sname TonemapDrago\ndgamma 2.0\ndbias 4.0\ndsaturation 3.0\n"},
        {createTonemapDurand(2, 3, 4, 5, 6), createTonemapDurand(),
         "sname TonemapDurand\ndgamma 2.0\ndcontrast 3.0\ndsigma_color 5.0\ndsigma_space 6.0\ndsaturation 4.0\n"},
        {createTonemapReinhard(2, 3, 4, 5), createTonemapReinhard(),
         "sname TonemapReinhard\ndgamma 2.0\ndintensity 3.0\ndlight_adapt 4.0\ndcolor_adapt 5.0\n"},
        {createTonemapMantiuk(2, 3, 4), createTonemapMantiuk(),
         "sname TonemapMantiuk\ndgamma 2.0\ndscale 3.0\ndsaturation 4.0\n"},
    };
    for (const auto& c : cases) {
        const auto textOf = [](const Ptr<Algorithm>& a) { return Copy([&](FileStorage& fs) { a->write(fs); }).text; };
        const std::string text = textOf(c.algorithm);
        EXPECT_NE(text.find(std::string("iformat 3\n") + c.stored), std::string::npos) << text;
        const Copy copy([&](FileStorage& fs) { c.algorithm->write(fs); });
        // other was made with settings of its own, so an equal text afterwards means that they
        // were replaced by those read.
        c.other->read(copy.in.root());
        EXPECT_EQ(textOf(c.other), text);
        const Copy foreign([](FileStorage& fs) {
            fs << "name"
               << "Other";
        });
        EXPECT_ERROR(-215, "n.isString() && String(n) == name", c.other->read(foreign.in.root()));
        const std::string name = copy.in["name"];
        // A storage with a name and nothing else is accepted, and the settings read before stay.
        // The same comparison shows that the refused storage changed nothing either.
        c.other->read(Copy([&](FileStorage& fs) { fs << "name" << name; }).in.root());  // stores no setting
        EXPECT_EQ(textOf(c.other), text);
    }
}
