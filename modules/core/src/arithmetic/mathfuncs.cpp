// Math functions of whole arrays.
#include "kestrix2/core/mathfuncs.hpp"

#include <bit>
#include <cfloat>
#include <cmath>
#include <utility>

#include "core/src/arrays/outputs.hpp"
#include "core/src/arrays/rows.hpp"
#include "core/src/numbers/mathfuncs_core.hpp"
#include "core/src/numbers/row_loops.hpp"
#include "core/src/numbers/tables.hpp"
#include "kestrix2/core/arithm.hpp"
#include "kestrix2/core/format.hpp"
#include "kestrix2/core/hal/mathfuncs.hpp"

namespace kx {

namespace {

// Computes exponentials, logarithms, powers, magnitudes and angles of arrays value by value, and
// tests or repairs the range of their values. The element-wise functions check the types, take
// headers of the inputs, make the outputs and hand a generic kernel to forReals, which picks float
// or double and passes runs of values to the hal functions. Whole powers bypass forReals because
// they work on integers too. checkRange instead searches for the first bad value and reports it as
// a position or an error. The constants are run lengths, chosen by whether a result depends on how
// the values are grouped.
constexpr size_t wholeRow = INT_MAX, singleValue = 1, lessThanBlock = 7;

// Calls f(values of each array..., n) for runs of at most `most` elements. The values are float or double, as the
// arrays are. Short runs are joined to up to `joined` values: to whole rows where a value is the same wherever it
// stands, but not to a block where its last digit tells whether it was computed in one. The last arrays are the
// outputs.
template <int outputs, class F, class... M>
void forReals(size_t most, size_t joined, F f, const Mat& first, const M&... others) {
    // Channels and depth come from the first array alone, so it must be one that cannot be
    // missing, and the others must match it.
    const int cn = first.channels(), depth = first.depth();
    const auto perRun = [&](const auto& data, int n, int) {
        // The argument only carries the type T. Kernels are compiled for float and for double, and
        // the depth picks one at run time, so a kernel must be valid for both.
        const auto as = [&]<class T>(T) {
            std::apply([&](auto... p) { f(reinterpret_cast<T*>(p)..., n * cn); }, data);
        };
        depth == KX_32F ? as(0.f) : as(0.);
    };
    // `joined` counts values but runs count elements, hence the division. It rounds down: 7 values
    // of 3 channels make 2 elements, and a single value makes 0 elements of several channels.
    forJoinedRuns<outputs>(most, joined / cn, perRun, first, others...);
}

}  // namespace

void exp(InputArray _src, OutputArray _dst) {
    const int depth = _src.depth();
    KX_Assert(depth == KX_32F || depth == KX_64F);
    Mat src = _src.getMat();
    const Mat dst = createOutput(_dst, src, src.type(), {&src});
    const auto kernel = [](const auto* s, auto* d, int n) { hal::exp(s, d, n); };
    // Only floats may be joined to whole rows here; doubles keep their own runs, so that their
    // last digits don't change with the grouping.
    forReals<1>(wholeRow, depth == KX_32F ? wholeRow : singleValue, kernel, src, dst);
}

void log(InputArray _src, OutputArray _dst) {
    const int depth = _src.depth();
    KX_Assert(depth == KX_32F || depth == KX_64F);
    Mat src = _src.getMat();
    const Mat dst = createOutput(_dst, src, src.type(), {&src});
    const auto kernel = [](const auto* s, auto* d, int n) { hal::log(s, d, n); };
    forReals<1>(wholeRow, depth == KX_32F ? wholeRow : singleValue, kernel, src, dst);
}

// 0.5 is not whole, so pow refuses integer arrays and takes its square root branch.
void sqrt(InputArray src, OutputArray dst) { pow(src, 0.5, dst); }

void pow(InputArray _src, double power, OutputArray _dst) {
    static constexpr auto powers = byDepth([]<class T> { return hal::integerPower<T>; });
    const int type = _src.type(), depth = KX_MAT_DEPTH(type), whole = kxRound(power);
    // `whole` is an int, so a power beyond its range, or NaN, never counts as whole. The tolerance
    // matters only near 0 and 1: from 2 upwards neighbouring doubles lie further apart than
    // DBL_EPSILON.
    const bool isWhole = std::abs(whole - power) < DBL_EPSILON;
    if (!isWhole) KX_Assert(depth == KX_32F || depth == KX_64F);
    // The source values are not read, so even NaN to the power 0 gives 1.
    if (isWhole && whole == 0) {
        _dst.createSameSize(_src, type);
        return _dst.setTo(1.0);
    }
    if (isWhole && whole == 1) return _src.copyTo(_dst);
    if (isWhole && whole == 2) return multiply(_src, _src, _dst);

    // The table is indexed by depth and holds null for a depth without a kernel, which the
    // assertion refuses before any output is made.
    const auto func = powers[depth];
    KX_Assert(func != 0);
    Mat src = _src.getMat();
    const Mat dst = createOutput(_dst, src, type, {&src});
    const int cn = src.channels();
    if (isWhole) {
        // func was already chosen for the depth and takes byte pointers, so no conversion to float
        // or double pointers is needed. It counts values, not elements.
        forJoinedRuns<1>(
            wholeRow, wholeRow, [=](const auto& data, int n, int) { func(data[0], data[1], n * cn, whole); }, src, dst);
    } else if (std::abs(std::abs(power) - 0.5) < DBL_EPSILON) {
        const auto kernel = [=](const auto* s, auto* d, int n) {
            // The branch condition holds for 0.5 and -0.5 alike; the sign decides between the root
            // and its reciprocal.
            power > 0 ? hal::sqrt(s, d, n) : hal::invSqrt(s, d, n);
        };
        forReals<1>(wholeRow, wholeRow, kernel, src, dst);
    } else {
        static_assert(blockLength(1) + KX_CN_MAX <= hal::MaxPowerRun);  // a block ends with a whole element
        const auto kernel = [=](const auto* s, auto* d, int n) { hal::realPower(s, d, n, power); };
        // Runs are limited to a block because realPower takes at most MaxPowerRun values in a
        // call, which the assertion above ensures for every number of channels.
        forReals<1>(blockLength(cn), depth == KX_32F ? wholeRow : singleValue, kernel, src, dst);
    }
}

void magnitude(InputArray src1, InputArray src2, OutputArray _dst) {
    const int type = src1.type(), depth = KX_MAT_DEPTH(type);
    KX_Check(src1.sameSize(src2) && type == src2.type() && (depth == KX_32F || depth == KX_64F),
             "src1.size() == src2.size() && type == src2.type() && (depth == KX_32F || depth == KX_64F)");
    Mat x = src1.getMat(), y = src2.getMat();
    const Mat dst = createOutput(_dst, x, type, {&x, &y});
    const auto kernel = [](const auto* xs, const auto* ys, auto* d, int n) { hal::magnitude(xs, ys, d, n); };
    forReals<1>(wholeRow, wholeRow, kernel, x, y, dst);
}

void phase(InputArray src1, InputArray src2, OutputArray _dst, bool angleInDegrees) {
    const int type = src1.type(), depth = KX_MAT_DEPTH(type);
    KX_Check(src1.sameSize(src2) && type == src2.type() && (depth == KX_32F || depth == KX_64F),
             "src1.size() == src2.size() && type == src2.type() && (depth == KX_32F || depth == KX_64F)");
    Mat x = src1.getMat(), y = src2.getMat();
    const Mat dst = createOutput(_dst, x, type, {&x, &y});
    // The arctangent takes y before x, the reverse of the order of the arrays. The size of the
    // output type selects the function at compile time, as the two have different names.
    const auto kernel = [=](const auto* xs, const auto* ys, auto* d, int n) {
        if constexpr (sizeof *d == sizeof(float))
            hal::fastAtan32f(ys, xs, d, n, angleInDegrees);
        else
            hal::fastAtan64f(ys, xs, d, n, angleInDegrees);
    };
    forReals<1>(wholeRow, lessThanBlock, kernel, x, y, dst);
}

void cartToPolar(InputArray src1, InputArray src2, OutputArray dst1, OutputArray dst2, bool angleInDegrees) {
    Mat X = src1.getMat(), Y = src2.getMat();
    const int type = X.type(), depth = X.depth();
    KX_Assert(X.size == Y.size && type == Y.type() && (depth == KX_32F || depth == KX_64F));
    // Both outputs are made with both inputs listed, because the kernel needs x and y for the
    // magnitude as well as for the angle.
    const Mat Mag = createOutput(dst1, X, type, {&X, &Y}), Angle = createOutput(dst2, X, type, {&X, &Y});
    const auto kernel = [=](const auto* x, const auto* y, auto* m, auto* a, int n) {
        hal::cartToPolar(x, y, m, a, n, angleInDegrees);
    };
    forReals<2>(blockLength(X.channels()), lessThanBlock, kernel, X, Y, Mag, Angle);
}

void polarToCart(InputArray src1, InputArray src2, OutputArray dst1, OutputArray dst2, bool angleInDegrees) {
    // The magnitudes may be missing, so size and type are taken from the angles.
    Mat Mag = takeOptional(src1), Angle = src2.getMat();
    const int type = Angle.type(), depth = Angle.depth();
    KX_Assert((depth == KX_32F || depth == KX_64F) && (src1.empty() || src1.type() == type));
    KX_Assert(Mag.empty() || Angle.size == Mag.size);
    const Mat X = createOutput(dst1, Angle, type, {&Mag, &Angle}), Y = createOutput(dst2, Angle, type, {&Mag, &Angle});
    const auto kernel = [=](const auto* a, const auto* m, auto* x, auto* y, int n) {
        hal::polarToCart(m, a, x, y, n, angleInDegrees);
    };
    // Angle goes first because forReals reads the depth and channels of its first array, and Mag
    // may be empty. The kernel puts the two back in the order that hal expects.
    forReals<2>(wholeRow, wholeRow, kernel, Angle, Mag, X, Y);
}

float fastAtan2(float y, float x) { return hal::cpu_baseline::fastAtan2(y, x); }

// v = f 2^(3e) with f from 1/8 to 1, whose root a ratio of polynomials gives.
float cubeRoot(float v) {
    if (v == 0) return 0;
    if (!std::isfinite(v)) return v;
    // The root of 2^24 is 2^8, which the last factor takes out again. Even the smallest subnormal,
    // 2^-149, becomes the normal number 2^-125, so the function calls itself only once.
    if (std::abs(v) < FLT_MIN) return cubeRoot(v * 0x1p24f) * 0x1p-8f;  // subnormal numbers have no exponent
    const uint32_t bits = std::bit_cast<uint32_t>(v);
    const int exponent = static_cast<int>((bits >> 23) & 255) - 127;
    // The remainder is moved to -3, -2 or -1, which puts f in its range and leaves exponent - rest
    // divisible by 3. For -27 the exponent is 4 and rest is -2, so f is 27/64.
    int rest = exponent % 3;
    if (rest >= 0) rest -= 3;
    // The sign bit is left out, so the polynomials see positive numbers only.
    const double f = std::bit_cast<float>((bits & 0x7fffff) | static_cast<uint32_t>(rest + 127) << 23);
    // Horner's scheme: the coefficients come highest power first, and each step multiplies by f
    // and adds the next one.
    const auto polynomial = [f](double r, auto... c) { return ((r = std::fma(r, f, c)), ...); };
    const float root =
        polynomial(45.2548339756803, 192.2798368355061, 119.16548242855816, 13.432501390862399, 0.16361612265857542) /
        polynomial(14.808840932191346, 151.97140510444356, 168.52544141015682, 33.99059413502156, 1.);
    // Adding to the exponent bits multiplies by a power of two, and adding the sign bit sets it,
    // since root is positive. For -27 the root of 27/64 is 0.75, the exponent grows by (4 + 2) / 3
    // = 2, and the result is -3.
    return std::bit_cast<float>(std::bit_cast<uint32_t>(root) + ((exponent - rest) / 3) * (1 << 23) +
                                (bits & 0x80000000));
}

// ---- Ranges ----

namespace {

// The place of the first element with a value for which `outside` holds, or (-1, -1).
template <class T, class F>
Point firstOutside(const Mat& m, F outside) {
    constexpr size_t block = 1024;
    const size_t cn = m.channels();
    size_t width = m.cols * cn, rows = m.rows;
    // Without gaps between rows the array is scanned as one long row; the position is worked out
    // from the index afterwards.
    if (m.isContinuous()) {
        width *= rows;
        rows = 1;
    }
    for (size_t y = 0; y < rows; y++) {
        const T* const v = m.ptr<T>(y);
        for (size_t x = 0; x < width; x += block) {
            const size_t end = std::min(x + block, width);
            int found = 0;
            // A block is tested without an early exit, which keeps the loop simple enough to
            // vectorize. Only a block with a hit is searched again, so that search must end inside
            // it.
            for (size_t i = x; i < end; i++) found |= outside(v[i]);
            if (!found) continue;
            while (!outside(v[x])) x++;
            // From values to elements, then to column and row: with 10 columns of 3 channels,
            // value 47 belongs to element 15, at x = 5, y = 1.
            const size_t element = (y * width + x) / cn;
            return Point(element % m.cols, element / m.cols);
        }
    }
    return Point(-1, -1);
}

// Whether all values lie from minVal to maxVal, the limits included; if not, `pos` is the first other one. An array
// that cannot hold such values, or no others, is not read.
template <class T>
bool checkIntegerRange(const Mat& src, Point& pos, int minVal, int maxVal) {
    constexpr int lowest = std::numeric_limits<T>::min(), highest = std::numeric_limits<T>::max();
    // `pos` is left as it came, so the caller must have set it to (-1, -1).
    if (minVal <= lowest && maxVal >= highest) return true;
    if (maxVal < minVal || minVal > highest || maxVal < lowest)
        pos = Point(0, 0);
    else
        pos = firstOutside<T>(src, [=](int v) { return v < minVal || v > maxVal; });
    return pos.x < 0;
}

template <class T, class V>
Point checkRealRange(const Mat& src, V minVal, V maxVal) {
    // Written as a negation so that NaN, for which both comparisons fail, counts as outside. The
    // upper limit is excluded.
    return firstOutside<T>(src, [=](V v) { return !((v >= minVal) & (v < maxVal)); });
}

std::string textOf(const Mat& m) {
    const Ptr<Formatted> pieces = format(m, Formatter::FORMAT_DEFAULT);
    std::string text;
    while (const char* piece = pieces->next()) text += piece;
    return text;
}

}  // namespace

// Indexed by depth, so the order must be that of the depth numbers, from KX_8U to KX_32S.
const CheckRangeFunc check_range_functions[] = {checkIntegerRange<uchar>, checkIntegerRange<schar>,
                                                checkIntegerRange<ushort>, checkIntegerRange<short>,
                                                checkIntegerRange<int>};

bool checkRange(InputArray _src, bool quiet, Point* pt, double minVal, double maxVal) {
    const Mat src = _src.getMat();
    if (src.dims > 2) {
        // A Point can't name a place in more than two dimensions.
        KX_Assert(pt == NULL);
        bool inside = true;
        const auto perRun = [&](const auto& data, int n) {
            // Each run is checked as a single row. After the first failure the remaining runs are
            // not read.
            inside = inside && checkRange(Mat(1, n, src.type(), data[0]), quiet, nullptr, minVal, maxVal);
        };
        forRuns(INT_MAX, perRun, src);
        return inside;
    }

    Point badPt(-1, -1);
    const int depth = src.depth();
    if (depth <= KX_32S) {
        // The upper limit is excluded, so the largest integer allowed is ceil(maxVal) - 1: 9 for
        // 10, but 10 for 10.5. Doubles are used because the limits may not fit an int.
        const double lo = std::floor(minVal), hi = std::ceil(maxVal) - 1;
        const bool possible = lo <= hi && lo <= INT_MAX && hi >= INT_MIN;
        // The limits 1 and 0 contradict each other, which makes the check fail at (0, 0) without
        // reading the array.
        check_range_functions[depth](src, badPt, possible ? kxFloor(lo) : 1, possible ? kxFloor(hi) : 0);
    } else if (depth == KX_64F) {
        // With an infinite limit DBL_MAX itself still passes the strict comparison, while infinity
        // does not.
        badPt = checkRealRange<double>(src, minVal, maxVal < DBL_MAX ? maxVal : HUGE_VAL);
    } else {
        // Limits of double size are brought into the range of float first; otherwise -DBL_MAX
        // could become minus infinity and let that value pass.
        const float lo = std::max<double>(minVal, -FLT_MAX), hi = maxVal <= FLT_MAX ? maxVal : HUGE_VALF;
        badPt = depth == KX_32F ? checkRealRange<float>(src, lo, hi) : checkRealRange<float16_t>(src, lo, hi);
    }
    if (badPt.x < 0) return true;

    // Stored before the error is raised, so the position is available to a caller that catches it.
    if (pt) *pt = badPt;
    if (!quiet) {
        const std::string value = textOf(src(Rect(badPt, Size(1, 1))));
        KX_Error(Error::OutOfRange, format("the value at (%d, %d)=%s is out of range [%f, %f)", badPt.x, badPt.y,
                                           value.c_str(), minVal, maxVal));
    }
    return false;
}

void patchNaNs(InputOutputArray _a, double _val) {
    KX_Assert(_a.depth() == KX_32F);
    const Mat a = _a.getMat();
    const float val = _val;
    const auto kernel = [=](const auto* s, auto* d, int n) {
        // NaN is the only value that differs from itself. Options that let the compiler assume
        // there are no NaNs would remove this test.
        forValues(0, n, [=](int i) { d[i] = s[i] == s[i] ? s[i] : val; });
    };
    forReals<1>(wholeRow, wholeRow, kernel, a, a);
}

}  // namespace kx
