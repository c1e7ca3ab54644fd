/*
 * Checks calcHist, calcBackProject, compareHist and equalizeHist, with dense and sparse histograms
 * side by side. The broadest test works out its own expectations: Binned makes the images and
 * names the bin of a pixel, a map counts these bins, and both kinds of histogram and their
 * projections must agree with it. The tests after it take one matter at a time, with images small
 * or regular enough to count by hand: accumulation, rounding at the edges of bins, forms of input,
 * and refusals.
 */
#include "kestrix2/imgproc/histogram.hpp"

#include <cmath>
#include <map>

#include "operations.hpp"

using namespace kx;
using namespace kx::test;

namespace {

// Addresses bytes, so that one function serves three depths. What is neither 8U nor 16U is read as
// float, so other depths must not get here.
double value(const Mat& m, int y, int x, int c) {
    const uchar* const p = m.ptr(y) + x * m.elemSize() + c * m.elemSize1();
    if (m.depth() == KX_8U) return *p;
    return m.depth() == KX_16U ? *reinterpret_cast<const ushort*>(p) : *reinterpret_cast<const float*>(p);
}

// A histogram of some channels of two images, by its definition.
struct Binned {
    // Noise is made as bytes and then converted, so apart from the three special pixels of 32F the
    // values are whole numbers up to 255. `ranges` points into the `bounds` of this very object,
    // which therefore must not be copied.
    Binned(int depth, int dims_, bool uniform_) : dims(dims_), uniform(uniform_) {
        Mat bytes[2] = {noise({23, 37}, KX_8UC2, dims), noise({23, 37}, KX_8UC3, 9)};
        for (int i = 0; i < 2; i++) bytes[i].convertTo(images[i], depth);
        const float special[] = {NAN, INFINITY, -INFINITY};
        if (depth == KX_32F)
            for (int i = 0; i < 3; i++) images[1].at<Vec3f>(3, i) = Vec3f::all(special[i]);
        for (int i = 0; i < dims; i++) {
            // Uniform bins are 42 wide and leave bytes outside on both sides. Of the uneven ones,
            // [10, 10.5) can hold no whole number but 10, and 255 is outside because upper edges
            // are exclusive.
            bounds[i] = uniform ? std::vector<float>{20, 230} : std::vector<float>{0, 10, 10.5f, 90, 200, 255};
            ranges[i] = bounds[i].data();
        }
    }
    // The bin of a pixel; empty if there is none.
    std::vector<int> bin(int y, int x) const {
        std::vector<int> index;
        for (int i = 0; i < dims; i++) {
            const int c = channels[i];
            // Channels are numbered on through the images: 0 and 1 are in the first, 2 to 4 in the
            // second.
            const double v = c < 2 ? value(images[0], y, x, c) : value(images[1], y, x, c - 2);
            // Uniform bins: 62 gives floor(42 * 5 / 210.) = 1, while 19 gives -1 and 230 gives 5,
            // both outside. Values that aren't finite are sorted out first, as converting them to
            // int is undefined. Uneven bins: 10 climbs to 1 and stops before 10.5, infinity stops
            // at 5, before an edge that doesn't exist is read, and NaN fails the first comparison
            // and stays at -1.
            int k = -1;
            if (uniform)
                k = std::isfinite(v) ? static_cast<int>(std::floor((v - 20) * sizes[i] / 210.)) : -1;
            else
                while (k < sizes[i] && v >= bounds[i][k + 1]) k++;
            if (k < 0 || k >= sizes[i]) return {};
            index.push_back(k);
        }
        return index;
    }

    const int dims;
    const bool uniform;
    Mat images[2];
    const int channels[4] = {4, 0, 2, 1}, sizes[4] = {5, 5, 5, 5};
    std::vector<float> bounds[4];
    const float* ranges[4];
};

}  // namespace

