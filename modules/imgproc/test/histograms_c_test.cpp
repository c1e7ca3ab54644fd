/*
 * Runs the C functions for histograms on dense and sparse ones, often with the same steps for type
 * 0 and type 1. Expected values come from the C++ functions in the first test and from small
 * numbers worked out by hand in the others. make() gives a new histogram to a smart pointer that
 * releases it, and bin() reaches one float in it. Images and outputs are passed as KxMatND headers
 * over the memory of matrices.
 */
#include <cmath>
#include <memory>

#include "kestrix2/core/legacy.hpp"
#include "kestrix2/imgproc/histogram.hpp"
#include "kestrix2/imgproc/imgproc_c.h"
#include "test.hpp"

using namespace kx;
using namespace kx::test;

namespace {

struct Release {
    // kxReleaseHist wants the address of a pointer, for which the parameter serves: unique_ptr has
    // no more use for its own.
    void operator()(KxHistogram* hist) const { kxReleaseHist(&hist); }
};
using Histogram = std::unique_ptr<KxHistogram, Release>;

Histogram make(std::vector<int> sizes, int type, float** ranges = nullptr, int uniform = 1) {
    return Histogram(kxCreateHist(static_cast<int>(sizes.size()), sizes.data(), type, ranges, uniform));
}
// Also gives access to bins that a sparse histogram doesn't hold yet, so even a look at one may
// add it.
float& bin(const Histogram& hist, std::vector<int> index) {
    return *reinterpret_cast<float*>(kxPtrND(hist->bin_array, index.data(), nullptr, 1, nullptr));
}

}  // namespace

TEST(HistogramC, DenseAndSparseOnesCountAlike) {
    const Mat images[] = {noise({20, 30}, KX_8U), noise({20, 30}, KX_8U, 2)};
    KxMatND headers[] = {kxMatND(images[0]), kxMatND(images[1])};
    KxArr* arrays[] = {headers, headers + 1};
    float low[] = {0, 200}, edges[] = {0, 9, 50, 256};
    float *uniform[] = {low, low}, *others[] = {edges, edges};
    for (const bool equalBins : {true, false}) {
        float** const ranges = equalBins ? uniform : others;
        const int sizes[] = {3, 3};
        Mat expected, projection;
        calcHist(images, 2, nullptr, noArray(), expected, 2, sizes, const_cast<const float**>(ranges), equalBins);
        calcBackProject(images, 2, nullptr, expected, projection, const_cast<const float**>(ranges), 1, equalBins);
        for (const int type : {0, 1}) {
            const Histogram hist = make({3, 3}, type, ranges, equalBins);
            // Counting, adding the same again and starting afresh gives factors of 1, 2 and 1. The
            // last must be 0, as the projection below expects single counts.
            for (const int accumulate : {0, 1, 0}) {
                kxCalcArrHist(arrays, hist.get(), accumulate, nullptr);
                for (int i = 0; i < 9; i++)
                    ASSERT_EQ(bin(hist, {i / 3, i % 3}), expected.at<float>(i / 3, i % 3) * (1 + accumulate));
            }
            Mat found(20, 30, KX_8U);
            KxMatND dst = kxMatND(found);
            kxCalcArrBackProject(arrays, &dst, hist.get());
            EXPECT_TRUE(same(found, projection));

            // A null destination gets a new histogram, which the caller has to release. Clearing
            // the original before looking shows that the copy has bins of its own.
            KxHistogram* copy = nullptr;
            kxCopyHist(hist.get(), &copy);
            kxClearHist(hist.get());
            const Histogram owned(copy);
            EXPECT_EQ(bin(owned, {1, 1}), expected.at<float>(1, 1));
            // 0x800 is set for both kinds of ranges, 0x400 only for equal bins.
            EXPECT_EQ(copy->header_word & 0xC00, equalBins ? 0xC00 : 0x800);
        }
    }
}

