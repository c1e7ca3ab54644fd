// One rectangle for each object out of the many that a detector reports around it.
#pragma once

#include <algorithm>
#include <cmath>
#include <vector>

#include "kestrix2/core/types.hpp"

namespace kx {

// Whether two rectangles are of similar place and size: no side is farther from its counterpart than `eps` times the
// mean of the smaller width and the smaller height.
struct SimilarRects {
    explicit SimilarRects(double eps_) : eps(eps_) {}
    bool operator()(const Rect& a, const Rect& b) const {
        const double delta = eps * (double(std::min(a.width, b.width)) + std::min(a.height, b.height)) * 0.5;
        const auto isNear = [delta](double p, double q) { return std::abs(p - q) <= delta; };
        return isNear(a.x, b.x) && isNear(a.y, b.y) && isNear(double(a.x) + a.width, double(b.x) + b.width) &&
               isNear(double(a.y) + a.height, double(b.y) + b.height);
    }

    double eps;
};

// Replaces rectangles of similar place and size by their mean, and drops groups of `groupThreshold` or fewer, as well
// as those within a larger group. `eps` is the tolerance relative to the size. A threshold of 0 changes nothing.
//
// `weights` receives the number of rectangles in each group. Reject levels and level weights, one for each rectangle,
// are replaced by the highest level in each group and its largest weight.
KX_API void groupRectangles(std::vector<Rect>& rectList, int groupThreshold, double eps = 0.2);
KX_API void groupRectangles(std::vector<Rect>& rectList, std::vector<int>& weights, int groupThreshold,
                            double eps = 0.2);
KX_API void groupRectangles(std::vector<Rect>& rectList, std::vector<int>& rejectLevels,
                            std::vector<double>& levelWeights, int groupThreshold, double eps = 0.2);
KX_API void groupRectangles(std::vector<Rect>& rectList, int groupThreshold, double eps, std::vector<int>* weights,
                            std::vector<double>* levelWeights);

// For weighted rectangles at several scales: moves each to where they are densest, and keeps the places with a density
// above the threshold. `winDetSize` is the size at scale 1. `foundScales` stays as given: the scale of a result is its
// width over `winDetSize.width`.
KX_API void groupRectangles_meanshift(std::vector<Rect>& rectList, std::vector<double>& foundWeights,
                                      std::vector<double>& foundScales, double detectThreshold, Size winDetSize);

// Cuts rectangles at the borders of an image of this size and drops those outside, with their entries in `a` and `b`,
// which may be null.
KX_API void clipObjects(Size size, std::vector<Rect>& objects, std::vector<int>* a, std::vector<double>* b);

}  // namespace kx
