// C arrays: headers, images, and their way to Mat and back.
#include "core/src/legacy/arrays_c.hpp"
#include "headers_c.hpp"
#include "test.hpp"

using namespace kx;
using namespace kx::test;

namespace {

// DefaultDeleter picks the release function for the C type, so the raw headers from kxCreate and
// kxClone calls are freed at scope exit, even if something throws.
template <class T>
using Owner = std::unique_ptr<T, DefaultDeleter<T>>;

const uchar* bytes(const void* p) { return static_cast<const uchar*>(p); }

// An image of noise with an element type of Mat, a plane for each channel if `planar`.
Owner<ZebImage> noiseImage(KxSize size, int depth, int channels, bool planar = false) {
    // A planar header is created with one channel, so rowStep and imageSize describe a single
    // plane. The real channel count and the data order are set before kxCreateData, which must
    // allocate every plane.
    Owner<ZebImage> image(kxCreateImageHeader(size, depth, planar ? 1 : channels));
    image->channels = channels;
    image->dataOrder = planar;
    kxCreateData(image.get());
    // imageSize covers one plane here, so 20 x 10 pixels in 3 planes need 200 * 3 = 600 bytes of
    // noise.
    const size_t total = size_t(image->imageSize) * (planar ? channels : 1);
    std::memcpy(image->imageData, noise({1, int(total)}, KX_8U).data, total);
    return image;
}

}  // namespace

TEST(ArraysC, MatricesOwnTheirElements) {
    for (int type : {KX_8UC1, KX_16SC3, KX_64FC4}) {
        const Owner<KxMat> mat(kxCreateMat(5, 7, type));
        EXPECT_EQ(reinterpret_cast<uintptr_t>(mat->data) % 64, 0u);
        EXPECT_EQ(*mat->refcount, 1);
        // The counter lies in front of the elements in the same block, so the gap must hold at
        // least its 4 bytes.
        EXPECT_GE(bytes(mat->data) - bytes(mat->refcount), 4);
        kxarrToMat(mat.get()).setTo(3);
        ++*mat->refcount;  // shared by a header of the caller's
        KxMat shared = *mat;
        // The count was raised to 2 by hand, so this release drops it to 1 and the elements
        // survive for the clone below.
        kxReleaseData(mat.get());
        EXPECT_EQ(*shared.refcount, 1);
        const Owner<KxMat> clone(kxCloneMat(&shared));
        EXPECT_TRUE(same(kxarrToMat(clone.get()), Mat(5, 7, type, Scalar::all(3))));
        kxReleaseData(&shared);
    }
    const int sizes[] = {2, 3, 4};
    const Owner<KxMatND> nd(kxCreateMatND(3, sizes, KX_32FC2));
    kxarrToMat(nd.get()).setTo(2);
    const Owner<KxMatND> clone(kxCloneMatND(nd.get()));
    EXPECT_TRUE(same(kxarrToMat(clone.get()), Mat(3, sizes, KX_32FC2, Scalar::all(2))));
    // Creating data over existing elements is refused instead of replacing them.
    EXPECT_ERROR(-2, "Data is already allocated", kxCreateData(nd.get()));
    EXPECT_ERROR(-2, "Unknown object type", kxClone(nd.get()));

    // An extent of zero gives a valid header with null data, in both kinds of array.
    const int none[] = {0, 5};
    EXPECT_EQ(Owner<KxMatND>(kxCreateMatND(2, none, KX_8U))->data, nullptr);
    EXPECT_EQ(Owner<KxMat>(kxCreateMat(0, 5, KX_8U))->data, nullptr);
}

