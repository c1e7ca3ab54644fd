/*
 * Compares the conversions of mosaics to color or gray with plain computations for one pixel at a
 * time. Layouts are numbered 0 to 3 and added to the first code of a method, so each check runs
 * over all four with the same helper for the color at a place. Means, gradients and gray values
 * have references of their own that must match exactly. Where a method can't reach enough
 * neighbours at the image edge, the references take the nearest pixel that can, by clamping the
 * coordinates.
 */
#include <cmath>

#include "kestrix2/imgproc/color.hpp"
#include "test.hpp"

using namespace kx;
using namespace kx::test;

namespace {

// The channel (blue 0, green 1, red 2) that a mosaic has at a place; layouts in the order of the codes.
int channelAt(int layout, int y, int x) {
    // Each row lists a 2x2 cell as upper left, upper right, lower left, lower right. The first is
    // red, green, green, blue.
    static constexpr int cells[4][4] = {{2, 1, 1, 0}, {1, 2, 0, 1}, {0, 1, 1, 2}, {1, 0, 2, 1}};
    // Row 3, column 4 gives index 1 * 2 + 0 = 2, green in layout 0. Coordinates must not be
    // negative, because the remainder would be negative too and index outside the cell.
    return cells[layout][y % 2 * 2 + x % 2];
}

// The mosaic of an image of three channels.
template <class T>
Mat mosaicOf(const Mat& image, int layout) {
    Mat m(image.size(), image.depth());
    // Keeps one of the three values at each pixel. The image must have three channels of type T,
    // and the mosaic has one of the same depth.
    for (int y = 0; y < m.rows; y++)
        for (int x = 0; x < m.cols; x++) m.at<T>(y, x) = image.ptr<T>(y)[3 * x + channelAt(layout, y, x)];
    return m;
}

// The mean of the neighbours with a color, as all methods have it for what they don't treat in their own way.
template <class T>
int meanOf(const Mat& m, int layout, int y, int x, int channel) {
    int sum = 0, n = 0;
    for (int dy = -1; dy <= 1; dy++)
        for (int dx = -1; dx <= 1; dx++)
            if ((dy || dx) && channelAt(layout, y + dy, x + dx) == channel) {
                if (channel == 1 && dy && dx) continue;
                sum += m.at<T>(y + dy, x + dx);
                n++;
            }
    // Adding half the count rounds halves up: two neighbours 4 and 5 give (9 + 1) / 2 = 5. The
    // count is 2 or 4 for a color that the pixel itself lacks. The place must not lie on the edge
    // of the mosaic.
    return (sum + n / 2) / n;
}

// Checks the plain method for all layouts with three and four channels. T must be the element type
// of the depth that is passed.
template <class T>
void checkMeans(int depth) {
    // From 3x3, which has a single inner pixel, to rows long enough for code that handles many
    // pixels at once and then a remainder.
    for (Size size : {Size(3, 3), Size(4, 5), Size(20, 6), Size(35, 4), Size(70, 5)})
        for (int layout = 0; layout < 4; layout++)
            for (int dcn : {3, 4}) {
                SCOPED_TRACE(testing::Message() << "layout " << layout << ", " << size.width << " x " << size.height);
                // A view into a larger image, so reading past its edge would find noise and not a
                // repeated pixel, and show up as a difference.
                const Mat m = inner(noise({size.height + 2, size.width + 2}, depth));
                Mat dst;
                demosaicing(m, dst, COLOR_RGGB_TO_BGR + layout, dcn);
                for (int y = 0; y < size.height; y++)
                    for (int x = 0; x < size.width; x++) {
                        // The outer rows and columns repeat the nearest inner pixel, so (0, 0) has
                        // the color of (1, 1). The mosaic is read at the clamped place too, since
                        // the layout there decides which channel is known.
                        const int cy = std::clamp(y, 1, size.height - 2), cx = std::clamp(x, 1, size.width - 2);
                        const T* const d = dst.ptr<T>(y) + x * dcn;
                        for (int c = 0; c < 3; c++) {
                            const int expected =
                                channelAt(layout, cy, cx) == c ? m.at<T>(cy, cx) : meanOf<T>(m, layout, cy, cx, c);
                            ASSERT_EQ(d[c], expected) << x << ", " << y << ", channel " << c;
                        }
                        // The fourth channel is opaque: -1 converted to an unsigned type is its
                        // largest value, 255 or 65535.
                        ASSERT_TRUE(dcn == 3 || d[3] == T(-1));
                    }
            }
}

}  // namespace

TEST(Demosaicing, MeansOfNeighbours) {
    checkMeans<uchar>(KX_8U);
    checkMeans<ushort>(KX_16U);
}

