// What a sensor sees, one color for each pixel, and the picture that three methods make of it: the mean of the
// neighbours, green along edges, and all colors along small gradients. Means fray where the picture is finest.
#include <cmath>
#include <iostream>
#include <kestrix2/imgproc.hpp>

#include "picture.hpp"

namespace {

// Every pixel as a square of `size` pixels.
kx::Mat enlarged(const kx::Mat& image, int size) {
    kx::Mat large;
    kx::resize(image, large, kx::Size(), size, size, kx::INTER_NEAREST);
    return large;
}

}  // namespace

int main(int argc, char** argv) {
    const std::string folder = argc > 1 ? argv[1] : ".";
    using namespace kx;

    // Rings that grow finer outwards, on colors that change slowly.
    Mat_<Vec3b> picture(80, 80);
    for (int y = 0; y < picture.rows; y++)
        for (int x = 0; x < picture.cols; x++) {
            const double r = std::hypot(x, y), ring = 0.5 + 0.5 * std::cos(r * r / 60);
            picture(y, x) = Vec3d(60 + 2.0 * x, 200 - y, 90 + 1.5 * y) * ring;
        }

    // Red and green in the first row, green and blue in the second, and so on.
    Mat_<uchar> mosaic(picture.size());
    Mat_<Vec3b> seen(picture.size(), Vec3b());
    for (int y = 0; y < picture.rows; y++)
        for (int x = 0; x < picture.cols; x++) {
            const int channel = y % 2 + x % 2 == 1 ? 1 : y % 2 ? 0 : 2;
            mosaic(y, x) = seen(y, x)[channel] = picture(y, x)[channel];
        }

    Mat all = enlarged(seen, 4);
    for (int method : {COLOR_RGGB_TO_BGR, COLOR_RGGB_TO_BGR_EDGE_AWARE, COLOR_RGGB_TO_BGR_VNG}) {
        Mat colors;
        cvtColor(mosaic, colors, method);
        std::cout << "Mean error: " << norm(colors, picture, NORM_L1) / double(picture.total() * 3) << "\n";
        hconcat(all, enlarged(colors, 4), all);
    }
    savePicture(folder + "/mosaic.png", all);
}
