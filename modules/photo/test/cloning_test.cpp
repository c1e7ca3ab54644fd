/*
 * Checks seamless cloning and the changes of color, illumination and texture that work on
 * gradients. The first tests build the expected image on their own: a function gives the wanted
 * gradient at a pixel, integrated() solves for the pixels that have it, and expectNear() compares
 * with a small allowance for rounding. The later ones need no solver, as the right answer is known
 * beforehand, such as an untouched image or the picture before a stain was painted on it. The last
 * one checks the sine transform by its sum and by going back.
 */
#include <cmath>
#include <functional>

#include "kestrix2/core/linear_algebra.hpp"
#include "kestrix2/imgproc/drawing.hpp"
#include "kestrix2/imgproc/filtering.hpp"
#include "kestrix2/imgproc/measurement.hpp"
#include "kestrix2/photo/hal/cloning.hpp"
#include "kestrix2/photo/retouching.hpp"
#include "test.hpp"

using namespace kx;
using namespace kx::test;

namespace {

Mat softNoise(int rows, int cols, int seed) {
    Mat m = noise({rows, cols}, KX_8UC3, seed);
    GaussianBlur(m, m, Size(5, 5), 0);
    return m;
}

using Gradient = std::function<Vec2d(int y, int x, int c)>;

// The difference to the next pixel, mirrored at the border.
Vec2d gradientOf(const Mat& m, int y, int x, int c) {
    const auto v = [&](int j, int i) { return double(m.ptr(j)[i * m.channels() + c]); };
    return Vec2d(v(y, x + 1 < m.cols ? x + 1 : x - 1) - v(y, x), v(y + 1 < m.rows ? y + 1 : y - 1, x) - v(y, x));
}

// The image with these gradients and the border of `image`, by elimination. Changes below half a level are none.
Mat integrated(const Mat& image, const Gradient& gradient) {
    // The outermost pixels are given and stay as cloned, the inner ones are the unknowns. The
    // matrix is dense with (w * h) squared entries: 110 unknowns for a 13 x 12 patch, 180 for a 17
    // x 14 image. Much larger images would make this very slow.
    Mat result = image.clone();
    const int w = image.cols - 2, h = image.rows - 2;
    for (int c = 0; c < 3; c++) {
        Mat system = Mat::zeros(w * h, w * h, KX_64F), right(w * h, 1, KX_64F), solution;
        for (int y = 1; y <= h; y++)
            for (int x = 1; x <= w; x++) {
                const int i = (y - 1) * w + x - 1;
                // The divergence. Gradients are differences to the next pixel, so their own
                // differences are taken to the previous one. Together that is the sum of the four
                // neighbours minus four times the pixel, which is what the row of the matrix
                // holds.
                double rhs =
                    gradient(y, x, c)[0] - gradient(y, x - 1, c)[0] + gradient(y, x, c)[1] - gradient(y - 1, x, c)[1];
                system.at<double>(i, i) = -4;
                for (const Point d : {Point(1, 0), Point(-1, 0), Point(0, 1), Point(0, -1)}) {
                    const Point q = Point(x, y) + d;
                    // A neighbour on the border is known, so its value moves to the right side
                    // with its sign turned. An inner one gets the coefficient 1 in the column of
                    // its own index.
                    if (q.x < 1 || q.x > w || q.y < 1 || q.y > h)
                        rhs -= image.at<Vec3b>(q.y, q.x)[c];
                    else
                        system.at<double>(i, (q.y - 1) * w + q.x - 1) = 1;
                }
                right.at<double>(i) = rhs;
            }
        solve(system, right, solution, DECOMP_LU);
        for (int i = 0; i < w * h; i++) {
            uchar& v = result.at<Vec3b>(i / w + 1, i % w + 1)[c];
            const double solved = solution.at<double>(i);
            // Fractions are cut off, not rounded, and 1 / 256 makes up for solutions that miss an
            // integer by a hair: 99.998 becomes 100, but 99.9 becomes 99.
            if (std::abs(solved - v) >= 0.5) v = saturate_cast<uchar>(std::floor(solved + 1 / 256.));
        }
    }
    return result;
}

// Rounding errors may push a value below the next integer.
void expectNear(const Mat& actual, const Mat& expected) {
    // One level of difference is allowed, in at most two channel values of the whole image. The
    // reshape is there because countNonZero takes a single channel.
    EXPECT_LE(norm(actual, expected, NORM_INF), 1);
    EXPECT_LE(countNonZero(Mat(actual != expected).reshape(1)), 2);
}

}  // namespace

