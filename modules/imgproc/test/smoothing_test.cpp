/*
 * Checks Gaussian, box and squared box filters, and in places other filters, against slow models
 * written out here, against each other, or against results known beforehand. For bytes the
 * Gaussian model takes integer weights from fixedWeights and feeds them to smoothed, which goes
 * along rows and then down columns; at supplies neighbours and borders to it and to lineSums, the
 * box model in double precision. Further tests blur views in place, look at plain or extreme
 * images, and provoke errors. The tests share no changing state, so their order is free. The table
 * at the end lists calls with drawn arguments for the common operation tests.
 */
#include "kestrix2/imgproc/filtering.hpp"

#include <cmath>
#include <functional>
#include <numeric>

#include "kestrix2/imgproc/filter.hpp"
#include "operations.hpp"

using namespace kx;
using namespace kx::test;

namespace {

// BORDER_CONSTANT stands first on purpose of the byte test below, which narrows its kernel for the
// other borders and carries that over to the next one.
constexpr int borders[] = {BORDER_CONSTANT, BORDER_REPLICATE, BORDER_REFLECT, BORDER_WRAP, BORDER_REFLECT_101};

// The value of a channel beside or in an image; 0 in a constant border.
template <class T>
double at(const Mat& m, int y, int x, int c, int borderType) {
    // borderInterpolate gives -1 for a place outside in a constant border, and otherwise an index
    // inside the image. Both coordinates must be mapped before the pointer is formed, as a -1 must
    // never reach ptr.
    y = borderInterpolate(y, m.rows, borderType);
    x = borderInterpolate(x, m.cols, borderType);
    return y < 0 || x < 0 ? 0 : static_cast<double>(m.ptr<T>(y, x)[c]);
}

// Weights in 256ths, rounded one by one, or where these miss 256 by far, as steps of their rounded running sum.
std::vector<int> fixedWeights(int n, double sigma) {
    // For 3 and 5 without a sigma the weights are set numbers that total 256, not samples of a
    // Gaussian.
    if (sigma <= 0 && n == 3) return {64, 128, 64};
    if (sigma <= 0 && n == 5) return {16, 64, 96, 64, 16};
    // The width sets the default sigma: 9 weights give 0.15 * 9 + 0.35 = 1.7, which the test of
    // getGaussianKernel(9) expects too.
    if (sigma <= 0) sigma = 0.15 * n + 0.35;
    std::vector<double> weights(n);
    double sum = 0;
    for (int i = 0; i < n; i++) sum += weights[i] = std::exp(-(i - n / 2) * (i - n / 2) / (2 * sigma * sigma));
    std::vector<int> result(n);
    // The weights are scaled in place to total 256, since upTo adds up the scaled, still unrounded
    // ones.
    for (int i = 0; i < n; i++) result[i] = static_cast<int>(std::nearbyint(weights[i] *= 256 / sum));
    // A total of 255, 256 or 257 is kept as it is, which is why a plain image may change a little.
    // Wide kernels miss by more: with 301 weights and a sigma of 90 the largest is about 1.25, so
    // each one rounds to 1 or 0 and the total falls short of 256.
    if (std::abs(std::accumulate(result.begin(), result.end(), 0) - 256) <= 1) return result;
    const auto upTo = [&](int i) { return std::nearbyint(std::accumulate(&weights[0], &weights[i], 0.)); };
    // Each weight is the difference of two rounded running sums, so rounding errors don't add up,
    // and it is written to both halves to keep the kernel symmetric.
    for (int i = 0; i < n / 2; i++) result[i] = result[n - 1 - i] = static_cast<int>(upTo(i + 1) - upTo(i));
    // The differences of one half telescope to upTo(n / 2), so giving the middle what both halves
    // leave over makes the total exactly 256.
    result[n / 2] = static_cast<int>(256 - 2 * upTo(n / 2));
    return result;
}

// Along the rows, where sums end at 65535, then down the columns, halves up.
Mat smoothed(const Mat& src, const std::vector<int>& kernelX, const std::vector<int>& kernelY, int borderType) {
    // Here x counts values, not pixels: x / cn is the pixel and x % cn its channel, so each
    // channel meets only its own neighbours.
    const int cn = src.channels(), nx = static_cast<int>(kernelX.size()), ny = static_cast<int>(kernelY.size());
    Mat rows(src.size(), KX_MAKETYPE(KX_32S, cn)), dst(src.size(), src.type());
    for (int y = 0; y < src.rows; y++)
        for (int x = 0; x < src.cols * cn; x++) {
            double sum = 0;
            for (int j = 0; j < nx; j++) sum += kernelX[j] * at<uchar>(src, y, x / cn + j - nx / 2, x % cn, borderType);
            // Weights that total 257 over bytes of 255 make 257 * 255 = 65535, so with kernels
            // from fixedWeights the limit is reached but not passed.
            rows.ptr<int>(y)[x] = static_cast<int>(std::min(sum, 65535.));
        }
    for (int y = 0; y < src.rows; y++)
        for (int x = 0; x < src.cols * cn; x++) {
            // Both passes scale by 256, so the result is in 65536ths, and 32768 is the half that
            // makes the floor below round halves up.
            double sum = 32768;
            for (int i = 0; i < ny; i++) sum += kernelY[i] * at<int>(rows, y + i - ny / 2, x / cn, x % cn, borderType);
            // The cast has to saturate: with weights of 257 both ways, white gives (257 * 65535 +
            // 32768) / 65536, about 257.5, which must end at 255.
            dst.ptr(y)[x] = saturate_cast<uchar>(std::floor(sum / 65536));
        }
    return dst;
}

}  // namespace

