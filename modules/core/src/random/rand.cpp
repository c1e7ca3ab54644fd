// Random numbers: single draws, and arrays filled with them.
//
// The numbers that a state leads to are a promise, down to the order in which an array takes its draws. Every rule that
// decides that order is written once, where it applies.
#include <array>
#include <cfloat>
#include <numeric>
#include <vector>

#include "core/src/arrays/rows.hpp"
#include "core/src/numbers/elementary.hpp"
#include "core/src/numbers/fast_divisor.hpp"
#include "core/src/numbers/tables.hpp"
#include "core/src/random/rand_draws.hpp"
#include "core/src/random/rand_values.hpp"
#include "core/src/system/core_tls.hpp"
#include "core/src/system/singleton.hpp"
#include "kestrix2/core/rng.hpp"

namespace kx {

namespace {

// ---- Normal numbers ----
//
// The bell curve is covered by 128 strips of equal area. A draw chooses a strip and a place in it; nearly always that
// place lies under the curve for sure, which `thresholds` tells.
struct Ziggurat {
    uint32_t thresholds[128];
    float widths[128];   // of a strip, for a draw of 2^31
    float heights[128];  // of the curve at the end of a strip

    Ziggurat() {
        constexpr double unit = 0x1p31, area = 9.91256303526217e-3;
        double x = 3.442619855899;  // the tail begins here
        const double base = area / math::exp(-x * x / 2);
        thresholds[0] = static_cast<uint32_t>(x / base * unit);
        thresholds[1] = 0;
        widths[0] = static_cast<float>(base / unit);
        widths[127] = static_cast<float>(x / unit);
        heights[0] = 1;
        heights[127] = static_cast<float>(math::exp(-x * x / 2));
        for (int i = 126; i > 0; i--) {
            const double next = std::sqrt(-2 * math::log(area / x + math::exp(-x * x / 2)));
            thresholds[i + 1] = static_cast<uint32_t>(next / x * unit);
            heights[i] = static_cast<float>(math::exp(-next * next / 2));
            widths[i] = static_cast<float>(next / unit);
            x = next;
        }
    }
};

// Writes `count` normal numbers. Their draws read the state before they step, where all others step first: the first
// normal number of a generator depends on its seed itself, and known sequences begin with it.
void gaussianZiggurat32f(float* out, int count, uint64& state) {
    const Ziggurat& table = lazySingleton<Ziggurat>();
    RNG rng(state);
    const auto draw = [&] {
        const auto bits = static_cast<uint32_t>(rng.state);
        rng.next();
        return bits;
    };
    const auto uniform = [&] { return static_cast<float>(draw()) * 0x1p-32f; };

    for (int n = 0; n < count;) {
        const int h = static_cast<int>(draw()), i = h & 127;
        float x = static_cast<float>(h) * table.widths[i];
        const uint32_t distance = h < 0 ? 0u - h : h;
        if (distance >= table.thresholds[i]) [[unlikely]] {
            if (i == 0) {
                float y;
                do {
                    x = static_cast<float>(math::log(uniform() + FLT_MIN) * -0.2904764);
                    y = -math::log(uniform() + FLT_MIN);
                } while (y + y < x * x);
                x = h > 0 ? 3.44262f + x : -3.44262f - x;
            } else {
                const float height = std::fma(uniform(), table.heights[i - 1] - table.heights[i], table.heights[i]);
                if (!(math::exp(-0.5 * x * x) > height)) continue;
            }
        }
        out[n++] = x;
    }
    state = rng.state;
}

// From `src`, normal numbers around 0, to elements with the mean and the deviation of each channel, or with the
// channels mixed by a matrix. `mean` and `deviation` are of the type that the sums are made in.
template <class T>
void scaleNormal(const float* src, uchar* dst_, int count, int cn, const void* mean_, const void* deviation_,
                 bool matrix) {
    using Sum = std::conditional_t<std::is_same_v<T, double>, double, float>;
    const auto* mean = static_cast<const Sum*>(mean_);
    const auto* deviation = static_cast<const Sum*>(deviation_);
    T* dst = reinterpret_cast<T*>(dst_);
    if (cn == 1) {
        const Sum m = *mean, d = *deviation;
        for (int i = 0; i < count; i++) dst[i] = saturate_cast<T>(std::fma(static_cast<Sum>(src[i]), d, m));
        return;
    }
    for (int i = 0; i < count; i++, src += cn, dst += cn) {
        for (int c = 0; c < cn; c++) {
            Sum sum = mean[c];
            if (matrix)
                for (int k = 0; k < cn; k++) sum = std::fma(static_cast<Sum>(src[k]), deviation[c * cn + k], sum);
            else
                sum = std::fma(static_cast<Sum>(src[c]), deviation[c], sum);
            dst[c] = saturate_cast<T>(sum);
        }
    }
}

using NormalScaleKernel = decltype(&scaleNormal<float>);
constexpr auto normalScaleKernelTable = byDepth([]<class T> { return scaleNormal<T>; });

// ---- Filling ----

// Calls f(address, elements) for every block. Where values share draws, the sharing begins anew with each.
template <class F>
void forBlocksOf(const Mat& mat, F f) {
    forRuns(
        blockLength(mat.channels()), [&](const auto& data, int n) { f(data[0], n); }, mat);
}

// The numbers of a parameter as T, from the start again until there is one for every channel.
template <class T>
std::vector<T> numbers(const Mat& param, int cn) {
    Mat m;
    if (param.depth() == DataType<T>::depth && param.isContinuous())
        m = param;
    else
        param.convertTo(m, DataType<T>::depth);
    const size_t n = m.total();
    std::vector<T> values(std::max<size_t>(n, cn));
    for (size_t i = 0; i < values.size(); i++) values[i] = m.ptr<T>()[i % n];
    return values;
}

// The whole numbers from a bound up to, not including, the other. There is at least one.
IntRange intRange(double bound1, double bound2, int depth, bool clampRange) {
    static constexpr double limits[][2] = {
        {0, 256}, {-128, 128}, {0, 65536}, {-32768, 32768}, {-2147483648., 2147483647.}};
    double low = bound2 < bound1 ? bound2 : bound1, high = bound1 < bound2 ? bound2 : bound1;
    if (clampRange) {
        low = std::max(low, limits[depth][0]);
        high = std::min(high, limits[depth][1]);
    }
    const int64 first = std::clamp<int64>(saturate_cast<int64>(std::ceil(low)), INT_MIN, INT_MAX);
    const int64 end = std::clamp<int64>(saturate_cast<int64>(std::floor(high)), INT_MIN, int64(INT_MAX) + 1);
    return {static_cast<uint32_t>(std::max<int64>(end - first - 1, 0)), static_cast<int>(first)};
}

// Draws are signed and reach half the range to either side of its middle. Bounds in falling order are as good.
template <class Real>
std::vector<RealRange<Real>> realRanges(const std::vector<double>& low, const std::vector<double>& high, int cn,
                                        double unit, double largest) {
    std::vector<RealRange<Real>> ranges(cn);
    for (int c = 0; c < cn; c++) {
        ranges[c] = {static_cast<Real>(std::min(largest, high[c] - low[c]) * unit),
                     static_cast<Real>((high[c] + low[c]) * 0.5)};
    }
    return ranges;
}

// Every value takes a draw. If Draw is a byte, four values share one, the first taking its lowest byte; only the last
// one to three values of a block take one each.
template <class T, class Values, class Draw = uint32_t, class Range>
void fillUniform(const Mat& mat, uint64& state, const std::vector<Range>& ranges) {
    const int cn = mat.channels();
    const bool alike = std::all_of(ranges.begin(), ranges.end(), [&](const Range& r) { return r == ranges[0]; });
    // The channels go round in the lanes, until the first one comes to the first lane again.
    constexpr int lanes = Values::Draws::lanes;
    const int period = alike ? 1 : cn;
    std::vector<Values> cycle(period / std::gcd(period, lanes));
    for (size_t i = 0; i < lanes * cycle.size(); i++) cycle[i / lanes].set(i % lanes, ranges[i % period]);

    constexpr bool bytes = sizeof(Draw) == 1;
    const auto drawsFor = [](int n) { return bytes ? n / 4 + n % 4 : n; };
    uint64 count = 0;
    forBlocksOf(mat, [&](uchar*, int n) { count += drawsFor(n * cn); });

    DrawStream stream(state, count);
    forBlocksOf(mat, [&](uchar* dst_, int elements) {
        const int n = elements * cn;
        T* const dst = reinterpret_cast<T*>(dst_);
        Draw* const draws = reinterpret_cast<Draw*>(stream.next(drawsFor(n)));
        if constexpr (bytes) {
            Draw* const last = draws + n / 4 * 4;
            for (int i = 1; i < n % 4; i++) last[i] = last[4 * i];
        }
        if (cycle.size() == 1) {
            convertDraws(draws, dst, n, [values = cycle[0]]() -> const Values& { return values; });
        } else {
            convertDraws(draws, dst, n, [&, next = cycle.begin()]() mutable -> const Values& {
                if (next == cycle.end()) next = cycle.begin();
                return *next++;
            });
        }
    });
}

using UniformFill = void (*)(const Mat& mat, uint64& state, const std::vector<IntRange>& ranges);
template <class T, class Divisors>
constexpr UniformFill fillInt = fillUniform<T, IntValues<Divisors>>;
template <class T>
constexpr UniformFill fillBytes =
    fillUniform<T, std::conditional_t<sizeof(T) == 1, ByteValues<T>, IntValues<PowerDivisors>>, uchar>;
template <class T>
constexpr std::array<UniformFill, 4> fillsOf = {fillInt<T, FastDivisors>, fillInt<T, SmallDivisors>,
                                                fillInt<T, PowerDivisors>, fillBytes<T>};

// By depth, and by whether all ranges are powers of two (2) and none is above 256 (1).
constexpr std::array<UniformFill, 4> uniformFillTable[] = {fillsOf<uchar>, fillsOf<schar>, fillsOf<ushort>,
                                                           fillsOf<short>, fillsOf<int>};

// Each value takes the whole state, its halves exchanged.
void fillUniform64f(const Mat& mat, uint64& state, const std::vector<RealRange<double>>& ranges) {
    forBlocksOf(mat, [&](uchar* dst_, int n) {
        RNG rng(state);
        double* dst = reinterpret_cast<double*>(dst_);
        for (int i = 0; i < n; i++) {
            for (const auto& [scale, middle] : ranges) {
                rng.next();
                *dst++ = scale * static_cast<double>(static_cast<int64>(rng.state << 32 | rng.state >> 32)) + middle;
            }
        }
        state = rng.state;
    });
}

template <class Sum>
void fillNormal(const Mat& mat, uint64& state, NormalScaleKernel kernel, const std::vector<Sum>& mean,
                const std::vector<Sum>& deviation, bool matrix) {
    const int cn = mat.channels();
    std::vector<float> values(blockLength(cn) * cn);
    forBlocksOf(mat, [&](uchar* dst, int n) {
        gaussianZiggurat32f(values.data(), n * cn, state);
        kernel(values.data(), dst, n, cn, mean.data(), deviation.data(), matrix);
    });
}

}  // namespace

void RNG::fill(InputOutputArray mat_, int distribution, InputArray a_, InputArray b_, bool clampRange) {
    const Mat mat = mat_.getMat(), a = a_.getMat(), b = b_.getMat();
    const int cn = mat.channels(), depth = mat.depth();
    const auto isVector = [](const Mat& m) { return m.rows == 1 || m.cols == 1; };
    const auto fits = [&](const Mat& m) { return m.rows + m.cols - 1 == cn || m.rows + m.cols - 1 == 1; };
    const auto isScalar = [&](const Mat& m) { return m.size() == Size(1, 4) && m.type() == KX_64F && cn <= 4; };

    KX_Check(!mat.empty(), "!_mat.empty()");
    KX_Check(a.channels() == 1 && isVector(a) && (fits(a) || isScalar(a)),
             "_param1.channels() == 1 && (_param1.rows == 1 || _param1.cols == 1) && "
             "(_param1.rows + _param1.cols - 1 == cn || _param1.rows + _param1.cols - 1 == 1 || "
             "(_param1.size() == Size(1, 4) && _param1.type() == KX_64F && cn <= 4))");
    KX_Check(b.channels() == 1 && !b.empty() &&
                 ((isVector(b) && (fits(b) || isScalar(b) || isScalar(a))) ||
                  (b.rows == cn && b.cols == cn && distribution == NORMAL)),
             "_param2.channels() == 1 && (((_param2.rows == 1 || _param2.cols == 1) && "
             "(_param2.rows + _param2.cols - 1 == cn || _param2.rows + _param2.cols - 1 == 1 || "
             "(_param1.size() == Size(1, 4) && _param1.type() == KX_64F && cn <= 4))) || "
             "(_param2.rows == cn && _param2.cols == cn && disttype == NORMAL))");
    KX_Require(distribution == UNIFORM || distribution == NORMAL, Error::BadArgument, "Unknown distribution type");

    if (distribution == NORMAL) {
        const NormalScaleKernel kernel = normalScaleKernelTable[depth];
        KX_Check(kernel, "scaleFunc != 0");
        const bool matrix = b.rows == cn && b.cols == cn;
        if (depth == KX_64F)
            fillNormal(mat, state, kernel, numbers<double>(a, cn), numbers<double>(b, cn), matrix);
        else
            fillNormal(mat, state, kernel, numbers<float>(a, cn), numbers<float>(b, cn), matrix);
        return;
    }

    const std::vector<double> low = numbers<double>(a, cn), high = numbers<double>(b, cn);
    if (depth == KX_64F) return fillUniform64f(mat, state, realRanges<double>(low, high, cn, 0x1p-64, DBL_MAX));
    if (depth > KX_32S) {
        const auto ranges = realRanges<float>(low, high, cn, 0x1p-32, clampRange ? FLT_MAX : DBL_MAX);
        return depth == KX_32F ? fillUniform<float, RealValues>(mat, state, ranges)
                               : fillUniform<float16_t, RealValues>(mat, state, ranges);
    }

    std::vector<IntRange> ranges(cn);
    for (int c = 0; c < cn; c++) ranges[c] = intRange(low[c], high[c], depth, clampRange);
    const auto all = [&](auto condition) { return std::all_of(ranges.begin(), ranges.end(), condition); };
    const bool powersOfTwo = all([](IntRange r) { return (r.range & (r.range + 1)) == 0; });
    const bool small = all([](IntRange r) { return r.range < 256; });
    uniformFillTable[depth][2 * powersOfTwo + small](mat, state, ranges);
}

void randu(InputOutputArray dst, InputArray low, InputArray high) { theRNG().fill(dst, RNG::UNIFORM, low, high); }
void randn(InputOutputArray dst, InputArray mean, InputArray stddev) { theRNG().fill(dst, RNG::NORMAL, mean, stddev); }

double RNG::gaussian(double sigma) {
    float z;
    gaussianZiggurat32f(&z, 1, state);
    return z * sigma;
}

// ---- Mersenne twister ----

void RNG_MT19937::seed(unsigned s) {
    state[0] = s;
    for (int i = 1; i < 624; i++) state[i] = 1812433253u * (state[i - 1] ^ state[i - 1] >> 30) + i;
    position = 624;
}

unsigned RNG_MT19937::next() {
    if (position >= 624) {
        for (int i = 0; i < 624; i++) {
            const unsigned y = (state[i] & 0x80000000) | (state[(i + 1) % 624] & 0x7FFFFFFF);
            state[i] = state[(i + 397) % 624] ^ y >> 1 ^ (y & 1 ? 0x9908B0DF : 0);
        }
        position = 0;
    }
    unsigned y = state[position++];
    y ^= y >> 11;
    y ^= y << 7 & 0x9D2C5680;
    y ^= y << 15 & 0xEFC60000;
    return y ^ y >> 18;
}

// ---- Shuffling ----

namespace {

// Every element in turn changes places with one drawn from the whole array, not only from those still to come.
template <size_t Size>
void randShuffle_(Mat& mat, uint32_t total, RNG& rng) {
    struct Element {
        uchar bytes[Size];
    };
    const bool flat = mat.isContinuous();
    const uint32_t rows = flat ? 1 : mat.rows, cols = flat ? total : mat.cols;
    const FastDivisor all(total), row(cols);
    const auto address = [&](uint32_t i) {
        const uint32_t y = flat ? 0 : row.quotient(i);
        return reinterpret_cast<Element*>(mat.data + y * mat.step[0]) + (i - y * cols);
    };

    // The places are drawn ahead, so that the processor fetches their elements side by side.
    constexpr uint32_t ahead = 16;
    Element* others[ahead];
    for (uint32_t y = 0; y < rows; y++) {
        Element* const elements = reinterpret_cast<Element*>(mat.data + y * mat.step[0]);
        for (uint32_t x = 0, n; x < cols; x += n) {
            n = std::min(ahead, cols - x);
            for (uint32_t i = 0; i < n; i++) {
                others[i] = address(all.remainder(rng.next()));
                __builtin_prefetch(others[i], 1);
            }
            for (uint32_t i = 0; i < n; i++) std::swap(elements[x + i], *others[i]);
        }
    }
}

constexpr auto shuffleKernelTable =
    byElementSize<1, 2, 3, 4, 6, 8, 12, 16, 24, 32>([]<int Size> { return randShuffle_<Size>; });

}  // namespace

RNG& theRNG() { return getCoreTlsData().get()->defaultRng; }
void setRNGSeed(int seed) { theRNG() = RNG(static_cast<uint64>(static_cast<int64>(seed))); }

void randShuffle(InputOutputArray dst_, double, RNG* rng) {
    Mat dst = dst_.getMat();
    KX_Assert(dst.elemSize() <= 32);
    const auto func = shuffleKernelTable[dst.elemSize()];
    KX_Assert(func != 0);
    KX_CheckIn("randShuffle_", dst.isContinuous() || dst.dims <= 2, "_arr.dims <= 2");
    if (dst.empty()) return;
    // A draw reaches the first 2^32 - 1 elements at most.
    func(dst, static_cast<uint32_t>(std::min<size_t>(dst.total(), UINT32_MAX)), rng ? *rng : theRNG());
}

}  // namespace kx
