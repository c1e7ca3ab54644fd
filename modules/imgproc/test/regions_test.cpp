/*
 * Checks connected components, distance transforms and flood fills against slow references that
 * follow the definitions directly. Random pictures go through both, and the results have to match
 * exactly. fillRegions gives the labels including the order of their numbers, nearest searches all
 * zeros with a length function such as bySteps makes, and fillSlowly grows a region pixel by
 * pixel. Smaller tests around them pin down the limits: full label ranges, pictures without zeros,
 * extreme tolerances, refused arguments and the C functions.
 */
#include <map>

#include "kestrix2/core/legacy.hpp"
#include "kestrix2/imgproc/imgproc_c.h"
#include "kestrix2/imgproc/regions.hpp"
#include "operations.hpp"

using namespace kx;
using namespace kx::test;

namespace {

// So many of 256 pixels are set.
Mat blobs(Size size, int density, unsigned seed) {
    Mat m = noise({size.height, size.width}, KX_8U, seed);
    for (int y = 0; y < m.rows; y++)
        for (int x = 0; x < m.cols; x++) {
            uchar& v = m.at<uchar>(y, x);
            // The value is raised by one because a noise value of 0 would otherwise pass for
            // background: at density 20, values 0 to 19 become 1 to 20 and the others 0.
            v = v < density ? static_cast<uchar>(v + 1) : 0;
        }
    return m;
}

// Labels by filling from each pixel that has none, in blocks of `block` x `block` or one after the other.
Mat_<int> fillRegions(const Mat& image, int connectivity, int block, int& count) {
    Mat_<int> labels = Mat::zeros(image.rows, image.cols, KX_32S);
    // Label 0 is the background and counts as well, so an empty image already has one label.
    count = 1;
    const auto fill = [&](Point seed) {
        std::vector<Point> stack = {seed};
        while (!stack.empty()) {
            const Point p = stack.back();
            stack.pop_back();
            // Neighbours are pushed unchecked and sorted out here. One that was pushed several
            // times has its label by then and is skipped, which also brings the loop to an end.
            if (p.x < 0 || p.y < 0 || p.x >= image.cols || p.y >= image.rows) continue;
            if (image.at<uchar>(p.y, p.x) == 0 || labels(p.y, p.x) != 0) continue;
            labels(p.y, p.x) = count;
            for (int dy = -1; dy <= 1; dy++)
                for (int dx = -1; dx <= 1; dx++)
                    if (connectivity == 8 || dx == 0 || dy == 0) stack.emplace_back(p.x + dx, p.y + dy);
        }
    };
    // The order of the seeds decides the numbers. In blocks of 2, a pixel at row 1, column 0 is
    // met before one at row 0, column 2; row by row it is the other way round.
    for (int y = 0; y < image.rows; y += block)
        for (int x = 0; x < image.cols; x += block)
            for (int i = y; i < std::min(y + block, image.rows); i++)
                for (int k = x; k < std::min(x + block, image.cols); k++)
                    if (image.at<uchar>(i, k) != 0 && labels(i, k) == 0) {
                        fill({k, i});
                        // Raised after the fill, which writes the current count as its label. In
                        // the end count is one more than the last label.
                        count++;
                    }
    return labels;
}

}  // namespace

