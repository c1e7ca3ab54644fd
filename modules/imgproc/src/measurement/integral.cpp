// Sums over the rectangle above and to the left of a pixel, of values and of their squares, and over the triangle that
// ends in it: each row of sums is the one above plus running sums along the row.
#include "core/src/arrays/outputs.hpp"
#include "core/src/numbers/simd.hpp"
#include "kestrix2/imgproc/hal/measurement.hpp"
#include "kestrix2/imgproc/measurement.hpp"

namespace kx {

namespace {

// Integers wrap around.
template <class T>
using SumOf = std::conditional_t<std::is_same_v<T, int>, unsigned, T>;

// Rows of pixels or sums that lie `step` bytes apart. Without data it stands for an output that
// isn't wanted, and tests as false.
template <class T>
struct Table {
    T* row(int y) const { return reinterpret_cast<T*>(data + y * step); }
    explicit operator bool() const { return data; }

    uchar* data;
    size_t step;
};

// Fused, the square goes into the sum with a single rounding; otherwise it is rounded on its own
// first, which may change the last bits. For integers `fused` makes no difference.
template <class Q>
Q addSquare(Q sum, Q v, bool fused) {
    if constexpr (std::is_floating_point_v<Q>)
        if (fused) return std::fma(v, v, sum);
    return sum + v * v;
}

// N rows at a time: their running sums don't wait for each other.
template <int N, class T, class S, class Q>
void sumRows(const Table<const T>& src, const Table<S>& sum, const Table<Q>& sqsum, int y, int width, int cn,
             bool fused) {
    for (int c = 0; c < cn; c++) {
        const T* from[N];
        S* to[N + 1];
        Q* squares[N + 1] = {};
        S s[N] = {};
        Q q[N] = {};
        // Row y of a table is the one above row y of the image, so N rows of pixels touch N + 1
        // rows of sums. to[0] is finished already and only read; the first column of the others
        // becomes the zero margin.
        for (int k = 0; k <= N; k++) {
            if (k < N) from[k] = src.row(y + k) + c;
            to[k] = sum.row(y + k) + c;
            if (sqsum) squares[k] = sqsum.row(y + k) + c;
            if (k > 0) to[k][0] = 0;
            if (k > 0 && sqsum) squares[k][0] = 0;
        }
        const ptrdiff_t end = ptrdiff_t(width) * cn;
        if (!sqsum) {
            for (ptrdiff_t x = 0; x < end; x += cn) {
                S above = to[0][x + cn];
                // Each row adds its running sum to the result of the row just above: four rows
                // that begin with 1 under a row of zeros get 1, 2, 3, 4. The order of k matters,
                // since `above` passes from row to row.
                for (int k = 0; k < N; k++) to[k + 1][x + cn] = above = above + (s[k] += static_cast<S>(from[k][x]));
            }
        } else {
            for (ptrdiff_t x = 0; x < end; x += cn) {
                S above = to[0][x + cn];
                Q squaresAbove = squares[0][x + cn];
                for (int k = 0; k < N; k++) {
                    to[k + 1][x + cn] = above = above + (s[k] += static_cast<S>(from[k][x]));
                    q[k] = addSquare(q[k], static_cast<Q>(from[k][x]), fused);
                    squares[k + 1][x + cn] = squaresAbove = squaresAbove + q[k];
                }
            }
        }
    }
}

// The triangle that ends in a pixel is the one that ends in its upper left neighbour, plus two diagonals. Their next
// parts wait in `diagonals`, for each column what the row above and this one add.
template <class T, class S>
void sumTriangles(const Table<const T>& src, const Table<S>& tilted, int width, int height, int cn) {
    // In images wider than one pixel, diagonals[x] is, after each row, the sum from its pixel x up
    // to the right until the image ends. The extra element at the end stays 0, so that the last
    // pixel may look there.
    std::vector<S> diagonals(size_t(width) + 1);
    for (int c = 0; c < cn; c++)
        for (int y = 0; y < height; y++) {
            const T* const from = src.row(y) + c;
            const S* const above = tilted.row(y) + c;
            S* const to = tilted.row(y + 1) + c;
            const auto value = [&](int x) { return static_cast<S>(from[ptrdiff_t(x) * cn]); };
            to[0] = 0;
            if (width == 0) continue;
            if (y == 0) {
                for (int x = 0; x < width; x++) to[ptrdiff_t(x + 1) * cn] = diagonals[x] = value(x);
                diagonals[width] = 0;
                continue;
            }
            S last = value(0);
            // The triangle that ends left of the image covers the same pixels as the one that ends
            // in pixel 0 a row higher.
            to[0] = above[cn];
            to[cn] = above[cn] + last + diagonals[1];
            for (int x = 1; x < width; x++) {
                // Old values are read before they are replaced: diagonals[x - 1] then belongs to
                // this row, diagonals[x + 1] still to the one above. For the rows 1 2 and 3 4, the
                // last pixel gets 2 + 0 + 4 + 1 = 7, all but the 3.
                const S diagonal = diagonals[x], v = value(x);
                diagonals[x - 1] = diagonal + last;
                to[ptrdiff_t(x + 1) * cn] = diagonal + diagonals[x + 1] + v + above[ptrdiff_t(x) * cn];
                last = v;
            }
            if (width > 1) diagonals[width - 1] = last;
        }
}

// One row of one channel of bytes. Sums of 32F round by groups of eight pixels: beyond 2^24 it matters.
void sumBytes(const uchar* src, const unsigned* above, unsigned* sum, int width) {
    using namespace simd;
    constexpr auto shift = [](int bytes) {
        std::array<uint8_t, 32> index{};
        for (int i = 0; i < 32; i++) index[i] = i % 16 < bytes ? 255 : i % 16 - bytes;
        return index;
    };
    static constexpr auto by1 = shift(2), by2 = shift(4), by4 = shift(8);
    unsigned total = 0;
    int x = 0;
    for (; x <= width - 16; x += 16) {
        u16x16 v = loadAs<u16x16>(src + x);
        // Adding v shifted by 1, 2 and 4 places makes running sums within each half of eight
        // pixels. They reach at most 8 * 255 = 2040, so 16 bits suffice. The second half lacks the
        // sum of the first, which `first` brings in.
        for (const auto& by : {by1, by2, by4}) v += as<u16x16>(shuffleBytes(as<u8x32>(v), load<u8x32>(by.data())));
        const unsigned first = total + v[7];
        store(sum + x, widenLow(v) + splat<u32x8>(total) + load<u32x8>(above + x));
        store(sum + x + 8, widenHigh(v) + splat<u32x8>(first) + load<u32x8>(above + x + 8));
        total = first + v[15];
    }
    for (; x < width; x++) sum[x] = above[x] + (total += src[x]);
}
void sumBytes(const uchar* src, const float* above, float* sum, int width) {
    float total = 0;
    int x = 0;
    for (; x <= width - 8; x += 8) {
        const uchar* const v = src + x;
        float s[8];
        for (int i = 0, four = 0; i < 8; i++) {
            // `four` is the sum of up to four last pixels, so later sums build on the one four
            // places before: for pixels of 1, s[5] = s[1] + 4 = 6.
            four += v[i] - (i < 4 ? 0 : v[i - 4]);
            s[i] = (i < 4 ? total : s[i - 4]) + static_cast<float>(four);
        }
        for (int i = 0; i < 8; i++) sum[x + i] = s[i] + above[x + i];
        total = s[7];
    }
    // The rest goes on from what was stored, not from s[7]: beyond 2^24 the rounded table may give
    // a different total.
    if (x > 0 && x < width) total = sum[x - 1] - above[x - 1];
    for (; x < width; x++) sum[x] = (total += src[x]) + above[x];
}

// Doubles hold all these sums exactly.
template <bool squared = false>
void sumBytes(const uchar* src, const double* above, double* sum, int width) {
    using namespace simd;
    double total = 0;
    int x = 0;
    for (; x <= width - 8; x += 8) {
        s32x8 v = loadAs<s32x8>(src + x);
        if (squared) v *= v;
        // Eight values of 1 become 1 2 2 2 2 2 2 2, then 1 2 3 4 4 4 4 4, then 1 to 8. Eight
        // squares add up to 520200 at most, well within 32 bits.
        v += shiftUp<1>(v);
        v += shiftUp<2>(v);
        v += shiftUp<4>(v);
        const f64x4 before = splat<f64x4>(total);
        store(sum + x, toDoubleLow(v) + before + load<f64x4>(above + x));
        store(sum + x + 4, toDoubleHigh(v) + before + load<f64x4>(above + x + 4));
        total += v[7];
    }
    for (; x < width; x++) sum[x] = above[x] + (total += squared ? src[x] * src[x] : src[x]);
}

using Kernel = void (*)(const uchar* src, size_t srcstep, uchar* sum, size_t sumstep, uchar* sqsum, size_t sqsumstep,
                        uchar* tilted, size_t tstep, int width, int height, int cn);

// Fills the tables for one choice of types; `sum` is required, the other two may be null. Tables
// of int are computed unsigned: past 2^32 they wrap, but the difference of their corners still
// gives the right sum for a rectangle whose own sum fits.
template <class T, class SumType, class SquareType>
void sumImage(const uchar* src_, size_t srcstep, uchar* sum_, size_t sumstep, uchar* sqsum_, size_t sqsumstep,
              uchar* tilted_, size_t tstep, int width, int height, int cn) {
    using S = SumOf<SumType>;
    using Q = SumOf<SquareType>;
    const Table<const T> src = {const_cast<uchar*>(src_), srcstep};
    const Table<S> sum = {sum_, sumstep}, tilted = {tilted_, tstep};
    const Table<Q> sqsum = {sqsum_, sqsumstep};

    const size_t length = size_t(width + 1) * cn;
    std::fill_n(sum.row(0), length, S(0));
    if (sqsum) std::fill_n(sqsum.row(0), length, Q(0));
    if (tilted) std::fill_n(tilted.row(0), length, S(0));

    // Single channels of bytes take the vector loops, row by row. Sums of 32F with squares beside
    // them don't: they go through sumRows and round pixel by pixel.
    if constexpr (std::is_same_v<T, uchar> && std::is_same_v<Q, double>)
        if (cn == 1 && !tilted && !(sqsum && std::is_same_v<S, float>)) {
            for (int y = 0; y < height; y++) {
                sum.row(y + 1)[0] = 0;
                sumBytes(src.row(y), sum.row(y) + 1, sum.row(y + 1) + 1, width);
                if (!sqsum) continue;
                sqsum.row(y + 1)[0] = 0;
                sumBytes<true>(src.row(y), sqsum.row(y) + 1, sqsum.row(y + 1) + 1, width);
            }
            return;
        }

    // Beside triangles, squares are rounded before they are added, from the second row on.
    int y = 0;
    // With triangles, 10 rows go as 1, 4, 4 and 1; without, as 4, 4, 1 and 1.
    if (tilted && height > 0) sumRows<1>(src, sum, sqsum, y++, width, cn, true);
    for (; y <= height - 4; y += 4) sumRows<4>(src, sum, sqsum, y, width, cn, !tilted);
    for (; y < height; y++) sumRows<1>(src, sum, sqsum, y, width, cn, !tilted);
    if (tilted) sumTriangles(src, tilted, width, height, cn);
}

struct Instance {
    int depth, sdepth, sqdepth;
    Kernel run;
};
template <class T, class S, class Q>
constexpr Instance instance = {DataType<T>::depth, DataType<S>::depth, DataType<Q>::depth, sumImage<T, S, Q>};
// Only these combinations exist; for others findKernel reports an unsupported format.
constexpr Instance instances[] = {
    instance<uchar, int, double>,     instance<uchar, int, float>,     instance<uchar, int, int>,
    instance<uchar, float, double>,   instance<uchar, float, float>,   instance<uchar, double, double>,
    instance<ushort, double, double>, instance<short, double, double>, instance<float, float, double>,
    instance<float, float, float>,    instance<float, double, double>, instance<double, double, double>,
};

Kernel findKernel(int depth, int sdepth, int sqdepth) {
    for (const Instance& i : instances)
        if (i.depth == depth && i.sdepth == sdepth && i.sqdepth == sqdepth) return i.run;
    KX_RequireIn("integral", false, Error::UnsupportedFormat, "");
    return nullptr;
}

}  // namespace

// The tables must have height + 1 rows and width + 1 pixels a row; all steps are in bytes. Null
// for `sqsum` or `tilted` leaves that table out.
void hal::integral(int depth, int sdepth, int sqdepth, const uchar* src, size_t srcstep, uchar* sum, size_t sumstep,
                   uchar* sqsum, size_t sqsumstep, uchar* tilted, size_t tstep, int width, int height, int cn) {
    findKernel(depth, sdepth, sqdepth)(src, srcstep, sum, sumstep, sqsum, sqsumstep, tilted, tstep, width, height, cn);
}

void integral(InputArray _src, OutputArray _sum, OutputArray _sqsum, OutputArray _tilted, int sdepth, int sqdepth) {
    Mat src = _src.getMat();
    KX_Assert(src.dims <= 2);
    const int cn = src.channels(), rows = src.rows + 1, cols = src.cols + 1;
    sdepth = sdepth > 0 ? KX_MAT_DEPTH(sdepth) : src.depth() == KX_8U ? KX_32S : KX_64F;
    sqdepth = sqdepth > 0 ? KX_MAT_DEPTH(sqdepth) : KX_64F;
    // Looked up before any output is created, so that an unsupported combination leaves the
    // outputs as they were.
    const Kernel kernel = findKernel(src.depth(), sdepth, sqdepth);
    const auto create = [&](OutputArray out, int depth) {
        // An output that isn't needed becomes an empty Mat, whose null data tells the kernel to
        // skip it.
        return out.needed() ? createOutput(out, rows, cols, KX_MAKETYPE(depth, cn), {&src}) : Mat();
    };
    const Mat sum = createOutput(_sum, rows, cols, KX_MAKETYPE(sdepth, cn), {&src});
    const Mat sqsum = create(_sqsum, sqdepth), tilted = create(_tilted, sdepth);
    // An empty image still has tables, made of their zero margin alone: 0 x 0 pixels give 1 x 1
    // sums.
    if (src.empty()) {
        for (Mat m : {sum, sqsum, tilted}) m = Scalar();
        return;
    }
    kernel(src.data, src.step, sum.data, sum.step, sqsum.data, sqsum.step, tilted.data, tilted.step, src.cols, src.rows,
           cn);
}

void integral(InputArray src, OutputArray sum, int sdepth) { integral(src, sum, noArray(), noArray(), sdepth, -1); }

void integral(InputArray src, OutputArray sum, OutputArray sqsum, int sdepth, int sqdepth) {
    integral(src, sum, sqsum, noArray(), sdepth, sqdepth);
}

}  // namespace kx
