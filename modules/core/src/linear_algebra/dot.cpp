// The dot product of two arrays: the sum of the products of all values, over all channels.
//
// The sum is taken in double precision, four products joining it together; for single precision see dotFloats.
#include <cmath>

#include "core/src/arrays/rows.hpp"
#include "core/src/numbers/tables.hpp"
#include "kestrix2/core/proxies.hpp"

namespace kx {

namespace {

template <class T>
double dotValues(const T* a, const T* b, int n) {
    const auto product = [=](int i) { return static_cast<double>(a[i]) * static_cast<double>(b[i]); };
    double sum = 0;
    int i = 0;
    for (; i <= n - 4; i += 4) sum += ((product(i) + product(i + 1)) + product(i + 2)) + product(i + 3);
    for (; i < n; i++) sum += product(i);
    return sum;
}

// Blocks of 8192 values are added up in single precision, in four partial sums; only what is left after the last four
// is not.
double dotFloats(const float* a, const float* b, int n) {
    constexpr int block = 8192;
    const int whole = n & ~3;
    double sum = 0;
    for (int start = 0; start < whole; start += block) {
        float part[4] = {};
        for (int i = start, end = std::min(start + block, whole); i < end; i++)
            part[i & 3] = std::fma(a[i], b[i], part[i & 3]);
        sum += (part[0] + part[1]) + (part[2] + part[3]);
    }
    return sum + dotValues(a + whole, b + whole, n - whole);
}

using DotFunc = double (*)(const uchar* a, const uchar* b, int n);

constexpr auto dotTab = byDepth([]<class T>() -> DotFunc {
    return [](const uchar* _a, const uchar* _b, int n) {
        const T *a = reinterpret_cast<const T*>(_a), *b = reinterpret_cast<const T*>(_b);
        if constexpr (std::is_same_v<T, float>)
            return dotFloats(a, b, n);
        else
            return dotValues(a, b, n);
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
