// Arithmetic on arrays: `D = 2 * A + 3 * B`, `x = A.inv() * b`, `mask = A > 5`.
//
// An operator computes nothing. It returns a MatExpr: a kind of operation, up to three operands and the factors.
// Combining expressions folds factors, added scalars and transpositions into one record where it can, so that most
// formulas are one pass without a temporary. The value is computed when the expression is assigned to an array or
// passed as an argument; only then are sizes and types checked. Results saturate once a computed step: with bytes,
// `A * 2 - 250` of 200 is 150, and `abs(A * 2 - B)` is the distance, also where B is larger; but `A - B + 5` is cut at
// 0 before `abs`. A step has at most two arrays: `(A + B + C) / 3` of bytes is cut at 255 on the way. Factors are
// joined first: `image / 64 * 64` is the image, and `counts / 255` of floats a product with 1 / 255 in single
// precision, where `divide` is exact.
//
// `(x - low) / (high - low)` of floats is one product and one sum: it may end at -1e-8 and is off by more, the farther
// `low` is from 0. `normalize` never leaves its bounds, but may miss them by 1e-5; two steps are exact.
//
// Two arrays have one size and type: a sum begins with `Mat::zeros`, not with an empty array, and bytes are added to
// floats by `add(sum, image, sum, noArray(), KX_32F)`. An expression shares its operands and sees what is written to
// them before it is computed.
//
// A part of a product, or of anything else that doesn't go element by element, is a matrix already and assigned like
// one: `D.row(0) = (A * B).row(0)` lets the header `D.row(0)` refer to other elements and leaves D alone, where
// `D.row(0) = A.row(0) * 2` writes into D. `copyTo` always writes.
#pragma once

#include <utility>

#include "kestrix2/core/mat.hpp"

namespace kx {

// One kind of expression: how it is computed, and how it combines with others. A kind holds no data; its one instance
// serves every expression and thread. Operations write the new expression into `res`.
class KX_API MatOp {
public:
    virtual ~MatOp() = default;

    virtual bool elementWise(const MatExpr& e) const;  // may it be computed for a part of its operands?
    virtual void assign(const MatExpr& e, Mat& m, int type = -1) const = 0;  // -1: the expression's own type
    virtual void roi(const MatExpr& e, const Range& rowRange, const Range& colRange, MatExpr& res) const;
    virtual void diag(const MatExpr& e, int d, MatExpr& res) const;
    virtual void augAssignAdd(const MatExpr& e, Mat& m) const;
    virtual void augAssignSubtract(const MatExpr& e, Mat& m) const;
    virtual void augAssignMultiply(const MatExpr& e, Mat& m) const;  // the matrix product
    virtual void augAssignDivide(const MatExpr& e, Mat& m) const;
    virtual void augAssignAnd(const MatExpr& e, Mat& m) const;
    virtual void augAssignOr(const MatExpr& e, Mat& m) const;
    virtual void augAssignXor(const MatExpr& e, Mat& m) const;

    virtual void add(const MatExpr& e1, const MatExpr& e2, MatExpr& res) const;
    virtual void add(const MatExpr& e, const Scalar& s, MatExpr& res) const;
    virtual void subtract(const MatExpr& e1, const MatExpr& e2, MatExpr& res) const;
    virtual void subtract(const Scalar& s, const MatExpr& e, MatExpr& res) const;
    virtual void multiply(const MatExpr& e1, const MatExpr& e2, MatExpr& res, double scale = 1) const;
    virtual void multiply(const MatExpr& e, double x, MatExpr& res) const;
    virtual void divide(const MatExpr& e1, const MatExpr& e2, MatExpr& res, double scale = 1) const;
    virtual void divide(double x, const MatExpr& e, MatExpr& res) const;
    virtual void abs(const MatExpr& e, MatExpr& res) const;
    virtual void transpose(const MatExpr& e, MatExpr& res) const;
    virtual void matmul(const MatExpr& e1, const MatExpr& e2, MatExpr& res) const;
    virtual void invert(const MatExpr& e, int method, MatExpr& res) const;

    virtual Size size(const MatExpr& e) const;
    virtual int type(const MatExpr& e) const;
};

struct KX_API MatExpr {
    MatExpr() = default;  // no operation: of size 0 and type -1, can't be computed
    explicit MatExpr(const Mat& m);
    MatExpr(const MatOp* op_, int flags_, Mat a_ = Mat(), Mat b_ = Mat(), Mat c_ = Mat(), double alpha_ = 1,
            double beta_ = 1, const Scalar& s_ = Scalar())
        : op(op_),
          flags(flags_),
          a(std::move(a_)),
          b(std::move(b_)),
          c(std::move(c_)),
          alpha(alpha_),
          beta(beta_),
          s(s_) {}

