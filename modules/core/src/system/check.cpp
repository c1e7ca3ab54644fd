// The texts of failed checks, which name both values and the relation that they should have.
#include "kestrix2/core/check.hpp"

#include <locale>
#include <sstream>

namespace kx {

// Builds the text of a failed check and raises it as an error. The check_failed overloads decide
// how values print: numbers and sizes go on as they are, while depth and type codes are wrapped in
// Depth or Type, whose operators add the symbolic name. Two values go to failPair and a single one
// to failOne. Both end in raise, so control does not come back to the failed check.
const char* detail::depthToString_(int depth) {
    static constexpr const char* names[] = {"KX_8U",  "KX_8S",  "KX_16U", "KX_16S",
                                            "KX_32S", "KX_32F", "KX_64F", "KX_16F"};
    // A null result marks a code outside the table, which depthToString turns into a text: 5 gives
    // KX_32F, -1 gives null.
    return 0 <= depth && depth < KX_DEPTH_MAX ? names[depth] : nullptr;
}

std::string detail::typeToString_(int type) {
    // A depth of KX_8U with 3 channels becomes "KX_8UC3".
    return format("%sC%d", depthToString_(KX_MAT_DEPTH(type)), KX_MAT_CN(type));
}

const char* depthToString(int depth) {
    const char* const name = detail::depthToString_(depth);
    return name ? name : "<invalid depth>";
}

std::string typeToString(int type) { return detail::typeToString_(type); }

namespace detail {

namespace {

// Values that print with their meaning.
struct Depth {
    int code;
};
// Depths and types are both plain ints. Only separate structs let operator<< choose the right name
// for each.
struct Type {
    int code;
};
std::ostream& operator<<(std::ostream& out, Depth d) { return out << d.code << " (" << depthToString(d.code) << ")"; }
std::ostream& operator<<(std::ostream& out, Type t) { return out << t.code << " (" << typeToString(t.code) << ")"; }
std::ostream& operator<<(std::ostream& out, Size s) { return out << "[" << s.width << " x " << s.height << "]"; }

// The place reported is that of the check, taken from its context, and not a line of this file.
[[noreturn]] void raise(const std::ostringstream& text, const CheckContext& c) {
    fail(Error::Unspecified, text.str(), c.function, c.file, c.line);
}

template <class T>
[[noreturn]] void failPair(T a, T b, const CheckContext& c) {
    // The number of the relation is the index, so the rows must keep the order of the enumeration.
    static constexpr struct {
        const char *symbol, *words;
    } relations[] = {
        {"???", nullptr},       {"==", "equal to"},
        {"!=", "not equal to"}, {"<=", "less than or equal to"},
        {"<", "less than"},     {">=", "greater than or equal to"},
        {">", "greater than"},
    };
    // A number outside the enumeration falls back to row 0, whose null words also drop the "must
    // be" line below.
    const auto& relation = relations[CheckCustom <= c.relation && c.relation <= CheckGreater ? c.relation : 0];
    std::ostringstream text;
    // A global locale set by the program could group digits or change the decimal point; the
    // classic one keeps 1000 as "1000".
    text.imbue(std::locale::classic());
    // For a == b with 3 and 4 the text reads: (expected: 'a == b'), where 'a' is 3, must be equal
    // to, 'b' is 4.
    text << c.message << " (expected: '" << c.firstExpression << " " << relation.symbol << " " << c.secondExpression
         << "'), where\n    '" << c.firstExpression << "' is " << a << "\n";
    if (relation.words) text << "must be " << relation.words << "\n";
    text << "    '" << c.secondExpression << "' is " << b;
    raise(text, c);
}

template <class T>
[[noreturn]] void failOne(T value, const CheckContext& c) {
    std::ostringstream text;
    text.imbue(std::locale::classic());
    // Here the second expression is printed as the condition that failed, and the first as the
    // name of the value.
    text << c.message << ":\n    '" << c.secondExpression << "'\nwhere\n    '" << c.firstExpression << "' is " << value;
    raise(text, c);
}

}  // namespace

void check_failed_auto(int a, int b, const CheckContext& c) { failPair(a, b, c); }
void check_failed_auto(size_t a, size_t b, const CheckContext& c) { failPair(a, b, c); }
void check_failed_auto(float a, float b, const CheckContext& c) { failPair(a, b, c); }
void check_failed_auto(double a, double b, const CheckContext& c) { failPair(a, b, c); }
void check_failed_auto(Size a, Size b, const CheckContext& c) { failPair(a, b, c); }
void check_failed_MatDepth(int a, int b, const CheckContext& c) { failPair(Depth{a}, Depth{b}, c); }
void check_failed_MatType(int a, int b, const CheckContext& c) { failPair(Type{a}, Type{b}, c); }
void check_failed_MatChannels(int a, int b, const CheckContext& c) { failPair(a, b, c); }

void check_failed_auto(int value, const CheckContext& c) { failOne(value, c); }
void check_failed_auto(size_t value, const CheckContext& c) { failOne(value, c); }
void check_failed_auto(float value, const CheckContext& c) { failOne(value, c); }
void check_failed_auto(double value, const CheckContext& c) { failOne(value, c); }
void check_failed_auto(Size value, const CheckContext& c) { failOne(value, c); }
void check_failed_MatDepth(int value, const CheckContext& c) { failOne(Depth{value}, c); }
void check_failed_MatType(int value, const CheckContext& c) { failOne(Type{value}, c); }
void check_failed_MatChannels(int value, const CheckContext& c) { failOne(value, c); }

}  // namespace detail
}  // namespace kx