TEST(ConnectedComponents, NumbersRegionsInOrderAndMeasuresThem) {
    for (const Size size : {Size(0, 3), Size(1, 1), Size(5, 1), Size(1, 6), Size(64, 7), Size(200, 31), Size(333, 40)})
        for (const int density : {0, 20, 90, 130, 200, 256})
            for (const int connectivity : {4, 8})
                for (const int algorithm : {CCL_DEFAULT, CCL_WU, CCL_GRANA}) {
                    SCOPED_TRACE(testing::Message()
                                 << size << ' ' << density << ' ' << connectivity << ' ' << algorithm);
                    const Mat image = blobs(size, density, density + size.width);
                    int count = 0;
                    // With 8 neighbours, the algorithms other than CCL_WU number the regions in
                    // the order of 2 x 2 blocks.
                    const bool blocks = connectivity == 8 && algorithm != CCL_WU;
                    const Mat_<int> expected = fillRegions(image, connectivity, blocks ? 2 : 1, count);
                    Mat labels, narrow, stats, centroids;
                    ASSERT_EQ(connectedComponents(image, labels, connectivity, KX_32S, algorithm), count);
                    EXPECT_TRUE(same(labels, expected));
                    ASSERT_EQ(
                        connectedComponentsWithStats(image, narrow, stats, centroids, connectivity, KX_16U, algorithm),
                        count);
                    narrow.convertTo(narrow, KX_32S);
                    EXPECT_TRUE(image.empty() || same(narrow, expected));
                    Mat_<int> extents(count, 5);  // the outermost pixels, then how many
                    Mat_<double> sums = Mat::zeros(count, 2, KX_64F);
                    for (int i = 0; i < count; i++) Mat(Mat_<int>{{INT_MAX, INT_MAX, 0, 0, 0}}).copyTo(extents.row(i));
                    for (int y = 0; y < image.rows; y++)
                        for (int x = 0; x < image.cols; x++) {
                            int* const e = extents[expected(y, x)];
                            e[0] = std::min(e[0], x), e[1] = std::min(e[1], y);
                            e[2] = std::max(e[2], x), e[3] = std::max(e[3], y);
                            e[4]++;
                            sums(expected(y, x), 0) += x;
                            sums(expected(y, x), 1) += y;
                        }
                    for (int i = 0; i < count; i++) {
                        int* const e = extents[i];
                        // A label may have no pixels, as the background of an empty image. Then
                        // left and top stay INT_MAX, width and height are 2, and the centroid is
                        // NaN.
                        const bool none = e[4] == 0;
                        for (const int k : {0, 1}) {
                            e[k + 2] = none ? 2 : e[k + 2] - e[k] + 1;
                            const double mean = centroids.at<double>(i, k);
                            // The sums are whole numbers that a double holds exactly, so the means
                            // can be compared for equality.
                            ASSERT_TRUE(none ? std::isnan(mean) : mean == sums(i, k) / e[4]) << i;
                        }
                    }
                    EXPECT_TRUE(same(stats, extents));
                }
}

// Either measure can be left out with noArray. The background covers columns 0 and 1, so its
// centroid is at 0.5; region 1 covers 2 and 3 and gets 2.5.
TEST(ConnectedComponents, MeasuresWhatIsWanted) {
    const Mat image = Mat_<uchar>{{0, 0, 1, 1}};
    Mat labels, stats, centroids;
    EXPECT_EQ(connectedComponentsWithStats(image, labels, stats, noArray()), 2);
    EXPECT_TRUE(same(stats, Mat_<int>{{0, 0, 2, 1, 2}, {2, 0, 2, 1, 2}}));
    EXPECT_EQ(connectedComponentsWithStats(image, labels, noArray(), centroids), 2);
    EXPECT_TRUE(same(centroids, Mat_<double>{{0.5, 0}, {2.5, 0}}));

    labels = 7;
    // Centroids are doubles, which a matrix fixed to floats cannot take. That has to be found
    // before the labels are written, so their 7 survives.
    Mat_<float> floats;
    EXPECT_ANY_THROW(connectedComponentsWithStats(image, labels, stats, floats));
    EXPECT_EQ(labels.at<int>(0, 0), 7);
}

TEST(ConnectedComponents, RefusesWhatItCannotLabel) {
    Mat labels;
    const Mat image(2, 2, KX_8U, Scalar(1));
    EXPECT_ERROR(-210, "the type of labels must be 16u or 32s", connectedComponents(image, labels, 8, KX_32SC2));
    EXPECT_ERROR(-215, "L.channels() == 1 && I.channels() == 1", connectedComponents(Mat(2, 2, KX_8UC2), labels));
    EXPECT_ERROR(-215, "connectivity == 8 || connectivity == 4", connectedComponents(image, labels, 6, KX_32S, 7));
    EXPECT_ERROR(-215, "ccltype == CCL_GRANA || ccltype == CCL_WU || ccltype == CCL_DEFAULT",
                 connectedComponents(image, labels, 8, KX_32S, 2));
    EXPECT_ERROR(-215, "iDepth == KX_8U || iDepth == KX_8S", connectedComponents(Mat(2, 2, KX_16U), labels));

    Mat dots(512, 513, KX_8U, Scalar(0));  // one region more than 16 bits can tell apart
    // Dots on every second row and column, 256 x 256 of them, do not touch even at the corners, so
    // each is a region.
    for (int i = 0; i < 65536; i++) dots.at<uchar>(i / 256 * 2, i % 256 * 2) = 1;
    EXPECT_EQ(connectedComponents(dots, labels), 65537);
    EXPECT_ERROR(-210, "there are more regions than 16-bit labels", connectedComponents(dots, labels, 8, KX_16U));
    // Without this dot, 65535 regions and the background make 65536 labels, and the last, 65535,
    // just fits into 16 bits.
    dots.at<uchar>(0, 0) = 0;
    EXPECT_EQ(connectedComponents(dots, labels, 8, KX_16U), 65536);
    EXPECT_EQ(labels.at<ushort>(510, 510), 65535);
}

