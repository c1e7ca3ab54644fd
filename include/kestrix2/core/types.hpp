// The small values that operations take and return: points, sizes, rectangles, ranges, scalars, criteria.
//
// All are plain aggregates of numbers, usable in constant expressions but for what has to be rounded.
// Conversions between element types saturate.
#pragma once

#include <algorithm>
#include <cmath>
#include <memory>
#include <string>

#include "kestrix2/core/defs.h"
#include "kestrix2/core/float16.hpp"
#include "kestrix2/core/saturate.hpp"

namespace kx {

using String = std::string;

// Ownership is shared: copies of a Ptr refer to one object, which is deleted with the last of
// them.
template <class T>
using Ptr = std::shared_ptr<T>;

// Forwards the arguments to a constructor of T, so temporaries are moved, not copied. The object
// and its reference count share one allocation.
template <class T, class... Args>
Ptr<T> makePtr(Args&&... args) {
    return std::make_shared<T>(std::forward<Args>(args)...);
}

// Results are cast back to T in the operators below because arithmetic on types narrower than int
// yields int, which braces refuse to narrow.
template <class T>
struct Complex {
    T re = 0, im = 0;

    constexpr Complex() = default;
    // Not explicit, so a plain number can stand where a complex one is expected; its imaginary
    // part is then 0.
    constexpr Complex(T re_, T im_ = 0) : re(re_), im(im_) {}

    constexpr Complex conj() const { return {re, T(-im)}; }
    friend constexpr bool operator==(Complex a, Complex b) { return a.re == b.re && a.im == b.im; }
    friend constexpr bool operator!=(Complex a, Complex b) { return !(a == b); }
    friend constexpr Complex operator+(Complex a, Complex b) { return {T(a.re + b.re), T(a.im + b.im)}; }
    friend constexpr Complex operator-(Complex a, Complex b) { return {T(a.re - b.re), T(a.im - b.im)}; }
    friend constexpr Complex operator-(Complex a) { return {T(-a.re), T(-a.im)}; }
    // (1 + 2i) * (3 + 4i): the real part is 3 - 8 = -5, the imaginary one 4 + 6 = 10.
    friend constexpr Complex operator*(Complex a, Complex b) {
        return {T(a.re * b.re - a.im * b.im), T(a.re * b.im + a.im * b.re)};
    }
    // Scales both parts directly, which takes two products where the complex operator above takes
    // four.
    friend constexpr Complex operator*(Complex a, T s) { return {T(a.re * s), T(a.im * s)}; }
    friend constexpr Complex operator*(T s, Complex a) { return a * s; }
    // Multiplies by the conjugate of b and by the inverse of its squared magnitude. For (-5 + 10i)
    // / (3 + 4i) the scale is 1 / 25 and the result (25 + 50i) / 25 = 1 + 2i. With floating-point
    // numbers, a divisor of 0 makes the scale infinite and both parts NaN for a finite a.
    friend constexpr Complex operator/(Complex a, Complex b) {
        const T scale = T(T(1) / (b.re * b.re + b.im * b.im));
        return {T((a.re * b.re + a.im * b.im) * scale), T((a.im * b.re - a.re * b.im) * scale)};
    }
};
using Complexf = Complex<float>;
using Complexd = Complex<double>;

// Declared ahead because Size_ and the helpers in detail name the point types before their
// definitions.
template <class T>
struct Point_;
template <class T>
struct Point3_;
// Matx and Vec are only declared in this header. Code that uses the conversions to Vec or the
// matrix products below needs their definitions too.
template <class T, int m, int n>
class Matx;
template <class T, int n>
class Vec;

namespace detail {

// Where fractions would be rounded to whole numbers first, or integers clamped to narrower ones.
template <class To, class From>
using IfRounded = std::enable_if_t<std::is_integral_v<To> &&
                                   (!std::is_integral_v<From> ||
                                    (sizeof(From) > sizeof(To) && (std::is_signed_v<From> || std::is_unsigned_v<To>)))>;

// The numberOf overloads have no body: they are named inside decltype only, to read the number
// type off an argument. The condition on n keeps a Point_ from matching where three numbers are
// wanted, and the reverse for Point3_.
template <int n, class T>
std::enable_if_t<n == 2, T> numberOf(const Point_<T>&);
template <int n, class T>
std::enable_if_t<n == 3, T> numberOf(const Point3_<T>&);
// Here n is part of the argument's type, so a vector of another length doesn't match.
template <int n, class T>
T numberOf(const Vec<T, n>&);

// The number type of P, a point or vector of n numbers, where they would be rounded to T's first.
template <class T, int n, class P, class U = decltype(numberOf<n>(std::declval<P>())), class = IfRounded<T, U>>
using Finer = U;

}  // namespace detail

// The compound operators of this type and of the points are written in terms of the binary ones,
// so both forms give the same result. Change the arithmetic in the binary ones.
template <class T>
struct Size_ {
    T width = 0, height = 0;

