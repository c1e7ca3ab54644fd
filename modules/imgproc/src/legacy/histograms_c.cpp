// Histograms for callers from C: a record that holds the bins and the ranges of the values they count.
#include <cfloat>
#include <vector>

#include "core/src/arrays/rows.hpp"
#include "core/src/legacy/arrays_c.hpp"
#include "core/src/legacy/sparse_c.hpp"
#include "imgproc/src/measurement/histogram_comparison.hpp"
#include "kestrix2/core/arithm.hpp"
#include "kestrix2/core/sparse.hpp"
#include "kestrix2/core/stat.hpp"
#include "kestrix2/imgproc/histogram.hpp"
#include "kestrix2/imgproc/imgproc_c.h"
#include "kestrix2/imgproc/measurement.hpp"

namespace kx {

// Keeps histograms in a C record whose bins are either a dense float array or a sparse matrix, and
// fills, scales, compares and projects them. Dense bins are mostly handed to C++ functions through
// a matrix header over the same memory, while sparse ones are walked node by node or copied into a
// C++ sparse matrix. Flags in the header word tell which ranges are valid, and Ranges turns them
// into arguments for counting and projecting. The patch projection builds on the rest: it copies a
// histogram, then counts, normalizes and compares once per window.
template <>
inline constexpr unsigned kindWord<KxHistogram> = 0x42450000;

}  // namespace kx

using namespace kx;

namespace {

// With rangesFlag set, uniformFlag chooses between uniform_bounds and edge_lists. These bits share
// the header word with the kind and with the type in the lowest bit.
constexpr int uniformFlag = 0x400, rangesFlag = 0x800;

bool isValid(const KxHistogram* hist) { return as<KxHistogram>(hist) && hist->bin_array; }

// The default argument is evaluated where the call stands, so the error names the calling function
// and not this one.
void require(const KxHistogram* hist, const char* text = "Invalid histogram header",
             const char* function = __builtin_FUNCTION()) {
    KX_RequireIn(function, isValid(hist), Error::BadArgument, text);
}

// Null for dense bins, which is how the functions below tell the two kinds apart.
KxSparseMat* sparseBins(const KxHistogram* hist) { return as<KxSparseMat>(hist->bin_array); }
// The header refers to the record's own bins, so writing through it changes the histogram;
// kxClearHist relies on this.
Mat denseBins(const KxHistogram* hist) { return operand(hist->bin_array); }
// Unlike denseBins this is a separate copy: changes to it must be written back, as kxCalcArrHist
// does.
SparseMat copySparse(const KxHistogram* hist) {
    SparseMat bins;
    sparseBins(hist)->copyToSparseMat(bins);
    return bins;
}

std::vector<int> sizesOf(const KxHistogram* hist) {
    if (const KxSparseMat* const sparse = sparseBins(hist)) return {sparse->size, sparse->size + sparse->dims};
    std::vector<int> sizes(KX_MAX_DIM);
    // The buffer has room for the largest number of dimensions and is then cut to the actual one.
    sizes.resize(kxGetDims(hist->bin_array, sizes.data()));
    return sizes;
}

// Calls f(value, node) for the bins that are stored.
template <class F>
void forBins(const KxSparseMat* mat, F f) {
    // The value is passed by reference, so f can change bins in place. Bins that aren't stored are
    // not visited, even though they count as 0.
    KxSparseMatIterator it;
    for (KxSparseNode* node = kxInitSparseMatIterator(mat, &it); node; node = kxNextSparseNode(&it))
        f(*reinterpret_cast<float*>(valueOf(mat, node)), node);
}

// The ranges as the functions of C++ take them.
struct Ranges {
    // Holds pointers into the record, not copies, so the histogram must outlive it and keep its
    // ranges meanwhile. In the uniform case an entry points to two bounds, otherwise to a list
    // with one edge more than there are bins.
    explicit Ranges(const KxHistogram* hist) : uniform(hist->header_word & uniformFlag) {
        if (!(hist->header_word & rangesFlag)) return;
        const int dims = static_cast<int>(sizesOf(hist).size());
        for (int i = 0; i < dims; i++) bounds.push_back(uniform ? hist->uniform_bounds[i] : hist->edge_lists[i]);
    }
    // Null means that no ranges were set. kxCopyHist tests for this too.
    const float** get() { return bounds.empty() ? nullptr : bounds.data(); }

