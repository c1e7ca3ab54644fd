// Correlation is a product of spectra. The image is taken in tiles that are transformed together with the pixels around
// them; the template is transformed once.
#include <algorithm>
#include <bit>
#include <cmath>
#include <limits>
#include <vector>

#include "core/src/arrays/outputs.hpp"
#include "core/src/numbers/row_loops.hpp"
#include "core/src/numbers/tables.hpp"
#include "core/src/transforms/lines.hpp"
#include "imgproc/src/filters/kernel.hpp"
#include "kestrix2/core/arithm.hpp"
#include "kestrix2/core/channels.hpp"
#include "kestrix2/core/norm.hpp"
#include "kestrix2/core/saturate.hpp"
#include "kestrix2/core/stat.hpp"
#include "kestrix2/core/transforms.hpp"
#include "kestrix2/imgproc/filtering.hpp"
#include "kestrix2/imgproc/morphology.hpp"

namespace kx {

namespace {

// A tile of the result along one axis, and the transform that it takes: 4.5 times as long as the template, for short
// ones as long as makes the transform worthwhile.
struct TileLength {
    TileLength(int templ, int corr) {
        const int64 most = std::min<int64>(std::max(kxRound(templ * 4.5), 257 - templ), corr) + templ - 1;
        transform = most <= INT_MAX ? getOptimalDFTSize(static_cast<int>(most)) : -1;
        KX_RequireIn("crossCorr", transform > 0, Error::OutOfRange, "the input arrays are too big");
        tile = std::min(transform - templ + 1, corr);
    }

    int tile, transform;
};

template <class S, class T>
void loadChannel(const uchar* src_, int cn, T* dst, int n) {
    const S* const src = reinterpret_cast<const S*>(src_);
    if (cn == 1)
        for (int x = 0; x < n; x++) dst[x] = static_cast<T>(src[x]);
    else
        for (int x = 0; x < n; x++) dst[x] = static_cast<T>(src[x * cn]);
}

// The pixels of an image and what lies around them.
template <class T>
class Surroundings {
public:
    Surroundings(const Mat& image_, int borderType_)
        : image(image_), borderType(borderType_ & ~BORDER_ISOLATED), load(loaders[image.depth()]) {}

    // Channel k of an area that may reach beyond the image, with zeros up to `pitch` behind each row.
    void read(const Rect& area, int k, T* dst, ptrdiff_t pitch) {
        const int from = std::clamp(-area.x, 0, area.width), to = std::clamp(image.cols - area.x, from, area.width);
        if (from > 0 || to < area.width) findColumns(area);
        const size_t pixel = image.elemSize();
        for (int y = 0; y < area.height; y++, dst += pitch) {
            const int row = borderInterpolate(area.y + y, image.rows, borderType);
            std::fill(row < 0 ? dst : dst + area.width, dst + pitch, T(0));
            if (row < 0) continue;
            const uchar* const src = image.ptr(row) + k * image.elemSize1();
            load(src + (area.x + from) * static_cast<ptrdiff_t>(pixel), image.channels(), dst + from, to - from);
            const auto extend = [&](int begin, int end) {
                for (int x = begin; x < end; x++)
                    if (columns[x] < 0)
                        dst[x] = 0;
                    else
                        load(src + columns[x] * pixel, 1, dst + x, 1);
            };
            extend(0, from);
            extend(to, area.width);
        }
    }

private:
    static constexpr auto loaders = byEveryDepth([]<class S> { return loadChannel<S, T>; });

    void findColumns(const Rect& area) {
        columns.resize(area.width);
        for (int x = 0; x < area.width; x++) columns[x] = borderInterpolate(area.x + x, image.cols, borderType);
    }

    const Mat& image;
    const int borderType;
    void (*const load)(const uchar*, int, T*, int);
    std::vector<int> columns;
};

// Correlates planes of real numbers of one size. A column is transformed, multiplied and transformed back in one visit.
template <class T>
class Correlator {
public:
    using Spectrum = Mat_<T>;

