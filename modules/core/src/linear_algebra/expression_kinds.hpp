// The kinds of matrix expressions.
//
// Each is computed by the one array operation it is named after. A kind overrides the ways to combine expressions that
// it can fold into a record of its own; the others compute an operand first (see matrix_expressions.cpp). Kinds are
// told apart by the address of their instance.
//
// Where there is no second array, `b` has no data. An empty array has none either: where one is given beside an array
// with elements, it becomes `a`. The two don't fit in either order, and the operation says so.
#pragma once

#include "kestrix2/core/expr.hpp"

namespace kx {

// a
class MatOp_Identity : public MatOp {
public:
    bool elementWise(const MatExpr&) const override { return true; }
    void assign(const MatExpr& e, Mat& m, int type) const override;
    static MatExpr makeExpr(Mat a);
    static const MatOp_Identity instance;
};

// `flags` of a sum without b, or of a transposed array, that somebody has multiplied by a number, be it 1. Beside such
// a factor a number in s meets all channels.
constexpr int HasFactor = 1;

// alpha * a + beta * b + s, where b may be left out
class MatOp_AddEx : public MatOp {
public:
    using MatOp::add, MatOp::subtract, MatOp::multiply, MatOp::divide;
    bool elementWise(const MatExpr&) const override { return true; }
    void assign(const MatExpr& e, Mat& m, int type) const override;
    void add(const MatExpr& e, const Scalar& s, MatExpr& res) const override;
    void subtract(const Scalar& s, const MatExpr& e, MatExpr& res) const override;
    void multiply(const MatExpr& e, double x, MatExpr& res) const override;
    void divide(double x, const MatExpr& e, MatExpr& res) const override;
    void abs(const MatExpr& e, MatExpr& res) const override;
    void transpose(const MatExpr& e, MatExpr& res) const override;
    static MatExpr makeExpr(Mat a, Mat b, double alpha, double beta, const Scalar& s = Scalar());
    static MatExpr shifted(Mat a, double sign, const Scalar& s);         // a + s, s - a
    static MatExpr scaled(Mat a, double factor, int flags = HasFactor);  // a * factor
    static const MatOp_AddEx instance;
};

// An operation on a and b, or on a and s. `flags` names it:
//   * / & | ^ ~   as in C, the first two times alpha; alpha / a without b
//   m M           the smaller and the larger value of two arrays
//   n N           the same of an array and a number
//   a             absolute difference
class MatOp_Bin : public MatOp {
public:
    using MatOp::multiply, MatOp::divide;
    bool elementWise(const MatExpr&) const override { return true; }
    void assign(const MatExpr& e, Mat& m, int type) const override;
    void multiply(const MatExpr& e, double x, MatExpr& res) const override;
    void divide(double x, const MatExpr& e, MatExpr& res) const override;
    static MatExpr makeExpr(char operation, Mat a, Mat b, double scale = 1);
    static MatExpr makeExpr(char operation, Mat a, const Scalar& s);
    static MatExpr reciprocal(double x, Mat a);
    static const MatOp_Bin instance;
};

// A comparison of a with b or with the number alpha. `flags` is its code.
class MatOp_Cmp : public MatOp {
public:
    bool elementWise(const MatExpr&) const override { return true; }
    void assign(const MatExpr& e, Mat& m, int type) const override;
    int type(const MatExpr& e) const override { return KX_8UC(e.a.channels()); }
    static MatExpr makeExpr(int relation, Mat a, Mat b);
    static MatExpr makeExpr(int relation, Mat a, double x);
    static const MatOp_Cmp instance;
};

// alpha * a'
class MatOp_T : public MatOp {
public:
    using MatOp::multiply;
    void assign(const MatExpr& e, Mat& m, int type) const override;
    void multiply(const MatExpr& e, double x, MatExpr& res) const override;
    void transpose(const MatExpr& e, MatExpr& res) const override;
    Size size(const MatExpr& e) const override { return {e.a.rows, e.a.cols}; }
    static MatExpr makeExpr(Mat a, double alpha = 1, int flags = 0);
    static const MatOp_T instance;
};

// alpha * a * b + beta * c, where `flags` transpose operands and c may be left out
class MatOp_GEMM : public MatOp {
public:
    using MatOp::add, MatOp::subtract, MatOp::multiply;
    void assign(const MatExpr& e, Mat& m, int type) const override;
    void add(const MatExpr& e1, const MatExpr& e2, MatExpr& res) const override;
    void subtract(const MatExpr& e1, const MatExpr& e2, MatExpr& res) const override;
    void multiply(const MatExpr& e, double x, MatExpr& res) const override;
    void transpose(const MatExpr& e, MatExpr& res) const override;
    Size size(const MatExpr& e) const override;
    static MatExpr makeExpr(int flags, Mat a, Mat b, double alpha = 1, Mat c = Mat(), double beta = 1);
    static const MatOp_GEMM instance;
};

// The inverse of a, by the method `flags`
class MatOp_Invert : public MatOp {
public:
    void assign(const MatExpr& e, Mat& m, int type) const override;
    void matmul(const MatExpr& e1, const MatExpr& e2, MatExpr& res) const override;
    Size size(const MatExpr& e) const override { return {e.a.rows, e.a.cols}; }
    static MatExpr makeExpr(int method, Mat a);
    static const MatOp_Invert instance;
};

// The x of a * x = b, by the method `flags`
class MatOp_Solve : public MatOp {
public:
    void assign(const MatExpr& e, Mat& m, int type) const override;
    Size size(const MatExpr& e) const override { return {e.b.cols, e.a.cols}; }
    static MatExpr makeExpr(int method, Mat a, Mat b);
    static const MatOp_Solve instance;
};

// An array of the shape and type of a, which has no elements of its own: zeros ('0'), or alpha in the first channel of
// every element ('1') or of the main diagonal ('I').
class MatOp_Initializer : public MatOp {
public:
    using MatOp::multiply;
    void assign(const MatExpr& e, Mat& m, int type) const override;
    void multiply(const MatExpr& e, double x, MatExpr& res) const override;
    Size size(const MatExpr& e) const override { return e.a.size(); }
    int type(const MatExpr& e) const override { return e.a.type(); }
    static MatExpr makeExpr(char pattern, Size size, int type);
    static MatExpr makeExpr(char pattern, int ndims, const int* sizes, int type);
    static const MatOp_Initializer instance;
};

// What expressions stand for, where it matters for combining them.
inline bool isOneOperandSum(const MatExpr& e) {  // alpha * a + s
    return e.op == &MatOp_AddEx::instance && !e.b.data;
}
inline bool isScaled(const MatExpr& e) { return isOneOperandSum(e) && e.s == Scalar(); }  // alpha * a
inline bool isReciprocal(const MatExpr& e) {                                              // alpha / a
    return e.op == &MatOp_Bin::instance && e.flags == '/' && (!e.b.data || e.beta == 0);
}
inline bool isTransposed(const MatExpr& e) { return e.op == &MatOp_T::instance; }  // alpha * a'
inline bool isIdentity(const MatExpr& e) { return e.op == &MatOp_Identity::instance; }

}  // namespace kx
