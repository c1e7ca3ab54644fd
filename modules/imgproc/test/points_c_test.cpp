// Points of C callers.
#include "kestrix2/core/legacy.hpp"
#include "kestrix2/imgproc/imgproc_c.h"
#include "test.hpp"

using namespace kx;
using namespace kx::test;

TEST(PointsC, MatricesAsSequences) {
    // One row of five pairs and five rows of two numbers lie in the same memory, so both must give
    // the same sequence.
    const Mat points = noise({1, 5}, KX_32SC2), columns = points.reshape(1, 5), wide = noise({2, 3}, KX_32FC2);
    const auto headerOf = [](const Mat& m, KxMat* header) {
        return kxInitMatHeader(header, m.rows, m.cols, m.type(), m.data, int(m.step[0]));
    };
    KxMat mat;
    KxContour contour;
    KxSeqBlock block;
    for (const Mat& m : {points, columns}) {
        const KxSeq* const seq = kxPointSeqFromMat(0x5000, headerOf(m, &mat), &contour, &block);
        EXPECT_TRUE(seq == &contour && seq->flags == int(0x42995000 | KX_32SC2) && seq->header_size == 128);
        // The fifth element is found at the matrix's own address: the sequence borrows the
        // elements, and the matrix has to outlive it.
        EXPECT_TRUE(same(kxarrToMat(seq), points.reshape(2, 5)) && kxGetSeqElem(seq, 4) == points.ptr(0, 4));
    }
    EXPECT_ERROR(-5, "The matrix converted to point sequence must be 1-dimensional and continuous",
                 kxPointSeqFromMat(0, headerOf(wide, &mat), &contour, &block));
    // One column, but its two elements lie a whole row apart, so it is not continuous.
    EXPECT_ERROR(-5, "The matrix converted to point sequence must be 1-dimensional and continuous",
                 kxPointSeqFromMat(0, headerOf(wide.col(1), &mat), &contour, &block));
    // The shape would do here; the 64-bit elements are what is refused.
    EXPECT_ERROR(-210, "The matrix can not be converted to point sequence because of inappropriate element type",
                 kxPointSeqFromMat(0, headerOf(noise({1, 3}, KX_64FC2), &mat), &contour, &block));
}