TEST(HistogramC, CopiesCountLikeTheirOriginals) {
    const Mat image(1, 3, KX_8U, Scalar(100));
    KxMatND header = kxMatND(image);
    KxArr* arrays[] = {&header};
    // The range 0 to 10 would leave out the pixels of 100. Without ranges they are in the first of
    // two bins over all bytes, so a count of 3 shows that the copy gave up its old range.
    float low[] = {0, 10}, bins[2], *ranges[] = {low};
    const int size = 2;
    KxHistogram original;  // without ranges: for all bytes
    kxMakeHistHeaderForArray(1, &size, &original, bins, nullptr, 1);
    const Histogram copy = make({2}, 0, ranges);
    KxHistogram* dst = copy.get();
    kxCopyHist(&original, &dst);
    for (KxHistogram* hist : {&original, dst}) {
        kxCalcArrHist(arrays, hist, 0, nullptr);
        EXPECT_EQ(kxGetReal1D(hist->bin_array, 0), 3);
    }

    kxSetHistBinRanges(dst, ranges, 1);
    // Unlike the header above, it is made with a uniform flag of 0, and copying it leaves the
    // ranges of `dst` in place.
    kxMakeHistHeaderForArray(1, &size, &original, bins, nullptr, 0);  // bins alone, which say nothing of ranges
    kxCopyHist(&original, &dst);
    EXPECT_EQ(dst->header_word & 0xC00, 0xC00);
}

TEST(HistogramC, BinsAreChangedAndSearched) {
    for (const int type : {0, 1}) {
        const Histogram hist = make({2, 3, 4}, type);
        bin(hist, {0, 1, 0}) = 1;
        bin(hist, {0, 1, 1}) = 2;
        bin(hist, {1, 2, 3}) = 3;
        float least, most;
        int place[3];
        // What doesn't exceed 1 becomes 0. The remaining 2 and 3 are then scaled to a sum of 10,
        // hence 4 and 6.
        kxThreshHist(hist.get(), 1);
        EXPECT_EQ(bin(hist, {0, 1, 0}), 0);
        kxNormalizeHist(hist.get(), 10);
        kxGetMinMaxHistValue(hist.get(), &least, &most, nullptr, place);
        EXPECT_EQ(least, 0);
        EXPECT_EQ(most, 6);
        EXPECT_EQ(Vec3i(place), Vec3i(1, 2, 3));
        kxClearHist(hist.get());
        // This time the place of the least value is asked for. A cleared sparse histogram has no
        // bin to name and answers -1, a dense one names its first.
        kxGetMinMaxHistValue(hist.get(), &least, &most, place, nullptr);
        EXPECT_EQ(most, 0);
        EXPECT_EQ(place[2], type ? -1 : 0);
    }
}

TEST(HistogramC, Compare) {
    const Mat values[] = {Mat_<float>{{1e8f, 2, 0, 4}}, Mat_<float>{{1, 3, 3, 0}}};
    for (int method = 0; method < 6; method++) {
        double results[2];
        for (const int type : {0, 1}) {
            const Histogram a = make({4}, type), b = make({4}, type);
            for (int i = 0; i < 4; i++) {
                if (type == 0 || values[0].at<float>(0, i) != 0) bin(a, {i}) = values[0].at<float>(0, i);
                if (type == 0 || values[1].at<float>(0, i) != 0) bin(b, {i}) = values[1].at<float>(0, i);
            }
            results[type] = kxCompareHist(a.get(), b.get(), method);
        }
        // Sparse ones subtract in double precision.
        const double fromDense = method == 1 ? results[0] - 2 : method == 4 ? results[0] - 6 : results[0];
        // In floats 1e8 - 1 and 1e8 + 1 are both 1e8. In double precision the first bin gives (1e8
        // - 1)^2 / 1e8, about 1e8 - 2, for method 1, and 2 * (1e8 - 1)^2 / (1e8 + 1), about 2e8 -
        // 6, for method 4.
        EXPECT_NEAR(results[1], fromDense, 1e-6) << method;
    }
    EXPECT_ERROR(-205, "One of histograms is sparse and other is not",
                 kxCompareHist(make({4}, 0).get(), make({4}, 1).get(), 0));
    EXPECT_ERROR(-209, "The histograms have different sizes", kxCompareHist(make({4}, 1).get(), make({5}, 1).get(), 0));
}