TEST(GaussianBlur, IsExactForBytes) {
    // A side of 0 is derived from its sigma, and a sigmaY of 0 follows sigmaX. The list mixes
    // small set kernels, sigmas that differ by direction, and wide kernels whose weights come from
    // the running sum.
    const struct {
        Size ksize;
        double sigmaX, sigmaY;
    } kernels[] = {{{3, 3}, 0, 0},  {{5, 3}, 0, 0},     {{1, 5}, 0, 0},     {{3, 1}, 0.3, 0},  {{13, 13}, 2.2, 0},
                   {{9, 21}, 0, 0}, {{5, 5}, 0.5, 4.1}, {{0, 0}, 1.2, 5.5}, {{0, 0}, 40, 0.2}, {{301, 3}, 90, 0.01}};
    for (const Size size : {Size(2, 1), Size(1, 7), Size(3, 2), Size(130, 4), Size(33, 21)})
        for (int type : {KX_8UC1, KX_8UC3, KX_8UC(5)})
            for (auto [ksize, sigmaX, sigmaY] : kernels)
                for (int border : borders) {
                    Mat src = noise({size.height, size.width}, type), dst;
                    // As one channel, so that the number reaches all values. Half the rows, and
                    // the only row of a flat image, get bytes of at least 250, which drive the
                    // sums up to their limit.
                    src.reshape(1).rowRange(0, (size.height + 1) / 2) |= 250;  // where sums end
                    GaussianBlur(src, dst, ksize, sigmaX, sigmaY, border);
                    // From here the arguments are completed as the function is expected to do it,
                    // after the call so that it sees them incomplete. The copies are made once per
                    // kernel, so later borders start from the completed values.
                    if (!sigmaY) sigmaY = sigmaX;
                    // In an image one pixel wide, any border but the constant one repeats that
                    // pixel, so the kernel shrinks to a single weight of 256 and a total of 255 or
                    // 257 can't change the result. Zeros of a constant border do count, so there
                    // the width stays.
                    if (border && size.width == 1) ksize.width = 1;
                    if (border && size.height == 1) ksize.height = 1;
                    // For bytes the kernel spans 6 sigmas and is made odd: 1.2 gives round(8.2) |
                    // 1 = 9, and 0.2 gives 2 | 1 = 3.
                    if (!ksize.width) ksize.width = kxRound(6 * sigmaX + 1) | 1;
                    if (!ksize.height) ksize.height = kxRound(6 * sigmaY + 1) | 1;
                    ASSERT_TRUE(same(dst, smoothed(src, fixedWeights(ksize.width, sigmaX),
                                                   fixedWeights(ksize.height, sigmaY), border)))
                        << size << ' ' << type << ' ' << ksize << ' ' << sigmaX << ' ' << sigmaY << ' ' << border;
                }
}

