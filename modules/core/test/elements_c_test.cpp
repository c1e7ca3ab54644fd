// Single elements of C arrays, and the sparse arrays that exist for them.
#include <map>

#include "kestrix2/core/legacy.hpp"
#include "test.hpp"

using namespace kx;
using namespace kx::test;

namespace {

// Releases the C structure through the library's deleter, also when a failed ASSERT returns from
// the test early.
template <class T>
using Owner = std::unique_ptr<T, DefaultDeleter<T>>;

KxScalar scalar(double a, double b = 0, double c = 0, double d = 0) { return {{a, b, c, d}}; }

// Compares four values whatever the number of channels, so those past the last channel have to be
// 0.
bool equal(const KxScalar& a, const Vec4d& b) { return Vec4d(a.val) == b; }

// The values of a pixel of at most four channels.
Vec4d valuesOf(const Mat& m, int i, int j) {
    Mat pixel;
    m(Rect(j, i, 1, 1)).convertTo(pixel, KX_64F);
    Vec4d values;
    // Copies just the channels there are: a KX_8UC3 pixel has become 24 bytes of doubles, and the
    // fourth value stays 0. More than four channels would write past the end of values.
    std::memcpy(values.val, pixel.data, pixel.elemSize());
    return values;
}

}  // namespace

// Builds four headers for the same 3 by 4 region and checks that addresses, reads, writes and
// errors agree with Mat for each of them.
TEST(ElementsC, OfEveryKindOfArray) {
    for (int type : {KX_8UC3, KX_8SC1, KX_16UC2, KX_16SC4, KX_32SC1, KX_32FC3, KX_64FC2}) {
        // The view starts at column 1 and row 2 of a larger array, so its rows have gaps between
        // them and a wrong step or offset gives a wrong address.
        Mat pixels = Mat(6, 7, type), view = pixels(Rect(1, 2, 4, 3));
        for (int i = 0; i < 42; i++) pixels(Rect(i % 7, i / 7, 1, 1)) = Scalar(i - 5, 3 * i, 100 - i, 7);
        KxMat mat, packed;
        KxMatND nd = kxMatND(view);
        kxInitMatHeader(&mat, 3, 4, type, view.data, int(view.step[0]));
        Mat copy = view.clone();
        // The clone has no gaps between its rows, which is the case that a step of 0 stands for
        // here. It owns separate pixels, while the other three headers share those of the view.
        kxInitMatHeader(&packed, 3, 4, type, copy.data, 0);
        ZebImage image = kxZebImage(pixels);
        // No channel selected, then x 1, y 2, width 4 and height 3, the same rectangle as the
        // view. The image refers to this structure, so it has to stay alive through the loop.
        ZebROI roi{0, 1, 2, 4, 3};
        image.roi = &roi;
        for (KxArr* const arr : std::initializer_list<KxArr*>{&mat, &packed, &nd, &image}) {
            const Mat m = kxarrToMat(arr);
            int found;
            for (int i = 0; i < 3; i++)
                for (int j = 0; j < 4; j++) {
                    // The linear index counts by the region's own width and not by the step: row
                    // 1, column 2 is element 6.
                    const int idx[] = {i, j}, k = i * 4 + j;
                    ASSERT_EQ(kxPtr2D(arr, i, j, &found), m.ptr(i, j));
                    ASSERT_EQ(found, type);
                    ASSERT_TRUE(kxPtr1D(arr, k, nullptr) == m.ptr(i, j) &&
                                kxPtrND(arr, idx, nullptr, 1, nullptr) == m.ptr(i, j));
                    const Vec4d expected = valuesOf(m, i, j);
                    ASSERT_TRUE(equal(kxGet1D(arr, k), expected) && equal(kxGet2D(arr, i, j), expected) &&
                                equal(kxGetND(arr, idx), expected));
                }
            kxSet2D(arr, 1, 2, scalar(2.5, -3.5, 1e9, 1));
            // A Mat filled with the same scalar gives the expected rounding and saturation for the
            // type, so no table per depth is needed.
            Mat expected(1, 1, type, Scalar(2.5, -3.5, 1e9, 1));
            EXPECT_TRUE(equal(kxGet2D(arr, 1, 2), valuesOf(expected, 0, 0)));
            const int idx[] = {1, 2};
            kxClearND(arr, idx);
            EXPECT_TRUE(equal(kxGet2D(arr, 1, 2), Vec4d()));
            // The points hold row and column in x and y. Row 3 and column 4 are the first ones
            // past the end.
            for (const Point& p : {Point(3, 0), Point(0, 4), Point(-1, 0), Point(0, -1)})
                EXPECT_ERROR(-211, "index is out of range", kxGet2D(arr, p.x, p.y));
            for (int k : {-1, 12, INT_MAX}) EXPECT_ERROR(-211, "index is out of range", kxGet1D(arr, k));
            if (KX_MAT_CN(type) == 1) {
                // Both single-channel types in the list are signed integers, and -3.5 is rounded
                // to the even neighbour -4. Linear index 1 is the same element as row 0, column 1.
                kxSetReal2D(arr, 0, 1, -3.5);
                EXPECT_EQ(kxGetReal1D(arr, 1), -4);
                continue;
            }
            EXPECT_ERROR(-15, "kxGetReal* support only single-channel arrays", kxGetReal2D(arr, 0, 0));
            EXPECT_ERROR(-15, "kxSetReal* support only single-channel arrays", kxSetReal1D(arr, 0, 1));
        }
    }
    // A null pointer and a header with neither columns nor data are refused alike. The header is
    // created in the list, so the loop has to delete it, through its real type as KxArr does not
    // tell it.
    for (KxArr* const arr :
         std::initializer_list<KxArr*>{nullptr, kxInitMatHeader(new KxMat, 2, 0, KX_8U, nullptr, 0)}) {
        EXPECT_ERROR(-5, "unrecognized or unsupported array type", kxGet2D(arr, 0, 0));
        delete static_cast<KxMat*>(arr);
    }
    KxScalar value;
    uchar pixel;
    EXPECT_ERROR(-27, "", kxScalarToRawData(nullptr, &pixel, KX_8U, 0));
    EXPECT_ERROR(-27, "", kxScalarToRawData(&value, nullptr, KX_8U, 0));
    EXPECT_ERROR(-27, "", kxRawDataToScalar(nullptr, KX_8U, &value));
    EXPECT_ERROR(-27, "", kxRawDataToScalar(&pixel, KX_8U, nullptr));
}

