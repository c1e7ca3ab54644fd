// Counting the values of images, alone or together.
#include "kestrix2/imgproc/histogram.hpp"

#include <cmath>

#include "core/src/arrays/outputs.hpp"
#include "imgproc/src/measurement/byte_histogram.hpp"
#include "imgproc/src/measurement/histogram_bins.hpp"
#include "kestrix2/core/mathfuncs.hpp"
#include "kestrix2/core/saturate.hpp"

namespace kx {

namespace {

void requireMaskType(const Mat& mask) { KX_AssertIn("calcHist", mask.empty() || mask.type() == KX_8UC1); }

// Floats can't count beyond 2^24: integers do it in the memory of the histogram, or doubles elsewhere where bins hold
// fractions or there may be too many pixels.
template <class Count>
void count(const BinFinder& finder, const Mat& mask, Mat& counts) {
    // Pixels that a mask lets in are added to fractions one by one, which rounds otherwise than their sum.
    const bool addsSums = mask.empty() || std::is_same_v<Count, int>;
    // A single channel of bytes takes the short way: 256 totals are counted first, with the mask
    // if there is one, and then go to their bins by table. Anything else yields an empty Mat and
    // is counted pixel by pixel below.
    if (const Mat bytes = addsSums ? finder.bytes() : Mat(); !bytes.empty()) {
        const ByteHistogram histogram = countBytes(bytes, mask);
        // Several values may share a bin, so their totals add up: with 16 bins from 0 to 256, the
        // values 0 to 15 all go to bin 0. Values outside the ranges have bin -1 and are left out.
        for (int v = 0; v < 256; v++)
            if (const int bin = finder.binsOfBytes()[v]; bin >= 0)
                *counts.ptr<Count>(bin) += static_cast<Count>(histogram[v]);
        return;
    }
    finder.forOffsetRuns(mask, counts.step.p, [&](const uchar* selected, int n, ptrdiff_t* offsets) {
        if (selected) forValues(0, n, [=](int k) { offsets[k] = selected[k] ? offsets[k] : -1; });
        ptrdiff_t outside = 0;
        for (int k = 0; k < n; k++) outside |= offsets[k];
        int counted = n;
        if (outside < 0) {  // the others move together, so that no branch depends on a pixel
            counted = 0;
            // Offsets 8, -1, 4 become 8, 4: -1 is written to place 1, but `counted` stays 1 and 4
            // replaces it. Since `counted` never passes k, no offset is overwritten before it is
            // read.
            for (int k = 0; k < n; k++) {
                const ptrdiff_t offset = offsets[k];
                offsets[counted] = offset;
                counted += offset >= 0;
            }
        }
        for (int k = 0; k < counted; k++) ++*reinterpret_cast<Count*>(counts.data + offsets[k]);
    });
}

template <class Count>
void count(const BinFinder& finder, const Mat& mask, SparseMat& counts, int dims) {
    std::vector<int> index(dims);
    finder.forPixelRuns(mask, [&](const uchar* selected, int n, const int* const* bins) {
        for (int k = 0; k < n; k++) {
            // Starts at -1 for pixels that the mask leaves out; a bin of -1 in some dimension sets
            // the sign bit likewise. Only pixels inside in all dimensions reach the histogram.
            int outside = selected && !selected[k] ? -1 : 0;
            for (int i = 0; i < dims; i++) outside |= index[i] = bins[i][k];
            if (outside >= 0) ++*reinterpret_cast<Count*>(counts.ptr(index.data(), true));
        }
    });
}

// What an integer may hold before all pixels are counted in it.
double roomFor(const BinFinder& finder) {
    // A pixel raises one bin by at most 1, so a bin below this can't overflow. For 1000 x 1000
    // pixels it is 2146483647; it turns negative when there are more pixels than INT_MAX.
    return INT_MAX - static_cast<double>(finder.size().width) * finder.size().height;
}

// Whether integers can go on from all bins.
bool areCounts(const Mat& hist, float room) {
    int others = 0;
    forRuns(
        1 << 30,
        [&](const auto& p, int n) {
            const float* const bins = reinterpret_cast<float*>(p[0]);
            int found = 0;
            for (int i = 0; i < n; i++)
                found |= !((bins[i] >= INT_MIN) & (bins[i] < room) & (bins[i] == std::rint(bins[i])));
            others |= found;
        },
        hist);
    return !others;
}

}  // namespace

void calcHist(const Mat* images, int nimages, const int* channels, InputArray _mask, OutputArray _hist, int dims,
              const int* histSize, const float** ranges, bool uniform, bool accumulate) {
    Mat mask = takeOptional(_mask);
    KX_Assert(dims > 0 && histSize);
    requireMaskType(mask);
    BinFinder finder(images, nimages, channels, {dims, histSize, ranges, uniform}, __func__);
    finder.requireMask(mask);

    const Mat before = accumulate ? _hist.getMat() : Mat();  // held, so that a new histogram can't take its place
    std::vector<int> sizes(histSize, histSize + dims);
    if (dims == 1) sizes.push_back(1);
    std::vector<Mat*> inputs = finder.inputs();
    inputs.push_back(&mask);
    Mat hist = createOutput(_hist, static_cast<int>(sizes.size()), sizes.data(), KX_32F, inputs);

    if (hist.empty()) return;
    // Counting goes on only if createOutput kept the memory and the size of the old histogram;
    // otherwise the new one starts from zero, even with `accumulate`.
    const bool isContinued = before.data == hist.data && before.total() == hist.total();
    const double room = roomFor(finder);
    if (!isContinued) hist = Scalar();
    if (isContinued ? areCounts(hist, static_cast<float>(room)) : room >= 0) {
        // Integers are as wide as 32F, so this header reads the same memory with the same steps.
        // What is continued has to be converted in place before it is counted on, and all goes
        // back to floats at the end.
        Mat counts(hist.dims, hist.size.p, KX_32S, hist.data, hist.step.p);
        if (isContinued) hist.convertTo(counts, KX_32S);
        count<int>(finder, mask, counts);
        counts.convertTo(hist, KX_32F);
        return;
    }
    // Here bins hold fractions, NaN or too large values, or there are too many pixels. NaN would
    // swallow all counts added to it, so it becomes 0 first.
    patchNaNs(hist, 0);
    Mat counts;
    hist.convertTo(counts, KX_64F);
    count<double>(finder, mask, counts);
    counts.convertTo(hist, KX_32F);
}

void calcHist(const Mat* images, int nimages, const int* channels, InputArray _mask, SparseMat& hist, int dims,
              const int* histSize, const float** ranges, bool uniform, bool accumulate) {
    const Mat mask = takeOptional(_mask);
    KX_Assert(dims > 0 && histSize);
    requireMaskType(mask);
    const BinFinder finder(images, nimages, channels, {dims, histSize, ranges, uniform}, __func__);
    finder.requireMask(mask);

    const auto each = [&](auto f) {
        for (SparseMatConstIterator it = hist.begin(); it != hist.end(); ++it) f(it.value<float>(), it.value<int>());
    };
    const bool fits =
        hist.type() == KX_32F && hist.dims() == dims && std::equal(histSize, histSize + dims, hist.size());
    if (!accumulate || !fits) hist.create(dims, histSize, KX_32F);
    const double room = roomFor(finder);
    bool areWhole = room >= 0;
    each([&](float v, int) { areWhole &= std::abs(v) < room && v == std::rint(v); });
    if (areWhole) {
        // Until the last pass the nodes hold integers although the type of `hist` says 32F,
        // including those that count() adds. Thus these three steps belong together.
        each([](float from, int& to) { to = kxRound(from); });
        count<int>(finder, mask, hist, dims);
        each([](float& to, int from) { to = static_cast<float>(from); });
        return;
    }
    each([](float& v, int) { v = v == v ? v : 0; });
    SparseMat counts;
    hist.convertTo(counts, KX_64F);
    count<double>(finder, mask, counts, dims);
    // Counting may have added bins that `hist` doesn't have yet, so they are created while the
    // results are written back.
    for (SparseMatConstIterator it = counts.begin(); it != counts.end(); ++it)
        *reinterpret_cast<float*>(hist.ptr(it.node()->indices, true)) = static_cast<float>(it.value<double>());
}

void calcHist(InputArrayOfArrays _images, const std::vector<int>& channels, InputArray mask, OutputArray hist,
              const std::vector<int>& histSize, const std::vector<float>& ranges, bool accumulate) {
    const int dims = static_cast<int>(histSize.size());
    const std::vector<Mat> images = listOf(_images);
    const size_t nimages = images.size(), rsz = ranges.size(), csz = channels.size();
    KX_Assert(nimages > 0 && dims > 0);
    KX_Check(rsz == 2 * histSize.size() || (rsz == 0 && images[0].depth() == KX_8U),
             "rsz == dims*2 || (rsz == 0 && images.depth(0) == KX_8U)");
    KX_Check(csz == 0 || csz == histSize.size(), "csz == 0 || csz == dims");
    std::vector<const float*> pairs;
    // Each pointer leads to a lower and an upper bound within `ranges`: {0, 180, 0, 256} gives one
    // to 0, 180 and one to 0, 256.
    for (size_t i = 0; i < rsz; i += 2) pairs.push_back(&ranges[i]);
    calcHist(images.data(), static_cast<int>(nimages), csz ? channels.data() : nullptr, mask, hist, dims,
             histSize.data(), rsz ? pairs.data() : nullptr, true, accumulate);
}

}  // namespace kx
