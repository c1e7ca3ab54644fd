// Element-wise arithmetic, comparison and bit operations on whole arrays.
//
// Operands are two arrays of one size and channel count, or an array and a scalar: a number for all channels, or a
// `Scalar` with one for each, where `Scalar(2)` is 0 for all but the first. The destination may be an operand. Integers
// saturate unless said otherwise; results that aren't whole are rounded to the nearest integer, halves to either one. A
// mask (8-bit, one channel) leaves out the elements where it is 0: they keep their values, or become 0 in a destination
// that had to be created. Half-precision arrays have to be converted first.
#pragma once

#include "kestrix2/core/proxies.hpp"

namespace kx {

// `dtype` gives the depth of the result. It is needed for arrays of different types.
//
// Sums and differences of 32-bit integers wrap around, absolute ones too.
KX_API void add(InputArray src1, InputArray src2, OutputArray dst, InputArray mask = noArray(), int dtype = -1);
KX_API void subtract(InputArray src1, InputArray src2, OutputArray dst, InputArray mask = noArray(), int dtype = -1);
KX_API void absdiff(InputArray src1, InputArray src2, OutputArray dst);

// src1 * src2 * scale; src1 * scale / src2; scale / src2. Products of two arrays of 32-bit integers wrap around if
// `scale` is 1. Their quotients, and products of other integers into 32S, are as exact as a float.
//
// x / 0 is 0 where all arrays have one integer type and no operand is a scalar, also in the last form. Else it is
// infinity, or its nearest integer, and 0 / 0 is NaN or 0.
KX_API void multiply(InputArray src1, InputArray src2, OutputArray dst, double scale = 1, int dtype = -1);
KX_API void divide(InputArray src1, InputArray src2, OutputArray dst, double scale = 1, int dtype = -1);
KX_API void divide(double scale, InputArray src2, OutputArray dst, int dtype = -1);

// src1 * alpha + src2 * beta + gamma
KX_API void addWeighted(InputArray src1, double alpha, InputArray src2, double beta, double gamma, OutputArray dst,
                        int dtype = -1);

// The smaller and the larger of two values. Of an array of one pixel only the first value counts, for all channels and
// for bits too: a color is a `Scalar`. The overloads keep calls from `std::min` and `std::max`.
KX_API void min(InputArray src1, InputArray src2, OutputArray dst);
KX_API void min(const Mat& src1, const Mat& src2, Mat& dst);
KX_API void min(const UMat& src1, const UMat& src2, UMat& dst);
KX_API void max(InputArray src1, InputArray src2, OutputArray dst);
KX_API void max(const Mat& src1, const Mat& src2, Mat& dst);
KX_API void max(const UMat& src1, const UMat& src2, UMat& dst);
namespace detail {
template <class Dst>
using IfOutput = std::enable_if_t<std::is_convertible_v<Dst, OutputArray>>;  // not a comparison for `std::min`
}
// clang-format off
template <class Dst, class = detail::IfOutput<Dst>> void min(const Mat& a, const Mat& b, Dst&& dst) { min(_InputArray(a), b, std::forward<Dst>(dst)); }
template <class Dst, class = detail::IfOutput<Dst>> void max(const Mat& a, const Mat& b, Dst&& dst) { max(_InputArray(a), b, std::forward<Dst>(dst)); }
template <class Dst, class = detail::IfOutput<Dst>> void min(const MatExpr& a, const MatExpr& b, Dst&& dst) { min(_InputArray(a), b, std::forward<Dst>(dst)); }
template <class Dst, class = detail::IfOutput<Dst>> void max(const MatExpr& a, const MatExpr& b, Dst&& dst) { max(_InputArray(a), b, std::forward<Dst>(dst)); }
template <class T, class Dst, class = detail::IfOutput<Dst>> void min(const Mat_<T>& a, const Mat_<T>& b, Dst&& dst) { min(_InputArray(a), b, std::forward<Dst>(dst)); }
template <class T, class Dst, class = detail::IfOutput<Dst>> void max(const Mat_<T>& a, const Mat_<T>& b, Dst&& dst) { max(_InputArray(a), b, std::forward<Dst>(dst)); }
template <class T, class Dst, class = detail::IfOutput<Dst>> void min(const std::vector<T>& a, const std::vector<T>& b, Dst&& dst) { min(_InputArray(a), b, std::forward<Dst>(dst)); }
template <class T, class Dst, class = detail::IfOutput<Dst>> void max(const std::vector<T>& a, const std::vector<T>& b, Dst&& dst) { max(_InputArray(a), b, std::forward<Dst>(dst)); }
// clang-format on

// Bit by bit, on elements of any type. A scalar is converted first; of whole numbers the lowest bits count, as in C.
KX_API void bitwise_and(InputArray src1, InputArray src2, OutputArray dst, InputArray mask = noArray());
KX_API void bitwise_or(InputArray src1, InputArray src2, OutputArray dst, InputArray mask = noArray());
KX_API void bitwise_xor(InputArray src1, InputArray src2, OutputArray dst, InputArray mask = noArray());
KX_API void bitwise_not(InputArray src, OutputArray dst, InputArray mask = noArray());

enum CmpTypes { CMP_EQ = 0, CMP_GT = 1, CMP_GE = 2, CMP_LT = 3, CMP_LE = 4, CMP_NE = 5 };

// 255 where the relation holds between two channel values, else 0; as `bool` it would still count as 255. Of a scalar
// the first value counts, exactly: 5 < 5.5 holds for integers too.
KX_API void compare(InputArray src1, InputArray src2, OutputArray dst, int cmpop);

// 255 where lowerb <= src <= upperb in every channel, else 0. The bounds are two arrays like `src` or two scalars,
// which are rounded to whole numbers for integers: from 9.6 to 20.4 means from 10 to 20.
KX_API void inRange(InputArray src, InputArray lowerb, InputArray upperb, OutputArray dst);

}  // namespace kx
