// Views of C arrays.
#include "headers_c.hpp"
#include "kestrix2/core/legacy.hpp"
#include "test.hpp"

using namespace kx;
using namespace kx::test;

namespace {

// Whether the view shows these elements in place, and says truly whether they have gaps.
testing::AssertionResult shows(const KxArr* view, const Mat& expected) {
    // The flag that came with the view is kept before it is computed anew from the sizes and
    // steps, so a stale flag shows up as a difference. Comparing the data pointers rules out a
    // copy with equal elements.
    Mat m = kxarrToMat(view);
    const bool continuous = m.isContinuous();
    m.updateContinuityFlag();
    if (m.data != expected.data || !same(m, expected)) return testing::AssertionFailure() << m << "\n" << expected;
    return continuous == m.isContinuous() ? testing::AssertionSuccess() : testing::AssertionFailure() << "continuity";
}

}  // namespace

TEST(ViewsC, PartsOfMatrices) {
    const Mat whole = noise({12, 15}, KX_16UC3), part = whole(Rect(2, 1, 9, 10)), row = part.row(3);
    // The whole matrix has no gaps, the part has gaps after its rows, and the single row is a view
    // without a following row, so the continuity flag is tested in each of these situations.
    for (const Mat& m : {whole, part, row}) {
        KxMat mat = headerOf(m), header;
        ZebImage image = kxZebImage(m);
        for (const KxArr* arr : std::initializer_list<const KxArr*>{&mat, &image}) {
            for (int start = 0; start < m.rows; start++)
                for (int end = start + 1; end <= m.rows; end++) {
                    EXPECT_TRUE(shows(kxGetRows(arr, &header, start, end, 1), m.rowRange(start, end)));
                    EXPECT_TRUE(shows(kxGetSubRect(arr, &header, {1, start, 4, end - start}),
                                      m(Rect(1, start, 4, end - start))));
                }
            for (int start = 0; start < m.cols; start++)
                EXPECT_TRUE(shows(kxGetCols(arr, &header, start, m.cols), m.colRange(start, m.cols)));
            // Diagonals run from 1 - rows, the lower left corner, to cols - 1, the upper right
            // one. The first indices beyond them fail below, as do the extreme integers, for which
            // negating or adding could overflow.
            for (int d = 1 - m.rows; d < m.cols; d++) EXPECT_TRUE(shows(kxGetDiag(arr, &header, d), m.diag(d)));
            // An empty range is accepted at row 0, but not one that starts at the row after the
            // last, as checked below.
            EXPECT_EQ(kxGetRows(arr, &header, 0, 0, 1)->rows, 0);
            for (int d : {-m.rows, m.cols, INT_MIN, INT_MAX}) EXPECT_ERROR(-211, "", kxGetDiag(arr, &header, d));
            EXPECT_ERROR(-211, "", kxGetRows(arr, &header, m.rows, m.rows, 1));
            EXPECT_ERROR(-211, "", kxGetCols(arr, &header, 3, 2));
            // Here x + width is 1 + INT_MAX, which does not fit in an int, so the bounds have to
            // be checked without relying on that sum.
            EXPECT_ERROR(-201, "", kxGetSubRect(arr, &header, {1, 0, INT_MAX, 1}));
        }
    }
    KxMat mat = headerOf(whole), header;
    // Rows 0, 3, 6 and 9 are taken, so 11 rows in steps of 3 make 4. The step between them
    // triples, and the view can't be continuous although the whole matrix is.
    const KxMat* const third = kxGetRows(&mat, &header, 0, 11, 3);
    EXPECT_TRUE(third->rows == 4 && third->step == 3 * mat.step && !(third->type & Mat::CONTINUITY_BIT));
    EXPECT_TRUE(shows(kxGetCols(&mat, &mat, 1, 3), whole.colRange(1, 3))) << "a header may become its own view";

    // Each call writes the view into the header it reads from, going from 6x6 to 5x5, 4x5, 4x4 and
    // a diagonal of 3. The header must keep its reference count through all four, or the release
    // below would not lower it.
    KxMat* own = kxCreateMat(6, 6, KX_8U);
    int* const owners = own->refcount;
    // A second owner keeps the elements alive through the release, so that the count can still be
    // read afterwards and the block freed by hand.
    ++*owners;
    kxGetSubRect(own, own, {1, 1, 5, 5});
    kxGetRows(own, own, 1, 5, 1);
    kxGetCols(own, own, 1, 5);
    kxGetDiag(own, own, 1);
    kxReleaseMat(&own);
    EXPECT_EQ(*owners, 1) << "it still owns its elements";
    kxFree_(owners);
}

