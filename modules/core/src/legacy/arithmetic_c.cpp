// Arithmetic, comparisons and functions of every element for callers from C.
#include "core/src/legacy/arrays_c.hpp"
#include "kestrix2/core/arithm.hpp"
#include "kestrix2/core/mathfuncs.hpp"

using namespace kx;

namespace {

// A first source that passes as a scalar leaves the shape of the result to the second one.
void requireArrival(const ResultMat& dst, const char* function) {
    // If the operation gave dst another buffer, the result is there and not in the caller's array,
    // so this has to be an error. It can be called only after the operation.
    KX_CheckIn(function, dst.arrived(), "dst.data == dst0.data");
}

}  // namespace

// ---- Results of the type of the source ----

void kxNot(const KxArr* srcarr, KxArr* dstarr) {
    const Mat src = operand(srcarr);
    ResultMat dst(dstarr);
    // Once size and type agree, the operation has no reason to create a new buffer, so no check of
    // arrival follows.
    KX_Assert(src.size == dst.size && src.type() == dst.type());
    bitwise_not(src, dst);
}

// Each use defines two functions: `name` for two arrays and `nameS` for an array and a scalar.
// Only the first checks arrival, because only there can the second array decide the shape. A null
// mask reaches the operation as an empty Mat. The name is passed as a string, so that a failed
// arrival check names the C function.
#define KX_BITWISE(name, operation)                                                           \
    void name(const KxArr* srcarr1, const KxArr* srcarr2, KxArr* dstarr, const KxArr* mask) { \
        const Mat src1 = operand(srcarr1), src2 = operand(srcarr2);                           \
        ResultMat dst(dstarr);                                                                \
        KX_Assert(src1.size == dst.size && src1.type() == dst.type());                        \
        operation(src1, src2, dst, operand(mask));                                            \
        requireArrival(dst, #name);                                                           \
    }                                                                                         \
    void name##S(const KxArr* srcarr, KxScalar value, KxArr* dstarr, const KxArr* mask) {     \
        const Mat src = operand(srcarr);                                                      \
        ResultMat dst(dstarr);                                                                \
        KX_Assert(src.size == dst.size && src.type() == dst.type());                          \
        operation(src, fromC(value), dst, operand(mask));                                     \
    }
KX_BITWISE(kxAnd, bitwise_and)
KX_BITWISE(kxOr, bitwise_or)
KX_BITWISE(kxXor, bitwise_xor)
#undef KX_BITWISE

#define KX_SAME_TYPE(name, operation, Value, convert)                      \
    void name(const KxArr* srcarr1, const KxArr* srcarr2, KxArr* dstarr) { \
        const Mat src1 = operand(srcarr1);                                 \
        ResultMat dst(dstarr);                                             \
        KX_Assert(src1.size == dst.size && src1.type() == dst.type());     \
        const Mat src2 = operand(srcarr2);                                 \
        operation(src1, src2, dst);                                        \
        requireArrival(dst, #name);                                        \
    }                                                                      \
    void name##S(const KxArr* srcarr1, Value value, KxArr* dstarr) {       \
        const Mat src1 = operand(srcarr1);                                 \
        ResultMat dst(dstarr);                                             \
        KX_Assert(src1.size == dst.size && src1.type() == dst.type());     \
        operation(src1, convert(value), dst);                              \
    }
KX_SAME_TYPE(kxAbsDiff, absdiff, KxScalar, fromC)
KX_SAME_TYPE(kxMin, kx::min, double, double)
KX_SAME_TYPE(kxMax, kx::max, double, double)
#undef KX_SAME_TYPE

// ---- Results of the depth of the destination ----

namespace {

// `f` gets the sources, the destination and its type.
template <class F>
void combine(const KxArr* srcarr1, KxArr* dstarr, const char* self, F f) {
    // Only the first source is compared with the destination here; the second one is left to the
    // operation that `f` calls. `self` is the name of the C function, handed down because __func__
    // in here would name this helper.
    const Mat src1 = operand(srcarr1);
    ResultMat dst(dstarr, 0, self);
    // Channels are compared but not depths: 8-bit sources may go into a 16-bit destination. That
    // is why `f` also gets the type of dst and passes it on as the type of the result.
    KX_AssertIn(self, src1.size == dst.size && src1.channels() == dst.channels());
    f(src1, dst, dst.type());
    requireArrival(dst, self);
}

}  // namespace

