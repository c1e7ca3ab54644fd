/*
 * Checks erosion, dilation and what is built from them against simpler ways to the same pixels.
 * The reference extremum() pads the image and takes the minimum or maximum of shifted copies;
 * later tests take single calls of erode and dilate as given and compare iterations, compound
 * operations, filter objects, the raw form and the C functions with them. Small matrices written
 * out by hand fix the cases where the order of floats, the default border or a kernel's shape
 * decides. Refused arguments and a table of calls with drawn arguments come last.
 */
#include "kestrix2/imgproc/morphology.hpp"

#include <cfloat>

#include "kestrix2/core/legacy.hpp"
#include "kestrix2/imgproc/filter.hpp"
#include "kestrix2/imgproc/hal/filter.hpp"
#include "kestrix2/imgproc/imgproc_c.h"
#include "operations.hpp"

using namespace kx;
using namespace kx::test;

namespace {

// Random values that all depths can hold.
Mat values(Size size, int type) {
    Mat m;
    noise({size.height, size.width}, KX_8UC(KX_MAT_CN(type))).convertTo(m, type);
    return m;
}

// The image moved to every place under the kernel, all laid over each other.
Mat extremum(int op, const Mat& src, const Mat& kernel, Point anchor, int borderType, const Scalar& border) {
    // The margins are just what the kernel reaches: 4 x 2 with the anchor (3, 0) needs 3 columns
    // on the left and 1 row below. The part of the padded image that begins at (x, y) then holds,
    // for each pixel of src, the one that lies under element (x, y).
    Mat padded, result;
    copyMakeBorder(src, padded, anchor.y, kernel.rows - 1 - anchor.y, anchor.x, kernel.cols - 1 - anchor.x, borderType,
                   border);
    for (int y = 0; y < kernel.rows; y++)
        for (int x = 0; x < kernel.cols; x++)
            if (kernel.at<uchar>(y, x)) {
                const Mat moved = padded(Rect(Point(x, y), src.size()));
                if (result.empty())
                    result = moved.clone();
                else
                    op == MORPH_ERODE ? min(result, moved, result) : max(result, moved, result);
            }
    return result;
}

// Not symmetric, with an empty row and with zeros at some of the anchors used below, so a pixel
// need not count towards its own result.
const Mat_<uchar> scattered = {{0, 1, 1, 0, 1}, {0, 0, 0, 0, 0}, {1, 1, 1, 1, 1}, {1, 0, 0, 0, 0}};

}  // namespace

