// Letters found as connected regions, each in a color of its own, above a map of the distances to them.
#include <iostream>

#include "kestrix2/imgproc.hpp"
#include "picture.hpp"

int main(int argc, char** argv) {
    const std::string folder = argc > 1 ? argv[1] : ".";
    using namespace kx;

    Mat letters = Mat::zeros(140, 520, KX_8U);
    putText(letters, "Kestrix", {20, 105}, FONT_DUPLEX, 4, 255, 14);

    Mat_<int> labels;
    Mat stats, centroids;
    const int count = connectedComponentsWithStats(letters, labels, stats, centroids);
    const Vec3b colors[] = {{60, 40, 30},  // region 0 is the background
                            {80, 90, 240},  {60, 170, 250}, {70, 220, 240}, {100, 200, 90},
                            {210, 190, 60}, {240, 130, 70}, {220, 90, 180}, {170, 120, 250}};
    Mat_<Vec3b> regions(letters.size());
    auto label = labels.begin();
    for (Vec3b& pixel : regions) pixel = colors[*label++ % 9];
    for (int i = 1; i < count; i++) {
        const int* const s = stats.ptr<int>(i);
        rectangle(regions, Rect(s[CC_LEFT], s[CC_TOP], s[CC_WIDTH], s[CC_HEIGHT]), Scalar::all(255));
    }

    // Distances are measured to what is 0: here to the letters. Every ten pixels a line.
    Mat distances, map;
    distanceTransform(letters == 0, distances);
    Mat_<uchar> bands(letters.size());
    auto distance = distances.begin<float>();
    for (uchar& pixel : bands) {
        const float d = *distance++;
        pixel = d == 0 ? 255 : int(d) % 10 == 0 ? 0 : uchar(std::max(220 - 4 * int(d), 20));
    }
    cvtColor(bands, map, COLOR_GRAY_TO_BGR);

    Mat both;
    vconcat(regions, map, both);
    savePicture(folder + "/regions.png", both);
    std::cout << count - 1 << " letters and dots\n";
}
