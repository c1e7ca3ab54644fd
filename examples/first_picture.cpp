// A first picture: a sunset over the sea from fills, views, masks and conversions.
#include <cmath>
#include <iostream>

#include "picture.hpp"

int main(int argc, char** argv) {
    const std::string folder = argc > 1 ? argv[1] : ".";
    using namespace kx;

    // The sky, computed in floating point: each row its own color, from orange at the horizon to blue above.
    const int width = 640, height = 400, horizon = 260;
    Mat sky(horizon, width, KX_32FC3);
    for (int y = 0; y < horizon; y++) {
        const double t = double(y) / horizon;
        sky.row(y).setTo(Scalar(0.55 - 0.35 * t, 0.25 + 0.3 * t, 0.15 + 0.8 * t));
    }

    // The sun is set where a mask says so.
    Mat sun(sky.size(), KX_8UC1, Scalar(0));
    for (int y = 0; y < horizon; y++)
        for (int x = 0; x < width; x++)
            if (std::hypot(x - 420, y - 215) < 60) sun.at<uchar>(y, x) = 255;
    sky.setTo(Scalar(0.5, 0.85, 1), sun);

    // Conversion scales, rounds and saturates straight into the upper part of the picture.
    Mat picture(height, width, KX_8UC3);
    sky.convertTo(picture.rowRange(0, horizon), KX_8U, 255);

    // The sea mirrors the sky, darker with every row.
    for (int y = horizon; y < height; y++) {
        const int mirrored = std::max(0, 2 * horizon - 1 - y + int(4 * std::sin(y * 1.3)));
        picture.row(std::min(mirrored, horizon - 1)).convertTo(picture.row(y), -1, 0.7 - 0.003 * (y - horizon));
    }

    savePicture(folder + "/first_picture.png", picture);
    std::cout << "A pixel of the sun (blue, green, red): " << picture(Rect(420, 215, 1, 1)) << "\n";
}
