// Erosion and dilation as filters for the engine, which meet values in a fixed order.
#include "imgproc/src/filters/kernel.hpp"
#include "imgproc/src/morphology/extrema.hpp"
#include "kestrix2/core/stat.hpp"
#include "kestrix2/imgproc/filter.hpp"

namespace kx {

namespace {

// Wraps the extrema functions for one operation and type as filters that a FilterEngine can drive.
// A full rectangle is split into a row filter and a column filter, while any other kernel becomes
// one two-dimensional filter over its set elements. Each filter holds only a reference to its
// Extrema, which must outlive it. The factories below pick the functions and build the filters,
// and the last one joins them with a border value into an engine.
class MorphRowFilter : public BaseRowFilter {
public:
    MorphRowFilter(const Extrema& extrema, int ksize_, int anchor_) : extrema_(extrema) {
        ksize = ksize_;
        // A negative anchor means the middle: 2 for a ksize of 5, and also 2 for a ksize of 4.
        anchor = anchor_ < 0 ? ksize / 2 : anchor_;
    }
    void operator()(const uchar* src, uchar* dst, int width, int cn) override {
        extrema_.alongRowInPairs(src, dst, width, cn, ksize);
    }

private:
    const Extrema& extrema_;
};

class MorphColumnFilter : public BaseColumnFilter {
public:
    MorphColumnFilter(const Extrema& extrema, int ksize_, int anchor_) : extrema_(extrema) {
        ksize = ksize_;
        anchor = anchor_ < 0 ? ksize / 2 : anchor_;
    }
    // Here `width` counts values, not pixels, so no channel count is needed. The call reads
    // dstcount + ksize - 1 row pointers from `src`.
    void operator()(const uchar** src, uchar* dst, int dststep, int dstcount, int width) override {
        extrema_.downColumnsInPairs(src, dst, dststep, dstcount, width, ksize);
    }

private:
    const Extrema& extrema_;
};

class MorphFilter : public BaseFilter {
public:
    MorphFilter(const Extrema& extrema, size_t esz1, const Mat& kernel, Point anchor_)
        : extrema_(extrema), esz1_(esz1) {
        KX_Check(kernel.type() == KX_8U, "_kernel.type() == KX_8U");
        KX_Check(countNonZero(kernel) > 0, "countNonZero(_kernel) > 0");
        ksize = kernel.size();
        anchor = anchor_;
        std::vector<uchar> ones;
        preprocess2DKernel(kernel, taps_, ones);
        // Sized once here, so that filtering only overwrites the pointers. As they are shared by
        // all calls, one filter must not run in two threads at once.
        tapRows_.resize(taps_.size());
    }
    void operator()(const uchar** src, uchar* dst, int dststep, int dstcount, int width, int cn) override {
        for (; dstcount > 0; dstcount--, src++, dst += dststep) {
            // Offsets are in bytes: x = 2 with three float channels gives 2 * 3 * 4 = 24. `src`
            // moves on by one row per result, so y counts from the top of the current
            // neighbourhood.
            for (size_t i = 0; i < taps_.size(); i++) tapRows_[i] = src[taps_[i].y] + taps_[i].x * cn * esz1_;
            extrema_.acrossRows(tapRows_.data(), static_cast<int>(taps_.size()), dst, width * cn);
        }
    }

private:
    const Extrema& extrema_;
    size_t esz1_;
    std::vector<Point> taps_;
    std::vector<const uchar*> tapRows_;
};

}  // namespace

Ptr<BaseRowFilter> getMorphologyRowFilter(int op, int type, int ksize, int anchor) {
    return std::make_shared<MorphRowFilter>(extremaOf(op, type), ksize, anchor);
}

Ptr<BaseColumnFilter> getMorphologyColumnFilter(int op, int type, int ksize, int anchor) {
    return std::make_shared<MorphColumnFilter>(extremaOf(op, type), ksize, anchor);
}

Ptr<BaseFilter> getMorphologyFilter(int op, int type, InputArray _kernel, Point anchor) {
    const Mat kernel = _kernel.getMat();
    anchor = normalizeAnchor(anchor, kernel.size());
    return std::make_shared<MorphFilter>(extremaOf(op, type), KX_ELEM_SIZE1(type), kernel, anchor);
}

Ptr<FilterEngine> createMorphologyFilter(int op, int type, InputArray _kernel, Point anchor, int rowBorderType,
                                         int columnBorderType, const Scalar& borderValue) {
    const Mat kernel = _kernel.getMat();
    anchor = normalizeAnchor(anchor, kernel.size());
    Ptr<BaseFilter> filter;
    Ptr<BaseRowFilter> rowFilter;
    Ptr<BaseColumnFilter> columnFilter;
    const bool isRectangle = countNonZero(kernel) == kernel.rows * kernel.cols;
    // The extremum of row extrema is that of the whole rectangle, so 5x5 takes 5 values along and
    // 5 down instead of 25.
    if (isRectangle) {
        rowFilter = getMorphologyRowFilter(op, type, kernel.cols, anchor.x);
        columnFilter = getMorphologyColumnFilter(op, type, kernel.rows, anchor.y);
    } else {
        filter = getMorphologyFilter(op, type, kernel, anchor);
    }
    // With the anchor unset, a neighbourhood may lie wholly outside the image and the border value
    // becomes the result. The kernel is read as bytes only after getMorphologyFilter has checked
    // its type.
    const Scalar border = surroundingValue(op, type, borderValue, isRectangle || kernel.at<uchar>(anchor));
    return std::make_shared<FilterEngine>(filter, rowFilter, columnFilter, type, type, type, rowBorderType,
                                          columnBorderType, border);
}

}  // namespace kx