TEST(ViewsC, AnyDenseArrayAsMatrix) {
    const Mat pixels = noise({10, 12}, KX_8UC3);
    ZebImage image = kxZebImage(pixels);
    KxMat header;
    // Starts at a value that no call here returns, so the check shows that it was written.
    int coi = 7;
    // The channel of interest comes first, then x, y, width and height. For interleaved pixels the
    // view covers all channels and the channel number is handed back through coi.
    ZebROI roi{2, 2, 3, 10, 5};
    image.roi = &roi;
    EXPECT_TRUE(shows(kxGetMat(&image, &header, &coi, 0), pixels(Rect(2, 3, 10, 5))));
    EXPECT_EQ(coi, 2);
    EXPECT_ERROR(-24, "COI is not supported", kxReshape(&image, &header, 1, 0));
    // Each plane has 3 rows of 36 bytes, so plane 3 begins at row 6 of the bytes. Choosing the
    // plane already settles the channel, which is why coi comes back as 0.
    image.width = 12 * 3;  // the same bytes as planes of a third of the rows
    image.height = 3;
    image.dataOrder = 1;
    roi = {3, 1, 1, 30, 2};
    EXPECT_TRUE(shows(kxGetMat(&image, &header, &coi, 0), pixels.reshape(1).rowRange(6, 9)(Rect(1, 1, 30, 2))));
    EXPECT_EQ(coi, 0);
    // Without a region no plane is chosen, and separate planes can't be described by one matrix
    // header.
    image.roi = nullptr;
    EXPECT_ERROR(-206, "Pixel order should be used with coi == 0", kxGetMat(&image, &header, nullptr, 0));

    const Mat cube = noise({2, 3, 4}, KX_32F);
    KxMatND nd = kxMatND(cube);
    // With the last argument set, the dimensions after the first are joined: 2x3x4 becomes 2 rows
    // of 12. Without it the same array is refused.
    EXPECT_TRUE(shows(kxGetMat(&nd, &header, nullptr, 1), cube.reshape(1, 2)));
    EXPECT_ERROR(-206, "Unrecognized or unsupported array type", kxGetMat(&nd, &header, nullptr, 0));
    KxMat mat = headerOf(pixels);
    // A matrix is returned as it is, and the header passed in is not what comes back.
    EXPECT_EQ(kxGetMat(&mat, &header, nullptr, 0), &mat);
    ZebImage back;
    EXPECT_TRUE(shows(kxGetImage(&mat, &back), pixels));
}

