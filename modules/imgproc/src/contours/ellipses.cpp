// Ellipses that fit points.
//
// Points are taken from their centroid. Where they spread far or hardly, they are scaled by a power of two before: the
// limits that tell a degenerate ellipse are absolute. What lies on no ellipse gets the box from end to end.
#include <cmath>
#include <numbers>
#include <optional>

#include "core/src/numbers/elementary.hpp"
#include "core/src/system/room.hpp"
#include "imgproc/src/contours/points.hpp"
#include "kestrix2/core/linear_algebra.hpp"
#include "kestrix2/core/norm.hpp"
#include "kestrix2/imgproc/contours.hpp"

namespace kx {

namespace {

constexpr double degrees = 180 / std::numbers::pi;

struct CentredPoints {
    CentredPoints(const Mat& mat, const char* self) {
        const PointList points(mat, self, "n >= 0 && (depth == KX_32F || depth == KX_32S)");
        n = points.size();
        KX_RequireIn(self, n >= 5, Error::BadSize, "There should be at least 5 points to fit the ellipse");
        for (int i = 0; i < n; i++) centroid += points[i];
        centroid = Point2f(centroid.x / n, centroid.y / n);
        Point2d sum;
        for (int i = 0; i < n; i++) {
            const Point2d p = points[i] - centroid;
            all.push_back(p);
            sum += p;
            reach = std::max({reach, std::abs(p.x), std::abs(p.y)});
        }
        if (norm(sum) > 1e-4 * n * reach) {  // a sum of floats, far from 0
            offset = sum * (1. / n);
            for (int i = 0; i < n; i++) all[i] = points.exact(i) - Point2d(centroid) - offset;
        }
        if ((reach > 2000 || (reach < 1 && reach > 0)) && std::isfinite(reach)) {
            int bits = 0;
            std::frexp(reach / 2000, &bits);
            unit = std::ldexp(1, bits);
            reach /= unit;
            for (Point2d& p : all) p = p * (1 / unit);
        }
        box = boxAround();
    }

    // The ellipse around a centre, with half its width and height and the angle for each order of the two.
    RotatedRect ellipse(Point2d centre, double a, double b, double angle, double swapped) const {
        const float width = static_cast<float>(2 * a * unit), height = static_cast<float>(2 * b * unit);
        const Point2f c = centroid + Point2f(centre * unit + offset);
        if (width > height) return {c, Size2f(height, width), static_cast<float>(swapped)};
        return {c, Size2f(width, height), static_cast<float>(angle)};
    }

    // From end to end along the axis on which the points spread most, and across it.
    RotatedRect boxAround() const {
        double xx = 0, xy = 0, yy = 0;
        for (const auto& [x, y] : all) {
            xx += x * x;
            xy += x * y;
            yy += y * y;
        }
        const double angle = math::atan2(2 * xy, xx - yy) / 2;
        const Point2d along(math::cos(angle), math::sin(angle)), across(-along.y, along.x);
        const auto place = [&](const Point2d& p) { return Point2d(p.dot(along), p.dot(across)); };
        Point2d low = place(all[0]), high = low;
        for (const Point2d& p : all) {
            const Point2d q = place(p);
            low = {std::min(low.x, q.x), std::min(low.y, q.y)};
            high = {std::max(high.x, q.x), std::max(high.y, q.y)};
        }
        const Point2d middle = (low + high) * 0.5, half = (high - low) * 0.5;
        return ellipse(along * middle.x + across * middle.y, half.x, half.y, std::fmod(angle * degrees + 180, 180),
                       std::fmod(angle * degrees + 90, 180));
    }

    bool onLine() const { return !(box.size.width > 1e-4f * box.size.height); }
    // What is 100 times larger is no ellipse, and neither are two lines that meet far away.
    bool mayLieOn(const RotatedRect& r) const {
        const float length = box.size.height;
        return r.size.height <= 100 * length && r.size.height <= 3 * length + 30 * r.size.width;
    }

