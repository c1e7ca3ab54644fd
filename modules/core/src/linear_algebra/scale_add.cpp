// src1 * alpha + src2. Floating-point results are rounded once.
#include <cmath>

#include "core/src/arrays/outputs.hpp"
#include "core/src/arrays/rows.hpp"
#include "kestrix2/core/arithm.hpp"
#include "kestrix2/core/linear_algebra.hpp"

namespace kx {

namespace {

template <class T>
void scaleAddRows(const Rows<3>& p, int width, double _alpha) {
    // The factor is rounded to T before it is used, so for float rows the sum is exact only with
    // respect to the rounded factor.
    const T alpha = static_cast<T>(_alpha);
    for (int y = 0; y < p.height; y++) {
        const T* a = reinterpret_cast<const T*>(p.data[0] + y * p.step[0]);
        const T* b = reinterpret_cast<const T*>(p.data[1] + y * p.step[1]);
        T* d = reinterpret_cast<T*>(p.data[2] + y * p.step[2]);
        for (int x = 0; x < width; x++) d[x] = std::fma(a[x], alpha, b[x]);
    }
}

}  // namespace

void scaleAdd(InputArray _src1, double alpha, InputArray _src2, OutputArray _dst) {
    const int type = _src1.type(), depth = KX_MAT_DEPTH(type), cn = KX_MAT_CN(type);
    KX_Assert(type == _src2.type());
    // Integer arrays go to `addWeighted` with a second weight of 1 and an offset of 0, which is
    // the same sum.
    if (depth <= KX_32S) return addWeighted(_src1, alpha, _src2, 1, 0, _dst, depth);

    KX_Require(depth != KX_16F, Error::UnsupportedFormat, "");
    Mat src1 = _src1.getMat(), src2 = _src2.getMat();
    KX_Assert(src1.size == src2.size);
    const Mat dst = createOutput(_dst, src1, type, {&src1, &src2});
    // Half floats were refused above, so whatever is not KX_32F here is taken as double.
    const auto kernel = depth == KX_32F ? scaleAddRows<float> : scaleAddRows<double>;
    // The kernel counts numbers, not elements: 10 elements of 3 channels make a width of 30. The
    // order of the arrays fixes the indices in `p.data`, with the output last.
    forRows([=](const Rows<3>& p) { kernel(p, p.width * cn, alpha); }, src1, src2, dst);
}

}  // namespace kx
