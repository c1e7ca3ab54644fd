/*
 * Moves channels between arrays with split, merge, extractChannel, insertChannel and mixChannels,
 * and compares them byte by byte with the channels they came from. Many inputs are views into a
 * larger array of noise, so a write outside the view shows up in its frame. Two arrays made with
 * the same seed are equal, which gives the tests an untouched copy to compare with. Later tests
 * let outputs share memory with inputs and check that refused calls change nothing.
 */
#include "kestrix2/core/channels.hpp"

#include "test.hpp"

using namespace kx;
using namespace kx::test;

namespace {

// Small, wide and three-dimensional arrays; inner() takes the frame off before they are used.
const std::vector<int> shapes[] = {{3, 3}, {4, 75}, {4, 5, 41}};

// Channel k of element i.
uchar* value(const Mat& m, size_t i, int k) { return element(m, i) + k * m.elemSize1(); }

// Whether channel k of `a` holds the same numbers as channel j of `b`.
bool sameChannel(const Mat& a, int k, const Mat& b, int j) {
    for (size_t i = 0; i < a.total(); i++)
        if (std::memcmp(value(a, i, k), value(b, i, j), a.elemSize1()) != 0) return false;
    // Equal contents are not enough: arrays with different numbers of elements are not the same
    // channel.
    return a.total() == b.total();
}

}  // namespace

TEST(Channels, SplitAndMergeViews) {
    // The depths have elements of 1, 2, 4 and 8 bytes. 512 channels is the most a type can have;
    // 513 are refused below.
    for (int depth : {KX_8U, KX_16F, KX_32S, KX_64F})
        for (int cn : {1, 2, 3, 4, 5, 6, 11, 512})
            for (const auto& sizes : shapes) {
                SCOPED_TRACE(testing::Message() << "depth " << depth << ", " << cn << " channels, " << sizes[1]);
                const Mat src = inner(noise(sizes, KX_MAKETYPE(depth, cn)));
                std::vector<Mat> planes;
                split(src, planes);
                ASSERT_EQ(planes.size(), size_t(cn));
                for (int k = 0; k < cn; k++) ASSERT_TRUE(sameChannel(planes[k], 0, src, k));

                // Both start out equal. Once the source is copied into the inside of one, the
                // other must match it after the merge, frame included.
                const Mat dst = noise(sizes, src.type(), 2), expected = noise(sizes, src.type(), 2);
                src.copyTo(inner(expected));
                merge(planes, inner(dst));
                EXPECT_TRUE(same(dst, expected));

                Mat last;
                extractChannel(src, last, cn - 1);
                EXPECT_TRUE(same(last, planes[cn - 1]));
                // Plane 0 goes into the last channel and is then replaced by the right one. The
                // final comparison of whole arrays shows that neither step disturbed the other
                // channels.
                insertChannel(planes[0], inner(dst), cn - 1);
                ASSERT_TRUE(sameChannel(inner(dst), cn - 1, src, 0));
                insertChannel(last, inner(dst), cn - 1);
                EXPECT_TRUE(same(dst, expected));
            }
}

TEST(Channels, MergesArraysOfSeveralChannels) {
    const Mat parts[] = {noise({5, 9}, KX_16UC2, 1), noise({5, 9}, KX_16UC1, 2), noise({5, 9}, KX_16UC(5), 3)};
    Mat all;
    merge(parts, 3, all);
    ASSERT_EQ(all.type(), KX_16UC(8));
    // For each channel of the result, the array it comes from and its channel there. The inputs
    // are laid one after the other: 2 + 1 + 5 = 8.
    const int from[8][2] = {{0, 0}, {0, 1}, {1, 0}, {2, 0}, {2, 1}, {2, 2}, {2, 3}, {2, 4}};
    for (int k = 0; k < 8; k++) EXPECT_TRUE(sameChannel(all, k, parts[from[k][0]], from[k][1]));
}

TEST(Channels, InputsMayBeReplaced) {
    const Mat image = noise({5, 9}, KX_8UC3);
    std::vector<Mat> planes(3);
    planes[1] = image;
    // The source is also the second output. It must stay readable until all planes are written,
    // although that output becomes an array of one channel.
    split(planes[1], planes.data());
    for (int k = 0; k < 3; k++) EXPECT_TRUE(sameChannel(planes[k], 0, image, k));
    // Here the output is one of the inputs, and it changes from one channel to three.
    merge(planes, planes[0]);
    EXPECT_TRUE(same(planes[0], image));
    extractChannel(planes[0], planes[0], 2);
    EXPECT_TRUE(same(planes[0], planes[2]));
    // An empty source empties the output and is no error.
    extractChannel(Mat(), planes[0], 0);
    EXPECT_TRUE(planes[0].empty());
}

