// A woven cloth and its spectrum: every thread direction becomes a pair of bright spots.
#include <cmath>

#include "kestrix2/core/transforms.hpp"
#include "picture.hpp"

int main(int argc, char** argv) {
    const std::string folder = argc > 1 ? argv[1] : ".";
    using namespace kx;

    Mat_<float> cloth(256, 256);
    for (int y = 0; y < cloth.rows; y++)
        for (int x = 0; x < cloth.cols; x++) {
            const double threads = std::sin(x * 0.5 + y * 0.15) + std::sin(y * 0.7 - x * 0.2) + std::sin(x * 0.06) / 2;
            const double u = x - 128, v = y - 128;
            cloth(y, x) = float(threads * 50 * std::exp(-(u * u + v * v) / 2000) + 128);
        }

    Mat spectrum, parts[2], strength;
    dft(cloth, spectrum, DFT_COMPLEX_OUTPUT);
    split(spectrum, parts);
    magnitude(parts[0], parts[1], strength);
    log(strength + 1, strength);

    // Frequency 0 goes from the corner to the centre: quarters change places across.
    const int half = 128;
    Mat centred(strength.size(), strength.type());
    for (const Point corner : {Point(0, 0), Point(half, 0), Point(0, half), Point(half, half)})
        strength(Rect(corner.x, corner.y, half, half))
            .copyTo(centred(Rect(half - corner.x, half - corner.y, half, half)));
    normalize(centred, centred, 0, 255, NORM_MINMAX);

    Mat both, picture;
    hconcat(cloth, centred, both);
    both.convertTo(picture, KX_8U);
    savePicture(folder + "/spectrum.png", picture);
}
