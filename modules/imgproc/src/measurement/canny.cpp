// Edges by their gradients: pixels that exceed both neighbours across the edge, traced from strong ones to weak ones.
//
// One pass makes a row of derivatives and magnitudes and then decides on the row above it. Directions and magnitudes
// are integers and every decision is exact.
#include <cmath>

#include "core/src/arrays/outputs.hpp"
#include "core/src/numbers/row_loops.hpp"
#include "core/src/numbers/simd.hpp"
#include "imgproc/src/measurement/edge_map.hpp"
#include "kestrix2/core/saturate.hpp"
#include "kestrix2/imgproc/filtering.hpp"
#include "kestrix2/imgproc/measurement.hpp"

namespace kx {

namespace {

using namespace simd;

// Where gradients come from: rows of derivatives, of one or several channels.
class Derivatives {
public:
    Derivatives(const Mat& dx, const Mat& dy) : dx_(dx), dy_(dy) {}
    Derivatives(const Mat& image, int aperture) {
        if (aperture == 3 || aperture == -1) {
            image_ = image;
            corner_ = aperture == 3 ? 1 : 3;
            middle_ = aperture == 3 ? 2 : 10;
            sums_.resize(2 * size_t(image.cols + 2) * image.channels());
        } else {
            const double scale = aperture == 7 ? 1 / 16. : 1;
            Sobel(image, dx_, KX_16S, 1, 0, aperture, scale, 0, BORDER_REPLICATE | BORDER_ISOLATED);
            Sobel(image, dy_, KX_16S, 0, 1, aperture, scale, 0, BORDER_REPLICATE | BORDER_ISOLATED);
        }
    }

    Size size() const { return image_.empty() ? dx_.size() : image_.size(); }
    int channels() const { return image_.empty() ? dx_.channels() : image_.channels(); }

