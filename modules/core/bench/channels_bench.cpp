/*
 * Times splitting, merging and moving channels, over several depths and channel counts at 512 x
 * 512 and then on 8 x 8 pixels.
 */
#include "bench.hpp"
#include "kestrix2/core.hpp"

using namespace kx;
using namespace kx::bench;

BENCH(channels) {
    const struct {
        int type;
        const char* name;
    } cases[] = {{KX_8UC2, "8UC2"},   {KX_8UC3, "8UC3"},   {KX_8UC4, "8UC4"},   {KX_8UC(8), "8UC8"},
                 {KX_16UC3, "16UC3"}, {KX_32FC3, "32FC3"}, {KX_32FC4, "32FC4"}, {KX_64FC3, "64FC3"}};
    for (const auto& c : cases) {
        const std::string name = std::string(" ") + c.name;
        Mat pixels(512, 512, c.type, Scalar());
        std::vector<Mat> planes;
        // Must run before the measurements: their byte counts read planes[0], and merge needs the
        // planes even when the split is not selected.
        split(pixels, planes);
        measure("split" + name, copyOf(pixels), [&] { split(pixels, planes); });
        measure("merge" + name, copyOf(pixels), [&] { merge(planes, pixels); });
        // Overwrites planes[0] with channel 1, which the next measurement puts back into channel
        // 1.
        measure("extractChannel" + name, bytes(pixels, planes[0]), [&] { extractChannel(pixels, planes[0], 1); });
        measure("insertChannel" + name, bytes(pixels, planes[0]), [&] { insertChannel(planes[0], pixels, 1); });
    }
    Mat image(512, 512, KX_8UC3, Scalar()), swapped(512, 512, KX_8UC3), small(8, 8, KX_8UC3, Scalar());
    // Pairs of source and destination channel: 0 to 2, 1 to 1, 2 to 0, which swaps the outer two.
    const int reverse[] = {0, 2, 1, 1, 2, 0};
    measure("mixChannels, swap 8UC3", bytes(image, swapped), [&] { mixChannels(image, swapped, reverse, 3); });
    measure("mixChannels, in place 8UC3", copyOf(image), [&] { mixChannels(image, image, reverse, 3); });
    std::vector<Mat> planes;
    split(small, planes);
    measure("split 8 x 8", copyOf(small), [&] { split(small, planes); });
    measure("merge 8 x 8", copyOf(small), [&] { merge(planes, small); });
    measure("mixChannels 8 x 8", copyOf(small), [&] { mixChannels(small, small, reverse, 3); });
}
