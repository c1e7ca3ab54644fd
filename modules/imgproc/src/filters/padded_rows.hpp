// The rows of an image, each with what lies beside it: what a filter over neighbourhoods reads.
//
//     PaddedRows rows(src, ksize, anchor, borderType);
//     Mat dst = createOutput(_dst, src.rows, src.cols, type, {&rows.source});
//     for (int y = -anchor.y; y < src.rows + ksize.height - anchor.y - 1; y++) ... rows.read(y, room) ...
//
// This serves views of larger images, whose surroundings count, and results that lie among the pixels still to be read.
#pragma once

#include <climits>
#include <optional>
#include <vector>

#include "core/src/copying/row_border.hpp"
#include "imgproc/src/filters/kernel.hpp"
#include "imgproc/src/filters/long_rows.hpp"

namespace kx {

class PaddedRows {
public:
    // For neighbourhoods of `ksize` pixels around their `anchor`. `src` has pixels.
    PaddedRows(const Mat& src, Size ksize, Point anchor, int borderType, const Scalar& value = Scalar())
        : source(src), borderType_(borderType & ~BORDER_ISOLATED), elemSize_(src.elemSize()) {
        // Kernels count the values of a row by int, and read on by up to a neighbourhood and a few blocks.
        const int64 beside = int64(ksize.width) - 1, cn = src.channels(), values = (src.cols + beside) * cn;
        KX_Require(values + beside * cn <= INT_MAX - 1024, Error::OutOfRange,
                   format("The rows are too long: %lld values with their borders", static_cast<long long>(values)));

        // Of the parent's pixels take as many as a neighbourhood may reach, and a mirror image in it; of a wrapped
        // image all.
        const WholeImage whole(src, borderType);
        const Point end = Point(whole.size) - whole.offset - Point(src.size());
        Point before = whole.offset, after = end;
        if (borderType_ != BORDER_WRAP) {
            before = {std::min(before.x, ksize.width - 1), std::min(before.y, ksize.height - 1)};
            after = {std::min(after.x, ksize.width - 1), std::min(after.y, ksize.height - 1)};
        }
        if (whole.size != src.size()) source.adjustROI(before.y, after.y, before.x, after.x);

        if (before.y < anchor.y || after.y < ksize.height - 1 - anchor.y)
            borderInterpolate(-1, source.rows, borderType_);  // an unknown border is refused here

        top_ = before.y;
        begin_ = before.x - anchor.x;
        end_ = begin_ + src.cols + ksize.width - 1;
        if (borderType_ == BORDER_CONSTANT)
            fillConstantRow(value, std::max(ksize.width - 1, 1));
        else
            planBorder();
    }

    // Calls f(rows, dst) for the parts of long rows and of their result. A constant border has to be 0.
    template <class F>
    void forParts(Mat& dst, F f) const {
        const int beside = width() - dst.cols;
        kx::forParts(dst.cols, beside, [&](Range columns) {
            if (columns.size() == dst.cols) return f(*this, dst);
            Mat out = dst.colRange(columns);
            f(PaddedRows(*this, begin_ + columns.start, begin_ + columns.end + beside), out);
        });
    }

    int width() const { return end_ - begin_; }  // of a row, in pixels

    // Row y of the image, counted from its top, from the left end of the first neighbourhood to the right end of the
    // last. It is written to `room`, unless the source has it all: the result tells where it is.
    const uchar* read(int y, uchar* room) const {
        const int sourceY = sourceRow(y);
        if (sourceY < 0) return constantRow_.data();
        const uchar* const src = source.ptr(sourceY);
        if (begin_ >= 0 && end_ <= source.cols) return src + begin_ * elemSize_;
        write(src, room, SIZE_MAX);
        return room;
    }

    // The same without a copy of the middle. The result tells where the row would begin if all of it were in the
    // source: the bytes that `middle` names can be read there. What lies beside them goes to its place in `room`,
    // together with the `n` nearest of them.
    const uchar* readEnds(int y, uchar* room, size_t n) const {
        const int sourceY = sourceRow(y);
        if (sourceY < 0) {
            copyEnds(constantRow_.data(), room, width() * elemSize_, n);
            return constantRow_.data();
        }
        const uchar* const src = source.ptr(sourceY);
        write(src, room, n);
        return src + begin_ * static_cast<ptrdiff_t>(elemSize_);
    }
    Range middle() const {
        const int size = static_cast<int>(elemSize_);
        return {(std::max(begin_, 0) - begin_) * size, (std::min(end_, source.cols) - begin_) * size};
    }

