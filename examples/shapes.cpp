// A page with every shape, line type and font.
#include "kestrix2/imgproc.hpp"
#include "picture.hpp"

int main(int argc, char** argv) {
    const std::string folder = argc > 1 ? argv[1] : ".";
    using namespace kx;

    const Scalar ink(90, 50, 30), red(60, 60, 220), green(90, 170, 60), blue(220, 140, 50), yellow(60, 200, 240);
    Mat page(620, 800, KX_8UC3, Scalar(245, 250, 252));

    // Lines: of pixels that share an edge, or a corner too, and smooth ones; each of them thin and thick.
    int x = 20;
    for (const int type : {LINE_4, LINE_8, LINE_ANTIALIASED})
        for (const int thickness : {1, 5}) {
            line(page, {x, 100}, {x + 40, 20}, ink, thickness, type);
            x += 30;
        }
    arrowedLine(page, {230, 100}, {300, 20}, red, 2, LINE_ANTIALIASED, 0, 0.2);

    // Shapes are drawn as outlines or filled.
    rectangle(page, Rect(330, 20, 90, 80), yellow, FILLED);
    rectangle(page, Rect(330, 20, 90, 80), ink, 2);
    circle(page, {480, 60}, 40, green, FILLED, LINE_ANTIALIASED);
    circle(page, {480, 60}, 25, ink, 3, LINE_ANTIALIASED);
    ellipse(page, {590, 60}, {55, 30}, 30, 0, 360, blue, 3, LINE_ANTIALIASED);
    ellipse(page, {710, 60}, {60, 40}, 0, 30, 330, red, FILLED, LINE_ANTIALIASED);

    // Where a polygon crosses itself it stays free, and where another one lies inside.
    std::vector<Point> corners;
    ellipse2Poly(Point(75, 185), {55, 55}, -90, 0, 360, 72, corners);
    const std::vector<Point> star = {corners[0], corners[2], corners[4], corners[1], corners[3]};
    const std::vector<std::vector<Point>> polygons = {
        star, {{150, 130}, {240, 130}, {240, 225}, {150, 225}}, {{170, 150}, {195, 205}, {220, 150}}};
    fillPoly(page, polygons, blue, LINE_ANTIALIASED);
    polylines(page, polygons, true, ink, 1, LINE_ANTIALIASED);
    for (int marker = MARKER_CROSS; marker <= MARKER_TRIANGLE_DOWN; marker++)
        drawMarker(page, {290 + 70 * marker, 180}, red, marker, 40, 2, LINE_ANTIALIASED);

    // Each face, and its italic letters if it has any.
    const char* const faces[] = {"Simplex", "Plain", "Duplex",         "Complex",
                                 "Triplex", "Small", "Script simplex", "Script complex"};
    for (int face = FONT_SIMPLEX; face <= FONT_SCRIPT_COMPLEX; face++) {
        const int y = 280 + 44 * face;
        putText(page, std::string(faces[face]) + " & 0123?", {20, y}, face, 1, ink, 1, LINE_ANTIALIASED);
        const bool italic = face == FONT_PLAIN || (face >= FONT_COMPLEX && face <= FONT_COMPLEX_SMALL);
        if (italic) putText(page, "Italic {_~`^}", {420, y}, face | FONT_ITALIC, 1, ink, 1, LINE_ANTIALIASED);
    }
    putText(page, "\u041F\u0440\u0438\u0432\u0435\u0442", {640, 412}, FONT_COMPLEX, 1, red, 2, LINE_ANTIALIASED);

    savePicture(folder + "/shapes.png", page);
}