// A gray image with an edge in it: every method gives gray back where the image is flat, and the careful ones keep
// green beside the edge.
TEST(Demosaicing, KeepsGrayBesideEdges) {
    Mat image(24, 40, KX_8UC3, Scalar::all(40));
    // The edge lies between columns 19 and 20, with 40 on the left and 200 on the right.
    image.colRange(20, 40).setTo(200);
    for (int layout = 0; layout < 4; layout++) {
        const Mat m = mosaicOf<uchar>(image, layout);
        // These are the first codes of four methods. The layouts of each follow one another, so
        // adding the layout gives the code.
        for (int first : {COLOR_RGGB_TO_BGR, COLOR_RGGB_TO_BGR_VNG, COLOR_RGGB_TO_BGR_EDGE_AWARE, COLOR_RGGB_TO_GRAY}) {
            SCOPED_TRACE(testing::Message() << "code " << first + layout);
            Mat dst;
            cvtColor(m, dst, first + layout);
            ASSERT_EQ(dst.size(), m.size());
            for (int y = 0; y < 24; y++)
                for (int x = 0; x < 40; x++)
                    for (int c = 0; c < dst.channels(); c++) {
                        const int v = dst.ptr(y, x)[c];
                        // Columns 18 to 21 are near enough to the edge to mix both sides. There
                        // only green is checked, and only for the two methods that choose their
                        // direction; the plain one and gray may blend.
                        const bool flat = x < 18 || x > 21,
                                   careful = first == COLOR_RGGB_TO_BGR_EDGE_AWARE || first == COLOR_RGGB_TO_BGR_VNG;
                        const bool exact = flat || (careful && c == 1);
                        ASSERT_TRUE(!exact || v == (x < 20 ? 40 : 200)) << x << ", " << y << ", " << c;
                    }
        }
    }
}

