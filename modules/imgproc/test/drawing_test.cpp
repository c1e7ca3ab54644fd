/*
 * Draws lines, polygons, circles, ellipses, contours and text into small images and checks the
 * pixels. The expected result is a picture in characters, a slow reference algorithm, or the same
 * shape drawn by another call. A test mostly hands a callback to `picture` or `drawn`, which run
 * it on a black one-channel image and give the result back as text or as a matrix. Random tests
 * start from fixed seeds, so a failing index comes back on the next run. Others pin the refusal of
 * bad arguments, the processor time of huge input and the agreement of the C functions with the
 * C++ ones.
 */
#include <ctime>

#include "kestrix2/core/legacy.hpp"
#include "kestrix2/imgproc/drawing.hpp"
#include "kestrix2/imgproc/imgproc_c.h"
#include "operations.hpp"

using namespace kx;
using namespace kx::test;

namespace {

// What `draw` draws, a letter a pixel.
template <class F>
std::string picture(int width, int height, F draw) {
    // The matrix takes rows before columns, while `drawn` takes a Size with the width first:
    // picture(8, 4, f) and drawn({8, 4}, f) work on images of the same shape.
    Mat m(height, width, KX_8U, Scalar(0));
    draw(m);
    std::string result;
    for (int y = 0; y < height; y++) {
        // Any value but 0 becomes '#', so the text tells where something was drawn but not how
        // bright it is. Tests of grey levels need `drawn`.
        for (int x = 0; x < width; x++) result += m.at<uchar>(y, x) ? '#' : '.';
        result += '\n';
    }
    return result;
}

// Unlike `picture`, keeps the pixel values, so that results can be compared exactly, counted or
// used as a mask.
template <class F>
Mat drawn(Size size, F draw) {
    Mat m(size, KX_8U, Scalar(0));
    draw(m);
    return m;
}

// Meant for the one-channel images of `picture` and `drawn`. Tests on images with more channels
// pass Scalar::all or a colour of their own.
const Scalar white(255);

}  // namespace

TEST(Lines, DrawTheStatedPixels) {
    // Each expected text has four rows of eight characters, the size that the loop below passes to
    // `picture`, and each row ends with a newline, the last one too.
    const struct {
        const char* name;
        std::function<void(Mat&)> draw;
        const char* expected;
    } cases[] = {
        {"8 neighbours",
         [](Mat& m) {
             // One pixel for each of the 8 columns, in the row nearest to 3x/7: column 2 gives
             // 0.86 and so row 1, column 5 gives 2.14 and so row 2.
             line(m, {0, 0}, {7, 3}, white);
         },
         "##......\n..##....\n....##..\n......##\n"},
        {"4 neighbours",
         [](Mat& m) {
             // Steps go sideways or down but not diagonally, so the line takes 3 + 3 + 1 = 7
             // pixels where 8 neighbours would need 4.
             line(m, {0, 0}, {3, 3}, white, 1, LINE_4);
         },
         "##......\n.##.....\n..##....\n...#....\n"},
        {"fractions",
         [](Mat& m) {
             // A shift of 2 means quarters of a pixel: {0, 4} is (0, 1) and {28, 8} is (7, 2).
             line(m, {0, 4}, {28, 8}, white, 1, LINE_8, 2);
         },
         "........\n####....\n....####\n........\n"},
        {"thickness 2",
         [](Mat& m) {
             // The ends are round: the middle row reaches one pixel beyond both end points, the
             // rows above and below do not.
             line(m, {2, 2}, {5, 2}, white, 2);
         },
         "........\n..####..\n.######.\n..####..\n"},
        {"from outside",
         [](Mat& m) {
             // Only the visible pixels (0, 0), (1, 1) and (2, 2) remain, the same that the whole
             // diagonal has there.
             line(m, {-10, -10}, {2, 2}, white);
         },
         "#.......\n.#......\n..#.....\n........\n"},
        {"rectangle", [](Mat& m) { rectangle(m, Rect(1, 0, 5, 4), white); },
         ".#####..\n.#...#..\n.#...#..\n.#####..\n"},
        {"filled rectangle",
         [](Mat& m) {
             // The corners come in reverse order and one lies below the image. Both corners are
             // part of the rectangle, so columns 2 to 6 are filled from row 1 down to the border.
             rectangle(m, {6, 9}, {2, 1}, white, FILLED);
         },
         "........\n..#####.\n..#####.\n..#####.\n"},
        {"no rectangle", [](Mat& m) { rectangle(m, Rect(1, 1, 0, 3), white, FILLED); },
         "........\n........\n........\n........\n"},
    };
    for (const auto& [name, draw, expected] : cases) EXPECT_EQ(picture(8, 4, draw), expected) << name;
}

// In a part of an image a line has the pixels that the whole one has there, and they lie where it leads.
TEST(Lines, AreWalkedAsTheyAreDrawn) {
    RNG random(5);
    // Columns 9 to 28 and rows 9 to 19 of the whole image, so there is a margin on all four sides
    // for lines to enter and leave through.
    const Rect part(9, 9, 20, 11);
    for (int i = 0; i < 500; i++) {
        // Both ends lie in the 39 x 29 image, so the walk over the whole is not clipped and must
        // run from one end to the other. Only the walk in the part is cut.
        const Point a(random.uniform(0, 39), random.uniform(0, 29)), b(random.uniform(0, 39), random.uniform(0, 29));
        // Four rounds in a row go through all combinations: i % 4 of 0 and 1 walk from the left
        // with 4 and 8 neighbours, 2 and 3 do so in the given direction.
        const int connectivity = i % 2 ? 8 : 4;
        const bool leftToRight = i % 4 < 2;
        SCOPED_TRACE(i);
        // `walked` takes the pixels that the iterator points to and `plain` those of `line`. Both
        // are clones, so that neither writes into the other or into `whole`.
        Mat whole(29, 39, KX_8UC3, Scalar(0)), walked = whole(part).clone(), plain = walked.clone();
        LineIterator it(whole, a, b, connectivity, leftToRight);
        LineIterator inPart(walked, a - part.tl(), b - part.tl(), connectivity, leftToRight);
        // Ends with the same x keep their order, so a vertical line starts at `a` even when it is
        // walked from the left.
        const bool swaps = leftToRight && b.x < a.x;
        EXPECT_EQ(it.pos(), swaps ? b : a);
        const Point way = b - a;
        const int along = std::max(std::abs(way.x), std::abs(way.y)),
                  aside = std::min(std::abs(way.x), std::abs(way.y));
        Point last;
        int n = 0;
        for (int k = 0; k < it.pixelCount; k++, ++it) {
            const Point p = it.pos(), step = p - last;
            if (k > 0) {
                // With 8 neighbours the larger of the two coordinate steps is 1, so diagonals
                // count. With 4 their sum is 1, so just one coordinate changes. The first pixel
                // has none before it to compare with.
                EXPECT_EQ(connectivity == 8 ? std::max(std::abs(step.x), std::abs(step.y))
                                            : std::abs(step.x) + std::abs(step.y),
                          1);
            }
            // The cross product is the distance from the line, measured along the shorter axis,
            // times `along`. With 8 neighbours this allows half a pixel: for a way of (7, 3),
            // pixel (2, 1) gives |2 * 3 - 1 * 7| = 1, and 2 <= 7. With 4 neighbours the way (3, 3)
            // and pixel (1, 0) give 2 * 3 = 6, exactly the limit 3 + 3.
            EXPECT_LE(2 * std::abs((p - a).cross(way)), connectivity == 8 ? along : along + aside);
            last = p;
            if (!part.contains(p)) continue;
            // Stops the test if the clipped walk has fewer pixels than the whole one has in the
            // part, before the iterator is read or written beyond its end.
            ASSERT_LT(n++, inPart.pixelCount);
            EXPECT_EQ(inPart.pos(), p - part.tl());
            // Three bytes are one pixel of KX_8UC3, the same colour that `line` gets below as
            // Scalar::all(7).
            std::memset(*inPart, 7, 3);
            ++inPart;
        }
        EXPECT_EQ(last, swaps ? a : b);
        // Together with the check in the loop, this makes the clipped walk neither shorter nor
        // longer than the stretch of the whole line in the part.
        EXPECT_EQ(n, inPart.pixelCount);
        line(plain, a - part.tl(), b - part.tl(), Scalar::all(7), 1, connectivity);
        // Only walks from the left are held to the pixels of `line`. The others are checked for
        // their steps, their distance and their ends.
        if (leftToRight) {
            EXPECT_TRUE(same(walked, plain));
        }
    }
}

