/*
 * Checks denoising by patches and by total variation against slow versions written out step by
 * step. denoised() compares each patch with those around it and follows the integer arithmetic of
 * distances and weights, so results must agree exactly. leastVariation() works in doubles, so
 * there a tie in rounding may differ by one level. picture() supplies the input for both. The
 * other tests cover views, calls in place, error messages, and what becomes of specks and edges.
 */
#include "kestrix2/photo/denoising.hpp"

#include <cmath>

#include "kestrix2/photo/cuda.hpp"
#include "test.hpp"

using namespace kx;
using namespace kx::test;

namespace {

// A slope with noise: low contrast, so that many patches are alike.
Mat picture(int rows, int cols, int type, int noiseRange = 24, unsigned seed = 1) {
    Mat m = noise({rows, cols}, type, seed), values;
    m.convertTo(values, KX_32S);
    const int cn = m.channels();
    for (int y = 0; y < rows; y++)
        for (int i = 0; i < cols * cn; i++) {
            int& v = values.ptr<int>(y)[i];
            // The noise is cut to noiseRange levels and laid on a slope of 2 per row and 1 per
            // column, with channels 40 apart. At 131 x 515 the slope passes 255, where the
            // conversion back to 8 bits cuts it off.
            v = v % noiseRange + 2 * y + i / cn + 40 * (i % cn);
        }
    values.convertTo(m, m.depth());
    return m;
}

// Knows 8 and 16 bits; any other depth would be read as 16 bits.
int valueAt(const Mat& m, int y, int x, int c) {
    return m.depth() == KX_8U ? m.ptr(y)[x * m.channels() + c] : m.ptr<ushort>(y)[x * m.channels() + c];
}

// frames is the number of images that take part, of which the middle one is denoised. side is the
// width of the patches compared and window that of the area searched. h holds one strength for all
// channels or one for each.
struct Case {
    int rows, cols, type, frames, side, window, norm;
    std::vector<float> h;
};

// Pixel by pixel and patch by patch.
Mat denoised(std::vector<Mat> frames, const Case& c) {
    // src keeps the size without borders, while the frames are replaced by wider ones below. Sizes
    // are halved first, so an even one counts as the next odd one: side 6 gives t = 3 and patches
    // of 7 pixels, window 4 an area of 5.
    const Mat src = frames[frames.size() / 2];
    const int cn = src.channels(), t = c.side / 2, r = c.window / 2, area = (2 * t + 1) * (2 * t + 1);
    // one is the weight of an equal patch, as large as it can be while the sum of weights times
    // values fits into 32 bits for 8-bit images and 64 bits for 16-bit ones. One frame and a
    // window of 21 give 2147483647 / 255 / 441, cut to 19096. In the 16-bit cases the cap of
    // 2147483647 applies.
    const double room = src.depth() == KX_8U ? 2147483647. / 255 : 9223372036854775807. / 65535;
    const double one = std::min(2147483647., std::floor(room / frames.size() / ((2 * r + 1) * (2 * r + 1))));
    // The first power of two that isn't below area, such as 64 for 49 pixels.
    int bin = 1;
    while (bin < area) bin *= 2;
    // A patch at the rim of the search window reaches this far beyond the image.
    const int border = t + r;
    for (Mat& frame : frames) copyMakeBorder(frame, frame, border, border, border, border, BORDER_REFLECT_101);
    const Mat& wide = frames[frames.size() / 2];
    Mat dst(src.size(), src.type());
    for (int y = border; y < src.rows + border; y++)
        for (int x = border; x < src.cols + border; x++) {
            int64_t sums[4] = {}, totals[4] = {};
            for (const Mat& frame : frames)
                for (int dy = -r; dy <= r; dy++)
                    for (int dx = -r; dx <= r; dx++) {
                        int distance = 0;
                        for (int i = -t; i <= t; i++)
                            for (int j = -t; j <= t; j++)
                                for (int k = 0; k < cn; k++) {
                                    const int d = std::abs(valueAt(wide, y + i, x + j, k) -
                                                           valueAt(frame, y + dy + i, x + dx + j, k));
                                    distance += c.norm == NORM_L2 ? d * d : d;
                                }
                        // The first division is one of integers and has to stay so: with 49 pixels
                        // a distance of 1000 gives 15, and 15 * 64 / 49 = 19.6. A distance below
                        // 64 becomes 0, so such a patch counts as equal.
                        const double mean = distance / bin * double(bin) / area;
                        for (int k = 0; k < cn; k++) {
                            const float h = c.h[c.h.size() == 1 ? 0 : k];
                            // A mean of 0 is taken apart because h may be 0 too, and 0 / 0 is not
                            // a number. Any other mean then gives exp of minus infinity, which is
                            // 0. L2 distances are sums of squares already, L1 means are squared
                            // here.
                            const double part =
                                mean == 0 ? 1 : std::exp(-(c.norm == NORM_L2 ? mean : mean * mean) / (h * h * cn));
                            int64_t weight = std::llrint(part * one);
                            // Faint weights are dropped: with one = 19096 those up to 19.
                            if (weight < one / 1000) weight = 0;
                            sums[k] += weight * valueAt(frame, y + dy, x + dx, k);
                            totals[k] += weight;
                        }
                    }
            for (int k = 0; k < cn; k++) {
                // totals can't be 0, as the pixel compared with itself has distance 0 and adds a
                // full weight. Adding half of it rounds to the nearest.
                const int64_t v = (sums[k] + totals[k] / 2) / totals[k];
                const int i = (x - border) * cn + k;
                src.depth() == KX_8U ? dst.ptr(y - border)[i] = uchar(v) : dst.ptr<ushort>(y - border)[i] = ushort(v);
            }
        }
    return dst;
}

}  // namespace