    std::vector<const float*> bounds;
    bool uniform;
};

// The histogram decides how many images are read, one per dimension, so the caller's array must
// have at least that many entries.
std::vector<Mat> imagesOf(KxArr** images, const KxHistogram* hist, const char* function = __builtin_FUNCTION()) {
    KX_RequireIn(function, isValid(hist), Error::BadArgument, "Bad histogram pointer");
    KX_RequireIn(function, images, Error::NullPointer, "Null double array pointer");
    std::vector<Mat> list;
    for (size_t i = 0; i < sizesOf(hist).size(); i++) list.push_back(operand(images[i]));
    return list;
}

// Also for a record that is not complete yet.
void release(KxHistogram* hist) {
    // bin_array is null if creation failed early; then just the record itself is left to free. For
    // dense bins the data alone is released, because their header lies inside the record.
    if (KxSparseMat* sparse = hist->bin_array ? sparseBins(hist) : nullptr)
        kxReleaseSparseMat(&sparse);
    else if (hist->bin_array)
        kxReleaseData(hist->bin_array);
    // One call is enough, as the edges lie in the same block behind the pointers.
    kxFree_(hist->edge_lists);
    kxFree_(hist);
}
struct Releaser {
    void operator()(KxHistogram* hist) const { release(hist); }
};
using OwnedHistogram = std::unique_ptr<KxHistogram, Releaser>;

// A sum close to 0 is replaced by 1, so an empty histogram isn't divided by zero. With factor 1, a
// sum of 4 gives 0.25 and a sum of 0 gives 1.
double scaleTo(double factor, double sum) { return factor / (std::abs(sum) < DBL_EPSILON ? 1 : sum); }

}  // namespace

KxHistogram* kxCreateHist(int dims, const int* sizes, int type, float** ranges, int uniform) {
    // As unsigned, a negative number becomes huge and fails the same test.
    KX_Require(static_cast<unsigned>(dims) <= KX_MAX_DIM, -19, "Number of dimensions is out of range");
    KX_Require(sizes, Error::BadHeader, "Null <sizes> pointer");
    KX_Require(type == 0 || type == 1, Error::BadArgument, "Invalid histogram type");
    // Owned from the start, so an error in a later step frees what exists by then. The record is
    // reset right after, since release reads its pointers.
    OwnedHistogram hist(allocate<KxHistogram>().release());
    *hist = KxHistogram();
    hist->header_word = static_cast<int>(kindWord<KxHistogram>) | (uniform ? uniformFlag : 0) | type;
    if (type == 1) {
        hist->bin_array = kxCreateSparseMat(dims, sizes, KX_32F);
    } else {
        hist->bin_array = kxInitMatNDHeader(&hist->dense_header, dims, sizes, KX_32F, nullptr);
        kxCreateData(hist->bin_array);
        kxClearHist(hist.get());
    }
    // Must come after the bins are made, because their sizes tell how many ranges to read.
    if (ranges) kxSetHistBinRanges(hist.get(), ranges, uniform);
    return hist.release();
}

void kxSetHistBinRanges(KxHistogram* hist, float** ranges, int uniform) {
    KX_Require(ranges, Error::NullPointer, "NULL ranges pointer");
    require(hist);
    // The loop below checks the dimensions before anything is stored, so a refused range leaves
    // the record as it was.
    const std::vector<int> sizes = sizesOf(hist);
    const int dims = static_cast<int>(sizes.size());
    size_t total = 0;
    for (int i = 0; i < dims; i++) {
        KX_Require(ranges[i], Error::NullPointer, "One of <ranges> elements is NULL");
        total += size_t(sizes[i]) + 1;
        float last = -FLT_MAX;
        // Three bins need four edges, each greater than the one before. Uniform bounds skip this
        // check.
        for (int k = 0; k <= sizes[i] && !uniform; last = ranges[i][k++])
            KX_Require(ranges[i][k] > last, Error::OutOfRange, "Bin ranges should go in ascenting order");
    }
    if (uniform) {
        // Two floats per dimension, the lower and the upper bound. Moving instead of copying
        // allows the source to be the record's own bounds.
        for (int i = 0; i < dims; i++) std::memmove(hist->uniform_bounds[i], ranges[i], 2 * sizeof(float));
        hist->header_word |= uniformFlag | rangesFlag;
        return;
    }
    // A block from an earlier call is reused, as it was made for the same sizes. It holds the
    // pointers and then the edges: sizes 3 and 2 need two pointers and 4 + 3 floats, with the
    // second list starting at the fifth float.
    if (!hist->edge_lists) hist->edge_lists = allocate<float*>(dims * sizeof(float*) + total * sizeof(float)).release();
    float* edges = reinterpret_cast<float*>(hist->edge_lists + dims);
    for (int i = 0; i < dims; i++) {
        std::memmove(edges, ranges[i], (size_t(sizes[i]) + 1) * sizeof(float));
        hist->edge_lists[i] = edges;
        edges += sizes[i] + 1;
    }
    // Setting one flag and clearing the other makes readers take edge_lists rather than older
    // uniform bounds.
    hist->header_word = (hist->header_word | rangesFlag) & ~uniformFlag;
}

