// Pyramids: images smoothed by the weights 1 4 6 4 1 in both directions and halved, and the way back.
//
// Rows are smoothed along their length when first needed and wait in a ring for the smoothing across. Integers add up
// exactly. The order of floating-point sums is part of the result, and in single precision it differs between whole
// groups of four elements and the rest of a row.
#include <algorithm>
#include <climits>
#include <cmath>
#include <cstdlib>
#include <cstring>

#include "core/src/arrays/outputs.hpp"
#include "core/src/numbers/interleave.hpp"
#include "core/src/numbers/lanes.hpp"
#include "core/src/numbers/row_loops.hpp"
#include "core/src/numbers/tables.hpp"
#include "imgproc/src/geometry/picked_bytes.hpp"
#include "kestrix2/core/memory.hpp"
#include "kestrix2/imgproc/geometry.hpp"

namespace kx {

namespace {

using simd::mulAdd;

template <class T>
constexpr bool isByte = std::is_same_v<T, uchar>;
template <class T>  // what holds the sums of a row
using Work = std::conditional_t<isByte<T>, ushort, std::conditional_t<std::is_integral_v<T>, int, T>>;

// A sum of weights 2^bits as an element.
template <class T, int bits>
inline T scaled(Work<T> sum) {
    if constexpr (std::is_integral_v<T>)
        return static_cast<T>((sum + (1 << (bits - 1))) >> bits);
    else
        return sum * (T(1) / (1 << bits));
}

template <class S>
inline S smooth(S a, S b, S c, S d, S e) {
    return static_cast<S>(mulAdd<decltype(b + d)>(c, 6, (b + d) * 4) + a + e);
}
KX_SIMD_INLINE simd::f32x8 smooth(simd::f32x8 a, simd::f32x8 b, simd::f32x8 c, simd::f32x8 d, simd::f32x8 e) {
    using namespace simd;
    return fma(c, splat<f32x8>(6), (b + d) * splat<f32x8>(4)) + a + e;
}

// ---- Down ----

// The five pixels of a row around the place of each column of the result. Most columns need none from outside of the
// source: pixel x is made of those around 2 * x. Beyond them there may be two at the end, of which the second is
// centred a pixel to the right of the first.
class Columns {
public:
    Columns(int from_, int to_, int borderType)
        : from(from_), to(to_), end(std::max(1, std::min((from - 3) / 2 + 1, to))) {
        const int inside = std::min((from - 3) / 2 + 1, to);
        for (int k = 0; k < 5; k++) {
            outside_[0][k] = borderInterpolate(k - 2, from, borderType);
            for (int x = end; x < to; x++)
                outside_[1 + x - end][k] = borderInterpolate(inside - 2 + x + k, from, borderType);
        }
    }

    // Calls f(x, pixels) for the others, with the columns of the source that they are made of.
    template <class F>
    void forOutside(F f) const {
        f(0, outside_[0]);
        for (int x = end; x < to; x++) f(x, outside_[1 + x - end]);
    }

