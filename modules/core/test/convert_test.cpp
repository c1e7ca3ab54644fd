/*
 * Runs the conversion kernels for every pair of depths, with and without a scale, and compares
 * each value with a reference that imitates their precision and rounding. Values of any depth pass
 * through double by means of read() and write(), which the later tests also use to fill arrays.
 * Those tests go through convertTo, convertFp16, convertScaleAbs and normalize, and check types,
 * shapes, shared memory and the bounds of the results. Arrays are mostly compared by their bytes,
 * so even a last digit counts.
 */
#include "kestrix2/core/hal/convert.hpp"

#include <cmath>
#include <functional>
#include <random>

#include "core/src/copying/kernels.hpp"
#include "test.hpp"

// Every kernel against the rules of one value, written plainly in double precision.

using namespace kx;

namespace {

// Indexed by depth, like sums and the table of limits in write(); their order has to follow the
// values of the depth constants.
const char* const names[] = {"8U", "8S", "16U", "16S", "32S", "32F", "64F", "16F"};

// What stands at p, exactly; what a number becomes there.
double read(int depth, const uchar* p) {
    // The bytes are copied out, so p need not be aligned. A double holds every value of these
    // depths exactly.
    const auto as = [p](auto v) {
        std::memcpy(&v, p, sizeof v);
        return double(v);
    };
    switch (depth) {
        case KX_8U:
            return *p;
        case KX_8S:
            return as(schar());
        case KX_16U:
            return as(ushort());
        case KX_16S:
            return as(short());
        case KX_32S:
            return as(int());
        case KX_32F:
            return as(float());
        case KX_64F:
            return as(double());
        default:
            return as(float16_t());
    }
}

void write(int depth, uchar* p, double v, bool halvesAway = false) {
    const auto put = [p](auto x) { std::memcpy(p, &x, sizeof x); };
    if (depth == KX_32F) return put(float(v));
    if (depth == KX_64F) return put(v);
    // The value passes through float on its way to 16F, so it can be rounded twice.
    if (depth == KX_16F) return put(float16_t(float(v)));
    // The limits are for the five integer depths only, since the floating-point ones have returned
    // by now.
    static const double lowest[] = {0, -128, 0, -32768, INT_MIN}, highest[] = {255, 127, 65535, 32767, INT_MAX};
    const double r = std::isnan(v) ? 0 : halvesAway ? std::round(v) : std::nearbyint(v);
    // Clamping comes before the cast, because casting infinity or 1e300 to an integer is
    // undefined. NaN has already become 0.
    const int64 i = int64(std::min(std::max(r, lowest[depth]), highest[depth]));
    // Takes the low bytes of the wide integer, which come first on a little-endian machine. This
    // serves signed and unsigned depths alike.
    std::memcpy(p, &i, KX_ELEM_SIZE1(depth));
}

// Which sums are taken in single precision, in double, or in single only within a block ('M'): [destination][source].
const char* const sums[] = {"SSSSSSMS", "SSSSSSMS", "SSSSSSMS", "SSSSSSMS",
                            "SSSSDSDS", "SSSSSSDS", "DDDDDDDD", "SSSSSSDS"};

// Computes one row. The letter from sums decides how the scaled value is formed, and a value
// inside a block can follow other rules than one in the remainder.
void expected(int sdepth, int ddepth, const uchar* src, uchar* dst, int width, bool inPlace, const double* scale) {
    const char sum = scale ? sums[ddepth][sdepth] : ' ';
    // A row shorter than a block has no block at all. Otherwise the whole row counts as blocks,
    // unless it is converted in place: then only full blocks do, as a last block reaching back
    // would read its own results. With 11 values and blocks of 8 that is 11, or 8 in place.
    const int block = sum == 'D' ? 4 : 8, blocks = width < block ? 0 : inPlace ? width / block * block : width;
    for (int x = 0; x < width; x++) {
        double v = read(sdepth, src + x * KX_ELEM_SIZE1(sdepth));
        const bool inBlock = x < blocks;
        // With float arguments std::fma rounds once, to single precision. In the remainder of 'M'
        // the value stays a double, but scale and shift have already been cut to float.
        if (sum == 'S' || (sum == 'M' && inBlock))
            v = std::fma(float(v), float(scale[0]), float(scale[1]));
        else if (sum == 'M')
            v = std::fma(v, double(float(scale[0])), double(float(scale[1])));
        else if (sum == 'D')
            v = std::fma(v, scale[0], scale[1]);
        // Halves go away from zero only inside blocks: when doubles are converted without a scale,
        // or when a sum in double precision becomes a 32S.
        const bool away = inBlock && (scale ? sum == 'D' && ddepth == KX_32S : sdepth == KX_64F);
        write(ddepth, dst + x * KX_ELEM_SIZE1(ddepth), v, away);
    }
}

// Numbers where rounding, clamping and special values can go wrong, and others.
std::vector<uchar> samples(int depth, int n) {
    // 0.49999999999999994 becomes 1 if one adds 0.5 and truncates. 16777217 doesn't fit a float
    // and 2049 doesn't fit a 16F. Others lie at the limits of the integer depths or just beyond
    // them.
    static const double special[] = {
        2.5,   3.5,   -2.5, 0.5,      -0.5,   0.49999999999999994, -0.0,          NAN,     INFINITY,
        1e10,  -1e10, 3e9,  300.7,    -129.5, 5 + 2e-10,           16777217,      65504,   -INFINITY,
        127.5, 255.5, 2049, 65519.99, 1e-7,   2147483647.5,        -2147483648.5, 65535.5, 1e300};
    // The depth is the seed, so a failure can be repeated.
    std::mt19937 random(depth);
    const int esz = KX_ELEM_SIZE1(depth);
    std::vector<uchar> bytes(size_t(n) * esz);
    for (int i = 0; i < n; i++) {
        const bool isSpecial = random() % 2;
        // The divisor is a power of two up to 2^30, which spreads the other values from below 2 up
        // to the limits of an int.
        const double v =
            isSpecial ? special[random() % std::size(special)] : int(random()) / double(1 << (random() % 31));
        write(depth, &bytes[size_t(i) * esz], v);
    }
    return bytes;
}

// The first value that differs; NaNs are equal.
int difference(int depth, const uchar* a, const uchar* b, int n) {
    const int esz = KX_ELEM_SIZE1(depth);
    // Bytes are compared first, so 0 and -0 count as different. NaNs may differ in their bits.
    for (int i = 0; i < n; i++, a += esz, b += esz)
        if (std::memcmp(a, b, esz) != 0 && !(std::isnan(read(depth, a)) && std::isnan(read(depth, b)))) return i;
    return -1;
}

}  // namespace

