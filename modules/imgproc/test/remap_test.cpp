/*
 * Checks remap, the two warps and convertMaps, partly against a slow model and partly against each
 * other. In the main test randomMap() supplies places, a wide border turns everything outside into
 * ordinary pixels, and sample() computes what is expected there, through weightedSum() unless the
 * interpolation is nearest. Other tests compare results that must agree, such as forms of maps or
 * channel counts, or pin single values and errors. Maps are seeded from their size and margin, so
 * the same places come back on each run.
 */
#include <cfloat>

#include "imgproc/src/geometry/interpolation.hpp"
#include "kestrix2/imgproc/geometry.hpp"
#include "operations.hpp"

using namespace kx;
using namespace kx::test;

namespace {

const int interpolations[] = {INTER_NEAREST, INTER_LINEAR, INTER_CUBIC, INTER_LANCZOS4};

// Random coordinates in and around an image, some of them on whole pixels and halves between them.
Mat randomMap(Size size, Size image, int margin) {
    Mat map(size, KX_32FC2);
    std::mt19937 random(size.area() + margin);
    for (int y = 0; y < size.height; y++)
        for (int x = 0; x < size.width; x++) {
            const auto draw = [&](int length) {
                // The remainder is unsigned, so it becomes an int before the margin is taken off;
                // places left of the image would be huge numbers otherwise. With length 39 and
                // margin 12, v runs from -768 to 3263, which is -12 to just under 51 pixels.
                const int v = static_cast<int>(random() % ((length + 2 * margin) * 64)) - margin * 64;
                return static_cast<float>(random() % 4 ? v / 64. : v / 64 / 2.);
            };
            map.at<Point2f>(y, x) = Point2f(draw(image.width), draw(image.height));
        }
    return map;
}

// Takes a place in 32nds of a pixel. Rows and columns aren't checked, so the caller must keep the
// whole neighbourhood inside the image.
template <int taps>
double weightedSum(const Mat_<double>& image, int x, int y, int c) {
    float wx[taps], wy[taps];
    // The low five bits are the fraction and the shift below gives the pixel, for negative places
    // too: -1 is pixel -1 plus 31/32.
    interpolationWeights<taps>((x & 31) / 32.f, wx);
    interpolationWeights<taps>((y & 31) / 32.f, wy);
    double sum = 0;
    for (int k = 0; k < taps * taps; k++) {
        // Two taps cover the offsets 0 and 1 from the whole pixel, four cover -1 to 2, eight cover
        // -3 to 4.
        const int row = (y >> 5) + k / taps - taps / 2 + 1, column = (x >> 5) + k % taps - taps / 2 + 1;
        sum += double(wy[k / taps]) * wx[k % taps] * image.ptr<double>(row)[column * image.channels() + c];
    }
    return sum;
}

// Channel c at a place of an image whose border is so wide that nothing lies outside.
double sample(const Mat& image, Point2f p, int c, int interpolation) {
    const auto round = [](float v) { return static_cast<int>(std::nearbyint(v)); };
    if (interpolation == INTER_NEAREST) return image.ptr<double>(round(p.y))[round(p.x) * image.channels() + c];
    const int x = round(p.x * 32), y = round(p.y * 32);
    const Mat_<double>& numbers = static_cast<const Mat_<double>&>(image);
    return interpolation == INTER_LINEAR  ? weightedSum<2>(numbers, x, y, c)
           : interpolation == INTER_CUBIC ? weightedSum<4>(numbers, x, y, c)
                                          : weightedSum<8>(numbers, x, y, c);
}

}  // namespace

