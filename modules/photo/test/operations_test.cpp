/*
 * Lists operations of the photo module with generated arguments and hands the table to
 * TEST_OPERATIONS under the name Photo. Single expressions are wrapped in CALL, or in REFUSED
 * where the operation is expected to turn its input down. Where arguments must fit each other,
 * such as a picture and its mask, or calls must follow one another on one object, the entry is a
 * name with a lambda instead.
 */
#include "operations.hpp"

#include "kestrix2/photo.hpp"
#include "kestrix2/photo/hal/cloning.hpp"
#include "kestrix2/photo/hal/domain_filter.hpp"

using namespace kx;
using namespace kx::test;

namespace {

// Rows and columns are drawn anew on each call, from a range that starts at 0, so two pictures
// need not agree in size and one may be empty.
const Mat& picture() { return array({number(0, 40), number(0, 40)}, KX_8UC3); }
// The mask takes its size from the picture it belongs to. The parameter hides the function of the
// same name.
const Mat& planeOf(const Mat& picture) { return array({picture.rows, picture.cols}, KX_8UC1); }

// Denoising looks at what surrounds a view. A header without a share in its memory doesn't tell of that.
Mat alone(const Mat& m) { return m.dims > 2 || m.empty() ? m : Mat(m.rows, m.cols, m.type(), m.data, m.step); }

std::vector<Mat> exposures() { return {in({KX_8U}), in({KX_8U})}; }
// One time for each image that exposures() returns, so the two have to change together.
const std::vector<float> times = {1, 2};

// A using declaration in a struct gives the name public access, which lets the table call these
// steps directly.
struct Steps : Cloning {
    using Cloning::arrayProduct, Cloning::computeGradientX, Cloning::computeLaplacianY, Cloning::initVariables,
        Cloning::poissonSolver;
};

const Operation operations[] = {
    CALL(fastNlMeansDenoising(alone(in({KX_8U, KX_16U})), out(), std::vector<float>{9}, number(-2, 5), number(1, 7),
                              one(NORM_L1, NORM_L2))),
    CALL(fastNlMeansDenoisingMulti(std::vector<Mat>{alone(in({KX_8U})), alone(in({KX_8U})), alone(in({KX_8U}))}, out(),
                                   number(0, 2), one(1, 3), 9, 3, number(1, 7))),
    REFUSED(fastNlMeansDenoisingColored(in({KX_8U}), out())),
    REFUSED(fastNlMeansDenoisingColoredMulti(ins(), out(), 0, 1)),
    REFUSED(decolor(in(), out(), out())),

    CALL(createAlignMTB(number(0, 4), 4, flag())->process(exposures(), outs())),
    CALL(createAlignMTB()->shiftMat(in(), out(), Point(number(-9, 9), number(-9, 9)))),
    CALL(createAlignMTB()->computeBitmaps(plane({KX_8U}), out(), out())),
    CALL(createCalibrateRobertson(number(0, 3))->process(exposures(), out(), times)),
    CALL(createMergeDebevec()->process(exposures(), out(), times)),
    CALL(createMergeRobertson()->process(exposures(), out(), times, array({256, 1}, KX_32FC3))),
    CALL(createMergeMertens()->process(ins(), rounded())),
    CALL(createTonemap(2.2f)->process(in(floats), out())),
    CALL(createTonemapDrago(2.2f)->process(array({number(0, 40), number(0, 40)}, KX_32FC3), out())),
    CALL(createTonemapDurand(2.2f)->process(in(floats), out())),
    CALL(createTonemapReinhard(2.2f)->process(in(floats), out())),
    CALL(createTonemapMantiuk(2.2f)->process(array({number(0, 40), number(0, 40)}, KX_32FC3), out())),

    CALL(inpaint(in({KX_8U, KX_16U, KX_32F}), plane({KX_8U}), out(), number(0, 9), number(-1, 1))),

    {"seamlessClone",
     [] {
         // Declarators are evaluated from left to right, so src exists when planeOf reads its
         // size. dst is a separate draw; the point is its middle, rounded down, so 31 columns give
         // 15.
         const Mat &src = picture(), &mask = planeOf(src), &dst = picture();
         seamlessClone(src, dst, mask, Point(dst.cols / 2, dst.rows / 2), out(), number(0, 3));
     }},
    {"colorChange",
     [] {
         const Mat &src = picture(), &mask = planeOf(src);
         colorChange(src, mask, out(), 1.5f, 0.5f);
     }},
    {"illuminationChange",
     [] {
         const Mat &src = picture(), &mask = planeOf(src);
         illuminationChange(src, mask, out());
     }},
    {"textureFlattening",
     [] {
         const Mat &src = picture(), &mask = planeOf(src);
         textureFlattening(src, mask, out());
     }},
    CALL(Steps().computeGradientX(in(), inout({KX_32F}))),
    CALL(Steps().computeLaplacianY(in(), inout({KX_32F}))),
    CALL(Steps().arrayProduct(in({KX_32F}), plane({KX_32F}), inout({KX_32F}))),
    {"poissonSolver",
     [] {
         const Mat& plane = in({KX_8U});
         Steps steps;
         // Has to come before the solver and on the same object, hence a named Steps instead of a
         // temporary.
         steps.initVariables(plane, plane);
         steps.poissonSolver(plane, inout({KX_32F}), inout({KX_32F}), inout({KX_8U}));
     }},

    CALL(edgePreservingFilter(in({KX_8U}), out(), number(0, 2))),
    CALL(pencilSketch(in({KX_8U}), out(), out())),
    CALL(stylization(in({KX_8U}), out())),
    CALL(Domain_Filter().compute_Rfilter(inout({KX_32F}), inout({KX_32F}), 3)),
    CALL(Domain_Filter().compute_boxfilter(inout({KX_32F}), inout({KX_32F}), inout({KX_32F}), 3)),
    {"compute_NCfilter",
     [] {
         // The clone gives image memory of its own, so filtering leaves the argument from in() as
         // it was.
         Mat image = in({KX_32F}).clone(), coordinate = plane({KX_32F}), counts;
         Domain_Filter().compute_NCfilter(image, coordinate, counts, 3);
         return image;
     }},
    CALL(Domain_Filter().diffx(in({KX_32F}), inout({KX_32F}))),
};
TEST_OPERATIONS(Photo, operations)

}  // namespace
