// Distances to the nearest pixel that is 0, by steps to the neighbours: a sweep down and one up. In each, a row first
// takes what comes from the rows already done, then passes it on along itself.
#include "core/src/arrays/outputs.hpp"
#include "core/src/numbers/simd.hpp"
#include "imgproc/src/regions/exact_distance.hpp"
#include "kestrix2/core/expr.hpp"
#include "kestrix2/imgproc/regions.hpp"

namespace kx {

namespace {

// The length of a step to a neighbour beside, at the corner, and a knight's move away, in 1/65536 of a pixel.
struct Steps {
    int beside, corner, knight;
};
constexpr Steps kSteps3[] = {{65536, 131072, 0}, {62587, 89738, 0}, {65536, 65536, 0}};  // by DistanceTypes
constexpr Steps kSteps5[] = {{65536, 131072, 196608}, {65536, 91750, 143976}, {65536, 65536, 131072}};

constexpr int kLongest = 0x1FFFFFFF;  // that is reported

// What no 0 has reached. Sums of it and a few steps don't overflow, or saturate.
template <class T>
constexpr T kUnreached = sizeof(T) == 1 ? 255 : kLongest + 1;

template <class T>
KX_SIMD_INLINE simd::Vec<T> plus(simd::Vec<T> v, simd::Vec<T> steps) {
    if constexpr (sizeof(T) == 1)
        return addSaturated(v, steps);
    else
        return v + steps;
}
template <class T>
KX_SIMD_INLINE simd::Vec<T> plus(simd::Vec<T> v, int step) {
    return plus(v, simd::splat<simd::Vec<T>>(static_cast<T>(step)));
}

// What comes into a row: from the source down, from the first sweep up.
template <class V, bool down, class In>
KX_SIMD_INLINE V start(const In* in) {
    if constexpr (down)
        return simd::select(simd::loadAs<V>(in) == V{}, V{}, simd::splat<V>(kUnreached<typename V::Lane>));
    else
        return simd::load<V>(in);
}
KX_SIMD_INLINE void finish(simd::s32x8 v, int* cells) { store(cells, v); }
KX_SIMD_INLINE void finish(simd::u8x32 v, uchar* distances) { store(distances, v); }
KX_SIMD_INLINE void finish(simd::s32x8 v, float* distances) {
    store(distances, toFloat(min(v, simd::splat<simd::s32x8>(kLongest))) * simd::splat<simd::f32x8>(1.f / 65536));
}

// One row of a sweep with neighbours up to `size` / 2 away (1 for those beside only). `row` gets the distances for the
// next rows, `near` and `far` are the last two; these three have a border. `in` and `out` may be the same memory.
template <class T, int size, bool down, class In, class Out>
void sweepRow(const In* in, Out* out, T* row, const T* near, const T* far, int width, Steps steps) {
    using namespace simd;
    using V = simd::Vec<T>;
    constexpr int lanes = V::lanes;
    const int a = steps.beside;
    const auto before = [](auto n, V v) KX_INLINED {
        const V none = splat<V>(kUnreached<T>);
        return down ? shiftUp<n>(v, none) : shiftDown<n>(v, none);
    };
    T ramp_[lanes];
    for (int i = 0; i < lanes; i++) ramp_[i] = static_cast<T>(a * (down ? i + 1 : lanes - i));
    const V ramp = load<V>(ramp_);

    const int whole = width / lanes * lanes;  // what is left over goes through buffers
    In rest[lanes];
    Out result[lanes];
    std::fill_n(rest, lanes, kUnreached<In>);
    std::copy(in + whole, in + width, rest);

    int last = kUnreached<T>;  // the pixel before this vector
    const int end = (width + lanes - 1) / lanes * lanes;
    for (int i = 0; i < end; i += lanes) {
        const int x = down ? i : end - lanes - i;
        V v = min(start<V, down>(x == whole ? rest : in + x), plus(load<V>(near + x), a));
        if constexpr (size >= 3) v = min(v, plus(min(load<V>(near + x - 1), load<V>(near + x + 1)), steps.corner));
        if constexpr (size == 5) {
            const V beyond = min(load<V>(far + x - 1), load<V>(far + x + 1));
            v = min(v, plus(min(beyond, min(load<V>(near + x - 2), load<V>(near + x + 2))), steps.knight));
        }
        unrolled<std::countr_zero(unsigned(lanes))>([&](auto k) KX_INLINED {
            constexpr int n = 1 << k;
            v = min(v, plus(before(std::integral_constant<int, n>(), v), n * a));
        });
        const V passed = plus(splat<V>(static_cast<T>(last)), ramp);
        last = std::min<int>(v[down ? lanes - 1 : 0], last + lanes * a);
        v = min(v, passed);
        store(row + x, v);
        finish(v, x == whole ? result : out + x);
    }
    std::copy_n(result, width - whole, out + whole);
    std::fill_n(row + width, lanes, kUnreached<T>);
}

// Three rows with a border, taken in turns.
template <class T>
class Ring {
public:
    explicit Ring(int width) : pitch_(width + 4 * kBorder), cells_(3 * pitch_, kUnreached<T>) {}
    T* row(int y) { return &cells_[y % 3 * pitch_ + kBorder]; }

private:
    static constexpr int kBorder = 32;
    size_t pitch_;
    std::vector<T> cells_;
};

// Between the sweeps the distances lie in the memory of the result, of type Out.
template <class T, class Out, int size>
void sweep(const Mat& src, const Mat& dst, Steps steps) {
    const int width = src.cols;
    const auto result = [&](int y) { return dst.data + y * dst.step[0]; };
    Ring<T> down(width), up(width);
    for (int y = 0; y < src.rows; y++)
        sweepRow<T, size, true>(src.ptr(y), reinterpret_cast<T*>(result(y)), down.row(y), down.row(y + 2),
                                down.row(y + 1), width, steps);
    for (int y = src.rows - 1; y >= 0; y--)
        sweepRow<T, size, false>(reinterpret_cast<const T*>(result(y)), reinterpret_cast<Out*>(result(y)), up.row(y),
                                 up.row(y + 1), up.row(y + 2), width, steps);
}

// Sweeps with steps of size 5 that carry the number of the nearest 0 along. `labels` has those of the zeros, else 0.
// Among equal distances the first neighbour in this order wins.
void sweepLabels(const Mat& src, const Mat& dst, const Mat& labels, Steps steps) {
    const struct {
        int dy, dx, step;
    } neighbours[] = {{-2, -1, steps.knight}, {-2, 1, steps.knight}, {-1, -2, steps.knight}, {-1, -1, steps.corner},
                      {-1, 0, steps.beside},  {-1, 1, steps.corner}, {-1, 2, steps.knight},  {0, -1, steps.beside}};
    constexpr int border = 2;
    const ptrdiff_t pitch = ptrdiff_t(src.cols) + 2 * border, labelPitch = labels.step[0] / sizeof(int);
    std::vector<unsigned> cells(pitch * (src.rows + 2 * border), INT_MAX);
    const auto cellsOf = [&](int y) { return &cells[(y + border) * pitch + border]; };
    const auto visit = [&](int y, int x, int sign) {
        unsigned* const cell = cellsOf(y) + x;
        int* const label = reinterpret_cast<int*>(labels.data + y * labels.step[0]) + x;
        unsigned nearest = *cell;
        ptrdiff_t from = 0;
        for (const auto& n : neighbours) {
            const unsigned distance = cell[sign * (n.dy * pitch + n.dx)] + n.step;
            if (distance >= nearest) continue;
            nearest = distance;
            from = sign * (n.dy * labelPitch + n.dx);
        }
        *cell = nearest;
        *label = label[from];
    };
    for (int y = 0; y < src.rows; y++)
        for (int x = 0; x < src.cols; x++)
            if (src.ptr(y)[x])
                visit(y, x, 1);
            else
                cellsOf(y)[x] = 0;
    for (int y = src.rows - 1; y >= 0; y--) {
        float* const d = reinterpret_cast<float*>(dst.data + y * dst.step[0]);
        for (int x = src.cols - 1; x >= 0; x--) {
            visit(y, x, -1);
            d[x] = static_cast<float>(std::min<int>(cellsOf(y)[x], kLongest)) * (1.f / 65536);
        }
    }
}

void numberZeros(const Mat& src, Mat& labels, int labelType) {
    if (labelType == DIST_LABEL_CCOMP) {
        connectedComponents(src == 0, labels, 8, KX_32S, CCL_WU);
        return;
    }
    int count = 0;
    for (int y = 0; y < src.rows; y++)
        for (int x = 0; x < src.cols; x++) labels.at<int>(y, x) = src.at<uchar>(y, x) ? 0 : ++count;
}

}  // namespace

void distanceTransform(InputArray _src, OutputArray _dst, OutputArray _labels, int distType, int maskSize,
                       int labelType) {
    Mat src = _src.getMat();
    const bool labelled = _labels.needed(), known = distType >= DIST_L1 && distType <= DIST_C;
    KX_Assert(src.type() == KX_8UC1);
    KX_Assert(src.dims <= 2);
    if (labelled) {
        KX_Assert(labelType == DIST_LABEL_PIXEL || labelType == DIST_LABEL_CCOMP);
        maskSize = 5;
    } else {
        KX_Require(maskSize == 0 || maskSize == 3 || maskSize == 5, Error::BadSize,
                   "Mask size should be 3 or 5 or 0 (precise)");
        if (distType == DIST_C || distType == DIST_L1) maskSize = 3;
    }
    KX_Check(maskSize == 0 || known, "distType == KX_DIST_C || distType == KX_DIST_L1 || distType == KX_DIST_L2");

    const Mat dst = createOutput(_dst, src.rows, src.cols, KX_32FC1, {&src});
    Mat labels;
    if (labelled) labels = createOutput(_labels, src.rows, src.cols, KX_32SC1, {&src});
    if (src.empty()) return;
    if (labelled) {
        numberZeros(src, labels, labelType);
        sweepLabels(src, dst, labels, kSteps5[distType - 1]);
    } else if (maskSize == 0) {
        trueDistTrans(src, dst);
    } else if (maskSize == 3) {
        sweep<int, float, 3>(src, dst, kSteps3[distType - 1]);
    } else {
        sweep<int, float, 5>(src, dst, kSteps5[distType - 1]);
    }
}

void distanceTransform(InputArray _src, OutputArray _dst, int distType, int maskSize, int dstType) {
    if (distType != DIST_L1 || dstType != KX_8U) {
        distanceTransform(_src, _dst, noArray(), distType, maskSize, DIST_LABEL_PIXEL);
        return;
    }
    Mat src = _src.getMat();
    KX_AssertIn("distanceTransform_L1_8U", src.type() == KX_8UC1);
    KX_Assert(src.dims <= 2);
    const Mat dst = createOutput(_dst, src, KX_8UC1, {&src});
    if (!src.empty()) sweep<uchar, uchar, 1>(src, dst, {1, 0, 0});
}

}  // namespace kx