// Weights of bytes may miss 1 by a 256th, for each direction, and averages of 16S are cut off.
TEST(GaussianBlur, KeepsPlainImagesNearly) {
    // The second number is the largest change allowed. For bytes, 200 * 257 / 256 * 257 / 256 is
    // about 201.6 and rounds to 202, hence 2.
    const int most[][2] = {{KX_8UC1, 2}, {KX_8UC3, 2}, {KX_16UC1, 0}, {KX_16SC1, 1}};
    for (auto [type, limit] : most)
        for (double sigma : {0., 0.8, 1.7, 3.3, 7., 14., 30., 60., 250.})
            for (int size : {0, 3, 9, 11, 47, 75}) {
                // With neither a size nor a sigma there is nothing to derive a kernel from.
                if (size == 0 && sigma == 0) continue;
                const Mat image(30, 50, type, Scalar::all(200));
                // The view has pixels of 200 around it as well, so it must stay as plain as the
                // whole image.
                for (const Mat& src : {image, image(Rect(5, 4, 43, 20))}) {
                    Mat dst;
                    GaussianBlur(src, dst, Size(size, size), sigma);
                    ASSERT_LE(norm(dst, src, NORM_INF), limit) << typeToString(type) << ' ' << sigma << ' ' << size;
                }
            }
}

// Threads and tiles blur an image part by part, also in place.
TEST(GaussianBlur, OfAPartIsThatPartOfTheWhole) {
    // The single row matters because its kernel shrinks in one direction, for parts of it as for
    // the whole.
    for (const Size size : {Size(150, 40), Size(150, 1)})
        for (int type : {KX_8UC1, KX_8UC3, KX_8UC(5)})
            for (const Size ksize : {Size(3, 3), Size(9, 1), Size(21, 61)})
                for (int border : borders) {
                    const Mat image = noise({size.height, size.width}, type);
                    Mat whole;
                    GaussianBlur(image, whole, ksize, 0, 0, border);
                    // Among the places are a single column and a single row at the edge of the
                    // image. They still have neighbours beside them, so their kernel must not
                    // shrink as it does for an image that is itself that thin.
                    for (const Rect& place :
                         {Rect(0, 0, 70, 30), Rect(9, 3, 140, 5), Rect(149, 0, 1, 40), Rect(3, 39, 90, 1)}) {
                        const Rect part = size.height > 1 ? place : Rect(place.x, 0, place.width, 1);
                        // Fresh clones for each place, since blurring in place spoils the pixels
                        // that the next place would read.
                        Mat changed = image.clone(), expected = image.clone();
                        Mat view = changed(part);
                        // Only the part takes the blurred values, so comparing the full images
                        // also shows a write outside the view.
                        whole(part).copyTo(expected(part));
                        // Source and destination are the same memory, yet the sums need the values
                        // from before the blur, both inside the view and around it.
                        GaussianBlur(view, view, ksize, 0, 0, border);
                        ASSERT_TRUE(same(changed, expected)) << type << ksize << border << part;
                    }
                }
}

TEST(GaussianBlur, MakesAGaussianOfAnEdge) {
    for (auto [n, sigma] :
         {std::pair(9, 1.), {23, 3.5}, {43, 7.}, {173, 47.75}, {301, 50.}, {661, 110.}, {175, 129.}}) {
        // With 2 * n columns, the windows of the pixels checked reach from column 1 to 2 * n - 1
        // at most, so no border value takes part.
        Mat edge(1, 2 * n, KX_8U, Scalar(0)), dst;
        edge.colRange(n, 2 * n) = 255;
        GaussianBlur(edge, dst, Size(n, n), sigma, 0, BORDER_REPLICATE);
        // The copy s is there because a lambda can't capture a structured binding before C++20.
        const auto weight = [s = sigma](int i) { return std::exp(-i * i / (2 * s * s)); };
        double total = 0, sum = 0;
        for (int i = -n / 2; i <= n / 2; i++) total += weight(i);
        for (int i = -n / 2; i <= n / 2; i++) {
            // At n + i the window holds white from its weight -i onwards. By symmetry these
            // weights total the same as those up to i, so the blurred edge is the running sum of
            // the kernel times 255.
            sum += weight(i) * 255 / total;
            ASSERT_NEAR(dst.at<uchar>(n + i), sum, 4) << n << ' ' << i;
        }
    }
}

