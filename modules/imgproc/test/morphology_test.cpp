#include "kestrix2/imgproc/morphology.hpp"

#include <cfloat>

#include "kestrix2/imgproc/hal/filter.hpp"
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

const Mat_<uchar> scattered = {{0, 1, 1, 0, 1}, {0, 0, 0, 0, 0}, {1, 1, 1, 1, 1}, {1, 0, 0, 0, 0}};

}  // namespace

TEST(Morphology, ExtremaUnderKernels) {
    const struct {
        Mat kernel;
        Point anchor;
    } kernels[] = {
        {getStructuringElement(MORPH_RECT, {3, 3}), {1, 1}},    {getStructuringElement(MORPH_RECT, {4, 2}), {3, 0}},
        {getStructuringElement(MORPH_RECT, {1, 5}), {0, 2}},    {getStructuringElement(MORPH_RECT, {6, 1}), {0, 0}},
        {getStructuringElement(MORPH_RECT, {19, 23}), {9, 4}},  {getStructuringElement(MORPH_CROSS, {3, 3}), {1, 1}},
        {getStructuringElement(MORPH_ELLIPSE, {9, 9}), {4, 4}}, {scattered, {4, 3}},
    };
    const struct {
        int type;
        Scalar value;
    } borders[] = {
        {BORDER_CONSTANT, {100, 20, 200}}, {BORDER_REPLICATE, {}}, {BORDER_REFLECT, {}}, {BORDER_REFLECT_101, {}}};
    const Rect views[] = {{0, 0, 75, 21}, {0, 0, 1, 1}, {3, 2, 40, 17}, {70, 1, 5, 9}};
    for (int type : {KX_8UC1, KX_8UC3, KX_16UC1, KX_16SC2, KX_32FC1, KX_64FC3}) {
        const Mat image = values({75, 21}, type);
        for (const Rect& view : views)
            for (const auto& [kernel, anchor] : kernels)
                for (const auto& [border, value] : borders)
                    for (int op : {MORPH_ERODE, MORPH_DILATE}) {
                        const Mat src = image(view), alone = src.clone();
                        Mat dst;
                        morphologyEx(src, dst, op, kernel, anchor, 1, border, value);
                        ASSERT_TRUE(same(dst, extremum(op, image, kernel, anchor, border, value)(view)))
                            << "type " << type << ", op " << op << ", kernel " << kernel.size() << ", border " << border
                            << ", view " << view;
                        morphologyEx(src, dst, op, kernel, anchor, 1, border | BORDER_ISOLATED, value);
                        ASSERT_TRUE(same(dst, extremum(op, alone, kernel, anchor, border, value)));
                    }
    }
}

// The default border never wins, and a constant one is anything but exactly this.
TEST(Morphology, DefaultBorder) {
    for (int type : {KX_8U, KX_16U, KX_16S, KX_32F, KX_64F}) {
        Mat dst;
        erode(Mat(3, 4, type, Scalar(117)), dst);
        EXPECT_EQ(countNonZero(dst != 117), 0) << type;
        dilate(Mat(3, 4, type, Scalar(3)), dst);
        EXPECT_EQ(countNonZero(dst != 3), 0) << type;
    }
    Mat dst;
    erode(Mat(3, 3, KX_8U, Scalar(9)), dst, noArray(), Point(-1, -1), 1, BORDER_CONSTANT, Scalar(0, DBL_MAX, DBL_MAX));
    EXPECT_TRUE(same(dst, Mat_<uchar>{{0, 0, 0}, {0, 9, 0}, {0, 0, 0}}));
}

