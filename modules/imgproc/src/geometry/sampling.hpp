// Pixels from between the pixels of an image: the road that `remap` and every warp take.
//
// Whoever warps tells for each output pixel the place in the source that it comes from.
#pragma once

#include <algorithm>

#include "core/src/arrays/outputs.hpp"
#include "imgproc/src/geometry/places.hpp"
#include "kestrix2/core/copy.hpp"
#include "kestrix2/core/memory.hpp"

namespace kx {

// What is asked of a source, in the name of `remap`. `dst` is the size of the result.
void requireSampling(const Mat& src, Size dst, int interpolation, int borderType);

class Sampler;
using SampleFunc = void (*)(const Sampler&, const Place*, const ushort*, int, uchar*);

// Finds pixels of an image by one kind of interpolation, with one border. The image must outlive it.
class Sampler {
public:
    Sampler(const Mat& src, int interpolation, int borderType, const Scalar& borderValue);

    // Writes n pixels. Those that a transparent border leaves out stay as they are.
    void operator()(const Place* places, const ushort* fractions, int n, uchar* dst) const;

    const uchar* at(int x, int y) const { return data + y * step + x * elemSize; }

    const uchar* data;
    size_t step, elemSize;
    int width, height, channels;
    int borderType;
    bool takesFractions;                                       // else the places are those of the nearest pixels
    SampleFunc kernel, general;                                // the latter takes any place in any image
    SampleFunc copy;                                           // takes whole pixels
    alignas(double) uchar border[KX_CN_MAX * sizeof(double)];  // the pixel of a constant border
};

// The kernels that interpolate between bytes of this image in vectors, or between other numbers, if there are any.
SampleFunc byteSampler(const Sampler& sampler, int interpolation);
SampleFunc floatSampler(const Sampler& sampler, int depth, int interpolation);

// Gently sloping rows of bytes from an image of one channel, interpolated as a Sampler does it: the most frequent turn,
// at twice the speed.
//
// Places are sums of a term of the column and one of the row, in 1/1024 pixel. Of neighbours it is enough to know the
// last 16 bits of these: where eight of them begin is computed once.
class GentleSlope {
public:
    static constexpr int length = 64;

    // For a matrix and its terms x, y, x, y ... of the columns.
    GentleSlope(const Sampler& sampler, const double* m, const int* columns, int width);
    explicit operator bool() const { return width_ > 0; }

    // Writes `length` pixels from column `left` on, a multiple of that. If they are none of this kind, it returns
    // false.
    bool sample(int left, int x0, int y0, uchar* dst) const;

private:
    const Sampler& s_;
    int width_ = 0;
    AutoBuffer<ushort> x_, y_;
    AutoBuffer<int> cornerX_, cornerY_;
};

// An output for pixels from a Sampler: what a transparent border leaves out of a new array is 0.
Mat createSampled(OutputArray dst, Size size, int type, int borderType, Inputs inputs);

// Calls f(x, y, n) for stretches of the rows of an output, up to `most` pixels long. They come block by block, so that
// source pixels are still in the cache when the next row needs them.
constexpr int longestStretch = 1024;
template <class F>
void forStretches(Size size, int most, F f) {
    constexpr int rows = 64;
    for (int top = 0; top < size.height; top += rows)
        for (int x = 0; x < size.width; x += most)
            for (int y = top; y < std::min(top + rows, size.height); y++) f(x, y, std::min(most, size.width - x));
}

}  // namespace kx
