// C arrays as Mat, and back.
#include "core/src/legacy/arrays_c.hpp"

#include <algorithm>

#include "core/src/arrays/outputs.hpp"
#include "core/src/legacy/images_c.hpp"
#include "kestrix2/core/channels.hpp"

namespace kx {

namespace {

// The row step 0 stands for rows without gaps.
Mat viewOf(void* data, int rows, int cols, int type, size_t step) {
    Mat m;
    // The type is added to the flags that a new Mat already has. `type` may also carry the
    // continuity bit, as it does for a KxMat; nothing here computes it.
    m.flags |= type;
    m.dims = 2;
    m.rows = rows;
    m.cols = cols;
    const size_t esz = KX_ELEM_SIZE(type), rowBytes = cols * esz;
    m.step[0] = step ? step : rowBytes;
    m.step[1] = esz;
    // Without data the sizes and steps stay but all pointers are null. This is what operand and
    // ResultMat recognize and refuse.
    if (!data) return m;
    m.data = m.datastart = static_cast<uchar*>(data);
    m.datacap = m.data + m.step[0] * rows;
    // The last row ends without its gap. For 3 rows of 10 bytes with a step of 16, datacap is data
    // + 48 and datatail data + 42. With no rows there is no last row to subtract.
    m.datatail = rows ? m.datacap - m.step[0] + rowBytes : m.datacap;
    return m;
}

Mat viewOf(const KxMatND& header) {
    int sizes[KX_MAX_DIM];
    size_t steps[KX_MAX_DIM];
    // The limit keeps a header that claims too many dimensions from writing past the two arrays.
    for (int i = 0; i < std::min(header.dims, KX_MAX_DIM); i++) {
        sizes[i] = header.dim[i].size;
        steps[i] = header.dim[i].step;
    }
    return Mat(header.dims, sizes, header.type, header.data, steps);
}

Mat zebImageToMat(const ZebImage& image) {
    const ZebROI* const roi = image.roi;
    KX_Check(image.dataOrder == ZEB_DATA_ORDER_PIXEL || roi, "img->dataOrder == ZEB_DATA_ORDER_PIXEL");
    // A planar image can be seen as a Mat only one plane at a time, so it has to select a channel.
    // The check before ensures that there is a roi to read.
    KX_Check(image.dataOrder == ZEB_DATA_ORDER_PIXEL || roi->coi != 0,
             "img->dataOrder == ZEB_DATA_ORDER_PIXEL || img->roi->coi != 0");
    KX_Require(1 <= image.channels && image.channels <= KX_CN_MAX, Error::BadChannels, "");
    const int type = KX_MAKETYPE(depthOfImage(image), image.dataOrder == 1 ? 1 : image.channels);
    const ImageRegion region = regionOf(image, KX_ELEM_SIZE(type), __func__);
    Mat m = viewOf(region.data, region.height, region.width, type, image.rowStep);
    // A region narrower than the image leaves gaps between its rows, and viewOf sets no continuity
    // bit by itself, so it is worked out from the finished header.
    m.updateContinuityFlag();
    return m;
}

Mat seqToMat(const KxSeq& seq, bool copyData, AutoBuffer<double>* buffer) {
    const int type = KX_MAT_TYPE(seq.flags);
    KX_Check(seq.first, "total() == 0 || data != NULL");
    // The blocks form a ring: if the first one is its own successor, all elements lie together and
    // can be viewed in place.
    if (!copyData && seq.first->next == seq.first) return Mat(seq.total, 1, type, seq.first->data);

    const size_t bytes = static_cast<size_t>(seq.total) * seq.elem_size;
    Mat m;
    if (buffer) {
        // The size is rounded up to whole doubles: 20 bytes take 3. The Mat only points into the
        // buffer, which must therefore outlive it.
        buffer->allocate((bytes + sizeof(double) - 1) / sizeof(double));
        m = Mat(seq.total, 1, type, buffer->data());
    } else {
        // Here the Mat owns its memory. ResultMat recognizes this by `u` and refuses it, as
        // results written to a copy would not reach the sequence.
        m.create(seq.total, 1, type);
    }
    kxCvtSeqToArray(&seq, m.data, {0, seq.total});
    return m;
}

// The given channel, or the one that an image selects; -1 if it selects none.
int channelOf(const KxArr* arr, const Mat& m, int coi, const char* function) {
    if (coi >= 0) return coi;
    const ZebImage* const image = asFullImage(arr);
    KX_CheckIn(function, image, "KX_IS_IMAGE(arr)");
    const int selected = kxGetImageCOI(image);
    return selected > 0 ? indexOfChannel(selected, m) : -1;
}

}  // namespace

Mat kxarrToMat(const KxArr* arr, bool copyData, bool, int coiMode, AutoBuffer<double>* buffer) {
    constexpr const char* unknown = "Unknown array type";
    // Null gives an empty Mat, not an error; optional arguments such as masks rely on it.
    if (!arr) return Mat();
    if (const KxMat* const mat = as<KxMat>(arr)) {
        KX_Require(mat->rows >= 0 && mat->cols >= 0, Error::BadArgument, unknown);
        if (copyData) return Mat(mat->rows, mat->cols, mat->type, mat->data, mat->step).clone();
        // The upper half of the type word tells the kind of the header and must not get into the
        // flags of the Mat, so only type and continuity pass.
        return viewOf(mat->data, mat->rows, mat->cols, mat->type & (KX_MAT_TYPE_MASK | Mat::CONTINUITY_BIT), mat->step);
    }
    if (const KxMatND* const mat = as<KxMatND>(arr)) {
        KX_Require(mat->data, Error::BadArgument, unknown);
        return copyData ? viewOf(*mat).clone() : viewOf(*mat);
    }
    if (const ZebImage* const image = as<ZebImage>(arr)) {
        KX_Require(image->imageData, Error::BadArgument, unknown);
        const int coi = image->roi ? image->roi->coi : 0;
        // By default a selected channel is an error, because the caller would otherwise work on
        // all of them. Callers that pass another coiMode have to deal with the selection
        // themselves.
        KX_Require(coiMode != 0 || coi <= 0, Error::BadChannelOfInterest, "COI is not supported by the function");
        Mat m = zebImageToMat(*image);
        if (!copyData) return m;
        // A planar image is already reduced to its selected plane, so only an interleaved one
        // needs the channel taken out.
        if (coi == 0 || image->dataOrder == 1) return m.clone();
        Mat channel;
        extractChannel(m, channel, coi - 1);
        return channel;
    }
    const KxSeq* const seq = as<KxSeq>(arr);
    KX_Require(seq, Error::BadArgument, unknown);
    if (seq->total == 0) return Mat();
    KX_Check(seq->total > 0 && KX_ELEM_SIZE(seq->flags) == seq->elem_size,
             "total > 0 && KX_ELEM_SIZE(seq->flags) == esz");
    return seqToMat(*seq, copyData, buffer);
}

void extractImageCOI(const KxArr* arr, OutputArray channel, int coi) {
    Mat mat = operand(arr, 1);
    coi = channelOf(arr, mat, coi, __func__);
    KX_Assert(0 <= coi && coi < mat.channels());
    Mat ch = createOutput(channel, mat.dims, mat.size.p, mat.depth(), {&mat});
    const int fromTo[] = {coi, 0};
    mixChannels(&mat, 1, &ch, 1, fromTo, 1);
}

void insertImageCOI(InputArray channel, KxArr* arr, int coi) {
    const Mat ch = channel.getMat();
    ResultMat mat(arr, 1);
    KX_Check(ch.data || ch.total() == 0, "total() == 0 || data != NULL");
    coi = channelOf(arr, mat, coi, __func__);
    // This also catches the -1 from channelOf for an image that selects no channel.
    KX_Assert(ch.size == mat.size && ch.depth() == mat.depth() && 0 <= coi && coi < mat.channels());
    const int fromTo[] = {0, coi};
    mixChannels(&ch, 1, &mat, 1, fromTo, 1);
}

}  // namespace kx

using namespace kx;

KxMatND kxMatND(const Mat& m) {
    KxMatND header{};
    kxInitMatNDHeader(&header, m.dims, m.size.p, m.type(), m.data);
    for (int i = 0; i < m.dims; i++) {
        KX_Require(m.step[i] <= INT_MAX, Error::OutOfRange, "The array is too big");
        header.dim[i].step = static_cast<int>(m.step[i]);
    }
    // The steps come from `m` and may have gaps, so its continuity bit replaces the one from
    // kxInitMatNDHeader.
    header.type = (header.type & ~Mat::CONTINUITY_BIT) | (m.flags & Mat::CONTINUITY_BIT);
    return header;
}

ZebImage kxZebImage(const Mat& m) {
    KX_Assert(m.dims <= 2);
    KX_Require(m.step[0] <= INT_MAX, Error::OutOfRange, "The array is too big");
    ZebImage image;
    kxInitImageHeader(&image, {m.cols, m.rows}, imageDepthCode(m.depth()), m.channels(), 0, 4);
    setPixels(&image, m.data, static_cast<int>(m.step[0]));
    return image;
}
