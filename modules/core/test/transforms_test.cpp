// Fourier and cosine transforms against the sums that define them.
#include "kestrix2/core/transforms.hpp"

#include <cmath>
#include <complex>
#include <numbers>

#include "headers_c.hpp"
#include "kestrix2/core/hal/transforms.hpp"
#include "operations.hpp"
#include "test.hpp"

using namespace kx;
using namespace kx::test;

namespace {

using Number = std::complex<double>;
using Numbers = std::vector<Number>;

// The generator starts from the same seed in each call, so equal sizes and types give equal
// arrays.
Mat values(Size size, int type) {
    Mat m(size, type);
    RNG rng(3);
    rng.fill(m, RNG::UNIFORM, -1, 1);
    return m;
}

// The elements in row-major order. Real arrays get an imaginary part of 0, because p[1] would
// belong to the next element there.
Numbers numbers(const Mat& m) {
    Mat wide;
    m.convertTo(wide, KX_64F);
    Numbers all;
    for (int y = 0; y < m.rows; y++)
        for (int x = 0; x < m.cols; x++) {
            const double* const p = wide.ptr<double>(y, x);
            all.emplace_back(p[0], m.channels() == 2 ? p[1] : 0);
        }
    return all;
}

// The transform by its definition, without scaling: rows first, then the columns of that result
// unless `byRows` is set. `next` is the distance between the starts of two lines and `step` that
// between neighbours in a line. `x` is a copy, so the caller's numbers stay as they are. The
// product k * m is taken modulo n to keep the angle within one turn: for n = 8, k = 3 and m = 5,
// 15 becomes 7.
Numbers sums(Numbers x, Size size, bool inverse, bool byRows) {
    const auto along = [&](int lines, int n, int next, int step) {
        for (int l = 0; l < lines; l++) {
            Numbers line(n);
            for (int k = 0; k < n; k++)
                for (int m = 0; m < n; m++)
                    line[k] += x[l * next + m * step] *
                               std::polar(1., (inverse ? 2 : -2) * std::numbers::pi * (int64(k) * m % n) / n);
            // Written back after the whole line is summed, since each sum needs the old values of
            // the line.
            for (int k = 0; k < n; k++) x[l * next + k * step] = line[k];
        }
    };
    along(size.height, size.width, size.width, 1);
    if (!byRows) along(size.width, size.height, 1, size.width);
    return x;
}

// The packed spectrum as a whole one.
Numbers unpacked(const Mat& packed, bool byRows) {
    const int w = packed.cols, h = packed.rows;
    const auto value = [&](int y, int x) { return numbers(packed)[y * w + x].real(); };
    // A packed line holds the real part of frequency 0, then pairs of real and imaginary parts,
    // and for even n the real part of frequency n / 2 at the end. The upper half mirrors the lower
    // with the sign of the imaginary part changed: for n = 6, k = 4 reads frequency 2, that is
    // at(3) and -at(4).
    const auto frequency = [](int n, int k, auto at) {  // of a packed line
        const int f = std::min(k, n - k);
        if (f == 0) return Number(at(0));
        if (2 * f == n) return Number(at(n - 1));
        return Number(at(2 * f - 1), k == f ? at(2 * f) : -at(2 * f));
    };
    Numbers all;
    for (int y = 0; y < h; y++)
        for (int x = 0; x < w; x++) {
            // The spectrum of real input at (y, x) is the conjugate of that at (-y, -x), so
            // columns right of the middle are read from the mirrored row. For 5 columns and 3
            // rows, (1, 4) comes from row 2, frequency 1. Row by row there is no such link between
            // rows, and y stays.
            const int f = std::min(x, w - x), row = f == x || byRows ? y : (h - y) % h;
            if ((f == 0 || 2 * f == w) && !byRows)
                all.push_back(frequency(h, y, [&](int i) { return value(i, f ? w - 1 : 0); }));
            else
                all.push_back(frequency(w, f, [&](int i) { return value(row, i); }));
            // Right of the middle the value read belongs to the mirrored frequency, so it is
            // conjugated.
            if (f != x && (byRows || (f && 2 * f != w))) all.back() = std::conj(all.back());
        }
    return all;
}

// The largest difference between two numbers at the same place. Lists of different length are at
// least 1e9 apart, which exceeds the limits used here.
double distance(const Numbers& a, const Numbers& b) {
    double most = a.size() == b.size() ? 0 : 1e9;
    for (size_t i = 0; i < std::min(a.size(), b.size()); i++) most = std::max(most, std::abs(a[i] - b[i]));
    return most;
}

// Width comes first. There are single rows and columns, powers of two, mixed factors, and the
// large prime 211, alone and in 422 = 2 * 211.
const Size sizes[] = {{1, 1}, {2, 1},  {3, 1},  {8, 1},   {25, 1}, {77, 1},  {1, 6},   {1, 7},   {2, 2},
                      {5, 3}, {4, 12}, {12, 9}, {16, 32}, {30, 8}, {17, 20}, {21, 11}, {422, 2}, {9, 211}};

}  // namespace

