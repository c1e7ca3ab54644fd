/*
 * Checks inpaint against a slow model of the same fill and against properties that hold for any
 * correct result. Reference copies the image, works out its distance map t, then marches inward
 * from the known edge and fills a pixel as soon as its distance is known, so later pixels build on
 * earlier ones. Two tests compare the result with that model. The others look at empty and full
 * masks, plain images, slopes, extreme light and refused arguments.
 */
#include <cmath>
#include <list>

#include "kestrix2/imgproc/filtering.hpp"
#include "kestrix2/photo/retouching.hpp"
#include "test.hpp"

using namespace kx;
using namespace kx::test;

namespace {

// Row and column. In the band they count the frame, so image pixel (0, 0) is {1, 1} there.
struct Place {
    int i, j;
};

// Pixel by pixel, with a frame of one pixel around the image, from a list that is kept in order.
template <class T>
class Reference {
public:
    // The mask is copied into the framed grid, the starting band is collected, and then the
    // marches run. The radius must be at least 1: a pixel is reached from a known neighbour at
    // distance 1, so the window then holds at least one known pixel.
    Reference(const Mat& src, const Mat& mask, int radius, int method)
        : image(src.clone()), r(radius), telea(method == INPAINT_TELEA), rows(src.rows + 2), cols(src.cols + 2) {
        missing = Mat_<uchar>(rows, cols, uchar(0));
        for (int i = 1; i < rows - 1; i++)
            for (int j = 1; j < cols - 1; j++) missing(i, j) = mask.at<uchar>(i - 1, j - 1) != 0;
        Mat_<uchar> ring(rows, cols, uchar(0));
        std::list<Place> band;
        for (int i = 1; i < rows - 1; i++)
            for (int j = 1; j < cols - 1; j++) {
                if (missing(i, j)) continue;
                // Known pixels that touch a hole are at distance 0 and start both marches.
                if (missing(i - 1, j) || missing(i + 1, j) || missing(i, j - 1) || missing(i, j + 1)) {
                    t(i, j) = 0;
                    band.push_back({i, j});
                    continue;
                }
                // Marks the known pixels that have a missing one within r. The square contains the
                // circle of forWindow, so the pixels that fillTelea weighs get their distance from
                // the first march.
                for (int k = std::max(i - r, 0); k <= std::min(i + r, rows - 1); k++)
                    for (int l = std::max(j - r, 0); l <= std::min(j + r, cols - 1); l++) ring(i, j) |= missing(k, l);
            }
        // Only fillTelea reads t for its weights, so only it needs distances outside the holes.
        // They are negated to make t rise steadily from the known side into the hole. Pixels that
        // were not reached keep 1e6.
        if (telea) {
            march(band, ring, [](int, int) {});
            for (float& v : t)
                if (v < 1e6f) v = -v;
        }
        // Here missing itself is the set to march through. A filled pixel is cleared in it and
        // counts as known from then on.
        march(band, missing, [this](int i, int j) {
            for (int c = 0; c < image.channels(); c++) telea ? fillTelea(i, j, c) : fillLines(i, j, c);
        });
    }