// The first blocks of a row are cut off towards zero, however near the next number is.
TEST(GaussianBlur, CutsShortsOff) {
    // Shorts of both signs matter, as only negative numbers tell trunc from floor: -3.5 must
    // become -3.
    const Mat src = noise({200, 64}, KX_16SC1), wide = Mat_<double>(src);
    Mat dst, sums;
    GaussianBlur(src, dst, Size(5, 5), 0);
    // The weights for 5 are 1/16, 1/4, 3/8, 1/4 and 1/16, which double precision holds without
    // error, so the results can be compared for equality.
    GaussianBlur(wide, sums, Size(5, 5), 0);  // exact
    for (int y = 0; y < src.rows; y++)
        for (int x = 0; x < src.cols; x++)
            ASSERT_EQ(dst.at<short>(y, x), std::trunc(sums.at<double>(y, x))) << y << ' ' << x;
}

namespace {

// The sums of a line of neighbours, across or down, in double precision.
Mat lineSums(const Mat& src, Size line, Point anchor, int borderType) {
    // The source must hold doubles, as at reads it as such. The sums keep its type, so the result
    // of one direction can be fed in again for the other.
    Mat dst(src.size(), src.type());
    for (int y = 0; y < dst.rows; y++)
        for (int x = 0; x < dst.cols; x++)
            for (int c = 0; c < dst.channels(); c++) {
                double sum = 0;
                // One side of the line is 1, so its area is its length. The anchor is the place of
                // the pixel within the line: with 5 across and an anchor of 4, the sum covers the
                // four pixels to the left and the pixel itself.
                for (int i = 0; i < line.area(); i++)
                    sum += line.width > 1 ? at<double>(src, y, x + i - anchor.x, c, borderType)
                                          : at<double>(src, y + i - anchor.y, x, c, borderType);
                dst.ptr<double>(y, x)[c] = sum;
            }
    return dst;
}

}  // namespace

TEST(BoxFilter, EqualsSumsAndMeans) {
    // Pairs of source and destination depth, with results that saturate, such as KX_16S to KX_8U.
    const int depths[][2] = {{KX_8U, KX_8U},   {KX_8U, KX_16S},  {KX_8U, KX_32F},  {KX_16U, KX_16U}, {KX_16S, KX_8U},
                             {KX_16S, KX_32S}, {KX_32S, KX_64F}, {KX_32F, KX_32F}, {KX_32F, KX_8U},  {KX_64F, KX_64F}};
    const struct {
        Size size;
        Point anchor;
    } kernels[] = {{{3, 3}, {-1, -1}}, {{1, 1}, {0, 0}},  {{2, 1}, {-1, -1}}, {{5, 4}, {4, 0}},  {{15, 15}, {-1, -1}},
                   {{16, 16}, {0, 2}}, {{51, 9}, {3, 8}}, {{4, 70}, {2, 60}}, {{130, 3}, {9, 1}}};
    for (auto [depth, ddepth] : depths)
        for (int cn : {1, 3})
            for (const Size size : {Size(67, 9), Size(5, 20)})
                for (const auto& kernel : kernels)
                    for (int border : {BORDER_CONSTANT, BORDER_REPLICATE, BORDER_REFLECT_101}) {
                        Mat src = noise({size.height, size.width}, KX_8UC(cn)), dst;
                        // The factor spreads values beyond the range of bytes, and -9 brings
                        // negative ones in, except for KX_16U, where they would be cut to 0.
                        src.convertTo(src, depth, depth == KX_8U ? 1 : 2.3, depth == KX_8U || depth == KX_16U ? 0 : -9);
                        SCOPED_TRACE(testing::Message() << typeToString(src.type()) << " to " << depthToString(ddepth)
                                                        << ' ' << size << ' ' << kernel.size << ' ' << border);
                        Point anchor = kernel.anchor;
                        // An anchor of -1 means the middle, which is 2 for a side of 4. Looking at
                        // x is enough, as the negative anchors listed are negative in both
                        // directions.
                        if (anchor.x < 0) anchor = Point(kernel.size.width / 2, kernel.size.height / 2);
                        for (bool squares : {false, true}) {
                            if (squares && (depth == KX_32S || (depth != KX_8U && ddepth == KX_32S))) continue;
                            const auto filter = squares ? sqrBoxFilter : boxFilter;
                            Mat values, expected;
                            src.convertTo(values, KX_64F);
                            if (squares) multiply(values, values, values);
                            // A box sum is a sum down the columns of sums along the rows. This
                            // holds for the constant border too, since a row of zeros sums to 0.
                            const Mat sums = lineSums(lineSums(values, Size(kernel.size.width, 1), anchor, border),
                                                      Size(1, kernel.size.height), anchor, border);
                            // Integer results may be off by 1 through rounding. Floating ones are
                            // judged relative to the largest sum, but at least to 1, so that tiny
                            // sums don't ask for the impossible.
                            const double limit = ddepth < KX_32F ? 1 : std::max(norm(sums, NORM_INF), 1.) * 1e-6;
                            sums.convertTo(expected, ddepth);
                            filter(src, dst, ddepth, kernel.size, kernel.anchor, false, border);
                            // Sums of integers into integers need no rounding and must match
                            // exactly; the limit applies once a floating depth takes part.
                            ASSERT_LE(norm(dst, expected, NORM_INF), depth < KX_32F && ddepth < KX_32F ? 0 : limit);
                            sums.convertTo(expected, ddepth, 1. / kernel.size.area());
                            filter(src, dst, ddepth, kernel.size, kernel.anchor, true, border);
                            ASSERT_LE(norm(dst, expected, NORM_INF), limit);
                        }
                    }
}