TEST(Denoising, AsDefined) {
    const Case cases[] = {
        {17, 27, KX_8UC1, 1, 7, 21, NORM_L2, {6}},              // the usual one
        {17, 27, KX_8UC1, 1, 7, 21, NORM_L2, {40}},             // distances beyond 16 bits count
        {131, 515, KX_8UC1, 1, 3, 3, NORM_L2, {0}},             // more than one tile
        {20, 33, KX_8UC1, 1, 6, 4, NORM_L1, {5}},               // even windows
        {20, 33, KX_8UC3, 1, 7, 9, NORM_L2, {8}},               //
        {20, 33, KX_8UC3, 1, 5, 9, NORM_L2, {0, 4, 1000}},      // each channel has its weights
        {20, 33, KX_8UC2, 3, 3, 7, NORM_L1, {9, 5}},            //
        {9, 20, KX_8UC1, 3, 7, 21, NORM_L2, {7}},               //
        {20, 33, KX_16UC1, 1, 7, 11, NORM_L1, {9}},             //
        {20, 33, KX_16UC4, 3, 5, 7, NORM_L1, {9, 1, 0, 2000}},  //
        {1, 9, KX_8UC4, 1, 1, 3, NORM_L2, {7}},                 //
        {9, 1, KX_16UC2, 5, 9, 1, NORM_L1, {7}},                //
    };
    for (const Case& c : cases) {
        std::vector<Mat> frames;
        for (int i = 0; i < c.frames; i++) {
            frames.push_back(picture(c.rows, c.cols, c.type, 24, i + 1));
            // These are bytes. In 8-bit images they are two values, in 16-bit ones both halves of
            // the first value, which makes 65280 on a little-endian machine.
            frames[i].ptr()[0] = 0;  // the largest difference
            frames[i].ptr()[1] = 255;
        }
        const Mat expected = denoised(frames, c);
        Mat dst;
        if (c.frames == 1) {
            fastNlMeansDenoising(frames[0], dst, c.h, c.side, c.window, c.norm);
            EXPECT_TRUE(same(dst, expected)) << typeToString(c.type) << ", " << c.side << ", " << c.window;
        }
        // The extra frame moves the others up by one: with three frames the middle one is now at
        // 2, and 1 to 3 are used.
        frames.insert(frames.begin(), Mat(c.rows, c.cols, c.type, Scalar::all(9)));  // which isn't looked at
        // The call for several images refuses even windows, as Refusals shows.
        if (c.side % 2 == 0) continue;
        fastNlMeansDenoisingMulti(frames, dst, 1 + c.frames / 2, c.frames, c.h, c.side, c.window, c.norm);
        EXPECT_TRUE(same(dst, expected)) << c.frames << " of " << typeToString(c.type);
    }
}