// The order in which the values are met decides which NaN and which zero remains.
TEST(Morphology, OrderOfFloats) {
    const float nan = NAN;
    const Mat kernel = Mat_<uchar>{{1, 0, 1}};
    Mat dst;
    erode(Mat_<float>{{nan, 1, 2, -0.f, 0, 0.f}}, dst, kernel);
    const Mat bits(1, 6, KX_32S, dst.data), expected = Mat_<float>{{1, nan, -0.f, 0, -0.f, 0}};
    EXPECT_TRUE(std::isnan(dst.at<float>(0, 1)));
    dst.at<float>(0, 1) = nan;
    EXPECT_TRUE(same(dst, expected)) << dst;
}

// A full rectangle grows with the iterations, other kernels pass over the result again.
TEST(Morphology, Iterations) {
    const Mat src = values({40, 30}, KX_8U);
    const auto square = [](int side) { return getStructuringElement(MORPH_RECT, {side, side}); };
    Mat dst, expected;
    erode(src, dst, noArray(), Point(0, 0), 3);  // without a kernel the anchor is the centre
    erode(src, expected, square(7));
    EXPECT_TRUE(same(dst, expected));
    morphologyEx(src, dst, MORPH_ERODE, noArray(), Point(0, 0), 2);
    erode(src, expected, square(5), Point(0, 0));
    EXPECT_TRUE(same(dst, expected));
    dilate(src, dst, scattered, Point(0, 1), 3, BORDER_REFLECT_101);
    expected = src;
    for (int i = 0; i < 3; i++) dilate(expected, expected, scattered, Point(0, 1), 1, BORDER_REFLECT_101);
    EXPECT_TRUE(same(dst, expected));
    erode(src, dst, square(4), Point(-1, -1), 2000000000, BORDER_REFLECT);
    double smallest;
    minMaxLoc(src, &smallest);
    EXPECT_EQ(countNonZero(dst != smallest), 0);

    const Mat integers(2, 2, KX_32S, Scalar(7));
    for (const Mat& kernel : {Mat(), Mat(Mat_<uchar>{{0}})}) {  // copies
        erode(integers, dst, kernel, Point(-1, -1), kernel.empty() ? 0 : 5, BORDER_WRAP);
        EXPECT_TRUE(same(dst, integers));
    }
}

TEST(Morphology, Compounds) {
    const Mat kernel = getStructuringElement(MORPH_ELLIPSE, {5, 5});
    const Mat image = values({50, 40}, KX_16SC3);
    for (const Rect& view : {Rect(0, 0, 50, 40), Rect(5, 6, 30, 20)}) {
        const Mat src = image(view);
        Mat eroded, dilated, opened, closed, dst;
        for (int iterations : {1, 2}) {
            const auto made = [&](int op) {
                morphologyEx(src, dst, op, kernel, Point(-1, -1), iterations);
                return dst;
            };
            erode(src, eroded, kernel, Point(-1, -1), iterations);
            dilate(src, dilated, kernel, Point(-1, -1), iterations);
            dilate(eroded, opened, kernel, Point(-1, -1), iterations);
            erode(dilated, closed, kernel, Point(-1, -1), iterations);
            EXPECT_TRUE(same(made(MORPH_OPEN), opened));
            EXPECT_TRUE(same(made(MORPH_CLOSE), closed));
            EXPECT_TRUE(same(made(MORPH_GRADIENT), dilated - eroded));
            EXPECT_TRUE(same(made(MORPH_TOP_HAT), src - opened));
            EXPECT_TRUE(same(made(MORPH_BLACK_HAT), closed - src));
        }
    }
}

TEST(Morphology, HitOrMiss) {
    const Mat src = Mat_<uchar>{{0, 0, 0, 0}, {0, 255, 255, 0}, {0, 0, 255, 0}};
    const Mat corner = Mat_<int>{{0, -1, 0}, {1, 1, -1}, {0, 1, 0}};  // upper right
    Mat dst;
    morphologyEx(src, dst, MORPH_HIT_OR_MISS, corner);
    EXPECT_TRUE(same(dst, Mat_<uchar>{{0, 0, 0, 0}, {0, 0, 255, 0}, {0, 0, 0, 0}}));
    morphologyEx(src, dst, MORPH_HIT_OR_MISS, Mat_<int>{{0, -1}}, Point(0, 0));
    EXPECT_TRUE(same(dst, Mat_<uchar>{{255, 255, 255, 255}, {0, 0, 255, 255}, {255, 0, 255, 255}}));
    morphologyEx(src, dst, MORPH_HIT_OR_MISS, Mat_<int>::zeros(3, 3));
    EXPECT_TRUE(same(dst, src));
}