TEST(Morphology, ExtremaUnderKernels) {
    const struct {
        Mat kernel;
        Point anchor;
    } kernels[] = {
        {getStructuringElement(MORPH_RECT, {3, 3}), {1, 1}},    {getStructuringElement(MORPH_RECT, {4, 2}), {3, 0}},
        {getStructuringElement(MORPH_RECT, {1, 5}), {0, 2}},    {getStructuringElement(MORPH_RECT, {6, 1}), {0, 0}},
        {getStructuringElement(MORPH_RECT, {19, 23}), {9, 18}}, {getStructuringElement(MORPH_CROSS, {3, 3}), {1, 1}},
        {getStructuringElement(MORPH_ELLIPSE, {9, 9}), {4, 4}}, {scattered, {4, 3}},
        {getStructuringElement(MORPH_RECT, {2, 40}), {1, 20}},
    };
    const struct {
        int type;
        Scalar value;
    } borders[] = {
        {BORDER_CONSTANT, {100, 20, 200}}, {BORDER_REPLICATE, {}}, {BORDER_REFLECT, {}}, {BORDER_REFLECT_101, {}}};
    // The whole image, a single pixel in its corner, a part with pixels on all sides and one that
    // touches the right edge.
    const Rect views[] = {{0, 0, 75, 37}, {0, 0, 1, 1}, {3, 2, 40, 17}, {70, 1, 5, 9}};
    for (int type : {KX_8UC1, KX_8UC3, KX_16UC1, KX_16SC2, KX_32FC1, KX_64FC3}) {
        const Mat image = values({75, 37}, type);
        for (const Rect& view : views)
            for (const auto& [kernel, anchor] : kernels)
                for (const auto& [border, value] : borders)
                    for (int op : {MORPH_ERODE, MORPH_DILATE}) {
                        const Mat src = image(view), alone = src.clone();
                        Mat dst;
                        morphologyEx(src, dst, op, kernel, anchor, 1, border, value);
                        // Without BORDER_ISOLATED the pixels around a view count, so the result
                        // must be the same part of the filtered whole image.
                        ASSERT_TRUE(same(dst, extremum(op, image, kernel, anchor, border, value)(view)))
                            << "type " << type << ", op " << op << ", kernel " << kernel.size() << ", border " << border
                            << ", view " << view;
                        morphologyEx(src, dst, op, kernel, anchor, 1, border | BORDER_ISOLATED, value);
                        // Isolated, the view must give the same as a copy that has no
                        // surroundings. This has to be computed before the next call, which
                        // overwrites that copy in place.
                        const Mat expected = extremum(op, alone, kernel, anchor, border, value);
                        ASSERT_TRUE(same(dst, expected));
                        morphologyEx(alone, alone, op, kernel, anchor, 1, border | BORDER_ISOLATED, value);
                        ASSERT_TRUE(same(alone, expected));
                    }
    }
}

// The default border never wins, and a constant one is anything but exactly this.
TEST(Morphology, DefaultBorder) {
    Mat dst;
    for (int type : {KX_8U, KX_16U, KX_16S, KX_32F, KX_64F})
        for (const Mat& src : {Mat(3, 4, type, Scalar(117)), Mat(3, 4, type, Scalar(INFINITY))}) {
            const Mat lowest = Scalar(117) - src;
            erode(src, dst);
            EXPECT_TRUE(same(dst, src)) << type;
            dilate(lowest, dst);
            EXPECT_TRUE(same(dst, lowest)) << type;
        }
    // With this anchor each output takes the pixel to its left, so the second becomes 5 and the
    // first sees nothing but the border.
    erode(Mat_<float>{{5, 6}}, dst, Mat_<uchar>{{1, 0}}, Point(1, 0));  // the first pixel has no neighbour that counts
    EXPECT_TRUE(same(dst, Mat_<float>{{FLT_MAX, 5}}));
    // A border with DBL_MAX in some of its values is still a constant one. The single channel
    // takes the first value, 0, which reaches all pixels but the middle one.
    erode(Mat(3, 3, KX_8U, Scalar(9)), dst, noArray(), Point(-1, -1), 1, BORDER_CONSTANT, Scalar(0, DBL_MAX, DBL_MAX));
    EXPECT_TRUE(same(dst, Mat_<uchar>{{0, 0, 0}, {0, 9, 0}, {0, 0, 0}}));
}

// The order in which the values are met decides which NaN and which zero remains: without a full rectangle row by row,
// with one in pairs of results that begin with what they share.
TEST(Morphology, OrderOfFloats) {
    const float nan = NAN;
    const struct {
        Mat src, kernel, expected;
    } cases[] = {
        {Mat_<float>{{nan, 1, 2, -0.f, 0, 0.f}}, Mat_<uchar>{{1, 0, 1}}, Mat_<float>{{1, nan, -0.f, 0, -0.f, 0}}},
        {Mat_<float>{{nan, 1, 2, 3}}, Mat_<uchar>{{1, 1, 1}}, Mat_<float>{{nan, nan, 1, 2}}},
        {Mat_<float>{{1, nan, 2, 3}}, Mat_<uchar>{{1, 1, 1}}, Mat_<float>{{1, 1, 2, 2}}},
        {Mat_<float>{{0, -0.f, 1}}, Mat_<uchar>{{1, 1, 1}}, Mat_<float>{{0, 0, -0.f}}},
    };
    for (const auto& c : cases) {
        Mat dst;
        erode(c.src, dst, c.kernel);
        // A NaN doesn't equal itself, so on both sides it becomes -7, a number that occurs in none
        // of the cases.
        patchNaNs(dst, -7);
        patchNaNs(c.expected, -7);
        EXPECT_TRUE(same(dst, c.expected)) << dst << " of " << c.src;
    }
}

