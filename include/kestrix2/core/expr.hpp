// A matrix expression: what an arithmetic operator on arrays returns, computed when it is assigned to an array.
#pragma once

#include "kestrix2/core/mat.hpp"

namespace kx {

struct MatExpr;

// One kind of expression. A kind holds no data; its one instance serves every expression and thread.
class KX_API MatOp {
public:
    virtual ~MatOp() = default;
    virtual bool elementWise(const MatExpr& expr) const;
    virtual void assign(const MatExpr& expr, Mat& m, int type = -1) const = 0;  // -1: the expression's own type
    virtual Size size(const MatExpr& expr) const;
    virtual int type(const MatExpr& expr) const;
};

struct KX_API MatExpr {
    MatExpr() = default;
    MatExpr(const MatOp* op_, int flags_, const Mat& a_ = Mat(), const Mat& b_ = Mat(), const Mat& c_ = Mat(),
            double alpha_ = 1, double beta_ = 1, const Scalar& s_ = Scalar())
        : op(op_), flags(flags_), a(a_), b(b_), c(c_), alpha(alpha_), beta(beta_), s(s_) {}

    Size size() const { return op ? op->size(*this) : Size(); }
    int type() const { return op ? op->type(*this) : -1; }

    const MatOp* op = nullptr;
    int flags = 0;
    Mat a, b, c;
    double alpha = 0, beta = 0;
    Scalar s;
};

}  // namespace kx