TEST(Denoising, ViewsSeeTheirSurroundingsAndInPlaceIsFine) {
    Mat image = picture(60, 70, KX_8UC1), whole, part;
    fastNlMeansDenoising(image, whole, 10, 3, 7);
    // Patches and search together reach 1 + 3 = 4 pixels out of the view, and the image goes on
    // for at least 10 on each side. So the view must see real pixels there and not mirrored ones.
    const Rect middle(10, 12, 40, 30);
    fastNlMeansDenoising(image(middle), part, 10, 3, 7);
    EXPECT_TRUE(same(part, whole(middle)));
    fastNlMeansDenoising(image, image, 10, 3, 7);
    EXPECT_TRUE(same(image, whole));
}

TEST(Denoising, Refusals) {
    const Mat gray = picture(9, 9, KX_8UC1), color = picture(9, 9, KX_8UC3), deep = picture(9, 9, KX_16UC1);
    const std::vector<float> h{3};
    Mat dst;
    EXPECT_ERROR(-215, "!_src.empty()", fastNlMeansDenoising(Mat(), dst, h, 7, 21, 9));
    // Three channels need one strength or three, not two.
    EXPECT_ERROR(-215, "hn == 1 || hn == cn", fastNlMeansDenoising(color, dst, {3, 3}));
    EXPECT_ERROR(-5, "Type of input image should be KX_8UC3 or KX_8UC4!", fastNlMeansDenoisingColored(gray, dst));
    EXPECT_ERROR(-5, "Unsupported norm type! Only NORM_L2 and NORM_L1 are supported",
                 fastNlMeansDenoising(gray, dst, h, 7, 21, NORM_INF));
    EXPECT_ERROR(-5, "Unsupported depth! Only KX_8U is supported for NORM_L2", fastNlMeansDenoising(deep, dst, h));
    EXPECT_ERROR(-5, "Unsupported depth! Only KX_8U and KX_16U are supported for NORM_L1",
                 fastNlMeansDenoising(Mat(9, 9, KX_32F), dst, h, 7, 21, NORM_L1));
    EXPECT_ERROR(-5, "Unsupported number of channels! Only 1, 2, 3, and 4 are supported",
                 fastNlMeansDenoising(Mat(9, 9, KX_8UC(5)), dst));
    EXPECT_ERROR(-5, "Window sizes should not be negative!", fastNlMeansDenoising(gray, dst, 3, -3, 21));
    // 183 * 183 squared differences of 255 add up to 2177622225, more than an int holds; 181 would
    // still fit.
    EXPECT_ERROR(-5, "The template window is too large!", fastNlMeansDenoising(gray, dst, 3, 183, 1));
    // 2903 * 2903 values of 255 pass 2147483647 even with weights of 1, while 2901 would fit.
    EXPECT_ERROR(-5, "The search window is too large!", fastNlMeansDenoising(gray, dst, 3, 7, 2903));
    // The type is right here, so the call gets as far as the color conversion.
    EXPECT_ERROR(-206, "Unknown/unsupported color conversion code", fastNlMeansDenoisingColored(color, dst));

    const std::vector<Mat> images(5, gray), none;
    const char* const index = "imgToDenoiseIndex and temporalWindowSize should be chosen corresponding srcImgs size!";
    EXPECT_ERROR(-5, "Input images vector should not be empty!", fastNlMeansDenoisingMulti(none, dst, 0, 1));
    // Index 9 is wrong too, but the even patch size is reported first.
    EXPECT_ERROR(-5, "All windows sizes should be odd!", fastNlMeansDenoisingMulti(images, dst, 9, 3, 3, 4));
    // Three images around index 0 would begin at -1.
    EXPECT_ERROR(-5, index, fastNlMeansDenoisingMulti(images, dst, 0, 3));
    // Adding half the window to this index would overflow an int, and a wrapped sum must not pass
    // for a valid one.
    EXPECT_ERROR(-5, index, fastNlMeansDenoisingMulti(images, dst, 2147483647, 3));
    EXPECT_ERROR(-5, "Window sizes should not be negative!", fastNlMeansDenoisingMulti(images, dst, 1, -3));
    EXPECT_ERROR(-5, "Input images should have the same size and type!",
                 fastNlMeansDenoisingMulti(std::vector<Mat>{gray, deep}, dst, 0, 1));
    EXPECT_ERROR(-5, "Unsupported image format! Only KX_8U, KX_8UC2, KX_8UC3 and KX_8UC4 are supported",
                 fastNlMeansDenoisingMulti(std::vector<Mat>{Mat(9, 9, KX_8UC(5))}, dst, 0, 1));
    EXPECT_ERROR(-5, "Type of input images should be KX_8UC3!", fastNlMeansDenoisingColoredMulti(images, dst, 1, 3));
    EXPECT_ERROR(-206, "Unknown/unsupported color conversion code",
                 fastNlMeansDenoisingColoredMulti(std::vector<Mat>{color}, dst, 0, 1));
    alignas(cuda::Stream) char stream[sizeof(cuda::Stream)];  // none can be made
    EXPECT_ERROR(-216, "The library is compiled without CUDA support",
                 cuda::fastNlMeansDenoising(gray, dst, 3, 21, 7, reinterpret_cast<cuda::Stream&>(stream)));
    EXPECT_TRUE(dst.empty());
}

