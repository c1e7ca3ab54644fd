// What holds whatever the formulas of an operation are: a picture that is turned, in another unit or drawn in tiles
// gives the result that is. These tests stand beside the topmost module because they take operations of all of them.
#include <functional>

#include "kestrix2/imgproc.hpp"
#include "kestrix2/photo.hpp"
#include "test.hpp"

using namespace kx;
using namespace kx::test;

namespace {

using Call = std::function<Mat(const Mat& picture)>;

// Shades and a star, with a little noise.
Mat picture() {
    // Has to come out the same at every call, because the laws call it again to compare. It stays
    // below 225, so colored does not clip it unless it is brightened first.
    Mat m(72, 72, KX_32F), grain;
    for (int y = 0; y < m.rows; y++)
        for (int x = 0; x < m.cols; x++) m.at<float>(y, x) = 60 + x + 0.5f * y;
    for (const Point ray : {Point(30, -30), Point(30, 0), Point(30, 30), Point(0, 30)})
        line(m, Point(36, 36) - ray, Point(36, 36) + ray, Scalar(220), 2);
    noise({m.rows, m.cols}, KX_8U).convertTo(grain, KX_32F, 1 / 64.);
    return m + grain;
}

// The channels differ in strength, so mixing them up would change the result.
Mat colored(const Mat& m) {
    Mat result;
    merge(std::vector<Mat>{m, m * 0.8, m * 0.5}, result);
    result.convertTo(result, KX_8U);
    return result;
}

// The laws, each as the largest deviation from it.

double turned(const Call& call) {
    // Bit 4 transposes, and the lower two bits 1, 2 and 3 become the flip codes -1, 0 and 1. Ways
    // 1 to 7 are thus the seven turns and mirrorings of a square other than leaving it alone.
    const auto turn = [](Mat m, int way) {
        if (way & 4) m = m.t();
        if (way & 3) flip(m, m, (way & 3) - 2);
        return m;
    };
    const Mat upright = call(picture());
    double worst = 0;
    // Without the clone, flipping in place would change upright for the ways that follow. Dividing
    // by 72 makes the norm a root mean square for one channel of 72 x 72. The picture must be
    // square, or a transposed result would not fit.
    for (int way = 1; way < 8; way++)
        worst = std::max(worst, norm(call(turn(picture(), way)), turn(upright.clone(), way), NORM_L2) / 72);
    return worst;
}

// A power of two changes only the exponents, so the scaling itself adds no rounding error.
double inAnotherUnit(const Call& call) { return norm(call(picture()), call(picture() * 0x1p-60), NORM_INF); }

// How far the result lies above the picture anywhere.
double above(const Call& call) {
    // Signed, so a result that lies below the picture everywhere gives a negative number and
    // passes.
    double most;
    minMaxLoc(call(picture()) - picture(), nullptr, &most);
    return most;
}

// What is drawn in `canvas` at places of the whole one.
double inTiles(const std::function<void(Mat& canvas, Point origin)>& draw) {
    Mat whole = Mat::zeros(90, 120, KX_8U), tiled = whole.clone();
    draw(whole, Point());
    for (int y = 0; y < whole.rows; y += 15)
        for (int x = 0; x < whole.cols; x += 24) {
            // A view into tiled, so drawing in it fills the large canvas. Tiles of 24 x 15 cover
            // 120 x 90 exactly. The drawing has to subtract origin from its points.
            Mat tile = tiled(Rect(x, y, 24, 15));
            draw(tile, Point(x, y));
        }
    return countNonZero(whole != tiled);
}

}  // namespace

