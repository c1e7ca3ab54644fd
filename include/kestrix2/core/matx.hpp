// Small matrices and vectors of a fixed size, held by value. Elements lie row by row in `val`.
#pragma once

#include <type_traits>
#include <utility>

#include "kestrix2/core/error.hpp"
#include "kestrix2/core/traits.hpp"

// Stands before loops over a few elements. GCC leaves them as loops at -O2, and pixels go through memory.
#ifdef __clang__
#define KX_UNROLLED
#else
#define KX_UNROLLED _Pragma("GCC unroll 4")
#endif

namespace kx {

// Element (i, j) is `val[i * n + j]`: in a 2 x 3 matrix, (1, 0) is `val[3]`. No index is checked
// against the sizes.
template <class T, int m, int n>
class Matx {
public:
    using value_type = T;
    static constexpr int rows = m, cols = n, channels = m * n;

    // Leaves all elements 0 through the initializer of `val`. `eye` and the shorter constructors
    // rely on that for the elements they don't set.
    constexpr Matx() = default;
    // Up to m * n numbers, converted like all elements; the rest is 0.
    template <class... V, class = std::enable_if_t<(sizeof...(V) > 0 && sizeof...(V) <= m * n) &&
                                                   (std::is_convertible_v<V, T> && ...)>>
    constexpr Matx(V... values) : val{saturate_cast<T>(values)...} {}
    // Reads m * n elements from `values`, which must hold that many; `row` passes a pointer into
    // the middle of another matrix.
    explicit constexpr Matx(const T* values) {
        for (int i = 0; i < channels; i++) val[i] = values[i];
    }

    static constexpr Matx all(T v) {
        Matx r;
        for (T& e : r.val) e = v;
        return r;
    }
    static constexpr Matx zeros() { return {}; }
    static constexpr Matx ones() { return all(1); }
    // The diagonal ends at the shorter side: 2 x 3 gives 1 0 0 and 0 1 0.
    static constexpr Matx eye() {
        Matx r;
        for (int i = 0; i < m && i < n; i++) r(i, i) = 1;
        return r;
    }

    constexpr const T& operator()(int row, int col) const { return val[row * n + col]; }
    constexpr T& operator()(int row, int col) { return val[row * n + col]; }
    // A single index runs along the rows, so in a 2 x 3 matrix 4 means (1, 1).
    constexpr const T& operator()(int i) const { return val[i]; }
    constexpr T& operator()(int i) { return val[i]; }
    constexpr const T* begin() const { return val; }
    constexpr const T* end() const { return val + channels; }
    constexpr T* begin() { return val; }
    constexpr T* end() { return val + channels; }

    // Implicit, so a matrix can be passed where one of another element type is expected. The
    // conversion between `Vec` types goes through here too.
    template <class U>
    constexpr operator Matx<U, m, n>() const {
        Matx<U, m, n> r;
        KX_UNROLLED
        for (int i = 0; i < channels; i++) r.val[i] = saturate_cast<U>(val[i]);
        return r;
    }
    constexpr Matx<T, 1, n> row(int i) const { return Matx<T, 1, n>(val + i * n); }
    constexpr Matx<T, m, 1> col(int j) const {
        Matx<T, m, 1> r;
        for (int i = 0; i < m; i++) r(i) = (*this)(i, j);
        return r;
    }
    constexpr Matx<T, n, m> t() const {
        Matx<T, n, m> r;
        for (int i = 0; i < m; i++)
            for (int j = 0; j < n; j++) r(j, i) = (*this)(i, j);
        return r;
    }
    constexpr T dot(const Matx& b) const {
        // The sum stays in the wide type and is converted to T once, after the last element, not
        // at each step.
        detail::Wide<T> s{};
        KX_UNROLLED
        for (int i = 0; i < channels; i++) s = detail::plus(s, detail::product(val[i], b.val[i]));
        return saturate_cast<T>(s);
    }
    template <class U, class = detail::IfRounded<T, U>>
    constexpr U dot(const Matx<U, m, n>& b) const {
        // With the operands swapped, this matrix is converted to elements of type U and the result
        // is a U. `IfRounded` must not hold for both orders of a pair of types, or the two calls
        // would go back and forth without end.
        return b.dot(*this);
    }
    // Element by element. Where this holds integers, only the products are rounded.
    template <class U>
    constexpr Matx mul(const Matx<U, m, n>& b) const {
        using Exact = std::conditional_t<std::is_integral_v<U>, U, double>;
        using Factor = std::conditional_t<std::is_integral_v<T>, Exact, T>;
        // `Factor` is what an element of `b` becomes before it multiplies. For integer T it is U
        // itself or, if U is a floating type, double, so that 0.5 is not made an integer first.
        // For floating T it is T.
        Matx r;
        KX_UNROLLED
        for (int i = 0; i < channels; i++) r.val[i] = detail::times(val[i], saturate_cast<Factor>(b.val[i]));
        return r;
    }
    // Takes arguments from which U can't be deduced, such as a list in braces. Naming `<T>`
    // selects the template; a plain `mul(b)` would call this overload again.
    constexpr Matx mul(const Matx& b) const { return mul<T>(b); }

