#pragma once

#include "kestrix2/core/mat.hpp"

namespace kx {

// The eigenvalues and vectors of any square matrix, in double precision.
class KX_API EigenvalueDecomposition {
public:
    // A symmetric matrix may be left to `eigen`, which is faster and sorts. It takes 32F and 64F.
    void compute(InputArray src, bool allowSymmetricPath = true);

    // The real parts, a row in no order (a column from `eigen`), and a column for each: of a pair of complex ones the
    // real and the imaginary part.
    Mat eigenvalues() const { return eigenvaluesOut; }
    Mat eigenvectors() const { return eigenvectorsOut; }

private:
    Mat eigenvaluesOut, eigenvectorsOut;
};

}  // namespace kx