    constexpr Size_() = default;
    constexpr Size_(T width_, T height_) : width(width_), height(height_) {}
    // Explicit, so that a point isn't taken for a size by accident; Point_ has the same rule for
    // the way back.
    constexpr explicit Size_(const Point_<T>& p) : width(p.x), height(p.y) {}

    constexpr T area() const { return detail::times(width, height); }
    // One side at or below 0 is enough: 5 x 0 and -1 x 4 are both empty.
    constexpr bool empty() const { return width <= 0 || height <= 0; }
    // Implicit, and each side saturates by itself: 300 x 20 becomes 255 x 20 for uchar.
    template <class U>
    constexpr operator Size_<U>() const {
        return {saturate_cast<U>(width), saturate_cast<U>(height)};
    }

    constexpr Size_& operator+=(const Size_& s) { return *this = *this + s; }
    constexpr Size_& operator-=(const Size_& s) { return *this = *this - s; }
    // The unnamed template parameter takes this overload out of the choice for types that
    // detail::IfFactor rules out, instead of failing inside the body. IfDivisor does the same for
    // division.
    template <class U, class = detail::IfFactor<T, U>>
    constexpr Size_& operator*=(U s) {
        return *this = *this * s;
    }
    template <class U, class = detail::IfDivisor<T, U>>
    constexpr Size_& operator/=(U s) {
        return *this = *this / s;
    }
    friend constexpr bool operator==(const Size_& a, const Size_& b) {
        return a.width == b.width && a.height == b.height;
    }
    friend constexpr bool operator!=(const Size_& a, const Size_& b) { return !(a == b); }
    friend constexpr Size_ operator+(const Size_& a, const Size_& b) {
        return {detail::plus(a.width, b.width), detail::plus(a.height, b.height)};
    }
    friend constexpr Size_ operator-(const Size_& a, const Size_& b) {
        return {detail::minus(a.width, b.width), detail::minus(a.height, b.height)};
    }
    template <class U, class = detail::IfFactor<T, U>>
    friend constexpr Size_ operator*(const Size_& a, U s) {
        return {detail::times(a.width, s), detail::times(a.height, s)};
    }
    template <class U, class = detail::IfFactor<T, U>>
    friend constexpr Size_ operator*(U s, const Size_& a) {
        return a * s;
    }
    template <class U, class = detail::IfDivisor<T, U>>
    friend constexpr Size_ operator/(const Size_& a, U s) {
        return {detail::over(a.width, s), detail::over(a.height, s)};
    }
};
using Size2i = Size_<int>;
using Size2l = Size_<int64>;
using Size2f = Size_<float>;
using Size2d = Size_<double>;
using Size = Size2i;

// Needed ahead of its definition by Point_::inside, while Rect_ itself is built on Point_ and
// Size_.
template <class T>
struct Rect_;

template <class T>
struct Point_ {
    T x = 0, y = 0;

    constexpr Point_() = default;
    constexpr Point_(T x_, T y_) : x(x_), y(y_) {}
    constexpr explicit Point_(const Size_<T>& s) : x(s.width), y(s.height) {}
    // Implicit, as is the conversion back to Vec below, so points and two-element vectors can be
    // passed for one another. The numbers saturate to T.
    template <class U>
    constexpr Point_(const Vec<U, 2>& v) : x(saturate_cast<T>(v[0])), y(saturate_cast<T>(v[1])) {}

