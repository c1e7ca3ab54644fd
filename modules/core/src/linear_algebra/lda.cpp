// Linear discriminant analysis: samples of one class shall lie close together, the classes far apart. The directions
// are the eigenvectors of the scatter between classes over that within them.
#include <algorithm>
#include <cfloat>
#include <cmath>
#include <iostream>
#include <vector>

#include "core/src/persistence/saving.hpp"
#include "kestrix2/core/expr.hpp"
#include "kestrix2/core/linear_algebra.hpp"
#include "kestrix2/core/matrix_operations.hpp"
#include "kestrix2/core/persistence.hpp"
#include "kestrix2/core/stat.hpp"

namespace kx {

namespace {

// All values of an array in one row.
Mat flattened(const Mat& m) { return (m.isContinuous() ? m : m.clone()).reshape(1, 1); }

// Every matrix becomes one row of doubles, its channels counted as values of their own: a 2x2
// matrix with 3 channels gives 12. The first matrix sets the row length that the others must
// match. An empty list gives an empty matrix.
Mat asRowMatrix(const std::vector<Mat>& src) {
    if (src.empty()) return Mat();
    const auto valuesOf = [](const Mat& m) { return static_cast<int>(m.total() * m.channels()); };
    const int d = valuesOf(src[0]);
    Mat data(static_cast<int>(src.size()), d, KX_64F);
    for (int i = 0; i < data.rows; i++) {
        const int values = valuesOf(src[i]);
        KX_Require(values == d, Error::BadArgument,
                   format("Wrong number of elements in matrix #%d! Expected %d was %d.", i, d, values));
        flattened(src[i]).convertTo(data.row(i), KX_64F);
    }
    return data;
}

// The columns of `m` in this order, as many as are wanted.
Mat arranged(const Mat& m, const Mat& order, int wanted) {
    // `order` holds column numbers as int: with 2, 0, 1 and two wanted, the result is columns 2
    // and 0 of `m`.
    Mat result(m.size(), m.type());
    for (int i = 0; i < m.cols; i++) m.col(order.at<int>(i)).copyTo(result.col(i));
    return result.colRange(0, wanted);
}

// Brings both scatters to units in which the inverse of the first one and the eigenvectors keep their digits; returns
// these for each feature, the largest as 1.
Mat toUnits(Mat& within, Mat& between, const Mat& mean, int samples) {
    const int D = within.rows;
    const Mat one = Mat::eye(D, D, KX_64F);
    Mat units(D, 1, KX_64F), scaled;
    // Those that make a feature's part of `scatter` about 1, unless rounding is all that scatters.
    const auto scale = [&](const Mat& scatter) {
        for (int i = 0; i < D; i++) {
            const double size = scatter.at<double>(i, i), center = mean.at<double>(i);
            // A centred value may be off by about `rounding` times the feature's magnitude.
            // Squared and summed over the samples, that is the scatter a constant feature could
            // show.
            const double rounding = samples * DBL_EPSILON, square = center * center + between.at<double>(i, i);
            const bool isReal = size > samples * rounding * rounding * square;
            // Halving the exponent puts size * unit^2 between 1 and 4, and a power of two leaves
            // the digits alone: size 100 has exponent 6, so the unit is 1/8 and gives 1.5625; size
            // 0.1 has exponent -4, so the unit is 4 and gives 1.6. A feature without real scatter
            // gets 0.
            units.at<double>(i) = isReal ? std::ldexp(1, -(std::ilogb(size) >> 1)) : 0;
        }
        scaled = within.mul(units * units.t());
    };
    scale(within);
    // Cholesky works in place, hence a matrix of its own. With 1e-10 taken off the diagonal it
    // fails unless the smallest eigenvalue lies clearly above zero; a unit of 0 leaves a negative
    // diagonal element and fails too.
    Mat rest = scaled - one * 1e-10;
    const bool isRegular = Cholesky(rest.ptr<double>(), rest.step, D, nullptr, 0, 0);
    // The total scatter also measures features that differ between classes but not within them,
    // whose unit would otherwise be 0.
    if (!isRegular) scale(within + between);
    double least, most;
    minMaxLoc(units, &least, &most);
    if (!isRegular) {
        // Features that never change within a class, or follow from others, get a little scatter of their own.
        within = scaled + one * 1e-7;
    } else if (most <= least * 0x1p16) {
        // Units within a factor of 2^16 are replaced by one for all: 1/8 and 4 differ by 32, so
        // both become 4. A common factor cancels between the inverse and the other scatter.
        units = Scalar(most);
        within *= most * most;
    } else {
        within = scaled;
    }
    between = between.mul(units * units.t());
    // Dividing by the largest unit changes just the length of the eigenvectors. If no feature
    // scatters beyond rounding, the units are all 0 and ones are returned.
    return most > 0 ? Mat(units * (1 / most)) : Mat::ones(D, 1, KX_64F);
}

void requireShapes(const Mat& W, const Mat& src, int expected, const char* function) {
    KX_RequireIn(function, src.cols == expected, Error::BadArgument,
                 format("Wrong shapes for given matrices. Was size(src) = (%d,%d), size(W) = (%d,%d).", src.rows,
                        src.cols, W.rows, W.cols));
}

}  // namespace

LDA::LDA(int numComponents_) : numComponents(numComponents_) {}
LDA::LDA(InputArrayOfArrays samples, InputArray labels, int numComponents_) : numComponents(numComponents_) {
    compute(samples, labels);
}
LDA::~LDA() = default;

// A list gives one sample per matrix, a single matrix one sample per row.
void LDA::compute(InputArrayOfArrays samples, InputArray labels) {
    const int kind = samples.kind();
    if (kind == _InputArray::STD_VECTOR_MAT || kind == _InputArray::STD_ARRAY_MAT) {
        std::vector<Mat> list;
        samples.getMatVector(list);
        return lda(asRowMatrix(list), labels);
    }
    KX_Require(samples.isMat(), Error::BadArgument, format("InputArray Datatype %d is not supported.", kind));
    lda(samples, labels);
}

void LDA::lda(InputArrayOfArrays _samples, InputArray _labels) {
    const Mat labels = _labels.getMat();
    KX_Require(labels.empty() || labels.type() == KX_32SC1, Error::BadArgument, "Labels must be 32-bit integers.");
    Mat data;
    _samples.getMat().convertTo(data, KX_64F);
    const int N = data.rows, D = data.cols;

    std::vector<int> classOf;
    if (!labels.empty()) flattened(labels).copyTo(classOf);
    // Labels may be any integers; they become indices into the sorted distinct ones: 7, -2, 7, 40
    // turn into 1, 0, 1, 2. Every class thus has a sample, and `count` is nowhere 0 when it
    // divides.
    std::vector<int> classes = classOf;
    std::sort(classes.begin(), classes.end());
    classes.erase(std::unique(classes.begin(), classes.end()), classes.end());
    for (int& label : classOf)
        label = static_cast<int>(std::lower_bound(classes.begin(), classes.end(), label) - classes.begin());
    const int C = static_cast<int>(classes.size());
    KX_Require(C > 1, Error::BadArgument,
               "At least two classes are needed to perform a LDA. Reason: Only one class was given!");
    KX_Require(classOf.size() == static_cast<size_t>(N), Error::BadArgument,
               format("The number of samples must equal the number of labels. Given %zu labels, %d samples. ",
                      classOf.size(), N));
    // The centred samples span at most N - C dimensions, so `within` is singular here and relies
    // on what toUnits() adds to its diagonal.
    if (N < D)
        std::cout << "Warning: Less observations than feature dimension given!Computation will probably fail."
                  << std::endl;
    // The class means, weighted by their counts, average to `mean`, so their differences from it
    // span at most C - 1 directions. Further ones would separate nothing.
    const int components = numComponents <= 0 ? C - 1 : std::min(numComponents, C - 1);

    Mat mean(1, D, KX_64F, 0), means(C, D, KX_64F, 0);
    std::vector<int> count(C);
    for (int i = 0; i < N; i++) {
        mean += data.row(i);
        means.row(classOf[i]) += data.row(i);
        count[classOf[i]]++;
    }
    mean *= 1.0 / N;
    for (int c = 0; c < C; c++) means.row(c) *= 1.0 / count[c];
    for (int i = 0; i < N; i++) data.row(i) -= means.row(classOf[i]);

    Mat within, between(D, D, KX_64F, 0), ofClass;
    mulTransposed(data, within, true);
    // A class adds one product here however many samples it has, while `mean` is that of all
    // samples.
    for (int c = 0; c < C; c++) {
        mulTransposed(means.row(c), ofClass, true, mean);
        between += ofClass;
    }
    const Mat units = toUnits(within, between, mean, N);
    invert(within, within);
    EigenvalueDecomposition found;
    // The product of two symmetric matrices needn't be symmetric, so a solver for symmetric ones
    // wouldn't do.
    found.compute(within * between);

    const Mat values = found.eigenvalues().reshape(1, 1);
    Mat order;
    sortIdx(values, order, SORT_BY_ROW | SORT_DESCEND);
    eigenvaluesMat = arranged(values, order, components);
    eigenvectorsMat = arranged(found.eigenvectors(), order, components);
    // Back to the features as given: for samples scaled to u * x, an eigenvector w sums up w * u *
    // x, so w * u is the direction for x itself. The eigenvalues stay, as the units cancel in
    // them.
    for (int i = 0; i < D; i++) eigenvectorsMat.row(i) *= units.at<double>(i);
}

Mat LDA::project(InputArray src) { return subspaceProject(eigenvectorsMat, noArray(), src); }

// The directions are neither orthogonal nor of one length, so that their transposed matrix doesn't lead back.
Mat LDA::reconstruct(InputArray src) {
    Mat back;
    // The pseudo-inverse is transposed because subspaceReconstruct() transposes its first argument
    // again.
    if (!eigenvectorsMat.empty()) back = eigenvectorsMat.inv(DECOMP_SVD).t();
    return subspaceReconstruct(back, noArray(), src);
}

Mat LDA::subspaceProject(InputArray _W, InputArray _mean, InputArray _src) {
    const Mat W = _W.getMat(), src = _src.getMat();
    Mat X, mean = _mean.getMat();
    requireShapes(W, src, W.rows, __func__);
    KX_Require(mean.empty() || mean.total() == static_cast<size_t>(src.cols), Error::BadArgument,
               format("Wrong mean shape for the given data matrix. Expected %d, but was %zu.", src.cols, mean.total()));
    src.convertTo(X, W.type());
    if (!mean.empty()) {
        flattened(mean).convertTo(mean, W.type());
        for (int i = 0; i < X.rows; i++) X.row(i) -= mean;
    }
    return X * W;
}

// Gives src * W^T + mean. That leads back from subspaceProject() if the columns of W are
// orthonormal and the sample, less the mean, lies in their span.
Mat LDA::subspaceReconstruct(InputArray _W, InputArray _mean, InputArray _src) {
    const Mat W = _W.getMat(), src = _src.getMat();
    Mat Y, mean = _mean.getMat();
    requireShapes(W, src, W.cols, __func__);
    KX_Require(
        mean.empty() || mean.total() == static_cast<size_t>(W.rows), Error::BadArgument,
        format("Wrong mean shape for the given eigenvector matrix. Expected %d, but was %zu.", W.rows, mean.total()));
    src.convertTo(Y, W.type());
    Mat X = Y * W.t();
    if (!mean.empty()) {
        flattened(mean).convertTo(mean, W.type());
        for (int i = 0; i < X.rows; i++) X.row(i) += mean;
    }
    return X;
}

void LDA::save(const std::string& filename) const {
    FileStorage fs = openToSave(filename, __func__);
    save(fs);
    fs.release();
}
// Once there are eigenvalues, their number is written instead of the one asked for. A model made
// with 0 from 3 classes stores 2; after loading, compute() with 5 classes then keeps 2 components,
// not 4.
void LDA::save(FileStorage& fs) const {
    const int components = eigenvaluesMat.empty() ? numComponents : eigenvaluesMat.cols;
    fs << "num_components" << components << "eigenvalues" << eigenvaluesMat << "eigenvectors" << eigenvectorsMat;
}
void LDA::load(const std::string& filename) {
    const FileStorage fs(filename, FileStorage::READ);
    KX_Require(fs.isOpened(), Error::Unspecified, "File can't be opened for reading!");
    load(fs);
}
void LDA::load(const FileStorage& fs) {
    read(fs["num_components"], numComponents, 0);
    read(fs["eigenvalues"], eigenvaluesMat);
    read(fs["eigenvectors"], eigenvectorsMat);
}

}  // namespace kx
