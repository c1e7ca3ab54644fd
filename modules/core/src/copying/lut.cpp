// Look-up tables move elements without reading them, so kernels know only their size.
#include "core/src/copying/lut.hpp"

#include "core/src/arrays/outputs.hpp"
#include "core/src/numbers/interleave.hpp"
#include "core/src/numbers/row_loops.hpp"
#include "core/src/numbers/short_rows.hpp"
#include "kestrix2/core/lut.hpp"

namespace kx {

namespace {

using Kernel = void (*)(const Rows<2>& p, const uchar* table, int cn);

// f(src, dst) for every row.
template <class T, class F>
void eachRow(const Rows<2>& p, F f) {
    // Steps count bytes, so the row's address is found before the cast to T.
    for (int y = 0; y < p.height; y++) f(p.data[0] + y * p.step[0], reinterpret_cast<T*>(p.data[1] + y * p.step[1]));
}

// Pixels of CN channels with a table for each, or of any number for 0.
template <class T, int CN>
void mapPixels(const Rows<2>& p, const uchar* table, int cn) {
    // With CN above 0 the channel count is a constant in the inner loop; 0 takes it from the
    // argument. Entries for one byte value lie together, a channel after the other: with 3
    // channels, value 10 in channel 2 reads t[32].
    eachRow<T>(p, [n = CN ? CN : cn, width = p.width, t = reinterpret_cast<const T*>(table)](const uchar* s, T* d) {
        KX_INDEPENDENT
        for (int i = 0; i < width; i++)
            for (int k = 0; k < n; k++) d[i * n + k] = t[s[i * n + k] * n + k];
    });
}

// The same for values of one byte, in vectors.
template <int CN>
void mapBytes(const Rows<2>& p, const uchar* table, int) {
    simd::ByteTable tables[CN];
    for (int k = 0; k < CN; k++) {
        uchar channel[256];
        // Picks one channel's entries out of the interleaved table: for CN 3 and k 1 these are
        // entries 1, 4, 7 and so on.
        for (int i = 0; i < 256; i++) channel[i] = table[i * CN + k];
        tables[k] = simd::ByteTable(channel);
    }
    const auto mapRow = [&](const uchar* src, uchar* dst, int, int width) {
        // 32 * CN bytes are 32 whole pixels, so each channel fills one vector and meets its own
        // table.
        forBlocks<32 * CN>(src, dst, width, [&](const uchar* s, uchar* d) {
            simd::u8x32 v[CN];
            simd::loadChannels(s, v);
            for (int k = 0; k < CN; k++) v[k] = tables[k][v[k]];
            simd::storeChannels(d, v);
        });
    };
    // Widths are in bytes here, hence pixels times channels.
    forShortRows(p.data[0], p.step[0], p.data[1], p.step[1], 0, p.width * CN, p.height, mapRow);
}

template <class T>
constexpr Kernel kernels[] = {mapPixels<T, 0>, mapPixels<T, 1>, mapPixels<T, 2>, mapPixels<T, 3>, mapPixels<T, 4>};
// Index 0 keeps the plain loop, as mapBytes needs its channel count at compile time.
template <>
constexpr Kernel kernels<uchar>[] = {mapPixels<uchar, 0>, mapBytes<1>, mapBytes<2>, mapBytes<3>, mapBytes<4>};

}  // namespace

void lookUp(const Rows<2>& p, int cn, const uchar* table, size_t esz1, bool perChannel) {
    // Entries are only moved, so their size alone picks the type: float goes as int, double as
    // int64.
    const Kernel* const byChannels = esz1 == 1   ? kernels<uchar>
                                     : esz1 == 2 ? kernels<ushort>
                                     : esz1 == 4 ? kernels<int>
                                                 : kernels<int64>;
    // More than four channels take kernel 0. With a shared table channels don't matter, so 5
    // pixels of 3 channels are walked as 15 single values.
    if (perChannel)
        byChannels[cn <= 4 ? cn : 0](p, table, cn);
    else
        byChannels[1]({{p.data[0], p.data[1]}, {p.step[0], p.step[1]}, p.width * cn, p.height}, table, 1);
}

void LUT(InputArray _src, InputArray _lut, OutputArray _dst) {
    const int cn = _src.channels(), depth = _src.depth(), lutcn = _lut.channels();
    // Kernels index the table as one flat run of 256 entries. Signed sources are read as unsigned
    // bytes too, so -1 takes entry 255.
    KX_Assert((lutcn == cn || lutcn == 1) && _lut.total() == 256 && _lut.isContinuous() &&
              (depth == KX_8U || depth == KX_8S));
    KX_Check(_lut.depth() != KX_16F, "func != 0");

    Mat src = _src.getMat(), lut = _lut.getMat();
    const Mat dst = createOutput(_dst, src, KX_MAKETYPE(lut.depth(), cn), {&src, &lut});
    // Writing results over the table would change entries that later elements still have to read.
    if (overlaps(dst, lut)) lut = lut.clone();
    forRows([&](const Rows<2>& p) { lookUp(p, cn, lut.data, lut.elemSize1(), lutcn > 1); }, src, dst);
}

}  // namespace kx
