// Products of spectra.
#include <algorithm>
#include <vector>

#include "core/src/arrays/outputs.hpp"
#include "core/src/arrays/rows.hpp"
#include "core/src/numbers/simd.hpp"
#include "kestrix2/core/transforms.hpp"

namespace kx {

using namespace simd;

namespace {

// Complex products, of 32F too in double precision and rounded once. They are written as vectors: GCC fuses products
// that are added and subtracted in turns.
template <class T>
class Product {
public:
    // For a = x + yi and b = u + vi, two() forms x * (u, v) * signs + y * (v, u) * exchangedSigns.
    // With (1, 1) and (-1, 1) that is the plain product; conjugating b moves the minus, which
    // gives (1, -1) and (1, 1). So 1 + 2i times 3 + 4i is -5 + 10i, and 11 + 2i with conjB.
    explicit Product(bool conjB)
        : signs(load<f64x4>(conjB ? plusMinus : ones)), exchangedSigns(load<f64x4>(conjB ? ones : minusPlus)) {}

    void complexNumbers(const T* a, const T* b, T* d, int n) const {
        if (n < 4) {
            // Fewer than four numbers go through copies padded with zeros, so nothing past the 2 *
            // n values of a, b or d is read or written; n == 0 copies nothing.
            T p[8] = {}, q[8] = {};
            std::copy(a, a + 2 * n, p);
            std::copy(b, b + 2 * n, q);
            four(p, q).store(p);
            std::copy(p, p + 2 * n, d);
            return;
        }
        // The last four may overlap others, and the output may be an input.
        const ptrdiff_t last = 2 * ptrdiff_t(n - 4);
        // Multiplied before the loop stores anything. With n = 6, last is 4: the loop writes
        // numbers 0 to 3 and this block 2 to 5, so in place a later load would take the products 2
        // and 3 for inputs.
        const Four end = four(a + last, b + last);
        for (ptrdiff_t i = 0; i < last; i += 8) four(a + i, b + i).store(d + i);
        end.store(d + last);
    }
    // A packed spectrum of n real values.
    void packed(const T* a, const T* b, T* d, int n) const {
        // The first value is real, and so is the last when n is even; between them lie (n - 1) / 2
        // pairs of a real and an imaginary part. For n = 8 the pairs fill 1 to 6, for n = 5 they
        // fill 1 to 4.
        d[0] = a[0] * b[0];
        if (n % 2 == 0) d[n - 1] = a[n - 1] * b[n - 1];
        complexNumbers(a + 1, b + 1, d + 1, (n - 1) / 2);
    }

private:
    struct Four {
        KX_SIMD_INLINE void store(T* p) const {
            if constexpr (std::is_same_v<T, double>) {
                simd::store(p, low);
                simd::store(p + 4, high);
            } else {
                simd::store(p, toFloat(low, high));
            }
        }
        f64x4 low, high;
    };
    KX_SIMD_INLINE Four four(const T* a, const T* b) const { return {two(a, b), two(a + 4, b + 4)}; }
    KX_SIMD_INLINE f64x4 two(const T* p, const T* q) const {
        const f64x4 a = loadAs<f64x4>(p), b = loadAs<f64x4>(q);
        const f64x4 exchanged = as<f64x4>(shuffleBytes(as<u8x32>(b), load<u8x32>(exchange)));
        return zipLow(a, a) * (b * signs) + zipHigh(a, a) * (exchanged * exchangedSigns);
    }

    static constexpr double ones[4] = {1, 1, 1, 1}, plusMinus[4] = {1, -1, 1, -1}, minusPlus[4] = {-1, 1, -1, 1};
    static constexpr uchar exchange[32] = {8, 9, 10, 11, 12, 13, 14, 15, 0, 1, 2, 3, 4, 5, 6, 7,
                                           8, 9, 10, 11, 12, 13, 14, 15, 0, 1, 2, 3, 4, 5, 6, 7};
    f64x4 signs, exchangedSigns;
};

template <class T>
void multiply(const Mat& a, const Mat& b, Mat& d, bool byRows, bool conjB) {
    const Product<T> product(conjB);
    if (d.channels() == 2)
        return forRows(
            [&](const Rows<3>& p) {
                const auto row = [&](int i, int y) { return reinterpret_cast<T*>(p.data[i] + y * p.step[i]); };
                for (int y = 0; y < p.height; y++) product.complexNumbers(row(0, y), row(1, y), row(2, y), p.width);
            },
            a, b, d);
    const int cols = d.cols;
    if (!byRows) {
        // The real columns are packed themselves. Their steps may differ: they are gathered.
        std::vector<T> column[3];
        for (auto& c : column) c.resize(d.rows);
        for (const int x : {0, cols - 1}) {
            // An odd width has no second real column: pairs follow column 0 up to the edge.
            if (x > 0 && cols % 2 != 0) break;
            for (int y = 0; y < d.rows; y++) {
                column[0][y] = a.at<T>(y, x);
                column[1][y] = b.at<T>(y, x);
            }
            product.packed(column[0].data(), column[1].data(), column[2].data(), d.rows);
            for (int y = 0; y < d.rows; y++) d.at<T>(y, x) = column[2][y];
            // With one column the list above names column 0 twice; a second pass would multiply
            // the products again if d shares memory with a source.
            if (cols == 1) break;
        }
        if (cols < 3) return;
    }
    for (int y = 0; y < d.rows; y++) {
        const T *const p = a.ptr<T>(y), *const q = b.ptr<T>(y);
        T* const r = d.ptr<T>(y);
        if (byRows)
            product.packed(p, q, r, cols);
        else
            product.complexNumbers(p + 1, q + 1, r + 1, (cols - 1) / 2);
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
    // A single row is packed alike under either layout, so it takes the shorter way.
    kernel(srcA, srcB, dst, flags & DFT_ROW_WISE || dst.rows == 1, conjB);
}

}  // namespace kx