KxHistogram* kxMakeHistHeaderForArray(int dims, const int* sizes, KxHistogram* hist, float* data, float** ranges,
                                      int uniform) {
    KX_Require(hist, Error::NullPointer, "Null histogram header pointer");
    KX_Require(data, Error::NullPointer, "Null data pointer");
    KX_Require(!ranges || uniform, Error::BadArgument,
               "Only uniform bin ranges can be used here (to avoid memory allocation)");
    // The caller's record may hold anything before this call, so the pointer has to be reset.
    hist->edge_lists = nullptr;
    hist->header_word = static_cast<int>(kindWord<KxHistogram>) | (uniform ? uniformFlag : 0);
    // The bins are the caller's own data. They are not cleared, so values already there count as
    // bins.
    hist->bin_array = kxInitMatNDHeader(&hist->dense_header, dims, sizes, KX_32F, data);
    if (ranges) kxSetHistBinRanges(hist, ranges, 1);
    return hist;
}

void kxReleaseHist(KxHistogram** hist) {
    KX_Require(hist, Error::NullPointer, "");
    if (!*hist) return;
    require(*hist);
    // The caller's pointer is null before the memory goes, so a second call does nothing.
    release(std::exchange(*hist, nullptr));
}

// Empties the bins but leaves sizes, ranges and flags alone.
void kxClearHist(KxHistogram* hist) {
    require(hist);
    if (KxSparseMat* const bins = sparseBins(hist))
        clearNodes(bins);
    else
        denseBins(hist) = Scalar();
}

void kxCopyHist(const KxHistogram* src, KxHistogram** dst) {
    KX_Require(dst, Error::NullPointer, "Destination double pointer is NULL");
    require(src, "Invalid histogram header[s]");
    if (*dst) require(*dst, "Invalid histogram header[s]");
    const std::vector<int> sizes = sizesOf(src);
    const bool isSparse = sparseBins(src);
    if (!*dst || isSparse != bool(sparseBins(*dst)) || sizes != sizesOf(*dst)) {
        // The new histogram is complete before the old one is released, so if creation fails the
        // destination is still intact. With equal kind and sizes the old one is reused.
        OwnedHistogram fresh(kxCreateHist(static_cast<int>(sizes.size()), sizes.data(), isSparse, nullptr, 0));
        kxReleaseHist(dst);
        *dst = fresh.release();
    }
    // Uniform bins without ranges are those of bytes. What has neither leaves the ranges that are there.
    if (Ranges ranges(src); ranges.get())
        kxSetHistBinRanges(*dst, const_cast<float**>(ranges.get()), ranges.uniform);
    else if (ranges.uniform)
        (*dst)->header_word = ((*dst)->header_word & ~rangesFlag) | uniformFlag;
    if (isSparse)
        copyNodes(sparseBins(src), sparseBins(*dst));
    else
        denseBins(src).copyTo(denseBins(*dst));
}

void kxThreshHist(KxHistogram* hist, double thresh) {
    require(hist);
    if (const KxSparseMat* const bins = sparseBins(hist)) {
        // A bin equal to the threshold also becomes 0. Such bins stay stored, so the number of
        // nodes doesn't change.
        forBins(bins, [=](float& v, auto) { v = v <= thresh ? 0 : v; });
    } else {
        const Mat dense = denseBins(hist);
        threshold(dense, dense, thresh, 0, THRESH_TO_ZERO);
    }
}

