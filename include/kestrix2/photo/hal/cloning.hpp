// The engine of `seamlessClone` and its relatives: images put together from gradients.
#pragma once

#include <memory>
#include <vector>

#include "kestrix2/core/mat.hpp"

namespace kx {

class PoissonSolver;

// Each operation mixes the gradients of an image and of a patch by a mask, and solves for the image that has them and
// keeps the pixels at its border: exactly, by sine transforms. Images are 8U with 3 channels, the mask 8U, all of one
// size; `result` must exist, and the mask is changed. An object serves one call.
class KX_API Cloning {
public:
    void normalClone(const Mat& destination, const Mat& patch, const Mat& mask, Mat& result, int flag);
    void localColorChange(Mat& image, Mat& patch, Mat& mask, Mat& result, float red, float green, float blue);
    void illuminationChange(Mat& image, Mat& patch, Mat& mask, Mat& result, float alpha, float beta);
    void textureFlatten(Mat& image, Mat& patch, Mat& mask, float low, float high, int kernelSize, Mat& result);

protected:
    void computeDerivatives(const Mat& destination, const Mat& patch, const Mat& mask);
    void initVariables(const Mat& destination, const Mat& mask);
    void computeGradientX(const Mat& img, Mat& gx);
    void computeGradientY(const Mat& img, Mat& gy);
    void computeLaplacianX(const Mat& img, Mat& lap);
    void computeLaplacianY(const Mat& img, Mat& lap);
    void scalarProduct(Mat mat, float r, float g, float b);
    void arrayProduct(const Mat& lhs, const Mat& rhs, Mat& result) const;
    void evaluate(const Mat& img, const Mat& mask, const Mat& result);
    void poisson(const Mat& destination);
    void poissonSolver(const Mat& img, Mat& lapX, Mat& lapY, Mat& result);
    void solve(const Mat& img, Mat& rhs, Mat& result);
    void dst(const Mat& src, Mat& dest, bool invert = false);

    std::vector<Mat> lapXPlanes, lapYPlanes;  // of the three channels: the right-hand side in two parts
    std::vector<Mat> solvedPlanes;
    Mat destGradX, destGradY, patchGradX, patchGradY;
    Mat maskWeight, outsideWeight;
    std::vector<float> eigenX, eigenY;  // of the Laplacian, in the sine basis; for derived classes

    std::shared_ptr<PoissonSolver> solver;  // of all channels; a call takes over one of the right size
};

}  // namespace kx
