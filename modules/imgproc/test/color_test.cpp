/*
 * Checks cvtColor pixel by pixel against definitions that work in the order blue, green, red. For
 * plain conversions expectPixels reads a source pixel, asks a Definition such as toGray or fromYuv
 * and compares the result; other coefficients and packed bits are checked by single known colors.
 * Frames with luma and chroma have definitions of their own: frameColor for reading them, a
 * fixed-point sum for writing them. Errors and the C function are tested separately.
 */
#include "kestrix2/imgproc/color.hpp"

#include <cmath>
#include <functional>

#include "kestrix2/core/legacy.hpp"
#include "kestrix2/core/saturate.hpp"
#include "kestrix2/imgproc/imgproc_c.h"
#include "operations.hpp"

using namespace kx;
using namespace kx::test;

namespace {

// A pixel as the conversion of its own values, and as those of a frame: by the definition.
using Pixel = std::array<double, 4>;
using Definition = std::function<Pixel(const Pixel& p, int depth, bool grouped)>;

// Meant for integer depths: floats would get 65535 too, so callers treat KX_32F before.
constexpr int whole(int depth) { return depth == KX_8U ? 255 : 65535; }

template <class... V>
int fixedSum(int bits, V... v) {
    return static_cast<int>(((int64(v) + ...) + (1 << (bits - 1))) >> bits);
}

// The integer weights add up to a power of two, 32768 or 16384, so white stays white. For floats
// `grouped` tells which product is rounded before the fused steps, blue's or green's; the last bit
// can depend on it.
Pixel toGray(const Pixel& p, int depth, bool grouped) {  // blue, green, red
    if (depth == KX_8U) return {double(fixedSum(15, p[0] * 3735, p[1] * 19235, p[2] * 9798))};
    if (depth == KX_16U) return {double(fixedSum(14, p[0] * 1868, p[1] * 9617, p[2] * 4899))};
    const float b = p[0], g = p[1], r = p[2];
    const float two = grouped ? std::fma(g, 0.587f, b * 0.114f) : std::fma(b, 0.114f, g * 0.587f);
    return {std::fma(r, 0.299f, two)};
}

// Luma has 14 bits here at 8-bit depth as well, unlike in toGray, and chroma is a scaled distance
// from it, centred on half. Pure red gives y = 76, then 128 + 128 = 256, held at 255, and 128 - 43
// = 85. Floats are not clamped.
Pixel toYCrCb(const Pixel& p, int depth, bool grouped) {
    if (depth == KX_32F) {
        const float y = toGray(p, depth, grouped)[0];
        return {y, std::fma(float(p[2]) - y, 0.713f, 0.5f), std::fma(float(p[0]) - y, 0.564f, 0.5f)};
    }
    const int y = fixedSum(14, p[0] * 1868, p[1] * 9617, p[2] * 4899), half = (whole(depth) + 1) / 2;
    const auto clamped = [&](int v) { return double(std::clamp(v, 0, whole(depth))); };
    return {double(y), clamped(half + fixedSum(14, (p[2] - y) * 11682)),
            clamped(half + fixedSum(14, (p[0] - y) * 9241))};
}

// Takes y, u, v and returns blue, green, red. The integer weights are the float ones times 16384:
// 1.14 becomes 18678. Green alone adds two products, so only there does `grouped` change the
// rounding.
Pixel fromYuv(const Pixel& p, int depth, bool grouped) {
    if (depth == KX_32F) {
        const float y = p[0], u = float(p[1]) - 0.5f, v = float(p[2]) - 0.5f;
        const float g = grouped ? y + std::fma(v, -0.581f, u * -0.395f) : std::fma(v, -0.581f, std::fma(u, -0.395f, y));
        return {std::fma(u, 2.032f, y), g, std::fma(v, 1.14f, y)};
    }
    const int half = (whole(depth) + 1) / 2;
    const auto clamped = [&](double v) { return std::clamp(v, 0., double(whole(depth))); };
    const double y = p[0], u = p[1] - half, v = p[2] - half;
    return {clamped(y + fixedSum(14, u * 33292)), clamped(y + fixedSum(14, u * -6472, v * -9519)),
            clamped(y + fixedSum(14, v * 18678))};
}

double get(const Mat& m, int y, int x, int c) {
    const int i = x * m.channels() + c;
    return m.depth() == KX_8U ? m.ptr<uchar>(y)[i] : m.depth() == KX_16U ? m.ptr<ushort>(y)[i] : m.ptr<float>(y)[i];
}

Mat randomImage(Size size, int type, unsigned seed = 1) {
    // Noise for floats is made with 16 bits and divided by 65536, which gives values from 0 to
    // just below 1 that a float holds exactly.
    Mat m = noise({size.height, size.width}, KX_MAT_DEPTH(type) == KX_32F ? KX_16UC(KX_MAT_CN(type)) : type, seed);
    if (KX_MAT_DEPTH(type) == KX_32F) m.convertTo(m, KX_32F, 1. / 65536);
    return m;
}

void expectPixels(const Mat& src, const Mat& dst, const Definition& define, bool redFirst, bool redFirstAfter) {
    for (int y = 0; y < src.rows; y++)
        for (int x = 0; x < src.cols; x++) {
            Pixel p{};
            for (int c = 0; c < src.channels(); c++) p[c] = get(src, y, x, c);
            if (redFirst) std::swap(p[0], p[2]);
            // Columns in whole groups of four count as grouped: with 50 columns the first 48.
            Pixel expected = define(p, src.depth(), x < src.cols - src.cols % 4);
            if (redFirstAfter) std::swap(expected[0], expected[2]);
            const double opaque = src.depth() == KX_32F ? 1 : whole(src.depth());
            // Channel 3 is alpha: copied if the source has it, otherwise opaque. ASSERT leaves
            // only this function, so the caller goes on after a failure.
            for (int c = 0; c < dst.channels(); c++)
                ASSERT_EQ(get(dst, y, x, c), c < 3                 ? expected[c]
                                             : src.channels() == 4 ? p[3]
                                                                   : opaque)
                    << "at " << x << ", " << y << ", channel " << c << " of " << src.cols << " x " << src.rows;
        }
}

}  // namespace