    template <class U>
    constexpr operator Point_<U>() const {
        return {saturate_cast<U>(x), saturate_cast<U>(y)};
    }
    template <class U>
    constexpr operator Vec<U, 2>() const {
        return {saturate_cast<U>(x), saturate_cast<U>(y)};
    }
    // Narrowed to T once, after the sum, not after each product. A result that T can't hold is
    // lost here: (200, 200) with itself gives 80000, too much for short, so use ddot there.
    constexpr T dot(const Point_& p) const {
        return saturate_cast<T>(detail::plus(detail::product(x, p.x), detail::product(y, p.y)));
    }
    // The coordinates become double before they are multiplied, so products of large integers
    // don't overflow int.
    constexpr double ddot(const Point_& p) const { return double(x) * double(p.x) + double(y) * double(p.y); }
    // The z coordinate of the product of two vectors in the plane: (1, 0) with (0, 1) gives 1, and
    // swapping them gives -1.
    constexpr double cross(const Point_& p) const { return double(x) * double(p.y) - double(y) * double(p.x); }
    // Chosen when converting p to this point's type would lose digits. The operands swap places so
    // that this point is converted instead: Point(1, 2) with Point2f(0.5, 0.5) gives 0.5 + 1 = 1.5
    // as float. The inner call ends in the plain overload, since going from T to U isn't a
    // rounding conversion.
    template <class P, class U = detail::Finer<T, 2, P>>
    constexpr U dot(const P& p) const {
        return Point_<U>(p).dot(*this);
    }
    // Without this overload p would be rounded to T on its way into the plain ddot. Here both
    // sides become double points first; cross below does the same.
    template <class P, class = detail::Finer<T, 2, P>>
    constexpr double ddot(const P& p) const {
        return Point_<double>(*this).ddot(p);
    }
    template <class P, class = detail::Finer<T, 2, P>>
    constexpr double cross(const P& p) const {
        return Point_<double>(*this).cross(p);
    }
    constexpr bool inside(const Rect_<T>& r) const { return r.contains(*this); }
    // For a rectangle of finer numbers than the point's: the point is converted, not the
    // rectangle. Point(1, 1) lies inside Rect2f(0.5, 0.5, 1, 1), whose edges are at 0.5 and 1.5.
    template <class U, class = detail::IfRounded<T, U>>
    constexpr bool inside(const Rect_<U>& r) const {
        return r.contains(*this);
    }

    constexpr Point_& operator+=(const Point_& p) { return *this = *this + p; }
    constexpr Point_& operator-=(const Point_& p) { return *this = *this - p; }
    template <class U, class = detail::IfFactor<T, U>>
    constexpr Point_& operator*=(U s) {
        return *this = *this * s;
    }
    template <class U, class = detail::IfDivisor<T, U>>
    constexpr Point_& operator/=(U s) {
        return *this = *this / s;
    }
    friend constexpr bool operator==(const Point_& a, const Point_& b) { return a.x == b.x && a.y == b.y; }
    friend constexpr bool operator!=(const Point_& a, const Point_& b) { return !(a == b); }
    friend constexpr Point_ operator+(const Point_& a, const Point_& b) {
        return {detail::plus(a.x, b.x), detail::plus(a.y, b.y)};
    }
    friend constexpr Point_ operator-(const Point_& a, const Point_& b) {
        return {detail::minus(a.x, b.x), detail::minus(a.y, b.y)};
    }
    friend constexpr Point_ operator-(const Point_& a) { return {detail::minus(a.x), detail::minus(a.y)}; }
    template <class U, class = detail::IfFactor<T, U>>
    friend constexpr Point_ operator*(const Point_& a, U s) {
        return {detail::times(a.x, s), detail::times(a.y, s)};
    }
    template <class U, class = detail::IfFactor<T, U>>
    friend constexpr Point_ operator*(U s, const Point_& a) {
        return a * s;
    }
    // The matrix product, of a square matrix a point again.
    template <class U, int m>
    friend constexpr auto operator*(const Matx<U, m, 2>& a, const Point_& p) {
        using W = std::common_type_t<T, U>;
        using Result = std::conditional_t<m == 2, Point_<W>, Vec<W, m>>;
        // Both factors are converted to the common type W first, so an integer point isn't
        // multiplied by a rounded matrix. The rows (0, -1) and (1, 0) take (1, 2) to (-2, 1). A 3
        // x 2 matrix gives a Vec of three numbers.
        return Result(Matx<W, m, 2>(a) * Vec<W, 2>(p));
    }
    template <class U, class = detail::IfDivisor<T, U>>
    friend constexpr Point_ operator/(const Point_& a, U s) {
        return {detail::over(a.x, s), detail::over(a.y, s)};
    }
};
using Point2i = Point_<int>;
using Point2l = Point_<int64>;
using Point2f = Point_<float>;
using Point2d = Point_<double>;
using Point = Point2i;

// Goes through ddot, so the length of an integer point is a double too: (3, 4) gives 5.
template <class T>
double norm(const Point_<T>& p) {
    return std::sqrt(p.ddot(p));
}

template <class T>
struct Point3_ {
    T x = 0, y = 0, z = 0;

