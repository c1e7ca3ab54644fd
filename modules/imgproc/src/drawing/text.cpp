// Text in stroke fonts.
#include <array>
#include <climits>

#include "imgproc/src/drawing/fonts.hpp"
#include "kestrix2/core/saturate.hpp"
#include "kestrix2/imgproc/hal/drawing.hpp"

namespace kx {

namespace {

// The glyphs of what is neither letter nor digit: from the space to the slash, the colon to the at sign, the opening
// square bracket to the grave accent, and the opening curly bracket to the tilde.
using Signs = std::array<int, 33>;
// Entries follow the order of the character codes with letters and digits left out, because font()
// takes them one by one: entry 15 is the slash, entry 16 the colon.
constexpr Signs simplexSigns = {2199, 714, 717, 733, 719, 697, 734, 716,  721, 722,  728, 725,  711, 724, 710, 720, 712,
                                713,  691, 726, 692, 715, 690, 693, 2084, 694, 2247, 586, 2249, 695, 723, 696, 2246};
constexpr Signs plainSigns = {199, 214, 217, 233, 219, 197, 234, 216, 221, 222, 228, 225, 211, 224, 210, 220, 212,
                              213, 191, 226, 192, 215, 190, 193, 84,  194, 85,  86,  87,  195, 223, 196, 88};
constexpr Signs duplexSigns = {2199, 2714, 2728, 2732, 2719, 2733, 2718, 2727, 2721, 2722, 2723,
                               2725, 2711, 2724, 2710, 2720, 2712, 2713, 2730, 2726, 2731, 2715,
                               2734, 2223, 2084, 2224, 2247, 587,  2249, 2225, 2229, 2226, 2246};
constexpr Signs complexSigns = {2199, 2214, 2217, 2275, 2274, 2271, 2272, 2216, 2221, 2222, 2219,
                                2232, 2211, 2231, 2210, 2220, 2212, 2213, 2241, 2238, 2242, 2215,
                                2273, 2223, 2084, 2224, 2247, 587,  2249, 2225, 2229, 2226, 2246};
constexpr Signs complexItalicSigns = {2199, 2764, 2778, 2782, 2769, 2783, 2768, 2777, 2771, 2772, 2219,
                                      2232, 2211, 2231, 2210, 2220, 2212, 2213, 2241, 2238, 2242, 2765,
                                      2273, 2223, 2084, 2224, 2247, 587,  2249, 2225, 2229, 2226, 2246};
constexpr Signs triplexSigns = {2199, 3214, 3228, 3232, 3219, 3233, 3218, 3227, 3221, 3222, 3223,
                                3225, 3211, 3224, 3210, 3220, 3212, 3213, 3230, 3226, 3231, 3215,
                                3234, 2223, 2084, 2224, 2247, 587,  2249, 2225, 2229, 2226, 2246};
constexpr Signs triplexItalicSigns = {2199, 3264, 3278, 3282, 3269, 3233, 3268, 3277, 3271, 3272, 3223,
                                      3225, 3261, 3224, 3260, 3270, 3262, 3263, 3230, 3226, 3231, 3265,
                                      3234, 2223, 2084, 2224, 2247, 587,  2249, 2225, 2229, 2226, 2246};
constexpr Signs complexSmallSigns = {1199, 1214, 1217, 1275, 1274, 1271, 1272, 1216, 1221, 1222, 1219,
                                     1232, 1211, 1231, 1210, 1220, 1212, 1213, 1241, 1238, 1242, 1215,
                                     1273, 1223, 1084, 1224, 1247, 586,  1249, 1225, 1229, 1226, 1246};
constexpr Signs scriptComplexSigns = {2199, 2764, 2778, 2782, 2769, 2783, 2768, 2777, 2771, 2772, 2219,
                                      2232, 2211, 2231, 2210, 2220, 2212, 2213, 2241, 2238, 2242, 2215,
                                      2273, 2223, 2084, 2224, 2247, 586,  2249, 2225, 2229, 2226, 2246};

// A word on the font, then the glyph of every character from the space on. The word's lowest 4 bits tell how far the
// baseline lies below the middle of the letters, the next 4 how far the top of a capital above it.
template <size_t n = 96>
constexpr std::array<int, n> font(int word, int capitals, int letters, int digits, const Signs& signs) {
    // The word takes slot 0, so character c is in slot c - 31. With the 95 characters from the
    // space to the tilde, that makes 96.
    std::array<int, n> glyphs = {word};
    int sign = 0;
    for (int c = ' '; c <= '~'; c++)
        glyphs[c - ' ' + 1] = c >= 'A' && c <= 'Z'   ? capitals + c - 'A'
                              : c >= 'a' && c <= 'z' ? letters + c - 'a'
                              : c >= '0' && c <= '9' ? digits + c - '0'
                                                     : signs[sign++];
    // Runs for the table of 160 alone, whose last 64 slots get glyphs 2801 to 2832 and 2901 to
    // 2932.
    for (size_t i = 0; i + 96 < n; i++)  // Cyrillic
        glyphs[i + 96] = static_cast<int>(i < 32 ? 2801 + i : 2901 + i - 32);
    return glyphs;
}

// The lowest bits, C9, put the baseline 9 below the middle and the top of a capital 12 above it,
// so a capital is 21 high.
constexpr auto simplex = font(0x10C9, 501, 601, 700, simplexSigns);
constexpr auto plain = font(0x1045, 1, 101, 200, plainSigns);
constexpr auto plainItalic = font(0x1145, 51, 151, 200, plainSigns);
constexpr auto duplex = font(0x10C9, 2501, 2601, 2700, duplexSigns);
// The one table with Cyrillic. readCheck() gives out codes above 126 for FONT_COMPLEX only, which
// leads here.
constexpr auto complex_ = font<160>(0x30C9, 2001, 2101, 2200, complexSigns);
constexpr auto complexItalic = font(0x37C9, 2051, 2151, 2750, complexItalicSigns);
constexpr auto triplex = font(0x10C9, 3001, 3101, 3200, triplexSigns);
constexpr auto triplexItalic = font(0x17C9, 3051, 3151, 3250, triplexItalicSigns);
constexpr auto complexSmall = font(0x1076, 1001, 1101, 1200, complexSmallSigns);
constexpr auto complexSmallItalic = font(0x1176, 1051, 1151, 1200, complexSmallSigns);
constexpr auto scriptSimplex = font(0x11C9, 551, 651, 700, simplexSigns);
constexpr auto scriptComplex = font(0x17C9, 2551, 2651, 2750, scriptComplexSigns);

// Text as glyphs, one after the other.
class Typesetter {
public:
    // Keeps a reference to the text, which therefore has to outlive this object.
    Typesetter(const String& text, int face) : text_(text), face_(face), glyphs_(getFontData(face)) {}

