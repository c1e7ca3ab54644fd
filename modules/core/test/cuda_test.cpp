// Headers of the CUDA interface, and the answer of what is not there.
#include "test.hpp"

namespace kx {
namespace {

TEST(GpuMat, CutsAndReshapesHeaders) {
    uchar buffer[400];
    const cuda::GpuMat m(8, 10, KX_8UC4, buffer, 48);
    // The end lies behind the pixels of the last row: seven steps of 48 bytes and 10 * 4 bytes,
    // without the padding.
    EXPECT_EQ(m.datatail - m.data, 7 * 48 + 40);
    cuda::GpuMat view(m, Rect(2, 3, 4, 4));
    EXPECT_EQ(view.data - buffer, 3 * 48 + 8);
    Size whole;
    Point ofs;
    view.locateROI(whole, ofs);
    EXPECT_EQ(whole, Size(10, 8));
    EXPECT_EQ(ofs, Point(2, 3));
    // Growing by 9 on each side stops at the borders of the whole array.
    view.adjustROI(9, 9, 9, 9);
    EXPECT_EQ(view.size(), m.size());
    EXPECT_EQ(view.data, buffer);
    EXPECT_EQ(m.reshape(1).cols, 40);
    EXPECT_ERROR(-13, "The matrix is not continuous, thus its number of rows can not be changed", m.reshape(4, 4));
    EXPECT_EQ(cuda::GpuMat(m, Range(1, 1), Range::all()).size(), Size());
}

TEST(Cuda, SizesOutputs) {
    Mat m(4, 4, KX_32F);
    const uchar* data = m.data;
    cuda::ensureSizeIsEnough(2, 2, KX_32F, m);
    // The smaller size is a view into the 4 x 4 array, so the rows keep their old step and have
    // gaps between them.
    EXPECT_EQ(m.data, data);
    EXPECT_EQ(m.size(), Size(2, 2));
    EXPECT_FALSE(m.isContinuous());
    Mat grown = m;
    grown.resize(3);
    grown.push_back(grown);
    EXPECT_NE(grown.data, data) << "the rows behind belong to the whole array";
    cuda::ensureSizeIsEnough(4, 4, KX_32F, m);
    EXPECT_EQ(m.data, data);
    EXPECT_ERROR(-215, "rows >= 0 && cols >= 0", cuda::ensureSizeIsEnough(-1, 2, KX_32F, m));
    EXPECT_EQ(m.size(), Size(4, 4));
    // 2 x 8 needs the same 16 elements as 4 x 4, so the memory stays and the header changes.
    cuda::createContinuous(2, 8, KX_32F, m);
    EXPECT_EQ(m.data, data);
    EXPECT_EQ(m.size(), Size(8, 2));
    const std::string text = "The library is compiled without CUDA support";
    cuda::GpuMat none;
    EXPECT_ERROR(-216, text, cuda::ensureSizeIsEnough(1, 1, KX_8U, none));
    EXPECT_ERROR(-216, text, cuda::Stream::Null());
    EXPECT_ERROR(-216, text, cuda::DeviceInfo().name());
}

}  // namespace
}  // namespace kx
