// Walking arrays of one shape in the longest rows that all of them store without gaps.
#pragma once

#include <algorithm>

#include "kestrix2/core/proxies.hpp"

namespace kx {

// Rows of elements at the same place of N arrays.
template <int N>
struct Plane {
    uchar* data[N];
    size_t step[N];  // bytes from row to row
    int width;       // elements a row
    int height;
};

// Calls f(Plane) for all elements of the arrays: once for up to two dimensions, with a single row if none has a gap and
// an int can count its values. The bytes of a row fit an int. Rows too long for that are cut, at a multiple of 64
// elements so that no block of a kernel is.
template <class F, class... M>
void forPlanes(F f, const M&... m) {
    constexpr int n = sizeof...(M);
    const Mat* const arrays[n] = {&m...};
    const Mat& a = *arrays[0];
    if (a.empty()) return;

    int d = a.dims - 1;  // the dimensions from here on lie within a row
    size_t width = a.size[d];
    const auto gapless = [&](int i) { return a.size[i] == 1 || ((m.step[i] == width * m.elemSize()) && ...); };
    const auto countable = [&](int i) { return width * a.size[i] * a.channels() < INT_MAX; };
    while (d > 0 && gapless(d - 1) && countable(d - 1)) width *= a.size[--d];

    const size_t esz = std::max({m.elemSize()...}),
                 most = width * esz <= INT_MAX ? width : (INT_MAX / esz) & ~size_t(63);
    size_t planes = 1;
    for (int i = 0; i < d - 1; i++) planes *= a.size[i];
    for (size_t plane = 0; plane < planes; plane++) {
        for (size_t x = 0; x < width; x += most) {
            Plane<n> p;
            p.width = static_cast<int>(std::min(most, width - x));
            p.height = d > 0 ? a.size[d - 1] : 1;
            for (int k = 0; k < n; k++) {
                const Mat& b = *arrays[k];
                p.data[k] = b.data + x * b.elemSize();
                p.step[k] = d > 0 ? b.step[d - 1] : 0;
                size_t rest = plane;
                for (int i = d - 2; i >= 0; i--) {
                    p.data[k] += rest % a.size[i] * b.step[i];
                    rest /= a.size[i];
                }
            }
            f(p);
        }
    }
}

// Makes `out` an array and returns it in just this shape: a vector that takes a column would else appear as a row.
inline Mat createAs(OutputArray out, int dims, const int* sizes, int type) {
    if (dims == 0 && out.kind() == _InputArray::STD_VECTOR_VALUES)
        out.create(Size(), type);
    else
        out.create(dims, sizes, type);
    const Mat m = out.getMat();
    return dims == 2 && m.rows != sizes[0] && !m.empty() ? m.reshape(0, sizes[0]) : m;
}
inline Mat createAs(OutputArray out, int rows, int cols, int type) {
    const int sizes[] = {rows, cols};
    return createAs(out, 2, sizes, type);
}

// The same in the shape of `m`.
inline Mat createLike(const Mat& m, OutputArray out, int type) {
    if (out.isMat()) {
        const Mat& present = *static_cast<const Mat*>(out.getObj());
        if (present.data && present.type() == type && present.size == m.size) return present;
    }
    return createAs(out, m.dims, m.size.p, type);
}

// Walking arrays of different shapes together ends in this error.
inline void requireSameShape(const Mat& a, const Mat& b) {
    KX_RequireIn("init", a.size == b.size, Error::AssertionFailed, "A.size == arrays[i0]->size");
}

// Whether writing an element of `out` may change another one of `in`, which must then be read from a copy. Arrays that
// coincide element by element don't disturb each other, nor do views that lie side by side in one image.
inline bool disturbs(const Mat& out, const Mat& in) {
    if (in.u != out.u && in.u && out.u) return false;
    if (in.empty() || out.empty()) return false;
    if (in.data == out.data) return in.dims != out.dims || !std::equal(in.step.p, in.step.p + in.dims, out.step.p);
    const auto end = [](const Mat& m) {
        const uchar* p = m.data + m.elemSize();
        for (int i = 0; i < m.dims; i++) p += (m.size[i] - 1) * m.step[i];
        return p;
    };
    if (in.data >= end(out) || out.data >= end(in)) return false;
    if (in.dims != 2 || out.dims != 2 || in.step[0] != out.step[0]) return true;
    const ptrdiff_t step = in.step[0], right = ((in.data - out.data) % step + step) % step;
    return right < ptrdiff_t(out.cols * out.elemSize()) || right + ptrdiff_t(in.cols * in.elemSize()) > step;
}

// Whether elements of `m` lie in the memory that `out` holds now.
inline bool sharesMemory(const Mat& m, OutputArray out) {
    const int kind = out.kind();
    if (m.empty() || (kind != _InputArray::MAT && kind != _InputArray::STD_VECTOR_VALUES)) return false;
    const Mat held = out.getMat();
    return held.datastart <= m.data && m.data < held.datacap;
}

// The array of an input that can be read after `out` was created: copied if it lies in a vector that may move when it
// grows.
inline Mat stableInput(InputArray in, OutputArray out) {
    const Mat src = in.getMat();
    return out.kind() == _InputArray::STD_VECTOR_VALUES && sharesMemory(src, out) ? src.clone() : src;
}

}  // namespace kx
