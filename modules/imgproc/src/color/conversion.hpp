// What every color conversion begins with: its checks, its result, and rows.
#pragma once

#include <algorithm>

#include "core/src/numbers/row_loops.hpp"
#include "core/src/numbers/tables.hpp"
#include "kestrix2/core/proxies.hpp"

namespace kx {

// The channel counts or depths that a conversion takes.
struct Choice {
    int values[3];
    int count;

    template <class... V>
    constexpr Choice(V... v) : values{v...}, count(sizeof...(v)) {}
    bool contains(int v) const { return std::find(values, values + count, v) != values + count; }
};

constexpr Choice colorChannels{3, 4}, anyColorDepth{KX_8U, KX_16U, KX_32F}, onlyBytes{KX_8U};

// Frames with a quarter of the chroma are half as high again as the picture that they hold.
enum class FrameSize { AsSource, OfFrame, OfPicture };

// A source that can be read to the end while the result is written, and the result, of the source's depth.
struct Conversion {
    Conversion(InputArray src, OutputArray dst, int dcn, const Choice& scns, const Choice& dcns,
               const Choice& depths = onlyBytes, FrameSize size = FrameSize::AsSource);

    // Calls a function of hal/color.hpp, with what else it takes.
    template <class F, class... Details>
    void run(F convert, Details... details) const {
        const int height = std::min(src.rows, dst.rows);  // that of the picture: frames are higher
        convert(src.data, src.step, dst.data, dst.step, src.cols, height, details...);
    }

    Mat src, dst;
};

// Calls f.operator()<channels>(src, dst) for every row. The channels are those of the side in color, 3 or 4.
template <class F>
void forColorRows(const uchar* src, size_t srcStep, uchar* dst, size_t dstStep, int height, int depth, int channels,
                  F f) {
    withType<uint8_t, uint16_t, float>(depth, [=]<class T>() {
        withChannels<3, 4>(channels, [=]<int cn>() {
            for (int y = 0; y < height; y++)
                f.template operator()<cn>(reinterpret_cast<const T*>(src + y * srcStep),
                                          reinterpret_cast<T*>(dst + y * dstStep));
        });
    });
}

}  // namespace kx
