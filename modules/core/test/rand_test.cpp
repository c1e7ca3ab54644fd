/*
 * Checks the random generators against models that draw the same numbers one by one. Most tests
 * start two generators from one seed, let the library fill a matrix with the first, compute the
 * expected elements with the second, and compare both elements and final states. Equal states show
 * that the same number of draws was used, so results that follow in a program stay reproducible.
 * The order of draws is therefore part of what is tested, and a model must draw exactly where the
 * library does.
 */
#include <cmath>
#include <numeric>

#include "test.hpp"

namespace {

using namespace kx;

// Whole numbers for one gap-free run of elements, drawn one by one: from low to high - 1 in each channel.
std::vector<int> wholeNumbers(RNG& rng, int elements, int cn, const Scalar& low, const Scalar& high) {
    bool bytes = true;  // four values share a draw if every channel has 1, 2, 4 ... or 256 numbers
    for (int c = 0; c < cn; c++) {
        // In 64 bits, since the full range of an int has 2^32 numbers.
        const auto count = static_cast<uint64>(high[c] - low[c]);
        bytes = bytes && count <= 256 && (count & (count - 1)) == 0;
    }
    std::vector<int> values;
    // The smallest multiple of the channel count from 1024 up, so that no element is split: 1024
    // values for one channel, 1026 for three.
    const int block = (1023 + cn) / cn * cn;  // the sharing starts again here
    for (int begin = 0; begin < elements * cn; begin += block) {
        // Up to three values left over at the end of a block get a draw each: a row of 97 elements
        // with three channels has 291 values, of which 288 share.
        const int n = std::min(block, elements * cn - begin), shared = bytes ? n / 4 * 4 : 0;
        unsigned draw = 0;
        for (int i = 0; i < n; i++) {
            const int c = i % cn;
            // Every fourth value takes a new draw and the next three move on by a byte. The
            // remainder by a power of two up to 256 depends on the lowest byte alone.
            draw = i < shared && i % 4 ? draw >> 8 : rng.next();
            values.push_back(static_cast<int>(low[c] + draw % static_cast<uint64>(high[c] - low[c])));
        }
    }
    return values;
}

TEST(Rand, WholeNumbers) {
    const Scalar zero;
    // Byte ranges that can share draws stand beside ones that cannot: 255 numbers are no power of
    // two, and 4096 are too many. In the cases with several channels, one unsuitable channel is
    // enough to stop the sharing.
    const struct {
        int type;
        Scalar low, high;
    } cases[] = {
        {KX_8UC1, zero, Scalar(256)},
        {KX_8SC1, Scalar(-10), Scalar(118)},
        {KX_8UC1, zero, Scalar(255)},
        {KX_8UC1, Scalar(-10), Scalar(300)},  // saturates
        {KX_8UC1, Scalar(-64), Scalar(192)},
        {KX_8UC3, zero, Scalar(256, 16, 1)},
        {KX_8UC3, Scalar(1, 2, 3), Scalar(256, 100, 1000)},
        {KX_8UC3, zero, Scalar(255, 7, 256)},
        {KX_8SC3, Scalar(-200, 0, 100), Scalar(56, 64, 132)},
        {KX_16UC2, zero, Scalar(65536, 4096)},
        {KX_16SC4, Scalar::all(-1000), Scalar::all(1001)},
        {KX_32SC1, Scalar(-7), Scalar(249)},
        {KX_32SC1, Scalar(INT_MIN), Scalar(INT_MAX)},
        {KX_32SC1, Scalar(-2000000000), Scalar(-1900000000)},
        {KX_32SC2, Scalar(INT_MIN, 5), Scalar(INT_MAX + 1., 12)},  // all there are, beside seven
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(testing::Message() << "case " << &c - cases);
        const int cn = KX_MAT_CN(c.type);
        const Mat whole(61, 211, c.type);
        // The view has gaps between its rows, so there each row is a run of its own and the
        // sharing starts afresh.
        for (const Mat& m : {whole, whole(Rect(3, 5, 97, 50))}) {
            RNG rng(17), drawn(17);
            rng.fill(Mat(m), RNG::UNIFORM, c.low, c.high);
            const int runs = m.isContinuous() ? 1 : m.rows, elements = static_cast<int>(m.total()) / runs;
            for (int y = 0; y < runs; y++) {
                const std::vector<int> expected = wholeNumbers(drawn, elements, cn, c.low, c.high);
                Mat saturated;
                // The model's numbers are ints; converting them saturates as the filling must, so
                // 299 becomes 255 in a byte.
                Mat(1, elements, KX_32SC(cn), const_cast<int*>(expected.data())).convertTo(saturated, c.type);
                ASSERT_EQ(0, std::memcmp(saturated.data, m.ptr(y), elements * m.elemSize())) << "row " << y;
            }
            EXPECT_EQ(rng.state, drawn.state);
        }
    }
}

TEST(Rand, WholeBounds) {
    // Bounds in the wrong order are swapped, and fractions are rounded inwards: 0.5 and 7.5 give 1
    // to 7, of which 7 is excluded. Numbers beyond the type saturate, and equal bounds give that
    // one number.
    const struct {
        int type;
        double low, high;
        bool clampRange;
        double smallest, largest;
    } cases[] = {
        {KX_8UC1, 10, 0, false, 0, 9},
        {KX_8UC1, 5, 5, false, 5, 5},
        {KX_16SC1, 0.5, 7.5, false, 1, 6},
        {KX_8UC1, -1000, 1000, false, 0, 255},
        {KX_8UC1, 250, 1000, true, 250, 255},
        {KX_8UC1, 250, 1000, false, 250, 255},
        {KX_32SC1, 3e9, 1e30, false, INT_MAX, INT_MAX},
        {KX_32SC1, NAN, 3, false, 0, 0},
    };
    for (const auto& c : cases) {
        // Ten thousand elements from a fixed seed, enough for both ends of these ranges to turn
        // up.
        Mat m(100, 100, c.type), d;
        RNG().fill(m, RNG::UNIFORM, c.low, c.high, c.clampRange);
        m.convertTo(d, KX_64F);
        const auto [smallest, largest] = std::minmax_element(d.begin<double>(), d.end<double>());
        EXPECT_EQ(*smallest, c.smallest) << "case " << &c - cases;
        EXPECT_EQ(*largest, c.largest) << "case " << &c - cases;
    }
}

TEST(Rand, RealNumbers) {
    // A row per channel: one in order, one reversed, and one without extent, which must give 0.25
    // throughout.
    const Mat_<double> bounds{{-1, 3}, {5, -5}, {0.25, 0.25}};
    const Mat low = bounds.col(0), high = bounds.col(1);
    for (const int depth : {KX_32F, KX_64F, KX_16F}) {
        Mat m(50, 41, KX_MAKETYPE(depth, 3)), d;
        RNG rng(99), drawn(99);
        rng.fill(m, RNG::UNIFORM, low, high);
        m.convertTo(d, KX_64F);
        for (int i = 0; i < 50 * 41 * 3; i++) {
            const double a = bounds(i % 3, 0), b = bounds(i % 3, 1), range = b - a, middle = (a + b) / 2;
            // Taken as signed, a draw times 2^-32 lies from -0.5 to below 0.5, hence the middle of
            // the range as the offset.
            const auto draw = static_cast<int>(drawn.next());
            // A double uses all 64 bits of the state after a single draw, with the low half on
            // top.
            const auto both = static_cast<int64>(drawn.state << 32 | drawn.state >> 32);
            // The factor is computed in double and rounded to float before it is used; another
            // order could change the last bit.
            const float single =
                static_cast<float>(range * 0x1p-32) * static_cast<float>(draw) + static_cast<float>(middle);
            // Half precision rounds the float result once more.
            const double expected = depth == KX_64F   ? range * 0x1p-64 * static_cast<double>(both) + middle
                                    : depth == KX_32F ? single
                                                      : float(float16_t(single));
            ASSERT_EQ(d.ptr<double>()[i], expected) << "depth " << depth << ", value " << i;
        }
        EXPECT_EQ(rng.state, drawn.state);
    }
}

TEST(Rand, NormalNumbers) {
    // The state after so many numbers shows every one of them accepted or refused as it should be.
    constexpr int n = 300000;
    std::vector<float> z(n);
    RNG rng(12345), single(12345);
    rng.fill(z, RNG::NORMAL, 0, 1);
    EXPECT_EQ(rng.state, 0x898222280C028425);
    // Filling a vector must give the same sequence as asking for one number at a time.
    for (int i = 0; i < 3000; i++) ASSERT_EQ(z[i], single.gaussian(1));
    const double mean = std::accumulate(z.begin(), z.end(), 0.) / n;
    const double variance = std::inner_product(z.begin(), z.end(), z.begin(), 0.) / n;
    EXPECT_NEAR(mean, 0, 0.01);
    EXPECT_NEAR(variance, 1, 0.01);
    EXPECT_GT(*std::max_element(z.begin(), z.end()), 3.6);  // out of the tail

    // A full matrix in place of deviations: each channel mixes the three normal numbers of its
    // element.
    const Matx33d mix(1, 0.5, 0, 0, 20, 1, 3, 0, 7);
    const Scalar center(100, -3, 0.5), deviation(30, 7, 0.125);
    for (const int depth : {KX_8U, KX_8S, KX_16U, KX_16S, KX_32S, KX_32F, KX_64F}) {
        // Builds the expected matrix in double, lets convertTo() round and saturate it, and
        // compares bytes, so no tolerance is allowed.
        const auto expect = [&](const Mat& m, auto value) {
            Mat expected(m.size(), KX_64FC(m.channels())), converted;
            for (int i = 0; i < static_cast<int>(m.total()) * m.channels(); i++) expected.ptr<double>()[i] = value(i);
            expected.convertTo(converted, m.depth());
            EXPECT_EQ(0, std::memcmp(converted.data, m.data, m.total() * m.elemSize())) << "depth " << depth;
        };
        Mat m(20, 50, KX_MAKETYPE(depth, 3)), one(20, 50, depth);
        // All depths except double are computed in single precision, even the integers.
        const auto fma = [&](double a, double b, double c) {
            return depth == KX_64F ? std::fma(a, b, c) : std::fma(float(a), float(b), float(c));
        };
        // Every filling restarts from the seed of z, and 20 * 50 * 3 values use exactly the 3000
        // numbers checked above.
        RNG(12345).fill(m, RNG::NORMAL, center, deviation);
        expect(m, [&](int i) { return fma(z[i], deviation[i % 3], center[i % 3]); });
        RNG(12345).fill(m, RNG::NORMAL, center, mix);
        expect(m, [&](int i) {
            double sum = center[i % 3];
            // Starts from the center and adds the columns in order. Value 4 is channel 1 of the
            // second element: -3 + 0 * z[3] + 20 * z[4] + 1 * z[5].
            for (int k = 0; k < 3; k++) sum = fma(z[i - i % 3 + k], mix(i % 3, k), sum);
            return sum;
        });
        RNG(12345).fill(one, RNG::NORMAL, 10, 4);
        expect(one, [&](int i) { return fma(z[i], 4, 10); });
    }
}

TEST(Rand, OfTheThreadsOwnGenerator) {
    RNG rng(5);
    // Seeded once, before the loop: the normal numbers must carry on from the state the uniform
    // ones left.
    setRNGSeed(5);
    for (const int distribution : {RNG::UNIFORM, RNG::NORMAL}) {
        Mat m(9, 7, KX_32FC2), expected = m.clone();
        rng.fill(expected, distribution, 10, 30);
        (distribution == RNG::NORMAL ? randn : randu)(m, 10, 30);
        EXPECT_EQ(0, norm(m, expected, NORM_INF));
    }
}

TEST(Rand, TakesNumbersAndScalarsInAnyOrder) {
    for (int distribution : {RNG::NORMAL, RNG::UNIFORM})
        for (int type : {KX_8UC1, KX_8UC3, KX_32FC2, KX_64FC4}) {
            Mat expected(9, 7, type), m(9, 7, type);
            RNG().fill(expected, distribution, Scalar::all(128), Scalar::all(25));
            // A plain number stands for all channels, on either side and beside a Scalar.
            RNG().fill(m, distribution, 128, Scalar::all(25));
            EXPECT_EQ(0, norm(m, expected, NORM_INF));
            RNG().fill(m, distribution, Scalar::all(128), 25);
            EXPECT_EQ(0, norm(m, expected, NORM_INF));
        }
}

TEST(Rand, FillChecksItsArguments) {
    Mat m(3, 3, KX_8UC3), empty, half(3, 3, KX_16F);
    RNG rng;
    const auto fill = [&](InputOutputArray mat, int distribution, InputArray a, InputArray b) {
        rng.fill(mat, distribution, a, b);
    };
    const std::vector<double> two{1, 2}, five{10, 20, 30, 40, 50};
    const std::string first =
        "_param1.channels() == 1 && (_param1.rows == 1 || _param1.cols == 1) && (_param1.rows + _param1.cols - 1 == cn "
        "|| _param1.rows + _param1.cols - 1 == 1 || (_param1.size() == Size(1, 4) && _param1.type() == KX_64F && cn <= "
        "4))";
    const std::string second =
        "_param2.channels() == 1 && (((_param2.rows == 1 || _param2.cols == 1) && (_param2.rows + _param2.cols - 1 == "
        "cn || _param2.rows + _param2.cols - 1 == 1 || (_param1.size() == Size(1, 4) && _param1.type() == KX_64F && cn "
        "<= 4))) || (_param2.rows == cn && _param2.cols == cn && disttype == NORMAL))";
    EXPECT_ERROR(-215, "!_mat.empty()", fill(empty, RNG::UNIFORM, 0, 1));
    // Two numbers fit neither one channel nor three.
    EXPECT_ERROR(-215, first, fill(m, RNG::UNIFORM, two, 1));
    EXPECT_ERROR(-215, second, fill(m, RNG::UNIFORM, 1, two));
    EXPECT_ERROR(-215, second, fill(m, RNG::UNIFORM, Scalar(), Mat(0, 1, KX_64F)));
    // A square matrix is accepted for the normal distribution alone.
    EXPECT_ERROR(-215, second, fill(m, RNG::UNIFORM, 0, Mat(3, 3, KX_64F, Scalar(1))));
    EXPECT_ERROR(-5, "Unknown distribution type", fill(m, 2, 0, 1));
    EXPECT_ERROR(-215, "scaleFunc != 0", fill(half, RNG::NORMAL, 0, 1));
    // Refused calls must not use up any draws.
    EXPECT_EQ(rng.state, RNG().state);

    rng.fill(m, RNG::UNIFORM, Scalar(), five);  // beside a Scalar any vector will do
    // The first channel runs from 0 to 10, so its first value equals the first one drawn singly.
    EXPECT_EQ(RNG().uniform(0, 10), m.at<Vec3b>(0, 0)[0]);
}

TEST(Rand, MersenneTwister) {
    RNG_MT19937 rng;
    EXPECT_EQ(rng.next(), 3499211612);
    EXPECT_EQ(rng.next(), 581869302);
    EXPECT_EQ(rng.next(), 3890346734);
    // Three numbers are out already; these 9996 bring the count to 9999.
    for (int i = 3; i < 9999; i++) rng.next();
    EXPECT_EQ(rng.next(), 4123659995);  // the 10000th
    // Starts the sequence of a default generator again.
    rng.seed(5489);
    EXPECT_DOUBLE_EQ(double(rng), 0.8147236863931789);
    // The first draw, 3499211612, leaves 2 when divided by 10.
    EXPECT_EQ(RNG_MT19937().uniform(0, 10), 2);
    // An empty range gives its bound.
    EXPECT_EQ(rng.uniform(4, 4), 4);
    EXPECT_EQ(rng(0), 0u);
}

TEST(RandShuffle, SwapsEveryElementWithAnyOther) {
    // Element sizes and shapes; in a view only the elements in it take part.
    const struct {
        int type, rows, cols;
    } cases[] = {{KX_8UC1, 1, 1},   {KX_8UC1, 1, 3},    {KX_8UC2, 9, 31}, {KX_8UC3, 30, 30},
                 {KX_16UC3, 5, 7},  {KX_32FC1, 40, 50}, {KX_32FC2, 7, 7}, {KX_32FC3, 7, 7},
                 {KX_64FC2, 3, 17}, {KX_64FC3, 17, 3},  {KX_64FC4, 6, 6}};
    for (const auto& c : cases) {
        // A border of one element surrounds the part that is shuffled, so a view has gaps between
        // its rows while the clone has none.
        Mat whole(c.rows + 2, c.cols + 2, c.type);
        randu(whole, 0, 200);
        for (const bool view : {false, true}) {
            const Mat m = view ? whole(Rect(1, 1, c.cols, c.rows)) : whole(Rect(1, 1, c.cols, c.rows)).clone();
            const size_t size = m.elemSize();
            std::vector<std::vector<uchar>> expected;
            for (int i = 0; i < c.rows * c.cols; i++) {
                const uchar* p = m.ptr(i / c.cols, i % c.cols);
                expected.emplace_back(p, p + size);
            }
            RNG rng(5), drawn(5);
            // One pass in row order: each element is swapped with one drawn from all of them,
            // itself included.
            for (auto& element : expected) std::swap(element, expected[drawn.next() % expected.size()]);
            // The equal states afterwards show one draw per element, so the factor of 100 does not
            // add passes.
            randShuffle(Mat(m), 100, &rng);
            EXPECT_EQ(rng.state, drawn.state);
            for (int i = 0; i < c.rows * c.cols; i++)
                ASSERT_EQ(0, std::memcmp(expected[i].data(), m.ptr(i / c.cols, i % c.cols), size))
                    << "case " << &c - cases;
        }
    }

    const int sizes[] = {3, 4, 5};
    // Cut in all three dimensions, the array cannot pass for a flat one.
    const Range part[] = {Range(0, 2), Range(1, 3), Range(1, 4)};
    EXPECT_ERROR(-215, "_arr.dims <= 2", randShuffle(Mat(3, sizes, KX_8U)(part)));
    EXPECT_ERROR(-215, "func != 0", randShuffle(Mat(3, 3, KX_8UC(5))));
    EXPECT_ERROR(-215, "func != 0", randShuffle(Mat()));
    // Five doubles take 40 bytes, over the limit of 32.
    EXPECT_ERROR(-215, "dst.elemSize() <= 32", randShuffle(Mat(3, 3, KX_64FC(5))));
}

}  // namespace