TEST(Transforms, EqualTheirSums) {
    for (int depth : {KX_32F, KX_64F})
        for (Size size : sizes)
            for (int byRows : {0, +DFT_ROW_WISE}) {
                SCOPED_TRACE(testing::Message() << size << " depth " << depth << " by rows " << byRows);
                // The error may grow with the number of values summed: for 16 by 32, about 1e-3 in
                // float and 2e-12 in double.
                const double limit = (depth == KX_32F ? 2e-6 : 4e-15) * size.area();
                const Mat real = values(size, depth), complex = values(size, KX_MAKETYPE(depth, 2));
                Mat spectrum, packed, back;
                dft(complex, spectrum, byRows);
                EXPECT_LE(distance(numbers(spectrum), sums(numbers(complex), size, false, byRows)), limit);
                // There is no DFT_SCALED here, so the result is the bare sum, as sums() gives it.
                idft(complex, back, byRows);
                EXPECT_LE(distance(numbers(back), sums(numbers(complex), size, true, byRows)), limit);

                const Numbers expected = sums(numbers(real), size, false, byRows);
                dft(real, spectrum, byRows | DFT_COMPLEX_OUTPUT);
                EXPECT_LE(distance(numbers(spectrum), expected), limit);
                dft(real, packed, byRows);
                EXPECT_LE(distance(unpacked(packed, byRows), expected), limit);
                // The whole and the packed spectrum must both lead back to the real input;
                // DFT_SCALED takes out the factor size.area() that the two directions leave.
                for (const Mat& m : {spectrum, packed}) {
                    idft(m, back, byRows | DFT_SCALED | DFT_REAL_OUTPUT);
                    EXPECT_LE(distance(numbers(back), numbers(real)), limit);
                }
            }
}

TEST(Transforms, KnownSpectra) {
    Mat d;
    dft(Mat_<float>{{1, 2, 3, 4}}, d);
    // Sum 10, then frequency 1 as (1 - 3, 4 - 2) = (-2, 2), then 1 - 2 + 3 - 4 = -2.
    EXPECT_TRUE(same(d, Mat_<float>{{10, -2, 2, -2}}));
    dft(Mat_<float>{{1, 2}, {3, 4}}, d);
    EXPECT_TRUE(same(d, Mat_<float>{{10, -2}, {-4, 0}}));
    // All 512 ones add up in the first element, and the others must be exactly 0, not merely
    // small.
    dft(Mat::ones(8, 64, KX_32F), d);  // no trace of rounding
    EXPECT_EQ(d.at<float>(0, 0), 512);
    EXPECT_EQ(countNonZero(d), 1);

    constexpr int n = 211 * 223;  // large prime factors
    // A single 1 at index 1 has the spectrum exp(-2 * pi * i * k / n), so the error can be
    // measured directly, without the more than two billion terms that sums() would add for this
    // length.
    Mat impulse = Mat::zeros(1, n, KX_64FC2);
    impulse.at<Vec2d>(1) = {1, 0};
    dft(impulse, d);
    double worst = 0;
    for (int k = 0; k < n; k++) {
        const Vec2d v = d.at<Vec2d>(k);
        worst = std::max(worst, std::abs(Number(v[0], v[1]) - std::polar(1., -2 * std::numbers::pi * k / n)));
    }
    EXPECT_LE(worst, 1e-14);
}

TEST(Transforms, RowsThatAreZero) {
    // The rows from 3 on are not zero in `m`. If dft() read them although told that 3 rows count,
    // the result would differ from that of `rest`, where they are cleared.
    const Mat m = values(Size(6, 8), KX_32F);
    Mat rest = m.clone(), a, b;
    rest.rowRange(3, 8) = Scalar(0);
    for (int flags : {0, +DFT_COMPLEX_OUTPUT, +DFT_ROW_WISE}) {
        dft(m, a, flags, 3);
        dft(rest, b, flags);
        EXPECT_EQ(norm(a, b), 0);
    }
    // In the inverse transform the count is about rows of the result: the first 3 must be as
    // without it, and the others are filled with 0.
    idft(m, a, DFT_SCALED, 3);
    idft(m, b, DFT_SCALED);
    EXPECT_TRUE(same(a.rowRange(0, 3), b.rowRange(0, 3)));
    EXPECT_EQ(countNonZero(a.rowRange(3, 8)), 0);
}

