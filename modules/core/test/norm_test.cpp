/*
 * Checks norm, PSNR and the raw functions in hal against results computed in a plain way. The
 * helper expected redoes a norm value by value, and check compares it bit for bit with norm, with
 * and without a second array. Since rounding depends on the order of additions, expected also
 * fixes how sums are grouped, and a change to that order in either place breaks the tests. Later
 * tests use numbers worked out by hand for overflow, bit counts, relative norms, empty arrays and
 * errors.
 */
#include "kestrix2/core/norm.hpp"

#include <sys/mman.h>
#include <unistd.h>

#include <bit>

#include "test.hpp"

using namespace kx;
using namespace kx::test;

namespace {

// The norm of a - b, or of a if b is empty, as it is defined: one value after the other, in the promised order.
double expected(const Mat& a, const Mat& b, const Mat& mask, int kind) {
    const bool gapless = a.isContinuous() && (b.empty() || b.isContinuous()) && (mask.empty() || mask.isContinuous());
    // A run is what gets summed without a break: the whole array if nothing has gaps, else one
    // row. Half floats are cut further, into parts of 1024 elements.
    const size_t run = gapless ? a.total() : a.size[a.dims - 1], part = a.depth() == KX_16F ? 1024 : run;
    const int cn = a.channels();
    // Zeros stand in for an empty b, so a - b is a itself and one formula serves both cases.
    Mat wideA, wideB(a.dims, a.size.p, KX_64FC(cn), Scalar(0));
    a.convertTo(wideA, KX_64F);
    if (!b.empty()) b.convertTo(wideB, KX_64F);

    double total = 0;
    for (size_t start = 0, end; start < a.total(); start = end) {
        // A part never crosses the end of a run. Half floats in rows of 2100 end their parts at
        // 1024, 2048 and 2100, and the next row's first part ends at 3124.
        end = std::min(start + part, start / run * run + run);
        std::vector<double> terms;
        for (size_t i = start * cn; i < end * cn; i++) {
            // The mask has one value per element, not per channel, hence the division by cn.
            if (!mask.empty() && !*element(mask, i / cn)) continue;
            const double x = wideA.ptr<double>()[i], y = wideB.ptr<double>()[i];
            // Differences of floats are rounded to float before they are squared as doubles; other
            // types subtract in double, which is exact for integers of 32 bits.
            const double d = a.depth() == KX_32F || a.depth() == KX_16F ? float(x) - float(y) : x - y;
            terms.push_back(kind == NORM_L2 || kind == NORM_L2SQR ? d * d : std::abs(d));
        }
        double sum = 0;
        size_t i = 0;
        const double* const t = terms.data();
        // A NaN compares false and is passed over. The loop uses up all terms, so the sums below
        // add nothing.
        if (kind == NORM_INF)
            for (; i < terms.size(); i++) total = t[i] > total ? t[i] : total;
        // Without a mask, four terms are added together before they join the sum of this part; up
        // to three left over follow singly. With a mask, each term goes straight to the total, so
        // parts make no difference there.
        if (mask.empty())
            for (; i + 4 <= terms.size(); i += 4) sum += ((t[i] + t[i + 1]) + t[i + 2]) + t[i + 3];
        for (; i < terms.size(); i++) (mask.empty() ? sum : total) += t[i];
        total += sum;
    }
    return kind == NORM_L2 ? std::sqrt(total) : total;
}

void check(const Mat& a, const Mat& b, const Mat& mask) {
    for (int kind : {NORM_INF, NORM_L1, NORM_L2, NORM_L2SQR}) {
        SCOPED_TRACE(testing::Message() << "type " << a.type() << ", kind " << kind
                                        << (mask.empty() ? "" : ", masked"));
        const double one = norm(a, kind, mask), two = norm(a, b, kind, mask);
        // Comparing bits is stricter than comparing doubles: it tells 0.0 from -0.0 and shows a
        // difference in the last digit.
        EXPECT_EQ(std::bit_cast<int64>(one), std::bit_cast<int64>(expected(a, Mat(), mask, kind))) << one;
        EXPECT_EQ(std::bit_cast<int64>(two), std::bit_cast<int64>(expected(a, b, mask, kind))) << two;
    }
}

// Random values of the whole range of an integer type; others of up to 2 with all their digits.
Mat values(const std::vector<int>& sizes, int type, unsigned seed) {
    if (KX_MAT_DEPTH(type) <= KX_32S) return noise(sizes, type, seed);
    Mat m;
    // Integers of up to 2^31 in size become values of up to about 2.15.
    noise(sizes, KX_32SC(KX_MAT_CN(type)), seed).convertTo(m, type, 1e-9);
    return m;
}

// Multiples of 3 become 0, which hides about a third of the elements. The others keep values such
// as 1, 128 or 254, so any nonzero value has to count as set.
Mat noiseMask(const std::vector<int>& sizes) {
    Mat m = noise(sizes, KX_8U, 5);
    for (size_t i = 0; i < m.total(); i++) m.data[i] = m.data[i] % 3 ? m.data[i] : 0;
    return m;
}

}  // namespace

