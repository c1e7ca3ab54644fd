// What the argument proxies make of the objects that callers pass.
#include "test.hpp"

namespace kx {
namespace {

// The answers of a proxy, gathered so that one table can hold the expected ones beside them.
struct Facts {
    int kind, type, dims;
    Size size;
    bool empty;
};

Facts facts(InputArray a) { return {a.kind(), a.type(), a.dims(), a.size(), a.empty()}; }

TEST(InputArray, DescribesWhatItWraps) {
    const Mat m(3, 4, KX_8UC3);
    const std::vector<Point2f> points(5);
    const std::vector<Mat> list{m, m};
    const std::array<Mat, 3> array{m, m, m};
    // Sizes are width first, so a 3 x 4 matrix reads {4, 3}. A Scalar is a column of four, a
    // vector one row of its length. Lists of arrays or of vectors have one dimension and report
    // the type of their elements.
    const struct {
        Facts got, expected;
    } cases[] = {
        {facts(noArray()), {_InputArray::NO_ARRAY, -1, 0, {0, 0}, true}},
        {facts(m), {_InputArray::MAT, KX_8UC3, 2, {4, 3}, false}},
        {facts(UMat(3, 4, KX_8UC3)), {_InputArray::UMAT, KX_8UC3, 2, {4, 3}, false}},
        {facts(Scalar(1)), {_InputArray::MATX_VALUE, KX_64F, 2, {1, 4}, false}},
        {facts(Matx23f()), {_InputArray::MATX_VALUE, KX_32F, 2, {3, 2}, false}},
        {facts(5), {_InputArray::MATX_VALUE, KX_64F, 2, {1, 1}, false}},
        {facts(points), {_InputArray::STD_VECTOR_VALUES, KX_32FC2, 2, {5, 1}, false}},
        {facts(std::vector<int>()), {_InputArray::STD_VECTOR_VALUES, KX_32S, 2, {0, 1}, true}},
        {facts(std::vector<std::vector<Point>>(2)), {_InputArray::STD_VECTOR_VECTOR, KX_32SC2, 1, {2, 1}, false}},
        {facts(std::vector<bool>(70)), {_InputArray::STD_VECTOR_BOOL, KX_8U, 2, {70, 1}, false}},
        {facts(list), {_InputArray::STD_VECTOR_MAT, KX_8UC3, 1, {2, 1}, false}},
        {facts(array), {_InputArray::STD_ARRAY_MAT, KX_8UC3, 1, {3, 1}, false}},
        {facts(std::array<float, 6>()), {_InputArray::STD_ARRAY_VALUES, KX_32F, 2, {6, 1}, false}},
    };
    for (const auto& [got, expected] : cases) {
        EXPECT_EQ(got.kind, expected.kind);
        // The shift drops the bits below the kind, which leaves a small number to read in a
        // failure message.
        SCOPED_TRACE(expected.kind >> _InputArray::KIND_SHIFT);
        EXPECT_EQ(got.type, expected.type);
        EXPECT_EQ(got.dims, expected.dims);
        EXPECT_EQ(got.size, expected.size);
        EXPECT_EQ(got.empty, expected.empty);
    }
    // A default expression has no operation to evaluate, a single matrix takes no index for its
    // size, a list of two ends at index 1, and an empty list of matrices has no element to take a
    // type from.
    EXPECT_ERROR(-215, "e.op != nullptr", _InputArray(MatExpr()).getMat());
    EXPECT_ERROR(-215, "i < 0", _InputArray(m).size(0));
    EXPECT_ERROR(-215, "i < (int)vv.size()", _InputArray(list).size(2));
    EXPECT_ERROR(-215, "(flags & FIXED_TYPE) != 0", _InputArray(std::vector<Mat>()).type());
    EXPECT_FALSE(_InputArray(m).sameSize(points));
    // Sizes alone are compared: the types differ here, and so do the kinds of array.
    EXPECT_TRUE(_InputArray(m).sameSize(UMat(3, 4, KX_8U)));
}

TEST(InputArray, BorrowsOrSharesTheElements) {
    std::vector<Point2f> points{{1, 2}, {3, 4}, {5, 6}};
    Mat m = _InputArray(points).getMat();
    EXPECT_EQ(m.size(), Size(3, 1));
    // The matrix lies over the memory of the vector, so this write reaches points[1]. Resizing the
    // vector would leave the matrix dangling.
    m.at<Point2f>(1).y = 9;
    EXPECT_EQ(points[1].y, 9);

    std::vector<Mat> rows;
    // One matrix per point, with the channels as its elements: rows[2] holds 5 and 6.
    _InputArray(points).getMatVector(rows);
    EXPECT_EQ(rows.size(), 3u);
    EXPECT_EQ(rows[2].at<float>(1), 6);

    const std::vector<bool> flags{true, false, true};
    // A vector<bool> has no bytes to borrow, so its flags are converted to them.
    EXPECT_EQ(_InputArray(flags).getMat().at<uchar>(2), 1);

    Mat_<int> array{{1, 2}, {3, 4}};
    _InputArray(array).getMatVector(rows);
    EXPECT_EQ(rows[1].at<int>(0), 3);
    // The count stays at 1 while the rows are still held, so they don't keep the elements alive:
    // the array has to outlive them.
    EXPECT_EQ(array.u->refcount, 1) << "rows of an array are borrowed";
    EXPECT_EQ(_InputArray(array).getMat(1).at<int>(1), 4);
    EXPECT_EQ(array.u->refcount, 1);
}

TEST(InputArray, RefusesVectorsLongerThanAnInt) {
    struct Long : _InputArray {
        Long() : _InputArray(STD_VECTOR_VALUES | KX_32F, pointers) {}
        // Laid out like a vector made of three pointers. The distance is 4 * 2^31 bytes, or
        // 2147483648 floats, one more than an int can hold.
        uintptr_t pointers[3] = {64, 64 + (uintptr_t(4) << 31), 0};  // begin and end: nobody reads the elements
    };
    EXPECT_ERROR(-211, "The vector is too long: 2147483648 elements", Long().size());
    EXPECT_ERROR(-211, "The vector is too long: 2147483648 elements", Long().getMat());
}

TEST(OutputArray, CreatesWhatTheCallerWraps) {
    Mat m;
    _OutputArray(m).create(Size(4, 3), KX_8UC3);
    const uchar* data = m.data;
    // The same shape and type again must keep the memory, or pointers and views held by the caller
    // would lose touch with the result.
    _OutputArray(m).create(3, 4, KX_8UC3);
    EXPECT_EQ(m.data, data);
    _OutputArray(m).create(4, 3, KX_8UC3, -1, true);
    EXPECT_EQ(m.size(), Size(4, 3)) << "the transposed shape may stay";

    std::vector<Point2f> v;
    const int n = 7;
    // A column, a row and a one-dimensional shape all ask for seven elements.
    for (int form = 0; form < 3; form++) {
        v.assign(2, Point2f(1, 1));
        const _OutputArray out(v);
        if (form == 0) out.create(Size(1, n), KX_32FC2);
        if (form == 1) out.create(1, n, KX_32FC2);
        if (form == 2) out.create(1, &n, KX_32FC2);
        ASSERT_EQ(v.size(), 7u);
        // The vector grows in place: the two old points stay, and the new ones are zero.
        EXPECT_EQ(v[1], Point2f(1, 1));
        EXPECT_EQ(v[6], Point2f());
    }
    const char* flat = "d == 2 && (sizes[0] == 1 || sizes[1] == 1 || sizes[0]*sizes[1] == 0)";
    EXPECT_ERROR(-215, flat, _OutputArray(v).create(3, 4, KX_32FC2));
    // 65536 * 65536 is 2^32, which wraps to 0 in 32 bits; the request must still not pass for an
    // empty one.
    EXPECT_ERROR(-215, flat, _OutputArray(v).create(65536, 65536, KX_32FC2));
    EXPECT_ERROR(-215, flat, _OutputArray(v).create(1, -3, KX_32FC2));
    // The refused requests above left the vector at its length.
    EXPECT_EQ(v.size(), 7u);

    std::vector<std::vector<int>> vv;
    // Without an index the call sets the number of inner vectors; with index 2 it sets the length
    // of the third.
    _OutputArray(vv).create(3, 1, KX_32S);
    _OutputArray(vv).create(5, 1, KX_32S, 2);
    EXPECT_EQ(vv.size(), 3u);
    EXPECT_EQ(vv[2].size(), 5u);

    Mat_<float> roots;
    // The matrix is fixed to float, but the mask accepts either floating depth, so a request for
    // double leaves it float instead of failing.
    _OutputArray(roots).create(3, 1, KX_64F, -1, true, _OutputArray::DEPTH_MASK_FLT);
    EXPECT_EQ(roots.size(), Size(1, 3)) << "nothing to transpose yet";
    EXPECT_EQ(roots.type(), KX_32F);

    std::vector<Mat_<float>> typed;
    _OutputArray(typed).create(2, 1, KX_32F);
    EXPECT_EQ(typed[1].type(), KX_32F);

    // Checked at compile time: a vector whose elements have more channels than a type can encode
    // does not convert to a proxy.
    static_assert(std::is_convertible_v<std::vector<Vec<float, KX_CN_MAX>>, InputArray>);
    static_assert(!std::is_convertible_v<std::vector<Vec<float, KX_CN_MAX + 1>>, InputArray>, "too many channels");

    using Odd = Vec<uchar, 5>;
    std::vector<Odd> odd;
    EXPECT_ERROR(-5, "> Vectors with element size 5 are not supported. Please, modify OutputArray::create()\n> ",
                 _OutputArray(odd).create(2, 1, KX_8UC(5)));
    EXPECT_ERROR(-27, "create() called for the missing output array", noArray().create(2, 2, KX_8U));
}

TEST(OutputArray, LeavesWhatIsFixed) {
    const Mat fixed(3, 4, KX_8U);
    // A const matrix may get new elements but no new shape or type: create() passes if it asks for
    // what is there, and fails otherwise.
    const _OutputArray out(fixed);
    out.create(3, 4, KX_8U);
    // Each overload of create() makes its own check, hence the two messages.
    EXPECT_ERROR(-215, "!fixedSize() || ((Mat*)obj)->size.operator()() == Size(_cols, _rows)", out.create(4, 3, KX_8U));
    EXPECT_ERROR(-215, "!fixedSize() || ((Mat*)obj)->size.operator()() == _sz", out.create(Size(3, 4), KX_8U));
    EXPECT_ERROR(-215, "!fixedType() || ((Mat*)obj)->type() == mtype", out.create(3, 4, KX_8S));
    EXPECT_ERROR(-215, "!fixedSize()", out.release());
    const Mat cube(std::vector<int>{3, 4, 5}, KX_8U);
    EXPECT_THROW(_OutputArray(cube).create(3, 4, KX_8U), Exception);

    Mat whole(4, 4, KX_8U, 0);
    // The view covers rows and columns 1 to 2, so the element at (2, 2) of the whole matrix is its
    // last.
    _OutputArray(whole(Rect(1, 1, 2, 2))).assign(Mat(2, 2, KX_8U, 7));
    EXPECT_EQ(whole.at<uchar>(2, 2), 7) << "a view receives the elements";
    Scalar s;
    // A Scalar has four rows and one column; the same four numbers as a row are refused.
    _OutputArray(s).create(4, 1, KX_64F);
    EXPECT_THROW(_OutputArray(s).create(1, 4, KX_64F), Exception);
}

// Nothing goes in, so nothing comes out: of an empty vector, and between views without rows.
TEST(Proxies, NothingIsDoneWithoutElements) {
    std::vector<Point2f> corners, moved{{1, 2}};
    perspectiveTransform(corners, moved, Mat::eye(3, 3, KX_64F));
    EXPECT_TRUE(moved.empty());
    std::vector<float> none, some{1};
    sort(none, some, SORT_ASCEND);
    EXPECT_TRUE(some.empty());

    std::vector<Point> found{{1, 2}};
    Mat places;
    findNonZero(Mat(3, 3, KX_8U, 0), places);
    // Copying an empty matrix has to clear the vector, or the caller would take the old point for
    // a result.
    places.copyTo(found);
    EXPECT_TRUE(found.empty());
    found.resize(1);
    UMat().copyTo(found);
    EXPECT_TRUE(found.empty());

    // Both views have no rows but start at different places. As const matrices they are fixed, so
    // the calls must accept them as they are.
    const Mat log(9, 3, KX_32F, 1), from = log.rowRange(5, 5), to = log.rowRange(0, 0);
    from.copyTo(to);
    from.convertTo(to, KX_32F, 2);
    flip(from, to, 0);
    EXPECT_EQ(to.type(), KX_32F);
}

// As a program has them that uses both namespaces.
TEST(Proxies, CallsGoToTheLibraryAndNotToTheStandardOne) {
    using namespace std;
    vector<float> a{3, 1, 2}, b{2, 2, 2}, result;
    // std::min() could also match, with the third vector taken for the comparison.
    min(a, b, result);
    EXPECT_EQ(result, (vector<float>{2, 1, 2}));
    const auto isShorter = [](const vector<float>& p, const vector<float>& q) { return p.size() < q.size(); };
    EXPECT_EQ(max(a, vector<float>(5), isShorter).size(), 5u) << "with a comparison it is the standard one";
    sort(a, result, SORT_DESCEND);
    EXPECT_EQ(result, (vector<float>{3, 2, 1}));
    Mat image(2, 3, KX_32F, Scalar(4)), sums;
    // Dimension 0 adds the rows up: 4 + 4 in each column.
    reduce(image, sums, 0, KX_REDUCE_SUM);
    EXPECT_EQ(sums.at<float>(2), 8);
    // The temporary row is the destination, so the sorted numbers land in the second row of the
    // image.
    sort(Mat_<float>{{3, 1, 2}}.row(0), image.row(1));
    EXPECT_EQ(image.at<float>(1, 2), 3);
    const Mat_<float> x{{3, 1}}, y{{2, 2}};
    // Here the results are expressions, which same() accepts like matrices.
    EXPECT_TRUE(test::same(min(x, y), Mat_<float>{{2, 1}}));
    EXPECT_TRUE(test::same(max(x - y, y - x), Mat_<float>{{1, 1}}));

    // Into a view, of every kind.
    Mat_<float> rows(4, 2, 0.f);
    min(x, y, rows.row(0));
    max(Mat(x), Mat(y), rows.row(1));
    max(x - y, y - x, rows.row(2));
    sort(x.row(0), rows.row(3));
    EXPECT_TRUE(test::same(rows, Mat_<float>{{2, 1}, {3, 2}, {1, 1}, {1, 3}}));
}

TEST(Proxies, TypedResultsKeepTheirType) {
    const Mat_<uchar> bytes(300, 1, uchar(200));
    Mat_<float> sums;
    // 300 * 200 is 60000, far beyond a byte; the float type of the destination decides the depth
    // of the sum.
    reduce(bytes, sums, 0, KX_REDUCE_SUM);
    EXPECT_EQ(sums(0), 60000);
    const Mat floats(1, 3, KX_32F, 1);
    Mat_<uchar> result;
    // A typed destination of the wrong type is an error, not converted or replaced.
    EXPECT_THROW(sort(floats, result), Exception);
    EXPECT_THROW(min(floats, floats, result), Exception);
    EXPECT_EQ(result.type(), KX_8U);
}

}  // namespace
}  // namespace kx