TEST(Histogram, CountsAndProjectsByDefinition) {
    const Mat mask = noise({23, 37}, KX_8U) & Scalar(1);
    for (const int depth : {KX_8U, KX_16U, KX_32F})
        for (int dims = 1; dims <= 4; dims++)
            for (const bool uniform : {true, false})
                for (const Mat& selected : {Mat(), mask}) {
                    SCOPED_TRACE(testing::Message() << depthToString(depth) << ' ' << dims << ' ' << uniform);
                    Binned s(depth, dims, uniform);
                    // Pixels without a bin gather under the empty index, which is erased before
                    // comparing. The other entries have counts of at least 1, so their number is
                    // also that of stored sparse bins and of dense bins that aren't zero.
                    std::map<std::vector<int>, float> expected;
                    for (int y = 0; y < 23; y++)
                        for (int x = 0; x < 37; x++)
                            if (selected.empty() || selected.at<uchar>(y, x)) expected[s.bin(y, x)]++;
                    expected.erase(std::vector<int>());

                    Mat hist, projection, sparseProjection;
                    SparseMat sparse;
                    calcHist(s.images, 2, s.channels, selected, hist, dims, s.sizes, s.ranges, uniform);
                    calcHist(s.images, 2, s.channels, selected, sparse, dims, s.sizes, s.ranges, uniform);
                    ASSERT_EQ(hist.size[0], 5);
                    // One dimension gives a matrix of 5 x 1, hence the 0 that `at` appends to its
                    // own copy of the index. Sparse histograms take the index as it is.
                    ASSERT_EQ(hist.dims, std::max(dims, 2));
                    ASSERT_EQ(sparse.storedCount(), expected.size());
                    ASSERT_EQ(countNonZero(hist), static_cast<int>(expected.size()));
                    const auto at = [&](std::vector<int> index) {
                        if (dims == 1) index.push_back(0);
                        return *reinterpret_cast<float*>(hist.ptr(index.data()));
                    };
                    for (const auto& [index, count] : expected) {
                        ASSERT_EQ(at(index), count);
                        ASSERT_EQ(sparse.value<float>(index.data()), count);
                    }

                    calcBackProject(s.images, 2, s.channels, hist, projection, s.ranges, 0.3, uniform);
                    calcBackProject(s.images, 2, s.channels, sparse, sparseProjection, s.ranges, 0.3, uniform);
                    ASSERT_EQ(projection.type(), depth);
                    ASSERT_TRUE(same(projection, sparseProjection));
                    for (int y = 0; y < 23; y++)
                        for (int x = 0; x < 37; x++) {
                            const std::vector<int> index = s.bin(y, x);
                            // Pixels that the mask left out are looked up too, as projections take
                            // no mask. For integers the product is rounded, so 4 counts make 1.2
                            // and then 1; 32F keeps it as a float.
                            const float v = index.empty() ? 0 : at(index) * 0.3f;
                            ASSERT_EQ(
                                value(projection, y, x, 0),
                                depth == KX_32F ? v : std::min(std::nearbyint(v), depth == KX_8U ? 255.f : 65535.f));
                        }
                }
}

TEST(Histogram, OfNarrowViewsIsThatOfTheirCopies) {
    Mat table(5000, 9, KX_32F), results(5000, 9, KX_32F, Scalar(-1)), hist, expected, projection;
    randu(table, 0, 100);
    const Mat columns = table.colRange(2, 5), copy = columns.clone(), mask = Mat(table > 30).colRange(2, 5);
    const Mat images[] = {columns, table.col(0).rowRange(1, 9)};  // nobody looks at the second one
    const int channel = 0, size = 50;
    const float range[] = {10, 90}, *ranges = range;
    for (const Mat& selected : {Mat(), mask}) {
        calcHist(images, 2, &channel, selected, hist, 1, &size, &ranges);
        calcHist(&copy, 1, &channel, selected.clone(), expected, 1, &size, &ranges);
        EXPECT_TRUE(same(hist, expected));
    }
    // The output view has the right size and type, so it must be filled in place: new memory would
    // leave `results` at -1. Scaled counts aren't negative, so afterwards just the six columns
    // outside the view hold -1.
    calcBackProject(images, 2, &channel, hist, results.colRange(1, 4), &ranges);
    calcBackProject(&copy, 1, &channel, hist, projection, &ranges);
    EXPECT_TRUE(same(results.colRange(1, 4), projection));
    EXPECT_EQ(countNonZero(results == -1), 5000 * 6);
}