namespace {

std::vector<Point> zerosOf(const Mat& src) {
    std::vector<Point> zeros;
    for (int y = 0; y < src.rows; y++)
        for (int x = 0; x < src.cols; x++)
            if (src.at<uchar>(y, x) == 0) zeros.emplace_back(x, y);
    return zeros;
}

double nearest(const std::vector<Point>& zeros, Point p, const std::function<double(int dx, int dy)>& length) {
    double result = INFINITY;
    for (const Point& z : zeros) result = std::min(result, length(std::abs(z.x - p.x), std::abs(z.y - p.y)));
    return result;
}

// By steps beside, to the corner and as a knight moves.
std::function<double(int, int)> bySteps(double a, double b, double c) {
    return [=](int dx, int dy) {  // sorted, it takes the two kinds of step that lie next to its direction
        const int far = std::max(dx, dy), near = std::min(dx, dy);
        // Without knight's steps: 5 across and 2 down take 3 straight steps and 2 to the corner.
        if (c == 0) return (far - near) * a + near * b;
        // A knight's step covers 2 and 1. For 5 and 1 the way is 3a + c, for 3 and 2 it is c + b.
        return far >= 2 * near ? (far - 2 * near) * a + near * c : (far - near) * c + (2 * near - far) * b;
    };
}

}  // namespace

TEST(DistanceTransform, FindsTheNearestZero) {
    // The step lengths are written as fractions of 65536 because results are compared for
    // equality, and 91750 / 65536 is not quite 1.4. Byte results stop at 255, and there a mask
    // size of 7 is accepted.
    const struct {
        int type, maskSize, depth;
        std::function<double(int, int)> length;
    } cases[] = {
        {DIST_L2, 0, KX_32F, [](int dx, int dy) { return std::sqrt(dx * dx + dy * dy); }},
        {DIST_L2, 3, KX_32F, bySteps(62587 / 65536., 89738 / 65536., 0)},
        {DIST_L2, 5, KX_32F, bySteps(1, 91750 / 65536., 143976 / 65536.)},
        {DIST_L1, 0, KX_32F, [](int dx, int dy) { return dx + dy; }},
        {DIST_C, 5, KX_32F, [](int dx, int dy) { return std::max(dx, dy); }},
        {DIST_L1, 7, KX_8U, [](int dx, int dy) { return std::min(dx + dy, 255); }},
    };
    for (const Size size : {Size(1, 1), Size(1, 40), Size(7, 5), Size(100, 33), Size(600, 3), Size(3, 600)})
        for (const int zeros : {1, 2, 30})
            for (const auto& [type, maskSize, depth, length] : cases) {
                SCOPED_TRACE(testing::Message() << size << ' ' << zeros << ' ' << type << ' ' << maskSize);
                Mat src(size.height, size.width, KX_8U, Scalar(9));
                // The fixed seed makes a failure repeat itself. A pixel may be drawn twice, so
                // zeros is the most there can be, and zerosOf collects what is really there.
                RNG random(zeros * size.width);
                for (int i = 0; i < zeros; i++)
                    src.at<uchar>(random.uniform(0, size.height), random.uniform(0, size.width)) = 0;
                Mat dst;
                distanceTransform(src, dst, type, maskSize, depth);
                ASSERT_EQ(dst.type(), depth);
                const std::vector<Point> found = zerosOf(src);
                for (int y = 0; y < src.rows; y++)
                    for (int x = 0; x < src.cols; x++) {
                        const double d = depth == KX_8U ? dst.at<uchar>(y, x) : dst.at<float>(y, x);
                        // The expected length is worked out in double and rounded to float once,
                        // so the transform must not gather rounding errors of its own.
                        ASSERT_EQ(d, static_cast<float>(nearest(found, {x, y}, length))) << x << ", " << y;
                    }
            }
}

