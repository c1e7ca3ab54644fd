// The dense array: sharing, views, reshaping, growth, iteration.
#include <atomic>
#include <numeric>
#include <random>
#include <thread>

#include "test.hpp"

namespace kx {
namespace {

// A rows x cols array holding 0, 1, 2 ...
Mat_<int> counting(int rows, int cols) {
    // Element (y, x) holds y * cols + x, which later tests use to tell from a value where it lies:
    // (3, 1) of a 20 x 30 array is 91.
    Mat_<int> m(rows, cols);
    std::iota(m.begin(), m.end(), 0);
    return m;
}

TEST(Mat, SharesItsBufferUntilTheLastHeaderGoes) {
    Mat a(3, 4, KX_32SC1), b = a;
    EXPECT_EQ(b.data, a.data);
    EXPECT_EQ(a.u->refcount, 2);
    const uchar* data = a.data;
    a.create(3, 4, KX_32SC1);
    EXPECT_EQ(a.data, data) << "a matching create keeps the buffer";
    a.create(4, 3, KX_32SC1);
    EXPECT_NE(a.data, data);
    EXPECT_EQ(b.u->refcount, 1);
    // The view is made first and holds its own share, so the buffer survives while b lets go of
    // it; afterwards one header is left.
    b = Mat(b, Range(1, 3));
    EXPECT_EQ(b.u->refcount, 1) << "assigning a view of itself keeps the buffer";
    b = std::move(a);
    EXPECT_TRUE(a.empty());
    EXPECT_EQ(b.rows, 4);
}

TEST(Mat, HeadersOfManyDimensionsOwnTheirShape) {
    const int sizes[] = {2, 3, 4, 5};
    Mat a(4, sizes, KX_16SC2);
    EXPECT_EQ(a.total(), 120u);
    EXPECT_EQ(a.step[0], 240u);
    Mat b = a, c(2, 2, KX_8U);
    // A header of two dimensions keeps its sizes in its own rows and cols, so after the swap
    // size.p must point into b itself and not into c.
    swap(b, c);
    EXPECT_EQ(b.dims, 2);
    EXPECT_EQ(b.size.p, &b.rows);
    EXPECT_EQ(c.size[3], 5);
    b = std::move(c);
    EXPECT_EQ(b.size[2], 4);
    b.create(b.dims, b.size.p, KX_8U);  // its own sizes, cleared on the way
    EXPECT_EQ(b.size[2], 4);
    const Range all = Range::all();
    const Range ranges[] = {all, {1, 3}, all, {2, 4}};
    // The starts 0, 1, 0, 2 move the view by one step of 80 bytes and two elements of 4, 88 in
    // all.
    const Mat view = a(ranges);
    EXPECT_EQ(view.ptr() - a.ptr(), ptrdiff_t(a.step[1] + 2 * a.elemSize()));
    EXPECT_FALSE(view.isContinuous());

    UMat device(4, sizes, KX_8U);
    device = UMat();
    a.copySize(Mat());
    EXPECT_EQ(device.size(), Size());
    EXPECT_EQ(a.size(), Size());
}

TEST(Mat, RefusesWhatItCannotHold) {
    // The product of `huge` is 2^64 + 2^22: the last two factors give 2^42 + 1, times 2^22. In 64
    // bits just 4194304 would remain, a size that could be allocated.
    const int huge[] = {4194304, 213005, 20647621}, sizes[] = {2, -1};
    Mat m(2, 2, KX_8U);
    const uchar* data = m.data;
    EXPECT_THROW(m.create(3, huge, KX_8U), Exception) << "the byte count would wrap to 4 MiB";
    EXPECT_ERROR(-215, "s >= 0", m.create(2, sizes, KX_8U));
    EXPECT_EQ(m.data, data) << "and nothing is released";
    EXPECT_ERROR(-215, "0 <= d && d <= KX_MAX_DIM && _sizes", m.create(33, huge, KX_8U));
    EXPECT_ERROR(-215, "total() == 0 || data != NULL", Mat(2, 2, KX_8U, nullptr));
    uchar buffer[64];
    EXPECT_ERROR(-13, "Step must be a multiple of esz1", Mat(2, 2, KX_32F, buffer, 10));
    const size_t steps[] = {10};
    EXPECT_ERROR(-13, "Step must be a multiple of esz1", Mat(2, huge + 0, KX_32F, buffer, steps));
    EXPECT_THROW(Mat::zeros(INT_MAX, INT_MAX, KX_64F), Exception);
}

TEST(Mat, TakesANumberAsAValue) {
    EXPECT_EQ(Mat(2, 2, KX_8U, 0).at<uchar>(1, 1), 0) << "0 is no null pointer here";
    EXPECT_EQ(Mat(std::vector<int>{2, 3, 4}, KX_32F, 1.5).at<float>(1, 2, 3), 1.5f);
    EXPECT_EQ((Mat_<float>(2, 2, 0)(1, 1)), 0);
    Mat_<float> m;
    m.push_back(1);  // not an int
    EXPECT_EQ(m.type(), KX_32F);
    EXPECT_NE(Mat(std::vector<int>{1, 2}).u, nullptr) << "the elements of a temporary are copied";
}

TEST(Mat, OfAKnownTypeKeepsIt) {
    const Mat bytes(1, 3, KX_8U, 5);
    // Each change empties the array or fills it from `bytes`, yet the header must still say float:
    // data of another type gets converted, not adopted.
    const auto check = [](const char* what, auto change) {
        Mat_<float> m(1, 3, 1);
        change(m);
        EXPECT_EQ(m.type(), KX_32F) << what;
    };
    check("moved from", [](auto& m) { const Mat taken = std::move(m); });
    check("emptied", [](auto& m) { m = {}; });
    check("grown from nothing", [&](auto& m) { m.release(), m.push_back(bytes); });
    check("a sparse array", [&](auto& m) { SparseMat(bytes).copyTo(m); });
    Mat m(1, 3, KX_32F), taken = std::move(m);
    EXPECT_EQ(m.type(), Mat().type()) << "others are as new";
    m = bytes;
    UMat device(2, 2, KX_8U);
    m = {};
    device = {};
    EXPECT_TRUE(m.empty() && device.empty());
}

TEST(Mat, OfAKnownTypeKeepsColumnsWithoutRows) {
    // Each row stands for 6 * 2 = 12 floats, and the new column count is 12 divided by the
    // channels of the new type: 12 for one, 4 for three. Without rows the total is 0, so the count
    // can't be found from it.
    const Mat table(0, 6, KX_32FC2);
    EXPECT_EQ(Mat_<Vec2f>(table).cols, 6);
    EXPECT_EQ(Mat_<Vec2i>(table).cols, 6);
    EXPECT_EQ(Mat_<float>(table).cols, 12);
    EXPECT_EQ(Mat_<Vec3f>(table).cols, 4);
    EXPECT_EQ(Mat_<Point>(Mat()).size(), Size());
}

TEST(Mat, IntegersAreNotReadAsFloats) {
    struct Own {
        float value;
        int label;
    };
    // An int and a float, or a Point and two floats, take the same space, so comparing sizes
    // wouldn't tell them apart. The struct Own has the 8 bytes of a pair.
    const Mat labels(2, 2, KX_32S, 1), distances(2, 2, KX_32F, 1), pixels(2, 2, KX_8UC4, 1), pairs(2, 2, KX_32FC2, 1);
    EXPECT_THROW(labels.at<float>(1, 1), Exception);
    EXPECT_THROW(labels.begin<float>(), Exception);
    EXPECT_THROW(distances.at<int>(1, 1), Exception);
    EXPECT_THROW(pairs.at<Point>(1, 1), Exception);
    EXPECT_EQ(labels.at<unsigned>(1, 1), 1u);
    EXPECT_EQ(pixels.at<int>(1, 1), 1) << "bytes may stand for anything";
    EXPECT_EQ(pairs.at<Own>(1, 1).value, 1) << "and so may an own class";
}

TEST(Mat, ContinuityIsExact) {
    uchar buffer[64] = {};
    EXPECT_TRUE(Mat(4, 4, KX_8U, buffer).isContinuous());
    EXPECT_FALSE(Mat(4, 4, KX_8U, buffer, 5).isContinuous());
    EXPECT_FALSE(Mat(4, 4, KX_8U, buffer, 2).isContinuous()) << "overlapping rows";
    EXPECT_TRUE(Mat(1, 4, KX_8U, buffer, 9).isContinuous());
    // 65536 * 32767 is 2147418112 and fits in an int; one more column makes 2^31, one above the
    // greatest int. The headers reach far past `buffer`, but no element is read.
    EXPECT_TRUE(Mat(65536, 32767, KX_8U, buffer).isContinuous());
    EXPECT_FALSE(Mat(65536, 32768, KX_8U, buffer).isContinuous()) << "too many values for an int";
    Mat padded(3, 5, KX_8U, buffer, 16);
    // With one row left the gap of 11 bytes no longer counts; three rows bring it back, so both
    // calls must work out the flag anew.
    padded.pop_back(2);
    EXPECT_TRUE(padded.isContinuous());
    padded.resize(3);
    EXPECT_FALSE(padded.isContinuous());
}

TEST(Mat, ViewsKnowTheirPlace) {
    std::mt19937 rng(1);
    const Mat_<int> whole = counting(20, 30);
    Rect place(0, 0, 30, 20);
    Mat view = whole;
    // Both sides must be over 1, as x and y are drawn modulo half of them, and half of 1 is 0 in
    // integers. `place` follows the view in coordinates of `whole`.
    for (int step = 0; step < 8 && place.width > 1 && place.height > 1; step++) {
        const int x = rng() % (place.width / 2), y = rng() % (place.height / 2);
        const Rect inner(x, y, 1 + rng() % (place.width - x), 1 + rng() % (place.height - y));
        view = view(inner);
        place = Rect(place.tl() + inner.tl(), inner.size());
        Size size;
        Point ofs;
        view.locateROI(size, ofs);
        ASSERT_EQ(size, Size(30, 20));
        ASSERT_EQ(ofs, place.tl());
        for (int r = 0; r < view.rows; r++)
            for (int c = 0; c < view.cols; c++) ASSERT_EQ(view.at<int>(r, c), (place.y + r) * 30 + place.x + c);
    }
    view.adjustROI(99, 99, 99, 99);
    EXPECT_EQ(view.size(), whole.size());
    EXPECT_EQ(view.data, whole.data);

    EXPECT_TRUE(whole.rowRange(2, 2).empty());
    EXPECT_FALSE(whole.rowRange(0, 20).isSubmatrix());
    // This diagonal starts at row 2, column 0, and its second element is (3, 1), which holds 91.
    // The one at 28 has just columns 28 and 29 to cross.
    EXPECT_EQ(Mat_<int>(whole.diag(-2))(1, 0), 3 * 30 + 1);
    EXPECT_EQ(whole.diag(28).rows, 2);
    const char* rect =
        "0 <= roi.x && 0 <= roi.width && roi.x + roi.width <= m.cols && 0 <= roi.y && 0 <= roi.height && roi.y + "
        "roi.height <= m.rows";
    // 1 + INT_MAX overflows an int, so a plain sum could turn negative and pass.
    EXPECT_ERROR(-215, rect, whole(Rect(1, 0, INT_MAX, 1)));
    EXPECT_ERROR(-215, rect, whole(Rect(0, 15, 1, 6)));
    EXPECT_ERROR(-215, "-rows < d && d < cols", whole.diag(30));
    EXPECT_EQ(whole.u->refcount, 2) << "failed views hold nothing";
}

// A view that may grow without limit ends with the rows around it that its buffer holds, and that don't overlap.
TEST(Mat, ViewsGrowWithinTheirBuffer) {
    // `emptied` keeps its 12 columns but no rows. `narrowed` goes from ten rows to five and then
    // to eight, and can't be widened beyond those eight.
    Mat emptied(3, 12, KX_32S), narrowed(10, 4, KX_8U);
    emptied.resize(0);
    narrowed.adjustROI(0, -5, 0, 0);
    narrowed.resize(8);
    // The diagonal of a 4 x 5 array of doubles has its rows 40 + 8 = 48 bytes apart, room for six
    // doubles, and the buffer of 160 bytes holds three whole rows of that kind.
    const struct {
        const char* what;
        Mat view;
        // For the larger elements, 256 doubles make one element. 255 lie before the view, too few
        // for another; 513 lie behind it, enough for two. That gives three in all.
        Size largest;
    } cases[] = {
        {"without rows", emptied, Size(12, 0)},
        {"narrowed, then with new rows", narrowed, Size(4, 8)},
        {"of larger elements", Mat(1, 1024, KX_64F).colRange(255, 511).reshape(256), Size(3, 1)},
        {"of shorter rows", Mat(4, 6, KX_8U).rowRange(1, 3).reshape(0, 3), Size(4, 3)},
        {"a diagonal", Mat(4, 5, KX_64F).diag(-2), Size(6, 3)},
    };
    for (const auto& [what, view, largest] : cases) {
        SCOPED_TRACE(what);
        Mat host = view;
        UMat device = view.getUMat(READ_ACCESS);
        EXPECT_EQ(host.adjustROI(99, 99, 99, 99).size(), largest);
        EXPECT_EQ(device.adjustROI(99, 99, 99, 99).size(), largest);
        host.setTo(1);  // all of it is there to be written
    }
}

// A picture that is a row of a table, or a layer of a volume, is not surrounded by the others.
TEST(Mat, ViewsWithOtherRowsStandAlone) {
    const Mat table = counting(3, 12), before = table.clone();
    const int volume[] = {3, 3, 4}, layer[] = {3, 4};
    const Range second[] = {Range(1, 2), Range::all(), Range::all()};
    const UMat device = table.getUMat(READ_ACCESS);
    EXPECT_EQ(device.row(1).reshape(0, 3).adjustROI(1, 1, 1, 1).size(), Size(4, 3));
    for (Mat picture : {table.row(1).reshape(0, 3), table.reshape(0, 3, volume)(second).reshape(0, 2, layer),
                        device.row(1).reshape(0, 3).getMat(READ_ACCESS)}) {
        EXPECT_EQ(picture.at<int>(2, 3), 23);
        EXPECT_EQ(picture(Rect(1, 1, 2, 1)).adjustROI(9, 9, 9, 9).size(), Size(4, 3));
        // Two rows are left and two are added. Written in place, they would overwrite the end of
        // row 1 of the table and the start of row 2.
        picture.pop_back();
        picture.push_back(Mat(2, 4, KX_32S, Scalar()));
    }
    EXPECT_TRUE(test::same(table, before)) << "they grow elsewhere";

    Mat dst = counting(3, 12).row(1).reshape(0, 3);
    Mat(3, 4, KX_32S, dst.u->data).convertTo(dst, KX_64F);  // reads the buffer that `dst` gives up
    EXPECT_EQ(dst.at<double>(2, 3), 11);
}

TEST(Mat, ViewsOfNothingAreEmpty) {
    Mat none(0, 20, KX_32S), moved(3, 3, KX_8U), taken = std::move(moved);
    EXPECT_EQ(none.diag(3).data, nullptr);
    EXPECT_EQ(none.colRange(2, 5).size(), Size());
    EXPECT_EQ(Mat::diag(Mat(0, 1, KX_8U)).size(), Size());
    EXPECT_ERROR(-215, "dims <= 2 && step[0] > 0", moved.adjustROI(1, 1, 1, 1));
    const char* range = "0 <= _rowRange.start && _rowRange.start <= _rowRange.end && _rowRange.end <= m.rows";
    // row(y) takes the range from y to y + 1, and INT_MAX + 1 doesn't fit in an int.
    EXPECT_ERROR(-215, range, taken.row(INT_MAX));
    EXPECT_ERROR(-215, range, UMat(3, 3, KX_8U).row(INT_MAX));
}

TEST(Mat, Reshapes) {
    const Mat m = counting(2, 6);
    EXPECT_EQ(m.reshape(0, 3).size(), Size(4, 3));
    EXPECT_EQ(m.reshape(3).type(), KX_32SC3);
    const int sizes[] = {3, 2, 2}, wrong[] = {2, 5};
    const Mat cube = m.reshape(0, 3, sizes);
    EXPECT_EQ(cube.at<int>(2, 1, 0), 10);
    EXPECT_EQ(cube.reshape(0, 2).size(), Size(6, 2));
    EXPECT_EQ(cube.reshape(2, 3).size(), Size(2, 3));
    // Channels are taken from the last dimension: two ints become one element of two channels, and
    // the other sizes stay.
    EXPECT_EQ(cube.reshape(2).size[2], 1);
    EXPECT_ERROR(-5, "The total number of matrix elements is not divisible by the new number of rows", m.reshape(0, 5));
    EXPECT_ERROR(-15, "The total width is not divisible by the new number of channels", m.row(0).reshape(5, 1));
    EXPECT_ERROR(-13, "The matrix is not continuous, thus its number of rows can not be changed",
                 m.colRange(0, 4).reshape(0, 4));
    EXPECT_ERROR(-209, "Requested and source matrices have different count of elements", m.reshape(0, 2, wrong));
    EXPECT_ERROR(-215, "_cn <= KX_CN_MAX", m.reshape(513));
    uchar byte = 0;
    // 2^30 elements of four channels would need 2^32 columns of one channel, more than an int can
    // hold. No element is read, so one byte is enough behind the header.
    const Mat wide(1, 1 << 30, KX_8UC4, &byte);
    EXPECT_ERROR(-211, "Bad new number of rows", wide.reshape(1));

    EXPECT_EQ(Mat(7, 1, KX_32FC2).checkVector(2), 7);
    EXPECT_EQ(Mat(7, 2, KX_32FC1).checkVector(2, KX_32F), 7);
    EXPECT_EQ(Mat(2, 2, KX_32FC2).checkVector(2), -1);
}

TEST(Mat, FoldsIntoOneRowForLoops) {
    Mat a(100, 100, KX_8UC3), b = Mat(100, 120, KX_8UC3).colRange(0, 100);
    EXPECT_EQ(getContinuousSize2D(a, 3), Size(30000, 1));
    EXPECT_EQ(getContinuousSize2D(a, b, 3), Size(300, 100));
    Mat row(1, 5, KX_32F), column = Mat(5, 2, KX_32F).col(0);
    // The column has gaps and can't become a row, so the row is made into a column of five
    // instead. The call changes the headers it gets, as the next check shows.
    EXPECT_EQ(getContinuousSize2D(row, column), Size(1, 5));
    EXPECT_EQ(row.size(), column.size());
    Mat other(1, 6, KX_32F);
    EXPECT_ERROR(-2,
                 ">  (expected: 'total_sz == m2.total()'), where\n>     'total_sz' is 5\n> must be equal to\n>     "
                 "'m2.total()' is 6\n",
                 getContinuousSize2D(row, other));
    Mat block(2, 3, KX_32F);
    EXPECT_ERROR(-215, "is_m2_vector", getContinuousSize2D(other, block));
}

TEST(Mat, GrowsLikeAVector) {
    std::mt19937 rng(2);
    Mat m;
    std::vector<int> v;
    // v goes through the same steps as m and is the model it is compared with after each one; the
    // fixed seed makes a failure repeatable.
    for (int i = 0; i < 2000; i++) {
        switch (rng() % 6) {
            case 0: {
                const size_t n = std::min<size_t>(v.size(), rng() % 5);
                m.pop_back(m.data ? n : 0);
                v.resize(v.size() - n);
                break;
            }
            case 1:
                if (m.data && v.size() < 500) {
                    m.push_back(m);
                    v.insert(v.end(), v.begin(), v.end());
                }
                break;
            case 2:
                if (!v.empty()) {  // an element of the array itself, which may be moving
                    m.push_back(m.at<int>(0));
                    v.push_back(int(v.front()));
                }
                break;
            default:
                m.push_back(i);
                v.push_back(i);
        }
        ASSERT_EQ(size_t(m.rows), v.size());
        ASSERT_TRUE(std::equal(v.begin(), v.end(), m.ptr<int>()));
    }
    EXPECT_ERROR(-205, "Pushed vector type is not the same as matrix type", m.push_back(Mat(1, 1, KX_32F)));
    EXPECT_ERROR(-209, "Pushed vector length is not equal to matrix row length", m.push_back(Mat(1, 2, KX_32S)));
    // 4294967301 is 2^32 + 5. Cut to an int it would pass as five rows.
    EXPECT_ERROR(-215, "(int)nelems >= 0", m.resize(4294967301u));
    Mat wide(2, 2, KX_8UC(5));
    EXPECT_ERROR(-215, "cn <= 4", wide.resize(5, Scalar(9)));
    EXPECT_EQ(wide.rows, 2);
}

TEST(Mat, HeadersOfOneBufferGrowApart) {
    Mat a(1, 1, KX_32S, Scalar(1));
    a.push_back(2);
    Mat b = a;
    // a and b share a buffer and both end after two rows, so the same place would come next for
    // both. Just one of them may use it; the other must move to memory of its own.
    a.push_back(3);
    b.push_back(4);
    EXPECT_EQ(a.at<int>(2), 3);
    EXPECT_EQ(b.at<int>(2), 4);

    a.reserve(100);
    b = a;
    Mat c = a;
    a.resize(5, 5);
    b.resize(5, 6);
    c.push_back(Mat(2, 1, KX_32S, 7));
    EXPECT_EQ(a.at<int>(4), 5);
    EXPECT_EQ(b.at<int>(4), 6);
    EXPECT_EQ(c.at<int>(4), 7);
    c = a;
    // Row 3 is now outside c but still in use by a, so growing again must not write there.
    c.resize(3);
    c.resize(4, 8);
    EXPECT_EQ(a.at<int>(3), 5);
    EXPECT_EQ(c.at<int>(3), 8);
    c = a;
    c.adjustROI(0, -2, 0, 0);
    c.push_back(9);
    EXPECT_EQ(a.at<int>(3), 5);
    c = a.getUMat(READ_ACCESS).getMat(READ_ACCESS);
    c.pop_back();
    c.push_back(9);
    EXPECT_EQ(a.at<int>(4), 5);
}

// Another header that looks at the rows costs no copy of them.
TEST(Mat, GrowsInPlaceBesideViews) {
    Mat m(1, 2, KX_32S, 1);
    m.reserve(50);
    const uchar* const data = m.data;
    for (int i = 0; i < 40; i++) {
        // Both headers share the buffer but reach no further than m does, so the reserved rows
        // behind it are free and pushing can go on in place.
        const Mat view = m.row(i), all = m;
        m.push_back(view);
    }
    m.resize(50, 1);
    EXPECT_EQ(m.data, data);
    EXPECT_TRUE(test::same(m, Mat(50, 2, KX_32S, 1)));
}

TEST(Mat, GrowsByWhatItHolds) {
    Mat m(100, 1, KX_64FC4, Scalar(1, 2, 3, 4));
    // This header isn't counted as a user of the buffer, so growing has to hold on to the old
    // memory until its rows are copied.
    m.push_back(Mat(m.rows, 1, m.type(), m.data));  // without a share in the buffer
    // The value is a reference into the buffer that may be replaced, so it has to be read before
    // that goes.
    m.resize(1000, m.at<Scalar>(0));
    EXPECT_TRUE(test::same(m, Mat(1000, 1, KX_64FC4, Scalar(1, 2, 3, 4))));
}

TEST(Mat, GrowsBesidePixelsOfOthers) {
    Mat whole(2, 9, KX_8U, Scalar(1));
    Mat left(2, 3, KX_8U, whole.data, whole.step);
    left.pop_back(2);
    // `left` has three columns in rows nine bytes apart. Just those three bytes may be written;
    // the six beside them belong to `whole`.
    left.push_back(Mat(1, 9, KX_8U, Scalar(2)).colRange(0, 3));
    EXPECT_EQ(countNonZero(whole == 2), 3);
    Mat packed = Mat_<int>{{8, 9}};
    packed.push_back(counting(2, 3).colRange(1, 3));
    EXPECT_TRUE(test::same(packed, Mat_<int>{{8, 9}, {1, 2}, {4, 5}}));
}

TEST(Mat, IteratesViewsInOrder) {
    Mat_<int> whole = counting(6, 7);
    Mat_<int> view = whole(Rect(2, 1, 3, 4));
    std::vector<int> seen(view.begin(), view.end()), expected;
    for (int y = 1; y < 5; y++)
        for (int x = 2; x < 5; x++) expected.push_back(y * 7 + x);
    EXPECT_EQ(seen, expected);
    EXPECT_EQ(view.end() - view.begin(), 12);
    EXPECT_EQ(*(view.end() - 1), expected.back());
    // 7 = 2 * 3 + 1, so the iterator is in row 2, column 1, and Point names the column first.
    EXPECT_EQ((view.begin() + 7).pos(), Point(1, 2));
    for (Mat_<int>* m : {&whole, &view})
        for (auto it : {m->begin() + 5, m->end()}) {
            EXPECT_EQ(it + PTRDIFF_MAX, m->end());
            EXPECT_EQ(it - PTRDIFF_MAX, m->begin());
        }
    std::sort(view.begin(), view.end(), std::greater<int>());
    EXPECT_EQ(view(0, 0), expected.back());
    for (int v : Mat_<int>()) FAIL() << v;

    const int signal[] = {1, 2, 3, 4, 5};
    // Each row starts one int after the one before, so nine elements are read from five numbers.
    // Such rows can't merge: the plane below stays at three.
    const Mat_<int> windows = Mat(3, 3, KX_32S, const_cast<int*>(signal), sizeof(int));  // rows that overlap
    EXPECT_EQ(std::vector<int>(windows.begin(), windows.end()), (std::vector<int>{1, 2, 3, 2, 3, 4, 3, 4, 5}));
    const Mat* arrays[] = {&windows};
    uchar* ptrs[1];
    EXPECT_EQ(NAryMatIterator(arrays, ptrs, 1).planeSize, 3u);
}

TEST(NAryMatIterator, MergesWhatEveryArrayStoresWithoutGaps) {
    const int sizes[] = {2, 3, 4};
    const Mat a(3, sizes, KX_8U);
    Mat padded(2, 16, KX_8U);
    // Planes of 3 * 4 = 12 bytes lie 16 apart in b. The last two dimensions merge, the first
    // can't, which leaves two planes although a has no gaps.
    const size_t steps[] = {16, 4};
    const Mat b(3, sizes, KX_8U, padded.data, steps);  // packed planes that lie apart
    const Mat* arrays[] = {&a, &b, nullptr};
    uchar* ptrs[2];
    NAryMatIterator it(arrays, ptrs);
    EXPECT_EQ(it.planeCount, 2u);
    EXPECT_EQ(it.planeSize, 12u);
    ++it;
    EXPECT_EQ(ptrs[0] - a.data, 12);
    EXPECT_EQ(ptrs[1] - b.data, 16);
    const Mat* same[] = {&a, &a};
    EXPECT_EQ(NAryMatIterator(same, ptrs, 2).planeSize, 24u);
    const Mat other(2, 12, KX_8U);
    const Mat* different[] = {&a, &other};
    EXPECT_ERROR(-215, "A.size == arrays[i0]->size", NAryMatIterator(different, ptrs, 2));
}

TEST(Mat, TakesItsArgumentsAsTheyComeNaturally) {
    const uchar bytes[] = {1, 2, 3, 4, 5, 6};
    const Mat constant(2, 3, KX_8U, bytes);
    EXPECT_EQ(constant.data, bytes);

    // Two numbers in braces are a Size, width first: 4 columns and 3 rows. Three make a list of
    // sizes, as below.
    Mat m({4, 3}, KX_8U, 7);
    EXPECT_EQ(m.size(), Size(4, 3));
    EXPECT_EQ(Mat({4, 3}, KX_8UC3, {1, 2, 3}).size(), Size(4, 3));
    EXPECT_EQ(Mat({4, 3, 2}, KX_8U).dims, 3);
    m.create({3, 2}, KX_8U);
    constant.copyTo(m);
    m.push_back(Mat_<uchar>{{7, 8, 9}});
    m.push_back(constant.row(0) + constant.row(1));
    EXPECT_TRUE(test::same(m, Mat_<uchar>{{1, 2, 3}, {4, 5, 6}, {7, 8, 9}, {5, 7, 9}}));
}

// Passes the work on to the standard allocator and counts the buffers that are out. `failing`
// makes each request without foreign memory throw before anything is counted.
struct CountingAllocator : MatAllocator {
    UMatData* allocate(int dims, const int* sizes, int type, void* data, size_t* step, AccessFlag access,
                       UMatUsageFlags usage) const override {
        if (data) return nullptr;  // adopts no foreign memory
        if (failing) KX_Error(Error::NoMemory, "no more");
        UMatData* u = Mat::getStdAllocator()->allocate(dims, sizes, type, data, step, access, usage);
        // The record must name this allocator, or the buffer would go back to the standard one and
        // `live` would not fall.
        u->managingAllocator = this;
        live++;
        return u;
    }
    bool allocate(UMatData* u, AccessFlag, UMatUsageFlags) const override { return u != nullptr; }
    void deallocate(UMatData* u) const override {
        live--;
        Mat::getStdAllocator()->deallocate(u);
    }
    // Mutable since the allocator's methods are const, atomic since buffers are given back from
    // other threads in a later test.
    mutable std::atomic<int> live{0};
    bool failing = false;
};

TEST(Mat, FallsBackToTheDefaultAllocator) {
    CountingAllocator allocator;
    Mat m;
    m.allocator = &allocator;
    m.create(2, 2, KX_8U);
    EXPECT_EQ(allocator.live, 1);
    EXPECT_EQ(m.getUMat(READ_ACCESS).rows, 2);
    allocator.failing = true;
    // The array's own allocator refuses, so the default one steps in. The old buffer still goes
    // back to where it came from, which brings `live` to 0.
    EXPECT_NO_THROW(m.create(3, 3, KX_8U));
    EXPECT_EQ(m.rows, 3);
    EXPECT_EQ(allocator.live, 0);
}

TEST(Mat, OutlivesAnAllocatorThatFailsToTakeBuffersBack) {
    struct : CountingAllocator {
        void deallocate(UMatData* u) const override {
            // The buffer is given back before the error, so `live` stays right. The error itself
            // must not leave the destructors of the headers.
            CountingAllocator::deallocate(u);
            throw std::runtime_error("busy");
        }
    } allocator;
    for (const bool onDevice : {false, true}) {
        UMat device;  // is gone after the array
        Mat m;
        m.allocator = &allocator;
        m.create(2, 2, KX_8U);
        if (onDevice) device = m.getUMat(READ_ACCESS);
    }
    EXPECT_EQ(allocator.live, 0);
}

TEST(Mat, TakesAComputedValueWithoutAllocating) {
    const Mat a(3, 3, KX_8U, 1), b(3, 3, KX_8U, 2);
    Mat sum(3, 3, KX_8U);
    CountingAllocator allocator;
    allocator.failing = true;
    Mat::setDefaultAllocator(&allocator);
    // 2 * 1 + 3 * 2 + 1 = 9. `sum` already has the right size and type, so the result goes
    // straight into it; a temporary array would need the failing allocator.
    EXPECT_NO_THROW(sum = 2 * a + 3 * b + 1);
    // Must happen before `allocator` goes out of scope, as the default is a pointer to it.
    Mat::setDefaultAllocator(nullptr);
    EXPECT_EQ(sum.at<uchar>(2, 2), 9);
}

TEST(Mat, IsEmptyWithoutMemory) {
    CountingAllocator allocator;
    allocator.failing = true;
    const auto check = [&](auto m) {
        Mat::setDefaultAllocator(&allocator);
        // The old buffer is gone when the request fails, so the header must end without sizes
        // instead of showing 30 rows with no memory.
        EXPECT_ERROR(-4, "no more", m.create(30, 10, KX_8U));
        Mat::setDefaultAllocator(nullptr);
        EXPECT_EQ(m.size(), Size());
        EXPECT_EQ(m.u, nullptr);
    };
    check(Mat(2, 2, KX_8U));
    check(UMat(2, 2, KX_8U));
}

TEST(Mat, HostAndDeviceHeadersShareOneBufferAcrossThreads) {
    CountingAllocator allocator;
    Mat::setDefaultAllocator(&allocator);
    for (int round = 0; round < 200; round++) {
        UMat device(4, 4, KX_8U);
        Mat host = device.getMat(READ_ACCESS);
        // Each thread owns the last header of its side, so either may be the one that frees the
        // shared buffer. It has to be freed once, by whichever comes last.
        std::thread threads[] = {std::thread([d = std::move(device)]() mutable {
                                     for (int i = 0; i < 50; i++) UMat copy = d;
                                     d.release();
                                 }),
                                 std::thread([h = std::move(host)]() mutable {
                                     for (int i = 0; i < 50; i++) Mat copy = h;
                                     h.release();
                                 })};
        for (std::thread& t : threads) t.join();
    }
    Mat::setDefaultAllocator(nullptr);
    EXPECT_EQ(allocator.live, 0);
}

TEST(UMat, AHostViewOutlivesTheDeviceSide) {
    // The device header is a temporary that ends with this statement; `view` alone keeps the
    // buffer.
    Mat view = UMat(5, 5, KX_32S, Scalar(7)).getMat(READ_ACCESS | WRITE_ACCESS);
    EXPECT_EQ(view.at<int>(4, 4), 7);

    Mat_<int> m = counting(10, 10);
    UMat part = m(Rect(3, 2, 4, 5)).getUMat(READ_ACCESS);
    Size size;
    Point ofs;
    part.locateROI(size, ofs);
    EXPECT_EQ(size, Size(10, 10));
    EXPECT_EQ(ofs, Point(3, 2));
    m.release();
    // (1, 1) of the part is row 3, column 4 of the 10 x 10 array, hence 34.
    EXPECT_EQ(part.getMat(READ_ACCESS).at<int>(1, 1), 34) << "the record holds the array it came from";
}

}  // namespace
}  // namespace kx