TEST(Remap, WeightedSums) {
    // Places lie up to 12 pixels outside and eight taps reach 4 further, so 20 is enough. It must
    // also be even, because ties go to the even pixel: shifted by 21, 2.5 would become 23.5 and
    // round to 24, not to the 23 that belongs to pixel 2.
    constexpr int margin = 12, far = margin + 8;
    const Scalar value(10, 20, 30, 40);
    for (int interpolation : interpolations)
        for (int depth : {KX_8U, KX_16U, KX_16S, KX_32F, KX_64F})
            for (int cn = 1; cn <= 5; cn++)
                for (Size size : {Size(39, 23), Size(3, 1)}) {
                    // Borders take turns instead of needing a loop: for one depth and size, 1 to 5
                    // channels go through all values from 0 to 4.
                    const int borderType = (cn + depth + size.width) % 5;
                    // The wide interpolations refuse five channels, as Errors shows, and a Scalar
                    // has just four values for a constant border.
                    if (cn == 5 && (interpolation >= INTER_CUBIC || borderType == BORDER_CONSTANT)) continue;
                    SCOPED_TRACE(testing::Message() << "interpolation " << interpolation << ", depth " << depth << ", "
                                                    << cn << " channels, border " << borderType);
                    Mat bytes = noise({size.height + 2, size.width + 2}, KX_8UC(cn)), src, padded, numbers, dst;
                    inner(bytes).convertTo(src, depth, 1, depth == KX_16S ? -100 : 0);
                    const Mat map = randomMap(Size(cn == 3 ? 320 : 301, 9), size, margin);
                    copyMakeBorder(src, padded, far, far, far, far, borderType, value);
                    padded.convertTo(numbers, KX_64F);
                    remap(src, dst, map, noArray(), interpolation, borderType, value);
                    dst.convertTo(dst, KX_64F);
                    for (int i = 0; i < map.rows * map.cols; i++)
                        for (int c = 0; c < cn; c++) {
                            const Point2f p = map.at<Point2f>(i / map.cols, i % map.cols);
                            double expected = sample(numbers, p + Point2f(far, far), c, interpolation);
                            double tolerance = 1e-3;
                            if (depth == KX_8U) {  // halves upwards; the wide weights are rounded too
                                expected = std::clamp(std::floor(expected + 0.5), 0., 255.);
                                tolerance = interpolation <= INTER_LINEAR ? 0 : 1;
                            } else if (depth <= KX_16S) {
                                // The source holds no more than bytes do, so only the lower end
                                // can be crossed, by negative weights. The expected value stays
                                // unrounded, and 0.501 accepts a tie that is rounded either way.
                                expected = std::max(expected, depth == KX_16U ? 0. : -32768.);
                                tolerance = interpolation == INTER_NEAREST ? 0 : 0.501;
                            }
                            ASSERT_NEAR(dst.ptr<double>(i / map.cols)[i % map.cols * cn + c], expected, tolerance)
                                << p << ", channel " << c;
                        }
                }
}

// However many channels a pixel has, each is computed alike, to the last bit: in a wild map as on slopes.
TEST(Remap, ChannelsAlike) {
    const Mat src = noise({60, 70}, KX_8UC4);
    std::vector<Mat> channels, expected, found;
    split(src, channels);
    // NAN is the value for which slope == slope fails, so it keeps the random map. The others
    // replace it by a tilted plane: with 0.2, a step to the right moves 0.6 across and 0.2 down in
    // the source.
    for (float slope : {0.f, -0.1f, 0.2f, 0.7f, NAN}) {
        Mat map = randomMap(Size(200, 60), src.size(), 2);
        for (int y = 0; y < map.rows && slope == slope; y++)
            for (int x = 0; x < map.cols; x++)
                map.at<Point2f>(y, x) = Point2f(x * 0.6f - y * slope, y * 0.9f + x * slope);
        for (int interpolation : interpolations) {
            Mat dst;
            remap(src, dst, map, noArray(), interpolation, BORDER_REFLECT);
            split(dst, expected);
            for (int cn = 1; cn < 4; cn++) {
                Mat part;
                merge(channels.data(), cn, part);
                remap(part, dst, map, noArray(), interpolation, BORDER_REFLECT);
                split(dst, found);
                for (int k = 0; k < cn; k++)
                    EXPECT_TRUE(same(found[k], expected[k])) << slope << ", " << interpolation << ", " << cn;
            }
        }
    }
}

