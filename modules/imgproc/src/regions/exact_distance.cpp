// Exact Euclidean distances. A pass up and one down find the distance to the nearest 0 in each column. Along a row the
// result is the lowest of the parabolas that stand on the squares of these.
//
// Where zeros are near, the lowest one is found by trying neighbours farther and farther away, many pixels at once. A
// row in which that takes too long has its lower envelope of parabolas constructed. Both give the same bits: the
// nearest float to the root of a whole number.
#include "imgproc/src/regions/exact_distance.hpp"

#include <cmath>
#include <limits>
#include <vector>

#include "core/src/numbers/simd.hpp"

namespace kx {

namespace {

constexpr int kFarthest = 254;  // neighbour that is tried: the next one's square still fits 16 bits
constexpr int kPadding = kFarthest + 33;
constexpr double kInfinity = 1e15f;  // the square of a distance in a column without zeros

// Finds the distances of 32 pixels at a time from the squares of their columns' distances, which are padded on both
// sides; the largest value stands for more than 255. Returns false if zeros are too far away.
bool tryNeighbours(const uint16_t* squares, float* dst, int width) {
    using namespace simd;
    for (int x = 0; x < width; x += 32) {
        const uint16_t* const s = squares + x;
        u16x16 a = load<u16x16>(s), b = load<u16x16>(s + 16);
        for (int k = 1;; k++) {
            const auto squareOf = [](int i) { return splat<u16x16>(static_cast<uint16_t>(i * i)); };
            if (!any(subSaturated(max(a, b), squareOf(k)))) break;  // what is farther away can't be lower
            if (k > kFarthest) return false;
            for (const int last = k + 1;; k++) {
                a = min(a, addSaturated(min(load<u16x16>(s - k), load<u16x16>(s + k)), squareOf(k)));
                b = min(b, addSaturated(min(load<u16x16>(s + 16 - k), load<u16x16>(s + 16 + k)), squareOf(k)));
                if (k == last) break;
            }
        }
        float roots[32];
        const auto root = [](u16x16 v, float* to) {
            store(to, sqrt(toFloat(as<s32x8>(widenLow(v)))));
            store(to + 8, sqrt(toFloat(as<s32x8>(widenHigh(v)))));
        };
        const bool whole = x + 32 <= width;
        float* const to = whole ? dst + x : roots;
        root(a, to);
        root(b, to + 16);
        if (!whole) std::copy_n(roots, width - x, dst + x);
    }
    return true;
}

// The lower envelope of the parabolas (x - i)^2 + heights[i]. In doubles, as floats don't hold the squares of places
// beyond 4096.
class Envelope {
public:
    explicit Envelope(int width) : squares_(width), halfReciprocals_(width), start_(width + 2), lowest_(width + 1) {
        for (int i = 0; i < width; i++) {
            squares_[i] = static_cast<double>(int64_t(i) * i);
            halfReciprocals_[i] = i > 0 ? 0.5 / i : 0;
        }
    }

    void measure(const double* heights, float* dst, int width) {
        int k = 0;
        lowest_[0] = 0;
        start_[0] = -kInfinity;
        start_[1] = kInfinity;
        for (int x = 1; x < width; x++) {
            const double height = heights[x] + squares_[x];
            double start;  // where this parabola dips below the last one
            for (;; k--) {
                const int p = lowest_[k];
                start = ((height - heights[p]) - squares_[p]) * halfReciprocals_[x - p];
                if (start > start_[k]) break;  // else the last one is nowhere the lowest
            }
            k++;
            lowest_[k] = x;
            start_[k] = start;
            start_[k + 1] = kInfinity;
        }
        k = 0;
        for (int x = 0; x < width; x++) {
            while (start_[k + 1] < x) k++;
            const int p = lowest_[k];
            dst[x] = std::sqrt(static_cast<float>(squares_[std::abs(x - p)] + heights[p]));
        }
    }

private:
    std::vector<double> squares_, halfReciprocals_, start_;
    std::vector<int> lowest_;
};

// From the distances to zeros in a row's columns to those in the next row.
template <class D>
void passOn(const uchar* __restrict src, D* __restrict column, int width) {
    for (int x = 0; x < width; x++) {
        const D next = static_cast<D>(column[x] + (column[x] != std::numeric_limits<D>::max()));
        column[x] = src[x] != 0 ? next : D(0);
    }
}

template <class D>
void nearerSquares(const D* __restrict a, D* __restrict b, uint16_t* __restrict squares, int width) {
    for (int x = 0; x < width; x++) {
        const D d = b[x] = std::min(a[x], b[x]);
        squares[x] = static_cast<uint16_t>(d > 255 ? D(65535) : D(d * d));
    }
}

// D is a type for distances in a column; its largest value stands for none. Those to zeros below wait in the memory of
// the result.
template <class D>
void measure(const Mat& src, const Mat& dst) {
    constexpr D none = std::numeric_limits<D>::max();
    const int width = src.cols;
    const auto result = [&](int y) { return dst.data + y * dst.step[0]; };
    std::vector<D> above(width, none), below(width, none);
    for (int y = src.rows - 1; y >= 0; y--) {
        passOn(src.ptr(y), below.data(), width);
        std::memcpy(result(y), below.data(), width * sizeof(D));
    }

    std::vector<uint16_t> squares(size_t(width) + 2 * kPadding, 65535);
    std::vector<double> heights(width);
    Envelope envelope(width);
    for (int y = 0; y < src.rows; y++) {
        float* const to = reinterpret_cast<float*>(result(y));
        std::memcpy(below.data(), to, width * sizeof(D));
        passOn(src.ptr(y), above.data(), width);
        nearerSquares(above.data(), below.data(), squares.data() + kPadding, width);
        if (tryNeighbours(squares.data() + kPadding, to, width)) continue;
        for (int x = 0; x < width; x++) {
            const double d = below[x];
            heights[x] = below[x] == none ? kInfinity : d * d;
        }
        envelope.measure(heights.data(), to, width);
    }
}

}  // namespace

void trueDistTrans(const Mat& src, const Mat& dst) {
    (src.rows < 65535 ? measure<uint16_t> : measure<uint32_t>)(src, dst);
}

}  // namespace kx