TEST(ArraysC, StepsAndContinuity) {
    uchar data[64];
    KxMat mat;
    // Each call initialises mat anew, so the step checked after && belongs to that same call.
    const auto isContinuous = [&](int rows, int step) {
        return kxarrToMat(kxInitMatHeader(&mat, rows, 10, KX_8U, data, step)).isContinuous();
    };
    EXPECT_TRUE(isContinuous(2, 0) && mat.step == 10);
    EXPECT_TRUE(isContinuous(2, KX_AUTOSTEP) && mat.step == 10);
    // One row has no successor, so its step of 16 leaves no gap that matters; with two rows, 6
    // bytes lie between them.
    EXPECT_TRUE(isContinuous(1, 16));
    EXPECT_FALSE(isContinuous(2, 16));
    // The rows have no gap, but 2^30 * 2 bytes is 2^31, one more than an int holds, so the flag
    // stays clear.
    EXPECT_FALSE(kxInitMatHeader(&mat, 1 << 30, 2, KX_8U, nullptr, 0)->type & Mat::CONTINUITY_BIT);
    EXPECT_ERROR(-13, "", kxInitMatHeader(&mat, 2, 10, KX_8U, data, 9));
    // A row of 2^29 doubles takes 2^32 bytes, which an int step cannot express.
    EXPECT_ERROR(-211, "The array is too big", kxInitMatHeader(&mat, 2, 1 << 29, KX_64F, data, 0));

    kxInitMatHeader(&mat, 2, 10, KX_8U, data, 0);
    // With null data a step of 3 is stored unchecked, though a row needs 10 bytes. The check comes
    // once elements are to be attached.
    kxSetData(&mat, nullptr, 3);
    EXPECT_EQ(mat.step, 3);
    EXPECT_ERROR(-13, "", kxCreateData(&mat));  // rows would overlap
    EXPECT_ERROR(-13, "", kxSetData(&mat, data, 3));

    const int sizes[] = {7}, huge[] = {2, 1 << 16, 1 << 16};
    KxMatND nd;
    uchar* start;
    int step;
    KxSize size;
    // A one-dimensional array is reported as a column: 7 rows of one 2-byte element.
    kxGetRawData(kxInitMatNDHeader(&nd, 1, sizes, KX_16S, data), &start, &step, &size);
    EXPECT_TRUE(start == data && step == 2 && size.width == 1 && size.height == 7);
    EXPECT_ERROR(-211, "The array is too big", kxInitMatNDHeader(&nd, 3, huge, KX_64FC4, nullptr));
    // sizes has a single entry, so the count of 33 must be refused before the extents are read.
    EXPECT_ERROR(-211, "non-positive or too large number of dimensions", kxCreateMatND(33, sizes, KX_8U));
}

TEST(ArraysC, ImagesByDepth) {
    // The low bits of a code give the bits per channel and INT_MIN marks signed integers, except
    // that plain 32 and 64 are floating point. Rows are padded to 4 bytes: 3 * 3 * 2 = 18 becomes
    // 20.
    const struct {
        int code, type, rowStep;  // of 3 pixels of 3 channels
    } cases[] = {{8, KX_8UC3, 12},
                 {INT_MIN | 8, KX_8SC3, 12},
                 {16, KX_16UC3, 20},
                 {INT_MIN | 16, KX_16SC3, 20},
                 {INT_MIN | 32, KX_32SC3, 36},
                 {32, KX_32FC3, 36},
                 {64, KX_64FC3, 72}};
    for (const auto& c : cases) {
        const auto image = noiseImage({3, 2}, c.code, 3);
        EXPECT_EQ(image->rowStep, c.rowStep);
        const Mat view = kxarrToMat(image.get());
        EXPECT_TRUE(view.type() == c.type && view.data == image->imageData && view.size() == Size(3, 2));
        const ZebImage back = kxZebImage(view);
        EXPECT_TRUE(back.depth == c.code && back.rowStep == c.rowStep && back.imageData == view.data);
        const Owner<ZebImage> clone(kxCloneImage(image.get()));
        EXPECT_TRUE(same(kxarrToMat(clone.get()), view));
    }
    ZebImage header;
    for (int code : {0, 24, INT_MIN | 1, INT_MIN | 64})
        EXPECT_ERROR(-17, "Unsupported format", kxInitImageHeader(&header, {3, 2}, code, 1, 0, 4));
    EXPECT_ERROR(-4, "Overflow for imageSize", kxInitImageHeader(&header, {1 << 30, 2}, 8, 4, 0, 4));
    // One row would take about 2^65 bytes, so a plain 64-bit product would wrap before it could be
    // compared.
    EXPECT_ERROR(-4, "Overflow for imageSize", kxInitImageHeader(&header, {INT_MAX, 2}, 64, INT_MAX, 0, 4));
    kxInitImageHeader(&header, {16, 2}, 1, 1, 0, 4);  // bits are no bytes
    // Any non-null pointer will do: the conversion has to fail on the depth, before a pixel is
    // read.
    header.imageData = reinterpret_cast<uchar*>(&header);
    EXPECT_ERROR(-13, "", kxarrToMat(&header));
}

