// Device-side arrays: their operations and the locks on their buffers.
#include <thread>

#include "test.hpp"

namespace kx {
namespace {

TEST(UMat, CopiesBetweenKindsOfArrays) {
    Mat_<int> host{{1, 2, 3}, {4, 5, 6}};
    UMat device, view;
    host.copyTo(device);
    // Columns 1 and 2 of both rows, {2, 3} over {5, 6}, so its last element is the 6 checked
    // below.
    UMat part = device(Rect(1, 0, 2, 2));
    part.copyTo(view);  // record to record
    EXPECT_EQ(view.getMat(READ_ACCESS).at<int>(1, 1), 6);
    part.copyTo(part);
    // The mask picks the view's two diagonal elements, which are (0, 1) and (1, 2) of the device
    // array; the 5 at (1, 1) has to stay.
    part.setTo(9, Mat_<uchar>{{1, 0}, {0, 1}});
    Mat result;
    device.copyTo(result);
    EXPECT_EQ(result.at<int>(0, 1), 9);
    EXPECT_EQ(result.at<int>(1, 1), 5);
    EXPECT_EQ(result.at<int>(1, 2), 9);
    std::vector<int> column;
    device.col(2).copyTo(column);
    EXPECT_EQ(column, (std::vector<int>{3, 9}));
    Mat_<double> wide;
    device.copyTo(wide);
    EXPECT_EQ(wide(0, 0), 1.0);
    UMat().copyTo(result);
    EXPECT_TRUE(result.empty());
    EXPECT_EQ(UMat::ones(2, 2, KX_8UC3).getMat(READ_ACCESS).at<Vec3b>(1, 1), Vec3b(1, 0, 0));
    EXPECT_EQ(UMat::diag(device.row(0)).getMat(READ_ACCESS).at<int>(2, 2), 3);
    EXPECT_EQ(device.t().getMat(READ_ACCESS).at<int>(2, 0), 3);
    EXPECT_ERROR(-215, "m.sameSize(*this) && m.type() == type()", device.dot(part));
    const Mat unit = UMat::eye(2, 3, KX_8UC2).getMat(READ_ACCESS);
    EXPECT_EQ(unit.at<Vec2b>(1, 1), Vec2b(1, 0));
    EXPECT_EQ(unit.at<Vec2b>(1, 2), Vec2b());
}

TEST(UMat, CopiesViewsThatStartBetweenTheirElements) {
    const UMat whole(3, 3, KX_32S, Scalar(0)), view = whole.rowRange(1, 3).reshape(2, 3);  // pairs, from the fourth on
    // The view starts 12 bytes in, no multiple of its 8-byte element, so an offset counted in
    // whole elements would miss it.
    Mat(3, 1, KX_32SC2, Scalar(7, 8)).copyTo(view);
    const Mat expected = Mat_<int>{{0, 0, 0}, {7, 8, 7}, {8, 7, 8}};
    EXPECT_TRUE(test::same(whole.getMat(READ_ACCESS), expected));
    EXPECT_TRUE(test::same(view.clone().getMat(READ_ACCESS), Mat(3, 1, KX_32SC2, Scalar(7, 8))));
}

TEST(UMat, CopiesWithinOneBuffer) {
    const Mat_<int> host{{0, 1, 2}, {3, 4, 5}, {6, 7, 8}};
    UMat device = host.clone().getUMat(READ_ACCESS | WRITE_ACCESS);
    const Mat view = device.getMat(READ_ACCESS);
    // Copying from the top row down would put 0 at (2, 0), because row 1 would already hold row 0
    // when it is read.
    device.rowRange(0, 2).copyTo(device.rowRange(1, 3));
    EXPECT_EQ(view.at<int>(2, 0), 3) << "a row is read before it is overwritten";
    device.col(0).copyTo(device.diag());  // from the same first element on
    EXPECT_EQ(view.at<int>(2, 2), 3);
    // Row 1 is now {0, 0, 2}; had row 0 been written over it first, (2, 1) would be 1.
    device.rowRange(0, 2).copyTo(view.rowRange(1, 3));
    EXPECT_EQ(view.at<int>(2, 1), 0);
}

TEST(UMatData, LocksOnceAThread) {
    UMat a(2, 2, KX_8U), b(2, 2, KX_8U);
    {
        // While this lock is held, the thread may name the same buffers again in either order, but
        // may not add another, not even beside one it holds.
        const UMatDataAutoLock outer(a.u, b.u);
        { const UMatDataAutoLock again(b.u, a.u), one(a.u); }
        UMat c(2, 2, KX_8U);
        EXPECT_ERROR(-215, "usage_count == 0", UMatDataAutoLock(c.u));
        EXPECT_ERROR(-215, "usage_count == 0", UMatDataAutoLock(a.u, c.u));
    }
    int inside = 0;
    std::thread threads[4];
    for (int t = 0; t < 4; t++)
        threads[t] = std::thread([&, t] {
            // Odd and even threads name the buffers in opposite order, which could deadlock if
            // they were locked as named. The counter is a plain int, so overlapping threads could
            // lose steps and end below 4 * 2000 = 8000.
            for (int i = 0; i < 2000; i++) {
                const UMatDataAutoLock lock(t % 2 ? a.u : b.u, t % 2 ? b.u : a.u);
                inside++;
            }
        });
    for (std::thread& t : threads) t.join();
    EXPECT_EQ(inside, 8000);
}

}  // namespace
}  // namespace kx
