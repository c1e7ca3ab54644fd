// Exposures moved over each other.
//
// Whether a pixel is brighter than the median hardly depends on the exposure. The shift under which two images differ
// least in this is found in small versions of them first, and then made exact level by level.
#include <algorithm>
#include <bit>
#include <climits>
#include <cmath>
#include <utility>

#include "core/src/arrays/outputs.hpp"
#include "core/src/numbers/simd.hpp"
#include "imgproc/src/measurement/byte_histogram.hpp"
#include "kestrix2/core/lut.hpp"
#include "kestrix2/imgproc/color.hpp"
#include "kestrix2/imgproc/geometry.hpp"
#include "kestrix2/photo/exposures.hpp"
#include "kestrix2/photo/hal/exposures.hpp"
#include "photo/src/exposures/settings.hpp"

namespace kx {

namespace {

// One more than the value of the middle pixel.
int medianOf(const ByteHistogram& counts, size_t total) {
    const int64 half = static_cast<int64>(total / 2);
    if (half == 0) return 0;
    int median = 0;
    for (int64 sum = 0; sum < half; median++) sum += counts[median];
    return median;
}

// Means of 2 x 2 pixels: single ones would show another pattern after every shift.
Mat halved(const Mat& image) {
    const Size size = image.size() / 2;
    Mat small;
    resize(image(Rect(Point(), size * 2)), small, size, 0, 0, INTER_AREA);
    return small;
}

// How many pixels are below and above a threshold, and not too close to it.
struct Sides {
    int64 below = 0, above = 0;
    int64 smaller() const { return std::min(below, above); }
};
Sides countSides(const ByteHistogram& counts, int threshold, int excluded) {
    Sides sides;
    for (int z = 0; z < std::min(threshold - excluded, 256); z++) sides.below += counts[z];
    for (int z = threshold + std::max(excluded, 0) + 1; z < 256; z++) sides.above += counts[z];
    return sides;
}

// A threshold for each image. Medians that are white or leave little on a side give way to the values that part both
// images best and most alike.
std::pair<int, int> thresholdsOf(const Mat& a, const Mat& b, int excluded) {
    constexpr int white = 232;  // from here on, for noise darkens it
    const ByteHistogram counts[] = {countBytes(a), countBytes(b)};
    std::pair<int, int> best(medianOf(counts[0], a.total()), medianOf(counts[1], b.total()));
    const int64 smaller = std::min(countSides(counts[0], best.first, excluded).smaller(),
                                   countSides(counts[1], best.second, excluded).smaller());
    if (std::max(best.first, best.second) < white && smaller >= static_cast<int64>(a.total() / 8)) return best;

    Sides sides[2][white];
    for (int i = 0; i < 2; i++)
        for (int z = 0; z < white; z++) sides[i][z] = countSides(counts[i], z, excluded);
    int64 most = 0;  // else the medians still show more
    for (int p = 0; p < white; p++)
        for (int q = 0; q < white; q++) {
            const Sides &s = sides[0][p], &t = sides[1][q];
            const int64 value = std::min(s.smaller(), t.smaller()) - 2 * std::abs(s.below - t.below);
            if (value <= most) continue;
            most = value;
            best = {p, q};
        }
    return best;
}

// 1 for pixels below the threshold, 2 for those above it and 0 for those too close to it. Two that belong together
// differ if they make 3.
Mat sidesOf(const Mat& image, int threshold, int excluded) {
    Mat sides(image.size(), KX_8U);
    uchar table[256];
    for (int z = 0; z < 256; z++) table[z] = std::abs(z - threshold) <= excluded ? 0 : z > threshold ? 2 : 1;
    LUT(image, Mat(1, 256, KX_8U, table), sides);
    return sides;
}

// The share of the common pixels that differ when b is moved.
double difference(const Mat& a, const Mat& b, Point shift) {
    using namespace simd;
    const int width = a.cols - std::abs(shift.x), height = a.rows - std::abs(shift.y);
    int64_t count = 0;
    for (int y = 0; y < height; y++) {
        const uchar* const p = a.ptr(y + std::max(shift.y, 0)) + std::max(shift.x, 0);
        const uchar* const q = b.ptr(y + std::max(-shift.y, 0)) + std::max(-shift.x, 0);
        int x = 0;
        for (; x <= width - 32; x += 32)
            count += std::popcount(bits((load<u8x32>(p + x) | load<u8x32>(q + x)) == splat<u8x32>(3)));
        for (; x < width; x++) count += (p[x] | q[x]) == 3;
    }
    return static_cast<double>(count) / (static_cast<double>(width) * height);
}

// The shift near this one under which a and b differ least. None exceeds the bound or half the image, so that all that
// are moved together have something in common.
Point fitted(const Mat& a, const Mat& b, Point shift, int reach, int bound) {
    const auto allowed = [&](int x, int y) { return std::max(x, y) <= bound && 2 * x < a.cols && 2 * y < a.rows; };
    double least = difference(a, b, shift);
    Point around;
    do {  // until it fits: the means of edges may have hidden a pixel's shift from smaller versions
        around = shift;
        for (int dx = -reach; dx <= reach; dx++)
            for (int dy = -reach; dy <= reach; dy++) {
                const Point candidate = around + Point(dx, dy);
                if (candidate == around || !allowed(std::abs(candidate.x), std::abs(candidate.y))) continue;
                const double share = difference(a, b, candidate);
                if (share >= least) continue;
                least = share;
                shift = candidate;
            }
        reach = 1;
    } while (shift != around);
    return shift;
}

// Noise alone makes some shift look better than none: it has to be so by more than chance, the more so the farther it
// leads, and so has its part along each axis. What has not is left out.
Point withoutChance(const Mat& a, const Mat& b, Point shift) {
    const double common = double(a.cols - std::abs(shift.x)) * (a.rows - std::abs(shift.y));
    const double moved = difference(a, b, shift) * common;
    for (const Point simpler : {Point(), Point(0, shift.y), Point(shift.x, 0)}) {
        if (simpler == shift) continue;
        const double count = difference(a, b, simpler) * common;
        const Point part = shift - simpler;
        const int evidence = 3 + std::bit_width(unsigned(std::max(std::abs(part.x), std::abs(part.y))));
        if (count - moved <= evidence * std::sqrt(moved + 1)) return simpler;
    }
    return shift;
}

class AlignMTBImpl final : public WithSettings<AlignMTB> {
public:
    AlignMTBImpl(int maxBits, int excludeRange, bool cut)
        : WithSettings("AlignMTB", {{"max_bits", &maxBits_}, {"exclude_range", &excludeRange_}, {"cut", &cut_}}),
          maxBits_(maxBits),
          excludeRange_(excludeRange),
          cut_(cut) {}

