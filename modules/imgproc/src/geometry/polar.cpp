// Images unrolled around a point, and rolled up again.
#include <cfloat>

#include "core/src/numbers/elementary.hpp"
#include "imgproc/src/geometry/sampling.hpp"
#include "kestrix2/core/arithm.hpp"
#include "kestrix2/core/mathfuncs.hpp"
#include "kestrix2/core/memory.hpp"
#include "kestrix2/core/saturate.hpp"
#include "kestrix2/imgproc/geometry.hpp"

namespace kx {

namespace {

constexpr double pi = 3.141592653589793;

// Maps from an unrolled image to the original one.
void mapToImage(Mat& mapx, Mat& mapy, Point2f center, double extent, bool isLog) {
    const double angleStep = 2 * pi / mapx.rows, radiusStep = extent / mapx.cols;
    AutoBuffer<float> radius(mapx.cols);
    for (int x = 0; x < mapx.cols; x++)
        radius[x] = static_cast<float>(isLog ? math::exp(x * radiusStep) - 1 : radiusStep * x);
    for (int y = 0; y < mapx.rows; y++) {
        const auto [sin, cos] = math::sincos(angleStep * y);
        float *const px = mapx.ptr<float>(y), *const py = mapy.ptr<float>(y);
        for (int x = 0; x < mapx.cols; x++) {
            px[x] = static_cast<float>(radius[x] * cos + center.x);
            py[x] = static_cast<float>(radius[x] * sin + center.y);
        }
    }
}

// Maps from an image to an unrolled one of the given size.
void mapToPolar(Mat& mapx, Mat& mapy, Size polar, Point2f center, double extent, bool isLog) {
    const double angleStep = 2 * pi / polar.height, radiusStep = extent / polar.width;
    Mat dx(1, mapx.cols, KX_32F), dy(1, mapx.cols, KX_32F), radius, angle;
    for (int x = 0; x < mapx.cols; x++) dx.at<float>(x) = static_cast<float>(x) - center.x;
    for (int y = 0; y < mapx.rows; y++) {
        dy = Scalar(static_cast<float>(y) - center.y);
        cartToPolar(dx, dy, radius, angle);
        if (isLog) {
            add(radius, Scalar(1), radius);
            log(radius, radius);
        }
        float *const px = mapx.ptr<float>(y), *const py = mapy.ptr<float>(y);
        for (int x = 0; x < mapx.cols; x++) {
            px[x] = static_cast<float>(radius.at<float>(x) / radiusStep);
            py[x] = static_cast<float>(angle.at<float>(x) / angleStep);
        }
    }
}

// `extent` is the radius where the unrolled image ends, or its logarithm.
void warp(InputArray _src, OutputArray dst, Size dsize, Point2f center, double extent, int flags) {
    const bool isLog = flags & WARP_LOG_RADIUS, toImage = flags & WARP_INVERSE_MAP;
    const int interpolation = flags & INTER_MASK;
    const int reach = interpolation == INTER_LANCZOS4 ? 4 : interpolation == INTER_CUBIC ? 2 : 1;  // in rows
    const int borderType = flags & WARP_FILL_OUTSIDE ? BORDER_CONSTANT : BORDER_TRANSPARENT;
    Mat src = _src.getMat();
    const Size polar = src.size();
    if (toImage) {
        // The last angle leads to the first one. Those just before it are rounded to a whole turn: one row more.
        copyMakeBorder(_src, src, reach, reach + 1, 0, 0, BORDER_WRAP | BORDER_ISOLATED);
        KX_CheckIn("warpPolar", !polar.empty(), "!ssize.empty()");
    }
    if (!dsize.empty())
        requireSampling(src, dsize, interpolation, borderType);  // before maps are made that are in vain

    Mat mapx(dsize, KX_32F), mapy(dsize, KX_32F);
    if (toImage) {
        mapToPolar(mapx, mapy, polar, center, extent, isLog);
        add(mapy, Scalar(reach), mapy);
    } else {
        KX_AssertIn("warpPolar", !dsize.empty());
        mapToImage(mapx, mapy, center, extent, isLog);
    }
    remap(src, dst, mapx, mapy, interpolation, borderType);
}

}  // namespace

void warpPolar(InputArray src, OutputArray dst, Size dsize, Point2f center, double maxRadius, int flags) {
    if (dsize.width <= 0 && dsize.height <= 0)
        dsize = Size(kxRound(maxRadius), kxRound(maxRadius * pi));
    else if (dsize.height <= 0)
        dsize.height = kxRound(dsize.width * pi);
    warp(src, dst, dsize, center, flags & WARP_LOG_RADIUS ? math::log(maxRadius) : maxRadius, flags);
}

void linearPolar(InputArray src, OutputArray dst, Point2f center, double maxRadius, int flags) {
    warpPolar(src, dst, src.size(), center, maxRadius, flags & ~WARP_LOG_RADIUS);
}

void logPolar(InputArray src, OutputArray dst, Point2f center, double m, int flags) {
    flags |= WARP_LOG_RADIUS;
    const double extent = m > 0 ? std::min(src.size().width / m, DBL_MAX) : 0, maxRadius = math::exp(extent);
    if (maxRadius <= DBL_MAX) return warpPolar(src, dst, src.size(), center, maxRadius, flags);
    warp(src, dst, src.size(), center, extent, flags);  // far columns lie outside of any image
}

}  // namespace kx