    int from, to;  // pixels in a row of the source and of the result
    int end;       // columns from 1 to here need none from outside

private:
    int outside_[3][5];
};

// Smooths pixels from x on, as many as go at once, and returns the next one.
template <class T, int cn>
int halveRun(const T* src, Work<T>* dst, int x, const Columns& columns) {
    using namespace simd;
    if constexpr (cn == 1 && isByte<T>) {
        const s8x32 first = as<s8x32>(splat<u16x16>(1 | 4 << 8)), second = as<s8x32>(splat<u16x16>(6 | 4 << 8));
        return coverFrom(x, std::min(columns.end, columns.from / 2 - 1), 16, [=](int i) {
            const uchar* const s = src + 2 * i - 2;
            const s16x16 sum = mulAddPairs(load<u8x32>(s), first) + mulAddPairs(load<u8x32>(s + 2), second);
            store(dst + i, as<u16x16>(sum) + (load<u16x16>(s + 4) & splat<u16x16>(255)));
        });
    }
    if constexpr (cn == 1 && std::is_same_v<T, float>)
        return coverFrom(x, std::min(columns.end, columns.from / 2 - 1), 8, [=](int i) {
            f32x8 v[3][2];  // pixels at even and odd places
            for (int k = 0; k < 3; k++) loadChannels(src + 2 * i - 2 + 2 * k, v[k]);
            store(dst + i, smooth(v[0][0], v[0][1], v[1][0], v[1][1], v[2][0]));
        });
    if constexpr (cn == 1 && sizeof(T) == 2)
        return coverFrom(x, std::min(columns.end, columns.from / 2 - 1), 8, [=](int i) {
            using Pair = std::conditional_t<std::is_signed_v<T>, s32x8, u32x8>;
            s32x8 v[3][2];
            for (int k = 0; k < 3; k++) {
                const auto pairs = load<Pair>(src + 2 * i - 2 + 2 * k);
                v[k][0] = as<s32x8>(pairs << 16 >> 16);
                v[k][1] = as<s32x8>(pairs >> 16);
            }
            const s32x8 outer = v[0][0] + v[2][0], inner = v[0][1] + v[1][1] + v[1][0];
            store(dst + i, outer + (inner << 2) + (v[1][0] << 1));
        });
    return x;
}

template <class T>
Work<T> smoothOutside(const T* src, int cn, int channel, const int* pixels) {
    const auto pixel = [=](int k) { return Work<T>(src[pixels[k] * cn + channel]); };
    return smooth(pixel(0), pixel(1), pixel(2), pixel(3), pixel(4));
}

template <class T, int channels>
void halveRow(const T* src, Work<T>* dst, int _cn, const Columns& columns) {
    const int cn = channels ? channels : _cn;
    for (int x = halveRun<T, channels>(src, dst, 1, columns); x < columns.end; x++) {
        const T* const s = src + (2 * x - 2) * cn;
        for (int c = 0; c < cn; c++)
            dst[x * cn + c] = smooth<Work<T>>(s[c], s[c + cn], s[c + 2 * cn], s[c + 3 * cn], s[c + 4 * cn]);
    }
    columns.forOutside([=](int x, const int* pixels) {
        for (int c = 0; c < cn; c++) dst[x * cn + c] = smoothOutside(src, cn, c, pixels);
    });
}

// Rows that are smoothed along their length, and rows of the result from five of them.
template <class T>
class HalvedRows {
public:
    HalvedRows(int cn, const Columns& columns) : cn_(cn), columns_(columns) {}

    size_t size() const { return size_t(columns_.to) * cn_; }

    void make(const T* src, Work<T>* dst) const {
        withChannels<1, 2, 3, 4, 0>(cn_, [&]<int channels>() { halveRow<T, channels>(src, dst, cn_, columns_); });
    }

    void blend(const Work<T>* const (&r)[5], T* dst) const {
        const int width = columns_.to * cn_;
        int x = 0;
        if constexpr (std::is_same_v<T, float>)
            for (; x < valuesInBlocks(width, 4); x++)
                dst[x] = scaled<T, 8>(
                    std::fma(r[2][x] + (r[1][x] + r[3][x]), 4.f, (r[2][x] + r[2][x]) + (r[0][x] + r[4][x])));
        for (; x < width; x++) dst[x] = scaled<T, 8>(smooth(r[0][x], r[1][x], r[2][x], r[3][x], r[4][x]));
    }

private:
    int cn_;
    const Columns& columns_;
};

// Bytes of several channels are taken apart: of every 16 pixels first the sums of one channel, then those of the next.
template <>
class HalvedRows<uchar> {
public:
    HalvedRows(int cn, const Columns& columns)
        : cn_(cn), columns_(columns), row_(isApart() ? size_t(columns.to + 48) * 2 * cn : 0) {}

    size_t size() const { return size_t(columns_.to + 31) / 32 * 32 * cn_; }

    void make(const uchar* src, ushort* dst) {
        withChannels<1, 2, 3, 4, 0>(cn_, [&]<int channels>() {
            if constexpr (channels >= 2)
                makeApart<channels>(src, dst);
            else
                halveRow<uchar, channels>(src, dst, cn_, columns_);
        });
    }

    void blend(const ushort* const (&r)[5], uchar* dst) const {
        if (!isApart())
            blendPlanes<1>(r, dst, columns_.to * cn_);
        else
            withChannels<2, 3, 4>(cn_, [&]<int channels>() { blendPlanes<channels>(r, dst, columns_.to); });
    }

private:
    bool isApart() const { return 2 <= cn_ && cn_ <= 4; }

