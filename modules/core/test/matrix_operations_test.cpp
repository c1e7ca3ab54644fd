/*
 * Checks transposing, quarter turns, joining, diagonals, triangles and cross products of arrays.
 * The expected transposes come from a plain copy of one element after another, so the tested
 * routines meet a result they had no part in. Where a result goes into the inside of a larger
 * noise array, that array is compared as a whole, which also shows writes beside the result. The
 * tests share no state, so their order doesn't matter.
 */
#include "kestrix2/core/matrix_operations.hpp"

#include "kestrix2/core/copy.hpp"
#include "test.hpp"

using namespace kx;
using namespace kx::test;

namespace {

// Moves elements as elemSize() raw bytes, so one loop serves each depth and channel count. A 2 x 3
// source gives 3 x 2, with element (0, 2) going to (2, 0).
Mat transposed(const Mat& src) {
    Mat dst(src.cols, src.rows, src.type());
    for (int y = 0; y < src.rows; y++)
        for (int x = 0; x < src.cols; x++) std::memcpy(dst.ptr(x, y), src.ptr(y, x), src.elemSize());
    return dst;
}

}  // namespace

TEST(MatrixOperations, TransposesEverySizeOfElement) {
    // These elements take 1, 2, 3, 4, 6, 8, 12, 16, 24 and 32 bytes; 32 is the most that transpose
    // accepts.
    for (int type : {KX_8UC1, KX_16SC1, KX_8UC3, KX_32FC1, KX_16UC3, KX_64FC1, KX_32SC3, KX_32FC4, KX_64FC3, KX_64FC4})
        for (Size size :
             {Size(1, 1), Size(3, 2), Size(1, 70), Size(16, 32), Size(67, 35), Size(130, 77), Size(65, 65)}) {
            SCOPED_TRACE(testing::Message() << "type " << type << ", " << size.width << " x " << size.height);
            const Mat src = inner(noise({size.height + 2, size.width + 2}, type));
            Mat around = noise({size.width + 2, size.height + 2}, type, 2), expected = around.clone();
            transpose(src, inner(around));
            transposed(src).copyTo(inner(expected));
            EXPECT_TRUE(same(around, expected));

            const int n = std::min(size.width, size.height);
            Mat square = noise({n + 2, n + 2}, type, 3);
            expected = square.clone();
            // This must come before the call below, which overwrites its own source. Only a square
            // can be transposed within its own memory, hence the shorter side n.
            transposed(inner(square)).copyTo(inner(expected));
            transpose(inner(square), inner(square));
            EXPECT_TRUE(same(square, expected));
        }
}

// Tiles go through buffers where rows lie a power of two apart, and where the caches don't hold the result.
TEST(MatrixOperations, TransposesAndTurnsCrowdedAndLargeArrays) {
    const struct {
        int type, rows, cols;
    } cases[] = {{KX_8UC1, 1024, 70}, {KX_16UC1, 1024, 140},  {KX_8UC3, 1024, 70}, {KX_32FC1, 70, 1024},
                 {KX_8UC1, 300, 300}, {KX_64FC1, 1050, 1010}, {KX_32FC3, 860, 850}};
    for (const auto& c : cases) {
        SCOPED_TRACE(testing::Message() << "type " << c.type << ", " << c.cols << " x " << c.rows);
        Mat src = noise({c.rows, c.cols}, c.type), around = noise({c.cols + 2, c.rows + 2}, c.type, 2), mirrored;
        const Mat turned = transposed(src), expected = around.clone();
        turned.copyTo(inner(expected));
        transpose(src, inner(around));
        EXPECT_TRUE(same(around, expected));
        for (int code : {ROTATE_CLOCKWISE, ROTATE_COUNTERCLOCKWISE}) {
            // A clockwise turn is the transpose with its columns mirrored: {1, 2}, {3, 4} becomes
            // {1, 3}, {2, 4} and then {3, 1}, {4, 2}. Mirroring the rows instead gives the other
            // turn.
            flip(turned, mirrored, code == ROTATE_CLOCKWISE ? 1 : 0);
            mirrored.copyTo(inner(expected));
            rotate(src, inner(around), code);
            EXPECT_TRUE(same(around, expected));
        }
        // Comes last because it replaces src, which the turns still read. The 300 x 300 case keeps
        // its shape; the others change it.
        transpose(src, src);
        EXPECT_TRUE(same(src, turned));
    }
}

