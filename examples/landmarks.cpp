// What a picture tells: its edges, its strongest corners, and where a small pattern lies in it.
#include <cmath>
#include <iostream>

#include "kestrix2/imgproc.hpp"
#include "picture.hpp"

using namespace kx;

namespace {

// The outline of a rectangle, two pixels wide.
void frame(Mat& picture, const Rect& r, const Scalar& color) {
    for (const Rect& side : {Rect(r.x, r.y, r.width, 2), Rect(r.x, r.y + r.height - 2, r.width, 2),
                             Rect(r.x, r.y, 2, r.height), Rect(r.x + r.width - 2, r.y, 2, r.height)})
        picture(side).setTo(color);
}

}  // namespace

int main(int argc, char** argv) {
    const std::string folder = argc > 1 ? argv[1] : ".";

    // A tilted chessboard beside a ringed planet, in uneven light and with a little noise.
    Mat board(240, 240, KX_8U), scene;
    for (int y = 0; y < board.rows; y++)
        for (int x = 0; x < board.cols; x++) board.at<uchar>(y, x) = (x / 40 + y / 40) % 2 ? 200 : 60;
    Mat_<double> turn = getRotationMatrix2D(Point2f(120, 120), 14, 0.85);
    turn(0, 2) += 30;
    turn(1, 2) += 30;
    warpAffine(board, scene, turn, Size(480, 300), INTER_LINEAR, BORDER_CONSTANT, Scalar(120));
    RNG random(1);
    for (int y = 0; y < scene.rows; y++)
        for (int x = 0; x < scene.cols; x++) {
            uchar& v = scene.at<uchar>(y, x);
            const double u = x - 385, w = y - 120, ring = std::hypot(u + w, 3 * (u - w));
            if (std::hypot(u, w) < 30 || (ring > 75 && ring < 95)) v = 220;
            v = uchar(v * (1 - 0.0008 * x) + random.uniform(0, 9));
        }

    Mat edges;
    Canny(scene, edges, 100, 200);

    std::vector<Point2f> corners;
    goodFeaturesToTrack(scene, corners, 40, 0.1, 12);

    // The planet again, from another picture: darker and noisier.
    const Rect planet(332, 68, 106, 106);
    Mat pattern, scores, noise(planet.size(), KX_8U);
    randu(noise, 0, 30);
    scene(planet).convertTo(pattern, -1, 0.6);
    pattern += noise;
    matchTemplate(scene, pattern, scores, TM_CCOEFF_NORMED);
    Point found;
    double score;
    minMaxLoc(scores, nullptr, &score, nullptr, &found);

    Mat marked, outlines, picture;
    cvtColor(scene, marked, COLOR_GRAY_TO_BGR);
    cvtColor(edges, outlines, COLOR_GRAY_TO_BGR);
    for (const Point2f p : corners) marked(Rect(int(p.x) - 2, int(p.y) - 2, 5, 5)).setTo(Scalar(0, 120, 255));
    frame(marked, Rect(found, planet.size()), Scalar(80, 220, 80));
    hconcat(marked, outlines, picture);
    savePicture(folder + "/landmarks.png", picture);
    std::cout << corners.size() << " corners; the pattern lies at " << found << " and fits by " << score << "\n";
}