    Mat image;

private:
    // Visits the pixels of inside by growing distance. The front is taken by value, so one band
    // can serve two marches, while inside is used up.
    template <class F>
    void march(std::list<Place> front, Mat_<uchar>& inside, F fill) {
        for (; !front.empty(); front.pop_front()) {
            const Place p = front.front();
            for (const Place q : {Place{p.i - 1, p.j}, {p.i, p.j - 1}, {p.i + 1, p.j}, {p.i, p.j + 1}}) {
                // The frame is never inside, so q is a pixel of the image and its neighbours can
                // be read without a range check.
                if (!inside(q.i, q.j)) continue;
                // Distance of q judged from one vertical neighbour a and one horizontal neighbour
                // b. With one of them settled it is that one plus 1. With both settled and less
                // than 1 apart it solves for a straight front: a = b = 0 gives sqrt(2) / 2, about
                // 0.71. The condition keeps the root's argument positive.
                const auto s = [&](int i, int j) {
                    const double a = t(i, q.j), b = t(q.i, j);
                    const bool in = inside(i, q.j), in2 = inside(q.i, j);
                    return float(in != in2                    ? 1 + (in ? b : a)
                                 : in || std::abs(a - b) >= 1 ? 1 + std::min(a, b)
                                                              : (a + b + std::sqrt(2 - (a - b) * (a - b))) / 2);
                };
                t(q.i, q.j) =
                    std::min({s(q.i - 1, q.j - 1), s(q.i + 1, q.j - 1), s(q.i - 1, q.j + 1), s(q.i + 1, q.j + 1)});
                // The distance must be set before the fill, which reads it, and q must still count
                // as missing during the fill: as its own neighbour it would have q = 0 and divide
                // by zero.
                fill(q.i, q.j);
                inside(q.i, q.j) = 0;
                // Searched from the back, so that equal distances stay in order of arrival, which
                // decides what later fills can see. The pixel p is still in the list here, so
                // there is an element to compare with.
                auto place = front.end();
                while (t(std::prev(place)->i, std::prev(place)->j) > t(q.i, q.j)) --place;
                front.insert(place, q);
            }
        }
    }

    // Calls f for the known pixels in the circle of radius r. The last four arguments are image
    // coordinates, shifted inward at the border so that km - 1, kp + 1 and their column
    // counterparts stay inside. With 42 framed rows, k = 5 gives km = kp = 4, k = 1 gives km = 1,
    // and k = 40 gives km = 39 and kp = 38. This needs an image of at least two rows and two
    // columns.
    template <class F>
    void forWindow(int i, int j, F f) {
        for (int k = std::max(i - r, 1); k <= std::min(i + r, rows - 2); k++)
            for (int l = std::max(j - r, 1); l <= std::min(j + r, cols - 2); l++)
                if (!missing(k, l) && (k - i) * (k - i) + (l - j) * (l - j) <= r * r) {
                    // Set before f runs, because at falls back on it. It is in image coordinates
                    // and known.
                    own = {k - 1, l - 1};
                    f(k, l, k == 1 ? 1 : k - 1, k == rows - 2 ? k - 2 : k - 1, l == 1 ? 1 : l - 1,
                      l == cols - 2 ? l - 2 : l - 1);
                }
    }
    // A pixel at the border that would borrow a missing value keeps to its own.
    float at(int y, int x, int c) {
        const bool mayRead = !missing(y + 1, x + 1);
        return image.ptr<T>(mayRead ? y : own.i)[(mayRead ? x : own.j) * image.channels() + c];
    }
    // Difference across a place whose neighbours may be missing: none if both are, one-sided if
    // one is.
    static float choose(bool before, bool after, float both, float fromHere, float toHere) {
        return before && after ? 0 : before ? fromHere : after ? toHere : both;
    }