TEST(Color, PixelByPixel) {
    const struct {
        // dcn is passed to cvtColor too: COLOR_YUV_TO_RGB is asked for 4 channels and has to add
        // an opaque alpha.
        int code, scn, dcn;
        bool redFirst, redFirstAfter;
        Definition define;
    } cases[] = {
        {COLOR_BGR_TO_BGRA, 3, 4, false, false, [](auto& p, int, bool) { return p; }},
        {COLOR_BGRA_TO_BGR, 4, 3, false, false, [](auto& p, int, bool) { return p; }},
        {COLOR_BGR_TO_RGB, 3, 3, false, true, [](auto& p, int, bool) { return p; }},
        {COLOR_BGRA_TO_RGBA, 4, 4, false, true, [](auto& p, int, bool) { return p; }},
        {COLOR_GRAY_TO_BGR, 1, 3, false, false,
         [](auto& p, int, bool) {
             return Pixel{p[0], p[0], p[0]};
         }},
        {COLOR_GRAY_TO_BGRA, 1, 4, false, false,
         [](auto& p, int, bool) {
             return Pixel{p[0], p[0], p[0]};
         }},
        {COLOR_BGR_TO_GRAY, 3, 1, false, false, toGray},
        {COLOR_BGRA_TO_GRAY, 4, 1, false, false, toGray},
        {COLOR_BGR_TO_YCRCB, 3, 3, false, false, toYCrCb},
        {COLOR_BGR_TO_YCRCB, 4, 3, false, false, toYCrCb},
        {COLOR_YUV_TO_BGR, 3, 3, false, false, fromYuv},
        {COLOR_YUV_TO_RGB, 3, 4, false, true, fromYuv},
    };
    for (const auto& c : cases)
        for (int depth : {KX_8U, KX_16U, KX_32F})
            for (int width : {1, 3, 15, 31, 32, 50, 97}) {
                SCOPED_TRACE(testing::Message() << "code " << c.code << ", depth " << depth);
                const Mat src = inner(randomImage(Size(width + 2, 5), KX_MAKETYPE(depth, c.scn)));
                Mat dst, same = src.clone();
                cvtColor(src, dst, c.code, c.dcn);
                // Has to hold first, as expectPixels loops over the channels of dst.
                ASSERT_EQ(dst.type(), KX_MAKETYPE(depth, c.dcn));
                expectPixels(src, dst, c.define, c.redFirst, c.redFirstAfter);
                // Source and destination are one Mat here, even where the channel count changes,
                // and the result must not differ.
                cvtColor(same, same, c.code, c.dcn);
                EXPECT_TRUE(test::same(same, dst));
            }
}

