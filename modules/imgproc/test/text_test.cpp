/*
 * Checks the drawing and measuring of text: sizes, position on the baseline, the glyph tables, the
 * decoding of multibyte letters, errors, and the C functions. Most tests draw through written,
 * which puts white text on a black image of fixed size, and then count pixels, compare boxes, or
 * compare two such images. Known sizes and glyph numbers pin down the rest.
 */
#include "kestrix2/core/legacy.hpp"
#include "kestrix2/imgproc/contours.hpp"
#include "kestrix2/imgproc/drawing.hpp"
#include "kestrix2/imgproc/hal/drawing.hpp"
#include "kestrix2/imgproc/imgproc_c.h"
#include "test.hpp"

using namespace kx;
using namespace kx::test;

namespace {

// The image and the default place are the same for all callers, so two results can be compared
// pixel by pixel.
Mat written(const String& text, int face, bool fromBottom = false, double scale = 1, Point at = {10, 40}) {
    Mat m(80, 300, KX_8U, Scalar(0));
    putText(m, text, at, face, scale, Scalar(255), 1, LINE_8, fromBottom);
    return m;
}

}  // namespace

TEST(Text, IsMeasured) {
    // A width is the scaled advance plus the thickness: A is 18 units wide, so 18 * 1 + 1 = 19,
    // and 18 * 0.5 + 2 = 11. Empty text therefore still measures 1.
    const struct {
        const char* text;
        double scale;
        int thickness;
        Size size;
        int baseline;
    } cases[] = {
        {"A", 1, 1, {19, 22}, 10}, {"Hello", 1, 1, {76, 22}, 10}, {" ", 1, 1, {17, 22}, 10},
        {"", 1, 1, {1, 22}, 10},   {"A", 0.5, 2, {11, 12}, 6},
    };
    for (const auto& c : cases) {
        int baseline = 0;
        EXPECT_EQ(getTextSize(c.text, FONT_SIMPLEX, c.scale, c.thickness, &baseline), c.size) << c.text;
        EXPECT_EQ(baseline, c.baseline) << c.text;
    }
    // The inverse of the above: a height of 22 at thickness 1 leads back to the scale 1.
    EXPECT_EQ(getFontScaleFromHeight(FONT_SIMPLEX, 22, 1), 1);
}

TEST(Text, StandsOnItsBaseline) {
    // An A, 21 units high: its feet are 16 apart, its bar lies between.
    const Mat m = written("A", FONT_SIMPLEX);
    // The baseline is at row 40 and the letter 21 high, so its pixels lie in rows 19 to 40.
    EXPECT_EQ(countNonZero(m.rowRange(0, 19)) + countNonZero(m.rowRange(41, 80)), 0);
    EXPECT_EQ(countNonZero(m.row(19)), 1);
    EXPECT_EQ(countNonZero(m.row(33)), 11);
    EXPECT_TRUE(m.at<uchar>(40, 11) && m.at<uchar>(40, 27));

    Mat mirrored;
    // Flipping 80 rows moves row y to 79 - y, so text that stands on row 39 from the bottom origin
    // lands on row 40.
    flip(written("Agj", FONT_SIMPLEX, true, 1, {10, 39}), mirrored, 0);
    EXPECT_TRUE(same(mirrored, written("Agj", FONT_SIMPLEX)));
}

TEST(Text, HasEveryGlyphOfEveryFace) {
    for (int face = 0; face < 8; face++)
        for (const int italic : {0, int(FONT_ITALIC)})
            for (char c = '!'; c <= '~'; c++) {
                const String text(1, c);
                const Mat m = written(text, face | italic);
                const Size size = getTextSize(text, face | italic, 1);
                EXPECT_GT(countNonZero(m), 1) << face << c;
                EXPECT_GT(size.width, 1);
                // Characters without a glyph are drawn as a question mark, so looking different
                // from it proves that the face has its own glyph.
                if (c != '?') {
                    EXPECT_FALSE(same(m, written("?", face | italic))) << face << c;
                }
            }
    int glyphs = 0;
    // The table ends with a null pointer, and empty strings in it are gaps that don't count.
    for (const char* const* g = g_HersheyGlyphs; *g; g++) glyphs += **g != 0;
    EXPECT_EQ(glyphs, 1640);
    EXPECT_EQ(g_HersheyGlyphs[3300], nullptr);
    EXPECT_STREQ(g_HersheyGlyphs[501], "I[RFJ[ RFZ[ MTWT");
}

TEST(Text, HasGlyphsThatFitTheirNeighbours) {
    // Numbers from 16 up are the italic forms of the faces, as 17 is 16 + 1.
    for (const int face : {0, 1, 2, 3, 4, 5, 6, 7, 17, 19, 20, 21}) {
        const auto box = [&](const char* text) { return boundingRect(written(text, face, false, 2)); };
        const Rect slash = box("/"), backslash = box("\\"), comma = box(","), semicolon = box(";");
        EXPECT_TRUE(slash.y == backslash.y && slash.height == backslash.height) << face;
        EXPECT_TRUE(comma.br().y == semicolon.br().y) << face;
    }
    // Each face is compared with the one numbered just below it, 4 with 3 and 20 with 19.
    for (const int face : {4, 20})  // each line of a bold letter is three
        EXPECT_GT(countNonZero(written("N", face, false, 2)), 1.2 * countNonZero(written("N", face - 1, false, 2)));
}

