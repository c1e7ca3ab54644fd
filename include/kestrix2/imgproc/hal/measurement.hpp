// Measurements on raw buffers and plain lists of points.
#pragma once

#include "kestrix2/core/types.hpp"

namespace kx {
namespace hal {

// As `kx::integral`, from width x height pixels of `cn` channels to sums that have one more row and column. Steps are
// in bytes; `sqsum` and `tilted` may be null. Refuses combinations of depths that it does not have.
KX_API void integral(int depth, int sdepth, int sqdepth, const uchar* src, size_t srcstep, uchar* sum, size_t sumstep,
                     uchar* sqsum, size_t sqsumstep, uchar* tilted, size_t tstep, int width, int height, int cn);

}  // namespace hal

// The smallest circle around the points 0 to i that goes through point i: a step of `minEnclosingCircle`.
template <class P>
void findSecondPoint(const P* pts, int i, Point2f& center, float& radius);
extern template KX_API void findSecondPoint(const Point* pts, int i, Point2f& center, float& radius);
extern template KX_API void findSecondPoint(const Point2f* pts, int i, Point2f& center, float& radius);

}  // namespace kx

// v, from -256 to 512, clamped to 0..255, at 256 + v.
extern "C" KX_API const uchar ikxSaturate8u_kx[769];
