/*
 * Times component labelling, distance transforms and flood fills on black and white images of
 * irregular regions. These are drawn by regions(), whose argument sets how coarse the shapes are,
 * so long and short runs can be compared. The flood fills first label the image to find its
 * largest region, then fill that region again and again from one seed.
 */
#include "bench.hpp"
#include "kestrix2/core.hpp"
#include "kestrix2/imgproc/regions.hpp"

using namespace kx;
using namespace kx::bench;

namespace {

// Half full of regions about `size` pixels wide.
Mat regions(int size) {
    Mat m(1080, 1920, KX_8U);
    RNG random(1);
    // One extra cell covers the partial cell at the edge and one more the right or lower
    // neighbour: with size 12, x = 1919 lies in cell 159 and also reads cell 160.
    Mat cells(1080 / size + 2, 1920 / size + 2, KX_32F);
    random.fill(cells, RNG::UNIFORM, 0, 1);
    for (int y = 0; y < m.rows; y++)
        for (int x = 0; x < m.cols; x++) {
            // The position within the cell, from 0 to just below 1, weighs the four surrounding
            // random values; cutting the blend at one half gives smooth outlines.
            const float u = float(x % size) / float(size), v = float(y % size) / float(size);
            const float *const a = cells.ptr<float>(y / size) + x / size, *const b =
                                                                              cells.ptr<float>(y / size + 1) + x / size;
            m.at<uchar>(y, x) =
                (a[0] * (1 - u) + a[1] * u) * (1 - v) + (b[0] * (1 - u) + b[1] * u) * v > 0.5f ? 255 : 0;
        }
    return m;
}

}  // namespace

BENCH(components) {
    const Mat src = regions(12);
    Mat labels, stats, centroids;
    measure("connectedComponents, 8", copyOf(src), [&] { connectedComponents(src, labels, 8); });
    measure("connectedComponents, 4", copyOf(src), [&] { connectedComponents(src, labels, 4); });
    measure("connectedComponentsWithStats", copyOf(src),
            [&] { connectedComponentsWithStats(src, labels, stats, centroids); });
}

BENCH(distances) {
    const Mat src = regions(12), wide = regions(240);
    Mat dst;
    const auto run = [&](const char* name, const Mat& m, int type, int maskSize, int depth = KX_32F) {
        measure(name, copyOf(src), [&] { distanceTransform(m, dst, type, maskSize, depth); });
    };
    run("distanceTransform, exact", src, DIST_L2, 0);
    run("distanceTransform, exact, wide regions", wide, DIST_L2, 0);
    run("distanceTransform, L1 8U", src, DIST_L1, 3, KX_8U);
    run("distanceTransform, 3 x 3", src, DIST_L2, 3);
    run("distanceTransform, 5 x 5", src, DIST_L2, 5);
}

BENCH(fills) {
    Mat m = regions(12), labels, stats, centroids;
    const int count = connectedComponentsWithStats(m, labels, stats, centroids);
    // Label 0 is the background, so the search starts from 1.
    int largest = 1;
    for (int i = 1; i < count; i++)
        if (stats.at<int>(i, CC_AREA) > stats.at<int>(largest, CC_AREA)) largest = i;
    // The top row of a region's bounding box holds at least one of its pixels, so the walk to the
    // right ends inside the image.
    Point seed(0, stats.at<int>(largest, CC_TOP));
    while (labels.at<int>(seed) != largest) seed.x++;
    // Flipping the lowest bit alternates between 255 and 254, so successive fills write different
    // values. Both are far enough from the background's 0 that a tolerance of 2 never lets the
    // fill leak.
    int color = 254;
    const auto run = [&](const char* name, double tolerance, int flags) {
        // One byte read and one written for each pixel of the region, not of the image.
        measure(name, 2 * size_t(stats.at<int>(largest, CC_AREA)),
                [&] { floodFill(m, seed, color ^= 1, nullptr, tolerance, tolerance, flags); });
    };
    run("floodFill, equal", 0, 8);
    run("floodFill, similar", 2, 8);
    run("floodFill, like the seed", 2, 8 | FILL_FIXED_RANGE);
}
