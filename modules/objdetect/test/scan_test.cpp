/*
 * Holds the library's cascade detector to a slow, literal definition of its scan. From a seed,
 * randomCascade builds a cascade and picture an image; PlainScan then does all its work in the
 * constructor and leaves places and weights behind. The test runs the classifier on the same
 * cascade, image and scale factor and compares both lists for equality, so the order of the hits
 * counts too.
 */
#include <cmath>

#include "cascades.hpp"
#include "kestrix2/imgproc.hpp"

using namespace kx;
using namespace kx::test;

namespace {

struct Kind {
    bool patterns, tilted;
    int depth;  // nodes of each tree
    Size window;
};

// Random features, thresholds and leaves. It passes some places of any image that has contrast.
TestCascade randomCascade(const Kind& kind, unsigned seed) {
    // The standard fixes this engine's numbers but not those of its distributions; with plain
    // remainders a seed gives the same cascade with each standard library.
    std::mt19937 random(seed);
    const auto below = [&](int n) { return static_cast<int>(random() % static_cast<unsigned>(n)); };
    // below(2001) yields 0 to 2000, so the result lies between -most and most: 500 with most = 0.1
    // gives -0.05.
    const auto real = [&](float most) { return most * (static_cast<float>(below(2001)) / 1000 - 1); };
    TestCascade c;
    c.lbp = kind.patterns;
    c.window = kind.window;
    const int width = c.window.width, height = c.window.height;
    for (int trees : {3, 6, 9}) {
        TestCascade::Stage stage{-0.3f, {}};
        for (; trees > 0; trees--) {
            TestCascade::Tree tree;
            for (int i = 0; i < kind.depth; i++) {  // each node leads to a leaf and to the next one
                // Entry 2 * i is taken if the node's test holds, entry 2 * i + 1 if not. Positive
                // targets are nodes, the others negated leaves. Depth 3 gives {0, 1}, {-1, 2},
                // {-2, -3}; 0 can mean leaf 0 because no node leads back to the root.
                tree.targets.insert(tree.targets.end(), {-i, i + 1 < kind.depth ? i + 1 : -kind.depth});
                tree.features.push_back(static_cast<int>(c.features.size()));
                tree.thresholds.push_back(real(0.1f));
                // 256 bits, one for each code that the eight comparisons of a pattern can form.
                for (int k = 0; k < 8; k++) tree.sets.push_back(static_cast<int>(random()));

                // At most a third of the window, so three blocks side by side fit and below() gets
                // at least 1: with width 24 and w = 8 the only x is 0.
                int w = 1 + below(width / 3), h = 1 + below(height / 3);
                if (kind.patterns) {
                    c.features.push_back({{{below(width - 3 * w + 1), below(height - 3 * h + 1), w, h}}, {}});
                } else if (kind.tilted && below(2)) {
                    // A turned rectangle reaches from x - h to x + 2 * w across and from y to y +
                    // 2 * w + h down. Hence the halved w, and an x that starts at h.
                    w = (w + 1) / 2;
                    const int x = h + below(width - 2 * w - h + 1), y = below(height - 2 * w - h + 1);
                    c.features.push_back({{{x, y, 2 * w, h}, {x, y, w, h}}, {-1, 2}, true});
                } else {
                    const int x = below(width - 3 * w + 1), y = below(height - h + 1);
                    // Weights times areas cancel, -3 + 2 + 1 here and -3 + 3 in the variant below,
                    // so even brightness adds nothing to a feature.
                    c.features.push_back({{{x, y, 3 * w, h}, {x + w, y, w, h}, {x, y, w, h}}, {-1, 2, 1}});
                    if (below(2)) c.features.back() = {{{x, y, 3 * w, h}, {x + w, y, w, h}}, {-1, 3}};
                }
            }
            for (int i = 0; i <= kind.depth; i++) tree.leaves.push_back(real(1));
            stage.trees.push_back(tree);
        }
        c.stages.push_back(stage);
    }
    return c;
}

// Blots, a flat corner and some noise.
Mat picture(Size size, unsigned seed) {
    Mat image;
    resize(noise({size.height / 5 + 1, size.width / 5 + 1}, KX_8U, seed), image, size);
    addWeighted(image, 0.8, noise({size.height, size.width}, KX_8U, seed + 1), 0.2, 0, image);
    // Windows inside this corner have no spread at all, which exercises the refusal in
    // stagesPassed.
    image(Rect(0, 0, size.width / 3, size.height / 2)) = 90;
    return image;
}

// One place after the other, at every scale.
class PlainScan {
public:
    // Keeps a reference to the cascade, which has to outlive the scan.
    PlainScan(const TestCascade& cascade, const Mat& image, double factor) : c(cascade) {
        const int w = c.window.width, h = c.window.height;
        // Goes on while the enlarged window fits the image. A window of 24 in an image 24 wide
        // gets one scale, as 1.2 would need 29.
        for (double f = 1; std::rint(w * f) <= image.cols && std::rint(h * f) <= image.rows; f *= factor) {
            const float s = static_cast<float>(f);
            const auto round = [](float v) { return static_cast<int>(std::rint(v)); };
            const Size size(round(static_cast<float>(image.cols) / s), round(static_cast<float>(image.rows) / s));
            Mat small;
            resize(image, small, size, 1 / s, 1 / s, INTER_LINEAR_FIXED_POINT);
            integral(small, sums, squares, tilted, KX_32S, KX_64F);

            // Steps of 2 below scale 2, then of 1; with a factor of 1.2 the fifth scale, 2.07, is
            // the first dense one. The counts include the last place that fits: 26 rows and a
            // window of 24 give 3.
            const int step = s < 2 ? 2 : 1, across = size.width + 1 - w, down = size.height + 1 - h;
            for (int y = 0; y < down; y += step)
                for (int x = 0; x < across; x += step) {
                    const size_t passed = stagesPassed(x, y);
                    // Failing the very first stage moves x twice: with step 2, the place after 10
                    // is 14 instead of 12. A refused window does not do this.
                    if (passed == 0) x += step;  // its neighbour is skipped
                    if (passed != c.stages.size()) continue;
                    const auto scaled = [&](int v) { return round(static_cast<float>(v) * s); };
                    // Corner and size are rounded apart and may together pass the edge, hence the
                    // intersection with the image.
                    places.push_back(Rect(scaled(x), scaled(y), scaled(w), scaled(h)) & Rect(Point(), image.size()));
                    // Still the sum of the last stage, left there by stagesPassed.
                    weights.push_back(sum);
                }
        }
    }
    std::vector<Rect> places;
    std::vector<double> weights;

private:
    // Sum over r moved by (x, y), from four corners of an integral image. A turned r has its
    // corners at (x, y), (x - h, y + h), (x + w, y + w) and (x + w - h, y + w + h).
    int over(const Rect& r, int x, int y, bool turned = false) const {
        x += r.x;
        y += r.y;
        const int w = r.width, h = r.height;
        return turned ? tilted(y, x) - tilted(y + h, x - h) - tilted(y + w, x + w) + tilted(y + w + h, x + w - h)
                      : sums(y, x) - sums(y, x + w) - sums(y + h, x) + sums(y + h, x + w);
    }
    // Number of stages passed before the first failure. Also sets factor, which holds() reads, and
    // sum, which the constructor stores.
    size_t stagesPassed(int x, int y) {
        // Differs from 0 and from the number of stages, so the caller neither skips a neighbour
        // nor records a hit.
        constexpr size_t refused = 1000;
        // Contrast is measured without the outermost pixels: 22 x 22 for a window of 24 x 24.
        const int w = c.window.width - 2, h = c.window.height - 2;
        const double total = over({1, 1, w, h}, x, y), area = w * h;
        const double ofSquares = squares(y + 1, x + 1) - squares(y + 1, x + 1 + w) - squares(y + 1 + h, x + 1) +
                                 squares(y + 1 + h, x + 1 + w);
        // This is the variance times area squared, so factor becomes 1 / (area * deviation).
        const double spread = area * ofSquares - total * total;
        factor = static_cast<float>(1 / std::sqrt(spread));
        // area * factor is 1 / deviation, so a deviation of 10 or less is refused. A spread of
        // zero or below is caught first, before its infinite or undefined factor matters. Patterns
        // don't use factor.
        if (!c.lbp && !(spread > 0 && area * factor < 0.1)) return refused;
        for (size_t i = 0; i < c.stages.size(); i++) {
            sum = 0;
            for (const TestCascade::Tree& tree : c.stages[i].trees) {
                int node = 0;
                // The walk starts at 0 and also ends at 0 or below, so the condition has to come
                // after the step.
                do node = tree.targets[2 * node + !holds(tree, node, x, y)];
                while (node > 0);
                sum += tree.leaves[-node];
            }
            // The small tolerance lets a sum pass that misses the threshold by rounding alone.
            if (sum < c.stages[i].threshold - 1e-5f) return i;
        }
        return c.stages.size();
    }
    bool holds(const TestCascade::Tree& tree, int node, int x, int y) const {
        const TestCascade::Feature& f = c.features[tree.features[node]];
        if (!c.lbp) {
            float value = 0;
            for (size_t i = 0; i < f.rects.size(); i++)
                value += f.weights[i] * static_cast<float>(over(f.rects[i], x, y, f.tilted));
            return value * factor < tree.thresholds[node];
        }
        const Rect& r = f.rects[0];
        const auto block = [&](int row, int col) {
            return over({r.x + col * r.width, r.y + row * r.height, r.width, r.height}, x, y);
        };
        int code = 0;
        // Clockwise from the top left block, whose bit is the highest. If it alone reaches the
        // centre the code is 128; equal blocks count as reaching it, so a flat area gives 255.
        for (const Point p : {Point(0, 0), {1, 0}, {2, 0}, {2, 1}, {2, 2}, {1, 2}, {0, 2}, {0, 1}})
            code = 2 * code + (block(p.y, p.x) >= block(1, 1));
        // Code 128 reads bit 0 of word 4, code 255 bit 31 of word 7. Each node owns eight words.
        return unsigned(tree.sets[8 * node + code / 32]) >> code % 32 & 1;
    }