TEST(Convert, EveryPairOfDepthsAtEveryWidth) {
    // 1e39 becomes infinite as a float and 0.5 - 1e-8 becomes 0.5, which tells single from double
    // precision. In the fourth pair the product nearly cancels against the shift for values near
    // 1, so rounding it before the addition would show.
    double scales[][2] = {{1.5, 0.5}, {0.5, 0},        {-3.7, 100.25}, {1 + 0x1p-12, -(1 + 0x1p-11)},
                          {1e39, 0},  {1, 0.5 - 1e-8}, {NAN, 1},       {1e6, -1e9}};
    // Two rows with a gap behind each reveal a wrong step and any write past the width.
    constexpr int most = 40, rows = 2, gap = 3;
    for (int s = 0; s < 8; s++) {
        const std::vector<uchar> src = samples(s, (most + gap) * rows);
        const int ssize = KX_ELEM_SIZE1(s);
        for (int d = 0; d < 8; d++) {
            const int dsize = KX_ELEM_SIZE1(d);
            for (int k = -1; k < int(std::size(scales)); k++) {
                double* const scale = k < 0 ? nullptr : scales[k];
                const BinaryFunc convert = scale ? getConvertScaleFunc(s, d) : getConvertFunc(s, d);
                for (int width = 0; width <= most; width++) {
                    const size_t sstep = size_t(width + gap) * ssize, dstep = size_t(width + gap) * dsize;
                    for (bool inPlace : {false, true}) {
                        // In place needs elements of equal size, or the results would run over
                        // values not read yet.
                        if (inPlace && ssize != dsize) continue;
                        std::vector<uchar> dst(dstep * rows, 77);
                        if (inPlace) dst.assign(src.begin(), src.begin() + dst.size());
                        // The expected array starts with the same bytes as dst, so the gaps have
                        // to come out unchanged. The reference itself reads src, which an in-place
                        // conversion doesn't alter.
                        std::vector<uchar> want = dst;
                        for (int y = 0; y < rows; y++)
                            expected(s, d, &src[y * sstep], &want[y * dstep], width, inPlace, scale);
                        convert(inPlace ? dst.data() : src.data(), sstep, nullptr, 0, dst.data(), dstep, width, rows,
                                scale);
                        // Source and destination have equally many values in a row, gap included,
                        // so this index also finds the source value for the message.
                        const int at = difference(d, dst.data(), want.data(), (width + gap) * rows);
                        ASSERT_EQ(at, -1)
                            << names[s] << " to " << names[d] << ", width " << width << ", scale " << k
                            << (inPlace ? ", in place" : "") << ": "
                            << read(s, &src[(at / (width + gap) * (width + gap) + at % (width + gap)) * ssize])
                            << " became " << read(d, &dst[at * dsize]) << ", not " << read(d, &want[at * dsize]);
                    }
                }
            }
        }
    }
}

