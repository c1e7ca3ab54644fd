// Conversion of raw buffers. Nothing is checked; a length of 0 or less does nothing.
#pragma once

#include "kestrix2/core/types.hpp"

namespace kx {

namespace hal_baseline {
struct v_int32x4;  // names the vector unit that a kernel was built for
}

// Rows of doubles to an integer depth: width values each, steps in bytes. In a row of 8 or more, halves are rounded
// away from zero, in a shorter one to the even integer.
template <class S, class D, class V>
void cvt_(const S* src, size_t sstep, D* dst, size_t dstep, Size2i size);

#define KX_CVT(D) \
    extern template KX_API void cvt_<double, D, hal_baseline::v_int32x4>(const double*, size_t, D*, size_t, Size2i)
KX_CVT(uchar);
KX_CVT(schar);
KX_CVT(ushort);
KX_CVT(short);
KX_CVT(int);
#undef KX_CVT

namespace hal {

// To and from half precision, rounded to the nearest value, halves to the even one.
KX_API void cvt16f32f(const float16_t* src, float* dst, int len);
KX_API void cvt32f16f(const float* src, float16_t* dst, int len);

// arr[i] += scaleBiasPairs[2 * i + 1]: shifts random numbers that have been scaled already.
KX_API void addRNGBias32f(float* arr, const float* scaleBiasPairs, int len);
KX_API void addRNGBias64f(double* arr, const double* scaleBiasPairs, int len);

}  // namespace hal
}  // namespace kx
