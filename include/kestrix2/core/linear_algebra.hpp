// Linear algebra: products, decompositions, systems of equations, eigenvalues, covariance, clusters, minima.
//
// Matrices have one channel of 32F or 64F unless said otherwise. Outputs may be inputs.
#pragma once

#include "kestrix2/core/algorithm.hpp"
#include "kestrix2/core/hal/linear_algebra.hpp"
#include "kestrix2/core/proxies.hpp"

namespace kx {

// D = alpha * A * B + beta * C, where flags transpose operands. Two channels are complex numbers. C may be left out.
enum GemmFlags { GEMM_1_T = 1, GEMM_2_T = 2, GEMM_3_T = 4 };  // transposed: A, B, C
KX_API void gemm(InputArray A, InputArray B, double alpha, InputArray C, double beta, OutputArray D, int flags = 0);

// scale * (src - delta)' * (src - delta), or with `ata` false the other order. `delta` has the size of `src` or is one
// row, column or number for all; `dtype` gives the depth of the result, at least 32F.
KX_API void mulTransposed(InputArray src, OutputArray dst, bool ata, InputArray delta = noArray(), double scale = 1,
                          int dtype = -1);

// src1 * alpha + src2
KX_API void scaleAdd(InputArray src1, double alpha, InputArray src2, OutputArray dst);

// Multiplies the channels of every element, taken as a vector, by the matrix m. One more column than channels is added.
// The result has as many channels as m has rows.
KX_API void transform(InputArray src, OutputArray dst, InputArray m);

// The same for points of 32F or 64F under a projective map: one more row gives what the others are divided by.
KX_API void perspectiveTransform(InputArray src, OutputArray dst, InputArray m);

KX_API double determinant(InputArray mtx);

// DECOMP_LU and DECOMP_CHOLESKY return 0 and give zeros for a singular matrix, else 1; one whose diagonal spans more
// than 1e15 (1e10 for 32F) may pass for singular. DECOMP_SVD, for any shape, and DECOMP_EIG, for symmetric matrices,
// give the pseudo-inverse and return the smallest singular value over the largest.
KX_API double invert(InputArray src, OutputArray dst, int method = DECOMP_LU);

// Finds x with a * x = b; each column of b is a system of its own. With more rows than columns the least squares, by
// DECOMP_QR, DECOMP_SVD or any method with DECOMP_NORMAL, which also lets DECOMP_CHOLESKY and DECOMP_EIG solve for a
// matrix that isn't symmetric. False if the system is singular, but DECOMP_SVD and DECOMP_EIG return true then and give
// the shortest of the best solutions. With DECOMP_QR or DECOMP_NORMAL, columns that depend on each other may pass for
// regular, with huge values of x. So may, with any method, what rounding leaves of a feature that never changes:
// leave it out. With DECOMP_NORMAL, DECOMP_LU and DECOMP_CHOLESKY may lose half of the digits.
KX_API bool solve(InputArray a, InputArray b, OutputArray x, int method = DECOMP_LU);

// In place, on rows of `astep` bytes: decomposes the m x m matrix A and solves for the n columns of b, which may be
// null. `LU` returns the sign of the row permutation, 0 for a singular matrix.
KX_API int LU(float* A, size_t astep, int m, float* b, size_t bstep, int n);
KX_API int LU(double* A, size_t astep, int m, double* b, size_t bstep, int n);
KX_API bool Cholesky(float* A, size_t astep, int m, float* b, size_t bstep, int n);
KX_API bool Cholesky(double* A, size_t astep, int m, double* b, size_t bstep, int n);

// The eigenvalues of a symmetric matrix in descending order, as a column, and their unit vectors as rows. For a large
// covariance `SVD` gives the same as w and vt in half the time.
KX_API bool eigen(InputArray src, OutputArray eigenvalues, OutputArray eigenvectors = noArray());

// The real parts of the eigenvalues of any square matrix, and their vectors, which are not normalised.
KX_API void eigenNonSymmetric(InputArray src, OutputArray eigenvalues, OutputArray eigenvectors = noArray());

// The same in double precision, and unsorted.
class KX_API EigenvalueDecomposition {
public:
    // A symmetric matrix may be left to `eigen`, which sorts, but is slower. It takes 32F and 64F.
    void compute(InputArray src, bool allowSymmetricPath = true);

    // The real parts, a row in no order (a column from `eigen`), and a column for each: of a pair of complex ones the
    // real and the imaginary part.
    Mat eigenvalues() const { return eigenvaluesOut; }
    Mat eigenvectors() const { return eigenvectorsOut; }

private:
    Mat eigenvaluesOut, eigenvectorsOut;
};

// The singular value decomposition src = u * diag(w) * vt, with the values of w, a column, in descending order.
enum SvdFlags {
    SVD_VALUES_ONLY = 2,  // leave u and vt empty
    SVD_FULL_VECTORS = 4  // square u and vt; a tall matrix has all of vt without it, and u of 800 rows takes seconds
};

class KX_API SVD {
public:
    SVD() = default;
    explicit SVD(InputArray src, int flags = 0) { (*this)(src, flags); }
    SVD& operator()(InputArray src, int flags = 0);

