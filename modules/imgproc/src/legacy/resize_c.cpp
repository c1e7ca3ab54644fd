// Resizing and pyramids for callers from C.
#include <cmath>
#include <vector>

#include "core/src/legacy/arrays_c.hpp"
#include "kestrix2/core/saturate.hpp"
#include "kestrix2/imgproc/geometry.hpp"
#include "kestrix2/imgproc/imgproc_c.h"

using namespace kx;

// Resizes images and builds pyramids in memory that the caller supplies or later releases. For
// single steps the size of the destination decides the size of the result. kxCreatePyramid chains
// kxPyrDown over a list of layers, and kxReleasePyramid takes such a list apart again.
void kxResize(const KxArr* srcarr, KxArr* dstarr, int interpolation) {
    const Mat src = operand(srcarr);
    const ResultMat dst(dstarr);
    KX_Assert(src.type() == dst.type());
    resize(src, dst, dst.size(), 0, 0, interpolation);
}

void kxPyrDown(const KxArr* srcarr, KxArr* dstarr, int filter) {
    const Mat src = operand(srcarr);
    const ResultMat dst(dstarr);
    KX_Check(filter == KX_GAUSSIAN_5x5 && src.type() == dst.type(),
             "_filter == KX_GAUSSIAN_5x5 && src.type() == dst.type()");
    pyrDown(src, dst, dst.size());
}

void kxPyrUp(const KxArr* srcarr, KxArr* dstarr, int filter) {
    const Mat src = operand(srcarr);
    const ResultMat dst(dstarr);
    KX_Check(filter == KX_GAUSSIAN_5x5 && src.type() == dst.type(),
             "_filter == KX_GAUSSIAN_5x5 && src.type() == dst.type()");
    pyrUp(src, dst, dst.size());
}

// Returns an array of extraLayers + 1 matrices. Layer 0 is a view of the source; the others lie in
// the buffer if one is given, else each has its own memory.
KxMat** kxCreatePyramid(const KxArr* srcarr, int extraLayers, double rate, const KxSize* layerSizes, KxArr* bufferArr,
                        int calc, int filter) {
    KxMat srcHeader, bufferHeader;
    const KxMat* const src = kxGetMat(srcarr, &srcHeader, nullptr, 0);
    KX_Require(extraLayers >= 0, Error::OutOfRange, "The number of extra layers must be non negative");

    const int64 elemSize = KX_ELEM_SIZE(src->type);
    std::vector<KxSize> sizes{{src->cols, src->rows}};
    for (int i = 0; i < extraLayers; i++) {
        // The added tenth lifts halves before rounding: size 5 at rate 0.5 gives 2.6 and so 3,
        // while size 4 gives 2.1 and so 2.
        const auto next = [=](int size) { return kxRound(std::fma(size, rate, double(0.1f))); };
        // Entry 0 of sizes is the source, so layerSizes[i] describes layer i + 1.
        sizes.push_back(layerSizes ? layerSizes[i] : KxSize{next(sizes[i].width), next(sizes[i].height)});
    }
    uchar* place = nullptr;
    if (bufferArr) {
        const KxMat* const buffer = kxGetMat(bufferArr, &bufferHeader, nullptr, 0);
        place = static_cast<uchar*>(buffer->data);
        int64 room = int64(buffer->rows) * buffer->cols * KX_ELEM_SIZE(buffer->type);
        for (int i = 1; i <= extraLayers; i++) {
            const int64 pixels = int64(sizes[i].width) * sizes[i].height;
            // Dividing the room avoids a product that might overflow. With 100 bytes left and 3
            // per pixel, 33 pixels fit. The whole pyramid is checked before a layer is made.
            KX_Require(pixels <= room / elemSize, Error::OutOfRange, "The buffer is too small to fit the pyramid");
            room -= pixels * elemSize;
        }
    }

    // Holds the layers while they are made, so that a failure midway releases those already there.
    std::vector<Owned<KxMat>> layers;
    for (int i = 0; i <= extraLayers; i++) {
        const auto [width, height] = sizes[i];
        const bool isView = i == 0 || place;
        layers.emplace_back(isView ? kxCreateMatHeader(height, width, src->type)
                                   : kxCreateMat(height, width, src->type));
        KxMat* const layer = layers.back().get();
        if (i == 0) {
            kxSetData(layer, src->data, src->step);
        } else if (place) {
            // Layers are packed without gaps between rows or layers, which is what the room check
            // counted.
            kxSetData(layer, place, static_cast<int>(width * elemSize));
            place += width * elemSize * height;
        }
        // Each layer is made from the one before, so they must be filled in ascending order.
        if (i > 0 && calc) kxPyrDown(layers[i - 1].get(), layer, filter);
    }
    // Allocated before the layers are given up: if this fails, they still have an owner.
    KxMat** const pyramid = static_cast<KxMat**>(kxAlloc(layers.size() * sizeof(KxMat*)));
    for (int i = 0; i <= extraLayers; i++) pyramid[i] = layers[i].release();
    return pyramid;
}

// extraLayers must be the number used at creation, because the loop visits that many entries plus
// one.
void kxReleasePyramid(KxMat*** pyramid, int extraLayers) {
    KX_Require(pyramid, Error::NullPointer, "");
    if (*pyramid)
        for (int i = 0; i <= extraLayers; i++) kxReleaseMat(*pyramid + i);
    kxFree_(*pyramid);
    *pyramid = nullptr;
}
