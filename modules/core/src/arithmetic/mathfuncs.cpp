// Math functions of whole arrays.
#include "kestrix2/core/mathfuncs.hpp"

#include <bit>
#include <cmath>
#include <utility>

#include "core/src/arrays/planes.hpp"
#include "core/src/copying/blocks.hpp"
#include "core/src/numbers/mathfuncs_core.hpp"
#include "kestrix2/core/arithm.hpp"
#include "kestrix2/core/format.hpp"
#include "kestrix2/core/hal/mathfuncs.hpp"

namespace kx {

namespace {

// Calls f(values of each array..., n) for runs of at most `most` values that no array interrupts. The values are float
// or double, as the arrays are; the last digit of some depends on where a run begins and ends.
template <class F, class... M>
void forRuns(int most, F f, const Mat& first, const M&... others) {
    const auto walk = [&]<class T, size_t... k>(T, std::index_sequence<k...>) {
        const auto perRow = [&](const Plane<sizeof...(k)>& p) {
            const int width = p.width * first.channels();
            for (int y = 0; y < p.height; y++)
                for (int x = 0, n; x < width; x += n) {
                    n = std::min(most, width - x);
                    f(reinterpret_cast<T*>(p.data[k] + y * p.step[k]) + x..., n);
                }
        };
        forPlanes(perRow, first, others...);
    };
    constexpr std::make_index_sequence<1 + sizeof...(M)> arrays;
    first.depth() == KX_32F ? walk(0.f, arrays) : walk(0., arrays);
}

constexpr int wholeRow = INT_MAX;

// About a thousand values, in whole elements.
int blockOf(const Mat& m) { return static_cast<int>(blockLength(m.channels())) * m.channels(); }

}  // namespace

void exp(InputArray _src, OutputArray _dst) {
    const int depth = _src.depth();
    KX_Assert(depth == KX_32F || depth == KX_64F);
    const Mat src = _src.getMat(), dst = createLike(src, _dst, src.type());
    if (disturbs(dst, src)) return exp(src.clone(), dst);
    const auto kernel = [](const auto* s, auto* d, int n) { hal::exp(s, d, n); };
    forRuns(wholeRow, kernel, src, dst);
}

void log(InputArray _src, OutputArray _dst) {
    const int depth = _src.depth();
    KX_Assert(depth == KX_32F || depth == KX_64F);
    const Mat src = _src.getMat(), dst = createLike(src, _dst, src.type());
    if (disturbs(dst, src)) return log(src.clone(), dst);
    const auto kernel = [](const auto* s, auto* d, int n) { hal::log(s, d, n); };
    forRuns(wholeRow, kernel, src, dst);
}

void sqrt(InputArray src, OutputArray dst) { pow(src, 0.5, dst); }

void pow(InputArray _src, double power, OutputArray _dst) {
    using IntegerPower = void (*)(const void* src, void* dst, int n, int p);
    static constexpr IntegerPower powers[KX_DEPTH_MAX] = {
        hal::integerPower<uchar>, hal::integerPower<schar>, hal::integerPower<ushort>, hal::integerPower<short>,
        hal::integerPower<int>,   hal::integerPower<float>, hal::integerPower<double>, nullptr};

    const int type = _src.type(), depth = KX_MAT_DEPTH(type), whole = kxRound(power);
    const bool isWhole = std::abs(whole - power) < DBL_EPSILON;
    if (!isWhole) KX_Assert(depth == KX_32F || depth == KX_64F);
    if (isWhole && whole == 0) {
        _dst.createSameSize(_src, type);
        return _dst.setTo(1.0);
    }
    if (isWhole && whole == 1) return _src.copyTo(_dst);
    if (isWhole && whole == 2) return multiply(_src, _src, _dst);

    const IntegerPower func = powers[depth];
    KX_Assert(func != 0);
    const Mat src = _src.getMat(), dst = createLike(src, _dst, type);
    if (disturbs(dst, src)) return pow(src.clone(), power, dst);
    if (isWhole) {
        const auto perRow = [&](const Plane<2>& p) {
            for (int y = 0; y < p.height; y++)
                func(p.data[0] + y * p.step[0], p.data[1] + y * p.step[1], p.width * src.channels(), whole);
        };
        forPlanes(perRow, src, dst);
    } else if (std::abs(std::abs(power) - 0.5) < DBL_EPSILON) {
        const auto kernel = [=](const auto* s, auto* d, int n) {
            power > 0 ? hal::sqrt(s, d, n) : hal::invSqrt(s, d, n);
        };
        forRuns(wholeRow, kernel, src, dst);
    } else {
        const auto kernel = [=](const auto* s, auto* d, int n) { hal::realPower(s, d, n, power); };
        forRuns(blockOf(src), kernel, src, dst);
    }
}

void magnitude(InputArray src1, InputArray src2, OutputArray _dst) {
    const int type = src1.type(), depth = KX_MAT_DEPTH(type);
    KX_Check(src1.sameSize(src2) && type == src2.type() && (depth == KX_32F || depth == KX_64F),
             "src1.size() == src2.size() && type == src2.type() && (depth == KX_32F || depth == KX_64F)");
    const Mat x = src1.getMat(), y = src2.getMat(), dst = createLike(x, _dst, type);
    if (disturbs(dst, x) || disturbs(dst, y)) return magnitude(x.clone(), y.clone(), dst);
    const auto kernel = [](const auto* xs, const auto* ys, auto* d, int n) { hal::magnitude(xs, ys, d, n); };
    forRuns(wholeRow, kernel, x, y, dst);
}

void phase(InputArray src1, InputArray src2, OutputArray _dst, bool angleInDegrees) {
    const int type = src1.type(), depth = KX_MAT_DEPTH(type);
    KX_Check(src1.sameSize(src2) && type == src2.type() && (depth == KX_32F || depth == KX_64F),
             "src1.size() == src2.size() && type == src2.type() && (depth == KX_32F || depth == KX_64F)");
    const Mat x = src1.getMat(), y = src2.getMat(), dst = createLike(x, _dst, type);
    if (disturbs(dst, x) || disturbs(dst, y)) return phase(x.clone(), y.clone(), dst, angleInDegrees);
    const auto kernel = [=](const auto* xs, const auto* ys, auto* d, int n) {
        if constexpr (sizeof *d == sizeof(float))
            hal::fastAtan32f(ys, xs, d, n, angleInDegrees);
        else
            hal::fastAtan64f(ys, xs, d, n, angleInDegrees);
    };
    forRuns(wholeRow, kernel, x, y, dst);
}

void cartToPolar(InputArray src1, InputArray src2, OutputArray dst1, OutputArray dst2, bool angleInDegrees) {
    const Mat X = src1.getMat(), Y = src2.getMat();
    const int type = X.type(), depth = X.depth();
    KX_Assert(X.size == Y.size && type == Y.type() && (depth == KX_32F || depth == KX_64F));
    const Mat Mag = createLike(X, dst1, type), Angle = createLike(X, dst2, type);
    if (disturbs(Mag, X) || disturbs(Mag, Y) || disturbs(Angle, X) || disturbs(Angle, Y))
        return cartToPolar(X.clone(), Y.clone(), Mag, Angle, angleInDegrees);
    const auto kernel = [=](const auto* x, const auto* y, auto* m, auto* a, int n) {
        hal::cartToPolar(x, y, m, a, n, angleInDegrees);
    };
    forRuns(blockOf(X), kernel, X, Y, Mag, Angle);
}

void polarToCart(InputArray src1, InputArray src2, OutputArray dst1, OutputArray dst2, bool angleInDegrees) {
    const Mat Mag = src1.getMat(), Angle = src2.getMat();
    const int type = Angle.type(), depth = Angle.depth();
    KX_Assert((depth == KX_32F || depth == KX_64F) && (src1.empty() || src1.type() == type));
    KX_Assert(Mag.empty() || Angle.size == Mag.size);
    const Mat X = createLike(Angle, dst1, type), Y = createLike(Angle, dst2, type);
    if (disturbs(X, Mag) || disturbs(X, Angle) || disturbs(Y, Mag) || disturbs(Y, Angle))
        return polarToCart(Mag.clone(), Angle.clone(), X, Y, angleInDegrees);
    const bool unit = Mag.empty();
    const auto kernel = [=](const auto* m, const auto* a, auto* x, auto* y, int n) {
        hal::polarToCart(unit ? nullptr : m, a, x, y, n, angleInDegrees);
    };
    forRuns(wholeRow, kernel, unit ? Angle : Mag, Angle, X, Y);
}

float fastAtan2(float y, float x) { return hal::cpu_baseline::fastAtan2(y, x); }

// v = f 2^(3e) with f from 1/8 to 1, whose root a ratio of polynomials gives.
float cubeRoot(float v) {
    const uint32_t bits = std::bit_cast<uint32_t>(v);
    if (v == 0) return 0;
    const int exponent = static_cast<int>((bits >> 23) & 255) - 127;
    int rest = exponent % 3;
    if (rest >= 0) rest -= 3;
    const double f = std::bit_cast<float>((bits & 0x7fffff) | static_cast<uint32_t>(rest + 127) << 23);
    const auto polynomial = [f](double r, auto... c) { return ((r = std::fma(r, f, c)), ...); };
    const float root =
        polynomial(45.2548339756803, 192.2798368355061, 119.16548242855816, 13.432501390862399, 0.16361612265857542) /
        polynomial(14.808840932191346, 151.97140510444356, 168.52544141015682, 33.99059413502156, 1.);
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
    if (m.isContinuous()) {
        width *= rows;
        rows = 1;
    }
    for (size_t y = 0; y < rows; y++) {
        const T* const v = m.ptr<T>(y);
        for (size_t x = 0; x < width; x += block) {
            const size_t end = std::min(x + block, width);
            int found = 0;
            for (size_t i = x; i < end; i++) found |= outside(v[i]);
            if (!found) continue;
            while (!outside(v[x])) x++;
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
    if (minVal <= lowest && maxVal >= highest) return true;
    if (maxVal < minVal || minVal > highest || maxVal < lowest)
        pos = Point(0, 0);
    else
        pos = firstOutside<T>(src, [=](int v) { return v < minVal || v > maxVal; });
    return pos.x < 0;
}

// The bits of a floating-point number as an integer with the same order. -0 comes just below 0, and NaNs lie beyond the
// infinities.
int32_t ordered(float v) {
    const int32_t bits = std::bit_cast<int32_t>(v);
    return bits ^ ((bits >> 31) & INT32_MAX);
}
int64_t ordered(double v) {
    const int64_t bits = std::bit_cast<int64_t>(v);
    return bits ^ ((bits >> 63) & INT64_MAX);
}

template <class T, class V>
Point checkRealRange(const Mat& src, V minVal, V maxVal) {
    const auto lo = ordered(minVal), end = ordered(maxVal);
    return firstOutside<T>(src, [=](V v) { return ordered(v) < lo || ordered(v) >= end; });
}

std::string textOf(const Mat& m) {
    const Ptr<Formatted> pieces = format(m, Formatter::FORMAT_DEFAULT);
    std::string text;
    while (const char* piece = pieces->next()) text += piece;
    return text;
}

}  // namespace

const CheckRangeFunc check_range_functions[] = {checkIntegerRange<uchar>, checkIntegerRange<schar>,
                                                checkIntegerRange<ushort>, checkIntegerRange<short>,
                                                checkIntegerRange<int>};

bool checkRange(InputArray _src, bool quiet, Point* pt, double minVal, double maxVal) {
    const Mat src = _src.getMat();
    if (src.dims > 2) {
        KX_Assert(pt == NULL);
        const Mat* arrays[] = {&src};
        Mat plane;
        NAryMatIterator it(arrays, &plane, 1);
        for (size_t i = 0; i < it.planeCount; i++, ++it)
            if (!checkRange(plane, quiet, nullptr, minVal, maxVal)) return false;
        return true;
    }

    Point badPt(-1, -1);
    const int depth = src.depth();
    if (depth <= KX_32S) {
        const double lo = std::floor(minVal), hi = std::ceil(maxVal) - 1;
        const bool possible = lo <= hi && lo <= INT_MAX && hi >= INT_MIN;
        check_range_functions[depth](src, badPt, possible ? kxFloor(lo) : 1, possible ? kxFloor(hi) : 0);
    } else if (depth == KX_64F) {
        badPt = checkRealRange<double>(src, minVal, maxVal);
    } else {
        const float lo = std::max<double>(minVal, -FLT_MAX), hi = std::min<double>(maxVal, FLT_MAX);
        badPt = depth == KX_32F ? checkRealRange<float>(src, lo, hi) : checkRealRange<float16_t>(src, lo, hi);
    }
    if (badPt.x < 0) return true;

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
    const auto kernel = [=](auto* v, int n) {
        for (int i = 0; i < n; i++) v[i] = v[i] == v[i] ? v[i] : val;
    };
    forRuns(wholeRow, kernel, a);
}

}  // namespace kx