TEST(Channels, MixesChannelsOfManyArrays) {
    // Channels are numbered through all arrays of a side. Source channels 0 to 2 lie in the first
    // array, 3 in the second and 4 to 9 in the third; destination channels 0 to 3, 4 to 10 and 11.
    const int srcCn[] = {3, 1, 6}, dstCn[] = {4, 7, 1};
    // Pairs of source and destination. For example, 9 to 0 takes channel 5 of the third source to
    // channel 0 of the first destination, and a source of -1 fills the destination with zeros.
    const std::vector<int> fromTo = {0, 2, 9, 0,  3, 11, -1, 3,
                                     5, 4, 5, 10, 2, 7,  1,  7};  // channel 7 twice: the last wins
    for (const auto& sizes : shapes) {
        std::vector<Mat> src, dst, before;
        for (int i = 0; i < 3; i++) {
            src.push_back(inner(noise(sizes, KX_32FC(srcCn[i]), i)));
            dst.push_back(inner(noise(sizes, KX_32FC(dstCn[i]), 9 + i)));
            // Channels that no pair names as a destination must keep their contents, so these are
            // saved first.
            before.push_back(dst[i].clone());
        }
        mixChannels(src, dst, fromTo);
        const Mat zeros(src[0].dims, src[0].size.p, KX_32F, Scalar());
        const auto expect = [&](int i, int k, const Mat& m, int j) { EXPECT_TRUE(sameChannel(dst[i], k, m, j)); };
        expect(0, 0, src[2], 5);
        expect(0, 1, before[0], 1);
        expect(0, 2, src[0], 0);
        expect(0, 3, zeros, 0);
        expect(1, 0, src[2], 1);
        expect(1, 1, before[1], 1);
        expect(1, 2, before[1], 2);
        expect(1, 3, src[0], 1);
        expect(1, 4, before[1], 4);
        expect(1, 5, before[1], 5);
        expect(1, 6, src[2], 1);
        expect(2, 0, src[1], 0);
    }
}

TEST(Channels, MixesInPlace) {
    const std::vector<int> sizes = {30, 50};
    const Mat before = noise(sizes, KX_8UC3);
    Mat m = noise(sizes, KX_8UC3);
    // The first and last channels change places, so neither may be read after the other has
    // overwritten it. Channel 1 is not named and stays, which 2 - k also covers.
    mixChannels(m, m, {0, 2, 2, 0});
    for (int k = 0; k < 3; k++) EXPECT_TRUE(sameChannel(m, k, before, 2 - k));

    m = noise(sizes, KX_8UC3);
    // Two views of one array, a column apart, so source and destination overlap in memory. Channel
    // 0 is read and channel 1 written.
    Mat left = m.colRange(0, 49), right = m.colRange(1, 50);
    mixChannels(left, right, {0, 1});
    EXPECT_TRUE(sameChannel(right, 1, before.colRange(0, 49), 0));

    const std::vector<Mat> twice = {m, m};
    const Mat other = noise(sizes, KX_8UC2, 5);
    // The array stands in the list twice, so its channels have the numbers 0 to 2 and again 3 to
    // 5. Destination 5 is therefore its channel 2.
    mixChannels(other, twice, {0, 0, 1, 5});
    EXPECT_TRUE(sameChannel(m, 0, other, 0));
    EXPECT_TRUE(sameChannel(m, 2, other, 1));
}

TEST(Channels, RefusesBadArguments) {
    const Mat image = noise({4, 4}, KX_8UC3), words = noise({4, 4}, KX_16U);
    Mat dst = noise({4, 4}, KX_8UC3), none;
    const char* const from = "j < nsrcs && src[j].depth() == depth";
    const char* const to = "i1 >= 0 && j < ndsts && dst[j].depth() == depth";
    // The image has channels 0 to 2, so source 3 doesn't exist. The first pair is valid but must
    // not be carried out either.
    EXPECT_ERROR(-215, from, mixChannels(image, dst, {0, 1, 3, 0}));
    EXPECT_ERROR(-215, from, mixChannels(words, dst, {0, 0}));
    EXPECT_ERROR(-215, to, mixChannels(image, dst, {0, 1, 0, 3}));
    // -1 has a meaning as a source only.
    EXPECT_ERROR(-215, to, mixChannels(image, dst, {0, -1}));
    // Destinations have to be there already; mixChannels doesn't allocate them, so an empty one
    // fails the comparison of sizes.
    EXPECT_ERROR(-215, "A.size == arrays[i0]->size", mixChannels(image, none, {0, 0}));
    EXPECT_ERROR(-215, "fromTo.size()%2 == 0 && nsrc > 0 && ndst > 0", mixChannels(image, dst, {0}));
    // None of the refused calls wrote anything, not even their valid pairs.
    EXPECT_TRUE(same(dst, image));
    EXPECT_ERROR(-215, "0 <= coi && coi < cn", extractChannel(image, none, 3));
    EXPECT_ERROR(-215, "_src.sameSize(_dst) && sdepth == ddepth", insertChannel(words, dst, 0));
    EXPECT_ERROR(-215, "0 <= coi && coi < dcn && scn == 1", insertChannel(image, dst, 0));

    std::vector<Mat> list;
    // The element type of these matrices is fixed to short, so they can't take planes of bytes.
    std::vector<Mat_<short>> fixed(1, Mat_<short>(2, 2));
    EXPECT_ERROR(-215, "mv && n > 0", merge(list, dst));
    list = {image, noise({4, 5}, KX_8U)};
    EXPECT_ERROR(-215, "mv[i].size == mv[0].size && mv[i].depth() == depth", merge(list, dst));
    list.assign(513, Mat(2, 2, KX_8U));
    EXPECT_ERROR(-215, "0 < cn && cn <= KX_CN_MAX", merge(list, dst));
    EXPECT_ERROR(-215, "!_mv.fixedType() || _mv.empty() || _mv.type() == m.depth()", split(image, fixed));
    // A vector is cut to no planes at all, while a plain array keeps its length and has its
    // elements emptied.
    split(Mat(), list);
    EXPECT_TRUE(list.empty());
    Mat planes[5];
    split(Mat_<Vec<uchar, 5>>(), planes);
    EXPECT_TRUE(planes[4].empty());
}