    explicit Correlator(Size size_)
        : size(size_),
          columns(size.width / 2 + 1),
          pitch(2 * columns),
          alongRow(size.width),
          alongColumn(size.height),
          scratch(std::max(size.width, size.height), simd::Vec<T>::lanes),
          halves(size.height, static_cast<int>(pitch)) {}

    // That of a template in the first rows of a plane: conjugated, scaled, and in the order in which it is used.
    Spectrum spectrum(const T* plane, int rows) {
        Spectrum spectrum(size.height, 2 * (columns + simd::Vec<T>::lanes));
        const T scale = static_cast<T>(1 / (double(size.width) * size.height));
        transformRows(plane, rows);
        eachColumn(rows, [&](Split<T> x, const Lines<T>&, int first, int lanes) {
            const ptrdiff_t n = ptrdiff_t(size.height) * lanes;
            T* const to = spectrum[0] + 2 * ptrdiff_t(size.height) * first;
            for (ptrdiff_t i = 0; i < n; i++) {
                to[i] = x.re[i] * scale;
                to[n + i] = -x.im[i] * scale;
            }
        });
        return spectrum;
    }

    // Replaces the first rows of a plane, which is zero below them, by the first rows of the result.
    void correlate(T* plane, int rows, int resultRows, const Spectrum& templ) {
        transformRows(plane, rows);
        eachColumn(rows, [&](Split<T> x, const Lines<T>& column, int first, int lanes) {
            const ptrdiff_t n = ptrdiff_t(size.height) * lanes;
            const T *const re = templ[0] + 2 * ptrdiff_t(size.height) * first, *const im = re + n;
            KX_INDEPENDENT
            for (ptrdiff_t i = 0; i < n; i++) {
                const T a = x.re[i], b = x.im[i];
                x.re[i] = a * re[i] - b * im[i];
                x.im[i] = a * im[i] + b * re[i];
            }
            const Split<T> spare = x.re == scratch.first().re ? scratch.second() : scratch.first();
            store(alongColumn.inverse(x, spare, lanes), column, resultRows, lanes, T(1));
        });
        inLanes<T>(resultRows, [&](int first, int count, int lanes) {
            const Split<T> x = scratch.first();
            load<T>(halfRows(first, count), columns, x, lanes);
            std::fill_n(x.im, lanes, T(0));
            if (alongRow.paired()) std::fill_n(x.im + ptrdiff_t(columns - 1) * lanes, lanes, T(0));
            const Lines<T> values = {plane + ptrdiff_t(first) * size.width, 1, 0, size.width, count};
            const Split<T> result = alongRow.inverse(x, scratch.second(), lanes);
            if (alongRow.paired())
                store(result, values.pairs(), size.width / 2, lanes, T(1));
            else
                store(result, values, size.width, lanes, T(1));
        });
    }

private:
    // The first half of the spectrum of each row, as complex numbers.
    Lines<T> halfRows(int first, int count) { return {halves[0] + first * pitch, 2, 1, pitch, count}; }

    void transformRows(const T* plane, int rows) {
        inLanes<T>(rows, [&](int first, int count, int lanes) {
            const Lines<const T> values = {plane + ptrdiff_t(first) * size.width, 1, 0, size.width, count};
            if (alongRow.paired())
                load(values.pairs(), size.width / 2, scratch.first(), lanes);
            else
                load(values, size.width, scratch.first(), lanes);
            store(alongRow.forward(scratch.first(), scratch.second(), lanes), halfRows(first, count), columns, lanes,
                  T(1));
        });
    }