    void fillTelea(int i, int j, int c) {
        const float gx = choose(missing(i, j - 1), missing(i, j + 1), (t(i, j + 1) - t(i, j - 1)) * 0.5f,
                                t(i, j + 1) - t(i, j), t(i, j) - t(i, j - 1));
        const float gy = choose(missing(i - 1, j), missing(i + 1, j), (t(i + 1, j) - t(i - 1, j)) * 0.5f,
                                t(i + 1, j) - t(i, j), t(i, j) - t(i - 1, j));
        float value = 0, sum = 1e-20f, least = INFINITY, most = -INFINITY;
        forWindow(i, j, [&](int k, int l, int km, int kp, int lm, int lp) {
            const float x = float(j - l), y = float(i - k), q = x * x + y * y;
            float direction = x * gx + y * gy;
            if (std::abs(direction) <= 0.01f) direction = 1e-6f;
            // Weight falls with the cube of the distance and with the difference in t, and grows
            // along the gradient of t. Two pixels to the left, with equal t, gx = 1 and gy = 0, it
            // is 2 / 8 = 0.25. The tiny direction above keeps pixels at right angles from dropping
            // out.
            const float w = std::abs(1 / (q * std::sqrt(q)) * (1 / (1 + std::abs(t(k, l) - t(i, j)))) * direction);
            const float ix = choose(missing(k, l - 1), missing(k, l + 1), (at(km, lp + 1, c) - at(km, lm - 1, c)) / 2,
                                    at(km, lp + 1, c) - at(km, lm, c), at(km, lp, c) - at(km, lm - 1, c));
            const float iy = choose(missing(k - 1, l), missing(k + 1, l), (at(kp + 1, lm, c) - at(km - 1, lm, c)) / 2,
                                    at(kp + 1, lm, c) - at(km, lm, c), at(kp, lm, c) - at(km - 1, lm, c));
            const float color = at(km, lm, c);
            // The colour is carried on along its slope, less so deeper in the hole: at t = 1 the
            // slope counts half.
            value += w * (color + 1 / (1 + t(i, j)) * (ix * x + iy * y));
            sum += w;
            least = std::min(least, color);
            most = std::max(most, color);
        });
        // Carrying slopes on can overshoot, so the mean is held between the extremes of the
        // colours used.
        image.ptr<T>(i - 1)[(j - 1) * image.channels() + c] = saturate_cast<T>(std::clamp(value / sum, least, most));
    }

    void fillLines(int i, int j, int c) {
        float value = 0, sum = 1e-20f;
        forWindow(i, j, [&](int k, int l, int km, int kp, int lm, int lp) {
            const float x = float(l - j), y = float(k - i), q = x * x + y * y;
            const float d = at(kp + 1, lm, c) - at(kp, lm, c), u = at(kp, lm, c) - at(km - 1, lm, c);
            const float e = at(km, lp + 1, c) - at(km, lm, c), w = at(km, lm, c) - at(km, lm - 1, c);
            // Here gx is the difference between rows and gy the one between columns. One-sided
            // differences are doubled to match d + u, which spans two steps.
            const float gx = choose(missing(k - 1, l), missing(k + 1, l), d + u, 2 * d, 2 * u);
            const float gy = choose(missing(k, l - 1), missing(k, l + 1), e + w, 2 * e, 2 * w);
            // Zero when the neighbour lies along the gradient, largest when it lies along a line
            // of equal brightness. Divided by both lengths it is at most 1. Flat surroundings take
            // the 1e-6 branch, which avoids 0 / 0.
            const float along = std::abs(x * gx - y * gy);
            const float weight =
                1 / (q * q + 1) * (along <= 0.01f ? 1e-6f : along / std::sqrt(q * (gx * gx + gy * gy)));
            value += weight * at(km, lm, c);
            sum += weight;
        });
        image.ptr<T>(i - 1)[(j - 1) * image.channels() + c] = saturate_cast<T>(double(value) / sum);
    }

    const int r;
    const bool telea;
    const int rows, cols;
    Place own;
    Mat_<uchar> missing;
    // Built from rows and cols, so it has to be declared after them.
    Mat_<float> t{rows, cols, 1e6f};
};

// Scratches, grains, a hole, and something at every side.
Mat damage(int rows, int cols) {
    Mat_<uchar> mask(rows, cols, uchar(0));
    for (int y = 0; y < rows; y++)
        for (int x = 0; x < cols; x++)
            mask(y, x) = (y + 2 * x) % 37 < 2 || (y * 31 + x * 17) % 97 == 0 || std::hypot(y - 20, x - 25) < 8;
    return mask;
}

}  // namespace