namespace {

// Three steps a round, each over the whole image.
Mat leastVariation(const std::vector<Mat>& observations, double lambda, int rounds) {
    const int rows = observations[0].rows, cols = observations[0].cols;
    // x is the image on a scale from 0 to 1. px and py work against differences along rows and
    // columns, and each r pulls x towards one observation. ahead has to be a clone, since it
    // changes apart from x.
    Mat_<double> x(rows, cols), px(rows, cols, 0.), py(rows, cols, 0.);
    observations[0].convertTo(x, KX_64F, 1 / 255.);
    Mat_<double> ahead = x.clone();
    std::vector<Mat_<double>> r;
    for (size_t l = 0; l < observations.size(); l++) r.emplace_back(rows, cols, 0.);
    for (int round = 0; round < rounds; round++) {
        const double step = round ? 6.25 : 7.25;
        for (int i = 0; i < rows; i++)
            for (int j = 0; j < cols; j++) {
                // No difference leads out of the image: px is set to 0 in the last column, and py
                // stays at its first value of 0 in the last row.
                const double dx = j + 1 < cols ? (ahead(i, j + 1) - ahead(i, j)) * step + px(i, j) : 0;
                const double dy = (i + 1 < rows ? (ahead(i + 1, j) - ahead(i, j)) * step : 0) + py(i, j);
                // Pairs longer than 1 are shortened to 1, the others stay: (3, 4) becomes (0.6,
                // 0.8). Limiting both together treats slanted edges by their length and not by
                // direction.
                const double length = std::max(std::sqrt(dx * dx + dy * dy), 1.);
                px(i, j) = dx / length;
                py(i, j) = dy / length;
            }
        for (int i = 0; i < rows; i++)
            for (int j = 0; j < cols; j++) {
                double d = px(i, j) - (j ? px(i, j - 1) : 0) + py(i, j) - (i ? py(i - 1, j) : 0);
                for (size_t l = 0; l < r.size(); l++) {
                    double& v = r[l](i, j);
                    // With more than two observations the steps get smaller, 6.25 * 2 / 3 = 4.17
                    // for three. The limit of lambda keeps an observation that is far off from
                    // pulling harder than one that is moderately off.
                    v += 6.25 * std::min(1., 2. / double(r.size())) *
                         (ahead(i, j) - observations[l].at<uchar>(i, j) / 255.);
                    v = std::min(std::max(v, -lambda), lambda);
                    d -= v;
                }
                // ahead goes twice as far as x does, and the next round takes its differences
                // there. It must be set first, because it needs x from before the step.
                ahead(i, j) = x(i, j) + 0.04 * d;
                x(i, j) += 0.02 * d;
            }
    }
    Mat result;
    x.convertTo(result, KX_8U, 255);
    return result;
}

}  // namespace