    void process(InputArrayOfArrays src, std::vector<Mat>& dst, InputArray, InputArray) override { process(src, dst); }

    void process(InputArrayOfArrays _src, std::vector<Mat>& dst) override {
        std::vector<Mat> src;
        _src.getMatVector(src);
        checkImageDimensions(src);
        const size_t pivot = src.size() / 2;
        std::vector<Mat> moved(src.size());
        moved[pivot] = src[pivot];
        Mat reference, gray;
        cvtColor(src[pivot], reference, COLOR_RGB_TO_GRAY);
        Point least(0, 0), most(0, 0);
        for (size_t i = 0; i < src.size(); i++) {
            if (i == pivot) continue;
            cvtColor(src[i], gray, COLOR_RGB_TO_GRAY);
            const Point shift = calculateShift(reference, gray);
            shiftMat(src[i], moved[i], shift);
            least = Point(std::min(least.x, shift.x), std::min(least.y, shift.y));
            most = Point(std::max(most.x, shift.x), std::max(most.y, shift.y));
        }
        if (cut_) {
            const Point lost = most - least;
            const Rect common(most, src[0].size() - Size(lost.x, lost.y));
            for (Mat& image : moved) image = image(common);
        }
        for (const Mat& held : dst) saveFromRelease(held, moved[pivot]);
        dst = std::move(moved);
    }