    template <int cn>
    void makeApart(const uchar* src, ushort* dst) {
        using namespace simd;
        const auto weights = [](int first, int second) {
            return as<s8x32>(splat<u16x16>(static_cast<ushort>(first | second << 8)));
        };
        uchar* const row = row_.data();  // begins two pixels before the source
        std::memcpy(row + 2 * cn, src, columns_.from * cn);
        u8x32 v[cn], next[cn];
        loadChannels(row, v);
        for (int x = 0; x < columns_.to; x += 16) {
            loadChannels(row + (2 * x + 32) * cn, next);
            unrolled<cn>([&](auto c) {
                const u8x32 middle = shiftDown<2>(v[c], next[c]), last = shiftDown<4>(v[c], next[c]);
                const s16x16 sum = mulAddPairs(v[c], weights(1, 4)) + mulAddPairs(middle, weights(6, 4));
                store(dst + x * cn + c * 16, as<u16x16>(sum) + (as<u16x16>(last) & splat<u16x16>(255)));
                v[c] = next[c];
            });
        }
        columns_.forOutside([=](int x, const int* pixels) {
            for (int c = 0; c < cn; c++) dst[x / 16 * 16 * cn + c * 16 + x % 16] = smoothOutside(src, cn, c, pixels);
        });
    }

    template <int planes>
    static void blendPlanes(const ushort* const (&r)[5], uchar* dst, int width) {
        using namespace simd;
        const auto smoothed = [&](int i) {
            const auto row = [&](int k) { return load<u16x16>(r[k] + i); };
            const u16x16 middle = row(2), outer = row(0) + row(4) + splat<u16x16>(128);
            return as<s16x16>((((((row(1) + row(3) + middle) << 1) + middle) << 1) + outer) >> 8);
        };
        for (int x = 0; x < width; x += 32) {
            u8x32 out[planes];
            unrolled<planes>([&](auto c) {
                const int i = x * planes + c * 16;
                out[c] = narrow<u8x32>(smoothed(i), smoothed(i + 16 * planes));
            });
            if (x + 32 <= width) {
                storeChannels(dst + x * planes, out);
            } else {
                uchar rest[32 * planes];
                storeChannels(rest, out);
                std::memcpy(dst + x * planes, rest, (width - x) * planes);
            }
        }
    }

    int cn_;
    const Columns& columns_;
    AutoBuffer<uchar> row_;
};

template <class T>
void pyrDown(const Mat& src, Mat& dst, int borderType, const Columns& columns) {
    using S = Work<T>;
    HalvedRows<T> rows(dst.channels(), columns);
    const size_t pitch = rows.size() + 64 / sizeof(S);
    AutoBuffer<S> room(5 * pitch);
    for (int y = 0, next = -2; y < dst.rows; y++) {
        for (; next <= 2 * y + 2; next++)
            rows.make(src.ptr<T>(borderInterpolate(next, src.rows, borderType)), room.data() + (next + 2) % 5 * pitch);
        const S* r[5];
        for (int k = 0; k < 5; k++) r[k] = room.data() + (2 * y + k) % 5 * pitch;
        rows.blend(r, dst.ptr<T>(y));
    }
}

// ---- Up ----

// Pixels of the source go to the even columns. A row mirrors its beginning and repeats its end.
template <class T, int channels>
void doubleRow(const T* src, Work<T>* dst, int _cn, int width) {
    using S = Work<T>;
    const int cn = channels ? channels : _cn, last = width - 1;
    for (int i = 0; i < cn; i++) {
        const auto s = [=](int x) { return S(src[x * cn + i]); };
        const auto put = [=](int x, S v) { dst[x * cn + i] = v; };
        if (width == 1) {
            put(0, s(0) * 8);
        } else {
            put(0, mulAdd(s(0), S(6), s(1) * 2));
            put(1, (s(0) + s(1)) * 4);
            put(2 * last, mulAdd(s(last), S(7), s(last - 1)));
        }
        put(2 * last + 1, s(last) * 8);
        put(2 * last + 2, s(last) * 8);
    }
    int x = 1;
    if constexpr (channels == 1 && !std::is_same_v<T, double>) {
        using namespace simd;
        using V = simd::Vec<S>;
        x = coverFrom(x, last, 8, [=](int i) {
            const V before = loadAs<V>(src + i - 1), v = loadAs<V>(src + i), next = loadAs<V>(src + i + 1);
            storeChannels(dst + 2 * i, {mulAdd(v, splat<V>(6), before) + next, (v + next) * splat<V>(4)});
        });
    }
    for (; x < last; x++) {
        const T* const s = src + x * cn;
        S* const d = dst + 2 * x * cn;
        for (int i = 0; i < cn; i++) {
            d[i] = mulAdd(S(s[i]), S(6), S(s[i - cn])) + S(s[i + cn]);
            d[i + cn] = (S(s[i]) + S(s[i + cn])) * 4;
        }
    }
}

// A row beyond the double is that of the last row of the source again.
void repeatLastRow(const Mat& src, Mat& dst) {
    if (const int last = 2 * src.rows; last < dst.rows)
        std::memcpy(dst.ptr(last), dst.ptr(last - 2), dst.cols * dst.elemSize());
}

template <class T>
void pyrUp(const Mat& src, Mat& dst) {
    using S = Work<T>;
    const int cn = src.channels(), width = dst.cols * cn;
    const size_t pitch = size_t(2 * src.cols + 1) * cn + 64 / sizeof(S);
    AutoBuffer<S> room(3 * pitch);
    for (int y = 0, next = -1; y < src.rows; y++) {
        for (; next <= y + 1; next++) {
            const int row = next < 0 ? std::min(1, src.rows - 1) : std::min(next, src.rows - 1);
            withChannels<1, 2, 3, 4, 0>(cn, [&]<int channels>() {
                doubleRow<T, channels>(src.ptr<T>(row), room.data() + (next + 1) % 3 * pitch, cn, src.cols);
            });
        }
        const S* r[3];
        for (int k = 0; k < 3; k++) r[k] = room.data() + (y + k) % 3 * pitch;
        if (2 * y + 1 < dst.rows) {
            T* const d = dst.ptr<T>(2 * y + 1);
            int x = 0;
            if constexpr (std::is_same_v<T, float>)
                for (; x < valuesInBlocks(width, 4); x++) d[x] = (r[1][x] + r[2][x]) * 0.0625f;
            for (; x < width; x++) d[x] = scaled<T, 6>((r[1][x] + r[2][x]) * 4);
        }
        T* const d = dst.ptr<T>(2 * y);
        for (int x = 0; x < width; x++) d[x] = scaled<T, 6>(mulAdd(r[1][x], S(6), r[0][x]) + r[2][x]);
    }
    repeatLastRow(src, dst);
}

// Bytes are smoothed across the rows first, which gives fewer sums. The factor 4 of all sums at odd places is left out
// until they are scaled.
class ByteDoubling {
public:
    ByteDoubling(const Mat& src, Mat& dst)
        : cn_(src.channels()),
          width_(dst.cols * cn_),
          sums_(size_t(src.cols + 3) * cn_ + 32),
          pairs_(cn_ == 1 ? 0 : 2 * size_t(src.cols + 1) * cn_ + 64),
          order_(cn_ == 1 ? 0 : width_, static_cast<int>(pairs_.size()), [this](int* places) {
              for (int i = 0; cn_ > 1 && i < width_; i++) {
                  const int x = i / cn_, element = x / 2 * cn_ + i % cn_;
                  places[i] = element / 16 * 32 + x % 2 * 16 + element % 16;
              }
          }) {}