TEST(ViewsC, OtherShapes) {
    const Mat m = noise({4, 6}, KX_32F), part = noise({5, 9}, KX_32F)(Rect(1, 1, 6, 4)),
              cube = noise({2, 3, 4}, KX_32F);
    KxMat mat = headerOf(m), view = headerOf(part), header;
    KxMatND nd = kxMatND(cube), result;
    const auto size = [&] { return int(sizeof header); };
    // Zero keeps the channels or rows as they are. With 4 channels a row of 6 can't be divided, so
    // the rows change as well: 24 values make 6 rows of one element, hence the special case below.
    const struct { int cn, rows; } shapes[] = {{3, 0}, {1, 8}, {4, 0}, {2, 1}, {0, 24}};
    for (const auto& s : shapes)
        EXPECT_TRUE(shows(kxReshape(&mat, &header, s.cn, s.rows), m.reshape(s.cn, s.cn == 4 ? 6 : s.rows))) << s.cn;
    // Gaps between rows do no harm while the number of rows stays the same; changing it to 8 fails
    // below.
    EXPECT_TRUE(shows(kxReshape(&view, &header, 2, 0), part.reshape(2)));
    EXPECT_TRUE(shows(kxReshapeMatND(&view, size(), &header, 2, 0, nullptr), part.reshape(2)));
    EXPECT_TRUE(shows(kxReshapeMatND(&mat, size(), &header, 0, 1, nullptr), m.reshape(1, 24)));
    // The first two hold 24 elements like the sources and the third 25. The product of the fourth,
    // 24 * 2^32, does not fit in an int, and the last would divide by zero rows.
    const int flat[] = {3, 8}, turned[] = {4, 3, 2}, wrong[] = {5, 5, 1}, many[] = {1 << 16, 1 << 16, 24},
              none[] = {0, 8};
    // The size passed along matches the kind of header that receives the result, KxMat here and
    // KxMatND for three dimensions.
    EXPECT_TRUE(shows(kxReshapeMatND(&mat, size(), &header, 0, 2, flat), m.reshape(1, 3)));
    EXPECT_TRUE(shows(kxReshapeMatND(&nd, sizeof result, &result, 0, 3, turned), cube.reshape(1, 3, turned)));
    EXPECT_TRUE(shows(kxReshapeMatND(&mat, sizeof result, &result, 0, 3, turned), m.reshape(1, 3, turned)));
    EXPECT_TRUE(shows(kxReshapeMatND(&nd, sizeof result, &result, 2, 0, nullptr), cube.reshape(2, 3, nullptr)));
    // The result replaces its own source, so the old sizes must be read before the new ones are
    // written. It still has 24 elements for the checks below.
    EXPECT_TRUE(shows(kxReshapeMatND(&nd, sizeof nd, &nd, 0, 3, turned), cube.reshape(1, 3, turned)));

    EXPECT_ERROR(-5, "The total number of matrix elements is not divisible by the new number of rows",
                 kxReshape(&mat, &header, 1, 5));
    EXPECT_ERROR(-13, "The matrix is not continuous, thus its number of rows can not be changed",
                 kxReshape(&view, &header, 1, 8));
    EXPECT_ERROR(-211, "Bad new number of rows", kxReshape(&mat, &header, 1, -4));
    for (const int* sizes : {wrong, many})
        EXPECT_ERROR(-201, "Number of elements in the original and reshaped array is different",
                     kxReshapeMatND(&nd, sizeof result, &result, 0, 3, sizes));
    EXPECT_ERROR(-5, "The total number of matrix elements is not divisible by the new number of rows",
                 kxReshapeMatND(&mat, size(), &header, 0, 2, none));
    EXPECT_ERROR(-15, "", kxReshapeMatND(&mat, size(), &header, 513, 0, nullptr));
}

TEST(ViewsC, Shapes) {
    const Mat m = noise({4, 6}, KX_8UC3), cube = noise({2, 3, 4}, KX_32F);
    KxMat mat = headerOf(m);
    KxMatND nd = kxMatND(cube);
    ZebImage image = kxZebImage(m);
    ZebROI roi{0, 1, 1, 5, 2};
    image.roi = &roi;
    int sizes[3];
    EXPECT_TRUE(kxGetDims(&mat, sizes) == 2 && sizes[0] == 4 && sizes[1] == 6);
    // The sizes of the whole image are reported here, whereas kxGetDimSize and kxGetSize follow
    // the region of 2 rows and 5 columns.
    EXPECT_TRUE(kxGetDims(&image, sizes) == 2 && sizes[0] == 4 && sizes[1] == 6);
    EXPECT_TRUE(kxGetDimSize(&image, 0) == 2 && kxGetSize(&image).width == 5 && kxGetSize(&mat).width == 6);
    EXPECT_TRUE(kxGetDims(&nd, sizes) == 3 && sizes[2] == 4 && kxGetDimSize(&nd, 1) == 3);
    EXPECT_TRUE(kxGetElemType(&image) == KX_8UC3 && kxGetElemType(&nd) == KX_32F);
    EXPECT_ERROR(-211, "bad dimension index", kxGetDimSize(&nd, -1));
    EXPECT_ERROR(-5, "Array should be KxMat or ZebImage", kxGetSize(&nd));
}

