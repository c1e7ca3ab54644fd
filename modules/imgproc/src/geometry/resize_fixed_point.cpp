// Linear resizing in fixed point: weights are rounded once, everything else is exact or clamped.
#include <algorithm>
#include <cmath>

#include "core/src/numbers/tables.hpp"
#include "imgproc/src/geometry/resize.hpp"
#include "imgproc/src/numbers/fixed_point.hpp"
#include "kestrix2/core/memory.hpp"

namespace kx {

namespace {

// The two neighbours of every place along one axis, and the second one's weight. Places from `begin` to `end` have two.
template <class F>
struct Places {
    struct Place {
        int pixel;
        F first, second;
    };

    Places(int from, int to, double factor) : begin(0), end(to), at_(to) {
        const double step = 1 / factor;
        for (int i = 0; i < to; i++) {
            const double x = (i + 0.5) * step - 0.5;
            const int pixel = kxFloor(x);
            if (pixel < 0 || from == 1) {
                begin = i + 1;
            } else if (pixel >= from - 1) {
                end = std::min(end, i);
            } else {
                const F second = F::of(softdouble(x - pixel));
                at_[i] = {pixel, F::one() - second, second};
            }
        }
        end = std::max(begin, end);
    }

    const Place& operator[](int i) const { return at_[i]; }

    int begin, end;

private:
    AutoBuffer<Place> at_;
};

template <class T, class F>
void resizeRow(const T* src, int cn, int last, const Places<F>& columns, F* dst, int width) {
    for (int x = 0; x < columns.begin; x++)
        for (int c = 0; c < cn; c++) dst[x * cn + c] = F::of(src[c]);
    for (int x = columns.begin; x < columns.end; x++) {
        const auto p = columns[x];
        const T* const s = src + p.pixel * cn;
        for (int c = 0; c < cn; c++) dst[x * cn + c] = p.first * s[c] + p.second * s[cn + c];
    }
    for (int x = columns.end; x < width; x++)
        for (int c = 0; c < cn; c++) dst[x * cn + c] = F::of(src[last * cn + c]);
}

template <class T, class F>
void resizeFixedPoint(const Resizing& r) {
    const Places<F> columns(r.from.width, r.to.width, r.factorX), lines(r.from.height, r.to.height, r.factorY);
    const int width = r.to.width * r.cn;
    AutoBuffer<F> room(2 * size_t(width));
    int held[2] = {-1, -1};
    const auto row = [&](int y) {
        F* const line = room.data() + y % 2 * size_t(width);
        if (held[y % 2] != y) resizeRow(r.srcRow<T>(y), r.cn, r.from.width - 1, columns, line, r.to.width);
        held[y % 2] = y;
        return line;
    };
    for (int y = 0; y < r.to.height; y++) {
        T* const dst = r.dstRow<T>(y);
        if (y < lines.begin || y >= lines.end) {
            const F* const line = row(y < lines.begin ? 0 : r.from.height - 1);
            for (int x = 0; x < width; x++) dst[x] = line[x].template to<T>();
        } else {
            const auto [upper, first, second] = lines[y];
            const F *const a = row(upper), *const b = row(upper + 1);
            for (int x = 0; x < width; x++) dst[x] = (first * a[x] + second * b[x]).template to<T>();
        }
    }
}

}  // namespace

constinit const ResizeTable resizeFixedPointTab = {
    resizeFixedPoint<uchar, ufixedpoint16>, resizeFixedPoint<schar, fixedpoint32>,
    resizeFixedPoint<ushort, ufixedpoint32>, resizeFixedPoint<short, fixedpoint32>,
    resizeFixedPoint<int, fixedpoint64>};

}  // namespace kx
