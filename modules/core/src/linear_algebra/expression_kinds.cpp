// How each kind of matrix expression is computed, and which combinations it folds.
#include "core/src/linear_algebra/expression_kinds.hpp"

#include <algorithm>
#include <cmath>

#include "core/src/arrays/outputs.hpp"
#include "core/src/arrays/rows.hpp"
#include "kestrix2/core/arithm.hpp"
#include "kestrix2/core/linear_algebra.hpp"
#include "kestrix2/core/matrix_operations.hpp"

namespace kx {

// Records matrix expressions and computes them on demand. The makeExpr functions only store
// operands, factors and the address of an instance in a MatExpr; the elements of the result are
// calculated when assign runs. In between, overrides such as add, multiply and transpose rewrite
// the record, and hand what they can't fold to the MatOp base class. Most assign methods go
// through compute, which adds a temporary array where another type is asked for. The instances
// hold no changing state and are initialized at compile time, so static initializers elsewhere can
// already use them.
constinit const MatOp_Identity MatOp_Identity::instance;
constinit const MatOp_AddEx MatOp_AddEx::instance;
constinit const MatOp_Bin MatOp_Bin::instance;
constinit const MatOp_Cmp MatOp_Cmp::instance;
constinit const MatOp_T MatOp_T::instance;
constinit const MatOp_GEMM MatOp_GEMM::instance;
constinit const MatOp_Invert MatOp_Invert::instance;
constinit const MatOp_Solve MatOp_Solve::instance;
constinit const MatOp_Initializer MatOp_Initializer::instance;

namespace {

bool isOwnType(const MatExpr& e, int type) { return type == -1 || type == e.a.type(); }

// Lets an operation write its result of the type of a into m, by way of another array if m shall get another type.
template <class F>
void compute(const MatExpr& e, Mat& m, int type, F operation) {
    if (isOwnType(e, type)) return operation(m);
    // The operation runs in the type of a, and the conversion follows. What it has rounded or cut
    // to that type stays so, even if m gets a wider one.
    Mat result;
    operation(result);
    result.convertTo(m, type);
}

// Before two arrays go into a record: an empty b would pass for none.
void keepSecond(Mat& a, Mat& b) {
    // From here on b.data alone tells whether there are two operands. If both are empty nothing is
    // swapped, and the record counts as one with a single operand.
    if (!a.empty() && !b.data) std::swap(a, b);
}

// A scalar as operand beside a. Zero is a single number, which serves any number of channels.
_InputArray operand(const Scalar& s, const Mat& a) {
    static constexpr double zero = 0;
    // A Scalar holds four values, too few for five channels or more. The zero is static because
    // the returned wrapper may refer to it after this function has ended.
    return a.channels() > 4 && s == Scalar() ? _InputArray(zero) : _InputArray(s);
}

}  // namespace

// ---- a ----

MatExpr MatOp_Identity::makeExpr(Mat a) { return {&instance, 0, std::move(a), Mat(), Mat(), 1, 0}; }

void MatOp_Identity::assign(const MatExpr& e, Mat& m, int _type) const {
    if (isOwnType(e, _type)) {
        m = e.a;
    } else {
        // The conversion changes the depth alone, so a type with another number of channels is
        // refused.
        KX_Assert(KX_MAT_CN(_type) == e.a.channels());
        e.a.convertTo(m, _type);
    }
}

// ---- alpha * a + beta * b + s ----

MatExpr MatOp_AddEx::makeExpr(Mat a, Mat b, double alpha, double beta, const Scalar& s) {
    keepSecond(a, b);
    return {&instance, 0, std::move(a), std::move(b), Mat(), alpha, beta, s};
}
MatExpr MatOp_AddEx::shifted(Mat a, double sign, const Scalar& s) {
    return {&instance, 0, std::move(a), Mat(), Mat(), sign, 0, s};
}
// The default flags mark the factor even if it is 1; transposing passes the flags on, so that the
// mark isn't lost.
MatExpr MatOp_AddEx::scaled(Mat a, double factor, int flags) {
    return {&instance, flags, std::move(a), Mat(), Mat(), factor, 0};
}

namespace {

// An expression with a color, whose value is cut to the type only as a whole.
void computeWide(const MatExpr& e, Mat& m, int type) {
    KX_Assert(e.a.channels() <= 4);
    const auto needsDouble = [](int depth) { return depth == KX_32S || depth == KX_64F; };
    const auto isWhole = [](double v) { return v == std::rint(v); };
    const bool isSum = e.alpha == 1 && e.beta == 1, isDifference = e.alpha == 1 && e.beta == -1;
    // A float holds whole numbers exactly only up to 2^24, so 32-bit integers need double.
    int depth = needsDouble(e.a.depth()) || needsDouble(KX_MAT_DEPTH(type)) ? KX_64F : KX_32F;
    // Sums and differences of two bytes lie between -256 and 510, which 16S holds. A fraction in s
    // would be lost there, so all four numbers must be whole. Without b, beta is 0 and neither
    // flag is set.
    if ((isSum || isDifference) && e.a.elemSize1() == 1 && std::all_of(e.s.val, e.s.val + 4, isWhole))
        depth = KX_16S;  // as exact for bytes, and faster

    // The headers are copied because createOutput takes their addresses, while e is const. The
    // three buffers are shared by all blocks.
    Mat a = e.a, b = e.b, sum, second, color;
    const Mat dst = createOutput(m, a, type, {&a, &b});
    const auto computeBlock = [&](const Mat& a, const Mat& b, const Mat& dst) {
        // Without b, alpha is applied in the conversion itself. With b, the factors wait for the
        // step that joins both arrays.
        a.convertTo(sum, depth, b.data ? 1 : e.alpha);
        if (b.data) {
            b.convertTo(second, depth);
            if (isSum)
                kx::add(sum, second, sum);
            else if (isDifference)
                kx::subtract(sum, second, sum);
            else
                addWeighted(sum, e.alpha, second, e.beta, 0, sum);
        }
        // The color is laid out as an array once and filled again only when a block has another
        // size.
        if (color.size != sum.size) {
            color.create(sum.size(), sum.type());
            color = e.s;
        }
        kx::add(sum, color, sum);
        // The only cut to the final type. For bytes 200 + 100 and a color of -100, sum goes from
        // 300 to 200; cut after the first step it would be 255 and end at 155. dst is a header
        // onto a part of the result, so it must already have this size and type: a newly allocated
        // array would be lost.
        sum.convertTo(dst, type);
    };
    forRows(
        [&](const Rows<3>& p) {
            // Blocks stay in the cache. The last one takes the rest as well, for a few values by themselves are rounded
            // in another way.
            const int most = 16384 / KX_ELEM_SIZE(KX_MAKETYPE(depth, a.channels()));
            // With a usual length of 100 and 250 left, the blocks are 100 and 150 long. None is
            // shorter than usual unless the whole is.
            const auto length = [](int left, int usual) { return left < 2 * usual ? left : usual; };
            for (int y = 0, height; y < p.height; y += height) {
                // Three float channels take 12 bytes, so most is 1365: rows of 640 elements go two
                // at a time. Rows longer than most go singly and may be split by the inner loop.
                height = length(p.height - y, std::max(1, most / p.width));
                for (int x = 0, width; x < p.width; x += width) {
                    width = length(p.width - x, most);
                    const auto part = [&](int i, const Mat& m) {
                        // An empty header tells computeBlock that there is no b.
                        if (!p.data[i]) return Mat();
                        return Mat(height, width, m.type(), p.data[i] + y * p.step[i] + x * m.elemSize(), p.step[i]);
                    };
                    computeBlock(part(0, a), part(1, b), part(2, dst));
                }
            }
        },
        a, b, dst);
}

// Is a color one number for all channels?
bool isGray(const Scalar& s, int cn) {
    // Only the channels in use are compared: (7, 7, 7, 0) is gray for three channels, but not for
    // four.
    return cn <= 4 && std::all_of(s.val, s.val + cn, [&](double v) { return v == s[0]; });
}

}  // namespace

// Chooses between a single scaled conversion, blocks in a wider type, and one or two array
// operations in the type of a.
void MatOp_AddEx::assign(const MatExpr& e, Mat& m, int _type) const {
    const Mat &a = e.a, &b = e.b;
    const double alpha = e.alpha, beta = e.beta;
    if (a.empty() && !b.data) return void(createOutput(m, a, _type == -1 ? a.type() : _type, {}));
    // Added to integers, a gray is a number and takes one step. Floats keep the two steps of a color: one would change
    // their last bits.
    const bool isInteger = a.depth() <= KX_32S;
    const bool isNumber = e.s.isReal() || (isInteger && isGray(e.s, a.channels())), isWide = !isNumber && isInteger;
    // Such a number has to reach every channel. The conversion below does that with s[0], whereas
    // kx::add would get the whole Scalar. A zero changes nothing and may take the plain way.
    const bool meetsAll = e.flags == HasFactor && e.s.isReal() && e.s[0] != 0;
    // Factors of 1 and -1 are left to add and subtract below. An m that already has data and shall
    // get another type is converted to directly; one without data goes through compute, and so
    // through the type of a first. Floats with a color pass both branches.
    if (!b.data && (std::abs(alpha) != 1 || meetsAll || (m.data && !isOwnType(e, _type)))) {
        if (isNumber) return a.convertTo(m, _type, alpha, e.s[0]);
        if (isWide) return computeWide(e, m, _type == -1 ? a.type() : _type);
    }

    compute(e, m, _type, [&](Mat& dst) {
        if (!b.data) {
            if (alpha == 1) return kx::add(a, operand(e.s, a), dst);
            if (alpha == -1) return kx::subtract(operand(e.s, a), a, dst);
            // Only floats with a color and a factor other than 1 or -1 get here, since the
            // branches above return for all others. They are scaled first and shifted second.
            a.convertTo(dst, a.type(), alpha);
            return kx::add(dst, e.s, dst);
        }
        // The blocks need two arrays of equal layout. Others go on to the operations below.
        if (isWide && a.type() == b.type() && a.size == b.size) return computeWide(e, dst, a.type());
        // addWeighted adds the number in the same step, so the result is rounded once.
        if (isNumber && e.s[0] != 0) return addWeighted(a, alpha, b, beta, e.s[0], dst);
        if (alpha == 1 && beta == 1)
            kx::add(a, b, dst);
        else if (alpha == 1 && beta == -1)
            kx::subtract(a, b, dst);
        else if (alpha == 1)
            scaleAdd(b, beta, a, dst);
        else if (beta == 1 && alpha == -1)
            kx::subtract(b, a, dst);
        else if (beta == 1)
            scaleAdd(a, alpha, b, dst);
        else
            addWeighted(a, alpha, b, beta, 0, dst);
        // A number that gets here is zero, so only colors are left to add.
        if (!isNumber) kx::add(dst, e.s, dst);
    });
}

void MatOp_AddEx::add(const MatExpr& e, const Scalar& s, MatExpr& res) const {
    res = e;
    res.s += s;
}

// Subtracting flips every sign of the record: 10 - (2 * a + 3) becomes -2 * a + 7.
void MatOp_AddEx::subtract(const Scalar& s, const MatExpr& e, MatExpr& res) const {
    res = e;
    res.alpha = -e.alpha;
    res.beta = -e.beta;
    res.s = s - e.s;
}

// The factor spreads over all terms: (a + 3) * 2 becomes 2 * a + 6. The flag is set even for x =
// 1, as it changes how assign treats a number in s.
void MatOp_AddEx::multiply(const MatExpr& e, double x, MatExpr& res) const {
    res = e;
    res.flags = HasFactor;
    res.alpha *= x;
    res.beta *= x;
    res.s *= x;
}

// 6 / (2 * a) becomes 3 / a. With a second array or a shift, the sum can't be folded into a
// reciprocal.
void MatOp_AddEx::divide(double x, const MatExpr& e, MatExpr& res) const {
    if (!isScaled(e)) return MatOp::divide(x, e, res);
    res = MatOp_Bin::reciprocal(x / e.alpha, e.a);
}

// With alpha 1 or -1, |alpha * a + s| is the distance of a from -alpha * s: both a - 5 and 5 - a
// give 5. A record with a factor is kept out, because its number meets all channels. The second
// case takes a - b and b - a alike, as the distance is symmetric.
void MatOp_AddEx::abs(const MatExpr& e, MatExpr& res) const {
    const bool isUnsigned = e.a.depth() == KX_8U || e.a.depth() == KX_16U;
    if (isOneOperandSum(e) && e.flags != HasFactor && std::abs(e.alpha) == 1)
        res = MatOp_Bin::makeExpr('a', e.a, e.s * -e.alpha);
    else if (e.b.data && e.alpha + e.beta == 0 && e.alpha * e.beta == -1 && e.s == Scalar())
        res = MatOp_Bin::makeExpr('a', e.a, e.b);
    else if (isUnsigned && (!e.b.data || e.s == Scalar()) &&
             std::min({e.alpha, e.beta, e.s[0], e.s[1], e.s[2], e.s[3]}) < 0) {
        // For bytes, -2 * a + 10 at a = 8 is -6 and cut to 0, while the opposite gives 6, so the
        // maximum is right. Without a negative coefficient there is nothing to turn round. The
        // first value is computed here at once, not recorded.
        const Mat value = e;  // cut at 0 wherever its opposite isn't
        res = kx::max(value, -e);
    } else
        MatOp::abs(e, res);
}

void MatOp_AddEx::transpose(const MatExpr& e, MatExpr& res) const {
    if (!isScaled(e)) return MatOp::transpose(e, res);
    res = MatOp_T::makeExpr(e.a, e.alpha, e.flags);
}

// ---- Operations on one or two arrays ----

MatExpr MatOp_Bin::makeExpr(char operation, Mat a, Mat b, double scale) {
    keepSecond(a, b);
    // isReciprocal also reads a beta of 0 as a missing divisor, so beta has to agree with b.
    const double beta = b.data ? 1 : 0;
    return {&instance, operation, std::move(a), std::move(b), Mat(), scale, beta};
}
MatExpr MatOp_Bin::makeExpr(char operation, Mat a, const Scalar& s) {
    return {&instance, operation, std::move(a), Mat(), Mat(), 1, 0, s};
}
MatExpr MatOp_Bin::reciprocal(double x, Mat a) { return {&instance, '/', std::move(a), Mat(), Mat(), x, 0}; }

void MatOp_Bin::assign(const MatExpr& e, Mat& m, int _type) const {
    const Mat &a = e.a, &b = e.b;
    const auto withSecond = [&](void (*operation)(InputArray, InputArray, OutputArray, InputArray), Mat& dst) {
        b.data ? operation(a, b, dst, noArray()) : operation(a, e.s, dst, noArray());
    };
    compute(e, m, _type, [&](Mat& dst) {
        switch (e.flags) {
            case '*':
                return kx::multiply(a, b, dst, e.alpha);
            case '/':
                return b.data ? kx::divide(a, b, dst, e.alpha) : kx::divide(e.alpha, a, dst);
            case '&':
                return withSecond(bitwise_and, dst);
            case '|':
                return withSecond(bitwise_or, dst);
            case '^':
                return withSecond(bitwise_xor, dst);
            case '~':
                if (b.data) break;
                return bitwise_not(a, dst);
            case 'm':
                return kx::min(a, b, dst);
            case 'n':
                return kx::min(a, e.s[0], dst);
            case 'M':
                return kx::max(a, b, dst);
            case 'N':
                return kx::max(a, e.s[0], dst);
            case 'a':
                return b.data ? absdiff(a, b, dst) : absdiff(a, operand(e.s, a), dst);
        }
        KX_RequireIn("assign", false, Error::Unspecified, "Unknown operation");
    });
}

// Products and quotients carry a factor in alpha, so a * b * 2 * 3 is computed in one step with 6.
// The other operations ignore alpha in assign, and a factor folded into them would vanish.
void MatOp_Bin::multiply(const MatExpr& e, double x, MatExpr& res) const {
    if (e.flags != '*' && e.flags != '/') return MatOp::multiply(e, x, res);
    res = e;
    res.alpha *= x;
}

// 6 / (2 / a) becomes 3 * a.
void MatOp_Bin::divide(double x, const MatExpr& e, MatExpr& res) const {
    if (!isReciprocal(e)) return MatOp::divide(x, e, res);
    res = MatOp_AddEx::scaled(e.a, x / e.alpha);
}

// ---- Comparisons ----

MatExpr MatOp_Cmp::makeExpr(int relation, Mat a, Mat b) {
    keepSecond(a, b);
    return {&instance, relation, std::move(a), std::move(b), Mat(), 1, 1};
}
// The number travels in alpha, and assign knows it by the missing b.
MatExpr MatOp_Cmp::makeExpr(int relation, Mat a, double x) {
    return {&instance, relation, std::move(a), Mat(), Mat(), x, 1};
}

void MatOp_Cmp::assign(const MatExpr& e, Mat& m, int _type) const {
    // dst is a reference to m or to the temporary. Comparing addresses below tells whether a
    // conversion is still due.
    Mat other, &dst = _type == -1 || _type == KX_8U ? m : other;
    e.b.data ? compare(e.a, e.b, dst, e.flags) : compare(e.a, e.alpha, dst, e.flags);
    if (&dst != &m) dst.convertTo(m, _type);
}

// ---- alpha * a' ----

MatExpr MatOp_T::makeExpr(Mat a, double alpha, int flags) {
    return {&instance, flags, std::move(a), Mat(), Mat(), alpha, 0};
}

void MatOp_T::assign(const MatExpr& e, Mat& m, int _type) const {
    Mat other, &dst = isOwnType(e, _type) ? m : other;
    kx::transpose(e.a, dst);
    // If dst is m, it already has the requested type and is only scaled in place.
    if (&dst != &m || e.alpha != 1) dst.convertTo(m, _type, e.alpha);
}

void MatOp_T::multiply(const MatExpr& e, double x, MatExpr& res) const {
    res = e;
    res.flags = HasFactor;
    res.alpha *= x;
}

void MatOp_T::transpose(const MatExpr& e, MatExpr& res) const {
    // A factor of 1 still counts, because it decides how a number added later is spread over the
    // channels. Only an untouched transposition turns back into the bare array.
    const bool isPlain = e.alpha == 1 && e.flags != HasFactor;
    res = isPlain ? MatOp_Identity::makeExpr(e.a) : MatOp_AddEx::scaled(e.a, e.alpha, e.flags);
}

// ---- alpha * a * b + beta * c ----

MatExpr MatOp_GEMM::makeExpr(int flags, Mat a, Mat b, double alpha, Mat c, double beta) {
    return {&instance, flags, std::move(a), std::move(b), std::move(c), alpha, beta};
}

void MatOp_GEMM::assign(const MatExpr& e, Mat& m, int _type) const {
    compute(e, m, _type, [&](Mat& dst) { gemm(e.a, e.b, e.alpha, e.c, e.beta, dst, e.flags); });
}

namespace {

// alpha * a * b
bool isProduct(const MatExpr& e) { return e.op == &MatOp_GEMM::instance && (!e.c.data || e.beta == 0); }

// What a product can take as its c: an array, scaled or transposed. An empty one would pass for none.
bool isAddend(const MatExpr& e) { return !e.a.empty() && (isIdentity(e) || isScaled(e) || isTransposed(e)); }

// product * scale + addend * weight
MatExpr fused(const MatExpr& product, double scale, const MatExpr& addend, double weight) {
    // The bit for c is cleared first, since any c the product had is dropped here, and then set to
    // suit the addend. Thus 2 * a * b - 3 * c' gets alpha 2, beta -3 and GEMM_3_T.
    const int flags = (product.flags & ~GEMM_3_T) | (isTransposed(addend) ? GEMM_3_T : 0);
    const double beta = isIdentity(addend) ? weight : weight * addend.alpha;
    return MatOp_GEMM::makeExpr(flags, product.a, product.b, scale * product.alpha, addend.a, beta);
}

}  // namespace

// A record has room for one addend. A product that already has one, or a sum of two products, goes
// to the base class.
void MatOp_GEMM::add(const MatExpr& e1, const MatExpr& e2, MatExpr& res) const {
    if (isProduct(e1) && isAddend(e2))
        res = fused(e1, 1, e2, 1);
    else if (isProduct(e2) && isAddend(e1))
        res = fused(e2, 1, e1, 1);
    else
        MatOp::add(e1, e2, res);
}

// Either side may be the product: c - 2 * a * b gets alpha -2 and beta 1.
void MatOp_GEMM::subtract(const MatExpr& e1, const MatExpr& e2, MatExpr& res) const {
    if (isProduct(e1) && isAddend(e2))
        res = fused(e1, 1, e2, -1);
    else if (isProduct(e2) && isAddend(e1))
        res = fused(e2, -1, e1, 1);
    else
        MatOp::subtract(e1, e2, res);
}

void MatOp_GEMM::multiply(const MatExpr& e, double x, MatExpr& res) const {
    res = e;
    res.alpha *= x;
    res.beta *= x;
}

void MatOp_GEMM::transpose(const MatExpr& e, MatExpr& res) const {
    // (a * b)' is b' * a'. The operands change places, so the bit of each is inverted and moved to
    // the other's position. GEMM_3_T may be set without a c, where it has no effect.
    const int flags =
        (e.flags & GEMM_1_T ? 0 : GEMM_2_T) | (e.flags & GEMM_2_T ? 0 : GEMM_1_T) | (e.flags & GEMM_3_T ? 0 : GEMM_3_T);
    res = makeExpr(flags, e.b, e.a, e.alpha, e.c, e.beta);
}

Size MatOp_GEMM::size(const MatExpr& e) const {
    // Width comes first: a 2 x 3 matrix times a 3 x 4 one gives {4, 2}.
    return {e.flags & GEMM_2_T ? e.b.rows : e.b.cols, e.flags & GEMM_1_T ? e.a.cols : e.a.rows};
}

// ---- Inverses and systems of equations ----

MatExpr MatOp_Invert::makeExpr(int method, Mat a) { return {&instance, method, std::move(a), Mat(), Mat(), 1, 0}; }

void MatOp_Invert::assign(const MatExpr& e, Mat& m, int _type) const {
    compute(e, m, _type, [&](Mat& dst) { kx::invert(e.a, dst, e.flags); });
}

// Multiplying b by an inverse from the left solves a * x = b, so the inverse itself needn't be
// formed. The method passes on unchanged.
void MatOp_Invert::matmul(const MatExpr& e1, const MatExpr& e2, MatExpr& res) const {
    if (e1.op == &instance && isIdentity(e2) && e1.a.rows >= e1.a.cols)  // a system with fewer rows has many solutions
        res = MatOp_Solve::makeExpr(e1.flags, e1.a, e2.a);
    else
        MatOp::matmul(e1, e2, res);
}

MatExpr MatOp_Solve::makeExpr(int method, Mat a, Mat b) {
    return {&instance, method, std::move(a), std::move(b), Mat(), 1, 1};
}

void MatOp_Solve::assign(const MatExpr& e, Mat& m, int _type) const {
    compute(e, m, _type, [&](Mat& dst) { solve(e.a, e.b, dst, e.flags); });
}

// ---- Constant arrays ----

namespace {

// Stands for the elements that a shape does not have.
void* const NoElements = reinterpret_cast<void*>(0xEEEEEEEE);

}  // namespace

// The address is a mere marker and must not be read through. Only the shape and type of a may be
// used.
MatExpr MatOp_Initializer::makeExpr(char pattern, Size size, int type) {
    return {&instance, pattern, Mat(size, type, NoElements), Mat(), Mat(), 1, 0};
}
MatExpr MatOp_Initializer::makeExpr(char pattern, int ndims, const int* sizes, int type) {
    return {&instance, pattern, Mat(ndims, sizes, type, NoElements), Mat(), Mat(), 1, 0};
}

void MatOp_Initializer::assign(const MatExpr& e, Mat& m, int _type) const {
    m.create(e.a.dims, e.a.size.p, _type == -1 ? e.a.type() : _type);
    // An identity needs rows and columns, so 'I' with more than two dimensions ends in the error
    // below.
    if (e.flags == 'I' && e.a.dims <= 2)
        setIdentity(m, Scalar(e.alpha));
    else if (e.flags == '0')
        m = Scalar();
    else if (e.flags == '1')
        m = Scalar(e.alpha);
    else
        KX_Error(Error::Unspecified, "Invalid matrix initializer type");
}

// Only alpha changes, so scaling costs nothing until assign. Zeros ignore it and remain zeros.
void MatOp_Initializer::multiply(const MatExpr& e, double x, MatExpr& res) const {
    res = e;
    res.alpha *= x;
}

}  // namespace kx