// The other coefficients and orders, by colors that the definitions give.
TEST(Color, KnownColors) {
    // Some colors show the clamping: red becomes {76, 255, 85} with its 256 cut to 255, and so
    // comes back as 254. Undoing the alpha of 100 would turn 200 into 510, which is held at 255.
    const struct {
        int code;
        // Bytes of one pixel. Those with 16 bits have the low byte first: {0, 0xF8} is 0xF800, red
        // in the top five bits. Widening leaves the low bits 0, so white comes back as 248, 252,
        // 248. In 555 the top bit is alpha, 0 in 0x7FFF.
        std::vector<int> from, to;
    } cases[] = {
        {COLOR_RGB_TO_GRAY, {255, 0, 0}, {76}},
        {COLOR_BGR_TO_YCRCB, {0, 0, 255}, {76, 255, 85}},
        {COLOR_RGB_TO_YCRCB, {255, 0, 0}, {76, 255, 85}},
        {COLOR_YCRCB_TO_BGR, {76, 255, 85}, {0, 0, 254}},
        {COLOR_BGR_TO_YUV, {0, 0, 255}, {76, 91, 255}},
        {COLOR_BGR_TO_YUV, {255, 0, 0}, {29, 239, 103}},
        {COLOR_RGB_TO_YUV, {0, 255, 0}, {150, 54, 0}},
        {COLOR_YCRCB_TO_BGR, {255, 255, 255}, {255, 121, 255}},
        {COLOR_BGR_TO_565, {255, 0, 0}, {0x1F, 0}},
        {COLOR_RGB_TO_565, {255, 0, 0}, {0, 0xF8}},
        {COLOR_BGRA_TO_555, {255, 255, 255, 1}, {0xFF, 0xFF}},
        {COLOR_BGR_TO_555, {255, 255, 255}, {0xFF, 0x7F}},
        {COLOR_565_TO_BGR, {0xFF, 0xFF}, {248, 252, 248}},
        {COLOR_565_TO_RGBA, {0, 0xF8}, {248, 0, 0, 255}},
        {COLOR_555_TO_BGRA, {0xFF, 0x7F}, {248, 248, 248, 0}},
        {COLOR_565_TO_GRAY, {0xFF, 0xFF}, {250}},
        {COLOR_GRAY_TO_565, {7}, {0x20, 0}},
        {COLOR_GRAY_TO_555, {255}, {0xFF, 0x7F}},
        {COLOR_RGBA_TO_PREMULTIPLIED, {255, 128, 1, 128}, {128, 64, 1, 128}},
        {COLOR_PREMULTIPLIED_TO_RGBA, {64, 200, 0, 100}, {163, 255, 0, 100}},
    };
    for (const auto& c : cases) {
        const Mat src(1, 1, KX_8UC(int(c.from.size())),
                      Scalar(c.from[0], c.from.size() > 1 ? c.from[1] : 0, c.from.size() > 2 ? c.from[2] : 0,
                             c.from.size() > 3 ? c.from[3] : 0));
        Mat dst;
        cvtColor(src, dst, c.code);
        EXPECT_EQ(std::vector<int>(dst.data, dst.data + dst.elemSize()), c.to) << "code " << c.code;
    }
}