    // The means of the products of x * x, x * y, y * y, x, y and 1 with each other.
    Mat moments() const {
        Mat_<double> design(n, 6), m;
        for (int i = 0; i < n; i++) {
            const auto [x, y] = all[i];
            const double row[] = {x * x, x * y, y * y, x, y, 1};
            std::copy_n(row, 6, design[i]);
        }
        mulTransposed(design, m, true);
        return m * (1. / n);
    }

    int n = 0;
    Point2f centroid;
    Point2d offset;  // of the true mean from it
    double unit = 1, reach = 0;
    LargeVector<Point2d> all;
    RotatedRect box;
};

Mat leastSquares(const Mat& a, double value) {
    Mat x;
    solve(a, Mat(a.rows, 1, KX_64F, Scalar(value)), x, DECOMP_SVD);
    return x;
}

// Nothing if the conic that fits best is no ellipse.
std::optional<RotatedRect> fitBySquares(const CentredPoints& points) {
    Mat_<double> conic(points.n, 5), axes(points.n, 3);
    for (int i = 0; i < points.n; i++) {
        const auto [x, y] = points.all[i];
        const double row[] = {-x * x, -y * y, -x * y, x, y};
        std::copy_n(row, 5, conic[i]);
    }
    // The whole conic tells the centre; a second fit around that the axes.
    Mat_<double> g = leastSquares(conic, 10000), centre;
    if (!(4 * g(0, 0) * g(1, 0) > g(2, 0) * g(2, 0))) return {};
    solve(Mat_<double>{{2 * g(0, 0), g(2, 0)}, {g(2, 0), 2 * g(1, 0)}}, g.rowRange(3, 5), centre, DECOMP_SVD);
    const Point2d c(centre(0, 0), centre(1, 0));
    for (int i = 0; i < points.n; i++) {
        const auto [x, y] = points.all[i] - c;
        const double row[] = {x * x, y * y, x * y};
        std::copy_n(row, 3, axes[i]);
    }
    g = leastSquares(axes, 1);
    const double g0 = g(0, 0), g1 = g(1, 0), g2 = g(2, 0);
    // Coefficients shrink with the square of the size.
    const double limit =
        std::min(1e-8, 1e-4 * std::max(std::abs(g0) + std::abs(g1), 1 / (points.reach * points.reach)));
    const double tilt = -0.5 * math::atan2(g2, g1 - g0);
    const double t = std::abs(g2) > limit ? g2 / math::sin(-2 * tilt) : g1 - g0;
    const RotatedRect r =
        points.ellipse(c, std::sqrt(2 / (g0 + g1 - t)), std::sqrt(2 / (g0 + g1 + t)), 0, 90 + tilt * degrees);
    return points.mayLieOn(r) ? std::optional(r) : std::nullopt;
}

// a * x^2 + b * x * y + c * y^2 + d * x + e * y + f = 0
struct Conic {
    // `turn` makes an angle of one order into that of the other.
    template <class Turn>
    RotatedRect box(const CentredPoints& points, Turn turn) const {
        const double u = c * d * d - b * d * e + a * e * e + b * b * f - 4 * a * c * f;
        const double l1 = std::sqrt(b * b + (a - c) * (a - c)), l2 = a + c, l3 = b * b - 4 * a * c;
        const Point2d centre((2 * c * d - b * e) / l3, (2 * a * e - b * d) / l3);
        const double half = std::numbers::pi / 2;
        const double angle = (b != 0 ? half + 0.5 * math::atan2(b, a - c) : a < c ? 0 : half) * degrees;
        return points.ellipse(centre, std::sqrt(2 * u / ((l1 - l2) * l3)), std::sqrt(-2 * u / ((l1 + l2) * l3)),
                              std::fmod(angle, 180), turn(angle + 90));
    }

