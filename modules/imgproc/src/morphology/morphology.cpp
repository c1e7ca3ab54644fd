// Erosion, dilation and the operations made of them.
//
// The extrema over a rectangle are taken down the columns first, then along the rows. Any other kernel is a set of runs
// of neighbours, each of which is covered by two windows whose length is a power of two: the cost grows with its
// height, not with its area.
#include "kestrix2/imgproc/morphology.hpp"

#include <algorithm>
#include <bit>
#include <cfloat>
#include <cmath>
#include <cstring>
#include <utility>

#include "core/src/arrays/outputs.hpp"
#include "imgproc/src/filters/engine.hpp"
#include "imgproc/src/filters/padded_rows.hpp"
#include "imgproc/src/morphology/extrema.hpp"
#include "kestrix2/core/arithm.hpp"
#include "kestrix2/core/stat.hpp"
#include "kestrix2/imgproc/hal/filter.hpp"

namespace kx {

namespace {

// The last few rows that were made, in the order of their numbers from 0 on.
class RowRing {
public:
    RowRing(int rows, size_t rowBytes)
        : rows_(rows),
          step_(((rowBytes / line + 1) | 1) * line),  // odd: the rows see different parts of the cache
          buffer_(step_ * rows + line),
          first_(buffer_.data() + (-reinterpret_cast<uintptr_t>(buffer_.data()) & (line - 1))) {}
    size_t step() const { return step_; }
    uchar* operator[](int row) { return first_ + row % rows_ * step_; }

    static constexpr size_t line = 64;  // of the cache; each row starts with one

private:
    int rows_;
    size_t step_;
    AutoBuffer<uchar> buffer_;
    uchar* first_;
};

bool isSame(const Mat& a, const Mat& b) {
    const size_t rowBytes = a.cols * a.elemSize();
    for (int y = 0; y < a.rows; y++)
        if (std::memcmp(a.ptr(y), b.ptr(y), rowBytes) != 0) return false;
    return true;
}

// An erosion or a dilation, with all that is known before the image is.
class Morphology {
public:
    // Refuses what doesn't fit.
    Morphology(int op, int type, const Mat& kernel, Point anchor, int iterations, int borderType, const Scalar& value)
        : op_(op),
          ksize_(kernel.empty() ? Size(3, 3) : kernel.size()),
          anchor_(normalizeAnchor(anchor, ksize_)),
          borderType_(borderType) {
        if (iterations == 0 || kernel.total() == 1) return;
        if (kernel.empty()) anchor_ = normalizeAnchor(Point(-1, -1), iterations < 0 ? Size() : ksize_);
        const bool isRectangle = kernel.empty() || countNonZero(kernel) == static_cast<int>(kernel.total());
        extrema_ = &extremaOf(op, type, isRectangle ? "getMorphologyRowFilter" : "getMorphologyFilter");
        if (!isRectangle) {
            KX_CheckIn("MorphFilter", kernel.type() == KX_8U, "_kernel.type() == KX_8U");
            runs_ = findRuns<uchar>(kernel);
            KX_CheckIn("MorphFilter", !runs_.empty(), "countNonZero(_kernel) > 0");
        }
        const int beyond = borderType & ~BORDER_ISOLATED;
        KX_CheckIn("init", beyond != BORDER_WRAP, "columnBorderType != BORDER_WRAP");
        borderInterpolate(-1, 1, beyond);  // refuses unknown ones
        (isRectangle ? growth_ : passes_) = std::max(iterations, 1);
        borderValue_ = surroundingValue(op, type, value, isRectangle || kernel.at<uchar>(anchor_));
    }

    // By half a circle: where a neighbour was looked for, it now looks back.
    void turn() {
        const Point anchor = std::exchange(anchor_, Point(ksize_.width - 1, ksize_.height - 1) - anchor_);
        const std::vector<Run> runs = runs_;
        std::reverse(runs_.begin(), runs_.end());
        for (Run& run : runs_) run = {ksize_.height - 1 - run.y, ksize_.width - run.x - run.length, run.length};
        // What lies beyond a mirroring border was met by the mirrored kernel. That is this one only if it is symmetric.
        const int beyond = borderType_ & ~BORDER_ISOLATED;
        if ((beyond == BORDER_REFLECT || beyond == BORDER_REFLECT_101) && (anchor != anchor_ || runs != runs_))
            borderType_ = BORDER_REPLICATE;
    }