namespace {

// A pixel of a frame whose planes lie at these places.
std::array<int, 3> frameColor(int y, int u, int v) {
    // Luma starts at 16, darker values count as black, and 20 bits lie behind the point: y = 235
    // without chroma gives 219 * 1220542 / 2^20 = 254.9, rounded to 255.
    const auto color = [&](int64 chroma) {
        return int(std::clamp<int64>((std::max(0, y - 16) * 1220542 + chroma + (1 << 19)) >> 20, 0, 255));
    };
    u -= 128;
    v -= 128;
    return {color(2116026 * u), color(-852492 * v - 409993 * u), color(1673527 * v)};
}

// Codes of frames. The chroma follows the luma in pairs or, with a comma, in planes; or the bytes of two pixels are
// told in their order.
struct FrameCode {
    int code;
    // Frames searches `frame` for its letters and uses their places as byte offsets; in "U,V" half
    // the place is the number of the plane. `picture` names the channels in their order.
    std::string frame, picture;
};
const FrameCode fromFrames[] = {
    {COLOR_NV12_TO_RGB, "UV", "RGB"},     {COLOR_NV12_TO_BGR, "UV", "BGR"},     {COLOR_NV12_TO_RGBA, "UV", "RGBA"},
    {COLOR_NV12_TO_BGRA, "UV", "BGRA"},   {COLOR_NV21_TO_RGB, "VU", "RGB"},     {COLOR_NV21_TO_BGR, "VU", "BGR"},
    {COLOR_NV21_TO_RGBA, "VU", "RGBA"},   {COLOR_NV21_TO_BGRA, "VU", "BGRA"},   {COLOR_I420_TO_RGB, "U,V", "RGB"},
    {COLOR_I420_TO_BGR, "U,V", "BGR"},    {COLOR_I420_TO_RGBA, "U,V", "RGBA"},  {COLOR_I420_TO_BGRA, "U,V", "BGRA"},
    {COLOR_YV12_TO_RGB, "V,U", "RGB"},    {COLOR_YV12_TO_BGR, "V,U", "BGR"},    {COLOR_YV12_TO_RGBA, "V,U", "RGBA"},
    {COLOR_YV12_TO_BGRA, "V,U", "BGRA"},  {COLOR_UYVY_TO_RGB, "UYVY", "RGB"},   {COLOR_UYVY_TO_BGR, "UYVY", "BGR"},
    {COLOR_UYVY_TO_RGBA, "UYVY", "RGBA"}, {COLOR_UYVY_TO_BGRA, "UYVY", "BGRA"}, {COLOR_YUYV_TO_RGB, "YUYV", "RGB"},
    {COLOR_YUYV_TO_BGR, "YUYV", "BGR"},   {COLOR_YUYV_TO_RGBA, "YUYV", "RGBA"}, {COLOR_YUYV_TO_BGRA, "YUYV", "BGRA"},
    {COLOR_YVYU_TO_RGB, "YVYU", "RGB"},   {COLOR_YVYU_TO_BGR, "YVYU", "BGR"},   {COLOR_YVYU_TO_RGBA, "YVYU", "RGBA"},
    {COLOR_YVYU_TO_BGRA, "YVYU", "BGRA"},
};
const FrameCode toFrames[] = {
    {COLOR_RGB_TO_I420, "U,V", "RGB"},   {COLOR_BGR_TO_I420, "U,V", "BGR"},   {COLOR_RGBA_TO_I420, "U,V", "RGBA"},
    {COLOR_BGRA_TO_I420, "U,V", "BGRA"}, {COLOR_RGB_TO_YV12, "V,U", "RGB"},   {COLOR_BGR_TO_YV12, "V,U", "BGR"},
    {COLOR_RGBA_TO_YV12, "V,U", "RGBA"}, {COLOR_BGRA_TO_YV12, "V,U", "BGRA"},
};

}  // namespace