    // The rows of the result at the place of row b, and between b and c.
    void makeEven(const uchar* a, const uchar* b, const uchar* c, int n, uchar* dst) {
        ushort* const sums = sums_.data() + cn_;
        for (int x = 0; x < n; x++) sums[x] = static_cast<ushort>(a[x] + 6 * b[x] + c[x]);
        expand<6>(n, dst);
    }
    void makeOdd(const uchar* b, const uchar* c, int n, uchar* dst) {
        ushort* const sums = sums_.data() + cn_;
        for (int x = 0; x < n; x++) sums[x] = static_cast<ushort>(b[x] + c[x]);
        expand<4>(n, dst);
    }

private:
    // Makes a row from `n` sums with weights 2^bits.
    template <int bits>
    void expand(int n, uchar* dst) {
        using namespace simd;
        const int cn = cn_;
        ushort* const sums = sums_.data() + cn;
        std::copy_n(sums + (n > cn ? cn : 0), cn, sums - cn);
        for (int x = n; x < n + 2 * cn; x++) sums[x] = sums[x - cn];

        const auto at = [=](int x) { return load<u16x16>(sums + x); };
        const auto even = [=](int x) {
            const u16x16 v = at(x), sum = (v << 2) + (v << 1) + at(x - cn) + at(x + cn);
            return (sum + splat<u16x16>(1 << (bits - 1))) >> bits;
        };
        const auto odd = [=](int x) { return (at(x) + at(x + cn) + splat<u16x16>(1 << (bits - 3))) >> (bits - 2); };
        if (cn == 1) return storeBytes(dst, width_, [=](int x) { return as<u8x32>(even(x / 2) | odd(x / 2) << 8); });
        for (int x = 0; x < n + cn; x += 16)
            store(pairs_.data() + 2 * x, narrow<u8x32>(as<s16x16>(even(x)), as<s16x16>(odd(x))));
        order_.copy(pairs_.data(), dst, width_);
    }

