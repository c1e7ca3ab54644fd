/*
 * Holds copies and fills, masked or not, against a plain model that works byte by byte, and checks
 * how scalars become elements. Noise with equal arguments has equal contents, so a test gets the
 * state before an operation by asking for the same noise again. The model, replaceSelected, then
 * changes that second array, and whole arrays are compared, so a write outside a view shows up as
 * well.
 */
#include "kestrix2/core/copy.hpp"

#include "kestrix2/core/core_c.h"
#include "test.hpp"

using namespace kx;
using namespace kx::test;

namespace {

// Elements from 1 byte to 4096 (512 doubles), among them odd sizes such as 3, 5 and 300 that fit
// no machine word.
const int types[] = {KX_8UC1,  KX_16SC1, KX_8UC3,  KX_32FC1, KX_8UC(5),   KX_16UC3,    KX_32FC2,
                     KX_32SC3, KX_64FC2, KX_64FC3, KX_64FC4, KX_8UC(300), KX_64FC(512)};
const std::vector<int> shapes[] = {{3, 3}, {4, 75}, {67, 3}, {4, 5, 41}};

// Half of it selects, with any byte but 0.
Mat noiseMask(const std::vector<int>& sizes, int cn) {
    // The odd bytes are cleared, so those that select are even, from 2 to 254: code that looks for
    // 1 or 255 would fail. The seed is fixed, so a second call with the same arguments gives the
    // same mask.
    Mat m = noise(sizes, KX_8UC(cn), 7);
    for (size_t i = 0; i < m.total() * cn; i++)
        if (m.data[i] % 2) m.data[i] = 0;
    return m;
}

// What a masked operation does, a byte of the mask at a time: `value(i)` is the new element i.
template <class F>
void replaceSelected(const Mat& dst, const Mat& mask, F value) {
    // The bytes that one channel of the mask decides on. For KX_16UC3 with its 6 bytes that is 6
    // with a mask of one channel and 2 with a mask of three.
    const size_t unit = dst.elemSize() / mask.channels();
    for (size_t i = 0; i < dst.total(); i++)
        for (int k = 0; k < mask.channels(); k++)
            if (element(mask, i)[k]) std::memcpy(element(dst, i) + k * unit, value(i) + k * unit, unit);
}

}  // namespace

// Views of every element size: what lies around them and what the mask leaves out must not change.
TEST(Copy, CopiesAndFillsViews) {
    for (int type : types)
        for (const auto& sizes : shapes) {
            SCOPED_TRACE(testing::Message() << "type " << type << ", " << sizes.size() << " x " << sizes[1]);
            const int cn = KX_MAT_CN(type);
            const Mat src = inner(noise(sizes, type, 1)), all(src.dims, src.size.p, KX_8U, Scalar(1));
            // One element as a row of cn single values, so number.data can be copied as it is and
            // more than the four values of a Scalar are possible.
            Mat number = noise({1, cn}, KX_MAT_DEPTH(type), 3), copied, filled, expected;
            if (KX_MAT_DEPTH(type) >= KX_32F)
                number = Scalar(-2.5);  // noise may hold a NaN, which can change on its way

            // The model needs a real mask, while the call may get noArray(), hence two parameters.
            // inner() gives a view into the array just assigned, so the comparisons below see its
            // surroundings too.
            const auto check = [&](const Mat& mask, InputArray argument) {
                src.copyTo(inner(copied = noise(sizes, type, 2)), argument);
                replaceSelected(inner(expected = noise(sizes, type, 2)), mask,
                                [&](size_t i) { return element(src, i); });
                EXPECT_TRUE(same(copied, expected));
                inner(filled = noise(sizes, type, 2)).setTo(number, argument);
                replaceSelected(inner(expected = noise(sizes, type, 2)), mask, [&](size_t) { return number.data; });
                EXPECT_TRUE(same(filled, expected));
            };
            check(all, noArray());
            check(all, all);
            for (int maskCn : {1, cn}) {
                const Mat mask = inner(noiseMask(sizes, maskCn));
                check(mask, mask);
            }
        }
}

TEST(Copy, CreatesWhatItNeeds) {
    const Mat column = noise({5, 1}, KX_16SC1), image = noise({6, 7}, KX_8UC3);
    std::vector<short> vector;
    column.copyTo(vector);
    EXPECT_EQ(0, std::memcmp(vector.data(), column.data, 10));

    // With 6 columns instead of 7, dst can't be reused, so its noise must not shine through where
    // the mask is 0.
    Mat mask(6, 7, KX_8U, Scalar(0)), dst = noise({6, 6}, KX_8UC3);
    mask.at<uchar>(2, 3) = 9;
    image.copyTo(dst, mask);  // into a new array: zeros where nothing is selected
    Mat expected(6, 7, KX_8UC3, Scalar(0));
    expected.at<Vec3b>(2, 3) = image.at<Vec3b>(2, 3);
    EXPECT_TRUE(same(dst, expected));
    image.copyTo(mask, mask);  // the mask itself becomes the copy
    EXPECT_TRUE(same(mask, expected));

    UMat device(9, 9, KX_8UC3);
    device.getMat(WRITE_ACCESS).setTo(1);
    const UMat part = device(Rect(1, 2, 7, 6));
    image.copyTo(part);
    EXPECT_TRUE(same(device.getMat(READ_ACCESS)(Rect(1, 2, 7, 6)), image));
    EXPECT_EQ(device.getMat(READ_ACCESS).at<Vec3b>(1, 1), Vec3b(1, 1, 1));

    Mat_<float> numbers;
    Mat_<int>({{3, -4}}).copyTo(numbers);
    EXPECT_TRUE(same(numbers, Mat_<float>({{3, -4}})));
    Mat().copyTo(dst);
    EXPECT_TRUE(dst.empty());
}