// The engine's filters give the same as the functions.
TEST(Morphology, Filters) {
    for (int type : {KX_8UC3, KX_16SC1, KX_64FC2}) {
        const Mat src = values({31, 17}, type);
        for (const Mat& kernel : {getStructuringElement(MORPH_RECT, {4, 3}), Mat(scattered)})
            for (int op : {MORPH_ERODE, MORPH_DILATE}) {
                Mat dst(src.size(), type), expected;
                // The filter gets its output ready made, while morphologyEx is handed an empty
                // matrix.
                createMorphologyFilter(op, type, kernel)->apply(src, dst, src.size(), Point());
                morphologyEx(src, expected, op, kernel);
                EXPECT_TRUE(same(dst, expected)) << "type " << type << ", op " << op;
            }
    }
    // Any negative anchor stands for the middle, 5 / 2 = 2.
    EXPECT_EQ(getMorphologyRowFilter(MORPH_ERODE, KX_8U, 5, -3)->anchor, 2);
    EXPECT_ERROR(-215, "op == MORPH_ERODE || op == MORPH_DILATE", getMorphologyRowFilter(2, KX_8U, 3));
    // Type 17 is depth 1 with three channels: 1 + 8 * (3 - 1).
    EXPECT_ERROR(-213, "Unsupported data type (=17)", getMorphologyColumnFilter(MORPH_ERODE, KX_8SC3, 3));
    EXPECT_ERROR(-215, "countNonZero(_kernel) > 0", getMorphologyFilter(MORPH_ERODE, KX_8U, Mat_<uchar>::zeros(3, 3)));
}

// A full rectangle grows with the iterations, other kernels pass over the result again.
TEST(Morphology, Iterations) {
    const Mat src = values({40, 30}, KX_8U);
    const auto square = [](int side) { return getStructuringElement(MORPH_RECT, {side, side}); };
    Mat dst, expected;
    // Each pass with the default 3 x 3 square reaches one pixel further, so three of them equal
    // one square of side 1 + 3 * 2 = 7.
    erode(src, dst, noArray(), Point(0, 0), 3);  // without a kernel the anchor is the centre
    erode(src, expected, square(7));
    EXPECT_TRUE(same(dst, expected));
    // Unlike erode, morphologyEx keeps a given anchor without a kernel too, here the corner of the
    // 5 x 5 square that two passes amount to.
    morphologyEx(src, dst, MORPH_ERODE, noArray(), Point(0, 0), 2);
    erode(src, expected, square(5), Point(0, 0));
    EXPECT_TRUE(same(dst, expected));
    dilate(src, dst, scattered, Point(0, 1), 3, BORDER_REFLECT_101);
    expected = src;
    for (int i = 0; i < 3; i++) dilate(expected, expected, scattered, Point(0, 1), 1, BORDER_REFLECT_101);
    EXPECT_TRUE(same(dst, expected));
    // The side would be 1 + 3 * 2000000000, far more than an int holds, so the growth has to be
    // limited. Under so large a square each pixel becomes the minimum of the image.
    erode(src, dst, square(4), Point(-1, -1), 2000000000, BORDER_REFLECT);
    double smallest;
    minMaxLoc(src, &smallest);
    EXPECT_EQ(countNonZero(dst != smallest), 0);

    // Those that change nothing are left out.
    const Mat view = src(Rect(3, 2, 30, 20));
    for (const int border : {BORDER_CONSTANT, BORDER_REPLICATE, BORDER_REFLECT_101})
        for (const Point anchor : {Point(0, 1), Point(2, 2)}) {
            // So many passes can finish only if they stop once the result no longer changes, which
            // for this small view happens within the 101 passes made below.
            dilate(view, dst, scattered, anchor, 2000000000, border, Scalar(9));
            // The first pass sees the pixels around the view. The others work on a matrix of their
            // own, where only the border lies outside.
            dilate(view, expected, scattered, anchor, 1, border, Scalar(9));
            for (int i = 0; i < 100; i++) dilate(expected, expected, scattered, anchor, 1, border, Scalar(9));
            EXPECT_TRUE(same(dst, expected)) << border << anchor;
        }

    const Mat integers(2, 2, KX_32S, Scalar(7));
    for (const Mat& kernel : {Mat(), Mat(Mat_<uchar>{{0}})}) {  // copies
        // Neither this depth nor BORDER_WRAP is supported for filtering, but no iterations, or a
        // kernel of one element even if it is 0, leave nothing to filter and the input is copied.
        erode(integers, dst, kernel, Point(-1, -1), kernel.empty() ? 0 : 5, BORDER_WRAP);
        EXPECT_TRUE(same(dst, integers));
    }
}