TEST(ViewsC, ArraysWalkedTogether) {
    const Mat a = noise({3, 4}, KX_32F), b = noise({5, 6}, KX_32F)(Rect(1, 1, 4, 3)), cube = noise({2, 3, 4}, KX_8U);
    KxMat packed = headerOf(a), view = headerOf(b);
    KxMatND nd = kxMatND(cube), stubs[11];
    KxNArrayIterator it;
    KxArr* both[] = {&packed, &view};
    // A packed matrix alone is one slice of 3 * 4 = 12 elements, with no dimension left to step
    // through. Adding the view with gaps cuts the slices down to single rows.
    EXPECT_EQ(kxInitNArrayIterator(1, both, nullptr, stubs, &it, 0), 0);
    EXPECT_TRUE(it.sliceSize.width == 12 && kxNextNArraySlice(&it) == 0);
    EXPECT_EQ(kxInitNArrayIterator(2, both, nullptr, stubs, &it, 0), 1);
    // The step after the last row returns 0 and sets the pointers back to the start, so a second
    // round finds the same rows.
    for (int round = 0; round < 2; round++)
        for (int y = 0; y < 3; y++) {
            EXPECT_TRUE(it.sliceSize.width == 4 && it.sliceStart[0] == a.ptr(y) && it.sliceStart[1] == b.ptr(y));
            EXPECT_EQ(kxNextNArraySlice(&it), y < 2);
        }
    KxArr* mixed[] = {&packed, &nd};
    // Even with all three low flag bits set, arrays of different dimensionality are refused.
    EXPECT_ERROR(-209, "Number of dimensions is the same for all arrays",
                 kxInitNArrayIterator(2, mixed, nullptr, stubs, &it, 7));
    const Mat bytes = noise({3, 4}, KX_8U);
    KxMat other = headerOf(bytes);
    both[1] = &other;
    // Bit 1 is the one that lifts the depth check: flags of 2 still fail, while 3 lets floats and
    // bytes be walked together.
    EXPECT_ERROR(-205, "Depth is not the same for all arrays", kxInitNArrayIterator(2, both, nullptr, stubs, &it, 2));
    EXPECT_EQ(kxInitNArrayIterator(2, both, nullptr, stubs, &it, 3), 0);
    const ZebROI second = {2, 0, 0, 4, 3};
    const Mat colors = noise({3, 4}, KX_8UC3);
    ZebImage image = kxZebImage(colors);
    image.roi = const_cast<ZebROI*>(&second);
    both[0] = &image;
    EXPECT_ERROR(-24, "COI set is not allowed here", kxInitNArrayIterator(1, both, nullptr, stubs, &it, 0));
    // The list holds just two pointers, and the first image would fail for its channel of
    // interest, so the count has to be refused before the arrays are looked at.
    EXPECT_ERROR(-211, "Incorrect number of arrays", kxInitNArrayIterator(11, both, nullptr, stubs, &it, 0));
}

TEST(ViewsC, StopRules) {
    // A missing limit is filled in from the defaults, so both types become 3. Epsilon passes
    // through float, giving double(0.1f) rather than 0.1. The second case ignores its unused 9,
    // and the NAN default ends as 0.
    const KxTermCriteria both = kxCheckTermCriteria({2, 0, 0.1}, 1e-6, 30),
                         steps = kxCheckTermCriteria({1, 5, 9}, NAN, 30);
    EXPECT_TRUE(both.type == 3 && both.maxIter == 30 && both.epsilon == double(0.1f));
    EXPECT_TRUE(steps.type == 3 && steps.maxIter == 5 && steps.epsilon == 0);
    EXPECT_ERROR(-5, "Unknown type of term criteria", kxCheckTermCriteria({4, 1, 1}, 1, 1));
}