TEST(HistogramC, PatchesAreComparedWithAModel) {
    Mat image(10, 10, KX_8U, Scalar(10)), scores(8, 8, KX_32F);
    image(Rect(4, 5, 3, 3)) = Scalar(200);
    KxMatND src = kxMatND(image), dst = kxMatND(scores), wrong = kxMatND(Mat(8, 9, KX_32F));
    KxArr* arrays[] = {&src};
    const Histogram model = make({2}, 0);
    bin(model, {1}) = 7;
    kxCalcArrBackProjectPatch(arrays, &dst, {3, 3}, model.get(), HIST_INTERSECTION, 1);
    // A score lies where the upper left corner of its patch was. At row 5, column 4 the patch
    // covers the bright square exactly; one column further 6 of its 9 pixels are bright.
    EXPECT_EQ(scores.at<float>(5, 4), 1);
    EXPECT_EQ(scores.at<float>(0, 0), 0);
    EXPECT_NEAR(scores.at<float>(5, 5), 2 / 3., 1e-6);
    EXPECT_EQ(bin(model, {1}), 1);  // it stays normalised
    EXPECT_ERROR(-209,
                 "The output map must be (W-w+1 x H-h+1), where the input images are (W x H) each and the patch is "
                 "(w x h)",
                 kxCalcArrBackProjectPatch(arrays, &wrong, {3, 3}, model.get(), 0, 1));
}

TEST(HistogramC, Probabilities) {
    const Histogram a = make({2}, 0), b = make({2}, 0);
    bin(a, {0}) = 1;
    bin(b, {0}) = 3;
    KxHistogram* both[] = {a.get(), b.get()};
    // Sources are also destinations, so a bin must be summed over the histograms before it is
    // overwritten. Bin 0 gives 1 / 4 and 3 / 4, bin 1 is 0 / 0.
    kxCalcBayesianProb(both, 2, both);
    EXPECT_EQ(bin(a, {0}), 0.25);
    EXPECT_EQ(bin(b, {0}), 0.75);
    EXPECT_TRUE(std::isnan(bin(a, {1})));

    const Histogram whole = make({3}, 0), part = make({3}, 0), density = make({3}, 0);
    bin(whole, {0}) = bin(whole, {1}) = 4;
    bin(part, {0}) = 2;
    bin(part, {1}) = 5;
    // Part divided by whole, times 255: 2 / 4 gives 127.5, 5 / 4 is limited to 255, and where the
    // whole is empty the result is 0.
    kxCalcProbDensity(whole.get(), part.get(), density.get(), 255);
    EXPECT_EQ(bin(density, {0}), 127.5);
    EXPECT_EQ(bin(density, {1}), 255);
    EXPECT_EQ(bin(density, {2}), 0);
}

TEST(HistogramC, RefusesWhatDoesNotFit) {
    const int sizes[] = {2, 2};
    float same_[] = {0, 0, 5}, *ranges[] = {same_, nullptr}, bins[4];
    KxHistogram hist;
    EXPECT_ERROR(-19, "Number of dimensions is out of range", kxCreateHist(33, sizes, 0, nullptr, 0));
    EXPECT_ERROR(-5, "Invalid histogram type", kxCreateHist(2, sizes, 2, nullptr, 0));
    // Two bins need three edges, of which the first two are equal here. The null entry behind them
    // matters only with two dimensions.
    EXPECT_ERROR(-211, "Bin ranges should go in ascenting order", kxCreateHist(1, sizes, 1, ranges, 0));
    EXPECT_ERROR(-27, "One of <ranges> elements is NULL", kxCreateHist(2, sizes, 0, ranges, 1));
    EXPECT_ERROR(-5, "Only uniform bin ranges can be used here (to avoid memory allocation)",
                 kxMakeHistHeaderForArray(2, sizes, &hist, bins, ranges, 0));
    EXPECT_EQ(kxMakeHistHeaderForArray(2, sizes, &hist, bins, nullptr, 0), &hist);
    kxClearHist(&hist);
    EXPECT_EQ(bins[3], 0);
    hist.header_word = 0;
    EXPECT_ERROR(-5, "Invalid histogram header", kxClearHist(&hist));
    EXPECT_ERROR(-27, "", kxReleaseHist(nullptr));

    Mat small(2, 2, KX_8U), image(3, 3, KX_8U, Scalar(1));
    KxMatND from = kxMatND(image), to = kxMatND(small);
    // The output belongs to the caller and can't be replaced by one that fits, so a wrong size has
    // to fail.
    EXPECT_ANY_THROW(kxEqualizeHist(&from, &to));
}
