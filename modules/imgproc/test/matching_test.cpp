#include "kestrix2/imgproc/filtering.hpp"
#include "kestrix2/imgproc/measurement.hpp"
#include "operations.hpp"

using namespace kx;
using namespace kx::test;

namespace {

// The score of a template at one place, from the definitions.
double score(const Mat& window_, const Mat& templ_, int method) {
    Mat window, templ;
    window_.convertTo(window, KX_64F);
    templ_.convertTo(templ, KX_64F);
    if (method >= TM_CCOEFF) {
        window -= mean(window);
        templ -= mean(templ);
    }
    const double product = window.dot(templ), size = std::sqrt(window.dot(window) * templ.dot(templ));
    const double v = method <= TM_SQDIFF_NORMED ? norm(window, templ, NORM_L2SQR) : product;
    return method % 2 == 0 ? v : std::min(v / size, 1.);
}

}  // namespace

TEST(MatchTemplate, ScoresEveryPlaceByDefinition) {
    struct {
        Size image, templ;
    } const cases[] = {{{40, 30}, {7, 5}}, {{9, 300}, {2, 3}}, {{31, 17}, {31, 1}}, {{12, 12}, {12, 12}}};
    for (const auto& [size, templSize] : cases)
        for (const int type : {KX_8UC1, KX_8UC3, KX_32FC1, KX_32FC4})
            for (int method = TM_SQDIFF; method <= TM_CCOEFF_NORMED; method++) {
                SCOPED_TRACE(testing::Message() << typeToString(type) << ' ' << size << ' ' << method);
                Mat image, result;
                noise({size.height, size.width}, KX_8UC(KX_MAT_CN(type))).convertTo(image, type);
                const Mat templ = image(Rect(Point(size) - Point(templSize), templSize)).clone() + Scalar::all(3);
                matchTemplate(image, templ, result, method);
                ASSERT_EQ(result.type(), KX_32F);
                ASSERT_EQ(result.size(), Size(size.width - templSize.width + 1, size.height - templSize.height + 1));
                const double scale = method % 2 ? 1 : 255. * 255 * templ.total() * templ.channels();
                for (int y = 0; y < result.rows; y++)
                    for (int x = 0; x < result.cols; x++)
                        ASSERT_NEAR(result.at<float>(y, x), score(image(Rect(Point(x, y), templSize)), templ, method),
                                    scale * 3e-6)
                            << x << ", " << y;
                if (size == templSize) continue;
                Mat exchanged;
                matchTemplate(templ, image, exchanged, method);
                EXPECT_TRUE(same(exchanged, result));
            }
}

// Images are transformed in tiles, whose own ends must not show: here there are two.
TEST(Correlation, ContinuesImagesBeyondTheirOwnEnds) {
    Mat kernel(1, 60, KX_32F), result;
    randu(kernel, -1, 1);
    const Mat src = noise({3, 400}, KX_8U);
    for (const int border : {BORDER_CONSTANT, BORDER_REPLICATE, BORDER_REFLECT, BORDER_WRAP, BORDER_REFLECT_101})
        for (const int anchor : {0, 30, 59}) {
            filter2D(src, result, KX_32F, kernel, Point(anchor, 0), 5, border);
            for (int x = 0; x < src.cols; x++) {
                double sum = 5;
                for (int k = 0; k < 60; k++) {
                    const int original = borderInterpolate(x + k - anchor, src.cols, border);
                    if (original >= 0) sum += kernel.at<float>(0, k) * src.at<uchar>(1, original);
                }
                ASSERT_NEAR(result.at<float>(1, x), sum, 2e-3) << border << ' ' << anchor << ' ' << x;
            }
        }
}