namespace {

// 1, 2, 3, ... in every channel.
Mat counting(int rows, int cols, int type) {
    Mat m(rows, cols, type);
    // The numbers are written in one run, which works because a new matrix has no gaps. The
    // product must stay within the range of the depth: 5 * 7 * 3 = 105 fits a byte.
    const int n = rows * cols * m.channels();
    for (int i = 0; i < n; i++) write(m.depth(), m.data + size_t(i) * m.elemSize1(), i + 1);
    return m;
}

// How many values of two arrays of one shape differ.
int differences(const Mat& a, const Mat& b) {
    EXPECT_EQ(a.size, b.size);
    EXPECT_EQ(a.type(), b.type());
    const Mat x = a.clone(), y = b.clone();  // without gaps
    // Only 0 carries a meaning for the callers: all bytes are equal.
    return std::memcmp(x.data, y.data, x.total() * x.elemSize());
}

}  // namespace

TEST(ConvertTo, ChoosesTheTypeAndKeepsTheShape) {
    const Mat src = counting(5, 7, KX_8UC3);
    Mat dst;
    src.convertTo(dst, KX_32FC1);  // the channels of the type don't count
    EXPECT_EQ(differences(dst, counting(5, 7, KX_32FC3)), 0);
    src.convertTo(dst, -1, 1, 1e-17);  // no scale worth the name: a copy
    EXPECT_EQ(differences(dst, src), 0);

    // The depth of a matrix with a fixed type can't change, so -1 takes the destination's depth
    // here and not the source's.
    Mat_<Vec3s> fixed;
    src.convertTo(fixed, -1);
    EXPECT_EQ(differences(fixed, counting(5, 7, KX_16SC3)), 0);
    Mat_<Vec2s> two;
    EXPECT_ERROR(-215, "channels() == KX_MAT_CN(dtype)", src.convertTo(two, -1, 2));

    const int sizes[] = {2, 3, 4};
    Mat cube(3, sizes, KX_16U);
    for (int i = 0; i < 24; i++) cube.ptr<ushort>()[i] = ushort(i + 1);
    cube.convertTo(dst, KX_64F);
    ASSERT_EQ(dst.dims, 3);
    // The cube of 2 x 3 x 4 is laid out as 6 rows of 4, since its elements follow each other
    // without gaps.
    EXPECT_EQ(differences(dst.reshape(1, 6), counting(6, 4, KX_64F)), 0);

    Mat().convertTo(dst, KX_8U, 2);
    EXPECT_TRUE(dst.empty());
}

