// Images of the C interface: headers, pixels, regions and channels of interest.
#include "core/src/legacy/images_c.hpp"

#include <algorithm>
#include <cstring>
#include <utility>

namespace kx {

namespace {

// How the process makes and frees images; null functions stand for the library's own ways.
struct {
    // Either all five are set or none is, for kxSetZEBAllocators refuses a mixture. Each function
    // here tests the one hook that it needs.
    ZebCreateHeader createHeader;
    ZebAllocateData allocateData;
    ZebDeallocate deallocate;
    ZebCreateROI createRoi;
    ZebCloneImage cloneImage;
} hooks;

// What `deallocate` frees.
enum Part { Pixels = 2, Region = 4, HeaderAndRegion = 5 };

// The index is the number of channels. Counts without usual names, 0 and 2, hold empty strings.
struct {
    char model[5], order[5];
} constexpr colorNames[] = {{"", ""}, {"GRAY", "GRAY"}, {"", ""}, {"RGB", "BGR"}, {"RGB", "BGRA"}};
// Counts outside 0 to 4 share the unnamed first entry, so 7 channels read index 0 and not past the
// end.
const auto& colorNamesOf(int channels) { return colorNames[0 <= channels && channels <= 4 ? channels : 0]; }

// A plane for each channel, or one for all of them.
int planes(const ZebImage& image) { return image.dataOrder == ZEB_DATA_ORDER_PIXEL ? 1 : image.channels; }

// The name of the calling C function goes into the error, so that the caller sees the function it
// used.
ZebImage& requireImage(KxArr* arr, const char* function) {
    ZebImage* const image = as<ZebImage>(arr);
    KX_RequireIn(function, image, Error::BadArgument, unsupportedArray);
    return *image;
}

// Rounds up to whole bytes, with the sign bit of the depth code masked off: 10 values of one bit
// take (10 + 7) / 8 = 2 bytes.
int64 bytesFor(int64 values, int depth) { return (values * (depth & 255) + 7) / 8; }

constexpr const char* tooBig = "Overflow for imageSize";

// The result belongs to the image that receives it, and goes with the header or in
// kxResetImageROI.
ZebROI* createRoi(const ZebROI& roi) {
    if (hooks.createRoi) return hooks.createRoi(roi.coi, roi.xOffset, roi.yOffset, roi.width, roi.height);
    Block<ZebROI> copy = allocate<ZebROI>();
    *copy = roi;
    return copy.release();
}

// Frees the region and the header but not the pixels, which releasePixels must free earlier.
// Without hooks the region goes first, because its pointer lies in the header.
void releaseHeader(ZebImage* image) {
    if (hooks.deallocate) return hooks.deallocate(image, HeaderAndRegion);
    kxFree_(image->roi);
    kxFree_(image);
}

}  // namespace

// KX_16S gives 16 with the sign bit. That bit is also what tells KX_32S from KX_32F, both 32 bits
// wide.
int imageDepthCode(int depth) {
    const bool isSigned = depth == KX_8S || depth == KX_16S || depth == KX_32S;
    return 8 * KX_ELEM_SIZE1(depth) | (isSigned ? INT_MIN : 0);
}

// Inverts imageDepthCode by trying each depth, so the two cannot drift apart.
int depthOfImage(const ZebImage& image) {
    for (int depth : {KX_8U, KX_8S, KX_16U, KX_16S, KX_32S, KX_32F, KX_64F})
        if (image.depth == imageDepthCode(depth)) return depth;
    return KX_8U;
}

// Checks the region and the row step before it forms a pointer. With rowStep 100 and 3 bytes a
// pixel, a region at x = 2, y = 3 starts 3 * 100 + 2 * 3 = 306 bytes into the pixels.
ImageRegion regionOf(const ZebImage& image, size_t pixelSize, const char* function) {
    const ZebROI all{0, 0, 0, image.width, image.height}, roi = image.roi ? *image.roi : all;
    // The sum is taken in 64 bits, so a huge start and size cannot wrap round and pass. An empty
    // region may start right at the far edge.
    const auto lies = [](int64 start, int64 size, int within) {
        return start >= 0 && size >= 0 && start + size <= within;
    };
    KX_RequireIn(function, lies(roi.xOffset, roi.width, image.width) && lies(roi.yOffset, roi.height, image.height),
                 Error::BadRegion, "Bad input roi");
    const ptrdiff_t rowBytes = image.width * pixelSize;
    // A zero step is accepted for a single row, where nothing steps to a next one.
    KX_RequireIn(function, image.rowStep >= rowBytes || (image.height <= 1 && image.rowStep == 0), Error::BadStep, "");
    size_t offset = static_cast<size_t>(roi.yOffset) * image.rowStep + roi.xOffset * pixelSize;
    // Planes follow one another, each rowStep * height bytes long: channel 3 with rowStep 64 and
    // height 10 adds 2 * 640 = 1280. Channel 0 leaves the offset in the first plane.
    if (image.dataOrder == 1 && roi.coi != 0) {
        KX_RequireIn(function, 1 <= roi.coi && roi.coi <= image.channels, Error::BadChannelOfInterest, "");
        offset += static_cast<size_t>(roi.coi - 1) * image.rowStep * image.height;
    }
    return {image.imageData + offset, roi.width, roi.height};
}

// A planar image that has a region must name its plane. Without a region the first plane is taken.
ImageRegion regionOfPixels(const ZebImage& image, const char* function) {
    KX_RequireIn(function, image.dataOrder != 1 || !image.roi || image.roi->coi != 0, Error::BadChannelOfInterest,
                 "COI must be non-null in case of planar images");
    return regionOf(image, pixelSize(image), function);
}

// Needs a header whose rowStep and imageSize are already set and which has no pixels yet. The hook
// gets the image itself; otherwise the pixels are allocated here.
void createPixels(KxArr* arr) {
    ZebImage& image = requireImage(arr, "kxCreateData");
    KX_RequireIn("kxCreateData", !image.imageData, Error::Unspecified, alreadyAllocated);
    if (hooks.allocateData) {
        // Allocators need not know of floating-point pixels: they get as many bytes.
        struct Restore {
            ZebImage& image;
            // Members are initialized in the order they are declared, so `image` must come before
            // these copies. The destructor puts them back even if the hook throws.
            int width = image.width, depth = image.depth;
            ~Restore() { image.width = width, image.depth = depth; }
        } restore{image};
        // A row of 10 values of 32 bits is shown to the hook as 40 of 8 bits. Signed 32-bit images
        // carry the sign bit in their code, do not match, and go through unchanged.
        if (image.depth == 32 || image.depth == 64) {
            image.width *= image.depth / 8;
            image.depth = 8;
        }
        hooks.allocateData(&image, 0, 0);
        return;
    }
    // The product is formed again in 64 bits, so a header whose size overflowed or no longer fits
    // its step is refused before too little is allocated.
    KX_RequireIn("kxCreateData", static_cast<int64>(image.rowStep) * image.height == image.imageSize, Error::NoMemory,
                 tooBig);
    // `dataOrigin` records what must be freed, while `imageData` may later point elsewhere. A
    // planar image needs imageSize bytes for each channel.
    image.imageData = image.dataOrigin =
        static_cast<uchar*>(kxAlloc(static_cast<size_t>(image.imageSize) * planes(image)));
}

void setPixels(KxArr* arr, void* data, int step) {
    constexpr const char* self = "kxSetData";
    ZebImage& image = requireImage(arr, self);
    const int64 packed = static_cast<int64>(image.width) * static_cast<int64>(pixelSize(image));
    KX_RequireIn(self, packed <= INT_MAX, Error::NoMemory, tooBig);
    // Automatic steps and images of at most one row get the packed row length, whatever step was
    // passed.
    const bool automatic = step == KX_AUTOSTEP || image.height <= 1;
    KX_RequireIn(self, automatic || !data || step >= packed, Error::BadStep, "");
    image.rowStep = automatic ? static_cast<int>(packed) : step;
    const int64 size = static_cast<int64>(image.rowStep) * image.height;
    // Narrowed first, then compared with the 64-bit size: 40000 bytes by 60000 rows is above
    // INT_MAX, so the two differ and the call fails.
    image.imageSize = static_cast<int>(size);
    KX_RequireIn(self, image.imageSize == size, Error::NoMemory, tooBig);
    image.imageData = static_cast<uchar*>(data);  // the caller's; what the image owns stays to be freed
    if (!data) image.dataOrigin = nullptr;        // unless the caller took its pixels away
    // The test looks at the step as passed: a packed row of 30 bytes needs a step of exactly 32,
    // and data at a multiple of 8.
    const bool aligned = reinterpret_cast<uintptr_t>(data) % 8 == 0 && step == (packed + 7) / 8 * 8;
    image.align = aligned ? 8 : 4;
}

// Without hooks, frees `dataOrigin` and not `imageData`, so pixels lent through kxSetData stay
// with their owner. Both pointers are cleared, which lets createPixels run again.
void releasePixels(KxArr* arr) {
    ZebImage& image = requireImage(arr, "kxReleaseData");
    if (hooks.deallocate) return hooks.deallocate(&image, Pixels);
    image.imageData = nullptr;
    kxFree_(std::exchange(image.dataOrigin, nullptr));
}

}  // namespace kx

