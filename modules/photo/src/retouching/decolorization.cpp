// Gray images that keep colors apart which are equally light.
//
// Gray is a polynomial in red, green and blue. Its weights are fitted to the contrasts of the colors, step by step:
// each step decides for every pair of neighbours, by what the weights so far say, which of the two becomes lighter.
#include <cmath>

#include "core/src/numbers/elementary.hpp"
#include "kestrix2/core/channels.hpp"
#include "kestrix2/core/convert.hpp"
#include "kestrix2/core/linear_algebra.hpp"
#include "kestrix2/imgproc/color.hpp"
#include "kestrix2/imgproc/geometry.hpp"
#include "kestrix2/photo/retouching.hpp"

namespace kx {

namespace {

// `cvtColor` has no Lab and raises: everything here ends at the first call with `toLab`.
constexpr int toLab = 44, fromLab = 56;

// The powers of blue, green and red in each term.
constexpr int terms[][3] = {{1, 0, 0}, {2, 0, 0}, {0, 1, 0}, {1, 1, 0}, {0, 2, 0},
                            {0, 0, 1}, {1, 0, 1}, {0, 1, 1}, {0, 0, 2}};
constexpr int termCount = std::size(terms);
using Weights = Vec<double, termCount>;

double termOf(const Vec3f& pixel, const int (&powers)[3]) {
    double product = 1;
    for (int c = 0; c < 3; c++)
        for (int i = 0; i < powers[c]; i++) product *= pixel[c];
    return product;
}

// The contrasts of an image: how much the pixels differ from the next ones in their row and column.
template <class F>
void forNeighbours(const Mat& image, F f) {
    for (int y = 0; y < image.rows; y++)
        for (int x = 0; x < image.cols; x++) {
            if (x + 1 < image.cols) f(Point(x, y), Point(x + 1, y));
            if (y + 1 < image.rows) f(Point(x, y), Point(x, y + 1));
        }
}

struct Contrast {
    Weights terms;  // how much each term of the polynomial differs
    double target;  // how much the colors do
    int order;      // 1 or -1 if one pixel is clearly lighter in all channels
};

std::vector<Contrast> findContrasts(const Mat& image) {
    Mat lab;
    cvtColor(image, lab, toLab);
    std::vector<Contrast> contrasts;
    forNeighbours(image, [&](Point p, Point q) {
        const Vec3f &a = image.at<Vec3f>(p), &b = image.at<Vec3f>(q);
        const Vec3f difference = a - b;
        const auto [min, max] = std::minmax({difference[0], difference[1], difference[2]});
        Contrast contrast;
        for (int k = 0; k < termCount; k++) contrast.terms[k] = termOf(a, terms[k]) - termOf(b, terms[k]);
        contrast.target = norm(lab.at<Vec3f>(p) - lab.at<Vec3f>(q)) / 100;
        contrast.order = min > 0.05f ? 1 : max < -0.05f ? -1 : 0;
        contrasts.push_back(contrast);
    });
    return contrasts;
}

Weights fitWeights(const Mat& image) {
    constexpr double sigma = 0.02f;
    const std::vector<Contrast> contrasts = findContrasts(image);
    const double count = 2. * image.rows * image.cols;
    Matx<double, termCount, termCount> products;
    for (const Contrast& c : contrasts)
        for (int i = 0; i < termCount; i++)
            for (int j = 0; j < termCount; j++) products(i, j) += c.terms[i] * c.terms[j];

    Weights weights;
    for (int k = 0; k < termCount; k++) weights[k] = terms[k][0] + terms[k][1] + terms[k][2] == 1 ? 0.33 : 0;
    double energy = 0;
    for (int step = 0; step < 16; step++) {
        Weights right;
        for (const Contrast& c : contrasts) {
            const double gray = c.terms.dot(weights), asIs = gray - c.target, reversed = gray + c.target;
            const double up = (1 + c.order) * math::exp(-0.5 * asIs * asIs / (sigma * sigma));
            const double down = (1 - c.order) * math::exp(-0.5 * reversed * reversed / (sigma * sigma));
            if (up + down > 0) right += c.terms * (c.target * (up - down) / (up + down));
        }
        Mat solution;
        solve(Mat(products), Mat(right), solution, DECOMP_SVD);  // an image may lack the contrasts for some terms
        weights = Weights(solution.ptr<double>());

        double sum = 0;
        for (const Contrast& c : contrasts) {
            const double gray = c.terms.dot(weights), asIs = gray - c.target, reversed = gray + c.target;
            sum -= math::log(math::exp(-asIs * asIs / sigma) + math::exp(-reversed * reversed / sigma));
        }
        const double last = std::exchange(energy, sum / count);
        if (std::abs(energy - last) <= 0.0001) break;
    }
    return weights;
}

}  // namespace

void decolor(InputArray _src, OutputArray grayscale, OutputArray color_boost) {
    const Mat I = _src.getMat();
    KX_Check(!I.empty() && I.channels() == 3, "!I.empty() && (I.channels()==3)");

    Mat image, small;
    I.convertTo(image, KX_32F, 1 / 255.);
    small = image;
    const double scale = 800. / (I.rows + I.cols);
    if (scale < 1) resize(image, small, Size(kxRound(I.cols * scale), kxRound(I.rows * scale)));
    const Weights weights = fitWeights(small);

    Mat gray(image.size(), KX_32F);
    for (int y = 0; y < gray.rows; y++)
        for (int x = 0; x < gray.cols; x++) {
            double sum = 0;
            for (int k = 0; k < termCount; k++) sum += weights[k] * termOf(image.at<Vec3f>(y, x), terms[k]);
            gray.at<float>(y, x) = static_cast<float>(sum);
        }
    normalize(gray, gray, 0, 255, NORM_MINMAX);
    gray.convertTo(gray, KX_8U);

    Mat lab, boosted;
    cvtColor(I, lab, toLab);
    insertChannel(gray, lab, 0);
    cvtColor(lab, boosted, fromLab);
    gray.copyTo(grayscale);
    boosted.copyTo(color_boost);
}

}  // namespace kx
