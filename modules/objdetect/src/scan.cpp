// The window of a cascade is moved over ever smaller copies of the image, to sixteen neighbouring places at a time:
// they share every constant, and what they read from the tables of sums lies side by side.
#include "objdetect/src/scan.hpp"

#include <climits>

#include "core/src/numbers/simd.hpp"
#include "kestrix2/core/error.hpp"
#include "kestrix2/imgproc/geometry.hpp"
#include "kestrix2/imgproc/measurement.hpp"

namespace kx {

using namespace simd;

namespace {

// Places are handled in two vectors of eight lanes; masks have one bit for each place, the lowest
// for the leftmost.
constexpr int kPlaces = 16, kVectors = kPlaces / 8;

// ---- Sums of pixels ----

// The tables of sums, one above the other, with room for the largest copy of the image. They share the length of a row,
// so that the corners of a rectangle are found once. Where places are two columns apart, even columns come before odd
// ones: neighbouring places read neighbouring sums then too.
class Tables {
public:
    // Each half of a row has room to spare, because full vectors are read even where fewer places
    // are left. A width of 101 gives halves of 66 and rows of 132.
    Tables(Size largest, int count) : rows(largest.height), half(largest.width / 2 + kPlaces) {
        const int64 cols = 2 * int64(half);
        // Offsets are plain ints that reach across all tables, so the whole block must be
        // addressable by one. The product is formed in 64 bits to make the check itself valid.
        KX_Assert(cols * rows * count <= INT_MAX);
        sums.create(rows * count, static_cast<int>(cols), KX_32S);
    }

    Mat table(int i, Size size) { return sums(Rect(0, i * rows, size.width, size.height)); }
    void finish(int i, Size size, int apart) {
        if (apart == 1) return;
        // A copy is needed, as the even columns overwrite others that are still to be moved. With
        // an odd width the last pair reads one element past the row, which is what the extra entry
        // is for.
        std::vector<int> row(size.width + 1);
        for (int y = 0; y < size.height; y++) {
            int* const p = sums.ptr<int>(i * rows + y);
            std::copy_n(p, size.width, row.data());
            for (int x = 0; x < (size.width + 1) / 2; x++) {
                p[x] = row[2 * x];
                p[half + x] = row[2 * x + 1];
            }
        }
    }

    // Always a row of the first table; offsets lead from there to the others. Unsigned, so that
    // differences may wrap.
    const unsigned* row(int y) const { return sums.ptr<unsigned>(y); }
    int offset(int i, int x, int y, int apart) const {
        // With halves of 66, column 4 lies at 2 and column 5 at 2 + 66 = 68. Adding a place number
        // p to either moves it by 2p columns, so one offset serves all places.
        return (i * rows + y) * sums.cols + (apart == 1 ? x : x / 2 + x % 2 * half);
    }

private:
    int rows, half;
    Mat sums;
};

// Of a rectangle, from the origin of the window.
struct Corners {
    Corners() = default;
    // A tilted rectangle runs from its top corner w steps down to the right and h steps down to
    // the left, hence the other corners. The order matches the signs in sum().
    Corners(const Tables& tables, int i, const Rect& r, bool tilted, int apart) {
        const auto at = [&](int x, int y) { return tables.offset(i, r.x + x, r.y + y, apart); };
        const int w = r.width, h = r.height;
        offsets[0] = at(0, 0);
        offsets[1] = tilted ? at(-h, h) : at(w, 0);
        offsets[2] = tilted ? at(w, w) : at(0, h);
        offsets[3] = tilted ? at(w - h, w + h) : at(w, h);
    }
    KX_SIMD_INLINE u32x8 sum(const unsigned* origin) const {  // modulo 2^32, as the tables are
        const auto at = [&](int i) { return load<u32x8>(origin + offsets[i]); };
        // The corner values may have wrapped, but the result is right as long as the rectangle's
        // own sum fits into 32 bits.
        return at(0) - at(1) - at(2) + at(3);
    }