// An isolated row needs no others, whatever lies beyond it.
TEST(BoxFilter, OneRow) {
    // The anchor at 6 of 7 makes the window reach six rows up, all of them outside this image of
    // one row.
    const Mat row(1, 5, KX_8U, Scalar(70));
    Mat dst;
    for (const auto& [filter, value] : {std::pair(&boxFilter, 70.f), {&sqrBoxFilter, 4900.f}}) {
        for (const int border : {+BORDER_REPLICATE, +BORDER_CONSTANT}) {
            filter(row, dst, KX_32F, Size(1, 7), Point(0, 6), true, border | BORDER_ISOLATED);
            EXPECT_FLOAT_EQ(dst.at<float>(4), value);
        }
        // Without isolation the six rows of zeros count, so the mean is a seventh: 70 / 7 = 10,
        // and 4900 / 7 = 700 for squares.
        filter(row, dst, KX_32F, Size(1, 7), Point(0, 6), true, BORDER_CONSTANT);
        EXPECT_FLOAT_EQ(dst.at<float>(4), value / 7);
    }
}

// Whole means of bytes are found in other ways than those that an engine gives, with the same results.
TEST(BoxFilter, MeansEqualThoseOfTheEngine) {
    // Sides lie around 16 and 128 and go far beyond the small image of 5 by 3, where a window
    // holds more border than image.
    const Size sizes[] = {{1, 2},  {2, 1},   {3, 3},  {4, 4},  {5, 7},   {8, 8},    {16, 16}, {15, 17},
                          {16, 1}, {17, 15}, {64, 4}, {51, 9}, {9, 130}, {128, 30}, {129, 2}, {200, 1}};
    for (int type : {KX_8UC1, KX_8UC2, KX_8UC3, KX_8UC4, KX_8UC(5)})
        for (const Size size : {Size(5, 3), Size(149, 40)})
            for (const Size ksize : sizes) {
                const Mat src = noise({size.height, size.width}, type);
                Mat dst, expected(src.size(), type);
                blur(src, dst, ksize);
                createBoxFilter(type, type, ksize)->apply(src, expected, src.size(), Point());
                ASSERT_TRUE(same(dst, expected)) << typeToString(type) << ' ' << size << ' ' << ksize;
                // No result is compared here; the engine just has to start on an empty image
                // without an error.
                createBoxFilter(type, type, ksize, Point(-1, -1), true, BORDER_CONSTANT)
                    ->start(Size(0, 5), Size(0, 5), Point());  // there is nothing to read
            }
}

