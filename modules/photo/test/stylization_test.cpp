/*
 * Checks the edge preserving filters against a slow reference, and the sketch, the stylization and
 * the single filter steps against values that can be worked out by hand. The reference, smoothed,
 * turns color differences into distances between neighbours and then averages along rows and
 * columns by turns. Its window radius also explains the numbers expected of the pencil sketch and
 * the bounds of the box filter. Refused input is checked as well, partly by the output staying
 * empty.
 */
#include <cmath>

#include "kestrix2/imgproc/filtering.hpp"
#include "kestrix2/photo/hal/domain_filter.hpp"
#include "kestrix2/photo/retouching.hpp"
#include "test.hpp"

using namespace kx;
using namespace kx::test;

namespace {

// Blurring makes neighbours similar, so that there is something to smooth between the edges. It
// also narrows the range of values, which normalize widens to 0..255 again.
Mat blurredNoise(int rows, int cols, int cn) {
    Mat m = noise({rows, cols}, KX_8UC(cn));
    GaussianBlur(m, m, Size(7, 7), 0);
    normalize(m, m, 0, 255, NORM_MINMAX);
    return m;
}

// Three passes along rows and columns, pixel by pixel in double precision.
Mat smoothed(const Mat& src, double s, double r, int flags) {
    const int cn = src.channels();
    Mat image;
    src.convertTo(image, KX_64F, 1 / 255.);
    Mat steps[2];
    for (int d = 0; d < 2; d++) {
        // Transposing for d = 1 lets the same loop along rows measure the distances between rows.
        const Mat v = d ? Mat(image.t()) : image;
        // Entry x is the distance from x - 1 to x: 1 plus s / r times the differences summed over
        // the channels. With s = 60 and r = 0.4, a difference of 0.1 in one channel gives 1 + 150
        // * 0.1 = 16. All channels share it, it comes from the unfiltered image, and entry 0 is
        // never read.
        steps[d] = Mat::ones(v.size(), KX_64F);
        for (int y = 0; y < v.rows; y++)
            for (int x = 1; x < v.cols; x++)
                for (int c = 0; c < cn; c++)
                    steps[d].at<double>(y, x) +=
                        s / r * std::abs(v.ptr<double>(y)[x * cn + c] - v.ptr<double>(y)[(x - 1) * cn + c]);
    }
    // Even passes go along rows and odd ones along columns. The factor is 4, 4, 2, 2, 1, 1, and as
    // 3 * (16 + 4 + 1) = 63, the squared extents of each direction add up to s * s.
    for (int pass = 0; pass < 6; pass++) {
        const double extent = s * std::sqrt(3.) * (4 >> pass / 2) / std::sqrt(63.);
        const int n = image.cols;
        for (int y = 0; y < image.rows; y++)
            for (int c = 0; c < cn; c++) {
                const double* const step = steps[pass % 2].ptr<double>(y);
                const auto v = [&](int x) -> double& { return image.ptr<double>(y)[x * cn + c]; };
                const auto weight = [&](int x) { return std::exp(-std::sqrt(2.) / extent * step[x]); };
                if (flags == FILTER_RECURSIVE) {
                    // Works in place: each pixel moves towards its left neighbour, which has
                    // already been smoothed. The way back needs weight(x + 1), because the
                    // distance between x and x + 1 is stored at x + 1.
                    for (int x = 1; x < n; x++) v(x) += weight(x) * (v(x - 1) - v(x));
                    for (int x = n - 2; x >= 0; x--) v(x) += weight(x + 1) * (v(x + 1) - v(x));
                    continue;
                }
                // Collected apart, since later windows still have to read the values from before
                // this pass.
                std::vector<double> means;
                for (int x = 0; x < n; x++) {
                    double sum = v(x), count = 1, way = 0;
                    // Adds up distances until the window is full. A pixel exactly at the radius
                    // counts on the right but not on the left, where the comparison is strict.
                    for (int i = x + 1; i < n && (way += step[i]) <= extent * std::sqrt(3.); i++, count++) sum += v(i);
                    way = 0;
                    for (int i = x - 1; i >= 0 && (way += step[i + 1]) < extent * std::sqrt(3.); i--, count++)
                        sum += v(i);
                    means.push_back(sum / count);
                }
                for (int x = 0; x < n; x++) v(x) = means[x];
            }
        // Turns the image for the next pass, in step with steps[pass % 2]. After six turns it is
        // upright again.
        image = image.t();
    }
    return image;
}

}  // namespace

