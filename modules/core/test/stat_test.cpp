/*
 * Checks sums, means, deviations, extremes and the search for non-zero elements, mostly against
 * plain loops over the same data. values() and noiseMask() make the input, and forViews() hands it
 * to a check as a whole, as a view and as a view with a mask, over a range of shapes. The other
 * tests aim at single hazards: values far from zero, totals beyond 32 bits, more than INT_MAX
 * values, destinations fixed by the caller, masks without elements and refused types.
 */
#include "kestrix2/core/stat.hpp"

#include <sys/mman.h>

#include <cfloat>

#include "test.hpp"

using namespace kx;
using namespace kx::test;

namespace {

// Sizes per dimension, rows first: many short rows, a few long ones, and one array of three
// dimensions.
const std::vector<int> shapes[] = {{3, 3}, {3, 7}, {700, 3}, {400, 5}, {5, 131}, {4, 3000}, {4, 5, 41}};

// Random values whose sums and sums of squares are exact in double, so that their order does not matter.
Mat values(const std::vector<int>& sizes, int type, unsigned seed = 1) {
    const int depth = KX_MAT_DEPTH(type), cn = KX_MAT_CN(type);
    if (depth < KX_32S) return noise(sizes, type, seed);
    Mat m;
    // Integers of 16 bits, divided by 8 for floating point. Squares are then multiples of 1/64 up
    // to 2^24, and adding up the 12000 pixels of the largest shape needs far fewer than the 53
    // bits of a double.
    noise(sizes, KX_16SC(cn), seed).convertTo(m, type, depth == KX_32S ? 1 : 0.125);
    return m;
}

Mat noiseMask(const std::vector<int>& sizes) {
    Mat m = noise(sizes, KX_8U, 5);
    // Keeps the multiples of 3, so about a third of the pixels is selected, by values such as 9 or
    // 252 and not just by 255. Indexing data directly needs an array without gaps.
    for (size_t i = 0; i < m.total(); i++) m.data[i] = m.data[i] % 3 ? 0 : m.data[i];
    return m;
}

// Calls f(source, mask) for views of every shape, without a mask and with one.
template <class F>
void forViews(int type, F f) {
    for (const auto& sizes : shapes) {
        SCOPED_TRACE(testing::Message() << "type " << type << ", " << sizes.size() << " x " << sizes[1]);
        const Mat src = values(sizes, type);
        f(src, Mat());
        f(inner(src), Mat());
        f(inner(src), inner(noiseMask(sizes)));
    }
}

}  // namespace

TEST(Stat, SumsMeansAndDeviations) {
    for (int type : {KX_8UC1, KX_8UC2, KX_8UC3, KX_8UC4, KX_8SC1, KX_8SC3, KX_16UC1, KX_16UC3, KX_16SC2, KX_32SC3,
                     KX_32FC1, KX_32FC3, KX_64FC1, KX_64FC4, KX_8UC(5), KX_8SC(48), KX_32FC(7)})
        forViews(type, [&](const Mat& src, const Mat& mask) {
            const int cn = src.channels();
            Mat wide;
            src.convertTo(wide, KX_64F);
            std::vector<double> sums(cn), squares(cn);
            double count = 0;
            for (size_t i = 0; i < src.total(); i++) {
                if (!mask.empty() && !*element(mask, i)) continue;
                count++;
                for (int c = 0; c < cn; c++) {
                    const double v = reinterpret_cast<double*>(element(wide, i))[c];
                    sums[c] += v;
                    squares[c] += v * v;
                }
            }
            // With nothing selected the sums are 0, and dividing by 1 makes the mean and the
            // deviation 0.
            count = std::max(count, 1.);
            std::vector<double> means, deviations;
            meanStdDev(src, means, deviations, mask);
            ASSERT_EQ(means.size(), size_t(cn));
            for (int c = 0; c < cn; c++) {
                EXPECT_EQ(means[c], sums[c] / count);
                // Rounding can push the difference just below zero, where the root would be a NaN.
                EXPECT_EQ(deviations[c], std::sqrt(std::max(squares[c] / count - means[c] * means[c], 0.0)));
            }
            // A Scalar holds four channels, so sum() and mean() refuse more. The return only
            // leaves the lambda, and the next view follows.
            if (cn > 4) return;
            const Scalar total = sum(src), average = mean(src, mask);
            for (int c = 0; c < 4; c++) {
                // sum() takes no mask, so its total matches the loop only when there is none.
                if (mask.empty()) {
                    EXPECT_EQ(total[c], c < cn ? sums[c] : 0);
                }
                EXPECT_EQ(average[c], c < cn ? means[c] : 0);
            }
        });
}

