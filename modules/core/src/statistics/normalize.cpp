// Scaling an array to a norm or a range.
#include <cfloat>

#include "core/src/copying/convert.hpp"
#include "kestrix2/core/convert.hpp"
#include "kestrix2/core/norm.hpp"
#include "kestrix2/core/stat.hpp"

namespace kx {

void normalize(InputArray _src, InputOutputArray _dst, double alpha, double beta, int normType, int dtype,
               InputArray _mask) {
    const Mat src = _src.getMat(), mask = _mask.getMat();
    if (dtype < 0) dtype = _dst.fixedType() ? _dst.depth() : src.depth();
    double scale = 0, shift = 0;
    if (normType == NORM_INF || normType == NORM_L1 || normType == NORM_L2) {
        const double size = norm(src, normType, mask);
        if (size > DBL_EPSILON) scale = alpha / size;
    } else if (normType == NORM_MINMAX) {
        double low = 0, high = 0;
        minMaxIdx(src, &low, &high, nullptr, nullptr, mask);
        const auto [first, last] = std::minmax(alpha, beta);
        if (high - low > DBL_EPSILON) scale = (last - first) * (1 / (high - low));
        shift = std::fma(-low, scale, first);
        if (dtype == KX_32F && suitsFloats(src.depth(), dtype, scale, shift)) {
            scale = static_cast<float>(scale);
            shift = static_cast<float>(first) - static_cast<float>(low * scale);
        }
    } else {
        KX_Error(Error::BadArgument, "Unknown/unsupported norm type");
    }
    if (mask.empty()) return src.convertTo(_dst, dtype, scale, shift);
    Mat scaled;
    src.convertTo(scaled, dtype, scale, shift);
    scaled.copyTo(_dst, mask);
}

}  // namespace kx