TEST(Denoising, TotalVariation) {
    // A single row or column leaves differences in one direction only.
    const struct {
        int rows, cols, images, rounds;
        double lambda;
    } cases[] = {{40, 67, 1, 30, 1}, {33, 40, 3, 12, 0.3}, {20, 20, 2, 1, 100}, {1, 30, 1, 9, 0.5}, {30, 1, 2, 9, 0.5}};
    for (const auto& c : cases) {
        std::vector<Mat> images;
        // inner cuts one pixel off each side, hence the two more rows and columns.
        for (int i = 0; i < c.images; i++) images.push_back(inner(picture(c.rows + 2, c.cols + 2, KX_8UC1, 90, i + 1)));
        // Wrong in size and type, so the call has to allocate it anew.
        Mat dst(3, 3, KX_32F);
        denoise_TVL1(images, dst, c.lambda, c.rounds);
        const Mat expected = leastVariation(images, c.lambda, c.rounds);
        ASSERT_EQ(dst.type(), KX_8UC1);
        EXPECT_LE(norm(dst, expected, NORM_INF), 1) << c.rows << " x " << c.cols;
        EXPECT_LE(countNonZero(Mat(dst != expected)), 1);  // where rounding is a tie
    }
    Mat dst;
    const Mat gray(4, 4, KX_8UC1);
    const char* const arguments = "observations.size()>0 && niters>0 && lambda>0";
    EXPECT_ERROR(-215, arguments, denoise_TVL1({}, dst));
    EXPECT_ERROR(-215, arguments, denoise_TVL1({gray}, dst, 1, 0));
    // Not a number fails lambda > 0, whereas a test for lambda <= 0 would let it through.
    EXPECT_ERROR(-215, arguments, denoise_TVL1({gray}, dst, std::nan("")));
    EXPECT_ERROR(-215, "observations[i].rows==rows && observations[i].cols==cols",
                 denoise_TVL1({gray, Mat(4, 5, KX_8UC1)}, dst));
    EXPECT_TRUE(raises(-215, "observation.type() == KX_8UC1 && observation.dims <= 2 && !observation.empty()",
                       [&] { denoise_TVL1({Mat(4, 4, KX_8UC3)}, dst); }));
    EXPECT_TRUE(dst.empty());
}

TEST(Denoising, TotalVariationTakesSpecksOffAndKeepsEdges) {
    Mat clean(30, 40, KX_8U, Scalar(60));
    clean.colRange(17, 40).setTo(180);
    Mat specked = clean.clone(), dst;
    // Specks in a corner, at each of the four sides and inside. With a total pull of 1, taking one
    // off costs its contrast once, while keeping it costs the variation at its outline, at least
    // 1.4 times the contrast even in the corner.
    for (const Point p : {Point(0, 0), Point(9, 0), Point(0, 11), Point(39, 8), Point(25, 29), Point(12, 20)})
        specked.at<uchar>(p) = 120;
    for (const int n : {1, 3, 10}) {
        // n copies with a lambda of 1 / n pull as hard as one with 1, so the result must be the
        // same.
        denoise_TVL1(std::vector<Mat>(n, specked), dst, 1. / n, 100);
        EXPECT_LE(norm(dst, clean, NORM_INF), 1) << n;
    }
}