TEST(Norm, OfArraysAndDifferences) {
    for (int type : {KX_8UC1, KX_8UC3, KX_8SC1, KX_16UC3, KX_16SC1, KX_32SC1, KX_32FC1, KX_32FC3, KX_64FC1, KX_16FC1,
                     KX_16FC3, KX_8UC(7), KX_32FC(9)})
        for (const std::vector<int>& sizes : {std::vector{3, 7}, {700, 3}, {400, 8}, {5, 2100}, {4, 5, 41}}) {
            // Without gaps, the size 5 x 2100 is one run of 10500 elements, which half floats
            // split into ten parts of 1024 and a rest of 260.
            const Mat a = values(sizes, type, 1), b = values(sizes, type, 2), mask = noiseMask(sizes);
            check(a, b, Mat());
            check(a, b, mask);
            check(inner(a), inner(b), Mat());
            check(inner(a), inner(b), inner(mask));
        }
}

// Numbers that single out every way in which a sum of floats may be done.
TEST(Norm, SumsOfFloatsKeepTheirOrder) {
    const int n = 20000;
    Mat a(1, n, KX_32F), b(1, n, KX_32F, Scalar(0)), all(1, n, KX_8U, Scalar(1));
    // In "halfway", once a sum passes 2^13 the last bit of a double is worth 2^-39, so adding
    // 2^-40 is a tie in rounding. In "huge", the largest value is 2^32 * 7e28, about 3.0e38, which
    // a float still holds, but not twice that.
    const struct {
        const char* name;
        float (*value)(int i, unsigned random);
    } patterns[] = {
        {"same", [](int, unsigned) { return 0.1f; }},
        {"halfway", [](int i, unsigned r) { return i % 5 ? -1.f : std::ldexp(r % 2 + 1.f, -int(r / 2 % 50)); }},
        {"every size",
         [](int, unsigned r) { return std::ldexp(1.f + r % 65536 / 65536.f, int(r / 65536 % 200) - 100); }},
        {"tiny", [](int, unsigned r) { return r * 1e-30f; }},
        {"zeros and subnormals", [](int i, unsigned r) { return i % 3 ? 0.f : std::bit_cast<float>(r % 0x800000); }},
        {"huge", [](int i, unsigned r) { return i < 3000 ? 1.f : r * 7e28f; }},
        {"one jump", [](int i, unsigned) { return i == 9999 ? 3e38f : 1.f; }},
        {"infinity", [](int i, unsigned) { return i == 9999 ? INFINITY : 1.5f; }},
    };
    for (const auto& p : patterns) {
        SCOPED_TRACE(p.name);
        std::mt19937 random(1);
        for (int i = 0; i < n; i++) a.at<float>(i) = p.value(i, static_cast<unsigned>(random()));
        check(a, b, Mat());
        // A mask of ones selects the same values but takes the masked order of additions.
        check(a, b, all);
    }
    // The array still holds the last pattern with infinity at 9999. NORM_INF must skip the NaN and
    // find it, while in the sums the NaN wins.
    a.at<float>(7777) = NAN;
    EXPECT_EQ(norm(a, NORM_INF), INFINITY);
    for (int kind : {NORM_L1, NORM_L2, NORM_L2SQR}) EXPECT_TRUE(std::isnan(norm(a, kind)));
}

