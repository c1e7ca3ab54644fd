// Pixels for callers from C.
#include "core/src/copying/kernels.hpp"
#include "kestrix2/core/copy.hpp"
#include "kestrix2/core/core_c.h"

using namespace kx;

// A KxScalar holds four values, so an element of more channels has no counterpart.
static void checkPixelType(int type, const char* self) {
    KX_RequireIn(self, KX_MAT_CN(type) <= 4, Error::OutOfRange, "The number of channels must be 1, 2, 3 or 4");
    KX_RequireIn(self, KX_MAT_DEPTH(type) != KX_16F, Error::BadDepth, "");
}

void kxScalarToRawData(const KxScalar* scalar, void* data, int type, int extendTo12) {
    checkPixelType(type, __func__);
    const double* const v = scalar->val;
    scalarToRawData(Scalar(v[0], v[1], v[2], v[3]), data, type, extendTo12 ? 12 : 0);
}

void kxRawDataToScalar(const void* data, int type, KxScalar* scalar) {
    checkPixelType(type, __func__);
    *scalar = {};
    // The element is converted as one row whose width is its channel count, directly into the four
    // doubles. They were cleared before, so channels that the type lacks read as 0.
    getConvertFunc(KX_MAT_DEPTH(type), KX_64F)(static_cast<const uchar*>(data), 0, nullptr, 0,
                                               reinterpret_cast<uchar*>(scalar->val), 0, KX_MAT_CN(type), 1, nullptr);
}