TEST(DistanceTransform, IsExactInWidePictures) {
    Mat src(1, 9000, KX_8U, Scalar(1)), dst;
    src.colRange(6000, 6050) = Scalar(0);
    distanceTransform(src, dst);
    for (int x = 0; x < src.cols; x++) ASSERT_EQ(dst.at<float>(x), std::max({6000 - x, x - 6049, 0})) << x;
}

// With no zero to measure to, the result is a fixed number that depends on the mask size and the
// depth, and the labels are 0. Callers that need a real distance have to expect these values.
TEST(DistanceTransform, ReportsTheLongestWithoutAnyZero) {
    const Mat src(5, 70, KX_8U, Scalar(1));
    const auto everywhere = [](const Mat& m, double v) { return countNonZero(m != v) == 0; };
    Mat dst, labels;
    distanceTransform(src, dst);
    EXPECT_TRUE(everywhere(dst, 31622776));
    distanceTransform(src, dst, DIST_L2, 5);
    EXPECT_TRUE(everywhere(dst, 8192));
    distanceTransform(src, dst, DIST_L1, 3, KX_8U);
    EXPECT_TRUE(everywhere(dst, 255));
    distanceTransform(src, dst, labels, DIST_L2, 5);
    EXPECT_TRUE(everywhere(dst, 8192) && everywhere(labels, 0));
    distanceTransform(Mat(3, 0, KX_8U), dst, DIST_L1, 3, KX_8U);
    EXPECT_TRUE(dst.empty());
}

TEST(DistanceTransform, NamesTheNearestZeroOrRegion) {
    for (const int labelType : {DIST_LABEL_CCOMP, DIST_LABEL_PIXEL}) {
        const Mat src = blobs({60, 45}, 235, 4);
        Mat dst, labels, plain, numbers;
        distanceTransform(src, dst, labels, DIST_L2, 5, labelType);
        distanceTransform(src, plain, DIST_L2, 5);
        EXPECT_TRUE(same(dst, plain));
        const Mat zeros = src == 0;
        // CCL_WU, because regions of zeros are numbered row by row here, not by the 2 x 2 blocks
        // of the default.
        connectedComponents(zeros, numbers, 8, KX_32S, CCL_WU);
        int count = 0;
        // For single pixels the region numbers are replaced by 1, 2, 3 and so on in row order.
        for (int y = 0; y < src.rows; y++)
            for (int x = 0; x < src.cols; x++)
                if (zeros.at<uchar>(y, x) && labelType == DIST_LABEL_PIXEL) numbers.at<int>(y, x) = ++count;
        std::map<int, std::vector<Point>> byNumber;
        for (const Point& p : zerosOf(src)) byNumber[numbers.at<int>(p)].push_back(p);
        const auto length = bySteps(1, 91750 / 65536., 143976 / 65536.);
        for (int y = 0; y < src.rows; y++)
            for (int x = 0; x < src.cols; x++) {
                // Several zeros can be equally near, so the label is not compared with a number.
                // Instead, the nearest zero that bears it must lie at the distance reported. A
                // label that no zero bears finds an empty list, for which nearest gives infinity.
                const double d = nearest(byNumber[labels.at<int>(y, x)], {x, y}, length);
                ASSERT_EQ(dst.at<float>(y, x), static_cast<float>(d)) << x << ", " << y;
            }
    }
    // Of two that are as near, the one above wins, and then the left one.
    Mat src(5, 5, KX_8U, Scalar(1)), dst, labels;
    // All four are 2 away from the centre. In row order the upper one is 1, the left one 2, the
    // right one 3 and the lower one 4.
    src.at<uchar>(0, 2) = src.at<uchar>(2, 0) = src.at<uchar>(2, 4) = src.at<uchar>(4, 2) = 0;
    distanceTransform(src, dst, labels, DIST_L1, 5, DIST_LABEL_PIXEL);
    EXPECT_EQ(labels.at<int>(2, 2), 1);
}