// More bits than an int counts, in a megabyte that is seen again and again.
TEST(Norm, IntegersNeverOverflow) {
    // 257 parts of 2^20 bytes hold 2,155,872,256 bits, more than the 2,147,483,647 an int can
    // reach.
    const int part = 1 << 20, parts = 257;
    const int file = memfd_create("ones", 0);
    const std::vector<uchar> ones(part, 255);
    // The file must be filled completely, since reading a mapping beyond the end of its file
    // raises a signal.
    ASSERT_EQ(write(file, ones.data(), part), part);
    // This reserves one unbroken range of addresses. MAP_FIXED then replaces it piece by piece
    // with the same megabyte, so nothing else in the process is overwritten.
    void* const memory = mmap(nullptr, size_t(part) * parts, PROT_NONE, MAP_PRIVATE | MAP_ANONYMOUS, -1, 0);
    for (int i = 0; i < parts; i++)
        ASSERT_NE(
            mmap(static_cast<uchar*>(memory) + size_t(part) * i, part, PROT_READ, MAP_SHARED | MAP_FIXED, file, 0),
            MAP_FAILED);
    // The Mat only borrows the memory, so it must not be read after munmap.
    const Mat big(parts, part, KX_8U, memory);
    const double bytes = double(part) * parts;
    EXPECT_EQ(norm(big, NORM_HAMMING), 8 * bytes);
    EXPECT_EQ(norm(big, big, NORM_HAMMING2), 0);
    EXPECT_EQ(norm(big, NORM_L1), 255 * bytes);
    EXPECT_EQ(norm(big, NORM_L2SQR), 65025 * bytes);
    munmap(memory, size_t(part) * parts);
    close(file);

    // The size of INT_MIN, 2^31, does not fit an int, and INT_MIN - INT_MAX is -(2^32 - 1).
    const Mat low(1, 3, KX_32S, Scalar(INT_MIN)), high(1, 3, KX_32S, Scalar(INT_MAX));
    EXPECT_EQ(norm(low, NORM_INF), 2147483648.0);
    EXPECT_EQ(norm(low, NORM_L1), 3 * 2147483648.0);
    EXPECT_EQ(norm(low, high, NORM_INF), 4294967295.0);
}

TEST(Norm, CountsBits) {
    const int sizes[] = {0, 1, 7, 31, 32, 33, 100};
    const Mat a = noise({1, 100}, KX_8U, 1), b = noise({1, 100}, KX_8U, 2);
    for (int cell : {1, 2, 4})
        for (int n : sizes) {
            int one = 0, two = 0;
            for (int bit = 0; bit < 8 * n; bit += cell) {
                // Cells of 1, 2 or 4 bits never straddle two bytes. With cell = 2 and bit = 10 the
                // mask is 3 << 2 = 12 in byte 1. A cell counts once if any of its bits is set.
                const int mask = ((1 << cell) - 1) << bit % 8, i = bit / 8;
                one += (a.data[i] & mask) != 0;
                two += ((a.data[i] ^ b.data[i]) & mask) != 0;
            }
            EXPECT_EQ(hal::normHamming(a.data, n, cell), one);
            EXPECT_EQ(hal::normHamming(a.data, b.data, n, cell), two);
        }
    EXPECT_EQ(hal::normHamming(a.data, 100, 3), -1);
    EXPECT_EQ(hal::normHamming(a.data, b.data, 100, 8), -1);

    // For bit counts the mask is not a switch but is combined with the bits: x ^ y is 0xFF, and of
    // that the mask 3 leaves two bits, or one pair, per element.
    const Mat x(2, 2, KX_8U, Scalar(0x0F)), y(2, 2, KX_8U, Scalar(0xF0)), mask(2, 2, KX_8U, Scalar(3));
    EXPECT_EQ(norm(x, y, NORM_HAMMING), 4 * 8);
    EXPECT_EQ(norm(x, y, NORM_HAMMING2), 4 * 4);
    EXPECT_EQ(norm(x, y, NORM_HAMMING, mask), 4 * 2);
    EXPECT_EQ(norm(x, NORM_HAMMING2, mask), 4 * 1);
}