    // Compares exactly, without a tolerance, so a matrix that holds NaN differs even from itself.
    friend constexpr bool operator==(const Matx& a, const Matx& b) {
        for (int i = 0; i < channels; i++)
            if (a.val[i] != b.val[i]) return false;
        return true;
    }
    friend constexpr bool operator!=(const Matx& a, const Matx& b) { return !(a == b); }

    T val[size_t(m * n)] = {};
};

// A column of n elements. It adds no data to its base, so passing it as a `Matx` loses nothing;
// `all` and `mul` are repeated here to return a `Vec`.
template <class T, int n>
class Vec : public Matx<T, n, 1> {
public:
    using Matx<T, n, 1>::Matx;
    constexpr Vec() = default;
    // Implicit, because functions of the base return a `Matx` that has to become a `Vec` again.
    constexpr Vec(const Matx<T, n, 1>& v) : Matx<T, n, 1>(v) {}
    template <class U>
    constexpr Vec(const Vec<U, n>& v) : Matx<T, n, 1>(v) {}

    static constexpr Vec all(T v) { return Matx<T, n, 1>::all(v); }

    constexpr const T& operator[](int i) const { return this->val[i]; }
    constexpr T& operator[](int i) { return this->val[i]; }

    constexpr Vec cross(const Vec& b) const {
        // Stands in the body, so it is checked only when `cross` is used and vectors of other
        // lengths still compile.
        static_assert(n == 3, "the cross product is one of three-element vectors");
        const T* a = this->val;
        // The second determinant takes element 2 before element 0, which gives its sign without a
        // negation. For (1, 0, 0) and (0, 1, 0) only the third, of 1, 0, 0, 1, is not 0.
        return {detail::determinant(a[1], a[2], b[1], b[2]), detail::determinant(a[2], a[0], b[2], b[0]),
                detail::determinant(a[0], a[1], b[0], b[1])};
    }
    template <class P, class U = detail::Finer<T, n, P>>
    constexpr Vec<U, n> cross(const P& b) const {
        // This vector takes the element type U first. If `b` is a `Vec<U, n>`, the call then
        // reaches the plain overload above and ends there.
        return Vec<U, n>(*this).cross(b);
    }

    template <class U>
    constexpr Vec mul(const Matx<U, n, 1>& b) const {
        return Matx<T, n, 1>::mul(b);
    }
    constexpr Vec mul(const Matx<T, n, 1>& b) const { return mul<T>(b); }
};

// Four numbers: a pixel value of up to four channels, a border, a color.
template <class T>
class Scalar_ : public Vec<T, 4> {
public:
    constexpr Scalar_() = default;
    // Sets the first element only: `Scalar(5)` is (5, 0, 0, 0). For four equal elements there is
    // `all`.
    constexpr Scalar_(T v0) : Vec<T, 4>(v0) {}
    constexpr Scalar_(T v0, T v1, T v2 = 0, T v3 = 0) : Vec<T, 4>(v0, v1, v2, v3) {}
    template <class U, int n, class = std::enable_if_t<n <= 4>>
    constexpr Scalar_(const Vec<U, n>& v) {
        // Elements from n on keep their 0, so a `Vec3b` of 1, 2, 3 becomes (1, 2, 3, 0).
        for (int i = 0; i < n; i++) this->val[i] = saturate_cast<T>(v[i]);
    }