TEST(DistanceTransform, RefusesOtherArguments) {
    Mat dst, labels;
    const Mat src(2, 2, KX_8U, Scalar(0));
    EXPECT_ERROR(-215, "src.type() == KX_8UC1", distanceTransform(Mat(2, 2, KX_8UC3), dst));
    EXPECT_ERROR(-215, "src.type() == KX_8UC1", distanceTransform(Mat(2, 2, KX_32F), dst, DIST_L1, 3, KX_8U));
    EXPECT_ERROR(-201, "Mask size should be 3 or 5 or 0 (precise)", distanceTransform(src, dst, DIST_L1, 4));
    EXPECT_ERROR(-215, "distType == KX_DIST_C || distType == KX_DIST_L1 || distType == KX_DIST_L2",
                 distanceTransform(src, dst, 7, 3));
    EXPECT_ERROR(-215, "labelType == DIST_LABEL_PIXEL || labelType == DIST_LABEL_CCOMP",
                 distanceTransform(src, dst, labels, DIST_L1, 4, 2));
    distanceTransform(src, dst, 7, 0);  // exact ones ignore the type
    // With labels a mask size of 4 is accepted, which without them is an error.
    distanceTransform(src, dst, labels, DIST_L1, 4);
}

namespace {

// Fills pixel by pixel: each that is taken looks at its neighbours.
int fillSlowly(Mat& image, Mat_<uchar>& mask, Point seed, const Scalar& color, double below, double above, int flags,
               Rect& rect) {
    // Comparisons use this copy from before the painting. Read from the image itself, a pixel
    // already painted would be judged by its new colour.
    Mat values;
    image.convertTo(values, KX_64F);
    const int cn = image.channels();
    const auto within = [&](Point a, Point b) {
        for (int c = 0; c < cn; c++) {
            const double d = values.ptr<double>(a.y)[a.x * cn + c] - values.ptr<double>(b.y)[b.x * cn + c];
            // Put as a negation so that a NaN, which fails both comparisons, counts as outside.
            if (!(d >= -below && d <= above)) return false;
        }
        return true;
    };
    int area = 0;
    int left = INT_MAX, top = INT_MAX, right = 0, bottom = 0;
    std::vector<Point> stack;
    const auto take = [&](Point p) {
        // The mask has a rim one pixel wide, hence the + 1. Marking here, and not when the pixel
        // is popped, keeps it from being pushed and counted twice.
        mask(p.y + 1, p.x + 1) = 77;
        stack.push_back(p);
    };
    // A seed that the mask already covers fills nothing: area 0 and an empty rectangle.
    if (!mask(seed.y + 1, seed.x + 1)) take(seed);
    while (!stack.empty()) {
        const Point p = stack.back();
        stack.pop_back();
        area++;
        left = std::min(left, p.x), right = std::max(right, p.x);
        top = std::min(top, p.y), bottom = std::max(bottom, p.y);
        if (!(flags & FILL_MASK_ONLY)) Mat(image(Rect(p.x, p.y, 1, 1))) = color;
        for (int dy = -1; dy <= 1; dy++)
            for (int dx = -1; dx <= 1; dx++) {
                const Point q(p.x + dx, p.y + dy);
                if (q.x < 0 || q.y < 0 || q.x >= image.cols || q.y >= image.rows || mask(q.y + 1, q.x + 1)) continue;
                // A connectivity other than 8 works as 4, including 0.
                if ((flags & 255) != 8 && dx != 0 && dy != 0) continue;
                // With a fixed range each pixel is measured against the seed, otherwise against
                // the neighbour it is reached from, so a region can drift far from the seed's
                // value.
                if (within(q, flags & FILL_FIXED_RANGE ? seed : p)) take(q);
            }
    }
    rect = area ? Rect(left, top, right - left + 1, bottom - top + 1) : Rect();
    return area;
}

}  // namespace