TEST(Transforms, ProductsOfSpectra) {
    for (Size size : sizes)
        for (int byRows : {0, +DFT_ROW_WISE})
            for (bool conjugated : {false, true}) {
                SCOPED_TRACE(testing::Message() << size << " by rows " << byRows);
                // Both calls of values() return the same numbers, so `c` is three times `a`.
                const Mat a = values(size, KX_64F), b = a.t(), c = values(size, KX_64F) * 3;
                Mat x, y, whole[2], product, complexProduct;
                dft(a, x, byRows);
                dft(c, y, byRows);
                dft(a, whole[0], byRows | DFT_COMPLEX_OUTPUT);
                dft(c, whole[1], byRows | DFT_COMPLEX_OUTPUT);
                // Multiplying packed spectra and then unpacking must give what multiplying the
                // whole ones gives, including the elements that hold a real part without an
                // imaginary one.
                mulSpectrums(x, y, product, byRows, conjugated);
                mulSpectrums(whole[0], whole[1], complexProduct, byRows, conjugated);
                EXPECT_LE(distance(unpacked(product, byRows), numbers(complexProduct)), 1e-10);
            }
    Mat d;
    // The second spectrum is conjugated: (-2 + 2i) * (1 - i) = 4i, which is stored as 0, 4. The
    // first and the last element are real and simply multiplied.
    mulSpectrums(Mat_<float>{{10, -2, 2, -2}}, Mat_<float>{{1, 1, 1, 1}}, d, 0, true);
    EXPECT_TRUE(same(d, Mat_<float>{{10, 0, 4, -2}}));
}

TEST(Transforms, Cosines) {
    for (int depth : {KX_32F, KX_64F})
        for (Size size : {Size(1, 1), Size(2, 1), Size(1, 4), Size(6, 4), Size(16, 10), Size(40, 1)}) {
            SCOPED_TRACE(testing::Message() << size << " depth " << depth);
            const Mat m = values(size, depth);
            Mat d, back;
            dct(m, d);
            // No scaling flag is needed, since the weights below already make the inverse undo the
            // forward transform.
            idct(d, back);
            const double limit = depth == KX_32F ? 3e-6 : 1e-14;
            EXPECT_LE(norm(back, m, NORM_INF), limit);
            // The share of value i in frequency k for a line of n. The factor is smaller for k =
            // 0, so that the transform keeps lengths: for n = 4 it is sqrt(1 / 4) = 0.5 there and
            // sqrt(2 / 4) otherwise.
            const auto weight = [](int k, int i, int n) {
                return std::sqrt((k ? 2. : 1.) / n) * std::cos(std::numbers::pi * (2 * i + 1) * k / (2 * n));
            };
            for (int v = 0; v < m.rows; v++)
                for (int u = 0; u < m.cols; u++) {
                    double sum = 0;
                    for (int y = 0; y < m.rows; y++)
                        for (int x = 0; x < m.cols; x++)
                            sum += numbers(m)[y * m.cols + x].real() * weight(u, x, m.cols) * weight(v, y, m.rows);
                    EXPECT_NEAR(numbers(d)[v * m.cols + u].real(), sum, limit);
                }
        }
    Mat rows, one;
    // Three rows would be refused in two dimensions as an odd size; row by row, the width of 4 is
    // what counts.
    const Mat odd = values(Size(4, 3), KX_32F);
    dct(odd, rows, DFT_ROW_WISE);
    dct(odd.row(1), one);
    EXPECT_TRUE(same(rows.row(1), one));
}

TEST(Transforms, FastSizes) {
    // The positive answers have no prime factor above 5, such as 15 = 3 * 5 and 100 = 4 * 25. Zero
    // gives 1, while a negative size and 2125764000 itself give -1.
    const int cases[][2] = {
        {0, 1},           {7, 8},  {13, 15}, {97, 100}, {1001, 1024}, {14348907, 14400000}, {2125763999, 2125764000},
        {2125764000, -1}, {-1, -1}};
    for (auto [size, next] : cases) EXPECT_EQ(getOptimalDFTSize(size), next);
}

