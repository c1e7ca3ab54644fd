// A picture in few colors: its pixels are grouped by the nearest color, and each color moves to the mean of its group.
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

    Mat_<Vec3f> palette(6, 1);
    randu(palette, 0, 256);
    Mat distance, nearest, group;
    for (int round = 0; round < 20; round++) {
        batchDistance(points, palette.reshape(1), distance, -1, nearest, NORM_L2, 1);
        for (int i = 0; i < palette.rows; i++) {
            compare(nearest, i, group, CMP_EQ);
            if (countNonZero(group) == 0) continue;
            const Scalar color = mean(points.reshape(3), group);
            palette(i) = Vec3f(color[0], color[1], color[2]);
        }
    }

    Mat_<Vec3b> reduced(picture.size());
    auto index = nearest.begin<int>();
    for (Vec3b& pixel : reduced) pixel = palette(*index++);

    Mat both;
    hconcat(picture, reduced, both);
    savePicture(folder + "/palette.png", both);
    std::cout << "Colors (blue, green, red):\n" << palette << "\n";
}