// Places outside leave pixels as they are. Neighbours may lie there.
TEST(Remap, TransparentBorder) {
    // With sevens throughout, anything taken from outside would show: at 7.5, four taps span
    // columns 6 to 9, and column 9 doesn't exist.
    const Mat src(9, 9, KX_8U, Scalar(7));
    const Mat map = Mat_<Point2f>{{{-1, 4}, {0, 0}, {7.5f, 7.5f}, {8, 4}, {4, 8}, {9, 4}, {NAN, 4}, {4, 1e30f}}};
    const struct {
        int interpolation;
        std::vector<uchar> expected;
    } cases[] = {{INTER_NEAREST, {1, 7, 7, 7, 7, 1, 1, 1}},
                 {INTER_LINEAR, {1, 7, 7, 7, 7, 1, 1, 1}},
                 {INTER_CUBIC, {1, 7, 7, 7, 7, 1, 1, 1}},
                 {INTER_LANCZOS4, {1, 7, 7, 7, 7, 1, 1, 1}}};
    for (const auto& c : cases)
        for (bool kept : {true, false}) {
            // Given an empty dst, remap has to make the image, and the pixels it passes over are
            // expected to be 0 instead of 1.
            Mat dst = kept ? Mat(1, 8, KX_8U, Scalar(1)) : Mat();
            remap(src, dst, map, noArray(), c.interpolation, BORDER_TRANSPARENT);
            for (int i = 0; i < 8; i++)
                EXPECT_EQ(dst.at<uchar>(i), kept || c.expected[i] == 7 ? c.expected[i] : 0)
                    << c.interpolation << ", pixel " << i;
        }
}

// Between pictures that are laid side by side, nothing is missing.
TEST(Remap, TilesJoin) {
    for (int depth : {KX_8U, KX_16U, KX_16S, KX_32F, KX_64F})
        for (int cn = 1; cn <= 4; cn++)
            for (int interpolation : interpolations) {
                const Mat tile(20, 70, KX_MAKETYPE(depth, cn), Scalar::all(7));
                Mat mosaic(40, 140, tile.type(), Scalar());
                for (int i = 0; i < 4; i++) {
                    // The seams fall between pixels. Column 69 is at 69.4 in the left tile and at
                    // -0.6 in the right one, row 19 at 19.7 in the upper and at -0.3 in the lower,
                    // so each is within half a pixel of just one tile, which has to fill it.
                    const Mat m = Mat_<double>{{1, 0, i % 2 * 70 - 0.4}, {0, 1, i / 2 * 20 - 0.7}};
                    warpAffine(tile, mosaic, m, mosaic.size(), interpolation, BORDER_TRANSPARENT);
                }
                // The last row is at 19.7 in the lower tiles, and no further tile follows to fill
                // it.
                mosaic = mosaic(Rect(0, 0, 139, 39));
                EXPECT_LT(norm(mosaic, Mat(mosaic.size(), mosaic.type(), Scalar::all(7)), NORM_INF), 1e-5)
                    << typeToString(tile.type()) << ", " << interpolation;
            }
}

// A pixel that is moved by whole pixels doesn't depend on its neighbours, whatever they or the border are.
TEST(Remap, WholePixels) {
    Mat_<float> src(20, 100);
    // Every seventh pixel is infinite or NaN. Zero times either is NaN, so a neighbour that took
    // part even with weight 0 would spoil the result.
    for (int i = 0; i < 2000; i++) src(i / 100, i % 100) = i % 7 ? i - 900.3f : i % 2 ? NAN : INFINITY;
    const Mat m = Mat_<double>{{1, 0, 3}, {0, 1, -2}, {0, 0, 1}};
    for (int interpolation : interpolations)
        for (int borderType : {BORDER_CONSTANT, BORDER_REPLICATE, BORDER_TRANSPARENT})
            for (float border : {NAN, -FLT_MAX, 5.f}) {
                SCOPED_TRACE(testing::Message() << interpolation << ", " << borderType << ", " << border);
                // All three start out filled with the border value, so one expected image serves a
                // constant border, which writes that value, and a transparent one, which leaves it
                // standing.
                Mat expected(src.size(), KX_32F, Scalar(border)), affine = expected.clone(),
                                                                  perspective = affine.clone();
                if (borderType == BORDER_REPLICATE) {
                    // The shift uncovers three columns on the left and two rows at the bottom.
                    // Dropping the first two rows of the 103 by 22 image then lines it up with the
                    // result.
                    copyMakeBorder(src, expected, 0, 2, 3, 0, borderType);
                    expected = expected(Rect(0, 2, 100, 20));
                } else {
                    src(Rect(0, 2, 97, 18)).copyTo(expected(Rect(3, 0, 97, 18)));
                }
                warpAffine(src, affine, m.rowRange(0, 2), Size(), interpolation, borderType, Scalar(border));
                warpPerspective(src, perspective, m, Size(), interpolation, borderType, Scalar(border));
                EXPECT_TRUE(same(affine, expected));
                EXPECT_TRUE(same(perspective, expected));
            }
}

