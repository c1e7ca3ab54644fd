// Copying arrays and filling them with a value, whole or under a mask.
#include "core/src/copying/copy.hpp"

#include <array>
#include <cstring>

#include "core/src/arrays/array_header.hpp"
#include "core/src/arrays/outputs.hpp"
#include "core/src/arrays/rows.hpp"
#include "core/src/copying/scalars.hpp"
#include "core/src/numbers/short_rows.hpp"
#include "core/src/numbers/simd.hpp"
#include "core/src/numbers/tables.hpp"
#include "kestrix2/core/copy.hpp"

namespace kx {

namespace {

// Into the buffer of a device-side array, at the array's own place in it.
void upload(const Mat& src, const UMat& dst) {
    constexpr const char* self = "copyTo";
    KX_CheckIn(self, dst.u, "dst.u != NULL");
    const int dims = src.dims;
    KX_AssertIn(self, dims > 0 && dims < KX_MAX_DIM);
    size_t sizes[KX_MAX_DIM], offsets[KX_MAX_DIM];
    std::copy(src.size.p, src.size.p + dims, sizes);
    header::offsets(dst, offsets);
    // The last dimension is counted in bytes from here on, the others still in elements: 10
    // elements of three floats make 120.
    sizes[dims - 1] *= src.elemSize();
    dst.u->managingAllocator->upload(dst.u, src.data, dims, sizes, offsets, dst.step.p, src.step.p);
}

}  // namespace

void Mat::copyTo(OutputArray _dst) const {
    // An empty source leaves the destination empty too, rather than with its old contents.
    if (empty()) return _dst.release();
    // A destination that can't change its type gets converted values instead of copied bytes, for
    // which the channel counts must agree.
    if (_dst.fixedType() && _dst.type() != type()) {
        const int dtype = _dst.type();
        KX_Assert(channels() == KX_MAT_CN(dtype));
        return convertTo(_dst, dtype);
    }
    if (_dst.isUMat()) {
        _dst.create(dims, size.p, type());
        return upload(*this, _dst.getUMat());
    }
    // The rest reads through a second header, which keeps describing the source if `_dst` is this
    // very object and gets a new header.
    Mat src = *this;
    const Mat dst = createOutput(_dst, src, type(), {&src});
    if (dst.data == src.data) return;
    const size_t esz = src.elemSize();
    forRows([esz](const Rows<2>& p) { copyRows(p.data[0], p.step[0], p.data[1], p.step[1], p.width * esz, p.height); },
            src, dst);
}

void Mat::copyTo(OutputArray _dst, InputArray _mask) const {
    Mat mask = takeOptional(_mask);
    if (!mask.data) return copyTo(_dst);
    const int cn = channels(), mcn = mask.channels();
    KX_Assert(mask.depth() == KX_8U && (mcn == 1 || mcn == cn));
    KX_Check(dims > 2 || size == mask.size, "size() == mask.size()");
    requireSameShape(*this, mask);

    Mat src = *this;
    const Mat dst = createMasked(_dst, src, type(), mask, {&src});
    // For three 16-bit channels, a mask of one channel moves 6 bytes at a time; a mask of three
    // moves 2 and makes the row three times as wide.
    size_t esz = mcn > 1 ? src.elemSize1() : src.elemSize();  // what one byte of the mask decides about
    const BinaryFunc copy = getCopyMaskFunc(esz);
    forRows(
        [&](const Rows<3>& p) {
            // The size goes along as the last parameter because the kernel for sizes without one
            // of their own reads it there.
            copy(p.data[0], p.step[0], p.data[1], p.step[1], p.data[2], p.step[2], p.width * mcn, p.height, &esz);
        },
        src, mask, dst);
}

namespace {

// Elements of up to 16 bytes fill one or three vectors exactly, which are then stored again and again.
template <size_t Size>
void fillFromVectors(const uchar* elem, uchar* dst, size_t step, size_t width, int height) {
    using simd::u8x32;
    // 32 bytes hold a whole number of elements of 1, 2, 4, 8 or 16 bytes. For 3, 6 and 12 it takes
    // 96, so that the pattern can start anew at an element's first byte.
    constexpr size_t n = Size % 3 == 0 ? 3 : 1;
    static constexpr auto order = [] {
        std::array<std::array<uint8_t, 32>, n> t{};
        for (size_t b = 0; b < 32 * n; b++) t[b / 32][b % 32] = b % Size;
        return t;
    }();
    uchar one[16] = {}, pattern[32 * n];
    std::memcpy(one, elem, Size);
    u8x32 v[n];
    for (size_t k = 0; k < n; k++) {
        // The element is loaded into both halves since the shuffle picks bytes within each half
        // only. With 6-byte elements, the second vector starts at byte 32 % 6 = 2 of the element.
        v[k] = simd::shuffleBytes(simd::loadHalves<u8x32>(one, one), simd::load<u8x32>(&order[k]));
        simd::store(pattern + 32 * k, v[k]);
    }
    for (; height > 0; height--, dst += step) {
        size_t x = 0;
        for (; x + sizeof pattern <= width * Size; x += sizeof pattern)
            for (size_t k = 0; k < n; k++) simd::store(dst + x + 32 * k, v[k]);
        // The remainder starts on an element too, so the head of the pattern fits it: of 40
        // elements of 3 bytes, 96 bytes are stored above and 24 here.
        std::memcpy(dst + x, pattern, width * Size - x);
    }
}

// The start of the first row grows to a block that stays in the cache, from which all the rest is copied.
void fillFromBlock(const uchar* elem, size_t esz, uchar* dst, size_t step, size_t width, int height) {
    // The block is a whole number of elements, so that copies of it join without a break: 170
    // elements or 4080 bytes for a size of 24. An element above 4096 bytes is a block by itself.
    const size_t row = width * esz, block = std::min(row, std::max<size_t>(4096 / esz, 1) * esz);
    std::memcpy(dst, elem, esz);
    repeatBytes(dst, esz, block);
    for (int y = 0; y < height; y++)
        for (size_t x = y == 0 ? block : 0; x < row; x += block)
            std::memcpy(dst + y * step + x, dst, std::min(block, row - x));
}

}  // namespace

void fillRows(const uchar* elem, size_t esz, uchar* dst, size_t step, size_t width, int height) {
    // The test of the height also ends the recursion, which asks for a single row.
    if (height > 1 && width * esz < 64) {  // short rows are copies of the first one
        fillRows(elem, esz, dst, step, width, 1);
        // A source step of 0 makes every copy read the first row again.
        return copyRows(dst, 0, dst + step, step, width * esz, height - 1);
    }
    // Equal bytes, as in zeros of any depth, need no pattern, whatever the element size.
    if (std::all_of(elem, elem + esz, [=](uchar b) { return b == *elem; })) {
        for (int y = 0; y < height; y++) std::memset(dst + y * step, *elem, width * esz);
        return;
    }
    withElementSize(esz, [=](auto size) {
        if constexpr (0 < size && size <= 16)
            fillFromVectors<size>(elem, dst, step, width, height);
        else
            fillFromBlock(elem, esz, dst, step, width, height);
    });
}

namespace {

// Converts the first `cn` values with saturation, then repeats them up to `count` values. Those
// first `cn` are written even if `count` is smaller.
template <class T>
void packAs(const Scalar& value, void* buffer, int cn, int count) {
    T* const out = static_cast<T*>(buffer);
    for (int i = 0; i < cn; i++) out[i] = saturate_cast<T>(value[i]);
    for (int i = cn; i < count; i++) out[i] = out[i - cn];
}

void fill(Mat& m, const uchar* elem) {
    const size_t esz = m.elemSize();
    forRows([=](const Rows<1>& p) { fillRows(elem, esz, p.data[0], p.step[0], p.width, p.height); }, m);
}

}  // namespace

// `unroll_to` counts single channel values, not elements: 12 with three channels gives four
// elements. The buffer must hold the larger of this and the channel count.
void scalarToRawData(const Scalar& value, void* buffer, int type, int unroll_to) {
    static constexpr auto pack = byEveryDepth([]<class T> { return packAs<T>; });
    const int cn = KX_MAT_CN(type);
    KX_Assert(cn <= 4);
    pack[KX_MAT_DEPTH(type)](value, buffer, cn, unroll_to);
}

Mat& Mat::operator=(const Scalar& value) {
    if (empty()) return *this;
    alignas(double) uchar elem[KX_CN_MAX * sizeof(double)];
    static constexpr Scalar zero;
    // The comparison is of bytes, so a scalar with a negative zero takes the other branch, which
    // allows four channels at most.
    if (std::memcmp(&value, &zero, sizeof zero) == 0)
        std::memset(elem, 0, elemSize());  // any number of channels
    else
        scalarToRawData(value, elem, type());
    fill(*this, elem);
    return *this;
}

void copyTo(InputArray src, OutputArray dst, InputArray mask) { src.copyTo(dst, mask); }

Mat& Mat::setTo(InputArray value) { return setTo(value, noArray()); }

Mat& Mat::setTo(InputArray _value, InputArray _mask) {
    if (empty()) return *this;
    const Mat value = _value.getMat();
    Mat mask = takeOptional(_mask);
    const int cn = channels(), mcn = mask.channels();
    KX_Check(checkScalar(value, type(), _value.kind(), _InputArray::MAT),
             "checkScalar(value, type(), _value.kind(), _InputArray::MAT )");
    KX_Assert(mask.empty() || (mask.depth() == KX_8U && (mcn == 1 || mcn == cn) && size == mask.size));

    if (mask.empty() && value.type() == KX_64F && value.total() == 4 && cn <= 4) {  // a Scalar, as nearly always
        const double* const v = value.ptr<double>();
        return *this = Scalar(v[0], v[1], v[2], v[3]);
    }
    alignas(double) uchar block[KX_CN_MAX * sizeof(double)];  // at least one element of any type
    // One element is enough here, as filling repeats it.
    if (mask.empty()) {
        convertAndUnrollScalar(value, type(), block, 1);
        fill(*this, block);
        return *this;
    }
    // The mask is read while the array is written, so it must not change along with it.
    if (disturbs(*this, mask)) mask = mask.clone();
    // How many whole elements the block holds, at least one even with the most channels of the
    // widest depth.
    const size_t most = sizeof block / elemSize();
    convertAndUnrollScalar(value, type(), block, std::min(most, total()));
    size_t esz = mcn > 1 ? elemSize1() : elemSize();
    const BinaryFunc copy = getCopyMaskFunc(esz);
    forRows(
        [&](const Rows<2>& p) {
            // Long rows are filled in pieces of up to `most` elements, as the kernel would
            // otherwise read past the block. Each piece starts at the block's beginning, and the
            // source step of 0 does the same for each row.
            for (size_t x = 0, width = p.width; x < width; x += most)
                copy(block, 0, p.data[0] + x * mcn, p.step[0], p.data[1] + x * elemSize(), p.step[1],
                     static_cast<int>(std::min(most, width - x)) * mcn, p.height, &esz);
        },
        mask, *this);
    return *this;
}

}  // namespace kx
