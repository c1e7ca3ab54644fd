// Checks whose error shows the values they compared, and what those mean as element depths and types.
#pragma once

#include <string>

#include "kestrix2/core/error.hpp"
#include "kestrix2/core/types.hpp"

namespace kx {

KX_API const char* depthToString(int depth);  // "KX_8U"; "<invalid depth>" outside 0 to 7
KX_API std::string typeToString(int type);    // "KX_8UC3"

namespace detail {

// Test the result before building a std::string from it, since constructing one from a null
// pointer is undefined.
KX_API const char* depthToString_(int depth);  // null outside 0 to 7
KX_API std::string typeToString_(int type);

// Names the relation that had to hold, not the one found: KX_CheckLT(5, 3, message) fails and
// passes CheckLess. The macros put these names behind ::kx::detail::, so renaming one means
// changing the macros too.
enum CheckRelation { CheckCustom, CheckEqual, CheckNotEqual, CheckAtMost, CheckLess, CheckAtLeast, CheckGreater };

// Describes one check site. For the check of a single value `secondExpression` is the condition that failed.
struct CheckContext {
    // The macros fill this struct by position in a braced list, so the order of the fields must
    // match the lists in both KX_CheckPair_ and KX_CheckOne_. Two neighbouring strings swapped
    // here would still compile.
    const char* function;
    const char* file;
    int line;
    // Holds a CheckRelation as a plain int. CheckCustom marks the check of a single value, where
    // no second operand exists.
    int relation;
    const char* message;
    const char* firstExpression;
    const char* secondExpression;
};

// Must leave by an exception or end the program: returning from a noreturn function is undefined,
// and the code after a check relies on its condition. The operand types choose the overload, so an
// int paired with a size_t is ambiguous and does not compile, while two shorts are promoted to
// int.
[[noreturn]] KX_API void check_failed_auto(int a, int b, const CheckContext& context);
[[noreturn]] KX_API void check_failed_auto(size_t a, size_t b, const CheckContext& context);
[[noreturn]] KX_API void check_failed_auto(float a, float b, const CheckContext& context);
[[noreturn]] KX_API void check_failed_auto(double a, double b, const CheckContext& context);
[[noreturn]] KX_API void check_failed_auto(Size a, Size b, const CheckContext& context);
// Depths, types and channel counts are all ints, which overloading cannot tell apart, so the kind
// is part of the name and the macros paste it in.
[[noreturn]] KX_API void check_failed_MatDepth(int a, int b, const CheckContext& context);
[[noreturn]] KX_API void check_failed_MatType(int a, int b, const CheckContext& context);
[[noreturn]] KX_API void check_failed_MatChannels(int a, int b, const CheckContext& context);

// These take one value less than the forms above, and that alone separates the two sets of
// overloads.
[[noreturn]] KX_API void check_failed_auto(int value, const CheckContext& context);
[[noreturn]] KX_API void check_failed_auto(size_t value, const CheckContext& context);
[[noreturn]] KX_API void check_failed_auto(float value, const CheckContext& context);
[[noreturn]] KX_API void check_failed_auto(double value, const CheckContext& context);
[[noreturn]] KX_API void check_failed_auto(Size value, const CheckContext& context);
[[noreturn]] KX_API void check_failed_MatDepth(int value, const CheckContext& context);
[[noreturn]] KX_API void check_failed_MatType(int value, const CheckContext& context);
[[noreturn]] KX_API void check_failed_MatChannels(int value, const CheckContext& context);

}  // namespace detail
}  // namespace kx

// The outer macros make the texts of expressions: here, names such as KX_32FC1 are numbers already.
#define KX_CheckPair_(kind, relation, op, a, b, message, aText, bText)                                     \
    do {                                                                                                   \
        const auto checkA_ = (a);                                                                          \
        const auto checkB_ = (b);                                                                          \
        if (__builtin_expect(!(checkA_ op checkB_), 0))                                                    \
            ::kx::detail::check_failed_##kind(                                                             \
                checkA_, checkB_,                                                                          \
                {__PRETTY_FUNCTION__, __FILE__, __LINE__, ::kx::detail::relation, message, aText, bText}); \
    } while (false)
// Unlike KX_CheckPair_, this keeps no copy: `value` is evaluated only after the condition has
// failed, apart from any use inside the condition itself. Pass an expression without side effects,
// or the value reported may differ from the one tested. The parentheses around the condition let
// the negation cover all of a test such as a || b.
#define KX_CheckOne_(kind, value, condition, message, valueText, conditionText)                                       \
    do {                                                                                                              \
        if (__builtin_expect(!(condition), 0))                                                                        \
            ::kx::detail::check_failed_##kind(value, {__PRETTY_FUNCTION__, __FILE__, __LINE__,                        \
                                                      ::kx::detail::CheckCustom, message, valueText, conditionText}); \
    } while (false)

// Two values of one type: int, size_t, float, double or Size.
#define KX_CheckEQ(a, b, message) KX_CheckPair_(auto, CheckEqual, ==, a, b, message, #a, #b)
#define KX_CheckNE(a, b, message) KX_CheckPair_(auto, CheckNotEqual, !=, a, b, message, #a, #b)
// With an int n of 600, KX_CheckLE(n, 512, message) finds 600 <= 512 false and passes 600, 512,
// CheckAtMost and the texts "n" and "512". A NaN operand fails this check, as it does every
// ordered one and KX_CheckEQ, but passes KX_CheckNE.
#define KX_CheckLE(a, b, message) KX_CheckPair_(auto, CheckAtMost, <=, a, b, message, #a, #b)
#define KX_CheckLT(a, b, message) KX_CheckPair_(auto, CheckLess, <, a, b, message, #a, #b)
#define KX_CheckGE(a, b, message) KX_CheckPair_(auto, CheckAtLeast, >=, a, b, message, #a, #b)
#define KX_CheckGT(a, b, message) KX_CheckPair_(auto, CheckGreater, >, a, b, message, #a, #b)
// Compares exactly as KX_CheckEQ does; only the failure function differs, and it takes ints.
#define KX_CheckDepthEQ(a, b, message) KX_CheckPair_(MatDepth, CheckEqual, ==, a, b, message, #a, #b)
#define KX_CheckTypeEQ(a, b, message) KX_CheckPair_(MatType, CheckEqual, ==, a, b, message, #a, #b)
#define KX_CheckChannelsEQ(a, b, message) KX_CheckPair_(MatChannels, CheckEqual, ==, a, b, message, #a, #b)

// One value and a condition on it: KX_CheckDepth(depth, depth == KX_8U || depth == KX_32F, "Unsupported depth").
#define KX_CheckValue(value, condition, message) KX_CheckOne_(auto, value, condition, message, #value, #condition)
// For a depth of KX_16S and the condition depth == KX_8U, the failure function receives the number
// of KX_16S, with "depth" as first text and "depth == KX_8U" as second.
#define KX_CheckDepth(depth, condition, message) KX_CheckOne_(MatDepth, depth, condition, message, #depth, #condition)
#define KX_CheckType(type, condition, message) KX_CheckOne_(MatType, type, condition, message, #type, #condition)
#define KX_CheckChannels(channels, condition, message) \
    KX_CheckOne_(MatChannels, channels, condition, message, #channels, #condition)