TEST(Stylization, EdgePreservingFilter) {
    const struct {
        int rows, cols, cn, flags;
        float s, r;
    } cases[] = {
        {70, 133, 3, FILTER_RECURSIVE, 60, 0.4f},  {33, 20, 1, FILTER_RECURSIVE, 10, 0.1f},
        {1, 90, 2, FILTER_RECURSIVE, 10, 0.9f},    {50, 133, 3, FILTER_NORMALIZED, 21, 0.4f},
        {90, 1, 3, FILTER_NORMALIZED, 5.5f, 0.9f},
    };
    for (const auto& c : cases) {
        const Mat image = blurredNoise(c.rows + 2, c.cols + 2, c.cn), src = inner(image);
        Mat dst, expected;
        edgePreservingFilter(src, dst, c.flags, c.s, c.r);
        smoothed(src, c.s, c.r, c.flags).convertTo(expected, KX_8U, 255);
        EXPECT_LE(norm(dst, expected, NORM_INF), 1) << c.rows << " x " << c.cols << ", " << c.flags;
        // Being one level off is for rounding only and has to be rare: 70 x 133 pixels allow at
        // most 20 of their 27930 values to differ. countNonZero needs the single channel.
        EXPECT_LT(countNonZero(Mat(dst != expected).reshape(1)), 3 + int(dst.total() / 500));
        edgePreservingFilter(src, dst, 0);
        EXPECT_TRUE(same(src, dst));
    }
    // Where every difference is an edge nothing changes.
    const Mat image = noise({30, 40}, KX_8UC3);
    // With s / r = 6e8, one level of difference is a distance of over two million, against a
    // largest radius of about 91. Only equal neighbours can share a window.
    Mat dst;
    edgePreservingFilter(image, dst, FILTER_NORMALIZED, 60, 1e-7f);
    EXPECT_LE(norm(dst, image, NORM_INF), 1);
    // Emptied so that the last check can tell that none of the refused calls allocated an output.
    dst.release();

    EXPECT_ERROR(-215, "s >= 0", edgePreservingFilter(Mat(), dst));
    EXPECT_ERROR(-215, "img.channels() <= 3", edgePreservingFilter(Mat(4, 4, KX_8UC4), dst));
    EXPECT_ERROR(-215, "img.channels() == 3", edgePreservingFilter(Mat(4, 4, KX_8U), dst, FILTER_NORMALIZED));
    for (const int flags : {FILTER_RECURSIVE, FILTER_NORMALIZED})
        EXPECT_ERROR(-215, "sigma_s > 0 && sigma_r > 0 && isfinite(sigma_s / sigma_r)",
                     edgePreservingFilter(Mat(4, 4, KX_8UC3), dst, flags, 60, 0));
    EXPECT_TRUE(dst.empty());
}

