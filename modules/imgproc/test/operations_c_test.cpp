// Image operations for callers from C that no other test names: each gives what its twin gives.
#include "headers_c.hpp"
#include "kestrix2/core.hpp"
#include "kestrix2/imgproc.hpp"
#include "kestrix2/imgproc/imgproc_c.h"

using namespace kx;
using namespace kx::test;

namespace {

const KxScalar value = {{7, 0, 0, 0}};

// Each row carries the type of the result, since a C function writes into an image that exists
// already. kxCopyMakeBorder is told only the left and top widths, 2 and 1; the 7 on the right and
// the 3 below follow from the size of dst.
const Twins twins[] = {
    TWINS(KX_8U, kxAdaptiveThreshold(&a, dst, 200, 1, 0, 5, 3), adaptiveThreshold(m.a, dst, 200, 1, 0, 5, 3)),
    TWINS(KX_32F, kxCornerMinEigenVal(&a, dst, 3, 5), cornerMinEigenVal(m.a, dst, 3, 5, BORDER_REPLICATE)),
    TWINS(KX_32F, kxPreCornerDetect(&a, dst, 5), preCornerDetect(m.a, dst, 5, BORDER_REPLICATE)),
    TWINS(KX_8U, kxPyrDown(&a, dst, KX_GAUSSIAN_5x5), pyrDown(m.a, dst)),
    TWINS(KX_8U, kxCopyMakeBorder(&a, dst, {2, 1}, 0, value), copyMakeBorder(m.a, dst, 1, 3, 2, 7, 0, Scalar(7))),
};

}  // namespace

TEST(ImagesFromC, GiveWhatTheirTwinsGive) {
    const Sources sources{18, 21};
    const KxMat from = headerOf(sources.a);
    for (const Twins& pair : twins) {
        Mat expected;
        pair.twin(sources, expected);
        // The twin has to run first, as its result gives dst the size. dst starts out as ones, so
        // pixels that the C function leaves out do not pass for zeros.
        Mat dst(expected.size(), pair.type, Scalar(1));
        KxMat to = headerOf(dst);
        pair.inC(sources, &to);
        EXPECT_TRUE(same(dst, expected)) << pair.name;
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
    // Four edges bound three bins: [0, 50), [50, 60) and [60, 256).
    float edges[] = {0, 50, 60, 256}, *ranges[] = {edges};
    KxHistogram* hist = kxCreateHist(1, &bins, 0, nullptr, 1);
    kxSetHistBinRanges(hist, ranges, 0);
    KxArr* images[] = {const_cast<KxMat*>(&from)};
    kxCalcArrHist(images, hist, 0, nullptr);
    // Bin 1 takes 50 but not 60.
    EXPECT_EQ(kxGetReal1D(hist->bin_array, 1), countNonZero((sources.a >= 50) & (sources.a < 60)));
    kxReleaseHist(&hist);
}