TEST(MatchTemplate, MaskWeighsPixels) {
    Mat image, result;
    noise({20, 24}, KX_8UC3).convertTo(image, KX_32F, 1 / 255.);
    Mat templ = image(Rect(9, 6, 6, 5)).clone();
    Mat mask = noise({5, 6}, KX_8UC3) & Scalar::all(1);
    const Mat original = mask.clone();
    Mat weights;
    mask.convertTo(weights, KX_32F);
    templ.at<Vec3f>(2, 2) += (Vec3f(1, 1, 1) - weights.at<Vec3f>(2, 2)) * 9.f;  // where the mask is 0
    for (const int method : {TM_SQDIFF, TM_CCORR_NORMED}) {
        matchTemplate(image, templ, result, method, mask);
        EXPECT_TRUE(same(mask, original));
        for (int y = 0; y < result.rows; y++)
            for (int x = 0; x < result.cols; x++) {
                const Mat window = image(Rect(x, y, 6, 5)).mul(weights);
                ASSERT_NEAR(result.at<float>(y, x), score(window, templ.mul(weights), method), 1e-4) << x << ", " << y;
            }
    }
    matchTemplate(image, templ, result, TM_CCORR_NORMED, Mat(templ.size(), KX_8UC3, Scalar()));
    EXPECT_EQ(countNonZero(result != 1), 0);
    EXPECT_ERROR(-213, "", matchTemplate(image, templ, result, TM_CCOEFF, mask));
    EXPECT_ERROR(-215, "image.rows >= templ.rows && image.cols >= templ.cols",
                 matchTemplate(templ, image, result, TM_SQDIFF, Mat(image.size(), KX_8UC3)));
}

TEST(MatchTemplate, FlatTemplatesAndWindowsHaveScoresOfTheirOwn) {
    Mat result;
    const auto all = [&](double v) { return countNonZero(result != v) == 0; };
    const Mat image = noise({40, 40}, KX_8U), black(40, 40, KX_8U, Scalar());
    for (const int value : {1, 77, 200}) {  // however their variance is rounded
        matchTemplate(image, Mat(7, 11, KX_8U, Scalar(value)), result, TM_CCOEFF_NORMED);
        EXPECT_TRUE(all(1)) << value;
    }
    matchTemplate(black, image(Rect(0, 0, 5, 5)), result, TM_SQDIFF_NORMED);
    EXPECT_TRUE(all(1));
    matchTemplate(black, image(Rect(0, 0, 5, 5)), result, TM_CCORR_NORMED);
    EXPECT_TRUE(all(0));
    matchTemplate(image, black(Rect(0, 0, 5, 5)), result, TM_CCORR_NORMED);
    EXPECT_TRUE(all(0));

    // With a mask too, however the sums over black windows are rounded: those below the only row that is lit.
    Mat line = black.clone();
    line.row(2) = Scalar(255);
    matchTemplate(line, image(Rect(0, 0, 5, 5)), result, TM_CCORR_NORMED, Mat(5, 5, KX_8U, Scalar(1)));
    EXPECT_EQ(countNonZero(result.rowRange(0, 3) > 0.1), 3 * result.cols);
    EXPECT_EQ(countNonZero(result.rowRange(3, result.rows)), 0);
}

TEST(MatchTemplate, RefusesWhatDoesNotFit) {
    Mat result;
    const Mat image(9, 9, KX_8U, Scalar(1));
    EXPECT_ERROR(-215, "KX_TM_SQDIFF <= method && method <= KX_TM_CCOEFF_NORMED",
                 matchTemplate(image, image, result, -1));
    EXPECT_ERROR(-215, "(depth == KX_8U || depth == KX_32F) && type == _templ.type() && _img.dims() <= 2",
                 matchTemplate(image, Mat(3, 3, KX_32F), result, TM_CCORR));
    EXPECT_ERROR(-215, "_img.size().height <= _templ.size().height && _img.size().width <= _templ.size().width",
                 matchTemplate(image, Mat(10, 3, KX_8U), result, TM_CCORR));
}

namespace {

const Operation operations[] = {
    {"matchTemplate",
     [] {
         const Mat& image = in({KX_8U, KX_32F});
         matchTemplate(image, array({number(0, 3), number(1, 9)}, image.type()), rounded(), number(-1, 5));
     }},
    {"matchTemplate masked",
     [] {
         const Mat& image = in({KX_8U, KX_32F});
         const std::vector<int> size = {number(1, 3), number(1, 9)};
         const Mat& templ = array(size, image.type());
         matchTemplate(image, templ, rounded(), one(TM_SQDIFF, TM_CCORR_NORMED), array(size, image.type()));
     }},
};

}  // namespace

TEST_OPERATIONS(Matching, operations)
