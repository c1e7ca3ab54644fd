// Products of spectra, and the sizes that are fast to transform.
#include <algorithm>
#include <vector>

#include "core/src/arrays/outputs.hpp"
#include "kestrix2/core/transforms.hpp"

namespace kx {

namespace {

// Complex products of 32F are rounded once, from double precision.
template <class T>
struct Product {
    // Of `n` numbers, `step` apart, whose imaginary parts lie `im` behind the real ones.
    void complexNumbers(const T* a, const T* b, T* d, int n, ptrdiff_t step, ptrdiff_t im) const {
        for (ptrdiff_t i = 0; i < n; i++) {
            const double ar = a[i * step], ai = a[i * step + im], br = b[i * step], bi = sign * b[i * step + im];
            d[i * step] = static_cast<T>(ar * br - ai * bi);
            d[i * step + im] = static_cast<T>(ar * bi + ai * br);
        }
    }
    // A packed spectrum of real values, n of them and `step` apart.
    void packed(const T* a, const T* b, T* d, int n, ptrdiff_t step) const {
        const ptrdiff_t last = (n - 1) * step;
        d[0] = a[0] * b[0];
        if (n % 2 == 0) d[last] = a[last] * b[last];
        complexNumbers(a + step, b + step, d + step, (n - 1) / 2, 2 * step, step);
    }

    double sign;
};

template <class T>
void multiply(const Mat& a, const Mat& b, Mat& d, bool byRows, bool conjB) {
    const Product<T> product = {conjB ? -1. : 1.};
    const ptrdiff_t aStep = a.step[0] / sizeof(T), bStep = b.step[0] / sizeof(T), dStep = d.step[0] / sizeof(T);
    const int cols = d.cols;
    if (d.channels() == 1 && !byRows) {
        // The real columns are packed themselves. Their steps may differ: they are gathered.
        std::vector<T> column[3];
        for (auto& c : column) c.resize(d.rows);
        for (const int x : {0, cols - 1}) {
            if (x > 0 && cols % 2 != 0) break;
            for (int y = 0; y < d.rows; y++) {
                column[0][y] = a.at<T>(y, x);
                column[1][y] = b.at<T>(y, x);
            }
            product.packed(column[0].data(), column[1].data(), column[2].data(), d.rows, 1);
            for (int y = 0; y < d.rows; y++) d.at<T>(y, x) = column[2][y];
            if (cols == 1) break;
        }
    }
    for (int y = 0; y < d.rows; y++) {
        const T *const p = a.ptr<T>() + y * aStep, *const q = b.ptr<T>() + y * bStep;
        T* const r = d.ptr<T>() + y * dStep;
        if (d.channels() == 2)
            product.complexNumbers(p, q, r, cols, 2, 1);
        else if (byRows)
            product.packed(p, q, r, cols, 1);
        else
            product.complexNumbers(p + 1, q + 1, r + 1, (cols - 1) / 2, 2, 1);
    }
}

}  // namespace

void mulSpectrums(InputArray _srcA, InputArray _srcB, OutputArray _dst, int flags, bool conjB) {
    Mat srcA = _srcA.getMat(), srcB = _srcB.getMat();
    const int type = srcA.type();
    KX_Check(type == srcB.type() && srcA.size == srcB.size, "type == srcB.type() && srcA.size() == srcB.size()");
    KX_Assert(type == KX_32FC1 || type == KX_32FC2 || type == KX_64FC1 || type == KX_64FC2);
    KX_Assert(srcA.dims <= 2);
    Mat dst = createOutput(_dst, srcA, type, {&srcA, &srcB});
    if (dst.empty()) return;
    const auto kernel = dst.depth() == KX_32F ? multiply<float> : multiply<double>;
    kernel(srcA, srcB, dst, flags & DFT_ROW_WISE || dst.rows == 1, conjB);
}

// Products of 2, 3 and 5; of 3 up to its 14th power.
int getOptimalDFTSize(int size) {
    static const std::vector<int> sizes = [] {
        constexpr int64 last = 2125764000;
        std::vector<int> all;
        for (int64 a = 1; a <= last; a *= 2) {
            int threes = 0;
            for (int64 b = a; b <= last && threes <= 14; b *= 3, threes++)
                for (int64 c = b; c <= last; c *= 5) all.push_back(static_cast<int>(c));
        }
        std::sort(all.begin(), all.end());
        return all;
    }();
    if (size < 0 || size >= sizes.back()) return -1;
    return *std::lower_bound(sizes.begin(), sizes.end(), size);
}

}  // namespace kx