// What lies around the output has no influence, though its pixels are filtered again.
TEST(Morphology, Compounds) {
    const Mat kernel = getStructuringElement(MORPH_ELLIPSE, {5, 5});
    const Mat image = values({50, 40}, KX_16SC3);
    for (const Rect& view : {Rect(0, 0, 50, 40), Rect(5, 6, 30, 20)}) {
        const Mat src = image(view);
        // The output is a view into noise. A second pass that read beyond its edges would take in
        // that noise and differ from the results below, whose matrices have nothing around them.
        Mat eroded, dilated, opened, closed, dst = noise({40, 50}, KX_16SC3)(view);
        for (int iterations : {1, 2}) {
            // The returned matrix shares the pixels of dst, so each result must be compared before
            // the next call.
            const auto made = [&](int op) {
                morphologyEx(src, dst, op, kernel, Point(-1, -1), iterations);
                return dst;
            };
            erode(src, eroded, kernel, Point(-1, -1), iterations);
            dilate(src, dilated, kernel, Point(-1, -1), iterations);
            // All erosions come before all dilations: two iterations of opening erode twice and
            // then dilate twice, they don't repeat the opening.
            dilate(eroded, opened, kernel, Point(-1, -1), iterations);
            erode(dilated, closed, kernel, Point(-1, -1), iterations);
            EXPECT_TRUE(same(made(MORPH_ERODE), eroded));
            EXPECT_TRUE(same(made(MORPH_DILATE), dilated));
            EXPECT_TRUE(same(made(MORPH_OPEN), opened));
            EXPECT_TRUE(same(made(MORPH_CLOSE), closed));
            EXPECT_TRUE(same(made(MORPH_GRADIENT), dilated - eroded));
            EXPECT_TRUE(same(made(MORPH_TOP_HAT), src - opened));
            EXPECT_TRUE(same(made(MORPH_BLACK_HAT), closed - src));
        }
    }
}