TEST(BoxFilter, RoundsAndHoldsLargeSums) {
    // 91 / 14 is 6.5 in double precision, and a little more in single precision, which blocks of 8 are scaled in.
    Mat stripes(1, 21, KX_16U), dst;
    // Sixes and sevens alternate, also across the reflected borders, so each window of 14 holds
    // seven of both: 42 + 49 = 91.
    for (int x = 0; x < stripes.cols; x++) stripes.at<ushort>(x) = static_cast<ushort>(6 + x % 2);
    boxFilter(stripes, dst, KX_8U, Size(14, 1));
    // The first 16 columns fill two blocks of 8 and round up to 7. The last five are scaled in
    // double precision, where 6.5 goes to the even 6.
    for (int x = 0; x < dst.cols; x++) EXPECT_EQ(dst.at<uchar>(x), x < 16 ? 7 : 6) << x;

    // A window of 200 by 200 has 40000 pixels, so 65535 * 40000 = 2621400000 and 65025 * 40000
    // both exceed a 32-bit int. Sums that don't fit the destination must saturate, and means must
    // come back as the plain value.
    const struct {
        decltype(&boxFilter) filter;
        int depth;
        double value;
        int ddepth;
        bool normalize;
        double expected;
    } plain[] = {{sqrBoxFilter, KX_8U, 255, KX_32F, true, 65025},     {sqrBoxFilter, KX_8U, 255, KX_32S, true, 65025},
                 {boxFilter, KX_16U, 65535, KX_64F, false, 2.6214e9}, {boxFilter, KX_16U, 65535, KX_16U, false, 65535},
                 {boxFilter, KX_16U, 65535, KX_16S, false, 32767},    {boxFilter, KX_32S, -2e9, KX_32S, true, -2e9},
                 {boxFilter, KX_32S, 2e9, KX_64F, false, 8e13},       {boxFilter, KX_32S, 2e9, KX_8U, false, 255}};
    for (const auto& p : plain) {
        // The replicated border makes all windows see the same value, however far they reach
        // beyond the 4 rows.
        p.filter(Mat(4, 21, p.depth, Scalar(p.value)), dst, p.ddepth, Size(200, 200), Point(-1, -1), p.normalize,
                 BORDER_REPLICATE);
        EXPECT_EQ(norm(dst, Mat(4, 21, p.ddepth, Scalar(p.expected)), NORM_INF), 0)
            << depthToString(p.depth) << " to " << depthToString(p.ddepth);
    }
}

// Only windows that contain a value which isn't finite, or swallows all others, may notice it.
TEST(BoxFilter, ForgetsWhatHasLeftTheWindow) {
    // A running sum that adds what enters and subtracts what leaves would keep NaN forever, turn
    // infinity into NaN, and lose the small values beside 1e20.
    for (int type : {KX_32FC1, KX_32FC3, KX_64FC(5)})
        for (double value : {double(NAN), double(INFINITY), 1e13, 1e20, -3e38})
            for (int size : {1, 3, 4, 7})
                for (const auto filter : {boxFilter, sqrBoxFilter}) {
                    Mat image(30, 40, type), clean, dst;
                    RNG(1).fill(image, RNG::UNIFORM, 0, 1);
                    filter(image, clean, KX_64F, Size(size, size), Point(0, 0), true, BORDER_REPLICATE);
                    const int cn = image.channels();
                    // Seen as one channel, the rectangle covers all channels of columns 20 and 21
                    // in rows 9 and 10.
                    image.reshape(1)(Rect(20 * cn, 9, 2 * cn, 2)) = value;
                    filter(image, dst, KX_64F, Size(size, size), Point(0, 0), true, BORDER_REPLICATE);
                    // With the anchor at 0, the window of x covers x to x + size - 1, so it meets
                    // columns 20 and 21 for x from 21 - size to 21, which is size + 1 places. Rows
                    // work the same way.
                    const Rect windows(21 - size, 10 - size, size + 1, size + 1);
                    const Mat touched = dst(windows).clone().reshape(1);  // also where one infinity has left, one not
                    // Comparisons with NaN are false, so for it the count must be 0; any other
                    // value must show in all the windows that touch it.
                    EXPECT_EQ(countNonZero(abs(touched) >= 1e9), std::isnan(value) ? 0 : int(touched.total()));
                    // The touched windows are overwritten with good results, so that the check
                    // below judges just the windows that never met the value.
                    clean(windows).copyTo(dst(windows));
                    EXPECT_TRUE(checkRange(dst) && norm(dst, clean, NORM_INF) < 1e-4)
                        << typeToString(type) << ' ' << value << ' ' << size;
                }
}

