// Pyramids: images smoothed by the weights 1 4 6 4 1 in both directions and halved, and the way back.
//
// Rows are smoothed along their length when first needed and wait in a ring for the smoothing across. Integers add up
// exactly. The order of floating-point sums is part of the result, and in single precision it differs between whole
// groups of four elements and the rest of a row.
#include <algorithm>
#include <cmath>
#include <cstdlib>
#include <cstring>

#include "core/src/arrays/outputs.hpp"
#include "core/src/numbers/tables.hpp"
#include "kestrix2/core/memory.hpp"
#include "kestrix2/imgproc/geometry.hpp"

namespace kx {

namespace {

template <class T>  // what holds the sums of a row
using Work = std::conditional_t<std::is_integral_v<T>, int, T>;

inline int mulAdd(int a, int b, int c) { return a * b + c; }
inline float mulAdd(float a, float b, float c) { return std::fma(a, b, c); }
inline double mulAdd(double a, double b, double c) { return std::fma(a, b, c); }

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
    return mulAdd(c, S(6), (b + d) * 4) + a + e;
}

constexpr int wholeGroups(int width) { return width - width % 4; }

// ---- Down ----

// Where the five pixels for a column of the result lie in a row of the source.
struct Column {
    int x;
    int pixels[5];
};

// The columns that reach beyond the source: the first one and up to two at the end. Between them pixel x of the result
// is made of those around 2 * x. Of two at the end, the second one is centred a pixel to the right of the first.
struct Edges {
    Edges(int from, int to, int borderType) : end(std::min((from - 3) / 2 + 1, to)) {
        add(0, -2, from, borderType);
        for (int x = std::max(end, 1); x < to; x++) add(x, 2 * end - 2 + x - end, from, borderType);
    }

    Column columns[3];
    int count = 0;
    int end;  // of the columns that need none from outside

private:
    void add(int x, int first, int from, int borderType) {
        Column& c = columns[count++];
        c.x = x;
        for (int i = 0; i < 5; i++) c.pixels[i] = borderInterpolate(first + i, from, borderType);
    }
};

template <class T>
void halveRow(const T* src, Work<T>* dst, int cn, const Edges& edges) {
    using S = Work<T>;
    for (const Column* c = edges.columns; c != edges.columns + edges.count; c++)
        for (int i = 0; i < cn; i++) {
            const auto pixel = [&](int k) { return S(src[c->pixels[k] * cn + i]); };
            dst[c->x * cn + i] = smooth(pixel(0), pixel(1), pixel(2), pixel(3), pixel(4));
        }
    for (int x = 1; x < edges.end; x++) {
        const T* const s = src + (2 * x - 2) * cn;
        for (int i = 0; i < cn; i++)
            dst[x * cn + i] = smooth(S(s[i]), S(s[i + cn]), S(s[i + 2 * cn]), S(s[i + 3 * cn]), S(s[i + 4 * cn]));
    }
}

template <class T>
void pyrDown(const Mat& src, Mat& dst, int borderType, const Edges& edges) {
    using S = Work<T>;
    const int cn = src.channels(), width = dst.cols * cn;
    const size_t pitch = width + 64 / sizeof(S);
    AutoBuffer<S> room(5 * pitch);
    for (int y = 0, next = -2; y < dst.rows; y++) {
        for (; next <= 2 * y + 2; next++)
            halveRow(src.ptr<T>(borderInterpolate(next, src.rows, borderType)), room.data() + (next + 2) % 5 * pitch,
                     cn, edges);
        const S* r[5];
        for (int k = 0; k < 5; k++) r[k] = room.data() + (2 * y + k) % 5 * pitch;
        T* const d = dst.ptr<T>(y);
        int x = 0;
        if constexpr (std::is_same_v<T, float>)
            for (; x < wholeGroups(width); x++)
                d[x] = scaled<T, 8>(
                    std::fma(r[2][x] + (r[1][x] + r[3][x]), 4.f, (r[2][x] + r[2][x]) + (r[0][x] + r[4][x])));
        for (; x < width; x++) d[x] = scaled<T, 8>(smooth(r[0][x], r[1][x], r[2][x], r[3][x], r[4][x]));
    }
}

// ---- Up ----

// Pixels of the source go to the even columns. A row mirrors its beginning and repeats its end.
template <class T>
void doubleRow(const T* src, Work<T>* dst, int cn, int width) {
    using S = Work<T>;
    const int last = width - 1;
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
    for (int x = 1; x < last; x++) {
        const T* const s = src + x * cn;
        S* const d = dst + 2 * x * cn;
        for (int i = 0; i < cn; i++) {
            d[i] = mulAdd(S(s[i]), S(6), S(s[i - cn])) + S(s[i + cn]);
            d[i + cn] = (S(s[i]) + S(s[i + cn])) * 4;
        }
    }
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
            doubleRow(src.ptr<T>(row), room.data() + (next + 1) % 3 * pitch, cn, src.cols);
        }
        const S* r[3];
        for (int k = 0; k < 3; k++) r[k] = room.data() + (y + k) % 3 * pitch;
        if (2 * y + 1 < dst.rows) {
            T* const d = dst.ptr<T>(2 * y + 1);
            int x = 0;
            if constexpr (std::is_same_v<T, float>)
                for (; x < wholeGroups(width); x++) d[x] = (r[1][x] + r[2][x]) * 0.0625f;
            for (; x < width; x++) d[x] = scaled<T, 6>((r[1][x] + r[2][x]) * 4);
        }
        T* const d = dst.ptr<T>(2 * y);
        for (int x = 0; x < width; x++) d[x] = scaled<T, 6>(mulAdd(r[1][x], S(6), r[0][x]) + r[2][x]);
    }
    if (const int last = 2 * src.rows; last < dst.rows)
        std::memcpy(dst.ptr(last), dst.ptr(last - 2), dst.cols * dst.elemSize());
}