// One map in all forms gives one result.
TEST(Remap, FormsOfMaps) {
    const Mat src = noise({40, 50}, KX_16UC3), map = randomMap(Size(70, 30), src.size(), 3);
    Mat planes[2], places, fractions, x, y, pairs, expected, dst;
    split(map, planes);
    for (int interpolation : {INTER_NEAREST, INTER_LINEAR}) {
        const bool isNearest = interpolation == INTER_NEAREST;
        convertMaps(planes[0], planes[1], places, fractions, 0, isNearest);
        EXPECT_EQ(places.type(), KX_16SC2);
        EXPECT_EQ(fractions.empty(), isNearest);
        remap(src, expected, map, noArray(), interpolation, BORDER_REFLECT);
        const auto expectSame = [&](const Mat& map1, const Mat& map2) {
            remap(src, dst, map1, map2, interpolation, BORDER_REFLECT);
            EXPECT_TRUE(same(dst, expected));
        };
        expectSame(planes[0], planes[1]);
        expectSame(places, fractions);
        if (isNearest) continue;
        // This pair of maps is told apart by type, so the order mustn't matter.
        expectSame(fractions, places);
        convertMaps(fractions, places, pairs, noArray());
        EXPECT_EQ(pairs.type(), KX_32FC2);
        expectSame(pairs, Mat());
        convertMaps(places, fractions, x, y, KX_32FC1);
        expectSame(x, y);
        x.resize(0);  // keeps its memory
        convertMaps(pairs, x, places, fractions);
        expectSame(places, fractions);
        // The expected image is made anew because the forms differ on ties: 2.5 as a float goes to
        // the even pixel 2, but as pixel 2 with fraction 16 it goes on to 3.
        remap(src, expected, places, fractions, INTER_NEAREST, BORDER_REFLECT);
        convertMaps(places, fractions, x, noArray(), KX_16SC2, true);
        remap(src, dst, x, noArray(), INTER_NEAREST, BORDER_REFLECT);
        EXPECT_TRUE(same(dst, expected));
    }
}