using namespace kx;

// Five nulls bring back the library's own ways. Images are released by the hooks in force at that
// moment, so change them only while no image made under the earlier ones is alive.
void kxSetZEBAllocators(ZebCreateHeader createHeader, ZebAllocateData allocateData, ZebDeallocate deallocate,
                        ZebCreateROI createRoi, ZebCloneImage cloneImage) {
    const int count = !!createHeader + !!allocateData + !!deallocate + !!createRoi + !!cloneImage;
    KX_Require(count == 0 || count == 5, Error::BadArgument,
               "Either all the pointers should be null or they all should be non-null");
    hooks = {createHeader, allocateData, deallocate, createRoi, cloneImage};
}

// Fills a header that the caller provides and leaves its pixels and region null; pointers it held
// before are dropped, not freed. Five pixels of 3 channels at depth 8 take 15 bytes, which align 4
// makes a step of 16, and 10 rows give an imageSize of 160.
ZebImage* kxInitImageHeader(ZebImage* image, KxSize size, int depth, int channels, int origin, int align) {
    KX_Require(image, Error::BadHeader, "null pointer to header");
    *image = {};
    image->headerSize = sizeof(ZebImage);
    std::memcpy(image->colorModel, colorNamesOf(channels).model, sizeof image->colorModel);
    std::memcpy(image->channelOrder, colorNamesOf(channels).order, sizeof image->channelOrder);

    KX_Require(size.width >= 0 && size.height >= 0, Error::BadRegion, "Bad input roi");
    // Stored before the check, since depthOfImage reads it from the image.
    image->depth = depth;
    // A code is valid if it survives the way to a depth and back: 24 reads as 8U, returns as 8 and
    // is refused. One-bit images would fail that test and are let in by name. Zero channels pass
    // and are stored as 1 below.
    KX_Require(channels >= 0 && (depth == 1 || depth == imageDepthCode(depthOfImage(*image))), Error::BadDepth,
               "Unsupported format");
    KX_Require(origin == 0 || origin == 1, Error::BadOrigin, "Bad input origin");
    KX_Require(align == 4 || align == 8, Error::BadAlign, "Bad input align");
    image->width = size.width;
    image->height = size.height;
    image->channels = std::max(channels, 1);
    image->origin = origin;
    image->align = align;

    const int64 values = static_cast<int64>(size.width) * image->channels;
    // Eight times INT_MAX is the most that one-bit values can reach in a row of INT_MAX bytes. It
    // also keeps the products that follow within 64 bits.
    KX_Require(values <= int64(INT_MAX) * 8, Error::NoMemory, tooBig);
    const int64 step = (bytesFor(values, depth) + align - 1) / align * align;
    image->rowStep = static_cast<int>(step);
    KX_Require(step <= INT_MAX, Error::NoMemory, tooBig);
    image->imageSize = static_cast<int>(step * size.height);
    KX_Require(step * size.height <= INT_MAX, Error::NoMemory, tooBig);
    return image;
}