TEST(Stylization, PencilSketch) {
    // Flat parts away from the borders are as far from edges as it gets; the left half and the right one are apart.
    Mat src(300, 400, KX_8UC3, Scalar(40, 80, 120)), gray, color;
    src.colRange(200, 400).setTo(Scalar::all(200));
    pencilSketch(src, gray, color, 60, 0.1f, 0.002f);
    EXPECT_EQ(gray.type(), KX_8UC1);
    // The widest radius is 60 * 3 * 4 / sqrt(63), about 90.7, so a flat window holds 90 + 1 + 90 =
    // 181 pixels, and the row and the column together 362. The shade is 184.6, rounded to 185.
    EXPECT_EQ(gray.at<uchar>(150, 100), kxRound(362 * 0.002 * 255));
    // Column 199 is the last one before the edge: its row window has only the 90 pixels to the
    // left and itself.
    EXPECT_EQ(gray.at<uchar>(150, 199), kxRound((181 + 91) * 0.002 * 255));
    // The right half is gray, so its color sketch has the pencil shade in each channel.
    EXPECT_EQ(color.at<Vec3b>(150, 300), Vec3b::all(gray.at<uchar>(150, 300)));
    pencilSketch(src, noArray(), gray, 60, 0.1f, 0.002f);
    EXPECT_EQ(norm(gray, color), 0);
}

TEST(Stylization, OutlinesAreBlack) {
    Mat src(60, 80, KX_8UC3, Scalar(40, 80, 120)), dst;
    src.colRange(40, 80).setTo(Scalar::all(255));
    stylization(src, dst);
    EXPECT_LE(norm(Vec3i(dst.at<Vec3b>(30, 10)), Vec3i(40, 80, 120), NORM_INF), 1);
    // Columns 39 and 40 are the two sides of the edge, and the outline covers both.
    EXPECT_EQ(dst.at<Vec3b>(30, 39), Vec3b());
    EXPECT_EQ(dst.at<Vec3b>(30, 40), Vec3b());
    EXPECT_ERROR(-206, "Unknown/unsupported color conversion code", detailEnhance(src, dst));
}

TEST(Stylization, WindowsAndDifferences) {
    // Copies the list, so the row doesn't depend on the lifetime of the vector.
    const auto rowOf = [](const std::vector<float>& values) { return Mat(values, true).reshape(1, 1).clone(); };
    Domain_Filter filter;
    Mat image(1, 4, KX_32F), coordinates = rowOf({1, 2, 7, 8}), counts, differences = rowOf({9, 9, 9, 9});
    filter.compute_boxfilter(image, coordinates, counts, 1);
    // Bounds count from 1. Around 2 with radius 1, the lower one is the first coordinate above 1
    // and the upper one the first above 3, which is 7 at position 3. So a coordinate exactly 1
    // higher is inside and one exactly 1 lower is not, as in smoothed; 5 means past the end.
    EXPECT_TRUE(same(filter.lower_bound, rowOf({1, 2, 3, 4})));
    EXPECT_TRUE(same(filter.upper_bound, rowOf({3, 3, 5, 5})));
    const float a = std::exp(-std::sqrt(2.f) / 3);  // what remains after a step of 1 at this extent
    Mat values = rowOf({0, 1, 1}), steps = rowOf({1, 1, 2});
    filter.compute_Rfilter(values, steps, 3);
    // The way forward: 1 + a * (0 - 1), then 1 + a * a * (second - 1) for the step of 2. The way
    // back starts from third, so about 0.33, 0.52 and 0.76 remain.
    const float second = 1 - a, third = 1 - a * a * a;
    const float back = second + a * a * (third - second);
    EXPECT_LT(norm(values, rowOf({a * back, back, third}), NORM_INF), 1e-6);
    // Each entry is the next coordinate minus its own. The last has no successor and keeps its 9.
    filter.getGradientx(coordinates, differences);
    EXPECT_TRUE(same(differences, rowOf({1, 5, 1, 9})));
}

TEST(Stylization, Decolorization) {
    Mat gray, color;
    EXPECT_ERROR(-215, "!I.empty() && (I.channels()==3)", decolor(Mat(3, 5, KX_8U), gray, color));
    EXPECT_ERROR(-206, "Unknown/unsupported color conversion code", decolor(Mat(3, 5, KX_8UC3), gray, color));
    EXPECT_TRUE(gray.empty() && color.empty());
}
