// Color conversion of whole images: what a code asks for, and what a conversion takes and gives.
#include "kestrix2/imgproc/color.hpp"

#include "core/src/arrays/outputs.hpp"
#include "imgproc/src/color/conversion.hpp"
#include "kestrix2/core/channels.hpp"
#include "kestrix2/imgproc/hal/color.hpp"

namespace kx {

namespace {

constexpr char unsupportedCode[] = "Unknown/unsupported color conversion code";

bool isOneOf(int code, std::initializer_list<int> codes) {
    return std::find(codes.begin(), codes.end(), code) != codes.end();
}
constexpr bool isWithin(int code, int first, int last) { return first <= code && code <= last; }

// Of codes for pictures with a color side, whether red comes first there.
bool isRedFirst(int code) {
    if (isWithin(code, COLOR_NV12_TO_RGB, COLOR_I420_TO_BGRA)) return code % 2 == 0;
    if (isWithin(code, COLOR_UYVY_TO_RGB, COLOR_YVYU_TO_BGRA) || isWithin(code, COLOR_RGB_TO_I420, COLOR_BGRA_TO_YV12))
        return code % 2 != 0;
    return !isOneOf(code, {0, 1, 6, 10, 12, 14, 16, 18, 22, 24, 26, 28, 36, 38, 82, 84});
}

// How many channels a result has if the caller doesn't say, where that is a question.
int channelsFor(int code) {
    return isOneOf(code, {0, 2, 5, 9, 18, 19, 28, 29, 111, 112}) ||
                   isWithin(code, COLOR_NV12_TO_RGBA, COLOR_NV21_TO_BGRA) ||
                   isWithin(code, COLOR_YV12_TO_RGBA, COLOR_I420_TO_BGRA) ||
                   isWithin(code, COLOR_YUYV_TO_RGBA, COLOR_YVYU_TO_BGRA)
               ? 4
               : 3;
}

void changeOrder(InputArray src, OutputArray dst, int dcn, bool redFirst) {
    const Conversion c(src, dst, dcn, colorChannels, colorChannels, anyColorDepth);
    hal::cvtBGRtoBGR(c.src.data, c.src.step, c.dst.data, c.dst.step, c.src.cols, c.src.rows, c.src.depth(),
                     c.src.channels(), dcn, redFirst);
}

void toGray(InputArray src, OutputArray dst, bool redFirst) {
    const Conversion c(src, dst, 1, colorChannels, 1, anyColorDepth);
    hal::cvtBGRtoGray(c.src.data, c.src.step, c.dst.data, c.dst.step, c.src.cols, c.src.rows, c.src.depth(),
                      c.src.channels(), redFirst);
}

void fromGray(InputArray src, OutputArray dst, int dcn) {
    const Conversion c(src, dst, dcn, 1, colorChannels, anyColorDepth);
    hal::cvtGraytoBGR(c.src.data, c.src.step, c.dst.data, c.dst.step, c.src.cols, c.src.rows, c.src.depth(), dcn);
}

void toWords(InputArray src, OutputArray dst, bool redFirst, int greenBits) {
    const Conversion c(src, dst, 2, colorChannels, 2);
    hal::cvtBGRtoBGR5x5(c.src.data, c.src.step, c.dst.data, c.dst.step, c.src.cols, c.src.rows, c.src.channels(),
                        redFirst, greenBits);
}

void fromWords(InputArray src, OutputArray dst, int dcn, bool redFirst, int greenBits) {
    const Conversion c(src, dst, dcn, 2, colorChannels);
    hal::cvtBGR5x5toBGR(c.src.data, c.src.step, c.dst.data, c.dst.step, c.src.cols, c.src.rows, dcn, redFirst,
                        greenBits);
}

void grayToWords(InputArray src, OutputArray dst, int greenBits) {
    const Conversion c(src, dst, 2, 1, 2);
    hal::cvtGraytoBGR5x5(c.src.data, c.src.step, c.dst.data, c.dst.step, c.src.cols, c.src.rows, greenBits);
}

void wordsToGray(InputArray src, OutputArray dst, int greenBits) {
    const Conversion c(src, dst, 1, 2, 1);
    hal::cvtBGR5x5toGray(c.src.data, c.src.step, c.dst.data, c.dst.step, c.src.cols, c.src.rows, greenBits);
}

void premultiply(InputArray src, OutputArray dst, bool back) {
    const Conversion c(src, dst, 4, 4, 4);
    (back ? hal::cvtMultipliedRGBAtoRGBA : hal::cvtRGBAtoMultipliedRGBA)(c.src.data, c.src.step, c.dst.data, c.dst.step,
                                                                         c.src.cols, c.src.rows);
}

void toLuma(InputArray src, OutputArray dst, bool redFirst, bool ycrcb) {
    const Conversion c(src, dst, 3, colorChannels, 3, anyColorDepth);
    hal::cvtBGRtoYUV(c.src.data, c.src.step, c.dst.data, c.dst.step, c.src.cols, c.src.rows, c.src.depth(),
                     c.src.channels(), redFirst, ycrcb);
}

void fromLuma(InputArray src, OutputArray dst, int dcn, bool redFirst, bool ycrcb) {
    const Conversion c(src, dst, dcn, 3, colorChannels, anyColorDepth);
    hal::cvtYUVtoBGR(c.src.data, c.src.step, c.dst.data, c.dst.step, c.src.cols, c.src.rows, c.src.depth(), dcn,
                     redFirst, ycrcb);
}

// Chroma in pairs, or in planes of its own.
void fromFrame(InputArray src, OutputArray dst, int dcn, bool redFirst, bool pairs, int chromaOrder) {
    const Conversion c(src, dst, dcn, 1, colorChannels, onlyBytes, FrameSize::OfPicture);
    if (pairs)
        hal::cvtTwoPlaneYUVtoBGR(c.src.data, c.src.step, c.dst.data, c.dst.step, c.dst.cols, c.dst.rows, dcn, redFirst,
                                 chromaOrder);
    else
        hal::cvtThreePlaneYUVtoBGR(c.src.data, c.src.step, c.dst.data, c.dst.step, c.dst.cols, c.dst.rows, dcn,
                                   redFirst, chromaOrder);
}

void toFrame(InputArray src, OutputArray dst, bool redFirst, int chromaOrder) {
    const Conversion c(src, dst, 1, colorChannels, 1, onlyBytes, FrameSize::OfFrame);
    hal::cvtBGRtoThreePlaneYUV(c.src.data, c.src.step, c.dst.data, c.dst.step, c.src.cols, c.src.rows, c.src.channels(),
                               redFirst, chromaOrder);
}

void lumaOfFrame(InputArray src, OutputArray dst) {
    const Conversion c(src, dst, 1, 1, 1, onlyBytes, FrameSize::OfPicture);
    c.src.rowRange(0, c.dst.rows).copyTo(c.dst);
}

void fromPackedFrame(InputArray src, OutputArray dst, int dcn, bool redFirst, int chromaOrder, int lumaOffset) {
    KX_RequireIn("cvtColorOnePlaneYUV2BGR", src.cols() % 2 == 0, Error::AssertionFailed, "sz.width % 2 == 0");
    const Conversion c(src, dst, dcn, 2, colorChannels);
    hal::cvtOnePlaneYUVtoBGR(c.src.data, c.src.step, c.dst.data, c.dst.step, c.src.cols, c.src.rows, dcn, redFirst,
                             chromaOrder, lumaOffset);
}

void lumaOfPackedFrame(InputArray _src, OutputArray dst, int coi) {
    KX_RequireIn("cvtColorYUV2Gray_ch", _src.channels() == 2 && _src.depth() == KX_8U, Error::AssertionFailed,
                 "_src.channels() == 2 && _src.depth() == KX_8U");
    extractChannel(_src, dst, coi);
}

}  // namespace

void cvtColor(InputArray _src, OutputArray dst, int code, int dcn) {
    KX_Assert(!_src.empty());
    const bool redFirst = isRedFirst(code);
    const int asked = dcn;
    if (dcn <= 0) dcn = channelsFor(code);
    if (isWithin(code, 0, 5))
        return _src.channels() == 1 ? fromGray(_src, dst, dcn) : changeOrder(_src, dst, dcn, redFirst);
    if (isOneOf(code, {6, 7, 10, 11})) return toGray(_src, dst, redFirst);
    if (isOneOf(code, {8, 9})) return fromGray(_src, dst, dcn);

    if (isWithin(code, 12, 31)) {  // words with 6 bits of green, then the same with 5
        const int greenBits = code < 22 ? 6 : 5, kind = (code - 12) % 10;
        if (kind == 8) return grayToWords(_src, dst, greenBits);
        if (kind == 9) return wordsToGray(_src, dst, greenBits);
        return kind / 2 % 2 ? fromWords(_src, dst, dcn, redFirst, greenBits) : toWords(_src, dst, redFirst, greenBits);
    }
    if (isOneOf(code, {36, 37, 82, 83})) return toLuma(_src, dst, redFirst, code < 40);
    if (isOneOf(code, {38, 39, 84, 85})) return fromLuma(_src, dst, dcn, redFirst, code < 40);

    if (isWithin(code, 90, 97)) return fromFrame(_src, dst, dcn, redFirst, true, code / 2 % 2 == 0);
    if (isWithin(code, 98, 105)) return fromFrame(_src, dst, dcn, redFirst, false, code / 2 % 2);
    if (code == 106) return lumaOfFrame(_src, dst);
    if (isOneOf(code, {107, 108, 111, 112})) return fromPackedFrame(_src, dst, dcn, redFirst, 0, 1);
    if (isWithin(code, 115, 122)) return fromPackedFrame(_src, dst, dcn, redFirst, (code - 115) / 2 % 2, 0);
    if (isOneOf(code, {123, 124})) return lumaOfPackedFrame(_src, dst, code == 123);
    if (isOneOf(code, {125, 126})) return premultiply(_src, dst, code == 126);
    if (isWithin(code, 127, 134)) return toFrame(_src, dst, redFirst, code <= 130 ? 1 : 2);

    KX_Require(isWithin(code, 46, 49) || isWithin(code, 62, 65) || isWithin(code, 86, 89) || isWithin(code, 135, 142),
               Error::BadFlag, unsupportedCode);
    demosaicing(_src, dst, code, asked);
}

void cvtColorTwoPlane(InputArray src1, InputArray src2, OutputArray _dst, int code) {
    KX_Require(isWithin(code, 90, 97), Error::BadFlag, unsupportedCode);
    constexpr const char* self = "cvtColorTwoPlaneYUV2BGRpair";
    const auto require = [](bool ok, const char* text) { KX_RequireIn(self, ok, Error::AssertionFailed, text); };
    Mat y = src1.getMat(), uv = src2.getMat();
    const Size ysz = y.size(), uvs = uv.size();
    require(y.dims <= 2 && uv.dims <= 2, "dims <= 2");
    require(y.depth() == KX_8U, "depth == KX_8U");
    require(ysz.width == uvs.width * 2 && ysz.height == uvs.height * 2,
            "ysz.width == uvs.width * 2 && ysz.height == uvs.height * 2");
    require(y.channels() == 1 && uv.type() == KX_8UC2, "ysrc.channels() == 1 && uvsrc.type() == KX_8UC2");

    const int dcn = channelsFor(code);
    const Mat dst = createOutput(_dst, y.rows, y.cols, KX_8UC(dcn), {&y, &uv});
    for (int row = 0; row < y.rows; row += 2)  // the raw form takes one step for both planes
        hal::cvtTwoPlaneYUVtoBGR(y.ptr(row), uv.ptr(row / 2), y.step, dst.data + row * dst.step, dst.step, y.cols, 2,
                                 dcn, isRedFirst(code), code / 2 % 2 == 0);
}

}  // namespace kx