void kxNormalizeHist(KxHistogram* hist, double factor) {
    require(hist);
    if (const KxSparseMat* const bins = sparseBins(hist)) {
        double sum = 0;
        // The full sum is needed before any bin is scaled, hence two walks. Bins 1 and 3 with
        // factor 1 have the sum 4 and become 0.25 and 0.75.
        forBins(bins, [&](float v, auto) { sum += v; });
        forBins(bins, [scale = static_cast<float>(scaleTo(factor, sum))](float& v, auto) { v *= scale; });
    } else {
        const Mat dense = denseBins(hist);
        dense.convertTo(dense, KX_32F, scaleTo(factor, sum(dense)[0]));
    }
}

void kxGetMinMaxHistValue(const KxHistogram* hist, float* minValue, float* maxValue, int* minIdx, int* maxIdx) {
    require(hist);
    const int dims = static_cast<int>(sizesOf(hist).size());
    float values[2] = {};
    int places[2][KX_MAX_DIM];
    if (const KxSparseMat* const bins = sparseBins(hist)) {
        // Indices of -1, together with the zeros in values, are the answer when a sparse histogram
        // has no stored bins.
        std::fill_n(places[0], 2 * KX_MAX_DIM, -1);
        // Both starting values lie outside the range of int, so the first bin visited replaces
        // them whatever it holds.
        int64 least = INT64_MAX, most = INT64_MIN;  // in an order in which -0 comes before 0
        forBins(bins, [&](float v, KxSparseNode* node) {
            // Float bits compare like integers except that negative ones run backwards; flipping
            // their lower 31 bits corrects this. So -2 becomes 0xBFFFFFFF, which is less than the
            // 0xC07FFFFF of -1, and -0 becomes -1, just below 0.
            const int bits = std::bit_cast<int>(v), order = bits ^ (bits >> 31 & INT_MAX);
            const auto take = [&](int i) {
                values[i] = v;
                std::copy_n(indicesOf(bins, node), dims, places[i]);
            };
            if (order < least) {
                least = order;
                take(0);
            }
            // Not an else branch, because the first bin is both the least and the greatest so far.
            // Among equal bins the one visited first is kept.
            if (order > most) {
                most = order;
                take(1);
            }
        });
    } else {
        double extremes[2];
        minMaxIdx(denseBins(hist), extremes, extremes + 1, places[0], places[1]);
        for (int i = 0; i < 2; i++) values[i] = static_cast<float>(extremes[i]);
    }
    if (minValue) *minValue = values[0];
    if (maxValue) *maxValue = values[1];
    // The index arrays are optional, but when given they need one entry per dimension.
    if (minIdx) std::copy_n(places[0], dims, minIdx);
    if (maxIdx) std::copy_n(places[1], dims, maxIdx);
}

double kxCompareHist(const KxHistogram* hist1, const KxHistogram* hist2, int method) {
    KX_Require(isValid(hist1) && isValid(hist2), Error::BadArgument, "Invalid histogram header[s]");
    KxSparseMat *a = sparseBins(hist1), *b = sparseBins(hist2);
    KX_Require(bool(a) == bool(b), Error::UnmatchedFormats, "One of histograms is sparse and other is not");
    if (!a) return compareHist(denseBins(hist1), denseBins(hist2), method);
    KX_Require(a->dims == b->dims, Error::UnmatchedSizes, "The histograms have different numbers of dimensions");
    KX_Require(std::equal(a->size, a->size + a->dims, b->size), Error::UnmatchedSizes,
               "The histograms have different sizes");
    KX_Require(HIST_CORRELATION <= method && method <= HIST_KULLBACK_LEIBLER, Error::BadArgument,
               "Unknown comparison method");
    if (method == HIST_KULLBACK_LEIBLER) return compareHist(copySparse(hist1), copySparse(hist2), method);

    // Unlike its twin this computes in double precision throughout, and counts bins that are stored as 0.
    const bool ofFirst = method == HIST_CHI_SQUARE || method == HIST_CHI_SQUARE_ALTERNATIVE;
    // Walking the smaller histogram saves lookups in the other. The chi-square methods keep the
    // order, as their loops treat the first and the second differently.
    if (!ofFirst && a->nodeSet->active_count > b->nodeSet->active_count) std::swap(a, b);
    BinSums sums;
    double result = 0;
    forBins(a, [&](double x, KxSparseNode* node) {
        // Ignore leaves the other histogram unchanged when a bin is missing; the null result then
        // counts as 0.
        const float* const other = reinterpret_cast<float*>(sparseValue(b, indicesOf(a, node), Missing::Ignore));
        const double y = other ? *other : 0;
        sums.s1 += x;
        sums.s11 += x * x;
        sums.s12 += x * y;
        if (ofFirst) {
            // For x = 4 and y = 2 the plain method adds 4 / 4 = 1. The alternative adds 4 / 6,
            // doubled at the end. Where the divisor is nearly 0 the bin is skipped.
            const double difference = x - y, whole = method == HIST_CHI_SQUARE ? x : x + y;
            if (std::abs(whole) > DBL_EPSILON) result += difference * difference / whole;
        } else if (other) {
            // A bin missing on either side would add 0, so leaving it out changes nothing.
            // Correlation passes here too, but its answer comes from the sums alone.
            result += method == HIST_INTERSECTION ? (x <= y ? x : y) : std::sqrt(x * y);
        }
    });
    // The first walk never sees bins that are stored only in the second histogram, so the sums of
    // the second need a walk of their own.
    forBins(b, [&](double y, KxSparseNode* node) {
        sums.s2 += y;
        sums.s22 += y * y;
        // What only the second one has differs by all of it.
        if (method == HIST_CHI_SQUARE_ALTERNATIVE && !sparseValue(a, indicesOf(b, node), Missing::Ignore)) result += y;
    });
    if (method == HIST_CORRELATION) {
        // Correlation is taken over the whole grid, stored or not: sizes 3 and 4 give 12. A double
        // keeps large products from overflowing.
        double binCount = 1;
        for (int i = 0; i < a->dims; i++) binCount *= a->size[i];
        return sums.correlation(binCount);
    }
    if (method == HIST_BHATTACHARYYA) return sums.bhattacharyya(result);
    return method == HIST_CHI_SQUARE_ALTERNATIVE ? 2 * result : result;
}

