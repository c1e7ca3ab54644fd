// Products of a matrix with itself, and what they tell of samples: covariances and distances.
//
// Sums are taken in double precision. The order of their terms and what is fused are part of the result.
#include <cmath>

#include "core/src/arrays/outputs.hpp"
#include "core/src/linear_algebra/tiles.hpp"
#include "kestrix2/core/arithm.hpp"
#include "kestrix2/core/copy.hpp"
#include "kestrix2/core/linear_algebra.hpp"
#include "kestrix2/core/matrix_operations.hpp"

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
    for (; i <= n - 4; i += 4) {
        const double first = static_cast<double>(a[i + 1]) * static_cast<double>(b[i + 1]);
        sum += join(i + 3, join(i + 2, join(i, first)));
    }
    for (; i < n; i++) sum = join(i, sum);
    return sum;
}

// scale * m' * m, or with `ata` false the other order. The sums of large matrices are those of `gemm`.
template <class T>
void multiplyByItself(const Mat& m, bool ata, double scale, bool isLarge, Mat& dst) {
    const int n = dst.rows, length = ata ? m.rows : m.cols;
    const MatrixLines lines = {m.data, n, m.step[ata], m.step[!ata]};
    if (isLarge) scale = static_cast<T>(scale);
    const auto multiply = [&]<class Tile>(Tile) {
        const auto store = [&](int i0, int j0, const double* sums) {
            for (int i = i0; i < std::min(i0 + Tile::rows, n); i++, sums += Tile::cols)
                for (int j = std::max(i, j0); j < std::min(j0 + Tile::cols, n); j++)
                    dst.at<T>(i, j) = static_cast<T>(sums[j - j0] * scale);
        };
        multiplyLines<Tile, T>(lines, lines, orderOfTerms(n, n, length, isLarge && !ata), store, true);
    };
    ata || isLarge ? multiply(RealTile()) : multiply(GroupingTile());
    completeSymm(dst);
}

// The source in the type of the result, less `delta`, which may be a row, a column or one number for all.
Mat difference(const Mat& src, Mat delta, int depth) {
    Mat m = src;
    if (src.depth() != depth) src.convertTo(m, depth);
    if (delta.empty()) return m;
    if (delta.depth() != depth) delta.convertTo(delta, depth);
    if (delta.size() != src.size()) repeat(Mat(delta), src.rows / delta.rows, src.cols / delta.cols, delta);
    Mat result;
    subtract(m, delta, result);
    return result;
}

int depthOr(int type, int usual) { return type >= 0 ? KX_MAT_DEPTH(type) : usual; }

}  // namespace

void mulTransposed(InputArray _src, OutputArray _dst, bool ata, InputArray _delta, double scale, int dtype) {
    Mat src = _src.getMat(), delta = _delta.getMat();
    const int sdepth = src.depth(), ddepth = std::max({depthOr(dtype, sdepth), delta.depth(), KX_32F});
    KX_Assert(src.channels() == 1);
    KX_Assert(src.dims <= 2 && delta.dims <= 2);
    if (!delta.empty()) {
        KX_Assert(delta.channels() == 1);
        KX_Check(delta.rows == src.rows || delta.rows == 1, "(delta.rows == src.rows || delta.rows == 1)");
        KX_Check(delta.cols == src.cols || delta.cols == 1, "(delta.cols == src.cols || delta.cols == 1)");
    }
    const bool exact = sdepth == KX_8U || sdepth == KX_16U || sdepth == KX_16S || sdepth == KX_32F || sdepth == ddepth;
    KX_Require(exact && ddepth <= KX_64F, Error::UnsupportedFormat, "");

    const int n = ata ? src.cols : src.rows;
    Mat dst = createOutput(_dst, n, n, ddepth, {&src, &delta});
    if (dst.empty()) return;
    if (src.empty()) {
        dst = Scalar();
        return;
    }
    const Mat m = difference(src, delta, ddepth);
    const bool isLarge = sdepth == ddepth && std::min(m.rows, m.cols) >= 100;
    (ddepth == KX_32F ? multiplyByItself<float> : multiplyByItself<double>)(m, ata, scale, isLarge, dst);
}

