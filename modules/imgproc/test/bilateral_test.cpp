/*
 * Checks bilateralFilter against the same weighted means computed neighbour by neighbour, and
 * against results known beforehand. weightedMeans gets an image already widened by copyMakeBorder,
 * so it needs no border rules, and it spells out the order of float operations because the results
 * are compared with `same`. The later tests do without it: they take far values, views, NaN,
 * extreme sigmas and refused arguments.
 */
#include <cmath>

#include "kestrix2/imgproc/filtering.hpp"
#include "operations.hpp"

using namespace kx;
using namespace kx::test;

namespace {

// The weighted mean of each neighbourhood, neighbour by neighbour. `padded` has `radius` more pixels on each side.
Mat weightedMeans(const Mat& padded, int radius, double sigmaColor, double sigmaSpace) {
    const int cn = padded.channels(), width = padded.cols - 2 * radius, height = padded.rows - 2 * radius;
    const auto gaussian = [](double x, double sigma) { return (float)std::exp(x * x * (-0.5 / (sigma * sigma))); };
    // Between floats, weights are interpolated: at the end of a row, up to three of them in their own way.
    const int steps = 4096 * cn;
    double low, high;
    minMaxLoc(padded(Rect(radius, radius, width, height)).clone().reshape(1), &low, &high);
    // This comes to 4096 steps for a difference of high - low + 5 * sigmaColor per channel: with
    // 0, 255 and 40 that is 4096 / 455, about 9 steps per grey level. `steps` grows with cn
    // because differences are summed over the channels.
    const float scale = steps / ((float)(high - std::fma(sigmaColor, -5, low)) * cn);
    const auto interpolated = [&](float difference, bool inGroup) {
        // low and high leave out the border, so neighbours there can differ by more; such
        // differences are held at the last step.
        const float place = std::min(scale * difference, steps + 0.999f), step = std::floor(place), part = place - step;
        const float a = gaussian(step / scale, sigmaColor), b = gaussian((step + 1) / scale, sigmaColor);
        // Both forms mean a + part * (b - a) but round differently. A place of 2.25 takes three
        // quarters of step 2 and one quarter of step 3.
        return inGroup ? std::fma(part, b, (1 - part) * a) : std::fma(part, b - a, a);
    };
    Mat values, means(height, width, KX_32FC(cn));
    padded.convertTo(values, KX_32F);
    for (int y = 0; y < height; y++)
        for (int x = 0; x < width; x++) {
            float total = 0, sums[3] = {};
            for (int dy = -radius; dy <= radius; dy++)
                for (int dx = -radius; dx <= radius; dx++) {
                    if (dx * dx + dy * dy > radius * radius) continue;
                    const float* const v = values.ptr<float>(y + radius + dy) + (x + radius + dx) * cn;
                    const float* const centre = values.ptr<float>(y + radius) + (x + radius) * cn;
                    float difference = 0;
                    for (int c = 0; c < cn; c++) difference += std::abs(v[c] - centre[c]);
                    // 8-bit differences get their weight directly. For floats, columns below width
                    // / 4 * 4 count as grouped: of 531 columns the last three do not.
                    const float weight = gaussian(std::hypot(dx, dy), sigmaSpace) *
                                         (padded.depth() == KX_8U ? gaussian(difference, sigmaColor)
                                                                  : interpolated(difference, x < width / 4 * 4));
                    total += weight;
                    for (int c = 0; c < cn; c++) sums[c] = std::fma(v[c], weight, sums[c]);
                }
            // total is at least 1, the weight of the centre itself, so the division is defined.
            for (int c = 0; c < cn; c++)
                means.ptr<float>(y)[x * cn + c] = cn == 1 ? sums[c] / total : sums[c] * (1 / total);
        }
    return means;
}

}  // namespace

TEST(Bilateral, WeightedMeans) {
    const struct {
        int diameter;
        double sigmaColor, sigmaSpace;
        // The radius expected for the diameter: 5 gives 2, and with diameter 0 it comes from
        // sigmaSpace, where 3 gives 4 and 0.2 still gives 1.
        int radius, border;
    } cases[] = {
        {3, 40, 1, 1, BORDER_REFLECT_101}, {0, 20, 3, 4, BORDER_CONSTANT},  {5, 100, 9, 2, BORDER_WRAP},
        {0, 60, 0.2, 1, BORDER_REPLICATE}, {25, 30, 5, 12, BORDER_REFLECT},
    };
    for (int type : {KX_8UC1, KX_8UC3, KX_32FC1, KX_32FC3}) {
        Mat image;
        noise({6, 531}, KX_8UC(KX_MAT_CN(type))).convertTo(image, type);
        // The small view has pixels of the image around it, and both calls must treat them alike.
        // Radius 12 exceeds the 6 rows, so a reflected border folds back more than once.
        for (const Rect& view : {Rect(0, 0, 531, 6), Rect(4, 1, 7, 5)})
            for (const auto& c : cases) {
                const Mat src = image(view);
                Mat dst, padded;
                bilateralFilter(src, dst, c.diameter, c.sigmaColor, c.sigmaSpace, c.border);
                copyMakeBorder(src, padded, c.radius, c.radius, c.radius, c.radius, c.border);
                const Mat means = weightedMeans(padded, c.radius, c.sigmaColor, c.sigmaSpace);
                Mat expected;
                means.convertTo(expected, src.depth());
                EXPECT_TRUE(same(dst, expected)) << "type " << type << ", radius " << c.radius;
            }
    }
}