TEST(Cloning, SeamlessClone) {
    const Mat src = softNoise(20, 24, 1), dst = softNoise(30, 40, 2);
    Mat mask = Mat::zeros(20, 24, KX_8U);
    mask(Rect(5, 4, 13, 12)).setTo(255);
    mask.row(0).setTo(255);  // which does not count
    // The middle of the box around the marked pixels goes to Point(20, 14). The box is 13 x 12 and
    // both halves round down to 6, so its corner lands at (14, 8).
    const Rect target(20 - 6, 14 - 6, 13, 12);
    const Mat patch = src(Rect(5, 4, 13, 12)).clone(), before = dst(target).clone();
    // Three pixels at the border of the mask keep the gradient of the destination.
    const auto isInside = [](int y, int x) { return y >= 3 && x >= 3 && y < 9 && x < 10; };
    Mat gray(patch.size(), KX_8U);
    for (size_t i = 0; i < gray.total(); i++) {
        // Gray is rounded to whole levels before gradients are taken from it; differences of
        // unrounded grays would be slightly different ones.
        const Vec3b v = *(const Vec3b*)element(patch, i);
        *element(gray, i) = saturate_cast<uchar>(0.114 * v[0] + 0.587 * v[1] + 0.299 * v[2]);
    }
    const Gradient gradients[] = {
        [&](int y, int x, int c) { return gradientOf(isInside(y, x) ? patch : before, y, x, c); },
        [&](int y, int x, int c) {
            // The choice is made for each direction on its own, so a pixel may take its horizontal
            // step from the source and its vertical one from the destination. A tie goes to the
            // destination.
            const Vec2d p = gradientOf(patch, y, x, c), d = gradientOf(before, y, x, c);
            const auto stronger = [](double a, double b) { return std::abs(a) > std::abs(b) ? a : b; };
            return isInside(y, x) ? Vec2d(stronger(p[0], d[0]), stronger(p[1], d[1])) : d;
        },
        [&](int y, int x, int c) { return isInside(y, x) ? gradientOf(gray, y, x, 0) : gradientOf(before, y, x, c); },
    };
    // The flags serve as indices, so gradients must be in the order of their values, which start
    // with 1.
    for (int flag : {CLONE_PLAIN, CLONE_MIXED, CLONE_MONOCHROME}) {
        Mat blend, expected = dst.clone();
        // copyTo writes through the view. What lies outside the target stays as in dst and is
        // compared as well.
        integrated(before, gradients[flag - 1]).copyTo(expected(target));
        seamlessClone(src, dst, mask, Point(20, 14), blend, flag);
        expectNear(blend, expected);

        Mat both = dst.clone();  // source, destination and result in one place
        seamlessClone(src, both, mask, Point(20, 14), both, flag);
        EXPECT_TRUE(same(both, blend));
    }
    // The calls must leave the mask alone: 156 pixels in the box and the 24 of row 0.
    EXPECT_EQ(countNonZero(mask), 13 * 12 + 24);
    // A new result, so that the last check can show that a refused call allocates nothing.
    Mat blend;
    EXPECT_ERROR(-215, "marked.width > 1 && marked.height > 1",
                 seamlessClone(src, dst, Mat::zeros(20, 24, KX_8U), Point(20, 14), blend));
    EXPECT_ERROR(-215, "destination.type() == KX_8UC3",
                 seamlessClone(src, Mat::zeros(30, 40, KX_8U), mask, Point(20, 14), blend));
    // The box would start at x = 2 - 6 = -4.
    EXPECT_ERROR(-215,
                 "0 <= roi.x && 0 <= roi.width && roi.x + roi.width <= m.cols && 0 <= roi.y && 0 <= roi.height && "
                 "roi.y + roi.height <= m.rows",
                 seamlessClone(src, dst, mask, Point(2, 14), blend));
    EXPECT_ERROR(-215, "destination.rows > 1 && destination.cols > 1", colorChange(src.col(0), Mat(), blend));
    EXPECT_TRUE(blend.empty());
}