// Every layout of chroma, and back: 6 rows leave a plane that starts in the middle of a row of the frame.
TEST(Color, Frames) {
    for (Size size : {Size(2, 2), Size(6, 6), Size(32, 4), Size(70, 10)}) {
        const Mat frame = randomImage(Size(size.width, size.height * 3 / 2), KX_8U);
        const Mat packed = randomImage(size, KX_8UC2);
        // Two half rows of chroma share a row of the frame. At 6 x 6 a plane has three, so the
        // second plane starts with h = 3: row 6 + 1, column 3.
        const auto half = [&](int h, int x) {
            return frame.at<uchar>(size.height + h / 2, h % 2 * (size.width / 2) + x);
        };
        for (const FrameCode& c : fromFrames) {
            SCOPED_TRACE(testing::Message() << "code " << c.code << ", width " << size.width);
            const size_t placeOfU = c.frame.find('U'), placeOfV = c.frame.find('V');
            const bool isPacked = c.frame.size() == 4, hasPlanes = c.frame[1] == ',';
            Mat dst;
            cvtColor(isPacked ? packed : frame, dst, c.code);
            ASSERT_EQ(dst.size(), size);
            ASSERT_EQ(dst.type(), KX_8UC(int(c.picture.size())));
            for (int y = 0; y < size.height; y++)
                for (int x = 0; x < size.width; x++) {
                    // Two neighbouring columns share this chroma; in a frame two rows do as well.
                    const uchar* const pair =
                        isPacked ? packed.ptr(y, x / 2 * 2) : frame.ptr(size.height + y / 2, x / 2 * 2);
                    const auto chroma = [&](size_t place) -> int {
                        return hasPlanes ? half(int(place / 2) * (size.height / 2) + y / 2, x / 2) : pair[place];
                    };
                    // The two lumas of a packed pair lie 2 bytes apart: in UYVY at 1 and 3.
                    const int luma = isPacked ? pair[c.frame.find('Y') + x % 2 * 2] : frame.at<uchar>(y, x);
                    const auto color = frameColor(luma, chroma(placeOfU), chroma(placeOfV));
                    const uchar* const d = dst.ptr(y, x);
                    for (int i = 0; i < 3; i++) ASSERT_EQ(d[c.picture.find("BGR"[i])], color[i]) << x << ", " << y;
                    ASSERT_TRUE(dst.channels() == 3 || d[3] == 255);
                }
        }
        Mat two, one, luma;
        // The clone gives the chroma memory of its own, so it no longer follows the luma directly.
        cvtColorTwoPlane(frame.rowRange(0, size.height), frame.rowRange(size.height, frame.rows).clone().reshape(2),
                         two, COLOR_NV21_TO_BGR);
        cvtColor(frame, one, COLOR_NV21_TO_BGR);
        EXPECT_TRUE(same(one, two));
        cvtColor(frame, luma, COLOR_YUV420_TO_GRAY);
        EXPECT_TRUE(same(luma, frame.rowRange(0, size.height)));

        // Four channels also for the codes named after three; the sums below leave the fourth out.
        const Mat picture = randomImage(size, KX_8UC4);
        for (const FrameCode& c : toFrames) {
            Mat dst;
            cvtColor(picture, dst, c.code);
            ASSERT_EQ(dst.size(), Size(size.width, size.height * 3 / 2));
            for (int y = 0; y < size.height; y++)
                for (int x = 0; x < size.width; x++) {
                    // The weights have 20 bits behind the point, and offset is in whole levels:
                    // white gives 255 * 900726 / 2^20 = 219, plus 16: 235. Green is at p[1] in all
                    // these orders of channels.
                    const auto sum = [&](int px, int py, int r, int g, int b, int offset) {
                        const uchar* const p = picture.ptr(py, px);
                        const int red = p[c.picture.find('R')], blue = p[c.picture.find('B')];
                        return (red * r + p[1] * g + blue * b + (offset << 20) + (1 << 19)) >> 20;
                    };
                    ASSERT_EQ(dst.at<uchar>(y, x), sum(x, y, 269484, 528482, 102760, 16));
                    // The number of U's half row: with "V,U" it comes after the size.height / 2
                    // half rows of V.
                    const int h = y / 2 + int(c.frame.find('U') / 2) * (size.height / 2);
                    // Chroma is taken from the upper left pixel of each 2 x 2 block, not from
                    // their mean.
                    ASSERT_EQ(dst.at<uchar>(size.height + h / 2, h % 2 * (size.width / 2) + x / 2),
                              sum(x & ~1, y & ~1, -155188, -305135, 460324, 128));
                }
        }
    }
}