TEST(FloodFill, TakesTheRegionAroundTheSeed) {
    RNG random(3);
    for (const int type : {KX_8UC1, KX_8UC3, KX_32SC1, KX_32SC3, KX_32FC1, KX_32FC3})
        for (int i = 0; i < 300; i++) {
            SCOPED_TRACE(testing::Message() << typeToString(type) << ' ' << i);
            const int width = random.uniform(1, 150), height = random.uniform(1, 20);
            Mat image(height, width, type);
            // Integer images get only 2 to 11 different values, so equal neighbours are frequent
            // enough for regions to grow.
            random.fill(image, RNG::UNIFORM, 0, random.uniform(2, 12));
            if (i % 3 == 0) image.rowRange(height / 2, height) = Scalar::all(1);
            const Point seed(random.uniform(0, width), random.uniform(0, height));
            // The low byte holds a connectivity of 0, 4 or 8, the next one the 77 that fillSlowly
            // writes as well, and the bits from 16 on the two fill options.
            const int flags = random.uniform(0, 3) * 4 | random.uniform(0, 4) << 16 | 77 << 8;
            const double below = random.uniform(0, 3), above = random.uniform(0, 4);
            // 1 can also be a value of the picture, so painted pixels may look like ones not yet
            // visited.
            const Scalar color = Scalar::all(i % 2 ? 200 : 1);
            Mat_<uchar> mask(height + 2, width + 2, uchar(0)), marked, plain = mask.clone();
            if (i % 2)
                for (int k = 0; k < width; k += 5) mask(random.uniform(0, height + 2), k) = 9;
            marked = mask.clone();

            Mat expected = image.clone(), filled = image.clone(), unmasked = image.clone(), equal = image.clone();
            Rect expectedRect, rect;
            const int area = fillSlowly(expected, marked, seed, color, below, above, flags, expectedRect);
            ASSERT_EQ(floodFill(filled, mask, seed, color, &rect, Scalar::all(below), Scalar::all(above), flags), area);
            EXPECT_EQ(rect, expectedRect);
            EXPECT_TRUE(same(filled, expected));
            // Only the inside is compared, because floodFill also sets the rim of the mask, as its
            // first row shows, while fillSlowly leaves it alone.
            const Rect inside(1, 1, width, height);
            EXPECT_TRUE(same(mask(inside), marked(inside)));
            EXPECT_EQ(countNonZero(mask.row(0)), width + 2);

            // Equal pixels without a mask take a way of their own.
            Mat_<uchar> none = plain.clone();
            // Of the flags only the connectivity is kept, and both tolerances are 0. This mask has
            // no marks beforehand.
            const int same_ = fillSlowly(equal, none, seed, color, 0, 0, flags & 255, expectedRect);
            ASSERT_EQ(floodFill(unmasked, seed, color, &rect, {}, {}, flags & 255), same_);
            EXPECT_EQ(rect, expectedRect);
            EXPECT_TRUE(same(unmasked, equal));
        }
}

TEST(FloodFill, ConvertsTolerances) {
    const Mat row = Mat_<uchar>{{3, 0, 5, 255, 3}};
    const auto area = [&](const Mat& m, double below, double above) {
        Mat copy = m.clone();
        return floodFill(copy, {0, 0}, 100, nullptr, below, above, 4 | FILL_FIXED_RANGE);
    };
    EXPECT_EQ(area(row, 5, 2.9), 3);
    EXPECT_EQ(area(row, 2.9, 9), 1);
    EXPECT_EQ(area(row, 300, 300), 5);
    // INT_MIN - INT_MAX wraps round to 1 in 32 bits, which would pass as within the tolerance.
    Mat far(1, 20, KX_32S, Scalar(INT_MIN));
    far.at<int>(0, 0) = INT_MAX;
    EXPECT_EQ(area(far, 1, 1), 1);
    EXPECT_EQ(area(Mat_<float>{{1, 1.5, NAN}}, 0.5, 0.5), 2);
    // Columns beyond 65535 have to be reached, and the colour 300 is cut to 255.
    Mat wide(2, 70000, KX_8U, Scalar(0));
    EXPECT_EQ(floodFill(wide, {69999, 1}, 300), 140000);
    EXPECT_EQ(countNonZero(wide == 255), 140000);
}

TEST(FloodFill, FollowsDecimalSteps) {
    Mat_<float> slope(1, 100);
    // As floats, neighbours do not lie exactly 0.1 apart, and some differ by slightly more; the
    // whole slope still has to be taken.
    for (int x = 0; x < 100; x++) slope(x) = static_cast<float>((x - 30) / 10.);
    Mat slopes;
    merge(std::vector<Mat>{slope, slope, slope}, slopes);
    for (const Mat& m : {Mat(slope), slopes})
        for (const double step : {0.1, 0.09}) {
            // One fill climbs from the left end and the other descends from the right, each with a
            // tolerance in its own direction only.
            Mat up = m.clone(), down = m.clone();
            const int expected = step == 0.1 ? 100 : 1;
            EXPECT_EQ(floodFill(up, {0, 0}, Scalar::all(50), nullptr, {}, Scalar::all(step)), expected);
            EXPECT_EQ(floodFill(down, {99, 0}, Scalar::all(50), nullptr, Scalar::all(step), {}), expected);
        }
    const auto area = [](float tolerance) {
        Mat m = Mat_<float>{{0, FLT_MAX, INFINITY, -INFINITY}};
        return floodFill(m, {0, 0}, 1, nullptr, tolerance, tolerance);
    };
    // From FLT_MAX to infinity the step is infinite, more than the tolerance, so the fill stops
    // there.
    EXPECT_EQ(area(FLT_MAX), 2);
    EXPECT_EQ(area(INFINITY), 4);
}

