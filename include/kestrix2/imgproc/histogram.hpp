// Histograms: how often values occur, alone or together.
//
// A histogram is an array of 32F, or a sparse one, with a dimension for every channel looked at. Images are all 8U, all
// 16U or all 32F, of one size and two dimensions (`reshape` a volume); their channels are counted on from image to
// image, and `channels` tells which of them the dimensions stand for (null or empty: the only channel of each image).
//
// `ranges` has an entry a dimension. Uniform bins need its lower and upper bound, others the lower bounds of all bins
// and the upper bound of the last; upper bounds and NaN are outside. Without ranges bins divide 0 to 255, for 8U.
#pragma once

#include <vector>

#include "kestrix2/core/proxies.hpp"
#include "kestrix2/core/sparse.hpp"

namespace kx {

// Counts the pixels where the mask is not 0. `accumulate` adds to a histogram that fits already. The last form takes
// one image or a list.
KX_API void calcHist(const Mat* images, int nimages, const int* channels, InputArray mask, OutputArray hist, int dims,
                     const int* histSize, const float** ranges, bool uniform = true, bool accumulate = false);
KX_API void calcHist(const Mat* images, int nimages, const int* channels, InputArray mask, SparseMat& hist, int dims,
                     const int* histSize, const float** ranges, bool uniform = true, bool accumulate = false);
KX_API void calcHist(InputArrayOfArrays images, const std::vector<int>& channels, InputArray mask, OutputArray hist,
                     const std::vector<int>& histSize, const std::vector<float>& ranges, bool accumulate = false);

// The bin of every pixel, times `scale`: how typical the pixel is. One channel with the depth of the images.
KX_API void calcBackProject(const Mat* images, int nimages, const int* channels, InputArray hist,
                            OutputArray backProject, const float** ranges, double scale = 1, bool uniform = true);
KX_API void calcBackProject(const Mat* images, int nimages, const int* channels, const SparseMat& hist,
                            OutputArray backProject, const float** ranges, double scale = 1, bool uniform = true);
KX_API void calcBackProject(InputArrayOfArrays images, const std::vector<int>& channels, InputArray hist,
                            OutputArray backProject, const std::vector<float>& ranges, double scale = 1);

enum HistCompMethods {                // and what equal histograms give
    HIST_CORRELATION = 0,             // 1
    HIST_CHI_SQUARE = 1,              // 0, relative to the first histogram, whose empty bins don't count
    HIST_INTERSECTION = 2,            // the sum of the bins
    HIST_BHATTACHARYYA = 3,           // 0
    HIST_CHI_SQUARE_ALTERNATIVE = 4,  // 0, relative to both
    HIST_KULLBACK_LEIBLER = 5         // 0
};
KX_API double compareHist(InputArray H1, InputArray H2, int method);
KX_API double compareHist(const SparseMat& H1, const SparseMat& H2, int method);

// Spreads the values of an image so that all occur about equally often. One channel of 8U. An empty one leaves `dst` as
// it is.
KX_API void equalizeHist(InputArray src, OutputArray dst);

}  // namespace kx