    double a, b, c, d, e, f;
};

bool isRegular(const Mat& m) { return std::abs(determinant(m)) > 1e-10; }

RotatedRect fitDirect(const CentredPoints& points) {
    const Mat_<double> m = points.moments();
    const Mat squares = m(Rect(0, 0, 3, 3)), mixed = m(Rect(3, 0, 3, 3)), lines = m(Rect(3, 3, 3, 3));
    // The best linear terms for given square ones.
    Mat inverse;
    invert(lines, inverse);
    const Mat_<double> linear = inverse * mixed.t() * -1, reduced = squares + mixed * linear;
    Mat_<double> problem(3, 3), vectors, values;
    for (int j = 0; j < 3; j++) {
        problem(0, j) = reduced(2, j) / 2;
        problem(1, j) = -reduced(1, j);
        problem(2, j) = reduced(0, j) / 2;
    }
    if (!isRegular(problem))
        if (const auto r = fitBySquares(points)) return *r;
    eigenNonSymmetric(problem, values, vectors);
    double condition[3];
    for (int i = 0; i < 3; i++) condition[i] = 4 * vectors(i, 0) * vectors(i, 2) - vectors(i, 1) * vectors(i, 1);
    const int i = static_cast<int>(std::max_element(condition, condition + 3) - condition);
    int sign = 1;
    for (int j = 0; j < 3; j++)
        if (vectors(i, j) < 0) sign = -sign;
    const Mat_<double> p = vectors.row(i).t() * (sign / norm(vectors.row(i))), rest = linear * p;
    const Conic conic = {p(0, 0), p(1, 0), p(2, 0), rest(0, 0), rest(1, 0), rest(2, 0)};
    const RotatedRect r = conic.box(points, [](double angle) { return std::fmod(angle, 180); });
    // Between two parallel lines no ellipse is the best one, which a double eigenvalue shows.
    const bool isBest = std::count(values.begin(), values.end(), values(i, 0)) == 1;
    return isBest && points.mayLieOn(r) ? r : fitBySquares(points).value_or(points.box);
}

RotatedRect fitBest(const CentredPoints& points) {
    const auto r = fitBySquares(points);
    return r ? *r : fitDirect(points);
}

RotatedRect fitByMeanSquares(const CentredPoints& points) {
    const Mat_<double> m = points.moments();
    const double a = m(0, 5), b = m(1, 5), c = m(2, 5), s = a + c, d = a * c - b * b;
    Mat_<double> problem(5, 5), vectors, values;
    for (int j = 0; j < 5; j++) {
        const double r0 = m(0, j), r1 = m(1, j), r2 = m(2, j), e = j < 3 ? s * d * m(j, 5) : 0;
        problem(0, j) = ((c * s - b * b) * r0 - 2 * b * c * r1 + b * b * r2 - e) / (4 * s * d);
        problem(1, j) = (-b * c * r0 + 2 * a * c * r1 - a * b * r2) / (2 * s * d);
        problem(2, j) = (b * b * r0 - 2 * a * b * r1 + (a * s - b * b) * r2 - e) / (4 * s * d);
        problem(3, j) = m(3, j);
        problem(4, j) = m(4, j);
    }
    if (!isRegular(problem)) return fitBest(points);
    eigenNonSymmetric(problem, values, vectors);
    int best = 0;
    for (int i = 1; i < 5; i++)
        if (values(i, 0) < values(best, 0)) best = i;
    // Around a square block many fit equally well.
    const auto isBest = [bound = values(best, 0) * 1.001](double v) { return v <= bound; };
    if (std::count_if(values.begin(), values.end(), isBest) > 1) return fitDirect(points);
    const Mat_<double> p = vectors.row(best) * (1 / norm(vectors.row(best)));
    const Conic conic = {p(0, 0), p(0, 1), p(0, 2), p(0, 3), p(0, 4), -(a * p(0, 0) + b * p(0, 1) + c * p(0, 2))};
    const RotatedRect r = conic.box(points, [](double angle) { return angle; });
    return points.mayLieOn(r) ? r : fitDirect(points);
}

RotatedRect fitWith(RotatedRect (*fit)(const CentredPoints&), const Mat& mat, const char* self) {
    const CentredPoints points(mat, self);
    return points.onLine() ? points.box : fit(points);
}

}  // namespace

RotatedRect fitEllipse(InputArray points) { return fitWith(fitBest, points.getMat(), __func__); }
RotatedRect fitEllipseAMS(InputArray points) { return fitWith(fitByMeanSquares, points.getMat(), __func__); }
RotatedRect fitEllipseDirect(InputArray points) { return fitWith(fitDirect, points.getMat(), __func__); }

}  // namespace kx
