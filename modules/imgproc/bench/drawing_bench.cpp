/*
 * Times filled shapes, polygons, lines and text drawn on one 1920x1080 colour image. The image is
 * never cleared between measurements, so each draws over the last, and all are given the byte
 * count of the whole image however little of it they cover.
 */
#include "bench.hpp"
#include "kestrix2/core.hpp"
#include "kestrix2/imgproc/drawing.hpp"

using namespace kx;
using namespace kx::bench;

BENCH(drawing) {
    Mat m(1080, 1920, KX_8UC3, Scalar(0));
    const Scalar color(10, 20, 30);
    const size_t image = copyOf(m);
    measure("rectangle, filled", image, [&] { rectangle(m, Rect(0, 0, 1920, 1080), color, FILLED); });
    measure("circle, filled, radius 500", image, [&] { circle(m, {960, 540}, 500, color, FILLED); });
    measure("ellipse, filled, smooth", image, [&] {
        ellipse(m, {960, 540}, {900, 500}, 10, 0, 360, color, FILLED, LINE_ANTIALIASED);
    });
    RNG random(1);
    std::vector<std::vector<Point>> star(1, std::vector<Point>(101)), short_(1000);
    // Successive corners are 2 radians apart on an ellipse, so the edges are long chords that
    // cross one another many times.
    for (int i = 0; i < 101; i++) star[0][i] = {960 + int(900 * std::cos(i * 2.)), 540 + int(500 * std::sin(i * 2.))};
    // The thousand lines reach about 20 pixels at most along each axis, so setting up a line
    // weighs more than its pixels.
    for (auto& s : short_) {
        const Point p(random.uniform(0, 1900), random.uniform(0, 1060));
        s = {p, p + Point(random.uniform(0, 20), random.uniform(0, 20))};
    }
    measure("fillPoly, 101 corners", image, [&] { fillPoly(m, star, color); });
    measure("polylines, 101 long lines", image, [&] { polylines(m, star, true, color); });
    measure("polylines, 101 long smooth lines", image, [&] { polylines(m, star, true, color, 1, LINE_ANTIALIASED); });
    measure("polylines, 1000 short lines", image, [&] { polylines(m, short_, false, color); });
    measure("polylines, 1000 short lines of thickness 3", image, [&] { polylines(m, short_, false, color, 3); });
    measure("putText, 43 letters", image, [&] {
        putText(m, "The quick brown fox jumps over the lazy dog", {20, 500}, FONT_SIMPLEX, 2, color);
    });
}