// Whole numbers, which may be cut to integers.
TEST(Stat, MeansOfWholeNumbersAreExact) {
    for (int n = 1; n < 100; n++) {
        // Multiplying by a rounded reciprocal can fall short, as 49 * (1.0 / 49) does of 1, and a
        // mean just below 200 would be cut to 199.
        EXPECT_EQ(mean(Mat(n, n, KX_8UC3, Scalar::all(200))), Scalar(200, 200, 200)) << n;
        Mat apart(2, n, KX_32F, Scalar(90)), average, deviation;
        apart.row(1) = Scalar(110);
        meanStdDev(apart, average, deviation);
        EXPECT_EQ(average.at<double>(0), 100) << n;
        EXPECT_EQ(deviation.at<double>(0), 10) << n;
    }
}

TEST(Stat, DeviationsFarFromZero) {
    const struct {
        int type;
        double far;
    } cases[] = {{KX_16UC3, 65526}, {KX_32SC2, 2e9}, {KX_32FC1, 1e7}, {KX_64FC1, 1.7e9}, {KX_64FC3, -1e12}};
    // Columns 3 to 5002 hold far + 0 to far + 9, each 500 times, so the variance is 28.5 - 4.5 *
    // 4.5 = 8.25 at any offset. Around -1e12 the squares reach 1e24, more than 53 bits hold, and
    // subtracting the squared mean from the mean square would lose it. Every type holds its values
    // exactly; 65526 + 9 is the largest KX_16U.
    for (const auto& [type, far] : cases) {
        Mat src(1, 5003, type, Scalar()), mask(1, 5003, KX_8U, Scalar(1)), deviation;
        // The three unselected pixels are 0, far from the others, and would spoil the deviation if
        // they took part.
        mask.colRange(0, 3) = Scalar();
        for (int i = 3; i < src.cols; i++) src.col(i) = Scalar::all(far + i % 10);
        meanStdDev(src, noArray(), deviation, mask);
        for (int c = 0; c < src.channels(); c++)
            EXPECT_NEAR(deviation.at<double>(c), std::sqrt(8.25), 1e-12) << typeToString(type);
        // Equal values must give exactly 0, even where 11.1 is rounded and so is its sum.
        meanStdDev(Mat(240, 320, type, Scalar::all(11.1)), noArray(), deviation);
        EXPECT_EQ(deviation.at<double>(0), 0) << typeToString(type);
    }
}

// Sums that depend on the order of the additions, which is the same on every processor.
TEST(Stat, FloatingPointSumsAreReproducible) {
    Mat src(3, 1001, KX_64FC3);
    // Few of these fractions are exact in binary, so another order of additions can show in the
    // last bits.
    for (int i = 0; i < 3 * 3 * 1001; i++) src.ptr<double>()[i] = 1.0 / (i + 1);
    Mat average, deviation;
    meanStdDev(src, average, deviation);
    EXPECT_EQ(sum(src), Scalar(0x1.db475b2ceb8cap+1, 0x1.8de50aef6976cp+1, 0x1.6e485aac1aca4p+1));
    EXPECT_EQ(average.at<double>(1), 0x1.0f5babbb0f3c1p-10);
    EXPECT_EQ(deviation.at<double>(1), 0x1.5b377206f0875p-7);

    const Mat narrow = src.reshape(1, 1001).colRange(1, 6);  // short rows are added up in order
    double total = 0;
    for (int y = 0; y < narrow.rows; y++)
        for (int x = 0; x < narrow.cols; x++) total += narrow.at<double>(y, x);
    EXPECT_EQ(sum(narrow)[0], total);

    // Rows of 99 values, of which 29 remain. Each row is summed completely before it joins the
    // total, and so are the squares.
    const Mat wider = src.reshape(1, 91).colRange(1, 30);  // longer ones by themselves
    double sums = 0, squares = 0;
    for (int y = 0; y < wider.rows; y++) {
        sums += sum(wider.row(y))[0];
        squares += norm(wider.row(y), NORM_L2SQR);
    }
    EXPECT_EQ(sum(wider)[0], sums);
    EXPECT_EQ(norm(wider, NORM_L2SQR), squares);
}