namespace {

// One pixel by gradients, direction by direction: north, south, west, east, north-east, south-west, north-west,
// south-east.
std::array<int, 3> byGradients(const Mat& m, int layout, int y, int x) {
    // Reads relative to the pixel. Offsets reach two pixels each way, so the caller must keep that
    // distance from the edges.
    const auto S = [&](int dy, int dx) -> int { return m.at<uchar>(y + dy, x + dx); };
    const auto d = [&](int y1, int x1, int y2, int x2) { return std::abs(S(y1, x1) - S(y2, x2)); };
    // Change from top to bottom over a 3x3 window, with the middle column counted twice. The next
    // one does the same from left to right.
    const auto P0 = [&](int r, int c) {
        return d(r - 1, c - 1, r + 1, c - 1) + 2 * d(r - 1, c, r + 1, c) + d(r - 1, c + 1, r + 1, c + 1);
    };
    const auto P1 = [&](int r, int c) {
        return d(r - 1, c - 1, r - 1, c + 1) + 2 * d(r, c - 1, r, c + 1) + d(r + 1, c - 1, r + 1, c + 1);
    };
    const auto P2 = [&](int r, int c) { return 2 * d(r - 1, c + 1, r + 1, c - 1); };
    const auto P3 = [&](int r, int c) { return 2 * d(r - 1, c - 1, r + 1, c + 1); };
    // Adds two shorter diagonal differences to the long one. That makes four differences by
    // weight, as in the upright windows.
    const auto P4 = [&](int r, int c) { return P2(r, c) + d(r - 1, c, r, c - 1) + d(r + 1, c, r, c + 1); };
    const auto P5 = [&](int r, int c) { return P3(r, c) + d(r - 1, c, r, c + 1) + d(r + 1, c, r, c - 1); };
    // Twice the mean of the four direct neighbours, rounded down. It is doubled because the other
    // entries in the tables below are sums of two samples.
    const auto P6 = [&](int r, int c) { return (S(r, c - 1) + S(r - 1, c) + S(r, c + 1) + S(r + 1, c)) >> 1; };

    const int own = channelAt(layout, y, x), c0 = S(0, 0);
    const bool green = own == 1;
    // Each direction adds up differences with a total weight of 8, whether it is upright or
    // diagonal and whatever the color of the pixel, so the eight sums can be compared directly.
    const int g[8] = {P0(-1, 0) + P0(0, 0),
                      P0(0, 0) + P0(1, 0),
                      P1(0, -1) + P1(0, 0),
                      P1(0, 0) + P1(0, 1),
                      green ? P2(-1, 0) + P2(-1, 1) + P2(0, 0) + P2(0, 1) : P4(-1, 1) + P4(0, 0),
                      green ? P2(0, -1) + P2(0, 0) + P2(1, 0) + P2(1, -1) : P4(0, 0) + P4(1, -1),
                      green ? P3(-1, -1) + P3(-1, 0) + P3(0, -1) + P3(0, 0) : P5(-1, -1) + P5(0, 0),
                      green ? P3(0, 0) + P3(0, 1) + P3(1, 0) + P3(1, 1) : P5(0, 0) + P5(1, 1)};
    // The smallest gradient plus half the largest, or plus 1 if that half is 0. With 10 and 60 the
    // limit is 40. It always exceeds the smallest one, so at least one direction passes and the
    // division by n below is defined; in a flat area all eight pass.
    const int T = *std::min_element(g, g + 8) + std::max(*std::max_element(g, g + 8) >> 1, 1);

    // What each direction adds: to the pixel's own color, to green (or what lies beside green), to the third.
    const int ofOthers[8][3] = {{S(-2, 0) + c0, 2 * S(-1, 0), S(-1, -1) + S(-1, 1)},
                                {S(2, 0) + c0, 2 * S(1, 0), S(1, -1) + S(1, 1)},
                                {S(0, -2) + c0, 2 * S(0, -1), S(-1, -1) + S(1, -1)},
                                {S(0, 2) + c0, 2 * S(0, 1), S(-1, 1) + S(1, 1)},
                                {S(-2, 2) + c0, P6(-1, 1), 2 * S(-1, 1)},
                                {S(2, -2) + c0, P6(1, -1), 2 * S(1, -1)},
                                {S(-2, -2) + c0, P6(-1, -1), 2 * S(-1, -1)},
                                {S(2, 2) + c0, P6(1, 1), 2 * S(1, 1)}};
    // At a green pixel the neighbours left and right have one color and those above and below the
    // other. The second column collects the former, the third the latter.
    const int ofGreen[8][3] = {{S(-2, 0) + c0, S(-2, -1) + S(-2, 1), 2 * S(-1, 0)},
                               {S(2, 0) + c0, S(2, -1) + S(2, 1), 2 * S(1, 0)},
                               {S(0, -2) + c0, 2 * S(0, -1), S(-1, -2) + S(1, -2)},
                               {S(0, 2) + c0, 2 * S(0, 1), S(-1, 2) + S(1, 2)},
                               {2 * S(-1, 1), S(-2, 1) + S(0, 1), S(-1, 0) + S(-1, 2)},
                               {2 * S(1, -1), S(2, -1) + S(0, -1), S(1, 0) + S(1, -2)},
                               {2 * S(-1, -1), S(-2, -1) + S(0, -1), S(-1, -2) + S(-1, 0)},
                               {2 * S(1, 1), S(2, 1) + S(0, 1), S(1, 2) + S(1, 0)}};
    int n = 0, sum[3] = {};
    for (int i = 0; i < 8; i++)
        if (g[i] < T) {
            n++;
            for (int k = 0; k < 3; k++) sum[k] += (green ? ofGreen : ofOthers)[i][k];
        }
    // Each sum holds two samples per direction, hence half of 1 / n. For seven directions the
    // written constant differs from 0.5f / 7 in its last bits, which can decide a rounding.
    const float scale = n == 7 ? 0.0714286f : 0.5f / n;
    // Adds the mean difference between the wanted color and the pixel's own to the known value.
    // With n = 2, sums of 440 and 400 and an own value of 100 this gives 100 + 40 * 0.25 = 110.
    // Results outside 0..255 are clamped.
    const auto shifted = [&](int s) { return std::clamp(c0 + int(std::nearbyint(float(s - sum[0]) * scale)), 0, 255); };
    const int beside = green ? channelAt(layout, y, x + 1) : 1;
    std::array<int, 3> color;
    color[own] = c0;
    color[beside] = shifted(sum[1]);
    // The channel numbers 0, 1 and 2 add up to 3, so this is the one left over: own red 2 and
    // green 1 leave blue 0.
    color[3 - own - beside] = shifted(sum[2]);
    return color;
}

}  // namespace

TEST(Demosaicing, AlongSmallGradients) {
    Mat m = noise({11, 19}, KX_8U);
    // Squeezes bytes into about 100 to 125 in place, so that the two halves have small and large
    // gradients and the border between them has both.
    m.colRange(0, 9).convertTo(m.colRange(0, 9), KX_8U, 0.1, 100);  // smooth on one side
    for (int layout = 0; layout < 4; layout++)
        for (int dcn : {3, 4}) {
            Mat dst;
            cvtColor(m, dst, COLOR_RGGB_TO_BGR_VNG + layout, dcn);
            for (int y = 0; y < m.rows; y++)
                for (int x = 0; x < m.cols; x++) {
                    const auto color =
                        byGradients(m, layout, std::clamp(y, 2, m.rows - 3), std::clamp(x, 2, m.cols - 3));
                    for (int c = 0; c < 3; c++)
                        ASSERT_EQ(dst.ptr(y, x)[c], color[c]) << x << ", " << y << ", layout " << layout;
                }
        }
}