TEST(MatrixOperations, TransposesOntoItselfAndIntoVectors) {
    // `before` shares the buffer of m. A 2 x 3 array can't be transposed in place, so m has to
    // take other memory and `before` must keep the old values.
    Mat m = noise({2, 3}, KX_32F), before = m, expected = transposed(m), empty(0, 3, KX_8UC(5));
    transpose(m, m);
    EXPECT_TRUE(same(m, expected));
    EXPECT_TRUE(same(transposed(before), expected));

    const std::vector<int> numbers = {1, 2, 3, 4};
    std::vector<int> result;
    for (const Mat& src : {Mat(numbers), Mat(numbers).reshape(0, 1)}) {
        transpose(src, result);
        EXPECT_EQ(result, numbers);
    }
    transpose(result, result);
    EXPECT_EQ(result, numbers);
    // The vector acts as a row here: turned clockwise, its left end comes to the top, which keeps
    // 1, 2, 3, 4, while the other turn starts with the right end.
    rotate(numbers, result, ROTATE_CLOCKWISE);
    EXPECT_EQ(result, numbers);
    rotate(numbers, result, ROTATE_COUNTERCLOCKWISE);
    EXPECT_EQ(result, std::vector<int>({4, 3, 2, 1}));
    transpose(empty, m);
    EXPECT_TRUE(m.empty());

    EXPECT_ERROR(-215, "_src.dims() <= 2 && esz <= 32", transpose(Mat({2, 2, 2}, KX_8U), m));
    // Five doubles take 40 bytes, over the limit of 32. The five bytes of the next check are
    // within it, but no routine handles that size, though the empty array of that type passed
    // above.
    EXPECT_ERROR(-215, "_src.dims() <= 2 && esz <= 32", transpose(Mat(2, 2, KX_64FC(5)), m));
    EXPECT_ERROR(-215, "func != 0", transpose(Mat(2, 2, KX_8UC(5)), m));
    EXPECT_ERROR(-215, "src.size() == dst.size() && (src.cols == 1 || src.rows == 1)", std::array<int, 6> block;
                 transpose(Mat(2, 3, KX_32S), block));
    // `tall` is a header over the memory of `wide`. Source and result start at the same address,
    // which works just for squares.
    Mat wide(2, 3, KX_8U), tall(3, 2, KX_8U, wide.data);
    EXPECT_ERROR(-215, "dst.cols == dst.rows", transpose(wide, tall));
}

TEST(MatrixOperations, JoinsArrays) {
    const Mat a = noise({2, 3}, KX_8UC3), b = noise({2, 1}, KX_8UC3, 2), none(2, 0, KX_8UC3);
    Mat row, column, at, bt;
    const Mat list[] = {a, none, b};
    hconcat(list, 3, row);
    ASSERT_EQ(row.size(), Size(4, 2));
    EXPECT_TRUE(same(row.colRange(0, 3), a));
    EXPECT_TRUE(same(row.col(3), b));
    transpose(a, at);
    transpose(b, bt);
    vconcat(at, bt, column);
    EXPECT_TRUE(same(column, transposed(row)));
    // An array given alone counts as a list of its rows: set side by side, those of the 3 x 2
    // array become one row of six, while stacked they give the array again.
    hconcat(at, column);
    EXPECT_TRUE(same(column, at.reshape(0, 1)));
    vconcat(at, column);
    EXPECT_TRUE(same(column, at));

    const Mat kept = row.clone();
    EXPECT_ERROR(-215, "src[i].dims <= 2 && src[i].rows == src[0].rows && src[i].type() == src[0].type()",
                 hconcat(a, at, row));
    EXPECT_ERROR(-215, "src[i].dims <= 2 && src[i].cols == src[0].cols && src[i].type() == src[0].type()",
                 vconcat(a, at, row));
    EXPECT_TRUE(same(row, kept));
    vconcat(std::vector<Mat>(), row);
    EXPECT_TRUE(row.empty());
}

// A view of no rows has no columns either.
TEST(MatrixOperations, ViewsOfNothingTakeNoPlace) {
    const Mat a = noise({2, 3}, KX_32F);
    for (const auto join : {static_cast<void (*)(InputArray, InputArray, OutputArray)>(hconcat), vconcat})
        for (const Mat& none : {a.rowRange(1, 1), Mat()}) {
            Mat joined = none;
            join(joined, a, joined);
            EXPECT_TRUE(same(joined, a));
            join(a, none, joined);
            EXPECT_TRUE(same(joined, a));
            Mat_<float> typed = a;
            join(none, Mat(), typed);
            EXPECT_TRUE(typed.empty());
            EXPECT_THROW(join(none, Mat({2, 2, 2}, KX_32F), joined), Exception);
        }
    Mat joined;
    // Unlike the views above, this array keeps its two columns although it has no rows, and they
    // don't match the three of a.
    EXPECT_THROW(vconcat(Mat(0, 2, KX_32F), a, joined), Exception) << "of other columns";
    std::vector<float> all, some = {1, 2};
    hconcat(all, some, all);
    EXPECT_EQ(all, some);
}

