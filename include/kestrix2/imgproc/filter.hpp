// The filter engine, and the filters that it runs: for callers who bring a filter of their own.
//
// `filter2D`, `blur`, `erode` and their like set all this up themselves. An engine extends the rows of an image beyond
// its borders, keeps the last few of them in a ring and feeds them to its filters: either one filter over a whole
// neighbourhood, or one along rows whose results a second one combines down the columns. A filter sees plain rows of
// interleaved channels and never a border.
#pragma once

#include <vector>

#include "kestrix2/core/copy.hpp"
#include "kestrix2/imgproc/morphology.hpp"

namespace kx {

// Along rows. `src` starts `anchor` pixels left of the first output pixel and holds width + ksize - 1 pixels of `cn`
// channels; `dst` receives `width` pixels of the engine's buffer type.
class KX_API BaseRowFilter {
public:
    BaseRowFilter();
    virtual ~BaseRowFilter();
    virtual void operator()(const uchar* src, uchar* dst, int width, int cn) = 0;

    int ksize = -1;   // pixels that one output pixel is made of
    int anchor = -1;  // which of them it stands on
};

// Down the columns. Output row r is made of the buffered rows src[r] to src[r + ksize - 1]; there are `dstcount` output
// rows, `dststep` bytes apart. `width` counts channel values.
class KX_API BaseColumnFilter {
public:
    BaseColumnFilter();
    virtual ~BaseColumnFilter();
    virtual void operator()(const uchar** src, uchar* dst, int dststep, int dstcount, int width) = 0;
    virtual void reset();  // called before every image, for filters that carry sums from call to call

    int ksize = -1;
    int anchor = -1;
};

// Over a neighbourhood: like a column filter, but on source rows of width + ksize.width - 1 pixels that start
// `anchor.x` pixels left of the first output pixel. `width` counts pixels.
class KX_API BaseFilter {
public:
    BaseFilter();
    virtual ~BaseFilter();
    virtual void operator()(const uchar** src, uchar* dst, int dststep, int dstcount, int width, int cn) = 0;
    virtual void reset();

    Size ksize{-1, -1};
    Point anchor{-1, -1};
};

// Runs either `nonSeparableFilter` or the pair of `rowFilter` and `columnFilter`; the others are null. An engine may
// run over any number of images, one at a time.
class KX_API FilterEngine {
public:
    FilterEngine();
    // `bufType` is the type of the rows between the two filters, or the source type for a single filter. A border can't
    // be wrapped vertically; a negative `columnBorderType` stands for `rowBorderType`.
    FilterEngine(const Ptr<BaseFilter>& nonSeparableFilter, const Ptr<BaseRowFilter>& rowFilter,
                 const Ptr<BaseColumnFilter>& columnFilter, int srcType, int dstType, int bufType,
                 int rowBorderType = BORDER_REPLICATE, int columnBorderType = -1, const Scalar& borderValue = Scalar());
    virtual ~FilterEngine();
    void init(const Ptr<BaseFilter>& nonSeparableFilter, const Ptr<BaseRowFilter>& rowFilter,
              const Ptr<BaseColumnFilter>& columnFilter, int srcType, int dstType, int bufType,
              int rowBorderType = BORDER_REPLICATE, int columnBorderType = -1, const Scalar& borderValue = Scalar());

    // An image in bands: `start`, then `proceed` until no output row remains. The image may be a view at `roiOffset` in
    // a larger one of `wholeSize`, whose pixels then surround it. `start` returns the first source row to feed: counted
    // from the top of the larger image, or, given the view itself, from the top of the view (negative above it).
    virtual int start(const Size& wholeSize, const Size& roiSize, const Point& roiOffset);
    virtual int start(const Mat& src, const Size& wholeSize, const Point& roiOffset);

    // Takes up to `count` further source rows, each from the left edge of the view on, and writes all the output rows
    // that they complete. Returns how many.
    virtual int proceed(const uchar* src, int srcStep, int count, uchar* dst, int dstStep);

    // All at once. `dst` must exist, with the size of `src`, and may be `src`.
    virtual void apply(const Mat& src, Mat& dst, const Size& wholeSize, const Point& roiOffset);

    int remainingInputRows() const { return stopY - startY - bufferedRowCount; }
    int remainingOutputRows() const { return roi.height - dstY; }

    int srcType = -1, dstType = -1, bufType = -1;
    Size ksize;
    Point anchor;

protected:
    int maxRoiWidth = 0;  // that the buffers have room for
    Size wholeSize{-1, -1};
    Rect roi;
    int leftBorder = 0, rightBorder = 0;  // pixels of a row that lie outside the whole image
    int rowBorderType = BORDER_REPLICATE, columnBorderType = BORDER_REPLICATE;
    std::vector<int> borderIndexTable;  // where in the source row each unit of a border pixel comes from
    int borderUnitsPerPixel = 0;        // units of 4 bytes for 32-bit types and above, else single bytes

