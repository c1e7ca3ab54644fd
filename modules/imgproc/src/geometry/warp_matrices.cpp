// Matrices for warps.
#include "imgproc/src/geometry/warp_matrices.hpp"

#include "core/src/arrays/outputs.hpp"
#include "core/src/numbers/elementary.hpp"
#include "imgproc/src/contours/points.hpp"
#include "kestrix2/core/linear_algebra.hpp"
#include "kestrix2/imgproc/geometry.hpp"

namespace kx {

Mat getRotationMatrix2D(Point2f center, double angle, double scale) {
    const auto [sin, cos] = math::sincos(angle * 0.017453292519943295);
    const double c = cos * scale, s = sin * scale, x = center.x, y = center.y;
    return Mat_<double>{{c, s, (1 - c) * x - s * y}, {-s, c, s * x + (1 - c) * y}};
}

// Two equations a point pair: for its column and its row in the output.

Mat getAffineTransform(const Point2f* src, const Point2f* dst) {
    KX_Require(src && dst, Error::NullPointer, "");
    double equations[6][6] = {}, sides[6];
    for (int i = 0; i < 3; i++)
        for (int k = 0; k < 2; k++) {
            double* const e = equations[2 * i + k] + 3 * k;
            e[0] = src[i].x;
            e[1] = src[i].y;
            e[2] = 1;
            sides[2 * i + k] = k ? dst[i].y : dst[i].x;
        }
    const Mat m(2, 3, KX_64F);
    solve(Mat(6, 6, KX_64F, equations), Mat(6, 1, KX_64F, sides), m.reshape(1, 6), DECOMP_LU);
    return m;
}

Mat getPerspectiveTransform(const Point2f* src, const Point2f* dst, int solveMethod) {
    KX_Require(src && dst, Error::NullPointer, "");
    const Mat m(3, 3, KX_64F);
    double* const p = const_cast<double*>(m.ptr<double>());
    // Finds the matrix for points seen from `origin`, with 1 as its last element. Returns false if there is none.
    const auto solveFrom = [&](Point2d origin) {
        double equations[8][8] = {}, sides[8];
        for (int i = 0; i < 4; i++)
            for (int k = 0; k < 2; k++) {
                double* const e = equations[i + 4 * k];
                const double x = src[i].x - origin.x, y = src[i].y - origin.y, to = k ? dst[i].y : dst[i].x;
                e[3 * k] = x;
                e[3 * k + 1] = y;
                e[3 * k + 2] = 1;
                e[6] = -x * to;
                e[7] = -y * to;
                sides[i + 4 * k] = to;
            }
        p[8] = 1;
        return solve(Mat(8, 8, KX_64F, equations), Mat(8, 1, KX_64F, sides), Mat(8, 1, KX_64F, p), solveMethod);
    };
    // If (0, 0) lies on the horizon, the last element is 0 and can't be made 1. Seen from the first point it can.
    // DECOMP_SVD needs that, too, where (0, 0) is near the horizon or far from the points: it would leave out
    // equations.
    const Point2d first(src[0].x, src[0].y);
    if ((solveMethod == DECOMP_LU && solveFrom({})) || !solveFrom(first)) return m;
    for (int i = 0; i < 9; i += 3) p[i + 2] -= p[i] * first.x + p[i + 1] * first.y;
    for (int i = 0; std::abs(p[8]) > 1e-9 && i < 9; i++) p[i] /= p[8];
    return m;
}

Mat getAffineTransform(InputArray _src, InputArray _dst) {
    const Mat src = closedUp(_src.getMat()), dst = closedUp(_dst.getMat());
    KX_Assert(src.checkVector(2, KX_32F) == 3 && dst.checkVector(2, KX_32F) == 3);
    return getAffineTransform(src.ptr<Point2f>(), dst.ptr<Point2f>());
}

Mat getPerspectiveTransform(InputArray _src, InputArray _dst, int solveMethod) {
    const Mat src = closedUp(_src.getMat()), dst = closedUp(_dst.getMat());
    KX_Assert(src.checkVector(2, KX_32F) == 4 && dst.checkVector(2, KX_32F) == 4);
    return getPerspectiveTransform(src.ptr<Point2f>(), dst.ptr<Point2f>(), solveMethod);
}

void invertAffineTransform(InputArray _matM, OutputArray _inverse) {
    Mat matM = _matM.getMat();
    KX_Assert(matM.rows == 2 && matM.cols == 3);
    KX_Require(matM.type() == KX_32F || matM.type() == KX_64F, Error::UnsupportedFormat, "");
    Mat inverse = createOutput(_inverse, 2, 3, matM.type(), {&matM});
    const auto invert = [&]<class T>(T) {
        invertAffine(matM.ptr<T>(0), matM.ptr<T>(1), inverse.ptr<T>(0), inverse.ptr<T>(1));
    };
    matM.type() == KX_32F ? invert(float()) : invert(double());
}

}  // namespace kx
