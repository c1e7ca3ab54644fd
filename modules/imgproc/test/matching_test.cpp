/*
 * Holds template matching, and filter2D with a long kernel, against plain sums worked out in
 * double precision. The comparisons fill an image with noise, cut the template out of it, call
 * matchTemplate and check the places of the result against score(), with tolerances that follow
 * the size of the sums. Where the formula would divide 0 by 0, or a window holds a NaN, fixed
 * values or the ranking of the places are checked instead. The table at the end passes calls with
 * drawn arguments to TEST_OPERATIONS.
 */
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
    // The last two methods compare deviations, so the window and the template each lose their own
    // mean, channel by channel.
    if (method >= TM_CCOEFF) {
        window -= mean(window);
        templ -= mean(templ);
    }
    const double product = window.dot(templ), size = std::sqrt(window.dot(window) * templ.dot(templ));
    const double v = method <= TM_SQDIFF_NORMED ? norm(window, templ, NORM_L2SQR) : product;
    // Even methods are plain sums, the odd one after each is the same sum divided by both lengths.
    // The cap matters for squared differences, which can exceed that product: a single pixel 1
    // against 10 gives 81 / 10 = 8.1, which counts as 1.
    return method % 2 == 0 ? v : std::min(v / size, 1.);
}

}  // namespace

TEST(MatchTemplate, ScoresEveryPlaceByDefinition) {
    // Sizes are width, then height. The third template is as wide as its image and leaves one
    // column of places, the last is as large as its image and leaves one place.
    struct {
        Size image, templ;
    } const cases[] = {{{40, 30}, {7, 5}}, {{9, 300}, {2, 3}}, {{31, 17}, {31, 1}}, {{12, 12}, {12, 12}}};
    for (const auto& [size, templSize] : cases)
        for (const int type : {KX_8UC1, KX_8UC3, KX_32FC1, KX_32FC4})
            for (int method = TM_SQDIFF; method <= TM_CCOEFF_NORMED; method++) {
                SCOPED_TRACE(testing::Message() << typeToString(type) << ' ' << size << ' ' << method);
                Mat image, result;
                noise({size.height, size.width}, KX_8UC(KX_MAT_CN(type))).convertTo(image, type);
                // The template is the lower right corner of the image, from (33, 25) on in the
                // first case. Adding 3 keeps even that place from being a perfect fit, so the
                // squared differences there are not just 0.
                const Mat templ = image(Rect(Point(size) - Point(templSize), templSize)).clone() + Scalar::all(3);
                matchTemplate(image, templ, result, method);
                ASSERT_EQ(result.type(), KX_32F);
                ASSERT_EQ(result.size(), Size(size.width - templSize.width + 1, size.height - templSize.height + 1));
                // Plain sums can reach 255 * 255 for each value of the template, and the tolerance
                // grows with them: a 7 x 5 template of one channel allows 2275875 * 3e-6, about
                // 6.8. Normed scores have the scale 1.
                const double scale = method % 2 ? 1 : 255. * 255 * templ.total() * templ.channels();
                for (int y = 0; y < result.rows; y++)
                    for (int x = 0; x < result.cols; x++)
                        ASSERT_NEAR(result.at<float>(y, x), score(image(Rect(Point(x, y), templSize)), templ, method),
                                    scale * 3e-6)
                            << x << ", " << y;
                // The larger of the two serves as the image, whichever argument it comes in. With
                // equal sizes there is no larger one to find.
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
            // The kernel has one row, so in the middle row only the left and right ends matter.
            // The anchors let it reach 59 pixels to the right, to both sides, or 59 to the left; 5
            // is added to each sum.
            filter2D(src, result, KX_32F, kernel, Point(anchor, 0), 5, border);
            for (int x = 0; x < src.cols; x++) {
                double sum = 5;
                for (int k = 0; k < 60; k++) {
                    // For x = 0, k = 0 and anchor 30 the position is -30, which stands for pixel 0
                    // when replicated, 29 or 30 when reflected and 370 when wrapped. A constant
                    // border gives a negative index, and such pixels add 0.
                    const int original = borderInterpolate(x + k - anchor, src.cols, border);
                    if (original >= 0) sum += kernel.at<float>(0, k) * src.at<uchar>(1, original);
                }
                ASSERT_NEAR(result.at<float>(1, x), sum, 2e-3) << border << ' ' << anchor << ' ' << x;
            }
        }
}