    Point calculateShift(InputArray _img0, InputArray _img1) override {
        const Mat img0 = _img0.getMat(), img1 = _img1.getMat();
        KX_Assert(img0.channels() == 1 && img0.type() == img1.type());
        KX_Assert(img0.size() == img1.size());
        KX_Assert(img0.depth() == KX_8U);

        // Even smaller versions would show too little, or allow no shift.
        const int bound = (1 << std::clamp(maxBits_, 0, 30)) - 1;
        std::vector<Mat> small0{img0}, small1{img1};
        int top = 0;
        for (; std::min(small0[top].rows, small0[top].cols) >= 64 && bound >> top > 1; top++) {
            small0.push_back(halved(small0[top]));
            small1.push_back(halved(small1[top]));
        }
        for (int level = 0; level <= top; level++) {
            // Means of 2 x 2 pixels have half the noise.
            const int excluded = std::clamp(excludeRange_ >> level, -1, 255);
            const auto [threshold0, threshold1] = thresholdsOf(small0[level], small1[level], excluded);
            small0[level] = sidesOf(small0[level], threshold0, excluded);
            small1[level] = sidesOf(small1[level], threshold1, excluded);
        }
        const auto fit = [&](Point shift, int level, int reach) {
            return fitted(small0[level], small1[level], shift, reach, bound >> level);
        };
        // Where a pattern repeats, a shift by some periods more may fit the smallest version best: a near one is
        // followed as well.
        Point shift = fit(Point(), top, 7), near = fit(Point(), top, 1);
        for (int level = top - 1; level >= 0; level--) {
            const bool met = near == shift;
            shift = fit(shift * 2, level, 1);
            near = met ? shift : fit(near * 2, level, 1);
        }
        const Mat &sides0 = small0[0], &sides1 = small1[0];
        if (difference(sides0, sides1, near) <= difference(sides0, sides1, shift)) shift = near;
        return withoutChance(sides0, sides1, shift);
    }

    void shiftMat(InputArray _src, OutputArray dst, const Point by) override {
        const Mat src = _src.getMat();
        const Point shift(std::max(by.x, -INT_MAX), std::max(by.y, -INT_MAX));  // can be negated
        const Size size(src.cols - std::abs(shift.x), src.rows - std::abs(shift.y));
        Mat moved = Mat::zeros(src.size(), src.type());
        const Mat kept = src(Rect(Point(std::max(-shift.x, 0), std::max(-shift.y, 0)), size));
        if (!kept.empty()) kept.copyTo(moved(Rect(Point(std::max(shift.x, 0), std::max(shift.y, 0)), size)));
        moved.copyTo(dst);
    }

    void computeBitmaps(InputArray _img, OutputArray tb, OutputArray eb) override {
        const Mat img = _img.getMat();
        KX_Assert(img.type() == KX_8UC1);
        const int median = medianOf(countBytes(img), img.total());
        uchar above[256], counts[256];
        for (int z = 0; z < 256; z++) {
            above[z] = z > median ? 255 : 0;
            counts[z] = std::abs(z - median) > excludeRange_ ? 255 : 0;
        }
        Mat isAbove;
        LUT(img, Mat(1, 256, KX_8U, above), isAbove);
        LUT(img, Mat(1, 256, KX_8U, counts), eb);
        isAbove.copyTo(tb);
    }

    int getMaxBits() const override { return maxBits_; }
    void setMaxBits(int value) override { maxBits_ = value; }
    int getExcludeRange() const override { return excludeRange_; }
    void setExcludeRange(int value) override { excludeRange_ = value; }
    bool getCut() const override { return cut_; }
    void setCut(bool value) override { cut_ = value; }

private:
    int maxBits_, excludeRange_;
    bool cut_;
};

}  // namespace

Ptr<AlignMTB> createAlignMTB(int max_bits, int exclude_range, bool cut) {
    return std::make_shared<AlignMTBImpl>(max_bits, exclude_range, cut);
}

}  // namespace kx
