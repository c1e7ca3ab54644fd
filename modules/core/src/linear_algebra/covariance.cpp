// What samples have in common: their covariance, and distances under it.
//
// Sums are taken in double precision. The order of their terms and what is fused are part of the result.
#include <cmath>

#include "kestrix2/core/linear_algebra.hpp"
#include "kestrix2/core/matrix_operations.hpp"
#include "kestrix2/core/memory.hpp"

namespace kx {

namespace {

// Four products join the sum together, the last ones each by itself.
template <class A, class B>
double dotInFours(const A* a, const B* b, int n) {
    const auto join = [=](int i, double s) {
        return std::fma(static_cast<double>(a[i]), static_cast<double>(b[i]), s);
    };
    double sum = 0;
    int i = 0;
    // For n = 10 this takes two groups and leaves elements 8 and 9 to the next loop; below 4 it is
    // skipped.
    for (; i <= n - 4; i += 4) {
        // Only this product is rounded by itself. Those of i, i + 2 and i + 3 are fused onto it in
        // that order, and the group then joins the sum in one addition. Another order may change
        // the last bits.
        const double first = static_cast<double>(a[i + 1]) * static_cast<double>(b[i + 1]);
        sum += join(i + 3, join(i + 2, join(i, first)));
    }
    for (; i < n; i++) sum = join(i, sum);
    return sum;
}

// A negative type means that the caller has no preference.
int depthOr(int type, int usual) { return type >= 0 ? KX_MAT_DEPTH(type) : usual; }

// Returns the mean of the samples; that is `mean`, unless it is empty.
Mat covariance(const Mat& samples, bool inRows, Mat mean, OutputArray covar, int flags, int depth) {
    if (mean.empty()) reduce(samples, mean, inRows ? 0 : 1, KX_REDUCE_AVG, depth);
    const double scale = flags & KX_COVAR_SCALE ? 1.0 / (inRows ? samples.rows : samples.cols) : 1;
    // Five samples of 3 values give a 3 by 3 matrix if KX_COVAR_NORMAL is set and 5 by 5
    // otherwise. Which side to transpose depends on the layout too, hence the comparison; !! makes
    // the flag a bool for it.
    mulTransposed(samples, covar, inRows == !!(flags & KX_COVAR_NORMAL), mean, scale, depth);
    return mean;
}

// Arrays of one size and type as the rows of a matrix.
Mat joinSamples(const Mat* samples, size_t n, const char* wrongSize, const char* wrongType) {
    const Mat& first = samples[0];
    // The elements of one sample become the columns of a row, and their number must fit an int.
    KX_CheckIn("calcCovarMatrix", first.dims <= 2 && first.total() <= INT_MAX, "dims <= 2 && total() <= INT_MAX");
    Mat rows(static_cast<int>(n), static_cast<int>(first.total()), first.type());
    for (int i = 0; i < rows.rows; i++) {
        KX_CheckIn("calcCovarMatrix", samples[i].size == first.size, wrongSize);
        KX_CheckIn("calcCovarMatrix", samples[i].type() == first.type(), wrongType);
        // The target is a header over row i with the shape and type of the sample, so the copy
        // lands in `rows` without a new allocation.
        samples[i].copyTo(Mat(first.size(), first.type(), rows.ptr(i)));
    }
    return rows;
}

}  // namespace

void calcCovarMatrix(const Mat* data, int nsamples, Mat& covar, Mat& mean, int flags, int ctype) {
    KX_Assert(data);
    KX_Assert(nsamples > 0);
    const bool isGiven = flags & KX_COVAR_USE_AVG;
    const Size size = data[0].size();
    // Never below KX_32F, so integer samples don't get an integer mean.
    const int depth = std::max({depthOr(ctype, data[0].depth()), mean.depth(), KX_32F});
    KX_Check(!isGiven || mean.size() == size, "_mean.size() == size");
    const Mat samples = joinSamples(data, nsamples, "data[i].size() == size", "data[i].type() == type");
    Mat used;
    if (isGiven) {
        mean.convertTo(used, depth);
        // Laid out as one row, like the joined samples it is subtracted from.
        used = used.reshape(1, 1);
    }
    used = covariance(samples, true, used, covar, flags, depth);
    // The computed mean gets the shape of a sample back; a given one is left alone.
    if (!isGiven) mean = used.reshape(1, size.height);
}

void calcCovarMatrix(InputArray _samples, OutputArray covar, InputOutputArray _mean, int flags, int ctype) {
    const bool isGiven = flags & KX_COVAR_USE_AVG;
    const int kind = _samples.kind();
    const bool isList = kind == _InputArray::STD_VECTOR_MAT || kind == _InputArray::STD_ARRAY_MAT;
    // Lists are joined into rows, whatever the flags say.
    const bool inRows = isList || flags & KX_COVAR_ROWS;
    Mat samples, mean = _mean.getMat();
    Size size;  // of the mean
    if (isList) {
        std::vector<Mat> src;
        _samples.getMatVector(src);
        KX_Assert(src.size() > 0);
        samples = joinSamples(src.data(), src.size(), "(*each).size() == size", "(*each).type() == type");
        size = src[0].size();
    } else {
        samples = _samples.getMat();
        // A single matrix needs exactly one of the two layout flags.
        KX_Assert(((flags & KX_COVAR_ROWS) != 0) ^ ((flags & KX_COVAR_COLS) != 0));
        const int nsamples = inRows ? samples.rows : samples.cols;
        KX_Assert(nsamples > 0);
        size = inRows ? Size(samples.cols, 1) : Size(1, samples.rows);
    }
    const bool isEmptyVector = mean.empty() && !_mean.isMat();  // which says nothing about the covariance
    const bool counts = isGiven || (isList && !isEmptyVector);
    const int depth = std::max({depthOr(ctype, samples.depth()), counts ? mean.depth() : KX_32F, int(KX_32F)});
    if (isGiven) {
        // A vector arrives as one row; where the mean must be a column, it is turned into one
        // before sizes are compared.
        if (_mean.kind() == _InputArray::STD_VECTOR_VALUES && size.width == 1) mean = mean.reshape(0, mean.cols);
        KX_Check(mean.size() == size, isList ? "_mean.size() == size" : "mean.size() == size");
        mean.convertTo(mean, depth);
        mean = mean.reshape(0, inRows ? 1 : size.height);
    }
    // An empty matrix asks covariance() to compute the mean.
    mean = covariance(samples, inRows, isGiven ? mean : Mat(), covar, flags, depth);
    // A given mean is written back only if its depth had to change and its type may.
    if (_mean.needed() && (!isGiven || (_mean.depth() != depth && !_mean.fixedType())))
        mean.reshape(0, size.height).copyTo(_mean);
}

// ---- Distance ----

namespace {

template <class T>
double distance(const Mat& v1, const Mat& v2, const Mat& icovar) {
    const int n = icovar.rows;
    AutoBuffer<double> difference(n);
    // Both arguments are flattened row by row, so rows and columns serve equally as vectors.
    for (int y = 0; y < v1.rows; y++)
        for (int x = 0; x < v1.cols; x++) difference[y * v1.cols + x] = v1.at<T>(y, x) - v2.at<T>(y, x);
    double sum = 0;
    // Each row of icovar times the difference is weighted by the difference itself. With the
    // identity and a difference of (3, 4) the sum is 9 + 16 = 25 and the distance 5.
    for (int i = 0; i < n; i++) sum = std::fma(dotInFours(difference.data(), icovar.ptr<T>(i), n), difference[i], sum);
    return std::sqrt(sum);
}

}  // namespace

// Expects the covariance already inverted, with as many rows and columns as the vectors have
// elements.
double Mahalanobis(InputArray _v1, InputArray _v2, InputArray _icovar) {
    const Mat v1 = _v1.getMat(), v2 = _v2.getMat(), icovar = _icovar.getMat();
    const int type = v1.type();
    KX_Assert(type == v2.type());
    KX_Assert(type == icovar.type());
    KX_Assert(v1.dims <= 2 && v2.dims <= 2 && v1.channels() == 1);
    const Size sz = v1.size();
    const size_t len = v1.total();
    KX_Assert(sz == v2.size());
    KX_Check(len == size_t(icovar.rows) && len == size_t(icovar.cols), "len == icovar.rows && len == icovar.cols");
    KX_Require(type == KX_32F || type == KX_64F, Error::UnsupportedFormat, "");
    // The element type of the chosen function must match the data, as rows are read through plain
    // pointers of that type.
    return (type == KX_32F ? distance<float> : distance<double>)(v1, v2, icovar);
}

}  // namespace kx