    constexpr Point3_() = default;
    constexpr Point3_(T x_, T y_, T z_) : x(x_), y(y_), z(z_) {}
    // Explicit because it adds a coordinate; z is 0 unless given.
    constexpr explicit Point3_(const Point_<T>& p, T z_ = 0) : x(p.x), y(p.y), z(z_) {}
    template <class U>
    constexpr Point3_(const Vec<U, 3>& v)
        : x(saturate_cast<T>(v[0])), y(saturate_cast<T>(v[1])), z(saturate_cast<T>(v[2])) {}

    template <class U>
    constexpr operator Point3_<U>() const {
        return {saturate_cast<U>(x), saturate_cast<U>(y), saturate_cast<U>(z)};
    }
    template <class U>
    constexpr operator Vec<U, 3>() const {
        return {saturate_cast<U>(x), saturate_cast<U>(y), saturate_cast<U>(z)};
    }
    // As in Point_, the sum is narrowed to T once, at the end.
    constexpr T dot(const Point3_& p) const {
        using detail::plus, detail::product;
        return saturate_cast<T>(plus(plus(product(x, p.x), product(y, p.y)), product(z, p.z)));
    }
    constexpr double ddot(const Point3_& p) const {
        return double(x) * double(p.x) + double(y) * double(p.y) + double(z) * double(p.z);
    }
    // Gives a point of the same T, unlike Point_::cross, which gives a double. The pairs run in
    // the cyclic order yz, zx, xy; changing the order within a pair flips the sign. (1, 0, 0) with
    // (0, 1, 0) gives (0, 0, 1).
    constexpr Point3_ cross(const Point3_& p) const {
        return {detail::determinant(y, z, p.y, p.z), detail::determinant(z, x, p.z, p.x),
                detail::determinant(x, y, p.x, p.y)};
    }
    // The operands may swap places here, since a dot product doesn't depend on their order.
    template <class P, class U = detail::Finer<T, 3, P>>
    constexpr U dot(const P& p) const {
        return Point3_<U>(p).dot(*this);
    }
    template <class P, class = detail::Finer<T, 3, P>>
    constexpr double ddot(const P& p) const {
        return Point3_<double>(*this).ddot(p);
    }
    // Unlike dot, this converts the left operand and keeps the order, because swapping the
    // operands would negate the result.
    template <class P, class U = detail::Finer<T, 3, P>>
    constexpr Point3_<U> cross(const P& p) const {
        return Point3_<U>(*this).cross(p);
    }