// Of times in seconds only the last digits are left. Whatever takes them off must not round the times first.
TEST(ConvertTo, TakesALargeOffsetOffExactly) {
    // Floats of this size are 128 apart, so 256 consecutive seconds would collapse into about
    // three values if they were rounded before the subtraction.
    constexpr double start = 1.7e9;
    for (const int depth : {KX_32S, KX_64F}) {
        Mat times(1, 256, depth), starts(1, 256, depth, Scalar(start)), bytes, want(1, 256, KX_8U);
        for (int i = 0; i < 256; i++) {
            write(depth, times.data + i * times.elemSize(), start + i);
            want.at<uchar>(i) = static_cast<uchar>(i);
        }
        // Each way removes the offset and leaves a multiple of 0, 1, ..., 255 in some depth, such
        // as i / 1024 or 2 * i.
        const std::function<void()> ways[] = {
            [&] { times.convertTo(bytes, KX_8U, 1, -start); },
            [&] { times.convertTo(bytes, KX_32F, 1 / 1024., -start / 1024); },
            [&] { convertScaleAbs(times, bytes, -1, start); },
            [&] { normalize(times, bytes, 0, 255, NORM_MINMAX, KX_8U); },
            [&] { normalize(times, bytes, 0, 0.25, NORM_MINMAX, KX_32F); },
            [&] { addWeighted(times, 2, starts, -2, 0, bytes, KX_16S); },
            [&] { addWeighted(times, 0.5, starts, -0.5, 0, bytes, KX_32F); },
            [&] { subtract(times, starts, bytes, noArray(), KX_32F); },
            [&] { subtract(times, start, bytes, noArray(), KX_32F); },
            [&] { bytes = Mat_<uchar>(times - starts); },
        };
        for (const auto& way : ways) {
            way();
            Mat scaled;
            // Stretching to 0 to 255 takes out the factor of each way, so one expected array
            // serves them all.
            normalize(bytes, scaled, 0, 255, NORM_MINMAX, KX_8U);
            EXPECT_EQ(differences(scaled, want), 0) << names[depth] << ", way " << &way - ways;
        }
    }
}

TEST(ConvertTo, SharedMemory) {
    Mat m = counting(6, 9, KX_8U);
    const Mat old = m;
    // The larger elements need new memory. The second header must still see the old bytes
    // afterwards.
    m.convertTo(m, KX_32F);
    EXPECT_EQ(differences(m, counting(6, 9, KX_32F)), 0);
    EXPECT_EQ(differences(old, counting(6, 9, KX_8U)), 0);

    const uchar* const data = m.data;
    // The type stays the same, so the matrix keeps its memory and is converted in place. The last
    // value was 6 * 9 = 54.
    m.convertTo(m, -1, 2);
    EXPECT_EQ(m.data, data);
    EXPECT_EQ(m.at<float>(5, 8), 108);

    // From one region of an array to another that overlaps it; nothing else of the array changes.
    Mat whole = counting(6, 9, KX_32F), want = whole.clone();
    for (int y = 0; y < 4; y++)
        for (int x = 0; x < 7; x++) want.at<float>(y + 1, x + 1) = whole.at<float>(y, x) + 1000;
    // The target lies one row and one column further on, so writing it from the top would destroy
    // rows still to be read. The outcome must be as if the source had been copied first.
    whole(Rect(0, 0, 7, 4)).convertTo(whole(Rect(1, 1, 7, 4)), -1, 1, 1000);
    EXPECT_EQ(differences(whole, want), 0);
}

TEST(ConvertFp16, ThereAndBack) {
    // 65504 is the largest finite 16F. 2049 lies halfway between 2048 and 2050 and goes to the
    // even one, and 1e9 becomes infinite.
    const Mat src = Mat_<float>{{1, -2.5f, 65504, 2049, 1e9f}};
    const Mat rounded = Mat_<float>{{1, -2.5f, 65504, 2048, INFINITY}};
    Mat half, back;
    convertFp16(src, half);
    // Without a fixed type the halves are stored as the bits of 16S, and the way back reads them
    // as such.
    EXPECT_EQ(half.type(), KX_16SC1);
    convertFp16(half, back);
    EXPECT_EQ(differences(back, rounded), 0);
    Mat_<float16_t> fixed;
    convertFp16(src, fixed);
    // Five values of two bytes: the bits are the same, whichever type the destination has.
    EXPECT_EQ(std::memcmp(fixed.data, half.data, 10), 0);

    Mat_<float> wrong;
    Mat_<Vec<float16_t, 2>> two;
    EXPECT_ERROR(-210, "Unsupported input depth", convertFp16(Mat(2, 2, KX_8U), half));
    EXPECT_ERROR(-215, "ddepth == KX_16S || ddepth == KX_16F", convertFp16(src, wrong));
    EXPECT_ERROR(-215, "_dst.channels() == _src.channels()", convertFp16(src, two));
}

