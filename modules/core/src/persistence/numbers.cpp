/*
 * Turns numbers in memory into text and back, and works out how a format text such as "2if" lays
 * them out. decodeFormat splits such a text into pairs of a count and a depth, on which the size
 * functions, RawFormat, decodeSimpleFormat and the base64 reader all build. On the way out,
 * numberToText picks the type by depth and ends in itoa or realToText, which write into the
 * caller's buffer. On the way in, strtod reads one number from a line, while parseBase64 joins
 * encoded rows, unpacks them and adds a node for every number.
 */
#include "core/src/persistence/numbers.hpp"

#include <locale.h>
#include <stdlib.h>

#include <charconv>
#include <cmath>
#include <utility>

namespace kx {

namespace {

// The place of a symbol is its depth code: encodeFormat indexes this text and decodeFormat
// searches it, so a changed order would change the meaning of formats already stored.
constexpr std::string_view symbols = "ucwsifdh";
constexpr int maxPairs = 128;

bool isLetter(char c) { return ('a' <= c && c <= 'z') || ('A' <= c && c <= 'Z'); }
char lower(char c) { return 'A' <= c && c <= 'Z' ? static_cast<char>(c - 'A' + 'a') : c; }

// Rounds up by division, so the unit need not be a power of two: 9 with unit 4 gives 12.
int64 alignUp(int64 size, int64 unit) { return (size + unit - 1) / unit * unit; }

// Walks the pairs as a compiler lays out a struct, each element starting at a multiple of its own
// size. With one-byte u and four-byte i, "uiu" puts i at 4 and the last u at 8, which makes 9
// bytes; ofStruct pads them to 12.
int sizeOf(const char* dt, int initialSize, bool ofStruct) {
    int pairs[2 * maxPairs];
    const int n = fs::decodeFormat(dt, pairs, maxPairs);
    int64 size = initialSize, alignment = 1;
    for (int i = 0; i < n; i++) {
        const int esz = KX_ELEM_SIZE1(pairs[2 * i + 1]);
        size = alignUp(size, esz) + int64(pairs[2 * i]) * esz;
        alignment = std::max(alignment, int64(esz));
    }
    // Without ofStruct the end is padded to the first element's size, so "iu" takes 8 bytes
    // instead of 5.
    if (initialSize == 0 && n > 0) size = alignUp(size, KX_ELEM_SIZE1(pairs[1]));
    if (ofStruct) size = alignUp(size, alignment);
    // The sum is kept in 64 bits, which the limited number of pairs can't overflow, so a total too
    // large for an int is still seen here.
    KX_RequireIn("decodeFormat", size <= INT_MAX, Error::BadArgument, "Invalid data type specification");
    return static_cast<int>(size);
}

// Whole numbers that an int holds get a point behind them, others all the digits that tell them apart.
template <class T>
char* realToText(char* buffer, T value, int digits, bool zeroAfterPoint) {
    if (std::isnan(value)) return std::strcpy(buffer, ".Nan");
    if (std::isinf(value)) return std::strcpy(buffer, value < 0 ? "-.Inf" : ".Inf");
    // The range is tested first because converting a double outside of it to int is undefined.
    const bool whole = value >= -2147483648.0 && value < 2147483648.0 && value == std::rint(value);
    // The longest result, such as -1.7976931348623157e+308, fills all 24 characters, and the
    // closing zero comes after it, so the buffer needs at least 25.
    char* const end =
        whole ? std::to_chars(buffer, buffer + 24, static_cast<int>(value)).ptr
              : std::to_chars(buffer, buffer + 24, double(value), std::chars_format::scientific, digits).ptr;
    std::strcpy(end, !whole ? "" : zeroAfterPoint ? ".0" : ".");
    return buffer;
}

#ifdef __cpp_lib_to_chars
using std::from_chars;
#else
// For standard libraries that read whole numbers only. The C library reads on to the end of a text, hexadecimal digits
// too, and by the user's locale unless told otherwise.
std::from_chars_result from_chars(char* first, char* last, double& value) {
    static const locale_t locale = newlocale(LC_ALL_MASK, "C", nullptr);
    char* const digits = first + (*first == '-');
    // std::from_chars knows no 0x prefix, so "0x1F" is cut behind its 0. The caller then finds a
    // letter there and refuses the number.
    if (digits[0] == '0' && lower(digits[1]) == 'x') last = digits + 1;
    // A zero put into the text for a moment stops strtod_l at last, which is why the text must be
    // writable. The character is put back before returning.
    const char next = std::exchange(*last, '\0');
    char* end = first;
    // std::from_chars takes no leading plus, but strtod_l would; leaving end at first reports that
    // nothing was read.
    if (*first != '+') value = strtod_l(first, &end, locale);
    *last = next;
    // Never reports a range error, as strtod_l itself yields HUGE_VAL or a value near zero.
    return {end, {}};
}
#endif

}  // namespace

// An invalid format raises an error here. The size includes padding at the end, so forEach can
// step from one structure to the next by it.
RawFormat::RawFormat(const std::string& dt) : size(fs::calcStructSize(dt.c_str(), 0)) {
    int given[2 * maxPairs];
    const int n = fs::decodeFormat(dt.c_str(), given, maxPairs);
    for (int i = 0; i < n; i++) pairs.push_back({given[2 * i], given[2 * i + 1]});
}

const char* numberToText(int depth, const uchar* p, char* buffer, bool zeroAfterPoint) {
    withNumber(depth, p, [=](auto v) {
        if constexpr (std::is_integral_v<decltype(v)>)
            fs::itoa(v, buffer, 10);
        else if constexpr (sizeof(v) == 8)
            fs::doubleToString(buffer, v, zeroAfterPoint);
        else
            fs::floatToString(buffer, static_cast<float>(v), sizeof(v) == 2, zeroAfterPoint);
    });
    return buffer;
}

namespace fs {

// The count is left out for one channel: "f", but "3f" for three. dt needs room for six
// characters: up to four digits, the symbol and the closing zero.
char* encodeFormat(int elemType, char* dt) {
    const int depth = KX_MAT_DEPTH(elemType), cn = KX_MAT_CN(elemType);
    KX_CheckIn("typeSymbol", depth <= KX_64F, "depth >=0 && depth <= KX_64F");
    char* const end = cn > 1 ? std::to_chars(dt, dt + 4, cn).ptr : dt;
    end[0] = symbols[depth];
    end[1] = '\0';
    return dt;
}

// A number applies to the symbol behind it, and a symbol without one counts once: "2if" gives (2,
// i) and (1, f). Null or empty text gives no pairs. Pairs are stored as count, then depth, and
// their number stays below maxLength.
int decodeFormat(const char* dt, int* pairs, int maxLength) {
    int n = 0;
    int64 count = 0;
    constexpr const char* invalid = "Invalid data type specification";
    for (const char* p = dt ? dt : ""; *p;) {
        if ('0' <= *p && *p <= '9') {
            count = 0;
            for (; '0' <= *p && *p <= '9'; p++) {
                count = 10 * count + (*p - '0');
                // Checked after every digit, so count can't outgrow its 64 bits however many
                // digits follow.
                KX_Require(count <= INT_MAX, Error::BadArgument, invalid);
            }
            KX_Require(count > 0, Error::BadArgument, invalid);
            continue;
        }
        const size_t depth = symbols.find(*p++);
        KX_RequireIn("symbolToType", depth != std::string_view::npos, Error::BadArgument, invalid);
        count = std::max(count, int64(1));
        // Neighbours of the same type are merged, so "2i3i" and "5i" both give one pair.
        if (n > 0 && pairs[2 * n - 1] == static_cast<int>(depth)) {
            count += pairs[2 * n - 2];
            KX_Require(count <= INT_MAX, Error::BadArgument, invalid);
            pairs[2 * n - 2] = static_cast<int>(count);
        } else {
            KX_Require(n + 1 < maxLength, Error::BadArgument, "Too long data type specification");
            pairs[2 * n] = static_cast<int>(count);
            pairs[2 * n + 1] = static_cast<int>(depth);
            n++;
        }
        count = 0;
    }
    return n;
}

int decodeSimpleFormat(const char* dt) {
    int pairs[2 * maxPairs];
    const int n = decodeFormat(dt, pairs, maxPairs);
    // n is tested first, as pairs holds nothing for an empty text. "ff" passes, being merged into
    // two channels, while "if" does not.
    KX_Require(n == 1 && pairs[0] < KX_CN_MAX, Error::Unspecified, "Too complex format for the matrix");
    return KX_MAKETYPE(pairs[1], pairs[0]);
}

int calcElemSize(const char* dt, int initialSize) { return sizeOf(dt, initialSize, false); }
int calcStructSize(const char* dt, int initialSize) { return sizeOf(dt, initialSize, true); }

// Null compares as empty text. Only ASCII letters are folded, and when one text is the beginning
// of the other, the longer one is greater.
int strcasecmp(const char* a, const char* b) {
    if (!a) a = "";
    if (!b) b = "";
    for (; *a && *b; a++, b++)
        if (lower(*a) != lower(*b)) return uchar(lower(*a)) - uchar(lower(*b));
    return *a ? 1 : *b ? -1 : 0;
}

char* itoa(int value, char* buffer, int) {
    *std::to_chars(buffer, buffer + 24, value).ptr = '\0';
    return buffer;
}
// 16 digits behind the point and one before it are 17 significant ones, enough to read back the
// same double. Floats need 9 and half floats 5, hence the 8 and 4 below.
char* doubleToString(char* buffer, double value, bool zeroAfterPoint) {
    return realToText(buffer, value, 16, zeroAfterPoint);
}
char* floatToString(char* buffer, float value, bool fromHalf, bool zeroAfterPoint) {
    return realToText(buffer, value, fromHalf ? 4 : 8, zeroAfterPoint);
}

}  // namespace fs

// ---- Reading ----

double FileStorage::Impl::strtod(char* text, char** end) {
    char* start = text;
    while (*start == ' ' || ('\t' <= *start && *start <= '\r')) start++;
    // from_chars refuses a plus, so it is skipped, except in "+-5", which must not turn into -5.
    if (*start == '+' && start[1] != '-') start++;
    double value = 0;
    char* last = start;  // the rest of a long line would take long to measure
    while (isLetter(*last) || ('0' <= *last && *last <= '9') || (*last && std::strchr("+-._()", *last))) last++;
    const auto [ptr, status] = from_chars(start, last, value);
    // std::from_chars leaves value untouched in this case, so the result is chosen from the
    // spelling: 1e-400 becomes 0 and -1e400 becomes -HUGE_VAL. Without an exponent, a first
    // nonzero digit behind the point means tiny.
    if (status == std::errc::result_out_of_range) {
        const std::string_view number(start, ptr - start);
        const size_t exponent = number.find_first_of("eE");
        const bool tiny = exponent != std::string_view::npos ? number[exponent + 1] == '-'
                                                             : number.find_first_of("123456789") > number.find('.');
        value = (*start == '-' ? -1 : 1) * (tiny ? 0 : HUGE_VAL);
    }
    // A letter right behind the number, as in "12abc", makes the whole text invalid instead of
    // ending the number.
    if (ptr != start && !isLetter(*ptr)) {
        *end = const_cast<char*>(ptr);
        return value;
    }

    // .Inf and .Nan, with or without a sign.
    const char* p = text;
    const bool negative = *p == '-';
    if (*p == '-' || *p == '+') p++;
    // Stops at the first difference, so a short text is not read past its closing zero.
    const auto spells = [&p](const char* word) {
        for (int i = 0; i < 4; i++)
            if (lower(p[i]) != word[i]) return false;
        return true;
    };
    if (!spells(".inf") && !spells(".nan"))
        parseError("processSpecialDouble", "Bad format of floating-point constant", __FILE__, __LINE__);
    *end = const_cast<char*>(p + 4);
    return spells(".nan") ? NAN : negative ? -HUGE_VAL : HUGE_VAL;
}

char* FileStorage::Impl::parseBase64(char* text, int indent, FileNode& collection) {
    KX_Check(text_parser && text, "!parser.empty() && ptr");
    std::string encoded;
    for (bool more = true; more;) {
        char *begin = nullptr, *end = nullptr;
        // The row that ends the loop is still appended, and its end becomes the place where
        // parsing goes on, so nextBase64Row has to set both pointers even then.
        more = text_parser->nextBase64Row(text, indent, begin, end) && begin != end;
        encoded.append(begin, end);
        text = end;
    }
    const auto valueOf = [](char c) -> unsigned {
        if (c == '+') return 62;
        if (c == '/') return 63;
        return 'A' <= c && c <= 'Z'   ? c - 'A'
               : 'a' <= c && c <= 'z' ? c - 'a' + 26
               : '0' <= c && c <= '9' ? c - '0' + 52
                                      : 0;
    };
    // Missing padding is filled in, so that groups of four can be read without further checks: 5
    // characters become 8.
    encoded.resize((encoded.size() + 3) / 4 * 4, '=');
    std::vector<uchar> bytes;
    for (size_t i = 0; i < encoded.size(); i += 4) {
        const char* const c = encoded.data() + i;
        const unsigned group = valueOf(c[0]) << 18 | valueOf(c[1]) << 12 | valueOf(c[2]) << 6 | valueOf(c[3]);
        // Padding tells how many of the three bytes are real: "TWFu" gives 3 and "TQ==" gives 1,
        // the byte 77.
        const int count = c[3] != '=' ? 3 : c[2] != '=' ? 2 : 1;
        for (int k = 0; k < count; k++) bytes.push_back(static_cast<uchar>(group >> (16 - 8 * k)));
    }

    // The format of the numbers, then the numbers without gaps.
    constexpr size_t headerSize = 24;
    KX_Check(bytes.size() >= headerSize, "!base64decoder.endOfStream()");
    const std::string header(bytes.begin(), bytes.begin() + headerSize);
    int pairs[2 * maxPairs];
    const int n = fs::decodeFormat(header.substr(0, header.find_first_of(" \t\n\v\f\r")).c_str(), pairs, maxPairs);
    // Goes round the pairs until the bytes run out: "2if" reads i, i, f, i, i, f. Without pairs
    // the loop is not entered, which also keeps % n from dividing by zero.
    for (size_t ofs = headerSize, i = 0; n > 0; i = (i + 1) % n) {
        const int depth = pairs[2 * i + 1];
        const size_t esz = KX_ELEM_SIZE1(depth);
        for (int k = 0; k < pairs[2 * i]; k++, ofs += esz) {
            // The regular end. Since each step is checked first, ofs never passes the size and the
            // unsigned difference can't wrap. Bytes too few for a whole number are dropped.
            if (bytes.size() - ofs < esz) return finalizeCollection(collection), text;
            withNumber(depth, bytes.data() + ofs, [&](auto v) {
                if constexpr (std::is_integral_v<decltype(v)>) {
                    const int number = v;
                    addNode(collection, "", FileNode::INT, &number, -1);
                } else {
                    const double number = v;
                    addNode(collection, "", FileNode::REAL, &number, -1);
                }
            });
        }
    }
    finalizeCollection(collection);
    return text;
}

}  // namespace kx