TEST(ElementsC, OfPlanarImages) {
    Mat planes = noise({3 * 4, 8}, KX_8U);
    // The header covers the first 4 of 12 rows. Changing the channels and the order by hand makes
    // the rest the second and third planes.
    ZebImage image = kxZebImage(planes.rowRange(0, 4));
    image.channels = 3;
    image.dataOrder = 1;
    EXPECT_EQ(kxPtr2D(&image, 1, 2, nullptr), planes.ptr(1, 2));
    ZebROI roi{3, 1, 1, 5, 3};
    image.roi = &roi;
    int type;
    // Channel 3 selects the plane that starts at row 8. The offsets of the region add 1 to row 2
    // and 1 to column 4, which gives row 11, column 5.
    EXPECT_EQ(kxPtr2D(&image, 2, 4, &type), planes.ptr(8 + 3, 5));
    EXPECT_EQ(type, KX_8UC1);
    roi.coi = 0;
    EXPECT_ERROR(-24, "COI must be non-null in case of planar images", kxPtr2D(&image, 0, 0, nullptr));
}

// Applies random operations to a sparse array and to a std::map, which must agree after each step,
// and then compares copies made in different ways.
TEST(SparseC, SurvivesEveryMixOfOperations) {
    for (int type : {KX_32FC1, KX_8UC3, KX_64FC4}) {
        std::mt19937 random(type);
        const int sizes[] = {40, 30, 20};
        const Owner<KxSparseMat> mat(kxCreateSparseMat(3, sizes, type));
        std::map<std::vector<int>, double> model;
        for (int step = 0; step < 40000; step++) {
            const std::vector<int> idx = {int(random() % 40), int(random() % 30), int(random() % 20)};
            const bool known = model.count(idx);
            // Values below 100 fit each of the types exactly. A stored 0 still counts as an
            // element, in the array as in the map.
            const double value = step % 100;
            switch (random() % 6) {
                case 0:
                    kxClearND(mat.get(), idx.data());
                    model.erase(idx);
                    break;
                case 1:
                    // Reading an absent element must not create it, which the count at the end of
                    // the step checks. The condition keeps model[idx] from adding one to the map.
                    ASSERT_EQ(kxGet3D(mat.get(), idx[0], idx[1], idx[2]).val[0], known ? model[idx] : 0);
                    break;
                case 2: {
                    // Asking for a pointer does create an absent element, filled with zeros, and
                    // the bare model[idx] below does the same to the map while leaving a known
                    // value alone.
                    const uchar* const p = kxPtr3D(mat.get(), idx[0], idx[1], idx[2], nullptr);
                    ASSERT_TRUE(known || std::all_of(p, p + KX_ELEM_SIZE(type), [](uchar b) { return b == 0; }));
                    model[idx];
                    break;
                }
                default:
                    kxSetND(mat.get(), idx.data(), scalar(value));
                    model[idx] = value;
            }
            ASSERT_EQ(mat->nodeSet->active_count, int(model.size()));
        }
        // Makes sure that the run has covered a table with more than 1024 places.
        EXPECT_GT(mat->hashSize, 1024);
        const Owner<KxSparseMat> clone(kxCloneSparseMat(mat.get()));
        SparseMat sparse;
        clone->copyToSparseMat(sparse);
        const Owner<KxSparseMat> back(kxCreateSparseMat(sparse));
        for (const KxSparseMat* m : {mat.get(), clone.get(), back.get()}) {
            KxSparseMatIterator it;
            size_t count = 0;
            for (KxSparseNode* node = kxInitSparseMatIterator(m, &it); node; node = kxNextSparseNode(&it), count++) {
                // Indices and value lie in the node's own memory, at offsets that the array's
                // header holds.
                const int* const idx = reinterpret_cast<int*>(reinterpret_cast<uchar*>(node) + m->indexOffset);
                KxScalar value;
                kxRawDataToScalar(reinterpret_cast<uchar*>(node) + m->valueOffset, type, &value);
                const auto known = model.find({idx, idx + 3});
                ASSERT_TRUE(known != model.end() && known->second == value.val[0]);
            }
            // The lookup above finds strays and wrong values, and the count finds lost elements.
            EXPECT_EQ(count, model.size());
        }
    }
}