// Whatever the kernel's anchor, a rectangle in which it fits is neither a spot nor a hole.
TEST(Morphology, LargeRectanglesStay) {
    Mat bright(30, 30, KX_8U, Scalar(50)), dst;
    // Two iterations of a 4 x 2 kernel span 7 x 3 pixels, which still fits into the smaller
    // square. That square ends one pixel before the image does, so the border comes into play as
    // well.
    for (const Rect& r : {Rect(8, 7, 12, 13), Rect(21, 21, 8, 8)}) bright(r) = Scalar(200);
    const Mat dark = 255 - bright;
    for (const int border : {BORDER_CONSTANT, BORDER_REPLICATE, BORDER_REFLECT, BORDER_REFLECT_101})
        for (const Point anchor : {Point(-1, -1), Point(0, 0), Point(3, 1)})
            for (const Mat& kernel :
                 {getStructuringElement(MORPH_RECT, {4, 2}), Mat(Mat_<uchar>{{1, 1, 0, 1}, {1, 0, 1, 1}})})
                for (const int iterations : {1, 2}) {
                    SCOPED_TRACE(testing::Message() << border << anchor << kernel << iterations);
                    morphologyEx(bright, dst, MORPH_OPEN, kernel, anchor, iterations, border);
                    EXPECT_TRUE(same(dst, bright));
                    morphologyEx(dark, dst, MORPH_CLOSE, kernel, anchor, iterations, border);
                    EXPECT_TRUE(same(dst, dark));
                    // What the top hat takes from the image is its opening, so nothing remains of
                    // rectangles that stay.
                    morphologyEx(bright, dst, MORPH_TOP_HAT, kernel, anchor, iterations, border);
                    EXPECT_EQ(countNonZero(dst), 0);
                }
}

TEST(Morphology, HitOrMiss) {
    const Mat src = Mat_<uchar>{{0, 0, 0, 0}, {0, 255, 255, 0}, {0, 0, 255, 0}};
    // Pixels under 1 must be set, those under -1 must be 0, and those under 0 don't matter. Only
    // the pixel in row 1, column 2 is set with set ones to its left and below and with zeros above
    // and to its right.
    const Mat corner = Mat_<int>{{0, -1, 0}, {1, 1, -1}, {0, 1, 0}};  // upper right
    Mat dst;
    morphologyEx(src, dst, MORPH_HIT_OR_MISS, corner);
    EXPECT_TRUE(same(dst, Mat_<uchar>{{0, 0, 0, 0}, {0, 0, 255, 0}, {0, 0, 0, 0}}));
    // Marks the pixels whose right neighbour is 0. Beyond the edge nothing can contradict, so the
    // last column is marked throughout.
    morphologyEx(src, dst, MORPH_HIT_OR_MISS, Mat_<int>{{0, -1}}, Point(0, 0));
    EXPECT_TRUE(same(dst, Mat_<uchar>{{255, 255, 255, 255}, {0, 0, 255, 255}, {255, 0, 255, 255}}));
    // With nothing demanded of any pixel the image is copied.
    morphologyEx(src, dst, MORPH_HIT_OR_MISS, Mat_<int>::zeros(3, 3));
    EXPECT_TRUE(same(dst, src));
}

TEST(Morphology, StructuringElements) {
    const struct {
        int shape;
        Size size;
        Point anchor;
        // Rows from top to bottom with a space between them, '#' where the element is set.
        const char* rows;
    } cases[] = {
        {MORPH_ELLIPSE, {5, 5}, {-1, -1}, "..#.. ##### ##### ##### ..#.."},
        {MORPH_ELLIPSE, {4, 4}, {-1, -1}, "..#. #### #### ####"},
        {MORPH_ELLIPSE,
         {9, 9},
         {0, 0},
         "....#.... .#######. .#######. ######### ######### ######### .#######. .#######. ....#...."},
        {MORPH_ELLIPSE, {5, 1}, {-1, -1}, "..#.."},
        {MORPH_ELLIPSE, {1, 3}, {-1, -1}, "# # #"},
        {MORPH_CROSS, {5, 5}, {1, 3}, ".#... .#... .#... ##### .#..."},
        {MORPH_CROSS, {1, 1}, {-1, -1}, "#"},
        {MORPH_RECT, {3, 2}, {0, 1}, "### ###"},
    };
    for (const auto& c : cases) {
        const Mat element = getStructuringElement(c.shape, c.size, c.anchor);
        std::string rows;
        for (int y = 0; y < element.rows; y++) {
            if (y) rows += ' ';
            for (int x = 0; x < element.cols; x++) rows += element.at<uchar>(y, x) ? '#' : '.';
        }
        EXPECT_EQ(rows, c.rows);
    }
}

