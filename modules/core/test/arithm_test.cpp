#include "kestrix2/core/arithm.hpp"

#include <cfloat>
#include <random>

#include "kestrix2/core/hal/arithm.hpp"
#include "test.hpp"

using namespace kx;

namespace {

// ---- Row kernels ----

// What every operation makes of two values, in the plainest code. `inBlock` tells whether the value lies in a whole
// block of its row; `w` holds the scale or the weights.
template <class T>
struct Plain {
    static constexpr bool isSmall = sizeof(T) < 4, isFloat = std::is_floating_point_v<T>;
    using Work = std::conditional_t<isSmall, float, double>;
    using Ratio = std::conditional_t<std::is_same_v<T, double>, double, float>;
    using Exact = std::conditional_t<isFloat, T, int64>;

    static T stored(Exact v) { return isSmall || isFloat ? saturate_cast<T>(v) : static_cast<T>(v); }
    static T rounded(Work v, bool inBlock) {
        return saturate_cast<T>(std::is_same_v<T, int> && inBlock ? std::round(v) : v);
    }

    static T add(T a, T b, bool, const double*) { return stored(Exact(a) + b); }
    static T sub(T a, T b, bool, const double*) { return stored(Exact(a) - b); }
    static T absdiff(T a, T b, bool inBlock, const double*) {
        if (std::is_same_v<T, int> && !inBlock) return stored(std::abs(Exact(stored(Exact(a) - b))));
        return stored(std::abs(Exact(a) - b));
    }
    static T min(T a, T b, bool, const double*) { return std::min(a, b); }
    static T max(T a, T b, bool, const double*) { return std::max(a, b); }
    static T mul(T a, T b, bool inBlock, const double* w) {
        if (w[0] == 1) return isFloat ? T(a * b) : stored(Exact(a) * Exact(b));
        return rounded(Work(a) * Work(w[0]) * Work(b), inBlock);
    }
    static T div(T a, T b, bool, const double* w) {
        return isFloat || b != 0 ? saturate_cast<T>(Ratio(a) * Ratio(w[0]) / Ratio(b)) : T(0);
    }
    static T recip(T, T b, bool, const double* w) {
        return isFloat || b != 0 ? saturate_cast<T>(Ratio(w[0]) / Ratio(b)) : T(0);
    }
    static T addWeighted(T a, T b, bool inBlock, const double* w) {
        const Work alpha = Work(w[0]), beta = Work(w[1]), gamma = Work(w[2]);
        if (beta == 1 && gamma == 0) return rounded(std::fma(Work(a), alpha, Work(b)), inBlock);
        return inBlock ? rounded(std::fma(Work(a), alpha, std::fma(Work(b), beta, gamma)), true)
                       : rounded(std::fma(Work(a), alpha, Work(b) * beta) + gamma, false);
    }
};

template <class T>
std::vector<T> noise(int n, unsigned seed) {
    std::mt19937 random(seed);
    std::vector<T> v(n);
    for (T& x : v) {
        const int bits = static_cast<int>(random()) >> (random() % 32);  // all magnitudes
        x = static_cast<T>(std::is_floating_point_v<T> ? bits / 16. : bits);
        if (random() % 8 == 0) x = std::numeric_limits<T>::lowest();
        if (random() % 8 == 0) x = std::numeric_limits<T>::max();
    }
    return v;
}

// Two rows of every width, apart from the sources and in place of each; the gap between the rows must stay as it is.
template <class T>
void checkKernel(const std::string& name, void (*kernel)(KX_HAL_ROWS(T, T), void*),
                 T (*plain)(T, T, bool, const double*), int block, std::array<double, 3> w = {}) {
    for (int width = 0; width <= 70; width++) {
        const int stride = width + 3, n = 2 * stride;
        const size_t step = stride * sizeof(T) + (sizeof(T) > 1);  // only whole elements count
        const auto a = noise<T>(n, width), b = noise<T>(n, width + 1000);
        std::vector<T> apart(n), first = a, second = b;
        kernel(a.data(), step, b.data(), step, apart.data(), step, width, 2, w.data());
        kernel(first.data(), step, b.data(), step, first.data(), step, width, 2, w.data());
        kernel(a.data(), step, second.data(), step, second.data(), step, width, 2, w.data());
        for (int i = 0; i < n; i++) {
            const int x = i % stride;
            const bool inside = x < width;
            const T r = plain(a[i], b[i], x < width - width % block, w.data());
            const auto same = [](T p, T q) { return p == q || (p != p && q != q); };
            ASSERT_TRUE(same(apart[i], inside ? r : T(0)) && same(first[i], inside ? r : a[i]) &&
                        same(second[i], inside ? r : b[i]))
                << name << " of " << +a[i] << " and " << +b[i] << ", value " << x << " of " << width << ": "
                << +apart[i] << ", in place " << +first[i] << " and " << +second[i] << "; expected " << +r;
        }
    }
}

}  // namespace