    static void compute(InputArray src, OutputArray w, OutputArray u, OutputArray vt, int flags = 0);
    static void compute(InputArray src, OutputArray w, int flags = 0);

    // The least-squares solution of src * dst = rhs; an empty `rhs` stands for the identity.
    static void backSubst(InputArray w, InputArray u, InputArray vt, InputArray rhs, OutputArray dst);
    void backSubst(InputArray rhs, OutputArray dst) const;

    Mat u, w, vt;
};

KX_API void SVDecomp(InputArray src, OutputArray w, OutputArray u, OutputArray vt, int flags = 0);
KX_API void SVBackSubst(InputArray w, InputArray u, InputArray vt, InputArray rhs, OutputArray dst);

// The covariance matrix of samples and their mean, which may be `noArray()`. `flags` are a sum of
//   KX_COVAR_NORMAL   features x features (else samples x samples, which has the same eigenvalues but for zeros)
//   KX_COVAR_USE_AVG  `mean` is given, not computed
//   KX_COVAR_SCALE    divided by the number of samples
//   KX_COVAR_ROWS, KX_COVAR_COLS  how one matrix holds the samples; lists of arrays need neither
// `ctype` gives the depth of the results, at least 32F.
KX_API void calcCovarMatrix(const Mat* samples, int nsamples, Mat& covar, Mat& mean, int flags, int ctype = -1);
KX_API void calcCovarMatrix(InputArray samples, OutputArray covar, InputOutputArray mean, int flags, int ctype = -1);

// The distance of two vectors under the inverse of a covariance matrix.
KX_API double Mahalanobis(InputArray v1, InputArray v2, InputArray icovar);

enum KmeansFlags {
    KMEANS_RANDOM_SEEDING = 0,
    KMEANS_START_FROM_LABELS = 1,  // the first attempt starts from `bestLabels`
    KMEANS_PLUSPLUS_SEEDING = 2    // centres far from each other: slower to start, seldom a bad result
};

// Sorts samples of 32F, the rows of `data`, into K clusters. `bestLabels` gives the cluster of each, as 32S, `centers`
// has a row a cluster. The best of several attempts counts; its sum of squared distances is returned. The draws come
// from `theRNG`. With NaN among the samples there is no result.
KX_API double kmeans(InputArray data, int K, InputOutputArray bestLabels, TermCriteria criteria, int attempts,
                     int flags = KMEANS_PLUSPLUS_SEEDING, OutputArray centers = noArray());

// Linear discriminant analysis: the directions in which labelled samples of several classes differ most.
class KX_API LDA {
public:
    explicit LDA(int numComponents = 0);  // 0: as many as there can be, one less than classes
    // One sample a row or an array of a list, and their labels as 32S.
    LDA(InputArrayOfArrays samples, InputArray labels, int numComponents = 0);
    ~LDA();

    void compute(InputArrayOfArrays samples, InputArray labels);
    Mat project(InputArray src);
    // Of all points that the directions span, those nearest to what was projected. No mean is added.
    Mat reconstruct(InputArray src);
    Mat eigenvectors() const { return eigenvectorsMat; }  // a column each
    Mat eigenvalues() const { return eigenvaluesMat; }

    // By its name a file can't be saved, and loads as empty: open a storage with an emitter or a parser
    // (persistence.hpp).
    void save(const std::string& filename) const;
    void save(FileStorage& fs) const;
    void load(const std::string& filename);
    void load(const FileStorage& fs);

    // Into the space that the columns of W span, and back, if these are unit vectors at right angles (those of LDA
    // aren't). The mean may be empty.
    static Mat subspaceProject(InputArray W, InputArray mean, InputArray src);
    static Mat subspaceReconstruct(InputArray W, InputArray mean, InputArray src);

private:
    void lda(InputArrayOfArrays samples, InputArray labels);

    int numComponents;
    Mat eigenvectorsMat, eigenvaluesMat;
};

// Looks for a minimum of a function of several variables.
class KX_API MinProblemSolver : public Algorithm {
public:
    class KX_API Function {
    public:
        virtual ~Function() = default;
        virtual int dimensionCount() const = 0;
        virtual double getGradientEps() const;  // the step of the numerical gradient, 0.001: small units need another
        virtual double evaluate(const double* x) const = 0;
        virtual void getGradient(const double* x, double* grad);
    };

    virtual Ptr<Function> getFunction() const = 0;
    virtual void setFunction(const Ptr<Function>& f) = 0;
    virtual TermCriteria getTermCriteria() const = 0;
    virtual void setTermCriteria(const TermCriteria& criteria) = 0;

    // Starts at x, a row or column of 64F, and leaves the place of the minimum there; returns the value.
    virtual double minimize(InputOutputArray x) = 0;
};

// Along conjugate gradients: for smooth functions. It ends where the gradient is shorter than `epsilon`, which small
// units need smaller.
class KX_API ConjGradSolver : public MinProblemSolver {
public:
    static Ptr<ConjGradSolver> create(const Ptr<Function>& f = Ptr<Function>(),
                                      TermCriteria criteria = TermCriteria(TermCriteria::MAX_ITER + TermCriteria::EPS,
                                                                           5000, 1e-6));
};

}  // namespace kx
