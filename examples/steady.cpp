// A film from a hand that shakes and turns lies still: corners of the first frame, found again in every other one, tell
// how the camera moved. The picture is the mean of all frames: on the left as they were filmed, on the right steadied.
#include <cmath>
#include <iostream>
#include <kestrix2/imgproc.hpp>

#include "picture.hpp"

using namespace kx;

namespace {

// Houses at the water, in the evening.
Mat town() {
    constexpr int shore = 270;
    Mat_<Vec3b> picture(360, 480);
    RNG random(5);
    for (int y = 0; y < shore; y++) picture.row(y) = Scalar(110 - y * 0.1, 50 + y * 0.35, 30 + y * 0.8);
    for (int i = 0; i < 60; i++) picture(Point{random.uniform(0, 480), random.uniform(0, 130)}) = Vec3b::all(230);
    circle(picture, {345, 62}, 16, Scalar(190, 235, 250), FILLED, LINE_ANTIALIASED);

    const Scalar walls[] = {{70, 75, 150}, {120, 105, 70}, {70, 130, 175}, {85, 100, 85}, {60, 60, 110}};
    for (int x = 0; x < picture.cols; x += 60) {
        const int top = random.uniform(95, 150);
        const std::vector<Point> front{{x, shore}, {x, top}, {x + 30, top - 40}, {x + 59, top}, {x + 59, shore}};
        fillPoly(picture, front, walls[x / 60 % 5], LINE_ANTIALIASED);
        for (Rect window(x + 8, top + 6, 11, 17); window.br().y < shore - 5; window.y += 28)
            for (const int right : {0, 17, 34})
                picture(window + Point(right, 0)) = random.uniform(0, 3) ? Scalar(110, 210, 250) : Scalar(60, 40, 35);
    }
    for (int y = shore; y < picture.rows; y++) picture.row(2 * shore - 1 - y).convertTo(picture.row(y), -1, 0.5);
    return picture;
}

// The matrix that leads from the first frame to another one: a turn by a few degrees, a shift, and a growth if the
// camera came closer. The guess is off by less than `reach` pixels.
Mat findMovement(const Mat& first, const Mat& frame, const std::vector<Point2f>& corners, const Mat& guess) {
    constexpr int radius = 12, reach = 14;
    const auto around = [](Point p, int r) { return Rect(p.x - r, p.y - r, 2 * r + 1, 2 * r + 1); };
    const auto isInside = [&](const Rect& r) { return (r & Rect(Point(), frame.size())) == r; };
    // Where a parabola through the best fit, b, and its neighbours has its top.
    const auto top = [](float a, float b, float c) { return (a - c) / (2 * (a - 2 * b + c)); };

    // Each corner that is found gives two equations for the change of the guess.
    std::vector<Point2f> guessed;
    transform(corners, guessed, guess);
    Mat_<double> equations, x;
    for (size_t i = 0; i < corners.size(); i++) {
        const Rect pattern = around(corners[i], radius), area = around(guessed[i], radius + reach);
        if (!isInside(pattern) || !isInside(area)) continue;
        Mat_<float> fit;
        Point p;
        matchTemplate(frame(area), first(pattern), fit, TM_CCOEFF_NORMED);
        minMaxLoc(fit, nullptr, nullptr, nullptr, &p);
        if (!around({reach, reach}, reach - 1).contains(p)) continue;

        const Point2f c = corners[i], start = Point2f(area.tl() + Point(radius, radius)) - guessed[i];
        const float dx = start.x + float(p.x) + top(fit(p.y, p.x - 1), fit(p), fit(p.y, p.x + 1));
        const float dy = start.y + float(p.y) + top(fit(p.y - 1, p.x), fit(p), fit(p.y + 1, p.x));
        equations.push_back(Mat_<double>{{c.x, -c.y, 1, 0, dx}, {c.y, c.x, 0, 1, dy}});
    }
    if (equations.empty()) return guess;

    // A few corners are mistaken for others: the worst equation becomes 0 = 0 until the rest agree to a pixel.
    const Mat a = equations.colRange(0, 4), b = equations.col(4);
    double error;
    do {
        Point worst;
        solve(a, b, x, DECOMP_SVD);
        minMaxLoc(abs(a * x - b), nullptr, &error, nullptr, &worst);
        equations.row(worst.y) = 0;
    } while (error > 1);
    return guess + Mat_<double>{{x(0), -x(1), x(2)}, {x(1), x(0), x(3)}};
}

}  // namespace

int main(int argc, char** argv) {
    const std::string folder = argc > 1 ? argv[1] : ".";

    const Mat scene = town();
    constexpr int count = 60;
    RNG random(1);
    Vec3d hand;  // a turn in degrees, and a shift
    Mat frame, grain(scene.size(), KX_16SC3), gray, first, steady, movement = Mat::eye(2, 3, KX_64F);
    Mat filmed = Mat::zeros(scene.size(), KX_32FC3), steadied = filmed.clone();
    std::vector<Point2f> corners, seen, found;
    double shaken = 0, left = 0;
    for (int i = 0; i < count; i++) {
        // The hand films.
        Mat_<double> truth = getRotationMatrix2D(Point2f(240, 180), hand[0]);
        truth(0, 2) += hand[1];
        truth(1, 2) += hand[2];
        hand = hand * 0.9 + Vec3d{random.gaussian(0.5), random.gaussian(3), random.gaussian(3)};
        warpAffine(scene, frame, truth, Size(), INTER_CUBIC, BORDER_REPLICATE);
        random.fill(grain, RNG::NORMAL, 0, 10);
        add(frame, grain, frame, noArray(), KX_8U);

        // A film of your own needs only this.
        cvtColor(frame, gray, COLOR_BGR_TO_GRAY);
        if (i == 0) {
            first = gray.clone();
            goodFeaturesToTrack(first, corners, 60, 0.05, 20);
        }
        movement = findMovement(first, gray, corners, movement);
        warpAffine(frame, steady, movement, Size(), INTER_CUBIC | WARP_INVERSE_MAP, BORDER_REPLICATE);

        add(filmed, frame, filmed, noArray(), KX_32F);
        add(steadied, steady, steadied, noArray(), KX_32F);
        transform(corners, seen, truth);
        transform(corners, found, movement);
        shaken += norm(seen, corners, NORM_L2SQR);
        left += norm(seen, found, NORM_L2SQR);
    }

    const Rect view(30, 30, scene.cols - 60, scene.rows - 60);  // without the borders, which some frames don't show
    Mat both(view.height, 2 * view.width + 8, KX_8UC3, Scalar::all(255));
    filmed(view).convertTo(both.colRange(0, view.width), KX_8U, 1.0 / count);
    steadied(view).convertTo(both.colRange(view.width + 8, both.cols), KX_8U, 1.0 / count);
    savePicture(folder + "/steady.png", both);
    const double n = count * double(corners.size());
    std::cout << "Corners move by " << std::sqrt(shaken / n) << " pixels, steadied by " << std::sqrt(left / n) << "\n";
}