TEST(ArithmKernels, EveryTypeAndWidth) {
    std::array<double, 3> weights{};
#define CHECK(op, suffix, T, block) checkKernel<T>(#op #suffix, hal::op##suffix, Plain<T>::op, block, weights);
#define SUMS(op, suffix, T) CHECK(op, suffix, T, 2)
#define PRODUCTS(op, suffix, T) CHECK(op, suffix, T, sizeof(T) == 8 ? 4 : 8)
    KX_HAL_EACH_TYPE(SUMS, add)
    KX_HAL_EACH_TYPE(SUMS, sub)
    KX_HAL_EACH_TYPE(SUMS, min)
    KX_HAL_EACH_TYPE(SUMS, max)
    KX_HAL_EACH_TYPE(SUMS, absdiff)
    for (double scale : {1., 0.5, -1 / 3., 255., double(NAN)}) {
        weights = {scale};
        KX_HAL_EACH_TYPE(PRODUCTS, mul)
        KX_HAL_EACH_TYPE(PRODUCTS, div)
        KX_HAL_EACH_TYPE(PRODUCTS, recip)
    }
    for (const auto& w :
         {std::array{0.7, 0.3, 0.1}, {0.5, 1., 0.}, {0.5, 0.5, 0.5}, {-3., 1 + 1e-9, 1e-50}, {1., double(NAN), 0.}}) {
        weights = w;
        KX_HAL_EACH_TYPE(PRODUCTS, addWeighted)
    }
}

TEST(ArithmKernels, NaNAndSignedZero) {
    // The last value of an odd row is chosen by plain comparison.
    const float a[] = {1, NAN, 0.f, -0.f, 1}, b[] = {NAN, 1, -0.f, 0.f, NAN};
    float lo[5], hi[5];
    hal::min32f(a, 0, b, 0, lo, 0, 5, 1);
    hal::max32f(a, 0, b, 0, hi, 0, 5, 1);
    EXPECT_TRUE(std::isnan(lo[0]) && std::isnan(lo[1]) && std::isnan(hi[0]) && std::isnan(hi[1]));
    EXPECT_TRUE(std::signbit(lo[2]) && std::signbit(lo[3]) && !std::signbit(hi[2]) && !std::signbit(hi[3]));
    EXPECT_EQ(lo[4], 1);
    EXPECT_EQ(hi[4], 1);

    const double x = 1, y = NAN;
    double r;
    hal::max64f(&x, 0, &y, 0, &r, 0, 1, 1);
    EXPECT_TRUE(std::isnan(r));
}

TEST(ArithmKernels, ScaleNearOne) {
    double scale = 1 + 0x1p-24;
    const float a = 3, b = 1 / 3.f;
    const double c = 3, d = 1 / 3.;
    float f;
    double g;
    hal::mul32f(&a, 0, &b, 0, &f, 0, 1, 1, &scale);  // left out
    hal::mul64f(&c, 0, &d, 0, &g, 0, 1, 1, &scale);  // not for doubles
    EXPECT_EQ(f, a * b);
    EXPECT_EQ(g, c * scale * d);
}

template <class T>
static void checkComparison(void (*kernel)(KX_HAL_ROWS(T, uchar), void*)) {
    auto a = noise<T>(70, 1), b = noise<T>(70, 2);
    for (int i = 0; i < 70; i += 3) b[i] = a[i];
    if constexpr (std::is_floating_point_v<T>) {
        for (int i = 0; i < 70; i += 5) a[i] = NAN;
        for (int i = 0; i < 70; i += 7) b[i] = NAN;
    }
    for (int code = CMP_EQ; code <= CMP_NE; code++)
        for (int width : {0, 1, 15, 16, 17, 33, 70}) {
            std::vector<uchar> mask(71, 7);
            kernel(a.data(), 0, b.data(), 0, mask.data(), 0, width, 1, &code);
            for (int i = 0; i < width; i++) {
                const bool results[] = {a[i] == b[i], a[i] > b[i],  a[i] >= b[i],
                                        a[i] < b[i],  a[i] <= b[i], a[i] != b[i]};
                ASSERT_EQ(mask[i], results[code] ? 255 : 0) << +a[i] << ", " << +b[i] << ", code " << code;
            }
            ASSERT_EQ(mask[width], 7);
        }
}

TEST(ArithmKernels, Comparison) {
#define COMPARISON(op, suffix, T) checkComparison<T>(hal::op##suffix);
    KX_HAL_EACH_TYPE(COMPARISON, cmp)
    int code = 6;
    EXPECT_ERROR(-215, "cmpop == CMP_NE", hal::cmp8u(nullptr, 0, nullptr, 0, nullptr, 0, 0, 0, &code));
}
