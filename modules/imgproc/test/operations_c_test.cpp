// Image operations for callers from C that no other test names: each gives what its twin gives.
#include "headers_c.hpp"
#include "kestrix2/core.hpp"
#include "kestrix2/imgproc.hpp"
#include "kestrix2/imgproc/imgproc_c.h"

using namespace kx;
using namespace kx::test;

namespace {

const struct {
    const char* name;
    Size size;  // of the result
    int type;
    void (*inC)(const KxArr* src, KxArr* dst);
    void (*twin)(const Mat& src, Mat& dst);
} twins[] = {
    {"kxAdaptiveThreshold",
     {21, 18},
     KX_8U,
     [](const KxArr* src, KxArr* dst) { kxAdaptiveThreshold(src, dst, 200, 1, 0, 5, 3); },
     [](const Mat& src, Mat& dst) { adaptiveThreshold(src, dst, 200, 1, THRESH_BINARY, 5, 3); }},
    {"kxCornerMinEigenVal",
     {21, 18},
     KX_32F,
     [](const KxArr* src, KxArr* dst) { kxCornerMinEigenVal(src, dst, 3, 5); },
     [](const Mat& src, Mat& dst) { cornerMinEigenVal(src, dst, 3, 5, BORDER_REPLICATE); }},
    {"kxPreCornerDetect",
     {21, 18},
     KX_32F,
     [](const KxArr* src, KxArr* dst) { kxPreCornerDetect(src, dst, 5); },
     [](const Mat& src, Mat& dst) { preCornerDetect(src, dst, 5, BORDER_REPLICATE); }},
    {"kxPyrDown",
     {11, 9},
     KX_8U,
     [](const KxArr* src, KxArr* dst) { kxPyrDown(src, dst, KX_GAUSSIAN_5x5); },
     [](const Mat& src, Mat& dst) { pyrDown(src, dst); }},
    {"kxCopyMakeBorder",
     {30, 22},
     KX_8U,
     [](const KxArr* src, KxArr* dst) {
         kxCopyMakeBorder(src, dst, {2, 1}, 0, {{7, 0, 0, 0}});
     },
     [](const Mat& src, Mat& dst) { copyMakeBorder(src, dst, 1, 3, 2, 7, BORDER_CONSTANT, Scalar(7)); }},
};

}  // namespace

TEST(ImagesFromC, GiveWhatTheirTwinsGive) {
    const Mat src = noise({18, 21}, KX_8U);
    const KxMat from = headerOf(src);
    for (const auto& t : twins) {
        Mat dst(t.size, t.type, Scalar(1)), expected;
        KxMat to = headerOf(dst);
        t.inC(&from, &to);
        t.twin(src, expected);
        EXPECT_TRUE(same(dst, expected)) << t.name;
    }

    const Mat points = Mat_<Vec2f>{{{1, 2}, {9, 3}, {12, 8}, {7, 11}, {2, 9}, {0, 5}}};
    const KxMat curve = headerOf(points);
    const KxBox2D box = kxFitEllipse2(&curve);
    const RotatedRect expected = fitEllipse(points);
    EXPECT_EQ(Point2f(box.center.x, box.center.y), expected.center);
    EXPECT_EQ(Size2f(box.width, box.height), expected.size);
    EXPECT_EQ(box.angle, expected.angle);

    // Bins may get their edges later.
    const int bins = 3;
    float edges[] = {0, 50, 60, 256}, *ranges[] = {edges};
    KxHistogram* hist = kxCreateHist(1, &bins, 0, nullptr, 1);
    kxSetHistBinRanges(hist, ranges, 0);
    KxArr* images[] = {const_cast<KxMat*>(&from)};
    kxCalcArrHist(images, hist, 0, nullptr);
    EXPECT_EQ(kxGetReal1D(hist->bin_array, 1), countNonZero((src >= 50) & (src < 60)));
    kxReleaseHist(&hist);
}