    // Of the value; nothing is computed.
    Size size() const;
    int type() const;

    // Parts of the value. Where the operation goes element by element, only they will be computed.
    MatExpr row(int y) const { return (*this)(detail::only(y), Range::all()); }
    MatExpr col(int x) const { return (*this)(Range::all(), detail::only(x)); }
    MatExpr diag(int d = 0) const;
    MatExpr operator()(const Range& rowRange, const Range& colRange) const;
    MatExpr operator()(const Rect& roi) const {
        const Point end = roi.br();
        return (*this)(Range(roi.y, end.y), Range(roi.x, end.x));
    }

    MatExpr t() const;
    MatExpr inv(int method = DECOMP_LU) const;
    MatExpr mul(const MatExpr& e, double scale = 1) const;  // element by element
    MatExpr mul(const Mat& m, double scale = 1) const;
    Mat cross(const Mat& m) const;
    double dot(const Mat& m) const;

    const MatOp* op = nullptr;
    int flags = 0;  // what the kind needs to know: an operation's character, a comparison, what is transposed, a method
    Mat a, b, c;
    double alpha = 0, beta = 0;
    Scalar s;
};

// Sums and differences. A number is the Scalar of its value: it meets the first channel in `A + 5`, `255 - A`,
// `-A + 5`, `A / B + 5` and `A.mul(B) * 2 + 5`, but all channels in `A * 1 + 5`, in `A + B + 5` and where the result
// has another type. `Scalar::all` always meets all. A Scalar whose first value alone isn't 0 is a number too:
// `A * 0.9 + Scalar(40, 0, 0)` adds 40 to all channels.
KX_API MatExpr operator+(const Mat& a, const Mat& b);
KX_API MatExpr operator+(const Mat& m, const Scalar& s);
KX_API MatExpr operator+(const Scalar& s, const Mat& m);
KX_API MatExpr operator+(const MatExpr& e, const Mat& m);
KX_API MatExpr operator+(const Mat& m, const MatExpr& e);
KX_API MatExpr operator+(const MatExpr& e, const Scalar& s);
KX_API MatExpr operator+(const Scalar& s, const MatExpr& e);
KX_API MatExpr operator+(const MatExpr& e1, const MatExpr& e2);
KX_API MatExpr operator-(const Mat& a, const Mat& b);
KX_API MatExpr operator-(const Mat& m, const Scalar& s);
KX_API MatExpr operator-(const Scalar& s, const Mat& m);
KX_API MatExpr operator-(const MatExpr& e, const Mat& m);
KX_API MatExpr operator-(const Mat& m, const MatExpr& e);
KX_API MatExpr operator-(const MatExpr& e, const Scalar& s);
KX_API MatExpr operator-(const Scalar& s, const MatExpr& e);
KX_API MatExpr operator-(const MatExpr& e1, const MatExpr& e2);
KX_API MatExpr operator-(const Mat& m);
KX_API MatExpr operator-(const MatExpr& e);

// The matrix product (`mul` is the one element by element), and an array times a number.
KX_API MatExpr operator*(const Mat& a, const Mat& b);
KX_API MatExpr operator*(const Mat& m, double x);
KX_API MatExpr operator*(double x, const Mat& m);
KX_API MatExpr operator*(const MatExpr& e, const Mat& m);
KX_API MatExpr operator*(const Mat& m, const MatExpr& e);
KX_API MatExpr operator*(const MatExpr& e, double x);
KX_API MatExpr operator*(double x, const MatExpr& e);
KX_API MatExpr operator*(const MatExpr& e1, const MatExpr& e2);

// Quotients, element by element.
KX_API MatExpr operator/(const Mat& a, const Mat& b);
KX_API MatExpr operator/(const Mat& m, double x);
KX_API MatExpr operator/(double x, const Mat& m);
KX_API MatExpr operator/(const MatExpr& e, const Mat& m);
KX_API MatExpr operator/(const Mat& m, const MatExpr& e);
KX_API MatExpr operator/(const MatExpr& e, double x);
KX_API MatExpr operator/(double x, const MatExpr& e);
KX_API MatExpr operator/(const MatExpr& e1, const MatExpr& e2);

// 255 where the relation holds for a channel value, else 0, as 8U.
KX_API MatExpr operator<(const Mat& a, const Mat& b);
KX_API MatExpr operator<(const Mat& m, double x);
KX_API MatExpr operator<(double x, const Mat& m);
KX_API MatExpr operator<=(const Mat& a, const Mat& b);
KX_API MatExpr operator<=(const Mat& m, double x);
KX_API MatExpr operator<=(double x, const Mat& m);
KX_API MatExpr operator==(const Mat& a, const Mat& b);
KX_API MatExpr operator==(const Mat& m, double x);
KX_API MatExpr operator==(double x, const Mat& m);
KX_API MatExpr operator!=(const Mat& a, const Mat& b);
KX_API MatExpr operator!=(const Mat& m, double x);
KX_API MatExpr operator!=(double x, const Mat& m);
KX_API MatExpr operator>=(const Mat& a, const Mat& b);
KX_API MatExpr operator>=(const Mat& m, double x);
KX_API MatExpr operator>=(double x, const Mat& m);
KX_API MatExpr operator>(const Mat& a, const Mat& b);
KX_API MatExpr operator>(const Mat& m, double x);
KX_API MatExpr operator>(double x, const Mat& m);

// Bit by bit.
KX_API MatExpr operator&(const Mat& a, const Mat& b);
KX_API MatExpr operator&(const Mat& m, const Scalar& s);
KX_API MatExpr operator&(const Scalar& s, const Mat& m);
KX_API MatExpr operator|(const Mat& a, const Mat& b);
KX_API MatExpr operator|(const Mat& m, const Scalar& s);
KX_API MatExpr operator|(const Scalar& s, const Mat& m);
KX_API MatExpr operator^(const Mat& a, const Mat& b);
KX_API MatExpr operator^(const Mat& m, const Scalar& s);
KX_API MatExpr operator^(const Scalar& s, const Mat& m);
KX_API MatExpr operator~(const Mat& m);

// The smaller and the larger value, and the magnitude, element by element.
KX_API MatExpr min(const Mat& a, const Mat& b);
KX_API MatExpr min(const Mat& m, double x);
KX_API MatExpr min(double x, const Mat& m);
inline MatExpr min(const MatExpr& a, const MatExpr& b) { return min(Mat(a), Mat(b)); }
KX_API MatExpr max(const Mat& a, const Mat& b);
KX_API MatExpr max(const Mat& m, double x);
KX_API MatExpr max(double x, const Mat& m);
inline MatExpr max(const MatExpr& a, const MatExpr& b) { return max(Mat(a), Mat(b)); }
template <class T>
MatExpr min(const Mat_<T>& a, const Mat_<T>& b) {
    return min(static_cast<const Mat&>(a), static_cast<const Mat&>(b));
}
template <class T>
MatExpr max(const Mat_<T>& a, const Mat_<T>& b) {
    return max(static_cast<const Mat&>(a), static_cast<const Mat&>(b));
}
KX_API MatExpr abs(const Mat& m);
KX_API MatExpr abs(const MatExpr& e);

namespace detail {
// Computes the expression into m, as `type` or, for -1, as its own.
KX_API void evaluate(const MatExpr& e, Mat& m, int type = -1);
}  // namespace detail

inline Mat::Mat(const MatExpr& e) : Mat() { detail::evaluate(e, *this); }
inline Mat& Mat::operator=(const MatExpr& e) {
    detail::evaluate(e, *this);
    return *this;
}

template <class T>
Mat_<T>& Mat_<T>::operator=(const MatExpr& e) {
    const int own = e.type();
    if (own < 0 || KX_MAT_CN(own) != DataType<T>::channels) return *this = Mat(e);
    detail::evaluate(e, *this, DataType<T>::type);
    return *this;
}

// clang-format off
template <class T> MatExpr Mat_<T>::zeros(int rows, int cols) { return Mat::zeros(rows, cols, DataType<T>::type); }
template <class T> MatExpr Mat_<T>::zeros(Size size) { return Mat::zeros(size, DataType<T>::type); }
template <class T> MatExpr Mat_<T>::ones(int rows, int cols) { return Mat::ones(rows, cols, DataType<T>::type); }
template <class T> MatExpr Mat_<T>::ones(Size size) { return Mat::ones(size, DataType<T>::type); }
template <class T> MatExpr Mat_<T>::eye(int rows, int cols) { return Mat::eye(rows, cols, DataType<T>::type); }
template <class T> MatExpr Mat_<T>::eye(Size size) { return Mat::eye(size, DataType<T>::type); }
// clang-format on

}  // namespace kx