TEST(Laws, Hold) {
    Mat hole = Mat::zeros(72, 72, KX_8U), all = Mat(72, 72, KX_8U, Scalar(255)), corner = Mat::ones(4, 3, KX_8U);
    // The mask is not turned with the picture, so it must look the same after every turn: 18 + 53
    // = 71 puts the holes evenly around the centre. They lie on the diagonal rays of the star,
    // which the fill has to carry on.
    for (const Point p : {Point(18, 18), Point(18, 53), Point(53, 18), Point(53, 53)})
        circle(hole, p, 5, Scalar(255), FILLED);
    // Without this cell the element differs from its half turn. The opening then stays below the
    // picture only if its dilation uses the offsets of its erosion reversed.
    corner.at<uchar>(0, 0) = 0;
    // Three of the points are far outside the canvas, so clipping to a tile must not move the
    // pixels of a line.
    const std::vector<Point> outline = {{-300, -47}, {170, 15}, {95, 400}, {20, 33}};
    const auto drawn = [&](int lineType) {
        return inTiles([=](Mat& canvas, Point origin) {
            for (const Point p : outline) line(canvas, Point(61, 38) - origin, p - origin, Scalar(255), 1, lineType);
        });
    };

    // The deviations are worked out while the table is built, and the loop below only compares
    // them. A new law is one more row.
    const struct {
        const char* name;
        double allowed, deviation;
    } laws[] = {
        {"resize", 1e-4, turned([](const Mat& m) {
             Mat larger;
             resize(m, larger, Size(80, 80), 0, 0, INTER_AREA);
             return larger;
         })},
        {"opening", 0, above([&](const Mat& m) {
             Mat opened;
             morphologyEx(m, opened, MORPH_OPEN, corner);
             return opened;
         })},
        {"closing", 0, above([&](const Mat& m) {
             Mat closed;
             // Closing the negative must not go below it, so the result negated back must not rise
             // above the picture.
             morphologyEx(-m, closed, MORPH_CLOSE, corner);
             return Mat(-closed);
         })},
        {"bilateralFilter", 1e-5, inAnotherUnit([](const Mat& m) {
             Mat smooth;
             // The colour range follows the largest value and the result is divided by it, so the
             // unit cancels out.
             bilateralFilter(m, smooth, 5, norm(m, NORM_INF) / 4, 2);
             return Mat(smooth / norm(m, NORM_INF));
         })},
        {"normalize", 1e-5, inAnotherUnit([](const Mat& m) {
             Mat stretched;
             normalize(m, stretched, 1, 0, NORM_MINMAX);
             return stretched;
         })},
        {"compareHist", 1e-5, inAnotherUnit([](const Mat& m) {
             return Mat(1, 1, KX_64F, Scalar(compareHist(m, m.t(), HIST_CORRELATION)));
         })},
        {"line", 0, drawn(LINE_8)},
        {"line of 4 neighbours", 0, drawn(LINE_4)},
        {"fillPoly", 0, inTiles([&](Mat& canvas, Point origin) {
             fillPoly(canvas, std::vector<std::vector<Point>>{outline}, Scalar(255), LINE_8, 0, -origin);
         })},
        {"linearPolar", 0.01, turned([](const Mat& m) {
             Mat polar, back;
             // 35.5 is the middle of the indices 0 to 71, so a turn leaves the centre in place.
             linearPolar(m, polar, Point2f(35.5f, 35.5f), 30, INTER_CUBIC);
             linearPolar(polar, back, Point2f(35.5f, 35.5f), 30, INTER_CUBIC | WARP_INVERSE_MAP);
             return back;
         })},
        {"createMergeMertens", 0.01, turned([](const Mat& m) {
             Mat merged;
             // Doubling pushes the star and the brighter shades past 255, so the exposures differ
             // in what they have lost and not just in scale.
             createMergeMertens()->process(std::vector<Mat>{colored(m / 2), colored(m), colored(m * 2)}, merged);
             return merged;
         })},
        {"inpaint", 4.5, turned([&](const Mat& m) {
             Mat whole;
             inpaint(colored(m), hole, whole, 5, INPAINT_NS);
             return whole;
         })},
        {"seamlessClone", 8, turned([&](const Mat& m) {
             Mat cloned;
             // Both the full mask and the plain target look the same after a turn, so only the
             // picture changes.
             seamlessClone(colored(m), Mat(90, 90, KX_8UC3, Scalar::all(100)), all, Point(45, 45), cloned, CLONE_MIXED);
             return cloned;
         })},
        {"textureFlattening", 8, turned([&](const Mat& m) {
             Mat flat;
             textureFlattening(colored(m), all, flat, 30, 60, 3);
             return flat;
         })},
        {"denoise_TVL1", 3.5, turned([&](const Mat& m) {
             Mat clean, gray;
             m.convertTo(gray, KX_8U);
             denoise_TVL1({gray}, clean, 1, 30);
             return clean;
         })},
    };
    for (const auto& law : laws) EXPECT_LE(law.deviation, law.allowed) << law.name;
}