    int offsets[4] = {};
};

// ---- What the nodes of a cascade ask ----

class HaarWindows {
public:
    // What eight neighbouring places share: where their sums begin, and the factor that evens out
    // their contrast.
    struct Places {
        const unsigned* origin;
        f32x8 scale;
    };

    HaarWindows(const CascadeDescription& cascade_, Size largest)
        : cascade(cascade_),
          tilted(std::any_of(cascade.haarFeatures.begin(), cascade.haarFeatures.end(),
                             [](const CascadeDescription::HaarFeature& f) { return f.tilted; })),
          tables(largest, tilted ? 3 : 2),
          questions(cascade.nodes.size()) {}

    void setImage(const Mat& image, int apart) {
        // Tables of sums have one more row and column than the image.
        const Size size(image.cols + 1, image.rows + 1);
        Mat sums = tables.table(0, size), squares = tables.table(1, size);
        if (tilted) {
            Mat triangles = tables.table(2, size);
            integral(image, sums, squares, triangles, KX_32S, KX_32S);
        } else {
            integral(image, sums, squares, KX_32S, KX_32S);
        }
        for (int i = 0; i < (tilted ? 3 : 2); i++) tables.finish(i, size, apart);
        // The offsets depend on the step between places and the fixed row length, not on the size
        // of the image, so they hold for all scales with the same step.
        if (apart == questionsApart) return;

        questionsApart = apart;
        // Contrast is measured without the outermost pixels: a window of 24 x 24 gives 22 x 22, an
        // area of 484.
        const Rect inner(1, 1, cascade.window.width - 2, cascade.window.height - 2);
        area = inner.area();
        innerSum = Corners(tables, 0, inner, false, apart);
        innerSquares = Corners(tables, 1, inner, false, apart);
        for (size_t i = 0; i < questions.size(); i++) {
            const CascadeDescription::HaarFeature& f = cascade.haarFeatures[cascade.nodes[i].featureIndex];
            questions[i].threshold = cascade.nodes[i].threshold;
            for (int k = 0; k < 3; k++) {
                // Tilted features read the third table, which exists only if some feature is
                // tilted.
                questions[i].rects[k] = Corners(tables, f.tilted ? 2 : 0, f.rects[k], f.tilted, apart);
                questions[i].weights[k] = f.weights[k];
            }
        }
    }

    // The places with enough contrast: a standard deviation above 10.
    unsigned moveTo(int place, int y, Places& places) const {
        const unsigned* const origin = places.origin = tables.row(y) + place;
        const s32x8 sum = as<s32x8>(innerSum.sum(origin));
        // Flipping the top bit makes an unsigned number fit a signed conversion. The 2^31 is added
        // again in double, so sums of squares above that limit stay right.
        const s32x8 squares = as<s32x8>(innerSquares.sum(origin) ^ splat<u32x8>(1u << 31));  // less 2^31
        const f64x4 all = splat<f64x4>(area), one = splat<f64x4>(1);
        // The area times the sum of squares less the square of the sum, which is the squared
        // product of area and standard deviation.
        const auto spread = [&](f64x4 s, f64x4 q) { return all * (q + splat<f64x4>(0x1p31)) - s * s; };
        const f64x4 low = spread(toDoubleLow(sum), toDoubleLow(squares));
        const f64x4 high = spread(toDoubleHigh(sum), toDoubleHigh(squares));
        // One over area times deviation. Multiplied with a feature, it makes the answer
        // independent of brightness range and window size.
        places.scale = toFloat(one / sqrt(low), one / sqrt(high));
        // Area times scale is one over the deviation: 20 gives 0.05 and is enough, 5 gives 0.2 and
        // is not. A flat place has a spread of 0 and no usable scale, so it is ruled out
        // separately.
        const auto enough = [&](f64x4 v, f64x4 s) { return bits((v > f64x4{}) & (all * s < splat<f64x4>(0.1))); };
        return enough(low, toDoubleLow(places.scale)) | enough(high, toDoubleHigh(places.scale)) << 4;
    }

