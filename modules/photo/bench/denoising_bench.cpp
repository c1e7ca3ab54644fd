/*
 * Times non-local means, total variation and inpainting on synthetic images. noisy makes each
 * input from a fixed seed, so runs see the same pixels; inputs and masks are prepared outside the
 * measured lambdas, which share one dst per benchmark.
 */
#include "bench.hpp"
#include "kestrix2/core.hpp"
#include "kestrix2/imgproc/filtering.hpp"
#include "kestrix2/photo.hpp"

using namespace kx;
using namespace kx::bench;

namespace {

// Soft shapes under noise.
Mat noisy(int type, int seed = 1) {
    // Signed, as the noise goes below zero; the sum is brought back to the image's depth by add.
    Mat image(480, 640, type), noise(image.size(), KX_MAKETYPE(KX_16S, image.channels()));
    RNG rng(seed);
    rng.fill(image, RNG::UNIFORM, 0, 256);
    GaussianBlur(image, image, Size(15, 15), 0);
    // Blurring narrows the range, so it is stretched again. 16-bit images get 0 to 255 too, which
    // lets one strength of 10 serve both depths.
    normalize(image, image, 0, 255, NORM_MINMAX);
    rng.fill(noise, RNG::NORMAL, 0, 5);
    add(image, noise, image, noArray(), image.depth());
    return image;
}

}  // namespace

BENCH(denoising) {
    Mat dst;
    for (int type : {KX_8UC1, KX_8UC3, KX_16UC1}) {
        const Mat image = noisy(type);
        const std::vector<float> h{10};
        // The squared norm is accepted for 8 bits only.
        const int norm = image.depth() == KX_8U ? NORM_L2 : NORM_L1;
        const std::string name = "denoising: non-local means " + typeToString(type);
        measure(name, copyOf(image), [&] { fastNlMeansDenoising(image, dst, h, 7, 21, norm); });
        if (type == KX_8UC3) continue;
        // Index 1 with a temporal window of 3 uses all three images.
        const std::vector<Mat> images{image, noisy(type, 2), noisy(type, 3)};
        measure(name + ", 3 images", copyOf(image),
                [&] { fastNlMeansDenoisingMulti(images, dst, 1, 3, h, 7, 21, norm); });
    }
    const Mat image = noisy(KX_8UC1);
    measure("denoising: total variation, 30 rounds", copyOf(image), [&] { denoise_TVL1({image}, dst); });
}

BENCH(inpainting) {
    // The clone is taken before the scratches are drawn, so hole starts empty.
    Mat dst, scratches(480, 640, KX_8UC1, Scalar(0)), hole = scratches.clone();
    // Steep thin lines: row 0 is marked at x = 0, 33 and 65, about 3% of all pixels.
    for (int y = 0; y < scratches.rows; y++)
        for (int x = 0; x < scratches.cols; x++) scratches.at<uchar>(y, x) = (y + 3 * x) % 97 < 3;
    hole(Rect(200, 150, 120, 120)).setTo(255);
    for (int type : {KX_8UC1, KX_8UC3}) {
        const Mat image = noisy(type);
        const std::string name = "inpainting: " + typeToString(type);
        measure(name + ", scratches", copyOf(image), [&] { inpaint(image, scratches, dst); });
        measure(name + ", scratches along lines", copyOf(image),
                [&] { inpaint(image, scratches, dst, 3, INPAINT_NS); });
        measure(name + ", a hole", copyOf(image), [&] { inpaint(image, hole, dst); });
    }
    // Only 800 of 12 million pixels are masked, in two far corners, so work on untouched pixels
    // would show.
    const Mat photograph(3000, 4000, KX_8UC3, Scalar(9, 99, 199));
    Mat spots(photograph.size(), KX_8U, Scalar(0));
    for (const Point p : {Point(50, 90), Point(3900, 2800)}) spots(Rect(p, Size(20, 20))).setTo(255);
    measure("inpainting: 8UC3, spots of a photograph", copyOf(photograph), [&] { inpaint(photograph, spots, dst); });
}