TEST(ConvertScaleAbs, TakesTheAbsoluteValueBeforeItRounds) {
    Mat dst;
    // -2.5 turns into 2.5 and then into 2, the even neighbour. NaN becomes 0 and infinity is
    // clamped to 255.
    convertScaleAbs(Mat_<float>{{-2.5f, 3.5f, NAN, -INFINITY, -0.4f}}, dst);
    EXPECT_EQ(differences(dst, Mat_<uchar>{{2, 4, 0, 255, 0}}), 0);
    // Scale and shift come before the absolute value: -300 * 2 + 4 = -596 gives 255, and -7 * 2 +
    // 4 = -10 gives 10.
    convertScaleAbs(Mat(2, 3, KX_16SC3, Scalar(-300, 7, -7)), dst, 2, 4);
    EXPECT_EQ(differences(dst, Mat(2, 3, KX_8UC3, Scalar(255, 18, 10))), 0);
    // In a row of 8 or more, doubles are rounded to single precision first.
    for (int n : {7, 8}) {
        // Half of 5 + 2e-10 is just above 2.5. As a double it rounds to 3; as a float it is 2.5
        // and rounds to 2.
        convertScaleAbs(Mat(1, n, KX_64F, Scalar(-(5 + 2e-10))), dst, 0.5);
        EXPECT_EQ(dst.at<uchar>(0, n - 1), n < 8 ? 3 : 2);
    }
    EXPECT_ERROR(-215, "func != 0", convertScaleAbs(Mat(2, 2, KX_16F), dst));
}

// The lowest value becomes the lower bound, however far from 0 it lies, and rounding carries none beyond the bounds.
TEST(Normalize, KeepsWithinItsBounds) {
    for (int depth : {KX_16U, KX_32S, KX_32F, KX_64F})
        for (int ddepth : {KX_32S, KX_32F, KX_64F, KX_16F})
            for (double far : {3., 300., 3e4, 1e7, 1.7e9})
                for (int n = 3; n < 40; n++) {
                    // Skips offsets that the source can't hold exactly: 16U ends at 65535, and
                    // floats have all integers only up to 16777216.
                    if ((depth == KX_16U && far > 3e4) || (depth == KX_32F && far > 1e7)) continue;
                    const double low = ddepth == KX_32S ? 0 : -1, high = ddepth == KX_32S ? 1e9 : 0;
                    Mat src(1, n + 2, depth), dst, mask(1, n + 2, KX_8U, Scalar(1));
                    // The first element is an outlier of 0 that would ruin the range. The others
                    // run from far to far + n.
                    for (int i = -1; i <= n; i++) write(depth, src.ptr(0, i + 1), i < 0 ? 0 : far + i);
                    mask.at<uchar>(0) = 0;
                    // Odd lengths hide the outlier behind the mask and give the bounds in reverse;
                    // even lengths cut it off and give them in order.
                    if (n % 2) normalize(src, dst, high, low, NORM_MINMAX, ddepth, mask);
                    if (n % 2 == 0) normalize(src.colRange(1, n + 2).clone(), dst, low, high, NORM_MINMAX, ddepth);
                    for (int i = 0; i <= n; i++) {
                        // The index counts from the end, so it skips the masked element when there
                        // is one: with the mask it is i + 1, otherwise i.
                        const double v = read(ddepth, dst.ptr(0, dst.cols - 1 - n + i));
                        EXPECT_NEAR(v, low + (high - low) * i / n, (high - low) * (ddepth == KX_16F ? 5e-4 : 1e-5));
                        // The value may be slightly off, but the bounds allow no tolerance.
                        EXPECT_TRUE(v >= low && v <= high) << v << " of " << names[depth] << " as " << names[ddepth];
                    }
                }
}

