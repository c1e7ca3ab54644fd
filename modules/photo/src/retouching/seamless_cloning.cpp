// Changes to a part of an image that leave no edge around it.
#include <algorithm>
#include <array>

#include "core/src/arrays/outputs.hpp"
#include "kestrix2/core/copy.hpp"
#include "kestrix2/core/stat.hpp"
#include "kestrix2/imgproc/color.hpp"
#include "kestrix2/imgproc/contours.hpp"
#include "kestrix2/photo/hal/cloning.hpp"
#include "kestrix2/photo/retouching.hpp"
#include "photo/src/retouching/poisson.hpp"

namespace kx {

namespace {

// A copy, which may be changed, in gray.
Mat prepareMask(InputArray _mask, Size size) {
    const Mat mask = _mask.getMat();
    if (mask.empty()) return Mat(size, KX_8U, Scalar(255));
    if (mask.channels() != 3) return mask.clone();
    Mat gray;
    cvtColor(mask, gray, COLOR_BGR_TO_GRAY);
    return gray;
}

struct EdgeCloning : Cloning {
    using Cloning::solver;
};

// On which sides an edge cuts off a masked part of an image, in the order of the solver. A part that gets much wider
// within 3 pixels is whole: the edge only touches it. If all are cut, none is free: something has to be kept.
std::array<bool, 4> findCuts(const Mat& mask, Point place, Size image) {
    const int right = mask.cols - 1, bottom = mask.rows - 1, x = std::min(3, right), y = std::min(3, bottom);
    const auto isCut = [](const Mat& side, const Mat& within) { return countNonZero(side) * 2 > countNonZero(within); };
    const std::array cuts = {place.x == 0 && isCut(mask.col(0), mask.col(x)),
                             place.y == 0 && isCut(mask.row(0), mask.row(y)),
                             place.x + right == image.width - 1 && isCut(mask.col(right), mask.col(right - x)),
                             place.y + bottom == image.height - 1 && isCut(mask.row(bottom), mask.row(bottom - y))};
    return cuts == std::array{true, true, true, true} ? std::array<bool, 4>{} : cuts;
}

// Calls f(engine, image, patch, mask, result) with the masked part of the image as the patch.
template <class F>
void change(InputArray _src, InputArray _mask, OutputArray _dst, F f) {
    Mat src = _src.getMat(), mask = prepareMask(_mask, src.size());
    Mat patch = Mat::zeros(src.size(), src.type()), result(src.size(), src.type());
    src.copyTo(patch, mask);
    Cloning engine;
    f(engine, src, patch, mask, result);
    result.copyTo(_dst);
}

}  // namespace

void seamlessClone(InputArray _src, InputArray _dst, InputArray _mask, Point p, OutputArray _blend, int flags) {
    const Mat src = _src.getMat(), mask = prepareMask(_mask, src.size());
    Mat dst = _dst.getMat();
    KX_Assert(mask.size() == src.size());
    // The outermost pixels of the source count for where the middle is, but are only seen where the part is cut off.
    const Rect inner = Rect(Point(), src.size()) & Rect(1, 1, src.cols - 2, src.rows - 2);
    Rect marked = boundingRect(mask(inner));
    KX_Assert(marked.width > 1 && marked.height > 1);
    const Rect part = boundingRect(mask(marked + Size(2, 2))) + marked.tl();
    const Point place(std::max(p.x, -1) - part.width / 2, std::max(p.y, -1) - part.height / 2);
    const std::array<bool, 4> isFree = findCuts(mask(part), place, dst.size());
    const bool left = isFree[0], top = isFree[1], right = isFree[2], bottom = isFree[3];
    marked = part & Rect(Point(!left, !top), Point(src.cols - !right, src.rows - !bottom));
    const Rect changed = marked - part.tl() + place;

    const auto withCopies = [&](const Mat& m) {
        Mat result;
        copyMakeBorder(m, result, top, bottom, left, right, BORDER_REPLICATE | BORDER_ISOLATED);
        return result;
    };
    const Mat target = withCopies(dst(changed));
    Mat patch = Mat::zeros(changed.size(), src.type()), weights, result(target.size(), dst.type());
    src(marked).copyTo(patch, mask(marked));
    // The engine sees that nothing is marked around the part.
    copyMakeBorder(withCopies(mask(marked)), weights, !top, !bottom, !left, !right, BORDER_CONSTANT);
    EdgeCloning engine;
    const Size inside = target.size() - Size(2, 2);
    if (!inside.empty()) engine.solver = std::make_shared<PoissonSolver>(inside, 0.5, isFree);
    engine.normalClone(target, withCopies(patch), weights(Rect(Point(!left, !top), target.size())), result, flags);

    Mat blend = createOutput(_blend, dst, dst.type(), {&dst});
    dst.copyTo(blend);
    result(Rect(Point(left, top), changed.size())).copyTo(blend(changed));
}

void colorChange(InputArray src, InputArray mask, OutputArray dst, float red_mul, float green_mul, float blue_mul) {
    change(src, mask, dst, [=](Cloning& engine, Mat& image, Mat& patch, Mat& part, Mat& result) {
        engine.localColorChange(image, patch, part, result, red_mul, green_mul, blue_mul);
    });
}

void illuminationChange(InputArray src, InputArray mask, OutputArray dst, float alpha, float beta) {
    change(src, mask, dst, [=](Cloning& engine, Mat& image, Mat& patch, Mat& part, Mat& result) {
        engine.illuminationChange(image, patch, part, result, alpha, beta);
    });
}

void textureFlattening(InputArray src, InputArray mask, OutputArray dst, float low_threshold, float high_threshold,
                       int kernel_size) {
    change(src, mask, dst, [=](Cloning& engine, Mat& image, Mat& patch, Mat& part, Mat& result) {
        engine.textureFlatten(image, patch, part, low_threshold, high_threshold, kernel_size, result);
    });
}

}  // namespace kx
