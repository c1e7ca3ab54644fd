/*
 * Times cvtColor on random 1920x1080 images for a table of conversions, then on extreme shapes and
 * on 4:2:0 frames. Each conversion runs once before it is measured or follows one with the same
 * output size, because the byte count passed to measure includes the destination, which has no
 * size until cvtColor has allocated it.
 */
#include "bench.hpp"
#include "kestrix2/core.hpp"
#include "kestrix2/imgproc/color.hpp"

using namespace kx;
using namespace kx::bench;

BENCH(color) {
    const struct {
        const char* name;
        int code, scn;
    } conversions[] = {
        {"color: 3 channels to gray", COLOR_BGR_TO_GRAY, 3},
        {"color: 4 channels to gray", COLOR_BGRA_TO_GRAY, 4},
        {"color: gray to 3 channels", COLOR_GRAY_TO_BGR, 1},
        {"color: red and blue exchanged", COLOR_BGR_TO_RGB, 3},
        {"color: alpha added", COLOR_BGR_TO_BGRA, 3},
        {"color: to YCrCb", COLOR_BGR_TO_YCRCB, 3},
        {"color: from YCrCb", COLOR_YCRCB_TO_BGR, 3},
        {"color: to YUV", COLOR_BGR_TO_YUV, 3},
        {"color: from YUV", COLOR_YUV_TO_BGR, 3},
        {"color: multiplied by alpha", COLOR_RGBA_TO_PREMULTIPLIED, 4},
        {"color: divided by alpha", COLOR_PREMULTIPLIED_TO_RGBA, 4},
        {"color: mosaic, means", COLOR_RGGB_TO_BGR, 1},
        {"color: mosaic to gray", COLOR_RGGB_TO_GRAY, 1},
        {"color: mosaic along edges", COLOR_RGGB_TO_BGR_EDGE_AWARE, 1},
        {"color: mosaic, gradients", COLOR_RGGB_TO_BGR_VNG, 1},
        {"color: 4:2:2 frame to 3 channels", COLOR_YUYV_TO_BGR, 2},
        {"color: to a 4:2:0 frame", COLOR_BGR_TO_I420, 3},
    };
    for (const auto& c : conversions) {
        // The table's channel count must suit the code: mosaics have one channel, and a 4:2:2
        // frame has two bytes a pixel.
        Mat src(1080, 1920, KX_8UC(c.scn)), dst;
        RNG(1).fill(src, RNG::UNIFORM, 0, 256);
        cvtColor(src, dst, c.code);
        measure(c.name, bytes(src, dst), [&] { cvtColor(src, dst, c.code); });
    }
    // The same 100000 pixels lie in one row or in 100000 rows, so the difference between the two
    // is the cost of handling rows.
    for (const Size size : {Size(100000, 1), Size(1, 100000)}) {
        Mat src(size, KX_8UC3, Scalar::all(7)), dst;
        cvtColor(src, dst, COLOR_BGR_TO_GRAY);
        measure(size.height == 1 ? "color: a row to gray" : "color: a column to gray", bytes(src, dst),
                [&] { cvtColor(src, dst, COLOR_BGR_TO_GRAY); });
    }

    // A 1080-row picture needs 1080 rows of luma and 540 of subsampled chroma, 1620 in all.
    Mat frame(1620, 1920, KX_8U), dst;
    RNG(1).fill(frame, RNG::UNIFORM, 0, 256);
    cvtColor(frame, dst, COLOR_NV12_TO_BGR);
    measure("color: 4:2:0 frame to 3 channels", bytes(frame, dst), [&] { cvtColor(frame, dst, COLOR_NV12_TO_BGR); });
    measure("color: 4:2:0 planes to 3 channels", bytes(frame, dst), [&] { cvtColor(frame, dst, COLOR_I420_TO_BGR); });
    // The fourth channel changes the size of dst, so it has to be converted once more before its
    // bytes are counted.
    cvtColor(frame, dst, COLOR_NV12_TO_BGRA);
    measure("color: 4:2:0 frame to 4 channels", bytes(frame, dst), [&] { cvtColor(frame, dst, COLOR_NV12_TO_BGRA); });
}