TEST(Text, DecodesLetters) {
    // A thickness of 0 leaves the bare advance, so widths of letters can be added and compared
    // with the table.
    const auto width = [](const String& text, int face) { return getTextSize(text, face, 1, 0).width; };
    const auto looksLike = [](const String& text, int face, const String& other) {
        return same(written(text, face), written(other, face));
    };
    // readCheck changes both arguments: c becomes the number of the glyph, and i moves to the last
    // byte it used. The cast to uchar keeps bytes from 0x80 up from turning negative.
    const auto glyphOf = [](String text) {
        int c = static_cast<uchar>(text[0]), i = 0;
        readCheck(c, i, text, FONT_COMPLEX);
        return std::pair(c, i);
    };
    EXPECT_EQ(glyphOf("\xD0\x90"), std::pair(127, 1));
    EXPECT_EQ(glyphOf("\xD0\xBF"), std::pair(174, 1));
    EXPECT_EQ(glyphOf("\xD1\x80"), std::pair(175, 1));
    EXPECT_EQ(glyphOf("\xD1\x8F"), std::pair(190, 1));
    // A character of several bytes that has no glyph gives one question mark, not one per byte,
    // and so does a sequence that is cut short.
    for (const char* const text : {"\xD0\x81", "\xE2\x82\xAC", "\xD0", "\xF0\x9F\x98\x80", "\x80", "\x7F", "\n"})
        EXPECT_TRUE(looksLike(text, FONT_COMPLEX, "?")) << text;
    // Faces without these letters take the two bytes one by one, hence two question marks.
    EXPECT_TRUE(looksLike("\xD0\x90", FONT_SIMPLEX, "??"));
    EXPECT_TRUE(looksLike("\xD0\x90", FONT_COMPLEX | FONT_ITALIC, "??"));
    // The first two characters of a glyph are its left and right bounds, and their difference is
    // its advance.
    for (const auto& [text, glyph] : {std::pair("\xD0\x90", 2801), {"\xD0\xAF", 2832}, {"\xD1\x8F", 2932}})
        EXPECT_EQ(width(text, FONT_COMPLEX), g_HersheyGlyphs[glyph][1] - g_HersheyGlyphs[glyph][0]) << text;
    EXPECT_EQ(width("\xD0\x90\xD1\x8F", FONT_COMPLEX),
              width("\xD0\x90", FONT_COMPLEX) + width("\xD1\x8F", FONT_COMPLEX));
}

TEST(Text, RefusesOtherFaces) {
    Mat m(9, 9, KX_8U, Scalar(0));
    EXPECT_ERROR(-211, "Unknown font type", getTextSize("", 9, 1));
    EXPECT_ERROR(-211, "Unknown font type", putText(m, "a", {0, 8}, 9, 1, Scalar(1)));
    EXPECT_ERROR(-215, "0 <= shift && shift <= XY_SHIFT && thickness >= 0",
                 putText(m, "a", {0, 8}, 0, 1, Scalar(1), -1));
    // Measuring refuses the unknown face even for empty text, but drawing nothing with it is
    // accepted.
    putText(m, "", {0, 8}, 9, 1, Scalar(1));
    EXPECT_EQ(countNonZero(m), 0);
}

TEST(Text, ReachesCallersFromC) {
    KxFont font;
    // The scales are the third and fourth arguments, and a horizontal scale of 0 is refused.
    EXPECT_ERROR(-215, "font != 0 && hscale > 0 && vscale > 0 && thickness >= 0", kxInitFont(&font, 0, 0, 1, 0, 1, 8));
    kxInitFont(&font, FONT_DUPLEX, 1, 1, 0, 1, 8);
    KxSize size;
    int baseline;
    kxGetTextSize("Hello", &font, &size, &baseline);
    EXPECT_EQ(Size(size.width, size.height), getTextSize("Hello", FONT_DUPLEX, 1));
    Mat m(80, 300, KX_8U, Scalar(0));
    KxMatND header = kxMatND(m);
    kxPutText(&header, "Hello", {10, 40}, &font, {{255}});
    EXPECT_TRUE(same(m, written("Hello", FONT_DUPLEX)));

    ZebImage* image = kxCreateImage({300, 80}, 8, 1);
    kxSetZero(image);
    // An origin of 1 puts the first row at the bottom, so the text must come out as with
    // fromBottom.
    image->origin = 1;
    kxPutText(image, "Hello", {10, 40}, &font, {{255}});
    EXPECT_TRUE(same(kxarrToMat(image), written("Hello", FONT_DUPLEX, true)));
    kxReleaseImage(&image);
}