// Every source is read before the result takes its memory.
TEST(MatrixOperations, JoinsOntoASource) {
    const Mat first = noise({2, 3}, KX_16S), second = noise({2, 3}, KX_16S, 2);
    Mat expected, m = first.clone();
    hconcat(first, second, expected);
    hconcat(m, second, m);
    EXPECT_TRUE(same(m, expected));

    m = first.clone();
    // The result has the size and type that m already has. Copying row 1 straight over row 0 would
    // leave row 1 in both places.
    vconcat(m.row(1), m.row(0), m);
    EXPECT_TRUE(same(m.row(0), first.row(1)));
    EXPECT_TRUE(same(m.row(1), first.row(0)));

    m = first.clone();
    hconcat(m, m);
    EXPECT_TRUE(same(m, first.reshape(0, 1)));

    std::vector<int> v = {1, 2, 3}, w = {4, 5};
    hconcat(v, w, v);
    EXPECT_EQ(v, (std::vector<int>{1, 2, 3, 4, 5}));
}

TEST(MatrixOperations, DiagonalsAndTriangles) {
    Mat m(2, 3, KX_32F, Scalar(9)), color(3, 3, KX_8UC3, Scalar::all(9));
    setIdentity(m, Scalar(5));
    EXPECT_TRUE(same(m, Mat_<float>({{5, 0, 0}, {0, 5, 0}})));
    EXPECT_EQ(trace(m), Scalar(10));
    // 300 is cut to 255, the top of a byte, so three diagonal elements add up to 3, 6 and 765. An
    // equal sum over the whole array shows that the old nines are gone.
    setIdentity(color, Scalar(1, 2, 300));
    EXPECT_EQ(trace(color), Scalar(3, 6, 765));
    EXPECT_EQ(sum(color), Scalar(3, 6, 765));
    EXPECT_EQ(trace(Mat()), Scalar());

    Mat_<double> upper({{1, 2}, {3, 4}}), lower = upper.clone();
    completeSymm(upper);
    completeSymm(lower, true);
    EXPECT_TRUE(same(upper, Mat_<double>({{1, 2}, {2, 4}})));
    EXPECT_TRUE(same(lower, Mat_<double>({{1, 3}, {3, 4}})));

    for (int type : {KX_16UC3, KX_8UC(5)}) {
        const Mat some = noise({150, 150}, type);
        // The lower triangle of b is the upper one of a, so completing from opposite sides must
        // give one and the same symmetric array.
        Mat a = some.clone(), b = transposed(some);
        completeSymm(a);
        completeSymm(b, true);
        EXPECT_TRUE(same(a, b) && same(a, transposed(a)) && same(a.row(0), some.row(0)));
    }

    const Mat cube({2, 2, 2}, KX_8U, Scalar(0));
    EXPECT_ERROR(-215, "_m.dims() <= 2", setIdentity(cube));
    EXPECT_ERROR(-215, "m.dims <= 2", trace(cube));
    EXPECT_ERROR(-215, "m.dims <= 2 && m.rows == m.cols", completeSymm(m));
}

TEST(MatrixOperations, CrossProduct) {
    // 2*7 - 3*5 = -1, 3*(-4) - 1*7 = -19 and 1*5 - 2*(-4) = 13.
    const Mat_<float> a({{1, 2, 3}}), b({{-4, 5, 7}}), expected({{-1, -19, 13}});
    EXPECT_TRUE(same(a.cross(b), expected));
    EXPECT_TRUE(same(a.reshape(3).cross(b.reshape(3)), expected.reshape(3)));
    const Mat column = Mat(3, 2, KX_64F, Scalar(1)).col(0);  // with a gap between its rows
    EXPECT_TRUE(same(column.cross(column), Mat(3, 1, KX_64F, Scalar(0))));

    EXPECT_ERROR(-215,
                 "dims <= 2 && m.dims <= 2 && size() == m.size() && tp == m.type() && "
                 "((rows == 3 && cols == 1) || (cols*channels() == 3 && rows == 1))",
                 a.cross(transposed(b)));
    const char* const rule = "(depth() == KX_32F || depth() == KX_64F) && (rows == 1 || channels() == 1)";
    EXPECT_ERROR(-215, rule, Mat(1, 3, KX_32S).cross(Mat(1, 3, KX_32S)));
    EXPECT_ERROR(-215, rule, Mat(3, 1, KX_32FC2).cross(Mat(3, 1, KX_32FC2)));
}