    std::vector<uchar> ringBuffer;
    std::vector<uchar> sourceRowBuffer;
    std::vector<uchar> constBorderPixels;
    std::vector<uchar> constantBufferRow;  // stands for every row above and below an image with a constant border
    int ringRows = 0, ringRowStep = 0;

    int startY = 0;         // the oldest source row in the ring
    int initialStartY = 0;  // the one that `start` returned
    int stopY = 0;          // behind the last source row needed
    int bufferedRowCount = 0;
    int dstY = 0;                     // output rows written so far
    std::vector<uchar*> rowPointers;  // room for twice the rows of the ring

    Ptr<BaseFilter> nonSeparableFilter;
    Ptr<BaseRowFilter> rowFilter;
    Ptr<BaseColumnFilter> columnFilter;
};

// What is known of a kernel, as flags. The first two are only found in a row or column whose anchor is its centre.
enum KernelTypes {
    KERNEL_SYMMETRICAL = 1,
    KERNEL_ASYMMETRICAL = 2,  // the second half is the first one mirrored and negated
    KERNEL_AVERAGING = 4,     // no weight is negative, their sum is 1
    KERNEL_INTEGER_VALUED = 8
};
KX_API int getKernelType(InputArray kernel, Point anchor);

// Weighted sums. Kernels of row and column filters are one-dimensional and have the depth of the buffer, which is at
// least 32S; `symmetryType` is what `getKernelType` found. `delta` is added to every sum. A sum of integers is a
// fixed-point number with `bits` fraction bits.
KX_API Ptr<BaseRowFilter> getLinearRowFilter(int srcType, int bufType, InputArray kernel, int anchor, int symmetryType);
KX_API Ptr<BaseColumnFilter> getLinearColumnFilter(int bufType, int dstType, InputArray kernel, int anchor,
                                                   int symmetryType, double delta = 0, int bits = 0);
KX_API Ptr<BaseFilter> getLinearFilter(int srcType, int dstType, InputArray kernel, Point anchor = Point(-1, -1),
                                       double delta = 0, int bits = 0);
KX_API Ptr<FilterEngine> createSeparableLinearFilter(int srcType, int dstType, InputArray rowKernel,
                                                     InputArray columnKernel, Point anchor = Point(-1, -1),
                                                     double delta = 0, int rowBorderType = BORDER_DEFAULT,
                                                     int columnBorderType = -1, const Scalar& borderValue = Scalar());
KX_API Ptr<FilterEngine> createLinearFilter(int srcType, int dstType, InputArray kernel, Point anchor = Point(-1, -1),
                                            double delta = 0, int rowBorderType = BORDER_DEFAULT,
                                            int columnBorderType = -1, const Scalar& borderValue = Scalar());

// The non-zero weights of a kernel row by row: their places, and their values in the kernel's type, packed.
KX_API void preprocess2DKernel(const Mat& kernel, std::vector<Point>& coords, std::vector<uchar>& coeffs);

// Derivatives, as `Sobel` takes them.
KX_API Ptr<FilterEngine> createDerivFilter(int srcType, int dstType, int dx, int dy, int ksize,
                                           int borderType = BORDER_DEFAULT);

// Sums and means over a rectangle. The column filter multiplies each sum by `scale`.
KX_API Ptr<BaseRowFilter> getRowSumFilter(int srcType, int sumType, int ksize, int anchor = -1);
KX_API Ptr<BaseColumnFilter> getColumnSumFilter(int sumType, int dstType, int ksize, int anchor = -1, double scale = 1);
KX_API Ptr<FilterEngine> createBoxFilter(int srcType, int dstType, Size ksize, Point anchor = Point(-1, -1),
                                         bool normalize = true, int borderType = BORDER_DEFAULT);

// The smallest (MORPH_ERODE) or largest (MORPH_DILATE) value under the non-zero elements of a kernel.
KX_API Ptr<BaseRowFilter> getMorphologyRowFilter(int op, int type, int ksize, int anchor = -1);
KX_API Ptr<BaseColumnFilter> getMorphologyColumnFilter(int op, int type, int ksize, int anchor = -1);
KX_API Ptr<BaseFilter> getMorphologyFilter(int op, int type, InputArray kernel, Point anchor = Point(-1, -1));
KX_API Ptr<FilterEngine> createMorphologyFilter(int op, int type, InputArray kernel, Point anchor = Point(-1, -1),
                                                int rowBorderType = BORDER_CONSTANT, int columnBorderType = -1,
                                                const Scalar& borderValue = morphDefaultBorder());

}  // namespace kx