TEST(Normalize, ToANormOrARange) {
    const Mat bytes = Mat_<uchar>{{10, 20, 30}}, sides = Mat_<float>{{3, 4}}, zeros(2, 2, KX_32F, Scalar(0));
    Mat dst;
    // The default is the Euclidean norm, here 5. In the next call the largest value, 4, is brought
    // to size 1 and the sign comes from the -1.
    normalize(sides, dst);
    EXPECT_EQ(differences(dst, Mat_<float>{{0.6f, 0.8f}}), 0);
    normalize(sides, dst, -1, 0, NORM_INF);
    EXPECT_EQ(differences(dst, Mat_<float>{{-0.75f, -1}}), 0);
    // A norm of 0 can't be divided by, so the zeros have to stay zeros.
    normalize(zeros, dst, 5, 0, NORM_L1);
    EXPECT_EQ(differences(dst, zeros), 0);
    for (bool turned : {false, true}) {
        // The order of the bounds doesn't matter; the lowest value gets the smaller one. 20 lands
        // on 127.5, which rounds to the even 128.
        normalize(bytes, dst, turned ? 255 : 0, turned ? 0 : 255, NORM_MINMAX);
        EXPECT_EQ(differences(dst, Mat_<uchar>{{0, 128, 255}}), 0);
    }
    // Where all values are equal there is no range to stretch, and the lower bound is the result.
    normalize(Mat(2, 2, KX_8U, Scalar(9)), dst, 2, 5, NORM_MINMAX, KX_32F);
    EXPECT_EQ(differences(dst, Mat(2, 2, KX_32F, Scalar(2))), 0);
    for (double unit : {0x1p-60, 0x1p-130}) {  // the second is below all floats, and its scale above them
        normalize(Mat_<double>{{8, 16, 24}} * unit, dst, 0, 2, NORM_MINMAX, KX_32F);
        EXPECT_EQ(differences(dst, Mat_<float>{{0, 1, 2}}), 0) << unit;
        normalize(Mat_<double>{{1, 1 + DBL_EPSILON}} * unit, dst, 2, 5, NORM_MINMAX, KX_32F);
        EXPECT_EQ(differences(dst, Mat_<float>{{2, 2}}), 0) << "a constant but for its rounding";
    }

    // Only one channel of 32F takes scale and shift in single precision.
    const Mat thirds(1, 3, KX_64FC3, Scalar(0, 0.1, 0.3));
    for (int dtype : {KX_32F, KX_32FC3}) {
        normalize(thirds, dst, 0.1, 0.8, NORM_MINMAX, dtype);
        // The scale is formed with the reciprocal of the range, and the comparison is exact, so
        // the operations must stay in this order. The dtype as passed decides the precision,
        // although both results are KX_32FC3.
        const double scale = (0.8 - 0.1) * (1 / 0.3), kept = dtype == KX_32F ? float(scale) : scale;
        EXPECT_EQ(dst.type(), KX_32FC3);
        EXPECT_EQ(dst.ptr<float>()[1], float(std::fma(0.1, kept, dtype == KX_32F ? double(0.1f) : 0.1)));
    }

    const Mat mask = Mat_<uchar>{{1, 0, 1}};
    Mat kept = Mat_<uchar>{{7, 7, 7}};
    // The range comes from 10 and 30 alone, and the element outside the mask keeps its 7.
    normalize(bytes, kept, 0, 100, NORM_MINMAX, -1, mask);
    EXPECT_EQ(differences(kept, Mat_<uchar>{{0, 7, 100}}), 0);
    Mat_<float> fixed;
    // The sum is 60 and so is the target, so the values pass unchanged into the fixed float type.
    normalize(bytes, fixed, 60, 0, NORM_L1);
    EXPECT_EQ(differences(fixed, Mat_<float>{{10, 20, 30}}), 0);

    // The squared norm is no measure to scale by, and for 16F input there is no kernel.
    EXPECT_ERROR(-5, "Unknown/unsupported norm type", normalize(bytes, dst, 1, 0, NORM_L2SQR));
    EXPECT_ERROR(-215, "func != 0", normalize(Mat(2, 2, KX_16F), dst, 0, 1, NORM_MINMAX));
}