void kxCalcArrHist(KxArr** arr, KxHistogram* hist, int accumulate, const KxArr* maskarr) {
    const std::vector<Mat> images = imagesOf(arr, hist);
    const int dims = static_cast<int>(images.size());
    const std::vector<int> sizes = sizesOf(hist);
    const Mat mask = operand(maskarr);
    Ranges ranges(hist);
    if (KxSparseMat* const bins = sparseBins(hist)) {
        // The copy starts with the present counts, so that calcHist can add to them when
        // accumulate is set.
        SparseMat counts = copySparse(hist);
        calcHist(images.data(), dims, nullptr, mask, counts, dims, sizes.data(), ranges.get(), ranges.uniform,
                 accumulate != 0);
        // The copy now holds the full result. Without clearing, old nodes that it lacks would
        // survive the writing back.
        clearNodes(bins);
        for (SparseMatConstIterator it = counts.begin(); it != counts.end(); ++it)
            *reinterpret_cast<float*>(sparseValue(bins, it.node()->indices, Missing::Add)) = it.value<float>();
    } else {
        calcHist(images.data(), dims, nullptr, mask, denseBins(hist), dims, sizes.data(), ranges.get(), ranges.uniform,
                 accumulate != 0);
    }
}

void kxCalcArrBackProject(KxArr** arr, KxArr* dstarr, const KxHistogram* hist) {
    const std::vector<Mat> images = imagesOf(arr, hist);
    const int dims = static_cast<int>(images.size());
    const Mat dst = ResultMat(dstarr);
    KX_Check(dst.size() == images[0].size() && dst.depth() == images[0].depth() && dst.channels() == 1,
             "_dst.size() == images[0].size() && _dst.depth() == images[0].depth()");
    Ranges ranges(hist);
    if (sparseBins(hist))
        calcBackProject(images.data(), dims, nullptr, copySparse(hist), dst, ranges.get(), 1, ranges.uniform);
    else
        calcBackProject(images.data(), dims, nullptr, denseBins(hist), dst, ranges.get(), 1, ranges.uniform);
}