    // For results down the columns, which are then continued like the rows themselves: the part of row y that the
    // source has. It starts `innerBegin` pixels right of the row's left end, or left of it where a reflection needs
    // more.
    int innerBegin() const { return innerFrom() - begin_; }
    int innerWidth() const { return (border_ ? source.cols : std::min(end_, source.cols)) - innerFrom(); }
    const uchar* inner(int y) const {
        const int sourceY = sourceRow(y);
        return sourceY < 0 ? constantRow_.data() + innerBegin() * elemSize_ : source.ptr(sourceY, innerFrom());
    }
    // Continues a row of which only the inner part is there. `row` is its left end.
    void extend(uchar* row) const {
        if (border_) {
            uchar* const first = row - begin_ * static_cast<ptrdiff_t>(elemSize_);
            border_->write(first, 0, first, 0, 1);
        } else if (innerWidth() < width()) {
            const size_t right = innerBegin() + innerWidth();
            std::memcpy(row, constantRow_.data(), innerBegin() * elemSize_);
            std::memcpy(row + right * elemSize_, constantRow_.data(), (width() - right) * elemSize_);
        }
    }

    Mat source;  // what is read; `createOutput` replaces it by a copy if need be

private:
    PaddedRows(const PaddedRows& all, int begin, int end)
        : source(all.source),
          borderType_(all.borderType_),
          elemSize_(all.elemSize_),
          top_(all.top_),
          begin_(begin),
          end_(end) {
        if (borderType_ == BORDER_CONSTANT)
            constantRow_.resize(width() * elemSize_);
        else
            planBorder();
    }

    void planBorder() {
        if (begin_ < 0 || end_ > source.cols)
            border_.emplace(std::min(begin_, 0), source.cols, std::max(end_, source.cols), borderType_, elemSize_);
    }

    int sourceRow(int y) const {
        y += top_;
        return 0 <= y && y < source.rows ? y : borderInterpolate(y, source.rows, borderType_);
    }

    static void copyEnds(const uchar* from, uchar* to, size_t size, size_t n) {
        if (n >= size / 2) {
            std::memcpy(to, from, size);
        } else {
            std::memcpy(to, from, n);
            std::memcpy(to + size - n, from + size - n, n);
        }
    }

    void write(const uchar* src, uchar* room, size_t n) const {
        const int from = std::max(begin_, 0), to = std::min(end_, source.cols);
        const size_t left = (from - begin_) * elemSize_, middle = (to - from) * elemSize_;
        copyEnds(src + from * elemSize_, room + left, middle, n);
        if (border_) {
            border_->write(src, 0, room - begin_ * static_cast<ptrdiff_t>(elemSize_), 0, 1);
        } else if (borderType_ == BORDER_CONSTANT) {
            std::memcpy(room, constantRow_.data(), left);
            std::memcpy(room + left + middle, constantRow_.data(), (end_ - to) * elemSize_);
        }
    }

    int innerFrom() const { return border_ ? 0 : std::max(begin_, 0); }

    // Of more than 4 channels, the four values go on from pixel to pixel and start anew after `period` pixels.
    void fillConstantRow(const Scalar& value, int period) {
        const int cn = source.channels(), n = std::min(cn, 4);
        constantRow_.resize(std::max(width(), period) * elemSize_);
        scalarToRawData(value, constantRow_.data(), KX_MAKETYPE(source.depth(), n), period * cn);
        repeatBytes(constantRow_.data(), period * elemSize_, constantRow_.size());
    }

    int borderType_;
    size_t elemSize_;
    int top_;          // the image's first row in `source`
    int begin_, end_;  // the columns of `source` that a row reaches from and to
    std::optional<RowBorder> border_;
    std::vector<uchar> constantRow_;
};

}  // namespace kx