// However far away their ends are, lines cross the image where they lead. Not a step leaves it.
TEST(Lines, HaveFarEnds) {
    RNG random(6);
    Mat m(30, 50, KX_8U);
    // The whole line lies to the left of the image. An iterator without pixels reports the origin
    // as its position.
    EXPECT_EQ(LineIterator(m, {-9, 5}, {-3, 8}).pos(), Point());  // no pixel at all
    for (int i = 0; i < 4000; i++) {
        // The 100 below INT_MAX leaves room for `middle`, whose coordinates are below 50, so that
        // middle - way and middle + way do not overflow. The even rounds take powers of two from
        // 1024 up.
        const int far = i % 2 ? INT_MAX - 100 : 1 << random.uniform(10, 31), near = random.uniform(-40, 40);
        // Two rounds in three are almost parallel to an axis, the third has any slope up to the
        // diagonal. The swap below turns some of them to the other axis.
        Point middle(random.uniform(0, 50), random.uniform(0, 30)), way(far, i % 3 ? near : random.uniform(-far, far));
        if (i % 5 < 2) std::swap(way.x, way.y);
        const int connectivity = i % 7 < 3 ? 4 : 8;
        LineIterator it(m, middle - way, middle + way, connectivity);
        // The line passes through `middle`, which is a pixel of the image, so at least one pixel
        // must be left after clipping.
        ASSERT_GT(it.pixelCount, 0);
        Point last = it.pos();
        for (int k = 0; k < it.pixelCount; k++, ++it) {
            const Point p = it.pos(), step = p - last;
            ASSERT_TRUE(*it >= m.data && p.y < m.rows && std::abs(step.x) <= 1 && std::abs(step.y) <= 1);
            const Point2d d = p - middle;
            // Divided by `far`, the longer extent, the cross product is the distance along the
            // shorter axis: half a pixel with 8 neighbours, one with 4, and a ten-thousandth more.
            // The difference is held in doubles because a product such as 49 * INT_MAX does not
            // fit an int.
            ASSERT_LE(std::abs(d.x * way.y - d.y * way.x), (connectivity == 8 ? 0.5001 : 1.0001) * far);
            last = p;
        }
    }
}

TEST(Lines, AreClipped) {
    // In the second case the line meets column 0 at 10 * 3 / 20 = 1.5, which is cut to row 1. In
    // the last one the extent is 2^32 - 1, more than an int can hold.
    const struct {
        Point a, b, clippedA, clippedB;
        bool visible;
    } cases[] = {
        {{1, 2}, {50, 60}, {1, 2}, {50, 60}, true},
        {{-10, 0}, {10, 3}, {0, 1}, {10, 3}, true},
        {{-10, 0}, {-1, 99}, {-10, 0}, {-1, 99}, false},
        {{-10, 90}, {10, 130}, {-6, 99}, {-6, 99}, false},  // moved all the same
        {{INT_MIN, INT_MIN}, {INT_MAX, INT_MAX}, {0, 0}, {99, 99}, true},
    };
    for (const auto& c : cases) {
        Point a = c.a, b = c.b;
        // `clipLine` changes its points in place, so it works on copies of those in the table.
        EXPECT_EQ(clipLine(Size(100, 100), a, b), c.visible);
        // Where nothing is visible, only the returned value is compared, not the points.
        if (c.visible) {
            EXPECT_TRUE(a == c.clippedA && b == c.clippedB) << a << b;
        }
    }
    Point a(0, 22), b(30, 22);
    EXPECT_TRUE(clipLine(Rect(10, 20, 5, 5), a, b));
    // The last visible column is 10 + 5 - 1 = 14. The clipped points keep the coordinates of the
    // image and do not count from the corner of the rectangle.
    EXPECT_TRUE(a == Point(10, 22) && b == Point(14, 22));
    EXPECT_FALSE(clipLine(Size(0, 5), a, b));
}

TEST(Lines, AreBlended) {
    Mat m(10, 14, KX_8U, Scalar(30));
    // In quarters of a pixel, this runs from (2.5, 3.25) to (10.75, 6). On a background of 30,
    // white raises the values, and the black line that follows lowers them, also where the two
    // cross: row 4, column 7 ends at 5.
    line(m, {10, 13}, {43, 24}, white, 1, LINE_ANTIALIASED, 2);
    line(m, {36, 9}, {18, 28}, Scalar(0), 1, LINE_ANTIALIASED, 2);
    // These are exact grey levels, so even a change in how blending rounds makes the test fail.
    const Mat expected = Mat_<uchar>{{30, 30, 30, 30, 30, 30, 30, 30, 30, 30, 30, 30, 30, 30},
                                     {30, 30, 30, 30, 30, 30, 30, 30, 30, 30, 30, 30, 30, 30},
                                     {30, 30, 38, 36, 30, 30, 30, 30, 28, 14, 23, 30, 30, 30},
                                     {30, 30, 99, 172, 137, 68, 38, 28, 3, 13, 30, 30, 30, 30},
                                     {30, 30, 46, 144, 227, 239, 190, 5, 22, 38, 30, 30, 30, 30},
                                     {30, 30, 30, 30, 47, 90, 12, 57, 239, 206, 128, 46, 30, 30},
                                     {30, 30, 30, 30, 30, 3, 6, 47, 96, 175, 214, 139, 30, 30},
                                     {30, 30, 30, 30, 15, 13, 30, 30, 30, 30, 46, 57, 30, 30},
                                     {30, 30, 30, 30, 30, 30, 30, 30, 30, 30, 30, 30, 30, 30},
                                     {30, 30, 30, 30, 30, 30, 30, 30, 30, 30, 30, 30, 30, 30}};
    EXPECT_TRUE(same(m, expected)) << m;
}

// A tile shows its part of the picture, and what lies around it stays as it is.
TEST(Drawing, GoesOnFromTileToTile) {
    RNG random(8);
    for (int i = 0; i < 900; i++) {
        SCOPED_TRACE(i);
        // `unit` is one pixel in the fixed-point coordinates that go with `shift`. The line type
        // comes out as 4, 8 or 16.
        const int shift = i % 4, unit = 1 << shift, thickness = random.uniform(1, 5),
                  lineType = 4 << random.uniform(0, 3);
        const int far = i % 5 ? 60 : 900;
        Point corners[4];
        // Corners lie up to 20 pixels from the origin, and up to 300 in every fifth round. The
        // division by 3 comes after the factor, so that with a shift they also fall between
        // pixels.
        for (Point& p : corners) p = {random.uniform(-far, far) * unit / 3, random.uniform(-far, far) * unit / 3};
        // `by` is in whole pixels and is scaled here, so a move does not change the fractions of
        // the coordinates. Only then can the two drawings have equal pixels.
        const auto draw = [&](Mat m, Point by) {
            std::vector<Point> points;
            for (const Point& p : corners) points.push_back(p + by * unit);
            if (i % 3 == 0) polylines(m, points, true, Scalar::all(99), thickness, lineType, shift);
            if (i % 3 == 1) fillPoly(m, points, Scalar::all(99), lineType, shift);
            if (i % 3 == 2)
                ellipse(m, points[0], {25 * unit, 8 * unit}, 10.5, 0, 250, Scalar::all(99), thickness, lineType, shift);
        };
        // At most 39 x 39 from (2, 3) on, so the image of 50 x 50 keeps a border around the tile
        // on every side, in which stray pixels would show.
        const Rect tile({2, 3}, i % 7 ? Size(random.uniform(1, 40), random.uniform(1, 40)) : Size(1, 1));
        Mat whole(700, 700, KX_8UC(random.uniform(1, 5)), Scalar::all(7)), around(50, 50, whole.type(), Scalar::all(7));
        // With the origin at (330, 330), corners up to 300 pixels away and an ellipse of 25 around
        // one of them still fit into 700 x 700. The reference is thus not clipped itself.
        draw(whole, {330, 330});
        draw(around(tile), {0, 0});
        EXPECT_TRUE(same(around(tile), whole(Rect({330, 330}, tile.size()))));
        // With the tile wiped, anything other than 7 was drawn outside it. The reshape turns
        // channels into columns, because `countNonZero` takes a single channel.
        around(tile) = Scalar::all(7);
        EXPECT_EQ(countNonZero(around.reshape(1) != 7), 0);
    }
}

