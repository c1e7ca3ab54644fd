// What the ways to resize an image share. resize.cpp chooses one of them.
#pragma once

#include <array>

#include "kestrix2/core/types.hpp"

namespace kx {

struct Resizing {
    int depth, cn;
    Size from, to;
    double factorX, factorY;  // pixels of the result for one of the source
    double stepX, stepY;      // pixels of the source for one of the result
    bool byArea = false;      // where pixels grow, linear weights tell how much of them either neighbour covers
    void (*run)(const Resizing&);

    const uchar* src;
    size_t srcStep;
    uchar* dst;
    size_t dstStep;

    // Calls f(i, x, channel) for `count` elements of a row of the result. Those beyond its end repeat the last one.
    template <class F>
    void forElements(size_t count, F f) const {
        size_t i = 0;
        for (int x = 0; x < to.width; x++)
            for (int c = 0; c < cn; c++) f(i++, x, c);
        for (; i < count; i++) f(i, to.width - 1, cn - 1);
    }

    template <class T>
    const T* srcRow(int y) const {
        return reinterpret_cast<const T*>(src + y * srcStep);
    }
    template <class T>
    T* dstRow(int y) const {
        return reinterpret_cast<T*>(dst + y * dstStep);
    }
};

using ResizeFunc = void (*)(const Resizing&);
using ResizeTable = std::array<ResizeFunc, KX_DEPTH_MAX>;  // by depth; null where there is none

void resizeNearest(const Resizing& r);
extern const ResizeTable resizeLinearTab, resizeCubicTab, resizeLanczosTab;
extern const ResizeTable resizeBlocksTab;  // means of blocks of whole pixels
extern const ResizeTable resizeAreaTab;    // means of areas, parts of pixels included
extern const ResizeTable resizeFixedPointTab;

}  // namespace kx