// Without hooks, the block frees the new header if kxInitImageHeader throws.
ZebImage* kxCreateImageHeader(KxSize size, int depth, int channels) {
    if (hooks.createHeader) {
        const auto& names = colorNamesOf(channels);
        return hooks.createHeader(channels, 0, depth, names.model, names.order, 0, 0, 4, size.width, size.height,
                                  nullptr, nullptr, nullptr, nullptr);
    }
    Block<ZebImage> image = allocate<ZebImage>();
    kxInitImageHeader(image.get(), size, depth, channels, 0, 4);
    return image.release();
}

// While `image` owns the header, a failed allocation of pixels releases it too.
ZebImage* kxCreateImage(KxSize size, int depth, int channels) {
    Owned<ZebImage> image(kxCreateImageHeader(size, depth, channels));
    createPixels(image.get());
    return image.release();
}

// Leaves the pixels alone, so those the image owns must be released earlier. The caller's pointer
// is cleared, and a null image is accepted.
void kxReleaseImageHeader(ZebImage** image) {
    KX_Require(image, Error::NullPointer, "");
    if (*image) releaseHeader(std::exchange(*image, nullptr));
}

void kxReleaseImage(ZebImage** image) {
    KX_Require(image, Error::NullPointer, "");
    if (!*image) return;
    // Pixels come first, because the pointer to them is in the header.
    releasePixels(*image);
    releaseHeader(std::exchange(*image, nullptr));
}