// However far away their ends are, lines that are thick, smooth or between pixels cross the image where they lead.
TEST(Drawing, LeadsFarAway) {
    for (const int lineType : {8, 16})
        for (const int thickness : {1, 2}) {
            const Mat m = drawn({40, 40}, [&](Mat& to) {
                // Both extents are 2^32 - 41, so this is the diagonal y = x - 10, which the loop
                // below looks up at (x - 10, x).
                line(to, {INT_MIN + 20, INT_MIN + 10}, {INT_MAX - 20, INT_MAX - 30}, white, thickness, lineType);
                // Almost level: it climbs 108 rows over 120000 columns and passes through row 20
                // at column 0, halfway between its ends.
                line(to, {-60000, 20 - 54}, {60000, 20 + 54}, white, thickness, lineType);
            });
            for (int x = 10; x < 40; x++) EXPECT_GT(m.at<uchar>(x - 10, x), 200) << x;
            EXPECT_GT(m.at<uchar>(20, 0), 200);
        }
}

TEST(Circles, FollowTheMidpointMethod) {
    for (int radius = 0; radius < 45; radius++)
        for (const Point c : {Point(50, 50), Point(3, 20), Point(-9, 97), Point(130, -6)}) {
            Mat_<uchar> outline = Mat::zeros(100, 100, KX_8U), disc = outline.clone();
            const auto put = [](Mat_<uchar>& m, int x, int y) {
                if (x >= 0 && y >= 0 && x < m.cols && y < m.rows) m(y, x) = 255;
            };
            // `err` stays dx * dx + dy * dy - radius * radius, since `plus` and `minus` are the
            // differences between neighbouring squares. When it is above 0, dx drops by one. For
            // radius 2, (2, 0) is followed by err = 1, which takes dx to 1 and err to 1 - 3 = -2,
            // and indeed 1 + 1 - 4 = -2. The loop ends once dy passes dx.
            for (int dx = radius, dy = 0, err = 0, plus = 1, minus = 2 * radius - 1; dx >= dy;) {
                // The walk covers one eighth of the circle. Swapping the coordinates and taking
                // both signs gives the other seven.
                for (const auto& [x, y] : {Point(dx, dy), Point(dy, dx)})
                    for (const int sign : {-1, 1}) {
                        put(outline, c.x - x, c.y + sign * y);
                        put(outline, c.x + x, c.y + sign * y);
                        // The disc takes the whole row between the two mirrored outline pixels, so
                        // its border is exactly that of the outline.
                        for (int i = c.x - x; i <= c.x + x; i++) put(disc, i, c.y + sign * y);
                    }
                dy++;
                err += plus;
                plus += 2;
                if (err > 0) err -= minus, dx--, minus -= 2;
            }
            EXPECT_TRUE(same(drawn({100, 100}, [&](Mat& m) { circle(m, c, radius, white); }), outline)) << radius << c;
            EXPECT_TRUE(same(drawn({100, 100}, [&](Mat& m) { circle(m, c, radius, white, FILLED); }), disc)) << radius;
        }
}

TEST(Ellipses, AreNearTheirPolygons) {
    std::vector<Point> pts;
    // Compares the whole of `pts`, so each call of `ellipse2Poly` has to replace what the one
    // before left there.
    const auto is = [&](const std::vector<Point>& expected) { return pts == expected; };
    ellipse2Poly(Point(0, 0), Size(10, 10), 0, 0, 360, 90, pts);
    // The point at 360 degrees repeats the one at 0, hence five points for four steps. Angles grow
    // from x towards y, which points down.
    EXPECT_TRUE(is({{10, 0}, {0, 10}, {-10, 0}, {0, -10}, {10, 0}}));
    ellipse2Poly(Point(5, 5), Size(4, 2), 90, 90, 0, 45, pts);
    // The limits 90 and 0 are put in order, so the arc starts at 0. Turned by 90 degrees, the half
    // axis of 4 points down to (5, 9). At 45 degrees, (5 - 1.41, 5 + 2.83) rounds to (4, 8).
    EXPECT_TRUE(is({{5, 9}, {4, 8}, {3, 5}}));
    ellipse2Poly(Point(3, 4), Size(0, 0), 0, 0, 360, 30, pts);
    // An ellipse without size or an arc without length still gives two equal points, never a
    // single one, so the result can be drawn as a line.
    EXPECT_TRUE(is({{3, 4}, {3, 4}}));
    ellipse2Poly(Point(3, 4), Size(10, 10), 0, 90, 90, 30, pts);
    EXPECT_TRUE(is({{3, 14}, {3, 14}}));
    std::vector<Point2d> arc, same_;
    ellipse2Poly(Point2d(1, 2), Size2d(10, 5), 30, -30, 30, 30, arc);
    // The same arc, with the rotation two turns back and the limits three turns on. The doubles
    // are compared exactly, so whole turns must drop out without any rounding.
    ellipse2Poly(Point2d(1, 2), Size2d(10, 5), 30 - 720, 720 + 330, 720 + 390, 30, same_);
    EXPECT_TRUE(arc.size() == 3 && arc == same_);
    EXPECT_ERROR(-215, "delta > 0", ellipse2Poly(Point(), Size(2, 2), 0, 0, 360, 0, pts));

    for (const int thickness : {1, 3, -1})
        for (const int lineType : {LINE_8, LINE_4, LINE_ANTIALIASED}) {
            const RotatedRect box({40.5, 30}, {60, 30}, 30);
            const Mat m = drawn({80, 60}, [&](Mat& to) { ellipse(to, box, white, thickness, lineType); });
            for (int y = 0; y < m.rows; y++)
                for (int x = 0; x < m.cols; x++) {
                    const double dx = x - 40.5, dy = y - 30, c = std::sqrt(0.75), s = 0.5;
                    // Turns the pixel into the axes of the ellipse and divides by the half axes 30
                    // and 15, so r is 1 on the outline. The margin is a share of the radius: 0.12
                    // allows 3.6 pixels at the long ends and 1.8 at the flat sides.
                    const double u = (dx * c + dy * s) / 30, v = (dy * c - dx * s) / 15, r = std::sqrt(u * u + v * v);
                    const double margin = thickness == 3 ? 0.25 : 0.12;
                    if (r > 1 + margin || (thickness > 0 && r < 1 - margin)) {
                        ASSERT_EQ(m.at<uchar>(y, x), 0) << x << ' ' << y;
                    }
                    if (thickness == FILLED && r < 1 - margin) {
                        ASSERT_EQ(m.at<uchar>(y, x), 255);
                    }
                }
        }
    // A quarter.
    const Mat sector = drawn({41, 41}, [](Mat& m) { ellipse(m, {20, 20}, {15, 15}, 0, 0, 90, white, FILLED); });
    // From 0 to 90 degrees is the lower right quarter. Row 20 and column 20, which hold its
    // straight edges, are left out of the two strips that must be empty.
    EXPECT_EQ(countNonZero(sector(Rect(0, 0, 41, 20))) + countNonZero(sector(Rect(0, 0, 20, 41))), 0);
    EXPECT_GE(countNonZero(sector), 15 * 15 * M_PI / 4);
    // At 0 %, a ring is a dot at its start and a sector is nothing.
    EXPECT_TRUE(same(drawn({41, 41},
                           [](Mat& m) {
                               // Turned by -90 degrees, the arc starts at the top, at (20, 20 -
                               // 15) = (20, 5). That is where the line of no length below puts its
                               // dot.
                               ellipse(m, {20, 20}, {15, 15}, -90, 0, 0, white, 3);
                           }),
                     drawn({41, 41}, [](Mat& m) {
                         line(m, {20, 5}, {20, 5}, white, 3);
                     })));
    EXPECT_EQ(countNonZero(drawn({41, 41}, [](Mat& m) { ellipse(m, {20, 20}, {15, 15}, 0, 0, 0, white, FILLED); })), 0);
}