    // Calls f(transformed, where they lie, index of the first, lanes) for all columns, in groups.
    template <class F>
    void eachColumn(int rows, F f) {
        inLanes<T>(columns, [&](int first, int count, int lanes) {
            const Lines<T> column = {halves[0] + 2 * first, pitch, 1, 2, count};
            const Split<T> x = scratch.first();
            load<T>(column, rows, x, lanes);
            for (T* const part : {x.re, x.im})
                std::fill(part + ptrdiff_t(rows) * lanes, part + ptrdiff_t(size.height) * lanes, T(0));
            f(alongColumn.forward(x, scratch.second(), lanes), column, first, lanes);
        });
    }

    const Size size;
    const int columns;
    const ptrdiff_t pitch;
    const RealFourier<T> alongRow;
    const Fourier<T> alongColumn;
    Workspace<T> scratch;
    Mat_<T> halves;
};

// A transform rounds every value as coarsely as the largest one. Pixels that are not finite, or so large that others
// would be lost beside them, therefore take no part in it: only the sums that see them learn of them.
class Outliers {
public:
    // Replaces them by 0.
    explicit Outliers(Mat_<double> plane) {
        constexpr int infinite = 2047, one = 1023;  // exponents
        double *const first = plane[0], *const end = first + plane.total();
        const auto magnitude = [](double v) { return int(std::bit_cast<int64>(v) >> 32 & INT_MAX); };  // its upper bits
        const auto exponent = [=](double v) { return magnitude(v) >> 20; };

        int least = INT_MAX, most = 0;
        for (const double* p = first; p < end; p++) {
            const int m = magnitude(*p);
            least = std::min(least, (m - 1) & INT_MAX);  // passes over zeros
            most = std::max(most, m);
        }
        if (most >> 20 < std::min((least >> 20) + 31, infinite)) return;

        // Large values lie far above all but a few, or are huge and far above any others. (Beside many that aren't
        // huge, the others may well be rounding errors of zeros.)
        int counts[infinite + 1] = {}, limit = infinite, ordinary = infinite;
        for (const double* p = first; p < end; p++) counts[exponent(*p)]++;
        ptrdiff_t above = end - first - counts[0];
        for (int e = 1; e < limit; above -= counts[e++]) {
            if (counts[e] == 0) continue;
            const bool areFew = above <= (end - first) / 64;
            if (e - ordinary > 30 && (areFew || e >= one + 40)) limit = e;
            if (!areFew || ordinary == infinite) ordinary = e;
        }

        if (counts[infinite] > 0) {
            above_ = plane == INFINITY;
            below_ = plane == -INFINITY;
            nan_ = plane != plane;
        }
        if (limit < infinite) large_ = Mat_<double>(plane.size(), 0.);
        for (double* p = first; p < end; p++) {
            if (exponent(*p) < limit) continue;
            if (std::isfinite(*p)) large_[0][p - first] = *p;
            *p = 0;
        }
    }

    bool empty() const { return large_.empty() && nan_.empty(); }