TEST(Color, Errors) {
    // The calls below that get this dst all fail, and the check for 7 further down shows that they
    // left it alone.
    Mat dst = Mat_<uchar>{{7}};
    EXPECT_ERROR(-215, "!_src.empty()", cvtColor(Mat(), dst, 40));
    for (int code : {-1, 40, 143})
        EXPECT_ERROR(-206, "Unknown/unsupported color conversion code", cvtColor(Mat(2, 2, KX_8UC3), dst, code));
    EXPECT_ERROR(-215, "sz.width % 2 == 0 && sz.height % 2 == 0", cvtColor(Mat(4, 5, KX_8UC3), dst, COLOR_BGR_TO_I420));
    EXPECT_ERROR(-215, "sz.width % 2 == 0 && sz.height % 3 == 0", cvtColor(Mat(4, 4, KX_8U), dst, COLOR_NV12_TO_BGR));
    EXPECT_ERROR(-215, "sz.width % 2 == 0", cvtColor(Mat(4, 5, KX_8UC2), dst, COLOR_YUYV_TO_BGR));
    EXPECT_ERROR(-215, "src.dims <= 2", cvtColor(Mat(std::vector<int>{2, 2, 2}, KX_8UC3), dst, COLOR_BGR_TO_GRAY));
    EXPECT_ERROR(-206, "Unknown/unsupported color conversion code",
                 cvtColorTwoPlane(Mat(2, 2, KX_8U), Mat(1, 1, KX_8UC2), dst, 98));
    // Written out because the function name in the exception is checked too. It holds the helper's
    // template signature, so other sets of channels or depths there change this text.
    try {
        cvtColor(Mat(2, 2, KX_16SC3), dst, COLOR_BGR_TO_GRAY);
        ADD_FAILURE();
    } catch (const Exception& e) {
        EXPECT_EQ(e.code, -2);
        EXPECT_NE(e.description.find("Unsupported depth of input image"), std::string::npos);
        EXPECT_EQ(e.function,
                  "kx::CvtHelper<kx::Set<3, 4>, kx::Set<1>, kx::Set<0, 2, 5>>::CvtHelper(InputArray, OutputArray, int) "
                  "[VScn = kx::Set<3, 4>, VDcn = kx::Set<1>, VDepth = kx::Set<0, 2, 5>, sizePolicy = kx::NONE]");
    }
    EXPECT_TRUE(same(dst, Mat_<uchar>{{7}}));

    uchar colors[12] = {1, 2, 3}, gray[4];
    KxMat from, to;
    kxInitMatHeader(&from, 2, 2, KX_8UC3, colors, KX_AUTOSTEP);
    kxInitMatHeader(&to, 2, 2, KX_8U, gray, KX_AUTOSTEP);
    kxCvtColor(&from, &to, COLOR_BGR_TO_GRAY);
    // (1 * 3735 + 2 * 19235 + 3 * 9798 + 16384) >> 15 is 2.
    EXPECT_EQ(gray[0], 2);
    // Gray needs one channel where this destination has three, and new memory can't be handed back
    // through the C header.
    EXPECT_ERROR(-215, "dst.data == dst0.data", kxCvtColor(&from, &from, COLOR_BGR_TO_GRAY));
}

namespace {

const Operation operations[] = {
    CALL(cvtColor(in({KX_8U, KX_16U, KX_32F}), out(), one(0, 1, 2, 3, 4, 6, 7, 8, 9, 36, 39, 82, 85), number(0, 4))),
    CALL(cvtColor(plane({KX_8U, KX_16U}), out(), one(8, 46, 49, 62, 64, 86, 88, 91, 98, 106, 135, 138, 139), 0)),
};

}  // namespace

TEST_OPERATIONS(Color, operations)