    // `dst` may be `src`. A view sees the pixels around it, but a result that is filtered again doesn't: what lies
    // around it belongs to another image. It comes with BORDER_ISOLATED.
    void operator()(const Mat& src, OutputArray dst, int isolated = 0) const {
        if (!extrema_) return src.copyTo(dst);
        pass(src, dst, borderType_ | isolated);
        for (int i = 1; i < passes_; i++) {
            const Mat before = i % 8 == 0 ? dst.getMat().clone() : Mat();  // often enough
            pass(dst.getMat(), dst, borderType_ | BORDER_ISOLATED);
            if (!before.empty() && isSame(before, dst.getMat())) return;  // so all others would change nothing either
        }
    }

private:
    void pass(const Mat& src, OutputArray _dst, int borderType) const {
        KX_Assert(src.dims <= 2);
        if (src.empty()) return _dst.create(src.size(), src.type());

        Size ksize = ksize_;
        Point anchor = anchor_;
        if (growth_ > 1) {  // one that covers the image and its reflections can't grow any more
            const Size whole = WholeImage(src, borderType).size;
            const auto grown = [this](int reach, int size) {
                return static_cast<int>(std::min(int64_t(reach) * growth_, 2 * int64_t(size)));
            };
            anchor = Point(grown(anchor_.x, whole.width), grown(anchor_.y, whole.height));
            ksize = Size(anchor.x + 1 + grown(ksize_.width - 1 - anchor_.x, whole.width),
                         anchor.y + 1 + grown(ksize_.height - 1 - anchor_.y, whole.height));
        }

        // Where the order of the values matters, rectangles are left to the engine, whose order is the stated one.
        PaddedRows rows(src, ksize, anchor, borderType, borderValue_);
        const int beyond = borderType & ~BORDER_ISOLATED;
        const bool inOrder = isOrderSensitive(rows.source);
        if (inOrder && runs_.empty()) {
            FilterEngine engine({}, getMorphologyRowFilter(op_, src.type(), ksize.width, anchor.x),
                                getMorphologyColumnFilter(op_, src.type(), ksize.height, anchor.y), src.type(),
                                src.type(), src.type(), beyond, beyond, borderValue_);
            return applyFilter(engine, src, _dst, src.type(), borderType);
        }

        // Rows are read before they are written, except that a reflection turns back to earlier ones.
        const bool isInPlaceSafe =
            rows.source.size() == src.size() && (beyond == BORDER_CONSTANT || beyond == BORDER_REPLICATE);
        Mat dst = isInPlaceSafe ? createOutput(_dst, src, src.type(), {&rows.source})
                                : createOutput(_dst, src.rows, src.cols, src.type(), {&rows.source});
        if (runs_.empty())
            filterRectangle(rows, dst, ksize, anchor.y);
        else
            filterRuns(rows, dst, inOrder);
    }

    bool isOrderSensitive(const Mat& src) const {
        if (src.depth() < KX_32F) return false;
        alignas(double) uchar border[4 * sizeof(double)];
        scalarToRawData(borderValue_, border, KX_MAKETYPE(src.depth(), 4));
        bool found = extrema_->isOrderSensitive(border, 4);
        for (int y = 0; y < src.rows && !found; y++)
            found = extrema_->isOrderSensitive(src.ptr(y), src.cols * src.channels());
        return found;
    }

    // Bands of rows, first down the columns.
    void filterRectangle(const PaddedRows& rows, Mat& dst, Size ksize, int anchorY) const {
        const int band = ksize.height < 8 ? 4 : ksize.height < 32 ? 8 : 32, cn = dst.channels();
        const int beyond = borderType_ & ~BORDER_ISOLATED;
        const size_t esz = dst.elemSize(), innerBytes = rows.innerWidth() * esz;
        const size_t beside = (ksize.width * esz / RowRing::line + 1) * RowRing::line;
        RowRing lines(band, rows.width() * esz + 2 * beside);
        uchar* const innerLine = lines[0] + beside;
        uchar* const line = innerLine - rows.innerBegin() * static_cast<ptrdiff_t>(esz);
        AutoBuffer<uchar> room(2 * esz * rows.width());
        AutoBuffer<const uchar*> under(ksize.height + band - 1);

        // In place, the last rows of a band are kept for the next one.
        const bool isInPlace = dst.data == rows.source.data;
        RowRing kept(isInPlace ? anchorY + band : 0, innerBytes);
        const auto inner = [&](int row, int y) {
            const int original = beyond == BORDER_REPLICATE ? std::max(row, 0) : row;
            return isInPlace && 0 <= original && original < y ? kept[original] : rows.inner(row);
        };

        for (int y = 0; y < dst.rows; y += band) {
            const int count = std::min(band, dst.rows - y);
            for (int k = 0; k < ksize.height + count - 1; k++) under[k] = inner(y + k - anchorY, y);
            extrema_->downColumns(under.data(), innerLine, lines.step(), count, rows.innerWidth() * cn, ksize.height);
            if (y == 0 || beyond != BORDER_CONSTANT)  // which stays there
                for (int k = 0; k < count; k++) rows.extend(line + k * lines.step());
            if (isInPlace)
                for (int row = std::max(y, y + count - anchorY); row < y + count; row++)
                    std::memcpy(kept[row], rows.inner(row), innerBytes);
            extrema_->alongRows(line, lines.step(), dst.ptr(y), dst.step, count, dst.cols * cn, cn, ksize.width,
                                room.data());
        }
    }

