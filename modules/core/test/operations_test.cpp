/*
 * Lists the core operations on arrays and ties each to words that say what it may be given and how
 * closely its results must agree. A row holds a text and a closure, so nothing is drawn while the
 * table is built; the words are evaluated anew each time a row runs. Where one argument depends on
 * another, or some draws must be avoided, the row is a lambda that draws first and calls
 * afterwards. The last line turns the rows into tests.
 */
#include "operations.hpp"

using namespace kx;
using namespace kx::test;

namespace {

// It draws anew at each call. As a constant outside any function it can be used within CALL, whose
// lambda captures nothing.
const auto norms = [] { return one(NORM_INF, NORM_L1, NORM_L2, NORM_L2SQR, NORM_HAMMING, NORM_HAMMING2); };

// Another array that begins where the source does can take the turned source only if that is square.
template <class F>
void turn(F f) {
    // Both words are drawn before the call, because the output has to be compared with the source
    // first.
    const Mat& src = in();
    const _InputOutputArray dst = out();
    const bool refused =
        dst.isMat() && dst.getObj() != &src && dst.getMat().data == src.data && src.rows != src.cols && !src.empty();
    // The call isn't skipped but gets a copy that no longer overlaps the output. For example, a
    // source of 3 by 5 can't become 5 by 3 in a view that begins at its own first element. A
    // square source goes through as it is, so turning in place is still tried.
    f(refused ? src.clone() : src, dst);
}

// Several operations have two rows: one for any depth with rounded(), and one for integers with
// out(), where nothing is rounded and the results must be equal. Use out() for a new row only if
// an element doesn't depend on its place. A returned value is wrapped in rounded(...) instead, and
// an expression also in Mat(...), so that it is computed within the run.
const Operation operations[] = {
    // element by element
    CALL(add(operand(), operand(), rounded(), mask(), depth())),
    CALL(subtract(operand(), operand(), rounded(), mask(), depth())),
    CALL(add(in(integers), in(integers), out(), mask())),
    CALL(subtract(in(integers), in(integers), out(), mask())),
    CALL(absdiff(operand(), operand(), rounded())),
    CALL(multiply(operand(), operand(), rounded(), real(), depth())),
    CALL(divide(operand(), operand(), rounded(), real(), depth())),
    CALL(divide(real(), in(), rounded(), depth())),
    CALL(addWeighted(operand(), real(), operand(), real(), real(), rounded(), depth())),
    CALL(min(operand(), operand(), rounded())),
    CALL(min(in(integers), operand(), out())),
    CALL(max(operand(), operand(), rounded())),
    CALL(max(in(integers), operand(), out())),
    CALL(bitwise_and(operand(), operand(), out(), mask())),
    CALL(bitwise_or(operand(), operand(), out(), mask())),
    CALL(bitwise_xor(operand(), operand(), out(), mask())),
    CALL(bitwise_not(in(), out(), mask())),
    CALL(compare(operand(), operand(), out(), number(CMP_EQ, CMP_NE))),
    CALL(inRange(in(), operand(), operand(), out())),
    CALL(rounded(Mat(in() * real() - in()))),
    CALL(rounded(Mat(abs(in() - scalar())))),
    CALL(inout() += in()),
    CALL(inout() -= in()),
    CALL(inout() ^= scalar()),

    // math functions
    CALL(exp(in(floats), rounded())),
    CALL(log(in(floats), rounded())),
    CALL(sqrt(in(floats), rounded())),
    CALL(pow(in(), number(-2, 4), rounded())),
    CALL(pow(in(floats), real(), rounded())),
    CALL(magnitude(in(floats), in(floats), rounded())),
    CALL(phase(in(floats), in(floats), rounded(), flag())),
    CALL(cartToPolar(in(floats), in(floats), rounded(), rounded(), flag())),
    CALL(polarToCart(in(floats), in(floats), rounded(), rounded(), flag())),
    CALL(polarToCart(noArray(), in(floats), rounded(), rounded(), flag())),
    CALL(checkRange(in(), true, nullptr, real(), real())),
    CALL(patchNaNs(inout({KX_32F}), real())),
    CALL(solveCubic(array({1, number(3, 4)}, KX_64F), vector())),

    // copies
    CALL(in().copyTo(out())),
    CALL(in().copyTo(out(), mask())),
    CALL(in().convertTo(rounded(), depth(), real(), real())),
    CALL(in(integers).convertTo(out(), depth())),
    CALL(inout().setTo(operand(), mask())),
    CALL(copyMakeBorder(in(), out(), number(0, 5), number(0, 5), number(0, 5), number(0, 5),
                        BORDER_ISOLATED | number(BORDER_CONSTANT, BORDER_TRANSPARENT), scalar())),
    CALL(flip(in(), out(), number(-1, 1))),
    {"transpose", [] { turn([](const Mat& src, OutputArray dst) { transpose(src, dst); }); }},
    {"rotate", [] { turn([](const Mat& src, OutputArray dst) { rotate(src, dst, number(0, 2)); }); }},
    CALL(repeat(in(), number(1, 3), number(1, 3), apart())),
    CALL(hconcat(in(), in(), out())),
    CALL(hconcat(ins(), out())),
    CALL(vconcat(in(), in(), out())),
    CALL(vconcat(ins(), out())),
    CALL(sort(in(), out(), one(0, 1, 16, 17))),
    CALL(sortIdx(in(), apart(), one(0, 1, 16, 17))),
    CALL(reduce(in(), rounded(), number(0, 1), number(0, 3), one(-1, KX_32S, KX_32F, KX_64F))),
    CALL(convertFp16(in({KX_32F, KX_16S, KX_16F}), out())),
    CALL(convertScaleAbs(in(), rounded(), real(), real())),
    {"LUT", [] {
        // The source comes first because the table must have one channel or as many as the source.
        // Its 256 entries cover every value of 8 bits.
        const Mat& src = in({KX_8U, KX_8S});
        LUT(src, array({1, 256}, KX_MAKETYPE(number(KX_8U, KX_64F), one(1, src.channels()))), out());
    }},

    // channels
    CALL(split(in(), outs())),
    CALL(merge(in(), out())),
    CALL(merge(ins(), out())),
    CALL(mixChannels(ins(), inouts(), {number(-1, 3), number(0, 3), number(-1, 3), number(0, 3)})),
    CALL(extractChannel(in(), out(), number(0, 3))),
    CALL(insertChannel(plane(), inout(), number(0, 3))),

    // matrices
    CALL(setIdentity(inout(), scalar())),
    CALL(completeSymm(inout(), flag())),
    CALL(rounded(trace(in()))),
    CALL(array({3, 1}, KX_32F).cross(array({3, 1}, KX_32F))),

    // linear algebra
    CALL(gemm(in(floats), in(floats), real(), noArray(), 0, rounded(), number(0, 3))),
    CALL(gemm(in(floats), in(floats), real(), in(floats), real(), rounded(), number(0, 7))),
    CALL(mulTransposed(plane(), rounded(), flag(), noArray(), real(), depth())),
    CALL(mulTransposed(plane(), rounded(), flag(), plane(), real(), depth())),
    CALL(scaleAdd(in(floats), real(), in(floats), out())),
    {"transform", [] {
        // The matrix has a column for each channel and, if flag() says so, one more for a shift: 3
        // or 4 columns for three channels.
        const Mat& src = in();
        transform(src, rounded(), array({number(1, 5), src.channels() + flag()}, one(KX_32F, KX_64F)));
    }},
    {"perspectiveTransform", [] {
        // Here the extra column is required, and the rows are one more than the channels of the
        // result, so they begin at 2.
        const Mat& src = in(floats);
        perspectiveTransform(src, out(), array({number(2, 5), src.channels() + 1}, one(KX_32F, KX_64F)));
    }},
    CALL(rounded(in().dot(in()))),
    CALL(calcCovarMatrix(plane(), rounded(), vector(), one(8, 16) + one(0, 1, 4, 5), depth())),
    {"Mahalanobis", [] {
        const Mat& v = plane(floats);
        // The matrix has n by n elements, so the limit of 500 below keeps it under 250000; larger
        // draws return 0 without a call.
        const int n = static_cast<int>(v.total());
        // Stands for the word rounded(...), which the conditional return has no need of then.
        roundResult();
        return n < 500 ? Mahalanobis(v, plane(floats), array({n, n}, v.type())) : 0;
    }},

    // an array in a few numbers
    CALL(rounded(sum(in()))),
    CALL(rounded(mean(in(), mask()))),
    CALL(meanStdDev(in(), vector(), vector())),
    CALL(meanStdDev(in(), vector(), vector(), plane({KX_8U}))),
    CALL(countNonZero(in())),
    CALL(findNonZero(in(), apart())),
    CALL(rounded(norm(in(), norms(), mask()))),
    CALL(rounded(norm(in(), in(), norms(), mask()))),
    CALL(rounded(PSNR(in(), in(), real()))),
    CALL(normalize(in(), rounded(), real(), real(), one(NORM_INF, NORM_L1, NORM_L2, NORM_MINMAX), depth(), mask())),
    {"minMaxIdx", [] {
        double values[2];
        // There is room for an index in every dimension that an array can have. The zeros give the
        // result defined values where no index is written.
        int places[2][KX_MAX_DIM] = {};
        minMaxIdx(in(), values, values + 1, places[0], places[1], mask());
        // The two values and the first two indices of each place are packed into one vector, since
        // a run keeps a single returned value.
        return Vec<double, 6>(values[0], values[1], places[0][0], places[0][1], places[1][0], places[1][1]);
    }},
    {"batchDistance", [] {
        const Mat &a = in({KX_8U, KX_32F}), &b = in({KX_8U, KX_32F});
        const int k = number(0, 3);
        const int norm = one(NORM_L1, NORM_L2, NORM_L2SQR);
        // A second output, for the indices, is drawn only if k isn't 0. The last argument can be
        // true only with k equal to 1 and two arrays that aren't empty; otherwise && stops before
        // flag() is drawn.
        batchDistance(a, b, out(), -1, k ? out() : noArray(), norm, k, noArray(), 0, k == 1 && !a.empty() && !b.empty() && flag());
    }},

    // random numbers
    CALL(RNG(7).fill(inout(), number(RNG::UNIFORM, RNG::NORMAL), number(-9, 9), number(500, 900))),
    {"randShuffle", [] {
        // The generator is made anew in each run, so repeated calls shuffle in the same order.
        RNG rng(7);
        // Arrays of more than two dimensions are drawn but left alone.
        if (Mat& m = inout(); m.dims <= 2) randShuffle(m, 1, &rng);
    }},
};

}  // namespace

// nameOf names each test after its row, so a new operation needs nothing but a row in the table.
TEST_OPERATIONS(Core, operations)
