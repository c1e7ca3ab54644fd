// One picture as it should be, with noise and scratches, with the scratches filled in, and without the noise.
#include <cmath>

#include "kestrix2/photo/denoising.hpp"
#include "kestrix2/photo/retouching.hpp"
#include "picture.hpp"

int main(int argc, char** argv) {
    const std::string folder = argc > 1 ? argv[1] : ".";
    using namespace kx;

    // Rings of color, and thin lines across.
    Mat_<Vec3b> picture(240, 240);
    Mat_<uchar> scratches(240, 240, uchar(0));
    for (int y = 0; y < picture.rows; y++)
        for (int x = 0; x < picture.cols; x++) {
            const double r = std::hypot(x - 120, y - 130);
            const bool dark = std::fmod(r, 40) < 20;
            picture(y, x) = Vec3b(uchar(90 + y / 2), uchar(dark ? 80 : 190), uchar(200 - r * 0.7));
            scratches(y, x) = std::abs(x - 60 - y / 3) < 2 || std::abs(y - 200 + x / 2) < 2 ? 255 : 0;
        }

    Mat noise(picture.size(), KX_16SC3), damaged, whole, clean, all;
    RNG(1).fill(noise, RNG::NORMAL, 0, 12);
    add(picture, noise, damaged, noArray(), KX_8U);
    damaged.setTo(Scalar::all(255), scratches);
    inpaint(damaged, scratches, whole);
    fastNlMeansDenoising(whole, clean, 12);

    hconcat(std::vector<Mat>{picture, damaged, whole, clean}, all);
    savePicture(folder + "/repairs.png", all);
}