    const TestCascade& c;
    Mat_<int> sums, tilted;
    Mat_<double> squares;
    float factor = 1;
    double sum = 0;
};

}  // namespace

TEST(Cascade, scans_every_scale_as_defined) {
    const struct {
        Kind kind;
        Size image;
    } cases[] = {
        {{false, false, 1, {24, 24}}, {150, 117}}, {{false, true, 1, {30, 27}}, {101, 90}},
        {{false, true, 3, {24, 30}}, {130, 64}},   {{true, false, 1, {24, 24}}, {150, 117}},
        {{true, false, 2, {19, 24}}, {97, 76}},    {{true, false, 1, {24, 24}}, {24, 26}},
    };
    for (const auto& t : cases) {
        size_t found = 0;
        for (unsigned seed = 1; seed <= 4; seed++) {
            TestCascade c = randomCascade(t.kind, seed);
            CascadeClassifier classifier = c.classifier();
            ASSERT_FALSE(classifier.empty());
            const Mat image = picture(t.image, seed);
            const PlainScan expected(c, image, 1.2);
            std::vector<Rect> objects;
            std::vector<int> levels;
            std::vector<double> weights;
            // The factor has to be the one given to PlainScan, and the hits have to come back
            // ungrouped to match its list.
            classifier.detectMultiScale(image, objects, levels, weights, 1.2, 0, 0, {}, {}, true);
            EXPECT_EQ(objects, expected.places) << t.kind.window << seed;
            EXPECT_EQ(weights, expected.weights) << t.kind.window << seed;
            found += objects.size();
        }
        // Two empty lists would be equal as well, so hits are demanded. The image of 24 x 26 is
        // exempt: one scale with rows 0 and 2 allows at most 8 hits over four seeds.
        if (t.image.height > 26) {
            EXPECT_GT(found, 20u) << t.kind.window;
        }
    }
}
