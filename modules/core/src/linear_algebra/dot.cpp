// The dot product of two arrays: the sum of the products of all values, over all channels.
//
// The sum is taken in double precision, four products joining it together; for single precision see dotFloats.
#include <cmath>

#include "core/src/arrays/rows.hpp"
#include "core/src/numbers/simd.hpp"
#include "core/src/numbers/tables.hpp"
#include "kestrix2/core/proxies.hpp"

namespace kx {

namespace {

template <class T>
double addInFours(double sum, const T* a, const T* b, int n) {
    const auto product = [=](int i) { return static_cast<double>(a[i]) * static_cast<double>(b[i]); };
    int i = 0;
    for (; i <= n - 4; i += 4) sum += ((product(i) + product(i + 1)) + product(i + 2)) + product(i + 3);
    for (; i < n; i++) sum += product(i);
    return sum;
}

template <class T>
int64 sumOfLanes(simd::Vec<T> v) {
    int64 sum = 0;
    for (int i = 0; i < v.lanes; i++) sum += v[i];
    return sum;
}

// As many values as the lanes have room for.
template <class T>
constexpr int mostAtOnce = sizeof(T) == 1 ? 1 << 18 : 1 << 17;

template <class T>
int64 dotExactly(const T* a, const T* b, int n) {
    using namespace simd;
    using V = simd::Vec<T>;
    s32x8 low = {}, high = {};
    int i = 0;
    for (; i <= n - V::lanes; i += V::lanes) {
        const V x = load<V>(a + i), y = load<V>(b + i);
        if constexpr (sizeof(T) == 1) {
            addAllProducts(low, x, y);
        } else {  // products in halves
            const u32x8 l = as<u32x8>(as<u16x16>(x) * as<u16x16>(y));
            const auto h = as<std::conditional_t<std::is_signed_v<T>, s32x8, u32x8>>(mulHigh(x, y));
            low += as<s32x8>((l & splat<u32x8>(0xffff)) + (l >> 16));
            high += as<s32x8>((h << 16 >> 16) + (h >> 16));
        }
    }
    int64 sum = sumOfLanes(low) + sumOfLanes(high) * 65536;
    for (; i < n; i++) sum += int64(a[i]) * b[i];
    return sum;
}

// Sums of small integers are exact up to 2^53, in any order.
template <class T>
double dotIntegers(const T* a, const T* b, int n) {
    double sum = 0;
    for (int i = 0, part; i < n; i += part) {
        part = std::min(mostAtOnce<T>, n - i);
        sum = std::abs(sum) < 0x1p52 ? sum + dotExactly(a + i, b + i, part) : addInFours(sum, a + i, b + i, part);
    }
    return sum;
}

// Blocks of 8192 values are added up in single precision, in four partial sums. What is left after the last four values
// is not.
constexpr int block = 8192;

// Two blocks a vector; what one of them waits for, the others make use of.
template <int vectors>
double addBlocks(double sum, const float* a, const float* b) {
    using namespace simd;
    f32x8 part[vectors] = {};
    for (int i = 0; i < block; i += 4)
        unrolled<vectors>([&](auto k) {
            const int first = 2 * k * block + i, second = first + block;
            part[k] = fma(loadHalves<f32x8>(a + first, a + second), loadHalves<f32x8>(b + first, b + second), part[k]);
        });
    float sums[vectors][2][4];
    unrolled<vectors>([&](auto k) { store(sums[k], part[k]); });
    for (const auto& pair : sums)
        for (const auto& s : pair) sum += (s[0] + s[1]) + (s[2] + s[3]);
    return sum;
}

double dotFloats(const float* a, const float* b, int n) {
    const int whole = n & ~3;
    double sum = 0;
    int i = 0;
    for (; i <= whole - 8 * block; i += 8 * block) sum = addBlocks<4>(sum, a + i, b + i);
    for (; i <= whole - 2 * block; i += 2 * block) sum = addBlocks<1>(sum, a + i, b + i);
    while (i < whole) {
        float part[4] = {};
        for (const int end = std::min(i + block, whole); i < end; i += 4)
            for (int k = 0; k < 4; k++) part[k] = std::fma(a[i + k], b[i + k], part[k]);
        sum += (part[0] + part[1]) + (part[2] + part[3]);
    }
    return sum + addInFours(0, a + whole, b + whole, n - whole);
}

using DotFunc = double (*)(const uchar* a, const uchar* b, int n);

constexpr auto dotTab = byDepth([]<class T>() -> DotFunc {
    return [](const uchar* _a, const uchar* _b, int n) {
        const T *a = reinterpret_cast<const T*>(_a), *b = reinterpret_cast<const T*>(_b);
        if constexpr (sizeof(T) <= 2)
            return dotIntegers(a, b, n);
        else if constexpr (std::is_same_v<T, float>)
            return dotFloats(a, b, n);
        else
            return addInFours(0, a, b, n);
    };
});

}  // namespace

double Mat::dot(InputArray _mat) const {
    const Mat mat = _mat.getMat();
    KX_Assert(mat.type() == type());
    KX_Assert(mat.size == size);
    const DotFunc func = dotTab[depth()];
    KX_Check(func, "func != 0");
    double sum = 0;
    forRuns(
        INT_MAX, [&](auto p, int n) { sum += func(p[0], p[1], n * channels()); }, *this, mat);
    return sum;
}

}  // namespace kx
