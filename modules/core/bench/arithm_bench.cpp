/*
 * Times elementwise arithmetic, comparisons and operations with numbers, each against a memcpy of
 * the same bytes. The first part runs over three depths at 512 x 512, the middle part mixes
 * scalars, fractions and depths, and the last shrinks to 8 x 8, where the fixed cost of a call
 * shows. The outputs dst and mask pass from one measurement to the next, so their order matters.
 */
#include "bench.hpp"
#include "kestrix2/core.hpp"

using namespace kx;
using namespace kx::bench;

BENCH(arithm) {
    const struct {
        int type;
        const char* name;
    } types[] = {{KX_8U, "8U"}, {KX_16S, "16S"}, {KX_32F, "32F"}};
    for (const auto& [type, name] : types) {
        const Mat a(512, 512, type, Scalar(70)), b(512, 512, type, Scalar(90));
        Mat dst(a.size(), type), mask(a.size(), KX_8U);
        // The copy `name = name` is needed because C++17 doesn't let a lambda capture a structured
        // binding directly.
        const auto on = [name = name](const char* operation) { return std::string(operation) + ' ' + name; };
        measure(on("add"), bytes(a, b, dst), [&] { add(a, b, dst); });
        measure(on("subtract"), bytes(a, b, dst), [&] { subtract(a, b, dst); });
        measure(on("absdiff"), bytes(a, b, dst), [&] { absdiff(a, b, dst); });
        measure(on("min"), bytes(a, b, dst), [&] { min(a, b, dst); });
        measure(on("max"), bytes(a, b, dst), [&] { max(a, b, dst); });
        measure(on("bitwise_and"), bytes(a, b, dst), [&] { bitwise_and(a, b, dst); });
        measure(on("bitwise_not"), bytes(a, dst), [&] { bitwise_not(a, dst); });
        measure(on("compare"), bytes(a, b, mask), [&] { compare(a, b, mask, CMP_LT); });
        measure(on("compare with a number"), bytes(a, mask), [&] { compare(a, 80, mask, CMP_LT); });
        measure(on("multiply"), bytes(a, b, dst), [&] { multiply(a, b, dst); });
        measure(on("divide"), bytes(a, b, dst), [&] { divide(a, b, dst); });
        // The weights add up to 1, so the result 0.3 * 70 + 0.7 * 90 + 1 = 85 fits all three
        // depths.
        measure(on("addWeighted"), bytes(a, b, dst), [&] { addWeighted(a, 0.3, b, 0.7, 1, dst); });
        // Fills the mask anew, so that the masked add doesn't depend on whether the compares above
        // were selected and ran.
        mask = Scalar(1);
        measure(on("add under a mask"), bytes(a, b, dst, mask), [&] { add(a, b, dst, mask); });
    }

    const Mat gray(512, 512, KX_8U, Scalar(70));
    Mat result(gray.size(), KX_8U);
    measure("add a fraction 8U", bytes(gray, result), [&] { add(gray, 1.5, result); });
    measure("multiply by a number 8U", bytes(gray, result), [&] { multiply(gray, 1.5, result); });

    const Mat color(512, 512, KX_8UC3, Scalar(10, 20, 30)), wide(512, 512, KX_16S, Scalar(7));
    Mat dst(color.size(), color.type()), mask(color.size(), KX_8U);
    measure("add a scalar 8UC3", bytes(color, dst), [&] { add(color, Scalar(1, 2, 3), dst); });
    measure("add a fraction 8UC3", bytes(color, dst), [&] { add(color, Scalar(1.5, 2, 3), dst); });
    measure("multiply by a scalar 8UC3", bytes(color, dst), [&] { multiply(color, Scalar(1.5, 2, 3), dst); });
    measure("inRange 8UC3", bytes(color, mask), [&] { inRange(color, Scalar(5, 5, 5), Scalar(50, 50, 50), mask); });
    // `wide` is counted twice, the second time for the 16S result: dst is still 8UC3 when the
    // bytes are counted and would add 3 bytes a pixel instead of 2.
    measure("add 8U and 16S", bytes(mask, wide, wide), [&] { add(mask, wide, dst, noArray(), KX_16S); });

    const Mat a(8, 8, KX_8U, Scalar(70)), b(8, 8, KX_8U, Scalar(90));
    // The result goes into mask, whose 512 x 512 size would spoil the count, so three times the 64
    // bytes of `a` stand for two inputs and one output.
    measure("add 8U, 8 x 8", 3 * bytes(a), [&] { add(a, b, mask); });
    measure("add a scalar 8U, 8 x 8", 2 * bytes(a), [&] { add(a, 5, mask); });
    measure("addWeighted 8U, 8 x 8", 3 * bytes(a), [&] { addWeighted(a, 0.3, b, 0.7, 1, mask); });
}