TEST(SparseC, LayoutAndErrors) {
    const int sizes[] = {3, 5}, wide[] = {2, 2}, none[] = {2, 0};
    const Owner<KxSparseMat> mat(kxCreateSparseMat(2, sizes, KX_32F));
    // The two indices take 8 bytes from offset 20 and end at 28, and the node size comes to 32.
    EXPECT_TRUE(mat->indexOffset == 20 && mat->nodeSet->elem_size == 32);
    EXPECT_EQ(kxGetReal2D(mat.get(), 1, 2), 0);
    EXPECT_EQ(mat->nodeSet->active_count, 0);
    KxSparseMatIterator it;
    EXPECT_FALSE(kxInitSparseMatIterator(mat.get(), &it) || kxNextSparseNode(&it));
    // Linear index 7 in rows of 5 is row 1, column 2.
    kxSetReal1D(mat.get(), 7, 9);
    EXPECT_EQ(kxGetReal2D(mat.get(), 1, 2), 9);
    // The hash of indices 1 and 2 worked out by hand, 1 times the multiplier plus 2. The lookup
    // finds the element under it without creating one.
    unsigned hash = 0x5BD1E995 + 2;
    const int idx[] = {1, 2}, outside[] = {3, 0};
    EXPECT_EQ(*reinterpret_cast<float*>(kxPtrND(mat.get(), idx, nullptr, 0, &hash)), 9);
    constexpr const char* range = "One of indices is out of range";
    EXPECT_ERROR(-211, range, kxPtrND(mat.get(), outside, nullptr, -1, &hash));
    // The array has 3 * 5 elements, so 15 is the first index past the end.
    EXPECT_ERROR(-211, range, kxSetReal1D(mat.get(), 15, 1));
    EXPECT_ERROR(-211, range, kxClearND(mat.get(), outside));
    EXPECT_EQ(mat->nodeSet->active_count, 1);

    const int cube[] = {2, 2, 2};
    const Owner<KxSparseMat> deep(kxCreateSparseMat(3, cube, KX_8UC(5)));
    EXPECT_ERROR(-215, "((KxSparseMat*)arr)->dims == 2", kxPtr2D(deep.get(), 0, 0, nullptr));
    EXPECT_ERROR(-215, "((KxSparseMat*)arr)->dims <= 2", kxGet2D(deep.get(), 0, 0));
    EXPECT_ERROR(-211, "The number of channels must be 1, 2, 3 or 4", kxSet3D(deep.get(), 0, 0, 0, scalar(1)));
    // The refused write must not leave an empty element behind.
    EXPECT_EQ(deep->nodeSet->active_count, 0);
    EXPECT_ERROR(-201, "one of dimesion sizes is non-positive", kxCreateSparseMat(2, none, KX_8U));
    const Owner<KxSparseMat> large(kxCreateSparseMat(2, wide, KX_64FC(512)));  // wider than the usual memory block
    EXPECT_TRUE(kxPtr2D(large.get(), 1, 1, nullptr));
}
