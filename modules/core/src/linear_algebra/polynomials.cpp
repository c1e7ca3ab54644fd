// Roots of polynomials, in double precision whatever the arrays hold.
#include <algorithm>
#include <cmath>
#include <utility>

#include "core/src/numbers/elementary.hpp"
#include "kestrix2/core/mathfuncs.hpp"
#include "kestrix2/core/memory.hpp"

namespace kx {

namespace {

// The roots of a x^2 + b x + c, or of what is left of it without its first terms; -1 if nothing is.
int solveQuadratic(double a, double b, double c, double* x) {
    if (a == 0) {
        if (b == 0) return c == 0 ? -1 : 0;
        x[0] = -c / b;
        return 1;
    }
    double d = std::fma(b, b, c * (a * -4));
    if (std::abs(d) < 4 * DBL_EPSILON * b * b) d = 0;  // rounding may have made it from 0
    if (d < 0) return 0;
    const double s = std::sqrt(d), q1 = (s - b) * 0.5, q2 = (b + s) * -0.5;
    const double q = std::abs(q1) > std::abs(q2) ? q1 : q2;
    x[0] = q / a;
    x[1] = q == 0 ? 0 : c / q;
    return d > 0 ? 2 : 1;
}

// The roots of x^3 + a x^2 + b x + c.
int solveMonicCubic(double a, double b, double c, double* x) {
    constexpr double pi = 3.141592653589793, eps = 2 * DBL_EPSILON;
    const int size = std::max({std::ilogb(a), std::ilogb(b) / 2, std::ilogb(c) / 3});
    if (std::abs(size) > 165 && std::abs(size) < 1100) {  // sixth powers would leave the range of doubles
        const int n = solveMonicCubic(std::scalbn(a, -size), std::scalbn(b, -2 * size), std::scalbn(c, -3 * size), x);
        for (int i = 0; i < 3; i++) x[i] = std::scalbn(x[i], size);
        return n;
    }
    const double P = std::fma(a, a, b * -3), U = std::fma(c, 27., std::fma(a * (2 * a), a, -9 * a * b));
    const double Q = P * (1. / 9), R = U * (1. / 54), Q3 = Q * (Q * Q);
    // How many there are is told by the sign of `d`. Whole numbers leave it exact; what rounding may have made of 0 is
    // 0.
    const double ofP = eps * (a * a + std::abs(3 * b)),
                 ofU = eps * (std::abs(a) * (2 * a * a + std::abs(9 * b)) + std::abs(27 * c));
    if (std::abs(P) < ofP && std::abs(U) < ofU) {
        x[0] = a / -3;
        return 1;
    }
    double d = 4 * P * P * P - U * U;
    if (std::abs(d) < 12 * P * P * ofP + 2 * std::abs(U) * ofU) d = 0;
    if (d > 0) {
        const double angle = math::acos(std::clamp(R / std::sqrt(Q3), -1., 1.)) * (1. / 3), length = -2 * std::sqrt(Q),
                     center = a * (-1. / 3);
        for (int i = 0; i < 3; i++) x[i] = std::fma(length, math::cos(angle + i * (2 * pi / 3)), center);
        return 3;
    }
    if (d < 0) {
        double e = math::pow(std::abs(R) + std::sqrt(std::max(std::fma(R, R, -Q3), 0.)), 1. / 3);
        if (R > 0) e = -e;
        x[0] = std::fma(-a, 1. / 3, e + Q / e);
        return 1;
    }
    const double center = a / 3, e = std::copysign(math::pow(std::abs(R), 1. / 3), R);
    x[0] = std::fma(e, -2., -center);
    x[1] = e - center;
    if (x[0] != x[1]) return 2;
    x[1] = 0;
    return 1;
}

// Whether some roots of x^3 + a x^2 + b x + c are so much larger than others that these get lost in the closed form.
bool isSpread(double a, double b, double c) {
    const double largest = std::max(std::abs(a), std::sqrt(std::abs(b)));
    if (c != 0) return std::abs(c) < 1e-6 * largest * largest * largest;
    return b != 0 && std::abs(b) < 1e-3 * a * a;
}

// Then the largest or the smallest root stands apart: it is about the quotient of the two coefficients at its end, and
// closer still if the other terms join these. The others are those of the polynomial without it. They come in the order
// of the closed form.
int solveSpreadCubic(const double* a, double* x) {
    const bool isLarge = a[1] * a[1] > 8 * std::abs(a[0] * a[2]);
    double root = isLarge ? -a[1] / a[0] : -a[3] / a[2];
    for (int i = 0; i < 50; i++) {
        const double next =
            isLarge ? -(a[1] + (a[2] + a[3] / root) / root) / a[0] : -a[3] / (a[2] + (a[1] + a[0] * root) * root);
        if (next == std::exchange(root, next)) break;
    }
    x[0] = root + 0.;  // without the sign of -0
    x[1] = x[2] = 0;
    const double b = std::fma(a[0], root, a[1]);
    const int others = isLarge ? solveQuadratic(-a[0] * root, a[2] + a[3] / root, a[3], x + 1)
                               : solveQuadratic(a[0], b, std::fma(b, root, a[2]), x + 1);
    if (others == 1) x[2] = 0;  // twice the same
    if (others == 2) {
        std::sort(x, x + 3);
        std::swap(x[1], x[2]);
    }
    return 1 + others;
}

int solveRealCubic(const double* a, double* x) {
    const double scale = 1 / a[0], b = a[1] * scale, c = a[2] * scale, d = a[3] * scale;
    if (a[0] == 0 || std::isinf(b)) return solveQuadratic(a[1], a[2], a[3], x);
    const int n = solveMonicCubic(b, c, d, x);
    if (!isSpread(b, c, d)) return n;
    double exact[3];
    const int count = solveSpreadCubic(a, exact);
    const auto isNear = [](double v, double w) { return std::abs(v - w) <= 1e-10 * std::abs(w); };
    if (n != count || n == 2 || !std::equal(x, x + n, exact, isNear)) std::copy_n(exact, 3, x);
    return count;
}

// Products and quotients with fused steps.
Complexd times(Complexd a, Complexd b) {
    return {std::fma(a.re, b.re, -(a.im * b.im)), std::fma(a.re, b.im, a.im * b.re)};
}
Complexd over(Complexd a, Complexd b) {
    const double scale = 1 / std::fma(b.re, b.re, b.im * b.im);
    return {std::fma(a.re, b.re, b.im * a.im) * scale, std::fma(b.re, a.im, -(a.re * b.im)) * scale};
}
double sizeOf(Complexd a) { return std::abs(a.re) + std::abs(a.im); }
// For divisors whose square leaves the range of doubles. Apart from `over`, which would be slower with it.
[[gnu::noinline]] Complexd overExtreme(Complexd a, Complexd b) {
    const double size = sizeOf(b), unit = std::isnormal(size) ? std::scalbn(1, -std::ilogb(size)) : 1;
    return over({a.re * unit, a.im * unit}, {b.re * unit, b.im * unit});
}
double length(Complexd a) { return std::sqrt(std::fma(a.re, a.re, a.im * a.im)); }

double exponentOf(Complexd a) { return std::isnormal(sizeOf(a)) ? std::ilogb(sizeOf(a)) : -INFINITY; }

// The largest root of c[0] + c[1] x + ... + c[n] x^n lies at about 2 to this power.
double findReach(const Complexd* c, int n) {
    double reach = -INFINITY;
    for (int i = 0; i < n; i++) reach = std::max(reach, (exponentOf(c[i]) - exponentOf(c[n])) / (n - i));
    return reach;
}

// The degree of such a polynomial, m at the most. Small leading coefficients are left out, unless those between them
// and the constant are as small, or they count where the largest root of the others lies.
int findDegree(const Complexd* c, int m) {
    int n = m;
    for (; n > 1; n--) {
        double largest = 0;
        for (int i = 1; i < n; i++) largest = std::max(largest, sizeOf(c[i]));
        if (sizeOf(c[n]) > DBL_EPSILON * std::min(largest, 1.)) break;
    }
    for (int i = n + 1; i <= m; i++)
        if (exponentOf(c[i]) - exponentOf(c[n]) + (i - n) * findReach(c, n) > -40) n = i;
    return n;
}

// Every root estimate moves by the polynomial's value there, divided by the product of its distances to the others
// (Weierstrass); the next one already sees where it went. They begin as the powers of `start`. Returns by how much the
// last round still moved one.
double findRoots(const Complexd* c, int n, Complexd* x, Complexd start, int rounds) {
    Complexd power = 1;
    for (int i = 0; i < n; i++, power = times(power, start)) x[i] = power;
    double moved = 0;
    for (; rounds > 0; rounds--) {
        moved = 0;
        for (int i = 0; i < n; i++) {
            const Complexd p = x[i];
            Complexd value = c[n], distances = c[n];
            for (int j = 0; j < n; j++) {
                const Complexd distance = p - x[j];
                if (j != i && distance != Complexd()) distances = times(distances, distance);
                value = times(value, p) + c[n - 1 - j];
            }
            const double size = sizeOf(distances);
            const Complexd step =
                0x1p-510 < size && size < 0x1p510 ? over(value, distances) : overExtreme(value, distances);
            x[i] = p - step;
            moved = std::max(moved, length(step));
        }
        if (!(moved > 0)) break;
    }
    return moved;
}

}  // namespace

int solveCubic(InputArray _coeffs, OutputArray _roots) {
    const Mat coeffs = _coeffs.getMat();
    const int ctype = coeffs.type(), given = static_cast<int>(coeffs.total());
    KX_Assert(ctype == KX_32F || ctype == KX_64F);
    KX_Check(coeffs.dims <= 2 && (coeffs.rows == 1 || coeffs.cols == 1) && (given == 3 || given == 4),
             "(coeffs.size() == Size(n0, 1) || coeffs.size() == Size(n0+1, 1) || "
             "coeffs.size() == Size(1, n0) || coeffs.size() == Size(1, n0+1))");
    double a[4] = {1};
    for (int i = 0; i < given; i++) a[4 - given + i] = ctype == KX_32F ? coeffs.at<float>(i) : coeffs.at<double>(i);

    double x[3] = {};
    const int n = solveRealCubic(a, x);

    _roots.create(3, 1, ctype, -1, true, _OutputArray::DEPTH_MASK_FLT);
    Mat roots = _roots.getMat();
    Mat(roots.rows, roots.cols, KX_64F, x).convertTo(roots, roots.type());
    return n;
}

double solvePoly(InputArray _coeffs, OutputArray _roots, int maxIters) {
    const Mat coeffs0 = _coeffs.getMat();
    const int ctype = coeffs0.type(), cn = coeffs0.channels();
    KX_Assert(KX_MAT_DEPTH(ctype) >= KX_32F && KX_MAT_CN(ctype) <= 2);
    KX_Check(!coeffs0.empty() && (coeffs0.rows == 1 || coeffs0.cols == 1), "coeffs0.rows == 1 || coeffs0.cols == 1");
    const int m = coeffs0.rows + coeffs0.cols - 2;

    AutoBuffer<Complexd, 108> buffer(3 * m + 3);
    Complexd *const given = buffer.data(), *const c = given + m + 1, *const x = c + m + 1;
    std::fill_n(given, 3 * m + 3, Complexd());
    if (cn == 2) {
        coeffs0.convertTo(Mat(coeffs0.rows, coeffs0.cols, KX_64FC2, given), KX_64F);
    } else {
        double* const re = &x->re;
        coeffs0.convertTo(Mat(coeffs0.rows, coeffs0.cols, KX_64F, re), KX_64F);
        for (int i = 0; i <= m; i++) given[i].re = re[i];
    }

    const int n = findDegree(given, m);
    // The squares of the coefficients shall not leave the range of doubles, so these are scaled, and x if it must be.
    const double constant = sizeOf(given[0]), leading = sizeOf(given[n]);
    const int scale = std::isnormal(leading) ? std::ilogb(leading) : 0;
    int unit = 0;
    const int rounds = maxIters > 0 ? maxIters : 1000;
    const auto estimate = [&] {
        for (int i = 0; i <= n; i++) {
            const int power = (i - n) * unit - scale;
            c[i] = {std::scalbn(given[i].re, power), std::scalbn(given[i].im, power)};
        }
        return findRoots(c, n, x, {1, 1}, rounds);
    };
    const auto isFinite = [&] { return std::all_of(x, x + n, [](Complexd z) { return std::isfinite(sizeOf(z)); }); };
    std::fill_n(x, m + 1, Complexd());
    double moved = estimate();
    // On the way to tiny roots, the rounds would run out.
    const bool areTiny = constant != 0 && constant / leading < 0x1p-550;
    if ((areTiny || !isFinite()) && std::isfinite(findReach(given, n))) {
        unit = static_cast<int>(std::floor(findReach(given, n)));
        moved = estimate();
    }
    // Estimates that lie alike to two roots never choose one, and two may find the same one, which changes their sum:
    // others do better.
    double largest = 0;
    for (int i = 0; i < n; i++) largest = std::max(largest, length(x[i]));
    const auto error = [&](const Complexd* found, double step) {
        Complexd sum = over(c[n - 1], c[n]);
        for (int i = 0; i < n; i++) sum = sum + found[i];
        return std::max(length(sum), step);
    };
    // A few rounds, as a caller may ask for, tell nothing yet.
    if (const double first = n > 1 && rounds >= 20 ? error(x, moved) : 0; !(first <= 1e-3 * std::max(largest, 1e-30))) {
        AutoBuffer<Complexd, 36> others(n);
        const double step = findRoots(c, n, others.data(), {0.4, 0.9}, rounds);
        if (error(others.data(), step) < first || !isFinite()) {
            moved = step;
            std::copy_n(others.data(), n, x);
        }
    }
    if (unit != 0)
        for (int i = 0; i < n; i++) x[i] = {std::scalbn(x[i].re, unit), std::scalbn(x[i].im, unit)};
    if (cn == 1)
        for (int i = 0; i < n; i++)
            if (std::abs(x[i].im) < 1e-100) x[i].im = 0;

    _roots.create(m, 1, KX_MAKETYPE(KX_MAT_DEPTH(ctype), 2), -1, true, _OutputArray::DEPTH_MASK_FLT);
    Mat roots = _roots.getMat();
    if (m > 0) Mat(roots.rows, roots.cols, KX_64FC2, x).convertTo(roots, roots.type());
    return std::scalbn(moved, unit);
}

}  // namespace kx