TEST(Histogram, Accumulates) {
    const Mat image(4, 4, KX_8U, Scalar(3));
    Mat hist(8, 1, KX_32F, Scalar(2.5));
    // The 16 pixels of value 3 raise bin 3 from 2.5 to 18.5. A NaN among the old counts becomes 0
    // instead of staying.
    hist.at<float>(7, 0) = NAN;
    const float* const memory = hist.ptr<float>();
    Mat emptied(4, 4, KX_8U);  // a mask that keeps its memory, but is none
    emptied.resize(0);
    calcHist(std::vector{image}, {}, emptied, hist, {8}, {0, 8}, true);
    EXPECT_EQ(hist.ptr<float>(), memory);
    EXPECT_TRUE(same(hist, Mat_<float>({2.5, 2.5, 2.5, 18.5, 2.5, 2.5, 2.5, 0})));
    // Nothing is taken over from the wrong shape: the sum is 16, not 20 + 16.
    Mat other(2, 4, KX_32F, Scalar(2.5));  // doesn't fit, and its memory is free for the one that does
    calcHist(std::vector{image}, {}, noArray(), other, {8}, {0, 8}, true);
    EXPECT_EQ(sum(other)[0], 16);

    // Nothing is lost when a call is refused.
    EXPECT_ERROR(-215, "mask.size() == imsize && mask.channels() == 1",
                 calcHist(std::vector{image}, {}, Mat(1, 1, KX_8U), hist, {8}, {0, 8}, true));
    EXPECT_EQ(hist.at<float>(3, 0), 18.5);

    const int size = 8;
    SparseMat sparse;
    // Without ranges the bins divide 0 to 256, so 3 falls in bin 0 of 8. The first call finds no
    // histogram and starts one; the second adds to it, which makes 2 * 16.
    for (int i = 0; i < 2; i++) calcHist(&image, 1, nullptr, emptied, sparse, 1, &size, nullptr, true, true);
    EXPECT_EQ(sparse.storedCount(), 1u);
    EXPECT_EQ(sparse.value<float>(0), 32);
    EXPECT_EQ(sparse.type(), KX_32F);
    sparse.ref<float>(0) = 0.25;
    calcHist(&image, 1, nullptr, noArray(), sparse, 1, &size, nullptr, true, true);
    EXPECT_EQ(sparse.value<float>(0), 16.25);

    // More than integers can count.
    const Mat many(512, 512, KX_8U, Scalar(3));
    // The largest float below 2^31. With 2^18 pixels more the sum is 2147745664, too much for an
    // int and halfway between two floats, so `expected` is the exact sum rounded once.
    const float most = 2147483520, expected = static_cast<float>(most + 512. * 512);
    hist.at<float>(0, 0) = sparse.ref<float>(0) = most;
    calcHist(&many, 1, nullptr, noArray(), hist, 1, &size, nullptr, true, true);
    calcHist(&many, 1, nullptr, noArray(), sparse, 1, &size, nullptr, true, true);
    EXPECT_EQ(hist.at<float>(0, 0), expected);
    EXPECT_EQ(sparse.value<float>(0), expected);
}

// Although most decimals are no floats.
TEST(Histogram, DecimalsLieInTheBinsThatTheyBegin) {
    struct {
        int lower, upper, size;  // in parts of a unit
        double unit;
    } const cases[] = {{10, 100, 30, 1}, {0, 50, 50, 10},  {-7, 7, 14, 10},    {10000, 10009, 9, 10},
                       {0, 29, 29, 1},   {0, 300, 3, 100}, {-30, 70, 100, 100}};
    for (const auto& [lower, upper, size, unit] : cases) {
        // Runs from lower - 1 to upper, which is itself outside. For 10 to 100 these are 92
        // values, of which 90 fill 30 bins by threes.
        Mat_<double> whole(1, upper - lower + 2);
        for (int i = 0; i < whole.cols; i++) whole(i) = lower - 1 + i;  // one on either side is outside
        const int perBin = (upper - lower) / size;
        const auto inUnits = [unit = unit](double v) { return static_cast<float>(v / unit); };
        for (const int depth : {KX_8U, KX_16U, KX_32F}) {
            // Integers hold no tenths, and below a lower bound of 0 the outer value -1 would
            // saturate to 0 and be counted. Only the first case is left to them.
            if (depth != KX_32F && (lower <= 0 || unit > 1)) continue;
            Mat image, hist;
            whole.convertTo(image, depth);
            if (depth == KX_32F) image /= unit;
            calcHist(image, {0}, noArray(), hist, {size}, {inUnits(lower), inUnits(upper)});
            EXPECT_TRUE(same(hist, Mat(size, 1, KX_32F, Scalar(perBin)))) << lower << ' ' << upper << ' ' << depth;
        }
    }
    // A product with 0.01f may be the next smaller float. But what is below a whole number stays there.
    Mat_<float> image(1, 1000), hist;
    // Samples 10 to 19 belong to bin 1, from 0.1 to 0.2, even where a product ends up just below
    // its decimal.
    for (int i = 0; i < 1000; i++) image(i) = static_cast<float>(i) * 0.01f;
    calcHist(image, {0}, noArray(), hist, {100}, {0, 10});
    EXPECT_TRUE(same(hist, Mat(100, 1, KX_32F, Scalar(10))));
    calcHist(std::vector{std::nextafter(3.f, 0.f)}, {0}, noArray(), hist, {10}, {0, 10});
    EXPECT_EQ(hist(2), 1);

    // The bins are slightly less than 128 wide, so inner edges fall between whole numbers, and
    // both depths must still place the values alike.
    Mat_<ushort> ramp(1, 65535);
    for (int i = 0; i < ramp.cols; i++) ramp(i) = static_cast<ushort>(i);
    Mat expected;
    calcHist(ramp, {0}, noArray(), expected, {512}, {0, 65535});
    calcHist(Mat_<float>(ramp), {0}, noArray(), hist, {512}, {0, 65535});
    EXPECT_TRUE(same(hist, expected));
}

