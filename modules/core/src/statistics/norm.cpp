// Norms of an array and of the difference of two.
//
// Totals of integers are exact. Floating-point terms are added up in a fixed order: without a mask every four join the
// sum of their run together, under a mask each joins the total by itself.
#include "kestrix2/core/norm.hpp"

#include "core/src/numbers/elementary.hpp"
#include "core/src/numbers/tables.hpp"
#include "core/src/statistics/byte_distance.hpp"
#include "core/src/statistics/sums.hpp"
#include "kestrix2/core/arithm.hpp"
#include "kestrix2/core/hal/convert.hpp"
#include "kestrix2/core/memory.hpp"

#include <cfloat>

namespace kx {

namespace {

// What holds the distance of any two values of T.
template <class T>
using Distance = typename std::conditional_t<std::is_integral_v<T>, std::make_unsigned<T>, std::type_identity<T>>::type;

template <class T>
Distance<T> distance(T a, T b) {
    if constexpr (std::is_integral_v<T>)
        return a > b ? Distance<T>(a) - Distance<T>(b) : Distance<T>(b) - Distance<T>(a);
    else
        return a - b;
}

// Calls f(values, number) for the distances of a and b, without b for those of a from 0. Under a mask there are zeros
// in the place of what it leaves out, else all numbers but the last one are multiples of 4.
template <class T, class F>
void forDistances(const T* a, const T* b, const uchar* mask, int len, int cn, F f) {
    const auto select = [&](const Distance<T>* p, const uchar* m, int n) {
        forSelected(reinterpret_cast<const uchar*>(p), m, n, cn * sizeof(T), [&](const uchar* q, int pixels) {
            f(reinterpret_cast<const Distance<T>*>(q), size_t(pixels) * cn);
        });
    };
    if constexpr (std::is_same_v<T, Distance<T>>)
        if (!b) return select(a, mask, len);
    constexpr int room = 4 * KX_CN_MAX;
    Distance<T> distances[room];
    const int most = room / cn & ~3;
    for (int done = 0; done < len; done += most) {
        const int pixels = std::min(most, len - done), n = pixels * cn;
        const T* const p = a + size_t(done) * cn;
        if (b) {
            const T* const q = b + size_t(done) * cn;
            for (int i = 0; i < n; i++) distances[i] = distance(p[i], q[i]);
        } else {
            for (int i = 0; i < n; i++) distances[i] = distance(p[i], T(0));
        }
        select(distances, mask ? mask + done : nullptr, pixels);
    }
}

// The largest magnitude, or `largest` if that is greater. NaN never is.
template <class V>
V maxMagnitude(const V* p, size_t n, V largest) {
    using namespace simd;
    using Lanes = simd::Vec<V>;
    constexpr int unrolled = 4, block = unrolled * Lanes::lanes;
    const auto larger = [](Lanes a, Lanes b) {
        if constexpr (std::is_floating_point_v<V>)
            return farther(a, b);
        else
            return simd::max(a, b);
    };
    const auto take = [&](V v) {
        if constexpr (std::is_floating_point_v<V>) v = std::abs(v);
        largest = std::max(largest, v);
    };
    Lanes found[unrolled];
    std::fill_n(found, unrolled, splat<Lanes>(largest));
    for (; n >= block; n -= block, p += block)
        for (int k = 0; k < unrolled; k++) found[k] = larger(load<Lanes>(p + k * Lanes::lanes), found[k]);
    for (int k = 1; k < unrolled; k++) found[0] = larger(found[k], found[0]);
    V last[Lanes::lanes];
    store(last, found[0]);
    for (V v : last) take(v);
    for (; n > 0; n--, p++) take(*p);
    return largest;
}

// Integers: the total of the terms of up to 2^30 values.
template <Term term, class V>
uint64 exactSum(const V* p, size_t n) {
    if constexpr (sizeof(V) == 1) return byteDistance<term>(p, nullptr, n);
    uint64 total = 0;
    for (size_t i = 0; i < n; i++) total += term == Term::Square ? uint64(p[i]) * p[i] : p[i];
    return total;
}

template <class T>
double maxRun(const T* a, const T* b, const uchar* mask, double largest, int len, int cn) {
    auto m = static_cast<Distance<T>>(largest);
    forDistances(a, b, mask, len, cn, [&](const Distance<T>* p, size_t n) { m = maxMagnitude(p, n, m); });
    return m;
}

// Adds `len` pixels in runs of `run`, which are all of them or fit a buffer together.
template <Term term, class T>
double addRuns(const T* a, const T* b, const uchar* mask, double total, int len, int run, int cn) {
    using V = Distance<T>;
    if constexpr (std::is_same_v<T, uchar>)
        if (!mask) return total + byteDistance<term>(a, b, size_t(len) * cn);
    if (sizeof(T) == 1) run = len;  // their totals are exact
    const auto addWith = [&](auto addTo, auto sum) {
        const size_t values = size_t(run) * cn;
        forDistances(a, b, mask, len, cn, [&](const V* p, size_t n) {
            if (run == len)
                sum = addTo(sum, p, n);
            else
                for (const V* const end = p + n; p < end; p += values) total += addTo(decltype(sum)(), p, values);
        });
        return total + sum;
    };
    if constexpr (std::is_integral_v<T> && (sizeof(T) < 4 || term == Term::Magnitude)) {
        return addWith([](uint64 sum, const V* p, size_t n) { return sum + exactSum<term>(p, n); }, uint64());
    } else if (mask) {
        forDistances(a, b, mask, len, cn, [&](const V* p, size_t n) { total = addInOrder<term, 1>(total, p, n); });
        return total;
    } else {
        return addWith([](double sum, const V* p, size_t n) { return addInOrder<term, 4>(sum, p, n); }, 0.0);
    }
}

}  // namespace

// The kernels for the difference of two arrays, by the names that applications link. They add to `result`.
template <class T, class Sum>
KX_API int normDiffL1_(const T* src1, const T* src2, const uchar* mask, Sum* result, int len, int cn) {
    *result = saturate_cast<Sum>(addRuns<Term::Magnitude>(src1, src2, mask, *result, len, len, cn));
    return 0;
}
template <class T, class Sum>
KX_API int normDiffL2_(const T* src1, const T* src2, const uchar* mask, Sum* result, int len, int cn) {
    *result = saturate_cast<Sum>(addRuns<Term::Square>(src1, src2, mask, *result, len, len, cn));
    return 0;
}
#define KX_NORM_DIFF(name, T, Sum) template int name(const T*, const T*, const uchar*, Sum*, int, int);
KX_NORM_DIFF(normDiffL1_, uchar, int)
KX_NORM_DIFF(normDiffL1_, schar, int)
KX_NORM_DIFF(normDiffL1_, ushort, int)
KX_NORM_DIFF(normDiffL1_, short, int)
KX_NORM_DIFF(normDiffL1_, int, double)
KX_NORM_DIFF(normDiffL1_, float, double)
KX_NORM_DIFF(normDiffL1_, double, double)
KX_NORM_DIFF(normDiffL2_, uchar, int)
KX_NORM_DIFF(normDiffL2_, schar, int)
KX_NORM_DIFF(normDiffL2_, ushort, double)
KX_NORM_DIFF(normDiffL2_, short, double)
KX_NORM_DIFF(normDiffL2_, int, double)
KX_NORM_DIFF(normDiffL2_, float, double)
#undef KX_NORM_DIFF

namespace {

// Takes `len` pixels in runs of `run` into a norm: returns the total, or the largest value, with them. Without a second
// array that of the first.
using NormFunc = double (*)(const uchar* src1, const uchar* src2, const uchar* mask, double total, int len, int run,
                            int cn);

enum class Norm { Largest, Magnitudes, Squares };

template <Norm kind, class T>
double takeRuns(const uchar* src1, const uchar* src2, const uchar* mask, double total, int len, int run, int cn) {
    const auto *a = reinterpret_cast<const T*>(src1), *b = reinterpret_cast<const T*>(src2);
    if constexpr (kind == Norm::Largest) return maxRun(a, b, mask, total, len, cn);
    if constexpr (kind == Norm::Magnitudes) return addRuns<Term::Magnitude>(a, b, mask, total, len, run, cn);
    if constexpr (kind == Norm::Squares) return addRuns<Term::Square>(a, b, mask, total, len, run, cn);
}

template <Norm kind>
constexpr auto normTab = byDepth([]<class T>() -> NormFunc { return takeRuns<kind, T>; });

// Half-precision numbers are read in runs of 1024 elements.
double takeHalves(NormFunc func, const uchar* src1, const uchar* src2, const uchar* mask, double total, int len,
                  int run, int cn) {
    AutoBuffer<float> buffer(size_t(len) * cn * 2);
    const uchar* floats[2] = {};
    for (int i = 0; i < 2; i++) {
        const auto* src = reinterpret_cast<const float16_t*>(i ? src2 : src1);
        if (!src) continue;
        float* const dst = buffer.data() + size_t(len) * cn * i;
        hal::cvt16f32f(src, dst, len * cn);
        floats[i] = reinterpret_cast<const uchar*>(dst);
    }
    return func(floats[0], floats[1], mask, total, len, run, cn);
}

// An empty second array stands for none.
double measure(const Mat& src1, const Mat& src2, const Mat& mask, int kind) {
    double total = 0;
    if (kind == NORM_HAMMING || kind == NORM_HAMMING2) {
        const int cell = kind == NORM_HAMMING ? 1 : 2;
        forJoinedRuns(
            1 << 27, INT_MAX,  // whose bits an int can count
            [&](auto p, int len, int) {
                total += p[1] ? hal::normHamming(p[0], p[1], len, cell) : hal::normHamming(p[0], len, cell);
            },
            src1, src2);
        return total;
    }
    static constexpr std::array tab = {normTab<Norm::Largest>, normTab<Norm::Magnitudes>, normTab<Norm::Squares>};
    const int depth = src1.depth(), cn = src1.channels();
    const bool half = depth == KX_16F;
    const NormFunc func = tab[kind >> 1][half ? KX_32F : depth];
    forJoinedRuns(
        half ? 1024 : INT_MAX, INT_MAX,
        [&](auto p, int len, int run) {
            total = half ? takeHalves(func, p[0], p[1], p[2], total, len, run, cn)
                         : func(p[0], p[1], p[2], total, len, run, cn);
        },
        src1, src2, mask);
    return kind == NORM_L2 ? std::sqrt(total) : total;
}

bool isHamming(int normType) { return normType == NORM_HAMMING || normType == NORM_HAMMING2; }

}  // namespace

double norm(InputArray _src, int normType, InputArray _mask) {
    normType &= NORM_KIND_MASK;
    KX_Assert(normType == NORM_INF || normType == NORM_L1 || normType == NORM_L2 || normType == NORM_L2SQR ||
              ((normType == NORM_HAMMING || normType == NORM_HAMMING2) && _src.type() == KX_8U));
    const Mat src = _src.getMat(), mask = takeOptional(_mask);
    KX_Assert(mask.empty() || mask.type() == KX_8U);
    if (src.empty()) return 0;
    if (!isHamming(normType) || mask.empty()) return measure(src, Mat(), mask, normType);
    Mat selected;
    bitwise_and(src, mask, selected);
    return measure(selected, Mat(), Mat(), normType);
}

double norm(InputArray _src1, InputArray _src2, int normType, InputArray _mask) {
    KX_Check(_src1.sameSize(_src2) && (_src1.type() == _src2.type() || _src1.empty()),
             "_src1.sameSize(_src2) && _src1.type() == _src2.type()");
    const Mat src1 = _src1.getMat(), src2 = _src2.getMat(), mask = takeOptional(_mask);
    KX_Assert(src1.empty() == src2.empty());
    if (normType & NORM_REL_FLAG)
        return norm(src1, src2, normType & ~NORM_REL_FLAG, mask) / (norm(src2, normType, mask) + DBL_EPSILON);
    normType &= NORM_KIND_MASK;
    KX_Assert(normType == NORM_INF || normType == NORM_L1 || normType == NORM_L2 || normType == NORM_L2SQR ||
              ((normType == NORM_HAMMING || normType == NORM_HAMMING2) && src1.type() == KX_8U));
    KX_Assert(mask.empty() || mask.type() == KX_8U);
    if (src1.empty()) return 0;
    if (!isHamming(normType) || mask.empty()) return measure(src1, src2, mask, normType);
    Mat differing;
    bitwise_xor(src1, src2, differing);
    bitwise_and(differing, mask, differing);
    return measure(differing, Mat(), Mat(), normType);
}

double PSNR(InputArray _src1, InputArray _src2, double R) {
    KX_Assert(_src1.type() == _src2.type());
    const double squares = norm(_src1, _src2, NORM_L2SQR), values = _src1.total() * _src1.channels();
    return 20 * math::log10(R / (std::sqrt(squares / values) + DBL_EPSILON));
}

// ---- Raw buffers ----

namespace hal {

int normL1_(const uchar* a, const uchar* b, int n) {
    return static_cast<int>(byteDistance<Term::Magnitude>(a, b, std::max(n, 0)));
}

// Four partial sums, and the rest added to their total.
float normL1_(const float* a, const float* b, int n) {
    float part[4] = {};
    int i = 0;
    for (; i <= n - 4; i += 4)
        for (int k = 0; k < 4; k++) part[k] += std::abs(a[i + k] - b[i + k]);
    float sum = ((part[0] + part[1]) + part[2]) + part[3];
    for (; i < n; i++) sum += std::abs(a[i] - b[i]);
    return sum;
}

float normL2Sqr_(const float* a, const float* b, int n) { return distanceInOrder<Term::Square>(a, b, n); }

}  // namespace hal
}  // namespace kx