// Detail counts in any unit and beside large values, and pixels without a value spoil only the windows that see them.
TEST(MatchTemplate, UnitsLargeValuesAndGapsHideNothing) {
    const Size size(6, 5);
    const Point gaps[] = {{9, 4}, {3, 15}};
    // At 3000 the squares are about 9,000,000, where neighbouring floats are 1 apart, while the
    // squared differences of pixels stay below 7. Steps of 1e-12 would vanish beside any fixed
    // threshold for flatness.
    const struct { double step, offset; } data[] = {{0.01, 0}, {0.01, 3000}, {1e-12, 0}};
    for (const auto& [step, offset] : data)
        for (int method = TM_SQDIFF; method <= TM_CCOEFF_NORMED; method++) {
            SCOPED_TRACE(testing::Message() << step << ' ' << offset << ' ' << method);
            Mat image, result;
            noise({20, 30}, KX_8UC3).convertTo(image, KX_32F, step, offset);
            // The clone has to be taken before the gaps are written, and its place contains
            // neither of them.
            const Mat templ = image(Rect(Point(20, 10), size)).clone();
            image.at<Vec3f>(gaps[0])[1] = NAN;
            image.at<Vec3f>(gaps[1])[0] = -FLT_MAX;
            matchTemplate(image, templ, result, method);
            // Places that see a gap keep the computed score in expected, so they add no difference
            // below. The mask isClear marks the others.
            Mat expected = result.clone(), isClear(result.size(), KX_8U, Scalar(255));
            for (int y = 0; y < result.rows; y++)
                for (int x = 0; x < result.cols; x++) {
                    const Rect window(Point(x, y), size);
                    if (window.contains(gaps[0]) || window.contains(gaps[1]))
                        isClear.at<uchar>(y, x) = 0;
                    else
                        expected.at<float>(y, x) = static_cast<float>(score(image(window), templ, method));
                }
            // The allowed error is relative to the largest score among the clear windows, so a
            // huge score beside a gap can't loosen it.
            EXPECT_LE(norm(result, expected, NORM_INF), 1e-5 * norm(expected, NORM_INF, isClear));
            // Small squared differences are good. Negated, larger is better for all methods, and
            // the best window with a gap must not beat the worst one without.
            if (method <= TM_SQDIFF_NORMED) result = -result;
            double worst, best;
            minMaxLoc(result, &worst, nullptr, nullptr, nullptr, isClear);
            minMaxLoc(result, nullptr, &best, nullptr, nullptr, ~isClear);
            EXPECT_LE(best, worst);
        }
}

// Sums of products of bright pixels have more digits than floats.
TEST(MatchTemplate, FindsPaleBytes) {
    Mat image, result;
    // The bytes lie between 250 and 255. A window has 16 * 12 * 3 = 576 of them, whose products
    // add up to as much as 37 million, beyond the 2^24 up to which floats hold every integer.
    noise({30, 40}, KX_8UC3).convertTo(image, -1, 0.02, 250);
    const Size size(16, 12);
    const Mat templ = image(Rect(Point(20, 10), size)).clone(), mask(size, KX_8UC3, Scalar::all(1));
    for (int method = TM_SQDIFF; method <= TM_CCOEFF_NORMED; method++)
        for (const bool masked : {false, true}) {
            if (masked && method != TM_SQDIFF) continue;
            matchTemplate(image, templ, result, method, masked ? mask : Mat());
            // With a mask the scores of byte images come out as if the pixels ran from 0 to 1, so
            // they are smaller by 255 * 255.
            if (masked) result *= 255 * 255;
            for (int y = 0; y < result.rows; y++)
                for (int x = 0; x < result.cols; x++) {
                    const double expected = score(image(Rect(Point(x, y), size)), templ, method);
                    ASSERT_NEAR(result.at<float>(y, x), expected, 1e-5 * std::max(expected, 1.)) << method << masked;
                }
        }
}