TEST(Inpainting, AsDefined) {
    const struct {
        int rows, cols, type;
        double radius;
    } cases[] = {{40, 61, KX_8UC1, 3},   {40, 61, KX_8UC3, 3.5}, {40, 61, KX_16UC1, 0.3},
                 {40, 61, KX_32FC1, 12}, {2, 50, KX_8UC1, 5},    {50, 3, KX_8UC3, 2}};
    for (const auto& c : cases)
        for (int method : {INPAINT_TELEA, INPAINT_NS}) {
            Mat bytes = noise({c.rows + 2, c.cols + 2}, KX_8UC(KX_MAT_CN(c.type))), image, dst;
            GaussianBlur(bytes, bytes, Size(5, 5), 0);
            // 250 spreads the bytes over most of the 16-bit range without clipping: 255 becomes
            // 63750.
            bytes.convertTo(image, KX_MAT_DEPTH(c.type), c.type == KX_16UC1 ? 250 : 1);
            const Mat src = inner(image), mask = damage(c.rows, c.cols);
            // The model takes whole radii, inpaint the raw one. So 0.3 has to act as 1 and 3.5 as
            // 4.
            const int radius = std::max(kxRound(c.radius), 1);
            const Mat expected = c.type == KX_32FC1   ? Reference<float>(src, mask, radius, method).image
                                 : c.type == KX_16UC1 ? Reference<ushort>(src, mask, radius, method).image
                                                      : Reference<uchar>(src, mask, radius, method).image;
            inpaint(src, mask, dst, c.radius, method);
            EXPECT_TRUE(same(dst, expected))
                << typeToString(c.type) << " by " << method << ", " << norm(dst, expected, NORM_INF);
        }
}

// Whether they are filled together or one by one.
TEST(Inpainting, HolesAtAnyDistance) {
    const Mat src = noise({40, 40}, KX_8UC1);
    Mat dst;
    // The second hole starts distance - 1 columns after the first and the third distance rows
    // below it, so they go from touching to far beyond the reach of radius 2.
    for (int distance = 1; distance < 20; distance++)
        for (int method : {INPAINT_TELEA, INPAINT_NS}) {
            Mat mask(src.size(), KX_8U, Scalar(0));
            for (const Point p : {Point(9, 8), Point(10 + distance, 9), Point(8, 11 + distance)})
                mask(Rect(p, Size(2, 3))).setTo(255);
            inpaint(src, mask, dst, 2, method);
            EXPECT_TRUE(same(dst, Reference<uchar>(src, mask, 2, method).image)) << distance << " by " << method;
        }
}

TEST(Inpainting, NothingToFillOrToFillFrom) {
    const Mat src = noise({9, 9}, KX_8UC1);
    Mat dst;
    // Method 7 does not matter when nothing is missing. With a mask that is not empty, an unknown
    // method is refused, as Refusals checks.
    inpaint(src, Mat::zeros(9, 9, KX_8UC1), dst, 3, 7);
    EXPECT_TRUE(same(dst, src));
    inpaint(src, Mat::ones(9, 9, KX_8UC1), dst);
    EXPECT_TRUE(same(dst, src));
}

// Holes anywhere in a plain image are gone, whatever was in them.
TEST(Inpainting, LeavesNoTrace) {
    const struct {
        Size size;
        Rect hole;
    } cases[] = {{{9, 9}, {3, 3, 4, 4}}, {{9, 9}, {0, 0, 9, 1}}, {{9, 9}, {0, 0, 1, 9}},
                 {{9, 9}, {0, 1, 9, 1}}, {{9, 9}, {1, 0, 1, 9}}, {{9, 9}, {2, 7, 5, 1}},
                 {{9, 9}, {1, 1, 8, 8}}, {{9, 1}, {3, 0, 4, 1}}, {{1, 9}, {0, 3, 1, 4}}};
    for (const auto& c : cases)
        for (int method : {INPAINT_TELEA, INPAINT_NS}) {
            Mat numbers(c.size, KX_32F, Scalar(0.3)), bytes(c.size, KX_8U, Scalar(100)), mask(c.size, KX_8U, Scalar());
            // NaN spreads through any sum, so a single read from the hole would show in the
            // result.
            numbers(c.hole).setTo(NAN);
            bytes(c.hole).setTo(255);
            mask(c.hole).setTo(255);
            inpaint(numbers, mask, numbers, 3, method);
            // The mask is also the destination, and the radius is far larger than the image or an
            // int.
            inpaint(bytes, mask, mask, 1e10, method);
            EXPECT_TRUE(checkRange(numbers, true, nullptr, 0.299999, 0.300001)) << c.hole << " by " << method;
            EXPECT_TRUE(same(mask, Mat(c.size, KX_8U, Scalar(100)))) << c.hole << " by " << method;
        }
}

