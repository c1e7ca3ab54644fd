// Color conversion of whole images: what a code asks for, and what a conversion takes and gives.
#include "kestrix2/imgproc/color.hpp"

#include <array>

#include "core/src/arrays/outputs.hpp"
#include "imgproc/src/color/conversion.hpp"
#include "kestrix2/core/channels.hpp"
#include "kestrix2/imgproc/hal/color.hpp"

namespace kx {

namespace {

constexpr char unsupportedCode[] = "Unknown/unsupported color conversion code";

// What a code stands for.
struct Meaning {
    int code;
    // Null marks a gap in byCode. The dcn that arrives here is already settled by cvtColor: the
    // caller's if positive, otherwise the channels below. Conversions with a fixed result ignore
    // it.
    void (*convert)(InputArray src, OutputArray dst, int dcn, const Meaning& m);
    int channels;   // of the result, if the caller doesn't say and the conversion leaves a choice
    bool redFirst;  // on the side of the colors; between two orders of them, whether they are exchanged
    int detail;     // which the conversion explains
};

void fromGray(InputArray src, OutputArray dst, int dcn, const Meaning&) {
    // After the images come the channels of the result, then the channels accepted in the source
    // and in the result. run puts the images in front of the arguments it is given and calls the
    // hal function.
    const Conversion c(src, dst, dcn, 1, colorChannels, anyColorDepth);
    c.run(hal::cvtGraytoBGR, c.src.depth(), dcn);
}

void toGray(InputArray src, OutputArray dst, int, const Meaning& m) {
    const Conversion c(src, dst, 1, colorChannels, 1, anyColorDepth);
    // The number of channels is read from the image and not from the code, so the rows for BGR and
    // BGRA to gray can be equal.
    c.run(hal::cvtBGRtoGray, c.src.depth(), c.src.channels(), m.redFirst);
}

void changeOrder(InputArray src, OutputArray dst, int dcn, const Meaning& m) {
    // One channel has no order to change, so its value goes to all three colors and redFirst
    // doesn't matter. The dcn still counts: COLOR_BGR_TO_RGB makes 3 equal channels from gray.
    if (src.channels() == 1) return fromGray(src, dst, dcn, m);
    const Conversion c(src, dst, dcn, colorChannels, colorChannels, anyColorDepth);
    c.run(hal::cvtBGRtoBGR, c.src.depth(), c.src.channels(), dcn, m.redFirst);
}

// Words of 16 bits. The detail is how many of them green has.
void toWords(InputArray src, OutputArray dst, int, const Meaning& m) {
    // A word travels as two channels of 8 bits, hence the 2 for the result. The hal functions for
    // words take no depth.
    const Conversion c(src, dst, 2, colorChannels, 2);
    c.run(hal::cvtBGRtoBGR5x5, c.src.channels(), m.redFirst, m.detail);
}
void fromWords(InputArray src, OutputArray dst, int dcn, const Meaning& m) {
    const Conversion c(src, dst, dcn, 2, colorChannels);
    c.run(hal::cvtBGR5x5toBGR, dcn, m.redFirst, m.detail);
}
void grayToWords(InputArray src, OutputArray dst, int, const Meaning& m) {
    const Conversion c(src, dst, 2, 1, 2);
    // Gray gives all three colors the same value, so there is no order to pass on.
    c.run(hal::cvtGraytoBGR5x5, m.detail);
}
void wordsToGray(InputArray src, OutputArray dst, int, const Meaning& m) {
    const Conversion c(src, dst, 1, 2, 1);
    c.run(hal::cvtBGR5x5toGray, m.detail);
}

void premultiply(InputArray src, OutputArray dst, int, const Meaning&) {
    // Both sides have exactly 4 channels, so dcn is ignored. The hal function treats the first
    // three alike and takes the last as alpha, so the order of the colors makes no difference.
    const Conversion c(src, dst, 4, 4, 4);
    c.run(hal::cvtRGBAtoMultipliedRGBA);
}
void unmultiply(InputArray src, OutputArray dst, int, const Meaning&) {
    const Conversion c(src, dst, 4, 4, 4);
    c.run(hal::cvtMultipliedRGBAtoRGBA);
}

// Luma and two color differences, the red one first if the detail says so.
enum Differences { Yuv = 0, YCrCb = 1 };
void toLuma(InputArray src, OutputArray dst, int, const Meaning& m) {
    const Conversion c(src, dst, 3, colorChannels, 3, anyColorDepth);
    c.run(hal::cvtBGRtoYUV, c.src.depth(), c.src.channels(), m.redFirst, m.detail == YCrCb);
}
void fromLuma(InputArray src, OutputArray dst, int dcn, const Meaning& m) {
    const Conversion c(src, dst, dcn, 3, colorChannels, anyColorDepth);
    c.run(hal::cvtYUVtoBGR, c.src.depth(), dcn, m.redFirst, m.detail == YCrCb);
}

// Frames. The detail is the order of their chroma, which comes in pairs, in planes of its own or between the luma.
enum Chroma { UV = 0, VU = 1 };
void fromPairs(InputArray src, OutputArray dst, int dcn, const Meaning& m) {
    // A picture of 640 by 480 comes as one channel of 640 by 720: 480 rows of luma, then 240 rows
    // of chroma pairs.
    const Conversion c(src, dst, dcn, 1, colorChannels, onlyBytes, FrameSize::OfPicture);
    // Called directly because the hal function has two overloads, between which a bare name passed
    // to run couldn't choose. The size is that of the picture: the function finds the chroma right
    // after that many rows of luma.
    hal::cvtTwoPlaneYUVtoBGR(c.src.data, c.src.step, c.dst.data, c.dst.step, c.dst.cols, c.dst.rows, dcn, m.redFirst,
                             m.detail);
}
void fromPlanes(InputArray src, OutputArray dst, int dcn, const Meaning& m) {
    const Conversion c(src, dst, dcn, 1, colorChannels, onlyBytes, FrameSize::OfPicture);
    // The detail passes unchanged, since this function takes 0 for the U plane first and 1 for V.
    c.run(hal::cvtThreePlaneYUVtoBGR, dcn, m.redFirst, m.detail);
}
void toPlanes(InputArray src, OutputArray dst, int, const Meaning& m) {
    const Conversion c(src, dst, 1, colorChannels, 1, onlyBytes, FrameSize::OfFrame);
    // Unlike the way back, this function counts the orders from 1: it puts V first only for 2.
    // Passing the detail itself would turn VU into UV.
    c.run(hal::cvtBGRtoThreePlaneYUV, c.src.channels(), m.redFirst, m.detail == UV ? 1 : 2);
}
void lumaOfFrame(InputArray src, OutputArray dst, int, const Meaning&) {
    const Conversion c(src, dst, 1, 1, 1, onlyBytes, FrameSize::OfPicture);
    // Luma fills the first rows of the frame, as many as the picture has; the chroma rows below
    // are left out.
    c.src.rowRange(0, c.dst.rows).copyTo(c.dst);
}

template <int luma>  // where it lies among the two bytes of a pixel
void fromPacked(InputArray src, OutputArray dst, int dcn, const Meaning& m) {
    // Two neighbouring pixels share one U and one V, so an odd width would leave half a pair.
    KX_CheckIn("cvtColorOnePlaneYUV2BGR", src.cols() % 2 == 0, "sz.width % 2 == 0");
    const Conversion c(src, dst, dcn, 2, colorChannels);
    // With luma at 1 the bytes run U Y V Y, with 0 they run Y U Y V. The hal function rejects V
    // first together with luma at 1, so the table must not combine fromPacked<1> with VU.
    c.run(hal::cvtOnePlaneYUVtoBGR, dcn, m.redFirst, m.detail, luma);
}
template <int luma>
void lumaOfPacked(InputArray src, OutputArray dst, int, const Meaning&) {
    // No Conversion is made here, so the type has to be checked before the channel is taken.
    KX_CheckIn("cvtColorYUV2Gray_ch", src.channels() == 2 && src.depth() == KX_8U,
               "_src.channels() == 2 && _src.depth() == KX_8U");
    extractChannel(src, dst, luma);
}

// Names for the redFirst column: the first two for conversions with colors on one side, the last
// two for changeOrder.
constexpr bool Bgr = false, Rgb = true, Same = false, Exchanged = true;

// The order of the rows doesn't matter, but a code should appear only once: byCode keeps the last
// row it meets. Where redFirst or detail is unused, as in the rows to gray from packed frames, the
// value is only a filler.
constexpr Meaning meanings[] = {
    {COLOR_BGR_TO_BGRA, changeOrder, 4, Same, 0},
    {COLOR_BGRA_TO_BGR, changeOrder, 3, Same, 0},
    {COLOR_BGR_TO_RGBA, changeOrder, 4, Exchanged, 0},
    {COLOR_BGRA_TO_RGB, changeOrder, 3, Exchanged, 0},
    {COLOR_BGR_TO_RGB, changeOrder, 3, Exchanged, 0},
    {COLOR_BGRA_TO_RGBA, changeOrder, 4, Exchanged, 0},

    {COLOR_BGR_TO_GRAY, toGray, 1, Bgr, 0},
    {COLOR_RGB_TO_GRAY, toGray, 1, Rgb, 0},
    {COLOR_BGRA_TO_GRAY, toGray, 1, Bgr, 0},
    {COLOR_RGBA_TO_GRAY, toGray, 1, Rgb, 0},
    {COLOR_GRAY_TO_BGR, fromGray, 3, Bgr, 0},
    {COLOR_GRAY_TO_BGRA, fromGray, 4, Bgr, 0},

    {COLOR_BGR_TO_565, toWords, 2, Bgr, 6},
    {COLOR_RGB_TO_565, toWords, 2, Rgb, 6},
    {COLOR_BGRA_TO_565, toWords, 2, Bgr, 6},
    {COLOR_RGBA_TO_565, toWords, 2, Rgb, 6},
    {COLOR_565_TO_BGR, fromWords, 3, Bgr, 6},
    {COLOR_565_TO_RGB, fromWords, 3, Rgb, 6},
    {COLOR_565_TO_BGRA, fromWords, 4, Bgr, 6},
    {COLOR_565_TO_RGBA, fromWords, 4, Rgb, 6},
    {COLOR_GRAY_TO_565, grayToWords, 2, Bgr, 6},
    {COLOR_565_TO_GRAY, wordsToGray, 1, Bgr, 6},

    {COLOR_BGR_TO_555, toWords, 2, Bgr, 5},
    {COLOR_RGB_TO_555, toWords, 2, Rgb, 5},
    {COLOR_BGRA_TO_555, toWords, 2, Bgr, 5},
    {COLOR_RGBA_TO_555, toWords, 2, Rgb, 5},
    {COLOR_555_TO_BGR, fromWords, 3, Bgr, 5},
    {COLOR_555_TO_RGB, fromWords, 3, Rgb, 5},
    {COLOR_555_TO_BGRA, fromWords, 4, Bgr, 5},
    {COLOR_555_TO_RGBA, fromWords, 4, Rgb, 5},
    {COLOR_GRAY_TO_555, grayToWords, 2, Bgr, 5},
    {COLOR_555_TO_GRAY, wordsToGray, 1, Bgr, 5},

    {COLOR_RGBA_TO_PREMULTIPLIED, premultiply, 4, Rgb, 0},
    {COLOR_PREMULTIPLIED_TO_RGBA, unmultiply, 4, Rgb, 0},

    {COLOR_BGR_TO_YCRCB, toLuma, 3, Bgr, YCrCb},
    {COLOR_RGB_TO_YCRCB, toLuma, 3, Rgb, YCrCb},
    {COLOR_YCRCB_TO_BGR, fromLuma, 3, Bgr, YCrCb},
    {COLOR_YCRCB_TO_RGB, fromLuma, 3, Rgb, YCrCb},
    {COLOR_BGR_TO_YUV, toLuma, 3, Bgr, Yuv},
    {COLOR_RGB_TO_YUV, toLuma, 3, Rgb, Yuv},
    {COLOR_YUV_TO_BGR, fromLuma, 3, Bgr, Yuv},
    {COLOR_YUV_TO_RGB, fromLuma, 3, Rgb, Yuv},

    {COLOR_NV12_TO_RGB, fromPairs, 3, Rgb, UV},
    {COLOR_NV12_TO_BGR, fromPairs, 3, Bgr, UV},
    {COLOR_NV12_TO_RGBA, fromPairs, 4, Rgb, UV},
    {COLOR_NV12_TO_BGRA, fromPairs, 4, Bgr, UV},
    {COLOR_NV21_TO_RGB, fromPairs, 3, Rgb, VU},
    {COLOR_NV21_TO_BGR, fromPairs, 3, Bgr, VU},
    {COLOR_NV21_TO_RGBA, fromPairs, 4, Rgb, VU},
    {COLOR_NV21_TO_BGRA, fromPairs, 4, Bgr, VU},
    {COLOR_I420_TO_RGB, fromPlanes, 3, Rgb, UV},
    {COLOR_I420_TO_BGR, fromPlanes, 3, Bgr, UV},
    {COLOR_I420_TO_RGBA, fromPlanes, 4, Rgb, UV},
    {COLOR_I420_TO_BGRA, fromPlanes, 4, Bgr, UV},
    {COLOR_YV12_TO_RGB, fromPlanes, 3, Rgb, VU},
    {COLOR_YV12_TO_BGR, fromPlanes, 3, Bgr, VU},
    {COLOR_YV12_TO_RGBA, fromPlanes, 4, Rgb, VU},
    {COLOR_YV12_TO_BGRA, fromPlanes, 4, Bgr, VU},
    {COLOR_RGB_TO_I420, toPlanes, 1, Rgb, UV},
    {COLOR_BGR_TO_I420, toPlanes, 1, Bgr, UV},
    {COLOR_RGBA_TO_I420, toPlanes, 1, Rgb, UV},
    {COLOR_BGRA_TO_I420, toPlanes, 1, Bgr, UV},
    {COLOR_RGB_TO_YV12, toPlanes, 1, Rgb, VU},
    {COLOR_BGR_TO_YV12, toPlanes, 1, Bgr, VU},
    {COLOR_RGBA_TO_YV12, toPlanes, 1, Rgb, VU},
    {COLOR_BGRA_TO_YV12, toPlanes, 1, Bgr, VU},
    {COLOR_YUV420_TO_GRAY, lumaOfFrame, 1, Bgr, 0},

    {COLOR_UYVY_TO_RGB, fromPacked<1>, 3, Rgb, UV},
    {COLOR_UYVY_TO_BGR, fromPacked<1>, 3, Bgr, UV},
    {COLOR_UYVY_TO_RGBA, fromPacked<1>, 4, Rgb, UV},
    {COLOR_UYVY_TO_BGRA, fromPacked<1>, 4, Bgr, UV},
    {COLOR_YUYV_TO_RGB, fromPacked<0>, 3, Rgb, UV},
    {COLOR_YUYV_TO_BGR, fromPacked<0>, 3, Bgr, UV},
    {COLOR_YUYV_TO_RGBA, fromPacked<0>, 4, Rgb, UV},
    {COLOR_YUYV_TO_BGRA, fromPacked<0>, 4, Bgr, UV},
    {COLOR_YVYU_TO_RGB, fromPacked<0>, 3, Rgb, VU},
    {COLOR_YVYU_TO_BGR, fromPacked<0>, 3, Bgr, VU},
    {COLOR_YVYU_TO_RGBA, fromPacked<0>, 4, Rgb, VU},
    {COLOR_YVYU_TO_BGRA, fromPacked<0>, 4, Bgr, VU},
    {COLOR_UYVY_TO_GRAY, lumaOfPacked<1>, 1, Bgr, 0},
    {COLOR_YUYV_TO_GRAY, lumaOfPacked<0>, 1, Bgr, 0},
};

// Built at compile time and indexed by code, so that find needs no search. A code above
// COLOR_GBRG_TO_BGRA in the table would index past the array and stop the compilation; the size
// must then grow.
constexpr auto byCode = [] {
    // The braces zero every entry, which leaves convert null wherever no row follows.
    std::array<Meaning, COLOR_GBRG_TO_BGRA + 1> table{};
    for (const Meaning& m : meanings) table[m.code] = m;
    return table;
}();

// Null for the codes of mosaics, and for those that don't exist.
const Meaning* find(int code) {
    // The range is tested first, so that a negative or too large code never reaches the index.
    const bool exists = 0 <= code && code < static_cast<int>(byCode.size()) && byCode[code].convert;
    return exists ? &byCode[code] : nullptr;
}

bool isMosaic(int code) {
    // Each of these starts a run of four consecutive codes, one for each mosaic pattern. The test
    // depends on the enum keeping them together.
    for (int first : {COLOR_RGGB_TO_BGR, COLOR_RGGB_TO_BGR_VNG, COLOR_RGGB_TO_GRAY, COLOR_RGGB_TO_BGR_EDGE_AWARE,
                      COLOR_RGGB_TO_BGRA})
        if (first <= code && code < first + 4) return true;
    return false;
}

}  // namespace

void cvtColor(InputArray src, OutputArray dst, int code, int dcn) {
    KX_Check(!src.empty(), "!_src.empty()");
    // The table goes first; a dcn of 0 or less asks for the default. COLOR_BGR_TO_BGRA thus gives
    // 4 channels with dcn 0, but 3 if the caller passes 3.
    if (const Meaning* const m = find(code)) return m->convert(src, dst, dcn > 0 ? dcn : m->channels, *m);
    KX_Require(isMosaic(code), Error::BadFlag, unsupportedCode);
    // Here dcn goes on as the caller gave it, since mosaics have no row with a default.
    demosaicing(src, dst, code, dcn);
}

void cvtColorTwoPlane(InputArray src1, InputArray src2, OutputArray _dst, int code) {
    const Meaning* const m = find(code);
    // Comparing the function admits just the codes of NV12 and NV21. Other frames keep their
    // chroma in a layout that two separate images of this kind don't have.
    KX_Require(m && m->convert == fromPairs, Error::BadFlag, unsupportedCode);
    constexpr const char* self = "cvtColorTwoPlaneYUV2BGRpair";
    Mat y = src1.getMat(), uv = src2.getMat();
    const Size ysz = y.size(), uvs = uv.size();
    KX_CheckIn(self, y.dims <= 2 && uv.dims <= 2, "dims <= 2");
    KX_CheckIn(self, y.depth() == KX_8U, "depth == KX_8U");
    // This also forces an even width and height of the luma, which the loop below needs to take
    // rows in twos.
    KX_AssertIn(self, ysz.width == uvs.width * 2 && ysz.height == uvs.height * 2);
    KX_CheckIn(self, y.channels() == 1 && uv.type() == KX_8UC2, "ysrc.channels() == 1 && uvsrc.type() == KX_8UC2");

    const Mat dst = createOutput(_dst, y.rows, y.cols, KX_8UC(m->channels), {&y, &uv});
    // Each call converts two rows with one row of chroma: row 4 takes luma rows 4 and 5 and chroma
    // row 2. Within a call the step only leads to the second luma row, so uv may have a step of
    // its own.
    for (int row = 0; row < y.rows; row += 2)  // the raw form takes one step for both planes
        hal::cvtTwoPlaneYUVtoBGR(y.ptr(row), uv.ptr(row / 2), y.step, dst.data + row * dst.step, dst.step, y.cols, 2,
                                 m->channels, m->redFirst, m->detail);
}

}  // namespace kx
