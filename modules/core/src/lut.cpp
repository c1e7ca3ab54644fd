// Look-up tables move elements without reading them, so kernels know only their size.
#include "kestrix2/core/lut.hpp"

#include "planes.hpp"
#include "row_walk.hpp"
#include "simd.hpp"

namespace kx {

namespace {

// n values of one table, or pixels of one table for each of cn channels.
using LutFunc = void (*)(const uchar* src, const void* lut, void* dst, int n, int cn);

template <class T>
void mapValues(const uchar* src, const void* lut, void* dst, int n, int) {
    const T* const table = static_cast<const T*>(lut);
    T* const out = static_cast<T*>(dst);
    KX_INDEPENDENT
    for (int i = 0; i < n; i++) out[i] = table[src[i]];
}

// Byte tables are looked up 32 indices at a time.
template <>
void mapValues<uchar>(const uchar* src, const void* lut, void* dst, int n, int) {
    const simd::ByteTable table(static_cast<const uchar*>(lut));
    forBlocks<32>(src, static_cast<uchar*>(dst), n,
                  [&](const uchar* s, uchar* d) { simd::store(d, table[simd::load<simd::u8x32>(s)]); });
}

template <class T>
void mapPixels(const uchar* src, const void* lut, void* dst, int n, int cn) {
    const T* const table = static_cast<const T*>(lut);
    T* out = static_cast<T*>(dst);
    // The tables of the channels are interleaved, entry v of channel k at v * cn + k: with cn = 3,
    // a 10 in channel 1 reads table[31].
    for (int i = 0; i < n; i++, src += cn, out += cn)
        for (int k = 0; k < cn; k++) out[k] = table[src[k] * cn + k];
}

// Indexed by perChannel in LUT, so the kernel for a single table has to stay first.
template <class T>
constexpr LutFunc kernels[2] = {mapValues<T>, mapPixels<T>};

}  // namespace

void LUT(InputArray _src, InputArray _lut, OutputArray _dst) {
    const int cn = _src.channels(), depth = _src.depth(), lutcn = _lut.channels();
    // Kernels read the source as uchar, so a KX_8S element of -1 picks entry 255, and 256 entries
    // cover both depths.
    KX_Assert((lutcn == cn || lutcn == 1) && _lut.total() == 256 && _lut.isContinuous() &&
              (depth == KX_8U || depth == KX_8S));
    // Depths whose elements have the same size share kernels. The null entry makes the assertion
    // below reject its depth.
    static constexpr const LutFunc* byDepth[KX_DEPTH_MAX] = {kernels<uchar>,  kernels<uchar>, kernels<ushort>,
                                                             kernels<ushort>, kernels<int>,   kernels<int>,
                                                             kernels<int64>,  nullptr};
    const LutFunc* func = byDepth[_lut.depth()];
    KX_Assert(func != 0);

    const Mat src = _src.getMat();
    Mat lut = _lut.getMat();
    const Mat dst = createLike(src, _dst, KX_MAKETYPE(lut.depth(), cn));
    // Entries are read until the last element is written. If dst shared memory with the table,
    // early results would change what later elements look up, so the table is copied first.
    if (dst.data == lut.data || disturbs(dst, lut)) lut = lut.clone();

    const bool perChannel = lutcn > 1;
    // With a single table, channels are just more values: a row of 100 pixels with 3 channels is
    // passed as 300, and the kernel ignores cn.
    const auto perRow = [&](const Plane<2>& p) {
        for (int y = 0; y < p.height; y++)
            func[perChannel](p.data[0] + y * p.step[0], lut.data, p.data[1] + y * p.step[1],
                             perChannel ? p.width : p.width * cn, cn);
    };
    forPlanes(perRow, src, dst);
}

}  // namespace kx