    // Many large values cost less in a transform of their own, and only the sums that see one take part in it.
    // `correlate` replaces a plane by its sums.
    template <class F>
    void addTo(Mat_<double> sums, const Mat_<double>& templ, F correlate) {
        const auto thatSee = [&](const Mat& pixels, const Mat& weights) {
            Mat seen(pixels.size(), KX_8U, Scalar(0));
            if (countNonZero(pixels) && countNonZero(weights)) dilate(pixels, seen, weights, Point(0, 0));
            return seen(Rect(Point(), sums.size()));
        };
        const std::vector<Run> runs = findRuns<double>(large_);
        double work = 0;  // to add a short row takes as long as 16 values more
        for (const Run& run : runs)
            work += std::min(run.length, templ.cols) * (std::max(run.length, templ.cols) + 16.) * templ.rows;
        // Where values come near the limit of doubles, the sums of a transform would pass it.
        if (work > 32. * large_.total() && norm(large_, NORM_INF) < 1e290) {
            const Mat seen = thatSee(large_ != 0, templ != 0);
            correlate(large_);
            add(sums, large_(Rect(Point(), sums.size())), sums, seen);
        } else {
            for (const Run& run : runs) addRun(run, sums, templ);
        }
        if (nan_.empty()) return;

        const Mat positive = templ > 0, negative = templ < 0;
        const Mat high = thatSee(above_, positive) | thatSee(below_, negative),
                  low = thatSee(above_, negative) | thatSee(below_, positive);
        sums.setTo(INFINITY, high);
        sums.setTo(-INFINITY, low);
        sums.setTo(NAN, (high & low) | thatSee(nan_, templ != 0));
    }

private:
    // The longer loop is the inner one, and goes down all rows before it meets the same sums again.
    void addRun(const Run& run, Mat_<double>& sums, const Mat_<double>& templ) const {
        const double* const values = large_[run.y];
        const int end = run.x + run.length, top = std::max(0, run.y - sums.rows + 1),
                  bottom = std::min(run.y + 1, templ.rows);
        if (run.length > templ.cols)
            for (int i = 0; i < templ.cols; i++)
                for (int j = top; j < bottom; j++)
                    forValues(
                        std::max(run.x, i), std::min(end, i + sums.cols),
                        [=, to = sums[run.y - j] - i, weight = templ(j, i)](int x) { to[x] += weight * values[x]; });
        else
            for (int x = run.x; x < end; x++)
                for (int j = top; j < bottom; j++)
                    forValues(
                        std::max(0, x - sums.cols + 1), std::min(x + 1, templ.cols),
                        [=, to = sums[run.y - j] + x, weights = templ[j]](int i) { to[-i] += weights[i] * values[x]; });
    }

    Mat_<double> large_;       // in a plane of their own, if there are any
    Mat above_, below_, nan_;  // likewise masks of the values that aren't finite
};

// Asks row by row, so that most answers cost little.
template <class T, class F>
bool allOf(const Mat_<T>& m, F f) {
    for (int y = 0; y < m.rows; y++) {
        const T* const values = m[y];
        int others = 0;
        for (int x = 0; x < m.cols; x++) others |= !f(values[x]);
        if (others) return false;
    }
    return true;
}

template <class T>
bool isWhole(const Mat_<T>& m) {
    return allOf(m, [](T v) { return v == std::rint(v); });
}

// The sums of whole pixels are multiples of this. 0 if nothing is known of them.
template <class T>
T unitOf(const Mat_<T>& weights) {
    const T largest = static_cast<T>(norm(weights, NORM_INF));
    if (allOf(weights, [=](T v) { return (v == 0) | (std::abs(v) == largest); })) return largest;
    return isWhole(weights) ? 1 : 0;
}

// One channel of a template.
template <class T>
struct Weights {
    Mat_<T> values() const {  // read anew, for few tiles need them
        Mat result;
        extractChannel(templ, result, channel);
        return result;
    }