TEST(Ellipses, AreTurnedByFractionsOfDegrees) {
    // Negative angles and angles beyond a turn belong to the range, and NaN counts as 0.
    for (const double angle : {30.5, -120.4, 359.7, 720.25, 45.0, double(NAN)}) {
        const double a = std::isnan(angle) ? 0 : angle * M_PI / 180;
        // With a half axis of 450, half a degree moves the tip by about 3.9 pixels. An angle
        // rounded to whole degrees would therefore miss the 3 x 3 window checked below.
        const Point tip(kxRound(500 + 450 * std::cos(a)), kxRound(500 + 450 * std::sin(a)));
        const Mat box = drawn({1000, 1000}, [&](Mat& m) {
            // The box has the full lengths 900 and 10, the call below the half axes 450 and 5, so
            // both draw the same ellipse.
            ellipse(m, RotatedRect({500, 500}, {900, 10}, static_cast<float>(angle)), white, FILLED);
        });
        const Mat arc = drawn({1000, 1000}, [&](Mat& m) { ellipse(m, {500, 500}, {450, 5}, angle, 0, 360, white); });
        for (const Mat& m : {box, arc}) EXPECT_GT(countNonZero(m(Rect(tip.x - 1, tip.y - 1, 3, 3))), 0) << angle;
    }
}

TEST(Circles, AreRoundWhenSmooth) {
    for (int radius = 1; radius < 8; radius++) {
        const Mat m = drawn({21, 21}, [&](Mat& to) { circle(to, {10, 10}, radius, white, FILLED, LINE_ANTIALIASED); });
        const Mat dot = drawn({21, 21}, [&](Mat& to) {
            // A line of no length and 2 * radius thick is a round dot. It must be at least as
            // bright as the circle at every pixel.
            line(to, {10, 10}, {10, 10}, white, 2 * radius, LINE_ANTIALIASED);
        });
        EXPECT_EQ(countNonZero(dot < m), 0) << radius;
        for (int y = 0; y < 21; y++)
            for (int x = 0; x < 21; x++) {
                // Distance of the pixel from the rim, negative inside. Up to 0.42 outside, a pixel
                // must have at least 80, and beyond 1.2 at most 30. Between the two, any value
                // passes.
                const double beyond = std::hypot(x - 10, y - 10) - radius;
                EXPECT_GE(m.at<uchar>(y, x), beyond < 0.42 ? 80 : 0) << radius << ' ' << x << ' ' << y;
                EXPECT_LE(m.at<uchar>(y, x), beyond > 1.2 ? 30 : 255) << radius << ' ' << x << ' ' << y;
            }
    }
}

TEST(Drawing, ShowsSinglePixelsWhenSmooth) {
    const Point p(3, 3);
    const std::vector<std::vector<Point>> dots = {{p}};
    for (const Mat& m : {drawn({7, 7}, [&](Mat& to) { line(to, p, p, white, 1, LINE_ANTIALIASED); }),
                         drawn({7, 7}, [&](Mat& to) { circle(to, p, 0, white, 1, LINE_ANTIALIASED); }),
                         drawn({7, 7}, [&](Mat& to) { circle(to, p, 0, white, FILLED, LINE_ANTIALIASED); }),
                         drawn({7, 7}, [&](Mat& to) { rectangle(to, p, p, white, FILLED, LINE_ANTIALIASED); }),
                         drawn({7, 7}, [&](Mat& to) { drawContours(to, dots, 0, white, 1, LINE_ANTIALIASED); }),
                         drawn({7, 7}, [&](Mat& to) { drawContours(to, dots, 0, white, FILLED, LINE_ANTIALIASED); })}) {
        EXPECT_EQ(m.at<uchar>(p), 255) << m;
        // The pixel itself takes 255, which leaves 15 for everything that smoothing spreads around
        // it.
        EXPECT_LE(sum(m)[0], 270) << m;
    }
}

// Rings on maps end where they begin.
TEST(Drawing, HasNoKnotsWhereAPlaceComesAgain) {
    using Points = std::vector<Point>;
    const Points ring = {{10, 10}, {40, 14}, {30, 40}};
    // The ring with its first point doubled, its last one tripled, and the start repeated twice at
    // the end.
    const Points again = {{10, 10}, {10, 10}, {40, 14}, {30, 40}, {30, 40}, {30, 40}, {10, 10}, {10, 10}};
    const std::function<void(Mat&, const Points&, int)> cases[] = {
        [](Mat& m, const Points& points, int thickness) {
            drawContours(m, std::vector<Points>{points}, 0, white, thickness, LINE_ANTIALIASED);
        },
        [](Mat& m, const Points& points, int thickness) {
            KxMemStorage* storage = kxCreateMemStorage(0);
            KxSeq* const contour = kxCreateSeq(KX_32SC2 | 1 << 12 | 1 << 14, sizeof(KxSeq), sizeof(Point), storage);
            for (const Point& p : points) kxSeqPush(contour, &p);
            KxMatND image = kxMatND(m);
            kxDrawContours(&image, contour, {{255}}, {}, 0, thickness, LINE_ANTIALIASED, {0, 0});
            // The sequence lives in the storage and goes with it, so the release has to come after
            // the drawing.
            kxReleaseMemStorage(&storage);
        },
        [](Mat& m, const Points& points, int thickness) {
            if (thickness == FILLED)
                fillPoly(m, points, white, LINE_ANTIALIASED);
            else
                polylines(m, points, true, white, thickness, LINE_ANTIALIASED);
        },
        [](Mat& m, const Points& points, int thickness) {
            if (thickness == FILLED)
                fillConvexPoly(m, points, white, LINE_ANTIALIASED);
            else  // an open line that comes back
                polylines(m, points, points.size() == 3, white, thickness, LINE_ANTIALIASED);
        },
    };
    // Repeated points may change a pixel by up to 2 grey levels. `draw` has to stay a reference
    // into the array, since `&draw - cases` reports the index of the failing case.
    for (const int thickness : {1, 2, 5, int(FILLED)})
        for (const auto& draw : cases)
            EXPECT_LE(norm(drawn({60, 50}, [&](Mat& m) { draw(m, again, thickness); }),
                           drawn({60, 50}, [&](Mat& m) { draw(m, ring, thickness); }), NORM_INF),
                      2)
                << thickness << ' ' << &draw - cases;
}

namespace {

// Fills what an odd number of edges has on its left. On an edge itself the pixel stays as it is in `filled`.
void fillSlowly(Mat& m, const std::vector<std::vector<Point>>& polygons, const Mat& filled) {
    for (int y = 0; y < m.rows; y++)
        for (int x = 0; x < m.cols; x++) {
            bool odd = false, onEdge = false;
            for (const auto& polygon : polygons)
                for (size_t i = 0; i < polygon.size(); i++) {
                    const Point a = polygon[i], b = polygon[(i + 1) % polygon.size()];
                    // An edge counts for rows from its upper end up to, but not including, its
                    // lower end: from y = 2 to y = 5 it counts in rows 2, 3 and 4. A corner shared
                    // by two edges is thus not counted twice on the way down. Level edges drop out
                    // here, which also keeps the division below from dividing by 0.
                    if ((a.y <= y) == (b.y <= y)) continue;
                    const double crossing = a.x + double(b.x - a.x) * (y - a.y) / (b.y - a.y);
                    odd ^= crossing < x;
                    // The crossing is this close to the pixel centre that rounding may put it on
                    // either side. Taking the pixel from `filled` makes the comparison pass there.
                    onEdge |= std::abs(crossing - x) < 0.005;
                }
            if (onEdge)
                m.at<uchar>(y, x) = filled.at<uchar>(y, x);
            else if (odd)
                m.at<uchar>(y, x) = 255;
        }
}

}  // namespace

// Smooth polygons move by less than a pixel, with their holes.
TEST(Polygons, MoveEvenlyWhenSmooth) {
    // Gives the centre of brightness in pixels. The shift of 4 makes `by` count in sixteenths of a
    // pixel. The second polygon lies inside the first and becomes a hole.
    const auto middle = [](Point by) {
        std::vector<std::vector<Point>> polygons = {{{90, 60}, {400, 150}, {320, 500}, {70, 330}},
                                                    {{180, 160}, {280, 200}, {200, 300}}};
        const Mat m = drawn({40, 40}, [&](Mat& to) { fillPoly(to, polygons, white, LINE_ANTIALIASED, 4, by); });
        Point2d sum;
        for (int y = 0; y < m.rows; y++)
            for (int x = 0; x < m.cols; x++) sum += Point2d(x, y) * double(m.at<uchar>(y, x));
        // The local `sum` hides the function of that name, which therefore needs its namespace.
        return sum / kx::sum(m)[0];
    };
    const Point2d start = middle({0, 0});
    // A move by i sixteenths, up to a whole pixel, must move the centre by i / 16 to within 0.03
    // pixels, so coverage cannot jump in coarser steps.
    for (int i = 1; i <= 16; i++)
        for (const Point by : {Point(i, 0), Point(0, i)})
            EXPECT_LE(norm(middle(by) - start - Point2d(by) / 16), 0.03) << by;
}

