// A room and the view from its window. The camera can't show both: above, three exposures. Below, the three fused into
// one picture; then the light itself, merged from them and brought to the screen in three ways. Into the last picture a
// second lamp has been cloned, on the left of the window.
#include <cmath>
#include <kestrix2/imgproc.hpp>
#include <kestrix2/photo.hpp>

#include "picture.hpp"

int main(int argc, char** argv) {
    const std::string folder = argc > 1 ? argv[1] : ".";
    using namespace kx;

    // Evening light outside: a low sun, hills in haze. Inside a wall of bricks, lit through the window and by a lamp.
    Mat_<Vec3f> light(240, 320);
    const Rect window(90, 40, 140, 110);
    const Point2f lamp(275, 95);
    for (int y = 0; y < light.rows; y++)
        for (int x = 0; x < light.cols; x++) {
            const float u = static_cast<float>(x), v = static_cast<float>(y);
            const bool isFrame = window.contains(Point(x, y)) && (std::abs(x - 160) < 3 || std::abs(y - 95) < 3);
            if (window.contains(Point(x, y)) && !isFrame) {
                const float sun = std::exp(-std::hypot(u - 195, v - 78) / 9);
                Vec3f color = Vec3f(60, 45, 40) + Vec3f(0, 25, 60) * ((v - 40) / 70) + Vec3f(50, 130, 160) * sun;
                for (int hill = 0; hill < 3; hill++) {
                    const float f = static_cast<float>(hill);
                    if (v > 95 + 16 * f + 7 * std::sin(u * (0.05f + 0.02f * f) + 2 * f))
                        color = Vec3f(28, 22, 18) * (1 - 0.3f * f) + Vec3f(0, 3, 1) * std::sin(u * v);
                }
                light(y, x) = color;
                continue;
            }
            const int row = y / 10, column = x + row % 2 * 12;
            const bool isJoint = y % 10 == 0 || column % 24 == 0;
            const float brick = isJoint ? 0.5f : 0.8f + 0.2f * std::sin(static_cast<float>(row * 7 + column / 24 * 5));
            const float glow = 12 * std::exp(-std::hypot(u - lamp.x, v - lamp.y) / 25);
            light(y, x) = (Vec3f(0.30f, 0.34f, 0.42f) + Vec3f(0.2f, 0.5f, 0.9f) * glow) * (isFrame ? 0.3f : brick);
        }

    const std::vector<float> times{0.01f, 0.04f, 0.15f, 0.5f, 1.8f};
    std::vector<Mat> exposures;
    for (const float time : times) {
        Mat image;
        pow(light * time * 0.35, 1 / 2.2, image);
        image.convertTo(image, KX_8U, 255);
        exposures.push_back(image);
    }

    Mat fused, response, radiance;
    createMergeMertens()->process(exposures, fused);
    createCalibrateDebevec()->process(exposures, response, times);
    createMergeDebevec()->process(exposures, radiance, times, response);
    std::vector<Mat> pictures{fused};
    const Ptr<Tonemap> mappers[] = {createTonemapDrago(2.2f), createTonemapReinhard(2.2f),
                                    createTonemapDurand(2, 4.5f)};
    for (const Ptr<Tonemap>& mapper : mappers) {
        Mat picture;
        mapper->process(radiance, picture);
        pictures.push_back(picture);
    }

    constexpr int gap = 8;
    Mat all(2 * light.rows + gap, 4 * light.cols + 3 * gap, KX_8UC3, Scalar::all(255));
    const auto place = [&](int row, int column) {
        return all(Rect(Point(column * (light.cols + gap), row * (light.rows + gap)), light.size()));
    };
    for (int i = 0; i < 3; i++) exposures[2 * i].copyTo(place(0, i));
    for (int i = 0; i < 4; i++) pictures[i].convertTo(place(1, i), KX_8U, 255);

    const Mat picture = place(1, 0).clone();
    seamlessClone(picture(Rect(235, 55, 80, 80)), picture, Mat(), Point(45, 95), place(0, 3));
    savePicture(folder + "/exposures.png", all);
}