TEST(Histogram, OneImageIsAListOfOne) {
    const Mat_<uchar> image{{1, 3, 3}};
    const Mat expected = Mat_<float>{{0}, {1}, {0}, {2}};
    UMat device;
    image.copyTo(device);
    // The parameter type lets one body take matrices, device memory, an expression and vectors. A
    // flat vector of numbers is one image here, not a list of them.
    const auto test = [&](InputArrayOfArrays images) {
        Mat hist, projection;
        calcHist(images, {0}, noArray(), hist, {4}, {0, 4});
        EXPECT_TRUE(same(hist, expected));
        calcBackProject(images, {0}, hist, projection, {0, 4});
        EXPECT_TRUE(same(projection, Mat_<uchar>{{1, 2, 2}}));
    };
    test(image);
    test(device);
    test(image + 0);
    test(std::vector<uchar>{1, 3, 3});
    test(std::vector<std::vector<uchar>>{{1, 3, 3}});
}

// However the places of the bins are rounded.
TEST(Histogram, HoldsWhatLiesWithinItsRange) {
    // Integers begin at 1, since lower - 1 would otherwise saturate to 0 and count as inside.
    for (const int depth : {KX_8U, KX_16U, KX_32F})
        for (int lower = depth == KX_32F ? -30 : 1; lower < 30; lower++)
            for (const int size : {2, 10, 64}) {
                const float upper = 101, range[] = {static_cast<float>(lower), upper}, *ranges = range;
                const double last = depth == KX_32F ? std::nextafter(upper, 0.f) : 100;
                Mat image, hist, projection, expected;
                // The first two samples are the least and the greatest value inside, the others
                // lie outside. A sum of 2 thus shows that rounding neither drops `last` beyond the
                // final bin nor lets in a stranger.
                Mat_<double>{{double(lower), last, upper + 1., lower - 1.}}.convertTo(image, depth);
                SparseMat sparse;
                calcHist(&image, 1, nullptr, noArray(), hist, 1, &size, &ranges);
                calcHist(&image, 1, nullptr, noArray(), sparse, 1, &size, &ranges);
                ASSERT_EQ(sum(hist)[0], 2) << lower << ' ' << size;
                ASSERT_EQ(hist.at<float>(0), 1) << lower << ' ' << size;
                ASSERT_EQ(hist.at<float>(size - 1), 1) << lower << ' ' << size;
                ASSERT_TRUE(sparse.value<float>(0) == 1 && sparse.value<float>(size - 1) == 1);
                calcBackProject(&image, 1, nullptr, hist, projection, &ranges);
                Mat_<uchar>{{1, 1, 0, 0}}.convertTo(expected, depth);
                ASSERT_TRUE(same(projection, expected)) << lower << ' ' << size;
            }
}

TEST(Histogram, ProjectsVectorsAndChannels) {
    const Mat image = Mat_<uchar>{{1, 3, 200}}, twoChannels = Mat_<Vec2b>{{{1, 3}, {3, 1}}};
    Mat hist = Mat_<float>{{0, 10, 0, 20}}, projection;
    for (const Mat& h : {hist, Mat(hist.t())}) {
        calcBackProject(std::vector{image}, {0}, h, projection, {0, 4}, 2);
        EXPECT_TRUE(same(projection, Mat_<uchar>{{20, 40, 0}}));
    }
    // The second channel has to lie in [0, 2): pixel (1, 3) fails there and gets 0, while (3, 1)
    // gets 5.
    hist = Mat(4, 1, KX_32F, Scalar(5));  // with a second dimension of one bin, which has a range too
    calcBackProject(std::vector{twoChannels}, {0, 1}, hist, projection, {0, 4, 0, 2}, 1);
    EXPECT_TRUE(same(projection, Mat_<uchar>{{0, 5}}));
    EXPECT_ERROR(-215, "hist.depth() == KX_32F",
                 calcBackProject(std::vector{image}, {0}, Mat(4, 1, KX_8U), projection, {0, 4}, 1));
}

