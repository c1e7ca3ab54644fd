// Changes to a part of an image that leave no edge around it.
#include "core/src/arrays/outputs.hpp"
#include "kestrix2/core/copy.hpp"
#include "kestrix2/imgproc/color.hpp"
#include "kestrix2/imgproc/contours.hpp"
#include "kestrix2/photo/hal/cloning.hpp"
#include "kestrix2/photo/retouching.hpp"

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
    const Mat src = _src.getMat();
    Mat dst = _dst.getMat(), mask = prepareMask(_mask, src.size());
    KX_Assert(mask.size() == src.size());
    // The outermost pixels never take part.
    if (mask.rows > 2 && mask.cols > 2)
        copyMakeBorder(mask(Rect(1, 1, mask.cols - 2, mask.rows - 2)).clone(), mask, 1, 1, 1, 1, BORDER_CONSTANT);
    else
        mask.setTo(0);
    const Rect marked = boundingRect(mask);
    KX_Assert(marked.width > 1 && marked.height > 1);
    const Size size = marked.size();
    const Rect place(Point(std::max(p.x, -1) - size.width / 2, std::max(p.y, -1) - size.height / 2), size);
    const Mat target = dst(place);
    Mat patch = Mat::zeros(size, src.type()), part = mask(marked), result(size, dst.type());
    src(marked).copyTo(patch, part);
    Cloning().normalClone(target, patch, part, result, flags);

    Mat blend = createOutput(_blend, dst, dst.type(), {&dst});
    dst.copyTo(blend);
    result.copyTo(blend(place));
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