// More than the integer sums of one run can hold.
TEST(Stat, LargeTotalsAreExact) {
    // 255 * 2^24 is above INT_MAX and 65535 * 90000 is above 2^32, so totals of 32 bits must be
    // moved to a wider type in time.
    const Mat bytes(4096, 4096, KX_8U, Scalar(255)), words(300, 300, KX_16UC3, Scalar::all(65535));
    EXPECT_EQ(sum(bytes), Scalar(4278190080.0));
    EXPECT_EQ(sum(words), Scalar(5898150000.0, 5898150000.0, 5898150000.0));
    EXPECT_EQ(sum(Mat(7, 100, KX_32S, Scalar(INT_MIN))), Scalar(700.0 * INT_MIN));
    Mat average, deviation;
    meanStdDev(bytes, average, deviation);
    EXPECT_EQ(average.at<double>(0), 255);
    EXPECT_EQ(deviation.at<double>(0), 0);
}

// Zeros that take no memory, and a last pixel that must be found behind them.
TEST(Stat, MoreValuesThanAnIntCounts) {
    const int side = 27000;
    // These are 2187000000 bytes, more than INT_MAX, so the conversion comes first to keep the
    // product out of int.
    const size_t bytes = size_t(side) * side * 3;
    void* const zeros =
        mmap(nullptr, bytes, PROT_READ | PROT_WRITE, MAP_PRIVATE | MAP_ANONYMOUS | MAP_NORESERVE, -1, 0);
    ASSERT_NE(zeros, MAP_FAILED);
    // The last byte is the third channel of the last pixel, hence Scalar(0, 0, 9) below.
    static_cast<uchar*>(zeros)[bytes - 1] = 9;
    // The matrix only refers to the mapping, so munmap() must come after its last use.
    const Mat color(side, side, KX_8UC3, zeros);
    double smallest, largest;
    minMaxIdx(color, &smallest, &largest);
    EXPECT_EQ(sum(color), Scalar(0, 0, 9));
    EXPECT_EQ(smallest, 0);
    EXPECT_EQ(largest, 9);
    munmap(zeros, bytes);
}

TEST(Stat, DeviationGoesWhereTheCallerWants) {
    const Mat src(5, 5, KX_8UC3, Scalar(1, 2, 3)), wide(2, 2, KX_8UC(5), Scalar());
    const char* const rule =
        "dst.type() == KX_64F && dst.isContinuous() && (dst.cols == 1 || dst.rows == 1) && dcn >= cn";
    Scalar fixed = Scalar::all(7);
    Mat row(1, 3, KX_64F), other(9, 9, KX_8U);
    const double* const kept = row.ptr<double>();
    // Destinations of the right type with enough room are filled where they lie. The fourth
    // element of fixed has no source channel and becomes 0 instead of 7.
    meanStdDev(src, fixed, row);
    EXPECT_EQ(fixed, Scalar(1, 2, 3, 0));
    EXPECT_EQ(row.ptr<double>(), kept);
    // This one has the wrong type and is replaced by a single column with a row for each channel.
    meanStdDev(src, noArray(), other);
    EXPECT_EQ(other.size(), Size(1, 3));
    // Neither column of the table is continuous, yet the results must arrive in the table itself,
    // the means in column 1 and the deviations in column 0.
    Mat table(3, 2, KX_64F, Scalar(7)), column = table.col(1);
    meanStdDev(src, column, table.col(0));
    EXPECT_TRUE(same(table, Mat_<double>{{0, 1}, {0, 2}, {0, 3}}));
    EXPECT_ERROR(-215, rule, meanStdDev(wide, fixed, noArray()));
    Vec<float, 4> narrow;
    EXPECT_ERROR(-215, rule, meanStdDev(src, narrow, noArray()));
}