TEST(ArraysC, RegionsAndChannelsOfInterest) {
    const auto image = noiseImage({20, 10}, 8, 3), planar = noiseImage({20, 10}, 8, 3, true);
    const Mat whole = kxarrToMat(image.get());
    EXPECT_ERROR(-215, "img->dataOrder == ZEB_DATA_ORDER_PIXEL", kxarrToMat(planar.get()));
    // This sets a region without a channel, which leads to a different assertion than having no
    // region at all.
    kxSetImageROI(planar.get(), {-2, 3, 10, 100});
    EXPECT_ERROR(-215, "img->dataOrder == ZEB_DATA_ORDER_PIXEL || img->roi->coi != 0", kxarrToMat(planar.get()));
    for (ZebImage* const i : {image.get(), planar.get()}) {
        // The rectangle is clipped to the image: columns -2 to 8 become 0 to 8, rows 3 to 103
        // become 3 to 10.
        kxSetImageROI(i, {-2, 3, 10, 100});
        // Channels of interest count from 1 and 0 means none, so 2 is index 1 in extractChannel.
        kxSetImageCOI(i, 2);
        const KxRect roi = kxGetImageROI(i);
        EXPECT_EQ(Rect(roi.x, roi.y, roi.width, roi.height), Rect(0, 3, 8, 7));
    }
    const Mat region = whole(Rect(0, 3, 8, 7));
    Mat second, plane(10, 20, KX_8U, planar->imageData + planar->imageSize, planar->rowStep);
    extractChannel(region, second, 1);

    EXPECT_ERROR(-24, "COI is not supported by the function", kxarrToMat(image.get()));
    // The last argument permits a channel of interest. Without a copy, interleaved pixels still
    // come with all channels; only a copy can isolate one. A planar image yields its plane
    // directly.
    EXPECT_TRUE(same(kxarrToMat(image.get(), false, true, 1), region));
    EXPECT_TRUE(same(kxarrToMat(image.get(), true, true, 1), second));
    EXPECT_TRUE(same(kxarrToMat(planar.get(), false, true, 1), plane(Rect(0, 3, 8, 7))));
    const Owner<ZebImage> clone(kxCloneImage(planar.get()));
    EXPECT_TRUE(same(kxarrToMat(clone.get(), false, true, 1), plane(Rect(0, 3, 8, 7))));

    Mat channel;
    extractImageCOI(planar.get(), channel);
    EXPECT_TRUE(same(channel, plane(Rect(0, 3, 8, 7))));
    // Adding 1 makes the values differ from those already there, so the copy below proves that the
    // insertion arrived.
    insertImageCOI(channel + 1, planar.get());
    Mat copied(7, 8, KX_8U);
    KxMat to = headerOf(copied);
    kxCopy(planar.get(), &to, nullptr);
    EXPECT_TRUE(same(copied, Mat(channel + 1)));
    extractImageCOI(image.get(), channel);
    EXPECT_TRUE(same(channel, second));
    insertImageCOI(Mat(7, 8, KX_8U, Scalar(9)), image.get());
    extractChannel(region, second, 1);
    EXPECT_TRUE(same(second, Mat(7, 8, KX_8U, Scalar(9))));
    kxSetImageCOI(image.get(), 0);
    // This second reference keeps the old buffer alive, so a reallocation could not reuse its
    // address and go unnoticed by the check below.
    const Mat before = channel;
    EXPECT_ERROR(-215, "0 <= coi && coi < mat.channels()", extractImageCOI(image.get(), channel));
    EXPECT_EQ(channel.data, before.data);

    // Writing the field directly bypasses the clipping of kxSetImageROI, so the conversion has to
    // validate the region itself.
    image->roi->width = 21;
    EXPECT_ERROR(-25, "Bad input roi", kxarrToMat(image.get()));
    planar->roi->coi = 4;
    EXPECT_ERROR(-24, "", kxarrToMat(planar.get(), false, true, 1));
    kxResetImageROI(image.get());
    EXPECT_TRUE(same(kxarrToMat(image.get()), whole));
    EXPECT_ERROR(-24, "", kxSetImageCOI(image.get(), 4));
}

