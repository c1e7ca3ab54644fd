// Exposures moved over each other.
//
// Whether a pixel is brighter than the median hardly depends on the exposure. The shift under which two images differ
// least in this is found in small versions of them first, and then made exact level by level.
#include <algorithm>
#include <bit>
#include <climits>
#include <cmath>

#include "core/src/arrays/outputs.hpp"
#include "core/src/numbers/elementary.hpp"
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
int medianOf(const Mat& image) {
    const ByteHistogram counts = countBytes(image);
    const int64 half = static_cast<int64>(image.total() / 2);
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

// 1 for pixels below the median, 2 for those above it and 0 for those too close to it. Two that belong together differ
// if they make 3.
Mat sidesOf(const Mat& image, int excluded) {
    Mat sides(image.size(), KX_8U);
    const int median = medianOf(image);
    uchar table[256];
    for (int z = 0; z < 256; z++) table[z] = std::abs(z - median) <= excluded ? 0 : z > median ? 2 : 1;
    LUT(image, Mat(1, 256, KX_8U, table), sides);
    return sides;
}

// How many pixels differ when b is moved.
int64_t differences(const Mat& a, const Mat& b, Point shift) {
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
    return count;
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
            KX_Assert(!common.empty());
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

        const double longer = std::max({img0.rows, img0.cols, 1});
        int top = std::min(std::max(maxBits_, 0) - 1, static_cast<int>(math::log(longer) / math::log(2.)) - 1);
        // An image of which no two rows or columns were left could not be moved.
        const int shorter = std::min(img0.rows, img0.cols);
        if (top > 0 && shorter >> top < 2)
            while (top > 0 && shorter >> top < 16) top--;

        std::vector<Mat> small0{img0}, small1{img1};
        for (int level = 0; level < top; level++) {
            small0.push_back(halved(small0.back()));
            small1.push_back(halved(small1.back()));
        }
        Point shift(0, 0);
        Mat sides0, sides1;
        int64_t least = 0;
        for (int level = top; level >= 0; level--) {
            sides0 = sidesOf(small0[level], excludeRange_);
            sides1 = sidesOf(small1[level], excludeRange_);
            shift = shift * 2;
            least = differences(sides0, sides1, shift);
            Point around;
            do {  // in the end until it fits: the means of edges may have hidden a pixel's shift from small versions
                around = shift;
                for (int dx = -1; dx <= 1; dx++)
                    for (int dy = -1; dy <= 1; dy++) {
                        const Point candidate = around + Point(dx, dy);
                        const bool overlap = std::abs(candidate.x) < sides0.cols && std::abs(candidate.y) < sides0.rows;
                        if (!overlap || candidate == around) continue;
                        const int64_t count = differences(sides0, sides1, candidate);
                        if (count >= least) continue;
                        least = count;
                        shift = candidate;
                    }
            } while (level == 0 && shift != around);
        }
        // Noise alone makes some shift look better than none: it has to be so by more than chance, the more so the
        // farther it leads, and so has its part along each axis.
        const auto common = [&](Point p) {
            return double(sides0.cols - std::abs(p.x)) * (sides0.rows - std::abs(p.y));
        };
        const auto moved = static_cast<double>(least);
        for (const Point simpler : {Point(), Point(0, shift.y), Point(shift.x, 0)}) {
            if (simpler == shift) continue;
            const double count = differences(sides0, sides1, simpler) * common(shift) / common(simpler);
            const Point part = shift - simpler;
            const int evidence = 3 + std::bit_width(unsigned(std::max(std::abs(part.x), std::abs(part.y))));
            if (count - moved <= evidence * std::sqrt(moved + 1)) return simpler;
        }
        return shift;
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
        const int median = medianOf(img);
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
