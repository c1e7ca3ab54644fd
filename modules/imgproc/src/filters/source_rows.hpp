// Padded rows as kernels of whole blocks read them: most of a row where it is, only its ends from a copy.
#pragma once

#include "imgproc/src/filters/padded_rows.hpp"

namespace kx {

template <int N>  // rows at a time
class SourceRows {
public:
    static constexpr int kPiece = 64;

    // A kernel that begins a piece of 64 bytes reads up to `reach` bytes from there on.
    SourceRows(const PaddedRows& rows, int reach) : rows_(rows) {
        const int size = rows.width() * static_cast<int>(rows.source.elemSize());
        const Range middle = rows.middle();
        begin_ = (middle.start + kPiece - 1) / kPiece * kPiece;
        end_ = middle.end < reach ? 0 : ((middle.end - reach) / kPiece + 1) * kPiece;
        ends_ = std::max(begin_ + reach, size - end_);
        room_ = size + reach + kPiece;
        buffer_.allocate(N * room_);
        for (int i = 0; i < N; i++) copies_[i] = buffer_.data() + i * room_;
    }

    void read(int i, int y) { sources_[i] = rows_.readEnds(y, buffer_.data() + i * room_, ends_); }

    // Calls f(begin, end, rows) for the pieces from 0 to `width`: there the first bytes are rows[0][begin] and on.
    template <class F>
    void forPieces(int width, F f) const {
        const int begin = std::min(begin_, width), end = std::min(end_, width);
        if (end <= begin) return f(0, width, copies_);
        if (begin > 0) f(0, begin, copies_);
        f(begin, end, sources_);
        if (end < width) f(end, width, copies_);
    }

private:
    const PaddedRows& rows_;
    int begin_, end_, ends_;
    size_t room_;
    AutoBuffer<uchar> buffer_;
    const uchar* copies_[N];
    const uchar* sources_[N];
};

}  // namespace kx