// Lets owners free images through the hooks as well. Only the local copy of the pointer is
// cleared.
template <>
void DefaultDeleter<ZebImage>::operator()(ZebImage* image) const {
    kxReleaseImage(&image);
}

ZebImage* kxCloneImage(const ZebImage* src) {
    KX_Require(as<ZebImage>(src), Error::BadArgument, "Bad image header");
    if (hooks.cloneImage) return hooks.cloneImage(src);
    Owned<ZebImage> image(allocate<ZebImage>().release());
    *image = *src;
    // Cleared before anything can throw: until then the copy shares the source's pixels and
    // region, and its owner would free them.
    image->imageData = image->dataOrigin = nullptr;
    image->roi = nullptr;
    if (src->roi) image->roi = createRoi(*src->roi);
    if (src->imageData) {
        createPixels(image.get());
        // The pixels may lie within a larger array: their last row need not have the gap that follows the others.
        const int64 bytes = static_cast<int64>(src->imageSize) * planes(*src);
        const int64 values =
            static_cast<int64>(src->width) * (src->dataOrder == ZEB_DATA_ORDER_PIXEL ? src->channels : 1);
        // With 15 bytes used in a step of 16 the gap is 1, so an image of 160 bytes copies 159. A
        // step below the row length makes the gap negative, and it then counts as 0.
        const int64 gap = src->rowStep - bytesFor(values, src->depth);
        if (bytes > 0) std::memcpy(image->imageData, src->imageData, bytes - std::max<int64>(gap, 0));
    }
    return image.release();
}

// Clips the rectangle to the image and keeps the channel of interest. In an image 100 wide, x =
// -10 with width 50 ends at 40 and is stored as x = 0, width 40.
void kxSetImageROI(ZebImage* image, KxRect rect) {
    KX_Require(image, Error::BadHeader, "");
    const int64 right = int64(rect.x) + rect.width, bottom = int64(rect.y) + rect.height;
    // A rectangle that is not empty must share at least one pixel with the image: x = -5 with
    // width 5 ends at 0 and is refused.
    KX_Check(rect.width >= 0 && rect.height >= 0 && rect.x < image->width && rect.y < image->height &&
                 right >= (rect.width > 0) && bottom >= (rect.height > 0),
             "rect.width >= 0 && rect.height >= 0 && rect.x < image->width && rect.y < image->height && "
             "rect.x + rect.width >= (int)(rect.width > 0) && rect.y + rect.height >= (int)(rect.height > 0)");
    ZebROI roi{image->roi ? image->roi->coi : 0, std::max(rect.x, 0), std::max(rect.y, 0), 0, 0};
    roi.width = static_cast<int>(std::min<int64>(right, image->width)) - roi.xOffset;
    roi.height = static_cast<int>(std::min<int64>(bottom, image->height)) - roi.yOffset;
    if (image->roi)
        *image->roi = roi;
    else
        image->roi = createRoi(roi);
}

// The channel of interest lives in the region, so it is reset as well.
void kxResetImageROI(ZebImage* image) {
    KX_Require(image, Error::BadHeader, "");
    if (!image->roi) return;
    if (hooks.deallocate)
        hooks.deallocate(image, Region);
    else
        kxFree_(image->roi);
    image->roi = nullptr;
}

KxRect kxGetImageROI(const ZebImage* image) {
    KX_Require(image, Error::NullPointer, "Null pointer to image");
    const ZebROI* const roi = image->roi;
    return roi ? KxRect{roi->xOffset, roi->yOffset, roi->width, roi->height}
               : KxRect{0, 0, image->width, image->height};
}

// Without a region, channel 0 needs none, because its absence already reads as 0. Another channel
// gets a region over the whole image.
void kxSetImageCOI(ZebImage* image, int coi) {
    KX_Require(image, Error::BadHeader, "");
    KX_Require(0 <= coi && coi <= image->channels, Error::BadChannelOfInterest, "");
    if (image->roi)
        image->roi->coi = coi;
    else if (coi != 0)
        image->roi = createRoi({coi, 0, 0, image->width, image->height});
}

int kxGetImageCOI(const ZebImage* image) {
    KX_Require(image, Error::BadHeader, "");
    return image->roi ? image->roi->coi : 0;
}