    constexpr Point3_& operator+=(const Point3_& p) { return *this = *this + p; }
    constexpr Point3_& operator-=(const Point3_& p) { return *this = *this - p; }
    template <class U, class = detail::IfFactor<T, U>>
    constexpr Point3_& operator*=(U s) {
        return *this = *this * s;
    }
    template <class U, class = detail::IfDivisor<T, U>>
    constexpr Point3_& operator/=(U s) {
        return *this = *this / s;
    }
    friend constexpr bool operator==(const Point3_& a, const Point3_& b) {
        return a.x == b.x && a.y == b.y && a.z == b.z;
    }
    friend constexpr bool operator!=(const Point3_& a, const Point3_& b) { return !(a == b); }
    friend constexpr Point3_ operator+(const Point3_& a, const Point3_& b) {
        return {detail::plus(a.x, b.x), detail::plus(a.y, b.y), detail::plus(a.z, b.z)};
    }
    friend constexpr Point3_ operator-(const Point3_& a, const Point3_& b) {
        return {detail::minus(a.x, b.x), detail::minus(a.y, b.y), detail::minus(a.z, b.z)};
    }
    friend constexpr Point3_ operator-(const Point3_& a) {
        return {detail::minus(a.x), detail::minus(a.y), detail::minus(a.z)};
    }
    template <class U, class = detail::IfFactor<T, U>>
    friend constexpr Point3_ operator*(const Point3_& a, U s) {
        return {detail::times(a.x, s), detail::times(a.y, s), detail::times(a.z, s)};
    }
    template <class U, class = detail::IfFactor<T, U>>
    friend constexpr Point3_ operator*(U s, const Point3_& a) {
        return a * s;
    }
    // The matrix product, of a square matrix a point again.
    template <class U, int m>
    friend constexpr auto operator*(const Matx<U, m, 3>& a, const Point3_& p) {
        using W = std::common_type_t<T, U>;
        using Result = std::conditional_t<m == 3, Point3_<W>, Vec<W, m>>;
        return Result(Matx<W, m, 3>(a) * Vec<W, 3>(p));
    }
    template <class U, class = detail::IfDivisor<T, U>>
    friend constexpr Point3_ operator/(const Point3_& a, U s) {
        return {detail::over(a.x, s), detail::over(a.y, s), detail::over(a.z, s)};
    }
};
using Point3i = Point3_<int>;
using Point3f = Point3_<float>;
using Point3d = Point3_<double>;

// For (1, 2, 2) this is the root of 9, so 3.
template <class T>
double norm(const Point3_<T>& p) {
    return std::sqrt(p.ddot(p));
}

namespace detail {

// Has no result for equal types, which leaves them to the friend operators of the classes. For
// short and uchar it is int by the usual promotions, for int and float it is float.
template <class T, class U>
using Sum = std::enable_if_t<!std::is_same_v<T, U>, decltype(T() + U())>;
// Declared for decltype alone. Both arguments must be of one kind, so a Point_ and a Point3_ find
// no common sum.
template <class T, class U>
Point_<Sum<T, U>> sumOf(const Point_<T>&, const Point_<U>&);
template <class T, class U>
Point3_<Sum<T, U>> sumOf(const Point3_<T>&, const Point3_<U>&);
template <class T, class U, int n>
Vec<Sum<T, U>, n> sumOf(const Vec<T, n>&, const Vec<U, n>&);

}  // namespace detail

// Two points or vectors whose numbers differ are taken in the type of `T() + U()`. The pack always holds one B: it lets
// all operators win that callers write, those for any A and B too.
template <class A, class... B, class R = decltype(detail::sumOf(std::declval<A>(), std::declval<B>()...))>
constexpr R operator+(const A& a, const B&... b) {
    // Converts both sides to R and hands over to the operator for equal types: Point(1, 2) +
    // Point2f(0.5, 0.5) becomes Point2f(1.5, 2.5). The pack expands to a single argument.
    return R(a) + R(b...);
}
template <class A, class... B, class R = decltype(detail::sumOf(std::declval<A>(), std::declval<B>()...))>
constexpr R operator-(const A& a, const B&... b) {
    return R(a) - R(b...);
}

// Covers x to x + width - 1 and y to y + height - 1. Intersection `&`, smallest common rectangle `|`, shift `+ Point`,
// growth `+ Size`, and back with `-`.
template <class T>
struct Rect_ {
    T x = 0, y = 0, width = 0, height = 0;

    constexpr Rect_() = default;
    constexpr Rect_(T x_, T y_, T width_, T height_) : x(x_), y(y_), width(width_), height(height_) {}
    constexpr Rect_(const Point_<T>& org, const Size_<T>& sz) : Rect_(org.x, org.y, sz.width, sz.height) {}
    // Takes any two opposite corners in any order. The larger coordinates are the excluded edge:
    // (5, 1) and (2, 4) give x = 2, y = 1 and a size of 3 x 3.
    constexpr Rect_(const Point_<T>& a, const Point_<T>& b)
        : Rect_(std::min(a.x, b.x), std::min(a.y, b.y), detail::minus(std::max(a.x, b.x), std::min(a.x, b.x)),
                detail::minus(std::max(a.y, b.y), std::min(a.y, b.y))) {}