    static constexpr Scalar_ all(T v) { return {v, v, v, v}; }
    // Looks at the last three elements only; a NaN among them gives false.
    constexpr bool isReal() const { return this->val[1] == 0 && this->val[2] == 0 && this->val[3] == 0; }
};
using Scalar = Scalar_<double>;

namespace detail {

// `f` gets the elements in pairs. Operators with one matrix pass it twice and ignore the second
// value. The result is a separate object, so `a = a + b` never reads an element already
// overwritten.
template <class M, class N, class F>
constexpr M eachElement(const M& a, const N& b, F f) {
    M r;
    KX_UNROLLED
    for (int i = 0; i < M::channels; i++) r.val[i] = f(a.val[i], b.val[i]);
    return r;
}

// Holds for a Matx and what is derived from it; for two of them, if both are the same Matx.
template <class T, int m, int n>
Matx<T, m, n> baseOf(const Matx<T, m, n>&);
// `baseOf` needs no body, as it is only named inside `decltype`, where deduction finds the `Matx`
// under a `Vec` or `Scalar_`. If there is none, or the two differ as for `Vec3b` and `Vec3i`, the
// operator drops out of overload resolution instead of causing an error.
template <class M, class N = M>
using IfMatx =
    std::enable_if_t<std::is_same_v<decltype(baseOf(std::declval<M>())), decltype(baseOf(std::declval<N>()))>, int>;

}  // namespace detail

// Element by element; the result is of the first operand's kind.
template <class M, class N, detail::IfMatx<M, N> = 0>
constexpr M operator+(const M& a, const N& b) {
    return detail::eachElement(a, b, [](auto x, auto y) { return detail::plus(x, y); });
}
template <class M, class N, detail::IfMatx<M, N> = 0>
constexpr M operator-(const M& a, const N& b) {
    return detail::eachElement(a, b, [](auto x, auto y) { return detail::minus(x, y); });
}
template <class M, detail::IfMatx<M> = 0>
constexpr M operator-(const M& a) {
    return detail::eachElement(a, a, [](auto x, auto) { return detail::minus(x); });
}
template <class M, class S, detail::IfMatx<M> = 0, class = std::enable_if_t<std::is_arithmetic_v<S>>>
constexpr M operator*(const M& a, S s) {
    // `s` keeps its own type up to the multiplication, so 0.5 is not converted to the element type
    // beforehand.
    return detail::eachElement(a, a, [s](auto x, auto) { return detail::times(x, s); });
}
template <class M, class S, detail::IfMatx<M> = 0, class = std::enable_if_t<std::is_arithmetic_v<S>>>
constexpr M operator*(S s, const M& a) {
    return a * s;
}
template <class M, class S, detail::IfMatx<M> = 0, class = std::enable_if_t<std::is_arithmetic_v<S>>>
constexpr M operator/(const M& a, S s) {
    return detail::eachElement(a, a, [s](auto x, auto) { return detail::over(x, s); });
}
// The pack always holds one N: it lets callers' own operators win.
template <
    class M, class... N,
    class = std::void_t<detail::IfMatx<M>, detail::IfMatx<N>..., decltype(std::declval<M>() + std::declval<N...>())>>
constexpr M& operator+=(M& a, const N&... b) {
    // With its one operand the fold is just `a + b`. `std::declval` takes a single type, so the
    // constraint turns down a pack of any other length.
    return a = (a + ... + b);
}
template <
    class M, class... N,
    class = std::void_t<detail::IfMatx<M>, detail::IfMatx<N>..., decltype(std::declval<M>() - std::declval<N...>())>>
constexpr M& operator-=(M& a, const N&... b) {
    return a = (a - ... - b);
}
template <class M, class S, detail::IfMatx<M> = 0, class = std::enable_if_t<std::is_arithmetic_v<S>>>
constexpr M& operator*=(M& a, S s) {
    // The product is stored as elements of `a` each time, so for integers two steps can differ
    // from one: 1 times 0.5 is no longer a half when it is then multiplied by 2.
    return a = a * s;
}
template <class M, class S, detail::IfMatx<M> = 0, class = std::enable_if_t<std::is_arithmetic_v<S>>>
constexpr M& operator/=(M& a, S s) {
    return a = a / s;
}

// The matrix product.
template <class T, int m, int l, int n>
constexpr Matx<T, m, n> operator*(const Matx<T, m, l>& a, const Matx<T, l, n>& b) {
    Matx<T, m, n> r;
    KX_UNROLLED
    for (int i = 0; i < m; i++) {
        KX_UNROLLED
        for (int j = 0; j < n; j++) {
            // As in `dot`, each sum is converted to T only when complete. Since `r` is separate
            // from both operands, `a = a * b` works for square matrices.
            detail::Wide<T> s{};
            KX_UNROLLED
            for (int k = 0; k < l; k++) s = detail::plus(s, detail::product(a(i, k), b(k, j)));
            r(i, j) = saturate_cast<T>(s);
        }
    }
    return r;
}
template <class T, int m, int n>
constexpr Vec<T, m> operator*(const Matx<T, m, n>& a, const Vec<T, n>& b) {
    // The cast selects the general product above; without it this overload would call itself
    // forever. The result is wrapped so that a matrix times a `Vec` stays a `Vec`.
    return Vec<T, m>(a * static_cast<const Matx<T, n, 1>&>(b));
}

// Square root of the sum of squares.
template <class T, int m, int n>
double norm(const Matx<T, m, n>& a) {
    double s = 0;
    // Elements become double before they are squared: 50000 as an int would overflow, as its
    // square is 2500000000.
    for (T v : a.val) s += double(v) * double(v);
    return std::sqrt(s);
}

// A whole matrix counts as one element with m * n channels, so `Matx23f` has 6.
template <class T, int m, int n>
struct DataType<Matx<T, m, n>> : DataTypeOf<T, m * n> {};
// Needed besides the one for `Matx`, since a partial specialization matches the type itself and
// not its base; the same goes for `Scalar_`.
template <class T, int n>
struct DataType<Vec<T, n>> : DataTypeOf<T, n> {};
template <class T>
struct DataType<Scalar_<T>> : DataTypeOf<T, 4> {};

using Vec2b = Vec<uchar, 2>;
using Vec3b = Vec<uchar, 3>;
using Vec4b = Vec<uchar, 4>;
using Vec2s = Vec<short, 2>;
using Vec3s = Vec<short, 3>;
using Vec4s = Vec<short, 4>;
using Vec2w = Vec<ushort, 2>;
using Vec3w = Vec<ushort, 3>;
using Vec4w = Vec<ushort, 4>;
using Vec2i = Vec<int, 2>;
using Vec3i = Vec<int, 3>;
using Vec4i = Vec<int, 4>;
using Vec2f = Vec<float, 2>;
using Vec3f = Vec<float, 3>;
using Vec4f = Vec<float, 4>;
using Vec6f = Vec<float, 6>;
using Vec2d = Vec<double, 2>;
using Vec3d = Vec<double, 3>;
using Vec4d = Vec<double, 4>;
using Vec6d = Vec<double, 6>;

using Matx22f = Matx<float, 2, 2>;
using Matx23f = Matx<float, 2, 3>;
using Matx33f = Matx<float, 3, 3>;
using Matx34f = Matx<float, 3, 4>;
using Matx44f = Matx<float, 4, 4>;
using Matx22d = Matx<double, 2, 2>;
using Matx23d = Matx<double, 2, 3>;
using Matx33d = Matx<double, 3, 3>;
using Matx34d = Matx<double, 3, 4>;
using Matx44d = Matx<double, 4, 4>;

}  // namespace kx

#undef KX_UNROLLED
