/*
 * Times thresholds, histograms, edges, corners, integrals and template matching on one synthetic
 * picture. Each benchmark builds its inputs with picture(), whose fixed seed repeats the same
 * pixels on every run, and passes measure a byte count along with the call. Most results go to
 * matrices reused from call to call.
 */
#include "bench.hpp"
#include "kestrix2/core.hpp"
#include "kestrix2/imgproc/histogram.hpp"
#include "kestrix2/imgproc/measurement.hpp"

using namespace kx;
using namespace kx::bench;

namespace {

// Smooth shapes with some noise.
Mat picture(int rows = 1080, int cols = 1920) {
    Mat m(rows, cols, KX_8U);
    RNG random(1);
    for (int y = 0; y < rows; y++)
        for (int x = 0; x < cols; x++) {
            // The exclusive or of the two cell parities makes a checkerboard of cells 60 wide and
            // 45 high.
            const int shape = x / 60 % 2 ^ y / 45 % 2 ? 160 : 70;
            // The slope adds at most 39 and the noise about 12, so the brightest value stays near
            // 211 and fits in a byte.
            m.at<uchar>(y, x) = static_cast<uchar>(shape + x * 40 / cols + random.uniform(0, 12));
        }
    return m;
}

}  // namespace

BENCH(thresholds) {
    const Mat src = picture();
    // One column of a two-column image has a gap after each pixel, so its 200000 rows can't be
    // joined into one long row.
    const Mat column = picture(200000, 2).col(0);
    Mat dst;
    measure("threshold", copyOf(src), [&] { threshold(src, dst, 100, 255, THRESH_BINARY); });
    measure("threshold of a column", copyOf(column), [&] { threshold(column, dst, 100, 255, THRESH_BINARY); });
    measure("threshold, Otsu", copyOf(src), [&] { threshold(src, dst, 0, 255, THRESH_OTSU); });
}

BENCH(histograms) {
    const Mat src = picture(), mask = src > 100;
    const int channel = 0, size = 256, channels[] = {0, 1, 2}, sizes[] = {32, 32, 32};
    const float range[] = {0, 256};
    const float* ranges = range;
    Mat dst, floats, column, color, hist(size, 1, KX_32F, Scalar(1)), colors;
    src.convertTo(floats, KX_32F);
    // All pixels stand below each other, one float in each row, which makes the cost of a row
    // show.
    column = floats.reshape(1, static_cast<int>(src.total()));
    merge(std::vector{src, src, src}, color);
    measure("calcHist", copyOf(src), [&] { calcHist(&src, 1, &channel, noArray(), hist, 1, &size, nullptr); });
    measure("calcHist, mask", copyOf(src), [&] { calcHist(&src, 1, &channel, mask, hist, 1, &size, nullptr); });
    // The count stays that of the byte image for floats and colours too, so the figures compare by
    // pixels and not by bytes.
    measure("calcHist, 32F", copyOf(src), [&] { calcHist(&floats, 1, &channel, noArray(), hist, 1, &size, &ranges); });
    measure("calcHist, column of 32F", copyOf(src),
            [&] { calcHist(&column, 1, &channel, noArray(), hist, 1, &size, &ranges); });
    measure("calcHist, 3 channels", copyOf(src),
            [&] { calcHist(&color, 1, channels, noArray(), colors, 3, sizes, nullptr); });
    // Reads the 32x32x32 histogram filled by the measurement before it, so the order of the two
    // matters.
    measure("calcBackProject, 3 channels", copyOf(src),
            [&] { calcBackProject(&color, 1, channels, colors, dst, nullptr); });
    measure("calcBackProject", copyOf(src), [&] { calcBackProject(&src, 1, &channel, hist, dst, nullptr); });
    measure("equalizeHist", copyOf(src), [&] { equalizeHist(src, dst); });
}

BENCH(edges) {
    // Three times the width is read as 1920 pixels of three channels, so a 60-column cell becomes
    // 20 pixels wide.
    const Mat src = picture(), color = picture(1080, 3 * 1920).reshape(3);
    Mat dst;
    measure("Canny", copyOf(src), [&] { Canny(src, dst, 100, 200); });
    measure("Canny, 3 channels", copyOf(color), [&] { Canny(color, dst, 100, 200); });
    measure("Canny, Euclidean", copyOf(src), [&] { Canny(src, dst, 100, 200, 3, true); });
}

BENCH(adaptiveThresholds) {
    const Mat src = picture();
    Mat dst;
    const auto run = [&](const char* name, int method, int blockSize) {
        measure(name, copyOf(src), [&] { adaptiveThreshold(src, dst, 255, method, THRESH_BINARY, blockSize, 4); });
    };
    run("adaptiveThreshold, mean 3x3", ADAPTIVE_MEAN, 3);
    run("adaptiveThreshold, mean 15x15", ADAPTIVE_MEAN, 15);
    run("adaptiveThreshold, Gaussian 13x13", ADAPTIVE_GAUSSIAN, 13);
}

BENCH(corners) {
    const Mat src = picture();
    Mat dst;
    measure("cornerMinEigenVal 3x3", copyOf(src), [&] { cornerMinEigenVal(src, dst, 3); });
    measure("cornerMinEigenVal 2x2", copyOf(src), [&] { cornerMinEigenVal(src, dst, 2); });
    measure("cornerHarris 3x3", copyOf(src), [&] { cornerHarris(src, dst, 3, 3, 0.04); });
    measure("goodFeaturesToTrack", copyOf(src), [&] { goodFeaturesToTrack(src, dst, 500, 0.01, 10); });
    // Pure noise has far more local maxima than the checkerboard, so sorting and spacing the
    // candidates takes a larger share.
    Mat texture(src.size(), KX_8U);
    randu(texture, 0, 256);
    measure("goodFeaturesToTrack, texture", copyOf(src), [&] { goodFeaturesToTrack(texture, dst, 500, 0.01, 10); });
}

BENCH(integrals) {
    const Mat src = picture();
    Mat sum, squares;
    measure("integral to 32S", copyOf(src), [&] { integral(src, sum); });
    measure("integral and squares", copyOf(src), [&] { integral(src, sum, squares); });
}

BENCH(matching) {
    Mat src;
    picture(1024, 1024).convertTo(src, KX_32F);
    // Cut from the picture itself, so a perfect match exists at (300, 200); the clone packs its
    // rows without gaps.
    const Mat templ = src(Rect(300, 200, 65, 65)).clone();
    Mat result;
    measure("matchTemplate TM_CCORR 65x65", copyOf(src), [&] { matchTemplate(src, templ, result, TM_CCORR); });
    measure("matchTemplate TM_CCOEFF_NORMED 65x65", copyOf(src),
            [&] { matchTemplate(src, templ, result, TM_CCOEFF_NORMED); });
}