TEST(MatchTemplate, MaskWeighsPixels) {
    Mat image, templ, result, uneven;
    // Each channel of each pixel is in or out by itself. The copy shows later that matchTemplate
    // leaves the caller's mask alone.
    const Mat mask = noise({5, 6}, KX_8UC3) & Scalar::all(1), original = mask.clone();
    noise({5, 6}, KX_8UC3, 2).convertTo(uneven, KX_32F, 0.01);
    uneven.setTo(0, mask == 0);
    const Point gap(11, 8);
    for (const double offset : {0., 3000.})
        for (const Mat& m : {mask, uneven})
            for (const int method : {TM_SQDIFF, TM_CCORR_NORMED}) {
                // The image is drawn anew for each combination because the gap is written into it
                // further down. The exact copy is made before that and stays without NaN.
                noise({20, 24}, KX_8UC3).convertTo(image, KX_32F, 1 / 255., offset);
                templ = image(Rect(9, 6, 6, 5)).clone();
                Mat weights, exact;
                m.convertTo(weights, KX_64F);
                image.convertTo(exact, KX_64F);
                const Mat expected = exact(Rect(9, 6, 6, 5)).mul(weights);
                image.at<Vec3f>(gap)[1] = NAN;
                // Values of the template that weigh nothing may be anything, even NaN.
                templ.setTo(NAN, mask == 0);
                matchTemplate(image, templ, result, method, m);
                EXPECT_TRUE(same(mask, original));
                for (int y = 0; y < result.rows; y++)
                    for (int x = 0; x < result.cols; x++) {
                        const float v = result.at<float>(y, x);
                        const Point p = gap - Point(x, y);
                        const Mat window = exact(Rect(x, y, 6, 5)).mul(weights);
                        // The gap is in channel 1 and counts only where that channel has a weight.
                        // There the normed score is -1 and the squared difference above 90, the
                        // most that 6 * 5 * 3 values between 0 and 1 can reach under weights of 1.
                        if (Rect(0, 0, 6, 5).contains(p) && weights.at<Vec3d>(p)[1] != 0)
                            ASSERT_TRUE(method == TM_SQDIFF ? v > 90 : v == -1) << x << ", " << y;
                        else
                            ASSERT_NEAR(v, score(window, expected, method), 1e-4) << x << ", " << y;
                    }
            }
    // Where no pixel has a weight, each place is a perfect match.
    matchTemplate(image, templ, result, TM_CCORR_NORMED, Mat(templ.size(), KX_8UC3, Scalar()));
    EXPECT_EQ(countNonZero(result != 1), 0);
    EXPECT_ERROR(-213, "", matchTemplate(image, templ, result, TM_CCOEFF, mask));
    // With a mask the two images aren't exchanged, so a template larger than the image is refused.
    EXPECT_ERROR(-215, "image.rows >= templ.rows && image.cols >= templ.cols",
                 matchTemplate(templ, image, result, TM_SQDIFF, Mat(image.size(), KX_8UC3)));
    for (int i = 0; i < 300; i++) {  // rounding leaves no perfect fit below 0
        noise({20, 20}, KX_8U, i).convertTo(image, KX_32F, 1 / 255.);
        matchTemplate(image, image, result, TM_SQDIFF, Mat(image.size(), KX_32F, Scalar(1)));
        ASSERT_GE(result.at<float>(0), 0) << i;
    }
}

TEST(MatchTemplate, FlatTemplatesAndWindowsHaveScoresOfTheirOwn) {
    Mat result;
    // A NaN differs from any v and so fails this too.
    const auto all = [&](double v) { return countNonZero(result != v) == 0; };
    const Mat image = noise({40, 40}, KX_8U), black(40, 40, KX_8U, Scalar());
    for (const int value : {1, 77, 200}) {  // however their variance is rounded
        // A flat template has no deviations, and the formula would be 0 / 0; the score is defined
        // as 1 at all places.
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
    // Windows are 5 rows high, so those that begin in rows 0 to 2 contain the lit row 2 and the
    // later ones are black. These must score exactly 0, not a rounding error divided by another.
    EXPECT_EQ(countNonZero(result.rowRange(0, 3) > 0.1), 3 * result.cols);
    EXPECT_EQ(countNonZero(result.rowRange(3, result.rows)), 0);

    Mat large(300, 300, KX_32F);  // whose sums of squares are rounded
    randu(large, 0, 1e6);
    large(Rect(40, 40, 80, 80)) = Scalar(713400);
    matchTemplate(large, large(Rect(150, 150, 16, 16)), result, TM_CCOEFF_NORMED);
    // A 16 x 16 window lies wholly in the flat square of side 80 at 80 - 16 + 1 = 65 places each
    // way, beginning at 40.
    EXPECT_EQ(countNonZero(result(Rect(40, 40, 65, 65))), 0);
}

TEST(MatchTemplate, RefusesWhatDoesNotFit) {
    Mat result;
    const Mat image(9, 9, KX_8U, Scalar(1));
    EXPECT_ERROR(-215, "KX_TM_SQDIFF <= method && method <= KX_TM_CCOEFF_NORMED",
                 matchTemplate(image, image, result, KX_TM_CCOEFF_NORMED + 1));
    EXPECT_ERROR(-215, "(depth == KX_8U || depth == KX_32F) && type == _templ.type() && _img.dims() <= 2",
                 matchTemplate(image, Mat(3, 3, KX_32F), result, TM_CCORR));
    // This template is taller than the image but narrower, so neither fits into the other.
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
         // Drawn once, as the template and its mask must have the same size.
         const std::vector<int> size = {number(1, 3), number(1, 9)};
         const Mat& templ = array(size, image.type());
         matchTemplate(image, templ, rounded(), one(TM_SQDIFF, TM_CCORR_NORMED), array(size, image.type()));
     }},
};

}  // namespace

TEST_OPERATIONS(Matching, operations)