TEST(Stat, FindsTheFirstExtremes) {
    for (int type : {KX_8U, KX_8S, KX_16U, KX_16S, KX_32S, KX_32F, KX_64F})
        forViews(type, [&](const Mat& src, const Mat& mask) {
            Mat wide, coarse = src.clone();  // equal values in many places, some of them not a number
            // 0xF1 leaves five bits of each byte, so values repeat often and it matters which one
            // is found. Floating-point values keep their bits and get a NaN in every third element
            // instead.
            if (src.depth() < KX_32F)
                for (size_t i = 0; i < coarse.total() * coarse.elemSize(); i++) coarse.data[i] &= 0xF1;
            for (size_t i = 0; i < coarse.total(); i += 3) {
                if (type == KX_32F) coarse.ptr<float>()[i] = NAN;
                if (type == KX_64F) coarse.ptr<double>()[i] = NAN;
            }
            coarse.convertTo(wide, KX_64F);
            double low = INFINITY, high = -INFINITY;
            size_t lowAt = 0, highAt = 0;
            for (size_t i = 0; i < wide.total(); i++) {
                const double v = wide.ptr<double>()[i];
                if (!mask.empty() && !*element(mask, i)) continue;
                // Strict comparisons keep the first of equal values and pass over a NaN.
                if (v < low) low = v, lowAt = i;
                if (v > high) high = v, highAt = i;
            }
            if (low > high) return;
            double smallest, largest;
            int lowIdx[3], highIdx[3];
            minMaxIdx(coarse, &smallest, &largest, lowIdx, highIdx, mask);
            EXPECT_EQ(smallest, low);
            EXPECT_EQ(largest, high);
            // Addresses are compared because lowIdx holds two or three indices, depending on the
            // shape, while lowAt is a running number.
            EXPECT_EQ(coarse.ptr(lowIdx), element(coarse, lowAt));
            EXPECT_EQ(coarse.ptr(highIdx), element(coarse, highAt));
        });
}