TEST(Histogram, RefusesWhatDoesNotFit) {
    const Mat image(4, 4, KX_16U, Scalar(3)), bytes(4, 4, KX_8U, Scalar(3));
    const int size = 4, channel = 1;
    // The bin between the two equal edges would have no width; edges must strictly rise.
    const float up[] = {0, 1, 2, 2, 5}, *edges = up, *none = nullptr;
    // Histograms are made as 32F, so finding 8U at the end shows that the refusals came before the
    // output was created.
    Mat hist(1, 1, KX_8U, Scalar(7));
    const auto count = [&](const Mat& m, const int* channels, const float** ranges, bool uniform) {
        calcHist(&m, 1, channels, noArray(), hist, 1, &size, ranges, uniform);
    };
    EXPECT_ERROR(-215, "dims > 0 && histSize", calcHist(&image, 1, nullptr, noArray(), hist, 0, &size, nullptr));
    EXPECT_ERROR(-215, "depth == KX_8U", count(image, nullptr, nullptr, true));
    EXPECT_ERROR(-215, "j < nimages", count(image, &channel, nullptr, true));
    EXPECT_ERROR(-215, "ranges[i][k] < ranges[i][k+1]", count(image, nullptr, &edges, false));
    EXPECT_ERROR(-215, "ranges[i]", count(image, nullptr, &none, false));
    EXPECT_ERROR(-5, "Either ranges, either uniform ranges should be provided", count(bytes, nullptr, nullptr, false));
    EXPECT_ERROR(-210, "", count(Mat(4, 4, KX_16S), nullptr, &edges, true));
    EXPECT_ERROR(-215, "0 <= d && d <= KX_MAX_DIM && _sizes",
                 calcHist(std::vector{bytes}, std::vector(33, 0), noArray(), hist, std::vector(33, 1), {}));
    EXPECT_ERROR(-215, "nimages > 0 && dims > 0", calcHist(Mat(), {0}, noArray(), hist, {4}, {0, 4}));
    EXPECT_EQ(hist.type(), KX_8U);
}

TEST(Histogram, CompareInSixWays) {
    const Mat a = Mat_<float>{{1, 2, 3, 4}}, b = Mat_<float>{{1, 0, 0, 0}}, c = Mat_<float>{{0, 1, 0, 0}};
    // One result for each method, in the order of their numbers. For b and c the correlation is
    // -0.25 / 0.75, from means of 1/4, and the last result is ln(1 / 1e-10), as if the empty bin
    // of c held 1e-10.
    constexpr double alike[] = {1, 0, 10, 0, 0, 0}, apart[] = {-1 / 3., 1, 0, 1, 4, 10 * M_LN10};
    SparseMat first(b);
    first.ref<float>(0, 2) = 0;  // stored, but as empty as the others
    for (int method = HIST_CORRELATION; method <= HIST_KULLBACK_LEIBLER; method++) {
        EXPECT_EQ(compareHist(a, a, method), alike[method]) << method;
        EXPECT_NEAR(compareHist(b, c, method), apart[method], 1e-14) << method;
        EXPECT_EQ(compareHist(SparseMat(a), SparseMat(a), method), alike[method]) << method;
        EXPECT_NEAR(compareHist(first, SparseMat(c), method), apart[method], 1e-14) << method;
    }
    EXPECT_ERROR(-5, "Unknown comparison method", compareHist(a, a, 6));
    // Size and type both differ here, and the size is reported first.
    EXPECT_ERROR(-215, "A.size == arrays[i0]->size", compareHist(a, Mat(1, 3, KX_64F), 0));
    EXPECT_ERROR(-215, "H1.type() == H2.type() && H1.depth() == KX_32F", compareHist(a, Mat(1, 4, KX_64F), 0));

    // Four floats are added side by side.
    const Mat large = Mat_<float>{{1 << 24, 0, 0, 0, 1, 0, 0, 0, 1}};
    // The 1 at index 4 is added to 2^24 in the same float, which can't hold 16777217 and stays at
    // 16777216. The 1 at index 8 is left over after two groups of four and added in double
    // precision, so it counts: the result is neither 2^24 nor 2^24 + 2.
    EXPECT_EQ(compareHist(large, large, HIST_INTERSECTION), (1 << 24) + 1);
}