    void read(int y, short* dx, short* dy) {
        const int cn = channels(), n = size().width * cn;
        if (image_.empty()) {
            std::copy_n(dx_.ptr<short>(y), n, dx);
            std::copy_n(dy_.ptr<short>(y), n, dy);
            return;
        }
        const uchar *const above = image_.ptr(std::max(y - 1, 0)), *const row = image_.ptr(y),
                           *const below = image_.ptr(std::min(y + 1, image_.rows - 1));
        short *const smooth = sums_.data() + cn, *const difference = smooth + n + 2 * cn;
        forValues(0, n, [=, corner = corner_, middle = middle_](int i) {
            smooth[i] = static_cast<short>(corner * (above[i] + below[i]) + middle * row[i]);
            difference[i] = static_cast<short>(below[i] - above[i]);
        });
        for (short* const sums : {smooth, difference}) {
            std::copy_n(sums, cn, sums - cn);
            std::copy_n(sums + n - cn, cn, sums + n);
        }
        forValues(0, n, [=, corner = corner_, middle = middle_](int i) {
            dx[i] = static_cast<short>(smooth[i + cn] - smooth[i - cn]);
            dy[i] = static_cast<short>(corner * (difference[i - cn] + difference[i + cn]) + middle * difference[i]);
        });
    }

private:
    Mat image_, dx_, dy_;
    short corner_, middle_;  // weights of the kernel
    std::vector<short> sums_;
};

// The length of a gradient: the sum of both parts, or the sum of their squares. Sums fit 16 bits if `Length` does.
template <class Length, bool squared>
Length lengthOf(int dx, int dy) {
    if constexpr (squared)
        return static_cast<Length>(std::min(unsigned(dx * dx) + unsigned(dy * dy), unsigned(INT_MAX)));
    return static_cast<Length>(std::abs(dx) + std::abs(dy));
}

// Takes the gradient of each pixel from the channel where it is longest, the first one of equals. CN is the number of
// channels, or 0 for any.
template <int CN, class Length, bool squared>
void takeLongest(const short* u, const short* v, int channels, int width, Length* length, short* dx, short* dy) {
    const int cn = CN ? CN : channels;
    forValues(0, width, [=](int x) {
        short longestU = u[x * cn], longestV = v[x * cn];
        Length longest = lengthOf<Length, squared>(longestU, longestV);
        for (int c = 1; c < cn; c++) {
            const short nextU = u[x * cn + c], nextV = v[x * cn + c];
            const Length next = lengthOf<Length, squared>(nextU, nextV);
            longestU = next > longest ? nextU : longestU;
            longestV = next > longest ? nextV : longestV;
            longest = std::max(longest, next);
        }
        length[x] = longest;
        dx[x] = longestU;
        dy[x] = longestV;
    });
}

template <class V>
struct Sectors {
    Mask<typename V::Lane> horizontal, vertical, falling;
};

// Whether a gradient points within 22.5 degrees of an axis: the tangent is 13573 / 2^15. Else whether x and y have
// opposite signs.
KX_SIMD_INLINE Sectors<s16x16> sectorsOf(const short* dx, const short* dy, s16x16) {
    const s16x16 u = load<s16x16>(dx), v = load<s16x16>(dy), x = abs(u), y = abs(v);
    const s16x16 bound = mulHigh(x + x, splat<s16x16>(13573)), farBound = bound + x + x;
    return {y <= bound, y > farBound, (u ^ v) < s16x16{}};
}
KX_SIMD_INLINE Sectors<s32x8> sectorsOf(const short* dx, const short* dy, s32x8) {
    const s32x8 u = loadAs<s32x8>(dx), v = loadAs<s32x8>(dy);
    const u32x8 x = as<u32x8>(abs(u)), y = as<u32x8>(abs(v)) << 15, bound = x * splat<u32x8>(13573);
    const s32x8 horizontal = y < bound;
    const s32x8 vertical = y > bound + (x << 16);
    return {horizontal, vertical, (u ^ v) < s32x8{}};
}

// Decides on a row from its lengths and those of its neighbours. Behind the ends of the rows lie zeros.
template <class Length>
void suppress(const Length* above, const Length* row, const Length* below, const short* dx, const short* dy, int width,
              Length low_, Length high_, uint64_t* strong, uint64_t* weak) {
    using V = simd::Vec<Length>;
    const V low = splat<V>(low_), high = splat<V>(high_);
    for (int x = 0; x < width; x += 64) {
        uint64_t edges = 0, exceeding = 0;
        for (int i = 0; i < 64; i += V::lanes) {
            const Length *const a = above + x + i, *const r = row + x + i, *const b = below + x + i;
            const V length = load<V>(r);
            if (!any(length > low)) continue;
            const Sectors<V> sector = sectorsOf(dx + x + i, dy + x + i, V());
            const V first =
                select(sector.horizontal, load<V>(r - 1),
                       select(sector.vertical, load<V>(a), select(sector.falling, load<V>(a + 1), load<V>(a - 1))));
            const V second =
                select(sector.horizontal, load<V>(r + 1),
                       select(sector.vertical, load<V>(b), select(sector.falling, load<V>(b - 1), load<V>(b + 1))));
            // Of two equal lengths the first one stays. On a diagonal other pixels lie between, and a run of equal ones
            // keeps its second: without it an edge would vanish, with the first it would be thick. Where those between
            // are no longer than half, both stay: they are the sides of a thin line.
            const V before = max(load<V>(a), select(sector.falling, load<V>(r + 1), load<V>(r - 1)));
            const V between = max(load<V>(b), select(sector.falling, load<V>(r - 1), load<V>(r + 1)));
            const auto alongAxis = sector.horizontal | sector.vertical;
            const auto farSide = ~alongAxis & (length - before >= before);
            const auto firstOfTwo = length > between + (before == length);
            const V rival = max(first + farSide, second + (alongAxis | firstOfTwo));
            edges |= uint64_t(bits((length > rival) & (length > low))) << i;
            exceeding |= uint64_t(bits(length > high)) << i;
        }
        strong[x / 64] = edges & exceeding;
        weak[x / 64] = edges & ~exceeding;
    }
}

template <class Length, bool squared>
void findEdges(Derivatives& derivatives, int low, int high, EdgeMap& map) {
    const Size size = derivatives.size();
    const int cn = derivatives.channels(), width = size.width;
    constexpr int margin = 64;  // for whole words of the map
    const size_t pitch = size_t(width) + 2 * margin;
    std::vector<Length> lengths(3 * pitch);
    std::vector<short> gradients(4 * pitch), allChannels(cn > 1 ? 2 * size_t(width) * cn : 0);
    const auto lengthRow = [&](int y) { return &lengths[(y + 3) % 3 * pitch + margin]; };
    const auto gradientRow = [&](int y) { return &gradients[(y + 2) % 2 * 2 * pitch]; };

    for (int y = 0; y <= size.height; y++) {
        Length* const length = lengthRow(y);
        if (y < size.height) {
            short *const dx = gradientRow(y), *const dy = dx + pitch;
            if (cn == 1) {
                derivatives.read(y, dx, dy);
                forValues(0, width, [=](int x) { length[x] = lengthOf<Length, squared>(dx[x], dy[x]); });
            } else {
                short *const u = allChannels.data(), *const v = u + size_t(width) * cn;
                derivatives.read(y, u, v);
                const auto take = cn == 3   ? takeLongest<3, Length, squared>
                                  : cn == 4 ? takeLongest<4, Length, squared>
                                            : takeLongest<0, Length, squared>;
                take(u, v, cn, width, length, dx, dy);
            }
        } else {
            std::fill_n(length, width, Length(0));
        }
        if (y == 0) continue;
        const short* const dx = gradientRow(y - 1);
        suppress(lengthRow(y - 2), lengthRow(y - 1), length, dx, dx + pitch, width, static_cast<Length>(low),
                 static_cast<Length>(high), map.strong(y - 1), map.weak(y - 1));
    }
}

void traceEdges(Derivatives& derivatives, Mat& dst, double low, double high, bool squared, bool short_) {
    if (low > high) std::swap(low, high);
    if (squared)
        for (double* const t : {&low, &high}) {
            *t = std::min(*t, 32767.);
            if (*t > 0) *t *= *t;
        }
    const int from = std::max(kxFloor(low), 0), to = std::max(kxFloor(high), 0);
    EdgeMap map(dst.size());
    if (squared) {
        findEdges<int, true>(derivatives, from, to, map);
    } else if (short_) {
        findEdges<short, false>(derivatives, std::min(from, SHRT_MAX), std::min(to, SHRT_MAX), map);
    } else {
        findEdges<int, false>(derivatives, from, to, map);
    }
    map.connect();
    map.write(dst);
}

}  // namespace

void Canny(InputArray _src, OutputArray _dst, double threshold1, double threshold2, int apertureSize, bool L2gradient) {
    KX_Assert(_src.depth() == KX_8U);
    KX_Check(_dst.getObj() != _src.getObj() || _src.type() == KX_8UC1,
             "(_dst.getObj() != _src.getObj() || _src.type() == KX_8UC1) && "
             "\"Inplace parameters are not supported\"");
    // The highest bit of the aperture may ask for true lengths too, as it does for callers from C.
    if (!L2gradient) {
        L2gradient = apertureSize < 0;
        apertureSize &= INT_MAX;
    }
    KX_Require(apertureSize == 3 || apertureSize == 5 || apertureSize == 7 || apertureSize == -1, Error::BadFlag,
               "Aperture size should be odd between 3 and 7");
    Mat src = _src.getMat();
    KX_Assert(src.dims <= 2);
    Mat dst = createOutput(_dst, src, KX_8U, {&src});
    if (src.empty()) return;
    const double scale = apertureSize == 7 ? 1 / 16. : 1;
    Derivatives derivatives(src, apertureSize);
    traceEdges(derivatives, dst, threshold1 * scale, threshold2 * scale, L2gradient, true);
}

void Canny(InputArray _dx, InputArray _dy, OutputArray _dst, double threshold1, double threshold2, bool L2gradient) {
    KX_Assert(_dx.dims() == 2);
    KX_Assert(_dx.type() == KX_16SC1 || _dx.type() == KX_16SC3);
    KX_Assert(_dy.type() == _dx.type());
    KX_Assert(_dx.sameSize(_dy));
    Mat dx = _dx.getMat(), dy = _dy.getMat();
    Mat dst = createOutput(_dst, dx, KX_8U, {&dx, &dy});
    if (dx.empty()) return;
    Derivatives derivatives(dx, dy);
    traceEdges(derivatives, dst, threshold1, threshold2, L2gradient, false);
}

}  // namespace kx
