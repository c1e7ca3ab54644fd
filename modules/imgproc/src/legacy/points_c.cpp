// Points of C callers: matrices read as sequences.
#include "core/src/legacy/arrays_c.hpp"
#include "kestrix2/imgproc/imgproc_c.h"

using namespace kx;

// Presents the points of a matrix as a sequence, using the header and block that the caller
// provides. Two columns of single numbers are first reinterpreted as one column of pairs, then
// type and shape are checked. The matrix's own data pointer goes into the sequence, so the matrix
// must outlive it.
KxSeq* kxPointSeqFromMat(int seqKind, const KxArr* arr, KxSeq* contour, KxSeqBlock* block) {
    KX_Check(arr && contour && block, "arr != 0 && contour_header != 0 && block != 0");
    const KxMat* const mat = asFullMat(arr);
    KX_Require(mat, Error::BadArgument, "Input array is not a valid matrix");
    int type = KX_MAT_TYPE(mat->type), cols = mat->cols;
    // A 100 x 2 matrix of floats becomes 100 x 1 of float pairs, hence 100 points.
    if (KX_MAT_CN(type) == 1 && cols == 2) {  // a coordinate a column
        type = KX_MAKETYPE(type, 2);
        cols = 1;
    }
    KX_Require(type == KX_32SC2 || type == KX_32FC2, Error::UnsupportedFormat,
               "The matrix can not be converted to point sequence because of inappropriate element type");
    KX_Require((mat->rows == 1 || cols == 1) && mat->type & Mat::CONTINUITY_BIT, Error::BadArgument,
               "The matrix converted to point sequence must be 1-dimensional and continuous");
    // Just these bits of seqKind are kept; the element type comes from the matrix.
    constexpr int kindMask = 0x7000;
    return kxMakeSeqHeaderForArray((seqKind & kindMask) | type, sizeof(KxContour), KX_ELEM_SIZE(type), mat->data,
                                   mat->rows * cols, contour, block);
}