// Weights and roundings that depend on the place in a row.
TEST(Demosaicing, GrayInGroupsAndAlone) {
    // With 41 columns each row has a grouped part and a remainder. Only inner pixels are compared.
    const Mat m = noise({5, 41}, KX_8U);
    for (int layout = 0; layout < 4; layout++) {
        Mat dst;
        cvtColor(m, dst, COLOR_RGGB_TO_GRAY + layout);
        for (int y = 1; y < 4; y++)
            for (int x = 1; x < 40; x++) {
                const auto at = [&](int dy, int dx) -> int { return m.at<uchar>(y + dy, x + dx); };
                // Weights of blue, green and red in units of 1 / 16384, to which they add up.
                constexpr int weights[] = {1868, 9617, 4899};
                const int own = weights[channelAt(layout, y, x)], beside = weights[channelAt(layout, y, x + 1)],
                          above = weights[channelAt(layout, y + 1, x)],
                          corner = weights[channelAt(layout, y + 1, x + 1)];
                const int sides = at(0, -1) + at(0, 1), ends = at(-1, 0) + at(1, 0);
                const int corners = at(-1, -1) + at(-1, 1) + at(1, -1) + at(1, 1);
                // The groups cover 28 columns and start on a pixel that isn't green: columns 1 to
                // 28, or 2 to 29 if column 1 is green. The others are computed alone.
                const bool green = own == 9617,
                           grouped = x - (channelAt(layout, y, 1) == 1) - 1 < 28 && x > (channelAt(layout, y, 1) == 1);
                // In a group each product is cut to a whole number before the sum is rounded,
                // while a pixel alone is rounded once at the end, so the two can differ by one. A
                // flat green pixel of 100 gives (234 + 45 + 119 + 2) >> 2 = 100 in a group.
                const int expected =
                    green ? grouped ? (at(0, 0) * 19234 / 8192 + ends * above / 8192 + sides * beside / 8192 + 2) >> 2
                                    : (ends * above + sides * beside + at(0, 0) * 19234 + 16384) >> 15
                    : grouped
                        ? (at(0, 0) * own / 4096 + (ends + sides) * 9617 / 16384 + corners * corner / 16384 + 2) >> 2
                        : (4 * at(0, 0) * own + (ends + sides) * 9617 + corners * corner + 32768) >> 16;
                ASSERT_EQ(dst.at<uchar>(y, x), expected) << x << ", " << y << ", layout " << layout;
            }
    }
}

TEST(Demosaicing, SmallImagesAndErrors) {
    Mat dst;
    demosaicing(Mat(2, 9, KX_8U, Scalar(5)), dst, COLOR_RGGB_TO_BGRA);
    // Without an inner row everything is zero, the fourth channel included. Without an inner
    // column, as below, the colors are zero but the fourth channel is still 255.
    EXPECT_TRUE(same(dst, Mat(2, 9, KX_8UC4, Scalar())));
    demosaicing(Mat(9, 2, KX_8U, Scalar(5)), dst, COLOR_RGGB_TO_BGRA);
    EXPECT_TRUE(same(dst, Mat(9, 2, KX_8UC4, Scalar(0, 0, 0, 255))));
    Mat m = noise({9, 9}, KX_8U), before = m.clone();  // onto itself
    // The expected result comes from the copy, because the next call overwrites its own source.
    cvtColor(before, dst, COLOR_RGGB_TO_GRAY);
    demosaicing(m, m, COLOR_RGGB_TO_GRAY);
    EXPECT_TRUE(same(m, dst));

    // Kept to show that each of the refused calls leaves the destination as it was.
    Mat kept = dst.clone();
    EXPECT_ERROR(-215, "depth == KX_8U || depth == KX_16U", demosaicing(Mat(9, 9, KX_32F), dst, COLOR_RGGB_TO_BGR));
    EXPECT_ERROR(-215, "scn == 1 && (dcn == 3 || dcn == 4)", demosaicing(Mat(9, 9, KX_8UC2), dst, COLOR_RGGB_TO_BGR));
    // Sixteen bits are accepted by the plain method but not by the one with gradients.
    EXPECT_ERROR(-215, "depth == KX_8U", demosaicing(Mat(9, 9, KX_16U), dst, COLOR_RGGB_TO_BGR_VNG));
    EXPECT_ERROR(-206, "Unknown / unsupported color conversion code", demosaicing(m, dst, 50));
    EXPECT_TRUE(same(dst, kept));
}