TEST(Morphology, StructuringElements) {
    const struct {
        int shape;
        Size size;
        Point anchor;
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
    Mat expected = src.clone(), dst = src.clone();
    erode(expected(place), expected(place), kernel, Point(-1, -1), 2, BORDER_REPLICATE);
    Mat in = src(place), out = dst(place);
    hal::morph(MORPH_ERODE, src.type(), src.type(), in.data, in.step, out.data, out.step, 9, 8, 20, 15, 4, 3, 20, 15, 4,
               3, KX_8U, kernel.data, kernel.step, 3, 3, 1, 1, BORDER_REPLICATE, border, 2, false);
    EXPECT_TRUE(same(dst, expected));
}

TEST(Morphology, Errors) {
    const Mat src(4, 4, KX_8U, Scalar(1)), integers(4, 4, KX_32SC3, Scalar(1));
    const Mat_<float> gap = {{1, 0, 1}};
    Mat dst;
    const char* const anchorText = "anchor.inside(Rect(0, 0, ksize.width, ksize.height))";
    EXPECT_ERROR(-215, anchorText, erode(src, dst, noArray(), Point(5, 5)));
    EXPECT_ERROR(-215, anchorText, erode(src, dst, noArray(), Point(-1, -1), -1));
    EXPECT_ERROR(-215, anchorText, getStructuringElement(MORPH_RECT, Size(0, 5)));
    EXPECT_ERROR(-215, "shape == MORPH_RECT || shape == MORPH_CROSS || shape == MORPH_ELLIPSE",
                 getStructuringElement(3, Size(1, 1)));
    EXPECT_ERROR(-213, "Unsupported data type (=20)", dilate(integers, dst));
    EXPECT_ERROR(-215, "_kernel.type() == KX_8U", dilate(src, dst, gap));
    EXPECT_ERROR(-215, "cn == 1", dilate(src, dst, Mat(3, 3, KX_8UC2, Scalar(1, 1))));
    EXPECT_ERROR(-215, "countNonZero(_kernel) > 0", dilate(src, dst, Mat_<uchar>::zeros(3, 3)));
    EXPECT_ERROR(-215, "columnBorderType != BORDER_WRAP", erode(src, dst, noArray(), Point(-1, -1), 1, BORDER_WRAP));
    EXPECT_ERROR(-5, "unknown morphological operation", morphologyEx(src, dst, 8));
    EXPECT_ERROR(-215, "src.type() == KX_8UC1", morphologyEx(integers, dst, MORPH_HIT_OR_MISS));
    EXPECT_TRUE(dst.empty());
}

namespace {

Mat drawKernel() {
    if (flag()) return Mat();
    return getStructuringElement(number(0, 2), Size(number(1, 6), number(1, 6)));
}

int drawBorder() { return number(0, 5) | BORDER_ISOLATED; }  // what lies around a view isn't drawn

const Operation operations[] = {
    CALL(erode(in(), out(), drawKernel(), Point(-1, -1), number(0, 3), drawBorder(), scalar())),
    CALL(dilate(in({KX_8U, KX_32F}), out(), drawKernel(), Point(number(-1, 1), number(-1, 1)), 1, drawBorder())),
    CALL(morphologyEx(in({KX_8U, KX_16S}), out(), number(2, 8), drawKernel(), Point(-1, -1), 1, drawBorder())),
};
TEST_OPERATIONS(Morphology, operations)

}  // namespace
