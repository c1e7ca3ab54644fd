// A mosaic filled in along the directions in which the image changes little.
//
// Of eight directions around a pixel those count whose gradient is below a threshold between the smallest and the
// largest. Along them the differences between the missing colors and the pixel's own are averaged.
#include <vector>

#include "core/src/numbers/interleave.hpp"
#include "imgproc/src/color/demosaicing.hpp"
#include "kestrix2/core/proxies.hpp"

namespace kx {

namespace {

using namespace simd;
using V = s16x16;  // has room for all sums

// Gradients of every pixel of a row: vertical, horizontal, along the two diagonals by the corners alone, the same with
// the sides; and the mean of the four direct neighbours, doubled.
enum Plane { Vertical, Horizontal, Rising, Falling, RisingSides, FallingSides, Cross, planes };

// `plane` has `cols` values for each of them.
void findGradients(const uchar* row, ptrdiff_t step, int cols, short* plane) {
    for (int start = 1; start < cols - 1; start += V::lanes) {
        const int x = std::min(start, cols - 1 - V::lanes);
        const auto at = [=](int dy, int dx) { return loadAs<V>(row + dy * step + x + dx); };
        const auto apart = [](V a, V b) { return abs(a - b); };
        const V nw = at(-1, -1), n = at(-1, 0), ne = at(-1, 1), w = at(0, -1), e = at(0, 1), sw = at(1, -1),
                s = at(1, 0), se = at(1, 1);
        const V rising = apart(ne, sw) << 1, falling = apart(nw, se) << 1;
        const V values[planes] = {apart(nw, sw) + (apart(n, s) << 1) + apart(ne, se),
                                  apart(nw, ne) + (apart(w, e) << 1) + apart(sw, se),
                                  rising,
                                  falling,
                                  rising + apart(n, w) + apart(s, e),
                                  falling + apart(n, e) + apart(s, w),
                                  (w + n + e + s) >> 1};
        for (int k = 0; k < planes; k++) store(plane + k * ptrdiff_t(cols) + x, values[k]);
    }
}

struct Direction {
    int dy, dx;
};
constexpr Direction directions[8] = {{-1, 0}, {1, 0}, {0, -1}, {0, 1}, {-1, 1}, {1, -1}, {-1, -1}, {1, 1}};

// 1 / (2 n) for n directions, at n % 8, to six digits for 7: results depend on it.
constexpr float scales[8] = {0.0625f, 0.5f, 0.25f, 1 / 6.f, 0.125f, 0.1f, 1 / 12.f, 0.0714286f};

// The two missing colors of 16 pixels: those beside and above a green one, else green and the one at the corners.
// `rows` are the gradients of the row above, of this one and of the one below.
KX_SIMD_INLINE void findColors(const uchar* pixels, ptrdiff_t step, const short* const (&rows)[3], ptrdiff_t pitch,
                               V green, V (&colors)[2]) {
    const auto at = [=](int dy, int dx) { return loadAs<V>(pixels + dy * step + dx); };
    const auto gradient = [&](int plane, int dy, int dx) { return load<V>(rows[1 + dy] + plane * pitch + dx); };

    V gradients[8], least = splat<V>(SHRT_MAX), most{};
    unrolled<8>([&](auto i) KX_INLINED {
        constexpr int dy = directions[i].dy, dx = directions[i].dx;
        V& g = gradients[i];
        if constexpr (i < 4) {
            constexpr int plane = dx == 0 ? Vertical : Horizontal;
            g = gradient(plane, dy, dx) + gradient(plane, 0, 0);
        } else {
            constexpr int corners = dy == dx ? Falling : Rising, sides = dy == dx ? FallingSides : RisingSides;
            g = select(green,
                       gradient(corners, dy, 0) + gradient(corners, dy, dx) + gradient(corners, 0, 0) +
                           gradient(corners, 0, dx),
                       gradient(sides, dy, dx) + gradient(sides, 0, 0));
        }
        least = min(least, g);
        most = max(most, g);
    });
    const V threshold = least + max(most >> 1, splat<V>(1));

    // Sums of the pixel's own color, and of the two others.
    const V center = at(0, 0);
    V same{}, first{}, second{}, n{};
    unrolled<8>([&](auto i) KX_INLINED {
        constexpr int dy = directions[i].dy, dx = directions[i].dx;
        const V counts = gradients[i] < threshold, near = at(dy, dx) << 1, far = at(2 * dy, 2 * dx) + center;
        n -= counts;
        if constexpr (i < 4) {
            const V across = at(2 * dy - dx, 2 * dx - dy) + at(2 * dy + dx, 2 * dx + dy);
            const V corners = at(dy - dx, dx - dy) + at(dy + dx, dx + dy);
            same += far & counts;
            first += (dx == 0 ? select(green, across, near) : near) & counts;
            second += select(green, dx == 0 ? near : across, corners) & counts;
        } else {
            same += select(green, near, far) & counts;
            first += select(green, at(2 * dy, dx) + at(0, dx), gradient(Cross, dy, dx)) & counts;
            second += select(green, at(dy, 0) + at(dy, 2 * dx), near) & counts;
        }
    });
    const f32x8 table = load<f32x8>(scales), low = permute(table, as<u32x8>(widenLow(n))),
                high = permute(table, as<u32x8>(widenHigh(n)));
    const auto shifted = [&](V sum) {
        const V difference = sum - same;
        return center + narrow<V>(nearestInt(toFloat(widenLow(difference)) * low),
                                  nearestInt(toFloat(widenHigh(difference)) * high));
    };
    colors[0] = shifted(first);
    colors[1] = shifted(second);
}

constexpr int stepWidth = 32;

// The inner pixels of a row, at least 32.
template <int dcn>
void fillRow(const uchar* row, ptrdiff_t step, const short* const (&gradients)[3], uchar* dst, int cols,
             bool greenFirst, bool blueRow) {
    const V green[] = {everyOther<int16_t>(), ~everyOther<int16_t>()};
    const s8x32 greenBytes[] = {everyOther<uint8_t>(), ~everyOther<uint8_t>()};
    for (int start = 2; start < cols - 2; start += stepWidth) {
        const int x = std::min(start, cols - 2 - stepWidth);
        const bool isGreen = greenFirst == (x % 2 == 0);
        V colors[2][2];
        unrolled<2>([&](auto half) KX_INLINED {
            const int at = x + half * V::lanes;
            findColors(row + at, step, {gradients[0] + at, gradients[1] + at, gradients[2] + at}, cols, green[isGreen],
                       colors[half]);
        });
        const u8x32 own = load<u8x32>(row + x), first = narrow<u8x32>(colors[0][0], colors[1][0]),
                    second = narrow<u8x32>(colors[0][1], colors[1][1]);
        u8x32 out[dcn];
        out[blueRow ? 0 : 2] = select(greenBytes[isGreen], first, own);
        out[1] = select(greenBytes[isGreen], own, first);
        out[blueRow ? 2 : 0] = second;
        if constexpr (dcn == 4) out[3] = splat<u8x32>(255);
        storeChannels(dst + x * dcn, out);
    }
}

}  // namespace

void demosaicByGradients(const Mat& src, const Mat& _dst, const Mosaic& mosaic) {
    Mat dst = _dst;
    const int cols = src.cols;
    if (cols < stepWidth + 4) {  // as a part of a wider image
        Mat wide(src.rows, stepWidth + 4, KX_8U, Scalar()), result(wide.size(), dst.type());
        src.copyTo(wide.colRange(0, cols));
        demosaicByGradients(wide, result, mosaic);
        result.colRange(0, cols).copyTo(dst);
        return continueEdges(dst, 2, dst.rows - 3);
    }

    // The gradients of three rows, in turn.
    const size_t size = planes * size_t(cols);
    std::vector<short> room(3 * size);
    const auto gradientsOf = [&](int y) { return room.data() + y % 3 * size; };
    const auto prepare = [&](int y) { findGradients(src.ptr(y), src.step[0], cols, gradientsOf(y)); };
    prepare(1);
    prepare(2);
    for (int y = 2; y < src.rows - 2; y++) {
        prepare(y + 1);
        (dst.channels() == 4 ? fillRow<4> : fillRow<3>)(src.ptr(y), src.step[0],
                                                        {gradientsOf(y - 1), gradientsOf(y), gradientsOf(y + 1)},
                                                        dst.ptr(y), cols, mosaic.isGreen(y, 0), mosaic.isBlueRow(y));
    }
    continueEdges(dst, 2, dst.rows - 3);
}

}  // namespace kx
