/*
 * Times operations that move pixels without computing on them. The first group copies and fills,
 * whole, under a mask and on views of half the columns; the second flips, adds borders and tiles.
 * Both end with 8 x 8 arrays, where the cost of the call itself shows.
 */
#include "bench.hpp"
#include "kestrix2/core.hpp"

using namespace kx;
using namespace kx::bench;

BENCH(copying) {
    const int side = 256;  // two arrays fit the second-level cache
    Mat mask(side, side, KX_8U, Scalar(0));
    // Selects two pixels in five in short runs, so that neither long copies nor long skips help:
    // the first row begins 255, 0, 0, 255, 0, and each further row shifts the pattern.
    for (int y = 0; y < side; y++)
        for (int x = 0; x < side; x++) mask.at<uchar>(y, x) = (x * 7 + y * 13) % 5 < 2 ? 255 : 0;
    for (int type : {KX_8UC1, KX_8UC3, KX_32FC1}) {
        const std::string name = type == KX_8UC1 ? " 8U" : type == KX_8UC3 ? " 8UC3" : " 32F";
        Mat src(side, side, type, Scalar(1, 2, 3)), dst(side, side, type, Scalar());
        measure("copyTo" + name, copyOf(src), [&] { src.copyTo(dst); });
        // The yardstick still copies the whole array, although the mask lets through only about
        // two fifths of it.
        measure("copyTo, masked" + name, copyOf(src), [&] { src.copyTo(dst, mask); });
        // A fill reads no source array, but is set against a full copy to stay comparable with
        // copyTo.
        measure("setTo" + name, copyOf(src), [&] { dst.setTo(Scalar(1, 2, 3)); });
        measure("setTo, masked" + name, copyOf(src), [&] { dst.setTo(Scalar(1, 2, 3), mask); });
        measure("= Scalar" + name, copyOf(src), [&] { dst = Scalar(1, 2, 3); });
        // Views of 128 columns in rows of 256, so the data has a gap after each row and can't be
        // moved as one block. Writing to `right` changes the right half of dst.
        Mat left = src.colRange(0, side / 2), right = dst.colRange(side / 2, side);
        measure("copyTo, half of the columns" + name, copyOf(left), [&] { left.copyTo(right); });
    }
    const Mat large(side, side, KX_32FC3, Scalar(1, 2, 3));
    Mat copy(side, side, KX_32FC3, Scalar());
    measure("copyTo, masked 32FC3", copyOf(large), [&] { large.copyTo(copy, mask); });
    measure("setTo, masked 32FC3", copyOf(large), [&] { copy.setTo(Scalar(1, 2, 3), mask); });
    // `small` is a view of the corner of the large mask, so its rows lie 256 bytes apart.
    Mat src(8, 8, KX_8UC3, Scalar(1, 2, 3)), dst(8, 8, KX_8UC3), small = mask(Rect(0, 0, 8, 8));
    measure("copyTo 8 x 8", copyOf(src), [&] { src.copyTo(dst); });
    measure("copyTo, masked 8 x 8", copyOf(src), [&] { src.copyTo(dst, small); });
    measure("setTo 8 x 8", copyOf(src), [&] { dst.setTo(Scalar(1, 2, 3)); });
}

BENCH(moving) {
    const struct {
        int type;
        const char* name;
    } cases[] = {{KX_8UC1, "8U"}, {KX_8UC3, "8UC3"}, {KX_8UC4, "8UC4"}, {KX_16UC3, "16UC3"}, {KX_32FC1, "32F"}};
    for (const auto& c : cases) {
        const std::string name = std::string(" ") + c.name;
        // The outputs get their final sizes here, 512 + 10 + 10 = 532 and 2 * 512 = 1024, because
        // bytes() reads them before the first call.
        Mat src(512, 512, c.type, Scalar(1, 2, 3)), dst(512, 512, c.type), bordered(532, 532, c.type),
            tiled(1024, 1024, c.type);
        for (int code : {0, 1, -1})
            measure("flip " + std::to_string(code) + name, bytes(src, dst), [&] { flip(src, dst, code); });
        measure("flip 1 in place" + name, copyOf(dst), [&] { flip(dst, dst, 1); });
        measure("flip 0 in place" + name, copyOf(dst), [&] { flip(dst, dst, 0); });
        for (int mode : {BORDER_CONSTANT, BORDER_REPLICATE, BORDER_REFLECT_101})
            measure("copyMakeBorder " + std::to_string(mode) + name, bytes(src, bordered),
                    [&] { copyMakeBorder(src, bordered, 10, 10, 10, 10, mode, Scalar(1, 2, 3)); });
        measure("repeat" + name, bytes(src, tiled), [&] { repeat(src, 2, 2, tiled); });
    }
    // Rows of only 8 bytes, so the work done once per row weighs far more than in the 512 x 512
    // cases.
    const Mat table(100000, 2, KX_32F, Scalar(1));
    Mat turned(table.size(), KX_32F);
    for (int code : {0, 1, -1})
        measure("flip " + std::to_string(code) + " 32F, two columns", bytes(table, turned),
                [&] { flip(table, turned, code); });
    // A border of 1 on each side makes 8 + 1 + 1 = 10.
    Mat src(8, 8, KX_8UC3, Scalar(1, 2, 3)), dst(8, 8, KX_8UC3), bordered(10, 10, KX_8UC3);
    measure("flip 1 8 x 8", bytes(src, dst), [&] { flip(src, dst, 1); });
    measure("copyMakeBorder 8 x 8", bytes(src, bordered),
            [&] { copyMakeBorder(src, bordered, 1, 1, 1, 1, BORDER_WRAP); });
}