    int cn_, width_;
    AutoBuffer<ushort> sums_;  // of a column, with a pixel before the first and two behind the last
    AutoBuffer<uchar> pairs_;  // 16 bytes for even pixels, 16 for odd ones, and so on
    PickedBytes order_;
};

template <>
void pyrUp<uchar>(const Mat& src, Mat& dst) {
    ByteDoubling rows(src, dst);
    const int n = src.cols * src.channels();
    for (int y = 0; y < src.rows; y++) {
        const uchar* const b = src.ptr(y);
        const uchar* const c = src.ptr(std::min(y + 1, src.rows - 1));
        rows.makeEven(src.ptr(y ? y - 1 : std::min(1, src.rows - 1)), b, c, n, dst.ptr(2 * y));
        if (2 * y + 1 < dst.rows) rows.makeOdd(b, c, n, dst.ptr(2 * y + 1));
    }
    repeatLastRow(src, dst);
}

constexpr auto pyrDownTab = byImageDepth([]<class T> { return pyrDown<T>; });
constexpr auto pyrUpTab = byImageDepth([]<class T> { return pyrUp<T>; });

void requireShortRows(int width, const Mat& m, const char* function) {
    KX_RequireIn(function, width * m.elemSize() <= 1 << 30, Error::OutOfRange, "The rows are too long");
}

bool isGiven(const Size& size) { return size.width > 0 && size.height > 0; }

}  // namespace

void pyrDown(InputArray _src, OutputArray _dst, const Size& dstsize, int borderType) {
    KX_Assert(borderType != BORDER_CONSTANT);
    Mat src = _src.getMat();
    const auto kernel = pyrDownTab[src.depth()];
    KX_Require(kernel, Error::UnsupportedFormat, "");
    KX_CheckIn("pyrDown_", !src.empty(), "!_src.empty()");
    const Size size = isGiven(dstsize) ? dstsize : Size((src.cols + 1) / 2, (src.rows + 1) / 2);
    const auto fits = [](int64 to, int from) { return from > 0 && std::abs(to * 2 - from) <= 2; };
    KX_CheckIn("pyrDown_", fits(size.width, src.cols) && fits(size.height, src.rows),
               "ssize.width > 0 && ssize.height > 0 && std::abs(dsize.width*2 - ssize.width) <= 2 && "
               "std::abs(dsize.height*2 - ssize.height) <= 2");
    requireShortRows(src.cols, src, "pyrDown");
    const Columns columns(src.cols, size.width, borderType);
    Mat dst = createOutput(_dst, size.height, size.width, src.type(), {&src});
    kernel(src, dst, borderType, columns);
}

void pyrUp(InputArray _src, OutputArray _dst, const Size& dstsize, int borderType) {
    KX_Assert(borderType == BORDER_DEFAULT);
    Mat src = _src.getMat();
    const auto kernel = pyrUpTab[src.depth()];
    KX_Require(kernel, Error::UnsupportedFormat, "");
    const Size size = isGiven(dstsize) ? dstsize : Size(src.cols * 2, src.rows * 2);
    const auto fits = [](int64 to, int from) { return std::abs(to - from * int64(2)) == to % 2; };
    KX_CheckIn("pyrUp_", src.dims <= 2 && fits(size.width, src.cols) && fits(size.height, src.rows),
               "std::abs(dsize.width - ssize.width*2) == dsize.width % 2 && "
               "std::abs(dsize.height - ssize.height*2) == dsize.height % 2");
    KX_CheckIn("pyrUp_", !src.empty() || !isGiven(size), "!_src.empty()");
    requireShortRows(size.width, src, "pyrUp");
    Mat dst = createOutput(_dst, size.height, size.width, src.type(), {&src});
    if (!src.empty()) kernel(src, dst);
}

void buildPyramid(InputArray _src, OutputArrayOfArrays _dst, int maxlevel, int borderType) {
    KX_Assert(borderType != BORDER_CONSTANT);
    KX_Assert(maxlevel >= 0);
    KX_Assert(maxlevel < INT_MAX);
    const auto build = [&](const auto& src, auto level) {
        _dst.create(maxlevel + 1, 1, 0, -1);
        level(0) = src;
        for (int i = 1; i <= maxlevel; i++) pyrDown(level(i - 1), level(i), Size(), borderType);
    };
    if (_src.dims() <= 2 && _dst.kind() == _InputArray::STD_VECTOR_UMAT)
        build(_src.getUMat(), [&](int i) -> UMat& { return _dst.getUMatRef(i); });
    else
        build(_src.getMat(), [&](int i) -> Mat& { return _dst.getMatRef(i); });
}

}  // namespace kx