    KX_SIMD_INLINE s32x8 goesLeft(size_t node, const Places& places) const {
        const Question& q = questions[node];
        const auto part = [&](int i) KX_INLINED {
            return splat<f32x8>(q.weights[i]) * toFloat(as<s32x8>(q.rects[i].sum(places.origin)));
        };
        f32x8 value = part(0) + part(1);
        // Many features have just two rectangles; a weight of zero marks the third as absent and
        // saves four loads.
        if (q.weights[2] != 0) value += part(2);
        return value * places.scale < splat<f32x8>(q.threshold);
    }

private:
    // All that a node needs in one place, copied from its feature, so that asking it follows no
    // further indices.
    struct Question {
        Corners rects[3];
        float weights[3];
        float threshold;
    };

    const CascadeDescription& cascade;
    // Must be declared before the tables, whose number depends on it.
    bool tilted;
    Tables tables;
    double area = 0;
    Corners innerSum, innerSquares;
    std::vector<Question> questions;  // by node
    // The step for which the offsets were computed. Zero matches none, so the first image always
    // computes them.
    int questionsApart = 0;
};

// A bit for each of the eight blocks around one that is at least as bright: the number of a category.
class PatternWindows {
public:
    struct Places {
        const unsigned* origin;
    };

    PatternWindows(const CascadeDescription& cascade_, Size largest)
        : cascade(cascade_), tables(largest, 1), grids(cascade.blocks.size()), sets(cascade.nodes.size()) {
        // Each node gets a full set of 256 bits. Words the cascade doesn't have stay zero, and
        // their categories go right.
        for (size_t i = 0; i < sets.size(); i++)
            std::copy_n(cascade.subsets.data() + i * cascade.subsetWords, std::min(cascade.subsetWords, 8),
                        sets[i].words);
    }

    void setImage(const Mat& image, int apart) {
        const Size size(image.cols + 1, image.rows + 1);
        Mat sums = tables.table(0, size);
        integral(image, sums, KX_32S);
        tables.finish(0, size, apart);
        for (size_t i = 0; i < grids.size(); i++) {
            const Rect& r = cascade.blocks[i];
            // The 4 x 4 corners of the 3 x 3 blocks, row by row: number 6 is in column 2 and row
            // 1.
            for (int k = 0; k < 16; k++)
                grids[i].offsets[k] = tables.offset(0, r.x + k % 4 * r.width, r.y + k / 4 * r.height, apart);
        }
    }

    unsigned moveTo(int place, int y, Places& places) const {
        places.origin = tables.row(y) + place;
        // Comparing blocks needs no contrast, so all eight places take part.
        return 255;
    }

    KX_SIMD_INLINE s32x8 goesLeft(size_t node, const Places& places) const {
        const int* const o = grids[cascade.nodes[node].featureIndex].offsets;
        const auto block = [&](int i) {
            const auto at = [&](int k) { return load<u32x8>(places.origin + o[k]); };
            // A block is named by its upper left corner in the grid, so 5 is the middle one.
            return as<s32x8>(at(i) - at(i + 1) - at(i + 4) + at(i + 5));
        };
        const s32x8 middle = block(5);
        // A true comparison is -1 in each lane, so subtracting it sets the lowest bit. The first
        // block ends up in bit 7: if only it and the last are bright, the pattern is 129.
        u32x8 pattern = {};
        for (const int i : {0, 1, 2, 6, 10, 9, 8, 4})  // clockwise
            pattern = (pattern << 1) - as<u32x8>(block(i) >= middle);
        // The upper three bits choose the word and the lower five the bit in it: 129 is bit 1 of
        // word 4. A set bit leads to the left.
        const u32x8 word = as<u32x8>(permute(load<f32x8>(sets[node].words), pattern >> 5));
        return as<s32x8>((word >> (pattern & splat<u32x8>(31)) & splat<u32x8>(1)) != u32x8{});
    }

private:
    struct Grid {
        int offsets[16];
    };
    struct Set {
        int words[8] = {};
    };