TEST(Copy, OverlappingViews) {
    const std::vector<int> sizes = {20, 50};
    for (const Point shift : {Point(1, 0), Point(0, 1), Point(2, 3)})
        for (bool back : {false, true}) {
            // Swapping the two rectangles moves the data once towards higher and once towards
            // lower addresses. A copy in one fixed direction would overwrite pixels it has yet to
            // read in one of the cases.
            const Rect a(0, 0, 40, 15), b = a + shift, &from = back ? b : a, &to = back ? a : b;
            const Mat before = noise(sizes, KX_8UC3), mask = noiseMask({15, 40}, 1);
            Mat m = noise(sizes, KX_8UC3), masked = noise(sizes, KX_8UC3), expected = noise(sizes, KX_8UC3);
            m(from).copyTo(m(to));
            EXPECT_TRUE(same(m(to), before(from)));
            masked(from).copyTo(masked(to), mask);
            replaceSelected(expected(to), mask, [&](size_t i) { return element(before(from), i); });
            EXPECT_TRUE(same(masked, expected));
        }
    Mat m = noiseMask(sizes, 1);
    m.setTo(5, m);
    for (size_t i = 0; i < m.total(); i++) EXPECT_EQ(m.data[i], noiseMask(sizes, 1).data[i] ? 5 : 0);
}

TEST(Copy, ScalarsAsElements) {
    EXPECT_TRUE(same(Mat(2, 3, KX_8UC3, Scalar(300, -5, 2.5, 7)), Mat_<Vec3b>(2, 3, Vec3b(255, 0, 2))));
    // 3e9 is beyond a 32-bit int, so a detour through int without saturation would give wrong
    // bytes.
    EXPECT_TRUE(same(Mat(1, 1, KX_8UC2, Scalar(3e9, -3e9)), Mat_<Vec2b>(1, 1, Vec2b(255, 0))));
    EXPECT_TRUE(std::signbit(Mat(1, 1, KX_32F, Scalar(-0.0)).at<float>(0, 0)));
    Mat five(3, 3, KX_16SC(5));
    // Zeros fit five channels although a Scalar has four values; the 1 below is refused.
    five = Scalar();
    EXPECT_EQ(five.ptr<short>(2)[14], 0);
    EXPECT_ERROR(-215, "cn <= 4", five = Scalar(1));

    ushort out[6] = {0, 0, 0, 0, 0, 9};
    // The 5 counts single values, not elements of two channels: 1, 2, 1, 2, 1 are written and the
    // 9 behind them stays.
    scalarToRawData(Scalar(1, 2, 3, 4), out, KX_16UC2, 5);
    EXPECT_EQ(std::vector<ushort>(out, out + 6), (std::vector<ushort>{1, 2, 1, 2, 1, 9}));

    Mat three(2, 2, KX_8UC3);
    EXPECT_TRUE(same(three.setTo(7), Mat_<Vec3b>(2, 2, Vec3b(7, 7, 7))));
    EXPECT_TRUE(same(three.setTo(Vec3d(1, 2, 3)), Mat_<Vec3b>(2, 2, Vec3b(1, 2, 3))));
}

TEST(Scalar, PacksAndUnpacksForC) {
    const KxScalar scalar{{1, 2, 3.5, 300}};
    uchar bytes[12];
    kxScalarToRawData(&scalar, bytes, KX_8UC3, true);
    // Three channels repeat over the 12 bytes. 3.5 rounds to the even 4, and the 300 belongs to no
    // channel.
    for (int i = 0; i < 12; i++) EXPECT_EQ(bytes[i], i % 3 == 2 ? 4 : i % 3 + 1);
    const int element[] = {7, -8};
    KxScalar back;
    kxRawDataToScalar(element, KX_32SC2, &back);
    EXPECT_EQ(Vec4d(back.val), Vec4d(7, -8, 0, 0));
    EXPECT_ERROR(-211, "The number of channels must be 1, 2, 3 or 4", kxRawDataToScalar(element, KX_8UC(5), &back));
    EXPECT_ERROR(-17, "", kxScalarToRawData(&scalar, bytes, KX_16F, 0));
}

TEST(Copy, RefusesBadArguments) {
    Mat m = noise({4, 4}, KX_8UC3), dst;
    Mat_<float> gray;
    EXPECT_ERROR(-215, "channels() == KX_MAT_CN(dtype)", m.copyTo(gray));
    EXPECT_ERROR(-215, "mask.depth() == KX_8U && (mcn == 1 || mcn == cn)", m.copyTo(dst, noise({4, 4}, KX_8UC2)));
    EXPECT_ERROR(-215, "size() == mask.size()", m.copyTo(dst, noise({4, 5}, KX_8U)));
    EXPECT_ERROR(-215, "A.size == arrays[i0]->size", noise({2, 3, 4}, KX_8U).copyTo(dst, noise({2, 3, 5}, KX_8U)));
    // The refused copies have to fail before they create their output.
    EXPECT_TRUE(dst.empty());
    EXPECT_ERROR(-215, "checkScalar(value, type(), _value.kind(), _InputArray::MAT )", m.setTo(Vec2d(1, 2)));
    EXPECT_ERROR(-215, "mask.empty() || (mask.depth() == KX_8U && (mcn == 1 || mcn == cn) && size == mask.size)",
                 m.setTo(1, noise({4, 4}, KX_16U)));
    EXPECT_TRUE(same(m, noise({4, 4}, KX_8UC3)));
}
