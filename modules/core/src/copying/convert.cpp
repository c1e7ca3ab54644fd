// Conversion of arrays from one depth to another.
//
// Every pair of depths has a kernel. The values follow saturate_cast with one exception: a double in a block of 8 is
// rounded to an integer with halves away from zero.
#include "core/src/copying/convert.hpp"

#include "core/src/arrays/outputs.hpp"
#include "core/src/arrays/rows.hpp"
#include "core/src/numbers/short_rows.hpp"
#include "core/src/numbers/tables.hpp"

#include "kestrix2/core/convert.hpp"
#include "kestrix2/core/hal/convert.hpp"

namespace kx {

namespace {

using namespace convert;

// Whether the values are converted in a plain loop, which the compiler turns into vector code.
template <class S, class D>
constexpr bool isPlain = std::is_integral_v<S> && (std::is_integral_v<D> || (sizeof(S) == 4 && sizeof(D) == 8));

// Works value by value, so a row of pixels counts as width times channels.
template <class S, class D>
inline void convertPlainly(const S* src, D* dst, int width) {
    KX_INDEPENDENT
#pragma GCC unroll 2  // so short a loop takes longer at a bad address
    for (int x = 0; x < width; x++) dst[x] = saturate_cast<D>(src[x]);
}

// `blocks` matters just for doubles to integers. With blocks 8 and width 11, a 2.5 at index 3
// becomes 3 and at index 9 becomes 2. The split must therefore follow the whole row, not the piece
// in which a value happens to be processed.
template <class S, class D>
void convertRow(const S* src, D* dst, int blocks, int width) {
    if constexpr (std::is_same_v<S, double> && std::is_integral_v<D>) {
        forBlocks<kBlock>(src, dst, blocks,
                          [](const S* s, D* d) { storeValues<Halves::AwayFromZero>(d, loadDoubles(s)); });
        forBlocks<kBlock>(src + blocks, dst + blocks, width - blocks,
                          [](const S* s, D* d) { storeValues<Halves::ToEven>(d, loadDoubles(s)); });
    } else if constexpr (isPlain<S, D>) {
        convertPlainly(src, dst, width);
    } else {  // single precision holds all that the two depths have in common
        forBlocks<kBlock>(src, dst, width, [](const S* s, D* d) { storeValues(d, loadFloats(s)); });
    }
}

template <class S, class D>
void convertRows(const S* src, size_t sstep, D* dst, size_t dstep, int width, int height) {
    // Rounding depends on the position in blocks of 8 for doubles to integers; for other pairs a
    // value is converted the same anywhere.
    constexpr int block = std::is_same_v<S, double> && std::is_integral_v<D> ? 8 : 1;
    if (isPlain<S, D> && width >= 16) {  // the way through a buffer would take longer
        // Steps are in bytes while the pointers count elements, so they are divided by the element
        // size.
        for (int y = 0; y < height; y++, src += sstep / sizeof(S), dst += dstep / sizeof(D))
            convertPlainly(src, dst, width);
        return;
    }
    // The number of values in blocks is worked out once, from the first row, and holds for all
    // rows.
    forShortRows(src, sstep, dst, dstep, valuesInBlocks(width, block, src, dst), width, height, convertRow<S, D>);
}

// The signature is that of a BinaryFunc: the second source and the last parameter have no use in a
// conversion.
template <class S, class D>
void convertKernel(const uchar* src, size_t sstep, const uchar*, size_t, uchar* dst, size_t dstep, int width,
                   int height, void*) {
    convertRows(reinterpret_cast<const S*>(src), sstep, reinterpret_cast<D*>(dst), dstep, width, height);
}

template <size_t Size>
void copyKernel(const uchar* src, size_t sstep, const uchar*, size_t, uchar* dst, size_t dstep, int width, int height,
                void*) {
    // Size is unsigned, so a negative width would turn into a huge number of bytes; the test keeps
    // it and 0 away.
    if (width > 0) copyRows(src, sstep, dst, dstep, width * Size, height);
}

// Equal depths get a plain copy of bytes, and its kernel depends on the element size alone.
constexpr auto convertTable = byDepths([]<class S, class D>() -> BinaryFunc {
    if constexpr (std::is_same_v<S, D>)
        return copyKernel<sizeof(S)>;
    else
        return convertKernel<S, D>;
});

}  // namespace

// The destination comes first in the table. KX_MAT_DEPTH lets a full type be passed as well as a
// depth.
BinaryFunc getConvertFunc(int sdepth, int ddepth) { return convertTable[KX_MAT_DEPTH(ddepth)][KX_MAT_DEPTH(sdepth)]; }

template <class S, class D, class V>
void cvt_(const S* src, size_t sstep, D* dst, size_t dstep, Size2i size) {
    convertRows(src, sstep, dst, dstep, size.width, size.height);
}
// Emits the code of the template for one destination type, so that other source files can link to
// it.
#define KX_INSTANTIATE(D) \
    template void cvt_<double, D, hal_baseline::v_int32x4>(const double*, size_t, D*, size_t, Size2i)
KX_INSTANTIATE(uchar);
KX_INSTANTIATE(schar);
KX_INSTANTIATE(ushort);
KX_INSTANTIATE(short);
KX_INSTANTIATE(int);
#undef KX_INSTANTIATE

namespace hal {

// Neither direction has an integer destination, so the number given for `blocks` has no effect.
void cvt16f32f(const float16_t* src, float* dst, int len) { convertRow(src, dst, len, len); }
void cvt32f16f(const float* src, float16_t* dst, int len) { convertRow(src, dst, len, len); }

void addRNGBias32f(float* arr, const float* scaleBiasPairs, int len) {
    // Adds the second number of each pair: arr[1] gets scaleBiasPairs[3].
    for (int i = 0; i < len; i++) arr[i] += scaleBiasPairs[2 * i + 1];
}
void addRNGBias64f(double* arr, const double* scaleBiasPairs, int len) {
    for (int i = 0; i < len; i++) arr[i] += scaleBiasPairs[2 * i + 1];
}

}  // namespace hal

// `src` is a header of its own, because the output may be the array it was taken from, and
// creating that could change the caller's header.
void convertArray(BinaryFunc convert, Mat src, OutputArray _dst, int depth, double* scale) {
    const int cn = src.channels();
    const Mat dst = createOutput(_dst, src, KX_MAKETYPE(depth, cn), {&src});
    forRows(
        [=](const Rows<2>& p) {
            // Channels are converted independently, so the kernel sees a row of width * cn single
            // values. `scale` reaches the kernel as its untyped parameter.
            convert(p.data[0], p.step[0], nullptr, 0, p.data[1], p.step[1], p.width * cn, p.height, scale);
        },
        src, dst);
}

static bool isScaled(double alpha, double beta) {
    constexpr double epsilon = std::numeric_limits<double>::epsilon();
    // Differences below epsilon count as no scaling. Written as a negation, so that a NaN, which
    // fails both comparisons, counts as scaled.
    return !(std::abs(alpha - 1) < epsilon && std::abs(beta) < epsilon);
}

BinaryFunc chooseConvertFunc(int sdepth, int ddepth, double alpha, double beta) {
    return isScaled(alpha, beta) ? chooseScaleFunc(sdepth, ddepth, alpha, beta) : getConvertFunc(sdepth, ddepth);
}

void Mat::convertTo(OutputArray _dst, int rtype, double alpha, double beta) const {
    if (empty()) return _dst.release();
    // A negative type means that of a destination whose type is fixed, else the type of the
    // source.
    if (rtype < 0) {
        const int dtype = _dst.fixedType() ? _dst.type() : type();
        KX_Assert(channels() == KX_MAT_CN(dtype));
        rtype = dtype;
    }
    // Only the depth of rtype is used from here on; the output keeps the channels of the source.
    const int ddepth = KX_MAT_DEPTH(rtype);
    // With nothing to change the values are copied, which also spares the choice of a kernel.
    if (ddepth == depth() && !isScaled(alpha, beta)) return copyTo(_dst);

    // Holds alpha and then beta, the order in which the scaling kernels read them. It has to live
    // until convertArray returns.
    double scale[2] = {alpha, beta};
    convertArray(chooseConvertFunc(depth(), ddepth, alpha, beta), *this, _dst, ddepth, scale);
}

void convertFp16(InputArray _src, OutputArray _dst) {
    const int sdepth = _src.depth();
    int ddepth = KX_32F;
    // Input other than 32F is taken for half floats: a 16S array holds their bits, so the kernel
    // for 16F reads it too.
    BinaryFunc convert = getConvertFunc(KX_16F, KX_32F);
    if (sdepth == KX_32F) {
        // The results are half floats in any case; 16S is merely the depth that the output is
        // labelled with, unless its type is fixed to 16F.
        ddepth = KX_16S;
        convert = getConvertFunc(KX_32F, KX_16F);
        if (_dst.fixedType()) {
            ddepth = _dst.depth();
            KX_Assert(ddepth == KX_16S || ddepth == KX_16F);
            KX_Assert(_dst.channels() == _src.channels());
        }
    } else {
        KX_Require(sdepth == KX_16S || sdepth == KX_16F, Error::UnsupportedFormat, "Unsupported input depth");
    }
    // The kernel has been chosen apart from ddepth, which here just sets the type of the output.
    // Both 16S and 16F take 2 bytes, so the rows fit either way.
    convertArray(convert, _src.getMat(), _dst, ddepth);
}

}  // namespace kx