// ---- Covariance ----

namespace {

// Returns the mean of the samples; that is `mean`, unless it is empty.
Mat covariance(const Mat& samples, bool inRows, Mat mean, OutputArray covar, int flags, int depth) {
    if (mean.empty()) reduce(samples, mean, inRows ? 0 : 1, KX_REDUCE_AVG, depth);
    const double scale = flags & KX_COVAR_SCALE ? 1.0 / (inRows ? samples.rows : samples.cols) : 1;
    mulTransposed(samples, covar, inRows == !!(flags & KX_COVAR_NORMAL), mean, scale, depth);
    return mean;
}

// Arrays of one size and type as the rows of a matrix.
Mat joinSamples(const Mat* samples, size_t n, const char* wrongSize, const char* wrongType) {
    const auto require = [](bool holds, const char* text) {
        KX_RequireIn("calcCovarMatrix", holds, Error::AssertionFailed, text);
    };
    const Mat& first = samples[0];
    require(first.dims <= 2 && first.total() <= INT_MAX, "dims <= 2 && total() <= INT_MAX");
    Mat rows(static_cast<int>(n), static_cast<int>(first.total()), first.type());
    for (int i = 0; i < rows.rows; i++) {
        require(samples[i].size == first.size, wrongSize);
        require(samples[i].type() == first.type(), wrongType);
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
    const int depth = std::max({depthOr(ctype, data[0].depth()), mean.depth(), KX_32F});
    KX_Check(!isGiven || mean.size() == size, "_mean.size() == size");
    const Mat samples = joinSamples(data, nsamples, "data[i].size() == size", "data[i].type() == type");
    Mat used;
    if (isGiven) {
        mean.convertTo(used, depth);
        used = used.reshape(1, 1);
    }
    used = covariance(samples, true, used, covar, flags, depth);
    if (!isGiven) mean = used.reshape(1, size.height);
}

void calcCovarMatrix(InputArray _samples, OutputArray covar, InputOutputArray _mean, int flags, int ctype) {
    const bool isGiven = flags & KX_COVAR_USE_AVG;
    const int kind = _samples.kind();
    const bool isList = kind == _InputArray::STD_VECTOR_MAT || kind == _InputArray::STD_ARRAY_MAT;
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
        KX_Assert(((flags & KX_COVAR_ROWS) != 0) ^ ((flags & KX_COVAR_COLS) != 0));
        const int nsamples = inRows ? samples.rows : samples.cols;
        KX_Assert(nsamples > 0);
        size = inRows ? Size(samples.cols, 1) : Size(1, samples.rows);
    }
    const int depth =
        std::max({depthOr(ctype, samples.depth()), isGiven || isList ? mean.depth() : KX_32F, int(KX_32F)});
    if (isGiven) {
        if (_mean.kind() == _InputArray::STD_VECTOR_VALUES && size.width == 1) mean = mean.reshape(0, mean.cols);
        KX_Check(mean.size() == size, isList ? "_mean.size() == size" : "mean.size() == size");
        mean.convertTo(mean, depth);
        mean = mean.reshape(0, inRows ? 1 : size.height);
    }
    mean = covariance(samples, inRows, isGiven ? mean : Mat(), covar, flags, depth);
    if (!isGiven || (_mean.depth() != depth && !_mean.fixedType())) mean.reshape(0, size.height).copyTo(_mean);
}

// ---- Distance ----

namespace {

template <class T>
double distance(const Mat& v1, const Mat& v2, const Mat& icovar) {
    const int n = icovar.rows;
    AutoBuffer<double> difference(n);
    for (int y = 0; y < v1.rows; y++)
        for (int x = 0; x < v1.cols; x++) difference[y * v1.cols + x] = v1.at<T>(y, x) - v2.at<T>(y, x);
    double sum = 0;
    for (int i = 0; i < n; i++) sum = std::fma(dotInFours(difference.data(), icovar.ptr<T>(i), n), difference[i], sum);
    return std::sqrt(sum);
}

}  // namespace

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
    return (type == KX_32F ? distance<float> : distance<double>)(v1, v2, icovar);
}

}  // namespace kx