    // A ring row holds the padded row, then the extrema of 2, 4, 8 ... neighbours. In order, only single ones count.
    void filterRuns(const PaddedRows& rows, Mat& dst, bool inOrder) const {
        const int cn = dst.channels();
        const size_t esz = dst.elemSize(), rowBytes = rows.width() * esz;
        struct Tap {
            int y;
            size_t offset;  // in a ring row
        };
        std::vector<Tap> taps;
        int levels = 0;
        for (const Run& run : runs_) {
            const int level = inOrder ? 0 : std::bit_width<unsigned>(run.length) - 1, window = 1 << level;
            levels = std::max(levels, level);
            for (int x = 0; x < run.length; x += window)
                taps.push_back({run.y, level * rowBytes + (run.x + std::min(x, run.length - window)) * esz});
        }

        RowRing ring(ksize_.height, (levels + 1) * rowBytes);
        AutoBuffer<const uchar*> under(taps.size());
        for (int y = 0, made = 0; y < dst.rows; y++) {
            for (; made < y + ksize_.height; made++) {
                uchar* row = ring[made];
                const uchar* const padded = rows.read(made - anchor_.y, row);
                if (padded != row) std::memcpy(row, padded, rowBytes);
                for (int level = 1; level <= levels; level++, row += rowBytes)
                    extrema_->alongRows(row, 0, row + rowBytes, 0, 1, (rows.width() - (1 << level) + 1) * cn,
                                        cn << (level - 1), 2, nullptr);
            }
            for (size_t i = 0; i < taps.size(); i++) under[i] = ring[y + taps[i].y] + taps[i].offset;
            extrema_->acrossRows(under.data(), static_cast<int>(taps.size()), dst.ptr(y), dst.cols * cn);
        }
    }

