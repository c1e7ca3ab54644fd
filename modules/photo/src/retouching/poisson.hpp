// The image that has given differences between its pixels.
#pragma once

#include <array>

#include "core/src/system/room.hpp"
#include "kestrix2/core/mat.hpp"

namespace kx {

// For all images of one size.
class PoissonSolver {
public:
    // Rows whose values all stay below `faint` may become 0, which takes less time. Free sides are the left, upper,
    // right and lower one; at least one is to be fixed.
    explicit PoissonSolver(Size size, double faint = 0, const std::array<bool, 4>& isFree = {});

    Size size() const { return isTurned_ ? Size(pivots_.rows, length_) : Size(length_, pivots_.rows); }

    // Finds the values whose four neighbours exceed them by v on the whole, and puts them in the place of v. Outside
    // they are 0, but beyond free sides as beside them. For 32F with one channel.
    void solve(Mat& v);

private:
    // A matrix to multiply with: groups of columns, row after row.
    struct Factor {
        int rows, cols;
        LargeVector<float> values;
    };
    template <class F>
    static Factor makeFactor(int rows, int cols, F f);
    static void multiply(const Mat& a, const Factor& b, Mat c, Range range);  // of rows

    int length_, evens_, odds_;  // of a row, and of its symmetric and its other waves; all count as even if none is
    bool isTurned_;
    float scale_;  // of the waves on the way back
    double faint_;
    Factor toEvens_, toOdds_, fromEvens_, fromOdds_;
    Mat pivots_;  // of the equations along each column of waves
    Mat turned_, halves_, waves_;
};

}  // namespace kx