// The raw form sees the pixels around both of its views.
TEST(Morphology, RawViews) {
    const Mat src = values({20, 15}, KX_8UC3), kernel = getStructuringElement(MORPH_CROSS, {3, 3});
    const Rect place(4, 3, 9, 8);
    const double border[4] = {};
    // Both start as copies of src, so the second iteration, which reads around the output view,
    // finds the same surroundings there as the first one found around the input.
    Mat expected = src.clone(), dst = src.clone();
    for (int i = 0; i < 2; i++) erode(expected(place), expected(place), kernel, Point(-1, -1), 1, BORDER_REPLICATE);
    Mat in = src(place), out = dst(place);
    // After the views' own size come, for the input and then the output, the size of the whole
    // image and the view's place in it. Without these the function couldn't tell how far it may
    // read around the data pointers.
    hal::morph(MORPH_ERODE, src.type(), src.type(), in.data, in.step, out.data, out.step, 9, 8, 20, 15, 4, 3, 20, 15, 4,
               3, KX_8U, kernel.data, kernel.step, 3, 3, 1, 1, BORDER_REPLICATE, border, 2, false);
    EXPECT_TRUE(same(dst, expected));
}

TEST(Morphology, FromC) {
    const Mat src = values({20, 15}, KX_8UC3);
    Mat dst(src.size(), src.type()), expected;
    // These headers refer to the pixels of src and dst, so what the C functions write appears in
    // dst.
    KxMatND in = kxMatND(src), out = kxMatND(dst);
    // Values other than 0 all count as set, negative ones included, and the element keeps them as
    // given. In two rows of three they equal the kernel of ones and zeros used for comparison
    // below.
    const int custom[] = {5, 0, -1, 0, 7, 0};
    const Ptr<ZebConvKernel> element(kxCreateStructuringElementEx(3, 2, 2, 0, KX_SHAPE_CUSTOM, custom),
                                     DefaultDeleter<ZebConvKernel>());
    EXPECT_TRUE(std::equal(custom, custom + 6, element->values) && element->shape == KX_SHAPE_CUSTOM);
    kxErode(&in, &out, element.get(), 2);
    erode(src, expected, Mat_<uchar>{{1, 0, 1}, {0, 1, 0}}, Point(2, 0), 2, BORDER_REPLICATE);
    EXPECT_TRUE(same(dst, expected));
    // No element means the 3 x 3 square, and two iterations of it make 5 x 5. The C functions
    // replicate the border, so the comparisons ask for that explicitly.
    kxDilate(&in, &out, nullptr, 2);
    dilate(src, expected, getStructuringElement(MORPH_RECT, {5, 5}), Point(-1, -1), 1, BORDER_REPLICATE);
    EXPECT_TRUE(same(dst, expected));
    kxMorphologyEx(&in, &out, nullptr, nullptr, MORPH_TOP_HAT, 1);
    morphologyEx(src, expected, MORPH_TOP_HAT, noArray(), Point(-1, -1), 1, BORDER_REPLICATE);
    EXPECT_TRUE(same(dst, expected));

    // An ellipse is stored as a custom shape with its values filled in. Its first row is ..#..,
    // hence 0 at index 1 and 1 at index 2.
    ZebConvKernel* ellipse = kxCreateStructuringElementEx(5, 5, 0, 0, MORPH_ELLIPSE, nullptr);
    EXPECT_TRUE(ellipse->shape == KX_SHAPE_CUSTOM && ellipse->values[1] == 0 && ellipse->values[2] == 1);
    // Releasing sets the caller's pointer to null. Doing it again is then harmless, but the
    // address of the pointer itself must not be null.
    kxReleaseStructuringElement(&ellipse);
    EXPECT_EQ(ellipse, nullptr);
    kxReleaseStructuringElement(&ellipse);
    EXPECT_ERROR(-27, "", kxReleaseStructuringElement(nullptr));
    const char* const text =
        "cols > 0 && rows > 0 && anchor.inside(kx::Rect(0,0,cols,rows)) && (shape != KX_SHAPE_CUSTOM || values != 0)";
    EXPECT_ERROR(-215, text, kxCreateStructuringElementEx(3, 3, 3, 0, MORPH_RECT, nullptr));
    EXPECT_ERROR(-215, text, kxCreateStructuringElementEx(3, 3, 0, 0, KX_SHAPE_CUSTOM, nullptr));
    // The output belongs to the caller and can't be given another size, so three rows are refused.
    KxMatND other = kxMatND(expected.rowRange(0, 3));
    EXPECT_ERROR(-215, "src.size() == dst.size() && src.type() == dst.type()", kxErode(&in, &other, nullptr, 1));
}