TEST(Polygons, AreTheirOutlineAndWhatIsInside) {
    RNG random(7);
    // With a margin of 30, many corners lie outside the 60 x 40 image. With 0 all of them are
    // inside, as the triangle below needs.
    const auto points = [&](int n, int margin) {
        std::vector<Point> result(n);
        for (Point& p : result) p = {random.uniform(-margin, 60 + margin), random.uniform(-margin, 40 + margin)};
        return result;
    };
    for (int i = 0; i < 300; i++) {
        SCOPED_TRACE(i);
        std::vector<std::vector<Point>> polygons(random.uniform(1, 4));
        for (auto& polygon : polygons) polygon = points(random.uniform(1, 7), 30);
        // Each edge from {k, 0} to {60 - k, 39} passes x = 30 at y = 19.5, so between rows 19 and
        // 20 their order from left to right is reversed.
        if (i == 0)  // edges that all cross between two rows
            for (int k = 0; k < 60; k++) polygons[0].insert(polygons[0].end(), {{k, 0}, {60 - k, 39}});
        const Mat filled = drawn({60, 40}, [&](Mat& m) { fillPoly(m, polygons, white); });
        // A filled polygon includes its outline, so the reference starts with the outline and
        // `fillSlowly` adds the inside.
        Mat expected = drawn({60, 40}, [&](Mat& m) { polylines(m, polygons, true, white); });
        fillSlowly(expected, polygons, filled);
        EXPECT_TRUE(same(filled, expected));

        const Point offset(5, -7);
        // Taking the offset away here and passing it again in quarters gives the same picture. For
        // p = (10, 10), (5, 17) * 4 = (20, 68), and with (20, -28) added it is (40, 40), which is
        // (10, 10) in pixels.
        for (auto& polygon : polygons)
            for (Point& p : polygon) p = (p - offset) * 4;
        EXPECT_TRUE(
            same(filled, drawn({60, 40}, [&](Mat& m) { fillPoly(m, polygons, white, LINE_8, 2, offset * 4); })));

        const std::vector<std::vector<Point>> triangle = {points(3, 0)};
        const Mat convex = drawn({60, 40}, [&](Mat& m) { fillConvexPoly(m, triangle[0], white); });
        const Mat plain = drawn({60, 40}, [&](Mat& m) { fillPoly(m, triangle, white); });
        for (int y = 0; y < plain.rows; y++)
            for (int x = 0; x < plain.cols; x++) {  // an edge midway between two pixels may take the outer one too
                const bool beside = (x > 0 && plain.at<uchar>(y, x - 1)) || (x < 59 && plain.at<uchar>(y, x + 1));
                // `fillConvexPoly` must set every pixel that `fillPoly` sets. A pixel it sets in
                // addition must have one of the other's pixels directly to its left or right.
                ASSERT_TRUE(convex.at<uchar>(y, x) ? plain.at<uchar>(y, x) || beside : !plain.at<uchar>(y, x));
            }
    }
}

// However far away the corners of an edge are, it runs where they lead it: here through the middle of the image.
TEST(Polygons, HaveFarCorners) {
    for (int far : {1000, 100000, 1000000, 100000000}) {
        // The edge has a slope of 2 and passes through (50, 50) for every `far`. The third corner
        // is at the upper right, so what lies right of the edge is filled.
        const Point a(50 - far, 50 - 2 * far), b(50 + far, 50 + 2 * far);
        const std::vector<Point> triangle = {a, b, {b.x, a.y}};
        const Mat any = drawn({100, 100}, [&](Mat& to) { fillPoly(to, triangle, white); });
        const Mat convex = drawn({100, 100}, [&](Mat& to) { fillConvexPoly(to, triangle, white); });
        const Mat thick = drawn({100, 100}, [&](Mat& to) { line(to, a, b, white, 21); });
        for (int y = 0; y < 100; y++)
            for (int x = 0; x < 100; x++) {
                // `right` is the horizontal distance from the edge. Multiplied by 2 / sqrt(5), it
                // is the distance at a right angle for this slope, which is what thickness
                // measures.
                const double right = x - 50 - (y - 50) / 2., beside = std::abs(right) * 2 / std::sqrt(5.);
                if (std::abs(right) > 1) {
                    ASSERT_EQ(any.at<uchar>(y, x) != 0, right > 0) << far << ": " << x << ", " << y;
                    ASSERT_EQ(convex.at<uchar>(y, x) != 0, right > 0) << far << ": " << x << ", " << y;
                }
                // A thickness of 21 reaches 10.5 to either side. A band of 1.5 around that border
                // is left unchecked, as is one of 1 around the edge of the triangles.
                if (std::abs(beside - 10.5) > 1.5) {
                    ASSERT_EQ(thick.at<uchar>(y, x) != 0, beside < 10.5) << far << ": " << x << ", " << y;
                }
            }
    }
}

TEST(Drawing, FarOutsideCostsNothing) {
    // Close to the largest int but still below it, so that far + 7 fits too. Differences such as
    // far - -far do not fit.
    constexpr int far = 2000000000;
    const Size size(50, 40);
    const std::clock_t begin = std::clock();
    const Mat whole(size, KX_8U, white);
    const std::vector<std::vector<Point>> triangle = {{{-far, -far}, {far, -far}, {0, far}}};
    EXPECT_TRUE(same(drawn(size, [&](Mat& m) { fillPoly(m, triangle, white); }), whole));
    EXPECT_TRUE(same(drawn(size, [&](Mat& m) { fillConvexPoly(m, triangle[0], white); }), whole));
    EXPECT_TRUE(same(drawn(size, [&](Mat& m) { rectangle(m, {-far, -far}, {far, far}, white, FILLED); }), whole));
    EXPECT_TRUE(same(drawn(size, [&](Mat& m) { circle(m, {0, 0}, far, white, FILLED); }), whole));
    // The leftmost point is at x = 7. With such a radius the arc is a straight column there, one
    // pixel in each of the 40 rows.
    EXPECT_EQ(countNonZero(drawn(size, [&](Mat& m) { circle(m, {far + 7, 20}, far, white); })), 40);
    EXPECT_EQ(countNonZero(drawn(size, [&](Mat& m) { line(m, {-far, -far}, {far, far}, white); })), 40);
    EXPECT_EQ(countNonZero(drawn(size, [&](Mat& m) { drawMarker(m, {INT_MAX, 20}, white); })), 0);
    EXPECT_TRUE(same(drawn(size, [&](Mat& m) { putText(m, "A", {0, 20}, 0, 1, white, INT_MAX); }), whole));
    // Covers everything since `begin`, so a call that walks through rows or pixels outside the
    // image would take far too long.
    EXPECT_LT(std::clock() - begin, CLOCKS_PER_SEC);
}

TEST(Drawing, ManyEdgesAndContoursTakeTheirTimeOnly) {
    constexpr int n = 100000;
    Mat m(30, n, KX_8U, Scalar(0));
    std::vector<std::vector<Point>> area(1);  // under a curve
    // The height jumps back and forth between 0 and 19: 0, 19, 18 and so on. This gives about n
    // edges that all lie in the same 20 rows.
    for (int x = 0; x < n; x++) area[0].emplace_back(x, x * 7919LL % 20);
    area[0].insert(area[0].end(), {{n - 1, 29}, {0, 29}});
    std::clock_t begin = std::clock();
    fillPoly(m, area, white);
    EXPECT_LT(std::clock() - begin, 5 * CLOCKS_PER_SEC);
    // Rows 20 to 29 lie below the whole curve and above the closing edge, so each of their pixels
    // must be set.
    EXPECT_EQ(countNonZero(m.rowRange(20, 30)), 10 * n);

    const std::vector<std::vector<Point>> dots(n, {{3, 3}});
    const std::vector<Vec4i> alone(n, Vec4i::all(-1));
    begin = std::clock();
    // 10000 calls that each get all 100000 contours. Any work per listed contour would add up to
    // 10^9 steps.
    for (int i = 0; i < n; i += 10) drawContours(m, dots, i, white, 1, LINE_8, alone);
    EXPECT_LT(std::clock() - begin, 5 * CLOCKS_PER_SEC);
}

