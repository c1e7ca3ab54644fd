// Scaling an array to a norm or a range.
#include <algorithm>
#include <cfloat>

#include "core/src/arrays/outputs.hpp"
#include "core/src/arrays/rows.hpp"
#include "core/src/copying/convert.hpp"
#include "kestrix2/core/arithm.hpp"
#include "kestrix2/core/convert.hpp"
#include "kestrix2/core/norm.hpp"
#include "kestrix2/core/stat.hpp"

namespace kx {

namespace {

// Maps the values of an array linearly, so that its norm becomes alpha or its extremes land on the
// ends of a range. normalize derives one scale and one shift from the values that the mask selects
// and passes them to convertTo. For a range and depths from KX_32S on, it first sends both
// extremes through the same conversion. If rounding carries one of them outside, scaleWithin
// converts instead and clamps what it wrote.
struct Bounds {
    double low, high;
};

// What `convertTo` makes of two values, without the arrays that would take longer than a small image.
Bounds convertBounds(const Bounds& bounds, int sdepth, int ddepth, double scale, double shift) {
    Bounds source, scaled, result;
    double params[] = {scale, shift};
    const auto convert = [&](BinaryFunc f, const Bounds& from, Bounds& to) {
        // One row of two elements. The bytes of a Bounds have room for two values of up to eight
        // bytes, so `source` and `scaled` hold other types in them and can't be read as doubles.
        f(reinterpret_cast<const uchar*>(&from), 0, nullptr, 0, reinterpret_cast<uchar*>(&to), 0, 2, 1, params);
    };
    convert(getConvertFunc(KX_64F, sdepth), bounds, source);
    convert(chooseConvertFunc(sdepth, ddepth, scale, shift), source, scaled);
    convert(getConvertFunc(ddepth, KX_64F), scaled, result);
    return result;
}

// Scales and shifts as `convertTo` does. What rounding carries beyond the bounds returns to them.
template <class D>
void scaleWithin(const Bounds& bounds, Mat src, OutputArray _dst, double scale, double shift) {
    const int cn = src.channels(), depth = DataType<D>::depth;
    const BinaryFunc convert = chooseScaleFunc(src.depth(), depth, scale, shift);
    // The bounds are rounded to D as well: for int an upper bound of 2.6 lets 3 pass. std::clamp
    // needs low <= high, which holds because normalize sorts alpha and beta.
    const D low = saturate_cast<D>(bounds.low), high = saturate_cast<D>(bounds.high);
    const Mat dst = createOutput(_dst, src, KX_MAKETYPE(depth, cn), {&src});
    double params[] = {scale, shift};
    constexpr bool isWhole = std::is_integral_v<D>;  // how halves are rounded depends on where a row ends
    forJoinedRuns<1>(
        isWhole ? INT_MAX : 4096 / cn, isWhole ? 1 : INT_MAX,
        [&](auto p, int len, int) {
            convert(p[0], 0, nullptr, 0, p[1], 0, len * cn, 1, params);
            D* const values = reinterpret_cast<D*>(p[1]);
            for (int i = 0; i < len * cn; i++) values[i] = std::clamp(values[i], low, high);
        },
        src, dst);
}

void scaleWithin(const Bounds& bounds, const Mat& src, OutputArray dst, int depth, double scale, double shift) {
    if (depth == KX_32S) return scaleWithin<int>(bounds, src, dst, scale, shift);
    if (depth == KX_64F) return scaleWithin<double>(bounds, src, dst, scale, shift);
    if (depth == KX_32F) return scaleWithin<float>(bounds, src, dst, scale, shift);
    // Other depths are clamped as floats, then converted without a scale.
    Mat floats;
    scaleWithin<float>(bounds, src, floats, scale, shift);
    floats.convertTo(dst, depth);
}

}  // namespace

void normalize(InputArray _src, InputOutputArray _dst, double alpha, double beta, int normType, int dtype,
               InputArray _mask) {
    Mat src = _src.getMat();
    const Mat mask = _mask.getMat();
    if (dtype < 0) dtype = _dst.fixedType() ? _dst.depth() : src.depth();
    const int depth = KX_MAT_DEPTH(dtype);
    // A scale left at 0 makes the result constant: 0 for a norm, the lower bound for a range.
    double scale = 0, shift = 0;
    const Bounds to{std::min(alpha, beta), std::max(alpha, beta)};
    bool isWithin = true;
    if (normType == NORM_INF || normType == NORM_L1 || normType == NORM_L2) {
        const double size = norm(src, normType, mask);
        if (size > DBL_EPSILON) scale = alpha / size;
    } else if (normType == NORM_MINMAX) {
        double low = 0, high = 0;
        minMaxIdx(src, &low, &high, nullptr, nullptr, mask);
        const double range = high - low;
        const double largest = std::max(std::abs(low), std::abs(high));
        // Small values may have a small range, but what rounding makes of a constant is none. For tiny ones no scale is
        // finite.
        if (range > DBL_EPSILON * std::clamp(64 * largest, 1e-280, 1.)) scale = (to.high - to.low) * (1 / range);
        // With values from 1000 to 1001 the range 1 is below 10.01, so the differences 0 to 1 are
        // scaled instead. From here on the source depth is KX_64F.
        if (scale != 0 && range < 0.01 * largest) {  // the shift would cost digits
            Mat differences;
            subtract(src, low, differences, noArray(), KX_64F);
            src = differences;
            low = 0;
            high = range;
        }
        // Takes `low` to the lower bound: 50 to 150 scaled to 0 to 1 gives scale 0.01 and shift
        // -0.5.
        shift = std::fma(-low, scale, to.low);
        if (dtype == KX_32F && suitsFloats(src.depth(), dtype, scale, shift)) {
            scale = static_cast<float>(scale);
            // Computed anew, since the shift above belongs to the scale before it was rounded.
            shift = static_cast<float>(to.low) - static_cast<float>(low * scale);
        }
        if (scale != 0 && depth >= KX_32S) {
            // The scale is not negative here, so the two extremes stand for all values between
            // them.
            const Bounds ends = convertBounds({low, high}, src.depth(), depth, scale, shift);
            isWithin = ends.low >= to.low && ends.high <= to.high;
        }
    } else {
        KX_Error(Error::BadArgument, "Unknown/unsupported norm type");
    }
    const auto convert = [&](OutputArray dst) {
        isWithin ? src.convertTo(dst, dtype, scale, shift) : scaleWithin(to, src, dst, depth, scale, shift);
    };
    if (mask.empty()) return convert(_dst);
    // Elements outside the mask are scaled too, but only into this temporary.
    Mat scaled;
    convert(scaled);
    scaled.copyTo(_dst, mask);
}

}  // namespace kx
