/*
 * Times the merging of exposures, tone mapping and retouching on blurred random pictures with
 * fixed seeds. The radiance map for tone mapping is computed between the measurements, from the
 * same three images that the merging uses. Results are overwritten from one measurement to the
 * next; only their cost matters.
 */
#include <cmath>

#include "bench.hpp"
#include "kestrix2/core.hpp"
#include "kestrix2/imgproc/filtering.hpp"
#include "kestrix2/photo.hpp"

using namespace kx;
using namespace kx::bench;

namespace {

// Takes rows before columns, so the patch below, picture(300, 400, 2), is 400 wide.
Mat picture(int rows, int cols, int seed) {
    Mat image(rows, cols, KX_8UC3);
    RNG(seed).fill(image, RNG::UNIFORM, 0, 256);
    GaussianBlur(image, image, Size(9, 9), 0);
    return image;
}

}  // namespace

BENCH(exposures) {
    const std::vector<Mat> images{picture(1080, 1920, 1), picture(1080, 1920, 2), picture(1080, 1920, 3)};
    // One time for each image, matched by position.
    const std::vector<float> times{0.1f, 1, 10};
    // Each of these calls reads all three images, so the amount is three times that of one.
    const size_t three = 3 * copyOf(images[0]);
    Mat dst, radiance;
    std::vector<Mat> aligned;
    // The algorithm object is created inside the lambda, here and below, so its construction is
    // part of the time.
    measure("exposures: fusion of three", three, [&] { createMergeMertens()->process(images, dst); });
    measure("exposures: Debevec, three", three, [&] { createMergeDebevec()->process(images, dst, times); });
    measure("exposures: Robertson, three", three, [&] { createMergeRobertson()->process(images, dst, times); });
    measure("exposures: Debevec's calibration, 500 places", three,
            [&] { createCalibrateDebevec(500)->process(images, dst, times); });
    measure("exposures: alignment of three", three, [&] { createAlignMTB()->process(images, aligned); });

    // Kept apart from dst, which the tone mappers overwrite while they all read this map. It has
    // to be filled before copyOf looks at it.
    createMergeDebevec()->process(images, radiance, times);
    const size_t one = copyOf(radiance);
    measure("tone mapping: gamma", one, [&] { createTonemap(2.2f)->process(radiance, dst); });
    measure("tone mapping: Drago", one, [&] { createTonemapDrago(2.2f)->process(radiance, dst); });
    measure("tone mapping: Reinhard", one, [&] { createTonemapReinhard(2.2f)->process(radiance, dst); });
    measure("tone mapping: Mantiuk", one, [&] { createTonemapMantiuk(2.2f)->process(radiance, dst); });
}

BENCH(retouching) {
    const Mat image = picture(1080, 1920, 1);
    Mat dst, gray;
    measure("stylization: recursive filter", copyOf(image), [&] { edgePreservingFilter(image, dst); });
    measure("stylization: normalized filter", copyOf(image),
            [&] { edgePreservingFilter(image, dst, FILTER_NORMALIZED); });
    measure("stylization: pencil sketch", copyOf(image), [&] { pencilSketch(image, gray, dst); });

    const Mat patch = picture(300, 400, 2);
    // Centred at (900, 500) the patch covers about x 700 to 1100 and y 350 to 650, well inside the
    // picture.
    measure("cloning: 400 x 300", copyOf(patch), [&] { seamlessClone(patch, image, Mat(), Point(900, 500), dst); });
    measure("cloning: colors of 1920 x 1080", copyOf(image), [&] { colorChange(image, Mat(), dst, 1.1f); });
}