TEST(Drawing, UsesTheColorInEveryType) {
    for (int depth = KX_8U; depth <= KX_64F; depth++)
        for (int cn = 1; cn <= 4; cn++) {
            const int type = KX_MAKETYPE(depth, cn);
            // Four different values that fit even a signed byte, so no type has to saturate them
            // and swapped channels would show.
            const Scalar color(100, 30, 77, 5);
            // Only bytes in 1, 3 or 4 channels can be smooth.
            const LineTypes lineType = depth == KX_8U && cn != 2 ? LINE_8 : LINE_ANTIALIASED;
            const auto draw = [](Mat& m, const Scalar& s, int lineType) {
                const std::vector<std::vector<Point>> triangle = {{{30, 12}, {38, 14}, {33, 23}}};
                line(m, {2, 3}, {30, 20}, s, 3, lineType);
                line(m, {0, 24}, {39, 12}, s, 1, lineType);
                circle(m, {20, 10}, 6, s, 1, lineType);
                ellipse(m, {8, 18}, {7, 3}, 20, 0, 360, s, FILLED, lineType);
                rectangle(m, {25, 1}, {38, 9}, s, FILLED, lineType);
                fillPoly(m, triangle, s, lineType, 1);
                drawContours(m, triangle, 0, s, 1, lineType);
                putText(m, "a", {20, 20}, FONT_PLAIN, 1, s, 1, lineType);
            };
            Mat m(25, 40, type, Scalar(0)), expected = m.clone();
            draw(m, color, lineType);
            // The mask holds the shapes drawn in one channel of bytes. Setting the colour through
            // it gives what each type must show.
            expected.setTo(color, drawn({40, 25}, [&](Mat& mask) { draw(mask, white, LINE_8); }));
            EXPECT_TRUE(same(m, expected)) << typeToString(type);
        }
}

TEST(Drawing, CombinesLines) {
    // A size of 4 around (2, 2) reaches 2 pixels to each side and so fills the 5 x 5 picture
    // exactly.
    const auto marker = [](int type) { return picture(5, 5, [=](Mat& m) { drawMarker(m, {2, 2}, white, type, 4); }); };
    EXPECT_EQ(marker(MARKER_CROSS), "..#..\n..#..\n#####\n..#..\n..#..\n");
    EXPECT_EQ(marker(MARKER_TILTED_CROSS), "#...#\n.#.#.\n..#..\n.#.#.\n#...#\n");
    EXPECT_EQ(marker(MARKER_STAR), "#.#.#\n.###.\n#####\n.###.\n#.#.#\n");
    EXPECT_EQ(marker(MARKER_DIAMOND), "..#..\n.#.#.\n#...#\n.#.#.\n..#..\n");
    EXPECT_EQ(marker(MARKER_SQUARE), "#####\n#...#\n#...#\n#...#\n#####\n");
    EXPECT_EQ(marker(99), marker(MARKER_CROSS));
    const std::string up = marker(MARKER_TRIANGLE_UP), down = marker(MARKER_TRIANGLE_DOWN);
    // A row takes 6 characters with its newline, so the last of the five starts at 24. For the
    // triangles only the base is compared.
    EXPECT_EQ(up.substr(24), "#####\n");
    EXPECT_EQ(down.substr(0, 6), "#####\n");
    EXPECT_EQ(picture(9, 5,
                      [](Mat& m) {
                          // The two strokes of the tip are 0.36 * 8 = 2.88 long and at 45 degrees
                          // to the line, so they reach about 2 pixels back and 2 aside, to (6, 0)
                          // and (6, 4).
                          arrowedLine(m, {0, 2}, {8, 2}, white, 1, LINE_8, 0, 0.36);
                      }),
              "......#..\n.......#.\n#########\n.......#.\n......#..\n");

    const std::vector<Point> corner = {{0, 0}, {4, 0}, {4, 4}};
    EXPECT_EQ(picture(5, 5, [&](Mat& m) { polylines(m, corner, false, white); }),
              "#####\n....#\n....#\n....#\n....#\n");
    // The same three points as a column with two channels, as a row, and as a 3 x 2 table of
    // single coordinates.
    const Mat column(corner), row = column.reshape(2, 1), coordinates = column.reshape(1);
    // The points become the second column of a wider table, so they do not lie next to each other
    // in memory. Code that ignored the row step would read the points (9, 9) in between.
    Mat table(3, 2, KX_32SC2, Scalar(9, 9));
    column.copyTo(table.col(1));
    const Mat second = table.col(1), lastTwo = table.reshape(1).colRange(2, 4);
    const std::vector<Mat> nested = {second};
    for (const _InputArray& list :
         std::initializer_list<_InputArray>{corner, column, row, coordinates, second, lastTwo, nested}) {
        const std::string outline = "#####\n.#..#\n..#.#\n...##\n....#\n",
                          filled = "#####\n.####\n..###\n...##\n....#\n";
        EXPECT_EQ(picture(5, 5, [&](Mat& m) { polylines(m, list, true, white); }), outline);
        EXPECT_EQ(picture(5, 5, [&](Mat& m) { fillPoly(m, list, white); }), filled);
        EXPECT_EQ(picture(5, 5, [&](Mat& m) { drawContours(m, list, -1, white, FILLED); }), filled);
    }
    EXPECT_EQ(picture(5, 5, [&](Mat& m) { fillConvexPoly(m, second, white); }),
              picture(5, 5, [&](Mat& m) { fillConvexPoly(m, corner, white); }));
    // No points, one point and two points. Drawn open, the single point leaves nothing, but closed
    // it is a dot.
    const std::vector<std::vector<Point>> lists = {{}, {{1, 1}}, {{0, 3}, {2, 3}}};
    EXPECT_EQ(picture(5, 5, [&](Mat& m) { polylines(m, lists, false, white); }), ".....\n.....\n.....\n###..\n.....\n");
    EXPECT_EQ(picture(5, 5, [&](Mat& m) { polylines(m, lists, true, white); }), ".....\n.#...\n.....\n###..\n.....\n");
    const std::vector<Point> none;
    const Mat untouched = drawn({5, 5}, [&](Mat& m) {
        fillConvexPoly(m, none, white);
        fillPoly(m, none, white);
        polylines(m, none, true, white);
        drawContours(m, none, -1, white);
    });
    EXPECT_EQ(countNonZero(untouched), 0);
}