    constexpr Point_<T> tl() const { return {x, y}; }
    // The first point past the rectangle in both directions, not one that it contains. It is
    // expressed in T, whereas contains and `|` work out the far edges in detail::Wide<T>.
    constexpr Point_<T> br() const { return {detail::plus(x, width), detail::plus(y, height)}; }
    constexpr Size_<T> size() const { return {width, height}; }
    constexpr T area() const { return detail::times(width, height); }
    constexpr bool empty() const { return width <= 0 || height <= 0; }
    // The near edges belong to the rectangle, the far ones don't: Rect(2, 1, 3, 3) contains (2, 1)
    // and (4, 3) but not (5, 1). An empty rectangle contains no point, as no number is both at or
    // above x and below x + width.
    constexpr bool contains(const Point_<T>& p) const {
        using W = detail::Wide<T>;
        return x <= p.x && p.x < detail::plus<W>(x, width) && y <= p.y && p.y < detail::plus<W>(y, height);
    }
    // Keeps a fractional point from being rounded across an edge: Rect(0, 0, 2, 2) contains
    // Point2f(1.9f, 1), which would fall outside if 1.9 became 2.
    template <class U, class = detail::IfRounded<T, U>>
    constexpr bool contains(const Point_<U>& p) const {
        return Rect_<double>(*this).contains(Point_<double>(p));
    }
    // A Vec needs its own overload, because template deduction doesn't look through the conversion
    // from Vec to Point_.
    template <class U, class = detail::IfRounded<T, U>>
    constexpr bool contains(const Vec<U, 2>& p) const {
        return contains(Point_<U>(p));
    }
    // Each field is converted by itself, so rounding can move the far edge: x = 0.6 with width 0.6
    // ends at 1.2, but becomes x = 1 with width 1, which ends at 2.
    template <class U>
    constexpr operator Rect_<U>() const {
        return {saturate_cast<U>(x), saturate_cast<U>(y), saturate_cast<U>(width), saturate_cast<U>(height)};
    }

    friend constexpr bool operator==(const Rect_& a, const Rect_& b) {
        return a.x == b.x && a.y == b.y && a.width == b.width && a.height == b.height;
    }
    friend constexpr bool operator!=(const Rect_& a, const Rect_& b) { return !(a == b); }
    friend constexpr Rect_ operator+(const Rect_& r, const Point_<T>& p) {
        return {detail::plus(r.x, p.x), detail::plus(r.y, p.y), r.width, r.height};
    }
    friend constexpr Rect_ operator-(const Rect_& r, const Point_<T>& p) {
        return {detail::minus(r.x, p.x), detail::minus(r.y, p.y), r.width, r.height};
    }
    // The top left corner stays; the rectangle grows to the right and downwards.
    friend constexpr Rect_ operator+(const Rect_& r, const Size_<T>& s) {
        return {r.x, r.y, detail::plus(r.width, s.width), detail::plus(r.height, s.height)};
    }
    friend constexpr Rect_ operator-(const Rect_& r, const Size_<T>& s) {
        return {r.x, r.y, detail::minus(r.width, s.width), detail::minus(r.height, s.height)};
    }
    // Widths are counted from the common corner: a far edge need not be a T.
    friend constexpr Rect_ operator&(const Rect_& a, const Rect_& b) {
        // Tested first because a width or height at or below 0 describes no area to intersect.
        if (a.empty() || b.empty()) return {};
        using detail::minus;
        const T x1 = std::max(a.x, b.x), y1 = std::max(a.y, b.y);
        // For (0, 0, 5, 5) and (3, 2, 10, 2) the common corner is (3, 2). The width is min(5 - 3,
        // 10 - 0) = 2 and the height min(5 - 2, 2 - 0) = 2.
        const Rect_ r(x1, y1, std::min(minus(a.width, minus(x1, a.x)), minus(b.width, minus(x1, b.x))),
                      std::min(minus(a.height, minus(y1, a.y)), minus(b.height, minus(y1, b.y))));
        // Rectangles that don't meet leave a width or height at or below 0. Returning zeros for
        // them makes all empty intersections compare equal.
        return r.empty() ? Rect_() : r;
    }
    friend constexpr Rect_ operator|(const Rect_& a, const Rect_& b) {
        // An empty rectangle adds nothing, wherever its corner lies. If both are empty, b comes
        // back with its fields unchanged.
        if (a.empty()) return b;
        if (b.empty()) return a;
        using detail::plus;
        using W = detail::Wide<T>;
        const W x1 = std::min(a.x, b.x), y1 = std::min(a.y, b.y);
        // Worked out in W and saturated to T on return. (0, 0, 2, 2) and (5, 5, 1, 1) give far
        // edges at 6, so (0, 0, 6, 6), which also covers points of neither.
        return Rect_<W>(x1, y1, detail::minus(std::max(plus<W>(a.x, a.width), plus<W>(b.x, b.width)), x1),
                        detail::minus(std::max(plus<W>(a.y, a.height), plus<W>(b.y, b.height)), y1));
    }
    constexpr Rect_& operator&=(const Rect_& r) { return *this = *this & r; }
    constexpr Rect_& operator|=(const Rect_& r) { return *this = *this | r; }
    constexpr Rect_& operator+=(const Point_<T>& p) { return *this = *this + p; }
    constexpr Rect_& operator-=(const Point_<T>& p) { return *this = *this - p; }
    constexpr Rect_& operator+=(const Size_<T>& s) { return *this = *this + s; }
    constexpr Rect_& operator-=(const Size_<T>& s) { return *this = *this - s; }
};
using Rect2i = Rect_<int>;
using Rect2f = Rect_<float>;
using Rect2d = Rect_<double>;
using Rect = Rect2i;

// A rectangle turned about its centre, clockwise in image coordinates, by `angle` degrees.
struct RotatedRect {
    Point2f center;
    // The side lengths, which the turn doesn't change; this isn't the size of an upright box
    // around the rectangle.
    Size2f size;
    float angle = 0;

