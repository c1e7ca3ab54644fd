// Images put together from gradients: those of the destination outside a mask, and inside it those of a patch.
#include <cmath>

#include "core/src/arrays/outputs.hpp"
#include "core/src/numbers/elementary.hpp"
#include "kestrix2/core/arithm.hpp"
#include "kestrix2/core/channels.hpp"
#include "kestrix2/core/mathfuncs.hpp"
#include "kestrix2/imgproc/color.hpp"
#include "kestrix2/imgproc/measurement.hpp"
#include "kestrix2/imgproc/morphology.hpp"
#include "kestrix2/photo/hal/cloning.hpp"
#include "kestrix2/photo/retouching.hpp"
#include "photo/src/retouching/poisson.hpp"

namespace kx {

namespace {

// How much the pixels of a row are below their neighbours, `right` columns on in another row or the same one.
template <class T>
void compareRow(const T* own, const T* other, int channels, int width, int right, float factor, float* out) {
    const auto compare = [=](int i, int neighbour) {
        out[i] = factor * (static_cast<float>(other[neighbour]) - static_cast<float>(own[i]));
    };
    // The edge column that has no neighbour on that side is left out here. With width 5 and right
    // 1, pixels 0 to 3 are compared with the next one and pixel 4 is left for the loop below.
    const int first = right < 0, last = width - (right > 0), shift = right * channels;
    for (int i = first * channels; i < last * channels; i++) compare(i, i + shift);
    // The edge takes the neighbour on its other side: width 5 and right 1 give edge 4 and mirrored
    // 3. In a row of one pixel the clamp leads back to column 0.
    const int edge = right < 0 ? 0 : width - 1, mirrored = std::clamp(edge - right, 0, width - 1);
    for (int c = 0; c < channels && right != 0; c++) compare(edge * channels + c, mirrored * channels + c);
}

// The same for an image, mirrored at its border.
void compare(const Mat& _src, Mat& _dst, int down, int right, float factor) {
    KX_Assert(_src.dims <= 2 && !_src.empty());
    Mat src = _src;
    // compareRow is used for bytes and floats here, so other depths become float first. As src is
    // a header of its own, the caller's image keeps its type.
    if (src.depth() != KX_8U && src.depth() != KX_32F) src.convertTo(src, KX_32F);
    const int last = src.rows - 1, cn = src.channels();
    Mat dst = createOutput(_dst, src.rows, src.cols, KX_32FC(cn), {&src});
    for (int y = 0; y <= last; y++) {
        const bool isInside = y + down >= 0 && y + down <= last;
        // Beyond the first or last row, the row on the other side steps in: with down 1, the last
        // row is compared with the one before it. The clamp keeps an image of one row within
        // bounds.
        const int other = std::clamp(isInside ? y + down : y - down, 0, last);
        if (src.depth() == KX_8U)
            compareRow(src.ptr(y), src.ptr(other), cn, src.cols, right, factor, dst.ptr<float>(y));
        else
            compareRow(src.ptr<float>(y), src.ptr<float>(other), cn, src.cols, right, factor, dst.ptr<float>(y));
    }
}

// Gradients need three channels, because arrayProduct insists on them. A one-channel image is
// compared once and its plane repeated three times; with other channel counts the gradient stays
// untouched.
void findGradient(const Mat& img, Mat& gradient, int down, int right) {
    if (img.channels() == 3) compare(img, gradient, down, right, 1);
    if (img.channels() == 1) {
        Mat plane;
        compare(img, plane, down, right, 1);
        merge(std::vector<Mat>(3, plane), gradient);
    }
}

// There is one value for each pixel between the two border pixels: size 5 gives 1.414, 0 and
// -1.414. solve derives the inner size from these counts. The size must be at least 2, which
// initVariables asserts, or the count would wrap around.
std::vector<float> eigenvalues(int size) {
    std::vector<float> values(size - 2);
    for (size_t i = 0; i < values.size(); i++)
        values[i] = 2 * static_cast<float>(math::cos(M_PI / (size - 1) * static_cast<double>(i + 1)));
    return values;
}

// Every wave, value by value.
Mat sineMatrix(int n) {
    // The matrix is symmetric, and multiplied by itself it gives (n + 1) / 2 times the identity.
    // The scales in dst rest on that.
    Mat sines(n, n, KX_32F);
    for (int y = 0; y < n; y++)
        for (int x = 0; x < n; x++)
            sines.at<float>(y, x) = static_cast<float>(math::sin(M_PI / (n + 1) * (y + 1) * (x + 1)));
    return sines;
}

}  // namespace

void Cloning::computeGradientX(const Mat& img, Mat& gx) { findGradient(img, gx, 0, 1); }
void Cloning::computeGradientY(const Mat& img, Mat& gy) { findGradient(img, gy, 1, 0); }
// The factor -1 turns the comparison with the pixel before into own minus previous. Applied to
// forward differences it gives second differences: 10, 14, 20 has the gradient 4, 6, -6, and in
// the middle 6 - 4 = 2, which is 10 + 20 - 2 * 14.
void Cloning::computeLaplacianX(const Mat& img, Mat& lap) { compare(img, lap, 0, -1, -1); }
void Cloning::computeLaplacianY(const Mat& img, Mat& lap) { compare(img, lap, -1, 0, -1); }

void Cloning::initVariables(const Mat& destination, const Mat& mask) {
    KX_Assert(destination.rows > 1 && destination.cols > 1);
    for (Mat* gradient : {&destGradX, &destGradY, &patchGradX, &patchGradY})
        gradient->create(destination.size(), KX_32FC3);
    maskWeight.create(mask.size(), KX_32F);
    outsideWeight.create(mask.size(), KX_32F);
    eigenX = eigenvalues(destination.cols);
    eigenY = eigenvalues(destination.rows);
    // The solver is kept between images of one size and dropped when the size without the
    // one-pixel border changes; poisson or solve then makes a new one.
    if (solver && solver->size() != destination.size() - Size(2, 2)) solver.reset();
}

// Has to come first in every cloning method: it fills the gradients and maskWeight, which the
// method then changes in place before evaluate uses them up.
void Cloning::computeDerivatives(const Mat& destination, const Mat& patch, const Mat& _mask) {
    KX_Assert(destination.dims <= 2 && patch.dims <= 2);
    KX_Assert(destination.type() == KX_8UC3);
    KX_Assert(patch.type() == KX_8UC3 || patch.type() == KX_8UC1);
    KX_Check(_mask.type() == KX_8UC1, "mask.type() == KX_8UC1");
    KX_Check(patch.size() == destination.size() && _mask.size() == destination.size(),
             "patch.size() == destination.size() && mask.size() == destination.size()");
    initVariables(destination, _mask);
    computeGradientX(destination, destGradX);
    computeGradientY(destination, destGradY);
    computeGradientX(patch, patchGradX);
    computeGradientY(patch, patchGradY);
    Mat mask = _mask;  // the caller's own pixels
    // Three rounds with a 3 x 3 square take three pixels off the rim of the mask. The result lands
    // in the caller's mask, which evaluate inverts later, so both weights stem from the same
    // shrunken mask. A caller who needs the mask again has to pass a copy.
    erode(mask, mask, Mat::ones(3, 3, KX_8U), Point(-1, -1), 3);
    // Values between 0 and 255 become partial weights: 51 gives 0.2 here and, inverted to 204, 0.8
    // in outsideWeight, so the two add up to 1.
    mask.convertTo(maskWeight, KX_32F, 1 / 255.);
}

// The header is passed by value but shares its pixels, so the caller's gradient changes. The
// factors are given blue first, in the order of the channels.
void Cloning::scalarProduct(Mat mat, float r, float g, float b) { multiply(mat, Scalar(b, g, r), mat); }

void Cloning::arrayProduct(const Mat& lhs, const Mat& rhs, Mat& result) const {
    KX_Assert(lhs.type() == KX_32FC3 && rhs.type() == KX_32FC1 && lhs.dims <= 2 && lhs.size == rhs.size);
    // Callers pass the same matrix as lhs and result, so the inputs get headers of their own
    // before the output is created. Working in place is possible because each value depends only
    // on its own old value and weight.
    Mat image = lhs, weights = rhs, product = createOutput(result, image, KX_32FC3, {&image, &weights});
    for (int y = 0; y < product.rows; y++) {
        const float *const from = image.ptr<float>(y), *const weight = weights.ptr<float>(y);
        float* const to = product.ptr<float>(y);
        for (int x = 0; x < product.cols; x++)
            for (int i = 3 * x; i < 3 * x + 3; i++) to[i] = from[i] * weight[x];
    }
}

void Cloning::normalClone(const Mat& destination, const Mat& patch, const Mat& mask, Mat& result, int flag) {
    computeDerivatives(destination, patch, mask);
    if (flag == CLONE_MONOCHROME) {
        // These gradients replace the colored ones from computeDerivatives. Being equal in all
        // three channels, they carry the patch's structure without its color.
        Mat gray;
        cvtColor(patch, gray, COLOR_BGR_TO_GRAY);
        computeGradientX(gray, patchGradX);
        computeGradientY(gray, patchGradY);
    }
    if (flag == CLONE_MIXED)
        for (int y = 0; y < destination.rows; y++) {
            float *const px = patchGradX.ptr<float>(y), *const py = patchGradY.ptr<float>(y);
            const float *const dx = destGradX.ptr<float>(y), *const dy = destGradY.ptr<float>(y);
            for (int i = 0; i < 3 * destination.cols; i++) {
                // The stronger difference wins with its sign, and a tie goes to the destination:
                // -9 against 4 gives -9, 3 against -3 gives -3. This must precede the masking,
                // while both gradients still have their full strength.
                px[i] = std::abs(px[i]) > std::abs(dx[i]) ? px[i] : dx[i];
                py[i] = std::abs(py[i]) > std::abs(dy[i]) ? py[i] : dy[i];
            }
        }
    if (flag == CLONE_PLAIN || flag == CLONE_MIXED || flag == CLONE_MONOCHROME) {
        arrayProduct(patchGradX, maskWeight, patchGradX);
        arrayProduct(patchGradY, maskWeight, patchGradY);
    }
    evaluate(destination, mask, result);
}

void Cloning::localColorChange(Mat& image, Mat& patch, Mat& mask, Mat& result, float red, float green, float blue) {
    computeDerivatives(image, patch, mask);
    for (Mat* gradient : {&patchGradX, &patchGradY}) {
        arrayProduct(*gradient, maskWeight, *gradient);
        scalarProduct(*gradient, red, green, blue);
    }
    evaluate(image, mask, result);
}

void Cloning::illuminationChange(Mat& image, Mat& patch, Mat& mask, Mat& result, float alpha, float beta) {
    computeDerivatives(image, patch, mask);
    arrayProduct(patchGradX, maskWeight, patchGradX);
    arrayProduct(patchGradY, maskWeight, patchGradY);
    Mat factor;
    magnitude(patchGradX, patchGradY, factor);
    pow(factor, -beta, factor);
    for (Mat* gradient : {&patchGradX, &patchGradY}) {
        // Together with the factor above, a gradient g becomes g * (alpha / |g|)^beta. With alpha
        // 2 and beta 0.5, a length of 8 shrinks to 4 and one of 0.5 grows to 1, so strong
        // contrasts are compressed and faint ones lifted.
        multiply(*gradient, factor, *gradient, math::pow(alpha, beta));
        patchNaNs(*gradient);  // 0 * infinity, where there is no gradient
    }
    evaluate(image, mask, result);
}

void Cloning::textureFlatten(Mat& image, Mat& patch, Mat& mask, float low, float high, int kernelSize, Mat& result) {
    computeDerivatives(image, patch, mask);
    Mat edges;
    Canny(patch, edges, low, high, kernelSize);
    for (Mat* gradient : {&patchGradX, &patchGradY}) {
        const Size both = gradient == &patchGradX ? Size(2, 1) : Size(1, 2);  // pixels, either of which may be the edge
        Mat kept;
        // The anchor at the first cell makes the kernel look at a pixel and the next one, the same
        // two that a forward difference takes. An edge in column 5 therefore keeps the x gradients
        // of columns 4 and 5; the others become zero.
        dilate(edges, kept, Mat::ones(both, KX_8U), Point(0, 0));
        gradient->setTo(0, kept == 0);
        arrayProduct(*gradient, maskWeight, *gradient);
    }
    evaluate(image, mask, result);
}

void Cloning::evaluate(const Mat& img, const Mat& _mask, const Mat& result) {
    KX_Check(_mask.type() == KX_8UC1 && _mask.size == destGradX.size,
             "mask.type() == KX_8UC1 && mask.size == destGradX.size");
    Mat mask = _mask;
    // Expects the mask as computeDerivatives left it, already eroded, and inverts it in place.
    bitwise_not(mask, mask);
    mask.convertTo(outsideWeight, KX_32F, 1 / 255.);
    arrayProduct(destGradX, outsideWeight, destGradX);
    arrayProduct(destGradY, outsideWeight, destGradY);
    poisson(img);
    merge(solvedPlanes, result);
}

void Cloning::poisson(const Mat& destination) {
    KX_Assert(destination.type() == KX_8UC3 && destination.size == destGradX.size);
    KX_Assert(destGradX.type() == KX_32FC3 && destGradY.type() == KX_32FC3);
    // Each gradient was weighted by its own side of the mask, so the sum is the one field that the
    // result should follow.
    destGradX += patchGradX;
    destGradY += patchGradY;
    computeLaplacianX(destGradX, patchGradX);  // whose room is free now
    computeLaplacianY(destGradY, patchGradY);
    split(patchGradX, lapXPlanes);
    split(patchGradY, lapYPlanes);
    split(destination, solvedPlanes);
    const Size inner(destination.cols - 2, destination.rows - 2);
    if (!solver && !inner.empty()) solver = std::make_shared<PoissonSolver>(inner, 0.5);  // smaller changes are none
    // Each channel is solved on its own, with the destination plane serving as both start and
    // output.
    for (int c = 0; c < 3; c++) poissonSolver(solvedPlanes[c], lapXPlanes[c], lapYPlanes[c], solvedPlanes[c]);
}

void Cloning::poissonSolver(const Mat& img, Mat& lapX, Mat& lapY, Mat& result) {
    KX_Assert(img.type() == KX_8UC1 && lapX.type() == KX_32FC1 && lapY.type() == KX_32FC1);
    KX_Assert(img.dims <= 2 && img.size == lapX.size && img.size == lapY.size);
    // Solved for the change, so that rounding can't spread over pixels that keep their differences.
    Mat& rhs = lapX;
    // The second differences in x and y add up to the wanted Laplacian. lapX is overwritten with
    // it.
    rhs += lapY;
    const int right = img.cols - 1, bottom = img.rows - 1;
    // Subtracting the Laplacian that the image already has leaves the part still to be made up.
    // Where the gradients are unchanged this is zero: 14 between 10 and 20, with 14 above and
    // below, has 2, and 2 - 2 = 0.
    for (int y = 1; y < bottom; y++) {
        const uchar *const above = img.ptr(y - 1), *const own = img.ptr(y), *const below = img.ptr(y + 1);
        float* const p = rhs.ptr<float>(y);
        for (int x = 1; x < right; x++)
            p[x] -= static_cast<float>(above[x] + below[x] + own[x - 1] + own[x + 1] - 4 * own[x]);
    }
    Mat inner = rhs(Rect(1, 1, right - 1, bottom - 1));
    solve(img, inner, result);
}

void Cloning::solve(const Mat& img, Mat& rhs, Mat& result) {
    const Size inner(static_cast<int>(eigenX.size()), static_cast<int>(eigenY.size()));
    KX_Assert(img.type() == KX_8UC1 && img.dims <= 2 && img.size() == inner + Size(2, 2));
    KX_Assert(inner.empty() || (rhs.type() == KX_32FC1 && rhs.dims <= 2 && rhs.size() == inner));
    // The border pixels keep these values, since only the inner ones are written below.
    img.copyTo(result);
    if (inner.empty()) return;
    if (!solver) solver = std::make_shared<PoissonSolver>(inner);
    solver->solve(rhs);
    for (int y = 0; y < rhs.rows; y++) {
        const float* const from = rhs.ptr<float>(y);
        uchar* const to = result.ptr(y + 1) + 1;
        for (int x = 0; x < rhs.cols; x++) {
            // Changes spread ever fainter: they end at half a level. Whole numbers may come out just below themselves.
            const float v = std::abs(from[x]) < 0.5f ? to[x] : to[x] + from[x] + 1 / 256.f;
            // The small addend makes cutting off harmless for whole numbers: 100 + 2.9999 gives
            // 103, not 102. A change of -0.7 gives 99, and 250 + 9 stops at 255. NaN fails the
            // comparison and becomes 0.
            to[x] = static_cast<uchar>(v > 0 ? std::min(v, 255.f) : 0);  // without rounding
        }
    }
}

void Cloning::dst(const Mat& src, Mat& dest, bool invert) {
    // The inverse undoes the forward transform exactly, up to rounding: for a single value 5 the
    // sine is 1, so forward gives 20, and backward 20 / (2 * 2) = 5.
    const double scale = invert ? 1 / ((src.rows + 1.) * (src.cols + 1.)) : 4;
    Mat(sineMatrix(src.rows) * src * sineMatrix(src.cols) * scale).copyTo(dest);
}

}  // namespace kx