TEST(ArraysC, AllocatorsOfTheCallers) {
    // Lambdas convert to plain function pointers only without captures, so what they share must be
    // static.
    static std::vector<std::string> calls;
    static ZebImage image;
    static uchar pixels[4 * 3 * 2];
    const auto refused = [](int, int, int, const char*, const char*, int, int, int, int, int, ZebROI*, ZebImage*, void*,
                            void*) -> ZebImage* { return nullptr; };
    EXPECT_ERROR(-5, "Either all the pointers should be null or they all should be non-null",
                 kxSetZEBAllocators(refused, nullptr, nullptr, nullptr, nullptr));
    // The hooks apply to the whole process. The image must be released while they are installed,
    // and they must be reset before other tests create images.
    kxSetZEBAllocators(
        [](int channels, int, int depth, const char* model, const char* order, int, int, int align, int width,
           int height, ZebROI*, ZebImage*, void*, void*) {
            calls.push_back(std::string(model) + order);
            return kxInitImageHeader(&image, {width, height}, depth, channels, 0, align);
        },
        [](ZebImage* i, int, int) {
            calls.push_back(format("%d bytes", i->width * i->depth / 8));
            i->imageData = pixels;
        },
        [](ZebImage*, int parts) { calls.push_back(format("free %d", parts)); },
        [](int, int, int, int, int) -> ZebROI* { return nullptr; }, [](const ZebImage*) { return &image; });
    ZebImage* made = kxCreateImage({3, 2}, 32, 1);
    EXPECT_TRUE(made == &image && made->width == 3 && made->depth == 32);
    EXPECT_EQ(kxCloneImage(made), &image);
    kxReleaseImage(&made);
    kxSetZEBAllocators(nullptr, nullptr, nullptr, nullptr, nullptr);
    // A row of 3 pixels at 32 bits is 12 bytes. Cloning leaves no entry because its hook only
    // returns the image, and the release calls the deallocator twice.
    EXPECT_EQ(calls, (std::vector<std::string>{"GRAYGRAY", "12 bytes", "free 2", "free 5"}));
}

TEST(ArraysC, ImagesOverPixelsOfTheCaller) {
    uchar pixels[4 * 3] = {1, 2, 3};
    for (ZebImage* image : {kxCreateImage({3, 4}, 8, 1), kxCreateImageHeader({3, 4}, 8, 1)}) {
        // The pixels live on the stack, so after this call the image must not free them on
        // release.
        kxSetData(image, pixels, 3);
        EXPECT_EQ(kxarrToMat(image).at<uchar>(0, 2), 3);
        kxReleaseImage(&image);  // frees what the image owns alone
    }
    ZebImage* image = kxCreateImage({3, 4}, 8, 1);
    uchar* const taken = image->imageData;
    // Detaching the buffer passes its ownership to the caller, who has to free it with kxFree_
    // after the image is gone.
    kxSetData(image, nullptr, 0);
    kxReleaseImage(&image);
    kxFree_(taken);
}

TEST(ArraysC, ClonesAnImageWithinAnArray) {
    const Mat m = noise({4, 9}, KX_8U), right = m.colRange(5, 9);  // ends where the elements end
    const ZebImage image = kxZebImage(right);
    // Four steps of 9 bytes from column 5 would run 5 bytes past the elements, so the clone may
    // read only 4 bytes in the last row.
    const Owner<ZebImage> clone(kxCloneImage(&image));
    EXPECT_TRUE(same(kxarrToMat(clone.get()), right));

    const Owner<ZebImage> bits(kxCreateImage({20, 3}, 1, 1));
    std::fill_n(bits->imageData, bits->imageSize, '\x5a');
    const Owner<ZebImage> copy(kxCloneImage(bits.get()));
    // Images of single bits cannot become a Mat, so raw rows are compared: 20 bits fill 3 bytes.
    for (int y = 0; y < 3; y++)
        EXPECT_EQ(std::memcmp(copy->imageData + y * copy->rowStep, bits->imageData + y * bits->rowStep, 3), 0) << y;
}