TEST(Drawing, RefusesOtherArguments) {
    Mat m(9, 9, KX_8U, Scalar(0));
    // Used below as a list with one contour of three points. The list pointer is not null, but the
    // one to the points in it is.
    const Point* none = nullptr;
    const int three = 3;
    EXPECT_ERROR(-215, "0 < thickness && thickness <= MAX_THICKNESS", line(m, {0, 0}, {1, 1}, white, 0));
    KxMat bare;
    kxInitMatHeader(&bare, 5, 5, KX_8U, nullptr, 0);
    EXPECT_ERROR(-215, "The destination has no data", kxLine(&bare, {0, 0}, {4, 4}, {}, 1, 8, 0));
    EXPECT_ERROR(-215, "0 <= shift && shift <= XY_SHIFT", line(m, {0, 0}, {1, 1}, white, 1, LINE_8, 17));
    EXPECT_ERROR(-215, "connectivity == 8 || connectivity == 4", line(m, {0, 0}, {1, 1}, white, 1, 5));
    // The row step of 2^32 goes far beyond the few bytes of `m`, so the refusal must come before
    // any pixel is touched.
    EXPECT_ERROR(-211, "The rows are too long", line(Mat(2, 9, KX_8U, m.data, size_t(1) << 32), {0, 0}, {1, 1}, white));
    Mat cube({9, 9, 9}, KX_8U);
    EXPECT_ERROR(-215, "image.dims <= 2", rectangle(cube, {0, 0}, {1, 1}, white));
    EXPECT_ERROR(-215, "img.dims <= 2", LineIterator(cube, {0, 0}, {1, 1}));
    EXPECT_ERROR(-215, "thickness <= MAX_THICKNESS", rectangle(m, {0, 0}, {1, 1}, white, 32768));
    EXPECT_ERROR(-215, "0 <= shift && shift <= XY_SHIFT", rectangle(m, Rect(0, 0, 5, 5), white, 1, LINE_8, -1));
    EXPECT_ERROR(-215, "radius >= 0 && thickness <= MAX_THICKNESS && 0 <= shift && shift <= XY_SHIFT",
                 circle(m, {4, 4}, -1, white));
    EXPECT_ERROR(-215,
                 "axes.width >= 0 && axes.height >= 0 && thickness <= MAX_THICKNESS && 0 <= shift && shift <= XY_SHIFT",
                 ellipse(m, {4, 4}, {-1, 2}, 0, 0, 360, white));
    // The width is NaN, for which `>= 0` is false, so it is refused together with negative sizes.
    EXPECT_ERROR(-215, "box.size.width >= 0 && box.size.height >= 0 && thickness <= MAX_THICKNESS",
                 ellipse(m, RotatedRect({4, 4}, {NAN, 2}, 0), white));
    EXPECT_ERROR(-215, "pts && npts && ncontours >= 0 && 0 <= shift && shift <= XY_SHIFT",
                 fillPoly(m, &none, &three, 1, white));
    EXPECT_ERROR(-215,
                 "pts && npts && ncontours >= 0 && 0 <= thickness && thickness <= MAX_THICKNESS && 0 <= shift && "
                 "shift <= XY_SHIFT",
                 polylines(m, &none, &three, 1, true, white));
    EXPECT_ERROR(-215, "p.checkVector(2, KX_32S) >= 0", polylines(m, Mat(3, 3, KX_32S), true, white));
    EXPECT_ERROR(-215, "points.checkVector(2, KX_32S) >= 0", fillConvexPoly(m, Mat(3, 1, KX_32FC2), white));
    // All refused calls on `m` must have left it as it was, so the arguments are checked before
    // anything is drawn.
    EXPECT_EQ(countNonZero(m), 0);
}

namespace {

// Five squares, each inside the one before, but 2 beside 1.
const std::vector<std::vector<Point>> nest = {{{0, 0}, {19, 0}, {19, 9}, {0, 9}},
                                              {{2, 2}, {8, 2}, {8, 7}, {2, 7}},
                                              {{11, 2}, {17, 2}, {17, 7}, {11, 7}},
                                              {{4, 4}, {6, 4}, {6, 5}, {4, 5}},
                                              {{25, 0}, {29, 0}, {29, 9}, {25, 9}}};
// Each four numbers are the next contour, the previous one, the first child and the parent, with
// -1 for none. So 0 and 4 are outermost, 1 and 2 lie in 0, and 3 lies in 1.
const Mat links = Mat_<int>{{4, -1, 1, -1, 2, -1, 3, 0, -1, 1, -1, 0, -1, -1, -1, 1, -1, 0, -1, -1}}.reshape(4);

}  // namespace

TEST(ContourDrawing, AreDrawnToTheLevel) {
    const struct {
        // With index -1, level 0 draws only contour 0, level 1 adds its neighbour 4, level 2 the
        // children 1 and 2, and more adds 3. Level -1 takes 0 with its children but leaves out 4.
        // From a given index on, neighbours stay out: 0 at level 1 gives 0, 1 and 2. Without links
        // the level has no effect.
        int index, level;
        bool nested;
        std::vector<int> expected;
    } cases[] = {
        {-1, 0, true, {0}},          {-1, 1, true, {0, 4}},
        {-1, 2, true, {0, 4, 1, 2}}, {-1, INT_MAX, true, {0, 4, 1, 2, 3}},
        {-1, -1, true, {0, 1, 2}},   {-1, INT_MAX, false, {0, 1, 2, 3, 4}},
        {1, 0, true, {1}},           {1, 1, true, {1, 3}},
        {0, 1, true, {0, 1, 2}},     {0, INT_MAX, true, {0, 1, 2, 3}},
        {3, INT_MAX, false, {3}},
    };
    for (const auto& [index, level, nested, expected] : cases)
        for (const int thickness : {1, -1}) {
            // Structured bindings cannot be captured as they are before C++20, so the lambda gets
            // copies under the same names.
            const Mat m = drawn({30, 12}, [&, index = index, level = level, nested = nested](Mat& to) {
                drawContours(to, nest, index, white, thickness, LINE_8, nested ? links : Mat(), level, {0, 1});
            });
            const Mat plain = drawn({30, 12}, [&, expected = expected](Mat& to) {
                std::vector<std::vector<Point>> chosen;
                for (const int i : expected) {
                    chosen.push_back(nest[i]);
                    // Does by hand what the offset {0, 1} does in the call above. `chosen` holds
                    // copies, so `nest` stays unchanged.
                    for (Point& p : chosen.back()) p.y++;
                }
                if (thickness > 0)
                    polylines(to, chosen, true, white);
                else
                    fillPoly(to, chosen, white);
            });
            EXPECT_TRUE(same(m, plain)) << index << ' ' << level << ' ' << nested << ' ' << thickness;
        }

    // A filled one is closed by its first point, which shows in a smooth outline.
    const std::vector<std::vector<Point>> triangle = {{{5, 4}, {20, 6}, {9, 15}}},
                                          closed = {{{5, 4}, {20, 6}, {9, 15}, {5, 4}}};
    EXPECT_TRUE(same(drawn({30, 20}, [&](Mat& to) { drawContours(to, triangle, 0, white, FILLED, LINE_ANTIALIASED); }),
                     drawn({30, 20}, [&](Mat& to) { fillPoly(to, closed, white, LINE_ANTIALIASED); })));
}

TEST(ContourDrawing, RefuseWhatIsNone) {
    Mat m(12, 30, KX_8U, Scalar(0));
    EXPECT_ERROR(-215, "0 <= contourIdx && contourIdx < (int)last", drawContours(m, nest, 5, white));
    EXPECT_ERROR(-215, "hierarchy.total() == ncontours && hierarchy.type() == KX_32SC4",
                 drawContours(m, nest, 0, white, 1, LINE_8, links.colRange(0, 4)));
    // The contour before the empty one could be drawn. As `m` must still be black at the end, all
    // contours have to be checked before the first is drawn.
    EXPECT_ERROR(-215, "reader.ptr != NULL", drawContours(m, std::vector<std::vector<Point>>{{{1, 1}}, {}}, -1, white));
    EXPECT_ERROR(-215, "npoints > 0", drawContours(m, std::vector<Mat>{Mat(4, 1, KX_32FC2)}, -1, white));
    Mat circle_ = links.clone();
    // Contour 0 leads to 4 as the next one, and this makes 4 lead back to 0. Following the links
    // would not end without a check.
    circle_.at<Vec4i>(0, 4)[0] = 0;
    EXPECT_ERROR(-5, "The hierarchy leads to a contour twice", drawContours(m, nest, -1, white, 1, LINE_8, circle_));
    EXPECT_EQ(countNonZero(m), 0);
}