TEST(Cloning, ChangesWithinAMask) {
    const Mat src = softNoise(14, 17, 3);
    Mat mask(14, 17, KX_8U, Scalar(255)), dst;
    const Mat kept = mask.clone();

    colorChange(src, mask, dst, 1.5f, 0.5f, 0.8f);
    // The call takes red, green, blue, but channels are stored blue first. 0.8f stays a float
    // because it differs slightly from the double 0.8, while 0.5 and 1.5 are exact in both.
    const double factors[] = {0.8f, 0.5, 1.5};
    expectNear(dst, integrated(src, [&](int y, int x, int c) { return gradientOf(src, y, x, c) * factors[c]; }));

    illuminationChange(src, Mat(), dst, 0.3f, 0.6f);
    expectNear(dst, integrated(src, [&](int y, int x, int c) {
                   const Vec2d g = gradientOf(src, y, x, c);
                   // Strong gradients shrink more than weak ones: a length of 10 is multiplied by
                   // (0.3 / 10) to the power of 0.6 = 0.12, a length of 1 by 0.49. Zero is left
                   // out, as it can't be divided by.
                   const double length = std::hypot(g[0], g[1]);
                   return length > 0 ? g * std::pow(0.3 / length, 0.6) : g;
               }));

    Mat edges;
    Canny(src, edges, 100, 200);
    // Without edges the expected gradient would be 0 everywhere, and nothing would be said about
    // those that are kept.
    ASSERT_GT(countNonZero(edges), 0);
    textureFlattening(src, mask, dst, 100, 200);
    expectNear(dst, integrated(src, [&](int y, int x, int c) {
                   const Vec2d g = gradientOf(src, y, x, c);
                   // A gradient lies between two pixels and is kept if either of them is an edge.
                   const auto isEdge = [&](int j, int i) { return j < 14 && i < 17 && edges.at<uchar>(j, i); };
                   return Vec2d(isEdge(y, x) || isEdge(y, x + 1) ? g[0] : 0,
                                isEdge(y, x) || isEdge(y + 1, x) ? g[1] : 0);
               }));
    EXPECT_TRUE(same(mask, kept));
}

TEST(Cloning, IlluminationKeepsDetails) {
    // Faint stripes, a strong edge, and faint stripes.
    Mat_<Vec3b> src(40, 80), dst;
    for (int y = 0; y < src.rows; y++)
        for (int x = 0; x < src.cols; x++) src(y, x) = Vec3b::all(uchar((x < 40 ? 60 : 180) + (x % 8 < 4 ? 0 : 4)));
    illuminationChange(src, Mat(), dst);
    // In the source the steps at 20 and 60 are 4 and have to grow. The one at 40 goes from 64 to
    // 180, which is 116, and has to shrink without vanishing.
    const auto step = [&](int x) { return std::abs(dst(20, x)[0] - dst(20, x - 1)[0]); };
    EXPECT_GT(step(20), 4);
    EXPECT_GT(step(60), 4);
    EXPECT_LT(step(40), 100);
    EXPECT_GT(step(40), 40);
}

// All sizes of the solver.
TEST(Cloning, NothingChanged) {
    // Width comes first: {2, 9} has no inner pixel and {3, 3} just one.
    const Size sizes[] = {{2, 9}, {3, 3}, {3, 40}, {53, 4}, {90, 51}, {60, 100}, {700, 500}};
    for (const Size size : sizes) {
        const Mat src = softNoise(size.height, size.width, 4);
        Mat dst;
        colorChange(src, Mat(), dst);
        EXPECT_TRUE(same(src, dst)) << size;
        if (std::min(size.width, size.height) < 4) continue;  // too small for a clone
        seamlessClone(src, src, Mat(), Point(size.width / 2, size.height / 2), dst);
        EXPECT_TRUE(same(src, dst)) << size;
    }
}

TEST(Cloning, KeepsWhatIsFarFromASmallSpot) {
    const Mat src = softNoise(300, 400, 5);
    Mat mask = Mat::zeros(src.size(), KX_8U), far(src.size(), KX_8U, Scalar(255));
    mask(Rect(0, 140, 20, 20)).setTo(255);
    // A margin of 90 pixels around the spot may change, to the right as well as above and below.
    far(Rect(0, 50, 110, 200)).setTo(0);
    const std::function<void(Mat&)> changes[] = {
        [&](Mat& m) { colorChange(m, mask, m, 1.5f, 0.5f, 0.8f); },
        [&](Mat& m) { illuminationChange(m, mask, m); },
        [&](Mat& m) { textureFlattening(m, mask, m); },
    };
    for (const auto& change : changes) {
        Mat m = src.clone();
        change(m);
        // The first check makes sure that something happened at all, the second that it stayed
        // near the spot.
        EXPECT_GT(norm(src, m, NORM_INF), 5);
        EXPECT_EQ(norm(src, m, NORM_INF, far), 0);
    }
}

TEST(Cloning, TakesALargeStainOffAPlainWall) {
    const Mat wall(400, 450, KX_8UC3, Scalar(200, 120, 90));
    Mat m = wall.clone();
    // The stain keeps 50 pixels away from the border, so the values that the solution hangs on are
    // plain wall. The source has no gradient, and any drift across the stain would show in the
    // exact comparison.
    m(Rect(50, 50, 350, 300)).setTo(Scalar(30, 250, 100));
    seamlessClone(wall, m, Mat(), Point(225, 200), m);
    EXPECT_TRUE(same(m, wall));
}

