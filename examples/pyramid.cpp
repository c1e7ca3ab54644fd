// A picture and its pyramid: every level has half the width and height of the one before. Below, one eye of the pattern
// enlarged in four ways: by the nearest pixels, linearly, with cubic and with Lanczos' weights.
#include <cmath>
#include <kestrix2/imgproc.hpp>

#include "picture.hpp"

int main(int argc, char** argv) {
    const std::string folder = argc > 1 ? argv[1] : ".";
    using namespace kx;

    // A feather: rings around eyes that lie on a grid.
    Mat_<Vec3b> picture(320, 416);
    for (int y = 0; y < picture.rows; y++)
        for (int x = 0; x < picture.cols; x++) {
            const double u = x % 52 - 26 + 9 * std::sin(y * 0.02), v = y % 40 - 20 + 7 * std::sin(x * 0.03);
            const double r = std::hypot(u, v), ring = 0.5 + 0.5 * std::cos(r * 0.9);
            picture(y, x) = Vec3d(200 - 5 * r, 90 + 100 * ring, 40 + 5 * r * ring) * (0.4 + 0.6 * y / picture.rows);
        }

    std::vector<Mat> levels;
    buildPyramid(picture, levels, 4);
    constexpr int gap = 8, size = 152;
    Mat all(picture.rows + gap + size, picture.cols + gap + levels[1].cols, KX_8UC3, Scalar::all(255));
    Point corner(0, 0);
    for (const Mat& level : levels) {
        level.copyTo(all(Rect(corner, level.size())));
        corner =
            level.cols == picture.cols ? Point(picture.cols + gap, 0) : Point(corner.x, corner.y + level.rows + gap);
    }

    const Mat eye = levels[1](Rect(87, 103, 19, 19));
    corner = Point(0, picture.rows + gap);
    for (const int interpolation : {INTER_NEAREST, INTER_LINEAR, INTER_CUBIC, INTER_LANCZOS4}) {
        resize(eye, all(Rect(corner.x, corner.y, size, size)), Size(size, size), 0, 0, interpolation);
        corner.x += size + gap / 2;
    }
    savePicture(folder + "/pyramid.png", all);
}