TEST(Norm, RelativeAndSignalToNoise) {
    const Mat three(1, 1, KX_32F, Scalar(3)), four(1, 1, KX_32F, Scalar(4)), zero(1, 1, KX_32F, Scalar(0));
    // The difference is divided by the norm of the second array plus DBL_EPSILON, which keeps a
    // zero array from dividing by 0. With a single array the flag changes nothing.
    EXPECT_EQ(norm(three, four, NORM_L1 | NORM_REL_FLAG), 1 / (4 + DBL_EPSILON));
    EXPECT_EQ(norm(three, zero, NORM_L2 | NORM_REL_FLAG), 3 / DBL_EPSILON);
    EXPECT_EQ(norm(three, NORM_L2 | NORM_REL_FLAG), 3);

    const Mat gray(5, 5, KX_8UC3, Scalar::all(7)), next(5, 5, KX_8UC3, Scalar::all(8)), none(0, 5, KX_8UC3);
    EXPECT_DOUBLE_EQ(PSNR(gray, gray), 20 * std::log10(255 / DBL_EPSILON));
    EXPECT_DOUBLE_EQ(PSNR(gray, next), 20 * std::log10(255.0));
    // Without elements there is no mean error, so the result is NaN and not the high value of
    // equal images.
    EXPECT_TRUE(std::isnan(PSNR(none, none)));
}

TEST(Norm, RawDistances) {
    // Sums of floats show their order: 2^24 swallows a 1, but not a 2.
    const float big = 1 << 24, a[] = {big, 1, 1, 1, 0, 1, 1, 1}, b[] = {1 << 12, 1, 1, 1, 1, 1, 1, 1}, zeros[8] = {};
    // Values four apart are added first: big + 0 and three times 1 + 1 give big + 6. With three
    // values they are added singly, and big swallows each 1.
    EXPECT_EQ(hal::normL1_(a, zeros, 8), big + 6);
    EXPECT_EQ(hal::normL1_(a, zeros, 3), big);
    // Here each four neighbors are added first: the first four stay at big and the last four bring
    // 4. With seven values the last three come singly and are lost.
    EXPECT_EQ(hal::normL2Sqr_(b, zeros, 8), big + 4);
    EXPECT_EQ(hal::normL2Sqr_(b, zeros, 7), big);
    const uchar x[] = {0, 255, 7}, y[] = {255, 0, 9};
    // The sum is 255 + 255 + 2, so neither the differences nor the total may wrap around in a
    // uchar.
    EXPECT_EQ(hal::normL1_(x, y, 3), 512);
}

TEST(Norm, EmptyArraysAndErrors) {
    const Mat none, gray(4, 4, KX_8U, Scalar(1)), color(4, 4, KX_8UC3, Scalar(1)), small(3, 3, KX_8U, Scalar(1)),
        words(4, 4, KX_16U, Scalar(1));
    for (int kind : {NORM_INF, NORM_L1, NORM_L2, NORM_L2SQR, NORM_HAMMING, NORM_HAMMING2}) {
        EXPECT_EQ(norm(none, kind), 0);
        // An empty array gives 0 even though the mask has another size. Below, a mask of zeros
        // selects nothing and gives 0 too.
        EXPECT_EQ(norm(none, kind, gray), 0);
        EXPECT_EQ(norm(none, none, kind, gray), 0);
        EXPECT_EQ(norm(gray, kind, Mat(4, 4, KX_8U, Scalar(0))), 0);
    }
    // The start of the message is shared; after it, the form with one array names _src and the
    // form with two names src1.
    const std::string kinds =
        "normType == NORM_INF || normType == NORM_L1 || normType == NORM_L2 || normType == NORM_L2SQR || "
        "((normType == NORM_HAMMING || normType == NORM_HAMMING2) && ";
    EXPECT_ERROR(-215, kinds + "_src.type() == KX_8U)", norm(gray, 3));
    EXPECT_ERROR(-215, kinds + "_src.type() == KX_8U)", norm(color, NORM_HAMMING));
    EXPECT_ERROR(-215, kinds + "src1.type() == KX_8U)", norm(color, color, NORM_HAMMING));
    const char* const sameType = "_src1.sameSize(_src2) && _src1.type() == _src2.type()";
    EXPECT_ERROR(-215, sameType, norm(gray, color));
    EXPECT_ERROR(-215, sameType, norm(gray, small));
    EXPECT_ERROR(-215, sameType, PSNR(gray, small));
    // PSNR refuses different types with a message of its own, but different sizes with the same
    // message as norm.
    EXPECT_ERROR(-215, "_src1.type() == _src2.type()", PSNR(gray, words));
    EXPECT_ERROR(-215, "mask.empty() || mask.type() == KX_8U", norm(gray, NORM_L1, words));
    EXPECT_ERROR(-215, "mask.empty() || mask.type() == KX_8U", norm(gray, gray, NORM_L1, words));
    EXPECT_ERROR(-215, "A.size == arrays[i0]->size", norm(gray, NORM_L1, small));
}
