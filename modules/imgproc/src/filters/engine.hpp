// From an image and a filter to the result, wherever the caller wants it.
//
// What lies beyond the edges of an image is made in two ways. The engine is for filters that work on rows it hands to
// them, one after the other, and for those of callers. PaddedRows (padded_rows.hpp) is for kernels that know their
// image and take many rows at a time: the fast ways of single operations.
#pragma once

#include "imgproc/src/filters/kernel.hpp"
#include "kestrix2/imgproc/filter.hpp"

namespace kx {

// Makes the output of a filter that writes no row before it has read all that this row covers. If the output lies among
// the pixels to be read, but isn't the image itself, `src` becomes a view of a copy of the whole image.
Mat createFiltered(Mat& src, const WholeImage& whole, OutputArray dst, int dstType, int borderType);

// Runs the engine over an image or a view of one into an output that may lie anywhere. Long rows come in parts,
// in each of which running sums begin anew.
// (The engine has its border type already; here it tells whether a view is isolated.)
void applyFilter(FilterEngine& engine, Mat src, OutputArray dst, int dstType, int borderType);

}  // namespace kx