    constexpr RotatedRect() = default;
    constexpr RotatedRect(const Point2f& center_, const Size2f& size_, float angle_)
        : center(center_), size(size_), angle(angle_) {}
};

// Half-open index range; `all()` stands for a whole dimension.
struct Range {
    int start = 0, end = 0;

    constexpr Range() = default;
    constexpr Range(int start_, int end_) : start(start_), end(end_) {}

    // A marker, not bounds to calculate with: its length doesn't fit in an int. Compare with it
    // before asking for size().
    static constexpr Range all() { return {INT_MIN, INT_MAX}; }
    constexpr int size() const { return detail::minus(end, start); }
    // Equal ends alone count as empty. A range with its end before its start, such as (5, 3),
    // isn't empty by this test, though its size is -2.
    constexpr bool empty() const { return start == end; }
    friend constexpr bool operator==(const Range& a, const Range& b) { return a.start == b.start && a.end == b.end; }
    friend constexpr bool operator!=(const Range& a, const Range& b) { return !(a == b); }
    friend constexpr Range operator+(const Range& r, int d) {
        return {detail::plus(r.start, d), detail::plus(r.end, d)};
    }
    friend constexpr Range operator-(const Range& r, int d) {
        return {detail::minus(r.start, d), detail::minus(r.end, d)};
    }
    // The outer max keeps ranges that don't meet from coming out reversed: (0, 3) and (5, 8) give
    // first = 5 and an end of max(5, 3) = 5, which is empty. Intersecting with all() leaves an
    // ordered range as it is.
    friend constexpr Range operator&(const Range& a, const Range& b) {
        const int first = std::max(a.start, b.start);
        return {first, std::max(first, std::min(a.end, b.end))};
    }
};

// When an iterative method stops: after `maxCount` steps, once it moves by less than `epsilon`, or whichever is first.
struct TermCriteria {
    // Bits that can be combined: COUNT + EPS is 3, which asks for both tests. MAX_ITER is a second
    // name for COUNT.
    enum Type { COUNT = 1, MAX_ITER = COUNT, EPS = 2 };

    // With 0 no criterion is chosen, so a default object isn't valid.
    int type = 0;
    int maxCount = 0;
    double epsilon = 0;

    constexpr TermCriteria() = default;
    constexpr TermCriteria(int type_, int maxCount_, double epsilon_)
        : type(type_), maxCount(maxCount_), epsilon(epsilon_) {}
    constexpr bool isValid() const {
        // A number differs from itself only if it is NaN, so this rejects a NaN epsilon and lets 0
        // and negative ones pass.
        const bool count = (type & COUNT) && maxCount > 0, eps = (type & EPS) && !(epsilon != epsilon);
        // One usable criterion is enough. Type 3 with maxCount 0 and epsilon 0.01 is valid through
        // epsilon alone, so a caller still has to check the count before relying on it.
        return count || eps;
    }
};

}  // namespace kx