void kxAdd(const KxArr* src1, const KxArr* src2, KxArr* dstarr, const KxArr* mask) {
    // The second source and the mask become Mats only inside the lambda, thus after the checks of
    // combine. A null mask turns into an empty Mat.
    combine(src1, dstarr, __func__,
            [=](const Mat& a, Mat& dst, int type) { add(a, operand(src2), dst, operand(mask), type); });
}
void kxAddS(const KxArr* src, KxScalar value, KxArr* dstarr, const KxArr* mask) {
    combine(src, dstarr, __func__,
            [=](const Mat& a, Mat& dst, int type) { add(a, fromC(value), dst, operand(mask), type); });
}
void kxSub(const KxArr* src1, const KxArr* src2, KxArr* dstarr, const KxArr* mask) {
    combine(src1, dstarr, __func__,
            [=](const Mat& a, Mat& dst, int type) { subtract(a, operand(src2), dst, operand(mask), type); });
}
void kxSubRS(const KxArr* src, KxScalar value, KxArr* dstarr, const KxArr* mask) {
    // The operands change places here: the result is value - src, not src - value.
    combine(src, dstarr, __func__,
            [=](const Mat& a, Mat& dst, int type) { subtract(fromC(value), a, dst, operand(mask), type); });
}
void kxMul(const KxArr* src1, const KxArr* src2, KxArr* dstarr, double scale) {
    // The scale goes to multiply itself and is not applied to a finished product, which would
    // already have been converted to the depth of dst.
    combine(src1, dstarr, __func__,
            [=](const Mat& a, Mat& dst, int type) { multiply(a, operand(src2), dst, scale, type); });
}
void kxAddWeighted(const KxArr* src1, double alpha, const KxArr* src2, double beta, double gamma, KxArr* dstarr) {
    combine(src1, dstarr, __func__,
            [=](const Mat& a, Mat& dst, int type) { addWeighted(a, alpha, operand(src2), beta, gamma, dst, type); });
}
void kxDiv(const KxArr* srcarr1, const KxArr* srcarr2, KxArr* dstarr, double scale) {
    // The first source may be null, so the checks go by the second one, and combine, which starts
    // from the first, doesn't fit. Without a first source the scale takes its place as the
    // numerator: a scale of 1 gives the reciprocals of src2.
    const Mat src2 = operand(srcarr2);
    ResultMat dst(dstarr);
    KX_Assert(src2.size == dst.size && src2.channels() == dst.channels());
    if (srcarr1)
        divide(operand(srcarr1), src2, dst, scale, dst.type());
    else
        divide(scale, src2, dst, dst.type());
    // As src1 is not compared with dst, its shape can still lead to another buffer; this check
    // finds out.
    requireArrival(dst, __func__);
}

// ---- Masks ----

namespace {

// Of several channels the result has several too, which the destination can't take.
template <class F>
void compareInto(const KxArr* srcarr1, KxArr* dstarr, const char* self, F f) {
    // The frame of all comparisons, as combine is for arithmetic: it makes the Mats, checks them,
    // runs `f` and sees whether the result arrived. `f` gets no type, because the destination has
    // to be KX_8U in any case.
    const Mat src1 = operand(srcarr1);
    ResultMat dst(dstarr, 0, self);
    // KX_8U as a whole type means one channel of 8 bits, so a destination of several channels
    // fails here. The channels of the source are not checked; if they lead to a result of another
    // type, requireArrival reports it.
    KX_AssertIn(self, src1.size == dst.size && dst.type() == KX_8U);
    f(src1, dst);
    requireArrival(dst, self);
}

}  // namespace

void kxCmp(const KxArr* src1, const KxArr* src2, KxArr* dstarr, int cmpOp) {
    compareInto(src1, dstarr, __func__, [=](const Mat& a, Mat& dst) { compare(a, operand(src2), dst, cmpOp); });
}
void kxCmpS(const KxArr* src, double value, KxArr* dstarr, int cmpOp) {
    compareInto(src, dstarr, __func__, [=](const Mat& a, Mat& dst) { compare(a, value, dst, cmpOp); });
}
void kxInRange(const KxArr* src, const KxArr* lower, const KxArr* upper, KxArr* dstarr) {
    // Both bounds are arrays here and are read through operand, so a bound with a size but no data
    // is refused before inRange runs.
    compareInto(src, dstarr, __func__,
                [=](const Mat& a, Mat& dst) { inRange(a, operand(lower), operand(upper), dst); });
}
void kxInRangeS(const KxArr* src, KxScalar lower, KxScalar upper, KxArr* dstarr) {
    compareInto(src, dstarr, __func__, [=](const Mat& a, Mat& dst) { inRange(a, fromC(lower), fromC(upper), dst); });
}

// ---- Functions ----