TEST(Morphology, Errors) {
    const Mat src(4, 4, KX_8U, Scalar(1)), integers(4, 4, KX_32SC3, Scalar(1));
    const Mat_<float> gap = {{1, 0, 1}};
    Mat dst;
    const char* const anchorText = "anchor.inside(Rect(0, 0, ksize.width, ksize.height))";
    EXPECT_ERROR(-215, anchorText, erode(src, dst, noArray(), Point(5, 5)));
    // By the rule for iterations the square would have the side 1 + 2 * -1 = -1, in which no
    // anchor lies.
    EXPECT_ERROR(-215, anchorText, erode(src, dst, noArray(), Point(-1, -1), -1));
    EXPECT_ERROR(-215, anchorText, getStructuringElement(MORPH_RECT, Size(0, 5)));
    EXPECT_ERROR(-215, "shape == MORPH_RECT || shape == MORPH_CROSS || shape == MORPH_ELLIPSE",
                 getStructuringElement(3, Size(1, 1)));
    EXPECT_ERROR(-213, "Unsupported data type (=20)", dilate(integers, dst));
    EXPECT_ERROR(-215, "_kernel.type() == KX_8U", dilate(src, dst, gap));
    EXPECT_ERROR(-215, "cn == 1", dilate(src, dst, Mat(3, 3, KX_8UC2, Scalar(1, 1))));
    EXPECT_ERROR(-215, "countNonZero(_kernel) > 0", dilate(src, dst, Mat_<uchar>::zeros(3, 3)));
    EXPECT_ERROR(-215, "columnBorderType != BORDER_WRAP", erode(src, dst, noArray(), Point(-1, -1), 1, BORDER_WRAP));
    // The operations end with MORPH_HIT_OR_MISS, one below this number.
    EXPECT_ERROR(-5, "unknown morphological operation", morphologyEx(src, dst, 8));
    EXPECT_ERROR(-215, "src.type() == KX_8UC1", morphologyEx(integers, dst, MORPH_HIT_OR_MISS));
    // All refusals come before the output is allocated.
    EXPECT_TRUE(dst.empty());
}

namespace {

Mat drawKernel() {
    // An empty kernel stands for the default square.
    if (flag()) return Mat();
    return getStructuringElement(number(0, 2), Size(number(1, 6), number(1, 6)));
}

int drawBorder() { return number(0, 5) | BORDER_ISOLATED; }  // what lies around a view isn't drawn

// Some of the drawn arguments are meant to be refused: an anchor of 1 lies outside a kernel of
// side 1, and the range of operations extends to 8, which is unknown.
const Operation operations[] = {
    CALL(erode(in(), out(), drawKernel(), Point(-1, -1), number(0, 3), drawBorder(), scalar())),
    CALL(dilate(in({KX_8U, KX_32F}), out(), drawKernel(), Point(number(-1, 1), number(-1, 1)), 1, drawBorder())),
    CALL(morphologyEx(in({KX_8U, KX_16S}), out(), number(2, 8), drawKernel(), Point(-1, -1), 1, drawBorder())),
};
TEST_OPERATIONS(Morphology, operations)

}  // namespace