// Nothing of them remains, and nothing moves.
TEST(Cloning, TakesStainsOffTheEdges) {
    // The source is 20 levels darker, so copying its pixels would fail, while its gradients fit.
    const Mat whole = softNoise(90, 130, 6), src = whole - Scalar::all(20);
    Mat larger;
    copyMakeBorder(whole, larger, 9, 9, 9, 9, BORDER_REFLECT);
    const Rect stains[] = {{0, 30, 21, 20},  {110, 30, 20, 21}, {50, 0, 20, 20}, {109, 69, 21, 21},
                           {0, 30, 130, 20}, {0, 0, 130, 20},   {50, 0, 20, 90}, {0, 0, 21, 90}};
    for (const Rect& stain : stains) {
        Mat m = whole.clone(), mask = Mat::zeros(whole.size(), KX_8U), dst;
        m(stain).setTo(Scalar(0, 0, 255));
        // The stain with 5 pixels around it, cut at the image: {0, 30, 21, 20} becomes 26 x 30 at
        // (0, 25), with its middle at (13, 40).
        const Rect marked = (stain - Point(5, 5) + Size(10, 10)) & Rect(Point(), whole.size());
        const Point middle = marked.tl() + Point(marked.width / 2, marked.height / 2);
        mask(marked).setTo(255);
        seamlessClone(src, m, mask, middle, dst);
        EXPECT_LE(norm(dst, whole, NORM_INF), 1) << stain;
        // The source cut to the marked box, without a mask, must do the same as the full one with
        // it.
        seamlessClone(src(marked), m, Mat(), middle, dst);
        EXPECT_LE(norm(dst, whole, NORM_INF), 1) << stain;
        // This destination has no stain and goes on for 9 pixels beyond each side, so it should
        // stay as it is.
        seamlessClone(src, larger, mask, middle + Point(9, 9), dst);
        EXPECT_LE(norm(dst, larger, NORM_INF), 1) << stain;
    }
}

TEST(Cloning, TakesALampWithItsPoleAway) {
    const Mat whole = softNoise(90, 130, 6);
    Mat m = whole.clone(), mask = Mat::zeros(whole.size(), KX_8U), dst;
    const auto draw = [](Mat& image, const Scalar& color, int margin) {
        circle(image, Point(65, 35), 25 + margin, color, FILLED);
        rectangle(image, Rect(64 - margin, 35, 3 + 2 * margin, 55), color, FILLED);
    };
    draw(m, Scalar(0, 0, 255), 0);
    draw(mask, Scalar(255), 5);
    // The mask spans x from 35 to 95 and y from 5 to the last row, 89. That is 61 x 85 pixels, so
    // a middle of (65, 47) keeps the source exactly in place.
    seamlessClone(whole, m, mask, Point(65, 47), dst);
    EXPECT_LE(norm(dst, whole, NORM_INF), 1);
}

TEST(Cloning, KeepsAnEdgeThatIsOnlyTouched) {
    const Mat whole = softNoise(90, 130, 6);
    Mat mask = Mat::zeros(60, 60, KX_8U), dst;
    circle(mask, Point(30, 30), 25, Scalar(255), FILLED);
    // The circle is 51 pixels wide, so with its middle at x = 25 it begins right at column 0. That
    // column must keep its values, while a few pixels further in the picture changes.
    seamlessClone(softNoise(60, 60, 7), whole, mask, Point(25, 45), dst);
    EXPECT_TRUE(same(dst.col(0), whole.col(0)));
    EXPECT_FALSE(same(dst.col(4), whole.col(4)));
}

TEST(Cloning, SineTransform) {
    // The using declaration makes the transform reachable from the test.
    struct Transform : Cloning {
        using Cloning::dst;
    };
    Mat v(5, 8, KX_32F), waves, back;
    RNG(1).fill(v, RNG::UNIFORM, -1, 1);
    Transform().dst(v, waves);
    double expected = 0;
    // The sum for row 2 and column 1, counted from 1 as 3 and 2. The periods come from 5 + 1 and 8
    // + 1, and the factor 4 is 2 for each direction.
    for (int y = 0; y < 5; y++)
        for (int x = 0; x < 8; x++)
            expected += 4 * v.at<float>(y, x) * std::sin(M_PI / 6 * (y + 1) * 3) * std::sin(M_PI / 9 * (x + 1) * 2);
    EXPECT_NEAR(waves.at<float>(2, 1), expected, 1e-5);
    Transform().dst(waves, back, true);
    EXPECT_LT(norm(v, back, NORM_INF), 1e-6);
}