// The C functions choose the transform by the type of the result.
TEST(Transforms, FromC) {
    const Mat m = values(Size(6, 4), KX_32F);
    // `d` and `complex` get their sizes and types beforehand, because the C functions write into
    // what the headers describe.
    Mat packed, whole, d(4, 6, KX_32F), complex(4, 6, KX_32FC2);
    dft(m, packed);
    dft(m, whole, DFT_COMPLEX_OUTPUT);
    KxMat src = headerOf(m), dst = headerOf(d), dst2 = headerOf(complex);
    // One channel in the result gives the packed spectrum, two channels in the call below give the
    // whole one.
    kxDFT(&src, &dst, 0, 0);
    EXPECT_TRUE(same(d, packed));
    kxDFT(&src, &dst2, 0, 0);
    EXPECT_TRUE(same(complex, whole));
    kxDFT(&dst2, &dst, DFT_INVERSE | DFT_SCALED, 0);
    EXPECT_LE(norm(d, m, NORM_INF), 1e-6);
    dct(m, packed);
    kxDCT(&src, &dst, 0);
    EXPECT_TRUE(same(d, packed));
    mulSpectrums(m, m, packed, 0, true);
    // With the flag 8 the C function must return what mulSpectrums() returns with its last
    // argument true.
    kxMulSpectrums(&src, &src, &dst, 8);
    EXPECT_TRUE(same(d, packed));
    // Half the columns of `d`: a result of the wrong size must raise an error.
    KxMat narrow = headerOf(d.colRange(0, 3));
    EXPECT_ERROR(-215, "src.size == dst.size", kxDFT(&src, &narrow, 0, 0));
}

TEST(Transforms, PlansOfNoValues) {
    // The `+ 0` turns the enumerator into an int, as the list must consist of one type. With a
    // length of 0, apply() gets null pointers and must not touch them.
    for (const int flags : {0, hal::DFT_REAL + 0, hal::DFT_REAL | hal::DFT_HALF_SPECTRUM})
        hal::DFT1D::create(0, 1, KX_32F, flags)->apply(nullptr, nullptr);
    for (const Size size : {Size(0, 0), Size(0, 4), Size(4, 0), Size(1, 0)}) {
        hal::DFT2D::create(size.width, size.height, KX_64F, 1, 1, 0)->apply(nullptr, 0, nullptr, 0);
        hal::DCT2D::create(size.width, size.height, KX_64F, 0)->apply(nullptr, 0, nullptr, 0);
    }
}

TEST(Transforms, Errors) {
    Mat d;
    EXPECT_ERROR(-215, "type == KX_32FC1 || type == KX_32FC2 || type == KX_64FC1 || type == KX_64FC2",
                 dft(Mat(3, 3, KX_8U, Scalar(1)), d));
    EXPECT_ERROR(-215, "!((flags & DFT_COMPLEX_INPUT) && src.channels() != 2)",
                 dft(Mat::ones(3, 3, KX_32F), d, DFT_COMPLEX_INPUT));
    // A count of nonzero rows is refused for a single column.
    EXPECT_ERROR(-213,
                 "> This mode (using nonzero_rows with a single-column matrix) breaks the function's logic, so it is "
                 "prohibited.\n> For fast convolution/correlation use 2-column matrix or single-row matrix instead\n",
                 dft(Mat::ones(3, 1, KX_32F), d, 0, 1));
    EXPECT_ERROR(-213, "Odd-size DCT's are not implemented", dct(Mat::ones(3, 4, KX_32F), d));
    // Both have three elements, but a column is not a row.
    EXPECT_ERROR(-215, "type == srcB.type() && srcA.size() == srcB.size()",
                 mulSpectrums(Mat::ones(3, 1, KX_32F), Mat::ones(1, 3, KX_32F), d));
    // An inverse plan that changes the number of channels must go from 2 to 1; here it is 1 to 2.
    EXPECT_ERROR(-215,
                 "srcChannels == dstChannels ? srcChannels == 1 || srcChannels == 2 : srcChannels == 1 + inverse && "
                 "dstChannels == 2 - inverse",
                 hal::DFT2D::create(4, 4, KX_32F, 1, 2, DFT_INVERSE));
}

namespace {

// The array for dct() has fixed even sides, since odd ones raise an error.
const Operation operations[] = {
    CALL(dft(in(floats), out(), number(0, 31), number(0, 3))),
    CALL(idft(in(floats), out(), number(0, 63))),
    CALL(mulSpectrums(in(floats), in(floats), out(), number(0, 4), flag())),
    CALL(dct(array({4, 6}, KX_32F), out(), number(0, 4))),
};
TEST_OPERATIONS(Transforms, operations)

}  // namespace
