// One picture as it is, blurred, sharpened, by its edges, and with small dark or bright spots removed.
#include <cmath>

#include "kestrix2/imgproc/filtering.hpp"
#include "kestrix2/imgproc/morphology.hpp"
#include "picture.hpp"

int main(int argc, char** argv) {
    const std::string folder = argc > 1 ? argv[1] : ".";
    using namespace kx;

    // Overlapping discs, with a few grains on them.
    Mat_<uchar> picture(200, 200);
    for (int y = 0; y < picture.rows; y++)
        for (int x = 0; x < picture.cols; x++) {
            int shade = 60;
            // The loop goes on after a hit, so later discs cover earlier ones: where discs 0 and 1
            // overlap, the shade goes from 70 to 95.
            for (int i = 0; i < 6; i++)
                if (std::hypot(x - 100 - 60 * std::cos(i), y - 100 - 60 * std::sin(i)) < 40) shade = 70 + 25 * i;
            picture(y, x) = uchar(shade);
        }
    RNG rng(1);
    for (int i = 0; i < 150; i++) {
        const int x = rng.uniform(1, 199), y = rng.uniform(1, 199);
        picture(y, x) = uchar(i % 2 ? 255 : 0);
    }

    Mat blurred, sharpened, dx, dy, edges, opened, closed;
    GaussianBlur(picture, blurred, Size(), 3);
    // Adds what the blur took away: 195 over a blur of 180 becomes 210. Results outside 0 to 255
    // are clipped.
    addWeighted(picture, 2, blurred, -1, 0, sharpened);
    // Slopes can be negative, which 8 unsigned bits would cut to 0.
    Sobel(blurred, dx, KX_16S, 1, 0);
    Sobel(blurred, dy, KX_16S, 0, 1);
    add(abs(dx), abs(dy), edges);
    // Also returns to 8 bits, as pictures joined in a row must share a type.
    convertScaleAbs(edges, edges, 4);
    const Mat disc = getStructuringElement(MORPH_ELLIPSE, Size(5, 5));
    morphologyEx(picture, opened, MORPH_OPEN, disc);
    // Starts from the opened picture, so the bright spots are gone already and this removes the
    // dark ones.
    morphologyEx(opened, closed, MORPH_CLOSE, disc);

    Mat rows[2], all;
    hconcat(std::vector<Mat>{picture, blurred, sharpened}, rows[0]);
    hconcat(std::vector<Mat>{edges, opened, closed}, rows[1]);
    vconcat(rows, 2, all);
    savePicture(folder + "/filters.png", all);
}
