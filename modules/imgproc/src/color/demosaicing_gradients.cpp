// A mosaic filled in along the directions in which the image changes little.
//
// Of eight directions around a pixel those count whose gradient is below a threshold between the smallest and the
// largest. Along them the differences between the missing colors and the pixel's own are averaged.
#include <vector>

#include "core/src/numbers/simd.hpp"
#include "imgproc/src/color/demosaicing.hpp"
#include "kestrix2/core/saturate.hpp"

namespace kx {

namespace {

using simd::unrolled;

// Gradients of every pixel of a row: vertical, horizontal, along the two diagonals by the corners alone, the same with
// the sides; and the mean of the four direct neighbours, doubled.
enum Plane { Vertical, Horizontal, Rising, Falling, RisingSides, FallingSides, Cross, planes };

void findGradients(const uchar* row, ptrdiff_t step, int cols, ushort* const (&plane)[planes]) {
    for (int x = 1; x < cols - 1; x++) {
        const uchar *const s = row + x, *const up = s - step, *const down = s + step;
        const auto apart = [](int a, int b) { return a > b ? a - b : b - a; };
        const int rising = 2 * apart(up[1], down[-1]), falling = 2 * apart(up[-1], down[1]);
        const int values[planes] = {apart(up[-1], down[-1]) + 2 * apart(*up, *down) + apart(up[1], down[1]),
                                    apart(up[-1], up[1]) + 2 * apart(s[-1], s[1]) + apart(down[-1], down[1]),
                                    rising,
                                    falling,
                                    rising + apart(*up, s[-1]) + apart(*down, s[1]),
                                    falling + apart(*up, s[1]) + apart(*down, s[-1]),
                                    (s[-1] + *up + s[1] + *down) >> 1};
        for (int k = 0; k < planes; k++) plane[k][x] = static_cast<ushort>(values[k]);
    }
}

struct Direction {
    int dy, dx;
};
constexpr Direction directions[8] = {{-1, 0}, {1, 0}, {0, -1}, {0, 1}, {-1, 1}, {1, -1}, {-1, -1}, {1, 1}};

// 1 / (2 n) for n directions; that for 7 has always been a little larger.
constexpr float scales[] = {0, 0.5f, 0.25f, 1 / 6.f, 0.125f, 0.1f, 1 / 12.f, 0.0714286f, 0.0625f};

}  // namespace

void demosaicByGradients(const Mat& src, const Mat& _dst, const Mosaic& mosaic) {
    Mat dst = _dst;
    const int cols = src.cols, dcn = dst.channels();
    const ptrdiff_t step = src.step[0];

    // The gradients of three rows, in turn.
    std::vector<ushort> room(3 * planes * size_t(cols));
    const auto planesOf = [&](int y) { return room.data() + y % 3 * planes * size_t(cols); };
    const auto prepare = [&](int y) {
        ushort* plane[planes];
        for (int k = 0; k < planes; k++) plane[k] = planesOf(y) + k * size_t(cols);
        findGradients(src.ptr(y), step, cols, plane);
    };
    prepare(1);
    prepare(2);
    for (int y = 2; y < src.rows - 2; y++) {
        prepare(y + 1);
        const ushort* const rows[] = {planesOf(y - 1), planesOf(y), planesOf(y + 1)};
        const int own = mosaic.isBlueRow(y) ? 0 : 2, other = 2 - own;
        const auto fill = [&]<bool green>(int x) {
            const uchar* const s = src.ptr(y) + x;
            const auto at = [=](int dy, int dx) -> int { return s[dy * step + dx]; };
            const auto gradient = [&](int plane, int dy, int dx) -> int {
                return rows[1 + dy][plane * size_t(cols) + x + dx];
            };

            int gradients[8], least = INT_MAX, most = 0;
            unrolled<8>([&](auto i) {
                constexpr int dy = directions[i].dy, dx = directions[i].dx;
                int& g = gradients[i];
                if (i < 4) {
                    const int plane = dx == 0 ? Vertical : Horizontal;
                    g = gradient(plane, dy, dx) + gradient(plane, 0, 0);
                } else if (green) {
                    const int plane = dy == dx ? Falling : Rising;
                    g = gradient(plane, dy, 0) + gradient(plane, dy, dx) + gradient(plane, 0, 0) +
                        gradient(plane, 0, dx);
                } else {
                    const int plane = dy == dx ? FallingSides : RisingSides;
                    g = gradient(plane, dy, dx) + gradient(plane, 0, 0);
                }
                least = std::min(least, g);
                most = std::max(most, g);
            });
            const int threshold = least + std::max(most >> 1, 1);

            // Sums of the pixel's own color, and of two others: beside it and above it at a green pixel, else green and
            // the one at the corners.
            int same = 0, first = 0, second = 0, n = 0;
            unrolled<8>([&](auto i) {
                constexpr int dy = directions[i].dy, dx = directions[i].dx;
                if (gradients[i] >= threshold) return;
                n++;
                if (!green) {
                    same += at(2 * dy, 2 * dx) + *s;
                    first += i < 4 ? 2 * at(dy, dx) : gradient(Cross, dy, dx);
                    second += i < 4 ? at(dy - dx, dx - dy) + at(dy + dx, dx + dy) : 2 * at(dy, dx);
                } else if (i < 4) {
                    const int along = 2 * at(dy, dx),
                              across = at(2 * dy - dx, 2 * dx - dy) + at(2 * dy + dx, 2 * dx + dy);
                    same += at(2 * dy, 2 * dx) + *s;
                    first += dx == 0 ? across : along;
                    second += dx == 0 ? along : across;
                } else {
                    same += 2 * at(dy, dx);
                    first += at(2 * dy, dx) + at(0, dx);
                    second += at(dy, 0) + at(dy, 2 * dx);
                }
            });
            const auto shifted = [&](int sum) {
                return saturate_cast<uchar>(*s + kxRound(static_cast<float>(sum - same) * scales[n]));
            };
            uchar* const d = dst.ptr(y) + x * dcn;
            d[green ? own : 1] = shifted(first);
            d[other] = shifted(second);
            d[green ? 1 : own] = *s;
            if (dcn == 4) d[3] = 255;
        };
        for (int x = 2; x < cols - 2; x++)
            mosaic.isGreen(y, x) ? fill.template operator()<true>(x) : fill.template operator()<false>(x);
    }
    continueEdges(dst, 2, dst.rows - 3);
}

}  // namespace kx
