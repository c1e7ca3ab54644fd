// Images unrolled around a point, and rolled up again.
#include "core/src/numbers/elementary.hpp"
#include "kestrix2/core/arithm.hpp"
#include "kestrix2/core/mathfuncs.hpp"
#include "kestrix2/core/memory.hpp"
#include "kestrix2/core/saturate.hpp"
#include "kestrix2/imgproc/geometry.hpp"

namespace kx {

namespace {

constexpr double pi = 3.141592653589793;

// Maps from an unrolled image to the original one.
void mapToImage(Mat& mapx, Mat& mapy, Point2f center, double maxRadius, bool isLog) {
    const double angleStep = 2 * pi / mapx.rows;
    const double radiusStep = (isLog ? math::log(maxRadius) : maxRadius) / mapx.cols;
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
void mapToPolar(Mat& mapx, Mat& mapy, Size polar, Point2f center, double maxRadius, bool isLog) {
    const double angleStep = 2 * pi / polar.height;
    const double radiusStep = (isLog ? math::log(maxRadius) : maxRadius) / polar.width;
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

}  // namespace

void warpPolar(InputArray _src, OutputArray dst, Size dsize, Point2f center, double maxRadius, int flags) {
    if (dsize.width <= 0 && dsize.height <= 0)
        dsize = Size(kxRound(maxRadius), kxRound(maxRadius * pi));
    else if (dsize.height <= 0)
        dsize.height = kxRound(dsize.width * pi);
    const bool isLog = flags & WARP_LOG_RADIUS;
    const int interpolation = flags & INTER_MASK;
    const int borderType = flags & WARP_FILL_OUTSIDE ? BORDER_CONSTANT : BORDER_TRANSPARENT;
    Mat mapx(dsize, KX_32F), mapy(dsize, KX_32F);
    if (!(flags & WARP_INVERSE_MAP)) {
        KX_Assert(!dsize.empty());
        mapToImage(mapx, mapy, center, maxRadius, isLog);
        return remap(_src, dst, mapx, mapy, interpolation, borderType);
    }
    // The last angle continues with the first one.
    Mat src;
    copyMakeBorder(_src, src, 1, 1, 0, 0, BORDER_WRAP | BORDER_ISOLATED);
    const Size ssize(src.cols, src.rows - 2);
    KX_Assert(!ssize.empty());
    mapToPolar(mapx, mapy, ssize, center, maxRadius, isLog);
    add(mapy, Scalar(1), mapy);
    remap(src, dst, mapx, mapy, interpolation, borderType);
}

void linearPolar(InputArray src, OutputArray dst, Point2f center, double maxRadius, int flags) {
    warpPolar(src, dst, src.size(), center, maxRadius, flags & ~WARP_LOG_RADIUS);
}

void logPolar(InputArray src, OutputArray dst, Point2f center, double m, int flags) {
    const double maxRadius = m > 0 ? math::exp(src.size().width / m) : 1;
    warpPolar(src, dst, src.size(), center, maxRadius, flags | WARP_LOG_RADIUS);
}

}  // namespace kx
