// A dial in other shapes: turned, seen askew, straightened again, unrolled around its centre, and smaller and smaller.
#include <cmath>
#include <kestrix2/imgproc.hpp>

#include "picture.hpp"

int main(int argc, char** argv) {
    const std::string folder = argc > 1 ? argv[1] : ".";
    using namespace kx;

    // Rings of 24 fields each, in colors that follow the angle.
    const int size = 240;
    const Point2f center(size / 2, size / 2);
    Mat_<Vec3b> dial(size, size);
    for (int y = 0; y < size; y++)
        for (int x = 0; x < size; x++) {
            const double dx = x - size / 2, dy = y - size / 2, radius = std::hypot(dx, dy), angle = std::atan2(dy, dx);
            const bool isDark = (int(radius / 15) + int(angle * 12 / 3.14159 + 24)) % 2;
            const Vec3d color(140 + 100 * std::sin(angle), 140 + 100 * std::sin(angle + 2), 200);
            dial(y, x) = radius > 115 ? Vec3d::all(235) : isDark ? color * 0.5 : color;
        }
    Mat all = dial.clone();
    const auto show = [&](const Mat& picture) { hconcat(all, picture, all); };
    const Scalar paper = Scalar::all(235);

    Mat turned;
    warpAffine(dial, turned, getRotationMatrix2D(center, 20, 0.8), dial.size(), INTER_CUBIC, BORDER_CONSTANT, paper);
    show(turned);

    // Four points and where they are seen make the matrix. It leads there, and with a flag back.
    const std::vector<Point2f> corners{{0, 0}, {240, 0}, {240, 240}, {0, 240}};
    const std::vector<Point2f> seen{{70, 50}, {215, 15}, {230, 215}, {15, 160}};
    const Mat matrix = getPerspectiveTransform(corners, seen);
    Mat askew, straightened;
    warpPerspective(dial, askew, matrix, dial.size(), INTER_LINEAR, BORDER_CONSTANT, paper);
    warpPerspective(askew, straightened, matrix, dial.size(), INTER_LINEAR | WARP_INVERSE_MAP);
    show(askew);
    show(straightened);

    // A row is an angle now, a column a radius: rings become stripes.
    Mat unrolled;
    warpPolar(dial, unrolled, dial.size(), center, 115);
    show(unrolled);

    std::vector<Mat> pyramid;
    buildPyramid(dial, pyramid, 4);
    Mat levels(size, size / 2, dial.type(), paper);
    for (int i = 1, y = 0; i <= 4; y += pyramid[i++].rows) {
        const Mat& level = pyramid[i];
        level.copyTo(levels(Rect(0, y, level.cols, level.rows)));
    }
    show(levels);

    savePicture(folder + "/warps.png", all);
}
