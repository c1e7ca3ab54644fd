/*
 * Times reductions, searches for nonzero elements and transpositions on square arrays. The
 * reductions and the first searches share one mask, which is then overwritten with a single line
 * for the last search, so the order of these runs matters.
 */
#include "bench.hpp"
#include "kestrix2/core.hpp"

using namespace kx;
using namespace kx::bench;

namespace {

// The names begin with a space because they are appended to that of the operation, as in "sum 8U".
const struct {
    const char* name;
    int type;
} types[] = {{" 8U", KX_8UC1}, {" 8UC3", KX_8UC3}, {" 32F", KX_32FC1}, {" 32FC3", KX_32FC3}};

}  // namespace

BENCH(reductions) {
    const int side = 512;
    Mat mask(side, side, KX_8U);
    // Along a row the remainder takes each value from 0 to 4 once in five steps, so two of five
    // elements are set: row 0 begins 255, 0, 0, 255, 0.
    for (int y = 0; y < side; y++)
        for (int x = 0; x < side; x++) mask.at<uchar>(y, x) = (x * 7 + y * 13) % 5 < 2 ? 255 : 0;
    for (const auto& [name, type] : types) {
        Mat src(side, side, type), average, deviation;
        // The first channel stays within 1 to 200, which fits a byte and is never zero.
        for (int y = 0; y < side; y++) src.row(y) = Scalar(1 + y % 200, 2, 3);
        double low, high;
        Point lowAt, highAt;
        const auto bench = [&, name = name](const std::string& what, auto op) {
            measure(what + name, copyOf(src), op);
        };
        bench("sum", [&] { sum(src); });
        bench("mean", [&] { mean(src); });
        bench("mean, masked", [&] { mean(src, mask); });
        bench("meanStdDev", [&] { meanStdDev(src, average, deviation); });
        bench("meanStdDev, masked", [&] { meanStdDev(src, average, deviation, mask); });
        if (src.channels() > 1) {
            bench("minMaxLoc, no place", [&] { minMaxLoc(src, &low, &high); });
            continue;
        }
        bench("minMaxLoc", [&] { minMaxLoc(src, &low, &high, &lowAt, &highAt); });
        bench("minMaxLoc, masked", [&] { minMaxLoc(src, &low, &high, &lowAt, &highAt, mask); });
        bench("countNonZero", [&] { countNonZero(src); });
    }
    std::vector<Point> places;
    measure("findNonZero 8U, two of five", copyOf(mask), [&] { findNonZero(mask, places); });
    // The same bytes are seen as 262144 rows of one element.
    measure("findNonZero 8U, a column", copyOf(mask), [&] { findNonZero(mask.reshape(1, side * side), places); });
    mask = Scalar(0);
    mask.col(side / 2) = Scalar(1);
    measure("findNonZero 8U, a line", copyOf(mask), [&] { findNonZero(mask, places); });
}

BENCH(transposition) {
    for (int side : {2048, 1000}) {
        const std::string size = std::to_string(side);
        for (int type : {KX_8UC1, KX_8UC3, KX_32FC1, KX_64FC1}) {
            // The last choice relies on KX_8UC1 being 0.
            const std::string name = type == KX_64FC1 ? " 64F " : type == KX_32FC1 ? " 32F " : type ? " 8UC3 " : " 8U ";
            Mat src(side, side, type, Scalar(1, 2, 3)), dst;
            measure("transpose" + name + size, copyOf(src), [&] { transpose(src, dst); });
            // Being square, src keeps its shape and can be transposed again in each run.
            measure("transpose in place" + name + size, copyOf(src), [&] { transpose(src, src); });
            measure("rotate" + name + size, copyOf(src), [&] { rotate(src, dst, ROTATE_CLOCKWISE); });
        }
    }
}
