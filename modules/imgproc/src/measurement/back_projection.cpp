// The bin of every pixel as an image.
#include "core/src/arrays/outputs.hpp"
#include "core/src/numbers/tables.hpp"
#include "imgproc/src/measurement/histogram_bins.hpp"
#include "kestrix2/core/lut.hpp"
#include "kestrix2/core/saturate.hpp"
#include "kestrix2/imgproc/histogram.hpp"

namespace kx {

namespace {

// Replaces each pixel by the scaled value of the histogram bin it falls into, or by 0 if it lies
// outside the ranges. A BinFinder locates the bins, and the result has the size and depth it
// reports. Dense histograms are read through byte offsets or, for plain bytes, through a table;
// sparse ones are looked up by index. The overload for vectors only normalizes its arguments and
// then joins the dense path.
Mat createProjection(OutputArray out, BinFinder& finder, Mat* hist = nullptr) {
    std::vector<Mat*> inputs = finder.inputs();
    // The histogram is read while the output is written, so it is listed among the inputs as well.
    if (hist) inputs.push_back(hist);
    return createOutput(out, finder.size().height, finder.size().width, finder.depth(), inputs);
}

void projectDense(const Mat* images, int nimages, const int* channels, Mat hist, int dims, OutputArray _dst,
                  const float* const* ranges, double scale_, bool uniform) {
    KX_AssertIn("calcBackProject", hist.depth() == KX_32F);
    BinFinder finder(images, nimages, channels, {dims, hist.size.p, ranges, uniform}, "calcBackProject");
    Mat dst = createProjection(_dst, finder, &hist);
    const float scale = static_cast<float>(scale_);

    // With bytes as the only input there are just 256 possible results, so they are computed once
    // and looked up for each pixel.
    if (const Mat bytes = finder.bytes(); !bytes.empty()) {
        Mat_<uchar> table(1, 256);
        for (int v = 0; v < 256; v++) {
            const int bin = finder.binsOfBytes()[v];
            // The bin is a row of the histogram. A count of 40 at scale 0.5 gives 20, a count of
            // 600 would give 300 and is stored as 255.
            table(0, v) = bin < 0 ? 0 : saturate_cast<uchar>(*hist.ptr<float>(bin) * scale);
        }
        return LUT(bytes, table, dst);
    }
    withType<uchar, ushort, float>(finder.depth(), [&]<class T>() {
        // The steps of the histogram turn bin indices into one offset in bytes from its start. A
        // negative offset marks a pixel outside the ranges and must not be read.
        finder.forOffsetRuns(dst, hist.step.p, [&](uchar* out, int n, const ptrdiff_t* offsets) {
            const auto value = [&](ptrdiff_t offset) { return *reinterpret_cast<const float*>(hist.data + offset); };
            for (int k = 0; k < n; k++)
                reinterpret_cast<T*>(out)[k] = offsets[k] < 0 ? T(0) : saturate_cast<T>(value(offsets[k]) * scale);
        });
    });
}

}  // namespace

void calcBackProject(const Mat* images, int nimages, const int* channels, InputArray _hist, OutputArray backProject,
                     const float** ranges, double scale, bool uniform) {
    const Mat hist = _hist.getMat();
    // A single column counts as one dimension: 256 x 1 has one, 30 x 32 has two. A single row
    // still counts as two here.
    const int dims = hist.dims == 2 && hist.size[1] == 1 ? 1 : hist.dims;
    KX_Assert(dims > 0 && !hist.empty());
    projectDense(images, nimages, channels, hist, dims, backProject, ranges, scale, uniform);
}

void calcBackProject(const Mat* images, int nimages, const int* channels, const SparseMat& hist,
                     OutputArray backProject, const float** ranges, double scale, bool uniform) {
    const int dims = hist.dims();
    KX_Assert(dims > 0);
    KX_Assert(hist.type() == KX_32F);
    BinFinder finder(images, nimages, channels, {dims, hist.size(), ranges, uniform}, __func__);
    Mat dst = createProjection(backProject, finder);
    // Allocated once and overwritten for each pixel.
    std::vector<int> index(dims);
    withType<uchar, ushort, float>(finder.depth(), [&]<class T>() {
        finder.forPixelRuns(dst, [&](uchar* out, int n, const int* const* bins) {
            for (int k = 0; k < n; k++) {
                int outside = 0;
                // Stores each index and gathers the signs: one negative bin, as in 3 and -1, makes
                // the whole value negative. The lookup below is then skipped.
                for (int i = 0; i < dims; i++) outside |= index[i] = bins[i][k];
                reinterpret_cast<T*>(out)[k] =
                    outside < 0 ? T(0) : saturate_cast<T>(hist.value<float>(index.data()) * static_cast<float>(scale));
            }
        });
    });
}

// The channels of a histogram are one more dimension of it.
void calcBackProject(InputArrayOfArrays _images, const std::vector<int>& channels, InputArray _hist, OutputArray dst,
                     const std::vector<float>& ranges, double scale) {
    Mat hist = _hist.getMat();
    if (hist.channels() > 1) {
        // The new header is given sizes but no steps, so the data must be without gaps. A 30 x 32
        // histogram of 3 channels becomes 30 x 32 x 3 of one channel, over the same data.
        KX_Check(hist.isContinuous(), "H0.isContinuous()");
        std::vector<int> sizes(hist.size.p, hist.size.p + hist.dims);
        sizes.push_back(hist.channels());
        hist = Mat(static_cast<int>(sizes.size()), sizes.data(), hist.depth(), hist.data);
    }
    const bool isVector = hist.rows == 1 || hist.cols == 1;
    int dims = hist.dims;
    const std::vector<Mat> images = listOf(_images);
    const size_t nimages = images.size(), rsz = ranges.size(), csz = channels.size();
    KX_Assert(nimages > 0);
    // Ranges are a lower and an upper limit per dimension. A vector may do with one pair, and
    // images of bytes need none.
    KX_Check(rsz == size_t(dims) * 2 || (rsz == 2 && isVector) || (rsz == 0 && images[0].depth() == KX_8U),
             "rsz == dims*2 || (rsz == 2 && _1d) || (rsz == 0 && images.depth(0) == KX_8U)");
    KX_Check(csz == 0 || csz == size_t(dims) || (csz == 1 && isVector), "csz == 0 || csz == dims || (csz == 1 && _1d)");
    KX_Assert(!hist.empty());

    // A vector is taken as one-dimensional if there is one channel, one pair of limits, or neither
    // of them and a single image. With two channels and four limits it remains two-dimensional.
    if (isVector && (csz == 1 || rsz == 2 || (csz == 0 && rsz == 0 && nimages == 1))) {
        dims = 1;
        // Bins are addressed as rows, so a 1 x 256 histogram is turned into 256 x 1.
        if (hist.rows == 1) hist = hist.reshape(0, hist.cols);
    }
    std::vector<const float*> pairs;
    // Each entry points at the lower limit of its pair inside ranges: for 0, 180, 0, 256 these are
    // elements 0 and 2.
    for (size_t i = 0; i < rsz; i += 2) pairs.push_back(&ranges[i]);
    projectDense(images.data(), static_cast<int>(nimages), csz ? channels.data() : nullptr, hist, dims, dst,
                 rsz ? pairs.data() : nullptr, scale, true);
}

}  // namespace kx