TEST(GaussianBlur, FollowsItsSigmas) {
    EXPECT_TRUE(same(getGaussianKernel(3, 0, KX_32F), Mat_<float>{{0.25}, {0.5}, {0.25}}));
    const Mat kernel = getGaussianKernel(9);
    EXPECT_NEAR(sum(kernel)[0], 1, 1e-15);
    // Weights 6 and 4 are two steps apart and 4 is the middle, so their ratio is exp(-2 * 2 / (2 *
    // sigma * sigma)) with the default sigma of 1.7.
    EXPECT_NEAR(kernel.at<double>(6) / kernel.at<double>(4), std::exp(-4 / (2 * 1.7 * 1.7)), 1e-15);
    for (int type : {KX_32F, KX_64F})
        for (double sigma : {1e-200, 0.01, 0.0131, 0.037}) {  // the nearest weights vanish, or nearly
            const Mat_<double> narrow = getGaussianKernel(4, sigma, type);
            EXPECT_LT(norm(narrow, Mat_<double>{{0}, {0.5}, {0.5}, {0}}), 1e-7) << narrow;
        }

    const Mat src = noise({30, 40}, KX_16UC3);
    Mat dst, expected;
    GaussianBlur(src, dst, Size(), 1, 2);
    // Depths other than bytes get kernels of 8 sigmas and one more, 9 and 17 here, where bytes
    // would get 7 and 13.
    sepFilter2D(src, expected, -1, getGaussianKernel(9, 1, KX_32F), getGaussianKernel(17, 2, KX_32F));
    EXPECT_TRUE(same(dst, expected));

    const Mat bytes = noise({30, 40}, KX_8U);
    // So small a sigma leaves all the weight on the pixel itself, hence no change.
    GaussianBlur(bytes, dst, Size(5, 5), 1e-200);
    EXPECT_TRUE(same(dst, bytes));
}

TEST(Smoothing, ViewsSeeWhatLiesAroundThem) {
    const Mat image = noise({40, 150}, KX_8U);
    const Rect place(3, 2, 140, 30);
    // The plus turns each lambda into a plain function pointer, which gives the list a single
    // element type.
    const auto blurs = {
        +[](const Mat& src, Mat& dst, int border) { blur(src, dst, Size(9, 5), Point(-1, -1), border); },
        +[](const Mat& src, Mat& dst, int border) { blur(src, dst, Size(40, 9), Point(0, 0), border); },
        +[](const Mat& src, Mat& dst, int border) {
            sqrBoxFilter(src, dst, KX_32F, Size(1, 3), Point(-1, -1), true, border);
        },
        +[](const Mat& src, Mat& dst, int border) { GaussianBlur(src, dst, Size(5, 7), 0, 0, border); },
        +[](const Mat& src, Mat& dst, int border) { bilateralFilter(src, dst, 7, 40, 3, border); }};
    for (const auto f : blurs) {
        Mat whole, dst;
        f(image, whole, BORDER_REFLECT);
        // Without BORDER_ISOLATED a view reads the real pixels beside it, so it must match the
        // same place in the blurred whole.
        f(image(place), dst, BORDER_REFLECT);
        EXPECT_TRUE(same(whole(place), dst));
        f(image.row(9), dst, BORDER_REFLECT);
        EXPECT_TRUE(same(whole.row(9), dst));
        // A clone has nothing around it, so its result is what the isolated view must give. From
        // here whole holds the result of the clone.
        f(image(place).clone(), whole, BORDER_REFLECT);
        f(image(place), dst, BORDER_REFLECT | BORDER_ISOLATED);
        EXPECT_TRUE(same(whole, dst));
    }
}