TEST(ContourDrawing, OfCallersFromC) {
    KxMemStorage* storage = kxCreateMemStorage(0);
    // A square of steps to the neighbours, which starts at a corner.
    struct Chain {
        // The sequence header must come first, so that the pointer from `kxCreateSeq` can be cast.
        // The size of the whole struct passed there makes room for `start`.
        KxSeq seq;
        KxPoint start;
    };
    KxSeq* const chain = kxCreateSeq(1 << 12 | 1 << 14, sizeof(Chain), 1, storage);
    reinterpret_cast<Chain*>(chain)->start = {1, 1};
    // Three steps to the right, two down, three to the left and two up, back to {1, 1}: ten steps
    // for the ten pixels of the outline.
    for (const char code : {0, 0, 0, 6, 6, 4, 4, 4, 2, 2}) kxSeqPush(chain, &code);
    KxSeq* const points = kxCreateSeq(KX_32SC2 | 1 << 12 | 1 << 14 | 1 << 15, sizeof(KxSeq), 8, storage);
    for (const KxPoint p : {KxPoint{6, 1}, KxPoint{8, 1}, KxPoint{8, 3}}) kxSeqPush(points, &p);
    chain->h_next = points;
    const auto draw = [&](int level, int thickness) {
        return picture(10, 5, [&](Mat& m) {
            KxMatND image = kxMatND(m);
            kxDrawContours(&image, chain, {{1}}, {{2}}, level, thickness, 8, {0, 0});
            if (level > 0) {
                // As an outline, the second contour has 6 pixels in the second colour. Filled,
                // both are drawn in one go and in the first colour, so none has the second.
                EXPECT_EQ(countNonZero(m == 2), thickness > 0 ? 6 : 0);
            }
        });
    };
    EXPECT_EQ(draw(1, 1), "..........\n.####.###.\n.#..#..##.\n.####...#.\n..........\n");
    EXPECT_EQ(draw(1, -1), "..........\n.####.###.\n.####..##.\n.####...#.\n..........\n");
    EXPECT_EQ(draw(0, 1), "..........\n.####.....\n.#..#.....\n.####.....\n..........\n");
    EXPECT_EQ(draw(-1, 1), draw(0, 1));
    // The sequences belong to the caller, so drawing, even with a negative level, must leave the
    // link between them in place.
    EXPECT_EQ(chain->h_next, points);
    Mat filled(5, 10, KX_8U, Scalar(0));
    KxMatND image = kxMatND(filled);
    kxDrawContours(&image, points, {{1}}, {{2}}, 0, -1, 8, {0, 0});  // a hole by itself
    EXPECT_EQ(countNonZero(filled == 2), 6);

    // An open one is round where it begins only if that place comes twice.
    KxSeq* const open = kxCreateSeq(KX_32SC2 | 1 << 12, sizeof(KxSeq), 8, storage);
    for (const KxPoint p : {KxPoint{10, 10}, KxPoint{10, 10}, KxPoint{30, 10}}) kxSeqPush(open, &p);
    const Mat thick = drawn({40, 20}, [&](Mat& m) {
        KxMatND to = kxMatND(m);
        kxDrawContours(&to, open, {{255}}, {}, 0, 9, 8, {0, 0});
    });
    EXPECT_TRUE(same(thick, drawn({40, 20}, [](Mat& m) { line(m, {10, 10}, {30, 10}, white, 9); })));
    kxReleaseMemStorage(&storage);
}

TEST(Drawing, ReachesCallersFromC) {
    const auto compare = [](const char* name, const std::function<void(KxArr*)>& c,
                            const std::function<void(Mat&)>& cpp) {
        // One image for the C function and one for the C++ one. The header made from `a` shares
        // its pixels, so what C draws is found in `a`.
        Mat a(30, 40, KX_8UC3, Scalar(0)), b = a.clone();
        KxMatND header = kxMatND(a);
        c(&header);
        cpp(b);
        EXPECT_TRUE(same(a, b)) << name;
        // Without this, two functions that both draw nothing would pass as equal.
        EXPECT_GT(countNonZero(a.reshape(1)), 0) << name;
    };
    const KxScalar c = {{1, 2, 3}};
    const Scalar s(1, 2, 3);
    // The functions for polygons take a pointer to a list of pointers, so each array also needs a
    // pointer variable whose address can be passed.
    KxPoint triangle_[] = {{4, 4}, {30, 8}, {12, 25}}, *triangle = triangle_;
    const Point same_[] = {{4, 4}, {30, 8}, {12, 25}}, *pts = same_;
    const int n = 3;
    compare(
        "line",
        [&](KxArr* m) {
            // The C calls spell out line type and shift, and the C++ calls leave them to their
            // defaults. The comparison thus also pins these defaults to 8 and 0.
            kxLine(m, {1, 2}, {30, 20}, c, 3, 8, 0);
        },
        [&](Mat& m) {
            line(m, {1, 2}, {30, 20}, s, 3);
        });
    compare(
        "rectangle",
        [&](KxArr* m) {
            kxRectangle(m, {1, 2}, {30, 20}, c, 1, 8, 0);
        },
        [&](Mat& m) {
            rectangle(m, {1, 2}, {30, 20}, s);
        });
    compare(
        "rectangle",
        [&](KxArr* m) {
            kxRectangleR(m, {1, 2, 30, 20}, c, 1, 8, 0);
        },
        [&](Mat& m) { rectangle(m, Rect(1, 2, 30, 20), s); });
    compare(
        "circle",
        [&](KxArr* m) {
            kxCircle(m, {10, 12}, 7, c, -1, 16, 0);
        },
        [&](Mat& m) {
            circle(m, {10, 12}, 7, s, -1, 16);
        });
    compare(
        "ellipse",
        [&](KxArr* m) {
            kxEllipse(m, {10, 12}, {7, 4}, 30, 0, 200, c, 1, 8, 0);
        },
        [&](Mat& m) {
            ellipse(m, {10, 12}, {7, 4}, 30, 0, 200, s);
        });
    compare(
        "convex", [&](KxArr* m) { kxFillConvexPoly(m, triangle, 3, c, 8, 0); },
        [&](Mat& m) { fillConvexPoly(m, pts, 3, s); });
    compare(
        "polygon", [&](KxArr* m) { kxFillPoly(m, &triangle, &n, 1, c, 8, 0); },
        [&](Mat& m) { fillPoly(m, &pts, &n, 1, s); });
    compare(
        "polyline", [&](KxArr* m) { kxPolyLine(m, &triangle, &n, 1, 1, c, 2, 8, 0); },
        [&](Mat& m) { polylines(m, &pts, &n, 1, true, s, 2); });

    Mat m(9, 9, KX_8U, Scalar(0));
    KxMatND image = kxMatND(m);
    KxLineIterator it;
    // The last argument asks for a walk from the left, so it starts at (0, 5), which is the first
    // byte of row 5. The diagonal has 6 pixels.
    EXPECT_EQ(kxInitLineIterator(&image, {5, 0}, {0, 5}, &it, 8, 1), 6);
    EXPECT_EQ(it.current, m.ptr(5));
    KxPoint a = {-10, 0}, b = {10, 3}, arc[9];
    EXPECT_EQ(kxClipLine({100, 100}, &a, &b), 1);
    EXPECT_EQ(a.y, 1);
    EXPECT_EQ(kxEllipse2Poly({0, 0}, {10, 10}, 0, 0, 360, arc, 90), 5);
    EXPECT_EQ(arc[1].y, 10);
    EXPECT_ERROR(-27, "", kxEllipse2Poly({0, 0}, {10, 10}, 0, 0, 360, nullptr, 90));

    const auto color = [](double packed, int type) {
        const KxScalar v = kxColorToScalar(packed, type);
        return Scalar(v.val[0], v.val[1], v.val[2], v.val[3]);
    };
    // Bytes are taken from the lowest up, as in 0xFF0000FF further down, which gives 255, 0, 0 and
    // 255. With a single byte channel the number is not split but limited, so 300 becomes 255.
    // Floating-point types repeat it in their channels.
    EXPECT_EQ(color(64 + 128 * 256 + 255 * 65536, KX_8UC3), Scalar(64, 128, 255));
    EXPECT_EQ(color(300, KX_8UC1), Scalar(255));
    EXPECT_EQ(color(0.5, KX_32FC2), Scalar(0.5, 0.5));
    EXPECT_EQ(color(-1, KX_8SC2), Scalar::all(255));
    EXPECT_EQ(color(0xFF0000FF, KX_8UC4), Scalar(255, 0, 0, 255));
}

namespace {

// The range starts below 0, so that shapes also begin outside the image.
Point point() { return {number(-5, 30), number(-5, 30)}; }

// Random arguments for the main drawing functions. one(4, 8, 16) picks among the line types, and
// thickness ranges that start at -1 include filled shapes.
const Operation operations[] = {
    CALL(line(inout(), point(), point(), scalar(), number(0, 5), one(4, 8, 16), number(0, 3))),
    CALL(rectangle(inout(), point(), point(), scalar(), number(-1, 5), one(4, 8, 16), number(0, 3))),
    CALL(ellipse(inout(), point(), {number(0, 20), number(0, 9)}, real(), real(), real(), scalar(), number(-1, 5),
                 one(4, 8, 16), number(0, 3))),
    CALL(fillPoly(inout(), std::vector<std::vector<Point>>{{point(), point(), point(), point()}}, scalar(),
                  one(4, 8, 16), number(0, 3))),
    CALL(putText(inout(), "Ag", point(), number(0, 8), number(0, 3) * 0.5, scalar(), number(0, 3), one(4, 8, 16),
                 flag())),
};

}  // namespace

TEST_OPERATIONS(Drawing, operations)
