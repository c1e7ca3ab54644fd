/*
 * Provokes failures of the check macros and compares the messages, which show the source text of
 * the condition and the values of its operands. Depths, types and sizes have a notation of their
 * own, and numbers must not depend on the global locale. The last test looks at a check that
 * succeeds.
 */
#include "kestrix2/core/check.hpp"

#include <locale>

#include "test.hpp"

namespace kx {
namespace {

TEST(Check, ShowsBothValues) {
    // 9 is no depth, so its name in the message is replaced by a remark. 16 is the type KX_8UC3.
    const int a = 3, b = 4, depth = 9, type = 16;
    const Size size(640, 480);
    // A description of several lines is quoted.
    EXPECT_ERROR(-2, "> Bad size (expected: 'a == b'), where\n>     'a' is 3\n> must be equal to\n>     'b' is 4\n",
                 KX_CheckEQ(a, b, "Bad size"));
    EXPECT_ERROR(-2,
                 ">  (expected: 'a >= b'), where\n>     'a' is 3\n> must be greater than or equal to\n>     'b' is 4\n",
                 KX_CheckGE(a, b, ""));
    EXPECT_ERROR(-2,
                 "> D (expected: 'depth == 0'), where\n>     'depth' is 9 (<invalid depth>)\n> must be equal to\n"
                 ">     '0' is 0 (KX_8U)\n",
                 KX_CheckDepthEQ(depth, 0, "D"));
    EXPECT_ERROR(-2,
                 "> T (expected: 'type == KX_32FC1'), where\n>     'type' is 16 (KX_8UC3)\n> must be equal to\n"
                 ">     'KX_32FC1' is 5 (KX_32FC1)\n",
                 KX_CheckTypeEQ(type, KX_32FC1, "T"));
    EXPECT_ERROR(-2,
                 "> S (expected: 'size != size'), where\n>     'size' is [640 x 480]\n> must be not equal to\n"
                 ">     'size' is [640 x 480]\n",
                 KX_CheckNE(size, size, "S"));
    EXPECT_ERROR(-2, "> U:\n>     'depth == KX_8U'\n> where\n>     'depth' is 9 (<invalid depth>)\n",
                 KX_CheckDepth(depth, depth == KX_8U, "U"));
    EXPECT_ERROR(-2, "> Odd:\n>     'a % 2 == 0'\n> where\n>     'a' is 3\n", KX_CheckChannels(a, a % 2 == 0, "Odd"));
    // The value shown and the condition tested are separate arguments: the message reports b * 0.1
    // while b < 4 is what failed.
    EXPECT_ERROR(-2, "> F:\n>     'b < 4'\n> where\n>     'b * 0.1' is 0.4\n", KX_CheckValue(b * 0.1, b < 4, "F"));
    EXPECT_ERROR(-2, "> C (expected: 'x ??? y'), where\n>     'x' is 1\n>     'y' is 2\n",
                 detail::check_failed_auto(1, 2, {"f", "x", 7, detail::CheckCustom, "C", "x", "y"}));
    // All bits are set in -1, so the depth reads as the last one, 16F, and the channels as 512.
    EXPECT_EQ(typeToString(-1), "KX_16FC512");
}

TEST(Check, NumbersReadTheSameInEveryCountry) {
    // Under this locale a plain stream would write 12345 as 12.345 and 1234.5 as 1.234,5.
    struct Grouped : std::numpunct<char> {
        char do_thousands_sep() const override { return '.'; }
        char do_decimal_point() const override { return ','; }
        std::string do_grouping() const override { return "\3"; }
    };
    const int n = 12345;
    // The new locale owns the facet and deletes it. The global locale belongs to the whole
    // process, so the old one is kept and put back at the end for the tests that follow.
    const std::locale previous = std::locale::global(std::locale(std::locale::classic(), new Grouped));
    EXPECT_ERROR(-2, ">  (expected: 'n < 7'), where\n>     'n' is 12345\n> must be less than\n>     '7' is 7\n",
                 KX_CheckLT(n, 7, ""));
    EXPECT_ERROR(-2, "> :\n>     'n < 0'\n> where\n>     'n * 0.1' is 1234.5\n", KX_CheckValue(n * 0.1, n < 0, ""));
    std::locale::global(previous);
}

TEST(Check, EvaluatesOnce) {
    int calls = 0;
    // An argument with a side effect must be evaluated a single time; a second evaluation would
    // leave calls at 2.
    KX_CheckLT(calls++, 1, "");
    EXPECT_EQ(calls, 1);
}

}  // namespace
}  // namespace kx