template <class T>
constexpr bool hasPyramids = !std::is_same_v<T, schar> && !std::is_same_v<T, int>;

constexpr auto pyrDownTab = byDepth([]<class T>() -> void (*)(const Mat&, Mat&, int, const Edges&) {
    if constexpr (hasPyramids<T>) return pyrDown<T>;
    return nullptr;
});
constexpr auto pyrUpTab = byDepth([]<class T>() -> void (*)(const Mat&, Mat&) {
    if constexpr (hasPyramids<T>) return pyrUp<T>;
    return nullptr;
});

bool isGiven(const Size& size) { return size.width > 0 && size.height > 0; }

}  // namespace

void pyrDown(InputArray _src, OutputArray _dst, const Size& dstsize, int borderType) {
    KX_Check(borderType != BORDER_CONSTANT, "borderType != BORDER_CONSTANT");
    Mat src = _src.getMat();
    const auto kernel = pyrDownTab[src.depth()];
    KX_Require(kernel, Error::UnsupportedFormat, "");
    KX_RequireIn("pyrDown_", !src.empty(), Error::AssertionFailed, "!_src.empty()");
    const Size size = isGiven(dstsize) ? dstsize : Size((src.cols + 1) / 2, (src.rows + 1) / 2);
    const auto fits = [](int64 to, int from) { return from > 0 && std::abs(to * 2 - from) <= 2; };
    KX_RequireIn("pyrDown_", fits(size.width, src.cols) && fits(size.height, src.rows), Error::AssertionFailed,
                 "ssize.width > 0 && ssize.height > 0 && std::abs(dsize.width*2 - ssize.width) <= 2 && "
                 "std::abs(dsize.height*2 - ssize.height) <= 2");
    const Edges edges(src.cols, size.width, borderType);
    Mat dst = createOutput(_dst, size.height, size.width, src.type(), {&src});
    kernel(src, dst, borderType, edges);
}

void pyrUp(InputArray _src, OutputArray _dst, const Size& dstsize, int borderType) {
    KX_Check(borderType == BORDER_DEFAULT, "borderType == BORDER_DEFAULT");
    Mat src = _src.getMat();
    const auto kernel = pyrUpTab[src.depth()];
    KX_Require(kernel, Error::UnsupportedFormat, "");
    const Size size = isGiven(dstsize) ? dstsize : Size(src.cols * 2, src.rows * 2);
    const auto fits = [](int64 to, int from) { return std::abs(to - from * int64(2)) == to % 2; };
    KX_RequireIn("pyrUp_", src.dims <= 2 && fits(size.width, src.cols) && fits(size.height, src.rows),
                 Error::AssertionFailed,
                 "std::abs(dsize.width - ssize.width*2) == dsize.width % 2 && "
                 "std::abs(dsize.height - ssize.height*2) == dsize.height % 2");
    KX_RequireIn("pyrUp_", !src.empty() || !isGiven(size), Error::AssertionFailed, "!_src.empty()");
    Mat dst = createOutput(_dst, size.height, size.width, src.type(), {&src});
    if (!src.empty()) kernel(src, dst);
}

void buildPyramid(InputArray _src, OutputArrayOfArrays _dst, int maxlevel, int borderType) {
    KX_Check(borderType != BORDER_CONSTANT, "borderType != BORDER_CONSTANT");
    KX_Assert(maxlevel >= 0);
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