    const CascadeDescription& cascade;
    Tables tables;
    std::vector<Grid> grids;
    std::vector<Set> sets;
};

// ---- Stages ----

// Runs the stages at neighbouring places.
template <class Windows>
class Stages {
public:
    Stages(const CascadeDescription& cascade_, const Windows& windows_)
        : cascade(cascade_), windows(windows_), stumps(cascade.nodes.size()) {
        size_t node = 0;
        const float* leaves = cascade.leaves.data();
        // Nodes and leaves lie tree after tree. With sizes 1 and 3 the second tree has nodes 1 to
        // 3 and leaves 2 to 5.
        for (const int size : cascade.treeSizes) {
            if (size == 1) stumps[node] = {leaves[0], leaves[1]};  // wherever its targets lead
            node += size;
            leaves += size + 1;
        }
    }

    // Which of the places from `place` on pass, out of `inside`. After one that fails the first stage the next is
    // skipped, also when that one is the first of the next call: `skip` is carried along.
    unsigned passing(int place, int y, unsigned inside, bool& skip) {
        typename Windows::Places at[kVectors];
        unsigned places = 0;
        unrolled<kVectors>([&](auto v) KX_INLINED { places |= windows.moveTo(place + 8 * v, y, at[v]) << 8 * v; });
        // Lanes beyond the end of the row are computed like the others and only masked out.
        places &= inside;

        size_t node = 0;
        const float* leaves = cascade.leaves.data();
        // The first stage runs even when no place is left, since that is where `skip` is renewed.
        // Otherwise a skip left over from the last call would hit a place further on.
        for (size_t i = 0; i < cascade.stages.size() && (places || i == 0); i++) {
            const CascadeDescription::Stage& stage = cascade.stages[i];
            f64x4 sum[2 * kVectors] = {};
            const auto add = [&](int v, f32x8 leaf) KX_INLINED {
                sum[2 * v] += toDoubleLow(leaf);
                sum[2 * v + 1] += toDoubleHigh(leaf);
            };
            if (cascade.stumps) {
                for (const size_t end = node + stage.treeCount; node < end; node++) {
                    // Both leaves are at hand and each lane picks one, so there is no branch.
                    const f32x8 left = splat<f32x8>(stumps[node].left), right = splat<f32x8>(stumps[node].right);
                    unrolled<kVectors>([&](auto v)
                                           KX_INLINED { add(v, select(windows.goesLeft(node, at[v]), left, right)); });
                }
            } else {
                for (int k = 0; k < stage.treeCount; k++) {
                    const int size = cascade.treeSizes[stage.firstTree + k];
                    // Only places still in the running walk through the tree; the others add 0.
                    unrolled<kVectors>(
                        [&](auto v) KX_INLINED { add(v, leavesOf(node, size, leaves, at[v], places >> 8 * v & 255)); });
                    node += size;
                    leaves += size + 1;
                }
            }
            unsigned failed = 0;
            unrolled<2 * kVectors>([&](auto v) KX_INLINED {
                failed |= bits(sum[v] < splat<f64x4>(stage.threshold)) << 4 * v;
                // Each stage overwrites the sums, so those of the last remain. They mean something
                // only for the places that pass.
                store(sums + 4 * v, sum[v]);
            });
            // Places without contrast or outside the row have not failed a stage and cause no
            // skip.
            failed &= places;
            if (i == 0) {
                unsigned skipped = skip;
                // A skipped place causes no further skip even if it would have failed. If places
                // 0, 1 and 2 fail, 0 skips 1, and 2 skips 3.
                for (unsigned f = failed & ~skipped; f;) {
                    const unsigned first = f & -f;
                    skipped |= first << 1;
                    f &= ~(first | first << 1);
                }
                places &= ~skipped;
                // A failure at the last of the sixteen places sets the bit above them, which
                // belongs to the next call.
                skip = skipped >> kPlaces & 1;
            }
            places &= ~failed;
        }
        return places;
    }

    double sums[kPlaces];  // of the last stage

private:
    struct Stump {
        float left, right;
    };

