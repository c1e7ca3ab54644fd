// Weights that follow a Gaussian, and smoothing by them.
#include <cfloat>

#include "core/src/arrays/outputs.hpp"
#include "core/src/numbers/elementary.hpp"
#include "imgproc/src/filters/fixed_smoothing.hpp"
#include "imgproc/src/filters/kernel.hpp"
#include "kestrix2/imgproc/filtering.hpp"

namespace kx {

namespace {

// The usual short kernels: not quite Gaussian, but exact in few bits.
const float* smallKernel(int n, double sigma) {
    // Row n / 2 holds the n weights, followed by zeros that aren't read. Each row adds up to 1 and
    // is whole in 256ths: the second one is 64, 128, 64.
    static constexpr float kernels[4][7] = {{1},
                                            {0.25f, 0.5f, 0.25f},
                                            {0.0625f, 0.25f, 0.375f, 0.25f, 0.0625f},
                                            {0.03125f, 0.109375f, 0.21875f, 0.28125f, 0.21875f, 0.109375f, 0.03125f}};
    return sigma <= 0 && n % 2 == 1 && n <= 7 ? kernels[n / 2] : nullptr;
}

template <class T>
void fillKernel(Mat& kernel, double sigma) {
    const int n = kernel.rows;
    T* const weights = kernel.ptr<T>();
    const float* const small = smallKernel(n, sigma);
    // Must follow the lookup above, which needs the sigma as given. NaN is replaced too. Nine
    // weights without a sigma get (4 - 1) * 0.3 + 0.8 = 1.7.
    if (!(sigma > 0)) sigma = std::fma((n - 1) * 0.5 - 1, 0.3, 0.8);
    const double scale = -0.5 / std::max(sigma * sigma, DBL_MIN);  // finite, so that the middle one stays 1
    double sum = 0;
    for (int i = 0; i < n; i++) {
        // The distance from the middle, which lies between two weights if n is even: four stand at
        // -1.5, -0.5, 0.5 and 1.5.
        const double x = i - (n - 1) * 0.5;
        weights[i] = static_cast<T>(small ? small[i] : math::exp(scale * x * x));
        // Adds the weight as stored, already rounded to T, so that the scaling below fits what is
        // really there.
        sum = sum + weights[i];
    }
    // Only an even n gets here, as an odd one has a middle weight of 1. So n is at least 2 and
    // both indices exist.
    if (sum < DBL_MIN) {  // no weight has a middle of its own, and the nearest two vanish too
        weights[n / 2 - 1] = weights[n / 2] = T(0.5);
        sum = 1;
    }
    for (int i = 0; i < n; i++) weights[i] = static_cast<T>(weights[i] * (1 / sum));
}

// `n` must be odd: where averageInBytes rounds running sums, it gives the remainder to a single
// middle weight.
FixedKernel fixedKernel(int n, double sigma) {
    return tapsOf<int>(averageInBytes(getGaussianKernel(n, sigma, KX_64F)));
}

// Reaches 3 sigmas to either side for bytes, 4 for other depths; the last bit makes the size odd.
// For 8U and a sigma of 1.5, 1.5 * 3 * 2 + 1 = 10 becomes 11.
int sizeFor(double sigma, int depth) { return kxRound(sigma * (depth == KX_8U ? 3 : 4) * 2 + 1) | 1; }

}  // namespace

Mat getGaussianKernel(int n, double sigma, int ktype) {
    KX_Assert(n > 0);
    KX_Assert(n <= 1 << 28);  // 2 GB
    KX_Assert(ktype == KX_32F || ktype == KX_64F);
    Mat kernel(n, 1, ktype);
    (ktype == KX_32F ? fillKernel<float> : fillKernel<double>)(kernel, sigma);
    return kernel;
}

void GaussianBlur(InputArray _src, OutputArray _dst, Size ksize, double sigmaX, double sigmaY, int borderType) {
    const Mat src = _src.getMat();
    KX_Assert(src.dims <= 2);
    const int depth = src.depth();
    // Unless the border is constant, all that lies beyond a single row or column repeats it, and
    // averaging equal values changes nothing. The whole image counts, so a one-row view of a
    // higher image is still smoothed down its columns.
    if ((borderType & ~BORDER_ISOLATED) != BORDER_CONSTANT) {
        const Size whole = WholeImage(src, borderType).size;
        if (whole.height == 1) ksize.height = 1;
        if (whole.width == 1) ksize.width = 1;
    }
    if (ksize == Size(1, 1)) return _src.copyTo(_dst);

    // Comes before the sizes are derived, as a missing height depends on this sigma.
    if (!(sigmaY > 0)) sigmaY = sigmaX;
    if (sigmaX > 0 && ksize.width <= 0) ksize.width = sizeFor(sigmaX, depth);
    if (sigmaY > 0 && ksize.height <= 0) ksize.height = sizeFor(sigmaY, depth);
    // Fails for even sizes, and for a direction that has neither a size nor a sigma to derive it
    // from.
    KX_AssertIn("createGaussianKernels",
                ksize.width > 0 && ksize.width % 2 == 1 && ksize.height > 0 && ksize.height % 2 == 1);
    KX_Assert(std::max(ksize.width, ksize.height) <= 1 << 20);  // rows with their borders must fit into memory
    sigmaX = std::max(sigmaX, 0.);
    sigmaY = std::max(sigmaY, 0.);
    const bool sameKernel =
        ksize.width == ksize.height && std::abs(sigmaX - sigmaY) < std::numeric_limits<double>::epsilon();

    // These depths are filtered with floating-point weights: 32F for 16U, for example, and 64F for
    // 64F.
    if (depth != KX_8U) {
        const Mat kernelX = getGaussianKernel(ksize.width, sigmaX, std::max(depth, KX_32F));
        const Mat kernelY = sameKernel ? kernelX : getGaussianKernel(ksize.height, sigmaY, std::max(depth, KX_32F));
        return sepFilter2D(src, _dst, depth, kernelX, kernelY, Point(-1, -1), 0, borderType);
    }
    if (src.empty()) return _src.copyTo(_dst);
    const FixedKernel kernelX = fixedKernel(ksize.width, sigmaX);
    const FixedKernel kernelY = sameKernel ? kernelX : fixedKernel(ksize.height, sigmaY);
    PaddedRows rows(src, ksize, Point(ksize.width / 2, ksize.height / 2), borderType);
    Mat dst = createOutput(_dst, src.rows, src.cols, src.type(), {&rows.source});
    rows.forParts(dst, [&](const PaddedRows& part, Mat& out) { smoothFixed(part, out, kernelX, kernelY); });
}

}  // namespace kx