void kxCalcArrBackProjectPatch(KxArr** arr, KxArr* dstarr, KxSize patch, KxHistogram* hist, int method, double factor) {
    const std::vector<Mat> images = imagesOf(arr, hist);
    KX_Require(factor > 0, Error::OutOfRange, "Bad normalization factor (set it to 1.0 if unsure)");
    KX_Require(patch.width > 0 && patch.height > 0, Error::BadSize, "The patch width and height must be positive");
    KX_Require(!images.empty(), Error::OutOfRange, "Invalid number of dimensions");
    for (const Mat& m : images)
        KX_Require(m.size() == images[0].size(), Error::UnmatchedSizes, "The images must have one size");
    // This scales the caller's histogram itself, and it stays that way after the call.
    kxNormalizeHist(hist, factor);

    ResultMat dst(dstarr);
    KX_Require(dst.type() == KX_32FC1, Error::UnsupportedFormat, "Resultant image must have 32fC1 type");
    // One value for each position at which the patch fits entirely: images of 100 x 80 with a
    // patch of 10 x 8 need a map of 91 x 73.
    KX_Require(dst.cols == images[0].cols - patch.width + 1 && dst.rows == images[0].rows - patch.height + 1,
               Error::UnmatchedSizes,
               "The output map must be (W-w+1 x H-h+1), where the input images are (W x H) each and the patch is "
               "(w x h)");
    KxHistogram* copy = nullptr;
    // The copy provides matching kind, sizes and ranges; its bins are replaced at every position.
    kxCopyHist(hist, &copy);
    const OwnedHistogram ofPatch(copy);
    std::vector<KxMatND> headers(images.size());
    std::vector<KxArr*> views;
    // The views point into headers, so that vector must not grow from here on. Just its elements
    // are replaced, window by window.
    for (KxMatND& header : headers) views.push_back(&header);
    for (int y = 0; y < dst.rows; y++)
        for (int x = 0; x < dst.cols; x++) {
            for (size_t i = 0; i < images.size(); i++)
                headers[i] = kxMatND(images[i](Rect(x, y, patch.width, patch.height)));
            kxCalcArrHist(views.data(), copy, 0, nullptr);
            kxNormalizeHist(copy, factor);
            // The patch goes first, which matters for chi-square, where the divisor comes from the
            // first histogram.
            dst.at<float>(y, x) = static_cast<float>(kxCompareHist(copy, hist, method));
        }
}

void kxCalcBayesianProb(KxHistogram** src, int count, KxHistogram** dst) {
    KX_Require(src && dst, Error::NullPointer, "NULL histogram array pointer");
    KX_Require(count >= 2, Error::OutOfRange, "Too small number of histograms");
    for (int i = 0; i < count; i++) {
        require(src[i]);
        require(dst[i]);
        KX_Require(!sparseBins(src[i]) && !sparseBins(dst[i]), Error::BadArgument,
                   "The function supports dense histograms only");
    }
    // A clone, so that summing doesn't change the first source.
    Mat total = denseBins(src[0]).clone();
    for (int i = 1; i < count; i++) add(total, denseBins(src[i]), total);
    // From here on total holds reciprocals, and multiplying by it divides by the sum: bins of 1
    // and 3 become 0.25 and 0.75.
    divide(1, total, total);
    for (int i = count - 1; i >= 0; i--) multiply(denseBins(src[i]), total, denseBins(dst[i]));
}

void kxCalcProbDensity(const KxHistogram* hist, const KxHistogram* mask, KxHistogram* dst, double scale) {
    KX_Require(scale > 0, Error::OutOfRange, "scale must be positive");
    KX_Require(isValid(hist) && isValid(mask) && isValid(dst), Error::BadArgument, "Invalid histogram pointer[s]");
    const Mat whole = denseBins(hist), part = denseBins(mask), density = denseBins(dst);
    KX_Require(whole.type() == KX_32F && part.type() == KX_32F && density.type() == KX_32F, Error::UnsupportedFormat,
               "All histograms must have 32fC1 type");
    forRuns(
        1 << 30,
        [=](const auto& p, int n) {
            const float *const wholes = reinterpret_cast<float*>(p[0]), *const parts = reinterpret_cast<float*>(p[1]);
            float* const out = reinterpret_cast<float*>(p[2]);
            for (int i = 0; i < n; i++) {
                const float s = wholes[i], m = parts[i];
                // The negated test also sends NaN to 0. With scale 255, a part of 1 in a whole of
                // 4 gives 63.75, and a part greater than its whole is capped at 255.
                out[i] = static_cast<float>(!(s > FLT_EPSILON) ? 0 : m <= s ? m * scale / s : scale);
            }
        },
        whole, part, density);
}

// Works on images, not on a histogram record, and writes through a header over the caller's array,
// which must already fit the result.
void kxEqualizeHist(const KxArr* src, KxArr* dst) {
    const Mat result = ResultMat(dst);  // of fixed size and type
    equalizeHist(operand(src), result);
}