TEST(Stat, ExtremesOfSpecialArrays) {
    const Mat none(1, 40, KX_8U, Scalar(0)), mask = [] {
        Mat m(1, 40, KX_8U, Scalar(0));
        m.at<uchar>(5) = 1;
        return m;
    }();
    Mat zeros(1, 40, KX_32F, Scalar(0)), view = Mat(9, 50, KX_8U, Scalar(4))(Rect(3, 2, 40, 5));
    zeros.at<float>(0) = -0.0f;
    view.at<uchar>(3, 33) = 5;
    // The infinities come last, behind FLT_MAX and -FLT_MAX, so the search must not take those for
    // the ends of the range.
    Mat limits(1, 3000, KX_32F, Scalar(FLT_MAX));
    limits.at<float>(1) = -FLT_MAX;
    limits.at<float>(2998) = -INFINITY;
    limits.at<float>(2999) = INFINITY;
    // INT_MAX and INFINITY are what a search for the minimum might start from, yet the selected
    // place 5 must be reported. With nothing to find the places are -1, except that NaN without a
    // mask leaves the infinities and place 0.
    const struct {
        const char* name;
        Mat src, mask;
        double low, high;
        Point lowAt, highAt;
    } cases[] = {
        {"largest int", Mat(1, 40, KX_32S, Scalar(INT_MAX)), Mat(), INT_MAX, INT_MAX, {0, 0}, {0, 0}},
        {"largest int selected", Mat(1, 40, KX_32S, Scalar(INT_MAX)), mask, INT_MAX, INT_MAX, {5, 0}, {5, 0}},
        {"infinity selected", Mat(1, 40, KX_32F, Scalar(INFINITY)), mask, INFINITY, INFINITY, {5, 0}, {5, 0}},
        {"smallest byte selected", Mat(1, 40, KX_8U, Scalar(0)), mask, 0, 0, {5, 0}, {5, 0}},
        {"not a number", Mat(1, 40, KX_64F, Scalar(NAN)), Mat(), INFINITY, -INFINITY, {0, 0}, {0, 0}},
        {"not a number selected", Mat(1, 40, KX_64F, Scalar(NAN)), mask, 0, 0, {-1, -1}, {-1, -1}},
        {"nothing selected", Mat(1, 40, KX_8U, Scalar(3)), none, 0, 0, {-1, -1}, {-1, -1}},
        {"no rows", Mat(0, 40, KX_8U), Mat(), 0, 0, {-1, -1}, {-1, -1}},
        {"no rows, but a mask", Mat(0, 40, KX_8U), mask, 0, 0, {-1, -1}, {-1, -1}},
        {"infinity after the largest numbers", limits, Mat(), -INFINITY, INFINITY, {2998, 0}, {2999, 0}},
        {"view", view, Mat(), 4, 5, {0, 0}, {33, 3}},
        {"zero of either sign", zeros, Mat(), 0, 0, {0, 0}, {0, 0}},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.name);
        double low, high;
        Point lowAt, highAt;
        minMaxLoc(c.src, &low, &high, &lowAt, &highAt, c.mask);
        EXPECT_EQ(low, c.low);
        EXPECT_EQ(high, c.high);
        EXPECT_EQ(lowAt, c.lowAt);
        EXPECT_EQ(highAt, c.highAt);
    }
    double low;
    minMaxLoc(zeros, &low);
    // EXPECT_EQ takes -0 and 0 for equal, so the sign of the first zero is checked by itself.
    EXPECT_TRUE(std::signbit(low));
}

TEST(Stat, CountsAndFindsWhatIsNotZero) {
    for (int type : {KX_8U, KX_8S, KX_16U, KX_16S, KX_32S, KX_32F, KX_64F}) {
        SCOPED_TRACE(type);
        const Mat mask = noiseMask({9, 2100});
        Mat whole(9, 2100, type, Scalar(0));
        whole.setTo(Scalar(type == KX_8U || type == KX_16U ? 255 : -1), mask);
        // A NaN counts as not zero and -0 as zero. Position (1, 1) of whole is (0, 0) of the view.
        if (type == KX_32F) {
            whole.at<float>(1, 1) = NAN;
            whole.at<float>(1, 2) = -0.0f;
        }
        const Mat src = inner(whole);
        std::vector<Point> expected, found;
        for (int y = 0; y < src.rows; y++)
            for (int x = 0; x < src.cols; x++) {
                const bool nan = type == KX_32F && y == 0 && x == 0, zero = type == KX_32F && y == 0 && x == 1;
                if (nan || (!zero && mask.at<uchar>(y + 1, x + 1))) expected.emplace_back(x, y);
            }
        EXPECT_EQ(countNonZero(src), int(expected.size()));
        findNonZero(src, found);
        EXPECT_EQ(found, expected);
    }
    // A column of a wider matrix has gaps between its elements, and the result has to be
    // continuous, so column gets memory of its own.
    Mat places(4, 4, KX_32SC2), column = places.col(1);
    findNonZero(Mat(4, 1, KX_8U, Scalar(1)), column);
    EXPECT_TRUE(column.isContinuous());
    findNonZero(Mat(4, 4, KX_8U, Scalar(0)), places);
    EXPECT_TRUE(places.empty());
    std::vector<Point> points = {{5, 5}, {0, 5}, {0, 0}};  // their places take the memory of their coordinates
    // The coordinates form a matrix of 3 x 2: its row {5, 5} gives (0, 0) and (1, 0), and {0, 5}
    // gives (1, 1).
    findNonZero(Mat(points).reshape(1), points);
    EXPECT_EQ(points, (std::vector<Point>{{0, 0}, {1, 0}, {1, 1}}));
}