    const Mat& templ;
    int channel;
    typename Correlator<T>::Spectrum spectrum;
    double magnitude;  // the sum of their magnitudes
    T unit;
};

// Replaces the first rows of a plane, which is zero below them, by the sums of a tile.
template <class T>
void correlateTile(Correlator<T>& correlator, Mat_<T> plane, int rows, Size tile, const Weights<T>& weights,
                   bool mayHaveOutliers) {
    const Mat_<T> pixels = plane.rowRange(0, rows);
    if constexpr (std::is_same_v<T, double>)
        if (mayHaveOutliers) {
            Outliers outliers(pixels);
            correlateTile(correlator, plane, rows, tile, weights, false);
            if (outliers.empty()) return;
            return outliers.addTo(plane(Rect(Point(), tile)), weights.values(), [&](const Mat_<double>& large) {
                correlateTile(correlator, large, rows, tile, weights, true);
            });
        }

    // The transforms' rounding errors stay below this. They must not hide that a sum is whole, or zero.
    const T error = static_cast<T>(8 * std::numeric_limits<T>::epsilon() * norm(pixels, NORM_INF) * weights.magnitude);
    const T unit = error <= weights.unit / 4 && isWhole(pixels) ? weights.unit : 0;
    correlator.correlate(plane[0], rows, tile.height, weights.spectrum);
    for (int y = 0; y < tile.height; y++)
        forValues(0, tile.width, [=, sums = plane[y]](int x) {
            const T sum = sums[x], nearest = unit > 0 ? std::rint(sum / unit) * unit : sum;
            sums[x] = std::abs(sum) <= error ? 0 : nearest;
        });
}

// `image` is the whole one and `origin` the place in it on which the first pixel of the template lies first.
template <class T>
void correlate(const Mat& image, Point origin, const Mat& templ, Mat& corr, double delta, int borderType) {
    const TileLength across(templ.cols, corr.cols), down(templ.rows, corr.rows);
    const Size size(across.transform, down.transform);
    Correlator<T> correlator(size);
    Surroundings<T> pixels(image, borderType);
    Mat_<T> plane(size);

    std::vector<Weights<T>> weights;
    weights.reserve(templ.channels());
    Surroundings<T> templPixels(templ, BORDER_CONSTANT);
    for (int k = 0; k < templ.channels(); k++) {
        templPixels.read(Rect(Point(), templ.size()), k, plane[0], size.width);
        const Mat_<T> values = plane(Rect(Point(), templ.size()));
        weights.push_back({templ, k, correlator.spectrum(plane[0], templ.rows), norm(values, NORM_L1), unitOf(values)});
    }

    Mat part;
    for (int y = 0; y < corr.rows; y += down.tile)
        for (int x = 0; x < corr.cols; x += across.tile) {
            const Size tile(std::min(across.tile, corr.cols - x), std::min(down.tile, corr.rows - y));
            const Rect area(origin.x + x, origin.y + y, tile.width + templ.cols - 1, tile.height + templ.rows - 1);
            const Mat_<T> sums = plane(Rect(Point(), tile));
            Mat result = corr(Rect(Point(x, y), tile));
            for (int k = 0; k < image.channels(); k++) {
                pixels.read(area, k, plane[0], size.width);
                correlateTile(correlator, plane, area.height, tile, weights[templ.channels() > 1 ? k : 0],
                              image.depth() >= KX_32F);
                if (k == 0 && corr.channels() == 1) {
                    sums.convertTo(result, corr.depth(), 1, delta);
                    continue;
                }
                sums.convertTo(part, corr.depth());
                if (corr.channels() == 1)
                    add(result, part, result);
                else
                    insertChannel(part, result, k);
            }
        }
}

}  // namespace

void crossCorr(const Mat& img, const Mat& _templ, Mat& corr, Size corrsize, int ctype, Point anchor, double delta,
               int borderType) {
    Mat templ = _templ;
    const int depth = img.depth(), cn = img.channels(), cdepth = KX_MAT_DEPTH(ctype), ccn = KX_MAT_CN(ctype);
    KX_Assert(img.dims <= 2 && templ.dims <= 2 && corr.dims <= 2);
    KX_Assert(!img.empty() && !templ.empty() && corrsize.width > 0 && corrsize.height > 0);
    KX_Assert((templ.channels() == 1 || templ.channels() == cn) && (ccn == 1 || ccn == cn));
    KX_Assert(corrsize.height <= img.rows + templ.rows - 1 && corrsize.width <= img.cols + templ.cols - 1);
    KX_Assert(ccn == 1 || delta == 0);

    const int templDepth = std::max<int>(depth, KX_32F);
    if (templ.depth() != depth && templ.depth() != templDepth) templ.convertTo(templ, templDepth);

    const WholeImage whole(img, borderType);
    Mat image = whole.around(img);

    Mat result = createOutput(corr, corrsize.height, corrsize.width, ctype, {&image, &templ});
    const bool precise = depth > KX_8S || cdepth == KX_64F;
    const auto run = precise ? correlate<double> : correlate<float>;
    run(image, whole.offset - anchor, templ, result, delta, borderType);
}

}  // namespace kx