TEST(Remap, RoundingOfMaps) {
    // Coordinates are rounded to 32nds and then split: 10.3 * 32 = 329.6 becomes 330, which is
    // pixel 10 and 10/32, while -0.02 becomes -1, which is pixel -1 and 31/32. The whole part
    // saturates to 16 bits without touching the fraction, as 40000.5 shows. NaN ends up where 1e30
    // does.
    const struct {
        float x;
        int whole, fraction, nearest;
    } cases[] = {{10.3f, 10, 10, 10},
                 {-0.01f, 0, 0, 0},
                 {-0.02f, -1, 31, 0},
                 {2.5f, 2, 16, 2},
                 {3.5f, 3, 16, 4},
                 {40000.5f, 32767, 16, 32767},
                 {-1e30f, -32768, 0, -32768},
                 {1e30f, 32767, 0, 32767},
                 {NAN, 32767, 0, 32767}};
    for (const auto& c : cases) {
        const Mat x = Mat_<float>{{c.x}}, y = Mat_<float>{{1.25f}};
        Mat places, fractions;
        convertMaps(x, y, places, fractions, KX_16SC2);
        EXPECT_EQ(places.at<Vec2s>(0), Vec2s(static_cast<short>(c.whole), 1)) << c.x;
        // Both fractions share one number, that of y times 32 plus that of x; 1.25 gives 8 for y.
        EXPECT_EQ(fractions.at<ushort>(0), 8 * 32 + c.fraction) << c.x;
        convertMaps(x, y, places, fractions, KX_16SC2, true);
        EXPECT_EQ(places.at<Vec2s>(0), Vec2s(static_cast<short>(c.nearest), 1)) << c.x;
    }
    // Fractions of a half and more lead to the next pixel, which never wraps around.
    const Mat src = Mat_<uchar>{{1, 2, 3}}, places = Mat_<Vec2s>{{{0, 0}, {0, 0}, {32767, 0}}};
    Mat dst;
    // At 32767 the step onwards must stay at the right, where the 3 is replicated; wrapped to
    // -32768 it would find the 1.
    remap(src, dst, places, Mat_<ushort>{{15, 16, 31}}, INTER_NEAREST, BORDER_REPLICATE);
    EXPECT_TRUE(same(dst, Mat_<uchar>{{1, 2, 3}}));
}

TEST(Remap, Errors) {
    const Mat src(4, 4, KX_8U, Scalar(1)), map(2, 2, KX_32FC2, Scalar()), half(2, 2, KX_32F, Scalar());
    Mat dst, other;
    EXPECT_ERROR(-215, "!_map1.empty()", remap(src, dst, Mat(), Mat()));
    EXPECT_ERROR(-215, "_map2.empty() || (_map2.size() == _map1.size())", remap(src, dst, half, Mat(2, 3, KX_32F)));
    EXPECT_ERROR(-215, "dst.cols < SHRT_MAX && dst.rows < SHRT_MAX && src.cols < SHRT_MAX && src.rows < SHRT_MAX",
                 remap(Mat(1, 32767, KX_8U), dst, map, noArray()));
    EXPECT_ERROR(-215, "src.dims <= 2", remap(Mat(std::vector<int>{2, 2, 2}, KX_8U), dst, map, noArray()));
    EXPECT_ERROR(-215, "nnfunc != 0", remap(Mat(4, 4, KX_16F), dst, map, noArray(), INTER_NEAREST));
    EXPECT_ERROR(-215, "_src.channels() <= 4", remap(Mat(4, 4, KX_8UC(5)), dst, map, noArray(), INTER_CUBIC));
    EXPECT_ERROR(-215, "ifunc != 0", remap(Mat(4, 4, KX_32S), dst, map, noArray()));
    EXPECT_ERROR(-5, "Unknown interpolation method", remap(src, dst, map, noArray(), 5));
    EXPECT_ERROR(-215, "!ssize.empty()", remap(Mat(), dst, map, noArray()));
    EXPECT_ERROR(-215,
                 "((map1.type() == KX_32FC2 || map1.type() == KX_16SC2) && map2.empty()) || "
                 "(map1.type() == KX_32FC1 && map2.type() == KX_32FC1)",
                 remap(src, dst, half, noArray()));
    EXPECT_ERROR(-215, "dstm1type == KX_16SC2 || dstm1type == KX_32FC1 || dstm1type == KX_32FC2",
                 convertMaps(map, noArray(), dst, other, KX_8S));
    // None of the refused calls may have allocated the result.
    EXPECT_TRUE(dst.empty());
    // The map is moved to (-1, -1) so that the border is needed, and with it a valid type.
    EXPECT_ERROR(-5, "Unknown/unsupported border type", remap(src, dst, map - Scalar(1, 1), noArray(), 1, 16));
}

namespace {

const Operation operations[] = {
    CALL(remap(in(), out(), plane({KX_32F}), plane({KX_32F}), number(0, 5), number(0, 4), scalar())),
    CALL(convertMaps(plane({KX_32F}), plane({KX_32F}), out(), out(), one(0, KX_16SC2, KX_32FC1, KX_32FC2), flag())),
};

}  // namespace

TEST_OPERATIONS(Remap, operations)