TEST(Inpainting, ContinuesSlopes) {
    Mat_<uchar> slope(41, 41), mask(41, 41, uchar(0)), dst;
    // The largest value is 20 + 120 + 40 = 180, so nothing wraps. Across the hole the slope spans
    // 16, so a flat fill would miss the limit of 2.
    for (int y = 0; y < 41; y++)
        for (int x = 0; x < 41; x++) slope(y, x) = uchar(20 + 3 * x + y);
    mask(Rect(18, 18, 5, 5)) = Scalar(255);
    inpaint(slope, mask, dst, 5);
    EXPECT_LE(norm(dst, slope, NORM_INF), 2);
}

// Nothing is darker than black beside a lamp, nor unknown beside what is infinitely far away.
TEST(Inpainting, StaysWithinItsSurroundings) {
    for (const float light : {1000.f, 3e38f, INFINITY}) {
        Mat scene(40, 40, KX_32F, Scalar(0.1)), mask = Mat::zeros(40, 40, KX_8U);
        scene.colRange(20, 40).setTo(light);
        // The hole ends at column 18, so column 19 is dark and known but has the lamp as its
        // neighbour. Its slope is huge, and for infinite light not even finite.
        mask(Rect(10, 10, 9, 20)).setTo(255);
        inpaint(scene, mask, scene);
        // NaN fails the comparison too, so all 40 * 40 pixels must be numbers and not below the
        // dark shade.
        EXPECT_EQ(countNonZero(scene >= 0.0999), 1600) << light;
    }
    Mat unknown(9, 9, KX_32F, Scalar(NAN)), corner = Mat::zeros(9, 9, KX_8U);
    corner(Rect(0, 0, 4, 4)).setTo(255);
    inpaint(unknown, corner, unknown);
    // NaN differs from itself, so a count of 0 means that no pixel got an invented value.
    EXPECT_EQ(countNonZero(unknown == unknown), 0);
}

TEST(Inpainting, Refusals) {
    const Mat src(9, 9, KX_8UC1, Scalar(3)), mask = Mat::eye(9, 9, KX_8UC1);
    const char* const types =
        "8-bit, 16-bit unsigned or 32-bit float 1-channel and 8-bit 3-channel input/output images are supported";
    Mat dst;
    EXPECT_ERROR(-206, "Unrecognized or unsupported array type", inpaint(Mat(), mask, dst));
    EXPECT_ERROR(-209, "All the input and output images must have the same size", inpaint(src.row(0), mask, dst));
    EXPECT_ERROR(-210, types, inpaint(Mat(9, 9, KX_8UC2), mask, dst));
    EXPECT_ERROR(-210, "The mask must be 8-bit 1-channel image", inpaint(src, Mat(9, 9, KX_8UC3), dst));
    EXPECT_ERROR(-5, "The flags argument must be one of KX_INPAINT_TELEA or KX_INPAINT_NS",
                 inpaint(src, mask, dst, 3, KX_INPAINT_TELEA + 1));
    // A refused call must not have allocated the output.
    EXPECT_TRUE(dst.empty());
}