TEST(ArraysC, ViewsOfMatrices) {
    EXPECT_TRUE(kxarrToMat(nullptr).empty());
    Mat m = noise({5, 6}, KX_16UC3);
    const Mat view = m(Rect(1, 1, 3, 4));
    KxMatND nd = kxMatND(view);
    EXPECT_TRUE(!(nd.type & Mat::CONTINUITY_BIT) && same(kxarrToMat(&nd), view));
    KxMat mat;
    kxInitMatHeader(&mat, 4, 3, KX_16UC3, view.data, int(view.step[0]));
    EXPECT_TRUE(same(kxarrToMat(&mat), view));
    EXPECT_EQ(kxarrToMat(&mat).data, view.data);
    const Mat copy = kxarrToMat(&mat, true);
    EXPECT_TRUE(copy.data != view.data && same(copy, view));
    // A step of 0 is derived from the width: 3 columns * 3 channels * 2 bytes = 18.
    mat.step = 0;
    EXPECT_EQ(kxarrToMat(&mat).step[0], 18u);
    // A header without elements can be viewed, but copying from it or writing results to it must
    // fail.
    mat.data = nullptr;
    EXPECT_EQ(kxarrToMat(&mat).data, nullptr);
    EXPECT_ERROR(-215, "total() == 0 || data != NULL", kxarrToMat(&mat, true));
    EXPECT_ERROR(-215, "The destination has no data", ResultMat{&mat});
    EXPECT_ERROR(-215, "total() == 0 || data != NULL", kxAbsDiff(&mat, &mat, &nd));
    mat.rows = -1;
    EXPECT_ERROR(-5, "Unknown array type", kxarrToMat(&mat));
    nd.dims = 33;
    EXPECT_ERROR(-215, "0 <= _dims && _dims <= KX_MAX_DIM", kxarrToMat(&nd));
    // dims is still 33, so this error also shows that the type is examined before the dimensions.
    nd.type = 0x42440000;
    EXPECT_ERROR(-5, "Unknown array type", kxarrToMat(&nd));
}

TEST(ArraysC, SequencesAsColumns) {
    // 300 elements in two blocks, more than the lent buffer holds inside
    int values[300];
    for (int i = 0; i < 300; i++) values[i] = i;
    // Blocks form a ring, so with two of them next and prev are both the other one. The second
    // starts at index 100.
    KxSeqBlock blocks[2] = {{&blocks[1], &blocks[1], 0, 100, reinterpret_cast<uchar*>(values)},
                            {&blocks[0], &blocks[0], 100, 200, reinterpret_cast<uchar*>(values + 100)}};
    KxSeq seq{};
    seq.flags = 0x42990000 | KX_32S;
    seq.elem_size = 4;
    seq.total = 300;
    seq.first = blocks;
    const Mat expected(300, 1, KX_32S, values);
    AutoBuffer<double> buffer;
    // Several blocks have to be gathered into one column. The result lies in the lent buffer and
    // is valid only as long as that lives.
    const Mat gathered = kxarrToMat(&seq, false, true, 0, &buffer);
    EXPECT_TRUE(same(gathered, expected) && gathered.data == reinterpret_cast<uchar*>(buffer.data()));
    EXPECT_TRUE(same(kxarrToMat(&seq), expected));
    // Results written to a gathered copy would never reach the blocks, hence the refusal.
    EXPECT_ERROR(-215, "The destination is a sequence of several blocks", ResultMat{&seq});

    // A single block links to itself and is viewed in place, which also makes it usable as a
    // destination.
    blocks[0].next = blocks[0].prev = blocks;
    seq.total = 100;
    EXPECT_EQ(kxarrToMat(&seq).data, blocks[0].data);
    EXPECT_TRUE(ResultMat(&seq).arrived());
    seq.elem_size = 8;
    EXPECT_ERROR(-215, "total > 0 && KX_ELEM_SIZE(seq->flags) == esz", kxarrToMat(&seq));
    // The element size is still wrong here, but an empty sequence returns before that check.
    seq.total = 0;
    EXPECT_TRUE(kxarrToMat(&seq).empty());
}
