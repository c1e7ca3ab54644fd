// A picture in eight colors, found by clustering its pixels.
#include <cmath>
#include <iostream>

#include "picture.hpp"

int main(int argc, char** argv) {
    const std::string folder = argc > 1 ? argv[1] : ".";
    using namespace kx;

    // Soft clouds of color. A typed array knows its pixels: `picture(y, x)` is one, and loops run over all of them.
    Mat_<Vec3b> picture(300, 400);
    for (int y = 0; y < picture.rows; y++)
        for (int x = 0; x < picture.cols; x++) {
            const double u = x * 0.02, v = y * 0.02;
            const Vec3d waves(std::sin(u + std::cos(v)), std::sin(v * 1.3 + 1), std::cos(u * 0.7 - v + std::sin(u)));
            picture(y, x) = waves * 100 + Vec3d::all(128);
        }

    // The same numbers as points in color space: a row a pixel, a column a channel.
    Mat points;
    picture.reshape(1, int(picture.total())).convertTo(points, KX_32F);

    // Three channels make the centres colors, and each pixel takes the one of its cluster.
    Mat_<int> cluster;
    Mat_<Vec3f> palette;
    kmeans(points, 8, cluster, TermCriteria(TermCriteria::MAX_ITER, 20, 0), 3, KMEANS_PLUSPLUS_SEEDING, palette);

    Mat_<Vec3b> reduced(picture.size());
    auto index = cluster.begin();
    for (Vec3b& pixel : reduced) pixel = palette(*index++);

    Mat both;
    hconcat(picture, reduced, both);
    savePicture(folder + "/palette.png", both);
    std::cout << "Colors (blue, green, red):\n" << palette << "\n";
}