    int op_;
    const Extrema* extrema_ = nullptr;  // none: copies the source
    Size ksize_;
    Point anchor_;
    std::vector<Run> runs_;        // none: a full rectangle
    int growth_ = 1, passes_ = 1;  // a repeated rectangle is a larger one
    int borderType_;
    Scalar borderValue_;
};

// The source where a kernel of 1 (set), -1 (clear) and 0 (either) fits.
void hitOrMiss(const Mat& src, OutputArray dst, const Mat& kernel, Point anchor, int iterations, int borderType,
               const Scalar& borderValue) {
    KX_AssertIn("morphologyEx", src.type() == KX_8UC1);
    if (countNonZero(kernel) == 0) return src.copyTo(dst);
    const auto eroded = [&](const Mat& image, int value) {
        Mat selected, result;
        compare(kernel, value, selected, CMP_EQ);
        if (countNonZero(selected) == 0) return Mat(src.size(), KX_8U, Scalar(255));
        erode(image, result, selected, anchor, iterations, borderType, borderValue);
        return result;
    };
    Mat complement;
    bitwise_not(src, complement);
    bitwise_and(eroded(src, 1), eroded(complement, -1), dst);
}

}  // namespace

Mat getStructuringElement(int shape, Size ksize, Point anchor) {
    KX_Assert(shape == MORPH_RECT || shape == MORPH_CROSS || shape == MORPH_ELLIPSE);
    anchor = normalizeAnchor(anchor, ksize);
    if (ksize == Size(1, 1)) shape = MORPH_RECT;

    Mat element(ksize, KX_8U, Scalar(0));
    const int64_t r = ksize.height / 2, c = ksize.width / 2;
    const double inverse = r ? 1. / (static_cast<double>(r) * r) : 0;
    for (int y = 0; y < ksize.height; y++) {
        int64_t begin = 0, end = ksize.width;
        if (shape == MORPH_CROSS && y != anchor.y) {
            begin = anchor.x;
            end = begin + 1;
        } else if (shape == MORPH_ELLIPSE) {
            const int64_t half = std::lrint(std::sqrt(inverse * static_cast<double>((2 * r - y) * y)) * c);
            begin = std::max<int64_t>(c - half, 0);
            end = std::min<int64_t>(c + half + 1, ksize.width);
        }
        std::fill(element.ptr(y) + begin, element.ptr(y) + end, uchar(1));
    }
    return element;
}

Scalar morphDefaultBorder() { return Scalar::all(DBL_MAX); }

void erode(InputArray _src, OutputArray dst, InputArray kernel, Point anchor, int iterations, int borderType,
           const Scalar& borderValue) {
    const Mat src = _src.getMat();
    Morphology(MORPH_ERODE, src.type(), kernel.getMat(), anchor, iterations, borderType, borderValue)(src, dst);
}

void dilate(InputArray _src, OutputArray dst, InputArray kernel, Point anchor, int iterations, int borderType,
            const Scalar& borderValue) {
    const Mat src = _src.getMat();
    Morphology(MORPH_DILATE, src.type(), kernel.getMat(), anchor, iterations, borderType, borderValue)(src, dst);
}

void morphologyEx(InputArray _src, OutputArray _dst, int op, InputArray _kernel, Point anchor, int iterations,
                  int borderType, const Scalar& borderValue) {
    KX_Require(MORPH_ERODE <= op && op <= MORPH_HIT_OR_MISS, Error::BadArgument, "unknown morphological operation");
    const Mat src = _src.getMat();
    Mat kernel = _kernel.getMat();
    if (kernel.empty()) kernel = getStructuringElement(MORPH_RECT, Size(3, 3));
    if (op == MORPH_HIT_OR_MISS) return hitOrMiss(src, _dst, kernel, anchor, iterations, borderType, borderValue);

    Morphology erosion(MORPH_ERODE, src.type(), kernel, anchor, iterations, borderType, borderValue);
    Morphology dilation(MORPH_DILATE, src.type(), kernel, anchor, iterations, borderType, borderValue);
    if (op == MORPH_ERODE) return erosion(src, _dst);
    if (op == MORPH_DILATE) return dilation(src, _dst);

    const bool isErosionFirst = op != MORPH_CLOSE && op != MORPH_BLACK_HAT;
    Morphology &first = isErosionFirst ? erosion : dilation, &second = isErosionFirst ? dilation : erosion;
    if (op != MORPH_GRADIENT) second.turn();  // or the image would move
    if (op == MORPH_OPEN || op == MORPH_CLOSE) {
        first(src, _dst);
        second(_dst.getMat(), _dst, BORDER_ISOLATED);
        return;
    }
    KX_Assert(src.dims <= 2);
    // A kernel of one element copies anything, but these can't be subtracted.
    KX_Require(src.depth() != KX_16F, Error::NotImplemented, format("Unsupported data type (=%d)", src.type()));
    const Mat held = _dst.getMat();  // the source may lie in it without a share
    _dst.create(src.size(), src.type());
    if (src.empty()) return;
    const Mat dst = _dst.getMat();
    Mat temp;
    if (op == MORPH_GRADIENT) {
        erosion(src, temp);
        dilation(src, dst);
        subtract(dst, temp, dst);
        return;
    }
    if (!overlaps(dst, src)) temp = dst;
    first(src, temp);
    second(temp, temp, BORDER_ISOLATED);
    op == MORPH_TOP_HAT ? subtract(src, temp, dst) : subtract(temp, src, dst);
}

namespace hal {

void morph(int op, int srcType, int dstType, uchar* src, size_t srcStep, uchar* dst, size_t dstStep, int width,
           int height, int fullWidth, int fullHeight, int offsetX, int offsetY, int dstFullWidth, int dstFullHeight,
           int dstOffsetX, int dstOffsetY, int kernelType, uchar* kernel, size_t kernelStep, int kernelWidth,
           int kernelHeight, int anchorX, int anchorY, int borderType, const double borderValue[4], int iterations,
           bool) {
    const Morphology pass(op, srcType, Mat(kernelHeight, kernelWidth, kernelType, kernel, kernelStep),
                          Point(anchorX, anchorY), 1, borderType,
                          Scalar(borderValue[0], borderValue[1], borderValue[2], borderValue[3]));
    KX_CheckIn("apply", srcType == dstType, "src.type() == srcType && dst.type() == dstType");
    const Size size(width, height);
    const Mat in = viewOf(srcType, src, srcStep, size, Size(fullWidth, fullHeight), Point(offsetX, offsetY));
    const Mat out =
        viewOf(srcType, dst, dstStep, size, Size(dstFullWidth, dstFullHeight), Point(dstOffsetX, dstOffsetY));
    pass(in, out);
    for (int i = 1; i < iterations; i++) pass(out, out);
}

Ptr<Morph> Morph::create(int, int, int, int, int, int, uchar*, size_t, int, int, int, int, int, const double*, int,
                         bool, bool) {
    return nullptr;
}

}  // namespace hal
}  // namespace kx
