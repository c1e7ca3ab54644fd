/*
 * Measures detection with a synthetic cascade in an image of smoothed noise, once over all scales
 * and once with sizes held to the 24 x 24 window. Fixed seeds repeat the same input in each run.
 */
#include <algorithm>

#include "bench.hpp"
#include "kestrix2/imgproc/filtering.hpp"
#include "objdetect/test/cascades.hpp"

using namespace kx;
using namespace kx::bench;

BENCH(cascade) {
    Mat image(480, 640, KX_8U);
    RNG(1).fill(image, RNG::UNIFORM, 0, 256);
    GaussianBlur(image, image, Size(15, 15), 0);
    normalize(image, image, 0, 255, NORM_MINMAX);

    // Twelve stages of 3 to 36 questions of two rectangles each; most windows fail the first ones.
    test::TestCascade cascade;
    cascade.window = {24, 24};
    RNG random(7);
    for (int stage = 0; stage < 12; stage++) {
        test::TestCascade::Stage s{float(stage + 1), {}};
        for (int i = 0; i < 3 * (stage + 1); i++) {
            const int x = random.uniform(0, 12), y = random.uniform(0, 12), w = random.uniform(2, 7),
                      h = random.uniform(4, 12);
            const int feature = int(cascade.features.size());
            // The second rectangle is the left half of the first, so weights -1 and 2 give left
            // half minus right half. The farthest right end is 11 + 2 * 6 - 2 = 21, inside the
            // window of 24.
            cascade.features.push_back({{{x, y, 2 * w - 2, h}, {x, y, w - 1, h}}, {-1, 2}});
            s.trees.push_back({{0, -1}, {feature}, {0}, {}, {1, -1}});
        }
        cascade.stages.push_back(s);
    }
    CascadeClassifier classifier = cascade.classifier();
    std::vector<Rect> found;
    measure("cascade: 640 x 480, all scales", copyOf(image), [&] { classifier.detectMultiScale(image, found); });
    measure("cascade: one scale", copyOf(image), [&] {
        classifier.detectMultiScale(image, found, 1.1, 3, 0, {}, {24, 24});
    });
}
