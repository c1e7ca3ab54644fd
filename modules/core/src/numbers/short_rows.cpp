/*
 * Gathers short rows into one long row in a buffer and spreads the results back.
 * JoinedRows::start() joins the first batch, the caller fills dst from src1 and src2, and next()
 * stores that batch before it joins another, until no rows remain. The copying goes through
 * copyRows, which moves rows below 64 bytes in parts of fixed size.
 */
#include "core/src/numbers/short_rows.hpp"

#include <algorithm>
#include <cstring>

namespace kx {

namespace {

// Rows of `Part` to less than twice as many bytes, moved in two parts that overlap.
template <size_t Part>
void copyParts(const uchar* src, size_t sstep, uchar* dst, size_t dstep, size_t size, int height) {
    // The second part ends with the row: for 13 bytes and a Part of 8 it starts at 5, so bytes 5
    // to 7 are moved twice. It is 0 when the first part takes the whole row.
    const size_t second = size - Part;
    for (; height > 0; height--, src += sstep, dst += dstep) {
        std::memcpy(dst, src, Part);
        if (second) std::memcpy(dst + second, src + second, Part);
    }
}

}  // namespace

void copyRows(const void* src, size_t sstep, void* dst, size_t dstep, size_t size, int height) {
    const uchar* const s = static_cast<const uchar*>(src);
    uchar* const d = static_cast<uchar*>(dst);
    // Rows may have no values in blocks, or none besides. In copyParts a size of 0 would make size
    // - Part wrap around.
    if (size == 0) return;
    if (sstep == size && dstep == size) {
        std::memcpy(d, s, size * height);
        return;
    }
    if (size < 2) return copyParts<1>(s, sstep, d, dstep, size, height);
    if (size < 4) return copyParts<2>(s, sstep, d, dstep, size, height);
    if (size < 8) return copyParts<4>(s, sstep, d, dstep, size, height);
    if (size < 16) return copyParts<8>(s, sstep, d, dstep, size, height);
    if (size < 32) return copyParts<16>(s, sstep, d, dstep, size, height);
    if (size < 64) return copyParts<32>(s, sstep, d, dstep, size, height);
    for (int y = 0; y < height; y++) std::memcpy(d + y * dstep, s + y * sstep, size);
}

void JoinedRows::start(RowBytes a, RowBytes b, RowBytes d, int blocksOfRow, int widthOfRow, int height) {
    src1_ = a;
    src2_ = b;
    dst_ = d;
    blocks_ = blocksOfRow;
    width_ = widthOfRow;
    height_ = height;
    join();
}

void JoinedRows::join() {
    // As many whole rows as fit: with 10 values a row 256 / 10 = 25, so 60 rows go as 25, 25 and
    // 10. The width must lie between 1 and room.
    joined_ = std::min(room / width_, height_);
    blocks = joined_ * blocks_;
    width = joined_ * width_;
    const auto read = [this](const RowBytes& src, double* joined) {
        const size_t begin = blocks_ * src.valueSize, rest = width_ * src.valueSize - begin;
        uchar* const to = reinterpret_cast<uchar*>(joined);
        copyRows(src.data, src.step, to, begin, begin, joined_);
        copyRows(src.data + begin, src.step, to + joined_ * begin, rest, rest, joined_);
    };
    read(src1_, src1);
    if (src2_.data) read(src2_, src2);
}

bool JoinedRows::next() {
    const size_t begin = blocks_ * dst_.valueSize, rest = width_ * dst_.valueSize - begin;
    const uchar* const from = reinterpret_cast<const uchar*>(dst);
    copyRows(from, begin, dst_.data, dst_.step, begin, joined_);
    copyRows(from + joined_ * begin, rest, dst_.data + begin, dst_.step, rest, joined_);
    height_ -= joined_;
    if (height_ == 0) return false;
    // An absent second source must stay null, as join() tests for that.
    for (RowBytes* rows : {&src1_, &src2_, &dst_})
        if (rows->data) rows->data += joined_ * rows->step;
    join();
    return true;
}

}  // namespace kx
