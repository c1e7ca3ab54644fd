// Making the result of an operation without harm to what it is computed from.
#pragma once

#include <algorithm>
#include <initializer_list>
#include <span>

#include "kestrix2/core/proxies.hpp"

namespace kx {

// What a result is computed from.
struct Inputs : std::span<Mat* const> {
    Inputs(std::initializer_list<Mat*> list) : span(list.begin(), list.size()) {}
    Inputs(const std::vector<Mat*>& list) : span(list) {}
};

// Make `out` an array of this type and shape, and return it in just this shape (a vector that takes a column would else
// appear as a row). Call them when all checks have passed: what the caller had there may be gone.
//
// The inputs that the result endangers are replaced by copies. An operation that makes each element of an array like
// `like` from the elements at the same place may find its result in an input's own place; one that names a size reads
// anywhere, and finds it elsewhere.
Mat createOutput(OutputArray out, const Mat& like, int type, Inputs inputs);
Mat createOutput(OutputArray out, int rows, int cols, int type, Inputs inputs);
Mat createOutput(OutputArray out, int dims, const int* sizes, int type, Inputs inputs);

// The same for a result of which a mask may leave out elements: a new array starts with zeros.
Mat createMasked(OutputArray out, const Mat& like, int type, Mat& mask, Inputs inputs);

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

// An input without a share in its memory may lie in what an output holds now and gives up for a new array.
inline void saveFromRelease(const Mat& held, Mat& in) {
    const uchar* const begin = held.u ? held.u->data : held.datastart;  // a reshaped view starts later in its buffer
    if (!in.u && !in.empty() && begin <= in.data && in.data < held.datacap) in = in.clone();
}

// Whether the two have any element in common.
inline bool overlaps(const Mat& a, const Mat& b) {
    return (a.data == b.data && !a.empty() && !b.empty()) || disturbs(a, b);
}

// Walking arrays of different shapes together ends in this error.
inline void requireSameShape(const Mat& a, const Mat& b) {
    KX_CheckIn("init", a.size == b.size, "A.size == arrays[i0]->size");
}

}  // namespace kx