float kxCbrt(float value) { return cubeRoot(value); }
float kxFastArctan(float y, float x) { return fastAtan2(y, x); }

void kxCartToPolar(const KxArr* xarr, const KxArr* yarr, KxArr* magarr, KxArr* anglearr, int angleInDegrees) {
    const Mat X = operand(xarr), Y = operand(yarr);
    // Either output may be null. It then becomes an empty ResultMat, and its check below is
    // skipped.
    ResultMat Mag(magarr), Angle(anglearr);
    KX_Check(!magarr || (Mag.size() == X.size() && Mag.type() == X.type()),
             "Mag.size() == X.size() && Mag.type() == X.type()");
    KX_Check(!anglearr || (Angle.size() == X.size() && Angle.type() == X.type()),
             "Angle.size() == X.size() && Angle.type() == X.type()");
    // The outputs that are given choose the function, so that nothing is computed in vain:
    // cartToPolar for both, magnitude or phase for one. The unit of the angle doesn't matter to
    // magnitude.
    if (magarr && anglearr)
        cartToPolar(X, Y, Mag, Angle, angleInDegrees != 0);
    else if (magarr)
        magnitude(X, Y, Mag);
    else
        phase(X, Y, Angle, angleInDegrees != 0);
}

void kxPolarToCart(const KxArr* magarr, const KxArr* anglearr, KxArr* xarr, KxArr* yarr, int angleInDegrees) {
    // The angle is the measure for all other arrays. The magnitude may be null and then reaches
    // polarToCart as an empty Mat.
    const Mat Angle = operand(anglearr), Mag = operand(magarr);
    // A null xarr or yarr gives an empty Mat that belongs to this call. What polarToCart puts
    // there is dropped on return.
    ResultMat X(xarr), Y(yarr);
    KX_Check(!magarr || (Mag.size() == Angle.size() && Mag.type() == Angle.type()),
             "Mag.size() == Angle.size() && Mag.type() == Angle.type()");
    KX_Check(!xarr || (X.size() == Angle.size() && X.type() == Angle.type()),
             "X.size() == Angle.size() && X.type() == Angle.type()");
    KX_Check(!yarr || (Y.size() == Angle.size() && Y.type() == Angle.type()),
             "Y.size() == Angle.size() && Y.type() == Angle.type()");
    polarToCart(Mag, Angle, X, Y, angleInDegrees != 0);
}

void kxExp(const KxArr* srcarr, KxArr* dstarr) {
    const Mat src = operand(srcarr);
    ResultMat dst(dstarr);
    // Type and size are both bound to the source here, so exp can write into the caller's buffer
    // and needs no check afterwards. The same holds for kxLog and kxPow below.
    KX_Assert(src.type() == dst.type() && src.size == dst.size);
    exp(src, dst);
}
void kxLog(const KxArr* srcarr, KxArr* dstarr) {
    const Mat src = operand(srcarr);
    ResultMat dst(dstarr);
    KX_Assert(src.type() == dst.type() && src.size == dst.size);
    log(src, dst);
}
void kxPow(const KxArr* srcarr, KxArr* dstarr, double power) {
    const Mat src = operand(srcarr);
    ResultMat dst(dstarr);
    KX_Assert(src.type() == dst.type() && src.size == dst.size);
    pow(src, power, dst);
}

int kxCheckArr(const KxArr* arr, int flags, double minVal, double maxVal) {
    // Bit 0 of the flags says that the caller's bounds count. With flags = 2 they are replaced by
    // the widest finite range of a double; with flags = 3 they are used as given. Bit 1 goes on to
    // checkRange separately.
    if (!(flags & 1)) {
        minVal = -DBL_MAX;
        maxVal = DBL_MAX;
    }
    return checkRange(operand(arr), flags & 2, nullptr, minVal, maxVal);
}

int kxSolveCubic(const KxArr* coeffs, KxArr* rootsarr) {
    const Mat given = operand(coeffs);
    // Nothing is compared beforehand, since the solver decides on the shape and type of the roots.
    // An array that doesn't suit it shows only in the check of arrival, so the count waits in a
    // variable until that has passed.
    ResultMat roots(rootsarr);
    const int count = solveCubic(given, roots);
    KX_Check(roots.arrived(), "_roots.data == _roots0.data");
    return count;
}
void kxSolvePoly(const KxArr* coeffs, KxArr* rootsarr, int maxIter) {
    const Mat given = operand(coeffs);
    ResultMat roots(rootsarr);
    solvePoly(given, roots, maxIter);
    // The only guard for an array of roots whose size or type differs from what solvePoly creates.
    KX_Check(roots.arrived(), "_r.data == _r0.data");
}