    // Each place goes its own way, but a node is asked for all of them.
    f32x8 leavesOf(size_t node, int size, const float* leaves, const typename Windows::Places& at, unsigned places) {
        constexpr unsigned unknown = ~0u;
        // An answer has eight bits at most and can't be mistaken for the mark of an unasked node.
        answers.assign(size, unknown);
        float result[8] = {};
        for (; places; places &= places - 1) {
            const int place = __builtin_ctz(places);
            int target = 0;
            // The root has number 0, which as a target would mean the first leaf, so the test
            // comes only after the first step. Target 2 is a node, target -2 is leaf 2.
            do {
                if (answers[target] == unknown) answers[target] = bits(windows.goesLeft(node + target, at));
                const CascadeDescription::Node& n = cascade.nodes[node + target];
                target = answers[target] >> place & 1 ? n.left : n.right;
            } while (target > 0);
            result[place] = leaves[-target];
        }
        return load<f32x8>(result);
    }

    const CascadeDescription& cascade;
    const Windows& windows;
    std::vector<Stump> stumps;      // by node, of trees that have no other
    // Kept between calls so that its memory is reused.
    std::vector<unsigned> answers;  // of a tree, by node: a bit for each place
};

template <class Windows>
Hits scanBy(const CascadeDescription& cascade, const Mat& image, const std::vector<float>& scales) {
    const auto sizeAt = [&](float s) { return Size(kxRound(image.cols / s), kxRound(image.rows / s)); };
    // The first scale must be the smallest, as it gives the largest copy, for which the tables are
    // made. The list must not be empty.
    const Size window = cascade.window, largest = sizeAt(scales[0]);
    // How many positions a window has along a side: 77 for 24 in 100, none if it doesn't fit.
    const auto steps = [](int length, int part) { return std::max(length + 1 - part, 0); };
    Hits hits;

    Windows windows(cascade, Size(largest.width + 1, largest.height + 1));
    Stages<Windows> stages(cascade, windows);
    Mat smaller;
    for (const float s : scales) {
        // Below scale 2 every other row and column is looked at. In the image that is still less
        // than 4 pixels; above it the step is one pixel of the copy.
        const int apart = s < 2 ? 2 : 1;
        const Size size = sizeAt(s), found = scaled(window, s);
        // Always made from the image itself, so that blur doesn't add up from copy to copy.
        resize(image, smaller, size, 1 / s, 1 / s, INTER_LINEAR_FIXED_POINT);
        windows.setImage(smaller, apart);

        // Rounded up, so that the last even column counts: 77 positions make 39 places.
        const int places = (steps(size.width, window.width) + apart - 1) / apart;
        const int height = steps(size.height, window.height);
        for (int y = 0; y < height; y += apart) {
            // A failure at the end of a row says nothing about the start of the next.
            bool skip = false;
            for (int place = 0; place < places; place += kPlaces) {
                // Of 39 places the third call has 7 left and gets the mask 127.
                const unsigned inside = (1u << std::min(places - place, kPlaces)) - 1;
                unsigned passing = stages.passing(place, y, inside, skip);
                for (; passing; passing &= passing - 1) {
                    // Back from place to pixel: place 19 with step 2 is column 38 of the copy, and
                    // at scale 1.5 column 57 of the image.
                    const int i = __builtin_ctz(passing), x = (place + i) * apart;
                    hits.objects.emplace_back(kxRound(x * s), kxRound(y * s), found.width, found.height);
                    // Taken now, because the next call overwrites the sums. Objects and sums keep
                    // the same order.
                    hits.sums.push_back(stages.sums[i]);
                }
            }
        }
    }
    return hits;
}

}  // namespace

Hits scan(const CascadeDescription& cascade, const Mat& image, const std::vector<float>& scales) {
    // Chosen once for the whole scan, so that the inner loops are compiled for one kind of
    // feature.
    return cascade.featureType == CascadeDescription::HAAR ? scanBy<HaarWindows>(cascade, image, scales)
                                                           : scanBy<PatternWindows>(cascade, image, scales);
}

}  // namespace kx