TEST(Smoothing, OfNothingIsNothing) {
    const std::vector<uchar> none;
    const Mat kernel = Mat::ones(3, 3, KX_32F);
    std::vector<uchar> dst(1);
    for (const auto& filter : std::initializer_list<std::function<void()>>{
             [&] { blur(none, dst, Size(3, 3)); }, [&] { filter2D(none, dst, -1, kernel); },
             [&] { Sobel(none, dst, -1, 1, 0); }, [&] { GaussianBlur(none, dst, Size(3, 3)); }}) {
        // Filled again before each filter, so that an empty result proves that the filter emptied
        // it.
        dst.resize(1);
        filter();
        EXPECT_TRUE(dst.empty());
    }
}

TEST(Smoothing, RefusesWhatItCannotDo) {
    Mat bytes(5, 5, KX_8U, Scalar(1)), shorts(5, 5, KX_16U, Scalar(1)), chars(5, 5, KX_8S, Scalar(1)), dst;
    EXPECT_ERROR(-215, "n > 0", getGaussianKernel(0));
    EXPECT_ERROR(-215, "ksize.width > 0 && ksize.width % 2 == 1 && ksize.height > 0 && ksize.height % 2 == 1",
                 GaussianBlur(bytes, dst, Size(3, 4)));
    // The size is derived from the sigma, so a huge sigma must be stopped at 1048576 weights
    // before any are made.
    EXPECT_ERROR(-215, "std::max(ksize.width, ksize.height) <= 1 << 20", GaussianBlur(bytes, dst, Size(), 1e10));
    EXPECT_ERROR(-215, "ksize is too large", blur(shorts, dst, Size(INT_MAX, 1)));
    EXPECT_ERROR(-5, "Unknown/unsupported border type", GaussianBlur(bytes, dst, Size(1, 3), 0, 0, 7));
    EXPECT_ERROR(-213, "Unsupported combination of source format (=1), and buffer format (=4)",
                 blur(chars, dst, Size(3, 3)));
    EXPECT_ERROR(-215, "columnBorderType != BORDER_WRAP", blur(bytes, dst, Size(3, 3), Point(-1, -1), BORDER_WRAP));
    // 65536 * 65536 is 2^32, which would wrap to 0 in 32 bits, so the area has to be checked
    // without overflow.
    EXPECT_ERROR(-215, "ksize.width * ksize.height <= INT_MAX", blur(shorts, dst, Size(65536, 65536)));
    // The header claims 2^31 values over a buffer of 25 bytes, so the calls must be refused before
    // a pixel is touched. One pixel of border on each side, with two channels, adds 4 and makes
    // 2147483652.
    const Mat wide(1, 1 << 30, KX_8UC2, bytes.data);  // which nobody reads
    const char* tooLong = "The rows are too long: 2147483652 values with their borders";
    EXPECT_ERROR(-211, tooLong, blur(wide, dst, Size(3, 1)));
    EXPECT_ERROR(-211, tooLong, GaussianBlur(wide, dst, Size(3, 1)));
    // All refusals came before the destination was allocated.
    EXPECT_TRUE(dst.empty());
}

namespace {

// A view gives the same as its copy only if what lies around it doesn't count.
int border() { return one(BORDER_CONSTANT, BORDER_REPLICATE, BORDER_REFLECT, BORDER_REFLECT_101) | BORDER_ISOLATED; }
Size boxSize() { return {number(1, 20), number(1, 20)}; }
// Always odd, since GaussianBlur refuses even sides.
Size oddSize() { return {2 * number(0, 8) + 1, 2 * number(0, 8) + 1}; }
// Drawn apart from the box, so it may lie outside of it, such as 2 in a box one pixel wide.
Point anchor() { return {number(-1, 3), number(-1, 3)}; }

const Operation operations[] = {
    CALL(blur(in(), out(), boxSize(), anchor(), border())),
    CALL(boxFilter(in(), out(), depth(), boxSize(), anchor(), flag(), border())),
    CALL(sqrBoxFilter(in(), out(), depth(), boxSize(), anchor(), flag(), border())),
    CALL(GaussianBlur(in(), out(), oddSize(), real(), real(), border())),
};

}  // namespace

TEST_OPERATIONS(Smoothing, operations)