    // From the middle of the letters.
    int baseline() const { return glyphs_[0] & 15; }
    int capitalHeight() const { return (glyphs_[0] >> 4 & 15) + baseline(); }

    // Returns the strokes of one character and moves past all of its bytes.
    const char* next() {  // null at the end
        if (place_ >= static_cast<int>(text_.size())) return nullptr;
        // Without the cast, bytes from 128 on could be negative where char is signed.
        int c = static_cast<uchar>(text_[place_]);
        // May replace `c` and move `place_` to the last byte of a longer character; the increment
        // then leads to the next one.
        readCheck(c, place_, text_, face_);
        place_++;
        return g_HersheyGlyphs[glyphs_[c - 31]];
    }

private:
    const String& text_;
    int face_;
    const int* glyphs_;
    int place_ = 0;
};

// Glyphs store numbers as letters around R, which is 0: P is -2 and T is 2.
constexpr int coordinate(char c) { return c - 'R'; }

}  // namespace

const int* getFontData(int face) {
    static constexpr const int* fonts[][2] = {
        {simplex.data(), simplex.data()},
        {plain.data(), plainItalic.data()},
        {duplex.data(), duplex.data()},
        {complex_.data(), complexItalic.data()},
        {triplex.data(), triplexItalic.data()},
        {complexSmall.data(), complexSmallItalic.data()},
        {scriptSimplex.data(), scriptSimplex.data()},
        {scriptComplex.data(), scriptComplex.data()},
    };
    // The lowest 4 bits can be up to 15, but the table has 8 rows. FONT_ITALIC picks the column;
    // fonts without an italic have the same table in both.
    KX_Require((face & 15) < 8, Error::OutOfRange, "Unknown font type");
    return fonts[face & 15][(face & FONT_ITALIC) != 0];
}

// Turns the byte `c` at `i` into a code that the font's table has. `i` ends on the last byte used,
// not behind it.
void readCheck(int& c, int& i, const String& text, int fontFace) {
    // Beyond the end this reads as 0, so a letter cut off there is no special case.
    const auto byte = [&](size_t at) { return at < text.size() ? static_cast<uchar>(text[at]) : 0; };
    const int lead = c, next = byte(size_t(i) + 1);
    if (lead >= 32 && lead < 127) return;
    c = '?';
    // In other fonts each byte of a longer letter becomes a question mark of its own, so a letter
    // of two bytes shows two. The italic face counts among them, as its table has no Cyrillic.
    if (fontFace != FONT_COMPLEX || lead < 0xC0) return;
    if (lead == 0xD0 && next >= 0x90 && next <= 0xBF) {
        // Codes go on after the tilde: D0 90 gives 144 - 17 = 127, slot 96. The D0 letters end at
        // 174, and D1 80 continues with 128 + 47 = 175.
        c = next - 17;
        i++;
    } else if (lead == 0xD1 && next >= 0x80 && next <= 0x8F) {
        c = next + 47;
        i++;
    } else {  // another letter in UTF-8, as long as its first byte says
        // Each bound that the first byte reaches stands for one more byte: E2 reaches C0 and E0,
        // so two are skipped. The end of the text stops it earlier.
        for (const int first : {0xC0, 0xE0, 0xF0, 0xF8, 0xFC})
            if (lead >= first && byte(size_t(i) + 1) != 0) i++;
    }
}

void putText(InputOutputArray _img, const String& text, Point org, int fontFace, double fontScale, const Scalar& color,
             int thickness, int lineType, bool bottomLeftOrigin) {
    if (text.empty()) return;
    const Mat img = _img.getMat();
    Typesetter glyphs(text, fontFace);
    const Canvas canvas(img, color);
    lineType = fittingLineType(lineType, img);
    // One glyph unit in fixed point. The negative vertical scale turns the letters over, for
    // images whose rows count from the bottom.
    const int64 hscale = kxRound(fontScale * kPixel), vscale = bottomLeftOrigin ? -hscale : hscale;
    int64 x = org.x * kPixel;
    // `org` is on the baseline, but glyphs are drawn from the middle of the letters: at scale 1
    // with a baseline of 9, that is 9 pixels higher.
    const int64 y = org.y * kPixel - glyphs.baseline() * vscale;
    std::vector<Point2l> stroke;
    while (const char* glyph = glyphs.next()) {
        const int left = coordinate(glyph[0]), right = coordinate(glyph[1]);
        // Puts the glyph's left edge at the pen. With edges -8 and 8, x moves by 8 before the
        // strokes and by 8 after them, 16 in all.
        x -= left * hscale;
        // Points are pairs of characters. A space in place of a pair ends a stroke, a zero the
        // last stroke and the glyph.
        for (glyph += 2;; glyph++) {
            if (*glyph != ' ' && *glyph != 0) {
                stroke.emplace_back(x + coordinate(glyph[0]) * hscale, y + coordinate(glyph[1]) * vscale);
                // Steps over the first of the pair, the loop over the second.
                glyph++;
                continue;
            }
            if (stroke.size() > 1) drawPolyline(canvas, stroke, true, thickness, lineType, XY_SHIFT);
            stroke.clear();
            if (*glyph == 0) break;
        }
        x += right * hscale;
    }
}

Size getTextSize(const String& text, int fontFace, double fontScale, int thickness, int* baseLine) {
    Typesetter glyphs(text, fontFace);
    // From the baseline up; what lies below it goes to `baseLine`. At scale 1, thickness 2 and a
    // capital of 21, this gives 21 + 3 / 2 = 22.
    const int height = kxRound(glyphs.capitalHeight() * fontScale + (int64(thickness) + 1) / 2);
    // Adds up the same right minus left per glyph by which putText() advances.
    double width = 0;
    while (const char* glyph = glyphs.next()) width += (coordinate(glyph[1]) - coordinate(glyph[0])) * fontScale;
    if (baseLine) *baseLine = kxRound(glyphs.baseline() * fontScale + thickness * 0.5);
    return {kxRound(width + thickness), height};
}

double getFontScaleFromHeight(int fontFace, int pixelHeight, int thickness) {
    // Solves the height in getTextSize() for the scale: 22 pixels at thickness 1 and a capital of
    // 21 give (22 - 1) / 21 = 1. The empty string lives until the end of the statement, long
    // enough for the reference to it.
    return (pixelHeight - (thickness + 1.0) * 0.5) / Typesetter(String(), fontFace).capitalHeight();
}

}  // namespace kx
