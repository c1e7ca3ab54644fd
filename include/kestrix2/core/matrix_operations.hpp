// Whole matrices: transposing, joining, diagonals, sorting, sums of rows and columns.
#pragma once

#include "kestrix2/core/proxies.hpp"

namespace kx {

// Element (i, j) becomes element (j, i). In place too: a square array keeps its buffer.
// Elements have 1, 2, 3, 4, 6, 8, 12, 16, 24 or 32 bytes, here and in `rotate`.
KX_API void transpose(InputArray src, OutputArray dst);

// Joins arrays of one type side by side (as many rows each) or below each other (as many columns each). One of 0 x 0,
// such as a view of no rows, takes no place. A single array counts as the list of its rows. The result may be one of
// the sources.
KX_API void hconcat(const Mat* src, size_t nsrc, OutputArray dst);
KX_API void hconcat(InputArray src1, InputArray src2, OutputArray dst);
KX_API void hconcat(InputArrayOfArrays src, OutputArray dst);
KX_API void vconcat(const Mat* src, size_t nsrc, OutputArray dst);
KX_API void vconcat(InputArray src1, InputArray src2, OutputArray dst);
KX_API void vconcat(InputArrayOfArrays src, OutputArray dst);

// `s` on the main diagonal, zeros elsewhere.
KX_API void setIdentity(InputOutputArray mtx, const Scalar& s = Scalar(1));

// The sum of the main diagonal, channel by channel.
KX_API Scalar trace(InputArray mtx);

// Copies the upper triangle of a square array onto the lower one, or the lower onto the upper.
KX_API void completeSymm(InputOutputArray mtx, bool lowerToUpper = false);

// Flags of a sort: one of each pair.
enum SortFlags { SORT_BY_ROW = 0, SORT_BY_COLUMN = 1, SORT_ASCEND = 0, SORT_DESCEND = 16 };

// Sorts every row, or every column, of an array of one channel by itself. `sortIdx` leaves the values and gives the
// places they come from, as 32S: equal values keep their order, or are turned round with all others.
KX_API void sort(InputArray src, OutputArray dst, int flags = SORT_BY_ROW | SORT_ASCEND);
KX_API void sortIdx(InputArray src, OutputArray dst, int flags = SORT_BY_ROW | SORT_ASCEND);

// Combines all rows into one (dim 0), or all columns into one (dim 1), channel by channel. `op` is KX_REDUCE_SUM, _AVG,
// _MAX or _MIN. `dtype` gives the depth of the result, -1 that of the array; sums of 8U need 32S, 32F or 64F, sums and
// means of 16U and 16S 32F or 64F. Sums in 32S wrap beyond 2^31 - 1. Extremes keep the depth; NaN may hide them. 8S,
// 32S and 16F have to be converted first.
KX_API void reduce(InputArray src, OutputArray dst, int dim, int op, int dtype = -1);

// Of two arrays of one kind, `std::sort` and `std::reduce` would take the call if nothing fitted better. An array whose
// type the compiler knows keeps it, so it must not pass for a `Mat`.
// clang-format off
template <class Flags = int> void sort(const Mat& src, Mat& dst, Flags flags = {}) { sort(_InputArray(src), dst, flags); }
template <class Flags = int> void sort(const Mat& src, const Mat& view, Flags flags = {}) { sort(_InputArray(src), view, flags); }
template <class T, class Flags = int> void sort(const Mat& src, Mat_<T>& dst, Flags flags = {}) { sort(_InputArray(src), dst, flags); }
template <class T, class Flags = int> void sort(const Mat_<T>& src, Mat_<T>& dst, Flags flags = {}) { sort(_InputArray(src), dst, flags); }
template <class T, class Flags = int> void sort(const Mat_<T>& src, const Mat_<T>& view, Flags flags = {}) { sort(_InputArray(src), view, flags); }
template <class T, class Flags = int> void sort(const std::vector<T>& src, std::vector<T>& dst, Flags flags = {}) { sort(_InputArray(src), dst, flags); }
inline void reduce(const Mat& src, Mat& dst, int dim, int op) { reduce(_InputArray(src), dst, dim, op); }
inline void reduce(const Mat& src, const Mat& view, int dim, int op) { reduce(_InputArray(src), view, dim, op); }
template <class T> void reduce(const Mat& src, Mat_<T>& dst, int dim, int op) { reduce(_InputArray(src), dst, dim, op); }
template <class T> void reduce(const Mat_<T>& src, Mat_<T>& dst, int dim, int op) { reduce(_InputArray(src), dst, dim, op); }
template <class T> void reduce(const Mat_<T>& src, const Mat_<T>& view, int dim, int op) { reduce(_InputArray(src), view, dim, op); }
template <class T> void reduce(const std::vector<T>& src, std::vector<T>& dst, int dim, int op) { reduce(_InputArray(src), dst, dim, op); }
// clang-format on

}  // namespace kx
