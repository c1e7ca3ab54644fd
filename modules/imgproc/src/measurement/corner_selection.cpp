// The strongest corners, apart from each other.
#include <algorithm>
#include <bit>
#include <cmath>
#include <cstdint>
#include <vector>

#include "core/src/numbers/simd.hpp"
#include "core/src/system/room.hpp"
#include "kestrix2/core/saturate.hpp"
#include "kestrix2/core/stat.hpp"
#include "kestrix2/imgproc/measurement.hpp"

namespace kx {

namespace {

struct Candidate {
    bool operator<(const Candidate& other) const {  // the best first; of equals, the last one in the image
        if (strength != other.strength) return strength > other.strength;
        return y != other.y ? y > other.y : x > other.x;
    }

    float strength;
    int x, y;
};

// Whether the strength in the middle one of three rows exceeds the threshold and is the largest of 3x3 neighbours. What
// doesn't exceed it counts as 0.
bool isLargest(const float* const (&rows)[3], int x, float threshold) {
    const float v = rows[1][x];
    if (!(v > threshold) || v == 0) return false;
    bool largest = true;
    for (const float* const row : rows)
        for (int i = x - 1; i <= x + 1; i++) largest &= v >= (row[i] > threshold ? row[i] : 0);
    return largest;
}

// The outermost rows and columns have no corners.
LargeVector<Candidate> findCandidates(const Mat& strength, const Mat& mask, float threshold) {
    using namespace simd;
    LargeVector<Candidate> found;
    const f32x8 thresholds = splat<f32x8>(threshold);
    const int last = strength.cols - 1;
    for (int y = 1; y < strength.rows - 1; y++) {
        const float* const rows[] = {strength.ptr<float>(y - 1), strength.ptr<float>(y), strength.ptr<float>(y + 1)};
        for (int x = 1; x < last; x += 8) {
            uint32_t possible = (1u << std::min(last - x, 8)) - 1;
            if (x <= last - 8) {
                const f32x8 v = load<f32x8>(rows[1] + x);
                s32x8 largest = v > thresholds;
                if (!any(largest)) continue;
                for (const float* const row : rows)
                    for (int i = -1; i <= 1; i++) largest &= ~(v < load<f32x8>(row + x + i));
                possible = bits(largest);
            }
            for (; possible; possible &= possible - 1) {
                const int at = x + std::countr_zero(possible);
                if (isLargest(rows, at, threshold) && (mask.empty() || mask.at<uchar>(y, at)))
                    found.push_back({rows[1][at], at, y});
            }
        }
    }
    return found;
}

// Corners taken so far, by the squares of a grid: only those of nine squares can be too near.
class Neighbourhood {
public:
    Neighbourhood(Size image, double minDistance)
        : squaredDistance_(minDistance * minDistance),
          side_(std::min(kxRound(minDistance), std::max(image.width, image.height))),
          width_((image.width - 1) / side_ + 1),
          height_((image.height - 1) / side_ + 1),
          latest_(size_t(width_) * height_, -1) {}

    // Whether there is room for a corner, which is then taken.
    bool take(const Candidate& c) {
        const int column = c.x / side_, row = c.y / side_;
        for (int i = std::max(row - 1, 0); i <= std::min(row + 1, height_ - 1); i++)
            for (int j = std::max(column - 1, 0); j <= std::min(column + 1, width_ - 1); j++)
                for (int k = latest_[size_t(i) * width_ + j]; k >= 0; k = corners_[k].before) {
                    const float dx = c.x - corners_[k].x, dy = c.y - corners_[k].y;
                    if (squaredDistance_ > std::fma(dx, dx, dy * dy)) return false;
                }
        int& latest = latest_[size_t(row) * width_ + column];
        corners_.push_back({static_cast<float>(c.x), static_cast<float>(c.y), latest});
        latest = static_cast<int>(corners_.size()) - 1;
        return true;
    }

private:
    struct Corner {
        float x, y;
        int before;  // in the same square
    };

    double squaredDistance_;
    int side_, width_, height_;
    std::vector<int> latest_;
    std::vector<Corner> corners_;
};

}  // namespace

void goodFeaturesToTrack(InputArray _image, OutputArray _corners, int maxCorners, double qualityLevel,
                         double minDistance, InputArray _mask, int blockSize, int gradientSize, bool useHarrisDetector,
                         double k) {
    KX_Assert(qualityLevel > 0 && minDistance >= 0 && maxCorners >= 0);
    KX_Assert(_mask.empty() || (_mask.type() == KX_8UC1 && _mask.sameSize(_image)));
    const Mat image = _image.getMat(), mask = _mask.getMat();
    if (image.empty()) return _corners.release();

    Mat strength;
    if (useHarrisDetector)
        cornerHarris(image, strength, blockSize, gradientSize, k, BORDER_REFLECT_101);
    else
        cornerMinEigenVal(image, strength, blockSize, gradientSize, BORDER_REFLECT_101);
    double strongest = 0;
    minMaxLoc(strength, nullptr, &strongest, nullptr, nullptr, mask);
    LargeVector<Candidate> candidates = findCandidates(strength, mask, static_cast<float>(strongest * qualityLevel));

    std::vector<Point2f> corners;
    const bool anywhere = minDistance <= 1;  // different pixels are that far apart
    Neighbourhood taken(anywhere ? Size(1, 1) : image.size(), std::max(minDistance, 1.));
    // Where only some are wanted, the best are put in order first, and further ones if these lie too near each other.
    const ptrdiff_t wanted = maxCorners > 0 ? maxCorners : PTRDIFF_MAX;
    auto ordered = candidates.begin();
    for (auto c = ordered; c != candidates.end() && std::ssize(corners) < wanted; ++c) {
        if (c == ordered) {
            ordered += std::min(std::max(wanted, c - candidates.begin()), candidates.end() - c);
            if (ordered != candidates.end()) std::nth_element(c, ordered, candidates.end());
            std::sort(c, ordered);
        }
        if (anywhere || taken.take(*c)) corners.emplace_back(c->x, c->y);
    }
    if (corners.empty()) return _corners.release();
    Mat(corners).convertTo(_corners, _corners.fixedType() ? _corners.type() : KX_32F);
}

void goodFeaturesToTrack(InputArray image, OutputArray corners, int maxCorners, double qualityLevel, double minDistance,
                         InputArray mask, int blockSize, bool useHarrisDetector, double k) {
    goodFeaturesToTrack(image, corners, maxCorners, qualityLevel, minDistance, mask, blockSize, 3, useHarrisDetector,
                        k);
}

}  // namespace kx
