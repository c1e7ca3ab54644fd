/*
 * Times warps of a 1920 by 1080 image of random bytes. For 1, 3 and 4 channels it rotates by two
 * angles, first through the matrix, then through a map of coordinates computed from that matrix,
 * and ends with a perspective. Inside that loop dst is filled before each measurement, because
 * bytes(src, dst) is evaluated before the measured call runs. A last round on 3 channels varies
 * the interpolation.
 */
#include "bench.hpp"
#include "kestrix2/core.hpp"
#include "kestrix2/imgproc/geometry.hpp"

using namespace kx;
using namespace kx::bench;

BENCH(warps) {
    const Size size(1920, 1080);
    const Point2f corners[] = {{0, 0}, {1919, 0}, {0, 1079}, {1919, 1079}};
    const Point2f seen[] = {{250, -50}, {1850, 240}, {40, 900}, {1790, 1130}};
    const Mat perspective = getPerspectiveTransform(corners, seen);
    for (int cn : {1, 3, 4}) {
        Mat src(size, KX_8UC(cn)), dst;
        // The fixed seed gives the same pixels in every run.
        RNG(1).fill(src, RNG::UNIFORM, 0, 256);
        const std::string channels = ", " + std::to_string(cn) + " channels";
        for (double angle : {10., 45.}) {
            const std::string degrees = std::to_string(int(angle)) + " degrees" + channels;
            const Mat turn = getRotationMatrix2D(Point2f(960, 540), angle);
            warpAffine(src, dst, turn);
            measure("warpAffine, " + degrees, bytes(src, dst), [&] { warpAffine(src, dst, turn); });

            Mat map(size, KX_32FC2);
            // The typed view lets positions be computed in double; they narrow to float when
            // stored.
            const Mat_<double> m = turn;
            for (int y = 0; y < size.height; y++)
                for (int x = 0; x < size.width; x++)
                    map.at<Point2f>(y, x) =
                        Point2d(m(0, 0) * x + m(0, 1) * y + m(0, 2), m(1, 0) * x + m(1, 1) * y + m(1, 2));
            measure("remap, " + degrees, bytes(src, dst, map), [&] { remap(src, dst, map, noArray()); });
        }
        warpPerspective(src, dst, perspective);
        measure("warpPerspective" + channels, bytes(src, dst), [&] { warpPerspective(src, dst, perspective); });
    }
    Mat src(size, KX_8UC3), dst;
    RNG(1).fill(src, RNG::UNIFORM, 0, 256);
    const Mat turn = getRotationMatrix2D(Point2f(960, 540), 10);
    // dst is still empty when bytes is first evaluated, so src is counted twice instead.
    for (int interpolation : {INTER_NEAREST, INTER_CUBIC, INTER_LANCZOS4})
        measure("warpAffine, interpolation " + std::to_string(interpolation), bytes(src, src),
                [&] { warpAffine(src, dst, turn, Size(), interpolation); });
}
