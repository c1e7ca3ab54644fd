// Two images blended under a mask, in a frame: arithmetic on whole arrays, channels and borders.
#include <iostream>

#include "picture.hpp"

int main(int argc, char** argv) {
    const std::string folder = argc > 1 ? argv[1] : ".";
    using namespace kx;

    // Every pixel's place as seen from the centre, in polar coordinates.
    const int side = 360;
    Mat_<float> x(side, side), y(side, side);
    for (int i = 0; i < side; i++) {
        x.col(i) = Scalar(i - side / 2);
        y.row(i) = Scalar(i - side / 2);
    }
    Mat radius, angle;
    cartToPolar(x, y, radius, angle, true);

    // The first image is a wheel of colors: each channel is brightest in a direction of its own.
    Mat channels[3], wheel;
    for (int c = 0; c < 3; c++) {
        Mat away, around;  // degrees from that direction, either way round
        absdiff(angle, 120 * c + 30, away);
        subtract(360, away, around);
        min(away, around, away);
        away.convertTo(channels[c], KX_8U, -2.1, 300);
    }
    merge(channels, 3, wheel);

    // The second is a pattern of tiles, each a mirror image of its neighbour.
    Mat tile = wheel(Rect(135, 135, 60, 60)), pair, block, tiles;
    flip(tile, pair, 1);
    hconcat(tile, pair, pair);
    flip(pair, block, 0);
    vconcat(pair, block, block);
    repeat(block, 3, 3, tiles);

    // Inside a circle the wheel, outside the tiles, and in the ring between them both.
    Mat inside, ring, half, picture = tiles.clone();
    compare(radius, 120, inside, CMP_LT);
    inRange(radius, 120, 150, ring);
    addWeighted(wheel, 0.5, tiles, 0.5, 0, half);
    wheel.copyTo(picture, inside);
    half.copyTo(picture, ring);

    copyMakeBorder(picture, picture, 4, 4, 4, 4, BORDER_CONSTANT, Scalar::all(255));
    copyMakeBorder(picture, picture, 30, 30, 30, 30, BORDER_REFLECT);
    savePicture(folder + "/blend.png", picture);
    std::cout << "Mean color of the wheel: " << Mat(Matx<double, 1, 4>(mean(wheel, inside).val)) << "\n";
}
