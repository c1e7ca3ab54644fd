// Building matrix expressions: what operators return, and how expressions combine.
//
// An operator on expressions asks the kind of its first operand, and that one the kind of the second if it differs. A
// kind that has no rule of its own ends in the rules below: factors, reciprocals and transpositions go into the new
// record, and whatever doesn't fit there is computed first.
#include "core/src/linear_algebra/expression_kinds.hpp"

#include <cstring>

#include "kestrix2/core/arithm.hpp"
#include "kestrix2/core/linear_algebra.hpp"

namespace kx {

// Turns operators on matrices into records of a kind, up to three matrices, two factors and a
// scalar, and computes them when a matrix is wanted. Operators on plain matrices mostly make their
// record directly; those on expressions go through combined(), which lets the operands' kinds pick
// the rule. The defaults of MatOp merge what fits into one new record and evaluate the rest. Here
// a record becomes a matrix, by the assign() of its kind. Compound assignment with an expression
// takes a path of its own, through assignBy() and the augAssign methods.
void detail::evaluate(const MatExpr& e, Mat& m, int type) {
    KX_Assert(e.op != nullptr);
    // With -1 no type is asked for. Then, or if m has data or the type is the expression's own,
    // the kind can write to m directly.
    if (type == -1 || m.data || type == e.type()) return e.op->assign(e, m, type);
    // A kind computes in the type asked for only if m holds something. The value shall not depend on that.
    Mat any(1, 1, type);
    e.op->assign(e, any, type);
    m = std::move(any);
}

// ---- What every kind does unless it knows better ----

bool MatOp::elementWise(const MatExpr&) const { return false; }

// A part of an element-wise expression depends just on the same part of its operands, so these are
// cut and the record stays uncomputed; absent operands stay absent. Any other kind is computed as
// a whole and then cut, since an element of a matrix product, say, needs a full row and column.
void MatOp::roi(const MatExpr& e, const Range& rowRange, const Range& colRange, MatExpr& res) const {
    const auto part = [&](const Mat& m) { return m.data ? m(rowRange, colRange) : Mat(); };
    if (elementWise(e))
        res = MatExpr(e.op, e.flags, part(e.a), part(e.b), part(e.c), e.alpha, e.beta, e.s);
    else
        res = MatOp_Identity::makeExpr(part(e));
}

void MatOp::diag(const MatExpr& e, int d, MatExpr& res) const {
    const auto part = [&](const Mat& m) { return m.data ? m.diag(d) : Mat(); };
    if (elementWise(e))
        res = MatExpr(e.op, e.flags, part(e.a), part(e.b), part(e.c), e.alpha, e.beta, e.s);
    else
        res = MatOp_Identity::makeExpr(part(e));
}

void MatOp::augAssignAdd(const MatExpr& e, Mat& m) const { kx::add(m, Mat(e), m); }
void MatOp::augAssignSubtract(const MatExpr& e, Mat& m) const { kx::subtract(m, Mat(e), m); }
// Unlike the division below, which goes element by element, this is the matrix product with m on
// the left.
void MatOp::augAssignMultiply(const MatExpr& e, Mat& m) const { gemm(m, Mat(e), 1, noArray(), 0, m); }
void MatOp::augAssignDivide(const MatExpr& e, Mat& m) const { kx::divide(m, Mat(e), m); }
void MatOp::augAssignAnd(const MatExpr& e, Mat& m) const { bitwise_and(m, Mat(e), m); }
void MatOp::augAssignOr(const MatExpr& e, Mat& m) const { bitwise_or(m, Mat(e), m); }
void MatOp::augAssignXor(const MatExpr& e, Mat& m) const { bitwise_xor(m, Mat(e), m); }

void MatOp::add(const MatExpr& e1, const MatExpr& e2, MatExpr& res) const {
    // A second operand of another kind gets its turn, with the order of operands kept. If that
    // kind has no rule of its own, the call ends here again with `this` equal to e2.op, which
    // stops the exchange. e1 may then be of a different kind, so the code below has to test both
    // operands.
    if (this != e2.op) return e2.op->add(e1, e2, res);
    const bool sum1 = isOneOperandSum(e1), sum2 = isOneOperandSum(e2);
    // Two sums of one operand merge: (2a + 1) + (3b + 4) becomes 2a + 3b + 5. Anything else is
    // computed and enters with factor 1 and no shift.
    res = MatOp_AddEx::makeExpr(sum1 ? e1.a : Mat(e1), sum2 ? e2.a : Mat(e2), sum1 ? e1.alpha : 1, sum2 ? e2.alpha : 1,
                                (sum1 ? e1.s : Scalar()) + (sum2 ? e2.s : Scalar()));
}

void MatOp::subtract(const MatExpr& e1, const MatExpr& e2, MatExpr& res) const {
    if (this != e2.op) return e2.op->subtract(e1, e2, res);
    const bool sum1 = isOneOperandSum(e1), sum2 = isOneOperandSum(e2);
    // The second factor and shift change sign: (2a + 1) - (3b + 4) becomes 2a - 3b - 3.
    res = MatOp_AddEx::makeExpr(sum1 ? e1.a : Mat(e1), sum2 ? e2.a : Mat(e2), sum1 ? e1.alpha : 1,
                                sum2 ? -e2.alpha : -1, (sum1 ? e1.s : Scalar()) - (sum2 ? e2.s : Scalar()));
}

namespace {

// The array that e is a multiple of, by a factor that goes into `scale`.
Mat withoutFactor(const MatExpr& e, double& scale) {
    // What isn't a plain multiple is computed by this return and leaves `scale` alone. For 2a and
    // a scale of 3 the result is a, and the scale becomes 6.
    if (!isScaled(e)) return e;
    scale *= e.alpha;
    return e.a;
}

// Whether two sums are the same to the last bit, as in `(a - b).mul(a - b)`.
bool areSameSums(const MatExpr& e1, const MatExpr& e2) {
    // Equal headers over the same elements mean equal values. Just the first step is compared,
    // which is enough for up to two dimensions; hence the limit on dims.
    const auto same = [](const Mat& m1, const Mat& m2) {
        return m1.data == m2.data && m1.dims <= 2 && m1.size == m2.size && m1.type() == m2.type() &&
               m1.step[0] == m2.step[0];
    };
    // Bytes tell 0 from -0 and take a NaN as equal to its own copy; == would do neither.
    const auto sameBits = [](const auto& x, const auto& y) { return std::memcmp(&x, &y, sizeof x) == 0; };
    return e1.op == &MatOp_AddEx::instance && e1.op == e2.op && e1.flags == e2.flags && same(e1.a, e2.a) &&
           same(e1.b, e2.b) && sameBits(e1.alpha, e2.alpha) && sameBits(e1.beta, e2.beta) && sameBits(e1.s, e2.s);
}

}  // namespace

void MatOp::multiply(const MatExpr& e1, const MatExpr& e2, MatExpr& res, double scale) const {
    if (this != e2.op) return e2.op->multiply(e1, e2, res, scale);
    if (isReciprocal(e1)) {
        // Multiplying by x / a is one division by a: for (2 / a).mul(3b) the scale is 3 after this
        // line, and the result is b / a times 6.
        const Mat m2 = withoutFactor(e2, scale);
        res = MatOp_Bin::makeExpr('/', m2, e1.a, scale * e1.alpha);
        return;
    }
    const Mat m1 = withoutFactor(e1, scale);
    if (isReciprocal(e2)) {
        res = MatOp_Bin::makeExpr('/', m1, e2.a, scale * e2.alpha);
    } else {
        // Equal sums are computed once. A multiple must not take this short cut, as m1 lacks the
        // factor: for (2a).mul(2a) the scale is 2 so far, and withoutFactor(e2) is what makes it
        // 4.
        const Mat m2 = !isScaled(e2) && areSameSums(e1, e2) ? m1 : withoutFactor(e2, scale);
        res = MatOp_Bin::makeExpr('*', m1, m2, scale);
    }
}

void MatOp::divide(const MatExpr& e1, const MatExpr& e2, MatExpr& res, double scale) const {
    if (this != e2.op) return e2.op->divide(e1, e2, res, scale);
    if (isReciprocal(e1) && isReciprocal(e2)) {
        // Both quotients turn over: (6 / a) / (2 / b) is b / a times 3.
        res = MatOp_Bin::makeExpr('/', e2.a, e1.a, scale * e1.alpha / e2.alpha);
        return;
    }
    const Mat m1 = withoutFactor(e1, scale);
    if (isReciprocal(e2)) {
        // Dividing by y / b is multiplying by b / y: a / (2 / b) becomes a * b, element by
        // element, times 0.5.
        res = MatOp_Bin::makeExpr('*', m1, e2.a, scale / e2.alpha);
    } else {
        // A factor of the divisor has to divide, so it is gathered apart: 6a over 3b has scale 6
        // and divisor 3, which gives a / b times 2.
        double divisor = 1;
        const Mat m2 = withoutFactor(e2, divisor);
        res = MatOp_Bin::makeExpr('/', m1, m2, scale / divisor);
    }
}

void MatOp::matmul(const MatExpr& e1, const MatExpr& e2, MatExpr& res) const {
    if (this != e2.op) return e2.op->matmul(e1, e2, res);
    double scale = 1;
    // Strips an operand of its factor and its transposition. The latter survives as a flag below,
    // so that no transposed matrix has to be made: 2 * a.t() times 3 * b becomes a product of a
    // and b with GEMM_1_T and scale 6.
    const auto operand = [&scale](const MatExpr& e) {
        if (!isTransposed(e)) return withoutFactor(e, scale);
        scale *= e.alpha;
        return e.a;
    };
    const Mat m1 = operand(e1), m2 = operand(e2);
    const int flags = (isTransposed(e1) ? GEMM_1_T : 0) | (isTransposed(e2) ? GEMM_2_T : 0);
    res = MatOp_GEMM::makeExpr(flags, m1, m2, scale);
}

void MatOp::add(const MatExpr& e, const Scalar& s, MatExpr& res) const { res = MatOp_AddEx::shifted(e, 1, s); }
void MatOp::subtract(const Scalar& s, const MatExpr& e, MatExpr& res) const { res = MatOp_AddEx::shifted(e, -1, s); }
void MatOp::multiply(const MatExpr& e, double x, MatExpr& res) const { res = MatOp_AddEx::scaled(e, x); }
void MatOp::divide(double x, const MatExpr& e, MatExpr& res) const { res = MatOp_Bin::reciprocal(x, e); }
void MatOp::abs(const MatExpr& e, MatExpr& res) const { res = MatOp_Bin::makeExpr('a', e, Scalar()); }
void MatOp::transpose(const MatExpr& e, MatExpr& res) const { res = MatOp_T::makeExpr(e); }
void MatOp::invert(const MatExpr& e, int method, MatExpr& res) const { res = MatOp_Invert::makeExpr(method, e); }

namespace {

// A record needn't use `a`, so the first operand that holds something speaks for the expression.
// If all are empty, c is returned, empty as it is.
const Mat& firstOperand(const MatExpr& e) { return !e.a.empty() ? e.a : !e.b.empty() ? e.b : e.c; }

}  // namespace

// This and type() suit kinds whose result has the size and type of that operand; others have to
// override them.
Size MatOp::size(const MatExpr& e) const { return firstOperand(e).size(); }
int MatOp::type(const MatExpr& e) const { return firstOperand(e).type(); }

// ---- Members ----

MatExpr::MatExpr(const Mat& m) : MatExpr(MatOp_Identity::makeExpr(m)) {}

// An expression made by default has no kind and counts as empty, with type -1.
Size MatExpr::size() const { return op ? op->size(*this) : Size(); }
int MatExpr::type() const { return op ? op->type(*this) : -1; }

namespace {

// The expression that a kind makes: f(kind of the first operand, result).
template <class F, class... E>
MatExpr combined(F f, const MatExpr& first, const E&... others) {
    // All operands are checked before a rule runs, since the rules call through e2.op without a
    // test of their own.
    KX_Check(first.op && (others.op && ...), "e.op != nullptr");
    MatExpr res;
    f(*first.op, res);
    return res;
}

}  // namespace

MatExpr MatExpr::operator()(const Range& rowRange, const Range& colRange) const {
    return combined([&](const MatOp& kind, MatExpr& res) { kind.roi(*this, rowRange, colRange, res); }, *this);
}
MatExpr MatExpr::diag(int d) const {
    return combined([&](const MatOp& kind, MatExpr& res) { kind.diag(*this, d, res); }, *this);
}
MatExpr MatExpr::t() const {
    return combined([&](const MatOp& kind, MatExpr& res) { kind.transpose(*this, res); }, *this);
}
MatExpr MatExpr::inv(int method) const {
    return combined([&](const MatOp& kind, MatExpr& res) { kind.invert(*this, method, res); }, *this);
}
MatExpr MatExpr::mul(const MatExpr& e, double scale) const {
    return combined([&](const MatOp& kind, MatExpr& res) { kind.multiply(*this, e, res, scale); }, *this, e);
}
MatExpr MatExpr::mul(const Mat& m, double scale) const { return mul(MatExpr(m), scale); }
Mat MatExpr::cross(const Mat& m) const { return Mat(*this).cross(m); }
double MatExpr::dot(const Mat& m) const { return Mat(*this).dot(m); }

// The kind of a plain matrix is known, so the record is built without asking it.
MatExpr Mat::t() const { return MatOp_T::makeExpr(*this); }
MatExpr Mat::inv(int method) const { return MatOp_Invert::makeExpr(method, *this); }
MatExpr Mat::mul(InputArray _m, double scale) const {
    // An expression stays one, so that its factors and reciprocals can merge with this product.
    // The cast relies on the kind just tested.
    if (_m.kind() == _InputArray::MAT_EXPR) return MatExpr(*this).mul(*static_cast<const MatExpr*>(_m.getObj()), scale);
    // The record may be evaluated long after this call, so its operand must still be there. A
    // matrix argument is taken as it is, even if it doesn't own its elements; keeping them alive
    // is then up to the caller.
    Mat m = _m.getMat();
    if (!_m.isMat() && !m.u) m = m.clone();  // elements that may end with the call
    return MatOp_Bin::makeExpr('*', *this, m, scale);
}

MatExpr Mat::zeros(int _rows, int _cols, int _type) { return zeros(Size(_cols, _rows), _type); }
MatExpr Mat::zeros(Size _size, int _type) { return MatOp_Initializer::makeExpr('0', _size, _type); }
MatExpr Mat::zeros(int ndims, const int* sizes, int _type) {
    return MatOp_Initializer::makeExpr('0', ndims, sizes, _type);
}
MatExpr Mat::ones(int _rows, int _cols, int _type) { return ones(Size(_cols, _rows), _type); }
MatExpr Mat::ones(Size _size, int _type) { return MatOp_Initializer::makeExpr('1', _size, _type); }
MatExpr Mat::ones(int ndims, const int* sizes, int _type) {
    return MatOp_Initializer::makeExpr('1', ndims, sizes, _type);
}
MatExpr Mat::eye(int _rows, int _cols, int _type) { return eye(Size(_cols, _rows), _type); }
MatExpr Mat::eye(Size _size, int _type) { return MatOp_Initializer::makeExpr('I', _size, _type); }

// ---- Arithmetic ----

MatExpr operator+(const Mat& a, const Mat& b) { return MatOp_AddEx::makeExpr(a, b, 1, 1); }
MatExpr operator+(const Mat& m, const Scalar& s) { return MatOp_AddEx::shifted(m, 1, s); }
MatExpr operator+(const Scalar& s, const Mat& m) { return m + s; }
MatExpr operator+(const MatExpr& e1, const MatExpr& e2) {
    return combined([&](const MatOp& kind, MatExpr& res) { kind.add(e1, e2, res); }, e1, e2);
}
MatExpr operator+(const MatExpr& e, const Mat& m) { return e + MatExpr(m); }
// Addition commutes, so the expression comes first and its kind is the one asked. For `-` and `*`
// the order counts, and there the matrix is wrapped where it stands.
MatExpr operator+(const Mat& m, const MatExpr& e) { return e + MatExpr(m); }
MatExpr operator+(const MatExpr& e, const Scalar& s) {
    return combined([&](const MatOp& kind, MatExpr& res) { kind.add(e, s, res); }, e);
}
MatExpr operator+(const Scalar& s, const MatExpr& e) { return e + s; }

MatExpr operator-(const Mat& a, const Mat& b) { return MatOp_AddEx::makeExpr(a, b, 1, -1); }
MatExpr operator-(const Mat& m, const Scalar& s) { return m + -s; }
MatExpr operator-(const Scalar& s, const Mat& m) { return MatOp_AddEx::shifted(m, -1, s); }
MatExpr operator-(const MatExpr& e1, const MatExpr& e2) {
    return combined([&](const MatOp& kind, MatExpr& res) { kind.subtract(e1, e2, res); }, e1, e2);
}
MatExpr operator-(const MatExpr& e, const Mat& m) { return e - MatExpr(m); }
MatExpr operator-(const Mat& m, const MatExpr& e) { return MatExpr(m) - e; }
MatExpr operator-(const MatExpr& e, const Scalar& s) { return e + -s; }
MatExpr operator-(const Scalar& s, const MatExpr& e) {
    return combined([&](const MatOp& kind, MatExpr& res) { kind.subtract(s, e, res); }, e);
}
MatExpr operator-(const Mat& m) { return Scalar() - m; }
MatExpr operator-(const MatExpr& e) { return Scalar() - e; }

MatExpr operator*(const Mat& a, const Mat& b) { return MatOp_GEMM::makeExpr(0, a, b); }
MatExpr operator*(const Mat& m, double x) { return MatOp_AddEx::scaled(m, x); }
MatExpr operator*(double x, const Mat& m) { return m * x; }
MatExpr operator*(const MatExpr& e1, const MatExpr& e2) {
    return combined([&](const MatOp& kind, MatExpr& res) { kind.matmul(e1, e2, res); }, e1, e2);
}
MatExpr operator*(const MatExpr& e, const Mat& m) { return e * MatExpr(m); }
MatExpr operator*(const Mat& m, const MatExpr& e) { return MatExpr(m) * e; }
MatExpr operator*(const MatExpr& e, double x) {
    return combined([&](const MatOp& kind, MatExpr& res) { kind.multiply(e, x, res); }, e);
}
MatExpr operator*(double x, const MatExpr& e) { return e * x; }

MatExpr operator/(const Mat& a, const Mat& b) { return MatOp_Bin::makeExpr('/', a, b); }
// The reciprocal is rounded before it meets the elements, so the last digit can differ from that
// of a true division: in doubles 49 * (1 / 49) is just below 1. A zero x makes the factor infinite
// and raises no error here.
MatExpr operator/(const Mat& m, double x) { return m * (1 / x); }
MatExpr operator/(double x, const Mat& m) { return MatOp_Bin::reciprocal(x, m); }
MatExpr operator/(const MatExpr& e1, const MatExpr& e2) {
    return combined([&](const MatOp& kind, MatExpr& res) { kind.divide(e1, e2, res, 1); }, e1, e2);
}
MatExpr operator/(const MatExpr& e, const Mat& m) { return e / MatExpr(m); }
MatExpr operator/(const Mat& m, const MatExpr& e) { return MatExpr(m) / e; }
MatExpr operator/(const MatExpr& e, double x) { return e * (1 / x); }
MatExpr operator/(double x, const MatExpr& e) {
    return combined([&](const MatOp& kind, MatExpr& res) { kind.divide(x, e, res); }, e);
}

// ---- Element by element ----

MatExpr operator<(const Mat& a, const Mat& b) { return MatOp_Cmp::makeExpr(CMP_LT, a, b); }
MatExpr operator<(const Mat& m, double x) { return MatOp_Cmp::makeExpr(CMP_LT, m, x); }
// The record takes the matrix first, so a number on the left changes sides and the relation is
// mirrored: 3 < m is m > 3, and 3 <= m is m >= 3. Equality needs no mirror.
MatExpr operator<(double x, const Mat& m) { return m > x; }
MatExpr operator<=(const Mat& a, const Mat& b) { return MatOp_Cmp::makeExpr(CMP_LE, a, b); }
MatExpr operator<=(const Mat& m, double x) { return MatOp_Cmp::makeExpr(CMP_LE, m, x); }
MatExpr operator<=(double x, const Mat& m) { return m >= x; }
MatExpr operator==(const Mat& a, const Mat& b) { return MatOp_Cmp::makeExpr(CMP_EQ, a, b); }
MatExpr operator==(const Mat& m, double x) { return MatOp_Cmp::makeExpr(CMP_EQ, m, x); }
MatExpr operator==(double x, const Mat& m) { return m == x; }
MatExpr operator!=(const Mat& a, const Mat& b) { return MatOp_Cmp::makeExpr(CMP_NE, a, b); }
MatExpr operator!=(const Mat& m, double x) { return MatOp_Cmp::makeExpr(CMP_NE, m, x); }
MatExpr operator!=(double x, const Mat& m) { return m != x; }
MatExpr operator>=(const Mat& a, const Mat& b) { return MatOp_Cmp::makeExpr(CMP_GE, a, b); }
MatExpr operator>=(const Mat& m, double x) { return MatOp_Cmp::makeExpr(CMP_GE, m, x); }
MatExpr operator>=(double x, const Mat& m) { return m <= x; }
MatExpr operator>(const Mat& a, const Mat& b) { return MatOp_Cmp::makeExpr(CMP_GT, a, b); }
MatExpr operator>(const Mat& m, double x) { return MatOp_Cmp::makeExpr(CMP_GT, m, x); }
MatExpr operator>(double x, const Mat& m) { return m < x; }

MatExpr operator&(const Mat& a, const Mat& b) { return MatOp_Bin::makeExpr('&', a, b); }
MatExpr operator&(const Mat& m, const Scalar& s) { return MatOp_Bin::makeExpr('&', m, s); }
MatExpr operator&(const Scalar& s, const Mat& m) { return m & s; }
MatExpr operator|(const Mat& a, const Mat& b) { return MatOp_Bin::makeExpr('|', a, b); }
MatExpr operator|(const Mat& m, const Scalar& s) { return MatOp_Bin::makeExpr('|', m, s); }
MatExpr operator|(const Scalar& s, const Mat& m) { return m | s; }
MatExpr operator^(const Mat& a, const Mat& b) { return MatOp_Bin::makeExpr('^', a, b); }
MatExpr operator^(const Mat& m, const Scalar& s) { return MatOp_Bin::makeExpr('^', m, s); }
MatExpr operator^(const Scalar& s, const Mat& m) { return m ^ s; }
MatExpr operator~(const Mat& m) { return MatOp_Bin::makeExpr('~', m, Scalar()); }

MatExpr min(const Mat& a, const Mat& b) { return MatOp_Bin::makeExpr('m', a, b); }
// Small letters are minima and capitals maxima; `m` and `M` take two matrices, `n` and `N` a
// matrix and a number.
MatExpr min(const Mat& m, double x) { return MatOp_Bin::makeExpr('n', m, Scalar(x)); }
MatExpr min(double x, const Mat& m) { return min(m, x); }
MatExpr max(const Mat& a, const Mat& b) { return MatOp_Bin::makeExpr('M', a, b); }
MatExpr max(const Mat& m, double x) { return MatOp_Bin::makeExpr('N', m, Scalar(x)); }
MatExpr max(double x, const Mat& m) { return max(m, x); }
MatExpr abs(const Mat& m) { return MatOp_Bin::makeExpr('a', m, Scalar()); }
MatExpr abs(const MatExpr& e) {
    return combined([&](const MatOp& kind, MatExpr& res) { kind.abs(e, res); }, e);
}

// ---- Compound assignment ----

namespace {

// `operation` points to a virtual method, so the call reaches the override of e's kind, or the
// default above if there is none.
Mat& assignBy(void (MatOp::*operation)(const MatExpr&, Mat&) const, const MatExpr& e, Mat& m) {
    KX_Assert(e.op != nullptr);
    (e.op->*operation)(e, m);
    return m;
}

}  // namespace

Mat& Mat::operator+=(const Mat& m) { return *this += MatExpr(m); }
// With a scalar or a number the right side is an ordinary expression over this matrix, assigned
// back to it; no augAssign method takes part.
Mat& Mat::operator+=(const Scalar& s) { return *this = *this + s; }
Mat& Mat::operator+=(const MatExpr& e) { return assignBy(&MatOp::augAssignAdd, e, *this); }
Mat& Mat::operator-=(const Mat& m) { return *this -= MatExpr(m); }
Mat& Mat::operator-=(const Scalar& s) { return *this = *this - s; }
Mat& Mat::operator-=(const MatExpr& e) { return assignBy(&MatOp::augAssignSubtract, e, *this); }
Mat& Mat::operator*=(const Mat& m) { return *this *= MatExpr(m); }
Mat& Mat::operator*=(double x) { return *this = *this * x; }
Mat& Mat::operator*=(const MatExpr& e) { return assignBy(&MatOp::augAssignMultiply, e, *this); }
Mat& Mat::operator/=(const Mat& m) { return *this /= MatExpr(m); }
// Multiplies by 1 / x, with the rounding described at operator/.
Mat& Mat::operator/=(double x) { return *this = *this / x; }
Mat& Mat::operator/=(const MatExpr& e) { return assignBy(&MatOp::augAssignDivide, e, *this); }
Mat& Mat::operator&=(const Mat& m) { return *this &= MatExpr(m); }
Mat& Mat::operator&=(const Scalar& s) { return *this = *this & s; }
Mat& Mat::operator&=(const MatExpr& e) { return assignBy(&MatOp::augAssignAnd, e, *this); }
Mat& Mat::operator|=(const Mat& m) { return *this |= MatExpr(m); }
Mat& Mat::operator|=(const Scalar& s) { return *this = *this | s; }
Mat& Mat::operator|=(const MatExpr& e) { return assignBy(&MatOp::augAssignOr, e, *this); }
Mat& Mat::operator^=(const Mat& m) { return *this ^= MatExpr(m); }
Mat& Mat::operator^=(const Scalar& s) { return *this = *this ^ s; }
Mat& Mat::operator^=(const MatExpr& e) { return assignBy(&MatOp::augAssignXor, e, *this); }

}  // namespace kx