TEST(FloodFill, RefusesOtherArguments) {
    // A mask for 3 x 4 has to be 5 x 6: wrong is too narrow, and shorts fits but has another type.
    Mat image(3, 4, KX_8U, Scalar(0)), wrong(5, 5, KX_8U, Scalar(0)), shorts(5, 6, KX_16U, Scalar(0));
    Rect rect(1, 2, 3, 4);
    Mat two(3, 4, KX_8UC2), other(3, 4, KX_16U, Scalar(0));
    EXPECT_ERROR(-5, "Number of channels in input image must be 1 or 3", floodFill(two, {0, 0}, 1));
    EXPECT_ERROR(-206, "Connectivity must be 4, 0(=4) or 8", floodFill(image, {0, 0}, 1, nullptr, {}, {}, 5));
    EXPECT_ERROR(-5, "lo_diff and up_diff must be non-negative", floodFill(image, {0, 0}, 1, nullptr, -1));
    EXPECT_ERROR(-211, "Seed point is outside of image", floodFill(image, {4, 0}, 1, &rect));
    // The rectangle is cleared even though the call failed.
    EXPECT_EQ(rect, Rect());
    EXPECT_ERROR(-210, "", floodFill(other, {0, 0}, 1));
    EXPECT_ERROR(-215, "mask.rows == size.height+2 && mask.cols == size.width+2", floodFill(image, wrong, {0, 0}, 1));
    EXPECT_ERROR(-215, "mask.type() == KX_8U", floodFill(image, shorts, {0, 0}, 1));
}

TEST(Regions, ReachCallersFromC) {
    Mat src(4, 6, KX_8U, Scalar(1)), distances(4, 6, KX_32F), labels(4, 6, KX_32S), expected, expectedLabels;
    src.at<uchar>(1, 1) = src.at<uchar>(3, 5) = 0;
    KxMatND src_ = kxMatND(src), distances_ = kxMatND(distances), labels_ = kxMatND(labels);
    // The C function writes through headers into matrices that the caller has allocated, so their
    // types have to fit beforehand.
    kxDistTransform(&src_, &distances_, KX_DIST_L2, 5, nullptr, &labels_, DIST_LABEL_PIXEL);
    distanceTransform(src, expected, expectedLabels, DIST_L2, 5, DIST_LABEL_PIXEL);
    EXPECT_TRUE(same(distances, expected) && same(labels, expectedLabels));
    EXPECT_ERROR(-215, "KX_MAT_TYPE(mtype) == m.type()", kxDistTransform(&src_, &labels_, 2, 5, nullptr, nullptr, 0));

    KxConnectedComp component;
    kxFloodFill(&src_, {0, 0}, {{300}}, {}, {}, &component, 4, nullptr);
    // All 24 pixels but the 2 zeros. The component reports the colour as given, 300, while the
    // pixels are cut to 255.
    EXPECT_EQ(component.area, 22);
    EXPECT_EQ(component.value.val[0], 300);
    EXPECT_EQ(component.rect.width, 6);
    EXPECT_EQ(src.at<uchar>(0, 5), 255);
}

namespace {

// The choices include some that are refused above, such as connectivity 5 and 8-bit labels.
const Operation operations[] = {
    CALL(connectedComponents(plane({KX_8U, KX_8S}), apart(), one(4, 8, 5), one(KX_32S, KX_16U, KX_8U), number(-1, 2))),
    CALL(connectedComponentsWithStats(plane({KX_8U}), apart(), apart(), apart(), one(4, 8))),
    CALL(distanceTransform(plane({KX_8U}), out(), number(0, 4), one(0, 3, 5), one(KX_8U, KX_32F))),
    CALL(distanceTransform(plane({KX_8U}), apart(), apart(), number(0, 4), 5, number(0, 2))),
    CALL(floodFill(inout({KX_8U, KX_32S, KX_32F}), {number(0, 3), number(0, 3)}, scalar(), nullptr, real(), real(),
                   one(4, 8))),
};

}  // namespace

TEST_OPERATIONS(Regions, operations)