TEST(Histogram, ConstantsCorrelateWithEachOtherOnly) {
    // Constants have no variance to divide by, so a rule decides: 1 with another constant, 0 with
    // what varies. Rounding in the sums of 77777 or 1/3 must not pass for variance.
    const Mat a = Mat_<float>{{1, 5, 2}, {7, 3, 3}}, flat(2, 3, KX_32F, Scalar(77777)),
              other(2, 3, KX_32F, Scalar(1 / 3.));
    for (const Mat& constant : {flat, other, Mat(2, 3, KX_32F, Scalar())}) {
        EXPECT_EQ(compareHist(a, constant, HIST_CORRELATION), 0);
        EXPECT_EQ(compareHist(constant, flat, HIST_CORRELATION), 1);
        EXPECT_EQ(compareHist(SparseMat(constant), SparseMat(a), HIST_CORRELATION), 0);
        EXPECT_EQ(compareHist(SparseMat(constant), SparseMat(flat), HIST_CORRELATION), 1);
    }
    const Mat threeChannels = a.reshape(3), opposite = Mat(9 - a).reshape(3);  // each with bins of its own
    EXPECT_NEAR(compareHist(threeChannels, opposite, HIST_CORRELATION), -1, 1e-15);
}

TEST(Histogram, EmptyBinsDontBlurCorrelations) {
    // Two of 2^18 bins are filled, and one of them differs by about 1e-7. That takes only some
    // 1e-14 from the correlation, so the tolerance is mainly for rounding.
    Mat a(1 << 18, 1, KX_32F, Scalar()), b;  // as of colors, most of them black
    a.at<float>(0) = 0.7f, a.at<float>(99) = 0.1f;
    a.copyTo(b);
    b.at<float>(99) = 0.1000001f;
    EXPECT_NEAR(compareHist(a, b, HIST_CORRELATION), 1, 1e-12);
    EXPECT_NEAR(compareHist(SparseMat(a), SparseMat(b), HIST_CORRELATION), 1, 1e-12);
}

TEST(EqualizeHist, SpreadsValues) {
    // The lowest value becomes 0, and others 255 times the share of the remaining pixels up to
    // them. In the last case 20 is one of three pixels above 10, which gives 85; in the second, 1
    // gives 127.5 and so 128. A single value leaves no remaining pixels and is kept.
    const Mat cases[][2] = {
        {Mat_<uchar>{{7, 7, 7}}, Mat_<uchar>{{7, 7, 7}}},
        {Mat_<uchar>{{0, 1, 2}}, Mat_<uchar>{{0, 128, 255}}},
        {Mat_<uchar>{{1, 0, 1, 0}}, Mat_<uchar>{{255, 0, 255, 0}}},
        {Mat_<uchar>{{30, 10, 20, 30}}, Mat_<uchar>{{255, 0, 85, 255}}},
    };
    for (const auto& [src, expected] : cases) {
        Mat dst;
        equalizeHist(src, dst);
        EXPECT_TRUE(same(dst, expected));
    }
    Mat dst(1, 1, KX_8U);
    equalizeHist(Mat(0, 0, KX_8U), dst);
    EXPECT_EQ(dst.size(), Size(1, 1));
    EXPECT_ERROR(-215, "_src.type() == KX_8UC1", equalizeHist(Mat(1, 1, KX_8UC3), dst));
}

namespace {

// Both dimensions read channel 0, so one channel is enough for histograms of one or two
// dimensions.
const float range[] = {-50, 3000}, *ranges[] = {range, range};
const int sizes[] = {4, 7}, channels[] = {0, 0};

const Operation operations[] = {
    {"equalizeHist",
     [] {
         const Mat& src = in({KX_8U});
         const _InputOutputArray dst = out();
         src.empty() ? src.copyTo(dst) : equalizeHist(src, dst);  // which leaves `dst` alone
     }},
    CALL(calcHist(&in({KX_8U, KX_16U, KX_32F}), 1, channels, plane({KX_8U}), apart(), number(1, 2), sizes, ranges)),
    CALL(calcBackProject(&in({KX_8U, KX_16U, KX_32F}), 1, channels, array({4, number(1, 7)}, KX_32F), out(), ranges)),
    CALL(rounded(compareHist(in({KX_32F}), in({KX_32F}), number(0, 6)))),
};

}  // namespace

TEST_OPERATIONS(Histogram, operations)
