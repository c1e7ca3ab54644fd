// The headers of C images: what their fields mean, and where their pixels lie.
#pragma once

#include "core/src/legacy/arrays_c.hpp"

namespace kx {

// Element depths, and the depth codes of images: bits a channel, with the sign bit for signed integers. A code of one
// bit, or of no meaning, reads as 8U.
int imageDepthCode(int depth);
int depthOfImage(const ZebImage& image);

// The region of interest of an image, or all of it; in a planar image, in the plane that the region selects.
struct ImageRegion {
    uchar* data;
    int width, height;
};
ImageRegion regionOf(const ZebImage& image, size_t pixelSize, const char* function);

// The same for functions that address single pixels, a channel of them in a planar image.
inline size_t pixelSize(const ZebImage& image) {
    return size_t(image.depth & 255) / 8 * (image.dataOrder == ZEB_DATA_ORDER_PIXEL ? image.channels : 1);
}
ImageRegion regionOfPixels(const ZebImage& image, const char* function);

// What kxCreateData, kxSetData and kxReleaseData do with images. Other arrays are refused.
void createPixels(KxArr* image);
void setPixels(KxArr* image, void* data, int step);
void releasePixels(KxArr* image);

}  // namespace kx