// With steps spread over a range of 1e6, one would span about 244, and the edge between 0 and 1
// would blur inside it. By sigma 0.1 the weight across the edge is at most exp(-50).
TEST(Bilateral, FarValuesLeaveEdgesSharp) {
    for (int type : {KX_32FC1, KX_32FC3})
        for (double value : {1e6, -1e20, double(INFINITY)}) {
            Mat image(20, 40, type, Scalar()), dst;
            image.colRange(0, 20).setTo(Scalar::all(1));
            const Rect far(30, 10, 1, 1);
            image(far).setTo(Scalar::all(value));
            bilateralFilter(image, dst, 7, 0.1, 3);
            EXPECT_EQ(*dst(far).ptr<float>(), static_cast<float>(value));
            for (const Mat& m : {image, dst}) m(far).setTo(Scalar());
            EXPECT_TRUE(checkRange(dst) && norm(dst, image, NORM_INF) < 1e-6) << typeToString(type) << ' ' << value;
        }
}

// Which take another way if they are smooth, with the same results.
TEST(Bilateral, LargeImages) {
    Mat image = noise({300, 400}, KX_8U), whole, part;
    image &= 31;
    const Rect place(100, 200, 37, 9);
    bilateralFilter(image, whole, 7, 20, 3);
    // Equal only if the view reads the pixels around it in the image instead of a border made from
    // its own.
    bilateralFilter(image(place), part, 7, 20, 3);
    EXPECT_TRUE(same(whole(place), part));
}

TEST(Bilateral, UnusualFloats) {
    Mat dst;
    const Mat flat = Mat_<float>{{5, 5, NAN}, {5, 5, 5}};
    bilateralFilter(flat, dst, 3, 1, 1);
    EXPECT_TRUE(same(dst, flat));
    // A NaN stays, in its channel alone, and hardly counts for its neighbours.
    Mat depths(9, 40, KX_32FC3, Scalar(5, 6, 7));
    depths.col(0).setTo(Scalar::all(9));
    depths.at<Vec3f>(4, 8)[1] = NAN;
    bilateralFilter(depths, dst, 5, 1, 2);
    // exchange puts 6 in place of the NaN, which would spoil the norm below.
    EXPECT_TRUE(std::isnan(std::exchange(dst.at<Vec3f>(4, 8)[1], 6.f)));
    // The 9 in column 0 reaches two columns further, as far as the radius, so the check starts at
    // 3.
    EXPECT_LT(norm(dst.colRange(3, 40), Mat(9, 37, KX_32FC3, Scalar(5, 6, 7)), NORM_INF), 1e-3);
    // Beyond the image, differences may be larger than any in it.
    const Mat wide = Mat_<float>{{1e4f, 7, 8, -1e4f}, {1e4f, 7, 7, NAN}};
    bilateralFilter(wide.colRange(1, 3), dst, 5, 1, 1);
    EXPECT_NEAR(dst.at<float>(1, 0), 7, 1);
    // The square of 1e200 is infinite, so all weights are 1: five pixels, 6 three times and 3
    // twice, give 24 / 5.
    bilateralFilter(Mat_<float>{{3, 6, 3}}, dst, 3, 1e200, 1e200);
    EXPECT_FLOAT_EQ(dst.at<float>(0, 1), 4.8f);  // the rows above and below repeat it
    // The square of 1e-200 is 0. No result is compared in this loop; the calls just have to
    // return.
    for (double sigma : {1e-200, 1e200, double(NAN)})
        for (const Mat& src :
             {wide, Mat(Mat_<float>{{1, INFINITY, 2}}), Mat(3, 3, KX_32F, Scalar(NAN)), Mat(noise({5, 5}, KX_8UC3))})
            bilateralFilter(src, dst, 0, sigma, 1);
    bilateralFilter(Mat_<uchar>{{0, 255, 0}}, dst, 3, 1e-200, 1);
    EXPECT_TRUE(same(dst, Mat_<uchar>{{0, 255, 0}}));
}

TEST(Bilateral, Errors) {
    Mat src(4, 4, KX_8U, Scalar(1)), dst;
    const char* const text = "(src.type() == KX_8UC1 || src.type() == KX_8UC3) && src.data != dst.data";
    EXPECT_ERROR(-215, text, bilateralFilter(src, src, 5, 10, 10));
    EXPECT_ERROR(-215, text, bilateralFilter(Mat(4, 4, KX_8UC4, Scalar(1)), dst, 5, 10, 10));
    EXPECT_ERROR(-215, "(src.type() == KX_32FC1 || src.type() == KX_32FC3) && src.data != dst.data",
                 bilateralFilter(Mat(4, 4, KX_32FC2, Scalar(1)), dst, 5, 10, 10));
    EXPECT_ERROR(-210, "Bilateral filtering is only implemented for 8u and 32f images",
                 bilateralFilter(Mat(4, 4, KX_16U, Scalar(1)), dst, 5, 10, 10));
    // Diameter 0 derives the radius from sigmaSpace, which is far too large here.
    EXPECT_ERROR(-215, "radius <= 32767", bilateralFilter(src, dst, 0, 10, 1e100));
}

namespace {
const Operation operations[] = {
    CALL(bilateralFilter(in({KX_8U, KX_32F}), apart(), number(0, 9), real(), number(0, 3),
                         number(0, 5) | BORDER_ISOLATED)),
};
TEST_OPERATIONS(Bilateral, operations)
}  // namespace
