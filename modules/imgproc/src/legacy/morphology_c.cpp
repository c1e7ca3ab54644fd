// Morphology for callers from C.
#include "core/src/legacy/arrays_c.hpp"
#include "kestrix2/imgproc/imgproc_c.h"
#include "kestrix2/imgproc/morphology.hpp"

using namespace kx;

namespace {

// The element as a kernel. Without one the kernel is empty, and its anchor the centre of a square of 3 x 3.
struct Kernel {
    explicit Kernel(const ZebConvKernel* element) {
        // Leaves the member defaults in place: an empty matrix and the anchor (1, 1).
        if (!element) return;
        anchor = Point(element->anchorX, element->anchorY);
        // The inner header merely wraps the element's integers; the comparison makes a new matrix
        // of bytes, 255 where a value is not zero. The next step turns that into ones, so values
        // 0, 5, 1 become 0, 1, 1.
        mat = Mat(element->rows, element->cols, KX_32S, element->values) != 0;
        mat &= 1;
    }

    Mat mat;
    Point anchor{1, 1};
};

using Operation = void (*)(InputArray, OutputArray, InputArray, Point, int, int, const Scalar&);

// The common path of kxErode and kxDilate, which differ just in the function they pass. Their own
// name comes along as well, so that a failed check reports the function the caller used and not
// this helper.
void apply(Operation operation, const char* function, const KxArr* srcarr, KxArr* dstarr, const ZebConvKernel* element,
           int iterations) {
    const Mat src = operand(srcarr);
    ResultMat dst(dstarr, 0, function);
    KX_AssertIn(function, src.size() == dst.size() && src.type() == dst.type());
    const Kernel kernel(element);
    operation(src, dst, kernel.mat, kernel.anchor, iterations, BORDER_REPLICATE, morphDefaultBorder());
}

}  // namespace

ZebConvKernel* kxCreateStructuringElementEx(int cols, int rows, int anchorX, int anchorY, int shape,
                                            const int* values) {
    // The anchor must lie within the element: with 3 columns anchorX may be 0, 1 or 2. A custom
    // shape has to bring its values, while for other shapes the argument is replaced below.
    KX_Check(cols > 0 && rows > 0 && Point(anchorX, anchorY).inside(Rect(0, 0, cols, rows)) &&
                 (shape != KX_SHAPE_CUSTOM || values),
             "cols > 0 && rows > 0 && anchor.inside(kx::Rect(0,0,cols,rows)) && (shape != KX_SHAPE_CUSTOM || values != "
             "0)");
    // Declared outside the branch because values may point into it until the copy below is done.
    Mat element;
    if (shape != KX_SHAPE_CUSTOM) {
        getStructuringElement(shape, Size(cols, rows), Point(anchorX, anchorY)).convertTo(element, KX_32S);
        values = element.ptr<int>();
    }
    // Widening cols first keeps the whole product in size_t. An element of 3 x 5 needs 15
    // integers.
    const size_t bytes = size_t(cols) * rows * sizeof(int);
    // Header and values share one allocation, with the values directly behind the header at result
    // + 1. Shapes below 2 keep their code, the others are stored as custom.
    auto* const result = static_cast<ZebConvKernel*>(kxAlloc(sizeof(ZebConvKernel) + bytes));
    *result = {cols, rows, anchorX, anchorY, reinterpret_cast<int*>(result + 1), shape < 2 ? shape : KX_SHAPE_CUSTOM};
    std::memcpy(result->values, values, bytes);
    return result;
}

void kxReleaseStructuringElement(ZebConvKernel** element) {
    KX_Require(element, Error::NullPointer, "");
    // One call frees the values too, since they lie in the same block. They must not be freed
    // separately.
    kxFree_(*element);
    *element = nullptr;
}

template <>
void DefaultDeleter<ZebConvKernel>::operator()(ZebConvKernel* element) const {
    // The parameter is a copy of the pointer, so the null written by the release reaches just this
    // copy.
    kxReleaseStructuringElement(&element);
}

void kxErode(const KxArr* src, KxArr* dst, ZebConvKernel* element, int iterations) {
    apply(erode, __func__, src, dst, element, iterations);
}

void kxDilate(const KxArr* src, KxArr* dst, ZebConvKernel* element, int iterations) {
    apply(dilate, __func__, src, dst, element, iterations);
}

// The unnamed array is ignored. The operation is a code for morphologyEx here and not a function,
// so this doesn't go through apply but repeats its checks.
void kxMorphologyEx(const KxArr* srcarr, KxArr* dstarr, KxArr*, ZebConvKernel* element, int operation, int iterations) {
    const Mat src = operand(srcarr);
    ResultMat dst(dstarr);
    KX_Assert(src.size() == dst.size() && src.type() == dst.type());
    const Kernel kernel(element);
    morphologyEx(src, dst, operation, kernel.mat, kernel.anchor, iterations, BORDER_REPLICATE);
}