TEST(Stat, AMaskWithoutElementsIsNone) {
    const Mat image = Mat_<uchar>{{1, 2, 3, 6}};
    Mat mask(1, 4, KX_8U, Scalar(0)), dst;
    // The zeros left in memory would select nothing, but a mask without rows must act like no
    // mask, so all four values count and the mean is 12 / 4 = 3.
    mask.resize(0);  // keeps its memory
    double highest;
    minMaxLoc(image, nullptr, &highest, nullptr, nullptr, mask);
    EXPECT_EQ(highest, 6);
    EXPECT_EQ(mean(image, mask), Scalar(3));
    meanStdDev(image, dst, noArray(), mask);
    EXPECT_EQ(dst.at<double>(0), 3);
    EXPECT_EQ(norm(image, NORM_L1, mask), 12);
    EXPECT_EQ(norm(image, image * 2, NORM_L1, mask), 12);
    image.copyTo(dst, mask);
    EXPECT_TRUE(same(dst, image));
    // All four elements gain 0.5, which turns the sum 12 into 14.
    add(image, 0.5, dst, mask, KX_32F);
    EXPECT_EQ(sum(dst)[0], 14);
}

TEST(Stat, EmptyArraysAndErrors) {
    const Mat none, gray(4, 4, KX_8U, Scalar(1)), color(4, 4, KX_8UC3, Scalar(1)), half(4, 4, KX_16F),
        five(4, 4, KX_8UC(5)), cube({2, 2, 2}, KX_8U), small(3, 3, KX_8U, Scalar(1)), words(4, 4, KX_16U, Scalar(1));
    double v;
    int idx[2];
    Mat out;
    EXPECT_EQ(sum(none), Scalar());
    EXPECT_EQ(mean(none, gray), Scalar());
    EXPECT_EQ(countNonZero(none), 0);
    Point place(7, 7);
    minMaxLoc(std::vector<uchar>(), &v, nullptr, &place);  // has no shape to find a place in
    EXPECT_EQ(place, Point(7, 7));

    for (const Mat& m : {five, half}) {
        EXPECT_ERROR(-215, "cn <= 4 && func != 0", sum(m));
        EXPECT_ERROR(-215, "cn <= 4 && func != 0", mean(m));
    }
    EXPECT_ERROR(-215, "mask.empty() || mask.type() == KX_8U", mean(gray, words));
    EXPECT_ERROR(-215, "A.size == arrays[i0]->size", mean(gray, small));
    EXPECT_ERROR(-215, "!_src.empty()", meanStdDev(none, out, out));
    EXPECT_ERROR(-215, "_mask.empty() || _mask.type() == KX_8UC1", meanStdDev(gray, out, out, words));
    EXPECT_ERROR(-215, "func != 0", meanStdDev(half, out, out));
    const char* const rule =
        "(cn == 1 && (_mask.empty() || _mask.type() == KX_8U)) || (cn > 1 && _mask.empty() && !minIdx && !maxIdx)";
    // Several channels are allowed only when neither places nor a mask are asked for.
    EXPECT_ERROR(-215, rule, minMaxIdx(color, &v, nullptr, idx));
    EXPECT_ERROR(-215, rule, minMaxIdx(color, &v, nullptr, nullptr, nullptr, gray));
    EXPECT_ERROR(-215, "func != 0", minMaxIdx(half, &v));
    EXPECT_ERROR(-215, "_img.dims() <= 2", minMaxLoc(cube, &v));
    EXPECT_ERROR(-215, "cn == 1", countNonZero(color));
    EXPECT_ERROR(-215, "func != 0", countNonZero(half));
    EXPECT_ERROR(-215, "func != 0", findNonZero(half, out));
    // Each array breaks the condition in its own way: no two dimensions, three channels, three
    // dimensions.
    for (const Mat& m : {none, color, cube})
        EXPECT_ERROR(-215, "src.channels() == 1 && src.dims == 2", findNonZero(m, out));
}
